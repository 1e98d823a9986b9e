/*
 * Implements a raster dataset over a shared RasterSource: opening and closing it, its names, its
 * place on the map and the rasters made from it. Opening a file and taking over another dataset
 * both end in bind, which swaps source, path and bands in a fixed order and enters the dataset in
 * its workspace's list of open ones. Close keeps the path, so that Reopen can open the same file.
 * One mutex for the whole process guards the entries in workspaces; listing_ guards path, name and
 * bands, and placing_ the cached transform and the layout that revision last saw.
 */
#include "dataset/raster_dataset.h"

#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/core/record.h"
#include "platform/geometry/extent_through.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/slices/variable_path.h"
#include "platform/raster_store/value_scale.h"
#include "raster/synchronize_description.h"
#include "xform/file_place.h"
#include "xform/transform_chain.h"

namespace vexa {

REGISTER_CLASS(RasterDataset);

namespace {

constexpr auto openFailed = static_cast<HRESULT>(0x80048018);

// The name of a file within its workspace; empty when it lies elsewhere.
std::string nameIn(IWorkspace* workspace, const std::string& path) {
    if (!workspace) return "";
    Bstr folder;
    check(workspace->get_PathName(folder.out()));
    const std::string start = joinPath(folder.str(), ""), file = ExtractFileName(path);
    // The folder is cut out of the middle of the path, so the name of a part keeps what stands
    // around its file. With the start /data/ and the file /data/a.nc, the path
    // NETCDF:"/data/a.nc":t becomes NETCDF:"a.nc":t.
    return file.starts_with(start) ? std::string(path).erase(path.find(file), start.size()) : "";
}

}  // namespace

// Guards the entries of open datasets in their workspaces. It must be recursive, as innerRelease
// holds it while leaveWorkspace locks it again. enterWorkspace calls ownPath under it, so it comes
// before listing_: code that holds listing_ must not lock it.
std::recursive_mutex& openDatasets() {
    static std::recursive_mutex mutex;
    return mutex;
}

std::shared_ptr<RasterSource> RasterDataset::openFile(const std::string& path) {
    try {
        return RasterSource::open(path);
    } catch (const Failure& failure) {
        // Callers get one error code for whatever went wrong, with the text of the cause or, when
        // that is empty, the general message for the code.
        fail(openFailed, failure.text().empty() ? errorMessage(openFailed) : failure.text());
    }
}

RasterDataset::RasterDataset() { AddConnectionPoint(IRasterDataManagementEvents::iid); }

// ---- opening and closing

void RasterDataset::bind(std::shared_ptr<RasterSource> source, const std::string& path, IWorkspace* workspace) {
    // This must come before take, because the entry is removed by the old path.
    leaveWorkspace();
    // A computed raster gets a new name each time it is computed. Its bands go on with the new one, as others may be
    // reading them.
    const bool goesOn = isComputedRaster(ownPath()) && isComputedRaster(path) && hasBandsOf(*source);
    if (!goesOn) dropBands();
    take(path, nameInFolder(path));  // others may have opened it by another name
    openDataset_->exchange(std::move(source));
    // Compares the new source with the layout seen before, so that a change is counted now and not
    // at some later call.
    revision();
    if (workspace_.get() != workspace) workspace_ = Ref(workspace);
    if (extent_) extent_.reset();
    permanent_ = true;  // a temporary dataset that is given another file must not delete that file
    // The numbers of the bands come from the new source, so this has to follow the exchange.
    // Entering the workspace comes last, as it registers the new path.
    if (!goesOn) makeBands();
    enterWorkspace();
}

std::string RasterDataset::ownPath() const {
    const std::lock_guard lock(listing_);
    return path_;
}
std::string RasterDataset::ownName() const {
    const std::lock_guard lock(listing_);
    return name_;
}
void RasterDataset::take(const std::string& path, const std::string& name) {
    const std::lock_guard lock(listing_);
    path_ = path;
    name_ = name;
}
RasterDataset::Members RasterDataset::bandList() const {
    // The caller shares the list as it is now. Since put replaces the whole list and doesn't edit
    // it, a caller can go through its copy of the pointer without the lock, even while the bands
    // are exchanged.
    const std::lock_guard lock(listing_);
    return bands_;
}
void RasterDataset::put(std::vector<Member> bands) {
    auto next = std::make_shared<const std::vector<Member>>(std::move(bands));
    const std::lock_guard lock(listing_);
    bands_.swap(next);  // the old bands are released after the lock
}

bool RasterDataset::hasBandsOf(const RasterSource& source) const {
    const Members all = bandList();
    int32_t number = 0;
    // True when there are equally many bands and they are numbered 1, 2, 3 and so on in the order
    // of the list. A member without a state of its own makes it false.
    return all->size() == source.info()->bands.size() && std::ranges::all_of(*all, [&](const Member& one) {
               return one.ownState && one.ownState->number == ++number;
           });
}
void RasterDataset::makeBands() {
    std::vector<Member> all(file()->info()->bands.size());
    for (size_t i = 0; i < all.size(); ++i) {
        // Each band gets a fresh state, so band objects that still hold a dropped one aren't
        // attached again by this.
        all[i].ownState = std::make_shared<BandState>();
        all[i].ownState->number = static_cast<int32_t>(i + 1);
    }
    put(std::move(all));
}
void RasterDataset::dropBands() {
    // The state can be shared with band objects that outlive the list, and the flag tells them
    // that they no longer belong to it. The loop's own pointer keeps the list alive until the end.
    for (const Members all = bandList(); const Member& member : *all)
        if (member.ownState) member.ownState->isAttached = false;
    put({});
}

void RasterDataset::enterWorkspace() {
    const std::lock_guard lock(openDatasets());
    const auto place = workspace_.query<IRasterWorkspaceImpl>();
    if (!place || !isRegistered_ || isEntered_) return;
    // S_OK: another object is already registered for this file, and stays.
    isEntered_ = place->RegisterOpenDataset(Bstr(ownPath()), static_cast<IDataset*>(this)) == S_FALSE;
}
void RasterDataset::leaveWorkspace() {
    const std::lock_guard lock(openDatasets());
    // The flag is set just when this object's own registration was accepted, so the entry of
    // another object for the same file stays. Clearing it at once makes a second call do nothing.
    if (!std::exchange(isEntered_, false)) return;
    if (const auto place = workspace_.query<IRasterWorkspaceImpl>()) place->UnregisterOpenDataset(Bstr(ownPath()));
}

uint64_t RasterDataset::revision() {
    const auto source = openDataset_->isOpen() ? file() : nullptr;
    const auto shape = source ? source->shape() : nullptr;
    {
        const std::lock_guard lock(placing_);
        // The same shape object means that nothing has changed, which spares the comparison below.
        // A closed dataset keeps its last revision.
        if (!shape || shape == lay_) return movedAt_;
    }
    const auto info = source->info();
    std::vector<Colors> colors;
    // Bands are numbered from 1, and the number is the count of colors gathered so far plus one. A
    // band without colors therefore adds an empty entry, or the bands after it would be read by
    // wrong numbers.
    for (const BandInfo& band : info->bands)
        colors.push_back(band.hasColors ? source->colors(static_cast<int32_t>(colors.size() + 1)) : Colors());
    const std::lock_guard lock(placing_);
    // infoThen_ is set together with lay_, so it may be read once lay_ is known not to be null.
    const bool isSame = lay_ && shape->grid == lay_->grid && shape->reference == lay_->reference &&
                        shape->bands == lay_->bands && colors == colorsThen_ && haveSameScales(*info, *infoThen_);
    // The first layout is merely recorded; the revision moves when a later one differs in grid,
    // reference, bands, colors or scales. A new shape object with equal contents leaves it as it
    // was.
    if (lay_ && !isSame) movedAt_ = nextArgumentsRevision();
    lay_ = shape;
    infoThen_ = info;
    colorsThen_ = std::move(colors);
    return movedAt_;
}

bool RasterDataset::isCurrent() {
    if (!openDataset_->isOpen()) return true;  // unknown until it is opened again
    try {
        // The dataset is current as long as opening its path gives the very source that it holds.
        // Otherwise it leaves the workspace, so that it isn't found there as the open dataset for
        // this file.
        if (RasterSource::open(ownPath()) == file()) return true;
    } catch (const Failure&) {}  // opening it anew raises the error
    leaveWorkspace();
    return false;
}

// Removes the dataset from the list of open ones before its last reference is released, so that nobody can find it
// while it ends.
ULONG RasterDataset::innerRelease() {
    {
        // The count is tested and lowered under one lock. If two holders release at the same time,
        // the second waits, then sees a count of 1 and takes the dataset off the list.
        const std::lock_guard lock(openDatasets());
        if (references() > 1) return ObjectBase::innerRelease();
        leaveWorkspace();
    }
    // The object may end in this call, so it runs after the lock is given back.
    return ObjectBase::innerRelease();
}
void RasterDataset::lastRelease() {
    if (!permanent_ && !ownPath().empty()) Delete();  // also if it was closed before
}

HRESULT RasterDataset::OpenFromFile(BSTR path) {
    return guarded([&] {
        const std::string requestedName = fromAnyFolder(rasterNamed(bstrToUtf8(path)));
        if (datasetClass(requestedName) != clsid)
            fail(openFailed, requestedName + " is no file of pixels. IRasterWorkspace::OpenRasterDataset opens it.");
        const bool isPart = IsSubDataset(requestedName);
        const std::string file = isPart ? ExtractFileName(requestedName) : requestedName;
        // The file is opened before anything of this dataset changes, so a failure leaves it with
        // its former file.
        std::shared_ptr<RasterSource> source = openFile(requestedName);
        Ref<IWorkspace> workspace = workspace_;
        // The present workspace is kept if the file lies in it or has a whole name. Otherwise one
        // is opened for the folder of the file; for a part, that is the folder of the file around
        // it.
        if (!workspace || (!isWholeName(file) && nameIn(workspace.get(), file).empty()))
            check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                      ->OpenFromFile(Bstr(splitPath(file).folder), 0, workspace.out()));
        bind(std::move(source), requestedName, workspace.get());
    });
}

HRESULT RasterDataset::Init(IRasterDataset* inner, IWorkspace* workspace) {
    if (!inner) return E_INVALIDARG;
    return guarded([&] {
        const Ref<RasterDataset> other = implementation<RasterDataset>(inner);
        if (!other) fail(E_NOINTERFACE, "The object is no raster dataset of this library, so it can't be taken over.");
        // Both datasets then share one source, and the file isn't opened again. The workspace may
        // be null, in which case the dataset isn't registered anywhere.
        bind(other->file(), other->ownPath(), workspace);
    });
}

HRESULT RasterDataset::Close() {
    // Listeners hear of this while the source is still in place.
    fireEvent("CLOSE");
    return guarded([&] {
        const std::shared_ptr<RasterSource> source = openDataset_->exchange(nullptr);
        // The bands of a computed raster stay, for when it is computed again.
        if (!isComputedRaster(ownPath())) dropBands();
        // The local pointer keeps the source alive until its changes are written, though the
        // dataset has already let go of it.
        if (source) source->flush();
    });
}
HRESULT RasterDataset::Reopen() {
    if (openDataset_->isOpen()) return S_OK;
    return guarded([&] {
        openDataset_->exchange(openFile(ownPath()));
        // Close leaves the bands of a computed raster, and they go on if they still match the
        // source. For other rasters the list is empty by now and is made anew.
        if (!hasBandsOf(*file())) makeBands();
        enterWorkspace();
        fireEvent("REOPEN");
    });
}

void RasterDataset::fireEvent(std::string_view name, const Variant& value) {
    const Bstr text(name);
    fire<IRasterDataManagementEvents>([&](IRasterDataManagementEvents& sink) { sink.OnEvent(text, value); });
}
void RasterDataset::fireEvent(std::string_view name) {
    // The event carries the dataset itself. The cast picks one of its interfaces, as the way to
    // IUnknown would otherwise be ambiguous.
    fireEvent(name, Variant(queryAs<IUnknown>(static_cast<IDataset*>(this))));
}

// ---- names and places

HRESULT RasterDataset::get_FullName(IName** fullName) {
    return guarded(fullName, [&] {
        if (!workspace_) fail(E_FAIL, "The dataset belongs to no workspace.");
        const auto datasetName = create<IDatasetName>(classes::RasterDatasetName);
        Ref<IName> place;
        Bstr folder;
        std::string name = nameIn(workspace_.get(), ownPath());
        if (name.empty()) name = ownPath();  // rasters that aren't on the disk
        check(workspace_.query<IDataset>()->get_FullName(place.out()));
        check(workspace_->get_PathName(folder.out()));
        check(datasetName->put_Name(Bstr(name)));
        check(datasetName->put_Category(Bstr(messageText(message::rasterDataset))));
        check(datasetName->putref_WorkspaceName(place.query<IWorkspaceName>().get()));
        const auto full = datasetName.query<IName>();
        // For a.tif in the workspace /data this gives "RASTER: Workspace = /data; RasterDataset =
        // a.tif;".
        check(full->put_NameString(Bstr("RASTER: Workspace = " + folder.str() + "; RasterDataset = " + name + ";")));
        return give(fullName, full);
    });
}
HRESULT RasterDataset::put_DisplayName(BSTR name) { return keep(displayName_, name); }
HRESULT RasterDataset::get_Category(BSTR* category) { return give(category, messageText(message::rasterDataset)); }
HRESULT RasterDataset::get_Subsets(IEnumDataset** subsets) {
    if (!subsets) return E_POINTER;
    return guarded([&] {
        // The result isn't used; the call lets a failure to get the file end the method before a
        // collection is made.
        file();
        const auto all = create<IRasterBands>(classes::RasterBands);
        check(all->Init(this));
        return give(subsets, all.query<IEnumDataset>());
    });
}
HRESULT RasterDataset::get_Workspace(IWorkspace** workspace) {
    if (workspace_) return give(workspace, workspace_);
    if (!workspace) return E_POINTER;
    *workspace = nullptr;
    return E_FAIL;
}
HRESULT RasterDataset::get_PropertySet(IPropertySet** properties) {
    if (!properties) return E_POINTER;
    return guarded([&] {
        file();
        VARIANT_BOOL hasTable = VARIANT_FALSE;
        // Just a dataset with a single band is asked for a table; with more bands HAS_TABLE is 0.
        // True is stored as -1, the value of VARIANT_TRUE.
        if (bandList()->size() == 1) check(bandAt(0)->HasTable(&hasTable));
        const Ref<IPropertySet> set = newPropertySet();
        setProperty(set.get(), "KIND", "IMAGE");
        setProperty(set.get(), "BAND_COUNT", static_cast<int32_t>(bandList()->size()));
        setProperty(set.get(), "HAS_TABLE", static_cast<int16_t>(hasTable));
        return give(properties, set);
    });
}

// ---- properties of the dataset

HRESULT RasterDataset::get_Format(BSTR* format) {
    return guarded([&] { return give(format, file()->info()->format); });
}
HRESULT RasterDataset::get_SensorType(BSTR* type) {
    return guarded([&] {
        const auto told = [&](const char* domain, const char* name) {
            const auto metadata = file()->metadata(domain);
            const auto sensor = metadata.find(name);
            return sensor == metadata.end() ? std::string() : sensor->second;
        };
        const std::string driver = file()->info()->driver;
        // Products of these four drivers keep the name under an item of their own, and other
        // formats are asked for the general one. A DIMAP file without MISSION gives an empty text
        // and isn't looked up under IMAGERY.
        for (const auto& [product, name] : {std::pair("SAFE", "MISSION_ID"),
                                            {"SENTINEL2", "DATATAKE_1_SPACECRAFT_NAME"},
                                            {"DIMAP", "MISSION"},
                                            {"RS2", "SATELLITE_IDENTIFIER"}})
            if (driver == product) return give(type, told("", name));
        return give(type, told("IMAGERY", "SATELLITEID"));
    });
}
HRESULT RasterDataset::get_CompressionType(BSTR* type) {
    return guarded([&] { return give(type, file()->info()->compression); });
}
Ref<IGeodataXform> RasterDataset::xform() {
    const std::lock_guard lock(placing_);
    // The transform is built again when the source hands out another info object.
    // AlterGeodataXform sets placedInfo_ to null to force this. A null result means that the grid
    // alone places the pixels.
    if (auto info = file()->info(); info != placedInfo_) {
        xform_ = xformOfFile(*info);
        placedInfo_ = std::move(info);
    }
    return xform_;
}

HRESULT RasterDataset::get_GeodataXform(IGeodataXform** xform) {
    if (!xform) return E_POINTER;
    // Callers get a copy, so that they can't change the dataset's own transform.
    return guarded([&] { return give(xform, copyOf(this->xform())); });
}
HRESULT RasterDataset::get_SpatialReference(ISpatialReference** reference) {
    return guarded(reference, [&] {
        file()->follow();
        return xform() ? xform()->get_SpatialReference(reference) : get_NativeSpatialReference(reference);
    });
}
HRESULT RasterDataset::get_NativeSpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return guarded([&] { return give(reference, newReference(file()->info()->gridReference())); });
}
HRESULT RasterDataset::get_Extent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return guarded([&] {
        Ref<ISpatialReference> reference;
        check(get_SpatialReference(reference.out()));
        // An extent given by SetExtent is taken as it is, since it is already in map coordinates.
        // Just the extent of the grid goes through the transform.
        Box2 box = extent_.value_or(file()->info()->grid().extent());
        if (xform() && !extent_) box = extentThrough(*xform(), box);
        return give(extent, newEnvelope(box, reference.get()));
    });
}
HRESULT RasterDataset::get_NativeExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return guarded([&] {
        const auto info = file()->info();
        return give(extent, newEnvelope(info->grid().extent(), newReference(info->gridReference()).get()));
    });
}
// Whether a transform can be stored in files beside the raster.
HRESULT RasterDataset::get_CanAlterGeodataXform(VARIANT_BOOL* can) {
    return give(can, !isComputedRaster(ownPath()) && !isWholeName(ownPath()));
}
HRESULT RasterDataset::AlterSpatialReference(ISpatialReference* reference) {
    if (!reference) return E_POINTER;
    return guarded([&] {
        // GDAL can't store a reference for a part of a file. A stored transform has a reference of its own.
        if (!storedXform(*file()->info()) && !IsSubDataset(ownPath())) return file()->setReference(systemOf(reference));
        // Only the reference is replaced; coordinates aren't converted. The change is made to a
        // copy, so the dataset's own transform stays as it was if storing fails.
        const Ref<IGeodataXform> changed = xform() ? copyOf(xform()) : affineXform({}, reference);
        check(changed->putref_SpatialReference(reference));
        check(AlterGeodataXform(changed.get()));
    });
}
// The transform is stored in a file beside the raster; the pixels stay as they are.
HRESULT RasterDataset::AlterGeodataXform(IGeodataXform* xform) {
    if (!xform) return E_INVALIDARG;
    return guarded([&] {
        if (isComputedRaster(ownPath())) fail(E_NOTIMPL, "A computed raster lies where its sources do.");
        const auto info = file()->info();
        // An identity transform changes nothing unless the file has a transform of its own, so in
        // that case null is passed on in its place.
        const bool needless = queryAs<IIdentityXform>(xform) && !ownTransform(*info);
        storeXform(*info, needless ? nullptr : xform);
        const std::lock_guard lock(placing_);
        placedInfo_ = nullptr;
    });
}
HRESULT RasterDataset::SetExtent(IEnvelope* extent, VARIANT_BOOL reset) {
    if (!extent && !reset) return E_POINTER;
    return guarded([&] {
        // Called for its check alone, before extent_ changes, so a refused extent leaves the
        // former one. The extent is kept in this object and isn't written to the file; bind drops
        // it.
        if (!reset) GridGeometry::divided(boxOf(extent), 1, 1);  // raises for an extent without area
        extent_ = reset ? std::nullopt : std::optional(boxOf(extent));
    });
}
HRESULT RasterDataset::get_IsPixelToMapSimple(VARIANT_BOOL* simple) {
    return guarded([&] { return give(simple, file()->info()->isUpright() && !xform()); });
}
HRESULT RasterDataset::get_IsEmpty(VARIANT_BOOL* empty) {
    return guarded(empty, [&] {
        const auto info = file()->info();
        // A single pixel counts as empty, as does a dataset without bands, while 1 by 2 pixels
        // don't. A dataset that isn't empty answers S_FALSE.
        return !bandList()->empty() && (info->columns > 1 || info->rows > 1) ? S_FALSE : give(empty, true);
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
    return guarded(raster, [&] {
        file()->follow();
        const auto made = create<IRaster>(classes::Raster);
        check(made.query<IRasterBandCollection>()->AppendBands(this));
        return give(raster, made);
    });
}
// A raster over the extent that the dataset was given, with cells of the same size.
HRESULT RasterDataset::CreateFullRaster(IRaster** raster) {
    const HRESULT made = CreateDefaultRaster(raster);
    // Without a given extent the default raster is the result. Otherwise its grid is replaced:
    // with cells of 10 by 10, an extent of 100 by 50 takes 10 columns and 5 rows.
    if (made != S_OK || !extent_) return made;
    return guarded([&] {
        const GridGeometry cells = file()->info()->grid();
        const GridGeometry full = GridGeometry::fitted(*extent_, cells.cellWidth, cells.cellHeight);
        setGrid(*raster, full);
    });
}

// The raster that a mosaic or a function computes is named anew each time, so that the description belongs to the dataset
// around it.
RasterDataset::DescribedData RasterDataset::describedData() {
    Bstr name(ownPath());
    // The outer object is asked, as this dataset may be wrapped by another one, whose name stays
    // the same when the raster is computed again.
    if (isComputedRaster(ownPath())) check(queryAs<IRasterDataset2>(outerObject())->get_CompleteName(name.out()));
    return {DatasetRaster, name.str()};
}
HRESULT RasterDataset::Synchronize(int32_t action, int32_t value) {
    return guarded([&] {
        std::vector<Ref<IRasterBand>> bands;
        // The references in the vector keep the band objects alive until the description is
        // synchronized.
        for (size_t i = 0; i < bandList()->size(); ++i) bands.push_back(bandAt(i));
        return synchronizeDescription(queryAs<IRasterDataset2>(outerObject()).get(), bands, action, value);
    });
}

}  // namespace vexa
