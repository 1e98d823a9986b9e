// Writes edits of a raster to the edit journal and reads them again, compared with plain writes and reads of the same
// size: edits_bench [folder]
#include "bench/stopwatch.h"
#include "platform/raster_core/owned_plane.h"
#include "raster/edit_journal.h"

#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

using namespace vexa;

int main(int argc, char** argv) {
    // That is 128 x 128 = 16384 tiles of 65536 one-byte pixels, 1 GB without the validity masks.
    constexpr int32_t size = 32768, block = 256;
    const std::string folder = argc > 1 ? argv[1] : std::filesystem::temp_directory_path().string() + "/edits_bench";
    std::filesystem::create_directories(folder);
    const OwnedPlane tile(block, block, PT_U8);
    std::memset(tile.plane().pixels, 42, tile.plane().size());
    tile.plane().valid.setAll();
    // The plain transfers count the mask as well as the pixels, because the journal is handed
    // both.
    const size_t bytes = tile.plane().size() + BitMask::bytesFor(tile.plane().size());

    const int file = ::open((folder + "/plain").c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
    // Takes pwrite or pread, whose arguments agree. The offset starts at 0 on each call and the
    // file's own position isn't used, so runs can repeat without seeking. A short transfer ends
    // the program.
    const auto plain = [&](auto&& move) {
        off_t at = 0;
        forEachTile(size, size, block, block, [&](int, int, int, int) {
            if (move(file, tile.plane().pixels, bytes, at) != static_cast<ssize_t>(bytes)) std::abort();
            at += static_cast<off_t>(bytes);
        });
    };
    EditJournal journal(folder + "/edits.edit", PT_U8);
    const double stashed = bestSeconds(3, [&] {
        // Each run starts the journal anew, and the stashes stand between begin and end.
        journal.start(10);
        journal.begin();
        forEachTile(size, size, block, block, [&](int x, int y, int, int) { journal.stash(x, y, tile.plane()); });
        journal.end();
    });
    const double written = bestSeconds(3, [&] {
        // Emptying the file makes each run write a growing file instead of overwriting the blocks
        // of the run before.
        if (::ftruncate(file, 0) != 0) std::abort();
        plain(::pwrite);
    });
    // Reads what the last run of writes left in the file, so it must come after them.
    const double read = bestSeconds(3, [&] { plain(::pread); });
    // Lays the edits of the last stashing run over the tile, so the journal must have been filled
    // before.
    const double applied = bestSeconds(3, [&] {
        forEachTile(size, size, block, block, [&](int x, int y, int, int) { journal.apply(x, y, tile.plane()); });
    });
    ::close(file);
    std::printf(
        "1 GB in blocks of %d x %d: plain writes %.2f s, stashed %.2f s; plain reads %.2f s, laid over reads %.2f s\n",
        block, block, written, stashed, read, applied);
}
