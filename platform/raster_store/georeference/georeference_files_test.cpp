/*
 * Checks that georeferences in files beside a raster are found, followed when they change, and
 * taken along. The fixture writes a small TIFF, and the tests put text files beside it or beside
 * rasters of their own, then read them back through RasterSource or the functions under test. The
 * first test leads a table of scenes through statistics, copying, editing, a new reference,
 * renaming and removal, and compares the raster's place along the way. The others deal with one
 * kind of file each: .prj files, world files, coefficients, control points and the stored
 * transform.
 */
#include "platform/raster_store/georeference/georeference_files.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

#include <fstream>

using namespace vexa;

// Gives each test a raster a.tif of 40 x 30 pixels without a georeference, so that a place found
// later comes from the files that the test wrote.
class GeoreferenceFilesTest : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        RasterWriter(path("a.tif"), formatNamed("TIFF"), {.columns = 40, .rows = 30}).finish();
    }
};

namespace {

// The coefficients for the upper left part of a raster, as XML or as text. They consist of offsets, scales and four
// lists.
std::string coefficients(bool asXml) {
    // Offsets and scales gather in one string and the coefficients in another, because the formats
    // order them differently: the XML has the coefficients first, in an element of their own, and
    // the plain text has them last.
    std::string text, lists;
    const auto put = [&](std::string& to, const std::string& name, const std::string& value) {
        to += asXml ? "<" + name + ">" + value + "</" + name + ">" : name + ": " + value + "\n";
    };
    for (const char* name : {"LINE", "SAMP", "LAT", "LONG", "HEIGHT"}) {
        put(text, name + std::string("_OFF"), "20");
        put(text, name + std::string("_SCALE"), "10");
    }
    // The sixth letter tells numerators from denominators: LINE_NUM has its 1 at coefficient 2,
    // LINE_DEN at coefficient 1, the constant term. So both denominators are 1 everywhere and
    // can't become zero.
    for (const char* name : {"LINE_NUM", "LINE_DEN", "SAMP_NUM", "SAMP_DEN"})
        for (int i = 1; i <= 20; ++i)
            put(lists, name + std::string("_COEFF_") + std::to_string(i), i == 1 + (name[5] == 'N') ? "1" : "0");
    return asXml ? "<Dimap_Document><Rational_Function_Model><Global_RFM><Inverse_Model>" + lists +
                       "</Inverse_Model><RFM_Validity>" + text +
                       "</RFM_Validity></Global_RFM></Rational_Function_Model></Dimap_Document>"
                 : text + lists;
}

}  // namespace

// Scenes as suppliers deliver them, and rasters of other programs with georeference files. Whatever is done with a
// raster, its own bytes and its place don't change, and files that it shares are left alone.
TEST_F(GeoreferenceFilesTest, GoAlongWithTheirRaster) {
    const std::string dimap =
                          "<Dimap_Document><Metadata_Id><METADATA_FORMAT version=\"2.0\">DIMAP</METADATA_FORMAT>"
                          "</Metadata_Id></Dimap_Document>",
                      utm = SpatialReference::fromCode(32633).prjText(), world = "10\n0\n0\n-10\n500005\n4999995\n";
    // The files in `own` belong to this raster alone and must go with it when it is renamed or
    // removed. Those in `ofAll` must stay, with the same text. The neighbours decide about a .prj
    // file: map.prj belongs to map.tif, but roads.prj also serves roads.shp.
    const struct {
        const char *raster, *format;
        std::map<std::string, std::string> own, ofAll;
    } kinds[] = {
        {"LC08_B1.TIF",
         "TIFF",
         {},
         {{"LC08_MTL.txt", "GROUP = L1_METADATA_FILE\nEND_GROUP = L1_METADATA_FILE\nEND\n"}}},
        {"IMAGERY.TIF", "TIFF", {}, {{"METADATA.DIM", dimap}}},
        {"IMG_X_R1C1.TIF", "TIFF", {}, {{"DIM_X.XML", dimap}, {"RPC_X.XML", coefficients(true)}}},
        {"po_1.tif", "TIFF", {{"po_1_rpc.txt", coefficients(false)}, {"po_1_metadata.txt", "Version Number: 1\n"}}, {}},
        {"po_2.tif", "TIFF", {{"po_2_RPC.TXT", coefficients(false)}, {"po_2_gcp.txt", "1 2 3 4\n"}}, {}},
        {"map.tif", "TIFF", {{"map.prj", utm}, {"map.tfw", world}}, {}},
        {"map.png", "PNG", {{"map.prj", utm}, {"map.pgw", world}}, {}},
        {"map.jpg", "JPEG", {{"map.prj", utm}, {"map.jgw", world}}, {}},
        {"roads.tif", "TIFF", {{"roads.tfw", world}}, {{"roads.prj", utm}, {"roads.shp", "shapes"}}},
        {"house.tif", "TIFF", {{"house.tfw", world}}, {{"house.prj", "\xEF\xBB\xBF" + utm}, {"house.obj", "a model"}}},
        {"site.tif", "TIFF", {}, {{"site.prj", "the project of another program"}}},
    };
    // Opens the raster anew for each comparison. The tuple differs as soon as the reference, the
    // transform or a coefficient does; of the control points only the number counts.
    const auto placeOf = [&](const std::string& raster) {
        const auto info = RasterSource::open(raster)->info();
        return std::tuple(info->reference.code(), info->transform, readCoefficients(raster),
                          readControlPoints(raster, 40, 30).size());
    };
    removeRasterFiles(path("a.tif"));
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.raster);
        const std::string scene = path("scene"), raster = scene + "/" + kind.raster;
        const auto whole = [&](const std::string& file) { return readFile(scene + "/" + file); };
        const auto names = [&] {
            std::set<std::string> found;
            for (const auto& file : std::filesystem::directory_iterator(scene))
                found.insert(file.path().filename().string());
            return found;
        };
        std::filesystem::create_directories(scene);
        std::filesystem::create_directories(path("away"));
        const auto make = [&] {
            RasterWriter writer(raster, formatNamed(kind.format), {.columns = 40, .rows = 30, .hasHoles = false});
            const OwnedPlane pixels(40, 30, PT_U8);
            fillPlane(pixels.plane(), 7);
            pixels.plane().mask.setAll();
            writer.write(0, 0, {&pixels.plane(), 1});
            writer.finish();
        };
        make();
        // The baseline, taken before the companions exist. Three kinds must still equal it with
        // them: LC08_B1.TIF, IMAGERY.TIF and site.tif, which have a single shared file and none of
        // their own. IMG_X_R1C1.TIF has no file of its own either, but its second shared one
        // brings coefficients.
        const auto placeOfNone = placeOf(raster);
        for (const auto* files : {&kind.own, &kind.ofAll})
            for (const auto& [name, text] : *files) replaceFile(scene + "/" + name, text);
        const auto place = placeOf(raster);
        // Two of these files contain no georeference.
        EXPECT_EQ(place == placeOfNone, kind.own.empty() && kind.ofAll.size() < 2);
        // Compared again before the edit below, which does change a pixel. Until then the file
        // must stay as it is, so the statistics have to be kept outside it.
        const std::string bytes = readFile(raster);

        RasterSource::open(raster)->setStatistics(1, {7, 7, 7, 0});
        EXPECT_TRUE(RasterSource::open(raster)->info()->bands[0].statistics);
        EXPECT_EQ(placeOf(raster), place);
        // The copy gets another stem and a folder without the scene's files. It has the same place
        // only if copying brings along what the shared files say, too.
        copyRasterFiles(raster, path("away/b") + extensionOf(raster));
        EXPECT_EQ(placeOf(path("away/b") + extensionOf(raster)), place);
        EXPECT_EQ(readFile(raster), bytes);
        if (formatNamed(kind.format).canEdit) {
            editRasterFiles(raster, [&](const std::string& copy) {
                const OwnedPlane pixel(1, 1, PT_U8);
                pixel.plane().mask.setAll();
                fillPlane(pixel.plane(), 9);
                const auto edited = RasterSource::open(copy);
                edited->write(1, 3, 3, {&pixel.plane(), 1});
                edited->flush();
            });
            EXPECT_EQ(placeOf(raster), place);
        }
        const auto other = SpatialReference::fromCode(25832);
        // From here on the expected place is `moved`: the new reference with whatever else the
        // raster had.
        RasterSource::open(raster)->setReference(other);
        const auto moved = placeOf(raster);
        EXPECT_EQ(std::get<0>(moved), 25832);
        EXPECT_TRUE(ownReferenceOf(*openRasterFile(raster)).isKnown()) << "other programs don't look into .prj files";
        // A .prj file of the raster's own must not contradict the new reference. map.prj said
        // 32633, so afterwards it has to be gone, unreadable or say 25832. A shared one such as
        // roads.prj may keep the old reference, since it also describes the shapes.
        const SpatialReference beside = referenceBeside(raster);
        EXPECT_TRUE(kind.ofAll.contains(stemOf(raster) + ".prj") || !beside.isKnown() || beside == other);
        const std::string renamed = scene + "/c" + extensionOf(raster);
        moveRasterFiles(raster, renamed);
        EXPECT_EQ(placeOf(renamed), moved);
        // None of the raster's own files may stay behind under the old name, where a later raster
        // of that name would pick them up.
        for (const auto& [name, text] : kind.own) EXPECT_FALSE(fileExists(scene + "/" + name)) << name;
        removeRasterFiles(renamed);
        // After the removal the folder must hold exactly the shared files. For map.tif that means
        // nothing at all, so a forgotten companion of the renamed raster fails here as well.
        std::set<std::string> left;
        for (const auto& [name, text] : kind.ofAll) {
            left.insert(name);
            EXPECT_EQ(whole(name), text);
        }
        EXPECT_EQ(names(), left);
        // The next kind needs an empty folder: three of them have the stem "map", and the list of
        // names is compared exactly.
        std::filesystem::remove_all(scene);
        std::filesystem::remove_all(path("away"));
    }
}

// A .prj file counts wherever its raster has a place, and whatever else has the same name.
TEST_F(GeoreferenceFilesTest, TellTheReferenceOfPlacedRasters) {
    replaceFile(path("a.prj"), SpatialReference::fromCode(25833).prjText());
    // The length 4 is needed because the literal begins with null characters, at which a string
    // made from the bare pointer would end.
    replaceFile(path("a.shp"), std::string("\0\0\x27\x0A", 4) + std::string(96, '\x40'));  // shapes some way off
    EXPECT_EQ(RasterSource::open(path("a.tif"))->info()->reference.code(), 0) << "a scan that lies nowhere";
    // The world file gives the raster a place, and only now does the .prj file count, though it
    // hasn't changed.
    replaceFile(path("a.tfw"), "10\n0\n0\n-10\n500005\n4999995\n");
    EXPECT_EQ(RasterSource::open(path("a.tif"))->info()->reference.code(), 25833);
    copyRasterFiles(path("a.tif"), path("b.tif"));
    EXPECT_EQ(RasterSource::open(path("b.tif"))->info()->reference.code(), 25833);
}

// A georeference file that is corrected by hand takes effect while the raster is open.
TEST_F(GeoreferenceFilesTest, AreFollowedWhileTheRasterIsOpen) {
    for (const char* name : {"a.tfw", "a.wld"}) {
        SCOPED_TRACE(name);
        const auto say = [&](const char* left) {
            // The world file names the centre of the upper left cell, the transform its corner:
            // with steps of 10, 500005 becomes 500005 - 10 / 2 = 500000.
            std::ofstream(path(name)) << "10\n0\n0\n-10\n" << left << "\n4999995\n";
        };
        say("500005");
        const auto host = RasterSource::open(path("a.tif"));
        EXPECT_EQ(host->info()->transform.value()[0], 500000);
        // `host` still holds the raster open. The new number has one more digit, so the file's
        // size changes even if both writes get the same time.
        say("1600005");
        EXPECT_EQ(RasterSource::open(path("a.tif"))->info()->transform.value()[0], 1600000);
        // Otherwise a.tfw would still be there when a.wld has its turn.
        removeFile(path(name));
    }
}

// The coefficients in both text formats of suppliers are the same that GDAL reads.
TEST_F(GeoreferenceFilesTest, ReadsCoefficients) {
    std::array<double, 90> expected;
    // The numbers differ in size and alternate in sign, so a mixed-up order or a lost sign shows:
    // index 0 has 1, index 7 has -(1 + 7 / 7) = -2.
    for (size_t i = 0; i < 90; ++i) expected[i] = (i % 2 ? -1 : 1) * (1 + static_cast<double>(i) / 7);
    const char* names[] = {"LINE", "SAMP", "LAT", "LONG", "HEIGHT"};
    const char* longNames[] = {"line", "samp", "lat", "long", "height"};
    const char* lists[] = {"LINE_NUM", "LINE_DEN", "SAMP_NUM", "SAMP_DEN"};
    const char* longLists[] = {"lineNumCoef", "lineDenCoef", "sampNumCoef", "sampDenCoef"};
    std::string txt, rpb =
                         "satId = \"X\";\nbandId = \"P\";\nSpecId = \"RPC00B\";\nBEGIN_GROUP = IMAGE\n\terrBias = "
                         "1.5;\n\terrRand = 0.5;\n";
    for (size_t i = 0; i < 10; ++i) {
        const std::string number = numberText(expected[i]);
        // Positive numbers get a plus sign, and a unit and a carriage return follow, all of which
        // the reader must cope with.
        txt += std::string(names[i % 5]) + (i < 5 ? "_OFF: " : "_SCALE: ") + (number[0] == '-' ? "" : "+") + number +
               " pixels\r\n";
        rpb += "\t" + std::string(longNames[i % 5]) + (i < 5 ? "Offset = " : "Scale = ") + number + ";\n";
    }
    for (size_t list = 0; list < 4; ++list) {
        rpb += "\t" + std::string(longLists[list]) + " = (\n";
        for (size_t i = 0; i < 20; ++i) {
            // The lists follow the ten offsets and scales, so the first coefficient of SAMP_NUM,
            // list 2, has index 10 + 20 * 2 = 50.
            const std::string number = numberText(expected[10 + 20 * list + i]);
            txt += std::string(lists[list]) + "_COEFF_" + std::to_string(i + 1) + ": " + number + "\r\n";
            rpb += "\t\t\t" + number + (i < 19 ? ",\n" : ");\n");
        }
    }
    rpb += "END_GROUP = IMAGE\nEND;\n";
    EXPECT_EQ(readCoefficients(path("a.tif")), std::nullopt);
    // Each file is removed before the next is written, so that each format is read on its own.
    for (const auto& [file, text] : {std::pair("a_rpc.txt", txt), {"a.RPB", rpb}}) {
        SCOPED_TRACE(file);
        replaceFile(path(file), text);
        EXPECT_EQ(readCoefficients(path("a.tif")), expected);
        const DatasetHandle gdal(GDALDataset::Open(path("a.tif").c_str()));
        // The scales begin at index 5 with LINE and SAMP, so LAT_SCALE is number 7.
        EXPECT_EQ(std::atof(gdal->GetMetadataItem("LAT_SCALE", "RPC")), expected[7]);
        removeFile(path(file));
    }
    // Half of the text lacks the last coefficients. A file that exists but is incomplete must
    // raise an error instead of counting as none.
    replaceFile(path("a_RPC.TXT"), txt.substr(0, txt.size() / 2));
    EXPECT_THROW(readCoefficients(path("a.tif")), Failure);
}

TEST_F(GeoreferenceFilesTest, ReadsControlPoints) {
    // The heading has no numbers and is skipped. Four lines of three numbers are corners,
    // clockwise from the upper left, so the third belongs to the lower right pixel, whose centre
    // is (40 - 0.5, 30 - 0.5).
    replaceFile(path("a_gcp.txt"), "x y z\n10 50 7\n20 50 8\n20 40 9\n10 40 10\n");
    auto points = readControlPoints(path("a.tif"), 40, 30);
    ASSERT_EQ(points.size(), 4u);
    EXPECT_EQ(std::pair(points[2].column, points[2].row), std::pair(39.5, 29.5));
    EXPECT_EQ(std::tuple(points[2].x, points[2].y, points[2].z), std::tuple(20, 40, 9));
    // Commas separate as well as spaces, and the height may be missing in one line and present in
    // the next.
    replaceFile(path("a_gcp.txt"), "1.5, 2.5, 100, 200\n3 4 300 400 50\n");
    points = readControlPoints(path("a.tif"), 40, 30);
    ASSERT_EQ(points.size(), 2u);
    EXPECT_EQ(std::tuple(points[1].column, points[1].y, points[1].z), std::tuple(3, 400, 50));
    replaceFile(path("a_gcp.txt"), "1 2\n");
    EXPECT_THROW(readControlPoints(path("a.tif"), 40, 30), Failure);
}

TEST_F(GeoreferenceFilesTest, KeepsProjectionsAndTransforms) {
    const auto now = [&] { return describedAnew(path("a.tif")); };
    EXPECT_FALSE(storedXform(now()));
    const Ref<IPropertySet> object = newPropertySet();  // any object with an XML form
    setProperty(object.get(), "Order", 3);
    storeXform(now(), object.get());
    // Setting statistics between storing and reading must not lose the transform.
    RasterSource::open(path("a.tif"))->setStatistics(1, {1, 2, 3, 4});
    const auto stored = storedXform(now()).query<IPropertySet>();
    ASSERT_TRUE(stored);
    EXPECT_EQ(property(stored.get(), "Order"), Variant(3));
    storeXform(now(), nullptr);
    EXPECT_FALSE(storedXform(now()));
}
