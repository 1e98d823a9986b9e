/*
 * Finds the row for a format by its name and holds the functions that the rows point to. Each of
 * these builds a path from the chip's folder and number, turns the labels into text or drawn
 * planes, and passes them to ChipFiles, whose answer it returns. The rows are constant and static,
 * so a reference to one stays valid.
 */
#include "learning/export/label_formats.h"

#include "learning/export/label_images.h"
#include "platform/com/text.h"

#include <algorithm>

namespace vexa {
namespace {

std::string writeKitti(const ChipFiles& files, const LabelledChip& chip) {
    return files.writeText(chip.folder + "/" + chip.number + ".txt", kittiText(chip.labels));
}
std::string writeVoc(const ChipFiles& files, const LabelledChip& chip) {
    return files.writeText(chip.folder + "/" + chip.number + ".xml",
                           vocText(chip.labels, chip.image, chip.place.width, chip.place.height, chip.bands));
}
// The background fills the pixels without a label and is also passed on to writeLabels, so both
// must use the same value.
std::string drawClasses(const ChipFiles& files, const LabelledChip& chip) {
    const int32_t background = chip.classes.background;
    const OwnedPlane drawn =
        imageOfClasses(chip.labels, !chip.classes.values.empty(), background, chip.place.width, chip.place.height);
    return files.writeLabels(chip.folder + "/" + chip.number, chip.place, {&drawn.plane(), 1}, background);
}
// Writes one image for each class that has something to draw, in the folder of that class, and
// answers the paths separated by spaces. Overlapping labels of a class become further bands of its
// image.
std::string drawEach(const ChipFiles& files, const LabelledChip& chip) {
    std::vector<std::vector<const ChipLabel*>> ofClass(chip.classes.values.size());
    // The place indexes ofClass, so it must be below the number of classes.
    for (const ChipLabel& label : chip.labels) ofClass[chip.classes.placeOf(label.value)].push_back(&label);
    std::string paths;
    for (size_t i = 0; i < ofClass.size(); ++i) {
        const std::vector<OwnedPlane> drawn = imageOfEach(ofClass[i], chip.place.width, chip.place.height);
        std::vector<Plane> planes;
        for (const OwnedPlane& band : drawn) planes.push_back(band.plane());
        // Labels that cover no pixel give no band, and a class without bands gets no file.
        if (planes.empty()) continue;
        const std::string path = chip.folder + "/" + chip.classes.folders[i] + "/" + chip.number;
        paths += (paths.empty() ? "" : " ") + files.writeLabels(path, chip.place, planes, 0);
    }
    return paths;
}

// The values follow the order of the fields in LabelFormat. Panoptic_Segmentation is the one row
// with both functions: one image of classes, and images that number the single features.
constexpr LabelFormat formats[] = {
    {"PASCAL_VOC_rectangles", ".xml", false, ClassUse::told, &writeVoc, nullptr},
    {"KITTI_rectangles", ".txt", false, ClassUse::told, &writeKitti, nullptr},
    {"Classified_Tiles", "", false, ClassUse::drawn, &drawClasses, nullptr},
    {"Export_Tiles", "", false, ClassUse::told, nullptr, nullptr},
    {"RCNN_Masks", "", false, ClassUse::labelFolders, &drawEach, nullptr},
    {"Panoptic_Segmentation", "", false, ClassUse::drawn, &drawClasses, &drawEach},
    {"Labeled_Tiles", ".xml", true, ClassUse::told, &writeVoc, nullptr},
    {"MultiLabeled_Tiles", ".xml", true, ClassUse::named, &writeVoc, nullptr},
    {"Imagenet", "", true, ClassUse::imageFolders, nullptr, nullptr},
};

}  // namespace

// Case doesn't matter, so "rcnn_masks" finds RCNN_Masks.
const LabelFormat& labelFormatNamed(std::string_view name) {
    const auto found =
        std::ranges::find_if(formats, [&](const LabelFormat& one) { return equalNoCase(one.name, name); });
    if (found == std::end(formats))
        fail(E_INVALIDARG, "There are no labels of the format \"" + std::string(name) + "\".");
    return *found;
}

}  // namespace vexa
