// The name of some bands of a dataset. It opens the dataset itself if these are all of its bands in their order, else a
// raster over them.
#include "dataset/basic_raster_name.h"
#include "platform/com/activation.h"
#include "platform/core/containers.h"

#include <numeric>

namespace vexa {
namespace {

// One list of fields serves for reading as well as writing, because the argument decides what
// happens to each member. Changing a name or the order of the fields changes the stored form.
struct BandCollectionNameState {
    std::string nameString;
    Ref<IName> dataset;
    Ref<ILongArray> bands;  // null: all of them
    void fields(auto& a) {
        a("NameString", nameString);
        a("DatasetName", dataset, {.type = "RasterDatasetName"});
        a("BandIDs", bands, {.type = "LongArray"});
    }
};

// Stands in for a dataset's name: the members of IDatasetName go to the wrapped name, while the
// name string and the band list belong to this object. Nothing is opened or compared with the
// dataset's bands until Open.
class RasterBandCollectionName final
    : public Object<RasterBandCollectionName, IName, IDatasetName, IRasterBandCollectionName,
                    StreamForm<RasterBandCollectionName>, VersionForm<RasterBandCollectionName>,
                    XmlForm<RasterBandCollectionName>, JsonForm<RasterBandCollectionName>> {
public:
    static constexpr Guid clsid = classes::RasterBandCollectionName;
    static constexpr auto className = "RasterBandCollectionName";
    static constexpr Versions versions{-1, -1, -1, -1, 1};
    using State = BandCollectionNameState;
    State state;

    // Only this object's own text changes; put_Name, in contrast, changes the name of the dataset.
    HRESULT put_NameString(BSTR text) override {
        if (!text) return E_POINTER;
        return keep(state.nameString, text);
    }
    HRESULT get_NameString(BSTR* text) override { return give(text, state.nameString); }
    HRESULT Open(IUnknown** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        // The band list alone can't be opened, so a name without a dataset fails here.
        if (!state.dataset) return E_FAIL;
        return guarded([&] {
            Ref<IUnknown> dataset;
            check(state.dataset->Open(dataset.out()));
            // Needed besides the check of the result: an Open can answer S_FALSE without an
            // object, as RasterBandName::Open does when it has no dataset.
            if (!dataset) fail(E_FAIL, "The dataset of the bands can't be opened.");
            // A null list skips the comparison altogether. An empty list isn't null: for a dataset
            // with bands it gives a raster without any.
            return give(object, state.bands ? chosenBands(dataset) : dataset);
        });
    }

    // This and the following members keep no copy. A setter changes the wrapped name object
    // itself, so others that hold the same object see the change too.
    HRESULT get_Name(BSTR* name) override { return forward(state.dataset, &IDatasetName::get_Name, name); }
    HRESULT put_Name(BSTR name) override { return forward(state.dataset, &IDatasetName::put_Name, name); }
    HRESULT get_Type(vexaDatasetType* type) override { return forward(state.dataset, &IDatasetName::get_Type, type); }
    HRESULT get_Category(BSTR* category) override {
        return forward(state.dataset, &IDatasetName::get_Category, category);
    }
    HRESULT put_Category(BSTR category) override {
        return forward(state.dataset, &IDatasetName::put_Category, category);
    }
    HRESULT get_WorkspaceName(IWorkspaceName** name) override {
        return forward(state.dataset, &IDatasetName::get_WorkspaceName, name);
    }
    HRESULT putref_WorkspaceName(IWorkspaceName* name) override {
        return forward(state.dataset, &IDatasetName::putref_WorkspaceName, name);
    }
    HRESULT get_SubsetNames(IEnumDatasetName** names) override {
        return forward(state.dataset, &IDatasetName::get_SubsetNames, names);
    }

    PROPERTY_OBJECT(IName, DatasetName, state.dataset);
    PROPERTY_OBJECT(ILongArray, BandIDs, state.bands);

private:
    // Expects state.bands to be set, which Open ensures. The indices count from zero: for a
    // dataset of three bands {0, 1, 2} returns the dataset itself, while {0, 1}, {2, 1, 0} and {0,
    // 0, 1} each build a new raster.
    Ref<IUnknown> chosenBands(const Ref<IUnknown>& dataset) const {
        const auto datasetBands = dataset.query<IRasterBandCollection>();
        // Reached only with a band list; without one, Open returns the dataset even if it offers
        // no band collection.
        if (!datasetBands) fail(E_FAIL, "The dataset has no bands.");
        int32_t count = 0;
        check(datasetBands->get_Count(&count));
        const std::vector<int32_t> chosenIndices = valuesOf(state.bands.get());
        std::vector<int32_t> inOrder(static_cast<size_t>(count));
        std::iota(inOrder.begin(), inOrder.end(), 0);
        if (chosenIndices == inOrder) return dataset;

        const auto raster = create<IRasterBandCollection>(classes::GenericRaster);
        for (const int32_t index : chosenIndices) {
            Ref<IRasterBand> band;
            // The index goes to the dataset unchecked, so the dataset decides about one that is
            // negative or too large. A missing band ends the whole operation instead of being left
            // out.
            check(datasetBands->Item(index, band.out()));
            if (!band) fail(E_FAIL, "The dataset has no band " + std::to_string(index) + ".");
            // Appending in list order makes band i of the raster the dataset's band
            // chosenIndices[i]; with {2, 0} its first band is the dataset's third.
            check(raster->AppendBand(band.get()));
        }
        return raster;
    }
};
REGISTER_CLASS(RasterBandCollectionName);

}  // namespace
}  // namespace vexa
