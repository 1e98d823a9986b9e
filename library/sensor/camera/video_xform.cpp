// CameraXform2: the video camera as a transform for hosts. Setters may run while other threads move points: each call
// takes an immutable snapshot (VideoMoment) and finishes with it.
#include <vexa/camera.h>
#include <vexa/raster.h>

#include "elevation/elevation_source.h"
#include "platform/geometry/projection.h"
#include "sensor/camera/sensrb_text.h"
#include "sensor/camera/video_state.h"
#include "xform/xform_class.h"

#include <mutex>
#include <numbers>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

// References without a vertical coordinate system are taken to have heights above the sea.
SpatialReference withHeights(const SpatialReference& reference) {
    return reference.verticalCode() ? reference : reference.withVertical(DefaultVerticalCoordinateSystemCode());
}

// A snapshot of the camera's view, with the projection between WGS 84, in which cameras work, and the map.
struct VideoMoment : VideoScene {
    explicit VideoMoment(const VideoState& state)
        : VideoScene(state.scene()),
          reference(state.reference),
          toMap(VideoState::ellipsoidal(), withHeights(systemOf(reference.get()))) {}

    Ref<ISpatialReference> reference;
    Projection toMap;

    // Moves points between image and map. `heights` may be null. Returns the result of VideoScene::project.
    HRESULT move(vexaTransformDirection direction, std::span<Coord> points, double* heights) const {
        if (direction != TransformReverse) {
            for (size_t i = 0; i < points.size(); ++i) {
                const Geodetic seen = groundAt(points[i]);
                points[i] = {seen.longitude, seen.latitude};
                if (heights) heights[i] = seen.height;
            }
            toMap.apply(points, heights);
            if (toMap.target().isGeographic()) joinOverDateLine(points);
            return S_OK;
        }
        for (size_t i = 0; heights && i < points.size(); ++i)
            if (!std::isnormal(heights[i]) || !isHeight(heights[i])) heights[i] = NAN;
        toMap.apply(points, heights, TransformReverse);
        HRESULT reasons = S_OK;
        for (size_t i = 0; i < points.size(); ++i)
            reasons |= project({points[i].x, points[i].y, heights ? heights[i] : NAN}, points[i]);
        return reasons;
    }
    // Adds places on the ground to a shape in the map. Longitudes stay together across 180 degrees.
    void toMapFrom(std::span<const Geocentric> ground, Shape& shape) const {
        const double camera = toGeodetic(view.rays.position).longitude;
        for (const Geocentric& point : ground) {
            const Geodetic place = toGeodetic(point);
            shape.points.push_back({camera + std::remainder(place.longitude - camera, 360), place.latitude});
            shape.z.push_back(place.height);
        }
        toMap.apply(shape.points, shape.z.data());
    }
};

class LiveState {
public:
    LiveState() = default;
    LiveState& operator=(VideoState state) {
        return change([&](VideoState& now) { now = std::move(state); }), *this;
    }
    operator VideoState() const {
        const std::lock_guard lock(mutex_);
        return settledState();
    }
    std::shared_ptr<const VideoMoment> currentMoment() const {
        const std::lock_guard lock(mutex_);
        const VideoState& state = settledState();
        if (!moment_) moment_ = std::make_shared<const VideoMoment>(state);
        return moment_;
    }
    // `change` has to raise its errors before it alters the state, because nothing restores it.
    void change(const auto& change) {
        const std::lock_guard lock(mutex_);
        change(state_);
        moment_ = nullptr;
    }

private:
    const VideoState& settledState() const {
        if (state_.camera.hasTurned) {
            state_.camera.measureAttitude();
            moment_ = nullptr;
        }
        return state_;
    }
    mutable std::mutex mutex_;
    mutable VideoState state_;
    mutable std::shared_ptr<const VideoMoment> moment_;  // null after a change, until the next caller makes it
};

class CameraXform2 final : public Object<CameraXform2, ICameraXform2, IGeodataXform2, IRasterXform, ISensorXform2,
                                         PersistedInText<CameraXform2>> {
public:
    static constexpr Guid clsid = classes::CameraXform2;
    static constexpr auto className = "CameraXform2";
    static constexpr vexaQuorinVersion firstDocument = 203;
    static constexpr Versions versions = Versions::since({{0, 1}, {205, 2}, {321, 3}, {361, Versions::none}});
    static constexpr Versions textVersions = Versions::from(firstDocument);
    using VersionWord = void;
    using State = VideoState;
    LiveState state;

    // ---- the map
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return guarded([&] { return give(reference, currentMoment()->reference); });
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        if (!reference) return E_POINTER;
        if (!systemOf(reference).isKnown()) return E_INVALIDARG;
        return guarded([&] {
            const Projection possible(VideoState::ellipsoidal(), withHeights(systemOf(reference)));
            state.change([&](State& s) { s.reference = Ref(reference); });
        });
    }
    HRESULT get_Domains(IGeometryCollection** domains) override { return give(domains, Ref<IGeometryCollection>()); }
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override {
        const HRESULT result = give(identity, false);
        return result == S_OK ? S_FALSE : result;
    }

    // ---- points and shapes
    HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        return guarded([&] { return currentMoment()->move(direction, coordsOf(count, points), nullptr); });
    }
    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        return guarded([&] {
            std::vector<Coord> places;
            std::vector<double> heights;
            for (const WKSPointZ& p : coordsOf(count, points)) {
                places.push_back({p.x, p.y});
                heights.push_back(p.z);
            }
            const HRESULT result = currentMoment()->move(direction, places, heights.data());
            for (size_t i = 0; i < places.size(); ++i) points[i] = {places[i].x, places[i].y, heights[i]};
            return result;
        });
    }
    HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                              IEnvelope* area) override {
        if (!width || !height) return E_POINTER;
        return guarded([&] {
            const CellSize size = cellSizeThrough(*this, direction, {*width, *height}, boxOf(area));
            *width = size.width;
            *height = size.height;
        });
    }
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] {
            const Box2 oldBox = boxOf(extent), box = boxThrough(*this, direction, oldBox);
            check(extent->PutCoords(box.xMin, box.yMin, box.xMax, box.yMax));
            setReference(extent, referenceBehind(*this, direction).get());
            if (direction != TransformForward) return;
            constexpr int32_t steps = 64;
            std::vector<Coord> points;
            for (int32_t i = 0; i <= steps * (steps + 2); ++i)
                points.push_back({oldBox.xMin + oldBox.width() * (i % (steps + 1)) / steps,
                                  oldBox.yMin + oldBox.height() * (i / (steps + 1)) / steps});
            std::vector<double> heights(points.size());
            currentMoment()->move(direction, points, heights.data());
            double low = INFINITY, high = -INFINITY;
            for (const double z : heights) {
                low = std::fmin(low, z);
                high = std::fmax(high, z);
            }
            check(extent->PutZ(low, high));
        });
    }
    HRESULT TransformPoints(vexaTransformDirection direction, IPointCollection* points) override {
        if (!points) return E_POINTER;
        return guarded([&] {
            if (const auto high = queryAs<IZAware>(points)) check(high->put_ZAware(VARIANT_FALSE));
            return Transform3DPoints(direction, points);
        });
    }
    // On the way into the image, the points' own spatial reference is respected.
    HRESULT Transform3DPoints(vexaTransformDirection direction, IPointCollection* points) override {
        if (!points) return E_POINTER;
        return guarded([&]() -> HRESULT {
            const auto geometry = queryAs<IGeometry>(points);
            int32_t count = 0;
            check(points->get_PointCount(&count));
            if (!geometry || count < 1) return E_INVALIDARG;
            if (direction == TransformForward) return shapeThrough3D(*this, direction, points), S_OK;
            Ref<ISpatialReference> reference;
            check(geometry->get_SpatialReference(reference.out()));
            if (!systemOf(reference.get()).isKnown()) return E_INVALIDARG;
            return intoImage(*points, systemOf(reference.get()));
        });
    }
    // The footprint is always that of the whole image, whatever area is given.
    HRESULT ComputeFootprint(vexaTransformDirection direction, IGeometry*, int32_t density,
                             IGeometry** footprint) override {
        if (direction != TransformForward) return E_NOTIMPL;
        return guarded(footprint, [&] {
            const auto scene = currentMoment();
            const std::vector<Geocentric> outline = scene->ground.outline(scene->image, density);
            if (outline.size() < 3) fail(E_FAIL, "The image shows no ground.");
            Shape shape{.kind = ShapeKind::polygon, .parts = {0}};
            scene->toMapFrom(outline, shape);
            shape.points.push_back(shape.points.front());
            shape.z.push_back(shape.z.front());
            return give(footprint, newGeometry(shape, scene->reference.get()));
        });
    }
    HRESULT GetZ(double x, double y, double* z) override {
        if (!z) return E_POINTER;
        return guarded([&] {
            const auto scene = currentMoment();
            if (!scene->terrain) return E_NO_TERRAIN;
            Coord place{x, y};
            *z = scene->heightAt(place);
            scene->toMap.apply({&place, 1}, z);
            return std::isnan(*z) ? E_NOT_THERE : S_OK;
        });
    }
    HRESULT GetNearestZ(double x, double y, double* z) override { return GetZ(x, y, z); }
    HRESULT Simplify(IGeodataXform** simplified) override {
        return give(simplified, Ref<IGeodataXform>(static_cast<IGeodataXform*>(this)));
    }
    HRESULT ImageToMap(int32_t count, WKSPointZ* points) override {
        return Transform3D(TransformForward, count, points);
    }
    HRESULT MapToImage(int32_t count, WKSPointZ* points) override {
        return Transform3D(TransformReverse, count, points);
    }

    // ---- the ground
    HRESULT get_FullExtent(IEnvelope** extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] {
            const auto scene = currentMoment();
            if (!scene->terrain) return E_INVALIDARG;
            const Projection fromDem(SpatialReference::fromCode(scene->terrain->dem().reference),
                                     scene->toMap.target().withVertical(0));
            return give(extent, newEnvelope(projected(scene->terrain->extent(), fromDem), scene->reference.get()));
        });
    }
    HRESULT put_FullExtent(IEnvelope*) override { return E_NOTIMPL; }
    HRESULT Prepare(int32_t, double, double, IEnvelope* extent) override { return readTerrain(extent); }
    HRESULT get_DEM(IRaster** dem) override {
        if (!dem) return E_POINTER;
        return guarded([&] {
            const State now = state;
            give(dem, now.dem);
            return now.dem ? S_OK : E_NOT_THERE;
        });
    }
    HRESULT putref_DEM(IRaster* dem) override {
        return guarded([&] {
            if (dem && !referenceOfDem(dem)) return E_INVALIDARG;
            state.change([&](State& s) {
                if (sameObject(dem, s.dem.get())) return;  // the same DEM again: the terrain in memory is kept
                s.dem = Ref(dem);
                s.terrain = nullptr;
                s.terrainArea = newEnvelope({});
            });
            return S_OK;
        });
    }
    HRESULT get_RequireDEM(VARIANT_BOOL* require) override {
        return guarded([&] {
            const State now = state;
            const bool needed = std::isnan(now.constantZ) && !now.dem;
            if (require) give(require, needed);
            return needed ? S_OK : S_FALSE;
        });
    }
    HRESULT get_ConstantZ(double* z) override {
        if (!z) return E_POINTER;
        return guarded([&] {
            const State now = state;
            *z = now.constantZ;
            if (now.correctGeoid) *z = convertHeight(groundInMiddle(now), *z, TransformForward);
        });
    }
    HRESULT put_ConstantZ(double z) override {
        return guarded([&] {
            State told = state;
            told.constantZ = z;
            const double height = told.correctGeoid ? convertHeight(groundInMiddle(told), z, TransformReverse) : z;
            state.change([&](State& s) { s.constantZ = height; });
        });
    }
    HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) override {
        return guarded([&] { return give(correct, State(state).correctGeoid); });
    }
    HRESULT put_CorrectGeoid(VARIANT_BOOL correct) override {
        return guarded([&] { state.change([&](State& s) { s.correctGeoid = correct != VARIANT_FALSE; }); });
    }
    HRESULT get_MinimumZ(double* z) override { return giveRange(z, -1); }
    HRESULT get_MaximumZ(double* z) override { return giveRange(z, 1); }
    HRESULT IsBelowTerrain(VARIANT_BOOL* below) override {
        return guarded([&] {
            const auto scene = currentMoment();
            if (!scene->terrain) return E_NO_TERRAIN;
            const bool is = scene->terrain->IsBelowTerrain(scene->view.rays.position);
            if (below) give(below, is);
            return is ? S_OK : S_FALSE;
        });
    }
    HRESULT get_ZFactor(double*) override { return E_NOTIMPL; }
    HRESULT put_ZFactor(double) override { return E_NOTIMPL; }
    HRESULT get_ZOffset(double*) override { return E_NOTIMPL; }
    HRESULT put_ZOffset(double) override { return E_NOTIMPL; }
    HRESULT put_RequireDEM(VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT put_MinimumZ(double) override { return E_NOTIMPL; }
    HRESULT put_MaximumZ(double) override { return E_NOTIMPL; }
    HRESULT ComputeMinimumMaximumZ(IEnvelope*, double, double) override { return E_NOTIMPL; }
    HRESULT Resect(IPointCollection*, IPointCollection*) override { return E_NOTIMPL; }

    // ---- position and attitude of the camera
    HRESULT get_PlatformLongitude(double* degrees) override { return givePlace(degrees, &Geodetic::longitude); }
    HRESULT get_PlatformLatitude(double* degrees) override { return givePlace(degrees, &Geodetic::latitude); }
    HRESULT get_PlatformAltitude(double* height) override {
        if (!height) return E_POINTER;
        return guarded([&] {
            const State now = state;
            const Geodetic place = toGeodetic(now.camera.position.value);
            *height = now.correctGeoid
                          ? convertHeight({place.longitude, place.latitude}, place.height, TransformForward)
                          : place.height;
        });
    }
    HRESULT get_Columns(double* columns) override {
        return tell(columns, [](const VideoMoment& m) { return m.image.width(); });
    }
    HRESULT get_Rows(double* rows) override {
        return tell(rows, [](const VideoMoment& m) { return m.image.height(); });
    }
    HRESULT get_PrincipalPointX(double* x) override {
        return tell(x, [](const VideoMoment& m) { return m.view.principal.x; });
    }
    HRESULT get_PrincipalPointY(double* y) override {
        return tell(y, [](const VideoMoment& m) { return m.view.principal.y; });
    }
    HRESULT get_PlatformEcefX(double* x) override {
        return tell(x, [](const VideoMoment& m) { return m.view.rays.position[0]; });
    }
    HRESULT get_PlatformEcefY(double* y) override {
        return tell(y, [](const VideoMoment& m) { return m.view.rays.position[1]; });
    }
    HRESULT get_PlatformEcefZ(double* z) override {
        return tell(z, [](const VideoMoment& m) { return m.view.rays.position[2]; });
    }
    HRESULT get_ImageExtent(IEnvelope** ground) override {
        if (!ground) return E_POINTER;
        return guarded([&] {
            const auto scene = currentMoment();
            return give(ground, newEnvelope(boxThrough(*this, TransformForward, scene->image), scene->reference.get()));
        });
    }
    HRESULT GetPlatformPoint(IPoint** point) override {
        if (!point) return E_POINTER;
        return guarded([&] {
            const auto scene = currentMoment();
            const Geodetic place = toGeodetic(scene->view.rays.position);
            if (!std::isfinite(place.height)) fail(E_FAIL, "It isn't known where the camera is.");
            Coord at{place.longitude, place.latitude};
            double height = place.height;
            scene->toMap.apply({&at, 1}, &height);
            return give(point, newPoint(at, height, scene->reference.get()));
        });
    }
    HRESULT GetCameraAttitude(double* angles) override {
        if (!angles) return E_POINTER;
        return guarded([&] {
            const Attitude attitude = attitudeOf(State(state).camera.attitude.value);
            angles[0] = attitude.roll;
            angles[1] = attitude.pitch;
            angles[2] = -attitude.yaw;
            return std::isnan(angles[0] + angles[1] + angles[2]) ? E_FAIL : S_OK;
        });
    }
    HRESULT GetNorthEastVectors(int32_t mode, float length, double* vectors) override {
        if (!vectors) return E_POINTER;
        return guarded([&] {
            const Rotation m = matrixOf(State(state).camera.attitude.value);  // the rows are north, east and down
            const Coord both[] = {mode ? Coord{m[0], m[1]} : Coord{m[4], m[5]},
                                  mode ? Coord{m[3], m[4]} : Coord{-m[1], -m[2]}};
            for (size_t i = 0; i < 2; ++i) {
                const double by = length / std::hypot(both[i].x, both[i].y);
                vectors[2 * i] = both[i].x * by;
                vectors[2 * i + 1] = both[i].y * by;
            }
        });
    }

    // ---- measuring in the image
    HRESULT MeasureHeight(WKSPoint* base, WKSPoint* top, double* height, double* halfPixelHeight) override {
        if (halfPixelHeight) *halfPixelHeight = NAN;
        if (!base || !top || !height) return E_POINTER;
        return guarded([&] {
            const auto scene = currentMoment();
            return measure(*scene, scene->groundAt({base->x, base->y}), *top, *height);
        });
    }
    HRESULT MeasureHeightFromGround(WKSPointZ* foot, WKSPoint* top, double* height) override {
        if (!foot || !top || !height) return E_POINTER;
        return guarded([&] {
            const auto scene = currentMoment();
            Coord place{foot->x, foot->y};
            double z = foot->z;
            scene->toMap.apply({&place, 1}, &z, TransformReverse);
            return measure(*scene, {place.x, place.y, z}, *top, *height);
        });
    }
    HRESULT FindHorizon(WKSPoint* a, WKSPoint* b) override {
        if (!a || !b) return E_POINTER;
        return guarded([&] {
            Coord one{a->x, a->y}, other{b->x, b->y};
            if (!currentMoment()->findHorizon(one, other)) fail(E_FAIL, "There is no horizon between the two points.");
            *a = {one.x, one.y};
            *b = {other.x, other.y};
        });
    }
    HRESULT ComputeRPC(double* record) override {
        if (!record) return E_POINTER;
        return guarded([&] { std::ranges::copy(rpcRecordOf(*currentMoment()), record); });
    }
    HRESULT UpdateSENSRB(BSTR text) override {
        if (!text) return E_FAIL;
        return guarded([&] {
            const VideoCamera camera = State(state).camera;
            const auto viewOf = [](double half) { return 2 * std::atan(half) / degree; };
            Quaternion inversePlatform = camera.platform;
            for (size_t i = 0; i < 3; ++i) inversePlatform[i] = -inversePlatform[i];
            const SensrbFacts facts{camera.image.height(),
                                    camera.image.width(),
                                    viewOf(camera.halfView.y),
                                    viewOf(camera.halfView.x),
                                    camera.position.value,
                                    attitudeOf(camera.platform),
                                    attitudeOf(turnedFurther(inversePlatform, camera.attitude.value))};
            return updateSensrb({text, SysStringLen(text)}, facts) ? S_OK : S_FALSE;
        });
    }

    // ---- setters for the platform's reports
    HRESULT SetImageSize(double columns, double rows) override {
        return SetCameraGeometry(columns, rows, columns / 2, -rows / 2);
    }
    HRESULT SetCameraGeometry(double columns, double rows, double principalX, double principalY) override {
        return set([&](VideoCamera& c) { return c.setImage({0, -rows, columns, 0}, {principalX, principalY}); });
    }
    HRESULT SetImageExtent(double xMin, double xMax, double yMin, double yMax) override {
        return set([&](VideoCamera& c) {
            return c.setImage({xMin, yMin, xMax, yMax}, {(xMin + xMax) / 2, (yMin + yMax) / 2});
        });
    }
    HRESULT SetFieldOfView(double horizontal, double vertical) override {
        return set([&](VideoCamera& c) { return c.setFieldOfView(horizontal, vertical); });
    }
    HRESULT SetCameraLook(double yaw, double pitch, double roll) override {
        return set([&](VideoCamera& c) { return c.setLook({roll, pitch, yaw}); });
    }
    HRESULT SetRelativeOrientation(double azimuth, double dip) override { return SetCameraLook(azimuth, dip, 0); }
    HRESULT SetPlatformAttitude(double roll, double pitch, double yaw) override {
        return set([&](VideoCamera& c) { return c.setPlatform({roll, pitch, yaw}); });
    }
    HRESULT SetPlatformPosition(double longitude, double latitude, double height) override {
        const Geodetic place{longitude, latitude, height};
        if (!isPlace(place)) return E_OUT_OF_RANGE;
        return guarded(
            [&] { state.change([&](State& s) { s.camera.position.measure(inSpace(place, s.correctGeoid)); }); });
    }
    // Sets the position exactly. With a terrain attached, the position is a new measurement for the filter instead.
    HRESULT SetPlatformPositionEcef(double x, double y, double z) override {
        return guarded([&] {
            state.change([&](State& s) {
                s.terrain ? s.camera.position.measure({x, y, z}) : s.camera.placeAt({x, y, z});
            });
        });
    }
    HRESULT UpdateCameraState(const double* position, const double* platform, const double* look,
                              const double* fieldsOfView, VARIANT_BOOL correctGeoid, const float* time) override {
        if (!position || !platform || !look || !fieldsOfView) return E_POINTER;
        return guarded([&] {
            const Geodetic place{position[0], position[1], position[2]};
            const double step = time && std::isnormal(*time) ? *time : 1;
            const bool geoid = correctGeoid != VARIANT_FALSE;
            VideoCamera newCamera;
            const auto isPitch = [](double angle) { return angle >= -90 && angle <= 180; };
            if (!isPlace(place) || !isPitch(platform[1]) || !isPitch(look[1]) ||
                !newCamera.setPlatform({platform[0], platform[1], platform[2]}) ||
                !newCamera.setLook({look[0], look[1], look[2]}) ||
                !newCamera.setFieldOfView(fieldsOfView[0], fieldsOfView[1]) ||
                !(fieldsOfView[0] > 0 && fieldsOfView[1] > 0))
                return E_INVALIDARG;
            const Geocentric platformPlace = inSpace(place, geoid);
            state.change([&](State& s) {
                s.correctGeoid = geoid;
                s.camera.platform = newCamera.platform;
                s.camera.look = newCamera.look;
                s.camera.halfView = newCamera.halfView;
                s.camera.position.measure(platformPlace, step);
                s.camera.measureAttitude(step);
            });
            return S_OK;
        });
    }
    HRESULT SetMaxRayDistance(float metres) override {
        return guarded(
            [&] { state.change([&](State& s) { s.maxDistance = metres > 0 ? metres : State().maxDistance; }); });
    }
    HRESULT Reset() override {
        return set([](VideoCamera& c) { return c.forgetTrack(), true; });
    }

    // ---- stored forms and copies
    HRESULT IsDirty() override { return S_FALSE; }
    HRESULT IsSupportedAtVersion(vexaQuorinVersion version, VARIANT_BOOL* supported) override {
        return vexa::tell(supported, version >= firstDocument);
    }
    HRESULT Assign(IClone* source) override {
        if (!source) return E_POINTER;
        const Ref<CameraXform2> other = implementation<CameraXform2>(source);
        if (!other) return E_OUT_OF_RANGE;
        return other.get() == this ? S_FALSE : Persisted::CloneForm::Assign(source);
    }
    // Two cameras are equal when they stand within a metre of each other and have the same view.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        if (!equal || !other) return E_POINTER;
        *equal = VARIANT_FALSE;
        const Ref<CameraXform2> camera = implementation<CameraXform2>(other);
        if (!camera) return E_OUT_OF_RANGE;
        return guarded([&] {
            const VideoView mine = currentMoment()->view, otherView = camera->currentMoment()->view;
            const ViewMatrices out = matricesOf(mine), back = matricesOf(otherView);
            double squaredDifference = 0;
            for (size_t row = 0; row < 3; ++row)
                for (size_t column = 0; column < 3; ++column) {
                    double sum = row == column ? -1 : 0;
                    for (size_t i = 0; i < 3; ++i) sum += back.toImage[3 * column + i] * out.toSpace[3 * i + row];
                    squaredDifference += sum * sum;
                }
            const bool same =
                camera.get() == this ||
                (squaredDifference <= 0.01 && lengthOf(minus(mine.rays.position, otherView.rays.position)) < 1);
            return vexa::tell(equal, same);
        });
    }
    // After loading, reads the terrain again that was stored with the camera. If that fails, rays end at the constant
    // height.
    void afterStateChange() {
        const State loaded = state;
        if (loaded.terrain || !loaded.dem) return;
        if (!referenceOfDem(loaded.dem.get())) state.change([](State& s) { s.dem = nullptr; });
        else if (!boxOf(loaded.terrainArea.get()).isEmpty()) readTerrain(loaded.terrainArea.get(), 0);
    }

    // ---- operations that only CameraXform supports
    HRESULT get_PlatformHeading(double*) override { return E_NOTIMPL; }
    HRESULT get_PlatformRoll(double*) override { return E_NOTIMPL; }
    HRESULT get_PlatformPitch(double*) override { return E_NOTIMPL; }
    HRESULT get_HorizontalFOV(double*) override { return E_NOTIMPL; }
    HRESULT get_VerticalFOV(double*) override { return E_NOTIMPL; }
    HRESULT get_RelativeAzimuth(double*) override { return E_NOTIMPL; }
    HRESULT get_RelativeDip(double*) override { return E_NOTIMPL; }
    HRESULT get_RadialDistortionsIn(IDoubleArray**) override { return E_NOTIMPL; }
    HRESULT get_RadialDistortionsOut(IDoubleArray**) override { return E_NOTIMPL; }
    HRESULT get_DEMHorizonDip(IDoubleArray**) override { return E_NOTIMPL; }
    HRESULT get_MaskTopRow(IDoubleArray**) override { return E_NOTIMPL; }
    HRESULT get_DEMDip(IDoubleArray**) override { return E_NOTIMPL; }
    HRESULT get_DEMRange(IDoubleArray**) override { return E_NOTIMPL; }
    HRESULT GetDerivedParameters(IVariantArray**) override { return E_NOTIMPL; }
    HRESULT SetRadialDistortions(const double*, const double*, int32_t) override { return E_NOTIMPL; }
    HRESULT ClearRadialDistortions() override { return E_NOTIMPL; }

private:
    std::shared_ptr<const VideoMoment> currentMoment() const { return state.currentMoment(); }

    // Reads the terrain of an area, or of what the image shows if that is empty.
    HRESULT readTerrain(IEnvelope* extent, double margin = 0.5) {
        return guarded([&] {
            const State oldState = state;
            if (!oldState.dem) return S_FALSE;
            const Ref<ISpatialReference> reference = referenceOfDem(oldState.dem.get());
            const Ref<ISpatialReference> degrees = newReference(VideoState::ellipsoidal());
            const Box2 area = boxOf(extent).isEmpty()
                                  ? boxIn(newEnvelope(oldState.scene().reach(), degrees.get()).get(), reference.get())
                                  : boxIn(extent, reference.get());
            if (oldState.terrain && Matches(*oldState.terrain, oldState.dem.get(), area)) return S_OK;
            const std::shared_ptr<const TerrainHelper> terrain = GetTerrainHelper(oldState.dem.get(), area, margin);
            state.change([&](State& s) {
                // Keeps the new terrain only if no other DEM was set while it was read.
                if (s.dem.get() == oldState.dem.get()) s.terrain = terrain;
            });
            return S_OK;
        });
    }

    HRESULT tell(double* value, const auto& of) {
        if (!value) return E_POINTER;
        return guarded([&] { *value = of(*currentMoment()); });
    }
    HRESULT givePlace(double* value, double Geodetic::*part) {
        return tell(value, [&](const VideoMoment& m) { return toGeodetic(m.view.rays.position).*part; });
    }
    HRESULT giveRange(double* z, double side) {
        return tell(z, [&](const VideoMoment& m) -> double {
            if (!m.terrain) return side * INFINITY;
            const auto [lowest, highest] = m.terrain->GetElevationRange();
            return side < 0 ? lowest : highest;
        });
    }
    HRESULT set(const auto& change) {
        return guarded([&] {
            bool possible = false;
            state.change([&](State& s) { possible = change(s.camera); });
            return possible ? S_OK : E_OUT_OF_RANGE;
        });
    }
    static HRESULT measure(const VideoScene& scene, const Geodetic& foot, WKSPoint& top, double& height) {
        Coord image{top.x, top.y};
        height = scene.heightAbove(foot, image);
        top = {image.x, image.y};
        return std::isnormal(height) ? S_OK : S_FALSE;
    }

    static bool isPlace(const Geodetic& place) {
        return std::fabs(place.longitude) <= 180 && std::fabs(place.latitude) <= 90 && place.height >= -11000 &&
               place.height <= 1000000;
    }
    static Geocentric inSpace(Geodetic place, bool aboveSea) {
        if (aboveSea) place.height = convertHeight({place.longitude, place.latitude}, place.height, TransformReverse);
        return toGeocentric(place);
    }
    // Converts heights above the ellipsoid to heights above the sea, or back.
    static double convertHeight(Coord place, double height, vexaTransformDirection direction) {
        const SpatialReference earth = VideoState::ellipsoidal();
        Projection(earth, earth.withVertical(DefaultVerticalCoordinateSystemCode()))
            .apply({&place, 1}, &height, direction);
        if (!std::isfinite(place.x)) fail(E_FAIL, "The level of the sea isn't known there.");
        return height;
    }
    // The place on the ground in the middle of the image, or below the camera if the image shows no ground there.
    static Coord groundInMiddle(const State& state) {
        const VideoScene scene(state.camera, nullptr, state.constantZ, state.maxDistance);
        const Geodetic seen = scene.groundAt(scene.image.centre()), camera = toGeodetic(state.camera.position.value);
        return std::isfinite(seen.longitude) ? Coord{seen.longitude, seen.latitude}
                                             : Coord{camera.longitude, camera.latitude};
    }
    // The reference of a DEM; null when the raster can't serve as terrain.
    static Ref<ISpatialReference> referenceOfDem(IRaster* dem) {
        Ref<ISpatialReference> reference;
        if (const auto properties = queryAs<IRasterProps>(dem))
            check(properties->get_SpatialReference(reference.out()));
        const int code = systemOf(reference.get()).code();
        return code == 4326 || code == 3857 ? reference : nullptr;
    }

    HRESULT intoImage(IPointCollection& points, const SpatialReference& reference) {
        const auto scene = currentMoment();
        const auto geometry = queryAs<IGeometry>(&points);
        Shape shape = shapeOf(geometry.get());
        std::vector<double> heights = shape.hasZ() ? shape.z : std::vector(shape.points.size(), noHeight);
        for (double& height : heights)
            if (!isHeight(height)) height = NAN;
        Projection(VideoState::ellipsoidal(), withHeights(reference))
            .apply(shape.points, heights.data(), TransformReverse);

        HRESULT reasons = S_OK;
        std::vector<std::vector<Coord>> parts;
        if (queryAs<IPolycurve>(&points)) {
            std::vector<Geodetic> line;
            for (size_t i = 0; i < shape.points.size(); ++i) {
                const Coord place = shape.points[i];
                line.push_back({place.x, place.y, std::isnan(heights[i]) ? scene->heightAt(place) : heights[i]});
                if (std::isnan(line.back().height)) line.back().height = scene->height;
                if (!isHeight(line.back().height)) return E_NO_GROUND_HEIGHT;
            }
            for (size_t i = 0; i < shape.partCount(); ++i) {
                const std::span<const Coord> part = shape.part(i);
                const auto first = static_cast<size_t>(part.data() - shape.points.data());
                parts.push_back(scene->projectLine(std::span(line).subspan(first, part.size())));
            }
            std::erase_if(parts, [](const auto& part) { return part.empty(); });
            if (parts.empty()) return E_NOTHING_IN_FRONT;
        } else {
            parts.emplace_back(shape.points.size());
            for (size_t i = 0; i < shape.points.size(); ++i)
                reasons |= scene->project({shape.points[i].x, shape.points[i].y, heights[i]}, parts[0][i]);
        }
        const auto flat = [](const std::vector<Coord>& part) { return reinterpret_cast<const WKSPoint*>(part.data()); };
        check(points.SetPoints(static_cast<int32_t>(parts[0].size()), flat(parts[0])));
        for (size_t i = 1; i < parts.size(); ++i)
            check(queryAs<ISegmentCollection>(&points)->AddPart(static_cast<int32_t>(parts[i].size()), flat(parts[i])));
        setReference(&points, nullptr);
        return reasons;
    }
};
REGISTER_CLASS(CameraXform2);

}  // namespace
}  // namespace vexa
