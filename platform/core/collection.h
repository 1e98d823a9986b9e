// Ordered, persisted collections of objects. A collection class only defines its names:
//
//     class GCPSets final : public Object<GCPSets, Collection<GCPSets, IGCPSets, IGCPSet>> {
//     public:
//         static constexpr Guid clsid{"7C429CF9-BEE4-4262-BB71-F6C52745ECCA"};
//         static constexpr auto className = "GCPSets";
//         static constexpr auto elementName = "GCPSet";            // of an element in XML
//         static constexpr auto typeName = "ArrayOfGCPSet";
//         static constexpr Versions versions = Versions::from(9);
//     };
//
// A class that stores something in front of its elements passes a struct as the fourth parameter. Its `fields(a,
// items)` answers whether it has stored the elements, too.
//
// The collection's interface begins with get_Count, get_Element, Remove, RemoveAll, Add and Insert (-1 and the count
// append). Null elements are kept in memory and in streams; XML and JSON leave them out.
#pragma once

#include <vexa/collection.h>

#include "platform/core/containers.h"
#include "platform/core/persisted.h"

#include <nlohmann/json.hpp>

namespace vexa {

struct NothingMore {
    bool fields(auto&, auto&) { return false; }
};

template<class Self, class ICollection, class IElement, class More = NothingMore>
struct Collection : ICollection, Persisted<Self>, XmlForm<Self>, IJSONArraySerialize, IXMLObjectArrayImpl {
    OBJECT_PART(ICollection, Persisted<Self>, XmlForm<Self>, IJSONArraySerialize, IXMLObjectArrayImpl);

    struct State : More {
        std::vector<Ref<IElement>> items;
        void fields(auto& a) {
            if (a.reading) items.clear();  // a text without elements is an empty collection
            if (!More::fields(a, items)) a(Self::elementName, items, {.type = Self::elementName});
        }
    };
    State state;
    bool changed = false;

    HRESULT get_Count(int32_t* count) override { return give(count, items().size()); }
    HRESULT get_Element(int32_t index, IElement** element) override { return elementAt(index, element); }
    HRESULT Remove(int32_t index) override {
        if (!has(index)) return E_INVALIDARG;
        return change([&](auto& items) { items.erase(items.begin() + index); });
    }
    HRESULT RemoveAll() override {
        return change([](auto& items) { items.clear(); });
    }
    HRESULT Add(IElement* element) override { return Insert(-1, element); }
    HRESULT Insert(int32_t index, IElement* element) override {
        const auto count = static_cast<int32_t>(items().size());
        if (index < -1 || index > count) return E_INVALIDARG;
        return change([&](auto& items) { items.insert(items.begin() + (index < 0 ? count : index), Ref(element)); });
    }

    HRESULT get_Element(int32_t index, IUnknown** element) override { return elementAt(index, element); }
    HRESULT Remove(IUnknown* element) override {
        if (!element) return E_POINTER;
        for (size_t i = 0; i < items().size(); ++i)
            if (items()[i] && sameObject(items()[i].get(), element)) return Remove(static_cast<int32_t>(i));
        return S_FALSE;
    }
    HRESULT Add(IUnknown* element) override {
        const auto wanted = queryAs<IElement>(element);
        return element && !wanted ? E_NOINTERFACE : Add(wanted.get());
    }

    HRESULT GetSizeMax(uint64_t*) override { return E_NOTIMPL; }

    HRESULT SerializeJSONArray(IPropertySet* options, IJSONArray* array) override {
        if (!array) return E_POINTER;
        return guarded([&] {
            for (const Ref<IElement>& item : items())
                if (item) JsonElement(jsonOf(array).emplace_back(Json::object()), options).setObject(item.get());
        });
    }
    HRESULT DeserializeJSONArray(IPropertySet* options, IJSONArray* array) override {
        if (!array) return E_POINTER;
        return guarded([&] {
            const bool mayMiss = option(options, "IgnoreMissingArrayElements");
            State newState;
            for (Json& value : jsonOf(array)) {
                try {
                    if (!value.is_structured())
                        fail(E_FAIL,
                             std::string("The JSON text has a ") + value.type_name() + " in place of an object.");
                    auto element = JsonElement(value, options).object(Self::elementName).template query<IElement>();
                    if (!element) fail(E_FAIL, "The stored object is of another kind than expected here.");
                    newState.items.push_back(std::move(element));
                } catch (const std::exception&) {
                    if (!mayMiss) throw;
                }
            }
            state = std::move(newState);
            changed = true;
        });
    }

private:
    std::vector<Ref<IElement>>& items() { return PersistedState<Self>::of(static_cast<Self&>(*this)).items; }
    bool has(int32_t index) { return index >= 0 && static_cast<size_t>(index) < items().size(); }
    template<class I> HRESULT elementAt(int32_t index, I** element) {
        if (!element) return E_POINTER;
        return guarded([&] { return has(index) ? give(element, items()[static_cast<size_t>(index)]) : E_INVALIDARG; });
    }
    template<class Change> HRESULT change(Change&& work) {
        return guarded([&] {
            work(items());
            changed = true;
        });
    }
};

}  // namespace vexa
