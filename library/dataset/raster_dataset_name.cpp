// Names of raster datasets: a text within a workspace name, which opens the dataset there. A name also gives the size,
// times and description of its dataset without opening it.
#include <vexa/metadata.h>
#include <vexa/mosaic.h>

#include "dataset/basic_raster_name.h"
#include "dataset/enum_raster_dataset.h"
#include "platform/core/messages.h"
#include "platform/core/moved_folder.h"
#include "platform/core/path.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/path_tests.h"
#include "raster/synchronize_description.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

namespace vexa {
namespace {

constexpr HRESULT noWorkspace = static_cast<HRESULT>(0x8004800B);

struct RasterDatasetNameState : RasterNameState {
    std::string qualifier;
    int32_t subsetIndex = -1, kind = OrdinaryRaster;

    void fields(auto& a) {
        // The oldest names have no version number. The four bytes that were read as the version belong to the first
        // text, so the stream goes back to them.
        if constexpr (requires { a.in; })
            if (a.version == 0) vexa::check(a.in.stream()->Seek(-4, IStream::FromCurrent, nullptr));
        texts(a);
        a("Qualifier", qualifier);
        a("WorkspaceName", workspace, {.type = "WorkspaceName"});
        a("SubsetIndex", subsetIndex, {.since = 3});
        a("RasterKind", kind, {.since = 4});
    }
};

struct FileFacts {
    int64_t times[3] = {-1, -1, -1};  // last access, last change of the file's state, last change of its content
    int64_t size = -1;
    int32_t mode = 0;
};

int64_t sizeOf(const std::string& path) {
    std::error_code error;
    int64_t total = 0;
    if (std::filesystem::is_directory(path, error)) {
        for (const auto& inside : std::filesystem::recursive_directory_iterator(path, error))
            if (inside.is_regular_file(error)) total += static_cast<int64_t>(inside.file_size(error));
        return total;
    }
    const auto bytes = std::filesystem::file_size(path, error);
    return error ? 0 : static_cast<int64_t>(bytes);
}

FileFacts factsOfFile(const std::string& path) {
    struct stat found;
    if (stat(path.c_str(), &found) != 0) return {{0, 0, 0}, 0, 0};
    FileFacts facts{{found.st_atime, found.st_ctime, found.st_mtime}, 0, 0};
    for (const std::string& file : datasetFiles(path, {withExtension(path, "ige")})) facts.size += sizeOf(file);
    facts.mode = (access(path.c_str(), R_OK) == 0 ? 4 : 0) + (access(path.c_str(), W_OK) == 0 ? 2 : 0);
    return facts;
}

Ref<IName> legacyNameOf(const RasterDatasetNameState& state);

template<class Self, class... More>
class RasterDatasetNameObject
    : public Object<Self, BasicRasterName<Self>, StreamForm<Self>, XmlForm<Self>, JsonForm<Self>, VersionForm<Self>,
                    IRasterDatasetName, IRasterDatasetNameImpl, IRasterDatasetContainerName, IMetadata, IMetadataEdit,
                    INativeTypeInfo, IDatasetNameFileStat3, IDatasetNameFileSize, More...> {
public:
    using State = RasterDatasetNameState;
    using VersionWord = int32_t;
    static constexpr Versions versions{2, 2, 3, 3, 3, 4};
    static constexpr vexaDatasetType datasetType = DatasetRaster;
    State state;

    // A raster on the web has no folder: a name that was stored with one gets the folder for temporary files.
    void afterStateChange() {
        Bstr folder;
        if (!state.workspace) return;
        check(state.workspace->get_PathName(folder.out()));
        const std::string file = joinPath(folder.str(), state.name), now = MovedFolder::newPathOf(file);
        if (now != file) {  // the folder in the name may have been renamed since
            check(state.workspace->put_PathName(Bstr(splitPath(now).folder)));
            state.name = splitPath(now).name;
        }
        if (!IsDatasetURL(state.name)) return;
        if (lowerCase(folder.str()).find(".qstac") == std::string::npos)
            check(state.workspace->put_PathName(Bstr(std::filesystem::temp_directory_path().string())));
    }

    HRESULT Open(IUnknown** object) override {
        return guarded(object, [&] {
            const auto rasters = openWorkspace().template query<IRasterWorkspace2>();
            if (!rasters) fail(E_FAIL, "The workspace holds no rasters.");
            const bool isWhole = isContainer() && state.name.find_first_of("/\\") == std::string::npos;
            std::string wanted = isWhole ? state.name + "/Container" : state.name;
            if (state.subsetIndex >= 0)
                if (const auto parts = rastersIn(this); static_cast<size_t>(state.subsetIndex) < parts.size())
                    wanted = parts[static_cast<size_t>(state.subsetIndex)].text;
            Ref<IRasterDataset> dataset;
            check(rasters->OpenRasterDataset(Bstr(wanted), dataset.out()));
            return give(object, dataset.template query<IUnknown>());
        });
    }
    HRESULT get_SubsetNames(IEnumDatasetName** names) override {
        return guarded(names, [&] { return give(names, enumerateParts(this)); });
    }

    PROPERTY(BSTR, Qualifier, state.qualifier);
    HRESULT get_LegacyName(IName** name) override {
        return guarded([&] { return give(name, legacyNameOf(state)); });
    }
    HRESULT put_SubsetIndex(int32_t index) override { return state.subsetIndex = index, S_OK; }
    PROPERTY(int32_t, Kind, state.kind);

    // The workspace stores the descriptions of its datasets. Those of sensor products are made from the data and can't
    // be changed.
    HRESULT get_Metadata(IPropertySet** metadata) override {
        return guarded(metadata, [&] {
            if (isSpecial()) return give(metadata, descriptionOf(openedDataset()));
            const auto keeper = openWorkspace().template query<IWorkspaceMetadataImpl>();
            return keeper ? keeper->GetMetadata(DatasetRaster, Bstr(state.name), metadata) : S_OK;
        });
    }
    HRESULT put_Metadata(IPropertySet* metadata) override {
        if (!metadata) return E_INVALIDARG;
        if (isSpecial()) return E_FAIL;
        return guarded([&] {
            const auto keeper = openWorkspace().template query<IWorkspaceMetadataImpl>();
            if (!keeper) fail(E_FAIL, "The workspace keeps no descriptions.");
            return keeper->PutMetadata(DatasetRaster, Bstr(state.name), metadata);
        });
    }
    HRESULT Synchronize(int32_t action, int32_t value) override {
        return guarded([&] { return forward(openedDataset(), &IMetadata::Synchronize, action, value); });
    }
    HRESULT get_CanEditMetadata(VARIANT_BOOL* can) override {
        if (!can) return E_POINTER;
        *can = VARIANT_FALSE;
        if (isSpecial()) return S_OK;
        return guarded([&] {
            *can = VARIANT_TRUE;
            const auto keeper = openWorkspace().template query<IWorkspaceMetadataEditImpl>();
            if (keeper) check(keeper->CanEditMetadata(DatasetRaster, Bstr(state.name), can));
        });
    }
    HRESULT get_NativeType(INativeType** type) override {
        return guarded(type, [&] {
            const auto keeper = openWorkspace().template query<IWorkspaceNativeTypeInfoImpl>();
            return keeper ? keeper->get_NativeType(DatasetRaster, Bstr(state.name), type) : S_FALSE;
        });
    }

    HRESULT put_StatTime(int32_t index, int32_t time) override { return put_StatTime64(index, time); }
    HRESULT put_StatTime64(int32_t index, int64_t time) override {
        if (index >= 0 && index < 3) facts_.times[index] = time;
        return S_OK;
    }
    HRESULT get_StatTime(int32_t index, int32_t* time) override {
        return giveFact(time, timesKnown(), [&] { return timeOf(index); });
    }
    HRESULT get_StatTime64(int32_t index, int64_t* time) override {
        return giveFact(time, timesKnown(), [&] { return timeOf(index); });
    }
    HRESULT put_StatSize(int32_t size) override { return facts_.size = size, S_OK; }
    HRESULT put_StatSize64(int64_t size) override { return facts_.size = size, S_OK; }
    HRESULT get_StatSize(int32_t* size) override {
        return giveFact(size, facts_.size >= 0, [&] { return std::min<int64_t>(facts_.size, INT32_MAX); });
    }
    HRESULT get_StatSize64(int64_t* size) override {
        return giveFact(size, facts_.size >= 0, [&] { return facts_.size; });
    }
    HRESULT get_FileSize(int64_t* size) override { return get_StatSize64(size); }
    HRESULT put_StatMode(int32_t mode) override { return facts_.mode = mode, S_OK; }
    HRESULT get_StatMode(int32_t* mode) override {
        return giveFact(mode, facts_.mode != 0, [&] { return facts_.mode; });
    }
    HRESULT Refresh() override {
        return guarded([&] {
            int32_t type = -1;
            Bstr folder;
            // Only workspaces that are folders have files.
            if (!state.workspace || state.workspace->get_Type(&type) != S_OK || type != 0) return;
            check(state.workspace->get_PathName(folder.out()));
            facts_ = factsOfFile(joinPath(folder.str(), state.name));
        });
    }

protected:
    using ObjectBase::guarded;

    void* answer(const Guid& id) override {
        return id == IRasterDatasetContainerName::iid && !isContainer() ? nullptr
                                                                        : RasterDatasetNameObject::Object::answer(id);
    }

private:
    bool isContainer() const { return state.kind == RasterProduct || state.kind == MultidimensionalRaster; }
    bool isSpecial() const {
        return isContainer() || state.kind == RasterProductPart || state.kind == MultidimensionalVariable;
    }

    // The stored description, completed by what the data tell.
    static Ref<IPropertySet> descriptionOf(const Ref<IUnknown>& dataset) {
        Ref<IPropertySet> metadata;
        vexa::check(forward(dataset, &IMetadata::get_Metadata, metadata.out()));
        const auto raster = dataset.query<IRasterDataset>();
        if (!metadata || !raster) return metadata;
        const std::vector<Ref<IRasterBand>> bands = bandsIn(raster.get());
        if (!bands.empty()) vexa::check(describe(raster.get(), bands, SyncMissing, 0, metadata.get()));
        return metadata;
    }

    Ref<IUnknown> openWorkspace() const {
        Ref<IUnknown> workspace;
        const auto name = state.workspace.template query<IName>();
        if (name && succeeded(name->Open(workspace.out())) && workspace) return workspace;
        Bstr folder;
        if (state.workspace) vexa::check(state.workspace->get_PathName(folder.out()));
        const std::string path = folder.str();
        fail(noWorkspace, path.empty() ? errorMessage(noWorkspace) : path + " can't be opened.");
    }
    Ref<IUnknown> openedDataset() {
        Ref<IUnknown> dataset;
        check(Open(dataset.out()));
        return dataset;
    }

    bool timesKnown() const { return std::find(facts_.times, std::end(facts_.times), -1) == std::end(facts_.times); }
    int64_t timeOf(int32_t which) const { return which >= 0 && which < 3 ? facts_.times[which] : 0; }
    template<class T, class Value> HRESULT giveFact(T* out, bool isKnown, Value&& value) {
        if (!out) return E_POINTER;
        const HRESULT result = isKnown ? S_OK : Refresh();
        *out = static_cast<T>(value());
        return result;
    }

    FileFacts facts_;
};

class RasterDatasetName final : public RasterDatasetNameObject<RasterDatasetName> {
public:
    static constexpr Guid clsid = classes::RasterDatasetName;
    static constexpr auto className = "RasterDatasetName";
};
REGISTER_CLASS(RasterDatasetName);

// An old name may stand for one image of a catalog. Its stored fields then describe the catalog, and are followed by a
// mark, the image's id and a text that repeats the id, with numbers in between. Returns the image's name, or null when
// there is no mark.
Ref<IName> imageBehind(const RasterDatasetNameState& state, IStream* stream) {
    constexpr int32_t mark = 0xFF00FA;
    int32_t next = 0;
    uint32_t count = 0;
    check(stream->Read(&next, sizeof next, &count));
    if (count != sizeof next || next != mark) {
        check(stream->Seek(-static_cast<int64_t>(count), IStream::FromCurrent, nullptr));
        return nullptr;
    }
    StreamReader reader(stream);
    const auto expect = [&](int32_t number) {
        if (reader.get<int32_t>() != number) fail(E_FAIL, "The name of the image is damaged.");
    };
    expect(1);
    const auto id = reader.get<int32_t>();
    expect(2);
    reader.text();
    expect(0);

    Bstr folder;
    if (state.workspace) check(state.workspace->get_PathName(folder.out()));
    const auto catalog = create<IWorkspaceName>(classes::WorkspaceName);
    const auto image = create<IItemName>(classes::MosaicItemName);
    check(catalog->put_PathName(Bstr(joinPath(folder.str(), state.name))));
    check(image.query<IDatasetName>()->putref_WorkspaceName(catalog.get()));
    check(image->put_ID(id));
    return image.query<IName>();
}

// A name in the form of an older generation of documents. It is stored as an ordinary name unless a caller chooses the
// old form. If it stands for an image of a catalog, it behaves like that image's name in everything.
class RasterDatasetName83 final : public RasterDatasetNameObject<RasterDatasetName83, IRasterDatasetName83Impl> {
public:
    static constexpr Guid clsid = classes::RasterDatasetName83;
    static constexpr auto className = "RasterDatasetName83";

    HRESULT put_PersistAsRasterDatasetName(VARIANT_BOOL persist) override {
        return asCurrentName_ = persist != 0, S_OK;
    }
    HRESULT GetClassID(Guid* classId) override {
        if (image_) return image_.query<IPersistStream>()->GetClassID(classId);
        return give(classId, asCurrentName_ ? classes::RasterDatasetName : clsid);
    }
    HRESULT Load(IStream* stream) override {
        const HRESULT loaded = RasterDatasetNameObject::Load(stream);
        if (failed(loaded)) return loaded;
        return guarded([&] { image_ = imageBehind(state, stream); });
    }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        return image_ ? image_.query<IPersistStream>()->Save(stream, clearDirty)
                      : RasterDatasetNameObject::Save(stream, clearDirty);
    }
    HRESULT Serialize(IXMLSerializeData* data) override {
        return image_ ? image_.query<IXMLSerialize>()->Serialize(data) : RasterDatasetNameObject::Serialize(data);
    }
    HRESULT get_TypeName(BSTR* name) override {
        return image_ ? image_.query<IJSONRasterSerialize>()->get_TypeName(name)
                      : RasterDatasetNameObject::get_TypeName(name);
    }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* object) override {
        return image_ ? image_.query<IJSONRasterSerialize>()->SerializeJSONObject(options, object)
                      : RasterDatasetNameObject::SerializeJSONObject(options, object);
    }
    HRESULT Open(IUnknown** object) override {
        return image_ ? image_->Open(object) : RasterDatasetNameObject::Open(object);
    }
    void afterStateChange() {
        image_ = nullptr;
        RasterDatasetNameObject::afterStateChange();
    }

private:
    Ref<IName> image_;  // the catalog image that this name stands for
    bool asCurrentName_ = true;
};
REGISTER_CLASS(RasterDatasetName83);

Ref<IName> legacyNameOf(const RasterDatasetNameState& state) {
    const Ref<RasterDatasetName83> name = make<RasterDatasetName83>();
    name->state = state;
    name->put_PersistAsRasterDatasetName(VARIANT_FALSE);
    return name;
}

}  // namespace
}  // namespace vexa
