// Pixel blocks carry pixels and their NoData masks between rasters, transforms, filters and operations. Points say
// where a block lies and how large it is.
#pragma once

#include <vexa/automation.h>
#include <vexa/pixel_type.h>

namespace vexa {

// The shape of a block. IPixelBlock2 and IPixelBlock3 repeat these operations.
struct IPixelBlock : IUnknown {
    static constexpr Guid iid{"169BAFE0-40F6-11D2-9CFA-00A0249480F0"};
    virtual HRESULT get_PlaneCount(int32_t* count) = 0;
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT get_PixelType(int32_t plane, rstPixelType* type) = 0;
    // Sets the type of all planes; the pixels are lost.
    virtual HRESULT put_PixelType(int32_t plane, rstPixelType type) = 0;
    virtual HRESULT get_BytesPerPixel(int32_t* bytes) = 0;
    virtual HRESULT get_SafeArray(int32_t plane, VARIANT* pixels) = 0;  // a copy
    virtual HRESULT put_SafeArray(int32_t plane, VARIANT pixels) = 0;
    // S_FALSE and an empty value where the pixel is invalid.
    virtual HRESULT GetVal(int32_t plane, int32_t x, int32_t y, VARIANT* value) = 0;
};

struct IPixelBlock2 : IUnknown {
    static constexpr Guid iid{"22DDED84-D0A6-448E-95BE-284503AC9CAC"};
    virtual HRESULT get_PlaneCount(int32_t* count) = 0;
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT get_PixelType(int32_t plane, rstPixelType* type) = 0;
    virtual HRESULT put_PixelType(int32_t plane, rstPixelType type) = 0;
    virtual HRESULT get_BytesPerPixel(int32_t* bytes) = 0;
    virtual HRESULT get_PixelDataByRef(int32_t plane, VARIANT* pixels) = 0;
    virtual HRESULT GetVal(int32_t plane, int32_t x, int32_t y, VARIANT* value) = 0;
};

// Arrays given by reference (ByRef) are the block's own storage: writing into them changes the block. They stay valid
// until the block is initialised anew or deleted. Pixels are indexed (column, row). A mask has one bit per pixel, set
// where the pixel is valid; the first pixel is the highest bit of the first byte.
struct IPixelBlock3 : IUnknown {
    static constexpr Guid iid{"0ED55C8F-1EC2-4B40-A5D9-F3DA548F1F40"};
    virtual HRESULT get_PlaneCount(int32_t* count) = 0;
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT get_PixelType(int32_t plane, rstPixelType* type) = 0;
    virtual HRESULT put_PixelType(int32_t plane, rstPixelType type) = 0;
    virtual HRESULT get_BytesPerPixel(int32_t* bytes) = 0;
    virtual HRESULT get_PixelData(int32_t plane, VARIANT* pixels) = 0;
    virtual HRESULT put_PixelData(int32_t plane, VARIANT pixels) = 0;
    virtual HRESULT get_PixelDataByRef(int32_t plane, VARIANT* pixels) = 0;
    virtual HRESULT GetVal(int32_t plane, int32_t x, int32_t y, VARIANT* value) = 0;
    virtual HRESULT put_NoDataMask(int32_t plane, VARIANT mask) = 0;
    virtual HRESULT get_NoDataMask(int32_t plane, VARIANT* mask) = 0;
    virtual HRESULT get_NoDataMaskByRef(int32_t plane, VARIANT* mask) = 0;
    virtual HRESULT GetNoDataMaskVal(int32_t plane, int32_t x, int32_t y, VARIANT* valid) = 0;
    virtual HRESULT HasNoData(int32_t plane, VARIANT_BOOL* any) = 0;
    virtual HRESULT ClearPlane(int32_t plane) = 0;  // zeros (ones in 1-bit planes), all invalid
    virtual HRESULT Mask(VARIANT noData) = 0;       // pixels with this value become invalid, all others valid
};

struct IPixelBlock4 : IUnknown {
    static constexpr Guid iid{"7007286C-BE43-4C88-8DB6-B6EE88BAD01B"};
    virtual HRESULT Init(int32_t planes, int32_t width, int32_t height, rstPixelType type) = 0;
    virtual HRESULT InitFrom(IPixelBlock* source, VARIANT noData) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT get_Bytes(SAFEARRAY** bytes) = 0;  // for each plane its pixels, then its mask
    virtual HRESULT HasNoData(VARIANT_BOOL* any) = 0;
    virtual HRESULT HasValidPixels(VARIANT_BOOL* any) = 0;
};

struct IPixelBlock5 : IUnknown {
    static constexpr Guid iid{"4915B871-AC65-4152-9BB0-5A6832E70B62"};
    virtual HRESULT ClearPlaneToNoData(int32_t plane, VARIANT noData) = 0;
    virtual HRESULT ClearToNoData(VARIANT noData) = 0;
    virtual HRESULT get_AnyValidMask(VARIANT* mask) = 0;  // valid in any plane
    virtual HRESULT get_AllValidMask(VARIANT* mask) = 0;  // valid in all planes
    virtual HRESULT MaskEx(VARIANT noData, VARIANT noData2) = 0;
};

struct IPixelBlockImpl : IUnknown {
    static constexpr Guid iid{"019C1631-44DB-4687-BC0E-9328C6E55BBF"};
    virtual HRESULT Init(int32_t planes, int32_t width, int32_t height, rstPixelType type) = 0;
    virtual HRESULT InitFrom(IPixelBlock* source, VARIANT noData) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT get_Bytes(SAFEARRAY** bytes) = 0;
    virtual HRESULT HasNoData(VARIANT_BOOL* any) = 0;
    virtual HRESULT HasValidPixels(VARIANT_BOOL* any) = 0;
    virtual HRESULT ReinterpretAsInt32() = 0;
    virtual HRESULT ReinterpretAsFloat32() = 0;
    virtual HRESULT put_Bytes(SAFEARRAY** bytes) = 0;
    virtual HRESULT get_BlockMaskByRef(VARIANT* mask) = 0;
    virtual HRESULT EnableBlockMask(VARIANT_BOOL enable) = 0;
    virtual HRESULT BlockMaskHasNoData(VARIANT_BOOL* any) = 0;
};

// An object and a number that a reader attaches to the blocks it works with; the block itself ignores them.
struct IDraftPixelBlockImpl : IUnknown {
    static constexpr Guid iid{"6F5A1AAA-A69F-4AC5-8015-3ED522B9B440"};
    virtual HRESULT putref_AttachedObject(IUnknown* object) = 0;
    virtual HRESULT get_AttachedObject(IUnknown** object) = 0;
    virtual HRESULT put_AttachedValue(double value) = 0;
    virtual HRESULT get_AttachedValue(double* value) = 0;
};

// A pair of numbers: a pixel position (column, row) or a size (width, height).
struct IPnt : IUnknown {
    static constexpr Guid iid{"55614793-3490-11D3-A627-0008C7D3AF56"};
    virtual HRESULT get_X(double* x) = 0;
    virtual HRESULT put_X(double x) = 0;
    virtual HRESULT get_Y(double* y) = 0;
    virtual HRESULT put_Y(double y) = 0;
    virtual HRESULT SetCoords(double x, double y) = 0;
};
struct IPoint;
struct IPnt2 : IPnt {
    using Base = IPnt;
    static constexpr Guid iid{"7215CFBD-85BF-430C-AF71-D7A17B5BD3F5"};
    virtual HRESULT SetFromPoint(IPoint* point) = 0;
    virtual HRESULT CopyToPoint(IPoint* point) = 0;
    virtual HRESULT PutCoords(double x, double y) = 0;
    virtual HRESULT QueryCoords(double* x, double* y) = 0;
};

struct ISpatialReference;
struct ICellsizeConversion : IUnknown {
    static constexpr Guid iid{"DA8CBCBE-02C9-47B8-844E-71B502773284"};
    virtual HRESULT ProjectCellsize(ISpatialReference* from, ISpatialReference* to) = 0;
};

namespace classes {
// Answers IPixelBlock, IPixelBlock2, IPixelBlock3, IPixelBlock4, IPixelBlock5, IPixelBlockImpl,
// IDraftPixelBlockImpl.
inline constexpr Guid PixelBlock{"AB1B6868-B08C-443A-B7EF-F6B2FDEC434C"};
// Answers IPnt2, ICellsizeConversion.
inline constexpr Guid Pnt{"064087E4-09B9-4892-A893-FCA89BB171D1"};
// Answers IPnt, ICellsizeConversion.
inline constexpr Guid DblPnt{"1F1A2725-6B9D-44A5-B75E-9E4CD9B9F90A"};
}  // namespace classes

}  // namespace vexa
