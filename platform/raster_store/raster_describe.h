// What GDAL tells of a file, as our own values.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_info.h"

namespace vexa {

RasterInfo describeRaster(const std::string& path, GDALDataset& dataset);

// Photos have a small picture for lists, with black bars where its sides have other proportions: GDAL takes it for a level of
// their pyramid, too.
bool isLevelOf(GDALRasterBand& whole, GDALRasterBand* level);
bool hasLevelsBeside(GDALRasterBand& band);  // in NAME.ovr

SpatialReference referenceOf(const OGRSpatialReference* reference);
SpatialReference ownReferenceOf(GDALDataset& dataset);  // not that of a .prj file which GDAL doesn't read
OGRSpatialReference gdalReferenceOf(const SpatialReference& reference);

AttributeTable attributesOf(const GDALRasterAttributeTable* table);
std::unique_ptr<GDALRasterAttributeTable> gdalTableOf(const AttributeTable& table);
Colors colorsOf(const GDALColorTable* table);
GDALColorTable gdalColorsOf(const Colors& colors);

}  // namespace vexa
