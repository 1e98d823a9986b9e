// Computes the forward transform of models that are exact only in reverse (map to image): a first guess is moved until
// the reverse transform leads from it to the image point.
#pragma once

#include "xform/through.h"

namespace vexa {

struct Refinement {
    double tolerance = 0.02;  // in pixels
    int rounds = 32;
};

// Replaces image points by places on the ground, with heights if the transform knows them. `xform` needs
// IGeodataXform2; its own forward direction gives the first guess. Points without a place become not-a-number.
void refineForward(IGeodataXform& xform, std::span<WKSPointZ> points, const Refinement& refinement = {});

}  // namespace vexa
