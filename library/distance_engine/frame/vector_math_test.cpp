/*
 * Compares both functions with the C library at random arguments, and then checks limits and main
 * directions, where results must be exact.
 */
#include "distance_engine/frame/vector_math.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa::fmm {
namespace {

// Doubles of the same sign are ordered like their bit patterns, so the difference counts the steps
// between them. Both arguments need the same sign.
std::int64_t unitsApart(double a, double b) {
    return std::abs(std::bit_cast<std::int64_t>(a) - std::bit_cast<std::int64_t>(b));
}

TEST(VectorMath, AgreesWithTheLibrary) {
    std::mt19937 random(1);
    const auto between = [&](double low, double high) { return low + (high - low) * (random() / 0x1p32); };
    for (int i = 0; i < 100000; ++i) {
        // Alternates between small arguments and nearly the whole range with finite results.
        const double x = i % 2 ? between(-5, 5) : between(-700, 709.7);
        ASSERT_LE(unitsApart(exponential(x), std::exp(x)), 2) << x;
        const double north = between(-9, 9), east = between(-9, 9);
        ASSERT_LE(unitsApart(arcTangent(east, north), std::atan2(east, north)), 3) << east << ' ' << north;
    }
    EXPECT_EQ(exponential(0), 1);
    EXPECT_EQ(exponential(709.8), std::numeric_limits<double>::infinity());
    // Arguments are bounded at -708, so the result is tiny but not 0.
    EXPECT_LT(exponential(-1e300), 1e-300);
}

TEST(VectorMath, MainDirectionsAreExact) {
    const double degreesPerRadian = 57.29577951308232;
    const struct {
        double east, north, azimuth;
    } cases[] = {{0, 2, 0},    {2, 2, 45},     {2, 0, 90},   {2, -2, 135},
                 {0, -2, 180}, {-2, -2, -135}, {-2, 0, -90}, {-2, 2, -45}};
    // East is passed as y and north as x, which gives angles clockwise from north.
    for (const auto& c : cases) EXPECT_EQ(arcTangent(c.east, c.north) * degreesPerRadian, c.azimuth);
    EXPECT_EQ(arcTangent(0, 0), 0);
}

}  // namespace
}  // namespace vexa::fmm
