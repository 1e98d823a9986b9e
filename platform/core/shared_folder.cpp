#include "platform/core/shared_folder.h"

#include "platform/core/file.h"
#include "platform/core/path.h"

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>

namespace vexa {
namespace {

// Rasters and databases lock bytes, some of them far behind the end of the file. Locks of whole files are no measure: a
// machine that shares its own disk doesn't see those of others.
constexpr off_t farByte = 0x7661'0000'0000'0000;
constexpr std::string_view lockedName = "/locked", plainName = "/shared";

std::atomic<bool> isShared = false, isHelper = false;

}  // namespace

SharedFolder::SharedFolder(const std::string& folder, bool needsLocks)
    : draft_(Draft::folderFor(joinPath(absolutePath(folder), "shared"))),
      mark_(draft_.path() + std::string(needsLocks ? lockedName : plainName)),
      file_(::open(mark_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666)) {
    if (!file_) failWithErrno(folder, "can't be written");
    if (needsLocks) file_.lockByte(farByte, F_WRLCK, false);  // where the disk has no locks, others find that out
}

std::string troubleWith(const std::string& mark) {
    const std::string folder = splitPath(splitPath(mark).folder).folder;
    HeldFile file(::open(mark.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return "it doesn't have the folder " + folder;
    const auto isRefused = [&] {
        return !file.lockByte(farByte, F_RDLCK, false) && (errno == EAGAIN || errno == EACCES);
    };
    if (!mark.ends_with(lockedName) || isRefused()) return "";
    return "it doesn't see the locks of other machines in " + folder + ", and would break files that several write";
}

void shareWithMachines() { isShared = true; }
bool sharesWithMachines() { return isShared; }
std::filesystem::path workingFolder() {
    const char* const name = isShared ? std::getenv("PWD") : nullptr;
    std::error_code error;
    const bool isRight = name && *name == '/' && std::filesystem::equivalent(name, ".", error);
    return isRight ? name : std::filesystem::current_path();
}
void helpAnotherMachine() { isHelper = true; }
bool helpsAnotherMachine() { return isHelper; }

std::chrono::milliseconds patienceForWriters(std::chrono::milliseconds usual) {
    return isShared ? std::chrono::minutes(10) : usual;
}

}  // namespace vexa
