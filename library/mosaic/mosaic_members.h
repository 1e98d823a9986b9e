// The rasters that a mosaic shows: those that hosts gave it, or the images of its catalog, which are read from that when
// somebody asks for them.
#pragma once

#include "mosaic/catalog_images.h"
#include "platform/raster_store/descriptions.h"

#include <atomic>
#include <optional>

namespace vexa {

struct MosaicMember {
    Ref<IRaster> raster;  // null while nobody has asked the catalog for it
    SourceBands pixels;
    bool isHeld = false;                         // somebody else has it, and may change it
    std::optional<Ref<IGeometry>> footprint;     // null: it was told to have none
    int64_t id = 0;                              // in the catalog
    std::vector<int32_t> colorRoles;             // of its bands, as BandInfo has them
    std::vector<Description> descriptions = {};  // a catalog tells those of its images itself
};

struct MosaicMembers {
    ImageCatalog catalog;
    std::vector<MosaicMember> all;
    std::optional<std::vector<size_t>> shown;  // to callers, of those that a catalog gave

    // A copy of a host's raster, for the mosaic alone where there can be one. Raises E_INVALIDARG for another number of bands.
    MosaicMember taken(IRaster* raster) const;
    void checkFree() const;  // members of a catalog come and go with it alone
    void readCatalog();
    void clear() { all.clear(), shown.reset(); }
    bool follow();  // those that somebody else holds, or whose files lie elsewhere; true when one has changed

    bool has(int32_t index) const { return index >= 0 && index < static_cast<int32_t>(all.size()); }
    size_t shownCount() const { return shown ? shown->size() : all.size(); }
    int32_t bandCount() const { return all.empty() ? 0 : all[0].pixels.count; }
    Ref<IRaster> raster(const MosaicMember& member) const;  // opens it
    std::vector<SourceBands> images() const;
    std::vector<int32_t> colorRoles()
        const;  // of the first; what is opacity in one and a colour in another is a colour
    std::vector<Ref<IUnknown>> names() const;  // of their datasets, to store them by
    Ref<IArray> storable() const;              // as objects that have a text form

private:
    std::atomic<int64_t> nextLook_ = 0;
};

}  // namespace vexa
