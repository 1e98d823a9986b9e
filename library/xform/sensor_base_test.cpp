/*
 * Checks the shared part of sensor models against ground whose height follows from a formula, so
 * that expected places can be calculated by hand. Three small models supply `move`, while the
 * heights, the search for the ground along a ray and the keeping of ground that was read come from
 * the base class. The ground reaches it through a raster that computes its cells on demand and
 * counts how often it is copied. That count is shared by all tests, so a test sets it to zero
 * before relying on it. A change to the raster's own fields shows after a setter of the transform,
 * such as `putref_DEM`, has dropped the ground.
 */
#include <vexa/xforms.h>

#include "platform/core/clone.h"
#include "platform/raster_core/block_planes.h"
#include "xform/xform_class.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

namespace vexa {
namespace {

// Ground that rises to the east by a fifth, with a step of 100 m at x = 500 and a narrow ridge in front of it.
double groundAt(double x) { return 100 + 0.2 * x + (x > 500 ? 100 : 0) + (x > 350 && x < 360 ? 80 : 0); }

// Stores no pixels: `Read` works out heights from the extent and size that are set at that moment.
// A reader can thus choose any grid with `put_Extent`, `put_Width` and `put_Height`, even one
// finer than the default cells of 1 m.
class Hillside final : public Object<Hillside, IRaster, IRasterProps, ClonedByAsking<Hillside>> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-0000000000A1"};
    Box2 extent{0, 0, 1000, 1000};
    int32_t width = 1000, height = 1000;
    // Both bounds are exclusive, so equal values mean that there is no lake, and infinite ones
    // leave the whole raster without heights.
    double lakeWest = 0, lakeEast = 0;  // there are no heights between
    Ref<ISpatialReference> reference;

    static inline int copies = 0;  // one for each read of the ground
    static inline std::atomic<bool> isBusy = false;
    // Fills this new copy from `other`. The flag is already set if a second thread gets here
    // before the first has cleared it, and the pause of 1 ms makes such an overlap likely enough
    // to be noticed. `copies` can be a plain integer because it is counted within that stretch.
    void takeFrom(IUnknown& other) {
        EXPECT_FALSE(isBusy.exchange(true)) << "it may complete itself just now";
        ++copies;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        isBusy = false;
        const auto same = implementation<Hillside>(&other);
        extent = same->extent;
        width = same->width;
        height = same->height;
        lakeWest = same->lakeWest;
        lakeEast = same->lakeEast;
        reference = same->reference;
    }
    // Ignores the corner that is asked for and lets the block begin at the raster's first cell.
    // Heights are those at cell centres: with 1 m cells, column 100 has its centre at x = 100.5
    // and gets 120.1.
    HRESULT Read(IPnt*, IPixelBlock* block) override {
        return guarded([&] {
            const GridGeometry grid = GridGeometry::divided(extent, width, height);
            const PlaneView<float> view = planeOf(block, 0).as<float>();
            for (int32_t row = 0; row < view.height; ++row)
                for (int32_t column = 0; column < view.width; ++column) {
                    const double x = grid.centreOf(column, row).x;
                    // The choice is made for the cell's centre, so a cell that straddles a shore
                    // is either wholly lake or wholly ground.
                    view.at(column, row) = static_cast<float>(x > lakeWest && x < lakeEast ? noHeight : groundAt(x));
                }
        });
    }
    HRESULT CreatePixelBlock(IPnt*, IPixelBlock**) override { return E_NOTIMPL; }
    HRESULT CreateCursor(IRasterCursor**) override { return E_NOTIMPL; }
    HRESULT get_ResampleMethod(rstResamplingTypes*) override { return E_NOTIMPL; }
    HRESULT put_ResampleMethod(rstResamplingTypes) override { return S_OK; }
    HRESULT get_Width(int32_t* value) override { return give(value, width); }
    HRESULT put_Width(int32_t value) override { return width = value, S_OK; }
    HRESULT get_Height(int32_t* value) override { return give(value, height); }
    HRESULT put_Height(int32_t value) override { return height = value, S_OK; }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, PT_F32); }
    HRESULT put_PixelType(rstPixelType) override { return S_OK; }
    HRESULT get_MapModel(IUnknown**) override { return E_NOTIMPL; }
    HRESULT put_MapModel(IUnknown*) override { return E_NOTIMPL; }
    // Leaves the caller's variant untouched; cells without a height are marked by `noHeight`
    // itself.
    HRESULT get_NoDataValue(VARIANT*) override { return S_OK; }
    HRESULT put_NoDataValue(VARIANT) override { return S_OK; }
    // Follows the size and extent as they are now, so a copy that was given another grid reports
    // the cells of that grid.
    HRESULT MeanCellSize(IPnt** size) override {
        return give(size, newPnt(extent.width() / width, extent.height() / height));
    }
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override { return give(integer, false); }
    HRESULT get_SpatialReference(ISpatialReference** out) override { return give(out, reference); }
    HRESULT put_SpatialReference(ISpatialReference*) override { return S_OK; }
    HRESULT get_Extent(IEnvelope** box) override { return give(box, newEnvelope(extent)); }
    HRESULT put_Extent(IEnvelope* box) override { return extent = boxOf(box), S_OK; }
};

// A distant sensor with parallel rays that lean to the east: a point 1 m higher appears `leaning` metres (0.5 by
// default) farther east in the image.
class LeaningXform final : public SensorXformClass<LeaningXform, IIdentityXform> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-0000000000A2"};
    static constexpr auto className = "LeaningXform";
    static constexpr Versions versions{1};
    struct State : SensorState {
        void fields(auto& a) { a("ConstantZ", constantZ); }
    };
    State state;
    // Points higher than `altitude` have no image. Both values are read anew in each `move`, so a
    // test can change them without dropping the ground.
    double altitude = 1e6, leaning = 0.5;
    // To the image x grows by `leaning * z`, to the map it shrinks by as much: at a height of 240
    // m, x = 100 becomes 220 and comes back to 100. Seen from the map, a ray therefore sinks
    // towards the east.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        for (WKSPointZ& p : points)
            p.x += p.z > altitude ? NAN : (direction == TransformForward ? -leaning : leaning) * p.z;
    }
};

// A sensor at a height of 110 m that looks east along slopes. The image's x is the slope of the ray.
class ValleyXform final : public SensorXformClass<ValleyXform, IIdentityXform> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-0000000000A4"};
    static constexpr auto className = "ValleyXform";
    static constexpr Versions versions{1};
    struct State : SensorState {
        void fields(auto& a) { a("ConstantZ", constantZ); }
    };
    State state;
    // The base class looks for this method at compile time. With it, a ray that finds no usable
    // ground near the constant height is searched for from the sensor on; without it, as in
    // `LeaningXform`, that search is left out.
    double sensorHeight() const { return 110; }
    // The direction doesn't matter, since the formula is its own inverse: distance = (z - 110) /
    // slope, and slope = (z - 110) / distance. A negative result would lie behind the sensor and
    // becomes not-a-number. The comparison is also false for not-a-number, so 0 / 0 ends there
    // too.
    void move(vexaTransformDirection, std::span<WKSPointZ> points) const {
        for (WKSPointZ& p : points) {
            const double way = (p.z - sensorHeight()) / p.x;
            p.x = way >= 0 ? way : NAN;
        }
    }
};

// Throws as soon as a point is to be moved, so that each operation under test has to turn the
// exception into a result code and error information.
class BrokenXform final : public SensorXformClass<BrokenXform, IIdentityXform> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-0000000000A3"};
    static constexpr auto className = "BrokenXform";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions{1};
    struct State : SensorState {
        void fields(auto& a) { a("ConstantZ", constantZ); }
    };
    State state;
    void move(vexaTransformDirection, std::span<WKSPointZ>) const { fail(E_FAIL, "No way leads there."); }
};

// Errors must name the transform, whichever shared part raises them.
TEST(SensorXform, TellsErrorsAsItsOwn) {
    const Ref<BrokenXform> xform = make<BrokenXform>();
    WKSPoint point{1, 2};
    WKSPointZ high{1, 2, 3};
    double length = 1;
    // The operations enter by different ways: plain points, which get their heights on the way,
    // points that bring heights, and lengths.
    const std::function<HRESULT()> operations[] = {
        [&] { return xform->Transform(TransformForward, 1, &point); },
        [&] { return xform->Transform3D(TransformForward, 1, &high); },
        [&] { return xform->TransformMeasuresFF(TransformForward, 1, &length, &length); },
    };
    for (const auto& operation : operations) {
        EXPECT_EQ(operation(), E_FAIL);
        Ref<IErrorInfo> info;
        Bstr source;
        // `GetErrorInfo` also clears the thread's error object, so each round sees the error of
        // its own operation and not one left by the round before.
        ASSERT_EQ(GetErrorInfo(0, info.out()), S_OK);
        info->GetSource(source.out());
        EXPECT_EQ(source.str(), "\"vexaDataSourcesRaster.BrokenXform\"");
    }
}

TEST(SensorXform, TakesHeightsFromTheGround) {
    const Ref<LeaningXform> xform = make<LeaningXform>();
    const auto moved = [&](vexaTransformDirection direction, WKSPointZ p) {
        EXPECT_EQ(xform->Transform3D(direction, 1, &p), S_OK);
        return p;
    };
    // Without a raster, points that lack a height get the constant one: 100 + 0.5 * 40 = 120. With
    // the given height of 10 it is 100 + 0.5 * 10 = 105.
    ASSERT_EQ(xform->put_ConstantZ(40), S_OK);
    EXPECT_EQ(moved(TransformReverse, {100, 0, noHeight}).x, 120);
    EXPECT_EQ(moved(TransformReverse, {100, 0, 10}).x, 105) << "a given height counts";

    const Ref<Hillside> dem = make<Hillside>();
    ASSERT_EQ(xform->putref_DEM(dem.get()), S_OK);
    for (const auto direction : {TransformForward, TransformReverse}) {
        EXPECT_EQ(xform->Transform(direction, 0, nullptr), S_OK);
        EXPECT_EQ(xform->Transform3D(direction, 0, nullptr), S_OK);
        WKSPoint* const missing = nullptr;
        EXPECT_EQ(xform->Transform(direction, 1, missing), E_POINTER);
    }
    // The places include both sides of the step. For x = 200.1 the ground is at 140.02 and the
    // image at 270.11, from where the way back must find 200.1 again. That way has a wider
    // tolerance, as it follows the ray over the cells.
    for (const double x : {30.5, 200.1, 499.5, 501.5, 900.9}) {
        const WKSPointZ image = moved(TransformReverse, {x, 50, noHeight});
        EXPECT_NEAR(image.x, x + 0.5 * groundAt(x), 1e-4);
        const WKSPointZ map = moved(TransformForward, {image.x, 50, noHeight});
        EXPECT_NEAR(map.x, x, 0.1);
        EXPECT_NEAR(map.z, groundAt(x), 0.2);
    }
    // The empty box comes second on purpose: the minimum must still be the one measured for the
    // first box, about 120 at its western edge.
    for (const Box2& area : {Box2{100, 0, 300, 100}, Box2()}) {
        double lowest = 0;
        ASSERT_EQ(xform->ComputeMinimumMaximumZ(newEnvelope(area).get(), 0, 0), S_OK);
        ASSERT_EQ(xform->get_MinimumZ(&lowest), S_OK);
        EXPECT_NEAR(lowest, groundAt(100), 0.3) << "an empty area changes nothing";
    }
    double width = 1, height = 1;
    // On the true slope the image is x * 1.1 + 50, so a cell of 1 would shrink to about 0.91. The
    // result stays 1 because the cell size is measured on level ground.
    ASSERT_EQ(xform->TransformCellsize(TransformForward, &width, &height, newEnvelope({100, 0, 300, 100}).get()), S_OK);
    EXPECT_NEAR(width, 1, 1e-6) << "the slope amid the image isn't that of all";
    // Behind the step the ray hits its vertical face.
    const double face = moved(TransformForward, {500 + 0.5 * 250, 50, noHeight}).x;
    // At x = 500 the face reaches from 200 to 300 m, and the ray aims at 250 m. In the raster the
    // face is spread between the cell centres 499.5 and 500.5, hence the wide tolerance.
    EXPECT_NEAR(face, 500, 1.5);
    // A sensor in a valley: much of the surrounding ground is higher than it.
    xform->altitude = 210;
    // The ground here is at 196.1, just below the sensor, while beyond the step it starts at 300,
    // where `move` gives not-a-number.
    EXPECT_NEAR(moved(TransformForward, {480.5 + 0.5 * groundAt(480.5), 50, noHeight}).x, 480.5, 0.1);
    // At a low angle the ridge hides what lies behind it, whether the sensor is above the ridge or in front of it.
    xform->leaning = 5;
    for (const double altitude : {1e6, 200.0}) {
        xform->altitude = altitude;
        // The image is at 400.5 + 5 * 180.1 = 1301, so the ray passes x = 350 at a height of
        // 190.2, below the ridge's top of 250, and ends at its western face. With the altitude of
        // 200 it begins at 1301 - 5 * 200 = 301, already in front of the ridge.
        EXPECT_NEAR(moved(TransformForward, {400.5 + 5 * groundAt(400.5), 50, noHeight}).x, 350, 1.1) << altitude;
        EXPECT_NEAR(moved(TransformForward, {300.5 + 5 * groundAt(300.5), 50, noHeight}).x, 300.5, 0.5) << altitude;
    }
    xform->altitude = 1e6;
    xform->leaning = 0.5;
    EXPECT_EQ(dem->extent, (Box2{0, 0, 1000, 1000})) << "the caller's raster stays as it was";

    // The image is at 380.55, which at this height means x = 380.55 + 2500 = 2880.55, whereas the
    // raster ends at 1000.
    ASSERT_EQ(xform->put_ConstantZ(-5000), S_OK);  // at this height the ray is far beyond the raster
    EXPECT_NEAR(moved(TransformForward, {300.5 + 0.5 * groundAt(300.5), 50, noHeight}).x, 300.5, 0.1);
    ASSERT_EQ(xform->put_ConstantZ(40), S_OK);

    dem->lakeWest = 620;
    dem->lakeEast = 660;
    // Setting the same raster again drops the ground that was read before the lake appeared.
    ASSERT_EQ(xform->putref_DEM(dem.get()), S_OK);
    // Rays into the lake land on an estimate between its shores. The ground rises evenly from 620
    // to 660, so the formula still tells the right place. The other direction needs a real height
    // and gives none.
    for (const double x : {610.5, 625.5, 650.5, 665.5})
        EXPECT_NEAR(moved(TransformForward, {x + 0.5 * groundAt(x), 50, noHeight}).x, x, 0.1) << "from shore to shore";
    EXPECT_TRUE(std::isnan(moved(TransformReverse, {640, 50, noHeight}).x)) << "an estimate isn't drawn upon";
    dem->lakeWest = -INFINITY;
    dem->lakeEast = INFINITY;
    ASSERT_EQ(xform->putref_DEM(dem.get()), S_OK);
    EXPECT_EQ(moved(TransformForward, {120, 50, noHeight}).x, 100) << "level, where there are no heights at all";
    double none = 0;
    EXPECT_EQ(xform->GetNearestZ(120.3, 50.7, &none), S_FALSE);
    dem->lakeWest = dem->lakeEast;
    ASSERT_EQ(xform->putref_DEM(dem.get()), S_OK);

    // Heights count twice, so the shift of 0.5 * 2 * height equals the height: 30.5 + 106.1 =
    // 136.6.
    ASSERT_EQ(xform->put_ZFactor(2), S_OK);
    EXPECT_NEAR(moved(TransformReverse, {30.5, 50, noHeight}).x, 30.5 + groundAt(30.5), 0.2);
    // The raster stays set but isn't used, so the constant height of 40 applies again.
    ASSERT_EQ(xform->put_ApplyDEM(VARIANT_FALSE), S_OK);
    EXPECT_EQ(moved(TransformReverse, {100, 0, noHeight}).x, 120);

    ASSERT_EQ(xform->putref_DEM(nullptr), S_OK);
    // A transform that requires a raster and has none leaves points as they are, even those with
    // heights. A new constant height ends the requirement; setting the same value again would not,
    // as the setter then returns early.
    ASSERT_EQ(xform->put_RequireDEM(VARIANT_TRUE), S_OK);
    EXPECT_EQ(moved(TransformReverse, {100, 0, 10}).x, 100) << "it waits for its heights";
    ASSERT_EQ(xform->put_ConstantZ(10), S_OK);
    EXPECT_EQ(moved(TransformReverse, {100, 0, noHeight}).x, 105) << "or for one that somebody tells";
}

TEST(SensorXform, SeesTheHillInFrontAndTheSky) {
    const Ref<ValleyXform> xform = make<ValleyXform>();
    ASSERT_EQ(xform->putref_DEM(make<Hillside>().get()), S_OK);
    // The first ray is at 110 + 0.35 * 350 = 232.5 m when it meets the ridge, whose top is at 250.
    // The second rises faster than any of the ground and never lands. The third falls and meets
    // the rising ground where 110 - 0.1 * x = 100 + 0.2 * x.
    WKSPointZ points[]{{0.35, 50, noHeight}, {1, 50, noHeight}, {-0.1, 50, noHeight}};
    ASSERT_EQ(xform->Transform3D(TransformForward, 3, points), S_OK);
    EXPECT_NEAR(points[0].x, 350, 1);
    EXPECT_TRUE(std::isnan(points[1].x));
    EXPECT_NEAR(points[2].x, 10 / 0.3, 0.01);

    // This ray reaches the constant height far inside the hill, where all ground is higher than the sensor.
    const Ref<ValleyXform> steep = make<ValleyXform>();
    ASSERT_EQ(steep->putref_DEM(make<Hillside>().get()), S_OK);
    // At the constant height of 0 the ray is at -110 / -0.2 = 550, beyond the step. The true
    // meeting point is where 110 - 0.2 * x = 100 + 0.2 * x, so x = 25.
    WKSPointZ point{-0.2, 50, noHeight};
    ASSERT_EQ(steep->Transform3D(TransformForward, 1, &point), S_OK);
    EXPECT_NEAR(point.x, 10 / 0.4, 0.01);
}

// So it is when a host sets the image that a camera places as the camera's elevation raster.
TEST(SensorXform, GroundThatNeedsItselfFails) {
    Grounds grounds;
    // The function holds itself by reference and asks for the same ground before it has delivered
    // any, which would go on without end if `groundFor` didn't refuse it.
    const Grounds::Read readAgain = [&](const Box2& area) { return grounds.groundFor(area, {}, readAgain); };
    EXPECT_THROW(grounds.groundFor({0, 0, 1, 1}, {}, readAgain), Failure);
}

// Following such a ray cell by cell would take for ever.
TEST(SensorXform, GivesUpRaysThatADamagedTransformSendsFarAway) {
    const Ref<LeaningXform> xform = make<LeaningXform>();
    const Ref<Hillside> dem = make<Hillside>();
    dem->reference = newReference(SpatialReference::fromCode(32633));
    ASSERT_EQ(xform->putref_SpatialReference(dem->reference.get()), S_OK);
    ASSERT_EQ(xform->putref_DEM(dem.get()), S_OK);
    // One metre of height now shifts a point by 1e12 m. No particular place is expected, just that
    // the call returns in good time and without an error.
    xform->leaning = 1e12;
    WKSPointZ point{0, 50, noHeight};
    EXPECT_EQ(xform->Transform3D(TransformForward, 1, &point), S_OK);
}

TEST(SensorXform, ReadsMoreGroundAtOnceForWhoGoesOn) {
    const Ref<LeaningXform> xform = make<LeaningXform>();
    ASSERT_EQ(xform->putref_DEM(make<Hillside>().get()), S_OK);
    Hillside::copies = 0;
    for (double x = 10; x < 990; x += 10) {
        WKSPointZ point{x, 50, noHeight};
        ASSERT_EQ(xform->Transform3D(TransformReverse, 1, &point), S_OK);
    }
    // The loop moves 98 points one by one, so a copy for each would be far too many.
    EXPECT_LT(Hillside::copies, 15);

    // Also next to an area that was prepared with large cells, which doesn't count for readers that need small ones.
    const auto prepare = [&](double cell, const Box2& area) {
        EXPECT_EQ(xform->Prepare(0, cell, cell, newEnvelope(area).get()), S_OK);
    };
    const auto expectHeight = [&](double x) {
        double z = 0;
        EXPECT_EQ(xform->GetZ(x, 50, &z), S_OK);
        EXPECT_NEAR(z, groundAt(x), 1e-3);
    };
    // Unlike `put_ConstantZ`, this setter drops the ground even if the value is the same.
    ASSERT_EQ(xform->put_ZFactor(1), S_OK);  // forgets all ground
    prepare(50, {-9000, 0, 490, 5000});
    prepare(1, {300, 0, 400, 100});
    // The ridge is 10 m wide and would be lost in cells of 50 m. The expected 251.1 shows that the
    // ground with 1 m cells is used.
    expectHeight(355.5);
    prepare(0.1, {499, 49, 501, 51});  // even finer than the raster's own cells
    // Cells of 1 m would blend both sides of the step here and give about 245 instead of 199.99.
    expectHeight(499.95);
    Hillside::copies = 0;
    for (double x = 600.5; x < 900; x += 10) expectHeight(x);
    EXPECT_LT(Hillside::copies, 5);
}

TEST(SensorXform, CopiesTheRasterForOneThreadAtATime) {
    const Ref<Hillside> dem = make<Hillside>();
    // Declared after the raster, so the threads are joined before the raster they refer to is
    // released.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&dem, x = 1000.0 * i] {
            const Ref<LeaningXform> xform = make<LeaningXform>();
            EXPECT_EQ(xform->putref_DEM(dem.get()), S_OK);
            double z = 0;
            EXPECT_EQ(xform->GetZ(x, 50, &z), S_OK);
        });
}

// Blocks of an image are read with different areas of ground, and must match at their edges.
TEST(SensorXform, FindsTheSameHeightWithinAnyArea) {
    // Makes a new transform and raster for each call, so the ground read depends on nothing but
    // the given places. The first of them is the one compared.
    const auto seen = [](std::vector<WKSPointZ> places) {
        const Ref<LeaningXform> xform = make<LeaningXform>();
        EXPECT_EQ(xform->putref_DEM(make<Hillside>().get()), S_OK);
        EXPECT_EQ(xform->Transform3D(TransformReverse, static_cast<int32_t>(places.size()), places.data()), S_OK);
        return places[0].x;
    };
    const WKSPointZ atStep{500.3, 50, noHeight};
    const double alone = seen({atStep});
    // The place lies 0.8 of the way from the centre at 499.5, with 199.9 m, to that at 500.5, with
    // 300.1 m: 199.9 + 0.8 * 100.2 = 280.06.
    EXPECT_NEAR(alone, 500.3 + 0.5 * (200.06 + 80), 1e-3) << "between the middles of its cells, 100 m apart";
    EXPECT_NEAR(seen({atStep, {123.45, 77.7, noHeight}}), alone, 1e-9);
    EXPECT_NEAR(seen({atStep, {990.9, 900.1, noHeight}}), alone, 1e-9);

    // The geoid below must match, too.
    const auto heightIn = [](const Box2& area, Coord place) {
        const Ref<LeaningXform> xform = make<LeaningXform>();
        const Ref<Hillside> dem = make<Hillside>();
        dem->extent = {0, 30, 40, 50};
        dem->width = 4800;
        dem->height = 2400;
        EXPECT_EQ(xform->putref_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()), S_OK);
        EXPECT_EQ(xform->putref_DEM(dem.get()), S_OK);
        EXPECT_EQ(xform->put_CorrectGeoid(VARIANT_TRUE), S_OK);
        // Has to come after the setters, as each of them drops the ground. `GetZ` then asks with
        // the same cell size of 0 and can draw on the prepared area.
        EXPECT_EQ(xform->Prepare(0, 0, 0, newEnvelope(area).get()), S_OK);
        double z = 0;
        EXPECT_EQ(xform->GetZ(place.x, place.y, &z), S_OK);
        return z;
    };
    // Each place is read once within a wide area and once at the corner of an area of 0.1 degrees,
    // and both heights must agree to 1 cm.
    for (const Coord place : {Coord{7.3, 45.9}, {24.1, 35.2}, {15.1, 37.7}})
        EXPECT_NEAR(heightIn({1, 32, 33, 49}, place), heightIn({place.x, place.y, place.x + 0.1, place.y + 0.1}, place),
                    0.01);
}

}  // namespace
}  // namespace vexa
