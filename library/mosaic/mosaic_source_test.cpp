/*
 * Checks mosaics of small rasters whose right pixels can be worked out by hand or taken from one
 * raster that holds the same pixels. Most tests build images with imageAt, lay the common grid
 * around them with shapeOfAll and compare lists of doubles from valuesIn, in which NoData has the
 * value `none`. The order of the images matters, because several rules depend on it. Sources
 * written for one test fail when they are read, note how fine a cell they are asked for, or throw.
 * Random images come from fixed seeds, so that a failure can be repeated.
 */
#include "mosaic/mosaic_source.h"

#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/test_folder.h"
#include "raster/raster_view.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

// The grid around all images, aligned to the first one. All have the same reference.
SourceShape shapeOfAll(std::span<const SourceBands> images) {
    // The list must not be empty: its first image gives the cell size and the reference for all.
    // Images that differ in their number of bands already raise here.
    std::vector<SourceBand> bands = bandsOfAll(images);
    const std::shared_ptr<const SourceShape> first = images[0].source->shape();
    Box2 extent;
    for (const SourceBands& image : images) extent.add(image.source->shape()->grid.extent());
    return {GridGeometry::fitted(extent, first->grid.cellWidth, first->grid.cellHeight),
            first->reference,
            std::move(bands),
            {}};
}

// Cells are one unit wide and high, and `top` is the upper edge, from which rows count downwards.
// In a mosaic whose grid begins at 0, imageAt(2, 1, 6, 1, 31) therefore fills columns 2 to 7 of a
// single row.
SourceBands imageAt(double left, double top, int32_t columns, int32_t rows, double value, rstPixelType type = PT_U8) {
    const auto source = std::make_shared<MemorySource>(SourceShape{{left, top, 1, 1, columns, rows}, {}, {{type}}, {}});
    // Only the pixels are written, as the mask of a new MemorySource already counts them as valid.
    // The value is cast to the pixel type, so it must lie in that type's range.
    visitPlane(source->plane(1), [&](auto view) {
        std::fill_n(view.pixels, view.size(), static_cast<typename decltype(view)::Value>(value));
    });
    return {source, 1, 1};
}
// Works only on images held by a MemorySource, since the cast is unchecked. Column and row count
// from the image's own corner, not the mosaic's: column 3 of an image that starts at 2 is column 5
// of the mosaic.
void makeHole(const SourceBands& image, int32_t column, int32_t row) {
    const Plane& plane = static_cast<const MemorySource&>(*image.source).plane(1);
    plane.mask.clear(static_cast<size_t>(row * plane.width + column));
}

// An image that fails the test when it is read.
class Untouchable final : public PixelSource {
public:
    // Its single band has the default type of imageAt, so both kinds can lie in one mosaic without
    // widening the pixel type.
    explicit Untouchable(const GridGeometry& grid)
        : shape_(std::make_shared<const SourceShape>(SourceShape{grid, {}, {{PT_U8}}, {}})) {}
    Origin originOf(int32_t) const override { return {}; }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }

private:
    // ADD_FAILURE notes the failure but doesn't stop the read, so the comparison of values still
    // follows.
    void readInside(int32_t, const CellArea&, std::span<const Plane>, Resampling) const override {
        ADD_FAILURE() << "An image is read that can't be seen.";
    }
    const std::shared_ptr<const SourceShape> shape_;
};

// Stands for NoData in lists of values. It must differ from every pixel that a test compares
// through valuesIn, or a hole would pass for a value.
constexpr double none = -1e9;

// Reads band 1 with one pixel for each cell, so nothing is resampled, and returns the values row
// by row. The plane has the type of the mosaic's band; thus rounding and clipping to that type
// show in the result.
std::vector<double> valuesIn(const MosaicSource& mosaic, const CellWindow& window) {
    const auto width = static_cast<int32_t>(window.columns), height = static_cast<int32_t>(window.rows);
    const OwnedPlane read(width, height, mosaic.shape()->bands[0].type);
    mosaic.read(1,
                {static_cast<double>(window.column), static_cast<double>(window.row), static_cast<double>(width),
                 static_cast<double>(height)},
                read.plane());
    std::vector<double> values;
    visitPlane(read.plane(), [&](auto view) {
        // What lies under an invalid pixel isn't looked at. Two results thus agree in a hole
        // whatever their planes hold there.
        for (size_t i = 0; i < view.size(); ++i)
            values.push_back(view.mask.isValid(i) ? static_cast<double>(view.pixels[i]) : none);
    });
    return values;
}

}  // namespace

// Three images, each shifted by two columns; the second has a NoData pixel:
//   column  0 1 | 2 3 | 4 5 | 6 7 | 8 9
//   first   x x   x x   x x
//   second        x x   x .   x x
//   third               x x   x x   x x
TEST(MosaicSource, MergesByEachRule) {
    const std::vector images{imageAt(0, 1, 6, 1, 10), imageAt(2, 1, 6, 1, 31), imageAt(4, 1, 6, 1, 20)};
    // This is mosaic column 5, where the first and third images still have pixels. A rule has to
    // leave out the second image there, not count it as 0.
    makeHole(images[1], 3, 0);
    // Column 2 has 10 and 31: their mean, 20.5, is rounded up to 21. Column 4 has all three, with
    // the sum 61 and the mean 20.33, shown as 20. Column 5 has only 10 and 20 because of the hole,
    // so the mean is 15, the sum 30 and the greatest 20.
    const std::pair<Overlap, std::vector<double>> cases[] = {
        {Overlap::first, {10, 10, 10, 10, 10, 10, 31, 31, 20, 20}},
        {Overlap::last, {10, 10, 31, 31, 20, 20, 20, 20, 20, 20}},
        {Overlap::least, {10, 10, 10, 10, 10, 10, 20, 20, 20, 20}},
        {Overlap::greatest, {10, 10, 31, 31, 31, 20, 31, 31, 20, 20}},
        {Overlap::mean, {10, 10, 21, 21, 20, 15, 26, 26, 20, 20}},
        {Overlap::sum, {10, 10, 41, 41, 61, 30, 51, 51, 20, 20}},
    };
    for (const auto& [overlap, expected] : cases)
        EXPECT_EQ(valuesIn({shapeOfAll(images), images, {overlap}}, {0, 0, 10, 1}), expected)
            << "rule " << static_cast<int>(overlap);
}

// Later images are brighter, as in a series of spring days, so that each must count as much as the others.
TEST(MosaicSource, MeansDontDependOnHowManyImagesLieBelow) {
    constexpr int count = 400;
    for (const rstPixelType type : {PT_U8, PT_S16, PT_S32, PT_F32}) {
        std::vector<SourceBands> images;
        double sum = 0;
        for (int i = 0; i < count; ++i) {
            // The middle term rises by one every four images, up to 99, and the last one scatters
            // by 0 to 60. The largest possible value is 90 + 99 + 60 = 249, which still fits
            // PT_U8. The sum of all 400 passes 66000, more than 16 bits hold, so a mean can't be
            // gathered in the pixel type itself. PT_S16 gets the negative values to test rounding
            // below zero.
            const double value = (90 + i / 4 + i * 37 % 61) * (type == PT_S16 ? -1 : 1);
            images.push_back(imageAt(0, 1, 1, 1, value, type));
            sum += value;
        }
        // Rounding to an integer may move the mean by up to a half. Rounding after each image
        // would let the errors add up and leave this range.
        EXPECT_NEAR(valuesIn({shapeOfAll(images), images, {Overlap::mean}}, {0, 0, 1, 1})[0], sum / count,
                    type == PT_F32 ? 1e-3 : 0.5)
            << type;
    }
}

TEST(MosaicSource, HoldsTheValuesOfAllImages) {
    // Looks at the shape alone; no mosaic is made and no pixel is read.
    const auto typeOf = [](std::vector<rstPixelType> types) {
        std::vector<SourceBands> images;
        for (const rstPixelType type : types) images.push_back(imageAt(0, 1, 1, 1, 1, type));
        return shapeOfAll(images).bands[0].type;
    };
    // In each pair neither type holds the other's range. PT_U8 needs 255 and PT_S8 needs -128,
    // which PT_S16 is the smallest to hold.
    EXPECT_EQ(typeOf({PT_U8, PT_S8}), PT_S16);
    EXPECT_EQ(typeOf({PT_S16, PT_U16}), PT_S32);
    // No 32-bit integer holds both 4294967295 and -32768, while a double holds all values of both
    // exactly.
    EXPECT_EQ(typeOf({PT_U32, PT_S16}), PT_F64);

    // The images share the middle column only. Its sum, 8.1e9, is beyond PT_U32 and has to stop at
    // 4294967295 instead of wrapping around. The mean, 4.05e9, fits, though the sum on the way to
    // it doesn't.
    const std::vector images{imageAt(0, 1, 2, 1, 4e9, PT_U32), imageAt(1, 1, 2, 1, 4.1e9, PT_U32)};
    EXPECT_EQ(valuesIn({shapeOfAll(images), images, {Overlap::mean}}, {0, 0, 3, 1}),
              (std::vector<double>{4e9, 4.05e9, 4.1e9}));
    EXPECT_EQ(valuesIn({shapeOfAll(images), images, {Overlap::sum}}, {0, 0, 3, 1}),
              (std::vector<double>{4e9, 4294967295, 4.1e9}));
}

TEST(MosaicSource, ReadsOnlyWhatShows) {
    // The first image fills columns and rows 0 to 9 without holes. The second lies in columns 2 to
    // 6 and rows 2 to 6, so it is wholly covered. A hole in the first one there would make reading
    // the second necessary.
    const std::vector<SourceBands> images{
        imageAt(0, 10, 10, 10, 1),
        {std::make_shared<Untouchable>(GridGeometry{2, 8, 1, 1, 5, 5}), 1, 1},    // hidden
        {std::make_shared<Untouchable>(GridGeometry{10, 10, 1, 1, 9, 10}), 1, 1}  // beside the window
    };
    const MosaicSource mosaic(shapeOfAll(images), images, {Overlap::first});
    // Images that are not read still count for the extent: the third one widens the grid to 19
    // columns.
    EXPECT_EQ(mosaic.shape()->grid, (GridGeometry{0, 10, 1, 1, 19, 10}));
    // The window ends before column 10, where the third image begins.
    EXPECT_EQ(valuesIn(mosaic, {0, 0, 10, 10}), std::vector<double>(100, 1));
}

// The second image gains weight over four columns from its left edge, where the first one continues below it.
TEST(MosaicSource, BlendsAlongSeams) {
    // The second image starts at column 10 and the first ends after column 19. With a width of 4,
    // the weight of the second is (column - 10) / 4: column 10 still shows 100, column 11 shows
    // 100 + 100 * 1/4 = 125, and from column 14 on it shows 200 alone.
    const std::vector images{imageAt(0, 20, 20, 20, 100), imageAt(10, 20, 20, 20, 200)};
    std::vector<double> expected(30, 200);
    std::fill_n(expected.begin(), 11, 100);
    expected[11] = 125;
    expected[12] = 150;
    expected[13] = 175;
    EXPECT_EQ(valuesIn({shapeOfAll(images), images, {Overlap::blend, 4}}, {0, 9, 30, 1}), expected);

    // The second image is shifted both ways, so its left and upper edges are feathered and meet in
    // a corner. Weights that don't add up to one, or a result cut off instead of rounded, would
    // show as 200 here. The window starts at row 3, the first row of the second image.
    const std::vector same{imageAt(0, 20, 20, 20, 201), imageAt(7, 17, 20, 20, 201)};
    for (const double value : valuesIn({shapeOfAll(same), same, {Overlap::blend, 7}}, {0, 3, 20, 17}))
        ASSERT_EQ(value, 201);  // equal pixels show no seam

    // The smaller image comes first and fills columns 5 to 9. The window starts at column 3, so
    // its third pixel is the first one of that image, and it shows 100 at once, without a gradual
    // change.
    const std::vector inside{imageAt(5, 20, 5, 20, 100), imageAt(0, 20, 20, 20, 200)};
    const std::vector<double> row = valuesIn({shapeOfAll(inside), inside, {Overlap::blend, 4}}, {3, 9, 4, 1});
    EXPECT_EQ(row, (std::vector<double>{200, 200, 100, 100}));  // no image continues beyond the second one
}

// Noise with NoData, blended in all directions: every window must show the same pixels as the whole.
TEST(MosaicSource, GivesTheSameBitsInAnyWindow) {
    std::mt19937 random(5);
    std::vector<SourceBands> images;
    for (int i = 0; i < 12; ++i) {
        // Every third image is PT_U8 and the others are PT_U16, which makes the mosaic PT_U16. The
        // tiles below are viewed as uint16_t and depend on this.
        images.push_back(imageAt(random() % 60, 90 - static_cast<double>(random() % 50), 20 + random() % 20,
                                 20 + random() % 20, 0, i % 3 ? PT_U16 : PT_U8));
        const Plane& plane = static_cast<const MemorySource&>(*images.back().source).plane(1);
        visitPlane(plane, [&](auto view) {
            for (size_t k = 0; k < view.size(); ++k) {
                // Values stay below 250, so even twelve images on one pixel add up to at most 12 *
                // 249 = 2988 and no sum is clipped.
                view.pixels[k] = static_cast<typename decltype(view)::Value>(random() % 250);
                // About one pixel in nine becomes NoData, so that lower images show through in
                // scattered places.
                view.mask.put(k, random() % 9 > 0);
            }
        });
    }
    const SourceShape shape = shapeOfAll(images);
    // The numbers 1 to 7 are the rules from first to sum. `custom` is left out, as it needs an
    // operator.
    for (int rule = 1; rule <= 7; ++rule) {
        const MosaicSource mosaic(shape, images, {static_cast<Overlap>(rule), 6});
        const std::vector<double> whole = valuesIn(mosaic, {0, 0, shape.grid.columns, shape.grid.rows});
        // The function runs on several threads at once. It may only read `whole`, which is
        // complete by then and no longer changes.
        readTiles(mosaic, 13, 17, [&](const CellWindow& tile, std::span<const Plane> planes) {  // on all cores
            const auto view = planes[0].as<uint16_t>();
            for (int32_t i = 0; i < static_cast<int32_t>(view.size()); ++i) {
                // Turns a pixel of the tile into its place in the whole. In a tile 13 wide, i = 15
                // is row 1, column 2; the tile's own row and column are added to these.
                const auto place = (tile.row + i / view.width) * shape.grid.columns + tile.column + i % view.width;
                const bool valid = view.mask.isValid(static_cast<size_t>(i));
                EXPECT_EQ(valid ? view.pixels[i] : none, whole[static_cast<size_t>(place)]) << "rule " << rule;
            }
        });
        // Ensures that there is something to compare. A mosaic that gave NoData everywhere would
        // agree with itself in any window.
        EXPECT_GT(std::count_if(whole.begin(), whole.end(), [](double value) { return value != none; }), 2000);
        for (int i = 0; i < 60; ++i) {
            // Gives 0 to most - 1, so `most` must be positive.
            const auto upTo = [&](int64_t most) {
                return static_cast<int64_t>(random() % static_cast<uint64_t>(most));
            };
            const int64_t columns = shape.grid.columns, rows = shape.grid.rows, column = upTo(columns),
                          row = upTo(rows);
            // The column is at most columns - 1, which leaves at least one for the width; the same
            // holds for rows. Windows are thus never empty and never leave the grid: from column
            // 79 of 80 the width can only be 1.
            const CellWindow window{column, row, 1 + upTo(columns - column), 1 + upTo(rows - row)};
            std::vector<double> expected;
            for (int64_t line = row; line < row + window.rows; ++line) {
                const auto from = whole.begin() + line * columns + column;
                expected.insert(expected.end(), from, from + window.columns);
            }
            ASSERT_EQ(valuesIn(mosaic, window), expected) << "rule " << rule;
        }
    }
}

// With other cell sizes, too, tiles must show the same as a single image with these pixels.
TEST(MosaicSource, MixesAcrossEdges) {
    std::mt19937 random(9);
    const auto noise = std::make_shared<MemorySource>(SourceShape{{0, 90, 1, 1, 120, 90}, {}, {{PT_F32}}, {}});
    const Plane& whole = noise->plane(1);
    // With just the values 0 to 4, many pixels of a coarse cell are equal, which gives the
    // majority method real counts to compare.
    for (size_t i = 0; i < whole.size(); ++i)
        whole.as<float>().pixels[i] = static_cast<float>(random() % 5), whole.mask.put(i, random() % 50 > 0);
    std::vector<SourceBands> images;
    // The tiles meet at columns 37 and 80 and at row 41, without overlap. Neither 37 nor 41 is a
    // multiple of the cell sizes below, so these seams run through the middle of the cells shown,
    // which have to mix pixels of several tiles.
    for (const auto& [left, right] : {std::pair(0, 37), {37, 80}, {80, 120}})
        for (const auto& [top, bottom] : {std::pair(0, 41), {41, 90}}) {
            images.push_back(imageAt(left, 90 - top, right - left, bottom - top, 0, PT_F32));
            const Plane& tile = static_cast<const MemorySource&>(*images.back().source).plane(1);
            copyPart(whole, left, top, tile, 0, 0, tile.width, tile.height);
        }
    const MosaicSource mosaic(shapeOfAll(images), images, {});
    for (const Resampling method : {Resampling::bilinear, Resampling::cubic, Resampling::majority})
        for (const double size : {0.75, 2.5, 6.0}) {
            const auto columns = static_cast<int32_t>(120 / size), rows = static_cast<int32_t>(90 / size);
            const OwnedPlane shown(columns, rows, PT_F32), expected(columns, rows, PT_F32);
            const CellArea area{0, 0, columns * size, rows * size};
            mosaic.read(1, area, shown.plane(), method);
            noise->read(1, area, expected.plane(), method);
            for (int32_t i = 0; i < columns * rows; ++i) {
                const auto at = static_cast<size_t>(i);
                // The masks are compared first, as values mean nothing where both have NoData. The
                // values must then be equal to the last bit, not just close.
                ASSERT_EQ(shown.plane().mask.isValid(at), expected.plane().mask.isValid(at));
                if (!expected.plane().mask.isValid(at)) continue;
                ASSERT_EQ(shown.plane().as<float>().pixels[at], expected.plane().as<float>().pixels[at])
                    << size << " " << static_cast<int>(method);
            }
        }
}

// Shares of a class can be computed across images. Rules that depend on the pixel type keep it.
TEST(MosaicSource, MixesFractionsOfWholeNumbers) {
    // The second and third images lie at the same place, right of the first. Rule `first` shows
    // 200 there, and `sum` adds the 100 below it.
    const std::vector images{imageAt(0, 32, 32, 32, 0), imageAt(32, 32, 32, 32, 200), imageAt(32, 32, 32, 32, 100)};
    for (const SourceBands& image : images) {
        const auto pixels = static_cast<const MemorySource&>(*image.source).plane(1).as<uint8_t>();
        // Raises every fourth pixel by one. As the width of 32 is a multiple of four, these are
        // the same columns in each row, and the average of any four neighbours in a row rises by
        // 0.25.
        for (size_t i = 0; i < pixels.size(); i += 4) ++pixels.pixels[i];
    }
    // `first` keeps the fraction: the average of 200, 200, 200 and 201 is 200.25. `sum` would
    // reach 300 or more, but the band is PT_U8, so each pixel is limited to 255 before the average
    // is taken.
    for (const auto& [rule, expected] : {std::pair(Overlap::first, 200.25), {Overlap::sum, 255.0}}) {
        const MosaicSource mosaic(shapeOfAll(images), images, {rule});
        const OwnedPlane shown(4, 2, PT_F32);
        mosaic.read(1, {0, 0, 64, 32}, shown.plane(), Resampling::bilinear);
        // Pixel (3, 0) covers columns 48 to 63, far enough from the seam at column 32 that the
        // first image doesn't mix in.
        EXPECT_NEAR(shown.plane().as<float>().at(3, 0), expected, 0.05) << static_cast<int>(rule);
    }
}

// The mosaic must use the same pyramid level as a single file: a finer one would give other values and take longer.
class TilesWithPyramids : public TestFolder {};
TEST_F(TilesWithPyramids, ShowTheLevelsOfOneFile) {
    setUpGdal();
    // Writes a file whose values depend on the place in the whole, not in the file. A tile thus
    // has the same pixels as the large file has at that place. `top` counts rows downwards from
    // the upper edge at 64.
    const auto noise = [&](const std::string& name, int left, int top, int size) {
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path(name).c_str(), size,
                                                                                          size, 1, GDT_Float32, {}));
        double transform[] = {double(left), 1, 0, 64.0 - top, 0, -1};
        file->SetGeoTransform(transform);
        std::vector<float> values;
        for (int i = 0; i < size * size; ++i)
            values.push_back(static_cast<float>((left + i % size) * 7919 % 101 + (top + i / size) * 104729 % 89));
        EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, size, size, values.data(), size, size, GDT_Float32,
                                                   0, 0, nullptr),
                  CE_None);
        // The tiles are 32 wide, which both 2 and 4 divide, so the averaged cells of a tile's
        // levels coincide with those of the large file.
        int levels[] = {2, 4};
        EXPECT_EQ(file->BuildOverviews("AVERAGE", 2, levels, 0, nullptr, nullptr, nullptr), CE_None);
        return path(name);
    };
    const auto whole = RasterSource::open(noise("whole.tif", 0, 0, 64));
    std::vector<SourceBands> tiles;
    // The names come out as 0, 1, 32 and 33, so no tile overwrites another.
    for (const int left : {0, 32})
        for (const int top : {0, 32})
            tiles.push_back({RasterSource::open(noise(std::to_string(left + top / 32) + ".tif", left, top, 32)), 1, 1});
    const MosaicSource mosaic(shapeOfAll(tiles), tiles, {});
    // 64 / 25 = 2.56 cells to a pixel lies between the levels 2 and 4, and 64 / 12 = 5.33 lies
    // beyond 4. The two sizes thus test the choice of a level in both situations.
    for (const int32_t size : {25, 12}) {
        const OwnedPlane shown(size, size, PT_F32), expected(size, size, PT_F32);
        mosaic.read(1, {0, 0, 64, 64}, shown.plane(), Resampling::bilinear);
        whole->read(1, {0, 0, 64, 64}, expected.plane(), Resampling::bilinear);
        for (size_t i = 0; i < shown.plane().size(); ++i)
            ASSERT_NEAR(shown.plane().as<float>().pixels[i], expected.plane().as<float>().pixels[i], 1e-3) << size;
    }
}

// Edges of footprints lie exactly on the centres of coarse cells, where rounding errors would decide.
TEST(MosaicSource, BlendsAlongFootprintsAlikeInWindowsOfCoarseCells) {
    constexpr double size = 0.37, left = 500010.36, top = 5499979.28;
    MosaicRule rule{Overlap::blend, 10};
    std::vector<SourceBands> images;
    // The second image lies 21 cells to the right and 21 down. In the coarse cells read below,
    // each two wide, cell 10 spans 20 to 22 and has its centre at exactly 21, on the footprint's
    // edge. Steps of 0.37 have no exact binary form, so the computed positions can fall on either
    // side of it.
    for (const int32_t from : {0, 21}) {
        const GridGeometry grid{left + from * size, top - from * size, size, size, 90, 90};
        const auto source = std::make_shared<MemorySource>(SourceShape{grid, {}, {{PT_F64}}, {}});
        std::ranges::fill(std::span(source->plane(1).as<double>().pixels, 8100), from * 10.0);
        images.push_back({source, 1, 1});
        const Box2 box = grid.extent();
        // Footprints belong to images by their place in the list, so one is added for each image,
        // in the same order. It is the image's own outline, given as a polygon.
        rule.footprints.push_back({.kind = ShapeKind::polygon});
        rule.footprints.back().addPart(
            std::vector<Coord>{{box.xMin, box.yMin}, {box.xMin, box.yMax}, {box.xMax, box.yMax}, {box.xMax, box.yMin}});
    }
    const MosaicSource mosaic(shapeOfAll(images), images, rule);
    // Takes window positions in coarse cells and doubles them for the mosaic. The grid has 21 + 90
    // = 111 cells each way, so 55 coarse cells, or 110 cells, stay inside.
    const auto read = [&](int32_t column, int32_t row, int32_t width, int32_t height) {
        OwnedPlane own(width, height, PT_F64);
        mosaic.read(1, {column * 2.0, row * 2.0, width * 2.0, height * 2.0}, own.plane());
        return own;
    };
    const OwnedPlane whole = read(0, 0, 55, 55);
    // Strips of five pixels start at many different corners. If a pixel's position were derived
    // from the window's corner, its rounding would differ from the whole's here.
    for (int32_t row = 0; row < 55; ++row)
        for (int32_t column = 0; column < 55; column += 5) {
            const OwnedPlane part = read(column, row, 5, 1);
            for (int32_t x = 0; x < 5; ++x)
                ASSERT_EQ(part.plane().as<double>().at(x, 0), whole.plane().as<double>().at(column + x, row))
                    << column + x << " " << row;
        }
}

// A web map of a mosaic must ask its images for cells as coarse as its own.
TEST(MosaicSource, ServesSmallViewsInOtherReferences) {
    class Ramp final : public PixelSource {
    public:
        explicit Ramp(double left)
            : shape_(std::make_shared<const SourceShape>(SourceShape{
                  {left, 5000000, 10, 10, 1024, 1024}, SpatialReference::fromCode(32633), {{PT_F64}}, {}})) {}
        Origin originOf(int32_t) const override { return {}; }
        std::shared_ptr<const SourceShape> shape() const override { return shape_; }
        // Mutable because reading is const. It holds the minimum over all reads, so it has to be
        // reset before each measurement.
        mutable double finest = 1e9;  // the smallest cell that was asked for

    private:
        void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
            const PlaneView<double> plane = planes[0].as<double>();
            const double step = area.columns / plane.width;
            finest = std::min(finest, step);
            // Each pixel gets the x coordinate of its centre, whatever the cell size. In the
            // western image, with a step of 32 cells, the first pixel is 500000 + 10 * 16 =
            // 500160. A value in the result therefore tells where it was read.
            for (int32_t y = 0; y < plane.height; ++y)
                for (int32_t x = 0; x < plane.width; ++x)
                    plane.at(x, y) = shape_->grid.left + 10 * (area.column + (x + 0.5) * step);
            plane.mask.fill(0, planes[0].size(), true);
        }
        const std::shared_ptr<const SourceShape> shape_;
    };
    // 1024 cells of 10 units are 10240 wide, so the eastern image begins just where the western
    // one ends.
    const auto west = std::make_shared<Ramp>(500000), east = std::make_shared<Ramp>(510240);
    const std::vector<SourceBands> images{{west, 1, 1}, {east, 1, 1}};
    const auto mosaic = std::make_shared<MosaicSource>(shapeOfAll(images), images, MosaicRule{});
    const SourceShape all = *mosaic->shape();
    // The same mosaic behind a view in its own grid and reference. The loop checks that the
    // request for coarse cells also gets through such a layer.
    const auto shown = std::make_shared<RasterView>(View{all.grid, all.reference},
                                                    std::vector<BandOfRaster>{{{mosaic, 1, 1}, {}, {}}}, PT_F64);
    const SpatialReference web = SpatialReference::fromCode(3857);
    const MapWay way(all.reference, nullptr, web);
    const Box2 box = way.toMap(all.grid.extent());
    const GridGeometry grid{box.xMin, box.yMax, box.width() / 64, box.height() / 32, 64, 32};
    for (const std::shared_ptr<const PixelSource>& source : {std::shared_ptr<const PixelSource>(mosaic), {shown}}) {
        west->finest = east->finest = 1e9;
        const RasterView view({grid, web}, {{{source, 1, 1}, {}, {}}}, PT_F64);
        const OwnedPlane read(64, 32, PT_F64);
        view.readFrom(1, 0, 0, {&read.plane(), 1});
        // The view has 64 pixels for 20480 units, about 320 units or 32 cells each. Reading
        // somewhat finer is accepted, but cells near the full resolution are not.
        EXPECT_GT(std::min(west->finest, east->finest), 15);
        // Two pixels at either end are left out: a rectangle in the web reference isn't quite one
        // in the mosaic's, so the borders may lie outside the images. For the same reason a value
        // may be off by one pixel's width.
        for (int32_t x = 2; x < 62; ++x)
            EXPECT_NEAR(read.plane().as<double>().at(x, 16), 500000 + (x + 0.5) * 320, 320) << x;
    }
}

// The mosaic offers coarse cells of images that have no pyramids. In these, a class would get lost that has most cells, but
// no majority in any part.
TEST(MosaicSource, CountsAllCellsForMajoritiesInOtherReferences) {
    const SpatialReference utm = SpatialReference::fromCode(32633), other = SpatialReference::fromCode(32632);
    std::vector<SourceBands> images;
    for (const double left : {500000, 502000}) {
        const auto tile =
            std::make_shared<MemorySource>(SourceShape{{left, 5500000, 10, 10, 200, 400}, utm, {{PT_U8}}, {}});
        const auto pixels = tile->plane(1).as<uint8_t>();
        for (int32_t y = 0; y < 400; ++y)
            for (int32_t x = 0; x < 200; ++x)
                pixels.at(x, y) = static_cast<uint8_t>(x % 2 + y % 2 == 0 ? 5 : (x / 2 + y / 2) % 4);
        images.push_back({tile, 1, 1});
    }
    const auto mosaic = std::make_shared<MosaicSource>(shapeOfAll(images), images, MosaicRule{});
    const SourceShape all = *mosaic->shape();
    // Opens the mosaic by its name, so that the read goes through a RasterSource instead of
    // reaching the MosaicSource directly.
    const std::shared_ptr<const PixelSource> opened = RasterSource::open(nameOf(mosaic));
    const auto shown =
        std::make_shared<RasterView>(View{all.grid, utm}, std::vector<BandOfRaster>{{{opened, 1, 1}, {}, {}}}, PT_U8);
    const Box2 box = MapWay(utm, nullptr, other).toMap(all.grid.extent());
    // Cells of 100 units hold about 10 x 10 of the mosaic's cells, enough for class 5 to lead
    // clearly.
    const RasterView view({GridGeometry::fitted(box, 100, 100), other, nullptr, ResampleMajority},
                          {{{shown, 1, 1}, {}, {}}}, PT_U8);
    const OwnedPlane read(30, 30, PT_U8);
    // Starts five pixels in from the corner, because the mosaic lies turned in the other reference
    // and doesn't fill the corners of its box.
    view.readFrom(1, 5, 5, {&read.plane(), 1});
    const auto classes = read.plane().as<uint8_t>();
    // All 30 x 30 pixels must show class 5.
    EXPECT_EQ(std::count(classes.pixels, classes.pixels + classes.size(), 5), 900);
}

// Large reads of computed images are shared among threads; small ones aren't.
TEST(MosaicSource, ReadsTheSameOnAllThreads) {
    class Computed final : public PixelSource {
    public:
        Computed(const GridGeometry& grid, bool isBroken)
            : shape_(std::make_shared<const SourceShape>(SourceShape{grid, {}, {{PT_U8}}, {}})), isBroken_(isBroken) {}
        Origin originOf(int32_t) const override { return {}; }
        std::shared_ptr<const SourceShape> shape() const override { return shape_; }
        // Makes the images count as costly, so that the mosaic shares a large read among threads.
        bool isCostly() const override { return true; }

    private:
        void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
            if (isBroken_) fail(E_FAIL, "This image is broken.");
            const PlaneView<uint8_t> plane = planes[0].as<uint8_t>();
            // Adds the image's left edge, so values depend on the place in the mosaic and
            // overlapping images agree. This holds because the mosaic begins at column 0 and all
            // images have their top at 0.
            const auto from = static_cast<int32_t>(area.column + shape_->grid.left),
                       top = static_cast<int32_t>(area.row);
            for (int32_t y = 0; y < plane.height; ++y)
                for (int32_t x = 0; x < plane.width; ++x)
                    plane.at(x, y) = static_cast<uint8_t>((from + x) * 7 + (top + y) * 3);
            plane.mask.fill(0, planes[0].size(), true);
        }
        const std::shared_ptr<const SourceShape> shape_;
        const bool isBroken_;
    };
    const auto image = [](double left, int32_t columns, bool isBroken = false) {
        return SourceBands{std::make_shared<Computed>(GridGeometry{left, 0, 1, 1, columns, 3000}, isBroken), 1, 1};
    };
    // The broken image fills columns 1400 to 1699. The first covers it up to 1599 and the second
    // from there on, so it is hidden only by both together.
    std::vector images{image(0, 1600), image(1500, 1500), image(1400, 300, true)};  // the last one is hidden
    const OwnedPlane whole(3000, 3000, PT_U8);
    MosaicSource(shapeOfAll(images), images, {}).read(1, {0, 0, 3000, 3000}, whole.plane());
    const PlaneView<uint8_t> pixels = whole.plane().as<uint8_t>();
    // Wrong pixels are counted and checked once, as nine million separate checks would be slow and
    // could flood the output.
    size_t wrong = 0;
    for (int32_t y = 0; y < 3000; ++y)
        for (int32_t x = 0; x < 3000; ++x) wrong += pixels.at(x, y) != static_cast<uint8_t>(x * 7 + y * 3);
    EXPECT_EQ(wrong, 0U);
    // Now the broken image lies on top and has to be read. Its failure must reach the caller as an
    // exception even when another thread meets it.
    std::swap(images[0], images[2]);
    EXPECT_THROW(MosaicSource(shapeOfAll(images), images, {}).read(1, {0, 0, 3000, 3000}, whole.plane()), Failure);
}

}  // namespace vexa
