// A raster dataset: a file (or folder) of pixels as a member of a workspace. All reading and writing is done by the
// file behind it (platform/raster_store). Hosts may hold bands and rasters over a dataset while it is closed, renamed,
// deleted or reopened.
#pragma once

#include <vexa/dataset_edit.h>
#include <vexa/raster_dataset.h>

#include "platform/com/class_entry.h"
#include "platform/function_rasters/function_arguments.h"
#include "raster/band_collection.h"
#include "raster/key_properties.h"
#include "raster/raster_band.h"
#include "raster/raw_blocks.h"
#include "common/connection_points.h"

#include <mutex>

namespace vexa {

// The lock for the lists of open datasets. It is held while a dataset enters, leaves or is looked up, so that a dataset
// that was found there is alive.
std::recursive_mutex& openDatasets();

class RasterDataset final
    : public Object<RasterDataset, IDataset, IGeoDataset2, IGeoDatasetSchemaEdit2, IRasterDataset2, IRasterDataset4,
                    BandCollection, WorkspaceDescription, IRasterPyramid, IRasterGeometryOps, IRasterDatasetPrivate,
                    ITemporaryDataset, RawBlocks, BandProperties, IWorldFileExport, IWorldFileExport2,
                    IDatasetFileStat3, IDatasetAnalyze, IRasterStorage, IRasterDatasetEdit2, IRasterDatasetImpl,
                    IKestrowRasterDataset, IArgumentsRevision, ConnectionPointContainer> {
public:
    static constexpr Guid clsid = classes::RasterDataset;
    static constexpr auto className = "RasterDataset";
    static constexpr bool raisesErrors = true;

    RasterDataset();

    // IDataset
    HRESULT get_Name(BSTR* name) override { return give(name, ownName()); }
    HRESULT get_FullName(IName** fullName) override;
    HRESULT get_DisplayName(BSTR* name) override { return give(name, displayName_.empty() ? ownName() : displayName_); }
    HRESULT put_DisplayName(BSTR name) override;
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetRaster); }
    HRESULT get_Category(BSTR* category) override;
    HRESULT get_Subsets(IEnumDataset** subsets) override;
    HRESULT get_Workspace(IWorkspace** workspace) override;
    HRESULT get_PropertySet(IPropertySet** properties) override;
    HRESULT CanCopy(VARIANT_BOOL* can) override;  // also of IRasterDataset2
    HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) override;
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    HRESULT Delete() override;
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR name) override;

    // IGeoDataset2, IGeoDatasetSchemaEdit2, IRasterGeometryOps
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT get_Extent(IEnvelope** extent) override;
    HRESULT get_GeodataXform(IGeodataXform** xform) override;
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override;
    HRESULT get_NativeExtent(IEnvelope** extent) override;
    HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) override { return get_CanAlterGeodataXform(can); }
    HRESULT AlterSpatialReference(ISpatialReference* reference) override;
    HRESULT get_CanAlterGeodataXform(VARIANT_BOOL* can) override;
    HRESULT AlterGeodataXform(IGeodataXform* xform) override;
    HRESULT SetExtent(IEnvelope* extent, VARIANT_BOOL reset) override;
    HRESULT get_IsPixelToMapSimple(VARIANT_BOOL* simple) override;

    // IRasterDataset2, IRasterDataset4
    HRESULT get_Format(BSTR* format) override;
    HRESULT get_SensorType(BSTR* type) override;
    HRESULT get_CompressionType(BSTR* type) override;
    HRESULT CreateDefaultRaster(IRaster** raster) override;
    HRESULT OpenFromFile(BSTR path) override;
    HRESULT PrecalculateStats(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_CompleteName(BSTR* path) override { return give(path, ownPath()); }
    HRESULT OpenFromFileEx(BSTR path) override { return OpenFromFile(path); }
    HRESULT CreateEmptyRaster(IRaster** raster) override;
    HRESULT CreateFullRaster(IRaster** raster) override;
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override;
    HRESULT Close() override;
    HRESULT Reopen() override;
    HRESULT Compact() override { return E_NOTIMPL; }

    // IRasterBandCollection
    HRESULT Add(IRasterBand* band, int32_t index) override;
    HRESULT get_Count(int32_t* count) override;
    HRESULT Clear() override;
    HRESULT Remove(int32_t index) override;
    HRESULT Item(int32_t index, IRasterBand** band) override;
    HRESULT AppendBands(IRasterBandCollection* bands) override;

    // ISaveAsImpl, ITemporaryDataset
    HRESULT SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                  IPropertySet* properties, IRasterDataset** dataset) override;
    HRESULT get_IsTemporary(VARIANT_BOOL* temporary) override { return give(temporary, !permanent_); }
    HRESULT MakePermanent() override { return permanent_ = true, S_OK; }
    HRESULT MakePermanentAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) override;

    HRESULT Synchronize(int32_t action, int32_t value) override;  // of IMetadata

    // IRasterPyramid
    HRESULT get_Present(VARIANT_BOOL* present) override;
    HRESULT get_Levels(int32_t* levels) override;
    HRESULT get_CoarsestCellSize(IPnt** size) override;
    HRESULT Create() override;

    // IRasterDatasetPrivate
    PROPERTY(VARIANT_BOOL, Permanent, permanent_);
    HRESULT GetInnerBand(int32_t index, IRasterBand** band) override { return Item(index, band); }
    HRESULT put_Registered(VARIANT_BOOL registered) override { return isRegistered_ = registered != 0, S_OK; }
    HRESULT Init(IRasterDataset* inner, IWorkspace* workspace) override;
    HRESULT get_InnerDataset(IRasterDataset** inner) override { return give(inner, Ref<IRasterDataset>(this)); }
    HRESULT putref_Workspace(IWorkspace* workspace) override { return workspace_ = Ref(workspace), S_OK; }

    // IRasterKeyProperties
    HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) override;
    HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) override;
    HRESULT RemoveBandProperty(BSTR name, int32_t band) override;

    HRESULT Write() override;  // IWorldFileExport, IWorldFileExport2

    // Whether the file still holds the raster that was opened. If not, the dataset leaves its workspace, and the next
    // caller who opens the file by name gets a new dataset.
    bool isCurrent();

    // Changes when the raster has another grid, reference, NoData value or colormap. Rasters computed from this one
    // compare it.
    uint64_t revision() override;

    // IRasterStorage
    HRESULT get_StorageDef(IRasterStorageDef** definition) override;
    HRESULT get_Files(IStringArray** paths) override;
    HRESULT ReplaceBy(BSTR path) override;
    HRESULT Finish() override;
    HRESULT get_GeoTransform(SAFEARRAY** transform) override;
    HRESULT put_GeoTransform(SAFEARRAY* transform) override;
    HRESULT BuildPyramids(int32_t levels, rstResamplingTypes method, BSTR compression, int32_t quality) override;
    HRESULT DeletePyramids() override;
    HRESULT get_MaxLevel(int32_t* level) override { return give(level, 30); }
    HRESULT get_MinLevel(int32_t* level) override { return give(level, 1); }
    HRESULT get_Levels(IUnknown** levels) override { return give(levels, Ref<IUnknown>()); }
    HRESULT PutUniqueValues(int32_t band, IUnknown* values) override;

    // IRasterDatasetEdit2
    HRESULT Mosaic(IRaster* source, double tolerance) override;
    HRESULT Reserved1() override { return E_NOTIMPL; }
    HRESULT Reserved2() override { return E_NOTIMPL; }
    HRESULT ComputeStatistics(int32_t pyramidLevel) override;
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT AlterColormap(IRasterColormap* colormap) override;
    HRESULT DeleteColormap() override { return AlterColormap(nullptr); }
    HRESULT AlterAttributeTable(ITable* table) override;
    HRESULT DeleteAttributeTable() override;
    HRESULT CanHaveAttributeTable(VARIANT_BOOL* can) override;
    HRESULT BuildAttributeTable() override;

    // IRasterDatasetImpl
    HRESULT CopyTo(IUnknown* target) override;
    HRESULT get_IsGeoreferenced(VARIANT_BOOL* is) override;
    HRESULT GetTableLocation(BSTR* name, IWorkspace** workspace) override;
    HRESULT get_AttributeTable(ITable** table) override;
    HRESULT get_Reserved1(VARIANT_BOOL* nothing) override { return nothing ? (*nothing = 0, S_FALSE) : E_POINTER; }
    HRESULT Reserved4() override { return E_NOTIMPL; }  // also of IRasterDatasetEdit2, like Reserved1 to Reserved3
    HRESULT Reserved5() override { return E_NOTIMPL; }
    HRESULT Reserved6() override { return E_NOTIMPL; }
    HRESULT get_Reserved7(VARIANT_BOOL* nothing) override { return get_Reserved1(nothing); }
    HRESULT Reserved8() override { return E_NOTIMPL; }
    HRESULT GetInputDataset(int32_t, IUnknown** dataset) override {
        return dataset ? (*dataset = nullptr, E_NOTIMPL) : E_POINTER;
    }
    HRESULT Reserved9() override { return E_NOTIMPL; }

    HRESULT get_StatTime(int32_t which, int32_t* time) override;
    HRESULT get_StatTime64(int32_t which, int64_t* time) override;
    HRESULT get_StatSize(int32_t* size) override;
    HRESULT get_StatSize64(int64_t* size) override;
    HRESULT get_StatMode(int32_t* mode) override;

    HRESULT Analyze(int32_t) override { return S_OK; }
    HRESULT get_AllowableComponents(int32_t* components) override { return give(components, 0); }

protected:
    ULONG innerRelease() override;
    void lastRelease() override;
    Ref<IWorkspace> describingWorkspace() override { return workspace_; }
    DescribedData describedData() override;
    std::map<std::string, Variant> propertiesOfBand(int32_t band) override;

private:
    struct Member {
        std::shared_ptr<BandState> ownState;
        Ref<IRasterBand> foreign;  // a band of another dataset that was added here
    };
    using Members = std::shared_ptr<const std::vector<Member>>;

    static std::shared_ptr<RasterSource> openFile(const std::string& path);
    void bind(std::shared_ptr<RasterSource> source, const std::string& path, IWorkspace* workspace);
    std::shared_ptr<RasterSource> file() const { return openDataset_->file(); }
    Ref<IGeodataXform> xform();  // from the cells to the map; null when the file's coordinates are map coordinates
    Ref<IRasterBand> bandAt(size_t index);
    Ref<IRasterBand> bandOf(const Member& member);
    Ref<RasterBand> ownBand(int32_t number);  // a band of the file; null when it was removed
    Members bandList() const;                 // the current list, which other threads may replace
    void put(std::vector<Member> bands);
    bool hasBandsOf(const RasterSource& source) const;  // whether the list is still that of the file, in its order
    void makeBands();
    void dropBands();
    std::string ownPath() const;
    std::string ownName() const;
    void take(const std::string& path, const std::string& name);
    void enterWorkspace();
    void leaveWorkspace();
    void fireEvent(std::string_view name, const Variant& value);
    void fireEvent(std::string_view name);  // with this dataset as the value
    std::string targetPath(BSTR name, IWorkspace* workspace) const;
    bool writeMosaic(IRaster* source);  // false when the file's grid was changed meanwhile
    void changePart(const Ref<IRaster>& mosaic, const GridGeometry& grid, const CellWindow& part);
    void remakeFrom(const Ref<IRaster>& mosaic, bool isEmpty);  // rewrites the file in the mosaic's grid

    std::shared_ptr<const SourceShape> blocksShape() override { return file()->shape(); }
    void readBlock(int32_t level, int32_t x, int32_t y, int32_t band, IPixelBlock* block) override;
    void writeBlock(int32_t x, int32_t y, int32_t band, IPixelBlock* block) override;
    void flushBlocks() override { file()->flush(); }

    Ref<IWorkspace> workspace_;
    std::string displayName_;
    const std::shared_ptr<OpenDataset> openDataset_ = std::make_shared<OpenDataset>();
    // A computed raster may get a new file while other threads read the dataset.
    mutable std::mutex listing_;  // for path_, name_ and bands_
    std::string path_, name_;
    Members bands_ = std::make_shared<const std::vector<Member>>();
    std::optional<Box2> extent_;                    // replaces the file's extent
    std::mutex placing_;                            // for the members below, as threads may share a dataset
    std::shared_ptr<const RasterInfo> placedInfo_;  // the file's state for which xform_ was made
    Ref<IGeodataXform> xform_;
    std::shared_ptr<const SourceShape> lay_;  // the file's shape at the last call of revision()
    std::shared_ptr<const RasterInfo> infoThen_;
    std::vector<Colors> colorsThen_;
    uint64_t movedAt_ = 0;
    bool permanent_ = true, isRegistered_ = true, isEntered_ = false;
};

}  // namespace vexa
