// Pixel filters change pixel blocks in place. A raster with a filter runs it over every block that it reads. A filter
// with a neighbourhood tells its size, and the raster reads that much more around each block.
//
// A host's own filter can compute an index while a raster is read. It gets blocks with all bands of the raster, in the
// pixel type that the caller reads, one after the other. This one puts the vegetation index into the first band:
//
//     struct Ndvi : Callback<IPixelFilter> {
//         HRESULT GetSize(int32_t* columns, int32_t* rows) override { return *columns = *rows = 1, S_OK; }
//         HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return *column = *row = 0, S_OK; }
//         HRESULT Filter(IPixelBlock* block) override try {
//             const auto pixels = Ref(block).query<IPixelBlock3>();
//             const auto valuesOf = [&](int32_t band) {
//                 VARIANT values;
//                 check(pixels->get_PixelDataByRef(band, &values), "finding a band");
//                 if (values.vt != (VT_BYREF | VT_ARRAY | VT_R4)) throw Error(E_INVALID_PIXEL_TYPE, "no floats");
//                 const SAFEARRAY& array = **values.arrayRef;
//                 return std::span(static_cast<float*>(array.data), array.bounds[0].count * array.bounds[1].count);
//             };
//             const std::span<float> red = valuesOf(0), infrared = valuesOf(3);
//             std::ranges::transform(red, infrared, red.begin(), [](float r, float i) { return (i - r) / (i + r); });
//             VARIANT mask;  // of the pixels that are valid in all bands
//             check(Ref(block).query<IPixelBlock5>()->get_AllValidMask(&mask));
//             const HRESULT result = pixels->put_NoDataMask(0, mask);
//             return VariantClear(&mask), result;
//         } catch (const Error& error) { return error.code; }
//     };
//
// The index has fractions, so the raster has to be read as floats. Its other bands are saved as they are:
//
//     Ndvi ndvi;
//     check(raster.query<IPixelOperation>()->putref_PixelFilter(&ndvi));
//     check(raster.query<IRasterProps>()->put_PixelType(PT_F32));
//     Ref<IDataset> saved;
//     check(raster.query<ISaveAs>()->SaveAs(Bstr("ndvi.tif"), folder.get(), nullptr, saved.out()));
//     check(raster.query<IPixelOperation>()->putref_PixelFilter(nullptr));  // `ndvi` ends before the raster
#pragma once

#include <vexa/raster.h>

namespace vexa {

struct IPixelFilter : IUnknown {
    static constexpr Guid iid{"90E3DE9D-4FFF-4575-B833-3AD29A57EECA"};
    virtual HRESULT GetSize(int32_t* columns, int32_t* rows) = 0;
    virtual HRESULT GetCenterPosition(int32_t* column, int32_t* row) = 0;
    virtual HRESULT Filter(IPixelBlock* block) = 0;
};
// Answered by filters that want to know which area is going to be read.
struct IPixelFilter2 : IUnknown {
    static constexpr Guid iid{"ED30705B-437A-4FF4-93B3-F1947C70668B"};
    virtual HRESULT PrepareRaster(int32_t columns, int32_t rows, IEnvelope* extent) = 0;
    virtual HRESULT PrepareBlock(IPnt* topLeft, int32_t columns, int32_t rows) = 0;
};
struct IPixelFilter3 : IUnknown {
    static constexpr Guid iid{"0ED41A27-9699-4B09-B3AF-7CFFD9F57C28"};
    virtual HRESULT Prepare(IRaster* raster) = 0;
};

// A chain of filters: each works on the result of the one before.
struct IPixelFilterCollection : IUnknown {
    static constexpr Guid iid{"9E73CB76-57E8-4D93-BB45-1F4552A9C8DE"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Insert(int32_t index, IPixelFilter* filter) = 0;  // a negative index appends
    virtual HRESULT Add(IPixelFilter* filter) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT Find(IPixelFilter* filter, int32_t* index) = 0;
    virtual HRESULT get_Filter(int32_t index, IPixelFilter** filter) = 0;
    virtual HRESULT put_Filter(int32_t index, IPixelFilter* filter) = 0;
    virtual HRESULT Clear() = 0;
};
struct IMultibandFilter : IUnknown {
    static constexpr Guid iid{"B6C6883C-5487-4B5A-9162-AC8E2DA34F5A"};
    virtual HRESULT GetBandFilter(int32_t band, IPixelFilter** filter) = 0;  // the filter that acts on this band
};

using vexaFilterAccessType = int32_t;
struct IFilterAccess : IUnknown {
    static constexpr Guid iid{"245DB576-4AD1-4AFC-9D4B-60F2796C9CBF"};
    virtual HRESULT get_Access(vexaFilterAccessType* access) = 0;
    virtual HRESULT put_Access(vexaFilterAccessType access) = 0;
};

namespace classes {
// Answers IPixelFilter, IPixelFilter2, IPixelFilter3, IPixelFilterCollection, IMultibandFilter.
inline constexpr Guid PixelFilterCollection{"E6DB06FB-51BC-4CC4-B328-A3202B743E92"};
// Answers IPixelFilter, IPixelFilter2, IPixelFilter3, IPixelFilterCollection, IMultibandFilter.
inline constexpr Guid MultibandFilter{"E09F6D8B-90A8-43FB-857A-9ADC30F9A6E7"};
}  // namespace classes

}  // namespace vexa
