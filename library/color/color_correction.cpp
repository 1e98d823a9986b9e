// The correction as hosts hold it: a thin shell over its settings, a survey of the images and the stored corrections.
#include "color/balance/balance_images.h"
#include "color/catalog_survey.h"
#include "color/color_settings.h"
#include "color/correction_table.h"
#include "color/image_index.h"
#include "color/own_catalog.h"
#include "color/points/match_points.h"
#include "color/points/point_request.h"
#include "color/worker.h"

#include <vexa/mosaic.h>
#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/settings.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/item_place.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/path_tests.h"
#include "platform/tables/objects.h"

#include <algorithm>

#include <filesystem>
#include <mutex>
#include <thread>

namespace vexa {
namespace {

// What it works on. The table is that of a catalog, of which a selection may count alone.
struct ColorInput {
    Ref<IUnknown> mosaic, catalog, target;
    Ref<ISelectionSet> selection;
    Ref<IQueryFilter> filter;
    Ref<ITable> table;
};

std::string pathOf(IRaster* raster) {
    Ref<IRasterDataset> dataset;
    Bstr path;
    if (const auto more = queryAs<IRaster2>(raster)) check(more->get_RasterDataset(dataset.out()));
    if (dataset) check(dataset->get_CompleteName(path.out()));
    return path.str();
}

Ref<ITable> correctionsOf(const Ref<IUnknown>& mosaic) {
    const auto dataset = mosaic.query<IMosaicDataset>();
    if (!dataset) fail(E_INVALIDARG, "This isn't a mosaic dataset.");
    Ref<ITable> table;
    check(dataset->get_ColorCorrectionTable(table.out()));
    return table;
}

Ref<IRasterStatistics> statisticsOf(const BandColors& colors) {
    const auto statistics = create<IRasterStatistics>(classes::RasterStatistics);
    check(statistics->put_Minimum(colors.minimum));
    check(statistics->put_Maximum(colors.maximum));
    check(statistics->put_Mean(colors.mean));
    check(statistics->put_StandardDeviation(colors.deviation));
    return statistics;
}

class RasterColorCorrection final
    : public Object<RasterColorCorrection, ColorSettingsPart, IRasterCommandResults, IItemCorrections> {
public:
    static constexpr Guid clsid = classes::RasterColorCorrection;
    static constexpr auto className = "RasterColorCorrection";
    static constexpr bool raisesErrors = true;

    // What is corrected
    HRESULT PrepareMosaicDataset(IUnknown* target, IQueryFilter* filter, IUnknown* mosaic) override {
        if (!mosaic) return E_POINTER;
        return run([&] { bindMosaic(target, filter, mosaic); });
    }
    HRESULT PrepareCatalog(IUnknown* target, IQueryFilter* filter, IUnknown* catalog) override {
        if (!catalog) return E_POINTER;
        return run([&] { bindCatalog(target, filter, catalog); });
    }
    HRESULT PrepareSelectionSet(IUnknown* target, IQueryFilter* filter, ISelectionSet* selection) override {
        if (!selection) return E_POINTER;
        return run([&] { bindSelection(target, filter, selection); });
    }
    HRESULT PrepareRasterNames(IUnknown* target, IUnknown* names) override {
        if (!names) return E_POINTER;
        return run([&] { bindNames(target, names); });
    }
    HRESULT putref_MosaicDataset(IQueryFilter* filter, IUnknown* mosaic) override {
        if (!mosaic) return E_POINTER;
        return guarded([&] { bindMosaic(nullptr, filter, mosaic); });
    }
    HRESULT putref_Catalog(IQueryFilter* filter, IUnknown* catalog) override {
        if (!catalog) return E_POINTER;
        return guarded([&] { bindCatalog(nullptr, filter, catalog); });
    }
    HRESULT putref_SelectionSet(IQueryFilter* filter, ISelectionSet* selection) override {
        if (!selection) return E_POINTER;
        return guarded([&] { bindSelection(nullptr, filter, selection); });
    }
    HRESULT Reprepare() override {
        if (!input_.table) return S_FALSE;
        return run([&] { before_.reset(); });
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        return guarded([&] { reference_ = systemOf(reference), before_.reset(); });
    }

    // The stored corrections
    HRESULT putref_ColorCorrectionTable(ITable* table) override {
        if (!table) return E_POINTER;
        return guarded([&] {
            int64_t count = 0;
            check(table->RowCount(nullptr, &count));
            openStored(Ref(table));
            return count > 0 ? S_OK : S_FALSE;
        });
    }
    HRESULT LoadItem(ITable* table, IUnknown* raster, int32_t id) override {
        if (!raster) return E_POINTER;
        if (id < 0) return E_INVALIDARG;
        return run([&] {
            if (table) openStored(Ref(table));
            const auto bands = queryAs<IRasterBandCollection>(raster);
            int32_t count = 0;
            Ref<IRasterBand> band;
            VARIANT_BOOL hasColors = VARIANT_FALSE;
            if (bands) check(bands->get_Count(&count));
            if (count == 1) check(bands->Item(0, band.out())), check(band->HasColormap(&hasColors));
            if (hasColors) throw NotCorrected(653);
            return stored_ && stored_->of(id) ? S_OK : S_FALSE;
        });
    }
    HRESULT CorrectionOf(int64_t row, std::shared_ptr<const PlaneCorrection>* correction) override {
        return guarded([&] { *correction = stored_ ? stored_->of(row) : nullptr; });
    }
    HRESULT RowOf(IRaster* image, int64_t* row) override {
        return guarded([&] { *row = rowOf(pathOf(image)); });
    }
    uint64_t Revision() override { return stored_ ? stored_->revision() : 0; }
    HRESULT CorrectNamedRasterBlock(IRaster* raster, IPnt* topLeft, IPixelBlock* block) override {
        if (!block || !raster) return E_POINTER;
        return guarded([&] {
            const int64_t row = rowOf(pathOf(raster));
            return row > 0 ? correct(raster, row, topLeft, block) : S_FALSE;
        });
    }
    HRESULT CorrectItemBlock(IRaster* raster, int32_t id, IPnt* topLeft, IPixelBlock* block) override {
        if (!block || !raster) return E_POINTER;
        return guarded([&] { return correct(raster, id, topLeft, block); });
    }
    HRESULT AuxiliaryTableExists(IUnknown* mosaic, VARIANT_BOOL* exists) override {
        if (!mosaic) return E_POINTER;
        return guarded([&] { return tell(exists, correctionsOf(Ref(mosaic)) != nullptr); });
    }
    HRESULT DeleteAuxiliaryTable(IUnknown* mosaic) override {
        if (!mosaic) return E_POINTER;
        return guarded([&] {
            const Ref<ITable> table = correctionsOf(Ref(mosaic));
            if (!table) return;
            check(table.query<IDataset>()->Delete());
            showAnew(mosaic);
        });
    }
    HRESULT GetLocalStatsDataset(ITable* table, int32_t id, IRasterDataset** dataset) override {
        if (!table || !dataset) return E_POINTER;
        *dataset = nullptr;
        return run([&] {
            Ref<ICursor> rows;
            Ref<IRow> row;
            check(table->Search(newQueryFilter("ASSOCOBJECTID = " + std::to_string(id)).get(), rows.out()));
            if (check(rows->NextRow(row.out())) != S_OK) throw NotCorrected(680);
            if (const auto item = row.query<IRasterCatalogItem>()) check(item->get_RasterDataset(dataset));
            if (!*dataset) throw NotCorrected(681);
            return S_OK;
        });
    }
    HRESULT IsUpdateNeeded(IUnknown* mosaic, ISelectionSet* selection, IQueryFilter* filter, VARIANT_BOOL balance,
                           VARIANT_BOOL match, VARIANT_BOOL* needed) override {
        if (!mosaic || !needed) return E_POINTER;
        *needed = VARIANT_FALSE;
        if (balance || match) return S_OK;
        return guarded([&] {
            const Ref<ITable> corrections = correctionsOf(Ref(mosaic));
            int64_t selected = 0;
            if (selection) check(selection->get_Count(&selected));
            Ref<ITable> catalog;
            if (selected > 0) check(selection->get_Target(catalog.out()));
            else catalog = catalogOf(Ref(mosaic));
            if (!catalog) fail(E_FAIL, "The mosaic dataset has no catalog.");
            if (!corrections) return;
            const Table rows = tableBehind(corrections.get());
            if (rows.schema().find("SubsetIndex") >= 0 && rows.count({.where = "ASSOCOBJECTID = 0"}) > 1) return;
            std::vector<int64_t> images = idsOf(catalog.get(), filter);
            if (selected > 0) {
                Ref<IFIDSet> ids;
                check(selection->get_IDs(ids.out()));
                const std::vector<int64_t> chosen = idsOf(ids.get());
                std::erase_if(images, [&](int64_t id) { return !std::ranges::binary_search(chosen, id); });
            }
            *needed =
                std::ranges::any_of(
                    images,
                    [&](int64_t id) { return rows.idsOf({.where = "ASSOCOBJECTID = " + std::to_string(id)}).empty(); })
                    ? VARIANT_TRUE
                    : VARIANT_FALSE;
        });
    }
    HRESULT UpdateItemTimeStamps() override {
        if (!hasCorrected_ || own_) return S_FALSE;
        return guarded([&] { stampCorrected(tableBehind(input_.table.get())); });
    }

    // The image that overlaps most others, and of several the one with more in common with them.
    HRESULT GetDefaultTargetRaster(ISelectionSet* selection, IRasterDataset** raster) override {
        if (!selection || !raster) return E_POINTER;
        *raster = nullptr;
        return guarded([&] {
            Ref<ICursor> rows;
            check(selection->Search(nullptr, rows.out()));
            std::vector<Ref<IRow>> all;
            std::vector<Box2> extents;
            for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK;) {
                Ref<IGeometry> shape;
                if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(shape.out()));
                all.push_back(row), extents.push_back(shape ? extentOf(shapeOf(shape.get())) : Box2());
            }
            if (all.empty()) return;
            const ImageIndex index(extents);
            std::pair<size_t, double> most;
            size_t chosen = 0;
            for (size_t i = 0; all.size() > 2 && i < all.size(); ++i) {
                const std::vector<int32_t> others = index.touching(extents[i]);
                std::pair<size_t, double> own{others.size(), 0};
                for (const int32_t other : others) {
                    const Box2 common = extents[i].common(extents[static_cast<size_t>(other)]);
                    if (static_cast<size_t>(other) != i) own.second += common.width() * common.height();
                }
                if (own > most) most = own, chosen = i;
            }
            check(all[chosen].query<IRasterCatalogItem>()->get_RasterDataset(raster));
        });
    }

    // The target
    HRESULT putref_TargetRasterDataset(IUnknown* dataset) override {
        if (!dataset) return S_FALSE;
        return input_.target = Ref(dataset), usesTarget_ = true, S_OK;
    }
    HRESULT get_TargetRasterDataset(IUnknown** dataset) override { return give(dataset, input_.target); }
    HRESULT put_TargetRasterName(IUnknown* name) override {
        if (!name) return put_TargetRasterOID(-1);
        return guarded([&] {
            const auto named = queryAs<IName>(name);
            if (!named) fail(E_INVALIDARG, "This isn't the name of a raster.");
            Ref<IUnknown> opened;
            Bstr path;
            check(named->Open(opened.out()));
            if (const auto dataset = opened.query<IRasterDataset>()) check(dataset->get_CompleteName(path.out()));
            const int64_t row = rowOf(path.str());
            return row > 0 ? put_TargetRasterOID(in32Bits(row)) : S_FALSE;
        });
    }

    // What the survey found
    HRESULT GetMosaicStatistics(IRasterStatistics** statistics) override {
        if (!statistics) return E_POINTER;
        *statistics = nullptr;
        return guarded([&] {
            if (!survey_) return S_FALSE;
            const MosaicColors& mosaic = survey_->mosaic;
            return give(statistics,
                        statisticsOf({mosaic.range.least, mosaic.range.greatest, mosaic.mean, mosaic.deviation}));
        });
    }
    HRESULT GetItemStatistics(IUnknown* raster, int32_t band, IRasterStatistics** statistics) override {
        if (!raster || !statistics) return E_POINTER;
        *statistics = nullptr;
        return guarded([&] {
            const ImageColors* image = survey_ ? imageOf(rowOf(pathOf(queryAs<IRaster>(raster).get()))) : nullptr;
            if (!image || band < 0 || band >= static_cast<int32_t>(image->bands.size())) return S_FALSE;
            const auto place = static_cast<size_t>(band);
            const auto correction = stored_ ? stored_->of(image->id) : nullptr;
            if (!correction) return give(statistics, statisticsOf(image->bands[place]));
            const SourceBands pixels = pixelsOf(raster);
            if (pixels.count != survey_->mosaic.bands()) return S_FALSE;
            return give(statistics, statisticsOf(shownColors(pixels, *image, survey_->mosaic, *correction)[place]));
        });
    }
    HRESULT GetRasterIndex(int32_t id, int32_t* index) override {
        if (!index) return E_POINTER;
        if (!survey_) return S_FALSE;
        const ImageColors* image = imageOf(id);
        *index = image ? static_cast<int32_t>(image - survey_->images.data()) : -1;
        return image ? S_FALSE : S_OK;  // callers go by the index
    }

    HRESULT GetRasterMinMax(int32_t index, IDoubleArray** values) override {
        return tellBands(index, values, &BandColors::minimum, &BandColors::maximum);
    }
    HRESULT GetRasterMeanStdDev(int32_t index, IDoubleArray** values) override {
        return tellBands(index, values, &BandColors::mean, &BandColors::deviation);
    }

    // As a worker of another one
    HRESULT LoadParameters(IColorCorrectionParameters* parameters) override {
        return guarded([&] { worker_.emplace(parameters); });
    }
    HRESULT ComputeRasterParameters(IRaster* raster, IPropertySet* job, IColorCorrectionParameters** results) override {
        if (!raster || !job || !results) return E_POINTER;
        *results = nullptr;
        return guarded([&] {
            if (!worker_) fail(E_FAIL, "Nobody has said how the colours are corrected.");
            return give(results, worker_->measure(pixelsOf(raster), Args(Variant(Ref(job)))));
        });
    }

    // Whatever is missing or can't be read: there is no answer.
    HRESULT MatchPointColor(IPropertySet* request, IUnknown** reply) override {
        if (!request || !reply) return E_POINTER;
        *reply = nullptr;
        return guarded([&] {
            try {
                return give(reply, answerPoints(Args(Variant(Ref(request)))));
            } catch (const Failure& failure) {
                if (failure.code() == E_CANCELLED) throw;
                return S_FALSE;
            }
        });
    }

    HRESULT get_Message(BSTR* text) override { return give(text, message_); }
    HRESULT get_MessageWithConclusion(BSTR* text) override {
        if (!message_.empty()) message_ += " " + std::string(messageText(645));
        return give(text, message_);
    }

    // IRasterCommandResults: of a run that waits for its workers; none does.
    HRESULT Next(IUnknown** result) override {
        if (!result) return E_POINTER;
        return *result = nullptr, S_FALSE;
    }

protected:
    HRESULT drawingChanged() override {
        return guarded([&] {
            if (stored_) stored_->draw(drawing());
        });
    }

private:
    CorrectionDrawing drawing() const { return {settings.sigmoid, settings.contrast, settings.addsContrast}; }

    // Colours that can't be corrected are told, and no failure.
    template<class Work> HRESULT run(Work&& work) {
        message_.clear();
        HRESULT ended = guarded([&] {
            try {
                if constexpr (std::is_void_v<std::invoke_result_t<Work>>) return work(), correctAll();
                else return work();
            } catch (const NotCorrected& reason) {
                message_ = reason.text();
                return S_FALSE;
            }
        });
        if (failed(ended) && ended != E_NOTIMPL && ended != E_CANCELLED && message_.empty())
            message_ = messageText(604);
        return ended;
    }

    static Ref<ITable> catalogOf(const Ref<IUnknown>& mosaic) {
        const auto dataset = mosaic.query<IMosaicDataset>();
        if (!dataset) fail(E_INVALIDARG, "This isn't a mosaic dataset.");
        Ref<IFeatureClass> catalog;
        check(dataset->get_Catalog(catalog.out()));
        return catalog;
    }
    void bind(ColorInput input) {
        input_ = std::move(input), own_.reset();
        survey_.reset(), before_.reset(), rows_.clear(), hasCorrected_ = false;
    }
    void bindMosaic(IUnknown* target, IQueryFilter* filter, IUnknown* mosaic) {
        const Ref<IUnknown> held(mosaic);
        const Ref<ITable> catalog = catalogOf(held);
        bind({.mosaic = held, .target = Ref(target), .filter = Ref(filter), .table = catalog});
        openStoredOf(catalog);
    }
    void bindCatalog(IUnknown* target, IQueryFilter* filter, IUnknown* catalog) {
        const auto table = queryAs<ITable>(catalog);
        if (!table) fail(E_INVALIDARG, "This isn't a catalog.");
        bind({.catalog = Ref(catalog), .target = Ref(target), .filter = Ref(filter), .table = table});
        openStoredOf(table);
    }
    void bindSelection(IUnknown* target, IQueryFilter* filter, ISelectionSet* selection) {
        Ref<ITable> table;
        check(selection->get_Target(table.out()));
        bind({.target = Ref(target), .selection = Ref(selection), .filter = Ref(filter), .table = table});
        openStoredOf(table);
    }
    void bindNames(IUnknown* target, IUnknown* names) {
        const auto all = queryAs<IEnumDatasetName>(names);
        if (!all) fail(E_INVALIDARG, "These aren't names of rasters.");
        check(all->Reset());
        std::vector<std::string> images;
        SpatialReference reference = reference_;
        for (Ref<IDatasetName> name; check(all->Next(name.out())) == S_OK && name;) {
            Ref<IUnknown> opened;
            Bstr path;
            check(name.query<IName>()->Open(opened.out()));
            const auto dataset = opened.query<IRasterDataset>();
            if (!dataset) fail(E_INVALIDARG, "A name stands for no raster.");
            check(dataset->get_CompleteName(path.out()));
            images.push_back(path.str());
            if (!reference.isKnown()) reference = ItemRecord::of(path.str()).raster.reference;
        }
        auto own = std::make_shared<OwnCatalog>(images, reference);
        bind({.target = Ref(target), .table = newTable(own->table())});
        hold(std::move(own));
    }
    void hold(std::shared_ptr<OwnCatalog> own) {
        own_ = std::move(own);
        openStoredOf(newTable(own_->table()));
    }
    // The images, with a place for their corrections beside them.
    Table catalog() {
        const Table table = tableBehind(input_.table.get());
        if (input_.catalog && !own_) hold(std::make_shared<OwnCatalog>(table));
        return own_ ? own_->table() : table;
    }

    // Corrections that a catalog has, or will get.
    void openStoredOf(const Ref<ITable>& catalog) {
        const Table rows = tableBehind(catalog.get());
        if (const auto table = StoredCorrections::tableOf(rows.name())) openStored(rows.database().path(), *table);
    }
    void openStored(const Ref<ITable>& table) {
        const auto dataset = table.query<IDataset>();
        Ref<IWorkspace> home;
        Bstr path, name;
        if (dataset) check(dataset->get_Workspace(home.out()));
        if (home) check(home->get_PathName(path.out()));
        if (path.str().empty()) fail(E_INVALIDARG, "Corrections are read from tables in files alone.");
        check(dataset->get_Name(name.out()));
        openStored(path.str(), name.str());
    }
    void openStored(const std::string& path, const std::string& table) {
        stored_ = std::make_shared<StoredCorrections>(path, table);
        stored_->draw(drawing());
    }

    HRESULT correct(IRaster* raster, int64_t row, IPnt* topLeft, IPixelBlock* block) {
        const auto correction = stored_ ? stored_->of(row) : nullptr;
        if (!correction) return S_FALSE;
        const std::vector<Plane> planes = planesOf(block);
        if (planes.empty()) return S_OK;
        const auto [column, line] = topLeft ? coordsOf(topLeft) : std::pair(0.0, 0.0);
        GridGeometry cells = gridOf(raster);
        cells.left += column * cells.cellWidth, cells.top -= line * cells.cellHeight;
        cells.columns = planes[0].width, cells.rows = planes[0].height;
        Ref<ISpatialReference> reference;
        check(queryAs<IRasterProps>(raster)->get_SpatialReference(reference.out()));
        correction->apply(1, cells, systemOf(reference.get()), planes);
        return S_OK;
    }

    // An image of a catalog has its row in its path; of others the rows know the paths. 0: it is in none.
    int64_t rowOf(const std::string& path) {
        const std::lock_guard lock(rowsLock_);  // rasters that share this correction are read by several threads
        if (const auto known = rows_.find(path); known != rows_.end()) return known->second;
        if (const auto item = mosaicItemPath(path)) {
            std::error_code missing;  // rows of other catalogs have numbers of their own
            if (input_.table &&
                !std::filesystem::equivalent(item->catalog, tableBehind(input_.table.get()).database().path(), missing))
                return 0;
            return ItemPlace::find(item->catalog, item->condition).id;
        }
        if (rows_.empty() && input_.table) {
            const Table table = tableBehind(input_.table.get());
            const auto raster = static_cast<size_t>(table.schema().findRaster());
            Cursor rows = table.search();
            for (Row row; rows.next(row);)
                if (const auto* bytes = std::get_if<Blob>(&row.values.at(raster))) {
                    ItemRecord record = ItemRecord::unpack(*bytes);
                    record.findFrom(table.database().path());
                    rows_.emplace(record.raster.path, row.id);
                }
        }
        const auto found = rows_.find(path);
        return found == rows_.end() ? 0 : found->second;
    }
    // One value of all bands, then another.
    HRESULT tellBands(int32_t index, IDoubleArray** values, double BandColors::*first, double BandColors::*second) {
        if (!values) return E_POINTER;
        if (!survey_ || index < 0 || static_cast<size_t>(index) >= survey_->images.size()) return S_FALSE;
        return guarded([&] {
            std::vector<double> all;
            for (const auto member : {first, second})
                for (const BandColors& band : survey_->images[static_cast<size_t>(index)].bands)
                    all.push_back(band.*member);
            return give(values, newDoubleArray(all));
        });
    }
    const ImageColors* imageOf(int64_t id) const {
        const auto found = std::ranges::find(survey_->images, id, &ImageColors::id);
        return found == survey_->images.end() ? nullptr : &*found;
    }

    // Whoever shows the mosaic dataset next shows it as it is now.
    static void showAnew(IUnknown* mosaic) {
        Ref<IMosaicDefinition> definition;
        VARIANT_BOOL applies = VARIANT_FALSE;
        check(queryAs<IMosaicDataset>(mosaic)->get_Definition(definition.out()));
        check(definition->get_ApplyColorCorrection(&applies));
        check(definition->put_ApplyColorCorrection(applies));
    }

    HRESULT correctAll() {
        if (settings.balance == NoBalance && settings.matching == NoMatching) settings.balance = BalanceLocally;
        if (!isThreadCountTold_) threads_ = static_cast<int32_t>(std::max(1U, std::thread::hardware_concurrency()));
        const ColorSteps steps = whatToDo(settings, before_);
        if (steps.survey || !survey_) surveyAll();
        const bool isMatched = settings.matching != NoMatching;
        if (settings.balance == BalanceAtPoints && settings.preStretch != NoPreStretch)
            throw NotCorrected("Images are matched at places on the ground as they are: no stretch comes before that.");
        if (settings.balance == BalanceLocally || settings.balance == BalanceAtPoints) {
            if (steps.balance) settings.balance == BalanceLocally ? balanceAll() : matchPoints();
            if (isMatched) matchOnTop();
        } else if (steps.match || (isMatched && steps.balance)) matchAll();
        else if (steps.balance) balanceAll();
        before_ = settings;
        return S_OK;
    }
    // A raster, a dataset or the name of one.
    static SourceBands modelIn(Ref<IUnknown> target) {
        if (const auto name = target.query<IName>()) check(name->Open(target.out()));
        auto raster = target.query<IRaster>();
        if (const auto dataset = target.query<IRasterDataset2>()) check(dataset->CreateFullRaster(raster.out()));
        if (!raster) fail(E_INVALIDARG, "The picture whose colours are wanted is no raster.");
        return pixelsOf(raster.get());
    }
    void balanceAll() {
        const Table images = catalog();
        BalanceTerms terms{.threads = threads_,
                           .showsProgress = showsProgress_ != VARIANT_FALSE,
                           .home = images.database().path(),
                           .mask = {},
                           .masked = {},
                           .model = {}};
        if (mask_) terms.mask = pixelsOf(mask_.get());
        for (const int32_t id : valuesOf(maskIds_.query<ILongArray>().get())) terms.masked.push_back(id);
        std::ranges::sort(terms.masked);
        if (colors_) terms.model = pixelsOf(colors_.get());
        else if (input_.target) terms.model = modelIn(input_.target);
        message_ = balanceImages(images, *survey_, settings, terms);
        showCorrected();
    }
    int64_t firstToMatch() {
        int64_t first = usesTarget_ ? std::max(target_, 0) : 0;
        if (Ref<IUnknown> target = input_.target; first == 0 && target) {
            if (const auto name = target.query<IName>()) check(name->Open(target.out()));
            Bstr path;
            if (const auto dataset = target.query<IRasterDataset>()) check(dataset->get_CompleteName(path.out()));
            first = rowOf(path.str());
        }
        return first;
    }
    void matchAll() {
        const ColorMatchTerms terms = matchTerms(firstToMatch());
        if (terms.settled.size() == survey_->images.size()) return;
        tellLeft(matchImages(catalog(), *survey_, settings, terms));
        showCorrected();
    }
    // Stored corrections have no place for levels that come after a surface.
    void matchOnTop() {
        ColorMatchTerms terms = matchTerms(firstToMatch());
        terms.corrections = stored_.get(), terms.settled.clear();
        MatchedLevels matched = matchedLevels(catalog(), *survey_, settings, terms);
        std::map<int64_t, LevelMap> maps;
        for (size_t i = 0; i < matched.maps.size(); ++i)
            maps.emplace(survey_->images[i].id, std::move(matched.maps[i]));
        stored_->match(std::move(maps));
        tellLeft(matched.unmatched);
        message_ += std::string(message_.empty() ? "" : ". ") +
                    "Images that were balanced by surfaces are matched as long as this correction is held; the table "
                    "keeps their balance alone.";
    }
    void matchPoints() {
        const ColorMatchTerms terms = matchTerms(std::max(ColorSettingsPart::reference_, 0));
        if (terms.settled.size() == survey_->images.size()) return;
        tellLeft(matchAtPoints(catalog(), *survey_,
                               {.surface = settings.surface,
                                .excludesDark = excludesDark_ != VARIANT_FALSE,
                                .excludesBright = excludesBright_ != VARIANT_FALSE,
                                .looksAgain = matchesTiePoints_ != VARIANT_FALSE,
                                .ground = {.tiePoints = points_,
                                           .heights = ground_,
                                           .scale = {factor_, offset_, correctsGeoid_ != VARIANT_FALSE}}},
                               terms));
        showCorrected();
    }
    // A run that adds images leaves those that have a correction.
    ColorMatchTerms matchTerms(int64_t first) {
        ColorMatchTerms terms{.threads = threads_,
                              .showsProgress = showsProgress_ != VARIANT_FALSE,
                              .first = first,
                              .corrections = nullptr,
                              .settled = {}};
        if (!settings.isIncremental || !stored_) return terms;
        terms.corrections = stored_.get();
        for (const ImageColors& image : survey_->images)
            if (stored_->of(image.id)) terms.settled.push_back(image.id);
        std::ranges::sort(terms.settled);
        return terms;
    }
    void tellLeft(const std::vector<int64_t>& images) {
        for (const int64_t image : images)
            message_ +=
                (message_.empty() ? "These images share too little ground with others and keep their colors: " : ", ") +
                std::to_string(image);
    }
    // Pixels change by themselves wherever the images are shown; what was computed from them doesn't.
    void showCorrected() {
        hasCorrected_ = true;
        MosaicStore::open(catalog().database().path()).setStatistics({});
        if (input_.mosaic) showAnew(input_.mosaic.get());
    }
    void surveyAll() {
        survey_.reset();
        surveyTable();
        settings.lowClip = survey_->mosaic.lowClip, settings.highClip = survey_->mosaic.highClip;
        const auto limit = static_cast<int32_t>(RasterRegistry::GetDword("MaxRastersColorMatching", 200));
        if (settings.matching != NoMatching && survey_->images.size() > static_cast<size_t>(limit < 1 ? 200 : limit)) {
            survey_.reset();
            throw NotCorrected(650);
        }
    }
    void surveyTable() {
        if (!input_.table) throw NotCorrected(651);
        const Table table = tableBehind(input_.table.get());
        Query query = queryOf(input_.filter.get(), table.schema());
        if (input_.selection) {
            Ref<IFIDSet> ids;
            check(input_.selection->get_IDs(ids.out()));
            std::vector<int64_t> chosen = idsOf(ids.get());
            if (query.ids)
                std::erase_if(chosen,
                              [&](int64_t id) { return std::ranges::find(*query.ids, id) == query.ids->end(); });
            query.ids = std::move(chosen);
        }
        survey_ =
            surveyCatalog(table, std::move(query),
                          {.reference = reference_,
                           .grouping = settings.grouping,
                           .corrected = settings.isIncremental ? correctedAlike(catalog().database().path(), settings)
                                                               : std::unordered_set<int64_t>(),
                           .threads = threads_,
                           .showsProgress = showsProgress_ != VARIANT_FALSE});
    }

    ColorInput input_;
    std::shared_ptr<OwnCatalog> own_;  // of images that are in no mosaic dataset
    SpatialReference reference_;       // in place of the catalog's
    std::optional<SurveyedColors> survey_;
    std::optional<ColorSettings> before_;  // of the last run
    bool hasCorrected_ = false;            // images of this input
    std::shared_ptr<StoredCorrections> stored_;
    std::map<std::string, int64_t> rows_;  // by the paths of their images
    std::mutex rowsLock_;
    std::string message_;
    std::optional<ColorWorker> worker_;
};
REGISTER_CLASS(RasterColorCorrection);

}  // namespace
}  // namespace vexa
