// The marks of a film camera that were found in an image (registration/pairs/film_marks.h), as they are kept with it.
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
    bool isSeen = true;  // else it is where the others tell
};
std::vector<KeptMark> keptMarks(IUnknown* image);  // none where none were found
void keepMarks(IUnknown* image, std::span<const KeptMark> marks);

// What lies between them, in pixels. Nothing is known of images without marks.
std::optional<Box2> betweenKeptMarks(IUnknown* image);

}  // namespace vexa
