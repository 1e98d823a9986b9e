// Stores the state of blocks between their runs. It stays in memory if there is room, otherwise in a temporary folder
// that is deleted after the run.
#pragma once

#include "platform/core/scratch.h"
#include "platform/raster_core/owned_plane.h"

#include <mutex>
#include <numeric>
#include <vector>

namespace vexa {

using Planes = std::vector<OwnedPlane>;

class StateStore {
public:
    StateStore(size_t blocks, int64_t memory)
        : planesOfBlocks_(blocks), inFile_(blocks), fileBytes_(blocks), memory_(static_cast<size_t>(memory)) {}

    void put(int32_t block, Planes planes);
    Planes pop(int32_t block);  // removes the state from the store; empty if there is none

    int64_t bytesInFiles() const { return std::accumulate(fileBytes_.begin(), fileBytes_.end(), int64_t{0}); }

private:
    std::string pathOf(int32_t block);

    std::vector<Planes> planesOfBlocks_;
    std::vector<bool> inFile_;
    std::vector<int64_t> fileBytes_;
    size_t memory_, usedMemory_ = 0;
    std::mutex mutex_;
    ScratchFileHelper scratch_;
    std::string folder_;
};

}  // namespace vexa
