// The posts of a terrain: ellipsoidal heights (WGS 84) at the centres of a grid's cells, and their positions in space.
// The ground between four posts consists of two triangles, divided by the line from the upper left post to the lower
// right one. A triangle is missing if one of its posts has no height.
//
// Positions are computed in a local frame: metres east, north and up from the ellipsoid below the centre of the grid.
// Bounding boxes around patches of ground are flat there, and single precision is sufficient.
#pragma once

#include "elevation/large_pages.h"

#include "platform/geometry/geodesy.h"
#include "platform/geometry/vector3.h"
#include "platform/raster_core/grid_geometry.h"

#include <algorithm>
#include <array>
#include <vector>

namespace vexa {

// The terms of a post's position that are common to a row or a column of posts. `Number` is double or a vector of
// floats.
template<class Number> struct PostRow {
    Number radius, cosine;                // distance from the earth's axis: on the ellipsoid, and per metre of height
    Number north, northward, up, upward;  // at the middle column, each with its change per metre of height
};
template<class Number> struct PostColumn {
    Number sine, north, up;  // east, north and up per metre of distance from the earth's axis
};
template<class Number>
[[gnu::always_inline]] inline std::array<Number, 3> placeOfPost(const PostRow<Number>& row,
                                                                const PostColumn<Number>& column, Number height) {
    const Number radius = row.radius + height * row.cosine;
    return {radius * column.sine, row.north + height * row.northward + radius * column.north,
            row.up + height * row.upward + radius * column.up};
}

// Rays are intersected with patches of 4 x 4 cells at once.
inline constexpr int32_t patchCells = 4;

class TerrainPosts {
public:
    // The grid is in degrees, or in metres of the Web Mercator projection.
    TerrainPosts(const GridGeometry& grid, bool mercator);

    // The heights of a row of posts, which the caller fills in. Posts without ground are not-a-number, as are all posts
    // beyond the grid.
    float* heights(int32_t row) { return heights_.data() + static_cast<size_t>(row) * stride_; }
    const float* heights(int32_t row) const { return heights_.data() + static_cast<size_t>(row) * stride_; }

    // The height at a place in degrees: infinite without ground, not-a-number for invalid coordinates.
    double heightAt(Coord place) const;

    const GridGeometry& grid() const { return grid_; }
    size_t stride() const { return stride_; }
    int32_t patchColumns() const { return std::max(1, (grid_.columns + patchCells - 2) / patchCells); }
    int32_t patchRows() const { return std::max(1, (grid_.rows + patchCells - 2) / patchCells); }
    const PostRow<double>& row(int32_t row) const { return rows_[static_cast<size_t>(row)]; }
    const PostColumn<double>& column(int32_t column) const { return columns_[static_cast<size_t>(column)]; }

    // Transforms from the geocentric system into the local frame; directions are only rotated.
    Vector3 inLocalFrame(const Vector3& direction) const;
    Vector3 toLocal(const Geocentric& point) const {
        return inLocalFrame({point[0] - origin_[0], point[1] - origin_[1], point[2] - origin_[2]});
    }

private:
    GridGeometry grid_;
    bool mercator_;
    double degreesPerUnit_;  // scale of x
    Coord firstCentre_;      // centre of the upper left cell
    size_t stride_;
    std::vector<float, LargePages<float>> heights_;
    std::vector<PostRow<double>> rows_;
    std::vector<PostColumn<double>> columns_;
    Geocentric origin_;
    std::array<Vector3, 3> axes_;
};

}  // namespace vexa
