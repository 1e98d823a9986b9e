// Transforms that are built from others: chains, approximations, corrections.
#include <vexa/xforms.h>

#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "xform/control_points.h"
#include "xform/transform_grid.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

// `p` is a copy that is moved in place, as a span of one point.
Coord moved(IGeodataXform& xform, vexaTransformDirection direction, Coord p) {
    moveThrough(xform, direction, {&p, 1});
    return p;
}
double distance(Coord a, Coord b) { return std::hypot(a.x - b.x, a.y - b.y); }

// Forward is scale, then shift: with 10 and 2, x = 1 goes to 12. The reverse has to take off the
// shift before it divides, (12 - 10) / 2 = 1; dividing first would give -4. The directions are set
// separately, so neither is derived from the other.
Ref<IPolynomialXform> shiftedAndScaled(double dx, double scale) {
    const auto xform = create<IPolynomialXform>(classes::PolynomialXform);
    for (const auto direction : {TransformForward, TransformReverse}) {
        const bool forward = direction == TransformForward;
        check(xform->Scale(direction, forward ? scale : 1 / scale, forward ? scale : 1 / scale));
        check(xform->Move(direction, forward ? dx : -dx, 0));
    }
    return xform;
}

TEST(CompositeXform, GoesThroughItsMembersInOrder) {
    const auto chain = create<ICompositeXform2>(classes::CompositeXform);
    const auto first = shiftedAndScaled(10, 2), second = shiftedAndScaled(5, 3);
    // The second member goes in first and the first is inserted ahead of it, which tests the place
    // as well as the order.
    ASSERT_EQ(chain->Add(second.get()), S_OK);
    ASSERT_EQ(chain->Insert(0, first.get()), S_OK);
    // 1 goes to 12 and then to 41. The wrong order would give (1 * 3 + 5) * 2 + 10 = 26.
    EXPECT_LT(distance(moved(*chain, TransformForward, {1, 1}), {(1 * 2 + 10) * 3 + 5, 6}), 1e-12);
    EXPECT_LT(distance(moved(*chain, TransformReverse, {41, 6}), {1, 1}), 1e-12);
    double width = 1, height = 2;
    // Cell sizes follow the scales, 2 * 3 = 6, and ignore the shifts: 1 by 2 becomes 6 by 12.
    ASSERT_EQ(chain->TransformCellsize(TransformForward, &width, &height, nullptr), S_OK);
    EXPECT_NEAR(width, 6, 1e-12);
    EXPECT_NEAR(height, 12, 1e-12);
    checkPersisted(chain);

    // Once `outer` holds `chain`, adding `outer` to `chain` would close a circle, and moving a
    // point through it would never end. The check must therefore look into nested chains.
    const auto outer = create<ICompositeXform2>(classes::CompositeXform);
    ASSERT_EQ(outer->Add(chain.get()), S_OK);
    EXPECT_EQ(chain->Add(outer.get()), E_INVALIDARG) << "it would hold itself";
    EXPECT_EQ(chain->Add(chain.get()), E_INVALIDARG);
    Ref<IGeodataXform> flat;
    ASSERT_EQ(outer.query<IGeodataXform2>()->Simplify(flat.out()), S_OK);
    int32_t count = 0;
    ASSERT_EQ(flat.query<ICompositeXform>()->get_Count(&count), S_OK);
    // `outer` has one member, the chain; its two members take the chain's place.
    EXPECT_EQ(count, 2);

    int32_t index = 0;
    // The search goes by value: a new transform with equal coefficients is found, although it is
    // another object.
    EXPECT_EQ(chain->Find(shiftedAndScaled(5, 3).get(), &index), S_OK);
    EXPECT_EQ(index, 1);
    EXPECT_EQ(chain->Remove(7), S_OK);  // removes the last member
    // Just 2x + 10 is left, so (1, 1) goes to (12, 2).
    EXPECT_LT(distance(moved(*chain, TransformForward, {1, 1}), {12, 2}), 1e-12);
    EXPECT_EQ(chain->Remove(0), S_OK);
    // An index that is out of range means the last member, but an empty chain has none, so Remove
    // and Replace refuse.
    EXPECT_EQ(chain->Remove(0), E_INVALIDARG);
    EXPECT_EQ(chain->Replace(0, first.get()), E_INVALIDARG);
    VARIANT_BOOL identity = VARIANT_FALSE;
    // An empty chain moves nothing and counts as an identity.
    EXPECT_EQ(chain->get_IsIdentity(&identity), S_OK);
    EXPECT_TRUE(identity);
}

// Bends as a projection does, and gives not-a-number below y = 0.
void bent(std::span<Coord> points) {
    // The sine swings y by up to 20 with a period of about 1885 in x. The products add a bend that
    // grows with x, 100 at x = 1000.
    for (Coord& p : points)
        p = p.y < 0 ? Coord{NAN, NAN}
                    : Coord{p.x + 1e-4 * p.x * p.x, p.y + 20 * std::sin(p.x / 300) + 1e-4 * p.x * p.y};
}

TEST(TransformGrid, StaysWithinItsTolerance) {
    // The fixed seed makes each run use the same points.
    std::minstd_rand random(3);
    // The range reaches beyond the grid's window on all sides, so points outside it and points
    // without a result are tested too.
    std::uniform_real_distribution<double> place(-300, 1500);
    std::vector<Coord> points;
    for (int i = 0; i < 100000; ++i) points.push_back({place(random), place(random)});
    std::vector<Coord> exact = points;
    bent(exact);
    for (const double tolerance : {0.5, 0.01}) {
        size_t calls = 0;
        const TransformGrid::Exact counted = [&](std::span<Coord> some) { calls += some.size(), bent(some); };
        // The window starts at y = -100, so part of the grid lies where the transform gives
        // not-a-number.
        const auto grid = TransformGrid::gridOver({0, -100, 1000, 900}, 1, 16, tolerance, counted);
        ASSERT_TRUE(grid);
        // Building must be cheap: the window has 1000 by 1000 cells, and moving each of them would
        // take a million points.
        EXPECT_LT(calls, 30000u);
        std::vector<Coord> all = points;
        grid->apply(all, counted);
        // The count includes those from building. At least 10000 of the 100000 points must have
        // been interpolated to stay below the limit; about 31 % of them, (1000 / 1800) squared,
        // lie in the window.
        EXPECT_LT(calls, 90000u) << "most of those inside are interpolated";
        for (size_t i = 0; i < all.size(); ++i) {
            // The grid may neither invent a position where there is none nor let not-a-number
            // spread to valid points.
            ASSERT_EQ(std::isnan(all[i].x), std::isnan(exact[i].x));
            // A distance to not-a-number compares as false and would fail the next assertion.
            if (std::isnan(exact[i].x)) continue;
            ASSERT_LT(distance(all[i], exact[i]), tolerance);
        }
        // A neighbouring window shares the nodes, so its results are the same to the last bit.
        const auto next = TransformGrid::gridOver({200, 100, 1100, 800}, 1, 16, tolerance, counted);
        // Both points lie in both windows. They are compared exactly, since tiles computed from
        // different windows must meet without a seam.
        std::vector<Coord> here{{500, 500}, {333.3, 250.1}}, there = here;
        grid->apply(here, counted);
        next->apply(there, counted);
        EXPECT_EQ(here, there);
    }
    // A window of 1e9 by 1e9 cells gives no grid instead of using up the memory.
    EXPECT_FALSE(TransformGrid::gridOver({0, 0, 1e9, 1e9}, 1, 16, 1, bent)) << "too many nodes";
}

TEST(ApproximationXform, InterpolatesOnTheWayBack) {
    ControlPoints points;
    // Gives 5 by 5 pairs, more than the 10 terms per axis that a polynomial of the third order
    // needs.
    for (double x = 0; x <= 1000; x += 250)
        for (double y = 0; y <= 1000; y += 250) {
            points.from.push_back({x, y});
            points.to.push_back({x, y});
        }
    // Just the targets are bent. All y are at least 0, so none becomes not-a-number.
    bent(points.to);
    const auto inner = create<IPolynomialXform>(classes::PolynomialXform);
    ASSERT_EQ(inner->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get(), 3), S_OK);

    const auto xform = create<IApproximationXform>(classes::ApproximationXform);
    double x = 0;
    EXPECT_EQ(xform->Transform(TransformForward, 1, reinterpret_cast<WKSPoint*>(&x)), E_PENDING);
    ASSERT_EQ(xform->putref_GeodataXform(inner.get()), S_OK);
    Ref<IGeometryCollection> domains;
    // The polynomial sets no limits of its own, so the domain asked for below has to come from
    // this extent.
    check(xform.query<IRasterXform>()->put_FullExtent(newEnvelope({0, 0, 1000, 1000}).get()));
    ASSERT_EQ(xform->get_Domains(domains.out()), S_OK);
    EXPECT_TRUE(domains);
    const auto settings = xform.query<IGeodataXformApproximation>();
    EXPECT_EQ(settings->put_GridSize(0), E_INVALIDARG);
    EXPECT_EQ(settings->put_Tolerance(-1), E_INVALIDARG);
    // Must come before Prepare: without a tolerance no grid is made, and a later change would drop
    // it.
    ASSERT_EQ(settings->put_Tolerance(0.1), S_OK);
    ASSERT_EQ(xform.query<IRasterXform>()->Prepare(0, 1, 1, newEnvelope({0, 0, 1000, 1000}).get()), S_OK);
    bool interpolated = false;
    for (double at = 3; at < 1000; at += 17) {
        const Coord exact = moved(*inner, TransformReverse, {at, 500}),
                    near = moved(*xform, TransformReverse, {at, 500});
        EXPECT_LT(distance(exact, near), 0.1);
        // The distances alone would also pass if the grid were never used. A difference in some
        // last digits proves that it was.
        interpolated = interpolated || !(exact == near);
        // Compared exactly, because the forward direction doesn't use the grid.
        EXPECT_EQ(moved(*inner, TransformForward, {at, 500}), moved(*xform, TransformForward, {at, 500}));
    }
    EXPECT_TRUE(interpolated);
    checkPersisted(xform);
}

// x is doubled and each target is off by up to 20 per axis, so no plain affine transform meets all
// points; the rest has to be adjusted.
TEST(AdjustXform, MovesControlPointsOntoTheirPartners) {
    std::minstd_rand random(5);
    std::uniform_real_distribution<double> place(0, 1000), miss(-20, 20);
    ControlPoints points;
    for (int i = 0; i < 15; ++i) {
        points.from.push_back({place(random), place(random)});
        points.to.push_back({points.from.back().x * 2 + miss(random), points.from.back().y + miss(random)});
    }
    const auto xform = create<IAdjustXform>(classes::AdjustXform);
    Coord p{1, 1};
    // Without control points there is nothing to compute with, so the call is refused.
    EXPECT_EQ(xform->Transform(TransformForward, 1, reinterpret_cast<WKSPoint*>(&p)), E_PENDING);
    ASSERT_EQ(xform->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get()), S_OK);
    // Each of the six combinations must meet the points. The settings change after the points were
    // given, so the transform has to take them up without a new definition.
    for (const VARIANT_BOOL natural : {VARIANT_TRUE, VARIANT_FALSE})
        for (const int order : {-1, 1, 0}) {
            ASSERT_EQ(xform->put_NaturalNeighbor(natural), S_OK);
            ASSERT_EQ(xform->put_PolynomialApproximation(order), S_OK);
            for (size_t i = 0; i < points.size(); ++i) {
                EXPECT_LT(distance(moved(*xform, TransformForward, points.from[i]), points.to[i]), 1e-6) << order;
                EXPECT_LT(distance(moved(*xform, TransformReverse, points.to[i]), points.from[i]), 1e-6) << order;
            }
        }
    // Compared exactly below, so even a recomputation with slightly different results would show.
    const Coord before = moved(*xform, TransformForward, {500, 500});
    EXPECT_EQ(xform->put_PolynomialApproximation(7), E_INVALIDARG);
    EXPECT_EQ(moved(*xform, TransformForward, {500, 500}), before) << "a refused order changes nothing";
    // A linear transform is reproduced exactly between the points.
    for (size_t i = 0; i < points.size(); ++i)
        points.to[i] = {points.from[i].x + 0.1 * points.from[i].y, points.from[i].y - 0.2 * points.from[i].x};
    ASSERT_EQ(xform->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get()), S_OK);
    // 500 + 0.1 * 500 = 550 and 500 - 0.2 * 500 = 400. The settings are those that the loop ended
    // with.
    EXPECT_LT(distance(moved(*xform, TransformForward, {500, 500}), {550, 400}), 1e-6);
    checkPersisted(xform);
}

// Points along two lines don't settle the second order: errors of a pixel would bend the sheet between the lines.
TEST(AdjustXform, BendsOnlyAsFarAsThePointsTell) {
    std::minstd_rand random(5);
    std::uniform_real_distribution<double> miss(-1, 1);
    // "edges" alternates between y = 1000 and y = 0, "roads" between the lines x = 470 and y =
    // 520, and "spread" scatters y as 0, 380, 760, 140, 520 and so on.
    const auto pointOf = [](std::string_view layout, int i) -> Coord {
        // Points come in pairs that are 3 apart: i = 4 gives 500 and i = 5 gives 503.
        const double along = 250.0 * (i / 2) + 3 * (i % 2);
        if (layout == "edges") return {along, i % 2 ? 0.0 : 1000.0};
        if (layout == "roads") return i % 2 ? Coord{along, 520} : Coord{470, along};
        return {along, std::fmod(380.0 * i, 1000)};
    };
    // The line layouts have no true bend, so any bend found there comes from the errors. The
    // spread points have a real one that must be followed: at (700, 400) it adds 28 to x and 49 to
    // y.
    for (const auto& [layout, bend] : {std::pair("edges", 0.0), {"roads", 0.0}, {"spread", 1e-4}}) {
        const auto there = [bend = bend](Coord p) {
            return Coord{5e5 + p.x + bend * p.x * p.y, 4e6 + p.y + bend * p.x * p.x};
        };
        ControlPoints points;
        for (int i = 0; i < 10; ++i) {
            points.from.push_back(pointOf(layout, i));
            const Coord exact = there(points.from.back());
            // The errors reach 1 per axis, thus about 1.4 in distance.
            points.to.push_back({exact.x + miss(random), exact.y + miss(random)});
        }
        const auto xform = create<IAdjustXform>(classes::AdjustXform);
        ASSERT_EQ(xform->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get()), S_OK);
        // Places away from the lines, where a falsely fitted second order would show most. A limit
        // of 4 allows for the errors but not for such a bend.
        for (const Coord p : {Coord{250, 300}, {700, 400}, {300, 700}, {600, 600}}) {
            EXPECT_LT(distance(moved(*xform, TransformForward, p), there(p)), 4) << layout;
            // The scale is close to 1, so the same limit fits in the reverse direction.
            EXPECT_LT(distance(moved(*xform, TransformReverse, there(p)), p), 4) << layout;
        }
    }
}

TEST(SplineXform, PassesThroughAllControlPoints) {
    std::minstd_rand random(7);
    std::uniform_real_distribution<double> place(0, 3000), miss(-20, 20);
    ControlPoints points;
    for (int i = 0; i < 40; ++i) {
        const Coord p{place(random), place(random)};
        points.from.push_back(p);
        // Ten units per pixel with y turned over, as from image rows to map coordinates, plus
        // errors that an affine transform can't absorb.
        points.to.push_back({5e5 + 10 * p.x + miss(random), 4.5e6 - 10 * p.y + miss(random)});
    }
    const auto xform = create<ISplineXform>(classes::SplineXform);
    Coord p{1, 1};
    EXPECT_EQ(xform->Transform(TransformForward, 1, reinterpret_cast<WKSPoint*>(&p)), E_PENDING);
    ASSERT_EQ(xform->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get()), S_OK);
    for (size_t i = 0; i < points.size(); ++i) {
        // Doubles near 4.5e6 are about 1e-9 apart, so 1e-6 leaves room for rounding but not for
        // smoothing.
        EXPECT_LT(distance(moved(*xform, TransformForward, points.from[i]), points.to[i]), 1e-6);
        EXPECT_LT(distance(moved(*xform, TransformReverse, points.to[i]), points.from[i]), 1e-6);
    }
    checkPersisted(xform);

    // Points on a line don't determine a transform; the previous one stays.
    const std::vector<Coord> line{{0, 0}, {1, 1}, {2, 2}, {5, 5}};
    EXPECT_EQ(xform->DefineFromControlPoints(newPoints(line).get(), newPoints(line).get()), E_INVALIDARG);
    // The refused definition must not have overwritten the points or what was computed from them.
    EXPECT_LT(distance(moved(*xform, TransformForward, points.from[0]), points.to[0]), 1e-6);

    // A linear transform is also reproduced far outside of the points.
    const std::vector<Coord> from{{0, 0}, {100, 0}, {0, 100}, {90, 80}};
    std::vector<Coord> to;
    for (const Coord& q : from) to.push_back({2 * q.x + q.y, q.y - q.x});
    ASSERT_EQ(xform->DefineFromControlPoints(newPoints(from).get(), newPoints(to).get()), S_OK);
    // 2 * -1000 + 2000 = 0 and 2000 + 1000 = 3000. The place is far from the points, so a bending
    // part that didn't vanish would have grown large here.
    EXPECT_LT(distance(moved(*xform, TransformForward, {-1000, 2000}), {0, 3000}), 1e-6);
}

TEST(Transform3DXform, CarriesAnotherTransform) {
    const auto xform = create<ITransform3DXform>(classes::Transform3DXform);
    WKSPointZ point{1, 2, 3};
    const auto high = xform.query<ITransformation3D>();
    // Without an inner transform the points stay as they are, instead of the E_PENDING of the
    // other classes here. Input and output are the same array.
    EXPECT_EQ(high->TransformPoints3D(TransformForward, 1, &point, &point), S_OK);
    EXPECT_EQ(point.x, 1);
    VARIANT_BOOL identity;
    EXPECT_EQ(xform->get_IsIdentity(&identity), S_OK);
    ASSERT_EQ(xform->putref_GeodataXform(shiftedAndScaled(10, 2).get()), S_OK);
    // Starts at zero, so the height of 3 below shows that z was really written.
    WKSPointZ there{};
    EXPECT_EQ(high->TransformPoints3D(TransformForward, 1, &point, &there), S_OK);
    EXPECT_EQ(there.x, 12);
    EXPECT_EQ(there.z, 3) << "a flat transform leaves heights alone";
    checkPersisted(xform);
}

}  // namespace
}  // namespace vexa
