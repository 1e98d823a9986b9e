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
    InputReader(Host& host, const Box& box) : open(box.cells(), true), host_(host), box_(box) {}

    std::vector<std::uint8_t> open;  // cells with data in all necessary inputs so far

    const InputPixels& read(Input input) {
        host_.readInput(input, box_, pixels_);
        for (std::size_t i = 0; i < pixels_.valid.size(); ++i) pixels_.valid[i] &= !std::isnan(pixels_.values[i]);
        return pixels_;
    }

    // Reads an input that every open cell needs, and multiplies its values by `scale`.
    const InputPixels& readNeeded(Input input, double scale = 1) {
        read(input);
        for (std::size_t i = 0; i < open.size(); ++i) {
            open[i] &= pixels_.valid[i];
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
    const InputPixels found = readSources(reader);
    readCosts(reader, tile, found);
    readTerrain(reader, tile);
    startSources(reader, tile, found);
    if (!destination) return;
    const InputPixels& wanted = reader.read(Input::destinations);
    forEachCell(tile, [&](CellIndex cell, std::int64_t i, Position) {
        destination[cell] = wanted.valid[i] && reader.open[i] && cells[cell].source == 0;
    });
}

// Returns the source cells, with the numbers from which their ids are made.
InputPixels Tiles::readSources(InputReader& reader) const {
    InputPixels found = reader.read(Input::source);
    if (!settings_.inputs.value) return found;
    const InputPixels& values = reader.read(Input::value);
    found.values = values.values;
    for (std::size_t i = 0; i < found.valid.size(); ++i) found.valid[i] &= values.valid[i];
    return found;
}

void Tiles::readCosts(InputReader& reader, const Box& tile, const InputPixels& found) {
    if (!settings_.inputs.cost) {
        forEachCell(tile, [&](CellIndex cell, std::int64_t, Position) { cells[cell].cost = 1; });
        return;
    }
    const InputPixels& costs = reader.readNeeded(Input::cost);
    const Box core = block_.grown(-settings_.margin);
    std::int64_t dropped = 0;
    forEachCell(tile, [&](CellIndex cell, std::int64_t i, Position at) {
        cells[cell].cost = static_cast<float>(costs.values[i]);
        dropped += found.valid[i] && !costs.valid[i] && core.contains(at.column, at.row);
    });
    const std::lock_guard lock(loading_);
    sourcesDropped_ += dropped;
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
void Tiles::startSources(const InputReader& reader, const Box& tile, const InputPixels& found) {
    const auto idOf = [&](std::int64_t i) -> std::optional<std::int64_t> {
        if (!found.valid[i] || std::isnan(found.values[i])) return {};
        const std::int64_t id = sourceIdOf(found.values[i]);
        if (settings_.inputs.value || !settings_.sourceIds) return id;
        const auto known = settings_.sourceIds->find(id);
        return known == settings_.sourceIds->end() ? std::nullopt : std::optional(known->second);
    };
    std::uint32_t source = 0;  // the last source found; the next one is mostly the same
    SourceTable::Source known{};
    forEachCell(tile, [&](CellIndex cell, std::int64_t i, Position at) {
        cells[cell].value = notReached;
        cells[cell].source = 0;
        if (!reader.open[i]) {
            cells[cell] = {closed, 1, 0};
            return;
        }
        const std::optional<std::int64_t> id = idOf(i);
        if (!id) return;
        if (source == 0 || known.id != *id) {
            const std::lock_guard lock(loading_);
            source = sources.numberOf(*id);
            known = sources[source];
        }
        const SourceCharacteristicsEntry& characteristics = *known.characteristics;
        // The source can't spread, but its cell stays open for others.
        if (characteristics.startCost > characteristics.capacity) return;
        cells[cell].source = source;
        cells[cell].value = characteristics.startCost;
        if (sourceLocation) sourceLocation[cell] = packLocation(at);
        if (growth) growth[cell] = 1;
    });
}

}  // namespace vexa::fmm
