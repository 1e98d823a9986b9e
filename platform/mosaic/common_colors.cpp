#include "platform/mosaic/common_colors.h"

#include <algorithm>

namespace vexa {
namespace {

// Compares without opacity: files make the colour of their NoData code transparent, and other files may have data of
// that code.
bool sameColor(const ColorEntry& a, const ColorEntry& b) {
    return a.red == b.red && a.green == b.green && a.blue == b.blue;
}
bool isBlack(const ColorEntry& color) { return sameColor(color, {0, 0, 0}); }

}  // namespace

// Files pad their palettes with black, after the last colour and in gaps. Black therefore counts as a colour only where
// exactly one code before the last colour has it.
void CommonColors::add(const Colors& palette) {
    const auto end = std::find_if_not(palette.rbegin(), palette.rend(), isBlack).base();
    const bool isFilled = std::count_if(palette.begin(), end, isBlack) > 1;
    if (palette.size() > colors_.size()) {
        colors_.resize(palette.size(), {0, 0, 0});
        isKnown_.resize(palette.size());
    }
    size_t code = 0;
    for (auto color = palette.begin(); color != end; ++color, ++code) {
        if (isFilled && isBlack(*color)) continue;
        if (isKnown_[code] && !sameColor(colors_[code], *color)) agree_ = false;
        if (!isKnown_[code] || color->alpha > colors_[code].alpha) colors_[code] = *color;
        isKnown_[code] = true;
    }
}

}  // namespace vexa
