#include "color/points/found_again.h"

namespace vexa {

GrayImage grayOf(const Plane& plane) {
    GrayImage image(plane.width, plane.height);
    visitPlane(plane, [&](auto view) {
        view.valid.forEachRun(true, 0, view.size(), [&](size_t first, size_t end) {
            for (size_t i = first; i < end; ++i) image.pixels[i] = static_cast<float>(view.pixels[i]);
        });
    });
    return image;
}

std::optional<Spot> findAgain(const GrayImage& chip, const GrayImage& image, Coord expected, Coord shift,
                              int32_t reach) {
    constexpr int32_t across = 5;
    const double length = std::hypot(shift.x, shift.y);
    const bool isLine = length > 1;
    const int32_t side = static_cast<int32_t>(std::ceil(std::hypot(reach, isLine ? across : reach))) + chipHalf + 1;
    const CellWindow around{static_cast<int64_t>(std::floor(expected.x)) - side,
                            static_cast<int64_t>(std::floor(expected.y)) - side, 2 * side + 1, 2 * side + 1};
    const auto found = SearchAlongDirectionLocal(
        chip, image.part(around),
        {expected.x - static_cast<double>(around.column), expected.y - static_cast<double>(around.row)},
        isLine ? Coord{shift.x / length, -shift.y / length} : Coord{1, 0}, 1, reach, isLine ? across : reach);
    if (found.empty()) return {};
    return Spot{found[0].column + static_cast<double>(around.column), found[0].row + static_cast<double>(around.row),
                found[0].correlation};
}

int32_t reachOf(double spacing) { return static_cast<int32_t>(std::clamp(spacing / 2 - 7, 18.0, 51.0)); }

}  // namespace vexa
