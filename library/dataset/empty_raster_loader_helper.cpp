// An empty raster as loaders see it: a grid of known size whose cells are all NoData.
#include <vexa/empty_raster.h>
#include <vexa/persist.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>

#include "dataset/empty_raster.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/grid_geometry.h"

#include <cmath>
#include <cstring>
#include <tuple>

namespace vexa {
namespace {

// Starts as one U8 band with a single cell at the place that marks an empty raster. The setters
// further down, SnapToGrid and SetFromDefinition change that description, and the getters and
// GetRowBuffers answer from it. The raster is used for its grid and its attribute table; its cells
// are never read.
class EmptyRasterLoaderHelper final
    : public Object<EmptyRasterLoaderHelper, IRasterLoaderHelper5, IEmptyRasterLoaderHelper2> {
public:
    static constexpr Guid clsid = classes::EmptyRasterLoaderHelper;
    static constexpr auto className = "EmptyRasterLoaderHelper";

    HRESULT Reserved1() override { return E_FAIL; }
    PROPERTY_OBJECT(IRaster, Raster, raster_);
    HRESULT Reserved2() override { return E_FAIL; }
    HRESULT Reserved3() override { return E_FAIL; }
    // Stays false even when putref_Pixels has stored a block.
    HRESULT get_HasPixels(VARIANT_BOOL* has) override { return give(has, false); }
    HRESULT Reserved4() override { return E_FAIL; }
    HRESULT Begin() override { return S_OK; }
    HRESULT get_ColumnCount(int32_t* columns) override { return give(columns, columns_); }
    HRESULT get_RowCount(int32_t* rows) override { return give(rows, rows_); }
    HRESULT get_BandCount(int32_t* bands) override { return give(bands, bands_); }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, type_); }
    HRESULT get_Extent(IEnvelope** extent) override { return give(extent, extent_); }
    // The reference is kept inside the extent, not in a field of its own. Whatever replaces
    // extent_, such as putref_Extent or SnapToGrid, therefore replaces the reference too.
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return extent_ ? extent_->get_SpatialReference(reference) : E_FAIL;
    }

    // Gives three bytes for each color, lowest byte first, followed by the cell values as 32-bit
    // integers if the colormap supplies them. Two colors with values make 2 * 3 + 2 * 4 = 14
    // bytes. The bytes belong to the helper and last until another colormap is set.
    HRESULT GetColormapBytes(int32_t* count, uint8_t** bytes) override {
        if (!count || !bytes) return E_POINTER;
        *count = 0;
        *bytes = nullptr;
        // Having no colormap is a success with a count of 0 and a null pointer.
        if (!colormap_) return S_OK;
        return guarded([&] {
            // The bytes are built once and reused until putref_Colormap clears them.
            if (colormapBytes_.empty()) {
                // The interface that has both colors and values is preferred. With the other one,
                // `values` stays empty and the result ends after the colors.
                const auto colormapWithValues = colormap_.query<IRasterColormap4>();
                const auto byValue = colormap_.query<IRasterColormap2>();
                Variant colors, values;
                if (colormapWithValues)
                    check(colormapWithValues->get_Colors(colors.out())),
                        check(colormapWithValues->get_Values(values.out()));
                else if (byValue) check(byValue->get_ColorsByValue(colors.out()));
                const std::vector<int32_t> packed = colors.list<int32_t>(), all = values.list<int32_t>();
                // No colors, or a number of values that doesn't match them, gives S_FALSE. The
                // outputs are then still 0 and null, and since nothing was stored the next call
                // tries again.
                if (packed.empty() || (colormapWithValues && all.size() != packed.size())) return S_FALSE;
                for (const int32_t color : packed)
                    for (const int place : {0, 8, 16})
                        colormapBytes_.push_back(static_cast<uint8_t>(static_cast<uint32_t>(color) >> place));
                // Marks where the values begin, so it has to be taken before the resize: 6 for two
                // colors.
                const size_t end = colormapBytes_.size();
                colormapBytes_.resize(end + all.size() * sizeof(int32_t));
                // Without values `end` equals the size, and there would be no element to take the
                // address of.
                if (!all.empty()) std::memcpy(&colormapBytes_[end], all.data(), all.size() * sizeof(int32_t));
            }
            *count = static_cast<int32_t>(colormapBytes_.size());
            *bytes = colormapBytes_.data();
            return S_OK;
        });
    }
    // Hands out zeroed buffers that the helper owns. The row buffer has room for one row of every
    // band, while rowBytes counts a single band: 10 columns of 3 U8 bands give 10 in rowBytes and
    // a buffer of 30. Another call refills the buffers and may move them, so earlier pointers must
    // not be used after it.
    HRESULT GetRowBuffers(int32_t* rowBytes, uint8_t** row, int32_t* maskBytes, uint8_t** mask) override {
        if (!rowBytes || !row || !maskBytes || !mask) return E_POINTER;
        return guarded([&] {
            // Counted in 64 bits, as the number of bits can pass the 32-bit range although the
            // bytes fit: 100 million columns of 32 bits are 3.2 billion bits but 400 million
            // bytes. Adding 7 rounds up to whole bytes, so 10 columns of one bit take 2.
            const int64_t bytes = (int64_t{bitsPerPixel(type_)} * columns_ + 7) / 8;
            if (bytes > INT32_MAX) fail(E_OUTOFMEMORY, "A row of this raster is too long.");
            row_.assign(static_cast<size_t>(bytes) * static_cast<size_t>(bands_), 0);
            // One bit per column, shared by the bands. Zero bits mean NoData.
            mask_.assign((static_cast<size_t>(columns_) + 7) / 8, 0);
            *rowBytes = static_cast<int32_t>(bytes);
            *row = row_.data();
            *maskBytes = static_cast<int32_t>(mask_.size());
            *mask = mask_.data();
        });
    }
    HRESULT End() override { return S_OK; }

    // Moves the raster's extent onto the grid that passes through x and y, then gives the raster
    // and this helper the same extent and size. Without a raster nothing changes and the call
    // succeeds.
    HRESULT SnapToGrid(double x, double y, double cellWidth, double cellHeight) override {
        if (!raster_) return S_OK;
        return guarded([&] {
            const auto properties = raster_.query<IRasterProps>();
            Ref<IEnvelope> extent;
            // Written as a negated test so that NaN is refused along with zero and negative sizes.
            if (!properties || !(cellWidth > 0 && cellHeight > 0)) fail(E_INVALIDARG, "There are no such cells.");
            check(properties->get_Extent(extent.out()));
            Box2 area = boxOf(extent.get());
            // Rounds the left and top edges to the nearest grid line, with ties going left and up.
            // For cells of 10 on a grid through 0, a left edge of 3 gives ceil(0.3 - 0.5) = 0 and
            // so 0; a top of 7 gives ceil(-0.7 - 0.5) = -1 and so 10.
            area.xMin = x + std::ceil((area.xMin - x) / cellWidth - 0.5) * cellWidth;
            area.yMax = y - std::ceil((y - area.yMax) / cellHeight - 0.5) * cellHeight;
            // The right and bottom edges follow from whole cells. With the left at 0 and the top
            // at 10, a right edge of 103 and a bottom of -97 become 100 and -100, which is 10
            // columns and 11 rows.
            const GridGeometry grid = GridGeometry::fitted(area, cellWidth, cellHeight);
            const Box2 snapped = grid.extent();
            check(extent->PutCoords(snapped.xMin, snapped.yMin, snapped.xMax, snapped.yMax));
            check(properties->put_Width(grid.columns));
            check(properties->put_Height(grid.rows));
            check(properties->put_Extent(extent.get()));
            // The helper's own fields change last, so if the raster refuses a value they keep
            // their former state.
            extent_ = extent;
            columns_ = grid.columns;
            rows_ = grid.rows;
        });
    }

    HRESULT Reserved5() override { return S_FALSE; }
    // Passes the raster's attribute table to the dataset. A dataset that can't be edited this way,
    // no raster or no table are passed over quietly, and S_FALSE is the answer even when a table
    // was handed on; failures of the calls are still raised.
    HRESULT TransferAttributeTable(IUnknown* dataset) override {
        return guarded([&] {
            const auto target = queryAs<IRasterDatasetEdit2>(dataset);
            const auto source = raster_.query<IRaster2>();
            Ref<ITable> table;
            if (target && source) check(source->get_AttributeTable(table.out()));
            if (table) check(target->AlterAttributeTable(table.get()));
            return S_FALSE;
        });
    }
    HRESULT Reserved6() override { return S_FALSE; }
    HRESULT Reserved7() override { return S_FALSE; }
    HRESULT Reserved8() override { return S_FALSE; }
    HRESULT Reserved9() override { return S_FALSE; }
    HRESULT GetPlaneData(IPixelBlock* block, int32_t plane, VARIANT* pixels, VARIANT* mask) override {
        if (!block || !pixels || !mask) return E_POINTER;
        return guarded([&] {
            int32_t planes = 0;
            check(block->get_PlaneCount(&planes));
            const auto data = queryAs<IPixelBlock3>(block);
            // Planes count from 0, so a block with 3 planes accepts 0 to 2.
            if (plane < 0 || plane >= planes || !data) fail(E_FAIL, "The block has no such plane.");
            check(data->get_PixelDataByRef(plane, pixels));
            check(data->get_NoDataMaskByRef(plane, mask));
        });
    }
    HRESULT Reserved10() override { return S_FALSE; }
    HRESULT get_Pixels(IUnknown** block) override { return give(block, pixels_); }
    HRESULT Reserved11() override { return S_OK; }
    HRESULT Reserved12() override { return S_OK; }

    HRESULT put_BandCount(int32_t bands) override { return putCount(bands_, bands); }
    HRESULT put_PixelType(rstPixelType type) override {
        // The check comes first, so a refused type leaves type_ as it was.
        return guarded([&] { bitsPerPixel(type), type_ = type; });  // raises for an unknown pixel type
    }
    HRESULT put_ColumnCount(int32_t columns) override { return putCount(columns_, columns); }
    HRESULT put_RowCount(int32_t rows) override { return putCount(rows_, rows); }
    // Keeps a clone, so later changes to the caller's geometry don't reach the helper.
    HRESULT putref_Extent(IGeometry* extent) override {
        if (!extent) return E_INVALIDARG;
        return guarded([&] {
            Ref<IClone> copy;
            check(queryAs<IClone>(extent)->Clone(copy.out()));
            extent_ = copy.query<IEnvelope>();
        });
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        return extent_ ? extent_->putref_SpatialReference(reference) : E_FAIL;
    }
    // Lays the extent out from its upper left corner, using the definition's cell size as the
    // width and height of the whole extent. Origin (5, 6) with a cell of 2 by 3 gives x from 5 to
    // 7 and y from 3 to 6.
    HRESULT SetFromDefinition(IRasterStorageDef* definition, VARIANT_BOOL useOrigin) override {
        if (!definition) return E_INVALIDARG;
        return guarded([&] {
            if (!extent_) fail(E_FAIL, "There is no extent.");
            const Box2 now = boxOf(extent_.get());
            // The present corner and size are the defaults for whatever the definition doesn't
            // supply.
            double left = now.xMin, top = now.yMax, width = now.width(), height = now.height();
            Ref<IPnt> cell;
            Ref<IPoint> origin;
            if (const auto more = queryAs<IRasterCellSizeDef>(definition)) check(more->get_CellSize(cell.out()));
            if (cell) std::tie(width, height) = coordsOf(cell.get());
            // The origin is read for exactly VARIANT_TRUE; with other values the corner stays
            // where it is.
            if (useOrigin == VARIANT_TRUE) check(definition->get_Origin(origin.out()));
            if (origin) check(origin->QueryCoords(&left, &top));
            check(extent_->PutCoords(left, top - height, left + width, top));
        });
    }
    HRESULT putref_Pixels(IUnknown* block) override { return pixels_ = Ref(block), S_OK; }
    // The packed bytes must go with the old colormap, or GetColormapBytes would go on returning
    // them.
    HRESULT putref_Colormap(IRasterColormap* colormap) override {
        return colormap_ = Ref(colormap), colormapBytes_.clear(), S_OK;
    }

private:
    // Refuses counts below 1 and keeps the old value, so callers can't set an empty or negative
    // size that GetRowBuffers would then multiply.
    static HRESULT putCount(int32_t& place, int32_t count) { return count < 1 ? E_INVALIDARG : (place = count, S_OK); }

    Ref<IRaster> raster_;
    // In the order xMin, yMin, xMax, yMax: the marking origin is the upper left corner, and the
    // one cell reaches right and down from it.
    Ref<IEnvelope> extent_ = newEnvelope({empty_raster::left, empty_raster::top - empty_raster::cellSize,
                                          empty_raster::left + empty_raster::cellSize, empty_raster::top});
    Ref<IUnknown> pixels_;
    Ref<IRasterColormap> colormap_;
    int32_t bands_ = 1, columns_ = 1, rows_ = 1;
    rstPixelType type_ = PT_U8;
    // These own the memory whose addresses GetRowBuffers and GetColormapBytes give out, so callers
    // must not free it, nor use it after the helper is gone.
    std::vector<uint8_t> row_, mask_, colormapBytes_;
};
REGISTER_CLASS(EmptyRasterLoaderHelper);

}  // namespace
}  // namespace vexa
