#include "platform/raster_store/gdal_gaps/copied_file.h"

namespace vexa {
namespace {

thread_local CopiedFile* awaited = nullptr;

}  // namespace

CopiedFile::CopiedFile(std::string path) : path_(std::move(path)) { awaited = this; }
CopiedFile::~CopiedFile() { awaited = nullptr; }

bool CopiedFile::writeBlocks() const {
    if (!file_) return true;
    bool isWritten = true;
    for (GDALRasterBand* band : file_->GetBands()) isWritten &= band->FlushCache(false) == CE_None;
    return isWritten;
}

// GDAL gives the file to nobody before it is copied, but it opens it by the driver's function.
void noteCopiedFiles() {
    static decltype(GDALDriver::pfnOpen) openFile = nullptr;
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("HFA");
    if (!driver) return;
    openFile = driver->pfnOpen;
    driver->pfnOpen = [](GDALOpenInfo* info) {
        GDALDataset* const file = openFile(info);
        if (awaited && info->eAccess == GA_Update && awaited->path_ == info->pszFilename) awaited->file_ = file;
        return file;
    };
}

}  // namespace vexa
