// What a raster's band knows of its values: statistics, colours, and a table.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <array>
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
std::vector<Color> colorsOf(const vexa::Ref<vexa::IRasterBand>& band);

std::vector<std::string> tableFieldsOf(const vexa::Ref<vexa::IRasterBand>& band);  // none where no table is kept

// As people and JSON take numbers: all their digits, and no more.
std::string number(double value);
std::string json(double value);  // what is no finite number as a text

// A path, or what a format calls a raster inside of a file: NETCDF:"a.nc":depth.
vexa::Ref<vexa::IRasterDataset> openRaster(const std::string& name);

}  // namespace host
