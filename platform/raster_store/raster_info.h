// What a raster says of itself, as plain values that stay true whatever becomes of its file.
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
    double count = 0;              // of the pixels that they are made of; 0: nobody told
    bool isApproximate = false;    // not all valid pixels were looked at
    int32_t skipX = 1, skipY = 1;  // but one of so many columns and rows, if somebody told
    std::optional<double> median;
    std::string excluded;             // values whose pixels weren't looked at: "0 255"
    std::vector<double> covariances;  // with each band of the file, if somebody told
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
using Colors = std::vector<ColorEntry>;  // the colour of the values 0, 1, 2, ...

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
    std::optional<StoredStatistics> statistics;         // as stored; nothing is computed
    int32_t colorRole = 0;                              // GDAL's number: 3 red, 4 green, 5 blue, 6 opacity
    bool isAlpha = false;                               // tells how opaque the pixels of the other bands are
    bool hasColors = false, hasTable = false, hasHistogram = false;
    std::string unit;
};

struct GroundPoint {
    double column = 0, row = 0;  // from the upper left corner
    double x = 0, y = 0, z = 0;
};

struct RasterInfo {
    std::string path;
    std::string format;       // its name among the formats
    std::string driver;       // of GDAL
    std::string compression;  // empty: none
    int32_t columns = 0, rows = 0;
    std::vector<BandInfo> bands;

    SpatialReference reference;
    // The map's x is t[0] + column t[1] + row t[2], its y t[3] + column t[4] + row t[5].
    std::optional<std::array<double, 6>> transform;
    std::vector<GroundPoint> groundPoints;

    // Whether the format has few digits for the place: the exact one then stands beside the file.
    bool isPlacedRoughly() const { return driver == "NITF" || driver == "HDF4Image"; }

    rstPixelType type() const { return typeOfAll(bands); }
    bool isUpright() const {
        return transform && (*transform)[2] == 0 && (*transform)[4] == 0 && (*transform)[1] > 0 && (*transform)[5] < 0;
    }
    // In the map when the raster lies upright there; else in pixels, whose centres have whole coordinates, rows running
    // down from 0.
    GridGeometry grid() const;
    // What the grid's coordinates are: pixels belong to no reference.
    SpatialReference gridReference() const {
        const bool elsewhere = transform ? !isUpright() : !groundPoints.empty();
        return elsewhere ? SpatialReference() : reference;
    }
    // It has a place in the map, but its cells are not those of a grid there. This is where those of a grid in its own
    // coordinates lie.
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
