// The georeference in a raster's own file, in terms that all programs understand. What these can't express is in the
// system's companion (georeference_files.h). `library/xform/file_place.h` decides what goes where.
#pragma once

#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

class GDALDataset;

namespace vexa {

// GDAL returns this geotransform for rasters without georeference. Scripts copy it into files, where it means the same.
constexpr std::array<double, 6> untoldPlace{0, 1, 0, 0, 0, 1};

// Tells whether two geotransforms put a raster of this size in the same place, to a hundredth of a cell.
bool areSamePlace(const std::array<double, 6>& a, const std::array<double, 6>& b, double columns, double rows);
// Whether the geotransform in a header with few digits can be the rounded form of `exactTransform`, which a companion holds. If
// not, another program has moved the raster since.
bool isRoundedForm(GDALDataset& header, const std::array<double, 6>& exactTransform);
// Stores the geotransform that a header has now, for headers that can't be written. The exact geotransform in the
// companion is valid as long as the header hasn't changed.
void storeHeaderTransform(const std::string& path, const std::optional<std::array<double, 6>>& header);
bool isHeaderUnchanged(const std::string& path, GDALDataset& header);

struct FilePlace {
    SpatialReference reference;
    std::optional<std::array<double, 6>> transform;   // as in RasterInfo
    std::vector<GroundPoint> groundPoints;            // if a geotransform can't express the place
    std::map<std::string, std::string> coefficients;  // rational polynomial coefficients: "LINE_OFF", ...

    static FilePlace of(const RasterSource& source);
    FilePlace ofPart(const CellWindow& part) const;  // for a raster that is cut out of this one
    // Converts to terms that the format can hold, if there are any.
    FilePlace inFormat(const RasterFormat& format, double columns, double rows) const;  // size of the raster in cells
    // The part that the format's driver can write. The rest goes into the companion of the finished file.
    FilePlace inHeader(const RasterFormat& format) const;
    // Replaces the georeference of an open dataset. The drivers' return codes are unreliable, so check the file
    // afterwards.
    void writeTo(GDALDataset& dataset) const;
    // Changes everything but the reference; raises E_NOTIMPL when the format can't hold it.
    void writeInto(RasterSource& file) const;
};

// Reads the file again. Others who have it open see the old state until they refresh.
RasterInfo describedAnew(const std::string& path);

}  // namespace vexa
