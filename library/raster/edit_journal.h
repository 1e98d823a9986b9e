// Edits of a band that aren't in its dataset yet: blocks of pixels, in operations that can be undone and redone, even
// after the program was closed and opened again.
//
//     EditJournal journal(journalPath(dataset, band), PT_U8, stateOfRaster(file));    // goes on where it was left
//     if (journal.maxOperations() == 0) journal.start(20);       // so many can be undone; older ones stay for good
//     journal.begin(), journal.stash(x, y, plane), journal.end();
//     journal.apply(x0, y0, pixelsThatWereRead);                 // the edits in effect are laid over them
//     journal.undo(1), journal.undo(-1);                         // and redone
//
// A journal is two files: pixels ("....edit"), and an index of operations and blocks ("....editx"). A killed process or
// a full disk costs only the operation that was open, as nothing is overwritten that the header on the disk still
// names. Only one journal at a time has the files. Any number of threads may read while one edits. A third file
// ("....editof") tells which raster the edits belong to (platform/raster_store/waiting_edits.h). A journal without
// edits leaves no file.
#pragma once

#include "platform/core/held_file.h"
#include "platform/raster_core/plane_view.h"
#include "platform/raster_store/waiting_edits.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

// Columns `left` to `right - 1`, rows `top` to `bottom - 1`.
struct EditedArea {
    int32_t left = 0, top = 0, right = 0, bottom = 0;
    bool operator==(const EditedArea&) const = default;
    bool isEmpty() const { return left >= right || top >= bottom; }
    EditedArea intersection(const EditedArea& other) const {
        return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
                std::min(bottom, other.bottom)};
    }
    EditedArea with(const EditedArea& other) const {
        if (isEmpty() || other.isEmpty()) return isEmpty() ? other : *this;
        return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                std::max(bottom, other.bottom)};
    }
};

class EditJournal {
public:
    // Files without a sound journal of this pixel type are left alone until `start`. Edits of another raster are set
    // aside until that raster is back, unless `state` is empty.
    EditJournal(const std::string& path, rstPixelType type, const std::string& state = "");
    ~EditJournal();
    EditJournal(const EditJournal&) = delete;

    rstPixelType pixelType() const { return type_; }
    int32_t maxOperations() const;      // 0: not started
    void start(int32_t maxOperations);  // without edits: earlier ones are deleted
    bool clear(uint64_t revision);      // false, and nothing is cleared, if somebody has edited since this revision

    // A new operation replaces those that were undone. An operation that is begun within another joins it, and the
    // whole ends with the last `end`; where writing it fails, it stays open. `abandon` gives up what `who` has begun
    // and not ended: an operation that nobody else took part in is then undone.
    void begin(const void* who = nullptr);
    void end(const void* who = nullptr);
    void endAll();
    void abandon(const void* who = nullptr);
    bool isOpen() const;
    // Adds a plane of the journal's pixel type to the open operation. False when none is open. On an error the
    // operation is as it was before.
    bool stash(int32_t x, int32_t y, const Plane& plane);

    // Undoes this many operations, or redoes them when `steps` is negative; fewer where there are fewer. It ends an
    // open one.
    void undo(int32_t steps);
    int32_t undoable() const;
    bool hasEdits() const;                       // whether any edits are in effect
    bool isEmpty() const;                        // nothing to show, undo or redo
    uint64_t revision() const;                   // changes with the edits, as that of a PixelSource
    uint64_t starts() const { return starts_; }  // how often `start` or `clear` has emptied the journal

    // Lays the edits in effect over a plane of the journal's pixel type, the latest on top.
    void apply(int32_t x, int32_t y, const Plane& plane) const;
    // The areas of the operations in effect that hold blocks.
    std::vector<EditedArea> editedAreas() const;

private:
    // The structures as they stand in the file, little-endian and without gaps.
    struct Header {
        uint16_t version, type;
        int32_t firstNumber = 0, lastNumber = -1, currentNumber = -1, size = 0;
    };
    struct Operation {
        int32_t number = 0, blocks = 0;
        EditedArea area;
        uint64_t firstRecord = 0;
    };
    struct Record {
        int32_t x, y, width, height;
        uint64_t data;
        EditedArea area() const { return {x, y, x + width, y + height}; }
    };
    class File {
    public:
        explicit File(const std::string& path);
        File(const File&) = delete;
        void readBytes(uint64_t from, void* bytes, size_t count) const;
        void write(uint64_t to, const void* bytes, size_t count) const;
        void resize(uint64_t size) const;
        uint64_t size() const;
        bool isInPlace() const;  // nobody renamed or removed it
        void reopen();           // opens the file that has the name now
        const std::string& path() const { return path_; }

    private:
        [[noreturn]] void failWithErrno(const char* what) const;
        std::string path_;
        HeldFile heldFile_;
    };
    // Successive records with their common area, so that few records have to be read for a small area.
    struct Run {
        uint64_t firstRecord;
        size_t count;
        EditedArea area;
    };
    struct Kept : Operation {
        uint64_t firstByte = 0;  // where its pixels begin in the pixel file
        std::vector<Run> runs;
    };

    Header header() const;
    bool resume();
    void forget();
    void setAside(const std::string& path, const std::string& state);
    void follow(const std::string& state) const;  // the raster may have been changed in place
    bool hasSoundRecords(Kept& operation, uint64_t dataSize);
    void startAnew(int32_t maxOperations);
    void finish();
    uint64_t ringEnd() const { return sizeof(Header) + sizeof(Operation) * static_cast<uint64_t>(size_); }
    uint64_t slotOf(int32_t number) const {
        return sizeof(Header) + sizeof(Operation) * static_cast<uint64_t>(number % size_);
    }
    size_t bytesOf(size_t pixels) const;
    void writeRecords();
    std::vector<Record> recordsOf(const Run& run) const;
    template<class Work> void forEachInEffect(Work&& work) const;
    void copy(const Record& record, int32_t x, int32_t y, const Plane& plane) const;

    const rstPixelType type_;
    File pixels_, index_;
    mutable std::shared_mutex mutex_;
    int32_t size_ = 0, firstNumber_ = 0, currentNumber_ = -1;
    Kept settledBlocks_;           // the blocks of all operations before `firstNumber_`, which can't be undone any more
    std::deque<Kept> operations_;  // from `firstNumber_` on; those after `currentNumber_` were undone
    std::vector<const void*>
        openEditors_;        // who has begun the last operation, which still takes blocks; empty: it has ended
    bool isShared_ = false;  // others have ended their part of the open operation
    uint64_t revision_;
    std::atomic<uint64_t> starts_ = 0;
    std::vector<Record> unwritten_;
    uint64_t recordEnd_ = 0, byteEnd_ = 0;  // where the open operation goes on in the two files
};

}  // namespace vexa
