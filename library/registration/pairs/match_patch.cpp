// Refines matches that are known to a few pixels.
#include "matching/least_squares_match.h"
#include "platform/geometry/objects.h"
#include "registration/pairs/operations.h"
#include "registration/pairs/register_pair.h"

namespace vexa {
namespace {

// Decides whether a match is good enough. The first links of a raster need a higher correlation, as all others depend
// on them. Later ones with a lower correlation mustn't deviate much more than the first ones do.
class Trust {
public:
    explicit Trust(const Args& args)
        : links_(args.number("NumberOfControlPoints", -1)),
          usual_(args.number("CurrentForwardRMS", -1.0)),
          isEasy_(args.flag("SimpleLSQMatching")) {}
    bool holds(double correlation, double moved) const {
        if (!(correlation >= 0.6125)) return false;
        if (isEasy_) return true;
        if (links_ < 3) return correlation >= 0.8 + (3 - links_) * 0.1 / 3;
        if (links_ == 3 || !(usual_ > 0) || correlation >= 0.85) return true;
        return (moved + links_ * usual_) / (links_ + 1) <= std::max(1.2, 2.2 - links_ / 20) * usual_;
    }

private:
    const double links_, usual_;
    const bool isEasy_;
};

// Half the width of a piece, and how far links may be off, in pixels.
constexpr int32_t half = 16, radius = 12;

// Finds the place with the highest correlation, to a pixel. Least-squares matching then only has to refine it.
Coord nearestLike(const GrayImage& piece, Coord from, const GrayImage& image, Coord start) {
    const auto around = [](Coord place, int32_t side) {
        return CellWindow{std::llround(place.x) - side, std::llround(place.y) - side, 2 * side + 1, 2 * side + 1};
    };
    const CellWindow here = around(from, half), there = around(start, half + radius);
    const Spot spot = findPattern(piece.part(here), image.part(there));
    if (!(spot.correlation > 0)) return start;
    return {from.x - double(here.column) + double(there.column) + spot.column,
            from.y - double(here.row) + double(there.row) + spot.row};
}

}  // namespace

bool matchImagePatch(const Job& job, IRaster* pattern, IRaster* searched, IImageMatchPoints* matches) {
    const Ref<ISpatialReference> reference = referenceShown(searched);
    const SpatialReference map = systemOf(reference.get());
    const Args args = job.args();
    const bool extractBand = args.flag("ExtractBand");
    std::shared_ptr<const PixelSource> one = shownIn(pattern, map, extractBand),
                                       other = shownIn(searched, map, extractBand);
    const auto cellOf = [](const auto& source) {
        return Coord{source->shape()->grid.cellWidth, source->shape()->grid.cellHeight};
    };
    // The finer image is read as coarsely as the other one.
    if (cellOf(one).x < cellOf(other).x) one = shownIn(pattern, map, extractBand, cellOf(other));
    else if (cellOf(other).x < cellOf(one).x) other = shownIn(searched, map, extractBand, cellOf(one));
    const Trust trust(args);
    const bool isPlain = job.matchMethod == 2;
    const int32_t columns = args.number("TemplateCol", 17), rows = args.number("TemplateRow", 17),
                  across = args.number("SearchExt_W", 55), down = args.number("SearchExt_H", 55);
    if (std::min({columns, rows, across, down}) < 1 || std::max({columns, rows, across, down}) > 4096)
        fail(E_INVALIDARG, "The pieces to be compared have no sensible size.");

    int32_t count = 0;
    check(matches->get_Count(&count));
    if (count < 1) fail(E_INVALIDARG, "There is no match to begin with.");
    bool isMatched = false;
    for (int32_t i = 0; i < (isPlain ? 1 : count); ++i) {
        isMatched = false;
        Ref<IImageMatchPoint> match;
        Ref<IImageFeaturePoint> ends[2];
        Coord at[2];
        check(matches->get_Element(i, match.out()));
        check(match->get_From(ends[0].out()));
        check(match->get_To(ends[1].out()));
        for (const size_t end : {0, 1}) {
            Ref<IPoint> place;
            if (ends[end]) check(ends[end]->get_Location(place.out()));
            if (!place) fail(E_INVALIDARG, "A match has no place.");
            const Coord cells =
                (end ? other : one)->shape()->grid.cellsAt(shapeIn(place.query<IGeometry>().get(), map).points.at(0));
            at[end] = {cells.x - 0.5, cells.y - 0.5};
        }
        const GridGeometry& grid = other->shape()->grid;
        if (!CellWindow{0, 0, grid.columns, grid.rows}
                 .common({std::llround(at[1].x), std::llround(at[1].y), 1, 1})
                 .columns) {
            if (isPlain) fail(E_FAIL, "The place lies outside of the raster that is searched.");
            continue;
        }
        const auto pieceAt = [](const auto& source, Coord place, int32_t width, int32_t height) {
            const CellWindow window{std::llround(place.x) - width / 2, std::llround(place.y) - height / 2, width,
                                    height};
            return std::pair(readGray(*source, 1, window), window);
        };
        constexpr int32_t side = 2 * (half + radius) + 21;  // a piece may be turned or stretched there
        const auto [image, there] =
            pieceAt(other, at[1], isPlain ? across + columns : side, isPlain ? down + rows : side);
        const auto [piece, here] = pieceAt(one, at[0], isPlain ? columns : 41, isPlain ? rows : 41);
        const Coord from{at[0].x - double(here.column), at[0].y - double(here.row)},
            start{at[1].x - double(there.column), at[1].y - double(there.row)};
        std::optional<Spot> found;
        if (isPlain) {
            if (const Spot spot = findPattern(piece, image); spot.correlation > 0)
                found = {spot.column + from.x, spot.row + from.y, spot.correlation};
            else fail(E_FAIL, "The place has nothing that could be found again.");
        } else {
            const auto isTrusted = [&] {
                return found && trust.holds(found->correlation, std::hypot((found->column - start.x) * grid.cellWidth,
                                                                           (found->row - start.y) * grid.cellHeight));
            };
            found = LeastSquaresMatch(piece, from, image, nearestLike(piece, from, image, start), {.half = half});
            // Between turned images, the place with the highest correlation may be a wrong one.
            if (!isTrusted()) found = LeastSquaresMatch(piece, from, image, start, {.half = half, .rings = 1});
            if (!isTrusted()) continue;
        }
        const Coord place{grid.left + (double(there.column) + found->column + 0.5) * grid.cellWidth,
                          grid.top - (double(there.row) + found->row + 0.5) * grid.cellHeight};
        check(ends[1]->putref_Location(newPoint(place, reference.get()).get()));
        check(match->put_Score(found->correlation));
        isMatched = true;
    }
    return isMatched;
}

}  // namespace vexa
