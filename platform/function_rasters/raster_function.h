// Base class of all raster functions. A function says how its arguments become a source of pixels:
//
//     class ClipFunction final : public RasterFunction<ClipFunction> {
//     public:
//         static constexpr Guid clsid = classes::ClipFunction;
//         static constexpr auto className = "ClipFunction";
//         static Pixels compute(const FunctionInputs& inputs);
//     };
//
// `compute` is called once, when the function is bound. Any number of threads then read the source, which doesn't refer
// to the function.
#pragma once

#include "platform/core/coarse_time.h"
#include "platform/core/persisted.h"
#include "platform/function_rasters/derived_source.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/raster_core/raster_info_object.h"

namespace vexa {

template<class Self, class... More>
class RasterFunction
    : public Object<Self, IRasterFunction, More..., IPixelSource, IArgumentsRevision, PersistedInText<Self>> {
public:
    static constexpr Versions versions{1};
    struct State {
        rstPixelType pixelType = -1;
        void fields(auto& a) { a("PixelType", pixelType); }
    };
    State state;

    HRESULT get_Name(BSTR* name) override {
        const std::string_view whole = Self::className;
        return give(name, whole.substr(0, whole.size() - std::string_view("Function").size()));
    }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, state.pixelType); }
    HRESULT put_PixelType(rstPixelType type) override {
        if (type != -1 && !isPixelType(type)) return E_INVALID_PIXEL_TYPE;
        if (std::exchange(state.pixelType, type) != type) markChanged();
        return S_OK;
    }
    HRESULT Bind(IRasterFunctionArguments* arguments) override {
        if (!arguments) return E_POINTER;
        return this->guarded([&] {
            const FunctionInputs inputs(arguments);
            const int64_t start = hundredthsOfSecond();
            pixels_ = inPixelType(static_cast<Self&>(*this).compute(inputs), state.pixelType);
            place_ = inputs.place();
            slices_ = inputs.slices();
            const std::lock_guard lock(searching_);
            searchedPixels_ = inputs.hasDerivedSettings() ? pixels_ : nullptr;
            if (searchedPixels_) {
                searchedAt_ = searchedPixels_->revision();
                nextSearch_ = nextCheckAfter(start, 1);
            }
        });
    }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        if (!info) return E_POINTER;
        *info = nullptr;
        if (!pixels_) return E_PENDING;
        return this->guarded([&] { return give(info, newRasterInfo(*pixels_->shape(), place_.get(), slices_.get())); });
    }
    HRESULT GetPixelSource(SourceBands* bands) override {
        if (!bands) return E_POINTER;
        if (!pixels_) return E_PENDING;
        return this->guarded([&] { *bands = {pixels_, 1, static_cast<int32_t>(pixels_->shape()->bands.size())}; });
    }

    // Settings that were derived from pixels are out of date once these change. The longer a check takes, the less
    // often it is made.
    uint64_t revision() override {
        const std::lock_guard lock(searching_);
        if (searchedPixels_ && hundredthsOfSecond() >= nextSearch_)
            if (const uint64_t now = searchedPixels_->revision(); std::exchange(searchedAt_, now) != now) markChanged();
        return revision_;
    }

protected:
    void markChanged() { revision_ = nextArgumentsRevision(); }

private:
    std::atomic<uint64_t> revision_ = 0;
    Pixels pixels_;
    Ref<IGeodataXform> place_;
    Ref<IMultidimensionalInfo> slices_;
    std::mutex searching_;  // guards the three members below
    Pixels searchedPixels_;
    uint64_t searchedAt_ = 0;
    int64_t nextSearch_ = 0;
};

}  // namespace vexa
