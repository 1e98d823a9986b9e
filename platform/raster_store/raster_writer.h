// New rasters, written block by block. Nothing of them is seen before they are finished, and an existing raster of the same
// name stays until then, also when what is written comes from it.
#pragma once

#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"

#include <functional>
#include <span>

namespace vexa {

// What a raster shall be that is to be written; what an existing one is: RasterInfo.
struct NewRaster {
    int32_t columns = 0, rows = 0, bands = 1;
    rstPixelType type = PT_U8;  // the format's next larger one is taken when it doesn't have this one
    std::optional<std::array<double, 6>> transform;
    SpatialReference reference;
    std::vector<GroundPoint> groundPoints;            // as in FilePlace
    std::map<std::string, std::string> coefficients;  // likewise
    std::optional<double> noData;
    bool noDataMayGo = false;  // it only came along: where a valid pixel has it, a mask tells of the holes instead
    bool hasHoles = true;      // there may be invalid pixels; without a NoData value the file gets a mask for them
    std::vector<std::optional<double>> noDataOfBands;  // in place of `noData`, where they have different ones
    bool hasAlpha = false;                             // the last band tells how opaque the pixels are
    std::vector<int32_t> colorRoles;                   // of the bands (BandInfo::colorRole); none: they have none
    Colors colors;
    std::vector<std::string> classNames;    // of the first band's values 0, 1, 2, ...
    std::vector<Description> descriptions;  // the raster's own, then each band's
    std::vector<std::string> options;       // of the format: "COMPRESS=DEFLATE"
};
std::array<double, 6> transformOf(const GridGeometry& grid);

class RasterWriter {
public:
    // `replace`: an existing raster of this name goes when this one is finished; otherwise its existence is an error.
    RasterWriter(const std::string& path, const RasterFormat& format, const NewRaster& shape, bool replace = false);
    ~RasterWriter();  // an unfinished raster leaves nothing
    RasterWriter(const RasterWriter&) = delete;

    rstPixelType type() const;  // as stored
    // A plane for each band, with the upper left cell at (column, row). Whoever has put a value into all invalid pixels says
    // so: they are copied otherwise, to put the file's own there.
    void write(int32_t column, int32_t row, std::span<const Plane> planes, std::optional<double> inHoles = {});
    // `complete` adds what belongs to the raster before anybody sees it, such as its statistics.
    std::shared_ptr<RasterSource> finish(const std::function<void(RasterSource& made)>& complete = {});

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace vexa
