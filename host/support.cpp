#include "host/command.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>
#include <thread>

namespace host {

std::string libraryFile() {
    return (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "libvexaraster.so").string();
}

// Escapes all bytes beyond ASCII by their number, so that names which aren't valid UTF-8 are preserved (as surrogates,
// like Python's).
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

std::string lower(std::string text) {
    std::ranges::transform(text, text.begin(), [](unsigned char letter) { return std::tolower(letter); });
    return text;
}

int32_t processorCount() { return static_cast<int32_t>(std::max(1u, std::thread::hardware_concurrency())); }

std::string takeStory() {
    vexa::Ref<vexa::IErrorInfo> story;
    vexa::Bstr text;
    if (GetErrorInfo(0, story.out()) == vexa::S_OK) story->GetDescription(text.out());
    return text.str();
}

bool endsInExtension(const std::string& path, const char* extension) {
    return strcasecmp(std::filesystem::path(path).extension().c_str(), extension) == 0;
}

std::string takeOption(std::vector<std::string>& words, const char* key) {
    const auto found = std::ranges::find(words, key);
    if (found == words.end()) return {};
    if (found + 1 == words.end()) throw Usage(std::string(key) + " needs a value");
    const std::string value = found[1];
    words.erase(found, found + 2);
    return value;
}

std::map<std::string, std::string> optionsIn(const std::vector<std::string>& words, size_t from,
                                             std::map<std::string, std::string> options) {
    for (size_t i = from; i < words.size(); ++i) {
        const size_t equals = words[i].find('=');
        const auto option = options.find(words[i].substr(0, equals));
        if (equals == std::string::npos || option == options.end())
            throw Usage("\"" + words[i] + "\" is none of the options");
        option->second = words[i].substr(equals + 1);
    }
    return options;
}

double cellSizeIn(const std::map<std::string, std::string>& options) {
    const std::string& text = options.at("cellsize");
    char* end = nullptr;
    const double cell = std::strtod(text.c_str(), &end);
    if (!(cell > 0) || *end) throw Usage("cellsize=SIZE tells how large the cells are");
    return cell;
}

}  // namespace host
