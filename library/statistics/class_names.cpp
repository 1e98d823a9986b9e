// RasterClassNames: the names of a raster's classes. Callers read the array in place.
#include <vexa/colormap.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/safe_array.h"

namespace vexa {
namespace {

class RasterClassNames final : public Object<RasterClassNames, IRasterClassNames> {
public:
    static constexpr Guid clsid = classes::RasterClassNames;
    static constexpr auto className = "RasterClassNames";

    ~RasterClassNames() { SafeArrayDestroy(names_); }

    HRESULT Init(int32_t count) override {
        // The member is cleared before anything can fail, so a refused count leaves no array
        // rather than a pointer to a freed one.
        SafeArrayDestroy(std::exchange(names_, nullptr));
        if (count < 0) return E_INVALIDARG;
        names_ = SafeArrayCreateVector(VT_BSTR, 0, static_cast<uint32_t>(count));
        return names_ ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT get_Count(int32_t* count) override { return give(count, this->count()); }
    HRESULT put_Name(int32_t index, BSTR name) override {
        if (index < 0 || index >= count()) return E_INVALIDARG;
        return guarded([&] {
            // The copy is made before the old name is freed, so a failed conversion leaves the
            // entry as it was. detach then hands the new string to the array.
            Bstr copy(bstrToUtf8(name));
            SysFreeString(std::exchange(names()[index], copy.detach()));
        });
    }
    HRESULT get_Name(int32_t index, BSTR* name) override {
        if (!name) return E_POINTER;
        *name = nullptr;
        // Unlike in put_Name, an index out of range is no error: it gives S_FALSE and null, while
        // a class without a name gives S_OK and null.
        if (index < 0 || index >= count()) return S_FALSE;
        if (!names()[index]) return S_OK;
        return guarded([&] { *name = Bstr(bstrToUtf8(names()[index])).detach(); });
    }
    HRESULT ClassOf(double value, int32_t* index) override {
        if (!index) return E_POINTER;
        value += 0.5;
        // Tested before the cast, which is undefined for numbers outside int32_t; NaN fails here
        // too. With the half added above, 2.4 becomes 2.9 and gives 2, and 2.5 gives 3.
        if (!(value > INT32_MIN - 1.0 && value < INT32_MAX + 1.0)) return E_INVALIDARG;
        *index = static_cast<int32_t>(value);
        return S_OK;
    }
    HRESULT get_Names(VARIANT* names) override {
        if (!names || !names_) return E_POINTER;
        *names = {};
        names->vt = VT_BYREF | VT_ARRAY | VT_BSTR;
        // Refers to the member itself, so the caller must not free the array and may use it only
        // while this object exists. After another Init the reference leads to the new array.
        names->arrayRef = &names_;
        return S_OK;
    }

private:
    int32_t count() const { return static_cast<int32_t>(elementCount(names_)); }
    BSTR* names() const { return static_cast<BSTR*>(names_->data); }
    SAFEARRAY* names_ = nullptr;
};
REGISTER_CLASS(RasterClassNames);

}  // namespace
}  // namespace vexa
