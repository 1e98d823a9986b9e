/*
 * Checks that a STAC item opens as one raster with the bands of its data assets. The fixture
 * writes three GeoTIFFs and two items about them, one for each version of STAC, and
 * expectAllBands() compares an opened item with the virtual raster that GDAL builds from the same
 * files. The tests pass it paths on the disk, URLs of a local web server and names behind
 * connection files. Others parse only the text of an item to see which assets count and where
 * links lead, or expect a Failure when a file is missing, a server stays silent or a link isn't
 * allowed.
 */
#include "platform/raster_store/stac/stac_item.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/test_service.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/test_folder.h"

#include <gdal_utils.h>

namespace vexa {
namespace {

// Has no comma at either end, so the text around it must bring its own.
constexpr auto tiff = R"("type": "image/tiff; application=geotiff; profile=cloud-optimized")";

class StacTest : public TestFolder {
protected:
    // Creates two bands with cells of 10 m and one of 20 m, each with an invalid pixel.
    void SetUp() override {
        TestFolder::SetUp();
        setUpGdal();
        // The three files cover the same ground: 600 cells of 10 m and 300 cells of 20 m are both
        // 6000 m.
        for (const auto& [name, size, cell] :
             {std::tuple("B02.tif", 600, 10), {"B03.tif", 600, 10}, {"B11.tif", 300, 20}}) {
            const GdalErrors errors(name);
            const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
                path(name).c_str(), size, size, 1, GDT_UInt16, nullptr));
            // GDAL's order: left edge, cell width, 0, top edge, 0, cell height. The height is
            // negative because rows run southwards.
            double place[] = {500000, double(cell), 0, 5200000, 0, -double(cell)};
            OGRSpatialReference reference;
            reference.importFromEPSG(32632);
            file->SetGeoTransform(place);
            file->SetSpatialRef(&reference);
            GDALRasterBand& band = *file->GetRasterBand(1);
            band.SetNoDataValue(0);
            std::vector<uint16_t> row(static_cast<size_t>(size));
            for (int y = 0; y < size; ++y) {
                // Only the upper left corner of 70 x 50 pixels is 0, thus NoData. The other values
                // can't be 0, as the cell size is added, and they fit 16 bits: the largest is 599
                // * 31 + 599 * 17 + 10 = 28762.
                for (int x = 0; x < size; ++x)
                    row[static_cast<size_t>(x)] = y < 50 && x < 70 ? 0 : uint16_t(x * 31 + y * 17 + cell);
                errors.check(band.RasterIO(GF_Write, 0, y, size, 1, row.data(), size, 1, GDT_UInt16, 0, 0, nullptr) ==
                                     CE_None
                                 ? ""
                                 : "can't be written");
            }
        }
        // Only "blue" is described here; the size and place of the assets must come from their
        // files. The thumbnail and the clouds have other roles than "data", and their files are
        // never made, so the item opens only if both are left out. The order blue, swir, green is
        // the one that expectAllBands() relies on.
        replaceFile(path("old.json"),
                    R"({"type": "Feature", "stac_version": "1.0.0", "id": "old", "properties": {}, "assets": {
            "thumbnail": {"href": "./small.png", "type": "image/png", "roles": ["thumbnail"]},
            "blue": {"href": "./B02.tif", "roles": ["data"], )" +
                        std::string(tiff) + R"(,
                     "eo:bands": [{"name": "B02", "center_wavelength": 0.49, "full_width_half_max": 0.1}],
                     "raster:bands": [{"nodata": 0, "data_type": "uint16", "scale": 0.0001, "offset": -0.1}]},
            "swir": {"href": "B11.tif", "roles": ["data"], )" +
                        tiff + R"(},
            "clouds": {"href": "clouds.tif", "roles": ["cloud"], )" +
                        tiff + R"(},
            "green": {"href": "./B03.tif", "roles": ["data"], )" +
                        tiff + "}}}");
        const auto asset = [](const std::string& name, int size, int cell) {
            const std::string side = std::to_string(size), step = std::to_string(cell);
            // STAC lists the transform by rows of the matrix, unlike GDAL: for B11 it is [20, 0,
            // 500000, 0, -20, 5200000], where GDAL has 500000, 20, 0, 5200000, 0, -20. Type,
            // NoData value and scale stand at the asset and not at its band, so the band has to
            // inherit them.
            return "\"" + name + R"(": {"href": "./)" + name + R"(.tif", "roles": ["data"], )" + tiff +
                   R"(, "proj:shape": [)" + side + ", " + side + R"(], "proj:transform": [)" + step +
                   ", 0, 500000, 0, -" + step +
                   R"(, 5200000], "data_type": "uint16", "nodata": 0, "raster:scale": 0.0001,
                   "bands": [{"name": ")" +
                   name + R"(", "eo:center_wavelength": 0.49}]})";
        };
        // The code of the reference stands once in the properties and has to reach the assets,
        // which don't repeat it.
        replaceFile(path("new.json"), R"({"type": "Feature", "stac_version": "1.1.0", "id": "new",
            "properties": {"proj:code": "EPSG:32632"}, "assets": {)" +
                                          asset("B02", 600, 10) + "," + asset("B11", 300, 20) + "," +
                                          asset("B03", 600, 10) + "}}");
    }

    // Compares the item with GDAL's virtual raster of the same bands.
    void expectAllBands(const std::string& item) const {
        // The order of the assets in both items, not that of the names, so that sorted bands would
        // be noticed.
        const std::string names[]{path("B02.tif"), path("B11.tif"), path("B03.tif")};
        const char* const files[]{names[0].c_str(), names[1].c_str(), names[2].c_str(), nullptr};
        // Each file becomes a band of its own, on the finest grid: the 300 x 300 cells of B11 are
        // spread over 600 x 600.
        const char* const words[]{"-separate", "-resolution", "highest", nullptr};
        GDALBuildVRTOptions* const options = GDALBuildVRTOptionsNew(const_cast<char**>(words), nullptr);
        // Closing writes all.vrt to the disk, so it has to happen before the file is opened by its
        // path.
        GDALClose(GDALBuildVRT(path("all.vrt").c_str(), 3, nullptr, files, options, nullptr));
        GDALBuildVRTOptionsFree(options);
        const auto expected = RasterSource::open(path("all.vrt")), source = RasterSource::open(item);
        ASSERT_EQ(source->shape()->grid, expected->shape()->grid);
        ASSERT_EQ(source->shape()->reference, expected->shape()->reference);
        ASSERT_EQ(source->shape()->bands, expected->shape()->bands);
        // Reads the whole raster once in full and once reduced to a quarter of its width and
        // height, where B11 is reduced only by half.
        for (const int32_t size : {600, 150})
            for (int32_t band = 1; band <= 3; ++band) {
                const OwnedPlane a(size, size, PT_U16), b(size, size, PT_U16);
                source->read(band, {0, 0, 600, 600}, a.plane());
                expected->read(band, {0, 0, 600, 600}, b.plane());
                // Two bytes for each pixel of PT_U16.
                EXPECT_EQ(std::memcmp(a.plane().pixels, b.plane().pixels, a.plane().size() * 2), 0) << item << band;
                EXPECT_EQ(a.plane().mask.countValid(), b.plane().mask.countValid());
                // Equal counts alone would also hold if both sides had missed the NoData corner.
                EXPECT_LT(a.plane().mask.countValid(), a.plane().size());
            }
        EXPECT_EQ(source->info()->bands[0].name, "B02");
        EXPECT_EQ(keyProperty(*source, "wavelength", 1), Variant("0.49"));
        // SetUp() gives the files no scale, so this value can only come from the item.
        source->use([](GDALDataset& file) { EXPECT_EQ(file.GetRasterBand(1)->GetScale(), 0.0001); });
    }
};

// Many items contain only the addresses of their assets.
TEST_F(StacTest, SmallPicturesAreNoBandsEvenIfTheItemTellsNoRoles) {
    // "overview" has neither a role nor a type, and its link ends like that of an image, so only
    // its key can tell it from a band. The query of "c.tif?key=1" must neither hide the ending nor
    // get lost.
    const StacItemInfo item = GetSTACItemInfo(R"({"type": "Feature", "stac_version": "1.0.0", "assets": {
        "thumbnail": {"href": "a.jpg", "type": "image/jpeg"}, "overview": {"href": "b.tif"},
        "B1": {"href": "c.tif?key=1"}, "B2": {"href": "d.tif"}}})",
                                              "https://host/item.json");
    ASSERT_EQ(item.assets.size(), 2U);
    EXPECT_EQ(item.assets[0].address, "https://host/c.tif?key=1");
}

TEST_F(StacTest, ItemsShowTheBandsOfTheirAssets) {
    for (const char* name : {"old.json", "new.json"}) expectAllBands(path(name));
    // On the disk a missing file makes both items fail, even new.json, which describes B11
    // completely.
    std::filesystem::remove(path("B11.tif"));
    for (const char* name : {"old.json", "new.json"}) EXPECT_THROW(RasterSource::open(path(name)), Failure);
}

TEST_F(StacTest, RadarImagesKeepTheirPointsOnTheGround) {
    std::vector<GDAL_GCP> points(4);
    // Gives the points their own empty texts, which GDALDeinitGCPs() has to free below. SetGCPs()
    // makes copies, so that may happen as soon as both files have them.
    GDALInitGCPs(4, points.data());
    for (size_t i = 0; i < 4; ++i) {
        const double x = i & 1 ? 300 : 0, y = i & 2 ? 300 : 0;
        points[i].dfGCPPixel = x, points[i].dfGCPLine = y, points[i].dfGCPX = 4 + x / 1e3,
        points[i].dfGCPY = 47 - y / 1e3;
    }
    OGRSpatialReference degrees;
    degrees.importFromEPSG(4326);
    // EPSG:4326 has the latitude first by itself, but the points have the longitude in X.
    degrees.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    for (const char* name : {"VV.tif", "VH.tif"}) {
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path(name).c_str(), 300, 300,
                                                                                          1, GDT_Byte, nullptr));
        ASSERT_EQ(file->SetGCPs(4, points.data(), &degrees), CE_None);
    }
    GDALDeinitGCPs(4, points.data());
    // The item tells nothing about points, so they have to come from the files.
    replaceFile(path("radar.json"), R"({"type": "Feature", "stac_version": "1.0.0",
        "assets": {"vv": {"href": "VV.tif"}, "vh": {"href": "VH.tif"}}})");
    const auto item = RasterSource::open(path("radar.json")), image = RasterSource::open(path("VV.tif"));
    // Stops here if points are missing, as the next line uses the fourth.
    ASSERT_EQ(item->info()->groundPoints.size(), 4U);
    EXPECT_EQ(item->info()->groundPoints[3].y, image->info()->groundPoints[3].y);
    EXPECT_EQ(item->info()->reference, image->info()->reference);
}

// A web server for the files in a folder; the rest of the address doesn't matter.
struct Folder {
    explicit Folder(const std::string& path)
        : service([this, path](const std::string& address, const std::string&) -> std::optional<std::string> {
              const std::string name = splitPath(address.substr(0, address.find('?'))).name;
              // Counts requests and not files; it comes before the lookup, so a request without an
              // answer counts too.
              images += name.ends_with(".tif");
              std::string text;
              // Compares the address with its query, and wins over a file of the same name.
              if (const auto found = texts.find(address); found != texts.end()) return found->second;
              return readFileIfThere(path + "/" + name, text) ? std::optional(text) : std::nullopt;
          }) {}
    std::atomic<int> images = 0;
    std::map<std::string, std::string> texts;  // answers of an API by their addresses
    // Must stay the last member: its handler uses the two above, which are then ready before it
    // starts and still there while it is destroyed.
    TestService service;
};

TEST_F(StacTest, ItemsOpenBehindUrlsAndConnections) {
    Folder web(path(""));
    // An item that describes its assets completely opens without their files.
    EXPECT_EQ(RasterSource::open(web.service.url + "/x/new.json")->info()->bands[2].name, "B03");
    EXPECT_EQ(web.images, 0);
    for (const char* name : {"/x/old.json", "/x/new.json"}) expectAllBands(web.service.url + name);

    const std::string items = "/v1/collections/all/items/";
    // The links in these texts are relative and now lead to ".../items/B02.tif", which the server
    // still finds by the last part of the address.
    for (const char* name : {"old", "new"}) readFileIfThere(path(name + std::string(".json")), web.texts[items + name]);
    // The answer has no assets, only the collection, with which the item can be asked for at its
    // own address.
    web.texts["/v1/search?limit=1&ids=old"] = R"({"features": [{"id": "old", "collection": "all"}]})";
    web.texts["/v1/search?limit=1&ids=none"] = R"({"features": []})";
    replaceFile(path("api.qstac"), R"({"url": ")" + web.service.url + "/v1/\"}");
    // No catalog.json is written; an item beside it has to open nevertheless.
    replaceFile(path("files.qstac"), R"({"url": "catalog.json"})");
    for (const std::string& name : {path("api.qstac/all/new"), path("api.qstac/old"), path("files.qstac/new.json"),
                                    "StacItemHref+" + web.service.url + items + "new", path("StacItemHref=old.json"),
                                    path("old.json\\Container"), path("api.qstac\\all\\new\\container")})
        expectAllBands(name);

    replaceFile(path("bad.qstac"), R"({"url": "ftp://host/"})");
    replaceFile(path("huge.json"), std::string(size_t{17} << 20, ' '));
    // In turn: a search without results, an item the server doesn't have, a scheme other than the
    // web's, a link that becomes the absolute path /a.json when decoded, a port where nobody
    // should answer, and a text of 17 MiB.
    for (const std::string& name :
         {path("api.qstac/none"), path("api.qstac/all/none"), path("bad.qstac/a"), path("files.qstac/%2Fa.json"),
          std::string("http://127.0.0.1:1/a.json"), web.service.url + "/huge.json"})
        EXPECT_THROW(RasterSource::open(name), Failure) << name;
}

TEST_F(StacTest, ServersThatFallSilentAreGivenUp) {
    std::atomic<bool> isOver = false;
    // Holds the request until isOver changes, and then answers that there is nothing.
    TestService server([&](const std::string&, const std::string&) { return isOver.wait(false), std::nullopt; });
    const ThreadOption soon("GDAL_HTTP_LOW_SPEED_TIME", "1");
    for (const char* name : {"/item.json", "/image.tif"}) EXPECT_THROW(RasterSource::open(server.url + name), Failure);
    // The value has to change before the call that wakes the handlers, since they look at it again
    // and would go on waiting. Without both lines the held requests would never end.
    isOver = true;
    isOver.notify_all();
}

TEST_F(StacTest, LinksLeadToFilesOfTheDiskAndToTheWeb) {
    const auto addressOf = [](const std::string& link, const std::string& item) -> std::string {
        const std::string text =
            R"({"type": "Feature", "stac_version": "1.0.0", "assets": {"a": {"type": "image/tiff", "href": ")" + link +
            "\"}}}";
        try {
            return GetSTACItemInfo(text, item).assets[0].address;
        } catch (const Failure&) {
            return "";
        }
    };
    const std::string file = "/data/scene/item.json", web = "https://host/a/b/item?key=1/2";
    EXPECT_EQ(addressOf("./a%20b.tif", file), "/data/scene/./a b.tif");
    EXPECT_EQ(addressOf("https://other/a.tif?x=1", file), "https://other/a.tif?x=1");
    EXPECT_EQ(addressOf("./a.tif", web), "https://host/a/b/a.tif");
    // The third ".." has nothing left to go up from and stays at the root; those in the query are
    // kept as they are.
    EXPECT_EQ(addressOf("../../../a.tif?u=a/../b", web), "https://host/a.tif?u=a/../b");
    EXPECT_EQ(addressOf("/a.tif", web), "https://host/a.tif");
    EXPECT_EQ(addressOf("//other/a.tif", web), "https://other/a.tif");
    for (const char* link : {"/data/a%20b.tif", "file:///data/a b.tif"}) {
        EXPECT_EQ(addressOf(link, file), "/data/a b.tif");
        // An item in a bucket is not on the disk, so it can't lead to a file there.
        EXPECT_EQ(addressOf(link, "/vsis3/bucket/item.json"), "");
    }
    // GDAL would take /vsizip/ and /vsicurl/ for file systems of its own. "%2Fvsicurl/x" shows
    // that a link has to be checked after it is decoded.
    for (const char* link : {"/vsizip/a.zip/a.tif", "file:///vsicurl/x", "s3://bucket/a.tif", "%2Fvsicurl/x", ""})
        for (const std::string& item : {file, std::string("item.json")}) EXPECT_EQ(addressOf(link, item), "") << link;
    EXPECT_EQ(addressOf("file:///etc/a.tif", web), "");
}

}  // namespace
}  // namespace vexa
