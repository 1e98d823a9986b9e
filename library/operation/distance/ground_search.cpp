/*
 * Collects sources, places them on the ellipsoid and answers for each cell which one is nearest
 * along the ground. The order is add, prepare, find: prepare computes the places in degrees and
 * the tree from the sources gathered so far, and find only reads them. Tree entries hold indexes
 * that are valid for both sources_ and places_, so after clear or another add, prepare has to run
 * again before find. The chord through space orders the candidates, and the geodesic length
 * decides among them.
 */
#include "operation/distance/ground_search.h"

#include "platform/geometry/horizon.h"

#include <boost/geometry.hpp>
#include <boost/geometry/index/rtree.hpp>

#include <algorithm>
#include <cmath>
#include <tuple>

namespace vexa {
namespace {

namespace bg = boost::geometry;
using Point = bg::model::point<double, 3, bg::cs::cartesian>;
using Entry = std::pair<Point, uint32_t>;  // a source's place, and which one it is

// Height 0 puts the point on the ellipsoid's surface, so the distance between two such points is a
// chord.
Point inSpace(Coord degrees, const Ellipsoid& ellipsoid) {
    const auto [x, y, z] = toGeocentric({degrees.x, degrees.y, 0}, ellipsoid);
    return {x, y, z};
}

// A lower bound for the geodesic length of a chord: the earth's curvature is smallest at the poles.
double leastGeodesicLength(double chord, const Ellipsoid& ellipsoid) {
    // The radius of curvature at the poles, about 6,399,594 m for WGS 84.
    const double flattest = ellipsoid.semiMajorAxis / (1 - ellipsoid.flattening);
    // Arc over a chord on a sphere of that radius: 1,000 km of chord give about 1,001 km. The
    // minimum keeps asin within its domain, and the last factor leaves room for rounding so that
    // the bound stays below the true length.
    return 2 * flattest * std::asin(std::min(1.0, chord / (2 * flattest))) * (1 - 1e-9);
}

}  // namespace

struct GroundSearch::Tree {
    bg::index::rtree<Entry, bg::index::rstar<16>> points;
};

GroundSearch::GroundSearch(const SourceShape& shape, bool seamless)
    : grid_(shape.grid),
      reference_(shape.reference),
      toDegrees_(reference_, reference_.geographic()),
      degreesPerUnit_(reference_.geographic().degreesPerUnit()),
      widest_(std::numeric_limits<double>::infinity()) {
    // Half a turn, counted in columns: a turn of 360 with cells 0.5 wide gives 360 columns.
    // Without a turn the limit stays infinite.
    if (const auto turn = seamless ? std::nullopt : turnOf(reference_))
        widest_ = (turn->second - turn->first) / 2 / grid_.cellWidth;
}
GroundSearch::~GroundSearch() = default;

void GroundSearch::add(std::span<const Source> sources) {
    // Guards only against other calls of add; prepare and find read the sources without the lock.
    const std::lock_guard lock(mutex_);
    sources_.insert(sources_.end(), sources.begin(), sources.end());
}

std::vector<Coord> GroundSearch::placesOf(std::span<const fmm::Position> cells) const {
    std::vector<Coord> places;
    places.reserve(cells.size());
    // Takes cell centres, with rows counted downwards: left 100 and width 10 put column 3 at 135.
    for (const auto& [column, row] : cells)
        places.push_back({grid_.left + (column + 0.5) * grid_.cellWidth, grid_.top - (row + 0.5) * grid_.cellHeight});
    toDegrees_.apply(places);
    for (Coord& place : places) place = {place.x * degreesPerUnit_, place.y * degreesPerUnit_};
    return places;
}

void GroundSearch::prepare() {
    std::vector<fmm::Position> cells;
    for (const Source& source : sources_) cells.push_back({source.column, source.row});
    places_ = placesOf(cells);
    // Sources without a finite place stay out of the tree but keep their slot in places_, so
    // indexes still match sources_.
    std::vector<Entry> points;
    for (size_t i = 0; i < places_.size(); ++i)
        if (std::isfinite(places_[i].x) && std::isfinite(places_[i].y))
            points.push_back({inSpace(places_[i], reference_.ellipsoid()), static_cast<uint32_t>(i)});
    tree_ = std::make_unique<Tree>(Tree{decltype(Tree::points)(points)});
}

// Steps one metre along the geodesic and measures the angle between both points on the map,
// because the azimuth on the ellipsoid may differ from it.
double GroundSearch::directionOf(Coord place, double azimuth) const {
    Coord next = geodesicTarget(place, azimuth, 1, reference_.ellipsoid());
    next.x = wrappedLongitude(next.x, place.x - 180);
    std::array ends{Coord{place.x / degreesPerUnit_, place.y / degreesPerUnit_},
                    Coord{next.x / degreesPerUnit_, next.y / degreesPerUnit_}};
    toDegrees_.apply(ends, nullptr, TransformReverse);
    const double degrees = std::atan2(ends[1].x - ends[0].x, ends[1].y - ends[0].y) * 180 / M_PI;
    // Moves the result into the range above 0 up to 360: -90 becomes 270 and due north 360, which
    // leaves 0 for cells without a direction.
    return degrees <= 0 ? degrees + 360 : degrees;
}

void GroundSearch::find(int32_t column, int32_t row, bool withDirections, std::span<Found> results) const {
    const Ellipsoid ellipsoid = reference_.ellipsoid();
    // Geodesic lengths are in metres; with a unit of 0.3048 m, 100 m become about 328 map units.
    const double unitsPerMetre = reference_.isProjected() ? 1 / reference_.unitFactor() : 1;
    std::vector<fmm::Position> cells;
    for (size_t i = 0; i < results.size(); ++i) cells.push_back({column + static_cast<int32_t>(i), row});
    const std::vector<Coord> places = placesOf(cells);
    std::vector<Entry> candidates;
    for (size_t i = 0; i < results.size(); ++i) {
        results[i] = {};
        if (tree_->points.empty() || !std::isfinite(places[i].x) || !std::isfinite(places[i].y)) continue;
        const Point cellPoint = inSpace(places[i], ellipsoid);
        // Ties go to the source with the lowest value, then to the upper and the left one.
        std::tuple<double, double, int32_t, int32_t> bestRank{std::numeric_limits<double>::infinity(), 0, 0, 0};
        double azimuth = 0;
        const auto search = [&](double widest) {
            const auto counts = [&](const Entry& entry) {
                return std::abs(sources_[entry.second].column - cells[i].column) <= widest;
            };
            // Fetches several candidates at once, and more only while another one could still be nearer. An incremental
            // query would sort all sources in the vicinity for every cell.
            for (unsigned candidateCount = 4;; candidateCount *= 4) {
                // Each round queries anew for 4, 16, 64 and more, so earlier candidates come back;
                // an equal rank doesn't replace the best.
                candidates.clear();
                tree_->points.query(bg::index::nearest(cellPoint, candidateCount) && bg::index::satisfies(counts),
                                    std::back_inserter(candidates));
                const auto far = [&](const Entry& entry) { return bg::distance(cellPoint, entry.first); };
                std::ranges::sort(candidates, {}, far);
                for (const Entry& entry : candidates) {
                    // Candidates come by growing chord, so once the bound exceeds the best length,
                    // no later one can win. An equal bound goes on, since a tie may still be
                    // decided by value.
                    if (leastGeodesicLength(far(entry), ellipsoid) > std::get<0>(bestRank)) return;
                    const Source& source = sources_[entry.second];
                    const bool isSameCell = source.column == cells[i].column && source.row == row;
                    const GeodesicLine line =
                        isSameCell ? GeodesicLine{} : geodesicBetween(places[i], places_[entry.second], ellipsoid);
                    const std::tuple rank(line.distance, source.value, source.row, source.column);
                    if (!(rank < bestRank)) continue;
                    bestRank = rank;
                    azimuth = line.azimuth;
                    results[i].source = source;
                    if (isSameCell) return;
                }
                // Fewer than requested means that no further source passes the filter.
                if (candidates.size() < candidateCount) return;
            }
        };
        search(widest_);
        // Still infinite: no source was found within the column limit, so search again without it.
        if (std::isinf(std::get<0>(bestRank))) search(std::numeric_limits<double>::infinity());
        results[i].distance = std::get<0>(bestRank) * unitsPerMetre;
        if (withDirections && results[i].distance > 0) results[i].direction = directionOf(places[i], azimuth);
    }
}

}  // namespace vexa
