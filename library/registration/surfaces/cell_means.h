// The mean of the points in each cell of a grid. A surface gains nothing from more points, and clouds are mostly read
// strip by strip, so that the points of a cell may lie anywhere in them. Sums that the memory has no room for go to
// temporary files.
#pragma once

#include <vexa/geometry.h>

#include "platform/core/scratch_memory.h"
#include "platform/geometry/shape.h"

#include <functional>
#include <vector>

namespace vexa {

class CellMeans {
public:
    enum Excess { goesToFiles, isRefused };  // once the memory holds the given number of cells
    CellMeans(const Box2& area, double cellWidth, double cellHeight, int64_t mostCells, Excess excess);
    static constexpr int64_t bytesACell = 96;  // in memory, at most

    void add(const WKSPointZ& point);  // inside the area
    // Hands on the means from left to right, and from bottom to top where x is equal. Then there are none left.
    void take(const std::function<void(const WKSPointZ& mean)>& use);

private:
    struct Sum {
        int64_t column, row;
        double x, y, z, count;
    };
    // The columns are divided into groups, each small enough to be sorted at once.
    struct Group {
        std::vector<Sum> sums;
        size_t maxSums = fewSums, mergedCount = 0;
    };
    struct Stored {
        ScratchMemory memory;
        std::vector<size_t> starts;  // of each group, and the end
    };
    static constexpr int64_t groupCount = 1024;
    static constexpr size_t fewSums = 4096;

    static void merge(std::vector<Sum>& sums);  // those of one cell become one
    void store();
    std::vector<WKSPointZ> meansOf(size_t group);

    const Box2 area_;
    const double cellWidth_, cellHeight_;
    const int64_t mostCells_;
    const Excess excess_;
    const int64_t columnsAGroup_;
    int64_t cells_ = 0;  // in memory
    std::vector<Group> groups_{groupCount};
    std::vector<Stored> storedSums_;
};

}  // namespace vexa
