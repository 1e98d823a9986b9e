// How alike two pieces of images are, and where a piece of one lies in another. There is one score for all: from -1 (a
// negative) to 1, whatever the brightness and contrast of either. Holes take no part in it. A flat piece is like nothing, 0:
// else water would match everywhere. Pixels may have any range of values.
#pragma once

#include "matching/gray_image.h"
#include "platform/geometry/shape.h"

namespace vexa {

struct Spot {
    double column = 0, row = 0, correlation = 0;
};

double correlation(const GrayImage& a, const GrayImage& b);  // of one size

// How much the pixels of a piece differ: the root mean square from their mean.
double spreadOf(const GrayImage& piece);

// For each place at which all of the pattern lies inside of the image; pixel (0, 0) has the score of the two upper left
// corners together.
GrayImage correlations(const GrayImage& pattern, const GrayImage& image);
// Where its upper left corner lies best; -1 and no place when it doesn't fit in.
Spot findPattern(const GrayImage& pattern, const GrayImage& image);

// What lies around the middle pixel (columns / 2, rows / 2) of a chip is looked for in an image: up to `most` spots that show
// it with a score above 0.6, the best first. Large images are searched in small copies first; what shows only there, as the middle of
// a large painted cross is plain white, keeps its place from there.
std::vector<Spot> SearchChipGlobal(const GrayImage& chip, const GrayImage& image, size_t most = 3);
// Where it lies on a line, more or less. The direction has length 1, and its y points up.
std::vector<Spot> SearchAlongDirection(const GrayImage& chip, const GrayImage& image, Coord estimate, Coord direction,
                                       size_t most = 3);
// Near an estimate; so many pixels along the line and across it, on both sides.
std::vector<Spot> SearchAlongDirectionLocal(const GrayImage& chip, const GrayImage& image, Coord estimate,
                                            Coord direction, size_t most = 3, int32_t along = 17, int32_t across = 3);

// Half as large: each pixel is the mean of those around it, the nearer the more. Pixel x stands for 2x + 1.
GrayImage Downsample2x(const GrayImage& image);

}  // namespace vexa
