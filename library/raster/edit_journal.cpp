/*
 * Keeps the edits of a band in two files: one holds pixel blocks with their masks, the other a
 * header, a ring of operation entries and a growing list of block records. An operation is opened
 * by begin, filled by stash at the end of both files, and made to count by finish, which writes
 * the header last. Undoing merely moves currentNumber_; apply then lays the settled blocks and the
 * operations up to that number over the caller's plane. Readers hold mutex_ shared and editors
 * hold it exclusively, while helpers such as finish and writeRecords rely on their caller's lock.
 */
#include "raster/edit_journal.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/trace.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/pixel_source.h"
#include "common/raster_log.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace vexa {
namespace {

// Has to change whenever Header, Operation or Record gets another layout, as resume compares it
// before it interprets the rest of the index.
constexpr uint16_t formatVersion = 147;
// Limits both the records that wait in memory and those read in one go: 512 records of 24 bytes
// are 12288 bytes.
constexpr size_t recordsAtOnce = 512;

// Such pixels lie in the file as bits: stash packs them and copy unpacks them again.
bool isPacked(rstPixelType type) { return type == PT_U1; }

// Raises when the folder belongs to another user. It may lie where everybody can write, and files that somebody else
// put there must not be used.
const std::string& checkFolderOwner(const std::string& path) {
    const std::string folder = splitPath(path).folder;
    makeFolders(folder, 0700);
    struct stat facts;
    if (::lstat(folder.c_str(), &facts) != 0) failWithErrno(folder, "can't be used");
    if (!S_ISDIR(facts.st_mode) || facts.st_uid != ::geteuid())
        fail(E_FAIL, folder + " can't be used: it belongs to somebody else.");
    // Handing the path back lets the constructor check the folder in its initializer list, before
    // pixels_ opens or creates a file there.
    return path;
}

}  // namespace

EditJournal::File::File(const std::string& path) : path_(path) { reopen(); }
// Opens and locks the file that has the name now, creating an empty one if there is none. The name
// is compared once more after locking, as a lock on a file that has lost its name would keep
// nobody from using the new file there.
void EditJournal::File::reopen() {
    do {  // a journal that ended meanwhile has removed the file
        heldFile_ = HeldFile(::open(path_.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (!heldFile_) failWithErrno("can't be opened");
        // In a do-while loop, continue goes to the condition, so the loop ends here if the locked
        // file still has its name. File systems without locks are accepted too.
        if (heldFile_.lock(LOCK_EX | LOCK_NB) || knowsNoLocks(errno)) continue;
        if (errno == EWOULDBLOCK) fail(E_FAIL, "Somebody else is editing these pixels: " + path_ + " is in use.");
        failWithErrno("can't be locked");
    } while (!isInPlace());
}
void EditJournal::File::failWithErrno(const char* what) const {
    fail(E_FAIL, path_ + " " + what + ": " + std::strerror(errno) + ".");
}
// Reads exactly `count` bytes or raises. pread may deliver fewer at a time, so the loop goes on
// behind them; after EINTR it tries again. The position is passed with each call, so threads that
// read together don't disturb each other through a common file offset.
void EditJournal::File::readBytes(uint64_t from, void* bytes, size_t count) const {
    for (auto* to = static_cast<uint8_t*>(bytes); count > 0;) {
        const ssize_t byteCount = ::pread(heldFile_.get(), to, count, static_cast<off_t>(from));
        if (byteCount == 0) fail(E_FAIL, path_ + " ends too early.");
        if (byteCount < 0 && errno != EINTR) failWithErrno("can't be read");
        if (byteCount > 0) {
            to += byteCount;
            from += static_cast<uint64_t>(byteCount);
            count -= static_cast<size_t>(byteCount);
        }
    }
}
void EditJournal::File::write(uint64_t to, const void* bytes, size_t count) const {
    for (auto* from = static_cast<const uint8_t*>(bytes); count > 0;) {
        const ssize_t put = ::pwrite(heldFile_.get(), from, count, static_cast<off_t>(to));
        if (put < 0 && errno != EINTR) failWithErrno("can't be written");
        if (put > 0) {
            from += put;
            to += static_cast<uint64_t>(put);
            count -= static_cast<size_t>(put);
        }
    }
}
void EditJournal::File::resize(uint64_t size) const {
    if (::ftruncate(heldFile_.get(), static_cast<off_t>(size)) != 0) failWithErrno("can't be written");
}
// Compares inode and device of the open file with those of the file under the name. A name that is
// gone counts as not in place.
bool EditJournal::File::isInPlace() const {
    struct stat own, there;
    return ::fstat(heldFile_.get(), &own) == 0 && ::stat(path_.c_str(), &there) == 0 && own.st_ino == there.st_ino &&
           own.st_dev == there.st_dev;
}
uint64_t EditJournal::File::size() const {
    struct stat facts;
    if (::fstat(heldFile_.get(), &facts) != 0) failWithErrno("can't be read");
    return static_cast<uint64_t>(facts.st_size);
}

// The two files are opened and locked in the order of the members, pixels_ before index_. With a
// state given, setAside has to run before follow: follow overwrites the note of whose edits these
// are, which setAside needs for its decision.
EditJournal::EditJournal(const std::string& path, rstPixelType type, const std::string& state)
    : type_(type), pixels_(checkFolderOwner(path)), index_(indexOf(path)), revision_(newRevision()) {
    // The structures are written to the file straight from memory, so a gap or another byte order
    // would change the format.
    static_assert(sizeof(Header) == 20 && sizeof(Operation) == 32 && sizeof(Record) == 24);
    static_assert(std::endian::native == std::endian::little);
    if (!isPixelType(type) || type > 0xFFFF) fail(E_INVALIDARG, "Pixels of this type can't be edited.");
    // Members are filled while the files are still being checked, so a refusal can leave them half
    // set. forget brings them back to "not started", with size_ at 0, and the files stay
    // untouched.
    if (!resume()) forget();
    if (state.empty()) return;
    setAside(path, state);
    follow(state);
}

// Resets memory only, not the files. byteEnd_ must return to 0 because hasSoundRecords measures
// the first block against it; recordEnd_ is set anew by resume and startAnew.
void EditJournal::forget() {
    size_ = 0, firstNumber_ = 0, currentNumber_ = -1, settledBlocks_ = {}, operations_.clear(), byteEnd_ = 0;
}

// Sets the journal's files aside when another raster has taken the place of the edited one, so that no edits are lost,
// and brings back those that were set aside for this raster.
void EditJournal::setAside(const std::string& path, const std::string& state) {
    // Open files follow a renaming, so without reopen the journal would go on in the files that
    // were moved. Afterwards it has the files at its own path: new, empty ones after moving away,
    // the restored ones after moving back.
    const auto move = [&](const std::string& from, const std::string& to) {
        for (const auto& name : {indexOf, ownerOf}) renameFile(name(from), name(to));
        renameFile(from, to);
        pixels_.reopen();
        index_.reopen();
    };
    std::string before;
    // A journal that was resumed is asked for its blocks. One that wasn't has size_ 0, and then a
    // non-empty index is enough to count as edits worth keeping.
    const bool hasOthers = size_ > 0 ? !isEmpty() : index_.size() > 0;  // also of another pixel type
    if (hasOthers && readFileIfThere(ownerOf(path), before) && !isSameState(before, state)) {
        const std::string keptName = keptAside(path, before);
        const std::string text = "Another raster has come by the name " + datasetIn(state) +
                                 ": the edits of the former one are kept as " + keptName + ".";
        WriteRasterLog(text);
        if (traces(1)) writeTrace("Raster.Edits", text);
        // forget sets size_ to 0, so the number is saved first; the new raster's journal then
        // keeps as many operations as the former one.
        const int32_t size = size_;
        move(path, keptName);
        forget();
        if (size > 0) start(size);
    } else if (hasOthers) {
        // The edits in place stay, because they belong to this raster or no owner is noted.
        // Bringing others back would put those files in their place.
        return;
    }
    if (const std::string keptName = findAside(path, state); !keptName.empty()) {
        move(keptName, path);
        forget();
        if (!resume()) forget();
    }
}

EditJournal::~EditJournal() {
    // Size 0 with two empty files means that opening has just created them. Size 0 with content
    // means files that resume refused, and these are kept.
    const bool isOurs = size_ > 0 || (pixels_.size() == 0 && index_.size() == 0);
    // If another file has taken one of the names, nothing is removed, since unlink goes by name
    // and would hit that file.
    if (!isOurs || !isEmpty() || !pixels_.isInPlace() || !index_.isInPlace()) return;
    for (const std::string& file : {pixels_.path(), index_.path(), ownerOf(pixels_.path())}) ::unlink(file.c_str());
}

// Notes the present state of the raster as owner of the edits. A state that still differs here was
// either accepted by isSameState or had no edits in the journal.
void EditJournal::follow(const std::string& state) const {
    const std::string path = ownerOf(pixels_.path());
    std::string before;
    if (!pixels_.isInPlace()) return;
    if (!readFileIfThere(path, before)) replaceFile(path, state, 0600);
    else if (before != state) writeOwner(pixels_.path(), state);
}

// Undone operations count as well, as they can still be redone. Operations that were begun and
// ended without a block don't.
bool EditJournal::isEmpty() const {
    return settledBlocks_.blocks == 0 &&
           std::ranges::all_of(operations_, [](const Kept& one) { return one.blocks == 0; });
}

size_t EditJournal::bytesOf(size_t pixels) const {
    return isPacked(type_) ? BitMask::bytesFor(pixels) : pixels * static_cast<size_t>(bytesPerPixel(type_));
}

// recordEnd_ moves on only when records are written, so a run that starts there is the one still
// being collected, and its records exist only in unwritten_.
std::vector<EditJournal::Record> EditJournal::recordsOf(const Run& run) const {
    if (!unwritten_.empty() && run.firstRecord == recordEnd_) return unwritten_;
    std::vector<Record> records(run.count);
    index_.readBytes(run.firstRecord, records.data(), records.size() * sizeof(Record));
    return records;
}
// Goes from old to new, so that later blocks cover earlier ones. With firstNumber_ 5 and
// currentNumber_ 7 it visits the settled blocks and operations_[0] to [2]; with currentNumber_ 4
// everything kept is undone and only the settled blocks remain.
template<class Work> void EditJournal::forEachInEffect(Work&& work) const {
    work(settledBlocks_);
    for (int32_t number = firstNumber_; number <= currentNumber_; ++number)
        work(operations_[static_cast<size_t>(number - firstNumber_)]);
}

// Reads the files of an earlier journal. Every size in them is checked against the others, as the sizes decide what is
// read into which memory.
bool EditJournal::resume() {
    const uint64_t indexSize = index_.size(), dataSize = pixels_.size();
    Header header;
    if (indexSize < sizeof header) return false;
    index_.readBytes(0, &header, sizeof header);
    // Widened to 64 bits so that the differences and the "- 1" below can't overflow, whatever
    // numbers the file holds.
    const int64_t firstNumber = header.firstNumber, lastNumber = header.lastNumber,
                  currentNumber = header.currentNumber;
    // Must be set before ringEnd and slotOf are used, as both calculate with it. The test for a
    // size below 1 comes before ringEnd() in the condition, so a negative size never gets into
    // that sum.
    size_ = header.size;
    if (header.version != formatVersion || header.type != type_ || size_ < 1 || ringEnd() > indexSize) return false;
    // A last or current number of firstNumber - 1 means "none". With size 4, first 3 and last 6, a
    // current number of 6 has nothing undone and 2 has everything undone.
    if (firstNumber < 0 || lastNumber < firstNumber - 1 || lastNumber - firstNumber >= size_ ||
        currentNumber < firstNumber - 1 || currentNumber > lastNumber)
        return false;
    firstNumber_ = header.firstNumber;
    currentNumber_ = header.currentNumber;
    const auto entry = [&](int64_t number) {
        Operation stored;
        index_.readBytes(slotOf(static_cast<int32_t>(number)), &stored, sizeof stored);
        return stored;
    };

    // Records before the first operation belong to operations that can't be undone any more.
    settledBlocks_ = {{-1, 0, {}, ringEnd()}, 0, {}};
    if (firstNumber > 0) {
        const Operation next = entry(firstNumber);
        // The number of settled blocks isn't stored; it follows from where the next operation's
        // records begin. In the special case below, with size 1, the header may say first 1 and
        // last 0 while the slot still holds operation 0. If that has firstRecord 52 and two
        // blocks, the end is 52 + 48 = 100, which gives 48 / 24 = 2 settled blocks.
        uint64_t end = next.firstRecord;
        // A journal for one operation may end with an operation that was begun and never ended.
        if (next.number == firstNumber - 1 && lastNumber < firstNumber && next.blocks >= 0)
            end += sizeof(Record) * static_cast<uint64_t>(next.blocks);
        else if (next.number != firstNumber) return false;
        // Wraps around when `end` lies before the ring's end, but the first test below then
        // refuses the file before the value is used.
        const uint64_t bytes = end - ringEnd();
        if (end < ringEnd() || end > indexSize || bytes % sizeof(Record) != 0 || bytes / sizeof(Record) > INT32_MAX)
            return false;
        settledBlocks_.blocks = static_cast<int32_t>(bytes / sizeof(Record));
        if (!hasSoundRecords(settledBlocks_, dataSize)) return false;
    }
    recordEnd_ = ringEnd() + sizeof(Record) * static_cast<uint64_t>(settledBlocks_.blocks);
    // Undone operations are read too, for redoing. Each has to begin exactly where the records of
    // the one before ended, so the list has neither gaps nor overlaps.
    for (int64_t number = firstNumber; number <= lastNumber; ++number) {
        Kept nextOperation{entry(number), 0, {}};
        // hasSoundRecords replaces the area by the one it computes, so the stored one is saved
        // here for comparison.
        const EditedArea area = nextOperation.area;
        if (nextOperation.number != number || nextOperation.blocks < 0 || nextOperation.firstRecord != recordEnd_ ||
            recordEnd_ + sizeof(Record) * static_cast<uint64_t>(nextOperation.blocks) > indexSize)
            return false;
        if (!hasSoundRecords(nextOperation, dataSize) || nextOperation.area != area) return false;
        recordEnd_ += sizeof(Record) * static_cast<uint64_t>(nextOperation.blocks);
        operations_.push_back(nextOperation);
    }
    return true;
}

// Checks an operation's records and computes its area. Pixels follow each other in the order of the records.
bool EditJournal::hasSoundRecords(Kept& operation, uint64_t dataSize) {
    operation.area = {};
    // Holds for an operation without blocks; otherwise the data position of its first record
    // replaces it.
    operation.firstByte = byteEnd_;
    const auto blocks = static_cast<size_t>(operation.blocks);
    for (size_t done = 0; done < blocks; done += recordsAtOnce) {
        // Splits the records into runs: 1200 blocks become 512, 512 and 176. A wrong block count
        // in the file therefore can't ask for a huge piece of memory at once.
        Run run{operation.firstRecord + done * sizeof(Record), std::min(recordsAtOnce, blocks - done), {}};
        for (const Record& record : recordsOf(run)) {
            if (record.width <= 0 || record.height <= 0 || ExceedsMaxBlockSize(record.width, record.height, type_) ||
                int64_t{record.x} + record.width > INT32_MAX || int64_t{record.y} + record.height > INT32_MAX ||
                record.data < byteEnd_ || record.data > dataSize)
                return false;
            const size_t pixels = static_cast<size_t>(record.width) * static_cast<size_t>(record.height);
            // Accepted records have a positive width and height, so both areas are empty only at
            // the operation's first record.
            if (operation.area.isEmpty() && run.area.isEmpty()) operation.firstByte = record.data;
            run.area = run.area.with(record.area());
            byteEnd_ = record.data + bytesOf(pixels) + BitMask::bytesFor(pixels);
            if (byteEnd_ > dataSize) return false;
        }
        operation.area = operation.area.with(run.area);
        operation.runs.push_back(run);
    }
    return true;
}

EditJournal::Header EditJournal::header() const {
    // The last number is derived from the deque: first number 5 with three operations gives 7, and
    // without operations it is 4, meaning none.
    return {formatVersion,  static_cast<uint16_t>(type_),
            firstNumber_,   firstNumber_ + static_cast<int32_t>(operations_.size()) - 1,
            currentNumber_, size_};
}

int32_t EditJournal::maxOperations() const {
    const std::shared_lock lock(mutex_);
    return size_;
}
bool EditJournal::isOpen() const {
    const std::shared_lock lock(mutex_);
    return !openEditors_.empty();
}
int32_t EditJournal::undoable() const {
    const std::shared_lock lock(mutex_);
    // Settled operations don't count, nor do undone ones: first 5 and current 7 give 3.
    return currentNumber_ - firstNumber_ + 1;
}
uint64_t EditJournal::revision() const {
    const std::shared_lock lock(mutex_);
    return revision_;
}
// Takes no lock of its own, because editedAreas does and one thread may not lock a
// std::shared_mutex twice. Unlike isEmpty it leaves undone operations out.
bool EditJournal::hasEdits() const { return !editedAreas().empty(); }

void EditJournal::start(int32_t maxOperations) {
    if (maxOperations < 0) fail(E_INVALIDARG, "The number of operations to keep is below 0.");
    const std::unique_lock lock(mutex_);
    startAnew(maxOperations);
}
bool EditJournal::clear(uint64_t revision) {
    const std::unique_lock lock(mutex_);
    // Compared under the same exclusive lock as the clearing, so no edit can slip in between.
    if (revision_ != revision) return false;
    startAnew(size_);
    return true;
}
void EditJournal::startAnew(int32_t maxOperations) {
    // The header is written first, over the old file: a full disk has room for that, and a killed process leaves the
    // old journal or none.
    const Header header{formatVersion, static_cast<uint16_t>(type_), 0, -1, -1, maxOperations};
    index_.write(0, &header, sizeof header);
    operations_.clear();
    unwritten_.clear();
    openEditors_.clear();
    size_ = maxOperations;
    firstNumber_ = 0;
    currentNumber_ = -1;
    revision_ = newRevision();
    // Atomic, since starts() reads it without the lock.
    ++starts_;
    recordEnd_ = ringEnd();
    byteEnd_ = 0;
    // Cutting the file down to the header and growing it again fills the ring with zeros, so no
    // old entry is left in a slot. With size 20 the file goes to 20 bytes and then to 20 + 20 * 32
    // = 660, where the records will begin.
    index_.resize(sizeof header);
    index_.resize(ringEnd());
    pixels_.resize(0);
    settledBlocks_ = {{-1, 0, {}, recordEnd_}, 0, {}};
}

void EditJournal::begin(const void* who) {
    const std::unique_lock lock(mutex_);
    if (size_ < 1) fail(E_PENDING, "It isn't set yet how many operations can be undone.");
    if (!openEditors_.empty()) return openEditors_.push_back(who);
    const bool isFull = currentNumber_ - firstNumber_ + 1 == size_;
    const size_t keptCount = static_cast<size_t>(currentNumber_ - firstNumber_ + 1);
    // Worked out in local variables first, so that the members still describe the old journal if
    // writing the header fails.
    uint64_t recordEnd = recordEnd_, byteEnd = byteEnd_;
    // Operations behind the kept ones were undone. The new operation starts at the records and
    // pixels of the first of them and overwrites them.
    if (keptCount < operations_.size()) {
        recordEnd = operations_[keptCount].firstRecord;
        byteEnd = operations_[keptCount].firstByte;
    }
    // Removes the old operations from the header on the disk first, because the new operation will overwrite their
    // records.
    if (isFull || keptCount < operations_.size()) {
        Header header = this->header();
        // Adds 1 when the ring is full. With size 20 and operations 0 to 19 in effect, operation
        // 20 gets slot 20 % 20 = 0, that of operation 0, so the header has to name 1 as the first
        // before that slot is written.
        header.firstNumber += isFull;
        header.lastNumber = currentNumber_;
        index_.write(0, &header, sizeof header);
    }
    operations_.resize(keptCount);
    // The oldest operation joins the settled blocks. Its records follow theirs directly in the
    // index, so adding counts, areas and runs is enough and nothing moves on the disk.
    if (isFull) {
        const Kept& oldest = operations_.front();
        settledBlocks_.blocks += oldest.blocks;
        settledBlocks_.area = settledBlocks_.area.with(oldest.area);
        settledBlocks_.runs.insert(settledBlocks_.runs.end(), oldest.runs.begin(), oldest.runs.end());
        operations_.pop_front();
        ++firstNumber_;
    }
    recordEnd_ = recordEnd;
    byteEnd_ = byteEnd;
    operations_.push_back({{++currentNumber_, 0, {}, recordEnd}, byteEnd, {}});
    openEditors_.push_back(who);
    isShared_ = false;
}

// The members change only after the write has succeeded; after an error the records are still in
// unwritten_ and can be written again.
void EditJournal::writeRecords() {
    index_.write(recordEnd_, unwritten_.data(), unwritten_.size() * sizeof(Record));
    recordEnd_ += unwritten_.size() * sizeof(Record);
    unwritten_.clear();
}

void EditJournal::end(const void* who) {
    const std::unique_lock lock(mutex_);
    // The last one open, or a call with nothing open, goes to finish, which does nothing in the
    // latter case.
    if (openEditors_.size() < 2) return finish();
    const auto own = std::ranges::find(openEditors_, who);
    openEditors_.erase(own == openEditors_.end() ? openEditors_.end() - 1 : own);
    // Remembers that somebody's part is complete. If A and B have begun and A ends, a later
    // abandon by B must not throw away A's blocks, so it finishes the operation instead.
    isShared_ = isShared_ || std::ranges::find(openEditors_, who) == openEditors_.end();
}
void EditJournal::endAll() {
    const std::unique_lock lock(mutex_);
    finish();
}
void EditJournal::abandon(const void* who) {
    const std::unique_lock lock(mutex_);
    const auto own = static_cast<size_t>(std::ranges::count(openEditors_, who));
    // Others are still editing, so only the entries of `who` go; the blocks already stashed stay
    // in the operation.
    if (own < openEditors_.size()) return void(std::erase(openEditors_, who));
    if (own == 0 || isShared_) return finish();
    openEditors_.clear();
    // Going back to where the operation began is enough, as the header on the disk doesn't name it
    // yet. Operations that begin dropped for it don't return.
    recordEnd_ = operations_.back().firstRecord;
    byteEnd_ = operations_.back().firstByte;
    operations_.pop_back();
    unwritten_.clear();
    --currentNumber_;
    revision_ = newRevision();
}
void EditJournal::finish() {
    if (openEditors_.empty()) return;
    writeRecords();
    // The cast picks the part of Kept that belongs in the file, without the runs and the first
    // byte.
    index_.write(slotOf(currentNumber_), static_cast<const Operation*>(&operations_.back()), sizeof(Operation));
    const Header header = this->header();  // last: the header makes the new records count
    index_.write(0, &header, sizeof header);
    // Cleared last, so that an operation whose writing failed is still open and can be ended
    // again.
    openEditors_.clear();
}

bool EditJournal::stash(int32_t x, int32_t y, const Plane& plane) {
    if (plane.type != type_) fail(E_INVALIDARG, "The pixels are of another type than those of the band.");
    const std::unique_lock lock(mutex_);
    if (openEditors_.empty()) return false;
    // An empty plane leaves no record, since resume refuses records without width or height.
    if (plane.size() == 0) return true;
    if (unwritten_.size() == recordsAtOnce) writeRecords();
    const Record record{x, y, plane.width, plane.height, byteEnd_};
    const size_t bytes = bytesOf(plane.size()), maskBytes = BitMask::bytesFor(plane.size());
    if (isPacked(type_)) {
        std::vector<uint8_t> packed(bytes);
        bytesToMask(static_cast<const uint8_t*>(plane.pixels), plane.size(), {packed.data(), plane.size()});
        pixels_.write(byteEnd_, packed.data(), bytes);
    } else {
        pixels_.write(byteEnd_, plane.pixels, bytes);
    }
    // The mask follows its pixels directly; copy finds it by the size of the whole block's pixels.
    // Until both writes have succeeded byteEnd_ stays, so the next block overwrites what a failed
    // one has left.
    pixels_.write(byteEnd_ + bytes, plane.mask.data(), maskBytes);
    Kept& operation = operations_.back();
    // Nothing waiting means that a new run begins at recordEnd_, the position by which recordsOf
    // recognizes it later.
    if (unwritten_.empty()) operation.runs.push_back({recordEnd_, 0, {}});
    Run& run = operation.runs.back();
    unwritten_.push_back(record);
    byteEnd_ += bytes + maskBytes;
    ++operation.blocks;
    ++run.count;
    run.area = run.area.with(record.area());
    operation.area = operation.area.with(record.area());
    revision_ = newRevision();
    return true;
}

void EditJournal::undo(int32_t steps) {
    const std::unique_lock lock(mutex_);
    if (steps == 0 || size_ < 1) return;
    // An open operation is ended first, so that it counts as the latest one and can be undone
    // itself.
    finish();
    Header header = this->header();
    // Calculated in 64 bits, as negating the lowest int32_t would overflow. With first 5, last 9
    // and current 7, undo(10) stops at 4 and undo(-10) at 9.
    header.currentNumber = static_cast<int32_t>(
        std::clamp<int64_t>(int64_t{currentNumber_} - steps, int64_t{firstNumber_} - 1, header.lastNumber));
    index_.write(0, &header, sizeof header);
    currentNumber_ = header.currentNumber;
    revision_ = newRevision();
}

std::vector<EditedArea> EditJournal::editedAreas() const {
    const std::shared_lock lock(mutex_);
    std::vector<EditedArea> areas;
    forEachInEffect([&](const Kept& operation) {
        // One enclosing area for each operation, so it may also cover pixels between the blocks
        // that nobody edited.
        if (operation.blocks > 0) areas.push_back(operation.area);
    });
    return areas;
}

void EditJournal::apply(int32_t x, int32_t y, const Plane& plane) const {
    if (plane.type != type_) fail(E_INVALIDARG, "The pixels are of another type than those of the band.");
    const EditedArea area{x, y, x + plane.width, y + plane.height};
    const std::shared_lock lock(mutex_);
    // Operation, run and record are compared with the wanted area in turn, so records are read
    // only for runs that may touch it. Blocks of an operation that is still open are laid over the
    // plane as well.
    forEachInEffect([&](const Kept& operation) {
        if (operation.area.intersection(area).isEmpty()) return;
        for (const Run& run : operation.runs) {
            if (run.area.intersection(area).isEmpty()) continue;
            for (const Record& record : recordsOf(run))
                if (!record.area().intersection(area).isEmpty()) copy(record, x, y, plane);
        }
    });
}

// Copies the part of a block that the plane covers. Of a large block only the rows that are wanted are read.
void EditJournal::copy(const Record& record, int32_t x, int32_t y, const Plane& plane) const {
    const EditedArea part = record.area().intersection({x, y, x + plane.width, y + plane.height});
    const auto place = [](int32_t column, int32_t row, int32_t width) {
        return static_cast<size_t>(row) * static_cast<size_t>(width) + static_cast<size_t>(column);
    };
    const size_t pixels = place(0, record.height, record.width), columns = static_cast<size_t>(part.right - part.left);
    // Starts at a multiple of eight pixels, so that pixels of one bit and the mask both begin with a whole byte.
    const size_t begin = place(0, part.top - record.y, record.width) & ~size_t{7};
    // In a block 100 pixels wide, rows 3 and 4 start at pixel 300, rounded down to 296, and end at
    // 500, which gives 204 pixels. Column 10 of row 3 is then at 310 - 296 = 14 in the memory.
    const size_t count = place(0, part.bottom - record.y, record.width) - begin;
    const size_t bytes = bytesOf(count), pixelBytes = static_cast<size_t>(bytesPerPixel(type_));
    // One piece of memory for both: the pixels first, the mask's bytes behind them.
    const std::unique_ptr<uint8_t[]> memory(new uint8_t[bytes + BitMask::bytesFor(count)]);
    const BitMask mask{memory.get() + bytes, count};
    pixels_.readBytes(record.data + bytesOf(begin), memory.get(), bytes);
    // The mask starts after the pixels of the whole block, not just after those read, and has one
    // bit for each pixel, hence begin / 8.
    pixels_.readBytes(record.data + bytesOf(pixels) + begin / 8, mask.data(), BitMask::bytesFor(count));
    for (int32_t row = part.top; row < part.bottom; ++row) {
        const size_t from = place(part.left - record.x, row - record.y, record.width) - begin;
        const size_t to = place(part.left - x, row - y, plane.width);
        uint8_t* const target = static_cast<uint8_t*>(plane.pixels) + to * pixelBytes;
        if (isPacked(type_)) maskToBytes({memory.get(), count}, from, columns, target, 1);
        else std::memcpy(target, memory.get() + from * pixelBytes, columns * pixelBytes);
        // The mask bits go along with the pixels of the row, so a later block replaces both.
        plane.mask.copy(to, mask, from, columns);
    }
}

}  // namespace vexa
