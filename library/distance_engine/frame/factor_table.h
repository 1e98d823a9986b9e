#pragma once
// A factor as a curve: 1024 even samples joined by straight lines, so that a lookup needs no search and no division.
// Where the curve ends it ends exactly, not at the next sample: the last row of a table and the cut angles of a law
// still count themselves, and one step beyond them the move is impossible (+infinity).

#include <functional>
#include <limits>
#include <span>
#include <string>
#include <vector>

namespace vexa::fmm {

class TableFactorFunctionUniform {
public:
    static constexpr int samples = 1024;

    // Part of the curve: `factor` holds from `from` to `to`, both included. Between stretches every move is impossible.
    struct Stretch {
        double from, to;
        std::function<double(double)> factor;
    };

    // The line that holds from sample k to the next one, and the bounds within it when a stretch begins or ends there.
    struct Entry {
        double x, value, slope;
        double first, last;
    };

    TableFactorFunctionUniform() = default;
    TableFactorFunctionUniform(double lo, double hi, std::span<const Stretch> stretches);

    double ValueAt(double x) const {
        // Held between the ends before the conversion, which is undefined for numbers that an integer cannot hold.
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

// One row of a factor table file.
struct FactorPoint {
    double angle, factor;
};

// The stretches of a table: lines between neighbouring rows. A row with an infinite factor closes the ways to both of
// its neighbours. `angleOf` turns the abscissa of the curve into an angle, `abscissaOf` an angle into the abscissa.
std::vector<TableFactorFunctionUniform::Stretch> stretchesBetween(const std::vector<FactorPoint>& points,
                                                                  const std::function<double(double)>& angleOf,
                                                                  const std::function<double(double)>& abscissaOf);

}  // namespace vexa::fmm
