// CameraXform: the camera on a platform (PlatformCamera) as a transform for hosts.
#include <vexa/camera.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/camera/platform_camera.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// What a camera transform stores: the camera, the ground extent of its image, distortion tables
// and tables about the visible ground. fields describes them to whatever reads or writes the
// state.
struct CameraState : SensorState {
    PlatformCamera camera;
    // Empty until the camera is complete and updateExtent can compute it.
    Ref<IEnvelope> extent = newEnvelope({});
    Ref<IDoubleArray> distortionsIn = newDoubleArray(), distortionsOut = newDoubleArray();
    // Saved along with the camera, so that a stored transform can still hand out its tables when
    // no ground has been prepared.
    Ref<IDoubleArray> horizon = newDoubleArray(), topRows = newDoubleArray(), dips = newDoubleArray(),
                      ranges = newDoubleArray();
    bool distorts = false;
    // Nothing here computes with these two. fields passes them on in streams, where they have no
    // name and hold their place between the neighbouring values.
    double reservedA = 50, reservedB = 0;

    // Lists the stored values for both reading and writing. Entries marked inStream have no name
    // and are known by their place alone, so the order of the calls is part of the format. An
    // entry with a `since` belongs to that version and later ones, and new entries must be marked
    // likewise to keep older data readable.
    void fields(auto& a) {
        PlatformCamera& c = camera;
        const auto flag = [&](const char* name, bool& value, int since = 1) {
            a(name, as<int16_t>(value), {.since = since});
        };
        // Sines and cosines are stored beside the angles they come from. Both must be kept in
        // step, which is why changes go through the camera's own setters.
        const auto turn = [&](const char* cosine, const char* sine, PlatformCamera::Turn& value) {
            a(cosine, value.cosine);
            a(sine, value.sine);
        };
        const auto numbers = [&](const char* name, Ref<IDoubleArray>& value, int since = 1) {
            a(name, value, {.since = since, .shared = true, .type = "ArrayOfDouble"});
        };
        a("SpatialReference", reference, {.shared = true, .type = "SpatialReference"});
        a("ConstantZ", constantZ);
        a("ZFactor", zFactor);
        a("ZOffset", zOffset);
        flag("CorrectGeoid", correctGeoid);
        flag("RequireDEM", requireDem);
        // The elevation raster has its place here in streams, but at the very end of the text
        // form, where it is tied to version 2.
        if (a.stream) groundField(a, dem);
        a("CXFcolumns", c.columns);
        a("CXFrows", c.rows);
        a("CXFppx", c.principalX);
        a("CXFppy", c.principalY);
        a("CXFhorizontalFOV", c.horizontalFov);
        a("CXFverticalFOV", c.verticalFov);
        a("CXFrelativeAzimuth", c.relativeAzimuth);
        a("CXFrelativeDip", c.relativeDip);
        a("CXFplatformLongitude", c.longitude);
        a("CXFplatformLatitude", c.latitude);
        a("CXFplatformAltitude", c.altitude);
        a("CXFplatformHeading", c.heading);
        a("CXFplatformRoll", c.roll);
        a("CXFplatformPitch", c.pitch);
        a("", reservedA, {.forms = inStream});
        flag("CXFcameraSet", c.cameraSet);
        flag("CXFframeSet", c.frameSet);
        flag("CXFplatformSet", c.platformSet);
        flag("CXFusingRadialDistortion", distorts);
        a("CXFdegToRad", c.toRadians);
        a("CXFradToDeg", c.toDegrees);
        a("CXFcolOrigin", c.axis.x);
        a("CXFrowOrigin", c.axis.y);
        a("CXFhorizontalFocalLength", c.horizontalFocalLength);
        a("CXFverticalFocalLength", c.verticalFocalLength);
        a("", reservedB, {.forms = inStream});
        turn("CXFcosHeading", "CXFsinHeading", c.headingTurn);
        turn("CXFcosRoll", "CXFsinRoll", c.rollTurn);
        turn("CXFcosPitch", "CXFsinPitch", c.pitchTurn);
        turn("CXFcosRelAzim", "CXFsinRelAzim", c.azimuthTurn);
        turn("CXFcosRelDip", "CXFsinRelDip", c.dipTurn);
        turn("CXFcosLonRotation", "CXFsinLonRotation", c.longitudeTurn);
        turn("CXFcosLatRotation", "CXFsinLatRotation", c.latitudeTurn);
        turn("CXFcosDeflectionRotation", "CXFsinDeflectionRotation", c.deflectionTurn);
        // Text has these two values before the extent, streams have them after the name. Moving
        // either call would change the layout of one form.
        if (a.text) localFrame(a);
        a("CXFimageExtent", extent, {.shared = true, .type = "Envelope"});
        numbers("CXFradialDistortionsIn", distortionsIn);
        numbers("CXFradialDistortionsOut", distortionsOut);
        // Streams of both versions hold the name at this place without a label. XML has it under
        // "Name" further down, from version 2 on.
        a("", name, {.forms = inStream});
        if (!a.text) localFrame(a);
        a("CXFacEcefX", c.position[0], {.since = 2});
        a("CXFacEcefY", c.position[1], {.since = 2});
        a("CXFacEcefZ", c.position[2], {.since = 2});
        numbers("CXFdemHorizonDip", horizon, 2);
        numbers("CXFmaskTopRow", topRows, 2);
        numbers("CXFdemDip", dips, 2);
        numbers("CXFdemRange", ranges, 2);
        a("Name", name, {.since = 2, .forms = inXml});
        if (a.text) groundField(a, dem, 2);
    }

private:
    void localFrame(auto& a) {
        a("CXFENUzOffset", camera.centreDistance, {.since = 2});
        a("CXFENUvalid", as<int16_t>(camera.localFrameSet), {.since = 2});
    }
};

// Maps between image pixels and ground points for one PlatformCamera. Setters go through changed,
// which recomputes the extent and marks the ground tables as outdated. Prepare notes the area of
// ground to work with and picks a mean height. The tables are filled when a host first asks for
// one. Points themselves are moved with a view built from the camera at the time of the call.
class CameraXform final : public SensorXformClass<CameraXform, ICameraXform, NamedXform<CameraXform>> {
public:
    static constexpr Guid clsid = classes::CameraXform;
    static constexpr auto className = "CameraXform";
    static constexpr Versions versions{-1, -1, -1, -1, -1, -1, -1, 1, 2};
    using State = CameraState;
    State state;

    // Code 4326 is WGS 84 in degrees of longitude and latitude. Hosts can't replace it, since
    // putref_SpatialReference refuses.
    CameraXform() { state.reference = newReference(SpatialReference::fromCode(4326)); }

    // The ground counts as sloping only if an elevation raster is attached and also switched on.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        move(direction, points, state.dem && state.applyDem);
    }
    // Slopes can be higher than the platform. Level ground that is said to be higher isn't seen from below.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points, bool hasSlopes) const {
        if (!camera().isComplete()) fail(E_FAIL, "The camera, its mounting or its platform isn't described yet.");
        // Built once per call and used for the whole span, so moving many points together costs
        // less than moving them one by one.
        const PlatformView view = camera().view();
        for (WKSPointZ& p : points) {
            // Forward takes a pixel and the height of the ground there, backward takes a ground
            // point with its height. The height itself passes through unchanged in both
            // directions.
            const auto moved = direction == TransformForward ? view.groundAt({p.x, p.y}, p.z, hasSlopes)
                                                             : view.pixelOf({p.x, p.y, p.z});
            // A point without a counterpart becomes NaN and the others go on. Callers have to test
            // for it, as MeasureHeight does.
            p = moved ? WKSPointZ{moved->x, moved->y, p.z} : WKSPointZ{NAN, NAN, p.z};
        }
    }

    double sensorHeight() const { return camera().altitude; }

    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_NOTIMPL; }
    HRESULT get_FullExtent(IEnvelope** extent) override { return give(extent, state.extent); }
    HRESULT put_FullExtent(IEnvelope*) override { return E_NOTIMPL; }
    HRESULT putref_DEM(IRaster* dem) override {
        // Another raster means other ground, so the next Prepare has to start afresh instead of
        // returning early.
        preparedArea_ = {};
        return SensorXform::putref_DEM(dem);
    }
    // The horizon and ground tables belong to the first ground that the transform is prepared for.
    HRESULT Prepare(int32_t domain, double cellWidth, double cellHeight, IEnvelope* extent) override {
        const HRESULT result = SensorXform::Prepare(domain, cellWidth, cellHeight, extent);
        // Leaves early if the base class didn't return S_OK, if ground is already prepared, if no
        // elevation raster is in use or if the extent is empty. Later calls thus don't shift the
        // constant height under results already handed out.
        if (result != S_OK || !preparedArea_.isEmpty() || !usesDem() || boxOf(extent).isEmpty()) return result;
        return guarded([&] {
            const auto ground = groundOf(boxOf(extent), {cellWidth, cellHeight});
            // Ground without a single valid height isn't recorded as prepared, so a later call
            // with another extent can still succeed.
            if (!isHeight(ground->minHeight())) return;
            preparedArea_ = boxOf(extent);
            seenFrom_ = false;
            // The middle of the range: ground between 100 and 300 gives 200. The extent depends on
            // this height and must be computed after it.
            state.constantZ = (ground->minHeight() + ground->maxHeight()) / 2;
            updateExtent();
        });
    }
    HRESULT put_ConstantZ(double z) override {
        SensorXform::put_ConstantZ(z);
        // The extent is computed at the constant height and would be out of date otherwise.
        return guarded([&] { updateExtent(); });
    }
    // The footprint is always that of the whole image, whatever `area` is.
    HRESULT ComputeFootprint(vexaTransformDirection direction, IGeometry* area, int32_t density,
                             IGeometry** footprint) override {
        // Only the way from image to ground needs the camera's outline; the base class does the
        // other.
        if (direction != TransformForward) return SensorXform::ComputeFootprint(direction, area, density, footprint);
        if (!footprint) return E_POINTER;
        if (!area) return E_INVALIDARG;
        return guarded([&] {
            // The density is quartered: 40 gives 10, and anything under 8 gives 1. The heights
            // come from moveWithHeights, so this outline follows the terrain, unlike the extent.
            const auto outline =
                groundAround(camera(), density >= 8 ? density / 4 : 1,
                             [&](std::span<WKSPointZ> points) { moveWithHeights(TransformForward, points); });
            Shape shape{.kind = ShapeKind::polygon};
            std::vector<Coord> ring;
            // Positions and heights are gathered in step, since the shape keeps them in separate
            // lists that must match by index.
            for (const WKSPointZ& p : outline) {
                ring.push_back({p.x, p.y});
                shape.z.push_back(p.z);
            }
            // Fewer than three points enclose no area, as when the camera looks above the horizon.
            if (ring.size() < 3) fail(E_FAIL, "The image shows no ground.");
            shape.addPart(ring);
            // If addPart has closed the ring with one more point, the heights need one more as
            // well. It is the first one again, because the ring ends where it began.
            if (shape.z.size() < shape.points.size()) shape.z.push_back(shape.z.front());
            return give(footprint, newGeometry(shape, state.reference.get()));
        });
    }

    // Whatever was prepared belongs to the former state. With the area empty, giveGroundTable
    // returns the tables that came with the new state.
    void afterStateChange() { preparedArea_ = {}, forgetGround(); }

    // Older documents can hold the camera, but not the platform's position in space. Hosts are told so.
    static constexpr vexaQuorinVersion firstWhole = 8;
    HRESULT IsSupportedAtVersion(vexaQuorinVersion version, VARIANT_BOOL* supported) override {
        return give(supported, version >= firstWhole);
    }
    HRESULT get_MinNamespaceSupported(BSTR* name) override { return give(name, namespaceOf(firstWhole)); }

    // ---- the platform and its camera
    HRESULT get_PlatformLongitude(double* degrees) override { return give(degrees, camera().longitude); }
    HRESULT get_PlatformLatitude(double* degrees) override { return give(degrees, camera().latitude); }
    HRESULT get_PlatformAltitude(double* height) override { return give(height, camera().altitude); }
    HRESULT get_PlatformHeading(double* degrees) override { return give(degrees, camera().heading); }
    HRESULT get_PlatformRoll(double* degrees) override { return give(degrees, camera().roll); }
    HRESULT get_PlatformPitch(double* degrees) override { return give(degrees, camera().pitch); }
    HRESULT get_Columns(double* columns) override { return give(columns, camera().columns); }
    HRESULT get_Rows(double* rows) override { return give(rows, camera().rows); }
    HRESULT get_PrincipalPointX(double* x) override { return give(x, camera().principalX); }
    HRESULT get_PrincipalPointY(double* y) override { return give(y, camera().principalY); }
    HRESULT get_HorizontalFOV(double* degrees) override { return give(degrees, camera().horizontalFov); }
    HRESULT get_VerticalFOV(double* degrees) override { return give(degrees, camera().verticalFov); }
    HRESULT get_RelativeAzimuth(double* degrees) override { return give(degrees, camera().relativeAzimuth); }
    HRESULT get_RelativeDip(double* degrees) override { return give(degrees, camera().relativeDip); }
    HRESULT get_ImageExtent(IEnvelope** ground) override { return give(ground, state.extent); }
    HRESULT get_RadialDistortionsIn(IDoubleArray** radii) override { return give(radii, state.distortionsIn); }
    HRESULT get_RadialDistortionsOut(IDoubleArray** radii) override { return give(radii, state.distortionsOut); }
    HRESULT get_PlatformEcefX(double* x) override { return give(x, camera().position[0]); }
    HRESULT get_PlatformEcefY(double* y) override { return give(y, camera().position[1]); }
    HRESULT get_PlatformEcefZ(double* z) override { return give(z, camera().position[2]); }
    // Whichever of the four tables is asked for first causes all four to be filled.
    HRESULT get_DEMHorizonDip(IDoubleArray** degrees) override { return giveGroundTable(degrees, state.horizon); }
    HRESULT get_MaskTopRow(IDoubleArray** rows) override { return giveGroundTable(rows, state.topRows); }
    HRESULT get_DEMDip(IDoubleArray** degrees) override { return giveGroundTable(degrees, state.dips); }
    HRESULT get_DEMRange(IDoubleArray** distances) override { return giveGroundTable(distances, state.ranges); }
    // Hands out 28 values without names, so hosts know them by position. The flags of camera,
    // frame and platform come first, `distorts` is at index 19 after five pairs of cosine and
    // sine, and localFrameSet is the last. Insertions would shift what follows.
    HRESULT GetDerivedParameters(IVariantArray** values) override {
        if (!values) return E_POINTER;
        return guarded([&] {
            const PlatformCamera& c = camera();
            const auto list = create<IVariantArray>(classes::VariantArray);
            // -1 is how COM writes true in a 16-bit integer.
            const auto flag = [&](bool value) { check(list->Add(Variant(int16_t(value ? -1 : 0)).get())); };
            const auto numbers = [&](std::initializer_list<double> all) {
                for (const double value : all) check(list->Add(Variant(value).get()));
            };
            const auto turn = [&](const PlatformCamera::Turn& value) { numbers({value.cosine, value.sine}); };
            flag(c.cameraSet);
            flag(c.frameSet);
            flag(c.platformSet);
            numbers({c.toRadians, c.toDegrees, c.axis.x, c.axis.y, c.horizontalFocalLength, c.verticalFocalLength});
            turn(c.headingTurn);
            turn(c.rollTurn);
            turn(c.pitchTurn);
            turn(c.azimuthTurn);
            turn(c.dipTurn);
            flag(state.distorts);
            turn(c.longitudeTurn);
            turn(c.latitudeTurn);
            turn(c.deflectionTurn);
            numbers({c.centreDistance});
            flag(c.localFrameSet);
            return give(values, list);
        });
    }
    // This and the next four setters pass their values to the camera, which tells whether it
    // accepts them. `changed` turns that into a result and updates what depends on the camera.
    HRESULT SetPlatformPosition(double longitude, double latitude, double altitude) override {
        return changed(state.camera.setPosition(longitude, latitude, altitude));
    }
    HRESULT SetPlatformAttitude(double roll, double pitch, double heading) override {
        return changed(state.camera.setAttitude(roll, pitch, heading));
    }
    HRESULT SetCameraGeometry(double columns, double rows, double principalX, double principalY) override {
        return changed(state.camera.setImage(columns, rows, principalX, principalY));
    }
    HRESULT SetFieldOfView(double horizontal, double vertical) override {
        return changed(state.camera.setFieldOfView(horizontal, vertical));
    }
    HRESULT SetRelativeOrientation(double azimuth, double dip) override {
        return changed(state.camera.setMounting(azimuth, dip));
    }
    HRESULT Reset() override { return state.camera.reset(), state.distorts = false, S_OK; }
    HRESULT SetRadialDistortions(const double* in, const double* out, int32_t count) override {
        if (lacksArray(count, in, out)) return E_POINTER;
        return guarded([&] {
            // A negative count is treated as 0 and gives empty arrays.
            const auto length = static_cast<size_t>(std::max(0, count));
            // Both arrays are made before the state is touched. If the second can't be made, the
            // former pair stays together.
            const auto from = newDoubleArray({in, length}), to = newDoubleArray({out, length});
            state.distortionsIn = from;
            state.distortionsOut = to;
            state.distorts = true;
        });
    }
    HRESULT ClearRadialDistortions() override {
        return guarded([&] {
            state.distortionsIn = newDoubleArray();
            state.distortionsOut = newDoubleArray();
            state.distorts = false;
        });
    }
    // Measures an upright object from the pixels of its base and top. The base gives a point on
    // the ground and its distance; the top is taken to be at the same distance, so the difference
    // of the two slopes gives the height.
    HRESULT MeasureHeight(WKSPoint* base, WKSPoint* top, double* height, double* halfPixelHeight) override {
        if (!base || !top || !height || !halfPixelHeight) return E_POINTER;
        // Rows count downward from 0 as negative y: an image of 4000 by 6000 allows x from -0.5 to
        // 4000 and y from -6000 to 0.5. The negated test also refuses coordinates that aren't
        // numbers.
        for (const WKSPoint* p : {base, top})
            if (!(p->x >= -0.5 && p->x <= camera().columns && p->y >= -camera().rows && p->y <= 0.5))
                return E_INVALIDARG;
        return guarded([&] {
            // Starts without a height, which moveWithHeights has to find. Both the position and
            // the height are tested afterwards, since either can be missing.
            WKSPointZ foot{base->x, base->y, noHeight};
            moveWithHeights(TransformForward, {&foot, 1});
            if (std::isnan(foot.x) || !isHeight(foot.z)) fail(E_FAIL, "There is no ground at the foot.");
            const PlatformView view = camera().view();
            // With slopes of -0.10 at the base and -0.05 at the top, a distance of 100 gives a
            // height of 5. The second result is half of what one row further up would add, a
            // measure of how finely the image can be read there.
            const double away = view.distanceTo({foot.x, foot.y, foot.z}), slope = view.slopeOf({top->x, top->y});
            *height = (slope - view.slopeOf({base->x, base->y})) * away;
            *halfPixelHeight = (view.slopeOf({top->x, top->y + 1}) - slope) * away / 2;
        });
    }

private:
    const PlatformCamera& camera() const { return state.camera; }
    // Fills the tables on first request, since only hosts read them. Without prepared ground the tables of the stored
    // document are returned.
    HRESULT giveGroundTable(IDoubleArray** values, const Ref<IDoubleArray>& keptTable) {
        if (!values) return E_POINTER;
        return guarded([&] {
            // Filling needs prepared ground, an elevation raster in use and a complete camera. It
            // is skipped when the tables are already up to date.
            if (!preparedArea_.isEmpty() && usesDem() && !seenFrom_ && camera().isComplete()) {
                const SeenGround seen = groundSeenFrom(camera(), *groundOf(preparedArea_));
                state.horizon = newDoubleArray(seen.horizon);
                state.dips = newDoubleArray(seen.dips);
                state.ranges = newDoubleArray(seen.distances);
                state.topRows = newDoubleArray(topRowsWithGround(
                    camera(), [&](std::span<WKSPointZ> points) { moveWithHeights(TransformForward, points); }));
                // Set last, so that a failure on the way makes the next request try again.
                seenFrom_ = true;
            }
            return give(values, keptTable);
        });
    }
    // Common end of the setters. Refused values return before anything is marked. Otherwise the
    // tables are outdated and are filled again on the next request, while the extent is computed
    // right away.
    HRESULT changed(bool possible) {
        if (!possible) return E_FAIL;
        seenFrom_ = false;
        return guarded([&] { updateExtent(); });
    }
    // The extent is computed at the constant height, because elevation rasters may be attached and removed at any time.
    void updateExtent() {
        // A host describes the camera in several calls, in any order. Until the last of them the
        // extent keeps its former value and the setters still succeed.
        if (!camera().isComplete()) return;
        Box2 box;
        for (const WKSPointZ& p : groundAround(camera(), 8, [&](std::span<WKSPointZ> points) {
                 // Each point gets the constant height, and `false` tells `move` that this ground
                 // is level even if an elevation raster is attached.
                 for (WKSPointZ& point : points) point.z = state.constantZ;
                 move(TransformForward, points, false);
             }))
            box.add(Coord{p.x, p.y});
        state.extent = newEnvelope(box, state.reference.get());
    }
    // Empty as long as no ground is prepared. Prepare and giveGroundTable both go by this.
    Box2 preparedArea_;
    bool seenFrom_ = false;  // whether the tables belong to the current ground and position
};
REGISTER_CLASS(CameraXform);

}  // namespace
}  // namespace vexa
