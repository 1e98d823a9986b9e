// The space of an image as a spatial reference. Everything but its name is forwarded to an unknown reference inside.
#include <vexa/camera.h>
#include <vexa/image_space.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/text.h"
#include "platform/core/persisted.h"
#include "platform/core/xml.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

namespace vexa {
namespace {

// Ties the pixels of an image to a map and lets geometry carry the image's space as its reference.
// The transform in the state leads forward from image to map; TransformGeometry projects and clips
// shapes and runs them through it, in reverse on the way in. ToPixel and FromPixel need no map:
// they work from the native extent and the cell size, with a step named "Topup" between if the
// chain starts with one. That step and the approximate working transform are derived from the
// state, so afterStateChange must run whenever the transform is replaced.
struct ImageSpaceState {
    std::string name, alias, abbreviation, remarks;
    Ref<ISpatialReference> base = newReference(SpatialReference());
    // From image to map in the forward direction; null while the image isn't tied to a map.
    Ref<IGeodataXform> xform;
    // `extent` is compared with shapes in map coordinates, the other two with shapes in image
    // coordinates. Without a domain, the native extent takes its place.
    Ref<IEnvelope> extent, nativeExtent, domain;
    // Size of a pixel in units of the native extent; 0 means not known yet, and then ToPixel and
    // FromPixel return E_PENDING.
    double dx = 0, dy = 0;

    void fields(auto& a) {
        a("Name", name);
        a("Alias", alias);
        a("Abbreviation", abbreviation);
        a("Remarks", remarks);
        // Limited to these two forms, so a state from another form may come without it; see
        // check().
        a("SpatialReference", base, {.forms = inStream | inJson, .type = "SpatialReference"});
        a("GeodataXform", xform, {.type = "GeodataXform"});
        a("Extent", extent, {.since = 2, .type = "Envelope"});
        a("NativeExtent", nativeExtent, {.since = 2, .type = "Envelope"});
        a("Dx", dx, {.since = 3});
        a("Dy", dy, {.since = 3});
        a("Domain", domain, {.since = 4, .type = "Envelope"});
    }
    // The forwarding methods of the class use `base` without testing it, so it must not stay null.
    void check() {
        if (!base) base = newReference(SpatialReference());
    }
};

// Being a spatial reference itself, an object of this class can be set on a shape: moveIn puts
// `this` there, and takenOver later recognises the space from it.
class ImageCoordinateSystem final : public Object<ImageCoordinateSystem, IImageCoordinateSystem, IVEXASpatialReference,
                                                  PersistedInText<ImageCoordinateSystem>> {
public:
    static constexpr Guid clsid = classes::ImageCoordinateSystem;
    static constexpr auto className = "ImageCoordinateSystem";
    // Of the two state versions named here, 3 has Dx and Dy but no Domain, which exists since 4.
    static constexpr Versions versions = Versions::since({{6, 3}, {currentDocumentVersion, 4}});
    static constexpr bool raisesErrors = true;
    using State = ImageSpaceState;
    State state;

    PROPERTY(BSTR, Name, state.name);
    PROPERTY(BSTR, Alias, state.alias);
    PROPERTY(BSTR, Abbreviation, state.abbreviation);
    PROPERTY(BSTR, Remarks, state.remarks);

    // Not forwarded: the code is 0 whatever `base` holds.
    HRESULT get_FactoryCode(int32_t* code) override { return give(code, 0); }
    HRESULT get_VerticalCode(int32_t* code) override { return state.base->get_VerticalCode(code); }
    HRESULT put_VerticalCode(int32_t code) override { return state.base->put_VerticalCode(code); }
    HRESULT ExportToText(BSTR* text) override { return state.base->ExportToText(text); }
    HRESULT get_UnitFactor(double* factor) override { return state.base->get_UnitFactor(factor); }
    HRESULT get_ZUnitFactor(double* factor) override { return state.base->get_ZUnitFactor(factor); }
    HRESULT GetDomain(double* xMin, double* xMax, double* yMin, double* yMax) override {
        return state.base->GetDomain(xMin, xMax, yMin, yMax);
    }
    HRESULT SetDomain(double xMin, double xMax, double yMin, double yMax) override {
        return state.base->SetDomain(xMin, xMax, yMin, yMax);
    }
    HRESULT get_Resolution(double* resolution) override { return state.base->get_Resolution(resolution); }
    HRESULT put_Resolution(double resolution) override { return state.base->put_Resolution(resolution); }
    HRESULT get_Tolerance(double* tolerance) override { return state.base->get_Tolerance(tolerance); }
    HRESULT put_Tolerance(double tolerance) override { return state.base->put_Tolerance(tolerance); }
    HRESULT get_LeftLongitude(double* longitude) override { return state.base->get_LeftLongitude(longitude); }
    HRESULT put_LeftLongitude(double longitude) override { return state.base->put_LeftLongitude(longitude); }
    // The base reference plays no part, so spaces that differ in tolerance or domain can still be
    // the same. A reference of another class never is.
    HRESULT IsSame(ISpatialReference* other, VARIANT_BOOL* same) override {
        return IsEqual(queryAs<IClone>(other).get(), same);
    }

    HRESULT get_Reserved(int32_t* nothing) override { return give(nothing, 0); }
    HRESULT ImportFromVEXASpatialReference(BSTR text) override {
        const std::string xml = bstrToUtf8(text);
        // Refuses other text before any parsing. The tag may also occur deeper inside another
        // object, so the class of what was read is tested again below.
        if (xml.find("<ImageCoordinateSystem") == std::string::npos) return E_INVALIDARG;
        return guarded([&] {
            const Ref<ImageCoordinateSystem> read = implementation<ImageCoordinateSystem>(fromXml(xml).get());
            if (!read) fail(E_INVALIDARG, "This text describes no image space.");
            // The object read is a temporary, so its state can be taken instead of copied. The
            // transforms derived from the old state have to be renewed afterwards.
            state = std::move(read->state);
            afterStateChange();
        });
    }
    HRESULT ExportToVEXASpatialReference(BSTR* text, int32_t* bytes) override {
        if (!text || !bytes) return E_POINTER;
        return guarded([&] {
            // The size counts two bytes for each UTF-16 unit and includes the closing zero: a text
            // of 100 units gives 202.
            const std::string xml = toXml(static_cast<IImageCoordinateSystem*>(this));
            *bytes = static_cast<int32_t>(2 * (toUtf16(xml).size() + 1));
            return give(text, xml);
        });
    }

    // An image without a transform gives S_OK and a null reference, so callers must test the
    // result itself.
    HRESULT get_MapSpatialReference(ISpatialReference** reference) override {
        if (!reference) return E_POINTER;
        *reference = nullptr;
        return state.xform ? state.xform->get_SpatialReference(reference) : S_OK;
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override { return give(xform, state.xform); }
    HRESULT putref_GeodataXform(IGeodataXform* xform) override {
        // The transform is stored first, because afterStateChange looks for the topup step in the
        // new one.
        return guarded([&] { state.xform = Ref(xform), afterStateChange(); });
    }
    HRESULT get_Extent(IEnvelope** extent) override { return give(extent, state.extent); }
    HRESULT putref_Extent(IEnvelope* extent) override {
        // The approximation was made for the old extent; get_WorkingXform makes another when
        // asked.
        working_ = nullptr;
        return state.extent = Ref(extent), S_OK;
    }
    PROPERTY_OBJECT(IEnvelope, NativeExtent, state.nativeExtent);
    HRESULT get_CellSize(IPnt** size) override {
        return guarded([&] { return give(size, newPnt(state.dx, state.dy)); });
    }
    HRESULT put_CellSize(IPnt* size) override {
        if (!size) return E_INVALIDARG;
        return guarded([&] { std::tie(state.dx, state.dy) = coordsOf(size); });
    }
    HRESULT get_Domain(IEnvelope** domain) override {
        if (!domain) return E_POINTER;
        *domain = nullptr;
        if (!state.domain && !state.nativeExtent) return E_FAIL;
        // The caller gets a new envelope with this space as its reference, even when the box comes
        // from the native extent.
        return guarded([&] { return give(domain, newEnvelope(domainBox(), this)); });
    }
    HRESULT putref_Domain(IEnvelope* domain) override { return state.domain = Ref(domain), S_OK; }

    // Prepares the transform for an area and a cell size, both converted to the map's reference
    // first. A transform without IRasterXform has nothing to prepare, which counts as success.
    HRESULT PrepareXform(double cellWidth, double cellHeight, IEnvelope* extent) override {
        if (!extent || boxOf(extent).isEmpty()) return E_INVALIDARG;
        const auto raster = state.xform.query<IRasterXform>();
        if (!raster) return S_OK;
        return guarded([&] {
            const Ref<ISpatialReference> map = mapReference();
            // Project changes the envelope it is called on, and the caller's must stay as it was.
            const Ref<IEnvelope> area = copyOf(Ref<IEnvelope>(extent));
            Ref<ISpatialReference> extentReference;
            check(extent->get_SpatialReference(extentReference.out()));
            if (cellWidth > 0 && cellHeight > 0) {
                if (extentReference
                        .query<IImageCoordinateSystem>()) {  // no projection knows the size of pixels on the ground
                    // The size of a pixel is carried through the transform itself, over the given
                    // extent.
                    const CellSize cell =
                        cellSizeThrough(*state.xform, TransformForward, {cellWidth, cellHeight}, boxOf(extent), true);
                    cellWidth = cell.width;
                    cellHeight = cell.height;
                } else {
                    ProjectCellSize(cellWidth, cellHeight, systemOf(extentReference.get()), systemOf(map.get()),
                                    boxOf(extent));
                }
            }
            // If either reference is missing, the numbers of the extent are used as they are.
            if (map && extentReference) check(area->Project(map.get()));
            const Box2 box = boxOf(area.get());
            // If one side is missing, both are replaced, with 512 cells along the shorter side of
            // the area: 1024 by 2048 units give cells of 2.
            if (cellWidth == 0 || cellHeight == 0) cellWidth = cellHeight = std::min(box.width(), box.height()) / 512;
            check(raster->Prepare(0, cellWidth, cellHeight, area.get()));
        });
    }
    HRESULT get_WorkingXform(IGeodataXform** xform) override {
        if (!xform) return E_POINTER;
        return guarded([&] {
            // Made at the first request and kept until the transform or the extent changes. Other
            // transforms than sensors, and sensors without an extent, are handed out as they are.
            if (!working_ && state.extent && state.xform.query<ISensorXform>()) {
                // An empty extent makes this fail, and the whole call with it; a failed
                // approximation below merely falls back to the exact transform.
                check(PrepareXform(0, 0, state.extent.get()));
                const auto helper = create<IRasterXformHelper>(classes::RasterXformHelper);
                if (failed(helper->ApproximateProjective(state.xform.get(), state.extent.get(), working_.out())))
                    working_ = nullptr;  // the exact transform is used instead
            }
            return give(xform, working_ ? working_ : state.xform);
        });
    }

    // Whole numbers are the centres of pixels, and rows count downwards from the top. With a
    // native extent starting at x 100, its top at y 200 and cells of 2, the point (101, 199) is
    // column 0, row 0.
    HRESULT ToPixel(double x, double y, double* column, double* row) override {
        if (!column || !row) return E_POINTER;
        if (state.dx == 0 || state.dy == 0 || !state.nativeExtent) return E_PENDING;
        return guarded([&] {
            Coord p{x, y};
            // The native extent lies behind the topup step, so the point must pass that step
            // before it is compared with the box.
            if (topup_) moveThrough(*topup_, TransformForward, {&p, 1});
            const Box2 box = boxOf(state.nativeExtent.get());
            *column = (p.x - box.xMin) / state.dx - 0.5;
            *row = (box.yMax - p.y) / state.dy - 0.5;
        });
    }
    HRESULT FromPixel(double column, double row, double* x, double* y) override {
        if (!x || !y) return E_POINTER;
        if (state.dx == 0 || state.dy == 0 || !state.nativeExtent) return E_PENDING;
        return guarded([&] {
            const Box2 box = boxOf(state.nativeExtent.get());
            // The steps of ToPixel backwards: with cells of 2, left edge 100 and top 200, column 3
            // and row 1 give (107, 197), and the topup step is undone last.
            Coord p{(column + 0.5) * state.dx + box.xMin, box.yMax - (row + 0.5) * state.dy};
            if (topup_) moveThrough(*topup_, TransformReverse, {&p, 1});
            *x = p.x;
            *y = p.y;
        });
    }
    // Fits an affine transform to the four corners of the native extent and their pixels. The
    // corners give eight equations for six unknowns, so a topup step that bends the image is
    // matched approximately.
    HRESULT GetPixelXform(IGeodataXform** xform) override {
        if (!xform) return E_POINTER;
        *xform = nullptr;
        if (!state.nativeExtent) return E_PENDING;
        return guarded([&] {
            const Box2 box = boxOf(state.nativeExtent.get());
            // Without a topup step, an image of 100 by 100 pixels has its upper left corner at
            // (-0.5, -0.5) and its lower right one at (99.5, 99.5).
            const WKSPoint corners[]{
                {box.xMin, box.yMax}, {box.xMax, box.yMax}, {box.xMax, box.yMin}, {box.xMin, box.yMin}};
            WKSPoint pixels[4];
            for (size_t i = 0; i < 4; ++i) {
                const HRESULT result = ToPixel(corners[i].x, corners[i].y, &pixels[i].x, &pixels[i].y);
                // Only the native extent was tested above, so a missing cell size shows up here as
                // E_PENDING.
                if (result != S_OK) return result;
            }
            const auto affine = create<IPlanarAffine>(classes::PlanarAffine);
            check(affine->DefineFromControlPoints(4, corners, pixels));
            const auto made = create<IGeometricXform>(classes::GeometricXform);
            check(made.query<IGeodataXformInfo>()->put_Name(
                Bstr("ics [sensor: " + std::string(sensorName()) + "] to pixel (column, row) transformation")));
            check(made->putref_Transformation(affine.get()));
            return give(xform, Ref<IGeodataXform>(made));
        });
    }
    HRESULT GetRPCImageOffset(int32_t* column, int32_t* row) override {
        if (!column || !row) return E_POINTER;
        *column = *row = 0;
        // The offset stays 0, with success, unless one unit is one pixel and the sensor is an RPC.
        // The string_view makes this a comparison of characters, not of pointers.
        if (state.dx != 1 || state.dy != 1 || !state.nativeExtent || sensorName() != std::string_view("RPC"))
            return S_OK;
        return guarded([&] {
            // The edges lie half a pixel outside of the first pixel's centre, and y falls as rows
            // rise: xMin 99.5 gives column 100, yMax -199.5 gives row 200.
            const Box2 box = boxOf(state.nativeExtent.get());
            *column = static_cast<int32_t>(box.xMin + 0.5);
            *row = -static_cast<int32_t>(box.yMax - 0.5);
        });
    }

    HRESULT TransformGeometry(int32_t direction, IGeometry* geometry) override {
        if (!state.xform) return E_FAIL;
        if (!geometry) return E_INVALIDARG;
        return guarded([&] {
            // Direction 0 leads into this space, any other value out to the map. The shortcut
            // between spaces applies to the way in and must come first, since moveIn would project
            // the shape to the map.
            if (direction == 0 && takenOver(geometry)) return;
            direction == 0 ? moveIn(geometry) : moveOut(geometry);
        });
    }
    // Measures a pixel on the map: the point is taken back into the image, one cell is laid out
    // there, and its corners are sent forward again.
    HRESULT ComputeCellSizeAt(IGeometry* point, VARIANT_BOOL angular, double* width, double* height) override {
        if (!point) return E_POINTER;
        return guarded([&] {
            const Ref<ISpatialReference> map = mapReference();
            // This also covers a missing transform, for which mapReference gives null, so
            // `state.xform` can be used below.
            if (!map) fail(E_FAIL, "The image isn't tied to a map.");
            const Shape place = shapeIn(point, map.get());
            // An empty point becomes not-a-number and so ends at the centre of the domain, like
            // places outside of the image.
            Coord p = place.isEmpty() ? Coord{NAN, NAN} : place.points[0];
            moveThrough(*state.xform, TransformReverse, {&p, 1});
            if (!std::isfinite(p.x + p.y) || !domainBox().contains(p)) p = domainBox().centre();
            // The place and its neighbours one cell along x and one along y; their distances from
            // the first point become width and height.
            std::vector<Coord> cell{p, {p.x + state.dx, p.y}, {p.x, p.y + state.dy}};
            moveThrough(*state.xform, TransformForward, cell);

            Ref<ISpatialReference> own;
            check(point->get_SpatialReference(own.out()));
            const SpatialReference asked = systemOf(own.get());
            // A length divided by the semi-major axis is an angle in radians, and the unit factor
            // turns it into the reference's own unit. With an axis of 6378137 m and degrees, 30 m
            // are about 0.00027.
            const double unit = angular && asked.isGeographic() ? asked.semiMajorAxis() * asked.unitFactor() : 1;
            const SpatialReference system = systemOf(map.get());
            if (width) *width = distanceIn(system, cell[0], cell[1]) / unit;
            if (height) *height = distanceIn(system, cell[0], cell[2]) / unit;
        });
    }

    // Compares names, or the transforms if both have no name.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        return guarded([&] {
            const Ref<ImageCoordinateSystem> same = implementation<ImageCoordinateSystem>(other);
            // Matching names are enough, ignoring case, even if the transforms differ; in all
            // other cases the transforms decide. Empty names never match each other.
            const bool is =
                same && (same.get() == this || (!state.name.empty() && equalNoCase(state.name, same->state.name)) ||
                         sameXform(state.xform.get(), same->state.xform.get()));
            if (equal) give(equal, is);
            // Both results are success codes, so a caller that passes no `equal` must tell S_OK
            // from S_FALSE.
            return is ? S_OK : S_FALSE;
        });
    }

    void afterStateChange() {
        // Both are dropped before the search, so that a new chain without a topup step doesn't
        // keep the old one's.
        topup_ = working_ = nullptr;
        const auto chain = state.xform.query<ICompositeXform>();
        Ref<IGeodataXform> first;
        Bstr name;
        if (chain) check(chain->get_First(first.out()));
        const auto named = first.query<IGeodataXformInfo>();
        // The step is recognised by its name alone, and only in first place; the same step later
        // in the chain is ignored.
        if (named && named->get_Name(name.out()) == S_OK && equalNoCase(bstrToUtf8(name), "Topup")) topup_ = first;
    }

private:
    Ref<ISpatialReference> mapReference() const {
        Ref<ISpatialReference> reference;
        if (state.xform) check(state.xform->get_SpatialReference(reference.out()));
        return reference;
    }
    Box2 domainBox() const { return boxOf((state.domain ? state.domain : state.nativeExtent).get()); }
    const char* sensorName() const {
        const auto sensor = innerXform<ISensorXform>(state.xform.get());
        // RPC is asked first and wins if a sensor offers both interfaces. GetRPCImageOffset
        // compares with this text, so it must not be reworded.
        return sensor.query<IRPCXform>() ? "RPC" : sensor.query<IFrameXform>() ? "Frame" : "xf";
    }

    // False when nothing of the shape is left.
    static bool clip(IGeometry* geometry, const Box2& box) {
        // An empty box means no limit, not that everything is cut away.
        if (!box.isEmpty()) {
            const Ref<IEnvelope> area = newEnvelope(box);
            // Envelopes are asked first, as they must remain envelopes; a shape that offers
            // neither interface stays whole.
            if (const auto envelope = queryAs<IEnvelope>(geometry)) check(envelope->Intersect(area.get()));
            else if (const auto shape = queryAs<ITopologicalOperator>(geometry)) check(shape->Clip(area.get()));
        }
        VARIANT_BOOL empty = VARIANT_TRUE;
        check(geometry->get_IsEmpty(&empty));
        return !empty;
    }
    // The transform must exist, which TransformGeometry tests. Envelopes go through as extents;
    // other shapes take the way with heights if the transform offers IGeodataXform2, otherwise the
    // plane one.
    void move(vexaTransformDirection direction, IGeometry* geometry) const {
        if (const auto envelope = queryAs<IEnvelope>(geometry)) {
            check(state.xform->TransformExtent(direction, envelope.get()));
        } else if (state.xform.query<IGeodataXform2>()) {
            // Points without z are marked as having no height; a 0 would pass for a real one.
            makeZAware(geometry, noHeight);
            const auto adapter = create<ITransform3DXform>(classes::Transform3DXform);
            check(adapter->putref_GeodataXform(state.xform.get()));
            check(queryAs<ITransform3D>(geometry)->Transform3D(direction, adapter.query<ITransformation3D>().get()));
        } else {
            check(queryAs<ITransform2D>(geometry)->Transform(direction, state.xform.query<ITransformation>().get()));
        }
    }
    // The order matters: the shape is projected to the map, cut to the part the image covers, and
    // then transformed, so that the transform isn't given places far outside of the image.
    void moveIn(IGeometry* geometry) {
        const Ref<ISpatialReference> map = mapReference();
        if (map.query<ILocalCoordinateSystem>()) fail(E_FAIL, "The image is tied to another image, not to a map.");
        const Box2 extent = boxOf(state.extent.get());
        ReferenceState turned = referenceOf(map.get());
        // An image across the date line keeps its own range of longitudes.
        if (turned.system.isGeographic() && !extent.isEmpty()) {
            // The range starts half a turn before the centre of the image: an extent from 170 to
            // 190 degrees gives a range from 0 to 360, in which -175 becomes 185 and falls inside.
            turned.leftLongitude = extent.centre().x * turned.system.degreesPerUnit() - 180;
            check(geometry->Project(newReference(turned).get()));
        } else if (map) {
            check(geometry->Project(map.get()));
        }
        if (clip(geometry, extent)) move(TransformReverse, geometry);
        // The box around a transformed extent can reach beyond the image, so envelopes are cut
        // once more, now in image coordinates.
        if (const auto envelope = queryAs<IEnvelope>(geometry)) clip(envelope.get(), domainBox());
        // Labels the shape without moving it, so it has to come last. Shapes that were cut away
        // entirely get the reference too.
        check(geometry->putref_SpatialReference(this));
    }
    void moveOut(IGeometry* geometry) {
        // Here the cut is made before the transform as well, but in image coordinates. If nothing
        // is left, the shape just gets the map's reference.
        if (clip(geometry, domainBox())) move(TransformForward, geometry);
        check(geometry->putref_SpatialReference(mapReference().get()));
    }
    // Between two spaces of the same image a single step is enough. Going through the map would lose points that have
    // no place there.
    bool takenOver(IGeometry* geometry) {
        Ref<ISpatialReference> own;
        check(geometry->get_SpatialReference(own.out()));
        const auto other = implementation<ImageCoordinateSystem>(own.get());
        const auto chain = other ? other->state.xform.query<ICompositeXform>() : nullptr;
        int32_t count = 0;
        // The other space must be exactly one step in front of this one. Spaces with the same name
        // are left to the way through the map.
        if (!chain || equalNoCase(other->state.name, state.name) || chain->get_Count(&count) != S_OK || count != 2)
            return false;
        Ref<IGeodataXform> step, rest;
        check(chain->get_First(step.out()));
        check(chain->get_Last(rest.out()));
        // With the other chain being `step` followed by this space's own transform, `step` alone
        // leads from there to here.
        if (!sameXform(state.xform.get(), rest.get())) return false;
        if (const auto envelope = queryAs<IEnvelope>(geometry))
            check(step->TransformExtent(TransformForward, envelope.get()));
        else check(queryAs<ITransform2D>(geometry)->Transform(TransformForward, step.query<ITransformation>().get()));
        // The coordinates now belong to this space. Neither extent nor domain has cut the shape on
        // this path.
        check(geometry->putref_SpatialReference(this));
        return true;
    }

    // Not saved with the state but derived from it. A null `topup_` means that the chain has no
    // such step, a null `working_` that no approximation is at hand.
    Ref<IGeodataXform> topup_, working_;
};
REGISTER_CLASS(ImageCoordinateSystem);

}  // namespace
}  // namespace vexa
