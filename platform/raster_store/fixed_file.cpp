#include "platform/raster_store/fixed_file.h"

#include "platform/core/file.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal_gaps/bitmap_file.h"
#include "platform/raster_store/gdal_gaps/tiff_file.h"

#include <gdal_priv.h>

namespace vexa {
namespace {

// GDAL reads more kinds of TIFF files than it writes.
std::string whyTiffIsFixed(const RasterInfo& info, GDALDataset& dataset) {
    const auto item = [](GDALMajorObject& of, const char* name) {
        const char* const text = of.GetMetadataItem(name, "IMAGE_STRUCTURE");
        return std::string(text ? text : "");
    };
    if (!item(dataset, "SOURCE_COLOR_SPACE").empty() && info.compression != "YCbCr JPEG")
        return "its colours are converted to red, green and blue when they are read.";
    if (info.compression == "LZW" && hasOldLzw(dataset)) return "its way of packing isn't written any more.";
    if (info.isInOneStrip) return "all of its rows are packed together.";
    // GDAL would take the bits for those of other pixels, and report success after it has destroyed the raster.
    constexpr uint64_t bitOrder = 266, reversed = 2;
    if (info.compression.starts_with("CCITT") && numberOfTag(dataset, bitOrder) == reversed)
        return "its bits are in reverse order.";
    if (info.compression == "SGILOG" || (info.type() == PT_F32 && item(*dataset.GetRasterBand(1), "NBITS") == "24"))
        return "its kind of numbers can only be read.";
    constexpr uint64_t tileOffsets = 324;
    if (info.bands[0].blockWidth < info.columns && !numberOfTag(dataset, tileOffsets))
        return "its tiles are listed as strips.";
    return "";
}

}  // namespace

std::string whyFixed(const RasterInfo& info, GDALDataset& dataset) {
    if (!formatNamed(info.driver).canEdit) return "its format is written as a whole.";
    if (info.driver == "GTiff") return whyTiffIsFixed(info, dataset);
    if (info.driver == "NITF" && !info.compression.empty()) return "its pixels are packed.";
    if (info.driver == "BMP" && sharesBytes(info.path)) return "several of its pixels share a byte.";
    if (info.driver == "PCIDSK" && !info.bands[0].pyramids.empty() && !fileExists(info.path + ".ovr"))
        return "its pyramids can't be removed.";            // GDAL can't, and they would show the old pixels
    if (info.driver == "PCRaster" && info.type() <= PT_U8)  // GDAL writes past the end of each line
        return "its pixels are bytes. Copy it to another format.";
    return "";
}

}  // namespace vexa
