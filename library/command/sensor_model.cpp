/*
 * Writes the last frame or RPC model of a chain of transforms as JSON. sensorJson lets upToSensor
 * copy the chain and cut it behind the model, so that the model is the last step. It then adds the
 * type, the reference through toolJson and, on request, the parameters through addFrame or
 * addRational. Both of these read polynomials with planeOf: forward for the film of a camera, in
 * reverse for an adjustment before an RPC model. A chain without a model gives null, while a
 * failed call or unusable parameters raise an error.
 */
#include "command/sensor_model.h"

#include <vexa/camera.h>
#include <vexa/satellite.h>

#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "xform/control_points.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

bool isModel(const Ref<IGeodataXform>& xform) { return xform.query<IFrameXform>() || xform.query<IRPCXform>(); }

// The coefficients of 1, x and y for both coordinates of a polynomial.
std::vector<double> planeOf(IPolynomialXform* polynomial, vexaTransformDirection direction) {
    Variant table;
    std::vector<double> six;
    // Each column of the table belongs to one coordinate, so the result has three numbers for x
    // and then three for y. Missing terms count as zero, and terms of a higher degree are dropped.
    if (polynomial && check(polynomial->GetCoefficients(direction, table.out())) == S_OK)
        for (const std::vector<double>& column : columnsOf(table))
            for (size_t i = 0; i < 3; ++i) six.push_back(i < column.size() ? column[i] : 0);
    // A null polynomial, a status other than S_OK and a table without exactly two columns all end
    // here.
    if (six.size() != 6) fail(E_INVALIDARG, "The sensor model's film isn't described by a polynomial.");
    return six;
}

void addFrame(Json& json, IFrameXform& camera) {
    Ref<IPoint> position, principal;
    Ref<IGeodataXform> film;
    double z = 0, omega = 0, phi = 0, kappa = 0, focalLength = 0;
    VARIANT_BOOL clockwise = VARIANT_FALSE;
    int32_t polarity = 0;
    std::array<double, 6> lens{};
    check(camera.get_SensorPosition(position.out()));
    check(camera.get_PrincipalPoint(principal.out()));
    check(camera.get_InteriorOrientation(film.out()));
    check(camera.get_AverageZ(&z));
    check(camera.QueryOrientationAngles(&omega, &phi, &kappa, &clockwise));
    check(camera.get_Polarity(&polarity));
    check(camera.get_FocalLength(&focalLength));
    check(camera.QueryKonradyParameters(lens.data()));
    if (!position) fail(E_INVALIDARG, "The camera has no place.");
    double x = 0, y = 0, height = 0, centreX = 0, centreY = 0;
    check(position->QueryCoords(&x, &y));
    check(position->get_Z(&height));
    // Without a principal point, the centre stays at 0, 0.
    if (principal) check(principal->QueryCoords(&centreX, &centreY));
    const std::vector<double> a = planeOf(film.query<IPolynomialXform>().get(), TransformForward);
    // The coefficients of x are the step on the film from one column to the next, those of y from
    // one row to the next. Their lengths are the sides of a pixel, also on a rotated film.
    const double pixelWidth = std::hypot(a[1], a[4]), pixelHeight = std::hypot(a[2], a[5]);
    // Written with a negation so that NaN fails too. The width is a divisor below.
    if (!(pixelWidth > 0)) fail(E_INVALIDARG, "The camera's pixels have no size.");
    // The image size follows from the offsets, because the origin of the film is the middle of the image.
    const auto pixels = [&](double offset) {
        // The first pixel's centre lies half the image less half a pixel from the origin. An
        // offset of -10 with pixels of 0.01 gives 2 * 1000 + 0.5, cut to 2000, and with the last 1
        // a size of 2001.
        return static_cast<int32_t>(2 * std::abs(offset / pixelWidth) + 0.5) + 1;
    };

    json["perspectiveCenter"] = {x, y, height};
    json["averageZ"] = z;
    json["omega"] = omega;
    json["phi"] = phi;
    json["kappa"] = kappa;
    json["rotation"] = clockwise ? 1 : -1;
    json["polarity"] = polarity;
    json["affine"] = a;
    json["focalLength"] = focalLength;
    json["pixelsize"] = (pixelWidth + pixelHeight) * 0.5;
    json["w"] = pixels(a[0]);
    json["h"] = pixels(a[3]);
    json["principalPoint"] = {centreX, centreY};
    // The entry is left out when all six numbers are zero, so readers must expect it to be absent.
    if (std::ranges::any_of(lens, [](double one) { return one != 0; })) json["konradyParameters"] = lens;
}

void addRational(Json& json, IRPCXform& model, IPolynomialXform* adjustment) {
    // The call gets only a pointer, so the buffer must have its full size beforehand.
    std::vector<double> all(90);
    double z = noHeight;
    check(model.QueryCoefficients(all.data()));
    if (const auto sensor = queryAs<ISensorXform>(&model)) check(sensor->get_ConstantZ(&z));
    json["parameters"] = all;
    // The reverse direction turns a shift by 7 before the model into -7, 1, 0, 0, 0, 1.
    if (adjustment) json["affine"] = planeOf(adjustment, TransformReverse);
    json["averageZ"] = z;
}

}  // namespace

Ref<IGeodataXform> upToSensor(IGeodataXform* xform) {
    const Ref<IGeodataXform> self(xform);
    if (!self) fail(E_INVALIDARG, "There is no transform.");
    if (isModel(self)) return copyOf(self);
    if (!self.query<ICompositeXform>() && !self.query<IApproximationXform>()) return nullptr;
    TransformChain chain = TransformChain::of(xform);
    chain.approximation = nullptr;
    while (!chain.steps.empty()) {
        // A step can itself be a chain or an approximation with the model inside, hence the
        // recursion. Going from the end, steps without a model are dropped until the last model is
        // found.
        const Ref<IGeodataXform> last = upToSensor(chain.steps.back().get());
        chain.steps.pop_back();
        if (!last) continue;
        // The last step is a copy already. The steps before it are copied too, so that the result
        // shares none with the caller's chain.
        for (auto& step : chain.steps) step = copyOf(step);
        chain.append(last.get());
        return chain.combinedXform();
    }
    return nullptr;
}

Json toolJson(ISpatialReference* reference) {
    if (!reference) fail(E_INVALIDARG, "There is no spatial reference.");
    const SpatialReference system = systemOf(reference), flat = system.withVertical(0);
    std::string name = flat.name();
    if (system.verticalCode() != 0) {
        constexpr std::string_view start = "VERTCRS[\"";
        const std::string text = system.text();
        const size_t at = text.find(start);
        // A vertical code without a VERTCRS in the text is taken as ellipsoidal height. Otherwise
        // the name is what stands between the quotes, such as "EGM96 height".
        name += " / VCS: ";
        name += at == std::string::npos
                    ? "Ellipsoidal height"
                    : text.substr(at + start.size(), text.find('"', at + start.size()) - at - start.size());
    }
    Json json;
    json["name"] = name;
    json["code"] = flat.code();
    json["vcsCode"] = system.verticalCode();
    json["prj"] = system.prjText();
    return json;
}

Json sensorJson(IGeodataXform* xform, bool withParameters) {
    const Ref<IGeodataXform> chain = upToSensor(xform);
    if (!chain) return {};
    const std::vector<Ref<IGeodataXform>> steps = TransformChain::of(chain.get()).steps;
    // upToSensor leaves the model at the end, so a last step that isn't a frame must be an RPC
    // model. The query for it below relies on this.
    const Ref<IGeodataXform>& model = steps.back();
    const auto camera = model.query<IFrameXform>();
    Ref<ISpatialReference> reference;
    check(model->get_SpatialReference(reference.out()));
    Json json;
    json["type"] = camera ? "Frame" : "RPC";
    json["srs"] = toolJson(reference.get());
    if (!withParameters) return json;
    if (camera) addFrame(json, *camera);
    else {
        // A polynomial before the model is the result of an adjustment, which moves the image coordinates.
        const auto adjustment = steps.size() > 1 ? steps[steps.size() - 2].query<IPolynomialXform>() : nullptr;
        addRational(json, *model.query<IRPCXform>(), adjustment.get());
    }
    return json;
}

}  // namespace vexa
