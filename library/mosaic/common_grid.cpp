#include "mosaic/common_grid.h"

#include "pixel/map_way.h"
#include "platform/core/in_order.h"
#include "raster/band_place.h"
#include "raster/raster_view.h"

#include <algorithm>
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

std::vector<Box2> extentsIn(const SpatialReference& reference, std::span<const SourceBands> images) {
    constexpr size_t atOnce = 64;
    const bool isWork = std::ranges::any_of(images, [&](const SourceBands& image) {
        return image.source && moves(image.source->shape()->reference, reference);
    });
    std::vector<Box2> all;
    inOrder((images.size() + atOnce - 1) / atOnce, isWork ? std::thread::hardware_concurrency() : 0,
            [&](size_t part) {
                std::vector<Box2> extents;
                for (const SourceBands& image :
                     images.subspan(part * atOnce, std::min(atOnce, images.size() - part * atOnce))) {
                    Box2& extent = extents.emplace_back();
                    if (!image.source) continue;
                    const auto shape = image.source->shape();
                    extent = MapWay(shape->reference, nullptr, reference).toMap(shape->grid.extent());
                }
                return extents;
            },
            [&](size_t, std::vector<Box2> extents) { all.insert(all.end(), extents.begin(), extents.end()); });
    return all;
}

std::pair<double, double> cellIn(const SourceBands& image, const SpatialReference& reference) {
    const auto shape = image.source->shape();
    return MapWay(shape->reference, nullptr, reference)
        .toMap(shape->grid.cellWidth, shape->grid.cellHeight, shape->grid.extent());
}

std::vector<SourceBands> broughtInto(const GridGeometry& grid, const SpatialReference& reference,
                                     std::span<const SourceBands> images, std::span<const Box2> extents,
                                     rstResamplingTypes method) {
    std::vector<SourceBands> all;
    for (size_t i = 0; i < images.size(); ++i) {
        const SourceBands& image = images[i];
        const CellWindow place = !image.source || extents[i].isEmpty()
                                     ? CellWindow()
                                     : grid.window(extents[i]).common({0, 0, grid.columns, grid.rows});
        if (place.isEmpty()) {
            all.emplace_back();
            continue;
        }
        const auto shape = image.source->shape();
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
        for (int32_t band = image.first; band < image.first + image.count; ++band) {
            bands.push_back({SourceBands{image.source, band, 1}, std::nullopt, nullptr, shape});
            type = typeHolding(type, shape->bands.at(static_cast<size_t>(band - 1)).type);
        }
        all.push_back({std::make_shared<RasterView>(view, std::move(bands), type, nullptr), 1, image.count});
    }
    return all;
}

}  // namespace vexa
