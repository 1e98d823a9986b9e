#pragma once
// Where cells lie around the one that the front has just taken, as points in space and as directions on the map.

#include "distance_engine/frame/cells.h"

#include <algorithm>
#include <cmath>

namespace vexa::fmm {

struct Vector {
    double x = 0, y = 0, z = 0;
    Vector operator-(const Vector& o) const { return {x - o.x, y - o.y, z - o.z}; }
    double dot(const Vector& o) const { return x * o.x + y * o.y + z * o.z; }
    double length() const { return std::sqrt(dot(*this)); }
};

// A direction on the map, as east and north components.
struct MapVector {
    double east = 0, north = 0;
};

// Degrees clockwise from north, as stored in the results: north is 360, because 0 marks a source.
inline float DirectionFromVector(const MapVector& v) {
    const double degrees = std::atan2(v.east, v.north) * degreesPerRadian;
    const float azimuth = static_cast<float>(degrees < 0 ? degrees + 360 : degrees);
    return azimuth > 0 ? azimuth : 360;
}

// Linear interpolation between a (t = 0) and b (t = 1), exact at both ends.
inline double interpolated(double a, double b, double t) { return ((-t) * a + a) + t * b; }
inline MapVector interpolated(const MapVector& a, const MapVector& b, double t) {
    return {interpolated(a.east, b.east, t), interpolated(a.north, b.north, t)};
}

// Offsets between cells. On the spheroid, the cells' width and height are used for directions only; lengths are chords
// between geocentric points.
class CellGeometry {
public:
    explicit CellGeometry(const Tiles& tiles)
        : tiles_(tiles),
          geodesic_(tiles.settings().geodesic),
          width_(tiles.settings().cellWidth),
          height_(tiles.settings().cellHeight),
          lengthScale_(geodesic_ ? 1 / tiles.settings().metresPerUnit : 1) {}

    bool geodesic() const { return geodesic_; }
    // The factor that converts distances between points to map units.
    double lengthScale() const { return lengthScale_; }
    double width() const { return width_; }
    double height() const { return height_; }

    // The position in space of a cell, which lies the given number of columns and rows from an origin that the caller
    // chooses.
    Vector point(CellPlace cell, int columns, int rows) const {
        if (geodesic_) {
            const GeocentricPoint& p = tiles_.surfacePoint[cell];
            return {p.x, p.y, p.z};
        }
        return {columns * width_, -rows * height_, tiles_.surface ? tiles_.surface[cell] : 0};
    }

    // The offset between two cells on the map. In a raster that covers all longitudes, there may be a gap between its
    // edges.
    MapVector offset(Position from, Position to) const {
        const DistanceSettings& settings = tiles_.settings();
        double gap = 0;
        if (geodesic_ && settings.wrapAround && settings.seamGap != 0)
            gap = (turnsAround(to.column) - turnsAround(from.column)) * settings.seamGap;
        return {(to.column - from.column) * width_ + gap, (from.row - to.row) * height_};
    }

private:
    // The number of full turns around the earth to the column; 0 within the raster.
    int turnsAround(int column) const {
        const int width = tiles_.settings().raster.width, from = column - tiles_.settings().raster.column;
        return from >= 0 ? from / width : -((width - 1 - from) / width);
    }

    const Tiles& tiles_;
    bool geodesic_;
    double width_, height_, lengthScale_;
};

}  // namespace vexa::fmm
