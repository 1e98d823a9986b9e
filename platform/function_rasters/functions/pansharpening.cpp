// Coarse colours with the detail of a fine grey raster, in the cells of the latter.
#include <vexa/pixel_filters.h>

#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

class PansharpeningFunctionArguments final
    : public FunctionArguments<PansharpeningFunctionArguments, IPansharpeningFunctionArguments> {
public:
    static constexpr Guid clsid = classes::PansharpeningFunctionArguments;
    static constexpr auto className = "PansharpeningFunctionArguments";

    HRESULT get_MultispectralRaster(IUnknown** raster) override { return object("MSRaster", raster); }
    HRESULT putref_MultispectralRaster(IUnknown* raster) override { return putObject("MSRaster", raster); }
    HRESULT get_PanchromaticRaster(IUnknown** raster) override { return object("PanRaster", raster); }
    HRESULT putref_PanchromaticRaster(IUnknown* raster) override { return putObject("PanRaster", raster); }
};
REGISTER_CLASS(PansharpeningFunctionArguments);

class PansharpeningFunction final : public RasterFunction<PansharpeningFunction> {
public:
    static constexpr Guid clsid = classes::PansharpeningFunction;
    static constexpr auto className = "PansharpeningFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Ref<IRaster> colors = rasterOf(inputs.dataset("MSRaster")), grey = rasterOf(inputs.dataset("PanRaster"));
        const auto from = grey.query<IRasterProps>(), to = colors.query<IRasterProps>();
        int32_t columns = 0, rows = 0;
        Ref<IEnvelope> extent;
        check(from->get_Width(&columns));
        check(from->get_Height(&rows));
        check(from->get_Extent(extent.out()));
        Ref<ISpatialReference> reference;
        check(from->get_SpatialReference(reference.out()));
        if (reference) check(to->put_SpatialReference(reference.get()));
        check(to->put_Width(columns));
        check(to->put_Height(rows));
        check(to->put_Extent(extent.get()));
        check(colors->put_ResampleMethod(ResampleBilinear));
        // Whole numbers alone can be sharpened. Colours that were computed become such as the grey ones are.
        rstPixelType type = PT_U8, greyType = PT_U8;
        check(to->get_PixelType(&type));
        check(from->get_PixelType(&greyType));
        if (!isInteger(type)) {
            if (!isInteger(greyType)) fail(E_NOTIMPL, "Rasters of whole numbers alone can be sharpened.");
            check(to->put_PixelType(greyType));
        }
        const auto filter = create<IPansharpeningFilter>(classes::PansharpeningFilter);
        check(filter->putref_PanchromaticRaster(grey.get()));
        check(colors.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
        return pixelsOf(colors.get()).source;
    }

private:
    // One of its own, which nobody else changes.
    static Ref<IRaster> rasterOf(const Ref<IUnknown>& input) {
        Ref<IRasterDataset> dataset = input.query<IRasterDataset>();
        if (const auto shown = input.query<IRaster2>(); shown && !dataset)
            check(shown->get_RasterDataset(dataset.out()));
        const auto whole = dataset.query<IRasterDataset2>();
        if (!whole) fail(E_INVALIDARG, "Only datasets can be sharpened.");
        Ref<IRaster> raster;
        check(whole->CreateFullRaster(raster.out()));
        return raster;
    }
};
REGISTER_CLASS(PansharpeningFunction);

}  // namespace
}  // namespace vexa
