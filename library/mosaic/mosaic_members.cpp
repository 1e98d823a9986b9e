#include "mosaic/mosaic_members.h"

#include <vexa/text_forms.h>

#include "mosaic/member_filters.h"
#include "platform/com/activation.h"
#include "platform/core/coarse_time.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/raster_store/value_scale.h"

#include <algorithm>

namespace vexa {
namespace {

// A copy of the raster that can be stored as text. A raster without a text form is stored as the list of its bands.
Ref<IRaster> withText(const Ref<IRaster>& raster) {
    const auto original = raster.query<IClone>();
    if (raster.query<IXMLSerialize>() || !original) return raster;
    const auto bands = create<IRaster>(classes::GenericRaster);
    check(bands.query<IClone>()->Assign(original.get()));
    return bands;
}

// The sources of the bands. A mosaic dataset has a new one when its images have changed, in the same grid or another.
std::vector<std::shared_ptr<const PixelSource>> originsOf(const SourceBands& bands) {
    std::vector<std::shared_ptr<const PixelSource>> origins;
    for (int32_t i = 0; i < bands.count; ++i) origins.push_back(bands.source->originOf(bands.firstBand + i).source);
    return origins;
}

}  // namespace

MosaicMember MosaicMembers::memberOf(IRaster* raster) const {
    if (!raster) fail(E_INVALIDARG, "There is no raster to take in.");
    MosaicMember member{Ref(raster), {}, queryAs<IPixelSource>(raster) != nullptr};
    if (const auto original = queryAs<IClone>(raster)) {
        Ref<IClone> copy;
        check(original->Clone(copy.out()));
        member = {copy.query<IRaster>(), {}, false};
        if (!member.raster) fail(E_FAIL, "The raster's copy is no raster.");
    }
    member.pixels = pixelsOf(member.raster.get());
    member.colorRoles = colorRolesOf(member.raster.get());
    member.descriptions = descriptionsOf(*member.pixels.source);
    if (member.pixels.count < 1 || (!members.empty() && member.pixels.count != bandCount()))
        fail(E_INVALIDARG, "The raster has another number of bands than the members of the mosaic.");
    return member;
}

void MosaicMembers::checkFree() const {
    if (catalog.isGiven()) fail(E_FAIL, "The mosaic shows a catalog, so its members can't be changed.");
}

void MosaicMembers::readCatalog() {
    if (!catalog.isGiven() || !members.empty()) return;
    std::vector<CatalogItem> images = catalog.images();
    catalogScales = images.front().scales;
    for (CatalogItem& image : images)
        members.push_back(
            {{}, std::move(image.pixels), false, std::move(image.footprint), image.id, std::move(image.colorRoles)});
}

bool MosaicMembers::follow() {
    // Also checks whether the files of other members have changed; the more members there are, the less often.
    const int64_t start = hundredthsOfSecond(), usualRest = 1 + static_cast<int64_t>(members.size()) / 10;
    const bool areDue = !catalog.isGiven() && start >= nextLook_;
    if (areDue) nextLook_ = start + usualRest;  // keeps other threads from checking at the same time
    bool isAny = false;
    for (MosaicMember& member : members) {
        if (!member.isHeld && !(areDue && member.raster.query<IPixelSource>())) continue;
        SourceBands now = pixelsOf(member.raster.get());
        if (now.source == member.pixels.source && now.firstBand == member.pixels.firstBand) continue;
        // A new source may only tell that statistics were stored.
        const auto place = now.source->shape(), before = member.pixels.source->shape();
        std::vector<Description> descriptions = descriptionsOf(*now.source);
        isAny = isAny || member.isHeld || !(place->grid == before->grid && place->reference == before->reference) ||
                originsOf(now) != originsOf(member.pixels) || scalesOf(descriptions) != scalesOf(member.descriptions);
        member.pixels = std::move(now);
        member.descriptions = std::move(descriptions);
    }
    if (areDue) nextLook_ = nextCheckAfter(start, usualRest);
    return isAny;
}

Ref<IRaster> MosaicMembers::raster(const MosaicMember& member) const {
    return member.raster ? member.raster : catalog.raster(member.id);
}

std::vector<SourceBands> MosaicMembers::images() const {
    std::vector<SourceBands> images;
    for (const MosaicMember& member : members) images.push_back(member.pixels);
    // If the members scale their values differently, all are converted to true values, so that the same ground has the
    // same value everywhere.
    const auto hasSameScales = [&](const MosaicMember& member) {
        return scalesOf(member.descriptions) == scalesOf(members[0].descriptions);
    };
    if (!catalog.isGiven() && !std::ranges::all_of(members, hasSameScales))
        for (SourceBands& image : images) image.source = trueValues(image.source);
    return images;
}

std::vector<int32_t> MosaicMembers::colorRoles() const {
    const auto bandsOf = [](const MosaicMember& member) {
        return BandCount(static_cast<int32_t>(member.colorRoles.size()), member.colorRoles);
    };
    std::vector<int32_t> roles = members.front().colorRoles;
    if (std::ranges::any_of(members, [&](const MosaicMember& member) {
            return bandsOf(member).differsInOpacityFrom(bandsOf(members.front()));
        }))
        roles.back() = 0;
    return roles;
}

std::vector<Ref<IUnknown>> MosaicMembers::names() const {
    std::vector<Ref<IUnknown>> names;
    for (const MosaicMember& member : members) {
        Ref<IRasterDataset> dataset;
        Ref<IName> name;
        if (const auto more = member.raster.query<IRaster2>()) check(more->get_RasterDataset(dataset.out()));
        const auto named = dataset.query<IDataset>();
        if (!named) fail(E_FAIL, "A member has no dataset, and so no name to store.");
        check(named->get_FullName(name.out()));
        names.push_back(name);
    }
    return names;
}

Ref<IArray> MosaicMembers::storable() const {
    const auto rasters = create<IArray>(classes::ArgumentArray);
    for (const MosaicMember& member : members) check(rasters->Add(withText(member.raster).get()));
    return rasters;
}

}  // namespace vexa
