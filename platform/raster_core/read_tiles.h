// Reads a whole source tile by tile, with as many threads as the source supports:
//
//     readTiles(*source, 1024, 1024, [&](const CellWindow& tile, std::span<const Plane> planes) { add(planes); });
//
// The callback gets the tiles in order, row by row, on the caller's thread. It can stop the reading by returning false.
// Sources that only fetch stored pixels are read on the caller's thread, too; set `ahead` when the callback is slow
// enough to make reading in parallel worthwhile. Tiles start at the corner of `part` if there is one, and `type`
// converts all bands to one type. Passes that only look at valid pixels set `filledWindows`, by `filledWindowsOf`
// (platform/raster_store/filled_windows.h).
#pragma once

#include "platform/core/in_order.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/pixel_source.h"

#include <algorithm>
#include <mutex>
#include <thread>

namespace vexa {

// The tiles of a raster, row by row. There is no list of them unless some are left out.
class Tiles {
public:
    Tiles(const GridGeometry& grid, int32_t tileWidth, int32_t tileHeight)
        : grid_(grid),
          tileWidth_(tileWidth),
          tileHeight_(tileHeight),
          across_(countIn(grid.columns, tileWidth)),
          down_(countIn(grid.rows, tileHeight)) {}

    size_t size() const { return touchedTiles_ ? touchedTiles_->size() : static_cast<size_t>(across_ * down_); }
    CellWindow operator[](size_t index) const {
        const int64_t tile = touchedTiles_ ? (*touchedTiles_)[index] : static_cast<int64_t>(index);
        const int64_t column = tile % across_ * tileWidth_, row = tile / across_ * tileHeight_;
        return {column, row, std::min<int64_t>(tileWidth_, grid_.columns - column),
                std::min<int64_t>(tileHeight_, grid_.rows - row)};
    }
    // Leaves out the tiles that none of the windows touches.
    void retain(std::span<const CellWindow> windows);

private:
    static int64_t countIn(int32_t cells, int32_t tileSize) {
        return cells < 1 ? 0 : (int64_t{cells} - 1) / tileSize + 1;
    }

    GridGeometry grid_;
    int32_t tileWidth_, tileHeight_;
    int64_t across_, down_;
    std::optional<std::vector<int64_t>> touchedTiles_;  // their numbers in ascending order
};

// The number of threads to read parts of so many bytes, each one part ahead. 0 means that the caller's thread reads
// them.
inline size_t readingThreads(const PixelSource& source, size_t partBytes, bool ahead = false) {
    const size_t most = std::max<size_t>((size_t{256} << 20) / std::max<size_t>(partBytes, 1), 1);
    // Not `usableCores`: threads that wait for servers need no core, and a container with one would read far slower.
    return source.isSerial()   ? 0
           : source.isCostly() ? std::clamp<size_t>(std::thread::hardware_concurrency(), 1, most)
                               : ahead;
}

struct TileReading {
    bool readsAhead = false;
    bool usesThreads = true;  // false: the caller's thread reads, whatever the source supports
    std::optional<CellWindow> part;
    std::optional<rstPixelType> type;
    int32_t firstBand = 1;         // the first band
    std::optional<int32_t> count;  // number of bands; all from `firstBand` on when empty
    int32_t stepX = 1, stepY = 1;  // one of so many columns and rows is read; tiles consist of these
    std::optional<std::vector<CellWindow>> filledWindows;  // tiles that touch none of them are left out
};

// How many columns or rows are read: at least one, unless there is none.
inline int32_t sampledCells(int64_t cells, int32_t step) {
    return static_cast<int32_t>(cells / std::clamp<int64_t>(step, 1, std::max<int64_t>(cells, 1)));
}

// The cells that are read of a raster, as a grid of their own, and how many cells of the raster each stands for.
struct SampledCells {
    SampledCells(const GridGeometry& whole, const TileReading& how)
        : part(how.part.value_or(CellWindow{0, 0, whole.columns, whole.rows})), grid(whole) {
        grid.columns = sampledCells(part.columns, how.stepX);
        grid.rows = sampledCells(part.rows, how.stepY);
        stepX = static_cast<double>(part.columns) / grid.columns;
        stepY = static_cast<double>(part.rows) / grid.rows;
    }
    CellArea areaOf(const CellWindow& cells) const {
        return {static_cast<double>(part.column) + static_cast<double>(cells.column) * stepX,
                static_cast<double>(part.row) + static_cast<double>(cells.row) * stepY,
                static_cast<double>(cells.columns) * stepX, static_cast<double>(cells.rows) * stepY};
    }

    CellWindow part;
    GridGeometry grid;
    double stepX, stepY;
};

// The tiles that `readTiles` reads, so that callers can tell the progress.
Tiles tilesToRead(const PixelSource& source, int32_t tileWidth, int32_t tileHeight, const TileReading& how);

// Planes of tiles that are done with, for the next ones of the same size. Fresh memory for each tile of many bands costs
// more than reading it.
class UsedPlanes {
public:
    template<class Make> OwnedPlanes takeOr(int32_t width, int32_t height, Make&& make) {
        {
            const std::lock_guard lock(mutex_);
            if (!planes_.empty()) {
                OwnedPlanes planes = std::move(planes_.back());
                planes_.pop_back();
                const bool fits = std::ranges::all_of(
                    planes, [&](const Plane& plane) { return plane.width == width && plane.height == height; });
                if (fits) return planes;
            }
        }
        return make();
    }
    void add(OwnedPlanes planes) {
        const std::lock_guard lock(mutex_);
        planes_.push_back(std::move(planes));
    }

private:
    std::mutex mutex_;
    std::vector<OwnedPlanes> planes_;
};

template<class Work>
void readTiles(const PixelSource& source, int32_t tileWidth, int32_t tileHeight, Work&& work,
               const TileReading& how = {}) {
    const std::shared_ptr<const SourceShape> shape = source.shape();
    const SampledCells cells(shape->grid, how);
    const Tiles tiles = tilesToRead(source, tileWidth, tileHeight, how);
    const std::span<const SourceBand> laterBands =
                                          std::span(shape->bands).subspan(static_cast<size_t>(how.firstBand - 1)),
                                      bands =
                                          how.count ? laterBands.first(static_cast<size_t>(*how.count)) : laterBands;
    UsedPlanes usedPlanes;
    const auto read = [&](size_t i) {
        const CellWindow tile = tiles[i];
        const auto width = static_cast<int32_t>(tile.columns), height = static_cast<int32_t>(tile.rows);
        OwnedPlanes planes = usedPlanes.takeOr(width, height, [&] {
            return how.type ? OwnedPlanes(width, height, bands.size(), *how.type) : OwnedPlanes(width, height, bands);
        });
        source.read(how.firstBand, cells.areaOf(tile), planes);
        return planes;
    };
    const auto take = [&](size_t i, OwnedPlanes planes) {
        bool goesOn = true;
        if constexpr (std::is_void_v<std::invoke_result_t<Work&, const CellWindow&, std::span<const Plane>>>)
            work(tiles[i], planes);
        else goesOn = static_cast<bool>(work(tiles[i], planes));
        usedPlanes.add(std::move(planes));
        return goesOn;
    };

    size_t tileBytes = 0;
    for (const SourceBand& band : bands)
        tileBytes += static_cast<size_t>(tileWidth) * static_cast<size_t>(tileHeight) *
                     static_cast<size_t>(bytesPerPixel(how.type.value_or(band.type)));
    const size_t threads = how.usesThreads ? readingThreads(source, tileBytes, how.readsAhead) : 0;
    // With something to do meanwhile, the caller's thread doesn't read a single tile itself, and can ask whether to go on.
    if (how.readsAhead) inOrder(tiles.size(), threads, read, take, [] {});
    else inOrder(tiles.size(), threads, read, take);
}

// Whether a band, or a part of it, has invalid pixels. Stops reading at the first one.
inline bool hasHoles(const PixelSource& source, int32_t band, const std::optional<CellWindow>& part = {}) {
    bool hasHole = false;
    readTiles(source, 2048, 512,
              [&](const CellWindow&, std::span<const Plane> planes) {
                  hasHole = !planes[0].mask.allValid();
                  return !hasHole;
              },
              {.part = part, .firstBand = band, .count = 1});
    return hasHole;
}

}  // namespace vexa
