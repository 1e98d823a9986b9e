/*
 * Rasterizes triangles into an array of floats in scratch memory, and serves that array as a
 * source of cells. The constructor fills it with NaN, draw() replaces this wherever the centre of
 * a cell lies in a triangle, and readCells() turns what is still NaN into masked cells. Drawing
 * and reading share the array without a lock, so all triangles have to be drawn before the first
 * read.
 */
#include "registration/surfaces/drawn_surface.h"

#include "platform/core/still_wanted.h"
#include "platform/geometry/triangle_geometry.h"

#include <algorithm>

namespace vexa {

// `heights_` is a view into `memory_`, which therefore has to be declared before it.
DrawnSurface::DrawnSurface(const GridGeometry& grid, const SpatialReference& map)
    : shape_(std::make_shared<const SourceShape>(SourceShape{grid, map, {{PT_F32}}})),
      memory_(static_cast<size_t>(grid.cellCount()) * sizeof(float)),
      heights_(memory_.as<float>()) {
    // Filled row by row instead of at once, so that a huge raster can be cancelled here, too.
    for (size_t i = 0; i < heights_.size(); i += static_cast<size_t>(grid.columns)) {
        askAtTimes();
        std::fill_n(&heights_[i], grid.columns, NAN);
    }
}

// The work can be cancelled after each few hundred rows, because a single triangle may cover most of the raster.
void DrawnSurface::askAtTimes() {
    // The counter runs on across triangles, so many small ones lead to a check as well.
    if (++rowsDone_ % 256 == 0) checkWanted();
}

void DrawnSurface::draw(const TriangleStream::Corners& corners) {
    const GridGeometry& grid = shape_->grid;
    std::array<Coord, 3> places;
    std::ranges::transform(corners, places.begin(), [](const WKSPointZ& p) { return Coord{p.x, p.y}; });
    const auto& [a, b, c] = places;

    // Looks at cells up to a small distance beside the triangle; exact tests tell which centres lie in it.
    constexpr double tolerance = 1e-3;
    // Centres lie at half cells. A triangle from 2.3 to 5.2 cells can only hold the centres 2.5,
    // 3.5 and 4.5: first() gives 2 and last() gives 4. Both stay within the raster.
    const auto first = [](double cells) {
        return static_cast<int32_t>(std::ceil(std::max(cells - 0.5 - tolerance, 0.0)));
    };
    const auto last = [](double cells, int32_t count) {
        return static_cast<int32_t>(std::floor(std::min(cells - 0.5 + tolerance, count - 1.0)));
    };
    const auto [lowest, highest] = std::minmax({a.y, b.y, c.y});
    // Rows count downwards from the top, so the lowest corner gives the last row.
    const int32_t lastRow = last((grid.top - lowest) / grid.cellHeight, grid.rows);
    for (int32_t row = first((grid.top - highest) / grid.cellHeight); row <= lastRow; ++row) {
        askAtTimes();
        const double y = grid.centreOf(0, row).y;
        // Where the edges cross the line through the centres of this row, they bound the columns
        // to test. A long slanted triangle thus costs far fewer tests than its bounding box.
        double left = INFINITY, right = -INFINITY;
        for (size_t i = 0; i < 3; ++i) {
            const Coord p = places[i], q = places[(i + 1) % 3];
            const auto [low, high] = std::minmax(p.y, q.y);
            if (y < low - tolerance * grid.cellHeight || y > high + tolerance * grid.cellHeight) continue;
            // A level edge has no single crossing, so both its ends count. The clamp keeps x on
            // the edge for rows that lie just beyond its end.
            const double x = low == high ? q.x : p.x + std::clamp((y - p.y) / (q.y - p.y), 0.0, 1.0) * (q.x - p.x);
            left = std::min({left, x, low == high ? p.x : x});
            right = std::max({right, x, low == high ? p.x : x});
        }
        const int32_t lastColumn = last((right - grid.left) / grid.cellWidth, grid.columns);
        for (int32_t column = first((left - grid.left) / grid.cellWidth); column <= lastColumn; ++column) {
            const Coord place = grid.centreOf(column, row);
            const double ofA = turn(b, c, place), ofB = turn(c, a, place), ofC = turn(a, b, place);
            // Zero counts as inside, so a centre on the edge between two triangles is never left
            // out; the one drawn later sets its height. Corners that go round the other way fail
            // this test.
            if (ofA < 0 || ofB < 0 || ofC < 0) continue;
            // Each part weighs the height of the opposite corner: parts of 1, 1 and 2 with heights
            // of 10, 20 and 30 give 2.5 + 5 + 15 = 22.5.
            const double sum = ofA + ofB + ofC;
            heights_[static_cast<size_t>(row) * static_cast<size_t>(grid.columns) + static_cast<size_t>(column)] =
                static_cast<float>(ofA / sum * corners[0].z + ofB / sum * corners[1].z + ofC / sum * corners[2].z);
        }
    }
}

void DrawnSurface::readCells(int32_t, const CellWindow& window, std::span<const Plane> planes) const {
    const auto target = planes[0].as<float>();
    for (int32_t y = 0; y < target.height; ++y) {
        const float* const row =
            &heights_[static_cast<size_t>((window.row + y) * shape_->grid.columns + window.column)];
        for (int32_t x = 0; x < target.width; ++x) {
            const bool isHole = std::isnan(row[x]);
            // Readers get 0 instead of NaN, and have to go by the mask to tell holes from heights
            // of 0.
            target.at(x, y) = isHole ? 0 : row[x];
            target.mask.put(target.index(x, y), !isHole);
        }
    }
}

}  // namespace vexa
