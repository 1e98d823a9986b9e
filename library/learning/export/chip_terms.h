// What an export of chips is asked for, read from its parameters once and checked.
#pragma once

#include "command/args.h"

#include <map>

namespace vexa {

struct LabelClasses {
    std::vector<int32_t> values;  // the first one has place 0; none: features are of any class
    std::map<int32_t, size_t> places;
    std::vector<std::string> folders;  // named like the classes, where labels lie by class

    // Those of instances have parameters of their own, which begin with "Instance".
    explicit LabelClasses(const Args& args, const std::string& prefix = {}, bool haveFolders = false);
    size_t placeOf(int32_t value) const;  // raises E_FAIL for a value that has none
};

std::string folderFor(const Args& args);  // without a name it would be the root of all

struct ChipTerms {
    explicit ChipTerms(const Args& args);

    // Whether each feature gets chips of its own, with itself in their middle.
    bool areCentred() const {
        return labels == "Labeled_Tiles" || labels == "MultiLabeled_Tiles" || labels == "Imagenet";
    }
    int64_t chipsPerCell() const { return offsets(width, strideX) * offsets(height, strideY) * angles(); }
    int64_t angles() const;
    static int64_t offsets(int32_t size, int32_t stride) { return (int64_t{size} + stride - 1) / stride; }

    std::string labels, format;  // how labels are written, and chips
    int32_t width, height, strideX, strideY;
    double strideDegree;
    bool inImageSpace;     // pixels as they were taken
    bool areLabelled;      // by features
    bool withoutFeatures;  // chips that show none are made, too
};

}  // namespace vexa
