// The frame camera behind a photo, as far as the photo itself tells of it: where GPS had it, through which lens, and, of drones,
// how it was held. Such places are good to some metres, which is where registration begins.
#pragma once

#include <vexa/camera.h>

#include "platform/geometry/shape.h"

#include <map>
#include <optional>
#include <string>

namespace vexa {

struct PhotoCamera {
    Coord place{};                              // longitude and latitude
    double altitude = 0, ground = 0;            // above the sea
    double roll = 0, pitch = -90, heading = 0;  // degrees; straight down unless the photo says more
    double focalLength = 0, pixel = 0;          // in micrometres
    int32_t columns = 0, rows = 0;
    std::string name;

    // From EXIF texts, as files publish them, and those of XMP. None when they tell of no place or no lens.
    static std::optional<PhotoCamera> read(const std::map<std::string, std::string>& exif, std::string_view xmp,
                                           int32_t columns, int32_t rows);
    static std::optional<PhotoCamera> of(const std::string& path);

    void define(IFrameXform5& xform) const;  // in metres of the zone where it was taken
};

}  // namespace vexa
