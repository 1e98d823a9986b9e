#include "pixel/cell_places.h"

#include "platform/core/median.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

Coord interpolated(Coord a, Coord b, double part) { return {a.x + (b.x - a.x) * part, a.y + (b.y - a.y) * part}; }

// Exact places lie `step` pixels apart, and a patch of twice as many pixels is tested as a whole. Most transforms bend
// so little that the wide step is exact enough; otherwise the narrow one is tried. Patches are counted from the grid's
// corner, so that places don't depend on the window.
constexpr int64_t wideStep = 32, narrowStep = 8;

template<int64_t step> class Finder {
    static constexpr int64_t patch = 2 * step;
    // The largest accepted deviation from a straight line over a patch, in cells. Between neighbouring exact places,
    // the deviation is only a quarter of it.
    static constexpr double tolerance = step > narrowStep ? 0.02 : 0.2;
    static int64_t patchAt(int64_t pixel) {
        return static_cast<int64_t>(std::floor(static_cast<double>(pixel) / patch));
    }

public:
    Finder(const MapWay& way, const GridGeometry& grid, const CellWindow& window)
        : way_(way),
          grid_(grid),
          window_(window),
          firstX_(patchAt(window.column)),
          firstY_(patchAt(window.row)),
          patchesX_(patchAt(window.column + window.columns - 1) - firstX_ + 1),
          patchesY_(patchAt(window.row + window.rows - 1) - firstY_ + 1),
          places_(static_cast<size_t>(window.columns * window.rows)) {}

    std::vector<Coord> findAll() {
        findNodes();
        const bool isWide = reachesHalfATurn();
        for (int64_t y = 0; y < patchesY_; ++y)
            for (int64_t x = 0; x < patchesX_; ++x) {
                const CellWindow part =
                    CellWindow{(firstX_ + x) * patch, (firstY_ + y) * patch, patch, patch}.intersection(window_);
                if (isWide || !mix(nodes_, x, y, part, tolerance)) findEach(x, y, part);
            }
        return std::move(places_);
    }

private:
    // The index of one of the nine exact places of a patch.
    size_t indexOf(int64_t patchX, int64_t patchY, int64_t x, int64_t y) const {
        return static_cast<size_t>((2 * patchY + y) * nodesX_ + 2 * patchX + x);
    }
    Coord& placeAt(int64_t column, int64_t row) {
        return places_[static_cast<size_t>((row - window_.row) * window_.columns + column - window_.column)];
    }

    void findNodes() {
        nodesX_ = 2 * patchesX_ + 1;
        for (int64_t y = 0; y <= 2 * patchesY_; ++y)
            for (int64_t x = 0; x < nodesX_; ++x)
                nodes_.push_back(grid_.centreOf(firstX_ * patch + x * step, firstY_ * patch + y * step));
        way_.toTransform(nodes_);
        if (way_.isProjected() && !way_.isSmooth() && way_.turn() == 0) projected_ = nodes_;
        way_.throughTransform(nodes_);
    }

    // In a small picture of the whole earth, a patch may reach round it. Its exact places don't tell then which way the
    // pixels between them lie.
    bool reachesHalfATurn() const {
        if (!(way_.turn() > 0)) return false;
        Coord neighbours[]{grid_.centreOf(0, 0), grid_.centreOf(1, 1)};
        way_.toCells(neighbours);
        return std::abs(std::remainder(neighbours[1].x - neighbours[0].x, way_.turn())) * patch >= way_.turn() / 2;
    }

    // Interpolates the places of a part of a patch, unless one of the exact ones deviates by `most` from a straight
    // line.
    bool mix(const std::vector<Coord>& nodes, int64_t patchX, int64_t patchY, const CellWindow& part, double most) {
        Coord nodesAround[3][3];
        for (int64_t y = 0; y < 3; ++y)
            for (int64_t x = 0; x < 3; ++x) {
                Coord& node = nodesAround[y][x] = nodes[indexOf(patchX, patchY, x, y)];
                if (way_.turn() > 0) node.x += std::round((nodesAround[0][0].x - node.x) / way_.turn()) * way_.turn();
            }
        for (int y = 0; y < 3; ++y)
            for (int x = 0; x < 3; ++x) {
                const Coord straight =
                    interpolated(interpolated(nodesAround[0][0], nodesAround[0][2], x / 2.0),
                                 interpolated(nodesAround[2][0], nodesAround[2][2], x / 2.0), y / 2.0);
                const bool close = std::abs(straight.x - nodesAround[y][x].x) < most &&
                                   std::abs(straight.y - nodesAround[y][x].y) < most;
                if (!close) return false;  // also for not-a-number
            }
        for (int64_t row = part.row; row < part.row + part.rows; ++row) {
            const int64_t y = row - (firstY_ + patchY) * patch;
            const double down = static_cast<double>(y % step) / step;
            Coord line[3];
            for (int x = 0; x < 3; ++x)
                line[x] = interpolated(nodesAround[y / step][x], nodesAround[y / step + 1][x], down);
            Coord* const out = &placeAt(part.column, row);
            const int64_t begin = part.column - (firstX_ + patchX) * patch, end = begin + part.columns;
            for (const int half : {0, 1}) {
                const Coord from = line[half], apart{line[half + 1].x - from.x, line[half + 1].y - from.y};
                for (int64_t x = std::max(begin, half * step); x < std::min(end, (half + 1) * step); ++x) {
                    const double across = static_cast<double>(x - half * step) / step;
                    out[x - begin] = {from.x + apart.x * across, from.y + apart.y * across};
                }
            }
            if (way_.turn() > 0)
                for (int64_t x = 0; x < part.columns; ++x) out[x].x = way_.inTurn(out[x].x);
        }
        return true;
    }

    // Interpolates where the pixels lie in front of a transform that depends on elevations. Only the transform itself
    // has to be asked for each pixel: the projection before it takes longer, and bends so little that hardly any pixel
    // comes to lie in another cell by this.
    bool mixProjected(int64_t patchX, int64_t patchY, const CellWindow& part) {
        if (projected_.empty()) return false;
        const Coord first = projected_[indexOf(patchX, patchY, 0, 0)], last = projected_[indexOf(patchX, patchY, 2, 2)];
        const double pixel = std::hypot(last.x - first.x, last.y - first.y) / patch;
        return mix(projected_, patchX, patchY, part, pixel / 1000);
    }

    void findEach(int64_t patchX, int64_t patchY, const CellWindow& part) {
        std::vector<Coord> exactPlaces;
        if constexpr (step > narrowStep) {
            exactPlaces = Finder<narrowStep>(way_, grid_, part).findAll();
        } else {
            const bool isProjected = mixProjected(patchX, patchY, part);
            for (int64_t row = part.row; row < part.row + part.rows; ++row)
                for (int64_t column = part.column; column < part.column + part.columns; ++column)
                    exactPlaces.push_back(isProjected ? placeAt(column, row) : grid_.centreOf(column, row));
            if (!isProjected) way_.toTransform(exactPlaces);
            way_.throughTransform(exactPlaces);
        }
        for (int64_t row = 0; row < part.rows; ++row)
            std::copy_n(&exactPlaces[static_cast<size_t>(row * part.columns)], part.columns,
                        &placeAt(part.column, part.row + row));
    }

    const MapWay& way_;
    const GridGeometry& grid_;
    const CellWindow window_;
    const int64_t firstX_, firstY_, patchesX_, patchesY_;
    int64_t nodesX_ = 0;
    std::vector<Coord> nodes_, places_;
    std::vector<Coord> projected_;  // the nodes in front of the transform; empty where they aren't needed
};

}  // namespace

std::vector<Coord> cellPlaces(const MapWay& way, const GridGeometry& grid, const CellWindow& window) {
    if (window.isEmpty()) return {};
    return way.isSmooth() ? Finder<wideStep>(way, grid, window).findAll()
                          : Finder<narrowStep>(way, grid, window).findAll();
}

Coord cellsAPixel(const MapWay& way, const GridGeometry& grid) {
    for (const int32_t samples : {5, 33}) {
        std::vector<Coord> places;
        for (int32_t i = 0; i < samples * samples; ++i) {
            const Coord at{(i % samples + 0.5) / samples * grid.columns, (i / samples + 0.5) / samples * grid.rows};
            for (const Coord& moved : {at, Coord{at.x + 1, at.y}, Coord{at.x, at.y + 1}})
                places.push_back({grid.left + moved.x * grid.cellWidth, grid.top - moved.y * grid.cellHeight});
        }
        way.toCells(places);
        std::vector<double> widths, heights;
        const auto apart = [&](double a, double b) {
            return way.turn() > 0 ? std::remainder(a - b, way.turn()) : a - b;
        };
        for (size_t i = 0; i < places.size(); i += 3) {
            const Coord &here = places[i], &right = places[i + 1], &below = places[i + 2];
            const double x = std::hypot(apart(right.x, here.x), apart(below.x, here.x)),
                         y = std::hypot(right.y - here.y, below.y - here.y);
            if (std::isfinite(x + y) && way.isInside(here)) {
                widths.push_back(x);
                heights.push_back(y);
            }
        }
        if (widths.empty()) continue;
        return {upperMedian(widths), upperMedian(heights)};
    }
    return {1, 1};
}

}  // namespace vexa
