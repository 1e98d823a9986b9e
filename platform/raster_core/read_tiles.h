// Reads a whole source tile by tile, with as many threads as the source supports:
//
//     readTiles(*source, 1024, 1024, [&](const CellWindow& tile, std::span<const Plane> planes) { add(planes); });
//
// The callback gets the tiles in order, row by row, on the caller's thread. It can stop the reading by returning false.
// Sources that only fetch stored pixels are read on the caller's thread, too; set `ahead` when the callback is slow
// enough to make reading in parallel worthwhile. Tiles start at the corner of `part` if there is one, and `type`
// converts all bands to one type.
#pragma once

#include "platform/core/in_order.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/pixel_source.h"

#include <algorithm>
#include <mutex>
#include <thread>

namespace vexa {

inline std::vector<CellWindow> tilesOf(const GridGeometry& grid, int32_t tileWidth, int32_t tileHeight) {
    std::vector<CellWindow> tiles;
    forEachTile(grid.columns, grid.rows, tileWidth, tileHeight,
                [&](int32_t x, int32_t y, int32_t width, int32_t height) {
                    tiles.push_back({x, y, width, height});
                });
    return tiles;
}

// The number of threads to read parts of so many bytes, each one part ahead. 0 means that the caller's thread reads
// them.
inline size_t readingThreads(const PixelSource& source, size_t partBytes, bool ahead = false) {
    const size_t most = std::max<size_t>((size_t{256} << 20) / std::max<size_t>(partBytes, 1), 1);
    return source.isSerial()   ? 0
           : source.isCostly() ? std::clamp<size_t>(std::thread::hardware_concurrency(), 1, most)
                               : ahead;
}

struct TileReading {
    bool readsAhead = false;
    std::optional<CellWindow> part;
    std::optional<rstPixelType> type;
    int32_t firstBand = 1;         // the first band
    std::optional<int32_t> count;  // number of bands; all from `firstBand` on when empty
    int32_t stepX = 1, stepY = 1;  // one of so many columns and rows is read; tiles consist of these
};

// How many columns or rows are read: at least one, unless there is none.
inline int32_t sampledCells(int64_t cells, int32_t step) {
    return static_cast<int32_t>(cells / std::clamp<int64_t>(step, 1, std::max<int64_t>(cells, 1)));
}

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
    GridGeometry grid = shape->grid;
    const CellWindow part = how.part.value_or(CellWindow{0, 0, grid.columns, grid.rows});
    grid.columns = sampledCells(part.columns, how.stepX);
    grid.rows = sampledCells(part.rows, how.stepY);
    const double stepX = static_cast<double>(part.columns) / grid.columns,
                 stepY = static_cast<double>(part.rows) / grid.rows;
    const std::vector<CellWindow> tiles = tilesOf(grid, tileWidth, tileHeight);
    const std::span<const SourceBand> laterBands =
                                          std::span(shape->bands).subspan(static_cast<size_t>(how.firstBand - 1)),
                                      bands =
                                          how.count ? laterBands.first(static_cast<size_t>(*how.count)) : laterBands;
    UsedPlanes usedPlanes;
    const auto read = [&](size_t i) {
        const CellWindow& tile = tiles[i];
        const auto width = static_cast<int32_t>(tile.columns), height = static_cast<int32_t>(tile.rows);
        OwnedPlanes planes = usedPlanes.takeOr(width, height, [&] {
            return how.type ? OwnedPlanes(width, height, bands.size(), *how.type) : OwnedPlanes(width, height, bands);
        });
        source.read(how.firstBand,
                    {static_cast<double>(part.column) + static_cast<double>(tile.column) * stepX,
                     static_cast<double>(part.row) + static_cast<double>(tile.row) * stepY,
                     static_cast<double>(tile.columns) * stepX, static_cast<double>(tile.rows) * stepY},
                    planes);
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
    inOrder(tiles.size(), readingThreads(source, tileBytes, how.readsAhead), read, take);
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
