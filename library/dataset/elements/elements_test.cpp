// Elements and their types as hosts use them.
#include <vexa/data_elements.h>

#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

// A failed Describe is reported with the property's name but doesn't stop the test, which goes on
// with whatever the variant holds.
Variant described(const Ref<IUnknown>& element, const char* name) {
    Variant value;
    EXPECT_EQ(element.query<IGPDescribe>()->Describe(Bstr(name), value.out()), S_OK) << name;
    return value;
}

Ref<IGPDataType> typeNamed(const char* name) {
    Ref<IGPDataType> type;
    create<IGPDataTypeFactory>(classes::DERasterDataTypeFactory)->GetDataType(Bstr(name), type.out());
    return type;
}

TEST(DataElementTypes, AreListedAndFoundByName) {
    const auto factory = create<IGPDataTypeFactory>(classes::DERasterDataTypeFactory);
    Ref<IEnumGPName> names;
    Ref<IGPName> name;
    ASSERT_EQ(factory->GetDataTypeNames(names.out()), S_OK);
    // Next is called once for each pair, so the order of this table is checked along with the
    // names.
    for (const auto& [wanted, shown] : {std::pair{"DERasterDataset", "Raster Dataset"},
                                        {"DERasterBand", "Raster Band"},
                                        {"DEWCSCoverage", "WCS Coverage"},
                                        {"DEImageServer", "Image Service"},
                                        {"DEMosaicDataset", "Mosaic Dataset"},
                                        {"DEWMSMap", "WMS Map"},
                                        {"DEWMTS", "WMTS"}}) {
        SCOPED_TRACE(wanted);
        ASSERT_EQ(names->Next(name.out()), S_OK);
        Bstr text;
        ASSERT_EQ(name->get_Name(text.out()), S_OK);
        EXPECT_EQ(text.str(), wanted);
        Ref<IUnknown> opened;
        ASSERT_EQ(name.query<IName>()->Open(opened.out()), S_OK);
        const Ref<IGPDataType> type = typeNamed(wanted);
        EXPECT_TRUE(sameObject(opened.get(), type.get())) << "a thread has one of each";
        ASSERT_EQ(type->get_DisplayName(text.out()), S_OK);
        EXPECT_EQ(text.str(), shown);

        Ref<IGPValue> value;
        VARIANT_BOOL is = VARIANT_FALSE;
        // The path has an extension that belongs to none of these types, and each of them still
        // makes a value whose name is the last part of the path.
        ASSERT_EQ(type->CreateValue(Bstr("/data/town.abc"), value.out()), S_OK);
        EXPECT_EQ(described(value, "Name").text(), "town.abc");
        EXPECT_EQ(type->ValidateValue(value.get(), &is), S_OK);
        EXPECT_TRUE(is);
        Ref<IArray> filters;
        EXPECT_EQ(type.query<IGxFilterInfo>()->GetFilters(filters.out()), S_OK);
        EXPECT_FALSE(filters) << "no host, no filters";
    }
    // After the seventh name the list ends with S_FALSE, and the reference that still held that
    // name must come back empty.
    EXPECT_EQ(names->Next(name.out()), S_FALSE);
    EXPECT_FALSE(name);
    // Names are matched without regard to case, and both spellings must lead to the same object,
    // not to two equal ones.
    EXPECT_TRUE(sameObject(typeNamed("demosaicdataset").get(), typeNamed("DEMosaicDataset").get()));
    Ref<IGPDataType> none;
    EXPECT_EQ(factory->GetDataType(Bstr("DERasterCatalog"), none.out()), E_FAIL);
}

TEST(DataElementTypes, LeaveAddressesOfTheWebToOthers) {
    for (const auto& [type, text, result] : {std::tuple{"DEWMTS", "see HTTP://maps/x", E_FAIL},
                                             {"DEWMSMap", "https://maps/x", S_OK},
                                             {"DEImageServer", "https://maps/a/imageserver", E_FAIL},
                                             {"DEImageServer", "https://maps/a", S_OK},
                                             {"DEImageServer", "Servers/a/ImageServer", S_OK},
                                             {"DEMosaicDataset", "a<b", E_FAIL},
                                             {"DEMosaicDataset", "", E_FAIL}}) {
        Ref<IGPValue> value;
        EXPECT_EQ(typeNamed(type)->CreateValue(Bstr(text), value.out()), result) << type << " " << text;
        // The value must agree with the result code: it is set on S_OK and empty after a failure.
        EXPECT_EQ(static_cast<bool>(value), result == S_OK);
    }
}

TEST(ServiceElements, AreStoredWithoutWhatHostsKeepWithThem) {
    // The number beside each class is the first version that supports it. DEWMSMap, for instance,
    // must answer no for 4 and yes for 5.
    for (const auto& [classId, first] : {std::pair{classes::DEWMTS, 3},
                                         {classes::DEWCSCoverage, 3},
                                         {classes::DEWMSMap, 5},
                                         {classes::DEImageServer, 3}}) {
        const auto service = create<IDEServerObject>(classId);
        // A new element counts as unchanged. The setters below must turn IsDirty from S_FALSE to
        // S_OK, since hosts decide by it whether to save.
        EXPECT_EQ(service.query<IPersistStream>()->IsDirty(), S_FALSE);
        check(service->put_URL(Bstr("https://maps.example/rest?f=json")));
        check(service->put_ServerObjectType(Bstr("Maps")));
        check(service.query<IDataElement>()->put_CatalogPath(Bstr("Servers/Town")));
        const Ref<IPropertySet> metadata = newPropertySet();
        setProperty(metadata.get(), "idinfo/title", "Town");
        check(service.query<IMetadata>()->put_Metadata(metadata.get()));
        EXPECT_EQ(service.query<IPersistStream>()->IsDirty(), S_OK);
        checkPersisted(service);
        Ref<IPropertySet> back;
        // Metadata must survive the way through XML, in contrast to the service code further
        // below, which is dropped when the element is stored.
        check(fromXml(toXml(service.get())).query<IMetadata>()->get_Metadata(back.out()));
        EXPECT_EQ(property(back.get(), "idinfo/title").text(), "Town");
        VARIANT_BOOL before = VARIANT_TRUE, then = VARIANT_FALSE;
        check(service.query<IDocumentVersionSupport>()->IsSupportedAtVersion(first - 1, &before));
        check(service.query<IDocumentVersionSupport>()->IsSupportedAtVersion(first, &then));
        EXPECT_TRUE(!before && then);
    }
    const auto image = create<IDEImageServer2>(classes::DEImageServer);
    const Ref<IPropertySet> kept = newPropertySet();
    // The object and the code belong to the running host. A clone carries both, and it refers to
    // the very same object instead of copying it, but a stored record leaves the code out.
    check(image->putref_ObjectProperty2(kept.get()));
    check(image->put_ServiceCode(7));
    Ref<IClone> copy;
    Ref<IUnknown> object;
    int32_t code = 0;
    check(image.query<IClone>()->Clone(copy.out()));
    check(copy.query<IDEImageServer>()->get_ObjectProperty2(object.out()));
    check(copy.query<IDEImageServer>()->get_ServiceCode(&code));
    EXPECT_TRUE(sameObject(object.get(), kept.get()) && code == 7);
    // The variable still holds 7 from the clone, so the 0 below must come from the element that
    // was read back.
    check(fromRecord(recordOf(image.get())).query<IDEImageServer>()->get_ServiceCode(&code));
    EXPECT_EQ(code, 0);
}

TEST(ServiceElements, NameTheViewOfAnImageService) {
    // The first two texts are put into the element, and the last two are what its getters must
    // then return.
    struct Case {
        const char *url, *view, *wholeUrl, *viewFound;
    };
    // The view is joined to the URL with "?", or with "&" if there is a query already. A view that
    // the URL names itself is not replaced in the URL, but the ViewID that was put still wins in
    // get_ViewID: the third row keeps viewID=5 and answers 12. The key is found in any case, yet
    // previewID is not taken for viewID. Special characters are escaped in the URL and restored in
    // the view, as "a&b=c d" and "a%26b%3Dc%20d" show.
    for (const Case& one : {Case{"https://m/a", "12", "https://m/a?viewID=12", "12"},
                            {"https://m/a?f=json", "12", "https://m/a?f=json&viewID=12", "12"},
                            {"https://m/a?viewID=5&f=json", "12", "https://m/a?viewID=5&f=json", "12"},
                            {"https://m/a?f=json&viewid=5&x=1", "", "https://m/a?f=json&viewid=5&x=1", "5"},
                            {"https://m/a?viewID=", "", "https://m/a?viewID=", ""},
                            {"?a", "1", "?a?viewID=1", "1"},
                            {"https://m/a?previewID=5", "12", "https://m/a?previewID=5&viewID=12", "12"},
                            {"https://m/a?previewID=5", "", "https://m/a?previewID=5", ""},
                            {"https://m/a?previewID=5&viewID=6", "", "https://m/a?previewID=5&viewID=6", "6"},
                            {"https://m/a", "a&b=c d", "https://m/a?viewID=a%26b%3Dc%20d", "a&b=c d"},
                            {"https://m/a?viewID=a%26b", "", "https://m/a?viewID=a%26b", "a&b"}}) {
        const auto image = create<IDEImageServer2>(classes::DEImageServer);
        Bstr url, view;
        // The URL is put before the view here, and both are read only after both are set, so the
        // getters have to combine the two.
        check(image.query<IDEServerObject>()->put_URL(Bstr(one.url)));
        check(image->put_ViewID(Bstr(one.view)));
        check(image.query<IDEServerObject>()->get_URL(url.out()));
        check(image->get_ViewID(view.out()));
        EXPECT_EQ(url.str(), one.wholeUrl);
        EXPECT_EQ(view.str(), one.viewFound);
    }

    // The view in one URL must not stay for the next URL.
    const auto image = create<IDEImageServer2>(classes::DEImageServer);
    Bstr url, view;
    check(image.query<IDEServerObject>()->put_URL(Bstr("https://m/a?viewID=5")));
    // Reading the view between the two URLs matters. A getter that remembered the 5 it found in
    // the first URL would add it to the second one or return it again.
    check(image->get_ViewID(view.out()));
    check(image.query<IDEServerObject>()->put_URL(Bstr("https://m/b")));
    check(image.query<IDEServerObject>()->get_URL(url.out()));
    check(image->get_ViewID(view.out()));
    EXPECT_EQ(url.str(), "https://m/b");
    EXPECT_EQ(view.str(), "");
}

// Writes small rasters into the test's folder and gets their elements the way a host does, by name
// from the workspace.
struct RasterElements : TestFolder {
    Ref<IWorkspace> workspace() {
        Ref<IWorkspace> opened;
        check(
            create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, opened.out()));
        return opened;
    }
    // The raster has 5 columns of width 2 that start at x = 100 and 3 rows of height 4 that go
    // down from y = 200. That makes its extent 100 to 110 by 188 to 200, which the tests compare
    // with.
    void write(const char* name, const char* format, rstPixelType type, int32_t bands) {
        RasterWriter(path(name), formatNamed(format),
                     {.columns = 5,
                      .rows = 3,
                      .bands = bands,
                      .type = type,
                      .transform = std::array<double, 6>{100, 2, 0, 200, 0, -4},
                      .reference = SpatialReference::fromCode(32633)})
            .finish();
    }
    // Finds the dataset's name first and then has the same workspace make an element from it. The
    // options decide whether bands are listed as children and whether the file's properties are
    // read.
    Ref<IDataElement> element(const char* name, IDEBrowseOptions* options = nullptr) {
        const Ref<IWorkspace> home = workspace();
        Ref<IDatasetName> found;
        Ref<IDataElement> made;
        check(home.query<IWorkspaceNameImpl2>()->FindName(nullptr, Bstr(name), DatasetRaster, found.out()));
        EXPECT_TRUE(found) << name;
        check(home.query<IWorkspaceDataElements2>()->get_DatasetElement(found.get(), options, made.out()));
        return made;
    }
    static Ref<IDEBrowseOptions> options(bool children, bool properties) {
        const auto made = create<IDEBrowseOptions>(classes::DEBrowseOptions);
        check(made->put_ExpandChildren(children ? VARIANT_TRUE : VARIANT_FALSE));
        check(made->put_RetrieveFullProperties(properties ? VARIANT_TRUE : VARIANT_FALSE));
        return made;
    }
};

TEST_F(RasterElements, TellWhatTheirFilesHold) {
    write("a.tif", "TIFF", PT_U8, 3);
    write("b.img", "IMAGINE Image", PT_F32, 1);
    const Ref<IDataElement> colours = element("a.tif", options(true, true).get());
    // The property is asked for in lower case here and as "CatalogPath" further below. Describe
    // must accept both.
    EXPECT_EQ(described(colours, "catalogpath").text(), path("a.tif"));
    EXPECT_EQ(described(colours, "Format").text(), "TIFF");
    EXPECT_EQ(described(colours, "BandCount").as<int32_t>(), 3);
    EXPECT_TRUE(described(colours, "Permanent").as<bool>());
    // From the transform: 100 + 5 * 2 = 110 on the right and 200 - 3 * 4 = 188 at the bottom.
    EXPECT_EQ(boxOf(described(colours, "Extent").object<IEnvelope>().get()), (Box2{100, 188, 110, 200}));
    EXPECT_EQ(systemOf(described(colours, "SpatialReference").object<ISpatialReference>().get()).code(), 32633);
    // The variant goes in with 7 and must come out with it, since an unknown property gives
    // S_FALSE and leaves the caller's value as it was.
    Variant untouched(7);
    EXPECT_EQ(colours.query<IGPDescribe>()->Describe(Bstr("NoSuchThing"), const_cast<VARIANT*>(&untouched.get())),
              S_FALSE);
    EXPECT_EQ(untouched.as<int32_t>(), 7);
    checkPersisted(colours);

    Ref<IArray> bands;
    check(colours->get_Children(bands.out()));
    const auto each = objectsOf<IDataElement>(bands.get());
    ASSERT_EQ(each.size(), 3u);
    // Bands are numbered from one in their paths, so the child at index 1 is Band_2.
    EXPECT_EQ(described(each[1], "CatalogPath").text(), path("a.tif/Band_2"));
    EXPECT_EQ(described(each[1], "Width").as<int32_t>(), 5);
    EXPECT_EQ(described(each[1], "Height").as<int32_t>(), 3);
    EXPECT_EQ(described(each[1], "MeanCellWidth").as<double>(), 2);
    // The cell height is given as a positive length although the transform has -4 for rows that
    // run downwards.
    EXPECT_EQ(described(each[1], "MeanCellHeight").as<double>(), 4);
    EXPECT_EQ(described(each[1], "TableKind").as<int32_t>(), ValueTable);
    int32_t columns = 0;
    check(described(each[1], "Fields").object<IFields>()->get_FieldCount(&columns));
    EXPECT_EQ(columns, 2) << "the values and their counts, which nobody has counted";

    // A raster of floating point values is the counterpart to the one of bytes: its band has no
    // value table, and so no fields either.
    const Ref<IDataElement> heights = element("b.img", options(true, true).get());
    check(heights->get_Children(bands.out()));
    const auto band = objectsOf<IDataElement>(bands.get()).at(0);
    EXPECT_FALSE(described(band, "IsInteger").as<bool>());
    EXPECT_EQ(described(band, "TableKind").as<int32_t>(), NoValueTable);
    EXPECT_FALSE(described(band, "Fields").object());
}

TEST_F(RasterElements, AreMadeByTheTypeOfADataset) {
    write("a.tif", "TIFF", PT_U8, 1);
    const auto maker = create<IWorkspaceDataElementsExtension>(classes::DERasterUtilities);
    Ref<IDataElement> made;
    // The kind of dataset alone decides the class of the element. The loop leaves the mosaic
    // element in `made`, and the calls of FillDataElement below work on that one.
    for (const auto& [type, classId] : {std::pair{DatasetRaster, classes::DERasterDataset},
                                        {DatasetRasterBand, classes::DERasterBand},
                                        {DatasetMosaic, classes::DEMosaicDataset}}) {
        Guid id;
        ASSERT_EQ(maker->CreateDataElement(type, made.out()), S_OK);
        check(made.query<IClassID>()->get_ClassID(&id));
        EXPECT_EQ(id, classId);
    }
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(path("a.tif"))));
    EXPECT_EQ(maker->FillDataElement(DatasetRaster, dataset.get(), made.get()), S_OK) << "it isn't for this, and stays";
    EXPECT_EQ(maker->FillDataElement(DatasetRasterBand, dataset.get(), made.get()), E_POINTER)
        << "a dataset is no band";
    // A table is neither made nor filled by this class. The failed creation must also empty
    // `made`, which held an element until then.
    EXPECT_EQ(maker->FillDataElement(DatasetTable, dataset.get(), made.get()), E_FAIL);
    EXPECT_EQ(maker->CreateDataElement(DatasetTable, made.out()), E_FAIL);
    EXPECT_FALSE(made);
}

TEST_F(RasterElements, OfAWorkspaceIncludeWhatCantBeOpened) {
    write("a.tif", "TIFF", PT_U8, 1);
    // Three bytes are the beginning of a TIFF header and no more, so the file is listed by its
    // name but can't be opened. The stream is a temporary and closes at the end of this statement,
    // before the folder is read.
    std::ofstream(path("broken.tif")) << "II*";
    Ref<IDataElement> folder;
    check(workspace().query<IWorkspaceDataElements2>()->get_WorkspaceElement(options(true, true).get(), folder.out()));
    Ref<IArray> datasets;
    check(folder->get_Children(datasets.out()));
    // A map makes the comparison independent of the order in which the workspace lists its
    // datasets. The broken file must be present with the flag off, not left out.
    std::map<std::string, bool> isKnown;
    for (const auto& one : objectsOf<IDataElement>(datasets.get()))
        isKnown[described(one, "Name").text()] = described(one, "FullPropsRetrieved").as<bool>();
    EXPECT_EQ(isKnown, (std::map<std::string, bool>{{"a.tif", true}, {"broken.tif", false}}));
    checkPersisted(folder);

    // If no properties are asked for, no file is opened.
    EXPECT_FALSE(described(element("a.tif", options(false, false).get()), "FullPropsRetrieved").as<bool>());
}

}  // namespace
}  // namespace vexa
