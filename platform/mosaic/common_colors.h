// One palette for the images of a catalog. Classes are told by their codes, so these stay as they are where the images'
// palettes don't contradict one another: one that has no colour for a code leaves it to the others.
#pragma once

#include "platform/raster_store/raster_info.h"

namespace vexa {

class CommonColors {
public:
    void add(const Colors& palette);
    // False: a code means different colours in two images.
    bool agree() const { return agree_; }
    const Colors& colors() const { return colors_; }

private:
    Colors colors_;
    std::vector<bool> isKnown_;
    bool agree_ = true;
};

}  // namespace vexa
