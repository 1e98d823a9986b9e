/*
 * Runs a journal of raster edits and checks it both by its calls and by the bytes it leaves on
 * disk. A random history is played on the journal and on plain canvases in memory side by side,
 * and the two must show the same pixels. The other tests pin down the layout of the pixel file and
 * its index, damage them, run into a size limit in the middle of an operation, and check which
 * raster and editor a journal belongs to. Edits are stashed between begin() and end(), after
 * start() has set how many operations are kept.
 */
#include "raster/edit_journal.h"

#include "platform/core/file.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/test_folder.h"

#include <array>
#include <csignal>
#include <optional>
#include <random>
#include <sys/resource.h>
#include <sys/stat.h>

namespace vexa {
namespace {

class EditJournalTest : public TestFolder {};

// A raster in memory with the pixels that the journal should show.
struct Canvas {
    static constexpr int32_t width = 61, height = 47;
    std::vector<uint8_t> pixels, mask;

    // Both vectors start zeroed, so a new canvas has zero pixels and none of them valid. That is
    // also how a plane must look after apply() where nothing was edited.
    explicit Canvas(rstPixelType type)
        : pixels(size_t{width} * height * static_cast<size_t>(bytesPerPixel(type))),
          mask(BitMask::bytesFor(size_t{width} * height)) {}
    Plane plane(rstPixelType type) {
        return {pixels.data(), {mask.data(), size_t{width} * height}, width, height, type};
    }
    // Compares bytes, so the values under invalid pixels count too, and random bytes that form a
    // NaN still equal themselves.
    bool operator==(const Canvas&) const = default;
};

// states_[now_] is what the journal should show, states_[oldest_] is as far back as undo reaches,
// and the states after now_ can be redone. States before oldest_ stay in the vector, which keeps
// the indices unchanged.
class Model {
public:
    Model(const std::string& path, rstPixelType type, unsigned seed) : path_(path), type_(type), random_(seed) {
        states_.emplace_back(type);
        journal_.emplace(path_, type_);
        EXPECT_EQ(journal_->maxOperations(), 0);
        journal_->start(kept);
    }
    // The draws 4 to 7, half of them, make a complete operation; the others undo, redo, reopen or
    // break one off. Now and then an operation stashes 600 tiny blocks instead of up to 3 larger
    // ones. One with no blocks still counts as a step.
    void step() {
        switch (below(8)) {
            case 0: return move(1 + below(3));
            case 1: return move(-1 - below(3));
            case 2: return reopen();
            case 3:  // the program is killed, or the operation is given up
                // begin() has already dropped the redoable states and perhaps the oldest one, and
                // breaking off doesn't bring them back. With now_ 5 and oldest_ 0, now_ stays 5
                // but oldest_ becomes 1, so 4 steps can still be undone.
                begin();
                stash(below(10) ? below(4) : 600, nullptr);
                return below(2) ? reopen() : journal_->abandon();
            default:
                begin();
                states_.push_back(states_[now_]);
                ++now_;
                // The address is taken after push_back, which may have moved the canvases.
                stash(below(30) ? below(4) : 600, &states_[now_]);
                // This comes before end(), so the blocks of the open operation must show already,
                // and undoable() must count it.
                compare();
                journal_->end();
        }
    }
    void compare() {
        Canvas seen(type_);
        journal_->apply(0, 0, seen.plane(type_));
        ASSERT_TRUE(seen == states_[now_]);
        ASSERT_EQ(journal_->undoable(), static_cast<int32_t>(now_ - oldest_));
        // Reads a part of the raster whose corners lie within blocks.
        const int32_t x = below(Canvas::width - 9), y = below(Canvas::height - 7);
        const OwnedPlane part(9, 7, type_), expected(9, 7, type_);
        // apply() leaves unedited pixels as they are, so both planes need the same zeros to start
        // from.
        for (const OwnedPlane* each : {&part, &expected}) {
            std::memset(each->plane().pixels, 0, 63 * static_cast<size_t>(bytesPerPixel(type_)));
            each->plane().mask.clearAll();
        }
        journal_->apply(x, y, part.plane());
        copyPart(states_[now_].plane(type_), x, y, expected.plane(), 0, 0, 9, 7);
        ASSERT_EQ(
            std::memcmp(part.plane().pixels, expected.plane().pixels, 63 * static_cast<size_t>(bytesPerPixel(type_))),
            0);
        // 63 pixels leave a spare bit in the last byte of the mask, so the masks are compared by
        // pixel.
        for (size_t i = 0; i < 63; ++i) ASSERT_EQ(part.plane().mask.isValid(i), expected.plane().mask.isValid(i));
    }

private:
    static constexpr size_t kept = 5;

    int32_t below(int32_t end) { return static_cast<int32_t>(random_() % static_cast<unsigned>(end)); }
    // With now_ 7 and oldest_ 2 the limit of 5 is reached, so oldest_ becomes 3 before state 8 is
    // added.
    void begin() {
        journal_->begin();
        states_.erase(states_.begin() + static_cast<ptrdiff_t>(now_) + 1, states_.end());
        if (now_ - oldest_ == kept) ++oldest_;
    }
    // The old journal has to be gone first, as a path that is held by one journal can't be opened
    // by another. The limit must come back from the file, since start() isn't called again.
    void reopen() {
        journal_.reset();
        journal_.emplace(path_, type_);
        ASSERT_EQ(journal_->maxOperations(), static_cast<int32_t>(kept));
    }
    // Positive steps undo and negative ones redo, and both stop at the ends: from now_ 6 with
    // oldest_ 5, three steps back give 5. The signed casts keep the difference from wrapping below
    // 0.
    void move(int32_t steps) {
        journal_->undo(steps);
        now_ = static_cast<size_t>(std::clamp(static_cast<int32_t>(now_) - steps, static_cast<int32_t>(oldest_),
                                              static_cast<int32_t>(states_.size()) - 1));
    }
    // Stashes random blocks, some of which reach beyond the raster.
    void stash(int32_t blocks, Canvas* canvas) {
        for (int32_t i = 0; i < blocks; ++i) {
            const int32_t width = 1 + below(blocks > 10 ? 3 : 40), height = 1 + below(blocks > 10 ? 3 : 40);
            const int32_t x = below(Canvas::width + 10) - 10, y = below(Canvas::height + 10) - 10;
            const OwnedPlane block(width, height, type_);
            const Plane& plane = block.plane();
            auto* const bytes = static_cast<uint8_t*>(plane.pixels);
            // A PT_U1 pixel takes a byte in a plane but one bit in the file, so a value other than
            // 0 and 1 wouldn't come back unchanged.
            for (size_t b = 0; b < plane.size() * static_cast<size_t>(bytesPerPixel(type_)); ++b)
                bytes[b] = static_cast<uint8_t>(type_ == PT_U1 ? random_() % 2 : random_());
            for (size_t p = 0; p < plane.size(); ++p) plane.mask.put(p, random_() % 4 != 0);
            // The journal gets the whole block, the canvas just the part inside. For x -4 and
            // width 10, left is 0 and 6 columns are copied from column 4 of the block. For x -10
            // and width 3, columns is -7 and nothing is copied.
            journal_->stash(x, y, plane);
            const int32_t left = std::max(x, 0), top = std::max(y, 0);
            const int32_t columns = std::min(x + width, Canvas::width) - left;
            const int32_t rows = std::min(y + height, Canvas::height) - top;
            if (canvas && columns > 0 && rows > 0)
                copyPart(plane, left - x, top - y, canvas->plane(type_), left, top, columns, rows);
        }
    }

    const std::string path_;
    const rstPixelType type_;
    std::mt19937 random_;
    std::optional<EditJournal> journal_;
    std::vector<Canvas> states_;  // after each operation, including undone ones
    size_t now_ = 0, oldest_ = 0;
};

TEST_F(EditJournalTest, ShowsWhatAnArrayInMemoryWouldAfterAnyHistory) {
    constexpr rstPixelType threeShorts = 3 << 8 | PT_U16;
    for (const rstPixelType type :
         std::initializer_list<rstPixelType>{PT_U1, PT_U8, PT_F32, PT_CF64, threeShorts, PT_BYTES_FIRST + 1})
        for (unsigned seed = 0; seed < 2; ++seed) {
            SCOPED_TRACE("type " + std::to_string(type) + ", seed " + std::to_string(seed));
            Model model(path(std::to_string(type) + "-" + std::to_string(seed) + ".edit"), type, seed);
            for (int step = 0; step < 100; ++step) {
                model.step();
                model.compare();
                // A failed ASSERT ends just the helper it stands in, so the loop has to look for
                // it.
                if (HasFatalFailure()) return;
            }
        }
}

std::string hex(const std::string& bytes) {
    std::string text;
    for (const char c : bytes) {
        constexpr const char* digits = "0123456789abcdef";
        // A negative char would shift to a negative index without the cast.
        text += digits[static_cast<uint8_t>(c) >> 4];
        text += digits[c & 15];
    }
    return text;
}

// 3 x 3 pixels whose corners are invalid.
void stashNine(EditJournal& journal, int32_t x, int32_t y, std::array<uint8_t, 9> pixels) {
    // The first pixel is the highest bit: 0x5D is 01011101, which makes pixels 0, 2 and 6 invalid,
    // and the clear top bit of the second byte does so for pixel 8.
    uint8_t mask[2] = {0x5D, 0x00};
    journal.begin();
    journal.stash(x, y, {pixels.data(), {mask, 9}, 3, 3, journal.pixelType()});
    journal.end();
}

TEST_F(EditJournalTest, KeepsItsFileLayout) {
    {
        EditJournal journal(path("a.edit"), PT_U1);
        journal.start(2);
        stashNine(journal, 5, 258, {0, 5, 1, 0, 0, 0, 0, 0, 9});
        stashNine(journal, -1, 2, {1, 0, 0, 0, 0, 0, 0, 0, 0});
        journal.undo(1);
    }
    // A block is stored as its packed pixels and then its mask. The values 0, 5, 1, five zeros and
    // 9 become the bits 01100000 1, or 60 80, followed by 5d 00. The second block keeps its 1
    // although that corner is invalid.
    EXPECT_EQ(hex(readFile(path("a.edit"))),
              "60805d00"
              "80005d00");
    // Little-endian: version and type, then first 0, last 1, current 0 and size 2, so the undone
    // operation is still there. Two slots of 32 bytes follow with number, block count, area and
    // the place of the first record; 0x54 is 84, or 20 + 2 x 32. Records of 24 bytes hold x, y,
    // width, height and the place of the pixels, so the second begins at 108, or 0x6c.
    EXPECT_EQ(hex(readFile(path("a.editx"))),
              "9300"
              "0000"
              "00000000"
              "01000000"
              "00000000"
              "02000000"
              "00000000"
              "01000000"
              "05000000"
              "02010000"
              "08000000"
              "05010000"
              "5400000000000000"
              "01000000"
              "01000000"
              "ffffffff"
              "02000000"
              "02000000"
              "05000000"
              "6c00000000000000"
              "05000000"
              "02010000"
              "03000000"
              "03000000"
              "0000000000000000"
              "ffffffff"
              "02000000"
              "03000000"
              "03000000"
              "0400000000000000");
}

TEST_F(EditJournalTest, TakesNoJournalThatContradictsItself) {
    {
        EditJournal journal(path("a.edit"), PT_U8);
        journal.start(2);
        for (int32_t i = 0; i < 3; ++i) stashNine(journal, i, i, {1, 2, 3});
    }
    const std::string pixels = readFile(path("a.edit")), index = readFile(path("a.editx"));
    // A rejected journal looks like a new one, with a limit of 0.
    const auto isTaken = [&](rstPixelType type = PT_U8) {
        return EditJournal(path("a.edit"), type).maxOperations() != 0;
    };
    EXPECT_TRUE(isTaken());
    EXPECT_FALSE(isTaken(PT_S8));
    // The offsets follow the layout above for a limit of 2, so 84 + 24 is the second record. Four
    // bytes are overwritten: -1 in the lower half of an 8-byte pixel position reads as 4294967295,
    // far beyond the end of the file.
    const struct {
        const char* what;
        size_t at;
        int32_t value;
    } faults[] = {{"version", 0, 0x30092},
                  {"first", 4, -1},
                  {"first behind the last", 4, 5},
                  {"last", 8, 1 << 30},
                  {"current", 12, 7},
                  {"size", 16, 1 << 30},
                  {"no size", 16, 0},
                  {"number", 20, 9},
                  {"blocks", 24, 1 << 30},
                  {"fewer blocks", 24, -1},
                  {"area", 28, 0},
                  {"first record", 44, 1 << 20},
                  {"width", 84 + 24 + 8, -3},
                  {"height", 84 + 24 + 12, 1 << 30},
                  {"pixels", 84 + 24 + 16, -1},
                  {"pixels of another", 84 + 24 + 16, 0}};
    for (const auto& [what, at, value] : faults) {
        std::string changed = index;
        std::memcpy(changed.data() + at, &value, 4);
        replaceFile(path("a.editx"), changed);
        EXPECT_FALSE(isTaken()) << what;
    }
    // Cuts at 0, 7, 14 and so on, so fields are also split in the middle.
    for (size_t length = 0; length < index.size(); length += 7) {
        replaceFile(path("a.editx"), index.substr(0, length));
        EXPECT_FALSE(isTaken()) << length;
    }
    replaceFile(path("a.editx"), index);
    replaceFile(path("a.edit"), pixels.substr(0, pixels.size() - 1));
    EXPECT_FALSE(isTaken());
    // Rejected files don't block their path: start() begins anew there, without the old edits.
    EditJournal anew(path("a.edit"), PT_U8);
    anew.start(4);
    EXPECT_FALSE(anew.hasEdits());
}

TEST_F(EditJournalTest, LosesNothingOnAFullDisk) {
    EditJournal journal(path("a.edit"), PT_U8);
    journal.start(3);
    stashNine(journal, 0, 0, {1, 2, 3, 4, 5, 6, 7, 8, 9});
    const OwnedPlane large(1000, 1000, PT_U8);
    std::memset(large.plane().pixels, 77, 1000000);
    large.plane().mask.setAll();
    journal.begin();

    rlimit limit;
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &limit), 0);
    // Just the soft limit is lowered, as an ordinary process can't raise its hard limit again.
    const rlimit small{100000, limit.rlim_max};
    // By default SIGXFSZ would kill the process; when it is ignored, the write beyond the limit
    // fails with an error.
    const auto old = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
    EXPECT_THROW(journal.stash(0, 0, large.plane()), Failure);
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &limit), 0);
    std::signal(SIGXFSZ, old);

    std::array<uint8_t, 9> pixels{}, other{42, 42, 42};
    uint8_t mask[2] = {}, all[2] = {0xFF, 0xFF};
    const Plane plane{pixels.data(), {mask, 9}, 3, 3, PT_U8};
    // The operation is still open here. Nothing of the failed block, filled with 77, may show.
    journal.apply(0, 0, plane);
    EXPECT_EQ(pixels, (std::array<uint8_t, 9>{1, 2, 3, 4, 5, 6, 7, 8, 9}));
    // The same operation goes on after the failure, and this 3 x 1 block replaces the first row
    // alone.
    journal.stash(0, 0, {other.data(), {all, 3}, 3, 1, PT_U8});
    journal.end();
    journal.apply(0, 0, plane);
    EXPECT_EQ(pixels, (std::array<uint8_t, 9>{42, 42, 42, 4, 5, 6, 7, 8, 9}));
}

// A file may be changed in place, and a disk that is mounted again may number its files anew. Network disks often don't
// tell when a file was created.
TEST_F(EditJournalTest, StaysWithItsRaster) {
    const char* const state = "1 17 4000 1766 5 \n/a.tif\n\n\n1765.5";
    const char* const withoutCreation = "1 17 4000 1766 5 \n/a.tif\n\n\n";
    // The same creation time on the last line is enough, though the third and fourth numbers
    // differ; so are those two numbers when the rest has changed. Without a creation time, 1769
    // instead of 1766 parts the journal from the raster.
    for (const auto& [before, now, stays] : {std::tuple(state, "1 17 4001 1769 5 \n/a.tif\n\n\n1765.5", true),
                                             {state, "2 18 4000 1766 5 \n/a.tif\n\n\n1768.5", true},
                                             {state, "1 17 4000 1769 5 \n/a.tif\n\n\n1768.5", false},
                                             {withoutCreation, withoutCreation, true},
                                             {withoutCreation, "1 17 4000 1769 5 \n/a.tif\n\n\n", false}}) {
        {
            EditJournal journal(path("a.edit"), PT_U8, before);
            journal.start(1);
            stashNine(journal, 0, 0, {1, 2, 3});
        }
        EXPECT_EQ(EditJournal(path("a.edit"), PT_U8, now).hasEdits(), stays) << now;
        removeJournal(path("a.edit"));
    }
}

TEST_F(EditJournalTest, BelongsToOneBandOfOneFileAndOneEditor) {
    const std::string name = journalPath(path("a/dem.tif"), "");
    // The path is normalized before it is turned into a name, so a detour over another folder
    // leads to the same journal.
    EXPECT_EQ(name, journalPath(path("b/../a/dem.tif"), ""));
    EXPECT_NE(name, journalPath(path("b/dem.tif"), ""));
    EXPECT_NE(name, journalPath(path("a/dem.tif"), "Band_2"));
    const EditJournal journal(path("a.edit"), PT_U8);
    EXPECT_THROW(EditJournal(path("a.edit"), PT_U8), Failure);
    { const EditJournal other(path("new/a.edit"), PT_U8); }
    struct stat folder;
    ASSERT_EQ(::stat(path("new").c_str(), &folder), 0);
    // The folder that the journal creates is open to its owner alone.
    EXPECT_EQ(folder.st_mode & 0777, 0700u);
    // A symbolic link in place of the pixel file is refused and not followed.
    std::filesystem::create_symlink(path("elsewhere"), path("b.edit"));
    EXPECT_THROW(EditJournal(path("b.edit"), PT_U8), Failure);
}

}  // namespace
}  // namespace vexa
