/*
 * Checks the speckle filters on small windows with results worked out by hand, on a large random
 * field, and through the SpeckleFilter object. Most tests go through `middle`, which makes a plane
 * exactly as large as the window, so that only the centre pixel can change. The field test then
 * checks means and variances instead of single pixels, and the last test checks how window size,
 * method and pixel type act together.
 */
#include "filter/speckle.h"
#include "filter/test_block.h"

#include <vexa/persist.h>

#include <limits>
#include <random>

namespace vexa {
namespace {

// The result for the centre of a single window.
Pixel middle(rstPixelType type, int32_t width, const Pixels& pixels, SpeckleSuppression settings) {
    // Replaces the window of the settings, which is why the cases below can leave it empty. Both
    // sides should be odd, so that the pixel at half the count is the centre: 4 of 9, or 24 of 49.
    settings.window = FilterWindow::centredOn(width, static_cast<int32_t>(pixels.size()) / width);
    const Ref<IPixelBlock> block = newBlock(type, width, {pixels});
    suppressSpeckle(planeOf(block.get(), 0), settings);
    return pixelsOf(block.get())[pixels.size() / 2];
}

TEST(Speckle, EstimatesByTheStatisticsOfTheWindow) {
    // Mean 100, variance 1200, centre 130: the coefficient of variation is 0.3464.
    const Pixels window = {100 - 30, 100 + 10, 100 - 10, 100 - 60, 130, 100 + 50, 100, 100 - 20, 100 + 30};
    const double m = 100, z = 130;
    double squares = 0;
    for (const Pixel& pixel : window) squares += (pixel.value - m) * (pixel.value - m);
    // The squared deviations add up to 9400, so v is 1175 and c is 0.3428.
    const double v = squares / 8, c = std::sqrt(v) / m;
    ASSERT_NEAR(c, 0.3464, 0.01);
    const double weight = std::exp(-0.5 * (c - 1 / std::sqrt(16.0)) / (std::sqrt(1 + 2 / 16.0) - c));
    const double alpha = (1 + 1 / 16.0) / (c * c - 1 / 16.0), b = alpha - 17;
    // In a window of 3 x 3 all eight neighbours lie in the first ring and share one weight. They
    // add up to 770.
    const double ring = std::exp(-0.5 * v / (m * m)), eight = 900 - z;
    struct Case {
        SpeckleSuppression settings;
        double result;
    };
    // The cases reach the separate branches: the noise models, an unknown noise model that gives
    // 0, an additive variance of 0 that keeps the pixel, and an unknown method that acts as Lee.
    // For enhanced Lee and Gamma MAP the number of looks moves the limits: one look puts c below
    // the noise and gives the mean, while 100 looks make Gamma MAP keep the pixel.
    const Case cases[] = {
        {{SpeckleMethodLee, MultiplicativeNoise, {}, 0.25, 0, 1, 16}, m + v / (m * m / 16 + v) * 30},
        {{SpeckleMethodLee, AdditiveNoise, {}, 400}, m + v / (v + 400) * 30},
        {{SpeckleMethodLee, MixedNoise, {}, 400, 5, 2}, m + 2 * v / (v + 4 * v + 400) * (z - 200 - 5)},
        {{SpeckleMethodLee, 3}, 0},
        {{SpeckleMethodLee, MultiplicativeNoise, {}, 0}, z},
        {{9, AdditiveNoise, {}, 400}, m + v / (v + 400) * 30},
        {{SpeckleMethodEnhancedLee, 0, {}, 0, 0, 1, 16, 0.5}, (1 - weight) * z + weight * m},
        {{SpeckleMethodEnhancedLee, 0, {}, 0, 0, 1, 1, 0.5}, m},
        {{SpeckleMethodFrost, 0, {}, 0, 0, 1, 1, 0.5}, (z + ring * eight) / (1 + 8 * ring)},
        {{SpeckleMethodLookWeightedMean}, 110},
        {{SpeckleMethodGammaMap, 0, {}, 0, 0, 1, 16},
         (m * b + std::sqrt(4 * alpha * 16 * m * z + m * m * b * b)) / (2 * alpha)},
        {{SpeckleMethodGammaMap, 0, {}, 0, 0, 1, 1}, m},
        {{SpeckleMethodGammaMap, 0, {}, 0, 0, 1, 100}, z}};
    for (const auto& [settings, result] : cases) {
        SCOPED_TRACE(settings.method);
        EXPECT_NEAR(middle(PT_F64, 3, window, settings).value, result, 1e-9);
        // Integer pixels lose the fraction: 119.58 is stored as 119.
        for (const rstPixelType type : {PT_U16, PT_S16, PT_U32, PT_S32})
            EXPECT_EQ(middle(type, 3, window, settings).value, std::trunc(result + 1e-9));
    }
}

TEST(Speckle, CountsOnlyWhatIsValid) {
    const SpeckleSuppression mean{SpeckleMethodLookWeightedMean};
    // The seven valid pixels add up to 280, so the mean is 40, and 2/3 * 40 + 1/3 * 70 = 50. The
    // values 900 and 5 would show if they were counted.
    EXPECT_NEAR(middle(PT_F64, 3, {10, no(900), 20, 30, 70, no(5), 50, 60, 40}, mean).value, 50, 1e-9);
    // A NoData pixel in the centre keeps both its value and its state.
    EXPECT_EQ(middle(PT_U16, 3, {10, 900, 20, 30, no(40), 5, 50, 60, 70}, mean), no(40));
    // Pixels without a usable neighbourhood keep their value: alone among NoData, or next to not-a-number.
    Pixels lone(9, no(7));
    lone[4] = 40;
    Pixels odd(9, 3);
    // One such value makes the mean and variance of the whole window not-a-number.
    odd[0] = std::numeric_limits<double>::quiet_NaN();
    odd[4] = 40;
    // Stops before the refined Lee filter, which can't work in a window of 3 x 3.
    for (int32_t method = 0; method < 5; ++method) {
        EXPECT_EQ(middle(PT_S32, 3, lone, {method}), Pixel(40)) << method;
        EXPECT_EQ(middle(PT_F32, 3, odd, {method}), Pixel(40)) << method;
    }
}

TEST(Speckle, MeasuresComplexPixelsAndAmplitudesByTheirSquares) {
    // In a uniform window the estimate is the intensity itself, even if it is beyond the range of the amplitude's type.
    const SpeckleSuppression lee{SpeckleMethodEnhancedLee},
        amplitudes{SpeckleMethodEnhancedLee, 0, {}, 0, 0, 1, 1, 1, true};
    for (const rstPixelType type : {PT_CF32, PT_CF64, PT_CS16, PT_CS32}) {
        // The intensity is 25,000,000, beyond 16 bits, but the amplitude of 5000 fits again.
        EXPECT_EQ(middle(type, 3, Pixels(9, complex(3000, -4000)), lee), complex(3000, -4000)) << type;
        Pixels dark(9, complex(-30, 40));
        dark[4] = complex(0, -100);  // gets the mean intensity and keeps its phase
        // The mean intensity is 30000 / 9 = 3333, the amplitude 57.7. The coefficient of variation
        // is 0.75, below the noise limit of 1 for one look, so the filter returns the mean.
        const double amplitude = std::sqrt((8 * 2500 + 10000) / 9.0);
        const Pixel result = middle(type, 3, dark, {SpeckleMethodEnhancedLee});
        EXPECT_EQ(result.value, 0);
        // Integer parts are cut, which can cost almost 1.
        EXPECT_NEAR(result.imaginary, -amplitude, type == PT_CS16 || type == PT_CS32 ? 1 : 1e-4);
    }
    for (const rstPixelType type : {PT_U16, PT_S16, PT_F32})
        EXPECT_EQ(middle(type, 3, Pixels(9, 2000), amplitudes).value, 2000) << type;
}

TEST(Speckle, RefinedLeeKeepsEdges) {
    const SpeckleSuppression refined{SpeckleMethodRefinedLee};
    // An edge next to the centre, in each of the eight directions. Pixels beyond it must be ignored.
    const auto beyond = [](int direction, int r, int c) {
        // The line through the centre belongs to the near side in all cases. The numbers only tell
        // the cases apart and don't follow the order of the filter's own table.
        switch (direction) {
            case 0: return c < 3;
            case 1: return c > 3;
            case 2: return r < 3;
            case 3: return r > 3;
            case 4: return c < r;
            case 5: return c > r;
            case 6: return c < 6 - r;
            default: return c > 6 - r;
        }
    };
    for (int direction = 0; direction < 8; ++direction) {
        Pixels window;
        for (int i = 0; i < 49; ++i) window.emplace_back(beyond(direction, i / 7, i % 7) ? 10 : 100);
        // The half that is used holds nothing but 100, so its variance is 0 and its mean is
        // returned. A single cell of 10 in it would lower the result.
        EXPECT_EQ(middle(PT_U16, 7, window, refined).value, 100) << direction;
    }
    // With NoData the whole window is used: the mean is 55, and the estimated noise is 0, so that the pixel keeps its
    // value.
    Pixels holed;
    // Only the upper left corner is NoData, which leaves 20 cells of 10 and 28 of 100, with a mean
    // of 62.5. Of the eight complete subwindows, five lie wholly on one side of the edge and have
    // no variation, and these five make the noise estimate.
    for (int i = 0; i < 49; ++i) holed.emplace_back(i % 7 < 3 ? 10 : 100, i != 0);
    EXPECT_EQ(middle(PT_U16, 7, holed, refined).value, 100);
}

TEST(Speckle, CalmsAnEvenFieldAndKeepsItsMean) {
    std::mt19937 random(1);
    // Has mean 1 and variance 4 * 0.25 * 0.25 = 0.25. That is a squared coefficient of variation
    // of 1/4, which matches the 4 looks set below.
    std::gamma_distribution<double> speckle(4, 0.25);
    Pixels field;
    for (int i = 0; i < 150 * 150; ++i) field.emplace_back(1000 * speckle(random));
    const auto moments = [](const Pixels& pixels) {
        double sum = 0, squares = 0;
        int count = 0;
        // Leaves out the border of 3 pixels, where a window of 7 x 7 doesn't fit and the pixels
        // stay as they were.
        for (int y = 3; y < 147; ++y)
            for (int x = 3; x < 147; ++x) {
                const double value = pixels[static_cast<size_t>(y * 150 + x)].value;
                sum += value;
                squares += value * value;
                ++count;
            }
        return std::pair(sum / count, squares / count - sum / count * sum / count);
    };
    const auto [mean, variance] = moments(field);
    for (int32_t method = 0; method < 6; ++method) {
        const Ref<IPixelBlock> block = newBlock(PT_F32, 150, {field});
        suppressSpeckle(planeOf(block.get(), 0),
                        {method, MultiplicativeNoise, FilterWindow::centredOn(7, 7), 0.25, 0, 1, 4});
        const Pixels calmed = pixelsOf(block.get());
        const auto [newMean, newVariance] = moments(calmed);
        // The refined Lee and Gamma MAP filters may shift the mean by up to 5 percent, the others
        // by 1.
        EXPECT_NEAR(newMean / mean, 1,
                    method == SpeckleMethodRefinedLee || method == SpeckleMethodGammaMap ? 0.05 : 0.01)
            << method;
        EXPECT_LT(newVariance, variance / 3) << method;
        EXPECT_NEAR(calmed[0].value, field[0].value, 1e-3);  // pixels at the border have no whole window
    }
}

TEST(SpeckleFilter, SaysWhatItIsSetTo) {
    const auto filter = create<ISpeckleFilter>(classes::SpeckleFilter);
    int32_t columns = 0, rows = 0, column = 0, row = 0;
    const auto ask = [&] {
        check(filter->GetSize(&columns, &rows));
        check(filter->GetCenterPosition(&column, &row));
        return std::vector{columns, rows, column, row};
    };
    EXPECT_EQ(ask(), (std::vector{7, 7, 3, 3}));
    check(filter->SetSize(4, 6));
    // The centre of an even size is half of it: column 2 of 4, row 3 of 6.
    EXPECT_EQ(ask(), (std::vector{4, 6, 2, 3}));
    check(filter->put_FilterType(SpeckleMethodRefinedLee));
    EXPECT_EQ(ask(), (std::vector{7, 7, 3, 3}));
    // The size of 4 x 6 has to survive the time under the refined Lee filter.
    check(filter->put_FilterType(SpeckleMethodLookWeightedMean));
    EXPECT_EQ(ask(), (std::vector{4, 6, 2, 3}));

    // 8-bit pixels are refused and stay unchanged, whereas the empty window below is no error.
    EXPECT_EQ(filtered(filter, PT_U8, {1, 2}, E_FAIL), (Pixels{1, 2}));
    check(filter->SetSize(0, 5));
    EXPECT_EQ(filtered(filter, PT_U16, {1, 2}), (Pixels{1, 2}));
    check(filter->SetSize(3, 1));
    // Only the middle pixel has a whole window of 3 x 1. The mean is 100, and with one look the
    // result is 2/3 * 100 + 1/3 * 130 = 110.
    EXPECT_EQ(filtered(filter, PT_F64, {70, 130, 100}), (Pixels{70, 110, 100}));
    check(filter.query<ISpeckleFilterImpl>()->put_SourcePixelType(PT_CF32));
    // The pixels now count as amplitudes: 3 is squared to 9, and the root of the estimate is 3
    // again.
    EXPECT_EQ(filtered(filter, PT_F64, {3, 3, 3}), (Pixels{3, 3, 3}));
    VARIANT_BOOL supported = VARIANT_TRUE;
    check(filter.query<IDocumentVersionSupport>()->IsSupportedAtVersion(4, &supported));
    EXPECT_FALSE(supported);
    EXPECT_FALSE(filter.query<IPersistStream>());
}

}  // namespace
}  // namespace vexa
