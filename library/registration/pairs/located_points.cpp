/*
 * Finds the place of an anchor point in a second image. Both images are resampled to map cells of
 * the same size at the anchor's height, so that mostly a shift is left to search. patternOf sets
 * the cell size and cuts the pattern; locate lays a larger view of the other image out in those
 * cells, searches it, refines the hits, and turns each surviving cell back into a pixel and a
 * ground point. ConsolidateLocatedPoints then weighs several images against each other, with the
 * pattern's own image in front.
 */
#include "registration/pairs/located_points.h"

#include "matching/correlation.h"
#include "matching/least_squares_match.h"
#include "platform/com/error.h"
#include "platform/core/median.h"
#include "registration/base/gray_band.h"
#include "registration/base/ground_units.h"

#include <Eigen/Dense>

#include <algorithm>

namespace vexa {
namespace {

constexpr int32_t searchSide = 511;
constexpr double minCorrelation = 0.6, sureCorrelation = 0.8;

// Resamples an image to a level plane. `toPixels` leads from there into the image; it is only asked for a few places,
// and interpolated between them.
GrayImage levelView(const LocatingImage& image, const GridGeometry& grid, double height, const auto& toPixels) {
    constexpr int32_t step = 16;
    // One node more than there are blocks, so that the last cell still has nodes to its right and
    // below. For 159 cells that is (159 + 15) / 16 + 1 = 11 nodes, at cells 0 to 160.
    const int32_t nodesAcross = (grid.columns + step - 1) / step + 1, nodesDown = (grid.rows + step - 1) / step + 1;
    std::vector<WKSPointZ> nodes;
    for (int32_t row = 0; row < nodesDown; ++row)
        for (int32_t column = 0; column < nodesAcross; ++column) {
            const Coord place = grid.centreOf(column * step, row * step);
            nodes.push_back({place.x, place.y, height});
        }
    toPixels(nodes);
    Box2 visibleArea;
    for (const WKSPointZ& p : nodes)
        if (std::isfinite(p.x + p.y)) visibleArea.add(Coord{p.x, p.y});
    GrayImage view(grid.columns, grid.rows);
    // Only the part of the image under the view is read, with 3 pixels to spare. If the view lies
    // well beside the image, minimum and maximum change places and nothing is read.
    const Box2 neededArea{std::max(visibleArea.xMin, 0.0) - 3, std::max(visibleArea.yMin, 0.0) - 3,
                          std::min(visibleArea.xMax, image.view.columns() - 1.0) + 3,
                          std::min(visibleArea.yMax, image.view.rows() - 1.0) + 3};
    if (visibleArea.isEmpty() || !(neededArea.xMin < neededArea.xMax && neededArea.yMin < neededArea.yMax)) return view;

    // An image with finer pixels than the cells is read at a coarser resolution.
    const WKSPointZ &a = nodes[0], &b = nodes[1], &c = nodes[static_cast<size_t>(nodesAcross)];
    // The area in pixels of the parallelogram that 16 cells across and 16 down span; its root over
    // 16 is the pixels per cell. Steps of 32 pixels give sqrt(1024) / 16 = 2.
    const double pixels = std::sqrt(std::fabs((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x))) / step;
    const double factor = std::isfinite(pixels) ? std::max(pixels, 1.0) : 1;
    const double left = std::floor(neededArea.xMin), top = std::floor(neededArea.yMin);
    const double columns = std::ceil((neededArea.xMax - left) / factor),
                 rows = std::ceil((neededArea.yMax - top) / factor);
    if (columns > 4096 || rows > 4096) return view;  // seen from the side, or upside down
    const GrayImage source = readGray(*image.gray, 1, {left, top, columns * factor, rows * factor},
                                      static_cast<int32_t>(columns), static_cast<int32_t>(rows));

    for (int32_t row = 0; row < grid.rows; ++row)
        for (int32_t column = 0; column < grid.columns; ++column) {
            const WKSPointZ* node = &nodes[static_cast<size_t>(row / step * nodesAcross + column / step)];
            const double u = column % step / double(step), v = row % step / double(step);
            const auto between = [&](double WKSPointZ::*axis) {
                const double upper = node[0].*axis + u * (node[1].*axis - node[0].*axis),
                             lower =
                                 node[nodesAcross].*axis + u * (node[nodesAcross + 1].*axis - node[nodesAcross].*axis);
                return upper + v * (lower - upper);
            };
            // Whole numbers are pixel centres, hence the halves. With left = 10 and factor = 2,
            // pixel 12.5 becomes (13 - 10) / 2 - 0.5 = 1, the source pixel that covers pixels 12
            // and 13.
            const double x = (between(&WKSPointZ::x) + 0.5 - left) / factor - 0.5,
                         y = (between(&WKSPointZ::y) + 0.5 - top) / factor - 0.5;
            // Written as a negation so that NaN is skipped too. The upper bounds leave room for
            // the right and lower neighbours read below.
            if (!(x >= 0 && y >= 0 && x < source.columns - 1 && y < source.rows - 1)) continue;
            const auto c0 = static_cast<int32_t>(x), r0 = static_cast<int32_t>(y);
            const auto dx = static_cast<float>(x - c0), dy = static_cast<float>(y - r0);
            const float *above = source.row(r0) + c0, *below = above + source.columns;
            const float upper = above[0] + dx * (above[1] - above[0]), lower = below[0] + dx * (below[1] - below[0]);
            view.row(row)[column] = upper + dy * (lower - upper);
        }
    return view;
}

// Needs an odd side to put a cell's centre on the place: of 159 cells, the centre of cell 79 is
// 79.5 cells from the left edge, half the width.
GridGeometry gridAround(Coord place, const Pattern& pattern, int32_t side) {
    return {place.x - side * pattern.cellWidth / 2,
            place.y + side * pattern.cellHeight / 2,
            pattern.cellWidth,
            pattern.cellHeight,
            side,
            side};
}

// Where the surroundings of a pattern's middle lie in an image. Both are compared at a quarter of their resolution. NaN
// when the pattern shows too little around its middle.
Coord placeOfSurroundings(const GrayImage& pattern, const GrayImage& image) {
    constexpr int32_t middle = (Pattern::side / 2 - 3) / 4;  // pixel x of such an overview lies at 4x + 3
    const GrayImage smallPattern = Downsample2x(Downsample2x(pattern)), smallImage = Downsample2x(Downsample2x(image));
    // Less is known around places at an edge, or from callers who have small pictures.
    for (int32_t half = 15; half >= 5; half -= 5) {
        // Windows of 31, 21 and 11 overview pixels are tried until one matches. The match gives
        // the window's corner, so `half` is added to get its middle.
        const Spot corner =
            findPattern(smallPattern.part({middle - half, middle - half, 2 * half + 1, 2 * half + 1}), smallImage);
        if (corner.correlation > 0) return {4 * (corner.column + half) + 3, 4 * (corner.row + half) + 3};
    }
    return {NAN, NAN};
}

}  // namespace

LocatingImage::LocatingImage(int32_t id, IUnknown* dataset, const SpatialReference& map, bool extractBand)
    : id(id),
      view(dataset, map),
      gray(grayBand(Variant(Ref(dataset)), {.extractBand = extractBand, .keepsValues = true})) {}

// Takes the anchor's pixel with its right and lower neighbours to the anchor's height. The root of
// the area they span is the side of a square cell on the ground: 0.2 by 0.05 gives 0.1. Dividing
// by the unit of each axis makes map units of it, so width and height may differ there.
void measureCells(const SensorView& view, const WKSPointZ& anchor, Pattern& pattern) {
    const Coord at = view.pixelAt(anchor);
    std::array<WKSPointZ, 3> p{{{at.x, at.y, anchor.z}, {at.x + 1, at.y, anchor.z}, {at.x, at.y + 1, anchor.z}}};
    view.toMap(p);
    const Coord unit = groundUnits(view.map(), {anchor.x, anchor.y});
    const double size = std::sqrt(
        std::fabs((p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[1].y - p[0].y) * (p[2].x - p[0].x)) * unit.x * unit.y);
    if (!(size > 0 && std::isfinite(size))) fail(E_INVALIDARG, "The image doesn't show the point.");
    pattern.cellWidth = size / unit.x;
    pattern.cellHeight = size / unit.y;
}

Pattern patternOf(const LocatingImage& image, const WKSPointZ& anchor) {
    Pattern pattern;
    measureCells(image.view, anchor, pattern);
    pattern.pixels = levelView(image, gridAround({anchor.x, anchor.y}, pattern, Pattern::side), anchor.z,
                               [&](std::span<WKSPointZ> places) { image.view.toPixels(places); });
    return pattern;
}

// Two heights, 100 apart, fix the ray of the pixel. The given height comes first, and meetingOf
// measures from there.
Sight sightOf(const SensorView& view, Coord pixel, double height) {
    Sight sight{{{pixel.x, pixel.y, height}, {pixel.x, pixel.y, height - 100}}};
    view.toMap(sight);
    return sight;
}

// Takes the closest points of two lines, a[0] + s * u and b[0] + t * v, and returns the place
// halfway between them. It counts in ground units, so that x, y and z are alike. If u points
// straight down and v is (-0.6, 0, -0.8) from 3 units aside in x, then s = 1.44 / 0.36 = 4 and t =
// 1.8 / 0.36 = 5: both end 4 below a[0].
WKSPointZ meetingOf(const Sight& a, const Sight& b, const SpatialReference& map) {
    const Coord unit = groundUnits(map, {a[0].x, a[0].y});
    const auto vector = [&](const WKSPointZ& from, const WKSPointZ& to) {
        return Eigen::Vector3d((to.x - from.x) * unit.x, (to.y - from.y) * unit.y, to.z - from.z);
    };
    const Eigen::Vector3d u = vector(a[0], a[1]).normalized(), v = vector(b[0], b[1]).normalized(),
                          w = vector(a[0], b[0]);
    const double cosine = u.dot(v), sine2 = 1 - cosine * cosine;
    // Nearly parallel rays would be divided by almost nothing. NaN ends here as well.
    if (!(sine2 > 1e-12)) return a[0];
    const double s = (w.dot(u) - cosine * w.dot(v)) / sine2, t = (cosine * w.dot(u) - w.dot(v)) / sine2;
    const Eigen::Vector3d middle = (s * u + w + t * v) / 2;
    return {a[0].x + middle.x() / unit.x, a[0].y + middle.y() / unit.y, a[0].z + middle.z()};
}

LocatedPoint shownBy(const LocatingImage& image, const WKSPointZ& anchor) {
    const Coord place = image.view.imageCoords(image.view.pixelAt(anchor));
    return {image.id, {{100, {place.x, place.y, anchor.z}, anchor}}};
}

LocatedPoint locate(const LocatingImage& from, const LocatingImage& searchedImage, const Pattern& pattern,
                    const WKSPointZ& anchor, const std::optional<Projective>& perspective) {
    LocatedPoint located{searchedImage.id, {}};
    const GridGeometry grid = gridAround({anchor.x, anchor.y}, pattern, searchSide);
    const auto toPixels = [&](std::span<WKSPointZ> places) {
        if (!perspective) return searchedImage.view.toPixels(places);
        from.view.toPixels(places);
        for (WKSPointZ& one : places) {
            const Coord pixel = (*perspective)({one.x, one.y});
            one = {pixel.x, pixel.y, one.z};
        }
    };
    WKSPointZ expectedPixel = anchor;
    toPixels({&expectedPixel, 1});
    if (perspective && !searchedImage.view.shows({expectedPixel.x, expectedPixel.y})) return located;
    const GrayImage searchedView = levelView(searchedImage, grid, anchor.z, toPixels);

    // A point that is higher or lower than expected lies on the epipolar line: the first image's ray, as the other
    // image sees it.
    const Sight sight = sightOf(from.view, from.view.pixelAt(anchor), anchor.z);
    // The ray's place 100 lower, as the other image sees it, is put back onto the anchor's plane,
    // because that is the plane the view shows.
    const WKSPointZ lower = searchedImage.view.groundAt(searchedImage.view.pixelAt(sight[1]), anchor.z);
    Coord along{(lower.x - anchor.x) / grid.cellWidth, (lower.y - anchor.y) / grid.cellHeight};
    const double length = std::hypot(along.x, along.y);
    along = length > 1e-6 && std::isfinite(length) ? Coord{along.x / length, along.y / length} : Coord{1, 0};

    const Coord middle{Pattern::side / 2, Pattern::side / 2}, start{searchSide / 2, searchSide / 2};
    std::vector<Spot> spots =
        SearchAlongDirection(pattern.pixels, searchedView, start, along, LocatedPoint::maxCandidates);
    // A first spot of 0.85 on the line ends the search. With 0.7 the whole view is searched too,
    // and its spots replace the others as a set if their first one is better.
    if (spots.empty() || spots[0].correlation < sureCorrelation) {
        std::vector<Spot> anywhere = SearchChipGlobal(pattern.pixels, searchedView, LocatedPoint::maxCandidates);
        if (!anywhere.empty() && (spots.empty() || anywhere[0].correlation > spots[0].correlation)) spots = anywhere;
    }
    // The middle of a large painted cross is plain white. Such a pattern was located in an overview only, and has to be
    // refined with more of its surroundings.
    LeastSquaresOptions options;
    const auto isPlain = [&, least = 0.15 * spreadOf(pattern.pixels)](int32_t half) {
        const int64_t first = Pattern::side / 2 - half, size = 2 * half + 1;
        return spreadOf(pattern.pixels.part({first, first, size, size})) < least;
    };
    // The tested square grows by half its size each round, such as 10, 15, 22, 33, until it shows
    // some contrast or reaches 39, a quarter of the pattern's side.
    if (int32_t half = options.half / 2; isPlain(half)) {
        while (half < Pattern::side / 4 && isPlain(half)) half += half / 2;
        options.half = 2 * half;
        options.maxDistance = 8;
        options.rings = 1;
    }
    std::vector<Spot> exactSpots;
    for (const Spot& spot : spots) {
        const auto match = LeastSquaresMatch(pattern.pixels, middle, searchedView, {spot.column, spot.row}, options);
        if (!match || match->correlation <= minCorrelation) continue;
        if (match->correlation < sureCorrelation) {  // a less certain match must also lead back
            const auto back =
                LeastSquaresMatch(searchedView, {match->column, match->row}, pattern.pixels, middle, options);
            // No match back counts as a failure, as does one that misses the pattern's middle by
            // more than half a cell.
            if (!back || std::hypot(back->column - middle.x, back->row - middle.y) > 0.5) continue;
        }
        exactSpots.push_back(*match);
    }
    // Small pieces often look like others nearby, with high scores. Their wide surroundings hardly ever do.
    if (!exactSpots.empty()) {
        const Coord surroundings = placeOfSurroundings(pattern.pixels, searchedView);
        // If the surroundings were not found, they are NaN, both comparisons fail and all spots
        // are dropped.
        std::erase_if(exactSpots, [&](const Spot& spot) {
            return !(std::fabs(spot.column - surroundings.x) <= 9 && std::fabs(spot.row - surroundings.y) <= 9);
        });
    }
    std::ranges::stable_sort(exactSpots, std::ranges::greater{}, &Spot::correlation);
    for (const Spot& spot : exactSpots) {
        // Undoes gridAround: column 255 of 511 gives left + 255.5 cells, the anchor's x. The same
        // toPixels as for the view then leads on to the pixel.
        const Coord place{grid.left + (spot.column + 0.5) * grid.cellWidth,
                          grid.top - (spot.row + 0.5) * grid.cellHeight};
        WKSPointZ spotPlace{place.x, place.y, anchor.z};
        toPixels({&spotPlace, 1});
        const Coord pixel{spotPlace.x, spotPlace.y}, image = searchedImage.view.imageCoords(pixel);
        if (!std::isfinite(image.x + image.y)) continue;
        // Rounds to whole percent, 0.876 to 88. The ground point comes from the sensor models,
        // even where a perspective led to the pixel.
        located.candidates.push_back(
            {static_cast<int32_t>(100 * spot.correlation + 0.5),
             {image.x, image.y, anchor.z},
             meetingOf(sight, sightOf(searchedImage.view, pixel, anchor.z), searchedImage.view.map())});
    }
    return located;
}

// Needs a first element with a candidate, as shownBy makes it. That one takes no part in the vote
// on heights or in the sorting.
void ConsolidateLocatedPoints(std::vector<LocatedPoint>& points, size_t most) {
    if (points.empty()) return;
    const auto isNowhere = [](const LocatedPoint& one) { return one.candidates.empty(); };
    std::erase_if(points, isNowhere);
    const auto heightOf = [](const LocatedPoint::Candidate& one) { return one.ground.z; };
    const std::span otherPoints = std::span(points).subspan(1);
    if (otherPoints.size() >= 3) {
        std::vector<double> heights, off;
        for (const LocatedPoint& one : otherPoints) heights.push_back(heightOf(one.candidates[0]));
        // Only the best candidates vote. Heights of 50, 51 and 70 have the median 51 and are off
        // by 1, 0 and 19, with the median 1. So the limit is max(1.1, 4 * 1) = 4, and 70 is
        // dropped.
        const double level = upperMedian(heights);
        for (const double height : heights) off.push_back(std::fabs(height - level));
        // Heights may differ, as images that were taken near each other hardly determine them.
        const double farthest = std::max(1.1, 4 * upperMedian(off));
        // Every candidate is tested, not just the first, so a second one at a likely height can
        // move up and stand for its image.
        for (LocatedPoint& one : otherPoints)
            std::erase_if(one.candidates, [&](const auto& c) { return !(std::fabs(heightOf(c) - level) <= farthest); });
        std::erase_if(points, isNowhere);
    }
    std::stable_sort(points.begin() + 1, points.end(), [](const LocatedPoint& a, const LocatedPoint& b) {
        return a.candidates[0].score > b.candidates[0].score;
    });
    // `most` includes the first element: 25 keeps it and 24 others. Even 0 keeps the first.
    if (points.size() > std::max<size_t>(most, 1)) points.resize(std::max<size_t>(most, 1));
    for (LocatedPoint& one : points) one.candidates.resize(1);
}

}  // namespace vexa
