// Arguments of raster functions: a list of named values, and classes that show parts of it as properties.
//
//     class ClipFunctionArguments final : public FunctionArguments<ClipFunctionArguments, IClipFunctionArguments> {
//     public:
//         static constexpr Guid clsid = classes::ClipFunctionArguments;
//         static constexpr auto className = "ClipFunctionArguments";
//         ARGUMENT_OBJECT(IGeometry, ClippingGeometry);
//         ARGUMENT_NUMBER(vexaClippingType, ClippingType, ClipKeepInside);
//     };
//
// The list is what is stored and copied. Rasters are stored by their names.
#pragma once

#include <vexa/function_raster.h>

#include "platform/core/counted_changes.h"
#include "platform/core/persisted.h"

#include <atomic>
#include <mutex>
#include <optional>

namespace vexa {

struct NamedArgument {
    std::string name;
    Variant value;
    void fields(auto& a) {
        a("Name", name);
        a("Value", value);
    }
};

// Threads that draw read the arguments while the host changes them. So access is locked, and readers get copies.
class ArgumentList {
public:
    ArgumentList() = default;
    ArgumentList(const ArgumentList& other) : items_(other.items()) {}
    ArgumentList& operator=(ArgumentList other) {
        exchange(std::move(other.items_));
        return *this;
    }

    void fields(auto& a) {
        using Form = std::remove_cvref_t<decltype(a)>;
        constexpr bool isStored = !Form::reading && (Form::stream || Form::text);
        std::vector<NamedArgument> all = isStored ? inStoredForm(items()) : items();
        a("Arguments", all);
        if constexpr (!isStored) exchange(std::move(all));
    }
    std::vector<NamedArgument> items() const;
    std::optional<Variant> find(std::string_view name) const;
    void put(std::string_view name, Variant value);
    bool remove(std::string_view name);

private:
    // Replaces the items. The old ones are destroyed after the lock is released, because one may hold the last
    // reference to a dataset.
    void exchange(std::vector<NamedArgument> items);
    // The items with names in place of rasters; raises E_FAIL for a raster without a name.
    static std::vector<NamedArgument> inStoredForm(std::vector<NamedArgument> items);

    mutable std::mutex mutex_;
    std::vector<NamedArgument> items_;
};

// Tells whether arguments, or the settings of a function, have changed: the number grows with each change.
struct IArgumentsRevision : IUnknown {
    static constexpr Guid iid{"AA5999F3-6D75-4673-BE04-CE5763214238"};
    virtual uint64_t revision() = 0;
};
uint64_t nextArgumentsRevision();
uint64_t lastArgumentsRevision();        // of all arguments in the process
uint64_t argumentChangesOfThisThread();  // made so far

// Lives while this thread answers a call of the host, which may ask a computed raster many times. Changes that other
// threads make during the call count from the next call on. Otherwise a chain whose arguments change all the time would
// be bound again at each step.
class HostCall {
public:
    HostCall();

private:
    const CountedChanges countedChanges_;  // if this call is part of another one, the changes that count there
};

template<class Self, class... Typed>
class FunctionArguments
    : public Object<Self, IRasterFunctionArguments, Typed..., IArgumentsRevision, PersistedInText<Self>> {
public:
    using State = ArgumentList;
    static constexpr Versions versions{1};
    State state;

    HRESULT GetValue(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        return this->guarded([&] {
            const std::optional<Variant> found = state.find(bstrToUtf8(name));
            return found ? give(value, *found) : E_FAIL;
        });
    }
    HRESULT PutValue(BSTR name, VARIANT value) override {
        if (!name || !*name) return E_INVALIDARG;
        return this->guarded([&] { change([&] { state.put(bstrToUtf8(name), Variant(value)); }); });
    }
    HRESULT Remove(BSTR name) override {
        return this->guarded([&] {
            if (!state.remove(bstrToUtf8(name))) return S_FALSE;
            afterStateChange();
            return S_OK;
        });
    }
    HRESULT get_Names(IStringArray** names) override {
        return this->guarded([&] {
            std::vector<std::string> all;
            for (const NamedArgument& item : state.items()) all.push_back(item.name);
            return give(names, newStringArray(all));
        });
    }
    HRESULT get_Values(IVariantArray** values) override {
        return this->guarded([&] {
            const auto all = create<IVariantArray>(classes::VariantArray);
            for (const NamedArgument& item : state.items()) check(all->Add(item.value));
            return give(values, all);
        });
    }
    uint64_t revision() override { return revision_; }
    void afterStateChange() { revision_ = nextArgumentsRevision(); }

protected:
    template<class T> HRESULT number(const char* name, T* out, std::type_identity_t<T> otherwise) {
        return this->guarded([&] {
            const std::optional<Variant> found = state.find(name);
            return give(out, found && !found->empty() ? found->as<T>() : otherwise);
        });
    }
    HRESULT flag(const char* name, VARIANT_BOOL* out) {
        return this->guarded([&] {
            const std::optional<Variant> found = state.find(name);
            return give(out, found && !found->empty() && found->as<bool>());
        });
    }
    template<class I> HRESULT object(const char* name, I** out) {
        return this->guarded([&] {
            const std::optional<Variant> found = state.find(name);
            return give(out, found ? found->template object<I>() : Ref<I>());
        });
    }
    template<class T> HRESULT put(const char* name, const T& value) {
        return this->guarded([&] { change([&] { state.put(name, Variant(value)); }); });
    }
    template<class I> HRESULT putObject(const char* name, I* object) { return put(name, queryAs<IUnknown>(object)); }

private:
    void change(auto&& work) {
        work();
        afterStateChange();
    }
    std::atomic<uint64_t> revision_ = nextArgumentsRevision();
};

}  // namespace vexa

// Each macro makes an argument a property of the same name: an object, a number with its default, or a flag.
#define ARGUMENT_OBJECT(Interface, Name)                                                       \
    HRESULT get_##Name(Interface** value) override { return this->object(#Name, value); }      \
    HRESULT putref_##Name(Interface* value) override { return this->putObject(#Name, value); } \
    static_assert(true)
#define ARGUMENT_NUMBER(Number, Name, otherwise)                                                 \
    HRESULT get_##Name(Number* value) override { return this->number(#Name, value, otherwise); } \
    HRESULT put_##Name(Number value) override { return this->put(#Name, value); }                \
    static_assert(true)
#define ARGUMENT_FLAG(Name)                                                                  \
    HRESULT get_##Name(VARIANT_BOOL* value) override { return this->flag(#Name, value); }    \
    HRESULT put_##Name(VARIANT_BOOL value) override { return this->put(#Name, value != 0); } \
    static_assert(true)
