/*
 * Builds a chain of no, one or three steps between two references and runs points or boxes through
 * it in either direction. The constructor chooses the steps; the point version of `apply` walks
 * them and then wraps longitudes on the side where the points arrive. The box version projects the
 * box directly and uses the point version only to correct the result for a chosen datum
 * transformation.
 */
#include "pixel/coordinate_chain.h"

#include "platform/com/error.h"
#include "platform/geometry/transformation_choice.h"

namespace vexa {

CoordinateChain::CoordinateChain(ISpatialReference* from, ISpatialReference* to, IGeoTransformationOperationSet* set) {
    const ReferenceState source = referenceOf(from), target = referenceOf(to);
    source_ = {source.system, source.leftLongitude};
    target_ = {target.system, target.leftLongitude};
    // With an unknown system on either side the chain stays empty and returns points unchanged.
    if (!source.system.isKnown() || !target.system.isKnown()) return;
    vexaTransformDirection direction = TransformForward;
    Ref<IDatumTransformation> chosen;
    const Ref<IGeoTransformationOperationSet> choices = set ? Ref(set) : presentTransformations(nullptr);
    check(choices->Find(from, to, &direction, chosen.out()));
    const DatumTransformation datums = chosen ? transformationOf(chosen.get()) : DatumTransformation();
    // A chosen transformation that is the best one everywhere needs no steps of its own, as the
    // plain projection below covers it. Any other is placed between two projections, which lead to
    // and from its own systems; these swap roles when it is used in reverse.
    if (chosen && !isBestEverywhere(datums)) {
        const bool forward = direction == TransformForward;
        steps_.push_back({Projection(source.system, forward ? datums.source() : datums.target())});
        steps_.push_back({{}, datums, direction});
        steps_.push_back({Projection(forward ? datums.target() : datums.source(), target.system)});
    } else if (!source.system.sameAs(target.system) || source.leftLongitude != target.leftLongitude) {
        // Equal systems with different left longitudes need this step too, since `apply` wraps
        // only if there are steps.
        steps_.push_back({Projection(source.system, target.system)});
    }
}

// Works in degrees and converts back to the system's unit. With a left longitude of 0, -170
// becomes 190. Infinite and not-a-number values are passed over.
void CoordinateChain::Side::wrap(std::span<Coord> points) const {
    if (!system.isGeographic()) return;
    const double degrees = system.degreesPerUnit();
    for (Coord& p : points)
        if (std::isfinite(p.x)) p.x = wrappedLongitude(p.x * degrees, left) / degrees;
}

// A datum step stores the direction that counts as forward for the chain. If that is reverse,
// walking the chain backwards runs the transformation forward.
void CoordinateChain::Step::apply(vexaTransformDirection wanted, std::span<Coord> points, double* z) const {
    if (projection) projection->apply(points, z, wanted);
    else datums.apply(points, z, wanted == direction ? TransformForward : TransformReverse);
}

void CoordinateChain::apply(vexaTransformDirection direction, std::span<Coord> points, double* z) const {
    const bool forward = direction == TransformForward;
    // Backwards, three steps run in the order 2, 1, 0, each inverted.
    for (size_t i = 0; i < steps_.size(); ++i)
        steps_[forward ? i : steps_.size() - 1 - i].apply(forward ? TransformForward : TransformReverse, points, z);
    if (!steps_.empty()) (forward ? target_ : source_).wrap(points);
}

Box2 CoordinateChain::apply(vexaTransformDirection direction, const Box2& box) const {
    if (steps_.empty() || box.isEmpty()) return box;
    const Side &source = direction == TransformForward ? source_ : target_,
               &target = direction == TransformForward ? target_ : source_;
    if (source.system.sameAs(target.system)) return folded(box, target.system, target.left);
    const Projection bestProjection(source.system, target.system);
    Box2 result = projected(box, bestProjection, target.left);
    // A single step is this same projection, so there is nothing to correct.
    if (steps_.size() == 1) return result;
    // `projected` finds bent edges and poles, but by the best datum transformation. A chosen one leads to slightly
    // other places, so the sides of the box are moved by the distance between the two, measured along the edges.
    std::vector<Coord> edge;
    // Takes 17 points on each side of the box. The corners come up twice, which doesn't change a
    // bounding box.
    for (int i = 0; i <= 16; ++i) {
        const double x = box.xMin + box.width() * i / 16, y = box.yMin + box.height() * i / 16;
        edge.insert(edge.end(), {{x, box.yMin}, {x, box.yMax}, {box.xMin, y}, {box.xMax, y}});
    }
    std::vector<Coord> usualEdge = edge;
    apply(direction, edge);
    bestProjection.apply(usualEdge);
    target.wrap(usualEdge);
    const double most =
        target.system.isGeographic() ? 10 / target.system.degreesPerUnit() : 1e6 / target.system.unitFactor();
    Box2 chosenBox, usualBox;
    // Both boxes get the same points, so that their differences show only the shift. The negated
    // comparison also drops points that are not-a-number.
    for (size_t i = 0; i < edge.size(); ++i) {
        // At the end of the map, one of the two transformations may lead to its other end. Such points are ignored.
        if (!(std::hypot(edge[i].x - usualEdge[i].x, edge[i].y - usualEdge[i].y) < most)) continue;
        chosenBox.add(edge[i]);
        usualBox.add(usualEdge[i]);
    }
    if (chosenBox.isEmpty()) return result;
    // Each side moves by its own difference: if the chosen edge begins at 100.3 and the usual one
    // at 100.1, xMin grows by 0.2.
    result.xMin += chosenBox.xMin - usualBox.xMin;
    result.xMax += chosenBox.xMax - usualBox.xMax;
    result.yMin += chosenBox.yMin - usualBox.yMin;
    result.yMax += chosenBox.yMax - usualBox.yMax;
    return result;
}

}  // namespace vexa
