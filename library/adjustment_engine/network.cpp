#include "adjustment_engine/network.h"

#include "adjustment_engine/blunders.h"
#include "adjustment_engine/lean.h"
#include "adjustment_engine/relative_pose.h"
#include "adjustment_engine/resection.h"
#include "adjustment_engine/similarity.h"
#include "matching/robust_fit.h"
#include "platform/core/median.h"

#include <Eigen/Eigenvalues>

#include <algorithm>
#include <cmath>
#include <map>

namespace vexa {
namespace {

// bench/flights.py tells which flights a change of these constants makes worse.
constexpr size_t leastShared = 12;  // points that an image must share to be tied to others

void place(BlockImage& image, const Eigen::Matrix3d& rotation, const Eigen::Vector3d& shift) {
    const Eigen::Vector3d centre = -rotation.transpose() * shift;
    for (size_t i = 0; i < 3; ++i) image.centre[i] = centre[static_cast<Eigen::Index>(i)];
    for (int i = 0; i < 9; ++i) image.rotation[static_cast<size_t>(i)] = rotation(i / 3, i % 3);
    image.isPlaced = true;
}

class Network {
public:
    Network(Block& block, const NetworkOptions& options)
        : block_(block),
          options_(options),
          ofPoint_(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; }),
          ofImage_(block.sights, block.images.size(), [](const Sight& sight) { return sight.image; }) {}

    size_t build() {
        const Block start = block_;
        Block bestBlock;
        size_t mostPlaced = 0;
        int tries = 0;
        for (const auto& [first, second] : startingPairs()) {
            block_ = start;
            const size_t placed = growFrom(first, second);
            if (placed > mostPlaced) {
                mostPlaced = placed;
                bestBlock = block_;
            }
            // Stops once most images have a place, and after five starts: a further start rarely places more.
            if (2 * mostPlaced > block_.images.size() || ++tries == 5) break;
        }
        if (mostPlaced < std::clamp<size_t>(block_.images.size(), 2, 3)) return 0;
        block_ = std::move(bestBlock);
        BundleOptions options = bundleOptions();
        options.checkpoint = options_.lastRound;
        adjustAndJudge(block_, options);
        return mostPlaced;
    }

private:
    const Sight& sight(int32_t index) const { return block_.sights[static_cast<size_t>(index)]; }
    double focal(size_t image) const {
        return block_.cameras[static_cast<size_t>(block_.images[image].camera)].focalLength;
    }
    Coord directionOf(const Sight& sight) const { return block_.cameraOf(sight).directionOf(sight.pixel); }

    // Pairs of images that share many points and see them from different sides, the best first.
    std::vector<std::pair<size_t, size_t>> startingPairs() const {
        std::map<std::pair<int32_t, int32_t>, int32_t> sharedPointCounts;
        for (size_t p = 0; p < block_.points.size(); ++p) {
            const auto sights = ofPoint_.of(p);
            for (size_t i = 0; i < sights.size(); ++i)
                for (size_t k = i + 1; k < sights.size(); ++k) {
                    const auto [a, b] = std::minmax(sight(sights[i]).image, sight(sights[k]).image);
                    if (a != b) ++sharedPointCounts[{a, b}];
                }
        }
        std::vector<std::pair<int32_t, std::pair<int32_t, int32_t>>> pairs;
        for (const auto& [images, count] : sharedPointCounts)
            if (count >= static_cast<int32_t>(leastShared)) pairs.push_back({count, images});
        std::ranges::stable_sort(pairs, std::greater(), [](const auto& pair) { return pair.first; });
        // Pairs that share most points may have been taken from nearly the same place, so that others from all over the
        // list are tried, too.
        std::vector<std::pair<double, std::pair<size_t, size_t>>> rankedPairs;
        const size_t looks = std::min<size_t>(pairs.size(), 30);
        for (size_t i = 0; i < looks; ++i) {
            options_.checkpoint(0);
            const auto [a, b] = pairs[i * pairs.size() / looks / (i % 2 ? 1 : 4)].second;
            const auto first = static_cast<size_t>(a), second = static_cast<size_t>(b);
            if (const double worth = reliabilityOf(first, second); worth > 0)
                rankedPairs.push_back({worth, {first, second}});
        }
        std::ranges::stable_sort(rankedPairs, std::greater(), [](const auto& pair) { return pair.first; });
        std::vector<std::pair<size_t, size_t>> best;
        for (const auto& [worth, images] : rankedPairs)
            if (std::ranges::find(best, images) == best.end()) best.push_back(images);
        return best;
    }

    std::vector<SeenTwice> seenByBoth(size_t first, size_t second) const {
        std::map<int32_t, Coord> seen;
        for (const int32_t s : ofImage_.of(first)) seen.emplace(sight(s).point, directionOf(sight(s)));
        std::vector<SeenTwice> both;
        for (const int32_t s : ofImage_.of(second))
            if (const auto found = seen.find(sight(s).point); found != seen.end())
                if (const Coord to = directionOf(sight(s)); std::isfinite(found->second.x + to.x))
                    both.push_back({found->second, to});
        return both;
    }
    std::optional<RobustFit<RelativePose>> poseOf(size_t first, size_t second) const {
        const std::vector<SeenTwice> seen = seenByBoth(first, second);
        if (seen.size() < leastShared) return std::nullopt;
        return robustFit<RelativePose>(seen, 0.5 * options_.tolerance / std::min(focal(first), focal(second)), 500);
    }
    double reliabilityOf(size_t first, size_t second) const {
        const std::vector<SeenTwice> commonPoints = seenByBoth(first, second);
        const auto fit = poseOf(first, second);
        if (!fit) return 0;
        std::vector<double> angles;
        for (size_t i = 0; i < commonPoints.size(); ++i) {
            if (!fit->fits[i]) continue;
            const Eigen::Vector3d p(commonPoints[i].from.x, commonPoints[i].from.y, 1),
                q(commonPoints[i].to.x, commonPoints[i].to.y, 1);
            angles.push_back(
                std::acos(std::clamp((fit->model.rotation * p).normalized().dot(q.normalized()), -1.0, 1.0)));
        }
        if (angles.size() < leastShared) return 0;
        const double usual = upperMedian(angles);
        constexpr double enough = 0.2;  // radians; wider angles between the rays are no better
        return usual > 0.02 ? static_cast<double>(angles.size()) * std::min(usual, enough) : 0;
    }

    size_t growFrom(size_t first, size_t second) {
        const auto pose = poseOf(first, second);
        if (!pose) return 0;
        for (BlockImage& image : block_.images) image.isPlaced = false;
        for (Vector3& point : block_.points) point = {NAN, NAN, NAN};
        for (Sight& one : block_.sights) one.isUsed = true;
        place(block_.images[first], Eigen::Matrix3d::Identity(), Eigen::Vector3d::Zero());
        place(block_.images[second], pose->model.rotation, pose->model.shift);
        placeSeenBy(first);
        size_t placedCount = 2, adjustedCount = 2;
        settle(8);
        for (;;) {
            const std::vector<size_t> next = nextImages();
            size_t addedCount = 0;
            for (const size_t image : next) {
                options_.checkpoint(placedCount);
                if (resect(image)) {
                    ++addedCount;
                    ++placedCount;
                    placeSeenBy(image);
                }
                if (placedCount >= adjustedCount + std::max<size_t>(1, adjustedCount / 4)) {
                    settle(placedCount < 10 ? 8 : 4);
                    adjustedCount = placedCount;
                }
            }
            if (addedCount) continue;
            if (adjustedCount == placedCount) return placedCount;
            // better orientations may let further images in
            settle(8);
            adjustedCount = placedCount;
        }
    }

    // The images that see most of the points with a place.
    std::vector<size_t> nextImages() const {
        std::vector<std::pair<size_t, size_t>> counts;
        for (size_t i = 0; i < block_.images.size(); ++i) {
            if (block_.images[i].isPlaced) continue;
            size_t count = 0;
            for (const int32_t s : ofImage_.of(i))
                count += std::isfinite(block_.points[static_cast<size_t>(sight(s).point)][0]);
            if (count >= leastShared) counts.push_back({count, i});
        }
        std::ranges::stable_sort(counts, std::greater(), [](const auto& one) { return one.first; });
        std::vector<size_t> next;
        for (const auto& [count, image] : counts)
            if (3 * count >= 2 * counts[0].first || next.size() < 2) next.push_back(image);
        return next;
    }

    bool resect(size_t image) {
        std::vector<SeenPlace> visiblePlaces;
        for (const int32_t s : ofImage_.of(image)) {
            const Vector3& place = block_.points[static_cast<size_t>(sight(s).point)];
            const Coord direction = directionOf(sight(s));
            if (std::isfinite(place[0]) && std::isfinite(direction.x)) visiblePlaces.push_back({direction, place});
        }
        const double tolerance = options_.tolerance / focal(image);
        const auto fit = robustFit<CameraPose>(visiblePlaces, tolerance, 500);
        if (!fit || fit->count < std::max(leastShared, visiblePlaces.size() / 3)) return false;
        CameraPose pose = fit->model;
        for (int round = 0; round < 2; ++round) {
            std::vector<SeenPlace> good;
            for (const SeenPlace& one : visiblePlaces)
                if (pose.distance(one) <= tolerance) good.push_back(one);
            CameraPose better = pose;
            if (good.size() < leastShared || !better.refine(good)) break;
            pose = better;
        }
        place(block_.images[image], pose.rotation, pose.shift);
        return true;
    }

    // Places the points that this image sees together with others.
    void placeSeenBy(size_t image) {
        std::vector<const Sight*> sights;
        for (const int32_t s : ofImage_.of(image)) placePoint(static_cast<size_t>(sight(s).point), sights);
    }
    void placePoint(size_t point, std::vector<const Sight*>& sights) {
        if (std::isfinite(block_.points[point][0])) return;
        sights.clear();
        for (const int32_t t : ofPoint_.of(point))
            if (block_.images[static_cast<size_t>(sight(t).image)].isPlaced) sights.push_back(&sight(t));
        double left = 0;
        const auto place = meetingOf(block_, sights, &left);
        if (place && left <= options_.tolerance * options_.tolerance * static_cast<double>(sights.size()))
            block_.points[point] = *place;
    }

    BundleOptions bundleOptions() const {
        BundleOptions options;
        // The camera centres are observations, too, so that the network doesn't drift. Their weight is negligible
        // beside that of the sights.
        double size = 0;
        const Vector3* first = nullptr;
        for (const BlockImage& image : block_.images)
            if (image.isPlaced) {
                if (!first) first = &image.centre;
                for (size_t k = 0; k < 3; ++k) size = std::max(size, std::fabs(image.centre[k] - (*first)[k]));
            }
        for (size_t i = 0; i < block_.images.size(); ++i)
            if (block_.images[i].isPlaced)
                options.centres.push_back({static_cast<int32_t>(i), block_.images[i].centre, {size, size, size}});
        options.cameras = options_.cameras;
        return options;
    }

    void settle(int rounds) {
        BundleOptions options = bundleOptions();
        options.rounds = rounds;
        size_t placed = 0;
        for (const BlockImage& image : block_.images) placed += image.isPlaced;
        if (placed < 5) options.cameras.clear();  // two or three images fit many lenses
        options.checkpoint = [&] { options_.checkpoint(placed); };
        adjust(block_, options);
        // Points that don't fit lose their place. Later images that see them may give them a new one.
        std::vector<const Sight*> sights;
        for (size_t p = 0; p < block_.points.size(); ++p) {
            if (std::isfinite(block_.points[p][0])) {
                double largestMiss = 0;
                for (const int32_t s : ofPoint_.of(p))
                    if (block_.images[static_cast<size_t>(sight(s).image)].isPlaced) {
                        const auto missed = block_.missedBy(sight(s));
                        largestMiss = std::max(largestMiss, missed ? std::hypot(missed->x, missed->y) : INFINITY);
                    }
                if (largestMiss > 2 * options_.tolerance) block_.points[p] = {NAN, NAN, NAN};
            }
            placePoint(p, sights);
        }
    }

    Block& block_;
    const NetworkOptions& options_;
    Grouping ofPoint_, ofImage_;
};

// Drops images with recorded places that are far off, as when a receiver had lost its satellites. They would stretch
// and turn the whole network.
void dropMisplacedImages(std::vector<size_t>& images, std::vector<Vector3>& from, std::vector<Vector3>& to) {
    constexpr double maxErrorRatio = 4;  // times the median error
    const auto drop = [&](ptrdiff_t i) {
        images.erase(images.begin() + i);
        from.erase(from.begin() + i);
        to.erase(to.begin() + i);
    };
    const auto usualMiss = [&](const Similarity& toMap) {
        std::vector<double> misses = toMap.misses(from, to);
        return upperMedian(misses);
    };
    const size_t least = std::max<size_t>(3, from.size() * 2 / 3);
    constexpr size_t fewest = 10;  // of fewer images, most may agree by chance
    if (from.size() >= fewest) {
        // Several wrong places side by side, as at the start of a flight, pull a fit of all images to them.
        const auto ofAll = Similarity::between(from, to), ofMost = Similarity::ofMost(from, to);
        if (!ofAll || !ofMost) return;
        const double usual = usualMiss(*ofMost);
        if (maxErrorRatio * usual < usualMiss(*ofAll)) {
            const std::vector<double> misses = ofMost->misses(from, to);
            for (size_t i = misses.size(); i-- > 0;)
                if (misses[i] > maxErrorRatio * usual) drop(static_cast<ptrdiff_t>(i));
        }
    }
    while (from.size() > least) {
        const auto toMap = Similarity::between(from, to);
        if (!toMap) return;
        std::vector<double> misses = toMap->misses(from, to);
        const auto worst = std::ranges::max_element(misses) - misses.begin();
        const double most = misses[static_cast<size_t>(worst)];
        if (most <= maxErrorRatio * upperMedian(misses)) return;
        drop(worst);
    }
}

// The direction in which an image looks in the map, once `toMap` has brought it there: the recorded one with the
// network's heading, or straight down when the recorded one isn't plausible.
Vector3 viewDirectionOf(const BlockImage& image, const Similarity& toMap, const BlockImage& known) {
    using Rows = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
    Rotation now;
    Eigen::Map<Rows>(now.data()) =
        Eigen::Map<const Rows>(image.rotation.data()) * Eigen::Map<const Rows>(toMap.rotation.data()).transpose();
    const Eigen::RowVector3d look = withHeadingOf(now, known.rotation).row(2);
    constexpr double downwards = -0.5;
    return look[2] < downwards ? Vector3{look[0], look[1], look[2]} : Vector3{0, 0, -1};
}

// The direction in which a strip runs, as long as places usually lie from its middle.
Eigen::Vector3d lengthOf(const std::vector<Vector3>& places) {
    const auto count = static_cast<Eigen::Index>(places.size());
    Eigen::Matrix3Xd offsets = Eigen::Map<const Eigen::Matrix3Xd>(places[0].data(), 3, count);
    offsets.colwise() -= offsets.rowwise().mean().eval();
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(offsets * offsets.transpose() / count);
    return std::sqrt(axes.eigenvalues()[2]) * axes.eigenvectors().col(2);
}

// A point beside a strip, to the side where a camera looks, and about as far away as the strip is long. What the look
// says along the strip doesn't count, as the places settle how the strip slopes.
Vector3 besideStrip(const Vector3& place, const Eigen::Vector3d& length, const Vector3& look) {
    const Eigen::Vector3d across = length.cross(Eigen::Vector3d(look.data())).cross(length).normalized(),
                          point = Eigen::Vector3d(place.data()) + 2 * length.norm() * across;
    return {point[0], point[1], point[2]};
}

}  // namespace

size_t buildNetwork(Block& block, const NetworkOptions& options) { return Network(block, options).build(); }

bool fitToPlaces(Block& block, const std::vector<BlockImage>& recordedImages) {
    std::vector<Vector3> from, to;
    std::vector<size_t> images;
    for (size_t i = 0; i < recordedImages.size(); ++i)
        if (block.images[i].isPlaced && recordedImages[i].isPlaced) {
            images.push_back(i);
            from.push_back(block.images[i].centre);
            to.push_back(recordedImages[i].centre);
        }
    if (from.size() < std::clamp<size_t>(recordedImages.size(), 2, 3)) return false;
    dropMisplacedImages(images, from, to);
    auto toMap = Similarity::between(from, to);
    // In narrower strips, the rotation about the length comes from errors of the receivers alone.
    constexpr double narrow = 0.1;
    if (std::min(widthBesideLength(to), widthBesideLength(from)) < narrow) {
        // The positions of cameras in a straight strip don't determine its rotation about its own length; only their
        // view directions do. So a point beside the strip must lie where each camera was recorded to look, too. Recorded
        // headings may be wrong: the network's own replace them once the cameras look down.
        const Eigen::Vector3d sourceLength = lengthOf(from), targetLength = lengthOf(to);
        if (!(sourceLength.norm() > 0) || !(targetLength.norm() > 0)) return false;
        for (int round = 0; round < 3; ++round) {
            from.resize(images.size());
            to.resize(images.size());
            for (size_t i = 0; i < images.size(); ++i) {
                const BlockImage& image = block.images[images[i]];
                const Rotation& m = image.rotation;
                from.push_back(besideStrip(from[i], sourceLength, {m[6], m[7], m[8]}));
                to.push_back(besideStrip(
                    to[i], targetLength,
                    round == 0 ? Vector3{0, 0, -1} : viewDirectionOf(image, *toMap, recordedImages[images[i]])));
            }
            const auto steady = Similarity::between(from, to);
            if (!steady) break;
            toMap = steady;
        }
    }
    if (!toMap) return false;
    for (BlockImage& image : block.images) {
        if (!image.isPlaced) continue;
        image.centre = toMap->apply(image.centre);
        const Rotation m = image.rotation;
        const Rotation& a = toMap->rotation;
        for (size_t r = 0; r < 3; ++r)
            for (size_t c = 0; c < 3; ++c)
                image.rotation[3 * r + c] =
                    m[3 * r] * a[3 * c] + m[3 * r + 1] * a[3 * c + 1] + m[3 * r + 2] * a[3 * c + 2];
    }
    for (Vector3& point : block.points) point = toMap->apply(point);
    return true;
}

}  // namespace vexa
