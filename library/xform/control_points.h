// Pairs of points that a transform is fitted to: where they lie in the image, and where in the map.
#pragma once

#include "xform/through.h"

#include "platform/com/variant.h"

namespace vexa {

constexpr HRESULT E_TOO_FEW_POINTS = static_cast<HRESULT>(0x80048034);

std::vector<Coord> pointsOf(IPointCollection* points);
Ref<IPointCollection> newPoints(std::span<const Coord> points);

struct ControlPoints {
    std::vector<Coord> from, to;

    size_t size() const { return from.size(); }
    // Pairs with a coordinate that is no number are left out. Raises E_INVALIDARG for lists of different lengths.
    static ControlPoints of(IPointCollection* from, IPointCollection* to);
    static ControlPoints of(const Box2& from, const Box2& to);  // the corners, from the upper left clockwise
    ControlPoints swapped() const { return {to, from}; }
};

// What GetControlPoints answers: S_FALSE when there are none. Either list may be unwanted.
HRESULT give(IPointCollection** from, IPointCollection** to, const ControlPoints& points);

// How far points miss their targets: a row for each with x, y and the distance.
struct Residuals {
    std::vector<double> x, y, distance;
    double rms = 0;
    static Residuals between(std::span<const Coord> points, std::span<const Coord> targets);
    Variant table() const;
};

// Columns of equal length as a two-dimensional array of doubles, and back.
Variant tableOf(std::initializer_list<std::span<const double>> columns);
std::vector<std::vector<double>> columnsOf(const VARIANT& table);  // empty for what is no such array

// What the points are said to lie in, null and unknown ones left out.
Ref<ISpatialReference> knownReferenceOf(IUnknown* geometry);

}  // namespace vexa
