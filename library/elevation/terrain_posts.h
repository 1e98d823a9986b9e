// The posts of a terrain: heights above the WGS 84 ellipsoid at the centres of a grid's cells, and where they stand in
// space. Between four posts the ground is two triangles that meet along the line from the upper left post to the lower
// right one. Where a post has no height, the triangles that touch it are missing.
//
// In space the posts have a frame of their own: metres east, north and up of the place below the middle of the grid.
// Boxes around patches of ground are thin there, and single precision goes far.
#pragma once

#include "elevation/large_pages.h"

#include "platform/geometry/geodesy.h"
#include "platform/geometry/vector3.h"
#include "platform/raster_core/grid_geometry.h"

#include <algorithm>
#include <array>
#include <vector>

namespace vexa {

// What the posts of a row have in common, and what those of a column have. Numbers are doubles or vectors of floats.
template<class Number> struct PostRow {
    Number radius, cosine;                // from the earth's axis on the ellipsoid, and what each metre of height adds
    Number north, northward, up, upward;  // at the middle column, with what each metre of height adds
};
template<class Number> struct PostColumn {
    Number sine, north, up;  // east, north and up for each metre from the earth's axis
};
template<class Number>
[[gnu::always_inline]] inline std::array<Number, 3> placeOfPost(const PostRow<Number>& row,
                                                                const PostColumn<Number>& column,
                                                                const Number& height) {
    const Number radius = row.radius + height * row.cosine;
    return {radius * column.sine, row.north + height * row.northward + radius * column.north,
            row.up + height * row.upward + radius * column.up};
}

// Four rows and four columns of cells: what rays are cast at together.
inline constexpr int32_t patchCells = 4;

class TerrainPosts {
public:
    // The grid counts in degrees, or in metres of the web's Mercator map.
    TerrainPosts(const GridGeometry& grid, bool mercator);

    // Filled by whoever makes the terrain; not-a-number where there is no ground, as everywhere beyond the grid.
    float* heights(int32_t row) { return heights_.data() + static_cast<size_t>(row) * stride_; }
    const float* heights(int32_t row) const { return heights_.data() + static_cast<size_t>(row) * stride_; }

    // The ground at a place in degrees: infinite where there is none, not-a-number where the place is none.
    double heightAt(Coord place) const;

    const GridGeometry& grid() const { return grid_; }
    size_t stride() const { return stride_; }
    int32_t patchColumns() const { return std::max(1, (grid_.columns + patchCells - 2) / patchCells); }
    int32_t patchRows() const { return std::max(1, (grid_.rows + patchCells - 2) / patchCells); }
    const PostRow<double>& row(int32_t row) const { return rows_[static_cast<size_t>(row)]; }
    const PostColumn<double>& column(int32_t column) const { return columns_[static_cast<size_t>(column)]; }

    // From the earth's centre into the frame of the posts; directions are only turned.
    Vector3 turned(const Vector3& direction) const;
    Vector3 toLocal(const Geocentric& point) const {
        return turned({point[0] - origin_[0], point[1] - origin_[1], point[2] - origin_[2]});
    }

private:
    GridGeometry grid_;
    bool mercator_;
    double degreesPerUnit_;  // of x
    Coord first_;            // the post in the upper left corner
    size_t stride_;
    std::vector<float, LargePages<float>> heights_;
    std::vector<PostRow<double>> rows_;
    std::vector<PostColumn<double>> columns_;
    Geocentric origin_;
    std::array<Vector3, 3> axes_;
};

}  // namespace vexa
