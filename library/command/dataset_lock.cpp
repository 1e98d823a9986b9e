#include "command/dataset_lock.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/path.h"
#include "platform/raster_store/path_tests.h"

#include <filesystem>

namespace vexa {

std::string completeName(IRasterDataset* dataset) {
    Bstr name;
    check(dataset->get_CompleteName(name.out()));
    return name.str();
}

std::string fileOf(std::string path) {
    while (!path.empty() && !fileExists(path)) path = splitPath(path).folder;
    return path;
}

namespace {

// The path with which a lock's name begins. It is the raster's own, or, for a part of a file such as NETCDF:"a.nc":wind
// or an image of a catalog, that of the file with the name of the part.
std::string lockedPath(IRasterDataset* dataset) {
    const std::string whole = completeName(dataset), file = fileOf(ExtractFileName(whole));
    if (file == whole || !std::filesystem::is_regular_file(file)) return whole;
    const size_t at = whole.find(file);
    std::string part = whole.substr(0, at) + "_" + whole.substr(at + file.size());
    for (char& c : part)
        if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
    return file + part;
}

}  // namespace

DatasetLock::DatasetLock(IRasterDataset* dataset, const std::string& tag, const char* ending) {
    if (tag.empty()) return;
    if (tag.find_first_of("/\\") != std::string::npos) fail(E_INVALIDARG, "\"Lock\" is no part of a file name.");
    lock_.emplace(lockedPath(dataset) + "." + tag + ending, FileLock::claimed);
}

bool removeStaleLocks(IRasterDataset* dataset, const std::string& ending) {
    const std::string folder = splitPath(lockedPath(dataset)).folder;
    bool areAllRemoved = true;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder.empty() ? "." : folder, error)) {
        if (!entry.path().string().ends_with(ending)) continue;
        try {
            // Taking and releasing the lock deletes its file.
            const FileLock taken(entry.path().string(), FileLock::claimed);
        } catch (const Failure&) {
            areAllRemoved = false;
        }
    }
    return areAllRemoved;
}

}  // namespace vexa
