/*
 * Cuts a window around the expected place out of an image, searches it for the chip, and converts
 * the best place back to pixels of the whole image.
 */
#include "color/points/found_again.h"

namespace vexa {

GrayImage grayOf(const Plane& plane) {
    GrayImage image(plane.width, plane.height);
    visitPlane(plane, [&](auto view) {
        view.mask.forEachRun(true, 0, view.size(), [&](size_t first, size_t end) {
            for (size_t i = first; i < end; ++i) image.pixels[i] = static_cast<float>(view.pixels[i]);
        });
    });
    return image;
}

std::optional<Spot> findAgain(const GrayImage& chip, const GrayImage& image, Coord expectedPlace, Coord shift,
                              int32_t reach) {
    constexpr int32_t halfWidth = 5;
    const double length = std::hypot(shift.x, shift.y);
    // A shift of up to one pixel gives no useful direction, and one of 0 couldn't be divided by
    // its length.
    const bool isLine = length > 1;
    // Reaches the corners of the strip however it is turned, plus half a chip. For a line and a
    // reach of 18, hypot(18, 5) is rounded up to 19, so the side is 25 and the window 51 pixels
    // wide.
    const int32_t side = static_cast<int32_t>(std::ceil(std::hypot(reach, isLine ? halfWidth : reach))) + chipHalf + 1;
    const CellWindow searchWindow{static_cast<int64_t>(std::floor(expectedPlace.x)) - side,
                                  static_cast<int64_t>(std::floor(expectedPlace.y)) - side, 2 * side + 1, 2 * side + 1};
    const auto found = SearchAlongDirectionLocal(chip, image.part(searchWindow),
                                                 {expectedPlace.x - static_cast<double>(searchWindow.column),
                                                  expectedPlace.y - static_cast<double>(searchWindow.row)},
                                                 isLine ? Coord{shift.x / length, -shift.y / length} : Coord{1, 0}, 1,
                                                 reach, isLine ? halfWidth : reach);
    if (found.empty()) return {};
    return Spot{found[0].column + static_cast<double>(searchWindow.column),
                found[0].row + static_cast<double>(searchWindow.row), found[0].correlation};
}

// A spacing of 100 gives 43. Below 50 the result stays at 18, above 116 at 51.
int32_t reachOf(double spacing) { return static_cast<int32_t>(std::clamp(spacing / 2 - 7, 18.0, 51.0)); }

}  // namespace vexa
