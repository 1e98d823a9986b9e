/*
 * Moves places between the ground and the pixels of an image, to tell where the image shows them
 * and how height displaces them. Without a model, places stay unchanged.
 */
#include "color/points/image_sight.h"

#include "xform/through.h"

namespace vexa {

void toShown(const SensorView& view, std::span<WKSPointZ> ground) {
    if (!view.model()) return;
    // An unknown size sets no limit.
    const auto endOf = [](int32_t count) { return count > 0 ? count - 0.5 : INFINITY; };
    const Box2 seen = view.betweenMarks().value_or(Box2{-0.5, -0.5, endOf(view.columns()), endOf(view.rows())});
    view.toPixels(ground);
    for (WKSPointZ& pixel : ground) {
        if (!(pixel.x > seen.xMin && pixel.y > seen.yMin && pixel.x < seen.xMax && pixel.y < seen.yMax))
            pixel.x = pixel.y = NAN;
        pixel.z = noHeight;
    }
    view.toMap(ground);
}

void raise(const SensorView& view, std::span<WKSPointZ> ground, double by) {
    if (!view.model()) return;
    view.toPixels(ground);
    std::vector<WKSPointZ> known(ground.begin(), ground.end());
    view.toMap(known);
    // x and y are still pixels here; only the height is replaced, so each pixel is projected onto
    // raised ground.
    for (size_t i = 0; i < ground.size(); ++i) ground[i].z = known[i].z + by;
    view.toMap(ground);
}

}  // namespace vexa
