// Converts GDAL's descriptions of files to the system's own values, and back.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_info.h"

namespace vexa {

RasterInfo describeRaster(const std::string& path, GDALDataset& dataset);
std::string compressionOf(GDALDataset& dataset);  // empty: none

std::optional<double> noDataOf(GDALRasterBand& band);
// True if the value marks invalid pixels, but GDAL finds none, so this library compares the pixels itself: before release
// 3.7, GDAL reads signed bytes as unsigned, which never equal a value below 0. And it ignores a lowest float that was
// rounded in a text, because that lies outside the range of floats.
bool isNoDataUnseen(std::optional<double> noData, rstPixelType type, int maskFlags);
std::optional<BandHistogram> histogramOf(GDALRasterBand& band);  // as stored; never computed

// Tells whether a band is a pyramid level of another. GDAL also lists the thumbnail of a photo as a level; it may have
// black bars, and so another aspect ratio.
bool isLevelOf(GDALRasterBand& whole, GDALRasterBand* level);
bool hasLevelsBeside(GDALRasterBand& band);  // tells whether pyramids are in NAME.ovr

std::string unitOf(GDALRasterBand& band);                              // of its values
std::pair<double, double> scaleAndOffsetOf(GDALRasterBand& band);      // 1 and 0 where there are none of any use
std::string itemOf(GDALMajorObject& object, const std::string& name);  // of the metadata; empty if there is none
std::optional<std::array<double, 6>> geoTransformOf(GDALDataset& dataset);

std::string wktOf(const OGRSpatialReference& reference);  // empty if it can't be written as text
SpatialReference referenceOf(const OGRSpatialReference* reference);
SpatialReference ownReferenceOf(GDALDataset& dataset);  // without .prj files that GDAL doesn't read
OGRSpatialReference gdalReferenceOf(const SpatialReference& reference);

AttributeTable attributesOf(const GDALRasterAttributeTable* table);
// Columns that are in the `former` table, too, keep their use.
std::unique_ptr<GDALRasterAttributeTable> gdalTableOf(const AttributeTable& table,
                                                      const GDALRasterAttributeTable* former = nullptr);
Colors colorsOf(const GDALColorTable* table);
GDALColorTable gdalColorsOf(const Colors& colors);

}  // namespace vexa
