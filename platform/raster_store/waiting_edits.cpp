#include "platform/raster_store/waiting_edits.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/core/stable_hash.h"
#include "platform/core/trace.h"
#include "platform/raster_core/window_around.h"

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
    if (isWholeName(dataset)) return std::string(dataset);
    std::error_code none;
    const std::string path = absolutePath(dataset), real = fs::weakly_canonical(path, none).string();
    return none ? path : real;
}
std::string startOfJournal(std::string_view dataset) { return splitPath(stemOf(dataset)).name.substr(0, 64) + "-"; }

struct Owner {
    std::string state, dataset, band, pixels, birth;
    std::string text() const { return state + "\n" + dataset + "\n" + band + "\n" + pixels + "\n" + birth; }
    void forget(const std::vector<CellWindow>& areas) {
        PixelMark mark(pixels);
        for (const CellWindow& area : areas) mark.forget(area);
        pixels = mark.text();
    }
};
Owner ownerIn(std::string_view text) {
    Owner owner;
    for (std::string* part : {&owner.state, &owner.dataset, &owner.band, &owner.pixels, &owner.birth}) {
        const size_t end = std::min(text.find('\n'), text.size());
        *part = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return owner;
}
// The number of a disk changes when it is mounted again, and some disks also number their files anew.
std::string_view withoutDisk(std::string_view state) { return state.substr(state.find(' ') + 1); }
std::string_view sizeAndTime(std::string_view state) { return withoutDisk(withoutDisk(state)); }
bool isSameFile(const Owner& one, const Owner& other) {
    const auto numberOf = [](const Owner& owner) {
        const std::string_view state = withoutDisk(owner.state);
        return state.substr(0, state.find(' '));
    };
    return numberOf(one) == numberOf(other) && one.birth == other.birth;
}
// The time at which the file was created; empty if the file system doesn't store it.
std::string creationTimeOf(const std::string& path) {
    struct statx facts;
    if (::statx(AT_FDCWD, path.c_str(), 0, STATX_BTIME, &facts) != 0 || !(facts.stx_mask & STATX_BTIME)) return {};
    return std::to_string(facts.stx_btime.tv_sec) + "." + std::to_string(facts.stx_btime.tv_nsec);
}

// Calls work(journal, owner) for all journals whose names begin with `start`. Errors are only traced: they must not
// stop a change of the raster.
void forEachJournal(const std::string& start, const std::function<void(const std::string&, Owner)>& work,
                    std::string_view ending = ownerEnd) {
    std::error_code none;
    for (fs::directory_iterator entry(journalFolder(), none), end; !none && entry != end; entry.increment(none)) {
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

std::string stateOfRaster(const std::string& path, std::string_view band, const PixelMark& pixels) {
    const FileStamp stamp = stampOf(path);
    std::string text;
    for (const uint64_t part : {stamp.device, stamp.number, stamp.size, static_cast<uint64_t>(stamp.seconds),
                                static_cast<uint64_t>(stamp.nanoseconds)})
        text += std::to_string(part) + " ";
    return Owner{text, wholeName(path), std::string(band), pixels.text(), creationTimeOf(path)}.text();
}
bool isSameState(std::string_view before, std::string_view now) {
    const Owner old = ownerIn(before), raster = ownerIn(now);
    return sizeAndTime(old.state) == sizeAndTime(raster.state) ||
           PixelMark::isSameRaster(PixelMark(old.pixels), PixelMark(raster.pixels), isSameFile(old, raster));
}
// Journals that are kept aside have names that forEachJournal doesn't find by default. So they stay when another raster
// with this name is moved.
std::string keptAside(const std::string& journal, std::string_view state) {
    std::string name(sizeAndTime(ownerIn(state).state));
    std::ranges::replace(name, ' ', '-');
    return journal + "-" + name;
}
std::string findAside(const std::string& journal, std::string_view state) {
    std::string found;
    forEachJournal(
        splitPath(journal).name + "-",
        [&](const std::string& aside, const Owner& owner) {
            if (isSameState(owner.text(), state)) found = aside;
        },
        "of");
    return found;
}

PixelMark knownPixels(const std::string& journal, const std::string& path) {
    std::string text;
    if (!readFileIfThere(ownerOf(journal), text)) return {};
    const Owner owner = ownerIn(text), now = ownerIn(stateOfRaster(path));
    return sizeAndTime(owner.state) == sizeAndTime(now.state) ? PixelMark(owner.pixels) : PixelMark();
}
PixelMark pixelsIn(std::string_view state) { return PixelMark(ownerIn(state).pixels); }
std::string datasetIn(std::string_view state) { return ownerIn(state).dataset; }
void forgetPixels(const std::string& path, const std::vector<CellWindow>& areas) {
    const std::string dataset = wholeName(path);
    forEachJournal(startOfJournal(path), [&](const std::string& journal, Owner owner) {
        if (owner.dataset != dataset) return;
        owner.forget(areas);
        writeOwner(journal, owner.text());
    });
}

void WaitingEdits::noteWritten(const CellWindow& area) {
    constexpr size_t mostWindows = 256;
    const auto growth = [&](const CellWindow& one) {
        const CellWindow both = windowAround(one, area);
        return both.columns * both.rows - one.columns * one.rows;
    };
    const auto nearest = std::ranges::min_element(written_, {}, growth);
    if (nearest != written_.end() && (written_.size() == mostWindows || growth(*nearest) == 0))
        *nearest = windowAround(*nearest, area);
    else written_.push_back(area);
}
WaitingEdits::~WaitingEdits() {
    const std::string now = stateOfRaster(path_);
    if (before_.empty() || now == before_) return;
    const Owner raster = ownerIn(now);
    forEachJournal(startOfJournal(path_), [&](const std::string& journal, Owner owner) {
        if (owner.dataset != raster.dataset || !isSameState(owner.state, before_)) return;
        owner.state = raster.state, owner.birth = raster.birth;
        if (!written_.empty()) owner.forget(written_);
        writeOwner(journal, owner.text());
    });
}

void moveEdits(const std::string& from, const std::string& to) {
    const std::string old = wholeName(from), now = wholeName(to);
    forEachJournal("", [&](const std::string& journal, Owner owner) {
        if (owner.dataset != old && !owner.dataset.starts_with(old + "/")) return;
        owner.dataset.replace(0, old.size(), now);
        const std::string moved = journalPath(owner.dataset, owner.band);
        writeOwner(journal, owner.text());
        for (const auto& name : {indexOf, ownerOf}) renameFile(name(journal), name(moved));
        renameFile(journal, moved);
    });
}

}  // namespace vexa
