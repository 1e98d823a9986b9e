// Files wherever they are: on the disk, in an archive, in memory or in a cloud store. Names are paths, "/vsi..." names as
// GDAL knows them ("/vsis3/bucket/a.tif", "/vsizip/a.zip/a.tif", "/vsimem/a.tif"), and the URLs of stores
// ("s3://bucket/a.tif") and web servers.
//
// A file is written whole or not at all. Failures name the file and the reason: STG_E_FILENOTFOUND when there is none.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa::files {

struct Facts {
    uint64_t size = 0;
    int64_t time = 0;  // of the last change, in seconds since 1970; 0 where the store doesn't tell
    bool isFolder = false;
};
struct Entry {
    std::string name;  // from the folder that was asked, with '/'
    Facts facts;
};

// "/vsis3/bucket/a.tif" for "s3://bucket/a.tif"; names that need no other are given back.
std::string gdalName(std::string_view name);

std::optional<Facts> facts(const std::string& path);  // none when there is no such file or folder
inline bool exists(const std::string& path) { return facts(path).has_value(); }
std::vector<Entry> list(const std::string& folder, bool withFolders = false);  // the latter: all that lies below

std::string read(const std::string& path);
std::string read(const std::string& path, uint64_t from, size_t length);  // less at the end of the file
void write(const std::string& path, std::string_view content);

// Folders are copied with all that they hold. The progress runs from 0 to 1; false stops (E_CANCELLED).
void copy(const std::string& from, const std::string& to, const std::function<bool(double done)>& progress = {});
void rename(const std::string& from,
            const std::string& to);    // a file within one store or disk; takes the place of `to`
void remove(const std::string& path);  // folders with all that they hold; no failure when there is none
void makeFolder(const std::string& path);

// What GDAL has to know to reach one store or bucket, such as its keys: for all names that begin with `start`.
//
//     setAccess("s3://bucket/", {{"AWS_ACCESS_KEY_ID", id}, {"AWS_SECRET_ACCESS_KEY", key}});
void setAccess(const std::string& start, const std::map<std::string, std::string>& options);

}  // namespace vexa::files
