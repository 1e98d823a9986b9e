// The frame camera of a photo as its own metadata describes it: GPS position, lens, and, for drones, the attitude of
// the gimbal. Such positions are good to some metres, enough as the first guess of registration.
#pragma once

#include <vexa/camera.h>

#include "platform/geometry/shape.h"
#include "sensor/camera/frame_camera.h"

#include <cmath>
#include <map>
#include <string>

namespace vexa {

// Property of a camera model (IFrameXform3::SetCustomProperty): the focal length that was measured in this very lens, in
// the unit of the film. `get_FocalLength` gives the one of all cameras of a kind. Only photos with an exact place have it.
inline constexpr auto measuredFocalLength = "MeasuredFocalLength";

struct PhotoCamera {
    Coord place{};                      // longitude and latitude
    double altitude = 0, ground = 0;    // metres above the sea
    Vector3 deviations{NAN, NAN, NAN};  // metres to the east, north and up, of places that a base station corrected
    bool groundIsGuessed = false;       // the photo doesn't tell its height above the ground
    double roll = 0, pitch = -90;       // degrees; straight down unless the photo says more
    double heading = NAN;               // not-a-number when the photo doesn't tell it
    double focalLength = 0, pixel = 0;  // in micrometres
    double measuredLength = NAN;        // the same of this very lens; told only if a base station corrected the place
    int32_t columns = 0, rows = 0;
    std::string name;

    // Reads the metadata: EXIF entries as files publish them, and the text of the XMP packet. Raises E_FAIL when
    // position or lens is missing.
    static PhotoCamera fromMetadata(const std::map<std::string, std::string>& exif, std::string_view xmp,
                                    int32_t columns, int32_t rows);
    static PhotoCamera of(const std::string& path);

    // Sets the camera in metres of its UTM zone. All angles are 0 when the heading isn't known, which marks them as
    // unknown.
    void define(IFrameXform5& xform) const;
};

}  // namespace vexa
