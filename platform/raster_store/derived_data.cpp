#include "platform/raster_store/derived_data.h"

#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/gdal_gaps/imagine_file.h"
#include "platform/raster_store/gdal_gaps/tiff_pyramids.h"
#include "platform/tables/dbf.h"

#include <cpl_string.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <sys/resource.h>
#include <utility>
#include <vector>

namespace vexa {

bool isCountColumn(std::string_view column) { return equalNoCase(column, "Count") || equalNoCase(column, "Histogram"); }

bool dropCounts(Table& table) {
    const std::vector<Field>& fields = table.schema().fields;
    const auto field = std::ranges::find_if(fields, [](const Field& one) { return isCountColumn(one.name); });
    if (field == fields.end()) return false;
    const auto place = static_cast<int>(field - fields.begin());
    bool isChanged = false;
    Transaction transaction(table.database());
    Cursor rows = table.search({.where = field->name + " <> 0"});
    for (Row row; rows.readNext(row); isChanged = true) {
        row.values[static_cast<size_t>(place)] = int64_t{0};
        table.update(row, {place});
    }
    transaction.commit();
    return isChanged;
}

namespace {

// Replaces a companion that is a symbolic link by a copy, since the file behind the link may belong to another raster.
// If it lies in the folder of the real raster, it belongs to this one.
void replaceLinkByCopy(const std::string& raster, const std::string& companion) {
    namespace fs = std::filesystem;
    std::error_code none;
    const auto realFolder = [&](const std::string& file) { return fs::canonical(file, none).parent_path(); };
    if (!fs::is_symlink(companion, none) || !fileExists(companion) || realFolder(companion) == realFolder(raster))
        return;
    const Draft copy = Draft::fileFor(companion);
    copyFile(companion, copy.path());
    renameFile(copy.path(), companion);
}

bool dropCountsInDbf(const std::string& path) {
    const std::string file = path + ".vat.dbf";
    if (!fileExists(file)) return false;
    replaceLinkByCopy(path, file);
    Table table = openDbf(file);
    if (!dropCounts(table)) return false;
    table.database().keep();
    return true;
}

}  // namespace

bool dropDerivedCompanions(const std::string& path) {
    if (isWholeName(path)) return false;
    for (const char* end : {".vat.dbf", ".aux.xml", ".ovr", ".msk.ovr"}) checkMayRead(path + end);
    const bool counted = dropCountsInDbf(path);
    bool isChanged = dropAuxStatistics(path) || counted;
    std::vector<std::string> files{path + ".ovr", path + ".msk.ovr"};
    // Without a .hdr file, NAME.stx belongs to something else.
    if (fileExists(withExtension(path, "hdr"))) files.push_back(withExtension(path, "stx"));
    for (const std::string& file : files) {
        if (!fileExists(file)) continue;
        removeFile(file);
        isChanged = true;
    }
    return isChanged;
}

namespace {

// When a TIFF file changes, GDAL writes its directory anew after the pixels. Without room for it, the whole file would
// be lost.
void checkRoomForDirectory(GDALDataset& dataset) {
    std::error_code error;
    const std::filesystem::path file = dataset.GetDescription();
    const auto size = std::filesystem::file_size(file, error);
    if (error) return;
    int blockWidth = 1, blockHeight = 1;
    dataset.GetRasterBand(1)->GetBlockSize(&blockWidth, &blockHeight);
    const double blocks = std::ceil(double(dataset.GetRasterXSize()) / blockWidth) *
                          std::ceil(double(dataset.GetRasterYSize()) / blockHeight) * dataset.GetRasterCount();
    rlimit largest{};
    ::getrlimit(RLIMIT_FSIZE, &largest);
    const double room =
        std::min(double(std::filesystem::space(file, error).available), double(largest.rlim_cur) - double(size));
    if (room < 100'000 + 32 * blocks) fail(STG_E_MEDIUMFULL, file.string() + " can't be changed: the disk is full.");
}

constexpr const char *otherFile = "OVERVIEW_FILE", *aboutPyramids = "OVERVIEWS";

// The dataset and its mask, which may be a file of its own with metadata of its own.
std::vector<GDALDataset*> withMask(GDALDataset& dataset) {
    GDALDataset* const mask = dataset.GetRasterBand(1)->GetMaskBand()->GetDataset();
    return mask && mask != &dataset ? std::vector{&dataset, mask} : std::vector{&dataset};
}

}  // namespace

bool namesOtherPyramids(GDALDataset& dataset) {
    return std::ranges::any_of(withMask(dataset),
                               [](GDALDataset* one) { return one->GetMetadataItem(otherFile, aboutPyramids); });
}
CPLErr forgetOtherPyramids(GDALDataset& dataset) {
    for (GDALDataset* const one : withMask(dataset))
        if (one->GetMetadataItem(otherFile, aboutPyramids) &&
            one->SetMetadataItem(otherFile, nullptr, aboutPyramids) != CE_None)
            return CE_Failure;
    return CE_None;
}

CPLErr dropOwnPyramids(GDALDataset& dataset) {
    if (forgetOtherPyramids(dataset) != CE_None) return CE_Failure;
    // Some older programs keep pyramids in an IMAGINE file, a.aux. GDAL's driver would delete any file that it names.
    GDALRasterBand* const first = dataset.GetRasterBand(1)->GetOverview(0);
    if (first && !first->GetDataset() && !EQUAL(dataset.GetDriverName(), "HFA")) {
        const CPLStringList files(dataset.GetFileList());
        for (int i = 1; i < files.size(); ++i)
            if (hasExtension(files[i], ".aux") && driverOf(files[i]) == "HFA") return removeFile(files[i]), CE_None;
    }
    const CPLErr answer = dataset.BuildOverviews("NONE", 0, nullptr, 0, nullptr, nullptr, nullptr);
    // GDAL doesn't delete the file with the pixels of large pyramids (.rde), so that is done here.
    if (const std::string path = dataset.GetDescription();
        answer == CE_None && EQUAL(dataset.GetDriverName(), "HFA") && !fileExists(withExtension(path, "rrd")))
        removeFile(withExtension(path, "rde"));
    return answer;
}

namespace {

// Removes metadata that names other files as pyramids. This needs a newly opened dataset: many calls, such as
// GetFileList, load the pyramid levels, and then it's too late.
bool dropNamesOfPyramids(const std::string& path) {
    if (!namesOtherPyramids(*openRasterFile(path))) return false;
    const GdalErrors errors(path);
    DatasetHandle dataset = openRasterFile(path, FileUse::change);
    checkRoomForDirectory(*dataset);
    if (forgetOtherPyramids(*dataset) != CE_None) errors.raise("can't be freed of its pyramids");
    closeChecked(std::move(dataset), errors);
    return true;
}

}  // namespace

bool dropDerivedUnopened(const std::string& path) {
    if (!isWholeName(path)) replaceLinkByCopy(path, path + ".msk");  // masks are written there
    // If the path is a symbolic link, there may be companions beside the link and beside the real file. Both are
    // deleted, because readers may come by either path.
    std::error_code isNone;
    const std::string real = std::filesystem::canonical(path, isNone).string();
    const bool elsewhere = dropNamesOfPyramids(path), beside = dropDerivedCompanions(path),
               behind = !isNone && real != path && dropDerivedCompanions(real), pyramids = dropTiffPyramids(path);
    return dropImagineStatistics(path) || pyramids || beside || behind || elsewhere;
}

bool dropDerivedData(GDALDataset& dataset) {
    const GdalErrors errors(dataset.GetDescription());
    std::vector<std::pair<GDALRasterBand*, std::string>> statistics;
    bool pyramids = false;
    for (int i = 1; i <= dataset.GetRasterCount(); ++i) {
        GDALRasterBand& band = *dataset.GetRasterBand(i);
        pyramids = pyramids || band.GetOverviewCount() > 0;
        CSLConstList const items = band.GetMetadata();
        for (int item = 0; items && items[item]; ++item)
            if (STARTS_WITH(items[item], "STATISTICS_"))
                statistics.emplace_back(&band, std::string(items[item], strcspn(items[item], "=")));
    }
    if (statistics.empty() && !pyramids) return false;
    checkRoomForDirectory(dataset);
    for (const auto& [band, name] : statistics) band->SetMetadataItem(name.c_str(), nullptr);
    if (pyramids && dropOwnPyramids(dataset) != CE_None) errors.raise("can't be freed of its pyramids");
    return true;
}

bool hasDerivedData(GDALDataset& dataset) {
    for (int i = 1; i <= dataset.GetRasterCount(); ++i)
        if (GDALRasterBand& band = *dataset.GetRasterBand(i);
            band.GetOverviewCount() > 0 || band.GetMetadataItem("STATISTICS_MEAN"))
            return true;
    return false;
}

}  // namespace vexa
