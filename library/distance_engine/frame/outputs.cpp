// From the cells of a finished block to the six results.

#include "distance_engine/frame/engine.h"
#include "distance_engine/frame/geodesy.h"

#include <cmath>

namespace vexa::fmm {

namespace {

// 1 to 360: whole degrees clockwise from north towards the source. 0 marks the source itself.
std::uint16_t globalDirection(const Tiles& tiles, Position cell, Position source) {
    if (cell == source) return 0;
    const DistanceSettings& settings = tiles.settings();
    double east = source.column - cell.column;
    if (settings.wrapAround) east = std::remainder(east, settings.raster.width);  // the shorter way round the world
    double degrees =
        settings.geodesic
            ? mapAzimuth(settings, tiles.host(), cell, source)
            : std::atan2(east * settings.cellWidth, (cell.row - source.row) * settings.cellHeight) * degreesPerRadian;
    if (degrees < 0) degrees += 360;
    const int rounded = static_cast<int>(std::lround(degrees));
    return static_cast<std::uint16_t>(rounded == 0 ? 360 : rounded);
}

// Writes the results of one box; `valid` has the cells that something reached.
class OutputWriter {
public:
    OutputWriter(const Tiles& tiles, const Box& box) : tiles_(tiles), box_(box), reached_(box.cells()) {
        tiles_.forEachCell(box_, [&](CellIndex cell, std::int64_t i, Position) {
            const double value = tiles_.cells[cell].value;
            reached_[i] = value != closed && value != notReached;
        });
    }

    // A band of what `valueOf(cell, position)` gives for every cell that has a result.
    template<class T, class ValueOf> OutputPixels::Band band(ValueOf valueOf) const {
        std::vector<T> values(box_.cells());
        tiles_.forEachCell(box_, [&](CellIndex cell, std::int64_t i, Position at) {
            if (reached_[i]) values[i] = static_cast<T>(valueOf(cell, at));
        });
        return values;
    }

    void write(Output output, std::vector<OutputPixels::Band> bands) const {
        tiles_.host().writeOutput(output, box_, {std::move(bands), reached_});
    }

private:
    const Tiles& tiles_;
    const Box& box_;
    std::vector<std::uint8_t> reached_;
};

void writeBox(const Tiles& tiles, const Box& box) {
    const WantedOutputs& wanted = tiles.settings().outputs;
    const OutputWriter writer(tiles, box);
    const auto sourceOf = [&](CellIndex cell) { return unpackLocation(tiles.sourceLocation[cell]); };

    const auto localDirection = [&] {
        return writer.band<float>([&](CellIndex cell, Position) { return tiles.localDirection[cell]; });
    };
    const auto sourceRow = [&] {
        return writer.band<std::int32_t>([&](CellIndex cell, Position) { return sourceOf(cell).row; });
    };
    const auto sourceColumn = [&] {
        return writer.band<std::int32_t>(
            [&](CellIndex cell, Position) { return tiles.settings().columnOnRaster(sourceOf(cell).column); });
    };

    if (wanted.distance) {
        std::vector bands{writer.band<float>([&](CellIndex cell, Position) { return tiles.cells[cell].value; })};
        if (wanted.localDirectionAsBand) bands.push_back(localDirection());
        writer.write(Output::distance, std::move(bands));
    }
    if (wanted.localDirection) writer.write(Output::localDirection, {localDirection()});
    if (wanted.allocation) {
        std::vector bands{writer.band<std::int64_t>(
            [&](CellIndex cell, Position) { return tiles.sources[tiles.cells[cell].source].id; })};
        if (wanted.sourceLocationAsBand) {
            bands.push_back(sourceRow());
            bands.push_back(sourceColumn());
        }
        writer.write(Output::allocation, std::move(bands));
    }
    if (wanted.globalDirection)
        writer.write(Output::globalDirection, {writer.band<std::uint16_t>([&](CellIndex cell, Position at) {
                         return globalDirection(tiles, at, sourceOf(cell));
                     })});
    if (wanted.sourceLocation) writer.write(Output::sourceLocation, {sourceRow(), sourceColumn()});
    if (wanted.backlink)
        writer.write(Output::backlink,
                     {writer.band<std::int16_t>([&](CellIndex cell, Position) { return tiles.backLink[cell]; })});
}

}  // namespace

void WriteEngineOutputs(Tiles& tiles) {
    const DistanceSettings& settings = tiles.settings();
    const Box core = intersection(tiles.block().grown(-settings.margin), settings.raster);
    // In pieces of a tile's size, which bounds the memory and fits the tiles of the results.
    for (int row = core.row; row < core.endRow(); row += settings.tileHeight)
        for (int column = core.column; column < core.endColumn(); column += settings.tileWidth) {
            const Box piece = intersection(core, {column, row, settings.tileWidth, settings.tileHeight});
            tiles.LoadBox(piece);
            writeBox(tiles, piece);
        }
}

}  // namespace vexa::fmm
