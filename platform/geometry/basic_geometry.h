// The common base of all geometry objects. The class's state has a `reference` and converts to and from a Shape
// (toShape, fromShape).
#pragma once

#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/planar.h"
#include "platform/geometry/shape_algebra.h"

#include <numbers>

namespace vexa {

// A private interface that converts any geometry object of this library to and from a Shape. Envelope and Point decide
// themselves how they take a shape of another kind.
struct IShaped : IUnknown {
    // Lets code that holds a geometry only as a COM interface ask whether it comes from this
    // library and reach its Shape.
    static constexpr Guid iid{"6C0E34D1-8F47-4E5C-A1D2-0B9E7F3C5A61"};
    virtual Shape shape() = 0;
    virtual void assign(Shape shape) = 0;
};

// Implements the geometry interfaces once for all kinds. Self supplies the state, Lead is the
// kind's own interface and type is the constant it reports. Most methods read a Shape through
// shape(), compute with it, and either return a new geometry or write the Shape back with
// assign(). The requires tests below look at which members the state has (box, extent(), zMin,
// items, shape), so renaming one of these silently selects another branch instead of failing to
// compile.
template<class Self, class Lead, vexaGeometryType type>
struct BasicGeometry : Lead,
                       IShaped,
                       IGeometryEx,
                       ITransform2D,
                       ITransform3D,
                       IRelationalOperator,
                       ITopologicalOperator,
                       PersistedInText<Self> {
    OBJECT_PART(Lead, IShaped, IGeometryEx, ITransform2D, ITransform3D, IRelationalOperator, ITopologicalOperator,
                PersistedInText<Self>);
    static constexpr Versions versions{1};

    Shape shape() override { return self().state.toShape(); }
    void assign(Shape shape) override { self().state.fromShape(std::move(shape)); }

    HRESULT get_GeometryType(vexaGeometryType* out) override {
        if (!out) return E_POINTER;
        *out = type;
        return S_OK;
    }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, self().state.reference);
    }
    // Changes only the reference. The coordinates keep their numbers, whereas Project converts
    // them.
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        self().state.reference = Ref(reference);
        return S_OK;
    }
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override {
        return guarded([&] { return give(empty, shape().isEmpty()); });
    }
    HRESULT SetEmpty() override {
        return guarded([&] { assign({}); });
    }
    HRESULT QueryEnvelope(IEnvelope* envelope) override {
        if (!envelope) return E_POINTER;
        return guarded([&] {
            const Box2 box = extent();
            // An empty extent is passed on through SetEmpty, because it has no corners to hand
            // over.
            check(box.isEmpty() ? envelope->SetEmpty() : envelope->PutCoords(box.xMin, box.yMin, box.xMax, box.yMax));
            const auto [lowest, highest] = heights();
            check(envelope->PutZ(lowest, highest));
            // The numbers just written are in this geometry's system, so the envelope must take
            // over its reference, whatever it had before.
            check(envelope->putref_SpatialReference(reference()));
        });
    }
    HRESULT get_Envelope(IEnvelope** envelope) override {
        return guarded([&] {
            const Ref<IEnvelope> made = newEnvelope({});
            check(QueryEnvelope(made.get()));
            return give(envelope, made);
        });
    }
    HRESULT Project(ISpatialReference* target) override {
        if (!target) return E_POINTER;
        return guarded([&] {
            // If the helper returns true, nothing more happens here, so both the coordinates and
            // the new reference are its responsibility.
            if (projectedByItsSpace(this, reference(), target)) return;
            // The old reference is still needed as the source of the projection, and it is
            // replaced only after that succeeds. If projecting throws, the geometry doesn't claim
            // to be in the target system.
            projectTo(referenceOf(reference()), referenceOf(target));
            self().state.reference = Ref(target);
        });
    }
    // Moves each point to the nearest node of the reference's grid, while heights stay as they
    // are. With a step of 0.001 and a left edge of -400, x = 10.00037 lies 410000.37 steps from
    // the edge, is rounded to 410000 steps and becomes 10. Without a reference there is no grid,
    // and the call succeeds without a change.
    HRESULT SnapToSpatialReference() override {
        if (!reference()) return S_OK;
        return change([&](Shape& shape) {
            double step = 0, left = 0, right = 0, low = 0, high = 0;
            check(reference()->get_Resolution(&step));
            (void)reference()->GetDomain(&left, &right, &low, &high);  // without a domain the grid starts at 0
            for (Coord& p : shape.points)
                p = {left + std::round((p.x - left) / step) * step, low + std::round((p.y - low) / step) * step};
        });
    }

    // This is the middle of the extent and not the centre of gravity, so for a curved line or a
    // concave polygon it can lie outside the shape.
    HRESULT get_CentrePoint(IPoint** centre) override {
        return guarded([&] { return give(centre, newPoint(extent().centre(), reference())); });
    }
    // Without a transformation this is the same as Project, and the direction has no effect.
    HRESULT ProjectEx(ISpatialReference* target, vexaTransformDirection direction,
                      IDatumTransformation* transformation) override {
        if (!transformation) return Project(target);
        if (!target) return E_POINTER;
        return guarded([&] {
            if (projectedByItsSpace(this, reference(), target)) return;
            const ReferenceState to = referenceOf(target);
            const Shape moved =
                projected(shape(), systemOf(reference()), transformationOf(transformation), direction, to.system);
            // The overload of projected used above gets no left longitude, unlike the one in
            // projectTo, so longitudes are folded in a separate step. Planar coordinates have no
            // turn to fold into.
            assign(to.system.isGeographic() ? folded(moved, to.system, to.leftLongitude) : moved);
            self().state.reference = Ref(target);
        });
    }

    HRESULT Transform(vexaTransformDirection direction, ITransformation* transformation) override {
        if (!transformation) return E_POINTER;
        return change([&](Shape& shape) {
            // This relies on Coord having the same layout as WKSPoint, two doubles x and y. Source
            // and target are the same array, so the transformation must be able to work in place.
            auto* points = reinterpret_cast<WKSPoint*>(shape.points.data());
            check(transformation->TransformPointsFF(direction, static_cast<int32_t>(shape.points.size()), points,
                                                    points));
        });
    }
    HRESULT Rotate(IPoint* centre, double radians) override {
        if (!centre) return E_POINTER;
        return change([&](Shape& shape) {
            Coord about;
            check(centre->QueryCoords(&about.x, &about.y));
            // Affine::turn takes degrees: a quarter turn arrives as pi / 2 and is passed on as 90.
            // The centre's coordinates are used as they stand, so it has to be given in this
            // geometry's reference. The members of a bag all turn about this one centre and keep
            // their arrangement.
            const Affine turn = Affine::turn(about, radians * 180 / std::numbers::pi);
            for (Coord& p : shape.points) p = turn(p);
        });
    }
    HRESULT Transform3D(vexaTransformDirection direction, ITransformation3D* transformation) override {
        if (!transformation) return E_POINTER;
        return change([&](Shape& shape) {
            // A Shape keeps heights in an array of their own, so the points are put together here
            // and taken apart again afterwards. A shape without heights passes not-a-number as z.
            std::vector<WKSPointZ> points;
            for (size_t i = 0; i < shape.points.size(); ++i)
                points.push_back({shape.points[i].x, shape.points[i].y,
                                  shape.hasZ() ? shape.z[i] : std::numeric_limits<double>::quiet_NaN()});
            check(transformation->TransformPoints3D(direction, static_cast<int32_t>(points.size()), points.data(),
                                                    points.data()));
            // The heights are rebuilt from the result, one for each point, so a shape that had
            // none gets them here, even if they are still not-a-number.
            shape.z.clear();
            for (size_t i = 0; i < points.size(); ++i) {
                shape.points[i] = {points[i].x, points[i].y};
                shape.z.push_back(points[i].z);
            }
        });
    }

    HRESULT Contains(IGeometry* other, VARIANT_BOOL* answer) override {
        return relate(Relation::contains, other, answer);
    }
    HRESULT Within(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::within, other, answer); }
    HRESULT Crosses(IGeometry* other, VARIANT_BOOL* answer) override {
        return relate(Relation::crosses, other, answer);
    }
    HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* answer) override {
        return relate(Relation::disjoint, other, answer);
    }
    HRESULT Equals(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::equals, other, answer); }
    HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* answer) override {
        return relate(Relation::overlaps, other, answer);
    }
    HRESULT Touches(IGeometry* other, VARIANT_BOOL* answer) override {
        return relate(Relation::touches, other, answer);
    }
    HRESULT Relation(IGeometry* other, BSTR matrix, VARIANT_BOOL* answer) override {
        if (!other || !answer) return E_POINTER;
        return guarded([&] { return give(answer, isRelated(shape(), bstrToUtf8(matrix), projectedShapeOf(other))); });
    }

    HRESULT Intersect(IGeometry* other, IGeometry** result) override { return combine(&intersectionOf, other, result); }
    // Doesn't go through combine, since newUnion makes the finished geometry itself and takes the
    // reference, while combine expects a function that returns a Shape.
    HRESULT Union(IGeometry* other, IGeometry** result) override {
        if (!other || !result) return E_POINTER;
        return guarded([&] { return give(result, newUnion(shape(), projectedShapeOf(other), reference())); });
    }
    HRESULT Difference(IGeometry* other, IGeometry** result) override { return combine(&differenceOf, other, result); }
    HRESULT SymmetricDifference(IGeometry* other, IGeometry** result) override {
        return combine(&symmetricDifferenceOf, other, result);
    }
    // bufferOf is given no reference, so the distance counts in the units of the coordinates and
    // isn't converted from metres.
    HRESULT Buffer(double distance, IGeometry** result) override {
        return guarded([&] { return give(result, newGeometry(bufferOf(shape(), distance), reference())); });
    }
    HRESULT ConvexHull(IGeometry** result) override {
        return guarded([&] { return give(result, newGeometry(convexHullOf(shape()), reference())); });
    }
    // Changes this geometry itself, while Intersect returns a new one. The envelope is brought
    // into this geometry's reference first. In a bag each member is clipped by itself, and those
    // with nothing left inside disappear.
    HRESULT Clip(IEnvelope* envelope) override {
        if (!envelope) return E_POINTER;
        return change([&](Shape& shape) { shape = intersectionOf(shape, projectedShapeOf(envelope)); });
    }
    HRESULT Simplify() override {
        return change([](Shape& shape) { shape = madeSimple(shape); });
    }
    HRESULT get_IsSimple(VARIANT_BOOL* simple) override {
        return guarded([&] { return give(simple, isSimple(shape())); });
    }

protected:
    // Valid only because each class passes itself as Self. With any other type the cast would be
    // undefined behaviour.
    Self& self() { return static_cast<Self&>(*this); }
    // The pointer is borrowed from the state and is good only until the state's reference is
    // replaced.
    ISpatialReference* reference() { return self().state.reference.get(); }
    // Operations on two geometries compare plain numbers, so the other one is converted to this
    // reference before it is used.
    Shape projectedShapeOf(IGeometry* other) { return shapeIn(other, reference()); }
    // Takes the cheapest source the state offers: a stored box, then an extent of its own, and
    // only then a walk through the whole shape.
    Box2 extent() {
        if constexpr (requires { self().state.box; }) return self().state.box;
        else if constexpr (requires { self().state.extent(); }) return self().state.extent();
        else return extentOf(shape());
    }
    std::pair<double, double> heights() {
        if constexpr (requires { self().state.zMin; }) return {self().state.zMin, self().state.zMax};
        else return heightsOf(shape());
    }

private:
    // Runs a change on a copy of the shape and stores the result only at the end, so a change that
    // throws leaves the state as it was. The parameter hides the method's name: change(shape)
    // below calls the function passed in and doesn't recurse.
    template<class Change> HRESULT change(Change&& change) {
        return guarded([&] {
            if constexpr (requires { self().state.items; }) {  // the members of a bag stay apart
                // Members are replaced by new objects and not altered, so whoever else holds an
                // old member doesn't see the change.
                std::vector<Ref<IGeometry>> changedItems;
                for (const auto& item : self().state.items) {
                    // Each member is read in the bag's reference, which its replacement is then
                    // given as well.
                    Shape shape = shapeIn(item.get(), reference());
                    const ShapeKind kind = shape.kind;
                    change(shape);
                    shape.kind = kind;  // a clipped point would become a multipoint
                    // Members that the change has emptied are dropped, so the bag can end up with
                    // fewer items.
                    if (!shape.isEmpty()) changedItems.push_back(newGeometry(shape, reference()));
                }
                self().state.items = std::move(changedItems);
            } else {
                Shape changedShape = shape();
                change(changedShape);
                assign(std::move(changedShape));
            }
        });
    }
    // Converts only the coordinates. The callers' reference has to be set afterwards.
    void projectTo(const ReferenceState& from, const ReferenceState& to) {
        const Projection projection(from.system, to.system);
        // Two references can share a system and still start their longitudes at different places,
        // for example at -180 and at 0. The projection is then an identity, but the longitudes
        // must still be folded.
        const bool sameTurn = !to.system.isGeographic() || from.leftLongitude == to.leftLongitude;
        if constexpr (requires { self().state.box; }) {
            // The box is projected as a whole, since its edges become curves that reach beyond the projected corners.
            Box2& box = self().state.box;
            if (!projection.isIdentity()) box = projected(box, projection, to.leftLongitude);
            else if (!sameTurn) box = folded(box, to.system, to.leftLongitude);
        } else {
            // Only a state that holds a Shape as such has points to change in place. Other states,
            // and polygons, take a copy through shape() and return it through assign().
            if constexpr (requires { self().state.shape; })
                // Projects in place, as there may be millions of points.
                if (self().state.shape.kind != ShapeKind::polygon && !projection.isIdentity())
                    return projectPoints(self().state.shape, projection, to.leftLongitude);
            // If neither condition holds, the coordinates already fit the target and nothing is
            // written.
            if (!projection.isIdentity()) assign(projected(shape(), projection, to.leftLongitude));
            else if (!sameTurn) assign(folded(shape(), to.system, to.leftLongitude));
        }
    }
    // The method Relation hides the type of that name inside this class, so the parameter needs
    // the namespace. In Relation::contains the lookup before the colons ignores functions, which
    // is why the callers can do without it.
    HRESULT relate(vexa::Relation relation, IGeometry* other, VARIANT_BOOL* answer) {
        if (!other || !answer) return E_POINTER;
        return guarded([&] { return give(answer, isRelated(shape(), relation, projectedShapeOf(other))); });
    }
    // This geometry is the first operand, which matters for Difference, and the result gets its
    // reference.
    template<class Combine> HRESULT combine(Combine&& combination, IGeometry* other, IGeometry** result) {
        if (!other || !result) return E_POINTER;
        return guarded(
            [&] { return give(result, newGeometry(combination(shape(), projectedShapeOf(other)), reference())); });
    }
};

}  // namespace vexa
