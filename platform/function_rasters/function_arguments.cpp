#include "platform/function_rasters/function_arguments.h"

#include "platform/function_rasters/foreach_dataset.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/stored_raster.h"

#include <atomic>

namespace vexa {
namespace {

auto itemNamed(auto& items, std::string_view name) {
    return std::find_if(items.begin(), items.end(),
                        [&](const NamedArgument& item) { return equalNoCase(item.name, name); });
}

// Of a raster that shows just what its dataset does: the dataset, which has a name in all forms. Null for any other.
Ref<IDataset> datasetShownBy(const Ref<IRaster>& raster) {
    const Ref<IUnknown> dataset = datasetBehind(raster);
    const auto shown = dataset.query<IRasterDataset2>();
    if (!shown) return nullptr;
    Ref<IRaster> whole;
    Ref<IPixelFilter> filter;
    check(shown->CreateFullRaster(whole.out()));
    if (const auto filtered = raster.query<IPixelOperation>()) check(filtered->get_PixelFilter(filter.out()));
    const auto is = pixelsOf(raster.get()).source->shape(), was = pixelsOf(whole.get()).source->shape();
    bool same = !filter && is->grid == was->grid && is->reference == was->reference && is->bands == was->bands;
    const auto bands = raster.query<IRasterBandCollection>(), all = whole.query<IRasterBandCollection>();
    for (int32_t i = 0; same && i < static_cast<int32_t>(is->bands.size()); ++i) {
        Ref<IRasterBand> shownBand, band;
        check(bands->Item(i, shownBand.out()));
        check(all->Item(i, band.out()));
        same = sameObject(shownBand.get(), band.get());
    }
    return same ? dataset.query<IDataset>() : nullptr;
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
