/*
 * Finds pairs of map places where two rasters show the same thing. Both are read as grey bands on
 * one map, and features of the reduced images give a perspective that tells where to search for
 * each piece of the first image in the second. Corners of the pieces are then located by
 * correlation and refined by least squares. Without a perspective, the places on the map are taken
 * as they stand, and the links must agree with each other instead. Places of the second image stay
 * in its own turn of the earth until the links are complete.
 */
#include "registration/pairs/register_pair.h"

#include <vexa/raster.h>

#include "matching/corners.h"
#include "matching/least_squares_match.h"
#include "matching/match_features.h"
#include "matching/robust_fit.h"
#include "matching/sift.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/core/progress.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "registration/base/ground_units.h"

namespace vexa {
namespace {

using Source = std::shared_ptr<const PixelSource>;
constexpr size_t minMatches = 10;  // features that must agree on the place of the first image
constexpr size_t minLinks = 8;     // fewer don't tell its place
constexpr int32_t chipHalf = 20;
// Links from pieces must reach this. Links from features have no correlation of their own and are
// given this value.
constexpr double minCorrelation = 0.7;
constexpr double minFactor = 1.1;

Coord cellOf(const PixelSource& source) { return {source.shape()->grid.cellWidth, source.shape()->grid.cellHeight}; }

Box2 movedEast(Box2 box, double by) { return box.xMin += by, box.xMax += by, box; }

// Leads from where the first image puts a place on the map to where the second image puts it.
struct MapTransform {
    // `toCells` belongs to the first image and `toMap` to the second, each made from the grid in
    // which the perspective was fitted. As the way begins and ends on the map, it stays valid when
    // an image is resampled later.
    Affine toCells, toMap;  // the perspective leads between pixels, whose numbers have a similar size in both images
    Projective cellsToCells;
    Coord operator()(Coord place) const { return toMap(cellsToCells(toCells(place))); }
};

// Whole numbers are the middles of cells, hence the half. With left = 100 and cells of 2, x = 101
// gives 50.5 - 50 - 0.5 = 0, the first column. Rows count downwards, so their factor is negative.
Affine mapToCells(const GridGeometry& grid) {
    return {1 / grid.cellWidth,
            0,
            -grid.left / grid.cellWidth - 0.5,
            0,
            -1 / grid.cellHeight,
            grid.top / grid.cellHeight - 0.5};
}

// The places of the features count from the upper left corner of `part`, so a caller whose part
// begins elsewhere than at 0, 0 has to add its origin.
FeatureSet featuresOf(const PixelSource& source, const CellWindow& part) {
    SiftOptions options{
        .skipLevels = 2, .peakThreshold = 1e-5, .reduction = SiftOptions::Reduction::peak, .limit = 8000};
    return extractSift(
        static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows),
        [&](const CellWindow& window) {
            return readGray(source, 1,
                            {part.column + window.column, part.row + window.row, window.columns, window.rows});
        },
        options);
}

struct Coarse {
    // Where the features were really found, not where `transform` puts them.
    std::vector<MapLink> links;
    MapTransform transform;
};
// Fits a perspective to features that match in both directions. None when the second image doesn't
// reach the surroundings of the first, or when fewer than minMatches features agree.
std::optional<Coarse> matchCoarsely(const PixelSource& firstSource, const PixelSource& secondSource, double turn) {
    const GridGeometry &firstGrid = firstSource.shape()->grid, &secondGrid = secondSource.shape()->grid;
    const CellWindow fullWindow{0, 0, firstGrid.columns, firstGrid.rows};
    // The second grid knows only its own turn, so the extent is moved there. It is then grown by
    // half its size on each side: 0 to 1000 is searched from -500 to 1500.
    const Box2 extent = movedEast(firstGrid.extent(), -turn);
    const CellWindow searchWindow = secondGrid.window(extent.grown(extent.width() / 2, extent.height() / 2))
                                        .intersection({0, 0, secondGrid.columns, secondGrid.rows});
    if (searchWindow.isEmpty()) return std::nullopt;
    std::vector<PlacePair> pairs;
    // `toMap` is made from the whole second grid, so the origin of the search window is added to
    // its features. The first window begins at 0, 0 and needs nothing.
    for (const FeatureMatch& match :
         matchFeatures(featuresOf(firstSource, fullWindow), featuresOf(secondSource, searchWindow),
                       {.distanceRatio = 0.6, .bothWays = true}))
        pairs.push_back({{match.from.column, match.from.row},
                         {match.to.column + double(searchWindow.column), match.to.row + double(searchWindow.row)}});
    const auto fit = robustFit<PerspectiveModel>(pairs, 3);
    if (!fit || fit->count < minMatches) return std::nullopt;
    Coarse found{{}, {mapToCells(firstGrid), mapToCells(secondGrid).inverse(), fit->model.transform}};
    const Affine back = found.transform.toCells.inverse();
    for (size_t i = 0; i < pairs.size(); ++i)
        if (fit->fits[i])
            found.links.push_back({back(pairs[i].from), found.transform.toMap(pairs[i].to), minCorrelation});
    return found;
}

// The place of a pixel's middle. With left = 100, cells of 2 and a window from column 10, pixel 3
// lies at 100 + 13.5 * 2 = 127.
Coord placeOf(const GridGeometry& grid, const CellWindow& window, Coord pixel) {
    return {grid.left + (static_cast<double>(window.column) + pixel.x + 0.5) * grid.cellWidth,
            grid.top - (static_cast<double>(window.row) + pixel.y + 0.5) * grid.cellHeight};
}

// Matches one piece of the first image: searches for its corners around their expected places. Returns how many it
// searched for.
int32_t matchPiece(const PixelSource& firstSource, const PixelSource& secondSource, const CellWindow& piece,
                   const MapTransform& transform, int32_t radius, int32_t density, std::vector<MapLink>& links) {
    const GridGeometry firstGrid = firstSource.shape()->grid, secondGrid = secondSource.shape()->grid;
    const auto toOther = [&](Coord pixel) {  // from pixels of the piece to those of the other image
        const Coord cells = secondGrid.cellsAt(transform(placeOf(firstGrid, piece, pixel)));
        return Coord{cells.x - 0.5, cells.y - 0.5};
    };
    // The corners of the piece, widened by the reach of search and chip, tell which part of the
    // second image is needed. A perspective can send them to infinity; such a piece is given up
    // before anything is read, and its 0 keeps it out of the share of corners that were found.
    Box2 shownBox;
    const double width = double(piece.columns), height = double(piece.rows), margin = radius + chipHalf;
    for (const Coord corner : {Coord{-margin, -margin},
                               {width + margin, -margin},
                               {-margin, height + margin},
                               {width + margin, height + margin}}) {
        const Coord at = toOther(corner);
        if (!std::isfinite(at.x + at.y)) return 0;
        shownBox.add(at);
    }
    // Limits what is read when the perspective stretches strongly. A piece of 512 pixels with
    // radius 32 has a margin of 52, so the box may be 4 * 616 = 2464 pixels long.
    if (shownBox.width() > 4 * (width + 2 * margin) || shownBox.height() > 4 * (height + 2 * margin)) return 0;
    // Leaves at least two pixels to spare around the box. From 10.7 to 60.7, it reads 56 columns
    // from column 8, up to column 63.
    const CellWindow part{static_cast<int64_t>(std::floor(shownBox.xMin)) - 2,
                          static_cast<int64_t>(std::floor(shownBox.yMin)) - 2,
                          static_cast<int64_t>(shownBox.width()) + 6, static_cast<int64_t>(shownBox.height()) + 6};
    if (part.intersection({0, 0, secondGrid.columns, secondGrid.rows}).isEmpty()) return 0;
    const GrayImage image = readGray(firstSource, 1, piece), target = readGray(secondSource, 1, part);

    constexpr int32_t cells = 3;  // a side
    std::array<int32_t, cells * cells> triedCorners{};
    int32_t result = 0;
    for (const Corner& corner : findCorners(cornerResponse(image, {.sigma = 2}), 1e-18)) {  // the strongest first
        if (std::min({corner.column, corner.row, image.columns - 1 - corner.column, image.rows - 1 - corner.row}) < 5)
            continue;
        // Integer division picks the ninth. In a piece of 512 by 512, row 400 and column 100 give
        // 1200 / 512 * 3 + 300 / 512 = 2 * 3 + 0 = 6.
        const auto cell =
            static_cast<size_t>(corner.row * cells / image.rows * cells + corner.column * cells / image.columns);
        // Counted before matching, so a corner that isn't found still uses up a place in its ninth
        // and counts as tried.
        if (triedCorners[cell]++ >= density) continue;
        ++result;
        const Coord corner2D{double(corner.column), double(corner.row)};
        const auto local = [&](Coord pixel) {
            const Coord at = toOther(pixel);
            return Coord{at.x - double(part.column), at.y - double(part.row)};
        };
        // Resamples the other image around the place to the geometry of the first.
        const Coord middle = local(corner2D), right = local({corner2D.x + 1, corner2D.y}),
                    down = local({corner2D.x, corner2D.y + 1});
        // Steps of one pixel to the right and down give the linear part, which stands in for the
        // perspective around this corner. Offset 0, 0 leads to `middle`.
        const Affine shape{right.x - middle.x, down.x - middle.x, middle.x,
                           right.y - middle.y, down.y - middle.y, middle.y};
        // Lets the chip move by `radius` each way. With radius 32 the side is 105, which leaves a
        // chip of 41 pixels 65 = 2 * 32 + 1 positions.
        const int32_t side = 2 * (chipHalf + radius) + 1;
        GrayImage searchImage(side, side);
        for (int32_t y = 0; y < side; ++y)
            for (int32_t x = 0; x < side; ++x) {
                const Coord at = shape({double(x - side / 2), double(y - side / 2)});
                // The nearest pixel is enough, as this image only yields a start for least
                // squares, which reads `target` itself.
                searchImage.row(y)[x] = target.valueAt(std::llround(at.x), std::llround(at.y));
            }
        const GrayImage chip =
            image.part({corner.column - chipHalf, corner.row - chipHalf, 2 * chipHalf + 1, 2 * chipHalf + 1});
        const Spot spot = findPattern(chip, searchImage);
        // Written this way, the test drops NaN too. It asks for less than minCorrelation, which
        // only the refined match has to reach.
        if (!(spot.correlation > 0.5)) continue;
        // The spot is the upper left corner of the chip, so `radius` stands for no shift. With
        // radius 32, column 35 means three pixels to the right of the expected place.
        const Coord start = shape({spot.column - radius, spot.row - radius});
        const auto exact = LeastSquaresMatch(image, corner2D, target, start, {.half = 12, .shape = shape});
        if (!exact || exact->correlation < minCorrelation) continue;
        links.push_back({placeOf(firstGrid, piece, corner2D), placeOf(secondGrid, part, {exact->column, exact->row}),
                         exact->correlation});
    }
    return result;
}

// Small pieces seem to match somewhere in any image. So links are only accepted when most of them agree on one
// perspective; the others are dropped.
void keepConsistentLinks(std::vector<MapLink>& links, const GridGeometry& grid) {
    std::vector<PlacePair> pairs;
    for (const MapLink& link : links) pairs.push_back({grid.cellsAt(link.from), grid.cellsAt(link.to)});
    // At least half of the links must agree, and never fewer than minLinks: 11 of 21, but 8 of 10.
    // Fewer than 8 links are therefore always cleared.
    if (!keepObeying<PerspectiveModel>(links, pairs, 5, std::max(minLinks, (links.size() + 1) / 2))) links.clear();
}

}  // namespace

Ref<ISpatialReference> referenceShown(IRaster* raster) {
    Ref<ISpatialReference> reference;
    const auto props = queryAs<IRasterProps>(raster);
    if (!props) fail(E_INVALIDARG, "There is no raster.");
    check(props->get_SpatialReference(reference.out()));
    return reference;
}

Source shownIn(IRaster* raster, const SpatialReference& map, const GrayOptions& options, Coord cell) {
    if (!raster) fail(E_INVALIDARG, "There is no raster.");
    const auto shownRaster = copyOf(Ref(raster));
    const auto props = shownRaster.query<IRasterProps>();
    // The settings below would change the caller's own raster if the copy were the same object.
    if (shownRaster.get() == raster || !props) fail(E_INVALIDARG, "The raster can't be shown in another way.");
    Ref<IEnvelope> extent;
    const SpatialReference now = systemOf(referenceShown(raster).get());
    // Without a known reference on either side, the coordinates are taken as they stand.
    if (map.isKnown() && now.isKnown() && !(now == map)) check(props->put_SpatialReference(newReference(map).get()));
    check(shownRaster->put_ResampleMethod(ResampleBilinear));
    if (cell.x > 0 && cell.y > 0) {
        // Read after the new reference is set. Columns, rows and extent then all come from one
        // fitted grid, so that they agree on the cell size.
        check(props->get_Extent(extent.out()));
        const GridGeometry grid = GridGeometry::fitted(boxOf(extent.get()), cell.x, cell.y);
        check(props->put_Width(grid.columns));
        check(props->put_Height(grid.rows));
        check(props->put_Extent(newEnvelope(grid.extent(), map.isKnown() ? newReference(map).get() : nullptr).get()));
    }
    return grayBand(Variant(shownRaster), options);
}

ImageLinks matchImages(IRaster* first, IRaster* second, const SpatialReference& map, const PairOptions& options) {
    const GrayOptions gray{.extractBand = options.extractBand};
    Source firstSource = shownIn(first, map, gray), secondSource = shownIn(second, map, gray);
    const Box2 a = firstSource->shape()->grid.extent(), b = secondSource->shape()->grid.extent();
    // Sizes before any resampling; the factors further down are relative to them.
    Coord cell = cellOf(*firstSource), cellThere = cellOf(*secondSource);
    // Near the 180th meridian, the second image may show the same ground a full turn of the earth away.
    const double turn = turnsTo(a.centre().x, b.centre().x, map);
    // Brings the second places next to the first ones. It must be applied just once to the links
    // that are returned.
    const auto inOneTurn = [&](std::vector<MapLink> links) {
        for (MapLink& link : links) link.to.x += turn;
        return links;
    };

    std::optional<Coarse> coarse;
    double coarser = 1;
    if (options.looksCoarse) {
        // Each image has cells of its own size, as the size of the first one's cells is as uncertain as its place.
        const auto cellFor = [&](const Box2& area, Coord own, int32_t most) {
            // An image 10000 cells wide that may take 1024 gets cells 9.8 times as large; a small
            // one keeps its own. `coarser` keeps the larger factor of both images for the search
            // radius.
            const double factor = std::max({area.width() / own.x / most, area.height() / own.y / most, 1.0});
            coarser = std::max(coarser, factor);
            return options.coarseCell.x > 0 ? options.coarseCell : Coord{own.x * factor, own.y * factor};
        };
        // This can be twice as long as the first image, so it is allowed twice as many pixels
        // below.
        const Box2 near = a.grown(a.width() / 2, a.height() / 2).intersection(movedEast(b, turn));
        if (!near.isEmpty())
            coarse = matchCoarsely(*shownIn(first, map, gray, cellFor(a, cell, 2 * options.blockSize)),
                                   *shownIn(second, map, gray, cellFor(near, cellThere, 4 * options.blockSize)), turn);
        if (coarse && options.coarseIsEnough) return {inOneTurn(std::move(coarse->links))};
    }
    // Without a coarse result, a place is only moved into the turn of the second image.
    const MapTransform transform = coarse ? coarse->transform : MapTransform{.toMap = {.c = -turn}};
    // A coarse result is trusted to three of its cells: with `coarser` = 9.8, the radius is 29 + 3
    // = 32 pixels.
    const int32_t radius = coarse                ? static_cast<int32_t>(3 * coarser) + 3
                           : options.expand >= 0 ? options.expand
                                                 : options.blockSize / 4;

    // Only ground that both images show is compared, in cells that are equally large on the ground: finer ones in one
    // of them would gain nothing.
    Box2 commonArea;
    // Tries 33 by 33 places of the first image and keeps the box around those that land in the
    // second.
    for (int32_t y = 0; y <= 32; ++y)
        for (int32_t x = 0; x <= 32; ++x)
            if (const Coord place{a.xMin + a.width() * x / 32, a.yMin + a.height() * y / 32};
                b.contains(transform(place)))
                commonArea.add(place);
    if (commonArea.isEmpty()) fail(E_FAIL, "The images show no ground in common.");
    const Coord middle = commonArea.centre(), at = transform(middle), right = transform({middle.x + cell.x, middle.y}),
                up = transform({middle.x, middle.y + cell.y});
    // `size` is the side of the ground that one cell of the first image covers in the second.
    // Cells of 1 against 4 give factor 4, so the first is resampled; 4 against 1 give factor 1,
    // and `there` = 4 resamples the second.
    const double size = std::sqrt(std::fabs((right.x - at.x) * (up.y - at.y) - (right.y - at.y) * (up.x - at.x))),
                 factor = std::max(std::sqrt(cellThere.x * cellThere.y) / size, 1.0);
    // A size of 0 gives infinity, and NaN passes through std::max because it is the first
    // argument, so both end here.
    if (!std::isfinite(factor)) fail(E_FAIL, "The images show no ground in common.");
    // Matching tolerates slightly different cells, whereas resampling would move what they show.
    if (factor > minFactor) firstSource = shownIn(first, map, gray, {cell.x * factor, cell.y * factor});
    if (const double there = size * factor / std::sqrt(cellThere.x * cellThere.y); there > minFactor)
        secondSource = shownIn(second, map, gray, {cellThere.x * there, cellThere.y * there});

    const GridGeometry grid = firstSource->shape()->grid;
    const CellWindow area = grid.window(commonArea).intersection({0, 0, grid.columns, grid.rows});
    // Rounded down to a full square: 9 to 15 blocks give 3 by 3 pieces.
    const auto side = static_cast<int32_t>(std::max(std::sqrt(double(options.blockCount)), 1.0));
    const int64_t width = std::min<int64_t>(area.columns / side, options.blockSize),
                  height = std::min<int64_t>(area.rows / side, options.blockSize);
    // Rounds to whole corners; anything below 0.5 means practically no limit.
    const auto density = static_cast<int32_t>(options.density >= 0.5 ? std::min(options.density + 0.5, 1e6) : 1e6);
    RasterStatusHelper status;
    status.FireStart(side * side);
    std::vector<MapLink> links;
    int64_t triedCount = 0;
    // Pieces of 16 pixels or less aren't compared, which leaves only the coarse links, if there
    // are any.
    for (int32_t row = 0; row < side && width > 16 && height > 16; ++row)
        for (int32_t column = 0; column < side; ++column) {
            // Centres each piece in its share of the area. With 3000 columns, 3 pieces a side and
            // a width of 512, they begin at 244, 1244 and 2244.
            triedCount += matchPiece(*firstSource, *secondSource,
                                     {area.column + area.columns * (2 * column + 1) / (2 * side) - width / 2,
                                      area.row + area.rows * (2 * row + 1) / (2 * side) - height / 2, width, height},
                                     transform, radius, density, links);
            status.FireSteps();
        }
    // Old prints may show the ground too differently in detail. Then the whole image still tells its place.
    // The frame that all sheets of a map series share is in up to two fifths of the places that are searched.
    const bool hasFewDetails = coarse && (links.size() < minLinks || 5 * std::ssize(links) < 2 * triedCount);
    // `hasFewDetails` has to be settled before this, as it judges the links of the pieces. With
    // 100 corners tried, 39 links are few and 40 are not.
    if (coarse && links.size() < minLinks) links = std::move(coarse->links);
    links = inOneTurn(std::move(links));
    // With a coarse result, the pieces were searched only near its perspective, so this test is
    // left to the other case.
    if (!coarse) keepConsistentLinks(links, grid);
    if (links.empty()) fail(E_FAIL, "Nothing that one image shows was found in the other.");
    return {std::move(links), hasFewDetails};
}

}  // namespace vexa
