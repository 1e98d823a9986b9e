// The properties that elements give for mosaic datasets.
#include <vexa/data_elements.h>
#include <vexa/mosaic.h>

#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

// Checks mosaic elements against a small real dataset that is built anew for each test from two
// images side by side. Tests take an element either filled by the workspace or made from the path
// alone, and then ask it by name through described or by its getters. The set helper changes the
// dataset behind an element's back, which shows when an element answers from its snapshot and when
// it reads again.
struct MosaicElement : TestFolder {
    void SetUp() override {
        TestFolder::SetUp();
        const SpatialReference reference = SpatialReference::fromCode(32633);
        std::vector<std::string> images;
        // Each image has 10 columns of width 2 and 5 rows of height 4, with its top at 20. So one
        // covers 0 to 20 and the other 20 to 40 across, both 0 to 20 upwards; the expected extent
        // and cell sizes follow from that.
        for (const double left : {0.0, 20.0}) {
            images.push_back(path(left == 0 ? "west.tif" : "east.tif"));
            RasterWriter(images.back(), formatNamed("TIFF"),
                         {.columns = 10,
                          .rows = 5,
                          .bands = 2,
                          .transform = std::array<double, 6>{left, 2, 0, 20, 0, -4},
                          .reference = reference})
                .finish();
        }
        // The images must be finished before this point, as AddItems takes them by path.
        const auto city = create<IMosaicDataset>(classes::MosaicDataset);
        check(city.query<IMosaicDatasetEdit>()->Create(Bstr(path("City.qmd")), newReference(reference).get()));
        check(city.query<IMosaicDatasetEdit>()->AddItems(newStringArray(images).get(), nullptr, nullptr, nullptr));
    }
    // The element with all properties, or with the path alone.
    Ref<IDataElement> element(bool isFull) {
        Ref<IDataElement> made;
        if (!isFull) {
            // Setting the text gives the element its path and doesn't look up the cells, so they
            // are still unknown afterwards.
            const auto value = create<IGPValue>(classes::DEMosaicDataset);
            check(value->SetAsText(Bstr(path("City.qmd"))));
            return value.query<IDataElement>();
        }
        // Goes the way of a browsing tool: opens the folder as a workspace, finds the dataset's
        // name in it and asks for the element of that name.
        Ref<IWorkspace> home;
        Ref<IDatasetName> name;
        check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, home.out()));
        check(home.query<IWorkspaceNameImpl2>()->FindName(nullptr, Bstr("City.qmd"), DatasetMosaic, name.out()));
        const auto all = create<IDEBrowseOptions>(classes::DEBrowseOptions);
        check(all->put_ExpandChildren(VARIANT_TRUE));
        check(home.query<IWorkspaceDataElements2>()->get_DatasetElement(name.get(), all.get(), made.out()));
        return made;
    }
    // Writes through a dataset object of its own, so an element made earlier isn't told about the
    // change.
    void set(const char* name, const Variant& value) {
        const auto city = create<IMosaicDataset>(classes::MosaicDataset);
        check(city->Open(Bstr(path("City.qmd"))));
        check(city.query<IRasterKeyProperties>()->SetProperty(Bstr(name), value));
    }
    // Uses EXPECT because ASSERT can't stand in a function that returns a value. After a failure
    // the test goes on, and the message names the property.
    static Variant described(const Ref<IUnknown>& element, const char* name) {
        Variant value;
        EXPECT_EQ(element.query<IGPDescribe>()->Describe(Bstr(name), value.out()), S_OK) << name;
        return value;
    }
};

TEST_F(MosaicElement, HoldsWhatToolsAskFirst) {
    const Ref<IDataElement> city = element(true);
    EXPECT_EQ(described(city, "CatalogPath").text(), path("City.qmd"));
    EXPECT_EQ(described(city, "ElementType").text(), "Mosaic Dataset");
    // The lower-case name is deliberate: it must find "Format" all the same.
    EXPECT_EQ(described(city, "format").text(), "QMD");
    EXPECT_EQ(described(city, "BandCount").as<int32_t>(), 2);
    EXPECT_TRUE(described(city, "Referenced").as<bool>());
    EXPECT_EQ(described(city, "IsInteger").as<int16_t>(), VARIANT_TRUE);
    // The rows run downwards with a step of -4, but a cell size has no sign.
    EXPECT_EQ(described(city, "MeanCellHeight").as<double>(), 4);
    EXPECT_EQ(valuesOf(described(city, "ChildrenNames").object<IStringArray>().get()),
              (std::vector<std::string>{"west", "east"}));
    EXPECT_EQ(boxOf(described(city, "Extent").object<IEnvelope>().get()), (Box2{0, 0, 40, 20}));
    Ref<IDERasterCatalog> catalog;
    check(city.query<IDEMosaicDataset>()->get_RasterCatalog(catalog.out()));
    EXPECT_EQ(described(catalog, "CatalogPath").text(), path("City.qmd/QMD_City_CAT"));
    EXPECT_EQ(described(catalog, "OIDFieldName").text(), "OBJECTID");
    checkPersisted(city);

    Ref<IStringArray> paths;
    const auto options = create<IItemPathsOptions>(classes::ItemPathsOptions);
    check(city.query<IItemPaths2>()->GetPaths(paths.out()));
    // The name after the database comes from the catalog: "QMD_City_CAT" without its prefix and
    // suffix.
    EXPECT_EQ(valuesOf(paths.get()), std::vector{path("City.qmd/City")});
    check(options->put_WorkspaceOnly(VARIANT_TRUE));
    check(city.query<IItemPaths2>()->GetPathsWithOptions(options.get(), paths.out()));
    EXPECT_EQ(valuesOf(paths.get()), std::vector{path("City.qmd")});

    // `catalog` is the object that the element holds, so its new path can be seen without fetching
    // it again.
    check(city.query<IGPValue>()->SetAsText(Bstr("/other/Town.qmd")));
    EXPECT_EQ(described(catalog, "CatalogPath").text(), "/other/Town.qmd/QMD_Town_CAT");
}

TEST_F(MosaicElement, LooksUpItsCellsWhenSomebodyAsks) {
    const auto city = element(false).query<IDEMosaicDataset3>();
    double width = 0;
    VARIANT_BOOL isInteger = 0;
    // Asking by name doesn't open the dataset for this flag; the getter in the next line does.
    EXPECT_EQ(described(city, "IsInteger").as<int32_t>(), -9999);
    check(city->get_IsInteger(&isInteger));
    check(city->get_MeanCellWidth(&width));
    EXPECT_EQ(isInteger, VARIANT_TRUE);
    EXPECT_EQ(width, 2);
    // For IsDirty, S_OK means changed and S_FALSE unchanged.
    EXPECT_EQ(city.query<IPersistStream>()->IsDirty(), S_OK) << "it has got its path";

    VARIANT_BOOL isEqual = VARIANT_FALSE;
    // The second element is new and has looked up nothing; the comparison itself makes it do so.
    check(city.query<IClone>()->IsEqual(element(false).query<IClone>().get(), &isEqual));
    EXPECT_TRUE(isEqual) << "though only one of them has looked";

    const auto told = element(false).query<IDEMosaicDataset3>();
    check(told->put_MeanCellWidth(30));
    // This lookup finds a width of 2 too, which must not replace the 30 put before.
    check(told->get_IsInteger(&isInteger));
    check(told->get_MeanCellWidth(&width));
    EXPECT_EQ(width, 30) << "what was said stays";

    // Without a path there is nothing to open, so the flag stays at -9999 and the getter still
    // succeeds.
    const auto nowhere = create<IDEMosaicDataset3>(classes::DEMosaicDataset);
    check(nowhere->get_IsInteger(&isInteger));
    EXPECT_EQ(isInteger, -9999);
    EXPECT_EQ(toXml(nowhere.get()).find("IsInteger"), std::string::npos) << "what isn't known would come back as true";
}

TEST_F(MosaicElement, AnswersFromTheDataset) {
    // The element knows nothing but its path, so the properties below have to come from the
    // dataset.
    const Ref<IDataElement> city = element(false);
    for (const auto& [name, value] : {std::pair{"DefaultMosaicOperator", "First"},
                                      {"OrderField", "MinPS"},
                                      {"DefaultSortingOrder", "Ascending"},
                                      {"OrderBaseValue", "0"},
                                      {"CellSizeY", "4"},
                                      {"cellsizex", "2"},
                                      {"LERCTolerance", "0.01"},
                                      {"CellSizeToleranceFactor", "0.8"},
                                      {"BlendWidth", "10"},
                                      {"BlendWidthUnits", "Pixels"},
                                      {"MaxDownloadSizeLimit", "2048"},
                                      {"MinimumPixelContribution", "1"},
                                      {"AllowedMosaicMethods", ""},
                                      {"DefaultMensurationCapability", "Basic"},
                                      {"DataSourceType", "Generic"},
                                      {"DefaultProcessingTemplate", "None"}})
        EXPECT_EQ(described(city, name).text(), value) << name;
    for (const char* name : {"UseTime", "ApplyColorCorrection", "IsMultiDimensional"})
        EXPECT_FALSE(described(city, name).as<bool>()) << name;
    Variant value;
    // These are properties of mosaic datasets, but this one has no value for them, which is an
    // error. An unknown name, as in the line after the loop, succeeds and leaves the value empty.
    for (const char* name : {"AllowedCompressionMethods", "DefaultResamplingMethod", "MaxRequestSizeX"})
        EXPECT_EQ(city.query<IGPDescribe>()->Describe(Bstr(name), value.out()), E_FAIL) << name;
    EXPECT_EQ(city.query<IGPDescribe>()->Describe(Bstr("NobodyKnowsThis"), value.out()), S_OK);
    EXPECT_TRUE(value.empty());

    set("AllowedMosaicMethods", "Center,NorthWest");
    set("AllowedCompressions", "JPEG,LERC");
    set("DefaultResamplingMethod", 2);
    set("BlendWidthUnits", int16_t{2});
    set("Sensor", "Drone");
    // The first loop has made the element take its snapshot, before set changed the dataset.
    EXPECT_EQ(described(city, "AllowedMosaicMethods").text(), "") << "an element keeps what it has seen";
    // Putting an empty content is enough to drop the snapshot.
    check(city.query<IDEMosaicDataset>()->put_Content(VARIANT{}));
    // Lists come back with semicolons for commas, and codes as words: resampling 2 as "Cubic
    // Convolution". The default mosaic and compression methods weren't set; they are the first
    // entries of the allowed ones.
    for (const auto& [name, wanted] : {std::pair{"AllowedMosaicMethods", "Center;NorthWest"},
                                       {"DefaultMosaicMethod", "Center"},
                                       {"DefaultCompressionMethod", "JPEG"},
                                       {"DefaultResamplingMethod", "Cubic Convolution"},
                                       {"BlendWidthUnits", "Mosaic Dataset Unit"},
                                       {"Sensor", "Drone"}})
        EXPECT_EQ(described(city, name).text(), wanted) << name;

    // The new path must drop the snapshot as well, or the size of the old dataset would still be
    // given. Here it leads to a file that was never made, so a failure is due, which is a negative
    // HRESULT.
    check(city->put_CatalogPath(Bstr(path("none.qmd"))));
    EXPECT_LT(city.query<IGPDescribe>()->Describe(Bstr("CellSizeX"), value.out()), 0);
}

}  // namespace
}  // namespace vexa
