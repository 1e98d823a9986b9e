// Morphological closing and opening of zones. When several zones meet, the highest value expands, and the lowest one
// survives shrinking. Each step invalidates a ring of two cells at the edge of the box, so the box needs a margin of
// two cells for each step.
#pragma once

#include "distance_engine/frame/grid.h"

#include <cstdint>
#include <vector>

namespace vexa {

using fmm::Box;

struct Zones {
    Box box, raster;
    std::vector<double> values;
    std::vector<uint8_t> hasData;

    // Calls work(index) for the neighbours inside of the raster and the box, until it returns false.
    template<class Work> bool allNeighbours(int32_t column, int32_t row, Work&& work) const {
        for (size_t k = 0; k < 8; ++k) {
            const int32_t c = column + fmm::columnStep[k], r = row + fmm::rowStep[k];
            if (raster.contains(c, r) && box.contains(c, r) && !work(static_cast<size_t>(box.at(c, r)))) return false;
        }
        return true;
    }
    template<class Work> void forEach(const Box& part, Work&& work) const {
        for (int32_t row = part.row; row < part.endRow(); ++row)
            for (int32_t column = part.column; column < part.endColumn(); ++column)
                work(column, row, static_cast<size_t>(box.at(column, row)));
    }

    void growAndShrinkBack() {
        std::vector<double> grown = values;
        std::vector<uint8_t> isReached = hasData;
        const Box inside = fmm::intersection(box, raster);
        forEach(inside, [&](int32_t column, int32_t row, size_t i) {
            allNeighbours(column, row, [&](size_t n) {
                if (hasData[n] && (!isReached[i] || values[n] > grown[i])) {
                    grown[i] = values[n];
                    isReached[i] = 1;
                }
                return true;
            });
        });
        forEach(fmm::intersection(box.grown(-1), raster), [&](int32_t column, int32_t row, size_t i) {
            if (!isReached[i]) return;
            const double own = values[i];
            const bool gives = hasData[i] ? allNeighbours(column, row, [&](size_t n) { return grown[n] != own; })
                                          : allNeighbours(column, row, [&](size_t n) { return isReached[n] != 0; });
            if (gives) {
                values[i] = grown[i];
                hasData[i] = 1;
            }
        });
    }
    void shrinkAndGrowBack() {
        std::vector<double> shrunk = values;
        std::vector<uint8_t> left = hasData;
        const Box inside = fmm::intersection(box, raster);
        forEach(inside, [&](int32_t column, int32_t row, size_t i) {
            allNeighbours(column, row, [&](size_t n) {
                if (!hasData[n]) left[i] = 0;
                else if (hasData[i] && values[n] < shrunk[i]) shrunk[i] = values[n];
                return true;
            });
        });
        forEach(fmm::intersection(box.grown(-1), raster), [&](int32_t column, int32_t row, size_t i) {
            if (!left[i]) {
                if (allNeighbours(column, row, [&](size_t n) { return !left[n]; })) hasData[i] = 0;
            } else if (allNeighbours(column, row, [&](size_t n) { return left[n] && shrunk[n] == shrunk[i]; })) {
                values[i] = shrunk[i];
            }
        });
    }
};

}  // namespace vexa
