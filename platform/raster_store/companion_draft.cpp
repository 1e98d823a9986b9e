/*
 * Prepares a folder in which GDAL sees the raster under its own name, lets a function work there,
 * and then puts the resulting companion in place. The constructor makes the links, write() runs
 * the work and tidies up, and publish() comes last. Until then the old companion stays as it was.
 */
#include "platform/raster_store/companion_draft.h"

#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/open_raster.h"

#include <filesystem>

namespace vexa {
namespace fs = std::filesystem;
namespace {

// Tries it with a link to itself, as the target of a link needn't exist. Removing it removes the
// link only.
bool supportsLinks(const std::string& folder) {
    const std::string link = joinPath(folder, GetUniqueName());
    std::error_code unable;
    fs::create_symlink(link, link, unable);
    return !unable && fs::remove(link);
}

}  // namespace

CompanionDraft::CompanionDraft(const std::string& raster, const std::string& ending, bool keep)
    : raster_(raster), keep_(keep), save_(raster + ending, SaveFolder::Others::wait) {
    checkMayRead(save_.target());
    std::string folder = splitPath(save_.path()).folder;
    if (!supportsLinks(folder)) folder = scratchFile_.makeFolder();
    linkedPath_ = joinPath(folder, splitPath(raster).name);
    newPath_ = joinPath(folder, splitPath(save_.path()).name);
    // The old companion is never linked, because GDAL would write through the link into the
    // published file. The other targets are absolute, since a relative one would be looked up from
    // the link's folder.
    for (const std::string& file : filesOfRaster(raster)) {
        const std::string there = joinPath(folder, splitPath(file).name);
        if (file != save_.target()) fs::create_symlink(fs::absolute(file), there);
        else if (keep) copyFile(file, there);
    }
}

void CompanionDraft::write(const std::function<void(GDALDataset&)>& work) {
    const GdalErrors errors(raster_);
    DatasetHandle dataset = openRasterFile(linkedPath_);
    work(*dataset);
    // Closing comes before the tidying, as GDAL may write files only then.
    closeChecked(std::move(dataset), errors);
    for (const fs::directory_entry& entry : fs::directory_iterator(splitPath(linkedPath_).folder))
        if (!entry.is_symlink() && entry.path() != newPath_) removeFile(entry.path());
}

void CompanionDraft::publish() {
    // The paths differ if the links are in the temporary folder. The copy comes first, so that the
    // old companion is replaced by renaming a complete file.
    if (newPath_ != save_.path() && fileExists(newPath_)) copyFile(newPath_, save_.path());
    if (fileExists(save_.path())) renameFile(save_.path(), save_.target());
    else if (keep_) removeFile(save_.target());
}

}  // namespace vexa
