// The marks that a film camera leaves at the edges of its photos, found in scans of them. Each looks as in a picture of it and lies
// on the film where the camera has it; scans are turned by quarters, lie a little askew, and have writing in their margins.
//
// A mark is looked for around the place where it should be, and may seem to be at several. Those count that lie to one another as on
// the film: an affine transform says so, as film shrinks.
#pragma once

#include "matching/gray_image.h"
#include "platform/geometry/shape.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

struct FilmMark {
    Coord film;         // in millimetres, x to the right and y up
    GrayImage picture;  // with pixels as large as those of the scan
    Coord middle;       // of the mark, in the picture
};

struct LocatedMarks {
    struct Place {
        Coord pixel;          // of the scan, rows downwards
        double score = 0;     // from 0 to 1
        bool isSeen = false;  // else it is where the others tell
    };
    std::vector<Place> places;  // one a mark
    size_t seen = 0;
    double error = 0;  // root mean square of what those that are seen lie off, in pixels
};

constexpr size_t fewestMarks = 4;  // any three lie like any other three

// `pixel` is a pixel's size on the film. `turns`: how often the scan was turned by a quarter against the clock; none: that isn't
// known. With fewer marks than it takes the answer only tells how many belong together.
LocatedMarks locateMarks(const PixelSource& scan, std::span<const FilmMark> marks, double pixel,
                         std::optional<int> turns = {});

}  // namespace vexa
