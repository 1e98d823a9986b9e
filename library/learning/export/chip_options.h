// What an export of chips is asked for, read from its parameters once and checked.
#pragma once

#include "command/args.h"
#include "platform/raster_store/formats.h"

#include <map>

namespace vexa {

struct LabelFormat;

// What tells the classes of labels apart: a value or, where no field has one, names; what pixels have; a folder for each.
enum class ClassUse { told, named, drawn, labelFolders, imageFolders };

struct LabelClasses {
    std::vector<int32_t> values;  // the first one has place 0; none: features are of any class
    std::map<int32_t, size_t> places;
    std::vector<std::string> folders;  // named like the classes, where files lie by class
    int32_t background = 0;            // what pixels without a class have

    // Those of instances have parameters of their own, which begin with "Instance".
    explicit LabelClasses(const Args& args, const std::string& prefix = {}, ClassUse use = ClassUse::told);
    size_t placeOf(int32_t value) const;  // raises E_FAIL for a value that has none
};

std::string folderFor(const Args& args);  // without a name it would be the root of all

struct ChipOptions {
    explicit ChipOptions(const Args& args);

    bool areCentred() const;  // each feature gets chips of its own, with itself in their middle
    int64_t chipsPerCell() const { return offsets(width, strideX) * offsets(height, strideY) * angles(); }
    int64_t angles() const;
    static int64_t offsets(int32_t size, int32_t stride) { return (int64_t{size} + stride - 1) / stride; }

    const LabelFormat& labels;
    RasterFormat format;  // of chips
    int32_t width, height, strideX, strideY;
    double strideDegree;
    bool inImageSpace;     // pixels as they were taken
    bool areLabelled;      // by features
    bool withoutFeatures;  // chips that show none are made, too
    bool haveOneSize;      // else those of small features are smaller
};

}  // namespace vexa
