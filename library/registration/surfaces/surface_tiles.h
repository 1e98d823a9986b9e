// The tiles in which a surface is made. Each stage finds the files of the one before by column and row, so that all
// stages count tiles from the same place: from 0 in whole tile sizes, unless told otherwise.
#pragma once

#include "platform/com/error.h"
#include "platform/geometry/shape.h"

#include <cmath>
#include <optional>

namespace vexa {

struct SurfaceTiles {
    double left = 0, top = 0;      // of the first tile; they go right and down
    double width = 0, height = 0;  // of a tile
    double cell = 0;
    int32_t columns = 0, rows = 0;

    struct Terms {
        double cell, width, height;
        std::optional<double> x, y;  // a place that the tiles' edges pass through
        bool fromCells = false;      // else counts from the nearest edge of a cell, where no other stage follows
    };
    SurfaceTiles() = default;
    SurfaceTiles(const Box2& area, const Terms& terms) : width(terms.width), height(terms.height), cell(terms.cell) {
        for (const double size : {width, height, cell})
            if (!(size > 0 && std::isfinite(size))) fail(E_INVALIDARG, "The size of the cells or tiles isn't above 0.");
        if (area.isEmpty()) return;
        const double stepX = terms.fromCells ? cell : width, stepY = terms.fromCells ? cell : height;
        const double x = terms.x.value_or(std::floor(area.xMin / stepX) * stepX),
                     y = terms.y.value_or(std::ceil(area.yMax / stepY) * stepY);
        left = x + std::floor((area.xMin - x) / width) * width;
        top = y - std::floor((y - area.yMax) / height) * height;
        const double across = std::ceil((area.xMax - left) / width), down = std::ceil((top - area.yMin) / height);
        if (!(across * down <= INT32_MAX)) fail(E_INVALIDARG, "The tiles are too small for the area.");
        columns = static_cast<int32_t>(across);
        rows = static_cast<int32_t>(down);
    }

    int32_t count() const { return columns * rows; }
    Box2 tile(int32_t index) const {
        const double x = left + index % columns * width, y = top - index / columns * height;
        return {x, y - height, x + width, y};
    }
    // The part of a tile that an area inside of it needs, in whole cells from the tile's corners. It may be too small
    // by a tenth of a cell.
    Box2 fittedPart(const Box2& tile, const Box2& needed) const {
        const auto cells = [&](double length) { return std::floor(length / cell + 0.1) * cell; };
        return {tile.xMin + cells(needed.xMin - tile.xMin), tile.yMin + cells(needed.yMin - tile.yMin),
                tile.xMax - cells(tile.xMax - needed.xMax), tile.yMax - cells(tile.yMax - needed.yMax)};
    }
};

}  // namespace vexa
