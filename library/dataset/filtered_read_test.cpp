// Pixel filters that are applied while rasters are read.
#include <vexa/focal_filters.h>
#include <vexa/pixel_filters.h>
#include <vexa/statistics.h>

#include "dataset/test_ramps.h"
#include "filter/test_kernel.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"

#include <functional>

namespace vexa {
namespace {

// Gives the tests a common way of reading: the raster goes through many small blocks, so a filter
// that needs neighbours or the edges of the raster has to yield the same pixels at the seams as
// elsewhere.
class FilteredRead : public RampFolder {
protected:
    // Reads the whole raster in parts of odd sizes, and calls `work` with each pixel and its position.
    template<class Work>
    static void forEachPixel(const Ref<IRaster>& raster, int32_t width, int32_t height, int32_t band, Work&& work) {
        // An ASSERT in `work` returns from that one call only, so the reading goes on and later
        // pixels are still checked.
        forEachTile(width, height, 17, 13, [&](int32_t x, int32_t y, int32_t w, int32_t h) {
            const Ref<IPixelBlock> block = read(raster, x, y, w, h);
            // The view has the pixel type of the block, so a generic lambda serves each type. `dx`
            // and `dy` count within the block; adding x and y gives the position in the raster.
            visitPlane(planeOf(block.get(), band), [&](auto view) {
                for (int32_t dy = 0; dy < h; ++dy)
                    for (int32_t dx = 0; dx < w; ++dx)
                        work(x + dx, y + dy, static_cast<double>(view.at(dx, dy)), view.isValid(dx, dy));
            });
        });
    }
};

TEST_F(FilteredRead, AChainMapsEveryPixelTypeAlike) {
    const auto table = create<ILutFilter>(classes::LutFilter);
    check(table->put_Offset(10));
    check(table->put_Size(90));
    // The table covers 10 to 99, but only even values get an entry: 10 becomes 110 and 98 becomes
    // 22. Odd values and those outside the table are expected to come out as NoData.
    for (int32_t value = 10; value < 100; value += 2) check(table->put_Value(value, 120 - value));
    const auto classesOfValues = create<IRemapFilter>(classes::RemapFilter);
    // Both ranges include their lower end and leave out the upper one, so 40 belongs to the second
    // class only.
    check(classesOfValues->AddNoDataClass(20, 40));
    check(classesOfValues->AddClass(40, 60, 1));
    const auto fill = create<INoDataFilter>(classes::NoDataFilter);
    check(fill->put_NoDataValue(77));
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    check(chain->Add(table.query<IPixelFilter>().get()));
    check(chain->Add(classesOfValues.query<IPixelFilter>().get()));
    // The fill has to come last: it turns the NoData of both filters before it into 77.
    check(chain->Add(fill.query<IPixelFilter>().get()));

    for (const rstPixelType type : {PT_U8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64}) {
        const Ref<IRasterDataset> dataset = make(("t" + std::to_string(type) + ".tif").c_str(), 1, type);
        // The same dataset serves two rasters; the one without a filter supplies the input from
        // which the expected values are worked out.
        const Ref<IRaster> plain = full(dataset), raster = full(dataset);
        check(raster.query<IPixelOperation>()->putref_PixelFilter(chain.query<IPixelFilter>().get()));
        std::vector<std::pair<double, bool>> before;
        const Ref<IPixelBlock> whole = read(plain, 0, 0, columns, rows);
        visitPlane(planeOf(whole.get(), 0), [&](auto view) {
            for (size_t i = 0; i < view.size(); ++i)
                before.emplace_back(static_cast<double>(view.pixels[i]), view.mask.isValid(i));
        });
        forEachPixel(raster, columns, rows, 0, [&](int32_t x, int32_t y, double value, bool valid) {
            // `before` was filled row by row from one block of full width, hence the index y *
            // columns + x.
            const auto [was, had] = before[static_cast<size_t>(y * columns + x)];
            const bool known = had && was >= 10 && was < 100 && static_cast<int>(was) % 2 == 0;
            const double mapped = known ? 120 - was : 77;
            // An input of 50 becomes 70, which no class holds, and stays 70. 70 becomes 50 and
            // then 1; 80 becomes 40, the lower end of that class, and also 1. 90 becomes 30, which
            // is NoData, and is filled with 77, just as 11 is, which has no table entry.
            const double expected = !known || (mapped >= 20 && mapped < 40) ? 77
                                    : mapped >= 40 && mapped < 60           ? 1
                                                                            : mapped;
            // The fill leaves no hole, not even where the unfiltered pixel had no data.
            ASSERT_TRUE(valid);
            ASSERT_EQ(value, expected) << type << ": " << was;
        });
    }
}

// A filter of a host that changes nothing and counts pixels.
class Nothing final : public Object<Nothing, IPixelFilter> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000011"};
    static constexpr auto className = "Nothing";
    // A size of one by one with its centre at 0 means that the filter looks at no neighbours.
    HRESULT GetSize(int32_t* width, int32_t* height) override { return *width = *height = 1, S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return *column = *row = 0, S_OK; }
    // Adds the area of the block and leaves its pixels alone.
    HRESULT Filter(IPixelBlock* block) override {
        const BlockShape shape = shapeOf(block);
        return seen += shape.width * shape.height, S_OK;
    }
    // Runs on over all calls, so a block that is passed twice or with a margin shows as a larger
    // sum.
    int32_t seen = 0;
};

// Background is searched from the edges of the raster, not from the edges of blocks.
TEST_F(FilteredRead, BackgroundLiesAtTheEdgesOfTheRaster) {
    const auto zeros = create<IRemapFilter>(classes::RemapFilter);
    // Values outside the classes must survive, since the test expects each pixel from column 20 on
    // to be valid.
    check(zeros->put_KeepUnmatched(VARIANT_TRUE));
    // Columns 0 to 19 become 0 in each row and touch the edge of the raster. In rows 10 to 25,
    // columns 30 to 39 become 0 as well: an island, cut off from that edge by columns 20 to 29,
    // that has to stay valid. A block that begins within the island has zeros at its own edge and
    // must not take them for background.
    for (int32_t row = 0; row < rows; ++row) {
        check(zeros->AddClass(valueAt(0, row), valueAt(20, row), 0));
        if (row >= 10 && row < 26) check(zeros->AddClass(valueAt(30, row), valueAt(40, row), 0));
    }
    const auto background = create<IBackgroundFilter>(classes::BackgroundFilter);
    check(background->put_BackgroundValue(Variant(0)));
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    check(chain->Add(zeros.query<IPixelFilter>().get()));
    for (int i = 0; i < 2; ++i) check(chain->Add(background.query<IPixelFilter>().get()));  // once is enough
    const Ref<IRaster> raster = full(make("a.tif"));
    // The null entry stands for a first round with the chain as it is.
    const Ref<IPixelFilter> others[]{nullptr, create<IPixelFilter>(classes::StatsHistogramFilter),
                                     vexa::make<Nothing>()};
    for (const auto& other : others) {  // these need whole blocks
        // The chain grows from round to round. Each filter goes to the end and also to index 1,
        // between the zeros and the search for background, so whole blocks are needed both before
        // and after that search. The last round has the zeros, Nothing, statistics, background
        // twice, statistics and Nothing.
        if (other) check(chain->Add(other.get())), check(chain->Insert(1, other.get()));
        check(raster.query<IPixelOperation>()->putref_PixelFilter(chain.query<IPixelFilter>().get()));
        forEachPixel(raster, columns, rows, 0,
                     [&](int32_t x, int32_t y, double, bool valid) { ASSERT_EQ(valid, x >= 20) << x << ", " << y; });
    }
}

TEST_F(FilteredRead, AHostsOwnFilterGetsEachBlockOnce) {
    const Ref<IRaster> raster = full(make("a.tif"));
    const auto counting = create<IPixelFilter>(classes::StatsHistogramFilter);
    // Kept under its own type, since the counter can't be reached through IPixelFilter.
    const Ref<Nothing> own = vexa::make<Nothing>();
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    for (const auto& filter : {Ref<IPixelFilter>(own), counting, counting}) check(chain->Add(filter.get()));
    check(raster.query<IPixelOperation>()->putref_PixelFilter(chain.query<IPixelFilter>().get()));
    // The pixels don't matter here; the read makes the chain run.
    read(raster, 0, 0, columns, rows);
    // Another pass on behalf of the two statistics filters, or a margin around the block, would
    // raise the sum above columns * rows.
    EXPECT_EQ(own->seen, columns * rows);
}

// The reference is the same raster read as one block, so this tests that blocks agree, not that
// the smoothed values are right.
TEST_F(FilteredRead, SmoothsAroundHolesAlikeInWhateverBlocks) {
    const auto holes = create<IRemapFilter>(classes::RemapFilter);
    // Each row gets one hole of its own place and length. Row 3 starts at 51 % 23 = 5 and ends
    // before 5 + 3 + 15 = 23; row 6 starts at 102 % 23 = 10 and ends before 10 + 3 + 1 = 14. Holes
    // thus cross the seams of blocks at varying places.
    for (int32_t row = 3; row < 33; ++row) {
        const int32_t column = row * 17 % 23;
        check(holes->AddNoDataClass(valueAt(column, row), valueAt(column + 3 + row * 5 % 29, row)));
    }
    const Ref<IRaster> raster = full(make("a.tif"));
    // A kernel of size 9 reaches 4 pixels to each side of its centre, so pixels near a seam depend
    // on values and holes of the neighbouring blocks.
    for (const int32_t size : {3, 5, 9}) {
        const auto smoothing = create<IRasterConvolutionFilter>(classes::RasterConvolutionFilter);
        check(smoothing->SetSize(size, size));
        // All weights are equal and aren't scaled to 1: for size 3 they add up to 2.25.
        put(smoothing, Kernel(static_cast<size_t>(size * size), 0.25));
        const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
        check(chain->Add(holes.query<IPixelFilter>().get()));
        check(chain->Add(smoothing.query<IPixelFilter>().get()));
        check(raster.query<IPixelOperation>()->putref_PixelFilter(chain.query<IPixelFilter>().get()));
        const Ref<IPixelBlock> whole = read(raster, 0, 0, columns, rows);
        const auto all = planeOf(whole.get(), 0).as<double>();
        forEachPixel(raster, columns, rows, 0, [&](int32_t x, int32_t y, double value, bool valid) {
            // Holes must agree before values do; the value behind an invalid pixel isn't compared.
            ASSERT_EQ(valid, all.isValid(x, y));
            if (valid) {
                ASSERT_EQ(value, all.at(x, y)) << size << ": " << x << " " << y;
            }
        });
    }
}

TEST_F(FilteredRead, PansharpeningFollowsTheGridOfTheRead) {
    const Ref<IRaster> colours = full(make("colours.tif", 3, PT_S32)), pan = full(make("pan.tif", 1, PT_S32));
    const auto filter = create<IPansharpeningFilter2>(classes::PansharpeningFilter);
    check(filter->putref_PanchromaticRaster(pan.get()));
    check(filter->put_SharpeningMethod(SharpenMean));
    check(colours.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
    // First with the file's own cells, then with cells of half the size over another extent.
    for (const auto& [finer, moved] : {std::pair(1, 0), {2, 3}}) {
        const auto grid = colours.query<IRasterProps>();
        // With `finer` 2 and `moved` 3, three cells are cut from each side and the rest are
        // halved: 50 columns would give (50 - 6) * 2 = 88.
        const int32_t width = (columns - 2 * moved) * finer, height = (rows - 2 * moved) * finer;
        const double margin = moved * cell;
        check(grid->put_Width(width));
        check(grid->put_Height(height));
        // Size and extent have to change together: only with the margin taken from each side does
        // a cell measure cell / finer.
        check(grid->put_Extent(
            newEnvelope({left + margin, top - rows * cell + margin, left + columns * cell - margin, top - margin},
                        newReference(SpatialReference::fromCode(32633)).get())
                .get()));
        for (int32_t band = 0; band < 3; ++band)
            forEachPixel(colours, width, height, band, [&](int32_t x, int32_t y, double value, bool valid) {
                // Leads back to the cell of the file: with `finer` 2 and `moved` 3, x = 7 gives 7
                // / 2 + 3 = 6.
                const int32_t column = x / finer + moved, row = y / finer + moved;
                // The only hole expected is at column 5 of row 0. The second grid begins at row 3,
                // so there each pixel has to be valid.
                ASSERT_EQ(valid, row != 0 || column != 5);
                if (valid) {
                    // The expected value is the mean of the colour band and the panchromatic band
                    // at the same cell.
                    ASSERT_EQ(value, (valueAt(column, row, band) + valueAt(column, row)) / 2) << x << " " << y;
                }
            });
    }
    // Statistics of one band are those of its sharpened pixels.
    const auto blue = create<IStatsHistogram>(classes::StatsHistogram);
    double least = 0;
    check(create<IRasterCalcStatsHistogram>(classes::RasterCalcStatsHistogram)
              ->ComputeFromRaster(colours.get(), 2, blue.get()));
    check(blue->get_Minimum(&least));
    // The raster still has the grid of the loop's last pass, which begins at column 3 and row 3 of
    // the file. The least value of the ramp is therefore expected there and not at column 0.
    EXPECT_EQ(least, (valueAt(3, 3, 2) + valueAt(3, 3)) / 2);
    // Changes of the panchromatic raster are seen, and each sharpened raster has its own resampling and grid.
    const Ref<IRaster> second = full(open("colours.tif"));
    // Both rasters now share one filter object, though their grids and resampling differ.
    check(second.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
    check(second->put_ResampleMethod(ResampleBilinear));
    check(second.query<IRasterProps>()->put_Width(columns / 4));
    // This read has to come before those of `colours` below, which then show whether the coarse
    // grid has left traces in the shared filter.
    const Ref<IPixelBlock> coarse = read(second, 0, 0, columns / 4, rows);
    // Gives the first band at one fixed pixel, or -1 where it has no data.
    const auto redOf = [&](const Ref<IRaster>& raster) {
        const Ref<IPixelBlock> block = read(raster, 20, 20, 1, 1);
        const auto red = planeOf(block.get(), 0).as<int32_t>();
        return red.isValid(0, 0) ? red.at(0, 0) : -1;
    };
    const int32_t before = redOf(colours);
    // The sharpened value can serve as the panchromatic NoData value because both rasters hold the
    // same ramp in their first band, and the mean of two equal numbers is that number.
    check(pan.query<IRasterProps>()->put_NoDataValue(Variant(before).get()));
    EXPECT_EQ(redOf(colours), -1);
    check(filter->put_SharpeningMethod(SharpenDifference));
    // Takes the NoData value off the pixel again. The check after it asks only that the pixel is
    // valid, as -1 would mean a hole.
    check(pan.query<IRasterProps>()->put_NoDataValue(Variant(-5).get()));
    EXPECT_GE(redOf(colours), 0);
    // A raster that is to be sharpened with itself would wait for itself.
    check(filter->putref_InfraredRaster(colours.get()));
    // The setter accepts the raster, and it is the read that has to report the loop with an error
    // instead of hanging.
    EXPECT_EQ(colours->Read(newPnt(0, 0).get(), newPixelBlock({3, 2, 2, PT_S32}).get()), E_INVALIDARG);
    check(filter->putref_InfraredRaster(nullptr));  // otherwise they keep each other alive
}

// Statistics of one band read a raster that shows it alone.
TEST_F(FilteredRead, ABandAloneLooksAsItDoesAmongTheOthers) {
    // The three bands get clearly different parameters, so a single band that was filtered with
    // those of the first would not match.
    const double lows[]{0, 5000, 100000}, highs[]{12000, 120000, 250000}, curves[]{1, 2, 3};
    const auto low = newDoubleArray(lows), high = newDoubleArray(highs), curve = newDoubleArray(curves);
    const auto gamma = create<IGammaFilter>(classes::GammaFilter);
    const auto stretch = create<IVEXARasterStretchFilter>(classes::VEXARasterStretchFilter);
    check(gamma->SetGammaByBand(low.get(), high.get(), curve.get()));
    check(stretch->SetBandParameters(high.get(), curve.get()));
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    check(chain->Add(stretch.query<IPixelFilter>().get()));
    const Ref<IRaster> raster = full(make("a.tif", 3, PT_S32));
    for (const auto& filter :
         {gamma.query<IPixelFilter>(), stretch.query<IPixelFilter>(), chain.query<IPixelFilter>()}) {
        check(raster.query<IPixelOperation>()->putref_PixelFilter(filter.get()));
        const Ref<IPixelBlock> all = read(raster, 0, 0, columns, rows);
        for (int32_t band = 0; band < 3; ++band) {
            Ref<IRaster> alone;
            // Fetched anew for each filter, after that filter has been set on the raster.
            check(raster.query<IRasterImpl>()->GetRaster(band, alone.out()));
            const Ref<IPixelBlock> one = read(alone, 0, 0, columns, rows);
            const auto shown = planeOf(one.get(), 0).as<int32_t>(), wanted = planeOf(all.get(), band).as<int32_t>();
            // The band is plane 0 in its own raster but plane `band` among the others. Both planes
            // have columns * rows pixels, which the comparison by one length needs.
            EXPECT_TRUE(std::equal(shown.pixels, shown.pixels + shown.size(), wanted.pixels)) << band;
        }
    }
}

// A change of a filter shows with the next pixel, also inside a list of filters and in other rasters with the same
// filter.
TEST_F(FilteredRead, ChangesOfFiltersAreSeen) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
    const auto remap = create<IRemapFilter>(classes::RemapFilter);
    const auto table = create<ILutFilter>(classes::LutFilter);
    const auto gamma = create<IGammaFilter2>(classes::GammaFilter);
    const auto stretch = create<IVEXARasterStretchFilter>(classes::VEXARasterStretchFilter);
    const auto noData = create<INoDataFilter2>(classes::NoDataFilter);
    const auto kernel = create<IStockConvolutionFilter>(classes::RasterConvolutionFilter);
    const auto speckle = create<ISpeckleFilter>(classes::SpeckleFilter);
    const auto focal = create<IFocalStatisticsFilter2>(classes::FocalStatisticsFilter);
    const auto mean = create<IFocalMeanFilter>(classes::FocalMeanFilter);
    const auto background = create<IBackgroundFilter>(classes::BackgroundFilter);
    const auto clip = create<IClipFilter>(classes::ClipFilter);
    check(table->put_Size(20000));
    // Starts as an identity table, so the later change of a single entry shows at the pixels with
    // that value.
    for (int32_t i = 0; i < 20000; ++i) check(table->put_Value(i, i));
    check(gamma->SetGamma(0, 12000, 1));
    check(stretch->SetParameters(3000, 2));
    check(background->put_BackgroundValue(Variant(1)));
    check(clip->Add(newEnvelope({left, top - 300, left + 400, top}).get()));
    using Change = std::function<HRESULT()>;
    // Each case pairs a filter with the changes to make to it. The lambdas refer to the filters
    // above, which therefore have to outlive the table.
    const struct {
        const char* name;
        Ref<IPixelFilter> filter;
        // Run in this order, each on top of those before it. For the remap filter, PutClass
        // replaces the class that the first change added, so reordering could leave a change
        // without effect.
        std::vector<Change> changes;
    } cases[]{
        {"remap",
         remap.query<IPixelFilter>(),
         {[&] { return remap->AddClass(0, 4000, 5); }, [&] { return remap->put_KeepUnmatched(VARIANT_FALSE); },
          [&] { return remap->PutClass(0, 0, 5000, 6); }, [&] { return remap->ClearClasses(); }}},
        {"table",
         table.query<IPixelFilter>(),
         {[&] { return table->put_Value(valueAt(20, 20), 3); }, [&] { return table->put_Offset(2); },
          [&] { return table->put_Size(7000); }}},
        {"gamma",
         gamma.query<IPixelFilter>(),
         {[&] { return gamma->SetGamma(0, 12000, 2); }, [&] { return gamma->put_ApplyGamma(VARIANT_FALSE); },
          [&] { return gamma->SetOutputRange(0, 99); }}},
        {"stretch",
         stretch.query<IPixelFilter>(),
         {[&] { return stretch->SetParameters(6000, 2); }, [&] { return stretch->SetRange(0, 99); }}},
        {"no data",
         noData.query<IPixelFilter>(),
         {[&] { return noData.query<INoDataFilter>()->put_NoDataValue(17); },
          [&] { return noData->put_OutputMode(FlagValid); }}},
        {"kernel",
         kernel.query<IPixelFilter>(),
         {[&] { return kernel->put_KernelType(5); }, [&] { return kernel->put_KernelType(12); },
          [&] { return kernel.query<IRasterConvolutionFilter>()->put_Bias(40); },
          [&] { return kernel.query<IRasterConvolutionFilter>()->ScaleKernel(3); }}},
        {"speckle", speckle.query<IPixelFilter>(), {[&] { return speckle->SetSize(11, 11); }}},
        {"focal",
         focal.query<IPixelFilter>(),
         {[&] { return focal->SetSize(7, 7); }, [&] { return focal->put_StatisticsType(FocalMaximum); },
          [&] { return focal->put_FillNoDataOnly(VARIANT_TRUE); }}},
        {"mean", mean.query<IPixelFilter>(), {[&] { return mean->SetSize(15, 15); }}},
        {"background", background.query<IPixelFilter>(), {[&] {
             // Background is searched from the edges, so the value of the corner pixel is sure to
             // meet at least that pixel.
             return background->put_BackgroundValue(Variant(valueAt(0, 0)));
         }}},
        {"clip", clip.query<IPixelFilter>(), {[&] { return clip->put_ClipType(2); }, [&] { return clip->Clear(); }}},
    };
    // Returns the pixels of the first band as one list in which holes are -1e9, so a change of
    // validity alone also counts as a difference.
    const auto bitsOf = [](const Ref<IRaster>& raster) {
        const Ref<IPixelBlock> block = read(raster, 0, 0, columns, rows);
        std::vector<double> all;
        const auto view = planeOf(block.get(), 0).as<int32_t>();
        for (size_t i = 0; i < view.size(); ++i) all.push_back(view.mask.isValid(i) ? view.pixels[i] : -1e9);
        // Other blocks must give the same: their margins must be filtered with the present settings, too.
        int wrong = 0;
        for (int32_t y = 0; y < rows; y += 13) {
            // The last strip is cut to the rows that are left. Strips have the full width, so
            // pixel i of a strip is pixel y * columns + i of the whole.
            const Ref<IPixelBlock> part = read(raster, 0, y, columns, std::min(13, rows - y));
            const auto own = planeOf(part.get(), 0).as<int32_t>();
            for (size_t i = 0; i < own.size(); ++i)
                wrong += (own.mask.isValid(i) ? own.pixels[i] : -1e9) != all[static_cast<size_t>(y * columns) + i];
        }
        // Differences are counted and reported once, not pixel by pixel.
        EXPECT_EQ(wrong, 0);
        return all;
    };
    for (const auto& [name, filter, changes] : cases) {
        SCOPED_TRACE(name);
        // The filter sits in a list that itself sits in a multiband filter, so a change has to be
        // noticed through two levels.
        const auto list = create<IPixelFilterCollection>(classes::PixelFilterCollection),
                   bands = create<IPixelFilterCollection>(classes::MultibandFilter);
        check(list->Add(filter.get()));
        check(bands->Add(list.query<IPixelFilter>().get()));
        // Two rasters over one dataset share the filter: one has it directly, the other through
        // the lists.
        const Ref<IRaster> alone = full(dataset), listed = full(dataset);
        check(alone.query<IPixelOperation>()->putref_PixelFilter(filter.get()));
        check(listed.query<IPixelOperation>()->putref_PixelFilter(bands.query<IPixelFilter>().get()));
        std::vector<double> before = bitsOf(alone);
        EXPECT_EQ(bitsOf(listed), before);
        for (size_t i = 0; i < changes.size(); ++i) {
            // The filter is changed in place and not set on the rasters again; they have to notice
            // it by themselves at the next read.
            ASSERT_EQ(changes[i](), S_OK);
            std::vector<double> now = bitsOf(alone);
            // Makes sure that the change has an effect at all; otherwise equal results of the two
            // rasters would prove nothing.
            EXPECT_NE(now, before) << "change " << i;
            EXPECT_EQ(bitsOf(listed), now) << "change " << i;
            // The next change is measured against this state, not against the first one.
            before = std::move(now);
        }
    }
}

}  // namespace
}  // namespace vexa
