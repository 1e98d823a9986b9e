#include "registration/pairs/film_marks.h"

#include "matching/least_squares_match.h"
#include "matching/robust_fit.h"

namespace vexa {
namespace {

constexpr double reach = 0.06;          // as a share of the film: how far marks may lie from their expected places
constexpr double minCorrelation = 0.7;  // the least correlation
constexpr double tolerance = 2;         // pixels
constexpr double mostSkew = 0.05;       // how far scans may be askew, and films stretched

// An affine transformation from the expected places of marks to the real ones. It must be little more than a shift.
struct ScanModel {
    using Observation = PlacePair;
    static constexpr size_t needed = 3;

    Affine transform;
    double distance(const PlacePair& pair) const {
        const Coord at = transform(pair.from);
        return std::hypot(at.x - pair.to.x, at.y - pair.to.y);
    }
    static std::optional<ScanModel> fitted(std::span<const PlacePair> pairs) {
        const auto transform = transformBy<fitAffine>(pairs);
        if (!transform) return std::nullopt;
        for (const double skew : {transform->a - 1, transform->b, transform->d, transform->e - 1})
            if (!(std::fabs(skew) < mostSkew)) return std::nullopt;
        return ScanModel{*transform};
    }
};

// A mark as the scan should show it.
struct ExpectedMark {
    GrayImage picture;
    Coord middle, place;  // of the mark in its picture; its expected place in the scan, relative to the scan's middle

    // Rotates the mark by a quarter turn, counterclockwise: what was on the right is above afterwards.
    void turn() {
        GrayImage after(picture.rows, picture.columns);
        for (int32_t y = 0; y < after.rows; ++y)
            for (int32_t x = 0; x < after.columns; ++x) after.row(y)[x] = picture.row(x)[picture.columns - 1 - y];
        middle = {middle.y, picture.columns - 1 - middle.x};
        place = {place.y, -place.x};
        picture = std::move(after);
    }
};

// The spots around a place that look like the mark, to a fraction of a pixel.
std::vector<Spot> spotsOf(const ExpectedMark& mark, const PixelSource& scan, Coord place, int32_t radius) {
    const GrayImage& picture = mark.picture;
    const CellWindow window{static_cast<int64_t>(place.x) - radius - picture.columns / 2,
                            static_cast<int64_t>(place.y) - radius - picture.rows / 2,
                            2 * int64_t{radius} + picture.columns, 2 * int64_t{radius} + picture.rows};
    const GrayImage part = readGray(scan, 1, window);
    const double edge =
        std::min({mark.middle.x, mark.middle.y, picture.columns - 1 - mark.middle.x, picture.rows - 1 - mark.middle.y});
    std::vector<Spot> exactSpots;
    for (const Spot& rough : SearchChipGlobal(picture, part)) {
        const Coord estimate{rough.column + mark.middle.x - picture.columns / 2,
                             rough.row + mark.middle.y - picture.rows / 2};
        // Leaves out the rim of the mark's picture, as it shows what lay beside the mark in another scan.
        const auto spot = LeastSquaresMatch(picture, mark.middle, part, estimate,
                                            {.half = std::clamp(static_cast<int32_t>(0.75 * edge), 5, 40)});
        if (spot && spot->correlation >= minCorrelation)
            exactSpots.push_back({spot->column + static_cast<double>(window.column),
                                  spot->row + static_cast<double>(window.row), spot->correlation});
    }
    return exactSpots;
}

LocatedMarks locate(std::span<const ExpectedMark> marks, const PixelSource& scan, int32_t radius) {
    const GridGeometry grid = scan.shape()->grid;
    std::vector<PlacePair> pairs;
    std::vector<std::pair<size_t, double>> origins;  // for each pair, the mark and its score
    std::vector<Coord> expectedPlaces;
    for (const ExpectedMark& mark : marks) {
        const Coord place{(grid.columns - 1) / 2.0 + mark.place.x, (grid.rows - 1) / 2.0 + mark.place.y};
        for (const Spot& spot : spotsOf(mark, scan, place, radius)) {
            pairs.push_back({place, {spot.column, spot.row}});
            origins.emplace_back(expectedPlaces.size(), spot.correlation);
        }
        expectedPlaces.push_back(place);
    }
    LocatedMarks located;
    const auto fit = robustFit<ScanModel>(pairs, tolerance);
    if (!fit) {  // any two spots fit two marks
        for (size_t i = 0; i < origins.size(); ++i)
            located.visibleCount += i == 0 || origins[i].first != origins[i - 1].first;
        located.visibleCount = std::min(located.visibleCount, ScanModel::needed - 1);
        return located;
    }
    for (const Coord& place : expectedPlaces) located.places.push_back({fit->model.transform(place)});
    for (size_t i = 0; i < pairs.size(); ++i)
        if (auto& place = located.places[origins[i].first]; fit->fits[i] && origins[i].second > place.score)
            place = {pairs[i].to, origins[i].second, true};
    double squares = 0;
    for (size_t i = 0; i < expectedPlaces.size(); ++i)
        if (const auto& place = located.places[i]; place.isSeen) {
            ++located.visibleCount;
            squares += std::pow(fit->model.distance({expectedPlaces[i], place.pixel}), 2);
        }
    located.error = std::sqrt(squares / static_cast<double>(located.visibleCount));
    return located;
}

}  // namespace

LocatedMarks locateMarks(const PixelSource& scan, std::span<const FilmMark> marks, double pixel,
                         std::optional<int> turns) {
    Box2 film;
    for (const FilmMark& mark : marks) film.add(mark.film);
    const auto radius = static_cast<int32_t>(reach * std::max(film.width(), film.height()) / pixel);
    const Coord middle = film.centre();
    std::vector<ExpectedMark> expectedMarks;
    for (const FilmMark& mark : marks)
        expectedMarks.push_back(
            {mark.picture, mark.middle, {(mark.film.x - middle.x) / pixel, (middle.y - mark.film.y) / pixel}});

    LocatedMarks bestMarks;
    double bestScore = 0;
    for (int turn = 0; turn < 4; ++turn) {
        if (!turns || *turns == turn) {
            LocatedMarks located = locate(expectedMarks, scan, radius);
            double score = 0;
            for (const auto& place : located.places) score += place.score;
            // A further rotation must score clearly better than the best so far: marks that look the same after a
            // quarter turn fit both.
            if (score > 1.02 * bestScore || (bestScore == 0 && located.visibleCount > bestMarks.visibleCount)) {
                bestScore = score;
                bestMarks = std::move(located);
            }
        }
        for (ExpectedMark& mark : expectedMarks) mark.turn();
    }
    return bestMarks;
}

}  // namespace vexa
