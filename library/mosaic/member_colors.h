// The colormaps of a mosaic's members, and the one that the mosaic makes of them.
#pragma once

#include <vexa/colormap.h>

#include "mosaic/mosaic_members.h"

namespace vexa {

enum class ColorMode : int32_t {
    none,  // the mosaic has no colours
    first,
    last,
    joined,  // all colours in one colormap; members get new pixel values where theirs would conflict
};

class MemberColors {
public:
    MemberColors(const MosaicMembers& members, ColorMode mode) : members_(members), mode_(mode) {}

    Ref<IRasterColormap> of(const MosaicMember& member) const;
    // The colormap of the first or the last member that has one, depending on the mode.
    Ref<IRasterColormap> anyColormap() const;
    // Joins all colormaps and recodes the images to match. The joined colormap begins with `givenColormap`. Members without
    // colours keep their values; if all others have the same colormap, no image is recoded. Null without colours.
    Ref<IRasterColormap> joinedInto(const Ref<IRasterColormap>& givenColormap, std::vector<SourceBands>& images,
                                    rstPixelType type) const;

private:
    using Take = std::function<bool(size_t member, const Ref<IRasterColormap>& colors)>;
    void forEach(const Take& take) const;

    const MosaicMembers& members_;
    const ColorMode mode_;
};

}  // namespace vexa
