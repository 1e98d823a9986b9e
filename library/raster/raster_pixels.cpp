// Reading and writing pixels of a raster. They are read in its own grid, reference and type, through its filter. They
// can be written only where the raster's pixels are cells of its bands.
#include <vexa/pixel_access.h>
#include <vexa/raster_xformer.h>

#include "platform/com/activation.h"
#include "platform/core/progress.h"
#include "platform/core/still_wanted.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/border_place.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"
#include "raster/band_place.h"
#include "raster/basic_raster.h"
#include "raster/raster_band.h"

#include <cmath>

namespace vexa {
namespace {

constexpr int32_t fullResolution = 4;  // the one resampling hint that has an effect

// The cell at a coordinate. Coordinates far beyond any raster are clamped.
int32_t cellAt(double place) {
    // Has to come before the clamp, which lets not-a-number through, and converting that to an
    // integer is undefined.
    if (std::isnan(place)) fail(E_INVALIDARG, "There is no such place.");
    // Rounds down rather than towards zero, so -0.5 is in cell -1 and not in cell 0. The limits
    // fit into 32 bits.
    return static_cast<int32_t>(std::floor(std::clamp(place, -2e9, 2e9)));
}

}  // namespace

// The block's own size decides how much is read, and all bands are read, one for each plane.
// Fractional corners are rounded down to the cell they lie in.
HRESULT BasicRaster::Read(IPnt* topLeft, IPixelBlock* block) {
    if (!block) return E_POINTER;
    return whenEvaluated([&] {
        const auto [x, y] = coordsOf(topLeft);
        int32_t width = 0, height = 0;
        check(block->get_Width(&width));
        check(block->get_Height(&height));
        // Small reads are too quick to be cancelled. A read on behalf of another one is cancelled by its caller.
        std::optional<RasterStatusHelper> status;
        std::optional<StillWanted> cancelCheck;
        // The product is taken in 64 bits so that large blocks don't overflow. A block of 64 by 64
        // is exactly 4096 cells and still counts as small.
        if (int64_t{width} * height > 4096 && !StillWanted::ofThisThread()) {
            status.emplace();
            // The callback uses status, which is declared first and so outlives cancelCheck.
            cancelCheck.emplace([&] { status->FireSteps(0); });
        }
        const auto checkAsked = [&] {
            if (cancelCheck) cancelCheck->check();
        };
        try {
            readPixels(cellAt(x), cellAt(y), -1, block);
        } catch (const Failure&) {
            checkAsked();  // a deeper layer may have reported a cancelled read as another error
            throw;
        }
        checkAsked();
    });
}

// Describes a band as the view needs it: its pixels, its transform and what the raster's settings
// say about NoData. Two descriptions can be compared, which is how view and valueAt notice
// changes.
BandOfRaster BasicRaster::bandOf(size_t index) const {
    BandOfRaster band{pixelsOf(bands_[index].get()), std::nullopt, bandTransforms_[index].xform};
    // firstBand counts from 1, the vector from 0.
    const auto own = band.shape->bands.at(static_cast<size_t>(band.pixels.firstBand - 1)).noData;
    if (!settings_.noData) return band;
    band.noData = noDataOf(*settings_.noData, static_cast<int32_t>(index));
    // This is false only if the band has a NoData value of its own and the settings take it away
    // without naming another.
    band.keepsNoData = band.noData || !own;
    // A setting that repeats the band's own value is no override, so it is dropped.
    if (sameNoData(band.noData, own)) band.noData.reset();
    return band;
}

View BasicRaster::viewIn(const GridGeometry& grid) const {
    return {grid, place_.reference, nullptr, shownMethod(), transformations_, settings_.hint == fullResolution};
}

// Gives the pixels of the raster on a grid and keeps them for the next call with the same grid,
// reference, method, filter and bands. readPixels already holds renewing_ when it calls this, so
// the same thread must be able to take that lock twice.
OpenPixels BasicRaster::view(const GridGeometry& grid) {
    const HostCall all;  // one look at the files for all bands
    const std::lock_guard turn(renewing_);
    std::vector<BandOfRaster> bands;
    for (size_t i = 0; i < bands_.size(); ++i) bands.push_back(bandOf(i));
    const View currentView = viewIn(grid);
    const FilterState filter = FilterState::of(filter_.get());
    if (view_ && view_->shape()->grid == grid && view_->shape()->reference == currentView.reference &&
        currentView.method == viewedMethod_ && filter == viewedFilter_ && bands == viewedBands_)
        return view_;
    const auto plainView = std::make_shared<RasterView>(currentView, bands, type());
    // The filter may be one that can be laid over the view directly. If not, view_ is null here
    // and the filter is run block by block.
    view_ = sourceOver(plainView, filter_.get(), currentView.method);
    if (!view_) {
        if (const auto told = filter_.query<IPixelFilter3>()) {
            keepsPlace_ = true;  // the filter asks for the grid that is being read
            const HRESULT prepared = told->Prepare(this);
            // Lowered before the result is checked, as check raises an error and would otherwise
            // leave the flag set.
            keepsPlace_ = false;
            check(prepared);
        }
        view_ = blocksThrough(filter_.get(), plainView);
    }
    // Noted only after the view was made. If preparing the filter fails, view_ is still null, so
    // the next call builds anew whatever is noted here.
    viewedMethod_ = currentView.method;
    viewedFilter_ = filter;
    viewedBands_ = std::move(bands);
    return view_;
}

// Reads one band, counted from 0, or all of them if band is negative. If files moved during a
// read, the raster is placed again and the read repeated, up to three turns so that files that
// keep moving can't hold it forever.
void BasicRaster::readPixels(int32_t column, int32_t row, int32_t band, IPixelBlock* block) {
    const std::vector<Plane> planes = planesOf(block);
    for (int turns = 3; turns > 0; --turns) {
        // Has to be taken before the view is made. A file that moves between the two would go
        // unnoticed otherwise.
        const uint64_t moves = RasterSource::moves();
        OpenPixels pixels;
        size_t planeCount = 1;
        {
            const std::lock_guard turn(renewing_);  // nobody moves the raster meanwhile
            // Only making the view needs the lock. The slow read runs outside it, on this
            // function's own hold of the pixels.
            pixels = view(grid());
            if (band < 0) planeCount = bands_.size();
        }
        try {
            // readFrom counts bands from 1, so -1 starts at band 1 and 2 becomes band 3. A block
            // with fewer planes than the raster has bands gets just the first bands.
            pixels->readFrom(std::max(band, 0) + 1, column, row,
                             std::span(planes).first(std::min(planeCount, planes.size())));
        } catch (const Failure&) {
            // An error is believed only if no file moved meanwhile, or on the last turn. Otherwise
            // it may stem from the move, and the read is tried again.
            if (turns == 1 || moves == RasterSource::moves()) throw;
        }
        if (moves == RasterSource::moves()) return;
        followBands();  // a file may have been replaced during the read, and lie elsewhere now
    }
}

// The value of the first band at a place, interpolated and with the band's scale applied. It
// builds a small view of its own, so neither the pixel filter nor the cached view takes part.
// There is no value without bands, on an invalid pixel or on not-a-number.
std::optional<double> BasicRaster::valueAt(Coord place) {
    if (bands_.empty()) return std::nullopt;
    const BandOfRaster band = bandOf(0);
    // The scale is looked up again only when the description of the band has changed.
    if (!scaledBand_ || scaledBand_->first != band) scaledBand_.emplace(band, scaleOf(bands_[0]));
    const GridGeometry all = grid();
    place = ontoCells(all, place);
    const OwnedPlane pixel(1, 1, PT_F64);
    // A grid of a single cell with the place at its centre. For the place (100, 50) and cells of
    // 10, its upper left corner is (95, 55).
    const GridGeometry one{
        place.x - all.cellWidth / 2, place.y + all.cellHeight / 2, all.cellWidth, all.cellHeight, 1, 1};
    View around = viewIn(one);
    around.method = ResampleBilinear;
    RasterView(around, {band}, PT_F64).readFrom(1, 0, 0, {&pixel.plane(), 1});
    const double value = pixel.plane().as<double>().at(0, 0);  // files may use not-a-number for unknown values
    const auto [factor, offset] = scaledBand_->second;
    // A stored 20 with a factor of 0.1 and an offset of 5 gives 7.
    return pixel.plane().mask.isValid(0) && !std::isnan(value) ? std::optional(value * factor + offset) : std::nullopt;
}

HRESULT BasicRaster::CreatePixelBlock(IPnt* size, IPixelBlock** block) {
    if (!size || !block) return E_POINTER;
    *block = nullptr;
    return whenEvaluated([&] {
        const auto [width, height] = coordsOf(size);
        // The block has a plane for each band and the raster's pixel type. Fractional sizes are
        // rounded down.
        return give(block, newPixelBlock({static_cast<int32_t>(bands_.size()), cellAt(width), cellAt(height), type()}));
    });
}

// One object for the raster's whole life. It follows changes of the raster, and the raster uses the resampler that was
// set on it.
HRESULT BasicRaster::get_RasterXformer(IUnknown** xformer) {
    return evaluatedInNewPlace(xformer, [&] {
        // A new object goes straight on to Init. An outdated one is initialised again in place, so
        // callers that hold it see the raster as it is now.
        if (!xformer_) xformer_ = create<IRasterXformer>(classes::RasterXformer);
        else if (!isXformerOld_) return give(xformer, xformer_);
        check(xformer_->Init(static_cast<IRaster*>(this)));
        // Cleared only after Init has succeeded, so an outdated object whose Init failed is tried
        // again on the next call.
        isXformerOld_ = false;
        return give(xformer, xformer_);
    });
}
// The resampler set on the xformer goes before the raster's own method. An outdated xformer isn't
// asked, nor is a resampler that can't name its method.
rstResamplingTypes BasicRaster::shownMethod() const {
    rstResamplingTypes method = this->method();
    Ref<IPixelResampler> resampler;
    if (xformer_ && !isXformerOld_) check(xformer_->get_PixelResampler(resampler.out()));
    if (const auto told = resampler.query<IPixelResampler2>()) check(told->get_ResamplingMethod(&method));
    return method;
}

HRESULT BasicRaster::CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) {
    return whenEvaluated(cursor, [&] {
        takeOverNextPlace();
        if (blockSize) {
            const auto [width, height] = coordsOf(blockSize);
            // One side that isn't above 0 replaces both: 256 by 0 becomes the full width of the
            // raster by 128 rows. The caller's own object is changed, so the caller can see the
            // size in use.
            if (width <= 0 || height <= 0) check(blockSize->SetCoords(place_.columns, 128));
        }
        const auto made = create<IRasterCursor>(classes::RasterCursor);
        check(made.query<IRasterCursorImpl>()->Init(this, blockSize));
        return give(cursor, made);
    });
}

HRESULT BasicRaster::GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) {
    return whenEvaluated(value, [&] {
        if (band < 0 || band >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        const Ref<IPixelBlock> block = newPixelBlock({1, 1, 1, type()});
        // Goes the same way as Read with a block of one pixel, so the value is filtered and in the
        // raster's type.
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
    // With the left edge at 100 and cells of 10, 125 is in column 2 and 95 in column -1. Places
    // outside the raster aren't refused.
    return evaluatedInTurn([&] { return give(column, cellAt((x - place_.extent.xMin) / grid().cellWidth)); });
}
HRESULT BasicRaster::ToPixelRow(double y, int32_t* row) {
    // Rows count downwards from the top edge: with the top at 200 and cells of 10, 175 is in row
    // 2.
    return evaluatedInTurn([&] { return give(row, cellAt((place_.extent.yMax - y) / grid().cellHeight)); });
}
HRESULT BasicRaster::ToMapX(int32_t column, double* x) {
    // Gives the centre of the cell rather than its edge, so that ToPixelColumn leads back to the
    // same column.
    return evaluatedInTurn([&] { return give(x, grid().centreOf(column, 0).x); });
}
HRESULT BasicRaster::ToMapY(int32_t row, double* y) {
    return evaluatedInTurn([&] { return give(y, grid().centreOf(0, row).y); });
}

// ---- writing

HRESULT BasicRaster::CanEdit(VARIANT_BOOL* can) {
    return whenEvaluated(can, [&] {
        Ref<IRasterDataset> dataset;
        if (bands_.empty() || get_RasterDataset(dataset.out()) != S_OK || !dataset) return S_FALSE;
        // A band of another type would need conversion, so it rules out editing. One of the
        // library's own bands must also be stashing or lie in a format that can be edited.
        const bool takePixels = std::all_of(bands_.begin(), bands_.end(), [&](const auto& band) {
            const Ref<RasterBand> own = implementation<RasterBand>(band.get());
            return typeOf(band.get()) == type() &&
                   (!own || own->isStashing() || formatNamed(own->file()->info()->driver).canEdit);
        });
        return takePixels && hasCellsOfBands() ? give(can, true) : S_FALSE;
    });
}

// Whether each pixel is exactly one cell of every band, so that it can be written.
bool BasicRaster::hasCellsOfBands() const {
    const GridGeometry all = grid();
    for (size_t i = 0; i < bands_.size(); ++i) {
        const auto [width, height] = cellOf(bands_[i].get());
        // Cell sizes are compared by their ratio, so the tolerance suits degrees as well as
        // metres: 30 and 30.0000001 differ by about 3e-9 and count as equal.
        if (bandTransforms_[i].xform || std::abs(all.cellWidth / width - 1) > 1e-8 ||
            std::abs(all.cellHeight / height - 1) > 1e-8 || moves(placeOf(bands_[i].get()).reference, place_.reference))
            return false;
    }
    return true;
}

HRESULT BasicRaster::Write(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_POINTER;
    return whenEvaluated([&] {
        const auto [x, y] = coordsOf(topLeft);
        // The corner is passed on with its fraction, as writePixels rounds it to the nearest cell
        // in each band.
        writePixels(x, y, -1, block);
    });
}

// Remembers a file until Refresh, together with its losses before the first write. A file already
// listed keeps that earlier count. The list holds files weakly and doesn't keep them open.
void BasicRaster::noteWriting(const std::shared_ptr<RasterSource>& file) {
    const auto isIt = [&](const WrittenFile& known) { return known.file.lock() == file; };
    if (std::ranges::none_of(writtenFiles_, isIt)) writtenFiles_.push_back({file, file->losses()});
}

// Flushes all bands. One that fails doesn't keep the others from being written; the first error is raised at the end.
HRESULT BasicRaster::Refresh() {
    return guarded([&] {
        std::exception_ptr firstFailure;
        const auto flush = [&](auto&& work) {
            try {
                work();
            } catch (...) {
                if (!firstFailure) firstFailure = std::current_exception();
            }
        };
        // The list is emptied before the flushing, so a file that fails isn't flushed again by the
        // next Refresh. Files that are gone by now are skipped.
        for (const WrittenFile& written : std::exchange(writtenFiles_, {}))
            if (const auto file = written.file.lock()) flush([&] { file->flush(written.losses); });
        for (const auto& band : bands_)
            if (const auto pixels = band.query<IRawPixels>()) flush([&] { check(pixels->Flush()); });
        if (firstFailure) std::rethrow_exception(firstFailure);
    });
}

// Writes the planes into one band, or into all if band is negative. Since hasCellsOfBands holds,
// the bands share the raster's reference and cell size, so a block differs between them only by a
// shift of whole cells.
void BasicRaster::writePixels(double column, double row, int32_t band, IPixelBlock* block) {
    if (bands_.empty() || !isArea(place_.extent)) fail(E_FAIL, "There is nothing to write into.");
    if (!hasCellsOfBands()) fail(E_FAIL, "Pixels can't be written where they aren't the cells of the bands.");
    const GridGeometry rasterGrid = grid();
    const std::vector<Plane> planes = planesOf(block);
    const size_t firstBand = static_cast<size_t>(std::max(band, 0)), to = band < 0 ? bands_.size() : firstBand + 1;
    if (planes.size() < to - firstBand) fail(E_INVALIDARG, "The block has fewer planes than the raster has bands.");
    // Files with different origins have the block at different columns and rows, and some may not reach that far.
    const auto cornerIn = [&](const Box2& own) {
        // With cells of 10, a raster that begins at 100 and a band that begins at 80, column 3 of
        // the raster is column 5 of the band. Adding 0.5 before rounding down picks the nearest
        // cell despite small errors in the division.
        return Coord{std::floor(column + (place_.extent.xMin - own.xMin) / rasterGrid.cellWidth + 0.5),
                     std::floor(row + (own.yMax - place_.extent.yMax) / rasterGrid.cellHeight + 0.5)};
    };
    const auto isTouched = [&](const Box2& own) {
        const auto [x, y] = cornerIn(own);
        return x + planes[0].width > 0 && y + planes[0].height > 0 &&
               x < std::round(own.width() / rasterGrid.cellWidth) &&
               y < std::round(own.height() / rasterGrid.cellHeight);
    };
    std::vector<Box2> places;
    for (const auto& rasterBand : bands_) places.push_back(placeOf(rasterBand.get()).extent);
    // Bands that the block misses are skipped only if it touches another one. If it misses them
    // all, none is skipped, and the writes themselves deal with it.
    const bool isAnyTouched = std::any_of(places.begin() + static_cast<ptrdiff_t>(firstBand),
                                          places.begin() + static_cast<ptrdiff_t>(to), isTouched);
    for (size_t i = firstBand; i < to;) {
        const auto [x, y] = cornerIn(places[i]);
        if (isAnyTouched && !isTouched(places[i])) {
            ++i;
            continue;
        }
        // Planes count from the first band written, not from band 0, so planes[0] goes to
        // firstBand.
        const std::span<const Plane> left = std::span(planes).subspan(i - firstBand, to - i);
        if (const Ref<RasterBand> ownBand = implementation<RasterBand>(bands_[i].get())) {
            // Successive bands of a file are written together, as they may share a mask.
            const auto follows = [&, file = ownBand->file()](size_t next) {
                const Ref<RasterBand> other = implementation<RasterBand>(bands_[next].get());
                return other && other->file() == file && places[next] == places[i] && !ownBand->isStashing() &&
                       !other->isStashing() && other->number() == ownBand->number() + static_cast<int32_t>(next - i);
            };
            // Before the write, so that the file's losses are counted from the state before it.
            noteWriting(ownBand->file());
            size_t end = i + 1;
            while (end < to && follows(end)) ++end;
            if (end == i + 1) ownBand->writePixels(x, y, left[0]);
            else writeInside(*ownBand->file(), ownBand->number(), x, y, left.first(end - i));
            i = end;
            continue;
        }
        const auto pixels = bands_[i].query<IRawPixels>();
        if (!pixels) fail(E_FAIL, "A band can't be written.");
        // Converts the plane to the band's own pixel type; invalid pixels stay invalid.
        const Ref<IPixelBlock> one = newPixelBlock({1, left[0].width, left[0].height, typeOf(bands_[i].get())});
        convertPlane(left[0], planeOf(one.get(), 0));
        check(pixels->Write(newPnt(x, y).get(), one.get()));
        ++i;
    }
}

}  // namespace vexa
