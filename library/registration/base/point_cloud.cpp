#include "registration/base/point_cloud.h"

#include "platform/core/in_order.h"
#include "platform/core/median.h"

#include <boost/geometry.hpp>
#include <boost/geometry/index/rtree.hpp>

#include <algorithm>

namespace vexa {

std::vector<PointsAround> pointsAroundEach(std::span<const WKSPointZ> points) {
    namespace bg = boost::geometry;
    using Place = std::pair<bg::model::point<double, 2, bg::cs::cartesian>, uint32_t>;
    std::vector<Place> places;
    for (const WKSPointZ& p : points) places.push_back({{p.x, p.y}, static_cast<uint32_t>(places.size())});
    const bg::index::rtree<Place, bg::index::rstar<16>> tree(places);

    constexpr size_t part = 4096;
    const auto search = [&](size_t number) {
        std::vector<PointsAround> around;
        std::vector<Place> found;
        for (size_t i = number * part; i < std::min(points.size(), (number + 1) * part); ++i) {
            PointsAround& others = around.emplace_back();
            found.clear();
            tree.query(bg::index::nearest(places[i].first, others.size() + 1), std::back_inserter(found));
            std::erase_if(found, [&](const Place& one) { return one.second == i; });
            for (size_t k = 0; k < others.size(); ++k) others[k] = found[k].second;
        }
        return around;
    };
    std::vector<PointsAround> all;
    inOrder(
        (points.size() + part - 1) / part, std::thread::hardware_concurrency(), search,
        [&](size_t, const std::vector<PointsAround>& around) { all.insert(all.end(), around.begin(), around.end()); });
    return all;
}

std::vector<char> farOffPoints(std::span<const WKSPointZ> points) {
    std::vector<WKSPointZ> places;
    std::vector<size_t> numbers;
    for (size_t i = 0; i < points.size(); ++i)
        if (isOnGround(points[i])) {
            places.push_back(points[i]);
            numbers.push_back(i);
        }
    if (places.size() <= std::tuple_size_v<PointsAround>) return std::vector<char>(points.size());

    // The distance to the second nearest point, since two wrong ones may lie together. Heights differ less than places
    // do, and count more.
    const std::vector<PointsAround> around = pointsAroundEach(places);
    std::vector<double> distances, some;
    for (size_t i = 0; i < places.size(); ++i) {
        constexpr double steepness = 4;
        some.clear();
        for (const size_t other : around[i])
            some.push_back(std::hypot(places[other].x - places[i].x, places[other].y - places[i].y,
                                      steepness * (places[other].z - places[i].z)));
        std::ranges::nth_element(some, some.begin() + 1);
        distances.push_back(some[1]);
    }
    std::vector<char> marks(points.size(), 1);
    for (size_t i = 0; i < places.size(); ++i) {
        constexpr double farOff = 8;
        some.clear();
        for (const size_t other : around[i]) some.push_back(distances[other]);
        marks[numbers[i]] = distances[i] > farOff * upperMedian(some);
    }
    return marks;
}

}  // namespace vexa
