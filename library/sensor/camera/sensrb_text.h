// The text in which exchanged images tell where their sensor was and how it looked ("SENSRB", a record of their headers): fields
// of fixed widths in groups that may be missing.
#pragma once

#include "platform/geometry/geodesy.h"
#include "sensor/camera/attitude.h"

#include <span>

namespace vexa {

struct SensrbFacts {
    double rows, columns;
    double rowView, columnView;  // fields of view in degrees
    Geocentric position;
    Attitude platform;  // among north, east and down
    Attitude sensor;    // on its platform
};

// Writes them in place. What the text has no room for stays as it is; false when that is the place's reference or the angles.
// Raises E_FAIL, and changes nothing, for what is no such text.
bool updateSensrb(std::span<char16_t> text, const SensrbFacts& facts);

}  // namespace vexa
