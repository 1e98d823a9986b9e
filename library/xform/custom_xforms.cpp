// Finds the transform class for the metadata of a sensor product, by a keyword.
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/file.h"
#include "platform/core/xml.h"
#include "common/module.h"
#include "common/raster_log.h"

#include <algorithm>

namespace vexa {
namespace {

// One line of the list: a keyword and the class it stands for. The id stays zero unless a class is
// read into it.
struct Entry {
    std::string extension;
    Guid classId{};
};
// The keywords that are known without the list file.
constexpr struct {
    const char* extension;
    Guid classId;
} builtIn[]{{"DIM_SPOT", classes::SPOT5Xform}, {"DIM_FORMOSAT", classes::Formosat2Xform}};

// Takes a class in either form, first as a written GUID and then as a ProgID looked up in the
// system. The order spares the lookup for text that already is a GUID.
bool readClass(const std::string& text, Guid& id) {
    return parseGuid(text, id) || CLSIDFromProgID(toUtf16(text).c_str(), &id) == S_OK;
}

// Holds the entries of the list file, read once by the constructor, so a changed file counts only
// for managers made later. Count and the getters by index cover these entries alone; the built-in
// keywords are found only through CreateXformByExtension, after the list has been searched.
class CustomXformManager final : public Object<CustomXformManager, ICustomXformManager> {
public:
    static constexpr Guid clsid = classes::CustomXformManager;
    static constexpr auto className = "CustomXformManager";
    static constexpr bool perThread = true;
    static constexpr bool raisesErrors = true;

    CustomXformManager() { readList(); }

    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(entries_.size())); }
    HRESULT get_Extension(int32_t index, BSTR* extension) override {
        if (!extension) return E_POINTER;
        // The index starts at 0; a negative one or one equal to the count gives E_INVALIDARG.
        return isEntry(index) ? give(extension, entries_[static_cast<size_t>(index)].extension) : E_INVALIDARG;
    }
    HRESULT get_CLSID(int32_t index, Guid* classId) override {
        if (!classId) return E_POINTER;
        return isEntry(index) ? give(classId, entries_[static_cast<size_t>(index)].classId) : E_INVALIDARG;
    }
    HRESULT CreateXform(BSTR text, IGeodataXform** xform) override {
        return guarded(xform, [&] {
            Guid id;
            // Text that names no class and a class that can't be created end in the same error, so
            // a caller can't tell them apart.
            if (!readClass(bstrToUtf8(text), id)) fail(E_FAIL, "There is no such class of transforms.");
            const Ref<IGeodataXform> made = madeOf(id);
            if (!made) fail(E_FAIL, "There is no such class of transforms.");
            return give(xform, made);
        });
    }
    // Compares keywords without regard to case. Unlike CreateXform, it doesn't treat an unknown
    // keyword as an error: the result is S_OK and no transform is made, so callers must look at
    // the pointer too.
    HRESULT CreateXformByExtension(BSTR extension, IGeodataXform** xform) override {
        return guarded(xform, [&] {
            const std::string wanted = bstrToUtf8(extension);
            const auto isWanted = [&](const auto& entry) { return equalNoCase(entry.extension, wanted); };
            // Later entries of the list replace earlier ones with the same keyword.
            const auto listed = std::find_if(entries_.rbegin(), entries_.rend(), isWanted);
            // A listed keyword hides the built-in one completely: with "DIM_SPOT" in the list, the
            // built-in class isn't tried, even if the listed one can't be created.
            if (listed != entries_.rend()) return give(xform, madeOf(listed->classId));
            const auto known = std::ranges::find_if(builtIn, isWanted);
            return known == std::end(builtIn) ? S_OK : give(xform, madeOf(known->classId));
        });
    }

private:
    // The sign is tested before the cast, which would turn -1 into a huge index.
    bool isEntry(int32_t index) const { return index >= 0 && static_cast<size_t>(index) < entries_.size(); }
    // Turns a failed creation into null and drops the code, leaving it to the callers to decide
    // what that means.
    static Ref<IGeodataXform> madeOf(const Guid& id) {
        Ref<IGeodataXform> made;
        if (failed(JxCreateInstance(id, nullptr, 23, IGeodataXform::iid, reinterpret_cast<void**>(made.out()))))
            return nullptr;
        return made;
    }
    // Reads the list file. A damaged file adds nothing, and the built-in keywords stay.
    void readList() {
        const std::string file = libraryFolder() + "/RasterXforms.dat";
        std::string text;
        try {
            // The list is optional: if there is no file, the entries stay empty and nothing is
            // logged. Catching the failure here matters because the constructor calls this, and a
            // bad file would otherwise keep the manager from being created.
            if (readFileIfThere(file, text)) readList(text);
        } catch (const Failure& failure) {
            WriteRasterLog("CustomXformManager: " + file + " is ignored. " + failure.text());
        }
    }
    void readList(const std::string& text) {
        readDocument(text, [this](const XmlElement& root) {
            for (const XmlElement& element : root.children("CustomXform")) {
                Entry entry;
                std::string classText;
                element.get("Extension", entry.extension);
                if (element.get("CLSID", classText)) readClass(classText, entry.classId);
                // An entry without a keyword is dropped, or a search for an empty keyword would
                // find it. File order is kept, as the search from the end depends on it.
                if (!entry.extension.empty()) entries_.push_back(entry);
            }
        });
    }

    std::vector<Entry> entries_;
};
REGISTER_CLASS(CustomXformManager);

}  // namespace
}  // namespace vexa
