// The files of an export of training data: folders, names, and what an earlier export left there.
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

    // Raises E_INVALIDARG if the format can't store such images.
    void checkHolds(int32_t bands, rstPixelType type) const;
    void makeFolder(const std::string& name);
    // Deletes the files of an earlier chip with this number, as the new one may not have all of them.
    void forget(const std::string& number) const;

    // Each function takes a path without extension, and returns it with the extension that was used.
    std::string write(const std::string& path, const TileFrame& chip, std::span<const Plane> planes,
                      const SmallRasterWriter& writer) const;  // for chips cut from one image
    std::string writeLabels(const std::string& path, const TileFrame& chip, std::span<const Plane> planes,
                            std::optional<double> noData) const;  // pixels are class values
    std::string writeText(const std::string& path, std::string_view text) const;

private:
    std::string write(const std::string& path, const RasterFormat& format, const SmallRaster& raster,
                      const SmallRasterWriter& writer) const;

    const std::string folder_;
    const RasterFormat format_, labelFormat_, severalBands_;
    const SmallRasterWriter labels_;
    std::vector<std::string> folders_;
};

// The next free chip number in the folder. Raises E_INVALIDARG if the chips there have another size or kind than those
// of this export, because a training set needs uniform images whose files are paired by name. Labels as images also
// need the same value for pixels without a class: 0 would be a class in some of them, and none in the others.
int64_t nextNumberIn(const std::string& folder, const Args& args, const ChipOptions& options);

}  // namespace vexa
