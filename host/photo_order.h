// Lays photos that look aside below all others. A single one, taken of the site before the flight, would otherwise cover
// much of the map, with houses that lie on their sides across the streets.
//
// Images are sorted by the field MinPS, which is 0 unless users sort them by it. The photos that look down get a value closer
// to 0 than the size of any cell. Those that look aside keep their 0, so they stay above images that are added later, such as
// a satellite image behind all photos.
#pragma once

#include "host/registration_tables.h"

namespace host {

void layObliquePhotosBelow(const RegistrationTables& tables);  // by the angles of the last adjustment
void restorePhotoOrder(const RegistrationTables& tables);      // to that before any adjustment

}  // namespace host
