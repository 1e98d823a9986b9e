// The base of all rasters over a list of bands. It has a grid, a spatial reference and a pixel type in which the bands
// are read, with resampling, projection and pixel filters on the way. Whatever callers don't set follows from the
// bands.
//
// Derived classes add their own interfaces and may complete themselves before each operation (`evaluate`).
#pragma once

#include <vexa/persist.h>
#include <vexa/pixel_filter.h>
#include <vexa/raster_dataset.h>
#include <vexa/raster_xformer.h>
#include <vexa/table.h>

#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/core/clone.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"
#include "platform/raster_store/value_scale.h"
#include "filter/filter_over.h"
#include "pixel/resampling_method.h"
#include "raster/band_collection.h"
#include "raster/raster_place.h"
#include "raster/raster_view.h"

#include <mutex>

namespace vexa {

class RasterSource;
class RasterStatusHelper;
struct RasterFormat;

// Lets others refer to a raster without keeping it alive. Only for use within this library.
struct IRasterLifetime : IUnknown {
    static constexpr Guid iid{"30089DF2-E500-4C2D-A6FB-903D19FCED67"};
    virtual std::weak_ptr<void> GetLifetime() = 0;  // expires with the raster
};

class BasicRaster : public BandCollection,
                    public IRaster,
                    public IRaster2,
                    public IRasterImpl,
                    public IGeoDataset2,
                    public IRasterProps,
                    public IRasterDefaultProps,
                    public IRasterAnalysisProps,
                    public IRasterPrivate,
                    public IPixelOperation,
                    public IRasterEdit,
                    public IRasterResamplingControl,
                    public IPixelSource,
                    public IRasterSettings,
                    public IRasterLifetime {
public:
    OBJECT_PART(IRaster, IRaster2, IRasterImpl, IGeoDataset2, BandCollection, IRasterProps, IRasterDefaultProps,
                IRasterAnalysisProps, IRasterPrivate, IPixelOperation, IRasterEdit, IRasterResamplingControl,
                IPixelSource, IRasterSettings, IRasterLifetime);

    // IRaster
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) override;
    HRESULT CreateCursor(IRasterCursor** cursor) override { return CreateCursorEx(nullptr, cursor); }
    HRESULT get_ResampleMethod(rstResamplingTypes* method) override { return give(method, this->method()); }
    HRESULT put_ResampleMethod(rstResamplingTypes method) override {
        return guarded([&] {
            resamplingMethod(method);  // raises an error for unknown ones
            const std::lock_guard turn(renewing_);
            settings_.method = method;
            invalidate();
        });
    }

    // IRaster2
    HRESULT get_GeodataXform(IGeodataXform** xform) override;  // from the cells to the map
    HRESULT put_GeodataXform(IGeodataXform* xform) override;
    HRESULT putref_GeoTransformations(IGeoTransformationOperationSet* transformations) override {
        return editSettings([&](RasterSettings& said) { said.transformations = Ref(transformations); });
    }
    HRESULT get_GeoTransformations(IGeoTransformationOperationSet** transformations) override {
        return give(transformations, settings_.transformations);
    }
    HRESULT get_AttributeTable(ITable** table) override;  // the only band's table, unless another one was set
    HRESULT putref_AttributeTable(ITable* table) override { return table_ = Ref(table), S_OK; }
    HRESULT get_Colormap(IRasterColormap** colormap) override;  // the only band's colormap, unless another one was set
    HRESULT putref_Colormap(IRasterColormap* colormap) override {
        const std::lock_guard turn(renewing_);
        settings_.colormap = Ref(colormap);
        return S_OK;
    }
    HRESULT get_RasterDataset(IRasterDataset** dataset) override;  // also of IRasterAnalysisProps
    HRESULT CreateCursorEx(IPnt* blockSize, IRasterCursor** cursor) override;
    HRESULT get_RasterXformer(IUnknown** xformer) override;
    HRESULT MapToPixel(double x, double y, int32_t* column, int32_t* row) override;
    HRESULT PixelToMap(int32_t column, int32_t row, double* x, double* y) override;
    HRESULT ToPixelColumn(double x, int32_t* column) override;
    HRESULT ToPixelRow(double y, int32_t* row) override;
    HRESULT ToMapX(int32_t column, double* x) override;
    HRESULT ToMapY(int32_t row, double* y) override;
    HRESULT GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) override;

    // IRasterProps, IRasterImpl, IGeoDataset2
    HRESULT get_Width(int32_t* width) override;
    HRESULT put_Width(int32_t width) override;
    HRESULT get_Height(int32_t* height) override;
    HRESULT put_Height(int32_t height) override;
    HRESULT get_PixelType(rstPixelType* type) override;
    HRESULT put_PixelType(rstPixelType type) override;
    HRESULT get_MapModel(IUnknown** model) override { return give(model, Ref<IUnknown>()); }
    HRESULT put_MapModel(IUnknown* model) override { return model ? E_NOTIMPL : E_POINTER; }
    HRESULT get_NoDataValue(VARIANT* noData) override;
    HRESULT put_NoDataValue(VARIANT noData) override;
    HRESULT MeanCellSize(IPnt** size) override;
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override;
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT put_SpatialReference(ISpatialReference* reference) override;
    HRESULT get_Extent(IEnvelope** extent) override;
    HRESULT put_Extent(IEnvelope* extent) override;
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override;
    HRESULT get_NativeExtent(IEnvelope** extent) override;
    HRESULT get_BandCount(int32_t* count) override { return get_Count(count); }
    HRESULT GetRaster(int32_t band, IRaster** raster) override;
    HRESULT CopyProperties(IRaster* source) override;

    // IRasterBandCollection
    HRESULT Add(IRasterBand* band, int32_t index) override;
    HRESULT get_Count(int32_t* count) override;
    HRESULT Clear() override;
    HRESULT Remove(int32_t index) override;
    HRESULT Item(int32_t index, IRasterBand** band) override;
    HRESULT AppendBands(IRasterBandCollection* bands) override;

    HRESULT SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                  IPropertySet* properties, IRasterDataset** dataset) override;

    // IRasterDefaultProps, IRasterAnalysisProps
    HRESULT get_DefaultPixelWidth(double* width) override;
    HRESULT get_DefaultPixelHeight(double* height) override;
    HRESULT get_DefaultUnionExtent(IEnvelope** extent) override;
    HRESULT get_DefaultIntersectExtent(IEnvelope** extent) override;
    HRESULT get_DefaultSpatialReference(ISpatialReference** reference) override;
    HRESULT ResetToDefault() override;
    HRESULT put_PixelWidth(double width) override;
    HRESULT get_PixelWidth(double* width) override;
    HRESULT put_PixelHeight(double height) override;
    HRESULT get_PixelHeight(double* height) override;
    HRESULT get_AnalysisExtent(IEnvelope** extent) override;
    HRESULT putref_AnalysisExtent(IEnvelope* extent) override;
    HRESULT MakePermanent() override { return S_OK; }

    // IRasterPrivate
    HRESULT put_Update(VARIANT_BOOL update) override;
    HRESULT get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) override;
    HRESULT get_InnerRaster(IRaster** raster) override { return give(raster, Ref<IRaster>(this)); }
    HRESULT put_Resampling(VARIANT_BOOL) override { return S_OK; }
    HRESULT get_Resampling(VARIANT_BOOL*) override { return S_OK; }
    HRESULT get_IgnoreXform(VARIANT_BOOL*) override { return S_OK; }
    HRESULT put_IgnoreXform(VARIANT_BOOL) override { return S_OK; }
    HRESULT UpdateDefaultProperties() override { return S_OK; }
    HRESULT ComputeNoDataValue(VARIANT*) override { return E_NOTIMPL; }
    HRESULT AdjustCellsize() override { return E_NOTIMPL; }
    HRESULT RemoveGeodataXform() override { return E_NOTIMPL; }
    HRESULT get_CellsizeType(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_CellsizeType(int32_t) override { return E_NOTIMPL; }
    HRESULT get_RasterXFormerProps(IUnknown**) override { return E_NOTIMPL; }

    HRESULT get_PixelFilter(IPixelFilter** filter) override { return give(filter, filter_); }
    HRESULT putref_PixelFilter(IPixelFilter* filter) override;
    HRESULT get_ResamplingHint(int32_t* hint) override { return give(hint, settings_.hint); }
    HRESULT put_ResamplingHint(int32_t hint) override {
        const std::lock_guard turn(renewing_);
        settings_.hint = hint;
        invalidate();
        return S_OK;
    }

    // IRasterSettings
    HRESULT GetSettings(RasterSettings* settings) override {
        return guarded([&] {
            const std::lock_guard turn(renewing_);
            *settings = settings_;
            // A resampler that a host has put into the raster's transformer counts as a setting, too.
            if (const rstResamplingTypes shown = shownMethod(); shown != method()) settings->method = shown;
        });
    }
    HRESULT PutSettings(const RasterSettings& settings) override {
        return editSettings([&](RasterSettings& said) { said = settings; });
    }
    HRESULT GetGrid(const RasterSettings& settings, GridGeometry* grid) override;

    std::weak_ptr<void> GetLifetime() override { return lifetime_; }

    // IRasterEdit
    HRESULT CanEdit(VARIANT_BOOL* can) override;
    HRESULT Write(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT Erase(IPnt*, IPixelBlock* block) override { return block ? E_FAIL : E_POINTER; }
    HRESULT Refresh() override;

    HRESULT GetPixelSource(SourceBands* bands) override {
        return whenEvaluated([&] {
            const std::lock_guard turn(renewing_);
            const WithPresentExtent now(*this);
            *bands = {view(grid()), 1, static_cast<int32_t>(bands_.size())};
        });
    }

protected:
    const Ref<ITable>& givenTable() const { return table_; }  // null while the band's own table applies
    // Completes the object before it acts; a failure stops the operation.
    virtual HRESULT evaluate() { return S_OK; }
    template<class Body> HRESULT whenEvaluated(Body&& body) {
        const HRESULT ready = evaluate();
        return ready < 0 ? ready : guarded([&] {
            followBands();
            return body();
        });
    }

    // For questions about the raster's place, which no other thread may move meanwhile. Reads of pixels don't hold the
    // lock, as their threads may ask the raster themselves.
    template<class Body> HRESULT evaluatedInTurn(Body&& body) {
        return whenEvaluated([&] {
            const std::lock_guard turn(renewing_);
            return body();
        });
    }
    // Takes over a changed grid first: for operations that return the grid.
    template<class Body> HRESULT evaluatedInNewPlace(Body&& body) {
        return whenEvaluated([&] {
            takeOverNextPlace();
            const std::lock_guard turn(renewing_);
            return body();
        });
    }
    // The same for operations with one answer, which is empty until the body gives it.
    template<class T, class Body> HRESULT whenEvaluated(T* answer, Body&& body) {
        return guarded(answer, [&] { return whenEvaluated(body); });
    }
    template<class T, class Body> HRESULT evaluatedInTurn(T* answer, Body&& body) {
        return guarded(answer, [&] { return evaluatedInTurn(body); });
    }
    template<class T, class Body> HRESULT evaluatedInNewPlace(T* answer, Body&& body) {
        return guarded(answer, [&] { return evaluatedInNewPlace(body); });
    }
    // While an object of this class exists, the raster has the present extent of its bands, so that operations on
    // the whole raster include all of their pixels. Its destructor restores the columns and rows that the host
    // knows.
    class WithPresentExtent {
    public:
        explicit WithPresentExtent(BasicRaster& raster) : raster_(raster), givenPlace_(raster.place_) {
            raster.takeOverNextPlace();
        }
        ~WithPresentExtent() {
            if (raster_.place_ == givenPlace_) return;
            if (!raster_.nextPlace_) raster_.nextPlace_ = raster_.place_;
            raster_.place_ = givenPlace_;
        }
        WithPresentExtent(const WithPresentExtent&) = delete;

    private:
        BasicRaster& raster_;
        const RasterPlace givenPlace_;
    };

    virtual SpatialReference referenceNow() { return place_.reference; }
    GridGeometry grid() const { return place_.grid(); }
    rstPixelType type() const { return settings_.type.value_or(bandsType_); }
    rstResamplingTypes method() const { return settings_.method.value_or(defaultMethod_); }
    void takeFrom(IUnknown& source);  // bands and properties of another raster, which keeps its own

    // All changes of the settings go through `editSettings`. Settings from which no place follows are refused, and
    // nothing changes.
    virtual HRESULT editSettings(const std::function<void(RasterSettings&)>& edit);
    void placeAnew(std::vector<Ref<IRasterBand>> bands, RasterSettings settings, bool bandsMoved = false);
    // Checks whether the files behind the bands have moved. The grid that the host knows stays valid for columns and
    // rows until the host asks for the grid again.
    void followBands();
    void keepGridOf(const RasterPlace& told);
    void takeOverNextPlace();
    void invalidate() {
        const std::lock_guard turn(renewing_);
        view_ = nullptr;
        isXformerOld_ = true;
    }

    const std::vector<BandTransforms>& bandTransforms() const { return bandTransforms_; }
    Box2 bandsExtent(bool unite) const;
    double bandCellSize(IRasterBand* band, const SpatialReference& reference, bool width) const;
    double largestCellSize(bool width) const;

    // The grid in which analysis reads the raster.
    struct Analysis {
        Box2 extent;
        double width = 0, height = 0;    // 0: not known
        void setExtent(Box2 newExtent);  // grown to whole cells on the right and at the bottom
    };
    Analysis& analysis();  // kept as long as the place is
    Analysis analysisOf(const RasterSettings& settings) const;
    HRESULT editAnalysisSettings(const std::function<void(RasterSettings&)>& edit);

    // The first band's value at a place, scaled and interpolated from the cells around it; empty where it has no data.
    std::optional<double> valueAt(Coord place);
    OpenPixels view(const GridGeometry& grid);  // the pixels as callers see them now, in this grid
    // Pixels as callers see them; a negative band number stands for all bands.
    void readPixels(int32_t column, int32_t row, int32_t band, IPixelBlock* block);
    void writePixels(double column, double row, int32_t band, IPixelBlock* block);

    // Others may read a raster through a mosaic or a function while its host reads it or moves it. What the raster
    // derives from its bands is renewed under this lock.
    std::recursive_mutex renewing_;
    std::vector<Ref<IRasterBand>> bands_;
    RasterSettings settings_;  // what callers have set
    RasterPlace place_;        // what follows from bands and settings; kept until they change
    rstResamplingTypes defaultMethod_ = ResampleNearest;
    int32_t referenceBand_ = -1;
    std::optional<RasterPlace> nextPlace_;  // where the bands have moved since the host was told the place
    bool keepsPlace_ = false;               // true while the caller is itself part of a read
    bool update_ = true;                    // false: the place stays, whatever happens to the bands

private:
    std::pair<std::shared_ptr<RasterSource>, CellWindow> plainSource() const;
    std::shared_ptr<RasterSource> saveBlocks(const std::string& path, const RasterFormat& format,
                                             std::vector<std::string> options, RasterStatusHelper& status);
    View viewIn(const GridGeometry& grid) const;
    rstResamplingTypes shownMethod() const;
    BandOfRaster bandOf(size_t index) const;
    bool hasCellsOfBands() const;
    bool canHaveColors() const { return bands_.size() == 1 && type() <= PT_U16 && type() != PT_S8; }
    RasterSettings::Area areaOf(IEnvelope* extent);
    void takeXform(RasterSettings& settings, IRaster& source) const;

    struct WrittenFile {
        std::weak_ptr<RasterSource> file;
        uint64_t losses;  // the file's count of lost writes before this one
    };
    void noteWriting(const std::shared_ptr<RasterSource>& file);

    std::vector<BandTransforms> bandTransforms_;
    PlacedParts parts_;
    // The datum transformations that held when the raster was placed. Its extent and its pixels both use them, whatever
    // is chosen later.
    Ref<IGeoTransformationOperationSet> transformations_;
    uint64_t movesSeen_ = 0;  // the count of moved rasters when this one was placed
    std::optional<Analysis> analysis_;
    bool isStale_ = false;  // bands or settings changed while the place had to stay
    rstPixelType bandsType_ = PT_U8;
    std::vector<WrittenFile> writtenFiles_;  // since the last flush
    Ref<IPixelFilter> filter_;
    std::optional<std::pair<BandOfRaster, ValueScale>> scaledBand_;  // how the first band scales its values
    // The last view, and what it was made of.
    OpenPixels view_;
    std::vector<BandOfRaster> viewedBands_;
    rstResamplingTypes viewedMethod_ = ResampleNearest;
    FilterState viewedFilter_;
    Ref<IRasterXformer> xformer_;
    bool isXformerOld_ = false;
    Ref<ITable> table_;
    const std::shared_ptr<void> lifetime_ = std::make_shared<char>();
};

}  // namespace vexa
