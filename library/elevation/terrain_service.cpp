/*
 * Finds a terrain for a DEM and an area in the cache, or builds one. For a raster it first
 * determines an identity: the file band if the raster shows one unchanged, otherwise the raster or
 * its pixel source in memory. `serves` then compares identity, extent and fineness with the known
 * terrains, and newTerrain reads heights at growing cell sizes until there are enough. The keeper
 * removes unused terrains, and the cache itself once it is empty.
 */
#include "elevation/terrain_service.h"

#include "elevation/elevation_source.h"
#include "elevation/terrain_cache.h"
#include "platform/core/trace.h"
#include "platform/raster_store/raster_source.h"

#include <vexa/pixel_filter.h>
#include <vexa/raster_dataset.h>
#include <vexa/xform.h>

#include <cmath>
#include <filesystem>

namespace vexa {
namespace {

constexpr double metresPerDegree = 111319.49079327357;  // at the equator

constinit std::mutex cacheMutex;
constinit TerrainCache* theCache = nullptr;  // exists only while it contains terrains

TerrainCache& cache() {
    const std::lock_guard lock(cacheMutex);
    if (!theCache) theCache = new TerrainCache;
    return *theCache;
}
const Keeper keeper([] {
    const std::lock_guard lock(cacheMutex);
    // Deleting the cache joins its thread, so the thread doesn't outlive this call.
    if (theCache && theCache->release()) delete std::exchange(theCache, nullptr);
});

// The band of a file that the raster shows unchanged. Nothing if a filter, a transformation, another grid or other
// NoData lies between.
std::optional<SourceBands> bandShownBy(IRaster* raster, const SourceShape& shownShape) {
    Ref<IPixelFilter> filter;
    Ref<IGeodataXform> xform;
    Ref<IRasterBand> band;
    const auto filtered = queryAs<IPixelOperation>(raster);
    const auto moved = queryAs<IRaster2>(raster);
    const auto bands = queryAs<IRasterBandCollection>(raster);
    if (!filtered || !moved || !bands || failed(bands->Item(0, band.out())) || !band) return std::nullopt;
    check(filtered->get_PixelFilter(filter.out()));
    check(moved->get_GeodataXform(xform.out()));
    // A raster without a transformation counts as one with the identity.
    VARIANT_BOOL stays = VARIANT_TRUE;
    if (xform) check(xform->get_IsIdentity(&stays));
    if (filter || stays == VARIANT_FALSE) return std::nullopt;

    SourceBands fileBands = pixelsOf(band.get());
    const SourceShape shape = fileBands.shape();
    // Two opposite corners, in cells of the file's grid. For the same grid they are (0, 0) and
    // (columns, rows), each to within a thousandth of a cell, which allows for rounding.
    const Coord corner = shape.grid.cellsAt({shownShape.grid.left, shownShape.grid.top}),
                end = shape.grid.cellsAt({shownShape.grid.extent().xMax, shownShape.grid.extent().yMin});
    const auto at = [](double place, double wanted) { return std::abs(place - wanted) < 1e-3; };
    const bool isSame = shape.grid.columns == shownShape.grid.columns && shape.grid.rows == shownShape.grid.rows &&
                        at(corner.x, 0) && at(corner.y, 0) && at(end.x, shape.grid.columns) &&
                        at(end.y, shape.grid.rows) && shape.reference == shownShape.reference &&
                        shape.bands[0] == shownShape.bands.at(0);
    return isSame ? std::optional(std::move(fileBands)) : std::nullopt;
}

// A number that changes when the file is modified, and stays the same when it is only closed and opened again.
int64_t revisionOf(const RasterSource& file) {
    // With an error code a failing query doesn't throw; the file's own revision number then takes
    // the place of the time.
    std::error_code none;
    const auto written = std::filesystem::last_write_time(file.path(), none);
    return none || file.stamp() == 0 ? static_cast<int64_t>(file.revision()) : written.time_since_epoch().count();
}

DemIdentity identityOf(IRaster* dem, const SourceBands& pixels) {
    const std::shared_ptr<const SourceShape> shape = pixels.source->shape();
    DemIdentity identity{.reference = shape->reference.code()};
    if (const auto own = bandShownBy(dem, *shape))
        if (const auto file = std::dynamic_pointer_cast<const RasterSource>(own->source)) {
            // Two rasters that show the same band of a file unchanged get equal identities here,
            // and so share a terrain.
            identity.location = file->path();
            identity.band = own->firstBand;
            identity.revision = revisionOf(*file);
            return identity;
        }
    // Without a file the location stays empty, and the pointer in `source` tells DEMs apart.
    identity.revision = static_cast<int64_t>(pixels.source->revision());
    if (queryAs<IPixelSource>(dem)) {  // the source object changes with the raster's settings
        identity.source = pixels.source;
    } else {
        // COM returns the same IUnknown pointer for an object whichever interface it is asked
        // through, so it can serve as identity. The deleter frees nothing; it holds a reference,
        // so the address can't be reused by another object while the identity exists.
        const auto object = queryAs<IUnknown>(dem);
        identity.source = std::shared_ptr<const void>(object.get(), [object](const void*) {});
    }
    return identity;
}

bool serves(const TerrainHelper& terrain, const DemIdentity& dem, const Box2& area) {
    const Box2 extent = terrain.extent();
    // A terrain with coarser cells than the DEM could show more detail if it were smaller. It
    // still serves areas down to a sixteenth of its own. With a margin of 0.5 it has 4 times the
    // area it was built for, so the view can shrink to a quarter of that before a new one is
    // needed.
    const bool fine = terrain.isFinest() || extent.width() * extent.height() <= 16 * area.width() * area.height();
    return fine && extent.holds(inTurnOf(extent, dem.reference, area)) && terrain.dem() == dem;
}

// Builds a terrain with cells of 0.1 arc seconds, or with the first coarser size for which the DEM has enough heights.
Terrain newTerrain(const SourceBands& pixels, const DemIdentity& dem, const Box2& area, double margin) {
    std::exception_ptr lastFailure;
    double usedCellSize = 0;
    for (const double seconds : {0.1, 1 / 3.0, 1.0, 3.0}) {
        // In degrees, or in metres for Web Mercator, where 0.1 arc seconds are about 3.09 m.
        // FetchElevationSource may raise the value to the cell size it really uses. If that is 1
        // arc second, the attempt with 1/3 is skipped.
        double cellSize = seconds / 3600 * (dem.reference == 3857 ? metresPerDegree : 1);
        if (usedCellSize > cellSize) continue;  // the last attempt already used coarser cells
        const Trace trace(5, "Terrain", [&] { return "Build terrain with cells of " + numberText(cellSize) + "."; });
        try {
            ElevationSource source = FetchElevationSource(pixels, area, cellSize, margin);
            source.dem = dem;
            return std::make_shared<const TerrainHelper>(std::move(source));
        } catch (const TooFewHeights&) {
            lastFailure = std::current_exception();
        } catch (const std::bad_alloc&) {
            // Coarser cells also need less memory, so running out of it leads to the next size.
            // Other exceptions end the attempts at once.
            lastFailure = std::current_exception();
        }
        usedCellSize = cellSize;
    }
    // The first size is never skipped, as usedCellSize is still 0, so an exception has been stored
    // when the loop ends.
    std::rethrow_exception(lastFailure);
}

}  // namespace

Terrain GetTerrainHelper(const SourceBands& pixels, const DemIdentity& dem, const Box2& area, double margin) {
    return cache().findOrMake([&](const TerrainHelper& known) { return serves(known, dem, area); },
                              [&] { return newTerrain(pixels, dem, area, margin); });
}

Terrain GetTerrainHelper(IRaster* dem, const Box2& area, double margin) {
    const SourceBands pixels = pixelsOf(dem);
    return GetTerrainHelper(pixels, identityOf(dem, pixels), area, margin);
}

bool Matches(const TerrainHelper& terrain, IRaster* dem, const Box2& area) {
    // Compares with the given terrain alone; the cache is neither searched nor filled.
    return serves(terrain, identityOf(dem, pixelsOf(dem)), area);
}

}  // namespace vexa
