/*
 * Works out how one image of a stereo pair is laid into a plane in which both images have matching
 * rows and height shows as a difference in x. The entry point at the end checks the extents and
 * chooses the way by the kind of both sensors. Satellite images and line scanners keep their
 * sensor model, led to a common map, and get a plane on top. Frame cameras are replaced by ideal
 * ones turned towards the line between them. A call yields one side, so the parts that both sides
 * share are computed from the whole pair each time.
 */
#include "sensor/satellite/epipolar_setup.h"

#include <vexa/camera.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/core/record.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/vector3.h"
#include "xform/control_points.h"
#include "xform/transform_chain.h"

namespace vexa {
namespace {

// At a shorter distance the two positions count as one, since the line between them would have no
// dependable direction.
constexpr double leastBaseline = 1;  // in units of the map

SpatialReference referenceOfGround(const StereoImage& image) {
    return systemOf(referenceBehind(*image.xform, TransformForward).get());
}

// ---- images of satellites and airborne line scanners

SpatialReference utmOfScene(const std::array<StereoImage, 2>& images) {
    // Averages the ground below both image centres. For longitudes 179 and -179 the remainder of
    // -358 is 2, so the mean is 179 + 1 = 180, where a plain average would give 0.
    Coord middle{};
    for (const StereoImage& image : images) {
        const Coord centre = image.extent.centre();
        // A middle height is good enough, because the place serves only to choose the zone.
        std::vector<WKSPointZ> place{{centre.x, centre.y, heightsOf(image.xform.get()).middle()}};
        moveThrough(*image.xform, TransformForward, place);
        const Coord at =
            Projection(referenceOfGround(image), SpatialReference::fromCode(4326)).apply(Coord{place[0].x, place[0].y});
        // Keeps the second longitude within 180 degrees of the first, so that the mean is right at the date line.
        if (&image == &images[0]) middle = at;
        else middle = {middle.x + std::remainder(at.x - middle.x, 360.0) / 2, (middle.y + at.y) / 2};
    }
    // The sum is not finite if either image gave NAN, so one test covers both images and both
    // coordinates.
    if (!std::isfinite(middle.x + middle.y)) fail(E_INVALIDARG, "An image doesn't see the ground.");
    return utmAt(middle);
}

// The image with a transform that ends in `map`. A coordinate transform is appended where the sensor's own map is
// another one.
StereoImage inMap(const StereoImage& image, const SpatialReference& map) {
    SpatialReference ownReference = referenceOfGround(image);
    // With the same map there is nothing to append. The transform is still copied, so the caller's
    // own isn't shared.
    if (ownReference.sameAs(map)) return {copyOf(image.xform), image.extent};
    // Sensor models have ellipsoidal heights.
    if (!ownReference.verticalCode()) ownReference = ownReference.withVertical(SpatialReference::ellipsoidalHeights);
    const auto toMap = create<ICoordinateXform>(classes::CoordinateXform);
    check(toMap->putref_InputSpatialReference(newReference(ownReference).get()));
    check(toMap->putref_SpatialReference(newReference(map).get()));
    // Heights are converted only when the map has a height system of its own that differs.
    // Otherwise they pass through unchanged.
    if (map.verticalCode() && !sameHeights(ownReference, map))
        check(toMap.query<IVCSXform>()->put_UseVCS(VARIANT_TRUE));
    const auto chain = create<ICompositeXform>(classes::CompositeXform);
    // The order matters: the sensor leads to its own map first, and the second transform starts
    // from there.
    check(chain->Add(copyOf(image.xform).get()));
    check(chain->Add(toMap.get()));
    return {chain, image.extent};
}

// The common plane for airborne line scanners, whose rows already match: a scale and shift without rotation. The second
// image is shifted so that the centre of the ground coincides with that in the first.
Affine levelPlane(const StereoView& pair, size_t chosen) {
    const double cell = pair.resolution(), height = pair.height();
    // Pixel (0, 0) of the first image fixes the origin for both sides, so that their planes can be
    // compared.
    std::vector<WKSPointZ> corner{{0, 0, height}};
    moveThrough(*pair.image(0).xform, TransformForward, corner);
    Affine plane{cell, 0, corner[0].x, 0, cell, corner[0].y};
    // If the centre lies at x = 520 in the first image and 500 in the second, the second plane
    // moves by 20 cells and both give the same place. The rows are aligned in the same way.
    if (chosen == 1) {
        std::vector<WKSPointZ> a{pair.centre()}, b = a;
        moveThrough(*pair.image(0).xform, TransformReverse, a);
        moveThrough(*pair.image(1).xform, TransformReverse, b);
        plane.c += cell * (a[0].x - b[0].x);
        plane.f += cell * (a[0].y - b[0].y);
    }
    if (!std::isfinite(plane.c + plane.f)) fail(E_INVALIDARG, "The images don't see the middle of their ground.");
    return plane;
}

EpipolarSide fromSatellites(const std::array<StereoImage, 2>& images, size_t chosenImage, ISpatialReference* wanted,
                            bool refine) {
    SpatialReference map = systemOf(wanted);
    // The wanted map comes first, then that of the first image with a projected one, then a UTM
    // zone. A map found in one round stops the next from replacing it.
    for (const StereoImage& image : images)
        if (!map.isKnown() && referenceOfGround(image).isProjected()) map = referenceOfGround(image);
    if (!map.isKnown()) map = utmOfScene(images);
    // Both images have to end in the same map before they are compared, as the pair works with
    // ground coordinates of the two together.
    const StereoView pair(inMap(images[0], map), inMap(images[1], map));

    EpipolarSide model;
    const WKSPointZ centre = pair.centre();
    model.sensor = pair.image(chosenImage).xform;
    // The step in height starts as the size of a cell. Line scanners keep that, and the other
    // images get their own below.
    model.resolution = model.heightResolution = pair.resolution();
    model.centre = {centre.x, centre.y, centre.z};
    const Ref<ISpatialReference> reference = newReference(map);
    Affine plane;
    // Looks inside the transform, because inMap() may have put the scanner into a chain.
    if (innerXform<IADSXform>(model.sensor.get())) {
        plane = levelPlane(pair, chosenImage);
        model.plane = affineXform(plane, reference.get());
    } else {
        const EpipolarGeometry geometry = pair.geometry();
        model.heightResolution = pair.heightStep();
        plane = pair.plane(chosenImage, geometry);
        // The refinements change only the second image. The first stays as it is and serves as the
        // reference, so two separate calls still fit together.
        if (refine && chosenImage == 1) plane = pair.sheared(plane, geometry);
        model.plane = affineXform(plane, reference.get());
        if (refine && chosenImage == 1) {
            const auto [from, to] = pair.corrected(pair.plane(0, geometry), plane);
            const auto bent = create<IPolynomialXform>(classes::PolynomialXform);
            // A polynomial of second order takes over only if there are points and the fit
            // succeeds. Otherwise the affine plane set above remains.
            if (!from.empty() && bent->DefineFromControlPoints(newPoints(from).get(), newPoints(to).get(), 2) == S_OK) {
                check(bent->putref_SpatialReference(reference.get()));
                model.plane = bent;
            }
        }
    }
    try {
        // The projection leads from the ground to the image's pixels, so the plane has to follow
        // it to reach the common plane.
        model.matrix = pair.projection(chosenImage).matrix.followedBy(plane);
    } catch (const Failure&) {}  // the matrix is optional: it only describes the same geometry in another way
    return model;
}

// ---- cameras

struct Camera {
    // Taken from inside the image's transform, which may be a chain. The remaining members
    // describe this camera and not the chain.
    Ref<IFrameXform5> frame;
    Vector3 position{}, axis{};         // the axis points against the view
    double focalLength = 0, pixel = 0;  // on the film
    Box2 extent;                        // in the camera's own image
};

Camera cameraOf(const StereoImage& image) {
    Camera camera{innerXform<IFrameXform5>(image.xform.get())};
    std::array<double, 9> rotation{};
    Ref<IPoint> position;
    Ref<IGeodataXform> interior;
    check(camera.frame->QueryExteriorOrientation(rotation.data()));
    check(camera.frame->get_SensorPosition(position.out()));
    check(camera.frame->get_InteriorOrientation(interior.out()));
    check(camera.frame->get_FocalLength(&camera.focalLength));
    int32_t polarity = -1;
    check(camera.frame->get_Polarity(&polarity));
    if (!position || !interior) fail(E_INVALIDARG, "A camera has no position or no interior orientation.");
    check(position->QueryCoords(&camera.position[0], &camera.position[1]));
    check(position->get_Z(&camera.position[2]));
    // The last three numbers of the rotation are the camera's third axis. A polarity of -1 keeps
    // its direction and 1 reverses it, so that the axes of both cameras can be compared.
    camera.axis = scaled({rotation[6], rotation[7], rotation[8]}, -polarity);
    const Coord c = image.extent.centre();
    // The centre and its neighbours to the right and above are moved onto the film. Steps of 0.006
    // and 0.008 give a pixel of 0.003 + 0.004 = 0.007.
    std::array<Coord, 3> film{c, Coord{c.x + 1, c.y}, Coord{c.x, c.y + 1}};
    moveThrough(*interior, TransformForward, film);
    for (size_t i = 1; i < 3; ++i) camera.pixel += std::hypot(film[i].x - film[0].x, film[i].y - film[0].y) / 2;
    // Written as a negation so that NAN is refused as well.
    if (!(camera.pixel > 0 && camera.focalLength > 0)) fail(E_INVALIDARG, "A camera has no focal length or no pixels.");

    // Makes the transform compute the mean height of its ground.
    check(image.xform->TransformExtent(TransformForward, newEnvelope(image.extent).get()));
    // The camera may stand in a chain with other transforms that lead to another map.
    camera.extent = image.extent;
    if (!sameObject(camera.frame.get(), image.xform.get())) {
        // The extent goes through the whole chain to its outer map, from there into the camera's
        // map, and back through the camera alone. The result is in the camera's own pixels.
        const Ref<IEnvelope> ground = newEnvelope(boxThrough(*image.xform, TransformForward, image.extent),
                                                  referenceBehind(*image.xform, TransformForward).get());
        const Box2 own = boxIn(ground.get(), referenceBehind(*camera.frame, TransformForward).get());
        camera.extent = boxThrough(*camera.frame, TransformReverse, own);
    }
    return camera;
}

// An ideal camera at the same place, without lens distortion, with another rotation and pixel size. Its image begins at
// (0, 0), and y is negative below.
Ref<IFrameXform5> turnedCamera(const Camera& original, const std::array<double, 9>& rotation, double focalLength,
                               double pixel, double height) {
    // The copy keeps the position and the map, which the steps below don't touch.
    const auto camera = copyOf(original.frame);
    // These settings leave a plain central projection. With any bending left, a ground point would
    // not fall on the same row in both turned images, and a single matrix could not describe the
    // camera.
    check(camera->put_CurvatureAndRefraction(VARIANT_FALSE));
    check(camera->putref_PrincipalPoint(newPoint({0, 0}, 0.0).get()));
    check(camera->put_Konrady(VARIANT_FALSE));
    check(camera->put_KonradyParameters(Variant(std::vector<double>(6)).get()));
    check(camera->putref_FilmCorrection(nullptr));
    check(camera->put_RollingShutter(VARIANT_FALSE));
    // Matches the rotation that is passed in, whose third axis points against the view.
    check(camera->put_Polarity(-1));
    check(camera->put_FocalLength(focalLength));
    check(camera->put_ExteriorOrientation(Variant(std::vector<double>(rotation.begin(), rotation.end())).get()));
    // The numbers are the offset and the factors of x and y, first for the film's x and then for
    // its y. Pixel (10, 0) lies at film.x + 10 * pixel.
    const auto beginAt = [&](Coord film) {
        const std::vector<double> interior{film.x, pixel, 0, film.y, 0, pixel};
        check(camera->DefineInteriorOrientation(TransformForward, Variant(interior).get()));
    };
    // A provisional origin. Where the image begins is known only after its outline was seen
    // through the turned camera, and that already needs an interior orientation.
    beginAt({0, 0});
    std::vector<WKSPointZ> points = gridIn(original.extent, 16, height);
    const Box2& e = original.extent;
    for (const double x : {e.xMin, e.xMax})
        for (const double y : {e.yMin, e.yMax}) points.push_back({x, y, height});
    // The outline goes down to the ground through the old camera and up again through the new one,
    // at one mean height.
    moveThrough(*original.frame, TransformForward, points);
    moveThrough(*camera, TransformReverse, points);
    Box2 seen;
    // Points that miss the ground are left out, so that they don't spoil the box.
    for (const WKSPointZ& p : points)
        if (std::isfinite(p.x) && std::isfinite(p.y)) seen.add(Coord{p.x, p.y});
    if (seen.isEmpty()) fail(E_FAIL, "A camera doesn't see the ground across the line between the two.");
    // If the outline begins at x = -2000 with pixels of 0.006, the film offset becomes -12 and
    // that place gets x = 0. The highest y becomes zero in the same way, which leaves the rest
    // below it.
    beginAt({seen.xMin * pixel, seen.yMax * pixel});
    return camera;
}

EpipolarSide fromCameras(const std::array<StereoImage, 2>& images, size_t chosenImage) {
    // Both cameras are read whichever is chosen, since the rotation, focal length and pixel size
    // come from the two together.
    const std::array<Camera, 2> cameras{cameraOf(images[0]), cameraOf(images[1])};
    // Takes the map in which the cameras themselves stand, even if they are part of chains that
    // lead elsewhere.
    const SpatialReference map = referenceOfGround({cameras[0].frame, {}});
    if (!map.sameAs(referenceOfGround({cameras[1].frame, {}})))
        fail(E_INVALIDARG, "The cameras stand in different maps.");
    const Vector3 baselineVector = minus(cameras[1].position, cameras[0].position);
    const Vector3 axis = plus(unit(cameras[0].axis), unit(cameras[1].axis));
    const double baseline = lengthOf(baselineVector);
    // A negative product means more than 90 degrees between the views.
    if (!(dot(cameras[0].axis, cameras[1].axis) >= 0)) fail(E_FAIL, "The cameras look in different directions.");
    // Has to come before the division by the baseline below.
    if (!(baseline >= leastBaseline)) fail(E_FAIL, "Both images were taken from one place.");
    // For cameras that look straight down, with a sum of axes (0, 0, 2) and a baseline along (1,
    // 0, 0), the cross product is (0, 2, 0). That gives y = (0, 1, 0) and z = (0, 0, 1).
    const Vector3 x = scaled(baselineVector, 1 / baseline), across = cross(axis, x);
    // If the view runs along the baseline, the product vanishes and y would have no direction.
    if (!(lengthOf(across) > 1e-6)) fail(E_FAIL, "The cameras look along the line between them.");
    const Vector3 y = unit(across), z = cross(x, y);

    const StereoView pair({cameras[0].frame, cameras[0].extent}, {cameras[1].frame, cameras[1].extent});
    // The mean values go to both turned cameras. Different scales would keep the rows from
    // matching.
    const double focalLength = (cameras[0].focalLength + cameras[1].focalLength) / 2,
                 pixel = (cameras[0].pixel + cameras[1].pixel) / 2;
    std::array<Ref<IFrameXform5>, 2> turnedCameras;
    // Both are made even for one side, because the shift of the second image is measured against
    // the first. They share one rotation, with x along the baseline.
    for (size_t i = 0; i < 2; ++i)
        turnedCameras[i] = turnedCamera(cameras[i], {x[0], x[1], x[2], y[0], y[1], y[2], z[0], z[1], z[2]}, focalLength,
                                        pixel, pair.height());

    EpipolarSide model;
    const WKSPointZ centre = pair.centre();
    model.sensor = turnedCameras[chosenImage];
    model.baseline = baseline;
    model.resolution = pair.resolution();
    model.centre = {centre.x, centre.y, centre.z};
    const double cell = model.resolution,
                 heightAbove = (cameras[0].position[2] + cameras[1].position[2]) / 2 - pair.height();
    // This is the height that changes the difference in x by about one cell. At 1000 m above the
    // ground with a baseline of 500 m, a cell of 0.1 m gives 0.2 m.
    model.heightResolution = std::fabs(heightAbove) * cell / baseline;
    // The first image's origin is put on the centre of the ground. The second is shifted so that this centre coincides
    // with that in the first.
    Affine plane{cell, 0, centre.x, 0, cell, centre.y};
    // Each turned image begins at its own (0, 0), so rows as well as columns need a shift. The
    // same ground point is looked up in both, and the differences are added in cells.
    if (chosenImage == 1) {
        std::vector<WKSPointZ> a{centre}, b{centre};
        moveThrough(*turnedCameras[0], TransformReverse, a);
        moveThrough(*turnedCameras[1], TransformReverse, b);
        plane.c += cell * (a[0].x - b[0].x);
        plane.f += cell * (a[0].y - b[0].y);
        if (!std::isfinite(plane.c + plane.f)) fail(E_FAIL, "The cameras don't see the middle of their ground.");
    }
    model.plane = affineXform(plane, newReference(map).get());
    try {
        std::vector<WKSPointZ> ground;
        // Takes points at three heights, because points in one plane don't determine a projection
        // of space. At 1000 m above the ground the outer levels lie 250 m below and above the
        // mean.
        for (const double level : {-0.25, 0.0, 0.25})
            for (const WKSPointZ& p :
                 gridIn(cameras[chosenImage].extent, 5, pair.height() + level * std::fabs(heightAbove)))
                ground.push_back(p);
        moveThrough(*cameras[chosenImage].frame, TransformForward, ground);
        // The ground points are kept as one half of the fit, and the copy becomes their places in
        // the turned image.
        std::vector<WKSPointZ> seen = ground;
        moveThrough(*turnedCameras[chosenImage], TransformReverse, seen);
        std::vector<Coord> image;
        for (const WKSPointZ& p : seen) image.push_back({p.x, p.y});
        model.matrix = fitFrameMatrix(ground, image).matrix.followedBy(plane);
        // Comes after the fit, so that it stays unset when the fit fails.
        model.isExact = true;
    } catch (const Failure&) {}  // the matrix is optional: it only describes the same geometry in another way
    return model;
}

}  // namespace

EpipolarSide epipolarModel(const std::array<StereoImage, 2>& images, size_t chosenImage, ISpatialReference* map,
                           bool refine) {
    // The sensor may be inside a chain, so its kind is looked up there. One image of a kind isn't
    // enough, and a camera paired with a rational polynomial ends in the error below.
    const auto both = [&](const Guid& id) {
        return innerXform(images[0].xform.get(), id) && innerXform(images[1].xform.get(), id);
    };
    // An empty extent has no centre and no outline, on which both ways depend.
    for (const StereoImage& image : images)
        if (image.extent.isEmpty()) fail(E_INVALIDARG, "An image of the pair has no extent.");
    // Cameras stay in their own map, so neither the wanted map nor the refinement is passed on.
    if (both(IFrameXform::iid)) return fromCameras(images, chosenImage);
    if (both(IRPCXform::iid) || both(IADSXform::iid)) return fromSatellites(images, chosenImage, map, refine);
    fail(E_INVALIDARG,
         "A stereo pair takes two frame cameras, two images with rational polynomials or two of ADS scanners.");
}

}  // namespace vexa
