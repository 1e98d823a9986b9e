// Implements operations whose blocks exchange the state of their edge cells until nothing changes.
#include "operation/framework/operation.h"

#include <algorithm>
#include <cstring>

namespace vexa {

OperationBlock StateOperation::blockOf(int32_t index) const {
    const Box own = blocks().block(index);
    return {index, own, own.grown(margin), true, {}};
}

// Includes the margin, and for each plane of the layout both its pixels and its mask. Margins
// overlap the neighbouring blocks, so the sum over a grid is more than its cells alone would need.
int64_t StateOperation::stateBytes(const Box& own) const {
    const int64_t cells = own.grown(margin).cells();
    int64_t bytes = 0;
    for (const rstPixelType type : layout())
        bytes += cells * bytesPerPixel(type) + static_cast<int64_t>(BitMask::bytesFor(static_cast<size_t>(cells)));
    return bytes;
}
int64_t StateOperation::stateBytes(const BlockGrid& grid) const {
    int64_t bytes = 0;
    for (int32_t block = 0; block < grid.count(); ++block) bytes += stateBytes(grid.block(block));
    return bytes;
}

// The part of the state that doesn't fit into memory, or 0 if all of it does.
int64_t StateOperation::expectedTemporaryBytes() const {
    return std::max(int64_t{0}, stateBytes(grid()) - memory.value_or(MemoryShare::nextSize()));
}

// Replaces the store and the news, so nothing of an earlier run is left. Both have one entry per
// block.
void StateOperation::prepare(const BlockGrid& grid) {
    Operation::prepare(grid);
    store_ = std::make_unique<StateStore>(static_cast<size_t>(grid.count()), takeMemory(stateBytes(grid)));
    news_ = decltype(news_)(static_cast<size_t>(grid.count()));
}

// Collects for each neighbour those of this block's own cells that lie in the neighbour's box,
// margin included. Cells of this block's margin are never sent, because they belong to others.
// Without shared planes there are no strips, so no block causes another to run.
std::map<int32_t, StateOperation::Strip> StateOperation::strips(const OperationBlock& block) const {
    std::map<int32_t, Strip> strips;
    if (sharedPlaneCount == 0) return strips;
    blocks().forEachIn(block.box, [&](int32_t other) {
        if (other == block.index) return;
        Strip& strip = strips[other];
        strip.box = fmm::intersection(block.ownCells, blocks().block(other).grown(margin));
        for (size_t i = 0; i < sharedPlaneCount; ++i) {
            const Plane& whole = block.planes[i].plane();
            const Plane& part = strip.planes.emplace_back(strip.box.width, strip.box.height, whole.type).plane();
            part.mask.clearAll();
            copyPart(whole, strip.box.column - block.box.column, strip.box.row - block.box.row, part, 0, 0,
                     strip.box.width, strip.box.height);
        }
    });
    return strips;
}

namespace {

// Both planes must have the same size and type. Comparing bytes makes a NaN equal to itself; with
// ==, a strip containing one would always seem changed and the exchange wouldn't end.
bool sameCells(const Plane& a, const Plane& b) {
    return std::memcmp(a.pixels, b.pixels, a.size() * static_cast<size_t>(bytesPerPixel(a.type))) == 0 &&
           std::memcmp(a.mask.data(), b.mask.data(), BitMask::bytesFor(a.size())) == 0;
}

}  // namespace

// Strips hold own cells of their senders, so they change only the margin here and don't overlap
// each other. The lock is held just for the swap; strips that arrive later wait for the next run.
bool StateOperation::takeNews(OperationBlock& block) {
    std::map<int32_t, Strip> news;
    {
        const std::lock_guard lock(newsMutex_);
        news.swap(news_[static_cast<size_t>(block.index)]);
    }
    bool hasChanged = false;
    for (const auto& [from, strip] : news)
        for (size_t i = 0; i < strip.planes.size(); ++i) {
            const Plane &part = strip.planes[i].plane(), &blockPlane = block.planes[i].plane();
            const int32_t x = strip.box.column - block.box.column, y = strip.box.row - block.box.row;
            const OwnedPlane before(part.width, part.height, part.type);
            // sameCells compares whole bytes of the mask, so unused bits at its end must be equal
            // too.
            before.plane().mask.clearAll();
            copyPart(blockPlane, x, y, before.plane(), 0, 0, part.width, part.height);
            if (sameCells(before.plane(), part)) continue;
            copyPart(part, 0, 0, blockPlane, x, y, part.width, part.height);
            hasChanged = true;
        }
    return hasChanged;
}

// Returns the blocks that got new strips and therefore have to run again. If this isn't the first
// run and the news changes nothing, relax is skipped and nobody is notified, which lets the
// exchange come to an end.
std::vector<int32_t> StateOperation::run(int32_t index, bool first) {
    OperationBlock block = blockOf(index);
    block.isFirstRun = first;
    block.planes = store_->pop(index);
    const bool isNew = block.planes.empty();
    if (isNew) {
        for (const rstPixelType type : layout())
            clearPlane(block.planes.emplace_back(block.box.width, block.box.height, type).plane());
        create(block);
    }
    const bool changed = takeNews(block);
    std::vector<int32_t> receivers;
    if (first || changed) {
        // Taken before relax changes the planes, for the comparison afterwards. A new block has
        // nothing to compare with, so it sends all its strips.
        const std::map<int32_t, Strip> before = isNew ? std::map<int32_t, Strip>() : strips(block);
        relax(block);
        for (auto& [other, strip] : strips(block)) {
            const auto old = before.find(other);
            const bool same = old != before.end() && [&] {
                for (size_t i = 0; i < sharedPlaneCount; ++i)
                    if (!sameCells(old->second.planes[i].plane(), strip.planes[i].plane())) return false;
                return true;
            }();
            if (same) continue;
            const std::lock_guard lock(newsMutex_);
            // Replaces a strip from this block that the receiver hasn't taken yet. Nothing is
            // lost, as a strip holds the complete cells and not just differences.
            news_[static_cast<size_t>(other)][index] = std::move(strip);
            receivers.push_back(other);
        }
    }
    // Needed even if nothing changed: without its planes, the block would be created anew in its
    // next run.
    store_->put(index, std::move(block.planes));
    return receivers;
}

// Doesn't put the planes back, so it must come after the last run of the block.
void StateOperation::save(int32_t index) {
    OperationBlock block = blockOf(index);
    block.planes = store_->pop(index);
    writeResults(block);
}

void StateOperation::finish() {
    // Must be read before the store is released in the next line.
    bytesInFile_ = store_->bytesInFiles();
    store_ = nullptr;
    Operation::finish();
}

}  // namespace vexa
