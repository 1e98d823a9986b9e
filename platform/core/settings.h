// Persistent settings: a tree of keys with named texts, one for the user and one for the whole machine. They are stored
// in files below the user's configuration folder and /etc/vexa; the environment variable VEXA_SETTINGS names another
// root for both. Letter case in names doesn't matter.
//
// The environment overrides a single setting: "TraceLevel" under "Software\VEXA\Raster" by VEXA_Raster_TraceLevel.
// docs/settings.md lists all that are read.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace vexa {

struct NoCaseLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

struct SettingsKey {
    std::map<std::string, std::string, NoCaseLess> values;  // "" is the name of the key's default value
    std::map<std::string, SettingsKey, NoCaseLess> keys;

    SettingsKey& keyAt(std::string_view path);  // creates missing keys; the path is split at '\' and '/'
    const SettingsKey* find(std::string_view path) const;
    bool remove(std::string_view path);  // with all keys below it; false when there is no such key
};

enum class SettingsScope { user, machine };

// A snapshot of the tree: later changes don't affect it.
std::shared_ptr<const SettingsKey> readSettings(SettingsScope scope = SettingsScope::user);
// Changes the whole tree in one step: it is written when `change` returns, or not at all when it throws. Changes by
// other threads and processes wait meanwhile.
void changeSettings(SettingsScope scope, const std::function<void(SettingsKey&)>& change);

// Looks in the environment first, then in the user's settings, then in the machine's.
std::optional<std::string> setting(std::string_view path, std::string_view name);
int32_t GetRegInt(std::string_view path, std::string_view name, int32_t otherwise);

// The folder of the user's own files of this system (keys, switch files).
std::string settingsFolder(SettingsScope scope = SettingsScope::user);

namespace RasterRegistry {
// All settings of the raster classes are below one key.
inline constexpr auto path = "Software\\VEXA\\Raster";
inline uint32_t GetDword(std::string_view name, uint32_t otherwise) {
    return static_cast<uint32_t>(GetRegInt(path, name, static_cast<int32_t>(otherwise)));
}
}  // namespace RasterRegistry

}  // namespace vexa
