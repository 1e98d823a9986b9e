/*
 * Turns the arguments of an export into checked options and class lists, so that later steps can
 * rely on their ranges. Input that doesn't fit raises E_INVALIDARG while the objects are
 * constructed. ChipOptions also computes how many angles a chip is turned to and which cells a
 * block of tiles can reach, and LabelClasses maps class values to their places in the list.
 */
#include "learning/export/chip_options.h"

#include "learning/export/label_formats.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vexa {
namespace {

constexpr const char* imageFormats[] = {"TIFF", "MRF", "PNG", "JPEG", "CRF"};

// Ignores case and passes on the spelling of the list, so "png" is looked up as "PNG".
RasterFormat imageFormatNamed(const std::string& name) {
    for (const char* one : imageFormats)
        if (equalNoCase(one, name)) return formatNamed(one);
    fail(E_INVALIDARG, "Chips are written as TIFF, MRF, PNG, JPEG or CRF.");
}

// The lower limit also protects ChipOptions::offsets, which divides by the stride.
int32_t sizeIn(const Args& args, const char* name) {
    const auto size = args.required(name).number<int32_t>(name, 0);
    if (size < 1) fail(E_INVALIDARG, "\"" + std::string(name) + "\" must be 1 or more.");
    return size;
}

// Class names are used as folder names, so they must not contain a path.
void checkFolder(const std::string& name) {
    // The cast lets the bytes of UTF-8 names pass, which are negative where char is signed.
    const bool isPlain = std::ranges::none_of(
        name, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == '/' || c == '\\' || c == 0x7F; });
    if (name.empty() || name == "." || name == ".." || !isPlain)
        fail(E_INVALIDARG, "A class can't be called \"" + name + "\", as its labels need a folder of this name.");
}

}  // namespace

LabelClasses::LabelClasses(const Args& args, const std::string& prefix, ClassUse use) {
    // Relies on the order of ClassUse, where the two uses with folders come last.
    const bool haveFolders = use >= ClassUse::labelFolders;
    const std::string valuesName = prefix + "ClassValuesArray", names = prefix + "ClassNamesArray";
    if (args.number(prefix + "NumClasses", 0) < 1) {
        if (haveFolders) fail(E_INVALIDARG, "The classes have no names, which these labels need.");
        return;
    }
    values = valuesOf(args.required(valuesName).object<ILongArray>(valuesName).get());
    if (values.empty()) fail(E_INVALIDARG, "\"" + valuesName + "\" names no class.");
    if (haveFolders) {
        folders = valuesOf(args.required(names).object<IStringArray>(names).get());
        std::ranges::for_each(folders, checkFolder);
        // Two classes with one name would share a folder, and their files could no longer be told
        // apart.
        if (folders.size() != values.size() || std::set(folders.begin(), folders.end()).size() != folders.size())
            fail(E_INVALIDARG, "Some classes have no name, or the same one as another.");
    }
    for (size_t i = 0; i < values.size(); ++i) {
        if (values[i] < 0) fail(E_INVALIDARG, "Classes have values from 0 on, not " + numberText(values[i]) + ".");
        places[values[i]] = i;
    }
    if (use != ClassUse::drawn) return;
    // The map is sorted by value, so its last entry is the largest, and it has one because
    // `values` isn't empty.
    if (places.rbegin()->first > 65535)
        fail(E_INVALIDARG, "A class has a value above 65535, which images of classes can't hold.");
    // Classes 1 and 2 leave the background at 0, and classes 0 and 1 move it to 65535. If both
    // values are classes, the export is refused.
    if (places.count(0)) background = 65535;
    if (background && places.count(background))
        fail(E_INVALIDARG, "The classes 0 and 65535 leave no value for what has no class.");
}

// Fails for all values if no classes are listed, so callers must check for an empty list first.
size_t LabelClasses::placeOf(int32_t value) const {
    const auto found = places.find(value);
    if (found == places.end()) fail(E_FAIL, "A feature has the class " + numberText(value) + ", which isn't listed.");
    return found->second;
}

std::string folderFor(const Args& args) {
    std::string folder = args.text("OutputFolder");
    if (folder.empty()) fail(E_INVALIDARG, "Chips need an \"OutputFolder\".");
    return folder;
}

// `labels` must be declared before `haveOneSize`, whose initializer reads it through areCentred.
ChipOptions::ChipOptions(const Args& args)
    : labels(labelFormatNamed(args.required("MetaDataFormat").text("MetaDataFormat"))),
      format(imageFormatNamed(args.text("ImageFormat", "TIFF"))),
      width(sizeIn(args, "TileSizeX")),
      height(sizeIn(args, "TileSizeY")),
      strideX(sizeIn(args, "StrideX")),
      strideY(sizeIn(args, "StrideY")),
      strideDegree(args.number("StrideDegree", 360.0)),
      inImageSpace(equalNoCase(args.text("ImageSpaceMode"), "PIXEL_SPACE")),
      areLabelled(args.number("HasClassData", 0) == 1 && !args.has("ClassifiedRaster") &&
                  !args.has("ClassifiedImageFolder")),
      withoutFeatures(args.number("OutputNoFeatureTiles", 0) == 1),
      haveOneSize(!areCentred() || args.text("CropTileModeName") == "FIXED_SIZE") {
    // Written as a negation so that NaN is refused, too. The limit allows 36000 angles at most.
    if (!(strideDegree >= 0.01)) fail(E_INVALIDARG, "The angle by which chips are turned is below 0.01 degrees.");
    // Multiplies in 64 bits, as the product may exceed 32. The largest size is 2^28 pixels, for
    // example 16384 x 16384.
    if (int64_t{width} * height > int64_t{1} << 28) fail(E_INVALIDARG, "Chips of this size are too large.");
}

bool ChipOptions::areCentred() const { return labels.areCentred; }
// Rounds up: 90 degrees give 4 angles, 100 degrees also 4, and 360 or more a single one.
int64_t ChipOptions::angles() const { return static_cast<int64_t>(std::ceil(360 / strideDegree)); }

CellWindow ChipOptions::shownBy(const CellWindow& tiles, const GridGeometry& cells) const {
    // A chip can begin at the end of a tile, so it reaches up to its own size beyond. If turned,
    // it reaches half its size plus half its diagonal: for 256 x 256 square cells (256 + 362.04) /
    // 2, rounded up to 310. One such tile then needs 256 + 2 * 310 = 876 columns.
    const double diagonal = std::hypot(width * cells.cellWidth, height * cells.cellHeight);
    const auto beyond = [&](int32_t size, double cell) {
        return angles() == 1 ? size : std::max(size, static_cast<int32_t>(std::ceil((size + diagonal / cell) / 2)));
    };
    const int64_t x = beyond(width, cells.cellWidth), y = beyond(height, cells.cellHeight);
    return {tiles.column * width - x, tiles.row * height - y, tiles.columns * width + 2 * x,
            tiles.rows * height + 2 * y};
}

}  // namespace vexa
