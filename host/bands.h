// What a raster's band knows of its values: statistics, colours, and a table.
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
    double median = 0;                    // no number while nobody told
    double medianFrom = 0, medianTo = 0;  // between which it lies, where it isn't told but a histogram is there
    double count = 0;                     // of the pixels that they are made of; 0 while nobody told
};
std::optional<Statistics> statisticsOf(const vexa::Ref<vexa::IRasterBand>& band);  // none unless they are known already

using Color = std::array<int32_t, 5>;            // the value that has it; red, green, blue and opacity to 255
std::string text(const Statistics& statistics);  // in a line
std::string json(const std::optional<Statistics>& statistics);
std::vector<Color> colorsOf(const vexa::Ref<vexa::IRasterBand>& band);
std::vector<Color> colorsOf(const vexa::Ref<vexa::IRasterColormap>& map);

std::vector<std::string> tableFieldsOf(const vexa::Ref<vexa::IRasterBand>& band);  // none where no table is kept

// As people and JSON take numbers: all their digits, and no more.
std::string number(double value);
std::string json(double value);  // what is no finite number as a text
std::string json(const std::string& text);

template<class Values> std::string list(const Values& values) {
    std::string text = "[";
    for (const auto& value : values) text += (text.size() > 1 ? ", " : "") + json(value);
    return text + "]";
}

// A path, or what a format calls a raster inside of a file: NETCDF:"a.nc":depth.
vexa::Ref<vexa::IRasterDataset> openRaster(const std::string& name);
// Of a file with several variables or pages, which are rasters each, or of what a sensor's supplier delivers: the one that opens by
// the file's name, and names for the others.
struct Variables {
    bool areParts = false;  // of a delivery
    bool arePages = false;
    std::string shown;  // empty where all of it opens
    std::vector<std::string> others;
};
Variables variablesIn(const std::string& file, const vexa::Ref<vexa::IRasterDataset>& opened);
// Empty where there is one alone. Scans can have thousands of pages: those beyond `most` are only counted.
std::string text(const Variables& variables, size_t most = std::string::npos);
// The images of a mosaic dataset that are shown, as names for openRaster.
std::vector<std::string> itemsOf(const std::string& catalog);
vexa::Ref<vexa::IWorkspace> workspaceOf(const std::string& folder);

// What brings an image into the map that doesn't lie there: "rational polynomials (RPC)"; empty without a sensor's model.
std::string sensorIn(const vexa::Ref<vexa::IGeodataXform>& way);
vexa::Ref<vexa::IGeodataXform> modelIn(const vexa::Ref<vexa::IGeodataXform>& way);  // that model, or null
// The way of an image that `vexa align` has moved, over the heights that its model has been given; any other as it is.
vexa::Ref<vexa::IGeodataXform> alignedOverHeights(const vexa::Ref<vexa::IRaster>& raster,
                                                  const vexa::Ref<vexa::IGeodataXform>& way);

// From where a photo was taken, as it tells itself, or why that isn't known.
struct PhotoPlace {
    vexa::Ref<vexa::ISpatialReference> reference;
    std::array<double, 3> at{};
    std::string problem;
};
std::optional<PhotoPlace> photoPlaceOf(const std::string& path);  // none: it is no photo

extern const std::map<std::string, vexa::rstPixelType> pixelTypes;  // by the names that people use

// A code with its authority, or of EPSG alone; a text that names a reference; a .prj file.
vexa::Ref<vexa::ISpatialReference> referenceNamed(const std::string& text);
std::string referenceText(vexa::ISpatialReference* reference);  // as short as it can be; empty: it is unknown

}  // namespace host
