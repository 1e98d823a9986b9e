// Files on a disk, in an archive, in memory or in a cloud store. Names are paths, GDAL's "/vsi..." names
// ("/vsis3/bucket/a.tif", "/vsizip/a.zip/a.tif", "/vsimem/a.tif"), and the URLs of stores ("s3://bucket/a.tif") and web
// servers.
//
// Writes are atomic. Errors name the file and the reason, and are STG_E_FILENOTFOUND when there is no such file.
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
    int64_t time = 0;  // of the last change, in seconds since 1970; 0 if the store doesn't say
    bool isFolder = false;
};
struct Entry {
    std::string name;  // path relative to the listed folder, with '/'
    Facts facts;
};

// Returns "/vsis3/bucket/a.tif" for "s3://bucket/a.tif", and other names unchanged.
std::string gdalName(std::string_view name);

std::optional<Facts> facts(const std::string& path);  // empty when there is no such file or folder
inline bool exists(const std::string& path) { return facts(path).has_value(); }
// Lists a folder; with `withFolders`, everything below it.
std::vector<Entry> list(const std::string& folder, bool withFolders = false);

std::string read(const std::string& path);
std::string read(const std::string& path, uint64_t from, size_t length);  // shorter at the end of the file
void write(const std::string& path, std::string_view content);

// Folders are copied with their content. The progress runs from 0 to 1; if it returns false, the copy ends with
// E_CANCELLED.
void copy(const std::string& from, const std::string& to, const std::function<bool(double done)>& progress = {});
void rename(const std::string& from,
            const std::string& to);    // within one store or disk; replaces `to`
void remove(const std::string& path);  // folders with their content; no error when nothing is there
void makeFolder(const std::string& path);

// Sets GDAL options, such as keys, for all names that begin with `start`: a store or a bucket.
//
//     setAccess("s3://bucket/", {{"AWS_ACCESS_KEY_ID", id}, {"AWS_SECRET_ACCESS_KEY", key}});
void setAccess(const std::string& start, const std::map<std::string, std::string>& options);

}  // namespace vexa::files
