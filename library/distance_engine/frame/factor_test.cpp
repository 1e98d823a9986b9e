/*
 * Checks the factors from their description to the value for a single move, with expected numbers
 * that can be worked out by hand. Most cases sit on a limit or just beside it, because the laws
 * include their limits and rounding must not exclude them. Tables go through real temporary files,
 * so that reading, interpolation and lookup are tested together; other tests call the reader alone
 * to see its rows and error codes.
 */
#include "distance_engine/frame/factor_builder.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

#include <unistd.h>

namespace vexa::fmm {
namespace {

// Builds the law anew on each call, so a table's file must still exist when this is called.
double horizontal(const FactorDescription& d, double direction, double azimuth) {
    return std::visit([&](const auto& law) { return EvaluateHorizontalFactor(law, direction, azimuth); },
                      CreateHorizontalFactor(d));
}
// With one metre per map unit, hiking times come out in hours per metre.
double vertical(const FactorDescription& d, double rise, double run) {
    return std::visit([&](const auto& law) { return law(rise, run); }, CreateVerticalFactor(d, 1));
}

// A table file that exists as long as its object. The name depends only on the process, so a
// second object replaces the content of the first: finish the checks on one file before creating
// the next.
class TableFile {
public:
    explicit TableFile(const std::string& text)
        : path(testing::TempDir() + "factor_table_" + std::to_string(getpid()) + ".txt") {
        // The temporary stream is closed at the end of this statement, so the text is on disk
        // before anything reads it.
        std::ofstream(path) << text;
    }
    ~TableFile() { std::remove(path.c_str()); }
    std::string path;
};

TEST(HorizontalFactor, FollowsItsLawUpToTheLimits) {
    const FactorDescription binary{.kind = 1, .zero = 2, .cutAngle = 90}, forward{.kind = 2, .zero = 0.5, .side = 1.5};
    // At 50 degrees the factor is 1 - 0.5 = 0.5. At 100 degrees it reaches 0, which forbids the
    // move although the cut angle is 180.
    const FactorDescription falling{.kind = 3, .zero = 1, .cutAngle = 180, .coefficient = -0.01};
    const FactorDescription inverse{.kind = 4, .zero = 0.5, .cutAngle = 180, .coefficient = 0.01};
    // At angle 0 the divisor is 0, which has to forbid the move rather than be divided by.
    const FactorDescription inverseFromZero{.kind = 4, .zero = 0, .cutAngle = 180, .coefficient = 0.01};
    // Directions of 350 and azimuths of 80 or 10 test the wrap at north: 350 and 80 are 270 apart,
    // so the angle is 90, which the binary law still allows.
    const struct {
        const FactorDescription& factor;
        double direction, azimuth, expected;
    } cases[] = {
        {binary, 0, 90, 2},
        {binary, 0, 90.5, impossible},
        {binary, 350, 80, 2},
        {binary, -1, 180, 1},  // without a direction the factor is 1
        {forward, 0, 44.999, 0.5},
        {forward, 45, 0, 1.5},
        {forward, 0, 89.999, 1.5},
        {forward, 0, 90, impossible},
        {forward, 350, 10, 0.5},
        {falling, 10, 60, 0.5},
        {falling, 0, 100, impossible},
        {inverse, 10, 60, 1},
        {inverseFromZero, 30, 30, impossible},
    };
    for (const auto& c : cases)
        EXPECT_DOUBLE_EQ(horizontal(c.factor, c.direction, c.azimuth), c.expected)
            << "kind " << c.factor.kind << ", direction " << c.direction << ", azimuth " << c.azimuth;
}

TEST(VerticalFactor, FollowsItsLawUpToTheLimits) {
    // Coefficients are given per degree: with 0.02, a slope of 45 degrees yields 1 + 0.9 = 1.9
    // uphill and 0.1 downhill, or 1.9 both ways in the symmetric law.
    const auto law = [](int kind, double coefficient) {
        return FactorDescription{.kind = kind, .zero = 1, .coefficient = coefficient, .low = -45, .hi = 45};
    };
    const FactorDescription cosSec{.kind = 7, .low = -90, .hi = 90, .cosPow = 1, .secPow = 1};
    const FactorDescription gentle{.kind = 9, .low = -30, .hi = 30, .cosPow = 1, .secPow = 1};
    // This stretch runs from 1 to about 1.00015, while samples are about 0.002 apart. It begins
    // and ends within one interval, so both limits of that entry are needed.
    const FactorDescription level{.kind = 8, .low = 0, .hi = 1, .cosPow = 1, .secPow = 1};
    // Limits beyond 90 degrees have to be clamped: the tangent of 100 degrees is negative and
    // would forbid the steep climb below.
    const FactorDescription uncut{.kind = 1, .zero = 1, .low = -100, .hi = 100};
    const double slope30 = std::tan(30 * radiansPerDegree);
    const struct {
        FactorDescription factor;
        double rise, run, expected;
    } cases[] = {
        {law(1, 0), 1, 1, 1},
        {law(1, 0), -1, 1, 1},
        {law(1, 0), 1.001, 1, impossible},
        {law(2, 0.02), 1, 1, 1.9},
        {law(2, 0.02), -1, 1, 0.1},
        {law(2, -0.1), 1, 1, impossible},  // the linear function is negative here
        {law(3, 0.02), -1, 1, 10},
        {law(5, 0.02), -1, 1, 1.9},
        {law(6, 0.02), -1, 1, 1 / 1.9},
        {law(5, 0.02), -1.001, 1, impossible},
        {law(11, 0), 0, 1000, 0.19854103700609648 / 1000},  // 1 km on level ground takes 0.1985 hours
        {law(11, 0), -0.05, 1, 1.0 / 6000},
        {law(12, 0), 0, 1, 0.19854103700609648 / 1000},
        {law(12, 0), 0.2, 1, (std::exp(3.5 * 0.25) + std::exp(3.5 * 0.15)) / 12000},
        {law(12, 0), -0.2, 1, (std::exp(3.5 * 0.25) + std::exp(3.5 * 0.15)) / 12000},
        // The cut angles themselves are allowed, although the curve is sampled.
        {gentle, slope30, 1, 1 / std::cos(30 * radiansPerDegree)},
        {gentle, -slope30, 1, std::cos(30 * radiansPerDegree)},
        {gentle, slope30 + 1e-6, 1, impossible},
        {gentle, -slope30 - 1e-6, 1, impossible},
        {level, 0, 1, 1},
        {uncut, 1000, 1, 1},
    };
    // Infinity is compared separately, because the ratio of two infinities is not a number. The
    // ratio makes the tolerance relative, which matters for hiking times near 0.0002.
    for (const auto& c : cases)
        if (c.expected == impossible)
            EXPECT_EQ(vertical(c.factor, c.rise, c.run), impossible) << "kind " << c.factor.kind << ", rise " << c.rise;
        else  // sampled curves are exact up to linear interpolation
            EXPECT_NEAR(vertical(c.factor, c.rise, c.run) / c.expected, 1, 1e-6)
                << "kind " << c.factor.kind << ", rise " << c.rise;

    // `auto` copies the entries, as the law they belong to is gone after this statement. Sample
    // 256 lies at 512/1023, which is its own cosine; sample 768 leaves a cosine of 510/1023, whose
    // secant is 1023/510.
    const auto samples = std::get<VfCosSec>(CreateVerticalFactor(cosSec, 1)).table.entries();
    EXPECT_EQ(samples[256].value, 0.5004887585532747);
    EXPECT_EQ(samples[768].value, 2.0058823529411764);
}

TEST(FactorTable, JoinsItsRowsAndEndsExactly) {
    const TableFile file("# angle factor\n\n30 1\n 60 ; 4 steep\n90,2\n");
    const FactorDescription table{.kind = 5, .path = file.path};
    EXPECT_EQ(horizontal(table, 0, 29.99), impossible);
    EXPECT_EQ(horizontal(table, 0, 30), 1);
    EXPECT_NEAR(horizontal(table, 0, 45), 2.5, 1e-12);
    // The last row lies in the middle of interval 511, which starts at about 89.91. The line there
    // must aim at the row at 90 and not at the next sample, where the curve no longer exists.
    EXPECT_NEAR(horizontal(table, 0, 89.95), 2 + 0.05 / 15, 1e-9);
    EXPECT_EQ(horizontal(table, 0, 90), 2);
    EXPECT_EQ(horizontal(table, 0, 90.01), impossible);

    // This replaces the content of `file`, so `table` can't be used from here on.
    const TableFile slopes("\xEF\xBB\xBF-45 1\n0 1\n45 3\n");  // with a byte order mark
    EXPECT_NEAR(vertical({.kind = 4, .path = slopes.path}, 1, 1), 3, 1e-12);
    EXPECT_NEAR(vertical({.kind = 4, .path = slopes.path}, -1, 1), 1, 1e-12);
    EXPECT_EQ(vertical({.kind = 4, .path = slopes.path}, 1.0001, 1), impossible);
}

TEST(FactorTable, ReadsNumbersAlikeInAllCountries) {
    // In this locale "1.125" reads as 1125, since the point groups thousands.
    struct Commas : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
        char do_thousands_sep() const override { return '.'; }
        std::string do_grouping() const override { return "\3"; }
    };
    const TableFile file("0 1.125\n180 1.125\n");
    // The locale owns the facet and deletes it.
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Commas));
    std::vector<FactorPoint> points;
    // An exception must not leave the test here, or the global locale would stay changed for the
    // tests that follow.
    EXPECT_NO_THROW(points = ReadFactorTable(file.path, 0, 180));
    std::locale::global(before);
    EXPECT_TRUE(points.size() == 2 && points[0].factor == 1.125);
}

TEST(FactorTable, TakesCommasBetweenAndBehindItsNumbers) {
    // Commas may separate the two numbers or belong to the text behind them. In the last line,
    // "4,5" looks like a decimal comma, but reading it as 4.5 changes neither the angle nor the
    // factor.
    for (const char* line :
         {"30,1.5", "30,1.5\r", "30 1.5, steep", "30 1.5,2 lanes", "30,1.5,7", "30 1.5 up to 4,5 m"}) {
        const TableFile file(line + std::string("\n"));
        const std::vector<FactorPoint> points = ReadFactorTable(file.path, 0, 180);
        EXPECT_TRUE(points.size() == 1 && points[0].angle == 30 && points[0].factor == 1.5) << line;
    }
}

TEST(FactorTable, NegativeFactorClosesTheWayToItsNeighbours) {
    // The negative factor at 90 splits the table into the stretches 0 to 45 and 135 to 180, whose
    // end rows stay allowed.
    const TableFile file("0 1\n45 1\n90 -1\n135 1\n180 1\n");
    const FactorDescription table{.kind = 5, .path = file.path};
    for (const double angle : {0.0, 45.0, 135.0, 180.0}) EXPECT_EQ(horizontal(table, 0, angle), 1) << angle;
    for (const double angle : {45.1, 90.0, 134.9}) EXPECT_EQ(horizontal(table, 0, angle), impossible) << angle;
}

TEST(FactorTable, RejectsWhatIsNoTable) {
    // A comment sign counts only in the first column, so the indented one is a bad line. "22,5"
    // followed by a tab and 2 would parse as angle 22 and factor 5, but with a decimal point it
    // gives 22.5 and 2, and this difference rejects it.
    const struct {
        const char* text;
        int code;
    } cases[] = {{"ten 1\n", 10774},         {" # indented\n", 10774},   {"10 1\n5 1\n", 10775},
                 {"181 1\n", 10776},         {"0 1\n22,5;1,5\n", 10774}, {"60 1,5\n", 10774},
                 {"60 1,5, steep\n", 10774}, {"22,5\t2\r\n", 10774},     {"22,5, 1,5\n", 10774}};
    for (const auto& c : cases) {
        const TableFile file(c.text);
        try {
            ReadFactorTable(file.path, 0, 180);
            // Reached only if nothing was thrown; the failure is recorded and the remaining cases
            // still run.
            ADD_FAILURE() << c.text;
        } catch (const BellmanException& error) {
            EXPECT_EQ(error.code, c.code) << c.text;
        }
    }
    EXPECT_THROW(ReadFactorTable("/no/such/table", 0, 180), BellmanException);
    EXPECT_THROW(CreateHorizontalFactor({.kind = 6}), std::invalid_argument);
    EXPECT_THROW(CreateVerticalFactor({.kind = 13}, 1), std::invalid_argument);
}

}  // namespace
}  // namespace vexa::fmm
