#include "xform/forward_refine.h"

#include "platform/com/error.h"

namespace vexa {
namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// The search for one point: its present place in the map, and two steps that move it by about a pixel each.
struct Search {
    Coord target, place, alongX, alongY;
    double z = 0;
    size_t index = 0;
};

}  // namespace

void refineForward(IGeodataXform& xform, std::span<WKSPointZ> points, const Refinement& refinement) {
    const auto exact = queryAs<IGeodataXform2>(&xform);
    if (!exact) fail(E_POINTER, "The transform knows no heights.");
    const auto sensor = queryAs<ISensorXform2>(&xform);
    const auto ground = [&](Search& s) {
        if (sensor && sensor->GetNearestZ(s.place.x, s.place.y, &s.z) != S_OK) s.place.x = nan;
    };

    std::vector<Coord> guesses;
    for (const WKSPointZ& p : points) guesses.insert(guesses.end(), {{p.x, p.y}, {p.x + 1, p.y}, {p.x, p.y + 1}});
    moveThrough(xform, TransformForward, guesses);
    std::vector<Search> searches;
    for (size_t i = 0; i < points.size(); ++i) {
        const Coord p = guesses[3 * i], x = guesses[3 * i + 1], y = guesses[3 * i + 2];
        searches.push_back({{points[i].x, points[i].y}, p, {x.x - p.x, x.y - p.y}, {y.x - p.x, y.y - p.y}, 0, i});
        ground(searches.back());
    }

    // Newton's method: the reverse transform of the place and of both steps gives the derivatives of the image point.
    std::vector<WKSPointZ> imagePoints;
    for (int round = 0; round < refinement.rounds && !searches.empty(); ++round) {
        imagePoints.clear();
        for (const Search& s : searches)
            for (const Coord step : {Coord(), s.alongX, s.alongY})
                imagePoints.push_back({s.place.x + step.x, s.place.y + step.y, s.z});
        moveThrough(xform, TransformReverse, imagePoints);
        std::vector<Search> openSearches;
        for (size_t i = 0; i < searches.size(); ++i) {
            Search& s = searches[i];
            const WKSPointZ &p = imagePoints[3 * i], &x = imagePoints[3 * i + 1], &y = imagePoints[3 * i + 2];
            const double dx = s.target.x - p.x, dy = s.target.y - p.y, ax = x.x - p.x, ay = x.y - p.y, bx = y.x - p.x,
                         by = y.y - p.y, det = ax * by - bx * ay;
            const double a = (dx * by - bx * dy) / det, b = (ax * dy - dx * ay) / det;
            s.place = {s.place.x + a * s.alongX.x + b * s.alongY.x, s.place.y + a * s.alongX.y + b * s.alongY.y};
            if (std::isfinite(s.place.x + s.place.y)) ground(s);
            const bool lost = !std::isfinite(s.place.x + s.place.y);
            points[s.index] = lost ? WKSPointZ{nan, nan, points[s.index].z}
                                   : WKSPointZ{s.place.x, s.place.y, sensor ? s.z : points[s.index].z};
            // A step leaves much less error than there was before, so a point below the tolerance needs no further
            // test.
            if (!lost && !(std::fabs(dx) + std::fabs(dy) < refinement.tolerance)) openSearches.push_back(s);
        }
        searches = std::move(openSearches);
    }
}

}  // namespace vexa
