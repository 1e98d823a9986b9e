/*
 * Presents one raster file as a COM dataset with bands, names, a place in a workspace, and
 * operations that copy, rename or delete its files. The open source sits in the holder open_,
 * which the dataset shares with its bands, so exchanging the source there moves them to another
 * file or closes it for all. OpenFromFile and Init both end in bind, which sets the state up anew.
 * The workspace lists the dataset under path_, so the path may change just between leaveWorkspace
 * and enterWorkspace. A temporary dataset, one with permanent_ unset, deletes its files with its
 * last reference.
 */
#include "dataset/raster_dataset.h"

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/core/numbers.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_writer.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

namespace vexa {

REGISTER_CLASS(RasterDataset);

namespace {

constexpr HRESULT renameFailed = static_cast<HRESULT>(0x80048004), copyFailed = static_cast<HRESULT>(0x80048005),
                  openFailed = static_cast<HRESULT>(0x80048018);

bool isGrid(std::string_view format) { return format == "GRID" || format == "GRID Stack 7.x"; }

// Names of grids are folders of an old kind of file system.
void checkGridName(std::string_view format, size_t bands, std::string_view name) {
    // Copy and Rename ask this before they touch any file, so a name that is too long leaves
    // everything as it was.
    if (!isGrid(format)) return;
    if (bands == 1 && name.size() > 13) fail(E_INVALIDARG, messageText(617));
    if (bands > 1 && toUtf16(name).size() > 9) fail(E_INVALIDARG, messageText(649));
}

std::shared_ptr<RasterSource> openFile(const std::string& path) {
    try {
        return RasterSource::open(path);
    } catch (const Failure& failure) {
        // Whatever went wrong, callers get the same code for a file that can't be opened, with the
        // text of the cause if it has one.
        fail(openFailed, failure.text().empty() ? errorMessage(openFailed) : failure.text());
    }
}

std::string folderOf(IWorkspace* workspace) {
    Bstr folder;
    check(workspace->get_PathName(folder.out()));
    return folder.str();
}
// The name of a file in the folder of its workspace; empty when it lies elsewhere.
std::string nameIn(IWorkspace* workspace, const std::string& path) {
    // Joined with an empty name so that the start ends in a separator: for the folder /data/a, the
    // path /data/a/x.tif gives x.tif, while /data/ab/x.tif gives nothing.
    const std::string start = workspace ? joinPath(folderOf(workspace), "") : "";
    return !start.empty() && path.starts_with(start) ? path.substr(start.size()) : "";
}

}  // namespace

// One lock for the whole process. It is recursive because innerRelease calls into the workspace
// while holding it, and the same thread may then take it again.
std::recursive_mutex& openDatasets() {
    static std::recursive_mutex mutex;
    return mutex;
}

RasterDataset::RasterDataset() { AddConnectionPoint(IRasterDataManagementEvents::iid); }

// ---- life

void RasterDataset::bind(std::shared_ptr<RasterSource> source, IWorkspace* workspace) {
    // Has to come before path_ changes, since the workspace knows the dataset by the old path.
    leaveWorkspace();
    dropBands();
    // Read before the source is moved away in the next step.
    path_ = source->path();
    open_->exchange(std::move(source));
    name_ = splitPath(path_).name;
    workspace_ = Ref(workspace);
    // An extent from SetExtent belonged to the file before.
    extent_.reset();
    permanent_ = true;  // a temporary dataset that is given another file must not delete that one
    makeBands();
    enterWorkspace();
}

// Appends a member for each band of the file, so bands_ must be empty: bind and Close call
// dropBands beforehand. The file counts bands from 1, so the member at index 0 gets number 1.
void RasterDataset::makeBands() {
    const size_t count = file()->info()->bands.size();
    for (size_t i = 0; i < count; ++i) {
        bands_.push_back({std::make_shared<BandState>(), nullptr});
        bands_.back().own->number = static_cast<int32_t>(i + 1);
    }
}
void RasterDataset::dropBands() {
    // Band objects that callers still hold share this state and learn from it that they are no
    // longer part of the dataset. Foreign bands have no state here.
    for (const Member& member : bands_)
        if (member.own) member.own->attached = false;
    bands_.clear();
}

void RasterDataset::enterWorkspace() {
    const auto place = workspace_.query<IRasterWorkspaceImpl>();
    // Calling this again is harmless: an entered dataset isn't entered twice, and one without a
    // workspace for rasters is left out.
    if (!place || !registered_ || entered_) return;
    // S_OK: another object stands for this file there already, and stays.
    entered_ = place->RegisterOpenDataset(Bstr(path_), static_cast<IDataset*>(this)) == S_FALSE;
}
void RasterDataset::leaveWorkspace() {
    // The flag is cleared first, so a second call does nothing. It is set only for an entry of
    // this object, so that of another object for the same file isn't removed.
    if (!std::exchange(entered_, false)) return;
    if (const auto place = workspace_.query<IRasterWorkspaceImpl>()) place->UnregisterOpenDataset(Bstr(path_));
}

// With the last reference the dataset leaves the list of the open ones before anything else, and nobody can find it any more.
ULONG RasterDataset::innerRelease() {
    {
        // The count is read and the entry removed under one lock. Otherwise another thread that
        // holds the lock to look for open datasets could pick this one up in between.
        const std::lock_guard lock(openDatasets());
        if (references() > 1) return ObjectBase::innerRelease();
        leaveWorkspace();
    }
    // The lock has been given up here, so the end of the object, which may delete files, doesn't
    // hold up other datasets.
    return ObjectBase::innerRelease();
}
void RasterDataset::lastRelease() {
    // Delete doesn't ask for an open file when the dataset is temporary, so this works after Close
    // too.
    if (!permanent_ && !path_.empty()) Delete();  // also when it was closed
}

HRESULT RasterDataset::OpenFromFile(BSTR path) {
    return guarded([&] {
        const std::string given = bstrToUtf8(path);
        // The name of a part contains the path of its file. The file gives the folder for the
        // workspace, while the part is opened by the full name as given.
        const bool isPart = IsSubDataset(given);
        const std::string file = absolutePath(isPart ? ExtractFileName(given) : given);
        // Opened before anything changes, so the dataset keeps its present file if this fails.
        std::shared_ptr<RasterSource> source = openFile(isPart ? given : file);
        Ref<IWorkspace> workspace = workspace_;
        // The present workspace is kept when the file lies in its folder; otherwise one is opened
        // for the folder of the file.
        if (!workspace || (!isWholeName(file) && nameIn(workspace.get(), file).empty()))
            check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                      ->OpenFromFile(Bstr(splitPath(file).folder), 0, workspace.out()));
        bind(std::move(source), workspace.get());
    });
}

HRESULT RasterDataset::Init(IRasterDataset* inner, IWorkspace* workspace) {
    if (!inner) return E_INVALIDARG;
    return guarded([&] {
        const Ref<RasterDataset> other = implementation<RasterDataset>(inner);
        if (!other) fail(E_NOINTERFACE, "Only a raster dataset of this library can be taken over.");
        // Both datasets then use the same open source; the file isn't opened a second time.
        bind(other->file(), workspace);
    });
}

HRESULT RasterDataset::Close() {
    // Sent while the file is still open, so that listeners can use it a last time.
    fireEvent("CLOSE");
    return guarded([&] {
        // Empties the shared holder, so bands that callers hold lose the file as well. The
        // workspace keeps its entry, and path_ stays for Reopen.
        const std::shared_ptr<RasterSource> source = open_->exchange(nullptr);
        dropBands();
        if (source) source->flush();
    });
}
HRESULT RasterDataset::Reopen() {
    if (open_->isOpen()) return S_OK;
    return guarded([&] {
        open_->exchange(openFile(path_));
        makeBands();
        // Does nothing after a plain Close, which left the entry in place.
        enterWorkspace();
        fireEvent("REOPEN");
    });
}

void RasterDataset::fireEvent(std::string_view name, const Variant& value) {
    const Bstr text(name);
    fire<IRasterDataManagementEvents>([&](IRasterDataManagementEvents& sink) { sink.OnEvent(text, value); });
}
void RasterDataset::fireEvent(std::string_view name) {
    fireEvent(name, Variant(queryAs<IUnknown>(static_cast<IDataset*>(this))));
}

// ---- names and places

HRESULT RasterDataset::get_FullName(IName** fullName) {
    if (!fullName) return E_POINTER;
    *fullName = nullptr;
    return guarded([&] {
        if (!workspace_) fail(E_FAIL, "The dataset belongs to no workspace.");
        const auto made = create<IDatasetName>(classes::RasterDatasetName);
        Ref<IName> place;
        std::string name = nameIn(workspace_.get(), path_);
        if (name.empty()) name = path_;  // parts of files, and what isn't on the disk
        check(workspace_.query<IDataset>()->get_FullName(place.out()));
        check(made->put_Name(Bstr(name)));
        check(made->put_Category(Bstr(messageText(634))));
        check(made->putref_WorkspaceName(place.query<IWorkspaceName>().get()));
        const auto full = made.query<IName>();
        check(full->put_NameString(Bstr("RASTER: Workspace = " + folderOf(workspace_.get()) + "; RasterDataset = " + name + ";")));
        return give(fullName, full);
    });
}
HRESULT RasterDataset::put_DisplayName(BSTR name) {
    return guarded([&] { displayName_ = bstrToUtf8(name); });
}
HRESULT RasterDataset::get_Category(BSTR* category) { return give(category, messageText(634)); }
HRESULT RasterDataset::get_Subsets(IEnumDataset** subsets) {
    if (!subsets) return E_POINTER;
    return guarded([&] {
        file();
        const auto all = create<IRasterBands>(classes::RasterBands);
        check(all->Init(this));
        return give(subsets, all.query<IEnumDataset>());
    });
}
HRESULT RasterDataset::get_Workspace(IWorkspace** workspace) {
    // Without a workspace the caller gets null and E_FAIL, or E_POINTER when there is nowhere to
    // put the null.
    return workspace_ ? give(workspace, workspace_) : workspace ? (*workspace = nullptr, E_FAIL) : E_POINTER;
}
HRESULT RasterDataset::get_PropertySet(IPropertySet** properties) {
    if (!properties) return E_POINTER;
    return guarded([&] {
        file();
        VARIANT_BOOL hasTable = VARIANT_FALSE;
        // A table is looked for when there is exactly one band; with more, or none, HAS_TABLE
        // stays false.
        if (bands_.size() == 1) check(bandAt(0)->HasTable(&hasTable));
        const Ref<IPropertySet> set = newPropertySet();
        setProperty(set.get(), "KIND", "IMAGE");
        setProperty(set.get(), "BAND_COUNT", static_cast<int32_t>(bands_.size()));
        setProperty(set.get(), "HAS_TABLE", static_cast<int16_t>(hasTable));
        return give(properties, set);
    });
}

// Tells where Copy, MakePermanentAs and the like put a file. A name without an extension takes
// that of this dataset, and without a workspace its folder: beside /data/a.tif, "b" becomes
// /data/b.tif and "b.img" becomes /data/b.img.
std::string RasterDataset::targetPath(BSTR name, IWorkspace* workspace) const {
    std::string target = bstrToUtf8(name);
    if (extensionOf(target).empty()) target += extensionOf(path_);
    if (!workspace) return joinPath(splitPath(path_).folder, target);
    return joinPath(folderOf(workspace), target);
}

// ---- files

HRESULT RasterDataset::CanCopy(VARIANT_BOOL* can) {
    if (!can) return E_POINTER;
    *can = VARIANT_FALSE;
    // The refused format answers S_FALSE and not an error, which is why Copy and Rename test both
    // the result and the value.
    return guarded(
        [&] { return equalNoCase(file()->info()->format, "ASRP or USRP Image") ? S_FALSE : give(can, true); });
}
HRESULT RasterDataset::CanDelete(VARIANT_BOOL* can) {
    return guarded([&] { return give(can, (file(), true)); });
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
        // Copying onto itself does nothing: the answer is S_FALSE and copy stays null.
        if (path == path_) return S_FALSE;
        const auto info = file()->info();
        checkGridName(info->format, info->bands.size(), splitPath(path).name);
        // Asked before any file is copied, so a target that can't open rasters leaves no files
        // behind.
        const auto place = queryAs<IRasterWorkspace>(target);
        if (!place) fail(E_FAIL, "A copy needs a workspace that holds rasters.");
        // Cells that were written but not yet stored must reach the file, or the copy would lack
        // them.
        file()->flush();
        try {
            copyRasterFiles(path_, path);
        } catch (const Failure& failure) {
            fail(copyFailed, std::string(messageText(613)) + ". " + failure.text());
        }
        Ref<IRasterDataset> made;
        check(place->OpenRasterDataset(Bstr(path), made.out()));
        return give(copy, made.query<IDataset>());
    });
}

HRESULT RasterDataset::Rename(BSTR name) {
    return guarded([&] {
        // Just the last part of a path counts, so a dataset can't be moved to another folder this
        // way.
        const std::string wanted = splitPath(bstrToUtf8(name)).name;
        const auto refuse = [](const std::string& why = {}) {
            fail(renameFailed, std::string(messageText(614)) + (why.empty() ? "" : ". " + why));
        };
        VARIANT_BOOL can = VARIANT_FALSE;
        if (wanted.empty() || wanted == name_ || CanRename(&can) != S_OK || !can) refuse();
        const auto info = file()->info();
        // The extension tells of the format, so it stays.
        const std::string newPath = withExtension(joinPath(splitPath(path_).folder, wanted), extensionOf(path_));
        // Catches what the comparison of names above lets through: a.tif renamed to "a" gets its
        // extension back and is a.tif again.
        if (newPath == path_) refuse();
        checkGridName(info->format, info->bands.size(), splitPath(newPath).name);

        // Sent after all checks, so a refused name causes no events. If moving fails,
        // RENAME_FAILED follows, and path_ and the workspace entry are still the old ones.
        fireEvent("RENAME_BEGIN");
        try {
            file()->flush();
            moveRasterFiles(path_, newPath);
        } catch (const Failure& failure) {
            fireEvent("RENAME_FAILED");
            refuse(failure.text());
        }
        // The entry is removed under the old path and made again under the new one, so path_ must
        // change in between.
        leaveWorkspace();
        path_ = newPath;
        name_ = splitPath(newPath).name;
        displayName_.clear();
        open_->exchange(openFile(path_));  // bands that callers hold go on under the new name
        enterWorkspace();
        fireEvent("RENAME_SUCCEEDED");
    });
}

HRESULT RasterDataset::Delete() {
    return guarded([&] {
        // A temporary dataset goes silently, and it may be closed already, so neither an open file
        // nor an event is asked for.
        if (permanent_) {
            file();
            fireEvent("DELETE", Variant(path_));
        }
        // The file is let go before it is removed. The local source keeps it open until the end,
        // so that it can be put back if removing fails.
        const std::shared_ptr<RasterSource> source = open_->exchange(nullptr);
        try {
            removeRasterFiles(path_);
        } catch (...) {
            open_->exchange(source);  // it is as it was
            throw;
        }
        // Keeps lastRelease from deleting a second time, perhaps a new file under the same path.
        permanent_ = true;
        leaveWorkspace();
        dropBands();
    });
}

HRESULT RasterDataset::MakePermanentAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    // A permanent dataset answers with itself; name and format aren't looked at.
    if (permanent_) return give(dataset, Ref<IDataset>(this));
    return guarded([&] {
        const std::string path = targetPath(name, workspace), wanted = bstrToUtf8(format);
        const bool sameFolder = splitPath(path).folder == splitPath(path_).folder;
        if (path != path_) {
            // Another format needs a new file, another folder a copy, and the same folder just a
            // new name. In the first two cases the caller gets the new dataset, while this one
            // stays temporary and deletes its files at its end.
            if (wanted != file()->info()->format)
                return SaveAs(name, workspace ? workspace : workspace_.get(), format, dataset);
            if (!sameFolder) return Copy(name, workspace, dataset);
            const HRESULT renamed = Rename(name);
            // A refused name leaves the dataset temporary.
            if (renamed != S_OK) return renamed;
        }
        permanent_ = true;
        return give(dataset, Ref<IDataset>(this));
    });
}

HRESULT RasterDataset::SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                             IPropertySet* properties, IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    return guarded([&] {
        Ref<IRaster> all;
        // Going through the full raster makes the extent given to SetExtent count for the saved
        // file.
        check(CreateFullRaster(all.out()));
        check(all.query<ISaveAsImpl>()->SaveAsRasterDatasetEx(name, workspace, format, storage, properties, dataset));
        VARIANT_BOOL can = VARIANT_FALSE;
        const auto saved = queryAs<IMetadata>(*dataset);
        // The result code decides here: E_NOINTERFACE means that the workspace keeps no
        // descriptions.
        if (!saved || get_CanEditMetadata(&can) != S_OK) return;  // there is no description to take along
        Ref<IPropertySet> description;
        check(get_Metadata(description.out()));
        check(saved->put_Metadata(description.get()));
    });
}

// ---- what it is

HRESULT RasterDataset::get_Format(BSTR* format) {
    return guarded([&] { return give(format, file()->info()->format); });
}
HRESULT RasterDataset::get_SensorType(BSTR* type) {
    return guarded([&] {
        const auto metadata = file()->metadata("IMAGERY");
        const auto sensor = metadata.find("SATELLITEID");
        // A file that doesn't name its satellite gives an empty text, not an error.
        return give(type, sensor == metadata.end() ? std::string() : sensor->second);
    });
}
HRESULT RasterDataset::get_CompressionType(BSTR* type) {
    return guarded([&] { return give(type, file()->info()->compression); });
}
HRESULT RasterDataset::get_SpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return guarded([&] { return give(reference, newReference(referenceOf(*file()->info()))); });
}
HRESULT RasterDataset::get_Extent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return guarded([&] {
        const auto info = file()->info();
        // An extent from SetExtent hides that of the file; get_NativeExtent still tells the
        // latter.
        return give(extent, newEnvelope(extent_.value_or(info->grid().extent()), newReference(referenceOf(*info)).get()));
    });
}
HRESULT RasterDataset::get_NativeExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return guarded([&] {
        const auto info = file()->info();
        return give(extent, newEnvelope(info->grid().extent(), newReference(referenceOf(*info)).get()));
    });
}
HRESULT RasterDataset::AlterSpatialReference(ISpatialReference* reference) {
    if (!reference) return E_POINTER;
    return guarded([&] { file()->setReference(systemOf(reference)); });
}
HRESULT RasterDataset::AlterGeodataXform(IGeodataXform* xform) {
    if (!xform) return E_INVALIDARG;
    VARIANT_BOOL identity = VARIANT_FALSE;
    const HRESULT result = xform->get_IsIdentity(&identity);
    // A transformation that changes nothing is accepted without any work, and others aren't
    // supported.
    return result < 0 ? result : identity ? S_OK : E_NOTIMPL;
}
HRESULT RasterDataset::SetExtent(IEnvelope* extent, VARIANT_BOOL reset) {
    // The extent may be null when it is to be reset, because it isn't read then.
    if (!extent && !reset) return E_POINTER;
    return guarded([&] {
        if (!reset) GridGeometry::divided(boxOf(extent), 1, 1);  // raises when it is no area
        // Kept in this object and not written to the file. It affects get_Extent and
        // CreateFullRaster until it is reset or bind takes another file.
        extent_ = reset ? std::nullopt : std::optional(boxOf(extent));
    });
}
HRESULT RasterDataset::get_IsPixelToMapSimple(VARIANT_BOOL* simple) {
    return guarded([&] { return give(simple, file()->info()->isUpright()); });
}
HRESULT RasterDataset::get_IsEmpty(VARIANT_BOOL* empty) {
    if (!empty) return E_POINTER;
    *empty = VARIANT_FALSE;
    return guarded([&] {
        const auto info = file()->info();
        // A raster of a single cell counts as empty. Otherwise the answer is S_FALSE, with the
        // value left at false.
        return info->columns > 1 || info->rows > 1 ? S_FALSE : give(empty, true);
    });
}

HRESULT RasterDataset::CreateEmptyRaster(IRaster** raster) {
    if (!raster) return E_POINTER;
    return guarded([&] {
        file();
        return give(raster, create<IRaster>(classes::Raster));
    });
}
HRESULT RasterDataset::CreateDefaultRaster(IRaster** raster) {
    if (!raster) return E_POINTER;
    *raster = nullptr;
    return guarded([&] {
        file();
        const auto made = create<IRaster>(classes::Raster);
        check(made.query<IRasterBandCollection>()->AppendBands(this));
        return give(raster, made);
    });
}
// Over the extent that the dataset was given, in cells of the same size.
HRESULT RasterDataset::CreateFullRaster(IRaster** raster) {
    const HRESULT made = CreateDefaultRaster(raster);
    // Without an extent of its own the dataset gives the default raster as it is.
    if (made != S_OK || !extent_) return made;
    return guarded([&] {
        const GridGeometry cells = file()->info()->grid();
        const GridGeometry full = GridGeometry::fitted(*extent_, cells.cellWidth, cells.cellHeight);
        const auto properties = queryAs<IRasterProps>(*raster);
        check(properties->put_Width(full.columns));
        check(properties->put_Height(full.rows));
        // The extent of the fitted grid is put, not the given one, so that it agrees with the
        // columns and rows just set.
        check(properties->put_Extent(newEnvelope(full.extent()).get()));
    });
}

HRESULT RasterDataset::get_Metadata(IPropertySet** metadata) {
    if (!metadata) return E_POINTER;
    *metadata = nullptr;
    const auto keeper = workspace_.query<IWorkspaceMetadataImpl>();
    // Without a keeper this succeeds with null, so callers must look at the pointer; put_Metadata
    // fails with E_NOINTERFACE in the same case.
    return keeper ? keeper->GetMetadata(DatasetRaster, Bstr(path_), metadata) : S_OK;
}
HRESULT RasterDataset::put_Metadata(IPropertySet* metadata) {
    if (!metadata) return E_POINTER;
    const auto keeper = workspace_.query<IWorkspaceMetadataImpl>();
    return keeper ? keeper->PutMetadata(DatasetRaster, Bstr(path_), metadata) : E_NOINTERFACE;
}
HRESULT RasterDataset::get_CanEditMetadata(VARIANT_BOOL* can) {
    if (!can) return E_POINTER;
    *can = VARIANT_TRUE;
    const auto keeper = workspace_.query<IWorkspaceMetadataEditImpl>();
    return keeper ? keeper->CanEditMetadata(DatasetRaster, Bstr(path_), can) : E_NOINTERFACE;
}
HRESULT RasterDataset::get_NativeType(INativeType** type) {
    if (!type) return E_POINTER;
    *type = nullptr;
    const auto keeper = workspace_.query<IWorkspaceNativeTypeInfoImpl>();
    return keeper ? keeper->get_NativeType(DatasetRaster, Bstr(path_), type) : S_FALSE;
}

// ---- beside the file, and of it

HRESULT RasterDataset::Write() {
    return guarded([&] {
        const auto info = file()->info();
        const std::string target = worldFileOf(path_);
        // S_FALSE means that nothing was written, because the raster has no place on the map or
        // its path yields no name for a world file.
        if (!info->transform || target.empty()) return S_FALSE;
        const auto& t = *info->transform;
        // The last two are the middle of the upper left cell.
        const double lines[] = {t[1], t[4], t[2], t[5], t[0] + t[1] / 2 + t[2] / 2, t[3] + t[4] / 2 + t[5] / 2};
        std::string text;
        for (const double line : lines) text += numberText(line) + "\n";
        replaceFile(target, text);
        return S_OK;
    });
}

HRESULT RasterDataset::get_StatTime64(int32_t which, int64_t* time) {
    if (!time) return E_POINTER;
    struct stat facts;
    // 0 asks for the last access, 1 for the last change of the file's status, which isn't its
    // creation, and 2 for the last change of its content. Other numbers and a missing file give 0,
    // still with S_OK.
    const bool there = stat(path_.c_str(), &facts) == 0;
    *time = !there ? 0 : which == 0 ? facts.st_atime : which == 1 ? facts.st_ctime : which == 2 ? facts.st_mtime : 0;
    return S_OK;
}
HRESULT RasterDataset::get_StatTime(int32_t which, int32_t* time) {
    if (!time) return E_POINTER;
    int64_t wide = 0;
    get_StatTime64(which, &wide);
    *time = static_cast<int32_t>(wide);
    return S_OK;
}
HRESULT RasterDataset::get_StatSize64(int64_t* size) {
    if (!size) return E_POINTER;
    *size = 0;
    return guarded([&] {
        // Adds up the files that belong to the raster, not just the one at path_. One that can't
        // be read, perhaps because it has just vanished, is left out instead of failing the whole
        // sum.
        for (const std::string& one : filesOfRaster(path_)) {
            std::error_code none;
            const auto bytes = std::filesystem::is_regular_file(one, none) ? std::filesystem::file_size(one, none) : 0;
            if (!none) *size += static_cast<int64_t>(bytes);
        }
    });
}
HRESULT RasterDataset::get_StatSize(int32_t* size) {
    if (!size) return E_POINTER;
    // A size beyond 32 bits is cut to the largest number that fits, so 3 GB gives 2147483647 and
    // not a negative size.
    int64_t wide = 0;
    const HRESULT result = get_StatSize64(&wide);
    *size = static_cast<int32_t>(std::min<int64_t>(wide, INT32_MAX));
    return result;
}
HRESULT RasterDataset::get_StatMode(int32_t* mode) {
    // Adds 4 when this process may read the file and 2 when it may write it, so 6 is both and 0
    // neither, also for a missing file.
    return give(mode, (access(path_.c_str(), R_OK) == 0 ? 4 : 0) + (access(path_.c_str(), W_OK) == 0 ? 2 : 0));
}

// ---- bands

Ref<IRasterBand> RasterDataset::bandAt(size_t index) {
    // The index isn't checked here, so callers must do it. Foreign bands are returned as they were
    // added; an own band is made from its state, with a reference that keeps this dataset alive.
    const Member& member = bands_[index];
    return member.foreign ? member.foreign
                          : Ref<IRasterBand>(RasterBand::of(Ref<IRasterDataset2>(this), open_, member.own));
}
HRESULT RasterDataset::Item(int32_t index, IRasterBand** band) {
    if (!band) return E_POINTER;
    *band = nullptr;
    if (index < 0 || index >= static_cast<int32_t>(bands_.size())) return E_FAIL;
    return guarded([&] { return give(band, bandAt(static_cast<size_t>(index))); });
}
HRESULT RasterDataset::get_Count(int32_t* count) {
    return guarded([&] { return give(count, (file(), static_cast<int32_t>(bands_.size()))); });
}
HRESULT RasterDataset::Add(IRasterBand* band, int32_t index) {
    if (!band) return E_POINTER;
    return guarded([&] {
        file();
        // An index equal to the count is allowed and appends.
        if (index < 0 || index > static_cast<int32_t>(bands_.size()))
            fail(E_FAIL, "There is no such place among the bands.");
        // A band of this dataset holds it: it is kept by its state, or neither would ever end.
        const Ref<RasterBand> own = implementation<RasterBand>(band);
        // There is a state when the band works on this dataset's own holder. A band of another
        // dataset has none and is kept by reference.
        const std::shared_ptr<BandState> state = own ? own->stateIn(open_) : nullptr;
        if (state) state->attached = true;
        bands_.insert(bands_.begin() + index, state ? Member{state, nullptr} : Member{nullptr, Ref(band)});
    });
}
HRESULT RasterDataset::Remove(int32_t index) {
    return guarded([&] {
        file();
        if (index < 0 || index >= static_cast<int32_t>(bands_.size())) fail(E_FAIL, "There is no such band.");
        const std::shared_ptr<BandState> own = bands_[static_cast<size_t>(index)].own;
        bands_.erase(bands_.begin() + index);
        // The same band may have been added twice, so it stays attached as long as another entry
        // shares its state.
        if (own) own->attached = std::any_of(bands_.begin(), bands_.end(), [&](const Member& m) { return m.own == own; });
    });
}
HRESULT RasterDataset::Clear() {
    return guarded([&] {
        file();
        dropBands();
    });
}
HRESULT RasterDataset::get_BandIndex(BSTR name, int32_t* index) {
    if (!index) return E_POINTER;
    *index = -1;
    return guarded([&] {
        // The first band with exactly this name wins, with upper and lower case kept apart.
        // Without a match the index stays -1 and the result is S_FALSE.
        for (size_t i = 0; i < bands_.size(); ++i) {
            Bstr own;
            check(bandAt(i)->get_BandName(own.out()));
            if (own.str() == bstrToUtf8(name)) return give(index, static_cast<int32_t>(i));
        }
        return S_FALSE;
    });
}
HRESULT RasterDataset::AppendBands(IRasterBandCollection* bands) {
    if (!bands) return E_POINTER;
    return guarded([&] {
        // The count is taken once, so appending a collection to itself ends after doubling it. If
        // a band fails, those before it stay.
        int32_t count = 0;
        check(bands->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IRasterBand> band;
            check(bands->Item(i, band.out()));
            check(AppendBand(band.get()));
        }
    });
}

HRESULT RasterDataset::get_Present(VARIANT_BOOL* present) {
    if (!present) return E_POINTER;
    return guarded([&] {
        const auto info = file()->info();
        // Present means that all bands of the file have pyramids. The test for no bands is needed,
        // because all_of is true for an empty list.
        return give(present,
                    !info->bands.empty() && std::all_of(info->bands.begin(), info->bands.end(),
                                                        [](const BandInfo& band) { return !band.pyramids.empty(); }));
    });
}
HRESULT RasterDataset::get_Levels(int32_t* levels) {
    return guarded([&] {
        Ref<IRasterBand> first;
        // Pyramid questions go to the first band; a dataset whose bands were all removed answers
        // E_FAIL.
        check(Item(0, first.out()));
        return first.query<IRasterPyramid>()->get_Levels(levels);
    });
}
HRESULT RasterDataset::get_CoarsestCellSize(IPnt** size) {
    return guarded([&] {
        Ref<IRasterBand> first;
        check(Item(0, first.out()));
        return first.query<IRasterPyramid>()->get_CoarsestCellSize(size);
    });
}
HRESULT RasterDataset::Create() {
    return guarded([&] {
        Ref<IRasterBand> first;  // the pyramids of a file are built for all of its bands
        check(Item(0, first.out()));
        return first.query<IRasterPyramid>()->Create();
    });
}

// ---- blocks and key properties

BlockLayout RasterDataset::layout() {
    const auto info = file()->info();
    BlockLayout layout;
    layout.grid = info->grid();
    layout.reference = info->reference;
    layout.type = info->type();
    layout.bands = static_cast<int32_t>(info->bands.size());
    // Block size, levels and the value for no data are taken from the first band and stand for
    // all, so without bands they keep their defaults.
    if (info->bands.empty()) return layout;
    layout.blockWidth = info->bands[0].blockWidth, layout.blockHeight = info->bands[0].blockHeight;
    layout.levels = static_cast<int32_t>(info->bands[0].pyramids.size());
    if (info->bands[0].noData) layout.noData = Variant(*info->bands[0].noData);
    return layout;
}
void RasterDataset::readBlock(const BlockLayout& layout, int32_t level, int32_t x, int32_t y, int32_t band,
                              IPixelBlock* block) {
    // A cell of a level covers 2^level cells of the file on each axis. At level 2 the step is 4,
    // so a block of 256 x 256 at 10, 20 reads 1024 x 1024 cells from 40, 80.
    const double step = static_cast<double>(int64_t{1} << level);
    const std::vector<Plane> planes = planesOf(block);
    // A negative band means all of them, starting with the first. Planes that the block has beyond
    // that are left untouched.
    const int32_t first = std::max(band, 0), count = band < 0 ? layout.bands : 1;
    for (int32_t i = 0; i < count && i < static_cast<int32_t>(planes.size()); ++i) {
        const Plane& plane = planes[static_cast<size_t>(i)];
        file()->read(first + i + 1, {x * step, y * step, plane.width * step, plane.height * step}, plane);
    }
}
void RasterDataset::writeBlock(int32_t x, int32_t y, int32_t band, IPixelBlock* block) {
    const auto info = file()->info();
    const std::vector<Plane> planes = planesOf(block);
    // Writes at full resolution, without a level. One chosen band takes the first plane; a
    // negative number takes as many planes as the block and the file both have.
    const size_t count = std::min(planes.size(), band < 0 ? info->bands.size() : 1);
    writeInside(*file(), std::max(band, 0) + 1, x, y, std::span(planes).first(count));
}

HRESULT RasterDataset::GetBandProperty(BSTR name, int32_t band, VARIANT* value) {
    if (!value) return E_POINTER;
    *value = {};
    return guarded([&] {
        // Bands count from 0 here and from 1 in the file, so band 0 asks for number 1. The other
        // methods for properties shift it the same way.
        const auto all = file()->metadata("", band + 1);
        const auto found = all.find(bstrToUtf8(name));
        // An unknown name is an error, and the value stays empty.
        if (found == all.end()) return E_FAIL;
        *value = Variant(found->second).detach();
        return S_OK;
    });
}
HRESULT RasterDataset::SetBandProperty(BSTR name, int32_t band, VARIANT value) {
    // Properties are kept as text, so a number that is set comes back as text from
    // GetBandProperty.
    return guarded([&] { file()->setMetadata(bstrToUtf8(name), Variant(value).text(), band + 1); });
}
HRESULT RasterDataset::RemoveBandProperty(BSTR name, int32_t band) {
    // No value, unlike an empty one, takes the entry away.
    return guarded([&] { file()->setMetadata(bstrToUtf8(name), std::nullopt, band + 1); });
}
HRESULT RasterDataset::GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) {
    if (!names || !values) return E_POINTER;
    return guarded([&] {
        // Names and values are filled side by side, so an index means the same property in both.
        // They are handed out after the loop, so a failure within it gives the caller neither.
        const Ref<IStringArray> allNames = newStringArray();
        const auto allValues = create<IVariantArray>(classes::VariantArray);
        for (const auto& [name, value] : file()->metadata("", band + 1)) {
            check(allNames->Add(Bstr(name)));
            check(allValues->Add(Variant(value)));
        }
        give(names, allNames);
        return give(values, allValues);
    });
}

}  // namespace vexa
