#include "platform/raster_store/aux_file.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

using namespace vexa;

class AuxFileTest : public TestFolder {};

// One file serves GDAL's statistics and our own elements, whoever writes first.
TEST_F(AuxFileTest, ownElementsAndStatisticsLiveTogether) {
    const std::string name = path("a.tif"), element = "<GeodataXform a=\"1\">\n  <B>&lt;2&gt;</B>\n</GeodataXform>\n";
    const auto source = RasterWriter(name, formatNamed("TIFF"), {.columns = 4, .rows = 4}).finish();
    EXPECT_EQ(auxElement(name, "GeodataXform"), std::nullopt);
    for (int turn = 0; turn < 2; ++turn) {
        setAuxElement(name, "GeodataXform", element);
        source->setNoData(1, turn);
        source->setStatistics(1, {1, 2, 3, static_cast<double>(turn)});
        EXPECT_EQ(auxElement(name, "GeodataXform"), element);
    }
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "a.tif.aux.xml"}));
    setAuxElement(name, "GeodataXform", std::nullopt);
    EXPECT_EQ(auxElement(name, "GeodataXform"), std::nullopt);
    EXPECT_EQ(RasterSource::open(name)->info()->bands[0].statistics, (StoredStatistics{1, 2, 3, 1}));

    EXPECT_THROW(setAuxElement(name, "GeodataXform", "<Other/>"), Failure);
    replaceFile(name + ".aux.xml", "<PAMDataset><cut");
    EXPECT_THROW(setAuxElement(name, "GeodataXform", element), Failure);
}
