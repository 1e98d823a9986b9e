#include "platform/core/file_rights.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <vector>

namespace vexa {
namespace fs = std::filesystem;
namespace {

using Entry = posix_acl_xattr_entry;
constexpr auto listName = "system.posix_acl_access";
constexpr uint32_t nobody = static_cast<uint32_t>(ACL_UNDEFINED_ID);

bool isIn(gid_t group, uid_t user) {
    passwd facts, *found = nullptr;
    std::vector<char> room(16384);
    if (::getpwuid_r(user, &facts, room.data(), room.size(), &found) != 0 || !found) return false;
    std::vector<gid_t> groups(64);
    int count = static_cast<int>(groups.size());
    while (::getgrouplist(found->pw_name, found->pw_gid, groups.data(), &count) < 0)
        groups.resize(std::max<size_t>(count, 2 * groups.size())), count = static_cast<int>(groups.size());
    return std::find(groups.begin(), groups.begin() + count, group) != groups.begin() + count;
}

// The effective rights of each entry: the mask of the access control list is applied.
std::vector<Entry> rightsOf(const std::string& path, mode_t mode) {
    const auto bits = [&](int shift) { return static_cast<uint16_t>(mode >> shift & 7); };
    std::vector<char> bytes(65536);
    const ssize_t size = ::getxattr(path.c_str(), listName, bytes.data(), bytes.size());
    posix_acl_xattr_header header{};
    if (size > static_cast<ssize_t>(sizeof header)) std::memcpy(&header, bytes.data(), sizeof header);
    if (header.a_version != POSIX_ACL_XATTR_VERSION)
        return {{ACL_USER_OBJ, bits(6), nobody}, {ACL_GROUP_OBJ, bits(3), nobody}, {ACL_OTHER, bits(0), nobody}};
    std::vector<Entry> entries((size - sizeof header) / sizeof(Entry));
    std::memcpy(entries.data(), bytes.data() + sizeof header, entries.size() * sizeof(Entry));
    std::erase_if(entries, [](const Entry& entry) { return entry.e_tag == ACL_MASK; });
    for (Entry& entry : entries)
        if (entry.e_tag != ACL_USER_OBJ && entry.e_tag != ACL_OTHER) entry.e_perm &= bits(3);
    return entries;
}

uint16_t& rightsIn(std::vector<Entry>& entries, uint16_t tag) {
    return std::ranges::find(entries, tag, [](const Entry& entry) { return entry.e_tag; })->e_perm;
}

bool setList(int file, std::vector<Entry> entries) {
    uint16_t mask = 0;
    for (const Entry& entry : entries)
        if (entry.e_tag != ACL_USER_OBJ && entry.e_tag != ACL_OTHER) mask |= entry.e_perm;
    entries.push_back({ACL_MASK, mask, nobody});
    std::ranges::sort(entries, {}, [](const Entry& entry) { return std::pair(entry.e_tag, entry.e_id); });
    const posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
    std::vector<char> bytes(sizeof header + entries.size() * sizeof(Entry));
    std::memcpy(bytes.data(), &header, sizeof header);
    std::memcpy(bytes.data() + sizeof header, entries.data(), entries.size() * sizeof(Entry));
    return ::fsetxattr(file, listName, bytes.data(), bytes.size(), 0) == 0;
}

void copyRights(int file, const std::string& model, bool isNew) {
    struct stat modelFacts, fileFacts;
    if (::stat(model.c_str(), &modelFacts) != 0 || ::fstat(file, &fileFacts) != 0) return;
    // Files with several hard links are left alone: another name may have rights of its own, or somebody may have
    // linked a foreign file here so that root gives it away.
    if (!S_ISDIR(fileFacts.st_mode) && (!S_ISREG(fileFacts.st_mode) || fileFacts.st_nlink > 1)) return;
    if ((fileFacts.st_uid != modelFacts.st_uid || fileFacts.st_gid != modelFacts.st_gid) &&
        ::fchown(file, modelFacts.st_uid, modelFacts.st_gid) != 0 && ::fchown(file, -1, modelFacts.st_gid) != 0) {
    }  // neither allowed: the access list names the owner below
    if (::fstat(file, &fileFacts) != 0) return;

    std::vector<Entry> entries = rightsOf(model, modelFacts.st_mode);
    // A raster in a folder can replace one in a file, or the other way round. To read a folder one needs the right to
    // enter it (execute), which files don't need.
    for (Entry& entry : entries)
        if (S_ISDIR(fileFacts.st_mode) && !S_ISDIR(modelFacts.st_mode))
            entry.e_perm |= entry.e_perm & ACL_READ ? ACL_EXECUTE : 0;
        else if (!S_ISDIR(fileFacts.st_mode) && (isNew || S_ISDIR(modelFacts.st_mode)))
            entry.e_perm &= ACL_READ | ACL_WRITE;
    if (isNew) rightsIn(entries, ACL_USER_OBJ) |= ACL_WRITE;  // companions of read-only rasters stay writable
    std::erase_if(entries,
                  [&](const Entry& entry) { return entry.e_tag == ACL_USER && entry.e_id == fileFacts.st_uid; });
    const uint16_t ofOwner = rightsIn(entries, ACL_USER_OBJ), ofGroup = rightsIn(entries, ACL_GROUP_OBJ),
                   ofOthers = rightsIn(entries, ACL_OTHER);
    // For new files only the right to read matters: no access list is made just to give somebody the right to write.
    const auto differ = [&](uint16_t a, uint16_t b) { return ((a ^ b) & (isNew ? ACL_READ : 7)) != 0; };
    const auto name = [&](uint16_t tag, uint32_t id, uint16_t rights) {
        std::erase_if(entries, [&](const Entry& entry) { return entry.e_tag == tag && entry.e_id == id; });
        entries.push_back({tag, rights, id});
    };
    if (fileFacts.st_gid != modelFacts.st_gid) {
        rightsIn(entries, ACL_GROUP_OBJ) = ofOthers;
        if (differ(ofGroup, ofOthers)) name(ACL_GROUP, modelFacts.st_gid, ofGroup);
    }
    if (fileFacts.st_uid != modelFacts.st_uid && modelFacts.st_uid != 0 &&
        (differ(ofOwner, ofGroup) || differ(ofOwner, ofOthers)) &&
        differ(ofOwner, isIn(modelFacts.st_gid, modelFacts.st_uid) ? ofGroup : ofOthers))
        name(ACL_USER, modelFacts.st_uid, ofOwner);

    if (entries.size() > 3 && setList(file, entries)) return;
    ::fremovexattr(file, listName);  // a list that the file inherited from its folder
    const mode_t mode = rightsIn(entries, ACL_USER_OBJ) << 6 | rightsIn(entries, ACL_GROUP_OBJ) << 3 | ofOthers;
    const mode_t inherits = S_ISDIR(fileFacts.st_mode) ? modelFacts.st_mode & S_ISGID : 0;
    if ((fileFacts.st_mode & 07777) != (mode | inherits) && ::fchmod(file, mode | inherits) != 0) return;
}

void copyAllRights(const std::string& draft, const std::string& model, bool isNew) {
    const int file = ::open(draft.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return;
    copyRights(file, model, isNew);
    ::close(file);
    std::error_code none;
    if (!fs::is_directory(fs::symlink_status(draft, none))) return;
    for (fs::directory_iterator entry(draft, none), end; !none && entry != end; entry.increment(none)) {
        const std::string old = joinPath(model, entry->path().filename().string());
        copyAllRights(entry->path(), fs::exists(old, none) ? old : model, isNew);
    }
}

// The file that a companion describes: "a.tif" for "a.tif.aux.xml"; empty when there is none. Of rasters that are
// folders, only the .xml files beside them count.
std::string describedBy(const std::string& path) {
    const auto [folder, name] = splitPath(path);
    const bool isText = equalNoCase(extensionOf(name), ".xml");
    for (std::string stem = stemOf(name); !extensionOf(stem).empty(); stem = stemOf(stem))
        if (std::string file = folder.empty() ? stem : joinPath(folder, stem);
            ::access(file.c_str(), F_OK) == 0 && (isText || !fs::is_directory(file)))
            return file;
    return "";
}

}  // namespace

void giveRights(const std::string& draft, const std::string& place) {
    const bool replaces = ::access(place.c_str(), F_OK) == 0;
    if (const std::string model = replaces ? place : describedBy(place); !model.empty())
        copyAllRights(draft, model, !replaces);
}

bool mayRead(const std::string& path) {
    return ::faccessat(AT_FDCWD, path.c_str(), R_OK, AT_EACCESS) == 0 || errno != EACCES;
}
void checkMayRead(const std::string& path) {
    if (!mayRead(path)) failWithErrno(path, "can't be read");
}

}  // namespace vexa
