// Where a file says that its raster lies, in the words that all programs know. What they don't hold stands in our own
// companion (georeference_files.h); `library/xform/file_place.h` tells what belongs where.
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

// What GDAL hands out for rasters without a place. Scripts write it into files, where it tells none, either.
constexpr std::array<double, 6> untoldPlace{0, 1, 0, 0, 0, 1};

// Whether so many cells lie in the same places, to a hundredth of one.
bool areSamePlace(const std::array<double, 6>& a, const std::array<double, 6>& b, double columns, double rows);
// Whether the header of a format that has few digits for its place can mean this one. Else another program has moved the raster
// since the exact one was written beside it.
bool canMean(GDALDataset& header, const std::array<double, 6>& exact);
// Where such a header can't be written, the exact place counts as long as it says what it said at that time.
void tellHeaderOfThen(const std::string& path, const std::optional<std::array<double, 6>>& header);
bool isHeaderOfThen(const std::string& path, GDALDataset& header);

struct FilePlace {
    SpatialReference reference;
    std::optional<std::array<double, 6>> transform;   // as in RasterInfo
    std::vector<GroundPoint> groundPoints;            // where six numbers don't hold it
    std::map<std::string, std::string> coefficients;  // of rational polynomials, which know heights: "LINE_OFF", ...

    static FilePlace of(const RasterSource& source);
    FilePlace ofPart(const CellWindow& part) const;  // of the cells that it is the place of
    // The same place in words that this format can hold, where there are some.
    FilePlace in(const RasterFormat& format, double columns, double rows) const;  // of so many cells
    // What its driver takes of that; the rest comes into the companion of the finished file.
    FilePlace inHeader(const RasterFormat& format) const;
    // All that was said before goes. Formats answer nothing of use: what came of it is seen in the file.
    void tell(GDALDataset& dataset) const;
    void tellIn(RasterSource& file) const;  // but for the reference; raises E_NOTIMPL when its format can't keep it
};

// What the file says now. Those who have it open go on to see what it said before, until they look at it again.
RasterInfo describedAnew(const std::string& path);

}  // namespace vexa
