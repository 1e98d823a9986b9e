// Tests the numerical functions for spectra, without any objects.
#include "platform/com/error.h"
#include "platform/raster_core/owned_plane.h"
#include "spectral/band_moments.h"
#include "spectral/band_resampler.h"
#include "spectral/continuum.h"
#include "spectral/filter_weights.h"
#include "spectral/spectrum.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace vexa {
namespace {

// The tolerance is relative to `b`, the expected side. The tiny constant only matters where `b` is
// 0, and there it demands practically exact equality.
void expectNear(const std::vector<double>& a, const std::vector<double>& b, double relative = 1e-12) {
    // Ends only this function, not the calling test, and keeps the loop from reading past the
    // shorter vector.
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) EXPECT_NEAR(a[i], b[i], std::abs(b[i]) * relative + 1e-300) << i;
}

const double nan = std::nan("");

// A band that is symmetric about its centre averages a linear spectrum to the value at that
// centre, so the expected values follow without any resampling. At 450 nm that is 0.1 + 100 *
// 0.0002 = 0.12.
TEST(BandResampler, GivesALinearSpectrumItsValueAtEachCentreInAnyUnitAndOrder) {
    std::vector<double> micrometres, nanometres, values;
    for (int i = 0; i <= 2150; ++i) {
        nanometres.push_back(350 + i);
        micrometres.push_back((350 + i) / 1000.0);
        values.push_back(0.1 + i * 0.0002);
    }
    std::vector<double> centres, expected;
    // The centres stay 100 nm away from both ends of the spectrum, so that bands aren't cut off on
    // one side.
    for (int centre = 450; centre <= 2400; centre += 10) {
        centres.push_back(centre);
        expected.push_back(0.1 + (centre - 350) * 0.0002);
    }
    for (const int32_t method : {BoxMean, GaussianWeighting}) {
        SCOPED_TRACE(method);
        const auto inNanometres = BandResampler(nanometres, 1, limitsBetween(centres), method).resample(values);
        expectNear(inNanometres, expected, method == BoxMean ? 1e-12 : 1e-6);
        // The factor 1000 brings the channels from micrometres to the unit of the band limits.
        expectNear(BandResampler(micrometres, 1000, limitsBetween(centres), method).resample(values), inNanometres);

        // Descending centres have to give the same values in reverse order.
        std::vector<double> descending(centres.rbegin(), centres.rend());
        std::vector<double> reversed = BandResampler(nanometres, 1, limitsBetween(descending), method).resample(values);
        std::ranges::reverse(reversed);
        expectNear(reversed, inNanometres);
    }
}

TEST(BandResampler, LeavesOutDeletedChannels) {
    const std::vector<double> wavelengths{1, 2, 3, 4}, values{0.1, 0.2, deletedChannel, 0.4};
    const BandLimits bands{{1.5, 10, 2.9}, {4.0, 20, 3.1}, {2.75, 15, 3.0}};
    // The first band covers the channels 2, 3 and 4, of which 3 is deleted: (0.2 + 0.4) / 2 = 0.3.
    // No channel lies within the second band, and the third contains only the deleted one, so both
    // results are marked as deleted.
    expectNear(BandResampler(wavelengths, 1, bands, BoxMean).resample(values), {0.3, deletedChannel, deletedChannel});
    // All channels near the third band were deleted, so the two beside it are used with equal weight.
    const std::vector<double> weighted = BandResampler(wavelengths, 1, bands, GaussianWeighting).resample(values);
    EXPECT_NEAR(weighted[2], 0.3, 1e-9);
    // These must fail: three values for four channels, a wavelength of 0, an unknown method, and a
    // single centre, which has no neighbour to derive a width from.
    EXPECT_THROW(BandResampler(wavelengths, 1, bands, BoxMean).resample({1, 2, 3}), Failure);
    EXPECT_THROW(BandResampler({0, 1}, 1, bands, BoxMean), Failure);
    EXPECT_THROW(BandResampler(wavelengths, 1, bands, 5), Failure);
    EXPECT_THROW(limitsBetween({0.5}), Failure);
    // Inner limits lie halfway between neighbours, here at 1.5 and 3. The outer ones mirror them
    // about the centre: 1 - 0.5 = 0.5 and 4 + 1 = 5.
    expectNear(limitsBetween({1, 2, 4}).lower, {0.5, 1.5, 3});
    expectNear(limitsBetween({1, 2, 4}).upper, {1.5, 3, 5});
    // Red, green, blue, infrared.
    expectNear(limitsBetween({660, 560, 480, 840}).lower, {710, 610, 440, 660});
    // Where centres descend, "lower" is the larger number: 660 runs from 710 to 610. At the turn,
    // 480 mirrors its limit 520 to 440 instead of reaching halfway to 840, whereas 840 does start
    // halfway, at 660.
    expectNear(limitsBetween({660, 560, 480, 840}).upper, {610, 520, 520, 1020});
    // Two detectors with overlapping ranges.
    expectNear(limitsBetween({980, 990, 1000, 999, 1010, 1020}).lower, {975, 985, 995, 993.5, 1004.5, 1015});
    // At the step back from 1000 to 999, both bands mirror the limit on their other side, so 1000
    // ends at 1005 and 999 starts at 993.5.
    expectNear(limitsBetween({980, 990, 1000, 999, 1010, 1020}).upper, {985, 995, 1005, 1004.5, 1015, 1025});
}

TEST(Continuum, IsTheUpperHull) {
    // Expected values were computed by hand: the hull runs from (1, 2) over (3, 6) to (6, 3). Deleted channels must not
    // affect it.
    const std::vector<double> wavelengths{1, 2, 2.5, 3, 4, 4.5, 5, 6}, values{2, 3, deletedChannel, 6, 4, nan, 4, 3};
    const std::vector<double> removed = removeContinuum(values, wavelengths);
    // At 2 the hull is 4, so 3 becomes 0.75; at 4 it is 5, so 4 becomes 0.8. Points on the hull
    // give 1, and deleted or NaN channels stay as they are.
    const std::vector<double> expected{1, 0.75, deletedChannel, 1, 0.8, nan, 1, 1};
    for (size_t i = 0; i < expected.size(); ++i) {
        // NaN never equals itself, so it needs a check of its own.
        if (std::isnan(expected[i])) EXPECT_TRUE(std::isnan(removed[i]));
        else EXPECT_DOUBLE_EQ(removed[i], expected[i]) << i;
    }

    // The fixed seed makes each run use the same numbers. With 500 channels on 400 possible
    // places, duplicates are certain.
    std::mt19937 random(1);
    std::vector<double> places, spectrum;
    for (int i = 0; i < 500; ++i) {
        places.push_back(static_cast<double>(random() % 400));  // unordered, with duplicates
        spectrum.push_back(static_cast<double>(random() % 1000) / 1000);
    }
    const std::vector<double> once = removeContinuum(spectrum, places);
    // The hull touches the spectrum somewhere, and nothing rises above it. After the removal the
    // hull is flat at 1, so a second removal must change nothing.
    EXPECT_EQ(*std::ranges::max_element(once), 1);
    expectNear(removeContinuum(once, places), once);
}

TEST(FilterWeights, AreThoseOfThePseudoInverse) {
    // A matrix of rank 3 with one empty band. The expected weights were computed with numpy.linalg.pinv.
    const double factors[6][3] = {{4, 1, 0}, {1, 3, 2}, {0, 2, 5}, {0, 0, 0}, {2, 2, 2}, {7, 1, -3}};
    std::vector<double> matrix;
    for (const auto& a : factors)
        for (const auto& b : factors) matrix.push_back(a[0] * b[0] + a[1] * b[1] + a[2] * b[2]);
    // Three targets of six bands: a complete one, one with a NaN in its second band, and one of
    // NaN only. The 9 stands in the empty band and must not influence anything.
    const std::vector<double> targets{0.4, 0.8, 1.5, 9,   0.6, 0.3, 0.4, nan, 1.5,
                                      9,   0.6, 0.3, nan, nan, nan, nan, nan, nan};
    const std::vector<int32_t> used{1, 1, 1, 0, 1, 1, 1, 0, 1, 0, 1, 1, 0, 0, 0, 0, 0, 0};
    // Both sets belong to the first target and differ only by a constant factor, the root of its
    // response.
    const std::vector<double> variance{0.1252143381736, -0.1860499438465, 0.2367784121386, 0,
                                       0.0452952389311, 0.0050430691563},
        response{0.4391891177789, -0.6525699204471, 0.8304999527458, 0, 0.1588729878374, 0.0176885580832};

    for (const int32_t method : {UnitVariancePositive, UnitVariance, UnitResponse}) {
        const FilterWeights result = filterWeights(matrix, targets, 6, method);
        EXPECT_EQ(result.usedBands, used);
        const auto& expected = method == UnitResponse ? response : variance;
        expectNear({result.weights.begin(), result.weights.begin() + 6}, expected, 1e-9);
        // Index 7 is the NaN band of the second target and index 6 its first band: one bad value
        // must not cost the target its other weights.
        EXPECT_EQ(result.weights[7], 0);
        EXPECT_NE(result.weights[6], 0);
    }
    const auto single = [](double target, int32_t method) {
        return filterWeights(std::vector<double>{4}, std::vector<double>{target}, 1, method).weights[0];
    };
    // With M = 4 and x = 4, the unscaled weight is 1 and the response 4. For x = -4 the weight is
    // -1 with the same response, which gives -1 / 2 and -1 / 4, or 0 where only positive values
    // count.
    EXPECT_EQ(single(4, UnitVariancePositive), 0.5);
    EXPECT_EQ(single(-4, UnitVariancePositive), 0);
    EXPECT_EQ(single(-4, UnitVariance), -0.5);
    EXPECT_EQ(single(-4, UnitResponse), -0.25);
    // The only band is empty, so nothing is left to invert.
    EXPECT_THROW(filterWeights(std::vector<double>{0}, std::vector<double>{1}, 1, UnitVariance), Failure);
}

// Compared with a simple two-pass computation.
TEST(BandMoments, AreThoseOfTwoPasses) {
    std::mt19937 random(7);
    constexpr int32_t width = 61, height = 40;
    for (const size_t bands : {1, 5, 14}) {
        // Every band has the NoData value 77. The pixels below contain 77.00001 instead, so the
        // test also requires that NoData is recognized with a small tolerance.
        BandMoments moments(std::vector<std::optional<double>>(bands, 77.0));
        std::vector<std::vector<double>> pixels;
        for (int block = 0; block < 4; ++block) {
            std::vector<OwnedPlane> owned;
            std::vector<Plane> planes;
            for (size_t band = 0; band < bands; ++band) {
                const Plane plane = owned.emplace_back(width, height, PT_F64).plane();
                const auto view = plane.as<double>();
                // About one value in 500 each is NaN, NoData or masked out. Valid values have
                // large offsets per band and a shift per block, so that lost digits or a wrong
                // merging of blocks would show in the covariance.
                for (size_t i = 0; i < view.size(); ++i) {
                    const unsigned chance = random() % 500;
                    view.pixels[i] = chance == 0   ? nan
                                     : chance == 1 ? 77.00001
                                                   : 1e6 * static_cast<double>(band) + 100 * block + random() % 50;
                    view.mask.put(i, chance != 2);
                }
                planes.push_back(plane);
            }
            for (size_t i = 0; i < width * height; ++i) {
                std::vector<double> pixel;
                for (const Plane& plane : planes)
                    if (const double value = plane.as<double>().pixels[i];
                        plane.mask.isValid(i) && std::isfinite(value) && value != 77.00001)
                        pixel.push_back(value);
                // A pixel counts only if it is valid in all bands, since the covariance needs
                // complete pixels.
                if (pixel.size() == bands) pixels.push_back(pixel);
            }
            // All bits are set, so this mask excludes nothing and only the planes' own masks
            // matter.
            std::vector<uint8_t> bits(BitMask::bytesFor(width * height), 0xFF);
            moments.add(planes, BitMask(bits.data(), width * height));
        }
        ASSERT_EQ(moments.count(), std::ssize(pixels));
        std::vector<double> mean(bands), covariance(bands * bands);
        const double count = static_cast<double>(pixels.size());
        // The means must be complete before the second pass takes deviations from them. Dividing
        // by count - 1 gives the sample covariance.
        for (const auto& pixel : pixels)
            for (size_t i = 0; i < bands; ++i) mean[i] += pixel[i] / count;
        for (const auto& pixel : pixels)
            for (size_t i = 0; i < bands; ++i)
                for (size_t j = 0; j < bands; ++j)
                    covariance[i * bands + j] += (pixel[i] - mean[i]) * (pixel[j] - mean[j]) / (count - 1);
        expectNear(moments.mean(), mean, 1e-11);
        expectNear(moments.covariance(), covariance, 1e-8);
    }
}

}  // namespace
}  // namespace vexa
