/*
 * Tests what is read from text files beside a raster, coefficients and control points, and that a
 * transform stored for a raster can be read back and removed. Each test writes its files next to
 * the fixture's a.tif, calls the function under test with that path, and compares the result with
 * numbers it knows, or expects a Failure for incomplete text.
 */
#include "platform/raster_store/georeference_files.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

using namespace vexa;

// Provides a.tif with 40 columns and 30 rows; the corner points expected below depend on this
// size.
class GeoreferenceFilesTest : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        RasterWriter(path("a.tif"), formatNamed("TIFF"), {.columns = 40, .rows = 30}).finish();
    }
};

// Both texts that suppliers write, and GDAL finds the same numbers in them.
TEST_F(GeoreferenceFilesTest, readsCoefficients) {
    std::array<double, 90> expected;
    // No two values are equal and the signs alternate, so a number that lands at the wrong index
    // is noticed.
    for (size_t i = 0; i < 90; ++i) expected[i] = (i % 2 ? -1 : 1) * (1 + static_cast<double>(i) / 7);
    const char* names[] = {"LINE", "SAMP", "LAT", "LONG", "HEIGHT"};
    const char* longNames[] = {"line", "samp", "lat", "long", "height"};
    const char* lists[] = {"LINE_NUM", "LINE_DEN", "SAMP_NUM", "SAMP_DEN"};
    const char* longLists[] = {"lineNumCoef", "lineDenCoef", "sampNumCoef", "sampDenCoef"};
    std::string txt, rpb =
                         "satId = \"X\";\nbandId = \"P\";\nSpecId = \"RPC00B\";\nBEGIN_GROUP = IMAGE\n\terrBias = "
                         "1.5;\n\terrRand = 0.5;\n";
    // Five offsets come first, then the five scales under the same names: i = 7 gives LAT_SCALE
    // and latScale.
    for (size_t i = 0; i < 10; ++i) {
        const std::string number = numberText(expected[i]);
        txt += std::string(names[i % 5]) + (i < 5 ? "_OFF: " : "_SCALE: ") + (number[0] == '-' ? "" : "+") + number +
               " pixels\r\n";
        rpb += "\t" + std::string(longNames[i % 5]) + (i < 5 ? "Offset = " : "Scale = ") + number + ";\n";
    }
    for (size_t list = 0; list < 4; ++list) {
        rpb += "\t" + std::string(longLists[list]) + " = (\n";
        for (size_t i = 0; i < 20; ++i) {
            // The same text goes into both files at index 10 + 20 * list + i, up to 10 + 60 + 19 =
            // 89. The comparison below is exact, so the text must keep every digit that the double
            // needs.
            const std::string number = numberText(expected[10 + 20 * list + i]);
            txt += std::string(lists[list]) + "_COEFF_" + std::to_string(i + 1) + ": " + number + "\r\n";
            rpb += "\t\t\t" + number + (i < 19 ? ",\n" : ");\n");
        }
    }
    rpb += "END_GROUP = IMAGE\nEND;\n";
    EXPECT_EQ(readCoefficients(path("a.tif")), std::nullopt);
    for (const auto& [file, text] : {std::pair("a_rpc.txt", txt), {"a.RPB", rpb}}) {
        SCOPED_TRACE(file);
        replaceFile(path(file), text);
        EXPECT_EQ(readCoefficients(path("a.tif")), expected);
        const DatasetHandle gdal(GDALDataset::Open(path("a.tif").c_str()));
        EXPECT_EQ(std::atof(gdal->GetMetadataItem("LAT_SCALE", "RPC")), expected[7]);
        removeFile(path(file));
    }
    // The cut leaves coefficients out, which must raise an error; only a raster without any gives
    // nullopt.
    replaceFile(path("a_RPC.TXT"), txt.substr(0, txt.size() / 2));
    EXPECT_THROW(readCoefficients(path("a.tif")), Failure);
}

TEST_F(GeoreferenceFilesTest, readsControlPoints) {
    // Corner lines have no pixel position, so it is derived from the size: the third is the lower
    // right pixel, column 39.5 and row 29.5.
    replaceFile(path("a_gcp.txt"), "x y z\n10 50 7\n20 50 8\n20 40 9\n10 40 10\n");
    auto points = readControlPoints(path("a.tif"), 40, 30);
    ASSERT_EQ(points.size(), 4u);
    EXPECT_EQ(std::pair(points[2].column, points[2].row), std::pair(39.5, 29.5));
    EXPECT_EQ(std::tuple(points[2].x, points[2].y, points[2].z), std::tuple(20, 40, 9));
    replaceFile(path("a_gcp.txt"), "1.5, 2.5, 100, 200\n3 4 300 400 50\n");
    points = readControlPoints(path("a.tif"), 40, 30);
    ASSERT_EQ(points.size(), 2u);
    EXPECT_EQ(std::tuple(points[1].column, points[1].y, points[1].z), std::tuple(3, 400, 50));
    // Two numbers fit neither form of line.
    replaceFile(path("a_gcp.txt"), "1 2\n");
    EXPECT_THROW(readControlPoints(path("a.tif"), 40, 30), Failure);
}

TEST_F(GeoreferenceFilesTest, keepsProjectionsAndTransforms) {
    EXPECT_FALSE(storedXform(path("a.tif")));
    const Ref<IPropertySet> object = newPropertySet();  // any object with an XML form
    setProperty(object.get(), "Order", 3);
    storeXform(path("a.tif"), object.get());
    // The transform must survive this change to what is stored for the raster.
    RasterSource::open(path("a.tif"))->setStatistics(1, {1, 2, 3, 4});
    const auto stored = storedXform(path("a.tif")).query<IPropertySet>();
    ASSERT_TRUE(stored);
    EXPECT_EQ(property(stored.get(), "Order"), Variant(3));
    // Null removes the stored transform, so the next read finds none.
    storeXform(path("a.tif"), nullptr);
    EXPECT_FALSE(storedXform(path("a.tif")));
}
