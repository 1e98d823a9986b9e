/*
 * Tests the resamplers through their interfaces, and some of the functions behind them directly.
 * The broad tests resample random blocks on a grid that reaches beyond the source and compare each
 * target pixel with a slow reference: `expected` for numbers, `expectedColor` for packed colours.
 * The narrow ones use small sources whose result can be worked out by hand. Target masks are
 * cleared before a call wherever the test has to tell written pixels from untouched ones. The
 * random generators have fixed seeds, so a failure can be repeated.
 */
#include <vexa/persist.h>
#include <vexa/pixel_access.h>

#include "pixel/resample.h"
#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <random>

namespace vexa {
namespace {

// The source is 23 by 17 and the target region 40 by 31. No two sizes are equal, so mixed-up axes
// or planes show.
constexpr int32_t width = 23, height = 17, columns = 40, rows = 31;

// A block of random pixels, with holes on request.
Ref<IPixelBlock> randomBlock(rstPixelType type, bool holes) {
    // Each pair of type and `holes` has its own seed, and the same pair gives the same block
    // again.
    std::mt19937 random(static_cast<unsigned>(type) * 2 + holes);
    const Ref<IPixelBlock> block = newPixelBlock({2, width, height, type});
    for (const Plane& plane : planesOf(block.get()))
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            // Complex pixels have two numbers each, hence `elements`. Floats lie between -2000 and
            // about 2295. Unsigned integers lie between 0 and 250 and signed ones between -125 and
            // 125, which fits even the 8-bit types.
            for (size_t i = 0; i < view.size() * static_cast<size_t>(view.elements); ++i)
                view.pixels[i] = static_cast<T>(std::is_floating_point_v<T> ? static_cast<double>(random()) / 1e6 - 2000
                                                                            : static_cast<double>(random() % 251) -
                                                                                  (std::is_signed_v<T> ? 125 : 0));
            // About one pixel in eight becomes invalid. The mask has one bit for a pixel, not for
            // each element.
            for (size_t i = 0; holes && i < view.size(); ++i) view.mask.put(i, random() % 8 != 0);
        });
    return block;
}

// The coordinates of target pixels: a grid that begins left of the source and ends right of it. A map unit is two
// pixels.
double xOf(int32_t c) { return 100 + (c - 3) * 0.35; }
// Map y falls as rows go down. Row 0 lies at 50.65, above the source's upper edge at 50, and row
// 30 at 40.9, below its lower edge at 50 - 17 * 0.5 = 41.5.
double yOf(int32_t r) { return 50 - (r - 2) * 0.325; }
// The same grid in both layouts. The separable one has max(40, 31) = 40 pairs, where pair i holds
// the x of column i and the y of row i; the general one has 40 * 31 = 1240 pairs, row by row.
std::vector<double> points(bool separable) {
    std::vector<double> pairs;
    if (separable)
        for (int32_t i = 0; i < std::max(columns, rows); ++i) pairs.insert(pairs.end(), {xOf(i), yOf(i)});
    else
        for (int32_t r = 0; r < rows; ++r)
            for (int32_t c = 0; c < columns; ++c) pairs.insert(pairs.end(), {xOf(c), yOf(r)});
    return pairs;
}

// If `written` is false, the target pixel has to stay invalid, and `value` means nothing.
struct Expected {
    bool written = false;
    double value = 0;
};

// A slow reference implementation of the resampling rules.
template<class T>
Expected expected(const PlaneView<T>& from, rstResamplingTypes method, double x, double y, int element) {
    // From map units to source pixels: the corner is at (100, 50) and a pixel measures 0.5. Column
    // 10 lies at 102.45, which is 4.9, within pixel 4.
    const double fx = (x - 100) / 0.5, fy = (50 - y) / 0.5;
    // Tested before the casts below, which cut towards 0 and would put -0.7 into pixel 0.
    if (!(fx >= 0 && fy >= 0 && fx < width && fy < height)) return {};
    const auto there = [&](int32_t px, int32_t py) {
        return px >= 0 && py >= 0 && px < width && py < height && from.isValid(px, py);
    };
    const auto at = [&](int32_t px, int32_t py) { return static_cast<double>((&from.at(px, py))[element]); };
    const auto ix = static_cast<int32_t>(fx), iy = static_cast<int32_t>(fy);
    // For every method tested with this function, a hole under the place itself means that nothing
    // is written, however many neighbours are valid.
    if (!there(ix, iy)) return {};
    if (method == ResampleNearest) return {true, at(ix, iy)};
    // The last pixel whose centre isn't beyond the place: 4.9 gives pixel 4 and a share of 0.4,
    // and 4.2 gives pixel 3 and 0.7. It takes floor because near the edge the difference is
    // negative: 0.2 has to give -1, not 0.
    const auto x0 = static_cast<int32_t>(std::floor(fx - 0.5)), y0 = static_cast<int32_t>(std::floor(fy - 0.5));
    const double dx = fx - 0.5 - x0, dy = fy - 0.5 - y0;
    int whole = 0;
    for (int32_t py = -1; py < 3; ++py)
        for (int32_t px = -1; px < 3; ++px) whole += there(x0 + px, y0 + py);
    // Cubic convolution needs all sixteen neighbours. With fewer, the code goes on to the weighted
    // mean of the nearest four.
    if (method == ResampleCubic && whole == 16) {
        // The cubic kernel for the parameter -0.5: it is 1 at distance 0, and 0 at distances 1 and
        // 2.
        const auto keys = [](double d) {
            d = std::abs(d);
            return d <= 1 ? 1.5 * d * d * d - 2.5 * d * d + 1 : -0.5 * d * d * d + 2.5 * d * d - 4 * d + 2;
        };
        // The share is cut to a twentieth, as the table in CubicWeights has twenty steps: 0.43
        // becomes 0.40. With the exact share the values would differ by more than the test allows.
        const double tx = std::floor(dx * 20) / 20, ty = std::floor(dy * 20) / 20;
        double sum = 0;
        for (int32_t py = -1; py < 3; ++py)
            for (int32_t px = -1; px < 3; ++px) sum += keys(px - tx) * keys(py - ty) * at(x0 + px, y0 + py);
        return {true, sum};
    }
    // Missing neighbours are left out and the rest divided by their total weight. That weight
    // can't be 0: the pixel under the place is valid, is one of the four and weighs at least 0.5 *
    // 0.5 = 0.25.
    double sum = 0, share = 0;
    int count = 0;
    for (int32_t py = 0; py < 2; ++py)
        for (int32_t px = 0; px < 2; ++px)
            if (there(x0 + px, y0 + py)) {
                const double weight = (px ? dx : 1 - dx) * (py ? dy : 1 - dy);
                sum += weight * at(x0 + px, y0 + py);
                share += weight;
                ++count;
            }
    // This method writes nothing unless all four neighbours are valid.
    if (method == ResampleBilinearPlus && count < 4) return {};
    return {true, sum / share};
}

// Runs each type, with and without holes, through four methods. Both layouts of places have to
// match the reference and also agree with each other exactly.
TEST(SimplePixelResampler, FollowsTheFormulasForAllTypesInBothLayouts) {
    const Ref<ISimplePixelResampler> resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
    for (const rstPixelType type : {PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64, PT_CF32, PT_CS16})
        for (const bool holes : {false, true})
            for (const rstResamplingTypes method :
                 {ResampleNearest, ResampleBilinear, ResampleCubic, ResampleBilinearPlus}) {
                const Ref<IPixelBlock> source = randomBlock(type, holes);
                Ref<IPixelBlock> results[2];
                for (const bool separable : {false, true}) {
                    const Ref<IPixelBlock>& target = results[separable] =
                        newPixelBlock({2, columns + 5, rows + 4, type});
                    // The masks start out empty, so a valid pixel afterwards is one that the
                    // resampler wrote.
                    for (const Plane& plane : planesOf(target.get())) plane.mask.clearAll();
                    check(resampler->put_ResamplingMethod(method));
                    check(resampler->put_LinearScaling(separable ? VARIANT_TRUE : VARIANT_FALSE));
                    // The region begins at (3, 2) in a target of 45 by 35, so a rim is left on all
                    // four sides: 3 columns and 2 rows before it, 2 columns and 2 rows after it.
                    check(resampler->Resample(3, 2, columns, rows, points(separable).data(), 100, 50, 0.5, 0.5,
                                              source.get(), target.get()));
                }
                const std::string where =
                    "type " + std::to_string(type) + ", method " + std::to_string(method) + (holes ? ", holes" : "");
                // The second plane is compared, which a resampler that stops after the first would
                // leave empty.
                const Plane from = planeOf(source.get(), 1), general = planeOf(results[0].get(), 1),
                            separable = planeOf(results[1].get(), 1);
                visitPlane(from, [&](auto view) {
                    using T = typename decltype(view)::Value;
                    const auto a = general.as<T>(), b = separable.as<T>();
                    for (int32_t r = 0; r < rows; ++r)
                        for (int32_t c = 0; c < columns; ++c)
                            for (int e = 0; e < view.elements; ++e) {
                                const Expected wanted = expected(view, method, xOf(c), yOf(r), e);
                                // The reference counts from the region's corner, the target from
                                // its own, hence the offsets 3 and 2.
                                ASSERT_EQ(a.isValid(c + 3, r + 2), wanted.written) << where << " at " << c << ", " << r;
                                ASSERT_EQ(b.isValid(c + 3, r + 2), wanted.written) << where << " at " << c << ", " << r;
                                if (!wanted.written) continue;
                                const T got = (&a.at(c + 3, r + 2))[e];
                                ASSERT_EQ(got, (&b.at(c + 3, r + 2))[e]) << where << " at " << c << ", " << r;
                                // Integers have to match exactly, unless the value is within about
                                // 0.001 of a half. There, as with 12.4995, a tiny difference in
                                // the sums can change the rounding, so 1 is allowed.
                                if (std::is_integral_v<T>)
                                    ASSERT_NEAR(static_cast<double>(got),
                                                static_cast<double>(pixelValue<T>(wanted.value)),
                                                std::abs(wanted.value - std::round(wanted.value)) > 0.499 ? 1 : 0)
                                        << where;
                                else
                                    ASSERT_NEAR(static_cast<double>(got), wanted.value,
                                                1e-6 * std::abs(wanted.value) + 1e-3)
                                        << where;
                            }
                    EXPECT_EQ(general.mask.countValid(), separable.mask.countValid());  // nothing outside the region
                });
            }
}

// The position computed here is less than 1 by 2^-54, which a double can't hold, so it is exactly
// 1. weightsAt then takes row 1 * 20 = 20, the additional last one, and the third of the four
// weights, that of the next pixel, has to be 1.
TEST(CubicWeights, ReachToTheNextPixel) {
    const CubicWeights weights(-0.5);
    const double way = std::nextafter(0.5, 0) - 0.5 + 1;  // of a position just before the first pixel's centre
    EXPECT_NEAR(weights.weightsAt(way)[2], 1, 1e-9);
}

TEST(SimplePixelResampler, TakesTheMostFrequentOfAnyWholeNumbers) {
    const Ref<IPixelBlock> source = newPixelBlock({1, 4, 4, PT_S32}), target = newPixelBlock({1, 1, 1, PT_S32});
    const PlaneView<int32_t> from = planeOf(source.get(), 0).as<int32_t>(), to = planeOf(target.get(), 0).as<int32_t>();
    // -7 and 70000 occur three times each and 9 twice. 70000 needs more than 16 bits, and this
    // type is counted by sorting, not in a table.
    const int32_t values[] = {-7, -7, 70000, 70000, -7, 9, 9, 70000, 1, 2, 3, 4, 5, 6, 8, 10};
    std::copy(std::begin(values), std::end(values), from.pixels);
    const Ref<ISimplePixelResampler> resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
    check(resampler->put_ResamplingMethod(ResampleMajority));
    // The middle of the source, with y negative because rows go down from 0. The pixel before it
    // is 1 on both axes, so a window of four runs from 0 to 3 and covers all sixteen pixels.
    double middle[] = {2, -2};
    check(resampler->Resample(0, 0, 1, 1, middle, 0, 0, 1, 1, source.get(), target.get()));
    EXPECT_EQ(to.pixels[0], -7);  // as frequent as 70000, and smaller
    // This invalidates one of the three -7, which leaves 70000 as the only value that occurs three
    // times.
    from.mask.clear(0);
    check(resampler->Resample(0, 0, 1, 1, middle, 0, 0, 1, 1, source.get(), target.get()));
    EXPECT_EQ(to.pixels[0], 70000);

    // The clone has to take over the method. Nearest neighbour would give 3, the value of pixel
    // (2, 2), instead of 70000.
    const Ref<ISimplePixelResampler> copy = [&] {
        Ref<IClone> clone;
        check(resampler.query<IClone>()->Clone(clone.out()));
        return clone.query<ISimplePixelResampler>();
    }();
    // Overwrites the earlier result, which would otherwise pass for the copy's.
    to.pixels[0] = 0;
    check(copy->Resample(0, 0, 1, 1, middle, 0, 0, 1, 1, source.get(), target.get()));
    EXPECT_EQ(to.pixels[0], 70000);
}

// Compares the majority in windows of three pixels with a plain count. The 8-bit and 16-bit types
// go through the table of counts, PT_U32 through the sorted list.
TEST(SimplePixelResampler, CountsTheValuesOfEveryWindow) {
    const Ref<ISimplePixelResampler> resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
    check(resampler->put_ResamplingMethod(ResampleMajority));
    check(resampler->put_MajorityWindowSize(3));
    for (const rstPixelType type : {PT_U8, PT_S8, PT_U16, PT_S16, PT_U32}) {
        const Ref<IPixelBlock> source = randomBlock(type, true), target = newPixelBlock({2, columns, rows, type});
        const Plane plane = planeOf(target.get(), 1);
        plane.mask.clearAll();
        visitPlane(planeOf(source.get(), 1), [&](auto from) {
            using T = typename decltype(from)::Value;
            // Leaves five classes, 0 to 4 or -2 to 2, so that values repeat within nine pixels and
            // ties are common.
            for (size_t i = 0; i < from.size(); ++i) from.pixels[i] = static_cast<T>(from.pixels[i] / 60);
            check(resampler->Resample(0, 0, columns, rows, points(false).data(), 100, 50, 0.5, 0.5, source.get(),
                                      target.get()));
            const auto to = plane.as<T>();
            for (int32_t r = 0; r < rows; ++r)
                for (int32_t c = 0; c < columns; ++c) {
                    const double fx = (xOf(c) - 100) / 0.5, fy = (50 - yOf(r)) / 0.5;
                    // A map keeps its keys in ascending order, on which the choice among ties
                    // below relies.
                    std::map<T, int> counts;
                    for (int32_t y = -1; y < 2; ++y)
                        for (int32_t x = -1; x < 2; ++x) {
                            // The window is centred on the pixel before the place, not on the one
                            // that contains it: for 4.2 it covers pixels 2 to 4.
                            const auto px = static_cast<int32_t>(std::floor(fx - 0.5)) + x,
                                       py = static_cast<int32_t>(std::floor(fy - 0.5)) + y;
                            // A place beyond the source gets no count at all, even where its
                            // window would reach into the source.
                            const bool sampled = fx >= 0 && fy >= 0 && fx < width && fy < height;
                            if (sampled && px >= 0 && py >= 0 && px < width && py < height && from.isValid(px, py))
                                ++counts[from.at(px, py)];
                        }
                    // One valid pixel in the window is enough, even if the pixel under the place
                    // is a hole.
                    ASSERT_EQ(to.isValid(c, r), !counts.empty());
                    // max_element returns the first of equal maxima, which in this order is the
                    // smallest value.
                    const auto most = std::max_element(counts.begin(), counts.end(),
                                                       [](auto& a, auto& b) { return a.second < b.second; });
                    if (most == counts.end()) continue;
                    ASSERT_EQ(to.at(c, r), most->first) << type << " at " << c << ", " << r;
                }
        });
    }
}

// Both zeros are the same class, and not-a-number is none.
TEST(ResampleMajority, CountsClassesInFloats) {
    // Not-a-number occurs six times, 7 and infinity three times each, 0 and -0.0 twice each. Zero
    // wins with four only if both zeros count as one and not-a-number is left out.
    const double values[] = {NAN, 7, 0, NAN, -0.0, NAN, INFINITY, 7, NAN, 0, 7, INFINITY, -0.0, NAN, INFINITY, NAN};
    for (const rstPixelType type : {PT_F32, PT_F64}) {
        const Ref<IPixelBlock> source = newPixelBlock({1, 4, 4, type}), target = newPixelBlock({1, 1, 1, type});
        visitPlane(planeOf(source.get(), 0), [&](auto from) { std::ranges::copy(values, from.pixels); });
        double middle[] = {2, -2};
        SamplePlaces places(middle, false, 1, 1, 0, 0, 1, 1);
        const Plane most = planeOf(target.get(), 0);
        most.mask.clearAll();
        // The region given as {most} begins at (0, 0), and the window of four covers the whole
        // source.
        resampleMajority(planeOf(source.get(), 0), {most}, places, 4);
        EXPECT_TRUE(most.mask.isValid(0));
        visitPlane(most, [](auto to) { EXPECT_EQ(to.pixels[0], 0); });
    }
}

// Reduces 40 by 40 pixels to 10 by 10 with the blurring variant of bilinear, first from a constant
// source, then from stripes.
TEST(SimplePixelResampler, SmoothsBeforeItReducesAndLeavesTheSourceAlone) {
    const Ref<IPixelBlock> source = newPixelBlock({1, 40, 40, PT_S16}), target = newPixelBlock({1, 10, 10, PT_S16});
    const PlaneView<int16_t> from = planeOf(source.get(), 0).as<int16_t>(), to = planeOf(target.get(), 0).as<int16_t>();
    const Ref<ISimplePixelResampler> resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
    check(resampler->put_ResamplingMethod(ResampleBilinearGaussBlur));
    check(resampler->put_LinearScaling(VARIANT_TRUE));
    std::vector<double> places;
    // The middle of each group of 4 by 4 source pixels; with linear scaling ten pairs serve all
    // hundred target pixels.
    for (int i = 0; i < 10; ++i) places.insert(places.end(), {i * 4 + 2.0, -(i * 4 + 2.0)});

    // A constant has to come out unchanged, so the weights must add up to 1 and the rounding must
    // suit negative values too.
    std::fill_n(from.pixels, from.size(), int16_t{-5});
    check(resampler->Resample(0, 0, 10, 10, places.data(), 0, 0, 1, 1, source.get(), target.get()));
    for (size_t i = 0; i < to.size(); ++i) ASSERT_EQ(to.pixels[i], -5);

    // Stripes finer than the target pixels become their mean; plain bilinear sampling would hit a single stripe.
    for (int32_t y = 0; y < 40; ++y)
        for (int32_t x = 0; x < 40; ++x) from.at(x, y) = x % 4 < 2 ? 1000 : 0;
    check(resampler->Resample(0, 0, 10, 10, places.data(), 0, 0, 1, 1, source.get(), target.get()));
    for (int32_t i = 2; i < 8; ++i) EXPECT_NEAR(to.at(i, 5), 500, 60);
    // The blur has to work on a copy: neither the pixels nor the mask of the source may change.
    EXPECT_EQ(from.at(0, 0), 1000);
    EXPECT_TRUE(from.mask.allValid());
}

// Reduces a source to a third of its size when only about one pixel in eight is valid, so that
// most weights of a mean are missing.
TEST(ResampleSpread, MixesWhatIsLeftBetweenHoles) {
    constexpr int32_t size = 100;
    std::mt19937 random(3);
    const Ref<IPixelBlock> source = newPixelBlock({1, 3 * size, 3 * size, PT_F32}),
                           target = newPixelBlock({1, size, size, PT_F32});
    const PlaneView<float> from = planeOf(source.get(), 0).as<float>(), to = planeOf(target.get(), 0).as<float>();
    for (size_t i = 0; i < from.size(); ++i) {
        from.pixels[i] = static_cast<float>(500 + random() % 50);
        from.mask.put(i, random() % 8 == 0);
    }
    std::vector<double> places;
    // Each place lies in the middle pixel of its 3 by 3 group, a little off the centre: 1.4 and
    // 1.6 are both within pixel 1.
    for (int i = 0; i < size * size; ++i) places.insert(places.end(), {i % size * 3 + 1.4, -(i / size * 3 + 1.6)});
    SamplePlaces at(places.data(), false, size, size, 0, 0, 1, 1);
    to.mask.clearAll();
    resampleSpread(planeOf(source.get(), 0), {planeOf(target.get(), 0)}, at, 3, 3, true);
    // About 10000 / 8 = 1250 target pixels have a valid source pixel at their place. Without this
    // check the loop below could pass with nothing to compare.
    EXPECT_GT(to.mask.countValid(), 1000u);
    for (size_t i = 0; i < to.size(); ++i)
        if (to.mask.isValid(i)) {
            // The source values run from 500 to 549, so a mean has to stay between 499.5 and
            // 550.5. If the remaining weights weren't divided by their sum, it would fall far
            // below.
            ASSERT_NEAR(to.pixels[i], 525, 25.5);
        }
}

// Each call breaks one rule, and the code returned tells which check caught it.
TEST(SimplePixelResampler, RefusesWhatDoesNotFit) {
    const Ref<ISimplePixelResampler> resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
    const Ref<IPixelBlock> source = newPixelBlock({1, 4, 4, PT_F32}), other = newPixelBlock({1, 4, 4, PT_U8}),
                           target = newPixelBlock({1, 4, 4, PT_F32});
    double places[32] = {};
    EXPECT_EQ(resampler->Resample(0, 0, 4, 4, nullptr, 0, 0, 1, 1, source.get(), target.get()), E_POINTER);
    EXPECT_EQ(resampler->Resample(0, 0, 4, 4, places, 0, 0, 1, 1, source.get(), other.get()), E_INVALIDARG);
    // Four columns from column 1 on need five, but the target has four.
    EXPECT_EQ(resampler->Resample(1, 0, 4, 4, places, 0, 0, 1, 1, source.get(), target.get()), E_INVALIDARG);
    // resampleMajority itself can count floats, as the test ResampleMajority shows; the resampler
    // object has to refuse them nevertheless.
    check(resampler->put_ResamplingMethod(ResampleMajority));
    EXPECT_EQ(resampler->Resample(0, 0, 4, 4, places, 0, 0, 1, 1, source.get(), target.get()), E_NOTIMPL);
    // Not-a-number is among them because every ordered comparison with it is false, so a check for
    // values that are too great or too small would let it through.
    for (const double a : {0.0, -3.0, std::nan("")}) EXPECT_EQ(resampler->put_CubicParameter(a), E_INVALIDARG);
}

// Resamples one target as a whole and another in four parts, which have to agree bit by bit. It
// also checks that mixing pixels of different opacity doesn't change their common colour.
TEST(RGB32PixelResampler, WeighsColoursByOpacityWhateverThePartsInWhichItWorks) {
    const Ref<IPixelBlock> source = newPixelBlock({1, 16, 16, PT_U32});
    const PlaneView<uint32_t> from = planeOf(source.get(), 0).as<uint32_t>();
    // The opacity in the top byte rises from 0 in column 0 to 15 * 16 = 240 in column 15.
    for (int32_t y = 0; y < 16; ++y)
        for (int32_t x = 0; x < 16; ++x)
            // A single colour with increasing opacity.
            from.at(x, y) = static_cast<uint32_t>(x * 16) << 24 | 0x00C86432;
    // Kept for the comparison at the end, as the source must come out as it went in.
    const std::vector<uint32_t> before(from.pixels, from.pixels + from.size());
    const Ref<IRGB32PixelResampler> resampler = create<IRGB32PixelResampler>(classes::RGB32PixelResampler);

    // The places depend on `column + c` and `row + r`, so a target pixel has the same place
    // whichever part it belongs to. The last one lies at 1.3 + 31 * 0.4 = 13.7, still within the
    // 16 pixels.
    const auto resample = [&](IPixelBlock* target, int32_t column, int32_t row, int32_t size) {
        std::vector<double> places;
        for (int32_t r = 0; r < size; ++r)
            for (int32_t c = 0; c < size; ++c)
                places.insert(places.end(), {1.3 + (column + c) * 0.4, -1.2 - (row + r) * 0.4});
        check(resampler->Resample(column, row, size, size, places.data(), 0, 0, 1, 1, source.get(), target));
    };
    for (const rstResamplingTypes method : {ResampleBilinear, ResampleCubic}) {
        check(resampler->put_ResamplingMethod(method));
        const Ref<IPixelBlock> whole = newPixelBlock({1, 32, 32, PT_U32}), parts = newPixelBlock({1, 32, 32, PT_U32});
        resample(whole.get(), 0, 0, 32);
        // The parts begin at (0, 0), (16, 0), (0, 16) and (16, 16).
        for (int32_t part = 0; part < 4; ++part) resample(parts.get(), part % 2 * 16, part / 2 * 16, 16);
        const auto *a = planeOf(whole.get(), 0).as<uint32_t>().pixels,
                   *b = planeOf(parts.get(), 0).as<uint32_t>().pixels;
        for (int i = 0; i < 32 * 32; ++i) {
            ASSERT_EQ(a[i], b[i]);
            // With low opacity, rounding costs too much: 200 at opacity 4 becomes 200 * 4 / 255,
            // about 3, and 3 * 255 / 4 leads back to only 191.
            if (a[i] >> 24 < 8) continue;  // too transparent to compare colours
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(a[i] >> (8 * channel) & 0xFF, 0xC86432 >> (8 * channel) & 0xFF, 1) << method;
        }
        EXPECT_TRUE(std::equal(before.begin(), before.end(), from.pixels));
    }
}

// A reference implementation for colours, in floating point; empty where the pixel stays as it was.
std::optional<std::array<double, 4>> expectedColor(const PlaneView<uint32_t>& from, bool cubic,
                                                   std::optional<uint32_t> fill, double x, double y) {
    // The caller has checked that the place lies inside the source, so the casts give the pixel
    // that contains it.
    const auto ix = static_cast<int32_t>(x), iy = static_cast<int32_t>(y);
    const auto x0 = static_cast<int32_t>(std::floor(x - 0.5)), y0 = static_cast<int32_t>(std::floor(y - 0.5));
    const double dx = x - 0.5 - x0, dy = y - 0.5 - y0;
    // With `weighted`, the three colour channels are multiplied by the opacity, which itself stays
    // as it is: 96 at opacity 128 becomes about 48.2.
    const auto channelsOf = [](uint32_t color, bool weighted) {
        std::array<double, 4> all;
        for (int i = 0; i < 4; ++i)
            all[i] = (color >> (8 * i) & 0xFF) * (weighted && i < 3 ? (color >> 24) / 255.0 : 1);
        return all;
    };
    // The whole square has to lie inside the source. Without a fill colour all its pixels must be
    // valid; with one, a single valid pixel is enough, as the colour takes the place of the
    // others.
    const auto usable = [&](int32_t left, int32_t top, int32_t size) {
        int valid = 0;
        for (int32_t py = top; py < top + size; ++py)
            for (int32_t px = left; px < left + size; ++px) {
                if (px < 0 || py < 0 || px >= from.width || py >= from.height) return false;
                valid += from.isValid(px, py);
            }
        return fill ? valid > 0 : valid == size * size;
    };
    // Size 4 takes the offsets -1 to 2 and size 2 the offsets 0 and 1.
    const auto mixed = [&](int32_t size, auto&& weight) {
        std::array<double, 4> sum{};
        for (int32_t py = 1 - size / 2; py <= size / 2; ++py)
            for (int32_t px = 1 - size / 2; px <= size / 2; ++px) {
                const bool valid = from.isValid(x0 + px, y0 + py);
                // The fill colour isn't multiplied by its opacity, so its channels count as
                // already weighted. `*fill` is reached only if there is one, since without it
                // `usable` accepts no square with holes.
                const auto color = channelsOf(valid ? from.at(x0 + px, y0 + py) : *fill, valid);
                for (int i = 0; i < 4; ++i) sum[i] += weight(px, dx) * weight(py, dy) * color[i];
            }
        // Cubic weights can be negative and push sums out of range. The opacity is limited first
        // because the colours are divided by it; where it is 0, they become 0.
        sum[3] = std::clamp(sum[3], 0.0, 255.0);
        for (int i = 0; i < 3; ++i) sum[i] = sum[3] > 0 ? std::clamp(sum[i] * 255 / sum[3], 0.0, 255.0) : 0;
        return sum;
    };
    // Without a fill colour a hole under the place leaves the target alone; with one, the
    // neighbours decide.
    if (!fill && !from.isValid(ix, iy)) return std::nullopt;
    if (cubic && usable(x0 - 1, y0 - 1, 4))
        return mixed(4, [](int32_t p, double way) {
            // The cubic kernel for the parameter -1, not -0.5 as in `expected`: 1 at distance 0,
            // and 0 at distances 1 and 2. The share is again cut to a twentieth.
            const double d = std::abs(p - std::floor(way * 20) / 20);
            return d <= 1 ? d * d * d - 2 * d * d + 1 : -d * d * d + 5 * d * d - 8 * d + 4;
        });
    // Without a fill colour, cubic falls back to the four nearest pixels if its sixteen aren't all
    // there. With one, it doesn't.
    if (!(cubic && fill) && usable(x0, y0, 2)) return mixed(2, [](int32_t p, double way) { return p ? way : 1 - way; });
    if (fill) return std::nullopt;
    // A neighbour is missing, but the pixel under the place is valid, so it is taken unchanged.
    return channelsOf(from.at(ix, iy), false);
}

// Goes through twelve combinations: opaque or soft colours, bilinear or cubic, and no fill colour,
// an opaque one or a half transparent one.
TEST(RGB32PixelResampler, FollowsTheFormulasWithHolesAndWithAColourInThem) {
    const Ref<IRGB32PixelResampler> resampler = create<IRGB32PixelResampler>(classes::RGB32PixelResampler);
    for (const bool soft : {false, true})
        for (const bool cubic : {false, true})
            for (const std::optional<uint32_t> fill :
                 {std::optional<uint32_t>(), std::optional(0xFF336699u), std::optional(0x80204060u)}) {
                std::mt19937 random(1);
                const Ref<IPixelBlock> source = newPixelBlock({1, width, height, PT_U32}),
                                       target = newPixelBlock({1, columns, rows, PT_U32});
                const auto from = planeOf(source.get(), 0).as<uint32_t>(), to = planeOf(target.get(), 0).as<uint32_t>();
                for (size_t i = 0; i < from.size(); ++i) {
                    // Soft colours have an opacity from 100 to 255, high enough for the colour
                    // channels to be compared closely.
                    from.pixels[i] = (random() & 0xFFFFFF) | (soft ? 100 + random() % 156 : 255) << 24;
                    from.mask.put(i, random() % 8 != 0);
                }
                to.mask.clearAll();
                check(resampler->put_ResamplingMethod(cubic ? ResampleCubic : ResampleBilinear));
                // An empty Variant takes away the fill colour that the round before may have set.
                check(resampler->put_FillColor(fill ? Variant(*fill) : Variant()));
                check(resampler->Resample(0, 0, columns, rows, points(false).data(), 100, 50, 0.5, 0.5, source.get(),
                                          target.get()));
                for (int32_t r = 0; r < rows; ++r)
                    for (int32_t c = 0; c < columns; ++c) {
                        const double x = (xOf(c) - 100) / 0.5, y = (50 - yOf(r)) / 0.5;
                        const bool inside = x >= 0 && y >= 0 && x < width && y < height;
                        const auto wanted = inside ? expectedColor(from, cubic, fill, x, y) : std::nullopt;
                        // Checks first whether the pixel was written at all; only then are there
                        // channels to compare.
                        ASSERT_EQ(to.isValid(c, r), wanted.has_value())
                            << soft << cubic << fill.value_or(0) << " at " << c << ", " << r;
                        for (int i = 0; wanted && i < 4; ++i)
                            ASSERT_NEAR(to.at(c, r) >> (8 * i) & 0xFF, (*wanted)[i], 1.01)
                                << soft << cubic << " at " << c << ", " << r;
                    }
            }
}

// One hole among four opaque black pixels, with the place just inside the hole, first without and
// then with white as the fill colour.
TEST(RGB32PixelResampler, LetsAColourStandInForHoles) {
    const Ref<IPixelBlock> source = newPixelBlock({1, 2, 2, PT_U32}), target = newPixelBlock({1, 1, 1, PT_U32});
    const PlaneView<uint32_t> from = planeOf(source.get(), 0).as<uint32_t>(),
                              to = planeOf(target.get(), 0).as<uint32_t>();
    std::fill_n(from.pixels, 4, 0xFF000000u);
    from.mask.clear(0);
    const Ref<IRGB32PixelResampler> resampler = create<IRGB32PixelResampler>(classes::RGB32PixelResampler2);
    // 0.49 beyond the centre of pixel 0 on both axes, so that pixel weighs 0.51 * 0.51, about
    // 0.26.
    double middle[] = {0.99, -0.99};
    to.mask.clearAll();
    check(resampler->Resample(0, 0, 1, 1, middle, 0, 0, 1, 1, source.get(), target.get()));
    EXPECT_FALSE(to.isValid(0, 0));  // it lies in invalid pixels
    check(resampler->put_FillColor(Variant(uint32_t{0xFFFFFFFF})));
    check(resampler->Resample(0, 0, 1, 1, middle, 0, 0, 1, 1, source.get(), target.get()));
    EXPECT_TRUE(to.isValid(0, 0));
    // White in the hole contributes 0.26 * 255, about 66, and the three black pixels nothing.
    EXPECT_NEAR(to.pixels[0] & 0xFF, 66, 1);
    // The fill colour must not be written into the source's hole.
    EXPECT_EQ(from.pixels[0], 0xFF000000u);
}

}  // namespace
}  // namespace vexa
