/*
 * Leads map coordinates back to the cells of a source, and extents and cell sizes forward to the
 * map. The constructor settles the references, builds the projection between them if they differ,
 * and prepares the transform; only then can divide split it into stretches and findTurn measure
 * the first of these in cells. Places are changed in place, from the map towards the cells: first
 * by the projection, then by the stretches from last to first, each in reverse. At the end,
 * columns are brought into the turn around the source.
 */
#include "pixel/map_way.h"

#include <vexa/camera.h>
#include <vexa/xforms.h>

#include "pixel/sensor_heights.h"
#include "platform/com/error.h"
#include "platform/geometry/extent_through.h"

#include <algorithm>
#include <cmath>

namespace vexa {

namespace {

// Video cameras must read the ground around them in advance; otherwise they find no ground.
void makeReady(IGeodataXform* xform) {
    // The position 0, 0 only serves to ask whether there is terrain; the height itself isn't used.
    double z = 0;
    if (queryAs<ICameraXform2>(xform) && queryAs<ISensorXform2>(xform)->GetNearestZ(0, 0, &z) == E_NO_TERRAIN)
        check(queryAs<IRasterXform>(xform)->Prepare(0, 0, 0, nullptr));
}

// Changes the places where they are, by passing them as WKSPoints. The assertion compares only the
// sizes; the order of x and y must match as well. The result is returned unchecked, because divide
// and findTurn carry on after a failure.
HRESULT move(IGeodataXform& step, vexaTransformDirection direction, std::span<Coord> places) {
    static_assert(sizeof(Coord) == sizeof(WKSPoint));
    return step.Transform(direction, static_cast<int32_t>(places.size()), reinterpret_cast<WKSPoint*>(places.data()));
}

// The steps of a chain. A chain that still waits for elevations is a single step, because it changes nothing without
// them.
std::vector<Ref<IGeodataXform>> membersOf(const Ref<IGeodataXform>& xform) {
    const auto chain = xform.query<ICompositeXform>();
    VARIANT_BOOL waits = VARIANT_FALSE;
    if (const auto sensor = chain.query<ISensorXform>()) check(sensor->get_RequireDEM(&waits));
    // No transform gives no steps, and a transform that isn't a chain is its own single step.
    if (!chain || waits) return xform ? std::vector{xform} : std::vector<Ref<IGeodataXform>>();
    int32_t count = 0;
    check(chain->get_Count(&count));
    std::vector<Ref<IGeodataXform>> members(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) check(chain->get_Xform(i, members[static_cast<size_t>(i)].out()));
    return members;
}

// A test for projections that may return places which belong to other coordinates.
std::optional<ReturnTest> testBetween(const SpatialReference& side, const SpatialReference& map) {
    // An unknown map reference gives no test. Otherwise one is made if the side is projected or
    // the map's own test says that it is needed.
    if (!map.isKnown()) return std::nullopt;
    const ReturnTest test(map);
    return side.isProjected() || test.isNeeded() ? std::optional(test) : std::nullopt;
}

// Sets places to not-a-number if they don't lead back to where they came from. `move` transforms places to the source,
// or back.
template<class Move>
void moveWithReturnTest(const std::optional<ReturnTest>& test, std::span<Coord> places, Move&& move) {
    if (!test) return move(places, false);
    // The original places must be copied first, since the move overwrites them. A test costs a
    // second transformation, in the other direction.
    const std::vector<Coord> wanted(places.begin(), places.end());
    move(places, false);
    std::vector<Coord> back(places.begin(), places.end());
    move(back, true);
    test->apply(wanted, back, places);
}

bool dependsOnHeights(const Ref<IGeodataXform>& step) { return !!elevationOf(step.get()); }

// Global grids from 0 to 360 degrees often name no reference. A grid that fits into degrees is then taken for one;
// pixel coordinates aren't.
bool mayBeDegrees(const GridGeometry& grid, const SpatialReference& map) {
    // Allows one cell too many, as in grids whose outer cells are centred on the limits. With
    // cells of one degree, an extent from -0.5 to 360.5 has a width of 361 - 1 = 360 and passes;
    // 1000 pixels of size 1 give 999 and don't.
    if (!map.isGeographic()) return false;
    const double unit = map.degreesPerUnit(), beyond = grid.cellWidth;
    const Box2 extent = grid.extent();
    return extent.width() - beyond <= 360 / unit && extent.yMin + grid.cellHeight >= -90 / unit &&
           extent.yMax - grid.cellHeight <= 90 / unit;
}

// Sensor models accept a longitude in any turn.
bool acceptsAnyTurn(const Ref<IGeodataXform>& step) { return !!step.query<ISensorXform>(); }

}  // namespace

// The last reference named by the transform wins; `own` holds where there is no transform or it
// names none.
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
    // If either reference is unknown or both are the same, there is no projection, and places are
    // passed on unchanged.
    if (side_.isKnown() && map_.isKnown() && !side_.sameAs(map_))
        toSource_ = CoordinateChain(map_, side_, transformations_.get());
    if (toSource_) test_ = testBetween(side_, map_);
    // This makes the grid periodic in findTurn: in a grid from 0 to 360 with cells of one degree,
    // the longitude -10 leads to column 350.
    if (!side_.isKnown() && !xform_ && mayBeDegrees(grid_, map_)) side_ = map_;
    // Has to come before divide, which sends the source's middle through the steps.
    makeReady(xform_.get());
    smooth_ = !xform_ || std::ranges::none_of(stepsOf(*xform_), dependsOnHeights);
    divide();
    findTurn();
}

// Each projection closes the stretch before it and becomes the first step of the next. A shift, a
// projection and a second shift give two stretches: the first shift alone, then the other two.
// There is always at least one stretch, possibly without steps, which findTurn relies on.
void MapWay::divide() {
    const std::vector<Ref<IGeodataXform>> members = membersOf(xform_);
    Stretch stretch;
    const auto end = [&](size_t count, const SpatialReference& reference) {
        std::vector<Ref<IGeodataXform>> last;
        if (!stretch.steps.empty()) last = stepsOf(*stretch.steps.back());
        if (reference.isGeographic() && (last.empty() || !acceptsAnyTurn(last.back()))) {
            // The middle is sent through all steps from the cells up to here, not just those of
            // this stretch. If that fails, turn stays 0 and longitudes aren't moved.
            stretch.middle = grid_.extent().centre();
            for (size_t i = 0; i < count; ++i)
                if (failed(move(*members[i], TransformForward, {&stretch.middle, 1}))) stretch.middle.x = NAN;
            if (std::isfinite(stretch.middle.x)) stretch.turn = 360 / reference.degreesPerUnit();
        }
        stretches_.push_back(std::exchange(stretch, {}));
    };
    for (size_t i = 0; i < members.size(); ++i) {
        if (const auto projection = members[i].query<ICoordinateXform2>()) {
            Ref<ISpatialReference> input;
            check(projection->get_InputSpatialReference(input.out()));
            end(i, systemOf(input.get()));
            // Set after `end` has emptied the stretch, so that the test belongs to the projection
            // added below as its first step.
            stretch.test = testBetween(systemOf(input.get()), referenceBehind(members[i].get(), {}));
        }
        stretch.steps.push_back(members[i]);
    }
    end(members.size(), side_);
}

// Finds how many columns make a whole turn of longitude, if the cells are evenly spaced in degrees, rotated or not. For
// a rotated source, columns tell better than longitudes where it begins and ends.
void MapWay::findTurn() {
    const auto& [steps, turn, middle, test] = stretches_.front();
    const auto hasSensor = [](const auto& step) { return std::ranges::any_of(stepsOf(*step), acceptsAnyTurn); };
    if (turn == 0 || std::ranges::any_of(steps, hasSensor)) return;
    // Without steps the cells are in degrees themselves: cells of half a degree give 720 columns.
    if (steps.empty()) {
        turn_ = turn / grid_.cellWidth;
        return;
    }
    // Two groups of places, each a turn apart. The second lies off the middle, so that uneven
    // spacing shows as a different distance.
    const double x = middle.x + turn / 8, y = middle.y + turn / 32;
    Coord p[] = {{middle.x - turn, middle.y}, middle, {middle.x + turn, middle.y}, {x, y}, {x + turn, y}};
    for (size_t i = steps.size(); i-- > 0;)
        if (failed(move(*steps[i], TransformReverse, p))) return;
    for (Coord& place : p) place = grid_.cellsAt(place);
    const Coord one{p[2].x - p[1].x, p[2].y - p[1].y};
    const auto isOne = [&](Coord a, Coord b) { return std::hypot(b.x - a.x - one.x, b.y - a.y - one.y) < 0.01; };
    // A turn must be the same number of cells everywhere, to 0.01 of a cell, and run more along
    // the columns than the rows.
    if (!isOne(p[0], p[1]) || !isOne(p[3], p[4]) || std::abs(one.x) <= std::max(std::abs(one.y), 1.0)) return;
    turn_ = std::abs(one.x);
    // turn_ is made positive, so the rise changes its sign along with it: a turn of -720 columns
    // and 5 rows becomes 720 columns and -5 rows.
    rise_ = std::abs(one.y) < 0.01 ? 0 : std::copysign(one.y, one.x * one.y);
}

// Moves longitudes to within half a turn of the middle, then undoes the steps from the last to the
// first. The test applies to step 0 alone, the projection.
void MapWay::Stretch::toCells(std::span<Coord> places) const {
    if (steps.empty()) return;
    if (turn > 0)
        for (Coord& place : places) place.x -= std::round((place.x - middle.x) / turn) * turn;
    for (size_t i = steps.size(); i-- > 0;)
        moveWithReturnTest(i == 0 ? test : std::nullopt, places, [&](std::span<Coord> all, bool back) {
            check(move(*steps[i], back ? TransformForward : TransformReverse, all));
        });
}

void MapWay::toTransform(std::span<Coord> places) const {
    if (toSource_)
        moveWithReturnTest(test_, places, [&](std::span<Coord> all, bool back) {
            toSource_->apply(back ? TransformReverse : TransformForward, all);
        });
}

void MapWay::throughTransform(std::span<Coord> places) const {
    for (size_t i = stretches_.size(); i-- > 0;) stretches_[i].toCells(places);
    // The first column of the turn around the source: 100 columns and a turn of 360 give 50 - 180
    // = -130. Column 300 is then one turn too far and becomes -60. In a rotated source, each turn
    // taken off changes the row as well.
    const double first = grid_.columns / 2.0 - turn_ / 2;
    for (Coord& place : places) {
        place = grid_.cellsAt(place);
        if (!(turn_ > 0)) continue;
        const double turns = std::floor((place.x - first) / turn_);
        place.x -= turns * turn_;
        place.y -= turns * rise_;
    }
}

Box2 MapWay::toMap(const Box2& area) const {
    const Box2 box = xform_ ? extentThrough(*xform_, area) : area;
    return toSource_ ? CoordinateChain(side_, map_, transformations_.get()).apply(TransformForward, box) : box;
}

// The transform needs the area in source coordinates, but the projection needs it behind the
// transform. The box is therefore moved on between the two.
std::pair<double, double> MapWay::toMap(double width, double height, const Box2& area) const {
    Box2 box = area;
    if (xform_) {
        const Ref<IEnvelope> envelope = newEnvelope(box);
        check(xform_->TransformCellsize(TransformForward, &width, &height, envelope.get()));
        if (toSource_) box = extentThrough(*xform_, box);
    }
    if (toSource_ && !ProjectCellSize(width, height, side_, map_, box))
        fail(E_FAIL, "The cell size can't be brought into the raster's reference.");
    return {width, height};
}

}  // namespace vexa
