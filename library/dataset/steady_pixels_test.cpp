// The pixel of a raster at a place must not depend on the size or corner of the block that it is read with, for any
// cell size and resampling method, with pyramids and without.
#include <vexa/focal_filters.h>
#include <vexa/function_raster.h>
#include <vexa/mosaic_raster.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/raster_store/gdal.h"

#include <random>

namespace vexa {
namespace {

// Reads a resampled raster as one whole block, then again in small blocks and as single pixels,
// and counts the cells that differ. The noise method writes GeoTIFF files into the test folder,
// and the test turns them into plain, mosaicked, filtered and subtracted rasters. Each raster gets
// its grid, reference and resampling method before it is read, and the whole read serves as the
// expected result. The files must be written first, since the rasters open them by name.
class SteadyPixelsTest : public RampFolder {
protected:
    static constexpr int width = 701, height = 503;

    // Writes noise, so that a read of a neighbouring cell shows at once, with NoData areas of all sizes.
    template<class T>
    void noise(const std::string& name, GDALDataType type, const std::vector<int>& levels, double cellSize = 10) {
        setUpGdal();
        const GdalErrors errors(name);
        const char* const options[]{"TILED=YES", "BLOCKXSIZE=64", "BLOCKYSIZE=64", nullptr};
        const DatasetHandle made(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(name).c_str(), width, height, 1, type, const_cast<char**>(options)));
        // The seed is fixed, so each run gets the same cells. Values of 1 to 250 fit a byte and
        // leave 0 free for NoData.
        std::minstd_rand random(1);
        std::vector<T> pixels(width * height);
        for (T& pixel : pixels) pixel = static_cast<T>(random() % 250 + 1);
        // Patches of 30 x 20 cells are NoData where patch column plus patch row is a multiple of
        // 7, in the first row at columns 0 and 210. Every 331st cell is added: columns 0, 331 and
        // 662 in row 0, then 39 further left in each row, as 701 = 2 * 331 + 39.
        for (int i = 0; i < width * height; ++i)
            if ((i % width / 30 + i / width / 20) % 7 == 0 || i % 331 == 0) pixels[static_cast<size_t>(i)] = 0;
        OGRSpatialReference reference;
        reference.importFromEPSG(32633);
        std::array<double, 6> transform{500000, cellSize, 0, 5500000, 0, -cellSize};
        ASSERT_EQ(made->SetSpatialRef(&reference), CE_None);
        ASSERT_EQ(made->SetGeoTransform(transform.data()), CE_None);
        ASSERT_EQ(made->GetRasterBand(1)->SetNoDataValue(0), CE_None);
        ASSERT_EQ(made->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, width, height, pixels.data(), width, height, type, 0,
                                                   0, nullptr),
                  CE_None);
        if (levels.empty()) return;
        // The levels are computed from the cells of the band, so the write has to come first.
        // NEAREST picks single cells instead of means, which keeps the pyramids noisy too.
        ASSERT_EQ(made->BuildOverviews("NEAREST", static_cast<int>(levels.size()), levels.data(), 0, nullptr, nullptr,
                                       nullptr),
                  CE_None);
    }
};

TEST_F(SteadyPixelsTest, DoNotDependOnTheBlock) {
    noise<uint8_t>("plain.tif", GDT_Byte, {});
    noise<uint8_t>("levels.tif", GDT_Byte, {2, 4, 8});
    noise<float>("float.tif", GDT_Float32, {2, 4});
    struct Case {
        int32_t columns, rows;  // over the whole extent
        double shift = 0;       // shift of the extent, in cells of the file
        int32_t reference = 32633;
    };
    // On a file of 10 m cells, 350 columns make cells of 7010 / 350 = 20.03 m, just past the level
    // of factor 2, while 351 x 252 is the exact size of that level. 233 x 501 shrinks the columns
    // threefold but hardly the rows, and 1402 x 1006 halves the cells.
    const Case cases[]{{width, height}, {width, height, 0.5}, {350, 251},          {351, 252, 0.25},
                       {234, 168},      {233, 501},           {100, 70, 0.3},      {41, 29},
                       {1402, 1006},    {1000, 700, 0.1},     {400, 300, 0, 4326}, {150, 110, 0, 3857}};
    // Both files start at the same corner, but 701 cells of 17 m reach 11917 m east and those of
    // 10 m only 7010 m, so beyond the overlap the coarse file is alone.
    noise<uint8_t>("coarse.tif", GDT_Byte, {2}, 17);
    // Two files with different cells: side by side, overlapping, subtracted, and smoothed.
    const auto made = [&](const std::string& name) {
        if (name.ends_with(".tif")) return full(open(name.c_str()));
        const Ref<IRaster> fine = full(open("levels.tif")), coarse = full(open("coarse.tif"));
        if (name == "mosaic") {
            const auto mosaic = create<IRaster>(classes::MosaicRaster);
            for (const auto& one : {fine, coarse}) check(mosaic.query<IRasterCollection>()->Append(one.get()));
            return mosaic;
        }
        if (name == "filter") {
            const auto smooth = create<IPixelFilter>(classes::FocalMeanFilter);
            check(fine.query<IPixelOperation>()->putref_PixelFilter(smooth.get()));
            return fine;
        }
        const auto arguments = create<IArithmeticFunctionArguments>(classes::ArithmeticFunctionArguments);
        check(arguments->putref_Raster(fine.get())), check(arguments->putref_Raster2(coarse.get()));
        check(arguments->put_Operation(ArithmeticMinus));
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(create<IUnknown>(classes::ArithmeticFunction).get(), arguments.get()));
        Ref<IRaster> raster;
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        return raster;
    };
    for (const std::string file : {"plain.tif", "levels.tif", "float.tif", "mosaic", "filter", "difference"})
        for (const Case& c : cases)
            for (const rstResamplingTypes method :
                 {ResampleNearest, ResampleBilinear, ResampleCubic, ResampleMajority}) {
                // Made anew for each combination, since the settings below change the raster
                // itself.
                const Ref<IRaster> raster = made(file);
                const auto props = raster.query<IRasterProps>();
                if (c.reference != 32633)
                    check(props->put_SpatialReference(newReference(SpatialReference::fromCode(c.reference)).get()));
                Ref<IEnvelope> extent;
                // The extent is asked for after the reference is set, because the box put back
                // below has to be in the units of that reference.
                check(props->get_Extent(extent.out()));
                Box2 box = boxOf(extent.get());
                box.xMin += c.shift * 10;
                box.xMax += c.shift * 10;
                box.yMin -= c.shift * 10;
                box.yMax -= c.shift * 10;
                check(props->put_Extent(newEnvelope(box).get()));
                check(props->put_Width(c.columns));
                check(props->put_Height(c.rows));
                check(raster->put_ResampleMethod(method));

                const Ref<IPixelBlock> whole = read(raster, 0, 0, c.columns, c.rows);
                const Plane all = planeOf(whole.get(), 0);
                // Guards against a comparison of empty planes, which would find nothing wrong.
                EXPECT_GT(all.mask.countValid(), all.size() / 3);
                size_t wrong = 0, checked = 0;
                visitPlane(all, [&]<class T>(const PlaneView<T>& right) {
                    // The blocks leave gaps, and their corners after the first are no multiples of
                    // their size: with 97 columns they start at 0, 292 and 584. They are cut at
                    // the edges, so in a raster of 350 columns the second is 58 wide.
                    for (const auto& [columns, rows] : {std::pair(97, 53), {1, 40}, {c.columns, 3}, {150, 1}})
                        for (int32_t top = 0; top < c.rows; top += rows * 2 + 1)
                            for (int32_t left = 0; left < c.columns; left += columns * 3 + 1) {
                                const Ref<IPixelBlock> block =
                                    read(raster, left, top, std::min(columns, c.columns - left),
                                         std::min(rows, c.rows - top));
                                const auto part = planeOf(block.get(), 0).as<T>();
                                // A cell that is NoData in both reads counts as equal whatever its
                                // stored value; valid ones must match exactly, with no tolerance.
                                for (int32_t y = 0; y < part.height; ++y)
                                    for (int32_t x = 0; x < part.width; ++x, ++checked)
                                        wrong += part.isValid(x, y) != right.isValid(left + x, top + y) ||
                                                 (part.isValid(x, y) && part.at(x, y) != right.at(left + x, top + y));
                            }
                    for (int32_t i = 0; i < 200; ++i, ++checked) {
                        const int32_t x = i * 37 % c.columns, y = i * 53 % c.rows;
                        Variant value;
                        check(raster.query<IRaster2>()->GetPixelValue(0, x, y, value.out()));
                        // An empty variant stands for NoData, so equality of empty() and isValid()
                        // means that the two reads disagree.
                        wrong += value.empty() == right.isValid(x, y) ||
                                 (!value.empty() && value.as<double>() != static_cast<double>(right.at(x, y)));
                    }
                });
                EXPECT_EQ(wrong, 0u) << "of " << checked << ": " << file << ", " << c.columns << " x " << c.rows
                                     << " moved by " << c.shift << " in " << c.reference << ", method " << method;
            }
}

}  // namespace
}  // namespace vexa
