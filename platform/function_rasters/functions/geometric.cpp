// Places a raster by a sensor model or another transform, alone or after the raster's own one, over a given elevation
// model.
#include <vexa/xforms.h>

#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {
namespace {

// Marks a height that isn't given. An argument of exactly -9999 therefore counts as absent.
constexpr double unknownHeight = -9999;

class GeometricFunctionArguments final
    : public FunctionArguments<GeometricFunctionArguments, IGeometricFunctionArguments, IGeometricFunctionArguments2> {
public:
    static constexpr Guid clsid = classes::GeometricFunctionArguments;
    static constexpr auto className = "GeometricFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Raster);
    ARGUMENT_OBJECT(IUnknown, DEM);
    ARGUMENT_NUMBER(double, ConstantZ, unknownHeight);
    ARGUMENT_NUMBER(double, ZOffset, unknownHeight);
    ARGUMENT_FLAG(CorrectGeoid);
    ARGUMENT_OBJECT(IGeodataXform, GeodataXform);
    ARGUMENT_FLAG(CombineXform);
    ARGUMENT_NUMBER(double, MinimumZ, unknownHeight);
    ARGUMENT_NUMBER(double, MaximumZ, unknownHeight);
};
REGISTER_CLASS(GeometricFunctionArguments);

// Sets the heights that the arguments contain. Without an argument, a height of the transform stays.
void setGround(ISensorXform& sensor, const FunctionInputs& inputs) {
    // Calls `put` only for a height that differs from the marker, and fails if the transform
    // refuses it.
    const auto putIfGiven = [&](const char* name, auto&& put) {
        if (const double height = inputs.number(name, unknownHeight); height != unknownHeight) check(put(height));
    };
    putIfGiven("ConstantZ", [&](double z) { return sensor.put_ConstantZ(z); });
    putIfGiven("ZOffset", [&](double offset) { return sensor.put_ZOffset(offset); });
    // The limits need the second interface. For a sensor model without it, they are ignored
    // without an error.
    if (const auto more = queryAs<ISensorXform2>(&sensor)) {
        putIfGiven("MinimumZ", [&](double z) { return more->put_MinimumZ(z); });
        putIfGiven("MaximumZ", [&](double z) { return more->put_MaximumZ(z); });
    }
    // Has three states: true and false both overwrite the setting of the transform, and only a
    // missing argument leaves it alone. A default value would lose that difference.
    if (const Variant correct = inputs.value("CorrectGeoid"); !correct.empty())
        check(sensor.put_CorrectGeoid(correct.as<bool>() ? VARIANT_TRUE : VARIANT_FALSE));
    // The elevation model of the transform stays if none is given, if "UseDEM" is zero, or if the
    // given one is lost. In the last case `compute` returns a source that refuses to read pixels.
    if (inputs.value("DEM").empty() || !inputs.number("UseDEM", true) || !lostGroundOf(inputs.value("DEM")).empty())
        return;
    check(sensor.putref_DEM(rasterBehind(Variant(inputs.dataset("DEM"))).get()));
}

// Stands for an image whose elevation model is lost. The image can still be moved and described, but reading its pixels
// fails.
class WithoutGround final : public PixelSource {
public:
    // Takes only the shape from the image and doesn't hold on to the image itself.
    WithoutGround(const PixelSource& image, std::string ground) : shape_(image.shape()), ground_(std::move(ground)) {}
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }

private:
    void readInside(int32_t, const CellArea&, std::span<const Plane>, Resampling) const override {
        fail(E_FAIL, "The heights of the ground below an image are gone: there is no " + ground_ + ".");
    }
    const std::shared_ptr<const SourceShape> shape_;
    // Names the lost elevation model in the error message.
    const std::string ground_;
};

// Changes where a raster lies, not its pixels. Unlike the other functions here, `compute` isn't
// static: it stores the transform and the grid, from which the interface methods below answer.
class GeometricFunction final
    : public RasterFunction<GeometricFunction, IImageSpaceFunction, IImageSpaceSwitch, IElevationFunction> {
public:
    static constexpr Guid clsid = classes::GeometricFunction;
    static constexpr auto className = "GeometricFunction";

    Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        // The transforms are copied, because other rasters may use them over other ground.
        Ref<IGeodataXform> inputTransform = copyOf(inputs.place()),
                           argumentTransform = copyOf(inputs.object<IGeodataXform>("GeodataXform"));
        // The loop copies references, not transforms, so the heights reach the same objects that
        // are used below.
        for (const auto& xform : {inputTransform, argumentTransform})
            if (const auto sensor = xform.query<ISensorXform>()) setGround(*sensor, inputs);
        // The order matters: the raster's own transform is added first, and the argument works on
        // its result. Without "CombineXform", the argument replaces the raster's own transform.
        if (inputTransform && argumentTransform && inputs.number("CombineXform", false)) {
            const auto both = create<ICompositeXform>(classes::CompositeXform);
            check(both->Add(inputTransform.get()));
            check(both->Add(argumentTransform.get()));
            argumentTransform = both;
        }
        // Stays null if neither the raster nor the arguments have a transform.
        toMap_ = argumentTransform ? argumentTransform : inputTransform;
        grid_ = source->shape()->grid;
        // While `isOff_` is set, the result is placed by the transform. Otherwise it gets no
        // place, and the transform can be had only through `get_GeodataXform`.
        inputs.setPlace(isOff_ ? toMap_ : nullptr);
        // Comes last, so that the place and the grid are known even if the elevation model is
        // lost.
        if (std::string lost = lostGroundOf(inputs.value("DEM")); !lost.empty())
            return std::make_shared<WithoutGround>(*source, std::move(lost));
        return source;
    }

    HRESULT get_GeodataXform(IGeodataXform** xform) override { return give(xform, toMap_); }
    // The extent in the grid of the source, before any transform. It is taken from the last run of
    // `compute`.
    HRESULT get_NativeExtent(IEnvelope** extent) override {
        return guarded([&] { return give(extent, newEnvelope(grid_.extent())); });
    }
    HRESULT get_CellSize(IPnt** size) override {
        return guarded([&] { return give(size, newPnt(grid_.cellWidth, grid_.cellHeight)); });
    }
    HRESULT get_IsOff(VARIANT_BOOL* off) override { return give(off, isOff_); }
    HRESULT put_IsOff(VARIANT_BOOL off) override {
        // Stores the new state and compares it with the old one in one step. Only a real change is
        // announced, because `compute` has to run again before the place of the result follows the
        // switch.
        if (const bool is = off != VARIANT_FALSE; std::exchange(isOff_, is) != is) markChanged();
        return S_OK;
    }

private:
    Ref<IGeodataXform> toMap_;
    GridGeometry grid_;
    bool isOff_ = true;
};
REGISTER_CLASS(GeometricFunction);

}  // namespace
}  // namespace vexa
