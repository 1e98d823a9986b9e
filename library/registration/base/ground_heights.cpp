/*
 * Reads the ground below an area once as a coarse grid, takes the extremes from that grid and the
 * mean from 32 by 32 samples spread over it. Without a raster, an area or heights in it there is
 * no result.
 */
#include "registration/base/ground_heights.h"

#include "platform/raster_store/raster_input.h"

namespace vexa {

std::optional<GroundHeights> GroundHeights::of(IUnknown* elevation, const Box2& area, const SpatialReference& map,
                                               const GroundScale& scale) {
    if (!elevation || area.isEmpty()) return std::nullopt;
    constexpr double parts = 256;  // cells along a side; more wouldn't change the mean
    const auto ground = Ground::readArea(rasterBehind(Variant(Ref(elevation))).get(), area,
                                         {area.width() / parts, area.height() / parts}, newReference(map).get(), scale);
    const auto [lowest, highest] = ground->heightsIn(area);
    double sum = 0, count = 0;
    // Samples lie in the middle of 32 equal strips, from 0.5/32 to 31.5/32 of each side, so none
    // falls on the border. Those without a height count neither in the sum nor in the divisor.
    for (double x = 0.5; x < 32; ++x)
        for (double y = 0.5; y < 32; ++y)
            if (const double height =
                    ground->heightAt({area.xMin + area.width() * x / 32, area.yMin + area.height() * y / 32});
                isHeight(height)) {
                sum += height;
                ++count;
            }
    if (count == 0 || !isHeight(lowest)) return std::nullopt;
    return GroundHeights{sum / count, lowest, highest};
}

}  // namespace vexa
