#include "dense/generate/offsets.h"

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Compares the columns from `first` on. The matcher leaves out those for which a part of the range lies outside, so that
// it gets some more.
cv::Mat1s match(const cv::Mat1b& picture, const cv::Mat1b& other, const OffsetRange& range, int first, int columns,
                int ways) {
    constexpr int block = 5, smallStep = 20 * block * block, largeStep = 64 * block * block, sameBack = 1,
                  mostContrast = 63, uniqueness = 10;
    const int before = std::max(range.end(), 0), behind = std::max(-range.from, 0);
    const cv::Range part(first - before, first + columns + behind);
    cv::Mat1s offsets;
    cv::StereoSGBM::create(range.from, range.count, block, smallStep, largeStep, sameBack, mostContrast, uniqueness, 0,
                           0, ways)
        ->compute(picture.colRange(part), other.colRange(part), offsets);
    return offsets.colRange(before, before + columns);
}

// The right picture, with each pixel where its offset moves it to.
cv::Mat1b moved(const cv::Mat1b& right, int margin, const cv::Mat1s& offsets) {
    cv::Mat1f columns(offsets.size()), rows(offsets.size());
    for (int row = 0; row < offsets.rows; ++row)
        for (int column = 0; column < offsets.cols; ++column) {
            const int16_t offset = offsets(row, column);
            columns(row, column) = static_cast<float>(margin + column) -
                                   (offset == noOffset ? 0 : static_cast<float>(offset) / offsetParts);
            rows(row, column) = static_cast<float>(row);
        }
    cv::Mat1b result;
    cv::remap(right, result, columns, rows, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    return result;
}

// Removes what looks alike only by chance: the noise of water, and trees whose leaves look different from each side. The
// correlation is that of the pixels around, in half their size: the noise of a camera is fine, and the ground isn't.
void removeUnlike(const cv::Mat1b& left, const cv::Mat1b& right, cv::Mat1s& offsets) {
    constexpr float leastLikeness = 0.4F, roundingNoise = 0.25F;
    constexpr int side = 7;
    cv::Mat small, smallRight;
    const cv::Size half((offsets.cols + 1) / 2, (offsets.rows + 1) / 2);
    cv::resize(left, small, half, 0, 0, cv::INTER_AREA);
    cv::resize(right, smallRight, half, 0, 0, cv::INTER_AREA);
    cv::Mat1f a, b, meanA, meanB, squaresA, squaresB, products;
    small.convertTo(a, CV_32F);
    smallRight.convertTo(b, CV_32F);
    const auto meanAround = [](const cv::Mat& values, cv::Mat1f& mean) { cv::blur(values, mean, {side, side}); };
    meanAround(a, meanA);
    meanAround(b, meanB);
    meanAround(a.mul(a), squaresA);
    meanAround(b.mul(b), squaresB);
    meanAround(a.mul(b), products);
    cv::Mat1b isAlike(half);
    for (int row = 0; row < half.height; ++row)
        for (int column = 0; column < half.width; ++column) {
            const float x = meanA(row, column), y = meanB(row, column),
                        varianceA = squaresA(row, column) - x * x + roundingNoise,
                        varianceB = squaresB(row, column) - y * y + roundingNoise;
            isAlike(row, column) = products(row, column) - x * y >= leastLikeness * std::sqrt(varianceA * varianceB);
        }
    for (int row = 0; row < offsets.rows; ++row)
        for (int column = 0; column < offsets.cols; ++column)
            if (!isAlike(row / 2, column / 2)) offsets(row, column) = noOffset;
}

// The matcher pulls offsets to whole pixels, by up to a third of one. They count from the trend, which trees and houses
// lift, so that all level ground would lie too high. Where the brightness changes along a row, its differences between both
// pictures tell how much is missing. `right` has the offsets already.
void refine(const cv::Mat1b& left, const cv::Mat1b& right, cv::Mat1s& offsets) {
    constexpr int side = 17;
    constexpr float noise = 2, mostMissing = 0.5F;
    cv::Mat1f slopes, known(offsets.size()), differences(offsets.size()), products, squares;
    cv::Sobel(left, slopes, CV_32F, 1, 0, 1, 0.5);
    for (int row = 0; row < offsets.rows; ++row)
        for (int column = 0; column < offsets.cols; ++column) {
            const bool isKnown = offsets(row, column) != noOffset;
            known(row, column) = isKnown;
            slopes(row, column) *= isKnown;
            differences(row, column) = isKnown * static_cast<float>(right(row, column) - left(row, column));
        }
    const auto average = [&](const cv::Mat1f& values, cv::Mat1f& mean) { cv::blur(values, mean, {side, side}); };
    average(slopes.mul(differences), products);
    average(slopes.mul(slopes), squares);
    average(slopes, slopes);
    average(differences, differences);
    average(known, known);
    for (int row = 0; row < offsets.rows; ++row)
        for (int column = 0; column < offsets.cols; ++column) {
            if (offsets(row, column) == noOffset) continue;
            const float slope = slopes(row, column) / known(row, column),
                        missing = (products(row, column) - slope * differences(row, column)) /
                                  (squares(row, column) - slope * slopes(row, column) + noise * known(row, column));
            if (std::fabs(missing) > mostMissing) continue;
            offsets(row, column) += static_cast<int16_t>(std::lround(missing * offsetParts));
        }
}

cv::Mat1b grey(const cv::Mat& pixels) {
    if (pixels.channels() == 1) return pixels;
    cv::Mat1b result;
    cv::cvtColor(pixels, result, cv::COLOR_RGB2GRAY);
    return result;
}

}  // namespace

cv::Mat1s offsetsBetween(const Picture& left, const Picture& right, const OffsetRange& range, int margin,
                         int largestSpeck) {
    const cv::Mat1b leftGrey = grey(left.pixels), rightGrey = grey(right.pixels);
    const int columns = leftGrey.cols - 2 * margin, firstBack = margin - range.end() + 1;
    // Three ways are faster than five, but leave streaks along the rows.
    cv::Mat1s offsets = match(leftGrey, rightGrey, range, margin, columns, cv::StereoSGBM::MODE_SGBM);
    // What is found again from the right picture is hardly ever wrong, or hidden from one of the cameras.
    const cv::Mat1s back = match(rightGrey, leftGrey, {1 - range.end(), range.count}, firstBack, columns + range.count,
                                 cv::StereoSGBM::MODE_SGBM_3WAY);
    for (int row = 0; row < offsets.rows; ++row)
        for (int column = 0; column < columns; ++column) {
            int16_t& offset = offsets(row, column);
            const int other = margin + column - cvFloor((offset + offsetParts / 2.0) / offsetParts);
            if (offset < range.from * offsetParts || !left.mask(row, margin + column) || !right.mask(row, other) ||
                std::abs(offset + back(row, other - firstBack)) > offsetParts)
                offset = noOffset;
        }
    const cv::Mat1b same = leftGrey.colRange(margin, margin + columns), other = moved(rightGrey, margin, offsets);
    removeUnlike(same, other, offsets);
    cv::filterSpeckles(offsets, noOffset, largestSpeck, offsetParts);
    refine(same, other, offsets);
    return offsets;
}

}  // namespace vexa
