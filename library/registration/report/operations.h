// Writes texts for other programs: from where the images of a catalog were taken, and by which cameras. Sources are
// catalogs in any form that `catalogBehind` takes. A file is written whole or not at all.
#pragma once

#include <vexa/mosaic.h>

#include "registration/base/job.h"

namespace vexa {

// The names of images in these texts: those of their files, unless an extension or a folder is given. Then a prefix and
// the image's id, or the image's own name.
struct ImageNaming {
    std::string folder, extension, prefix;
    bool usesFiles() const { return folder.empty() && extension.empty(); }
    std::string nameOf(int32_t id, std::string name) const;  // without the folder
};

// Writes a table. When the path ends in ".txt", writes camera matrices as in computer vision, with the file
// "image_list.txt" beside it. Raises E_INVALIDARG when no image was taken by a frame camera.
void exportOrientations(const Job& job, IUnknown* source, IQueryFilter* filter, const std::string& path,
                        const ImageNaming& naming, bool withoutCalibration);

// Writes the sensor models of all images that have one, as JSON.
void exportSensorModels(const Job& job, IUnknown* source, IQueryFilter* filter, const std::string& path,
                        const ImageNaming& naming);

}  // namespace vexa
