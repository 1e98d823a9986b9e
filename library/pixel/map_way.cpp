#include "pixel/map_way.h"

#include <vexa/camera.h>

#include "platform/com/error.h"
#include "platform/geometry/extent_through.h"

#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

namespace vexa {

namespace {

// Cameras for video read the ground around them beforehand, and without it see none.
void makeReady(IGeodataXform* xform) {
    double z = 0;
    if (queryAs<ICameraXform2>(xform) && queryAs<ISensorXform2>(xform)->GetNearestZ(0, 0, &z) == E_NO_TERRAIN)
        check(queryAs<IRasterXform>(xform)->Prepare(0, 0, 0, nullptr));
}

}  // namespace

SpatialReference referenceBehind(IGeodataXform* xform, const SpatialReference& own) {
    if (!xform) return own;
    const SpatialReference side = systemOf(lastReferenceOf(*xform).get());
    return side.isKnown() ? side : own;
}

MapWay::MapWay(const GridGeometry& grid, const SpatialReference& own, Ref<IGeodataXform> xform,
               const SpatialReference& map, Ref<IGeoTransformationOperationSet> transformations)
    : grid_(grid),
      side_(referenceBehind(xform.get(), own).withVertical(0)),  // pixels have no height
      map_(map.withVertical(0)),
      xform_(std::move(xform)),
      transformations_(std::move(transformations)) {
    if (side_.isKnown() && map_.isKnown() && !side_.sameAs(map_))
        toSource_ = CoordinateChain(map_, side_, transformations_.get());
    makeReady(xform_.get());
    if (!xform_ && own.isGeographic()) turn_ = 360 / own.degreesPerUnit() / grid.cellWidth;
}

// Far from where a projection is meant to be used, it may answer with a place that belongs to another one: only what leads
// back again is true. Between two datums the way back may be another one, some hundred metres apart.
void MapWay::project(std::span<Coord> places) const {
    const std::vector<Coord> wanted(places.begin(), places.end());
    toSource_->apply(TransformForward, places);
    if (!side_.isProjected()) return;
    std::vector<Coord> back(places.begin(), places.end());
    toSource_->apply(TransformReverse, back);
    const double unit = map_.isGeographic() ? map_.degreesPerUnit() : 0;
    for (size_t i = 0; i < back.size(); ++i) {
        double x = std::abs(back[i].x - wanted[i].x);
        const double y = std::abs(back[i].y - wanted[i].y);
        if (unit > 0)  // all longitudes are one at a pole
            x = std::abs(std::remainder(x * unit, 360)) * std::cos(wanted[i].y * unit * std::numbers::pi / 180);
        const double most = unit > 0 ? 0.01 : 1000 / map_.unitFactor();
        if (!(x < most && y < most))
            places[i] = {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::quiet_NaN()};
    }
}

void MapWay::toCells(std::span<Coord> places) const {
    if (toSource_) project(places);
    if (xform_) {
        static_assert(sizeof(Coord) == sizeof(WKSPoint));
        check(xform_->Transform(TransformReverse, static_cast<int32_t>(places.size()),
                                reinterpret_cast<WKSPoint*>(places.data())));
    }
    const double first = grid_.columns / 2.0 - turn_ / 2;
    for (Coord& place : places) {
        place = grid_.cellsAt(place);
        if (turn_ > 0) place.x -= std::floor((place.x - first) / turn_) * turn_;
    }
}

Box2 MapWay::toMap(const Box2& area) const {
    const Box2 box = xform_ ? extentThrough(*xform_, area) : area;
    return toSource_ ? CoordinateChain(side_, map_, transformations_.get()).apply(TransformForward, box) : box;
}

std::pair<double, double> MapWay::toMap(double width, double height, const Box2& area) const {
    Box2 box = area;
    if (xform_) {
        const Ref<IEnvelope> envelope = newEnvelope(box);
        check(xform_->TransformCellsize(TransformForward, &width, &height, envelope.get()));
        box = extentThrough(*xform_, box);
    }
    if (toSource_ && !ProjectCellSize(width, height, side_, map_, box))
        fail(E_FAIL, "The cell size can't be brought into the raster's reference.");
    return {width, height};
}

}  // namespace vexa
