/*
 * Measures how well tie points cover images: findCoverage writes a row for each image that has a
 * footprint, findPairCoverage one for each group of overlapping images it keeps. The first divides
 * the area of the convex hull of an image's points by the area of the image. The second gathers
 * the sights by image, grows groups from one image at a time and counts the points that are seen
 * again within a group. Both bring shapes into the output table's own reference before they insert
 * them, and both commit their TableChange last, so that a failure on the way never reaches the
 * commit.
 */
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "registration/base/catalog_images.h"
#include "registration/base/mask_areas.h"
#include "registration/base/overlaps.h"
#include "registration/base/point_table.h"
#include "registration/orientation/operations.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace vexa {
namespace {

struct Coverage {
    int32_t image = 0;
    double share = 0;
    // The first counts rows with a finite place, the second rows with more than two rays even if
    // they have no place, so manyRays can be the larger one.
    int32_t points = 0, manyRays = 0;
    Shape area;
    void fields(auto& a) {
        a("ImageID", image);
        a("Coverage", share);
        a("Count", points);
        a("Multirays", manyRays);
        a("Shape", area);
    }
};

struct Common {
    int32_t image = 0;
    std::string otherIDs, id;
    int32_t count = 0;
    // Both stay null, and the share stays NaN, when there is no table of tie points; a measured
    // absence of points is a 0 instead.
    std::optional<int32_t> points, manyRays;
    double share = NAN;
    int32_t mask = 2;  // marks areas where images count, as in tables of masks
    Shape area;
    void fields(auto& a) {
        a("ImageID", image);
        a("ImageID2", otherIDs);
        a("ID", id);
        a("Count", count);
        a("PointCount", points);
        a("PointCoverage", share);
        a("Multirays", manyRays);
        a("Mask", mask);
        a("Shape", area);
    }
};

struct Seen {
    int32_t image = 0, point = 0, rays = 0;
    WKSPointZ place{NAN, NAN, NAN};
    void fields(auto& a) { a("ImageID", image), a("PointID", point), a("Rays", rays), a("Shape", place); }
};
struct Sight {
    int32_t point;
    bool manyRays;
    Coord place;  // on the points' own map
};
// Groups all sights by image in one pass, as there are thousands of areas to ask about.
std::unordered_map<int32_t, std::vector<Sight>> sightsIn(const PointTable& points, RasterStatusHelper& status) {
    std::unordered_map<int32_t, std::vector<Sight>> sightsByImage;
    auto rows = Records<Seen>(points.table()).search({.where = "Status = 1 AND ImageID > 0"});
    for (Seen seen; rows.nextRecord(seen);) {
        status.FireSteps(0);
        // A sight without a place couldn't be tested against an area later. Three rays set
        // manyRays, two don't.
        if (std::isfinite(seen.place.x))
            sightsByImage[seen.image].push_back({seen.point, seen.rays > 2, {seen.place.x, seen.place.y}});
    }
    return sightsByImage;
}

// Returns the shape unchanged if it is empty, if either reference is unknown or if both are the
// same, so callers needn't test for these cases.
Shape projectedShape(Shape shape, const SpatialReference& from, const SpatialReference& to) {
    if (shape.isEmpty() || !from.isKnown() || !to.isKnown() || from == to) return shape;
    return projected(shape, Projection(from, to));
}

// Gives an empty shape for fewer than three points and also for points on one line, whose hull
// isn't a polygon. Callers test isEmpty rather than count points.
Shape hullOf(std::vector<Coord> points) {
    if (points.size() < 3) return {};
    Shape hull = convexHullOf({.kind = ShapeKind::multipoint, .points = std::move(points)});
    return hull.kind == ShapeKind::polygon ? hull : Shape();
}

}  // namespace

void findCoverage(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* coverage) {
    const CatalogImages images(source, filter);
    const PointTable points(tiePoints, {"ImageID"});
    Records<Coverage> table(coverage, {"ImageID", "Coverage", "Count", "Multirays"});
    const SpatialReference &map = points.table().schema().reference, &ownReference = table.table().schema().reference;
    const bool hasPlaces = points.has("V1") && points.has("V2");
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()), messageText(message::analyzingControlPoints));
    TableChange transaction(table);
    for (const CatalogImage& image : images) {
        status.FireSteps();
        // Without a footprint an image gets no row, whereas an image without points gets a row of
        // zeros.
        if (image.footprint.isEmpty()) continue;
        Coverage imageCoverage{.image = image.id};
        std::vector<Coord> onMap, inImage;
        for (const PointRow& row : points.allRecords({.where = ofImage(image.id).where + " AND Status > 0"})) {
            if (std::isfinite(row.place.x)) onMap.push_back({row.place.x, row.place.y});
            // The sum is finite only if both values are, so one test covers the two.
            if (std::isfinite(row.v1 + row.v2)) inImage.push_back({row.v1, row.v2});
            imageCoverage.manyRays += row.rays > 2;
        }
        imageCoverage.points = static_cast<int32_t>(onMap.size());
        // The stored area is in the table's reference, but the share is taken in the reference of
        // the footprints, since both areas of a ratio need the same units.
        if (const Shape hull = hullOf(std::move(onMap)); !hull.isEmpty()) {
            imageCoverage.area = projectedShape(hull, map, ownReference);
            imageCoverage.share = areaOf(projectedShape(hull, map, images.reference())) / areaOf(image.footprint);
        }
        // Photos aren't true to scale on the map, so their share is measured in the image's own pixels.
        if (const Shape hull = hasPlaces && imageCoverage.points > 2 ? hullOf(std::move(inImage)) : Shape();
            !hull.isEmpty())
            if (const SensorView view = image.view(); view.frame() && view.columns() > 0)
                imageCoverage.share = areaOf(hull) / (static_cast<double>(view.columns()) * view.rows());
        table.insert(imageCoverage);
    }
    transaction.commit();
}

void findPairCoverage(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* coverage,
                      const PairCoverageOptions& options) {
    const CatalogImages images(source, filter);
    Records<Common> table(coverage, {"ImageID", "ImageID2", "Count", "PointCount"});
    std::optional<PointTable> points;
    if (tiePoints) points.emplace(tiePoints, std::initializer_list<const char*>{"ImageID", "PointID"});
    RasterStatusHelper status(job.cancel);
    const auto sights = points ? sightsIn(*points, status) : std::unordered_map<int32_t, std::vector<Sight>>();
    const MaskAreas mask = MaskAreas::of(options.mask, options.maskFilter, images.reference());
    const SpatialReference& ownReference = table.table().schema().reference;

    // From here on an image is known by its position in byID, which areas, overlaps and
    // Region::images share. The pointers lead into images, which has to outlive them.
    std::vector<const CatalogImage*> byID;
    for (const CatalogImage& image : images) byID.push_back(&image);
    std::ranges::sort(byID, {}, [](const CatalogImage* image) { return image->id; });
    std::vector<Shape> areas;
    for (const CatalogImage* image : byID)
        areas.push_back(options.mask ? mask.clip(image->footprint) : image->footprint);
    const Overlaps overlaps(areas);

    struct Region {
        Shape area;
        std::vector<size_t> images;
    };
    // Writes one row for a group of at least two images. Images 5, 7 and 9 give ImageID 5,
    // ImageID2 "7,9" and ID "5.7.9".
    const auto tell = [&](const Region& region) {
        Common row{.image = byID[region.images[0]]->id, .count = static_cast<int32_t>(region.images.size())};
        for (size_t i = 1; i < region.images.size(); ++i)
            row.otherIDs += (i > 1 ? "," : "") + std::to_string(byID[region.images[i]]->id);
        row.id = std::to_string(row.image) + "," + row.otherIDs;
        std::ranges::replace(row.id, ',', '.');
        row.area = projectedShape(region.area, images.reference(), ownReference);
        if (points) {
            const Box2 box = extentOf(region.area);
            const SpatialReference& map = points->table().schema().reference;
            // Sights are on the points' map, so the region's box is brought there once instead of
            // projecting each sight. It is enlarged by a tenth of its size first, which lets
            // points just outside the region count too.
            const Box2 extentAround = extentOf(
                projectedShape(polygonOf(box.grown(0.1 * box.width(), 0.1 * box.height())), images.reference(), map));
            std::unordered_set<int32_t> visiblePoints;
            std::vector<Coord> again;
            int32_t manyRays = 0;
            // The first sight of a point only enters the set and a further one is counted. For a
            // pair with one sight per image, that gives the number of points that both images see.
            for (const size_t image : region.images)
                if (const auto found = sights.find(byID[image]->id); found != sights.end())
                    for (const Sight& sight : found->second)
                        if (extentAround.contains(sight.place) && !visiblePoints.insert(sight.point).second) {
                            again.push_back(sight.place);
                            manyRays += sight.manyRays;
                        }
            row.points = static_cast<int32_t>(again.size());
            row.manyRays = manyRays;
            const Shape hull = projectedShape(hullOf(std::move(again)), map, ownReference);
            // The hull can reach beyond the region because of the enlarged box, hence the limit of
            // 1.
            row.share = std::min(1.0, areaOf(hull) / areaOf(row.area));
        }
        table.insert(row);
    };

    status.FireStart(static_cast<int64_t>(byID.size()));
    TableChange transaction(table);
    for (size_t i = 0; i < byID.size(); ++i) {
        status.FireSteps();
        const double area = areaOf(areas[i]);
        if (!(area > 0)) continue;
        constexpr size_t most = 5000;  // hundreds of images may lie on top of each other
        // Region 0 is the image alone, from which the groups grow. If A, B and C all overlap, B
        // adds AB, then C adds AC and ABC; BC follows when B is the starting image.
        std::vector<Region> regions{{areas[i], {i}}};
        for (const size_t other : overlaps.areasNear(extentOf(areas[i]), i + 1)) {
            // The overlap is measured against the smaller of the starting image and the new one,
            // not against the group's area. With areas of 100 and 40, a common area of 10 counts
            // as 0.25.
            const double smaller = std::min(area, areaOf(areas[other]));
            // The size is read before the loop, so that groups added for this image aren't
            // intersected with it again. Once there are 5000 regions, no more are added for this
            // starting image.
            for (size_t r = 0, before = regions.size(); r < before && regions.size() < most; ++r) {
                if (static_cast<int32_t>(regions[r].images.size()) >= options.maximumImages) continue;
                // Makes a new shape and leaves the old region in place, because the smaller group
                // gets a row of its own.
                Shape common = intersectionOf(regions[r].area, areas[other]);
                if (const double size = areaOf(common); !(size > 0) || !(size / smaller > options.minimumOverlap))
                    continue;
                Region region{std::move(common), regions[r].images};
                region.images.push_back(other);
                regions.push_back(std::move(region));
                if (r % 100 == 99 && status.IsCancelled()) fail(E_ABORT);
            }
        }
        // Runs from the last region down to 1 and leaves out region 0, which is a single image and
        // would give an empty ImageID2.
        for (size_t r = regions.size(); --r > 0;) {
            if (r % 100 == 0 && status.IsCancelled()) fail(E_ABORT);
            tell(regions[r]);
        }
    }
    transaction.commit();
}

}  // namespace vexa
