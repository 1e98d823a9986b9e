// Flights whose recorded heights don't fit together. Many drones count heights from the air pressure at take-off: they
// are good within a flight, but those of the next may all be some metres higher. Where both overlap, the block would
// tilt.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

// Brings the recorded heights of all flights to one level, which the most exact ones determine most. A flight begins
// where the height jumps from one image to the next, compared with `found`, the block as an adjustment has left it;
// that may be tilted as a whole. Images that aren't `placed` there keep their heights. Returns whether there was such a
// jump.
bool alignFlights(std::vector<KnownPlace>& centres, const std::vector<KnownTurn>& turns, const Block& found);

}  // namespace vexa
