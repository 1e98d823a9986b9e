// Initialises the cells of a block from the input rasters. Only the sources have a value then.

#include "distance_engine/frame/cells.h"

#include <algorithm>
#include <cmath>

namespace vexa::fmm {

namespace {

// Converts the value of a source cell to a source id, limited to the range of ids.
std::int64_t sourceIdOf(double value) { return static_cast<std::int64_t>(std::clamp(value, -0x1p61, 0x1p61 - 0x1p9)); }

}  // namespace

// Reads an input, and closes the cells where it has no data. Not-a-number counts as no data, even if it is marked as
// valid.
class InputReader {
public:
    InputReader(Host& host, const Box& box) : openCells(box.cells(), true), host_(host), box_(box) {}

    std::vector<std::uint8_t> openCells;  // cells with data in all necessary inputs so far

    const InputPixels& readInput(Input input) {
        host_.readInput(input, box_, pixels_);
        for (std::size_t i = 0; i < pixels_.validity.size(); ++i) pixels_.validity[i] &= !std::isnan(pixels_.values[i]);
        return pixels_;
    }

    // Reads an input that every open cell needs, and multiplies its values by `scale`.
    const InputPixels& readNeeded(Input input, double scale = 1) {
        readInput(input);
        for (std::size_t i = 0; i < openCells.size(); ++i) {
            openCells[i] &= pixels_.validity[i];
            pixels_.values[i] *= scale;
        }
        return pixels_;
    }

private:
    Host& host_;
    const Box& box_;
    InputPixels pixels_;
};

void Tiles::ReadEngineInputs(const Box& tile) {
    InputReader reader(host_, tile);
    const InputPixels sourcePixels = readSources(reader);
    readCosts(reader, tile, sourcePixels);
    readTerrain(reader, tile);
    startSources(reader, tile, sourcePixels);
    if (!destination) return;
    const InputPixels& wanted = reader.readInput(Input::destinations);
    forEachCell(tile, [&](CellIndex cell, std::int64_t i, Position) {
        destination[cell] = wanted.validity[i] && reader.openCells[i] && cells[cell].source == 0;
    });
}

// Returns the source cells, with the numbers from which their ids are made.
InputPixels Tiles::readSources(InputReader& reader) const {
    InputPixels sourcePixels = reader.readInput(Input::source);
    if (!settings_.inputs.value) return sourcePixels;
    const InputPixels& values = reader.readInput(Input::value);
    sourcePixels.values = values.values;
    for (std::size_t i = 0; i < sourcePixels.validity.size(); ++i) sourcePixels.validity[i] &= values.validity[i];
    return sourcePixels;
}

void Tiles::readCosts(InputReader& reader, const Box& tile, const InputPixels& sourcePixels) {
    if (!settings_.inputs.cost) {
        forEachCell(tile, [&](CellIndex cell, std::int64_t, Position) { cells[cell].cost = 1; });
        return;
    }
    const InputPixels& costs = reader.readNeeded(Input::cost);
    const Box core = block_.grown(-settings_.margin);
    std::int64_t droppedCount = 0;
    forEachCell(tile, [&](CellIndex cell, std::int64_t i, Position position) {
        cells[cell].cost = static_cast<float>(costs.values[i]);
        droppedCount += sourcePixels.validity[i] && !costs.validity[i] && core.contains(position.column, position.row);
    });
    const std::lock_guard lock(loading_);
    sourcesDropped_ += droppedCount;
}

// Reads the heights of the surface and of the vertical factor, and the horizontal directions.
void Tiles::readTerrain(InputReader& reader, const Box& tile) {
    const auto readPlane = [&](Input input, const CellPlane<double>& plane, double scale) {
        if (!plane) return;
        const InputPixels& pixels = reader.readNeeded(input, scale);
        forEachCell(tile, [&](CellIndex cell, std::int64_t i, Position) { plane[cell] = pixels.values[i]; });
    };
    const double perMetre = settings_.geodesic ? 1 : 1 / settings_.metresPerUnit;
    readPlane(Input::surface, surface, settings_.surfaceMetresPerUnit * perMetre);
    readPlane(Input::horizontal, horizontal, 1);
    if (horizontal)
        forEachCell(tile, [&](CellIndex cell, std::int64_t, Position) {
            if (horizontal[cell] >= 360) horizontal[cell] = std::fmod(horizontal[cell], 360);
        });
    readPlane(Input::vertical, vertical, settings_.verticalMetresPerUnit * perMetre);
}

// Closes the cells without data, and gives the source cells their first values.
void Tiles::startSources(const InputReader& reader, const Box& tile, const InputPixels& sourcePixels) {
    const auto idOf = [&](std::int64_t i) -> std::optional<std::int64_t> {
        if (!sourcePixels.validity[i] || std::isnan(sourcePixels.values[i])) return {};
        const std::int64_t id = sourceIdOf(sourcePixels.values[i]);
        if (settings_.inputs.value || !settings_.sourceIds) return id;
        const auto known = settings_.sourceIds->find(id);
        return known == settings_.sourceIds->end() ? std::nullopt : std::optional(known->second);
    };
    std::uint32_t source = 0;  // the last source found; the next one is mostly the same
    SourceTable::Source lastSource{};
    forEachCell(tile, [&](CellIndex cell, std::int64_t i, Position position) {
        cells[cell].value = notReached;
        cells[cell].source = 0;
        if (!reader.openCells[i]) {
            cells[cell] = {closed, 1, 0};
            return;
        }
        const std::optional<std::int64_t> id = idOf(i);
        if (!id) return;
        if (source == 0 || lastSource.id != *id) {
            const std::lock_guard lock(loading_);
            source = sources.numberOf(*id);
            lastSource = sources[source];
        }
        const SourceCharacteristicsEntry& characteristics = *lastSource.characteristics;
        // The source can't spread, but its cell stays open for others.
        if (characteristics.startCost > characteristics.capacity) return;
        cells[cell].source = source;
        cells[cell].value = characteristics.startCost;
        if (sourceLocation) sourceLocation[cell] = packLocation(position);
        if (growth) growth[cell] = 1;
    });
}

}  // namespace vexa::fmm
