/*
 * Works out from the camera positions which flight strip each image belongs to and at what angle
 * (kappa) it lies, and stores both. One pass over the catalog collects a place and a film
 * transformation for each image that has a pose. The strips give each image a heading, shared tie
 * points give the quarter turns between heading and picture, and kappa is the sum of the two. Rows
 * of the orientation table are updated where they exist and inserted where they don't; with tie
 * points, the strip numbers also go to the catalog.
 */
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/geometry/projection.h"
#include "registration/base/catalog_images.h"
#include "registration/base/flight_strips.h"
#include "registration/base/point_table.h"
#include "registration/orientation/network_input.h"
#include "registration/orientation/operations.h"

#include <algorithm>
#include <map>

namespace vexa {
namespace {

// An image in its strip. The shape is an arrow that shows the direction of flight and the orientation of the image.
struct Placed {
    int32_t image = 0, strip = 0;
    double kappa = NAN;
    Shape arrow;
    void fields(auto& a) { a("ImageID", image), a("StripID", strip), a("Kappa", kappa), a("Shape", arrow); }
};
// Lists StripID alone, so it can write strip numbers to the orientation table and to the catalog
// without naming the other fields of Placed.
struct StripOf {
    int32_t strip = 0;
    void fields(auto& a) { a("StripID", strip); }
};
constexpr int32_t flightPath = -2;  // the strip of the row that shows the whole flight

// Leaves the coordinates as they are when either reference is unknown, as there is nothing to
// project between.
Shape lineOf(std::vector<Coord> points, const SpatialReference& map, const SpatialReference& own) {
    Shape line{.kind = ShapeKind::line};
    line.addPart(points);
    return map.isKnown() && own.isKnown() ? projected(line, Projection(map, own)) : line;
}

struct Seen {
    int32_t image;
    PlaneXform film;
    double up;  // -1: the film's y axis points down, as it is seen from the other side
};

// Finds by how many quarter turns the cameras were mounted against the direction of flight. Between neighbours the
// ground moves through the picture in the opposite direction.
int quarterTurnsOf(const std::vector<Seen>& images, const PointTable& tiePoints) {
    std::array<int, 4> votes{};
    std::map<int32_t, Coord> lastPlaces;
    for (const auto& [image, film, up] : images) {
        std::map<int32_t, Coord> currentPlaces;
        double x = 0, y = 0;
        int sharedCount = 0;
        for (const PointRow& row : tiePoints.allRecords({.where = ofImage(image).where + " AND Status > 0"})) {
            if (!std::isfinite(row.v1 + row.v2)) continue;
            std::array<Coord, 1> filmPlace{{{row.v1, row.v2}}};
            film.apply(TransformForward, filmPlace);
            filmPlace[0].y *= up;
            currentPlaces[row.point] = filmPlace[0];
            if (const auto found = lastPlaces.find(row.point); found != lastPlaces.end()) {
                x += filmPlace[0].x - found->second.x;
                y += filmPlace[0].y - found->second.y;
                ++sharedCount;
            }
        }
        // Happens even when this pair gives no vote, so that the next image is compared with its
        // direct predecessor.
        lastPlaces = std::move(currentPlaces);
        if (sharedCount < 8) continue;
        // Only the direction of the summed shift counts, so it needs no division by sharedCount.
        // Points that move towards -x have an angle of 180 degrees and give 0 turns; points that
        // move towards -y have -90, and (180 + 90) / 90 gives 3. An angle of -180 gives 4, which
        // the modulo brings back to 0.
        const auto quarter =
            static_cast<size_t>(std::lround((180 - std::atan2(y, x) * 180 / std::numbers::pi) / 90)) % 4;
        // Nine equal votes settle the matter early. Otherwise the most frequent turn wins, the
        // smaller one in a tie, and 0 if no pair had enough points.
        if (++votes[quarter] > 8) return static_cast<int>(quarter);
    }
    return static_cast<int>(std::ranges::max_element(votes) - votes.begin());
}

}  // namespace

void findStripsAndKappa(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints,
                        IUnknown* orientations) {
    Records<Placed> table(orientations, {"ImageID", "StripID", "Kappa"});
    const CatalogImages catalog(source, filter, CatalogImages::byName);
    if (catalog.size() < 3) fail(E_FAIL, "There are fewer than three images to find strips in.");
    std::vector<Seen> images;
    std::vector<Coord> places;
    const SpatialReference map = mapOfCameras(catalog);
    {
        RasterStatusHelper status(job.cancel);
        status.FireStart(static_cast<int64_t>(catalog.size()), messageText(message::estimatingOrientation));
        for (const CatalogImage& image : catalog) {
            status.FireSteps();
            const auto dataset = image.dataset();
            const SensorView view = dataset ? SensorView(dataset.get(), map) : SensorView();
            const auto pose = view.pose();
            // An image without a pose goes into neither vector, so images[i], places[i] and later
            // strips[i] belong together.
            if (!pose) continue;
            Ref<IGeodataXform> interior;
            int32_t polarity = -1;
            check(view.frame()->get_InteriorOrientation(interior.out()));
            check(view.frame()->get_Polarity(&polarity));
            images.push_back({image.id, PlaneXform(interior.get()), polarity > 0 ? -1.0 : 1.0});
            places.push_back({pose->centre[0], pose->centre[1]});
        }
    }
    const std::vector<StripPlace> strips = flightStrips(places);
    const double quarterTurns =
        tiePoints ? quarterTurnsOf(images, PointTable(tiePoints, {"ImageID", "PointID"})) * std::numbers::pi / 2 : 0;

    const SpatialReference& tableReference = table.table().schema().reference;
    std::map<int32_t, Placed> placedImages;
    for (size_t i = 0; i < images.size(); ++i) {
        // An image without a heading counts as flown along the x axis, because NaN would spoil
        // both kappa and the arrow.
        const double heading = std::isnan(strips[i].heading) ? 0 : strips[i].heading, kappa = heading + quarterTurns;
        const Coord at = places[i];
        // The arrow runs from 30 units ahead in flight direction through the camera's place to 20
        // units along kappa. For heading 0 and one quarter turn at (0, 0) that is (30, 0), (0, 0),
        // (0, 20).
        placedImages[images[i].image] = {images[i].image, strips[i].strip, degreesOf(kappa),
                                         lineOf({{at.x + 30 * std::cos(heading), at.y + 30 * std::sin(heading)},
                                                 at,
                                                 {at.x + 20 * std::cos(kappa), at.y + 20 * std::sin(kappa)}},
                                                map, tableReference)};
    }

    TableChange transaction(table);
    // Starts with all placed images and loses those that have a row; what remains is inserted
    // after the search.
    std::map<int32_t, Placed> missingImages = placedImages;
    std::vector<int64_t> otherRows;
    bool hasPath = false;
    Placed row;
    for (auto rows = table.search(); rows.nextRecord(row);) {
        // Must come before the check of the image number, as the row of the flight path has image
        // 0 and is skipped there.
        hasPath = hasPath || row.strip == flightPath;
        if (row.image <= 0) continue;
        if (const auto placed = placedImages.find(row.image); placed != placedImages.end()) {
            table.update(rows.id(), placed->second);
            missingImages.erase(row.image);
        } else {
            otherRows.push_back(rows.id());
        }
    }
    if (missingImages.empty()) {  // the table has rows for all images: the others are in no strip
        Records<StripOf> strip(table.table());
        for (const int64_t id : otherRows) strip.update(id, {0});
    }
    for (const auto& [image, placed] : missingImages) table.insert(placed);
    if (!hasPath) table.insert({0, flightPath, NAN, lineOf(places, map, tableReference)});

    if (!tiePoints) return transaction.commit();
    Table shown = catalog.table();
    if (shown.schema().find("StripID") < 0) shown.addField({.name = "StripID", .type = FieldType::integer});
    Records<StripOf> strip(shown);
    TableChange both(strip);
    for (const auto& [image, placed] : placedImages) strip.update(image, {placed.strip});
    // The catalog comes first: if this commit throws, the one for the orientation table isn't
    // reached.
    both.commit();
    transaction.commit();
}

}  // namespace vexa
