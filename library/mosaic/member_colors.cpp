/*
 * Finds the colormaps of a mosaic's members and, where they differ, brings the members' pixels to
 * one joint colormap. forEach visits the members in the order of the mode and hands over each
 * colormap found; anyColormap stops at the first, while joinedInto goes through all, groups
 * members with equal colours, and puts a recoding filter over the images of each group.
 */
#include "mosaic/member_colors.h"

#include "mosaic/member_filters.h"
#include "platform/com/activation.h"
#include "platform/core/record.h"
#include "platform/raster_store/computed_raster.h"
#include "raster/raster_band.h"

namespace vexa {

Ref<IRasterColormap> MemberColors::of(const MosaicMember& member) const {
    Ref<IRasterColormap> colormap;
    // Only an image with a single band can have colours.
    if (member.pixels.count != 1) return colormap;
    // The colours of a catalog's image are known to its source, so the image isn't opened.
    if (!member.raster) return newColormap(colorsOf(*member.pixels.source, member.pixels.firstBand));
    if (const auto more = members_.raster(member).query<IRaster2>()) check(more->get_Colormap(colormap.out()));
    return colormap;
}

// Calls `take` for each colormap until it returns true. Members that can't be opened are skipped; if no other member
// has colours, their error is raised.
void MemberColors::forEach(const Take& take) const {
    std::optional<Failure> failure;
    bool isAny = false;
    const size_t count = members_.members.size();
    for (size_t i = 0; i < count; ++i) {
        // For the last colours the members are visited backwards: of three, 2, 1, 0.
        const size_t member = mode_ == ColorMode::last ? count - 1 - i : i;
        try {
            const Ref<IRasterColormap> own = of(members_.members[member]);
            isAny = isAny || own;
            if (own && take(member, own)) return;
        } catch (const Failure& problem) {
            // Each failure replaces the one before, so the last one is raised if no colormap turns
            // up.
            failure = problem;
        }
    }
    if (failure && !isAny) throw Failure(*failure);
}

Ref<IRasterColormap> MemberColors::anyColormap() const {
    Ref<IRasterColormap> found;
    forEach([&](size_t, const Ref<IRasterColormap>& own) { return found = own, true; });
    return found;
}

// `images` must have an entry for each member, in the order of the members, since it is indexed by
// their numbers.
Ref<IRasterColormap> MemberColors::joinedInto(const Ref<IRasterColormap>& givenColormap,
                                              std::vector<SourceBands>& images, rstPixelType type) const {
    struct Palette {
        Ref<IRasterColormap> colors;
        std::vector<size_t> members;
    };
    std::vector<Palette> palettes;
    forEach([&](size_t member, const Ref<IRasterColormap>& memberColormap) {
        // A colormap that can't compare itself equals no other, so each further member gets a
        // palette of its own.
        auto same = std::ranges::find_if(palettes, [&](const Palette& one) {
            VARIANT_BOOL equal = VARIANT_FALSE;
            if (const auto more = one.colors.query<IRasterColormapImpl>())
                check(more->IsEqual(memberColormap.get(), &equal));
            return equal != VARIANT_FALSE;
        });
        if (same == palettes.end()) same = palettes.insert(same, {memberColormap, {}});
        same->members.push_back(member);
        return false;
    });
    if (palettes.empty()) return nullptr;
    if (palettes.size() == 1 && !givenColormap) return palettes[0].colors;
    // The filters work on a copy, so the caller's colormap isn't handed to them.
    const Ref<IRasterColormap> joinedColormap =
        givenColormap ? copyOf(givenColormap) : create<IRasterColormap>(classes::RasterColormap);
    // A type with the maximum 255 gives 256 values. Types with more than 65536 values, and those
    // that aren't integers, pass 0 to the filter. As a double, the maximum plus one can't
    // overflow.
    const double values = isInteger(type) ? rangeOf(type).maximum + 1 : 0;
    for (const Palette& palette : palettes) {
        const auto recode = create<IColormapFilter>(classes::ColormapFilter);
        check(recode->Init(joinedColormap.get(), palette.colors.get(),
                           values <= 65536 ? static_cast<int32_t>(values) : 0));
        // Members with equal colours share one filter.
        for (const size_t member : palette.members)
            images[member] = throughFilter(images[member], type, recode.query<IPixelFilter>());
    }
    return joinedColormap;
}

}  // namespace vexa
