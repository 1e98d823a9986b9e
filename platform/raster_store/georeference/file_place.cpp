/*
 * Moves a raster's georeference between files and fits it to what each format can hold. A
 * FilePlace is taken from a source with `of`, cut with ofPart, turned into terms of the format by
 * inFormat, reduced to what the header can take by inHeader, and written by writeTo or writeInto.
 * The steps before writing return changed copies. The free functions compare geotransforms, and
 * tell by a copy of the header's geotransform in the companion whether the header has changed
 * since.
 */
#include "platform/raster_store/georeference/file_place.h"

#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/georeference/datum_shift.h"
#include "platform/raster_store/file_change.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/raster_describe.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vexa {

namespace {

// Compares where both geotransforms put the four corners. Their difference is linear in column and
// row, so it is largest at a corner, and no cell between can be further off.
bool areWithin(double room, const std::array<double, 6>& a, const std::array<double, 6>& b, double columns,
               double rows) {
    for (const double column : {0.0, columns})
        for (const double row : {0.0, rows})
            for (const size_t at : {0, 3})
                if (!(std::abs(a[at] - b[at] + column * (a[at + 1] - b[at + 1]) + row * (a[at + 2] - b[at + 2])) <=
                      room))
                    return false;
    return true;
}

}  // namespace

bool areSamePlace(const std::array<double, 6>& a, const std::array<double, 6>& b, double columns, double rows) {
    // The room comes from the cells of `a`: for cells of 30 x 30 it is 0.01 * (30 + 30) = 0.6 map
    // units.
    return areWithin(0.01 * (std::abs(a[1]) + std::abs(a[2]) + std::abs(a[4]) + std::abs(a[5])), a, b, columns, rows);
}

bool isRoundedForm(GDALDataset& header, const std::array<double, 6>& exactTransform) {
    const auto storedTransform = geoTransformOf(header);
    // A header without a geotransform can't contradict the exact one.
    if (!storedTransform) return true;
    const double columns = header.GetRasterXSize(), rows = header.GetRasterYSize();
    // NITF rounds degrees to three decimals, whole seconds or whole metres; HDF rounds each number to six decimals.
    const char* const kind = header.GetMetadataItem("NITF_ICORDS");
    // Rounded cell sizes add up along the raster, so the step grows with its size: for 1000 x 1000
    // cells it is 0.002001. For NITF the step depends on the kind of coordinates, as the corners
    // themselves are rounded.
    const double step = !kind                                 ? 1e-6 * (1 + columns + rows)
                        : *kind == 'D'                        ? 1e-3
                        : std::strchr("GC", *kind) != nullptr ? 1 / 3600.0
                                                              : 1;
    // Rounding moves a number by half a step at most. The room is three times that.
    return areWithin(1.5 * step, *storedTransform, exactTransform, columns, rows);
}

namespace {

constexpr auto headerElement = "PlaceInHeader";
// Used both to store and to compare, so an unchanged header gives exactly the same text.
std::string elementOf(const std::array<double, 6>& header) {
    std::string text;
    for (const double number : header) text += (text.empty() ? "" : ", ") + numberText(number);
    return "<" + std::string(headerElement) + ">" + text + "</" + headerElement + ">";
}

}  // namespace

void storeHeaderTransform(const std::string& path, const std::optional<std::array<double, 6>>& header) {
    // Leaves the companion alone if there is neither anything to store nor an old element to
    // remove.
    if (header || auxElement(path, headerElement))
        setAuxElement(path, headerElement, header ? std::optional(elementOf(*header)) : std::nullopt);
}
bool isHeaderUnchanged(const std::string& path, GDALDataset& header) {
    const std::optional<std::string> then = auxElement(path, headerElement);
    const auto told = geoTransformOf(header);
    // False if either side is missing. What follows the element in the stored text doesn't matter.
    return then && told && then->starts_with(elementOf(*told));
}

namespace {

// Compares numbers with a tolerance, since formats round them differently.
bool hasCoefficient(GDALDataset& dataset, const std::string& name, const std::string& numbers) {
    // A missing item counts as an empty list, so it differs from any coefficient that has numbers.
    const char* const found = dataset.GetMetadataItem(name.c_str(), "RPC");
    const std::vector<std::string> wanted = splitList(numbers, " "), there = splitList(found ? found : "", " ");
    // Both lists must be equally long. The room is mostly relative: about 0.002 for an offset of
    // 2000.
    return std::ranges::equal(wanted, there, [](const std::string& a, const std::string& b) {
        return std::abs(CPLAtof(a.c_str()) - CPLAtof(b.c_str())) <= 1e-9 + 1e-6 * std::abs(CPLAtof(a.c_str()));
    });
}

}  // namespace

FilePlace FilePlace::of(const RasterSource& source) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    return {info->reference, info->transform, info->groundPoints, source.metadata("RPC")};
}

FilePlace FilePlace::ofPart(const CellWindow& part) const {
    FilePlace place = *this;
    const auto column = static_cast<double>(part.column), row = static_cast<double>(part.row);
    // Moves the origin to the part's first cell; cell sizes and rotation stay. With an origin of
    // 500000 and cells of 30, a part that begins at column 10 starts at 500300.
    for (const size_t at : {0, 3})
        if (auto& t = place.transform) (*t)[at] += column * (*t)[at + 1] + row * (*t)[at + 2];
    for (GroundPoint& point : place.groundPoints) {
        point.column -= column;
        point.row -= row;
    }
    // The offsets count cells from the raster's first one, so they shrink by what is cut off: a
    // LINE_OFF of 1000.5 becomes 800.5 when the part begins at row 200. The other coefficients
    // hold for any part. Without a cut the text stays as it was.
    for (const auto& [name, first] : {std::pair("SAMP_OFF", column), {"LINE_OFF", row}})
        if (const auto offset = place.coefficients.find(name); offset != place.coefficients.end() && first > 0)
            offset->second = numberText(CPLAtof(offset->second.c_str()) - first);
    return place;
}

FilePlace FilePlace::inFormat(const RasterFormat& format, double columns, double rows) const {
    FilePlace place = *this;
    if (!transform) {
        // Without a geotransform, ASCII grids and netCDF files count as running from south to north, and are flipped.
        if (format.driver == "AAIGrid") place.transform = {0, 1, 0, rows, 0, -1};
        if (format.driver == "AAIGrid" || format.driver == "netCDF") {
            place.reference = {};
            place.groundPoints.clear();
        }
        // SAGA and GeoPackage rasters always need a geotransform. Without a georeference it counts pixels.
        if ((format.driver == "SAGA" || format.driver == "GPKG") && groundPoints.empty() && coefficients.empty()) {
            // The half cell puts the centre of the first cell at 0, 0. The centre of the cell in
            // column 3 and row 2 is then at 3, -2.
            place.transform = {-0.5, 1, 0, 0.5, 0, -1};
            place.reference = {};
        }
        return place;
    }
    // These names refer to the numbers of the copy, so changing them changes the result.
    auto& [x, right, across, y, up, down] = *place.transform;
    const bool isTurned = across != 0 || up != 0, isSouthUp = !isTurned && right > 0 && down > 0;
    if (!isTurned && right > 0 && down < 0) return place;
    // A pure rotation of square cells has right = -down and across = up, such as 24, 18, 18, -24.
    // A raster with right = -30 and down = 30 passes too, as it is turned by 180 degrees. Both
    // signs negative means a mirrored one, which becomes ground points.
    if (format.driver == "ENVI" && !isSouthUp &&
        !(std::abs(right + down) + std::abs(across - up) < 1e-9 * (std::abs(right) + std::abs(across)))) {
        // An ENVI header can hold rotations, but no mirroring or shear. Such rasters get their corners as ground
        // control points.
        for (const auto& [column, row] : {std::pair(0.0, 0.0), {columns, 0.0}, {columns, rows}, {0.0, rows}})
            place.groundPoints.push_back(
                {column, row, x + column * right + row * across, y + column * up + row * down});
        // Only after the points are computed, because the names above refer to the numbers inside
        // it.
        place.transform.reset();
    } else if (!isTurned &&
               (format.driver == "HFA" || format.driver == "EHdr" || (format.driver == "ENVI" && !isSouthUp))) {
        // GDAL writes rasters without rotation as north-up in IMAGINE, BIL and ENVI files, even if they are mirrored. A
        // negligible rotation makes it write the real geotransform.
        across = up = 1e-9 * std::abs(right);
    }
    return place;
}

FilePlace FilePlace::inHeader(const RasterFormat& format) const {
    FilePlace place = *this;
    // Few formats can name datums with another ellipsoid than WGS 84 or GRS 80. Without the datum, maps would be
    // displaced by about 100 m.
    const bool hasLocalDatum = reference.isKnown() && reference.semiMajorAxis() != 6378137,
               isTaken = !hasLocalDatum &&
                         (reference.isGeographic()
                              ? reference.degreesPerUnit() == 1
                              : reference.unitFactor() == 1 && gdalReferenceOf(reference).GetUTMZone() != 0);
    // The NITF header gets a place only in degrees or in UTM metres, on one of those two
    // ellipsoids. Otherwise geotransform and reference are left out together, so that the header
    // doesn't hold half a place.
    if (format.driver == "NITF" && transform && !isTaken) {
        place.transform.reset();
        place.reference = {};
    }
    // If a reference has a third axis, GDAL forgets all of it in IMAGINE files, and can't write netCDF files with a
    // projected one.
    if ((format.driver == "HFA" || (format.driver == "netCDF" && reference.isProjected())) &&
        reference.verticalCode() == SpatialReference::ellipsoidalHeights)
        place.reference = reference.withVertical(0);
    if (!hasLocalDatum || reference.geographic().code() == 4267) return place;  // NAD 27: all other formats know it
    if (format.driver == "PCIDSK") place.reference = {};
    // Starts from place.reference, which may have lost its third axis above. The original would
    // bring that axis back.
    if (format.driver == "HFA") place.reference = withDatumShift(place.reference, transform);
    return place;
}

void FilePlace::writeTo(GDALDataset& dataset) const {
    const OGRSpatialReference map = gdalReferenceOf(reference);
    // Points to `map`, which must live until the last use below. Null stands for an unknown
    // reference.
    const OGRSpatialReference* const knownReference = reference.isKnown() ? &map : nullptr;
    // Also runs with an empty list, which removes points that the dataset had before.
    if (dataset.GetGCPCount() > 0 || !groundPoints.empty()) {
        std::vector<GDAL_GCP> points;
        for (const GroundPoint& p : groundPoints)
            points.push_back({const_cast<char*>(""), const_cast<char*>(""), p.column, p.row, p.x, p.y, p.z});
        dataset.SetGCPs(static_cast<int>(points.size()), points.data(), knownReference);
    }
    if (transform) dataset.SetGeoTransform(const_cast<double*>(transform->data()));
    // With ground points, the reference has already been passed along with them.
    if (knownReference && groundPoints.empty()) dataset.SetSpatialRef(knownReference);
    // An empty set still has to be written if the dataset holds old coefficients, or these would
    // remain beside the new place.
    if (coefficients.empty() && !dataset.GetMetadata("RPC")) return;
    CPLStringList list;
    for (const auto& [name, value] : coefficients) list.SetNameValue(name.c_str(), value.c_str());
    dataset.SetMetadata(list.List(), "RPC");
}

void FilePlace::writeInto(RasterSource& file) const {
    if (transform) return file.setTransform(*transform);
    // `make` reports success whatever the drivers answered. Whether the change worked is decided
    // by isThere, which looks at the dataset: no geotransform, as many ground points as wanted,
    // and each coefficient within the tolerance.
    changeFile(file.path(), {.make = [&](GDALDataset& dataset) { return writeTo(dataset), CE_None; },
                             .isThere =
                                 [&](GDALDataset& dataset) {
                                     const RasterInfo now = describeRaster(file.path(), dataset);
                                     return !now.transform && now.groundPoints.size() == groundPoints.size() &&
                                            std::ranges::all_of(coefficients, [&](const auto& told) {
                                                return hasCoefficient(dataset, told.first, told.second);
                                            });
                                 }});
    // The change went past this source, so it has to read its description again.
    file.refresh();
}

RasterInfo describedAnew(const std::string& path) {
    const GdalErrors errors(path);
    return describeRaster(path, *openRasterFile(path));
}

}  // namespace vexa
