// The colours of a mosaic's members, and how they become the mosaic's own.
#pragma once

#include <vexa/colormap.h>

#include "mosaic/mosaic_members.h"

namespace vexa {

enum class ColorMode : int32_t {
    none,  // no member has any
    first,
    last,
    joined,  // all colours in one map; members get new codes where theirs mean others
};

class MemberColors {
public:
    MemberColors(const MosaicMembers& members, ColorMode mode) : members_(members), mode_(mode) {}

    Ref<IRasterColormap> of(const MosaicMember& member) const;
    // Of the first member that has any, or the last.
    Ref<IRasterColormap> any() const;
    // They begin with those that the mosaic was given. Members without colours keep their values; where the others have the
    // same ones, all do. Null without colours.
    Ref<IRasterColormap> joinedInto(const Ref<IRasterColormap>& given, std::vector<SourceBands>& images,
                                    rstPixelType type) const;

private:
    using Take = std::function<bool(size_t member, const Ref<IRasterColormap>& colors)>;
    void forEach(const Take& take) const;

    const MosaicMembers& members_;
    const ColorMode mode_;
};

}  // namespace vexa
