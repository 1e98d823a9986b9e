// The parameters of an export of training data, parsed and checked.
#pragma once

#include "command/args.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/formats.h"

#include <map>

namespace vexa {

struct LabelFormat;

// What shows a label's class: `told` its value; `named` its value or, without a class field, its name; `drawn` the
// pixel value; the others a folder for each class, with its labels or its images.
enum class ClassUse { told, named, drawn, labelFolders, imageFolders };

struct LabelClasses {
    std::vector<int32_t> values;       // empty: features may have any class
    std::map<int32_t, size_t> places;  // index in `values`, by class value
    std::vector<std::string> folders;  // folder names by class, for formats that sort files by class
    int32_t background = 0;            // value of pixels without a class

    // With the prefix "Instance", reads the separate parameters for instance labels.
    explicit LabelClasses(const Args& args, const std::string& prefix = {}, ClassUse use = ClassUse::told);
    size_t placeOf(int32_t value) const;  // raises E_FAIL for an unknown class
};

std::string folderFor(const Args& args);  // raises E_INVALIDARG without a name, which would mean the root directory

struct ChipOptions {
    explicit ChipOptions(const Args& args);

    bool areCentred() const;  // whether each feature gets chips of its own, centred on it
    int64_t chipsPerCell() const { return offsets(width, strideX) * offsets(height, strideY) * angles(); }
    int64_t angles() const;
    // The cells that chips of these tiles may show. Chips begin anywhere in a tile, and are turned about their centres.
    CellWindow shownBy(const CellWindow& tiles, const GridGeometry& cells) const;
    static int64_t offsets(int32_t size, int32_t stride) { return (int64_t{size} + stride - 1) / stride; }

    const LabelFormat& labels;
    RasterFormat format;  // file format of the chips
    int32_t width, height, strideX, strideY;
    double strideDegree;
    bool inImageSpace;     // read the image in its own coordinates, without resampling
    bool areLabelled;      // whether labels come from features
    bool withoutFeatures;  // whether to export chips without any feature, too
    bool haveOneSize;      // otherwise chips of small features are smaller
};

}  // namespace vexa
