/*
 * Splits planes into planes with one real number for each pixel. The constructor passes real
 * planes on as they are. For the others it makes copies: amplitudes first if the pixels are
 * complex, then one plane for each element. The copies live in ownedPlanes_, so the views that
 * planes() gives must not outlive the object.
 */
#include "statistics/real_planes.h"

#include "platform/raster_core/convert.h"

#include <optional>

namespace vexa {
namespace {

OwnedPlane withMaskOf(const Plane& plane, rstPixelType type) {
    OwnedPlane made(plane.width, plane.height, type);
    std::memcpy(made.plane().mask.data(), plane.mask.data(), BitMask::bytesFor(plane.size()));
    return made;
}

OwnedPlane amplitudesOf(const Plane& plane) {
    const int elements = elementCount(plane.type);
    // The element count goes above the low byte of the type: 3 elements give 768 | PT_F64, a
    // single one plain PT_F64.
    OwnedPlane made = withMaskOf(plane, elements > 1 ? elements << 8 | PT_F64 : PT_F64);
    ComputeAmplitude(plane.pixels, static_cast<double*>(made.plane().pixels), plane.type,
                     plane.size() * static_cast<size_t>(elements));
    return made;
}

OwnedPlane elementOf(const Plane& plane, int element) {
    OwnedPlane elementPlane = withMaskOf(plane, elementType(plane.type));
    visitPlane(plane, [&](auto view) {
        const auto* const from = view.pixels + element;
        auto* const to = static_cast<decltype(view.pixels)>(elementPlane.plane().pixels);
        // The elements of a pixel lie side by side: with 3 of them, element 1 is read at places 1,
        // 4, 7.
        for (size_t i = 0; i < view.size(); ++i) to[i] = from[i * static_cast<size_t>(view.elements)];
    });
    return elementPlane;
}

}  // namespace

RealPlanes::RealPlanes(std::span<const Plane> planes) {
    for (const Plane& plane : planes) {
        if (isReal(plane.type)) {
            planes_.push_back(plane);
            continue;
        }
        std::optional<OwnedPlane> amplitudes;
        if (isComplex(plane.type)) amplitudes = amplitudesOf(plane);
        const Plane& numbers = amplitudes ? amplitudes->plane() : plane;
        for (int element = 0; element < elementCount(plane.type); ++element)
            planes_.push_back(ownedPlanes_.emplace_back(elementOf(numbers, element)).plane());
    }
}

}  // namespace vexa
