/*
 * Turns settings files into trees of keys and back, and looks up single values in them. A lookup
 * runs from GetRegInt through setting to readSettings, which keeps one parsed tree for each scope
 * and compares the file's path, time and inode on every call. changeSettings goes past that cache:
 * under a file lock it parses the file, lets the caller edit the tree and replaces the whole file,
 * which the next readSettings notices. Trees from the cache are shared and constant, so readers
 * need no lock.
 */
#include "platform/core/settings.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/com/numbers.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <sys/stat.h>

namespace vexa {
namespace {

// An unset variable and an empty one look the same to callers.
std::string environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// Removes the first key from a path and returns it.
std::string_view firstOf(std::string_view& path) {
    while (!path.empty() && (path.front() == '\\' || path.front() == '/')) path.remove_prefix(1);
    // The separator stays in the path for the next call to strip: "\Software/VEXA" gives
    // "Software" and leaves "/VEXA". An empty result means that the path is used up.
    const std::string_view first = path.substr(0, path.find_first_of("\\/"));
    path.remove_prefix(first.size());
    return first;
}

// Missing parts give empty maps. Names that differ only in case fall together, and the later one
// wins.
SettingsKey fromJsonTree(const Json& json) {
    SettingsKey key;
    if (json.contains("values"))
        for (const auto& [name, value] : json["values"].items())
            // People also write numbers without quotes.
            key.values[name] = value.is_string() ? value.get<std::string>() : value.dump();
    if (json.contains("keys"))
        for (const auto& [name, below] : json["keys"].items()) key.keys[name] = fromJsonTree(below);
    return key;
}

// Every value is written as a text, so a number without quotes gets them at the next change. Empty
// maps are left out.
Json toJsonTree(const SettingsKey& key) {
    Json json = Json::object();
    for (const auto& [name, value] : key.values) json["values"][name] = value;
    for (const auto& [name, below] : key.keys) json["keys"][name] = toJsonTree(below);
    return json;
}

// Empty when the process has no home folder, as services may have none.
std::string folderOf(SettingsScope scope) {
    // Comes first, so that this one variable moves both scopes away from their usual places.
    if (const std::string root = environment("VEXA_SETTINGS"); !root.empty())
        return root + (scope == SettingsScope::user ? "/user" : "/machine");
    if (scope == SettingsScope::machine) return "/etc/vexa";
    if (const std::string folder = environment("XDG_CONFIG_HOME"); !folder.empty()) return folder + "/vexa";
    const std::string home = environment("HOME");
    return home.empty() ? "" : home + "/.config/vexa";
}

constexpr char fileName[] = "/settings.json";

// A missing file is an empty tree, but a broken one raises a failure. If it counted as empty too,
// the next changeSettings would overwrite all that it holds.
std::shared_ptr<const SettingsKey> parse(const std::string& path) {
    std::string text;
    if (!readFileIfThere(path, text)) return std::make_shared<SettingsKey>();
    try {
        return std::make_shared<SettingsKey>(fromJsonTree(parseJson(text)));
    } catch (const std::exception& problem) {
        fail(E_FAIL, "The settings in " + path + " can't be read: " + problem.what());
    }
}

// A parsed settings file, which is parsed again only after a change.
struct Known {
    std::string path;
    // In nanoseconds; 0 stands for a file that couldn't be found.
    int64_t time = -1;
    uint64_t number = 0;
    std::shared_ptr<const SettingsKey> tree;
};

}  // namespace

bool NoCaseLess::operator()(std::string_view a, std::string_view b) const {
    // Only ASCII letters are folded, whatever the locale. Other bytes, such as those of accented
    // letters in UTF-8, must match exactly.
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                        [&](char x, char y) { return lower(x) < lower(y); });
}

SettingsKey& SettingsKey::keyAt(std::string_view path) {
    const std::string_view first = firstOf(path);
    if (first.empty()) return *this;
    const auto found = keys.find(first);
    // A string is built only for a key that is missing; the lookup itself works on the view.
    return (found != keys.end() ? found->second : keys[std::string(first)]).keyAt(path);
}
const SettingsKey* SettingsKey::find(std::string_view path) const {
    const std::string_view first = firstOf(path);
    if (first.empty()) return this;
    const auto found = keys.find(first);
    return found == keys.end() ? nullptr : found->second.find(path);
}
bool SettingsKey::remove(std::string_view path) {
    const std::string_view first = firstOf(path);
    const auto found = keys.find(first);
    if (found == keys.end()) return false;
    // Separators at the end don't count: "A\B\" removes B. On the way back each parent that is
    // left without keys and values goes too, so A disappears if B was all it had.
    const bool last = path.find_first_not_of("\\/") == std::string_view::npos;
    const bool removed = last || found->second.remove(path);
    if (removed && (last || (found->second.keys.empty() && found->second.values.empty())))
        keys.erase(found);  // no empty keys stay behind
    return removed;
}

std::string settingsFolder(SettingsScope scope) {
    std::string folder = folderOf(scope);
    if (folder.empty()) fail(E_FAIL, "There is no home folder to keep settings in.");
    return folder;
}

std::shared_ptr<const SettingsKey> readSettings(SettingsScope scope) {
    static std::mutex lock;
    static Known known[2];
    const std::string folder = folderOf(scope), path = folder.empty() ? "" : folder + fileName;
    std::lock_guard guard(lock);
    Known& cacheEntry = known[scope == SettingsScope::machine];
    // Zeroed, so a missing file has inode 0 and time 0. Its empty tree is then kept until a file
    // appears.
    struct stat info {};
    const bool there = ::stat(path.c_str(), &info) == 0;
    // A service may run with another user's home folder, which it can't read. Then it has no settings of its own.
    const bool isClosed = !there && errno == EACCES;
    const int64_t time = there ? info.st_mtim.tv_sec * 1000000000LL + info.st_mtim.tv_nsec : 0;
    // When parsing raises a failure, the entry stays as it was, and the next call tries again.
    if (!cacheEntry.tree || cacheEntry.path != path || cacheEntry.time != time || cacheEntry.number != info.st_ino)
        cacheEntry = {path, time, info.st_ino,  // each change creates a new file, and so a new inode
                      isClosed ? std::make_shared<SettingsKey>() : parse(path)};
    return cacheEntry.tree;
}

void changeSettings(SettingsScope scope, const std::function<void(SettingsKey&)>& change) {
    const std::string folder = settingsFolder(scope);
    makeFolders(folder, scope == SettingsScope::user ? 0700 : 0755);
    // The lock has a file of its own, because settings.json is replaced by a new file at each
    // change and a lock on the old one would keep nobody out. The folder must exist before it.
    const FileLock turn(folder + "/settings.lock");
    // Read under the lock, so that what the previous holder wrote isn't lost.
    SettingsKey tree = *parse(folder + fileName);
    change(tree);
    replaceFile(folder + fileName, toJsonTree(tree).dump(1) + "\n");
}

std::optional<std::string> setting(std::string_view path, std::string_view name) {
    // Without a separator, npos + 1 is 0 and the whole path is the key.
    const std::string_view key = path.substr(path.find_last_of("\\/") + 1);
    std::string variable = "VEXA_" + std::string(key) + "_" + std::string(name);
    // "Cache Size" below Raster is looked up as VEXA_Raster_Cache_Size. Letter case matters here,
    // unlike in the files.
    for (char& c : variable)
        if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
    // A variable that is set but empty counts as a setting and hides those in the files.
    if (const char* value = std::getenv(variable.c_str())) return value;
    for (const SettingsScope scope : {SettingsScope::user, SettingsScope::machine}) {
        const auto tree = readSettings(scope);
        const SettingsKey* key = tree->find(path);
        // The empty iterator only gives both branches one type; it isn't compared when there is no
        // key.
        const auto found = key ? key->values.find(name) : decltype(key->values.end()){};
        if (key && found != key->values.end()) return found->second;
    }
    return std::nullopt;
}

int32_t GetRegInt(std::string_view path, std::string_view name, int32_t otherwise) {
    int64_t value = otherwise;
    if (const auto text = setting(path, name)) readInteger(*text, value);
    // 4294967295 passes and becomes -1, which GetDword turns back into 4294967295. 4294967296 no
    // longer fits and gives `otherwise`.
    return value >= INT32_MIN && value <= UINT32_MAX ? static_cast<int32_t>(value)
                                                     : otherwise;  // values are 32 bits, signed or unsigned
}

}  // namespace vexa
