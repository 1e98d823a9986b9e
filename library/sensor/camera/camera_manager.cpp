// CameraManager: the camera database as hosts see it. It is read from the file beside the library.
#include <vexa/camera.h>
#include <vexa/raster_dataset.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/record.h"
#include "platform/core/shown_text.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_input.h"
#include "sensor/camera/camera_database.h"
#include "common/module.h"

#include <algorithm>
#include <set>

namespace vexa {
namespace {

// Turns a property into a number whether it is stored as a number or as text: "(24)" gives 24.
// Other types and unreadable text give 0, which CameraFacts takes for unknown.
double numberOf(const Variant& value) {
    if (value.isNumber()) return value.as<double>();
    if (value.type() != VT_BSTR) return 0;
    std::string text = value.text();  // some files write numbers in brackets
    std::erase_if(text, [](char c) { return c == '(' || c == ')'; });
    double number = 0;
    return readNumber(text, number) ? number : 0;
}

// `value` returns the text under a property name. Each fact has two possible names, its own and that of EXIF; the first
// one wins.
CameraFacts readFacts(auto&& value) {
    // The EXIF name is asked for only when the plain one gives an empty value.
    const auto either = [&](const char* name, const char* exif) {
        const Variant plain = value(name);
        return plain.empty() ? value(exif) : plain;
    };
    const auto text = [&](const char* name, const char* exif) { return shownText(either(name, exif)); };
    const auto pixels = [&](const char* name, const char* exif) {
        // Checked before the cast, which is undefined out of range. A size below 1 counts as
        // unknown.
        const double number = numberOf(either(name, exif));
        return number >= 1 && number <= INT32_MAX ? static_cast<int32_t>(number) : 0;
    };
    return {text("make", "EXIF_Make"), text("model", "EXIF_Model"), numberOf(either("focallength", "EXIF_FocalLength")),
            pixels("columns", "EXIF_PixelXDimension"), pixels("rows", "EXIF_PixelYDimension")};
}
CameraFacts factsOf(IPropertySet* properties) {
    return readFacts([&](const char* name) { return property(properties, name); });
}
// The dataset is taken by value because a subdataset is exchanged for the file that contains it.
// From there on both properties and raster size come from that file.
CameraFacts factsOf(Ref<IRasterDataset> dataset) {
    Bstr path;
    check(dataset->get_CompleteName(path.out()));
    // A subdataset's camera stands in the metadata of the whole file.
    if (const std::string name = bstrToUtf8(path); IsSubDataset(name))
        dataset = openDataset(ExtractFileName(name)).query<IRasterDataset>();
    const auto properties = dataset.query<IRasterKeyProperties>();
    if (!properties) fail(E_INVALIDARG, "The image has no properties.");
    // Plain names aren't asked of the dataset and come back empty, so readFacts falls through to
    // the EXIF names. The result of GetProperty isn't checked, since an image may lack any of
    // them.
    CameraFacts facts = readFacts([&](const char* name) {
        Variant value;
        if (std::string_view(name).starts_with("EXIF_")) properties->GetProperty(Bstr(name), value.out());
        return value;
    });
    Ref<IRasterInfo> info;
    // The raster's own width and height replace what EXIF says, which can differ once an image has
    // been resized. Without raster information the EXIF size stays.
    if (const auto blocks = dataset.query<IRawBlocks>(); blocks && blocks->get_RasterInfo(info.out()) == S_OK && info) {
        check(info->get_Width(&facts.columns));
        check(info->get_Height(&facts.rows));
    }
    return facts;
}
// Reads what an image's metadata says of its camera; empty when `image` isn't an image.
std::optional<CameraFacts> factsOf(const VARIANT& image) {
    // Text is taken as the name of a dataset to open. An object is tried as a dataset first and as
    // a property set second, so one that is both is read as a dataset.
    const Variant value(image);
    if (value.type() == VT_BSTR) {
        if (value.text().empty()) fail(E_INVALIDARG, "The image has no name.");
        return factsOf(openDataset(value.text()).query<IRasterDataset>());
    }
    if (const auto dataset = value.object<IRasterDataset>()) return factsOf(dataset);
    if (const auto properties = value.object<IPropertySet>()) return factsOf(properties.get());
    return std::nullopt;
}

// Loads the database once, on construction, and then answers from memory. The searches share
// giveFound, which turns a position into a copy of the record, while makes and rig names go
// through list. Find methods insist on one certain camera; Match methods settle for the most
// similar.
class CameraManager final : public Object<CameraManager, ICameraManager> {
public:
    static constexpr Guid clsid = classes::CameraManager;
    static constexpr auto className = "CameraManager";
    static constexpr bool perThread = true;
    static constexpr bool raisesErrors = true;

    CameraManager() {
        std::string text;
        // Without the file the object can't be created. A damaged file has the same effect,
        // through the constructor of CameraDatabase.
        if (!readFileIfThere(libraryFolder() + "/DigitalCameras.dat", text))
            fail(E_FAIL, "Failed to open the camera database file.");
        database_ = CameraDatabase(text);
    }

    HRESULT get_CameraCount(int32_t* count) override { return give(count, database_.names().size()); }
    HRESULT GetCamera(int32_t index, IPropertySet** camera) override {
        return element(database_.cameras(), index, camera);
    }
    // S_FALSE when no camera or more than one has the name. An empty make or model is an error
    // instead.
    HRESULT FindCamera(BSTR make, BSTR model, IPropertySet** camera) override {
        return giveFound(camera, [&] { return database_.find({bstrToUtf8(make), bstrToUtf8(model)}); });
    }
    HRESULT MatchCamera(BSTR make, BSTR model, IPropertySet** camera) override {
        // The return type is spelled out because the branches return an optional and a plain
        // position.
        return giveFound(camera, [&]() -> std::optional<size_t> {
            const CameraFacts wanted{bstrToUtf8(make), bstrToUtf8(model)};
            if (const auto only = database_.find(wanted)) return only;
            const std::vector<size_t> found = database_.like(cameraName(wanted.make, wanted.model));
            if (found.empty()) fail(E_NO_SUCH_CAMERA);
            // like puts the best first. A name that fits two cameras with different comments
            // therefore gives the first of them in name order, where FindCamera gives none.
            return found.front();
        });
    }
    HRESULT GetMakes(IStringArray** makes) override {
        return list(makes, [&](auto& texts) {
            for (const auto& camera : database_.cameras()) texts.push_back(camera.make);
        });
    }
    HRESULT GetModels(BSTR makePrefix, IStringArray** models) override {
        if (!models) return E_POINTER;
        return guarded([&] {
            const std::string prefix = bstrToUtf8(makePrefix);
            std::vector<std::string> texts;
            const auto begins = [&](const std::string& text) {
                // A text shorter than the prefix is left whole by substr and then compares
                // unequal. An empty prefix fits every text, which is how GetAllModels gets its
                // result.
                return equalNoCase(text.substr(0, prefix.size()), prefix);
            };
            // A name may begin with a shorter form of the make ("NIKON" for "NIKON CORPORATION").
            for (const auto& [name, index] : database_.names())
                if (const auto& camera = database_.cameras()[index]; begins(name) || begins(camera.make))
                    texts.push_back(camera.model);
            // The models come in the order of the full names. Unlike list, this drops no
            // duplicates, so two makes with the same model give it twice.
            return give(models, newStringArray(texts));
        });
    }
    HRESULT GetAllModels(IStringArray** models) override { return GetModels(nullptr, models); }
    // S_FALSE means that the argument isn't an image. If no camera fits, the error code of fitting
    // tells whether the name, the focal length or the size is the reason.
    HRESULT FindCameraForImage(VARIANT image, IPropertySet** camera) override {
        return giveFound(camera, [&] {
            const auto facts = factsOf(image);
            return facts ? std::optional(database_.fitting(*facts)) : std::nullopt;
        });
    }
    // Here S_FALSE also stands for an image without a similar camera, because closest returns
    // nothing instead of failing.
    HRESULT MatchCameraForImage(VARIANT image, IPropertySet** camera) override {
        return giveFound(camera, [&] {
            const auto facts = factsOf(image);
            return facts ? database_.closest(*facts) : std::nullopt;
        });
    }
    HRESULT GetRigNames(IStringArray** names) override {
        return list(names, [&](auto& texts) {
            for (const auto& rig : database_.rigs()) texts.push_back(rig.name);
        });
    }
    HRESULT get_RigCount(int32_t* count) override { return give(count, database_.rigs().size()); }
    HRESULT GetRig(int32_t index, IPropertySet** rig) override { return element(database_.rigs(), index, rig); }
    HRESULT FindRig(BSTR name, IPropertySet** rig) override {
        return giveFound(
            rig,
            [&]() -> std::optional<size_t> {
                // The whole name must match apart from letter case; comments in brackets aren't
                // dropped as they are for cameras. The first of several rigs with the same name is
                // returned.
                const auto found = std::ranges::find_if(
                    database_.rigs(), [&](const auto& one) { return equalNoCase(one.name, bstrToUtf8(name)); });
                if (found == database_.rigs().end()) return std::nullopt;
                return found - database_.rigs().begin();
            },
            database_.rigs());
    }

private:
    // Callers get copies of the records, so that they can't change the database.
    template<class T> HRESULT element(const std::vector<T>& all, int32_t index, IPropertySet** record) {
        if (!record) return E_POINTER;
        // The sign is tested first, since a negative index would become a huge one in the cast.
        if (index < 0 || static_cast<size_t>(index) >= all.size()) return E_FAIL;
        return guarded([&] { return give(record, copyOf(all[static_cast<size_t>(index)].record)); });
    }
    // Hands out the record that `search` finds; S_FALSE when it finds no camera.
    template<class T> HRESULT giveFound(IPropertySet** record, auto&& search, const std::vector<T>& all) {
        // A null pointer is refused before the search runs, which for an image may mean opening a
        // file.
        if (!record) return E_POINTER;
        return guarded([&] {
            const std::optional<size_t> found = search();
            return found ? give(record, copyOf(all[*found].record)) : S_FALSE;
        });
    }
    HRESULT giveFound(IPropertySet** record, auto&& search) { return giveFound(record, search, database_.cameras()); }
    HRESULT list(IStringArray** out, auto&& fill) {
        if (!out) return E_POINTER;
        return guarded([&] {
            std::vector<std::string> texts;
            fill(texts);
            // Sorts the texts naturally and drops repetitions regardless of letter case: of
            // "Kappa" and "KAPPA" the one that comes first in the database stays.
            const std::set<std::string, CameraNameLess> distinct(texts.begin(), texts.end());
            return give(out, newStringArray(std::vector(distinct.begin(), distinct.end())));
        });
    }

    CameraDatabase database_;
};
REGISTER_CLASS(CameraManager);

}  // namespace
}  // namespace vexa
