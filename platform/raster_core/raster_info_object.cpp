/*
 * Holds the description of a raster for hosts and converts it from and to a SourceShape. The
 * object keeps the box and the cell size; numbers of columns and rows are computed from them at
 * each request, so a setter never has to update them. `newRasterInfo` fills the state directly,
 * while `shapeOf` asks through IRasterInfo alone and so accepts other implementations of it, too.
 */
#include "platform/raster_core/raster_info_object.h"

#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"

namespace vexa {
namespace {

class RasterInfoObject final : public Object<RasterInfoObject, IRasterInfo, IRasterInfoEdit,
                                             IMultidimensionalRasterInfo, PersistedInText<RasterInfoObject>> {
public:
    static constexpr Guid clsid = classes::RasterInfo;
    static constexpr auto className = "RasterInfo";
    static constexpr Versions versions{1};
    // Everything the object knows, in one aggregate, so that `newRasterInfo` can replace it as a
    // whole. Its designated initialisers must follow the order of these members.
    struct State {
        int32_t bands = 1;
        rstPixelType type = PT_U8;
        double cellWidth = 0, cellHeight = 0;
        std::vector<double> extent;  // left, bottom, right, top; empty when unknown
        Ref<ISpatialReference> reference;
        Variant noData;
        Ref<IGeodataXform> xform;
        Ref<IMultidimensionalInfo> slices;
        // Block size and levels describe how pixels are stored, and aren't part of the object's stored form.
        int32_t blockWidth = 512, blockHeight = 512, levels = 0;
        // Hands each stored field to `a` together with its name. A new member that should be
        // stored has to be listed here as well.
        void fields(auto& a) {
            a("BandCount", bands);
            a("PixelType", type);
            a("CellWidth", cellWidth);
            a("CellHeight", cellHeight);
            a("Extent", extent);
            a("SpatialReference", reference);
            a("NoData", noData);
            a("GeodataXform", xform);
            a("MultidimensionalInfo", slices);
        }
        // `box()` reads four numbers from any extent that isn't empty, so another length would
        // take it beyond the end of the vector.
        void check() const {
            if (!extent.empty() && extent.size() != 4) fail(E_FAIL, "The extent of a stored raster is damaged.");
        }
    };
    State state;

    Box2 box() const {
        return state.extent.empty() ? Box2() : Box2{state.extent[0], state.extent[1], state.extent[2], state.extent[3]};
    }
    // The order must match that in `box()`: left, bottom, right, top.
    void setBox(const Box2& box) { state.extent = {box.xMin, box.yMin, box.xMax, box.yMax}; }
    // Computed anew each time, so a change of the extent or the cell size shows in the width and
    // height at once.
    GridGeometry grid() const { return GridGeometry::fitted(box(), state.cellWidth, state.cellHeight); }

    HRESULT get_BandCount(int32_t* count) override { return give(count, state.bands); }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, state.type); }
    HRESULT get_Width(int32_t* width) override {
        return guarded([&] { return give(width, grid().columns); });
    }
    HRESULT get_Height(int32_t* height) override {
        return guarded([&] { return give(height, grid().rows); });
    }
    HRESULT get_BlockWidth(int32_t* width) override { return give(width, state.blockWidth); }
    HRESULT get_BlockHeight(int32_t* height) override { return give(height, state.blockHeight); }
    HRESULT get_Origin(IPnt** upperLeft) override {
        return guarded([&] { return give(upperLeft, newPnt(box().xMin, box().yMax)); });
    }
    HRESULT get_CellSize(IPnt** size) override {
        return guarded([&] { return give(size, newPnt(state.cellWidth, state.cellHeight)); });
    }
    // The envelope is made from the stored numbers; the object holds none that a host could change
    // behind its back.
    HRESULT get_Extent(IEnvelope** extent) override {
        return guarded([&] { return give(extent, newEnvelope(box(), state.reference.get())); });
    }
    // The object keeps a single extent and a single reference, so the native ones are the same.
    HRESULT get_NativeExtent(IEnvelope** extent) override { return get_Extent(extent); }
    HRESULT get_SpatialReference(ISpatialReference** reference) override { return give(reference, state.reference); }
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override {
        return get_SpatialReference(reference);
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override { return give(xform, state.xform); }
    HRESULT get_NoData(VARIANT* noData) override { return give(noData, state.noData); }
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) override { return give(info, state.slices); }
    HRESULT get_PyramidLevels(int32_t* levels) override { return give(levels, state.levels); }

    HRESULT put_CellSize(IPnt* size) override {
        if (!size) return E_POINTER;
        return guarded([&] {
            const auto [width, height] = coordsOf(size);
            // Both sizes are checked before either is stored, so a refused size leaves the old one
            // in place. The negated form also refuses values that are not a number.
            if (!(width > 0 && height > 0)) fail(E_INVALIDARG, "The width or height of the cells isn't above 0.");
            state.cellWidth = width;
            state.cellHeight = height;
        });
    }
    HRESULT put_PixelType(rstPixelType type) override {
        return isPixelType(type) ? (state.type = type, S_OK) : E_INVALID_PIXEL_TYPE;
    }
    HRESULT putref_Extent(IEnvelope* extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] {
            setBox(boxOf(extent));
            // The reference of the extent is taken only while the object has none. Later extents
            // replace the box but leave the reference as it is.
            if (!state.reference) check(extent->get_SpatialReference(state.reference.out()));
        });
    }
    // Null removes the reference; the next call of `putref_Extent` then brings its own.
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        return state.reference = Ref(reference), S_OK;
    }
    HRESULT putref_GeodataXform(IGeodataXform* xform) override { return state.xform = Ref(xform), S_OK; }
    HRESULT put_BandCount(int32_t count) override { return count > 0 ? (state.bands = count, S_OK) : E_INVALIDARG; }
};
REGISTER_CLASS(RasterInfoObject);

}  // namespace

// Bands may differ in their NoData values, but the object has room for one Variant, so
// `noDataOfAll` combines them. An entry is added even for a band without a value, which keeps the
// list in step with the bands.
Ref<IRasterInfo> newRasterInfo(const SourceShape& shape, IGeodataXform* xform, IMultidimensionalInfo* slices) {
    const Ref<RasterInfoObject> info = make<RasterInfoObject>();
    std::vector<std::optional<double>> noData;
    for (const SourceBand& band : shape.bands) noData.push_back(band.noData);
    info->state = {.bands = static_cast<int32_t>(shape.bands.size()),
                   .type = shape.type(),
                   .cellWidth = shape.grid.cellWidth,
                   .cellHeight = shape.grid.cellHeight,
                   .reference = newReference(shape.reference),
                   .noData = noDataOfAll(noData),
                   .xform = Ref(xform),
                   .slices = Ref(slices),
                   .blockWidth = shape.blockWidth,
                   .blockHeight = shape.blockHeight,
                   .levels = static_cast<int32_t>(shape.levels.size())};
    // The initialisers above leave the extent empty, which stands for unknown, so it has to be set
    // after them.
    info->setBox(shape.grid.extent());
    return info;
}

// The shape gets only the grid, the reference and the bands. The transform, the slices, the block
// size and the levels of `info` aren't carried over.
SourceShape shapeOf(IRasterInfo* info) {
    if (!info) fail(E_INVALIDARG, "The function needs the description of a raster.");
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    Ref<IPnt> size;
    Variant noData;
    int32_t bands = 1;
    rstPixelType type = PT_U8;
    check(info->get_Extent(extent.out()));
    check(info->get_CellSize(size.out()));
    check(info->get_SpatialReference(reference.out()));
    check(info->get_BandCount(&bands));
    check(info->get_PixelType(&type));
    check(info->get_NoData(noData.out()));
    const auto [width, height] = coordsOf(size.get());
    // A new RasterInfo has cells of size 0 and is refused here until `put_CellSize` has been
    // called.
    if (!(width > 0 && height > 0)) fail(E_INVALIDARG, "The description of the raster has no size of its cells.");
    SourceShape shape{GridGeometry::fitted(boxOf(extent.get()), width, height), systemOf(reference.get()), {}};
    // The description has one pixel type for the whole raster, so each band gets the same one;
    // only the NoData value is looked up by band, counted from 0. Three bands of PT_U8 become
    // three entries of PT_U8 with the values for 0, 1 and 2.
    for (int32_t i = 0; i < bands; ++i) shape.bands.push_back({type, noDataOf(noData, i)});
    return shape;
}

}  // namespace vexa
