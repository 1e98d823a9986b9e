/*
 * Keeps a list of elevation sources and answers heights from the one that fits best. Requests for
 * an area go through `find`, which compares the cell sizes of those sources that hold the whole
 * area. GetZ picks the finest source at a point through `choose` and stays with it until a point
 * lies outside its extent, so its answers depend on earlier calls. Apart from that list, the
 * manager locates an installed world elevation file and recognises its path.
 */
#include <vexa/elevation.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/settings.h"
#include "platform/geometry/reference_questions.h"
#include "platform/raster_core/block_planes.h"

#include <numbers>
#include <vector>

namespace vexa {
namespace {

constexpr std::string_view worldFolder = "WorldElevation", worldFile = "SRTM_GMTED_20_gcs.mrf";

Ref<ISpatialReference> referenceOf(const Ref<IUnknown>& geometry) {
    Ref<ISpatialReference> reference;
    if (const auto shape = geometry.query<IGeometry>()) check(shape->get_SpatialReference(reference.out()));
    return reference;
}

std::pair<double, double> meanCellSize(const Ref<IRasterProps>& raster) {
    Ref<IPnt> size;
    check(raster->MeanCellSize(size.out()));
    return coordsOf(size.get());
}

// Whether an area contains another one, also if their longitudes differ by a full circle.
bool holds(const Box2& area, const Box2& wanted, ISpatialReference* reference) {
    if (area.holds(wanted)) return true;
    const SpatialReference system = systemOf(reference);
    if (!system.isGeographic()) return false;
    // With a unit factor of π/180 the turn is 360, so an area from 179 to 181 holds the longitude
    // -179.5, which becomes 180.5.
    const double turn = 2 * std::numbers::pi / system.unitFactor();
    const auto holdsMoved = [&](double by) {
        return area.holds({wanted.xMin + by, wanted.yMin, wanted.xMax + by, wanted.yMax});
    };
    return holdsMoved(turn) || holdsMoved(-turn);
}

class ElevationManager final : public Object<ElevationManager, IElevationManager> {
public:
    static constexpr Guid clsid = classes::ElevationManager;
    static constexpr auto className = "ElevationManager";
    static constexpr bool perThread = true;

    HRESULT get_Count(int32_t* count) override { return give(count, sources_.size()); }
    HRESULT get_Element(int32_t index, IElevation** source) override {
        if (!source) return E_POINTER;
        return has(index) ? give(source, sources_[static_cast<size_t>(index)]) : E_INVALIDARG;
    }
    // The current source stays in place, so GetZ turns to a better new source only once a point
    // lies outside the current one.
    HRESULT Add(IElevation* source) override {
        if (!source) return E_INVALIDARG;
        return guarded([&] { sources_.emplace_back(source); });
    }
    HRESULT Remove(int32_t index) override {
        if (!has(index)) return E_INVALIDARG;
        currentSource_ = {};  // it may be the removed source
        sources_.erase(sources_.begin() + index);
        return S_OK;
    }
    HRESULT RemoveAll() override {
        currentSource_ = {};
        sources_.clear();
        return S_OK;
    }

    HRESULT FindBestSource(IEnvelope* extent, double cellWidth, double cellHeight, double* distance,
                           IElevation** source) override {
        if (!extent) return E_INVALIDARG;
        if (!distance || !source) return E_POINTER;
        return guarded([&] {
            const Found best = find(extent, cellWidth, cellHeight);
            // No source holds the whole extent; `distance` and `source` aren't written then.
            if (!best.source) return E_FAIL;
            *distance = best.distance;
            return give(source, best.source);
        });
    }
    HRESULT IsCovered(IUnknown* raster, VARIANT_BOOL* covered) override {
        if (!covered) return E_POINTER;
        *covered = VARIANT_FALSE;
        const auto properties = queryAs<IRasterProps>(raster);
        if (!properties) return S_FALSE;
        return guarded([&] {
            Ref<IEnvelope> extent;
            check(properties->get_Extent(extent.out()));
            const auto [width, height] = meanCellSize(properties);
            const Found best = find(extent.get(), width, height);
            // The best source is good enough if its distance is below the raster's mean cell size.
            // For raster cells of 40, a source with cells of 30 has a distance of about 14 and
            // covers the raster, while one with cells of 80 has a distance of 80 and doesn't.
            give(covered, best.source && (width + height) / 2 > best.distance);
            return *covered ? S_OK : S_FALSE;
        });
    }

    HRESULT GetZ(IPoint* point, double* z) override {
        if (!z) return E_POINTER;
        *z = UndefinedElevation;
        if (!point) return E_INVALIDARG;
        return guarded([&] {
            if (!currentSource_.source || !currentSource_.covers(point)) choose(point);
            // Error codes reset the height; after an S_FALSE the value the source wrote stays, and
            // the next line judges it.
            if (currentSource_.source && failed(currentSource_.source->GetZ(point, z))) *z = UndefinedElevation;
            return IsUndefinedElevation(*z) ? S_FALSE : S_OK;
        });
    }

    HRESULT get_InstallFolder(BSTR* folder) override {
        if (!folder) return E_POINTER;
        return guarded([&] {
            // Looked up once for each object, also if the setting is missing, so a change during
            // the object's life isn't noticed.
            if (!installFolder_)
                installFolder_ = setting("Software\\VEXA\\Quorin Raster Data", "InstallDir").value_or("");
            return installFolder_->empty() ? S_FALSE : give(folder, *installFolder_);
        });
    }
    HRESULT get_DefaultElevationPath(BSTR* path) override {
        if (!path) return E_POINTER;
        return guarded([&] {
            Bstr folder;
            // A missing setting or file is an ordinary answer here, S_FALSE, and not an error.
            if (get_InstallFolder(folder.out()) != S_OK) return S_FALSE;
            const std::string file = joinPath(joinPath(folder.str(), worldFolder), worldFile);
            return fileExists(file) ? give(path, file) : S_FALSE;
        });
    }
    HRESULT IsDefaultElevation(BSTR path) override {
        return guarded([&] {
            const std::string text = lowerCase(bstrToUtf8(path));
            const size_t folder = text.find(lowerCase(worldFolder));
            // Judges the text alone, ignoring case, and doesn't look at the disk. Something must
            // precede the folder name, and the file name must follow it: in "/x/WorldElevation/"
            // the folder is found at 3, so the file name is searched from 3 + 14 = 17.
            const bool is = folder != std::string::npos && folder > 0 &&
                            text.find(lowerCase(worldFile), folder + worldFolder.size()) != std::string::npos;
            return is ? S_OK : S_FALSE;
        });
    }

private:
    struct Found {
        Ref<IElevation> source;
        double distance = 0;
    };
    struct Current {
        Ref<IElevation> source;
        Ref<ISpatialReference> reference;
        Box2 extent;
        // The point is brought into the source's own reference and treated as a box without size,
        // so `holds` also deals with longitudes a full circle apart.
        bool covers(IPoint* point) const {
            const Shape place = shapeIn(point, reference.get());
            if (place.isEmpty()) return false;
            const Coord at = place.points[0];
            return holds(extent, {at.x, at.y, at.x, at.y}, reference.get());
        }
    };

    // The sign is tested before the cast, which would turn -1 into a huge index.
    bool has(int32_t index) const { return index >= 0 && static_cast<size_t>(index) < sources_.size(); }

    Found find(IEnvelope* extent, double cellWidth, double cellHeight) const {
        const Box2 requestedArea = boxOf(extent);
        const Ref<ISpatialReference> reference = referenceOf(Ref(extent));
        Found bestSource;
        double leastDistance = std::numeric_limits<double>::max();
        for (const Ref<IElevation>& source : sources_) {
            Ref<IEnvelope> sourceExtent;
            const auto place = source.query<IGeoDataset>();
            // A source without a readable extent can't be compared, so it is passed over instead
            // of failing the whole search.
            if (!place || failed(place->get_Extent(sourceExtent.out())) || !sourceExtent) continue;
            const Box2 area = boxIn(sourceExtent.get(), reference.get());
            if (!holds(area, requestedArea, reference.get())) continue;
            // A source that isn't a raster counts as a single cell as large as its extent.
            double width = area.width(), height = area.height();
            if (const auto raster = source.query<IRasterProps>()) {
                std::tie(width, height) = meanCellSize(raster);
                ProjectCellSize(sourceExtent.get(), reference.get(), width, height);
            }
            // For wanted cells of 40, a source with cells of 30 gets 200 and one with 50 gets 400,
            // so the finer one wins although both are 10 away. The factor applies to the square,
            // so the returned distance grows by √2 only.
            const double dx = cellWidth - width, dy = cellHeight - height;
            const double distance = (dx * dx + dy * dy) * (dx < 0 || dy < 0 ? 2 : 1);  // coarser sources count double
            // Among equal distances the source that was added first stays.
            if (distance < leastDistance) {
                leastDistance = distance;
                bestSource = {source, std::sqrt(distance)};
            }
        }
        return bestSource;
    }

    void choose(IPoint* point) {
        // Cleared first, so that a point outside all sources leaves none behind and GetZ reports
        // an undefined height.
        currentSource_ = {};
        const Shape place = shapeOf(point);
        if (place.isEmpty()) return;
        const Coord at = place.points[0];
        const Ref<IEnvelope> spot = newEnvelope({at.x, at.y, at.x, at.y}, referenceOf(Ref(point)).get());
        // With wanted cells of size 0 the distance grows with the cell size of a source, so the
        // finest one wins.
        currentSource_.source = find(spot.get(), 0, 0).source;
        const auto dataset = currentSource_.source.query<IGeoDataset>();
        if (!dataset) return;
        Ref<IEnvelope> extent;
        check(dataset->get_Extent(extent.out()));
        check(dataset->get_SpatialReference(currentSource_.reference.out()));
        currentSource_.extent = boxOf(extent.get());
    }

    std::vector<Ref<IElevation>> sources_;
    Current currentSource_;  // the last source; used until a point lies outside of it
    std::optional<std::string> installFolder_;
};
REGISTER_CLASS(ElevationManager);

}  // namespace
}  // namespace vexa
