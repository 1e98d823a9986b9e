// What is known of a depression, and the tables that tell it.
#pragma once

#include "distance_engine/frame/grid.h"
#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source.h"

#include <limits>
#include <string>
#include <vector>

namespace vexa {

// Heights and lengths are metres.
struct Depression {
    static constexpr double unknown = std::numeric_limits<double>::max();

    int64_t count = 0;  // of its cells
    double sum = 0, least = 0, greatest = 0;
    double rim = unknown;  // the lowest cell beside it
    fmm::Box box;
    fmm::Position lowest;  // the first of its lowest cells, row by row
    bool counts = true;    // passes all filters

    double toRoad = unknown;
    fmm::Position connection;  // the nearest cell below its bottom
    double connectionHeight = 0, toConnection = unknown;
    double betweenPoints = unknown;  // from the lowest cell to the connection
    double toEdge = unknown;         // from the lowest cell
    double toOther = unknown;
    int32_t other = -1;

    void add(const Depression& part);
};

// A table to be made: of a GeoPackage "found.gpkg", or by a name of its own, "found.gpkg/pits".
struct TablePlace {
    // What the caller gives: a path, or an object that describes the table.
    TablePlace(const Variant& given, const char* usual);

    std::string path, table;  // no path: it isn't wanted
    const char* argument;
};

struct DepressionTables {
    TablePlace depressions, connectionPoints;

    void check() const;   // raises what forbids them
    void tryOut() const;  // raises it when they can't be written where they shall be
    // All of them or none.
    void write(const std::vector<Depression>& found, const SourceShape& shape, double cellLength, bool roads) const;

private:
    void writeAll(const std::vector<Depression>& found, const SourceShape& shape, double cellLength, bool roads) const;
};

}  // namespace vexa
