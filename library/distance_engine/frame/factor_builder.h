#pragma once
// Converts the description of a factor into the law that the loops evaluate: angles into radians and tangents, tables
// into curves. This happens once before a run.

#include "distance_engine/frame/factor_rules.h"

#include <stdexcept>
#include <string>

namespace vexa::fmm {

// An error with a message number of the host's catalogue, and the first argument of that message.
class BellmanException : public std::runtime_error {
public:
    BellmanException(int code, const std::string& text, std::string argument = {})
        : std::runtime_error(text), code(code), argument(std::move(argument)) {}
    int code;
    std::string argument;
};

// The parameters of a factor, as given by the caller. The kind determines which of them are used:
// horizontal 0 none, 1 binary, 2 forward, 3 linear, 4 inverse linear, 5 table;
// vertical 0 none, 1 binary, 2 linear, 3 inverse linear, 4 table, 5 and 6 symmetric (inverse) linear,
// 7 to 10 cosine and secant, 11 hiking time, 12 hiking time there and back.
struct FactorDescription {
    int kind = 0;
    double zero = 0, cutAngle = 0, side = 0, coefficient = 0;
    double low = 0, hi = 0;  // in degrees
    double cosPow = 0, secPow = 0;
    std::string path;  // path of the table file
};

// Both throw std::invalid_argument for an unknown kind, and BellmanException for an invalid table file.
HorizontalFactor CreateHorizontalFactor(const FactorDescription& description);
VerticalFactor CreateVerticalFactor(const FactorDescription& description, double metresPerUnit);

// Reads a table file with an "angle factor" pair in each line. Angles must rise and lie within the given limits. A
// negative factor forbids the move and is returned as +infinity.
std::vector<FactorPoint> ReadFactorTable(const std::string& path, double minAngle, double maxAngle);

}  // namespace vexa::fmm
