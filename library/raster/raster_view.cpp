#include "raster/raster_view.h"

#include "pixel/masked_source.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/read_tiles.h"

#include <cmath>

namespace vexa {

RasterView::RasterView(const View& view, std::vector<BandOfRaster> bands, rstPixelType type, Ref<IPixelFilter> filter)
    : filter_(std::move(filter)), reach_(reachOf(filter_.get())) {
    SourceShape shape{
        view.grid, view.reference, {}, {}, std::min(view.grid.columns, 512), std::min(view.grid.rows, 512)};
    for (size_t i = 0; i < bands.size();) {
        SourceBands group = bands[i].pixels;
        std::vector<HoleValues> holes;
        const size_t from = i;
        const auto ownNoData = [&](const BandOfRaster& band) {
            return group.source->shape()->bands.at(static_cast<size_t>(band.pixels.first - 1)).noData;
        };
        do holes.push_back({bands[i].noData, bands[i].keepsNoData ? std::nullopt : ownNoData(bands[i])});
        while (++i < bands.size() && bands[i].pixels.source == group.source && bands[i].xform == bands[from].xform &&
               bands[i].pixels.first == group.first + static_cast<int32_t>(i - from));
        group.count = static_cast<int32_t>(i - from);
        for (size_t k = from; k < i; ++k) {
            const auto own = bands[k].keepsNoData ? ownNoData(bands[k]) : std::nullopt;
            shape.bands.push_back({type, bands[k].noData ? bands[k].noData : own});
        }
        if (std::ranges::any_of(holes, [](const HoleValues& values) { return values.marks || values.doesnt; }))
            group = {std::make_shared<MaskedSource>(group, std::move(holes)), 1, group.count};
        View own = view;
        if (bands[from].xform) own.xform = bands[from].xform;
        parts_.push_back(std::make_unique<const ViewedBands>(std::move(group), own));
    }
    shape_ = std::make_shared<const SourceShape>(std::move(shape));
}

bool RasterView::areBandsSerial() const {
    return std::any_of(parts_.begin(), parts_.end(), [](const auto& part) { return part->bands().source->isSerial(); });
}
bool RasterView::isSerial() const { return vexa::isSerial(filter_.get()) || areBandsSerial(); }

bool RasterView::isCostly() const {
    return filter_ || std::any_of(parts_.begin(), parts_.end(), [](const auto& part) {
               return !part->isStraight() || part->bands().source->isCostly();
           });
}

uint64_t RasterView::revision() const {
    uint64_t last = 0;
    for (const auto& part : parts_) last = std::max(last, part->bands().source->revision());
    return last;
}

void RasterView::readPlain(int32_t first, const CellArea& area, std::span<const Plane> planes,
                           Resampling resampling) const {
    int32_t before = 1;  // the first band of the part
    for (const auto& part : parts_) {
        const int32_t from = std::max(first, before),
                      end = std::min(first + static_cast<int32_t>(planes.size()), before + part->count());
        if (from < end)
            part->read(from - before + 1, area,
                       planes.subspan(static_cast<size_t>(from - first), static_cast<size_t>(end - from)), resampling);
        before += part->count();
    }
}

void RasterView::readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                            Resampling resampling) const {
    // What was filtered is sampled afterwards.
    if (filter_) CellSource::readInside(first, area, planes, resampling);
    else readPlain(first, area, planes, resampling);
}

void RasterView::readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const {
    if (planes.empty()) return;
    if (filter_)
        return filter(readUnfiltered({column, row, planes[0].width, planes[0].height}, planes[0].type), first, planes);
    readPlain(first,
              {static_cast<double>(column), static_cast<double>(row), static_cast<double>(planes[0].width),
               static_cast<double>(planes[0].height)},
              planes);
}

// A filter that looks around sees the same surroundings whatever the blocks in which the raster is read; and it may mix
// the bands.
RasterView::Unfiltered RasterView::readUnfiltered(const CellWindow& part, rstPixelType type) const {
    const auto read = [this](int32_t column, int32_t row, IPixelBlock* block) {
        const BlockShape size = shapeOf(block);
        readPlain(1,
                  {static_cast<double>(column), static_cast<double>(row), static_cast<double>(size.width),
                   static_cast<double>(size.height)},
                  planesOf(block));
    };
    const BlockPlace place{shape_->grid,
                           shape_->reference,
                           static_cast<int32_t>(part.column) - reach_.left,
                           static_cast<int32_t>(part.row) - reach_.top,
                           reach_,
                           read,
                           shape_,
                           revision()};
    const Ref<IPixelBlock> wide = newPixelBlock({static_cast<int32_t>(shape_->bands.size()),
                                                 static_cast<int32_t>(part.columns) + reach_.left + reach_.right,
                                                 static_cast<int32_t>(part.rows) + reach_.top + reach_.bottom, type});
    read(place.column, place.row, wide.get());
    return {place, wide};
}

void RasterView::filter(const Unfiltered& part, int32_t first, std::span<const Plane> planes) const {
    {
        std::unique_lock lock(filtering_, std::defer_lock);
        if (vexa::isSerial(filter_.get())) lock.lock();
        filterAt(filter_.get(), part.place, part.block.get());
    }
    const std::vector<Plane> all = planesOf(part.block.get());
    for (size_t i = 0; i < planes.size(); ++i)
        copyPart(all.at(static_cast<size_t>(first - 1) + i), reach_.left, reach_.top, planes[i], 0, 0, planes[i].width,
                 planes[i].height);
}

void RasterView::readAll(int32_t tileSize, const TakeTile& take) const {
    if (!vexa::isSerial(filter_.get()) || areBandsSerial()) return readTiles(*this, tileSize, tileSize, take, true);
    const std::vector<CellWindow> tiles = tilesOf(shape_->grid, tileSize, tileSize);
    const rstPixelType type = shape_->bands.at(0).type;
    const size_t tileBytes = static_cast<size_t>(tileSize) * static_cast<size_t>(tileSize) * shape_->bands.size() *
                             static_cast<size_t>(bytesPerPixel(type)),
                 most = std::max<size_t>((size_t{256} << 20) / tileBytes, 1);
    inOrder(
        tiles.size(), std::clamp<size_t>(std::thread::hardware_concurrency(), 1, most),
        [&](size_t i) { return readUnfiltered(tiles[i], type); },
        [&](size_t i, const Unfiltered& part) {
            std::vector<OwnedPlane> own;
            std::vector<Plane> planes;
            for (size_t band = 0; band < shape_->bands.size(); ++band)
                planes.push_back(
                    own.emplace_back(static_cast<int32_t>(tiles[i].columns), static_cast<int32_t>(tiles[i].rows), type)
                        .plane());
            filter(part, 1, planes);
            take(tiles[i], planes);
            return true;
        });
}

}  // namespace vexa
