// The element of a mosaic dataset. It holds what tools ask before anybody opens the dataset; every other property is
// found by name in the dataset itself (mosaic_description.h).
#include "dataset/elements/mosaic_description.h"
#include "platform/elements/data_element.h"
#include "platform/elements/data_type.h"
#include "platform/elements/element_builder.h"

#include <vexa/mosaic.h>

#include "platform/raster_store/path_tests.h"
#include "platform/core/messages.h"
#include "platform/core/pack.h"

namespace vexa {
namespace {

// Describes a mosaic dataset from its path alone or from a full state, and completes itself when
// asked. The getters for cell sizes and for the integer flag go through lookUp, which opens the
// dataset while their value is missing. A property asked by name passes through describe: fixed
// answers first, then the base element, then a cached snapshot of the dataset, then the catalog's
// element. A new path or new content drops that snapshot. The value -9999 marks an integer flag
// that nobody has determined, since 0 and VARIANT_TRUE are real answers.
constexpr int16_t notKnown = -9999;

// The catalog of the mosaic dataset "City" is named "QMD_City_CAT".
std::string catalogOf(const std::string& dataset) { return "QMD_" + dataset + "_CAT"; }
// Undoes catalogOf. Prefix and suffix take 4 characters each, so "QMD_City_CAT", 12 long, gives
// the 4 characters from position 4, "City". Shorter names skip the cut, as size() - 8 is unsigned
// and would wrap. The result is wrapped again and compared, so a name of another pattern comes
// back unchanged.
std::string datasetOf(const std::string& catalog) {
    const std::string name = catalog.size() > 8 ? catalog.substr(4, catalog.size() - 8) : catalog;
    return catalogOf(name) == catalog ? name : catalog;
}

class DEMosaicDataset final
    : public DataElement<DEMosaicDataset, IDEMosaicDataset3, IDERasterDataset, GeoElement<DEMosaicDataset>,
                         IDEMosaicDatasetImpl, IDEMosaicDatasetGDBImpl, IGeodatabaseVersionSupportImpl, IItemPaths2> {
public:
    static constexpr Guid clsid = classes::DEMosaicDataset, typeId = classes::DEMosaicDatasetType;
    static constexpr auto className = "DEMosaicDataset";
    static constexpr Versions versions{-1, -1, -1, -1, 3, 4, 5, 5, 5, 5, 5, 6};
    static bool hides(const Guid& id) { return id == IXMLVersionSupport::iid; }

    struct State : ElementState, GeoState {
        Variant content;
        bool isReferenced = false;
        int32_t bandCount = 0;
        Ref<IDERasterCatalog> catalog;
        Ref<IStringArray> childrenNames;
        Ref<IDETable> table;
        // Has three states, notKnown, 0 and VARIANT_TRUE, so a bool wouldn't do.
        int16_t isInteger = notKnown;
        // A size of 0 means that it isn't known yet; lookUp replaces nothing but zeros here.
        double meanCellHeight = 0, meanCellWidth = 0;
        rstPixelType dataType = 0;

        State() { datasetType = DatasetMosaic; }
        // One list of fields serves reading and writing in each form; `a` tells which one is
        // running. In a stream the order of the calls is the layout, so existing data depends on
        // it.
        void fields(auto& a) {
            elementFields(a);
            geoFields(a);
            // From here on such an element has nothing but defaults, and writing them as text
            // would state them as facts, for instance a band count of 0.
            if (a.text && !fullPropsRetrieved) return;  // only the path is known
            a("Content", content);
            referencedField(a);
            a("BandCount", bandCount);
            a("RasterCatalog", catalog, {.since = 2, .type = "DERasterCatalog"});
            a("ChildrenNames", childrenNames, {.type = "StringArray"});
            a("AttributeTable", table, {.since = 4, .type = "DETable"});
            integerField(a);
            a("MeanCellHeight", meanCellHeight, {.since = 5});
            a("MeanCellWidth", meanCellWidth, {.since = 5});
            a("DataType", dataType, {.since = 6});
        }

    private:
        // The oldest documents store "Managed", the opposite of "Referenced".
        void referencedField(auto& a) {
            const bool isThere = a("Referenced", as<int16_t>(isReferenced));
            // Writing ends here, because the flip below would change the element just by saving
            // it.
            if (!a.reading) return;
            // A stream has no names, so the version decides: before 3 the value just read meant
            // "Managed". Elsewhere the name decides: "Managed" is tried if "Referenced" is absent,
            // and read into the same member. Either way, a "Managed" of true ends as isReferenced
            // = false.
            if (a.stream ? a.version < 3 : !isThere && a("Managed", isReferenced)) isReferenced = !isReferenced;
        }
        void integerField(auto& a) {
            // This is true for notKnown as well, as -9999 isn't 0. Hence a stream keeps the raw
            // number, a description shows -9999, and text leaves the field out while it's unknown.
            // When text is read without the field, the member stays notKnown.
            bool is = isInteger != 0;
            if (a.stream) a("IsInteger", isInteger, {.since = 5});
            else if (!a.text && isInteger == notKnown) a("IsInteger", isInteger);
            else if ((a.reading || isInteger != notKnown) && a("IsInteger", is)) isInteger = is ? VARIANT_TRUE : 0;
        }
    };
    State state;
    // A new state may name another dataset, for which the old snapshot can't answer.
    void afterStateChange() { description_.reset(); }

    // IDEMosaicDataset3
    HRESULT get_Content(VARIANT* content) override { return give(content, state.content); }
    // Even an empty content drops the snapshot, so the next name that needs the dataset reads it
    // afresh.
    HRESULT put_Content(VARIANT content) override {
        description_.reset();
        return keep(state.content, content);
    }
    PROPERTY(VARIANT_BOOL, Referenced, state.isReferenced);
    PROPERTY_OBJECT(IStringArray, ChildrenNames, state.childrenNames);
    PROPERTY_OBJECT(IDERasterCatalog, RasterCatalog, state.catalog);
    PROPERTY(BSTR, TextProperty, text_);
    PROPERTY_OBJECT(IUnknown, ObjectProperty, object_);
    PROPERTY_OBJECT(IDETable, AttributeTable, state.table);
    // Failures in lookUp don't reach the caller: if the dataset can't be opened, the getter gives
    // the value as it stands, here 0.
    HRESULT get_MeanCellHeight(double* height) override {
        lookUp(state.meanCellHeight == 0);
        return give(height, state.meanCellHeight);
    }
    HRESULT get_MeanCellWidth(double* width) override {
        lookUp(state.meanCellWidth == 0);
        return give(width, state.meanCellWidth);
    }
    // A size other than 0 that is put here counts as known, and no later lookup replaces it.
    HRESULT put_MeanCellHeight(double height) override { return keep(state.meanCellHeight, height); }
    HRESULT put_MeanCellWidth(double width) override { return keep(state.meanCellWidth, width); }
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override {
        lookUp(state.isInteger == notKnown);
        // If the lookup found nothing, the caller gets -9999. That isn't VARIANT_FALSE, so a plain
        // test for non-zero would take it as true.
        return give(integer, state.isInteger);
    }
    HRESULT put_IsInteger(VARIANT_BOOL integer) override { return keep(state.isInteger, integer); }

    // IDERasterDataset: the same for all mosaic datasets
    HRESULT get_Format(BSTR* format) override { return give(format, "QMD"); }
    // Setters of fixed properties accept the value and drop it. Code that copies raster properties
    // with checked calls would stop at an error here.
    HRESULT put_Format(BSTR) override { return S_OK; }
    HRESULT get_CompressionType(BSTR* type) override { return give(type, "None"); }
    HRESULT put_CompressionType(BSTR) override { return S_OK; }
    HRESULT get_SensorType(BSTR* type) override { return give(type, ""); }
    HRESULT put_SensorType(BSTR) override { return S_OK; }
    PROPERTY(int32_t, BandCount, state.bandCount);
    HRESULT get_Permanent(VARIANT_BOOL* permanent) override { return give(permanent, true); }
    HRESULT put_Permanent(VARIANT_BOOL) override { return S_OK; }

    // IDEMosaicDatasetImpl, IGeodatabaseVersionSupportImpl
    PROPERTY(int32_t, GeodatabaseVersion, databaseVersion_);
    // Until somebody puts another GeodatabaseVersion the limit is 1, so versions from 1 upwards
    // are supported.
    HRESULT get_IsSupportedAtGeodatabaseVersion(int32_t version, VARIANT_BOOL* supported) override {
        return give(supported, version >= databaseVersion_);
    }
    // The pixel type below uses the same method name with another parameter, and that would hide
    // the base's overload; so this one passes the call on.
    HRESULT get_DataType(IGPDataType** type) override { return DataElement::get_DataType(type); }
    PROPERTY(rstPixelType, DataType, state.dataType);

    // IItemPaths2
    HRESULT GetPaths(IStringArray** paths) override { return GetPathsWithOptions(nullptr, paths); }
    HRESULT ReplacePaths(IStringArray*, IStringArray*) override { return E_NOTIMPL; }
    HRESULT GetPathsWithOptions(IItemPathsOptions* options, IStringArray** paths) override {
        return guarded(paths, [&] {
            VARIANT_BOOL isWorkspaceOnly = VARIANT_FALSE;
            if (options) check(options->get_WorkspaceOnly(&isWorkspaceOnly));
            // The paths come from the content, not from the catalog path: the content is the
            // dataset's stored form, which is loaded into a new object that then names its own
            // database.
            const Ref<IBlobStream> stream = newBlobStream(state.content.list<uint8_t>());
            const auto dataset = create<IMosaicDataset>(classes::MosaicDataset);
            const auto stored = dataset.query<IPersistStream>();
            if (!stored) fail(E_FAIL, "The mosaic dataset can't be read from its stored form.");
            check(stored->Load(stream.get()));
            Bstr database, table;
            Ref<IFeatureClass> catalog;
            check(dataset.query<IRasterDataset>()->get_CompleteName(database.out()));
            // Returns before the catalog is asked for, as the database path is already enough.
            if (isWorkspaceOnly) return give(paths, newStringArray(std::vector{database.str()}));
            check(dataset->get_Catalog(catalog.out()));
            check(catalog.query<IDataset>()->get_Name(table.out()));
            // With the database "City.qmd" and the catalog "QMD_City_CAT" this gives
            // "City.qmd/City".
            return give(paths, newStringArray(std::vector{joinPath(database.str(), datasetOf(table.str()))}));
        });
    }

    HRESULT put_CatalogPath(BSTR path) override {
        description_.reset();  // it described another dataset
        return DataElement::put_CatalogPath(path);
    }
    // Refuses an empty text, a web address in any letter case and anything with "<" in it, as XML
    // has, before a member changes. The base gets the text last, so if the catalog refuses its new
    // path, the error leaves before the element takes its own.
    HRESULT SetAsText(BSTR text) override {
        return guarded([&] {
            const std::string path = bstrToUtf8(text), lower = lowerCase(path);
            for (const char* foreign : {"http://", "https://", "<"})
                if (path.empty() || lower.find(foreign) != std::string::npos)
                    fail(E_FAIL, "\"" + path + "\" isn't the path of a mosaic dataset.");
            // Moves the catalog along, as it lies in the same database.
            if (const auto catalog = state.catalog.query<IDataElement>()) {
                // A path that is itself a mosaic dataset is the home of the catalog:
                // "/other/Town.qmd" gives "/other/Town.qmd/QMD_Town_CAT". Otherwise the home is
                // the folder part of the path.
                const std::string home = IsMosaicDataset(path) ? path : splitPath(path).folder;
                check(catalog->put_CatalogPath(Bstr(joinPath(home, catalogOf(stemOf(path))))));
            }
            return DataElement::SetAsText(text);
        });
    }

    // Elements are equal if they describe the same kind of data in the same place; catalogs and contents aren't
    // compared.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        if (!other || !equal) return E_POINTER;
        *equal = VARIANT_FALSE;
        return guarded([&] {
            const auto same = implementation<DEMosaicDataset>(other);
            if (same) give(equal, bytesOf(stateToCompare()) == bytesOf(same->stateToCompare()));
        });
    }
    // A source of another class is refused before anything is copied.
    HRESULT Assign(IClone* source) override {
        return implementation<DEMosaicDataset>(source) ? DataElement::Assign(source) : E_INVALIDARG;
    }

protected:
    HRESULT describe(const std::string& name, VARIANT* value) override {
        const std::pair<const char*, Variant> own[] = {
            {"Format", "QMD"}, {"CompressionType", "None"}, {"SensorType", ""}, {"Permanent", true}};
        // These answers are the same for all mosaic datasets, so they need no access to the data;
        // names match in any letter case.
        for (const auto& [known, answer] : own)
            if (equalNoCase(name, known)) return *value = Variant(answer).detach(), S_OK;
        if (DataElement::describe(name, value) == S_OK) return S_OK;
        // The snapshot is taken at the first name that the element can't answer itself, and serves
        // later names until it's dropped.
        if (!description_) description_.emplace(state.catalogPath);
        // An empty result passes the name on to the catalog. A property that the dataset lacks
        // raises E_FAIL in find instead, so the catalog isn't asked for it.
        if (const auto found = description_->find(name)) return *value = Variant(*found).detach(), S_OK;
        const auto catalog = state.catalog.query<IGPDescribe>();
        return catalog ? catalog->Describe(Bstr(name), value) : S_OK;  // an unknown name leaves `value` as it is
    }

private:
    // Opens the dataset if a value is missing, and fills in missing values only. If it can't be opened, all stays as it
    // is.
    void lookUp(bool isMissing) {
        if (!isMissing || state.catalogPath.empty()) return;
        (void)guarded([&] {
            const auto dataset = create<IMosaicDataset>(classes::MosaicDataset);
            if (failed(dataset->Open(Bstr(state.catalogPath)))) return;
            // The values go into a scratch element first, because the caller may have put some
            // already. With a width of 30 put and a dataset of cells 2 by 4, the width stays 30
            // and the height becomes 4.
            const Ref<DEMosaicDataset> seen = make<DEMosaicDataset>();
            describeCells(dataset.get(), seen.get());
            if (state.meanCellHeight == 0) state.meanCellHeight = seen->state.meanCellHeight;
            if (state.meanCellWidth == 0) state.meanCellWidth = seen->state.meanCellWidth;
            if (state.isInteger == notKnown) state.isInteger = seen->state.isInteger;
            if (state.dataType == 0) state.dataType = seen->state.dataType;
        });
    }
    // Looks up first, so that an element that was asked for its cells equals one that wasn't. The
    // clearing is done on a copy, as the element itself must keep its content and catalog.
    State stateToCompare() {
        lookUp(state.isInteger == notKnown);
        State one = state;
        one.content = {};
        one.childrenNames = nullptr;
        one.catalog = nullptr;
        one.table = nullptr;
        return one;
    }
    static std::vector<uint8_t> bytesOf(const State& state) { return PersistedState<DEMosaicDataset>::bytesOf(state); }

    // Empty until describe needs the dataset, and again after each reset.
    std::optional<MosaicDescription> description_;
    // This and the next two members lie outside State, so IsEqual doesn't see them.
    std::string text_;
    Ref<IUnknown> object_;
    int32_t databaseVersion_ = 1;
};
REGISTER_CLASS(DEMosaicDataset);

// Element and type name each other: valueId here is the element's clsid, and the element's typeId
// is the clsid here. Both pairs must stay in step.
class DEMosaicDatasetType final : public DataElementType<DEMosaicDatasetType, IDEDatasetType, IDEGeoDatasetType,
                                                         IDERasterDatasetType, IDEMosaicDatasetType> {
public:
    static constexpr Guid clsid = classes::DEMosaicDatasetType, valueId = classes::DEMosaicDataset,
                          filterId{"55FE6609-1C3E-4837-B1DE-7871E3A9D2B1"};
    static constexpr auto className = "DEMosaicDatasetType", valueName = "DEMosaicDataset";
    static constexpr uint32_t displayName = message::mosaicDataset;
};
REGISTER_CLASS(DEMosaicDatasetType);

}  // namespace
}  // namespace vexa
