// The rasters that a mosaic shows: those that hosts have added, or the images of its catalog, which are read from the
// catalog when they are first needed.
#pragma once

#include "mosaic/catalog_images.h"
#include "platform/raster_store/descriptions.h"

#include <atomic>
#include <optional>

namespace vexa {

struct MosaicMember {
    Ref<IRaster> raster;  // null for an image that hasn't been opened yet
    SourceBands pixels;
    bool isHeld = false;                         // a host holds it, and may change it
    std::optional<Ref<IGeometry>> footprint;     // null: set to have none
    int64_t id = 0;                              // in the catalog
    std::vector<int32_t> colorRoles;             // of its bands, as in BandInfo
    std::vector<Description> descriptions = {};  // empty for images of a catalog, which has its own
};

struct MosaicMembers {
    ImageCatalog catalog;
    std::vector<MosaicMember> members;
    std::vector<ValueScale> catalogScales;            // of the bands of a catalog's images
    std::optional<std::vector<size_t>> shownMembers;  // the members of a catalog that are shown to callers

    // Makes a member of a host's raster: a copy for the mosaic alone, if the raster can be copied. Raises E_INVALIDARG
    // for another number of bands.
    MosaicMember memberOf(IRaster* raster) const;
    void checkFree() const;  // raises when the members come from a catalog, as they can't be changed then
    void readCatalog();
    void clear() { members.clear(), shownMembers.reset(); }
    // Updates members that hosts have changed, or whose files have moved or got another scale; true if there were any.
    bool follow();

    bool has(int32_t index) const { return index >= 0 && index < static_cast<int32_t>(members.size()); }
    size_t shownCount() const { return shownMembers ? shownMembers->size() : members.size(); }
    int32_t bandCount() const { return members.empty() ? 0 : members[0].pixels.count; }
    Ref<IRaster> raster(const MosaicMember& member) const;  // opens it
    std::vector<SourceBands> images() const;
    // The colour that each band shows, as the first member tells it. A band that is alpha in one member and a colour in
    // another counts as a colour.
    std::vector<int32_t> colorRoles() const;
    std::vector<Ref<IUnknown>> names() const;  // of their datasets, for the stored form
    Ref<IArray> storable() const;              // as objects that have a text form

private:
    std::atomic<int64_t> nextLook_ = 0;
};

}  // namespace vexa
