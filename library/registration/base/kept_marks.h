// The fiducial marks that were found in a scanned film (registration/pairs/film_marks.h), as they are stored with the
// image.
#pragma once

#include <vexa/unknown.h>

#include "platform/geometry/shape.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

struct KeptMark {
    Coord pixel, film;  // rows downwards; in millimetres, y up
    double score = 0;
    bool isSeen = true;  // false: computed from the other marks
};
std::vector<KeptMark> keptMarks(IUnknown* image);  // empty when none were found
void keepMarks(IUnknown* image, std::span<const KeptMark> marks);

// The area between the marks, in pixels. Nothing for images without marks.
std::optional<Box2> betweenKeptMarks(IUnknown* image);

}  // namespace vexa
