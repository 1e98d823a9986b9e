/*
 * Computes feathering weights in two steps: mark the seam pixels, then measure how far each pixel
 * is from the nearest. The two public functions differ in what makes a seam, the validity of
 * neighbouring pixels or the edge of a rasterized shape, and share distancesFrom for the
 * measuring.
 */
#include "mosaic/seams.h"

#include "platform/raster_core/polygon_rasterizer.h"

#include <cmath>

namespace vexa {
namespace {

// The distance of each pixel from the nearest one for which `isSeam` is true: a separable distance transform (Saito and
// Toriwaki 1994), first along the rows, then across them. It works on squared distances until the end.
template<class IsSeam>
std::vector<double> distancesFrom(IsSeam&& isSeam, int32_t width, int32_t height, BlendZone zone) {
    const size_t columns = static_cast<size_t>(width);
    // 1 is the squared distance at the zone's inner border. Both passes only take minima, so no
    // distance gets larger than that.
    std::vector<double> rowDistances(columns * static_cast<size_t>(height), 1);
    // Limited by the size before the conversion, so that a very wide zone still fits into int32_t.
    // Rounded up, a zone of 2.5 looks 3 pixels far; the third gives 1.44, which the minimum drops.
    const auto reachX = static_cast<int32_t>(std::ceil(std::min<double>(zone.x, width))),
               reachY = static_cast<int32_t>(std::ceil(std::min<double>(zone.y, height)));
    bool hasSeam = false;
    for (int32_t row = 0; row < height; ++row) {
        double* const line = rowDistances.data() + static_cast<size_t>(row) * columns;
        for (int32_t column = 0; column < width; ++column) {
            if (!isSeam(column, row)) continue;
            hasSeam = true;
            for (int32_t near = std::max(column - reachX, 0); near < std::min(column + reachX + 1, width); ++near) {
                const double away = (near - column) / zone.x;
                line[near] = std::min(line[near], away * away);
            }
        }
    }
    // An empty result tells the callers that there is no seam, which distances of 1 everywhere
    // wouldn't.
    if (!hasSeam) return {};
    // A copy, since the second pass needs the unchanged row distances of neighbouring rows. With a
    // zone of 10, a seam 3 columns and 4 rows away gives 0.09 + 0.16 = 0.25, and the root is 0.5.
    std::vector<double> seamDistances = rowDistances;
    for (int32_t row = 0; row < height; ++row) {
        double* const line = seamDistances.data() + static_cast<size_t>(row) * columns;
        for (int32_t other = std::max(row - reachY, 0); other < std::min(row + reachY + 1, height); ++other) {
            const double away = (other - row) / zone.y, square = away * away;
            const double* const there = rowDistances.data() + static_cast<size_t>(other) * columns;
            for (size_t i = 0; i < columns; ++i) line[i] = std::min(line[i], there[i] + square);
        }
    }
    for (double& distance : seamDistances) distance = std::sqrt(distance);
    return seamDistances;
}

// Only the four direct neighbours count, not the diagonal ones. `holds` must accept coordinates
// one step outside of the grid.
template<class Holds> bool isBesideOne(int32_t column, int32_t row, Holds&& holds) {
    return holds(column - 1, row) || holds(column + 1, row) || holds(column, row - 1) || holds(column, row + 1);
}

bool isValidAt(const Plane& plane, int32_t column, int32_t row) {
    return column >= 0 && row >= 0 && column < plane.width && row < plane.height &&
           plane.mask.isValid(static_cast<size_t>(row) * static_cast<size_t>(plane.width) +
                              static_cast<size_t>(column));
}

}  // namespace

std::vector<double> seamWeights(const Plane& image, const Plane& whole, int32_t x, int32_t y, BlendZone zone) {
    // True where the image has no pixel but the mosaic has one, be it beyond the image's border or
    // in a hole of it. With x = 6, column -1 of the image is column 5 of the mosaic.
    const auto othersGoOn = [&](int32_t column, int32_t row) {
        return !isValidAt(image, column, row) && isValidAt(whole, x + column, y + row);
    };
    return distancesFrom(
        [&](int32_t column, int32_t row) {
            return isValidAt(image, column, row) && isBesideOne(column, row, othersGoOn);
        },
        image.width, image.height, zone);
}

std::vector<double> footprintWeights(const Shape& footprint, const GridGeometry& grid, const CellWindow& window,
                                     BlendZone zone) {
    // One cell more on each side, so that a footprint that continues beyond the window has no edge at its border.
    const auto width = static_cast<int32_t>(window.columns), height = static_cast<int32_t>(window.rows),
               left = static_cast<int32_t>(window.column), top = static_cast<int32_t>(window.row);
    const size_t across = static_cast<size_t>(width) + 2;
    std::vector<uint8_t> covered(across * (static_cast<size_t>(height) + 2), 0);
    // Takes columns from -1 to width and rows from -1 to height; the added 1 maps them into the
    // wider array.
    const auto at = [&](int32_t column, int32_t row) -> uint8_t& {
        return covered[static_cast<size_t>(row + 1) * across + static_cast<size_t>(column + 1)];
    };
    PolygonRasterizer runs(grid, {left - 1, top - 1, width + 2, height + 2});
    runs.add(footprint);
    // Runs have the grid's columns, with the last one included. With left = 100 and width = 50, a
    // run from 90 to 120 marks columns -1 to 20.
    for (PolygonRasterizer::Run run; runs.nextRun(run);)
        for (int32_t column = std::max(run.firstColumn - left, -1); column <= std::min(run.lastColumn - left, width);
             ++column)
            at(column, run.row - top) = 1;

    const auto isOutside = [&](int32_t column, int32_t row) { return !at(column, row); };
    std::vector<double> weights = distancesFrom(
        [&](int32_t column, int32_t row) { return at(column, row) && isBesideOne(column, row, isOutside); }, width,
        height, zone);
    // No edge in the window means that it lies entirely inside or entirely outside of the
    // footprint. The loop below settles which by clearing what is outside.
    if (weights.empty()) weights.assign(static_cast<size_t>(width) * static_cast<size_t>(height), 1);
    // Must come after the distances, which grow on both sides of the edge alike and so give weight
    // to pixels outside too.
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column)
            if (isOutside(column, row))
                weights[static_cast<size_t>(row) * static_cast<size_t>(width) + static_cast<size_t>(column)] = 0;
    return weights;
}

}  // namespace vexa
