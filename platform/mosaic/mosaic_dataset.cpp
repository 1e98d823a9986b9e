// A stored catalog of images as hosts hold it; mosaic_store.h does the work.
#include <vexa/mosaic.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

class MosaicDataset final : public Object<MosaicDataset, IMosaicDataset, IMosaicDatasetEdit, IGeoDataset> {
public:
    static constexpr Guid clsid = classes::MosaicDataset;
    static constexpr auto className = "MosaicDataset";
    static constexpr bool raisesErrors = true;

    HRESULT Open(BSTR path) override {
        return guarded([&] { take(MosaicStore::open(absolutePath(bstrToUtf8(path)))); });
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
        return guarded([&] { return give(boundary, newGeometry(store().boundary(), reference().get())); });
    }

    HRESULT Create(BSTR path, ISpatialReference* reference) override {
        return guarded([&] { take(MosaicStore::create(absolutePath(bstrToUtf8(path)), systemOf(reference))); });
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
        });
    }

    HRESULT get_SpatialReference(ISpatialReference** out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        return guarded([&] { return give(out, reference()); });
    }
    HRESULT get_Extent(IEnvelope** extent) override {
        if (!extent) return E_POINTER;
        *extent = nullptr;
        return guarded([&] { return give(extent, newEnvelope(store().catalog().extent(), reference().get())); });
    }

private:
    void take(MosaicStore store) {
        home_ = newWorkspace(store.database());
        store_ = std::move(store);
    }
    MosaicStore& store() {
        if (!store_) fail(E_PENDING, "The mosaic dataset isn't open yet.");
        return *store_;
    }
    Ref<ISpatialReference> reference() { return newReference(store().catalog().schema().reference); }

    std::optional<MosaicStore> store_;
    Ref<IFeatureWorkspace> home_;  // one for all tables, as it knows which transactions were started
};
REGISTER_CLASS(MosaicDataset);

}  // namespace
}  // namespace vexa
