#include "color/color_model.h"

#include "color/padded_row.h"
#include "color/surface_rows.h"

#include <algorithm>
#include <array>
#include <cmath>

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
    std::array<double, 4> termsAt(double y) const {
        const auto& p = places_;
        return {p[0] + y * (p[2] + y * (p[4] + y * p[7])), p[1] + y * (p[5] + y * p[9]), p[3] + y * p[8], p[6]};
    }
    double valueAt(Coord place) const {
        const std::array<double, 4> terms = termsAt(place.y);
        return terms[0] + place.x * (terms[1] + place.x * (terms[2] + place.x * terms[3]));
    }
    double ofValue = 0;

private:
    std::array<double, 10> places_{};
};

int32_t countIn(double stored) {  // a damaged record may hold anything, even not-a-number
    return static_cast<int32_t>(std::min(std::max(0.0, std::round(stored)), 1e6));
}

}  // namespace

void ColorModel::apply(int32_t band, const GridGeometry& window, const SpatialReference& map, const Plane& plane,
                       const ValueRange& range, std::optional<double> noData) const {
    if (band >= bands() || !isReal(plane.type)) return;
    const double* c = coefficients.data() + static_cast<size_t>(band) * numbers;
    if (!(c[cellWidth] > 0) || !(c[cellHeight] > 0)) return;  // without a cell size the image's position is unknown
    PaddedRow row(plane.width);
    MapCells cells(window);
    cells.window.columns = static_cast<int64_t>(row.size());
    // Each residual belongs to the middle of a square of cells: to a whole cell, also if their number is even.
    const double side = std::max(std::round(c[spacing]), 1.0), shift = std::floor(side / 2) + 0.5 - side / 2;
    const GridGeometry squares{
        c[left] + shift * c[cellWidth], c[top] - shift * c[cellHeight], side * c[cellWidth],
        side * c[cellHeight],           countIn(c[residualColumns]),    countIn(c[residualRows])};
    const auto count = static_cast<size_t>(squares.cellCount()), first = static_cast<size_t>(band) * count;
    const bool hasResiduals = count > 0 && first + count <= residuals.size();
    SurfaceRows surface(squares, reference, cells, map);
    // The trend counts cells from the middle of the image.
    const double middleX = std::trunc(std::round(c[columns]) / 2) + 0.5 - shift,
                 middleY = std::trunc(std::round(c[rows]) / 2) + 0.5 - shift;
    const auto fromMiddle = [&](Coord place) { return Coord{place.x * side - middleX, place.y * side - middleY}; };
    std::vector<double> x, correctedRow(row.size()), trendOfRow(row.size());
    for (int64_t column = 0; column < cells.window.columns; ++column)
        x.push_back(fromMiddle(squares.cellsAt(cells.centreOf(column, 0))).x);
    std::vector<float> residualRow(row.size());
    const Trend trend(c);
    const bool gains = std::round(c[hasGain]) > 0;
    visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        constexpr bool isShort = std::is_integral_v<T> && sizeof(T) <= 2;
        const CorrectedValue<T> correctedValue(isShort ? allOf<T>() : range, noData);
        for (int32_t y = 0; y < view.height; ++y) {
            surface.start(y);
            if (hasResiduals) surface.readRow(std::span(residuals).subspan(first, count), residualRow);
            for (size_t i = 0; const Coord& place : surface.places())
                trendOfRow[i++] = trend.valueAt(fromMiddle(place));
            const auto terms = surface.places().empty()
                                   ? trend.termsAt(fromMiddle(squares.cellsAt(cells.centreOf(0, y))).y)
                                   : std::array<double, 4>();
            T* pixels = row.take(view, y);
            vectorized([terms, ofValue = trend.ofValue, by = gains ? c[gain] : 1.0, add = gains ? c[offset] : 0.0,
                        pixels, at = x.data(), moved = trendOfRow.data(), left = residualRow.data(),
                        out = correctedRow.data(), count = correctedRow.size()] {
                for (size_t i = 0; i < count; ++i) {
                    const double value = static_cast<double>(pixels[i]) * by + add;
                    const double sum = terms[0] + at[i] * (terms[1] + at[i] * (terms[2] + at[i] * terms[3]));
                    out[i] = value - (sum + moved[i] + ofValue * value + static_cast<double>(left[i]));
                }
            });
            convertRow(correctedRow, correctedValue, pixels);
            row.give(view, y);
        }
    });
}

}  // namespace vexa
