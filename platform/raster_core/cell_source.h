// The base of sources that can only give their cells one for one. Cells of any other size are sampled from those here,
// by the rules that hold for files, too.
#pragma once

#include "platform/raster_core/pixel_source.h"

#include <functional>

namespace vexa {

using ReadCells = std::function<void(const CellWindow& window, std::span<const Plane> planes)>;
// Fills planes of one size with an area of a raster of so many columns and rows, whose cells `read` gives one for one. Each
// of them is as large as `cell` says, in the unit of the area.
void sampleCells(int64_t columns, int64_t rows, const CellArea& area, std::span<const Plane> planes,
                 Resampling resampling, const ReadCells& read, Coord cell = {1, 1});
// The same from coarser cells, each as large as `unit` cells of the raster a side: `read` gives what an area of it looks like.
void sampleCoarser(double unit, const GridGeometry& grid, const CellArea& area, std::span<const Plane> planes,
                   Resampling resampling,
                   const std::function<void(const CellArea& area, std::span<const Plane> planes)>& read);

class CellSource : public PixelSource {
protected:
    // Cells of the bands from `first` on, all inside of the source, into planes of their size and of the bands' own types.
    virtual void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const = 0;

    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
};

}  // namespace vexa
