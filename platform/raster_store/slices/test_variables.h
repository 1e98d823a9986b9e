// Creates a small file with a variable over time, depth and place.
#pragma once

#include "platform/com/error.h"
#include "platform/raster_store/gdal.h"

#include <tuple>

namespace vexa {

// The sea's temperature on three days from 1950-01-11 on, at depths of 0 and 50 metres. Its 120 values, 20 for each
// slice, are 0, 1, 2 ...
inline void writeSea(const std::string& path, GDALDataType type = GDT_Float32,
                     const char* time = "days since 1950-01-01", const char* calendar = nullptr) {
    constexpr size_t counts[4] = {3, 2, 4, 5};
    constexpr GUInt64 first[4] = {};
    setUpGdal();
    // The handle closes the file when the function ends, so callers can open it again at once.
    const DatasetHandle file(
        GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(path.c_str(), nullptr, nullptr));
    if (!file) fail(E_FAIL, "The test can't write " + path + ".");
    const auto root = file->GetRootGroup();
    const auto real = GDALExtendedDataType::Create(GDT_Float64);
    std::vector<std::shared_ptr<GDALDimension>> dimensions;
    // Each dimension has its first coordinate and the step to the next. Latitudes go down from the
    // north: 52.5, 51.5, 50.5, 49.5. These are centres of cells, so the raster reaches from 53 to
    // 49.
    for (const auto& [name, unit, start, step] : {std::tuple("time", time, 10.0, 1.0),
                                                  {"depth", "m", 0.0, 50.0},
                                                  {"lat", "degrees_north", 52.5, -1.0},
                                                  {"lon", "degrees_east", 7.5, 1.0}}) {
        // The number of dimensions made so far is the index of the next one.
        const size_t size = counts[dimensions.size()];
        dimensions.push_back(root->CreateDimension(name, "", "", size));
        // netCDF takes an array with the name of its dimension as the coordinates of that
        // dimension.
        const auto places = root->CreateMDArray(name, {dimensions.back()}, real);
        std::vector<double> values;
        for (size_t i = 0; i < size; ++i) values.push_back(start + step * static_cast<double>(i));
        if (!places->Write(first, &size, nullptr, nullptr, real, values.data()) || !places->SetUnit(unit))
            fail(E_FAIL, "The test can't write a dimension.");
        // There is one dimension only while time is written, so just this axis gets the calendar.
        if (calendar && dimensions.size() == 1)
            places->CreateAttribute("calendar", {}, GDALExtendedDataType::CreateString())->Write(calendar);
    }
    const auto temperature = root->CreateMDArray("temp", dimensions, GDALExtendedDataType::Create(type));
    std::vector<double> values;
    for (size_t i = 0; i < counts[0] * counts[1] * counts[2] * counts[3]; ++i) values.push_back(static_cast<double>(i));
    // The buffer holds doubles whatever `type` is, and GDAL converts them. The last dimension
    // varies fastest, so 20 to 39 are the first day at 50 metres.
    if (!temperature->Write(first, counts, nullptr, nullptr, real, values.data()) || !temperature->SetUnit("K"))
        fail(E_FAIL, "The test can't write a variable.");
}

}  // namespace vexa
