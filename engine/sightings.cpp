#include "engine/sightings.h"

#include "platform/com/numbers.h"

#include <algorithm>
#include <unordered_map>

namespace vexa {

Sightings::Sightings(const BlockDescription& asked,
                     const std::function<const char*(const BlockDescription::Image&)>& lacks) {
    std::unordered_map<int32_t, int32_t> places;
    for (const BlockDescription::Image& image : asked.images) {
        if (const char* what = lacks(image)) {
            warnings.push_back("Image " + image.nameInMessages() + " " + what + " and takes no part.");
            continue;
        }
        const auto index = static_cast<int32_t>(images.size());
        images.push_back(&image);
        for (const auto& [id, at, height] : image.points) {
            if (id < 1 || !std::isfinite(at.x + at.y)) continue;
            const auto [found, isNew] = places.try_emplace(id, static_cast<int32_t>(points.size()));
            if (isNew) points.push_back({.id = id});
            sights.push_back({.image = index, .point = found->second, .at = at, .height = height});
        }
    }
    std::ranges::stable_sort(sights, {}, &Sight::point);
    for (const BlockDescription::ControlPoint& point : asked.controlPoints)
        if (const auto found = places.find(point.id);
            found != places.end() && std::isfinite(point.place[0] + point.place[1] + point.place[2]))
            points[static_cast<size_t>(found->second)].known = &point;
}

std::vector<KnownPlace> Sightings::controls(double usual) const {
    // The usual error, in metres, of control points that only have a height. It was read off an elevation raster.
    constexpr double usualElevation = 1;
    std::vector<KnownPlace> all;
    for (size_t p = 0; p < points.size(); ++p) {
        if (!points[p].isControl()) continue;
        const BlockDescription::ControlPoint& point = *points[p].known;
        const double along = std::isnan(point.along) ? usual : point.along,
                     height = !std::isnan(point.height) ? point.height
                              : std::isinf(along)       ? std::max(usual, usualElevation)
                                                        : usual;
        all.push_back({static_cast<int32_t>(p), point.place, {along, along, height}});
    }
    return all;
}

void Sightings::judgeControls(int32_t enough) {
    std::vector<int32_t> seen(points.size()), used(points.size());
    for (const Sight& sight : sights) {
        ++seen[static_cast<size_t>(sight.point)];
        used[static_cast<size_t>(sight.point)] += sight.used;
    }
    for (size_t p = 0; p < points.size(); ++p) {
        Point& point = points[p];
        if (!point.isControl() || used[p] > 0) continue;
        point.used = false;
        std::string warning =
            "Control point " + std::to_string(point.id) + " contradicts the images and takes no part.";
        if (seen[p] >= enough && std::isfinite(point.place[0])) {
            std::string away;
            for (size_t k = 0; k < 3; ++k)
                away += (k ? ", " : "") +
                        numberText(std::round((point.place[k] - point.known->place[k]) * unit[k] * 1e6) / 1e6);
            warning += " They see it (" + away + ") from there.";
        }
        warnings.push_back(std::move(warning));
    }
}

std::optional<Coord> Sightings::errorOfSurveyed(int32_t type) const {
    std::vector<bool> isSeen(points.size());
    for (const Sight& sight : sights)
        if (sight.used) isSeen[static_cast<size_t>(sight.point)] = true;
    double along = 0, height = 0, places = 0, heights = 0;
    for (size_t p = 0; p < points.size(); ++p) {
        const Point& point = points[p];
        if (!point.known || point.type() != type || !isSeen[p] || !std::isfinite(point.place[0])) continue;
        const auto square = [&](size_t k) { return std::pow((point.place[k] - point.known->place[k]) * unit[k], 2); };
        if (!std::isinf(point.known->along)) {
            along += square(0) + square(1);
            ++places;
        }
        if (!std::isinf(point.known->height)) {
            height += square(2);
            ++heights;
        }
    }
    if (!(places + heights > 0)) return std::nullopt;
    return Coord{std::sqrt(along / places), std::sqrt(height / heights)};  // 0 / 0 is NaN: there was nothing to compare
}

double Sightings::rms() const {
    for (const bool control : {false, true}) {
        double squares = 0, count = 0;
        for (const Sight& sight : sights) {
            const Point& point = points[static_cast<size_t>(sight.point)];
            if (point.type() != (control ? 2 : 1) || !sight.used || !std::isfinite(sight.missed.x)) continue;
            squares += sight.missed.x * sight.missed.x + sight.missed.y * sight.missed.y;
            ++count;
        }
        if (count > 0) return rmsOf(squares, count);
    }
    return 0;
}

}  // namespace vexa
