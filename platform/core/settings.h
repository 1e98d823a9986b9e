// Settings that outlive a process: a tree of keys with named texts, one for the user and one for the whole machine.
// They lie in files below the user's configuration folder and /etc/vexa; the environment variable VEXA_SETTINGS names
// another root for both. Letter case in names doesn't matter.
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
    std::map<std::string, std::string, NoCaseLess> values;  // "" is the key's own
    std::map<std::string, SettingsKey, NoCaseLess> keys;

    SettingsKey& at(std::string_view path);  // made if need be; parts are split at '\' and '/'
    const SettingsKey* find(std::string_view path) const;
    bool remove(std::string_view path);  // with all below it; false when there is none
};

enum class SettingsScope { user, machine };

// The tree as it is now; it doesn't change under the caller's hands.
std::shared_ptr<const SettingsKey> readSettings(SettingsScope scope = SettingsScope::user);
// One change of the whole tree: it is written when `change` returns, or not at all. Others wait for their turn.
void changeSettings(SettingsScope scope, const std::function<void(SettingsKey&)>& change);

// The environment's word, else the user's, else the machine's.
std::optional<std::string> setting(std::string_view path, std::string_view name);
int32_t GetRegInt(std::string_view path, std::string_view name, int32_t otherwise);

// Where the user's own files of this system lie (keys, switch files).
std::string settingsFolder(SettingsScope scope = SettingsScope::user);

namespace RasterRegistry {
// The settings of the raster classes stand under one key.
inline constexpr auto path = "Software\\VEXA\\Raster";
inline uint32_t GetDword(std::string_view name, uint32_t otherwise) {
    return static_cast<uint32_t>(GetRegInt(path, name, static_cast<int32_t>(otherwise)));
}
}  // namespace RasterRegistry

}  // namespace vexa
