/*
 * Fits polynomial transforms to generated control points and compares them with GDAL, with known
 * coefficients and with themselves after storing. The generator bends the image by a third-order
 * polynomial and adds noise, so a third-order fit without noise must give that polynomial back,
 * while lower orders leave residuals. Image y runs from 0 down to -3000, which is why the sign
 * changes wherever GDAL's downward line numbers come in. Other tests start from a new transform
 * without points and change it by hand.
 */
#include <vexa/xforms.h>

#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"
#include "xform/control_points.h"
#include "xform/poly2.h"

#include <gdal_alg.h>
#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

constexpr int orders[]{1, 2, 3};

// Control points of a slightly bent image, with errors of some metres.
ControlPoints scattered(size_t count, double noise = 2) {
    // The fixed seed repeats the same points in each run, so that a failure can be reproduced.
    std::minstd_rand random(7);
    std::uniform_real_distribution<double> pixel(0, 3000), miss(-noise, noise);
    ControlPoints points;
    for (size_t i = 0; i < count; ++i) {
        const double x = pixel(random), y = -pixel(random);
        points.from.push_back({x, y});
        // The braces fix the order of evaluation, so the noise for x is drawn before that for y.
        // The bending is strong at the far edge: with x = 3000 the cubic term alone adds 3e-8 *
        // 2.7e10 = 810 metres.
        points.to.push_back({5e5 + 9.8 * x + 1.1 * y + 1e-4 * x * y + 3e-8 * x * x * x + miss(random),
                             4.5e6 - 1.2 * x + 10.1 * y - 2e-4 * x * x + 5e-8 * y * y * x + miss(random)});
    }
    return points;
}

Ref<IPolynomialXform> fitted(const ControlPoints& points, int order) {
    const auto xform = create<IPolynomialXform>(classes::PolynomialXform);
    check(xform->DefineFromControlPoints(newPoints(points.from).get(), newPoints(points.to).get(), order));
    return xform;
}

TEST(PolynomialXform, AgreesWithGdalOnControlPoints) {
    const ControlPoints points = scattered(30);
    std::vector<GDAL_GCP> gcps(points.size());
    // This allocates the strings inside each GCP, which the loop at the end of the test releases.
    GDALInitGCPs(static_cast<int>(gcps.size()), gcps.data());
    for (size_t i = 0; i < gcps.size(); ++i) {
        gcps[i].dfGCPPixel = points.from[i].x;
        gcps[i].dfGCPLine = -points.from[i].y;
        gcps[i].dfGCPX = points.to[i].x;
        gcps[i].dfGCPY = points.to[i].y;
    }
    for (const int order : orders) {
        const auto xform = fitted(points, order);
        void* const gdal = GDALCreateGCPTransformer(static_cast<int>(gcps.size()), gcps.data(), order, FALSE);
        for (double u = 100; u < 3000; u += 700)
            for (double v = 100; v < 3000; v += 900) {
                // GDAL overwrites x and y in place: they go in as pixel and line, become map
                // coordinates, and are then the input of the way back.
                double x = u, y = v, z = 0;
                int good = 0;
                Coord p{u, -v};
                GDALGCPTransform(gdal, FALSE, 1, &x, &y, &z, &good);
                moveThrough(*xform, TransformForward, {&p, 1});
                EXPECT_NEAR(p.x, x, 1e-6) << order;
                EXPECT_NEAR(p.y, y, 1e-6) << order;
                // Both ways back start from GDAL's map position, so an error of the forward step
                // isn't carried into the second comparison.
                p = {x, y};
                GDALGCPTransform(gdal, TRUE, 1, &x, &y, &z, &good);
                moveThrough(*xform, TransformReverse, {&p, 1});
                // At the first order the reverse polynomial is the inverse of the forward one.
                EXPECT_NEAR(p.x, order == 1 ? u : x, 1e-6) << order;
                // GDAL fits the reverse polynomial separately, so above the first order its result
                // differs from the starting pixel and is itself the value to compare with.
                EXPECT_NEAR(p.y, order == 1 ? -v : -y, 1e-6) << order;
            }
        GDALDestroyGCPTransformer(gdal);
    }
    for (GDAL_GCP& gcp : gcps) GDALDeinitGCPs(1, &gcp);
}

TEST(PolynomialXform, GivesBackTheCoefficientsOfAnExactMapping) {
    const ControlPoints points = scattered(40, 0);
    Variant table;
    ASSERT_EQ(fitted(points, 3)->GetCoefficients(TransformForward, table.out()), S_OK);
    const auto columns = columnsOf(table);
    ASSERT_EQ(columns.size(), 2u);
    // The terms are ordered by degree: index 0 is the constant, 1 and 2 are x and y, 3 is x², 4 is
    // xy, 6 is x³ and 8 is xy².
    const double x[]{5e5, 9.8, 1.1, 0, 1e-4, 0, 3e-8, 0, 0, 0}, y[]{4.5e6, -1.2, 10.1, -2e-4, 0, 0, 0, 0, 5e-8, 0};
    for (size_t k = 0; k < 10; ++k) {
        // Weighs each coefficient by its effect at 3000 pixels, so that one tolerance in metres
        // suits all degrees. For k = 6 the factor is 3000³, and 3e-8 becomes 810.
        const double size = std::pow(3000, k > 5 ? 3 : k > 2 ? 2 : k > 0);
        EXPECT_NEAR(columns[0][k] * size, x[k] * size, 1e-5) << k;
        EXPECT_NEAR(columns[1][k] * size, y[k] * size, 1e-5) << k;
    }

    const auto again = create<IPolynomialXform>(classes::PolynomialXform);
    EXPECT_EQ(again->DefineFromCoefficients(&table.get(), nullptr, 3), E_INVALIDARG);
    // The forward table serves for the way back too, which is enough here because just the forward
    // direction is evaluated.
    ASSERT_EQ(again->DefineFromCoefficients(&table.get(), &table.get(), 3), S_OK);
    Coord p = points.from[3];
    moveThrough(*again, TransformForward, {&p, 1});
    EXPECT_NEAR(p.x, points.to[3].x, 1e-5);
}

TEST(PolynomialXform, KeepsWhatItWasWhenPointsAreTooFew) {
    const auto xform = fitted(scattered(12), 2);
    for (const int order : orders) {
        ControlPoints few = scattered(Poly2::leastPoints(order));
        EXPECT_EQ(fitted(few, order)->GetRMSError(TransformForward, std::array<double, 1>().data()), S_OK);
        // A pair with NAN doesn't count, which leaves one point fewer than the order needs. The
        // same points were enough in the line before.
        few.to.back().y = NAN;
        EXPECT_EQ(xform->DefineFromControlPoints(newPoints(few.from).get(), newPoints(few.to).get(), order),
                  E_TOO_FEW_POINTS);
    }
    // Four points suffice in number for the first order, but on one line they don't determine a
    // plane, hence the different error code.
    const std::vector<Coord> line{{0, 0}, {1, 1}, {2, 2}, {3, 3}};
    EXPECT_EQ(xform->DefineFromControlPoints(newPoints(line).get(), newPoints(line).get(), 1), E_FAIL);
    // The second order of the first fit must have survived all the refused definitions.
    int32_t order = 0;
    EXPECT_EQ(xform->get_Order(&order), S_OK);
    EXPECT_EQ(order, 2);
}

TEST(PolynomialXform, IsTurnedMovedAndScaled) {
    const auto xform = create<IPolynomialXform>(classes::PolynomialXform);
    const auto at = [&](vexaTransformDirection direction, Coord p) {
        moveThrough(*xform, direction, {&p, 1});
        return p;
    };
    const auto near = [](Coord a, Coord b) { return std::hypot(a.x - b.x, a.y - b.y) < 1e-9; };
    // The offset (10, 0) from the centre turns into (0, 10), so (20, 10) goes to (10, 20):
    // positive angles run counterclockwise.
    ASSERT_EQ(xform->Rotate(TransformForward, newPoint({10, 10}).get(), 90), S_OK);
    EXPECT_TRUE(near(at(TransformForward, {20, 10}), {10, 20}));
    EXPECT_TRUE(near(at(TransformReverse, {20, 10}), {20, 10})) << "only the way that was named changes";
    ASSERT_EQ(xform->Move(TransformReverse, 5, 0), S_OK);
    // The later call acts first: (1, 1) is scaled to (2, 3) and then moved to (7, 3). The other
    // order would give (12, 3).
    ASSERT_EQ(xform->Scale(TransformReverse, 2, 3), S_OK);
    EXPECT_TRUE(near(at(TransformReverse, {1, 1}), {7, 3})) << "what is added to the way back comes first";
    // S_FALSE is a success code, so a caller who tests just for failure won't notice that a
    // second-order transform refused the move.
    EXPECT_EQ(fitted(scattered(12), 2)->Move(TransformForward, 1, 1), S_FALSE);
}

TEST(PolynomialXform, TellsExtentsByTheirBentEdges) {
    const auto xform = fitted(scattered(30), 3);
    const Box2 image{0, -3000, 3000, 0};
    const Ref<IEnvelope> extent = newEnvelope(image);
    ASSERT_EQ(xform->TransformExtent(TransformForward, extent.get()), S_OK);
    const Box2 box = boxOf(extent.get());
    // A bent edge can reach farthest between its corners, so all four edges are walked in steps of
    // 7 pixels.
    for (double along = 0; along <= 3000; along += 7) {
        std::vector<Coord> edge{{along, 0}, {along, -3000}, {0, -along}, {3000, -along}};
        moveThrough(*xform, TransformForward, edge);
        for (const Coord p : edge) EXPECT_TRUE(box.grown(0.1, 0.1).contains(p));
    }
    double width = 2, height = 1;
    ASSERT_EQ(xform->TransformCellsize(TransformForward, &width, &height, newEnvelope({0, -10, 10, 0}).get()), S_OK);
    // Near the origin the bending hardly counts. Two pixels to the right move about 19.6 metres in
    // x and -2.4 in y, a length of 19.75.
    EXPECT_NEAR(width, 19.7, 0.5);
}

TEST(PolynomialXform, IsStored) {
    checkPersisted(fitted(scattered(12), 2));
    checkPersisted(fitted(scattered(4), Poly2::similarity));
    const auto moved = create<IPolynomialXform>(classes::PolynomialXform);
    ASSERT_EQ(moved->Move(TransformForward, 3, 4), S_OK);
    checkPersisted(moved);
    checkPersisted(create<IUnknown>(classes::IdentityXform));

    const auto aligned = fitted(scattered(12), 1);  // and then shifted by hand
    // After these shifts the polynomials no longer follow from the control points. A reader that
    // merely fitted the points again would be 300 metres off.
    ASSERT_EQ(aligned->Move(TransformForward, 300, 0), S_OK);
    ASSERT_EQ(aligned->Move(TransformReverse, -300, 0), S_OK);
    checkPersisted(aligned, false);  // texts have fewer digits
    Coord here{10, -10}, there = here;
    moveThrough(*aligned, TransformForward, {&here, 1});
    moveThrough(*fromXml(toXml(aligned.get())).query<IGeodataXform>(), TransformForward, {&there, 1});
    EXPECT_NEAR(there.x, here.x, 1e-6);
}

}  // namespace
}  // namespace vexa
