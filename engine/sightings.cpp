/*
 * Joins what the images measured into one list of points and one list of sights, which refer to
 * each other and to the images by index. The constructor builds these lists, and `controls` turns
 * the control points among them into observations. The caller then writes places, residuals and
 * `isUsed` into the lists. `judgeControls`, `errorOfSurveyed` and `rms` read those results, so
 * they belong after the adjustment.
 */
#include "engine/sightings.h"

#include "platform/com/numbers.h"

#include <algorithm>
#include <unordered_map>

namespace vexa {

// Keeps pointers to the images and control points of the description, which must therefore outlive
// this object. A refused image gets no index: when the second of three images is refused, the
// third has index 1.
Sightings::Sightings(const BlockDescription& description,
                     const std::function<const char*(const BlockDescription::Image&)>& lacks) {
    std::unordered_map<int32_t, int32_t> places;
    for (const BlockDescription::Image& image : description.images) {
        if (const char* what = lacks(image)) {
            warnings.push_back("Image " + image.nameInMessages() + " " + what + " and takes no part.");
            continue;
        }
        const auto index = static_cast<int32_t>(images.size());
        images.push_back(&image);
        for (const auto& [id, at, height] : image.points) {
            if (id < 1 || !std::isfinite(at.x + at.y)) continue;
            // The size before the push is the index of the new point, and a known id keeps its old
            // one. Ids 7, 9, 7 give the indices 0, 1, 0.
            const auto [found, isNew] = places.try_emplace(id, static_cast<int32_t>(points.size()));
            if (isNew) points.push_back({.id = id});
            sights.push_back({.image = index, .point = found->second, .place = at, .height = height});
        }
    }
    std::ranges::stable_sort(sights, {}, &Sight::point);
    // A control point that no accepted image shows is passed over silently. One without a finite
    // place isn't attached, so its point remains a tie point.
    for (const BlockDescription::ControlPoint& point : description.controlPoints)
        if (const auto found = places.find(point.id);
            found != places.end() && std::isfinite(point.place[0] + point.place[1] + point.place[2]))
            points[static_cast<size_t>(found->second)].control = &point;
}

std::vector<KnownPlace> Sightings::controls(double usualDeviation) const {
    // The usual error, in metres, of control points that only have a height. It was read off an elevation raster.
    constexpr double usualElevation = 1;
    std::vector<KnownPlace> result;
    for (size_t p = 0; p < points.size(); ++p) {
        if (!points[p].isControl()) continue;
        const BlockDescription::ControlPoint& point = *points[p].control;
        // NaN means that the accuracy is unknown, infinity that the coordinate wasn't measured.
        // With a usual deviation of 0.02, an unknown height deviation becomes 1 beside an infinite
        // horizontal one, and 0.02 otherwise.
        const double horizontalDeviation =
                         std::isnan(point.horizontalDeviation) ? usualDeviation : point.horizontalDeviation,
                     height = !std::isnan(point.height)         ? point.height
                              : std::isinf(horizontalDeviation) ? std::max(usualDeviation, usualElevation)
                                                                : usualDeviation;
        result.push_back({static_cast<int32_t>(p), point.place, {horizontalDeviation, horizontalDeviation, height}});
    }
    return result;
}

void Sightings::judgeControls(int32_t minImages) {
    std::vector<int32_t> seenCounts(points.size()), usedCounts(points.size());
    for (const Sight& sight : sights) {
        ++seenCounts[static_cast<size_t>(sight.point)];
        usedCounts[static_cast<size_t>(sight.point)] += sight.isUsed;
    }
    for (size_t p = 0; p < points.size(); ++p) {
        Point& point = points[p];
        if (!point.isControl() || usedCounts[p] > 0) continue;
        point.isUsed = false;
        std::string warning =
            "Control point " + point.control->nameInMessages() + " contradicts the images and takes no part.";
        // A single image gives only a direction, not a place, hence the minimum.
        if (seenCounts[p] >= minImages && std::isfinite(point.place[0])) {
            std::string away;
            for (size_t k = 0; k < 3; ++k)
                away += (k ? ", " : "") +
                        numberText(std::round((point.place[k] - point.control->place[k]) * unit[k] * 1e6) / 1e6);
            warning += " They see it (" + away + ") from there.";
        }
        warnings.push_back(std::move(warning));
    }
}

std::optional<Coord> Sightings::errorOfSurveyed(int32_t type) const {
    std::vector<bool> isSeen(points.size());
    for (const Sight& sight : sights)
        if (sight.isUsed) isSeen[static_cast<size_t>(sight.point)] = true;
    double horizontalSquares = 0, height = 0, places = 0, heights = 0;
    for (size_t p = 0; p < points.size(); ++p) {
        const Point& point = points[p];
        if (!point.control || point.type() != type || !isSeen[p] || !std::isfinite(point.place[0])) continue;
        // Scaled by `unit` before squaring, as the map's units may differ by axis. The plan error
        // is a distance, not an error per coordinate: one point that is off by 3 and 4 gives 5.
        const auto square = [&](size_t k) { return std::pow((point.place[k] - point.control->place[k]) * unit[k], 2); };
        if (!std::isinf(point.control->horizontalDeviation)) {
            horizontalSquares += square(0) + square(1);
            ++places;
        }
        if (!std::isinf(point.control->height)) {
            height += square(2);
            ++heights;
        }
    }
    if (!(places + heights > 0)) return std::nullopt;
    return Coord{std::sqrt(horizontalSquares / places),
                 std::sqrt(height / heights)};  // 0 / 0 is NaN: there was nothing to compare
}

double Sightings::rms() const {
    // Control points get their turn only if no tie point counted. Check points enter neither pass.
    for (const bool control : {false, true}) {
        double squares = 0, count = 0;
        for (const Sight& sight : sights) {
            const Point& point = points[static_cast<size_t>(sight.point)];
            if (point.type() != (control ? 2 : 1) || !sight.isUsed || !std::isfinite(sight.residual.x)) continue;
            squares += sight.residual.x * sight.residual.x + sight.residual.y * sight.residual.y;
            ++count;
        }
        if (count > 0) return rmsOf(squares, count);
    }
    return 0;
}

}  // namespace vexa
