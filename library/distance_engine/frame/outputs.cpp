// Writes the six results from the cells of a finished block.

#include "distance_engine/frame/engine.h"
#include "distance_engine/frame/geodesy.h"
#include "platform/core/in_order.h"

#include <cmath>

namespace vexa::fmm {

namespace {

// With east as the first argument and north as the second, the angle runs clockwise from north.
// Rows grow southwards, so north is the cell's row minus the source's. A source one column to the
// west in the same row gives -90, which becomes 270.
double planeAzimuth(const DistanceSettings& settings, Position cell, Position source) {
    double east = source.column - cell.column;
    // From column 2 to column 357 of 360, the difference 355 becomes -5, so the direction is west.
    if (settings.wrapAround) east = std::remainder(east, settings.raster.width);  // the shorter way around the earth
    const double degrees =
        std::atan2(east * settings.cellWidth, (cell.row - source.row) * settings.cellHeight) * degreesPerRadian;
    return degrees < 0 ? degrees + 360 : degrees;
}

using Results = std::vector<std::pair<Output, OutputPixels>>;

// The results in a box. Only cells that were reached have data.
class ResultBox {
public:
    // Finds the cells with data once, so that all bands of the box share the same mask. Tiles and
    // box are kept as references and must outlive this object.
    ResultBox(const Tiles& tiles, const Box& box) : tiles_(tiles), box_(box), reachedCells_(box.cells()) {
        tiles_.forEachCell(box_, [&](CellIndex cell, std::int64_t i, Position) {
            const double value = tiles_.cells[cell].value;
            reachedCells_[i] = value != closed && value != notReached;
        });
    }

    // A band with the result of `valueOf(cell, position)` for each cell with data.
    template<class T, class ValueOf> OutputPixels::Band band(ValueOf valueOf) const {
        // Cells without data keep 0 here. `valueOf` isn't called for them, so it can look up a
        // source without checking that there is one.
        std::vector<T> values(box_.cells());
        forEach([&](CellIndex cell, std::int64_t i, Position at) { values[i] = static_cast<T>(valueOf(cell, at)); });
        return values;
    }
    // Calls `use(cell, i, position)` for each cell with data.
    template<class Use> void forEach(Use use) const {
        tiles_.forEachCell(box_, [&](CellIndex cell, std::int64_t i, Position at) {
            if (reachedCells_[i]) use(cell, i, at);
        });
    }

    void add(Output output, std::vector<OutputPixels::Band> bands) {
        // Each result gets its own copy of the mask, because further results may follow.
        results.push_back({output, {std::move(bands), reachedCells_}});
    }
    Results results;

private:
    const Tiles& tiles_;
    const Box& box_;
    std::vector<std::uint8_t> reachedCells_;
};

// The direction to the source in whole degrees clockwise from north, 1 to 360. 0 marks the source itself.
OutputPixels::Band globalDirections(const Tiles& tiles, const Box& box, const ResultBox& results) {
    // Collects the pairs first, so that the geodesic case can convert them in one call. Entry `i`
    // of the positions and of the azimuths belongs to the same cell.
    const DistanceSettings& settings = tiles.settings();
    std::vector<Position> cellPositions, sourcePositions;
    results.forEach([&](CellIndex cell, std::int64_t, Position at) {
        const Position source = unpackLocation(tiles.sourceLocation[cell]);
        // Source cells stay out of the lists and so keep the 0 with which `directions` is filled.
        if (!(at == source)) {
            cellPositions.push_back(at);
            sourcePositions.push_back(source);
        }
    });
    std::vector<double> azimuths;
    if (settings.geodesic) azimuths = mapAzimuths(settings, tiles.host(), cellPositions, sourcePositions);
    else
        for (std::size_t i = 0; i < cellPositions.size(); ++i)
            azimuths.push_back(planeAzimuth(settings, cellPositions[i], sourcePositions[i]));
    std::vector<std::uint16_t> directions(box.cells());
    for (std::size_t i = 0; i < cellPositions.size(); ++i) {
        // An azimuth of 0.4 rounds to 0 and is stored as 360, because 0 is reserved for the
        // source. 359.6 rounds to 360 by itself.
        const long rounded = std::lround(azimuths[i]);
        directions[box.at(cellPositions[i].column, cellPositions[i].row)] =
            static_cast<std::uint16_t>(rounded == 0 ? 360 : rounded);
    }
    return directions;
}

// Computes only the wanted results. The small functions below build a band when called, since some
// bands can be part of one result and also a result of their own.
Results resultsOf(const Tiles& tiles, const Box& box) {
    const WantedOutputs& wantedOutputs = tiles.settings().outputs;
    ResultBox results(tiles, box);
    const auto sourceOf = [&](CellIndex cell) { return unpackLocation(tiles.sourceLocation[cell]); };

    const auto localDirection = [&] {
        return results.band<float>([&](CellIndex cell, Position) { return tiles.localDirection[cell]; });
    };
    const auto sourceRow = [&] {
        return results.band<std::int32_t>([&](CellIndex cell, Position) { return sourceOf(cell).row; });
    };
    const auto sourceColumn = [&] {
        // A source read beyond the seam is stored with the column of that place, which can lie
        // outside of the raster. The row needs no such step.
        return results.band<std::int32_t>(
            [&](CellIndex cell, Position) { return tiles.settings().columnOnRaster(sourceOf(cell).column); });
    };

    if (wantedOutputs.distance) {
        std::vector bands{results.band<float>([&](CellIndex cell, Position) { return tiles.cells[cell].value; })};
        if (wantedOutputs.localDirectionAsBand) bands.push_back(localDirection());
        results.add(Output::distance, std::move(bands));
    }
    if (wantedOutputs.localDirection) results.add(Output::localDirection, {localDirection()});
    if (wantedOutputs.allocation) {
        // Cells hold only the number of their source in the table, so the id is looked up there.
        // `band` returns the variant type, which lets the vector take the 32-bit bands below as
        // well.
        std::vector bands{results.band<std::int64_t>(
            [&](CellIndex cell, Position) { return tiles.sources[tiles.cells[cell].source].id; })};
        if (wantedOutputs.sourceLocationAsBand) {
            bands.push_back(sourceRow());
            bands.push_back(sourceColumn());
        }
        results.add(Output::allocation, std::move(bands));
    }
    if (wantedOutputs.globalDirection) results.add(Output::globalDirection, {globalDirections(tiles, box, results)});
    if (wantedOutputs.sourceLocation) results.add(Output::sourceLocation, {sourceRow(), sourceColumn()});
    if (wantedOutputs.backlink)
        results.add(Output::backlink,
                    {results.band<std::int16_t>([&](CellIndex cell, Position) { return tiles.backLink[cell]; })});
    // A member of a local object isn't moved by a plain return, so without `std::move` all bands
    // would be copied.
    return std::move(results.results);
}

}  // namespace

// Call this only when the values are final, as `run` does after its last round.
void WriteEngineOutputs(Tiles& tiles) {
    const DistanceSettings& settings = tiles.settings();
    // The margin repeats cells of neighbouring blocks, which write them themselves.
    const Box core = intersection(tiles.block().grown(-settings.margin), settings.raster);
    // Results are written in pieces of a tile's size, which limits the memory and matches the tiles of the results.
    std::vector<Box> pieces;
    // Pieces are counted from the corner of the core, and the last ones are cut off: a core 600
    // wide with tiles of 256 gives widths of 256, 256 and 88.
    for (int row = core.row; row < core.endRow(); row += settings.tileHeight)
        for (int column = core.column; column < core.endColumn(); column += settings.tileWidth)
            pieces.push_back(intersection(core, {column, row, settings.tileWidth, settings.tileHeight}));
    // The first function builds the results of a piece from the tiles, and the second hands them
    // to the host. Both find their box by the same index, so `pieces` must not change during the
    // call.
    inOrder(
        pieces.size(), settings.threads > 1 ? settings.threads : 0,
        [&](std::size_t i) { return resultsOf(tiles, pieces[i]); },
        [&](std::size_t i, const Results& results) {
            for (const auto& [output, pixels] : results) tiles.host().writeOutput(output, pieces[i], pixels);
        });
}

}  // namespace vexa::fmm
