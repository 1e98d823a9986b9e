// The formats of raster files: which exist, which one a file has, and which pixel types each can store. Class
// FormatList, one object per thread.
#pragma once

#include <vexa/automation.h>
#include <vexa/pixel_type.h>

namespace vexa {

// All interfaces obtained from one list describe the format that was selected last.
struct IFormatData : IUnknown {
    static constexpr Guid iid{"43E890D1-5ED9-11D3-80EA-00500462E955"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_DisplayName(BSTR* name) = 0;
    virtual HRESULT get_ReservedNumber(int32_t* number) = 0;    // -1
    virtual HRESULT get_Template(BSTR* pattern) = 0;            // "*.tif"
    virtual HRESULT get_ReservedFlag(VARIANT_BOOL* flag) = 0;   // false
    virtual HRESULT get_DefaultExtension(BSTR* extension) = 0;  // ".tif"
    virtual HRESULT get_Extension(BSTR* extension) = 0;         // "TIF"
    virtual HRESULT get_IsFolderBased(VARIANT_BOOL* is) = 0;
    virtual HRESULT get_IsWritable(VARIANT_BOOL* is) = 0;
    virtual HRESULT get_ReservedFlag2(VARIANT_BOOL* flag) = 0;  // true
};

struct IFormatList : IUnknown {
    static constexpr Guid iid{"34BD97E1-5ED8-11D3-80EA-00500462E955"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Format(int32_t index, IFormatData** format) = 0;  // selects it
    virtual HRESULT get_CurrentFormat(int32_t* index) = 0;
    virtual HRESULT put_CurrentFormat(int32_t index) = 0;
};

// Recognises a file's format by its extension. The file itself is read only where the extension doesn't decide it.
struct IFormatTest : IUnknown {
    static constexpr Guid iid{"3D3E5180-6C5D-11D3-80EE-00500462E955"};
    virtual HRESULT IsFormat(BSTR path, BSTR format, VARIANT_BOOL* is) = 0;
    virtual HRESULT FindFormat(BSTR path, IFormatData** format) = 0;  // selects it; E_FAIL when there is none
};

struct IRasterFormatControl : IUnknown {
    static constexpr Guid iid{"07F9AF37-9121-480B-82E9-760C96E16618"};
    virtual HRESULT get_Mode(int32_t* mode) = 0;  // 1, the only one
    virtual HRESULT put_Mode(int32_t mode) = 0;
};

struct IFormatListImpl : IUnknown {
    static constexpr Guid iid{"C64AB0F7-F876-405F-A35D-BBD9A1E7BA65"};
    virtual HRESULT get_Mode(int32_t* mode) = 0;
    virtual HRESULT put_Mode(int32_t mode) = 0;
    // All three answer true: what isn't possible fails when it is tried. `can` may be null.
    virtual HRESULT CanOpen(BSTR path, VARIANT_BOOL* can) = 0;
    virtual HRESULT CanWrite(BSTR format, VARIANT_BOOL* can) = 0;
    virtual HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) = 0;
    virtual HRESULT AddAlias(BSTR name, BSTR alias) = 0;  // S_FALSE when there is no such name
    // `driver` names the GDAL driver that reads the format. It may be null, but not the name of a
    // driver that doesn't exist.
    virtual HRESULT RegisterFormat(BSTR name, BSTR extension, BSTR pattern, BSTR driver, IUnknown* reserved,
                                   VARIANT_BOOL writable, VARIANT_BOOL folderBased) = 0;
    // Finds the pixel type in which a format stores `type`: the type itself, else the next larger one; S_FALSE and -1
    // when there is none. `format` is an extension, with or without a dot. With `withoutJpeg`, JPG and JP2 give E_FAIL.
    // FindCreatablePixelType finds none for formats that are only written from a finished raster, such as PNG.
    virtual HRESULT FindCreatablePixelType(BSTR format, rstPixelType type, int32_t bands, VARIANT_BOOL withoutJpeg,
                                           rstPixelType* found) = 0;
    virtual HRESULT FindPixelType(BSTR format, rstPixelType type, int32_t bands, VARIANT_BOOL withoutJpeg,
                                  rstPixelType* found) = 0;
    virtual HRESULT Reload() = 0;  // reads the list of formats again from the file beside the library
};

namespace classes {
// Answers IFormatData, IFormatList, IFormatTest, IRasterFormatControl, IFormatListImpl.
inline constexpr Guid FormatList{"53B7C0B9-41FB-4B00-B51A-FA5CC5B785FE"};
}  // namespace classes

}  // namespace vexa
