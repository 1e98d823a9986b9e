// Whatever gives pixels: a file, somebody else's band, a raster in memory, a transform, a filter, a chain of functions, a
// mosaic. Who reads one doesn't ask which:
//
//     source->read(1, {0, 0, 1000, 1000}, planes);   // 1000 x 1000 cells of bands 1, 2, ..., at the size of the planes
//
// Any number of threads may read one source at the same time. A part that serves only one (a host's object, say) has a
// lock of its own, so that the others go on with their share of the work while one is there; nobody has to ask or count.
// Therefore a source is read-only once it is made: what may change afterwards (a file) keeps itself whole.
//
// A new kind of source says what it is (`shape`), whose pixels it hands on (`originOf`), and fills planes of its bands' own
// types for cells that all lie inside of it (`readInside`). One that can only give whole cells stands on CellSource
// (cell_source.h).
#pragma once

#include "platform/com/module.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"
#include "platform/raster_core/sample_plane.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

// A part of a raster in cells from its upper left corner. It may begin and end within cells and reach
// beyond the raster.
struct CellArea {
    double column = 0, row = 0, columns = 0, rows = 0;
};

struct SourceBand {
    rstPixelType type = PT_U8;
    std::optional<double> noData;  // marks pixels without data; planes that are read know them by their mask
    bool operator==(const SourceBand& other) const;  // not-a-number marks the same pixels as itself
};

// What there is to know of a raster that somebody reads. Files say more of themselves (RasterInfo).
struct SourceShape {
    GridGeometry grid;           // of its cells, in the coordinates of
    SpatialReference reference;  // unknown: nothing leads from there into any map
    std::vector<SourceBand> bands;
    std::vector<double> levels;                   // how many cells a side one of each pyramid level takes in: 2, 4, 8
    int32_t blockWidth = 512, blockHeight = 512;  // in which its pixels are kept, if they are

    rstPixelType type() const { return typeOfAll(bands); }
};

class PixelSource;

// How much of what a band tells of its pixels is still true of those that are made of them.
enum class Kept {
    values,  // all of it: names, units, scale, classes and colours
    scale,   // they are mixed or moved: nothing lies between two classes
    role,    // other numbers, in a band that is as red as before
};
struct Origin {
    std::shared_ptr<const PixelSource> source;  // none: the pixels begin here
    int32_t band = 1;
    Kept kept = Kept::values;
};

class PixelSource {
public:
    virtual ~PixelSource() { --live_; }
    PixelSource(const PixelSource&) = delete;
    PixelSource& operator=(const PixelSource&) = delete;

    virtual std::shared_ptr<const SourceShape> shape() const = 0;  // of now; later changes make a new one

    // Fills a plane for each of the bands from `first` on; bands count from 1. The planes share one size, which is any, and
    // each has any pixel type. A cell is valid when the pixel that its centre lies on is; cells beyond the raster are 0 and
    // invalid. Where the cells of a plane are coarser than the raster's, pyramids and the like serve them.
    void read(int32_t first, const CellArea& area, std::span<const Plane> planes,
              Resampling resampling = Resampling::nearest) const;
    void read(int32_t band, const CellArea& area, const Plane& target,
              Resampling resampling = Resampling::nearest) const {
        read(band, area, {&target, 1}, resampling);
    }

    // It wants to be read by one thread, tile after tile, as a host's filter may add up what it sees. What is made of such
    // a source is one, too.
    virtual bool isSerial() const { return false; }
    // Its pixels are computed or unpacked, which several threads do faster.
    virtual bool isCostly() const { return false; }

    // Another number after each change of the pixels: who keeps what he found in them can tell by it whether they are
    // still the same. What is made of several sources has the greatest of theirs.
    virtual uint64_t revision() const { return 0; }

    // Whose pixels a band hands on. What files tell of them is found that way (platform/raster_store/descriptions.h), so each
    // source has to say it: heights that lose their scale are 10 times too large.
    virtual Origin originOf(int32_t band) const = 0;

protected:
    PixelSource() { ++live_; }

    virtual void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                            Resampling resampling) const = 0;

private:
    // The library that made it stays as long. Remembered: the destructor may be another library's copy.
    std::atomic<int32_t>& live_ = thisModule.live;
};

uint64_t newRevision();  // none that any source had before

}  // namespace vexa
