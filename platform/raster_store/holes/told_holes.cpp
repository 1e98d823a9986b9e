#include "platform/raster_store/holes/told_holes.h"

#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/window_read.h"
#include "platform/raster_store/written_file.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vexa {
namespace {

// Whether a valid pixel has the value.
bool holds(const Plane& plane, double value) {
    std::vector<uint8_t> bits(BitMask::bytesFor(plane.size()) + 8);
    std::memcpy(bits.data(), plane.valid.data(), BitMask::bytesFor(plane.size()));
    Plane left = plane;
    left.valid = {bits.data(), plane.size()};
    maskNoData(left, value);
    return left.valid.countValid() != plane.valid.countValid();
}

// A value that is in such a file can't be taken back.
bool keepsNoData(const RasterFormat& format) {
    constexpr std::string_view drivers[] = {"ERS", "HDF4Image", "HFA", "RRASTER", "RST"};
    return std::ranges::count(drivers, format.driver) > 0;
}

bool anyTold(const ToldHoles::Values& values) {
    return std::ranges::any_of(values, [](const auto& value) { return value.has_value(); });
}

}  // namespace

ToldHoles::ToldHoles(const RasterFormat& format, const NewRaster& shape, std::string target, std::string aside)
    : format_(format),
      shape_(shape),
      target_(std::move(target)),
      own_(std::move(aside), shape.columns, shape.rows, shape.bands) {}

std::optional<double> ToldHoles::begin(rstPixelType type, bool mayTellByMask) {
    type_ = type, mayTellByMask_ = mayTellByMask;
    std::optional<double> inHeader = usableNoData(shape_.noData, type);
    noData_.assign(static_cast<size_t>(shape_.bands), inHeader);
    for (size_t i = 0; i < shape_.noDataOfBands.size() && i < noData_.size(); ++i)
        noData_[i] = usableNoData(shape_.noDataOfBands[i], type);
    isBlank_ = true, isOurs_ = shape_.hasHoles && prefersValues();
    if (isOurs_) noData_.assign(noData_.size(), FreeValue(type).ofType());
    isLater_ = isOurs_ || (keepsNoData(format_) && shape_.noDataMayGo) ||
               std::ranges::any_of(noData_, [&](const auto& value) { return !sameNoData(value, inHeader); });
    if (isLater_) inHeader.reset();
    tells_ = noData_;
    written_.clear();
    hasHoles_.assign(static_cast<size_t>(shape_.bands), inHeader.has_value());
    keepsOwn_ = !hasMaskForEachBand(format_.driver) && mayTellByMask;
    return inHeader;
}

void ToldHoles::makeMask(GDALDataset& draft) const {
    if (!(shape_.hasHoles || shape_.noData) || anyTold(tells_) ||
        draft.GetRasterBand(1)->GetMaskFlags() != GMF_ALL_VALID)
        return;
    const InternalMasks masks;
    const GdalErrors notYet(target_);  // a format without masks is good enough while nothing invalid comes
    draft.CreateMaskBand(GMF_PER_DATASET);
}

void ToldHoles::note(std::span<const Plane> planes) {
    for (size_t i = 0; i < planes.size(); ++i) hasHoles_[i] = hasHoles_[i] || !planes[i].valid.allValid();
}

void ToldHoles::write(GDALDataset& draft, int32_t column, int32_t row, std::span<const Plane> planes,
                      std::optional<double> inHoles) {
    isBlank_ = false;
    const bool byValues = (shape_.noDataMayGo || isOurs_) && mayTellByMask_ && anyTold(tells_);
    // A value tells nothing any more once a valid pixel has it, and a mask for the holes of one band counts for all.
    bool isAmbiguous = false;
    for (size_t i = 0; i < planes.size() && byValues && !isAmbiguous; ++i)
        isAmbiguous = tells_[i] ? holds(planes[i], *tells_[i]) : !planes[i].valid.allValid();
    if (isAmbiguous) tellByMask(draft);
    note(planes);
    const GdalErrors errors(target_);
    writePlanes(draft, 1, column, row, planes, errors,
                isLater_ ? std::span(std::as_const(tells_)) : std::span<const std::optional<double>>(), inHoles);
    if (byValues && !isAmbiguous) written_.push_back({column, row, planes[0].width, planes[0].height});
    if (keepsOwn_) own_.keep(column, row, planes, tells_);
}

// Until now the values did; so the holes of what is written are found by them.
void ToldHoles::tellByMask(GDALDataset& draft) {
    const Values before = std::exchange(tells_, Values(noData_.size()));
    noData_ = tells_;
    if (std::exchange(isOurs_, false) &&
        std::ranges::count(hasHoles_, true) == 0) {  // and none will lie beside a whole raster
        isLater_ = false;
        return written_.clear();
    }
    hasHoles_.assign(hasHoles_.size(), false);
    const GdalErrors errors(target_);
    if (!std::exchange(isLater_, false))
        for (GDALRasterBand* band : draft.GetBands()) band->DeleteNoDataValue();
    // Blocks that another thread writes meanwhile, as it needs room in GDAL's cache, can't be read.
    for (GDALRasterBand* band : draft.GetBands()) writeWaitingBlocks(*band, errors);
    for (const CellWindow& part : std::exchange(written_, {})) {
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        const auto column = static_cast<int32_t>(part.column), row = static_cast<int32_t>(part.row);
        for (size_t i = 0; i < before.size(); ++i) {
            const Plane& plane = planes.emplace_back(
                owned.emplace_back(static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows), type_).plane());
            plane.valid.setAll();
            if (!before[i]) continue;
            if (draft.GetRasterBand(static_cast<int>(i + 1))
                    ->RasterIO(GF_Read, column, row, plane.width, plane.height, plane.pixels, plane.width, plane.height,
                               gdalTypeOf(type_), 0, 0, nullptr) != CE_None)
                errors.raise("can't be written");
            maskNoData(plane, *before[i]);
        }
        note(planes);
        writeMask(draft, column, row, planes, errors);
        if (keepsOwn_) own_.keep(column, row, planes, tells_);
    }
}

// What the header says, as far as one value is true of all bands. Nobody knows yet which value will be free in a raster
// that is to be filled later.
void ToldHoles::finish(GDALDataset& draft) {
    if (isOurs_ && std::ranges::count(hasHoles_, true) == 0) {
        isOurs_ = isLater_ = false;
        noData_.assign(noData_.size(), std::nullopt), tells_ = noData_;
    }
    if (isBlank_) return makeMask(draft);
    const auto& value = noData_[0];
    if (!isLater_ || !value || !std::ranges::all_of(noData_, [&](const auto& one) { return sameNoData(one, value); }))
        return;
    const GdalErrors later(target_);
    for (GDALRasterBand* band : draft.GetBands()) band->SetNoDataValue(*value);
}

// A SAGA grid always has a value that stands for no data, a variable of a netCDF file, too, but for bytes, and nothing else tells
// of holes.
bool ToldHoles::needsValues() const {
    const bool isGrid = format_.driver == "SAGA";
    const auto isMissing = [&](size_t i) { return !noData_[i] && (isGrid || type_ != PT_U8 || hasHoles_[i]); };
    if (format_.driver != "netCDF" && !isGrid) return own_.any();
    for (size_t i = 0; i < hasHoles_.size(); ++i)
        if (isMissing(i) || !sameNoData(noData_[i], noData_[0])) return true;
    return false;
}
bool ToldHoles::wantsValues() const { return std::ranges::count(hasHoles_, true) > 0 && prefersValues(); }

// Others wouldn't look for a mask, and bands with holes of their own have one for all in most formats. Real numbers leave one
// that is hardly ever taken.
bool ToldHoles::prefersValues() const {
    const bool isForBands = shape_.bands > 1 && !isInteger(type_) && !hasMaskForEachBand(format_.driver);
    return (format_.hasNoData || isForBands) && mayTellByMask_ && isReal(type_) && !anyTold(noData_);
}

std::function<void(int32_t, int32_t, std::span<const Plane>)> ToldHoles::ofDraft() {
    own_.finish();
    return [this, told = tells_](int32_t column, int32_t row, std::span<const Plane> planes) {
        for (size_t i = 0; i < planes.size(); ++i)
            if (told[i]) maskNoData(planes[i], *told[i]);
        own_.take(column, row, planes);
    };
}

}  // namespace vexa
