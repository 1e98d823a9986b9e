/*
 * Works on tables of points, image by image or point by point: it fits polynomials to pairs of
 * places and drops points that miss them, draws lines from sights to the common place of a point,
 * and makes control points from the height of the ground. The three operations are independent of
 * each other. Each of them writes inside a TableChange that is committed as the last step, so an
 * exception on the way leaves the table as it was. Places are brought into one map before they are
 * compared, and rows without a usable place are passed over.
 */
#include <vexa/elevation.h>
#include <vexa/xforms.h>

#include "command/args.h"
#include "platform/com/activation.h"
#include "platform/core/least_squares.h"
#include "platform/core/pack.h"
#include "platform/core/progress.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/raster_input.h"
#include "registration/base/catalog_images.h"
#include "registration/base/ground_units.h"
#include "registration/base/point_table.h"
#include "registration/orientation/operations.h"
#include "xform/control_points.h"
#include "xform/ground.h"

#include <map>
#include <set>

namespace vexa {
namespace {

// Two places of a point in an image. The row of point -1 has the image's polynomial.
struct PointPair {
    int32_t image = 0, point = 0;
    Shape places;
    // NAN stands for a value that isn't known.
    double score = NAN, residual = NAN, reverse = NAN;
    Blob data;
    void fields(auto& a) {
        a("ImageID", image);
        a("PointID", point);
        a("Shape", places);
        a("Score", score);
        a("Residual", residual);
        a("ReverseResidual", reverse);
        a("Data", data);
    }
};
// A second view of the same table with just these two fields, so that an update of residuals
// leaves the places and other fields of a row alone.
struct Misses {
    double residual = NAN, reverse = NAN;
    void fields(auto& a) { a("Residual", residual), a("ReverseResidual", reverse); }
};
struct Link {
    int32_t image = 0, point = 0;
    double score = NAN;
    // The id of the row in the table of tie points from which the link starts.
    int64_t tiePoint = 0;
    Shape line;
    void fields(auto& a) {
        a("ImageID", image);
        a("PointID", point);
        a("Score", score);
        a("LinkID", tiePoint);
        a("Shape", line);
    }
};

// The row is kept to write residuals back, the id to recognise the point in other images.
struct MovedPoint {
    int64_t row;
    int32_t id;
    Coord from, to;  // on the image's map
};

// The polynomial that leads from the first to the second places of an image's points, and how far it misses them.
struct PolynomialFit {
    Ref<IPolynomialXform> xform;
    // In the order of the points given to the last successful `fit`. Once that list changes, the
    // indices no longer match until it is fitted again.
    std::vector<double> forward, reverse;  // for each point
    double forwardRMS = 0, reverseRMS = 0;

    // False when the points don't determine the polynomial.
    bool fit(const std::vector<MovedPoint>& points, int32_t order, ISpatialReference* map) {
        // A success code other than S_OK also counts as no fit here. The members then may still
        // hold values of an earlier pass and mustn't be used.
        if (points.size() < 2) return false;
        std::vector<Coord> from, to;
        for (const MovedPoint& point : points) {
            from.push_back(point.from);
            to.push_back(point.to);
        }
        xform = create<IPolynomialXform>(classes::PolynomialXform);
        if (xform->DefineFromControlPoints(newPoints(from).get(), newPoints(to).get(), order) != S_OK) return false;
        check(xform->putref_SpatialReference(map));
        forward = distances(TransformForward);
        reverse = distances(TransformReverse);
        check(xform->GetRMSError(TransformForward, &forwardRMS));
        check(xform->GetRMSError(TransformReverse, &reverseRMS));
        return true;
    }

private:
    std::vector<double> distances(vexaTransformDirection direction) const {
        Variant table;
        check(xform->GetResiduals(direction, table.out()));
        // The third column of the table has the distances, one for each control point.
        return columnsOf(table).at(2);
    }
};

// Limits for the residuals of points; 0 and below: none.
struct ResidualLimits {
    double rms, singleLimit;
    // From this residual on a point is wrong. When all points together miss too much, the worst one is.
    double of(const PolynomialFit& fit) const {
        // With a limit of 1 for the RMS, none for single points, an RMS of 1.5 and a worst
        // residual of 3, the result is 3. As the comparison includes the limit itself, the worst
        // point goes, and the next fit shows whether that was enough.
        return rms > 0 && fit.reverseRMS > rms ? std::max(singleLimit, std::ranges::max(fit.reverse)) : singleLimit;
    }
};

}  // namespace

// For each image, fitting and removing alternate until a pass removes nothing. The surviving
// points then get their residuals, and one more row takes the polynomial. The order of the images
// matters, since a point removed in one is missing in those after it, while images before it keep
// their results.
void filterTiePoints(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* points, int32_t order) {
    const CatalogImages images(source, filter);
    Records<PointPair> table(points, {"ImageID", "PointID", "Data"});
    Records<Misses> misses(table.table());
    const SpatialReference& own = table.table().schema().reference;
    const ResidualLimits limits{job.args().number("MaximumRMS", -1.0), job.args().number("MaximumResidual", -1.0)};
    std::set<int32_t> removedPoints;  // points that are wrong in one image are removed from all that come after it
    const auto pointsOf = [&](const CatalogImage& image, const SpatialReference& map) {
        // If either reference is unknown, the projection leads from the map to itself and the
        // coordinates stay as they are.
        const Projection toMap(own.isKnown() && map.isKnown() ? own : map, map);
        std::vector<MovedPoint> found;
        PointPair row;
        // The condition on PointID keeps out rows with polynomials, which have -1. A point with
        // fewer than two places has nothing to fit and is skipped.
        for (auto rows = table.search({.where = ofImage(image.id).where + " AND PointID > 0"}); rows.nextRecord(row);)
            if (const std::vector<Coord>& places = row.places.points;
                !removedPoints.contains(row.point) && places.size() > 1)
                found.push_back({rows.id(), row.point, toMap.apply(places[0]), toMap.apply(places[1])});
        return found;
    };
    // Tells whether anything was removed, which means that the fit is out of date. The ids are
    // collected first, while the residuals still match the points by index, and only then is the
    // list shortened.
    const auto removeWrong = [&](std::vector<MovedPoint>& seen, const PolynomialFit& fit) {
        const double limit = limits.of(fit);
        // Without a limit the loop doesn't run, as residuals of 0 and more would otherwise all
        // reach it.
        for (size_t i = 0; i < seen.size() && limit > 0; ++i)
            if (fit.reverse[i] >= limit) removedPoints.insert(seen[i].id);
        return std::erase_if(seen, [&](const MovedPoint& point) { return removedPoints.contains(point.id); }) > 0;
    };

    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    TableChange transaction(table);
    for (const CatalogImage& image : images) {
        status.FireSteps();
        const auto dataset = image.dataset();
        if (!dataset) continue;
        Ref<ISpatialReference> map;
        check(dataset.query<IGeoDataset>()->get_SpatialReference(map.out()));
        std::vector<MovedPoint> movedPoints = pointsOf(image, systemOf(map.get()));
        PolynomialFit fit;
        bool isFitted = false;
        // Ends because each further pass has fewer points, until nothing is removed or too few are
        // left for a fit. When it ends with a fit, nothing was erased after it, so its residuals
        // still match the points by index.
        do isFitted = fit.fit(movedPoints, order, map.get());
        while (isFitted && removeWrong(movedPoints, fit));
        // Such an image gets no row and no residuals, but what was removed on the way stays
        // removed for the images that follow.
        if (!isFitted) continue;
        // The score is the number of terms for each point: 3 terms and 19 points give about 0.16.
        // The nearer it comes to 1, the fewer points are left to check the polynomial.
        const double terms = polynomialTerms(std::max(order, 1));
        table.insert({image.id,
                      -1,
                      {},
                      terms / static_cast<double>(movedPoints.size()),
                      fit.forwardRMS,
                      fit.reverseRMS,
                      PackObject(fit.xform.get()).list<uint8_t>()});
        // Points that were left out aren't touched here, so their residual fields stay as they
        // were.
        for (size_t i = 0; i < movedPoints.size(); ++i)
            misses.update(movedPoints[i].row, {fit.forward[i], fit.reverse[i]});
    }
    transaction.commit();
}

// Goes through the rows twice. The first pass finds one place for each point, the second draws a
// line to it from each sight, since the place isn't known before all its rows were read.
void linkTiePoints(const Job& job, ITable* tiePoints, IQueryFilter* filter, ITable* links) {
    const PointTable points(tiePoints, {"ImageID", "PointID"});
    Records<Link> table(links, {"ImageID", "PointID"});
    Query usedPoints = queryOf(filter, points.table().schema());
    // The brackets keep an OR in the caller's condition from binding more weakly than the AND
    // added here, which would let in rows with status 0.
    usedPoints.where = usedPoints.where.empty() ? "Status > 0" : "(" + usedPoints.where + ") AND Status > 0";
    struct Place {
        // The place is the sum divided by the count. A control point has a count of 1, so the same
        // division gives its own place.
        WKSPointZ sum{0, 0, 0};
        int count = 0;
        bool isKnown = false;  // a control point
    };
    std::map<int32_t, Place> places;
    PointRow row;
    RasterStatusHelper status(job.cancel);
    for (auto rows = points.search(usedPoints); rows.nextRecord(row);) {
        status.FireSteps();
        if (!std::isfinite(row.place.x)) continue;
        Place& place = places[row.point];
        const bool isControl = row.isGround() && row.type != tiePoint;
        // A control point replaces what was summed so far, and rows that come later no longer add
        // to it. The result thus doesn't depend on whether it is read before or after the sights.
        if (isControl) place = {{row.place.x, row.place.y, std::isfinite(row.place.z) ? row.place.z : 0}, 1, true};
        else if (!place.isKnown) {
            place.sum.x += row.place.x;
            place.sum.y += row.place.y;
            ++place.count;
        }
    }
    const SpatialReference &own = points.table().schema().reference, &map = table.table().schema().reference;
    std::optional<Projection> toLinks;
    // Unless both references are known, the lines are written with the coordinates of the tie
    // points.
    if (own.isKnown() && map.isKnown()) toLinks.emplace(own.withVertical(0), map);
    TableChange transaction(table);
    for (auto rows = points.search(usedPoints); rows.nextRecord(row);) {
        status.FireSteps();
        const auto found = places.find(row.point);
        if (row.isGround() || !std::isfinite(row.place.x) || found == places.end()) continue;
        const auto& [sum, count, known] = found->second;
        // The mean of a single place is that place, and the link would have no length. A control
        // point is enough by itself.
        if (!known && count < 2) continue;
        Link link{row.image, row.point, row.score, rows.id(), {.kind = ShapeKind::line}};
        // From the place that this image gives to the common one: places at x = 10 and 14 have
        // their mean at 12, so one line leads from 10 to 12 and the other from 14 to 12.
        link.line.addPart(std::array<Coord, 2>{{{row.place.x, row.place.y}, {sum.x / count, sum.y / count}}});
        link.line.z = {std::isfinite(row.place.z) ? row.place.z : 0, sum.z};
        if (toLinks) projectPoints(link.line, *toLinks);
        table.insert(link);
    }
    transaction.commit();
}

// First picks the nearest point for each camera and gathers the area they span, then reads the
// ground once for that area, and last writes the points that have a height.
void addElevationControl(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* points, IUnknown* elevation,
                         double accuracy) {
    PointTable table(points, {"ImageID", "PointID", "Type", "Status", "V1", "V2"});
    const SpatialReference& pointReference = table.table().schema().reference;
    const CatalogImages images(source, filter);
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    // When a point is chosen again, the row of the first image stays.
    std::map<int32_t, PointRow> chosenPoints;  // by point, as two images may choose the same
    Box2 area;
    std::optional<double> unit;  // of heights, the same for all cameras of a block
    for (const CatalogImage& image : images) {
        status.FireSteps();
        const auto dataset = image.dataset();
        // The view is made in the reference of the points, so that the camera's centre and their
        // places can be subtracted. An image without a dataset gets an empty view, which has no
        // pose and is skipped.
        const SensorView view = dataset ? SensorView(dataset.get(), pointReference) : SensorView();
        const auto pose = view.pose();
        if (!pose) continue;
        if (!unit) unit = view.heightUnit();
        // Turns differences on the map into lengths on the ground. In degrees at a latitude of 60,
        // a step in longitude is only half as long as one in latitude, and the wrong point could
        // seem nearest.
        const Coord length = groundUnits(pointReference, {pose->centre[0], pose->centre[1]});
        double leastDistance = INFINITY;
        PointRow nearestPoint;
        // A point whose place is NAN never becomes the nearest, as its distance isn't less than
        // any other.
        for (PointRow& row : table.allRecords({.where = ofImage(image.id).where + " AND Type = 1 AND Status <> 0"}))
            if (const double d =
                    std::hypot((row.place.x - pose->centre[0]) * length.x, (row.place.y - pose->centre[1]) * length.y);
                d < leastDistance) {
                leastDistance = d;
                nearestPoint = std::move(row);
            }
        if (std::isfinite(leastDistance)) {
            area.add(Coord{nearestPoint.place.x, nearestPoint.place.y});
            chosenPoints.emplace(nearestPoint.point, nearestPoint);
        }
    }
    // `unit` is set by the first camera with a pose, so without it there was none. Cameras whose
    // images merely have no usable points end in the quiet return below.
    if (!unit || table.table().count() == 0) fail(E_INVALIDARG, "No image of a frame camera has tie points.");
    if (chosenPoints.empty()) return;

    const Ref<ISpatialReference> map = newReference(pointReference);
    std::shared_ptr<const Ground> ground;
    if (elevation) {
        // A hundredth of the longer side, so 4 for an area of 400 by 300. The tiny least value
        // keeps the area from being empty when there is only one point.
        const double margin = std::max({area.width(), area.height(), 1e-6}) * 0.01;
        ground = Ground::readArea(rasterBehind(Variant(Ref(elevation))).get(), area.grown(margin, margin), {},
                                  map.get(), {.unit = *unit});
    }
    // Takes the height from the given elevation, or asks the elevation manager if there is none.
    // The manager's value is divided by the unit, so 30.48 at a unit of 0.3048 becomes 100; the
    // ground was told the unit when it was read.
    const auto heightAt = [&](const WKSPointZ& place) {
        if (ground) return ground->heightAt({place.x, place.y});
        const auto point = newPoint({place.x, place.y}, 0.0);
        check(point.query<IGeometry>()->putref_SpatialReference(map.get()));
        double z = noHeight;
        return create<IElevationManager>(classes::ElevationManager)->GetZ(point.get(), &z) == S_OK ? z / *unit
                                                                                                   : noHeight;
    };
    // Only the height of the point was measured, not its place. Adjustments recognise this by an accuracy in plan of -1
    // beside a known one in height, else by -2.
    const double alongGround = accuracy > 0 ? -1 : -2;
    TableChange transaction(table);
    for (const auto& [id, row] : chosenPoints)
        if (const double z = heightAt(row.place); isHeight(z))
            table.insert({.point = id,
                          .type = controlPoint,
                          .place = {row.place.x, row.place.y, z},
                          .v1 = alongGround,
                          .v2 = accuracy});
    transaction.commit();
}

}  // namespace vexa
