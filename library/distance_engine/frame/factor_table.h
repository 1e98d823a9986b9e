#pragma once
// A factor as a piecewise linear curve with 1024 even samples, so that a lookup needs neither a search nor a division.
// The curve ends exactly at its limits, not at the next sample: the last row of a table and the cut angles of a law are
// still included, and beyond them the move is impossible (+infinity).

#include <functional>
#include <limits>
#include <span>
#include <string>
#include <vector>

namespace vexa::fmm {

class TableFactorFunctionUniform {
public:
    static constexpr int samples = 1024;

    // A part of the curve: `factor` applies from `from` to `to`, both included. Between such parts every move is
    // impossible.
    struct Stretch {
        double from, to;
        std::function<double(double)> factor;
    };

    // The line from sample k to the next one, and the limits within this interval if a stretch begins or ends there.
    struct Entry {
        double x, value, slope;
        double first, last;
    };

    TableFactorFunctionUniform() = default;
    TableFactorFunctionUniform(double lo, double hi, std::span<const Stretch> stretches);

    double ValueAt(double x) const {
        // The place is clamped before its conversion to an integer, which is undefined for values that don't fit.
        const double place = (x - lo_) * scale_;
        const int k = place >= samples - 1 ? samples - 1 : place > 0 ? static_cast<int>(place) : 0;
        const Entry& entry = entries_[k];
        if (x < entry.first || x > entry.last) return std::numeric_limits<double>::infinity();
        return (x - entry.x) * entry.slope + entry.value;
    }

    const std::vector<Entry>& entries() const { return entries_; }
    double scale() const { return scale_; }

private:
    std::vector<Entry> entries_;
    double lo_ = 0, scale_ = 0;
};

// A row of a factor table file.
struct FactorPoint {
    double angle, factor;
};

// The stretches of a table, with linear interpolation between rows. A row with an infinite factor forbids the intervals
// to both of its neighbours. `angleOf` converts the curve's argument into an angle, `abscissaOf` does the reverse.
std::vector<TableFactorFunctionUniform::Stretch> stretchesBetween(const std::vector<FactorPoint>& points,
                                                                  const std::function<double(double)>& angleOf,
                                                                  const std::function<double(double)>& abscissaOf);

}  // namespace vexa::fmm
