// Helpers for hosts in C++. `create` makes an object by its class id. `check` turns a failure code into an exception
// with the library's error text, if it left one.
//
//     const auto block = create<IPixelBlock>(classes::PixelBlock);
//     check(block.query<IPixelBlockImpl>()->Init(3, 512, 512, PT_U8), "making the block");
//
// A raster is opened, shown in another reference, and saved (raster_dataset.h, spatial_reference.h):
//
//     Ref<IWorkspace> folder;
//     check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr("/data"), 0, folder.out()));
//     Ref<IRasterDataset> dataset;  // a file, a variable in one, a stored function, a mosaic dataset or its image
//     check(folder.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("a.tif"), dataset.out()));
//     Ref<IRaster> raster;
//     check(dataset->CreateDefaultRaster(raster.out()));  // has all bands, in their own grid
//     Ref<ISpatialReference> reference;
//     check(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)
//               ->CreateFromText(Bstr("EPSG:3857"), reference.out()));
//     check(raster.query<IRasterProps>()->put_SpatialReference(reference.get()));
//     Ref<IDataset> saved;  // the extension decides the format, or the third argument (formats.h)
//     check(raster.query<ISaveAs>()->SaveAs(Bstr("b.tif"), folder.get(), nullptr, saved.out()));
//
// SaveAs never replaces a file: it fails if there is one of this name. It takes no cancel object; a CancelListener
// (job_listeners.h) passes one to everything that its thread does. A cancelled operation answers E_CANCELLED or E_ABORT,
// and a band whose statistics are being computed answers E_SCAN_STOPPED.
//
// Above the id of each class, its header lists the interfaces that the class answers; `query` leads from one to the
// others. Classes that can be stored answer IPersistStream, IXMLSerialize and the like, too (persist.h, text_forms.h).
//
// This header is for hosts, not for the libraries. Functions of a host that a library calls must let no exception out.
//
// Threads may share a dataset, but each thread creates its own raster from it, and its own copy of any other object.
//
// A host may fork at any time to start programs. A child that continues without exec may use the libraries only if no
// other thread of the parent was working in them: locks held by such threads stay locked for ever. Before such a fork,
// save the rasters that the parent writes (IRasterEdit::Refresh), or release them: a child that reads one with unsaved
// cells may hang.
#pragma once

#include <vexa/error_code.h>
#include <vexa/ref.h>
#include <vexa/runtime.h>
#include <vexa/text.h>

#include <cstdio>
#include <stdexcept>

namespace vexa {
inline namespace hosts {  // keeps these functions apart from those of the same names in the libraries

class Error : public std::runtime_error {
public:
    Error(HRESULT code, const std::string& text) : std::runtime_error(text), code(code) {}
    const HRESULT code;
};

// Passes success codes through, also S_FALSE. `doing` says what failed where the library left no error text.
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

// Base of a host's own object that the libraries call: a log, a progress bar, a list of commands. It ignores reference
// counts and lives as long as its C++ scope. It may answer more than one interface.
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
