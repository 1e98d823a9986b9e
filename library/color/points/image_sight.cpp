#include "color/points/image_sight.h"

#include "xform/through.h"

namespace vexa {

void toShown(const SensorView& view, std::span<WKSPointZ> ground) {
    if (!view.model()) return;
    view.toPixels(ground);
    const auto isInside = [](double at, int32_t count) { return at > -0.5 && (count == 0 || at < count - 0.5); };
    for (WKSPointZ& pixel : ground) {
        if (!isInside(pixel.x, view.columns()) || !isInside(pixel.y, view.rows())) pixel.x = pixel.y = NAN;
        pixel.z = noHeight;
    }
    view.toMap(ground);
}

void raise(const SensorView& view, std::span<WKSPointZ> ground, double by) {
    if (!view.model()) return;
    view.toPixels(ground);
    std::vector<WKSPointZ> known(ground.begin(), ground.end());
    view.toMap(known);
    for (size_t i = 0; i < ground.size(); ++i) ground[i].z = known[i].z + by;
    view.toMap(ground);
}

}  // namespace vexa
