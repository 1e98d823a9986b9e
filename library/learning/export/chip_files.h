// The files of an export: where they lie, what they are called, and what lies there already.
//
//     const ChipFiles files(folder, formatNamed("TIFF"), reference);
//     line += files.write("images/" + number, chip, planes, writer);   // "images/000000000003.tif"
#pragma once

#include "learning/export/chip_options.h"
#include "learning/tile_frame.h"
#include "platform/raster_store/small_raster.h"

namespace vexa {

class ChipFiles {
public:
    ChipFiles(std::string folder, RasterFormat format, const SpatialReference& reference);

    // Raises E_INVALIDARG where files of the format hold no such images.
    void checkHolds(int32_t bands, rstPixelType type) const;
    void makeFolder(const std::string& name);
    // An earlier chip of the same number had files that the new one may lack.
    void forget(const std::string& number) const;

    // Each takes a path without its ending, and tells how it is called.
    std::string write(const std::string& path, const TileFrame& chip, std::span<const Plane> planes,
                      const SmallRasterWriter& writer) const;  // of chips of one image
    std::string writeLabels(const std::string& path, const TileFrame& chip, std::span<const Plane> planes,
                            std::optional<double> noData) const;  // pixels are names of things
    std::string writeText(const std::string& path, std::string_view text) const;

private:
    std::string write(const std::string& path, const RasterFormat& format, const SmallRaster& raster,
                      const SmallRasterWriter& writer) const;

    const std::string folder_;
    const RasterFormat format_, labelFormat_, severalBands_;
    const SmallRasterWriter labels_;
    std::vector<std::string> folders_;
};

// The number after the highest one in a folder. Raises E_INVALIDARG where the chips there are of another kind than those
// that are wanted: who trains with them pairs files by their names, and takes images of one size.
int64_t nextNumberIn(const std::string& folder, const ChipOptions& options);

}  // namespace vexa
