/*
 * Small helpers that the commands of the host share: finding the library beside the program,
 * writing JSON strings, telling what went wrong and reading options. They keep no state between
 * calls. Wrong input from the user is raised as Usage.
 */
#include "host/command.h"

#include <vexa/commands.h>

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>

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

std::string lowerCase(std::string text) {
    // As unsigned char, bytes above 127 don't reach tolower as negative numbers, for which it
    // isn't defined.
    std::ranges::transform(text, text.begin(), [](unsigned char letter) { return std::tolower(letter); });
    return text;
}

int32_t processorCount() {
    int32_t count = 0;
    const auto executor = create<vexa::ICommandExecutor>(vexa::classes::CommandExecutor);
    check(executor->get_WorkerCount(&count), "counting processors");
    return count;
}

std::string takeStory(vexa::HRESULT* code) {
    vexa::Ref<vexa::IErrorInfo> story;
    vexa::Bstr text;
    if (GetErrorInfo(0, story.out()) == vexa::S_OK) story->GetDescription(text.out());
    // Without an error object, or if it has no code, the caller's value stays as it was.
    if (const auto owner = story.query<vexa::IErrorCode>(); owner && code)
        check(owner->get_Code(code), "reading what was told");
    return text.str();
}

bool endsInExtension(const std::string& path, const char* extension) {
    return strcasecmp(std::filesystem::path(path).extension().c_str(), extension) == 0;
}

double cellSizeIn(const Arguments& arguments) {
    const std::string text = arguments.text("cellsize");
    char* end = nullptr;
    const double cell = std::strtod(text.c_str(), &end);
    // strtod stops at the first character it can't use, so 0.5m leaves end at the m and is
    // refused.
    if (text.empty() || *end) throw Usage("cellsize=" + text + " is no number");
    // Asked this way round, it also refuses NaN, which cell <= 0 would let through.
    if (!(cell > 0)) throw Usage("cellsize=" + text + " isn't above 0");
    return cell;
}

}  // namespace host
