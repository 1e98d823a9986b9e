#include "platform/function_rasters/function_arguments.h"

#include "platform/function_rasters/foreach_dataset.h"
#include "platform/raster_core/stored_raster.h"

#include <atomic>

namespace vexa {
namespace {

auto itemNamed(auto& items, std::string_view name) {
    return std::find_if(items.begin(), items.end(),
                        [&](const NamedArgument& item) { return equalNoCase(item.name, name); });
}

Variant storedForm(const Variant& value) {
    const Deeper here;  // a list may hold itself
    const Ref<IUnknown> object = value.object();
    if (const auto list = object.query<IArray>()) {
        const Ref<IArray> stored = newArray();
        for (const Ref<IUnknown>& item : objectsOf<IUnknown>(list.get()))
            check(stored->Add(storedForm(Variant(item)).object().get()));
        return stored;
    }
    auto dataset = object.query<IDataset>();
    if (const auto raster = object.query<IRaster>(); raster && !dataset) {
        dataset = datasetShownBy(raster);
        if (!dataset) return storableRaster(raster.get());
    }
    if (!dataset) return value;
    Ref<IName> name;
    check(dataset->get_FullName(name.out()));
    return name;
}

}  // namespace

const Variant* ArgumentList::find(std::string_view name) const {
    const auto found = itemNamed(items, name);
    return found == items.end() ? nullptr : &found->value;
}
void ArgumentList::put(std::string_view name, Variant value) {
    if (const auto found = itemNamed(items, name); found != items.end()) found->value = std::move(value);
    else items.push_back({std::string(name), std::move(value)});
}
bool ArgumentList::remove(std::string_view name) {
    const auto found = itemNamed(items, name);
    if (found == items.end()) return false;
    items.erase(found);
    return true;
}
std::vector<NamedArgument> ArgumentList::inStoredForm(std::vector<NamedArgument> items) {
    for (NamedArgument& item : items) item.value = storedForm(item.value);
    return items;
}

namespace {
std::atomic<uint64_t> revisions = 0;
}
uint64_t nextArgumentsRevision() { return ++revisions; }
uint64_t lastArgumentsRevision() { return revisions; }

namespace {

class RasterFunctionArguments final : public FunctionArguments<RasterFunctionArguments> {
public:
    static constexpr Guid clsid = classes::RasterFunctionArguments;
    static constexpr auto className = "RasterFunctionArguments";
};
REGISTER_CLASS(RasterFunctionArguments);

}  // namespace
}  // namespace vexa
