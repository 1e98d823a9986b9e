/*
 * Cuts a piece out of a DEM for building a terrain and turns its heights into ellipsoidal ones.
 * FetchElevationSource shifts the wanted area to the DEM's longitudes, gridAround picks the cells
 * to read, and HeightCorrection prepares the vertical shifts for exactly that grid. Then
 * readHeights fills the posts in parallel strips of rows and corrects each row once its heights
 * are in place. The number of heights found in the area finally decides whether the piece is
 * usable.
 */
#include "elevation/elevation_source.h"

#include "pixel/viewed_bands.h"
#include "platform/com/numbers.h"
#include "platform/core/in_order.h"
#include "platform/core/settings.h"
#include "platform/core/usable_cores.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/value_scale.h"

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

constexpr int32_t mostCells = 4096;  // in a row or column
constexpr int32_t rowsAtOnce = 64;

// Converts heights of the DEM into ellipsoidal heights. The geoid undulation changes slowly, so it is computed on a
// coarse grid and interpolated.
class HeightCorrection {
public:
    HeightCorrection(const GridGeometry& grid, const SpatialReference& reference)
        : factor_(reference.verticalUnitFactor()) {
        // About eight cells lie between two nodes, with at most 64 intervals: 100 columns get 12
        // intervals of 8.33 cells, 4096 columns get 64 intervals of 64 cells, and 7 columns still
        // get one.
        const auto steps = [](int32_t cells) { return std::clamp(cells / 8, 1, 64); };
        columnsOfNodes_ = steps(grid.columns);
        rowsOfNodes_ = steps(grid.rows);
        columnsEach_ = static_cast<double>(grid.columns) / columnsOfNodes_;
        rowsEach_ = static_cast<double>(grid.rows) / rowsOfNodes_;
        std::vector<Coord> places;
        const double pole = reference.isGeographic() ? 90 : INFINITY;  // the grid may reach beyond
        // Nodes lie on both outer edges, so a row has one node more than intervals. `apply` relies
        // on this order, row by row.
        for (int32_t row = 0; row <= rowsOfNodes_; ++row)
            for (int32_t column = 0; column <= columnsOfNodes_; ++column)
                places.push_back({grid.left + column * columnsEach_ * grid.cellWidth,
                                  std::clamp(grid.top - row * rowsEach_ * grid.cellHeight, -pole, pole)});
        // The shifts start at zero, and what the projection leaves there is added to the heights
        // after their conversion to metres.
        shifts_.resize(places.size());
        Projection(reference, SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights))
            .apply(places, shifts_.data());
        // Interpolation would spread a single node without a shift to all cells around it, so the
        // whole grid is refused.
        if (!std::ranges::all_of(shifts_, [](double shift) { return std::isfinite(shift); }))
            fail(E_FAIL, "The heights of the DEM can't be brought above the ellipsoid everywhere.");
    }

    void apply(int32_t row, float* heights, int32_t columns) const {
        // The centre of the row, counted in intervals between rows of nodes.
        const double down = (row + 0.5) / rowsEach_;
        // The limit keeps `upper + 1` within the nodes, even if rounding lifts the last row.
        const auto upper = static_cast<size_t>(std::min(static_cast<int32_t>(down), rowsOfNodes_ - 1));
        const auto shiftAt = [&](size_t column) {
            const size_t width = static_cast<size_t>(columnsOfNodes_) + 1;
            return std::lerp(shifts_[upper * width + column], shifts_[(upper + 1) * width + column],
                             down - static_cast<double>(upper));
        };
        int32_t column = 0;
        for (size_t i = 0; i < static_cast<size_t>(columnsOfNodes_); ++i) {
            // Within an interval the shift is linear. Nodes lie on cell edges, but a column stands
            // for its centre, hence the half: with 20 columns in 2 intervals, column 10 lies 0.5
            // cells past the node at `begin` = 9.5.
            const double left = shiftAt(i), slope = (shiftAt(i + 1) - left) / columnsEach_,
                         begin = static_cast<double>(i) * columnsEach_ - 0.5;
            // The last interval runs to the end of the row, so rounding can't leave a cell
            // uncorrected.
            const int32_t end = i + 1 < static_cast<size_t>(columnsOfNodes_)
                                    ? static_cast<int32_t>(static_cast<double>(i + 1) * columnsEach_)
                                    : columns;
            for (; column < end; ++column)
                heights[column] = static_cast<float>(heights[column] * factor_ + left + slope * (column - begin));
        }
    }

private:
    double factor_;  // metres per unit
    int32_t columnsOfNodes_, rowsOfNodes_;
    double columnsEach_, rowsEach_;
    std::vector<double> shifts_;
};

// A full circle in the units of the reference. Every code but 3857 is taken as degrees, so callers
// must rule out other projections first.
double turnOf(int32_t reference) { return reference == 3857 ? 2 * std::numbers::pi * Ellipsoid().semiMajorAxis : 360; }

// The grid whose cells are read: the DEM's own if they aren't finer than requested, otherwise cells of the requested
// size. Ground lies between their centres, so there is one more cell on each side of the window that needs it. In a DEM
// that covers all longitudes the window may cross the date line.
GridGeometry gridAround(const Box2& window, const GridGeometry& dem, int32_t reference, double cellSize) {
    // The negated comparisons also refuse a width or height of NaN.
    if (window.isEmpty() || !(window.width() > 0) || !(window.height() > 0))
        fail(E_INVALIDARG, "The area of the terrain is empty.");
    // If the DEM's width is a full circle to within half a cell, half its columns are allowed
    // beyond each side. A DEM with 360 columns of one degree may thus be read from column -180 up
    // to 540.
    const double round = dem.columns * dem.cellWidth - turnOf(reference);
    const int32_t beyond = std::abs(round) < dem.cellWidth / 2 ? dem.columns / 2 : 0;
    const CellWindow demCells{-beyond, 0, dem.columns + 2 * beyond, dem.rows}, touchedCells = dem.window(window);
    if (touchedCells.intersection(demCells) != touchedCells)
        fail(E_DEM_EXTENT, "The DEM doesn't reach as far as the terrain.");
    if (cellSize <= std::min(dem.cellWidth, dem.cellHeight)) {
        // Half a cell more brings in the neighbours whose centres enclose the window. At the rim
        // of the DEM there may be none, so the result is clipped.
        const CellWindow cells = dem.window(window.grown(dem.cellWidth / 2, dem.cellHeight / 2)).intersection(demCells);
        const Box2 extent = dem.extentOf(cells);
        // A window with too many cells goes on to the coarser grid below.
        if (cells.columns <= mostCells && cells.rows <= mostCells)
            return {extent.xMin,
                    extent.yMax,
                    dem.cellWidth,
                    dem.cellHeight,
                    static_cast<int32_t>(cells.columns),
                    static_cast<int32_t>(cells.rows)};
    }
    // Raises the size until at most 4096 cells span the window: for a width of 8192 and a
    // requested size of 1, cells become 2 wide. Width and height are treated separately, so cells
    // needn't be square.
    const auto sizeFor = [&](double length) { return std::max(cellSize, length / mostCells); };
    const double width = sizeFor(window.width()), height = sizeFor(window.height());
    return GridGeometry::fitted(window.grown(width, height), width, height, CellRounding::covering);
}

struct Heights {
    int64_t count = 0;  // in the window
    // The range starts out empty, so the first height sets both ends, and adding a part without
    // heights changes nothing. `highest` is derived from `lowest`, which must stay declared before
    // it.
    float lowest = std::numeric_limits<float>::infinity(), highest = -lowest;

    // Leaves `count` alone, since the range describes the whole grid but the count only the
    // window.
    void add(float height) {
        lowest = std::min(lowest, height);
        highest = std::max(highest, height);
    }
    void add(const Heights& others) {
        count += others.count;
        lowest = std::min(lowest, others.lowest);
        highest = std::max(highest, others.highest);
    }
};

// Fills the posts with ellipsoidal heights, on all processors. Returns the heights as they are in the DEM.
Heights readHeights(const ViewedBands& dem, const GridGeometry& grid, const CellWindow& window,
                    const HeightCorrection& correction, TerrainPosts& posts) {
    Heights total;
    // Each part writes its own rows of the posts and its own `partHeights`, so the parts need no
    // lock among themselves.
    const auto readPart = [&](size_t part) {
        const int32_t firstRow = static_cast<int32_t>(part) * rowsAtOnce,
                      rows = std::min(rowsAtOnce, grid.rows - firstRow);
        const OwnedPlane plane(grid.columns, rows, PT_F32);
        dem.read(1, {0, static_cast<double>(firstRow), static_cast<double>(grid.columns), static_cast<double>(rows)},
                 {&plane.plane(), 1});
        const auto view = plane.plane().as<float>();
        view.fillInvalid(std::numeric_limits<float>::quiet_NaN());
        Heights partHeights;
        for (int32_t row = 0; row < rows; ++row) {
            float* const heights = posts.heights(firstRow + row);
            for (int32_t column = 0; column < grid.columns; ++column) {
                const float height = view.row(row)[column];
                const bool isHeight = std::isfinite(height);
                // Infinite values become NaN too, the one mark for a missing height on which the
                // count below relies.
                heights[column] = isHeight ? height : std::numeric_limits<float>::quiet_NaN();
                if (isHeight) partHeights.add(height);
            }
            // Must follow the range, which is taken from the DEM's own heights. A missing height
            // stays NaN here.
            correction.apply(firstRow + row, heights, grid.columns);
            if (firstRow + row >= window.row && firstRow + row < window.row + window.rows)
                partHeights.count += std::count_if(heights + window.column, heights + window.column + window.columns,
                                                   [](float height) { return height == height; });
        }
        return partHeights;
    };
    // The division rounds up, so 130 rows make three parts of 64, 64 and 2 rows. Only the last
    // callback changes `total`.
    inOrder(static_cast<size_t>((grid.rows + rowsAtOnce - 1) / rowsAtOnce), usableCores(), readPart,
            [&](size_t, const Heights& found) { total.add(found); });
    return total;
}

}  // namespace

int32_t DefaultVerticalCoordinateSystemCode() {
    // Looked up on the first call and then kept for the whole process.
    static const int32_t code = setting("SOFTWARE\\VEXA\\Data\\CoordinateSystemsData", "InstallDir") ? 3855 : 5773;
    return code;
}

Box2 inTurnOf(const Box2& extent, int32_t reference, const Box2& area) {
    // The centres decide: for a DEM from 0 to 360 and an area from -20 to -10 they are 195 apart,
    // which rounds to one turn, so the area becomes 340 to 350.
    const double turn = turnOf(reference), shift = turn * std::round((extent.centre().x - area.centre().x) / turn);
    return {area.xMin + shift, area.yMin, area.xMax + shift, area.yMax};
}

ElevationSource FetchElevationSource(const SourceBands& dem, const Box2& area, double& cellSize, double margin) {
    const std::shared_ptr<const SourceShape> shape = dem.source->shape();
    const int32_t code = shape->reference.code();
    if (code != 4326 && code != 3857)
        fail(E_DEM_REFERENCE,
             "The DEM is neither in degrees of WGS 84 nor in Web Mercator, so no terrain can be built of it.");
    const Box2 extent = inTurnOf(shape->grid.extent(), code, area.grown(margin * area.width(), margin * area.height()));
    const GridGeometry grid = gridAround(extent, shape->grid, code, cellSize);
    // Set before the heights are read, so that a caller who catches TooFewHeights knows which size
    // was tried.
    cellSize = (grid.cellWidth + grid.cellHeight) / 2;
    const HeightCorrection correction(grid, shape->reference.verticalCode()
                                                ? shape->reference
                                                : shape->reference.withVertical(DefaultVerticalCoordinateSystemCode()));

    TerrainPosts posts(grid, code == 3857);
    const ViewedBands heightsOfDem({trueValues(dem.source), dem.firstBand, dem.count},
                                   {grid, shape->reference, nullptr, ResampleBilinear});
    // Clipped to the grid, because readHeights uses it to index the rows of the posts.
    const CellWindow window = grid.window(extent).intersection({0, 0, grid.columns, grid.rows});
    const Heights heights = readHeights(heightsOfDem, grid, window, correction, posts);
    // Whole numbers avoid rounding: of 100 cells 75 heights are enough, while 74 give 296 < 300
    // and throw.
    if (heights.count * 4 < window.columns * window.rows * 3)
        throw TooFewHeights("The DEM has too few heights between " + numberText(extent.xMin) + ", " +
                            numberText(extent.yMin) + " and " + numberText(extent.xMax) + ", " +
                            numberText(extent.yMax) + ".");
    // The exact comparison of cell sizes works because gridAround copies them unchanged when it
    // uses the DEM's own cells.
    return {std::move(posts),
            {heights.lowest, heights.highest},
            grid.cellWidth == shape->grid.cellWidth && grid.cellHeight == shape->grid.cellHeight,
            {},
            extent};
}

}  // namespace vexa
