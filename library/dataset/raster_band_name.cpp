// The name of a band: the dataset's name and the band's own, separated by a backslash.
#include "dataset/basic_raster_name.h"
#include "platform/core/enumerator.h"
#include "platform/raster_core/bands_in.h"

namespace vexa {
namespace {

// Adds an optional dataset to the common state. While there is a dataset, the workspace is derived
// from it and isn't stored; only a name without a dataset stores its workspace.
struct RasterBandNameState : RasterNameState {
    Ref<IDatasetName> dataset;

    void fields(auto& a) {
        texts(a);
        // Only an argument with a member "in", such as the loader in Load, can run out of data, so
        // this test isn't compiled for others.
        if constexpr (requires { a.in; })
            if (isAtEnd(a.in.stream())) return;  // some old names end here, without a dataset
        // On writing, the flag tells whether a dataset follows. On reading, the stored flag
        // replaces this first value, so the same branches serve both ways.
        uint16_t isOfDataset = dataset ? 1 : 0;
        a("IsOfDataset", isOfDataset);
        if (isOfDataset) {
            a("RasterDatasetName", dataset);
            if (!dataset) fail(E_FAIL, "The band's dataset has no name.");
            takeWorkspace();
        } else {
            // Load starts from a copy of the current state, so a dataset from before must be
            // dropped here.
            dataset = nullptr;
            a("WorkspaceName", workspace);
        }
    }
    // Without a dataset the workspace stays as it is.
    void takeWorkspace() {
        if (dataset) vexa::check(dataset->get_WorkspaceName(workspace.out()));
    }
    static bool isAtEnd(IStream* stream) {
        uint64_t size = 0, position = 0;
        vexa::check(stream->GetSize(&size));
        // Moving by zero bytes reports the position without changing it.
        vexa::check(stream->Seek(0, IStream::FromCurrent, &position));
        return position >= size;
    }
};

// Finds its band by name, not by index: the dataset is opened through its own name and then asked
// for the last part of this one. Metadata and native type come from the dataset's name, so getting
// them opens nothing.
class RasterBandName final : public Object<RasterBandName, BasicRasterName<RasterBandName>, StreamForm<RasterBandName>,
                                           IRasterBandName, IMetadata, IMetadataEdit, INativeTypeInfo> {
public:
    static constexpr Guid clsid = classes::RasterBandName;
    static constexpr auto className = "RasterBandName";
    static constexpr vexaDatasetType datasetType = DatasetRasterBand;
    static constexpr Versions versions{1};
    using VersionWord = int32_t;
    using State = RasterBandNameState;
    State state;

    HRESULT Load(IStream* stream) override {
        return guarded([&] {
            StreamReader in(stream);
            // Older names have no version number: they begin with the first text.
            if (in.get<int32_t>() != 1) check(stream->Seek(-4, IStream::FromCurrent, nullptr));
            // Loading into a copy leaves the current state untouched if the stream turns out to be
            // damaged or too short.
            State fresh = state;
            StreamLoader loader{in, 1};
            fresh.fields(loader);
            state = fresh;
        });
    }

    HRESULT Open(IUnknown** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        // S_FALSE is a success code, so callers have to compare with S_OK or test the object for
        // null.
        if (!state.dataset) return S_FALSE;
        return guarded([&] {
            Ref<IUnknown> dataset;
            Ref<IRasterBand> band;
            check(forward(state.dataset, &IName::Open, dataset.out()));
            check(forward(dataset, &IRasterBandCollection::get_BandByName, static_cast<BSTR>(Bstr(ownName())),
                          band.out()));
            if (!band) fail(E_FAIL, "The dataset has no band \"" + ownName() + "\".");
            check(band->SelectSubset(-1));
            return give(object, Ref<IUnknown>(band));
        });
    }

    HRESULT get_RasterDatasetName(IDatasetName** name) override { return give(name, state.dataset); }
    // The dataset must be stored first, as takeWorkspace reads the workspace from it. Passing null
    // removes the dataset but keeps the last workspace.
    HRESULT putref_RasterDatasetName(IDatasetName* name) override {
        return guarded([&] {
            state.dataset = Ref(name);
            state.takeWorkspace();
        });
    }

    // IRasterBandName declares the next two operations as well.
    HRESULT put_NameString(BSTR text) override { return BasicRasterName::put_NameString(text); }
    HRESULT get_NameString(BSTR* text) override { return BasicRasterName::get_NameString(text); }

    HRESULT get_Metadata(IPropertySet** metadata) override {
        return forward(state.dataset, &IMetadata::get_Metadata, metadata);
    }
    HRESULT put_Metadata(IPropertySet* metadata) override {
        return forward(state.dataset, &IMetadata::put_Metadata, metadata);
    }
    HRESULT Synchronize(int32_t action, int32_t value) override {
        Ref<IUnknown> band;
        // Unlike the metadata calls above, this one opens the band itself. Comparing with S_OK
        // also turns the S_FALSE of a name without a dataset into E_FAIL; other errors of Open
        // become E_FAIL as well.
        return Open(band.out()) == S_OK ? forward(band, &IMetadata::Synchronize, action, value) : E_FAIL;
    }
    HRESULT get_CanEditMetadata(VARIANT_BOOL* can) override {
        return forward(state.dataset, &IMetadataEdit::get_CanEditMetadata, can);
    }
    HRESULT get_NativeType(INativeType** type) override {
        return forward(state.dataset, &INativeTypeInfo::get_NativeType, type);
    }

private:
    // A slash separates the two names only if there is no backslash: otherwise it may be part of the band's name.
    std::string ownName() const {
        const char* separator = state.name.find('\\') == std::string::npos ? "/" : "\\";
        // "scene.tif\Red/NIR" gives "Red/NIR", and "scene.tif/Red" gives "Red". Without a
        // separator find_last_of returns npos, which plus one wraps to 0, so the whole name is the
        // band's.
        return state.name.substr(state.name.find_last_of(separator) + 1);
    }
};
REGISTER_CLASS(RasterBandName);

// Lists the names of a collection's bands as they are when SetBandCollection is called. Bands
// added later appear only after another call.
class RasterBandNames final : public Object<RasterBandNames, IEnumDatasetName, IRasterBandNames> {
public:
    static constexpr Guid clsid = classes::RasterBandNames;
    static constexpr auto className = "RasterBandNames";

    HRESULT SetBandCollection(IRasterBandCollection* bands) override {
        if (!bands) return E_INVALIDARG;
        return guarded([&] {
            std::vector<Ref<IDatasetName>> names;
            for (const Ref<IRasterBand>& band : bandsIn(bands)) {
                Ref<IName> name;
                check(forward(band, &IDataset::get_FullName, name.out()));
                names.push_back(name.query<IDatasetName>());
            }
            // Replaced only once all names are collected, so a band that fails to give its name
            // leaves the former list in place.
            names_ = enumerate<IEnumDatasetName>(std::move(names));
        });
    }
    HRESULT Next(IDatasetName** name) override { return names_->Next(name); }
    HRESULT Reset() override { return names_->Reset(); }

private:
    // Starts as an empty list so that Next and Reset have an object to call before any collection
    // is set.
    Ref<IEnumDatasetName> names_ = enumerate<IEnumDatasetName>();
};
REGISTER_CLASS(RasterBandNames);

}  // namespace
}  // namespace vexa
