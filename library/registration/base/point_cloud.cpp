/*
 * Finds the 16 nearest neighbours of each point in plan, and uses them to mark points that lie
 * much farther from others than their neighbours do. Places are first ordered in place as a k-d
 * tree, then searched in parallel without being changed. Each place carries its number in the
 * caller's list, because the ordering shuffles them.
 */
#include "registration/base/point_cloud.h"

#include "platform/core/in_order.h"
#include "platform/core/usable_cores.h"

#include <algorithm>

namespace vexa {
namespace {

struct Place {
    std::array<double, 2> position;
    uint32_t number;
};

// Orders places as a k-d tree: the middle one divides the west from the east, the middle one of either part divides its
// south from its north, and so on. The trees of Boost take twice the time.
void intoTree(std::span<Place> places, size_t axis = 0) {
    if (places.size() < 2) return;
    const size_t middle = places.size() / 2;
    std::ranges::nth_element(places, places.begin() + static_cast<ptrdiff_t>(middle), {},
                             [&](const Place& place) { return place.position[axis]; });
    intoTree(places.first(middle), 1 - axis);
    intoTree(places.subspan(middle + 1), 1 - axis);
}

// The nearest others of one point, the farthest of them last.
class Search {
public:
    // Infinite squares stand for neighbours not found yet, so the first 16 places are accepted at
    // whatever distance.
    explicit Search(const Place& centre) : centre_(centre) { squares_.fill(INFINITY); }
    void searchWithin(std::span<const Place> places, size_t axis = 0) {
        if (places.size() <= 8) {
            for (const Place& place : places) consider(place);
            return;
        }
        // The middle and the change of axis must agree with intoTree, or the search would skip the
        // wrong parts.
        const size_t middle = places.size() / 2;
        const double off = centre_.position[axis] - places[middle].position[axis];
        const auto before = places.first(middle), after = places.subspan(middle + 1);
        // The side of the centre comes first, since near places found early let more of the other
        // side be skipped.
        searchWithin(off < 0 ? before : after, 1 - axis);
        // Nothing at or beyond the dividing line is nearer than off. With off = 5 and a farthest
        // kept square of 16, 25 >= 16 rules out the rest.
        if (off * off >= squares_.back()) return;
        consider(places[middle]);
        searchWithin(off < 0 ? after : before, 1 - axis);
    }
    const PointsAround& nearestPoints() const { return nearestPoints_; }

private:
    void consider(const Place& place) {
        const double x = place.position[0] - centre_.position[0], y = place.position[1] - centre_.position[1],
                     square = x * x + y * y;
        // The point itself is known by its number, not its position, so another point at the same
        // place counts as a neighbour.
        if (square >= squares_.back() || place.number == centre_.number) return;
        size_t k = squares_.size() - 1;
        // Moves farther neighbours up by one, which drops the last, and so keeps the list sorted
        // by distance.
        for (; k > 0 && squares_[k - 1] > square; --k) {
            squares_[k] = squares_[k - 1];
            nearestPoints_[k] = nearestPoints_[k - 1];
        }
        squares_[k] = square;
        nearestPoints_[k] = place.number;
    }
    const Place centre_;
    std::array<double, std::tuple_size_v<PointsAround>> squares_;
    PointsAround nearestPoints_{};
};

}  // namespace

// Coordinates must not be NaN, because they couldn't be ordered. With 16 points or fewer, unfilled
// entries would stay 0 and name the first point.
std::vector<PointsAround> pointsAroundEach(std::span<const WKSPointZ> points) {
    std::vector<Place> places;
    for (const WKSPointZ& p : points) places.push_back({{p.x, p.y}, static_cast<uint32_t>(places.size())});
    intoTree(places);

    constexpr size_t part = 4096;
    std::vector<PointsAround> neighbours(places.size());
    const auto searchPart = [&](size_t number) {
        for (size_t i = number * part; i < std::min(places.size(), (number + 1) * part); ++i) {
            Search search(places[i]);
            search.searchWithin(places);
            // Each place writes to the entry of its own number, so threads never share one.
            neighbours[places[i].number] = search.nearestPoints();
        }
        return true;
    };
    // The number of parts is rounded up: 10000 points make 3. Results are already stored, so
    // nothing is left to do as parts finish.
    inOrder((places.size() + part - 1) / part, usableCores(), searchPart, [](size_t, bool) {});
    return neighbours;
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

    // The square of the distance to the second nearest point, since two wrong ones may lie together. Heights differ less
    // than places do, and count more.
    const std::vector<PointsAround> neighbours = pointsAroundEach(places);
    std::vector<double> squares;
    for (size_t i = 0; i < places.size(); ++i) {
        constexpr double steepness = 4;
        double nearest = INFINITY, secondNearest = INFINITY;
        for (const size_t other : neighbours[i]) {
            const double x = places[other].x - places[i].x, y = places[other].y - places[i].y,
                         z = steepness * (places[other].z - places[i].z), square = x * x + y * y + z * z;
            // This must come before nearest is updated. Squares of 9, 4 and 25 give a nearest of 4
            // and a second nearest of 9.
            secondNearest = std::min(secondNearest, std::max(nearest, square));
            nearest = std::min(nearest, square);
        }
        squares.push_back(secondNearest);
    }
    // Points that aren't on the ground keep this 1, since the loop below only reaches the others.
    std::vector<char> marks(points.size(), 1);
    for (size_t i = 0; i < places.size(); ++i) {
        constexpr double farOff = 8;
        // Distances are squared, so the factor is 64. A point with a square of 6400 is marked when
        // more than 8 of its 16 neighbours have squares below 100.
        const double usual = squares[i] / (farOff * farOff);
        const auto closer = std::ranges::count_if(neighbours[i], [&](size_t other) { return squares[other] < usual; });
        marks[numbers[i]] = closer > std::ssize(neighbours[i]) / 2;
    }
    return marks;
}

}  // namespace vexa
