// The catalogue of raster formats as hosts see it. There are no objects for single formats: a host selects a format,
// and the properties are then those of the selected one.
#include <vexa/formats.h>

#include "dataset/dataset_entries.h"
#include "dataset/format_catalog.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/formats.h"
#include "common/module.h"

namespace vexa {
namespace {

// IRasterFormatControl and IFormatListImpl share these two operations.
struct FormatModes : IRasterFormatControl, IFormatListImpl {
    OBJECT_PART(IRasterFormatControl, IFormatListImpl);
    HRESULT get_Mode(int32_t* mode) override { return give(mode, 1); }
    // The mode is fixed at 1, so putting back the value that get_Mode gave succeeds, and other
    // values are refused.
    HRESULT put_Mode(int32_t mode) override { return mode == 1 ? S_OK : E_FAIL; }
};

// formats_ holds the records, and currentIndex_ with foundFolder_ says which one the properties
// describe. Selecting by index and searching by path both move this selection. Each IFormatData
// handed out is this same object, so a host that fetches format 0 and then format 1 holds two
// references that both describe format 1.
class FormatList final : public Object<FormatList, IFormatList, IFormatTest, IFormatData, FormatModes> {
public:
    static constexpr Guid clsid = classes::FormatList;
    static constexpr auto className = "FormatList";
    static constexpr bool perThread = true;
    static constexpr bool raisesErrors = true;

    FormatList() { Reload(); }  // without the data file it still knows the pixel types of the formats

    HRESULT get_Count(int32_t* count) override { return give(count, formats_.size()); }
    HRESULT get_Format(int32_t index, IFormatData** format) override {
        // Checked before the selection, so a call without a place for the result leaves the
        // selected format as it was.
        if (!format) return E_POINTER;
        const HRESULT selected = put_CurrentFormat(index);
        return selected == S_OK ? give(format, Ref<IFormatData>(this)) : selected;
    }
    HRESULT get_CurrentFormat(int32_t* index) override { return give(index, currentIndex_); }
    HRESULT put_CurrentFormat(int32_t index) override {
        if (index < 0 || static_cast<size_t>(index) >= formats_.size()) return E_INVALIDARG;
        // No path is known here, so the record itself decides whether the selection counts as a
        // folder. DIMAP chosen by index is therefore folder-based if its record says so.
        select(static_cast<size_t>(index), formats_[static_cast<size_t>(index)].isFolder);
        return S_OK;
    }

    HRESULT IsFormat(BSTR path, BSTR format, VARIANT_BOOL* is) override {
        if (!is) return E_POINTER;
        // find() runs first and moves the selection, and the name is then compared with the format
        // just selected. The selection stays moved even if the answer is no.
        return guarded([&] { return give(is, find(path) && equalNoCase(currentFormat().name, bstrToUtf8(format))); });
    }
    HRESULT FindFormat(BSTR path, IFormatData** format) override {
        // A path without a format gives E_FAIL and keeps the earlier selection.
        return guarded(format, [&] { return find(path) ? give(format, Ref<IFormatData>(this)) : E_FAIL; });
    }

    HRESULT get_Name(BSTR* name) override { return give(name, currentFormat().name); }
    HRESULT get_DisplayName(BSTR* name) override { return give(name, currentFormat().name); }
    HRESULT get_ReservedNumber(int32_t* number) override { return give(number, -1); }
    HRESULT get_Template(BSTR* pattern) override { return give(pattern, currentFormat().pattern); }
    HRESULT get_ReservedFlag(VARIANT_BOOL* flag) override { return give(flag, false); }
    HRESULT get_DefaultExtension(BSTR* extension) override {
        // An extension kept as ECW comes out as .ecw here, while get_Extension gives ECW.
        return give(extension, "." + lowerCase(currentFormat().extension));
    }
    HRESULT get_Extension(BSTR* extension) override { return give(extension, currentFormat().extension); }
    HRESULT get_IsFolderBased(VARIANT_BOOL* is) override {
        // DIMAP stands for scenes in folders as well as for the file that describes a scene.
        return give(is, currentFormat().isFolder && (foundFolder_ || currentFormat().name != "DIMAP"));
    }
    HRESULT get_IsWritable(VARIANT_BOOL* is) override { return give(is, currentFormat().isWritable); }
    HRESULT get_ReservedFlag2(VARIANT_BOOL* flag) override { return give(flag, true); }

    HRESULT CanOpen(BSTR, VARIANT_BOOL* can) override { return can ? give(can, true) : S_OK; }
    HRESULT CanWrite(BSTR, VARIANT_BOOL* can) override { return can ? give(can, true) : S_OK; }
    HRESULT CanSaveAs(BSTR, VARIANT_BOOL* can) override { return can ? give(can, true) : S_OK; }
    HRESULT AddAlias(BSTR name, BSTR alias) override {
        return guarded([&] { return formats_.addAlias(bstrToUtf8(name), bstrToUtf8(alias)) ? S_OK : S_FALSE; });
    }
    HRESULT RegisterFormat(BSTR name, BSTR extension, BSTR pattern, BSTR driver, IUnknown*, VARIANT_BOOL writable,
                           VARIANT_BOOL folderBased) override {
        return guarded([&] {
            // The driver's name is only checked, not kept in the record. formatNamed() throws for
            // an unknown driver, and as this comes before add(), the list is then unchanged. A
            // null or empty name skips the check.
            if (driver && *driver) formatNamed(bstrToUtf8(driver));
            if (!formats_.add(
                    {bstrToUtf8(name), bstrToUtf8(extension), bstrToUtf8(pattern), writable != 0, folderBased != 0}))
                fail(E_FAIL, "The list of formats is full.");
        });
    }
    HRESULT FindCreatablePixelType(BSTR format, rstPixelType type, int32_t bands, VARIANT_BOOL withoutJpeg,
                                   rstPixelType* found) override {
        return findPixelType(format, type, bands, withoutJpeg, found, true);
    }
    HRESULT FindPixelType(BSTR format, rstPixelType type, int32_t bands, VARIANT_BOOL withoutJpeg,
                          rstPixelType* found) override {
        return findPixelType(format, type, bands, withoutJpeg, found, false);
    }
    // load() replaces the listed records, so the ECW entry has to be added after it. Without the
    // data file, load() still runs on the empty text before E_FAIL is returned.
    HRESULT Reload() override {
        return guarded([&] {
            std::string text;
            const bool isThere = readFileIfThere(libraryFolder() + "/RasterFormats.dat", text);
            std::string readable;  // GDAL has dropped some formats over time
            // Lines are kept in the file's order and a dropped line leaves no gap, so the indexes
            // that hosts use have no holes.
            for (const std::string& line : splitList(text, "\n"))
                if (findFormat(parseFormat(line).name)) readable += line + '\n';
            formats_.load(readable);
            if (!isThere) return E_FAIL;
            // The driver for this format is a separate plugin that needs a licence, so the format is listed only if the
            // plugin is there.
            if (fileExists(libraryFolder() + "/gdalplugins/gdal_ECW_JP2ECW.so"))
                formats_.add({"ER Mapper ECW", "ECW", "*.ecw"});
            return S_OK;
        });
    }

private:
    const FormatRecord& currentFormat() const { return formats_[currentIndex_]; }
    // Both fields are set together, because foundFolder_ belongs to the path or record that gave
    // currentIndex_.
    void select(size_t index, bool foundFolder) { currentIndex_ = index, foundFolder_ = foundFolder; }
    bool find(BSTR path) {
        const std::string text = bstrToUtf8(path);
        const std::optional<size_t> found = formats_.find(text);
        // The folder test is made on the path and not on the record, which lets one DIMAP record
        // be folder-based for a folder and not for a file.
        if (found) select(*found, isFolder(text));
        return found.has_value();
    }
    HRESULT findPixelType(BSTR format, rstPixelType type, int32_t bands, VARIANT_BOOL withoutJpeg, rstPixelType* found,
                          bool toCreate) {
        // After this check the result is set to -1, so later failures and S_FALSE leave -1 in it
        // rather than a value from an earlier call.
        if (!found) return E_POINTER;
        *found = -1;
        // An empty name has to stop here, since front() below needs at least one character.
        if (!format || !*format) return E_INVALIDARG;
        return guarded([&] {
            std::string name = bstrToUtf8(format);
            // Extensions are accepted with a leading dot: .DT1 is looked up as DT1.
            if (name.front() == '.') name.erase(0, 1);
            // Only the exact value VARIANT_TRUE, which is -1, shuts out JPG and JP2; a host that
            // passes 1 still gets an answer for them.
            if (withoutJpeg == VARIANT_TRUE && (equalNoCase(name, "JPG") || equalNoCase(name, "JP2"))) return E_FAIL;
            // toCreate asks for a type that a new file can have. For DT1 and PT_U8 the plain
            // search gives PT_S16, but the one for creation gives S_FALSE and -1.
            const std::optional<rstPixelType> stored = storedPixelType(name, type, bands, toCreate);
            return stored ? give(found, *stored) : S_FALSE;
        });
    }

    FormatCatalog formats_;
    // Starts at the first record, which the properties describe until a host selects or finds
    // another.
    size_t currentIndex_ = 0;
    bool foundFolder_ = false;
};
REGISTER_CLASS(FormatList);

}  // namespace
}  // namespace vexa
