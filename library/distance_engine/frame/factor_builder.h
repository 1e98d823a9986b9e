#pragma once
// From what a caller says about a factor to the law that the loops evaluate: angles to radians and tangents, tables to
// curves. All of it happens once, before a run.

#include "distance_engine/frame/factor_rules.h"

#include <stdexcept>
#include <string>

namespace vexa::fmm {

// An error with the number of its text in the host's message catalogue and the text's first argument.
class BellmanException : public std::runtime_error {
public:
    BellmanException(int code, const std::string& text, std::string argument = {})
        : std::runtime_error(text), code(code), argument(std::move(argument)) {}
    int code;
    std::string argument;
};

// The named values of a factor, as given. Which of them count depends on the kind:
// horizontal 0 none, 1 binary, 2 forward, 3 linear, 4 inverse linear, 5 table;
// vertical 0 none, 1 binary, 2 linear, 3 inverse linear, 4 table, 5 and 6 symmetric (inverse) linear,
// 7 to 10 cosine and secant, 11 hiking time, 12 hiking time there and back.
struct FactorDescription {
    int kind = 0;
    double zero = 0, cut = 0, side = 0, coefficient = 0;
    double low = 0, hi = 0;  // degrees
    double cosPow = 0, secPow = 0;
    std::string path;  // of the table file
};

// Both throw std::invalid_argument for an unknown kind and BellmanException for a bad table file.
HorizontalFactor CreateHorizontalFactor(const FactorDescription& description);
VerticalFactor CreateVerticalFactor(const FactorDescription& description, double metresPerUnit);

// Reads the rows of a table file, "angle factor" a line, angles rising within the given bounds. A negative factor
// forbids the move and comes back as +infinity.
std::vector<FactorPoint> ReadFactorTable(const std::string& path, double minAngle, double maxAngle);

}  // namespace vexa::fmm
