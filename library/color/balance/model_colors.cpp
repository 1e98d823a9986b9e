#include "color/balance/model_colors.h"

#include "pixel/viewed_bands.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>

namespace vexa {
namespace {

constexpr double mostCells = 1000;  // a side: brightness needs no finer look

}  // namespace

ModelColors::ModelColors(SourceBands pixels, const MosaicColors& mosaic) : pixels_(std::move(pixels)), mosaic_(mosaic) {
    const SourceShape shape = pixels_.shape();
    if (shape.type() != mosaic.type || pixels_.count < mosaic.bands())
        fail(E_INVALIDARG, "The picture whose colours are wanted has fewer bands than the images, or other pixels.");
    extent_ = MapWay(shape.reference, nullptr, mosaic.reference).toMap(shape.grid.extent());
    mosaic_.cellSize = std::max(extent_.width(), extent_.height()) / mostCells;
}

ImageMeasures ModelColors::measured(const GridGeometry& target) const {
    const ImageColors whole{0, extent_, mosaic_.averages};
    const Box2 common = extent_.common(target.extent());
    if (common.width() > 0 && common.height() > 0) {
        ImageMeasures seen = measureImage(pixels_, whole, mosaic_, target, {});
        if (std::ranges::any_of(seen.parts, [](const Moments& part) { return part.weight > 0; })) return seen;
    }
    ImageMeasures seen = measureImage(pixels_, whole, mosaic_, GridGeometry::divided(extent_, 1, 1), {});
    const std::vector<Moments> bands = std::move(seen.parts);
    seen.touched = {0, 0, target.columns, target.rows}, seen.parts.clear();
    for (const Moments& band : bands)
        seen.parts.insert(seen.parts.end(), static_cast<size_t>(target.cellCount()), band);
    return seen;
}

std::vector<BandStatistics> ModelColors::histograms() const {
    const GridGeometry cells = GridGeometry::fitted(extent_, mosaic_.cellSize, mosaic_.cellSize);
    const ViewedBands view(pixels_,
                           {.grid = cells, .reference = mosaic_.reference, .xform = {}, .transformations = {}});
    const LevelMap levels(mosaic_.type, 1);  // which knows all values
    std::vector<BandStatistics> all(static_cast<size_t>(mosaic_.bands()));
    for (size_t band = 0; band < all.size(); ++band) {
        const OwnedPlane own(cells.columns, cells.rows, mosaic_.type);
        view.read(static_cast<int32_t>(band) + 1,
                  {0, 0, static_cast<double>(cells.columns), static_cast<double>(cells.rows)}, {&own.plane(), 1});
        all[band].defineHistogram(levels.entries, 1, levels.valueOf(levels.first), levels.valueOf(levels.last));
        visitPlane(own.plane(), [&](auto pixels) {
            pixels.forEachValid([&](auto value) { all[band].addToHistogram(static_cast<double>(value), 1); });
        });
    }
    return all;
}

}  // namespace vexa
