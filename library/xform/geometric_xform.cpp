// Wraps any transformation of a plane (shift, rotation, perspective) as a geodata transform.
#include <vexa/xforms.h>

#include "xform/xform_class.h"

namespace vexa {
namespace {

// What a GeometricXform stores. One function, fields(), both reads and writes all forms of it, so
// the order of its calls is the order in a stream.
struct GeometricState : XformState {
    Ref<ITransformation> transformation;
    // Size of a cell on the image side divided by its size on the map side. 0 means not set.
    double cellsizeRatio = 0;

    void fields(auto& a) {
        a("Name", name, {.forms = inText});
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("Domains", domains, {.forms = inStream});
        auto affine = transformation.template query<IPlanarAffine>();
        auto projective = transformation.template query<IPlanarProjective>();
        // Whether the transformation is stored as an object of its own rather than as bare
        // numbers. In JSON an affine one is written as numbers only. When a stream is read, the
        // next line replaces this value by the stored one.
        bool whole = a.json ? !affine : !!transformation.template query<IPersistStream>();
        a("", whole, {.forms = inStream});
        if (whole || a.text || !(a.stream || a.text)) {
            // When writing, an absent transformation or one that goes out as numbers is left out.
            // When reading, it is asked for in any case, since text doesn't tell beforehand which
            // form it holds.
            if (a.reading || (transformation && whole)) a("Transformation", transformation);
        }
        // Other readers of JSON know a projective transformation by its parameters. These don't tell which side of the
        // horizon is the ground, so the whole transformation takes precedence here.
        if (a.reading ? !(a.json && transformation) : !whole || (a.json && projective))
            numbers(a, affine, projective, whole);
        a("CellsizeRatio", cellsizeRatio, {.since = 2});
        // In streams the name comes last and only from version 3 on, so the fields before it keep
        // their places for older versions. Text forms have it at the top.
        a("Name", name, {.since = 3, .forms = inStream});
    }

private:
    // Stores the coefficients of a transformation that has no stored form of its own. In a stream they follow a byte
    // for its kind.
    void numbers(auto& a, const Ref<IPlanarAffine>& affine, const Ref<IPlanarProjective>& projective, bool whole) {
        uint8_t kind = affine ? 1 : projective ? 2 : 0;
        // Reached when reading a stream that holds the whole object: neither a kind byte nor
        // numbers follow it, and reading on would take bytes of the next field.
        if (a.stream && whole) return;
        // Fails rather than write a document that silently lacks its transformation. A perspective
        // needs version 2 or later. Having no transformation at all is allowed and is stored as
        // kind 0.
        if (!a.reading && transformation && (!kind || (kind == 2 && a.version < 2)))
            fail(E_FAIL, "This transformation can't be stored in such a document.");
        a("", kind, {.forms = inStream});
        std::vector<double> six(6), eight(8);
        if (affine) check(affine->GetCoefficients(six.data()));
        else if (projective) check(projective->GetParameters(TransformForward, eight.data()));
        bool hasSix = false, hasEight = false;
        // A stream has just the list that its kind announces. Text has no kind, so on reading both
        // names are tried and the results tell which was there.
        if (a.text ? a.reading || kind == 1 : kind == 1) hasSix = a("Coefficients", counted(six, 6));
        if (a.text ? a.reading || kind == 2 : kind == 2) hasEight = a("ProjectiveParameters", counted(eight, 8));
        if (!a.reading) return;
        // SetCoefficients and SetParameters get a bare pointer and rely on 6 and 8 numbers, so
        // another length must be refused before.
        if ((hasSix && six.size() != 6) || (hasEight && eight.size() != 8))
            fail(E_FAIL, "The stored transformation is damaged.");
        // Kind 0 in a stream means no transformation, so an earlier one must not survive. In text,
        // one that was read as a whole object stays unless numbers replace it.
        if (a.stream) transformation = nullptr;
        if (hasSix) {
            const auto made = create<IPlanarAffine>(classes::PlanarAffine);
            check(made->SetCoefficients(six.data()));
            transformation = made;
        } else if (hasEight) {
            const auto made = create<IPlanarProjective>(classes::PlanarProjective);
            check(made->SetParameters(TransformForward, eight.data()));
            transformation = made;
        }
    }
};

class GeometricXform final
    : public XformClass<GeometricXform, IGeometricXform, IGeometricXform2, NamedXform<GeometricXform>> {
public:
    static constexpr Guid clsid = classes::GeometricXform;
    static constexpr auto className = "GeometricXform";
    static constexpr Versions versions{-1, -1, 1, 1, 2, 2, 2, 2, 2, 3};
    using VersionWord = int32_t;
    using State = GeometricState;
    State state;

    HRESULT putref_Domains(IGeometryCollection* domains) override { return state.domains = Ref(domains), S_OK; }
    HRESULT get_Transformation(ITransformation** transformation) override {
        return transformation ? give(transformation, state.transformation) : S_FALSE;
    }
    // Keeps a reference to the caller's object, not a copy, so later changes to that object also
    // act here. Null removes the transformation, and moving points then gives E_PENDING.
    HRESULT putref_Transformation(ITransformation* transformation) override {
        return state.transformation = Ref(transformation), S_OK;
    }
    PROPERTY(double, CellsizeRatio, state.cellsizeRatio);

    // With a ratio set, the cell size follows from it alone, and neither the area nor the
    // transformation is used. With a ratio of 2, a cell of 30 becomes 15 on the way to the map and
    // 30 again in reverse.
    HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                              IEnvelope* area) override {
        // Written as a negation so that not-a-number also falls back to the general computation,
        // like 0 and negative ratios.
        if (!(state.cellsizeRatio > 0)) return BasicXform::TransformCellsize(direction, width, height, area);
        if (!width || !height) return E_POINTER;
        const double factor = direction == TransformForward ? 1 / state.cellsizeRatio : state.cellsizeRatio;
        *width *= factor;
        *height *= factor;
        return S_OK;
    }

private:
    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        if (!state.transformation) return E_PENDING;
        // Relies on Coord having the same layout as WKSPoint, two doubles in the order x, y. The
        // array is both source and target, so the points are replaced in place.
        auto* data = reinterpret_cast<WKSPoint*>(points.data());
        return state.transformation->TransformPointsFF(direction, static_cast<int32_t>(points.size()), data, data);
    }
};
REGISTER_CLASS(GeometricXform);

}  // namespace
}  // namespace vexa
