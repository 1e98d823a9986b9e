/*
 * Applies one transform, an elevation or a reset to a single dataset. The mode decides whether a
 * transform goes before the sensor model or at the end, and byTransform lets the transform's kind
 * choose. Before the sensor, a pansharpened image may need two passes: the colour bands first,
 * with a polynomial converted to their pixel size, then the panchromatic band. The item is saved
 * only if a pass changed something; otherwise the caller gets S_FALSE.
 */
#include <vexa/mosaic.h>
#include <vexa/xforms.h>

#include "platform/core/containers.h"
#include "platform/core/record.h"
#include "registration/adjustment/operations.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/compose_adjustment.h"
#include "registration/base/sensor_view.h"
#include "registration/base/sharpened_parts.h"
#include "xform/control_points.h"
#include "xform/through.h"

namespace vexa {
namespace {

// The number of columns of a pansharpened image's colour bands, divided by that of its panchromatic band; 0 for other
// images.
double scaleOfColours(IUnknown* dataset) {
    const std::vector<SharpenedParts> sharpened = sharpenedParts(dataset);
    if (sharpened.empty()) return 0;
    const auto columns = [](const Ref<IUnknown>& raster) { return SensorView(datasetBehind(raster).get()).columns(); };
    const int32_t many = columns(sharpened[0].fine);
    // With 2500 colour columns and 10000 panchromatic ones this gives 0.25. Only the first
    // sharpened part is measured.
    return many > 0 ? static_cast<double>(columns(sharpened[0].colours)) / many : 0;
}

// Converts a correction for an image whose number of columns is `scale` times as large.
Ref<IGeodataXform> scaledCorrection(const Ref<IPolynomialXform>& polynomial, double scale) {
    // The original must stay unscaled, because the panchromatic pass still uses it.
    const auto copy = copyOf(polynomial);
    int32_t order = 1;
    check(polynomial->get_Order(&order));
    const auto scaledTable = [&](vexaTransformDirection direction) {
        Variant table;
        check(polynomial->GetCoefficients(direction, table.out()));
        auto columns = columnsOf(table);
        if (columns.size() != 2) return Variant();
        for (auto& column : columns)
            for (size_t term = 0, degree = 0, last = 0; term < column.size(); ++term) {
                // Terms are grouped by degree, and `last` is the final index of the current group:
                // 0, 2, 5, 9.
                if (term > last) {
                    ++degree;
                    last += degree + 1;
                }
                // Input and output both change their unit, which leaves a factor of scale^(1 -
                // degree). At 0.25 the constants are multiplied by 0.25, linear terms stay and
                // quadratic ones are multiplied by 4.
                column[term] *= std::pow(scale, 1 - static_cast<double>(degree));
            }
        return tableOf({columns[0], columns[1]});
    };
    const Variant forward = scaledTable(TransformForward), reverse = scaledTable(TransformReverse);
    check(copy->DefineFromCoefficients(&forward.get(), &reverse.get(), std::max(order, 1)));
    return copy;
}

}  // namespace

HRESULT applyAdjustmentXform(const Job& job, IUnknown* dataset, IUnknown* xform, int32_t mode, IUnknown* elevation,
                             double zOffset, double level) {
    if (!dataset) fail(E_INVALIDARG, "There is no image to adjust.");
    ApplyOptions terms{
        .xform = queryAs<IGeodataXform>(xform), .elevation = Ref(elevation), .zOffset = zOffset, .level = level};
    if (xform && !terms.xform) fail(E_INVALIDARG, "Images are adjusted by transforms.");
    std::string name;
    if (const auto named = queryAs<IGeodataXformInfo>(xform)) {
        Bstr own;
        check(named->get_Name(own.out()));
        name = own.str();
        // The local `name` stays empty, so the choice of mode below still sees a transform that
        // came without a name.
        if (name.empty()) check(named->put_Name(Bstr(adjustmentName)));
    }
    if (mode == Application::byTransform) {
        const bool isModel = !!innerXform(terms.xform.get(), ISensorXform::iid);  // not all models have names
        const bool isOfMap = terms.xform && !isModel && (name.empty() || isAdjustmentKind(name, "POLY"));
        mode = isOfMap ? ApplyOptions::atEnd : ApplyOptions::beforeSensor;
    }
    if (mode < ApplyOptions::beforeSensor || mode > ApplyOptions::reset)
        fail(E_INVALIDARG, "There is no such way to adjust images.");
    // The number is cast as it came, so apart from byTransform the caller's modes must have the
    // same values as these.
    terms.mode = static_cast<ApplyOptions::Mode>(mode);

    bool hasChanged = false;
    const auto polynomial = terms.xform.query<IPolynomialXform>();
    if (terms.mode == ApplyOptions::beforeSensor) {
        double scale = property(job.parameters.get(), "PanToMSScalingFactor", 0.0);
        if (!(scale > 0)) scale = scaleOfColours(dataset);
        // A transform that is no polynomial can't be rescaled here, so it gets the panchromatic
        // pass alone. Without any transform, both passes run.
        if (scale > 0 && (polynomial || !terms.xform)) {
            ApplyOptions colours = terms;
            // A scale above 1 is treated as 1, which leaves the coefficients as they are.
            if (polynomial) colours.xform = scaledCorrection(polynomial, std::min(scale, 1.0));
            colours.inputs = ApplyOptions::multispectral;
            hasChanged = applyAdjustment(dataset, colours);
        }
        terms.inputs = ApplyOptions::panchromatic;
    } else if (terms.mode == ApplyOptions::atEnd && polynomial) {
        Ref<IEnvelope> extent;
        if (const auto placed = queryAs<IGeoDataset>(dataset)) check(placed->get_Extent(extent.out()));
        terms.xform = correctionFor(polynomial.get(), extent.get());
    }
    // The call stands first so that a change in the colour bands can't short-circuit it.
    hasChanged = applyAdjustment(dataset, terms) || hasChanged;
    if (!hasChanged) return S_FALSE;
    if (const auto item = queryAs<IMemberDatasets>(dataset)) check(item->Save());
    return S_OK;
}

}  // namespace vexa
