// The properties of a depression, and the tables into which they are written.
#pragma once

#include "distance_engine/frame/grid.h"
#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source.h"

#include <limits>
#include <string>
#include <vector>

namespace vexa {

// Heights and lengths are in metres.
struct Depression {
    static constexpr double unknownDistance = std::numeric_limits<double>::max();

    int64_t count = 0;  // number of cells
    double sum = 0, minHeight = 0, maxHeight = 0;
    double rim = unknownDistance;  // height of the lowest cell around it
    fmm::Box box;
    fmm::Position lowestCell;              // the first of its lowest cells, row by row
    bool counts = true;                    // false if it was filtered out
    double cellWidth = 1, cellHeight = 1;  // of its cells on the ground

    double toRoad = unknownDistance;
    fmm::Position connection;  // the nearest cell lower than its bottom
    double connectionHeight = 0, toConnection = unknownDistance;
    double betweenPoints = unknownDistance;  // from the lowest cell to `connection`
    double toEdge = unknownDistance;         // from the lowest cell to the edge of the depression
    double toOther = unknownDistance;
    int32_t nearestOther = -1;

    void add(const Depression& part);
    double cellArea() const { return cellWidth * cellHeight; }
    double area() const { return static_cast<double>(count) * cellArea(); }
};

// The place for a new table: a GeoPackage "found.gpkg", or a named table in it, "found.gpkg/pits".
struct TablePlace {
    // `givenPlace` is a path, or an object that describes the table.
    TablePlace(const Variant& givenPlace, const char* usual);

    std::string path, table;  // an empty path means that the table isn't wanted
    const char* argument;
};

struct DepressionTables {
    TablePlace depressions, connectionPoints;

    void check() const;   // throws if the tables can't be created, for example because they exist
    void tryOut() const;  // throws if the files can't be written
    // Writes both tables, or none if it fails.
    void write(const std::vector<Depression>& found, const SourceShape& shape, bool roads) const;

private:
    void writeAll(const std::vector<Depression>& depressionList, const SourceShape& shape, bool roads) const;
};

}  // namespace vexa
