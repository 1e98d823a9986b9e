// A small picture with smooth lines and dots, north up, saved as a PNG file.
#pragma once

#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/raster_writer.h"

#include <algorithm>
#include <array>

namespace vexa {

// Call `show` before drawing, since lines, dots and squares take places on the map and find their
// pixels by its scale and middle. Later shapes cover earlier ones.
class Canvas {
public:
    using Colour = std::array<uint8_t, 3>;  // red, green, blue

    Canvas(int32_t width, int32_t height, Colour background)
        : width_(width), height_(height), planes_(width, height, 3, PT_U8) {
        for (size_t band = 0; band < 3; ++band) {
            std::memset(planes_[band].pixels, background[band], planes_[band].size());
            planes_[band].mask.setAll();
        }
    }

    // Shows this area in the middle, as large as it fits.
    void show(const Box2& area) {
        // Map units per pixel on the tighter side. An area of 200 by 100 on a canvas of 100 by 100
        // gives 2, so it fills 100 by 50 pixels. A single point gives 0, for which the scale falls
        // back to 1.
        const double most = std::max(area.width() / width_, area.height() / height_);
        scale_ = most > 0 ? 1 / most : 1;
        middle_ = area.centre();
    }

    // Blends by `share`: 200 towards 100 with 0.25 gives 175. The position isn't checked, so
    // callers must stay within the canvas, as `fill` does.
    void put(int32_t column, int32_t row, Colour colour, double share = 1) {
        const size_t at = static_cast<size_t>(row) * static_cast<size_t>(width_) + static_cast<size_t>(column);
        for (size_t band = 0; band < 3; ++band) {
            uint8_t& pixel = static_cast<uint8_t*>(planes_[band].pixels)[at];
            pixel = static_cast<uint8_t>(std::lround(pixel + share * (colour[band] - pixel)));
        }
    }
    // Draws a line between places on the map. Widths are in pixels.
    void line(Coord from, Coord to, double width, Colour colour) {
        const Coord a = pixelOf(from), b = pixelOf(to), d{b.x - a.x, b.y - a.y};
        // `length` is the squared length. The extra pixel in `reach` leaves room for the soft
        // edge.
        const double length = d.x * d.x + d.y * d.y, reach = width / 2 + 1;
        const auto columns = [&](double y) {  // the part of this row that the line can reach
            std::pair range{std::min(a.x, b.x) - reach, std::max(a.x, b.x) + reach};
            if (d.y == 0) return range;
            // A slanted line crosses a row in a stretch wider than itself. For d = (30, 40) and a
            // reach of 2, it extends 2 * 50 / 40 = 2.5 pixels to each side. This spares long
            // diagonals from testing their whole bounding box.
            const double x = a.x + (y - a.y) * d.x / d.y, half = reach * std::sqrt(length) / std::fabs(d.y);
            return std::pair{std::max(range.first, x - half), std::min(range.second, x + half)};
        };
        fill(std::min(a.y, b.y) - reach, std::max(a.y, b.y) + reach, columns, colour, [&](double x, double y) {
            // The nearest place on the line, from 0 at `a` to 1 at `b`. The limits make the ends
            // round, and a line without length becomes a disc, which `dot` relies on.
            const double along = length > 0 ? std::clamp(((x - a.x) * d.x + (y - a.y) * d.y) / length, 0.0, 1.0) : 0;
            const double dx = x - a.x - along * d.x, dy = y - a.y - along * d.y;
            // With a width of 3, a pixel on the axis gets 2 and is covered, while one 1.5 away
            // gets 0.5 and is half blended.
            return width / 2 + 0.5 - std::sqrt(dx * dx + dy * dy);
        });
    }
    void dot(Coord at, double size, Colour colour) { line(at, at, size, colour); }
    void square(Coord at, double size, Colour colour) {
        const Coord p = pixelOf(at);
        const auto columns = [&](double) { return std::pair{p.x - size, p.x + size}; };
        fill(p.y - size, p.y + size, columns, colour,
             [&](double x, double y) { return size / 2 + 0.5 - std::max(std::fabs(x - p.x), std::fabs(y - p.y)); });
    }

    void save(const std::string& path) const {
        RasterWriter writer(path, formatNamed("PNG"),
                            {.columns = width_, .rows = height_, .bands = 3, .type = PT_U8, .hasHoles = false}, true);
        writer.write(0, 0, planes_);
        writer.finish();
    }

private:
    Coord pixelOf(Coord place) const {
        // Rows count downwards but north is up, hence the minus for y.
        return {width_ / 2.0 + (place.x - middle_.x) * scale_, height_ / 2.0 - (place.y - middle_.y) * scale_};
    }
    // `depth` tells how far inside the shape a pixel's centre lies. Above 1 the pixel is covered.
    void fill(double top, double bottom, auto&& columns, Colour colour, auto&& depth) {
        const auto within = [](double value, int32_t size) {
            // Limited before the cast, because converting a double that doesn't fit an int32_t is
            // undefined. Shapes partly or wholly outside are cut off here.
            return static_cast<int32_t>(std::clamp(value, 0.0, static_cast<double>(size)));
        };
        for (int32_t row = within(top, height_); row < within(bottom + 1, height_); ++row) {
            const auto [left, right] = columns(row + 0.5);
            for (int32_t column = within(left, width_); column < within(right + 1, width_); ++column)
                if (const double inside = depth(column + 0.5, row + 0.5); inside > 0)
                    put(column, row, colour, std::min(inside, 1.0));
        }
    }

    const int32_t width_, height_;
    OwnedPlanes planes_;
    // Pixels per map unit.
    double scale_ = 1;
    Coord middle_;
};

}  // namespace vexa
