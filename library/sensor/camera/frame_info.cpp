// FrameInfo: what is known of one image of a collection. It is written as JSON for programs that measure in images, as
// a camera, as a frame taken by a camera, or as both.
#include <vexa/camera.h>
#include <vexa/raster_dataset.h>

#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/core/persisted.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "sensor/camera/prepared_camera.h"

#include <nlohmann/json.hpp>

#include <cmath>

namespace vexa {
namespace {

struct FrameRecord {
    int32_t id = -1;
    double acquisitionDate = 0;  // days since 1899-12-30
    std::string uri;
    Ref<IPoint> center;
    Ref<IGeodataXform> xform;
    Ref<IPropertySet> properties;
    std::string make, model;  // known only of images that were read, never of stored records

    // Reads path, camera and transform of an image. Raises E_FAIL when the raster doesn't come from a file.
    void readFrom(IUnknown* raster);
    // `shape` is one of the shapes of WriteJSON. Raises E_FAIL, and writes nothing, for images without a frame camera.
    void write(Json& out, std::string_view shape, ISpatialReference* gps) const;

    void fields(auto& a) {
        if (a.json && a.reading) {
            uri.clear();
            center = nullptr;
            xform = nullptr;
            properties = nullptr;
        }
        a("id", id);
        a("acquisitionDate", acquisitionDate);
        a("uri", uri);
        a("center", center, {.shared = true, .type = "Point"});
        a("GeodataXform", xform, {.shared = true, .type = "GeodataXform"});
        a("properties", properties, {.shared = true, .type = "PropertySet"});
    }

private:
    void writeFrame(Json& out, IFrameXform& camera, ISpatialReference* gps) const;
    void writeCamera(Json& out, IFrameXform& camera) const;
};

double millisecondsSince1970(double days) {
    // The time of day counts forward also before 1899-12-30.
    const double day = std::trunc(days), time = std::fabs(days - day);
    return std::round((day - 25569 + time) * 86400000);
}
// The file at the bottom of a chain of raster functions.
Ref<IRasterDataset> fileBehind(IUnknown* raster) {
    struct Search final : ForeachOperator {
        Ref<IRasterDataset> dataset;
        HRESULT BeforeOperate(IUnknown* node) override {
            if (!functionOf(node).function) dataset = queryAs<IRasterDataset>(node);
            return dataset ? E_ABORT : S_OK;
        }
    } search;
    const HRESULT result = ForeachDataset(raster, search);
    if (!search.dataset) check(result);
    return search.dataset;
}
Ref<IGeodataXform> xformOf(IUnknown* raster) {
    Ref<IGeodataXform> xform;
    if (const auto placed = queryAs<IRaster2>(raster)) check(placed->get_GeodataXform(xform.out()));
    else if (const auto data = queryAs<IGeoDataset2>(raster)) check(data->get_GeodataXform(xform.out()));
    return xform;
}

void FrameRecord::readFrom(IUnknown* raster) {
    if (!raster) fail(E_INVALIDARG, "A frame needs its raster.");
    xform = xformOf(raster);
    const Ref<IRasterDataset> file = fileBehind(raster);
    if (!file) fail(E_FAIL, "The raster comes from no file.");
    Bstr path;
    check(file->get_CompleteName(path.out()));
    uri = bstrToUtf8(path);
    const auto known = file.query<IRasterKeyProperties>();
    const auto text = [&](const char* name) {
        Variant value;
        return known && known->GetProperty(Bstr(name), value.out()) == S_OK ? value.text() : std::string();
    };
    make = text("EXIF_Make");
    model = text("EXIF_Model");
}

void FrameRecord::write(Json& out, std::string_view shape, ISpatialReference* gps) const {
    const auto camera = xform.query<IFrameXform5>();
    if (!camera) fail(E_FAIL, "No frame camera took this image.");
    Bstr id;
    check(camera->get_CameraID(id.out()));
    const std::string cameraId = bstrToUtf8(id);
    JsonElement element(out);
    if (shape == "c") {
        element.set("id", cameraId);
    } else {
        element.set("id", static_cast<int64_t>(this->id));
        if (gps) element.set("Name", splitPath(uri).name);
        else element.set("uri", uri);
        element.set("acquisitionDate", millisecondsSince1970(acquisitionDate));
        element.set("CameraID", cameraId);
        if (center) element.set("center", center.get());
    }
    if (shape == "r") {
        element.set("GeodataXform", xform.get());
        if (properties) element.set("properties", properties.get());
    }
    if (shape == "f" || shape == "a") writeFrame(out, *camera, gps);
    if (shape == "c" || shape == "a") writeCamera(out, *camera);
}

void FrameRecord::writeFrame(Json& out, IFrameXform& camera, ISpatialReference* gps) const {
    Ref<IPoint> position;
    check(camera.get_SensorPosition(position.out()));
    if (position && gps) {
        WKSPointZ position3D{};
        check(position->QueryCoords(&position3D.x, &position3D.y));
        check(position->get_Z(&position3D.z));
        Ref<IGeodataXform> frame;  // a local reference, in which the position is told
        check(camera.get_LSR(frame.out()));
        if (const auto local = frame.query<IGeodataXform3D>())
            check(local->Transform3D(TransformForward, 1, &position3D));
        Ref<ISpatialReference> reference;
        check(camera.get_SpatialReference(reference.out()));
        const SpatialReference map = systemOf(reference.get()), degrees = systemOf(gps);
        // A camera has its height in the unit of its map. Only between two vertical systems, a projection converts it.
        if (map.isProjected() && !(map.verticalCode() && degrees.verticalCode())) position3D.z *= map.unitFactor();
        Projection(map, degrees).apply(&position3D.x, &position3D.y, &position3D.z, 1);
        JsonElement place(out["gps"]);
        place.set("longitude", position3D.x);
        place.set("latitude", position3D.y);
        place.set("altitude", position3D.z);
    } else if (position) {
        JsonElement(out).set("PerspectiveCenter", position.get());
    }
    double omega = 0, phi = 0, kappa = 0;
    VARIANT_BOOL clockwise = VARIANT_FALSE;
    check(camera.QueryOrientationAngles(&omega, &phi, &kappa, &clockwise));
    JsonElement angles(out["orientation"]);
    angles.set("omega", omega);
    angles.set("phi", phi);
    angles.set("kappa", kappa);
    angles.set("Clockwise", clockwise != VARIANT_FALSE);
}

void FrameRecord::writeCamera(Json& out, IFrameXform& camera) const {
    JsonElement element(out);
    element.set("make", make);
    element.set("model", model);
    double focalLength = 0;
    check(camera.get_FocalLength(&focalLength));
    element.set("FocalLength", focalLength / 1000);  // film units are micrometres, this element is in millimetres

    Ref<IGeodataXform> interior;
    check(camera.get_InteriorOrientation(interior.out()));
    const PlaneXform film(interior.get());
    if (!film.forward()) return;
    const auto& a = *film.forward();
    const double width = std::hypot(a[1], a[2]), height = std::hypot(a[4], a[5]);
    const double columns = std::fabs(2 * a[0] / width) + 1.5, rows = std::fabs(2 * a[3] / height) + 1.5;
    if (!(columns < INT32_MAX && rows < INT32_MAX)) return;
    element.set("pixelSize", (width + height) / 2000);
    element.set("rows", static_cast<int64_t>(rows));  // the origin of the film is its middle
    element.set("cols", static_cast<int64_t>(columns));
}

class FrameInfo final : public Object<FrameInfo, IFrameInfo, PersistedInText<FrameInfo>> {
public:
    static constexpr Guid clsid = classes::FrameInfo;
    static constexpr auto className = "FrameInfo";
    static constexpr Versions versions = Versions::from(320);
    using State = FrameRecord;
    State state;

    PROPERTY(int32_t, ID, state.id);
    HRESULT get_URI(BSTR* path) override {
        if (path) *path = nullptr;
        return path && state.uri.empty() ? S_FALSE : give(path, state.uri);
    }
    HRESULT put_URI(BSTR path) override { return keep(state.uri, path); }
    PROPERTY(double, AcquisitionDate, state.acquisitionDate);
    PROPERTY_OBJECT(IPoint, Center, state.center);
    PROPERTY_OBJECT(IGeodataXform, GeodataXform, state.xform);
    PROPERTY_OBJECT(IPropertySet, Properties, state.properties);
    HRESULT WriteJSON(IPropertySet* options, IJSONObject* json) override {
        if (!json) return E_INVALIDARG;
        return guarded([&] {
            const Variant shape = property(options, "f");
            state.write(jsonOf(json), shape.type() == VT_BSTR ? shape.text() : "r",
                        property(options, "WGS84").object<ISpatialReference>().get());
        });
    }
    HRESULT InitFromRaster(int32_t id, IUnknown* raster) override {
        return guarded([&] { state.id = id, state.readFrom(raster); });
    }

    // Two FrameInfos are equal only if they are the same object.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override { return IsIdentical(other, equal); }
};
REGISTER_CLASS(FrameInfo);

}  // namespace
}  // namespace vexa
