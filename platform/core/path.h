// Paths of files and folders as text. Both '/' and '\' are read as separators; results contain '/' only. Names are
// compared with regard to letter case, except for extensions.
//
// URLs and GDAL's "/vsi..." names (archives and cloud stores) are kept whole, as only their server knows what a folder
// is there. They are neither joined to a folder nor split, but they have a stem and an extension.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vexa {

bool isWholeName(std::string_view path);          // a URL or a "/vsi..." name
std::string normalPath(std::string_view path);    // with '/' as the only separator
std::string absolutePath(std::string_view path);  // relative to the current working folder

// An absolute name, a URL or a "/vsi..." name is returned as it is; an empty name gives the folder with a '/' at its
// end.
std::string joinPath(std::string_view folder, std::string_view name);

// Joins a name that comes from outside. A name that would lead out of the folder raises E_INVALIDARG.
std::string joinInside(std::string_view folder, std::string_view name);

struct PathParts {
    std::string folder;  // without a '/' at its end, unless it is the root
    std::string name;
};
PathParts splitPath(std::string_view path);  // a separator at the end is ignored: "a/b/" is "b" in "a"

std::string stemOf(std::string_view path);       // the last name without its extension
std::string extensionOf(std::string_view path);  // with its dot, in its own letter case; ".name" has none
bool hasExtension(std::string_view path, std::string_view extension);
std::string withExtension(std::string_view path,
                          std::string_view extension);  // replaces the old extension; the new one may have a dot or not

// Whether a file's name fits one of several patterns ("*.tif;*.img", without regard to case); an empty filter lets all
// pass.
bool matchesFilter(std::string_view name, std::string_view filter);

// Splits a text at any of the delimiters, trims blanks and drops empty items.
std::vector<std::string> splitList(std::string_view text, std::string_view delimiters);

}  // namespace vexa
