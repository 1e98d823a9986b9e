// The description of a raster as plain values, which don't change with its file.
#pragma once

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/pixel_type.h"

#include <array>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace vexa {

struct StoredStatistics {
    double minimum = 0, maximum = 0, mean = 0, standardDeviation = 0;
    double count = 0;              // number of pixels that were counted; 0: unknown
    bool isApproximate = false;    // true if only a part of the valid pixels was counted
    int32_t skipX = 1, skipY = 1;  // one pixel was counted in so many columns and rows
    std::optional<double> median;
    std::string excludedValues;       // values that were left out: "0 255"
    std::vector<double> covariances;  // with each band of the file; may be empty
    bool operator==(const StoredStatistics&) const = default;
};

struct BandHistogram {
    double minimum = 0, maximum = 0;  // the outer edges of the first and the last bin
    std::vector<uint64_t> counts;
};

struct ColorEntry {
    uint8_t red = 0, green = 0, blue = 0, alpha = 255;
    bool operator==(const ColorEntry&) const = default;
};
using Colors = std::vector<ColorEntry>;  // indexed by pixel value

struct AttributeColumn {
    std::string name;
    std::variant<std::vector<int64_t>, std::vector<double>, std::vector<std::string>> cells;
};
using AttributeTable = std::vector<AttributeColumn>;

struct BandInfo {
    enum class Validity { all, byNoData, byMask };

    rstPixelType type = PT_U8;
    std::string name;  // "Band_1" when the file has none
    Validity validity = Validity::all;
    std::optional<double> noData;
    int32_t blockWidth = 0, blockHeight = 0;            // how the file stores it
    std::vector<std::pair<int32_t, int32_t>> pyramids;  // columns and rows of each level, the finest first
    std::optional<StoredStatistics> statistics;         // from the file; never computed
    int32_t colorRole = 0;                              // GDALColorInterp: 3 red, 4 green, 5 blue, 6 opacity
    bool isAlpha = false;                               // holds the opacity of the other bands' pixels
    bool hasColors = false, hasTable = false, hasHistogram = false;
    std::string unit;
    double scale = 1, offset = 0;  // value = stored number * scale + offset
};

struct GroundPoint {
    double column = 0, row = 0;  // from the upper left corner of the raster
    double x = 0, y = 0, z = 0;
};

struct RasterInfo {
    std::string path;
    std::string format;       // see formats.h
    std::string driver;       // GDAL's name
    std::string compression;  // empty: none
    // All rows of a TIFF file are compressed as one piece. To reach a row, all rows above it must be decompressed.
    bool isInOneStrip = false;
    int32_t columns = 0, rows = 0;
    std::vector<BandInfo> bands;

    SpatialReference reference;
    // GDAL's geotransform t: x = t[0] + column t[1] + row t[2], y = t[3] + column t[4] + row t[5].
    std::optional<std::array<double, 6>> transform;
    std::vector<GroundPoint> groundPoints;

    // True if the format stores few digits of the geotransform. The exact one is then in a companion file.
    bool isPlacedRoughly() const { return driver == "NITF" || driver == "HDF4Image"; }

    rstPixelType type() const { return typeOfAll(bands); }
    bool isUpright() const {
        return transform && (*transform)[2] == 0 && (*transform)[4] == 0 && (*transform)[1] > 0 && (*transform)[5] < 0;
    }
    // The grid in map coordinates if the raster is north-up. Otherwise it is in pixel coordinates: centres of pixels
    // have whole numbers, and y falls from 0 at the first row.
    GridGeometry grid() const;
    // The reference of grid(); pixel coordinates have none.
    SpatialReference gridReference() const {
        const bool elsewhere = transform ? !isUpright() : !groundPoints.empty();
        return elsewhere ? SpatialReference() : reference;
    }
    // True if the raster has a geotransform, but isn't north-up. transformOf then gives the geotransform of a grid in
    // pixel coordinates.
    bool isTilted() const { return transform && !isUpright(); }
    std::array<double, 6> transformOf(const GridGeometry& part) const;
};

inline GridGeometry RasterInfo::grid() const {
    if (!isUpright()) return {-0.5, 0.5, 1, 1, columns, rows};
    const auto& t = *transform;
    return {t[0], t[3], t[1], -t[5], columns, rows};
}

inline std::array<double, 6> RasterInfo::transformOf(const GridGeometry& part) const {
    const auto& t = *transform;
    const Coord corner = grid().cellsAt({part.left, part.top});
    return {t[0] + corner.x * t[1] + corner.y * t[2], part.cellWidth * t[1], part.cellHeight * t[2],
            t[3] + corner.x * t[4] + corner.y * t[5], part.cellWidth * t[4], part.cellHeight * t[5]};
}

}  // namespace vexa
