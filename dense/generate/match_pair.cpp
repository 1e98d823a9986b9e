#include "dense/generate/match_pair.h"

#include "dense/generate/rectified_pair.h"
#include "dense/generate/trend.h"
#include "dense/generate/warp.h"
#include "platform/core/median.h"
#include "platform/geometry/vector3.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

constexpr double firstSize = 400;    // pixels along the sides of the first pass, which looks everywhere
constexpr double mostGrowth = 4.5;   // from pass to pass
constexpr double pixelsPerCell = 2;  // smaller ones would take longer, and their mean isn't better
constexpr int rowsAround = 32;       // of a strip, as each row depends on those above and below
constexpr int speck = 100;           // pixels
constexpr double rare = 0.001;       // the share of offsets that a pass may ignore
constexpr int mostPixels = 30'000;   // along a side, with some room for margins: OpenCV counts them in 16 bits

int roundedUp(double number, int step) { return static_cast<int>(std::ceil(number / step)) * step; }
int roundedDown(double number, int step) { return static_cast<int>(std::floor(number / step)) * step; }

cv::Size sizeOf(const Photo& photo) { return {photo.rays.columns(), photo.rays.rows()}; }

// Shrinks a photo to the size that a pass needs, if it is much larger or too large for OpenCV.
Picture sized(const Photo& photo, double focalLength) {
    Picture picture{photo.pixels, photo.mask};
    const int longerSide = std::max(photo.rays.columns(), photo.rays.rows());
    const double share = std::min(focalLength / photo.rays.focalLength(), static_cast<double>(mostPixels) / longerSide);
    const cv::Size size(cvRound(photo.rays.columns() * share), cvRound(photo.rays.rows() * share));
    if (size.width > 0.75 * photo.pixels.cols && longerSide <= mostPixels) return picture;
    cv::resize(photo.pixels, picture.pixels, size, 0, 0, cv::INTER_AREA);
    if (!photo.mask.empty()) {
        cv::Mat1b known;
        cv::resize(photo.mask, known, size, 0, 0, cv::INTER_AREA);
        picture.mask = known == 255;
    }
    return picture;
}

class PairMatcher {
public:
    PairMatcher(const Photo& left, const Photo& right, const MatchTerms& terms,
                const std::function<void(const MatchedPoint& point)>& take)
        : left_(left), right_(right), terms_(terms), take_(take), pair_(left.rays, right.rays) {}

    void run() {
        const Box2 &left = pair_.leftView(), &right = pair_.rightView();
        view_ = {std::max(left.xMin, right.xMin), std::max(left.yMin, right.yMin), left.xMax,
                 std::min(left.yMax, right.yMax)};
        if (!(view_.xMin < view_.xMax) || !(view_.yMin < view_.yMax)) return;
        // The first pass looks everywhere in front of the cameras, from infinitely far away to what lies at opposite
        // edges of both photos.
        const double first = std::min(pair_.focalLength(), firstSize / std::sqrt(left.width() * left.height()));
        survey(first, {0, roundedUp((left.xMax - right.xMin) * first, 16)});
        if (!keepNeededPart()) return;
        const double last = std::max(first, lastFocalLength()),
                     passes = std::max(1.0, std::ceil(std::log(last / first) / std::log(mostGrowth)));
        for (int pass = 1; pass < passes; ++pass) {
            const double focalLength = first * std::pow(last / first, pass / passes);
            survey(focalLength, rangeIn(windowOf(focalLength)));
            if (!keepNeededPart()) return;
        }
        matchStrips(last);
    }

private:
    // What a pass has found, in pixels; not-a-number where it found nothing.
    struct Found {
        Window window;
        cv::Mat1f disparities;
        cv::Mat colors;
    };
    struct SizedPair {
        Picture left, right;
    };
    SizedPair inSize(double focalLength) const { return {sized(left_, focalLength), sized(right_, focalLength)}; }

    Window windowOf(double focalLength) const {
        Window window{focalLength, {}};
        window.area.x = roundedDown(view_.xMin * focalLength, nodeStep);
        window.area.y = roundedDown(view_.yMin * focalLength, nodeStep);
        window.area.width = roundedUp(view_.xMax * focalLength - window.area.x, nodeStep);
        window.area.height = roundedUp(view_.yMax * focalLength - window.area.y, nodeStep);
        return window;
    }

    // Looks at the whole view in a small size. Only surfaces of some size count, as everything else may be wrong.
    void survey(double focalLength, const OffsetRange& range) {
        constexpr double leastShare = 0.002;
        const Window window = windowOf(focalLength);
        found_ = match(inSize(focalLength), window, range, static_cast<int>(leastShare * window.area.area()));
        trend_ = Trend(found_.disparities, window);
    }

    void forEachFound(const std::function<void(int row, int column, double disparity)>& take) const {
        for (int row = 0; row < found_.disparities.rows; ++row)
            for (int column = 0; column < found_.disparities.cols; ++column)
                if (const float disparity = found_.disparities(row, column); disparity > 0)
                    take(row, column, disparity);
    }

    // Shrinks the view to what lies in the wanted area. False when nothing does.
    bool keepNeededPart() {
        Box2 needed;
        const double focalLength = found_.window.focalLength, margin = 8 / focalLength;
        forEachFound([&](int row, int column, double disparity) {
            const Coord place = found_.window.placeOf(column, row);
            const Vector3 ground = pair_.groundAt(place, disparity / focalLength);
            if (terms_.area.contains({ground[0], ground[1]})) needed.add(place);
        });
        if (needed.isEmpty()) return false;
        view_ = view_.intersection(needed.grown(margin, margin));
        return true;
    }

    double lastFocalLength() const {
        std::vector<double> depths;
        forEachFound([&](int row, int column, double disparity) {
            const Vector3 ground =
                pair_.groundAt(found_.window.placeOf(column, row), disparity / found_.window.focalLength);
            depths.push_back(lengthOf(minus(ground, left_.rays.centre())));
        });
        return std::min(
            {pair_.focalLength(), pixelsPerCell * upperMedian(depths) / terms_.cell, mostPixels / view_.width()});
    }

    // The offsets from the trend that the last pass has found in a part of the view, for the next one.
    OffsetRange rangeIn(const Window& window) const {
        const double focalLength = found_.window.focalLength, growth = window.focalLength / focalLength;
        const int top = static_cast<int>(std::floor(window.area.y / growth)) - found_.window.area.y - 2,
                  end = static_cast<int>(std::ceil(window.area.br().y / growth)) - found_.window.area.y + 2;
        std::vector<double> offsets;
        forEachFound([&](int row, int column, double disparity) {
            if (row < top || row >= end) return;
            const auto offsetAt = [&](double at) {
                return disparity - trend_.at(found_.window.placeOf(at, row)) * focalLength;
            };
            // The next pass moves the right photo by the trend, so the trend counts where the point lies in that photo.
            offsets.push_back(offsetAt(column - offsetAt(column)));
        });
        if (offsets.empty()) return {};
        const auto out = static_cast<ptrdiff_t>(static_cast<double>(offsets.size()) * rare);
        std::ranges::nth_element(offsets, offsets.begin() + out);
        const double least = offsets[static_cast<size_t>(out)];
        std::ranges::nth_element(offsets, offsets.end() - 1 - out);
        const double most = *(offsets.end() - 1 - out);
        constexpr int likelyError = 1;
        OffsetRange range{static_cast<int>(std::floor((least - likelyError) * growth)) - 1, 0};
        range.count = roundedUp((most + likelyError) * growth + 1 - range.from, 16);
        return range;
    }

    void matchStrips(double focalLength) {
        const SizedPair photos = inSize(focalLength);
        const Window whole = windowOf(focalLength);
        const int rows = std::max(4 * rowsAround,
                                  roundedDown(static_cast<double>(terms_.pixelsAtOnce) / whole.area.width, nodeStep));
        for (int top = 0; top < whole.area.height; top += rows) {
            const int end = std::min(top + rows, whole.area.height), from = std::max(0, top - rowsAround),
                      to = std::min(end + rowsAround, whole.area.height);
            Window strip = whole;
            strip.area.y += from;
            strip.area.height = to - from;
            const OffsetRange range = rangeIn(strip);
            if (range.count == 0) continue;
            give(match(photos, strip, range, speck), top - from, end - from);
        }
    }

    void give(const Found& strip, int firstRow, int endRow) const {
        const bool isGrey = strip.colors.channels() == 1;
        for (int row = firstRow; row < endRow; ++row)
            for (int column = 0; column < strip.disparities.cols; ++column) {
                const float disparity = strip.disparities(row, column);
                if (!(disparity > 0)) continue;
                const Vector3 ground =
                    pair_.groundAt(strip.window.placeOf(column, row), disparity / strip.window.focalLength);
                if (!terms_.area.contains({ground[0], ground[1]})) continue;
                const uint8_t* const color = strip.colors.ptr(row, column);
                take_({ground,
                       isGrey ? std::array{color[0], color[0], color[0]} : std::array{color[0], color[1], color[2]}});
            }
    }

    Found match(const SizedPair& photos, const Window& window, const OffsetRange& range, int largestSpeck) const {
        const int margin = roundedUp(range.margin(), nodeStep);
        Window wide = window;
        wide.area.x -= margin;
        wide.area.width += 2 * margin;
        const Picture left = warped(photos.left, sizeOf(left_), wide,
                                    [&](Coord place) { return pair_.leftPixelAt(place); }),
                      right = warped(photos.right, sizeOf(right_), wide, [&](Coord place) {
                          return pair_.rightPixelAt({place.x - trend_.at(place), place.y});
                      });
        const cv::Mat1s offsets = offsetsBetween(left, right, range, margin, largestSpeck);

        Found found{window, cv::Mat1f(offsets.size(), NAN), left.pixels.colRange(margin, margin + offsets.cols)};
        std::vector<double> trend;
        for (int row = 0; row < offsets.rows; ++row) {
            trendAlong(wide, row, trend);
            for (int column = 0; column < offsets.cols; ++column) {
                if (offsets(row, column) == noOffset) continue;
                const double offset = static_cast<double>(offsets(row, column)) / offsetParts,
                             at = margin + column - offset;
                const auto before = static_cast<size_t>(at);
                const double share = at - static_cast<double>(before);
                found.disparities(row, column) =
                    static_cast<float>(offset + trend[before] + share * (trend[before + 1] - trend[before]));
            }
        }
        return found;
    }

    // The trend in pixels, interpolated between the same nodes as the pixels that were moved by it.
    void trendAlong(const Window& window, int row, std::vector<double>& trend) const {
        const int above = row / nodeStep * nodeStep;
        const double down = static_cast<double>(row - above) / nodeStep;
        const auto nodeAt = [&](int column) {
            const double first = trend_.at(window.placeOf(column, above)),
                         next = trend_.at(window.placeOf(column, above + nodeStep));
            return (first + down * (next - first)) * window.focalLength;
        };
        trend.clear();
        double next = nodeAt(0);
        for (int column = 0; column <= window.area.width; column += nodeStep) {
            const double first = next;
            next = nodeAt(column + nodeStep);
            for (int k = 0; k < nodeStep; ++k) trend.push_back(first + (next - first) * k / nodeStep);
        }
    }

    const Photo &left_, &right_;
    const MatchTerms& terms_;
    const std::function<void(const MatchedPoint& point)>& take_;
    const RectifiedPair pair_;
    Box2 view_;    // the part of the left photo that is matched
    Found found_;  // by the last pass
    Trend trend_;
};

}  // namespace

void matchPair(const Photo& left, const Photo& right, const MatchTerms& terms,
               const std::function<void(const MatchedPoint& point)>& take) {
    PairMatcher(left, right, terms, take).run();
}

}  // namespace vexa
