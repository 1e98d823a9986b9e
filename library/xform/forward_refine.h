// The way to the map of a transform that is exact only into the image: a first guess is moved until the exact way back
// leads from there to the image point.
#pragma once

#include "xform/through.h"

namespace vexa {

struct Refinement {
    double tolerance = 0.02;  // in pixels
    int rounds = 32;
};

// Image points become places on the ground, with its heights where the transform knows them. `xform` needs
// IGeodataXform2; its own way forward gives the first guess. Points without a place become not-a-number.
void refineForward(IGeodataXform& xform, std::span<WKSPointZ> points, const Refinement& how = {});

}  // namespace vexa
