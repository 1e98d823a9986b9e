// Settings that reach the raster classes without a parameter: switches of the calling thread, and objects that the
// whole process shares.
#include <vexa/environment.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "raster/shared_objects.h"

#include <cstdlib>
#include <map>
#include <mutex>

namespace vexa {
namespace {

// Answers from its own settings first and then, for the Bool and String getters, from environment
// variables. There is one object for each thread, so a setting made on one thread isn't seen on
// another.
class RasterEnvironment final : public Object<RasterEnvironment, IRasterEnvironment> {
public:
    static constexpr Guid clsid = classes::RasterEnvironment;
    static constexpr auto className = "RasterEnvironment";
    static constexpr bool perThread = true;

    // Whatever the settings return other than S_OK becomes E_FAIL, so a missing name is a failure
    // here.
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        return settings_->GetProperty(name, value) == S_OK ? S_OK : E_FAIL;
    }
    HRESULT SetProperty(BSTR name, VARIANT value) override { return settings_->SetProperty(name, value); }
    HRESULT RemoveProperty(BSTR name) override { return settings_->RemoveProperty(name); }
    // Text is true if it is TRUE, YES, ON or 1 in any case, and false otherwise, so "0" and
    // "maybe" are both false. Other types are converted. A missing name gives S_FALSE, unlike the
    // E_FAIL of GetStringProperty.
    HRESULT GetBoolProperty(BSTR name, VARIANT* value) override {
        return find(name, value, S_FALSE, [](const Variant& found) -> Variant {
            if (found.type() != VT_BSTR) return found.convertedTo(VT_BOOL);
            for (const char* yes : {"TRUE", "YES", "ON", "1"})
                if (equalNoCase(found.text(), yes)) return true;
            return false;
        });
    }
    // The value keeps its type: a setting stored as the number 2 comes back as a number.
    HRESULT GetStringProperty(BSTR name, VARIANT* value) override {
        return find(name, value, E_FAIL, [](const Variant& found) { return found; });
    }

private:
    template<class Convert> HRESULT find(BSTR name, VARIANT* value, HRESULT resultIfMissing, Convert&& convert) {
        return guarded(value, [&] {
            Variant property;
            if (settings_->GetProperty(name, property.out()) != S_OK) {
                // The length is counted in UTF-16 units, so 259 is still accepted and 260 isn't.
                // An unset variable and an empty one both have length 0 and count as missing.
                constexpr uint32_t tooLong = 260;  // hosts treat a longer variable as a missing one
                const char* variable = std::getenv(bstrToUtf8(name).c_str());
                const Bstr text(variable ? variable : "");
                const uint32_t length = SysStringLen(text);
                if (length == 0 || length >= tooLong) return resultIfMissing;
                property = Variant(variable);
            }
            *value = convert(property).detach();
            return S_OK;
        });
    }

    const Ref<IPropertySet2> settings_ = newPropertySet().query<IPropertySet2>();
};
REGISTER_CLASS(RasterEnvironment);

// The only object of its class, and its own factory. It lives as long as the library. Each reference to it keeps the
// library loaded, and so does its first creation until Shutdown.
class SharedRasterProperties final : public IClassFactory, public ISharedRasterProperties, public IClassID {
public:
    constexpr SharedRasterProperties() = default;

    HRESULT QueryInterface(const Guid& id, void** out) override {
        if (!out) return E_POINTER;
        if (id == ISharedRasterProperties::iid) *out = static_cast<ISharedRasterProperties*>(this);
        else if (id == IClassFactory::iid || id == IUnknown::iid) *out = static_cast<IClassFactory*>(this);
        else if (id == IClassID::iid) *out = static_cast<IClassID*>(this);
        else *out = nullptr;
        if (!*out) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    // The object is static and isn't deleted by its count, so the returned 2, and the 1 from
    // Release, are fixed values and not the number of references.
    ULONG AddRef() override {
        ++thisModule.liveCount;
        ++references_;
        return 2;
    }
    // liveCount goes down last, as the library may be unloaded once it reaches 0 and release()
    // still runs its code.
    ULONG Release() override {
        // Values that were stored after Shutdown can't be reached any more once the last holder leaves.
        if (--references_ == 0 && state_ == closed) release();
        --thisModule.liveCount;
        return 1;
    }

    HRESULT CreateInstance(IUnknown* outer, const Guid& id, void** out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        if (outer) return CLASS_E_NOAGGREGATION;
        {
            // The lock makes creation and Shutdown take turns. Just the step from idle to open
            // locks the library, so Shutdown has exactly one lock to give back.
            const std::lock_guard lock(changing_);
            if (state_ == closed) return E_NOINTERFACE;
            if (state_.exchange(open) == idle) LockServer(true);
        }
        return QueryInterface(id, out);
    }
    HRESULT LockServer(BOOL lock) override {
        thisModule.liveCount += lock ? 1 : -1;
        return S_OK;
    }

    HRESULT Shutdown() override {
        {
            const std::lock_guard lock(changing_);
            // Before the first creation there is nothing to shut down, which gives S_FALSE; a
            // repeated call gives S_OK and doesn't unlock the library twice.
            if (state_ != open) return state_ == closed ? S_OK : S_FALSE;
            state_ = closed;
        }
        // Must stay outside the block above: release() takes changing_ itself, and a std::mutex
        // can't be locked twice by one thread.
        release();
        return LockServer(false);
    }
    HRESULT SetProperty(const char16_t* key, IUnknown* value) override {
        if (!key || !value) return E_INVALIDARG;
        return vexa::guarded([&] {
            // Declared before the lock and therefore destroyed after it. The swap leaves the old
            // value in here.
            Ref<IUnknown> held(value);
            const std::lock_guard lock(changing_);
            if (!entries_) entries_ = new Entries;
            // The old value is released after the lock, as its destructor may call this object.
            std::swap((*entries_)[key], held);
        });
    }
    // Keys are case-sensitive. For an unknown key the result is S_FALSE and *value isn't written.
    // The reference is handed out under the lock, so another thread can't replace and release the
    // value in between.
    HRESULT GetProperty(const char16_t* key, IUnknown** value) override {
        if (!value) return E_POINTER;
        if (!key) return E_INVALIDARG;
        return vexa::guarded([&] {
            const std::lock_guard lock(changing_);
            if (!entries_) return S_FALSE;
            const auto found = entries_->find(key);
            return found == entries_->end() ? S_FALSE : give(value, found->second);
        });
    }
    // Asks whether the entry exists and isn't empty; what it holds doesn't matter. The result of
    // GetProperty can be ignored, since object stays empty for an unknown key and this then ends
    // in S_FALSE.
    HRESULT HasStatsHistogram(const char16_t* key, VARIANT_BOOL* has) override {
        return vexa::guarded(has, [&] {
            Ref<IUnknown> object;
            GetProperty(key, object.out());
            const std::optional<Variant> value = findProperty(object.query<IPropertySet>().get(), "StatsHistogram");
            return value && value->type() != VT_EMPTY ? give(has, true) : S_FALSE;
        });
    }

    HRESULT get_ClassID(Guid* classId) override { return give(classId, classes::SharedRasterProperties); }
    HRESULT get_ProgID(BSTR* progId) override {
        return progId ? ProgIDFromCLSID(classes::SharedRasterProperties, progId) : E_POINTER;
    }

private:
    using Entries = std::map<std::u16string, Ref<IUnknown>, std::less<>>;
    enum State { idle, open, closed };

    // The map is detached under the lock but deleted after it, because destructors of the values
    // may call this object. A second call finds a null pointer, and deleting that does nothing.
    void release() {
        Entries* all;
        {
            const std::lock_guard lock(changing_);
            all = std::exchange(entries_, nullptr);
        }
        delete all;
    }

    std::mutex changing_;
    // The map is created when needed and never destroyed at the process's end: the libraries of the values may be gone
    // by then.
    Entries* entries_ = nullptr;
    // idle becomes open with the first CreateInstance, and open becomes closed with Shutdown.
    // There is no way back from closed.
    std::atomic<State> state_ = idle;
    std::atomic<int32_t> references_ = 0;
};
// Initialized at compile time, so it can be used while other static objects are still being
// constructed.
constinit SharedRasterProperties sharedProperties;
ClassEntry sharedEntry{{.clsid = classes::SharedRasterProperties,
                        .name = "SharedRasterProperties",
                        .make = nullptr,
                        .freeThreaded = true,
                        .typeName = "SharedRasterProperties",
                        .ownFactory = &sharedProperties}};

}  // namespace

// Asks the object directly and not through CreateInstance, so looking up a key doesn't open it. An
// unknown key gives S_FALSE, a success code, and leaves value empty.
Ref<IUnknown> sharedObject(const char16_t* key) {
    Ref<IUnknown> value;
    check(sharedProperties.GetProperty(key, value.out()));
    return value;
}

}  // namespace vexa
