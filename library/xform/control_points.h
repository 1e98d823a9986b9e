// Control points for fitting transforms: pairs of image and map points.
#pragma once

#include "xform/through.h"

#include "platform/com/variant.h"

namespace vexa {

constexpr HRESULT E_TOO_FEW_POINTS = static_cast<HRESULT>(0x80048034);

std::vector<Coord> pointsOf(IPointCollection* points);
std::vector<WKSPointZ> highPointsOf(IPointCollection* points);  // raises E_INVALIDARG if they can't have heights
Ref<IPointCollection> newPoints(std::span<const Coord> points);

struct ControlPoints {
    std::vector<Coord> from, to;

    size_t size() const { return from.size(); }
    // Leaves out pairs with a coordinate that is not-a-number. Raises E_INVALIDARG for lists of different lengths.
    static ControlPoints of(IPointCollection* from, IPointCollection* to);
    // The corners of two boxes, from the upper left clockwise.
    static ControlPoints of(const Box2& from, const Box2& to);
    ControlPoints inReverse() const { return {to, from}; }
};

// The answer of GetControlPoints; S_FALSE when there are no points. Either list may be null.
HRESULT give(IPointCollection** from, IPointCollection** to, const ControlPoints& points);

// The residuals of a fit: x, y and the distance for each point.
struct Residuals {
    std::vector<double> x, y, distance;
    double rms = 0;
    static Residuals fromDifferences(std::span<const Coord> points, std::span<const Coord> targets);
    Variant table() const;
};

// Converts columns of equal length to a two-dimensional array of doubles, and back.
Variant tableOf(std::initializer_list<std::span<const double>> columns);
std::vector<std::vector<double>> columnsOf(const VARIANT& table);  // empty for anything but such an array

// The spatial reference of a geometry; null if it has none or an unknown one.
Ref<ISpatialReference> knownReferenceOf(IUnknown* geometry);

}  // namespace vexa
