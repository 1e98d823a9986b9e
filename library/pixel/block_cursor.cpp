// Two cursors: one hands out the blocks of a raster or a band, each in a pixel block of its own; the other hands out
// the tiles of a tiled source as rectangles.
#include <vexa/pixel_access.h>

#include "pixel/block_walk.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

#include <cmath>
#include <functional>

namespace vexa {
namespace {

// Binding determines the size of the source, sets up the walk over it and stores a function that
// reads one block. Next then takes a window from the walk and passes it to that function. Every
// other method answers E_PENDING until binding was attempted.
class PixelBlockCursor final : public Object<PixelBlockCursor, IPixelBlockCursor> {
public:
    static constexpr Guid clsid = classes::PixelBlockCursor;
    static constexpr auto className = "PixelBlockCursor";

    // The caller's block size is used as it is, whatever the size of the pixels; bind refuses one
    // below 1.
    HRESULT InitByRawPixels(IRawPixels* pixels, int32_t blockWidth, int32_t blockHeight) override {
        return bind(Ref(pixels), [=](int32_t, int32_t) { return std::pair(blockWidth, blockHeight); });
    }
    // Blocks are at most 512 pixels each way and no larger than the raster: 300 by 2000 pixels are
    // read in blocks of 300 by 512.
    HRESULT InitByRaster(IRaster* raster) override {
        return bind(Ref(raster), [](int32_t width, int32_t height) {
            return std::pair(std::min(width, 512), std::min(height, 512));
        });
    }
    // Can also be called between two calls of Next; the walk then goes on with the new size.
    HRESULT UpdateBlockSize(int32_t width, int32_t height) override {
        if (!bound_) return E_PENDING;
        if (width < 1 || height < 1) return E_INVALIDARG;
        walk_.resize(width, height);
        return S_OK;
    }
    HRESULT QueryState(int32_t* blockWidth, int32_t* blockHeight) override {
        if (!bound_) return E_PENDING;
        if (!blockWidth || !blockHeight) return E_POINTER;
        *blockWidth = walk_.blockWidth();
        *blockHeight = walk_.blockHeight();
        return S_OK;
    }
    HRESULT put_ScanMode(vexaRasterScanModeEnum mode) override {
        if (!bound_) return E_PENDING;
        // Any mode other than ScanColumns goes by rows.
        walk_.setByColumns(mode == ScanColumns);
        return S_OK;
    }

    HRESULT Next(int32_t* left, int32_t* top, int32_t* width, int32_t* height, IPixelBlock** block) override {
        if (!bound_) return E_PENDING;
        if (!left || !top || !width || !height || !block) return E_POINTER;
        *left = *top = *width = *height = 0;
        *block = nullptr;
        // The outputs were cleared before this, so at the end, or when reading fails, the caller
        // finds zeros and a null block instead of values from the previous call.
        return guarded([&] {
            CellWindow area;
            if (!walk_.nextBlock(area)) return S_FALSE;
            // The block is read before any output is set, so a position is never reported without
            // its pixels.
            const Ref<IPixelBlock> filledBlock =
                readBlock_(newPnt(area.column, area.row).get(), newPnt(area.columns, area.rows).get());
            *left = static_cast<int32_t>(area.column);
            *top = static_cast<int32_t>(area.row);
            *width = static_cast<int32_t>(area.columns);
            *height = static_cast<int32_t>(area.rows);
            return give(block, filledBlock);
        });
    }

private:
    // Serves both kinds of source, which are read by the same two calls. The block size comes from
    // a function because the default depends on the width and height, known only after the query
    // below.
    template<class Source, class Size> HRESULT bind(Ref<Source> source, Size&& blockSize) {
        if (bound_) return E_PENDING;
        bound_ = true;  // also after a failure: a cursor can be bound only once
        return guarded([&] {
            const auto properties = source.template query<IRasterProps>();
            if (!properties) fail(E_INVALIDARG, "There is nothing to read whose size is known.");
            int32_t width = 0, height = 0;
            check(properties->get_Width(&width));
            check(properties->get_Height(&height));
            const auto [blockWidth, blockHeight] = blockSize(width, height);
            // This also catches an empty raster: with a width of 0 the default block width is
            // min(0, 512) = 0.
            if (blockWidth < 1 || blockHeight < 1) fail(E_INVALIDARG, "The block has no pixels.");
            walk_ = BlockWalk({0, 0, width, height}, blockWidth, blockHeight);
            // The function holds its own reference to the source, which keeps it alive for as long
            // as the cursor needs it.
            readBlock_ = [source](IPnt* topLeft, IPnt* size) {
                Ref<IPixelBlock> block;
                check(source->CreatePixelBlock(size, block.out()));
                check(source->Read(topLeft, block.get()));
                return block;
            };
        });
    }

    bool bound_ = false;
    BlockWalk walk_;
    std::function<Ref<IPixelBlock>(IPnt* topLeft, IPnt* size)> readBlock_;
};
REGISTER_CLASS(PixelBlockCursor);

// Init works out how many tiles cover the area, and Next computes each rectangle from its column
// and row. No pixels are read, and the source is needed only during Init.
class TileCursor final : public Object<TileCursor, ITileCursor> {
public:
    static constexpr Guid clsid = classes::TileCursor;
    static constexpr auto className = "TileCursor";

    // With keepCellSize the cell size of an earlier Init is used again. On a new cursor that is 0,
    // so the check below refuses it.
    HRESULT Init(ITilingSource* source, int32_t keepCellSize, IEnvelope* extent) override {
        if (!source) return E_INVALIDARG;
        return guarded([&] {
            Ref<ISpatialReference> reference;
            check(source->get_SpatialReference(reference.out()));
            Ref<IEnvelope> full;
            // Without an extent the whole source is covered; a given one is first taken in the
            // spatial reference of the source.
            if (!extent) check(source->get_Extent(full.out()));
            const Box2 area = extent ? boxIn(extent, reference.get()) : boxOf(full.get());
            double cellWidth = cellWidth_, cellHeight = cellHeight_;
            if (!keepCellSize) {
                Ref<IPnt> size;
                check(source->get_CellSize(size.out()));
                std::tie(cellWidth, cellHeight) = coordsOf(size.get());
            }
            int32_t tileWidth = 0, tileHeight = 0;
            check(source->get_TileWidth(&tileWidth));
            check(source->get_TileHeight(&tileHeight));
            // The comparison is negated so that NaN as a cell size is refused as well.
            if (!(cellWidth > 0 && cellHeight > 0) || tileWidth < 1 || tileHeight < 1 || area.isEmpty())
                fail(E_INVALIDARG, "The tiles or their cells have no size.");

            // Members change only once everything has been checked, so a failed Init leaves an
            // earlier walk as it was.
            reference_ = reference;
            left_ = area.xMin;
            top_ = area.yMax;
            cellWidth_ = cellWidth;
            cellHeight_ = cellHeight;
            tileWidth_ = tileWidth;
            tileHeight_ = tileHeight;
            // The number of whole tiles that cover the cells.
            columns_ = std::max(std::ceil(std::floor((area.xMax - area.xMin) / cellWidth + 0.5) / tileWidth), 1.0);
            // Adding 0.5 and rounding down gives the nearest number of cells, so a tiny excess
            // doesn't cost another tile. 101 cells in tiles of 50 make 2.02, hence 3 tiles. An
            // extent below half a cell still gets one.
            rows_ = std::max(std::ceil(std::floor((area.yMax - area.yMin) / cellHeight + 0.5) / tileHeight), 1.0);
            column_ = row_ = 0;
        });
    }
    // Before Init there are 0 rows, so the first call already answers S_FALSE. Tiles at the right
    // and lower edges keep their full size and may reach beyond the extent.
    HRESULT Next(IEnvelope** tile) override {
        if (!tile) return E_POINTER;
        if (row_ >= rows_) return S_FALSE;
        return guarded([&] {
            const double width = tileWidth_ * cellWidth_, height = tileHeight_ * cellHeight_;
            const double x = left_ + column_ * width, y = top_ - row_ * height;
            // Created before the position advances, so if this fails the next call tries the same
            // tile again.
            const Ref<IEnvelope> envelope = newEnvelope({x, y - height, x + width, y}, reference_.get());
            if (++column_ >= columns_) {
                column_ = 0;
                ++row_;
            }
            return give(tile, envelope);
        });
    }
    HRESULT get_TileWidth(int32_t* cells) override { return give(cells, tileWidth_); }
    HRESULT get_TileHeight(int32_t* cells) override { return give(cells, tileHeight_); }

private:
    Ref<ISpatialReference> reference_;
    double left_ = 0, top_ = 0, cellWidth_ = 0, cellHeight_ = 0;
    int32_t tileWidth_ = 0, tileHeight_ = 0;
    double columns_ = 0, rows_ = 0, column_ = 0, row_ = 0;  // counted in tiles; doubles, as integers could overflow
};
REGISTER_CLASS(TileCursor);

}  // namespace
}  // namespace vexa
