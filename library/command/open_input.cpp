#include "command/open_input.h"

#include <vexa/memoizer.h>
#include <vexa/raster_dataset.h>

#include "command/gpu_claims.h"
#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/raster_store/raster_input.h"

namespace vexa {
namespace {

Ref<IMemoizer> keptDatasets() { return create<IMemoizer>(classes::RasterDatasetMemoizer); }

std::string textOf(IName* name) {
    Bstr text;
    check(name->get_NameString(text.out()));
    return text.str();
}

// Opens through the thread's memory when there is a key.
template<class Open> Ref<IDataset> openKept(const std::string& key, bool keep, Open&& open) {
    const Ref<IMemoizer> kept = keptDatasets();
    Ref<IUnknown> object;
    if (!key.empty() && check(kept->Lookup(Variant(key), object.out())) == S_OK && object)
        return object.query<IDataset>();
    const Ref<IDataset> dataset = open();
    if (keep && dataset && !key.empty()) check(kept->Store(Variant(key), dataset.get()));
    return dataset;
}

Ref<IDataset> openObject(const Args& args, const Ref<IUnknown>& object, bool keep) {
    const auto name = object.query<IName>();
    if (!name) return object.query<IDataset>();
    const std::string key = textOf(name.get());
    return openKept(key, keep, [&] {
        Ref<IUnknown> opened;
        if (const HRESULT result = onOwnGpu(name, args)->Open(opened.out()); failed(result))
            check(result, ("Failed to open dataset: " + key).c_str());
        return opened.query<IDataset>();
    });
}

Ref<IDataset> openValue(const Args& args, const Variant& value, bool keep) {
    if (value.type() == VT_BSTR) {
        const std::string path = value.text();
        return openKept(path, keep, [&] { return openDataset(path).query<IDataset>(); });
    }
    return openObject(args, UnpackObject(value), keep);
}

}  // namespace

Ref<IDataset> openDataset(const Args& args, std::string_view name, bool keep) {
    const Variant value = args.value(name);
    return value.empty() ? openObject(args, args.whole().object(), keep) : openValue(args, value, keep);
}

std::vector<InputDataset> openDatasets(const Args& args) {
    const Variant list = args.value(args.has("Rasters") ? "Rasters" : "Images");
    std::vector<Variant> values;
    if (const auto objects = list.object<IArray>()) {
        for (const auto& object : objectsOf<IUnknown>(objects.get())) values.emplace_back(object);
    } else if (const auto any = list.object<IVariantArray>()) {
        int32_t count = 0;
        check(any->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) check(any->get_Element(i, values.emplace_back().out()));
    } else fail(E_INVALIDARG, "The command needs a list of datasets as \"Rasters\".");

    const Variant numbers = args.value("ImageIDs");  // texts give plain lists
    const std::vector<int32_t> ids = numbers.type() == (VT_ARRAY | VT_R8)
                                         ? numbers.list<int32_t>()
                                         : valuesOf(args.object<ILongArray>("ImageIDs").get());
    if (!ids.empty() && ids.size() != values.size()) fail(E_INVALIDARG, "Each image needs one id.");
    std::vector<InputDataset> opened;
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
        opened.push_back({std::move(dataset), id});
    }
    return opened;
}

bool releaseKept(const Args& args, std::string_view name) {
    const Variant value = args.value(name);
    if (value.empty()) return false;
    std::string key;
    if (value.type() == VT_BSTR) key = value.text();
    else if (const auto object = UnpackObject(value).query<IName>()) key = textOf(object.get());
    return !key.empty() && check(keptDatasets()->Drop(Variant(key))) == S_OK;
}

}  // namespace vexa
