// The rational polynomial model of a satellite image: its line and its sample are ratios of cubic polynomials in longitude,
// latitude and height. Suppliers hand it out with their scenes, and it can be fitted to any other model.
//
// Image points count in samples to the right and lines down, from the centre of the first pixel: x is the sample, y the
// negated line. Map points are in degrees, with heights in metres.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/shape.h"

#include <array>
#include <span>

namespace vexa {

// What the 20 coefficients of a polynomial are multiplied with, in the published order; x is the longitude, y the latitude, z the
// height, all brought to about -1 to 1.
void rpcTerms(double x, double y, double z, double* twenty);

class RpcModel {
public:
    // In the order of the published records: offsets of line, sample, latitude, longitude and height, their scales, and 20
    // coefficients each for line (numerator, denominator) and sample (numerator, denominator).
    std::array<double, 90> values{};

    bool operator==(const RpcModel&) const = default;
    bool isSet() const { return values[7] != 0 && values[8] != 0 && values[9] != 0; }
    double height() const { return values[4]; }                         // in the middle of the scene
    Coord imageSize() const { return {2 * values[6], 2 * values[5]}; }  // samples and lines: the scales are half of it

    // Heights stay as they are. Longitudes may lie in any turn, and come back around the scene's. The way to the map is
    // searched for; points that no ground leads to become not-a-number.
    void toImage(std::span<WKSPointZ> points) const;
    void toMap(std::span<WKSPointZ> points) const;

    // The model that comes closest to pairs of ground and image points; pairs that aren't numbers don't count. With few
    // pairs it has fewer terms. Raises E_TOO_FEW_POINTS below 8 pairs, E_FAIL when it misses them by more than 5 pixels.
    // Places on both sides of 180 degrees lie side by side.
    static RpcModel fit(std::span<const WKSPointZ> ground, std::span<const Coord> image);
    static RpcModel fitPlain(std::span<const WKSPointZ> from, std::span<const Coord> to);  // where x isn't a longitude
};

}  // namespace vexa
