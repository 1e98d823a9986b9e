// Finds the fiducial marks of a film camera at the edges of scanned photos. Each mark comes with a picture of it and
// its place on the film. Scans are rotated by quarter turns, lie a little askew, and have writing in their margins.
//
// A mark is searched around its expected place, and may seem to be at several spots. The spots that count are those
// that lie to each other as the marks do on the film, by an affine transformation, as film shrinks.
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
        bool isSeen = false;  // false: computed from the other marks
    };
    std::vector<Place> places;  // one for each mark
    size_t visibleCount = 0;
    double error = 0;  // root mean square error of the marks that are seen, in pixels
};

constexpr size_t fewestMarks = 4;  // any three spots fit any three marks

// `pixel` is the size of a pixel on the film. `turns` tells by how many quarter turns the scan was rotated,
// counterclockwise; empty when that isn't known. With fewer marks than `fewestMarks`, the result only tells how many
// belong together.
LocatedMarks locateMarks(const PixelSource& scan, std::span<const FilmMark> marks, double pixel,
                         std::optional<int> turns = {});

}  // namespace vexa
