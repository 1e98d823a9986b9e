// The base of pixel sources that can only read whole cells at full resolution. Cells of other sizes are resampled from
// these here, in the same way as those of files.
#pragma once

#include "platform/raster_core/pixel_source.h"

#include <functional>

namespace vexa {

// Whether cells are computed from several pixels. Otherwise they show one of them, as codes of classes need it.
constexpr bool isInterpolating(Resampling resampling) {
    return resampling == Resampling::bilinear || resampling == Resampling::cubic;
}

using ReadCells = std::function<void(const CellWindow& window, std::span<const Plane> planes)>;
// Fills planes of equal size with an area of a raster. The raster has the given numbers of columns and rows, and `read`
// gives its cells at full resolution. `cell` is the size of a cell in the units of `area`. At most `rowsAtOnce` rows are
// read at a time, and a few around them.
void sampleCells(int64_t columns, int64_t rows, const CellArea& area, std::span<const Plane> planes,
                 Resampling resampling, const ReadCells& read, Coord cell = {1, 1}, int32_t rowsAtOnce = 2048);
// Resamples from a reduced resolution, in which a cell is as large as `unit` by `unit` cells of the raster. `read`
// gives an area of the raster at the size of the planes.
void sampleCoarser(double unit, const GridGeometry& grid, const CellArea& area, std::span<const Plane> planes,
                   Resampling resampling,
                   const std::function<void(const CellArea& area, std::span<const Plane> planes)>& read);

class CellSource : public PixelSource {
public:
    bool keepsFractions() const override { return true; }

protected:
    // Reads cells of the bands from `firstBand` on. The window lies inside the source; the planes have the window's size
    // and the bands' types.
    virtual void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const = 0;

    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
};

}  // namespace vexa
