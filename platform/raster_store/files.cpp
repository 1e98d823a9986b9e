/*
 * Runs file operations on disk paths, GDAL's virtual names and store URLs. Paths on a disk mostly
 * go to the platform's own file helpers, and the rest to GDAL's VSI calls under the name that
 * gdalName() gives. File wraps one open handle and turns failures into errors; writeWhole() hands
 * a File to a callback and decides under which name the bytes land; copy() reads one File inside
 * the callback that fills another. Reasons for failures come from errno and VSI's last error,
 * which keep old values, so they are reset ahead of calls whose failure is to be explained.
 */
#include "platform/raster_store/files.h"

#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/gdal.h"

#include <cpl_vsi.h>
#include <cpl_vsi_error.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <initializer_list>
#include <memory>
#include <utility>

namespace vexa::files {
namespace fs = std::filesystem;
namespace {

// 8 MiB: the largest step by which read() grows its buffer, and the size of the buffer in copy().
constexpr size_t pieceSize = size_t{8} << 20;

bool isLocal(const std::string& name) { return !isWholeName(name); }

// Local files report errors by errno, stores by GDAL's own error codes.
[[noreturn]] void raise(const std::string& path, const char* problem, const GdalErrors& errors) {
    const int error = VSIGetLastErrorNo();
    const std::string why = VSIGetLastErrorMsg();
    // Codes that aren't listed here end as E_FAIL.
    const HRESULT code =
        error == VSIE_AWSAccessDenied || error == VSIE_AWSInvalidCredentials || error == VSIE_AWSSignatureDoesNotMatch
            ? STG_E_ACCESSDENIED
        : error == VSIE_AWSBucketNotFound || error == VSIE_AWSObjectNotFound ? STG_E_FILENOTFOUND
                                                                             : E_FAIL;
    // What GDAL reported itself takes precedence over VSI's text. With neither, errors.raise()
    // still names the problem.
    if (errors.hasError() || why.empty()) errors.raise(problem, code);
    fail(code, path + " " + problem + ": " + why);
}

// Holds an open handle from construction until finish() or leavesIncompleteFile() takes it away.
// Reading, seeking and writing need it open.
class File {
public:
    File(const std::string& path, const char* mode) : path_(path), errors_(path_) {
        VSIErrorReset();
        errno = 0;
        // Some stores open any name without an error, and then have nothing to read.
        const bool missing = !isLocal(path) && *mode == 'r' && !exists(path);
        // The request behind exists() leaves its reason in VSI's last error. A refusal doesn't
        // prove that the file is missing, so it passes on without a handle and becomes
        // STG_E_ACCESSDENIED in raise().
        if (missing && VSIGetLastErrorNo() != VSIE_AWSAccessDenied)
            fail(STG_E_FILENOTFOUND, "There is no " + path_ + ", or it is closed to us.");
        // TRUE makes GDAL record why opening failed, which raise() reads.
        if (!missing) handle_ = VSIFOpenExL(gdalName(path).c_str(), mode, TRUE);
        if (!handle_ && isLocal(path) && errno) failWithErrno(path_, "can't be opened");
        if (!handle_) raise(path_, "can't be opened", errors_);
    }
    // Closes readers, and writers that an exception interrupted. The result is dropped here, so a
    // writer has to call finish() to learn whether its content arrived.
    ~File() {
        if (handle_) VSIFCloseL(handle_);
    }
    File(const File&) = delete;

    // Returns less than `length` only at the end of the file, and 0 when nothing is left; any
    // other short read raises an error. The loops in read() and copy() rely on this to stop.
    size_t read(char* to, size_t length) {
        size_t got = VSIFReadL(to, 1, length, handle_);
        // Compressed files in archives notice their end only when they are read again.
        if (got < length && !VSIFEofL(handle_)) got += VSIFReadL(to + got, 1, length - got, handle_);
        if (got < length && !VSIFEofL(handle_)) raise(path_, "can't be read", errors_);
        return got;
    }
    void seek(uint64_t to) {
        if (VSIFSeekL(handle_, to, SEEK_SET) != 0) raise(path_, "can't be read", errors_);
    }
    void write(std::string_view content) {
        errno = 0;
        if (VSIFWriteL(content.data(), 1, content.size(), handle_) == content.size()) return;
        // Set before the error is raised, because leavesIncompleteFile() asks for it afterwards.
        hasFailed_ = true;
        if (isLocal(path_) && errno) failWithErrno(path_, "can't be written");
        raise(path_, "can't be written", errors_);
    }
    void finish() {  // stores upload a file when it is closed
        errno = 0;
        // The handle is given up before the result is judged, so nothing closes it a second time.
        // An error that GDAL reported counts as a failure even if closing returns 0.
        const bool done = VSIFCloseL(std::exchange(handle_, nullptr)) == 0 && !errors_.hasError();
        if (!done && isLocal(path_) && errno) failWithErrno(path_, "can't be written");
        if (!done) raise(path_, "can't be written", errors_);
    }
    // Closes a file after a failure. True if an incomplete file may now be at its path.
    bool leavesIncompleteFile() {
        // Without a handle, finish() has already tried to close the file and failed, so a store
        // that replaces after a complete upload still has its old file.
        if (!handle_) return !replacesWhenComplete();
        const bool isClosed = VSIFCloseL(std::exchange(handle_, nullptr)) == 0;
        // Closing can complete an upload that should have been abandoned. When a copy to "/vsis3/"
        // is cancelled, each write has succeeded, so closing stores a truncated file and this
        // returns true. After a failed write it returns false, and the older file isn't deleted.
        return !replacesWhenComplete() || (isClosed && !hasFailed_);
    }

private:
    // Object stores replace a file after a complete upload. All other places are written to directly.
    bool replacesWhenComplete() const {
        const std::string name = gdalName(path_);
        return std::ranges::any_of(std::initializer_list<const char*>{"/vsis3/", "/vsigs/", "/vsioss/", "/vsiswift/"},
                                   [&](const char* store) { return name.starts_with(store); });
    }

    // Has to stay ahead of errors_, which is constructed from it.
    const std::string path_;
    const GdalErrors errors_;
    VSILFILE* handle_ = nullptr;
    bool hasFailed_ = false;
};

// Lets `fill` write a new file, which gets its name when it is complete.
void writeWhole(const std::string& path, const std::function<void(File&)>& fill) {
    // Both are declared outside of the try block: the handler needs `file`, and as the later one
    // it is closed before the draft is destroyed. A path that is a draft already gets no second
    // one.
    std::optional<Draft> draft;
    if (isLocal(path) && !isDraft(path)) draft.emplace(Draft::fileFor(path));
    const std::string& newPath = draft ? draft->path() : path;
    std::optional<File> file;
    try {
        file.emplace(newPath, "wb");
        fill(*file);
        file->finish();
        // Comes after finish(), because an error on closing must leave the old file in place.
        if (draft) renameFile(newPath, path);
    } catch (...) {
        // If opening failed, `file` is empty and nothing is deleted, so an older file at the path
        // stays.
        if (!isLocal(path) && file && file->leavesIncompleteFile()) VSIUnlink(gdalName(path).c_str());
        throw;
    }
}

Facts factsOf(int mode, uint64_t size, int64_t time) { return {size, time, VSI_ISDIR(mode) != 0}; }

}  // namespace

std::string gdalName(std::string_view name) {
    for (const auto& [url, prefix] : {std::pair<std::string_view, const char*>("s3://", "/vsis3/"),
                                      {"gs://", "/vsigs/"},
                                      {"az://", "/vsiaz/"},
                                      {"http://", "/vsicurl/http://"},
                                      {"https://", "/vsicurl/https://"}})
        if (equalNoCase(name.substr(0, url.size()), url)) return prefix + std::string(name.substr(url.size()));
    return std::string(name);
}

std::optional<Facts> facts(const std::string& path) {
    setUpGdal();
    const GdalErrors errors(path);
    VSIStatBufL found;
    if (path.empty()) return std::nullopt;
    // VSI_STAT_SET_ERROR_FLAG keeps the reason for the constructor of File. The result is empty
    // after any failure of this call, also when access is refused.
    if (VSIStatExL(gdalName(path).c_str(), &found,
                   VSI_STAT_SET_ERROR_FLAG | VSI_STAT_EXISTS_FLAG | VSI_STAT_NATURE_FLAG | VSI_STAT_SIZE_FLAG) != 0)
        return std::nullopt;
    return factsOf(found.st_mode, static_cast<uint64_t>(found.st_size), found.st_mtime);
}

std::vector<Entry> list(const std::string& folder, bool withFolders) {
    setUpGdal();
    const GdalErrors errors(folder);
    VSIErrorReset();
    // A depth of -1 descends without limit, 0 stays in the folder itself.
    const std::unique_ptr<VSIDIR, void (*)(VSIDIR*)> open(
        VSIOpenDir(gdalName(folder).c_str(), withFolders ? -1 : 0, nullptr), VSICloseDir);
    if (!open && !exists(folder)) fail(STG_E_FILENOTFOUND, "There is no " + folder + ".");
    if (!open) raise(folder, "can't be listed", errors);
    std::vector<Entry> entries;
    while (const VSIDIREntry* entry = VSIGetNextDirEntry(open.get())) {
        const std::string name = entry->pszName;
        // A listing may lack the kind or size of an entry. Then facts() asks for that entry alone,
        // which can cost a store request.
        if (entry->bModeKnown && (entry->bSizeKnown || VSI_ISDIR(entry->nMode)))
            entries.push_back({name, factsOf(entry->nMode, entry->nSize, entry->bMTimeKnown ? entry->nMTime : 0)});
        else  // a broken link is listed, so that reading it raises an error
            entries.push_back({name, facts(joinPath(folder, "") + name).value_or(Facts{})});
    }
    return entries;
}

std::string read(const std::string& path) {
    setUpGdal();
    File file(path, "rb");
    std::string content;
    for (;;) {
        const size_t before = content.size();
        // The buffer grows by 64 KiB at first, then doubles up to 16 MiB, then grows by 8 MiB at a
        // time. A file of exactly 64 KiB fills the first step, and a second read that gets 0 bytes
        // ends the loop.
        content.resize(before + std::clamp<size_t>(before, 65536, pieceSize));
        const size_t got = file.read(content.data() + before, content.size() - before);
        if (before + got == content.size()) continue;
        content.resize(before + got);
        return content;
    }
}

std::string read(const std::string& path, uint64_t from, size_t length) {
    setUpGdal();
    File file(path, "rb");
    file.seek(from);
    // Takes memory for the full `length` even if the file is shorter, and is then cut to what was
    // read.
    std::string content(length, '\0');
    content.resize(file.read(content.data(), length));
    return content;
}

void write(const std::string& path, std::string_view content) {
    setUpGdal();
    if (isLocal(path)) return replaceFile(path, content);
    writeWhole(path, [&](File& file) { file.write(content); });
}

void copy(const std::string& from, const std::string& to, const std::function<bool(double done)>& progress) {
    const auto source = facts(from);
    if (!source) fail(STG_E_FILENOTFOUND, "There is no " + from + ".");
    // For a folder, the total is replaced by the sum over its files before copyOne first divides
    // by it.
    uint64_t totalSize = source->size, copiedSize = 0;
    const auto copyOne = [&](const std::string& file, const std::string& target) {
        File input(file, "rb");
        writeWhole(target, [&](File& output) {
            std::string piece(pieceSize, '\0');
            while (const size_t readSize = input.read(piece.data(), piece.size())) {
                output.write(std::string_view(piece).substr(0, readSize));
                copiedSize += readSize;
                // With files of 5 and 15 bytes, the reports are 0.25 and 1. The limit of 1 covers
                // a source that has grown since its size was taken. An empty file has no piece and
                // so makes no report. The error leaves through writeWhole(), which abandons the
                // unfinished file; files of a folder that were completed before stay.
                if (progress && !progress(totalSize ? std::min(1.0, static_cast<double>(copiedSize) /
                                                                        static_cast<double>(totalSize))
                                                    : 1))
                    fail(E_CANCELLED, "Cancelled.");
                if (readSize < piece.size()) break;
            }
        });
    };
    if (!source->isFolder) return copyOne(from, to);
    // The listing is complete before the target is made, so a new target inside `from` isn't
    // copied into itself.
    const std::vector<Entry> entries = list(from, true);
    totalSize = 0;
    for (const Entry& entry : entries) totalSize += entry.facts.isFolder ? 0 : entry.facts.size;
    makeFolder(to);
    for (const Entry& entry : entries) {
        if (entry.facts.isFolder) makeFolder(to + "/" + entry.name);
        else copyOne(from + "/" + entry.name, to + "/" + entry.name);
    }
}

void rename(const std::string& from, const std::string& to) {
    if (isLocal(from) && isLocal(to)) return renameFile(from, to);
    const GdalErrors errors(from);
    VSIErrorReset();
    if (VSIRename(gdalName(from).c_str(), gdalName(to).c_str()) != 0) raise(from, "can't be renamed", errors);
}

void remove(const std::string& path) {
    if (isLocal(path)) {  // removes links, not their targets
        std::error_code error;
        fs::remove_all(path, error);
        if (!error) return;
        // failWithErrno() takes its reason from errno, which remove_all() with an error code
        // needn't set. A missing path isn't an error to remove_all().
        errno = error.value();
        failWithErrno(path, "can't be removed");
    }
    const auto found = facts(path);
    if (!found) return;
    const GdalErrors errors(path);
    VSIErrorReset();
    const std::string name = gdalName(path);
    if ((found->isFolder ? VSIRmdirRecursive(name.c_str()) : VSIUnlink(name.c_str())) != 0)
        raise(path, "can't be removed", errors);
}

void makeFolder(const std::string& path) {
    if (isLocal(path)) return makeFolders(path);
    setUpGdal();
    const GdalErrors errors(path);
    VSIErrorReset();
    // Making a folder that is there already may fail, so the failure counts only if nothing exists
    // at the path afterwards.
    if (VSIMkdirRecursive(gdalName(path).c_str(), 0755) != 0 && !exists(path)) raise(path, "can't be made", errors);
}

void setAccess(const std::string& start, const std::map<std::string, std::string>& options) {
    setUpGdal();
    std::string prefix = gdalName(start);
    while (prefix.ends_with('/'))
        prefix.pop_back();  // with a '/' the options wouldn't apply when the bucket itself is listed
    for (const auto& [name, value] : options) VSISetPathSpecificOption(prefix.c_str(), name.c_str(), value.c_str());
}

}  // namespace vexa::files
