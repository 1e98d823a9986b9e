/*
 * Shows bands from several sources as one raster on the view's grid. The constructor sorts the
 * bands into parts, each a run that can be read from one source with one transform, and describes
 * the result in `shape_`. A read goes from `readFrom` to `readInside`, which gives each part its
 * share of the planes and then clears an interpolated alpha band where no colour is valid. Only
 * after that does `readFrom` write NoData values into invalid pixels, so it relies on the masks
 * that the parts left in the planes.
 */
#include "raster/raster_view.h"

#include "pixel/masked_source.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_planes.h"

#include <gdal.h>

#include <algorithm>

namespace vexa {
namespace {

// The pyramid levels of a view: those of the bands' source, as long as nothing is projected.
std::vector<double> levelsOf(const ViewedBands& part, const View& view) {
    if (view.ignoresPyramids || !part.isStraight()) return {};
    const auto shape = part.bands().source->shape();
    // The size of a view cell in source cells, by the finer side. With cells of 2, the levels 2, 4
    // and 8 become 1, 2 and 4, and the 1 is dropped, being no coarser than the view itself.
    const double cells =
        std::min(view.grid.cellWidth / shape->grid.cellWidth, view.grid.cellHeight / shape->grid.cellHeight);
    std::vector<double> levels;
    for (const double level : shape->levels)
        if (level / cells > 1.5) levels.push_back(level / cells);
    return levels;
}

}  // namespace

RasterView::RasterView(const View& view, std::vector<BandOfRaster> bands, rstPixelType type) : xform_(view.xform) {
    SourceShape shape{
        view.grid, view.reference, {}, {}, std::min(view.grid.columns, 512), std::min(view.grid.rows, 512)};
    for (const BandOfRaster& band : bands) shownBands_.push_back({band.pixels.source, band.pixels.firstBand, 1});
    // A run goes on while source and transform stay the same and band numbers rise by one. Bands
    // 1, 2, 3 of a file make one part, but 3, 2, 1 make three.
    for (size_t i = 0; i < bands.size();) {
        SourceBands group = bands[i].pixels;
        std::vector<HoleValues> holes;
        const size_t groupStart = i;
        const auto ownNoData = [&](const BandOfRaster& band) {
            return group.source->shape()->bands.at(static_cast<size_t>(band.pixels.firstBand - 1)).noData;
        };
        do holes.push_back({bands[i].noData, bands[i].keepsNoData ? std::nullopt : ownNoData(bands[i])});
        while (++i < bands.size() && bands[i].pixels.source == group.source &&
               bands[i].xform == bands[groupStart].xform &&
               bands[i].pixels.firstBand == group.firstBand + static_cast<int32_t>(i - groupStart));
        group.count = static_cast<int32_t>(i - groupStart);
        for (size_t k = groupStart; k < i; ++k) {
            const auto own = bands[k].keepsNoData ? ownNoData(bands[k]) : std::nullopt;
            // A value set for the band comes first, then the source's own if it is kept, else
            // there is none.
            shape.bands.push_back({type, bands[k].noData ? bands[k].noData : own});
        }
        // The masked source numbers its bands from 1, whatever the first band of the run was.
        // `group.count` must be set by now.
        if (std::ranges::any_of(holes, [](const HoleValues& values) { return values.marks || values.doesnt; }))
            group = {std::make_shared<MaskedSource>(group, std::move(holes)), 1, group.count};
        View own = view;
        if (bands[groupStart].xform) own.xform = bands[groupStart].xform;
        parts_.push_back(std::make_unique<const ViewedBands>(std::move(group), own));
        std::vector<double> levels = levelsOf(*parts_.back(), own);
        // The shortest list of the parts wins. The first part must set it regardless, as no list
        // is shorter than the empty one at the start.
        if (groupStart == 0 || levels.size() < shape.levels.size()) shape.levels = std::move(levels);
        const auto below = parts_.back()->bands().source->shape();
        // Converts from source cells to view cells: 16 cells of width 1 are 8 cells of width 2.
        shape.coarsestStored =
            std::min(shape.coarsestStored, below->coarsestStored * below->grid.cellWidth / view.grid.cellWidth);
    }
    shape_ = std::make_shared<const SourceShape>(std::move(shape));
    mixes_ = view.method != ResampleNearest;
    keepsFractions_ = isInteger(type) && std::ranges::all_of(bands, [&](const BandOfRaster& band) {
                          const rstPixelType own =
                              band.shape->bands.at(static_cast<size_t>(band.pixels.firstBand - 1)).type;
                          return isReal(own) && typeHolding(type, own) == type;
                      });
}

bool RasterView::isSerial() const {
    return std::ranges::any_of(parts_, [](const auto& part) { return part->bands().source->isSerial(); });
}

bool RasterView::isCostly() const {
    return std::ranges::any_of(
        parts_, [](const auto& part) { return !part->isStraight() || part->bands().source->isCostly(); });
}

uint64_t RasterView::revision() const {
    uint64_t last = 0;
    for (const auto& part : parts_) last = std::max(last, part->bands().source->revision());
    return last;
}

std::optional<std::vector<CellWindow>> RasterView::filledWindows() const {
    std::vector<CellWindow> windows;
    for (const auto& part : parts_) {
        const auto ofPart = part->filledWindows();
        // One part that can't tell its windows leaves the whole unknown. Otherwise the lists are
        // just joined, so windows of different parts may overlap.
        if (!ofPart) return {};
        windows.insert(windows.end(), ofPart->begin(), ofPart->end());
    }
    return windows;
}

void RasterView::readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                            Resampling resampling) const {
    int32_t partStart = 1;  // the first band of the part
    for (const auto& part : parts_) {
        // The requested bands within this part, `end` excluded. With parts of 3 and 1 bands, two
        // planes from band 3 on take band 3 of the first part and band 1 of the second.
        const int32_t from = std::max(firstBand, partStart),
                      end = std::min(firstBand + static_cast<int32_t>(planes.size()), partStart + part->count());
        if (from < end)
            part->read(from - partStart + 1, area,
                       planes.subspan(static_cast<size_t>(from - firstBand), static_cast<size_t>(end - from)),
                       resampling);
        partStart += part->count();
    }
    // Nearest pixels have no blended edge, so only interpolated reads that include a final alpha
    // band need the cut.
    const auto last = static_cast<int32_t>(shape_->bands.size());
    if (last > 1 && firstBand + static_cast<int32_t>(planes.size()) > last &&
        (mixes_ || resampling != Resampling::nearest) && colorRoleOf(*this, last) == GCI_AlphaBand)
        endWithColors(firstBand, area, planes, resampling);
}

// Cuts the alpha band off where the colours end. Alpha is interpolated across that edge, and would show a black rim.
void RasterView::endWithColors(int32_t first, const CellArea& area, std::span<const Plane> planes,
                               Resampling resampling) const {
    const Plane& opacity = planes.back();
    std::span<const Plane> colors = planes.first(planes.size() - 1);
    std::optional<OwnedPlanes> all;
    // The colours weren't all asked for, so they are read here. This stops short of the last band
    // and so can't lead back into this method.
    if (first > 1) {
        all.emplace(opacity.width, opacity.height, shape_->bands.size() - 1, opacity.type);
        readInside(1, area, *all, resampling);
        colors = *all;
    }
    const OwnedMask seen = validInAny(colors);
    // The mask of the colours stands in for the alpha plane's own: opacity becomes 0 where not one
    // colour is valid.
    fillInvalid({opacity.pixels, seen, opacity.width, opacity.height, opacity.type}, 0);
}

void RasterView::readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const {
    if (planes.empty()) return;
    readInside(first, asArea({column, row, planes[0].width, planes[0].height}), planes, Resampling::nearest);
    // Sets invalid pixels to the NoData value, as callers may know them by the value alone, and resampling leaves 0
    // there. Alpha bands keep the 0.
    for (const Plane& plane : planes) {
        const int32_t band = first++;
        const auto noData = shape_->bands.at(static_cast<size_t>(band - 1)).noData;
        if (noData && !plane.mask.allValid() && colorRoleOf(*this, band) != GCI_AlphaBand) fillInvalid(plane, *noData);
    }
}

}  // namespace vexa
