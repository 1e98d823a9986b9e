// Finds a place of one image in others. All images are compared as they show a level plane around the place: there they
// differ by little more than their light and the heights of things.
//
//     const LocatingImage a(3, first, map), b(4, second, map);
//     const Pattern pattern = patternOf(a, anchor);
//     std::vector<LocatedPoint> found{shownBy(a, anchor), locate(a, b, pattern, anchor)};
//     ConsolidateLocatedPoints(found, 25);
#pragma once

#include "matching/gray_image.h"
#include "platform/geometry/planar.h"
#include "platform/raster_core/pixel_source.h"
#include "registration/base/sensor_view.h"

#include <memory>
#include <vector>

namespace vexa {

struct LocatingImage {
    int32_t id = 0;
    SensorView view;
    std::shared_ptr<const PixelSource> gray;  // with the image's own values

    LocatingImage(int32_t id, IUnknown* dataset, const SpatialReference& map, bool extractBand = false);
};

// The surroundings of a place in an image, in cells along the axes of the map that are as large as the image's pixels
// there.
struct Pattern {
    static constexpr int32_t side = 159;
    GrayImage pixels;
    double cellWidth = 0, cellHeight = 0;
};
Pattern patternOf(const LocatingImage& image, const WKSPointZ& anchor);
// Sets the size of such cells for a pattern whose pixels come from elsewhere.
void measureCells(const SensorView& view, const WKSPointZ& anchor, Pattern& pattern);

struct LocatedPoint {
    struct Candidate {
        int32_t score = 0;   // the correlation in percent
        WKSPointZ image{};   // image coordinates, y up, and the height at which they were found
        WKSPointZ ground{};  // where the rays of both images meet
    };
    static constexpr size_t maxCandidates = 3;

    int32_t image = 0;
    std::vector<Candidate> candidates;  // the best first; empty: the image doesn't show the point
};
// The point in the image that the pattern comes from.
LocatedPoint shownBy(const LocatingImage& image, const WKSPointZ& anchor);
// `perspective` leads from the first image's pixels to the other's where that is known better than by their sensor
// models, which may be far off before an adjustment.
LocatedPoint locate(const LocatingImage& from, const LocatingImage& searchedImage, const Pattern& pattern,
                    const WKSPointZ& anchor, const std::optional<Projective>& perspective = {});

// The point where two rays come closest to each other. A ray is two places, the upper one first. Parallel rays meet at
// the upper place of the first one.
using Sight = std::array<WKSPointZ, 2>;
Sight sightOf(const SensorView& view, Coord pixel, double height);
WKSPointZ meetingOf(const Sight& a, const Sight& b, const SpatialReference& map);

// Keeps the images that show a point best, at most `most` of them, each with its best candidate. Candidates whose
// heights disagree with most others are dropped first. The first element is the image that the others were compared
// with, and stays.
void ConsolidateLocatedPoints(std::vector<LocatedPoint>& points, size_t most);

}  // namespace vexa
