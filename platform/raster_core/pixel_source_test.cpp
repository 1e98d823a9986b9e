/*
 * Reads small synthetic rasters by area and checks the pixels that come out. The first tests write
 * the same planes to a file and compare or repeat the reads on both sources. The others use memory
 * alone to check what resampling does with not-a-number values, holes, complex pixels and the
 * edges of a raster whose size isn't a multiple of the coarse cells. In each, the size of the
 * output planes against that of the area sets the resolution.
 */
#include "platform/raster_core/memory_source.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

using namespace vexa;

class PixelSourceTest : public TestFolder {};

// The same raster in memory and in a file must give the same pixels at any resolution, across its edges and around
// invalid pixels.
TEST_F(PixelSourceTest, ReadsAlikeFromMemoryAndFromFiles) {
    constexpr int32_t columns = 70, rows = 50;
    const auto memory = std::make_shared<MemorySource>(
        SourceShape{{100, 900, 2, 3, columns, rows}, SpatialReference::fromCode(32633), {{PT_S16}, {PT_S16}}});
    for (int32_t band = 1; band <= 2; ++band) {
        const auto view = memory->plane(band).as<int16_t>();
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x) {
                // The thousands tell the bands apart, so swapped bands would show. The rest varies
                // from 0 to 16: at column 3, row 2 of band 1 it is (9 + 6) % 17 = 15, which gives
                // 1015.
                view.at(x, y) = static_cast<int16_t>(band * 1000 + (x * x + 3 * y) % 17);
                // Makes holes one column wide and up to three rows high, the first at column 3,
                // rows 0 to 2.
                if (x % 11 == 3 && y % 7 < 3) view.mask.clear(view.index(x, y));
            }
    }
    NewRaster shape{columns, rows, 2, PT_S16, transformOf(memory->shape()->grid)};
    RasterWriter writer(path("same.tif"), formatNamed("TIFF"), shape);
    writer.write(0, 0, std::vector{memory->plane(1), memory->plane(2)});
    const auto file = writer.finish();
    EXPECT_EQ(file->shape()->grid, memory->shape()->grid);
    EXPECT_EQ(file->shape()->bands, memory->shape()->bands);

    int differences = 0;
    // All areas go to planes of 30 x 20 pixels, so their size selects the case: 30 x 20 is one to
    // one, 60 x 47 is coarser and 7 x 5 is finer. The one at -5.3, 30.1 passes the left and lower
    // edges, the one at column 500 lies wholly outside the 70 columns, and the last starts a hair
    // below half a cell, where rounding could differ between the sources.
    for (const Resampling how : {Resampling::nearest, Resampling::bilinear, Resampling::cubic, Resampling::majority})
        for (const rstPixelType type : {PT_S16, PT_F64})
            for (const CellArea& area :
                 {CellArea{0, 0, 30, 20}, CellArea{-5.3, 30.1, 30, 41}, CellArea{3.4, 2, 60, 47},
                  CellArea{10, 10, 7, 5}, CellArea{500, 0, 30, 20}, CellArea{10, 30.5 - 5e-10, 30, 20}}) {
                const OwnedPlane a(30, 20, type), b(30, 20, type), c(30, 20, type), d(30, 20, type);
                memory->read(1, area, std::vector{a.plane(), b.plane()}, how);
                file->read(1, area, std::vector{c.plane(), d.plane()}, how);
                for (const auto& [left, right] : {std::pair(&a, &c), std::pair(&b, &d)})
                    for (size_t i = 0; i < left->plane().size(); ++i) {
                        const bool valid = left->plane().mask.isValid(i);
                        const size_t bytes = static_cast<size_t>(bytesPerPixel(type));
                        const bool same =
                            std::memcmp(static_cast<uint8_t*>(left->plane().pixels) + i * bytes,
                                        static_cast<uint8_t*>(right->plane().pixels) + i * bytes, bytes) == 0;
                        // Validity must agree everywhere, but bytes count only where the pixel is
                        // valid, as the content under a hole may differ. Comparing bytes demands
                        // exact equality for floats too.
                        differences += valid != right->plane().mask.isValid(i) || (valid && !same);
                    }
                EXPECT_EQ(differences, 0) << static_cast<int>(how) << " from " << area.column << ", " << area.row;
                differences = 0;
            }
    // The source has two bands, so asking for a third must raise an error.
    const OwnedPlane third(1, 1, PT_U8);
    EXPECT_THROW(memory->read(3, {0, 0, 1, 1}, third.plane()), Failure);
}

// A mask tells where forest is, and its mean is the share of forest in larger cells.
TEST_F(PixelSourceTest, MixesFractionsOfWholeNumbers) {
    const auto mask = std::make_shared<MemorySource>(SourceShape{{0, 300, 1, 1, 300, 300}, {}, {{PT_U8}}});
    const auto view = mask->plane(1).as<uint8_t>();
    // A cell is 1 only where both column and row are odd, which is one in four.
    for (int32_t y = 0; y < 300; ++y)
        for (int32_t x = 0; x < 300; ++x) view.at(x, y) = x % 2 && y % 2;
    NewRaster shape{300, 300, 1, PT_U8, transformOf(mask->shape()->grid)};
    shape.options = {"COMPRESS=DEFLATE"};
    RasterWriter writer(path("mask.tif"), formatNamed("TIFF"), shape);
    writer.write(0, 0, {&mask->plane(1), 1});
    const std::shared_ptr<const PixelSource> file = writer.finish();
    for (const std::shared_ptr<const PixelSource>& source : {std::shared_ptr<const PixelSource>(mask), file})
        for (const Resampling how : {Resampling::bilinear, Resampling::cubic}) {
            // With 10 x 10 pixels, each covers 30 x 30 cells, 225 of which are 1: 225 / 900 =
            // 0.25. The same share rounds to 0 in a byte, so the mean has to be taken before it is
            // converted to the output type.
            const OwnedPlane shares(10, 10, PT_F32), rounded(10, 10, PT_U8), cells(300, 300, PT_F32),
                stored(300, 300, PT_U8);
            source->read(1, {0, 0, 300, 300}, shares.plane(), how);
            source->read(1, {0, 0, 300, 300}, rounded.plane(), how);
            EXPECT_NEAR(shares.plane().as<float>().at(5, 5), 0.25, 0.01) << static_cast<int>(how);
            EXPECT_EQ(rounded.plane().as<uint8_t>().at(5, 5), 0);
            // Threads share what they decompressed, whatever type others want.
            source->read(1, {0, 0, 300, 300}, cells.plane(), how);
            source->read(1, {0, 0, 300, 300}, stored.plane(), how);
            // Here a pixel is exactly one cell, and column and row 151 are both odd, so the stored
            // 1 must come back unmixed, as a float and as a byte.
            EXPECT_EQ(cells.plane().as<float>().at(151, 151), 1);
            EXPECT_EQ(stored.plane().as<uint8_t>().at(151, 151), 1);
        }
}

// Classes in a float raster, with not-a-number pixels that aren't marked as NoData. They must not disturb the count of
// other values.
TEST(Majority, CountsBesidePixelsThatAreNoNumber) {
    // None of these steps shares a factor with 25, so i * order % 25 visits each cell once and
    // only the sequence of the values changes.
    for (const size_t order : {1, 2, 3, 4, 6, 7, 8, 9, 11, 12}) {
        const MemorySource classes({{0, 0, 1, 1, 5, 5}, {}, {{PT_F32}}});
        const auto pixels = classes.plane(1).as<float>().pixels;
        // Gives 8 not-a-numbers, 9 sevens and 8 threes. Seven wins by a single cell, so one
        // miscounted value could change the result.
        for (size_t i = 0; i < 25; ++i) pixels[i * order % 25] = i < 8 ? NAN : i < 17 ? 7.f : 3.f;
        const OwnedPlane most(1, 1, PT_F32);
        classes.read(1, {0, 0, 5, 5}, most.plane(), Resampling::majority);
        EXPECT_EQ(most.plane().as<float>().at(0, 0), 7) << order;
    }
}

// Each of the two output pixels covers 3 x 3 cells. The first has only three valid ones, a 9 and
// two 4s, so 4 wins although six cells are holes. The second has no valid cell and must stay
// invalid.
TEST(Majority, LeavesNoHoleWhereACellHasAnyClass) {
    const MemorySource classes({{0, 0, 1, 1, 6, 3}, {}, {{PT_U8}}});
    const PlaneView<uint8_t> pixels = classes.plane(1).as<uint8_t>();
    pixels.mask.clearAll();
    for (const auto& [column, value] : {std::pair(0, 9), {1, 4}, {2, 4}}) {  // at the edge of the first cell
        pixels.at(column, 0) = static_cast<uint8_t>(value);
        pixels.mask.set(pixels.index(column, 0));
    }
    const OwnedPlane most(2, 1, PT_U8);
    classes.read(1, {0, 0, 6, 3}, most.plane(), Resampling::majority);
    EXPECT_TRUE(most.plane().mask.isValid(0));
    EXPECT_EQ(most.plane().as<uint8_t>().at(0, 0), 4);
    EXPECT_FALSE(most.plane().mask.isValid(1));
}

// Radar images are as bright at any size, though the phases of neighbours have nothing in common.
TEST(ComplexPixels, KeepTheirAmplitudeWhenTheyAreMixed) {
    const MemorySource radar({{0, 0, 1, 1, 60, 60}, {}, {{PT_CF32}}});
    const auto pixels = radar.plane(1).as<float>();
    // size() counts pixels, each of which has two floats: the real part at 2 * i and the imaginary
    // part after it. Each pixel has the amplitude 100, whatever its phase, while a mean of the
    // complex numbers themselves would partly cancel out.
    for (size_t i = 0; i < pixels.size(); ++i) {
        const double phase = static_cast<double>(i * i % 101);
        pixels.pixels[2 * i] = static_cast<float>(100 * std::cos(phase));
        pixels.pixels[2 * i + 1] = static_cast<float>(100 * std::sin(phase));
    }
    const OwnedPlane shown(10, 10, PT_F32);
    for (const Resampling how : {Resampling::bilinear, Resampling::cubic}) {
        // An output pixel is 6 cells wide. The first covers columns -6 to -1, outside the raster,
        // so 0 is expected there and 100 in the others.
        radar.read(1, {-6, 0, 60, 60}, shown.plane(), how);
        for (int32_t x = 0; x < 10; ++x) EXPECT_NEAR(shown.plane().as<float>().at(x, 5), x ? 100 : 0, 0.01) << x;
    }
}

// The raster ends in the middle of a coarse cell.
TEST(CoarserCells, ReachTheLastColumnAndRow) {
    const MemorySource source({{0, 0, 1, 1, 70, 70}, {}, {{PT_U8}}});
    const OwnedPlane shown(9, 9, PT_U8);
    for (const Resampling how : {Resampling::bilinear, Resampling::cubic, Resampling::majority}) {
        // Each of the 9 pixels covers 8 cells. The last covers columns 64 to 71, but the raster
        // ends at 69, so it must be filled from what is there.
        sampleCoarser(4, source.shape()->grid, {0, 0, 72, 72}, {&shown.plane(), 1}, how,
                      [&](const CellArea& part, std::span<const Plane> cells) { source.read(1, part, cells); });
        EXPECT_TRUE(shown.plane().mask.allValid()) << static_cast<int>(how);
    }
}

// Only the cells at the edge may be read at a higher resolution; all others must come from the pyramid level.
TEST(CoarserCells, AreReadOnceButAtTheEnd) {
    const OwnedPlane shown(250, 250, PT_U8);
    size_t count = 0;
    // 1000 cells are 500 at half the resolution, hence 500 x 500 = 250,000 cells to read. The
    // limit leaves room for an edge, but not for reading the area's 1,000,000 full cells. The
    // callback has no source; it clears what it is given and adds up how much was asked for.
    sampleCoarser(2, {0, 0, 1, 1, 1001, 1001}, {0, 0, 1000, 1000}, {&shown.plane(), 1}, Resampling::bilinear,
                  [&](const CellArea&, std::span<const Plane> cells) {
                      clearPlane(cells[0]);
                      count += cells[0].size();
                  });
    EXPECT_LT(count, 300'000U);  // 250,000 cells of the pyramid level
}
