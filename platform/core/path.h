// Names of files and folders as text. Both '/' and '\' separate when read, what is made here is written with '/'.
// Letter case is kept and compared exactly, except that of extensions.
//
// URLs and the "/vsi..." names of archives and cloud stores stay whole: only who serves them knows what a folder is
// there. They are neither joined to a folder nor taken apart, but have a stem and an extension like others.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vexa {

bool isWholeName(std::string_view path);          // a URL or "/vsi..."
std::string normalPath(std::string_view path);    // with '/' alone
std::string absolutePath(std::string_view path);  // from the folder that the process works in now

// An absolute or whole name stands for itself; an empty one gives the folder with a '/' at its end.
std::string joinPath(std::string_view folder, std::string_view name);

// The same for a name that somebody else chose: one that would leave the folder raises E_INVALIDARG.
std::string joinInside(std::string_view folder, std::string_view name);

struct PathParts {
    std::string folder;  // without a '/' at its end, unless it is the root
    std::string name;
};
PathParts splitPath(std::string_view path);  // separators at the end don't count: "a/b/" is "b" in "a"

std::string stemOf(std::string_view path);       // the last name without its extension
std::string extensionOf(std::string_view path);  // with its dot, as it is written; ".name" has none
bool hasExtension(std::string_view path, std::string_view extension);
std::string withExtension(std::string_view path,
                          std::string_view extension);  // in place of the old one; with or without dot

// Whether a file's name fits one of several patterns ("*.tif;*.img", without regard to case); an empty filter lets all
// pass.
bool matchesFilter(std::string_view name, std::string_view filter);

// The items of a text between any of the delimiters, without blanks around them; empty items don't count.
std::vector<std::string> splitList(std::string_view text, std::string_view delimiters);

}  // namespace vexa
