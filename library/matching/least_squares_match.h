// Finds what lies at a place of one image in another, to a small part of a pixel: the piece around it is moved, turned,
// stretched and made brighter until it shows the other image as well as it can. It must start within a few pixels.
#pragma once

#include "matching/correlation.h"
#include "platform/geometry/planar.h"

#include <optional>

namespace vexa {

struct LeastSquaresOptions {
    int32_t half = 10;        // of the piece, besides the pixel in its middle
    double tolerance = 0.01;  // pixels; smaller steps are none
    double farthest = 4;      // pixels from the start; further away lies something else
    Affine shape;             // how the piece is turned and stretched there, as far as known; its shift doesn't count
    int32_t rings = 0;        // how many squares of starts around the estimate, 3 pixels apart, are tried too
};

// The place, with the score of the piece there. Nothing when it doesn't settle, for lack of texture or of likeness, or lies
// for the most part outside. Places may lie between pixels in both images.
std::optional<Spot> LeastSquaresMatch(const GrayImage& from, Coord place, const GrayImage& to, Coord estimate,
                                      const LeastSquaresOptions& options = {});

}  // namespace vexa
