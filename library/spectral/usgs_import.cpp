/*
 * Finds the spectra and band sets in a folder by their file names and collects them as plain
 * values. readUsgsFolder lists the files in sorted order, contentOf classifies each by its name
 * without opening it, and addEntry reads or merely names the entry. Separately, originOf builds a
 * key from the characteristics of an entry, with which spectra can be matched to band sets.
 */
#include "spectral/usgs_import.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/path.h"
#include "spectral/record_file.h"
#include "spectral/usgs_names.h"

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace {

enum class Content { none, spectrum, bandSet };

Content contentOf(const std::string& path) {
    if (extensionOf(path) != ".txt") return Content::none;
    const std::string stem = stemOf(path);
    const FilePrefix* prefix = FindFilePrefix(stem);
    if (!prefix) return Content::none;
    // "splib07a_Stone_X1_BECKa_AREF" loses its prefix and gives Stone, X1, BECKa and AREF. The
    // last part begins with a known measurement, so the file is a spectrum.
    const std::vector<std::string> parts = SplitString(std::string_view(stem).substr(prefix->text.size()), "_");
    if (parts.empty()) return Content::none;
    if (!measurementOf(parts.back()).empty()) return Content::spectrum;
    const auto anyBegins = [&](std::string_view beginning) {
        return std::ranges::any_of(parts, [&](const auto& part) { return lowerCase(part).starts_with(beginning); });
    };
    const bool wavelengths = anyBegins("wavelength") || anyBegins("waves");
    // A multispectral set needs a part that begins with "bands)" besides the wavelengths: a name
    // with the parts "Wavelengths", "(9" and "bands)" passes, one with "Wavelengths" alone
    // doesn't.
    return wavelengths && (prefix->set != FileSet::multispectral || anyBegins("bands)")) ? Content::bandSet
                                                                                         : Content::none;
}

// The files of a folder sorted by name, as the order of a directory listing depends on the file system.
template<class Walk> std::vector<std::string> filesIn(const std::string& folder) {
    std::vector<std::string> files;
    try {
        for (const auto& entry : Walk(folder))
            if (std::error_code ignored; entry.is_regular_file(ignored)) files.push_back(entry.path().string());
    } catch (const std::filesystem::filesystem_error& failure) {
        fail(E_FAIL, folder + " can't be listed: " + failure.code().message() + ".");
    }
    std::ranges::sort(files);
    return files;
}

// The entry is added only after it was read, so a Failure leaves the list as it was. Other
// exceptions reach the caller.
template<class Entry> void addEntry(std::vector<Entry>& entries, const std::string& path, bool values) {
    Entry entry;
    try {
        if (values) readEntryFile(entry, path);
        else nameEntry(entry, path);
    } catch (const Failure&) {
        return;
    }
    entries.push_back(std::move(entry));
}

}  // namespace

UsgsFolder readUsgsFolder(const std::string& folder, bool values) {
    // GetChapterNumber needs a separator before the folder name, so a relative "ChapterM_Minerals"
    // would not count as a chapter.
    const std::string whole = absolutePath(folder);
    std::vector<std::string> files = filesIn<std::filesystem::recursive_directory_iterator>(whole);
    if (GetChapterNumber(whole) != 0) {
        // The parent is listed without its subfolders, which keeps the other chapters out.
        const auto beside = filesIn<std::filesystem::directory_iterator>(splitPath(whole).folder);
        files.insert(files.end(), beside.begin(), beside.end());
    }
    UsgsFolder folderContent;
    for (const std::string& path : files) {
        const Content content = contentOf(path);
        if (content == Content::spectrum) addEntry(folderContent.spectra, path, values);
        if (content == Content::bandSet) addEntry(folderContent.bandSets, path, values);
    }
    return folderContent;
}

std::string originOf(const SpectralEntry& entry) {
    const auto text = [&](const char* name) {
        const auto found = entry.characteristics.find(name);
        return found == entry.characteristics.end() ? std::string() : found->second;
    };
    int64_t set = 0;
    if (!readInteger(text("SpectralType"), set)) return {};
    const bool bySpectrometer =
        set == static_cast<int>(FileSet::measured) || set == static_cast<int>(FileSet::oversampled);
    std::string mark = text(bySpectrometer ? "Spectrometer" : "FilePrefix");
    if (bySpectrometer && mark.starts_with("ASD")) mark = "ASD";  // its models share the same bands
    // The set number keeps equal marks of different sets apart: the spectrometer "ASDFR" gives
    // "0ASD" for measured and "3ASD" for oversampled files.
    return mark.empty() ? mark : std::to_string(set) + mark;
}

}  // namespace vexa
