#include "mosaic/common_grid.h"

#include "mosaic/mosaic_source.h"
#include "pixel/map_way.h"
#include "platform/core/in_order.h"
#include "raster/band_place.h"
#include "raster/raster_view.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

bool hasCellsOf(const GridGeometry& grid, const GridGeometry& imageGrid) {
    const auto alike = [](double size, double other, int32_t cells) {
        return std::abs(size / other - 1) * cells < 1e-3;
    };
    const auto whole = [](double at) { return std::abs(at - std::round(at)) < 1e-3; };
    const Coord corner = grid.cellsAt({imageGrid.left, imageGrid.top});
    return alike(imageGrid.cellWidth, grid.cellWidth, imageGrid.columns) &&
           alike(imageGrid.cellHeight, grid.cellHeight, imageGrid.rows) && whole(corner.x) && whole(corner.y);
}

double turnOf(const SpatialReference& reference) {
    return reference.isGeographic() ? 360 / reference.degreesPerUnit() : 0;
}
Box2 shifted(Box2 box, double by) { return box.xMin += by, box.xMax += by, box; }

// Moves extents by whole turns of longitude (360 degrees), so that the images lie together. Images in the mosaic's own
// reference stay where they are; all others are moved next to them. Images on both sides of the date line are put side
// by side if all together span less than half a turn.
void bringIntoOneTurn(const SpatialReference& reference, std::span<const SourceBands> images, std::span<Box2> extents) {
    const double turn = turnOf(reference);
    std::vector<size_t> movableImages;
    Box2 fixedExtent;
    for (size_t i = 0; i < images.size(); ++i) {
        if (extents[i].isEmpty()) continue;
        if (moves(images[i].source->shape()->reference, reference)) movableImages.push_back(i);
        else fixedExtent.add(extents[i]);
    }
    if (movableImages.empty()) return;
    const double left = fixedExtent.isEmpty() || fixedExtent.xMax <= turn / 2 ? -turn / 2 : fixedExtent.xMax - turn;
    const double middle = (fixedExtent.isEmpty() ? extents[movableImages.front()] : fixedExtent).centre().x;
    Box2 combinedExtent = fixedExtent;
    std::vector<Box2> movedExtents;
    for (const size_t i : movableImages) {
        Box2& imageExtent = extents[i];
        imageExtent = shifted(imageExtent, -turn * std::floor((imageExtent.xMin - left) / turn));
        Box2 both = fixedExtent;
        both.add(imageExtent);
        // An image that covers more than half a turn, and doesn't fit beside the others within one, gets the whole turn
        // as its extent.
        if (both.width() > turn && imageExtent.width() > turn / 2) {
            imageExtent.xMin = left;
            imageExtent.xMax = left + turn;
        }
        movedExtents.push_back(shifted(imageExtent, turn * std::round((middle - imageExtent.centre().x) / turn)));
        combinedExtent.add(movedExtents.back());
    }
    if (combinedExtent.width() > turn / 2) return;
    for (size_t i = 0; i < movableImages.size(); ++i) extents[movableImages[i]] = movedExtents[i];
}

// The pyramid levels at which tiles can be read together. A tile that lacks one is read at a finer resolution, which takes
// long only where it has many cells. Tiles at the edge are often too small for pyramids.
std::vector<double> levelsOfAll(std::span<const SourceBands> tiles) {
    const auto rank = [](const SourceBands& tile) {
        const auto shape = tile.source->shape();
        const double coarsest = shape->levels.empty() ? 1 : std::ranges::max(shape->levels);
        const bool isLarge = std::max(shape->grid.columns, shape->grid.rows) > 512 * coarsest;
        return isLarge ? std::pair(0, std::ssize(shape->levels)) : std::pair(1, -std::ssize(shape->levels));
    };
    return std::ranges::min_element(tiles, {}, rank)->source->shape()->levels;
}

SourceBands resampledInto(const GridGeometry& grid, const CellWindow& part, const SpatialReference& reference,
                          const SourceBands& image, rstResamplingTypes method) {
    const auto shape = image.source->shape();
    // An image that a transform places in the map is read from its own cells. From those of its view in the map, it
    // would be resampled a second time.
    const auto* const placed = dynamic_cast<const RasterView*>(image.source.get());
    const Ref<IGeodataXform> xform = placed ? placed->xform() : nullptr;
    std::vector<BandOfRaster> bands;
    rstPixelType type = shape->bands.at(static_cast<size_t>(image.firstBand - 1)).type;
    for (int32_t band = image.firstBand; band < image.firstBand + image.count; ++band) {
        const Origin own = xform ? placed->originOf(band) : Origin{image.source, band};
        bands.push_back({SourceBands{own.source, own.band, 1}, std::nullopt, nullptr});
        type = typeHolding(type, shape->bands.at(static_cast<size_t>(band - 1)).type);
    }
    const Box2 there = grid.extentOf(part);
    const View view{{there.xMin, there.yMax, grid.cellWidth, grid.cellHeight, static_cast<int32_t>(part.columns),
                     static_cast<int32_t>(part.rows)},
                    reference,
                    xform,
                    method,
                    nullptr,
                    false,
                    GridPart{grid, part.column, part.row}};
    return {std::make_shared<RasterView>(view, std::move(bands), type), 1, image.count};
}

}  // namespace

// The small addition makes corners that lie half a cell off round the same way, whatever their rounding errors.
CellWindow windowOf(const GridGeometry& own, const GridGeometry& grid) {
    const Coord corner = grid.cellsAt({own.left, own.top});
    const auto nearest = [](double at) { return static_cast<int64_t>(std::floor(at + 0.5 + 1e-3)); };
    return {nearest(corner.x), nearest(corner.y), own.columns, own.rows};
}

std::vector<Box2> extentsIn(const SpatialReference& reference, std::span<const SourceBands> images) {
    constexpr size_t atOnce = 64;
    const bool isWork = std::ranges::any_of(images, [&](const SourceBands& image) {
        return image.source && moves(image.source->shape()->reference, reference);
    });
    std::vector<Box2> imageExtents;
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
            [&](size_t, std::vector<Box2> extents) {
                imageExtents.insert(imageExtents.end(), extents.begin(), extents.end());
            });
    if (isWork && reference.isGeographic()) bringIntoOneTurn(reference, images, imageExtents);
    return imageExtents;
}

std::pair<double, double> cellIn(const SourceBands& image, const SpatialReference& reference) {
    const auto shape = image.source->shape();
    return MapWay(shape->reference, nullptr, reference)
        .toMap(shape->grid.cellWidth, shape->grid.cellHeight, shape->grid.extent());
}

TilesOfOneGrid firstTiles(const GridGeometry& grid, const SpatialReference& reference,
                          std::span<const SourceBands> images) {
    TilesOfOneGrid tiles;
    if (!images[0].source) return tiles;
    SourceShape commonShape = *images[0].source->shape();
    const GridGeometry firstGrid = commonShape.grid;
    if (!moves(commonShape.reference, reference) && hasCellsOf(grid, firstGrid)) return tiles;
    Box2 extent = firstGrid.extent();
    for (; tiles.count < images.size(); ++tiles.count) {
        const SourceBands& image = images[tiles.count];
        const auto own = image.source ? image.source->shape() : nullptr;
        if (!own || !own->reference.sameAs(commonShape.reference) || !hasCellsOf(firstGrid, own->grid)) break;
        Box2 both = extent;
        both.add(own->grid.extent());
        // Fine tiles at both ends of the world don't fit into one grid, though the mosaic may have larger cells.
        if (std::max(both.width() / firstGrid.cellWidth, both.height() / firstGrid.cellHeight) >= INT32_MAX) break;
        extent = both;
    }
    const double turn = turnOf(commonShape.reference);
    if (tiles.count < 2 || (turn > 0 && extent.width() > turn / 2)) return tiles;
    commonShape.grid = GridGeometry::fitted(extent, firstGrid.cellWidth, firstGrid.cellHeight);
    commonShape.levels = levelsOfAll(images.first(tiles.count));
    commonShape.bands = bandsOfAll(images.first(tiles.count));
    tiles.shape = std::move(commonShape);
    return tiles;
}

std::vector<ImageInGrid> broughtInto(const GridGeometry& grid, const SpatialReference& reference,
                                     std::span<const SourceBands> images, std::span<const Box2> extents,
                                     rstResamplingTypes method) {
    std::vector<ImageInGrid> placedImages;
    for (size_t i = 0; i < images.size(); ++i) {
        const SourceBands& image = images[i];
        if (!image.source || extents[i].isEmpty()) continue;
        const auto shape = image.source->shape();
        const bool isThere = !moves(shape->reference, reference) && hasCellsOf(grid, shape->grid);
        const CellWindow imageWindow = isThere ? windowOf(shape->grid, grid) : grid.window(extents[i]);
        const auto show = [&](const CellWindow& place, const Box2& extent) {
            const CellWindow seen = place.intersection({0, 0, grid.columns, grid.rows});
            if (seen.isEmpty()) return;
            placedImages.push_back(
                {isThere && place == imageWindow ? image : resampledInto(grid, seen, reference, image, method), i,
                 extent});
        };
        // In a geographic grid an image may show up to three times: the grid may cut it at the date line and show the
        // rest at the other side, or the grid may span more than one turn. No cell gets the image twice, even if the
        // image spans the whole turn.
        const double turn = turnOf(reference);
        if (turn > 0) {
            const Box2 extent = shifted(extents[i], -turn);
            CellWindow place = grid.window(extent);
            place.columns = std::min(place.columns, imageWindow.column - place.column);
            show(place, extent);
        }
        show(imageWindow, extents[i]);
        if (turn > 0) {
            const Box2 extent = shifted(extents[i], turn);
            CellWindow place = grid.window(extent);
            const int64_t hidden = std::max<int64_t>(imageWindow.column + imageWindow.columns - place.column, 0);
            place.column += hidden;
            place.columns -= hidden;
            show(place, extent);
        }
    }
    return placedImages;
}

}  // namespace vexa
