#include "platform/raster_store/fixed_file.h"

#include "platform/core/file.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal_gaps/bitmap_file.h"
#include "platform/raster_store/gdal_gaps/tiff_file.h"

namespace vexa {

std::string whyFixed(const RasterInfo& info, GDALDataset& dataset) {
    if (!formatNamed(info.driver).canEdit) return "its format is written as a whole.";
    if (info.compression == "LZW" && hasOldLzw(dataset)) return "its way of packing isn't written any more.";
    const bool isPackedInRows = info.driver == "GTiff" && !info.compression.empty() && info.bands[0].blockHeight == 1;
    if (isPackedInRows && isInOneStrip(dataset)) return "all of its rows are packed together.";
    if (info.driver == "NITF" && !info.compression.empty()) return "its pixels are packed.";
    if (info.driver == "BMP" && sharesBytes(info.path)) return "several of its pixels share a byte.";
    if (info.driver == "PCIDSK" && !info.bands[0].pyramids.empty() && !fileExists(info.path + ".ovr"))
        return "its pyramids can't be removed.";            // GDAL can't, and they would show the old pixels
    if (info.driver == "PCRaster" && info.type() <= PT_U8)  // GDAL writes past the end of each line
        return "its pixels are bytes. Copy it to another format.";
    return "";
}

}  // namespace vexa
