// The frame camera behind a photo, as far as the photo itself tells of it: where GPS had it, through which lens, and, of drones,
// how it was held. Such places are good to some metres, which is where registration begins.
#pragma once

#include <vexa/camera.h>

#include "platform/geometry/shape.h"

#include <cmath>
#include <map>
#include <string>

namespace vexa {

struct PhotoCamera {
    Coord place{};                      // longitude and latitude
    double altitude = 0, ground = 0;    // above the sea
    bool groundIsGuessed = false;       // the photo doesn't tell how high it was taken
    double roll = 0, pitch = -90;       // degrees; straight down unless the photo says more
    double heading = NAN;               // not-a-number when the photo doesn't tell
    double focalLength = 0, pixel = 0;  // in micrometres
    int32_t columns = 0, rows = 0;
    std::string name;

    // From EXIF texts, as files publish them, and those of XMP. Raises what is missing when they tell of no place or no lens.
    static PhotoCamera read(const std::map<std::string, std::string>& exif, std::string_view xmp, int32_t columns,
                            int32_t rows);
    static PhotoCamera of(const std::string& path);

    // In metres of the zone where it was taken. Angles are all 0 where the heading isn't known, which says that nobody knows any.
    void define(IFrameXform5& xform) const;
};

}  // namespace vexa
