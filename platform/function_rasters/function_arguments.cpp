/*
 * Holds the values of function arguments under a lock, prepares them for storage and numbers their
 * changes. Finding names for rasters calls other objects, so it works on a copy of the list,
 * outside the lock. Function datasets compare the numbers of changes to see whether they must bind
 * their chain again.
 */
#include "platform/function_rasters/function_arguments.h"

#include "platform/function_rasters/foreach_dataset.h"
#include "platform/raster_core/raster_settings.h"
#include "platform/raster_core/stored_raster.h"

#include <atomic>

namespace vexa {
namespace {

// Callers hold the mutex for as long as they use the iterator, because a change to the list can
// make it invalid.
auto itemNamed(auto& items, std::string_view name) {
    return std::find_if(items.begin(), items.end(),
                        [&](const NamedArgument& item) { return equalNoCase(item.name, name); });
}

bool hasOwnColors(const Ref<IRaster>& raster) {
    const auto own = raster.query<IRasterSettings>();
    RasterSettings said;
    if (own) check(own->GetSettings(&said));
    return said.colormap != nullptr;
}

Ref<IName> nameOf(const Ref<IDataset>& dataset) {
    Ref<IName> name;
    const auto band = dataset.query<IRasterBand>();
    if (!band) return check(dataset->get_FullName(name.out())), name;
    // Names of bands can't be written as texts, so that a band is stored by its number.
    Ref<IRasterDataset> whole;
    int32_t number = 0;
    check(band->get_RasterDataset(whole.out()));
    check(whole.query<IDataset>()->get_FullName(name.out()));
    check(band.query<IRasterBandImpl>()->get_BandIndex(&number));
    const auto numbered = create<IRasterBandCollectionName>(classes::RasterBandCollectionName);
    check(numbered->putref_DatasetName(name.get()));
    check(numbered->putref_BandIDs(newLongArray(std::vector{number}).get()));
    return numbered.query<IName>();
}

Variant storedForm(const Variant& value) {
    const DepthGuard here;  // a list may hold itself
    const Ref<IUnknown> object = value.object();
    if (const auto list = object.query<IArray>()) {
        // A new list is filled, because the given one still belongs to the arguments in use, which
        // must keep their rasters.
        const Ref<IArray> stored = newArray();
        for (const Ref<IUnknown>& item : objectsOf<IUnknown>(list.get()))
            check(stored->Add(storedForm(Variant(item)).object().get()));
        return stored;
    }
    auto dataset = object.query<IDataset>();
    if (const auto raster = object.query<IRaster>(); raster && !dataset) {
        // datasetShownBy doesn't compare colormaps. A raster with its own one would lose it if
        // only the name of the dataset were stored.
        dataset = hasOwnColors(raster) ? nullptr : datasetShownBy(raster);
        if (!dataset) return storableRaster(raster.get());
    }
    if (!dataset) return value;
    return nameOf(dataset);
}

}  // namespace

std::vector<NamedArgument> ArgumentList::items() const {
    const std::lock_guard lock(mutex_);
    return items_;
}
void ArgumentList::exchange(std::vector<NamedArgument> items) {
    const std::lock_guard lock(mutex_);
    items_.swap(items);
}
std::optional<Variant> ArgumentList::find(std::string_view name) const {
    const std::lock_guard lock(mutex_);
    const auto found = itemNamed(items_, name);
    return found == items_.end() ? std::nullopt : std::optional(found->value);
}
void ArgumentList::put(std::string_view name, Variant value) {
    const std::lock_guard lock(mutex_);
    // The swap leaves the old value in the parameter, which outlives the lock. A known name keeps
    // its spelling and place: putting "raster" over "Raster" changes only the value.
    if (const auto found = itemNamed(items_, name); found != items_.end()) std::swap(found->value, value);
    else items_.push_back({std::string(name), std::move(value)});
}
bool ArgumentList::remove(std::string_view name) {
    // Declared before the lock, so that the removed value is destroyed after the lock is released.
    NamedArgument removed;
    const std::lock_guard lock(mutex_);
    const auto found = itemNamed(items_, name);
    if (found == items_.end()) return false;
    removed = std::move(*found);
    items_.erase(found);
    return true;
}
std::vector<NamedArgument> ArgumentList::inStoredForm(std::vector<NamedArgument> items) {
    for (NamedArgument& item : items) item.value = storedForm(item.value);
    return items;
}

namespace {
std::atomic<uint64_t> revisions = 0;
thread_local uint64_t ownRevisions = 0, lastOwnRevision = 0;
}  // namespace
uint64_t nextArgumentsRevision() { return ++ownRevisions, lastOwnRevision = ++revisions; }
// In a HostCall that began at 10, change 11 by another thread still gives 10. If this thread then
// makes change 12, the result is 12, since its own changes count at once.
uint64_t lastArgumentsRevision() {
    return std::min(std::max(CountedChanges::ofThisThread(), lastOwnRevision), revisions.load());
}
// Binding sets this against the growth of the common number: from 20 to 23 with 3 changes of its
// own, no other thread has changed arguments; with 2, another has.
uint64_t argumentChangesOfThisThread() { return ownRevisions; }

HostCall::HostCall() : countedChanges_(std::min(CountedChanges::ofThisThread(), revisions.load())) {}

namespace {

// Has no typed properties, so values are reached by name. A function dataset that is given a
// raster in place of arguments creates one to hold it.
class RasterFunctionArguments final : public FunctionArguments<RasterFunctionArguments> {
public:
    static constexpr Guid clsid = classes::RasterFunctionArguments;
    static constexpr auto className = "RasterFunctionArguments";
};
REGISTER_CLASS(RasterFunctionArguments);

}  // namespace
}  // namespace vexa
