// SENSRB, the record in the header of NITF images that tells position and attitude of the sensor. Its fields have fixed
// widths, and groups of them may be missing.
#pragma once

#include "platform/geometry/geodesy.h"
#include "sensor/camera/attitude.h"

#include <span>

namespace vexa {

struct SensrbFacts {
    double rows, columns;
    double rowView, columnView;  // fields of view in degrees
    Geocentric position;
    Attitude platform;  // relative to north, east and down
    Attitude sensor;    // relative to the platform
};

// Writes the facts into the record without changing its length. Facts whose group is missing are skipped; false when
// the group of the position's reference or of the angles is missing. Raises E_FAIL, and changes nothing, for a text
// that isn't a SENSRB record.
bool updateSensrb(std::span<char16_t> text, const SensrbFacts& facts);

}  // namespace vexa
