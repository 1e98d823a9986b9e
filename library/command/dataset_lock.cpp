#include "command/dataset_lock.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"

#include <algorithm>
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
    if (files.empty() || files.front() == whole || fileExists(whole)) return whole;
    std::string part = whole.substr(std::min(whole.rfind(':') + 1, whole.size()));  // NETCDF:"a.nc":wind
    for (char& c : part)
        if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
    return files.front() + "_" + part;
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
