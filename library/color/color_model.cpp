#include "color/color_model.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace vexa {
namespace {

// What a pixel's place and value add up to, by the number of terms.
double trendAt(int kind, const double* c, double x, double y, double value) {
    const std::array<double, 10> places{1, x, y, x * x, y * y, x * y, x * x * x, y * y * y, x * x * y, x * y * y};
    constexpr int placesOf[] = {0, 1, 1, 3, 3, 5, 6, 6, 8, 8, 10, 10};
    if (kind < 1 || kind > 11) return 0;
    const int count = placesOf[kind];
    double sum = 0;
    for (int i = 0; i < count; ++i) sum += c[i] * places[static_cast<size_t>(i)];
    return kind > count ? sum + c[count] * value : sum;
}

// Nodes lie in the middle of squares of cells; beyond the outermost their values go on.
class Residuals {
public:
    Residuals(const ColorModel& model, int32_t band, const double* c)
        : spacing_(std::max(std::round(c[ColorModel::spacing]), 1.0)),
          columns_(static_cast<size_t>(std::clamp(std::round(c[ColorModel::residualColumns]), 0.0, 1e6))),
          rows_(static_cast<size_t>(std::clamp(std::round(c[ColorModel::residualRows]), 0.0, 1e6))) {
        const size_t first = static_cast<size_t>(band) * columns_ * rows_;
        if (columns_ * rows_ > 0 && first + columns_ * rows_ <= model.residuals.size())
            values_ = model.residuals.data() + first;
    }
    double at(double x, double y) const {
        if (!values_) return 0;
        const auto [column, across] = placeOf(x, columns_);
        const auto [row, down] = placeOf(y, rows_);
        const size_t beside = column + 1 < columns_ ? 1 : 0, below = row + 1 < rows_ ? columns_ : 0;
        const float* node = values_ + row * columns_ + column;
        return (1 - down) * ((1 - across) * node[0] + across * node[beside]) +
               down * ((1 - across) * node[below] + across * node[below + beside]);
    }

private:
    std::pair<size_t, double> placeOf(double at, size_t count) const {
        const double inside =
            std::clamp((at - std::floor(spacing_ / 2)) / spacing_, 0.0, static_cast<double>(count) - 1);
        return {static_cast<size_t>(inside), inside - std::floor(inside)};
    }
    double spacing_;
    size_t columns_, rows_;
    const float* values_ = nullptr;
};

}  // namespace

void ColorModel::apply(int32_t band, const GridGeometry& cells, const Plane& plane, const ValueRange& range,
                       std::optional<double> noData) const {
    if (band >= bands() || !isReal(plane.type)) return;
    const double* c = coefficients.data() + static_cast<size_t>(band) * numbers;
    if (!(c[cellWidth] > 0) || !(c[cellHeight] > 0)) return;  // nobody knows where it belongs
    const double middleX = std::trunc(std::round(c[columns]) / 2), middleY = std::trunc(std::round(c[rows]) / 2);
    const int kind = static_cast<int>(std::clamp(std::round(c[trend]), 0.0, 12.0));
    const bool gains = std::round(c[hasGain]) > 0;
    const Residuals rest(*this, band, c);
    visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        constexpr bool isShort = std::is_integral_v<T> && sizeof(T) <= 2;
        const CorrectedValue<T> corrected(isShort ? allOf<T>() : range, noData);
        for (int32_t row = 0; row < view.height; ++row)
            for (int32_t column = 0; column < view.width; ++column) {
                if (!view.isValid(column, row)) continue;
                const Coord place = cells.centreOf(column, row);
                const double x = std::round((place.x - c[left]) / c[cellWidth] - 0.5),
                             y = std::round((c[top] - place.y) / c[cellHeight] - 0.5);
                double value = static_cast<double>(view.at(column, row));
                if (gains) value = value * c[gain] + c[offset];
                value -= trendAt(kind, c + firstTerm, x - middleX, y - middleY, value) + rest.at(x, y);
                view.at(column, row) = corrected(value);
            }
    });
}

}  // namespace vexa
