// Where the images of a catalog were taken from, and by what, as texts for other programs. Sources are catalogs in any form that
// `catalogBehind` takes. A text is there when it is whole, or not at all.
#pragma once

#include <vexa/mosaic.h>

#include "registration/base/job.h"

namespace vexa {

// How texts call the images: as their files are, unless an extension or a folder is given; then by a prefix and their ids, or by
// their own names.
struct ImageNaming {
    std::string folder, extension, prefix;
    bool usesFiles() const { return folder.empty() && extension.empty(); }
    std::string nameOf(int32_t id, std::string name) const;  // without the folder
};

// A table; or, where the path ends in ".txt", camera matrices as programs of computer vision have them, with the file
// "image_list.txt" beside it. Raises E_INVALIDARG when no frame camera took any of the images.
void exportOrientations(const Job& job, IUnknown* source, IQueryFilter* filter, const std::string& path,
                        const ImageNaming& naming, bool withoutCalibration);

// The sensor models of all images that have one, as JSON.
void exportSensorModels(const Job& job, IUnknown* source, IQueryFilter* filter, const std::string& path,
                        const ImageNaming& naming);

}  // namespace vexa
