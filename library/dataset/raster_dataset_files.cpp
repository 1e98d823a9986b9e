// Operations on the files of a raster dataset: copying, renaming, deleting, saving in another format, and their size
// and times.
#include "dataset/raster_dataset.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/turns.h"
#include "platform/raster_store/waiting_edits.h"
#include "platform/raster_store/georeference/world_file.h"
#include "xform/file_place.h"

#include <filesystem>

namespace vexa {
namespace fs = std::filesystem;
namespace {

// Copies, renames, deletes and converts the files of a dataset and keeps its path, workspace and
// open file in step with them. Waiting pixels are flushed before files are copied, moved or
// removed, as these operations work on what is stored. Rename and Delete exchange the file inside
// openDataset_, which the bands share, so bands that callers hold follow the change. Write stores
// the position as a world file, and the size and time calls are passed on to the dataset's name.
constexpr HRESULT renameFailed = static_cast<HRESULT>(0x80048004), copyFailed = static_cast<HRESULT>(0x80048005);

bool isGrid(std::string_view format) { return format == "GRID" || format == "GRID Stack 7.x"; }

// Grids are stored as folders, whose format limits the length of their names.
void checkGridName(std::string_view format, size_t bands, std::string_view name) {
    if (!isGrid(format)) return;
    // A single-band grid may have a name of 13 bytes but not of 14; a stack is limited to 9 UTF-16
    // units.
    if (bands == 1 && name.size() > 13) fail(E_INVALIDARG, messageText(message::gridNameTooLong));
    if (bands > 1 && toUtf16(name).size() > 9) fail(E_INVALIDARG, messageText(message::stackNameTooLong));
}

}  // namespace

std::string RasterDataset::targetPath(BSTR name, IWorkspace* workspace) const {
    std::string target = bstrToUtf8(name);
    // A name without an extension takes that of this dataset, so "copy" made from "dem.tif"
    // becomes "copy.tif" before pathIn fits it to the format. Without a workspace the target lies
    // in the dataset's own folder.
    if (extensionOf(target).empty()) target += extensionOf(ownPath());
    target = pathIn(formatNamed(file()->info()->driver), target);
    if (!workspace) return joinPath(splitPath(ownPath()).folder, target);
    Bstr folder;
    check(workspace->get_PathName(folder.out()));
    return joinPath(folder.str(), target);
}

HRESULT RasterDataset::CanCopy(VARIANT_BOOL* can) {
    return guarded(can, [&] {
        // This way out leaves `can` unset by the lambda, so callers must look at the status as
        // well as the value, as Copy and Rename do.
        if (equalNoCase(file()->info()->format, "ASRP or USRP Image")) return S_FALSE;
        // Parts of a file can't be copied as files.
        return give(can, !IsSubDataset(ownPath()) && !isWholeName(ownPath()));
    });
}
HRESULT RasterDataset::CanDelete(VARIANT_BOOL* can) {
    return guarded([&] {
        // Wider than CanCopy: a dataset whose path is a whole name can be deleted if it lies in
        // cloud storage.
        return give(can, (file(), !IsSubDataset(ownPath()) && (!isWholeName(ownPath()) || IsCloudStorage(ownPath()))));
    });
}
HRESULT RasterDataset::CanRename(VARIANT_BOOL* can) { return CanCopy(can); }

HRESULT RasterDataset::Copy(BSTR name, IWorkspace* target, IDataset** copy) {
    if (!name || !copy) return E_POINTER;
    *copy = nullptr;
    return guarded([&] {
        VARIANT_BOOL can = VARIANT_FALSE;
        if (bstrToUtf8(name).empty() || CanCopy(&can) != S_OK || !can)
            fail(E_FAIL, "This dataset can't be copied under this name.");
        const std::string path = targetPath(name, target);
        // Copying onto itself does nothing: the caller gets S_FALSE and a null dataset.
        if (path == ownPath()) return S_FALSE;
        const auto info = file()->info();
        checkGridName(info->format, info->bands.size(), splitPath(path).name);
        const auto place = queryAs<IRasterWorkspace>(target);
        if (!place) fail(E_FAIL, "The target workspace can't hold rasters.");
        // The files are copied as they are stored, so pixels still waiting in memory would be
        // missing from the copy.
        file()->flush();
        try {
            // The new files are put together at save.path() and published as the last step, once
            // the position is written and the permissions are back.
            SaveFolder save(path);
            copyRasterFiles(ownPath(), save.path());
            // The copy of a write-protected raster is made writable until its georeference is stored.
            std::error_code none;  // not set for a file that can't have permissions, as on a server
            const fs::perms rights = fs::status(save.path(), none).permissions();
            if (!none) fs::permissions(save.path(), fs::perms::owner_write, fs::perm_options::add, none);
            writePlaceIntoFile(save.path());
            // Puts back exactly the rights read above, so the copy of a read-only raster is
            // read-only again. This is skipped if they couldn't be read or changed.
            if (!none) fs::permissions(save.path(), rights, none);
            save.publish(false);
        } catch (const Failure& failure) {
            fail(copyFailed, std::string(messageText(message::copyFailed)) + ". " + failure.text());
        }
        Ref<IRasterDataset> made;
        // The copy is opened through the target workspace, and a failure here leaves the published
        // files in place.
        check(place->OpenRasterDataset(Bstr(path), made.out()));
        return give(copy, made.query<IDataset>());
    });
}

// Checks everything first, then moves the files and reopens them under the new path, with events
// before and after. An error before RENAME_BEGIN fires no event.
HRESULT RasterDataset::Rename(BSTR name) {
    return guarded([&] {
        // Only the last part of the argument is used, so a rename can't move the dataset to
        // another folder.
        const std::string newName = splitPath(bstrToUtf8(name)).name;
        const auto refuse = [](const std::string& why = {}) {
            fail(renameFailed, std::string(messageText(message::renameFailed)) + (why.empty() ? "" : ". " + why));
        };
        VARIANT_BOOL can = VARIANT_FALSE;
        if (newName.empty() || newName == ownName() || CanRename(&can) != S_OK || !can) refuse();
        const auto info = file()->info();
        // The extension stays, as it tells the format.
        const std::string newPath =
            withExtension(joinPath(splitPath(ownPath()).folder, newName), extensionOf(ownPath()));
        // Compared again with the extension in place, as a name that differs only by its extension
        // can lead back to the old path.
        if (newPath == ownPath()) refuse();
        checkGridName(info->format, info->bands.size(), splitPath(newPath).name);

        fireEvent("RENAME_BEGIN");
        // The old file is held here because the turn belongs to it and must outlast the exchange
        // below. The turn spans flush, move and exchange, so that no other thread takes its turn
        // on the old file in between.
        const auto old = file();
        auto turn = old->turn();
        try {
            // Inside the try block, so that a flush that fails is also reported to listeners as
            // RENAME_FAILED.
            old->flush();
            moveRasterFiles(ownPath(), newPath);
        } catch (const Failure& failure) {
            turn.unlock();  // listeners may wait for other threads
            fireEvent("RENAME_FAILED");
            refuse(failure.text());
        }
        // Waiting edits move along before the file is opened under its new path.
        moveEdits(ownPath(), newPath);
        // The dataset leaves its workspace while it still has the old path and enters again only
        // when the new path and file are set.
        leaveWorkspace();
        take(newPath, splitPath(newPath).name);
        // With no display name of its own, the dataset shows its new name.
        displayName_.clear();
        openDataset_->exchange(openFile(ownPath()));  // bands that callers hold go on under the new name
        enterWorkspace();
        turn.unlock();
        fireEvent("RENAME_SUCCEEDED");
    });
}

HRESULT RasterDataset::Delete() {
    return guarded([&] {
        // A temporary dataset is deleted without an event.
        if (permanent_) {
            file();
            fireEvent("DELETE", Variant(ownPath()));
        }
        // Closes the dataset for all bands that share it and keeps the old file for the steps
        // below. It is null if the dataset was closed already.
        const std::shared_ptr<RasterSource> source = openDataset_->exchange(nullptr);
        // The journals are listed while the file still exists and removed only after it is gone,
        // so a deletion that fails keeps the uncommitted edits.
        const std::vector<std::string> journals = source ? journalsOf(*source) : std::vector<std::string>();
        try {
            // The inner guarded keeps a flush that fails from stopping the deletion.
            if (source) guarded([&] { source->flush(); });  // a later flush would create companion files again
            removeRasterFiles(ownPath());
        } catch (...) {
            openDataset_->exchange(source);  // the dataset stays open
            throw;
        }
        // Uncommitted edits are deleted, too: otherwise they would show in the next raster of this name.
        for (const std::string& journal : journals) guarded([&] { removeJournal(journal); });
        permanent_ = true;
        // Reached only when the files are removed; after a failure the dataset keeps its workspace
        // and its bands.
        leaveWorkspace();
        dropBands();
    });
}

// Takes the shortest way to a permanent dataset. The same path only needs the flag, another name
// in the same folder is a rename, another folder is a copy, and another format is saved anew. In
// the last two cases the caller gets a new dataset and this one stays temporary.
HRESULT RasterDataset::MakePermanentAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    if (permanent_) return give(dataset, Ref<IDataset>(this));
    return guarded([&] {
        const std::string path = targetPath(name, workspace), wanted = bstrToUtf8(format);
        const bool sameFolder = splitPath(path).folder == splitPath(ownPath()).folder;
        if (path != ownPath()) {
            if (wanted != file()->info()->format)
                return SaveAs(name, workspace ? workspace : workspace_.get(), format, dataset);
            if (!sameFolder) return Copy(name, workspace, dataset);
            const HRESULT renamed = Rename(name);
            // Any result but S_OK is passed on before the flag is set, so the dataset stays
            // temporary if it wasn't renamed.
            if (renamed != S_OK) return renamed;
        }
        permanent_ = true;
        return give(dataset, Ref<IDataset>(this));
    });
}

HRESULT RasterDataset::SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                             IPropertySet* properties, IRasterDataset** dataset) {
    return guarded(dataset, [&] {
        Ref<IRaster> all;
        Ref<IRasterDataset> copy;
        check(CreateFullRaster(all.out()));
        // The status is kept, so that a success code other than S_OK still reaches the caller
        // after the description is copied.
        const HRESULT result = check(
            all.query<ISaveAsImpl>()->SaveAsRasterDatasetEx(name, workspace, format, storage, properties, copy.out()));
        VARIANT_BOOL can = VARIANT_FALSE;
        if (get_CanEditMetadata(&can) == S_OK) {  // there is a description to copy
            Ref<IPropertySet> description;
            check(get_Metadata(description.out()));
            check(copy.query<IMetadata>()->put_Metadata(description.get()));
        }
        // Handed out last, so the caller gets no dataset if copying the description fails.
        check(give(dataset, copy));
        return result;
    });
}

HRESULT RasterDataset::Write() {
    return guarded([&] {
        file()->flush();  // the file isn't described anew while somebody writes pixels
        const Ref<IGeodataXform> toMap = xform();
        const auto info = file()->info();
        const std::string target = worldFileOf(ownPath());
        // The file's own six numbers are the default. A transform takes their place, reduced to
        // six numbers over the file's grid.
        std::optional<std::array<double, 6>> place = info->transform;
        if (toMap) place = sixNumbersOf(toMap.get(), info->grid());
        // S_FALSE means that nothing was written, because the raster has no position or its path
        // gives no name for a world file.
        if (!place || target.empty()) return S_FALSE;
        replaceFile(target, worldFileText(*place));
        // The format may read the new world file, which then changes the grid that the stored transform starts from.
        if (const RasterInfo next = describedAnew(ownPath()); toMap && next.transform != info->transform)
            storeXform(next, transformForCompanion(next, toMap.get(), info->grid(), true).get());
        file()->refresh();  // the next transform starts from that grid, too
        return S_OK;
    });
}

namespace {

// Datasets leave it to their names to look up what the file system says.
Ref<IDatasetNameFileStat3> factsOf(IDataset& dataset) {
    Ref<IName> name;
    check(dataset.get_FullName(name.out()));
    return name.query<IDatasetNameFileStat3>();
}

}  // namespace

// An error raised while the name is fetched becomes the status of the call; otherwise the name's
// own status is returned unchanged.
HRESULT RasterDataset::get_StatTime(int32_t which, int32_t* time) {
    return guarded([&] { return factsOf(*this)->get_StatTime(which, time); });
}
HRESULT RasterDataset::get_StatTime64(int32_t which, int64_t* time) {
    return guarded([&] { return factsOf(*this)->get_StatTime64(which, time); });
}
HRESULT RasterDataset::get_StatSize(int32_t* size) {
    return guarded([&] { return factsOf(*this)->get_StatSize(size); });
}
HRESULT RasterDataset::get_StatSize64(int64_t* size) {
    return guarded([&] { return factsOf(*this)->get_StatSize64(size); });
}
// As with sizes and times, nothing is kept in the dataset: the name is asked at each call.
HRESULT RasterDataset::get_StatMode(int32_t* mode) {
    return guarded([&] { return factsOf(*this)->get_StatMode(mode); });
}

}  // namespace vexa
