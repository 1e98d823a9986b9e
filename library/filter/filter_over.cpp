/*
 * Makes pixel sources that filter what they read from another source. Work given as a function
 * runs on planes that belong to the calling thread, so reads need not wait for each other; a
 * filter object gets whole blocks under a lock, after it has been told where they lie. Both ways
 * read the cells with the margin that the filter needs, change this wider copy and cut out the
 * part that was asked for. sourceOver lets a filter make its own source, and where it returns
 * null, blocksThrough can be used.
 */
#include "filter/filter_over.h"

#include "platform/core/in_order.h"
#include "platform/core/usable_cores.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/read_tiles.h"

#include <vexa/pixel_filters.h>

#include <mutex>

namespace vexa {

void OpenSource::readAll(int32_t tileSize, const TakeTile& take) const {
    readTiles(*this, tileSize, tileSize, take, {.readsAhead = true});
}

namespace {

class ChangedCells final : public OpenOver {
public:
    // With a margin, `kept` is raised to Kept::scale at least. This relies on the order of the
    // enumerators, in which a later one promises less.
    ChangedCells(WorkOnPlanes work, OpenPixels source, const FilterReach& reach, FilteredBands bands, Kept kept)
        : OpenOver(std::move(source)),
          work_(std::move(work)),
          reach_(reach),
          bands_(bands),
          keptMeaning_(reach == FilterReach() ? kept : std::max(kept, Kept::scale)) {}

    Origin originOf(int32_t band) const override { return {source_, band, keptMeaning_}; }

    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const override {
        if (planes.empty()) return;
        const auto count = static_cast<int32_t>(source_->shape()->bands.size());
        // The work needs all bands, but the caller wants only some of them. All are then read, and
        // the others are dropped after the work.
        const bool isPart = bands_ == FilteredBands::together && static_cast<int32_t>(planes.size()) < count;
        // Without a margin or missing bands the work can be done directly in the caller's planes,
        // with no copy.
        if (reach_ == FilterReach() && !isPart) {
            source_->readFrom(first, column, row, planes);
            return work_(first, {column, row, planes[0].width, planes[0].height}, planes);
        }
        // A width of 256 with a reach of 2 to the left and 4 to the right becomes 262. Bands count
        // from 1, so reading all of them starts there.
        const int32_t firstRead = isPart ? 1 : first, width = planes[0].width + reach_.left + reach_.right,
                      height = planes[0].height + reach_.top + reach_.bottom;
        const OwnedPlanes wide(width, height, isPart ? static_cast<size_t>(count) : planes.size(), planes[0].type);
        // At the edge of the raster this asks for cells outside it: column 0 with a reach of 2
        // starts at -2.
        source_->readFrom(firstRead, column - reach_.left, row - reach_.top, wide);
        work_(firstRead, {column - reach_.left, row - reach_.top, width, height}, wide);
        // The offset is 0 unless all bands were read. If band 3 was asked for then, its plane is
        // wide[2].
        for (size_t i = 0; i < planes.size(); ++i)
            copyPart(wide[static_cast<size_t>(first - firstRead) + i], reach_.left, reach_.top, planes[i], 0, 0,
                     planes[i].width, planes[i].height);
    }

private:
    const WorkOnPlanes work_;
    const FilterReach reach_;
    const FilteredBands bands_;
    const Kept keptMeaning_;
};

// Runs a filter on one block at a time, and tells it beforehand where the block lies.
class FilteredBlocks final : public OpenOver {
public:
    // The margin is measured only once. If the filter's window changes later, this source goes on
    // with the old margin, and a new source is needed.
    FilteredBlocks(IPixelFilter* filter, OpenPixels source)
        : OpenOver(std::move(source)), filter_(filter), reach_(reachOf(filter)) {}

    bool isSerial() const override { return true; }
    // A host's filter may do anything to the pixels. Most filters keep the scale of the values.
    Origin originOf(int32_t band) const override {
        return {source_, band, filter_.query<IStatsHistogramFilter>() ? Kept::values : Kept::scale};
    }

    // The block is read before the lock in `filter` is taken, so a slow source doesn't keep other
    // threads from filtering. The filter gets blocks in the order of the calls, whereas readAll
    // keeps the order of the tiles.
    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const override {
        if (planes.empty()) return;
        const CellWindow cells{column, row, planes[0].width, planes[0].height};
        filter(cells, readBlock(cells, planes[0].type), first, planes);
    }

    // The source is read by many threads; the filter then gets the blocks in order on one thread.
    void readAll(int32_t tileSize, const TakeTile& take) const override {
        // A serial source can't be read by many threads, so the tiles are then read in the general
        // way.
        if (source_->isSerial()) return OpenSource::readAll(tileSize, take);
        const auto shape = this->shape();
        const Tiles tiles(shape->grid, tileSize, tileSize);
        const rstPixelType type = shape->bands.at(0).type;
        // Limits the blocks in work to about 256 MiB, not counting margins. Tiles of 512 by 512
        // with 3 bands of 4 bytes take 3 MiB, so at most 85 are allowed; a tile larger than the
        // limit still gets one.
        const size_t tileBytes = static_cast<size_t>(tileSize) * static_cast<size_t>(tileSize) * shape->bands.size() *
                                 static_cast<size_t>(bytesPerPixel(type)),
                     most = std::max<size_t>((size_t{256} << 20) / tileBytes, 1);
        inOrder(
            tiles.size(), std::min<size_t>(usableCores(), most), [&](size_t i) { return readBlock(tiles[i], type); },
            [&](size_t i, const Ref<IPixelBlock>& block) {
                // These planes have no margin and end with this call, so `take` has to copy what
                // it wants to keep.
                const OwnedPlanes planes(static_cast<int32_t>(tiles[i].columns), static_cast<int32_t>(tiles[i].rows),
                                         shape->bands.size(), type);
                filter(tiles[i], block, 1, planes);
                take(tiles[i], planes);
                return true;
            });
    }

private:
    // Reads all bands, even if the caller wants fewer, because the filter may combine them. Each
    // call makes a new block, which the filter is free to change.
    Ref<IPixelBlock> readBlock(const CellWindow& cells, rstPixelType type) const {
        const Ref<IPixelBlock> block =
            newPixelBlock({static_cast<int32_t>(shape()->bands.size()),
                           static_cast<int32_t>(cells.columns) + reach_.left + reach_.right,
                           static_cast<int32_t>(cells.rows) + reach_.top + reach_.bottom, type});
        source_->readFrom(1, cells.column - reach_.left, cells.row - reach_.top, planesOf(block.get()));
        return block;
    }
    void filter(const CellWindow& cells, const Ref<IPixelBlock>& block, int32_t first,
                std::span<const Plane> planes) const {
        {
            // Preparing and filtering have to stay together. If another thread could prepare its
            // block in between, the filter would work with the wrong place.
            const std::lock_guard lock(filtering_);
            const auto shape = this->shape();
            if (const auto told = filter_.query<IPixelFilter2>()) {
                const BlockShape size = shapeOf(block.get());
                const Ref<IEnvelope> extent = newEnvelope(shape->grid.extent(), newReference(shape->reference).get());
                check(told->PrepareRaster(shape->grid.columns, shape->grid.rows, extent.get()));
                // Place and size include the margin, since this is the block that the filter sees.
                // For the first tile the top left corner may therefore be negative.
                check(told->PrepareBlock(
                    newPnt(static_cast<double>(cells.column - reach_.left), static_cast<double>(cells.row - reach_.top))
                        .get(),
                    size.width, size.height));
            }
            const auto counting = filter_.query<IFilterMargin>();
            if (counting) check(counting->put_Margin(reach_));
            // The result is checked only after the margin has been taken back, because check
            // throws. Otherwise a failure would leave the filter with a margin that its next user
            // doesn't expect.
            const HRESULT result = filter_->Filter(block.get());
            if (counting) check(counting->put_Margin({}));
            check(result, "A pixel filter failed.");
        }
        // Needs no lock, as the block belongs to this call. The planes are taken only now because
        // the filter may have changed the pixel type, and at() throws if it has left too few
        // bands.
        const std::vector<Plane> all = planesOf(block.get());
        for (size_t i = 0; i < planes.size(); ++i)
            copyPart(all.at(static_cast<size_t>(first - 1) + i), reach_.left, reach_.top, planes[i], 0, 0,
                     planes[i].width, planes[i].height);
    }

    const Ref<IPixelFilter> filter_;
    const FilterReach reach_;
    mutable std::mutex filtering_;
};

}  // namespace

OpenPixels changedBy(WorkOnPlanes work, const OpenPixels& source, const FilterReach& reach, FilteredBands bands,
                     Kept kept) {
    return std::make_shared<ChangedCells>(std::move(work), source, reach, bands, kept);
}

// The result is also null for a filter that doesn't have IFilterOver at all, so callers have to
// test it before they read.
OpenPixels sourceOver(const OpenPixels& source, IPixelFilter* filter, rstResamplingTypes method) {
    if (!filter) return source;
    const auto own = queryAs<IFilterOver>(filter);
    return own ? own->Over(source, method) : nullptr;
}
OpenPixels blocksThrough(IPixelFilter* filter, const OpenPixels& source) {
    return std::make_shared<FilteredBlocks>(filter, source);
}

FilterState FilterState::of(IPixelFilter* filter) {
    const auto own = queryAs<IFilterOver>(filter);
    return {own ? own->GetRevision() : 0, reachOf(filter)};
}

}  // namespace vexa
