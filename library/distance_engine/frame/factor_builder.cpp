#include "distance_engine/frame/factor_builder.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <regex>
#include <sstream>

namespace vexa::fmm {

namespace {

// Message numbers in the host's catalogue.
enum { cannotOpen = 10773, badLine = 10774, anglesFall = 10775, angleOutside = 10776 };

double sine(double degrees) { return std::sin(degrees * radiansPerDegree); }
double arcSine(double sine) { return std::asin(sine) * degreesPerRadian; }

// The cut angles as converted by `boundOf`, slightly widened, so that the limits themselves are allowed: slopes are
// computed from moves and limits from angles, so equal values may differ by rounding. Angles are limited to 90 degrees,
// beyond which the tangent would change its sign.
struct Bounds {
    double low, high;
};
template<class BoundOf> Bounds boundsOf(const FactorDescription& d, BoundOf boundOf) {
    constexpr double slack = 4 * std::numeric_limits<double>::epsilon();
    const double low = boundOf(std::clamp(d.low, -90.0, 90.0) * radiansPerDegree);
    const double high = boundOf(std::clamp(d.hi, -90.0, 90.0) * radiansPerDegree);
    return {low - std::abs(low) * slack, high + std::abs(high) * slack};
}

SlopeCut slopeCut(const FactorDescription& d) {
    const auto [low, high] = boundsOf(d, [](double angle) { return std::tan(angle); });
    return {low, high};
}

template<class Law> Law linearLaw(const FactorDescription& d) {
    const auto [low, high] = boundsOf(d, [](double angle) { return angle; });
    return {low, high, d.zero, d.coefficient * degreesPerRadian};
}

// The argument of the cosine-secant law: 0 straight down, 1 level, 2 straight up.
double steepness(double degrees) {
    const double cosine = std::cos(std::clamp(degrees, -90.0, 90.0) * radiansPerDegree);
    return degrees < 0 ? cosine : 2 - cosine;
}

VfCosSec cosineAndSecant(const FactorDescription& d) {
    const auto factor = [cosPow = d.cosPow, secPow = d.secPow](double x) {
        return x <= 1 ? std::pow(x, cosPow) : std::pow(2 - x, -secPow);
    };
    const TableFactorFunctionUniform::Stretch allowed{steepness(d.low), steepness(d.hi), factor};
    return {TableFactorFunctionUniform(0, 2, {&allowed, 1})};
}

// Parses "angle factor", separated by blanks or one other character. Anything behind is a comment.
bool parse(const std::string& line, FactorPoint& point) {
    std::istringstream plain(line), separated(line);
    // Reads numbers with a decimal point, whatever the host's locale is.
    for (auto* const words : {&plain, &separated}) words->imbue(std::locale::classic());
    if (plain >> point.angle >> point.factor) return true;
    char separator;
    return static_cast<bool>(separated >> point.angle >> separator >> point.factor);
}

// Whether a line says something else to readers who write decimal commas. "22,5;1,5" would become the angle 22 with the
// factor 5, and "60 1,5" the factor 1. Beside a decimal point, as in "30,1.5", a comma separates two numbers.
bool hasDecimalCommas(const std::string& line, const FactorPoint& point) {
    static const std::regex number("(^|[^0-9.,])([0-9]+),([0-9]+)(?![.,]?[0-9])");
    FactorPoint other;
    return parse(std::regex_replace(line, number, "$1$2.$3"), other) &&
           (other.angle != point.angle || other.factor != point.factor);
}

}  // namespace

HorizontalFactor CreateHorizontalFactor(const FactorDescription& d) {
    switch (d.kind) {
        case 0: return HfNone{};
        case 1: return HfBinary{d.zero, d.cutAngle};
        case 2: return HfForward{d.zero, d.side};
        case 3: return HfLinear{d.zero, d.cutAngle, d.coefficient};
        case 4: return HfInverseLinear{d.zero, d.cutAngle, d.coefficient};
        case 5: {
            const auto same = [](double angle) { return angle; };
            return HfTable{{0, 180, stretchesBetween(ReadFactorTable(d.path, 0, 180), same, same)}};
        }
    }
    throw std::invalid_argument("unknown kind of horizontal factor: " + std::to_string(d.kind));
}

VerticalFactor CreateVerticalFactor(const FactorDescription& d, double metresPerUnit) {
    switch (d.kind) {
        case 0: return VfNone{};
        case 1: return VfBinary{slopeCut(d), d.zero};
        case 2: return linearLaw<VfLinear>(d);
        case 3: return linearLaw<VfInverseLinear>(d);
        case 4: return VfTable{{-1, 1, stretchesBetween(ReadFactorTable(d.path, -90, 90), arcSine, sine)}};
        case 5: return linearLaw<VfSymLinear>(d);
        case 6: return linearLaw<VfSymInverseLinear>(d);
        case 7:
        case 8:
        case 9:
        case 10: return cosineAndSecant(d);
        // Hours per map unit, based on 6 km/h. For the mean of two times, the factor is halved.
        case 11: return VfHikingTime{slopeCut(d), metresPerUnit * (1.0 / 6000)};
        case 12: return VfBidirHikingTime{slopeCut(d), metresPerUnit * (1.0 / 12000)};
    }
    throw std::invalid_argument("unknown kind of vertical factor: " + std::to_string(d.kind));
}

std::vector<FactorPoint> ReadFactorTable(const std::string& path, double minAngle, double maxAngle) {
    std::ifstream file(path);
    if (!file) throw BellmanException(cannotOpen, "cannot open the factor table " + path, path);
    std::vector<FactorPoint> points;
    for (std::string line; std::getline(file, line);) {
        if (points.empty() && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);  // byte order mark
        if (line.find_first_not_of(" \t\r\v\f") == std::string::npos || line[0] == '#' || line[0] == '/' ||
            line[0] == '\0')
            continue;
        FactorPoint point;
        if (!parse(line, point)) throw BellmanException(badLine, "not an angle and a factor: " + line);
        if (hasDecimalCommas(line, point))
            throw BellmanException(badLine, "numbers need a decimal point instead of a comma: " + line);
        if (point.angle < minAngle || point.angle > maxAngle)
            throw BellmanException(angleOutside, "angle outside the range of the table: " + line);
        if (!points.empty() && point.angle < points.back().angle)
            throw BellmanException(anglesFall, "angles must not fall: " + line);
        if (point.factor < 0) point.factor = impossible;
        points.push_back(point);
    }
    if (file.bad()) throw BellmanException(cannotOpen, "cannot read the factor table " + path, path);
    return points;
}

}  // namespace vexa::fmm
