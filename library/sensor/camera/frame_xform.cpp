// FrameXform: a frame camera as a transform for hosts, with its properties, its stored forms and the depths of
// terrestrial images. PreparedCamera moves the points.
#include <vexa/camera.h>
#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/least_squares.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/stored_raster.h"
#include "platform/raster_store/raster_input.h"
#include "sensor/camera/photo_camera.h"
#include "sensor/camera/prepared_camera.h"
#include "xform/control_points.h"
#include "xform/xform_class.h"

#include <numbers>

namespace vexa {
namespace {

// Moves points between a frame image and the map and keeps all that describes the camera.
// FrameState holds the values and their stored form, and FrameXform sets them, builds a
// PreparedCamera from them when points have to move, and keeps it for the next call. Setters drop
// that camera through afterStateChange; freshen drops it when a shared point or transform was
// changed from outside, so it has to run before prepared. Where the image has depths, Depths gives
// each point a distance along its ray in place of a height. Parts of an image near or above the
// horizon are cut off before extents and footprints are computed.
constexpr double degree = std::numbers::pi / 180;

// The least angle below the horizon at which a ray still counts as showing ground.
constexpr double leastFall = 6 * degree;

// Accuracies expected beforehand. The ones found afterwards are kept in FrameState as
// foundPosition and foundAngles and start at 0 instead.
struct Accuracies {  // -1: not known
    double x = -1, y = -1, z = -1, xy = -1, xyz = -1, omega = -1, phi = -1, omegaPhi = -1, kappa = -1;
};

// Everything that a camera stores. A not-a-number topAngle means that no angle was set, and
// get_ImageTopAngle then derives one.
struct FrameState : SensorState {
    // These are shared with callers, who can change them without a setter of this class. The same
    // holds for the two points below; freshen compares them for this reason.
    Ref<IGeodataXform> interior, frame, correction;
    bool konrady = false, curvature = false, clockwise = true, rolling = false, zIsDepth = false;
    // The first four terms are the radial ones, which get_DistortionResiduals and fitTable use.
    // The rates belong to the rolling shutter.
    std::array<double, 6> terms{}, rates{};
    int32_t konradyType = KonradyEven, polarity = -1, distortionDirection = 0, width = 1, height = 1;
    Ref<IPoint> principalPoint, position;
    double earthRadius = 6378137, focalLength = 0, topAngle = NAN;
    Rotation rotation{};
    std::array<double, 3> foundPosition{}, foundAngles{};
    Accuracies expectedAccuracies;
    // Radii and distortions belong together by index and count as a table only when both are
    // there.
    Ref<IDoubleArray> radii, distortions;
    std::string cameraId;
    Ref<IPropertySet> custom;
    // A number for the whole image, a raster object, or empty when there are no depths.
    Variant depth;
    double depthOffset = 0, depthScale = 1, gpsTime = 0, imuTime = 0;

    // One description serves streams, XML and JSON, for reading and for writing. Streams hold no
    // names, so the order of the calls is the format: a new field goes to the end with its own
    // version, and none may be moved. Some properties appear twice because streams and texts keep
    // them at different places.
    void fields(auto& a) {
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("ConstantZ", constantZ);
        a("ZFactor", zFactor);
        a("ZOffset", zOffset);
        a("CorrectGeoid", as<int16_t>(correctGeoid));
        a("RequireDEM", as<int16_t>(requireDem));
        // Streams have the ground here, texts further down after the heights.
        if (a.stream) groundField(a, dem);
        if (a.stream || a.reading || interior) a("InteriorOrientation", interior, {.type = "GeodataXform"});
        a("Konrady", as<int16_t>(konrady));
        // The terms go through a vector because their number varies. It starts with the present
        // values, so a stored lens of five terms leaves the sixth as it was.
        std::vector<double> six(terms.begin(), terms.end());
        if (a.stream && a.version < 10) six.resize(5);  // documents before version 10 have no P2
        a("KonradyParameters", counted(six, static_cast<int64_t>(six.size())));
        if (a.reading) {
            // The count comes from the document and is checked before the copy, which would
            // otherwise write past the end of terms.
            if (six.size() < 5 || six.size() > 6)
                fail(E_FAIL, "The stored lens has neither five nor six distortion parameters.");
            std::ranges::copy(six, terms.begin());
        }
        // Texts spell out the lens type and direction as words, while streams hold them as numbers
        // further down.
        if (a.text) kind(a);
        a("PrincipalPoint", principalPoint, {.forms = inStream});
        a("SensorPosition", position, {.forms = inStream});
        a("CurvatureAndRefraction", as<int16_t>(curvature));
        a("EarthRadius", earthRadius);
        a("Clockwise", as<int16_t>(clockwise));
        // Texts leave out a point that isn't set. Streams always have a place for it, above, since
        // a reader couldn't notice a gap.
        if (a.reading || principalPoint) a("PrincipalPoint", principalPoint, {.forms = inText, .type = "Point"});
        if (a.reading || position) a("SensorPosition", position, {.forms = inText, .type = "Point"});
        a("ExteriorOrientation", rotation);
        // Written for human readers only: the angles follow from the rotation.
        if constexpr (!std::remove_reference_t<decltype(a)>::reading) {
            const OrientationAngles angles = anglesOf(rotation, clockwise);
            for (const auto& [name, angle] :
                 {std::pair("Omega", angles.omega), {"Phi", angles.phi}, {"Kappa", angles.kappa}})
                a(name, angle, {.forms = inXml});
        }
        a("FocalLength", focalLength);
        a("Polarity", polarity);
        // The same height as ConstantZ under a second name. When both are read, this one comes
        // later.
        a("AverageZ", constantZ, {.since = 5});
        if (a.stream || a.reading || frame) a("LSR", frame, {.since = 5, .shared = true, .type = "GeodataXform"});
        a("KonradyType", konradyType, {.since = 6, .forms = inStream});
        a("", radii, {.since = 7, .forms = inStream});
        a("", distortions, {.since = 7, .forms = inStream});
        a("ImageTopAngle", topAngle, {.since = 8});
        a("Name", name, {.since = 9, .forms = inStream | inXml});
        a("MinimumZ", minimumZ, {.since = 10});
        a("MaximumZ", maximumZ, {.since = 10});
        // Only JSON has a pixel size of its own; it ends up among the custom properties.
        if (a.json && a.reading) takePixelSize(a);
        if (a.text) groundField(a, dem);
        a("", correction, {.since = 11, .forms = inStream, .shared = true});
        if (a.reading || correction)
            a("FilmCorrection", correction, {.since = 11, .forms = inText, .type = "GeodataXform"});
        a("", custom, {.since = 11, .forms = inStream});
        a("DistortionDirection", distortionDirection, {.since = 11, .forms = inStream});
        a("CameraID", cameraId, {.since = 11});
        a("RollingShutter", as<int16_t>(rolling), {.since = 11});
        a("ImageWidth", width, {.since = 11});
        a("ImageHeight", height, {.since = 11});
        a("RollingShutterCorrection", rates, {.since = 11});
        a("GPSTime", gpsTime, {.since = 11});
        a("IMUTime", imuTime, {.since = 11});
        a("PA_X", expectedAccuracies.x, {.since = 11});
        a("PA_Y", expectedAccuracies.y, {.since = 11});
        a("PA_Z", expectedAccuracies.z, {.since = 11});
        a("PA_XY", expectedAccuracies.xy, {.since = 11});
        a("PA_XYZ", expectedAccuracies.xyz, {.since = 11});
        a("PA_Omega", expectedAccuracies.omega, {.since = 11});
        a("PA_Phi", expectedAccuracies.phi, {.since = 11});
        a("PA_Kappa", expectedAccuracies.kappa, {.since = 11});
        a("PA_Omega_Phi", expectedAccuracies.omegaPhi, {.since = 11});
        a("", foundPosition, {.since = 11, .forms = inStream});
        a("", foundAngles, {.since = 11, .forms = inStream});
        a("", depthOffset, {.since = 11, .forms = inStream});
        a("", depthScale, {.since = 11, .forms = inStream});
        a("", as<int16_t>(zIsDepth), {.since = 11, .forms = inStream});
    }

private:
    // Moves the pixel size from the JSON into the custom properties. Without the key, these stay
    // as they are, and no empty set is made.
    void takePixelSize(auto& a) {
        double size = 0;
        if (!a("PixelSize", size)) return;
        // The number goes into a copy, so that others who hold the old set don't see it change.
        custom = custom ? copyOf(custom) : newPropertySet();
        setProperty(custom.get(), "PixelSize", Variant(size));
    }
    // Translates between the stored numbers and their words. On reading, any word but "Odd" gives
    // the even type and any word but "Reverse" gives direction 0.
    void kind(auto& a) {
        std::string type = konradyType == KonradyOdd ? "Odd" : "Even",
                    direction = distortionDirection == TransformReverse ? "Reverse" : "Forward";
        a("KonradyType", type);
        a("DistortionDirection", direction);
        if (!a.reading) return;
        konradyType = type == "Odd" ? KonradyOdd : KonradyEven;
        distortionDirection = direction == "Reverse" ? 1 : 0;
    }
};

Variant arrayOfNumbers(std::span<const double> values) {
    return Variant(std::vector<double>(values.begin(), values.end()));
}
// Takes exactly N doubles. Arrays of other number types are refused and not converted, and the
// type is tested first, so countOf only runs on an array of doubles. The target is unchanged when
// this fails.
template<size_t N> void takeNumbers(std::array<double, N>& to, const VARIANT& value) {
    if (value.vt != (VT_ARRAY | VT_R8) || countOf(value) != N)
        fail(E_INVALIDARG, "This takes an array of " + std::to_string(N) + " doubles.");
    std::ranges::copy(elementsOf<double>(arrayOf(value)), to.begin());
}

// Distances from the camera to what a terrestrial image shows: one for the whole image, or a raster with a distance for
// each pixel.
struct Depths {
    double constant = NAN;
    std::optional<OwnedPlane> cells;
    double cellWidth = 1, cellHeight = 1;

    // Reads the source once. A source that is neither a number nor an object leaves the constant
    // not-a-number and the cells empty, so that the object counts as false.
    explicit Depths(const Variant& source) {
        if (source.isNumber()) constant = source.as<double>();
        if (!source.object()) return;
        const SourceBands bands = shownPixels(source);
        const auto shape = bands.source->shape();
        // All pixels are held in memory as doubles, whatever the raster's own type, so that
        // distanceAt needs no further reading.
        cells.emplace(shape->grid.columns, shape->grid.rows, PT_F64);
        const Plane plane = cells->plane();
        bands.read({0, 0, double(plane.width), double(plane.height)}, {&plane, 1});
        cellWidth = shape->grid.cellWidth;
        cellHeight = shape->grid.cellHeight;
    }
    explicit operator bool() const { return cells || !std::isnan(constant); }

    // The distance at an image point, bilinear where all four cells are valid; not-a-number where there is no distance.
    double distanceAt(double x, double y) const {
        // A constant holds for the whole plane, also outside the image.
        if (!cells) return constant;
        const auto view = cells->plane().as<double>();
        // Image coordinates have their origin at the centre of the first cell, with y upwards,
        // while columns and rows count from its corner, with rows downwards. With cells of size 1,
        // the point (0, -3) gives column 0.5 and row 3.5, the centre of the fourth row.
        const double column = x / cellWidth + 0.5, row = 0.5 - y / cellHeight;
        // Written as a negation so that not-a-number fails as well. Without the limit, the
        // conversions to int32_t below could overflow, which is undefined.
        if (!(std::fabs(column) < 1e9 && std::fabs(row) < 1e9)) return NAN;
        // The cell whose centre lies to the left of and above the point. For column 3.7 this is
        // floor(3.2) = 3, and fx becomes 0.2, so column 3 counts for 0.8 and column 4 for 0.2.
        const double left = std::floor(column - 0.5), top = std::floor(row - 0.5);
        const auto c = static_cast<int32_t>(left), r = static_cast<int32_t>(top);
        if (c >= 0 && r >= 0 && c + 1 < view.width && r + 1 < view.height && view.isValid(c, r) &&
            view.isValid(c + 1, r) && view.isValid(c, r + 1) && view.isValid(c + 1, r + 1)) {
            const double fx = column - 0.5 - left, fy = row - 0.5 - top;
            const double upper = view.at(c, r) + fx * (view.at(c + 1, r) - view.at(c, r)),
                         lower = view.at(c, r + 1) + fx * (view.at(c + 1, r + 1) - view.at(c, r + 1));
            return upper + fy * (lower - upper);
        }
        // At the border or beside an invalid cell, the cell that holds the point decides alone.
        // Points outside the raster take the nearest border cell, so column -2 reads column 0.
        const int32_t nearX = std::clamp(static_cast<int32_t>(column), 0, view.width - 1),
                      nearY = std::clamp(static_cast<int32_t>(row), 0, view.height - 1);
        return view.isValid(nearX, nearY) ? view.at(nearX, nearY) : NAN;
    }
};

// Most setters come from PROPERTY and PROPERTY_OBJECT and end in keep, which drops the caches. A
// setter that writes to state directly has to call afterStateChange itself if the prepared camera
// or the depths depend on the value.
class FrameXform final
    : public SensorXformClass<FrameXform, IFrameXform5, NamedXform<FrameXform>, ICustomXform, IPersistProperties> {
public:
    static constexpr Guid clsid = classes::FrameXform;
    static constexpr auto className = "FrameXform";
    // Versions of the stored form. Streams hold every property only in this system's own documents; texts, whose fields
    // have names, do so from version 11 on.
    static constexpr Versions versions = Versions::since({{4, 7}, {6, 9}, {8, 10}, {currentDocumentVersion, 11}});
    static constexpr Versions textVersions = Versions::since({{4, 7}, {6, 9}, {8, 10}, {11, 11}});
    using State = FrameState;
    State state;

    // Drops whatever was computed from the state. Calls that are under way in other threads hold
    // their own reference to the old camera and finish with it.
    void afterStateChange() { preparedCamera_.store(nullptr), depths_.store(nullptr), state.domains = nullptr; }
    // Moves the points in place and in blocks: 10000 points go as 4096, 4096 and 1808. The camera
    // is fetched once, so all blocks use the same one even if the state changes meanwhile. It
    // isn't freshened here; callers do that first.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        constexpr size_t atOnce = 4096;  // their rays fit into the processor's cache
        const auto camera = prepared();
        for (; !points.empty(); points = points.subspan(std::min(atOnce, points.size()))) {
            const auto some = points.first(std::min(atOnce, points.size()));
            if (direction == TransformForward) camera->toMap(some);
            else camera->toImage(some);
        }
    }
    // Metres per unit of height. Collinearity needs the same unit in x, y and z.
    double metresPerHeight() const {
        // Systems that aren't projected get 1, so their heights count as metres.
        const SpatialReference map = systemOf(state.reference.get());
        return map.isProjected() ? map.unitFactor() : 1;
    }
    double sensorHeight() const { return state.frame ? INFINITY : prepared()->camera.position[2]; }

    // Moves image points along their rays by a distance when the image has depths. The way back to
    // the image, and images without depths, go through the base class with heights.
    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        if (isIdentity()) return S_OK;
        if (lacksArray(count, points)) return E_POINTER;
        return guarded([&] {
            // The depths are only fetched for the forward direction, so that moving map points
            // into the image doesn't read a raster.
            const auto depths = direction == TransformForward ? depthsOfImage() : nullptr;
            if (!depths || !*depths) return SensorXform::Transform3D(direction, count, points);
            const std::span<WKSPointZ> allPoints = coordsOf(count, points);
            const double scale = scaleOf(*depths);
            std::vector<double> distances;
            for (const WKSPointZ& p : allPoints) {
                // With zIsDepth, a positive z is taken as the distance in map units, without
                // offset or scale. Otherwise the depth counts: a depth of 12.5 with an offset of
                // 0.5 and a scale of 2 gives 13 / 2 = 6.5.
                const bool given = state.zIsDepth && p.z > 0;
                distances.push_back(given ? p.z : (depths->distanceAt(p.x, p.y) + state.depthOffset) / scale);
            }
            // Has to come before prepared, which returns the kept camera without comparing it to
            // the state.
            freshen();
            prepared()->toDistance(allPoints, distances);
            return S_OK;
        });
    }
    // Depths are used only for points without a height.
    HRESULT ImageToMap(int32_t count, WKSPointZ* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        return guarded([&] {
            const std::span<WKSPointZ> allPoints = coordsOf(count, points);
            // Transform3D overwrites the points, but the given heights are needed afterwards to
            // tell which result each point takes.
            const std::vector<WKSPointZ> givenPoints(allPoints.begin(), allPoints.end());
            const HRESULT result = Transform3D(TransformForward, count, points);
            // Without depths, the first result already rests on the heights, and a second pass
            // would only repeat it.
            if (result != S_OK || !*depthsOfImage()) return result;
            // All points are moved a second time by the base class, which knows no depths. The
            // loop then takes this result for the points that came with a height, and the others
            // keep the one by depth.
            std::vector<WKSPointZ> atHeight = givenPoints;
            check(SensorXform::Transform3D(TransformForward, count, atHeight.data()));
            for (size_t i = 0; i < allPoints.size(); ++i)
                if (isHeight(givenPoints[i].z)) allPoints[i] = atHeight[i];
            return S_OK;
        });
    }
    // Replaces the extent by that of its image on the other side. If only part of the image shows
    // ground, the extent of that part's footprint is taken, as rays near the horizon would stretch
    // it without end. If all or none of it does, belowHorizon gives null and the base class does
    // the work.
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] {
            const Ref<IGeometry> seen = direction == TransformForward ? belowHorizon(shapeOf(extent)) : nullptr;
            if (seen) {
                const Box2 box = extentOf(shapeOf(footprintThrough(*this, direction, seen.get(), edgePoints).get()));
                check(extent->PutCoords(box.xMin, box.yMin, box.xMax, box.yMax));
                setReference(extent, state.reference.get());
            } else {
                check(SensorXform::TransformExtent(direction, extent));
            }
            // Hosts that compute the image's footprint ask for its height next, so the height is measured here. The
            // lock is needed because several threads may ask for the extent.
            const std::lock_guard lock(measuring_);
            // The extent already holds map coordinates here, in either case, so the heights are
            // measured on the ground that the image shows. Both limits must be known to skip this.
            if (direction == TransformForward && usesDem() && !(isHeight(state.minimumZ) && isHeight(state.maximumZ)))
                check(ComputeMinimumMaximumZ(extent, 0, 0));
        });
    }
    // Cuts the area at the horizon before the base class computes the footprint. A null area is
    // passed on as it is.
    HRESULT ComputeFootprint(vexaTransformDirection direction, IGeometry* area, int32_t density,
                             IGeometry** footprint) override {
        return guarded([&] {
            // Must come before looksAlongHorizon, which uses the prepared camera without
            // freshening it and relies on this call having done so.
            const Ref<IGeometry> seen = area && direction == TransformForward ? belowHorizon(shapeOf(area)) : nullptr;
            if (area && direction == TransformForward && !seen && looksAlongHorizon(shapeOf(area)))
                fail(E_FAIL, "The camera looks along the horizon or higher, so the image shows no ground near it.");
            return SensorXform::ComputeFootprint(direction, seen ? seen.get() : area, density, footprint);
        });
    }
    // Frees the depths, which may hold a whole raster. They are read again from state.depth when
    // next needed.
    HRESULT Finish() override { return depths_.store(nullptr), SensorXform::Finish(); }
    // Finds position and attitude from pairs of image and map points, matched by index, and keeps
    // the lens and the interior orientation. The present camera is where the search starts, so it
    // has to be defined already.
    HRESULT Resect(IPointCollection* image, IPointCollection* map) override {
        if (!image || !map) return E_POINTER;
        return guarded([&] {
            const std::vector<Coord> pixels = pointsOf(image);
            const std::vector<WKSPointZ> places = highPointsOf(map);
            if (places.size() < 3 || places.size() != pixels.size())
                fail(E_INVALIDARG, "A resection needs three or more pairs of points.");
            freshen();
            // A copy, because the kept camera is const and other threads may be using it.
            PreparedCamera camera = *prepared();
            camera.resect(places, pixels);
            const FrameCamera::Pose found = camera.pose();
            const auto& [x, y, z] = found.position;
            // A new point takes the place of the old one, which a caller may still hold and which
            // therefore isn't changed.
            state.position = newPoint({x, y}, z);
            state.rotation = found.rotation;
            afterStateChange();
        });
    }

    // Takes position, attitude and lens from the metadata of a photo.
    HRESULT Initialize(BSTR path, BSTR) override {
        if (!path) return E_INVALIDARG;
        return guarded([&] {
            // The photo comes before the reset, so one that can't be read leaves the camera as it
            // was.
            const PhotoCamera photo = PhotoCamera::of(bstrToUtf8(path));
            state = {};
            photo.define(*this);
        });
    }
    HRESULT get_Approximation(VARIANT_BOOL* approximation) override { return give(approximation, false); }

    // ---- the camera
    PROPERTY_OBJECT(IGeodataXform, InteriorOrientation, state.interior);
    PROPERTY(VARIANT_BOOL, Konrady, state.konrady);
    HRESULT get_KonradyParameters(VARIANT* six) override { return giveNumbers(six, state.terms); }
    HRESULT put_KonradyParameters(VARIANT numbers) override {
        // Only the first six values are used. Shorter arrays leave the other terms unchanged.
        return guarded([&] {
            const size_t count = numbers.vt == (VT_ARRAY | VT_R8) ? countOf(numbers) : 0;
            if (count == 0) fail(E_INVALIDARG, "The parameters of the lens aren't an array of doubles.");
            const auto given = elementsOf<double>(arrayOf(numbers));
            std::copy_n(given.begin(), std::min(count, state.terms.size()), state.terms.begin());
            afterStateChange();
        });
    }
    PROPERTY(int32_t, KonradyType, state.konradyType);
    HRESULT QueryKonradyParameters(double* six) override { return copyNumbers(six, state.terms); }
    PROPERTY(VARIANT_BOOL, CurvatureAndRefraction, state.curvature);
    PROPERTY(double, EarthRadius, state.earthRadius);
    HRESULT get_AverageZ(double* z) override { return give(z, state.constantZ); }
    // Average and constant height are one value under two names, so setting either changes both.
    HRESULT put_AverageZ(double z) override { return put_ConstantZ(z); }
    // Overridden so that the prepared camera is dropped along with the old height.
    HRESULT put_ConstantZ(double z) override { return SensorXform::put_ConstantZ(z), afterStateChange(), S_OK; }
    PROPERTY_OBJECT(IPoint, PrincipalPoint, state.principalPoint);
    HRESULT get_ExteriorOrientation(VARIANT* nine) override { return giveNumbers(nine, state.rotation); }
    HRESULT put_ExteriorOrientation(VARIANT nine) override { return putNumbers(state.rotation, nine); }
    HRESULT QueryExteriorOrientation(double* nine) override { return copyNumbers(nine, state.rotation); }
    HRESULT get_SensorPosition(IPoint** position) override { return give(position, state.position); }
    HRESULT putref_SensorPosition(IPoint* position) override {
        if (!position) return E_INVALIDARG;
        return guarded([&] {
            // The flag is set on the caller's own point, because that point is kept and not a
            // copy. The camera's height comes from its z.
            check(queryAs<IZAware>(position)->put_ZAware(VARIANT_TRUE));
            return keep(state.position, position);
        });
    }
    HRESULT get_Polarity(int32_t* polarity) override {
        return polarity ? give(polarity, state.polarity) : E_INVALIDARG;
    }
    HRESULT put_Polarity(int32_t polarity) override { return keep(state.polarity, polarity); }
    PROPERTY(double, FocalLength, state.focalLength);
    // Takes the affine that leads from image to film in one of two forms, told apart by their
    // length alone: exactly six numbers are coefficients, any larger count is a list of fiducials
    // with four numbers each.
    HRESULT DefineInteriorOrientation(vexaTransformDirection direction, VARIANT numbers) override {
        return guarded([&] {
            const size_t count = countOf(numbers);
            if (numbers.vt != (VT_ARRAY | VT_R8) || count < 6)
                fail(E_INVALIDARG, "An interior orientation takes six coefficients, or four numbers a fiducial.");
            const std::span<const double> n = elementsOf<double>(arrayOf(numbers));
            const auto polynomial = create<IPolynomialXform>(classes::PolynomialXform);
            if (count == 6) {
                // The first three numbers belong to x, the last three to y. The direction tells
                // whether they lead from the image to the film or back.
                const Variant table = tableOf({n.first(3), n.last(3)});
                const bool forward = direction == TransformForward;
                check(polynomial->DefineFromCoefficients(forward ? &table.get() : nullptr,
                                                         forward ? nullptr : &table.get(), 1));
            } else {
                std::vector<Coord> from, to;
                // Four numbers are column, row, film x and film y. The row is negated because y
                // points upwards in images: 10, 20, -50, 50 joins (10, -20) to (-50, 50). Numbers
                // that don't fill a group of four are left out, so 14 numbers give three
                // fiducials.
                for (size_t i = 0; i + 4 <= count; i += 4) {
                    from.push_back({n[i], -n[i + 1]});
                    to.push_back({n[i + 2], n[i + 3]});
                }
                check(polynomial->DefineFromControlPoints(newPoints(from).get(), newPoints(to).get(), 1));
            }
            return keep(state.interior, static_cast<IGeodataXform*>(polynomial.get()));
        });
    }
    HRESULT PutOrientationAngles(double omega, double phi, double kappa, VARIANT_BOOL clockwise) override {
        // Set before the matrix is computed, which depends on it. Only the matrix and this flag
        // are kept, not the angles.
        state.clockwise = clockwise != VARIANT_FALSE;
        return keep(state.rotation, rotationOf(omega, phi, kappa, state.clockwise));
    }
    // The angles are computed from the matrix at each call, so they may differ from the ones that
    // were put in where several sets of angles describe the same attitude. Null pointers are
    // passed over.
    HRESULT QueryOrientationAngles(double* omega, double* phi, double* kappa, VARIANT_BOOL* clockwise) override {
        const OrientationAngles angles = anglesOf(state.rotation, state.clockwise);
        if (omega) *omega = angles.omega;
        if (phi) *phi = angles.phi;
        if (kappa) *kappa = angles.kappa;
        if (clockwise) give(clockwise, state.clockwise);
        return S_OK;
    }
    HRESULT putref_LSR(IGeodataXform* frame) override {
        return guarded([&] {
            // The local frame brings its own map system, which replaces the camera's. Taking the
            // frame away leaves that system in place.
            if (frame) check(frame->get_SpatialReference(state.reference.out()));
            return keep(state.frame, frame);
        });
    }
    HRESULT get_LSR(IGeodataXform** frame) override { return give(frame, state.frame); }

    // ---- the lens
    HRESULT PutDistortionTable(IDoubleArray* radii, IDoubleArray* distortions) override {
        if (!radii || !distortions) return E_INVALIDARG;
        return guarded([&] {
            // Copies, so that later changes to the caller's arrays don't part the table from the
            // terms that were fitted to it.
            state.radii = newDoubleArray(valuesOf(radii));
            state.distortions = newDoubleArray(valuesOf(distortions));
            fitTable();
            afterStateChange();
        });
    }
    HRESULT GetDistortionTable(IDoubleArray** radii, IDoubleArray** distortions) override {
        if (!radii || !distortions) return E_POINTER;
        return guarded([&] {
            const bool has = state.radii && state.distortions;
            // Callers get copies as well. If one of the arrays is missing, both come back null.
            give(radii, has ? newDoubleArray(valuesOf(state.radii.get())) : nullptr);
            give(distortions, has ? newDoubleArray(valuesOf(state.distortions.get())) : nullptr);
        });
    }
    // Gives, for each row of the table, its distortion minus the one that the radial terms yield.
    // Without a table the result is null and no error.
    HRESULT get_DistortionResiduals(IDoubleArray** residuals) override {
        if (!residuals) return E_POINTER;
        return guarded([&] {
            if (!state.radii || !state.distortions) return give(residuals, Ref<IDoubleArray>());
            const auto radii = valuesOf(state.radii.get()), table = valuesOf(state.distortions.get());
            std::vector<double> left;
            for (size_t i = 0; i < std::min(radii.size(), table.size()); ++i) {
                // The terms apply to 1000 times the radius of the table. For a radius of 0.01, r
                // is 10; with k[0] = 0.001, k[1] = 0.00001 and the other terms 0, the even lens
                // gives 10 * (0.001 + 100 * 0.00001) = 0.02, and the odd one, with one more factor
                // r, 0.2.
                const double r = 1000 * radii[i], r2 = r * r, first = state.konradyType == KonradyOdd ? r : 1;
                const auto& k = state.terms;
                left.push_back(table[i] - r * first * (k[0] + r2 * (k[1] + r2 * (k[2] + r2 * k[3]))));
            }
            return give(residuals, newDoubleArray(left));
        });
    }
    HRESULT get_InverseKonradyParameters(VARIANT* six) override {
        if (!six) return E_POINTER;
        return guarded([&] { *six = arrayOfNumbers(lensOf(*this).inverse()).detach(); });
    }
    PROPERTY(int32_t, DistortionDirection, state.distortionDirection);

    PROPERTY(BSTR, CameraID, state.cameraId);
    // Compares what belongs to the camera itself and not to one exposure: ID, focal length, lens
    // and principal point, but not position or attitude. The answer is also in the result code,
    // S_OK or S_FALSE, so that same may be null.
    HRESULT IsSameCamera(IFrameXform* other, VARIANT_BOOL* same) override {
        if (!other) return E_INVALIDARG;
        if (same) *same = VARIANT_FALSE;
        return guarded([&] {
            Bstr id;
            // A camera without this interface keeps an empty ID and only matches one that has none
            // either.
            if (const auto named = queryAs<IFrameXform2>(other)) check(named->get_CameraID(id.out()));
            double focal = 0;
            int32_t type = 0;
            Ref<IPoint> point;
            std::array<double, 6> terms{};
            check(other->get_FocalLength(&focal));
            check(other->get_PrincipalPoint(point.out()));
            check(other->get_KonradyType(&type));
            check(other->QueryKonradyParameters(terms.data()));
            const Coord own = planeOf(state.principalPoint.get()), theirs = planeOf(point.get());
            // Focal length and terms must agree exactly; the tolerance for the principal point is
            // about one rounding step of a double near 1. The case of the ID doesn't matter.
            if (!equalNoCase(id.str(), state.cameraId) || focal != state.focalLength || type != state.konradyType ||
                terms != state.terms || std::fabs(own.x - theirs.x) > 2.3e-16 || std::fabs(own.y - theirs.y) > 2.3e-16)
                return S_FALSE;
            return same ? give(same, true) : S_OK;
        });
    }

    // ---- the view
    HRESULT PutViewAngles(double roll, double pitch, double heading, VARIANT_BOOL clockwise) override {
        const double a = roll * degree, b = pitch * degree, h = heading * degree;
        // The limits keep rounding from handing asin a value just beyond 1, which would give
        // not-a-number.
        const double omega = std::atan2(std::cos(h) * std::cos(b), -std::sin(b)),
                     phi = std::asin(std::clamp(-std::sin(h) * std::cos(b), -1.0, 1.0)),
                     kappa = std::atan2(std::sin(b) * std::sin(h) * std::cos(a) - std::sin(a) * std::cos(h),
                                        std::sin(b) * std::sin(h) * std::sin(a) + std::cos(a) * std::cos(h));
        return PutOrientationAngles(omega / degree, phi / degree, kappa / degree, clockwise);
    }
    HRESULT QueryMirroredAngles(double* omega, double* phi, double* kappa, VARIANT_BOOL* clockwise) override {
        // Phi keeps its sign; the pointers may be null here, too.
        const HRESULT result = QueryOrientationAngles(omega, phi, kappa, clockwise);
        if (omega) *omega = -*omega;
        if (kappa) *kappa = -*kappa;
        return result;
    }
    HRESULT QueryAxisDirection(double* azimuth, double* elevation) override {
        const Rotation& m = state.rotation;
        // The horizontal length of the view direction. It is 0 for a vertical view, where atan2
        // would give an azimuth without meaning.
        const double flat = std::hypot(m[6], m[7]);
        // The view direction is the negated third row of the matrix. A camera that looks straight down has no azimuth.
        if (azimuth) *azimuth = flat > 0 ? std::fmod(std::atan2(-m[6], -m[7]) / degree + 360, 360) : 0;
        // Without a sign: cameras that look 30 degrees up and 30 degrees down both give 30, and a
        // vertical view gives 90.
        if (elevation) *elevation = std::atan2(std::fabs(m[8]), flat) / degree;
        return S_OK;
    }
    HRESULT get_ImageTopAngle(double* angle) override {
        if (!angle) return E_POINTER;
        return guarded([&] {
            const PlaneXform interior(state.interior.get());
            // Used when no angle was set: the image counts as turned by 180 degrees when film y
            // grows with image y. Without an interior orientation the angle is 0.
            const double derived = interior.forward() && (*interior.forward())[5] > 0 ? 180 : 0;
            *angle = std::isnan(state.topAngle) ? derived : state.topAngle;
        });
    }
    HRESULT put_ImageTopAngle(double angle) override { return state.topAngle = angle, S_OK; }
    HRESULT get_Tilt(double* degrees) override {
        // The last element of the matrix is the cosine of the angle between view and vertical: 1
        // gives 0 degrees, 0 gives 90. The limits absorb rounding.
        return give(degrees, std::acos(std::clamp(state.rotation[8], -1.0, 1.0)) / degree);
    }

    // ---- the film
    HRESULT DefineFilmCorrection(WKSPoint* from, WKSPoint* to, int32_t count) override {
        // Too little input counts as nothing to do, not as an error, and a present correction
        // stays.
        if (!from || !to || count < 1) return S_FALSE;
        return guarded([&] {
            const auto made = create<IAdjustXform>(classes::AdjustXform);
            check(made->DefineFromControlPoints(newPoints(coordsOf(count, from)).get(),
                                                newPoints(coordsOf(count, to)).get()));
            return keep(state.correction, static_cast<IGeodataXform*>(made.get()));
        });
    }
    // Count is the room in the arrays on the way in and the number of points on the way out.
    // Callers can therefore ask for the number with null arrays first and then call again with
    // enough room.
    HRESULT QueryFilmCorrectionPoints(WKSPoint* from, WKSPoint* to, int32_t* count) override {
        if (!count) return E_INVALIDARG;
        return guarded([&] {
            // A correction that was set as some other kind of transform has no points to give and
            // fails here.
            const auto adjust = state.correction.query<IAdjustXform>();
            if (!adjust) fail(E_FAIL, "The film has no correction by control points.");
            Ref<IPointCollection> source, target;
            check(adjust->GetControlPoints(source.out(), target.out()));
            const std::vector<Coord> a = pointsOf(source.get()), b = pointsOf(target.get());
            // With room for 4 and 6 points present, room becomes 4 and *count 6; nothing is
            // copied, and S_FALSE tells the caller to come back with more room.
            const int32_t room = std::exchange(*count, static_cast<int32_t>(a.size()));
            if (!from || !to || room < *count) return S_FALSE;
            std::ranges::copy(a, coordsOf(*count, from).begin());
            std::ranges::copy(b, coordsOf(*count, to).begin());
            return S_OK;
        });
    }
    PROPERTY_OBJECT(IGeodataXform, FilmCorrection, state.correction);
    HRESULT GetCustomProperty(BSTR name, VARIANT* value) override {
        return state.custom ? state.custom->GetProperty(name, value) : S_FALSE;
    }
    HRESULT SetCustomProperty(BSTR name, VARIANT value) override {
        return guarded([&] {
            // The set is only made when the first property arrives, so cameras without any store
            // none.
            if (!state.custom) state.custom = create<IPropertySet>(classes::PropertySet);
            return state.custom->SetProperty(name, value);
        });
    }

    // ---- accuracies
    HRESULT QueryPosterioriAccuracyXYZ(double* x, double* y, double* z) override {
        if (!x || !y || !z) return E_POINTER;
        *x = state.foundPosition[0];
        *y = state.foundPosition[1];
        *z = state.foundPosition[2];
        return S_OK;
    }
    HRESULT PutPosterioriAccuracyXYZ(double x, double y, double z) override {
        return state.foundPosition = {x, y, z}, S_OK;
    }
    PROPERTY(double, PosterioriAccuracyofOmega, state.foundAngles[0]);
    PROPERTY(double, PosterioriAccuracyofPhi, state.foundAngles[1]);
    PROPERTY(double, PosterioriAccuracyofKappa, state.foundAngles[2]);
    PROPERTY(double, APrioriAccuracyX, state.expectedAccuracies.x);
    PROPERTY(double, APrioriAccuracyY, state.expectedAccuracies.y);
    PROPERTY(double, APrioriAccuracyZ, state.expectedAccuracies.z);
    PROPERTY(double, APrioriAccuracyXY, state.expectedAccuracies.xy);
    PROPERTY(double, APrioriAccuracyXYZ, state.expectedAccuracies.xyz);
    PROPERTY(double, APrioriAccuracyOmega, state.expectedAccuracies.omega);
    PROPERTY(double, APrioriAccuracyPhi, state.expectedAccuracies.phi);
    PROPERTY(double, APrioriAccuracyOmegaPhi, state.expectedAccuracies.omegaPhi);
    PROPERTY(double, APrioriAccuracyKappa, state.expectedAccuracies.kappa);

    // ---- depths, rolling shutter, times
    HRESULT get_DepthSource(VARIANT* source) override {
        if (!source) return E_POINTER;
        // The caller gets a copy of its own, which it has to clear.
        return state.depth.empty() ? S_FALSE : (*source = Variant(state.depth).detach(), S_OK);
    }
    HRESULT put_DepthSource(VARIANT source) override {
        return guarded([&] { return state.depth = Variant(source), afterStateChange(), S_OK; });
    }
    // Gives the same distance that Transform3D uses for a point without one of its own, in map
    // units.
    HRESULT GetDepth(double x, double y, double* depth) override {
        if (!depth) return E_POINTER;
        return guarded([&] {
            // The offset is in the unit of the source, so it is added before the division.
            const auto depths = depthsOfImage();
            *depth = (depths->distanceAt(x, y) + state.depthOffset) / scaleOf(*depths);
            // Covers both an image without depths and a point on an invalid cell.
            if (std::isnan(*depth)) {
                *depth = 0;
                fail(E_FAIL, "No depth is known there.");
            }
        });
    }
    PROPERTY(double, DepthOffset, state.depthOffset);
    PROPERTY(VARIANT_BOOL, InputZIsDepth, state.zIsDepth);
    PROPERTY(VARIANT_BOOL, RollingShutter, state.rolling);
    PROPERTY(int32_t, ImageHeight, state.height);
    PROPERTY(int32_t, ImageWidth, state.width);
    HRESULT get_RollingShutterCorrection(VARIANT* six) override { return giveNumbers(six, state.rates); }
    HRESULT put_RollingShutterCorrection(VARIANT six) override { return putNumbers(state.rates, six); }
    HRESULT QueryRollingShutterCorrection(double* six) override { return copyNumbers(six, state.rates); }
    PROPERTY(double, GPSTime, state.gpsTime);
    PROPERTY(double, IMUTime, state.imuTime);

    // ---- properties that the stored form lacks
    HRESULT Save(IPropertySet* properties) override {
        if (!properties) return E_INVALIDARG;
        return guarded([&] {
            const auto put = [&](const char* name, const Variant& value) {
                check(properties->SetProperty(Bstr(name), value));
            };
            // An empty ID is left out, while the numbers are written even when they are unknown,
            // as -1.
            if (!state.cameraId.empty()) put("CameraID", state.cameraId);
            forEachNumber([&](const char* name, double& value) { put(name, value); });
            put("DistortionDirection", state.distortionDirection);
            // COM writes true as -1, and Load accepts any number but 0.
            put("RollingShutter", static_cast<int16_t>(state.rolling ? -1 : 0));
            put("ImageWidth", state.width);
            put("ImageHeight", state.height);
            put("RollingShutterCorrection", arrayOfNumbers(state.rates));
        });
    }
    // Takes back what Save wrote. Names that are missing or hold another type leave their fields
    // as they are, and a null set is no error.
    HRESULT Load(IPropertySet* properties) override {
        if (!properties) return S_OK;
        return guarded([&] {
            const auto removing = queryAs<IPropertySet2>(properties);
            // Gets a value and takes it out of the set if the set allows that. The two times stay
            // in it for other readers.
            const auto taken = [&](const char* name) {
                const Variant value = property(properties, name);
                if (removing && !value.empty() && !std::string_view(name).ends_with("Time"))
                    check(removing->RemoveProperty(Bstr(name)));
                return value;
            };
            const auto number = [&](const char* name, auto& to) {
                if (const Variant value = taken(name); value.isNumber()) to = value.as<std::decay_t<decltype(to)>>();
            };
            // An ID from the stored form wins over the one in the set, and it isn't removed.
            if (const Variant id = property(properties, "CameraID"); state.cameraId.empty() && id.type() == VT_BSTR)
                state.cameraId = id.text();
            forEachNumber(number);
            number("DistortionDirection", state.distortionDirection);
            if (const Variant rolling = taken("RollingShutter"); rolling.isNumber())
                state.rolling = rolling.as<int32_t>() != 0;
            number("ImageWidth", state.width);
            number("ImageHeight", state.height);
            // Anything but six doubles in this array makes Load fail.
            if (const Variant rates = taken("RollingShutterCorrection"); rates.isArray())
                takeNumbers(state.rates, rates.get());
            afterStateChange();
        });
    }
    using StreamForm<FrameXform>::Save;
    using StreamForm<FrameXform>::Load;

protected:
    // Overridden only to freshen the camera, as move uses the prepared one without comparing.
    void moveWithHeights(vexaTransformDirection direction, std::span<WKSPointZ> points) override {
        freshen();
        SensorXform::moveWithHeights(direction, points);
    }

private:
    // Into how many steps the edge of an image is divided for the horizon and the extent.
    static constexpr int32_t edgePoints = 512;

    // Callers may have changed the points and transforms that they share with the camera since it was prepared.
    void freshen() {
        // Only the parts that are shared by reference are compared. The others can't change
        // without a setter, and those drop the camera themselves. A camera that isn't prepared yet
        // needs no test.
        const auto ready = preparedCamera_.load();
        if (ready && !(ready->interior == PlaneXform(state.interior.get()) &&
                       ready->correction == PlaneXform(state.correction.get()) &&
                       ready->camera.position == placeOf(state.position.get()) &&
                       ready->camera.principalPoint == planeOf(state.principalPoint.get())))
            preparedCamera_.store(nullptr);
    }
    // Points around the rectangle that encloses the area, not along the area itself. An image of
    // 4000 by 3000 has an edge of 14000, so they lie about 27 apart.
    static std::vector<Coord> edgeAround(const Shape& area) {
        const Shape around = polygonOf(extentOf(area));
        return densified(around, lengthOf(around) / edgePoints).points;
    }
    // Whether some rays rise, and none falls steeply enough to show ground. Images with depths show walls as well.
    bool looksAlongHorizon(const Shape& area) {
        if (isIdentity() || area.isEmpty() || !state.depth.empty()) return false;
        const auto [least, most] = std::ranges::minmax(prepared()->dipsOf(edgeAround(area)));
        // Dips are positive below the horizon. An image whose rays all fall, if only by 3 degrees,
        // isn't refused; one between -10 and 3 degrees is, and one between -10 and 20 degrees gets
        // cut by belowHorizon instead.
        return least < 0 && most < leastFall;
    }
    // The part of an image area whose rays fall steeply enough to show ground; null when all of the area or none of it
    // does.
    Ref<IGeometry> belowHorizon(const Shape& area) {
        // An identity has no rays to test.
        if (isIdentity() || area.isEmpty()) return nullptr;
        freshen();
        const auto camera = prepared();
        const std::vector<Coord> edge = edgeAround(area);
        std::vector<double> falls = camera->dipsOf(edge);
        Coord middle{};
        double count = 0;
        // The mean of the edge points that show ground lies inside the visible part, since that
        // part is convex. It serves as the fixed point from which the limit is searched in every
        // direction.
        for (size_t i = 0; i < edge.size(); ++i)
            if (falls[i] >= leastFall) {
                middle = {middle.x + edge[i].x, middle.y + edge[i].y};
                ++count;
            }
        // Null tells callers to use the area uncut, so they have to find out by other means
        // whether nothing is visible.
        if (count == 0 || count == static_cast<double>(edge.size())) return nullptr;
        middle = {middle.x / count, middle.y / count};
        // The visible part is convex: a line from its middle to a point of the edge leaves it at most once, so
        // bisection finds where.
        std::vector<Coord> visiblePoints(edge.size(), middle), triedPoints = visiblePoints;
        // How far each point has come from the middle to the edge, from 0 to 1. It only grows, and
        // visiblePoints holds the matching place, which was always tested as visible.
        std::vector<double> ways(edge.size());
        // The first step of 1 tries the edge itself; where that is visible, later steps would pass
        // 1 and are refused. With the limit at 0.7, the ways go 0, 0.5, 0.5, 0.625, 0.6875 and so
        // on. After 30 rounds the error is below a millionth of a pixel for edges up to some
        // hundred pixels away.
        for (double step = 1; step > 1e-9; step /= 2) {
            for (size_t i = 0; i < edge.size(); ++i)
                triedPoints[i] = {std::lerp(middle.x, edge[i].x, ways[i] + step),
                                  std::lerp(middle.y, edge[i].y, ways[i] + step)};
            falls = camera->dipsOf(triedPoints);
            for (size_t i = 0; i < edge.size(); ++i)
                if (ways[i] + step <= 1 && falls[i] >= leastFall) {
                    ways[i] += step;
                    visiblePoints[i] = triedPoints[i];
                }
        }
        // The polygon was made from the enclosing rectangle, so it is cut with the area, which may
        // be smaller.
        Shape shown{.kind = ShapeKind::polygon};
        shown.addPart(visiblePoints);
        return newGeometry(intersectionOf(area, shown));
    }
    // Map units per metre: rasters of depths count in metres.
    double scaleOf(const Depths& depths) const {
        // The result divides a depth. In a projected map in feet of 0.3048 metres, a cell of 3.048
        // becomes a distance of 10. Constant depths, and maps that aren't projected, use
        // depthScale instead.
        const SpatialReference map = systemOf(state.reference.get());
        return depths.cells && map.isProjected() ? map.unitFactor() : state.depthScale;
    }

    // The one list of names for both Save and Load, so that they can't drift apart. The fields are
    // passed by reference because Load writes to them. The names are the keys in stored sets and
    // mustn't change.
    void forEachNumber(auto&& use) {
        use("PosterioriAccuracyofPerspectiveX", state.foundPosition[0]);
        use("PosterioriAccuracyofPerspectiveY", state.foundPosition[1]);
        use("PosterioriAccuracyofPerspectiveZ", state.foundPosition[2]);
        use("PosterioriAccuracyofOmega", state.foundAngles[0]);
        use("PosterioriAccuracyofPhi", state.foundAngles[1]);
        use("PosterioriAccuracyofKappa", state.foundAngles[2]);
        use("APrioriAccuracyX", state.expectedAccuracies.x);
        use("APrioriAccuracyY", state.expectedAccuracies.y);
        use("APrioriAccuracyZ", state.expectedAccuracies.z);
        use("APrioriAccuracyXY", state.expectedAccuracies.xy);
        use("APrioriAccuracyXYZ", state.expectedAccuracies.xyz);
        use("APrioriAccuracyOmega", state.expectedAccuracies.omega);
        use("APrioriAccuracyPhi", state.expectedAccuracies.phi);
        use("APrioriAccuracyKappa", state.expectedAccuracies.kappa);
        use("APrioriAccuracyOmegaPhi", state.expectedAccuracies.omegaPhi);
        use("GPSTime", state.gpsTime);
        use("IMUTime", state.imuTime);
    }

    // Called by PROPERTY, too: what was computed from the old value is dropped.
    HRESULT keep(auto& property, const auto& value) {
        // Qualified, because this method hides the function of the same name. The caches are
        // dropped even if it reports a failure.
        const HRESULT result = vexa::keep(property, value);
        return afterStateChange(), result;
    }
    // Makes a new array that belongs to the caller afterwards.
    static HRESULT giveNumbers(VARIANT* out, std::span<const double> values) {
        return out ? (*out = arrayOfNumbers(values).detach(), S_OK) : E_POINTER;
    }
    // Drops the caches only after takeNumbers has accepted the array.
    template<size_t N> HRESULT putNumbers(std::array<double, N>& property, const VARIANT& value) {
        return guarded([&] { takeNumbers(property, value), afterStateChange(); });
    }
    // The caller has to provide room for N doubles; nothing here can test that.
    template<size_t N> static HRESULT copyNumbers(double* out, const std::array<double, N>& values) {
        return out ? (std::ranges::copy(values, out), S_OK) : E_INVALIDARG;
    }

    // Returns the kept camera or builds one. Two threads may both build one at the same time; each
    // then works with a complete camera, and the one stored last remains. The shared pointer keeps
    // the camera alive even when a setter drops it meanwhile.
    std::shared_ptr<const PreparedCamera> prepared() const {
        std::shared_ptr<const PreparedCamera> ready = preparedCamera_.load();
        if (ready) return ready;
        // The interface lacks const, but only getters are called.
        const auto made = std::make_shared<const PreparedCamera>(PreparedCamera::of(const_cast<FrameXform&>(*this)));
        preparedCamera_.store(made);
        return made;
    }
    // Works like prepared. The result is never null: an image without depths gets an empty Depths,
    // so callers have to test the object and not only the pointer.
    std::shared_ptr<const Depths> depthsOfImage() const {
        std::shared_ptr<const Depths> ready = depths_.load();
        if (!ready) {
            ready = std::make_shared<const Depths>(state.depth);
            depths_.store(ready);
        }
        return ready;
    }

    // Fits the radial terms to a calibration table. K0 is left out where the fit without it is good to a quarter of a
    // pixel.
    void fitTable() {
        const auto radii = valuesOf(state.radii.get()), table = valuesOf(state.distortions.get());
        const size_t count = std::min(radii.size(), table.size());
        const PlaneXform interior(state.interior.get());
        // Four terms need at least four rows, and without the interior orientation the size of a
        // pixel on the film isn't known.
        if (count < 4 || !interior.forward()) return;
        const auto& a = *interior.forward();
        // The two lengths are the steps on the film for one pixel in x and in y. With 0.01 for
        // both, the limit is 0.02 / 4 = 0.005. The distortions of the table are measured against
        // it, so they have to be in the same unit as the film.
        const double maxError = (std::hypot(a[1], a[4]) + std::hypot(a[2], a[5])) / 4;
        // Dividing by the largest radius brings all radii to 1 or less. Otherwise their powers
        // would differ by many orders of magnitude and spoil the solution.
        const double unit = *std::max_element(radii.begin(), radii.begin() + static_cast<ptrdiff_t>(count));
        for (const int terms : {3, 4}) {
            Eigen::MatrixXd rows(static_cast<Eigen::Index>(count), terms), values(rows.rows(), 1);
            for (Eigen::Index i = 0; i < rows.rows(); ++i) {
                const double r = radii[static_cast<size_t>(i)] / unit;
                // With three terms the powers are 3, 5, 7, with four they are 1, 3, 5, 7.
                for (int k = 0; k < terms; ++k) rows(i, k) = std::pow(r, 2 * k + (terms == 3 ? 3 : 1));
                values(i, 0) = table[static_cast<size_t>(i)];
            }
            const Eigen::MatrixXd solution =
                leastSquares(rows, values, "The distortion table doesn't settle the lens.");
            const double missed = (rows * solution - values).cwiseAbs().mean();
            // Only the first attempt can be turned down; the one with four terms is taken however
            // well it fits.
            if (terms == 3 && missed > maxError) continue;
            // Clears the last two terms as well, which the table says nothing about, and K0 when
            // it isn't fitted.
            state.terms = {};
            for (int k = 0; k < terms; ++k) {
                // Turns the solution from scaled radii back to 1000 times the radius, as the lens
                // expects. With a largest radius of 0.1, a solution of 0.02 for the power 3
                // becomes 0.02 / 100^3 = 0.00000002. Three terms start at index 1, since index 0
                // is K0.
                const int power = 2 * k + (terms == 3 ? 3 : 1);
                state.terms[static_cast<size_t>(terms == 3 ? k + 1 : k)] =
                    solution(k, 0) / std::pow(1000 * unit, power);
            }
            // Fitted terms only take effect with the lens switched on, so this is done here and
            // not left to the caller.
            state.konrady = true;
            state.distortionDirection = 1;
            return;
        }
    }

    // Held while TransformExtent measures heights, so that a second thread waits and then finds
    // them known.
    std::mutex measuring_;
    // Both caches are mutable because const methods fill them, and atomic because several threads
    // may do so at once. Null means that the next use has to build the object anew.
    mutable std::atomic<std::shared_ptr<const PreparedCamera>> preparedCamera_;
    mutable std::atomic<std::shared_ptr<const Depths>> depths_;
};
REGISTER_CLASS(FrameXform);

}  // namespace
}  // namespace vexa
