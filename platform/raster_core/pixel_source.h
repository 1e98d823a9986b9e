// The common interface of everything that provides pixels: files, bands of a host, rasters in memory, transforms,
// filters, chains of functions, mosaics. Callers read all of them in the same way:
//
//     source->read(1, {0, 0, 1000, 1000}, planes);   // 1000 x 1000 cells of bands 1, 2, ..., at the size of the planes
//
// Any number of threads may read a source at the same time. A part that only supports one thread, such as a host's
// object, has its own lock, so that other threads can go on with the rest. A source must not change after its
// construction, except for the content of files, which have to synchronise this themselves.
//
// A new kind of source implements `shape`, `originOf` (the source that its pixels come from) and `readInside`, which
// fills planes of the bands' own types with cells inside the source (see also `keepsFractions`). Sources that can only
// read whole cells are derived from CellSource (cell_source.h).
#pragma once

#include "platform/com/module.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"
#include "platform/raster_core/sample_plane.h"

#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

// A rectangle of a raster, measured in cells from its upper left corner. It may begin and end within cells and reach
// beyond the raster.
struct CellArea {
    double column = 0, row = 0, columns = 0, rows = 0;
};

struct SourceBand {
    rstPixelType type = PT_U8;
    std::optional<double> noData;                    // for files; planes that were read have a validity mask instead
    bool operator==(const SourceBand& other) const;  // two not-a-number values are equal
};

// The properties of a raster that reading needs. Files have more (RasterInfo).
struct SourceShape {
    GridGeometry grid;           // in the coordinates of `reference`
    SpatialReference reference;  // unknown when the raster can't be projected
    std::vector<SourceBand> bands;
    std::vector<double> levels;                   // reduction factors of the pyramid levels, such as 2, 4, 8
    int32_t blockWidth = 512, blockHeight = 512;  // size of the stored blocks
    // Coarser levels aren't stored: reading them takes as long as reading this one. 1 if none is stored.
    double coarsestStored = std::numeric_limits<double>::infinity();

    rstPixelType type() const { return typeOfAll(bands); }
};

class PixelSource;

// The properties of a band that also apply to pixels computed from it.
enum class Kept {
    values,  // all: names, units, scale, classes and colours
    scale,   // not classes: values were interpolated, and nothing lies between two classes
    role,    // only the meaning of the band, such as red; the values are on another scale
};
struct Origin {
    std::shared_ptr<const PixelSource> source;  // null when the pixels originate here
    int32_t band = 1;
    Kept keptProperties = Kept::values;
};

class PixelSource {
public:
    virtual ~PixelSource() { --liveCount_; }
    PixelSource(const PixelSource&) = delete;
    PixelSource& operator=(const PixelSource&) = delete;

    // The present shape; later changes create a new object.
    virtual std::shared_ptr<const SourceShape> shape() const = 0;

    // Reads the bands from `firstBand` on, one for each plane; band numbers start at 1. The planes have the same size,
    // which can be any, and any pixel types. A cell is valid when the pixel at its centre is. Cells outside the raster
    // are 0 and invalid. Reduced resolutions are read from pyramids if there are any.
    void read(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
              Resampling resampling = Resampling::nearest) const;
    void read(int32_t band, const CellArea& area, const Plane& target,
              Resampling resampling = Resampling::nearest) const {
        read(band, area, {&target, 1}, resampling);
    }

    // Whether a single thread must read the tiles one after the other, because a host's filter may accumulate what it
    // sees. Sources that are built on such a source must be serial, too.
    virtual bool isSerial() const { return false; }
    // Whether pixels are computed or decompressed, so that reading with several threads is faster.
    virtual bool isCostly() const { return false; }
    // Whether readInside also fills floating-point planes with pixels that it mixes from integers, and so keeps their
    // fractions. Other sources round them to the band's type.
    virtual bool keepsFractions() const { return false; }

    // Changes its value after each change of the pixels, so that callers can tell whether cached results are still
    // valid. Sources that combine others return the highest of their revisions.
    virtual uint64_t revision() const { return 0; }

    // The source and band that a band's pixels come from. Metadata of files is found through this chain
    // (platform/raster_store/descriptions.h). Without it heights would lose their scale, for example, and be 10 times
    // too large.
    virtual Origin originOf(int32_t band) const = 0;

protected:
    PixelSource() { ++liveCount_; }

    virtual void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                            Resampling resampling) const = 0;

private:
    // Keeps the library loaded that created the object. Stored as a reference, since the destructor may run in another
    // library's copy of this code.
    std::atomic<int32_t>& liveCount_ = thisModule.liveCount;
};

uint64_t newRevision();  // greater than all revisions before

}  // namespace vexa
