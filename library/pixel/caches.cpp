// Caches of open raster objects: one by name for each thread, and a small one by number.
#include <vexa/pixel_access.h>

#include "platform/com/class_entry.h"
#include "platform/core/memoizer.h"

namespace vexa {
namespace {

class RasterObjectCache final : public Object<RasterObjectCache, MemoizerPart> {
public:
    static constexpr Guid clsid = classes::RasterObjectCache;
    static constexpr auto className = "RasterObjectCache";
    static constexpr bool perThread = true;
};
REGISTER_CLASS(RasterObjectCache);

// A flat list, searched from the front, whose time is a counter that only AdvanceClock moves.
// Entries added between two advances have the same age.
class TinyCache final : public Object<TinyCache, ICache> {
public:
    static constexpr Guid clsid = classes::TinyCache;
    static constexpr auto className = "TinyCache";

    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(entries_.size())); }
    HRESULT get_Capacity(int32_t* capacity) override { return give(capacity, capacity_); }
    // Lowering the capacity drops nothing: 50 entries stay when it becomes 10, and Add then
    // replaces instead of growing. As it is at least 1, a full cache has an entry to replace.
    HRESULT put_Capacity(int32_t capacity) override {
        return capacity < 1 ? E_INVALIDARG : (capacity_ = capacity, S_OK);
    }
    HRESULT AdvanceClock() override { return ++clock_, S_OK; }
    // The old entries are released at the end of the whole expression, when the list is already
    // empty and the clock reset.
    HRESULT Clear() override { return std::exchange(entries_, {}), clock_ = 0, S_OK; }

    HRESULT Add(int32_t key, IUnknown* object) override {
        return guarded([&] {
            Entry entry{key, clock_, Ref(object)};
            // While there is room, a new entry goes to the front, so that Lookup meets it before
            // an older one with the same key.
            if (entries_.size() < static_cast<size_t>(capacity_)) entries_.insert(entries_.begin(), std::move(entry));
            // Replaces the oldest entry. Looking an object up doesn't make it newer.
            else
                std::swap(*std::min_element(entries_.begin(), entries_.end(),
                                            [](const Entry& a, const Entry& b) { return a.storeTime < b.storeTime; }),
                          entry);
        });
    }
    // A missing key is no error: it gives S_FALSE and a null object.
    HRESULT Lookup(int32_t key, IUnknown** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        const auto found =
            std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) { return entry.key == key; });
        return found == entries_.end() ? S_FALSE : give(object, found->object);
    }

private:
    struct Entry {
        int32_t key;
        int64_t storeTime;
        Ref<IUnknown> object;
    };
    std::vector<Entry> entries_;
    int64_t clock_ = 0;
    int32_t capacity_ = 50;
};
REGISTER_CLASS(TinyCache);

}  // namespace
}  // namespace vexa
