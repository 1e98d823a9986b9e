// Detection and matching of features compared with OpenCV, on one thread:
//
//     bench_matching PHOTO PHOTO
//
// Without photos it uses two images of a simulated flight, whose matches are known.
#include "matching/least_squares_match.h"
#include "matching/match_features.h"
#include "matching/robust_fit.h"
#include "matching/sift.h"
#include "matching/test_frames.h"

#include <gdal_priv.h>
#include <opencv2/features2d.hpp>
#include <opencv2/flann.hpp>
#include <opencv2/imgproc.hpp>

#include <chrono>
#include <cstdio>

using namespace vexa;

namespace {

double secondsOf(auto&& work) {
    double best = 1e9;
    for (int i = 0; i < 5; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

GrayImage photo(const char* path) {
    GDALDataset* const file = GDALDataset::Open(path);
    if (!file) std::exit(1);
    GrayImage image(file->GetRasterXSize(), file->GetRasterYSize(), 0);
    std::vector<float> band(image.pixels.size());
    for (int i = 1; i <= 3; ++i) {
        if (file->GetRasterBand(i)->RasterIO(GF_Read, 0, 0, image.columns, image.rows, band.data(), image.columns,
                                             image.rows, GDT_Float32, 0, 0) != CE_None)
            std::exit(1);
        for (size_t k = 0; k < band.size(); ++k) image.pixels[k] += band[k];
    }
    for (float& value : image.pixels) value = std::floor(value / 3 + 0.5f) / 255;
    GDALClose(file);
    return image;
}

struct Found {
    std::vector<cv::KeyPoint> points;
    cv::Mat descriptors;
};

// How many of the matches lie where the ground says, or, of photos, obey what most of them do.
double share(const std::vector<PlacePair>& places, bool made) {
    size_t right = 0;
    if (made)
        for (const auto& [from, to] : places) right += missOf(9, from.x, from.y, 10, to.x, to.y) < 1.5;
    else if (const auto fit = robustFit<EpipolarModel>(places, 1.5)) right = fit->count;
    return 100.0 * static_cast<double>(right) / static_cast<double>(places.size());
}

}  // namespace

int main(int count, char** names) {
    GDALAllRegister();
    cv::setNumThreads(1);
    const bool made = count < 3;
    const GrayImage images[2] = {made ? testFrame(9) : photo(names[1]), made ? testFrame(10) : photo(names[2])};

    const auto sift = cv::SIFT::create(0, 3, 0.015, 10, 1.6);
    cv::Mat bytes[2];
    Found theirs[2];
    FeatureSet ours[2];
    for (int i = 0; i < 2; ++i) {
        cv::Mat(images[i].rows, images[i].columns, CV_32F, const_cast<float*>(images[i].pixels.data()))
            .convertTo(bytes[i], CV_8U, 255);
        const double mine = secondsOf([&] { ours[i] = extractSift(images[i]); });
        const double other =
            secondsOf([&] { sift->detectAndCompute(bytes[i], {}, theirs[i].points, theirs[i].descriptors); });
        // A quarter of a pixel is a known shift of OpenCV's doubled images.
        size_t near = 0;
        std::vector<std::vector<const Feature*>> rows(static_cast<size_t>(images[i].rows) + 2);
        for (const Feature& feature : ours[i].features) rows[static_cast<size_t>(feature.row + 1)].push_back(&feature);
        for (const cv::KeyPoint& point : theirs[i].points) {
            bool found = false;
            for (int r = std::max(static_cast<int>(point.pt.y - 0.25f), 0);
                 r <= static_cast<int>(point.pt.y - 0.25f) + 2; ++r)
                for (const Feature* f : rows[std::min(static_cast<size_t>(r), rows.size() - 1)])
                    found = found || std::hypot(f->column - point.pt.x + 0.25, f->row - point.pt.y + 0.25) < 0.5;
            near += found;
        }
        std::printf(
            "features: ours %zu in %.3f s, OpenCV's %zu in %.3f s: %.2f of its time; %.2f %% of its near ours\n",
            ours[i].features.size(), mine, theirs[i].points.size(), other, mine / other,
            100.0 * static_cast<double>(near) / static_cast<double>(theirs[i].points.size()));
    }

    std::vector<FeatureMatch> matches;
    const double mine = secondsOf([&] { matches = matchFeatures(ours[0], ours[1], {.distanceRatio = 0.5}); });
    std::vector<std::vector<cv::DMatch>> pairs;
    const double exact = secondsOf(
        [&] { pairs.clear(), cv::BFMatcher().knnMatch(theirs[0].descriptors, theirs[1].descriptors, pairs, 2); });
    std::vector<cv::DMatch> good;
    for (const auto& pair : pairs)
        if (pair.size() > 1 && pair[0].distance * pair[0].distance <= 0.5 * pair[1].distance * pair[1].distance)
            good.push_back(pair[0]);
    const double trees = secondsOf([&] {
        pairs.clear(), cv::FlannBasedMatcher().knnMatch(theirs[0].descriptors, theirs[1].descriptors, pairs, 2);
    });
    std::printf("matches: ours %zu in %.3f s, OpenCV's %zu in %.3f s, FLANN's in %.3f s\n", matches.size(), mine,
                good.size(), exact, trees);
    std::vector<PlacePair> ourPlaces, theirPlaces;
    for (const auto& [from, to, distance] : matches)
        ourPlaces.push_back({{from.column, from.row}, {to.column, to.row}});
    for (const cv::DMatch& m : good) {
        const auto a = theirs[0].points[static_cast<size_t>(m.queryIdx)].pt,
                   b = theirs[1].points[static_cast<size_t>(m.trainIdx)].pt;
        theirPlaces.push_back({{a.x - 0.25, a.y - 0.25}, {b.x - 0.25, b.y - 0.25}});
    }
    std::printf("right: ours %.1f %%, OpenCV's %.1f %%\n", share(ourPlaces, made), share(theirPlaces, made));

    for (const auto& [side, width, height] : {std::array{11, 400, 250}, {17, 71, 71}}) {
        const GrayImage pattern = images[0].part({220, 220, side, side}),
                        image = images[1].part({200, 200, width, height});
        const cv::Mat one(side, side, CV_32F, const_cast<float*>(pattern.pixels.data())),
            all(height, width, CV_32F, const_cast<float*>(image.pixels.data()));
        cv::Mat scores;
        const double ourTime = secondsOf([&] { correlations(pattern, image); }),
                     theirTime = secondsOf([&] { cv::matchTemplate(all, one, scores, cv::TM_CCOEFF_NORMED); });
        std::printf("correlation of %d x %d pixels in %d x %d: ours %.2f ms, OpenCV's %.2f ms\n", side, side, width,
                    height, ourTime * 1000, theirTime * 1000);
    }
    {  // as a point of one image is looked for in another
        const GrayImage chip = images[0].part({400, 400, 159, 159}), image = images[1].part({220, 220, 511, 511});
        const cv::Mat one(159, 159, CV_32F, const_cast<float*>(chip.pixels.data())),
            all(511, 511, CV_32F, const_cast<float*>(image.pixels.data()));
        cv::Mat scores;
        const double ourTime = secondsOf([&] { SearchChipGlobal(chip, image); }),
                     theirTime = secondsOf([&] { cv::matchTemplate(all, one, scores, cv::TM_CCOEFF_NORMED); });
        std::printf("a chip of 159 x 159 pixels in 511 x 511: ours %.2f ms, OpenCV's %.2f ms\n", ourTime * 1000,
                    theirTime * 1000);
    }
    const double fits = secondsOf([&] {
        for (const FeatureMatch& m : std::span(matches).first(std::min<size_t>(matches.size(), 500)))
            LeastSquaresMatch(images[0], {m.from.column, m.from.row}, images[1], {m.to.column, m.to.row});
    });
    std::printf("least squares: %.0f microseconds a match\n",
                fits * 1e6 / static_cast<double>(std::min<size_t>(matches.size(), 500)));
}
