#include "platform/raster_store/gdal_gaps/copied_file.h"

#include <cmath>
#include <utility>

namespace vexa {
namespace {

thread_local const std::string* awaitedPath = nullptr;
thread_local GDALDataset* found = nullptr;  // stays empty for other formats

GDALDataset* note(const char* path, GDALDataset* file) {
    if (awaitedPath && *awaitedPath == path) found = file;
    return file;
}

// GDAL gives the file to nobody before it is copied, but it makes it by the driver's function.
constexpr const char* makers[] = {"EHdr", "ENVI", "ERS", "PCIDSK"};
template<size_t index> void noteMadeFiles() {
    static decltype(GDALDriver::pfnCreate) make = nullptr;
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(makers[index]);
    if (!driver) return;
    make = driver->pfnCreate;
    driver->pfnCreate = [](const char* path, auto... shape) { return note(path, make(path, shape...)); };
}
template<size_t... index> void noteAllMadeFiles(std::index_sequence<index...>) { (noteMadeFiles<index>(), ...); }

}  // namespace

CopiedFile::CopiedFile(std::string path) : path_(std::move(path)) { awaitedPath = &path_; }
CopiedFile::~CopiedFile() {
    awaitedPath = nullptr;
    found = nullptr;
}

bool CopiedFile::writeBlocks(double done) {
    if (!found) return true;
    // For a long series, GDAL may tell the progress after each band. To ask all bands each time would take minutes, so they get
    // at least a hundred cells each between two times.
    if (done < 1 && std::abs(done - written_) * found->GetRasterXSize() * found->GetRasterYSize() < 100) return true;
    written_ = done;
    bool isWritten = true;
    for (GDALRasterBand* band : found->GetBands()) isWritten &= band->FlushCache(false) == CE_None;
    return isWritten;
}

void noteCopiedFiles() {
    noteAllMadeFiles(std::make_index_sequence<std::size(makers)>());
    // IMAGINE files are made by another function, and then opened.
    static decltype(GDALDriver::pfnOpen) openFile = nullptr;
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("HFA");
    if (!driver) return;
    openFile = driver->pfnOpen;
    driver->pfnOpen = [](GDALOpenInfo* info) {
        GDALDataset* const file = openFile(info);
        return info->eAccess == GA_Update ? note(info->pszFilename, file) : file;
    };
}

}  // namespace vexa
