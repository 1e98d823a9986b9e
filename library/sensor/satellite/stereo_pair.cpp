/*
 * Derives how two overlapping images relate by sending image points forward to the ground at a
 * chosen height and back through the other image's transform. The constructor fixes the mean
 * height and a height step, on which the later computations rest. geometry() finds the epipolar
 * directions and the scale and shift between the rows, and plane() turns them into one affine map
 * per image. sheared() and corrected() then refine the map of the second image, while projection()
 * fits a matrix independently of them. Nothing is cached, so each call runs its points through the
 * transforms again.
 */
#include "sensor/satellite/stereo_pair.h"

#include <vexa/satellite.h>

#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "xform/poly2.h"
#include "xform/rpc_model.h"
#include "xform/through.h"

namespace vexa {
namespace {

bool isPlace(const WKSPointZ& p) { return std::isfinite(p.x) && std::isfinite(p.y); }
// A NaN fails these comparisons, so a point without a place counts as outside. geometry() relies
// on this to drop such points.
bool isInside(const WKSPointZ& p, const Box2& box) {
    return p.x > box.xMin && p.x < box.xMax && p.y > box.yMin && p.y < box.yMax;
}
std::vector<WKSPointZ> atHeight(std::vector<WKSPointZ> points, double height) {
    for (WKSPointZ& p : points) p.z = height;
    return points;
}
std::vector<WKSPointZ> cornersOf(const Box2& b, double height) {
    return {{b.xMin, b.yMin, height}, {b.xMin, b.yMax, height}, {b.xMax, b.yMin, height}, {b.xMax, b.yMax, height}};
}

// The circular mean of directions in radians. Raises E_INVALIDARG when they scatter.
double meanAngle(const std::vector<double>& angles) {
    // Adding sines and cosines avoids the jump at ±π: 3.1 and -3.1 average to π, not to 0. The
    // remainder below wraps the deviations likewise, to about 0.042 each, which is within the
    // limit.
    double sine = 0, cosine = 0, squares = 0;
    for (const double angle : angles) {
        sine += std::sin(angle);
        cosine += std::cos(angle);
    }
    const double mean = std::atan2(sine, cosine);
    for (const double angle : angles) squares += std::pow(std::remainder(angle - mean, 2 * M_PI), 2);
    // Written as a negation so that NaN fails too, which is also what an empty list gives (0 / 0).
    if (!(std::sqrt(squares / static_cast<double>(angles.size())) <= 0.05))
        fail(E_INVALIDARG, "The epipolar lines of the images have no common direction.");
    return mean;
}

// Turns a point by -angle about the centre of the extent, so that the direction `angle` becomes
// +x. With an angle of 90°, a point 10 above the centre becomes (10, 0).
Coord turnedBack(const WKSPointZ& p, const Box2& extent, double angle) {
    const double x = p.x - extent.centre().x, y = p.y - extent.centre().y;
    return {x * std::cos(angle) + y * std::sin(angle), y * std::cos(angle) - x * std::sin(angle)};
}

}  // namespace

HeightRange heightsOf(IGeodataXform* xform) {
    const auto sensor = innerXform<ISensorXform2>(xform);
    if (!sensor) return {0, 0};
    double low = noHeight, high = noHeight, constant = noHeight;
    check(sensor->get_MinimumZ(&low));
    check(sensor->get_MaximumZ(&high));
    // If only one limit is known it serves as both, and the range has no width.
    if (isHeight(low) || isHeight(high)) return {isHeight(low) ? low : high, isHeight(high) ? high : low};
    Variant average;  // asking for it opens the scanner's image, which sets the constant height
    if (const auto scanner = innerXform<IADSXform>(xform)) scanner->GetProperty(Bstr("AVERAGEZ"), average.out());
    check(sensor->get_ConstantZ(&constant));
    if (!isHeight(constant)) constant = 0;
    RpcModel model;  // an empty model, if there is no RPC, has a default height range
    if (const auto rpc = innerXform<IRPCXform>(xform)) check(rpc->QueryCoefficients(model.values.data()));
    // values[9] is taken as the whole width of the range: a constant height of 300 and a value of
    // 500 give 50 to 550.
    return {constant - model.values[9] / 2, constant + model.values[9] / 2};
}

// The half steps keep the points off the edges: a width of 100 with n = 5 gives 10, 30, 50, 70 and
// 90. Points come row by row.
std::vector<WKSPointZ> gridIn(const Box2& area, int n, double height) {
    std::vector<WKSPointZ> points;
    for (int row = 0; row < n; ++row)
        for (int column = 0; column < n; ++column)
            points.push_back(
                {area.xMin + area.width() * (column + 0.5) / n, area.yMin + area.height() * (row + 0.5) / n, height});
    return points;
}

StereoView::StereoView(StereoImage first, StereoImage second) : images_{std::move(first), std::move(second)} {
    const HeightRange a = heightsOf(images_[0].xform.get()), b = heightsOf(images_[1].xform.get());
    height_ = (a.middle() + b.middle()) / 2;
    // A quarter of the mean range, but at least 100. Ranges of 2000 and 1200 give 3200 / 8 = 400.
    // Without the lower limit, ranges of no width would give a step of 0, and geometry() would
    // find no direction between equal points.
    step_ = std::max(100.0, (a.maxHeight - a.minHeight + b.maxHeight - b.minHeight) / 8);
}

// The z of each point must hold the height of its ground before the call. Callers match the
// results to their own points by index.
std::vector<WKSPointZ> StereoView::seenByOther(size_t from, std::vector<WKSPointZ> points) const {
    moveThrough(*images_[from].xform, TransformForward, points);
    moveThrough(*images_[1 - from].xform, TransformReverse, points);
    return points;
}

double StereoView::resolution() const {
    double sum = 0;
    for (const StereoImage& image : images_) {
        // The pixel size is measured along the side that is the shortest on the ground, where the resolution is finest.
        const std::vector<WKSPointZ> corners = cornersOf(image.extent, height_);
        std::vector<WKSPointZ> ground = corners;
        moveThrough(*image.xform, TransformForward, ground);
        double shortest = INFINITY, pixels = 0;
        for (size_t i = 0; i < 4; ++i)
            for (size_t j = i + 1; j < 4; ++j) {
                const double length = std::hypot(ground[i].x - ground[j].x, ground[i].y - ground[j].y);
                // The negation also skips NaN lengths. If no length is usable, `shortest` stays
                // infinite, and the test after the loop raises the error.
                if (!(length < shortest)) continue;
                shortest = length;
                pixels = std::hypot(corners[i].x - corners[j].x, corners[i].y - corners[j].y);
            }
        sum += shortest / pixels;
    }
    if (!(sum > 0 && std::isfinite(sum))) fail(E_INVALIDARG, "An image doesn't see the ground.");
    return sum / 2;
}

// Intersects the bounding boxes of the two footprints, not the footprints themselves, so tilted
// images can have a centre that lies outside one of them. Corners without a place are left out.
WKSPointZ StereoView::centre() const {
    Box2 visibleAreas[2];
    for (size_t i = 0; i < 2; ++i) {
        std::vector<WKSPointZ> ground = cornersOf(images_[i].extent, height_);
        moveThrough(*images_[i].xform, TransformForward, ground);
        for (const WKSPointZ& p : ground)
            if (isPlace(p)) visibleAreas[i].add(Coord{p.x, p.y});
    }
    const Box2 both = visibleAreas[0].intersection(visibleAreas[1]);
    if (both.isEmpty()) fail(E_INVALIDARG, "The images don't see the same ground.");
    const Coord middle = both.centre();
    double z = noHeight;
    if (const auto high = images_[0].xform.query<IGeodataXform2>())
        if (high->GetZ(middle.x, middle.y, &z) != S_OK) z = noHeight;
    // A height of exactly 0 counts as unknown, like a failed query, and the mean height takes its
    // place.
    return {middle.x, middle.y, isHeight(z) && z != 0 ? z : height_};
}

// Moves the centre of each image across at 100 above and 100 below the mean height. Halving both
// shifts makes the sum their mean: 44 and 36 pixels give 40, so one pixel stands for 200 / 40 = 5
// units of height.
double StereoView::heightStep() const {
    double shiftLength = 0;
    for (size_t i = 0; i < 2; ++i) {
        const Coord c = images_[i].extent.centre();
        const auto seen = seenByOther(i, {{c.x, c.y, height_ + 100}, {c.x, c.y, height_ - 100}});
        shiftLength += std::hypot(seen[0].x - seen[1].x, seen[0].y - seen[1].y) / 2;
    }
    if (!(shiftLength > 0 && std::isfinite(shiftLength)))
        fail(E_INVALIDARG, "The images don't show how high the ground is.");
    return 200 / shiftLength;
}

EpipolarGeometry StereoView::geometry() const {
    const auto& [left, right] = images_;
    const std::vector<WKSPointZ> grid = gridIn(left.extent, 5, height_);
    // For each grid point of the left image, its places in the right one at three heights. They
    // lie along the epipolar line there.
    const auto inRight = seenByOther(0, grid), highRight = seenByOther(0, atHeight(grid, height_ + step_)),
               lowRight = seenByOther(0, atHeight(grid, height_ - step_));
    // The way back starts from the point at mean height for all three, so that they trace the
    // epipolar line of one right-hand point in the left image. The heights are set anew for each
    // trip.
    const auto inLeft = seenByOther(1, atHeight(inRight, height_)),
               highLeft = seenByOther(1, atHeight(inRight, height_ + step_)),
               lowLeft = seenByOther(1, atHeight(inRight, height_ - step_));

    std::vector<WKSPointZ> a, b;
    std::vector<double> angles[2];
    for (size_t i = 0; i < grid.size(); ++i) {
        // Only places that both images really show count, since the transforms may also answer for
        // points beyond the edges.
        if (!isInside(inRight[i], right.extent) || !isInside(inLeft[i], left.extent)) continue;
        // A higher place moves in opposite directions in the two images, so the right image's direction is reversed.
        const double l = std::atan2(highLeft[i].y - lowLeft[i].y, highLeft[i].x - lowLeft[i].x),
                     r = std::atan2(lowRight[i].y - highRight[i].y, lowRight[i].x - highRight[i].x);
        if (!std::isfinite(l + r)) continue;
        angles[0].push_back(l);
        angles[1].push_back(r);
        a.push_back(inLeft[i]);
        b.push_back(inRight[i]);
    }
    if (a.size() < 5) fail(E_INVALIDARG, "The images see too little of the same ground.");
    EpipolarGeometry geometry{{meanAngle(angles[0]), meanAngle(angles[1])}, 0, {}};

    // A linear fit of the rows of the second image to those of the first: scale and shift.
    const auto count = static_cast<double>(a.size());
    std::vector<Coord> e, f;
    Coord middleE{}, middleF{};
    for (size_t i = 0; i < a.size(); ++i) {
        e.push_back(turnedBack(a[i], left.extent, geometry.angles[0]));
        f.push_back(turnedBack(b[i], right.extent, geometry.angles[1]));
        middleE = {middleE.x + e[i].x / count, middleE.y + e[i].y / count};
        middleF = {middleF.x + f[i].x / count, middleF.y + f[i].y / count};
    }
    double together = 0, squares = 0;
    for (size_t i = 0; i < e.size(); ++i) {
        together += (e[i].y - middleE.y) * (f[i].y - middleF.y);
        squares += (f[i].y - middleF.y) * (f[i].y - middleF.y);
    }
    // The least-squares slope of the first image's rows over the second's. Rows of -20, 0, 20
    // against -10, 0, 10 give 400 / 200 = 2. Without any spread in the second image's rows this is
    // 0 / 0, which the next test refuses, as it does rows that run in opposite directions.
    geometry.scale = together / squares;
    if (!(geometry.scale > 0 && std::isfinite(geometry.scale)))
        fail(E_INVALIDARG, "The rows of the images don't follow each other.");
    // Each image takes half of the offset. With scale 2, middleE.y = 14 and middleF.y = 10 the
    // shift is 3, and both middles meet in row 17: 14 + 3 and 2 * 10 - 3.
    geometry.shift = {(geometry.scale * middleF.x - middleE.x) / 2, (geometry.scale * middleF.y - middleE.y) / 2};
    return geometry;
}

// Turns the image about its centre as turnedBack does, scales it to map units and puts the centre
// at the middle of the overlap, displaced by the shift. The cell of the second image is multiplied
// by the scale, so that its rows get the spacing of the first image's.
Affine StereoView::plane(size_t image, const EpipolarGeometry& geometry) const {
    const double cell = resolution(), size = image == 0 ? cell : cell * geometry.scale, sign = image == 0 ? 1 : -1;
    const double c = size * std::cos(geometry.angles[image]), s = size * std::sin(geometry.angles[image]);
    const Coord from = images_[image].extent.centre();
    const WKSPointZ to = centre();
    return {c,  s, to.x + sign * cell * geometry.shift.x - c * from.x - s * from.y,
            -s, c, to.y + sign * cell * geometry.shift.y + s * from.x - c * from.y};
}

// Follows two points on either side of the first image's centre, at right angles to its epipolar
// lines, into the second image's plane and measures how far their connection leans. If they land
// at (30, 1000) and (-30, -1000) from the centre, the lean is 0.03, and a place 1000 above the
// centre moves 30 to the left. Rows keep their y. The lean is measured in the plane, so the shear
// must follow `second`.
Affine StereoView::sheared(const Affine& second, const EpipolarGeometry& geometry) const {
    const Box2& extent = images_[0].extent;
    const Coord c = extent.centre();
    const double reach = std::hypot(extent.width(), extent.height()) / 6, across = geometry.angles[0] + M_PI / 2;
    const double x = reach * std::cos(across), y = reach * std::sin(across);
    const auto ends = seenByOther(0, {{c.x + x, c.y + y, height_}, {c.x - x, c.y - y, height_}});
    const Coord up = second({ends[0].x, ends[0].y}), down = second({ends[1].x, ends[1].y});
    const double lean = (up.x - down.x) / (up.y - down.y);
    if (!std::isfinite(lean)) fail(E_INVALIDARG, "The second image doesn't see the middle of the first.");
    return Affine{1, -lean, lean * centre().y, 0, 1, 0}.after(second);
}

StereoView::Pairs StereoView::corrected(const Affine& first, const Affine& second) const {
    const std::vector<WKSPointZ> grid = gridIn(images_[0].extent, 5, height_), otherPoints = seenByOther(0, grid);
    Pairs pairs;
    std::vector<Coord> currentPoints, targetPoints;
    double offset = 0;
    for (size_t i = 0; i < grid.size(); ++i) {
        if (!isPlace(otherPoints[i])) continue;
        currentPoints.push_back(second({otherPoints[i].x, otherPoints[i].y}));
        targetPoints.push_back(first({grid[i].x, grid[i].y}));
        pairs.from.push_back({otherPoints[i].x, otherPoints[i].y});
        offset += std::fabs(currentPoints.back().y - targetPoints.back().y);
    }
    // Too few points for a dependable quadratic fit, or rows that on average differ by less than
    // one map unit, leave the plane as it is.
    if (targetPoints.size() < 9 || offset / static_cast<double>(targetPoints.size()) < 1) return {};
    pairs.to = currentPoints;
    // The quadratic fit brings the rows together. Its x is then replaced by that of a linear fit,
    // because only the rows have to match and differences in x are what heights are read from.
    // currentPoints must stay unchanged for the second fit, so a copy is moved.
    Poly2::fit(2, currentPoints, targetPoints).apply(pairs.to);
    const Poly2 alongRows = Poly2::fit(1, currentPoints, targetPoints);
    for (size_t i = 0; i < currentPoints.size(); ++i) pairs.to[i].x = alongRows(currentPoints[i]).x;
    return pairs;
}

FittedMatrix StereoView::projection(size_t image) const {
    std::vector<WKSPointZ> ground;
    // Three heights of 81 points each, 243 in all. Points of a single level plane wouldn't
    // determine a projection matrix.
    for (const double height : {height_ - step_, height_, height_ + step_})
        for (const WKSPointZ& p : gridIn(images_[1 - image].extent, 9, height)) ground.push_back(p);
    moveThrough(*images_[1 - image].xform, TransformForward, ground);
    // The copy keeps the ground coordinates while `seen` turns into image coordinates. The fit
    // pairs the two by index.
    std::vector<WKSPointZ> seen = ground;
    moveThrough(*images_[image].xform, TransformReverse, seen);
    std::vector<Coord> points;
    for (const WKSPointZ& p : seen) points.push_back({p.x, p.y});
    return fitFrameMatrix(ground, points);
}

}  // namespace vexa
