/*
 * Brings marked places into another grid, or keeps them in their own grid with a selection or
 * other values. PlacesInCells works tile by tile: for each tile, mark() reads the surrounding
 * places in parts and offers them to one Mark per cell, first the place that covers the cell's
 * centre, then the places whose centres lie in the cell. A Mark keeps the best offer in whatever
 * order they come, so parts can be read one after the other. ChosenPlaces first finds out which
 * places count and then reads the values in the target's own type. In both classes, cells without
 * a place have no data.
 */
#include "operation/framework/places_in_cells.h"

#include "pixel/cell_places.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

namespace vexa {
namespace {

// A Mark has four fields of 8 bytes, so the marks of a full tile take 256 * 256 * 32 bytes = 2
// MiB.
constexpr int32_t tile = 256;      // side of the tiles in which results are computed
// A full part holds 2048 * 2048 doubles, which are 32 MiB, plus its mask.
constexpr int32_t maxSide = 2048;  // largest side of the parts in which places are read

// The rounding is asymmetric: a place on the edge between two cells belongs to the first one, and a cell centre on the
// edge between two places belongs to the second one. So if both grids have equal cells, but are half a cell apart, each
// place marks exactly one cell.
constexpr double onEdge = 1e-6;
// A place centre at 3.2 lies in cell 3, but one at exactly 3.0 still belongs to cell 2.
int64_t cellWith(double place) { return static_cast<int64_t>(std::ceil(place - onEdge)) - 1; }
// A cell centre at 3.0 belongs to place 3, and so does one at 2.9999995, which counts as on the
// edge.
int64_t placeBelow(double middle) { return static_cast<int64_t>(std::floor(middle + onEdge)); }

// The places that contain the centres of the result cells and those in a margin around them, in parts that are read one by
// one. `turn` is the number of columns in a whole turn of longitude, or 0: after it, the places begin again.
std::vector<CellWindow> partsAround(std::span<const Coord> middles, Coord margin, const GridGeometry& grid,
                                    double turn) {
    double left = std::numeric_limits<double>::infinity(), top = left, right = -left, bottom = -left, first = NAN;
    for (const Coord& at : middles) {
        if (!std::isfinite(at.x + at.y)) continue;
        if (std::isnan(first)) first = at.x;
        // Brings x within half a turn of the first middle, so that a window across the seam gives
        // one short range. With a turn of 360 and a first x of 359, an x of 2 becomes 362.
        const double x = turn > 0 ? first + std::remainder(at.x - first, turn) : at.x;
        left = std::min(left, x);
        right = std::max(right, x);
        top = std::min(top, at.y);
        bottom = std::max(bottom, at.y);
    }
    const auto span = [](double from, double to, double margin, int32_t all) {
        // Clamps while the number is still a double, because a far-off position might not fit into
        // an integer.
        const auto inside = [&](double at) { return static_cast<int64_t>(std::clamp(at, 0.0, double(all))); };
        return std::pair(inside(std::floor(from - margin)), inside(std::ceil(to + margin)));
    };
    std::vector<CellWindow> parts;
    // Without any finite middle, left is still infinite and right minus infinite, so there is
    // nothing to read.
    if (!(left <= right)) return parts;
    const auto [row, endRow] = span(top, bottom, margin.y, grid.rows);
    // The range may reach over either end of the grid. With 360 columns and a turn of 360, the
    // range 355 to 365 gives columns 355 to 359 unshifted and columns 0 to 4 when shifted by -360;
    // the shift by +360 is clamped to nothing.
    for (const double shift : turn > 0 ? std::vector{0.0, -turn, turn} : std::vector{0.0}) {
        const auto [column, endColumn] = span(left + shift, right + shift, margin.x, grid.columns);
        for (int64_t y = row; y < endRow; y += maxSide)
            for (int64_t x = column; x < endColumn; x += maxSide)
                parts.push_back(
                    {x, y, std::min<int64_t>(maxSide, endColumn - x), std::min<int64_t>(maxSide, endRow - y)});
    }
    return parts;
}

std::shared_ptr<const SourceShape> oneBand(const GridGeometry& grid, const SpatialReference& reference,
                                           const SourceBand& band) {
    SourceShape shape;
    shape.grid = grid;
    shape.reference = reference;
    shape.bands = {band};
    return std::make_shared<const SourceShape>(std::move(shape));
}
// Bands count from 1. A number outside the source's bands makes at() throw.
const SourceBand& bandOf(const PixelSource& source, int32_t band) {
    return source.shape()->bands.at(static_cast<size_t>(band - 1));
}

}  // namespace

// The best place found for a cell so far.
struct PlacesInCells::Mark {
    // Both lie above any real distance, so a place that merely covers the cell's centre wins over
    // nothing, but loses to every place whose centre is in the cell.
    static constexpr int64_t nothing = std::numeric_limits<int64_t>::max(), covered = nothing - 1;
    // Squared distance to the cell's centre in millionths of a cell, so that rounding errors don't decide.
    int64_t squaredDistance = nothing;
    int64_t row = 0, column = 0;
    double value = 0;

    // Compares distance, then row, then column. Of two places at distance 250000 in row 3, the one
    // in column 7 beats the one in column 9, whichever is offered first. Offering the same place
    // twice changes nothing.
    void offer(const Mark& other) {
        if (std::tie(other.squaredDistance, other.row, other.column) < std::tie(squaredDistance, row, column))
            *this = other;
    }
};

// Members are initialized in the order of their declaration: shape_ needs places_ and band_, and
// placesACell_ needs toPlaces_, so that order must be kept. The parameter `places` is empty after
// the move; use places_ instead.
PlacesInCells::PlacesInCells(std::shared_ptr<const PixelSource> places, int32_t band, const GridGeometry& cells,
                             const SpatialReference& reference)
    : places_(std::move(places)),
      band_(band),
      grid_(places_->shape()->grid),
      shape_(oneBand(cells, reference, bandOf(*places_, band))),
      toPlaces_(grid_, places_->shape()->reference, nullptr, reference),
      toCells_(cells, reference, nullptr, places_->shape()->reference),
      placesACell_(cellsAPixel(toPlaces_, cells)) {}

// `marks` has one element per cell of the window, row by row, in the same order as `middles`. Two
// searches are needed: from cells to places for places larger than the cells, and from places to
// cells for small ones that may contain no cell centre.
void PlacesInCells::mark(const CellWindow& window, std::span<Mark> marks) const {
    const GridGeometry& cells = shape_->grid;
    std::vector<Coord> middles = cellPlaces(toPlaces_, cells, window);
    for (Coord& middle : middles)
        middle.x = toPlaces_.inTurn(middle.x + onEdge) - onEdge;  // rounded up to the next turn
    // Measures vertical distances in cell widths too. If cells are twice as high as wide, a
    // quarter of a row counts as 0.5.
    const double ratio = cells.cellHeight / cells.cellWidth, turn = toCells_.turn();
    for (const CellWindow& part :
         partsAround(middles, {placesACell_.x + 2, placesACell_.y + 2}, grid_, toPlaces_.turn())) {
        const OwnedPlane owned(static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows), PT_F64);
        places_->read(band_, asArea(part), owned.plane());
        const PlaneView<double> sourcePlaces = owned.plane().as<double>();
        // NaN counts as no place, even where the mask says that the cell is valid.
        for (size_t i = sourcePlaces.mask.nextValid(0); i < sourcePlaces.size(); i = sourcePlaces.mask.nextValid(i + 1))
            if (std::isnan(sourcePlaces.pixels[i])) sourcePlaces.mask.clear(i);
        // Skips projecting the centres of a part that has no places.
        if (!sourcePlaces.mask.anyValid()) continue;
        for (size_t i = 0; i < marks.size(); ++i) {
            const int64_t column = placeBelow(middles[i].x) - part.column, row = placeBelow(middles[i].y) - part.row;
            if (column < 0 || row < 0 || column >= part.columns || row >= part.rows) continue;
            const auto from = static_cast<size_t>(row * part.columns + column);
            if (sourcePlaces.mask.isValid(from))
                marks[i].offer({Mark::covered, row, column, sourcePlaces.pixels[from]});
        }
        const std::vector<Coord> at = cellPlaces(toCells_, grid_, part);
        for (size_t i = 0; i < at.size(); ++i) {
            if (!sourcePlaces.mask.isValid(i)) continue;
            // The index runs row by row through the part: with 2048 columns, i = 5000 is row 2,
            // column 904 of the part.
            const int64_t row = part.row + static_cast<int64_t>(i) / part.columns,
                          column = part.column + static_cast<int64_t>(i) % part.columns;
            Coord place = at[i];
            // Projected positions are interpolated. Near the edge of a cell, the exact position is computed.
            const auto isNear = [](double x) { return std::abs(x - std::round(x)) < 0.06; };
            // Elsewhere, an interpolation error of less than 0.06 cells can't move the place into
            // another cell.
            if (!toCells_.isStraight() && (isNear(place.x) || isNear(place.y))) {
                place = grid_.centreOf(column, row);
                toCells_.toCells({&place, 1});
            }
            // Drops places that have no position in the target grid, before their coordinates
            // become integers.
            if (!std::isfinite(place.x + place.y)) continue;
            const int64_t y = cellWith(place.y);
            if (y < window.row || y >= window.row + window.rows) continue;
            // Cells that span more than a whole turn have the place twice.
            if (turn > 0) place.x -= turn * (std::ceil((place.x - onEdge - double(window.column)) / turn) - 1);
            // By now, place.x is the first repetition in or after the window's first column. With
            // a turn of 360 and a window from column 100, 830.5 has become 110.5; if the window
            // has 400 columns, the loop marks columns 110 and 470.
            for (int64_t x = cellWith(place.x); x >= window.column && x < window.column + window.columns;
                 x = cellWith(place.x += turn)) {
                const double aside = place.x - static_cast<double>(x) - 0.5,
                             below = (place.y - static_cast<double>(y) - 0.5) * ratio;
                marks[static_cast<size_t>((y - window.row) * window.columns + x - window.column)].offer(
                    {std::llround((aside * aside + below * below) * 1e6), row, column, sourcePlaces.pixels[i]});
                // Without a turn, the step is 0 and the loop would stay at the same cell forever.
                if (!(turn > 0)) break;
            }
        }
    }
}

// The source has a single band, so the band number isn't needed. The tile's x and y count from the
// corner of the plane, whereas mark() expects cells of the whole grid.
void PlacesInCells::readCells(int32_t, const CellWindow& window, std::span<const Plane> planes) const {
    const Plane& target = planes[0];
    clearPlane(target);
    forEachTile(target.width, target.height, tile, tile, [&](int32_t x, int32_t y, int32_t columns, int32_t rows) {
        std::vector<Mark> marks(static_cast<size_t>(columns) * static_cast<size_t>(rows));
        mark({window.column + x, window.row + y, columns, rows}, marks);
        visitPlane(target, [&](const auto& view) {
            for (int32_t row = 0; row < rows; ++row)
                for (int32_t column = 0; column < columns; ++column) {
                    const Mark& found = marks[static_cast<size_t>(row) * static_cast<size_t>(columns) + size_t(column)];
                    // The plane was cleared at the start, so this cell remains without data.
                    if (found.squaredDistance == Mark::nothing) continue;
                    view.at(x + column, y + row) =
                        static_cast<std::remove_cvref_t<decltype(*view.pixels)>>(found.value);
                    view.mask.set(view.index(x + column, y + row));
                }
        });
    });
}

// shape_ is built from places_ and values_, so it must be declared after them. The grid is that of
// the places, but the band is that of the values if there are any.
ChosenPlaces::ChosenPlaces(std::shared_ptr<const PixelSource> places, int32_t band,
                           std::function<void(const Plane&)> keepChosen, std::shared_ptr<const PixelSource> values,
                           int32_t valuesBand)
    : places_(std::move(places)),
      values_(std::move(values)),
      band_(band),
      valuesBand_(valuesBand),
      keepChosen_(std::move(keepChosen)),
      shape_(oneBand(places_->shape()->grid, places_->shape()->reference,
                     values_ ? bandOf(*values_, valuesBand) : bandOf(*places_, band))) {}

// If places are valid, valid, missing and the values are 5, missing, 7, the result is 5, 0,
// missing. If no place remains after keepChosen_, the second read is saved.
void ChosenPlaces::readCells(int32_t, const CellWindow& window, std::span<const Plane> planes) const {
    const Plane& target = planes[0];
    const CellArea area = asArea(window);
    const OwnedPlane owned(target.width, target.height, PT_F64);
    const PlaneView<double> places = owned.plane().as<double>();
    places_->read(band_, area, owned.plane());
    if (keepChosen_) keepChosen_(owned.plane());
    if (!places.mask.anyValid()) return clearPlane(target);
    (values_ ? values_ : places_)->read(values_ ? valuesBand_ : band_, area, target);
    if (values_)
        visitPlane(target, [&](const auto& values) {
            for (size_t i = places.mask.nextValid(0); i < places.size(); i = places.mask.nextValid(i + 1)) {
                // The comparison with itself fails only for NaN, which is replaced by 0 like a
                // missing value.
                if (values.mask.isValid(i) && values.pixels[i] == values.pixels[i]) continue;
                values.pixels[i] = {};
                values.mask.set(i);
            }
        });
    // Removes what the second read brought in for cells that have no place or whose place wasn't
    // chosen.
    target.mask.keepCommon(places.mask);
}

}  // namespace vexa
