#include "raster/raw_blocks.h"

#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {
namespace {

class RasterInfoObject final : public Object<RasterInfoObject, IRasterInfo> {
public:
    static constexpr Guid clsid{"2B7F3D64-6C1B-4E0B-9D35-7A3C4F6E1D20"};
    static constexpr auto className = "RasterInfo";
    BlockLayout layout;

    HRESULT get_BandCount(int32_t* count) override { return give(count, layout.bands); }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, layout.type); }
    HRESULT get_Width(int32_t* width) override { return give(width, layout.grid.columns); }
    HRESULT get_Height(int32_t* height) override { return give(height, layout.grid.rows); }
    HRESULT get_BlockWidth(int32_t* width) override { return give(width, layout.blockWidth); }
    HRESULT get_BlockHeight(int32_t* height) override { return give(height, layout.blockHeight); }
    HRESULT get_Origin(IPnt** upperLeft) override {
        return guarded([&] { return give(upperLeft, newPnt(layout.grid.left, layout.grid.top)); });
    }
    HRESULT get_CellSize(IPnt** size) override {
        return guarded([&] { return give(size, newPnt(layout.grid.cellWidth, layout.grid.cellHeight)); });
    }
    HRESULT get_Extent(IEnvelope** extent) override {
        return guarded(
            [&] { return give(extent, newEnvelope(layout.grid.extent(), newReference(layout.reference).get())); });
    }
    HRESULT get_NativeExtent(IEnvelope** extent) override { return get_Extent(extent); }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return guarded([&] { return give(reference, newReference(layout.reference)); });
    }
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override {
        return get_SpatialReference(reference);
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override { return give(xform, Ref<IGeodataXform>()); }
    HRESULT get_NoData(VARIANT* noData) override { return VariantCopy(noData, &layout.noData.get()); }
    HRESULT get_PyramidLevels(int32_t* levels) override { return give(levels, layout.levels); }
};

}  // namespace

GridGeometry BlockLayout::at(int32_t level) const {
    const int64_t step = int64_t{1} << level;
    const auto parts = [&](int32_t cells) { return static_cast<int32_t>((cells + step - 1) / step); };
    return {grid.left,
            grid.top,
            grid.cellWidth * static_cast<double>(step),
            grid.cellHeight * static_cast<double>(step),
            parts(grid.columns),
            parts(grid.rows)};
}

Ref<IRasterInfo> newRasterInfo(const BlockLayout& layout) {
    const Ref<RasterInfoObject> info = make<RasterInfoObject>();
    info->layout = layout;
    return info;
}

HRESULT RawBlocks::get_RasterInfo(IRasterInfo** info) {
    if (!info) return E_POINTER;
    return guarded([&] { return give(info, newRasterInfo(layout())); });
}
HRESULT RawBlocks::CreatePixelBlock(IPixelBlock** block) {
    if (!block) return E_POINTER;
    return guarded([&] {
        const BlockLayout own = layout();
        return give(block, newPixelBlock({own.bands, own.blockWidth, own.blockHeight, own.type}));
    });
}
HRESULT RawBlocks::ReadBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    if (!block) return E_POINTER;
    return guarded([&] {
        const BlockLayout own = layout();
        if (level < 0 || level > std::min(own.levels, 30) || band >= own.bands)
            fail(E_INVALIDARG, "There is no such level or band.");
        const GridGeometry grid = own.at(level);
        const int64_t x = int64_t{column} * own.blockWidth, y = int64_t{row} * own.blockHeight;
        if (x < 0 || y < 0 || x >= grid.columns || y >= grid.rows) fail(E_INVALIDARG, "There is no such block.");
        readBlock(own, level, static_cast<int32_t>(x), static_cast<int32_t>(y), band, block);
    });
}
HRESULT RawBlocks::WriteBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    if (!block) return E_POINTER;
    if (level != 0) return E_INVALIDARG;  // pyramids follow from the pixels
    return guarded([&] {
        const BlockLayout own = layout();
        const int64_t x = int64_t{column} * own.blockWidth, y = int64_t{row} * own.blockHeight;
        if (x < 0 || y < 0 || x >= own.grid.columns || y >= own.grid.rows || band >= own.bands)
            fail(E_INVALIDARG, "There is no such block.");
        writeBlock(static_cast<int32_t>(x), static_cast<int32_t>(y), band, block);
    });
}
HRESULT RawBlocks::Flush() {
    return guarded([&] { flushBlocks(); });
}

}  // namespace vexa
