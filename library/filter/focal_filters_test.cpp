/*
 * Checks focalStatistics against a slow, direct calculation of each window, then runs whole
 * filters on small blocks whose results were worked out by hand. The expected function is the
 * independent reference: it reads the window's pixels afresh for each position and shares no
 * running state with the tested code. The filter tests create their objects by class id, change
 * settings through the interfaces and read the block back, comparing the validity of pixels as
 * well as their values. Several tests go on using one filter object, so a setting made early still
 * holds in the later steps. The cancellation test also attaches a listener to the raster status
 * events.
 */
#include <vexa/focal_filters.h>

#include "filter/focal_statistics.h"
#include "filter/test_block.h"
#include "platform/core/test_persisted.h"
#include "platform/core/progress.h"
#include "platform/com/variant.h"
#include "platform/geometry/objects.h"

#include <map>
#include <random>

namespace vexa {
namespace {

// Plain < gives no valid order for std::sort when NaN is among the values, because NaN would seem
// equal to every number. Here NaN comes after all numbers, and two NaNs are equivalent.
struct NanLast {
    bool operator()(double a, double b) const { return a < b || (a == a && b != b); }
};
// A window can be defined and still have NaN as its value. If defined is false, the value means
// nothing and must not be compared.
struct Expected {
    bool defined = false;
    double value = 0;
};

// Computes the statistic of a single window directly.
template<class T>
Expected expected(const PlaneView<T>& view, const FilterWindow& window, vexaFocalStatistic statistic, int32_t x,
                  int32_t y) {
    // NaN pixels count as valid, so they go into the first list. The second list leaves them out
    // for minimum and maximum, which give NaN only if there is no number at all.
    std::vector<double> all, numbers;
    for (int32_t r = y; r < y + window.rows; ++r)
        for (int32_t c = x; c < x + window.columns; ++c)
            if (view.isValid(c, r)) all.push_back(static_cast<double>(view.at(c, r)));
    for (const double value : all)
        if (!std::isnan(value)) numbers.push_back(value);
    // A window with nothing but NoData has no result for any statistic. This also protects the
    // divisions and the median index below from an empty list.
    if (all.empty()) return {};
    std::sort(all.begin(), all.end(), NanLast());
    // True if at least one valid pixel is NaN, which makes the mean and the standard deviation
    // NaN.
    const bool odd = numbers.size() < all.size();
    double sum = 0, squares = 0;
    for (const double value : all) sum += value;
    const double mean = sum / static_cast<double>(all.size());
    for (const double value : all) squares += (value - mean) * (value - mean);
    std::map<double, int> counts;
    for (const double value : numbers) ++counts[value];
    switch (statistic) {
        case FocalMinimum:
            return {true, numbers.empty() ? std::nan("") : *std::min_element(numbers.begin(), numbers.end())};
        case FocalMaximum:
            return {true, numbers.empty() ? std::nan("") : *std::max_element(numbers.begin(), numbers.end())};
        case FocalMean: return {true, odd ? std::nan("") : mean};
        case FocalStandardDeviation:
            return {true, odd ? std::nan("") : std::sqrt(squares / static_cast<double>(all.size()))};
        // With an even count this takes the lower of the two middle values, for example index 1 of
        // 4, and never an average. NaNs are sorted to the end and count as values, so 1, NaN, NaN
        // has the median NaN.
        case FocalMedian: return {true, all[(all.size() - 1) / 2]};
        default: break;
    }
    // Minority starts at the total count and needs fewer than that, so a window holding a single
    // distinct value has no minority. Majority starts at 0, so the first value is always accepted.
    int best = statistic == FocalMajority ? 0 : static_cast<int>(all.size());
    Expected result;
    // A tie only withdraws the result for the moment, and a better count later sets it again. For
    // majority the counts 2, 2, 3 go from defined to undefined and back to defined with the third
    // value.
    const auto take = [&](double value, int count) {
        if (statistic == FocalMajority ? count > best : count < best) {
            best = count;
            result = {true, value};
        } else if (count == best) result.defined = false;
    };
    for (const auto& [value, count] : counts) take(value, count);
    // Each NaN enters as a value of its own that occurs once, since NaN equals nothing. One NaN
    // among 1, 1, 2, 2 is therefore the minority, while two NaNs tie and leave the window
    // undefined.
    for (size_t i = numbers.size(); i < all.size(); ++i) take(std::nan(""), 1);
    return result;
}

// Runs each real pixel type with each pattern of holes, window size and statistic. The fixed seed
// makes a failure repeatable.
TEST(FocalStatistics, EqualEachWindowByItself) {
    std::mt19937 random(5);
    // The sizes include limits: 31x23 fits the smaller plane at exactly one position, and 32x1 is
    // one column too wide for it but fits the plane of 230 columns.
    const std::pair<int32_t, int32_t> sizes[] = {{1, 1}, {3, 3}, {5, 4}, {5, 5}, {4, 7}, {12, 3}, {31, 23}, {32, 1}};
    for (const rstPixelType type : realTypes)
        for (const int holes : {0, 1, 2, 3})  // no NoData pixels, some, most, or all on one side of a wide plane
            for (const auto& [columns, rows] : sizes) {
                // In the wide plane columns 0 to 90 are NoData, so many windows have no valid
                // pixel, others straddle the border and the rest are full.
                const int32_t width = holes == 3 ? 230 : 31, height = holes == 3 ? 7 : 23;
                const Ref<IPixelBlock> block = newPixelBlock({1, width, height, type});
                visitPlane(planeOf(block.get(), 0), [&](auto view) {
                    using T = typename decltype(view)::Value;
                    for (size_t i = 0; i < view.size(); ++i) {
                        // Only nine different values occur, -4 to 4 or 0 to 8, so that ties in
                        // majority and minority are frequent.
                        view.pixels[i] = static_cast<T>(random() % 9 + (std::is_signed_v<T> ? -4.0 : 0.0));
                        if (std::is_floating_point_v<T> && random() % 90 == 0)
                            view.pixels[i] = static_cast<T>(std::nan(""));
                        view.mask.put(i, holes == 0 || (holes == 1   ? random() % 9 != 0
                                                        : holes == 2 ? random() % 9 == 0
                                                                     : i % 230 > 90));
                    }
                    const std::vector<T> before(view.pixels, view.pixels + view.size());
                    const FilterWindow window = FilterWindow::centredOn(columns, rows);
                    for (vexaFocalStatistic statistic = FocalMinimum; statistic <= FocalMinority; ++statistic) {
                        int32_t positions = 0;
                        // The callback gets one row of window positions at a time. Both x and
                        // row.y name the window's first pixel, not its centre, and the result mask
                        // is indexed in the same way.
                        focalStatistics<T>(
                            view, window, static_cast<FocalStatistic>(statistic), [&](const FocalRow<T>& row) {
                                for (int32_t x = 0; x < row.count; ++x, ++positions) {
                                    const Expected wanted = expected(view, window, statistic, x, row.y);
                                    const std::string where = "type " + std::to_string(type) + ", statistic " +
                                                              std::to_string(statistic) + ", window " +
                                                              std::to_string(columns) + "x" + std::to_string(rows) +
                                                              " at " + std::to_string(x) + "," + std::to_string(row.y);
                                    const bool defined =
                                        !row.resultMask || row.resultMask->isValid(view.index(x, row.y));
                                    ASSERT_EQ(defined, wanted.defined) << where;
                                    if (!wanted.defined) continue;
                                    const auto got = static_cast<double>(row.results[x]);
                                    // NaN needs its own test, because ASSERT_NEAR fails on it. For
                                    // integer types the wanted value is cut off towards zero, so a
                                    // mean of -2.5 becomes -2. The nudge of 1e-9 away from zero
                                    // keeps a quotient that rounding left just below a whole
                                    // number from being cut to the number before it.
                                    if (std::isnan(wanted.value)) ASSERT_TRUE(std::isnan(got)) << where << " " << got;
                                    else
                                        ASSERT_NEAR(got,
                                                    std::is_integral_v<T>
                                                        ? std::trunc(wanted.value + std::copysign(1e-9, wanted.value))
                                                        : wanted.value,
                                                    1e-5)
                                            << where;
                                }
                            });
                        // Finds positions that were skipped or reported twice. The limits at 0
                        // cover windows larger than the plane, where no row may be reported.
                        ASSERT_EQ(positions, std::max(width - columns + 1, 0) * std::max(height - rows + 1, 0));
                    }
                    // Calculating statistics must not write to the plane. The bytes are compared
                    // because NaN pixels would differ from themselves under ==.
                    ASSERT_TRUE(std::memcmp(before.data(), view.pixels, before.size() * sizeof(T)) == 0);
                });
            }
}

// A sum that adds a value when it enters the window and subtracts it when it leaves would fail
// here: 1e30 + 1 - 1e30 gives 0 in floating point, so the ones would be lost for all rows below.
TEST(FocalStatistics, AGreatValueLeavesNoTrace) {
    const std::pair<vexaFocalStatistic, Pixels> cases[] = {{FocalMean, {1, 1, 2, 1.5, 1.5, 2, 2, 2}},
                                                           {FocalStandardDeviation, {0, 0, 2, 0.5, 0.5, 2, 0, 0}}};
    for (const auto& [statistic, expected] : cases) {
        const Ref<IPixelBlock> block = newBlock(PT_F32, 3, {{1e30, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2}});
        const auto filter = create<IFocalStatisticsFilter2>(classes::FocalStatisticsFilter);
        check(filter->put_StatisticsType(statistic));
        check(filter->SetSize(2, 2));
        check(filter.query<IPixelFilter>()->Filter(block.get()));
        const Pixels pixels = pixelsOf(block.get());
        // Comparison starts at pixel 7, below the windows that contain 1e30. The 2x2 window writes
        // to its lower right pixel, so column 0 is an edge and keeps its 2. The first row of twos
        // averages 1, 1, 2, 2 to 1.5, with a deviation of 0.5.
        EXPECT_EQ(Pixels(pixels.begin() + 7, pixels.end()), expected) << statistic;
    }
}

// Cancels when it is asked the second time.
struct Stopper final : Object<Stopper, IRasterStatusEvent> {
    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    HRESULT Step(int32_t) override { return ++asked < 2 ? S_OK : E_ABORT; }
    HRESULT Stop() override { return S_OK; }
    int asked = 0;
};

// Majority overwrites the plane while it runs, so after a cancellation the filter has to restore
// the pixels from its copy.
TEST(FocalStatistics, ACancelledFilterChangesNothing) {
    const Ref<IPixelBlock> block = newPixelBlock({1, 4096, 4096, PT_U16});  // large enough that the filter asks twice
    const auto pixels = planeOf(block.get(), 0).as<uint16_t>();
    for (size_t i = 0; i < pixels.size(); ++i) pixels.pixels[i] = static_cast<uint16_t>(i * i % 251);
    const std::vector<uint16_t> before(pixels.pixels, pixels.pixels + pixels.size());
    const auto filter = create<IFocalStatisticsFilter2>(classes::FocalStatisticsFilter);
    check(filter->put_StatisticsType(FocalMajority));

    RasterStatusHelper run;
    run.FireStart(10);
    Ref<IConnectionPoint> point;
    uint32_t cookie = 0;
    check(create<IConnectionPointContainer>(classes::RasterStatus)
              ->FindConnectionPoint(IRasterStatusEvent::iid, point.out()));
    check(point->Advise(Ref<IRasterStatusEvent>(make<Stopper>()).get(), &cookie));
    // The listener answers E_ABORT, but the caller of the filter gets E_CANCELLED.
    EXPECT_EQ(filter.query<IPixelFilter>()->Filter(block.get()), E_CANCELLED);
    // Once it has been asked twice, the listener refuses every further step, so it must not stay
    // connected after this test.
    check(point->Unadvise(cookie));
    EXPECT_TRUE(std::equal(before.begin(), before.end(), pixels.pixels));
    EXPECT_TRUE(pixels.mask.allValid());
}

TEST(FocalFilters, TreatEdgesAndHolesEachInItsWay) {
    const auto run = [](const Ref<IPixelFilter>& filter) {
        // 4 x 3 pixels with NoData in the middle row
        const Ref<IPixelBlock> block = newBlock(PT_S16, 4, {{1, 1, 1, 2, 2, no(9), 2, 2, 3, 3, 3, 8}});
        check(filter->Filter(block.get()));
        return pixelsOf(block.get());
    };
    const auto mean = create<IPixelFilter>(classes::FocalMeanFilter),
               statistics = create<IPixelFilter>(classes::FocalStatisticsFilter);
    // Only the two middle pixels have a complete 3x3 window. Their means are 16 / 8 = 2 and 22 / 8
    // = 2.75, cut to 2, with the NoData pixel left out of both sum and count.
    EXPECT_EQ(run(mean), (Pixels{no(1), no(1), no(1), no(2), no(2), 2, 2, no(2), no(3), no(3), no(3), no(8)}));
    EXPECT_EQ(run(statistics), (Pixels{1, 1, 1, 2, 2, 2, 2, 2, 3, 3, 3, 8}));
    const auto settings = statistics.query<IFocalStatisticsFilter2>();
    check(settings->put_StatisticsType(FocalMaximum));
    check(settings->put_FillNoDataOnly(VARIANT_TRUE));
    // The hole gets its maximum 3. The pixel to its right is valid and keeps 2, although the
    // maximum of its window is 8.
    EXPECT_EQ(run(statistics), (Pixels{1, 1, 1, 2, 2, 3, 2, 2, 3, 3, 3, 8}));
    check(settings->put_StatisticsType(
        FocalMajority));  // at the first position 1 and 3 are equally frequent, so the pixel stays NoData
    // FillNoDataOnly is still set but has no effect on majority, which clears the edge pixels to 0
    // and makes them NoData.
    EXPECT_EQ(run(statistics),
              (Pixels{no(0), no(0), no(0), no(0), no(0), no(9), 2, no(0), no(0), no(0), no(0), no(0)}));
    // With a single valid pixel in the window, median and majority give its value, while minority
    // has no result and leaves the centre as it was.
    for (const auto& [type, middle] : {std::pair(FocalMedian, Pixel(4)), {FocalMajority, 4}, {FocalMinority, no(9)}}) {
        check(settings->put_StatisticsType(type));
        const Ref<IPixelBlock> block =
            newBlock(PT_S16, 3, {{4, no(9), no(9), no(9), no(9), no(9), no(9), no(9), no(9)}});
        check(statistics->Filter(block.get()));
        EXPECT_EQ(pixelsOf(block.get())[4], middle) << type;
    }
    // The setter accepts a number outside the known statistics. The filter then leaves the plane
    // alone, so the hole remains.
    check(settings->put_StatisticsType(9));
    EXPECT_EQ(run(statistics)[5], no(9));
    EXPECT_EQ(settings->SetSize(0, 3), E_INVALIDARG);
}

TEST(BackgroundFilter, TakesOnlyWhatLiesAtTheEdges) {
    const auto filter = create<IBackgroundFilter>(classes::BackgroundFilter);
    // Without a background value the filter reports S_FALSE and changes nothing.
    EXPECT_EQ(filtered(filter, PT_U8, {0, 5}, S_FALSE), (Pixels{0, 5}));
    check(filter->put_BackgroundValue(Variant(0)));
    EXPECT_EQ(filter->put_BackgroundValue(Variant("none")), E_INVALIDARG);
    const Ref<IPixelBlock> block = newBlock(PT_U8, 5, {{0, 5,     5, 5, 5,  //
                                                        5, 5,     0, 5, 0,  //
                                                        0, no(7), 0, 5, 5,  //
                                                        5, 5,     5, 5, 5}});
    check(filter.query<IPixelFilter>()->Filter(block.get()));
    // In the third row the second 0 is reached from the left through the NoData pixel. The 0 above
    // it stays valid, because it has a 5 on each side and touching a removed pixel below isn't
    // enough.
    EXPECT_EQ(pixelsOf(block.get()),
              (Pixels{no(0), 5, 5, 5, 5, 5, 5, 0, 5, no(0), no(0), no(7), no(0), 5, 5, 5, 5, 5, 5, 5}));
    check(filter->put_BackgroundValue(Variant(0.1)));
    // The background value is compared in single precision, as the plane stores it.
    EXPECT_EQ(filtered(filter, PT_F32, {0.1f, 5})[0].valid, false);
}

TEST(ClipFilter, GivesTheSameInAnyBlocks) {
    const auto filter = create<IClipFilter>(classes::ClipFilter);
    const auto prepare = filter.query<IPixelFilter2>();
    // A triangle, and two rectangles of which one lies inside the other, over 20 x 10 cells of 2 units.
    Shape triangle;
    triangle.kind = ShapeKind::polygon;
    triangle.addPart(std::vector<Coord>{{3.3, 1.1}, {21.2, 5.3}, {9.1, 19.4}, {3.3, 1.1}});
    check(filter->Add(newGeometry(triangle).get()));
    const Ref<IEnvelope> rectangle = newEnvelope({30, 4, 38, 8});
    check(filter->Add(rectangle.get()));
    check(rectangle->PutCoords(34, 4, 36, 6));  // the filter keeps its own copy
    // This rectangle lies inside the first one. The area they share must still count as inside, so
    // overlapping shapes are united and don't cancel each other.
    check(filter->Add(rectangle.get()));
    EXPECT_EQ(filter->Add(newPoint({1, 1}).get()), E_INVALIDARG);
    // PrepareBlock fails until PrepareRaster has supplied the size and extent of the raster.
    EXPECT_EQ(prepare->PrepareBlock(newPnt(0, 0).get(), 4, 4), E_FAIL);
    check(prepare->PrepareRaster(20, 10, newEnvelope({0, 0, 40, 20}).get()));

    // The points must run anticlockwise for leftOf to hold on all three sides. Cell centres have
    // odd coordinates and the rectangle's sides even ones, so no centre lies on a side of the
    // rectangle.
    const auto inside = [](double x, double y) {
        const auto leftOf = [&](double ax, double ay, double bx, double by) {
            return (bx - ax) * (y - ay) - (by - ay) * (x - ax) > 0;
        };
        return (leftOf(3.3, 1.1, 21.2, 5.3) && leftOf(21.2, 5.3, 9.1, 19.4) && leftOf(9.1, 19.4, 3.3, 1.1)) ||
               (x > 30 && x < 38 && y > 4 && y < 8);
    };
    // Type 1 keeps what is inside the shapes, type 2 what is outside.
    for (const int32_t type : {1, 2}) {
        check(filter->put_ClipType(type));
        // Size 5 cuts the raster into many blocks, while size 24 gives one block that is wider
        // than the raster.
        for (const int32_t size : {5, 24})
            for (int32_t top = 8; top >= -2; top -= size)  // upwards, and beyond the edges of the raster
                for (int32_t left = -2; left < 22; left += size) {
                    const Ref<IPixelBlock> block = newPixelBlock({1, size, size, PT_S32});
                    const auto view = planeOf(block.get(), 0).as<int32_t>();
                    std::fill_n(view.pixels, view.size(), 7);
                    check(prepare->PrepareBlock(newPnt(left, top).get(), size, size));
                    check(filter.query<IPixelFilter>()->Filter(block.get()));
                    for (int32_t y = 0; y < size; ++y)
                        for (int32_t x = 0; x < size; ++x) {
                            // Tests the centre of the cell. Rows count downwards but map
                            // coordinates upwards, so column 0, row 0 has its centre at 1, 19.
                            // Pixels beyond the raster lie outside all shapes and are kept by type
                            // 2 only.
                            const bool kept = inside((left + x + 0.5) * 2, 20 - (top + y + 0.5) * 2) == (type == 1);
                            ASSERT_EQ(view.isValid(x, y), kept) << left + x << " " << top + y;
                            ASSERT_EQ(view.at(x, y), kept ? 7 : 0);
                        }
                }
    }
    EXPECT_EQ(filter->put_ClipType(3), E_INVALIDARG);
    check(filter->put_ClipType(1));
    check(filter->Add(rectangle.get()));  // PrepareRaster must be called before this takes effect
    EXPECT_EQ(filtered(filter, PT_U8, {7}, E_FAIL), Pixels{7});

    // A closed line is treated as a polygon.
    check(filter->Clear());
    Shape line{.kind = ShapeKind::line};
    line.addPart(std::vector<Coord>{{0, 0}, {2, 0}, {2, 2}});
    EXPECT_EQ(filter->Add(newGeometry(line).get()), E_INVALIDARG);
    // Closes the line to a square from 0, 0 to 2, 2, which covers the first of the two cells below
    // and not the second.
    line.points.insert(line.points.end(), {{0, 2}, {0, 0}});
    check(filter->Add(newGeometry(line).get()));
    check(prepare->PrepareRaster(2, 1, newEnvelope({0, 0, 4, 2}).get()));
    check(prepare->PrepareBlock(newPnt(0, 0).get(), 2, 1));
    EXPECT_EQ(filtered(filter, PT_U8, {7, 7}), (Pixels{7, no(0)}));
}

TEST(GammaFilter, StretchesAlongItsCurve) {
    const auto filter = create<IGammaFilter2>(classes::GammaFilter);
    EXPECT_EQ(filtered(filter, PT_U8, {5}, E_UNEXPECTED), (Pixels{5}));  // no band has been set yet
    // 128 with gamma 2 gives 255 * sqrt(128 / 255), about 181. The same formula would give about
    // 50 for 10, but the compressed dark end makes it 38. Equal limits give 255 even for a value
    // below them, and values above the maximum are clamped.
    const struct {
        double minimum, maximum, gamma, value, result;
    } cases[] = {{0, 255, 2, 128, 181}, {0, 255, 2, 10, 38},    {0, 255, 0.5, 128, 64},
                 {0, 255, 3, 128, 203}, {0, 255, 1.5, 64, 101}, {0, 100, 1, 50, 128},
                 {7, 7, 2, 3, 255},     {20, 40, 2, 20, 0},     {20, 40, 2, 90, 255}};
    for (const auto& c : cases) {
        check(filter->SetGamma(c.minimum, c.maximum, c.gamma));
        EXPECT_EQ(filtered(filter, PT_U8, {c.value, no(9)}), (Pixels{c.result, no(9)})) << c.gamma << " " << c.value;
    }
    // Results are clamped to the pixel type. With an output range of 1 the dark end isn't compressed.
    check(filter->SetOutputRange(0, 1000));
    check(filter->SetGamma(0, 255, 1));
    // 200 / 255 * 1000 is about 784, more than the pixel type can hold.
    EXPECT_EQ(filtered(filter, PT_U8, {200}), (Pixels{255}));
    check(filter->SetOutputRange(0, 1));
    check(filter->SetGamma(0, 1, 2));
    EXPECT_EQ(filtered(filter, PT_F64, {0.25}), (Pixels{0.5}));
    // A rejected call must leave the earlier bands in place, which the count below confirms.
    EXPECT_EQ(filter->SetGammaByBand(nullptr, nullptr, nullptr), E_INVALIDARG);
    int32_t bands = 0;
    check(filter->get_BandCount(&bands));
    EXPECT_EQ(bands, 1);  // the bands that were set before
    checkPersisted(Ref<IUnknown>(filter));
}

}  // namespace
}  // namespace vexa
