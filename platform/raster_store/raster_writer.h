// Writes new rasters block by block. A raster appears under its name when it is finished. An existing raster with the
// name stays until then, so new pixels may be computed from it.
#pragma once

#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"

#include <functional>
#include <span>

namespace vexa {

// The properties of a raster to be written. RasterInfo describes an existing one.
struct NewRaster {
    int32_t columns = 0, rows = 0, bands = 1;
    rstPixelType type = PT_U8;  // if the format doesn't have it, the next larger type is used
    std::optional<std::array<double, 6>> transform;
    SpatialReference reference;
    std::vector<GroundPoint> groundPoints;            // see FilePlace
    std::map<std::string, std::string> coefficients;  // rational polynomial coefficients, see FilePlace
    std::optional<double> noData;
    bool noDataMayGo = false;  // `noData` isn't essential: if a valid pixel has the value, a mask is written instead
    bool hasHoles = true;      // there may be invalid pixels; without a NoData value, the file gets a mask for them
    std::vector<std::optional<double>> noDataOfBands;  // replaces `noData` if bands have different values
    bool hasAlpha = false;                             // the last band is opacity
    std::vector<int32_t> colorRoles;                   // see BandInfo::colorRole; empty: no roles
    Colors colors;
    std::vector<std::string> classNames;    // of the first band's values 0, 1, 2, ...
    std::vector<Description> descriptions;  // of the raster, then of each band
    std::vector<std::string> options;       // GDAL's creation options: "COMPRESS=DEFLATE"
};
std::array<double, 6> transformOf(const GridGeometry& grid);

class RasterWriter {
public:
    // `replace`: the finished raster replaces an existing one; otherwise an existing one is an error.
    RasterWriter(const std::string& path, const RasterFormat& format, const NewRaster& shape, bool replace = false);
    ~RasterWriter();  // deletes an unfinished raster
    RasterWriter(const RasterWriter&) = delete;

    rstPixelType type() const;  // as stored
    // Writes a plane for each band, with the upper left cell at (column, row). `inHoles`: the value that all invalid
    // pixels have already. Without it the planes are copied, and invalid pixels get the file's NoData value.
    void write(int32_t column, int32_t row, std::span<const Plane> planes, std::optional<double> inHoles = {});
    // `complete` adds data to the raster before it becomes visible, such as statistics.
    std::shared_ptr<RasterSource> finish(const std::function<void(RasterSource& made)>& complete = {});

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace vexa
