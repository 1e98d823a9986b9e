/*
 * Checks the coordinates that are read from small netCDF files. Most tests build a file with
 * writeSea or with GDAL's multidimensional calls, let its handle close, and open it again as a
 * raster whose bands are slices. slicesOfBands then gives the coordinates of the bands, to be
 * compared with numbers worked out from the values written. Other tests look at spatial
 * references, the count of bands and the files left in the folder.
 */
#include "platform/raster_store/slices/dimensions.h"

#include "platform/com/error.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/test_variables.h"

using namespace vexa;

class DimensionsTest : public TestFolder {};

TEST_F(DimensionsTest, ListVariables) {
    writeSea(path("sea.nc"));
    const std::vector<Variable> variables = variablesIn(path("sea.nc"));
    // writeSea also writes time, depth, lat and lon as arrays. They have one dimension each, so
    // only temp has the two that a listed variable needs.
    ASSERT_EQ(variables.size(), 1u);
    const Variable& temperature = variables[0];
    EXPECT_EQ(std::tuple(temperature.name, temperature.unit, temperature.type, temperature.dimensions[0].size),
              std::tuple("temp", "K", PT_F32, 3u));
    EXPECT_EQ(temperature.dimensions[0].unit, "days since 1950-01-01");
    EXPECT_EQ(temperature.dimensions[1].values, (std::vector<double>{0, 50}));
    // The reference follows from the units of the axes.
    EXPECT_EQ(RasterSource::open(path("sea.nc"))->info()->reference.code(), 4326);

    EXPECT_THROW(variablesIn(path("none.nc")), Failure);
}

TEST_F(DimensionsTest, TimesAreDaysWhateverTheirUnitIsCalled) {
    // The first time in the file is 10, so 10 of the unit are added to the start. 1950-01-01 is
    // day 18264 here: 10 days give 18274, 10 hours 18264 + 10 / 24. 02:00 at +2:00 is midnight in
    // UTC. Months differ in length, and their 10 stays as it is.
    for (const auto& [unit, day] : {std::pair("days since 1950-01-01", 18274.0),
                                    {"hours since 1950-1-1 00:00:00.0", 18264 + 10 / 24.0},
                                    {"Hour since 1950-01-01T00:00:00Z", 18264 + 10 / 24.0},
                                    {"seconds since 1950-01-01 00:00:00 UTC", 18264 + 10 / 86400.0},
                                    {"seconds since 1950-01-01 02:00:00 +2:00", 18264 + 10 / 86400.0},
                                    {"milliseconds since 1950-01-01", 18264 + 0.01 / 86400},
                                    {"hours since 1950-1-1 01:00", 18264 + 11 / 24.0},  // to the last digit
                                    {"days since 1-1-1", -693585},                      // before 1582, dates are Julian
                                    {"months since 1950-01-01", 10.0}}) {
        writeSea(path("sea.nc"), GDT_Float32, unit);
        EXPECT_EQ(slicesOfBands(*RasterSource::open(path("sea.nc")))->dimensions[0].values[0], day) << unit;
    }
    // A time keeps the date that its own calendar gives it, and this date is then counted as a
    // Gregorian one. Ten days after 19 February 2000 is 1 March in noleap, which has no 29th,
    // hence 36586. The Julian 11 January 1970 becomes 25579, without the 13 days between the two
    // calendars.
    for (const auto& [calendar, since, day] :
         {std::tuple("noleap", "2000-02-18", 36584.0),  // 28 February, 1 and 2 March 2000
          {"noleap", "2000-02-19", 36586.0},
          {"noleap", "1951-02-18 12:00:00", 18687.5},
          {"julian", "1970-01-01", 25579.0},
          {"julian", "1900-02-20", 61.0},  // 1 March, after a leap day that other calendars lack
          {"proleptic_gregorian", "0001-01-01", -693583.0}}) {
        writeSea(path("sea.nc"), GDT_Float32, ("days since " + std::string(since)).c_str(), calendar);
        EXPECT_EQ(slicesOfBands(*RasterSource::open(path("sea.nc")))->dimensions[0].values[0], day) << since;
    }
}

// Two steps along each of three dimensions: 64-bit times, models with names, and members without places.
TEST_F(DimensionsTest, AreKeptWhateverTheirPlacesAre) {
    setUpGdal();
    {
        // The file is complete only when its handle closes, so this block ends before anything
        // opens it again.
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(
            path("models.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const auto text = GDALExtendedDataType::CreateString(), whole = GDALExtendedDataType::Create(GDT_Int64);
        std::vector<std::shared_ptr<GDALDimension>> dimensions;
        for (const char* name : {"time", "model", "member", "y", "x"})
            dimensions.push_back(root->CreateDimension(name, "", "", 2));
        const char* const names[] = {"MPI", "ACCESS"};
        const int64_t times[] = {5, 6};
        const GUInt64 first = 0;
        const size_t count = 2;
        root->CreateMDArray("time", {dimensions[0]}, whole)->Write(&first, &count, nullptr, nullptr, whole, times);
        root->CreateMDArray("model", {dimensions[1]}, text)->Write(&first, &count, nullptr, nullptr, text, names);
        const auto real = GDALExtendedDataType::Create(GDT_Float32);
        root->CreateMDArray("all", dimensions, real);
        root->CreateMDArray("one", {dimensions[0], dimensions[2], dimensions[3], dimensions[4]}, real);
    }
    const auto valuesOf = [](const RasterSource& file) {
        std::vector<std::vector<double>> values;
        const auto slices = slicesOfBands(file);
        for (const SliceDimension& dimension : slices->dimensions) values.push_back(dimension.values);
        return values;
    };
    using Values = std::vector<std::vector<double>>;
    // The dimension before y and x varies fastest, so the 2 x 2 x 2 slices run through member,
    // then model, then time. Times keep their numbers 5 and 6. Models have texts and members have
    // no coordinates, so for both the steps are counted from 1.
    EXPECT_EQ(valuesOf(*RasterSource::open(path("models.nc/all"))),
              (Values{{5, 5, 5, 5, 6, 6, 6, 6}, {1, 1, 2, 2, 1, 1, 2, 2}, {1, 2, 1, 2, 1, 2, 1, 2}}));
    // The variable has no model, which leaves 2 x 2 slices. The copy must give the same values,
    // counted steps included.
    const auto copy = saveRaster(*RasterSource::open(path("models.nc/one")), path("copy.nc"), formatNamed("netCDF"));
    EXPECT_EQ(valuesOf(*copy), (Values{{5, 5, 6, 6}, {1, 2, 1, 2}}));
}

// Four years of hourly values, and a bit more.
TEST_F(DimensionsTest, NoSliceOfALongSeriesIsLeftOut) {
    setUpGdal();
    {
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional(
            path("hours.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const auto addDimension = [&](const char* name, GUInt64 size) {
            return root->CreateDimension(name, "", "", size);
        };
        // The array stays unwritten because only the bands are counted. Four years of 365 days
        // have 35,040 hours, 60 fewer than the steps here.
        root->CreateMDArray("temp", {addDimension("time", 35'100), addDimension("y", 1), addDimension("x", 1)},
                            GDALExtendedDataType::Create(GDT_Float32));
    }
    EXPECT_EQ(DatasetHandle(GDALDataset::Open(path("hours.nc").c_str()))->GetRasterCount(), 35'100);
}

TEST_F(DimensionsTest, StayWhereTheCellsAreOthers) {
    writeSea(path("sea.nc"));
    const auto sea = RasterSource::open(path("sea.nc"));
    // The new raster has 2 x 2 cells from within the sea's 5 x 4, but the same 3 x 2 slices as its
    // 6 bands. Only the descriptions carry the times and depths over.
    RasterWriter writer(path("small.nc"), formatNamed("netCDF"),
                        {.columns = 2,
                         .rows = 2,
                         .bands = 6,
                         .type = PT_F32,
                         .transform = std::array<double, 6>{8, 1, 0, 52, 0, -1},
                         .reference = SpatialReference::fromCode(4326),
                         .descriptions = descriptionsOf(*sea)});
    const OwnedPlane pixels(2, 2, PT_F32);
    fillPlane(pixels.plane(), 7);
    pixels.plane().mask.setAll();
    writer.write(0, 0, std::vector(6, pixels.plane()));
    const auto slices = slicesOfBands(*writer.finish()), before = slicesOfBands(*sea);
    ASSERT_TRUE(slices && slices->dimensions.size() == 2);
    for (size_t i = 0; i < 2; ++i) EXPECT_EQ(slices->dimensions[i].values, before->dimensions[i].values);
}

// Some programs write the units of longitude and latitude for axes with a rotated pole.
TEST_F(DimensionsTest, UnitsOfAxesCountAfterTheirMapping) {
    // The axes have the units degrees_north and degrees_east, which alone lead to 4326. A mapping
    // with a rotated pole must win over them, and the code is then 0.
    for (const auto& [mapping, code] : {std::pair("latitude_longitude", 4326), {"rotated_latitude_longitude", 0}}) {
        writeSea(path("sea.nc"));
        {
            const DatasetHandle file(
                GDALDataset::Open(path("sea.nc").c_str(), GDAL_OF_MULTIDIM_RASTER | GDAL_OF_UPDATE));
            const auto text = GDALExtendedDataType::CreateString();
            const auto root = file->GetRootGroup();
            // By the CF conventions, a mapping is a variable that only carries attributes, and the
            // data variable names it in its attribute grid_mapping.
            root->CreateMDArray("map", {}, GDALExtendedDataType::Create(GDT_Int32))
                ->CreateAttribute("grid_mapping_name", {}, text)
                ->Write(mapping);
            root->OpenMDArray("temp")->CreateAttribute("grid_mapping", {}, text)->Write("map");
        }
        EXPECT_EQ(RasterSource::open(path("sea.nc"))->info()->reference.code(), code) << mapping;
    }
}

// By the extension, GDAL would choose its HDF5 driver, which finds no georeference.
TEST_F(DimensionsTest, NetCdfFilesMayBeNamedAsHdf5) {
    {
        // NC4 stores netCDF in the HDF5 format, so after the change of name both the extension and
        // the first bytes are those of HDF5.
        RasterWriter writer(path("one.nc"), formatNamed("netCDF"),
                            {.columns = 5,
                             .rows = 4,
                             .transform = std::array<double, 6>{500000, 20, 0, 4600000, 0, -20},
                             .reference = SpatialReference::fromCode(32633),
                             .options = {"FORMAT=NC4"}});
        const OwnedPlane pixels(5, 4, PT_U8);
        fillPlane(pixels.plane(), 7);
        pixels.plane().mask.setAll();
        writer.write(0, 0, std::span(&pixels.plane(), 1));
        writer.finish();
    }
    std::filesystem::rename(path("one.nc"), path("one.h5"));
    const auto raster = RasterSource::open(path("one.h5"));
    EXPECT_EQ(raster->info()->grid(), (GridGeometry{500000, 4600000, 20, 20, 5, 4}));
    EXPECT_EQ(raster->info()->reference.code(), 32633);
    // The statistics must be found by a second open, and the listing shows that they lie in one
    // companion named after the file, not after a variable in it.
    raster->setStatistics(1, {.minimum = 7, .maximum = 7, .mean = 7});
    EXPECT_EQ(RasterSource::open(path("one.h5"))->info()->bands[0].statistics->mean, 7);
    EXPECT_EQ(listing(), (std::set<std::string>{"one.h5", "one.h5.aux.xml"}));
}
