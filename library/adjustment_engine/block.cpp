/*
 * Turns pixels into rays and places back into pixels, and from that finds where the points of a
 * block lie. `placePoints` groups the sights by point and has `meetingOf` intersect their rays,
 * which start from `directionOf` and are then refined on reprojection errors. Unknown places
 * travel through the block as NaN, which the depth test in `missedBy` and the finite test in
 * `seenFromOnePlace` filter out. `seenFromOnePlace` takes its scale from places already found, so
 * points have to be placed before it can tell anything.
 */
#include "adjustment_engine/block.h"

#include "adjustment_engine/crew.h"
#include "adjustment_engine/lens_slopes.h"
#include "platform/core/disjoint_sets.h"
#include "platform/core/median.h"
#include "platform/core/usable_cores.h"

#include <Eigen/Cholesky>

#include <algorithm>
#include <cmath>

namespace vexa {

BlockCamera BlockCamera::of(const FilmCamera& film, double pixel, double up) {
    const double f = film.focalLength;
    const auto& k = film.lens;
    return {f / pixel,
            {film.principalPoint.x / pixel, up * film.principalPoint.y / pixel},
            {k[0], k[1] * f * f, k[2] * std::pow(f, 4), k[3] * std::pow(f, 6), k[4] * f, up * k[5] * f}};
}
// Undoes `of` when given the same `pixel` and `up`; as `up` is 1 or -1, multiplying by it twice
// cancels. The focal length must not be 0, since the lens terms are divided by its powers.
// `measuredFocalLength` has no counterpart on film and is dropped.
FilmCamera BlockCamera::onFilm(double pixel, double up) const {
    const double f = focalLength * pixel;
    return {f,
            {principalPoint.x * pixel, up * principalPoint.y * pixel},
            {lens[0], lens[1] / (f * f), lens[2] / std::pow(f, 4), lens[3] / std::pow(f, 6), lens[4] / f,
             up * lens[5] / f}};
}

Coord BlockCamera::withLens(Coord p) const {
    const LensSlopes bent(lens, p);
    return bent.imagePoint;
}
Coord BlockCamera::pixelOf(Coord direction) const {
    const Coord bent = withLens(direction);
    return {principalPoint.x + focalLength * bent.x, principalPoint.y + focalLength * bent.y};
}
// Inverts the lens by Newton's method, starting from the distorted direction itself. Each round
// solves a 2 x 2 system whose matrix is symmetric, hence the single mixed slope `xy`.
Coord BlockCamera::directionOf(Coord pixel) const {
    const Coord seen{(pixel.x - principalPoint.x) / focalLength, (pixel.y - principalPoint.y) / focalLength};
    Coord p = seen;
    for (int round = 0; round < 20; ++round) {
        const LensSlopes bent(lens, p);
        const double offX = bent.imagePoint.x - seen.x, offY = bent.imagePoint.y - seen.y;
        const double size = bent.xx * bent.yy - bent.xy * bent.xy;
        // A determinant that isn't positive means that the lens mapping folds over here, so a step
        // could lead to a wrong branch. The negated test also catches NaN.
        if (!(size > 0)) break;
        const double x = (offX * bent.yy - offY * bent.xy) / size, y = (offY * bent.xx - offX * bent.xy) / size;
        p.x -= x;
        p.y -= y;
        if (std::fabs(x) + std::fabs(y) < 1e-12) return p;
    }
    // Reached after a fold or after 20 rounds without convergence. Callers have to test for NaN,
    // as `meetingOf` does with `allFinite`.
    return {NAN, NAN};
}

std::optional<Coord> Block::missedBy(const Sight& sight, const Vector3& place) const {
    const BlockImage& image = images[static_cast<size_t>(sight.image)];
    // For other sensors, visibility is decided by `SightSlopes` alone; `isPlaced` isn't consulted
    // on this path.
    if (image.sensor) {
        const SightSlopes slopes(*this, sight, place);
        return slopes.isVisible ? std::optional(Coord{slopes.deviation[0], slopes.deviation[1]}) : std::nullopt;
    }
    const Rotation& m = image.rotation;
    const double x = place[0] - image.centre[0], y = place[1] - image.centre[1], z = place[2] - image.centre[2];
    const double depth = m[6] * x + m[7] * y + m[8] * z;
    // Written as a negation so that a place of NaN, whose depth is NaN too, also yields no result.
    if (!(depth > 0) || !image.isPlaced) return std::nullopt;
    const Coord seen =
        cameraOf(sight).pixelOf({(m[0] * x + m[1] * y + m[2] * z) / depth, (m[3] * x + m[4] * y + m[5] * z) / depth});
    return Coord{seen.x - sight.pixel.x, seen.y - sight.pixel.y};
}

size_t threadsFor(const Block& block) { return block.sights.size() < 5000 ? 1 : usableCores(); }

// The first sight decides for all whether they are treated as other sensors or as frame cameras,
// so the two kinds must not be mixed in one call. `squares` is 0 whenever there is no result.
std::optional<Vector3> meetingOf(const Block& block, std::span<const Sight* const> sights, double* squares) {
    if (squares) *squares = 0;
    if (sights.size() < 2) return std::nullopt;
    // The point closest to all rays, relative to the first camera.
    const OtherSensor* sensor = block.images[static_cast<size_t>(sights[0]->image)].sensor;
    // Working relative to a nearby origin keeps digits that large map coordinates would cost in
    // the sums below.
    const Vector3 origin =
        sensor ? sensor->placeOf(sights[0]->pixel) : block.images[static_cast<size_t>(sights[0]->image)].centre;
    Eigen::Matrix3d sums = Eigen::Matrix3d::Zero();
    Eigen::Vector3d values = Eigen::Vector3d::Zero();
    double narrowest = 1;
    Eigen::Vector3d firstRay = Eigen::Vector3d::Zero();
    for (const Sight* sight : sights) {
        if (sensor) break;
        const BlockImage& image = block.images[static_cast<size_t>(sight->image)];
        const Coord d = block.cameraOf(*sight).directionOf(sight->pixel);
        const Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>> rotation(image.rotation.data());
        const Eigen::Vector3d ray = (rotation.transpose() * Eigen::Vector3d(d.x, d.y, 1)).normalized();
        if (!ray.allFinite()) return std::nullopt;
        if (sight == sights[0]) firstRay = ray;
        narrowest = std::min(narrowest, std::fabs(ray.dot(firstRay)));
        // This matrix removes the part of a vector that runs along the ray. Summed over all rays,
        // it gives the linear equations for the point with the least squared distance to them.
        const Eigen::Matrix3d across = Eigen::Matrix3d::Identity() - ray * ray.transpose();
        sums += across;
        values += across * Eigen::Vector3d(image.centre[0] - origin[0], image.centre[1] - origin[1],
                                           image.centre[2] - origin[2]);
    }
    // Each ray is compared with the first one only. The cosine 1 - 1e-7 belongs to an angle of
    // about 0.00045 radians. Opposite rays count as parallel, too, because of `fabs`.
    if (!sensor && narrowest > 1 - 1e-7) return std::nullopt;  // the rays meet at less than 0.03 degrees
    Eigen::Vector3d meeting = sensor ? Eigen::Vector3d::Zero() : Eigen::Vector3d(sums.llt().solve(values));

    // Refines the point until its reprojection errors are smallest. The height of the ground is a further observation.
    // The weight of this equation is so low that it only matters where the rays are nearly parallel.
    constexpr double pixel = 0.5;  // the accuracy of a measurement
    // The origin lies at about ground height, so the observation says that the relative height is
    // 0, give or take `relief`. A relief of 100 gives the weight 0.000025; an infinite one gives 0
    // and switches the observation off.
    const double heightWeight = sensor ? std::pow(pixel / sensor->relief, 2) : 0;
    double left = 0;
    for (int round = 0; round < 4; ++round) {
        Eigen::Matrix3d normal = Eigen::Matrix3d::Zero();
        Eigen::Vector3d side = Eigen::Vector3d::Zero();
        normal(2, 2) = heightWeight;
        side[2] = heightWeight * meeting[2];
        left = 0;
        for (const Sight* sight : sights) {
            const SightSlopes slopes(block, *sight,
                                     {meeting[0] + origin[0], meeting[1] + origin[1], meeting[2] + origin[2]});
            if (!slopes.isVisible) return std::nullopt;
            normal += slopes.byPlace.transpose() * slopes.byPlace;
            side += slopes.byPlace.transpose() * slopes.deviation;
            left += slopes.deviation.squaredNorm();
        }
        const Eigen::Vector3d step = normal.llt().solve(side);
        if (!step.allFinite()) return std::nullopt;
        meeting -= step;
        // This product is the drop in squared error that the linear model predicts for the step.
        // Once it is negligible, it is subtracted from `left`, which was summed before the step,
        // instead of projecting everything again.
        if (side.dot(step) < 1e-6) {
            left -= side.dot(step);
            break;
        }
    }
    // The predicted drop can slightly exceed the sum when the errors are almost 0, hence the lower
    // limit.
    if (squares) *squares = std::max(left, 0.0);
    return Vector3{meeting[0] + origin[0], meeting[1] + origin[1], meeting[2] + origin[2]};
}

std::vector<bool> seenFromOnePlace(const Block& block) {
    const auto apart = [](const Vector3& a, const Vector3& b) {
        return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
    };
    // The reference return type is needed: `firstCentres` keeps addresses of centres inside the
    // block.
    const auto centreOf = [&](const Sight& sight) -> const Vector3& {
        return block.images[static_cast<size_t>(sight.image)].centre;
    };
    std::vector<const Vector3*> firstCentres(block.points.size());
    std::vector<double> bases(block.points.size()), ways;
    for (const Sight& sight : block.sights) {
        const auto p = static_cast<size_t>(sight.point);
        if (!block.images[static_cast<size_t>(sight.image)].isPlaced) continue;
        if (!firstCentres[p]) firstCentres[p] = &centreOf(sight);
        // Measures from the first camera that saw the point, not between all pairs, which takes
        // one pass over the sights.
        bases[p] = std::max(bases[p], apart(centreOf(sight), *firstCentres[p]));
        if (std::isfinite(block.points[p][0])) ways.push_back(apart(centreOf(sight), block.points[p]));
    }
    constexpr double least = 0.01;  // the distance between cameras, as a share of that to the ground: half a degree
    // With a median distance of 100 to the ground, points whose cameras lie less than 1 apart are
    // marked. Points without a placed image keep a base of 0 and are marked as well. If no point
    // has a place, the limit is 0 and none is marked.
    const double near = ways.empty() ? 0 : least * upperMedian(ways);
    std::vector<bool> are;
    for (const double base : bases) are.push_back(base < near);
    return are;
}

void forEachSite(const Block& block, const std::function<void(const Block& site)>& visit) {
    DisjointSets sets(block.images.size());
    std::vector<int32_t> viewers(block.points.size(), -1), sightCounts(block.images.size());
    for (const Sight& sight : block.sights) {
        ++sightCounts[static_cast<size_t>(sight.image)];
        int32_t& viewer = viewers[static_cast<size_t>(sight.point)];
        if (viewer < 0) viewer = sight.image;
        // Joining each image with the first viewer of the point is enough to link all its viewers.
        // If images 0 and 1 share a point, and 1 and 2 another, all three form one site. Sights
        // count here even when not in use.
        sets.join(viewer, sight.image);
    }
    const std::vector<int32_t> sites = sets.numbers();
    // `std::ranges::max` needs a list that isn't empty, so the block must have at least one image.
    for (int32_t number = 0; number <= std::ranges::max(sites); ++number) {
        if (std::ranges::count(sites, number) < 2) continue;  // a flight over water has thousands of these
        // Images keep their indices, but points are renumbered, and cameras and sights stay empty.
        // `visit` therefore can't call `cameraOf` on the site.
        Block site{.images = block.images};
        for (size_t i = 0; i < sites.size(); ++i)
            if (sites[i] != number || sightCounts[i] < leastSights) site.images[i].isPlaced = false;
        for (size_t p = 0; p < viewers.size(); ++p)
            if (viewers[p] >= 0 && sites[static_cast<size_t>(viewers[p])] == number)
                site.points.push_back(block.points[p]);
        visit(site);
    }
}

void placePoints(Block& block) {
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    Crew crew(threadsFor(block));
    // Each call writes only its own entry of `points`, so the threads need no lock. A point with
    // fewer than two usable sights loses its former place and becomes NaN.
    crew.forEachInParts(block.points.size(), [&](size_t point) {
        std::vector<const Sight*> sights;
        for (const int32_t i : ofPoint.of(point)) {
            const Sight& sight = block.sights[static_cast<size_t>(i)];
            if (sight.isUsed && block.images[static_cast<size_t>(sight.image)].isPlaced) sights.push_back(&sight);
        }
        block.points[point] = meetingOf(block, sights).value_or(Vector3{NAN, NAN, NAN});
    });
}

}  // namespace vexa
