/*
 * Measures how far apart images put the same tie points on the map, and samples how much of the
 * images has no place on the ground. gapsBetweenImages reads the measurements once, turns those of
 * each image into degrees, regroups them by point, and reduces the distances to one median for
 * each pair of images and then to one over these pairs. hiddenPartOf instead sends a grid of
 * pixels to the ground and back. Both go through the catalog one image at a time and throw before
 * the next one after an interrupt.
 */
#include "host/image_gaps.h"

#include "host/bands.h"
#include "host/interrupt.h"
#include "host/values.h"

#include <vexa/function_raster.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

namespace host {
namespace {

// Takes the element at index size / 2 of the sorted order, without averaging: {4, 1, 3, 2} gives
// 3. The vector must not be empty, and its elements change places, so callers pass it when its
// order no longer matters.
double upperMedian(std::vector<double>& values) {
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
}

struct Measurement {
    std::vector<int64_t> points;
    // The places are in image coordinates at first, and then in degrees, which all images have in common.
    std::vector<WKSPoint> places;
};

std::map<int64_t, Measurement> measurementsIn(ITable* table) {
    std::map<int64_t, Measurement> images;
    const std::string measured = "ImageID > 0 AND PointID > 0 AND Status > 0 AND V1 IS NOT NULL";
    constexpr int64_t enough = 1'000'000;
    // With 2,500,000 rows the divisor is 2 + 1 = 3, so points whose id is a multiple of 3 are
    // kept; below a million it is 1, which keeps all. Sampling by point instead of by row keeps or
    // drops a point in all images together, so the kept ones can still be compared.
    const std::string sample =
        measured + " AND PointID % " + std::to_string(countOf(table, measured) / enough + 1) + " = 0";
    eachRow(table, sample, std::array{"ImageID", "PointID", "V1", "V2"}, [&](int64_t, const auto& numbers) {
        Measurement& seen = images[static_cast<int64_t>(numbers[0])];
        seen.points.push_back(static_cast<int64_t>(numbers[1]));
        seen.places.push_back({numbers[2], numbers[3]});
    });
    return images;
}

// False when the image has no place on a map.
bool transformToMap(const std::string& image, std::vector<WKSPoint>& places) {
    constexpr auto doing = "measuring how the images meet";
    const auto count = static_cast<int32_t>(places.size());
    const auto dataset = openRaster(image);
    const Ref<IGeodataXform> transform = transformOf(dataset);
    const Ref<ISpatialReference> map = referenceOf(dataset);
    if (!transform || referenceText(map.get()).empty()) return false;
    // The coordinates are overwritten in the same array, first by map coordinates and then by
    // degrees, so the order still matches Measurement::points.
    check(transform->Transform(TransformForward, count, places.data()), doing);
    const auto points = create<IGeometry>(classes::Multipoint);
    check(points->putref_SpatialReference(map.get()), doing);
    check(points.query<IPointCollection>()->SetPoints(count, places.data()), doing);
    check(points->Project(referenceNamed("EPSG:4326").get()), doing);
    check(points.query<IPointCollection>()->QueryPoints(0, count, places.data()), doing);
    return true;
}

// Images are measured once they have moved, which an interrupt doesn't revert.
void stopIfInterrupted() {
    if (isInterrupted) throw std::runtime_error("interrupted when the images were in their new places already");
}

}  // namespace

double hiddenPartOf(const std::string& catalog) {
    double placeCount = 0, hiddenCount = 0;
    for (const std::string& item : itemsOf(catalog)) {
        stopIfInterrupted();
        const auto image = openRaster(item);
        const Ref<IGeodataXform> transform = transformOf(image);
        if (!transform) continue;
        Ref<IEnvelope> pixels;
        check(image.query<IGeoDataset2>()->get_NativeExtent(pixels.out()), "reading the extent");
        const auto [left, bottom, right, top] = boxOf(pixels);
        constexpr int parts = 16;
        std::vector<WKSPoint> places;
        // The samples are the centres of 16 x 16 equal cells: i = 17 is column 1 and row 1, at 1.5
        // / 16 of the width and height.
        for (int i = 0; i < parts * parts; ++i)
            places.push_back(
                {std::lerp(left, right, (i % parts + 0.5) / parts), std::lerp(bottom, top, (i / parts + 0.5) / parts)});
        // The order matters: the first pass leads from the image to the ground, the second back. A
        // place that has no finite x afterwards counts as hidden.
        for (const auto direction : {TransformForward, TransformReverse})
            check(transform->Transform(direction, parts * parts, places.data()), "measuring what is seen");
        for (const WKSPoint& place : places) {
            ++placeCount;
            hiddenCount += !std::isfinite(place.x);
        }
    }
    return placeCount > 0 ? hiddenCount / placeCount : 0;
}

// Looks at the sensor model first and then at the arguments of a function raster, and stops at the
// first image that has a DEM in either.
bool arePlacedOverDem(const std::string& catalog) {
    return std::ranges::any_of(itemsOf(catalog), [](const std::string& item) {
        Ref<IRaster> heights;
        const auto image = openRaster(item);
        const auto sensor = transformOf(image).query<ISensorXform>();
        if (sensor) check(sensor->get_DEM(heights.out()), "reading the heights below an image");
        if (heights) return true;
        Ref<IRasterFunctionArguments> told;  // found here even if the DEM's file was deleted
        Ref<IUnknown> ground;
        if (const auto shown = image.query<IFunctionRasterDataset>())
            check(shown->get_FunctionArguments(told.out()), "reading the heights below an image");
        if (const auto place = told.query<IGeometricFunctionArguments>())
            check(place->get_DEM(ground.out()), "reading the heights below an image");
        return !!ground;
    });
}

std::string imageName(const RegistrationTables& tables, int64_t image) {
    int32_t field = -1;
    Ref<IRow> row;
    Value value;
    check(tables.catalog()->FindField(Bstr("Name"), &field), "reading the catalog");
    check(tables.catalog()->GetRow(image, row.out()), "reading the catalog");
    check(row->get_Value(field, value.out()), "reading the catalog");
    return value.v.vt == VT_BSTR ? bstrToUtf8(value.v.text) : std::to_string(image);
}

std::optional<ImageGaps> gapsBetweenImages(const RegistrationTables& tables, const std::string& catalog) {
    const Ref<ITable> table = tables.find(RegistrationTables::tiePoints);
    if (!table) return std::nullopt;
    struct Place {
        int64_t image;
        WKSPoint place;
    };
    constexpr double degree = 111195;  // in metres, accurate to a hundredth
    // Treats the ground as flat between both places. The remainder makes 179.9 and -179.9 degrees
    // 0.2 apart instead of 359.8, and the cosine shrinks degrees of longitude: at latitude 60,
    // 0.001 degrees are about 56 m.
    const auto apart = [](const WKSPoint& a, const WKSPoint& b) {
        return std::hypot(std::remainder(a.x - b.x, 360) * std::cos(a.y * std::numbers::pi / 180), a.y - b.y) * degree;
    };
    std::map<int64_t, std::vector<Place>> points;
    std::vector<double> reaches;
    std::map<int64_t, Measurement> images = measurementsIn(table.get());
    for (const std::string& item : itemsOf(catalog)) {
        stopIfInterrupted();
        // The row id is the number after the last "=" of the item; without a number there, stoll
        // throws.
        const int64_t id = std::stoll(item.substr(item.rfind('=') + 1));
        const auto entry = images.find(id);
        if (entry == images.end() || !transformToMap(item, entry->second.places)) continue;
        std::vector<double> x, y, reach;
        for (size_t i = 0; i < entry->second.points.size(); ++i)
            if (const WKSPoint& at = entry->second.places[i]; std::isfinite(at.x + at.y))
                points[entry->second.points[i]].push_back({id, at}), x.push_back(at.x), y.push_back(at.y);
        if (!x.empty()) {
            // Medians of x and y, unlike means, hardly move when a few points are wrong.
            const WKSPoint middle{upperMedian(x), upperMedian(y)};
            for (const WKSPoint& at : entry->second.places)
                if (std::isfinite(at.x + at.y)) reach.push_back(apart(at, middle));
            reaches.push_back(upperMedian(reach));
        }
        images.erase(entry);
    }
    std::map<std::pair<int64_t, int64_t>, std::vector<double>> pairs;
    for (const auto& [point, places] : points)
        for (size_t i = 0; i < places.size(); ++i)
            for (size_t k = i + 1; k < places.size(); ++k) {
                // As k starts behind i, a point with four places gives six distances. Sorting both
                // ids puts (7, 3) and (3, 7) under one key.
                const Place &a = places[i], &b = places[k];
                pairs[std::minmax(a.image, b.image)].push_back(apart(a.place, b.place));
            }
    ImageGaps result;
    std::vector<double> medians;
    for (auto& [pair, distances] : pairs) {
        constexpr size_t enough = 12;  // the median is then reliable, even with some wrong points
        if (distances.size() < enough) continue;
        medians.push_back(upperMedian(distances));
        // The first pair with enough points is taken even if its gap is 0, so that worstPair is
        // filled. Names are read from the catalog only when a pair becomes the worst so far.
        if (medians.back() < result.worstGap && medians.size() > 1) continue;
        result.worstGap = medians.back();
        result.worstPair = {imageName(tables, pair.first), imageName(tables, pair.second)};
    }
    if (medians.empty()) return std::nullopt;
    result.usualGap = upperMedian(medians);
    // There is at least one reach here, because every image that added places to the points also
    // added its reach.
    result.reach = upperMedian(reaches);
    return result;
}

}  // namespace host
