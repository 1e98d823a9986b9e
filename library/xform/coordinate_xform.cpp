// Projects map coordinates from one spatial reference into another. It lets a raster be read in a reference that isn't
// its own.
#include <vexa/image_space.h>
#include <vexa/xforms.h>

#include "platform/geometry/horizon.h"
#include "platform/geometry/shape_algebra.h"
#include "pixel/coordinate_chain.h"
#include "xform/approximated_xform.h"
#include "xform/through.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// `input` is the side a forward move starts from, and the inherited `reference` the side it ends
// on.
struct CoordinateState : SensorState {
    Ref<ISpatialReference> input;
    Ref<IGeoTransformationOperationSet> transformations;
    ApproximationState approximation;
    bool moveHeights = false;

    // These names are the keys of the stored form, so a changed name no longer matches what was
    // stored before. `moveHeights` is missing here, which is why the class saves, loads and
    // compares it by hand.
    void fields(auto& a) {
        a("InputSpatialReference", input, {.type = "SpatialReference"});
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("GeoTransformations", transformations);
        approximation.fields(a);
    }
    void check() const { approximation.check(); }
};

// Moves points in up to two steps. Forward, `chain_` projects from the input to the map, and then
// `space_`, set only if the target is an image space, leads from the map into the image. Reverse
// takes the same steps backwards. Both members are derived from `state` by afterStateChange(), so
// code that changes a reference or the transformations must call it, or points go on moving by the
// old ones. The domains and the grid are caches of the same state and are dropped there too.
class CoordinateXform final
    : public SensorXformClass<CoordinateXform, ICoordinateXform3, ApproximatedXform<CoordinateXform>, IVCSXform,
                              IPersistProperties> {
public:
    static constexpr Guid clsid = classes::CoordinateXform;
    static constexpr auto className = "CoordinateXform";
    static constexpr Versions versions{-1, -1, -1, 1};
    using VersionWord = int32_t;
    using State = CoordinateState;
    State state;

    // A query for these interfaces is to find nothing, although the class builds on SensorXform;
    // the test checks this for ISensorXform.
    static bool hides(const Guid& id) { return id == ISensorXform::iid || id == ISensorXform2::iid; }

    HRESULT putref_SpatialReference(ISpatialReference* reference) override { return take(state.reference, reference); }
    HRESULT putref_InputSpatialReference(ISpatialReference* reference) override { return take(state.input, reference); }
    HRESULT get_InputSpatialReference(ISpatialReference** reference) override { return give(reference, state.input); }
    HRESULT putref_GeoTransformations(IGeoTransformationOperationSet* transformations) override {
        return guarded([&] {
            // The chain takes the transformations when it is built, so a new set has an effect
            // only through the rebuild that follows.
            state.transformations = Ref(transformations);
            afterStateChange();
        });
    }
    HRESULT get_GeoTransformations(IGeoTransformationOperationSet** transformations) override {
        return give(transformations, state.transformations);
    }

    // The domain in which both projections are valid, within the extent for which the transform will be used.
    HRESULT get_Domains(IGeometryCollection** domains) override {
        if (!domains) return E_POINTER;
        *domains = nullptr;
        // An identity sets no limits: the answer is S_OK with a null collection, so callers must
        // test the pointer as well as the result.
        if (isIdentity()) return S_OK;
        return guarded([&] {
            // Built on the first request and kept until the state or the full extent changes.
            if (!state.domains) state.domains = reach();
            return give(domains, state.domains);
        });
    }
    HRESULT put_FullExtent(IEnvelope* extent) override {
        // reach() crops the domain to the full extent, so a domain worked out for the old extent
        // can't be kept.
        state.domains = nullptr;
        return SensorXform::put_FullExtent(extent);
    }
    HRESULT Prepare(int32_t, double cellWidth, double cellHeight, IEnvelope* extent) override {
        return guarded([&] {
            // An identity has nothing to interpolate, so it gets no grid.
            if (!isIdentity()) prepareGrid(cellWidth, cellHeight, extent);
        });
    }
    HRESULT PutLongitudeExtent(double minimum, double maximum) override {
        // The middle tells the chain around which longitude the source lies: 0 and 360 give 180. A
        // grid computed with another middle would return points from the wrong turn, so it is
        // dropped.
        chain_.setMiddleOfSource((minimum + maximum) / 2);
        dropGrid();
        return SensorXform::PutLongitudeExtent(minimum, maximum);
    }

    // Works on a copy of the box and writes the coordinates back only when each step has
    // succeeded, so an area that can't be projected leaves the caller's extent as it was. The
    // extent also gets the reference of the side it has reached, even when its coordinates stay
    // the same.
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        if (!extent) return S_FALSE;
        return guarded([&] {
            Box2 box = boxOf(extent);
            // In reverse the box starts in image space and must be brought to the map before the
            // chain can use it.
            if (space_ && direction == TransformReverse) box = boxThrough(*space_, TransformForward, box);
            if (!chain_.isIdentity()) box = chain_.apply(direction, box);
            // Stands between the chain and the forward step into image space, so that step never
            // gets an empty box.
            if (box.isEmpty()) fail(E_FAIL, "Nothing of this area can be projected.");
            if (space_ && direction == TransformForward) box = boxThrough(*space_, TransformReverse, box);
            if (!isIdentity()) check(extent->PutCoords(box.xMin, box.yMin, box.xMax, box.yMax));
            setReference(extent, sideAfter(direction));
        });
    }
    HRESULT TransformPoints(vexaTransformDirection direction, IPointCollection* points) override {
        const HRESULT result = SensorXform::TransformPoints(direction, points);
        // The reference is replaced only after the move has succeeded; points that failed to move
        // keep the reference they came with.
        return failed(result) ? result : guarded([&] { setReference(points, sideAfter(direction)); });
    }
    HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                              IEnvelope* area) override {
        if (!width || !height) return E_INVALIDARG;
        return guarded([&] {
            if (space_) {
                // An image space has no projection to compute a cell size from, so the size is
                // found by sending the area through this transform itself.
                const CellSize cell = cellSizeThrough(*this, direction, {*width, *height}, boxOf(area));
                *width = cell.width;
                *height = cell.height;
            } else if (!isIdentity()) {
                // The first system is the side being left, found as the side that the opposite
                // direction would reach: the input for a forward move, the target for a reverse
                // one.
                ProjectCellSize(*width, *height, systemOf(sideAfter(against(direction))),
                                systemOf(sideAfter(direction)), boxOf(area));
            }
        });
    }

    // Turning heights on is refused when both sides measure them alike, while turning them off is
    // accepted in each case. The flag also decides whether isIdentity() can hold and whether a
    // query finds IGeodataXform2.
    HRESULT put_UseVCS(VARIANT_BOOL use) override {
        if (use && sameHeights(systemOf(state.input.get()), systemOf(state.reference.get()))) return E_INVALIDARG;
        return state.moveHeights = use != VARIANT_FALSE, S_OK;
    }
    HRESULT get_UseVCS(VARIANT_BOOL* use) override { return give(use, state.moveHeights); }
    // The elevation model and the geoid setting are kept by SensorXform; these four only pass the
    // calls of IVCSXform on to it.
    HRESULT get_DEM(IRaster** dem) override { return SensorXform::get_DEM(dem); }
    HRESULT putref_DEM(IRaster* dem) override { return SensorXform::putref_DEM(dem); }
    HRESULT put_CorrectGeoid(VARIANT_BOOL correct) override { return SensorXform::put_CorrectGeoid(correct); }
    HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) override { return SensorXform::get_CorrectGeoid(correct); }

    // The stored form has no field for `moveHeights`, so it is stored in the properties.
    HRESULT Save(IPropertySet* properties) override {
        if (!properties) return E_INVALIDARG;
        return guarded(
            [&] { setProperty(properties, "vcs", Variant(int16_t{state.moveHeights ? int16_t{-1} : int16_t{0}})); });
    }
    // A set without "vcs", or with a value of another type than the 16-bit one that Save writes,
    // leaves the flag as it is. The using declarations below are needed because these two
    // overloads would otherwise hide the Save and Load of StreamForm.
    HRESULT Load(IPropertySet* properties) override {
        return guarded([&] {
            if (const Variant use = property(properties, "vcs"); use.type() == VT_I2)
                state.moveHeights = use.as<int16_t>();
            // The entry is taken out once it has been read, so loading from the same set again
            // finds no flag in it.
            if (const auto removing = queryAs<IPropertySet2>(properties)) check(removing->RemoveProperty(Bstr("vcs")));
        });
    }
    using StreamForm<CoordinateXform>::Save;
    using StreamForm<CoordinateXform>::Load;

    // Compares `moveHeights` separately, as it isn't part of the stored form.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        const HRESULT result = StoredXform::IsEqual(other, equal);
        // Passes on both a difference and a failure. Only S_OK leads to the cast below, which
        // needs `other` to be of this class.
        if (result != S_OK) return result;
        const Ref<CoordinateXform> same = implementation<CoordinateXform>(other);
        return tell(equal, same->state.moveHeights == state.moveHeights);
    }

    // Rebuilds what is derived from `state`. It can throw, and take() relies on that to go back to
    // the old reference.
    void afterStateChange() {
        // A target that is an image space is reached by way of its map.
        Ref<ISpatialReference> map = state.reference;
        // Cleared first, so that a change from an image space to a plain map leaves no step into
        // the old image behind.
        space_ = nullptr;
        if (const auto space = state.reference.query<IImageCoordinateSystem>()) {
            check(space->get_GeodataXform(space_.out()));
            check(space->get_MapSpatialReference(map.out()));
        }
        // References are set one at a time, so after the first call one side is still null; until
        // both are there, a default chain stands in.
        chain_ = state.input && map ? CoordinateChain(state.input.get(), map.get(), state.transformations.get())
                                    : CoordinateChain();
        state.domains = nullptr;
        dropGrid();
    }

    // The chain wants positions and heights in separate arrays, so the points are split and joined
    // again by index. The steps through `space_` see only x and y, so the chain alone can change a
    // height.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        std::vector<Coord> flat;
        std::vector<double> z;
        for (const WKSPointZ& p : points) {
            flat.push_back({p.x, p.y});
            z.push_back(p.z);
        }
        if (space_ && direction == TransformReverse) moveThrough(*space_, TransformForward, flat);
        chain_.apply(direction, flat, z.data());
        if (space_ && direction == TransformForward) moveThrough(*space_, TransformReverse, flat);
        for (size_t i = 0; i < flat.size(); ++i) points[i] = {flat[i].x, flat[i].y, z[i]};
    }

    // Takes the steps of move() without heights and without the grid. movePoints() goes through
    // moveNearly() instead, which may interpolate.
    void moveExactly(vexaTransformDirection direction, std::span<Coord> points) const {
        if (space_ && direction == TransformReverse) moveThrough(*space_, TransformForward, points);
        chain_.apply(direction, points);
        if (space_ && direction == TransformForward) moveThrough(*space_, TransformReverse, points);
    }

private:
    void* answer(const Guid& id) override {
        // A query finds IGeodataXform2 only while heights are moved; before that, callers see a
        // transform of x and y alone.
        return id == IGeodataXform2::iid && !state.moveHeights ? nullptr : Object::answer(id);
    }
    // `moveHeights` counts here because a transform that leaves x and y alone may still have
    // heights to change.
    bool isIdentity() override { return !state.moveHeights && !space_ && chain_.isIdentity(); }
    // The pointer is borrowed from `state`, so it must not outlive a change of the reference, and
    // it is null while that side isn't set.
    ISpatialReference* sideAfter(vexaTransformDirection direction) const {
        return direction == TransformForward ? state.reference.get() : state.input.get();
    }
    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        return moveNearly(direction, points), S_OK;
    }
    // Sets either reference; `place` is the member of `state` to replace. Returns S_FALSE if
    // nothing changes for the transform, and then keeps the chain and its caches.
    HRESULT take(Ref<ISpatialReference>& place, ISpatialReference* reference) {
        if (!reference || queryAs<IUnknownCoordinateSystem>(reference)) return E_INVALIDARG;
        return guarded([&] {
            // The new reference must be in place before afterStateChange() runs, as that reads
            // `state`. The old one is kept for the comparison and for a failure.
            const Ref<ISpatialReference> oldReference = std::exchange(place, Ref(reference));
            VARIANT_BOOL isSame = VARIANT_FALSE;
            double left = 0, leftBefore = 0;
            if (oldReference) {
                check(oldReference->IsSame(reference, &isSame));
                check(oldReference->get_LeftLongitude(&leftBefore));
                check(reference->get_LeftLongitude(&left));
            }
            // The left longitude is compared on its own: two references to the same system may
            // start their turn at -180 and at 0, where the same place is -10 in one and 350 in the
            // other.
            if (isSame && left == leftBefore) return S_FALSE;
            try {
                afterStateChange();
            } catch (...) {
                place = oldReference;
                throw;
            }
            return S_OK;
        });
    }
    Ref<IGeometryCollection> reach() {
        const auto domains = create<IGeometryCollection>(classes::GeometryBag);
        // An image space brings its own domain, so no horizon has to be worked out.
        if (const auto space = state.reference.query<IImageCoordinateSystem>()) {
            Ref<IEnvelope> domain;
            check(space->get_Domain(domain.out()));
            check(domains->AddGeometry(newGeometry(shapeOf(domain.get()), state.reference.get()).get()));
            setReference(domains.get(), state.reference.get());
            return domains;
        }
        const SpatialReference from = systemOf(state.input.get()), targetSystem = systemOf(state.reference.get());
        // The projected side sets the limit, with the target first. From 4326 to 32632 that is the
        // target; from 32632 to 4326 the target has degrees, so the input is used.
        const SpatialReference& bounded = targetSystem.isProjected() ? targetSystem : from;
        const Horizon horizon = horizonOf(bounded);
        // Without a horizon the area is the whole world, and the system of its degrees must change
        // with it: 4326 for the world, otherwise the geographic system that the horizon belongs
        // to.
        Shape area = horizon.degrees.isEmpty() ? polygonOf({-180, -90, 180, 90}) : horizon.degrees;
        const SpatialReference degrees =
            horizon.degrees.isEmpty() ? SpatialReference::fromCode(4326) : bounded.geographic().inDegrees();
        area = projected(area, Projection(degrees, targetSystem), referenceOf(state.reference.get()).leftLongitude);
        Ref<IEnvelope> full;
        check(get_FullExtent(full.out()));
        // An empty extent means no cropping. Otherwise the extent is grown by a quarter of its
        // size, so a box of 400 by 200 grows by 100 and 50, which leaves a margin around the area
        // in use.
        if (const Box2 box = boxOf(full.get()); !box.isEmpty())
            area = intersectionOf(area, polygonOf(box.grown(box.width() / 4, box.height() / 4)));
        check(domains->AddGeometry(newGeometry(area, state.reference.get()).get()));
        setReference(domains.get(), state.reference.get());
        return domains;
    }

    // Leads forward from the input to the map. It is rebuilt from `state` and never stored.
    CoordinateChain chain_;
    Ref<IGeodataXform> space_;  // from the output's image space to its map
};
REGISTER_CLASS(CoordinateXform);

}  // namespace
}  // namespace vexa
