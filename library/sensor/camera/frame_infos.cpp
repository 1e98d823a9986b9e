// FrameInfos: the images of a collection in their order, written as the lists of images and cameras that programs for
// measuring in images read.
#include <vexa/camera.h>

#include "platform/core/collection.h"
#include "platform/geometry/objects.h"

#include <set>

namespace vexa {
namespace {

// Holds images in order and turns them into JSON and back. SerializeJSONObject chooses by the
// option "f" between the full form, an array under "frameInfos" that DeserializeJSONObject takes
// back, and the separate lists of images and cameras from writeLists. writeLists picks the entries
// and the options, while each image writes itself through WriteJSON. Both public methods refuse a
// null json before any work starts.
class FrameInfos final
    : public Object<FrameInfos, Collection<FrameInfos, IFrameInfos, IFrameInfo>, IJSONObjectSerialize> {
public:
    static constexpr Guid clsid = classes::FrameInfos;
    static constexpr auto className = "FrameInfos";
    static constexpr auto elementName = "FrameInfo";
    static constexpr auto typeName = "ArrayOfFrameInfo";
    static constexpr Versions versions = Versions::from(320);

    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* json) override {
        if (!json) return E_INVALIDARG;
        return guarded([&] {
            const Variant wanted = property(options, "f");
            // A missing "f", or one that isn't text, selects the full form.
            const std::string shape = wanted.type() == VT_BSTR ? wanted.text() : "r";
            if (shape != "r") return writeLists(shape, options, jsonOf(json));
            const Ref<IJSONArray> list = newJsonArray(Json::array());
            check(SerializeJSONArray(options, list.get()));
            jsonOf(json)["frameInfos"] = std::move(jsonOf(list.get()));
        });
    }
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) override {
        if (!json) return E_INVALIDARG;
        return guarded([&] {
            const Json& whole = jsonOf(json);
            const auto found = whole.find("frameInfos");
            // A missing key and a value of the wrong kind give different error codes, so callers
            // can tell them apart.
            if (found == whole.end()) fail(E_FAIL, "The text holds no frames.");
            if (!found->is_array()) fail(E_POINTER, "The frames in the text are no list.");
            check(DeserializeJSONArray(options, newJsonArray(*found).get()));
        });
    }

private:
    void writeLists(const std::string& shape, IPropertySet* options, Json& out) const {
        Ref<IPropertySet> frameOptions(options), cameraOptions(options);
        // For "g" the two lists need different values of "f", so two new sets replace the
        // caller's, whose other options don't reach the images.
        if (shape == "g") {
            frameOptions = newPropertySet();
            cameraOptions = newPropertySet();
            setProperty(frameOptions.get(), "f", "f");
            setProperty(frameOptions.get(), "WGS84",
                        newReference(SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights)));
            setProperty(cameraOptions.get(), "f", "c");
        }
        // A shape not named here leaves both flags false, and no key is written.
        const bool withImages = shape == "f" || shape == "a" || shape == "g",
                   withCameras = shape == "c" || shape == "g";
        Json images = Json::array(), cameras = Json::array();
        std::set<std::string, NaturalLess> knownCameras;
        for (const Ref<IFrameInfo>& info : state.items) {
            Ref<IGeodataXform> xform;
            // A null entry leaves xform null and is passed over below, so add can use info without
            // a test.
            if (info) check(info->get_GeodataXform(xform.out()));
            const auto camera = xform.query<IFrameXform5>();
            if (!camera) continue;  // the lists hold images of frame cameras only
            const auto add = [&](Json& list, const Ref<IPropertySet>& how) {
                const Ref<IJSONObject> made = newJsonObject(Json::object());
                check(info->WriteJSON(how.get(), made.get()));
                list.push_back(std::move(jsonOf(made.get())));
            };
            Bstr id;
            check(camera->get_CameraID(id.out()));
            if (withImages) add(images, frameOptions);
            // The second part of insert's result is false for a known ID: images with the cameras
            // A, B, A give three images but two cameras.
            if (withCameras && knownCameras.insert(bstrToUtf8(id)).second) add(cameras, cameraOptions);
        }
        // A wanted list is written even when it is empty.
        if (withImages) out["images"] = std::move(images);
        if (withCameras) out["cameras"] = std::move(cameras);
    }
};
REGISTER_CLASS(FrameInfos);

}  // namespace
}  // namespace vexa
