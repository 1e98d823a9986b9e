// Finds the ground below adjusted points. Some of these lie on roofs, walls and trees. A map of photos that are drawn
// over such heights shows straight edges as waves.
//
// First, a stiff surface is laid over the points, which rather passes below some of them than above others. Then it
// becomes supple, and all points near to it shape it in detail. As this brings it closer to their neighbours, it grows
// up slopes, ridges and terraces. In the end, only what has steep sides all around still stands out. Beside that, the
// lowest points shape the surface, since others may lie half way up its sides. Near is what lies less above the surface
// than the points are apart, as smaller shapes don't show in them.
//
// Two photos that were taken almost from one place, as while a drone turns, leave heights open by metres. The surface
// passes such a point within its error. A point whose error is larger than the distance to its neighbours doesn't tell
// whether it stands out, so that it draws the surface up as much as down.
//
// Even good heights are some centimetres off. Along edges that aren't clearly bent, the surface is smoothed as far as
// the errors allow. Exact points change nothing there.
#pragma once

#include <vexa/geometry.h>

#include <span>
#include <vector>

namespace vexa {

// Returns the height of the ground at each point. Places and heights are in metres, and no two points are in one place.
// `errors` are the standard deviations of the heights; without them, all are exact.
std::vector<double> groundBelow(std::span<const WKSPointZ> points, std::span<const double> errors = {});

// Returns the heights of the points themselves. Those that are too uncertain to show any shape follow the others.
std::vector<double> steadyHeights(std::span<const WKSPointZ> points, std::span<const double> errors);

}  // namespace vexa
