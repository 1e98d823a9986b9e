#include "host/command.h"

#include <cstdio>
#include <filesystem>

namespace host {

std::string libraryFile() {
    return (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "libvexaraster.so").string();
}

// All beyond ASCII by its number: so even names that are no UTF-8 come out whole, as Python knows them.
std::string quoted(std::string_view text) {
    std::string out = "\"";
    for (const char16_t unit : vexa::toUtf16(text)) {
        char escaped[8];
        if (unit == '"' || unit == '\\') out += {'\\', static_cast<char>(unit)};
        else if (unit < 0x20 || unit > 0x7E)
            out.append(escaped, static_cast<size_t>(std::snprintf(escaped, sizeof escaped, "\\u%04x", unit)));
        else out += static_cast<char>(unit);
    }
    return out + '"';
}

}  // namespace host
