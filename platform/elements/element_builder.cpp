// Creates the elements of a workspace and its datasets. In a list, a dataset that can't be opened gets an element with
// its name alone; when it was requested by itself, the failure is reported.
#include "platform/elements/element_builder.h"

#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/stream.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/pixel_type.h"
#include "platform/raster_store/path_tests.h"

namespace vexa {

// Turns workspaces and dataset names into data elements. For a dataset, elementOf first makes an
// element from the name, then fill opens the dataset and adds the parts that Wanted read from the
// options. Mosaic datasets are described by describeMosaic, others by the FillDataElement method
// of the object that maker creates. elementsOf does this for each name of a workspace and catches
// a Failure from fill, while BuildDatasetElement lets it end the call. describeCells stands
// outside the unnamed namespace because the header offers it to other code.
void describeCells(IUnknown* dataset, IDEMosaicDatasetImpl* element) {
    const auto pixels = queryAs<IRawBlocks>(dataset);
    Ref<IRasterInfo> info;
    // Up to here a missing interface or a failing call just leaves the element as it was. After
    // this line a failure is thrown by check.
    if (!pixels || failed(pixels->get_RasterInfo(info.out())) || !info) return;
    Ref<IPnt> cell;
    double width = 0, height = 0;
    rstPixelType type = 0;
    check(info->get_CellSize(cell.out()));
    check(cell->get_X(&width));
    check(cell->get_Y(&height));
    check(info->get_PixelType(&type));
    check(element->put_MeanCellWidth(width));
    check(element->put_MeanCellHeight(height));
    check(element->put_DataType(type));
    check(element->put_IsInteger(isInteger(type) ? VARIANT_TRUE : VARIANT_FALSE));
}

namespace {

// The parts a caller asks for, read once from the options. Without options the defaults hold:
// properties, but neither children nor metadata. So null options still make fill open the dataset.
struct Wanted {
    bool children = false, properties = true, metadata = false;

    explicit Wanted(IDEBrowseOptions* options) {
        if (!options) return;
        // Takes a pointer to the getter, so the three flags are read in one way: any value other
        // than VARIANT_FALSE counts as true.
        const auto ask = [&](HRESULT (IDEBrowseOptions::*get)(VARIANT_BOOL*)) {
            VARIANT_BOOL value = VARIANT_FALSE;
            check((options->*get)(&value));
            return value != VARIANT_FALSE;
        };
        children = ask(&IDEBrowseOptions::get_ExpandChildren);
        properties = ask(&IDEBrowseOptions::get_RetrieveFullProperties);
        metadata = ask(&IDEBrowseOptions::get_RetrieveMetadata);
    }
};

void place(const Ref<IDataElement>& element, const std::string& path, const std::string& type) {
    check(element->put_CatalogPath(Bstr(path)));
    check(element->put_Type(Bstr(type)));
}

// The dataset type is set first because it applies even when the dataset or the element has no
// geographic side, where the method returns early. A dataset that can't tell its extent or its
// spatial reference leaves that one unset and the other is still tried. Failing to store a value
// that was read is an error.
void describePlace(const Ref<IUnknown>& dataset, vexaDatasetType type, const Ref<IDataElement>& element) {
    const auto geoDataset = dataset.query<IGeoDataset>();
    const auto geoElement = element.query<IDEGeoDataset>();
    if (const auto kind = element.query<IDEDataset>()) check(kind->put_DatasetType(type));
    if (!geoDataset || !geoElement) return;
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    if (succeeded(geoDataset->get_Extent(extent.out()))) check(geoElement->putref_Extent(extent.get()));
    if (succeeded(geoDataset->get_SpatialReference(reference.out())))
        check(geoElement->putref_SpatialReference(reference.get()));
}

// Makes the element for the catalog inside a mosaic dataset. Its path is the path of the mosaic
// dataset joined with the catalog's own name, so it appears as something below the dataset. The
// type is DatasetFeatureClass since the catalog is read as a feature class.
Ref<IDataElement> catalogElement(const Ref<IFeatureClass>& catalog, const std::string& dataset) {
    const auto element = create<IDataElement>(classes::DERasterCatalog);
    Bstr name, id;
    Ref<IFields> fields;
    check(catalog.query<IDataset>()->get_Name(name.out()));
    check(catalog->get_OIDFieldName(id.out()));
    check(catalog->get_Fields(fields.out()));
    place(element, joinPath(dataset, name.str()), "Raster Catalog");
    describePlace(catalog, DatasetFeatureClass, element);
    const auto table = element.query<IDETable>();
    // HasOID is set without asking, and the name of the ID field read above goes with it.
    check(table->put_HasOID(VARIANT_TRUE));
    check(table->put_OIDFieldName(id));
    check(table->putref_Fields(fields.get()));
    check(element->put_FullPropsRetrieved(VARIANT_TRUE));
    return element;
}

// Reads the Name field of each row, in the order the cursor gives them. A catalog without such a
// field gives an empty list.
std::vector<std::string> itemNames(const Ref<IFeatureClass>& catalog) {
    Ref<ICursor> rows;
    Ref<IRow> row;
    int32_t field = -1;
    std::vector<std::string> names;
    check(catalog->FindField(Bstr("Name"), &field));
    if (field < 0) return names;
    check(catalog->Search(nullptr, rows.out()));
    // The end of the rows is a success code other than S_OK, which check passes through, so it
    // ends the loop. A failure is thrown instead and doesn't look like a short list.
    while (check(rows->NextRow(row.out())) == S_OK) {
        Variant name;
        check(row->get_Value(field, name.out()));
        // An unnamed item still adds an empty string, which keeps one entry for each row: three
        // rows with one unnamed give three entries.
        names.push_back(name.empty() ? std::string() : name.text());
    }
    return names;
}

// Needs an element that implements IDEMosaicDataset, which elementOf makes for a name that
// IsMosaicDataset accepts. The path is the catalog path of the dataset and is used to place the
// catalog below it.
void describeMosaic(const Ref<IMosaicDataset>& dataset, const std::string& path, bool withChildren,
                    const Ref<IDataElement>& element) {
    const auto mosaic = element.query<IDEMosaicDataset>();
    Ref<IFeatureClass> catalog;
    int32_t bands = 0;
    check(dataset->get_Catalog(catalog.out()));
    check(mosaic->putref_RasterCatalog(catalogElement(catalog, path).query<IDERasterCatalog>().get()));
    // The content is what the dataset writes when it saves itself, held as an array of bytes. A
    // dataset that can't be saved to a stream gets no content. The 0 tells Save not to clear the
    // dataset's changed flag, because this is only a copy for the element.
    if (const auto stored = dataset.query<IPersistStream>()) {
        const Ref<IBlobStream> stream = newMemoryStream();
        check(stored->Save(stream.get(), 0));
        check(mosaic->put_Content(Variant(SafeArray::of(bytesIn(*stream)))));
    }
    check(mosaic->put_Referenced(VARIANT_TRUE));  // images aren't copied
    // A mosaic dataset lists its items by name only, which takes one pass over the catalog and
    // opens no item.
    if (withChildren) check(mosaic->putref_ChildrenNames(newStringArray(itemNames(catalog)).get()));
    const auto all = dataset.query<IRasterBandCollection>();
    // The band count is optional: without a band collection, or when counting fails, it stays as
    // it was.
    if (all && succeeded(all->get_Count(&bands))) check(element.query<IDERasterDataset>()->put_BandCount(bands));
    describeCells(dataset.get(), element.query<IDEMosaicDatasetImpl>().get());
}

// Makes one child for each band, placed below the path of the dataset. The maker is passed in, so
// one object serves the whole loop. A band that fails ends the call, and no partial list is
// returned.
Ref<IArray> bandElements(const Ref<IUnknown>& dataset, const Ref<IWorkspaceDataElementsExtension>& maker,
                         const std::string& path) {
    const Ref<IArray> children = newArray();
    for (const Ref<IRasterBand>& band : bandsIn(dataset.get())) {
        Ref<IDataElement> element;
        Bstr name, category;
        check(maker->CreateDataElement(DatasetRasterBand, element.out()));
        check(band.query<IDataset>()->get_Name(name.out()));
        check(band.query<IDataset>()->get_Category(category.out()));
        place(element, joinPath(path, name.str()), category.str());
        describePlace(band, DatasetRasterBand, element);
        check(maker->FillDataElement(DatasetRasterBand, band.get(), element.get()));
        // Set for each band whatever the options said about properties, as the band has just been
        // filled.
        check(element->put_FullPropsRetrieved(VARIANT_TRUE));
        check(children->Add(element.get()));
    }
    return children;
}

// Keeps nothing between calls: what was requested is passed down as a Wanted.
class DataElementBuilder final : public Object<DataElementBuilder, IDataElementBuilder> {
public:
    static constexpr Guid clsid = classes::DataElementBuilder;
    static constexpr auto className = "DataElementBuilder";

    HRESULT BuildWorkspaceElement(IWorkspace* workspace, IDEBrowseOptions* options, IDataElement** element) override {
        if (!workspace || !element) return E_POINTER;
        *element = nullptr;
        return guarded([&] {
            const auto workspaceElement = create<IDataElement>(classes::DEWorkspace);
            const Wanted requestedParts(options);
            Bstr path, category;
            Ref<IName> name;
            check(workspace->get_PathName(path.out()));
            // A workspace that isn't also a dataset keeps an empty category and a null name, and
            // both are still put on the element below.
            if (const auto self = queryAs<IDataset>(workspace)) {
                check(self->get_Category(category.out()));
                check(self->get_FullName(name.out()));
            }
            place(workspaceElement, path.str(), category.str());
            check(workspaceElement.query<IDataElementImpl>()->putref_FullName(name.get()));
            check(workspaceElement->put_FullPropsRetrieved(VARIANT_TRUE));
            if (requestedParts.children) {
                // The same request goes down to the datasets, so expanding a workspace also
                // expands the bands of its raster datasets, and opens each dataset on the way.
                check(workspaceElement->putref_Children(elementsOf(workspace, requestedParts).get()));
                check(workspaceElement->put_ChildrenExpanded(VARIANT_TRUE));
            }
            return give(element, workspaceElement);
        });
    }
    HRESULT BuildDatasetElement(IWorkspace* workspace, IUnknown* name, IDEBrowseOptions* options,
                                IDataElement** element) override {
        if (!workspace || !name || !element) return E_POINTER;
        *element = nullptr;
        return guarded([&] {
            // The name comes as a plain IUnknown, so its kind is checked before any element is
            // made.
            const auto named = queryAs<IDatasetName>(name);
            if (!named) fail(E_INVALIDARG, "This is no name of a dataset.");
            const Wanted wanted(options);
            const Ref<IDataElement> made = elementOf(workspace, named);
            // No catch here, unlike in elementsOf: if the dataset can't be opened, the caller gets
            // the failure and the element stays null.
            fill(made, named, wanted);
            return give(element, made);
        });
    }
    HRESULT BuildDatasetElements(IWorkspace* workspace, IDEBrowseOptions* options, IArray** elements) override {
        if (!workspace || !elements) return E_POINTER;
        *elements = nullptr;
        return guarded([&] { return give(elements, elementsOf(workspace, Wanted(options))); });
    }

private:
    // Fills the element with what the name tells, without opening the dataset.
    Ref<IDataElement> elementOf(IWorkspace* workspace, const Ref<IDatasetName>& name) {
        Bstr folder, datasetName, category;
        Ref<IDataElement> element;
        Ref<IWorkspaceName> home;
        vexaDatasetType type = DatasetAny;
        check(name->get_Name(datasetName.out()));
        check(name->get_Category(category.out()));
        check(name->get_Type(&type));
        check(name->get_WorkspaceName(home.out()));
        // The name's own workspace decides the folder. The workspace passed in is used only when
        // the name has none, and then the full parent name below is null too.
        check(home ? home->get_PathName(folder.out()) : workspace->get_PathName(folder.out()));
        // What IsMosaicDataset finds in the name overrides the type the name reports. This must
        // come before CreateDataElement, since the type chooses the class of the element, and
        // before place, which takes its type text from it.
        if (IsMosaicDataset(datasetName.str())) type = DatasetMosaic;
        check(maker()->CreateDataElement(type, element.out()));
        place(element, joinPath(folder.str(), datasetName.str()),
              type == DatasetMosaic ? messageText(message::mosaicDataset) : category.str());
        // An element without this interface stays without the two names, and that is no error.
        if (const auto names = element.query<IDataElementImpl>()) {
            check(names->putref_FullName(name.query<IName>().get()));
            check(names->putref_FullParentName(home.query<IName>().get()));
        }
        return element;
    }
    // Opens the dataset and adds the requested parts to an element from elementOf. The path is
    // read back from the element, so elementOf must have placed it before.
    void fill(const Ref<IDataElement>& element, const Ref<IDatasetName>& name, const Wanted& requestedParts) {
        // With nothing requested, the dataset isn't opened at all and the element keeps just what
        // the name told.
        if (!requestedParts.properties && !requestedParts.children && !requestedParts.metadata) return;
        Ref<IUnknown> dataset;
        Bstr path;
        check(name.query<IName>()->Open(dataset.out()));
        check(element->get_CatalogPath(path.out()));
        const auto mosaic = dataset.query<IMosaicDataset>();
        if (requestedParts.properties) {
            // Whether it is a band is read from the element, whose class elementOf chose by the
            // type of the name. Whether it is a mosaic is read from the opened dataset and is
            // tested first. What is neither is filled as DatasetRaster.
            const bool isBand = static_cast<bool>(element.query<IDERasterBand>());
            const vexaDatasetType type = mosaic ? DatasetMosaic : isBand ? DatasetRasterBand : DatasetRaster;
            describePlace(dataset, type, element);
            if (mosaic) describeMosaic(mosaic, path.str(), requestedParts.children, element);
            else check(maker()->FillDataElement(type, dataset.get(), element.get()));
            check(element->put_FullPropsRetrieved(VARIANT_TRUE));
        }
        // Mosaic datasets are left out here, as describeMosaic gives them names of items in place
        // of band elements.
        if (requestedParts.children && !mosaic) {
            check(element->putref_Children(bandElements(dataset, maker(), path.str()).get()));
            check(element->put_ChildrenExpanded(VARIANT_TRUE));
        }
        Ref<IPropertySet> metadata;
        const auto described = dataset.query<IMetadata>();
        // Metadata is optional: a dataset that has none, or can't give it, leaves the element
        // without and raises no error. Failing to store metadata that was read is an error.
        if (requestedParts.metadata && described && succeeded(described->get_Metadata(metadata.out())) && metadata)
            check(element.query<IMetadata>()->put_Metadata(metadata.get()));
    }
    Ref<IArray> elementsOf(IWorkspace* workspace, const Wanted& requestedParts) {
        const Ref<IArray> elements = newArray();
        Ref<IEnumDatasetName> names;
        Ref<IDatasetName> name;
        check(workspace->get_DatasetNames(DatasetAny, names.out()));
        while (check(names->Next(name.out())) == S_OK) {
            // Stands before the try, so a name that can't even give an element ends the whole
            // list. Only what fails in fill is limited to its own dataset.
            const Ref<IDataElement> element = elementOf(workspace, name);
            try {
                fill(element, name, requestedParts);
            } catch (const Failure&) {
                // fill may have set the flag before it failed, for example when the properties
                // were read but a band was not, so it is put back to false. Values already set
                // stay on the element, which is still added to the list.
                check(element->put_FullPropsRetrieved(VARIANT_FALSE));
            }
            check(elements->Add(element.get()));
        }
        return elements;
    }
    // Creates a new object at each call, so a caller that needs it repeatedly should hold on to
    // it, as bandElements does.
    static Ref<IWorkspaceDataElementsExtension> maker() {
        return create<IWorkspaceDataElementsExtension>(classes::DERasterUtilities);
    }
};
REGISTER_CLASS(DataElementBuilder);

// The starting values equal the defaults of Wanted, so a new, unchanged object asks for the same
// parts as passing no options. A change to one set of defaults should be made in the other too.
class DEBrowseOptions final : public Object<DEBrowseOptions, IDEBrowseOptions> {
public:
    static constexpr Guid clsid = classes::DEBrowseOptions;
    static constexpr auto className = "DEBrowseOptions";

    PROPERTY(VARIANT_BOOL, ExpandChildren, children_);
    PROPERTY(VARIANT_BOOL, RetrieveFullProperties, properties_);
    PROPERTY(VARIANT_BOOL, RetrieveMetadata, metadata_);

private:
    bool children_ = false, properties_ = true, metadata_ = false;
};
REGISTER_CLASS(DEBrowseOptions);

// Carries one flag, false until set, and does nothing with it itself.
class ItemPathsOptions final : public Object<ItemPathsOptions, IItemPathsOptions> {
public:
    static constexpr Guid clsid = classes::ItemPathsOptions;
    static constexpr auto className = "ItemPathsOptions";

    PROPERTY(VARIANT_BOOL, WorkspaceOnly, workspaceOnly_);

private:
    bool workspaceOnly_ = false;
};
REGISTER_CLASS(ItemPathsOptions);

}  // namespace
}  // namespace vexa
