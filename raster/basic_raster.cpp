/*
 * Joins a list of bands into one raster whose grid comes from extent_, width_ and height_, and
 * reads, filters and writes pixels on that grid. A change to the bands goes through bandsChanged
 * to updateDefaults, which derives the reference, the extent, the size and the analysis cells, in
 * that order, as each builds on those before it. The flags ending in Set_ mark what a caller has
 * said, and derived values don't replace that; update_ suspends deriving while many bands are
 * added. Reading goes from the bands through readPlain and, where there is a filter, through
 * readFiltered. Writing bypasses the filter and works just where the grid has the cells of the
 * bands.
 */
#include "raster/basic_raster.h"

#include "filter/filter_reach.h"
#include "platform/com/activation.h"
#include "platform/core/enumerator.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "raster/band_read.h"
#include "raster/raster_band.h"

#include <vexa/pixel_access.h>

#include <cmath>

namespace vexa {
namespace {

rstPixelType typeOf(IRasterBand* band) {
    rstPixelType type = PT_U8;
    check(queryAs<IRasterProps>(band)->get_PixelType(&type));
    return type;
}

// A cell's number; places far beyond any raster count as far away.
int32_t cellAt(double place) {
    // std::clamp lets not-a-number through, and turning that into an integer is undefined, so it
    // is refused first.
    if (std::isnan(place)) fail(E_INVALIDARG, "There is no such place.");
    // Floor and not truncation: -0.5 lies in cell -1, whereas a plain cast would put it into cell
    // 0. The bounds of 2e9 lie inside the range of int32_t, which ends at 2147483647, so the cast
    // can't overflow.
    return static_cast<int32_t>(std::floor(std::clamp(place, -2e9, 2e9)));
}

}  // namespace

// ---- pixels

HRESULT BasicRaster::Read(IPnt* topLeft, IPixelBlock* block) {
    if (!block) return E_POINTER;
    return evaluated([&] {
        const auto [x, y] = coordsOf(topLeft);
        // Band -1 stands for all bands: plane 0 of the block gets band 0, plane 1 band 1, and so
        // on.
        readPixels(cellAt(x), cellAt(y), -1, block);
    });
}

// Serves whole blocks (band below zero) and a single band, which lands in plane 0 of the block.
// Without a filter, band is merely the band at which the planes begin, so a block of three planes
// read from band 2 gets bands 2, 3 and 4.
void BasicRaster::readPixels(int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    if (!filter_) return readPlain(column, row, std::max(band, 0), block);
    if (band < 0) return readFiltered(column, row, block);
    // A filter may mix the bands.
    const BlockShape shape = shapeOf(block);
    // The scratch block has a plane for each band, so the filter sees them all even though one
    // plane is kept.
    const Ref<IPixelBlock> all =
        newPixelBlock({static_cast<int32_t>(bands_.size()), shape.width, shape.height, shape.type});
    readFiltered(column, row, all.get());
    copyPart(planeOf(all.get(), band), 0, 0, planeOf(block, 0), 0, 0, shape.width, shape.height);
}

void BasicRaster::readPlain(int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    // Lays a grid over the block with the raster's own cell size, shifted by whole cells. With a
    // left edge of 100 and cells 10 wide, column 3 begins at 130; rows count downwards, so their
    // offset is taken from the top. A negative column or row gives a place outside the raster,
    // which readFiltered relies on for its margins.
    const GridGeometry all = grid();
    const BlockShape shape = shapeOf(block);
    BandReader reader({.grid = {all.left + column * all.cellWidth, all.top - row * all.cellHeight, all.cellWidth,
                                all.cellHeight, shape.width, shape.height},
                       .reference = reference_,
                       .xform = xform_.get(),
                       .method = method_});
    for (size_t i = static_cast<size_t>(band); const Plane& plane : planesOf(block)) {
        // A block may have more planes than there are bands left; the surplus planes aren't
        // touched.
        if (i >= bands_.size()) break;
        const std::optional<double> noData = noDataOf(noData_, static_cast<int32_t>(i));
        // A value that the pixels can't hold marks some all the same: those that have it before they are fitted to the type.
        const rstPixelType wide =
            noData && std::isfinite(*noData) && plane.type <= PT_F64 ? typeHolding(plane.type, *noData) : plane.type;
        // For a PT_U8 plane and a no-data value of -9999 the band is first read in a type that
        // holds both, so the reader can still find -9999. Converting to the narrow type comes
        // after, when those pixels are already marked as invalid in the plane.
        if (wide != plane.type) {
            const Ref<IPixelBlock> wideBlock = newPixelBlock({1, plane.width, plane.height, wide});
            const Plane widePlane = planeOf(wideBlock.get(), 0);
            reader.read(bands_[i].get(), widePlane, noData);
            convertPlane(widePlane, plane);
        } else {
            reader.read(bands_[i].get(), plane, noData);
        }
        ++i;
    }
}

// A filter that looks around sees the same surroundings whatever the blocks in which the raster is read.
void BasicRaster::readFiltered(int32_t column, int32_t row, IPixelBlock* block) {
    // Reads the block with a margin as wide as the filter's reach, filters the larger block and
    // cuts the middle out. The order matters: the filter is told of the raster, then the pixels
    // are read, then it is told of the block, and then it runs.
    const FilterReach margin = reachOf(filter_.get());
    const BlockShape shape = shapeOf(block);
    const auto told = filter_.query<IPixelFilter2>();
    // Each time, as a clone of this raster shares the filter.
    if (told) check(told->PrepareRaster(width_, height_, newEnvelope(extent_, newReference(reference_).get()).get()));
    // Unlike PrepareRaster above, this preparation isn't repeated for each block; filterPrepared_
    // remembers that it was done.
    if (!filterPrepared_) {
        if (const auto raster = filter_.query<IPixelFilter3>()) check(raster->Prepare(this));
        filterPrepared_ = true;
    }
    // With a reach of 1 on all sides, a block of 256 by 256 at column 0, row 0 becomes one of 258
    // by 258 at column -1, row -1.
    const int32_t left = column - margin.left, top = row - margin.top;
    const int32_t width = shape.width + margin.left + margin.right, height = shape.height + margin.top + margin.bottom;
    // Without a margin the filter works in the caller's own block, which is why the copying below
    // is skipped in that case.
    const Ref<IPixelBlock> wide =
        margin == FilterReach() ? Ref(block) : newPixelBlock({shape.planes, width, height, shape.type});
    readPlain(left, top, 0, wide.get());
    if (told) check(told->PrepareBlock(newPnt(left, top).get(), width, height));
    check(filter_->Filter(wide.get()), "A pixel filter failed.");
    if (margin == FilterReach()) return;
    // The wanted part begins margin.left columns and margin.top rows into the larger block.
    const std::vector<Plane> from = planesOf(wide.get()), to = planesOf(block);
    for (size_t i = 0; i < to.size(); ++i)
        copyPart(from[i], margin.left, margin.top, to[i], 0, 0, shape.width, shape.height);
}

// Reads one pixel of the raster's cell size whose centre is the place asked for, and so gives a
// value between the cell centres too. It takes the first band, always bilinear whatever method_
// says, and leaves the filter out. No bands, or an invalid pixel, give nullopt.
std::optional<double> BasicRaster::valueAt(Coord place) const {
    if (bands_.empty()) return std::nullopt;
    const GridGeometry all = grid();
    const OwnedPlane pixel(1, 1, PT_F64);
    // The grid wants its left and top edges, hence half a cell to the left and half a cell up: for
    // x = 125 and cells 10 wide the pixel spans 120 to 130.
    BandReader reader({.grid = {place.x - all.cellWidth / 2, place.y + all.cellHeight / 2, all.cellWidth, all.cellHeight, 1, 1},
                       .reference = reference_,
                       .xform = xform_.get(),
                       .method = ResampleBilinear});
    reader.read(bands_[0].get(), pixel.plane(), noDataOf(noData_, 0));
    return pixel.plane().valid.isValid(0) ? std::optional(pixel.plane().as<double>().at(0, 0)) : std::nullopt;
}

HRESULT BasicRaster::CreatePixelBlock(IPnt* size, IPixelBlock** block) {
    if (!size || !block) return E_POINTER;
    *block = nullptr;
    return evaluated([&] {
        const auto [width, height] = coordsOf(size);
        // A plane for each band in the raster's pixel type, so that Read can fill it without
        // leaving a band out.
        return give(block, newPixelBlock({static_cast<int32_t>(bands_.size()), cellAt(width), cellAt(height), type_}));
    });
}

HRESULT BasicRaster::CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) {
    if (!cursor) return E_POINTER;
    *cursor = nullptr;
    return evaluated([&] {
        if (blockSize) {
            const auto [width, height] = coordsOf(blockSize);
            // A size that isn't positive in both directions is replaced by strips of the raster's
            // full width and 128 rows. This is written into the caller's own point, which thus
            // shows the size chosen; a null point goes to the cursor as it is.
            if (width <= 0 || height <= 0) check(blockSize->SetCoords(width_, 128));
        }
        const auto made = create<IRasterCursor>(classes::RasterCursor);
        check(made.query<IRasterCursorImpl>()->Init(this, blockSize));
        return give(cursor, made);
    });
}

HRESULT BasicRaster::GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) {
    if (!value) return E_POINTER;
    *value = {};
    return evaluated([&] {
        if (band < 0 || band >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        const Ref<IPixelBlock> block = newPixelBlock({1, 1, 1, type_});
        // Goes through readPixels and not straight to the band, so that the value is the one a
        // block would show, with filter and resampling applied.
        readPixels(column, row, band, block.get());
        return block->GetVal(0, 0, 0, value);
    });
}

HRESULT BasicRaster::putref_PixelFilter(IPixelFilter* filter) {
    // A null filter turns filtering off, as readPixels then goes straight to readPlain.
    filter_ = Ref(filter);
    invalidate();
    return S_OK;
}

// ---- places

HRESULT BasicRaster::MapToPixel(double x, double y, int32_t* column, int32_t* row) {
    // Both pointers are tested before either is written. The row is worked out just when the
    // column succeeded, and the first result other than S_OK is the one returned.
    if (!column || !row) return E_POINTER;
    const HRESULT result = ToPixelColumn(x, column);
    return result == S_OK ? ToPixelRow(y, row) : result;
}
HRESULT BasicRaster::PixelToMap(int32_t column, int32_t row, double* x, double* y) {
    if (!x || !y) return E_POINTER;
    const HRESULT result = ToMapX(column, x);
    return result == S_OK ? ToMapY(row, y) : result;
}
HRESULT BasicRaster::ToPixelColumn(double x, int32_t* column) {
    // A left edge belongs to its cell: with xMin = 100 and cells 10 wide, x = 125 gives column 2
    // and x = 130 gives column 3. Places outside aren't refused; x = 95 gives column -1.
    return evaluated([&] { return give(column, cellAt((x - extent_.xMin) / grid().cellWidth)); });
}
HRESULT BasicRaster::ToPixelRow(double y, int32_t* row) {
    // Counted down from the top: with yMax = 500 and cells 10 high, y = 495 gives row 0 and y =
    // 485 row 1. The bottom edge itself gives the height, one past the last row.
    return evaluated([&] { return give(row, cellAt((extent_.yMax - y) / grid().cellHeight)); });
}
HRESULT BasicRaster::ToMapX(int32_t column, double* x) {
    // The centre of the cell rather than its edge, so that rounding can't push the place into a
    // neighbouring column when it goes back through ToPixelColumn.
    return evaluated([&] { return give(x, grid().centreOf(column, 0).x); });
}
HRESULT BasicRaster::ToMapY(int32_t row, double* y) {
    return evaluated([&] { return give(y, grid().centreOf(0, row).y); });
}

// ---- properties

HRESULT BasicRaster::get_Width(int32_t* width) {
    return evaluated([&] { return give(width, width_); });
}
HRESULT BasicRaster::get_Height(int32_t* height) {
    return evaluated([&] { return give(height, height_); });
}
HRESULT BasicRaster::put_Width(int32_t width) {
    return evaluated([&] {
        if (width < 1) fail(E_INVALIDARG, "A raster has at least one column.");
        // One flag covers both directions: once the width is set, updateSize no longer derives the
        // height either. The extent stays, so a new width means cells of another width.
        width_ = width, sizeSet_ = true;
        invalidate();
    });
}
HRESULT BasicRaster::put_Height(int32_t height) {
    return evaluated([&] {
        if (height < 1) fail(E_INVALIDARG, "A raster has at least one row.");
        height_ = height, sizeSet_ = true;
        invalidate();
    });
}
HRESULT BasicRaster::get_PixelType(rstPixelType* type) {
    return evaluated([&] { return give(type, type_); });
}
HRESULT BasicRaster::put_PixelType(rstPixelType type) {
    return evaluated([&] {
        if (!isPixelType(type)) fail(E_INVALIDARG, "There is no such pixel type.");
        type_ = type;
        invalidate();
    });
}
HRESULT BasicRaster::get_IsInteger(VARIANT_BOOL* integer) {
    return evaluated([&] { return give(integer, isInteger(type_)); });
}
HRESULT BasicRaster::get_NoDataValue(VARIANT* noData) {
    if (!noData) return E_POINTER;
    return evaluated([&] {
        *noData = {};
        // A value set on the raster takes precedence over those of the bands.
        if (!noData_.empty()) {
            *noData = Variant(noData_).detach();
            return;
        }
        // One value for one band; for several a list, with not-a-number for those that have none.
        std::vector<double> values;
        // Without this a raster whose bands have no such value would return a list of
        // not-a-numbers instead of an empty VARIANT. With 0 for the first band and none for the
        // second, the list is 0 and not-a-number.
        bool any = false;
        for (const auto& band : bands_) {
            Variant one;
            check(band.query<IRasterProps>()->get_NoDataValue(one.out()));
            any |= !one.empty();
            values.push_back(one.empty() ? std::nan("") : one.as<double>());
        }
        if (any) *noData = (values.size() == 1 ? Variant(values[0]) : Variant(values)).detach();
    });
}
HRESULT BasicRaster::put_NoDataValue(VARIANT noData) {
    return evaluated([&] {
        // An empty value gives the question back to the bands, as get_NoDataValue then asks them.
        noData_ = Variant(noData);
        invalidate();
    });
}
HRESULT BasicRaster::MeanCellSize(IPnt** size) {
    if (!size) return E_POINTER;
    *size = nullptr;
    return evaluated([&] {
        const GridGeometry all = grid();
        return give(size, newPnt(all.cellWidth, all.cellHeight));
    });
}
HRESULT BasicRaster::get_SpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return evaluated([&] { return give(reference, newReference(reference_)); });
}
HRESULT BasicRaster::get_Extent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] { return give(extent, newEnvelope(extent_, newReference(reference_).get())); });
}
HRESULT BasicRaster::get_NativeSpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return evaluated([&] {
        // Asks the band itself instead of returning reference_, which a caller may have replaced.
        // Without bands the answer is an unknown reference.
        const int32_t band = referenceBand();
        return band < 0 ? give(reference, newReference(SpatialReference()))
                        : bands_[static_cast<size_t>(band)].query<IGeoDataset>()->get_SpatialReference(reference);
    });
}
HRESULT BasicRaster::get_NativeExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return evaluated([&] {
        // The extent of that one band in its own reference, not the union of all bands.
        const int32_t band = referenceBand();
        if (band < 0) fail(E_FAIL, "A raster without bands has no extent.");
        return bands_[static_cast<size_t>(band)].query<IGeoDataset>()->get_Extent(extent);
    });
}

HRESULT BasicRaster::put_Extent(IEnvelope* extent) {
    const Box2 box = boxOf(extent);
    // Written as a negated test so that not-a-number is refused along with empty and inverted
    // boxes.
    if (!(box.width() > 0 && box.height() > 0)) return E_FAIL;
    return evaluated([&] {
        extentSet_ = true;
        // The envelope may come in another reference; extent_ is held in the raster's own.
        setExtent(boxIn(extent, newReference(reference_).get()));
    });
}

HRESULT BasicRaster::put_SpatialReference(ISpatialReference* reference) {
    return evaluated([&] {
        // Set even if the reference turns out to be the same as now: from here on the raster keeps
        // it whatever bands come or go.
        referenceSet_ = true, referenceBand_ = -1;
        const SpatialReference system = systemOf(reference), previous = reference_;
        if (system.isKnown() == previous.isKnown() && system.sameAs(previous)) return S_OK;
        // reference_ has to be the new one before the next two calls, as they project from
        // previous to reference_. The numbers of columns and rows stay, so it is the cell size
        // that changes.
        setReference(system);
        updateExtent(previous);
        updateAnalysis(previous);
        if (!system.isKnown() && previous.isKnown()) return S_FALSE;  // the coordinates mean nothing any more
        return S_OK;
    });
}

HRESULT BasicRaster::put_GeodataXform(IGeodataXform* xform) {
    return evaluated([&] {
        // No transformation counts as the identity, and either one leaves xform_ null. That
        // matters beyond speed: hasCellsOfBands refuses a raster with an xform_, so an identity
        // must not be kept if pixels are still to be written.
        VARIANT_BOOL identity = VARIANT_TRUE;
        if (xform) check(xform->get_IsIdentity(&identity));
        xform_ = identity ? nullptr : Ref(xform);
        // An extent set by a caller is already in the map and stays; a derived one has to be sent
        // through the new transformation.
        if (!extentSet_) updateExtent(reference_);
        invalidate();
    });
}

HRESULT BasicRaster::get_RasterDataset(IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    return evaluated([&] {
        Ref<IRasterDataset> first;
        for (const auto& band : bands_) {
            Ref<IRasterDataset> own;
            check(band->get_RasterDataset(own.out()));
            if (!own) fail(E_FAIL, "A band has no dataset.");
            // Bands from different datasets end in S_OK with a null dataset, so callers must test
            // the pointer as well as the result, as CanEdit does. A raster without bands gives
            // E_FAIL.
            if (!first) first = own;
            else if (!sameObject(first.get(), own.get())) return S_OK;
        }
        return first ? give(dataset, first) : E_FAIL;
    });
}

HRESULT BasicRaster::get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) {
    return evaluated([&] {
        for (const auto& band : bands_) {
            const auto ops = band.query<IRasterGeometryOps>();
            if (!ops) return give(simple, false);
            check(ops->get_IsPixelToMapSimple(simple));
            // Stops at the first band that isn't simple, or a later one would overwrite the
            // answer.
            if (simple && !*simple) break;
        }
        return S_OK;
    });
}

// ---- bands

HRESULT BasicRaster::Add(IRasterBand* band, int32_t index) {
    if (!band) return E_POINTER;
    return evaluated([&] {
        // An index equal to the count is allowed and appends.
        if (index < 0 || index > static_cast<int32_t>(bands_.size()))
            fail(E_INVALIDARG, "There is no such place among the bands.");
        bands_.insert(bands_.begin() + index, Ref(band));
        // The band is already inserted, so a size of 1 means it is the first. It then decides the
        // type, even over one set by put_PixelType; later bands widen the type where needed, so
        // that it holds the values of all.
        type_ = bands_.size() == 1 ? typeOf(band) : typeHolding(type_, typeOf(band));
        bandsChanged();
    });
}
HRESULT BasicRaster::get_Count(int32_t* count) {
    if (!count) return E_POINTER;
    return evaluated([&] { return give(count, static_cast<int32_t>(bands_.size())); });
}
HRESULT BasicRaster::Remove(int32_t index) {
    return evaluated([&] {
        if (index < 0 || index >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        // type_ isn't narrowed again when a band leaves.
        bands_.erase(bands_.begin() + index);
        bandsChanged();
    });
}
HRESULT BasicRaster::Clear() {
    // Forgets what callers have set together with the bands, unlike removing the last band, which
    // keeps it. The pixel type, the resampling method, the filter, the colour map and the
    // attribute table stay.
    bands_.clear();
    extent_ = analysisExtent_ = {};
    reference_ = {};
    xform_ = nullptr;
    referenceBand_ = -1;
    width_ = height_ = 0;
    analysisWidth_ = analysisHeight_ = 0;
    sizeSet_ = referenceSet_ = extentSet_ = analysisExtentSet_ = analysisWidthSet_ = analysisHeightSet_ =
        false;
    noData_ = {};
    update_ = true;
    invalidate();
    return S_OK;
}
HRESULT BasicRaster::get_BandIndex(BSTR name, int32_t* index) {
    if (!index) return E_POINTER;
    *index = -1;
    return evaluated([&] {
        for (size_t i = 0; i < bands_.size(); ++i) {
            Bstr own;
            check(bands_[i]->get_BandName(own.out()));
            // The first band of that name wins. If none has it, the index stays -1 and the result
            // is S_FALSE, which isn't a failure code.
            if (own.str() == bstrToUtf8(name)) return give(index, static_cast<int32_t>(i));
        }
        return S_FALSE;
    });
}
HRESULT BasicRaster::Item(int32_t index, IRasterBand** band) {
    if (!band) return E_POINTER;
    *band = nullptr;
    return evaluated([&] {
        if (index < 0 || index >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        return give(band, bands_[static_cast<size_t>(index)]);
    });
}
HRESULT BasicRaster::AppendBands(IRasterBandCollection* bands) {
    if (!bands) return E_POINTER;
    return evaluated([&] {
        int32_t count = 0;
        check(bands->get_Count(&count));
        // With updating off, appending doesn't derive the extent and size anew after each band,
        // which would go through all bands every time. The failure is caught in guarded so that
        // update_ gets its former value back on either way out; that value may have been false
        // already.
        const bool update = std::exchange(update_, false);
        const HRESULT added = vexa::guarded([&] {
            for (int32_t i = 0; i < count; ++i) {
                Ref<IRasterBand> band;
                check(bands->Item(i, band.out()));
                check(AppendBand(band.get()));
            }
        });
        update_ = update;
        if (added != S_OK) return added;
        // Now the defaults are derived once for all the new bands.
        bandsChanged();
        return S_OK;
    });
}

// ---- what follows from the bands

int32_t BasicRaster::referenceBand() const {
    // The first band with a known reference speaks for the raster. If none has one it is band 0,
    // and without bands -1, which callers must test before using it as an index.
    for (size_t i = 0; i < bands_.size(); ++i) {
        Ref<ISpatialReference> reference;
        check(bands_[i].query<IGeoDataset>()->get_SpatialReference(reference.out()));
        if (systemOf(reference.get()).isKnown()) return static_cast<int32_t>(i);
    }
    return bands_.empty() ? -1 : 0;
}

namespace {

// Where a band lies, in its own reference. The comparison is exact, and updateSize uses it to tell
// whether all bands lie alike.
struct BandPlace {
    Box2 extent;
    SpatialReference reference;
    bool operator==(const BandPlace&) const = default;
};
BandPlace placeOf(IRasterBand* band) {
    const auto geo = queryAs<IGeoDataset>(band);
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    check(geo->get_Extent(extent.out()));
    check(geo->get_SpatialReference(reference.out()));
    return {boxOf(extent.get()), systemOf(reference.get())};
}
// An unknown reference on either side means no projection: the coordinates are then taken as they
// stand.
bool moves(const SpatialReference& from, const SpatialReference& to) {
    return from.isKnown() && to.isKnown() && !from.sameAs(to);
}
Box2 boxIn(const BandPlace& place, const SpatialReference& reference) {
    return moves(place.reference, reference) ? projected(place.extent, Projection(place.reference, reference))
                                             : place.extent;
}
// Boxes that merely touch, such as 0 to 10 and 10 to 20, give a box without width, and disjoint
// ones an empty Box2. Callers therefore test the outcome with isArea before using it.
Box2 common(const Box2& a, const Box2& b) {
    const Box2 box{std::max(a.xMin, b.xMin), std::max(a.yMin, b.yMin), std::min(a.xMax, b.xMax),
                   std::min(a.yMax, b.yMax)};
    return box.xMin <= box.xMax && box.yMin <= box.yMax ? box : Box2();
}
Box2 together(const Box2& a, const Box2& b) {
    // An empty box must not pull the union towards its meaningless coordinates.
    if (a.isEmpty()) return b;
    if (b.isEmpty()) return a;
    return {std::min(a.xMin, b.xMin), std::min(a.yMin, b.yMin), std::max(a.xMax, b.xMax), std::max(a.yMax, b.yMax)};
}
bool isArea(const Box2& box) { return box.width() > 0 && box.height() > 0; }

}  // namespace

// Brings the box of each band into reference_ first, as boxes in different references can't be
// compared, then unites or intersects them. xform_ isn't applied here; updateExtent does that to
// the result.
Box2 BasicRaster::bandsExtent(bool unite) const {
    if (bands_.empty()) fail(E_FAIL, "A raster without bands has no extent.");
    Box2 box = boxIn(placeOf(bands_[0].get()), reference_);
    for (size_t i = 1; i < bands_.size(); ++i) {
        const Box2 other = boxIn(placeOf(bands_[i].get()), reference_);
        box = unite ? together(box, other) : common(box, other);
    }
    return box;
}

double BasicRaster::bandCellSize(IRasterBand* band, const SpatialReference& reference, bool width) const {
    Ref<IPnt> size;
    check(queryAs<IRasterProps>(band)->MeanCellSize(size.out()));
    auto [x, y] = coordsOf(size.get());
    const BandPlace place = placeOf(band);
    // ProjectCellSize changes x and y in place. It is given the band's extent as well, since the
    // size of a projected cell depends on where it lies.
    if (moves(place.reference, reference) && !ProjectCellSize(x, y, place.reference, reference, place.extent))
        fail(E_FAIL, "The cell size can't be brought into the raster's reference.");
    return width ? x : y;
}
// Width and height are looked for separately and may come from different bands: cells of 10 by 40
// and 30 by 20 give 30 by 40.
double BasicRaster::largestCellSize(bool width) const {
    if (bands_.empty()) fail(E_FAIL, "A raster without bands has no cells.");
    double largest = 0;
    for (const auto& band : bands_) largest = std::max(largest, bandCellSize(band.get(), reference_, width));
    return largest;
}

void BasicRaster::bandsChanged() {
    // Comes before the test of update_, so that it happens even while deriving is suspended.
    invalidate();
    if (!update_) return;
    if (bands_.empty()) {
        // What callers said stays; the rest went with the bands.
        if (!referenceSet_) referenceBand_ = -1, reference_ = {};
        if (!extentSet_) extent_ = {};
        if (!sizeSet_) width_ = height_ = 0;
        if (!analysisExtentSet_) analysisExtent_ = {};
        if (!analysisWidthSet_) analysisWidth_ = 0;
        if (!analysisHeightSet_) analysisHeight_ = 0;
        return;
    }
    updateDefaults();
}

void BasicRaster::updateDefaults() {
    if (!update_ || bands_.empty()) return;
    // The old reference is kept because an extent set by a caller is still in it and has to be
    // projected from there. The size comes after the extent, as it may be fitted to it and may
    // adjust it.
    const SpatialReference previous = reference_;
    if (!referenceSet_) {
        referenceBand_ = referenceBand();
        reference_ = placeOf(bands_[static_cast<size_t>(referenceBand_)].get()).reference;
    }
    updateExtent(previous);
    if (!sizeSet_) updateSize();
    updateAnalysis(previous);
}

void BasicRaster::updateExtent(const SpatialReference& previous) {
    if (!update_) return;
    if (extentSet_) {
        // The same place in the new reference.
        if (moves(previous, reference_)) setExtent(projected(extent_, Projection(previous, reference_)));
    } else if (!bands_.empty()) {
        Box2 box = bandsExtent(true);
        if (xform_) {
            // The transformation changes the envelope in place, so the box is wrapped in one and
            // read back from it.
            const Ref<IEnvelope> envelope = newEnvelope(box);
            check(xform_->TransformExtent(0, envelope.get()));
            box = boxOf(envelope.get());
        }
        setExtent(box);
    }
}

// The cells of the first band when all bands lie alike; else as many of that size as the whole needs.
void BasicRaster::updateSize() {
    // Needs at least one band and an extent already brought up to date; updateDefaults sees to
    // both.
    const auto properties = bands_[0].query<IRasterProps>();
    check(properties->get_Width(&width_));
    check(properties->get_Height(&height_));
    const BandPlace first = placeOf(bands_[0].get());
    if (std::all_of(bands_.begin() + 1, bands_.end(), [&](const auto& band) { return placeOf(band.get()) == first; }))
        return;
    const GridGeometry fitted = GridGeometry::fitted(extent_, bandCellSize(bands_[0].get(), reference_, true),
                                                     bandCellSize(bands_[0].get(), reference_, false));
    width_ = std::max(fitted.columns, 1), height_ = std::max(fitted.rows, 1);
    // A derived extent gives way to the fitted grid, which keeps the cell size. An extent set by a
    // caller stays, and the cells adapt to it.
    if (!extentSet_) extent_ = fitted.extent();
}

void BasicRaster::updateAnalysis(const SpatialReference& previous) {
    if (!update_ || bands_.empty()) return;
    const bool moved = moves(previous, reference_);
    const Box2 before = analysisExtent_;
    // Unless a caller has set an area, it is what all bands have in common. One that was set keeps
    // its place and is projected if the reference changed.
    Box2 area = !analysisExtentSet_ ? bandsExtent(false)
                : moved             ? projected(before, Projection(previous, reference_))
                                    : before;
    if (!isArea(area)) {
        // Zero means not known yet, upon which get_PixelWidth and get_PixelHeight derive a size
        // when asked. Sizes set by a caller survive.
        if (!analysisWidthSet_) analysisWidth_ = 0;
        if (!analysisHeightSet_) analysisHeight_ = 0;
        analysisExtent_ = {};
        return;
    }
    if (!analysisWidthSet_ && !analysisHeightSet_) {
        analysisWidth_ = largestCellSize(true);
        analysisHeight_ = largestCellSize(false);
    } else {
        // If just one side was set, the other takes the same value: a width of 30 alone gives
        // cells of 30 by 30.
        double width = analysisWidthSet_ ? analysisWidth_ : analysisHeight_,
               height = analysisHeightSet_ ? analysisHeight_ : width;
        // The cell size is still in the old reference, so the box that goes with it must be too.
        // If there was no usable area before, the new one is projected back.
        const Box2 source = !moved || isArea(before) ? before : projected(area, Projection(reference_, previous));
        if (moved && !ProjectCellSize(width, height, previous, reference_, source))
            fail(E_FAIL, "The cell size can't be brought into the new reference.");
        analysisWidth_ = width, analysisHeight_ = height;
    }
    // Last, because the area is grown by the cell sizes found above.
    setAnalysisExtent(area);
}

void BasicRaster::setReference(const SpatialReference& reference) {
    reference_ = reference;
    invalidate();
}
void BasicRaster::setExtent(const Box2& extent) {
    // Guards derived and caller-set extents alike, so extent_ can't get a box without area through
    // here. Whether the extent counts as set is left to the callers.
    if (!isArea(extent)) fail(E_FAIL, "The extent of a raster has a width and a height.");
    extent_ = extent;
    invalidate();
}
// Grown at its far sides to whole cells.
void BasicRaster::setAnalysisExtent(Box2 extent) {
    if (isArea(extent)) {
        // An area from 0 to 105 with cells of 10 needs 11 of them and so ends at 110. The maximum
        // keeps rounding from moving the far side inwards, and a size of zero leaves that
        // direction as it is.
        if (analysisWidth_ > 0)
            extent.xMax =
                std::max(extent.xMax,
                         extent.xMin + cellsIn(extent.width(), analysisWidth_, CellCount::covering) * analysisWidth_);
        if (analysisHeight_ > 0)
            extent.yMax =
                std::max(extent.yMax, extent.yMin + cellsIn(extent.height(), analysisHeight_, CellCount::covering) *
                                                        analysisHeight_);
    }
    analysisExtent_ = isArea(extent) ? extent : Box2();
}

HRESULT BasicRaster::get_DefaultPixelWidth(double* width) {
    if (!width) return E_POINTER;
    *width = 0;
    // The stored width serves as the default as long as no caller has set it. Otherwise the
    // default is worked out anew from the bands, which fails if there are none.
    return evaluated(
        [&] { return give(width, !analysisWidthSet_ && analysisWidth_ > 0 ? analysisWidth_ : largestCellSize(true)); });
}
HRESULT BasicRaster::get_DefaultPixelHeight(double* height) {
    if (!height) return E_POINTER;
    *height = 0;
    return evaluated([&] {
        return give(height, !analysisHeightSet_ && analysisHeight_ > 0 ? analysisHeight_ : largestCellSize(false));
    });
}
HRESULT BasicRaster::get_DefaultUnionExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] {
        // extent_ is the default just while no caller has set it; after that the union of the
        // bands is worked out anew.
        return give(extent, newEnvelope(!extentSet_ && isArea(extent_) ? extent_ : bandsExtent(true),
                                        newReference(reference_).get()));
    });
}
HRESULT BasicRaster::get_DefaultIntersectExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] {
        return give(extent,
                    newEnvelope(!analysisExtentSet_ && isArea(analysisExtent_) ? analysisExtent_ : bandsExtent(false),
                                newReference(reference_).get()));
    });
}
HRESULT BasicRaster::get_DefaultSpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    *reference = nullptr;
    return evaluated([&] {
        // While no caller has set a reference, the current one is the default. After that the band
        // that speaks for the raster is asked; without bands the result is S_OK with a null
        // reference.
        if (!referenceSet_) return give(reference, newReference(reference_));
        const int32_t band = referenceBand();
        return band < 0 ? S_OK
                        : bands_[static_cast<size_t>(band)].query<IGeoDataset>()->get_SpatialReference(reference);
    });
}
HRESULT BasicRaster::ResetToDefault() {
    return evaluated([&] {
        if (bands_.empty()) fail(E_FAIL, "A raster without bands has no defaults.");
        extent_ = analysisExtent_ = {};
        sizeSet_ = referenceSet_ = extentSet_ = analysisExtentSet_ = analysisWidthSet_ = analysisHeightSet_ = false;
        analysisWidth_ = analysisHeight_ = 0;
        // Without this updateDefaults would return at once. The flags are cleared beforehand for a
        // like reason: whatever is still marked as set isn't derived. The bands, the no-data
        // value, the transformation and the filter stay.
        update_ = true;
        updateDefaults();
        invalidate();
    });
}

HRESULT BasicRaster::put_PixelWidth(double width) {
    return evaluated([&] {
        if (!(width > 0)) fail(E_FAIL, "A cell has a width.");
        analysisWidthSet_ = true, analysisWidth_ = width;
        // The area grows from what it is now and doesn't shrink back: 0 to 100 with a width of 30
        // becomes 0 to 120, and stays so if the width is then set to 10.
        setAnalysisExtent(analysisExtent_);
    });
}
HRESULT BasicRaster::put_PixelHeight(double height) {
    return evaluated([&] {
        if (!(height > 0)) fail(E_FAIL, "A cell has a height.");
        analysisHeightSet_ = true, analysisHeight_ = height;
        setAnalysisExtent(analysisExtent_);
    });
}
HRESULT BasicRaster::get_PixelWidth(double* width) {
    if (!width) return E_POINTER;
    *width = 0;
    return evaluated([&] {
        // The width found is stored but not marked as set, so updateAnalysis may still replace it
        // when the bands or the reference change.
        if (!(analysisWidth_ > 0)) check(get_DefaultPixelWidth(&analysisWidth_));
        return give(width, analysisWidth_);
    });
}
HRESULT BasicRaster::get_PixelHeight(double* height) {
    if (!height) return E_POINTER;
    *height = 0;
    return evaluated([&] {
        if (!(analysisHeight_ > 0)) check(get_DefaultPixelHeight(&analysisHeight_));
        return give(height, analysisHeight_);
    });
}
HRESULT BasicRaster::get_AnalysisExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] {
        // Worked out when first asked for. Bands without a common area give S_OK with a null
        // extent.
        if (!isArea(analysisExtent_) && !bands_.empty()) setAnalysisExtent(bandsExtent(false));
        return isArea(analysisExtent_) ? give(extent, newEnvelope(analysisExtent_, newReference(reference_).get()))
                                       : S_OK;
    });
}
HRESULT BasicRaster::putref_AnalysisExtent(IEnvelope* extent) {
    if (!isArea(boxOf(extent))) return E_FAIL;
    return evaluated([&] {
        analysisExtentSet_ = true;
        // The area returned later may be larger than the one given, as it is grown to whole cells.
        setAnalysisExtent(vexa::boxIn(extent, newReference(reference_).get()));
    });
}

// ---- writing and copying

HRESULT BasicRaster::CanEdit(VARIANT_BOOL* can) {
    if (!can) return E_POINTER;
    *can = VARIANT_FALSE;
    return evaluated([&] {
        Ref<IRasterDataset> dataset;
        // Editing as a whole asks for more than writePixels does: all bands from one dataset and
        // of the raster's own type. Any condition that isn't met gives S_FALSE with can left
        // false, not a failure code.
        if (bands_.empty() || get_RasterDataset(dataset.out()) != S_OK || !dataset) return S_FALSE;
        const bool sameType = std::all_of(bands_.begin(), bands_.end(),
                                          [&](const auto& band) { return typeOf(band.get()) == type_; });
        return sameType && hasCellsOfBands() ? give(can, true) : S_FALSE;
    });
}

// Whether each pixel is a cell of every band, so that it can be written.
bool BasicRaster::hasCellsOfBands() const {
    const GridGeometry all = grid();
    return !xform_ && std::all_of(bands_.begin(), bands_.end(), [&](const auto& band) {
        Ref<IPnt> size;
        check(band.template query<IRasterProps>()->MeanCellSize(size.out()));
        const auto [width, height] = coordsOf(size.get());
        // Compared as a ratio, so that the tolerance suits degrees and metres alike: 10 against
        // 10.00000001 passes, 10 against 10.000001 doesn't. Where the grid begins isn't tested
        // here; writePixels rounds to the nearest cell.
        return std::abs(all.cellWidth / width - 1) <= 1e-8 && std::abs(all.cellHeight / height - 1) <= 1e-8 &&
               !moves(placeOf(band.get()).reference, reference_);
    });
}

HRESULT BasicRaster::Write(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_POINTER;
    return evaluated([&] {
        const auto [x, y] = coordsOf(topLeft);
        // The place stays a double, as writePixels rounds after adding the offset to the band and
        // not before.
        writePixels(x, y, -1, block);
    });
}

void BasicRaster::writePixels(double column, double row, int32_t band, IPixelBlock* block) {
    if (bands_.empty() || !isArea(extent_)) fail(E_FAIL, "There is nothing to write into.");
    if (!hasCellsOfBands()) fail(E_FAIL, "Pixels can't be written where they aren't the cells of the bands.");
    const GridGeometry all = grid();
    const Box2 first = placeOf(bands_[0].get()).extent;
    // From cells of the raster to cells of the band. If the raster begins at 130, the band at 100
    // and cells are 10 wide, the offset is 3 and column 2 becomes column 5. Adding a half before
    // the floor rounds to the nearest cell, so an offset that comes out as 2.9999999 still counts
    // as 3.
    const double x = std::floor(column + (extent_.xMin - first.xMin) / all.cellWidth + 0.5),
                 y = std::floor(row + (first.yMax - extent_.yMax) / all.cellHeight + 0.5);
    const std::vector<Plane> planes = planesOf(block);
    // For a single band 2 this is the range from 2 up to 3, and plane 0 of the block belongs to
    // band 2: planes are counted from the first band written.
    const size_t from = static_cast<size_t>(std::max(band, 0)), to = band < 0 ? bands_.size() : from + 1;
    if (planes.size() < to - from) fail(E_INVALIDARG, "The block has fewer planes than the raster has bands.");
    for (size_t i = from; i < to;) {
        const std::span<const Plane> left = std::span(planes).subspan(i - from, to - i);
        if (const Ref<RasterBand> own = implementation<RasterBand>(bands_[i].get())) {
            // Bands that follow each other in a file are written together, as they may share a mask.
            const auto follows = [&, file = own->file()](size_t next) {
                const Ref<RasterBand> other = implementation<RasterBand>(bands_[next].get());
                return other && other->file() == file && other->number() == own->number() + static_cast<int32_t>(next - i);
            };
            // Bands numbered 1, 2, 3 and 5 of one file make two runs, the first three together and
            // the last alone.
            size_t end = i + 1;
            while (end < to && follows(end)) ++end;
            writeInside(*own->file(), own->number(), x, y, left.first(end - i));
            i = end;
            continue;
        }
        const auto pixels = bands_[i].query<IRawPixels>();
        if (!pixels) fail(E_FAIL, "A band can't be written.");
        // Into the band's own pixel type, and the invalid pixels stay invalid.
        const Ref<IPixelBlock> one = newPixelBlock({1, left[0].width, left[0].height, typeOf(bands_[i].get())});
        // The planes in left begin with that of band i, so its first is the one wanted.
        convertPlane(left[0], planeOf(one.get(), 0));
        check(pixels->Write(newPnt(x, y).get(), one.get()));
        ++i;
    }
}

HRESULT BasicRaster::GetRaster(int32_t band, IRaster** raster) {
    if (!raster) return E_POINTER;
    *raster = nullptr;
    return evaluated([&] {
        if (band < 0 || band >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        const auto one = create<IRaster>(classes::GenericRaster);
        // The band goes in first, as CopyProperties compares no-data values with those of the
        // bands. The properties copied next replace the defaults derived from this band, so the
        // new raster has the grid of this one.
        check(one.query<IRasterBandCollection>()->AppendBand(bands_[static_cast<size_t>(band)].get()));
        const auto properties = one.query<IRasterImpl>();
        check(properties->CopyProperties(this));
        // The value may be a list with one entry per band. The new raster has a single band with
        // index 0, so the entry for the band asked for is picked here: from 0 and 255, band 1
        // takes 255.
        const std::optional<double> noData = noDataOf(noData_, band);
        check(properties->put_NoDataValue(noData ? Variant(*noData) : Variant()));
        const auto more = one.query<IRaster2>();
        check(more->putref_Colormap(colormap_.get()));
        check(more->putref_AttributeTable(table_.get()));
        if (filter_) {
            // A filter that can be split by band gives the part for this band; any other is shared
            // with the new raster as it is.
            Ref<IPixelFilter> own = filter_;
            if (const auto byBand = filter_.query<IMultibandFilter>()) check(byBand->GetBandFilter(band, own.out()));
            check(one.query<IPixelOperation>()->putref_PixelFilter(own.get()));
        }
        return give(raster, one);
    });
}

HRESULT BasicRaster::CopyProperties(IRaster* source) {
    if (!source) return E_INVALIDARG;
    return evaluated([&] {
        const auto from = queryAs<IRasterProps>(source);
        if (!from) fail(E_INVALIDARG, "This raster doesn't tell what it is.");
        int32_t width = 0, height = 0;
        rstPixelType type = PT_U8;
        Ref<IEnvelope> extent;
        Ref<ISpatialReference> reference;
        // All of this is read before anything is changed, so a source that fails here leaves the
        // raster as it was.
        check(from->get_Width(&width));
        check(from->get_Height(&height));
        check(from->get_PixelType(&type));
        check(from->get_Extent(extent.out()));
        check(from->get_SpatialReference(reference.out()));
        const SpatialReference system = systemOf(reference.get()), previous = reference_;
        if (!system.sameAs(reference_) || system.isKnown() != reference_.isKnown())
            referenceSet_ = true, referenceBand_ = -1, setReference(system);
        // The values copied count as set by a caller, so bands added later don't change the size
        // or the extent.
        width_ = width, height_ = height, sizeSet_ = true;
        type_ = type;
        extent_ = boxOf(extent.get()), extentSet_ = true;
        check(source->get_ResampleMethod(&method_));
        if (const auto more = queryAs<IRaster2>(source)) {
            check(more->get_GeodataXform(xform_.out()));
            check(more->get_GeoTransformations(geoTransformations_.out()));
        }
        if (const auto hint = queryAs<IRasterResamplingControl>(source)) check(hint->get_ResamplingHint(&hint_));
        takeNoData(*from);
        // The analysis area may still be in the old reference and is brought into the new one
        // here, which is why previous was kept.
        updateAnalysis(previous);
        invalidate();
    });
}

// Left to the bands where they say the same: such a raster can still be copied as a file.
void BasicRaster::takeNoData(IRasterProps& source) {
    Variant own, theirs;
    // Emptied first, so that the next call returns what the bands themselves say and not the
    // raster's former value.
    noData_ = {};
    check(get_NoDataValue(own.out()));
    check(source.get_NoDataValue(theirs.out()));
    for (int32_t i = 0; i < static_cast<int32_t>(bands_.size()); ++i)
        if (!sameNoData(noDataOf(own, i), noDataOf(theirs, i))) noData_ = theirs;
}

void BasicRaster::takeFrom(IUnknown& source) {
    const auto bands = queryAs<IRasterBandCollection>(&source);
    const auto raster = queryAs<IRaster>(&source);
    if (!bands || !raster) fail(E_INVALIDARG, "Only another raster can be copied.");
    // Both interfaces were asked for beforehand, so an unsuitable source fails before anything is
    // cleared. Bands come before properties: the properties override the defaults derived from the
    // bands, and takeNoData needs the bands in place.
    check(Clear());
    check(AppendBands(bands.get()));
    check(CopyProperties(raster.get()));
    if (const auto more = raster.query<IRaster2>()) {
        check(more->get_Colormap(colormap_.out()));
        check(more->get_AttributeTable(table_.out()));
    }
    // The filter object itself is taken over, so from here on both rasters use the same one.
    if (const auto filtered = queryAs<IPixelOperation>(&source)) check(filtered->get_PixelFilter(filter_.out()));
}

}  // namespace vexa
