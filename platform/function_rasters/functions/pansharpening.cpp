// Pansharpening: coarse colours get the detail of a fine panchromatic raster, in its cells. If the panchromatic raster
// is placed by a sensor model, the result is placed by the same model and can be adjusted through it.
#include <vexa/image_space.h>
#include <vexa/pixel_filters.h>
#include <vexa/xforms.h>

#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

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
        const Pixels fine = inputs.raster("PanRaster");
        const Ref<IRaster> colors = rasterOf(inputs.dataset("MSRaster")), grey = rasterOf(inputs.dataset("PanRaster"));
        if (inputs.place()) {
            check(grey.query<IRaster2>()->put_GeodataXform(nullptr));
            check(colors.query<IRaster2>()->put_GeodataXform(
                transformIntoPixels(inputs.dataset("MSRaster"), inputs.place(), fine->shape()->grid).get()));
        }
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
        // The filter takes integers alone. Computed colours, which are floats, are converted to the type of the
        // panchromatic raster.
        rstPixelType type = PT_U8, greyType = PT_U8;
        check(to->get_PixelType(&type));
        check(from->get_PixelType(&greyType));
        if (!isInteger(type)) {
            if (!isInteger(greyType))
                fail(E_NOTIMPL, "The raster doesn't hold whole numbers, so it can't be sharpened.");
            check(to->put_PixelType(greyType));
        }
        const auto filter = create<IPansharpeningFilter>(classes::PansharpeningFilter);
        check(filter->putref_PanchromaticRaster(grey.get()));
        int32_t bands = 0;
        check(colors.query<IRasterBandCollection>()->get_Count(&bands));
        // Without infrared, red, green and blue alone make up the panchromatic band.
        if (bands == 3) check(filter->PutWeights(1, 1, 1, 0));
        check(colors.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
        return pixelsOf(colors.get()).source;
    }

private:
    // The transform from cells of the colours through the map into pixels of the panchromatic raster. Both images were
    // taken from the same place, so any height of the ground will do as long as both transforms use the same.
    static Ref<IGeodataXform> transformIntoPixels(const Ref<IUnknown>& colors, const Ref<IGeodataXform>& greyPlace,
                                                  const GridGeometry& grey) {
        Ref<IGeodataXform> colorTransform, toMap = copyOf(greyPlace);
        Ref<ISpatialReference> colorReference;
        if (const auto placed = colors.query<IGeoDataset2>()) {
            check(placed->get_GeodataXform(colorTransform.out()));
            check(placed->get_SpatialReference(colorReference.out()));
        }
        colorTransform = copyOf(colorTransform);
        double height = unknownHeight;
        const auto greySensor = toMap.query<ISensorXform>(), colorSensor = colorTransform.query<ISensorXform>();
        if (greySensor && colorSensor) check(greySensor->get_ConstantZ(&height));
        if (height != unknownHeight)
            for (const auto& sensor : {greySensor, colorSensor}) {
                check(sensor->putref_DEM(nullptr));
                check(sensor->put_ConstantZ(height));
            }

        const auto space = create<IImageCoordinateSystem>(classes::ImageCoordinateSystem);
        check(space->putref_GeodataXform(toMap.get()));
        check(space->putref_NativeExtent(newEnvelope(grey.extent()).get()));
        check(space->put_CellSize(newPnt(grey.cellWidth, grey.cellHeight).get()));
        if (!systemOf(colorReference.get()).isKnown()) check(toMap->get_SpatialReference(colorReference.out()));
        const auto projection = create<ICoordinateXform>(classes::CoordinateXform);
        check(projection->putref_InputSpatialReference(colorReference.get()));
        check(projection->putref_SpatialReference(space.get()));
        if (!colorTransform) return projection;
        const auto both = create<ICompositeXform>(classes::CompositeXform);
        check(both->Add(colorTransform.get()));
        check(both->Add(projection.get()));
        return both;
    }

    static constexpr double unknownHeight = -9999;

    // A new raster, which no one else changes. If the input is a raster, the new one shows the bands that are selected
    // there.
    static Ref<IRaster> rasterOf(const Ref<IUnknown>& input) {
        Ref<IRasterDataset> dataset = input.query<IRasterDataset>();
        const auto shownRaster = dataset ? Ref<IRaster2>() : input.query<IRaster2>();
        if (shownRaster) check(shownRaster->get_RasterDataset(dataset.out()));
        const auto whole = dataset.query<IRasterDataset2>();
        if (!whole) fail(E_INVALIDARG, "Only datasets can be sharpened.");
        Ref<IRaster> raster;
        check(whole->CreateFullRaster(raster.out()));
        if (const auto chosen = shownRaster.query<IRasterBandCollection>()) {
            const auto bands = raster.query<IRasterBandCollection>();
            check(bands->Clear());
            check(bands->AppendBands(chosen.get()));
        }
        return raster;
    }
};
REGISTER_CLASS(PansharpeningFunction);

}  // namespace
}  // namespace vexa
