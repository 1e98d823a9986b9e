// Least-squares matching (Förstner 1982, Gruen 1985): finds a place of one image in another, to a small fraction of a
// pixel. The piece around the place is moved by an affine transformation and adjusted in brightness and contrast until
// it fits the other image. The estimate must be good to a few pixels.
#pragma once

#include "matching/correlation.h"
#include "platform/geometry/planar.h"

#include <optional>

namespace vexa {

struct LeastSquaresOptions {
    int32_t half = 10;        // half the piece's width, without the pixel in the middle
    double tolerance = 0.01;  // in pixels; the first smaller step ends the iteration
    double maxDistance = 4;   // in pixels from the start; what lies further away is something else
    Affine shape;             // the approximate rotation and scale from one image to the other; its shift isn't used
    int32_t rings = 0;        // rings of further starts around the estimate, 3 pixels apart
};

// The matched place with its correlation. No result when the iteration doesn't converge, for lack of texture or of
// likeness, or when most of the piece lies outside. Places may lie between pixels in both images.
std::optional<Spot> LeastSquaresMatch(const GrayImage& from, Coord place, const GrayImage& to, Coord estimate,
                                      const LeastSquaresOptions& options = {});

}  // namespace vexa
