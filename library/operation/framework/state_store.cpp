/*
 * Keeps the planes of blocks in memory while they fit the budget, and in one file per block
 * otherwise. put chooses the place and notes it in inFile_, and pop follows that note to get the
 * planes back. One mutex guards the budget and the tables, but files are written and read without
 * it, so that slow transfers don't hold up other blocks.
 */
#include "operation/framework/state_store.h"

#include "platform/core/path.h"

#include <fstream>

namespace vexa {
namespace {

struct Header {
    int32_t width, height;
    rstPixelType type;
};

size_t pixelBytes(const Plane& plane) { return plane.size() * static_cast<size_t>(bytesPerPixel(plane.type)); }
// Masks count as well as pixels, so that the sum is what a block takes in memory and, headers
// aside, in its file.
size_t bytesOf(const Planes& planes) {
    size_t bytes = 0;
    for (const OwnedPlane& owned : planes) bytes += pixelBytes(owned.plane()) + BitMask::bytesFor(owned.plane().size());
    return bytes;
}

}  // namespace

// Takes the mutex itself, and the mutex isn't recursive. So callers must have released it, which
// is why put and pop hold it only in an inner scope. The folder is made at the first need, so a
// run that fits into memory creates none.
std::string StateStore::pathOf(int32_t block) {
    const std::lock_guard lock(mutex_);
    if (folder_.empty()) folder_ = scratch_.makeFolder("blocks_");
    return joinPath(folder_, std::to_string(block));
}

void StateStore::put(int32_t block, Planes planes) {
    const auto index = static_cast<size_t>(block);
    const size_t bytes = bytesOf(planes);
    {
        const std::lock_guard lock(mutex_);
        // With a budget of 100 bytes and 70 in use, a block of 30 still fits, and one of 31 goes
        // to a file.
        if (usedMemory_ + bytes <= memory_) {
            usedMemory_ += bytes;
            planesOfBlocks_[index] = std::move(planes);
            inFile_[index] = false;
            return;
        }
    }
    const std::string path = pathOf(block);
    std::ofstream file(path, std::ios::binary);
    for (const OwnedPlane& owned : planes) {
        const Plane& plane = owned.plane();
        const Header header{plane.width, plane.height, plane.type};
        file.write(reinterpret_cast<const char*>(&header), sizeof header);
        file.write(static_cast<const char*>(plane.pixels), static_cast<std::streamsize>(pixelBytes(plane)));
        file.write(reinterpret_cast<const char*>(plane.mask.data()),
                   static_cast<std::streamsize>(BitMask::bytesFor(plane.size())));
    }
    // Closing flushes the buffered rest, so a full disk may show only now. The stream must be
    // tested after this, not before.
    file.close();
    if (!file) fail(E_FAIL, path + " can't be written: is there room for temporary files?");
    // The lock is needed although each block has its own index, as vector<bool> packs the flags of
    // several blocks into one word.
    const std::lock_guard lock(mutex_);
    inFile_[index] = true;
    fileBytes_[index] = static_cast<int64_t>(bytes);
}

Planes StateStore::pop(int32_t block) {
    const auto index = static_cast<size_t>(block);
    {
        const std::lock_guard lock(mutex_);
        if (!inFile_[index]) {
            Planes planes = std::exchange(planesOfBlocks_[index], {});
            // Gives back what put has added. A block without state yields no planes and changes
            // the sum by 0.
            usedMemory_ -= bytesOf(planes);
            return planes;
        }
    }
    const std::string path = pathOf(block);
    std::ifstream file(path, std::ios::binary);
    Planes planes;
    // The number of planes isn't stored: headers are read until there is none left. An empty list
    // makes an empty file and comes back as an empty list.
    for (Header header; file.read(reinterpret_cast<char*>(&header), sizeof header);) {
        const Plane& plane = planes.emplace_back(header.width, header.height, header.type).plane();
        file.read(static_cast<char*>(plane.pixels), static_cast<std::streamsize>(pixelBytes(plane)));
        file.read(reinterpret_cast<char*>(plane.mask.data()),
                  static_cast<std::streamsize>(BitMask::bytesFor(plane.size())));
        if (!file) break;
    }
    if (!file.eof() || file.gcount() != 0) fail(E_FAIL, path + " can't be read.");
    return planes;
}

}  // namespace vexa
