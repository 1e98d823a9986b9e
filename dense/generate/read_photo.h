// Reads a photo that the option file names, whether it is a file of pixels or a stored chain of functions.
#pragma once

#include "dense/generate/photo.h"

namespace vexa {

// `image` has the path ("name") and the camera ("XF"). Without colours, the photo has one band. Errors name it as users
// know it.
Photo readPhoto(const Json& image, bool withColors);

}  // namespace vexa
