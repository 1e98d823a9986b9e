/*
 * Writes the chips of an export, their label rasters and texts into one folder, and works out the
 * number at which an export into an existing folder goes on. The write methods return paths
 * relative to that folder. makeFolder also registers the subfolders in which forget later looks
 * for the files of a number. nextNumberIn stands apart from the class: it reads the names in the
 * folder and samples of its files, and refuses a folder whose chips don't match the new ones in
 * kind, background or size.
 */
#include "learning/export/chip_files.h"

#include "learning/export/label_formats.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_source.h"

#include <algorithm>

namespace vexa {

// The later formats are derived from the members and not from the parameter, which has been moved
// from, so format_ has to be declared before labelFormat_, and that before severalBands_. JPEG
// chips get PNG labels, or TIFF ones if these have several bands.
ChipFiles::ChipFiles(std::string folder, RasterFormat format, const SpatialReference& reference)
    : folder_(std::move(folder)),
      format_(std::move(format)),
      // Lossy compression would change class values.
      labelFormat_(format_.name == "JPEG" ? formatNamed("PNG") : format_),
      // A second band in PNG would be an alpha channel.
      severalBands_(labelFormat_.name == "PNG" ? formatNamed("TIFF") : labelFormat_),
      labels_(reference) {}

// Relies on the pixel types up to PT_U8 being the narrow ones. Four bands of PT_U8 pass for PNG
// but fail for JPEG; formats other than these two aren't restricted.
void ChipFiles::checkHolds(int32_t bands, rstPixelType type) const {
    const bool isNarrow = type <= PT_U8;
    if (format_.name == "JPEG" ? !isNarrow || (bands != 1 && bands != 3)
                               : format_.name == "PNG" && ((!isNarrow && type != PT_U16) || bands > 4))
        fail(E_INVALIDARG, format_.name + " files don't hold images of " + numberText(bands) + " bands with " +
                               numberText(8 * bytesPerPixel(type)) + " bits each. TIFF files do.");
}

void ChipFiles::makeFolder(const std::string& name) {
    makeFolders(folder_ + "/" + name);
    folders_.push_back(folder_ + "/" + name + "/");
}

// Stops early if no registered folder has a file with the chip's ending, so labels alone stay.
// Otherwise it tries the endings that labels can have: for JPEG chips also those of PNG and TIFF.
void ChipFiles::forget(const std::string& number) const {
    const std::string name = number + "." + format_.extension;
    if (std::ranges::none_of(folders_, [&](const std::string& folder) { return fileExists(folder + name); })) return;
    for (const std::string& folder : folders_)
        for (const std::string& ending : {format_.extension, labelFormat_.extension, severalBands_.extension,
                                          std::string("xml"), std::string("txt")})
            files::remove(folder + number + "." + ending);
}

std::string ChipFiles::write(const std::string& path, const RasterFormat& format, const SmallRaster& raster,
                             const SmallRasterWriter& writer) const {
    std::string name = path + "." + format.extension;
    writer.write(folder_ + "/" + name, format, raster);
    return name;
}
std::string ChipFiles::write(const std::string& path, const TileFrame& chip, std::span<const Plane> planes,
                             const SmallRasterWriter& writer) const {
    return write(path, format_, {chip.transform(), planes}, writer);
}
std::string ChipFiles::writeLabels(const std::string& path, const TileFrame& chip, std::span<const Plane> planes,
                                   std::optional<double> noData) const {
    return write(path, planes.size() > 1 ? severalBands_ : labelFormat_, {chip.transform(), planes, noData, true},
                 labels_);
}
// Here the path already has its ending, unlike in the methods above.
std::string ChipFiles::writeText(const std::string& path, std::string_view text) const {
    writeSmallFile(folder_ + "/" + path, text);
    return path;
}

int64_t nextNumberIn(const std::string& folder, const Args& args, const ChipOptions& options) {
    if (!files::exists(folder)) return 0;
    const LabelFormat& labels = options.labels;
    const auto fits = [&](const std::string& path, const std::string& ending) {
        // A path with two slashes, such as images/7/000000000041.tif, lies in a folder per class.
        const bool isSorted = std::ranges::count(path, '/') > 1, isText = ending == ".xml" || ending == ".txt";
        if (path.starts_with("images"))
            return ending == "." + options.format.extension && isSorted == (labels.classes == ClassUse::imageFolders);
        if (path.starts_with("labels2/")) return labels.writeEach != nullptr;
        if (!options.areLabelled) return !isText && !isSorted;
        // A label raster is compared as if it had no ending, so it fits only if the label format's
        // ending is empty too.
        return labels.write && (isText ? ending : "") == labels.ending &&
               isSorted == (labels.classes == ClassUse::labelFolders);
    };
    int64_t nextNumber = 0;
    std::string image, classImage;
    for (const files::Entry& entry : files::list(folder, true)) {
        constexpr std::string_view known[] = {".xml", ".txt", ".tif", ".png", ".jpg", ".mrf", ".crf"};
        const std::string ending = extensionOf(entry.name), stem = stemOf(entry.name);
        // Numbers have 12 to 17 digits, which std::stoll can hold; files with other names are
        // ignored.
        const bool isNumber =
            stem.size() >= 12 && stem.size() < 18 && stem.find_first_not_of("0123456789") == stem.npos;
        if (!isNumber || std::ranges::find(known, ending) == std::end(known)) continue;
        if (!fits(entry.name, ending))
            fail(E_INVALIDARG,
                 folder + " has chips of another kind, such as " + entry.name + ": these need a folder of their own.");
        // One above the highest number, so gaps aren't filled: 41 leads to 42.
        nextNumber = std::max<int64_t>(nextNumber, std::stoll(stem) + 1);
        if (entry.name.starts_with("images/")) image = entry.name;
        if (entry.name.starts_with("labels/")) classImage = entry.name;
    }
    // One label raster stands for them all. If it has no noData value, there is nothing to
    // compare.
    if (!classImage.empty() && options.areLabelled && labels.classes == ClassUse::drawn) {
        const int32_t background = LabelClasses(args, {}, ClassUse::drawn).background;
        const std::optional<double> folderBackground =
            RasterSource::open(folder + "/" + classImage)->info()->bands.at(0).noData;
        if (folderBackground && *folderBackground != background)
            fail(E_INVALIDARG, folder + " has labels where " + numberText(*folderBackground) +
                                   " means no class, and in these " + numberText(background) +
                                   " would: they need a folder of their own. One folder can hold both if no class has "
                                   "the number 0.");
    }
    // Chips of varying size can share a folder, so only a fixed size is compared, again with one
    // sample.
    if (image.empty() || !options.haveOneSize) return nextNumber;
    const GridGeometry there = RasterSource::open(folder + "/" + image)->info()->grid();
    if (there.columns != options.width || there.rows != options.height)
        fail(E_INVALIDARG, folder + " has chips of " + numberText(there.columns) + " x " + numberText(there.rows) +
                               " pixels: these need a folder of their own.");
    return nextNumber;
}

}  // namespace vexa
