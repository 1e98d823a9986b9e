// How labels are written. A row for each format says what it needs and who writes it; nothing else tells formats apart.
#pragma once

#include "learning/export/chip_files.h"
#include "learning/export/chip_labels.h"

namespace vexa {

// What is written beside one image.
struct LabelledChip {
    const TileFrame& place;
    std::string number;  // "000000000003"
    std::string image;   // "000000000003.tif"
    int32_t bands;
    const std::vector<ChipLabel>& labels;
    const LabelClasses& classes;
    std::string folder = "labels";
};
using WriteLabels = std::string (*)(const ChipFiles& files, const LabelledChip& chip);  // answers their paths

struct LabelFormat {
    const char* name;
    const char* ending;     // of its files; empty: they are images
    bool areCentred;        // each feature gets chips of its own, with itself in their middle
    ClassUse classes;       // how one is told from another
    WriteLabels write;      // null: there are none but those that folders tell
    WriteLabels writeEach;  // of single things beside them, or null
};
const LabelFormat& labelFormatNamed(const std::string& name);  // raises E_INVALIDARG

}  // namespace vexa
