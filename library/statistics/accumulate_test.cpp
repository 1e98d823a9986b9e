/*
 * Checks the functions of accumulate.h against a plain reference: the pixels of a plane are read
 * back and added one at a time with BandStatistics::add or Covariance::add, and both results must
 * agree. planeWith fills a plane from a value function and a validity pattern; valuesOf reads it
 * back with not-a-number for invalid pixels, which the reference skips. The remaining tests
 * compare with figures worked out by hand.
 */
#include "statistics/accumulate.h"

#include "filter/test_block.h"
#include "platform/raster_core/owned_plane.h"
#include "statistics/real_planes.h"

#include <functional>

namespace vexa {
namespace {

constexpr double infinite = std::numeric_limits<double>::infinity(), none = std::numeric_limits<double>::quiet_NaN();

struct Pattern {
    const char* name;
    std::function<bool(size_t)> valid;
};
// Of the 71 * 61 = 4331 pixels, `speckled` keeps those where i % 7 is 2 or 5, and `the end` keeps
// the last 130, after a long stretch without valid pixels.
const Pattern patterns[] = {
    {"all valid", [](size_t) { return true; }},
    {"one hole", [](size_t i) { return i != 1500; }},
    {"speckled", [](size_t i) { return i * i % 7 > 2; }},
    {"the end", [](size_t i) { return i > 4200; }},
    {"nothing", [](size_t) { return false; }},
};

// A plane whose width and size aren't multiples of a mask word or a run.
OwnedPlane planeWith(rstPixelType type, const std::function<double(size_t)>& value, const Pattern& pattern) {
    OwnedPlane made(71, 61, type);
    visitPlane(made.plane(), [&](auto view) {
        for (size_t i = 0; i < view.size(); ++i) {
            // Invalid pixels get their value too, so overlooking the mask can change a result. The
            // cast rounds to the pixel type, which is why references are computed from valuesOf.
            view.pixels[i] = static_cast<typename decltype(view)::Value>(value(i));
            view.mask.put(i, pattern.valid(i));
        }
    });
    return made;
}
// The values of a plane, with not-a-number for invalid pixels.
std::vector<double> valuesOf(const Plane& plane) {
    std::vector<double> values;
    visitPlane(plane, [&](auto view) {
        for (size_t i = 0; i < view.size(); ++i)
            values.push_back(view.mask.isValid(i) ? static_cast<double>(view.pixels[i]) : none);
    });
    return values;
}

TEST(Accumulate, FindsWhatAddingOneByOneFinds) {
    // The cases are bins of width 1; a width that is no power of two, so that edgeTolerance isn't
    // 0; 3 bins, too few for these values, which switches the histogram off; and a range that
    // begins at 1e4.
    struct Case {
        double low, width, offset;
        int32_t bins;
    };
    for (const rstPixelType type : realTypes)
        for (const Pattern& pattern : patterns)
            for (const Case& one : {Case{0, 1, 0, 256}, {-2, 0.7, 0, 5000}, {0, 1, 0, 3}, {1e4, 0.3, 1e4, 400}}) {
                SCOPED_TRACE(std::to_string(type) + ", " + pattern.name + ", " + std::to_string(one.bins));
                // Pixels of 8 bits can't hold 1e4. Without the offset, their values lie below the
                // last case's histogram and switch it off.
                const bool wide = type >= PT_U16;
                const OwnedPlane made = planeWith(
                    type,
                    [&](size_t i) {
                        if (type >= PT_F32 && i % 1100 == 1) return none;
                        return static_cast<double>(i * i % 101) * (type >= PT_F32 ? 0.37 : 1) + (wide ? one.offset : 0);
                    },
                    pattern);
                BandStatistics found, expected;
                found.defineHistogram(one.bins, one.width, one.low, one.low + one.bins * one.width);
                expected = found;
                accumulate(made.plane(), found);
                for (const double value : valuesOf(made.plane())) expected.add(value);
                EXPECT_EQ(found.running.minimum, expected.running.minimum);
                EXPECT_EQ(found.running.maximum, expected.running.maximum);
                EXPECT_EQ(found.running.weight, expected.running.weight);
                // Adding in another order changes the rounding, so mean and squares have a
                // relative tolerance, while extremes and weight must be equal.
                EXPECT_NEAR(found.running.mean, expected.running.mean, 1e-12 * expected.running.mean);
                EXPECT_NEAR(found.running.squares, expected.running.squares, 1e-10 * expected.running.squares);
                EXPECT_EQ(found.hasHistogram(), expected.hasHistogram());
                if (expected.hasHistogram()) {
                    EXPECT_EQ(found.bins, expected.bins);
                }
            }
}

TEST(Accumulate, PairsAreValidInBothPlanes) {
    for (const rstPixelType type : {PT_U8, PT_S32, PT_F64})
        for (const Pattern& first : patterns)
            for (const Pattern& second : patterns) {
                SCOPED_TRACE(std::to_string(type) + ", " + first.name + ", " + second.name);
                const auto value = [&](size_t i, double factor) {
                    // An outlier that is valid in the first plane only.
                    if (type == PT_F64 && i == 1500) return 1e12;
                    return type == PT_F64 && i % 1100 == 1 ? none : static_cast<double>(i * i % 101) * factor;
                };
                // The second plane is one step ahead. In PT_F64 its not-a-number pixels are 0,
                // 1100, 2200 and 3300 instead of 1, 1101, 2201 and 3301.
                const OwnedPlane a = planeWith(
                                     type, [&](size_t i) { return value(i, 1); }, first),
                                 b = planeWith(
                                     type, [&](size_t i) { return value(i + 1, 2); }, second);
                BandStatistics bands[2];
                for (BandStatistics& band : bands) band.covariances.resize(2);
                const Plane planes[] = {a.plane(), b.plane()};
                BandStatistics* const both[] = {&bands[0], &bands[1]};
                accumulatePairs(planes, both);
                Covariance expected;
                const std::vector<double> x = valuesOf(a.plane()), y = valuesOf(b.plane());
                // Not-a-number is the only value unequal to itself. y comes first because
                // bands[1].covariances[0] has band 1 as A and band 0 as B.
                for (size_t i = 0; i < x.size(); ++i)
                    if (x[i] == x[i] && y[i] == y[i]) expected.add(y[i], x[i]);
                const Covariance& found = bands[1].covariances[0];
                EXPECT_EQ(found.pairs, expected.pairs);
                EXPECT_NEAR(found.value, expected.value, 1e-9 * std::abs(expected.value));
                EXPECT_NEAR(found.meanA, expected.meanA, 1e-9 * std::abs(expected.meanA));
                EXPECT_NEAR(found.meanB, expected.meanB, 1e-9 * std::abs(expected.meanB));
            }
}

TEST(Accumulate, LargeMeansKeepTheirDigits) {
    const OwnedPlane made = planeWith(
        PT_F64, [](size_t i) { return 1e12 + static_cast<double>(i % 2); }, patterns[0]);
    BandStatistics band;
    accumulate(made.plane(), band);
    // Half the pixels are about 0.5 below the mean and half 0.5 above: 4331 * 0.25 = 1082.75. A
    // plain sum of squares would be near 4e27, where neighbouring doubles are more than 1e11
    // apart.
    EXPECT_NEAR(band.running.squares, 71 * 61 / 4.0, 1e-3);
}

TEST(Accumulate, InfiniteValuesCountForNothing) {
    for (const double value : {infinite, -infinite}) {
        const OwnedPlane made = planeWith(
            PT_F32, [&](size_t i) { return i % 1200 == 0 ? value : static_cast<double>(i % 7); }, patterns[0]);
        BandStatistics band;
        accumulateWidening(made.plane(), band);
        // The infinite pixels are 0, 1200, 2400 and 3600. They must not stretch the range of the
        // histogram either.
        EXPECT_EQ(band.running.weight, 71 * 61 - 4);
        EXPECT_EQ(std::pair(band.running.minimum, band.running.maximum), std::pair(0.0, 6.0));
        EXPECT_TRUE(band.hasHistogram());
    }
}

TEST(RealPlanes, SeeElementsAndAmplitudes) {
    using Values = std::vector<std::vector<double>>;
    const auto seen = [](const Ref<IPixelBlock>& block) {
        Values values;
        const RealPlanes real(planesOf(block.get()));
        for (const Plane& plane : real.planes()) values.push_back(valuesOf(plane));
        return values;
    };
    const Ref<IPixelBlock> pairs = newPixelBlock({2, 2, 1, 0x209}), numbers = newPixelBlock({1, 2, 1, PT_CS16});
    float next = 0.5;
    for (const Plane& plane : planesOf(pairs.get()))
        for (size_t i = 0; i < 4; ++i) static_cast<float*>(plane.pixels)[i] = next++;
    write(numbers.get(), 0, {complex(3, -4), complex(-6, 8)});
    EXPECT_EQ(seen(pairs), (Values{{0.5, 2.5}, {1.5, 3.5}, {4.5, 6.5}, {5.5, 7.5}}));
    EXPECT_EQ(seen(numbers), (Values{{5, 10}}));
}

}  // namespace
}  // namespace vexa
