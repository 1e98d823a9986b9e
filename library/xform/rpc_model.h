// The rational polynomial model (RPC) of a satellite image: line and sample are ratios of cubic polynomials in
// longitude, latitude and height. Suppliers deliver it with their scenes, and it can be fitted to any other model.
//
// Image points are relative to the centre of the first pixel: x is the sample, y the negative line. Map points are in
// degrees, with heights in metres.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/shape.h"

#include <array>
#include <span>

namespace vexa {

// The 20 terms of a polynomial, in the published order. x is the longitude, y the latitude and z the height, all scaled
// to about -1 to 1.
void rpcTerms(double x, double y, double z, double* twenty);

class RpcModel {
public:
    // The coefficients in the published order: offsets of line, sample, latitude, longitude and height, their scales,
    // then 20 coefficients each for the line's numerator and denominator and the sample's numerator and denominator.
    std::array<double, 90> values{};

    bool operator==(const RpcModel&) const = default;
    bool isSet() const { return values[7] != 0 && values[8] != 0 && values[9] != 0; }
    double height() const { return values[4]; }  // the middle of the scene's heights
    // Samples and lines; the scales are half of them.
    Coord imageSize() const { return {2 * values[6], 2 * values[5]}; }

    // Heights stay as they are. Any range of longitudes is accepted; results lie around the scene's own. `toMap` is
    // solved by iteration; points that have no place on the ground become not-a-number.
    void toImage(std::span<WKSPointZ> points) const;
    void toMap(std::span<WKSPointZ> points) const;

    // Fits a model to pairs of ground and image points; pairs with not-a-number are ignored. With few pairs the model
    // has fewer terms. Raises E_TOO_FEW_POINTS below 8 pairs, and E_FAIL when the error is above 5 pixels. Points on
    // both sides of the date line are brought together.
    static RpcModel fit(std::span<const WKSPointZ> ground, std::span<const Coord> image);
    // Fits a model to ground coordinates that aren't longitudes.
    static RpcModel fitPlain(std::span<const WKSPointZ> from, std::span<const Coord> to);
};

}  // namespace vexa
