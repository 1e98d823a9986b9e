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
