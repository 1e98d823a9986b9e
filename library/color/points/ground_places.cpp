/*
 * Chooses the places when it is constructed: tie points are reduced to one for each cell, and
 * those with heights also serve to interpolate where the raster has none. After that, `placesIn`
 * only looks up cells, so it can be asked for one area after another.
 */
#include "color/points/ground_places.h"

#include "color/survey.h"
#include "platform/geometry/projection.h"
#include "registration/base/point_table.h"

namespace vexa {

GroundPlaces::GroundPlaces(const Box2& area, double spacing, double heightSpacing, const SpatialReference& map,
                           const GroundHints& hints)
    : area_(area), spacing_(spacing) {
    // Comes first, as the interpolation below is built from these points.
    if (hints.tiePoints) takeTiePoints(hints.tiePoints.get(), map);
    if (hints.heights)
        ground_ = Ground::readArea(hints.heights.get(), area, {heightSpacing, heightSpacing}, newReference(map).get(),
                                   hints.scale);
    // Without any height in the whole area, the lowest one isn't a height either.
    if (ground_ && !isHeight(ground_->minHeight()))
        throw NotCorrected("The heights are of other places than the images. Color correction will not be applied.");
    Shape knownPoints{.kind = ShapeKind::multipoint};
    for (const auto& [cell, at] : tiePoints_)
        if (isHeight(at.z)) {
            knownPoints.points.push_back({at.x, at.y});
            knownPoints.z.push_back(at.z);
        }
    if (!knownPoints.points.empty()) heightsBetween_.emplace(knownPoints);
}

// The raster takes precedence, and gaps in it are filled from tie points. Without either, the
// result is `noHeight`.
double GroundPlaces::heightAt(Coord place) const {
    const double height = ground_ ? ground_->heightAt(place) : noHeight;
    return isHeight(height) || !heightsBetween_ ? height : heightsBetween_->valueAt(place);
}

// Takes at most one tie point for each cell: the one that most images see, and among these the one nearest to the
// centre of the cell.
void GroundPlaces::takeTiePoints(ITable* table, const SpatialReference& map) {
    constexpr double mostError = 1.8;  // pixels
    const SolutionPointTable rows(table, {"ImageID", "PointID", "Type", "Status"});
    struct Sights {
        int32_t images = 0;
        WKSPointZ place{NAN, NAN, NAN};
    };
    std::map<int32_t, Sights> points;
    SolutionPointRow row;
    for (auto all = rows.search(); all.nextRecord(row);) {
        if (row.image < 0 || row.point < 0 || row.status != 1) continue;
        // Residuals count for tie points only; ground points are kept whatever theirs are.
        if (!row.isGround() && (std::fabs(row.xResidual) > mostError || std::fabs(row.yResidual) > mostError)) continue;
        Sights& point = points[row.point];
        if (!row.isGround()) ++point.images;
        // The place of a ground point replaces any other. Otherwise the first row of a point
        // decides.
        if (row.isGround() || std::isnan(point.place.x)) point.place = row.place;
    }
    const Projection projection(rows.table().schema().reference, map);
    struct Best {
        int32_t images = 0;
        double distance = 0;
    };
    std::map<Cell, Best> bestPoints;
    for (const auto& [id, point] : points) {
        // An unknown height is projected as 0, but stored as `noHeight` below.
        double height = isHeight(point.place.z) ? point.place.z : 0;
        Coord position{point.place.x, point.place.y};
        projection.apply({&position, 1}, &height);
        // Written as a negation so that positions that are not-a-number are dropped, too. What
        // remains isn't left of or below the area, so the casts below round down.
        if (point.images < 2 || !(position.x >= area_.xMin && position.x < area_.xMax && position.y >= area_.yMin &&
                                  position.y < area_.yMax))
            continue;
        // With xMin 1000 and a spacing of 50, x = 1120 is in column 2, whose middle is at 1125.
        const Cell cell{static_cast<int64_t>((position.x - area_.xMin) / spacing_),
                        static_cast<int64_t>((position.y - area_.yMin) / spacing_)};
        const Coord middle = middleOf(cell);
        const Best own{point.images, std::hypot(position.x - middle.x, position.y - middle.y)};
        const auto [known, isNew] = bestPoints.try_emplace(cell, own);
        // Three images win over two even if farther from the middle. With equal images and
        // distance, the point with the lower ID stays, as it came first.
        if (!isNew && (own.images < known->second.images ||
                       (own.images == known->second.images && own.distance >= known->second.distance)))
            continue;
        known->second = own;
        tiePoints_[cell] = {position.x, position.y, isHeight(point.place.z) ? height : noHeight};
    }
}

std::vector<GroundPlaces::Place> GroundPlaces::placesIn(const Box2& area) const {
    std::vector<Place> places;
    // Rounds down also for areas that begin before the grid: -0.4 belongs to cell -1, while a cast
    // would give 0.
    const auto first = [&](double from) { return static_cast<int64_t>(std::floor(from / spacing_)); };
    for (int64_t row = first(area.yMin - area_.yMin); row <= first(area.yMax - area_.yMin); ++row)
        for (int64_t column = first(area.xMin - area_.xMin); column <= first(area.xMax - area_.xMin); ++column) {
            Place place{{column, row}};
            if (const auto found = tiePoints_.find(place.cell); found != tiePoints_.end()) {
                place.position = found->second;
                place.isTiePoint = true;
            } else {
                const Coord middle = middleOf(place.cell);
                place.position = {middle.x, middle.y, heightAt(middle)};
            }
            // Cells at the border reach beyond the area, so their places may lie outside. The
            // neighbouring area then returns them.
            if (place.position.x > area.xMin && place.position.x < area.xMax && place.position.y > area.yMin &&
                place.position.y < area.yMax)
                places.push_back(place);
        }
    return places;
}

}  // namespace vexa
