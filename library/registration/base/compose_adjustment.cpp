/*
 * Edits the chain of steps that leads from an image to the map, so that the result of an
 * adjustment takes effect once and in the right place. composeAdjustment() splits the chain,
 * merges or replaces the sensor model or a correction, and joins the steps again.
 * withoutAlignment() drops a final fit to control points and moves its effect into a rational
 * model, while correctionFor() refits a polynomial in another map. The edits work on copies of
 * models and on the list of steps, not on the transforms that were passed in.
 */
#include "registration/base/compose_adjustment.h"

#include <vexa/camera.h>
#include <vexa/satellite.h>

#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/core/record.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/reference_questions.h"
#include "registration/base/ground_units.h"
#include "xform/control_points.h"
#include "xform/geometry_edits.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

#include <algorithm>

namespace vexa {
namespace {

// Whether an adjustment has set these values. Those that it left out are 0 or NaN.
bool areSet(std::initializer_list<double> values) {
    // One NaN rejects the whole group, but single zeros are fine: (0, 0, 90) counts as set, (0, 0,
    // 0) and (NaN, 0, 90) don't.
    return std::ranges::none_of(values, [](double value) { return std::isnan(value); }) &&
           std::ranges::any_of(values, [](double value) { return value != 0; });
}

// Copies what an adjustment has found into a camera, and leaves its other values alone.
struct FoundValues {
    IFrameXform5 &adjustedCamera, &camera;

    // Getter and setter have separate class parameters because each may be inherited from a
    // different base interface of IFrameXform5, and the member pointer then has that type.
    template<class From, class To, class T, class Wanted>
    void take(HRESULT (From::*getter)(T*), HRESULT (To::*setter)(T), Wanted&& wanted) const {
        T value{};
        check((adjustedCamera.*getter)(&value));
        if (wanted(value)) check((camera.*setter)(value));
    }
    static constexpr auto always = [](auto) { return true; };
    static constexpr auto isPositive = [](double value) { return value > 0; };

    void takePose() const {
        Ref<IPoint> position;
        // Stays at zero if the adjustment has no position, so the test below then keeps the
        // camera's own.
        WKSPointZ place{};
        check(adjustedCamera.get_SensorPosition(position.out()));
        if (position) {
            check(position->QueryCoords(&place.x, &place.y));
            check(position->get_Z(&place.z));
        }
        if (areSet({place.x, place.y, place.z})) {  // along with its reference
            Ref<IGeodataXform> frame;
            Ref<ISpatialReference> reference;
            check(adjustedCamera.get_LSR(frame.out()));
            check(adjustedCamera.get_SpatialReference(reference.out()));
            check(camera.putref_SensorPosition(position.get()));
            check(camera.putref_LSR(frame.get()));
            // The frame is passed on even if it is null, while a missing reference leaves the
            // camera's own in place.
            if (reference) check(camera.putref_SpatialReference(reference.get()));
        }
        double omega = 0, phi = 0, kappa = 0;
        VARIANT_BOOL clockwise = VARIANT_TRUE;
        check(adjustedCamera.QueryOrientationAngles(&omega, &phi, &kappa, &clockwise));
        // The direction of rotation goes along with the angles, as their signs mean nothing
        // without it. Angles are taken independently of the position.
        if (areSet({omega, phi, kappa})) check(camera.PutOrientationAngles(omega, phi, kappa, clockwise));
    }

    void takeLens() const {
        VARIANT_BOOL isBent = 0;
        Variant terms;
        check(adjustedCamera.get_Konrady(&isBent));
        check(adjustedCamera.get_KonradyParameters(terms.out()));
        // Distortion that is switched on but has only zero terms counts as not adjusted, and the
        // camera keeps its own.
        if (isBent && std::ranges::any_of(terms.list<double>(), [](double term) { return term != 0; })) {
            check(camera.put_KonradyParameters(terms));
            check(camera.put_KonradyType(KonradyEven));
            check(camera.put_Konrady(isBent));
            take(&IFrameXform5::get_DistortionDirection, &IFrameXform5::put_DistortionDirection, always);
        }
        Ref<IPoint> principal;
        Coord place{NAN, NAN};
        check(adjustedCamera.get_PrincipalPoint(principal.out()));
        if (principal) check(principal->QueryCoords(&place.x, &place.y));
        // The sum is finite only if both coordinates are, so one test covers a missing point,
        // which leaves NaN. Unlike a position, a principal point at (0, 0) is taken.
        if (std::isfinite(place.x + place.y)) check(camera.putref_PrincipalPoint(principal.get()));
        take(&IFrameXform5::get_FocalLength, &IFrameXform5::put_FocalLength, isPositive);
    }

    void takeAccuracy() const {
        double x = 0, y = 0, z = 0;
        check(adjustedCamera.QueryPosterioriAccuracyXYZ(&x, &y, &z));
        // One positive value is enough to take all three, whereas the accuracies of the angles are
        // judged one by one.
        if (x > 0 || y > 0 || z > 0) check(camera.PutPosterioriAccuracyXYZ(x, y, z));
        take(&IFrameXform5::get_PosterioriAccuracyofOmega, &IFrameXform5::put_PosterioriAccuracyofOmega, isPositive);
        take(&IFrameXform5::get_PosterioriAccuracyofPhi, &IFrameXform5::put_PosterioriAccuracyofPhi, isPositive);
        take(&IFrameXform5::get_PosterioriAccuracyofKappa, &IFrameXform5::put_PosterioriAccuracyofKappa, isPositive);
    }

    void takeShutter() const {
        VARIANT_BOOL isRolling = 0;
        // Copied even when false, so an adjustment without a rolling shutter switches off that of
        // the camera. Size and rates only follow when it is on.
        take(&IFrameXform5::get_RollingShutter, &IFrameXform5::put_RollingShutter, always);
        check(adjustedCamera.get_RollingShutter(&isRolling));
        if (!isRolling) return;
        Variant rates;
        take(&IFrameXform5::get_ImageHeight, &IFrameXform5::put_ImageHeight, always);
        take(&IFrameXform5::get_ImageWidth, &IFrameXform5::put_ImageWidth, always);
        check(adjustedCamera.get_RollingShutterCorrection(rates.out()));
        check(camera.put_RollingShutterCorrection(rates));
    }
};

// A copy of the image's own camera, with the values that were adjusted.
Ref<IGeodataXform> mergedCamera(IGeodataXform* own, IFrameXform5& found) {
    // The camera may sit inside another transform. The values go into a copy, which leaves the
    // caller's camera as it was.
    const auto camera = copyOf(innerXform<IFrameXform5>(own));
    const FoundValues values{found, *camera};
    values.takePose();
    values.takeLens();
    values.takeAccuracy();
    values.takeShutter();
    values.take(&IFrameXform5::get_AverageZ, &IFrameXform5::put_AverageZ, isHeight);
    return camera;
}

// Shifts a model by a fixed number of pixels, so that it shows `to` where it showed `from`, on ground of one height.
Ref<IGeodataXform> movedModel(const Ref<IRPCXform>& model, Coord from, Coord to, double ground) {
    std::array<double, 90> coefficients{};
    double level = noHeight;
    check(model->QueryCoefficients(coefficients.data()));
    check(model.query<ISensorXform>()->get_ConstantZ(&level));
    // Without a constant height the model's own coefficient 4 serves as the level.
    if (!isHeight(level)) level = coefficients[4];
    // The old place is seen at the level at which the image was shown, the new one at the height
    // of the ground if that is known. The shift thus also makes up for the difference in height.
    std::vector<WKSPointZ> seen{{from.x, from.y, level}, {to.x, to.y, isHeight(ground) ? ground : level}};
    moveThrough(*model.query<IGeodataXform>(), TransformReverse, seen);
    // If `from` falls on image point (100, -50) and `to` on (90, -45), right is 10 and up is -5.
    // The sample offset grows by 10 and the line offset by 5, so `to` now appears at (100, -50).
    const double right = seen[0].x - seen[1].x, up = seen[0].y - seen[1].y;
    const auto shiftedModel = copyOf(model);
    // If a place can't be projected, the copy goes back unshifted rather than with NaN in its
    // offsets.
    if (!std::isfinite(right + up)) return shiftedModel.query<IGeodataXform>();
    // offsets of line and sample; lines count down
    coefficients[0] -= up;
    coefficients[1] += right;
    check(shiftedModel->PutCoefficients(coefficients.data()));
    return shiftedModel.query<IGeodataXform>();
}

Coord middleOf(const Ref<IPointCollection>& points) {
    Coord sum{0, 0};
    const std::vector<Coord> all = pointsOf(points.get());
    for (const Coord p : all) {
        sum.x += p.x;
        sum.y += p.y;
    }
    // The plain mean of the points. An empty collection gives NaN.
    return {sum.x / static_cast<double>(all.size()), sum.y / static_cast<double>(all.size())};
}

}  // namespace

bool isAdjustment(IGeodataXform* xform) {
    Bstr name;
    // Only the start of the name has to match, in any case, so a name with something appended
    // counts as well.
    if (const auto named = queryAs<IGeodataXformInfo>(xform); named && named->get_Name(name.out()) == S_OK)
        if (equalNoCase(name.str().substr(0, std::string_view(adjustmentName).size()), adjustmentName)) return true;
    // The count stays 1 for a transform that isn't a chain, so only a chain without steps passes
    // the test below.
    int32_t count = 1;
    if (const auto chain = queryAs<ICompositeXform>(xform)) check(chain->get_Count(&count));
    return count == 0;
}

bool isCorrection(IGeodataXform* xform) { return isAdjustment(xform) && !innerXform(xform, ISensorXform::iid); }

Ref<IGeodataXform> composeAdjustment(IGeodataXform* own, IGeodataXform* adjustment, AdjustmentPlace place) {
    TransformChain chain = TransformChain::of(own);
    auto& steps = chain.steps;
    const auto isSensor = [](const auto& step) { return !!innerXform(step.get(), ISensorXform::iid); };
    const auto isOld = [](const auto& step) { return isCorrection(step.get()); };
    const Ref<IGeodataXform> adjustmentXform(adjustment);
    if (place == AdjustmentPlace::atEnd) {
        // Only a correction in last place is replaced. Composing again therefore doesn't pile up
        // corrections, and any other last step is kept.
        if (!steps.empty() && isOld(steps.back())) steps.pop_back();
        steps.push_back(adjustmentXform);
    } else if (const auto model = std::find_if(steps.rbegin(), steps.rend(), isSensor);
               isSensor(adjustmentXform) && model != steps.rend()) {
        const auto camera = adjustmentXform.query<IFrameXform5>();
        *model =
            camera && innerXform<IFrameXform5>(model->get()) ? mergedCamera(model->get(), *camera) : adjustmentXform;
        // base() of a reverse iterator points one past its element, so base() - 1 is the model
        // itself. Corrections before it go, and other steps stay: approximation, correction,
        // model, warp becomes approximation, model, warp. The model has to be replaced first, as
        // erasing invalidates the iterator.
        steps.erase(std::remove_if(steps.begin(), model.base() - 1, isOld), model.base() - 1);
    } else {
        // Also reached by an adjusted model if the chain has no sensor. The first old correction
        // is replaced; otherwise the new step goes right before the sensor, or to the front if
        // there is neither.
        auto at = std::ranges::find_if(steps, [&](const auto& step) { return isOld(step) || isSensor(step); });
        if (at == steps.end()) at = steps.begin();
        // In an empty chain begin() equals end() and mustn't be dereferenced; insert() accepts it.
        if (at != steps.end() && isOld(*at)) *at = adjustmentXform;
        else steps.insert(at, adjustmentXform);
    }
    return chain.combinedXform();
}

Ref<IGeodataXform> withoutAlignment(const Ref<IGeodataXform>& transform, double ground) {
    TransformChain chain = TransformChain::of(transform.get());
    Ref<IPointCollection> from, to;
    // The search for a control point step comes first, since back() needs a chain that has steps.
    // Corrections are left alone, even if they were fitted to control points.
    if (controlPointStep(chain) < 0 || isCorrection(chain.steps.back().get()) ||
        controlPointsOf(chain.steps.back().get(), from, to) != S_OK)
        return transform;
    chain.steps.pop_back();
    // Without a sensor model the control points are all that places the image on the map, so the
    // transform is returned whole.
    if (!innerXform(chain.combinedXform().get(), ISensorXform::iid)) return transform;
    // Only a rational model directly before the alignment is shifted. With any other step there,
    // the alignment is simply dropped.
    if (const auto model = chain.steps.back().query<IRPCXform>())
        chain.steps.back() = movedModel(model, middleOf(from), middleOf(to), ground);
    return chain.combinedXform();
}

Ref<IGeodataXform> correctionFor(IPolynomialXform* correction, IEnvelope* extent) {
    if (!correction || !extent) fail(E_INVALIDARG, "The correction, or the extent to fit it to, is missing.");
    const auto correctionCopy = copyOf(Ref(correction));
    Ref<ISpatialReference> map, correctionReference;
    check(extent->get_SpatialReference(map.out()));
    check(correction->get_SpatialReference(correctionReference.out()));
    if (!IsSameSpatialReference(correctionReference.get(), map.get())) {
        const SpatialReference from = systemOf(correctionReference.get()), to = systemOf(map.get());
        // If either reference is unknown nothing can be projected. The copy then keeps its
        // coefficients and is only labelled with the map's reference below.
        if (from.isKnown() && to.isKnown()) {
            const Projection projection(from, to);
            const Box2 box = boxIn(extent, correctionReference.get());
            constexpr int side = 5;  // points along each side, enough for any order
            std::vector<Coord> points;
            // Walks a grid of 5 by 5 over the box. For i = 7 the column is 2 and the row 1, so x
            // lies at 0.5 and y at 0.25 of the sides.
            for (int i = 0; i < side * side; ++i)
                points.push_back({std::lerp(box.xMin, box.xMax, i % side / (side - 1.0)),
                                  std::lerp(box.yMin, box.yMax, i / side / (side - 1.0))});
            std::vector<Coord> correctedPoints = points;
            // The correction only holds in its own reference, so it has to be applied before both
            // sets of points are projected into the map.
            moveThrough(*correction, TransformForward, correctedPoints);
            projection.apply(points);
            projection.apply(correctedPoints);
            // Both sets take their shift in x from the same middle, that of the extent in the
            // map's own coordinates.
            const double middle = boxOf(extent).centre().x;
            for (auto* places : {&points, &correctedPoints})
                for (Coord& p : *places) p.x += turnsTo(middle, p.x, to);
            int32_t order = 1;
            check(correction->get_Order(&order));
            // Fits a new polynomial of the same order from the projected places to the corrected
            // ones. A third order needs 10 terms for each axis, which the 25 points determine.
            check(correctionCopy->DefineFromControlPoints(newPoints(points).get(), newPoints(correctedPoints).get(),
                                                          order));
        }
        check(correctionCopy->putref_SpatialReference(map.get()));
    }
    return correctionCopy;
}

}  // namespace vexa
