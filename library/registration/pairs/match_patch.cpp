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
          usualCorrelation_(args.number("CurrentForwardRMS", -1.0)),
          isEasy_(args.flag("SimpleLSQMatching")) {}
    bool holds(double correlation, double moved) const {
        if (!(correlation >= 0.6125)) return false;
        if (isEasy_) return true;
        if (links_ < 3) return correlation >= 0.8 + (3 - links_) * 0.1 / 3;
        if (links_ == 3 || !(usualCorrelation_ > 0) || correlation >= 0.85) return true;
        return (moved + links_ * usualCorrelation_) / (links_ + 1) <=
               std::max(1.2, 2.2 - links_ / 20) * usualCorrelation_;
    }

private:
    const double links_, usualCorrelation_;
    const bool isEasy_;
};

// The two rasters on one map, as they are compared.
struct Views {
    std::shared_ptr<const PixelSource> patternView, searchedView;

    // The finer image is read as coarsely as the other one.
    Views(IRaster* pattern, IRaster* searchedRaster, const SpatialReference& map, const GrayOptions& options)
        : patternView(shownIn(pattern, map, options)), searchedView(shownIn(searchedRaster, map, options)) {
        const auto cellOf = [](const auto& source) {
            return Coord{source->shape()->grid.cellWidth, source->shape()->grid.cellHeight};
        };
        if (cellOf(patternView).x < cellOf(searchedView).x)
            patternView = shownIn(pattern, map, options, cellOf(searchedView));
        else if (cellOf(searchedView).x < cellOf(patternView).x)
            searchedView = shownIn(searchedRaster, map, options, cellOf(patternView));
    }
};

// A match that is known to a few pixels.
struct RoughMatch {
    Ref<IImageMatchPoint> match;
    Ref<IImageFeaturePoint> from, to;
    Coord fromCell, toCell;  // the places in the two views

    RoughMatch(IImageMatchPoints* matches, int32_t index, const Views& views, const SpatialReference& map) {
        check(matches->get_Element(index, match.out()));
        check(match->get_From(from.out()));
        check(match->get_To(to.out()));
        const auto cellOf = [&](const Ref<IImageFeaturePoint>& end, const PixelSource& source) {
            Ref<IPoint> place;
            if (end) check(end->get_Location(place.out()));
            if (!place) fail(E_INVALIDARG, "A match has no place.");
            const Coord cells = source.shape()->grid.cellsAt(shapeIn(place.query<IGeometry>().get(), map).points.at(0));
            return Coord{cells.x - 0.5, cells.y - 0.5};
        };
        fromCell = cellOf(from, *views.patternView);
        toCell = cellOf(to, *views.searchedView);
    }

    bool isWithin(const GridGeometry& searched) const {
        return CellWindow{0, 0, searched.columns, searched.rows}
            .intersection({std::llround(toCell.x), std::llround(toCell.y), 1, 1})
            .columns;
    }

    void moveTo(const Spot& found, const GridGeometry& searched, ISpatialReference* reference) const {
        const Coord place{searched.left + (found.column + 0.5) * searched.cellWidth,
                          searched.top - (found.row + 0.5) * searched.cellHeight};
        check(to->putref_Location(newPoint(place, reference).get()));
        check(match->put_Score(found.correlation));
    }
};

// The pixels around a place.
struct Piece {
    CellWindow window;
    GrayImage image;
    Coord place;  // in `image`

    Piece(const PixelSource& source, Coord cell, int32_t width, int32_t height)
        : window{std::llround(cell.x) - width / 2, std::llround(cell.y) - height / 2, width, height},
          image(readGray(source, 1, window)),
          place{cell.x - double(window.column), cell.y - double(window.row)} {}

    Spot inSource(const Spot& spot) const {
        return {double(window.column) + spot.column, double(window.row) + spot.row, spot.correlation};
    }
};

// Finds the place where a piece of the size that the caller wants looks most alike.
class TemplateSearch {
public:
    explicit TemplateSearch(const Args& args)
        : columns_(args.number("TemplateCol", 17)),
          rows_(args.number("TemplateRow", 17)),
          extraColumns_(args.number("SearchExt_W", 55)),
          extraRows_(args.number("SearchExt_H", 55)) {
        if (std::min({columns_, rows_, extraColumns_, extraRows_}) < 1 ||
            std::max({columns_, rows_, extraColumns_, extraRows_}) > 4096)
            fail(E_INVALIDARG, "The pieces to be compared have no sensible size.");
    }
    Spot find(const RoughMatch& match, const Views& views) const {
        const Piece there(*views.searchedView, match.toCell, extraColumns_ + columns_, extraRows_ + rows_);
        const Piece here(*views.patternView, match.fromCell, columns_, rows_);
        const Spot spot = findPattern(here.image, there.image);
        if (!(spot.correlation > 0)) fail(E_FAIL, "The place has nothing that could be found again.");
        return there.inSource({spot.column + here.place.x, spot.row + here.place.y, spot.correlation});
    }

private:
    const int32_t columns_, rows_, extraColumns_, extraRows_;
};

// Half the width of a piece, and how far links may be off, in pixels.
constexpr int32_t half = 16, radius = 12;

// Finds the place with the highest correlation, to a pixel. Least-squares matching then only has to refine it.
Coord nearestLike(const Piece& patternPiece, const Piece& searchedPiece) {
    const auto around = [](Coord place, int32_t side) {
        return CellWindow{std::llround(place.x) - side, std::llround(place.y) - side, 2 * side + 1, 2 * side + 1};
    };
    const CellWindow pattern = around(patternPiece.place, half), searched = around(searchedPiece.place, half + radius);
    const Spot spot = findPattern(patternPiece.image.part(pattern), searchedPiece.image.part(searched));
    if (!(spot.correlation > 0)) return searchedPiece.place;
    return {patternPiece.place.x - double(pattern.column) + double(searched.column) + spot.column,
            patternPiece.place.y - double(pattern.row) + double(searched.row) + spot.row};
}

// Finds the place to a part of a pixel, by least squares; none if the match can't be trusted.
std::optional<Spot> refinedSpot(const RoughMatch& match, const Views& views, const Trust& trust) {
    constexpr int32_t side = 2 * (half + radius) + 21;  // a piece may be turned or stretched there
    const Piece searchedPiece(*views.searchedView, match.toCell, side, side),
        patternPiece(*views.patternView, match.fromCell, 41, 41);
    const GridGeometry& grid = views.searchedView->shape()->grid;
    std::optional<Spot> spot;
    const auto isTrusted = [&] {
        return spot &&
               trust.holds(spot->correlation, std::hypot((spot->column - searchedPiece.place.x) * grid.cellWidth,
                                                         (spot->row - searchedPiece.place.y) * grid.cellHeight));
    };
    spot = LeastSquaresMatch(patternPiece.image, patternPiece.place, searchedPiece.image,
                             nearestLike(patternPiece, searchedPiece), {.half = half});
    // Between turned images, the place with the highest correlation may be a wrong one.
    if (!isTrusted())
        spot = LeastSquaresMatch(patternPiece.image, patternPiece.place, searchedPiece.image, searchedPiece.place,
                                 {.half = half, .rings = 1});
    if (!isTrusted()) return std::nullopt;
    return searchedPiece.inSource(*spot);
}

}  // namespace

bool matchImagePatch(const Job& job, IRaster* pattern, IRaster* searchedRaster, IImageMatchPoints* matches) {
    const Ref<ISpatialReference> reference = referenceShown(searchedRaster);
    const SpatialReference map = systemOf(reference.get());
    const Args args = job.args();
    const Views views(pattern, searchedRaster, map, {.extractBand = args.flag("ExtractBand"), .keepsValues = true});
    const GridGeometry& grid = views.searchedView->shape()->grid;
    const Trust trust(args);
    const TemplateSearch search(args);
    int32_t count = 0;
    check(matches->get_Count(&count));
    if (count < 1) fail(E_INVALIDARG, "There is no match to begin with.");

    if (job.matchMethod == 2) {
        const RoughMatch match(matches, 0, views, map);
        if (!match.isWithin(grid)) fail(E_FAIL, "The place lies outside of the raster that is searched.");
        match.moveTo(search.find(match, views), grid, reference.get());
        return true;
    }
    bool isMatched = false;
    for (int32_t i = 0; i < count; ++i) {
        const RoughMatch match(matches, i, views, map);
        const std::optional<Spot> found = match.isWithin(grid) ? refinedSpot(match, views, trust) : std::nullopt;
        if (found) match.moveTo(*found, grid, reference.get());
        isMatched = found.has_value();
    }
    return isMatched;
}

}  // namespace vexa
