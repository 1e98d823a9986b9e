#include "color/color_model.h"

#include "color/padded_row.h"
#include "color/place_rows.h"
#include "raster/band_place.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <utility>

namespace vexa {
namespace {

// The polynomial part of a model: a trend over the image's cells, and a factor for the pixel value.
class Trend {
public:
    explicit Trend(const double* c) {
        constexpr std::array<size_t, 12> placesOf{0, 1, 1, 3, 3, 5, 6, 6, 8, 8, 10, 10};
        const double kind = std::round(c[ColorModel::trend]);
        if (!(kind >= 1 && kind <= 11)) return;
        const size_t terms = static_cast<size_t>(kind), places = placesOf[terms];
        std::copy_n(c + ColorModel::firstTerm, places, places_.begin());
        if (terms > places) ofValue = c[ColorModel::firstTerm + places];
    }
    // The coefficients of 1, x, xx and xxx in row `y`. The stored terms are those of 1, x, y, xx, yy, xy, xxx, yyy, xxy
    // and xyy.
    std::array<double, 4> at(double y) const {
        const auto& p = places_;
        return {p[0] + y * (p[2] + y * (p[4] + y * p[7])), p[1] + y * (p[5] + y * p[9]), p[3] + y * p[8], p[6]};
    }
    double at(double x, double y) const {
        const std::array<double, 4> terms = at(y);
        return terms[0] + x * (terms[1] + x * (terms[2] + x * terms[3]));
    }
    double ofValue = 0;

private:
    std::array<double, 10> places_{};
};

// Bilinear interpolation in the grid of residuals. Each node lies at the centre of a square of cells; beyond the
// outermost nodes their values continue.
class Residuals {
public:
    Residuals(const ColorModel& model, int32_t band, const double* c, const std::vector<double>& x)
        : spacing_(std::max(std::round(c[ColorModel::spacing]), 1.0)),
          columns_(countIn(c[ColorModel::residualColumns])),
          rows_(countIn(c[ColorModel::residualRows])) {
        const size_t first = static_cast<size_t>(band) * columns_ * rows_;
        if (columns_ * rows_ == 0 || first + columns_ * rows_ > model.residuals.size()) return;
        values_ = model.residuals.data() + first;
        for (const double at : x) places_.push_back(placeOf(at, columns_));
    }
    void read(double y, std::vector<double>& rest) {
        if (!values_) return;
        const auto [row, share] = placeOf(y, rows_);
        const std::vector<double>&above = across(row), &below = across(std::min(row + 1, rows_ - 1));
        vectorized([a = above.data(), b = below.data(), out = rest.data(), count = rest.size(), down = share] {
            for (size_t i = 0; i < count; ++i) out[i] = a[i] + (b[i] - a[i]) * down;
        });
    }

    double at(double x, double y) const {
        if (!values_) return 0;
        const auto [column, right] = placeOf(x, columns_);
        const auto [row, down] = placeOf(y, rows_);
        const auto across = [&, column = column, right = right](size_t line) {
            const float* nodes = values_ + std::min(line, rows_ - 1) * columns_;
            return nodes[column] + (nodes[std::min(column + 1, columns_ - 1)] - nodes[column]) * right;
        };
        return across(row) + (across(row + 1) - across(row)) * down;
    }

private:
    struct Place {
        size_t node;
        double share;  // weight of the next node
    };
    static size_t countIn(double stored) {  // a damaged record may hold anything, even not-a-number
        return static_cast<size_t>(std::min(std::max(0.0, std::round(stored)), 1e6));
    }
    Place placeOf(double at, size_t count) const {
        // The order of max and min also turns not-a-number into 0.
        const double inside =
            std::min(std::max(0.0, (at - std::floor(spacing_ / 2)) / spacing_), static_cast<double>(count) - 1);
        return {static_cast<size_t>(inside), inside - std::floor(inside)};
    }
    // The residuals of one row of nodes, interpolated at each column. The last two rows are kept, as many rows of cells
    // use them.
    const std::vector<double>& across(size_t row) {
        Known& known = known_[row % 2];
        if (std::exchange(known.row, row) == row) return known.values;
        known.values.clear();
        const float* nodes = values_ + row * columns_;
        for (const auto& [node, share] : places_)
            known.values.push_back(nodes[node] + (nodes[std::min(node + 1, columns_ - 1)] - nodes[node]) * share);
        return known.values;
    }

    struct Known {
        size_t row = SIZE_MAX;
        std::vector<double> values;
    };
    double spacing_;
    size_t columns_, rows_;
    const float* values_ = nullptr;
    std::vector<Place> places_;
    std::array<Known, 2> known_;
};

// The cell that contains `place`. Centres of coarse pixels often lie exactly between two cells; the small offset keeps
// rounding errors, which differ between blocks, from choosing the cell.
double cellAt(double place) { return std::floor(place + 1e-6); }

}  // namespace

void ColorModel::apply(int32_t band, const GridGeometry& window, const SpatialReference& map, const Plane& plane,
                       const ValueRange& range, std::optional<double> noData) const {
    if (band >= bands() || !isReal(plane.type)) return;
    const double* c = coefficients.data() + static_cast<size_t>(band) * numbers;
    if (!(c[cellWidth] > 0) || !(c[cellHeight] > 0)) return;  // without a cell size the image's position is unknown
    const double middleX = std::trunc(std::round(c[columns]) / 2), middleY = std::trunc(std::round(c[rows]) / 2);
    const bool gains = std::round(c[hasGain]) > 0;
    PaddedRow row(plane.width);
    MapCells cells(window);
    cells.window.columns = static_cast<int64_t>(row.size());
    const GridGeometry own{c[left], c[top], c[cellWidth], c[cellHeight], 1, 1};
    std::optional<PlaceRows> places;  // only needed when the references differ
    if (moves(reference, map)) places.emplace(own, reference, cells, map);
    std::vector<double> x, made(row.size()), rest(row.size());
    for (int64_t column = 0; column < cells.window.columns; ++column)
        x.push_back(cellAt(own.cellsAt(cells.centreOf(column, 0)).x));
    const Trend trend(c);
    Residuals residuals(*this, band, c, x);
    for (double& place : x) place -= middleX;
    visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        constexpr bool isShort = std::is_integral_v<T> && sizeof(T) <= 2;
        const CorrectedValue<T> corrected(isShort ? allOf<T>() : range, noData);
        for (int32_t y = 0; y < view.height; ++y) {
            const double place = cellAt(own.cellsAt(cells.centreOf(0, y)).y);
            if (!places) residuals.read(place, rest);
            else
                for (size_t i = 0; const Coord& at : places->row(y)) {
                    const double column = cellAt(at.x), line = cellAt(at.y);
                    rest[i++] = trend.at(column - middleX, line - middleY) + residuals.at(column, line);
                }
            T* pixels = row.take(view, y);
            vectorized([terms = places ? std::array<double, 4>() : trend.at(place - middleY), ofValue = trend.ofValue,
                        by = gains ? c[gain] : 1.0, add = gains ? c[offset] : 0.0, pixels, at = x.data(),
                        left = rest.data(), out = made.data(), count = made.size()] {
                for (size_t i = 0; i < count; ++i) {
                    const double value = static_cast<double>(pixels[i]) * by + add;
                    const double sum = terms[0] + at[i] * (terms[1] + at[i] * (terms[2] + at[i] * terms[3]));
                    out[i] = value - (sum + ofValue * value + left[i]);
                }
            });
            convertRow(made, corrected, pixels);
            row.give(view, y);
        }
    });
}

}  // namespace vexa
