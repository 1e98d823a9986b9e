/*
 * Remembers which pixels are invalid in one band but valid in another, and finds values that can
 * mark them. OwnHoles first writes such pixels as ones into a 1-bit TIFF at path_; finish() then
 * swaps the writer for a source, from which markInvalid() clears masks. FreeValue has a short list
 * of candidates at one end of the type's range: noteValuesOf() must see all the data before
 * ofType() or typeAndValue() picks one that wasn't met.
 */
#include "platform/raster_core/as_area.h"
#include "platform/raster_store/holes/own_holes.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/raster_writer.h"

#include <algorithm>
#include <cmath>

namespace vexa {

OwnHoles::OwnHoles(std::string path, int32_t columns, int32_t rows, int32_t bands)
    : path_(std::move(path)), columns_(columns), rows_(rows), bands_(bands) {}
OwnHoles::~OwnHoles() = default;

void OwnHoles::keep(int32_t column, int32_t row, std::span<const Plane> planes,
                    std::span<const std::optional<double>> noDataOfBands) {
    if (planes.size() < 2) return;
    const size_t count = planes[0].size();
    const OwnedMask inAny = validInAny(planes);
    const size_t valid = inAny.countValid();
    // A band's valid pixels are a subset of `inAny`, so equal counts mean equal masks. If 10
    // pixels are valid in any band and 8 in this one, two holes are its own, and the loop stops
    // early unless the band has a NoData value.
    size_t told = 0;
    while (told < planes.size() && (noDataOfBands[told] || planes[told].mask.countValid() == valid)) ++told;
    if (told == planes.size() && !writer_) return;  // later pixels may overwrite some that were invalid before

    if (!writer_) {
        makeFolders(splitPath(path_).folder);
        // GDAL skips strips of 1-bit pixels if only their ends have values and their rows don't fill whole bytes. Tiles
        // avoid that.
        const std::vector<std::string> options{"COMPRESS=LZW", "SPARSE_OK=TRUE", "TILED=YES", "BLOCKXSIZE=256",
                                               "BLOCKYSIZE=256"};
        writer_ = std::make_unique<RasterWriter>(path_, formatNamed("TIFF"),
                                                 NewRaster{.columns = columns_,
                                                           .rows = rows_,
                                                           .bands = bands_,
                                                           .type = PT_U1,
                                                           .hasHoles = false,
                                                           .options = options});
    }
    const OwnedPlanes holes(planes[0].width, planes[0].height, planes.size(), PT_U1);
    for (size_t band = 0; band < planes.size(); ++band) {
        holes[band].mask.setAll();
        auto* const pixels = static_cast<uint8_t*>(holes[band].pixels);
        std::fill_n(pixels, count, uint8_t{0});
        // Pixels that are invalid in all bands stay 0, since the shared mask can tell those.
        planes[band].mask.forEachRun(false, 0, count, [&](size_t first, size_t end) {
            for (size_t i = first; i < end; ++i) pixels[i] = inAny.isValid(i);
        });
    }
    writer_->write(column, row, holes);
}

// If nothing was stored, source_ stays null and markInvalid() changes nothing.
void OwnHoles::finish() {
    if (writer_) source_ = writer_->finish();
    writer_.reset();
}

void OwnHoles::markInvalid(int32_t column, int32_t row, std::span<const Plane> planes) const {
    if (!source_) return;
    const OwnedPlane holes(planes[0].width, planes[0].height, PT_U1);
    for (size_t i = 0; i < planes.size(); ++i) {
        source_->read(static_cast<int32_t>(i + 1), asArea({column, row, planes[i].width, planes[i].height}),
                      holes.plane());
        const auto* const pixels = static_cast<const uint8_t*>(holes.plane().pixels);
        for (size_t k = 0; k < planes[i].size(); ++k)
            if (pixels[k]) planes[i].mask.clear(k);
    }
}

FreeValue::FreeValue(rstPixelType type) : type_(type) {
    const ValueRange range = rangeOf(type);
    // Most programs don't recognise a negative NoData value in signed bytes, so values from the upper end of the range
    // are tried.
    const bool fromTop = isInteger(type) && (range.minimum == 0 || type == PT_S8);
    // An unsigned 8-bit type starts at 255 and goes down; a signed 16-bit type starts at -32768
    // and goes up, with -32513 as its 256th and last candidate. Real types have a single one.
    end_ = fromTop ? range.maximum : range.minimum;
    if (type == PT_F64) end_ = -1e38;  // GDAL computes pyramids in 32 bits, where lower values are infinite
    step_ = fromTop ? -1 : 1;
    areTaken_.resize(isInteger(type) ? static_cast<size_t>(std::min(256.0, range.maximum - range.minimum + 1)) : 1);
}

void FreeValue::noteValuesOf(const Plane& plane) {
    visitPlane(plane, [&](auto view) {
        view.forEachValid([&](auto value) {
            // The distance from the end is the index: for unsigned 8 bits, 253 marks entry 2. NaN
            // fails the comparison and is ignored.
            const double steps = std::fabs(static_cast<double>(value) - end_);
            if (steps < static_cast<double>(areTaken_.size())) areTaken_[static_cast<size_t>(steps)] = true;
        });
    });
}

std::optional<double> FreeValue::ofType() const {
    const auto free = std::ranges::find(areTaken_, false);
    if (free == areTaken_.end()) return std::nullopt;
    return end_ + step_ * static_cast<double>(free - areTaken_.begin());
}

std::pair<rstPixelType, double> FreeValue::typeAndValue() const {
    if (const auto value = ofType()) return {type_, *value};
    // With 0 to 255 all taken, this asks for a type that holds 256. The new FreeValue has noted
    // nothing, so it returns its first candidate, such as 65535 for unsigned 16 bits, which 8-bit
    // data can't contain.
    const rstPixelType larger = typeHolding(type_, end_ - step_);
    if (larger == type_) fail(E_FAIL, "The pixels leave no value that could stand for no data.");
    return FreeValue(larger).typeAndValue();
}

}  // namespace vexa
