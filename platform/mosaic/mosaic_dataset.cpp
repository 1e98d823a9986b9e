// A stored catalog of images as hosts hold it. mosaic_store.h keeps the catalog; for all that raster datasets do it takes
// in an ordinary one, which reads the pixels of all images as those of one file.
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/tables/objects.h"
#include "platform/raster_store/inner_dataset.h"

namespace vexa {
namespace {

class MosaicDataset final
    : public Object<MosaicDataset, IMosaicDataset, IMosaicDatasetEdit, IDataset, IRasterDataset2> {
public:
    static constexpr Guid clsid = classes::MosaicDataset;
    static constexpr auto className = "MosaicDataset";
    static constexpr bool raisesErrors = true;

    // IMosaicDataset
    HRESULT Open(BSTR path) override {
        return guarded([&] {
            const std::string file = absolutePath(bstrToUtf8(path));
            take(MosaicStore::open(file), file);
        });
    }
    HRESULT get_Catalog(IFeatureClass** catalog) override {
        if (!catalog) return E_POINTER;
        *catalog = nullptr;
        return guarded([&] { return give(catalog, newTable(store().catalog(), home_).query<IFeatureClass>()); });
    }
    HRESULT get_StereoTable(ITable** pairs) override {
        if (!pairs) return E_POINTER;
        *pairs = nullptr;
        return guarded([&] { return give(pairs, newTable(store().stereoPairs(), home_)); });
    }
    HRESULT get_Boundary(IGeometry** boundary) override {
        if (!boundary) return E_POINTER;
        *boundary = nullptr;
        return guarded([&] {
            const Ref<ISpatialReference> reference = newReference(store().catalog().schema().reference);
            return give(boundary, newGeometry(store().boundary(), reference.get()));
        });
    }

    // IMosaicDatasetEdit
    HRESULT Create(BSTR path, ISpatialReference* reference) override {
        return guarded([&] {
            const std::string file = absolutePath(bstrToUtf8(path));
            take(MosaicStore::create(file, systemOf(reference)), file);
        });
    }
    HRESULT AddItems(IStringArray* images, ITrackCancel* cancel, IStringArray** refused,
                     IStringArray** reasons) override {
        if (refused) *refused = nullptr;
        if (reasons) *reasons = nullptr;
        if (!images) return E_POINTER;
        return guarded([&] {
            std::vector<std::string> names, texts;
            for (MosaicStore::Refused& one : store().add(valuesOf(images), cancel).refused) {
                names.push_back(std::move(one.image));
                texts.push_back(std::move(one.reason));
            }
            isRead_ = false;
            if (refused) give(refused, newStringArray(names));
            if (reasons) give(reasons, newStringArray(texts));
        });
    }

    HRESULT ReplaceFolders(IStringArray* from, IStringArray* to, ITrackCancel* cancel) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            const std::vector<std::string> before = valuesOf(from), now = valuesOf(to);
            if (before.size() != now.size()) fail(E_INVALIDARG, "Each old folder needs its new one.");
            std::vector<std::pair<std::string, std::string>> folders;
            for (size_t i = 0; i < before.size(); ++i) folders.emplace_back(before[i], now[i]);
            store().replaceFolders(std::move(folders), cancel);
            isRead_ = false;
        });
    }

    // IDataset
    HRESULT get_Name(BSTR* name) override { return give(name, splitPath(path_).name); }
    HRESULT get_FullName(IName** fullName) override {
        if (!fullName) return E_POINTER;
        *fullName = nullptr;
        return guarded([&] {
            store();
            const auto made = create<IDatasetName>(classes::RasterDatasetName);
            const auto folder = create<IWorkspaceName>(classes::WorkspaceName);
            check(folder->put_PathName(Bstr(splitPath(path_).folder)));
            check(made->put_Name(Bstr(splitPath(path_).name)));
            check(made->putref_WorkspaceName(folder.get()));
            return give(fullName, made.query<IName>());
        });
    }
    HRESULT get_DisplayName(BSTR* name) override { return get_Name(name); }
    HRESULT put_DisplayName(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetMosaic); }
    HRESULT get_Category(BSTR* category) override { return give(category, messageText(601)); }
    HRESULT get_Subsets(IEnumDataset** subsets) override { return pass(&IDataset::get_Subsets, subsets); }
    // Its own database, where callers make tables.
    HRESULT get_Workspace(IWorkspace** workspace) override { return give(workspace, home_.query<IWorkspace>()); }
    HRESULT get_PropertySet(IPropertySet** properties) override { return give(properties, Ref<IPropertySet>()); }
    HRESULT CanCopy(VARIANT_BOOL* can) override { return pass(&IDataset::CanCopy, can); }  // also of IRasterDataset2
    HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) override {
        return pass(&IDataset::Copy, name, target, copy);
    }
    HRESULT CanDelete(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }

    // IRasterDataset2
    HRESULT OpenFromFile(BSTR path) override { return Open(path); }
    HRESULT OpenFromFileEx(BSTR path) override { return Open(path); }
    HRESULT get_CompleteName(BSTR* path) override { return give(path, path_); }
    HRESULT CreateDefaultRaster(IRaster** raster) override {
        return pass(&IRasterDataset2::CreateDefaultRaster, raster);
    }
    HRESULT CreateFullRaster(IRaster** raster) override { return pass(&IRasterDataset2::CreateFullRaster, raster); }
    HRESULT CreateEmptyRaster(IRaster** raster) override { return pass(&IRasterDataset2::CreateEmptyRaster, raster); }
    HRESULT get_Format(BSTR* format) override { return give(format, messageText(601)); }
    HRESULT get_SensorType(BSTR* type) override { return pass(&IRasterDataset2::get_SensorType, type); }
    HRESULT get_CompressionType(BSTR* type) override { return pass(&IRasterDataset2::get_CompressionType, type); }
    HRESULT PrecalculateStats(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override { return pass(&IRasterDataset2::get_IsEmpty, empty); }

protected:
    void* answer(const Guid& id) override {
        if (void* own = Object::answer(id)) return own;
        void* const found = inside_.answer(outer(), id);
        if (found) guarded([&] { read(); });
        return found;
    }
    void lastRelease() override { inside_.end(); }

private:
    void take(MosaicStore store, const std::string& path) {
        home_ = newWorkspace(store.database());
        store_ = std::move(store);
        path_ = path;
        isRead_ = false;
    }
    MosaicStore& store() {
        if (!store_) fail(E_PENDING, "The mosaic dataset isn't open yet.");
        return *store_;
    }

    template<class I> Ref<I> inner() { return inside_.as<I>(outer()); }
    // Lets the dataset inside show the images that the catalog has now.
    void read() {
        if (isRead_ || isReading_ || inside_.isEnding()) return;
        struct Reading {  // questions that come meanwhile are answered as things are
            explicit Reading(bool& now) : now(now) { now = true; }
            ~Reading() { now = false; }
            bool& now;
        } const reading(isReading_);
        const SourceBands pixels = pixelsOf(newCatalogRaster(store()).get());
        check(inner<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
        check(inner<IRasterDataset2>()->OpenFromFile(Bstr(nameOf(pixels.source))));
        isRead_ = true;
    }
    template<class I, class... Parameters, class... Values>
    HRESULT pass(HRESULT (I::*operation)(Parameters...), Values... values) {
        return guarded([&] {
            read();
            return (inner<I>().get()->*operation)(values...);
        });
    }

    std::optional<MosaicStore> store_;
    Ref<IFeatureWorkspace> home_;  // one for all tables, as it knows which transactions were started
    InnerDataset inside_;
    std::string path_;
    bool isRead_ = false, isReading_ = false;
};
REGISTER_CLASS(MosaicDataset);

}  // namespace
}  // namespace vexa
