// A projective transformation (homography), as for a plane seen by a tilted camera, fitted to four or more control
// points.
#include <vexa/xforms.h>

#include "platform/geometry/planar.h"
#include "xform/control_points.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// Holds one matrix for both directions, with the way back derived from it. The points are either
// those that the matrix was fitted to or empty, and the side of the matrix is 0 as long as it
// isn't known where the ground lies.
struct ProjectiveState : XformState {
    Projective forward;
    ControlPoints points;

    Projective towards(vexaTransformDirection direction) const {
        return direction == TransformForward ? forward : forward.inverse();
    }
    // Forward residuals are measured in map units, reverse ones in image units, because the points
    // are moved to the side on which they are compared.
    Residuals residuals(vexaTransformDirection direction) const {
        const bool there = direction == TransformForward;
        const Projective transform = towards(direction);
        std::vector<Coord> moved = there ? points.from : points.to;
        for (Coord& p : moved) p = transform(p);
        return Residuals::fromDifferences(moved, there ? points.to : points.from);
    }

    // One description serves for reading and writing in streams, XML and JSON. The order of the
    // calls is the order in the stream, so moving one makes stored objects unreadable.
    void fields(auto& a) {
        a("SpatialReference", reference, {.type = "SpatialReference"});
        // Older streams hold the parameters inside a separate object. When writing, it is filled
        // first; when reading, the call may replace it, and its parameters are taken over unless
        // it came back null.
        if (a.stream && a.version < 2) {
            Ref<IPlanarProjective> object = create<IPlanarProjective>(classes::PlanarProjective);
            check(object->SetParameters(TransformForward, forward.p.data()));
            a("", object);
            if (object) check(object->GetParameters(TransformForward, forward.p.data()));
        } else if (a.reading || !a.xml || !points.size()) {
            // XML written with control points omits the parameters, since a reader fits them again
            // from the points.
            a("ProjectiveParameters", forward.p);
        }
        auto count = static_cast<int32_t>(points.size());
        int32_t any = count > 0;
        // The count and the flag after it exist in streams alone.
        a("", count, {.forms = inStream});
        a("", any, {.forms = inStream});
        if (a.json && a.reading) points = {};
        // The side belonged to the former matrix. It is found again below from the points that
        // were read.
        if (a.reading) forward.side = 0;
        // JSON has them beside the parameters, which don't tell on which side of the horizon the ground lies.
        if (!a.reading && (!count || (a.json && a.option("_NOCPT")))) return;
        const bool listed = a("SourceGCPs", counted(points.from, count)) && a("TargetGCPs", counted(points.to, count));
        if (!a.reading) return;
        // Points are paired by index, so lists of different lengths can't be matched.
        if (points.from.size() != points.to.size()) fail(E_FAIL, "The stored control points are damaged.");
        // XML with both lists is fitted anew. In other cases the stored parameters stay as they
        // are, and the points serve to tell the side of the horizon.
        if (a.xml && listed) forward = fitProjective(points.from, points.to);
        else forward = forward.seeing(points.from);
    }
};

class ProjectiveXform final
    : public XformClass<ProjectiveXform, IProjectiveXform, NamedXform<ProjectiveXform>, IGeodataXformInit> {
public:
    static constexpr Guid clsid = classes::ProjectiveXform;
    static constexpr auto className = "ProjectiveXform";
    static constexpr Versions versions{-1, -1, -1, -1, 1, 2};
    using VersionWord = int32_t;
    using State = ProjectiveState;
    State state;

    // The class isn't offered for documents of version 4. If such a document must contain it anyway, the old form is
    // stored.
    HRESULT IsSupportedAtVersion(vexaQuorinVersion version, VARIANT_BOOL* supported) override {
        return give(supported, version >= 5);
    }
    HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) override {
        if (!from || !to) return E_POINTER;
        // The map points are passed twice, because they also supply the spatial reference.
        return guarded([&] { define(ControlPoints::of(from, to), to); });
    }
    HRESULT Init(IRasterDataset*) override { return E_NOTIMPL; }
    HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) override {
        if (!from || !to) return E_INVALIDARG;
        return guarded([&] { define(ControlPoints::of(boxOf(from), boxOf(to)), to); });
    }
    // Takes the eight parameters of either direction and stores them as the forward matrix. All
    // checks come before the first assignment, so a refused array leaves the state as it was.
    HRESULT DefineFromCoefficients(vexaTransformDirection direction, const VARIANT* parameters) override {
        if (!parameters) return E_POINTER;
        return guarded([&] {
            Projective givenTransform;
            const SAFEARRAY* array = arrayOf(*parameters);
            // A variant without an array drops the control points and keeps the present matrix.
            if (!array) return state.points = {}, S_OK;
            const std::span<const double> eight = elementsOf<double>(array);
            if (array->dimensions != 1 || eight.size() != 8)
                fail(E_INVALIDARG, "The transformation doesn't have eight parameters.");
            std::copy(eight.begin(), eight.end(), givenTransform.p.begin());
            state.forward = direction == TransformForward ? givenTransform : givenTransform.inverse();
            // Eight numbers don't tell the side of the horizon. With 0, TransformExtent leaves the
            // work to the base class.
            state.forward.side = 0;
            // The old points don't belong to the new matrix, and residuals computed from them
            // would be meaningless.
            state.points = {};
            return S_OK;
        });
    }
    HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) override {
        if (!from || !to) return E_POINTER;
        return give(from, to, state.points);
    }
    HRESULT GetCoefficients(vexaTransformDirection direction, VARIANT* parameters) override {
        if (!parameters) return E_POINTER;
        return guarded([&] {
            *parameters = Variant(SafeArray::of(std::span<const double>(state.towards(direction).p))).detach();
        });
    }
    HRESULT GetResiduals(vexaTransformDirection direction, VARIANT* residuals) override {
        if (!residuals) return E_POINTER;
        // Without points there is nothing to measure; the output stays untouched.
        if (!state.points.size()) return S_FALSE;
        return guarded([&] {
            // Callers find the columns by position: distance, then x, then y.
            const Residuals missed = state.residuals(direction);
            *residuals = tableOf({missed.distance, missed.x, missed.y}).detach();
        });
    }
    HRESULT GetRMSError(vexaTransformDirection direction, double* error) override {
        if (!error) return E_POINTER;
        if (!state.points.size()) return S_FALSE;
        return guarded([&] { return give(error, state.residuals(direction).rms); });
    }

    // Where the area shows the horizon, its ground would have no end. Only what lies up to twice as far away as the
    // farthest control point counts then.
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] {
            const Projective& transform = state.forward;
            // Proportional to 1 / distance, and negative in the sky.
            const auto nearness = [&](Coord p) {
                // This is the divisor of the projection, with its sign turned so that ground is
                // positive. With parameters 0 and 0.001 and side 1 the horizon lies at y = -1000:
                // y = -500 gives 0.5, y = -1500 gives -0.5.
                return transform.side * (transform.p[6] * p.x + transform.p[7] * p.y + 1);
            };
            const Box2 box = boxOf(extent);
            // The corners go round the box, so that each one and its successor form an edge for
            // the loop below.
            const Coord corners[]{
                {box.xMin, box.yMin}, {box.xMax, box.yMin}, {box.xMax, box.yMax}, {box.xMin, box.yMax}};
            // The divisor is linear, so if it is positive at four corners it is positive in the
            // whole box, and no clipping is needed.
            if (direction != TransformForward || transform.side == 0 || box.isEmpty() ||
                std::ranges::all_of(corners, [&](Coord corner) { return nearness(corner) > 0; }))
                return BasicXform::TransformExtent(direction, extent);
            double minNearness = INFINITY;
            // Half the nearness is twice the distance. With points at 0.8 and 0.2 the limit
            // becomes 0.1. If no point lies on the ground, the limit stays infinite and the call
            // fails below.
            for (const Coord p : state.points.from)
                if (const double near = nearness(p); near > 0) minNearness = std::min(minNearness, near / 2);
            Box2 ground;
            // Clips the box at the limit and collects the corners of what remains. They suffice
            // for the bounds, because straight edges stay straight on this side of the horizon.
            for (size_t i = 0; i < 4; ++i) {
                const Coord a = corners[i], b = corners[(i + 1) % 4];
                const double above = nearness(a) - minNearness, next = nearness(b) - minNearness;
                if (above >= 0) ground.add(transform(a));
                if ((above >= 0) == (next >= 0)) continue;
                // One end is within the limit and the other beyond it, so the divisor is positive.
                // With above = 0.3 and next = -0.1 the edge is cut at 0.75 of its length.
                const double part = above / (above - next);
                ground.add(transform(Coord{std::lerp(a.x, b.x, part), std::lerp(a.y, b.y, part)}));
            }
            if (ground.isEmpty()) fail(E_FAIL, "The area shows no ground that is near enough.");
            check(extent->PutCoords(ground.xMin, ground.yMin, ground.xMax, ground.yMax));
            setReference(extent, state.reference.get());
            return S_OK;
        });
    }
    void move(vexaTransformDirection direction, std::span<Coord> points) const {
        // Derives the matrix once for the whole span, since the way back costs an inversion.
        const Projective transform = state.towards(direction);
        for (Coord& p : points) p = transform(p);
    }

private:
    bool keepsLines() override { return true; }
    void define(ControlPoints points, IUnknown* target) {
        State fresh;
        // The fit comes before the points are moved away, and everything is built in a separate
        // state, so that a failed fit leaves the transform unchanged.
        fresh.forward = fitProjective(points.from, points.to);
        fresh.points = std::move(points);
        // A new definition replaces the reference and the points but keeps the name.
        fresh.name = state.name;
        fresh.reference = knownReferenceOf(target);
        state = std::move(fresh);
    }
};
REGISTER_CLASS(ProjectiveXform);

}  // namespace
}  // namespace vexa
