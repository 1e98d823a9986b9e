// A place that one image shows is found in others. All of them are looked at as they show a level piece of ground around it:
// there the images differ by little more than their light and the heights of things.
//
//     const LocatingImage a(3, first, map), b(4, second, map);
//     const Pattern pattern = patternOf(a, anchor, map);
//     std::vector<LocatedPoint> found{shownBy(a, anchor), locate(a, b, pattern, anchor)};
//     ConsolidateLocatedPoints(found, 25);
#pragma once

#include "matching/gray_image.h"
#include "platform/raster_core/pixel_source.h"
#include "registration/base/sensor_view.h"

#include <memory>
#include <vector>

namespace vexa {

struct LocatingImage {
    int32_t id = 0;
    SensorView view;
    std::shared_ptr<const PixelSource> gray;  // of bytes

    LocatingImage(int32_t id, IUnknown* dataset, const SpatialReference& map, bool extractBand = false);
};

// What an image shows around a place, in cells as large as its pixels are there, which lie along the axes of the map.
struct Pattern {
    static constexpr int32_t side = 159;
    GrayImage pixels;
    double cellWidth = 0, cellHeight = 0;
};
Pattern patternOf(const LocatingImage& image, const WKSPointZ& anchor);
// Of such an image; its pixels may also come from somebody else.
void measureCells(const SensorView& view, const WKSPointZ& anchor, Pattern& pattern);

struct LocatedPoint {
    struct Candidate {
        int32_t score = 0;   // a likeness in percent
        WKSPointZ image{};   // image coordinates, y up, and the height by which they were found
        WKSPointZ ground{};  // where the lines of sight of both images meet
    };
    static constexpr size_t most = 3;

    int32_t image = 0;
    std::vector<Candidate> candidates;  // the best first; none: it isn't there
};
// Of the image that the pattern comes from.
LocatedPoint shownBy(const LocatingImage& image, const WKSPointZ& anchor);
LocatedPoint locate(const LocatingImage& from, const LocatingImage& in, const Pattern& pattern,
                    const WKSPointZ& anchor);

// Where two lines of sight come closest to each other; each is two places, the upper one first. Parallel ones meet at the
// first's upper place.
using Sight = std::array<WKSPointZ, 2>;
Sight sightOf(const SensorView& view, Coord pixel, double height);
WKSPointZ meetingOf(const Sight& a, const Sight& b, const SpatialReference& map);

// The first is the image that the others were compared with, and stays. Of all others the candidates go whose heights don't
// agree with those of the most; what is left are the images that show the point best, `most` with the first one, each with its
// best candidate.
void ConsolidateLocatedPoints(std::vector<LocatedPoint>& points, size_t most);

}  // namespace vexa
