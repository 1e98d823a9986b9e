// How a raster gives and takes pixels: read in its own grid, reference and type, through its filter; written where
// its pixels are the cells of its bands.
#include <vexa/pixel_access.h>

#include "filter/filter_reach.h"
#include "platform/com/activation.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "raster/band_place.h"
#include "raster/band_read.h"
#include "raster/basic_raster.h"
#include "raster/raster_band.h"

#include <cmath>

namespace vexa {
namespace {

// A cell's number; places far beyond any raster count as far away.
int32_t cellAt(double place) {
    if (std::isnan(place)) fail(E_INVALIDARG, "There is no such place.");
    return static_cast<int32_t>(std::floor(std::clamp(place, -2e9, 2e9)));
}

}  // namespace

HRESULT BasicRaster::Read(IPnt* topLeft, IPixelBlock* block) {
    if (!block) return E_POINTER;
    return evaluated([&] {
        const auto [x, y] = coordsOf(topLeft);
        readPixels(cellAt(x), cellAt(y), -1, block);
    });
}

void BasicRaster::readPixels(int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    if (!filter_) return readPlain(column, row, band, block);
    if (band < 0) return readFiltered(column, row, block);
    // A filter may mix the bands.
    const BlockShape shape = shapeOf(block);
    const Ref<IPixelBlock> all =
        newPixelBlock({static_cast<int32_t>(bands_.size()), shape.width, shape.height, shape.type});
    readFiltered(column, row, all.get());
    copyPart(planeOf(all.get(), band), 0, 0, planeOf(block, 0), 0, 0, shape.width, shape.height);
}

void BasicRaster::readPlain(int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    const GridGeometry all = grid();
    const BlockShape shape = shapeOf(block);
    BandReader reader({.grid = {all.left + column * all.cellWidth, all.top - row * all.cellHeight, all.cellWidth,
                                all.cellHeight, shape.width, shape.height},
                       .reference = reference_,
                       .xform = xform_.get(),
                       .method = method_});
    const std::vector<Plane> planes = planesOf(block);
    const size_t first = static_cast<size_t>(std::max(band, 0)), count = band < 0 ? bands_.size() : 1;
    for (size_t i = 0; i < count && i < planes.size(); ++i) {
        const Plane& plane = planes[i];
        IRasterBand* const from = bands_[first + i].get();
        const std::optional<double> noData = noDataOf(noData_, static_cast<int32_t>(first + i));
        // A value that the pixels can't hold marks some all the same: those that have it before they are
        // fitted to the type.
        const rstPixelType wide =
            noData && std::isfinite(*noData) && plane.type <= PT_F64 ? typeHolding(plane.type, *noData) : plane.type;
        if (wide == plane.type) {
            reader.read(from, plane, noData);
            continue;
        }
        const OwnedPlane all(plane.width, plane.height, wide);
        reader.read(from, all.plane(), noData);
        convertPlane(all.plane(), plane);
    }
}

// A filter that looks around sees the same surroundings whatever the blocks in which the raster is read.
void BasicRaster::readFiltered(int32_t column, int32_t row, IPixelBlock* block) {
    const FilterReach margin = reachOf(filter_.get());
    const BlockShape shape = shapeOf(block);
    const auto told = filter_.query<IPixelFilter2>();
    // Each time, as a clone of this raster shares the filter.
    if (told) check(told->PrepareRaster(width_, height_, newEnvelope(extent_, newReference(reference_).get()).get()));
    if (!filterPrepared_) {
        if (const auto raster = filter_.query<IPixelFilter3>()) check(raster->Prepare(this));
        filterPrepared_ = true;
    }
    const int32_t left = column - margin.left, top = row - margin.top;
    const int32_t width = shape.width + margin.left + margin.right, height = shape.height + margin.top + margin.bottom;
    const Ref<IPixelBlock> wide =
        margin == FilterReach() ? Ref(block) : newPixelBlock({shape.planes, width, height, shape.type});
    readPlain(left, top, -1, wide.get());
    if (told) check(told->PrepareBlock(newPnt(left, top).get(), width, height));
    const auto counting = filter_.query<IFilterMargin>();
    if (counting) check(counting->put_Margin(margin));
    const HRESULT result = filter_->Filter(wide.get());
    if (counting) check(counting->put_Margin({}));
    check(result, "A pixel filter failed.");
    if (margin == FilterReach()) return;
    const std::vector<Plane> from = planesOf(wide.get()), to = planesOf(block);
    for (size_t i = 0; i < to.size(); ++i)
        copyPart(from[i], margin.left, margin.top, to[i], 0, 0, shape.width, shape.height);
}

std::optional<double> BasicRaster::valueAt(Coord place) const {
    if (bands_.empty()) return std::nullopt;
    const GridGeometry all = grid();
    const OwnedPlane pixel(1, 1, PT_F64);
    BandReader reader(
        {.grid = {place.x - all.cellWidth / 2, place.y + all.cellHeight / 2, all.cellWidth, all.cellHeight, 1, 1},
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
        return give(block, newPixelBlock({static_cast<int32_t>(bands_.size()), cellAt(width), cellAt(height), type_}));
    });
}

HRESULT BasicRaster::CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) {
    if (!cursor) return E_POINTER;
    *cursor = nullptr;
    return evaluated([&] {
        if (blockSize) {
            const auto [width, height] = coordsOf(blockSize);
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
        readPixels(column, row, band, block.get());
        return block->GetVal(0, 0, 0, value);
    });
}

HRESULT BasicRaster::putref_PixelFilter(IPixelFilter* filter) {
    filter_ = Ref(filter);
    invalidate();
    return S_OK;
}

// ---- places

HRESULT BasicRaster::MapToPixel(double x, double y, int32_t* column, int32_t* row) {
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
    return evaluated([&] { return give(column, cellAt((x - extent_.xMin) / grid().cellWidth)); });
}
HRESULT BasicRaster::ToPixelRow(double y, int32_t* row) {
    return evaluated([&] { return give(row, cellAt((extent_.yMax - y) / grid().cellHeight)); });
}
HRESULT BasicRaster::ToMapX(int32_t column, double* x) {
    return evaluated([&] { return give(x, grid().centreOf(column, 0).x); });
}
HRESULT BasicRaster::ToMapY(int32_t row, double* y) {
    return evaluated([&] { return give(y, grid().centreOf(0, row).y); });
}

// ---- writing

HRESULT BasicRaster::CanEdit(VARIANT_BOOL* can) {
    if (!can) return E_POINTER;
    *can = VARIANT_FALSE;
    return evaluated([&] {
        Ref<IRasterDataset> dataset;
        if (bands_.empty() || get_RasterDataset(dataset.out()) != S_OK || !dataset) return S_FALSE;
        const bool sameType =
            std::all_of(bands_.begin(), bands_.end(), [&](const auto& band) { return typeOf(band.get()) == type_; });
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
        return std::abs(all.cellWidth / width - 1) <= 1e-8 && std::abs(all.cellHeight / height - 1) <= 1e-8 &&
               !moves(placeOf(band.get()).reference, reference_);
    });
}

HRESULT BasicRaster::Write(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_POINTER;
    return evaluated([&] {
        const auto [x, y] = coordsOf(topLeft);
        writePixels(x, y, -1, block);
    });
}

void BasicRaster::writePixels(double column, double row, int32_t band, IPixelBlock* block) {
    if (bands_.empty() || !isArea(extent_)) fail(E_FAIL, "There is nothing to write into.");
    if (!hasCellsOfBands()) fail(E_FAIL, "Pixels can't be written where they aren't the cells of the bands.");
    const GridGeometry all = grid();
    const Box2 first = placeOf(bands_[0].get()).extent;
    const double x = std::floor(column + (extent_.xMin - first.xMin) / all.cellWidth + 0.5),
                 y = std::floor(row + (first.yMax - extent_.yMax) / all.cellHeight + 0.5);
    const std::vector<Plane> planes = planesOf(block);
    const size_t from = static_cast<size_t>(std::max(band, 0)), to = band < 0 ? bands_.size() : from + 1;
    if (planes.size() < to - from) fail(E_INVALIDARG, "The block has fewer planes than the raster has bands.");
    for (size_t i = from; i < to;) {
        const std::span<const Plane> left = std::span(planes).subspan(i - from, to - i);
        if (const Ref<RasterBand> own = implementation<RasterBand>(bands_[i].get())) {
            // Bands that follow each other in a file are written together, as they may share a mask.
            const auto follows = [&, file = own->file()](size_t next) {
                const Ref<RasterBand> other = implementation<RasterBand>(bands_[next].get());
                return other && other->file() == file &&
                       other->number() == own->number() + static_cast<int32_t>(next - i);
            };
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
        convertPlane(left[0], planeOf(one.get(), 0));
        check(pixels->Write(newPnt(x, y).get(), one.get()));
        ++i;
    }
}

}  // namespace vexa
