/*
 * Tests that slices of a netCDF variable with several dimensions are read as rasters, and that a
 * netCDF file keeps its georeference and takes statistics when its name ends in .h5. Both tests
 * write their files into the test folder first.
 */
#include "platform/raster_store/dimensions.h"

#include "platform/com/error.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/test_variables.h"

using namespace vexa;

class DimensionsTest : public TestFolder {};

TEST_F(DimensionsTest, readSlicesOfVariables) {
    constexpr size_t depths = 2, rows = 4, columns = 5;
    writeSea(path("sea.nc"));
    const std::vector<Variable> variables = variablesIn(path("sea.nc"));
    ASSERT_EQ(variables.size(), 1u);
    const Variable& temperature = variables[0];
    EXPECT_EQ(std::tuple(temperature.name, temperature.unit, temperature.type, temperature.dimensions[0].size),
              std::tuple("temp", "K", PT_F32, 3u));
    EXPECT_EQ(temperature.dimensions[0].unit, "days since 1950-01-01");
    EXPECT_EQ(temperature.dimensions[1].values, (std::vector<double>{0, 50}));

    // Indexes count from 0, so this is the third time step at the second depth, 50.
    const auto slice = sliceOf(path("sea.nc"), "temp", {2, 1});
    EXPECT_EQ(slice->shape()->grid, (GridGeometry{7, 53, 1, 1, columns, rows}));
    const OwnedPlane read(columns, rows, PT_F32);
    slice->read(1, {0, 0, columns, rows}, read.plane());
    // The values number the cells in the order of storage. Two time steps with 2 depths and one
    // more depth come before this slice, so it starts at (2 * 2 + 1) * 4 * 5 = 100 and ends at
    // 119.
    for (size_t i = 0; i < rows * columns; ++i)
        EXPECT_EQ(static_cast<float*>(read.plane().pixels)[i],
                  static_cast<float>((2 * depths + 1) * rows * columns + i));
    // An index past the 3 time steps, one index too few, and one too many.
    for (const std::vector<uint64_t>& wrong : {std::vector<uint64_t>{3, 0}, {0}, {0, 0, 0}})
        EXPECT_THROW(sliceOf(path("sea.nc"), "temp", wrong), Failure);
    EXPECT_THROW(sliceOf(path("sea.nc"), "salt", {0, 0}), Failure);
    EXPECT_THROW(variablesIn(path("none.nc")), Failure);
}

// By its name GDAL takes it for another kind of file, without a place.
TEST_F(DimensionsTest, netCdfFilesMayBeNamedAsHdf5) {
    {
        RasterWriter writer(path("one.nc"), formatNamed("netCDF"),
                            {.columns = 5,
                             .rows = 4,
                             .transform = std::array<double, 6>{500000, 20, 0, 4600000, 0, -20},
                             .reference = SpatialReference::fromCode(32633),
                             .options = {"FORMAT=NC4"}});
        const OwnedPlane pixels(5, 4, PT_U8);
        fillPlane(pixels.plane(), 7);
        pixels.plane().valid.setAll();
        writer.write(0, 0, std::span(&pixels.plane(), 1));
        writer.finish();
    }
    // The file is renamed only after the writer is finished and destroyed, so the other name
    // matters just for reading.
    std::filesystem::rename(path("one.nc"), path("one.h5"));
    const auto raster = RasterSource::open(path("one.h5"));
    // The grid has a positive cell height of 20, although the transform has -20.
    EXPECT_EQ(raster->info()->grid(), (GridGeometry{500000, 4600000, 20, 20, 5, 4}));
    EXPECT_EQ(raster->info()->reference.code(), 32633);
    raster->setStatistics(1, {.minimum = 7, .maximum = 7, .mean = 7});
    // A second open shows that the statistics were stored, and the listing that they went into the
    // companion, with no other file left behind.
    EXPECT_EQ(RasterSource::open(path("one.h5"))->info()->bands[0].statistics->mean, 7);
    EXPECT_EQ(listing(), (std::set<std::string>{"one.h5", "one.h5.aux.xml"}));
}
