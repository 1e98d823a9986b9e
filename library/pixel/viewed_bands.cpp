#include "pixel/viewed_bands.h"

#include "pixel/cell_places.h"
#include "pixel/resample.h"
#include "pixel/shown_blocks.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/gaussian_blur.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/filled_windows.h"

#include <cmath>
#include <limits>

namespace vexa {
namespace {

constexpr int32_t tile = 256;  // side of the tiles that are read at once, in pixels
// Tiles that need more cells than these are divided. Lower limits would save memory, but neighbouring parts read and unpack
// the blocks between them once more.
constexpr double mostCells = 4e6, mostOfAllBands = 4e8;

// Whether the method blurs the source by a Gaussian before resampling. Files have no such method, so it is done here.
bool blurs(const ResamplingMethod& method, Coord cellsAPixel) {
    return method.hasBlur && std::max(cellsAPixel.x, cellsAPixel.y) >= GaussianBlur().minScale;
}

// The bounding window of places; not-a-number is ignored.
CellWindow windowAround(std::span<const Coord> places) {
    double left = std::numeric_limits<double>::infinity(), top = left, right = -left, bottom = -left;
    for (const Coord& place : places) {
        left = place.x < left ? place.x : left;
        right = place.x > right ? place.x : right;
        top = place.y < top ? place.y : top;
        bottom = place.y > bottom ? place.y : bottom;
    }
    if (!(left <= right && top <= bottom)) return {};
    const auto cell = [](double at) { return static_cast<int64_t>(std::floor(std::clamp(at, -4e9, 4e9))); };
    return {cell(left), cell(top), cell(right) - cell(left) + 1, cell(bottom) - cell(top) + 1};
}

// How far from its place a pixel may be mixed from cells, if it covers so many of them.
int64_t marginOf(Coord spread, Resampling sampling) {
    const double reach = sampling == Resampling::majority ? 0.5 : 2;
    return static_cast<int64_t>(std::ceil(reach * std::max({spread.x, spread.y, 1.0}))) + 2;
}

// The axis is computed once for all blocks. Cell sizes are rarely exact, so deviations of less than a thousandth of a
// cell are rounded away, unless the whole view is that small.
SampleAxis axisIn(double start, double step, int32_t cells) {
    const auto snapped = [](double at) { return std::abs(at - std::round(at)) < 1e-3 ? std::round(at) : at; };
    const double size = step * cells, whole = snapped(size);
    return SampleAxis::makeExact(snapped(start), (whole == 0 ? size : whole) / cells, cells);
}

}  // namespace

ViewedBands::ViewedBands(SourceBands bands, const View& view)
    : bands_(std::move(bands)),
      view_(view),
      method_(resamplingMethod(view.method, ResampleNearest)),
      shape_(bands_.source->shape()),
      way_(shape_->grid, shape_->reference, view.xform, view.reference, view.transformations),
      x_(axisIn((view.grid.left - shape_->grid.left) / shape_->grid.cellWidth,
                view.grid.cellWidth / shape_->grid.cellWidth, view.grid.columns)),
      y_(axisIn((shape_->grid.top - view.grid.top) / shape_->grid.cellHeight,
                view.grid.cellHeight / shape_->grid.cellHeight, view.grid.rows)) {}

// Whether the view reaches beyond the source's turn of longitude, as a view from -180 to 180 of a source from 0 to 360
// does.
bool ViewedBands::reachesOtherTurn() const {
    if (way_.turn() <= 0) return false;
    const double cell = view_.grid.cellWidth / shape_->grid.cellWidth,
                 left = (view_.grid.left - shape_->grid.left) / shape_->grid.cellWidth,
                 right = left + view_.grid.columns * cell;
    const double beyond = std::min(cell / 2, 1.0);  // with less, no pixel centre lies there
    return (left < -beyond && left + way_.turn() < shape_->grid.columns - beyond) ||
           (right > shape_->grid.columns + beyond && right - way_.turn() > beyond);
}

void ViewedBands::read(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling wanted) const {
    if (planes.empty()) return;
    const ResamplingMethod& method = method_.sampling == Resampling::nearest ? resamplingMethod(wanted) : method_;
    const int32_t width = planes[0].width, height = planes[0].height;
    // Fractions are mixed before they are rounded to whole numbers.
    const auto bands =
        std::span(shape_->bands).subspan(static_cast<size_t>(bands_.firstBand + first - 2), planes.size());
    const auto isRounded = [](const Plane& plane, const SourceBand& band) {
        return isInteger(plane.type) && isReal(band.type) && !isInteger(band.type);
    };
    if (isInterpolating(method.sampling) &&
        !std::ranges::equal(planes, bands,
                            [&](const auto& plane, const auto& band) { return !isRounded(plane, band); })) {
        const OwnedPlanes exact(width, height, bands);
        read(first, area, exact, wanted);
        return exact.convertTo(planes);
    }
    const double scaleX = area.columns / width, scaleY = area.rows / height;
    const Coord cells{scaleX * view_.grid.cellWidth / shape_->grid.cellWidth,
                      scaleY * view_.grid.cellHeight / shape_->grid.cellHeight};
    const bool leavesPyramids = view_.ignoresPyramids && std::max(cells.x, cells.y) > 1;
    if (isStraight() && !leavesPyramids && !(blurs(method, cells) && isReal(planes[0].type)))
        return readStraight(first, area, planes, method.sampling);
    for (const Plane& plane : planes) clearPlane(plane);

    const bool isWholeCells =
        scaleX == 1 && scaleY == 1 && area.column == std::floor(area.column) && area.row == std::floor(area.row);
    const GridPart in = view_.parent.value_or(GridPart{view_.grid});
    GridGeometry grid = in.fullGrid;
    CellWindow window{0, 0, width, height};
    const double column = area.column + static_cast<double>(in.column), row = area.row + static_cast<double>(in.row);
    if (isWholeCells) {
        window.column = static_cast<int64_t>(column);
        window.row = static_cast<int64_t>(row);
    } else {  // window and grid are such that all blocks with cells of this size share one grid
        const auto cellAt = [](double at) { return static_cast<int64_t>(std::floor(at + 1e-6)); };
        window.column = cellAt(column / scaleX);
        window.row = cellAt(row / scaleY);
        grid = {grid.left + (column - static_cast<double>(window.column) * scaleX) * grid.cellWidth,
                grid.top - (row - static_cast<double>(window.row) * scaleY) * grid.cellHeight,
                grid.cellWidth * scaleX,
                grid.cellHeight * scaleY,
                width,
                height};
    }
    const Steps steps = stepsFor(scaleX, scaleY, method);
    forEachTile(width, height, tile, tile, [&](int32_t x, int32_t y, int32_t columns, int32_t rows) {
        warp(first, grid, {window.column + x, window.row + y, columns, rows}, steps, planes, x, y);
    });
}

std::optional<std::vector<CellWindow>> ViewedBands::filledWindows() const {
    const auto windows = view_.xform ? std::nullopt : filledWindowsOf(*bands_.source);
    if (!windows) return {};
    constexpr int64_t reach = 4;  // pixels may be mixed from so many cells around them
    std::vector<Box2> areas;      // in columns and rows of the bands
    for (const CellWindow& window : *windows) {
        const auto left = static_cast<double>(window.column), top = static_cast<double>(window.row);
        areas.push_back(
            Box2{left, top, left + static_cast<double>(window.columns), top + static_cast<double>(window.rows)}.grown(
                reach, reach));
    }
    if (!isStraight()) return blocksShowing(way_, view_.grid, areas);
    std::vector<CellWindow> viewWindows;
    const GridGeometry& grid = shape_->grid;
    for (const Box2& area : areas) {
        const CellWindow window =
            view_.grid.window({grid.left + area.xMin * grid.cellWidth, grid.top - area.yMax * grid.cellHeight,
                               grid.left + area.xMax * grid.cellWidth, grid.top - area.yMin * grid.cellHeight});
        viewWindows.push_back(
            {window.column - reach, window.row - reach, window.columns + 2 * reach, window.rows + 2 * reach});
    }
    return viewWindows;
}

void ViewedBands::readStraight(int32_t first, const CellArea& area, std::span<const Plane> planes,
                               Resampling how) const {
    CellArea cells{x_.start + area.column * x_.step, y_.start + area.row * y_.step, area.columns * x_.step,
                   area.rows * y_.step};
    bands_.source->read(bands_.firstBand + first - 1, cells, planes, how);
    // The centres of the last column may lie on the edge of the bands, as in a grid from 0 to 360 degrees over bands
    // whose first cells are centred on 0. They belong to the next turn.
    const int32_t last = planes[0].width - 1, height = planes[0].height;
    const double cell = cells.columns / (last + 1), centre = cells.column + cells.columns - cell / 2;
    const bool isOnEdge = way_.turn() > 0 && std::abs(centre - shape_->grid.columns) < 1e-3;
    if (!isOnEdge || centre < way_.turn() - 1e-3) return;
    cells.column = std::max(centre - way_.turn(), 0.0) - cell / 2;
    cells.columns = cell;
    const OwnedPlanes column(1, height, planes);
    bands_.source->read(bands_.firstBand + first - 1, cells, column, how);
    for (size_t i = 0; i < planes.size(); ++i) copyPart(column[i], 0, 0, planes[i], last, 0, 1, height);
}

// The steps in which the bands are read, the same for the whole raster. Where pixels cover many cells, the bands are
// read at a coarser resolution, from their pyramids if they have some.
ViewedBands::Steps ViewedBands::stepsFor(double scaleX, double scaleY, const ResamplingMethod& method) const {
    std::call_once(measureOnce_, [&] { cells_ = cellsAPixel(way_, view_.grid); });
    const Coord cells{std::max(cells_.x * scaleX, 1e-3), std::max(cells_.y * scaleY, 1e-3)};
    const auto wholeStep = [](double step) { return std::max(1.0, std::floor(step)); };
    if (view_.ignoresPyramids) return {{1, 1}, cells, method};
    const auto levelUpTo = [&](double most) {
        double coarsestLevel = 1;
        for (const double level : shape_->levels)
            if (level <= most * 1.0001) coarsestLevel = std::max(coarsestLevel, std::round(level));
        return coarsestLevel;
    };
    const double least = std::min(cells.x, cells.y);
    Coord step{1, 1};
    if (isInterpolating(method.sampling)) {
        step = {wholeStep(cells.x / 3), wholeStep(cells.y / 3)};
    } else if (method.sampling == Resampling::majority) {
        // All cells are counted, as small classes get lost in a majority of majorities. Without pyramids, all are read anyway.
        constexpr double mostAlong = 256;  // a pixel, so that those of a few pixels fit into memory
        const double level = levelUpTo(std::min(least / 4, shape_->coarsestStored));
        step = {std::max(level, wholeStep(cells.x / mostAlong)), std::max(level, wholeStep(cells.y / mostAlong))};
    } else {  // a single pixel is wanted, unless that would mean reading all of a large file
        const double level = std::max(levelUpTo(least), least > 64 ? wholeStep(least / 32) : 1);
        step = {level, level};
    }
    // A whole number of steps covers the bands, as in pyramids.
    const GridGeometry& grid = shape_->grid;
    const auto divided = [](int32_t cells, double each) {
        const double count = std::ceil(cells / each);
        return SampleAxis::makeExact(0, cells / count, static_cast<int64_t>(count)).step;
    };
    step = {divided(grid.columns, step.x), divided(grid.rows, step.y)};
    // Reading the bands at a coarser resolution smooths them already. The second step smooths them less for that, so
    // that the result isn't softer than with a single step. A cubic kernel doesn't smooth.
    const auto left = [&](double all, double read) {
        // A pyramid level may be slightly coarser than wanted.
        return (read > 1 && method.sampling != Resampling::cubic ? std::sqrt(std::max(all * all - read * read, 0.0))
                                                                 : all) /
               read;
    };
    return {step, {left(cells.x, step.x), left(cells.y, step.y)}, method};
}

void ViewedBands::warp(int32_t first, const GridGeometry& grid, const CellWindow& part, const Steps& steps,
                       std::span<const Plane> planes, int32_t column, int32_t row) const {
    std::vector<Coord> places = cellPlaces(way_, grid, part);
    if (steps.step.x != 1 || steps.step.y != 1)
        for (Coord& place : places) place = {place.x / steps.step.x, place.y / steps.step.y};
    const int64_t columns = std::llround(shape_->grid.columns / steps.step.x),
                  rows = std::llround(shape_->grid.rows / steps.step.y);
    // The bands may even span more than a whole turn.
    const bool goesRound = way_.turn() > 0 && shape_->grid.columns > way_.turn() - 0.5;
    CellWindow touched = windowAround(places);
    // On the opposite meridian, pixels lie far beyond both ends of the bands. All between them would be read for nothing.
    if (!goesRound && touched.columns > columns) {
        const auto margin = static_cast<double>(marginOf(steps.spread, steps.method.sampling)),
                   end = static_cast<double>(columns) + margin;
        for (Coord& place : places)
            if (place.x < -margin || place.x > end) place.x = place.y = std::numeric_limits<double>::quiet_NaN();
        touched = windowAround(places);
    }
    // If pixels lie on both sides of the meridian where the bands begin and end, each side is read by itself.
    if (!goesRound || touched.columns <= columns / 2)
        return resampleAt(first, places, touched, columns, rows, part, steps, planes, column, row);
    for (const bool right : {false, true}) {
        std::vector<Coord> side = places;
        for (Coord& place : side)
            if ((place.x >= static_cast<double>(columns) / 2) != right)
                place.x = place.y = std::numeric_limits<double>::quiet_NaN();
        resampleAt(first, side, windowAround(side), columns, rows, part, steps, planes, column, row);
    }
}

void ViewedBands::resampleAt(int32_t first, std::vector<Coord>& places, const CellWindow& touchedCells, int64_t columns,
                             int64_t rows, const CellWindow& part, const Steps& steps, std::span<const Plane> planes,
                             int32_t column, int32_t row) const {
    if (touchedCells.isEmpty()) return;
    const bool goesRound = std::abs(way_.turn() - shape_->grid.columns) < 0.5;
    const int64_t margin = marginOf(steps.spread, steps.method.sampling);
    CellWindow window{touchedCells.column - margin, touchedCells.row - margin, touchedCells.columns + 2 * margin,
                      touchedCells.rows + 2 * margin};
    window = window.intersection({goesRound ? window.column : 0, 0, goesRound ? window.columns : columns, rows});
    if (window.isEmpty()) return;
    const auto width = static_cast<int32_t>(part.columns), height = static_cast<int32_t>(part.rows);
    const double cellsOfBand = static_cast<double>(window.columns) * static_cast<double>(window.rows);
    const bool isTooLarge =
        cellsOfBand > mostCells || cellsOfBand * static_cast<double>(planes.size()) > mostOfAllBands;
    if (isTooLarge && width * height > 64) {
        // Splits by lines first, so that each part covers few source rows.
        const int32_t half = height > 1 ? (height + 1) / 2 : (width + 1) / 2;
        for (int32_t from = 0; from < (height > 1 ? height : width); from += half) {
            const int32_t x = height > 1 ? 0 : from, y = height > 1 ? from : 0,
                          w = height > 1 ? width : std::min(half, width - from),
                          h = height > 1 ? std::min(half, height - from) : 1;
            std::vector<Coord> some;
            for (int32_t line = y; line < y + h; ++line)
                some.insert(some.end(), places.begin() + line * width + x, places.begin() + line * width + x + w);
            resampleAt(first, some, windowAround(some), columns, rows, {part.column + x, part.row + y, w, h}, steps,
                       planes, column + x, row + y);
        }
        return;
    }
    const OwnedPlanes cells(static_cast<int32_t>(window.columns), static_cast<int32_t>(window.rows), planes);
    readAround(first, window, columns, steps, cells);
    for (Coord& place : places) place.y = -place.y;  // resamplers count rows upwards
    const bool reduces = isInterpolating(steps.method.sampling) && std::max(steps.spread.x, steps.spread.y) > 1.05;
    for (size_t i = 0; i < planes.size(); ++i) {
        SamplePlaces samples(&places[0].x, false, width, height, static_cast<double>(window.column),
                             -static_cast<double>(window.row), 1, 1);
        const Region region{planes[i], column, row};
        if (blurs(steps.method, steps.spread) && isReal(cells[i].type)) {
            const OwnedPlane soft(cells[i].width, cells[i].height, cells[i].type);
            if (GaussianBlur().Apply(cells[i], soft.plane(), steps.spread.x, steps.spread.y, samples)) {
                resample(steps.method, soft.plane(), region, samples);
                continue;
            }
        }
        if (reduces)
            resampleSpread(cells[i], region, samples, steps.spread.x, steps.spread.y,
                           steps.method.sampling == Resampling::cubic);
        else if (steps.method.sampling == Resampling::majority && isReal(cells[i].type))
            resampleCovered(cells[i], region, samples, steps.spread.x, steps.spread.y);
        else resample(steps.method, cells[i], region, samples);
    }
}

// Reads a window of bands that cover the whole turn of longitude: columns before the first or after the last one are
// taken from the other end.
void ViewedBands::readAround(int32_t first, const CellWindow& window, int64_t columns, const Steps& steps,
                             std::span<const Plane> planes) const {
    const Coord step = steps.step;
    // Sources may resample, too: by the nearest cell, they would break lines that are interpolated here.
    const Resampling how = steps.method.sampling;
    const auto read = [&](int64_t from, int64_t count, std::span<const Plane> into) {
        bands_.source->read(bands_.firstBand + first - 1,
                            {static_cast<double>(from) * step.x, static_cast<double>(window.row) * step.y,
                             static_cast<double>(count) * step.x, static_cast<double>(window.rows) * step.y},
                            into, how);
    };
    const int64_t end = window.column + window.columns;
    if (window.column >= 0 && end <= columns) return read(window.column, window.columns, planes);
    for (int64_t nextColumn = window.column; nextColumn < end;) {
        const int64_t there = (nextColumn % columns + columns) % columns,
                      count = std::min(end - nextColumn, columns - there);
        const OwnedPlanes part(static_cast<int32_t>(count), planes[0].height, planes);
        read(there, count, part);
        for (size_t i = 0; i < planes.size(); ++i)
            copyPart(part[i], 0, 0, planes[i], static_cast<int32_t>(nextColumn - window.column), 0, part[i].width,
                     part[i].height);
        nextColumn += count;
    }
}

}  // namespace vexa
