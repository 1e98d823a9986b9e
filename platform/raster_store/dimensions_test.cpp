#include "platform/raster_store/dimensions.h"

#include "platform/com/error.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/test_folder.h"

using namespace vexa;

class DimensionsTest : public TestFolder {};

TEST_F(DimensionsTest, readSlicesOfVariables) {
    constexpr size_t times = 3, depths = 2, rows = 4, columns = 5;
    setUpGdal();
    {
        GDALDriver* driver = GetGDALDriverManager()->GetDriverByName("netCDF");
        const DatasetHandle file(driver->CreateMultiDimensional(path("sea.nc").c_str(), nullptr, nullptr));
        ASSERT_TRUE(file);
        const auto root = file->GetRootGroup();
        const auto real = GDALExtendedDataType::Create(GDT_Float64);
        std::vector<std::shared_ptr<GDALDimension>> dimensions;
        for (const auto& [name, size, start, step] : {std::tuple("time", times, 10.0, 1.0),
                                                      {"depth", depths, 0.0, 50.0},
                                                      {"lat", rows, 52.5, -1.0},
                                                      {"lon", columns, 7.5, 1.0}}) {
            dimensions.push_back(root->CreateDimension(name, "", "", size));
            const auto places = root->CreateMDArray(name, {dimensions.back()}, real);
            std::vector<double> values;
            for (size_t i = 0; i < size; ++i) values.push_back(start + step * static_cast<double>(i));
            const GUInt64 first = 0;
            ASSERT_TRUE(places->Write(&first, &size, nullptr, nullptr, real, values.data()));
            if (std::string(name) == "time") places->SetUnit("days since 1950-01-01");
        }
        const auto temperature = root->CreateMDArray("temp", dimensions, GDALExtendedDataType::Create(GDT_Float32));
        std::vector<double> values;
        for (size_t i = 0; i < times * depths * rows * columns; ++i) values.push_back(static_cast<double>(i));
        const GUInt64 first[4] = {};
        const size_t counts[4] = {times, depths, rows, columns};
        ASSERT_TRUE(temperature->Write(first, counts, nullptr, nullptr, real, values.data()));
        temperature->SetUnit("K");
    }
    const std::vector<Variable> variables = variablesIn(path("sea.nc"));
    ASSERT_EQ(variables.size(), 1u);
    const Variable& temperature = variables[0];
    EXPECT_EQ(std::tuple(temperature.name, temperature.unit, temperature.type, temperature.slices()),
              std::tuple("temp", "K", PT_F32, 6u));
    EXPECT_EQ(temperature.dimensions[0].unit, "days since 1950-01-01");
    EXPECT_EQ(temperature.dimensions[1].values, (std::vector<double>{0, 50}));

    const auto slice = sliceOf(path("sea.nc"), "temp", {2, 1});
    EXPECT_EQ(slice->shape()->grid, (GridGeometry{7, 53, 1, 1, columns, rows}));
    const OwnedPlane read(columns, rows, PT_F32);
    slice->read(1, {0, 0, columns, rows}, read.plane());
    for (size_t i = 0; i < rows * columns; ++i)
        EXPECT_EQ(static_cast<float*>(read.plane().pixels)[i],
                  static_cast<float>((2 * depths + 1) * rows * columns + i));
    for (const std::vector<uint64_t>& wrong : {std::vector<uint64_t>{3, 0}, {0}, {0, 0, 0}})
        EXPECT_THROW(sliceOf(path("sea.nc"), "temp", wrong), Failure);
    EXPECT_THROW(sliceOf(path("sea.nc"), "salt", {0, 0}), Failure);
    EXPECT_THROW(variablesIn(path("none.nc")), Failure);
}
