#include "command/dataset_lock.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/raster_store/path_tests.h"

#include <filesystem>

namespace vexa {

std::string completeName(IRasterDataset* dataset) {
    Bstr name;
    check(dataset->get_CompleteName(name.out()));
    return name.str();
}

std::string fileNameFor(IRasterDataset* dataset) {
    const std::string whole = completeName(dataset);
    Ref<IStringArray> paths;
    if (const auto storage = queryAs<IRasterStorage>(dataset)) check(storage->get_Files(paths.out()));
    const std::vector<std::string> files = valuesOf(paths.get());
    const std::string file = files.empty() ? whole : ExtractFileName(files.front());
    if (file == whole || fileExists(whole)) return whole;
    std::string part = whole;  // NETCDF:"a.nc":wind, of which the file is left out, or the path of a catalog's image
    if (const size_t at = part.find(file); at != std::string::npos) part.erase(at, file.size());
    for (char& c : part)
        if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
    return file + "_" + part;
}

DatasetLock::DatasetLock(IRasterDataset* dataset, const std::string& tag, const char* ending) {
    if (tag.empty()) return;
    if (tag.find_first_of("/\\") != std::string::npos) fail(E_INVALIDARG, "\"Lock\" is no part of a file name.");
    lock_.emplace(fileNameFor(dataset) + "." + tag + ending, FileLock::claimed);
}

bool removeStaleLocks(IRasterDataset* dataset, const std::string& ending) {
    const std::string folder = splitPath(fileNameFor(dataset)).folder;
    bool all = true;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder.empty() ? "." : folder, error)) {
        if (!entry.path().string().ends_with(ending)) continue;
        try {
            // Taking and releasing the lock deletes its file.
            const FileLock taken(entry.path().string(), FileLock::claimed);
        } catch (const Failure&) {
            all = false;
        }
    }
    return all;
}

}  // namespace vexa
