// A folder as a workspace of rasters: it finds, opens and creates datasets and stores their descriptions. A dataset is
// opened once: further callers get the same object as long as it lives.
#include <vexa/globe_raster.h>
#include <vexa/pixel_access.h>
#include <vexa/raster_dataset.h>

#include "dataset/elements/workspace_elements.h"
#include "dataset/enum_raster_dataset.h"
#include "dataset/empty_raster.h"
#include "dataset/raster_dataset.h"
#include "dataset/workspace_names.h"
#include "dataset/workspace_parts.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/containers.h"
#include "platform/core/enumerator.h"
#include "platform/core/file.h"
#include "platform/core/memoizer.h"
#include "platform/core/messages.h"
#include "platform/core/metadata_set.h"
#include "platform/core/path.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/created_rasters.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/holes/new_raster.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/slices/variable_path.h"
#include "platform/raster_store/waiting_edits.h"
#include "raster/storage_options.h"

#include <sys/stat.h>

#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>

namespace vexa {
namespace {

// These codes have the top bit set, so as HRESULT they are negative. A test such as `made < 0` in
// CreateWorkspaceFolder therefore treats them as failures.
constexpr HRESULT alreadyConnected = static_cast<HRESULT>(0x80040252), noPermission = static_cast<HRESULT>(0x80048007),
                  notCreated = static_cast<HRESULT>(0x80048017);

// IDataset and IWorkspace both declare `get_Type`, with different meanings, so each is implemented in a struct of its
// own.
struct DatasetFace : IDataset {
    OBJECT_PART(IDataset);
    HRESULT get_Type(vexaDatasetType* type) final { return give(type, DatasetContainer); }
};
struct WorkspaceFace : IWorkspace {
    OBJECT_PART(IWorkspace);
    HRESULT get_Type(int32_t* type) final { return give(type, 0); }  // a workspace in the file system
};

// The names of datasets that threads are opening at this moment.
class OpeningNames {
public:
    // Holds one name for as long as the object lives. Another thread that asks for the same name
    // waits in the constructor until the holder is destroyed. A thread that already holds a name
    // must not ask for it again, as it would wait for itself.
    class Turn {
    public:
        Turn(OpeningNames& all, const std::string& name) : openingNames_(all), name_(name) {
            std::unique_lock lock(openingNames_.mutex_);
            // The predicate does the claiming itself: insert reports true only if the name wasn't
            // in the set. Test and entry thus happen in one step under the mutex, and two threads
            // can't both win the same name.
            openingNames_.endSignal_.wait(lock, [&] { return openingNames_.names_.insert(name_).second; });
        }
        ~Turn() {
            const std::lock_guard lock(openingNames_.mutex_);
            openingNames_.names_.erase(name_);
            // Threads waiting for different names share this one signal, so all are woken. Waking
            // a single one might pick a thread whose name is still taken, while the right one
            // sleeps on.
            openingNames_.endSignal_.notify_all();
        }
        // A copy would erase the name a second time, possibly while another thread holds it.
        Turn(const Turn&) = delete;

    private:
        OpeningNames& openingNames_;
        // A copy, since the destructor still needs the name when the caller's string may be gone.
        const std::string name_;
    };

private:
    std::mutex mutex_;
    std::condition_variable endSignal_;
    std::set<std::string> names_;
};

// The connection properties give the folder in path_, and names passed to the other methods are
// resolved against it by fullName. OpenRasterDataset is the centre: bands, new rasters and the
// synchronizing of descriptions all go through it, so they meet the same cache and the same table
// of open datasets. Descriptions take one of two ways: those of a part of a file go into the
// file's companion, the others into an XML file chosen by descriptionPath.
class RasterWorkspace final
    : public Object<RasterWorkspace, WorkspaceFace, DatasetFace, IWorkspaceConnection, IRasterWorkspace,
                    IRasterWorkspace2, IRasterWorkspace3, IRasterWorkspace4, IRasterWorkspaceImpl,
                    IWorkspaceMetadataImpl, IWorkspaceMetadataEditImpl, IWorkspaceNativeTypeInfoImpl,
                    WorkspaceProperties, WorkspaceEvents, WorkspaceNames, WorkspaceElements> {
public:
    static constexpr Guid clsid = classes::RasterWorkspace;
    static constexpr auto className = "RasterWorkspace";
    static constexpr bool raisesErrors = true;

    // ---- IWorkspace
    HRESULT get_ConnectionProperties(IPropertySet** properties) override {
        if (!properties) return E_POINTER;
        // The caller gets a copy, so changes to it don't reach the workspace's own properties.
        // Before any properties are set the call fails.
        return guarded([&] { return properties_ ? give(properties, copyOf(properties_)) : E_FAIL; });
    }
    HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) override { return give(factory, factory_); }
    HRESULT get_Datasets(vexaDatasetType type, IEnumDataset** datasets) override {
        return guarded(datasets, [&] {
            if (!isConnected_) fail(E_FAIL, "The workspace isn't connected.");
            // The comma drops the result of give: the caller gets an enumerator without datasets,
            // and S_FALSE tells that this kind isn't offered. Mosaic datasets are held back only
            // here; get_DatasetNames leaves that to holds alone.
            if (type == DatasetMosaic || !holds(type)) return give(datasets, enumerate<IEnumDataset>()), S_FALSE;
            return give(datasets, enumerateDatasets(this, datasetsOfFolder(path_, type)).query<IEnumDataset>());
        });
    }
    HRESULT get_DatasetNames(vexaDatasetType type, IEnumDatasetName** names) override {
        return guarded(names, [&] {
            if (!holds(type)) return give(names, enumerate<IEnumDatasetName>()), S_FALSE;
            return give(names, enumerateDatasets(this, datasetsOfFolder(path_, type)));
        });
    }
    HRESULT get_PathName(BSTR* path) override { return give(path, path_); }
    HRESULT IsDirectory(VARIANT_BOOL* is) override {
        // An unconnected workspace gives E_FAIL instead of an answer. One connected to a URL or a
        // .qstac file succeeds with false.
        return !is ? E_POINTER : !isConnected_ ? E_FAIL : give(is, isFolder(path_));
    }
    HRESULT Exists(VARIANT_BOOL* exists) override { return give(exists, isFolder(path_) || IsDatasetURL(path_)); }
    HRESULT ExecuteSQL(BSTR) override { return E_NOTIMPL; }

    // ---- IWorkspaceConnection
    HRESULT Connect() override {
        if (isConnected_) return alreadyConnected;
        // A .qstac file names a web catalog whose items the workspace opens.
        isConnected_ = isFolder(path_) || IsDatasetURL(path_) || hasExtension(path_, ".qstac");
        return isConnected_ ? S_OK : E_FAIL;
    }
    // Makes only the last folder of the path, so its parent must exist. If the folder is there
    // already, the method returns before Connect and leaves isConnected_ as it was.
    HRESULT CreateAndConnect() override {
        if (isFolder(path_)) return S_OK;
        return guarded([&] {
            std::error_code error;
            std::filesystem::create_directory(path_, error);
            // Missing permission has a code of its own, so it is tested before the general case,
            // which would otherwise turn it into E_FAIL.
            if (error == std::errc::permission_denied) fail(noPermission, messageText(message::noPermission));
            if (error) fail(E_FAIL, path_ + " can't be made: " + error.message() + ".");
            return Connect();
        });
    }
    HRESULT Disconnect() override { return isConnected_ = false, S_OK; }
    HRESULT get_IsConnected(VARIANT_BOOL* connected) override { return give(connected, isConnected_); }
    HRESULT IsSameConnection(IPropertySet* other, VARIANT_BOOL* same) override {
        if (!other || !same) return E_POINTER;
        *same = VARIANT_FALSE;
        const auto own = properties_.query<IPropertySet2>();
        // A workspace without properties equals no other: the answer stays false, and the call
        // still succeeds.
        return own ? own->IsEqual(other, same) : S_OK;
    }
    // Sets the folder, so it must come before Connect and is refused while connected. The members
    // are assigned only after the checks and the copying have succeeded; a failure there leaves
    // the old folder and properties in use.
    HRESULT putref_ConnectionProperties(IPropertySet* properties) override {
        if (!properties) return E_POINTER;
        if (isConnected_) return alreadyConnected;
        return guarded([&] {
            const Variant folder = property(properties, "DATABASE");
            if (folder.type() != VT_BSTR) fail(E_FAIL, "The property DATABASE names the folder.");
            // The properties are copied into a set of its own. Otherwise the caller could later
            // change DATABASE there, and it would no longer fit path_.
            const Ref<IPropertySet> own = newPropertySet();
            Variant names, values;
            check(properties->GetAllProperties(names.out(), values.out()));
            check(own->SetProperties(names, values));
            path_ = absolutePath(folder.text());  // stays valid when the process changes its folder
            properties_ = own;
        });
    }
    HRESULT putref_WorkspaceFactory(IWorkspaceFactory* factory) override { return factory_ = Ref(factory), S_OK; }
    HRESULT Refresh() override { return S_OK; }

    // ---- IDataset
    HRESULT get_Name(BSTR* name) override { return give(name, path_); }
    HRESULT get_FullName(IName** name) override {
        return guarded(name, [&] {
            const auto made = create<IWorkspaceName>(classes::WorkspaceName);
            check(made->put_PathName(Bstr(path_)));
            check(made->putref_ConnectionProperties(properties_.get()));
            // Without a display name the path stands in, as in get_DisplayName.
            check(made->put_BrowseName(Bstr(displayName_.empty() ? path_ : displayName_)));
            const auto full = made.query<IName>();
            check(full->put_NameString(Bstr("Raster Workspace = " + path_ + ";")));
            return give(name, full);
        });
    }
    HRESULT get_DisplayName(BSTR* name) override { return give(name, displayName_.empty() ? path_ : displayName_); }
    HRESULT put_DisplayName(BSTR name) override { return keep(displayName_, name); }
    HRESULT get_Category(BSTR* category) override { return give(category, messageText(message::rasterWorkspace)); }
    HRESULT get_Subsets(IEnumDataset** subsets) override { return get_Datasets(DatasetAny, subsets); }
    // The result is set to null before the refusal, so a caller that releases it in any case
    // doesn't touch an old pointer. The other unsupported methods with a result object that clear
    // it do so for the same reason.
    HRESULT get_Workspace(IWorkspace** workspace) override {
        return workspace ? (*workspace = nullptr, E_NOTIMPL) : E_POINTER;
    }
    HRESULT get_PropertySet(IPropertySet** properties) override {
        return properties ? (*properties = nullptr, E_NOTIMPL) : E_POINTER;
    }
    HRESULT CanCopy(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Copy(BSTR, IWorkspace*, IDataset** copy) override {
        return copy ? (*copy = nullptr, E_NOTIMPL) : E_POINTER;
    }
    HRESULT CanDelete(VARIANT_BOOL* can) override { return give(can, true); }
    // Deletes the folder with all that is in it; symbolic links are removed, not followed.
    HRESULT Delete() override {
        return guarded([&] {
            // The path is made absolute and its dots are resolved before the test, so that a root
            // written in a roundabout way is seen: "/data/.." becomes "/" and is refused. An empty
            // path stays empty, as it would otherwise turn into the process's current folder.
            const std::string folder =
                path_.empty() ? std::string() : std::filesystem::absolute(path_).lexically_normal().string();
            if (folder.empty() || folder == "/" || IsDatasetURL(path_) || !isFolder(path_) ||
                std::filesystem::is_symlink(path_))
                fail(E_FAIL, "\"" + path_ + "\" isn't a folder that can be deleted.");
            std::error_code error;
            std::filesystem::remove_all(folder, error);
            if (error) fail(E_FAIL, path_ + " can't be deleted: " + error.message() + ".");
            // Reached only if everything was removed. After a partial failure the workspace stays
            // connected to what is left of the folder.
            isConnected_ = false;
        });
    }
    HRESULT CanRename(VARIANT_BOOL* can) override { return give(can, true); }
    HRESULT Rename(BSTR name) override {
        if (!name) return E_POINTER;
        return guarded([&] {
            // The lock is held to the end of the renaming. No dataset can be registered between
            // the test for open ones and the change of path_. Names in the table are paths, which
            // would still point to the old folder afterwards.
            const std::lock_guard lock(openDatasets());
            if (!openDatasets_.empty()) fail(E_FAIL, path_ + " can't be renamed while datasets in it are open.");
            // The new name replaces the last part of the path: "/data/w" renamed to "v" becomes
            // "/data/v". The workspace stays in the same parent folder.
            const std::string target = joinPath(splitPath(path_).folder, bstrToUtf8(name));
            if (!renameIfFree(path_, target)) fail(E_FAIL, target + " exists.");
            // Needs both the old and the new path, so it comes before path_ is overwritten.
            moveEdits(path_, target);
            path_ = target;
            // Connecting by these properties must find the new folder.
            if (properties_) setProperty(properties_.get(), "DATABASE", path_);
        });
    }

    // ---- the open datasets
    HRESULT FindOpenDataset(BSTR name, IUnknown** dataset) override {
        return guarded(dataset, [&] {
            // openNow gives its lock back before isCurrent is asked, so the dataset's check
            // doesn't hold up other users of the table.
            const Ref<IUnknown> found = openNow(normalPath(bstrToUtf8(name)));
            const Ref<RasterDataset> own = implementation<RasterDataset>(found.get());
            // An object that isn't a RasterDataset of this library can't be asked whether it is
            // current and is returned as it is. A RasterDataset that is no longer current counts
            // as not found, so OpenRasterDataset goes on to make a new one.
            return found && (!own || own->isCurrent()) ? give(dataset, found) : E_FAIL;
        });
    }
    HRESULT RegisterOpenDataset(BSTR name, IUnknown* dataset) override {
        const std::lock_guard lock(openDatasets());
        return guarded(
            [&] { return openDatasets_.emplace(normalPath(bstrToUtf8(name)), dataset).second ? S_FALSE : S_OK; });
    }
    HRESULT UnregisterOpenDataset(BSTR name) override {
        const std::lock_guard lock(openDatasets());
        return openDatasets_.erase(normalPath(bstrToUtf8(name))) ? S_OK : S_FALSE;
    }
    HRESULT CreateWorkspaceFolder() override {
        const HRESULT made = CreateAndConnect();
        // The flag is set here because CreateAndConnect leaves it alone when the folder already
        // existed. A failure is passed on with the flag unchanged.
        return made < 0 ? made : (isConnected_ = true, S_OK);
    }
    HRESULT GetSubdatasetFileName(BSTR name, BSTR* file) override {
        if (!file) return E_POINTER;
        const std::string text = bstrToUtf8(name);
        // For a name that isn't a part of a file the result is S_FALSE, and `file` isn't written.
        return IsSubDataset(text) ? give(file, ExtractFileName(text)) : S_FALSE;
    }
    HRESULT GetDatasetNames(BSTR pattern, IStringArray** names) override {
        return guarded(names, [&] {
            const Ref<IStringArray> all = newStringArray();
            for (const std::string& path : pathsInFolder(path_, bstrToUtf8(pattern))) check(all->Add(Bstr(path)));
            return give(names, all);
        });
    }

    // ---- opening
    HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) override {
        // An empty name would otherwise be joined to path_ and stand for the folder itself.
        if (!name || !*name) return E_INVALIDARG;
        return guarded(dataset, [&] {
            const std::string requestedName = fullName(bstrToUtf8(name));
            // Objects that the host has cached for its thread come first. They are looked up by full name, as two
            // folders may hold the same name.
            const auto cache = create<IMemoizer>(classes::RasterObjectCache);
            Ref<IUnknown> kept;
            if (cache->Lookup(Variant(requestedName), kept.out()) == S_OK)
                return give(dataset, kept.query<IRasterDataset>());
            const std::string rasterName = rasterNamed(requestedName);
            // The host may also have cached an object under a name that stands for no file.
            if (cache->Lookup(Variant(bstrToUtf8(name)), kept.out()) == S_OK &&
                !files::exists(ExtractFileName(rasterName)))
                return give(dataset, kept.query<IRasterDataset>());
            // Datasets of other classes open datasets of this workspace in turn, so no lock is held. They aren't shared
            // either, as the tables of a mosaic dataset belong to one thread.
            if (const Guid kind = datasetClass(rasterName); kind != classes::RasterDataset) {
                // The object is opened directly, without this workspace being set on it and
                // without a look into the table of open datasets. Each such call makes a new
                // object unless the host's cache had one.
                const auto made = create<IRasterDataset>(kind);
                check(made->OpenFromFile(Bstr(rasterName)));
                return give(dataset, made);
            }

            // Threads that open the same name wait for each other, so that both get the same object. Other names aren't
            // blocked, as a server may take minutes to answer.
            const OpeningNames::Turn alone(opening_, normalPath(rasterName));
            // The table is searched only after the turn has been obtained. A thread that had to
            // wait may now find the dataset its predecessor opened; a search before the wait would
            // miss it.
            Ref<IUnknown> there;
            if (FindOpenDataset(Bstr(rasterName), there.out()) == S_OK)
                return give(dataset, there.query<IRasterDataset>());
            const Ref<RasterDataset> made = make<RasterDataset>();
            // The dataset knows its workspace before it opens the file. This method doesn't enter
            // it in openDatasets_ itself: FindOpenDataset can find it later only if
            // RegisterOpenDataset has been called for its name.
            check(made->putref_Workspace(this));
            check(made->OpenFromFile(Bstr(rasterName)));
            return give(dataset, Ref<IRasterDataset>(static_cast<IRasterDataset2*>(made.get())));
        });
    }
    HRESULT Reserved() override { return E_NOTIMPL; }
    // Opens "a.tif/Band_2"; the name of a dataset alone stands for its first band.
    HRESULT OpenRasterBand(BSTR name, IRasterBand** band) override {
        return guarded(band, [&] {
            const std::string requestedName = bstrToUtf8(name);
            const auto [folder, last] = splitPath(requestedName);
            const std::string holder = fullName(folder);
            // Decides whether the last part of the name is a band. In "a.tif/Band_2" the holder
            // "a.tif" is an existing file, so it is. In "sub/a.tif" the holder is a folder, so the
            // whole name is a dataset. If the holder isn't found as a file, it must be the path of
            // a variable or a part of a file. A name without a slash has no holder and never names
            // a band.
            const bool bandNamed =
                !folder.empty() &&
                (fileExists(holder) ? !isFolder(holder)
                                    : !splitVariablePath(holder).variable.empty() || IsSubDataset(rasterNamed(holder)));
            Ref<IRasterDataset> dataset;
            check(OpenRasterDataset(Bstr(bandNamed ? folder : requestedName), dataset.out()));
            const auto bands = dataset.query<IRasterBandCollection>();
            // Bands are counted from 0 here, so Item(0) is the first one.
            return bandNamed ? bands->get_BandByName(Bstr(last), band) : bands->Item(0, band);
        });
    }
    HRESULT CreateBand(BSTR, IUnknown*, IRasterBand** band) override { return band ? E_NOTIMPL : E_POINTER; }
    HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) override {
        return guarded([&] { return give(is, isFolder(bstrToUtf8(path))); });
    }
    HRESULT get_CanCreate(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Copy(BSTR, IWorkspace*, IWorkspace** copy) override {
        return copy ? (*copy = nullptr, E_NOTIMPL) : E_POINTER;
    }
    HRESULT OpenInnerRasterDataset(IUnknown*, VARIANT_BOOL, IRasterDataset** dataset) override {
        return dataset ? (*dataset = nullptr, E_NOTIMPL) : E_POINTER;
    }

    // ---- creating datasets
    HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth,
                                double cellHeight, int32_t bands, rstPixelType type, ISpatialReference* reference,
                                VARIANT_BOOL permanent, IRasterDataset** dataset) override {
        // The short form is the long one without storage settings and options, so both keep the
        // same checks and defaults.
        return CreateRasterDataset(name, format, origin, columns, rows, cellWidth, cellHeight, bands, type, reference,
                                   permanent, nullptr, nullptr, dataset);
    }
    HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth,
                                double cellHeight, int32_t bands, rstPixelType type, ISpatialReference* reference,
                                VARIANT_BOOL permanent, IRasterStorageDef* storage, BSTR options,
                                IRasterDataset** dataset) override {
        return guarded(dataset, [&] {
            if (columns < 1 || rows < 1 || bands < 1) fail(E_INVALIDARG, "The raster has no columns, rows or bands.");
            // Only a raster of one single cell may do without a corner; it then gets the place set
            // in empty_raster.
            if (!origin && (columns > 1 || rows > 1))
                fail(E_INVALIDARG, "The lower left corner of the raster is missing.");
            // Written as a negation so that NaN is caught too, since any comparison with NaN is
            // false. Without a corner, unusable sizes are replaced by a default; with one, they
            // are an error.
            if (!(cellWidth > 0 && cellHeight > 0)) {
                if (origin) fail(E_INVALIDARG, "The width or height of the cells isn't above 0.");
                cellWidth = cellHeight = empty_raster::cellSize;
            }
            // The default place is given by its top, while y means the lower edge throughout this
            // method. Hence one cell height is taken off, and adding it again below gives
            // empty_raster::top.
            double x = empty_raster::left, y = empty_raster::top - cellHeight;
            if (origin) {
                // The corner is converted into the raster's reference, in which the cell sizes are
                // counted as well. A point that can't be expressed there shows up as an empty
                // shape or as coordinates that aren't finite.
                const Shape corner = shapeIn(origin, reference);
                if (corner.isEmpty() || !std::isfinite(corner.points[0].x) || !std::isfinite(corner.points[0].y))
                    fail(E_INVALIDARG, "The lower left corner has no place in the raster's reference.");
                x = corner.points[0].x;
                y = corner.points[0].y;
            }
            NewRaster shape;
            // The caller names the lower left corner, but the transform starts at the upper left
            // and its rows run downwards. With y = 100, 50 rows and a cell height of 2, the top is
            // 100 + 50 * 2 = 200, and the step per row is -2.
            shape.transform = {x, cellWidth, 0, y + rows * cellHeight, 0, -cellHeight};
            const Ref<IEnvelope> extent =
                newEnvelope({x, y, x + columns * cellWidth, y + rows * cellHeight}, reference);
            // Rasters in the globe's reference are fitted to the globe's own grid.
            const auto globe = create<IGlobeRasterDef>(classes::GlobeRasterDef);
            // AdjustExtent may change the extent, columns and rows in place. The shape must
            // therefore take its columns and rows after this call, or they wouldn't fit the new
            // transform. With a success code other than S_OK the transform computed above stays.
            if (check(globe->AdjustExtent(reference, extent.get(), &columns, &rows)) == S_OK)
                shape.transform = transformOf(GridGeometry::divided(boxOf(extent.get()), columns, rows));
            shape.columns = columns;
            shape.rows = rows;
            shape.bands = bands;
            shape.type = type;
            shape.reference = systemOf(reference);
            const std::string path = fullName(bstrToUtf8(name));
            const RasterFormat chosen = formatNamed(bstrToUtf8(format));
            // Colours in a GeoPackage get opacity in any case. With it, the file needn't be copied from a draft.
            if (chosen.driver == "GPKG" && bands == 3 && type <= PT_U8) {
                shape.bands = 4;
                shape.hasAlpha = true;
            }
            // Options from the storage definition come first and the caller's own list is
            // appended. "COMPRESS=LZW;TILED=YES" adds two entries.
            shape.options = optionsOf(storage, chosen);
            for (std::string& option : splitList(bstrToUtf8(options), ";")) shape.options.push_back(std::move(option));
            // No value marks the cells yet that nobody writes. If one does later, it also counts for missing blocks.
            const auto isSparseOption = [](const std::string& option) {
                // Only the part before the equals sign is compared, without regard to case, so
                // "sparse_ok=false" is recognized. An option without that sign is compared whole,
                // as substr then runs to the end.
                return equalNoCase(option.substr(0, option.find('=')), "SPARSE_OK");
            };
            // A caller who mentions SPARSE_OK, with whatever value, keeps that choice; the option
            // isn't added a second time. Photos, as isPhoto judges them, are written with all
            // their blocks.
            const bool lacksBlocks = chosen.driver == "GTiff" && !isPhoto(static_cast<size_t>(bands), type) &&
                                     std::ranges::none_of(shape.options, isSparseOption);
            if (lacksBlocks) shape.options.push_back("SPARSE_OK=TRUE");
            try {
                // The note about missing blocks is made as soon as the file is finished, before
                // the dataset is opened below, so it already exists when the opening code runs.
                noteCreated(RasterWriter(path, chosen, shape).finish()->path(), {.lacksBlocks = lacksBlocks});
            } catch (const Failure& failure) {
                // These three codes tell the caller that the request itself can't be met, so they
                // are passed on. Any other failure becomes notCreated; its text is kept in both
                // cases.
                const bool own = failure.code() == E_INVALIDARG || failure.code() == E_INVALID_PIXEL_TYPE ||
                                 failure.code() == E_NOTIMPL;
                fail(own ? failure.code() : notCreated, failure.text());
            }
            // The new raster is opened the ordinary way, with its full path, so the caller gets
            // the same kind of shared object as one who opens it by name.
            check(OpenRasterDataset(Bstr(path), dataset));
            check(queryAs<IRasterDatasetPrivate>(*dataset)->put_Permanent(permanent));
        });
    }

    // ---- descriptions: files beside the datasets
    HRESULT GetMetadata(vexaDatasetType type, BSTR name, IPropertySet** metadata) override {
        if (!name || !metadata) return E_POINTER;
        *metadata = nullptr;
        return guarded([&] {
            std::string text;
            if (const auto part = partNamed(name)) text = descriptionOf(*part);
            else readBeside(descriptionPath(type, name), text);
            return give(metadata, metadataFrom(text));
        });
    }
    HRESULT PutMetadata(vexaDatasetType type, BSTR name, IPropertySet* metadata) override {
        if (!name || !metadata) return E_POINTER;
        return guarded([&] {
            const auto part = partNamed(name);
            // The whole document is built before anything is written. If that fails, the stored
            // description is untouched.
            const std::string text = documentOf(metadata, part.has_value());
            if (part) describe(*part, text);
            else {
                const std::string file = descriptionPath(type, name);
                if (file.empty())
                    fail(E_INVALIDARG, "The dataset has no name by which its description could be stored.");
                files::write(file, text);
            }
        });
    }
    // The dataset or band is opened and does the work through its own IMetadata. Any type other
    // than a band is opened as a raster dataset.
    HRESULT SynchronizeMetadata(vexaDatasetType type, BSTR name, int32_t action, int32_t value) override {
        return guarded([&] {
            Ref<IUnknown> opened;
            Ref<IRasterDataset> dataset;
            Ref<IRasterBand> band;
            if (type == DatasetRasterBand) check(OpenRasterBand(name, band.out())), opened = band;
            else check(OpenRasterDataset(name, dataset.out())), opened = dataset;
            const auto metadata = opened.query<IMetadata>();
            return metadata ? metadata->Synchronize(action, value) : E_FAIL;
        });
    }
    // Gives two answers. `can` starts as true; S_FALSE as the result says that no description was
    // found yet, either in the companion or as a file. For a type that can't be described,
    // descriptionPath makes the call fail.
    HRESULT CanEditMetadata(vexaDatasetType type, BSTR name, VARIANT_BOOL* can) override {
        if (!name || !can) return E_POINTER;
        *can = VARIANT_TRUE;
        return guarded([&] {
            struct stat facts;
            if (const auto part = partNamed(name)) return descriptionOf(*part).empty() ? S_FALSE : S_OK;
            const std::string file = descriptionPath(type, name);
            if (IsCloudStorage(file)) return S_OK;  // the store itself refuses a write without permission
            if (stat(file.c_str(), &facts) != 0) return S_FALSE;
            // True if any of the three write bits is set, for owner, group or others: mode 0644
            // gives true, 0444 false. Only the mode is looked at, not which user the process runs
            // as.
            return give(can, (facts.st_mode & 0222) != 0);
        });
    }
    HRESULT get_NativeType(vexaDatasetType type, BSTR, INativeType** nativeType) override {
        if (!nativeType) return E_POINTER;
        *nativeType = nullptr;
        // A type without descriptions is answered with null and S_FALSE, not with an error. The
        // name isn't used, since the answer depends on the type alone.
        if (!isDescribed(type)) return S_FALSE;
        return guarded([&] { return give(nativeType, create<INativeType>(classes::RasterNativeType)); });
    }

private:
    Ref<IUnknown> openNow(const std::string& path) const {
        const std::lock_guard lock(openDatasets());
        const auto found = openDatasets_.find(path);
        // The counted reference is made while the lock is still held. The map's pointer is
        // uncounted, and after the lock ends another thread could take the entry out and let the
        // dataset go.
        return found == openDatasets_.end() ? nullptr : Ref(found->second);
    }
    IWorkspace* self() override { return static_cast<WorkspaceFace*>(this); }
    // A reference, not a copy, so whoever asks again after Rename sees the new path.
    const std::string& folder() const override { return path_; }

    // Turns a name from a caller into one that can be opened. URLs stay as they are. A plain
    // "a.tif" in the workspace "/data" becomes "/data/a.tif". In the name of a part only the file
    // inside it is replaced, and the text around it is kept. The result need not exist.
    std::string fullName(const std::string& name) const {
        const std::string file = ExtractFileName(name);
        if (IsDatasetURL(name) || IsDatasetURL(file)) return name;
        if (file == name) {
            // In the name of a part, a relative path without quotes may begin behind each colon.
            for (size_t at = name.find(':'); at != std::string::npos; at = name.find(':', at + 1))
                if (std::string part = std::string(name).insert(at + 1, joinPath(path_, "")); IsSubDataset(part))
                    return part;
            return joinPath(path_, name);
        }
        // Puts another path in place of the file within the name of a part. The search starts at
        // the first colon, so the prefix before it isn't changed even if it contains the same
        // text. With "b.h5" as the file, HDF5:"b.h5"://g becomes HDF5:"/data/b.h5"://g.
        const auto partIn = [&](const std::string& found) {
            return std::string(name).replace(name.find(file, name.find(':')), file.size(), found);
        };
        if (!file.starts_with('/')) {  // relative to this workspace if the file is there, else to the process's folder
            const std::string here = joinPath(path_, file);
            return fileExists(here) ? partIn(here) : name;
        }
        // A missing file may have moved together with the workspace: the end of its path is looked up here.
        if (!fileExists(file) && !file.starts_with(joinPath(path_, "")))
            for (size_t at = file.find('/'); at != std::string::npos; at = file.find('/', at + 1))
                if (const std::string here = joinPath(path_, file.substr(at + 1)); at > 0 && fileExists(here))
                    return partIn(here);
        // Reached if the file exists, already lies below this workspace, or wasn't found by any
        // end of its path. Longer ends are tried first: for "/old/w/b/a.nc" in "/data" these are
        // "/data/w/b/a.nc", "/data/b/a.nc" and "/data/a.nc". The slash at position 0 is skipped.
        return name;
    }

    // The name of a dataset that is a part of a file. The descriptions of such parts are stored in the file's
    // companion.
    std::optional<std::string> partNamed(BSTR name) const {
        // A name that is itself an existing file is taken as it stands. Only otherwise does
        // rasterNamed get to translate it, and the outcome counts only if it names a part.
        const std::string full = fullName(bstrToUtf8(name)), part = fileExists(full) ? full : rasterNamed(full);
        return IsSubDataset(part) ? std::optional(part) : std::nullopt;
    }
    static constexpr std::string_view begin = "<Description>", end = "</Description>";
    // Returns what lies between the two tags that describe puts around the text, or an empty
    // string if either is missing. CanEditMetadata takes the empty string to mean that nothing is
    // stored.
    static std::string descriptionOf(const std::string& part) {
        const std::string text = auxElement(part, "Description").value_or("");
        // The closing tag is searched from the end, because the description may contain an element
        // of the same name, at which a search from the front would cut it off.
        const size_t from = text.find(begin), to = text.rfind(end);
        if (from == std::string::npos || to == std::string::npos) return "";
        // The opening tag has 13 characters. If it starts at 0 and the closing tag at 33, then 33
        // - 0 - 13 = 20 characters are taken from position 13.
        return text.substr(from + begin.size(), to - from - begin.size());
    }
    static void describe(const std::string& part, std::string text) {
        // XML allows a declaration only at the very start of a document. This text is placed
        // inside another element, so everything up to and including "?>" is removed.
        if (const size_t declared = text.find("?>"); declared != std::string::npos) text.erase(0, declared + 2);
        setAuxElement(part, "Description", std::string(begin) + text + std::string(end));
    }

    static bool isDescribed(vexaDatasetType type) {
        return type == DatasetRaster || type == DatasetRasterBand || type == DatasetMosaic;
    }

    // The description of "a.tif" in "/data" is "/data/a.tif.xml". Grids and caches keep theirs
    // inside their own folder, under fixed names. Only the file part of a name counts here; names
    // of parts are handled by partNamed before this method is called.
    std::string descriptionPath(vexaDatasetType type, BSTR name) const {  // empty for data without a name
        if (!isDescribed(type)) fail(E_INVALIDARG, "The dataset is no raster, so it can't be described here.");
        const std::string dataset = ExtractFileName(bstrToUtf8(name));
        if (dataset.empty()) return "";
        const std::string path = joinPath(path_, dataset);
        if (IsVexaGrid(path)) return joinPath(path, "metadata.xml");
        if (IsVEXACacheDataset(path)) return joinPath(path, "conf.metadata.xml");
        return path + ".xml";
    }

    // path_ is empty until the connection properties are set, and Rename changes it. The display
    // name is optional and doesn't affect where files are looked for.
    std::string path_, displayName_;
    // Records the last connecting or disconnecting and doesn't follow the folder on disk. Opening
    // and creating datasets don't ask for it.
    bool isConnected_ = false;
    // The keys are normalized paths; entering, finding and removing must all use normalPath, or an
    // entry would be missed. Access is guarded by the lock from openDatasets().
    std::map<std::string, IUnknown*> openDatasets_;  // uncounted references: a dataset leaves the map before it ends
    // Has a mutex of its own, apart from the lock of openDatasets(). A turn is taken first and
    // that lock only briefly within it. Waiting for a turn while holding the lock could block the
    // thread whose turn it is.
    OpeningNames opening_;
    Ref<IPropertySet> properties_;
    Ref<IWorkspaceFactory> factory_;
};
REGISTER_CLASS(RasterWorkspace);

}  // namespace
}  // namespace vexa
