/*
 * Cuts a window into tiles of the raster's grid and fills the caller's planes from a cache that
 * the threads of the process share. readSharedTiles first collects a future for each tile from
 * tileOf, which reads missing tiles on the calling thread, and only then waits and copies.
 * tilesMutex guards the list, the map and the byte count together, but isn't held while pixels are
 * read.
 */
#include "platform/raster_store/shared_tiles.h"

#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal.h"

#include <future>
#include <list>
#include <map>
#include <mutex>
#include <tuple>

namespace vexa {
namespace {

// Revision, era of datasets, first band, number of bands, column and row. The era is included because a tile may be in
// the making by a thread that a forked process doesn't have.
using Key = std::tuple<uint64_t, int, int32_t, size_t, int64_t, int64_t>;
using Pixels = std::shared_ptr<const OwnedPlanes>;

struct Tile {
    Key key;
    size_t bytes;
    std::shared_future<Pixels> pixels;
};

// Never destroyed: sources may outlive main.
std::mutex& tilesMutex = *new std::mutex;
auto& tiles = *new std::list<Tile>;  // the most recently used first
auto& places = *new std::map<Key, std::list<Tile>::iterator>;
size_t usedBytes = 0;

// The caller must hold tilesMutex. The map entry goes last because it leads to the tile. Futures
// already handed out keep their pixels.
void drop(std::map<Key, std::list<Tile>::iterator>::iterator place) {
    usedBytes -= place->second->bytes;
    tiles.erase(place->second);
    places.erase(place);
}

// If another thread is reading the tile, this returns at once with a future, so that the caller can request its other
// tiles meanwhile.
std::shared_future<Pixels> tileOf(const Key& key, size_t bytes, const std::function<Pixels()>& readTile) {
    std::promise<Pixels> promise;
    const std::shared_future<Pixels> pixels = promise.get_future().share();
    {
        const std::lock_guard lock(tilesMutex);
        if (const auto found = places.find(key); found != places.end()) {
            // Moving a node within the list leaves iterators valid, so the map needs no update.
            tiles.splice(tiles.begin(), tiles, found->second);
            return found->second->pixels;
        }
        tiles.push_front({key, bytes, pixels});
        places.emplace(key, tiles.begin());
        usedBytes += bytes;
        // The new tile is at the front and the last one left is never dropped, so even a tile
        // above the limit is kept.
        while (usedBytes > static_cast<size_t>(roomForBlocks() / 2) && tiles.size() > 1)
            drop(places.find(tiles.back().key));
    }
    try {
        promise.set_value(readTile());
        return pixels;
    } catch (...) {
        // Threads that wait for this tile get the same exception. Dropping the entry lets a later
        // request try again; another thread may have dropped it already.
        promise.set_exception(std::current_exception());
        const std::lock_guard lock(tilesMutex);
        if (const auto found = places.find(key); found != places.end()) drop(found);
        throw;
    }
}

}  // namespace

void readSharedTiles(uint64_t revision, int32_t firstBand, const CellWindow& window, std::span<const Plane> planes,
                     const GridGeometry& grid, int32_t tileWidth, int32_t tileHeight,
                     const std::function<void(const CellWindow& tile, std::span<const Plane> planes)>& read) {
    std::vector<std::pair<CellWindow, std::shared_future<Pixels>>> tileFutures;
    // Starts at the tile border at or before the window: with tiles of 256 rows, rows 300 to 599
    // need the tiles at 256 and 512. If the grid has 600 rows, the second is cut to 88.
    for (int64_t row = window.row / tileHeight * tileHeight; row < window.row + window.rows; row += tileHeight)
        for (int64_t column = window.column / tileWidth * tileWidth; column < window.column + window.columns;
             column += tileWidth) {
            const CellWindow tile =
                CellWindow{column, row, tileWidth, tileHeight}.intersection({0, 0, grid.columns, grid.rows});
            const auto width = static_cast<int32_t>(tile.columns), height = static_cast<int32_t>(tile.rows);
            size_t bytes = 0;
            for (const Plane& plane : planes)
                bytes += static_cast<size_t>(width) * static_cast<size_t>(height) *
                         static_cast<size_t>(bytesPerPixel(plane.type));
            tileFutures.emplace_back(
                tile, tileOf({revision, datasetEra(), firstBand, planes.size(), column, row}, bytes, [&] {
                    const auto made = std::make_shared<const OwnedPlanes>(width, height, planes);
                    read(tile, *made);
                    return made;
                }));
        }
    // This thread's own reads are finished by now, so only those of other threads are waited for.
    // In the example above, the first tile is copied from its row 44 to row 0 of the planes, the
    // second from its row 0 to row 212.
    for (const auto& [tile, pixels] : tileFutures) {
        const CellWindow part = tile.intersection(window);
        for (size_t i = 0; i < planes.size(); ++i)
            copyPart((*pixels.get())[i], static_cast<int32_t>(part.column - tile.column),
                     static_cast<int32_t>(part.row - tile.row), planes[i],
                     static_cast<int32_t>(part.column - window.column), static_cast<int32_t>(part.row - window.row),
                     static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows));
    }
}

void forgetSharedTiles(uint64_t revision) {
    const std::lock_guard lock(tilesMutex);
    // The revision leads the key, so its tiles are neighbours in the map. The iterator moves on
    // before drop erases its entry.
    for (auto place = places.lower_bound({revision, 0, 0, 0, 0, 0});
         place != places.end() && std::get<0>(place->first) == revision;)
        drop(place++);
}

}  // namespace vexa
