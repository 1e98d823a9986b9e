#include "platform/raster_store/waiting_edits.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/core/stable_hash.h"
#include "platform/core/trace.h"
#include "platform/raster_store/created_rasters.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sys/stat.h>
#include <unistd.h>

namespace vexa {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view ownerEnd = ".editof";

std::string journalFolder() { return temporaryPath("vexa-edits-" + std::to_string(::geteuid())); }

std::string wholeName(std::string_view dataset) {
    std::string whole(dataset);
    if (isWholeName(dataset)) return whole;
    std::error_code none;
    const std::string file = ExtractFileName(dataset);  // `dataset` may be a part of it
    const std::string path = absolutePath(file), real = fs::weakly_canonical(path, none).string();
    return whole.replace(whole.find(file), file.size(), none ? path : real);
}
// The same for all rasters in a file. Their names may contain dots, so the file's name is taken out of them first.
std::string startOfJournal(std::string_view dataset) { return stemOf(ExtractFileName(dataset)).substr(0, 64) + "-"; }

// Journals may wait for weeks, so owner files keep the form that earlier versions of this library wrote.
struct Owner {
    std::string file;  // numbers, each with a blank behind it: disk, inode, size, and the time of the last change
    std::string dataset, band;
    std::string pixels;    // hashes, which are no longer used
    std::string creation;  // its time

    // No later file has the same inode and the same time of creation.
    std::string identity() const {
        const std::string_view inode = withoutFirst(file);
        return std::string(inode.substr(0, inode.find(' '))) + " " + creation;
    }
    // The size and the time of the last change. Disks may number their files anew.
    std::string time() const { return std::string(withoutFirst(withoutFirst(file))); }
    std::string text() const { return file + "\n" + dataset + "\n" + band + "\n" + pixels + "\n" + creation; }

private:
    static std::string_view withoutFirst(std::string_view numbers) { return numbers.substr(numbers.find(' ') + 1); }
};
Owner ownerIn(std::string_view text) {
    Owner owner;
    for (std::string* part : {&owner.file, &owner.dataset, &owner.band, &owner.pixels, &owner.creation}) {
        const size_t end = std::min(text.find('\n'), text.size());
        *part = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return owner;
}
// Empty if the file system doesn't store it.
std::string creationTimeOf(const std::string& path) {
    struct statx facts;
    if (::statx(AT_FDCWD, path.c_str(), 0, STATX_BTIME, &facts) != 0 || !(facts.stx_mask & STATX_BTIME)) return {};
    return std::to_string(facts.stx_btime.tv_sec) + "." + std::to_string(facts.stx_btime.tv_nsec);
}

// Calls work(journal, owner) for all journals whose names begin with `start`. Errors are only traced: they must not
// stop a change of the raster.
void forEachJournal(const std::string& start, const std::function<void(const std::string&, Owner)>& work,
                    std::string_view ending = ownerEnd) {
    std::string folder;
    try {
        folder = journalFolder();
    } catch (const Failure&) {
        return;  // without a temporary folder there are no journals
    }
    std::error_code none;
    for (fs::directory_iterator entry(folder, none), end; !none && entry != end; entry.increment(none)) {
        const std::string name = entry->path().filename().string(), file = entry->path().string();
        if (!name.starts_with(start) || !name.ends_with(ending)) continue;
        try {
            std::string text;
            if (readFileIfThere(file, text)) work(file.substr(0, file.size() - 2), ownerIn(text));
        } catch (const std::exception& error) {
            if (traces(1)) writeTrace("Raster.Edits", file + " lost its raster: " + error.what());
        }
    }
}

}  // namespace

std::string journalPath(std::string_view dataset, std::string_view band) {
    std::string whole = wholeName(dataset);
    whole += '\0';
    whole += band;
    char digits[17];
    std::snprintf(digits, sizeof digits, "%016llx", static_cast<unsigned long long>(stableHash(whole)));
    return joinInside(journalFolder(), startOfJournal(dataset) + digits + ".edit");
}
std::string indexOf(const std::string& journal) { return journal + "x"; }
std::string ownerOf(const std::string& journal) { return journal + "of"; }
void writeOwner(const std::string& journal, const std::string& owner) {
    const std::string path = ownerOf(journal);
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    if (!(file << owner << std::flush)) fail(E_FAIL, path + " can't be written.");
    fs::resize_file(path, owner.size());
}
void removeJournal(const std::string& path) {
    for (const std::string& file : {path, indexOf(path), ownerOf(path)}) removeFile(file);
}

std::string stateOfRaster(const std::string& path, std::string_view band) {
    const std::string file = ExtractFileName(path);
    const FileStamp stamp = stampOf(file);
    std::string numbers;
    for (const uint64_t number : {stamp.device, stamp.number, stamp.size, static_cast<uint64_t>(stamp.seconds),
                                  static_cast<uint64_t>(stamp.nanoseconds)})
        numbers += std::to_string(number) + " ";
    return Owner{numbers, wholeName(path), std::string(band), {}, creationTimeOf(file)}.text();
}
bool isSameState(std::string_view before, std::string_view now) {
    const Owner old = ownerIn(before), raster = ownerIn(now);
    // Without a time of creation, as on many network disks, a new file may have the inode of a deleted one.
    const bool isSameFile = !raster.creation.empty() && old.identity() == raster.identity();
    return isSameFile || old.time() == raster.time();
}
// Journals that are kept aside have names that forEachJournal doesn't find by default. So they stay when another raster
// with this name is moved.
std::string keptAside(const std::string& journal, std::string_view state) {
    std::string name = ownerIn(state).time();
    std::ranges::replace(name, ' ', '-');
    return journal + "-" + name;
}
std::string findAside(const std::string& journal, std::string_view state) {
    std::string asidePath;
    forEachJournal(
        splitPath(journal).name + "-",
        [&](const std::string& aside, const Owner& owner) {
            if (isSameState(owner.text(), state)) asidePath = aside;
        },
        "of");
    return asidePath;
}

std::string datasetIn(std::string_view state) { return ownerIn(state).dataset; }
std::string identityIn(std::string_view state) { return ownerIn(state).identity(); }

WaitingEdits::~WaitingEdits() {
    const std::string now = stateOfRaster(path_);
    if (oldState_.empty() || now == oldState_) return;
    const Owner raster = ownerIn(now);
    passOnCreated(oldState_, now);
    const std::string file = ExtractFileName(raster.dataset);
    forEachJournal(startOfJournal(path_), [&](const std::string& journal, Owner owner) {
        // Edits of all rasters in the file are kept.
        if (ExtractFileName(owner.dataset) != file || !isSameState(owner.text(), oldState_)) return;
        owner.file = raster.file;
        owner.creation = raster.creation;
        writeOwner(journal, owner.text());
    });
}

void moveEdits(const std::string& from, const std::string& to) {
    const std::string old = wholeName(from), now = wholeName(to);
    forEachJournal("", [&](const std::string& journal, Owner owner) {
        const std::string file = ExtractFileName(owner.dataset);
        if (file != old && !file.starts_with(old + "/")) return;
        owner.dataset.replace(owner.dataset.find(file), old.size(), now);
        const std::string moved = journalPath(owner.dataset, owner.band);
        writeOwner(journal, owner.text());
        for (const auto& name : {indexOf, ownerOf}) renameFile(name(journal), name(moved));
        renameFile(journal, moved);
    });
}

}  // namespace vexa
