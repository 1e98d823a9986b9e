#include "elevation/terrain_service.h"

#include "elevation/elevation_source.h"
#include "elevation/terrain_cache.h"
#include "platform/core/trace.h"

#include <vexa/raster_dataset.h>
#include <vexa/text.h>

#include <filesystem>

namespace vexa {
namespace {

constexpr double metresPerDegree = 111319.49079327357;  // on the equator

constinit std::mutex cacheMutex;
constinit TerrainCache* theCache = nullptr;  // while it has anything to keep

TerrainCache& cache() {
    const std::lock_guard lock(cacheMutex);
    if (!theCache) theCache = new TerrainCache;
    return *theCache;
}
const Keeper keeper([] {
    const std::lock_guard lock(cacheMutex);
    if (theCache && theCache->release()) delete std::exchange(theCache, nullptr);
});

std::string locationOf(IRaster* raster) {
    const auto withDataset = queryAs<IRaster2>(raster);
    Ref<IRasterDataset> dataset;
    if (!withDataset || failed(withDataset->get_RasterDataset(dataset.out())) || !dataset) return {};
    Bstr text;
    if (succeeded(dataset->get_CompleteName(text.out())) && !text.str().empty()) return text.str();
    const auto named = dataset.query<IDataset>();
    return named && succeeded(named->get_Name(text.out())) ? text.str() : std::string();
}

DemIdentity identityOf(IRaster* dem) {
    DemIdentity identity{locationOf(dem), {}, 0};
    if (identity.location.empty()) identity.raster = queryAs<IUnknown>(dem);
    std::error_code none;
    const auto written = std::filesystem::last_write_time(identity.location, none);
    if (!none) identity.written = written.time_since_epoch().count();
    const auto properties = queryAs<IRasterProps>(dem);
    Ref<ISpatialReference> reference;
    if (properties) check(properties->get_SpatialReference(reference.out()));
    if (reference) check(reference->get_FactoryCode(&identity.reference));
    return identity;
}

bool serves(const TerrainHelper& terrain, const DemIdentity& dem, const Box2& area) {
    const Box2 extent = terrain.extent();
    const bool fine = terrain.isFinest() || extent.width() * extent.height() <= 16 * area.width() * area.height();
    return fine && extent.holds(inTurnOf(extent, dem.reference, area)) && terrain.dem() == dem;
}

// In cells of a tenth of a second of arc, or the first coarser ones for which the DEM has enough heights.
Terrain newTerrain(const SourceBands& pixels, const DemIdentity& dem, const Box2& area) {
    std::exception_ptr last;
    double used = 0;
    for (const double seconds : {0.1, 1 / 3.0, 1.0, 3.0}) {
        double cellSize = seconds / 3600 * (dem.reference == 3857 ? metresPerDegree : 1);
        if (used > cellSize) continue;  // it couldn't be had even the last time
        const Trace trace(5, "Terrain", [&] { return "Build terrain with cells of " + numberText(cellSize) + "."; });
        try {
            ElevationSource source = FetchElevationSource(pixels, area, cellSize);
            source.dem = dem;
            return std::make_shared<const TerrainHelper>(std::move(source));
        } catch (const TooFewHeights&) {
            last = std::current_exception();
        } catch (const std::bad_alloc&) {
            last = std::current_exception();
        }
        used = cellSize;
    }
    std::rethrow_exception(last);
}

}  // namespace

Terrain GetTerrainHelper(const SourceBands& pixels, const DemIdentity& dem, const Box2& area) {
    return cache().findOrMake([&](const TerrainHelper& known) { return serves(known, dem, area); },
                              [&] { return newTerrain(pixels, dem, area); });
}

Terrain GetTerrainHelper(IRaster* dem, const Box2& area) {
    return GetTerrainHelper(pixelsOf(dem), identityOf(dem), area);
}

bool Matches(const TerrainHelper& terrain, IRaster* dem, const Box2& area) {
    return serves(terrain, identityOf(dem), area);
}

}  // namespace vexa
