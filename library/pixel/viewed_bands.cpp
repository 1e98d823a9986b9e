#include "pixel/viewed_bands.h"

#include "pixel/cell_places.h"
#include "pixel/resample.h"
#include "platform/raster_core/gaussian_blur.h"
#include "platform/raster_core/owned_plane.h"

#include <cmath>
#include <limits>

namespace vexa {
namespace {

constexpr int32_t tile = 256;      // pixels a side that are read together
constexpr double mostCells = 4e6;  // of the bands, for a tile; else it is divided

Resampling methodOfSources(rstResamplingTypes method) {
    switch (method) {
        case ResampleBilinear:
        case ResampleBilinearPlus:
        case ResampleBilinearGaussBlur:
        case ResampleBilinearGaussBlurPlus: return Resampling::bilinear;
        case ResampleCubic: return Resampling::cubic;
        case ResampleMajority: return Resampling::majority;
        default: return Resampling::nearest;
    }
}

bool mixes(rstResamplingTypes method) {
    return method >= ResampleBilinear && method <= ResampleBilinearGaussBlurPlus && method != ResampleMajority;
}

// Softens by a bell what a pixel takes in. Files have no such method, so that is done here.
bool blurs(rstResamplingTypes method, Coord cellsAPixel) {
    return (method == ResampleBilinearGaussBlur || method == ResampleBilinearGaussBlurPlus) &&
           std::max(cellsAPixel.x, cellsAPixel.y) >= GaussianBlur().minScale;
}

// The cells around places; those that are no number count for nothing.
CellWindow around(std::span<const Coord> places) {
    double left = std::numeric_limits<double>::infinity(), top = left, right = -left, bottom = -left;
    for (const Coord& place : places) {
        left = place.x < left ? place.x : left, right = place.x > right ? place.x : right;
        top = place.y < top ? place.y : top, bottom = place.y > bottom ? place.y : bottom;
    }
    if (!(left <= right && top <= bottom)) return {};
    const auto cell = [](double at) { return static_cast<int64_t>(std::floor(std::clamp(at, -4e9, 4e9))); };
    return {cell(left), cell(top), cell(right) - cell(left) + 1, cell(bottom) - cell(top) + 1};
}

// Counted once for all blocks. Sums of cell sizes are rarely exact; a thousandth of a cell is none, unless no more is seen.
SampleAxis axisIn(double start, double step, int32_t cells) {
    const auto snapped = [](double at) { return std::abs(at - std::round(at)) < 1e-3 ? std::round(at) : at; };
    const double size = step * cells, whole = snapped(size);
    return SampleAxis::exact(snapped(start), (whole == 0 ? size : whole) / cells, cells);
}

}  // namespace

ViewedBands::ViewedBands(SourceBands bands, const View& view)
    : bands_(std::move(bands)),
      view_(view),
      shape_(bands_.source->shape()),
      way_(shape_->grid, shape_->reference, view.xform, view.reference, view.transformations),
      x_(axisIn((view.grid.left - shape_->grid.left) / shape_->grid.cellWidth,
                view.grid.cellWidth / shape_->grid.cellWidth, view.grid.columns)),
      y_(axisIn((shape_->grid.top - view.grid.top) / shape_->grid.cellHeight,
                view.grid.cellHeight / shape_->grid.cellHeight, view.grid.rows)) {}

// Degrees from 0 to 360 are seen from -180 to 180, say.
bool ViewedBands::seesOtherTurn() const {
    if (way_.turn() <= 0) return false;
    const double cell = view_.grid.cellWidth / shape_->grid.cellWidth,
                 left = (view_.grid.left - shape_->grid.left) / shape_->grid.cellWidth,
                 right = left + view_.grid.columns * cell;
    const double beyond = std::min(cell / 2, 1.0);  // less shows no pixel whose centre lies there
    return (left < -beyond && left + way_.turn() < shape_->grid.columns - beyond) ||
           (right > shape_->grid.columns + beyond && right - way_.turn() > beyond);
}

void ViewedBands::read(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling wanted) const {
    if (planes.empty()) return;
    const auto method =
        view_.method == ResampleNearest ? static_cast<rstResamplingTypes>(wanted) : view_.method;  // their codes agree
    const int32_t width = planes[0].width, height = planes[0].height;
    const double scaleX = area.columns / width, scaleY = area.rows / height;
    const Coord cells{scaleX * view_.grid.cellWidth / shape_->grid.cellWidth,
                      scaleY * view_.grid.cellHeight / shape_->grid.cellHeight};
    const bool leavesPyramids = view_.ignoresPyramids && std::max(cells.x, cells.y) > 1;
    if (isStraight() && !leavesPyramids && !(blurs(method, cells) && isReal(planes[0].type)))
        return readStraight(first, area, planes, methodOfSources(method));
    for (const Plane& plane : planes) clearPlane(plane);

    const bool whole =
        scaleX == 1 && scaleY == 1 && area.column == std::floor(area.column) && area.row == std::floor(area.row);
    const GridPart in = view_.in.value_or(GridPart{view_.grid});
    GridGeometry grid = in.whole;
    CellWindow window{0, 0, width, height};
    const double column = area.column + static_cast<double>(in.column), row = area.row + static_cast<double>(in.row);
    if (whole) {
        window.column = static_cast<int64_t>(column), window.row = static_cast<int64_t>(row);
    } else {  // of a grid that is the same for all blocks of these cells
        const auto cellAt = [](double at) { return static_cast<int64_t>(std::floor(at + 1e-6)); };
        window.column = cellAt(column / scaleX), window.row = cellAt(row / scaleY);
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

void ViewedBands::readStraight(int32_t first, const CellArea& area, std::span<const Plane> planes,
                               Resampling how) const {
    bands_.source->read(
        bands_.first + first - 1,
        {x_.start + area.column * x_.step, y_.start + area.row * y_.step, area.columns * x_.step, area.rows * y_.step},
        planes, how);
}

// One step for the whole raster. Where pixels take in many cells, the bands are read coarser, from their pyramids if they
// have some.
ViewedBands::Steps ViewedBands::stepsFor(double scaleX, double scaleY, rstResamplingTypes method) const {
    std::call_once(measured_, [&] { cells_ = cellsAPixel(way_, view_.grid); });
    const Coord cells{std::max(cells_.x * scaleX, 1e-3), std::max(cells_.y * scaleY, 1e-3)};
    const auto whole = [](double step) { return std::max(1.0, std::floor(step)); };
    if (view_.ignoresPyramids) return {{1, 1}, cells, method};
    Coord step{1, 1};
    if (mixes(method)) {
        step = {whole(cells.x / 3), whole(cells.y / 3)};
    } else if (method == ResampleMajority) {
        step = {whole(cells.x / 4), whole(cells.y / 4)};
    } else {  // the pixel itself is wanted, unless that takes all of a great file
        const double least = std::min(cells.x, cells.y);
        double level = least > 64 ? whole(least / 32) : 1;
        for (const double pyramid : shape_->levels)
            if (pyramid <= least * 1.0001) level = std::max(level, std::round(pyramid));
        step = {level, level};
    }
    // A whole number of them covers the bands, as pyramids do.
    const GridGeometry& grid = shape_->grid;
    const auto divided = [](int32_t cells, double each) {
        const double count = std::ceil(cells / each);
        return SampleAxis::exact(0, cells / count, static_cast<int64_t>(count)).step;
    };
    step = {divided(grid.columns, step.x), divided(grid.rows, step.y)};
    // What is mixed twice must not become softer than what is mixed once. A cubic kernel doesn't soften.
    const auto left = [&](double all, double read) {
        // A level may be coarser by a trace than what is wanted.
        return (read > 1 && method != ResampleCubic ? std::sqrt(std::max(all * all - read * read, 0.0)) : all) / read;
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
    const bool goesRound = way_.turn() > 0 && shape_->grid.columns > way_.turn() - 0.5;  // and may go on from there
    const CellWindow touched = around(places);
    // What lies on both sides of the place where the bands begin and end is read from each side by itself.
    if (!goesRound || touched.columns <= columns / 2)
        return resampleAt(first, places, touched, columns, rows, part, steps, planes, column, row);
    for (const bool right : {false, true}) {
        std::vector<Coord> side = places;
        for (Coord& place : side)
            if ((place.x >= static_cast<double>(columns) / 2) != right)
                place.x = place.y = std::numeric_limits<double>::quiet_NaN();
        resampleAt(first, side, around(side), columns, rows, part, steps, planes, column, row);
    }
}

void ViewedBands::resampleAt(int32_t first, std::vector<Coord>& places, const CellWindow& touched, int64_t columns,
                             int64_t rows, const CellWindow& part, const Steps& steps, std::span<const Plane> planes,
                             int32_t column, int32_t row) const {
    if (touched.isEmpty()) return;
    const bool goesRound = std::abs(way_.turn() - shape_->grid.columns) < 0.5;
    const auto margin = static_cast<int64_t>(std::ceil(2 * std::max({steps.spread.x, steps.spread.y, 1.0}))) + 2;
    CellWindow window{touched.column - margin, touched.row - margin, touched.columns + 2 * margin,
                      touched.rows + 2 * margin};
    window = window.common({goesRound ? window.column : 0, 0, goesRound ? window.columns : columns, rows});
    if (window.isEmpty()) return;
    const auto width = static_cast<int32_t>(part.columns), height = static_cast<int32_t>(part.rows);
    if (static_cast<double>(window.columns) * static_cast<double>(window.rows) > mostCells && width * height > 64) {
        // Line after line, so that each has few of the source's.
        const int32_t half = height > 1 ? (height + 1) / 2 : (width + 1) / 2;
        for (int32_t from = 0; from < (height > 1 ? height : width); from += half) {
            const int32_t x = height > 1 ? 0 : from, y = height > 1 ? from : 0,
                          w = height > 1 ? width : std::min(half, width - from),
                          h = height > 1 ? std::min(half, height - from) : 1;
            std::vector<Coord> some;
            for (int32_t line = y; line < y + h; ++line)
                some.insert(some.end(), places.begin() + line * width + x, places.begin() + line * width + x + w);
            resampleAt(first, some, around(some), columns, rows, {part.column + x, part.row + y, w, h}, steps, planes,
                       column + x, row + y);
        }
        return;
    }
    std::vector<OwnedPlane> own;
    std::vector<Plane> cells;
    for (const Plane& plane : planes)
        cells.push_back(
            own.emplace_back(static_cast<int32_t>(window.columns), static_cast<int32_t>(window.rows), plane.type)
                .plane());
    readAround(first, window, columns, steps, cells);
    for (Coord& place : places) place.y = -place.y;  // resamplers count from below
    const bool reduces = mixes(steps.method) && std::max(steps.spread.x, steps.spread.y) > 1.05;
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
            resampleSpread(cells[i], region, samples, steps.spread.x, steps.spread.y, steps.method == ResampleCubic);
        else resample(steps.method, cells[i], region, samples);
    }
}

// Columns before the first and behind the last are those of the other end, for bands that go all the way round.
void ViewedBands::readAround(int32_t first, const CellWindow& window, int64_t columns, const Steps& steps,
                             std::span<const Plane> planes) const {
    const Coord step = steps.step;
    const Resampling how = step.x > 1 || step.y > 1 ? methodOfSources(steps.method) : Resampling::nearest;
    const auto read = [&](int64_t from, int64_t count, std::span<const Plane> into) {
        bands_.source->read(bands_.first + first - 1,
                            {static_cast<double>(from) * step.x, static_cast<double>(window.row) * step.y,
                             static_cast<double>(count) * step.x, static_cast<double>(window.rows) * step.y},
                            into, how);
    };
    const int64_t end = window.column + window.columns;
    if (window.column >= 0 && end <= columns) return read(window.column, window.columns, planes);
    for (int64_t from = window.column; from < end;) {
        const int64_t there = (from % columns + columns) % columns, count = std::min(end - from, columns - there);
        std::vector<OwnedPlane> own;
        std::vector<Plane> part;
        for (const Plane& plane : planes)
            part.push_back(own.emplace_back(static_cast<int32_t>(count), plane.height, plane.type).plane());
        read(there, count, part);
        for (size_t i = 0; i < planes.size(); ++i)
            copyPart(part[i], 0, 0, planes[i], static_cast<int32_t>(from - window.column), 0, part[i].width,
                     part[i].height);
        from += count;
    }
}

}  // namespace vexa
