// Reads statistics, colours and tables of bands, and opens rasters, for the commands of the host program.
#pragma once

#include <vexa/colormap.h>
#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace host {

struct Statistics {
    double minimum = 0, maximum = 0, mean = 0, deviation = 0;
    double median = 0;                    // not-a-number if it isn't known
    double medianFrom = 0, medianTo = 0;  // range of the median, if only a histogram is known
    double count = 0;                     // number of pixels in the statistics; 0 if it isn't known
};
std::optional<Statistics> statisticsOf(const vexa::Ref<vexa::IRasterBand>& band);  // empty unless statistics are stored

using Color = std::array<int32_t, 5>;            // pixel value, red, green, blue and opacity; colours are 0 to 255
std::string text(const Statistics& statistics);  // in one line
std::string json(const std::optional<Statistics>& statistics);
std::vector<Color> colorsOf(const vexa::Ref<vexa::IRasterBand>& band);
std::vector<Color> colorsOf(const vexa::Ref<vexa::IRasterColormap>& map);

std::vector<std::string> tableFieldsOf(const vexa::Ref<vexa::IRasterBand>& band);  // empty if the band has no table

// The shortest text that gives the same number again.
std::string numberText(double value);
// For people, who don't want the rounding errors of a computation: only digits that matter for this step.
std::string numberText(double value, double step);
std::string json(double value);  // infinite values and not-a-number as texts
std::string json(const std::string& text);

template<class Values> std::string list(const Values& values) {
    std::string text = "[";
    for (const auto& value : values) text += (text.size() > 1 ? ", " : "") + json(value);
    return text + "]";
}

// `name` is a path, or a format's name for a raster inside a file: NETCDF:"a.nc":depth.
vexa::Ref<vexa::IRasterDataset> openRaster(const std::string& name);
vexa::Ref<vexa::IRaster> wholeRaster(const std::string& name);  // with all bands
std::vector<vexa::Ref<vexa::IRasterBand>> bandsOf(const vexa::Ref<vexa::IUnknown>& raster);
std::string nameOf(const vexa::Ref<vexa::IRasterBand>& band);
bool hasMask(const vexa::Ref<vexa::IRasterBand>& band);

using Box = std::array<double, 4>;  // west, south, east, north
Box boxOf(const vexa::Ref<vexa::IEnvelope>& extent);
bool doOverlap(const Box& a, const Box& b);

// The rasters in a file with several variables or pages, or in a delivery of satellite data: the one that opens by the
// file's name, and the names of the others.
struct Variables {
    bool areParts = false;  // the rasters are parts of a delivery
    bool arePages = false;
    std::string shownName;  // empty if all of the file opens
    std::vector<std::string> otherNames;
};
Variables variablesIn(const std::string& file, const vexa::Ref<vexa::IRasterDataset>& opened);
// Empty for a file with a single raster. Scans can have thousands of pages, so pages beyond `most` are only counted.
std::string text(const Variables& variables, size_t most = std::string::npos);
// The visible images of a mosaic dataset, as names for openRaster.
std::vector<std::string> itemsOf(const std::string& catalog);
vexa::Ref<vexa::IWorkspace> workspaceOf(const std::string& folder);

// The transform from an image to its map; null for rasters that lie in the map already.
vexa::Ref<vexa::IGeodataXform> transformOf(const vexa::Ref<vexa::IRasterDataset>& image);
vexa::Ref<vexa::ISpatialReference> referenceOf(const vexa::Ref<vexa::IRasterDataset>& dataset);
// The name of the sensor model that places an image on the map, as "rational polynomials (RPC)"; empty without a model.
std::string sensorIn(const vexa::Ref<vexa::IGeodataXform>& transform);
vexa::Ref<vexa::IGeodataXform> modelIn(const vexa::Ref<vexa::IGeodataXform>& transform);  // the sensor model, or null
// The transform of an image that was aligned by `vexa align`, over the DEM that its model uses. Any other transform is
// returned as it is.
vexa::Ref<vexa::IGeodataXform> alignedOverHeights(const vexa::Ref<vexa::IRaster>& raster,
                                                  const vexa::Ref<vexa::IGeodataXform>& transform);

// The position of a photo by its metadata, or the reason why it isn't known.
struct PhotoPlace {
    vexa::Ref<vexa::ISpatialReference> reference;
    std::array<double, 3> place{};
    std::string problem;
};
std::optional<PhotoPlace> photoPlaceOf(const std::string& path);  // empty if the file isn't a photo

extern const std::map<std::string, vexa::rstPixelType> pixelTypes;  // by the names that users type

// `text` is a code with its authority, an EPSG code, a text that names a reference, or a .prj file.
vexa::Ref<vexa::ISpatialReference> referenceNamed(const std::string& text);
std::string referenceText(vexa::ISpatialReference* reference);  // in the shortest form; empty for an unknown reference

}  // namespace host
