// A location with its position along further dimensions, and the distance at which something was found from it. As a
// geometry it behaves like the location.
#include <vexa/multidimensional.h>

#include "platform/core/persisted.h"

namespace vexa {
namespace {

// Its spatial side is entirely that of the held location: each IGeometry call goes through pass,
// which hands it on with its arguments and result unchanged. ID, definition and distance only go
// along with it and don't influence a geometric answer.
class MultidimensionalGeometry final
    : public Object<MultidimensionalGeometry, IMultidimensionalGeometry, IGeometry,
                    StreamForm<MultidimensionalGeometry>, VersionForm<MultidimensionalGeometry>,
                    XmlForm<MultidimensionalGeometry>> {
public:
    static constexpr Guid clsid = classes::MultidimensionalGeometry;
    static constexpr auto className = "MultidimensionalGeometry";
    static constexpr Versions versions = Versions::from(11, 2);
    struct State {
        // Stays -1 until put_ID is called or a stored form is read.
        int32_t id = -1;
        Ref<IGeometry> location;
        Ref<IMultidimensionalDefinition> definition;
        double distance = 0;
        // The definition is listed twice because its place depends on the form: before the
        // distance in a stream, after it in text. Both entries refer to the same member, so moving
        // either one changes a stored layout.
        void fields(auto& a) {
            a("ID", id, {.since = 2});
            a("Location", location, {.type = "Geometry"});
            a("MdDef", definition, {.forms = inStream});
            a("Distance", distance);
            a("MdDef", definition, {.forms = inText, .type = "MultidimensionalDefinition"});
        }
    };
    State state;

    PROPERTY(int32_t, ID, state.id);
    PROPERTY_OBJECT(IGeometry, Location, state.location);
    PROPERTY_OBJECT(IMultidimensionalDefinition, MultidimensionalDefinition, state.definition);
    PROPERTY(double, Distance, state.distance);

    // IGeometry
    HRESULT get_GeometryType(vexaGeometryType* type) override { return pass(&IGeometry::get_GeometryType, type); }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return pass(&IGeometry::get_SpatialReference, reference);
    }
    // Acts on the held location itself, as SetEmpty and Project do; nothing is copied here first.
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        return pass(&IGeometry::putref_SpatialReference, reference);
    }
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override { return pass(&IGeometry::get_IsEmpty, empty); }
    HRESULT SetEmpty() override { return pass(&IGeometry::SetEmpty); }
    HRESULT QueryEnvelope(IEnvelope* envelope) override { return pass(&IGeometry::QueryEnvelope, envelope); }
    HRESULT get_Envelope(IEnvelope** envelope) override { return pass(&IGeometry::get_Envelope, envelope); }
    HRESULT Project(ISpatialReference* reference) override { return pass(&IGeometry::Project, reference); }
    HRESULT SnapToSpatialReference() override { return pass(&IGeometry::SnapToSpatialReference); }

private:
    // Calls the given method on the location. Without one, as after creation, it returns E_PENDING
    // and leaves the out parameters untouched.
    template<class... Parameters, class... Values>
    HRESULT pass(HRESULT (IGeometry::*operation)(Parameters...), Values... values) {
        return state.location ? (state.location.get()->*operation)(values...) : E_PENDING;
    }
};
REGISTER_CLASS(MultidimensionalGeometry);

}  // namespace
}  // namespace vexa
