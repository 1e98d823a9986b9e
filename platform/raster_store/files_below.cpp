#include "platform/raster_store/files_below.h"

#include "platform/core/folder_names.h"
#include "platform/core/path.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_stamp.h"
#include "platform/raster_store/write_claim.h"

#include <cpl_minixml.h>

#include <algorithm>
#include <array>
#include <filesystem>

namespace vexa {
namespace {

constexpr std::array besideFile{".aux.xml", ".ovr", ".msk"};
constexpr size_t stampsOfEach = 1 + besideFile.size();

// All 0 for a folder, because changes of the files in it can't be noticed.
FileStamp stampOfPlainFile(const std::string& path) {
    struct stat info;
    return ::stat(path.c_str(), &info) == 0 && !S_ISDIR(info.st_mode) ? stampOf(info) : FileStamp{};
}

// A network drive needs some 20 ms for each answer, so it isn't asked twice about any file.
std::array<FileStamp, stampsOfEach> stampsOf(const std::string& file, FolderNames& names) {
    if (isWholeName(file)) return {stampOfRaster(file)};
    std::array<FileStamp, stampsOfEach> stamps{stampOfPlainFile(file)};
    for (size_t i = 0; i < besideFile.size(); ++i)
        if (const std::string companion = file + besideFile[i]; names.mayHave(companion))
            stamps[i + 1] = stampOf(companion);
    return stamps;
}

// A time far ahead comes from a server whose clock differs.
bool isYoungerThan(double seconds, const FileStamp& file) {
    const double age = secondsSince(file);
    return age < seconds && age > -60;
}

// The names of sources anywhere in the description of a virtual raster.
void findSources(const CPLXMLNode* node, const std::string& folder, std::vector<std::string>& names) {
    for (; node; node = node->psNext) {
        const bool isSource = node->eType == CXT_Element &&
                              (EQUAL(node->pszValue, "SourceFilename") || EQUAL(node->pszValue, "SourceDataset"));
        const std::string name = isSource ? ExtractFileName(CPLGetXMLValue(node, nullptr, "")) : "";
        if (!name.empty())
            names.push_back(CPLTestBool(CPLGetXMLValue(node, "relativeToVRT", "0")) ? joinPath(folder, name) : name);
        findSources(node->psChild, folder, names);
    }
}

}  // namespace

std::string identityOf(const std::string& path) {
    std::error_code none;
    const std::string real = isWholeName(path) ? path : std::filesystem::canonical(path, none).string();
    return none ? path : real;
}

std::optional<std::vector<std::string>> sourcesOf(const std::string& virtualRaster) {
    const GdalErrors unheard(virtualRaster);
    const CPLXMLTreeCloser description(CPLParseXMLFile(virtualRaster.c_str()));
    if (!description) return std::nullopt;
    std::vector<std::string> names;
    findSources(description.get(), splitPath(virtualRaster).folder, names);
    return names;
}

FilesBelow::FilesBelow(const std::string& path) {
    std::set<std::string> files, virtualRasters;
    if (isWholeName(path)) areKnown_ = false;
    else addSources(path, files, virtualRasters);
    files_.assign(files.begin(), files.end());
    FolderNames names;
    for (const std::string& file : files_) {
        const auto stamps = stampsOf(file, names);
        if (stamps[0] == FileStamp{}) areKnown_ = false;  // GDAL also takes texts and names of other kinds for sources
        for (FileStamp stamp : stamps) {
            // The clock of the file system advances in steps, so another change may get the same time.
            if (stamp != FileStamp{} && isYoungerThan(0.01, stamp)) stamp.nanoseconds = -1;
            stamps_.push_back(stamp);
        }
    }
}

void FilesBelow::addSources(const std::string& path, std::set<std::string>& files,
                            std::set<std::string>& virtualRasters) {
    // GDAL looks for sources beside the file that a link leads to.
    const std::string virtualRaster = identityOf(path);
    if (!virtualRasters.insert(virtualRaster).second) return;  // some show one another
    const auto names = sourcesOf(virtualRaster);
    if (!names) areKnown_ = false;
    for (const std::string& name : names.value_or(std::vector<std::string>())) {
        const bool isInArchive = name.starts_with("/vsizip/") || name.starts_with("/vsitar/");
        const bool isElsewhere = isWholeName(name) && (!isInArchive || name.find("/vsi", 1) != name.npos);
        if (isElsewhere) areKnown_ = false;
        else if (files.insert(name).second && hasExtension(name, ".vrt")) addSources(name, files, virtualRasters);
    }
}

bool FilesBelow::hasChanged(bool onlyFinished) const {
    FolderNames names;
    for (size_t i = 0; i < files_.size(); ++i) {
        const auto now = stampsOf(files_[i], names);
        const auto before = stamps_.begin() + static_cast<ptrdiff_t>(i * stampsOfEach);
        if (std::equal(now.begin(), now.end(), before)) continue;
        const auto isUnfinished = [](const FileStamp& one) { return isYoungerThan(0.1, one); };
        if (!onlyFinished || !(std::ranges::any_of(now, isUnfinished) || isBeingWritten(files_[i]))) return true;
    }
    return false;
}

}  // namespace vexa
