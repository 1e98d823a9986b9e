// The point clouds of which a tile is made, read by cells. Their own extents tell which of them reach into a window.
#pragma once

#include "dense/cells.h"
#include "dense/task.h"
#include "registration/surfaces/las_file.h"

namespace vexa {

class TileClouds {
public:
    explicit TileClouds(const Task& task);

    size_t count() const { return files_.size(); }
    const LasFile& operator[](size_t cloud) const { return files_[cloud]; }
    const SpatialReference& reference() const { return reference_; }

    // Calls `take` with each point in the window, the number of its cell in there, and that of its cloud.
    void read(const SurfaceCells& cells, const CellWindow& window, auto&& take) const {
        const Box2 area = cells.areaOf(window);
        for (size_t cloud = 0; cloud < files_.size(); ++cloud) {
            if (!files_[cloud].extent().touches(area)) continue;
            files_[cloud].readPoints([&](const LasPoint& point) {
                const int64_t column = cells.columnAt(point.place.x) - window.column,
                              row = cells.rowAt(point.place.y) - window.row;
                if (column >= 0 && row >= 0 && column < window.columns && row < window.rows)
                    take(point, static_cast<size_t>(row * window.columns + column), cloud);
            });
        }
    }

private:
    std::vector<LasFile> files_;  // those that have points
    SpatialReference reference_;
};

inline CellWindow grownBy(const CellWindow& window, int64_t cells) {
    return {window.column - cells, window.row - cells, window.columns + 2 * cells, window.rows + 2 * cells};
}

}  // namespace vexa
