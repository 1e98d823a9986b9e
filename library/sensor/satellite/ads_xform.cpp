// ADSXform: images of ADS line scanners as a transform for hosts. The image is opened when it is first needed, and
// copies of the transform share it.
#include <vexa/data_elements.h>
#include <vexa/satellite.h>

#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/satellite/ads_image.h"
#include "xform/xform_class.h"

#include <mutex>

namespace vexa {
namespace {

// The image is not among the fields, so what is persisted is the file names, and a transform that
// was read opens them itself.
struct AdsState : SensorState {
    std::array<std::string, 4> files;
    std::shared_ptr<const AdsImage> image;  // opened from these files

    AdsState() { reference = newReference(SpatialReference::fromCode(4326)); }
    void fields(auto& a) {
        a("SpatialReference", reference, {.forms = inText, .type = "SpatialReference"});
        // The names follow the order of the array, which is also the order in which AdsImage takes
        // its files: index 2 is the orientation, index 3 the adjusted one.
        for (size_t i = 0; i < files.size(); ++i)
            a(std::array{"Sup", "Cam", "Odf", "Adj"}[i], files[i], {.forms = inStream | inXml});
        a("ConstantZ", constantZ);
        a("ZFactor", zFactor);
        a("ZOffset", zOffset);
        a("CorrectGeoid", as<int16_t>(correctGeoid));
        a("RequireDEM", as<int16_t>(requireDem));
        groundField(a, dem);
    }
    // Forgets the image, so that the next use opens the files that the state names by then.
    void check() { image = nullptr; }
};

class ADSXform final : public SensorXformClass<ADSXform, IADSXform2, NamedXform<ADSXform>, IItemPaths2> {
public:
    static constexpr Guid clsid = classes::ADSXform;
    static constexpr auto className = "ADSXform";
    static constexpr Versions versions = Versions::from(8);
    using VersionWord = int32_t;
    using State = AdsState;
    State state;

    // The library's ground coordinates are longitude and latitude, so no other reference can be
    // set.
    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_INVALIDARG; }
    // Having no points is no error here. The answer comes before the image would be opened, so it
    // needs no files.
    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        return points && count > 0 ? SensorXform::Transform3D(direction, count, points) : S_FALSE;
    }
    // Needs an open image. moveWithHeights() sees to that before the base class goes to work.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        state.image->move(direction, points);
    }

    HRESULT GetFiles(BSTR* sup, BSTR* cam, BSTR* odf, BSTR* adj) override {
        return guarded([&] {
            BSTR* const out[]{sup, cam, odf, adj};
            // A caller may pass null for the names it doesn't want.
            for (size_t i = 0; i < state.files.size(); ++i)
                if (out[i]) check(give(out[i], state.files[i]));
        });
    }
    HRESULT Init(BSTR sup, BSTR cam, BSTR odf, BSTR adj) override {
        return guarded([&] {
            std::array files{bstrToUtf8(sup), bstrToUtf8(cam), bstrToUtf8(odf), bstrToUtf8(adj)};
            // Without an adjusted orientation the plain one takes its place, so a null fourth name
            // after "a.odf" stores "a.odf" twice.
            if (files[3].empty()) files[3] = files[2];
            // Giving the same files again keeps the open image. Other files drop it, and they are
            // opened at the next use, so a wrong name isn't noticed here.
            if (files != state.files) {
                state.files = files;
                state.image = nullptr;
            }
        });
    }
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (!name) return E_INVALIDARG;
        if (!value) return E_POINTER;
        return guarded([&] {
            // This may be the call that opens the image, so its failures can also be those of
            // missing files or of the library.
            const auto number = image().property(bstrToUtf8(name));
            if (!number) fail(E_INVALIDARG, "The image has no property " + bstrToUtf8(name) + ".");
            *value = Variant(*number).detach();
        });
    }
    HRESULT GetFirstRecordTable(int32_t* count, VARIANT* records) override {
        // The 12, like the 2 for pairs, has to agree with the record lengths in AdsImage::table(),
        // or the count comes out wrong.
        return giveTable(AdsImage::firstRecords, 12, count, records);
    }
    HRESULT GetSecondRecordTable(int32_t* count, VARIANT* records) override {
        return giveTable(AdsImage::secondRecords, 12, count, records);
    }
    HRESULT GetPairTable(int32_t* count, VARIANT* pairs) override {
        return giveTable(AdsImage::pairs, 2, count, pairs);
    }

    HRESULT GetPaths(IStringArray**) override { return E_NOTIMPL; }
    HRESULT GetPathsWithOptions(IItemPathsOptions*, IStringArray**) override { return E_NOTIMPL; }
    HRESULT ReplacePaths(IStringArray* from, IStringArray* to) override {
        if (!from || !to) return E_INVALIDARG;
        return guarded([&] {
            const std::vector<std::string> oldPaths = valuesOf(from), newPaths = valuesOf(to);
            if (oldPaths.size() != newPaths.size()) fail(E_INVALIDARG, "The numbers of old and new paths differ.");
            for (std::string& file : state.files)
                for (size_t i = 0; i < oldPaths.size(); ++i) {
                    // The empty second part makes the folder end in a separator, so "/flight"
                    // covers "/flight/a.odf" but not "/flight2/a.odf".
                    const bool isFolder = file.starts_with(joinPath(oldPaths[i], ""));
                    if (!isFolder && file != oldPaths[i]) continue;
                    file =
                        isFolder ? joinPath(newPaths[i], file.substr(joinPath(oldPaths[i], "").size())) : newPaths[i];
                    // The first pair that fits wins. With "/a" to "/b" and "/b" to "/c", the file
                    // "/a/x" becomes "/b/x" and isn't carried on to "/c/x".
                    break;
                }
        });
    }

protected:
    void moveWithHeights(vexaTransformDirection direction, std::span<WKSPointZ> points) override {
        // Has to come first: opening the image may set the constant height, which the base class
        // needs for points without heights.
        image();
        SensorXform::moveWithHeights(direction, points);
    }

private:
    const AdsImage& image() {
        // Two threads that use a new transform at once would otherwise both open the image.
        const std::lock_guard lock(opening_);
        if (!state.image) {
            // The fourth file isn't tested, because Init() fills it from the third.
            for (size_t i = 0; i < 3; ++i)
                if (state.files[i].empty()) fail(E_PENDING, "The transform has no files yet.");
            // The height below counts as unset while it is zero. With an AVERAGEZ of 400 it
            // becomes 400, and an image without that property leaves it at zero.
            state.image = std::make_shared<const AdsImage>(state.files);
            // The supplier's library knows the mean height of the ground. It is used unless a constant height was set.
            if (state.constantZ == 0) state.constantZ = state.image->property("AVERAGEZ").value_or(0);
        }
        return *state.image;
    }
    HRESULT giveTable(AdsImage::Table table, size_t each, int32_t* count, VARIANT* numbers) {
        if (!count || !numbers) return E_POINTER;
        return guarded([&] {
            const std::vector<double> all = image().table(table);
            // An empty table is reported as an error, so a count of zero is not given out.
            if (all.empty()) fail(E_INVALIDARG, "The image has no such table.");
            *count = static_cast<int32_t>(all.size() / each);
            *numbers = Variant(all).detach();
        });
    }
    // Belongs to the object and not to the state, so it plays no part when the state is copied or
    // persisted.
    std::mutex opening_;
};
REGISTER_CLASS(ADSXform);

}  // namespace
}  // namespace vexa
