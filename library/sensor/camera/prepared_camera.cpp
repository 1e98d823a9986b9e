/*
 * Reads the parameters of a frame transform once and then projects with them between pixels, map
 * and distances along rays. PreparedCamera::of collects them; raysOf leads pixels to the film and
 * gives each its pose, and toMap, dipsOf, toDistance and resect build on it, while toImage goes
 * the opposite way. Maps in degrees are handled in a local metric frame at the camera, which
 * pose() translates back. resect fits position and angles to control points and replaces the
 * stored camera, so later projections use the new pose.
 */
#include "sensor/camera/prepared_camera.h"

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/core/least_squares.h"
#include "platform/geometry/objects.h"
#include "xform/control_points.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vexa {
namespace {

// Reads the coefficients of an affine polynomial; false for every other transform.
bool coefficientsOf(IGeodataXform* xform, vexaTransformDirection direction, std::array<double, 6>& six) {
    const auto polynomial = queryAs<IPolynomialXform>(xform);
    int32_t order = 0;
    if (!polynomial || polynomial->get_Order(&order) != S_OK || order != 1) return false;
    Variant table;
    if (polynomial->GetCoefficients(direction, table.out()) != S_OK) return false;
    const auto columns = columnsOf(table);
    if (columns.size() != 2 || columns[0].size() != 3) return false;
    // Each column holds a constant, the factor of x and the factor of y; the first gives the new
    // x, the second the new y. The copies come after the checks, so a refused table leaves `six`
    // as it was.
    std::copy_n(columns[0].data(), 3, six.data());
    std::copy_n(columns[1].data(), 3, six.data() + 3);
    return true;
}

// A local frame in metres east, north and up of a place given in degrees. Rays need equal units in all directions.
Ref<IGeodataXform3D> frameAt(const Vector3& place, const SpatialReference& map) {
    const auto frame = create<ILSRXform>(classes::LSRXform);
    check(frame->put_EquatorialRadius(map.ellipsoid().semiMajorAxis));
    check(frame->put_Flattening(map.ellipsoid().flattening));
    // The origin is at height 0, not at the camera's height. PreparedCamera::of relies on this
    // when it places the camera in the frame.
    check(frame->putref_PerspectiveCenter(newPoint({place[0], place[1]}, 0.0, newReference(map).get()).get()));
    return frame.query<IGeodataXform3D>();
}

}  // namespace

Coord planeOf(IPoint* point) {
    Coord place{};
    // A missing point counts as the origin, so callers need no special case for a transform
    // without a principal point.
    if (point) check(point->QueryCoords(&place.x, &place.y));
    return place;
}
Vector3 placeOf(IPoint* point) {
    const Coord place = planeOf(point);
    double z = 0;
    if (point) check(point->get_Z(&z));
    return {place.x, place.y, z};
}

KonradyLens lensOf(IFrameXform5& xform) {
    Ref<IGeodataXform> film;
    Ref<IPoint> principal;
    check(xform.get_InteriorOrientation(film.out()));
    check(xform.get_PrincipalPoint(principal.out()));
    const PlaneXform interior(film.get());
    const Coord middle = planeOf(principal.get());
    KonradyLens::Terms terms{};
    int32_t direction = 0, width = 0, height = 0;
    check(xform.QueryKonradyParameters(terms.data()));
    check(xform.get_DistortionDirection(&direction));
    check(xform.get_ImageWidth(&width));
    check(xform.get_ImageHeight(&height));
    // Without coefficients neither the size of a pixel nor the frame can be worked out here, so
    // the lens gets an empty frame and a pixel of 1.
    if (!interior.forward()) return KonradyLens(terms, direction == 1, {}, 1);
    const auto& a = *interior.forward();
    // The mean length on the film of a step by one column and a step by one row. If the factors
    // a[1] and a[5] are 0.01 and the other two are 0, it is 0.01.
    const double pixel = (std::hypot(a[1], a[4]) + std::hypot(a[2], a[5])) / 2;
    const bool hasSize = width > 1 && height > 1;
    Box2 frame;
    // Takes the centres of the four corner pixels to the film, counted from the principal point.
    // Rows are negated, so the last one is at 1 - height.
    if (hasSize)
        for (const double x : {0.0, width - 1.0})
            for (const double y : {0.0, 1.0 - height})
                frame.add(Coord{a[0] + a[1] * x + a[2] * y - middle.x, a[3] + a[4] * x + a[5] * y - middle.y});
    else {
        // An estimate: the film is counted from its middle or from the image's corner, and the principal point lies
        // near the middle.
        const double x = std::fabs(a[0]) + std::fabs(middle.x), y = std::fabs(a[3]) + std::fabs(middle.y);
        if (x > 0 && y > 0) frame = {-x, -y, x, y};
    }
    return KonradyLens(terms, direction == 1, frame, pixel, hasSize);
}

PreparedCamera PreparedCamera::of(IFrameXform5& xform) {
    Ref<IGeodataXform> interior, correction, frame;
    Ref<IPoint> position, principal;
    check(xform.get_InteriorOrientation(interior.out()));
    check(xform.get_SensorPosition(position.out()));
    // These two are required. The film correction, the principal point and the local frame may be
    // missing.
    if (!interior || !position) fail(E_FAIL, "The camera has no interior orientation or no position.");
    check(xform.get_FilmCorrection(correction.out()));
    check(xform.get_PrincipalPoint(principal.out()));
    check(xform.get_LSR(frame.out()));
    PreparedCamera preparedCamera{.interior = PlaneXform(interior.get()),
                                  .correction = PlaneXform(correction.get()),
                                  .frame = frame.query<IGeodataXform3D>()};
    FrameCamera& camera = preparedCamera.camera;
    camera.position = placeOf(position.get());
    Ref<ISpatialReference> reference;
    check(xform.get_SpatialReference(reference.out()));
    const SpatialReference map = systemOf(reference.get());
    // A frame that the transform brings along takes precedence. Otherwise a map in degrees gets
    // one whose origin is straight below the camera, so the camera's place in it is (0, 0, its
    // height).
    if (!frame && map.isGeographic()) {
        preparedCamera.isInDegrees = true;
        preparedCamera.frame = frameAt(camera.position, map);
        camera.position = {0, 0, camera.position[2]};
    }
    camera.principalPoint = planeOf(principal.get());
    check(xform.QueryExteriorOrientation(camera.rotation.data()));
    check(xform.get_FocalLength(&camera.focalLength));
    check(xform.get_Polarity(&camera.polarity));
    VARIANT_BOOL isBent = 0, curves = 0, rolls = 0;
    int32_t kind = 0;
    check(xform.get_Konrady(&isBent));
    check(xform.get_KonradyType(&kind));
    // With lens parameters of another kind the camera stays without a lens.
    if (isBent && kind == KonradyEven) camera.lens = lensOf(xform);
    check(xform.get_CurvatureAndRefraction(&curves));
    if (curves) {
        FrameCamera::Atmosphere& air = camera.atmosphere.emplace(FrameCamera::Atmosphere{});
        check(xform.get_EarthRadius(&air.earthRadius));
        check(xform.get_AverageZ(&air.groundHeight));
        if (!frame && map.isProjected()) air.unit = map.unitFactor();
    }
    check(xform.get_RollingShutter(&rolls));
    if (rolls) {
        FrameCamera::RollingShutter& shutter = camera.shutter.emplace();
        check(xform.get_ImageHeight(&shutter.rows));
        check(xform.QueryRollingShutterCorrection(shutter.rates.data()));
    }
    return preparedCamera;
}

// The coefficients have to be readable in both directions. If either is missing, apply() sends the
// points through the transform itself.
PlaneXform::PlaneXform(IGeodataXform* xform)
    : xform_(xform),
      isPlain_(xform && coefficientsOf(xform, TransformForward, forward_) &&
               coefficientsOf(xform, TransformReverse, reverse_)) {}

void PlaneXform::apply(vexaTransformDirection direction, std::span<Coord> points) const {
    // Without a transform the points stay as they are, which lets callers apply a missing film
    // correction like any other.
    if (!xform_) return;
    if (!isPlain_) return moveThrough(*xform_, direction, points);
    const auto& a = direction == TransformForward ? forward_ : reverse_;
    // The braces are evaluated before the assignment, so the new x doesn't spoil the new y. With a
    // = {1, 2, 0, 5, 0, 2} the point (3, 4) becomes (7, 13).
    for (Coord& p : points) p = {a[0] + p.x * a[1] + p.y * a[2], a[3] + p.x * a[4] + p.y * a[5]};
}

std::vector<PreparedCamera::Ray> PreparedCamera::raysOf(std::span<const WKSPointZ> points, bool throughAir) const {
    std::vector<Coord> film;
    film.reserve(points.size());
    for (const WKSPointZ& p : points) film.push_back({p.x, p.y});
    // The order is fixed: pixel to film, then the lens distortion, then the film correction.
    // toImage undoes these steps in reverse order, so a change here needs its counterpart there.
    interior.apply(TransformForward, film);
    for (Coord& p : film) p = camera.withoutLens(p);
    correction.apply(TransformForward, film);
    const FrameCamera::Pose middle = camera.poseAt(0);
    std::vector<Ray> rays;
    rays.reserve(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        const double air = throughAir ? camera.atmosphereAt(film[i]) : 1;
        // With a rolling shutter the time follows from the image row, hence from `points` and not
        // from the film. Otherwise the rays share one pose.
        rays.push_back({camera.shutter ? camera.poseAt(camera.shutter->timeOf(points[i].y)) : middle,
                        {film[i].x * air, film[i].y * air}});
    }
    return rays;
}

void PreparedCamera::toMap(std::span<WKSPointZ> points) const {
    const std::vector<Ray> rays = raysOf(points, true);
    // Gives the ray's place at a height in the camera's own system, or not-a-number if the ray
    // doesn't meet it.
    const auto place = [&](size_t i, double height) {
        const auto ground = camera.groundAt(rays[i].pose, rays[i].film, height);
        return ground ? WKSPointZ{ground->x, ground->y, height} : WKSPointZ{NAN, NAN, height};
    };
    if (!frame) {
        for (size_t i = 0; i < points.size(); ++i) points[i] = place(i, points[i].z);
        return;
    }
    // A height of the map differs from that in the local frame, whose origin may be the camera. The loop corrects the
    // local heights by the secant method until the points come out at the wanted heights. The first guess is the height
    // straight below the camera.
    struct Correction {
        double height, step, offset;
    };
    std::vector<Correction> corrections(points.size());
    std::vector<WKSPointZ> movedPoints(points.size());
    WKSPointZ cameraPlace{camera.position[0], camera.position[1], camera.position[2]};
    check(frame->Transform3D(TransformForward, 1, &cameraPlace));
    // Puts the wanted map heights at the camera's map position. Back in the local frame, their z
    // values are the first guess.
    for (size_t i = 0; i < points.size(); ++i) movedPoints[i] = {cameraPlace.x, cameraPlace.y, points[i].z};
    check(frame->Transform3D(TransformReverse, static_cast<int32_t>(movedPoints.size()), movedPoints.data()));
    for (size_t i = 0; i < points.size(); ++i) corrections[i].height = movedPoints[i].z;
    for (int round = 0; round < 12; ++round) {
        for (size_t i = 0; i < points.size(); ++i) movedPoints[i] = place(i, corrections[i].height);
        check(frame->Transform3D(TransformForward, static_cast<int32_t>(movedPoints.size()), movedPoints.data()));
        bool isExact = true;
        for (size_t i = 0; i < points.size(); ++i) {
            const double off = points[i].z - movedPoints[i].z;
            // The negated comparison also passes over rays that are not-a-number, so they don't
            // keep the loop running for the others.
            if (!(std::fabs(off) > 1e-4)) continue;
            auto& [height, step, before] = corrections[i];
            // The secant step: if a step of 10 brought the offset from 10 down to 2, the next is
            // 10 * 2 / (10 - 2) = 2.5. The first round has no earlier offset and moves by the
            // whole difference.
            step = round == 0 ? off : step * off / (before - off);
            height += step;
            before = off;
            isExact = false;
        }
        if (isExact) break;
    }
    // Rays above the horizon never come down to their height.
    for (size_t i = 0; i < points.size(); ++i) {
        // A point still counts if the rounds ended with less than 1 unit of height left.
        // Not-a-number fails the comparison and so counts as not there.
        const bool isThere = std::fabs(points[i].z - movedPoints[i].z) < 1;
        points[i].x = isThere ? movedPoints[i].x : NAN;
        points[i].y = isThere ? movedPoints[i].y : NAN;
    }
}

void PreparedCamera::toImage(std::span<WKSPointZ> points) const {
    std::vector<WKSPointZ> local;
    // `places` looks at `points` itself when there is no frame. Nothing may therefore be written
    // to `points` before the loop is over.
    std::span<const WKSPointZ> places = points;
    if (frame) {
        local.assign(points.begin(), points.end());
        check(frame->Transform3D(TransformReverse, static_cast<int32_t>(local.size()), local.data()));
        places = local;
    }
    std::vector<Coord> film(points.size());
    // Starting at infinity makes the first move infinite, so a rolling shutter gets at least a
    // second round, with poses that belong to the rows found.
    std::vector<double> rows(points.size(), INFINITY);
    // One shared pose is enough without a rolling shutter; with one, each point has its own.
    std::vector<FrameCamera::Pose> poses(camera.shutter ? points.size() : 1, camera.poseAt(0));
    // With a rolling shutter the pose depends on the row and the row on the pose. The loop runs until the rows no
    // longer change.
    for (int round = 0; round < (camera.shutter ? 12 : 1); ++round) {
        for (size_t i = 0; i < points.size(); ++i) {
            const auto seen = camera.filmOf(poses[camera.shutter ? i : 0], {places[i].x, places[i].y, places[i].z});
            const double air = seen ? camera.atmosphereAt(*seen) : 1;
            film[i] = seen ? Coord{seen->x / air, seen->y / air} : Coord{NAN, NAN};
        }
        correction.apply(TransformReverse, film);
        for (Coord& p : film) p = camera.withLens(p);
        interior.apply(TransformReverse, film);
        if (!camera.shutter) break;
        double largestMove = 0;
        for (size_t i = 0; i < points.size(); ++i) {
            // Points the camera doesn't see have no row. They keep their pose and have no say in
            // when the loop ends.
            if (!std::isfinite(film[i].y)) continue;
            largestMove = std::max(largestMove, std::fabs(film[i].y - rows[i]));
            rows[i] = film[i].y;
            poses[i] = camera.poseAt(camera.shutter->timeOf(film[i].y));
        }
        // A thousandth of a row is close enough, because the poses then hardly change.
        if (largestMove < 1e-3) break;
    }
    for (size_t i = 0; i < points.size(); ++i) {
        points[i].x = film[i].x;
        points[i].y = film[i].y;
    }
}

std::vector<double> PreparedCamera::dipsOf(std::span<const Coord> image) const {
    std::vector<WKSPointZ> points;
    // The height is a filler: raysOf reads only x and y.
    for (const Coord p : image) points.push_back({p.x, p.y, 0});
    std::vector<double> falls;
    for (const Ray& ray : raysOf(points, true)) {
        const Vector3 direction = camera.directionOf(ray.pose, ray.film);
        // In radians, positive downwards. A direction of (3, 4, -5) is 5 long in the plane and
        // falls by 5, which gives a quarter of pi.
        falls.push_back(std::atan2(-direction[2], std::hypot(direction[0], direction[1])));
    }
    return falls;
}

void PreparedCamera::toDistance(std::span<WKSPointZ> points, std::span<const double> distances) const {
    // The rays are worked out before the loop, because it overwrites the pixels in `points` with
    // places. The atmosphere is left out here.
    const std::vector<Ray> rays = raysOf(points, false);
    for (size_t i = 0; i < points.size(); ++i) {
        const Vector3 direction = camera.directionOf(rays[i].pose, rays[i].film);
        // Scales the ray to the wanted length, so the distance is measured along the ray from the
        // camera and not over the ground. A distance that is 0, negative or not-a-number gives no
        // place.
        const double scale = distances[i] / std::sqrt(direction[0] * direction[0] + direction[1] * direction[1] +
                                                      direction[2] * direction[2]);
        const Vector3& from = rays[i].pose.position;
        points[i] = distances[i] > 0 ? WKSPointZ{from[0] + scale * direction[0], from[1] + scale * direction[1],
                                                 from[2] + scale * direction[2]}
                                     : WKSPointZ{NAN, NAN, NAN};
    }
    if (isInDegrees) check(frame->Transform3D(TransformForward, static_cast<int32_t>(points.size()), points.data()));
}

FrameCamera::Pose PreparedCamera::pose() const {
    if (!isInDegrees) return {camera.position, camera.rotation};
    // The first place is the frame's origin, the second the camera. They lie above each other
    // until resect moves the camera.
    std::array<WKSPointZ, 2> places{{{}, {camera.position[0], camera.position[1], camera.position[2]}}};
    check(frame->Transform3D(TransformForward, 2, places.data()));
    // The angles refer to north at the camera. They are turned into the axes of the local frame, whose origin is
    // another place.
    const auto axesAt = [](const WKSPointZ& place) {
        const double x = place.x * std::numbers::pi / 180, y = place.y * std::numbers::pi / 180;
        // The rows are east, north and up at the place, in geocentric axes; x is the longitude and
        // y the latitude.
        return Eigen::Matrix3d{{-std::sin(x), std::cos(x), 0},
                               {-std::sin(y) * std::cos(x), -std::sin(y) * std::sin(x), std::cos(y)},
                               {std::cos(y) * std::cos(x), std::cos(y) * std::sin(x), std::sin(y)}};
    };
    using Matrix = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
    FrameCamera::Pose told{{places[1].x, places[1].y, places[1].z}, {}};
    // Read from the right: from the axes at the camera to geocentric ones, on to those at the
    // frame's origin, then into the camera. Above the origin the two matrices cancel and the
    // rotation stays as it is.
    Eigen::Map<Matrix>(told.rotation.data()) =
        Eigen::Map<const Matrix>(camera.rotation.data()) * axesAt(places[0]) * axesAt(places[1]).transpose();
    return told;
}

void PreparedCamera::resect(std::span<const WKSPointZ> map, std::span<const Coord> image) {
    // Residuals are measured on the film without lens distortion. The first guess may put points outside the frame,
    // where the distortion isn't defined.
    std::vector<WKSPointZ> pixels, places(map.begin(), map.end());
    for (const Coord p : image) pixels.push_back({p.x, p.y, 0});
    // The measured film points are worked out once and stay fixed while the pose is varied.
    // `image` must hold a point for each place in `map`, in the same order.
    const std::vector<Ray> imageRays = raysOf(pixels, true);
    if (frame) check(frame->Transform3D(TransformReverse, static_cast<int32_t>(places.size()), places.data()));

    const auto count = static_cast<Eigen::Index>(map.size());
    using Six = std::array<double, 6>;
    // Makes a trial camera and leaves the stored one alone, so a failed fit changes nothing.
    const auto withPose = [&](const Six& pose) {
        FrameCamera moved = camera;
        moved.position = {pose[0], pose[1], pose[2]};
        moved.rotation = rotationOf(pose[3], pose[4], pose[5], true);
        return moved;
    };
    const auto missedBy = [&](const Six& pose) {
        const FrameCamera moved = withPose(pose);
        const FrameCamera::Pose middle = moved.poseAt(0);
        Eigen::VectorXd residuals(2 * count);
        for (size_t i = 0; i < places.size(); ++i) {
            const auto film = moved.filmOf(moved.shutter ? moved.poseAt(moved.shutter->timeOf(image[i].y)) : middle,
                                           {places[i].x, places[i].y, places[i].z});
            const auto row = 2 * static_cast<Eigen::Index>(i);
            // Each point gives two residuals, x and y. Dividing by the focal length frees them
            // from the film's unit. A point the camera doesn't see gives not-a-number, which the
            // checks below turn into a failure or a shorter step.
            residuals[row] = film ? (film->x - imageRays[i].film.x) / camera.focalLength : NAN;
            residuals[row + 1] = film ? (film->y - imageRays[i].film.y) / camera.focalLength : NAN;
        }
        return residuals;
    };
    const OrientationAngles angles = anglesOf(camera.rotation, true);
    const Vector3& at = camera.position;
    Six pose{at[0], at[1], at[2], angles.omega, angles.phi, angles.kappa};
    // Steps for the numeric derivatives, in map units and degrees. They are small beside a pixel.
    const double far = std::max(1.0, std::fabs(at[2] - places[0].z));
    const Six steps{far * 1e-5, far * 1e-5, far * 1e-5, 1e-4, 1e-4, 1e-4};

    const double oldError = missedBy(pose).squaredNorm();
    double error = oldError;
    for (int round = 0; round < 30; ++round) {
        const Eigen::VectorXd residuals = missedBy(pose);
        if (!residuals.allFinite()) fail(E_FAIL, "The camera doesn't see all control points.");
        Eigen::MatrixXd slopes(2 * count, 6);
        for (size_t k = 0; k < 6; ++k) {
            Six other = pose;
            other[k] += steps[k];
            // Forward differences: column k tells how the residuals change with parameter k of the
            // pose, for each unit of it.
            slopes.col(static_cast<Eigen::Index>(k)) = (missedBy(other) - residuals) / steps[k];
        }
        if (!slopes.allFinite()) fail(E_FAIL, "The camera doesn't see all control points.");
        // Solves for the change of the pose that accounts for the residuals if they were linear in
        // it. It is therefore subtracted below.
        const Eigen::MatrixXd step =
            leastSquares(slopes, residuals, "The control points don't settle where the camera was.");
        // Halves the step until the residuals shrink.
        double share = 1, newError = INFINITY;
        Six newPose = pose;
        // Tries the shares 1, 1/2, 1/4 and so on down to 1/8192. A pose that loses sight of a
        // point has an error of not-a-number, fails the comparison and leads to a smaller share.
        for (; share > 1e-4; share /= 2) {
            for (size_t k = 0; k < 6; ++k) newPose[k] = pose[k] - share * step(static_cast<Eigen::Index>(k), 0);
            newError = missedBy(newPose).squaredNorm();
            if (newError < error) break;
        }
        // No share helped, so the pose reached so far is the best the search can do.
        if (!(newError < error)) break;
        pose = newPose;
        // Settled when a round lowers the squared error by no more than a 1e-12th part. The new
        // pose is kept even then, since it was better.
        const bool settled = error - newError <= 1e-12 * error;
        error = newError;
        if (settled) break;
    }
    // The stored camera is replaced only if the fit is better than the pose it started from;
    // otherwise the call fails and the camera stays as it was.
    if (!(error < oldError)) fail(E_FAIL, "No orientation near this one fits the control points better.");
    camera = withPose(pose);
}

}  // namespace vexa
