/*
 * Runs the search for datasets and the enumerator against a real folder of small files. The
 * fixture writes the files anew for each test. The first test checks which entries a folder
 * yields, the second follows entries to names, datasets and bands, and the third covers text lists
 * and names added by hand.
 */
#include "dataset/enum_raster_dataset.h"

#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/table.h"

namespace vexa {
namespace {

using Texts = std::vector<std::string>;

Texts textsOf(const std::vector<DatasetEntry>& entries) {
    Texts texts;
    for (const DatasetEntry& entry : entries) texts.push_back(entry.text);
    return texts;
}

// Holds real rasters, one of them hidden, beside files that only look like datasets and files that
// aren't any. B.tif and b.tif are two files only where the file system tells case apart.
struct DatasetEnumerators : TestFolder {
    void SetUp() override {
        TestFolder::SetUp();
        for (const char* name : {"b.tif", "B.tif", ".hidden.tif"}) {
            NewRaster shape;
            shape.columns = shape.rows = 1;
            // Two bands, so that the listing of a dataset's parts has a second one to reach and an
            // end to find.
            shape.bands = 2;
            RasterWriter(path(name), formatNamed("TIFF"), shape).finish();
        }
        std::filesystem::create_directories(path("tiles"));
        // The contents are a mere word, so the mosaic and the tile cache must be found by their
        // names, without being read as such.
        for (const char* name : {"tiles/conf.xml", "all.qmd", "notes.txt", "b.tif.aux.xml"})
            replaceFile(path(name), "text");
    }
    // Takes the getter as a member pointer, so one helper reads the name as well as the category.
    static std::string text(const Ref<IDatasetName>& name, HRESULT (IDatasetName::*get)(BSTR*)) {
        Bstr value;
        check((name.get()->*get)(value.out()));
        return value.str();
    }
};

TEST_F(DatasetEnumerators, FindWhatAFolderHolds) {
    const auto found = [&](vexaDatasetType type, const char* pattern = "") {
        return textsOf(datasetsOfFolder(path(""), type, pattern));
    };
    // The hidden raster is left out, the folder with conf.xml counts as one raster, and capitals
    // sort before small letters.
    EXPECT_EQ(found(DatasetRaster), (Texts{"B.tif", "b.tif", "tiles"}));
    EXPECT_EQ(found(DatasetAny), (Texts{"B.tif", "all.qmd", "b.tif", "tiles"}));
    EXPECT_EQ(found(DatasetMosaic), (Texts{"all.qmd"}));
    // The pattern respects case, so B.tif doesn't match.
    EXPECT_EQ(found(DatasetAny, "b*"), (Texts{"b.tif"}));
    // This pattern takes everything, including "tiles", which has no dot.
    EXPECT_EQ(found(DatasetAny, "*.*").size(), 4u);
    // Given names are checked too: one isn't a dataset and one doesn't exist.
    EXPECT_EQ(textsOf(datasetsAmong(path(""), Texts{"notes.txt", "b.tif", "gone.tif"}, DatasetAny)), (Texts{"b.tif"}));
    // Lists plain files as well as datasets. A folder ends in a slash, and the hidden file is
    // missing here too.
    EXPECT_EQ(pathsInFolder(path("")), (Texts{path("B.tif"), path("all.qmd"), path("b.tif"), path("b.tif.aux.xml"),
                                              path("notes.txt"), path("tiles/")}));
    // A missing folder gives an empty list and no error.
    EXPECT_EQ(textsOf(datasetsOfFolder(path("nowhere"), DatasetAny)), Texts{});

    // A package with tables only isn't listed, although packages may hold rasters.
    Database::open(path("b.gpkg"), Database::create).createTable("wells", {.fields = {{.name = "Depth"}}});
    EXPECT_EQ(found(DatasetRaster, "b*"), (Texts{"b.tif"}));
}

TEST_F(DatasetEnumerators, HandOutNamesAndDatasets) {
    Ref<IWorkspace> workspace;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, workspace.out()));
    Bstr folder, nameString;
    check(workspace->get_PathName(folder.out()));
    // The pattern keeps the tile cache out, which leaves the two rasters for the loop below.
    const Ref<IEnumDatasetName> names =
        enumerateDatasets(workspace.get(), datasetsOfFolder(folder.str(), DatasetRaster, "*.tif"));
    Ref<IDatasetName> name;
    for (const char* expected : {"B.tif", "b.tif"}) {
        ASSERT_EQ(names->Next(name.out()), S_OK);
        EXPECT_EQ(text(name, &IDatasetName::get_Name), expected);
        EXPECT_EQ(text(name, &IDatasetName::get_Category), "Raster Dataset");
    }
    check(name.query<IName>()->get_NameString(nameString.out()));
    EXPECT_EQ(nameString.str(), "RASTER: Workspace = " + folder.str() + "; RasterDataset = b.tif;");
    // A separate variable, since `name` must still hold b.tif when its bands are listed below.
    Ref<IDatasetName> none;
    EXPECT_EQ(names->Next(none.out()), S_FALSE);
    EXPECT_EQ(names->Reset(), S_OK);
    Ref<IDataset> dataset;
    // Asks the same object through its other interface. The index is shared, so the Reset above
    // makes this the first entry again.
    ASSERT_EQ(names.query<IEnumDataset>()->Next(dataset.out()), S_OK);
    EXPECT_TRUE(dataset.query<IRasterDataset>());

    Ref<IEnumDatasetName> bands;
    Ref<IUnknown> band;
    check(name->get_SubsetNames(bands.out()));
    ASSERT_EQ(bands->Next(name.out()), S_OK);
    // The second call is meant to replace the first band, so the checks below see Band_2.
    ASSERT_EQ(bands->Next(name.out()), S_OK);
    EXPECT_EQ(text(name, &IDatasetName::get_Name), "b.tif\\Band_2");
    EXPECT_EQ(text(name, &IDatasetName::get_Category), "Raster Band");
    ASSERT_EQ(name.query<IName>()->Open(band.out()), S_OK);
    EXPECT_TRUE(band.query<IRasterBand>());
    EXPECT_EQ(bands->Next(name.out()), S_FALSE);
}

TEST_F(DatasetEnumerators, ReadLists) {
    // Mixes spaces, a carriage return, an empty line, a text too short for a path, a file that
    // isn't a dataset and an overlong line. The two datasets must come through, trimmed and in the
    // order of the list.
    replaceFile(path("list.txt"), "  " + path("b.tif") + " \r\n\nx\n" + path("notes.txt") + "\n" + path("all.qmd") +
                                      "\n" + std::string(5000, 'x'));
    EXPECT_EQ(textsOf(datasetsOfList(path("list.txt"))), (Texts{path("b.tif"), path("all.qmd")}));

    const auto list = create<IEnumRasterDatasetImpl>(classes::EnumRasterDataset);
    // An empty path is refused as an argument; a single character passes that test and fails the
    // one for length.
    EXPECT_EQ(list->LoadList(Bstr("")), E_INVALIDARG);
    EXPECT_EQ(list->LoadList(Bstr("x")), E_FAIL);
    // The path is a raster and not a text list, and it becomes an entry itself.
    EXPECT_EQ(list->LoadList(Bstr(path("b.tif"))), S_OK);
    // The product doesn't exist, which does no harm while only its name is asked for: just the
    // folder around it is opened.
    EXPECT_EQ(list->AddNames(newStringArray(Texts{path("product") + "\\part"}).get()), S_OK);
    const auto names = list.query<IEnumDatasetName>();
    Ref<IDatasetName> name;
    ASSERT_EQ(names->Next(name.out()), S_OK);
    EXPECT_EQ(text(name, &IDatasetName::get_Name), "b.tif");
    Ref<IUnknown> dataset;
    EXPECT_EQ(name.query<IName>()->Open(dataset.out()), S_OK);
    ASSERT_EQ(names->Next(name.out()), S_OK);
    // The backslash of the added text has become a slash, and the folder has moved to the
    // workspace.
    EXPECT_EQ(text(name, &IDatasetName::get_Name), "product/part");
    int32_t kind = 0;
    check(name.query<IRasterDatasetNameImpl>()->get_Kind(&kind));
    EXPECT_EQ(kind, RasterProductPart);
}

}  // namespace
}  // namespace vexa
