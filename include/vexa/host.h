// What a host in C++ needs at every step: `create` makes an object by its class id, `check` turns a failure into an
// exception that says what went wrong, in the words of the library where it left any.
//
//     const auto block = create<IPixelBlock>(classes::PixelBlock);
//     check(block.query<IPixelBlockImpl>()->Init(3, 512, 512, PT_U8), "making the block");
//
// A raster is opened, shown in another reference, and saved (raster_dataset.h, spatial_reference.h):
//
//     Ref<IWorkspace> folder;
//     check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr("/data"), 0, folder.out()));
//     Ref<IRasterDataset> dataset;  // of a file, a variable in one, a stored function, a mosaic dataset or its image
//     check(folder.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("a.tif"), dataset.out()));
//     Ref<IRaster> raster;
//     check(dataset->CreateDefaultRaster(raster.out()));  // of all bands, in their own grid
//     Ref<ISpatialReference> reference;
//     check(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)
//               ->CreateFromText(Bstr("EPSG:3857"), reference.out()));
//     check(raster.query<IRasterProps>()->put_SpatialReference(reference.get()));
//     Ref<IDataset> saved;  // in the format that the name's extension tells, or in one of formats.h
//     check(raster.query<ISaveAs>()->SaveAs(Bstr("b.tif"), folder.get(), nullptr, saved.out()));
//
// SaveAs takes no cancel object: a CancelListener hands one to all that its thread does (job_listeners.h). What is stopped
// answers E_CANCELLED or E_ABORT.
//
// Above the id of each class its header tells which interfaces it answers, `query` leads from one to the others. What can
// be stored answers IPersistStream, IXMLSerialize and their kin, too (persist.h, text_forms.h).
//
// For hosts alone. Their operations that a library calls must let no exception out.
//
// Threads may share a dataset; each makes a raster of its own of it, as it does with all other objects.
//
// A host may fork at any time to start programs. A child that goes on by itself may use the libraries only where none of
// the parent's other threads was at work in them: locks that these held stay locked.
#pragma once

#include <vexa/error_code.h>
#include <vexa/ref.h>
#include <vexa/runtime.h>
#include <vexa/text.h>

#include <cstdio>
#include <stdexcept>

namespace vexa {
inline namespace hosts {  // the libraries have functions of these names, which must not be taken for them

class Error : public std::runtime_error {
public:
    Error(HRESULT code, const std::string& text) : std::runtime_error(text), code(code) {}
    const HRESULT code;
};

// Passes successes through, also S_FALSE. `doing` is told where the library left no text.
inline HRESULT check(HRESULT result, std::string_view doing = "a call") {
    if (succeeded(result)) return result;
    Ref<IErrorInfo> info;
    Bstr text;
    if (GetErrorInfo(0, info.out()) == S_OK) {
        HRESULT toldOf = result;
        if (const auto story = info.query<IErrorCode>()) story->get_Code(&toldOf);
        if (toldOf == result) info->GetDescription(text.out());
    }
    char code[16];
    std::snprintf(code, sizeof code, " (0x%08X)", static_cast<unsigned>(result));
    const std::string told = text.str();
    throw Error(result, (told.empty() ? std::string(doing) + " failed" : told) + code);
}

template<class I> Ref<I> create(const Guid& classId) {
    Ref<I> object;
    check(JxCreateInstance(classId, nullptr, 23, I::iid, reinterpret_cast<void**>(object.out())), "creating an object");
    return object;
}

// For an object of the host's own that the libraries call: a log, a bar, a list of commands. It lives as long as its block,
// whoever counts. It may answer more than one interface.
template<class I, class... More> struct Callback : I, More... {
    HRESULT QueryInterface(const Guid& id, void** out) override {
        *out = id == IUnknown::iid || id == I::iid ? static_cast<I*>(this) : nullptr;
        ((id == More::iid ? void(*out = static_cast<More*>(this)) : void()), ...);
        return *out ? S_OK : E_NOINTERFACE;
    }
    ULONG AddRef() override { return 2; }
    ULONG Release() override { return 1; }
};

}  // namespace hosts
}  // namespace vexa
