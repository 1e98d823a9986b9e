#include "color/points/point_adjustment.h"

#include "color/points/point_equations.h"
#include "statistics/band_statistics.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace vexa {

std::optional<double> settledAt(const SharedPlace& point, const std::vector<bool>& isFixed) {
    double sum = 0, count = 0;
    for (const ColorSight& sight : point)
        if (isFixed[static_cast<size_t>(sight.image)]) sum += sight.value, ++count;
    return count > 0 ? std::optional(sum / count) : std::nullopt;
}

PointColors termsOf(const ColorSight& sight, Eigen::Index count) {
    const double x = sight.x, y = sight.y;
    PointColors terms(11);
    terms << 1, x, y, x * x, y * y, x * y, x * x * x, y * y * y, x * x * y, x * y * y, 0;
    if (count == 2 || count == 4 || count == 7 || count == 9 || count == 11) terms[count - 1] = sight.value;
    return terms.head(count);
}

std::vector<PointColors> adjustColors(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                                      Eigen::Index terms, const SideLight& light, const std::function<void()>& ask) {
    PointEquations equations(isFixed, terms, light);
    equations.add(points, ask);
    equations.hold();
    return equations.solve(ask);
}

std::vector<double> adjustContrast(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                                   const SideLight& light) {
    static constexpr double leastPlaces = 15, mostGain = 3, leastAlike = 0.9;
    struct Side {
        Moments values;
        double x = 0, y = 0;
        void add(const ColorSight& sight) { values.add(sight.value, 1), x += sight.x, y += sight.y; }
        bool isReliable() const { return values.weight >= leastPlaces && values.squares > 0; }
        ColorSight spread(int32_t image) const {
            return {image, x / values.weight, y / values.weight, std::log(values.squares) / 2};
        }
    };
    struct Pair {
        Side one, other;
        Covariance both;
        void add(const ColorSight& a, const ColorSight& b) { one.add(a), other.add(b), both.add(a.value, b.value); }
        // Whether both images show the same pattern. On water, snow or a single crop they vary by noise and light only,
        // independently of each other.
        bool isReliable() const {
            const double alike = both.value * both.pairs;
            return one.isReliable() && other.isReliable() && alike > 0 &&
                   alike * alike > leastAlike * one.values.squares * other.values.squares;
        }
    };
    std::map<std::pair<int32_t, int32_t>, Pair> pairs;
    std::vector<int32_t> seeing, seen;
    std::vector<Pair*> touched;
    for (const SharedPlace& point : points) {
        seen.clear();
        for (const ColorSight& sight : point) seen.push_back(sight.image);
        if (seen != seeing) {
            seeing = seen, touched.clear();
            for (size_t i = 0; i < seen.size(); ++i)
                for (size_t k = 0; k < i; ++k) touched.push_back(&pairs[{seen[i], seen[k]}]);
        }
        size_t next = 0;
        for (size_t i = 0; i < point.size(); ++i)
            for (size_t k = 0; k < i; ++k) touched[next++]->add(point[i], point[k]);
    }
    // Adjusts the logarithms of the contrasts like colours, with a plane for each image: the brighter side of an image
    // has more contrast, too.
    std::vector<SharedPlace> spreads;
    for (const auto& [images, pair] : pairs)
        if (pair.isReliable()) spreads.push_back({pair.one.spread(images.first), pair.other.spread(images.second)});
    std::vector<double> gains;
    for (const PointColors& excess : adjustColors(spreads, isFixed, 3, light))
        gains.push_back(std::clamp(std::exp(-excess[0]), 1 / mostGain, mostGain));
    return gains;
}

double levelOfContrast(const std::vector<SharedPlace>& points, const std::vector<double>& gains) {
    // Smaller differences between gains are noise, and would give an arbitrary level.
    constexpr double leastDifference = 0.01;
    double sights = 0;
    // Covariance and variance of the gains with the scaled values, about the means at each place.
    double together = 0, all = 0;
    for (const SharedPlace& point : points) {
        const double part = 1 / static_cast<double>(point.size());
        sights += static_cast<double>(point.size());
        double usualGain = 0, usualValue = 0;
        const auto gainOf = [&](const ColorSight& sight) { return gains[static_cast<size_t>(sight.image)]; };
        for (const ColorSight& sight : point)
            usualGain += part * gainOf(sight), usualValue += part * gainOf(sight) * sight.value;
        for (const ColorSight& sight : point) {
            const double more = gainOf(sight) - usualGain;
            together += more * (gainOf(sight) * sight.value - usualValue), all += more * more;
        }
    }
    return all > leastDifference * leastDifference * sights ? together / all : 0;
}

double correctedValue(const ColorSight& sight, const std::vector<PointColors>& colors) {
    const PointColors& own = colors[static_cast<size_t>(sight.image)];
    return sight.value - own.dot(termsOf(sight, own.size()));
}

double targetOf(const SharedPlace& point, const std::vector<PointColors>& colors, const std::vector<bool>& isFixed) {
    if (const auto known = settledAt(point, isFixed)) return *known;
    double sum = 0;
    for (const ColorSight& sight : point) sum += correctedValue(sight, colors);
    return sum / static_cast<double>(point.size());
}

}  // namespace vexa
