// EpipolarXform: the epipolar plane of a stereo pair as a transform for hosts. It chains a sensor model and the
// transform to the plane.
#include <vexa/camera.h>
#include <vexa/satellite.h>
#include <vexa/statistics.h>

#include "pixel/sensor_heights.h"
#include "platform/com/variant.h"
#include "platform/core/record.h"
#include "platform/geometry/projection.h"
#include "sensor/satellite/epipolar_setup.h"
#include "xform/control_points.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// The sensor of a chain, to switch its elevation model on and off. Coordinate transforms answer IRasterXform3, too, but
// have no such model.
Ref<IRasterXform3> sensorOnGround(IGeodataXform* xform) {
    return innerXform<ISensorXform>(xform).query<IRasterXform3>();
}

// What is stored of an epipolar transform: the heights that every sensor has, and the side of the
// pair it models.
struct EpipolarState : SensorState {
    EpipolarSide model;

    // Serves reading and writing alike, so the order of the calls is the stored format. Text and
    // stream differ: text begins with the heights and has the matrix before the baseline, while
    // the stream has the heights after the domains and the matrix after the baseline. Moving a
    // call changes what is stored.
    void fields(auto& a) {
        const auto heights = [&] {
            a("ConstantZ", constantZ);
            a("ZFactor", zFactor);
            a("ZOffset", zOffset);
            a("CorrectGeoid", as<int16_t>(correctGeoid));
            a("RequireDEM", as<int16_t>(requireDem));
        };
        const auto cells = [&] {
            a("EpipolarResolution", model.resolution);
            a("EpipolarElevationResolution", model.heightResolution);
        };
        if (a.text) heights();
        const auto part = [&](const char* name, auto& object) {
            // Text leaves out a part that is null. The stream form visits each part even then, so
            // that the fields after it keep their place.
            if (!a.text || a.reading || object) a(name, object, {.type = name});
        };
        part("SpatialReference", reference);
        part("GeodataXform", model.sensor);
        // The stored form of a sensor doesn't say that its elevation model is switched off, as in every stereo pair.
        if (const auto sensor = sensorOnGround(model.sensor.get()); a.reading && sensor)
            check(sensor->put_ApplyDEM(VARIANT_FALSE));
        part("EpipolarAffineTransform", model.plane);
        part("EpipolarDomain", domains);
        if (!a.text) {
            heights();
            cells();
        }
        a("EpipolarCenterPoint", model.centre);
        if (a.text) {
            a("EpipolarTransformMatrix", model.matrix.values);
            cells();
        }
        a("EpipolarBaseline", model.baseline);
        if (!a.text) a("EpipolarTransformMatrix", model.matrix.values);
        a("EpipolarFrameMatrixReady", as<int16_t>(model.isExact));
    }
};

// A copy of the sensor that knows the height of the ground. Stereo pairs switch the elevation model of their own sensor
// off, and other threads may move points through it at the same time.
Ref<IGeodataXform> withGround(const Ref<IGeodataXform>& sensor) {
    const auto copy = copyOf(sensor);
    if (const auto model = sensorOnGround(copy.get())) check(model->put_ApplyDEM(VARIANT_TRUE));
    return copy;
}

// Gives noHeight for a transform without heights, for any result other than S_OK and for a value
// that is no height. Callers need just the one test with isHeight.
double groundAt(IGeodataXform& xform, Coord place) {
    double z = noHeight;
    const auto high = queryAs<IGeodataXform2>(&xform);
    return high && high->GetZ(place.x, place.y, &z) == S_OK && isHeight(z) ? z : noHeight;
}

// Forward leads from the ground to the epipolar plane, which is against the direction of the
// sensor in the chain. A pair definition has epipolarModel compute the side, fixes the sensor to
// one height and then copies the sensor's height settings into the state. The matrix methods
// choose heights, send a grid from a plane to the ground and on into this plane through `move`,
// and fit a perspective matrix to the pairs of points.
class EpipolarXform final : public SensorXformClass<EpipolarXform, IEpipolarXform3, IPersistProperties> {
public:
    static constexpr Guid clsid = classes::EpipolarXform;
    static constexpr auto className = "EpipolarXform";
    static constexpr Versions versions{-1, -1, -1, -1, -1, -1, -1, -1, 1};
    using State = EpipolarState;
    State state;

    void afterStateChange() {
        // The stored fields hold no elevation model, so it is taken from the sensor.
        if (const auto sensor = innerXform<ISensorXform>(state.model.sensor.get()))
            state.dem = elevationOf(sensor.get());
    }
    // Forward goes from the ground through the sensor in reverse to the image, then to the plane.
    // Reverse goes from the plane to the image, then through the sensor to the ground. The points
    // are changed in place.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        if (!state.model.sensor || !state.model.plane) fail(E_PENDING, "The transform has no stereo pair yet.");
        if (direction == TransformForward) moveThrough(*state.model.sensor, TransformReverse, points);
        std::vector<Coord> plane;
        // The step between image and plane is two-dimensional. The heights stay behind in
        // `points`, where the sensor finds them on the way to the ground.
        for (const WKSPointZ& p : points) plane.push_back({p.x, p.y});
        moveThrough(*state.model.plane, direction, plane);
        for (size_t i = 0; i < plane.size(); ++i) {
            points[i].x = plane[i].x;
            points[i].y = plane[i].y;
        }
        if (direction != TransformForward) moveThrough(*state.model.sensor, TransformForward, points);
    }

    // ---- operations of the sensor
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return state.model.sensor ? state.model.sensor->get_SpatialReference(reference) : E_PENDING;
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        if (!state.model.sensor) return E_PENDING;
        // The domains were made for the earlier reference and don't fit the new one.
        state.domains = nullptr;
        return state.model.sensor->putref_SpatialReference(reference);
    }
    HRESULT GetZ(double x, double y, double* z) override {
        const auto sensor = state.model.sensor.query<IGeodataXform2>();
        // S_FALSE says that no height is known, which groundAt treats like any other missing
        // height.
        return sensor ? sensor->GetZ(x, y, z) : S_FALSE;
    }
    HRESULT put_RequireDEM(VARIANT_BOOL require) override {
        // The exchange stores the new value and returns the old one. If they are equal the sensor
        // is left alone. Comparing with VARIANT_FALSE lets any other value count as true.
        if (std::exchange(state.requireDem, require != VARIANT_FALSE) == (require != VARIANT_FALSE)) return S_OK;
        const auto sensor = innerXform<ISensorXform>(state.model.sensor.get());
        return sensor ? sensor->put_RequireDEM(require) : S_OK;
    }
    // The limits of height live in the sensor. The four methods for them make the same choice
    // between sensor and base class, so a limit is read from where it was written.
    HRESULT get_MinimumZ(double* z) override {
        const auto sensor = innerXform<ISensorXform2>(state.model.sensor.get());
        return sensor ? sensor->get_MinimumZ(z) : SensorXform::get_MinimumZ(z);
    }
    HRESULT put_MinimumZ(double z) override {
        const auto sensor = innerXform<ISensorXform2>(state.model.sensor.get());
        return sensor ? sensor->put_MinimumZ(z) : SensorXform::put_MinimumZ(z);
    }
    HRESULT get_MaximumZ(double* z) override {
        const auto sensor = innerXform<ISensorXform2>(state.model.sensor.get());
        return sensor ? sensor->get_MaximumZ(z) : SensorXform::get_MaximumZ(z);
    }
    HRESULT put_MaximumZ(double z) override {
        const auto sensor = innerXform<ISensorXform2>(state.model.sensor.get());
        return sensor ? sensor->put_MaximumZ(z) : SensorXform::put_MaximumZ(z);
    }
    HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) override {
        const auto sensor = innerXform<ISensorXform2>(state.model.sensor.get());
        return sensor ? sensor->ComputeMinimumMaximumZ(area, cellWidth, cellHeight) : E_PENDING;
    }

    // ---- definition by a stereo pair
    HRESULT DefineFromStereoPair(IGeodataXform* xform1, IEnvelope* extent1, IGeodataXform* xform2, IEnvelope* extent2,
                                 VARIANT_BOOL first) override {
        // No map and no refinement: epipolarModel chooses the reference itself.
        return define({StereoImage{Ref(xform1), boxOf(extent1)}, {Ref(xform2), boxOf(extent2)}}, nullptr, false, first);
    }
    HRESULT DefineFromStereoPairEx(IGeodataXform* xform1, IEnvelope* extent1, IGeodataXform* xform2, IEnvelope* extent2,
                                   ISpatialReference* spatialReference, VARIANT_BOOL first) override {
        return define({StereoImage{Ref(xform1), boxOf(extent1)}, {Ref(xform2), boxOf(extent2)}}, spatialReference, true,
                      first);
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override { return give(xform, state.model.sensor); }
    HRESULT putref_GeodataXform(IGeodataXform* xform) override {
        // Setting the same sensor again must not cost the transform its exact matrix and its
        // domains.
        if (sameObject(xform, state.model.sensor.get())) return S_OK;
        return guarded([&] {
            state.model.sensor = Ref(xform);
            // The matrix was computed for the earlier sensor. Its numbers stay, but they no longer
            // count as exact.
            state.model.isExact = false;
            state.domains = nullptr;
            takeHeights();
        });
    }
    HRESULT get_AffineTransform(IGeodataXform** xform) override { return give(xform, state.model.plane); }
    HRESULT putref_AffineTransform(IGeodataXform* xform) override {
        if (!sameObject(xform, state.model.plane.get())) {
            state.model.plane = Ref(xform);
            // The matrix leads to the plane of the earlier transform, so it isn't exact for this
            // one.
            state.model.isExact = false;
        }
        return S_OK;
    }
    HRESULT get_TransformMatrix(VARIANT* matrix) override { return giveNumbers(matrix, state.model.matrix.values); }
    HRESULT get_CenterPoint(VARIANT* three) override { return giveNumbers(three, state.model.centre); }
    HRESULT get_Resolution(double* resolution) override { return give(resolution, state.model.resolution); }
    HRESULT get_ElevationResolution(double* resolution) override {
        return give(resolution, state.model.heightResolution);
    }
    HRESULT get_FrameMatrixReady(VARIANT_BOOL* ready) override { return give(ready, state.model.isExact); }

    HRESULT GetADSSensorParameters(double* focus, double* ccdSize, int32_t* level, double* averageZ, double* l0,
                                   double* b0, double* l1Scale, double* l1Angle, double* xOffset,
                                   double* yOffset) override {
        return guarded([&] {
            const Ref<IADSXform2> scanner = adsScanner();
            const auto property = [&](const char* name) {
                Variant value;
                check(scanner->GetProperty(Bstr(name), value.out()));
                return value.as<double>();
            };
            const std::pair<const char*, double*> wanted[]{
                {"FOCUS", focus},     {"CCDSIZE", ccdSize}, {"AVERAGEZ", averageZ}, {"L0", l0},          {"B0", b0},
                {"L1SCALE", l1Scale}, {"L1ANGLE", l1Angle}, {"XOFFSET", xOffset},   {"YOFFSET", yOffset}};
            // Callers may pass null for values they don't want, and those aren't asked for.
            for (const auto& [name, value] : wanted)
                if (value) *value = property(name);
            // The level is an integer for the caller but is read as a double like the rest, so it
            // stands outside the table.
            if (level) *level = static_cast<int32_t>(property("LEVEL"));
        });
    }
    HRESULT GetADSPairArray(int32_t* count, VARIANT* values) override {
        return guarded([&] { return adsScanner()->GetPairTable(count, values); });
    }
    HRESULT GetADSRecordArray(int32_t* count, VARIANT* values) override {
        return guarded([&] { return adsScanner()->GetSecondRecordTable(count, values); });
    }
    HRESULT GetADSRecordArray2(int32_t* count, VARIANT* values) override {
        return guarded([&] { return adsScanner()->GetFirstRecordTable(count, values); });
    }

    // ---- perspective matrices, for programs that know frame cameras only
    HRESULT ComputeExtentFrameMatrix(IEnvelope* extent, VARIANT* matrix, double* rmse) override {
        return fit(matrix, rmse, [&] {
            const Box2 given = areaOf(extent);
            // The area is widened to at least 400 cells, with height and width by the same factor.
            // At a resolution of 0.5 and a width of 50 the factor is 400 * 0.5 / 50 = 4, so 75 is
            // added on each side and the width becomes 200.
            const double wider = std::max(1.0, 400 * state.model.resolution / given.width());
            const Box2 area = given.grown((wider - 1) / 2 * given.width(), (wider - 1) / 2 * given.height());
            const Ref<IGeodataXform> ground = withGround(state.model.sensor);
            double height = 0;
            // The height is the mean of the ground at the four corners and at the centre. Each of
            // the five adds a fifth.
            for (const Coord p : {Coord{area.xMin, area.yMin},
                                  {area.xMin, area.yMax},
                                  {area.xMax, area.yMin},
                                  {area.xMax, area.yMax},
                                  area.centre()})
                height += groundBehind(p, *ground) / 5;
            // The levels lie 30 % of the shorter side apart, but no more than 500: a side of 200
            // gives 60, one of 6000 gives 500. Several levels are needed because points in one
            // flat layer don't determine a perspective matrix of space.
            const double step = std::min(500.0, 0.3 * std::min(area.width(), area.height()));
            return samples(*this, area, 7, {height - step, height, height + step}, {});
        });
    }
    HRESULT ComputeFrameMatrix(IGeodataXform* sampler, IEnvelope* extent, VARIANT* matrix, double* rmse) override {
        if (!sampler) return E_INVALIDARG;
        return fit(matrix, rmse, [&] {
            const Box2 area = areaOf(extent);
            const auto [height, step] = groundLevelIn(*this, area);
            // The area is used twice: as the grid in the sampler's plane and as the limit for the
            // points that arrive in this plane.
            return samples(*sampler, area, 4,
                           {height - 2 * step, height - step, height, height + step, height + 2 * step}, area);
        });
    }
    HRESULT ComputePairFrameMatrix(IEnvelope* extent, IEpipolarXform* other, IEnvelope* otherExtent, VARIANT* matrix,
                                   double* rmse) override {
        if (!other) return E_INVALIDARG;
        return fit(matrix, rmse, [&] {
            const Box2 area = areaOf(extent), otherArea = areaOf(otherExtent);
            const auto [height, step] = groundLevelIn(*other, otherArea);
            // Finds the height at which this image shows most of the other image's area. If several heights are equal,
            // their mean is taken.
            size_t mostVisible = 0;
            double sum = 0, count = 0;
            // Tries 21 heights. As the step is at least 50, the search covers 500 or more both
            // above and below the ground.
            for (int level = -10; level <= 10; ++level) {
                const size_t seen = samples(*other, otherArea, 5, {height + level * step}, area).image.size();
                if (seen > mostVisible) {
                    mostVisible = seen;
                    // A better height makes the ones gathered so far worthless.
                    sum = count = 0;
                }
                // Not an else branch, since a new maximum has to count itself. If nothing is
                // visible at any height, all 21 levels tie at zero, so `count` is never zero and
                // the mean is level 0.
                if (seen == mostVisible) {
                    sum += level;
                    ++count;
                }
            }
            // If levels 2 and 3 show equally many points and the others fewer, the best height is
            // 2.5 steps above the ground level. The final samples lie closely around it, 20 % of
            // the shorter side apart but at most 100.
            const double best = height + sum / count * step,
                         fine = std::min(100.0, 0.2 * std::min(otherArea.width(), otherArea.height()));
            return samples(*other, otherArea, 7, {best - fine, best, best + fine}, area);
        });
    }

    // ---- properties are those of the sensor
    HRESULT Save(IPropertySet* properties) override {
        // Without a sensor that has properties, saving succeeds and writes nothing.
        if (!properties) return E_INVALIDARG;
        const auto sensor = state.model.sensor.query<IPersistProperties>();
        return sensor ? sensor->Save(properties) : S_OK;
    }
    HRESULT Load(IPropertySet* properties) override {
        const auto sensor = state.model.sensor.query<IPersistProperties>();
        return properties && sensor ? sensor->Load(properties) : S_OK;
    }
    using StreamForm<EpipolarXform>::Save;
    using StreamForm<EpipolarXform>::Load;

protected:
    // The plane's sensor applies the heights of the ground itself, so this transform adds none.
    void moveWithHeights(vexaTransformDirection direction, std::span<WKSPointZ> points) override {
        std::as_const(*this).move(direction, points);
    }

private:
    // The two lists run in parallel: ground[i] is seen at image[i] in this plane.
    struct Samples {
        std::vector<WKSPointZ> ground;
        std::vector<Coord> image;
    };

    // The model is built and adjusted in a local variable and moved into the state afterwards, so
    // a pair that epipolarModel refuses leaves the earlier definition in place.
    HRESULT define(const std::array<StereoImage, 2>& images, ISpatialReference* map, bool refine, VARIANT_BOOL first) {
        if (!images[0].xform || !images[1].xform) return E_INVALIDARG;
        return guarded([&] {
            const size_t chosen = first ? 0 : 1;
            EpipolarSide model = epipolarModel(images, chosen, map, refine);
            Ref<IGeometryCollection> domains;
            check(images[chosen].xform->get_Domains(domains.out()));
            // The plane shows the ground at one height: the sensor gets the mean height, and its DEM is switched off.
            const auto sensor = innerXform<ISensorXform2>(model.sensor.get());
            double z = 0, low = noHeight, high = noHeight;
            check(sensor->get_ConstantZ(&z));
            check(sensor->get_MinimumZ(&low));
            check(sensor->get_MaximumZ(&high));
            // A constant height of zero counts as not set. The mean is then used if the sensor
            // knows both limits: 200 and 600 give 400. A height that was set is kept.
            if (z == 0 && isHeight(low) && isHeight(high)) check(sensor->put_ConstantZ((low + high) / 2));
            // A frame camera loses its elevation model. Other sensors keep theirs switched off, so
            // that withGround can switch it on again in a copy.
            if (sensor.query<IFrameXform>()) check(sensor->putref_DEM(nullptr));
            else check(sensor.query<IRasterXform3>()->put_ApplyDEM(VARIANT_FALSE));
            state.model = std::move(model);
            state.domains = domains;
            // Comes after the model has been moved, because it reads the sensor from the state,
            // and after the constant height was set, so that the state gets the final value.
            takeHeights();
        });
    }
    // Copies the height settings of the sensor into the state, which is what gets stored and what
    // groundBehind starts from. Without a sensor the state keeps its values.
    void takeHeights() {
        const auto sensor = innerXform<ISensorXform>(state.model.sensor.get());
        if (!sensor) return;
        VARIANT_BOOL geoid = VARIANT_FALSE, require = VARIANT_FALSE;
        state.dem = elevationOf(sensor.get());
        check(sensor->get_ConstantZ(&state.constantZ));
        check(sensor->get_ZFactor(&state.zFactor));
        check(sensor->get_ZOffset(&state.zOffset));
        check(sensor->get_CorrectGeoid(&geoid));
        check(sensor->get_RequireDEM(&require));
        state.correctGeoid = geoid != VARIANT_FALSE;
        state.requireDem = require != VARIANT_FALSE;
    }

    // Never returns null but fails instead, so callers can use the result at once. They must call
    // it inside `guarded`, which turns the failure into an HRESULT.
    Ref<IADSXform2> adsScanner() const {
        const auto scanner = innerXform<IADSXform2>(state.model.sensor.get());
        if (!scanner) fail(E_FAIL, "Only images of ADS scanners tell this.");
        return scanner;
    }

    static Box2 areaOf(IEnvelope* extent) {
        const Box2 area = boxOf(extent);
        // Written as a negation so that sides that are not a number are refused along with those
        // of zero or less.
        if (!(area.width() > 0 && area.height() > 0)) fail(E_INVALIDARG, "The matrix needs an area of the plane.");
        return area;
    }
    // The common frame of the three matrix methods. `sample` runs inside `guarded`, so it may fail
    // freely, and after the check for a pair, so it can rely on sensor and plane.
    HRESULT fit(VARIANT* matrix, double* rmse, const auto& sample) {
        if (!matrix || !rmse) return E_POINTER;
        return guarded([&] {
            if (!state.model.sensor || !state.model.plane) fail(E_PENDING, "The transform has no stereo pair yet.");
            const Samples found = sample();
            // Just the fit is inside the try block. A failure while sampling passes by with its
            // own code and leaves `rmse` untouched.
            try {
                const FittedMatrix fitted = fitFrameMatrix(found.ground, found.image);
                *rmse = fitted.rms;
                return giveNumbers(matrix, fitted.matrix.values);
            } catch (const Failure& failure) {
                *rmse = failure.code() == E_TOO_FEW_POINTS ? -1 : -2;
                // All failures of the fit reach the caller as E_FAIL. The negative error tells
                // them apart: -1 for too few points, -2 for the rest.
                fail(E_FAIL, failure.what());
            }
        });
    }
    // Moves a grid of another plane to the ground and from there into this plane. Points outside `within` are dropped.
    Samples samples(IGeodataXform& otherXform, const Box2& area, int n, std::initializer_list<double> heights,
                    const Box2& within) const {
        Samples pairs;
        for (const double height : heights)
            for (const WKSPointZ& p : gridIn(area, n, height)) pairs.ground.push_back(p);
        // Takes the grid out and leaves the list empty, so that it can be filled again with the
        // points that are kept.
        std::vector<WKSPointZ> ground = std::exchange(pairs.ground, {});
        moveThrough(otherXform, TransformReverse, ground);
        // `move` overwrites its points, and the fit needs the ground positions as well.
        std::vector<WKSPointZ> imagePoints = ground;
        move(TransformForward, imagePoints);
        for (size_t i = 0; i < imagePoints.size(); ++i) {
            // One test covers both coordinates, as the sum isn't finite if either of them is
            // infinite or not a number. An empty `within` sets no limit.
            if (!std::isfinite(imagePoints[i].x + imagePoints[i].y) ||
                (!within.isEmpty() && !within.contains({imagePoints[i].x, imagePoints[i].y})))
                continue;
            pairs.ground.push_back(ground[i]);
            pairs.image.push_back({imagePoints[i].x, imagePoints[i].y});
        }
        // A perspective matrix needs equal units in all directions, so degrees are projected to UTM.
        const SpatialReference map = systemOf(referenceBehind(otherXform, TransformForward).get());
        if (map.isGeographic() && !pairs.ground.empty()) {
            // The zone comes from the first point kept and serves all of them, since points from
            // two zones wouldn't share one system. The list must not be empty for this. Heights
            // stay as they are.
            const Projection toMap(map, utmAt({pairs.ground[0].x, pairs.ground[0].y}));
            for (WKSPointZ& p : pairs.ground) {
                const Coord at = toMap.apply(Coord{p.x, p.y});
                p.x = at.x;
                p.y = at.y;
            }
        }
        return pairs;
    }
    struct GroundLevel {
        double height, step;
    };
    // The height of the ground in an area of the plane, and a step for heights around it.
    static GroundLevel groundLevelIn(IEpipolarXform& xform, const Box2& area) {
        Ref<IGeodataXform> sensor;
        check(xform.get_GeodataXform(sensor.out()));
        const HeightRange range = heightsOf(sensor.get());
        // The centre is brought to the ground at the middle of the height range, as the true
        // height isn't known yet.
        std::vector<WKSPointZ> middle{{area.centre().x, area.centre().y, range.middle()}};
        moveThrough(xform, TransformReverse, middle);
        // The sensor of a pair has its elevation model switched off, so a copy is asked.
        const double known = groundAt(*withGround(sensor), {middle[0].x, middle[0].y});
        // A quarter of the range is the step, but at least 50: heights from 200 to 1000 give 200,
        // heights from 0 to 100 give 50. Without a known ground the middle of the range stands in.
        return {isHeight(known) ? known : range.middle(), std::max(50.0, (range.maxHeight - range.minHeight) / 4)};
    }
    // Intersects the ray of a point in the plane with the ground, by iteration.
    double groundBehind(Coord place, IGeodataXform& sensor) {
        // Starts at the constant height. If that is 400 and the ground found there is 450, the
        // next round starts at 450. If it then finds 455, the difference of 5 is within 10 and 455
        // is returned.
        double z = state.constantZ;
        for (int round = 0; round < 7; ++round) {
            std::vector<WKSPointZ> at{{place.x, place.y, z}};
            move(TransformReverse, at);
            const double ground = groundAt(sensor, {at[0].x, at[0].y});
            // An unknown height or a leap of more than 2000 ends the search. Then, as after seven
            // rounds without agreement, the constant height is the answer.
            if (!isHeight(ground) || std::fabs(ground - z) > 2000) break;
            if (std::fabs(ground - z) <= 10) return ground;
            z = ground;
        }
        return state.constantZ;
    }
    template<size_t N> HRESULT giveNumbers(VARIANT* to, const std::array<double, N>& numbers) {
        if (!to) return E_POINTER;
        // `detach` passes the array on to the caller, who has to free it.
        return guarded([&] { *to = Variant(std::vector<double>(numbers.begin(), numbers.end())).detach(); });
    }
};
REGISTER_CLASS(EpipolarXform);

}  // namespace
}  // namespace vexa
