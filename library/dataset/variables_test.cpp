// Files with several variables, opened by their paths, by the names of variables, and through names of datasets.
#include <vexa/multidimensional.h>
#include <vexa/raster_dataset.h>
#include <vexa/statistics.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/slices/variable_path.h"
#include "platform/raster_store/test_folder.h"

#include <numeric>

namespace vexa {
namespace {

// Writes small netCDF, GeoPackage and GRIB files and checks that the variables in them act as
// rasters of their own. Cell values are computed from a variable's place in the file, so one
// number read back tells which variable, time and row was reached. The netCDF tests begin with
// makeSea() and then reach the data through RasterSource or through the COM workspace, dataset and
// name objects. Some tests change one variable or move the file, and open everything again to see
// what was kept.
constexpr size_t times = 3, rows = 4, columns = 5, cells = rows * columns;

// Adds to the test folder a writer for sea.nc and a reader for a single cell.
struct Variables : TestFolder {
    // Rows begin in the south. The value of a cell is its number in the file, plus 1000 for each variable.
    void makeSea(const std::vector<std::string>& names) const {
        setUpGdal();
        GDALDriver* driver = GetGDALDriverManager()->GetDriverByName("netCDF");
        const DatasetHandle file(driver->CreateMultiDimensional(path("sea.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const auto real = GDALExtendedDataType::Create(GDT_Float64);
        std::vector<std::shared_ptr<GDALDimension>> dimensions;
        // Writes start at index 0 in each dimension; the array is long enough for the
        // three-dimensional variables and serves the shorter ones too.
        const GUInt64 first[3] = {};
        for (const auto& [name, size, kind] :
             {std::tuple("time", times, ""), {"lat", rows, "HORIZONTAL_Y"}, {"lon", columns, "HORIZONTAL_X"}}) {
            dimensions.push_back(root->CreateDimension(name, kind, "", size));
            std::vector<double> places(size);
            std::iota(places.begin(), places.end(), 10.0);
            // An array with the name of its dimension holds that dimension's coordinates, by the
            // netCDF convention. They count up from 10, so the latitudes are 10 to 13 and the
            // first row lies in the south.
            root->CreateMDArray(name, {dimensions.back()}, real)
                ->Write(first, &size, nullptr, nullptr, real, places.data());
        }
        std::vector<double> values(times * cells);
        for (size_t i = 0; i < names.size(); ++i) {
            std::iota(values.begin(), values.end(), 1000.0 * static_cast<double>(i));
            const size_t counts[3] = {times, rows, columns};
            // Only the name depth selects a variable without time: the true comparison adds 1 and
            // skips the first dimension. The same step on counts below keeps the two in line, so 4
            // x 5 cells are written, the first 20 of the 60 values.
            const std::vector<std::shared_ptr<GDALDimension>> own(dimensions.begin() + (names[i] == "depth"),
                                                                  dimensions.end());
            root->CreateMDArray(names[i], own, real)
                ->Write(first, counts + (names[i] == "depth"), nullptr, nullptr, real, values.data());
        }
    }
    // The upper left cell of a band, or the error.
    static std::string corner(const std::string& name, int32_t band) {
        try {
            const OwnedPlane cell(1, 1, PT_F64);
            RasterSource::open(name)->read(band, {0, 0, 1, 1}, cell.plane());
            return std::to_string(std::lround(*static_cast<double*>(cell.plane().pixels)));
        } catch (const Failure& failure) {
            // A Failure becomes a text so that tests can compare both outcomes in the same way;
            // other exceptions pass through.
            return "failed";
        }
    }
};

TEST_F(Variables, AreOpenedByName) {
    makeSea({"depth", "temp", "salt"});
    // Rasters begin in the north, but the file's first row is the southern one, so the upper left
    // cell is the first of the last row: 20 - 5 = 15.
    const size_t north = cells - columns;
    const auto text = [](size_t value) { return std::to_string(value); };
    EXPECT_EQ(corner(path("sea.nc/salt"), 1), text(2000 + north));
    // Bands follow time, so band 3 of temp begins after 2 * 20 cells and its corner is 1000 + 40 +
    // 15 = 1055. A backslash must separate the variable as well as a slash does.
    EXPECT_EQ(corner(path("sea.nc\\temp"), 3), text(1000 + 2 * cells + north));
    EXPECT_EQ(corner(path("sea.nc/depth"), 1), text(north));
    EXPECT_EQ(corner(path("sea.nc"), 1), text(1000 + north));  // the first of the largest variables
    EXPECT_EQ(corner(path("sea.nc/snow"), 1), "failed");
    EXPECT_EQ(RasterSource::open(path("sea.nc")), RasterSource::open(path("sea.nc/temp")));
    // The path was opened before with other contents, so a source kept from then must not answer
    // for the new file.
    makeSea({"ice"});
    EXPECT_EQ(corner(path("sea.nc/ice"), 1), text(north));
    EXPECT_EQ(corner(path("sea.nc/salt"), 1), "failed");
}

TEST_F(Variables, AreTheRastersOfAGeoPackage) {
    setUpGdal();
    for (const std::string name : {"hills", "lakes"}) {
        const std::string table = "RASTER_TABLE=" + name;
        // Without APPEND_SUBDATASET the second round would replace the file instead of adding a
        // table to it.
        const char* const options[] = {table.c_str(), "APPEND_SUBDATASET=YES", nullptr};
        const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GPKG")->Create(
            path("land.gpkg").c_str(), 20, 10, 1, GDT_Byte, const_cast<char**>(options)));
        double place[] = {0, 1, 0, 10, 0, -1};
        file->SetGeoTransform(place);
        file->GetRasterBand(1)->Fill(name[0]);
    }
    EXPECT_EQ(variableNames(path("land.gpkg")), (std::vector<std::string>{"hills", "lakes"}));
    EXPECT_EQ(corner(path("land.gpkg"), 1), std::to_string('h'));
    EXPECT_EQ(corner(path("land.gpkg/lakes"), 1), std::to_string('l'));

    // Their names are stored without the folder, so that a copied one shows its own.
    std::filesystem::create_directory(path("copy"));
    std::filesystem::copy(path("land.gpkg"), path("copy/land.gpkg"));
    // The first round opens by this path and then overwrites the variable with the stored name, so
    // the second round opens the copy by GPKG:land.gpkg:lakes, relative to its own folder.
    Bstr name = "land.gpkg/lakes";
    for (const char* folder : {"", "copy"}) {
        Ref<IWorkspace> workspace;
        Ref<IRasterDataset> lakes;
        Ref<IName> full;
        check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                  ->OpenFromFile(Bstr(path(folder)), 0, workspace.out()));
        check(workspace.query<IRasterWorkspace>()->OpenRasterDataset(name, lakes.out()));
        check(lakes.query<IDataset>()->get_FullName(full.out()));
        check(full.query<IDatasetName>()->get_Name(name.out()));
        EXPECT_EQ(name.str(), "GPKG:land.gpkg:lakes");
    }
}

TEST_F(Variables, AreShownSliceBySlice) {
    makeSea({"temp"});
    const auto sea = create<IRasterDataset>(classes::RasterDataset);
    check(sea->OpenFromFile(Bstr(path("sea.nc/temp"))));
    const auto raster = create<IRasterBandCollection>(classes::GenericRaster);
    check(raster->AppendBands(sea.query<IRasterBandCollection>().get()));
    Ref<IEnumRaster> slices;
    ASSERT_EQ(raster.query<IMultidimensionalRaster>()->get_Rasters(slices.out()), S_OK);
    // Temp is the first variable and counts from 0, so the corners are 15 and then 20 more for
    // each time.
    for (const char* value : {"15", "35", "55"}) {  // rows begin in the south
        Ref<IRaster> slice;
        int32_t bands = 0;
        Variant found;
        ASSERT_EQ(slices->Next(slice.out()), S_OK);
        check(slice.query<IRasterBandCollection>()->get_Count(&bands));
        EXPECT_EQ(bands, 1);
        check(slice.query<IRaster2>()->GetPixelValue(0, 0, 0, found.out()));
        EXPECT_EQ(found.text(), value);
    }
    Ref<IRaster> none;
    int32_t bands = 0;
    EXPECT_EQ(slices->Next(none.out()), S_FALSE);
    check(raster->get_Count(&bands));
    EXPECT_EQ(bands, 3);

    Ref<IArray> all;
    ASSERT_EQ(create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram)
                  ->ComputeStatsHistograms(raster.get(), VARIANT_FALSE, all.out()),
              S_OK);
    std::vector<double> means;
    for (const auto& band : objectsOf<IStatsHistogram>(all.get())) check(band->get_Mean(&means.emplace_back()));
    // Band 1 holds 0 to 19 with the mean 9.5, and each later band is 20 higher.
    EXPECT_EQ(means, (std::vector<double>{9.5, 29.5, 49.5}));
}

TEST_F(Variables, AreListed) {
    makeSea({"temp", "salt"});
    Ref<IWorkspace> workspace;
    Ref<IEnumDatasetName> files, variables, bands;
    Ref<IDatasetName> file, variable, band, none;
    Ref<IUnknown> opened;
    Bstr name, category;
    int32_t count = 0;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, workspace.out()));
    check(workspace->get_DatasetNames(DatasetRaster, files.out()));
    ASSERT_EQ(files->Next(file.out()), S_OK);
    ASSERT_EQ(file.query<IRasterDatasetName>()->get_SubsetNames(variables.out()), S_OK);
    ASSERT_EQ(variables->Next(variable.out()), S_OK);
    // The second call replaces temp with salt, which the rest of the test looks at.
    ASSERT_EQ(variables->Next(variable.out()), S_OK);
    EXPECT_EQ(variables->Next(none.out()), S_FALSE);
    check(variable->get_Name(name.out()));
    check(variable->get_Category(category.out()));
    EXPECT_EQ(name.str(), "sea.nc\\salt");
    EXPECT_EQ(category.str(), "Multidimensional Raster Dataset");
    Ref<IPropertySet> about;
    Variant columnsTold;
    check(variable.query<IMetadata>()->get_Metadata(about.out()));
    ASSERT_EQ(about->GetProperty(Bstr("spdoinfo/rastinfo/colcount"), columnsTold.out()), S_OK);
    EXPECT_EQ(columnsTold.text(), std::to_string(columns));
    EXPECT_FALSE(std::filesystem::exists(path("sea.nc.aux.xml"))) << "who asks changes nothing";
    ASSERT_EQ(variable.query<IName>()->Open(opened.out()), S_OK);
    check(opened.query<IRasterBandCollection>()->get_Count(&count));
    EXPECT_EQ(count, static_cast<int32_t>(times));
    check(opened.query<IDataset>()->get_Name(name.out()));
    EXPECT_EQ(name.str(), "sea.nc\\salt") << "it opens by this name again";
    // The subsets of a file are its variables, and those of a variable are its bands.
    ASSERT_EQ(variable.query<IRasterDatasetName>()->get_SubsetNames(bands.out()), S_OK);
    ASSERT_EQ(bands->Next(band.out()), S_OK);
    ASSERT_EQ(band.query<IName>()->Open(opened.out()), S_OK);
    EXPECT_TRUE(opened.query<IRasterBand>());
}

TEST_F(Variables, HaveAPlaceAndPropertiesOfTheirOwn) {
    makeSea({"temp", "salt"});
    // Each call makes a new dataset object, so a value read back cannot come from the object that
    // was changed.
    const auto opened = [&](const char* name) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(path(name))));
        return dataset;
    };
    const auto leftOf = [&](const char* name) {
        Ref<IEnvelope> extent;
        check(opened(name).query<IGeoDataset>()->get_Extent(extent.out()));
        return boxOf(extent.get()).xMin;
    };
    const auto codeOf = [&](const char* name) {
        Ref<ISpatialReference> reference;
        check(opened(name).query<IGeoDataset>()->get_SpatialReference(reference.out()));
        return systemOf(reference.get()).code();
    };
    // Both variables lie on the same grid, so this one edge serves to check that temp has moved
    // and salt has not.
    const double before = leftOf("sea.nc/temp");
    const auto shift = create<IPolynomialXform>(classes::PolynomialXform);
    check(shift->Move(TransformForward, 100, 0));
    const auto utm = newReference(SpatialReference::fromCode(32633));
    // Each variable gets a change that the other does not get, and both get the key Levels, one
    // with a list and one with a number. A store shared by the whole file would mix them up.
    check(opened("sea.nc/salt").query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(utm.get()));
    check(opened("sea.nc/temp").query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(shift.get()));
    check(opened("sea.nc/temp")
              .query<IRasterKeyProperties>()
              ->SetProperty(Bstr("Levels"), Variant(std::vector<double>{1, 2})));
    check(opened("sea.nc/salt").query<IRasterKeyProperties>()->SetProperty(Bstr("Levels"), Variant(3)));
    EXPECT_EQ(leftOf("sea.nc/temp"), before + 100);
    EXPECT_EQ(leftOf("sea.nc/salt"), before);
    EXPECT_EQ(codeOf("sea.nc/salt"), 32633);
    EXPECT_NE(codeOf("sea.nc/temp"), 32633);
    Variant levels;
    check(opened("sea.nc/temp").query<IRasterKeyProperties>()->GetProperty(Bstr("Levels"), levels.out()));
    EXPECT_EQ(levels.list<double>().size(), 2);
    check(opened("sea.nc/salt").query<IRasterKeyProperties>()->GetProperty(Bstr("Levels"), levels.out()));
    EXPECT_EQ(levels, Variant(3));
}

TEST_F(Variables, AreDescribedInTheirFileAndMoveWithIt) {
    makeSea({"temp", "salt"});
    const auto workspaceOf = [](const std::string& folder) {
        Ref<IWorkspace> workspace;
        check(
            create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(folder), 0, workspace.out()));
        return workspace.query<IRasterWorkspace>();
    };
    // The names outlive the block below, while the dataset is let go before its files are copied.
    Bstr name, fullPath;
    {
        Ref<IRasterDataset> salt;
        Ref<IName> full;
        check(workspaceOf(path(""))->OpenRasterDataset(Bstr("sea.nc/salt"), salt.out()));
        check(salt->get_CompleteName(fullPath.out()));
        check(salt.query<IDataset>()->get_FullName(full.out()));
        check(full.query<IDatasetName>()->get_Name(name.out()));
        VARIANT_BOOL can = VARIANT_TRUE;
        // A variable is only a part of its file, so all three questions must be answered with no.
        for (const auto ask : {&IDataset::CanCopy, &IDataset::CanDelete, &IDataset::CanRename}) {
            check((salt.query<IDataset>().get()->*ask)(&can));
            EXPECT_FALSE(can);
        }
        const auto about = newPropertySet();
        setProperty(about.get(), "idinfo/descript/abstract", "how salty it is");
        check(salt.query<IMetadata>()->put_Metadata(about.get()));
    }
    std::filesystem::create_directory(path("moved"));
    std::filesystem::copy(path("sea.nc"), path("moved/sea.nc"));
    // The description was written to this sidecar file, so it moves only if the sidecar is copied
    // too.
    std::filesystem::copy(path("sea.nc.aux.xml"), path("moved/sea.nc.aux.xml"));
    const auto abstractOf = [&](const Ref<IRasterDataset>& dataset) {
        Ref<IPropertySet> about;
        Variant text;
        check(dataset.query<IMetadata>()->get_Metadata(about.out()));
        return about->GetProperty(Bstr("idinfo/descript/abstract"), text.out()) == S_OK ? text.text() : "";
    };
    const auto openedFrom = [&](const Bstr& by) {
        Ref<IRasterDataset> there;
        check(workspaceOf(path("moved"))->OpenRasterDataset(by, there.out()));
        return there;
    };
    Bstr found;
    // A full path wins over the workspace as long as its file exists.
    check(openedFrom(fullPath)->get_CompleteName(found.out()));
    EXPECT_EQ(found.str(), fullPath.str()) << "another year's file may have the same name";
    for (const bool isGone : {false, true}) {  // whether the file is gone from its old name
        if (isGone) std::filesystem::remove(path("sea.nc"));
        Ref<IRasterDataset> other;
        // The first round opens by the short name, which the workspace must resolve to its own
        // copy while the old file still exists. In the second the old file is gone, and the full
        // path has to fall back to the file of that name in the workspace.
        const Ref<IRasterDataset> there = openedFrom(isGone ? fullPath : name);
        check(there->get_CompleteName(found.out()));
        EXPECT_NE(found.str().find("/moved/sea.nc"), std::string::npos);
        EXPECT_EQ(abstractOf(there), "how salty it is");
        check(workspaceOf(path("moved"))->OpenRasterDataset(Bstr("sea.nc/temp"), other.out()));
        // The sidecar is shared by the variables, but the text belongs to salt alone.
        EXPECT_EQ(abstractOf(other), "");
        VARIANT_BOOL can = VARIANT_FALSE;
        // Editing is allowed although the call returns S_FALSE, so the flag and the result have to
        // be looked at separately.
        EXPECT_EQ(other.query<IMetadataEdit>()->get_CanEditMetadata(&can), S_FALSE) << "copies would get an empty one";
        EXPECT_TRUE(can);
    }

    // A name without a full path refers to the workspace, even if a file elsewhere has the same last name.
    std::filesystem::create_directory(path("moved/older"));
    std::filesystem::copy(path("moved/sea.nc"), path("moved/older/sea.nc"));
    Ref<IRasterDataset> older;
    // Here moved/sea.nc has the same last name, so the subfolder in the quoted part has to be kept
    // when the file is looked up.
    check(workspaceOf(path("moved"))->OpenRasterDataset(Bstr("NETCDF:\"older/sea.nc\":salt"), older.out()));
    check(older->get_CompleteName(name.out()));
    EXPECT_NE(name.str().find("/moved/older/sea.nc"), std::string::npos) << name.str();

    const auto second = create<IDatasetName>(classes::RasterDatasetName);
    const auto place = create<IWorkspaceName>(classes::WorkspaceName);
    check(place->put_PathName(Bstr(path("moved"))));
    check(second->putref_WorkspaceName(place.get()));
    check(second->put_Name(Bstr("sea.nc")));
    // Subsets count from 0, so temp is 0 and salt is 1.
    check(second.query<IRasterDatasetNameImpl>()->put_SubsetIndex(1));
    Ref<IUnknown> opened;
    check(second.query<IName>()->Open(opened.out()));
    check(opened.query<IRasterDataset>()->get_CompleteName(name.out()));
    EXPECT_TRUE(name.str().ends_with(":salt"));
}

TEST_F(Variables, OfForecastsAreRastersOfTheirOwn) {
    setUpGdal();
    // The bands are built in memory first because the GRIB driver writes through CreateCopy.
    const DatasetHandle memory(
        GetGDALDriverManager()->GetDriverByName("MEM")->Create("", columns, rows, 2, GDT_Float64, nullptr));
    double place[] = {10, 1, 0, 50, 0, -1};
    std::vector<double> values(cells);
    std::iota(values.begin(), values.end(), 100.0);
    OGRSpatialReference reference;
    reference.importFromEPSG(4326);
    memory->SetGeoTransform(place);
    memory->SetSpatialRef(&reference);
    CPLStringList options;
    for (int band = 1; band <= 2; ++band) {
        ASSERT_EQ(memory->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, columns, rows, values.data(), columns, rows,
                                                        GDT_Float64, 0, 0, nullptr),
                  CE_None);
        // The options carry the band's number as a prefix, and the two kinds differ, which makes
        // the bands separate variables. The second is found below as UGRD_0-SFC.
        const std::string start = "BAND_" + std::to_string(band) + "_", kind = band == 1 ? "1 8" : "2 2";
        for (const std::string& option : {std::string("DISCIPLINE=0"), std::string("PDS_PDTN=0"),
                                          "PDS_TEMPLATE_ASSEMBLED_VALUES=" + kind + " 2 0 96 0 0 1 0 1 0 0 255 0 0"})
            options.AddString((start + option).c_str());
        // Band 1 holds 100 to 119 and band 2 holds 200 to 219. Row 0 is the northern one here, so
        // the corner is the first value.
        for (double& value : values) value += 100;
    }
    ASSERT_TRUE(DatasetHandle(GetGDALDriverManager()->GetDriverByName("GRIB")->CreateCopy(
        path("wind.grb2").c_str(), memory.get(), false, options.List(), nullptr, nullptr)));
    EXPECT_EQ(corner(path("wind.grb2"), 2), "200");
    EXPECT_EQ(corner(path("wind.grb2/UGRD_0-SFC"), 1), "200");
    // The tolerance allows for the rounding of coordinates in the GRIB format.
    EXPECT_NEAR(RasterSource::open(path("wind.grb2/UGRD_0-SFC"))->shape()->grid.top, 50, 1e-4);
    // In the whole file this is band 2, but as a variable it has one band only.
    EXPECT_EQ(corner(path("wind.grb2/UGRD_0-SFC"), 2), "failed");
}

}  // namespace
}  // namespace vexa
