// Detects and matches features of two images of a simulated flight, compared with OpenCV on one thread.
#include "bench/measure.h"
#include "matching/correlation.h"
#include "matching/match_features.h"
#include "matching/sift.h"
#include "matching/test_frames.h"

#include <opencv2/features2d.hpp>
#include <opencv2/flann.hpp>
#include <opencv2/imgproc.hpp>

using namespace vexa;

namespace {

// Times three steps against OpenCV: finding SIFT features in two successive test frames, matching
// them, and searching for a chip of one frame in the other. The features of the first step are the
// input of the second, each side matching its own. At the end missOf() judges the matches of both
// sides, so that a time can be weighed against how many matches are right.
constexpr int runs = 5, first = 9;

// Copies nothing: the Mat points into the image, which has to outlive it. The cast is there
// because the constructor takes a pointer to mutable data, so the result must only be read.
cv::Mat matOf(const GrayImage& image) {
    return cv::Mat(image.rows, image.columns, CV_32F, const_cast<float*>(image.pixels.data()));
}

struct Found {
    std::vector<cv::KeyPoint> points;
    cv::Mat descriptors;
};

// How many percent of the matches lie where the ground says.
template<class Matches, class Places> double rightShare(const Matches& matches, const Places& placesOf) {
    size_t right = 0;
    for (const auto& match : matches) {
        const auto [from, to] = placesOf(match);
        // A match counts as right if it misses its true place by less than 1.5; the bool adds 1 or
        // 0.
        right += missOf(first, from.x, from.y, first + 1, to.x, to.y) < 1.5;
    }
    return 100.0 * static_cast<double>(right) / static_cast<double>(matches.size());
}

}  // namespace

int main() {
    cv::setNumThreads(1);
    printHead({"OpenCV"});
    const GrayImage images[2] = {testFrame(first), testFrame(first + 1)};
    // 0 keeps all features instead of a best few. The others are 3 layers an octave, the contrast
    // threshold, the edge threshold and sigma.
    const auto sift = cv::SIFT::create(0, 3, 0.015, 10, 1.6);
    FeatureSet ours[2];
    Found theirs[2];
    for (int i = 0; i < 2; ++i) {
        cv::Mat bytes;
        // OpenCV gets 8-bit pixels, scaled by 255, so 0.2 becomes 51. The conversion isn't timed.
        matOf(images[i]).convertTo(bytes, CV_8U, 255);
        const double own = bestSeconds(runs, [&] { ours[i] = extractSift(images[i]); });
        const double peer =
            bestSeconds(runs, [&] { sift->detectAndCompute(bytes, {}, theirs[i].points, theirs[i].descriptors); });
        printRow(
            std::to_string(ours[i].features.size()) + " features, OpenCV " + std::to_string(theirs[i].points.size()),
            own, {peer});
    }

    std::vector<FeatureMatch> matches;
    const double own = bestSeconds(runs, [&] { matches = matchFeatures(ours[0], ours[1], {.distanceRatio = 0.5}); });
    std::vector<std::vector<cv::DMatch>> pairs;
    const double exact = bestSeconds(
        runs, [&] { cv::BFMatcher().knnMatch(theirs[0].descriptors, theirs[1].descriptors, pairs, 2); },
        [&] { pairs.clear(); });
    std::vector<cv::DMatch> good;
    // The limit of 0.5 is the number given to matchFeatures(), applied here to squared distances:
    // 7 against 10 passes as 49 <= 50, while 8 against 10 fails. This must come before the
    // approximate search, which overwrites `pairs`.
    for (const auto& pair : pairs)
        if (pair.size() > 1 && pair[0].distance * pair[0].distance <= 0.5 * pair[1].distance * pair[1].distance)
            good.push_back(pair[0]);
    const double approximate = bestSeconds(
        runs, [&] { cv::FlannBasedMatcher().knnMatch(theirs[0].descriptors, theirs[1].descriptors, pairs, 2); },
        [&] { pairs.clear(); });
    printRow(std::to_string(matches.size()) + " matches, OpenCV " + std::to_string(good.size()), own, {exact});
    printRow("the same, OpenCV's approximate search", own, {approximate});

    // As a point of one image is looked for in another.
    const GrayImage chip = images[0].part({400, 400, 159, 159}), around = images[1].part({220, 220, 511, 511});
    // Receives a score for each position of the chip, 511 - 159 + 1 = 353 a side. Looking for the
    // highest one isn't part of OpenCV's time.
    cv::Mat scores;
    const double search = bestSeconds(runs, [&] { SearchChipGlobal(chip, around); });
    printRow("159 x 159 pixels found in 511 x 511", search,
             {bestSeconds(runs, [&] { cv::matchTemplate(matOf(around), matOf(chip), scores, cv::TM_CCOEFF_NORMED); })});

    const double ourShare = rightShare(matches, [](const FeatureMatch& match) {
        return std::pair(Coord{match.from.column, match.from.row}, Coord{match.to.column, match.to.row});
    });
    const double theirShare = rightShare(good, [&](const cv::DMatch& match) {
        // A quarter of a pixel is a known shift of OpenCV's doubled images.
        const auto placeOf = [](const cv::KeyPoint& point) { return Coord{point.pt.x - 0.25, point.pt.y - 0.25}; };
        // queryIdx counts in the first image and trainIdx in the second, as their descriptors were
        // passed to knnMatch().
        return std::pair(placeOf(theirs[0].points[static_cast<size_t>(match.queryIdx)]),
                         placeOf(theirs[1].points[static_cast<size_t>(match.trainIdx)]));
    });
    std::printf("\nRight are %.1f %% of our matches and %.1f %% of OpenCV's.\n", ourShare, theirShare);
}
