/*
 * Gives each raster a stamp that changes when its data does, so that stale data can be noticed.
 * Local rasters take the stamp of the file that holds them. Remote files get a number of their
 * own, raised when the server's size, date or ETag differ from the answer remembered here. A STAC
 * item has no data itself, so its stamp sums the changes of its assets, which must first be
 * registered with noteAssets. One mutex guards the shared maps and is released during requests.
 */
#include "platform/raster_store/raster_stamp.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/block_store.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/stac/stac_address.h"

#include <cpl_conv.h>
#include <cpl_string.h>
#include <cpl_time.h>
#include <cpl_vsi.h>

#include <algorithm>
#include <ctime>
#include <iterator>
#include <mutex>
#include <optional>
#include <unordered_map>

namespace vexa {
namespace {

using Clock = std::chrono::steady_clock;

struct RemoteFile {
    uint64_t size = 0;
    int64_t date = 0;
    std::string mark;
    bool isFolder = false;

    // An empty mark matches anything, because a first answer with a date is stored without its
    // ETag. Otherwise the next answer, which has one, would look like a change.
    bool isStill(const RemoteFile& now) const {
        return size == now.size && date == now.date && (mark == now.mark || mark.empty() || now.mark.empty());
    }
};
struct Known : RemoteFile {
    uint64_t number = 0;  // counts the different files that were seen under this name
    // Starts at 0 and leaves out the first sighting, unlike number.
    uint64_t changes = 0;
    // Lies in the future while a silent server is being spared.
    Clock::time_point time;

    FileStamp stamp() const { return {1, number, size, isFolder || date != 0 || !mark.empty(), 0}; }
};

// Returns 0 for a missing or unreadable date. The zone is ignored because HTTP dates are in GMT.
int64_t secondsOf(const char* date) {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, zone = 0, weekday = 0;
    if (!date || !CPLParseRFC822DateTime(date, &year, &month, &day, &hour, &minute, &second, &zone, &weekday)) return 0;
    tm parts{};
    parts.tm_year = year - 1900;
    parts.tm_mon = month - 1;
    parts.tm_mday = day;
    parts.tm_hour = hour;
    parts.tm_min = minute;
    // The parser reports missing seconds as -1.
    parts.tm_sec = std::max(second, 0);
    return CPLYMDHMSToUnixTime(&parts);
}

constexpr const char* patienceForKnown = "2";  // seconds; short, because the old pixels can still be shown

// GDAL caches the answer and uses it when it opens the file next. A separate request is only made for what GDAL doesn't
// keep.
std::optional<RemoteFile> askServer(const std::string& name, bool isKnown) {
    setUpGdal();
    const GdalErrors errors(name);
    // A timeout configured by the user wins over both defaults.
    const ThreadOption patience("GDAL_HTTP_TIMEOUT",
                                CPLGetConfigOption("GDAL_HTTP_TIMEOUT", isKnown ? patienceForKnown : "20"));
    VSIStatBufL found;
    if (VSIStatExL(name.c_str(), &found, VSI_STAT_EXISTS_FLAG | VSI_STAT_NATURE_FLAG | VSI_STAT_SIZE_FLAG) != 0)
        return std::nullopt;
    RemoteFile file{static_cast<uint64_t>(found.st_size), found.st_mtime, "", VSI_ISDIR(found.st_mode) != 0};
    // For a known file the stat may just repeat GDAL's cache, so the headers are needed to notice
    // a change.
    if (file.isFolder || (!isKnown && file.date != 0)) return file;
    const CPLStringList told(VSIGetFileMetadata(name.c_str(), "HEADERS", nullptr));
    if (told.empty()) return std::nullopt;
    file.mark = told.FetchNameValueDef("ETag", "");
    file.date = secondsOf(told.FetchNameValue("Last-Modified"));
    if (const char* size = told.FetchNameValue("Content-Length")) file.size = std::strtoull(size, nullptr, 10);
    return file;
}

// Never destroyed: sources may outlive main.
std::mutex& mutex = *new std::mutex;
// Keyed by GDAL names, as are the file lists in assets, so that the two can be matched.
auto& knownFiles = *new std::unordered_map<std::string, Known>;
auto& assets = *new std::unordered_map<std::string, std::vector<std::string>>;

// Returns the remembered stamp if it is at most age old, and otherwise asks the server. A failed
// request keeps the old number, so an outage doesn't look like a change.
FileStamp stampAtServer(const std::string& name, std::chrono::milliseconds age) {
    static uint64_t files = 0;
    bool isKnown = false;
    {
        const std::lock_guard lock(mutex);
        if (const auto known = knownFiles.find(name); known != knownFiles.end()) {
            if (known->second.isFolder || Clock::now() - known->second.time <= age) return known->second.stamp();
            isKnown = true;
        }
    }
    if (!isKnown) VSICurlPartialClearCache(name.c_str());  // GDAL's cached answer may be old
    const Clock::time_point requestTime = Clock::now();
    const std::optional<RemoteFile> answer = askServer(name, isKnown);
    // A quick refusal isn't silence. With the 2 second timeout, an unanswered request passes this
    // 1 second limit.
    const bool isSilent = isKnown && !answer && Clock::now() - requestTime > std::chrono::seconds(1);
    const std::lock_guard lock(mutex);
    if (knownFiles.size() > 10'000) knownFiles.clear();
    // Looked up again, since other threads may have added or cleared entries during the request.
    Known& knownFile = knownFiles[name];
    // A silent server isn't asked again for a minute, because each request would wait for the timeout.
    knownFile.time = Clock::now() + std::chrono::seconds(isSilent ? 60 : 0);
    const bool isSame = answer && knownFile.number != 0 && knownFile.isStill(*answer);
    // Without this, GDAL could go on serving blocks of the old file.
    if (!isSame && isKnown) VSICurlPartialClearCache(name.c_str());
    if (answer && !isSame) {
        knownFile.changes += knownFile.number != 0;
        // The counter isn't reset when the map is cleared, so a number never returns for different
        // content.
        knownFile.number = ++files;
    }
    if (answer) static_cast<RemoteFile&>(knownFile) = *answer;
    return knownFile.stamp();
}

FileStamp stampOfItem(const std::string& item, std::chrono::milliseconds age) {
    // Copied so that the lock is free below: stampAtServer takes the same mutex, which isn't
    // recursive.
    std::vector<std::string> inUse;
    {
        const std::lock_guard lock(mutex);
        if (const auto shown = assets.find(item); shown != assets.end())
            std::ranges::copy_if(shown->second, std::back_inserter(inUse),
                                 [](const std::string& file) { return knownFiles.contains(file); });
    }
    FileStamp stamp{1, 1, 0, 1, 0};
    for (const std::string& file : inUse) {  // there may be many, so they are asked less often
        stampAtServer(file, std::max<std::chrono::milliseconds>(age, std::chrono::seconds(2)));
        const std::lock_guard lock(mutex);
        // Adds changes rather than number, so that an asset opened for the first time leaves the
        // stamp alone. Two assets that changed twice and once give 1 + 2 + 1 = 4.
        if (const auto known = knownFiles.find(file); known != knownFiles.end()) stamp.number += known->second.changes;
    }
    return stamp;
}

// The file that contains a raster in an archive or in a part of another file.
std::string holderOf(const std::string& name) {
    for (const std::string_view kind : {"/vsizip/", "/vsitar/", "/vsigzip/", "/vsisubfile/"}) {
        if (!name.starts_with(kind)) continue;
        std::string file = name.substr(kind.size());
        // Turns "0_100,/a/b.tif" into "/a/b.tif". The branch below turns "{/a/b.zip}/c.tif" into
        // "/a/b.zip".
        if (kind == "/vsisubfile/") file.erase(0, file.find(',') + 1);
        else if (file.starts_with('{')) file = file.substr(1, file.rfind('}') - 1);
        // Archives can be nested, hence the recursion. Other names lose their last part until a
        // file exists: "/a/b.zip/d/c.tif" ends as "/a/b.zip".
        if (isWholeName(file)) return holderOf(file);
        while (!fileExists(file) && file.find_last_of('/') + 1 > 1) file.erase(file.rfind('/'));
        return file;
    }
    return name;
}

}  // namespace

// Replaces the item's earlier list.
void noteAssets(const std::string& item, std::vector<std::string> files) {
    for (std::string& file : files) file = files::gdalName(file);
    const std::lock_guard lock(mutex);
    if (assets.size() > 10'000) assets.clear();
    assets[item] = std::move(files);
}

// For local files age has no effect. A subdataset name that yields no stamp is tried again with
// the file name extracted from it.
FileStamp stampOfRaster(const std::string& path, std::chrono::milliseconds age) {
    if (!addressOfStacItem(path).empty()) return stampOfItem(path, age);
    if (IsDatasetURL(path)) return stampAtServer(files::gdalName(path), age);
    const FileStamp stamp = BlockStore::stampOf(holderOf(path));
    return stamp == FileStamp{} && IsSubDataset(path) ? BlockStore::stampOf(holderOf(ExtractFileName(path))) : stamp;
}

// The nanosecond part may be negative: from 10.9 s to 12.1 s gives 2 - 0.8 = 1.2.
double secondsSince(const FileStamp& change) {
    timespec now;
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
    return static_cast<double>(now.tv_sec - change.seconds) +
           static_cast<double>(now.tv_nsec - change.nanoseconds) * 1e-9;
}

// Drops just GDAL's cache. The remembered number stays, so the stamp doesn't change by this alone.
void forgetRemote(const std::string& path) {
    if (IsDatasetURL(path)) VSICurlPartialClearCache(files::gdalName(path).c_str());
}

}  // namespace vexa
