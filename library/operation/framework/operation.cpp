/*
 * Carries a raster operation from its inputs to finished output files. Inputs that don't fit the
 * result grid are first wrapped in sources that deliver them there (choosePlaces, defineFrom).
 * Then grid() divides the area into blocks, and prepare() opens the writers and resets the state
 * of the run. The blocks call readCells() and write(), which may run side by side, before finish()
 * merges the statistics and completes the files. All steps rely on `shape_`, the grid and
 * reference of the results; reading and writing also need `blocks_`, which prepare() sets. After a
 * failure, abandon() drops what was made.
 */
#include "operation/framework/operation.h"

#include "operation/framework/places_in_cells.h"
#include "pixel/cell_places.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/written_file.h"
#include "raster/raster_view.h"
#include "raster/value_table.h"
#include "statistics/accumulate.h"
#include "statistics/band_histogram.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

constexpr int32_t tile = 256;  // extents are enlarged to whole tiles

bool isInRows(const OperationInput& input) {
    // Once readThrough has replaced the source, it differs from the file, and the layout of the
    // file no longer counts.
    const auto& file = input.file;
    return file && file == input.source && file->info()->bands.at(0).blockWidth >= file->info()->columns;
}

// Snaps a position to a cell edge if it is within a millionth of a cell.
double onEdge(double cells) { return std::abs(cells - std::round(cells)) < 1e-6 ? std::round(cells) : cells; }

bool isElsewhere(const SourceShape& one, const SourceShape& other) {
    return one.reference.isKnown() && other.reference.isKnown() &&
           !one.reference.sameAs(other.reference, SpatialReference::exceptHeights);
}
// Whether each cell of the first grid lies within one cell of the second. Deviations up to a thousandth of a cell are
// ignored, as files may round coordinates.
bool liesInCells(const GridGeometry& grid, const GridGeometry& cells) {
    const auto isWhole = [](Coord at) {
        return std::abs(at.x - std::round(at.x)) < 1e-3 && std::abs(at.y - std::round(at.y)) < 1e-3;
    };
    const Box2 extent = grid.extent();
    const Coord first = cells.cellsAt({extent.xMin, extent.yMax}), last = cells.cellsAt({extent.xMax, extent.yMin});
    // Whole corners alone would also admit smaller cells: 100 columns of 5 m span 50 cells of 10
    // m. Comparing the span with the number of columns and rows admits only cells of equal size.
    return isWhole(first) && isWhole(last) && std::llround(last.x - first.x) == grid.columns &&
           std::llround(last.y - first.y) == grid.rows;
}
// Whether results reach a part of an input only by another turn of longitude, as those from -180 to 180 degrees do with an
// input from 0 to 360.
bool isInOtherTurn(const SourceShape& input, const SourceShape& results) {
    if (!results.reference.isGeographic()) return false;
    const double turn = 360 / results.reference.degreesPerUnit(), hair = input.grid.cellWidth / 1000;
    // With results from -180 to 180 and an input from 0 to 360, -180 lies left of the input, but
    // -180 + 360 = 180 lies inside it, so the answer is true. The hair, a thousandth of a cell,
    // keeps rounded edges from counting.
    const Box2 own = input.grid.extent().grown(hair, 0), wanted = results.grid.extent();
    return (wanted.xMin < own.xMin && wanted.xMin + turn + 2 * hair < own.xMax) ||
           (wanted.xMax > own.xMax && wanted.xMax - turn - 2 * hair > own.xMin);
}
bool hasCellsOf(const SourceShape& one, const SourceShape& other) {
    return !isElsewhere(one, other) && one.grid == other.grid;
}
// Whether the cells of a raster are larger than those of the results, or as large if `orAsLarge` is set.
bool coversCells(const SourceShape& places, const SourceShape& results, bool orAsLarge) {
    const MapWay way(places.grid, places.reference, nullptr, results.reference);
    const Coord placesACell = cellsAPixel(way, results.grid);
    // The larger count decides, so places must be larger in both directions: 30 m places on 10 m
    // results give 1/3. The millionth absorbs rounding at equal sizes.
    return std::max(placesACell.x, placesACell.y) < (orAsLarge ? 1 + 1e-6 : 1 - 1e-6);
}

// Resamples all bands of an input to another grid.
std::shared_ptr<const PixelSource> inCells(const OperationInput& input, const SourceShape& cells,
                                           rstResamplingTypes method) {
    std::vector<BandOfRaster> bands;
    for (int32_t i = 1; i <= static_cast<int32_t>(input.shape->bands.size()); ++i) {
        // Every band is kept under its number, so the input's band number stays valid for the new
        // source.
        const SourceBands one{input.source, i, 1};
        bands.push_back({one, {}, nullptr});
    }
    const View view{cells.grid, cells.reference, nullptr, method};
    return std::make_shared<RasterView>(view, std::move(bands),
                                        method == ResampleBilinear ? PT_F64 : input.info().type);
}

}  // namespace

void Operation::choosePlaces(const OperationInput& places, std::function<void(const Plane&)> keepChosen,
                             const OperationInput* values, const OperationInput* results) {
    // Gives `keepChosen` away on the first call; a second call passes an empty function, so only
    // one source reports the chosen places.
    const auto choose = [&](std::shared_ptr<const PixelSource> there, int32_t band) {
        readThrough(places, std::make_shared<ChosenPlaces>(places.source, places.band,
                                                           std::exchange(keepChosen, nullptr), std::move(there), band));
    };
    if (keepChosen && !values) choose(nullptr, 1);
    if (!values) return;
    // A place that covers several result cells gets the value of each of them. If several places lie in one cell, each
    // gets the value at its own position. Places as large as the cells may be shifted by half a cell; they get the
    // value of the cell that they mark.
    const SourceShape& cells = *(results ? results : values)->shape;
    const bool marksValues = hasCellsOf(*values->shape, cells) && !hasCellsOf(*places.shape, cells);
    if (coversCells(*places.shape, cells, marksValues)) {
        // The selection is made on the original places, before they are brought to the result
        // cells. `places` must be the entry in `inputs_`, since the following lines use the source
        // and shape that readThrough puts there.
        if (keepChosen) choose(nullptr, 1);
        readThrough(places, std::make_shared<PlacesInCells>(places.source, places.band, cells.grid, cells.reference));
    }
    const bool isThere = hasCellsOf(*values->shape, *places.shape);
    // Nearest keeps the values unmixed. They are brought to the grid of the places, which may have
    // changed just above.
    choose(isThere ? values->source : inCells(*values, *places.shape, ResampleNearest), values->band);
}

void Operation::defineFrom(const OperationInput& input) {
    shape_ = *input.shape;
    shape_.bands = {input.info()};
    for (const auto& [name, other] : inputs_) {
        if (&other == &input) continue;
        const bool elsewhere = isElsewhere(*other.shape, shape_) || isInOtherTurn(*other.shape, shape_);
        const bool isPicked = other.kind == InputKind::numbers || other.kind == InputKind::amounts;
        // Numbers and amounts may keep another cell size, since readCells converts positions
        // between grids with the same reference. Other kinds must match the result cells, apart
        // from small deviations.
        if (!elsewhere && (isPicked || liesInCells(other.shape->grid, shape_.grid))) continue;
        // Nearest resampling could miss places smaller than a result cell, hence the separate
        // source.
        if (other.kind == InputKind::places) {
            readThrough(other,
                        std::make_shared<PlacesInCells>(other.source, other.band, shape_.grid, shape_.reference));
            continue;
        }
        const bool isMixed = other.kind == InputKind::surface;
        // readThrough sets the band to 1, and `other` is the entry that it changes, but the
        // resampled source has all bands. The number is therefore saved and put back.
        const int32_t band = other.band;
        readThrough(other, inCells(other, shape_, isMixed ? ResampleBilinear : ResampleNearest));
        inputs_.at(name).band = band;
    }
}

void Operation::readThrough(const OperationInput& input, std::shared_ptr<const PixelSource> source) {
    OperationInput& changed = inputs_.at(input.name);
    changed.source = std::move(source);
    changed.shape = changed.source->shape();
    changed.band = 1;
}

BlockGrid Operation::grid(const Box2* extent) const {
    const GridGeometry& cells = shape_.grid;
    const Box area = touchedPart(cells, extent, tile, tile);
    const int64_t size = std::max(1, blockSize);
    // Many files store complete rows. Narrow blocks side by side would each read and decompress them all.
    const bool inRows = std::ranges::any_of(inputs_, [](const auto& input) { return isInRows(input.second); });
    // The number of cells stays near size * size: with a size of 512, an area of 5000 columns
    // gives blocks of 5000 by 52, and one of 20000 columns gives 8192 by 32.
    const int64_t width = inRows ? std::clamp<int64_t>(area.width, size, 16 * size) : size;
    return {area, static_cast<int32_t>(width), static_cast<int32_t>(std::max<int64_t>(1, size * size / width))};
}

void Operation::prepare(const BlockGrid& grid) {
    blocks_ = grid;
    for (auto& [name, input] : inputs_) input.validity = std::make_shared<std::atomic<OperationInput::Seen>>();
    notices_.clear();
    results_.clear();
    if (grid.area.empty()) fail(E_INVALIDARG, "There are no cells to work on.");
    for (auto& [name, output] : outputs_) {
        NewRaster shape;
        shape.columns = shape_.grid.columns;
        shape.rows = shape_.grid.rows;
        shape.bands = output.description.bands;
        shape.type = output.description.type;
        shape.noData = output.description.noData;
        shape.noDataMayGo = output.description.noDataMayGo;
        shape.transform = transformOf(shape_.grid);
        shape.reference = shape_.reference;
        // Entry 0 describes the raster as a whole, so the bands start at 1.
        if (!output.description.bandNames.empty()) shape.descriptions.emplace_back();
        for (const std::string& band : output.description.bandNames) shape.descriptions.push_back({.name = band});
        // If the input has descriptions, they replace the band names set above.
        if (output.description.like) describeLike(*output.description.like, shape, output.table);
        try {
            output.writer = std::make_unique<RasterWriter>(output.path, *formatOfPath(output.path), shape);
        } catch (const Failure& failure) {
            abandon();
            fail(E_OUTPUT_RASTER, "\"" + name + "\" can't be made. " + failure.text());
        }
        const auto bands = static_cast<size_t>(output.description.bands);
        output.statistics.assign(bands, {});
        // Each block has its own moments, which finish() merges in the order of the blocks.
        output.moments.assign(static_cast<size_t>(grid.count()), std::vector<Moments>(bands));
    }
}

double Operation::metresPerMapUnit() const {
    const double unit = shape_.reference.unitFactor();
    if (!shape_.reference.isGeographic()) return unit;
    // For geographic references the unit factor turns units into radians. The result averages the
    // lengths of a unit along the meridian and along the parallel on a sphere: at 60 degrees the
    // cosine is 0.5, so a degree counts 0.75 times its length at the equator.
    const double latitude = shape_.grid.extent().centre().y * unit;
    return unit * (shape_.reference.semiMajorAxis() * (1 + std::cos(latitude)) / 2);
}

int64_t Operation::takeMemory(int64_t wanted, bool leavesHalf) {
    if (memory) return *memory;
    // The old share goes back before a new one is requested, so the operation doesn't hold two.
    // The new one is kept until finish() or abandon().
    share_.reset();
    return share_.emplace(wanted, leavesHalf).bytes();
}

// Copies the description and attribute table of an input, without its cell counts, which don't apply to the result.
void Operation::describeLike(const OperationInput& input, NewRaster& shape, AttributeTable& table) const {
    const SourceBands band = describedBand(input.object);
    const std::vector<Description> all = band.source ? descriptionsOf(*band.source) : std::vector<Description>();
    if (all.empty()) return;
    Description bandDescription = all.at(static_cast<size_t>(band.firstBand));
    bandDescription.scale = input.scale.factor;
    bandDescription.offset = input.scale.offset;
    shape.descriptions = {all[0], bandDescription};
    if (!isInteger(shape.type)) return;
    shape.classNames = bandDescription.classNames;
    if (shape.type <= PT_U16) shape.colors = colorsOf(*band.source, band.firstBand);
    table = std::move(bandDescription.table);
    std::erase_if(table, [](const AttributeColumn& column) { return isCountColumn(column.name); });
}

void Operation::abandon() {
    share_.reset();
    for (auto& [name, output] : outputs_) output.writer = nullptr;
    // Outputs that finish() has already completed have no writer any more, so their files are
    // deleted here. Null entries stand for outputs that weren't wanted.
    for (const auto& result : std::exchange(results_, {}))
        if (result && fileExists(result->path())) removeRasterFiles(result->path());
}

IntegerBins binsBetween(double least, double greatest) {
    // Negated as a whole so that not-a-number also gives default bins, like a single value or too
    // wide a range. From 1 to 5 the bins start at 1, and int(4.5) + 1 makes 5 of them.
    if (!(least < greatest && greatest - least < 65536)) return {};
    return {std::floor(least), static_cast<int32_t>(greatest - least + 0.5) + 1};
}

// No value means that the type has fractions; default bins mean integers whose range is unknown or
// unsuitable.
std::optional<IntegerBins> binsLike(const OperationInput& input) {
    if (!isInteger(input.info().type)) return std::nullopt;
    if (!input.file) return IntegerBins{};
    const auto info = input.file->info();
    const std::optional<StoredStatistics>& known = info->bands.at(static_cast<size_t>(input.band - 1)).statistics;
    return known ? binsBetween(known->minimum, known->maximum) : IntegerBins{};
}

Ending Operation::ending() const {
    const Ending ending = Ending::of([&](const char* name, auto otherwise) { return argument(name, otherwise); });
    // finish() gets the ending before it completes the first writer, so a wrong argument stops it
    // while all outputs are still unfinished.
    if (isWritten_ && (ending.resampling < ResampleNearest || ending.resampling > ResampleMajority))
        fail(E_INVALIDARG, "\"PyramidResamplingType\" is 0 (nearest), 1 (bilinear), 2 (cubic) or 3 (majority).");
    return ending;
}

namespace {

void keepTable(RasterSource& made, const AttributeTable& table) {
    try {
        made.setTable(1, table);
    } catch (const Failure& failure) {
        if (failure.code() != E_NOTIMPL) throw;
        writeValueTable(made, 1, tableInMemory(table));  // stored in a separate file
    }
}

std::vector<StatisticsOfBand> storedStatistics(std::vector<BandStatistics>& bands, bool hasFractions) {
    std::vector<StatisticsOfBand> storedBands;
    for (size_t i = 0; i < bands.size(); ++i) {
        BandStatistics& band = bands[i];
        // Bands without valid statistics are skipped, so the band number comes from the index:
        // with band 2 left out, bands 1 and 3 remain.
        if (!band.isValid()) continue;
        band.hasFractions = hasFractions;
        band.finish();
        StatisticsOfBand& one = storedBands.emplace_back();
        one.band = static_cast<int32_t>(i) + 1;
        one.statistics = {band.running.minimum, band.running.maximum, band.mean, band.deviation, band.sampleCount};
        if (band.hasHistogram()) one.histogram = histogramOf(band);
    }
    return storedBands;
}

}  // namespace

// Fails if the format can't store the scale that the result shares with its input.
void Operation::checkScale(const std::string& name, RasterSource& made) {
    const OperationInput* const like = outputs_.at(name).description.like;
    // Entry 1 is the first band, read back from the raster just made. Only the factor is compared,
    // and a difference leads to a notice; the result is kept.
    if (!like || like->scale.isPlain() || descriptionsOf(made).at(1).scale == like->scale.factor) return;
    notice("The format of \"" + name + "\" can't tell that its numbers count by " + numberText(like->scale.factor) +
           " from " + numberText(like->scale.offset) + " on.");
}

void Operation::finish() {
    // An input that no block has read causes no notice.
    for (const auto& [name, input] : inputs_)
        if (*input.validity == OperationInput::Seen::none)
            notice("No cell of \"" + name + "\" with data lies where the results are.");
    // Cells that no block has written become NoData.
    const Ending ending = this->ending();
    for (const std::string& name : order_) {
        const auto wanted = outputs_.find(name);
        if (wanted == outputs_.end()) {
            // Keeps positions: if the second of three outputs isn't wanted, the list is first,
            // null, third instead of first, third.
            if (resultsKeepPlaces) results_.push_back(nullptr);
            continue;
        }
        Output& output = wanted->second;
        for (size_t band = 0; band < output.statistics.size(); ++band) {
            // write() has merged the blocks in the order in which they arrived, and floating-point
            // sums depend on the order. Merging again by block number makes the moments
            // independent of which block came first; histograms stay as write() has merged them.
            Moments& all = output.statistics[band].running = {};
            for (const std::vector<Moments>& block : output.moments) all.merge(block[band]);
        }
        results_.push_back(output.writer->finish([&](RasterSource& made) {
            checkScale(name, made);
            if (!output.table.empty()) keepTable(made, output.table);
            if (ending.statistics)
                keepStatistics(made, storedStatistics(output.statistics, !isInteger(output.description.type)));
            ending.buildPyramids(made);
        }));
        // From here on abandon() finds this output in `results_`.
        output.writer = nullptr;
    }
    share_.reset();
}

namespace {

// Invalidates not-a-number cells, which files often contain without declaring them as NoData. No operation can use
// them.
void leaveOutNaN(const Plane& plane) {
    if (isInteger(plane.type)) return;
    visitPlane(plane, [](const auto& view) {
        // Not-a-number is the only value that differs from itself.
        for (size_t i = 0; i < view.size(); ++i)
            if (view.pixels[i] != view.pixels[i]) view.mask.put(i, false);
    });
}

// Invalidates the cells of a box that aren't processed.
void clearOutside(const Box& box, const Box& processedBox, const BitMask& mask) {
    if (processedBox == box) return;
    for (int32_t row = box.row; row < box.endRow(); ++row) {
        const auto start = static_cast<size_t>(box.at(box.column, row)), width = static_cast<size_t>(box.width);
        if (processedBox.empty() || row < processedBox.row || row >= processedBox.endRow()) {
            mask.fill(start, width, false);
            continue;
        }
        // `processedBox` must lie within `box`, or the widths would turn negative and wrap around;
        // readCells passes the intersection. If columns 2 to 6 of 0 to 9 are processed, 0 to 1 and
        // 7 to 9 are cleared.
        mask.fill(start, static_cast<size_t>(processedBox.column - box.column), false);
        mask.fill(static_cast<size_t>(box.at(processedBox.endColumn(), row)),
                  static_cast<size_t>(box.endColumn() - processedBox.endColumn()), false);
    }
}

}  // namespace

void Operation::readCells(const OperationInput& input, const Box& box, const Plane& target) const {
    const GridGeometry &resultGrid = shape_.grid, &inputGrid = input.shape->grid;
    CellArea area = asArea({box.column, box.row, box.width, box.height});
    if (!(resultGrid == inputGrid)) {
        // Goes through map coordinates, which requires a common reference. If both grids share a
        // corner, with results of 10 m and an input of 30 m, a box at column 3 with 6 columns
        // becomes column 1 with 2 columns.
        const Coord corner = inputGrid.cellsAt(
            {resultGrid.left + box.column * resultGrid.cellWidth, resultGrid.top - box.row * resultGrid.cellHeight});
        area = {onEdge(corner.x), onEdge(corner.y), onEdge(box.width * resultGrid.cellWidth / inputGrid.cellWidth),
                onEdge(box.height * resultGrid.cellHeight / inputGrid.cellHeight)};
    }
    input.source->read(input.band, area, target);
    leaveOutNaN(target);
    // Comes before the test for valid cells below, so that data outside the processed area doesn't
    // count.
    clearOutside(box, fmm::intersection(box, blocks_.area), target.mask);
    if (*input.validity == OperationInput::Seen::some) return;
    auto unread = OperationInput::Seen::unread;  // another block may have found valid cells in the meantime
    // `some` may replace any state, but `none` replaces only `unread`, so a block without data
    // can't undo what another has found.
    if (target.mask.anyValid()) *input.validity = OperationInput::Seen::some;
    else input.validity->compare_exchange_strong(unread, OperationInput::Seen::none);
}

OwnedPlane Operation::readCells(const OperationInput& input, const Box& box, rstPixelType type) const {
    OwnedPlane plane(box.width, box.height, type);
    readCells(input, box, plane.plane());
    return plane;
}

void Operation::write(const std::string& name, const Box& part, const Box& box, std::span<const Plane> bands) {
    const auto found = outputs_.find(name);
    if (found == outputs_.end()) return;
    Output& output = found->second;
    std::vector<OwnedPlane> cutPlanes;
    std::vector<Plane> planes(bands.begin(), bands.end());
    for (Plane& band : planes) {
        if (part == box) break;
        const Plane whole = std::exchange(band, cutPlanes.emplace_back(part.width, part.height, band.type).plane());
        copyPart(whole, part.column - box.column, part.row - box.row, band, 0, 0, part.width, part.height);
    }
    // Invalid cells are filled and statistics computed before the writer is locked, so that other blocks needn't wait.
    std::optional<double> inHoles = cutPlanes.empty() ? std::nullopt : output.description.noData;
    // Only the copies are filled; the caller's planes aren't altered. `inHoles` reaches the writer
    // only if all bands could be filled, as one failure clears it and ends the filling.
    for (const OwnedPlane& own : cutPlanes)
        if (inHoles && !fillInvalid(own.plane(), *inHoles)) inHoles.reset();
    std::vector<BandStatistics> values(planes.size());
    if (const auto& whole = output.description.histogram)
        values[0].defineHistogram(whole->count, 1, whole->firstValue, whole->firstValue);
    for (size_t band = 0; band < planes.size(); ++band) accumulate(planes[band], values[band]);
    const std::lock_guard lock(output.mutex);
    // The first cell decides the block whose moments grow, so several parts of one block add up.
    std::vector<Moments>& moments = output.moments[static_cast<size_t>(blocks_.blockOf(part.column, part.row))];
    for (size_t band = 0; band < planes.size(); ++band) {
        moments[band].merge(values[band].running);
        output.statistics[band].merge(values[band]);
    }
    output.writer->write(part.column, part.row, planes, inHoles);
}

}  // namespace vexa
