#include "host/command.h"

#include <cstdio>
#include <filesystem>

namespace host {

void require(vexa::HRESULT result, const std::string& doing) {
    if (vexa::succeeded(result)) return;
    vexa::Ref<vexa::IErrorInfo> info;
    vexa::Bstr text;
    if (vexa::GetErrorInfo(0, info.out()) == vexa::S_OK) info->GetDescription(text.out());
    char code[16];
    std::snprintf(code, sizeof code, "0x%08X", static_cast<unsigned>(result));
    throw std::runtime_error(text.str().empty() ? doing + " failed (" + code + ")" : text.str() + " (" + code + ")");
}

std::string libraryFile() {
    return (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "libvexaraster.so").string();
}

std::string quoted(std::string_view text) {
    std::string out = "\"";
    for (const char c : text) {
        char escaped[8];
        if (c == '"' || c == '\\') out += {'\\', c};
        else if (static_cast<unsigned char>(c) < 0x20) out.append(escaped, std::snprintf(escaped, sizeof escaped, "\\u%04x", c));
        else out += c;
    }
    return out + '"';
}

}  // namespace host
