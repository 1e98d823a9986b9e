#include "platform/raster_store/holes/hole_marks.h"

#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/window_write.h"
#include "platform/raster_store/written_file.h"

#include <algorithm>
#include <utility>

namespace vexa {
namespace {

// Tells whether a valid pixel has the value.
bool holds(const Plane& plane, double value) {
    const OwnedMask others(plane.mask);
    maskNoData({plane.pixels, others, plane.width, plane.height, plane.type}, value);
    return others.countValid() != plane.mask.countValid();
}

// Whether a NoData value can't be removed from files of this format.
bool keepsNoData(const RasterFormat& format) {
    constexpr std::string_view drivers[] = {"ERS", "HDF4Image", "HFA", "RRASTER", "RST"};
    return std::ranges::count(drivers, format.driver) > 0;
}

bool hasAnyValue(const HoleMarks::Values& values) {
    return std::ranges::any_of(values, [](const auto& value) { return value.has_value(); });
}

void deleteNoData(GDALDataset& draft) {
    changeHeader(draft, [&] {
        for (GDALRasterBand* band : draft.GetBands()) band->DeleteNoDataValue();
    });
}

}  // namespace

HoleMarks::HoleMarks(const RasterFormat& format, const NewRaster& shape, std::string target, std::string aside)
    : format_(format),
      shape_(shape),
      target_(std::move(target)),
      ownHoles_(std::move(aside), shape.columns, shape.rows, shape.bands) {}

std::optional<double> HoleMarks::begin(rstPixelType type, bool mayTellByMask) {
    type_ = type;
    mayTellByMask_ = mayTellByMask;
    std::optional<double> inHeader = usableNoData(shape_.noData, type);
    noData_.assign(static_cast<size_t>(shape_.bands), inHeader);
    for (size_t i = 0; i < shape_.noDataOfBands.size() && i < noData_.size(); ++i)
        noData_[i] = usableNoData(shape_.noDataOfBands[i], type);
    isBlank_ = true;
    isOurs_ = shape_.hasHoles && prefersValues();
    if (isOurs_) {
        inHeader = FreeValue(type).ofType();
        noData_.assign(noData_.size(), inHeader);
    }
    // In a TIFF, a value that is set later would turn zeros into holes: GDAL leaves out blocks of zeros as long as there
    // is no value, and fills them when it closes the file, with the value of that time.
    const bool isTiff = !format_.canCreate || format_.driver == "GTiff";
    isLater_ = (!isTiff && (isOurs_ || (keepsNoData(format_) && shape_.noDataMayGo))) ||
               std::ranges::any_of(noData_, [&](const auto& value) { return !sameNoData(value, inHeader); });
    if (isLater_) inHeader.reset();
    tells_ = noData_;
    writtenAreas_.clear();
    hasHoles_.assign(static_cast<size_t>(shape_.bands), inHeader && !isOurs_);
    keepsOwn_ = !hasMaskForEachBand(format_.driver) && mayTellByMask;
    return inHeader;
}

void HoleMarks::makeMask(GDALDataset& draft) const {
    if (!(shape_.hasHoles || shape_.noData) || hasAnyValue(tells_) ||
        draft.GetRasterBand(1)->GetMaskFlags() != GMF_ALL_VALID ||
        format_.driver == "HDF4Image")  // GDAL can't copy a mask into it
        return;
    const InternalMasks masks;
    const GdalErrors notYet(target_);  // errors don't matter unless an invalid pixel is written later
    draft.CreateMaskBand(GMF_PER_DATASET);
}

void HoleMarks::note(std::span<const Plane> planes) {
    for (size_t i = 0; i < planes.size(); ++i) hasHoles_[i] = hasHoles_[i] || !planes[i].mask.allValid();
}

void HoleMarks::write(GDALDataset& draft, int32_t column, int32_t row, std::span<const Plane> planes,
                      std::optional<double> inHoles) {
    isBlank_ = false;
    const bool byValues = (shape_.noDataMayGo || isOurs_) && mayTellByMask_ && hasAnyValue(tells_);
    // A value can't mark holes any more once a valid pixel has it. If a band without a value gets a hole, it needs a
    // mask, which then counts for all bands.
    bool isAmbiguous = false;
    for (size_t i = 0; i < planes.size() && byValues && !isAmbiguous; ++i)
        isAmbiguous = tells_[i] ? holds(planes[i], *tells_[i]) : !planes[i].mask.allValid();
    if (isAmbiguous) switchToMask(draft);
    note(planes);
    const GdalErrors errors(target_);
    writePlanes(draft, 1, column, row, planes, errors,
                isLater_ ? std::span(std::as_const(tells_)) : std::span<const std::optional<double>>(), inHoles);
    if (byValues && !isAmbiguous) writtenAreas_.push_back({column, row, planes[0].width, planes[0].height});
    if (keepsOwn_) ownHoles_.keep(column, row, planes, tells_);
}

// Switches from values to a mask. The holes that were written before are found by their values.
void HoleMarks::switchToMask(GDALDataset& draft) {
    const Values oldValues = std::exchange(tells_, Values(noData_.size()));
    noData_ = tells_;
    const bool isInHeader = !std::exchange(isLater_, false);
    const GdalErrors errors(target_);
    if (std::exchange(isOurs_, false) &&
        std::ranges::count(hasHoles_, true) == 0) {  // without an invalid pixel, no mask is needed yet
        if (isInHeader) deleteNoData(draft);
        return writtenAreas_.clear();
    }
    hasHoles_.assign(hasHoles_.size(), false);
    // GDAL may just be writing some of the blocks in another thread, to make room in its cache. These can't be read, so
    // all waiting blocks are written first.
    writeWaitingBlocks(draft, errors);
    for (const CellWindow& part : std::exchange(writtenAreas_, {})) {
        const auto column = static_cast<int32_t>(part.column), row = static_cast<int32_t>(part.row);
        const OwnedPlanes planes(static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows), oldValues.size(),
                                 type_);
        for (size_t i = 0; i < oldValues.size(); ++i) {
            const Plane& plane = planes[i];
            plane.mask.setAll();
            if (!oldValues[i]) continue;
            if (draft.GetRasterBand(static_cast<int>(i + 1))
                    ->RasterIO(GF_Read, column, row, plane.width, plane.height, plane.pixels, plane.width, plane.height,
                               gdalTypeOf(type_), 0, 0, nullptr) != CE_None)
                errors.raise("can't be written");
            maskNoData(plane, *oldValues[i]);
        }
        note(planes);
        writeMask(draft, 1, column, row, planes, errors);
        if (keepsOwn_) ownHoles_.keep(column, row, planes, tells_);
    }
    // Last, because GDAL leaves out blocks of nothing but this value. Without it they would be read as zeros.
    if (isInHeader) deleteNoData(draft);
}

// The header gets a NoData value only if it is right for all bands. An empty raster, which will be filled later, gets a
// mask instead: nobody knows which value will be free.
void HoleMarks::finish(GDALDataset& draft) {
    const GdalErrors later(target_);
    if (isOurs_ && std::ranges::count(hasHoles_, true) == 0) {
        if (!isLater_) deleteNoData(draft);
        isOurs_ = isLater_ = false;
        noData_.assign(noData_.size(), std::nullopt);
        tells_ = noData_;
    }
    if (isBlank_) return makeMask(draft);
    const auto& value = noData_[0];
    if (!isLater_ || !value || !std::ranges::all_of(noData_, [&](const auto& one) { return sameNoData(one, value); }))
        return;
    for (GDALRasterBand* band : draft.GetBands()) band->SetNoDataValue(*value);
}

// A SAGA grid always has a NoData value. So does a variable in a netCDF file, unless it has bytes. Both have no masks.
bool HoleMarks::needsValues() const {
    const bool isGrid = format_.driver == "SAGA";
    const auto isMissing = [&](size_t i) { return !noData_[i] && (isGrid || type_ != PT_U8 || hasHoles_[i]); };
    if (format_.driver != "netCDF" && !isGrid) return ownHoles_.hasPixels();
    for (size_t i = 0; i < hasHoles_.size(); ++i)
        if (isMissing(i) || !sameNoData(noData_[i], noData_[0])) return true;
    return false;
}
bool HoleMarks::wantsValues() const { return std::ranges::count(hasHoles_, true) > 0 && prefersValues(); }

// True if readers of the format ignore masks, or if several bands would share one mask. For the latter only floats are
// considered, which have a value that is hardly ever used.
bool HoleMarks::prefersValues() const {
    const bool isForBands = shape_.bands > 1 && !isInteger(type_) && !hasMaskForEachBand(format_.driver);
    return (format_.hasNoData || isForBands) && mayTellByMask_ && isReal(type_) && !hasAnyValue(noData_);
}

std::function<void(int32_t, int32_t, std::span<const Plane>)> HoleMarks::ofDraft() {
    ownHoles_.finish();
    return [this, told = tells_](int32_t column, int32_t row, std::span<const Plane> planes) {
        for (size_t i = 0; i < planes.size(); ++i)
            if (told[i]) maskNoData(planes[i], *told[i]);
        ownHoles_.markInvalid(column, row, planes);
    };
}

}  // namespace vexa
