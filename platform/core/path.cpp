/*
 * Takes paths apart and puts them together as text; only absolutePath asks the file system. Most
 * functions first sort out URLs and "/vsi" names by isWholeName, because their backslashes and
 * folders must stay untouched. The functions for stems and extensions all rest on the positions
 * that extensionIn finds, and joinInside and matchesFilter cut their input with splitList.
 */
#include "platform/core/path.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/shared_folder.h"

#include <algorithm>
#include <filesystem>
#include <fnmatch.h>
#include <utility>

namespace vexa {
namespace {

constexpr std::string_view separators = "/\\";
constexpr auto notFound = std::string_view::npos;

bool isUrl(std::string_view path) {
    const size_t scheme = path.find("://");
    return scheme != notFound && scheme > 1 && std::all_of(path.begin(), path.begin() + scheme, [](char c) {
               return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '+' ||
                      c == '-' || c == '.';
           });
}

// Positions in a path: where the last name begins, and where its extension begins and ends. The query of a URL, behind
// '?', is no part of the name.
struct Place {
    size_t name, dot, end;
};
Place extensionIn(std::string_view path) {
    const size_t end = isUrl(path) ? std::min(path.find_first_of("?#"), path.size()) : path.size();
    path = path.substr(0, end);
    // Without a separator, npos + 1 wraps to 0, the start of the path.
    const size_t name = path.find_last_of(separators) + 1;
    const size_t dot = path.rfind('.');
    // A dot that begins the name marks a hidden file, not an extension; in ".." the last dot is
    // the second one, hence the extra test.
    const bool hidden = dot == name || path.substr(name) == "..";
    return {name, dot == notFound || dot < name || hidden ? end : dot, end};
}

}  // namespace

bool isWholeName(std::string_view path) { return path.starts_with("/vsi") || isUrl(path); }

std::string normalPath(std::string_view path) {
    std::string normal(path);
    if (!isWholeName(path)) std::replace(normal.begin(), normal.end(), '\\', '/');
    return normal;
}

std::string absolutePath(std::string_view path) {
    if (path.empty() || isWholeName(path)) return std::string(path);
    namespace fs = std::filesystem;
    const fs::path given = normalPath(path), whole = given.is_absolute() ? given : workingFolder() / given;
    std::string fullPath = whole.lexically_normal().string();
    // This also finds names such as "/..a", which do no harm: the loop compares whole parts, and
    // up stays empty.
    if (whole.native().find("/..") !=
        notFound) {              // ".." after a symbolic link means the folder above the link's target
        fs::path up, remainder;  // up to the last "..", and the rest
        for (const fs::path& part : whole) {
            remainder /= part;
            // The part ".." is already in remainder and moves along with it. "/link/../a.tif" ends
            // as up = "/link/.." and remainder = "a.tif".
            if (part == "..") up /= std::exchange(remainder, {});
        }
        std::error_code error;
        // canonical gives an empty path when a folder is missing; the result then stays the one
        // worked out from the text alone.
        const fs::path real = up.empty() ? up : fs::canonical(up, error);
        // While both ways lead to the same folder, the caller's spelling is kept, links included.
        // The real path replaces it only where they differ, or where the folder found from the
        // text doesn't exist.
        if (!real.empty() && !fs::equivalent(real, up.lexically_normal(), error))
            fullPath = (real / remainder).lexically_normal().string();
    }
    if (fullPath.size() > 1 && fullPath.back() == '/') fullPath.pop_back();
    return fullPath;
}

std::string joinPath(std::string_view folder, std::string_view name) {
    const bool absolute = !name.empty() && separators.find(name.front()) != notFound;
    if (folder.empty() || absolute || isWholeName(name)) return normalPath(name);
    std::string joined = normalPath(folder);
    if (joined.back() != '/') joined += '/';
    return joined + normalPath(name);
}

std::string joinInside(std::string_view folder, std::string_view name) {
    bool leaves =
        name.empty() || isWholeName(name) || separators.find(name.front()) != notFound || name.find('\0') != notFound;
    // Only a whole part counts, so "a..b.tif" passes. As splitList trims blanks, ".. " is refused
    // like "..".
    for (const std::string& part : splitList(name, separators)) leaves = leaves || part == "..";
    if (leaves) fail(E_INVALIDARG, "\"" + std::string(name) + "\" is no name of a file inside a folder.");
    return joinPath(folder, name);
}

PathParts splitPath(std::string_view path) {
    if (isWholeName(path)) return {"", std::string(path)};
    const size_t last = path.find_last_not_of(separators);
    if (last == notFound) return {path.empty() ? "" : "/", ""};
    path = path.substr(0, last + 1);
    const size_t cut = path.find_last_of(separators);
    if (cut == notFound) return {"", std::string(path)};
    // Skips repeated separators: in "a//b" the cut is at 2 and the folder ends at 0, which gives
    // "a". Nothing before the cut means the root.
    const size_t folderEnd = path.find_last_not_of(separators, cut);
    return {folderEnd == notFound ? "/" : normalPath(path.substr(0, folderEnd + 1)), std::string(path.substr(cut + 1))};
}

std::string stemOf(std::string_view path) {
    const Place place = extensionIn(path);
    return std::string(path.substr(place.name, place.dot - place.name));
}

std::string extensionOf(std::string_view path) {
    const Place place = extensionIn(path);
    return std::string(path.substr(place.dot, place.end - place.dot));
}

bool hasExtension(std::string_view path, std::string_view extension) {
    return equalNoCase(extensionOf(path), extension);
}

std::string withExtension(std::string_view path, std::string_view extension) {
    const Place place = extensionIn(path);
    std::string changed(path.substr(0, place.dot));
    if (!extension.empty() && extension.front() != '.') changed += '.';
    changed += extension;
    // Puts the query of a URL back behind the new extension; for other paths this part is empty.
    return normalPath(changed.append(path.substr(place.end)));
}

bool matchesFilter(std::string_view name, std::string_view filter) {
    const std::vector<std::string> patterns = splitList(filter, ";,|");
    const std::string text(name);
    return patterns.empty() || std::any_of(patterns.begin(), patterns.end(), [&](const std::string& pattern) {
               // FNM_NOESCAPE makes a backslash in a pattern an ordinary character. A filter of
               // delimiters alone has no patterns and lets all names pass.
               return ::fnmatch(pattern.c_str(), text.c_str(), FNM_CASEFOLD | FNM_NOESCAPE) == 0;
           });
}

std::vector<std::string> splitList(std::string_view text, std::string_view delimiters) {
    constexpr std::string_view blanks = " \t\r\n";
    std::vector<std::string> items;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of(delimiters), text.size());
        const std::string_view item = text.substr(0, end);
        if (const size_t first = item.find_first_not_of(blanks); first != notFound)
            items.emplace_back(item.substr(first, item.find_last_not_of(blanks) - first + 1));
        // The last item has no delimiter behind it, so end + 1 would exceed the text; min keeps
        // remove_prefix within its bounds.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return items;
}

}  // namespace vexa
