#include "mosaic/common_grid.h"

#include "pixel/map_way.h"
#include "raster/band_place.h"
#include "raster/raster_view.h"

#include <cmath>

namespace vexa {
namespace {

bool hasCellsOf(const GridGeometry& grid, const GridGeometry& own, bool nearest) {
    const auto alike = [](double size, double other, int32_t cells) {
        return std::abs(size / other - 1) * cells < 1e-3;
    };
    const auto whole = [](double at) { return std::abs(at - std::round(at)) < 1e-3; };
    const Coord corner = grid.cellsAt({own.left, own.top});
    return alike(own.cellWidth, grid.cellWidth, own.columns) && alike(own.cellHeight, grid.cellHeight, own.rows) &&
           (nearest || (whole(corner.x) && whole(corner.y)));
}

}  // namespace

Box2 extentIn(const SourceBands& image, const SpatialReference& reference) {
    const auto shape = image.source->shape();
    return MapWay(shape->reference, nullptr, reference).toMap(shape->grid.extent());
}

std::pair<double, double> cellIn(const SourceBands& image, const SpatialReference& reference) {
    const auto shape = image.source->shape();
    return MapWay(shape->reference, nullptr, reference)
        .toMap(shape->grid.cellWidth, shape->grid.cellHeight, shape->grid.extent());
}

std::vector<SourceBands> broughtInto(const GridGeometry& grid, const SpatialReference& reference,
                                     std::span<const SourceBands> images, rstResamplingTypes method) {
    std::vector<SourceBands> all;
    for (const SourceBands& image : images) {
        if (!image.source) {
            all.emplace_back();
            continue;
        }
        const auto shape = image.source->shape();
        const Box2 extent = extentIn(image, reference);
        const CellWindow place =
            extent.isEmpty() ? CellWindow() : grid.window(extent).common({0, 0, grid.columns, grid.rows});
        if (place.isEmpty()) {
            all.emplace_back();
            continue;
        }
        if (!moves(shape->reference, reference) && hasCellsOf(grid, shape->grid, method == ResampleNearest)) {
            all.push_back(image);
            continue;
        }
        const Box2 there = grid.extentOf(place);
        const View view{{there.xMin, there.yMax, grid.cellWidth, grid.cellHeight, static_cast<int32_t>(place.columns),
                         static_cast<int32_t>(place.rows)},
                        reference,
                        nullptr,
                        method};
        std::vector<BandOfRaster> bands;
        rstPixelType type = shape->bands.at(static_cast<size_t>(image.first - 1)).type;
        for (int32_t i = image.first; i < image.first + image.count; ++i) {
            bands.push_back({SourceBands{image.source, i, 1}, std::nullopt, nullptr, shape});
            type = typeHolding(type, shape->bands.at(static_cast<size_t>(i - 1)).type);
        }
        all.push_back({std::make_shared<RasterView>(view, std::move(bands), type, nullptr), 1, image.count});
    }
    return all;
}

}  // namespace vexa
