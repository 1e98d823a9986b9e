/*
 * Checks that the companion file beside a raster survives its several users: GDAL, this system,
 * other programs and other owners. Elements and statistics are written in turn and read back,
 * companions are damaged or closed on purpose, and rasters are moved behind the system's back. The
 * tests use real files in a test folder, except one that uses a simulated cloud store.
 */
#include "platform/raster_store/aux_file.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/test_store.h"

#include <gdal_priv.h>

#include <algorithm>
#include <unistd.h>

using namespace vexa;

class AuxFileTest : public TestFolder {};

// The file contains both GDAL's statistics and the system's own elements, whichever was written first.
TEST_F(AuxFileTest, OwnElementsAndStatisticsLiveTogether) {
    // The text has the line breaks and the indentation of two spaces with which elements are
    // printed, so it can be compared exactly.
    const std::string name = path("a.tif"), element = "<GeodataXform a=\"1\">\n  <B>&lt;2&gt;</B>\n</GeodataXform>\n";
    const auto source = RasterWriter(name, formatNamed("TIFF"), {.columns = 4, .rows = 4}).finish();
    EXPECT_EQ(auxElement(name, "GeodataXform"), std::nullopt);
    // In the first turn the element is there before GDAL writes, in the second it is put into a
    // file that already has statistics. The turn's number is part of the values, so the check
    // further down can tell the second write from the first.
    for (int turn = 0; turn < 2; ++turn) {
        setAuxElement(name, "GeodataXform", element);
        source->setNoData(1, turn);
        source->setStatistics(1, {1, 2, 3, static_cast<double>(turn)});
        EXPECT_EQ(auxElement(name, "GeodataXform"), element);
    }
    const std::array<double, 6> tilted{100, 2, 1, 200, 1, -2};
    source->setTransform(tilted);
    source->setTable(1, {{"Value", std::vector<int64_t>{1}}});
    EXPECT_EQ(RasterSource::open(name)->info()->transform, tilted);
    // Neither the tilted transform nor the table may bring a further file.
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "a.tif.aux.xml"}));
    // Removing the element must also remove its copy in the metadata, or the next load would
    // restore it. GDAL's statistics stay.
    setAuxElement(name, "GeodataXform", std::nullopt);
    EXPECT_EQ(auxElement(name, "GeodataXform"), std::nullopt);
    EXPECT_EQ(RasterSource::open(name)->info()->bands[0].statistics, (StoredStatistics{1, 2, 3, 1}));

    // The root's name differs from the requested one, which raises before anything is written.
    EXPECT_THROW(setAuxElement(name, "GeodataXform", "<Other/>"), Failure);
    // A truncated file of another program doesn't keep the raster from opening, unless an element of the system is
    // lost.
    for (const auto& [text, isOpen] :
         {std::pair("", true), {"<PAMDataset><cut", true}, {"<GeodataXform><cut", false}}) {
        // An empty file counts as none. The second text can't be parsed but doesn't mention the
        // element, so nothing is found; the third does mention it, so the failure is passed on.
        replaceFile(name + ".aux.xml", text);
        EXPECT_EQ(failed(guarded([&] { auxElement(name, "GeodataXform"); })), !isOpen) << text;
    }
    // The damaged text of the last case is still there, and writing raises instead of replacing
    // it.
    EXPECT_THROW(setAuxElement(name, "GeodataXform", element), Failure);
}

TEST_F(AuxFileTest, ElementsLieInStores) {
    const TestStore store;
    const std::string name = "s3://store/a.tif", element = "<GeodataXform a=\"1\" />\n";
    setAuxElement(name, "GeodataXform", element);
    EXPECT_EQ(auxElement(name, "GeodataXform"), element);
    // The last element takes the metadata copy with it, which leaves the root empty, so the whole
    // file is removed.
    setAuxElement(name, "GeodataXform", std::nullopt);
    EXPECT_TRUE(store.files.empty());
}

// GDAL drops the elements of parts when it writes the file for the whole.
TEST_F(AuxFileTest, AllPartsOfAFileKeepWhatIsToldOfThem) {
    // The parts are named without the file, as "GTIFF_DIR:2:" is what remains of the full name
    // once the file's path is cut out. There are two because elements of one name are replaced
    // together: restored one by one, the second part would erase the first.
    const std::string name = path("a.tif"),
                      parts =
                          "<Part name=\"GTIFF_DIR:2:\"><A/></Part><Part name=\"GTIFF_DIR:3:\"><B/></Part>"
                          "<Subdataset name=\"GTIFF_DIR:2:a.tif\"><PAMDataset/></Subdataset>";
    const auto source = RasterWriter(name, formatNamed("TIFF"), {.columns = 4, .rows = 4}).finish();
    replaceFile(name + ".aux.xml", "<PAMDataset>" + parts + "</PAMDataset>");
    source->setStatistics(1, {1, 2, 3, 4});
    EXPECT_TRUE(auxElement("GTIFF_DIR:2:" + name, "A"));
    EXPECT_TRUE(auxElement("GTIFF_DIR:3:" + name, "B"));
    EXPECT_TRUE(auxElement(name, "Subdataset"));
}

// NITF headers store few digits, so the exact geotransform is in the companion. It is ignored after another program has
// moved the raster.
TEST_F(AuxFileTest, RastersInNitfFilesLieWhereTheirHeaderMeans) {
    for (const int code : {4326, 32632}) {
        // The raster moves by 500 cells, which is 0.0615 degrees or 1250 metres, far more than the
        // header's rounding.
        const double cell = code == 4326 ? 0.000123 : 2.5, move = 500 * cell;
        std::array<double, 6> place{code == 4326 ? 10.1234567 : 500000.37, cell, 0, 50.7654321, 0, -cell}, seen;
        const std::string name = path(std::to_string(code) + ".ntf");
        const NewRaster wanted{
            .columns = 40, .rows = 30, .transform = place, .reference = SpatialReference::fromCode(code)};
        const auto source = RasterWriter(name, formatNamed("NITF"), wanted).finish();
        EXPECT_EQ(source->info()->transform, place);
        place[0] += move;
        source->setTransform(place);
        EXPECT_EQ(source->info()->transform, place);
        {
            // GDAL is used directly here, as another program would. The block ends before the
            // raster is described anew, so that the dataset is closed and its header written.
            const std::unique_ptr<GDALDataset> other(GDALDataset::Open(name.c_str(), GDAL_OF_UPDATE));
            other->GetGeoTransform(seen.data());
            EXPECT_NEAR(seen[0], place[0], code == 4326 ? 1 / 3600.0 : 1) << "others see the header alone";
            seen[0] += move;
            EXPECT_EQ(other->SetGeoTransform(seen.data()), CE_None);
        }
        // A tenth of the move is tolerated: enough for the header's few digits, but too little for
        // the outdated companion, which is off by the whole move.
        EXPECT_NEAR(describedAnew(name).transform->front(), place[0] + move, move / 10);
    }
    // The header of this format can't be changed. It is ignored as long as it stays the same.
    const std::string name = path("a.hdf");
    std::array<double, 6> place{500000, 10, 0, 5500000, 0, -10};
    const auto source =
        RasterWriter(name, formatNamed("HDF"), {.columns = 40, .rows = 30, .transform = place}).finish();
    // The second turn must replace a place that is already in the companion: 505000 first, then
    // 510000.
    for (int turn = 0; turn < 2; ++turn) {
        place[0] += 5000;
        source->setTransform(place);
        EXPECT_EQ(describedAnew(name).transform, place);
    }
}

// Companions may belong to another user who has closed them. The raster opens nevertheless, and they aren't deleted.
TEST_F(AuxFileTest, ClosedCompanionsAreLeftOutAndStay) {
    // The folder and the raster are opened to everybody, so that the later change of user leaves
    // the companion as the only obstacle.
    std::filesystem::permissions(path(""), std::filesystem::perms::all);
    const std::string name = path("a.tif");
    RasterWriter(name, formatNamed("TIFF"), {.columns = 400, .rows = 400}).finish();
    std::filesystem::permissions(name, std::filesystem::perms{0666});
    const uid_t user = ::geteuid();
    for (const std::string ending : {".aux.xml", ".ovr", ".vat.dbf", "_rpc.txt"}) {
        SCOPED_TRACE(ending);
        // Coefficients replace the raster's extension, as in a_rpc.txt, while the other endings
        // are appended, as in a.tif.ovr.
        const std::string closed = ending[0] == '_' ? path("a" + ending) : name + ending;
        replaceFile(closed, "of somebody else");
        std::filesystem::permissions(closed, std::filesystem::perms::none);
        // Only the effective user changes, so root can be restored below. For anyone else this
        // call changes nothing, as a file without permissions is closed even to its owner.
        ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);  // root may read all files
        std::vector<std::string> refused;
        // Notes which operations were refused instead of stopping at the first, and accepts no
        // other reason than denied access.
        const auto attempt = [&](const char* what, const auto& work) {
            try {
                work();
            } catch (const Failure& failure) {
                refused.push_back(what);
                EXPECT_EQ(failure.code(), STG_E_ACCESSDENIED) << what << ": " << failure.text();
            }
        };
        attempt("open", [&] { EXPECT_EQ(RasterSource::open(name)->info()->columns, 400); });
        attempt("coefficients", [&] { EXPECT_FALSE(readCoefficients(name)); });
        attempt("copy", [&] { copyRasterFiles(name, path("b.tif")); });
        attempt("edit", [&] { editRasterFiles(name, [](const std::string&) {}); });
        if (ending != "_rpc.txt") {
            attempt("no data", [&] { RasterSource::open(name)->setNoData(1, 3); });
            attempt("no pyramids", [&] { RasterSource::open(name)->dropPyramids(); });
        }
        ASSERT_EQ(::seteuid(user), 0);
        // Whatever only reads the raster must succeed beside each closed companion.
        EXPECT_EQ(std::ranges::count(refused, "open") + std::ranges::count(refused, "copy") +
                      std::ranges::count(refused, "coefficients"),
                  0);
        EXPECT_EQ(std::ranges::count(refused, "edit"), 1);
        // A comparison serves as the expected count: 1 where the operation must be refused, 0
        // where it must succeed or wasn't attempted.
        EXPECT_EQ(std::ranges::count(refused, "no data"), ending != "_rpc.txt");
        EXPECT_EQ(std::ranges::count(refused, "no pyramids"), ending == ".ovr");
        // The owner needs the right to read back before the content can be compared.
        std::filesystem::permissions(closed, std::filesystem::perms{0600});
        EXPECT_EQ(readFile(closed), "of somebody else");
        removeFile(closed);
        removeRasterFiles(path("b.tif"));
    }
}
