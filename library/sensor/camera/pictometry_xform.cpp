// PictometryXform: oblique images whose supplier delivers the transform as a shared library. The library is loaded once
// in a process and stays loaded. Calls to it are serialised, because nothing says that it is thread-safe.
#include <vexa/camera.h>

#include "platform/core/settings.h"
#include "xform/supplier_library.h"
#include "xform/xform_class.h"

#include <mutex>

namespace vexa {
namespace {

// The library's three entry points. One flag covers them together, so nothing may be called
// through an object that converts to false.
struct Translator {
    // Returns an undocumented value, which is ignored.
    using Translate = int32_t(int32_t count, WKSPoint* points, int32_t image);
    int32_t (*setImage)(const char16_t* name) = nullptr;  // negative: refused
    Translate *toMap = nullptr, *toImage = nullptr;
    // This has to stay the last member. Members are initialised in the order of their declaration,
    // so a pointer declared after it would be set back to null once take() had filled it.
    const bool isThere = SupplierLibrary(setting("Software\\Pictometry\\VEXA", "Library").value_or("PictTranslate.dll"))
                             .take("SetPictometryImage", setImage, "TranslateImageToLatLongArrayEx", toMap,
                                   "TranslateLatLongToImageArrayEx", toImage);

    explicit operator bool() const { return isThere; }
};
const Translator& translator() {
    // The first call loads the library, and other threads wait until that is done. A failed load
    // is kept as well, so a setting changed later has no effect in this process.
    static const Translator once;
    return once;
}
std::mutex calling;

struct PictometryState : XformState {
    std::string file;
    int32_t image = 0;  // the library's handle of the image

    PictometryState() { reference = newReference(SpatialReference::fromCode(4326)); }
    void fields(auto& a) {
        const bool found = a("ImageFile", file);
        if (a.xml && a.reading && !found) fail(E_FAIL, "The text doesn't name an image.");
    }
    void check() {
        // The handle isn't among the stored fields, so it is fetched anew from the name. Clearing
        // it first keeps the handle of an earlier image from surviving when imageOf fails.
        image = 0;
        if (!file.empty()) image = imageOf(file);
    }
    static int32_t imageOf(const std::string& name) {
        if (!translator()) fail(E_FAIL, "The library that knows oblique images isn't there.");
        const std::lock_guard lock(calling);
        const int32_t image = translator().setImage(toUtf16(name).c_str());
        if (image < 0) fail(E_FAIL, "The library for oblique images refuses " + name + ".");
        return image;
    }
};

class PictometryXform final : public Object<PictometryXform, BasicXform<PictometryXform, IPictometryXform>,
                                            ICustomXform, PersistedInText<PictometryXform>> {
public:
    static constexpr Guid clsid = classes::PictometryXform;
    static constexpr auto className = "PictometryXform";
    static constexpr Versions versions{-1, -1, -1, -1, 1, 2};
    using State = PictometryState;
    State state;

    // The library answers in longitudes and latitudes, so the reference that PictometryState sets
    // stays fixed.
    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_INVALIDARG; }
    HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) override {
        return state.image ? BasicXform::Transform(direction, count, points) : E_PENDING;
    }
    void move(vexaTransformDirection direction, std::span<Coord> points) const {
        // Transform turns calls away while there is no handle, and a handle comes from imageOf,
        // which fails without the library. The pointer is therefore not null when the points come
        // by that way.
        const auto translate = direction == TransformForward ? translator().toMap : translator().toImage;
        const std::lock_guard lock(calling);
        // The points are overwritten in place. The cast needs Coord and WKSPoint to have the same
        // layout.
        translate(static_cast<int32_t>(points.size()), reinterpret_cast<WKSPoint*>(points.data()), state.image);
    }

    HRESULT get_ImageFile(BSTR* name) override { return give(name, state.file); }
    HRESULT put_ImageFile(BSTR name) override {
        return guarded([&] {
            const std::string file = bstrToUtf8(name);
            // The library is asked before anything is stored. If it refuses the name, the earlier
            // handle and the earlier name stay together.
            state.image = PictometryState::imageOf(file);
            state.file = file;
        });
    }
    HRESULT Initialize(BSTR path, BSTR) override { return put_ImageFile(path); }
    HRESULT get_Approximation(VARIANT_BOOL* approximation) override { return give(approximation, true); }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        if (!equal) return E_POINTER;
        const auto same = implementation<PictometryXform>(other);
        const NoCaseLess less;
        // Names are equal when neither sorts before the other regardless of case, so "b.psi"
        // equals "b.PSI".
        return give(equal, same && !less(state.file, same->state.file) && !less(same->state.file, state.file));
    }

private:
    bool isIdentity() override { return !translator(); }
};
REGISTER_CLASS(PictometryXform);

}  // namespace
}  // namespace vexa
