#include "dense/generate/match_pair.h"

#include "dense/generate/rectified_pair.h"
#include "dense/generate/trend.h"
#include "dense/generate/warp.h"
#include "platform/core/median.h"
#include "platform/geometry/vector3.h"

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

constexpr int firstSize = 400;    // pixels in the first pass, which looks everywhere
constexpr double nextSize = 4.5;  // how many times as large the next one may be
constexpr int overlapRows = 32;   // of strips: each row of the matcher depends on those above
constexpr int parts = 16;         // into which the matcher divides a pixel
constexpr int16_t nothing = INT16_MIN;
constexpr int blockSize = 5;
constexpr int speckSize = 100;  // pixels
constexpr double pixelsPerCell = 2;
constexpr double rare = 0.001;  // the share of disparities that may be wrong, or belong to masts
constexpr int mostDisparities = 512;

int roundedUp(double number, int step) { return static_cast<int>(std::ceil(number / step)) * step; }
int roundedDown(double number, int step) { return static_cast<int>(std::floor(number / step)) * step; }

// A photo in the size that a pass needs.
struct Source {
    cv::Mat pixels;
    cv::Mat1b mask;
    double scale;

    Source(const Photo& photo, double wantedScale) : pixels(photo.pixels), mask(photo.mask) {
        scale = static_cast<double>(pixels.cols) / photo.rays.columns();
        if (wantedScale > 0.75 * scale) return;
        const double by = wantedScale / scale;
        cv::resize(photo.pixels, pixels, {}, by, by, cv::INTER_AREA);
        if (!mask.empty()) {
            cv::resize(photo.mask, mask, pixels.size(), 0, 0, cv::INTER_AREA);
            mask = mask == 255;
        }
        scale = static_cast<double>(pixels.cols) / photo.rays.columns();
    }
};

cv::Mat grey(const cv::Mat& pixels) {
    if (pixels.channels() == 1) return pixels;
    cv::Mat result;
    cv::cvtColor(pixels, result, cv::COLOR_RGB2GRAY);
    return result;
}

// What the matcher looks for: disparities from the trend, in pixels.
struct Range {
    int from = 0, count = 0;
};

// The pixels of a part of the left photo, and where the right photo shows them.
struct Matched {
    Window window;
    Picture left;
    cv::Mat1f disparities;  // in pixels; not-a-number: not found
};

cv::Mat1s offsetsFrom(const cv::Mat& picture, const cv::Mat& other, int from, int count) {
    constexpr int area = blockSize * blockSize, smallStep = 8 * area, largeStep = 32 * area, mostContrast = 31,
                  uniqueness = 5;
    cv::Mat1s offsets;
    cv::StereoSGBM::create(from, count, blockSize, smallStep, largeStep, 1, mostContrast, uniqueness)
        ->compute(picture, other, offsets);
    return offsets;
}

// How far each pixel of the left picture has moved to the left in the right one, in parts of a pixel. Only pixels count
// that are found again from the right picture: false matches and ground that a house hides hardly ever are.
cv::Mat1s commonOffsets(const Picture& left, const Picture& right, const Range& range) {
    const cv::Mat leftGrey = grey(left.pixels);
    cv::Mat1s offsets = offsetsFrom(leftGrey, right.pixels, range.from, range.count);
    const cv::Mat1s back = offsetsFrom(right.pixels, leftGrey, 1 - range.from - range.count, range.count);
    const int least = range.from * parts;
    for (int row = 0; row < offsets.rows; ++row)
        for (int column = 0; column < offsets.cols; ++column) {
            int16_t& offset = offsets(row, column);
            const int other = column - (offset + parts / 2) / parts;
            if (offset < least || !left.mask(row, column) || other < 0 || other >= offsets.cols ||
                !right.mask(row, other) || std::abs(offset + back(row, other)) > parts)
                offset = nothing;
        }
    cv::filterSpeckles(offsets, nothing, speckSize, parts);
    return offsets;
}

class PairMatcher {
public:
    PairMatcher(const Photo& left, const Photo& right, const MatchTerms& terms)
        : left_(left), right_(right), terms_(terms), pair_(left.rays, right.rays) {}

    void run(const std::function<void(const MatchedPoint& point)>& take) {
        const Box2 &left = pair_.leftView(), &right = pair_.rightView();
        view_ = {std::max(left.xMin, right.xMin), std::max(left.yMin, right.yMin), left.xMax,
                 std::min(left.yMax, right.yMax)};
        if (!(view_.xMin < view_.xMax) || !(view_.yMin < view_.yMax)) return;
        // The first pass looks everywhere in front of the cameras, from infinitely far away to what lies at opposite
        // edges of both photos.
        const double first = std::min(pair_.focalLength(), firstSize / std::sqrt(left.width() * left.height()));
        found_ = match(windowOf(first), {0, roundedUp((left.xMax - right.xMin) * first, parts)}, false);
        if (!keepNeededPart()) return;
        const double last = std::max(first, lastFocalLength()),
                     passes = std::max(1.0, std::ceil(std::log(last / first) / std::log(nextSize)));
        for (int pass = 1; pass < passes; ++pass) {
            trend_ = Trend(found_.disparities, found_.window);
            const Window window = windowOf(first * std::pow(last / first, pass / passes));
            found_ = match(window, rangeIn(window), false);
            if (!keepNeededPart()) return;
        }
        trend_ = Trend(found_.disparities, found_.window);
        matchStrips(windowOf(last), take);
    }

private:
    Window windowOf(double focalLength) const {
        Window window{focalLength, {}};
        window.area.x = roundedDown(view_.xMin * focalLength, nodeStep);
        window.area.y = roundedDown(view_.yMin * focalLength, nodeStep);
        window.area.width = roundedUp(view_.xMax * focalLength - window.area.x, nodeStep);
        window.area.height = roundedUp(view_.yMax * focalLength - window.area.y, nodeStep);
        return window;
    }

    // Shrinks the view to what lies in the wanted area. False when nothing does.
    bool keepNeededPart() {
        Box2 needed;
        const double focalLength = found_.window.focalLength;
        for (int row = 0; row < found_.disparities.rows; ++row)
            for (int column = 0; column < found_.disparities.cols; ++column) {
                const float disparity = found_.disparities(row, column);
                if (!(disparity > 0)) continue;
                const Coord place = found_.window.placeOf(column, row);
                const Vector3 ground = pair_.groundAt(place, disparity / focalLength);
                if (terms_.area.contains({ground[0], ground[1]})) needed.add(place);
            }
        if (needed.isEmpty()) return false;
        const double margin = 8 / focalLength;
        view_ = view_.intersection(needed.grown(margin, margin));
        return true;
    }

    // Two pixels for each cell are enough, as their mean noise is less than that of smaller ones.
    double lastFocalLength() const {
        std::vector<double> disparities;
        for (const float disparity : found_.disparities)
            if (disparity > 0) disparities.push_back(disparity / found_.window.focalLength);
        const Vector3 middle = pair_.groundAt({0, 0}, upperMedian(disparities));
        const double depth = lengthOf(minus(middle, left_.rays.centre()));
        return std::min(pair_.focalLength(), pixelsPerCell * depth / terms_.cell);
    }

    // What the next pass has to look for in a part of the photo, by what the last one has found there.
    Range rangeIn(const Window& window) const {
        const double focalLength = found_.window.focalLength, larger = window.focalLength / focalLength;
        const int top = static_cast<int>(window.area.y / larger) - found_.window.area.y - 2,
                  bottom = static_cast<int>((window.area.y + window.area.height) / larger) - found_.window.area.y + 2;
        std::vector<double> offsets;
        for (int row = std::max(top, 0); row < std::min(bottom, found_.disparities.rows); ++row)
            for (int column = 0; column < found_.disparities.cols; ++column)
                if (const float disparity = found_.disparities(row, column); !std::isnan(disparity)) {
                    const auto offsetAt = [&](double at) {
                        return disparity - trend_.at(found_.window.placeOf(at, row)) * focalLength;
                    };
                    offsets.push_back(offsetAt(column - offsetAt(column)));
                }
        if (offsets.empty()) return {};
        const auto out = static_cast<ptrdiff_t>(static_cast<double>(offsets.size()) * rare);
        std::ranges::nth_element(offsets, offsets.begin() + out);
        const double least = offsets[static_cast<size_t>(out)];
        std::ranges::nth_element(offsets, offsets.end() - 1 - out);
        const double most = *(offsets.end() - 1 - out);
        const int from = static_cast<int>(std::floor((least - 1) * larger)) - 1,
                  count = roundedUp((most + 1) * larger + 1 - from, parts);
        return {from, std::min(count, mostDisparities)};
    }

    void matchStrips(const Window& whole, const std::function<void(const MatchedPoint& point)>& take) {
        const int rows = std::max(4 * overlapRows,
                                  roundedDown(static_cast<double>(terms_.pixelsAtOnce) / whole.area.width, nodeStep));
        for (int top = 0; top < whole.area.height; top += rows) {
            const int end = std::min(top + rows, whole.area.height), from = std::max(0, top - overlapRows),
                      to = std::min(end + overlapRows, whole.area.height);
            Window window = whole;
            window.area.y += from;
            window.area.height = to - from;
            const Range range = rangeIn(window);
            if (range.count > 0) give(match(window, range, true), top - from, end - from, take);
        }
    }

    void give(const Matched& part, int firstRow, int endRow,
              const std::function<void(const MatchedPoint& point)>& take) const {
        const bool isGrey = part.left.pixels.channels() == 1;
        for (int row = firstRow; row < endRow; ++row)
            for (int column = 0; column < part.disparities.cols; ++column) {
                const float disparity = part.disparities(row, column);
                if (!(disparity > 0)) continue;
                const uint8_t* const color = part.left.pixels.ptr(row, column);
                const Vector3 ground =
                    pair_.groundAt(part.window.placeOf(column, row), disparity / part.window.focalLength);
                if (terms_.area.contains({ground[0], ground[1]}))
                    take({ground, isGrey ? std::array{color[0], color[0], color[0]}
                                         : std::array{color[0], color[1], color[2]}});
            }
    }

    Matched match(const Window& window, const Range& range, bool withColors) {
        // The matcher leaves out columns for which a part of the range lies outside of the picture.
        const int margin = roundedUp(std::max(range.from + range.count, -range.from), nodeStep);
        Window wide = window;
        wide.area.x -= margin;
        wide.area.width += 2 * margin;
        const Source leftSource(left_, window.focalLength / left_.rays.focalLength()),
            rightSource(right_, window.focalLength / right_.rays.focalLength());
        Picture left = warped(withColors ? leftSource.pixels : grey(leftSource.pixels), leftSource.mask,
                              leftSource.scale, wide, [&](Coord place) { return pair_.leftPixelAt(place); });
        const Picture right =
            warped(grey(rightSource.pixels), rightSource.mask, rightSource.scale, wide, [&](Coord place) {
                return pair_.rightPixelAt({place.x - trend_.at(place), place.y});
            });
        const cv::Mat1s offsets = commonOffsets(left, right, range);

        const cv::Rect part(margin, 0, window.area.width, window.area.height);
        Matched result{window, {left.pixels(part), left.mask(part)}, cv::Mat1f(part.size())};
        std::vector<float> trend;
        for (int row = 0; row < part.height; ++row) {
            trendAlong(wide, row, trend);
            for (int column = 0; column < part.width; ++column) {
                const int16_t offset = offsets(row, margin + column);
                float& disparity = result.disparities(row, column);
                disparity = NAN;
                if (offset == nothing) continue;
                const float by = static_cast<float>(offset) / parts, at = static_cast<float>(margin + column) - by;
                const auto node = static_cast<size_t>(at);
                disparity = by + trend[node] + (at - static_cast<float>(node)) * (trend[node + 1] - trend[node]);
            }
        }
        return result;
    }

    // The trend in pixels, interpolated as `warped` does it.
    void trendAlong(const Window& window, int row, std::vector<float>& trend) const {
        const int above = row / nodeStep * nodeStep;
        const double down = static_cast<double>(row - above) / nodeStep;
        const auto at = [&](int column) {
            const double first = trend_.at(window.placeOf(column, above)),
                         next = trend_.at(window.placeOf(column, above + nodeStep));
            return (first + down * (next - first)) * window.focalLength;
        };
        trend.clear();
        double next = at(0);
        for (int column = 0; column <= window.area.width; column += nodeStep) {
            const double first = next;
            next = at(column + nodeStep);
            for (int k = 0; k < nodeStep; ++k)
                trend.push_back(static_cast<float>(first + (next - first) * k / nodeStep));
        }
    }

    const Photo &left_, &right_;
    const MatchTerms& terms_;
    const RectifiedPair pair_;
    Box2 view_;      // the part of the left photo that is matched
    Matched found_;  // by the last pass
    Trend trend_;
};

}  // namespace

void matchPair(const Photo& left, const Photo& right, const MatchTerms& terms,
               const std::function<void(const MatchedPoint& point)>& take) {
    PairMatcher(left, right, terms).run(take);
}

}  // namespace vexa
