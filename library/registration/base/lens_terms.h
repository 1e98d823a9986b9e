// The lens distortion of a camera in the form that adjustments and other programs expect.
#pragma once

#include "sensor/camera/prepared_camera.h"

namespace vexa {

// The polynomial from true places onto the film, whichever direction the camera describes. All terms are 0 when the
// distortion isn't corrected.
inline KonradyLens::Terms termsOntoFilm(IFrameXform5& camera) {
    KonradyLens::Terms terms{};
    VARIANT_BOOL isBent = VARIANT_FALSE;
    int32_t direction = 0;
    check(camera.get_Konrady(&isBent));
    check(camera.get_DistortionDirection(&direction));
    if (isBent && direction == 1) check(camera.QueryKonradyParameters(terms.data()));
    else if (isBent)
        // The polynomial from the film is subtracted, and these terms are added. The subtraction leaves no negative 0.
        for (double& term : terms = lensOf(camera).inverse()) term = 0 - term;
    return terms;
}

}  // namespace vexa
