// The band of a raster dataset. A dataset makes a new object each time somebody asks for a band; the objects share
// state that outlives them (`OpenDataset`, `BandState`). A band keeps its dataset alive. When the dataset's file is
// closed or deleted, or the band is removed from it, the band answers E_FAIL.
#pragma once

#include <vexa/colormap.h>
#include <vexa/metadata.h>
#include <vexa/raster_dataset.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_source.h"
#include "raster/band_transaction.h"
#include "raster/workspace_description.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <span>

namespace vexa {

class EditJournal;
class EditedBand;

// The open file that a dataset shares with its bands. A thread that got the file may finish its work on it while
// another thread closes the dataset.
class OpenDataset {
public:
    std::shared_ptr<RasterSource> file() const {  // raises E_FAIL while no file is open
        const std::lock_guard lock(mutex_);
        if (!source_) fail(E_FAIL, "This raster dataset isn't open.");
        return source_;
    }
    bool isOpen() const {
        const std::lock_guard lock(mutex_);
        return source_ != nullptr;
    }
    // Replaces the file. If the new one lies elsewhere, rasters over its bands follow.
    std::shared_ptr<RasterSource> exchange(std::shared_ptr<RasterSource> source);
    // Whether the file is the result of a computed dataset, which updates it when somebody asks for it.
    bool isComputed() const { return isComputed_; }

private:
    mutable std::mutex mutex_;
    std::shared_ptr<RasterSource> source_;
    std::shared_ptr<const SourceShape> shape_;  // the last one
    std::atomic<bool> isComputed_ = false;
};

// Whether the file can mark the invalid pixels of these planes as it is. If its bands share a mask, it can't where other
// bands have valid ones.
bool keepsHoles(const RasterSource& file, int32_t first, int32_t column, int32_t row, std::span<const Plane> planes);
void checkHoles(const RasterSource& file, int32_t first, int32_t column, int32_t row,
                std::span<const Plane> planes);  // raises E_NOTIMPL if it can't
// Writes planes of any pixel type into the bands from `first` on. Parts outside of the file are cut off.
void writeInside(RasterSource& file, int32_t first, double column, double row, std::span<const Plane> planes);
// Calls work(column, row, planes) with the part of the planes that lies inside of the file.
void forPartInside(const RasterSource& file, double column, double row, std::span<const Plane> planes,
                   const std::function<void(int32_t, int32_t, std::span<const Plane>)>& work);

// The paths of the journals in which edits of the file's bands wait for a commit.
std::vector<std::string> journalsOf(const RasterSource& file);

// A colormap in the form that files store. Raises E_INVALIDARG for one that begins below 0.
Colors colorsOf(IRasterColormap* colormap);
Ref<IRasterColormap> newColormap(const Colors& colors);  // null without colours

// The result of a scan over all pixels of a band.
struct BandScan {
    uint64_t revision = 0;                       // of the file
    std::optional<StoredStatistics> statistics;  // empty when no pixel is valid
    std::optional<BandHistogram> histogram;      // empty, too, while nobody asked for it
};

// Computes the statistics of these bands and stores them with the file. Raises E_FAIL when a band has no valid pixel;
// the statistics of the others are stored all the same.
void computeStatistics(const std::shared_ptr<RasterSource>& file, std::span<const int32_t> bands,
                       int32_t step = 1);                          // reads every `step`-th column and row
StoredStatistics storedStatistics(IRasterStatistics* statistics);  // in the form that files store
// Whether another program has estimated them without saying from which pixels. Callers can't rely on these.
inline bool isEstimate(const StoredStatistics& statistics) {
    return statistics.isApproximate && statistics.skipX <= 1 && statistics.skipY <= 1;
}
std::string excludedText(const std::vector<double>& values);  // see StoredStatistics
// Stores the statistics and attribute tables of a catalog, or of an image in one, in the catalog.
void keepInCatalog(IUnknown* dataset);
// The same for what was measured. The open dataset has it anyway, so a catalog that can't be written is no failure. A full
// disk and a cancel are, as the next attempt may succeed.
void keepMeasured(IUnknown* dataset);

struct BandValues {
    uint64_t revision = 0;
    AttributeTable table;
};

// The state of a band that outlives its objects.
struct BandState {
    int32_t number = 0;                   // in the file, from 1
    std::atomic<bool> isAttached = true;  // false: the band was removed from the dataset
    std::string name;                     // replaces the name in the file
    std::string displayName;
    int32_t valueKind = 1;       // 1: the cells are values, not codes
    std::optional<Box2> extent;  // replaces the extent in the file
    Ref<IUnknown> masks[2];
    std::mutex scanMutex;
    std::shared_ptr<const BandScan> scan;  // the last one
    std::shared_ptr<const BandValues> values;

    std::shared_ptr<EditJournal> openEdits() const;  // null while nobody edits the band
    mutable std::mutex editMutex;
    std::shared_ptr<EditJournal> edits;
    std::weak_ptr<EditJournal> closedEdits;
    int transactions = 0;         // how many transactions have the edits open
    bool isEditedItself = false;  // edited through the band itself: the edits stay open then
    std::weak_ptr<EditedBand> editedBand;
    std::atomic<bool> isCommitting = false;
};

class RasterBand final
    : public Object<RasterBand, IRasterBand, IRasterBandEdit, IDataset, IRasterProps, IRasterDataset, IGeoDataset2,
                    IRasterPyramid, IRawPixels, IRasterBandImpl, IRasterGeometryOps, IRasterMaskPrivate,
                    IKestrowRasterBand, IRasterBandColormap, WorkspaceDescription, BandTransaction, IPixelSource,
                    IRasterPrjString, IRasterBandValidity> {
public:
    static constexpr Guid clsid = classes::RasterBand;
    static constexpr auto className = "RasterBand";
    static constexpr bool raisesErrors = true;

    static Ref<RasterBand> of(Ref<IRasterDataset2> dataset, std::shared_ptr<OpenDataset> open,
                              std::shared_ptr<BandState> state);

    // The following functions are for this library's own code. They raise E_FAIL when the band has no file any more.
    std::shared_ptr<RasterSource> file() const;  // the file that is open now
    int32_t number() const;
    BandInfo info() const;
    GridGeometry grid() const;  // of its cells, in its own reference
    std::string name() const;
    // The pixels that every reader of the band gets, uncommitted edits included.
    SourceBands pixels() const;
    HRESULT GetPixelSource(SourceBands* bands) override {
        return guarded([&] { *bands = pixels(); });
    }
    // Edits that can be undone. Pixels that are written while an operation is open aren't part of the file until they
    // are committed, whoever writes them.
    std::shared_ptr<EditJournal> edits();                 // creates the journal or resumes it
    void openEdits();                                     // for a transaction, until it closes them
    void closeEdits(const BandTransaction& transaction);  // the last transaction closes the journal
    void commitEdits();
    bool isCommitting() const;
    bool isStashing() const;
    bool hasEdits() const;      // whether any edits are in effect
    bool isAsStored() const;    // whether a newly opened file would show the same pixels in the same place
    bool awaitsCommit() const;  // also true for edits that nobody has open
    void writePixels(double column, double row, const Plane& plane);
    // Null when it is a band of another dataset.
    std::shared_ptr<BandState> stateIn(const std::shared_ptr<OpenDataset>& open) const {
        return openDataset_ == open ? state_ : nullptr;
    }

    // IDataset
    HRESULT get_Name(BSTR* name) override;
    HRESULT get_FullName(IName** name) override;
    HRESULT get_DisplayName(BSTR* name) override;
    HRESULT put_DisplayName(BSTR name) override;
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetRasterBand); }
    HRESULT get_Category(BSTR* category) override { return give(category, "Raster Band"); }
    HRESULT get_Subsets(IEnumDataset** subsets) override { return give(subsets, Ref<IEnumDataset>()); }
    HRESULT get_Workspace(IWorkspace** workspace) override;
    HRESULT get_PropertySet(IPropertySet** properties) override;
    HRESULT CanCopy(VARIANT_BOOL* can) override { return give(can, false); }  // also of IRasterBand and IRasterDataset
    HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_FAIL; }
    HRESULT CanDelete(VARIANT_BOOL* can) override { return tell(can, false); }
    HRESULT Delete() override { return E_FAIL; }
    HRESULT CanRename(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Rename(BSTR) override { return E_FAIL; }

    // IRasterBand
    HRESULT HasTable(VARIANT_BOOL* has) override;
    HRESULT HasStatistics(VARIANT_BOOL* has) override;
    HRESULT HasColormap(VARIANT_BOOL* has) override;
    HRESULT get_Statistics(IRasterStatistics** statistics) override;
    HRESULT ComputeStatsAndHist() override;
    HRESULT get_Histogram(IRasterHistogram** histogram) override;
    HRESULT get_Colormap(IRasterColormap** colormap) override;
    HRESULT AlterColormap(IRasterColormap* colormap) override;  // of IRasterBandColormap
    HRESULT get_AttributeTable(ITable** table) override;
    HRESULT get_RasterTable(IUnknown**) override { return E_NOTIMPL; }
    HRESULT get_Reserved(IUnknown** nothing) override { return give(nothing, Ref<IUnknown>()); }
    HRESULT get_RasterDataset(IRasterDataset** dataset) override { return give(dataset, dataset_); }
    HRESULT get_ValueKind(int32_t* kind) override;
    HRESULT put_ValueKind(int32_t kind) override;
    HRESULT get_PrimaryField(int32_t* field) override { return give(field, 0); }
    HRESULT put_PrimaryField(int32_t) override { return E_NOTIMPL; }
    HRESULT get_BandName(BSTR* name) override;  // also of IRasterBandImpl
    HRESULT SelectSubset(int32_t) override { return S_OK; }
    HRESULT get_Unit(BSTR* unit) override;

    // IRasterBandEdit. Histograms can't be set, as they follow from the pixels; ComputeStatsAndHist computes them.
    HRESULT AlterStatistics(IRasterStatistics* statistics) override;
    HRESULT AlterHistogram(IRasterHistogram* histogram) override;
    HRESULT ComputeStatistics(int32_t) override { return ComputeStatsAndHist(); }  // of all pixels, whatever the level

    // IRasterProps, IGeoDataset2. Size and pixel type are those of the file and can't be changed here.
    HRESULT get_Width(int32_t* width) override;
    HRESULT put_Width(int32_t) override { return E_FAIL; }
    HRESULT get_Height(int32_t* height) override;
    HRESULT put_Height(int32_t) override { return E_FAIL; }
    HRESULT get_PixelType(rstPixelType* type) override;
    HRESULT put_PixelType(rstPixelType) override { return E_FAIL; }
    HRESULT get_MapModel(IUnknown** model) override { return give(model, Ref<IUnknown>()); }
    HRESULT put_MapModel(IUnknown*) override { return E_NOTIMPL; }
    HRESULT get_NoDataValue(VARIANT* noData) override;
    HRESULT put_NoDataValue(VARIANT noData) override;
    HRESULT MeanCellSize(IPnt** size) override;
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override;
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT put_SpatialReference(ISpatialReference* reference) override;
    HRESULT get_Extent(IEnvelope** extent) override;
    HRESULT put_Extent(IEnvelope* extent) override;
    HRESULT get_GeodataXform(IGeodataXform** xform) override;
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override;
    HRESULT get_NativeExtent(IEnvelope** extent) override;
    HRESULT SetExtent(IEnvelope* extent, VARIANT_BOOL reset) override;
    HRESULT get_IsPixelToMapSimple(VARIANT_BOOL* simple) override;

    // IRasterDataset
    HRESULT get_Format(BSTR* format) override;
    HRESULT get_SensorType(BSTR* type) override;
    HRESULT get_CompressionType(BSTR* type) override;
    HRESULT CreateDefaultRaster(IRaster** raster) override;
    HRESULT OpenFromFile(BSTR path) override;
    HRESULT PrecalculateStats(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_CompleteName(BSTR* path) override;
    HRESULT OpenFromFileEx(BSTR path) override { return OpenFromFile(path); }

    // IRawPixels
    HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) override;
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT Write(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT AcquireCache(IUnknown** cache) override { return give(cache, Ref<IUnknown>()); }
    HRESULT ReturnCache(IUnknown*) override { return S_OK; }
    HRESULT Flush() override;

    HRESULT get_PrjString(BSTR* text) override {
        return guarded([&] { return give(text, file()->info()->reference.prjText()); });
    }

    // IRasterPyramid
    HRESULT get_Present(VARIANT_BOOL* present) override;
    HRESULT get_Levels(int32_t* levels) override;
    HRESULT get_CoarsestCellSize(IPnt** size) override;
    HRESULT Create() override;

    // IRasterBandImpl
    HRESULT HasHistogram(VARIANT_BOOL* has) override;
    HRESULT Refresh() override;
    HRESULT CreateStatistics(IRasterStatistics** statistics) override;
    HRESULT put_BandName(BSTR name) override;
    HRESULT HasUniqueValues(VARIANT_BOOL* has) override { return HasTable(has); }
    HRESULT get_UniqueValues(IUnknown** values) override;
    HRESULT get_BandIndex(int32_t* index) override;

    HRESULT get_Validity(vexaBandValidity* validity) override {
        if (!validity) return E_POINTER;
        return guarded([&] { *validity = static_cast<vexaBandValidity>(info().validity); });
    }

    HRESULT Synchronize(int32_t action, int32_t value) override;  // of IMetadata

    HRESULT putref_FirstMask(IUnknown* area) override { return keepMask(0, area); }
    HRESULT get_FirstMask(IGeometry** area) override { return giveMask(0, area); }
    HRESULT putref_SecondMask(IUnknown* area) override { return keepMask(1, area); }
    HRESULT get_SecondMask(IGeometry** area) override { return giveMask(1, area); }

protected:
    RasterBand& editedBand() override;
    Ref<IWorkspace> describingWorkspace() override;
    DescribedData describedData() override;
    // A band with an attribute table also answers as a table.
    HRESULT answerOther(const Guid& id, void** out) override;

private:
    std::shared_ptr<const PixelSource> withEdits(std::shared_ptr<const PixelSource> file) const;
    Resampling pyramidMethod() const;
    // The last scan if the pixels haven't changed since, else null.
    std::shared_ptr<const BandScan> lastScan() const;
    std::shared_ptr<const BandScan> scanOfBand();
    AttributeTable countedValues();  // the values that occur, in rising order
    std::optional<AttributeTable> likelyValues() const;
    HRESULT keepMask(size_t which, IUnknown* area);
    HRESULT giveMask(size_t which, IGeometry** area);
    // Another interface of the band's dataset; null for a band without a dataset.
    template<class I> Ref<I> dataset() const { return dataset_.query<I>(); }
    Ref<IGeodataXform> xform();  // from its cells to the map; null when no transform lies between them

    Ref<IRasterDataset2> dataset_;
    std::shared_ptr<OpenDataset> openDataset_;
    std::shared_ptr<BandState> state_;
};

}  // namespace vexa
