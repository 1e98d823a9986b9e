// Normalised cross-correlation: how alike two pieces of images are, and where a piece of one image lies in another.
// Scores run from -1 (a negative) to 1, whatever the brightness and contrast of either image. Holes take no part. Flat
// pieces score 0, or water would match everywhere. Pixels may have any range of values.
#pragma once

#include "matching/gray_image.h"
#include "platform/geometry/shape.h"

namespace vexa {

struct Spot {
    double column = 0, row = 0, correlation = 0;
};

double correlation(const GrayImage& a, const GrayImage& b);  // both have the same size

// The standard deviation of a piece's pixels.
double spreadOf(const GrayImage& piece);

// The score of the pattern at each position where all of it lies inside the image. Pixel (0, 0) has the score with both
// upper left corners on top of each other.
GrayImage correlations(const GrayImage& pattern, const GrayImage& image);
// The best position of the pattern's upper left corner. The score is -1 when the pattern doesn't fit into the image.
Spot findPattern(const GrayImage& pattern, const GrayImage& image);

// Searches an image for the middle of a chip (pixel columns / 2, rows / 2). Returns up to `most` spots with a score
// above 0.6, the best first. Large images are searched in overviews first. A pattern that is plain at full resolution,
// like the white middle of a large painted cross, keeps the position from the overview.
std::vector<Spot> SearchChipGlobal(const GrayImage& chip, const GrayImage& image, size_t most = 3);
// Searches along a line through the estimate. The direction has length 1, and its y points up.
std::vector<Spot> SearchAlongDirection(const GrayImage& chip, const GrayImage& image, Coord estimate, Coord direction,
                                       size_t most = 3);
// Searches near the estimate only: so many pixels along the line and across it, to both sides.
std::vector<Spot> SearchAlongDirectionLocal(const GrayImage& chip, const GrayImage& image, Coord estimate,
                                            Coord direction, size_t most = 3, int32_t along = 17, int32_t across = 3);

// Halves the image with a kernel of 1, 2, 1 along each axis. Pixel x of the result lies at 2x + 1 in the image.
GrayImage Downsample2x(const GrayImage& image);

}  // namespace vexa
