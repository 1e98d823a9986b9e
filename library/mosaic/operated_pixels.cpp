/*
 * Merges blocks by asking the host's operator for the value of each pixel that is valid in both.
 * mergePlane finds these pixels and copies the others itself, so the operator isn't asked about
 * them. For each plane the operator first gets the plane's index, then the start of the source if
 * it has IMosaicOperator3, then the pixels.
 */
#include "mosaic/operated_pixels.h"

#include "mosaic/overlap.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"

namespace vexa {

void mergeByOperator(IMosaicOperator& mosaicOperator, IPixelBlock* source, IPixelBlock* destination, int32_t x,
                     int32_t y) {
    const auto preciseOperator = queryAs<IMosaicOperator2>(&mosaicOperator);
    const auto told = queryAs<IMosaicOperator3>(&mosaicOperator);
    const std::vector<Plane> sourcePlanes = planesOf(source), targetPlanes = planesOf(destination);
    for (size_t i = 0; i < targetPlanes.size(); ++i) {
        check(mosaicOperator.put_Plane(static_cast<int32_t>(i)));
        if (told) check(told->BeginSource(x, y, source, destination));
        visitPlane(targetPlanes[i], [&]<class T>(const PlaneView<T>& whole) {
            // uint32_t is left out because its values above 2147483647 don't fit into the int32_t
            // of Combine.
            constexpr bool fits = std::is_integral_v<T> && !std::is_same_v<T, uint32_t>;
            if (whole.elements != 1 || (!fits && !preciseOperator))
                fail(E_NOTIMPL, "The mosaic's operator doesn't combine such pixels.");
            mergePlane(sourcePlanes.at(i).as<T>(), whole, x, y, [&](size_t at, T* old, const T* next, size_t count) {
                // The index counts in the destination: with a width of 12, 27 is row 2, column 3.
                // A run stays within one row, so counting the column up is enough.
                const auto row = static_cast<int32_t>(at / static_cast<size_t>(whole.width));
                auto column = static_cast<int32_t>(at % static_cast<size_t>(whole.width));
                for (size_t k = 0; k < count; ++k, ++column) {
                    if constexpr (fits) {
                        int32_t pixel = old[k];
                        check(mosaicOperator.Combine(column, row, next[k], &pixel));
                        old[k] = pixelValue<T>(pixel);
                    } else {
                        double pixel = static_cast<double>(old[k]);
                        check(preciseOperator->CombineDouble(column, row, static_cast<double>(next[k]), &pixel));
                        old[k] = pixelValue<T, Rounding::cut>(pixel);
                    }
                }
            });
        });
    }
}

}  // namespace vexa
