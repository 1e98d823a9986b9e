#include "store/copy_file.h"

#include <vexa/transfer.h>

#include "platform/com/error.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/handle_pool.h"
#include "platform/tables/table.h"

#include <fcntl.h>
#include <filesystem>
#include <stdio.h>

namespace vexa {
namespace fs = std::filesystem;
namespace {

constexpr uint64_t quick = uint64_t{64} << 20;  // bytes; smaller files are copied without asking whether to go on

void copyToDraft(const std::string& from, const std::string& draft, const std::function<bool()>& goOn) {
    const bool isLocal = !isWholeName(from) && !isWholeName(draft);
    ScratchFileHelper scratch;
    const std::string targetPath = isLocal ? draft : scratch.add(temporaryPath(GetUniqueName("copy_")));
    if (!isWholeName(from) && Database::copyWithJournal(from, targetPath)) {
        if (isLocal) fs::permissions(draft, fs::status(from).permissions());
        else files::copy(targetPath, draft, [&](double) { return !goOn || goOn(); });
        return;
    }
    if (isLocal && fs::file_size(from) <= quick) return copyFile(from, draft);
    files::copy(from, draft, [&](double) { return !goOn || goOn(); });
    if (isLocal) fs::permissions(draft, fs::status(from).permissions());
}

}  // namespace

bool isSamePlace(const std::string& a, const std::string& b) {
    if (isWholeName(a) || isWholeName(b)) return files::gdalName(joinPath(a, "")) == files::gdalName(joinPath(b, ""));
    std::error_code neither;
    return fs::equivalent(a, b, neither);
}

void transferFile(const std::string& from, const std::string& to, bool overwrite, const std::function<bool()>& goOn) {
    const std::optional<files::Facts> facts = files::facts(from);
    if (!facts) fail(STG_E_FILENOTFOUND, "There is no " + from + ".");
    if (facts->isFolder || (!isWholeName(from) && !fs::is_regular_file(from)))  // a pipe or device might never end
        fail(E_INVALIDARG, from + " is no file.");
    if (isSamePlace(from, to)) fail(E_INVALIDARG, from + " can't be copied to itself.");
    const auto refuse = [&] { fail(E_TARGET_EXISTS, to + " exists already."); };
    const bool replaces = files::exists(to);
    if (replaces && !overwrite) refuse();

    if (isWholeName(to)) {
        // Memory files need their folder; other stores create folders with their files.
        if (to.starts_with("/vsimem/")) files::makeFolder(to.substr(0, to.rfind('/')));
        // In a store, a new file becomes visible only when it is complete.
        if (!replaces) return copyToDraft(from, to, goOn);
        const std::string draft = to.substr(0, to.rfind('/') + 1) + GetUniqueName("copy_") + ".part";
        try {
            copyToDraft(from, draft, goOn);
            files::rename(draft, to);
        } catch (...) {
            files::remove(draft);
            throw;
        }
        return;
    }
    makeFolders(splitPath(to).folder);
    const Draft made = Draft::fileFor(to);
    const std::string& draft = made.path();
    copyToDraft(from, draft, goOn);
    if (overwrite) giveRights(draft, to);
    // No fsync, unlike renameFile: a transfer of thousands of files would wait for the disk after each.
    if (::renameat2(AT_FDCWD, draft.c_str(), AT_FDCWD, to.c_str(), overwrite ? 0 : RENAME_NOREPLACE) == 0)
        return noteNewFiles();
    if (overwrite) failWithErrno(to, "can't be written");
    if (!renameIfFree(draft, to)) refuse();
}

}  // namespace vexa
