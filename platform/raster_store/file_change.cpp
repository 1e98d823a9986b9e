#include "platform/raster_store/file_change.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/companion_draft.h"
#include "platform/raster_store/created_rasters.h"
#include "platform/raster_store/database_change.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/waiting_edits.h"
#include "platform/raster_store/write_claim.h"

#include <exception>
#include <filesystem>

namespace vexa {
namespace fs = std::filesystem;
namespace {

[[noreturn]] void refuse(const std::string& path) { fail(E_NOTIMPL, "The format of " + path + " can't keep this."); }

bool isThere(const std::string& path, const FileChange& change) {
    const GdalErrors errors(path);
    const DatasetHandle dataset = openRasterFile(path);
    return change.isThere(*dataset) && !(change.dropsDerivedData && hasDerivedData(*dataset));
}

// False when the format doesn't use its companion for this.
bool changeCompanion(const std::string& path, const std::vector<std::string>& foreign, const FileChange& change) {
    CompanionDraft aux(path, ".aux.xml", true);
    if (change.prepare) change.prepare(aux.linkedPath());
    bool isWritten = false;
    try {
        CPLErr answer = CE_Failure;
        aux.write([&](GDALDataset& dataset) { answer = change.make(dataset); });
        isWritten = answer == CE_None;
    } catch (const Failure& failure) {
        if (failure.code() == STG_E_MEDIUMFULL) throw;
    }
    if (!isWritten && !change.tellBeside) return false;
    renewAux(aux.linkedPath());  // GDAL writes some headers once more, which doesn't make the statistics outdated
    restoreAuxElements(aux.linkedPath(), foreign);
    if (change.dropsDerivedData) dropDerivedCompanions(aux.linkedPath());
    if (change.tellBeside && !isThere(aux.linkedPath(), change)) change.tellBeside(aux.linkedPath());
    if (!isThere(aux.linkedPath(), change)) return false;
    if (change.dropsDerivedData) dropDerivedCompanions(path);
    aux.publish();
    return true;
}

// Changes a file through its own driver; false if the driver refuses. `name` stands for the file in errors.
// `openOtherwise` is called in a catch block when the file can't be opened for changes.
bool changeByDriver(const std::string& file, const std::string& name, const std::vector<std::string>& foreign,
                    const FileChange& change, const std::function<DatasetHandle()>& openOtherwise) {
    if (change.prepare) change.prepare(file);
    if (change.dropsDerivedData) dropDerivedUnopened(file);
    const GdalErrors errors(name);
    bool canChange = true;  // GDAL's GetAccess is wrong for HDF files
    DatasetHandle dataset = [&] {
        try {
            return openRasterFile(file, FileUse::change);
        } catch (const Failure&) {
            canChange = false;
            return openOtherwise();
        }
    }();
    std::optional<DatabaseChange> all;
    if (canChange) all.emplace(*dataset);
    if (change.dropsDerivedData && canChange) dropDerivedData(*dataset);
    if (change.make(*dataset) != CE_None) return false;
    if (all) all->commit();
    closeChecked(std::move(dataset), errors);
    restoreAuxElements(file, foreign);
    return true;
}

// Changes products of many files, and rasters inside of other files. Most can't be opened for changes; opened for
// reading, GDAL stores changes in their companion. If that doesn't work either, the error from opening is raised.
void changeInPlace(const std::string& path, const std::vector<std::string>& foreign, const FileChange& change) {
    const WriteClaim claim(path);
    const WaitingEdits edits(path);
    std::exception_ptr reason;
    const bool isMade = changeByDriver(path, path, foreign, change, [&] {
        reason = std::current_exception();
        return openRasterFile(path);
    });
    // Derived data isn't checked here, because the pyramids may belong to other files.
    if (isMade && change.isThere(*openRasterFile(path))) return;
    if (reason) std::rethrow_exception(reason);
    refuse(path);
}

void changeCopy(const std::string& path, const FileChange& change) {
    editRasterFiles(path, [&](const std::string& copy) {
        const bool isMade = changeByDriver(copy, path, foreignAuxElements(copy), change, [&]() -> DatasetHandle {
            refuse(path);  // it can be read, so its format can't be changed
        });
        if (isMade && change.correct) change.correct(copy);
        if (!isMade || !isThere(copy, change)) refuse(path);
    });
}

bool succeeds(const std::function<void()>& change) {
    try {
        return change(), true;
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace

void changeFile(const std::string& path, const FileChange& change) {
    if (isAuxOutdated(path)) dropAuxStatistics(path, true);
    // Companions that stay valid, since the pixels don't change. They are marked as up to date at the end, because the
    // raster's own file may become younger than they are.
    std::vector<const char*> companions{".vat.dbf", ".ovr"};
    std::erase_if(companions, [&](const char* one) { return isAuxOutdated(path, one); });
    const std::vector<std::string> foreign = foreignAuxElements(path);
    const bool alone = !isWholeName(path) && fileExists(path) && !showsOtherFiles(path),
               isOwn = alone && !change.staysBeside && createdRaster(path);
    const auto changeFileItself = [&] {
        const std::string driver = driverOf(path);
        if (alone && !fs::is_directory(path) && !DatabaseChange::canHold(driver) && !(isOwn && driver == "GTiff"))
            changeCopy(path, change);
        else changeInPlace(path, foreign, change);
    };
    if (!(isOwn && succeeds(changeFileItself)) && !(alone && changeCompanion(path, foreign, change)))
        changeFileItself();
    renewAux(path);
    for (const char* one : companions) renewAux(path, one);
}

}  // namespace vexa
