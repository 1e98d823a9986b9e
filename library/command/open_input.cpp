#include "command/open_input.h"

#include <vexa/memoizer.h>
#include <vexa/raster_dataset.h>

#include "command/dataset_lock.h"
#include "command/gpu_claims.h"
#include "command/images_below.h"
#include "command/new_command.h"
#include "dataset/raster_dataset.h"
#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/core/file_stamp.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_input.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

// An entry in the cache of open inputs. The cache returns plain objects, so entries are found by this interface.
struct IKeptDataset : IUnknown {
    static constexpr Guid iid{"5D0A3A0E-7C61-4C0B-9A53-6C0F2F6E8B17"};
    virtual Ref<IDataset> currentDataset() const = 0;  // null when a newly opened dataset would have other contents
};

// Decides whether an open dataset is still up to date. Rasters can tell it themselves; for catalogs and other inputs
// the time stamps of their files are compared.
class KeptDataset final : public Object<KeptDataset, IKeptDataset> {
public:
    explicit KeptDataset(const Ref<IDataset>& dataset) : dataset_(dataset) {
        std::vector<Ref<IRasterDataset>> parts = imagesBelow(dataset.get());
        if (const auto own = dataset.query<IRasterDataset>()) parts.push_back(own);
        for (const Ref<IRasterDataset>& part : parts)
            if (const std::string path = completeName(part.get()); datasetClass(path) != classes::RasterDataset)
                files_.push_back(fileOf(path));
            else if (const auto raster = implementation<RasterDataset>(part.get())) rasters_.push_back(raster);
        stamps_ = stamps();
    }
    Ref<IDataset> currentDataset() const override {
        const bool isCurrent = std::ranges::all_of(rasters_, [](const auto& raster) { return raster->isCurrent(); });
        return isCurrent && stamps() == stamps_ ? dataset_ : nullptr;
    }

private:
    std::vector<FileStamp> stamps() const {
        std::vector<FileStamp> all;
        for (const std::string& file : files_) {
            all.push_back(stampOf(file));
            all.push_back(stampOf(file + "-wal"));
        }
        return all;
    }

    const Ref<IDataset> dataset_;
    std::vector<Ref<RasterDataset>> rasters_;
    std::vector<std::string> files_;
    std::vector<FileStamp> stamps_;
};

Ref<IMemoizer> keptDatasets() { return create<IMemoizer>(classes::RasterDatasetMemoizer); }

std::string textOf(IName* name) {
    Bstr text;
    check(name->get_NameString(text.out()));
    return text.str();
}

// The key of a kept dataset. A text alone isn't unique: names of function rasters are numbered anew in each process,
// and relative paths depend on the current folder.
std::string keyOf(const std::string& path) { return isWholeName(path) ? path : absolutePath(path); }
std::string keyOf(IName* name) {
    try {
        return absolutePath(".") + base64(PackObject(name).list<uint8_t>());
    } catch (const Failure&) {
        return "";  // a name object of the host that can't be stored
    }
}

// Returns the kept dataset if it is still up to date. An empty key means that the dataset can't be kept.
template<class Open> Ref<IDataset> openKept(const std::string& key, bool keep, Open&& openDataset) {
    const Ref<IMemoizer> cache = keptDatasets();
    Ref<IUnknown> object;
    if (!key.empty() && check(cache->Lookup(Variant(key), object.out())) == S_OK) {
        // The host may keep a dataset of its own there, which then stands for the path.
        const auto entry = object.query<IKeptDataset>();
        if (const Ref<IDataset> dataset = entry ? entry->currentDataset() : object.query<IDataset>()) return dataset;
        check(cache->Drop(Variant(key)));
    }
    const Ref<IDataset> dataset = openDataset();
    if (keep && dataset && !key.empty())
        check(cache->Store(Variant(key), static_cast<IKeptDataset*>(make<KeptDataset>(dataset).get())));
    return dataset;
}

Ref<IDataset> openObject(const Args& args, const Ref<IUnknown>& object, bool keep) {
    const auto name = object.query<IName>();
    if (!name) return object.query<IDataset>();
    return openKept(keyOf(name.get()), keep, [&] {
        Ref<IUnknown> opened;
        if (const HRESULT result = onOwnGpu(name, args)->Open(opened.out()); failed(result))
            check(result, ("Failed to open dataset: " + textOf(name.get())).c_str());
        return opened.query<IDataset>();
    });
}

Ref<IDataset> openValue(const Args& args, const Variant& value, bool keep) {
    if (value.type() == VT_BSTR) {
        const std::string path = value.text();
        return openKept(keyOf(path), keep, [&] { return openDataset(path).query<IDataset>(); });
    }
    return openObject(args, UnpackObject(value), keep);
}

}  // namespace

Ref<IDataset> openDataset(const Args& args, std::string_view name, bool keep) {
    const Variant value = args.value(name);
    return value.empty() ? openObject(args, args.wholeArgument().object(), keep) : openValue(args, value, keep);
}

Ref<ITable> openTable(const Args& args, std::string_view name, bool keep) {
    const Variant value = args.value(name);
    return value.type() == VT_BSTR ? openTable(value.text()) : openInput<ITable>(args, name, keep);
}

std::vector<InputDataset> openDatasets(const Args& args) {
    const Variant list = args.value(args.has("Rasters") ? "Rasters" : "Images");
    std::vector<Variant> values;
    if (const auto objects = list.object<IArray>()) {
        for (const auto& object : objectsOf<IUnknown>(objects.get())) values.emplace_back(object);
    } else if (const auto any = list.object<IVariantArray>()) {
        values = elementsOf(any.get());
    } else fail(E_INVALIDARG, "The command needs a list of datasets as \"Rasters\".");

    const Variant numbers = args.value("ImageIDs");  // arguments written as text give plain lists
    const std::vector<int32_t> ids = numbers.type() == (VT_ARRAY | VT_R8)
                                         ? numbers.list<int32_t>()
                                         : valuesOf(args.object<ILongArray>("ImageIDs").get());
    if (!ids.empty() && ids.size() != values.size()) fail(E_INVALIDARG, "Each image needs one id.");
    std::vector<InputDataset> datasets;
    for (size_t i = 0; i < values.size(); ++i) {
        const int32_t id = ids.empty() ? -1 : ids[i];
        Ref<IDataset> dataset;
        std::string why;
        try {
            dataset = openValue(args, values[i], values[i].type() == VT_BSTR);
        } catch (const Failure& failure) {
            why = " " + failure.text();
        }
        if (!dataset) fail(E_FAIL, "The image with the id " + numberText(id) + " can't be opened." + why);
        datasets.push_back({std::move(dataset), id});
    }
    return datasets;
}

bool releaseKept(const Args& args, std::string_view name) {
    const Variant value = args.value(name);
    if (value.empty()) return false;
    std::string key;
    if (value.type() == VT_BSTR) key = keyOf(value.text());
    else if (const auto object = UnpackObject(value).query<IName>()) key = keyOf(object.get());
    return !key.empty() && check(keptDatasets()->Drop(Variant(key))) == S_OK;
}

}  // namespace vexa
