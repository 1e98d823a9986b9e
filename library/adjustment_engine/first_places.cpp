#include "adjustment_engine/first_places.h"

#include "adjustment_engine/calibration.h"
#include "adjustment_engine/lean.h"
#include "adjustment_engine/network.h"
#include "platform/core/median.h"

#include <Eigen/Geometry>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

using Rows = Eigen::Map<Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>;

// bench/flights.py tells which flights a change of these constants makes worse.
constexpr double likely = 4;  // in standard deviations: what is further off contradicts the images

bool isFar(const KnownPlace& known, const Block& block, double limit = likely) {
    const Vector3& centre = block.images[static_cast<size_t>(known.of)].centre;
    for (size_t k = 0; k < 3; ++k)
        if (std::fabs(centre[k] - known.place[k]) > limit * known.deviations[k]) return true;
    return false;
}

// Counts the images without a place or with a wrong one: their usual reprojection error is more than chance and an
// unknown lens explain, or they have moved too far from their recorded places.
size_t countMisplaced(const Block& block, const std::vector<KnownPlace>& centres) {
    constexpr double usualMiss = 5;
    const Grouping ofImage(block.sights, block.images.size(), [](const Sight&sight) { return sight.image; }),
        ofPoint(block.sights, block.points.size(), [](const Sight&sight) { return sight.point; });
    const std::vector<bool> sayNothing = seenFromOnePlace(block);
    std::vector<bool> isLost(block.images.size());
    std::vector<double> misses;
    size_t tiedCount = 0, unknownCount = 0;  // images that share points, and those of them that these tell nothing of
    for (size_t i = 0; i < isLost.size(); ++i) {
        misses.clear();
        bool isTied = false;
        for (const int32_t s : ofImage.of(i)) {
            const Sight& sight = block.sights[static_cast<size_t>(s)];
            const auto point = static_cast<size_t>(sight.point);
            if (ofPoint.of(point).size() < 2) continue;
            isTied = true;
            if (sayNothing[point]) continue;
            const auto missed = block.missedBy(sight);
            misses.push_back(missed ? std::hypot(missed->x, missed->y) : INFINITY);
        }
        tiedCount += isTied;
        unknownCount += isTied && misses.empty();
        if (misses.empty()) continue;
        isLost[i] = upperMedian(misses) > usualMiss;
    }
    // Places on another continent pull the ground so far away that nothing contradicts anything.
    if (2 * unknownCount > tiedCount) return isLost.size();
    for (const KnownPlace& known : centres)
        if (isFar(known, block)) isLost[static_cast<size_t>(known.of)] = true;
    return static_cast<size_t>(std::ranges::count(isLost, true));
}

// A block of these images alone, with what they see. Its points have no places yet.
Block partOf(const Block& block, const std::vector<size_t>& images) {
    Block part{.cameras = block.cameras};
    std::vector<int32_t> places(block.images.size(), -1);
    for (const size_t i : images) {
        places[i] = static_cast<int32_t>(part.images.size());
        part.images.push_back(block.images[i]);
    }
    for (Sight sight : block.sights)
        if ((sight.image = places[static_cast<size_t>(sight.image)]) >= 0) part.sights.push_back(sight);
    part.points.assign(block.points.size(), {NAN, NAN, NAN});
    return part;
}

// The recorded positions and angles of images, without those that were dropped as wrong.
struct RecordedPoses {
    BundleOptions options;
    std::vector<BlockImage> images;
    std::vector<int32_t> heights;  // images whose recorded heights are misleading
    bool isTiltOpen = false;
};

// Whether a network is tilted because the ground really slopes: cameras without recorded headings may be mounted
// obliquely and look down a slope. The recorded heights agree with the network then.
bool areHeightsRight(const Block& flight, const BundleOptions& recordedPoses) {
    constexpr double maxMeanSquare = 1;  // mean of squares, in standard deviations
    double squares = 0, count = 0;
    for (const KnownTurn& known : recordedPoses.turns)
        if (flight.images[static_cast<size_t>(known.image)].isPlaced && known.deviations[2] < unknownHeading)
            return false;
    for (const KnownPlace& known : recordedPoses.centres)
        if (const BlockImage& image = flight.images[static_cast<size_t>(known.of)]; image.isPlaced) {
            squares += std::pow((image.centre[2] - known.place[2]) / known.deviations[2], 2);
            ++count;
        }
    return squares < maxMeanSquare * count;
}

// Corrects a network that leans because it was fitted to heights that drift. It is set upright and fitted to the
// recorded places in plan only. The network's own heights then replace the recorded ones, with the scatter between both
// as their deviation.
void correctDriftingHeights(Block& flight, RecordedPoses& recordedPoses) {
    const auto lean = leanOf(flight, recordedPoses.options.turns);
    if (!lean) return;
    recordedPoses.isTiltOpen = true;
    if (areHeightsRight(flight, recordedPoses.options)) return;
    setUpright(flight, *lean);
    std::vector<BlockImage> level = recordedPoses.images;
    // Each round improves the scale, which the wrong heights had changed as well.
    for (int round = 0; round < 3; ++round) {
        std::vector<double> up;
        for (size_t i = 0; i < level.size(); ++i)
            if (flight.images[i].isPlaced) up.push_back(recordedPoses.images[i].centre[2] - flight.images[i].centre[2]);
        const double usual = upperMedian(up);
        for (size_t i = 0; i < level.size(); ++i)
            if (flight.images[i].isPlaced) level[i].centre[2] = flight.images[i].centre[2] + usual;
        fitToPlaces(flight, level);
    }
    double squares = 0, count = 0;
    for (size_t i = 0; i < level.size(); ++i)
        if (flight.images[i].isPlaced) {
            squares += std::pow(recordedPoses.images[i].centre[2] - level[i].centre[2], 2);
            ++count;
        }
    for (KnownPlace& known : recordedPoses.options.centres) {
        if (!flight.images[static_cast<size_t>(known.of)].isPlaced) continue;
        known.place[2] = level[static_cast<size_t>(known.of)].centre[2];
        known.deviations[2] = std::max(known.deviations[2], std::sqrt(squares / count));
        recordedPoses.heights.push_back(known.of);
    }
    recordedPoses.images = std::move(level);
}

// Builds networks from shared points alone, and fits each to the recorded places of its images. Flights that share no
// points make a network each.
Block orientFromPointsAlone(const Block& start, RecordedPoses& recordedPoses) {
    Block network = start;
    std::vector<size_t> left;
    for (size_t i = 0; i < network.images.size(); ++i) {
        network.images[i].isPlaced = false;
        left.push_back(i);
    }
    const std::vector<BlockImage> unplacedImages = network.images;
    const size_t least = std::clamp<size_t>(left.size(), 2, 3);  // a network of two images needs a block of two
    while (left.size() >= least) {
        Block part = partOf(start, left);
        part.cameras = network.cameras;
        const std::function<void()>& checkpoint = recordedPoses.options.checkpoint;
        // The checkpoint shows the progress, in rounds in which all images are adjusted. To place a sixteenth of the images
        // takes about as long as such a round.
        size_t nextCount = 0;
        const auto whileGrowing = [&](size_t placed) {
            if (placed < nextCount) return;
            nextCount = placed + left.size() / 16 + 1;
            checkpoint();
        };
        if (buildNetwork(
                part, {.cameras = recordedPoses.options.cameras, .checkpoint = whileGrowing, .lastRound = checkpoint}) <
            least)
            break;
        if (left.size() == network.images.size()) network.cameras = part.cameras;
        Block flight{.images = unplacedImages, .points = std::move(part.points)};
        for (size_t i = 0; i < left.size(); ++i) flight.images[left[i]] = part.images[i];
        const bool isBrought = fitToPlaces(flight, recordedPoses.images);
        if (isBrought) correctDriftingHeights(flight, recordedPoses);
        std::vector<size_t> others;
        for (const size_t i : left) {
            if (!flight.images[i].isPlaced) others.push_back(i);
            else if (isBrought) network.images[i] = flight.images[i];
        }
        left = std::move(others);
    }
    placePoints(network);
    return network;
}

// Drops recorded angles that contradict the network. The heading is judged by itself, as roll and pitch may be right
// although it is wrong. Returns the images with angles that contradict it.
std::vector<int32_t> dropWrongTurns(std::vector<KnownTurn>& turns, const Block& found) {
    constexpr double leastTurn = 0.02;  // radians; cameras are mounted by hand, however exact the gyroscope is
    std::vector<int32_t> contradicting;
    for (KnownTurn& known : turns) {
        BlockImage image = found.images[static_cast<size_t>(known.image)];
        if (!image.isPlaced) continue;
        const Rows now(image.rotation.data()), told(known.rotation.data());
        const auto agrees = [&] {
            const Eigen::AngleAxisd off(Eigen::Matrix3d(told.transpose() * now));
            for (int k = 0; k < 3; ++k)
                if (std::fabs(off.angle() * off.axis()[k]) >
                    likely * std::max(known.deviations[static_cast<size_t>(k)], leastTurn))
                    return false;
            return true;
        };
        const bool isHeadingKnown = known.deviations[2] < unknownHeading;
        if (isHeadingKnown && agrees()) continue;
        Rows(known.rotation.data()) = withHeadingOf(image.rotation, known.rotation);
        known.deviations[2] = INFINITY;
        if (!agrees()) known.deviations = {INFINITY, INFINITY, INFINITY};
        else if (!isHeadingKnown) continue;
        contradicting.push_back(known.image);
    }
    return contradicting;
}

// Drops recorded places that are far from those in the network, as when a receiver had lost its satellites. When more
// than a quarter are far, they may be right, and all are kept. Returns the images whose places were dropped.
std::vector<int32_t> dropWrongPlaces(std::vector<KnownPlace>& centres, const Block& network, double limit = likely) {
    std::vector<int32_t> contradicting;
    for (const KnownPlace& known : centres)
        if (isFar(known, network, limit)) contradicting.push_back(known.of);
    if (4 * contradicting.size() > centres.size()) return {};
    for (KnownPlace& known : centres)
        if (isFar(known, network, limit)) known.deviations = {INFINITY, INFINITY, INFINITY};
    return contradicting;
}

struct Attempt {
    Block block;
    BundleOptions options;
    Contradictions contradictions;
    size_t misplacedCount = 0;

    Attempt(const Block& start, const BundleOptions& knownPoses, std::vector<BlockImage> recordedImages,
            const std::vector<BlockCamera>& toldCameras)
        : block(start), options(knownPoses) {
        const auto join = [](std::vector<int32_t>& all, const std::vector<int32_t>& more) {
            all.insert(all.end(), more.begin(), more.end());
            // Removes duplicates: an image is listed twice if its heading is dropped first and the other angles later.
            std::ranges::sort(all);
            all.erase(std::ranges::unique(all).begin(), all.end());
            return !more.empty();
        };
        join(contradictions.turns, dropWrongTurns(options.turns, block));
        constexpr double hopeless = 5 * likely;  // places that are so far off would pull all others along
        join(contradictions.places, dropWrongPlaces(options.centres, block, hopeless));
        for (const int32_t image : contradictions.places) recordedImages[static_cast<size_t>(image)].isPlaced = false;
        adjust(block, options);
        if (auto told = withToldFocalLengths(block, start, options, toldCameras)) block = std::move(*told);
        // Contradicting places and angles pull the other images along, and only show once these are near their true
        // places. After each of them is dropped, the block is fitted to the remaining places as a whole.
        for (;;) {
            const std::vector<int32_t> places = dropWrongPlaces(options.centres, block);
            for (const int32_t image : places) recordedImages[static_cast<size_t>(image)].isPlaced = false;
            const bool more = join(contradictions.places, places);
            if (!join(contradictions.turns, dropWrongTurns(options.turns, block)) && !more) break;
            fitToPlaces(block, recordedImages);
            adjust(block, options);
        }
        misplacedCount = countMisplaced(block, options.centres);
        forEachSite(block, [&](const Block& site) {
            if (leanOf(site, knownPoses.turns))
                misplacedCount += static_cast<size_t>(std::ranges::count(site.images, true, &BlockImage::isPlaced));
        });
        misplacedCount = std::min(misplacedCount, block.images.size());
        // So many receivers don't fail at once. More likely the recorded heights of all images drift.
        if (4 * contradictions.places.size() > block.images.size()) misplacedCount += contradictions.places.size();
    }
};

}  // namespace

Contradictions findPlaces(Block& block, BundleOptions& options) {
    std::optional<Attempt> bestAttempt;
    if (std::ranges::all_of(options.turns, [](const KnownTurn& turn) { return turn.deviations[2] < unknownHeading; })) {
        Block told = block;
        placePoints(told);
        // Where all headings are wrong by half a turn, no rays meet.
        if (std::ranges::any_of(told.points, [](const Vector3& point) { return std::isfinite(point[0]); }))
            bestAttempt.emplace(told, options, block.images, block.cameras);
    }
    if (!bestAttempt || bestAttempt->misplacedCount > 0) {
        RecordedPoses recordedPoses{options, block.images, {}};
        const Block found = orientFromPointsAlone(block, recordedPoses);
        if (std::ranges::any_of(found.images, &BlockImage::isPlaced))
            if (Attempt other(found, recordedPoses.options, recordedPoses.images, block.cameras);
                !bestAttempt || other.misplacedCount < bestAttempt->misplacedCount) {
                bestAttempt = std::move(other);
                bestAttempt->contradictions.heights = std::move(recordedPoses.heights);
                bestAttempt->contradictions.isTiltOpen = recordedPoses.isTiltOpen;
            }
    }
    if (!bestAttempt) {  // perhaps there are too few images for a network
        placePoints(block);
        bestAttempt.emplace(block, options, block.images, block.cameras);
    }
    block = std::move(bestAttempt->block);
    options = std::move(bestAttempt->options);
    return bestAttempt->contradictions;
}

}  // namespace vexa
