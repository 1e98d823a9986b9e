/*
 * Turns the JSON that an engine wrote for one image into a transform. The type in the document
 * chooses the builder: polynomials and cameras take the caller's map, while the rational model is
 * built without it. Values pass through helpers that check how many there are before a transform
 * receives them, so a document that is too short ends in a failure and not in a transform that is
 * half set. Optional groups of a camera that are missing leave the matching properties untouched.
 */
#include "registration/adjustment/adjusted_model.h"

#include <vexa/camera.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "adjustment_engine/documents.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/geometry/objects.h"
#include "registration/adjustment/members.h"
#include "xform/control_points.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

namespace vexa {
namespace {

// Tells a group that is missing, which is allowed, from one that is too short, which is refused.
// Callers may index 0 to 5 without a check; numbers beyond the sixth are kept.
std::optional<std::vector<double>> sixNumbersIn(const Json& model, const char* name) {
    if (!model.contains(name)) return std::nullopt;
    const std::vector<double> values = numbersIn(model, name);
    if (values.size() < 6) fail(E_INVALIDARG, std::string("An adjusted model has too few ") + name + ".");
    return values;
}

Ref<IGeodataXform> polynomial(const Json& model, ISpatialReference* map) {
    const std::vector<double> values = numbersIn(model, names::parameters);
    const int64_t order = integerIn(model, names::order).value_or(1);  // 64 bits, as a file may hold any number
    // Number of coefficients for each axis: 3, 6 and 10 for orders 1, 2 and 3. Order 0 is written
    // with three as well.
    const size_t terms = order == 0 ? 3 : static_cast<size_t>((order + 1) * (order + 2) / 2);
    // Two axes in one direction or in both: order 1 takes 6 or 12 numbers, order 2 takes 12 or 24.
    if (order < 0 || order > 3 || (values.size() != 2 * terms && values.size() != 4 * terms))
        fail(E_INVALIDARG, "An adjusted polynomial has another number of coefficients than its order asks for.");
    // Each direction holds all terms of x, then all of y. With {5, 2, 0, 7, 0, 2} the point (1, 1)
    // goes to (5 + 2, 7 + 2) = (7, 9).
    const auto tableFrom = [&](size_t from) {
        const std::span<const double> all = std::span(values).subspan(from);
        return tableOf({all.first(terms), all.subspan(terms, terms)});
    };
    const Variant forward = tableFrom(0), reverse = values.size() > 2 * terms ? tableFrom(2 * terms) : Variant();
    const auto xform = create<IPolynomialXform>(classes::PolynomialXform);
    check(xform->putref_SpatialReference(map));
    check(xform->DefineFromCoefficients(&forward.get(), &reverse.get(), static_cast<int32_t>(order)));
    return xform;
}

Ref<IGeodataXform> rational(const Json& model) {
    const std::vector<double> p = numbersIn(model, names::parameters);
    // Ninety numbers are a whole model and are handed over in the order in which they came.
    if (p.size() == 90) {
        const auto xform = create<IRPCXform>(classes::RPCXform);
        check(xform->PutCoefficients(p.data()));
        return xform;
    }
    if (p.size() != 6)
        fail(p.empty() ? E_INVALIDARG : E_FAIL, "An adjusted rational model has neither 90 numbers nor 6.");
    // The six numbers tell how far the old model's image points move. Lines count down, image points up.
    const double x[]{p[0], p[1] + 1, -p[2]}, y[]{-p[3], -p[4], p[5] + 1};
    // The numbers are shifts, so 1 is added where an axis depends on itself. {1, 0, 0, 2, 0, 0}
    // takes (10, -20) to (10 + 1, -20 - 2) = (11, -22). They describe the reverse direction, hence
    // no forward table below.
    const Variant reverse = tableOf({x, y});
    const auto xform = create<IPolynomialXform>(classes::PolynomialXform);
    check(xform->DefineFromCoefficients(nullptr, &reverse.get(), 1));
    return xform;
}

// Converts the rates of a rolling shutter. Engines rotate the camera about its own axes while a picture is taken, the
// transform about those of the film.
std::vector<double> rollingRates(std::vector<double> six) {
    six.resize(6);
    constexpr double degree = std::numbers::pi / 180;
    // All sines and cosines are taken before the angles are overwritten. Degrees come in and
    // radians go out; the first three rates stay as they are.
    const double a = six[3] * degree, b = six[4] * degree, c = six[5] * degree;
    const double sa = std::sin(a), ca = std::cos(a), sb = std::sin(b), cb = std::cos(b), sc = std::sin(c),
                 cc = std::cos(c);
    six[3] = std::atan2(-sb, cb * ca);
    six[4] = -std::asin(-sa * cb);
    six[5] = std::atan2(sb * sa * cc + sc * ca, cc * ca - sb * sa * sc);
    return six;
}

Ref<IGeodataXform> camera(const Json& model, ISpatialReference* map) {
    const auto xform = create<IFrameXform5>(classes::FrameXform);
    if (map) check(xform->putref_SpatialReference(map));
    if (const auto place = sixNumbersIn(model, names::exterior)) {
        const Json& elements = model[names::exterior];
        // A seventh element counts only if it is a boolean. Without one the angles are taken as
        // clockwise.
        const bool clockwise = elements.size() < 7 || !elements[6].is_boolean() || elements[6].get<bool>();
        const auto& v = *place;
        check(xform->putref_SensorPosition(newPoint({v[0], v[1]}, v[2]).get()));
        check(xform->PutOrientationAngles(v[3], v[4], v[5], clockwise ? VARIANT_TRUE : VARIANT_FALSE));
    }
    if (const Json& interior = objectIn(model, names::interior); interior.is_object()) {
        if (const Json& lens = objectIn(interior, names::lens); lens.is_object()) {
            std::vector<double> six;
            // The order is that of the parameter array, and a coefficient that isn't given counts
            // as 0.
            for (const char* name : {names::k0, names::k1, names::k2, names::k3, names::p1, names::p2})
                six.push_back(numberIn(lens, name).value_or(0));
            check(xform->put_KonradyParameters(Variant(six)));
            check(xform->put_KonradyType(KonradyEven));
            check(xform->put_Konrady(VARIANT_TRUE));
            check(xform->put_DistortionDirection(1));
        }
        if (const auto f = numberIn(interior, names::f)) check(xform->put_FocalLength(*f));
        // y0 decides whether a principal point is set; x0 alone sets none, and a missing x0
        // becomes 0.
        if (const auto y = numberIn(interior, names::y0))
            check(xform->putref_PrincipalPoint(newPoint({numberIn(interior, names::x0).value_or(0), *y}).get()));
        check(xform->put_AverageZ(-9999));
    }
    if (const auto s = sixNumbersIn(model, names::exteriorAccuracy)) {
        check(xform->PutPosterioriAccuracyXYZ((*s)[0], (*s)[1], (*s)[2]));
        check(xform->put_PosterioriAccuracyofOmega((*s)[3]));
        check(xform->put_PosterioriAccuracyofPhi((*s)[4]));
        check(xform->put_PosterioriAccuracyofKappa((*s)[5]));
    }
    if (const auto rates = sixNumbersIn(model, names::exteriorDelta)) {
        // Six zeros mean a shutter that doesn't roll: it is switched off and no correction is
        // stored.
        const bool rolls = std::any_of(rates->begin(), rates->begin() + 6, [](double rate) { return rate != 0; });
        if (rolls) check(xform->put_RollingShutterCorrection(Variant(rollingRates(*rates))));
        check(xform->put_RollingShutter(rolls ? VARIANT_TRUE : VARIANT_FALSE));
    }
    return xform;
}

}  // namespace

// Types are compared without regard to case, so "rpc" works like "RPC". A missing type and an
// unknown one raise different codes.
Ref<IGeodataXform> adjustedModel(const Json& model, ISpatialReference* map) {
    const std::string type = textIn(model, names::type);
    if (type.empty()) fail(E_INVALIDARG, "An adjusted model has no type.");
    if (equalNoCase(type, names::polynomial)) return polynomial(model, map);
    if (equalNoCase(type, names::rational)) return rational(model);
    if (equalNoCase(type, names::frame)) return camera(model, map);
    fail(E_FAIL, "Adjusted models of type \"" + type + "\" aren't known.");
}

}  // namespace vexa
