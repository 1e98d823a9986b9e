// Sums and differences of two rasters, or of a raster and a number. The first raster is read into the planes of the
// result, and the second operand is added there.
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"

#include "platform/raster_core/vectorized.h"
#include "platform/raster_store/filled_windows.h"
#include "platform/raster_store/value_scale.h"

namespace vexa {
namespace {

// Adds a raster or a number to a first raster, and treats a subtraction as the addition of a
// negated operand. compute checks the operation, settles the grid and bands of the result and
// builds an ArithmeticSource, which does no arithmetic until pixels are read. A read then fills
// planes from the first input, adds the other operand in place through addTo, and converts the
// sums if they were computed in double.
class ArithmeticFunctionArguments final
    : public FunctionArguments<ArithmeticFunctionArguments, IArithmeticFunctionArguments> {
public:
    static constexpr Guid clsid = classes::ArithmeticFunctionArguments;
    static constexpr auto className = "ArithmeticFunctionArguments";

    ARGUMENT_NUMBER(vexaArithmeticOperation, Operation, ArithmeticPlus);
    ARGUMENT_OBJECT(IUnknown, Raster);
    ARGUMENT_OBJECT(IUnknown, Raster2);
};
REGISTER_CLASS(ArithmeticFunctionArguments);

// Masked pixels are summed as well, which keeps the loop free of tests; keepCommon then leaves
// valid only what is valid in both planes. With sign -1, 7 and 3 give 7 + -1 * 3 = 4.
template<class T> void addTo(const Plane& sum, const Plane& other, T sign) {
    T* const to = static_cast<T*>(sum.pixels);
    const T* const from = static_cast<const T*>(other.pixels);
    const size_t count = sum.size();
    vectorized([=] {
        for (size_t i = 0; i < count; ++i) to[i] += sign * from[i];
    });
    sum.mask.keepCommon(other.mask);
}
template<class T> void addTo(const Plane& sum, T number) {
    T* const to = static_cast<T*>(sum.pixels);
    const size_t count = sum.size();
    vectorized([=] {
        for (size_t i = 0; i < count; ++i) to[i] += number;
    });
}

class ArithmeticSource final : public DerivedSource, public PartlyFilled {
public:
    // Without a second raster, `number` is added to each pixel. If one raster has a single band, it is combined with
    // each band of the other.
    ArithmeticSource(SourceShape shape, const Pixels& first, const Pixels& second, double number)
        : DerivedSource(std::move(shape), second ? std::vector{first, second} : std::vector{first}),
          firstInput_(first, *shape_),
          number_(number),
          type_(std::max<rstPixelType>(workType(*first->shape()), second ? workType(*second->shape()) : PT_F32)) {
        if (second) secondInput_.emplace(second, *shape_);
    }
    std::optional<std::vector<CellWindow>> filledWindows() const override {
        return filledWindowsIn(shape_->grid, inputs_);
    }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // compute declares the bands as PT_F32, so float sums go straight into the planes.
        // Otherwise the sum is made in double and rounded once at the end: 16777217 - 16777216
        // gives 1, where float would first round 16777217 to 16777216 and give 0.
        if (type_ == PT_F32) return combine<float>(firstBand, area, planes, resampling);
        const OwnedPlanes exact(planes[0].width, planes[0].height, planes.size(), type_);
        combine<double>(firstBand, area, exact, resampling);
        exact.convertTo(planes);
    }
    template<class T>
    void combine(int32_t firstBand, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const {
        readBands(firstInput_, *inputs_[0], firstBand, area, planes, resampling);
        if (!secondInput_) {
            for (const Plane& plane : planes) addTo(plane, static_cast<T>(number_));
            return;
        }
        const OwnedPlanes others(planes[0].width, planes[0].height, planes.size(), type_);
        readBands(*secondInput_, *inputs_[1], firstBand, area, others, resampling);
        for (size_t i = 0; i < planes.size(); ++i) addTo<T>(planes[i], others[i], static_cast<T>(number_));
    }
    static void readBands(const SourceBelow& input, const PixelSource& source, int32_t firstBand, const CellArea& area,
                          std::span<const Plane> planes, Resampling resampling) {
        // A single band serves whichever bands are asked for. With firstBand 2 and two planes, a
        // raster of three bands reads bands 2 and 3 in one call, while a raster of one band reads
        // its band 1 twice, once into each plane.
        if (source.shape()->bands.size() > 1 || planes.size() == 1)
            return input.read(source.shape()->bands.size() > 1 ? firstBand : 1, area, planes, resampling);
        for (const Plane& plane : planes) input.read(1, area, {&plane, 1}, resampling);
    }
    const SourceBelow firstInput_;
    std::optional<SourceBelow> secondInput_;
    const double number_;      // the number that is added; with a second raster its sign, 1 or -1
    // The larger of the two work types, so one double input makes the whole sum double. readInside
    // handles anything but PT_F32 as double, so no third type may turn up here.
    const rstPixelType type_;  // in which the sum is computed
};

class ArithmeticFunction final : public RasterFunction<ArithmeticFunction> {
public:
    static constexpr Guid clsid = classes::ArithmeticFunction;
    static constexpr auto className = "ArithmeticFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const auto operation = inputs.number<vexaArithmeticOperation>("Operation", ArithmeticPlus);
        if (operation != ArithmeticPlus && operation != ArithmeticMinus)
            fail(E_NOTIMPL, "There is no arithmetic operation " + std::to_string(operation) + " on rasters.");
        const double sign = operation == ArithmeticPlus ? 1 : -1;
        const Pixels firstPixels = trueValues(inputs.rasterInMap());
        const Variant secondValue = inputs.value("Raster2");
        const Pixels secondPixels = secondValue.isNumber() ? nullptr : trueValues(inputs.rasterInMap("Raster2"));

        SourceShape shape = *firstPixels->shape();
        size_t bands = shape.bands.size();
        if (secondPixels) {
            const auto below = secondPixels->shape();
            // The result keeps the cells of the first raster and is cut to the extent of the
            // second, so swapping the operands can change the grid.
            shape.grid = partOf(shape.grid, shape.grid.window(below->grid.extent()));
            // One band with three gives three, in either order; three with four is refused.
            if (bands == 1) bands = below->bands.size();
            else if (below->bands.size() != 1 && below->bands.size() != bands)
                fail(E_INVALIDARG, "The rasters to be combined have different numbers of bands.");
        }

        shape.bands.assign(bands, {PT_F32, std::nullopt});
        // A number takes its sign along, so minus 5 is passed as -5; with a second raster the sign
        // alone is passed, and secondValue is not converted.
        return std::make_shared<ArithmeticSource>(std::move(shape), firstPixels, secondPixels,
                                                  secondPixels ? sign : sign * secondValue.as<double>());
    }
};
REGISTER_CLASS(ArithmeticFunction);

}  // namespace
}  // namespace vexa
