/*
 * Checks names of raster datasets, of bands and of band collections: each is stored, loaded and
 * opened, and the object that comes out is judged by its path or its band indexes. The fixture
 * creates a small three-band a.tif in a temporary folder and keeps its full name, from which the
 * tests start. Old stored forms are written part by part into a memory stream and then loaded, so
 * the sequence and the integer widths of those parts are themselves under test. Failing calls
 * surface as Failure, which some tests expect.
 */
#include <vexa/mosaic.h>

#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

// Tests rely on the three bands: indexes 0 to 2 exist, and 7 stands for one that doesn't.
struct RasterNames : TestFolder {
    void SetUp() override {
        TestFolder::SetUp();
        check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                  ->OpenFromFile(Bstr(path("")), 0, workspace.out()));
        check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr("a.tif"), Bstr("TIFF"),
                                                                        newPoint({0, 0}).get(), 4, 3, 1, 1, 3, PT_U8,
                                                                        nullptr, VARIANT_TRUE, dataset.out()));
        check(dataset.query<IDataset>()->get_FullName(name.out()));
    }
    // The references go in reverse order of their creation, and before the base class takes its
    // turn with the folder, so that the fixture holds no object on a file there by then.
    void TearDown() override {
        name = nullptr;
        dataset = nullptr;
        workspace = nullptr;
        TestFolder::TearDown();
    }

    static Ref<IUnknown> opened(const Ref<IUnknown>& name) {
        Ref<IUnknown> object;
        check(name.query<IName>()->Open(object.out()));
        return object;
    }
    // Takes zero-based band numbers, in the order wanted. The name passes through checkPersisted
    // before it is opened, so each caller tests storing as well.
    Ref<IUnknown> bandsOpened(const std::vector<int32_t>& numbers) const {
        const auto bands = create<IRasterBandCollectionName>(classes::RasterBandCollectionName);
        check(bands->putref_DatasetName(name.get()));
        check(bands->putref_BandIDs(newLongArray(numbers).get()));
        checkPersisted(bands);
        return opened(bands);
    }

    Ref<IWorkspace> workspace;
    Ref<IRasterDataset> dataset;
    Ref<IName> name;
};

// Works for names of datasets and of bands alike, since both answer IDatasetName.
std::string textOf(const Ref<IUnknown>& name) {
    Bstr text;
    check(name.query<IDatasetName>()->get_Name(text.out()));
    return text.str();
}

// The path of a dataset; empty for any other object.
std::string pathOf(const Ref<IUnknown>& object) {
    Bstr path;
    if (const auto dataset = object.query<IRasterDataset>()) check(dataset->get_CompleteName(path.out()));
    return path.str();
}

// The index counts from zero, so the band called Band_2 gives 1. Starting at -1 keeps an index
// that wasn't filled in from passing as the first band.
int32_t indexOf(const Ref<IUnknown>& band) {
    int32_t index = -1;
    check(band.query<IRasterBandImpl>()->get_BandIndex(&index));
    return index;
}

// The name that is loaded from these stored parts.
template<class... Parts> Ref<IUnknown> loaded(const Guid& classId, const Parts&... parts) {
    // The stream holds just the parts, without a class id, so the class to create comes from the
    // caller.
    const Ref<IBlobStream> stream = newMemoryStream();
    StreamWriter out(stream.get());
    // The C++ type of a part decides how it is written. Numbers keep the width of their type,
    // which is why callers spell out int32_t{2} or uint16_t{1}: another width would shift
    // everything after it.
    const auto put = [&](const auto& part) {
        // A part arrives as a const reference, and a reference type doesn't count as arithmetic,
        // so the qualifiers are removed first.
        if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(part)>>) out.put(part);
        else if constexpr (std::is_convertible_v<decltype(part), std::string_view>) out.text(part);
        else out.object(part.get());
    };
    (put(parts), ...);
    // Writing leaves the position at the end, where Load would find nothing to read.
    check(stream->Seek(0, IStream::FromStart, nullptr));
    const auto object = create<IPersistStream>(classId);
    check(object->Load(stream.get()));
    return object;
}

TEST_F(RasterNames, OpenTheirDatasetAgainAfterBeingStored) {
    checkPersisted(name);
    const Ref<IUnknown> stored = fromRecord(recordOf(name.get()));
    EXPECT_EQ(textOf(stored), "a.tif");
    EXPECT_EQ(pathOf(opened(stored)), path("a.tif"));

    // A new name that was told nothing can be created, but opening it must give exactly this
    // error. The literal is unsigned because its top bit is set, hence the cast to the signed
    // HRESULT.
    const auto lost = create<IName>(classes::RasterDatasetName);
    Ref<IUnknown> nothing;
    EXPECT_EQ(lost->Open(nothing.out()), static_cast<HRESULT>(0x8004800B));
}

TEST_F(RasterNames, ReadWhatOlderDocumentsHold) {
    Ref<IWorkspaceName> place;
    check(name.query<IDatasetName>()->get_WorkspaceName(place.out()));
    int32_t kind = 0;
    // Each call overwrites the shared kind. The comma makes sure that it is read after get_Kind
    // has filled it.
    const auto kindOf = [&](const Ref<IUnknown>& one) {
        return check(one.query<IRasterDatasetNameImpl>()->get_Kind(&kind)), kind;
    };
    // This form ends with the workspace name and says nothing of a kind, so the name must come out
    // as an ordinary raster that isn't a container.
    const Ref<IUnknown> second = loaded(classes::RasterDatasetName, int32_t{2}, "a.tif", "", "", "", place);
    EXPECT_EQ(textOf(second), "a.tif");
    EXPECT_EQ(kindOf(second), OrdinaryRaster);
    EXPECT_FALSE(second.query<IRasterDatasetContainerName>());
    // Two more numbers follow here. The last is the kind, and a product must also answer the
    // container interface.
    const Ref<IUnknown> fourth =
        loaded(classes::RasterDatasetName, int32_t{4}, "a", "", "", "", place, int32_t{-1}, int32_t{RasterProduct});
    EXPECT_TRUE(fourth.query<IRasterDatasetContainerName>());
    // A stored name without a version begins with the first text.
    EXPECT_EQ(textOf(loaded(classes::RasterDatasetName, "", "category", "", "", place)), "");

    // Both band names store the same uint16_t, so the text has to tell the band: Band_2 opens
    // index 1, and Band_3 below opens index 2, there without a version and without the dataset in
    // front.
    EXPECT_EQ(indexOf(opened(loaded(classes::RasterBandName, int32_t{1}, "a.tif\\Band_2", "", "", uint16_t{1}, name))),
              1);
    EXPECT_EQ(indexOf(opened(loaded(classes::RasterBandName, "Band_3", "", "", uint16_t{1}, name))), 2);
    // This stream ends after the texts. The name must load all the same and keep its text, though
    // it has no dataset to open.
    EXPECT_EQ(textOf(loaded(classes::RasterBandName, "Band_2", "", "")), "Band_2");
}

TEST_F(RasterNames, OfTheWebStandInTheFolderForTemporaryFiles) {
    // The first entry names its pair type, which the second one's braces then take on. An ordinary
    // folder is replaced by the temporary one, asked for at run time, while a .QSTAC path must
    // stay as it was stored.
    for (const auto& [folder, expected] : {std::pair{"/data/old", std::filesystem::temp_directory_path().string()},
                                           {"/data/x.QSTAC", "/data/x.QSTAC"}}) {
        const auto place = create<IWorkspaceName>(classes::WorkspaceName);
        check(place->put_PathName(Bstr(folder)));
        Ref<IWorkspaceName> found;
        Bstr path;
        check(loaded(classes::RasterDatasetName, int32_t{2}, "https://example.org/a.tif", "", "", "", place)
                  .query<IDatasetName>()
                  ->get_WorkspaceName(found.out()));
        check(found->get_PathName(path.out()));
        EXPECT_EQ(path.str(), expected);
    }
}

TEST_F(RasterNames, OfBandsOpenThem) {
    // Uses up the enumerator, so each call needs a fresh one. The names must come in band order,
    // with indexes 0, 1 and 2. A failed ASSERT leaves this lambda but not the test around it.
    const auto expectThree = [](const Ref<IEnumDatasetName>& all) {
        Ref<IDatasetName> one;
        for (int32_t i = 0; i < 3; ++i) {
            ASSERT_EQ(all->Next(one.out()), S_OK);
            checkPersisted(one);
            EXPECT_EQ(indexOf(opened(one)), i);
            Ref<INativeType> type;
            EXPECT_EQ(one.query<INativeTypeInfo>()->get_NativeType(type.out()), S_OK);
        }
        // Past the last name the answer is S_FALSE, which isn't an error code, and the reference
        // must come back empty.
        EXPECT_EQ(all->Next(one.out()), S_FALSE);
        EXPECT_FALSE(one);
    };
    // In many formats, bands share their names.
    Ref<IRasterDataset> alike;
    // The descriptions go into a copy, so that a.tif keeps the band names it was created with.
    std::filesystem::copy_file(path("a.tif"), path("b.tif"));
    DatasetHandle file(GDALDataset::Open(path("b.tif").c_str(), GDAL_OF_UPDATE));
    for (int band = 1; band <= 3; ++band) file->GetRasterBand(band)->SetDescription("rain");
    // Closing writes the descriptions to disk. It has to happen before the workspace opens b.tif.
    file.reset();
    check(workspace.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("b.tif"), alike.out()));
    // In the second dataset a lookup by text would find the same band for each name; expectThree
    // still wants three different indexes. Both ways to the band names are tried, the
    // RasterBandNames object and the subset names of the dataset's name.
    for (const Ref<IRasterDataset>& one : {dataset, alike}) {
        const auto names = create<IRasterBandNames>(classes::RasterBandNames);
        check(names->SetBandCollection(one.query<IRasterBandCollection>().get()));
        expectThree(names.query<IEnumDatasetName>());
        Ref<IName> whole;
        Ref<IEnumDatasetName> parts;
        check(one.query<IDataset>()->get_FullName(whole.out()));
        check(whole.query<IDatasetName>()->get_SubsetNames(parts.out()));
        expectThree(parts);
    }
}

// The bands {0, 1, 2}, complete and in file order, give the dataset itself. A changed order such
// as {2, 1, 0} or a part such as {0, 1} gives a raster that keeps the order asked for.
TEST_F(RasterNames, OfSomeBandsOpenTheDatasetOrARasterOverThem) {
    EXPECT_EQ(pathOf(bandsOpened({0, 1, 2})), path("a.tif"));
    for (const std::vector<int32_t>& wanted : {std::vector{2, 1, 0}, {0, 1}}) {
        const Ref<IUnknown> raster = bandsOpened(wanted);
        EXPECT_TRUE(raster.query<IGenericRaster>());
        const auto bands = raster.query<IRasterBandCollection>();
        int32_t count = 0;
        check(bands->get_Count(&count));
        ASSERT_EQ(count, static_cast<int32_t>(wanted.size()));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IRasterBand> band;
            check(bands->Item(i, band.out()));
            EXPECT_EQ(indexOf(band), wanted[static_cast<size_t>(i)]);
        }
    }
    EXPECT_THROW(bandsOpened({7}), Failure);
}

TEST_F(RasterNames, TellOfTheFilesWithoutOpeningThem) {
    // The companion's five bytes must be part of the size that the name reports, hence the + 5
    // below.
    replaceFile(path("a.tif.xml"), "12345");
    int64_t size = 0, time = 0;
    int32_t mode = 0;
    const auto facts = name.query<IDatasetNameFileStat3>();
    check(name.query<IDatasetNameFileSize>()->get_FileSize(&size));
    check(facts->get_StatTime64(2, &time));
    check(facts->get_StatMode(&mode));
    EXPECT_EQ(size, static_cast<int64_t>(std::filesystem::file_size(path("a.tif"))) + 5);
    EXPECT_GT(time, 0);
    EXPECT_EQ(mode, 6);
    // A size that was put is given back as it is, although the file on disk has another one.
    check(facts->put_StatSize64(7));
    check(facts->get_StatSize64(&size));
    EXPECT_EQ(size, 7);
}

TEST_F(RasterNames, LeadToTheDescriptionOfTheirDataset) {
    const auto metadata = name.query<IMetadata>();
    Ref<IPropertySet> description;
    check(metadata->get_Metadata(description.out()));
    setProperty(description.get(), "idinfo/title", "Hills");
    check(metadata->put_Metadata(description.get()));
    const Ref<IPropertySet> plain = newPropertySet();  // property sets have another stored form
    setProperty(plain.get(), "idinfo/title", "Hills");
    check(metadata->put_Metadata(plain.get()));
    const auto band = create<IRasterBandName>(classes::RasterBandName);
    // A band name has no description of its own: without a dataset name it fails, and once linked
    // to one it gives the title written through that name.
    EXPECT_EQ(band.query<IMetadata>()->get_Metadata(description.out()), E_FAIL);
    check(band->putref_RasterDatasetName(name.query<IDatasetName>().get()));
    check(band.query<IMetadata>()->get_Metadata(description.out()));
    EXPECT_EQ(property(description.get(), "idinfo/title").text(), "Hills");

    VARIANT_BOOL can = VARIANT_FALSE;
    check(name.query<IMetadataEdit>()->get_CanEditMetadata(&can));
    EXPECT_TRUE(can);
    // The description of a product is made from its data.
    check(name.query<IRasterDatasetNameImpl>()->put_Kind(RasterProduct));
    // The same name changes its answer with its kind, and put_Metadata must refuse in agreement
    // with it.
    check(name.query<IMetadataEdit>()->get_CanEditMetadata(&can));
    EXPECT_FALSE(can);
    EXPECT_EQ(metadata->put_Metadata(description.get()), E_FAIL);
}

TEST_F(RasterNames, OfOldDocumentsBecomeCurrentOnes) {
    Guid classId;
    // An object of the old class reports the current class id, the id under which a stored object
    // is found again, so storing it once more yields a current name.
    const auto old = create<IPersistStream>(classes::RasterDatasetName83);
    check(old->GetClassID(&classId));
    EXPECT_EQ(classId, classes::RasterDatasetName);
    Ref<IName> copy;
    // The legacy copy is the opposite case: it keeps the old id, and must still lead to a.tif
    // after a round trip through a record.
    check(name.query<IRasterDatasetNameImpl>()->get_LegacyName(copy.out()));
    check(copy.query<IPersistStream>()->GetClassID(&classId));
    EXPECT_EQ(classId, classes::RasterDatasetName83);
    EXPECT_EQ(pathOf(opened(fromRecord(recordOf(copy.get())))), path("a.tif"));
}

TEST_F(RasterNames, OfOldDocumentsMayMeanAnImageOfACatalog) {
    const auto city = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    check(city->Create(Bstr(path("City.qmd")), nullptr));
    // The first image added to the new catalog is the one expected below as OBJECTID=1.
    check(city->AddItems(newStringArray(std::vector{path("a.tif")}).get(), nullptr, nullptr, nullptr));
    Ref<IWorkspaceName> place;
    check(name.query<IDatasetName>()->get_WorkspaceName(place.out()));
    // One stored number varies between calls. With 2 the name loads and opens the catalog's image;
    // with 7 the loading itself must throw, as nothing is opened in that call.
    const auto old = [&](int32_t number) {
        return loaded(classes::RasterDatasetName83, int32_t{2}, "City.qmd", "", "", "", place, int32_t{0xFF00FA},
                      int32_t{1}, int32_t{1}, number, "Raster", int32_t{0});
    };
    EXPECT_EQ(pathOf(opened(old(2))), path("City.qmd/Raster.OBJECTID=1"));
    // Each of the three stored forms, record, XML and JSON, has to carry the link to the image,
    // not just the catalog's own name.
    for (const Ref<IUnknown>& again :
         {fromRecord(recordOf(old(2).get())), fromXml(toXml(old(2).get())), fromJson(toJson(old(2).get()))})
        EXPECT_EQ(pathOf(opened(again)), path("City.qmd/Raster.OBJECTID=1"));
    EXPECT_THROW(old(7), Failure);
}

}  // namespace
}  // namespace vexa
