#include "learning/export/label_images.h"

#include "learning/tile_frame.h"
#include "platform/geometry/shape_algebra.h"

#include <algorithm>

namespace vexa {
namespace {

OwnedPlane canvas(int32_t width, int32_t height, int32_t value) {
    OwnedPlane drawn(width, height, PT_U16);
    const auto view = drawn.plane().as<uint16_t>();
    std::fill_n(view.pixels, view.size(), static_cast<uint16_t>(value));
    view.valid.setAll();
    return drawn;
}

void draw(const ChipLabel& label, int32_t value, const OwnedPlane& on) {
    const auto view = on.plane().as<uint16_t>();
    PolygonRasterizer cells = pixelsIn(label.shape, view.width, view.height);
    for (PolygonRasterizer::Run run; cells.next(run);)
        std::fill(view.row(run.row) + run.first, view.row(run.row) + run.last + 1, static_cast<uint16_t>(value));
}

}  // namespace

bool hasContent(std::span<const Plane> planes) {
    return std::ranges::any_of(planes, [](const Plane& plane) {
        return visitPlane(plane, [](auto view) {
            bool found = false;
            view.forEachValid([&](const auto& value) { found = found || value != 0; });
            return found;
        });
    });
}

OwnedPlane imageOfClasses(const std::vector<ChipLabel>& labels, bool haveClasses, int32_t background, int32_t width,
                          int32_t height) {
    OwnedPlane drawn = canvas(width, height, background);
    for (const ChipLabel& label : labels) draw(label, haveClasses ? label.value : 1, drawn);
    return drawn;
}

std::vector<OwnedPlane> imageOfEach(const std::vector<const ChipLabel*>& labels, int32_t width, int32_t height) {
    constexpr size_t most = 65535;  // numbers of 16 bits
    std::vector<std::vector<const ChipLabel*>> bands;
    for (const ChipLabel* label : labels) {
        const auto isApart = [&](const ChipLabel* other) {
            return !extentOf(label->shape).touches(extentOf(other->shape)) ||
                   related(label->shape, Relation::disjoint, other->shape);
        };
        const auto free = std::ranges::find_if(
            bands, [&](const auto& band) { return band.size() < most && std::ranges::all_of(band, isApart); });
        if (free == bands.end()) bands.push_back({label});
        else free->push_back(label);
    }
    std::vector<OwnedPlane> drawn;
    for (const auto& band : bands) {
        OwnedPlane plane = canvas(width, height, 0);
        for (size_t k = 0; k < band.size(); ++k) draw(*band[k], static_cast<int32_t>(k + 1), plane);
        if (hasContent({&plane.plane(), 1})) drawn.push_back(std::move(plane));
    }
    return drawn;
}

}  // namespace vexa
