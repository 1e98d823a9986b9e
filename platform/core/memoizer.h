// A cache of the most recently used objects (LRU), for classes that keep one for each thread:
//
//     class RasterObjectCache final : public Object<RasterObjectCache, MemoizerPart> {
//     public:
//         static constexpr bool perThread = true; ...
#pragma once

#include <vexa/memoizer.h>

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"

#include <algorithm>
#include <list>
#include <string>

namespace vexa {

// An LRU cache of up to `capacity` values by their keys. The destructor of a value may call the cache again: it runs
// only after the list is consistent.
template<class Value> class LastUsed {
public:
    explicit LastUsed(size_t capacity) : capacity_(capacity) {}

    // Null when there is no such value. The pointer is valid until the next change.
    const Value* find(std::string_view key) {
        const auto found = place(key);
        if (found == entries_.end()) return nullptr;
        entries_.splice(entries_.begin(), entries_, found);
        return &found->value;
    }
    bool has(std::string_view key) { return place(key) != entries_.end(); }

    void store(std::string_view key, Value value) {
        Entries fresh, old;
        fresh.push_back({std::string(key), std::move(value)});
        take(key, old);
        entries_.splice(entries_.begin(), fresh);
        shrink(old);
    }
    bool drop(std::string_view key) {
        Entries old;
        return take(key, old);
    }
    void clear() {
        Entries old;
        old.swap(entries_);
    }
    void setCapacity(size_t capacity) {
        Entries old;
        capacity_ = capacity;
        shrink(old);
    }

private:
    struct Entry {
        std::string key;
        Value value;
    };
    using Entries = std::list<Entry>;

    auto place(std::string_view key) {
        return std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) { return entry.key == key; });
    }
    bool take(std::string_view key, Entries& old) {
        const auto found = place(key);
        if (found == entries_.end()) return false;
        old.splice(old.begin(), entries_, found);
        return true;
    }
    void shrink(Entries& old) {
        while (entries_.size() > capacity_) old.splice(old.begin(), entries_, std::prev(entries_.end()));
    }

    Entries entries_;  // most recently used first
    size_t capacity_;
};

struct MemoizerPart : IMemoizer {
    OBJECT_PART(IMemoizer);

    HRESULT Store(VARIANT key, IUnknown* object) override {
        if (!object) return E_INVALIDARG;
        return guarded([&] { objects_.store(Variant(key).text(), Ref(object)); });
    }
    HRESULT Lookup(VARIANT key, IUnknown** object) override {
        return guarded(object, [&] {
            const Ref<IUnknown>* found = objects_.find(Variant(key).text());
            return found ? give(object, *found) : S_FALSE;
        });
    }
    HRESULT Has(VARIANT key, VARIANT_BOOL* has) override {
        return guarded([&] { return give(has, objects_.has(Variant(key).text())); });
    }
    HRESULT Clear() override {
        objects_.clear();
        return S_OK;
    }
    HRESULT Drop(VARIANT key) override {
        return guarded([&] { return objects_.drop(Variant(key).text()) ? S_OK : S_FALSE; });
    }
    HRESULT put_Capacity(int32_t count) override {
        if (count < 1) return E_INVALIDARG;
        objects_.setCapacity(static_cast<size_t>(count));
        return S_OK;
    }

private:
    LastUsed<Ref<IUnknown>> objects_{50};
};

}  // namespace vexa
