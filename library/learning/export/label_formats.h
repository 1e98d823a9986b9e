// The table of label formats. A row says what the format needs and which function writes it; all other code is
// independent of the format.
#pragma once

#include "learning/export/chip_files.h"
#include "learning/export/chip_labels.h"

namespace vexa {

// A chip with its labels, as passed to the functions that write them.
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
    const char* ending;     // file extension of the labels; empty: they are images
    bool areCentred;        // whether each feature gets chips of its own, centred on it
    ClassUse classes;       // how classes are distinguished
    WriteLabels write;      // null: the only labels are the names of folders
    WriteLabels writeEach;  // writes additional files for single features; may be null
};
const LabelFormat& labelFormatNamed(std::string_view name);  // raises E_INVALIDARG for unknown names

}  // namespace vexa
