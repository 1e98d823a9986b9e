/*
 * Fills the table of stereo pairs of a mosaic dataset and ranks such pairs. `computeStereoPairs`
 * checks the table, then runs `PairFinder` over the catalog, which compares each image with the
 * later ones that overlap it and inserts a row for each pair that passes `pairOf`. Values that
 * belong to one image are kept in a `Seen`, made on first use and dropped after the image's turn,
 * so the images have to be handled in ascending order. Unknown values are NaN throughout, and many
 * tests are worded so that NaN passes or fails on purpose. `StereoPairSort` is independent of the
 * search and works on pairs that have already been read.
 */
#include "registration/surfaces/stereo_pairs.h"

#include <vexa/raster.h>
#include <vexa/satellite.h>

#include "platform/com/text.h"
#include "platform/core/progress.h"
#include "platform/geometry/projection.h"
#include "registration/base/ground_units.h"
#include "registration/base/overlaps.h"
#include "registration/base/registration_tables.h"
#include "registration/base/stereo_angle.h"
#include "registration/surfaces/operations.h"
#include "xform/through.h"

#include <algorithm>
#include <tuple>

namespace vexa {
namespace {

constexpr size_t longestName = 50;

// Takes the id in place of an empty name. Only bytes that start a character are counted, so a name
// of exactly 50 characters stays whole and the start of a 51st ends it, however many bytes come
// before.
std::string shortName(const CatalogImage& image) {
    const std::string name = image.name.empty() ? numberText(image.id) : image.name;
    size_t count = 0;
    for (size_t i = 0; i < name.size(); ++i)
        // Cuts the name between two UTF-8 characters, never within one.
        if ((name[i] & 0xC0) != 0x80 && ++count > longestName) return name.substr(0, i);
    return name;
}

// The values of an image that all of its pairs need.
struct Seen {
    SensorView view;
    std::optional<SensorView::Pose> pose;
    double quality = NAN;
    Coord cell{NAN, NAN};
    bool isThere = false;

    explicit Seen(const CatalogImage& image) {
        const Ref<IRasterDataset> dataset = image.dataset();
        // An image without a dataset keeps `isThere` false and the other members at their
        // defaults. `fits` turns it away before anything reads them.
        if (!dataset) return;
        isThere = true;
        view = image.view();
        pose = view.pose();
        if (const auto properties = dataset.query<IRasterKeyProperties>()) {
            Variant value;  // stays empty without the property
            properties->GetProperty(Bstr("AdjustmentQuality"), value.out());
            if (value.isNumber()) quality = value.as<double>();
        }
        // The cell size is measured on the ground, as pixels of photos have none of their own.
        constexpr double step = 100;
        const double column = view.columns() / 2.0, row = view.rows() / 2.0;
        // The centre of the image and the points 100 pixels to its right and 100 rows below. The
        // distances between them on the map are divided by 100 again, which gives the mean size of
        // a pixel near the centre along each axis.
        std::array<WKSPointZ, 3> places{
            {{column, row, noHeight}, {column + step, row, noHeight}, {column, row + step, noHeight}}};
        view.toMap(places);
        const auto length = [&](const WKSPointZ& to) {
            // Brings the point to the same turn of the map as the centre. Otherwise an image
            // across the edge of a map that wraps around would seem to have huge cells.
            const double x = to.x + turnsTo(places[0].x, to.x, view.map());
            return distanceIn(view.map(), {places[0].x, places[0].y}, {x, to.y}) / step;
        };
        cell = {length(places[1]), length(places[2])};
    }
};

// The larger value over the smaller, so the order of the arguments doesn't matter: 0.8 to 1 gives
// 1.25, as does 1 to 0.8. NaN stays NaN.
double ratio(double a, double b) {
    const double times = std::fabs(a / b);
    return times < 1 ? 1 / times : times;
}

// Whether the images of a pair have to be swapped. The first one is the western image, or the southern one if they lie
// farther apart from north to south.
bool mustSwapImages(const SensorView::Pose& a, const SensorView::Pose& b, const SpatialReference& map) {
    // The units bring both differences to the same measure, as a degree of longitude and one of
    // latitude differ in length. If `a` lies 300 m east and 400 m north of `b`, north to south
    // decides, and the images are swapped because `a` is the northern one.
    const Coord unit = groundUnits(map, {a.centre[0], a.centre[1]});
    const double x = (a.centre[0] - b.centre[0] - turnsTo(a.centre[0], b.centre[0], map)) * unit.x,
                 y = (a.centre[1] - b.centre[1]) * unit.y;
    return std::fabs(x) > std::fabs(y) ? x > 0 : y > 0;
}

std::optional<StereoPair> pairOf(const Seen& a, const Seen& b, const StereoPairOptions& options, const Shape& common) {
    if (a.pose.has_value() != b.pose.has_value()) return std::nullopt;  // one was taken by a camera, the other wasn't
    StereoPair pair;
    // An angle that can't be found becomes -1, which is below any minimum of 0 or more. The
    // negated condition after it also turns away NaN.
    pair.angle = stereoAngle(a.view, b.view, centroidOf(common)).value_or(-1);
    if (!(pair.angle >= options.minimumAngle && pair.angle <= options.maximumAngle)) return std::nullopt;
    pair.diffGSD = std::max(ratio(b.cell.x, a.cell.x), ratio(b.cell.y, a.cell.y));
    // The tiny margin keeps a pair whose ratio exceeds the limit by no more than rounding. A limit
    // of 0 or less is no limit.
    if (options.maximumDiffGSD > 0 && pair.diffGSD > options.maximumDiffGSD * (1 + 1e-9)) return std::nullopt;
    // Without camera poses this stays 0, while `diffOP` stays NaN.
    pair.obliqueness = 0;
    if (a.pose) {
        const OrientationAngles first = a.pose->angles(), second = b.pose->angles();
        pair.diffOP = std::max(std::fabs(first.omega - second.omega), std::fabs(first.phi - second.phi));
        if (options.maximumDiffOP > 0 && pair.diffOP > options.maximumDiffOP) return std::nullopt;
        // The remainder lies between -180 and 180, so directions on both sides of north count as
        // close: 359 and 2 degrees differ by 357, which becomes -3 and passes.
        if (options.sameDirection && std::fabs(std::remainder(first.kappa - second.kappa, 360)) > 15)
            return std::nullopt;
        pair.obliqueness = (a.pose->tilt() + b.pose->tilt()) / 2;
    }
    const auto first = a.view.model().query<IADSXform>(), second = b.view.model().query<IADSXform>();
    // Applies only if both models are of line scanners. A pair with one such model or none goes on
    // unchecked.
    if (first && second && !areOfOneFlight(*first, a.view.rows(), *second, b.view.rows())) return std::nullopt;
    pair.quality = std::fmin(a.quality, b.quality);  // when one is unknown, the other counts
    // A quality of 0 or less counts as unknown.
    if (!(pair.quality > 0)) pair.quality = NAN;
    return pair;
}

// Finds the pairs of a catalog. Each image is compared with those after it.
class PairFinder {
public:
    PairFinder(CatalogImages images, const StereoPairOptions& options)
        : images_(std::move(images)),
          options_(options),
          order_(byId(images_)),
          overlaps_(besideEachOther(footprintsOf(order_), images_.reference())),
          views_(order_.size()) {}

    size_t size() const { return order_.size(); }

    // Must be called for one image after the other.
    void findPairsOf(size_t i, Records<StereoPair>& pairs, RasterStatusHelper& status) {
        status.FirePosition(static_cast<int64_t>(i));
        const double area = areaOf(overlaps_[i]);
        // The negated test also catches a NaN area. Past this line the division by `area` is
        // sound.
        if (!(area > 0) || !fits(viewOf(i))) return;
        // Starting at `i + 1` keeps an image from being paired with itself and a pair from being
        // found twice.
        for (const Overlaps::Common& overlapArea : overlaps_.of(overlaps_[i], i + 1)) {
            status.FireSteps(0);
            const double overlap = overlapArea.area / area;
            // The tests of the share and of the attributes come first because `viewOf` may have to
            // open the other image's dataset.
            if (overlap < options_.minimumOverlap || !belongTogether(*order_[i], *order_[overlapArea.index]) ||
                !fits(viewOf(overlapArea.index)))
                continue;
            auto pair = pairOf(viewOf(i), viewOf(overlapArea.index), options_, overlapArea.shape);
            if (!pair) continue;
            nameImages(*pair, i, overlapArea.index);
            pair->overlap = overlap;
            pair->commonArea = inOneTurn(overlapArea.shape, images_.reference());
            pairs.insert(*pair);
        }
        views_[i].reset();  // no other pair needs it
    }

private:
    static std::vector<const CatalogImage*> byId(const CatalogImages& images) {  // whatever the filter says
        std::vector<const CatalogImage*> order;
        for (const CatalogImage& image : images) order.push_back(&image);
        std::ranges::sort(order, {}, &CatalogImage::id);
        return order;
    }
    static std::vector<Shape> footprintsOf(const std::vector<const CatalogImage*>& images) {
        std::vector<Shape> footprints;
        for (const CatalogImage* image : images) footprints.push_back(image->footprint);
        return footprints;
    }
    const Seen& viewOf(size_t i) {
        if (!views_[i]) views_[i] = std::make_unique<Seen>(*order_[i]);
        return *views_[i];
    }
    // An unknown quality passes, since a comparison with NaN is false.
    bool fits(const Seen& image) const { return image.isThere && !(image.quality < options_.minimumQuality); }

    bool belongTogether(const CatalogImage& one, const CatalogImage& other) const {
        if (!(one.value(options_.groupField) == other.value(options_.groupField))) return false;
        // Images from the same detector line of a scanner have the same view direction.
        const std::string sensor = textOf(one.value("SensorID"));
        // Refuses FWD with FWD and BWD with BWD, whereas FWD with BWD may pair. Images with any
        // other sensor text may pair with their own kind.
        const bool isScannerLine = equalNoCase(sensor, "FWD") || equalNoCase(sensor, "BWD");
        return !isScannerLine || !equalNoCase(sensor, textOf(other.value("SensorID")));
    }
    void nameImages(StereoPair& pair, size_t i, size_t k) {
        const Seen &a = viewOf(i), &b = viewOf(k);
        const CatalogImage *first = order_[i], *second = order_[k];
        // Testing one pose is enough, because `pairOf` has already refused pairs in which only one
        // image has a pose.
        if (a.pose && mustSwapImages(*a.pose, *b.pose, a.view.map())) std::swap(first, second);
        pair.firstImage = first->id;
        pair.secondImage = second->id;
        pair.firstName = shortName(*first);
        pair.secondName = shortName(*second);
    }

    // The order of these members matters: `order_` points into `images_`, and `overlaps_` and
    // `views_` are built from `order_` and share its indices. The options are only referred to, so
    // they must outlive the finder.
    const CatalogImages images_;
    const StereoPairOptions& options_;
    const std::vector<const CatalogImage*> order_;
    const Overlaps overlaps_;
    std::vector<std::unique_ptr<Seen>> views_;
};

}  // namespace

bool areOfOneFlight(IADSXform& first, int32_t firstLines, IADSXform& second, int32_t secondLines) {
    constexpr double sameCorner = 0.00005, farAlong = 2000;
    // Gives NaN for a property that is missing or no number. The comparisons below are then false,
    // so it rules nothing out.
    const auto parameter = [](IADSXform& line, const char* name) {
        Variant value;
        return line.GetProperty(Bstr(name), value.out()) == S_OK && value.isNumber() ? value.as<double>() : NAN;
    };
    const auto apart = [&](const char* name) { return std::fabs(parameter(first, name) - parameter(second, name)); };
    if (apart("L0") > sameCorner || apart("B0") > sameCorner) return false;
    // An image that is longer by n lines may have its middle n / 2 lines further along. That much
    // is taken off the distance before it is held against the limit.
    return !(std::fabs(apart("YOFFSET") - std::abs(firstLines - secondLines) * 0.5) > farAlong);
}

// Adds rows without removing those of earlier runs, so a second run stores the same pairs again.
void computeStereoPairs(const Job& job, IUnknown* mosaic, IQueryFilter* filter, const StereoPairOptions& options) {
    const auto city = queryAs<IMosaicDataset>(mosaic);
    if (!city) fail(E_INVALIDARG, "The images belong to no mosaic dataset, which stereo pairs need.");
    Ref<ITable> table;
    check(city->get_StereoTable(table.out()));
    if (!table) fail(E_INVALIDARG, "The mosaic dataset has no table of stereo pairs.");
    if (tableBehind(table.get()).schema().find("ObliquenessAngle") < 0)
        addField(table.get(), {"ObliquenessAngle", FieldType::real});
    Records<StereoPair> pairs(table.get(), {"ImageID1", "ImageID2", "StereoID1", "StereoID2", "Overlap", "Angle"});

    PairFinder finder(CatalogImages(mosaic, withoutSetAside(mosaic, filter).get()), options);
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(finder.size()));
    TableChange change(pairs);
    try {
        cancellable([&] {
            for (size_t i = 0; i < finder.size(); ++i) finder.findPairsOf(i, pairs, status);
        });
    } catch (...) {
        // Pairs found before a failure or a cancel are kept, and the caller still gets the
        // exception.
        change.commit();
        throw;
    }
    change.commit();
}

void StereoPairSort::operator()(std::vector<RatedPair>& pairs) const {
    struct Rank {
        int32_t choiceRank, passedTests;
        double overlapClass, angle, overlap;
        size_t place;
        // The criteria in order of weight, the larger value being better in each. A later one
        // counts only when all before it are equal.
        auto key() const { return std::tie(choiceRank, passedTests, overlapClass, angle, overlap); }
    };
    // NaN would break the strict order that sorting relies on, so unknown values become the
    // lowest.
    const auto knownOrLowest = [](double value) { return std::isnan(value) ? -INFINITY : value; };
    std::vector<Rank> ranks;
    ranks.reserve(pairs.size());
    for (const RatedPair& pair : pairs) {
        // A NaN value fails its test here. The test of obliqueness has no switch and counts for
        // every pair.
        const int32_t passed = (minimumQuality > 0 && pair.quality >= minimumQuality) +
                               (maximumDiffGSD > 0 && pair.diffGSD <= maximumDiffGSD) +
                               (maximumDiffOP > 0 && pair.diffOP <= maximumDiffOP) + (pair.obliqueness <= 30);
        const double overlap = knownOrLowest(pair.overlap);
        // Enough overlap gives infinity, so such pairs tie and the angle decides. Less gives whole
        // tenths: 0.44 becomes 4 and 0.46 becomes 5. Angles are rounded to whole degrees, so that
        // 20.4 and 20 tie and the larger overlap wins.
        ranks.push_back({pair.selectedRank.value_or(pair.preferredRank.value_or(0)), passed,
                         overlap < minimumArea ? std::floor(overlap * 10 + 0.5) : INFINITY,
                         std::floor(knownOrLowest(pair.angle) + 0.5), overlap, ranks.size()});
    }
    // The sort itself isn't stable. The original place breaks ties, which keeps equal pairs in
    // their order.
    std::ranges::sort(ranks, [](const Rank& a, const Rank& b) {
        return a.key() > b.key() || (a.key() == b.key() && a.place < b.place);
    });
    std::vector<RatedPair> sorted;
    sorted.reserve(pairs.size());
    for (const Rank& rank : ranks) sorted.push_back(pairs[rank.place]);
    pairs = std::move(sorted);
}

}  // namespace vexa
