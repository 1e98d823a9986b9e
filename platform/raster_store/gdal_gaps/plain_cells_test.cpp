/*
 * Writes small plain rasters through writePlanes and compares every cell with what GDAL reads,
 * first from the open dataset and then after opening the file again. One test goes through the
 * layouts of bands, byte orders and row margins, with values computed from the place of a cell.
 * The other mixes writes that GDAL's cache collects with one that goes past it, so the order of
 * its calls decides which value must remain.
 */
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal_gaps/plain_cells.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/window_write.h"

#include <gtest/gtest.h>

#include <string>

namespace vexa {
namespace {

constexpr int width = 9, height = 6, bands = 3;

// Differs for every cell, so a misplaced one shows where it came from: band 2, column 3, row 4
// gives 2034. The largest value, 3085, fits into 16 bits.
int valueAt(int band, int x, int y) { return 1000 * band + 10 * x + y; }

// Parts of all bands, of one, and over cells that were read before.
void writeParts(GDALDataset& file, const GdalErrors& errors) {
    // `band` is the first band to write, and `count` how many follow one another from there.
    const auto write = [&](int band, int count, int column, int row, int columns, int rows) {
        const OwnedPlanes planes(columns, rows, static_cast<size_t>(count), PT_S16);
        for (const Plane& plane : planes) {
            plane.mask.setAll();
            for (int i = 0; i < columns * rows; ++i)
                static_cast<int16_t*>(plane.pixels)[i] =
                    static_cast<int16_t>(valueAt(band, column + i % columns, row + i / columns));
            ++band;
        }
        // The loop has moved `band` past the last plane, so the subtraction leads back to the
        // first: 1 + 3 - 3 = 1.
        writePlanes(file, band - count, column, row, planes, errors);
    };
    write(1, bands, 0, 0, 5, height);
    // Row 2 is read in full before its last four cells are written, so GDAL holds an old copy of
    // it. Where pixels have all bands, writing a single one must also leave the others as they
    // were.
    for (int band = 1; band <= bands; ++band) {
        int16_t row[width];
        ASSERT_EQ(file.GetRasterBand(band)->RasterIO(GF_Read, 0, 2, width, 1, row, width, 1, GDT_Int16, 0, 0, nullptr),
                  CE_None);
        write(band, 1, 5, 0, 4, height);
    }
}

void expectAll(GDALDataset& file) {
    // Row 2 comes first because GDAL read it last before the write. Any other row would take its
    // place in GDAL's memory and hide a stale copy.
    for (int band = 1; band <= bands; ++band)
        for (int y : {2, 0, 1, 3, 4, 5}) {
            int16_t row[width];
            ASSERT_EQ(
                file.GetRasterBand(band)->RasterIO(GF_Read, 0, y, width, 1, row, width, 1, GDT_Int16, 0, 0, nullptr),
                CE_None);
            for (int x = 0; x < width; ++x) ASSERT_EQ(row[x], valueAt(band, x, y)) << band << ": " << x << ", " << y;
        }
}

struct PlainCellsTest : TestFolder {};

TEST_F(PlainCellsTest, LieWhereGdalReadsThem) {
    setUpGdal();
    for (const auto& [driver, option] : {std::pair("ENVI", "INTERLEAVE=BSQ"),
                                         {"ENVI", "INTERLEAVE=BIL"},
                                         {"ENVI", "INTERLEAVE=BIP"},
                                         {"EHdr", "NBITS=16"},
                                         {"ERS", "PIXELTYPE="}})
        for (const std::string more : {"", "byte order = 1\n", "major frame offsets = {0, 4}\n"}) {
            // The extra header lines are for ENVI only, and the margin only for the layouts that
            // keep the bands of a row together. That makes ten cases: two for BSQ, three each for
            // BIL and BIP, and one each for EHdr and ERS.
            const bool isInRows = option != std::string("INTERLEAVE=BSQ") || more.starts_with("byte");
            if (!more.empty() && (driver != std::string("ENVI") || !isInRows)) continue;
            SCOPED_TRACE(std::string(driver) + " " + option + " " + more);
            const std::string path = this->path(driver == std::string("ERS") ? "plain.ers" : "plain.bil");
            const GdalErrors errors(path);
            const char* const options[] = {option, nullptr};
            DatasetHandle file(GetGDALDriverManager()->GetDriverByName(driver)->Create(
                path.c_str(), width, height, bands, GDT_Int16, const_cast<char**>(options)));
            if (!more.empty()) {
                // The file is closed first, so that its header is complete on disk before a line
                // is added. Opening it again makes GDAL use the new byte order or margin, and all
                // cells are written after that.
                file.reset();
                std::ofstream(this->path("plain.hdr"), std::ios::app) << more;
                file.reset(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            }
            ASSERT_TRUE(file && PlainCells::areIn(*file));
            writeParts(*file, errors);
            expectAll(*file);
            file.reset(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER));
            ASSERT_TRUE(file);
            expectAll(*file);
            file.reset();
            // Cases share their file names, so each removes its files before the next one creates
            // its own.
            GetGDALDriverManager()->GetDriverByName(driver)->Delete(path.c_str());
        }
}

// Each cell of a column would take a call of the system, so the cache collects these. Rows go past it.
TEST_F(PlainCellsTest, MayFollowColumnsInTheCache) {
    setUpGdal();
    constexpr int side = 128;
    const std::string path = this->path("columns.bil");
    const GdalErrors errors(path);
    DatasetHandle file(
        GetGDALDriverManager()->GetDriverByName("EHdr")->Create(path.c_str(), side, side, 1, GDT_Int16, nullptr));
    ASSERT_TRUE(file);
    const auto write = [&](int column, int row, int columns, int rows, int16_t value) {
        const OwnedPlane plane(columns, rows, PT_S16);
        plane.plane().mask.setAll();
        std::fill_n(static_cast<int16_t*>(plane.plane().pixels), columns * rows, value);
        writePlanes(*file, 1, column, row, {&plane.plane(), 1}, errors);
    };
    // A column has 2 bytes in each row, far below the 256 from which areFaster always chooses the
    // direct way.
    for (int column = 0; column < side; ++column) write(column, 0, 1, side, static_cast<int16_t>(column));
    EXPECT_GE(GDALGetCacheUsed64(), side * side * 2);
    // This row has 128 * 2 = 256 bytes, just enough to go past the cache. The columns waiting
    // there must reach the file first, or they would later overwrite the -1.
    write(0, 10, side, 1, -1);
    // Goes through the cache again, which must load row 10 with its new cells. Where the two
    // cross, the later -2 remains.
    write(7, 0, 1, side, -2);
    file.reset();
    file.reset(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER));
    ASSERT_TRUE(file);
    int16_t cells[side * side];
    ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, side, side, cells, side, side, GDT_Int16, 0, 0, nullptr),
              CE_None);
    // Cell 1287 is column 7 of row 10 and holds -2, its neighbour 1288 holds -1, and cell 1416, in
    // column 8 of row 11, holds 8.
    for (int i = 0; i < side * side; ++i) ASSERT_EQ(cells[i], i % side == 7 ? -2 : i / side == 10 ? -1 : i % side) << i;
}

}  // namespace
}  // namespace vexa
