// The colour correction that hosts use. It holds the settings, a survey of the images and the stored corrections; the
// work is done in balance/, match/ and points/.
#include "color/balance/balance_images.h"
#include "color/catalog_survey.h"
#include "color/color_input.h"
#include "color/color_questions.h"
#include "color/color_settings.h"
#include "color/correction_table.h"
#include "color/points/match_points.h"
#include "color/points/point_request.h"
#include "color/record_in.h"
#include "color/worker.h"

#include <vexa/mosaic.h>
#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"
#include "platform/core/settings.h"
#include "platform/core/usable_cores.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/path_tests.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <thread>

namespace vexa {
namespace {

Ref<IRasterStatistics> statisticsOf(const BandColors& colors) {
    const auto statistics = create<IRasterStatistics>(classes::RasterStatistics);
    check(statistics->put_Minimum(colors.minimum));
    check(statistics->put_Maximum(colors.maximum));
    check(statistics->put_Mean(colors.mean));
    check(statistics->put_StandardDeviation(colors.deviation));
    return statistics;
}

// The pixels of such a raster are numbers of colours, and tell no brightness.
void refuseColormap(IUnknown* raster) {
    const auto bands = queryAs<IRasterBandCollection>(raster);
    int32_t count = 0;
    if (bands) check(bands->get_Count(&count));
    // A raster that is no band collection leaves the count at 0 and passes, as do rasters of
    // several bands: only a single band is tested for a colormap.
    if (count != 1) return;
    Ref<IRasterBand> band;
    VARIANT_BOOL hasColors = VARIANT_FALSE;
    check(bands->Item(0, band.out()));
    check(band->HasColormap(&hasColors));
    if (hasColors) throw NotCorrected(message::colormapNotCorrected);
}

// Holds one input at a time. The Prepare methods bind an input and correct it at once through run
// and correctAll; the putref methods for inputs only bind it, and Reprepare does the work later. A
// run surveys the images, computes corrections from the survey and has the mosaic redrawn. Readers
// then ask for corrections by row, or have a pixel block corrected in place. The settings come
// from ColorSettingsPart.
class RasterColorCorrection final
    : public Object<RasterColorCorrection, ColorSettingsPart, IRasterCommandResults, IItemCorrections> {
public:
    static constexpr Guid clsid = classes::RasterColorCorrection;
    static constexpr auto className = "RasterColorCorrection";
    static constexpr bool raisesErrors = true;

    // Input images
    HRESULT PrepareMosaicDataset(IUnknown* target, IQueryFilter* filter, IUnknown* mosaic) override {
        if (!mosaic) return E_POINTER;
        // The work returns nothing, which tells run to go on with correctAll once the input is
        // bound.
        return run([&] { bind(ColorInput::ofMosaic(mosaic), target, filter); });
    }
    HRESULT PrepareCatalog(IUnknown* target, IQueryFilter* filter, IUnknown* catalog) override {
        if (!catalog) return E_POINTER;
        return run([&] { bind(ColorInput::ofCatalog(catalog), target, filter); });
    }
    HRESULT PrepareSelectionSet(IUnknown* target, IQueryFilter* filter, ISelectionSet* selection) override {
        if (!selection) return E_POINTER;
        return run([&] { bind(ColorInput::ofSelection(selection), target, filter); });
    }
    HRESULT PrepareRasterNames(IUnknown* target, IUnknown* names) override {
        if (!names) return E_POINTER;
        // The names are read with the reference known at this moment, so putref_SpatialReference
        // has to come before this call.
        return run([&] { bind(ColorInput::ofNames(names, reference_), target); });
    }
    HRESULT putref_MosaicDataset(IQueryFilter* filter, IUnknown* mosaic) override {
        if (!mosaic) return E_POINTER;
        // This goes through guarded, not run: the input is bound, but nothing is surveyed or
        // corrected, and the message of the last run stays.
        return guarded([&] { bind(ColorInput::ofMosaic(mosaic), nullptr, filter); });
    }
    HRESULT putref_Catalog(IQueryFilter* filter, IUnknown* catalog) override {
        if (!catalog) return E_POINTER;
        return guarded([&] { bind(ColorInput::ofCatalog(catalog), nullptr, filter); });
    }
    HRESULT putref_SelectionSet(IQueryFilter* filter, ISelectionSet* selection) override {
        if (!selection) return E_POINTER;
        return guarded([&] { bind(ColorInput::ofSelection(selection), nullptr, filter); });
    }
    HRESULT Reprepare() override {
        if (!input_.isGiven()) return S_FALSE;
        // The input isn't bound again, so its filter and target stay in force for the new run.
        return run([&] { input_.refresh(); });
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        return guarded([&] { reference_ = systemOf(reference); });
    }

    // The stored corrections
    HRESULT putref_ColorCorrectionTable(ITable* table) override {
        if (!table) return E_POINTER;
        return guarded([&] {
            int64_t count = 0;
            check(table->RowCount(nullptr, &count));
            openStored(placeOf(table));
            takeOverSettings();
            // An empty table is opened all the same; S_FALSE only tells the host that it holds no
            // corrections yet.
            return count > 0 ? S_OK : S_FALSE;
        });
    }
    HRESULT LoadItem(ITable* table, IUnknown* raster, int32_t id) override {
        if (!raster) return E_POINTER;
        if (id < 0) return E_INVALIDARG;
        return run([&] {
            // The table is opened again only if it is another one, because a new StoredCorrections
            // would lose the matching that matchOnTop keeps in memory. A null table means the one
            // that is open.
            if (const auto place = table ? placeOf(table) : storedAt_; place != storedAt_) openStored(place);
            refuseColormap(raster);
            // This work returns a result, so run doesn't start a correction after it. S_OK says
            // that the image has a stored correction.
            return storedCorrections_ && storedCorrections_->of(id) ? S_OK : S_FALSE;
        });
    }
    // An image without a correction is no error here: the pointer is set to null.
    HRESULT CorrectionOf(int64_t row, std::shared_ptr<const PlaneCorrection>* correction) override {
        return guarded([&] { *correction = storedCorrections_ ? storedCorrections_->of(row) : nullptr; });
    }
    HRESULT RowOf(IRaster* image, int64_t* row) override {
        return guarded([&] { *row = input_.rowOf(pathOf(image)); });
    }
    uint64_t Revision() override { return storedCorrections_ ? storedCorrections_->revision() : 0; }
    HRESULT CorrectNamedRasterBlock(IRaster* raster, IPnt* topLeft, IPixelBlock* block) override {
        if (!block || !raster) return E_POINTER;
        return guarded([&] {
            const int64_t row = input_.rowOf(pathOf(raster));
            // A row of 0 or less means that the raster isn't an image of the input; its block is
            // left as it is.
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
            // Without a table there is nothing to delete or redraw, and the call succeeds.
            if (!table) return;
            check(table.query<IDataset>()->Delete());
            redraw(mosaic);
        });
    }
    HRESULT GetLocalStatsDataset(ITable* table, int32_t id, IRasterDataset** dataset) override {
        if (!table || !dataset) return E_POINTER;
        *dataset = nullptr;
        return run([&] {
            Ref<ICursor> rows;
            Ref<IRow> row;
            // Rows of the correction table refer to their image by ASSOCOBJECTID, not by their own
            // id. Only the first match is read; a missing row and a row without a raster give
            // different messages, both with S_FALSE.
            check(table->Search(newQueryFilter("ASSOCOBJECTID = " + std::to_string(id)).get(), rows.out()));
            if (check(rows->NextRow(row.out())) != S_OK) throw NotCorrected(message::noCorrectionRow);
            if (const auto item = row.query<IRasterCatalogItem>()) check(item->get_RasterDataset(dataset));
            if (!*dataset) throw NotCorrected(message::noLocalStatistics);
            return S_OK;
        });
    }
    HRESULT IsUpdateNeeded(IUnknown* mosaic, ISelectionSet* selection, IQueryFilter* filter, VARIANT_BOOL skipCheck,
                           VARIANT_BOOL skipCheckToo, VARIANT_BOOL* needed) override {
        if (!mosaic || !needed) return E_POINTER;
        *needed = VARIANT_FALSE;
        // Either flag is enough to skip the check, and the answer is then that no update is
        // needed.
        if (skipCheck || skipCheckToo) return S_OK;
        return guarded([&] {
            if (lackCorrections(Ref(mosaic), selection, filter)) *needed = VARIANT_TRUE;
        });
    }
    HRESULT UpdateItemTimeStamps() override {
        // Stamps are written only after this object has corrected images of the present input, and
        // only if the corrections lie with the input itself, not with a scratch copy.
        if (!hasCorrected_ || !input_.storesCorrections()) return S_FALSE;
        return guarded([&] { stampCorrected(input_.table()); });
    }

    HRESULT GetDefaultTargetRaster(ISelectionSet* selection, IRasterDataset** raster) override {
        if (!selection || !raster) return E_POINTER;
        *raster = nullptr;
        return guarded([&] { return give(raster, mostOverlapping(selection)); });
    }

    // Target image, whose colours the others take
    HRESULT putref_TargetRasterDataset(IUnknown* dataset) override {
        if (!dataset) return S_FALSE;
        input_.target = Ref(dataset);
        target_ = -1;
        // Marks the target as the host's choice: bind carries it over to the next input, and
        // matchAll doesn't replace it with the model it finds.
        usesTarget_ = true;
        return S_OK;
    }
    HRESULT put_TargetRasterOID(int32_t id) override {
        input_.target = nullptr;
        return ColorSettingsPart::put_TargetRasterOID(id);
    }
    HRESULT get_TargetRasterDataset(IUnknown** dataset) override {
        return guarded(dataset, [&] {
            // A target known by its id alone is looked up in the input; this also covers the model
            // that an earlier matchAll has chosen.
            const bool wasChosen = !input_.target && target_ > 0 && input_.isGiven();
            return give(dataset, wasChosen ? input_.imageIn(target_) : input_.target);
        });
    }
    HRESULT put_TargetRasterName(IUnknown* name) override {
        // Null clears the target, as the id -1 does.
        if (!name) return put_TargetRasterOID(-1);
        return guarded([&] {
            if (!queryAs<IName>(name)) fail(E_INVALIDARG, "This isn't the name of a raster.");
            const int64_t row = input_.rowOfImage(Ref(name));
            // An image that isn't in the input changes nothing, and the earlier target stays.
            return row > 0 ? put_TargetRasterOID(in32Bits(row)) : S_FALSE;
        });
    }

    // Results of the survey
    HRESULT GetMosaicStatistics(IRasterStatistics** statistics) override {
        return guarded(statistics, [&] {
            if (!survey_) return S_FALSE;
            const MosaicColors& mosaic = survey_->mosaic;
            return give(statistics,
                        statisticsOf({mosaic.range.minimum, mosaic.range.maximum, mosaic.mean, mosaic.deviation}));
        });
    }
    HRESULT GetItemStatistics(IUnknown* raster, int32_t band, IRasterStatistics** statistics) override {
        if (!raster || !statistics) return E_POINTER;
        *statistics = nullptr;
        return guarded([&] {
            const ImageColors* image =
                survey_ ? imageOf(input_.rowOf(pathOf(queryAs<IRaster>(raster).get()))) : nullptr;
            // Bands are counted from 0, so an image of three bands accepts 0 to 2.
            if (!image || band < 0 || band >= static_cast<int32_t>(image->bands.size())) return S_FALSE;
            const auto place = static_cast<size_t>(band);
            const auto correction = storedCorrections_ ? storedCorrections_->of(image->id) : nullptr;
            // For an image without a correction, the values of the survey are still what is shown.
            // With one, they are worked out anew from the pixels and the correction.
            if (!correction) return give(statistics, statisticsOf(image->bands[place]));
            const SourceBands pixels = pixelsOf(raster);
            // The surveyed mosaic gives its values by band, so an image with another number of
            // bands can't be compared with it.
            if (pixels.count != survey_->mosaic.bands()) return S_FALSE;
            return give(statistics, statisticsOf(shownColors(pixels, *image, survey_->mosaic, *correction)[place]));
        });
    }
    HRESULT GetRasterIndex(int32_t id, int32_t* index) override {
        if (!index) return E_POINTER;
        if (!survey_) return S_FALSE;
        // The index is the place in the list of surveyed images: the third image has 2. It holds
        // only until the next survey, which builds the list anew.
        const ImageColors* image = imageOf(id);
        *index = image ? static_cast<int32_t>(image - survey_->images.data()) : -1;
        return image ? S_FALSE : S_OK;  // S_FALSE for a found image is intended: callers look at the index only
    }

    HRESULT GetRasterMinMax(int32_t index, IDoubleArray** values) override {
        return giveBandValues(index, values, &BandColors::minimum, &BandColors::maximum);
    }
    HRESULT GetRasterMeanStdDev(int32_t index, IDoubleArray** values) override {
        return giveBandValues(index, values, &BandColors::mean, &BandColors::deviation);
    }

    // Work as a worker for a correction that runs elsewhere
    HRESULT LoadParameters(IColorCorrectionParameters* parameters) override {
        // Has to be called before ComputeRasterParameters. A second call replaces the worker, and
        // if the new one can't be made, none is left.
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

    // A request that is incomplete or whose images can't be read gets S_FALSE and no reply.
    HRESULT MatchPointColor(IPropertySet* request, IUnknown** reply) override {
        if (!request || !reply) return E_POINTER;
        *reply = nullptr;
        return guarded([&] {
            try {
                return give(reply, answerPoints(Args(Variant(Ref(request)))));
            } catch (const Failure& failure) {
                // A cancelled request must reach the host as such; S_FALSE would look like a
                // request without an answer.
                if (failure.code() == E_CANCELLED) throw;
                return S_FALSE;
            }
        });
    }

    HRESULT get_Message(BSTR* text) override { return give(text, message_); }
    HRESULT get_MessageWithConclusion(BSTR* text) override {
        // The conclusion is added only to an existing message, so that a run with nothing to
        // report stays silent.
        return give(
            text, message_.empty() ? message_ : message_ + " " + std::string(messageText(message::colorsNotCorrected)));
    }

    // IRasterCommandResults serves runs that wait for their workers' results. Runs here never wait, so there is no
    // result to return.
    HRESULT Next(IUnknown** result) override {
        if (!result) return E_POINTER;
        return *result = nullptr, S_FALSE;
    }

protected:
    // Changed drawing options reach the open corrections at once, without a new survey or balance.
    // A table opened later gets them from openStored.
    HRESULT drawingChanged() override {
        return guarded([&] {
            if (storedCorrections_) storedCorrections_->draw(drawing());
        });
    }

private:
    CorrectionDrawing drawing() const { return {settings.sigmoid, settings.contrast, settings.addsContrast}; }

    std::string withImageName(const NotCorrected& reason) const {
        // The exception carries only the id of an image; its name is looked up in the input that
        // is bound now.
        return reason.textWith([&](int64_t image) { return idAndName(input_.table(), image); });
    }
    // Images that can't be corrected are no failure: the reason goes into the message, and the result is S_FALSE.
    template<class Work> HRESULT run(Work&& work) {
        message_.clear();
        HRESULT ended = guarded([&] {
            try {
                // Work without a return value is preparation, and the correction follows it; work
                // with one is complete, and its result is passed on.
                if constexpr (std::is_void_v<std::invoke_result_t<Work>>) return work(), correctAll();
                else return work();
            } catch (const NotCorrected& reason) {
                message_ = withImageName(reason);
                setErrorText(S_FALSE, message_, errorSource());
                return S_FALSE;
            }
        });
        // Set after failures, too, so that a host that watches the progress doesn't wait for the
        // end of a run that has broken off.
        if (showsProgress_) isFinished_ = VARIANT_TRUE;
        // Other failures get a general message if nothing better is known. A cancelled run and a
        // method that isn't implemented explain themselves by their code.
        if (failed(ended) && ended != E_NOTIMPL && ended != E_CANCELLED && message_.empty())
            message_ = messageText(message::colorsUnexpected);
        return ended;
    }

    void bind(ColorInput input, IUnknown* target, IQueryFilter* filter = nullptr) {
        // The host's target has to be taken out before the next line replaces the whole input. A
        // target passed to bind goes before it.
        const Ref<IUnknown> chosen = usesTarget_ ? input_.target : nullptr;
        input_ = std::move(input);
        input_.target = target ? Ref(target) : chosen;
        input_.filter = Ref(filter);
        // The survey describes the images of the previous input, and its ids and indices mean
        // nothing for this one.
        survey_.reset();
        hasCorrected_ = false;
        if (!usesTarget_) target_ = -1;  // forget the target that an earlier run chose
        openStoredOf(input_.table());
    }
    // The catalog in which corrections are stored: the input itself, or a scratch copy of it if it can't store them.
    Table catalog() {
        // home() may move the corrections to a scratch copy, so the state is noted before the
        // call. If it has changed, the corrections are opened again at their new place; otherwise
        // the object would go on reading those of the input.
        const bool wasAtHome = input_.storesCorrections();
        const Table home = input_.home();
        if (wasAtHome != input_.storesCorrections()) openStoredOf(home);
        return home;
    }

    // Opens the table with the catalog's corrections, which may not exist yet.
    void openStoredOf(const Table& catalog) {
        if (const auto table = StoredCorrections::tableOf(catalog.name()))
            openStored({catalog.database().path(), *table});
    }
    using TablePlace = std::pair<std::string, std::string>;  // paths of workspace and table
    static TablePlace placeOf(ITable* table) {
        const auto dataset = queryAs<IDataset>(table);
        Ref<IWorkspace> home;
        Bstr path, name;
        if (dataset) check(dataset->get_Workspace(home.out()));
        if (home) check(home->get_PathName(path.out()));
        // The path stays empty if the table is no dataset or has no workspace. This test therefore
        // also guards the use of dataset below.
        if (path.str().empty()) fail(E_INVALIDARG, "The table is in no file, so no corrections can be read from it.");
        check(dataset->get_Name(name.out()));
        return {path.str(), name.str()};
    }
    void openStored(const TablePlace& place) {
        storedCorrections_ = std::make_shared<StoredCorrections>(place.first, place.second);
        storedAt_ = place;
        // A new StoredCorrections doesn't know the drawing options yet, so they are passed on each
        // time a table is opened.
        storedCorrections_->draw(drawing());
    }
    // One thread or fewer becomes 0, which lets the caller do the work itself; 4 stays 4.
    size_t threads() const { return threads_ > 1 ? static_cast<size_t>(threads_) : 0; }
    bool hasMethod() const { return settings.balance != NoBalance || settings.matching != NoMatching; }
    // Takes over the settings of the stored corrections, unless the host has chosen a method.
    void takeOverSettings() {
        const auto before = hasMethod() || !storedCorrections_ ? std::nullopt : storedCorrections_->settings();
        if (!before || before->isMatched) return;  // the matching method isn't stored
        // Stored numbers may lie outside the methods and surfaces known here, so they are pulled
        // to the nearest one in range.
        settings.balance = std::clamp<int32_t>(before->balanceMethod, BalanceLocally, NoBalance);
        settings.surface = std::clamp<int32_t>(before->surfaceType, 0, ThirdOrderSurface);
        settings.preStretch = before->preStretch;
        settings.gamma = before->gamma;
    }

    HRESULT correct(IRaster* raster, int64_t row, IPnt* topLeft, IPixelBlock* block) {
        const auto correction = storedCorrections_ ? storedCorrections_->of(row) : nullptr;
        // S_FALSE tells the caller that the pixels are unchanged because the image has no
        // correction.
        if (!correction) return S_FALSE;
        const std::vector<Plane> planes = planesOf(block);
        if (planes.empty()) return S_OK;
        // Without a corner, the block starts at the first pixel of the raster.
        const auto [column, line] = topLeft ? coordsOf(topLeft) : std::pair(0.0, 0.0);
        GridGeometry cells = gridOf(raster);
        cells.left += column * cells.cellWidth;
        cells.top -= line * cells.cellHeight;
        // The first plane gives the size for the whole block.
        cells.columns = planes[0].width;
        cells.rows = planes[0].height;
        Ref<ISpatialReference> reference;
        check(queryAs<IRasterProps>(raster)->get_SpatialReference(reference.out()));
        correction->apply(1, cells, systemOf(reference.get()), planes);
        return S_OK;
    }

    // Returns the `firstValue` value of all bands, followed by the `secondValue` of all bands.
    HRESULT giveBandValues(int32_t index, IDoubleArray** values, double BandColors::*firstValue,
                           double BandColors::*secondValue) {
        if (!values) return E_POINTER;
        // Before a survey, or for an index out of range such as -1, the caller's pointer isn't
        // written. ColorCorrectionCommands passes -1 for images that weren't surveyed and counts
        // on this.
        if (!survey_ || index < 0 || static_cast<size_t>(index) >= survey_->images.size()) return S_FALSE;
        return guarded([&] {
            std::vector<double> all;
            // Three bands with minimums 0, 5, 9 and maximums 200, 210, 220 give 0, 5, 9, 200, 210,
            // 220.
            for (const auto member : {firstValue, secondValue})
                for (const BandColors& band : survey_->images[static_cast<size_t>(index)].bands)
                    all.push_back(band.*member);
            return give(values, newDoubleArray(all));
        });
    }
    // Needs a survey, which callers have to make sure of. The pointer leads into the survey's own
    // list and ends with it.
    const ImageColors* imageOf(int64_t id) const {
        const auto found = std::ranges::find(survey_->images, id, &ImageColors::id);
        return found == survey_->images.end() ? nullptr : &*found;
    }

    // Sets the same drawing option again, so that open views of the mosaic dataset are drawn anew.
    static void redraw(IUnknown* mosaic) {
        Ref<IMosaicDefinition> definition;
        VARIANT_BOOL applies = VARIANT_FALSE;
        check(queryAs<IMosaicDataset>(mosaic)->get_Definition(definition.out()));
        check(definition->get_ApplyColorCorrection(&applies));
        check(definition->put_ApplyColorCorrection(applies));
    }

    HRESULT correctAll() {
        // Images that are added should be corrected like those before them, so the stored settings
        // have to be in place before surveyAll looks for images corrected alike.
        if (settings.isIncremental) takeOverSettings();
        if (!hasMethod()) settings.balance = BalanceLocally;
        surveyAll();
        if (storedCorrections_) storedCorrections_->match({});  // drop the unstored matching of an earlier run
        const bool isMatched = settings.matching != NoMatching;
        if (settings.balance == BalanceAtPoints && settings.preStretch != NoPreStretch)
            throw NotCorrected("Images are matched at places on the ground as they are: no stretch comes before that.");
        // These two balances leave room for a matching on top. With any other balance, a chosen
        // matching is carried out by matchAll instead, and balanceAll runs only without one.
        if (settings.balance == BalanceLocally || settings.balance == BalanceAtPoints) {
            settings.balance == BalanceLocally ? balanceAll() : matchPoints();
            if (isMatched) matchOnTopIfPossible();
        } else if (isMatched) matchAll();
        else balanceAll();
        // This comes last because balanceAll overwrites the message; a report made earlier would
        // be lost.
        reportSkipped("These images show one value alone, or nothing, and keep their colors: ", survey_->mosaic.blank);
        return S_OK;
    }
    void balanceAll() {
        // Taken through catalog(), not from the input directly, as the corrections need a table
        // that can store them.
        const Table images = catalog();
        BalanceOptions options{.threads = threads(),
                               .showsProgress = showsProgress_ != VARIANT_FALSE,
                               .home = images.database().path(),
                               .mask = {},
                               .maskedImages = {},
                               .model = {}};
        if (mask_) options.mask = pixelsOf(mask_.get());
        for (const int32_t id : valuesOf(maskIds_.query<ILongArray>().get())) options.maskedImages.push_back(id);
        std::ranges::sort(options.maskedImages);
        if (colors_) {
            // The model's pixels are used as colors, so a raster whose pixels are only numbers of
            // colors is refused before it is read.
            refuseColormap(colors_.get());
            options.model = pixelsOf(colors_.get());
        }
        const BalancedImages balanced = balanceImages(images, *survey_, settings, options);
        // This replaces the message, and the reports that follow add to it.
        message_ = balanced.remark;
        reportSkipped("No pixel of these images counts for brightness, and they keep their colors: ", balanced.unseen);
        showCorrected();
    }
    int64_t firstToMatch() {
        // The row the host has named goes first, then the target image's row; 0 means that no
        // model is given. A model found by an earlier run doesn't count here, as usesTarget_ is
        // false then.
        if (usesTarget_ && target_ > 0) return target_;
        return input_.target ? input_.rowOfImage(input_.target) : 0;
    }
    void matchAll() {
        const ColorMatchOptions options = matchOptions(firstToMatch());
        // Settled images are taken from the survey, so equal numbers mean that all of them have a
        // correction and nothing is left to match.
        if (options.settledImages.size() == survey_->images.size()) return;
        const MatchedLevels matched = matchImages(catalog(), *survey_, settings, options);
        reportSkipped(matched.unmatchedImages);
        // Remembered so that the host can ask for the model that was used; bind forgets it again.
        if (!usesTarget_) target_ = in32Bits(matched.model);
        showCorrected();
    }
    // Matches the colours of balanced images. The table can't store a level map on top of a surface, so the match lasts
    // only as long as this object.
    void matchOnTop() {
        ColorMatchOptions options = matchOptions(firstToMatch());
        // The matching has to start from the balanced colors, so the corrections are handed over
        // even if the run isn't incremental.
        options.corrections = storedCorrections_.get();
        // Balanced images all have a correction by now, but none of them counts as settled,
        // because each one still needs its level map.
        options.settledImages.clear();
        MatchedLevels matchedMaps = matchedLevels(catalog(), *survey_, settings, options);
        std::map<int64_t, LevelMap> maps;
        // The maps come in the order of the surveyed images, so the place in the list leads to the
        // id.
        for (size_t i = 0; i < matchedMaps.maps.size(); ++i)
            maps.emplace(survey_->images[i].id, std::move(matchedMaps.maps[i]));
        storedCorrections_->match(std::move(maps));
        reportSkipped(matchedMaps.unmatchedImages);
        message_ +=
            std::string(message_.empty() ? "" : ". ") +
            "Images are matched on top of their balance as long as this correction is held; the table keeps the "
            "balance alone.";
    }
    // The balance is stored and shows even if the images can't be matched, so this is a remark, not the result.
    void matchOnTopIfPossible() {
        try {
            matchOnTop();
        } catch (const NotCorrected& reason) {
            // Only NotCorrected is turned into a remark; any other failure goes on to run.
            const std::string text = withImageName(reason);
            // The text is cut where it says that the colors aren't corrected, which would be
            // untrue after a balance. If it doesn't say so, find returns npos and the whole text
            // is kept.
            message_ += std::string(message_.empty() ? "" : ". ") + "The images are balanced, but not matched. " +
                        text.substr(0, text.find(messageText(message::colorsNotCorrected)));
        }
    }
    void matchPoints() {
        // This is the image number from the settings; the plain name would mean this class's own
        // member, the spatial reference. Negative numbers become 0, which stands for no model.
        const ColorMatchOptions options = matchOptions(std::max(ColorSettingsPart::reference_, 0));
        if (options.settledImages.size() == survey_->images.size()) return;
        reportSkipped(matchAtPoints(catalog(), *survey_,
                                    {.surface = settings.surface,
                                     .excludesDark = excludesDark_ != VARIANT_FALSE,
                                     .excludesBright = excludesBright_ != VARIANT_FALSE,
                                     .looksAgain = matchesTiePoints_ != VARIANT_FALSE,
                                     .ground = {.tiePoints = points_,
                                                .heights = ground_,
                                                .scale = {factor_, offset_, correctsGeoid_ != VARIANT_FALSE}}},
                                    options));
        showCorrected();
    }
    // In an incremental run, images that have a correction already are settled and stay unchanged.
    ColorMatchOptions matchOptions(int64_t modelImage) {
        // A model must be a surveyed image, since its colors come from the survey. The text tells
        // a blank image from one that wasn't chosen.
        if (modelImage > 0 && !imageOf(modelImage))
            throw NotCorrected("Nothing can be like image " + idAndName(input_.table(), modelImage) + ": it " +
                               (std::ranges::count(survey_->mosaic.blank, modelImage) > 0
                                    ? "shows one value alone, or nothing."
                                    : "isn't among the images that are corrected."));
        ColorMatchOptions options{.threads = threads(),
                                  .showsProgress = showsProgress_ != VARIANT_FALSE,
                                  .firstImage = modelImage,
                                  .corrections = nullptr,
                                  .settledImages = {}};
        // Outside an incremental run no image is settled, so earlier corrections don't keep an
        // image from being computed anew.
        if (!settings.isIncremental || !storedCorrections_) return options;
        options.corrections = storedCorrections_.get();
        for (const ImageColors& image : survey_->images)
            if (storedCorrections_->of(image.id)) options.settledImages.push_back(image.id);
        std::ranges::sort(options.settledImages);
        return options;
    }
    void reportSkipped(const std::vector<int64_t>& images) {
        reportSkipped("These images share too little ground with others and keep their colors: ", images);
    }
    void reportSkipped(const char* reason, const std::vector<int64_t>& images) {
        // The separator is needed only between two remarks, not before the first one or for an
        // empty list.
        if (!images.empty() && !message_.empty()) message_ += ". ";
        // The reason stands before the first image and a comma before each later one: for 4 and 9
        // it is written once, ahead of 4. The ids must differ, as a repeated first id would repeat
        // the reason.
        for (const int64_t image : images)
            message_ += (image == images[0] ? reason : ", ") + idAndName(input_.table(), image);
    }
    // Removes the stored statistics, which were computed from the uncorrected pixels. The pixels themselves are
    // corrected whenever they are read.
    void showCorrected() {
        hasCorrected_ = true;
        // catalog() is asked again because the corrections may lie in the scratch copy, whose
        // statistics are the ones to drop.
        MosaicStore::open(catalog().database().path()).setStatistics({});
        if (input_.mosaic) redraw(input_.mosaic.get());
    }
    // Threads mostly wait if the images lie on a server, so a container with one core needs several, too. For images on
    // its own disk they would only take memory.
    size_t usefulThreads() const {
        const Table images = input_.table();
        Query chosen = input_.chosenImages();
        chosen.fields.clear();
        Row first;
        // The first chosen image stands for all; if there is none or it can't be read as a record,
        // the images count as near.
        const auto image = images.schema().findRaster() >= 0 && images.search(chosen).readNext(first)
                               ? recordIn(images, first)
                               : std::nullopt;
        const bool isFarAway = image && IsDatasetURL(image->raster.path);
        // With one usable core on a machine of 32 threads, distant images get 8 threads and local
        // ones 1. If the number of hardware threads is unknown, the library reports 0, and the
        // usable cores decide.
        return std::max<size_t>(usableCores(), isFarAway ? std::min(std::thread::hardware_concurrency(), 8U) : 0);
    }
    void surveyAll() {
        survey_.reset();
        // The number has to be settled before the survey, which already reads with it. A number
        // set by the host is kept.
        if (!isThreadCountTold_) threads_ = static_cast<int32_t>(usefulThreads());
        const auto limit = static_cast<int32_t>(RasterRegistry::GetDword("MaxRastersColorMatching", 200));
        // A setting below 1 counts as the default of 200, because 0 would mean no limit to
        // surveyCatalog. The limit applies only if a matching is chosen.
        const int32_t maxImages = limit < 1 ? 200 : limit;
        survey_ = surveyCatalog(
            input_.table(), input_.chosenImages(),
            {.reference = reference_,
             .grouping = settings.grouping,
             .correctedImages = settings.isIncremental ? correctedAlike(catalog().database().path(), settings)
                                                       : std::unordered_set<int64_t>(),
             .maxImages = settings.matching == NoMatching ? 0 : static_cast<size_t>(maxImages),
             .threads = threads(),
             .showsProgress = showsProgress_ != VARIANT_FALSE});
        // The survey decides the clipping, and the steps after it read it from the settings, so
        // both must come from the same survey.
        settings.lowClip = survey_->mosaic.lowClip;
        settings.highClip = survey_->mosaic.highClip;
    }
    ColorInput input_;
    SpatialReference reference_;  // overrides the catalog's reference
    // Filled by surveyAll and emptied by bind; methods that give results return S_FALSE while it
    // is empty.
    std::optional<SurveyedColors> survey_;
    bool hasCorrected_ = false;  // whether images of this input have been corrected
    // Null until a table with corrections has been opened, so each use tests it first.
    std::shared_ptr<StoredCorrections> storedCorrections_;
    // Where storedCorrections_ was opened; the two are set together in openStored, and LoadItem
    // compares this place with the one it is given.
    TablePlace storedAt_;
    // Emptied at the start of each run and then extended by its steps.
    std::string message_;
    // Exists only after LoadParameters, and has no part in the runs on a whole catalog.
    std::optional<ColorWorker> worker_;
};
REGISTER_CLASS(RasterColorCorrection);

}  // namespace
}  // namespace vexa
