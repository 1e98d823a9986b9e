// The programs that adjust blocks, as the file BlockAdjustmentEngines.dat beside the library lists them, and how to run
// one.
#pragma once

#include <vexa/block_adjustment.h>
#include <vexa/ref.h>

#include <string>
#include <vector>

namespace vexa {

struct AdjustmentEngine {
    std::string name;  // in any letter case
    std::string path;  // of the program, or the address of a service
    std::string help;  // where to get it

    bool isRemote() const { return path.starts_with("http://") || path.starts_with("https://"); }
};

// Reads the engines in the order of the text. Relative paths count from `folder`. Empty for a text that is no list.
std::vector<AdjustmentEngine> adjustmentEngines(std::string_view xml, const std::string& folder);

// The object that the class BlockAdjustmentEngineManager makes, but with the given engines.
Ref<IBlockAdjustmentEngineManager> newEngineManager(std::vector<AdjustmentEngine> engines);

}  // namespace vexa
