// In the epipolar plane a place has the same row in both images, and its height is a difference in x.
#include <vexa/camera.h>
#include <vexa/xforms.h>

#include "platform/com/variant.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "sensor/satellite/frame_matrix.h"
#include "sensor/satellite/test_flight.h"
#include "xform/through.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace vexa {
namespace {

// One side of a stereo pair as a caller passes it: the way from the image to the ground, and the
// extent of the pixels in image coordinates, where rows run towards negative y.
struct Image {
    Ref<IGeodataXform> xform;
    Ref<IEnvelope> extent;
};

// A satellite's line scanner. A stereo pair has two of these with opposite pitch, one looking ahead and one looking
// back.
Image scene(double latitude, double longitude, double pitch) {
    const auto scanner = transformOf(Flight{latitude, longitude, pitch}.scene());
    // The pairs are built from the polynomials fitted to the scanner, not from the scanner itself.
    Ref<IGeodataXform> polynomials;
    check(scanner->CreateRPCXform(polynomials.out()));
    // Pixel centres lie at whole numbers, so the extent reaches half a pixel beyond the outer
    // centres. With 100 rows the last centre would be at y = -99 and the edge at 0.5 - 100 =
    // -99.5.
    return {polynomials, newEnvelope({-0.5, 0.5 - rows, columns - 0.5, 0.5})};
}
Image photo(WKSPointZ position, double omega, double phi, double kappa, double focalLength) {
    const auto camera = create<IFrameXform5>(classes::FrameXform);
    // The six numbers put the middle of the film at the middle of the image: columns 0 to 3999
    // lead to x = -20 to 19.99, rows 0 to -2999 to y = 15 to -14.99.
    check(camera->DefineInteriorOrientation(TransformForward,
                                            Variant(std::vector<double>{-20, 0.01, 0, 15, 0, 0.01}).get()));
    check(camera->put_FocalLength(focalLength));
    check(camera->PutOrientationAngles(omega, phi, kappa, VARIANT_TRUE));
    check(camera->putref_SensorPosition(newPoint({position.x, position.y}, position.z).get()));
    check(camera->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
    check(camera->put_AverageZ(300));
    return {camera, newEnvelope({-0.5, -2999.5, 3999.5, 0.5})};
}

// An EpipolarXform models one image only, so a pair takes two of them.
struct Pair {
    Ref<IEpipolarXform3> first, second;
};
// Hands back the plain HRESULT, so that tests can also expect a refusal.
HRESULT define(const Ref<IEpipolarXform3>& xform, const Image& a, const Image& b, bool first, ISpatialReference* map) {
    const VARIANT_BOOL one = first ? VARIANT_TRUE : VARIANT_FALSE;
    // The choice of method decides more than the map: EpipolarXform asks for refined rows in the
    // Ex form and for none in the short one.
    return map ? xform->DefineFromStereoPairEx(a.xform.get(), a.extent.get(), b.xform.get(), b.extent.get(), map, one)
               : xform->DefineFromStereoPair(a.xform.get(), a.extent.get(), b.xform.get(), b.extent.get(), one);
}
// Both sides get the images in the same order and differ in the flag alone. That is what puts them
// into one common plane.
Pair pairOf(const Image& a, const Image& b, ISpatialReference* map = nullptr) {
    Pair pair{create<IEpipolarXform3>(classes::EpipolarXform), create<IEpipolarXform3>(classes::EpipolarXform)};
    EXPECT_EQ(define(pair.first, a, b, true, map), S_OK);
    EXPECT_EQ(define(pair.second, a, b, false, map), S_OK);
    return pair;
}
std::vector<double> numbersOf(HRESULT (IEpipolarXform::*getter)(VARIANT*), const Ref<IEpipolarXform3>& xform) {
    Variant value;
    check((xform.get()->*getter)(value.out()));
    const auto numbers = elementsOf<double>(arrayOf(value.get()));
    return {numbers.begin(), numbers.end()};
}
// Forward leads from the ground to the plane, reverse from the plane back to the ground at the
// height in z.
WKSPointZ moved(const Ref<IEpipolarXform3>& xform, WKSPointZ point,
                vexaTransformDirection direction = TransformForward) {
    check(xform.query<IGeodataXform2>()->Transform3D(direction, 1, &point));
    return point;
}

// Checks places up to `reach` map units around the centre of the pair, at heights up to `relief` above and below.
void expectRowsMatch(const Pair& pair, double reach, double relief, double cells) {
    const std::vector<double> centre = numbersOf(&IEpipolarXform::get_CenterPoint, pair.first);
    // The centres are compared exactly, because both sides must describe the same plane and not
    // just a similar one.
    ASSERT_EQ(centre, numbersOf(&IEpipolarXform::get_CenterPoint, pair.second));
    double cell = 0, step = 0;
    ASSERT_EQ(pair.first->get_Resolution(&cell), S_OK);
    ASSERT_EQ(pair.first->get_ElevationResolution(&step), S_OK);
    WKSPoint flat{centre[0] + reach, centre[1] - reach};  // one height for both images
    ASSERT_EQ(pair.second->Transform(TransformForward, 1, &flat), S_OK);
    // The plain two-dimensional way has no z, so there and back must assume the same height for
    // the point to return to its start.
    ASSERT_EQ(pair.second->Transform(TransformReverse, 1, &flat), S_OK);
    EXPECT_NEAR(flat.x, centre[0] + reach, 0.01 * cell);
    EXPECT_NEAR(flat.y, centre[1] - reach, 0.01 * cell);
    // Five by five places at half steps: a reach of 8000 gives offsets of -8000, -4000, 0, 4000
    // and 8000.
    for (int x = -2; x <= 2; ++x)
        for (int y = -2; y <= 2; ++y) {
            double parallax[3];
            for (int level = 0; level < 3; ++level) {
                const WKSPointZ place{centre[0] + x * reach / 2, centre[1] + y * reach / 2,
                                      centre[2] + (level - 1) * relief};
                const WKSPointZ a = moved(pair.first, place), b = moved(pair.second, place);
                // The tolerance is in cells: satellites are allowed 0.02, while rotated cameras
                // must agree almost to rounding.
                EXPECT_NEAR(a.y, b.y, cells * cell) << x << ' ' << y << ' ' << level;
                parallax[level] = (a.x - b.x) / cell;
                // The way back needs the height, which b still carries in z.
                const WKSPointZ back = moved(pair.second, b, TransformReverse);
                EXPECT_NEAR(back.x, place.x, 0.01 * cell);
                EXPECT_NEAR(back.y, place.y, 0.01 * cell);
            }
            // One cell of parallax stands for `step` of height. With a relief of 500 and a step of
            // 2, the outer levels lie 1000 apart and must differ by 500 cells, give or take 50.
            // The sign is left open because it depends on the order of the images.
            EXPECT_NEAR(std::fabs(parallax[2] - parallax[0]), 2 * relief / step, 0.2 * relief / step);
        }
}

TEST(EpipolarXform, BringsTheRowsOfSatelliteImagesTogether) {
    // One scanner is 2.7 degrees south of latitude 40 and the other 2.7 degrees north of it, with
    // opposite pitch, so both see the same ground.
    const Image ahead = scene(37.3, 10, 20), back = scene(42.7, 10.02, -20);
    const Pair pair = pairOf(ahead, back);
    expectRowsMatch(pair, 8000, 500, 0.02);
    expectRowsMatch(pairOf(back, ahead), 8000, 500, 0.02);
    const auto map = newReference(SpatialReference::fromCode(32633, SpatialReference::ellipsoidalHeights));
    expectRowsMatch(pairOf(ahead, back, map.get()), 8000, 500, 0.02);
    // The limits of height are kept by the sensor inside the chain, so this value goes to it and
    // is read back from it.
    const auto heights = pair.second.query<ISensorXform2>();
    double low = 0;
    ASSERT_EQ(heights->put_MinimumZ(123), S_OK);
    ASSERT_EQ(heights->get_MinimumZ(&low), S_OK);
    EXPECT_EQ(low, 123);
    checkPersisted(pair.second);
    // Loaded planes show the ground at one height, too, and not that of the sensor's elevation model.
    for (const Ref<IUnknown>& loaded : {fromRecord(recordOf(pair.first.get())), fromXml(toXml(pair.first.get()))}) {
        Ref<IGeodataXform> sensor;
        ASSERT_EQ(loaded.query<IEpipolarXform>()->get_GeodataXform(sensor.out()), S_OK);
        // Starts as true, so that the check fails if the getter writes nothing.
        VARIANT_BOOL followsGround = VARIANT_TRUE;
        ASSERT_EQ(innerXform<ISensorXform>(sensor.get()).query<IRasterXform3>()->get_ApplyDEM(&followsGround), S_OK);
        EXPECT_FALSE(followsGround);
    }
}

TEST(EpipolarXform, TurnsCamerasUntilTheirRowsMatch) {
    // Position, flying height, all three angles and focal length differ, so matching rows need
    // both a rotation and a common scale.
    const Image left = photo({500000, 5400000, 1500}, 3, -4, 20, 50),
                right = photo({500400, 5400120, 1560}, -2, 5, 14, 48);
    const Pair pair = pairOf(left, right);
    expectRowsMatch(pair, 150, 80, 1e-6);
    expectRowsMatch(pairOf(right, left), 150, 80, 1e-6);

    // Cameras whose film's z axis points along the view (positive polarity).
    const Image ahead = photo({500000, 5400000, 1500}, 183, -4, 20, 50),
                beside = photo({500400, 5400120, 1560}, 178, 5, 14, 48);
    // Omega is the earlier angle plus 180 degrees (3 becomes 183, -2 becomes 178), which turns the
    // z axis over.
    for (const Image& image : {ahead, beside}) check(image.xform.query<IFrameXform>()->put_Polarity(1));
    expectRowsMatch(pairOf(ahead, beside), 150, 80, 1e-6);

    // A camera in a chain that leads to the next UTM zone is still found.
    const auto chain = create<ICompositeXform>(classes::CompositeXform);
    const auto nextZone = create<ICoordinateXform>(classes::CoordinateXform);
    check(nextZone->putref_InputSpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
    check(nextZone->putref_SpatialReference(newReference(SpatialReference::fromCode(32632)).get()));
    // The camera comes first: points go from the image to zone 33 and from there to zone 32.
    check(chain->Add(left.xform.get()));
    check(chain->Add(nextZone.get()));
    expectRowsMatch(pairOf({chain, left.extent}, right), 100, 80, 1e-6);

    // For a frame camera the matrix is exact.
    VARIANT_BOOL ready = VARIANT_FALSE;
    ASSERT_EQ(pair.second->get_FrameMatrixReady(&ready), S_OK);
    EXPECT_TRUE(ready);
    FrameMatrix matrix;
    std::ranges::copy(numbersOf(&IEpipolarXform::get_TransformMatrix, pair.second), matrix.values.begin());
    // The matrix alone must lead from the ground to the same point of the plane as the sensor and
    // the plane's transform do in two steps.
    const WKSPointZ place{500150, 5400100, 333}, seen = moved(pair.second, place);
    EXPECT_NEAR(matrix(place).x, seen.x, 1e-4);
    EXPECT_NEAR(matrix(place).y, seen.y, 1e-4);
    checkPersisted(pair.first);
}

TEST(EpipolarXform, FitsMatricesOverAreas) {
    const Pair pair = pairOf(scene(37.3, 10, 20), scene(42.7, 10.02, -20));
    const std::vector<double> centre = numbersOf(&IEpipolarXform::get_CenterPoint, pair.first);
    const Ref<IEnvelope> area = newEnvelope({centre[0] - 3000, centre[1] - 3000, centre[0] + 3000, centre[1] + 3000});
    const WKSPointZ place{centre[0] + 500, centre[1] - 900, centre[2] + 50}, seen = moved(pair.first, place);
    const auto expectFit = [&](const auto& compute) {
        Variant numbers;
        // No outcome writes -5: a fit gives zero or more, a failure -1 or -2. So the check below
        // also shows that the value was set.
        double rms = -5;
        ASSERT_EQ(compute(numbers.out(), &rms), S_OK);
        EXPECT_GE(rms, 0);
        EXPECT_LT(rms, 2);
        FrameMatrix matrix;
        std::ranges::copy(elementsOf<double>(arrayOf(numbers.get())), matrix.values.begin());
        // Two map units are allowed here, as a perspective matrix can only approximate a line
        // scanner.
        EXPECT_NEAR(matrix(place).x, seen.x, 2);
        EXPECT_NEAR(matrix(place).y, seen.y, 2);
    };
    expectFit([&](VARIANT* m, double* rms) { return pair.first->ComputeExtentFrameMatrix(area.get(), m, rms); });
    expectFit(
        [&](VARIANT* m, double* rms) { return pair.first->ComputeFrameMatrix(pair.first.get(), area.get(), m, rms); });
    expectFit([&](VARIANT* m, double* rms) {
        return pair.first->ComputePairFrameMatrix(area.get(), pair.second.get(), area.get(), m, rms);
    });
    Variant none;
    double rms = 0;

    // Other threads go on moving points at the pair's one height.
    Ref<IGeodataXform> sensor;
    ASSERT_EQ(pair.first->get_GeodataXform(sensor.out()), S_OK);
    // This is the model that the pair itself uses, not a copy, so a switch made by a computation
    // would show here.
    const auto model = innerXform<ISensorXform>(sensor.get()).query<IRasterXform3>();
    std::atomic<bool> end = false;
    // A plain int will do: the viewer alone changes it, and it is read after the join.
    int onGround = 0;
    std::thread viewer([&] {
        while (!end) {
            VARIANT_BOOL followsGround = VARIANT_FALSE;
            EXPECT_EQ(model->get_ApplyDEM(&followsGround), S_OK);
            onGround += followsGround ? 1 : 0;
        }
    });
    for (int i = 0; i < 50; ++i) {
        Variant matrix;
        // EXPECT and not ASSERT, since leaving the test early would destroy a thread that can
        // still be joined, and that ends the program.
        EXPECT_EQ(pair.first->ComputeExtentFrameMatrix(area.get(), matrix.out(), &rms), S_OK);
    }
    end = true;
    viewer.join();
    EXPECT_EQ(onGround, 0);

    // No sample of the other image falls into this area, so the fit has too few points, which the
    // error of -1 tells.
    const Ref<IEnvelope> elsewhere = newEnvelope({0, 0, 10, 10});
    EXPECT_EQ(pair.first->ComputePairFrameMatrix(elsewhere.get(), pair.second.get(), area.get(), none.out(), &rms),
              E_FAIL);
    EXPECT_EQ(rms, -1);
}

TEST(EpipolarXform, RefusesWhatMakesNoPair) {
    const Image camera = photo({500000, 5400000, 1500}, 0, 0, 0, 50), satellite = scene(37.3, 10, 20);
    const auto xform = create<IEpipolarXform3>(classes::EpipolarXform);
    WKSPoint point{1, 1};
    EXPECT_EQ(xform->Transform(TransformForward, 1, &point), E_PENDING);
    EXPECT_EQ(define(xform, camera, satellite, true, nullptr), E_INVALIDARG);
    // The cameras are half a metre apart, which is too short a baseline.
    EXPECT_EQ(define(xform, camera, photo({500000, 5400000.5, 1500}, 0, 0, 0, 50), true, nullptr), E_FAIL);
    // One camera is straight above the other, so the baseline runs along the view and no rotation
    // can look at right angles to it.
    EXPECT_EQ(define(xform, camera, photo({500000, 5400000, 1800}, 0, 0, 0, 50), true, nullptr), E_FAIL);
    // The two scenes are far apart and have no ground in common.
    EXPECT_EQ(define(xform, satellite, scene(-20, 10, 0), true, nullptr), E_INVALIDARG);
    Ref<IGeodataXform> sensor;
    // None of the refused pairs may have left a sensor behind.
    ASSERT_EQ(xform->get_GeodataXform(sensor.out()), S_OK);
    EXPECT_FALSE(sensor);
}

}  // namespace
}  // namespace vexa
