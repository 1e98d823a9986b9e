/*
 * Unpacks property sets into arrays, fills in pixel values at listed points and packs the arrays
 * again. Mode 2 reads one image directly at its points. Otherwise the own image is reduced to a
 * small copy, its points get their colours, and their surroundings are matched in one neighbour
 * after another, which moves a neighbour's point to where it was found. The signs of a point's
 * status and ground index carry the progress between these steps and back to the caller. The own
 * image is answered last, because searching a neighbour can still refuse points in it.
 */
#include "color/points/point_request.h"

#include <vexa/raster_dataset.h>

#include "color/points/found_again.h"
#include "color/points/image_sight.h"
#include "command/open_input.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/pixel_source_object.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace vexa {
namespace {

// A point in a request, transmitted as five 32-bit integers.
struct Point {
    int32_t ground;       // index, counted from 1; negative after the point was refused
    int32_t column, row;  // in full-resolution pixels
    int32_t reserved;
    int16_t status;  // 1 to 5: without colours yet; negative: with colours; 6: refused
    int16_t score;   // correlation in percent

    // Taking the absolute value first keeps the index negative when a point is refused twice, and
    // keeps the place it belongs to readable. It needs an index above INT32_MIN, which
    // ImageOfRequest ensures.
    void refuse() { ground = -std::abs(ground), status = statusRefused; }
    // Points below leastMoved are tie points, which aren't searched for.
    static constexpr int16_t statusRefused = 6, statusFound = 1, leastMoved = 3;
};
// Points are copied to and from integer lists with memcpy, so padding or another field would shift
// everything after it.
static_assert(sizeof(Point) == 5 * sizeof(int32_t));

// Brings the list to exactly `count` entries: a short one is padded with zeros, a long one is cut.
// Callers can therefore index up to `count` without looking at what was sent.
std::vector<int32_t> numbersIn(const Args& args, const char* name, size_t count) {
    std::vector<int32_t> numbers = valuesOf(args.required(name).object<ILongArray>(name).get());
    numbers.resize(count);
    return numbers;
}
std::vector<double> placesIn(const Args& args, const char* name, size_t count) {
    std::vector<double> places = valuesOf(args.required(name).object<IDoubleArray>(name).get());
    places.resize(count);
    return places;
}
// Guards numbers that later become sizes or divisors; `least` is 0 only where zero is a valid
// choice, as for the mode.
int32_t countIn(const Args& args, const char* name, int32_t least = 1) {
    const auto count = args.required(name).number<int32_t>(name, 0);
    if (count < least) fail(E_INVALIDARG, "\"" + std::string(name) + "\" is too small.");
    return count;
}
Ref<IUnknown> elementOf(const Ref<IUnknownArray>& array, int32_t index) {
    Ref<IUnknown> element;
    if (!array) fail(E_INVALIDARG, "The images aren't a list.");
    check(array->get_Element(index, element.out()));
    return element;
}

// One image with its points. The constructor checks the sizes told in the request against the
// dataset, so the methods can rely on them.
struct ImageOfRequest {
    std::vector<int32_t> numbers;  // most of them are returned unchanged
    // 4 and 5 are the width and height of a full-resolution pixel on the ground, by which
    // findPoints divides.
    std::vector<double> measures;
    std::vector<Point> points;
    std::vector<float> values;  // band by band
    SourceBands pixels;
    SensorView view;

    ImageOfRequest(const Ref<IUnknown>& set, const SpatialReference& map, bool hasValues) {
        const Args args{Variant(set)};
        numbers = numbersIn(args, "GitImgLongPar", 25);
        measures = placesIn(args, "GitImgDoblPar", 6);
        // 64-bit, so that the product in the next check can't overflow before it is compared with
        // the limit.
        const int64_t count = numbers[2], bands = numbers[5];
        if (count < 0 || bands < 1 || count * (bands + 5) > 1 << 26 || columns() < 1 || rows() < 1)
            fail(E_INVALIDARG, "An image has no size, or too many points.");
        points.resize(static_cast<size_t>(count));
        values.resize(static_cast<size_t>(count * bands));
        const std::vector<int32_t> listed = numbersIn(args, "GitImgPointList", points.size() * 5);
        std::memcpy(points.data(), listed.data(), points.size() * sizeof(Point));
        // INT32_MIN has no positive counterpart, so std::abs and the negation in refuse() would
        // overflow on it.
        for (Point& point : points) point.ground = std::max(point.ground, -INT32_MAX);
        if (hasValues) {
            // The floats arrive as the bits of 32-bit integers, hence a copy of bytes and no
            // conversion of numbers. answer() sends them back in the same way.
            const std::vector<int32_t> bits = numbersIn(args, "GitImgPixelValue", values.size());
            std::memcpy(values.data(), bits.data(), values.size() * sizeof(float));
        }
        const auto dataset = openInput<IRasterDataset2>(args.required("GitRasterName"), "GitRasterName");
        Ref<IRaster> raster;
        check(dataset->CreateFullRaster(raster.out()));
        pixels = pixelsOf(raster.get());
        const GridGeometry grid = pixels.shape().grid;
        if (pixels.count < bands || grid.columns < columns() || grid.rows < rows())
            fail(E_INVALIDARG, "An image is smaller than was told.");
        // `values` has room for the requested bands only. The loops over bands run to this count,
        // so further bands of the dataset must not be counted.
        pixels.count = static_cast<int32_t>(bands);
        view = SensorView(dataset.get(), map);
    }

    // Not 0 once the colours of the image's own points were read. It is a reference into
    // `numbers`, so setting it also changes the status that answer() returns.
    int32_t& isRead() { return numbers[1]; }
    int32_t rows() const { return numbers[12]; }
    int32_t columns() const { return numbers[13]; }
    // At scale 1 the whole image is read whatever the request says; single pixels are fetched only
    // from a reduced image without this flag.
    bool isReadWhole() const { return numbers[20] == 1 || scale() == 1; }
    double scale() const {  // number of pixels that are averaged into one, along each side
        // The scale is a float stored in an integer's bits. NaN, infinity and anything up to 1
        // give 1, so dividing by the scale is possible everywhere.
        const auto told = std::bit_cast<float>(numbers[21]);
        return told > 1 && std::isfinite(told) ? told : 1;
    }
    // With 100 points, point 7 of band 1 is at 107.
    float& value(int32_t band, size_t point) { return values[static_cast<size_t>(band) * points.size() + point]; }

    OwnedPlanes readArea(const CellArea& area, int32_t width, int32_t height) const {
        const SourceShape shape = pixels.shape();
        OwnedPlanes planes(width, height, shape.bands);
        pixels.read(area, planes, scale() > 1 && width > 1 ? Resampling::bilinear : Resampling::nearest);
        return planes;
    }
    OwnedPlanes readWhole() const {
        // At least one pixel remains, however large the scale: 1001 pixels at scale 4 become 250,
        // and 1 pixel at scale 4 stays 1.
        const auto small = [&](int32_t side) { return std::max(static_cast<int32_t>(std::lround(side / scale())), 1); };
        return readArea({0, 0, static_cast<double>(columns()), static_cast<double>(rows())}, small(columns()),
                        small(rows()));
    }

    Ref<IPropertySet> answer(int32_t number) const {
        const auto set = newPropertySet();
        // Passes floats and points alike as 32-bit integers, without changing their bits.
        const auto words = [](const auto& all) {
            std::vector<int32_t> numbers(all.size() * sizeof(all[0]) / sizeof(int32_t));
            std::memcpy(numbers.data(), all.data(), numbers.size() * sizeof(int32_t));
            return Variant(newLongArray(numbers));
        };
        setProperty(set.get(), "GitImgOutIndx", Variant(number));
        setProperty(set.get(), "GitReadStatusOut", Variant(numbers[1]));
        setProperty(set.get(), "GitImgPixelValue", words(values));
        setProperty(set.get(), "GitImgPointList", words(points));
        return set;
    }
};

// Bilinear interpolation. Returns false if a pixel with weight is invalid, or at the outermost pixels.
bool mixedAt(const Plane& plane, double x, double y, float& value) {
    const auto column = static_cast<int32_t>(std::floor(x)), row = static_cast<int32_t>(std::floor(y));
    // The right and lower neighbours are read too, so in a plane 10 wide x must be at least 1 and
    // below 9.
    if (column < 1 || row < 1 || column > plane.width - 2 || row > plane.height - 2) return false;
    const double columnShare = x - column, rowShare = y - row;
    double sum = 0;
    bool isWhole = true;
    visitPlane(plane, [&](auto view) {
        for (const auto& [dx, dy, weight] : {std::tuple(0, 0, (1 - columnShare) * (1 - rowShare)),
                                             {1, 0, columnShare * (1 - rowShare)},
                                             {0, 1, (1 - columnShare) * rowShare},
                                             {1, 1, columnShare * rowShare}}) {
            // A neighbour without weight must not spoil the result if it is invalid. At scale 1
            // positions are whole numbers, so a single pixel counts.
            if (!(weight > 0)) continue;
            isWhole = isWhole && view.isValid(column + dx, row + dy);
            sum += weight * static_cast<double>(view.at(column + dx, row + dy));
        }
    });
    value = static_cast<float>(sum);
    return isWhole;
}

// Fills in the colours for mode 2, either from the whole image or by one small read per point.
// Points refused before are passed over and keep their values.
void readPoints(ImageOfRequest& image) {
    const auto bands = image.pixels.count;
    std::optional<OwnedPlanes> wholeImage;
    if (image.isReadWhole()) wholeImage = image.readWhole();
    for (size_t i = 0; i < image.points.size(); ++i) {
        Point& point = image.points[i];
        if (point.ground < 1) continue;
        // Checked in full-resolution pixels, before either way of reading, so no area outside the
        // image is requested.
        bool isThere =
            point.column >= 0 && point.row >= 0 && point.column < image.columns() && point.row < image.rows();
        if (isThere && wholeImage) {
            // Stops at the first band without a valid value. Centres of pixels are at half
            // numbers, which the shift by 0.5 before and after scaling accounts for: column 9 at
            // scale 4 is at 9.5 / 4 - 0.5 = 1.875.
            for (int32_t band = 0; isThere && band < bands; ++band)
                isThere = mixedAt((*wholeImage)[static_cast<size_t>(band)], (point.column + 0.5) / image.scale() - 0.5,
                                  (point.row + 0.5) / image.scale() - 0.5, image.value(band, i));
        } else if (isThere) {
            const OwnedPlanes one =
                image.readArea({static_cast<double>(point.column), static_cast<double>(point.row), 1, 1}, 1, 1);
            isThere = one[0].mask.isValid(0);
            for (int32_t band = 0; isThere && band < bands; ++band)
                visitPlane(one[static_cast<size_t>(band)],
                           [&](auto view) { image.value(band, i) = static_cast<float>(view.pixels[0]); });
        }
        // The index is at least 1 here, so the negation marks the point as refused. Its status
        // stays as it was, unlike after refuse().
        if (!isThere) point.ground = -point.ground;
    }
    image.isRead() = 1;
}

// The observations of a request: for each ground place the images that see it, and the index of the place among their
// points.
struct Sights {
    // Sights of place g are the entries from firstSights[g] up to, but without, firstSights[g +
    // 1]; `image` and `point` run in parallel there.
    std::vector<int32_t> firstSights, image, point;
    std::vector<double> places;

    explicit Sights(const Args& request) {
        const int64_t grounds = countIn(request, "TotalGrdPts"), sights = countIn(request, "TotalBufPts");
        // Tested before the lists are resized to these numbers, as one entry more and three
        // coordinates per place are allocated.
        if (grounds > 1 << 26 || sights > 1 << 28) fail(E_INVALIDARG, "There are too many points.");
        firstSights = numbersIn(request, "GitGrdPtIndex", static_cast<size_t>(grounds) + 1);
        image = numbersIn(request, "GitGrdImgIndex", static_cast<size_t>(sights));
        point = numbersIn(request, "GitImgPtIndex", static_cast<size_t>(sights));
        places = placesIn(request, "GitGroundCoord", static_cast<size_t>(grounds) * 3);
    }
    WKSPointZ placeOf(int32_t ground) const {
        const double* place = places.data() + static_cast<size_t>(ground) * 3;
        return {place[0], place[1], place[2]};
    }
    // The observation of place `ground` in an image; null if the image doesn't see it.
    Point* observationIn(ImageOfRequest& seeing, int32_t number, int32_t ground) const {
        // Also keeps ground + 1 within firstSights: with 10 places the largest index accepted is
        // 9, and firstSights has 11 entries.
        if (ground < 1 || static_cast<size_t>(ground) * 3 + 3 > places.size()) return nullptr;
        // The bounds come from the request, so they are cut to the list; if they are reversed, the
        // loop doesn't run.
        const int64_t begin = std::max(firstSights[static_cast<size_t>(ground)], 0),
                      end = std::min<int64_t>(firstSights[static_cast<size_t>(ground) + 1],
                                              static_cast<int64_t>(image.size()));
        for (int64_t i = begin; i < end; ++i)
            if (image[static_cast<size_t>(i)] == number) {
                // A negative index becomes a huge one by this conversion and fails the comparison
                // with the number of points.
                const auto index = static_cast<size_t>(point[static_cast<size_t>(i)]);
                return index < seeing.points.size() ? &seeing.points[index] : nullptr;
            }
        return nullptr;
    }
};

// The reduced copy of an image in which points are looked up and matched, the first band serving
// as gray. It refers to the ImageOfRequest and writes colours into it, so that one must live
// longer. `planes` has to be declared before `gray`, which is made from it.
struct SmallImage {
    ImageOfRequest& image;
    const OwnedPlanes planes;
    const GrayImage gray;

    explicit SmallImage(ImageOfRequest& image) : image(image), planes(image.readWhole()), gray(grayOf(planes[0])) {}

    // Converts a point's position to the reduced image. Returns false at the edge and at invalid pixels.
    bool find(const Point& point, int32_t& column, int32_t& row) const {
        // Pixel 9 at scale 4 gives 9.5 / 4 = 2.375 and so column 2.
        column = static_cast<int32_t>(std::floor((point.column + 0.5) / image.scale()));
        row = static_cast<int32_t>(std::floor((point.row + 0.5) / image.scale()));
        return column >= 4 && row >= 4 && column < gray.columns - 4 && row < gray.rows - 4 &&
               !std::isnan(gray.valueAt(column, row));
    }
    // Copies the colours of one reduced pixel to a point. The values count only if it returns
    // true, because bands before an invalid one are already written by then. The position isn't
    // checked here.
    bool take(size_t point, int32_t column, int32_t row) {
        bool isWhole = true;
        for (int32_t band = 0; band < image.pixels.count; ++band)
            visitPlane(planes[static_cast<size_t>(band)], [&](auto view) {
                isWhole = isWhole && view.isValid(column, row);
                if (isWhole) image.value(band, point) = static_cast<float>(view.at(column, row));
            });
        return isWhole;
    }
};

// Reads the colours of an image's own points, the first time that the image is processed.
void readOwn(SmallImage& ownImage) {
    // Otherwise the colours came with the request, and reading again would replace them.
    if (ownImage.image.isRead() != 0) return;
    for (size_t i = 0; i < ownImage.image.points.size(); ++i) {
        Point& point = ownImage.image.points[i];
        int32_t column = 0, row = 0;
        if (point.status <= 0) continue;
        // find() must run first, as it sets the position that take() reads. On success the status
        // changes its sign, so 3 becomes -3: the kind of point is kept, and the minus says that it
        // has colours.
        if (!ownImage.find(point, column, row) || !ownImage.take(i, column, row)) point.refuse();
        else if (point.status < Point::statusRefused) point.status = static_cast<int16_t>(-point.status);
    }
    ownImage.image.isRead() = 1;
}

// Searches the other image for places that the own image sees as well. First it collects the
// points worth searching, then converts their places together, and at last matches them one by
// one. `number` is the own image's index in the sights, counted from 0.
void findPoints(SmallImage& ownImage, int32_t number, SmallImage& otherImage, const Sights& sights, int32_t reach) {
    std::vector<size_t> wantedPoints;
    std::vector<WKSPointZ> ground;
    for (size_t i = 0; i < otherImage.image.points.size(); ++i) {
        Point& point = otherImage.image.points[i];
        // The absolute value also excludes points that were found earlier, as their status is -1.
        if (std::abs(int32_t{point.status}) < Point::leastMoved || point.ground < 1) continue;
        const Point* seen = sights.observationIn(ownImage.image, number, point.ground);
        if (!seen || seen->status >= Point::statusRefused || seen->ground < 0) continue;
        // wantedPoints and ground stay parallel; the second loop uses one index for both.
        wantedPoints.push_back(i);
        ground.push_back(sights.placeOf(point.ground));
    }
    // The displacement of each place in the other image if the ground is 10 m higher.
    std::vector<WKSPointZ> higherGround = ground;
    // Raised before toShown, since the height belongs to the place on the map and both lists must
    // then pass through the same view.
    raise(ownImage.image.view, higherGround, 10);
    toShown(otherImage.image.view, higherGround);
    toShown(otherImage.image.view, ground);
    // Size of a reduced pixel: 0.5 at scale 4 gives 2, so a displacement of 6 is a shift of 3
    // pixels.
    const double width = otherImage.image.measures[4] * otherImage.image.scale(),
                 height = otherImage.image.measures[5] * otherImage.image.scale();
    for (size_t i = 0; i < wantedPoints.size(); ++i) {
        Point& point = otherImage.image.points[wantedPoints[i]];
        // Can't be null: the first loop kept only points with an observation, and neither the
        // index nor the sights have changed since.
        Point& seen = *sights.observationIn(ownImage.image, number, point.ground);
        int32_t column = 0, row = 0, x = 0, y = 0;
        if (!ownImage.find(seen, column, row)) {
            // The refusal stays with the own image, so later neighbours skip this place.
            seen.refuse();
            continue;
        }
        if (!otherImage.find(point, x, y)) {
            point.refuse();
            continue;
        }
        // Rows grow downwards while y grows upwards, hence the reversed difference for y.
        const Coord shift{(higherGround[i].x - ground[i].x) / width, (ground[i].y - higherGround[i].y) / height};
        const auto spot = findAgain(chipAt(ownImage.gray, column, row), otherImage.gray,
                                    {static_cast<double>(x), static_cast<double>(y)}, shift, reach);
        // Without a match the point keeps its position and status, and isn't refused.
        if (!spot ||
            !otherImage.take(wantedPoints[i], static_cast<int32_t>(spot->column), static_cast<int32_t>(spot->row)))
            continue;
        // Reverses find(): column 20.25 at scale 4 gives 20.75 * 4 = 83, which find() takes to
        // column 20 again.
        point.column = static_cast<int32_t>((spot->column + 0.5) * otherImage.image.scale());
        point.row = static_cast<int32_t>((spot->row + 0.5) * otherImage.image.scale());
        point.status = -Point::statusFound;
        // Cut, not rounded: a correlation of 0.875 becomes 87.
        point.score = static_cast<int16_t>(spot->correlation * 100);
    }
}

}  // namespace

Ref<IPropertySet> answerPoints(const Args& request) {
    if (!request.set()) fail(E_INVALIDARG, "The request is no property set.");
    const int32_t number = countIn(request, "CurrentImgID"), mode = countIn(request, "GetPixelType", 0);
    SpatialReference map;
    if (const auto reference = request.object<ISpatialReference>("SpatialReference")) map = systemOf(reference.get());
    const auto answer = newPropertySet();
    setProperty(answer.get(), "GitRetCheckID", Variant(number));
    // Here GitOneImageNeighbors is a single image, not a list, and it needn't bring pixel values.
    if (mode == 2) {
        ImageOfRequest image(request.required("GitOneImageNeighbors").object<IUnknown>("GitOneImageNeighbors"), map,
                             false);
        readPoints(image);
        setProperty(answer.get(), "GitOneNeighbReturn", Variant(image.answer(number)));
        return answer;
    }
    const auto slots = static_cast<size_t>(std::min(countIn(request, "TotalPairs"), 4)),
               partners = static_cast<size_t>(countIn(request, "CurrentPairs"));
    const Sights sights(request);
    const int32_t density = countIn(request, "PointDensity");
    const auto images = request.required("GitOneImageNeighbors").object<IUnknownArray>("GitOneImageNeighbors");
    ImageOfRequest ownImage(elementOf(images, 0), map, true);
    // Filled when the first neighbour turns up, so the own image isn't read for a request without
    // any, and is read just once for several.
    std::optional<SmallImage> ownPixels;
    const auto answers = create<IUnknownArray>(classes::UnknownArray);
    int32_t partnerCount = 0;
    std::vector<int32_t> numbers = valuesOf(request.required("GitPartners").object<ILongArray>("GitPartners").get());
    // The shortest of the three limits holds, so no more than four neighbours are searched even if
    // the list is longer.
    numbers.resize(std::min({numbers.size(), slots, partners}));
    for (const int32_t partner : numbers) {
        // An empty slot has no element in `images`: partners 7, 0, 9 use elements 1 and 2, as
        // element 0 is the own image.
        if (partner < 1) continue;
        ImageOfRequest otherImage(elementOf(images, ++partnerCount), map, true);
        if (!ownPixels) {
            ownPixels.emplace(ownImage);
            readOwn(*ownPixels);
        }
        SmallImage otherPixels(otherImage);
        // Image numbers count from 1 in the request but from 0 in the sights. The density is
        // divided by the scale because the search runs in reduced pixels.
        findPoints(*ownPixels, number - 1, otherPixels, sights, reachOf(density / ownImage.scale()));
        check(answers->Add(otherImage.answer(partner).get()));
    }
    if (partnerCount == 0) fail(E_INVALIDARG, "The image has no neighbours.");
    // Must follow the loop, which still changes the own image's points and read status.
    check(answers->Add(ownImage.answer(number).get()));
    setProperty(answer.get(), "GitReturnItems", Variant(partnerCount + 1));
    setProperty(answer.get(), "GitOneNeighbReturn", Variant(answers));
    return answer;
}

}  // namespace vexa
