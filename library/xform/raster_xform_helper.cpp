// Finds simpler transforms that approximate another one over an area of the map.
#include <vexa/camera.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/geometry/projection.h"
#include "xform/control_points.h"
#include "xform/forward_refine.h"
#include "xform/poly2.h"

namespace vexa {
namespace {

// The area on the map of a transform; the envelope may lie in another reference.
Box2 areaOf(IEnvelope* envelope, IGeodataXform& xform) {
    // Brings the envelope into the map reference of the transform, in which the callers then
    // compute.
    const Box2 area = boxIn(envelope, referenceBehind(xform, TransformForward).get());
    // Written with a negation so that NAN is refused as well as zero or negative sizes.
    if (!(area.width() > 0) || !(area.height() > 0)) fail(E_INVALIDARG, "The area is empty.");
    return area;
}

// About `count` places in a square lattice from the lower left corner on, without the right and upper edge. In a narrow
// area the lattice is denser across it, so that it has at least `leastLines` rows and columns.
std::vector<Coord> places(const Box2& area, int32_t count, int32_t leastLines = 1) {
    // The side of a square cell. An area of 200 by 50 with a count of 100 gives 10, hence 20
    // columns and 5 rows.
    const double step = std::sqrt(area.width() * area.height() / count);
    const auto along = [&](double from, double length) {
        // The small deduction keeps a rounding error from adding a line when the length is a whole
        // multiple of the step.
        const auto lines = static_cast<int64_t>(std::ceil(length / step - 1e-9));
        std::vector<double> all(static_cast<size_t>(std::max<int64_t>(lines, leastLines)));
        // An area of 400 by 1 with a count of 4 has a step of 10 and would get a single row. With
        // two lines required, the rows lie 0.5 apart, and 80 places result instead of 4.
        const double apart = lines < leastLines ? length / leastLines : step;
        for (size_t i = 0; i < all.size(); ++i) all[i] = from + static_cast<double>(i) * apart;
        return all;
    };
    const std::vector<double> columns = along(area.xMin, area.width()), rows = along(area.yMin, area.height());
    std::vector<Coord> all;
    for (const double x : columns)
        for (const double y : rows) all.push_back({x, y});
    return all;
}

// Adds the places to the map collection and their positions in the image to the other one, in the
// same order, so that they pair by index. The points are taken by value because they are
// transformed in place.
void sample(IGeodataXform& xform, IEnvelope* area, std::vector<Coord> points, IPointCollection* image,
            IPointCollection* map) {
    const auto size = static_cast<int32_t>(points.size());
    // Relies on Coord having the same layout as WKSPoint. The pointer stays valid because the
    // vector isn't resized below.
    const auto* data = reinterpret_cast<const WKSPoint*>(points.data());
    Ref<ISpatialReference> reference;
    check(area->get_SpatialReference(reference.out()));
    // The places were computed in the transform's own reference, so that one replaces the area's.
    // If the area has none, none is taken from the transform.
    if (const auto own = referenceBehind(xform, TransformForward); own && reference) reference = own;
    setReference(map, reference.get());
    // This must precede the transformation, which overwrites the same buffer with image
    // coordinates.
    check(map->AddPoints(size, data));
    moveThrough(xform, TransformReverse, points);
    check(image->AddPoints(size, data));
}

// Rational polynomials take degrees of WGS 84 and metres. Cameras measure heights in the unit of their map.
void toDegreesAndMetres(IGeodataXform& xform, std::span<WKSPointZ> points) {
    const SpatialReference map = systemOf(referenceBehind(xform, TransformForward).get()).withVertical(0);
    // Without a known reference nothing can be converted, and the points stay as they are.
    if (!map.isKnown()) return;
    std::vector<Coord> places;
    for (const WKSPointZ& p : points) places.push_back({p.x, p.y});
    Projection(map, SpatialReference::fromCode(4326)).apply(places);
    // On a map in feet, a camera's height of 1000 becomes 304.8. On a geographic map the unit is
    // an angle and says nothing about heights, so the factor is 1.
    const double unit = map.isProjected() && innerXform<IFrameXform>(&xform) ? map.unitFactor() : 1;
    for (size_t i = 0; i < points.size(); ++i) points[i] = {places[i].x, places[i].y, points[i].z * unit};
}

// Builds new transforms from samples of a given one and leaves the fitting to the classes it
// creates. The tolerance for refining is the state kept between calls.
class RasterXformHelper final : public Object<RasterXformHelper, IRasterXformHelper2> {
public:
    static constexpr Guid clsid = classes::RasterXformHelper;
    static constexpr auto className = "RasterXformHelper";
    static constexpr bool raisesErrors = true;

    HRESULT Transform3D(IGeodataXform* xform, vexaTransformDirection direction, int32_t count,
                        WKSPointZ* points) override {
        if (!xform || lacksArray(count, points)) return E_INVALIDARG;
        // For all other transforms the points keep their heights, so there is nothing to do.
        if (direction != TransformForward || !queryAs<IGeodataXform2>(xform)) return S_OK;
        // The points are refined in place, to the tolerance set through the property.
        return guarded([&] { refineForward(*xform, coordsOf(count, points), refinement_); });
    }
    HRESULT Transform3DPoints(IGeodataXform* xform, vexaTransformDirection direction,
                              IPointCollection* points) override {
        if (!xform) return E_INVALIDARG;
        return guarded([&] {
            // Works on a copy and writes it back at the end, so a failed transformation leaves the
            // collection as it was.
            std::vector<WKSPointZ> all = highPointsOf(points);
            const auto count = static_cast<int32_t>(all.size());
            check(Transform3D(xform, direction, count, all.data()));
            check(queryAs<IPointCollectionZ>(points)->SetPoints(count, all.data()));
        });
    }

    HRESULT SamplePoints(IGeodataXform* xform, IEnvelope* area, int32_t count, IPointCollection* image,
                         IPointCollection* map) override {
        if (!xform || !area || !image || !map || count < 1) return E_INVALIDARG;
        // The count is a target: the lattice is rounded up to whole rows and columns.
        return guarded([&] { sample(*xform, area, places(areaOf(area, *xform), count), image, map); });
    }
    HRESULT ApproximatePolynomial(IGeodataXform* xform, IEnvelope* area, int32_t order,
                                  IGeodataXform** simpler) override {
        if (!Poly2::isOrder(order)) return E_INVALIDARG;
        // A polynomial of order n has (n + 1)(n + 2) / 2 coefficients per axis, so this asks for
        // eight times as many places: 24 for the first order, 80 for the third. Orders below 1 are
        // treated like the first.
        const int32_t count = 4 * (std::max(order, 1) + 1) * (std::max(order, 1) + 2);
        // The minimum of order + 1 rows and columns matters in narrow areas: a cubic can't be
        // determined from three distinct positions along an axis.
        return approximate<IPolynomialXform>(
            classes::PolynomialXform, xform, area, count, std::max(order, 1) + 1, simpler,
            [order](IPolynomialXform& made, IPointCollection* image, IPointCollection* map) {
                return made.DefineFromControlPoints(image, map, order);
            });
    }
    HRESULT ApproximateProjective(IGeodataXform* xform, IEnvelope* area, IGeodataXform** simpler) override {
        // Two rows and two columns at least keep the places from lying on one line, which wouldn't
        // determine a homography.
        return approximate<IProjectiveXform>(
            classes::ProjectiveXform, xform, area, 80, 2, simpler,
            [](IProjectiveXform& made, IPointCollection* image, IPointCollection* map) {
                return made.DefineFromControlPoints(image, map);
            });
    }
    // Maps the bounding box of the area in the image onto the area; a rotation between the two is lost.
    HRESULT ApproximateAffine(IGeodataXform* xform, IEnvelope* area, IGeodataXform** simpler) override {
        if (!xform || !area) return E_INVALIDARG;
        if (!simpler) return E_POINTER;
        return guarded([&] {
            const Box2 map = areaOf(area, *xform);
            const auto affine = create<IPlanarAffine>(classes::PlanarAffine);
            // Two upright boxes determine just a scale and a shift for each axis.
            check(affine->DefineFromEnvelopes(newEnvelope(boxThrough(*xform, TransformReverse, map)).get(),
                                              newEnvelope(map).get()));
            const auto made = create<IGeometricXform>(classes::GeometricXform);
            // The affine object holds bare numbers, so the wrapper is told the map's reference
            // separately.
            check(made->putref_SpatialReference(referenceBehind(*xform, TransformForward).get()));
            check(made->putref_Transformation(affine.get()));
            return give(simpler, Ref<IGeodataXform>(made));
        });
    }
    // Fits an RPC model to places on the ground and in layers from well below to well above it.
    HRESULT ApproximateRPC(IGeodataXform* xform, IEnvelope* area, int32_t count, IGeodataXform** simpler) override {
        const auto xformWithHeights = queryAs<IGeodataXform2>(xform);
        if (!xformWithHeights || !area || count < 1) return E_INVALIDARG;
        if (!simpler) return E_POINTER;
        return guarded([&] {
            const Box2 box = areaOf(area, *xform);
            // Here the lattice includes the right and upper edges, so there are more places than
            // asked for. An area of 1000 by 500 with a count of 50 has 10 by 5 cells and 11 * 6 =
            // 66 places.
            const double step = std::sqrt(box.width() * box.height() / count);
            const int32_t columns = std::max(1, static_cast<int32_t>(box.width() / step + 0.5)),
                          rows = std::max(1, static_cast<int32_t>(box.height() / step + 0.5));
            std::vector<WKSPointZ> map;
            double minHeight = INFINITY, maxHeight = -INFINITY;
            for (int32_t row = 0; row <= rows; ++row)
                for (int32_t column = 0; column <= columns; ++column) {
                    WKSPointZ p{box.xMin + box.width() * column / columns, box.yMin + box.height() * row / rows, 0};
                    // Places without a height are left out, whether the call failed or returned
                    // another success code.
                    if (xformWithHeights->GetZ(p.x, p.y, &p.z) != S_OK) continue;
                    minHeight = std::min(minHeight, p.z);
                    maxHeight = std::max(maxHeight, p.z);
                    map.push_back(p);
                }
            if (map.empty()) fail(E_FAIL, "The transform knows no heights here.");
            constexpr int layers = 10;
            // The loop below appends to the list, so it needs a separate copy to iterate over.
            const std::vector<WKSPointZ> onGround = map;
            for (int layer = 0; layer <= layers; ++layer)
                for (const WKSPointZ& p : onGround)
                    map.push_back({p.x, p.y, minHeight - 500 + (maxHeight - minHeight + 1000) * layer / layers});
            std::vector<WKSPointZ> image = map;
            // The way back needs map coordinates, so it must run before the ground points are
            // converted to degrees and metres.
            moveThrough(*xform, TransformReverse, image);
            toDegreesAndMetres(*xform, map);

            const auto listed = [](const std::vector<WKSPointZ>& points) {
                const auto list = create<IPointCollectionZ>(classes::Multipoint);
                check(list->SetPoints(static_cast<int32_t>(points.size()), points.data()));
                return list.query<IPointCollection>();
            };
            const auto made = create<IGeodataXformInit>(classes::RPCXform);
            // Ground comes first and image second here, the reverse of the polynomial and
            // projective fits. Any result other than S_OK counts as a failure.
            if (made->DefineFromControlPoints(listed(map).get(), listed(image).get()) != S_OK)
                fail(E_FAIL, "No rational polynomials come close to the transform.");
            return give(simpler, made.query<IGeodataXform>());
        });
    }
    PROPERTY(double, Tolerance, refinement_.tolerance);

private:
    // The shared course of the polynomial and projective approximations: sample the area, create
    // the class and let the callback fit it to the image and map points. The result is null until
    // the fit has succeeded.
    template<class I, class Fit>
    HRESULT approximate(const Guid& classId, IGeodataXform* xform, IEnvelope* area, int32_t count, int32_t leastLines,
                        IGeodataXform** simpler, Fit&& fit) {
        if (!simpler) return E_POINTER;
        *simpler = nullptr;
        if (!xform || !area) return E_INVALIDARG;
        return guarded([&] {
            const auto image = create<IPointCollection>(classes::Multipoint),
                       map = create<IPointCollection>(classes::Multipoint);
            sample(*xform, area, places(areaOf(area, *xform), count, leastLines), image.get(), map.get());
            const auto made = create<I>(classId);
            // A failed fit leaves here, before anything is handed to the caller.
            check(fit(*made, image.get(), map.get()));
            return give(simpler, Ref<IGeodataXform>(made));
        });
    }

    Refinement refinement_;
};
REGISTER_CLASS(RasterXformHelper);

}  // namespace
}  // namespace vexa
