/*
 * Checks the lens polynomial, the conversion between rotations and angles, and the whole way of a
 * prepared camera between pixels and map. The camera tests share one synthetic aerial camera and
 * one grid of pixels. Each point carries its height in z, which toMap and toImage need as input,
 * while x and y are replaced in place. Points that can't be seen or reached become NaN.
 */
#include "sensor/camera/prepared_camera.h"

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "xform/control_points.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

// The 6e-6 mm allowed for the round trip are a thousandth of a pixel of 0.006 mm.
TEST(KonradyLens, UndoesItselfWhicheverWayItIsTold) {
    const KonradyLens::Terms terms{0, -8e-6, 3e-10,
                                   0, 2e-6,  -1e-6};  // about 20 pixels in the corners of a 36 x 24 mm film
    const Box2 frame{-18, -12, 18, 12};
    for (const bool adds : {true, false}) {
        const KonradyLens lens(terms, adds, frame, 0.006);
        double most = 0;
        const KonradyLens other(lens.inverse(), adds, frame, 0.006);
        for (double x = -18; x <= 18; x += 3)
            for (double y = -12; y <= 12; y += 3) {
                const Coord bent = lens.distorted({x, y}), back = lens.undistorted(bent);
                EXPECT_NEAR(back.x, x, 6e-6);
                EXPECT_NEAR(back.y, y, 6e-6);
                most = std::max(most, std::hypot(bent.x - x, bent.y - y));
                // The fitted inverse polynomial undoes the distortion to a twentieth of a pixel.
                const Coord against = adds ? other.distorted(bent) : other.undistorted(back);
                const Coord wanted = adds ? Coord{x, y} : bent;
                EXPECT_NEAR(against.x, wanted.x, 3e-4);
                EXPECT_NEAR(against.y, wanted.y, 3e-4);
            }
        // Shows that the lens really bends: 0.05 mm are about eight pixels.
        EXPECT_GT(most, 0.05);
        // A point far outside the frame is expected to come back unchanged.
        const Coord outside = lens.distorted({500, 500});
        EXPECT_EQ(outside.x, 500);
    }
}

// The lens goes on beyond its frame if that is only an estimate. With the second term it folds back just behind the
// corners.
TEST(KonradyLens, ShowsNothingTwice) {
    const Box2 frame{-10, -8, 10, 8};
    for (const bool endsAtFrame : {true, false})
        for (const bool adds : {false, true})
            for (const double k1 : {8e-4, adds ? -8e-4 : 1.8e-3}) {
                const KonradyLens lens({0, k1, 0, 0, 1e-5, 0}, adds, frame, 0.01, endsAtFrame);
                for (const double beyond : {1.01, 1.05, 1.2, 3.0, 30.0})
                    for (const Coord edge : {Coord{10, 0}, {0, -8}}) {
                        // Starts from the undistorted place of a point on the frame's edge and
                        // goes outwards along the same line. Whatever lies further out must not
                        // land inside the frame again, or a place beside the view would appear in
                        // the image.
                        const Coord within = lens.undistorted(edge);
                        const Coord seen = lens.distorted({within.x * beyond, within.y * beyond});
                        EXPECT_FALSE(frame.contains(seen)) << k1 << ": " << seen.x << ", " << seen.y;
                    }
            }
}

TEST(FrameCamera, AnglesComeBack) {
    for (const bool clockwise : {true, false}) {
        // Phi is within 90 degrees, so the same three angles must return and not an equivalent
        // triple. Kappa lies beyond 90 and needs the right quadrant.
        const OrientationAngles angles = anglesOf(rotationOf(12, -34, 156, clockwise), clockwise);
        EXPECT_NEAR(angles.omega, 12, 1e-12);
        EXPECT_NEAR(angles.phi, -34, 1e-12);
        EXPECT_NEAR(angles.kappa, 156, 1e-12);
    }
}

PreparedCamera camera() {
    PreparedCamera all;
    all.camera.position = {500000, 5200000, 1800};
    all.camera.rotation = rotationOf(3, -5, 40, true);
    all.camera.focalLength = 0.035;
    all.camera.principalPoint = {1e-4, -2e-4};
    const double pixel = 6e-6;
    // These are the lens terms of the first test, in metres instead of millimetres: -8e-6 per mm²
    // becomes -8 per m², and 3e-10 per mm⁴ becomes 300. The frame is the film relative to the
    // principal point, so its left edge is -0.018 - 0.0001 = -0.0181.
    all.camera.lens = KonradyLens({0, -8, 300, 0, 2e-3, -1e-3}, true, {-0.0181, -0.0118, 0.0179, 0.0122}, pixel);
    const auto interior = create<IPolynomialXform>(classes::PolynomialXform);
    // Constant, column and negated row: pixel 3000, -2000 gives -0.018 + 3000 * 6e-6 = 0 and 0.012
    // - 2000 * 6e-6 = 0, the middle of the film.
    const std::vector<double> x{-0.018, pixel, 0}, y{0.012, 0, pixel};
    const Variant table = tableOf({x, y});
    check(interior->DefineFromCoefficients(&table.get(), nullptr, 1));
    all.interior = PlaneXform(interior.get());
    return all;
}

// Nine rows of nine columns. The heights run from 300 to 306, so the ground isn't flat.
std::vector<WKSPointZ> pixels() {
    std::vector<WKSPointZ> all;
    for (int row = 0; row <= 4000; row += 500)
        for (int column = 0; column <= 6000; column += 750)
            all.push_back({column * 1.0, -row * 1.0, 300.0 + column % 7});
    return all;
}

void expectBack(const PreparedCamera& camera, double within = 1e-3) {
    const std::vector<WKSPointZ> given = pixels();
    std::vector<WKSPointZ> points = given;
    camera.toMap(points);
    // Point 40 is the middle pixel, column 3000. If toMap left the points alone, the round trip
    // would succeed but this check would fail.
    EXPECT_NEAR(points[40].x, 500000, 1500);
    camera.toImage(points);
    for (size_t i = 0; i < points.size(); ++i) {
        EXPECT_NEAR(points[i].x, given[i].x, within);
        EXPECT_NEAR(points[i].y, given[i].y, within);
        EXPECT_EQ(points[i].z, given[i].z);
    }
}

TEST(FrameCamera, ImageAndMapLeadToEachOther) {
    PreparedCamera plain = camera();
    expectBack(plain);
    PreparedCamera rolling = plain;
    rolling.camera.shutter = FrameCamera::RollingShutter{4001, {1.5, -0.5, 0.1, 0.0005, -0.0003, 0.001}};
    expectBack(rolling);
    // A rolling shutter without movement gives the same result as no rolling shutter.
    rolling.camera.shutter->rates = {};
    std::vector<WKSPointZ> a = pixels(), b = a;
    plain.toMap(a);
    rolling.toMap(b);
    // Not exactly equal, because poseAt takes the rotation apart and builds it again for rows
    // other than the middle one.
    for (size_t i = 0; i < a.size(); ++i) ASSERT_NEAR(a[i].x, b[i].x, 1e-6);
    PreparedCamera air = plain;
    air.camera.atmosphere = FrameCamera::Atmosphere{6378137, 300};
    expectBack(air, 0.01);
}

TEST(FrameCamera, SeesNothingBehindItself) {
    const PreparedCamera looking = camera();
    // The camera is at 1800. The first place is 700 m above it and the second 1500 m below.
    std::vector<WKSPointZ> points{{500000, 5200000, 2500}, {500000, 5200000, 300}};
    looking.toImage(points);
    EXPECT_TRUE(std::isnan(points[0].x));
    EXPECT_FALSE(std::isnan(points[1].x));
    // A plane at 5000 lies above the camera, and a ray that points down never meets it.
    std::vector<WKSPointZ> pixel{{3000, -2000, 5000}};
    looking.toMap(pixel);
    EXPECT_TRUE(std::isnan(pixel[0].x));
}

TEST(FrameCamera, FindsItsPlaceFromControlPoints) {
    const PreparedCamera real = camera();
    std::vector<WKSPointZ> map = pixels();
    std::vector<Coord> image;
    // The pixels must be copied first, since toMap overwrites them with map coordinates.
    for (const WKSPointZ& p : map) image.push_back({p.x, p.y});
    real.toMap(map);
    PreparedCamera guess = real;
    // The start is off by 80, 50 and 50 m, and by 1, 1 and 3 degrees.
    guess.camera.position = {500080, 5199950, 1750};
    guess.camera.rotation = rotationOf(2, -4, 43, true);
    guess.resect(map, image);
    for (size_t axis = 0; axis < 3; ++axis) EXPECT_NEAR(guess.camera.position[axis], real.camera.position[axis], 1e-3);
    for (size_t i = 0; i < 9; ++i) EXPECT_NEAR(guess.camera.rotation[i], real.camera.rotation[i], 1e-6);
    PreparedCamera exact = real;
    const std::vector<WKSPointZ> one(4, map[0]);
    EXPECT_THROW(exact.resect(one, std::vector<Coord>(4, {5, 5})), Failure);  // one place can't determine six unknowns
}

}  // namespace
}  // namespace vexa
