/*
 * Replaces most calls of a costly transform by bilinear interpolation between exact nodes.
 * gridOver lays the nodes over a window, transforms them in one call and marks each patch of two
 * by two steps as good or not. Later apply interpolates the points in good patches and collects
 * the others for one exact call. Both must get the same exact function, or the results would mix
 * two transforms.
 */
#include "xform/transform_grid.h"

namespace vexa {
namespace {

constexpr double mostNodes = 1 << 22;

Coord interpolated(Coord a, Coord b, double part) { return {a.x + (b.x - a.x) * part, a.y + (b.y - a.y) * part}; }

}  // namespace

double TransformGrid::stepFor(double cell, int32_t cellsBetween) {
    // For a cell of 10 and 16 cells between, log2 gives 3.32, which rounds to 3, so the step is 8
    // * 16 / 2 = 64. Cells from about 5.7 to 11.3 share this step, so small changes of scale can
    // reuse a grid.
    return std::exp2(std::round(std::log2(cell))) * cellsBetween / 2;
}

std::shared_ptr<const TransformGrid> TransformGrid::gridOver(const Box2& window, double cell, int32_t cellsBetween,
                                                             double tolerance, const Exact& exact) {
    const double step = stepFor(cell, cellsBetween), patch = 2 * step;
    // The negated comparisons also catch not-a-number. A cell of 0 gives a step of 0 and ends here
    // too.
    if (window.isEmpty() || !(step > 0) || !(tolerance > 0) || !std::isfinite(window.width() + window.height()))
        return nullptr;
    auto grid = std::make_shared<TransformGrid>();
    // Edges are rounded outwards to whole patches, not steps, so neighbouring windows test the
    // same patches. With patches of 128, a window from 300 to 500 gets nodes from 256 to 512: two
    // patches, five columns.
    const double firstColumn = std::floor(window.xMin / patch), lastColumn = std::ceil(window.xMax / patch),
                 upperRow = std::ceil(window.yMax / patch), lowerRow = std::floor(window.yMin / patch);
    const double columns = 2 * std::max(lastColumn - firstColumn, 1.0) + 1,
                 rows = 2 * std::max(upperRow - lowerRow, 1.0) + 1;
    // Compared as doubles, before the casts, so a huge window can't overflow the integers.
    if (columns * rows > mostNodes) return nullptr;
    grid->window_ = window;
    grid->step_ = step;
    grid->left_ = firstColumn * patch;
    grid->top_ = upperRow * patch;
    grid->columns_ = static_cast<int32_t>(columns);
    grid->rows_ = static_cast<int32_t>(rows);

    for (int32_t row = 0; row < grid->rows_; ++row)
        for (int32_t column = 0; column < grid->columns_; ++column)
            grid->nodes_.push_back({grid->left_ + column * step, grid->top_ - row * step});
    exact(grid->nodes_);

    const auto node = [&](int32_t column, int32_t row) {
        return grid
            ->nodes_[static_cast<size_t>(row) * static_cast<size_t>(grid->columns_) + static_cast<size_t>(column)];
    };
    for (int32_t row = 0; row + 2 < grid->rows_; row += 2)
        for (int32_t column = 0; column + 2 < grid->columns_; column += 2) {
            const Coord upperLeft = node(column, row), upperRight = node(column + 2, row),
                        lowerLeft = node(column, row + 2), lowerRight = node(column + 2, row + 2);
            bool good = true;  // not-a-number counts as a deviation
            // The corners fit by definition, so only the other five nodes are tested. They are
            // guessed across two steps, while apply interpolates across one, where the error of a
            // smooth transform is about a quarter.
            for (const auto& [x, y] : {std::pair{1, 0}, {1, 1}, {1, 2}, {0, 1}, {2, 1}}) {
                const Coord guess = interpolated(interpolated(upperLeft, upperRight, x / 2.0),
                                                 interpolated(lowerLeft, lowerRight, x / 2.0), y / 2.0),
                            there = node(column + x, row + y);
                good = good && std::hypot(guess.x - there.x, guess.y - there.y) < tolerance;
            }
            grid->good_.push_back(good);
        }
    return grid;
}

void TransformGrid::apply(std::span<Coord> points, const Exact& exact) const {
    std::vector<Coord> exactPoints;
    std::vector<size_t> places;
    const auto stride = static_cast<size_t>(columns_);
    for (size_t i = 0; i < points.size(); ++i) {
        const double x = (points[i].x - left_) / step_, y = (top_ - points[i].y) / step_;
        // The upper bounds are strict because the nodes to the right and below are read too.
        // Points on the last edge, outside or with not-a-number fail the test and go to the exact
        // transform.
        if (x >= 0 && y >= 0 && x < columns_ - 1 && y < rows_ - 1) {
            const auto column = static_cast<size_t>(x), row = static_cast<size_t>(y);
            // The number of columns is odd, so half of it, rounded down, is the number of patches
            // in a row. With five columns, column 3 in row 1 belongs to patch 1.
            if (good_[row / 2 * (stride / 2) + column / 2]) {
                const Coord* node = &nodes_[row * stride + column];
                const double dx = x - static_cast<double>(column), dy = y - static_cast<double>(row);
                points[i] = interpolated(interpolated(node[0], node[1], dx),
                                         interpolated(node[stride], node[stride + 1], dx), dy);
                continue;
            }
        }
        exactPoints.push_back(points[i]);
        places.push_back(i);
    }
    if (exactPoints.empty()) return;
    exact(exactPoints);
    for (size_t i = 0; i < places.size(); ++i) points[places[i]] = exactPoints[i];
}

}  // namespace vexa
