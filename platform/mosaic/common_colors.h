// One palette for the images of a catalog. Classes are identified by their codes, so codes are kept as long as no two
// palettes give a code different colours. A code that a palette leaves out never contradicts another palette.
#pragma once

#include "platform/raster_store/raster_info.h"

namespace vexa {

class CommonColors {
public:
    void add(const Colors& palette);
    // False when a code means different colours in two images.
    bool agree() const { return agree_; }
    const Colors& colors() const { return colors_; }

private:
    Colors colors_;
    std::vector<bool> isKnown_;
    bool agree_ = true;
};

}  // namespace vexa
