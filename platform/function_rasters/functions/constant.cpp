// A raster with the same value in every cell.
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/raster_core/nodata.h"

namespace vexa {
namespace {

class ConstantFunctionArguments final
    : public FunctionArguments<ConstantFunctionArguments, IConstantFunctionArguments> {
public:
    static constexpr Guid clsid = classes::ConstantFunctionArguments;
    static constexpr auto className = "ConstantFunctionArguments";

    // The value is passed on as a VARIANT, whatever type it has. It becomes a number only in
    // `compute`.
    HRESULT get_Constant(VARIANT* value) override { return GetValue(Bstr("Constant"), value); }
    HRESULT put_Constant(VARIANT value) override { return PutValue(Bstr("Constant"), value); }
    ARGUMENT_OBJECT(IRasterInfo, RasterInfo);
};
REGISTER_CLASS(ConstantFunctionArguments);

// Has no inputs, so a read depends on nothing but the value: the area and the resampling make no
// difference.
class ConstantSource final : public DerivedSource {
public:
    ConstantSource(SourceShape shape, double value) : DerivedSource(std::move(shape), {}), value_(value) {}

private:
    void readInside(int32_t, const CellArea&, std::span<const Plane> planes, Resampling) const override {
        for (const Plane& plane : planes) {
            fillPlane(plane, value_);
            // Every cell has a value, so the whole mask is set.
            plane.mask.setAll();
        }
    }
    const double value_;
};

class ConstantFunction final : public RasterFunction<ConstantFunction> {
public:
    static constexpr Guid clsid = classes::ConstantFunction;
    static constexpr auto className = "ConstantFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Variant value = inputs.value("Constant");
        // A missing value is an error and isn't taken for zero.
        if (value.empty()) fail(E_INVALIDARG, "The constant function has no value.");
        SourceShape shape = shapeOf(inputs.object<IRasterInfo>("RasterInfo").get());
        const double number = value.as<double>();
        for (SourceBand& band : shape.bands) {
            // Fills a single pixel to find out whether the type of the band can hold the number.
            // `readInside` ignores the result of `fillPlane`, so a value that doesn't fit has to
            // be refused here.
            if (!isReal(band.type) || !fillPlane(OwnedPlane(1, 1, band.type).plane(), number))
                fail(E_INVALIDARG, "Pixels of type " + std::to_string(band.type) + " can't be " + value.text() + ".");
            // Otherwise a constant that equals the NoData value of the band, such as 0 in both,
            // could pass for missing data.
            band.noData.reset();
        }
        return std::make_shared<ConstantSource>(std::move(shape), number);
    }
};
REGISTER_CLASS(ConstantFunction);

}  // namespace
}  // namespace vexa
