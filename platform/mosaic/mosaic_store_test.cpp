/*
 * Tests the catalog with real files: each test writes small images into its folder, adds them to a
 * catalog, changes files, rows or folders, and compares what the catalog says afterwards. Changes
 * are also made through GDAL, a second process and the COM datasets, since the catalog has to
 * notice what others do. Many expectations rest on row ids, which count up from 1 in a new catalog
 * in the order in which images are added. Several tests go on with the state that their earlier
 * steps left, so the order of steps matters.
 */
#include "platform/mosaic/mosaic_store.h"

#include <vexa/camera.h>
#include <vexa/mosaic.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/item_source.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <ogrsf_frmts.h>

#include <cstdlib>

namespace vexa {
namespace {

// The central meridian of this zone is 15 degrees east, and has the x coordinate 500000. Tests
// that place something at this longitude expect that number.
const SpatialReference utm33 = SpatialReference::fromCode(32633);

// Gives each test a folder, the loaded raster library, and helpers for images and an empty
// catalog. The library must be loaded before create<> can make its classes. If that fails, the
// ASSERT in SetUp keeps the test's body from running.
class MosaicStoreTest : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    }
    // An image of 600 x 400 cells.
    std::string image(const std::string& name, double left, double top, double cell,
                      const SpatialReference& reference = utm33, const std::vector<std::string>& options = {}) {
        // `left` and `top` are the upper left corner, and the rows go down from there. With a top
        // of 5000000 and cells of 2, the lower edge is at 5000000 - 400 x 2 = 4999200.
        const NewRaster shape{.columns = 600,
                              .rows = 400,
                              .type = PT_U16,
                              .transform = transformOf({left, top, cell, cell, 600, 400}),
                              .reference = reference,
                              .noData = 7,
                              .options = options};
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        const OwnedPlane pixels(600, 400, PT_U16);
        const Plane plane = pixels.plane();
        writer.write(0, 0, {&plane, 1});
        writer.finish();
        // The full path is returned, so that the result can be handed to `add` directly.
        return path(name);
    }
    // The file must not exist yet, so a test can call this only once with success.
    MosaicStore newCity() { return MosaicStore::create(path("City.qmd"), utm33); }
};

// An unknown field gives a negative index, which becomes a huge one by the cast. at() then raises
// an exception, where [] would read beyond the values.
Value valueIn(const Table& table, const Row& row, const char* field) {
    return row.values.at(static_cast<size_t>(table.schema().find(field)));
}

// Only a Failure is turned into its code. Any other exception passes through and fails the test,
// which the test with damaged rows relies on.
HRESULT codeOf(const std::function<void()>& work) {
    try {
        work();
        return S_OK;
    } catch (const Failure& problem) {
        return problem.code();
    }
}

}  // namespace

// Rows contain the footprints and cell sizes of the images. GDAL reads and changes them, like any other program.
TEST_F(MosaicStoreTest, AddsImagesThatOtherProgramsSee) {
    // The third image is in degrees, unlike the catalog, so its row shows whether footprints and
    // cell sizes are projected.
    const std::string near = image("near.tif", 500000, 5000000, 2), far = image("far.tif", 501000, 5000000, 4),
                      other = image("other.tif", 15, 45, 0.00001, SpatialReference::fromCode(4326));
    RasterSource::open(far)->buildPyramids(Resampling::nearest, 2);
    files::write(path("text.tif"), "no image");
    const std::string half = image("half.tif", 500000, 5000000, 2);
    // The file still begins like a TIFF, but half of it is missing. It has to be refused when it
    // is added, not when somebody reads its pixels.
    std::filesystem::resize_file(half, std::filesystem::file_size(half) / 2);

    MosaicStore city = newCity();
    // Good and bad images alternate, to show that a refusal doesn't stop those that follow, and
    // that both lists keep the order of the input.
    const auto added = city.add({near, path("text.tif"), far, path("none.tif"), half, other});
    ASSERT_EQ(added.ids.size(), 3u);
    ASSERT_EQ(added.refusedImages.size(), 3u);
    EXPECT_EQ(added.refusedImages[0].image, path("text.tif"));
    EXPECT_EQ(added.refusedImages[1].image, path("none.tif"));
    EXPECT_EQ(added.refusedImages[2].image, half);
    EXPECT_FALSE(added.refusedImages[0].reason.empty());

    const Table catalog = city.catalog();
    // Refused images leave no gap in `ids`: near, far and other have the places 0, 1 and 2.
    const Row row = catalog.get(added.ids[1]).value();
    // 600 columns of 4 m are 2400 m, and 400 rows are 1600 m: 501000 + 2400 = 503400 and 5000000 -
    // 1600 = 4998400.
    EXPECT_EQ(extentOf(row.shape), (Box2{501000, 4998400, 503400, 5000000}));
    EXPECT_EQ(valueIn(catalog, row, "Name"), Value("far"));
    EXPECT_EQ(valueIn(catalog, row, "LowPS"), Value(4.0));
    // Two pyramid levels double the cell size twice: 4 x 2 x 2 = 16. The upper limit of display
    // below is ten times that.
    EXPECT_EQ(valueIn(catalog, row, "HighPS"), Value(16.0));
    EXPECT_EQ(valueIn(catalog, row, "MinPS"), Value(0.0));
    EXPECT_EQ(valueIn(catalog, row, "MaxPS"), Value(160.0));
    EXPECT_EQ(valueIn(catalog, row, "Category"), Value(int64_t{1}));
    // 15 degrees east is the central meridian of the zone. A hundred-thousandth of a degree is about a metre.
    const Row moved = catalog.get(added.ids[2]).value();
    EXPECT_NEAR(extentOf(moved.shape).xMin, 500000, 0.01);
    // At 45 degrees north the cell is about 0.79 m wide and 1.11 m high, and the expected size
    // lies midway between them.
    EXPECT_NEAR(numberOf(valueIn(catalog, moved, "LowPS")), 0.95, 0.02);

    // GDAL opens the file by a connection of its own, so the changes have to be in it first.
    city.database().flush();
    const GdalErrors errors(path("City.qmd"));
    const std::unique_ptr<GDALDataset> seen(
        GDALDataset::Open(path("City.qmd").c_str(), GDAL_OF_VECTOR | GDAL_OF_UPDATE));
    ASSERT_TRUE(seen);
    OGRLayer* layer = seen->GetLayerByName("QMD_City_CAT");
    ASSERT_TRUE(layer);
    EXPECT_EQ(layer->GetFeatureCount(), 3);
    EXPECT_EQ(layer->GetGeomType(), wkbMultiPolygon);
    EXPECT_STREQ(layer->GetFIDColumn(), "OBJECTID");
    OGREnvelope extent;
    ASSERT_EQ(layer->GetExtent(&extent), OGRERR_NONE);
    EXPECT_EQ(extent.MaxX, 503400);
    for (const char* field : {"Raster", "Name", "LowPS", "HighPS", "MinPS", "MaxPS", "Category", "AcquisitionDate"})
        EXPECT_GE(layer->GetLayerDefn()->GetFieldIndex(field), 0) << field;
    seen->ExecuteSQL("UPDATE QMD_City_CAT SET Category = 5 WHERE Name = 'near'", nullptr, nullptr);
    // `catalog` was obtained before GDAL's update, and must see it without being opened again.
    EXPECT_EQ(catalog.count({.where = "Category = 5"}), 1);
}

// A virtual raster is a small file that refers to others. It first shows the left half of an
// image, with 300 columns, and is then rewritten to show all 600. The row has to follow.
TEST_F(MosaicStoreTest, VirtualRastersAreFollowedWhenTheyGrow) {
    const std::string whole = image("whole.tif", 500000, 5000000, 2), shown = path("shown.vrt");
    saveRaster(*RasterSource::open(whole), path("part.tif"), formatNamed("TIFF"), {.part = CellWindow{0, 0, 300, 400}});
    MosaicStore city = newCity();
    for (const std::string& file : {path("part.tif"), whole}) {
        const std::unique_ptr<GDALDataset> from(GDALDataset::Open(file.c_str()));
        // The new virtual raster is complete on disk only once it is closed, so the copy is closed
        // at once.
        GDALClose(GetGDALDriverManager()->GetDriverByName("VRT")->CreateCopy(shown.c_str(), from.get(), FALSE, nullptr,
                                                                             nullptr, nullptr));
        // The first round adds the raster, and the second only follows it, so the new width can't
        // come from another call of `add`.
        if (file != whole) city.add({shown});
        else city.followImages();
        EXPECT_EQ(city.item(1).raster.columns, from->GetRasterXSize());
    }
}

// The EXIF data of a photo has the position of the camera. Without a height, it is taken to be 300 m above the ground.
TEST_F(MosaicStoreTest, PutsPhotosWhereTheyWereTaken) {
    // Writes a photo without georeference, whose only hints at its place are in its metadata. The
    // longitude is 15 degrees, the central meridian, so x is 500000.
    const auto takePhoto = [&](int columns, int rows, const char* latitude) {
        RasterWriter writer(path("photo.tif"), formatNamed("TIFF"), {.columns = columns, .rows = rows});
        writer.finish();
        for (const auto& [name, value] : {std::pair("EXIF_GPSLatitude", latitude),
                                          {"EXIF_GPSLongitude", "(15) (0) (0)"},
                                          {"EXIF_DateTimeOriginal", "2016:06:23 16:32:06"},
                                          {"EXIF_FocalLengthIn35mmFilm", "36"}})
            RasterSource::open(path("photo.tif"))->setMetadata(name, value);
    };
    takePhoto(600, 400, "(45) (9) (0)");
    MosaicStore city = newCity();
    // A photo with a focal length of 0 can't be placed, as the width of its view is unknown.
    RasterSource::open(path("photo.tif"))->setMetadata("EXIF_FocalLengthIn35mmFilm", "0");
    const auto refused = city.add({path("photo.tif")}).refusedImages;
    ASSERT_EQ(refused.size(), 1u);
    EXPECT_NE(refused[0].reason.find("lens"), std::string::npos) << "it says what the photo lacks";
    RasterSource::open(path("photo.tif"))->setMetadata("EXIF_FocalLengthIn35mmFilm", "36");
    const auto added = city.add({path("photo.tif")});
    ASSERT_EQ(added.ids.size(), 1u);
    const Table catalog = city.catalog();
    const Row row = catalog.get(added.ids[0]).value();
    EXPECT_TRUE(textOf(valueIn(catalog, row, "AcquisitionDate")).starts_with("2016-06-23T16:32:06"));
    // A date that was corrected in the catalog is kept until the date in the photo changes as well, and the size of the
    // photo's cells until the photo lies elsewhere.
    Table rows = city.catalog();
    // In the first round the row's date differs from the photo's former one, so it counts as
    // corrected and stays, though the photo's date moves from 16:32:06 to 16:32:07. In the second
    // the row has exactly the photo's former date, so it follows the photo to 2018.
    for (const auto& [inCatalog, ofCamera, shown] :
         {std::tuple("2015-01-02T03:04:05.000Z", "2016:06:23 16:32:07", "2015-01-02T03:04:05"),
          {"2016-06-23T16:32:07.000Z", "2018:06:23 16:32:06", "2018-06-23T16:32:06"}}) {
        Row corrected = rows.get(row.id).value();
        const int date = rows.schema().find("AcquisitionDate");
        corrected.values[static_cast<size_t>(date)] = std::string(inCatalog);
        const int finest = rows.schema().find("LowPS");
        corrected.values[static_cast<size_t>(finest)] = 0.51;
        // Only the two changed fields are written, and the rest of the row stays as it is.
        rows.update(corrected, {date, finest});
        RasterSource::open(path("photo.tif"))->setMetadata("EXIF_DateTimeOriginal", ofCamera);
        city.followImages();
        EXPECT_TRUE(textOf(valueIn(rows, rows.get(row.id).value(), "AcquisitionDate")).starts_with(shown)) << shown;
        EXPECT_EQ(valueIn(rows, rows.get(row.id).value(), "LowPS"), Value(0.51));
    }
    // `row` was read before the corrections above, so these lines test what `add` computed; its
    // cell size is still 0.5, not 0.51.
    const Box2 area = extentOf(row.shape);
    EXPECT_NEAR(area.centre().x, 500000, 1e-3);
    EXPECT_NEAR(area.centre().y, 4999613.719, 1e-3);
    // Film of this format is 36 mm wide. A lens of 36 mm therefore sees a width equal to the
    // distance: 300 m from a height of 300 m. The 600 columns have cells of 0.5 m, and 400 rows
    // cover 200 m.
    EXPECT_NEAR(area.width(), 300, 1e-3);
    EXPECT_NEAR(area.height(), 200, 1e-3);
    EXPECT_NEAR(numberOf(valueIn(catalog, row, "LowPS")), 0.5, 1e-6);

    // The item has the same place as a dataset, also after another property was changed.
    for (int time = 0; time < 2; ++time) {
        // The dataset is addressed by a condition on the catalog's rows after the file's name. The
        // first round sets a property through it, and the second shows that writing this left the
        // place alone.
        const auto photo = create<IRasterDataset>(classes::MosaicItem);
        Ref<IEnvelope> extent;
        check(photo->OpenFromFile(Bstr(path("City.qmd/Raster.Name = 'photo'"))));
        check(photo.query<IGeoDataset>()->get_Extent(extent.out()));
        EXPECT_NEAR(boxOf(extent.get()).centre().y, 4999613.719, 1e-3);
        check(photo.query<IRasterKeyProperties>()->SetProperty(Bstr("Seen"), Variant(true)));
    }

    // Where the adjusted photo lies doesn't hold for another place that is written into it.
    const auto moved = create<IRasterDataset>(classes::MosaicItem);
    Ref<IGeodataXform> found;
    check(moved->OpenFromFile(Bstr(path("City.qmd/Raster.Name = 'photo'"))));
    check(moved.query<IGeoDataset2>()->get_GeodataXform(found.out()));
    // The camera is moved 100 m to the east. The photo's own file still says 500000, so the x
    // coordinate tells which of the two places is in use.
    check(found.query<IFrameXform>()->putref_SensorPosition(newPoint({500100, 4999613}, 300).get()));
    check(moved.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(found.get()));
    // 45 degrees 9 minutes are 45.15 degrees, so the first three are one place in different words,
    // and the adjustment survives. The last is a second farther north, a new place, and so the
    // photo returns to 500000.
    for (const auto& [latitude, x] : {std::pair("(45) (9) (0)", 500100.0),
                                      {"(45.15)", 500100.0},
                                      {"(45) (9) (0.1)", 500100.0},  // GDAL rounds this to 45.15 degrees
                                      {"(45) (9) (1)", 500000.0}}) {
        RasterSource::open(path("photo.tif"))->setMetadata("EXIF_GPSLatitude", latitude);
        const auto placeNow = [&] { return extentOf(city.catalog().get(row.id)->shape).centre().x; };
        // followImages runs first and must leave the adjusted place, even when the file has a new
        // one. Only `add` may give it up.
        city.followImages();
        EXPECT_NEAR(placeNow(), 500100, 1e-3) << "somebody only looks at it";
        city.add({path("photo.tif")});
        EXPECT_NEAR(placeNow(), x, 1e-3) << latitude;
    }
    // The position is set back to the first one, for the steps below that use this photo.
    RasterSource::open(path("photo.tif"))->setMetadata("EXIF_GPSLatitude", "(45) (9) (0)");
    city.add({path("photo.tif")});

    // A part of the photo must not get the place of the whole.
    const auto photo = RasterSource::open(path("photo.tif"));
    for (const rstPixelType type : {PT_U8, PT_U1}) {  // these types are copied in different ways
        const std::string piece = path(type == PT_U8 ? "piece.tif" : "bits.tif");
        // The piece has 100 x 80 of the 600 x 400 pixels. If it inherits the photo's metadata, the
        // camera's position and lens describe another view, and it must be refused.
        saveRaster(*photo, piece, formatNamed("TIFF"), {.type = type, .part = CellWindow{0, 0, 100, 80}});
        EXPECT_EQ(city.add({piece}).refusedImages.size(), 1u) << piece;
    }
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    Ref<IRaster> coarse;
    Ref<IRasterDataset> saved;
    check(dataset->OpenFromFile(Bstr(path("photo.tif"))));
    check(dataset->CreateFullRaster(coarse.out()));
    // The extent is in pixels, with y going down from 0. It cuts out 100 x 80 pixels, which are
    // written as 50 x 40 cells, so this piece also has another resolution than the photo.
    check(coarse.query<IRasterProps>()->put_Extent(newEnvelope({10, -90, 110, -10}).get()));
    check(coarse.query<IRasterProps>()->put_Width(50));
    check(coarse.query<IRasterProps>()->put_Height(40));
    check(coarse.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(path("coarse.tif")), nullptr, Bstr("TIFF"), nullptr,
                                                        saved.out()));
    EXPECT_EQ(city.add({path("coarse.tif")}).refusedImages.size(), 1u);

    // After the height of one photo was adjusted, new photos nearby get the same height above the ground.
    const auto item = create<IRasterDataset>(classes::MosaicItem);
    Ref<IGeodataXform> camera;
    check(item->OpenFromFile(Bstr(path("City.qmd/Raster.Name = 'photo'"))));
    check(item.query<IGeoDataset2>()->get_GeodataXform(camera.out()));
    // With the ground at 240 the camera is 300 - 240 = 60 m above it.
    check(camera.query<IFrameXform>()->put_AverageZ(240));  // the camera is at a height of 300
    check(item.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(camera.get()));
    Table images = city.catalog();
    images.addField({"Alignment", FieldType::integer});
    Row adjusted = images.get(added.ids[0]).value();
    // This marks the row as adjusted, as an alignment would; the height is handed on from such
    // photos.
    adjusted.values[static_cast<size_t>(images.schema().find("Alignment"))] = int64_t{2};
    images.update(adjusted);
    saveRaster(*photo, path("later.tif"), formatNamed("TIFF"));
    const auto later = city.add({path("later.tif")});
    ASSERT_EQ(later.ids.size(), 1u);
    // From 60 m above the ground, the lens sees a width of 60 m, instead of the 300 m of a photo
    // without a neighbour.
    EXPECT_NEAR(extentOf(city.catalog().get(later.ids[0])->shape).width(), 60, 1e-3);

    // Tie points count in pixels, so those of a photo with another size are outdated.
    Table points = city.database().createTable(
        "City_TiePoints",
        {.fields = {{.name = "ImageID", .type = FieldType::integer}, {.name = "Status", .type = FieldType::integer}}});
    points.insert({0, {row.id, int64_t{1}}, {}});
    // In the first round the photo keeps its 600 columns, and its tie point stays in use. In the
    // second it has 300, and the point must be given up.
    for (const auto& [columns, pointsInUse] : {std::pair(600, 1), {300, 0}}) {
        // The photo is written anew, at a latitude two seconds north of 45 degrees 9 minutes. The
        // place in the file therefore differs from the one in the row.
        std::filesystem::remove(path("photo.tif"));
        takePhoto(columns, columns * 2 / 3, "(45) (9) (2)");
        city.followImages();
        EXPECT_EQ(points.count({.where = "Status = 1"}), pointsInUse);
    }
    // A photo of another size lies where its file says at once. If its row told the former place, `add` would undo the next
    // adjustment.
    EXPECT_EQ(city.item(row.id).properties.at("EXIF_GPSLatitude").text(), "(45) (9) (2)");
}

// A photo placed by control points, with the horizon in row 100. Twice as far away as the farthest points, where its
// ground ends, it shows a strip of 6000 m; below its lower edge 600 m.
TEST_F(MosaicStoreTest, PhotosWithAHorizonShowTheGroundBelowIt) {
    RasterWriter writer(path("photo.tif"), formatNamed("TIFF"), {.columns = 600, .rows = 400});
    const OwnedPlane pixels(600, 400, PT_U8);
    writer.write(0, 0, {&pixels.plane(), 1});
    writer.finish();
    const auto from = create<IPointCollection>(classes::Multipoint), to = create<IPointCollection>(classes::Multipoint);
    // Two points lie in row 160 and two in row 390, all below the horizon. Four pairs, no three on
    // a line, determine a projective transformation exactly.
    for (const WKSPoint pixel : {WKSPoint{50, -160}, {550, -160}, {550, -390}, {50, -390}}) {
        // This is 0 at the horizon in row 100 and 1 at the lower edge, row 400. Distances are 100
        // m divided by it: row 160 has 0.2, and lies 500 m away.
        const double nearness = (pixel.y + 100) / -300;
        const WKSPoint place{500000 + (pixel.x - 300) / nearness, 5000000 + 100 / nearness};
        check(from->AddPoints(1, &pixel));
        check(to->AddPoints(1, &place));
    }
    const auto xform = create<IProjectiveXform>(classes::ProjectiveXform);
    check(xform->DefineFromControlPoints(from.get(), to.get()));
    check(xform->putref_SpatialReference(newReference(utm33).get()));
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(path("photo.tif"))));
    check(dataset.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(xform.get()));

    MosaicStore city = newCity();
    const auto added = city.add({path("photo.tif")});
    ASSERT_EQ(added.ids.size(), 1u);
    const Shape ground = city.catalog().get(added.ids[0])->shape;
    // The farthest points are 500 m away, so the ground ends at 1000 m, and it begins at 100 m:
    // 900 m in all.
    EXPECT_NEAR(extentOf(ground).height(), 900, 5);
    // The footprint is a trapezoid: the two parallel sides of 600 m and 6000 m, halved, times 900
    // m give 2970000 square metres.
    EXPECT_NEAR(areaOf(ground) / ((600 + 6000) / 2.0 * 900), 1, 0.01);
}

// All descriptions of an image are in its row, and are read without the file.
TEST_F(MosaicStoreTest, KeepsWhatImagesTell) {
    const std::string name = image("a.tif", 500000, 5000000, 2);
    // The values needn't fit the pixels, as they are only compared after a round trip. The count
    // is 600 x 400 = 240000.
    const StoredStatistics statistics{
        .minimum = 1, .maximum = 900, .mean = 33.5, .standardDeviation = 4, .count = 240000, .excludedValues = "0"};
    BandHistogram histogram{0.5, 256.5, {}};
    // The last count is 255 to the fifth power, about 1.08 million million. That is beyond 32
    // bits, so a row that stored shorter numbers would be noticed.
    for (uint64_t i = 0; i < 256; ++i) histogram.counts.push_back(i * i * i * i * i);
    {
        const auto source = RasterSource::open(name);
        source->buildPyramids(Resampling::nearest, 2);
        source->setStatistics(1, statistics);
        source->setHistogram(1, histogram);
        setKeyProperty(*source, "SunElevation", Variant(41.5));
        // The descriptions are written and the source is closed by the end of this block, before
        // the file is described anew and added.
        source->flush();
    }
    const ItemRecord before = ItemRecord::of(name);
    MosaicStore city = newCity();
    const int64_t id = city.add({name}).ids.at(0);
    // With the file gone, all that follows can come only from the row.
    files::remove(name);

    const ItemRecord item = city.item(id);
    EXPECT_EQ(item.raster.path, name);
    EXPECT_EQ(item.raster.format, "TIFF");
    EXPECT_EQ(item.raster.grid(), (GridGeometry{500000, 5000000, 2, 2, 600, 400}));
    EXPECT_EQ(item.raster.reference, utm33);
    ASSERT_EQ(item.raster.bands.size(), 1u);
    const BandInfo &band = item.raster.bands[0], &was = before.raster.bands[0];
    EXPECT_EQ(band.type, PT_U16);
    EXPECT_EQ(band.noData, 7);
    EXPECT_EQ(band.name, was.name);
    EXPECT_EQ(band.pyramids, was.pyramids);
    EXPECT_FALSE(band.pyramids.empty());
    EXPECT_EQ(band.statistics, statistics);
    ASSERT_TRUE(item.histograms.at(0));
    EXPECT_EQ(item.histograms[0]->minimum, histogram.minimum);
    EXPECT_EQ(item.histograms[0]->counts, histogram.counts);
    EXPECT_EQ(item.properties.at("SunElevation"), Variant(41.5));
    EXPECT_EQ(codeOf([&] { city.item(id + 1); }), E_FAIL);

    // A truncated or changed row is refused, or read as something else, but does no harm.
    ItemRecord old = before;
    // The record is packed once as it is and once with the time 0. The lengths in `older` are
    // taken from the second one, so the test adapts itself to the size of the image's description.
    old.raster.bands[0].statistics->excludedValues.clear();
    const Blob whole = old.pack();
    old.time = 0;
    // Rows of older versions have these lengths.
    const std::set<size_t> older{old.pack().size(), old.pack().size() + sizeof(int64_t)};
    // Each shorter beginning of the record is tried, from 0 bytes on. Apart from the two lengths
    // in `older`, all have to raise a Failure; none may pass as a record with missing parts.
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_EQ(codeOf([&] {
                      ItemRecord::unpack({whole.data(), length});
                  }) == S_OK,
                  older.contains(length))
            << length;
    // Each byte is inverted in turn. The answer isn't compared, because some changes still give a
    // readable record; but an exception other than a Failure ends the test.
    for (size_t i = 0; i < whole.size(); ++i) {
        Blob changed = whole;
        changed[i] ^= 0xFF;
        codeOf([&] { ItemRecord::unpack(changed); });
    }
}

// After a cancelled run the catalog is as it was.
TEST_F(MosaicStoreTest, AddsAllOrNone) {
    const std::string one = image("a.tif", 500000, 5000000, 2);
    MosaicStore city = newCity();
    city.add({one});
    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    // The tracker is cancelled before the work begins, so the result doesn't depend on timing.
    cancel->Cancel();
    EXPECT_EQ(codeOf([&] { city.add({one, one, one}, cancel.get()); }), E_CANCELLED);
    // The row of the first `add` is still there, and nothing came from the second.
    EXPECT_EQ(city.catalog().count(), 1);
}

// A catalog that contains itself, directly or through others, could never be read.
TEST_F(MosaicStoreTest, NeverShowsItself) {
    const std::string one = image("a.tif", 500000, 5000000, 2);
    MosaicStore city = newCity(), land = MosaicStore::create(path("Land.qmd"), utm33);
    // The second path names the same catalog through a folder that doesn't exist, so comparing the
    // texts isn't enough. The image beside them is still added.
    EXPECT_EQ(city.add({path("City.qmd"), path("none/../City.qmd"), one}).refusedImages.size(), 2u);
    EXPECT_EQ(land.add({path("City.qmd")}).refusedImages.size(), 0u);
    // Land contains City by now, so City would reach itself through Land. The other direction was
    // allowed one line above.
    EXPECT_EQ(city.add({path("Land.qmd")}).refusedImages.size(), 1u);
    EXPECT_EQ(city.catalog().count(), 1);
}

// One file can be reached by its own path, through a link to its folder, or as an item of another
// catalog. Each way has to end at the same row, without losing rows of neighbours.
TEST_F(MosaicStoreTest, AddsAnImageOnceByWhateverWay) {
    std::filesystem::create_directory(path("photos"));
    std::filesystem::create_directory_symlink("photos", path("link"));
    for (const char* name : {"photos/a.tif", "photos/b.tif"}) image(name, 500000, 5000000, 2);
    MosaicStore city = newCity(), land = MosaicStore::create(path("Land.qmd"), utm33);
    const std::vector paths{path("photos/a.tif"), path("photos/b.tif")};
    const auto first = city.add({path("link/a.tif"), path("link/b.tif")}).ids;
    EXPECT_EQ(city.add(paths).ids, first);
    // Repeated images give one id for each mention, so `ids` still matches the input.
    EXPECT_EQ(city.add({path("link/a.tif"), path("photos/a.tif"), path("link/a.tif")}).ids,
              (std::vector{first[0], first[0], first[0]}));
    // The images were first added through the link. Adding them by their own paths replaced the
    // stored ones, and adding them through the link again didn't bring the old paths back.
    EXPECT_EQ(city.images(), paths) << "a link may not last";
    std::filesystem::remove(paths[1]);
    // b.tif was deleted from the same folder. Adding a.tif through the link must lead to the real
    // folder and drop the row of b.tif there.
    city.add({path("link/a.tif")});
    EXPECT_EQ(city.images(), std::vector{paths[0]});
    // Images aren't gone if the link to their folder leads elsewhere now.
    image("photos/c.tif", 500000, 5000000, 2);
    // This image is known only by its path through the link, which makes it the one at risk when
    // the link changes.
    city.add({path("link/c.tif")});
    std::filesystem::create_directory(path("new"));
    image("new/d.tif", 500000, 5000000, 2);
    std::filesystem::remove(path("link"));
    std::filesystem::create_directory_symlink("new", path("link"));
    // The link now leads to the folder "new", where there is no c.tif. A test of link/c.tif alone
    // would take the image for deleted, though it still lies in "photos".
    city.add({path("new/d.tif")});
    EXPECT_EQ(city.images(), (std::vector{paths[0], path("link/c.tif"), path("new/d.tif")}));
    // An image of another catalog has no file at its path.
    for (int i = 0; i < 2; ++i) {
        // The item is added twice. The second time it must be found again by its path, without a
        // new row and without being reported as changed.
        const auto added = land.add({path("City.qmd/Raster.OBJECTID=" + std::to_string(first[0]))});
        EXPECT_EQ(added.ids, std::vector<int64_t>{1});
        EXPECT_TRUE(added.changedImages.empty());
    }
    EXPECT_EQ(land.images().size(), 1u);
}

// The process opens the catalog twice. When it closes one connection, it must keep the locks of the other.
TEST_F(MosaicStoreTest, LosesNothingBetweenProcesses) {
    // Runs GDAL's command line tool as a second process, which writes to the catalog while this
    // one has it open. The statement changes existing rows only, so the names must be among those
    // of a new catalog.
    const auto changeElsewhere = [&](const std::string& name) {
        const std::string sql = "UPDATE QMD_City_DEF SET Value = '4' WHERE Name = '" + name + "'";
        return std::system(("ogrinfo -q " + path("City.qmd") + " -sql \"" + sql + "\" 2>/dev/null").c_str());
    };
    {
        MosaicStore city = newCity();
        city.setValue("First", "1");
        // This store exists only for the statement, while `city` stays open. On POSIX systems,
        // closing any handle of a file can drop the locks that the process holds on it, so the
        // writes that follow would show a mistake there.
        MosaicStore::open(path("City.qmd"));
        ASSERT_EQ(changeElsewhere("Operator"), 0);
        city.setValue("Second", "1");
        ASSERT_EQ(changeElsewhere("Ascending"), 0);
    }
    // The catalog is opened again after `city` is gone. All four values must have survived: two
    // written here, and two from the other process.
    const MosaicStore city = MosaicStore::open(path("City.qmd"));
    for (const char* name : {"First", "Second"}) EXPECT_EQ(city.value(name), "1") << name;
    for (const char* name : {"Operator", "Ascending"}) EXPECT_EQ(city.value(name), "4") << name;
}

// replaceFolders works with paths alone: no file is moved here, and the new folders don't even
// exist.
TEST_F(MosaicStoreTest, FollowsImagesThatWereMoved) {
    for (const char* folder : {"old", "old/more", "older"}) std::filesystem::create_directories(path(folder));
    MosaicStore city = newCity();
    const auto ids =
        city.add({image("old/a.tif", 0, 0, 1), image("old/more/b.tif", 0, 0, 1), image("older/c.tif", 0, 0, 1)}).ids;
    ASSERT_EQ(ids.size(), 3u);
    // The shorter folder is given first, and the longer one ends in a separator. Neither may
    // matter: b.tif has to go to "rest" and not to "new/more".
    EXPECT_EQ(city.replaceFolders({{path("old"), path("new")}, {path("old/more/"), path("rest")}}), 2);
    EXPECT_EQ(city.item(ids[0]).raster.path, path("new/a.tif"));
    EXPECT_EQ(city.item(ids[1]).raster.path, path("rest/b.tif"));
    EXPECT_EQ(city.item(ids[2]).raster.path, path("older/c.tif")) << "another folder, whose name begins alike";
    // The footprint is the one from before, as only the path in the row was exchanged.
    EXPECT_EQ(extentOf(city.catalog().get(ids[0])->shape), (Box2{0, -400, 600, 0}));

    // An archive on a server that can't be reached isn't gone.
    EXPECT_EQ(city.replaceFolders({{path("older"), "/vsizip//vsicurl/http://127.0.0.1:1/city.zip"}}), 1);
    // The images in "new" and "rest" have no files and are removed. The one on the server isn't
    // among them, although it can't be opened either.
    EXPECT_EQ(city.removeMissing(), (std::vector{path("new/a.tif"), path("rest/b.tif")}));
}

// Adding images of a folder again also clears that folder's rows of files that are gone. Rows of
// other folders stay, whatever has become of their files.
TEST_F(MosaicStoreTest, ForgetsImagesThatAreGoneWhenTheirFolderIsAddedAgain) {
    for (const char* folder : {"tiles", "others"}) std::filesystem::create_directories(path(folder));
    MosaicStore city = newCity();
    // A link in the folder leads to an image outside it. When that image moves away, the link
    // itself is still in the folder, so its row must stay.
    std::filesystem::create_symlink(image("others/c.tif", 0, 0, 1), path("tiles/link.tif"));
    const std::vector before{image("tiles/a.tif", 0, 0, 1), image("tiles/b.tif", 0, 0, 1), path("others/c.tif"),
                             path("tiles/link.tif")};
    city.add(before);
    std::filesystem::rename(path("tiles/b.tif"), path("tiles/d.tif"));
    std::filesystem::rename(path("others"), path("away"));
    std::filesystem::remove(path("tiles/a.tif"));
    // a.tif is written anew 100 m farther east, so it is a changed file under an old name, unlike
    // b.tif, which has a new name.
    image("tiles/a.tif", 100, 0, 1);
    city.followImages();  // called whenever a catalog is opened
    // Following reads the changed a.tif but removes nothing, though b.tif and c.tif have no files
    // at their paths now.
    EXPECT_EQ(city.images(), before);
    const auto added = city.add({path("tiles/a.tif"), path("tiles/d.tif")});
    ASSERT_EQ(added.changedImages.size(), 1u);
    EXPECT_EQ(added.changedImages[0].image, path("tiles/b.tif"));
    // b.tif and d.tif are the same image with different names, which isn't enough to hand the row
    // on: one row goes, and d.tif gets a new one at the end.
    EXPECT_EQ(city.images(), (std::vector{before[0], before[2], before[3], path("tiles/d.tif")}));
}

// Moved images are recognised by name, place, size, some of their bytes and, unless they are packed, their time. They
// keep their rows; a wrong match would give a row to another image.
TEST_F(MosaicStoreTest, KnowsImagesAgainWhoseFolderWasRenamed) {
    using namespace std::chrono_literals;
    for (const char* folder : {"old", "twins"}) std::filesystem::create_directory(path(folder));
    // The time is copied as well, because it is one of the marks by which images are recognised.
    const auto copyOf = [&](const std::string& from, const std::string& to) {
        std::filesystem::copy(from, path(to));
        std::filesystem::last_write_time(path(to), std::filesystem::last_write_time(from));
        return path(to);
    };
    const std::string moved = image("old/moved.tif", 0, 0, 1), touched = image("old/touched.tif", 0, 0, 1),
                      flown = image("old/flown.tif", 0, 0, 1), one = image("old/twin.tif", 0, 0, 1),
                      other = copyOf(one, "twins/twin.tif"), backup = copyOf(moved, "moved.tif"),
                      packed = image("old/packed.tif", 0, 0, 1, utm33, {"COMPRESS=DEFLATE"});
    MosaicStore city = newCity();
    // The rows get the ids 1 to 7 in this order. The expectations below are written in these
    // numbers.
    city.add({moved, touched, flown, one, other, backup, packed});
    files::write(moved + ".aux.xml", "<PAMDataset/>");  // the catalog hasn't noticed this change yet
    std::filesystem::rename(path("old"), path("new"));
    // Both files named twin.tif are now gone from their old places, so the rows 4 and 5 both fit
    // the one that turns up in "new".
    std::filesystem::rename(path("twins"), path("away"));
    const std::vector now{path("new/moved.tif"), path("new/touched.tif"), path("new/flown.tif"), path("new/twin.tif"),
                          path("new/packed.tif")};
    const auto time = std::filesystem::last_write_time(now[2]);
    std::filesystem::last_write_time(now[0], time - 1s);  // archives may round times
    // touched.tif and packed.tif get a time ten minutes later. Only the packed one may still be
    // recognised, as its time doesn't count.
    for (const size_t copied : {1, 4}) std::filesystem::last_write_time(now[copied], time + 10min);
    std::string pixels = files::read(now[2]);
    // One byte in the middle changes while name, place, size and time stay the same. Without
    // looking at the pixels, row 3 would go to a different image.
    ++pixels[pixels.size() / 2];  // an image of another year
    files::write(now[2], pixels);
    std::filesystem::last_write_time(now[2], time);
    // moved.tif keeps row 1 and packed.tif row 7. The others get new rows: touched.tif for its
    // time, flown.tif for its byte, and twin.tif because two rows match.
    EXPECT_EQ(city.add(now).ids, (std::vector<int64_t>{1, 8, 9, 10, 7}));
    EXPECT_EQ(city.images(), (std::vector{now[0], touched, flown, one, other, backup, now[4], now[1], now[2], now[3]}));
    // This copy would fit row 1, but the file of that row exists in "new", so the copy is an image
    // of its own.
    EXPECT_EQ(city.add({copyOf(now[0], "away/moved.tif")}).ids, std::vector<int64_t>{11}) << "the first is still there";
}

// An earlier file of the same image may be an older edition by now.
TEST_F(MosaicStoreTest, ShowsNoOtherFileInPlaceOfOneThatIsGone) {
    std::filesystem::create_directory(path("disk"));
    const std::string far = image("disk/a.tif", 0, 0, 1), near = path("a.tif"), other = image("b.tif", 0, 0, 1);
    MosaicStore city = newCity();
    city.add({far, other});
    std::filesystem::copy(far, near);
    std::filesystem::last_write_time(near, std::filesystem::last_write_time(far));
    std::filesystem::rename(path("disk"), path("away"));
    // The copy lies elsewhere, but it has the same name, content and time, and the first file is
    // out of reach. So it takes over row 1.
    EXPECT_EQ(city.add({near}).ids, std::vector<int64_t>{1});
    std::filesystem::rename(path("away"), path("disk"));
    std::filesystem::remove(near);
    // The former file is back at its place and the current one is gone. The row still names the
    // current one, and doesn't fall back.
    EXPECT_EQ(city.images(), (std::vector{near, other}));
    city.createColorCorrection();
    Table corrections = city.colorCorrection().value();
    Row correction = corrections.newRow();
    // The correction is written by hand for row 1, the image that is about to be removed.
    correction.values[static_cast<size_t>(corrections.schema().find("ASSOCOBJECTID"))] = int64_t{1};
    corrections.insert(correction);
    EXPECT_EQ(city.removeMissing(), std::vector{near});
    EXPECT_EQ(city.images(), std::vector{other});
    EXPECT_EQ(corrections.count({}), 0) << "corrections of images that are gone pile up";

    // Where a disk isn't mounted, an empty folder stays.
    city.add({far});
    std::filesystem::rename(path("disk"), path("away"));
    std::filesystem::create_directory(path("disk"));
    // An empty folder where images used to be may mean that a disk is missing. The whole call
    // fails then, and no row is removed, as the count below shows.
    EXPECT_EQ(codeOf([&] { city.removeMissing(); }), E_FAIL);
    EXPECT_EQ(city.images().size(), 2u);
    std::filesystem::remove(path("disk"));
    EXPECT_EQ(city.removeMissing(), std::vector{far}) << "a folder that was deleted beside other images";

    // The same holds for the place that a link leads to.
    std::filesystem::rename(path("away"), path("disk"));
    std::filesystem::create_symlink("disk/a.tif", path("link.tif"));
    std::filesystem::create_directory_symlink(path("disk"), path("links"));
    // The second image is written through a link to the folder, so its file lies in "disk" too.
    // One row depends on a link to a file, the other on a link to a folder.
    const std::vector<std::string> linked{path("link.tif"), image("links/c.tif", 0, 0, 1)};
    for (const std::string& one : linked) {
        city.add({one});
        std::filesystem::rename(path("disk"), path("away"));
        std::filesystem::create_directory(path("disk"));
        EXPECT_EQ(codeOf([&] { city.removeMissing(); }), E_FAIL);
        std::filesystem::remove(path("disk"));
        EXPECT_EQ(city.removeMissing(), std::vector{one});
        // The real folder comes back for the next round, which needs it for adding its image.
        std::filesystem::rename(path("away"), path("disk"));
    }
    std::filesystem::rename(path("disk"), path("away"));
    for (const char* link : {"link.tif", "links"}) std::filesystem::remove(path(link));
    std::filesystem::remove_all(path("away"));
    std::filesystem::remove(other);
}

// The first tile has the geotransform that GDAL returns for rasters without georeference.
TEST_F(MosaicStoreTest, PutsTheTilesOfAScanSideBySide) {
    const auto tile = [&](const std::string& name, double column) {
        // The array has GDAL's order: left edge, cell width, rotation, upper edge, rotation, cell
        // height. The height is positive, so rows go up in y. With column 0 this equals GDAL's
        // default of 0, 1, 0, 0, 0, 1.
        const NewRaster shape{
            .columns = 60, .rows = 40, .type = PT_U8, .transform = std::array<double, 6>{column, 1, 0, 0, 0, 1}};
        RasterWriter(path(name), formatNamed("TIFF"), shape).finish();
        return path(name);
    };
    // A scan has no place on the earth, so its catalog has no spatial reference, and the
    // coordinates are plain columns and rows.
    MosaicStore scan = MosaicStore::create(path("Scan.qmd"), {});
    const auto extentOfRow = [&](int64_t id) { return extentOf(scan.catalog().get(id)->shape); };
    scan.add({tile("a.tif", 0), tile("b.tif", 60)});
    EXPECT_EQ(extentOfRow(1), (Box2{0, 0, 60, 40}));
    // The second tile begins at column 60, where the first one ends, so the two touch without
    // overlapping.
    EXPECT_EQ(extentOfRow(2), (Box2{60, 0, 120, 40}));
}

// Covers the life of the file itself: creating, closing, renaming and opening it, and the error
// codes for files that can't be used.
TEST_F(MosaicStoreTest, IsMadeOnceAndOpenedByAnyName) {
    {
        MosaicStore city = newCity();
        // The name is in lower case here and is asked for as "Operator" below. The old value must
        // be replaced, not kept beside the new one.
        city.setValue("operator", "4");
        city.setValue("Ascending", std::nullopt);
    }
    // After the store is closed, neither a draft nor a journal may remain beside the catalog.
    EXPECT_EQ(listing(), std::set<std::string>{"City.qmd"});
    EXPECT_EQ(codeOf([&] { newCity(); }), E_FAIL);
    EXPECT_EQ(codeOf([&] { MosaicStore::create(path("City.gpkg"), utm33); }), E_INVALIDARG);
    EXPECT_EQ(codeOf([&] { MosaicStore::open(path("Town.qmd")); }), STG_E_FILENOTFOUND);

    std::filesystem::rename(path("City.qmd"), path("Town.qmd"));
    const MosaicStore town = MosaicStore::open(path("Town.qmd"), Database::read);
    // The tables still carry the first name, and the store takes its name from them.
    EXPECT_EQ(town.name(), "City");
    EXPECT_EQ(town.value("Operator"), "4");
    EXPECT_EQ(town.value("OrderField"), "MinPS");
    EXPECT_EQ(town.value("Ascending"), std::nullopt);
    EXPECT_GE(town.stereoPairs().schema().find("ObliquenessAngle"), 0);
    files::write(path("other.qmd"), "something else");
    // The file exists but is no database, so the code differs from that of a missing file.
    EXPECT_EQ(codeOf([&] { MosaicStore::open(path("other.qmd")); }), E_FAIL);
}

// Parts of files are found as well.
TEST_F(MosaicStoreTest, FindsImagesThatWereMovedWithIt) {
    std::filesystem::create_directory(path("old"));
    // The content is no real NetCDF file. That is enough here, because only the file's existence
    // matters for finding the path again.
    files::write(path("old/ocean.nc"), "variables");
    std::vector<ItemRecord> images;
    // The three forms are a file, a part named behind a slash, and a part in GDAL's notation with
    // a prefix and quotes. In the last two no file has the whole text as its path.
    for (const char* name : {"%s/ocean.nc", "%s/ocean.nc/salt", "NETCDF:\"%s/ocean.nc\":salt"}) {
        images.emplace_back().raster.path = CPLSPrintf(name, path("old").c_str());
        // The relative path is taken from the place of a catalog in the same folder. The catalog
        // itself needn't exist.
        images.back().storeRelativePath(path("old/City.qmd"));
    }
    std::filesystem::rename(path("old"), path("new"));
    for (ItemRecord& image : images) {
        std::string expected = image.raster.path;
        expected.replace(expected.find("/old/"), 5, "/new/");
        image.findFrom(path("new/City.qmd"));
        EXPECT_EQ(image.raster.path, expected);
    }
}

// A catalog may be copied without its images, or before them, so it finds those that it lacks where they were. Only on demand
// it removes those that others came without.
TEST_F(MosaicStoreTest, ACopyKnowsWhichOfItsImagesWereDeleted) {
    for (const char* folder : {"City/tiles", "City/more", "Alone/tiles"})
        std::filesystem::create_directories(path(folder));
    const std::string first = image("City/tiles/a.tif", 0, 0, 1), second = image("City/tiles/b.tif", 0, 0, 1),
                      third = image("City/more/c.tif", 0, 0, 1), later = image("Alone/tiles/d.tif", 0, 0, 1),
                      copied = path("Copy/tiles/b.tif");
    // The ids are 1 for a.tif, 2 for b.tif and 3 for c.tif; the reads below use row 1.
    MosaicStore::create(path("City/City.qmd"), utm33).add({first, second, third});
    std::filesystem::copy(path("City"), path("Copy"), std::filesystem::copy_options::recursive);
    std::filesystem::remove(path("Copy/tiles/a.tif"));
    std::filesystem::remove_all(path("Copy/more"));
    // "Copy" has the catalog and one of its three images, while "Alone" has the catalog and none
    // of them, but an image of its own that is added later.
    std::filesystem::copy(path("City/City.qmd"), path("Alone/City.qmd"));

    MosaicStore copy = MosaicStore::open(path("Copy/City.qmd")), alone = MosaicStore::open(path("Alone/City.qmd"));
    // Adding an image usually clears its folder of rows without files. Here a.tif is missing
    // beside b.tif, but still exists in "City", so nothing may be removed.
    EXPECT_TRUE(copy.add({copied}).changedImages.empty());
    EXPECT_TRUE(alone.add({later}).changedImages.empty());
    // Reads a single cell of row 1, which raises a Failure if the image can't be found.
    const auto read = [](const MosaicStore& catalog) {
        const OwnedPlane cell(1, 1, PT_U16);
        newItemSource(catalog.item(1))->read(1, {0, 0, 1, 1}, cell.plane());
    };
    // In the first round a.tif in "City" is written anew in the same way, and both catalogs read
    // it there. In the second it is compressed, and no longer passes for the image that "Copy"
    // lost, while "Alone" still reads it.
    for (const std::vector<std::string>& options : {std::vector<std::string>(), {"COMPRESS=DEFLATE"}}) {
        std::filesystem::remove(first);
        image("City/tiles/a.tif", 0, 0, 1, utm33, options);  // the second is another file of the same name
        for (MosaicStore* catalog : {&copy, &alone}) catalog->followImages();
        EXPECT_EQ(codeOf([&] { read(copy); }), options.empty() ? S_OK : STG_E_FILENOTFOUND);
        EXPECT_NO_THROW(read(alone));
        // The image alone, opened by the name that other threads get, never shows another file either.
        Ref<IName> name;
        Ref<IUnknown> item;
        check(openDataset(path("Copy/City.qmd/Raster.OBJECTID=1")).query<IDataset>()->get_FullName(name.out()));
        check(name->Open(item.out()));
        EXPECT_EQ(codeOf([&] {
                      const OwnedPlane cell(1, 1, PT_U16);
                      pixelsBehind(Variant(item))->read(1, {0, 0, 1, 1}, cell.plane());
                  }),
                  options.empty() ? S_OK : STG_E_FILENOTFOUND);
    }
    // Rows whose files are missing from the copy still name the originals in "City"; only b.tif
    // was found beside the catalog.
    EXPECT_EQ(copy.images(), (std::vector{first, copied, third}));
    std::filesystem::rename(path("Copy"), path("Again"));
    copy = MosaicStore::open(path("Again/City.qmd"));
    // a.tif is reported at its place beside the moved catalog, where b.tif from the same folder
    // did arrive. c.tif stays, as its whole folder is missing here and the original can still be
    // found.
    EXPECT_EQ(copy.removeMissing(), std::vector{path("Again/tiles/a.tif")});
    EXPECT_TRUE(alone.removeMissing().empty());

    // The images that were added to the copy say nothing of the older ones after another move.
    std::filesystem::rename(path("Alone"), path("Moved"));
    EXPECT_TRUE(MosaicStore::open(path("Moved/City.qmd")).removeMissing().empty());
    // Now the original of c.tif is out of reach too, and its row is removed.
    std::filesystem::rename(path("City"), path("Away"));
    EXPECT_EQ(copy.removeMissing(), std::vector{third});
}

// The boundary and the statistics change with the catalog.
TEST_F(MosaicStoreTest, KnowsTheAreaOfItsImages) {
    MosaicStore city = newCity();
    EXPECT_TRUE(city.boundary().isEmpty());
    city.add({image("a.tif", 500000, 5000000, 1), image("b.tif", 500300, 5000000, 1)});
    // The images cover 500000 to 500600 and 500300 to 500900. Their overlap counts once, so the
    // union is 900 m wide and 400 m high.
    EXPECT_EQ(areaOf(city.boundary()), 900 * 400);
    // The call above has stored its result, in one row.
    EXPECT_EQ(city.database().table("QMD_City_BND").count(), 1);
    city.add({image("c.tif", 500600, 5000000, 1)});
    // c.tif reaches to 501200. A boundary that was still the stored one would give 900 x 400.
    EXPECT_EQ(areaOf(city.boundary()), 1200 * 400);

    const GdalErrors errors(path("City.qmd"));
    const std::unique_ptr<GDALDataset> other(
        GDALDataset::Open(path("City.qmd").c_str(), GDAL_OF_VECTOR | GDAL_OF_UPDATE));
    ASSERT_TRUE(other);
    other->ExecuteSQL("UPDATE QMD_City_CAT SET Category = 5 WHERE Name = 'a'", nullptr, nullptr);
    // Without a.tif the area begins at 500300 and ends at 501200. The change came from another
    // connection, so the store can't have noticed it in its own methods.
    EXPECT_EQ(areaOf(city.boundary()), 900 * 400);
    // An image can be hidden by either field, and both have to delete the statistics. They are set
    // again in each round, so the second doesn't profit from the first.
    for (const char* hidden : {"Category = 5", "MaxPS = 0"}) {
        city.setStatistics("of the whole");
        other->ExecuteSQL(CPLSPrintf("UPDATE QMD_City_CAT SET %s WHERE Name = 'b'", hidden), nullptr, nullptr);
        EXPECT_EQ(city.statistics(), std::nullopt) << hidden;
    }
}

}  // namespace vexa
