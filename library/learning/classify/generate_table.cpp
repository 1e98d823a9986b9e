// The object that has a function look through rasters, tile by tile, and puts what it finds into a table. The calling
// thread alone writes there, in the order of the tiles, so that the rows are the same however many workers there are.
#include <vexa/generation.h>

#include "command/raster_sources.h"
#include "learning/classify/output_table.h"
#include "learning/generate/tile_run.h"
#include "command/new_command.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/reference_questions.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/tables/objects.h"

#include <map>

namespace vexa {
namespace {

struct Search {
    Ref<IPropertySet> options;
    Ref<ITable> output;
    Ref<IEnvelope> extent;         // null: all
    Ref<IRasterInfo> environment;  // null: the raster's own cells
    Ref<ITable> features;          // null: whole tiles are looked through

    bool classifies() const { return property(options.get(), "Classify", false); }
};

// The tiles, or the features, of one raster after the other. Those that only this thread can read are a run of their own: see `begin`.
class TableCommands final : public Object<TableCommands, IRasterCommands> {
public:
    TableCommands(const Search& search, const Ref<IUnknown>& raster) : search_(search), raster_(raster) {
        const PreparedFunction first(raster);
        rasters_ = first.function.query<IRasterIterator>();
        if (!rasters_) return;
        VARIANT_BOOL inImageSpace = VARIANT_FALSE;
        check(rasters_->get_InImageSpace(&inImageSpace));
        check(rasters_->get_Count(&count));
        check(rasters_->Reset());
        inImageSpace_ = inImageSpace;
    }

    // Whether there are commands left; `stays` tells of the next ones whether they have to run on the calling thread.
    bool begin() {
        if (!findTiles()) return false;
        stays = ofCaller_;
        return true;
    }
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        return guarded([&] {
            if (!findTiles() || ofCaller_ != stays) return S_FALSE;
            attributes_[++id_] = ofRaster_;
            const size_t at = next_++;
            if (!search_.features)
                return give(command, newTileCommand(run_, run_.tiles.cellsOf(run_.places[at]).common(wanted_), id_));
            const Ref<IPropertySet> argument = copyOfValues(run_.common.get());
            setProperty(argument.get(), "WhereClause", Variant(chosen_[at]));
            return give(command, newCommand(run_.command, id_, Variant(argument)));
        });
    }
    Ref<IPropertySet> takeAttributes(int32_t id) {
        const auto found = attributes_.extract(id);
        return found ? found.mapped() : nullptr;
    }
    int64_t expected() const { return static_cast<int64_t>(size()) * std::max(count, 1); }
    const Variant& source() const { return source_->value; }

    int32_t count = 1, opened = 0;  // rasters
    bool stays = false;

private:
    size_t size() const { return search_.features ? chosen_.size() : run_.places.size(); }

    bool findTiles() {
        while (next_ == size()) {
            Ref<IUnknown> raster = std::exchange(raster_, nullptr);
            ofRaster_ = nullptr;
            if (rasters_) {
                Ref<IRaster> next;
                raster = nullptr;
                if (check(rasters_->Next(ofRaster_.out(), next.out())) == S_OK) raster = next;
                else rasters_ = nullptr;
            }
            if (!raster) return false;
            cut(raster);
            ++opened;
        }
        return true;
    }

    void cut(const Ref<IUnknown>& object) {
        const PreparedFunction finder(object);
        const Ref<IRaster> raster = rasterOf(finder.dataset.get(), inImageSpace_);
        run_ = {}, next_ = 0;
        chosen_.clear();
        run_.command = search_.classifies() ? "Classify" : "GenerateTable";
        check(raster.query<IRasterProps>()->get_SpatialReference(run_.reference.out()));
        GridGeometry& cells = run_.tiles.cells = gridOf(raster.get());
        Ref<IEnvelope> extent = search_.extent;
        if (search_.environment) {
            Ref<IPnt> size;
            double width = 0, height = 0;
            if (!extent) check(search_.environment->get_Extent(extent.out()));
            check(search_.environment->get_CellSize(size.out()));
            if (size) check(size->get_X(&width)), check(size->get_Y(&height));
            if (extent) ProjectCellSize(extent.get(), run_.reference.get(), width, height);
            if (width > 0 && height > 0) cells = GridGeometry::fitted(cells.extent(), width, height);
        }
        run_.tiles.width = finder.number("tx", 512), run_.tiles.height = finder.number("ty", 512);
        if (finder.seesWhole(cells)) run_.tiles.width = cells.columns, run_.tiles.height = cells.rows;
        constexpr auto noTiles = static_cast<HRESULT>(0x800482C8);
        if (run_.tiles.width < 1 || run_.tiles.height < 1) fail(noTiles, errorMessage(noTiles));

        wanted_ = {0, 0, cells.columns, cells.rows};
        if (extent)
            wanted_ = cells.window(boxIn(extent.get(), run_.reference.get()), CellCount::nearest).common(wanted_);
        if (!wanted_.isEmpty()) run_.places = TileGrid::listed(run_.tiles.window(cells.extentOf(wanted_)));
        else if (!rasters_) fail(E_FAIL, "The raster has no pixels in this area.");

        source_.emplace(finder.dataset.query<IRasterDataset>());
        ofCaller_ = source_->stays;
        run_.common = newPropertySet();
        const auto put = [&](const char* name, const Variant& value) { setProperty(run_.common.get(), name, value); };
        put("Raster", source_->value);
        put("ImageSpace", inImageSpace_);
        passOn(search_.options.get(), run_.common.get());
        if (!search_.classifies()) return;
        for (const char* name : {"ClassLabelFieldName", "SingleLabelFieldFound"})
            if (const Variant value = property(search_.options.get(), name); !value.empty()) put(name, value);
        Ref<IFields> fields;
        check(search_.output->get_Fields(fields.out()));
        put("OutRecordsetFields", Variant(fields));
        if (search_.features && !wanted_.isEmpty()) choose(finder);
    }

    // Those that the raster shows, some at a time.
    void choose(const PreparedFunction& finder) {
        const TableSource features(search_.features);
        ofCaller_ = ofCaller_ || features.stays;
        const GridGeometry& cells = run_.tiles.cells;
        const Ref<IEnvelope> area = newEnvelope(cells.extentOf(wanted_), run_.reference.get());
        setProperty(run_.common.get(), "Features", features.value);
        setProperty(run_.common.get(), "Extent", Variant(area));
        setProperty(run_.common.get(), "DX", Variant(cells.cellWidth));
        setProperty(run_.common.get(), "DY", Variant(cells.cellHeight));
        const auto shown = create<ISpatialFilter>(classes::SpatialFilter);
        check(shown->putref_Geometry(area.query<IGeometry>().get()));
        check(shown->put_SpatialRel(SpatialIntersects));
        const auto wanted = property(search_.options.get(), "FeatureFilter").object<IQueryFilter>();
        const std::vector<int64_t> ids =
            idsOf(search_.features.get(), CombineQueryFilters(shown.get(), wanted.get()).get());
        Bstr idName;
        check(search_.features->get_OIDFieldName(idName.out()));
        const auto most = static_cast<size_t>(5 * std::clamp(finder.number("batch_size", 4), 1, 1000));
        for (size_t i = 0; i < ids.size(); ++i) {
            if (i % most == 0) chosen_.push_back(idName.str() + " IN (");
            chosen_.back() += std::to_string(ids[i]) + (i % most == most - 1 || i + 1 == ids.size() ? ")" : ", ");
        }
    }

    const Search& search_;
    Ref<IUnknown> raster_;  // the only one, until it is cut
    Ref<IRasterIterator> rasters_;
    bool inImageSpace_ = false;
    std::optional<TileSource> source_;
    TileRun run_;
    CellWindow wanted_;
    std::vector<std::string> chosen_;  // clauses
    bool ofCaller_ = false;            // only the calling thread can read what these commands need
    size_t next_ = 0;
    int32_t id_ = 0;
    Ref<IPropertySet> ofRaster_;
    std::map<int32_t, Ref<IPropertySet>> attributes_;  // of the raster, by command
};

class GenerateTableHelper final : public Object<GenerateTableHelper, IGenerateTableHelper> {
public:
    static constexpr Guid clsid = classes::GenerateTableHelper;
    static constexpr auto className = "GenerateTableHelper";
    static constexpr bool raisesErrors = true;

    HRESULT CreateOutputTable(IUnknown* name, IUnknown* function, BSTR, ITable** table) override {
        if (!table) return E_POINTER;
        *table = nullptr;
        const auto wanted = queryAs<IDatasetName>(name);
        if (!wanted || !function) return E_INVALIDARG;
        return guarded([&] {
            return give(table, createOutputTable(wanted.get(), PreparedFunction(Ref(function)), options_.get()));
        });
    }
    HRESULT Generate(IUnknown* raster, IUnknown* extent, ITable* table, IUnknown* cancel) override {
        if (!raster || !table) return E_INVALIDARG;
        return guarded(
            [&] { generate(Ref(raster), queryAs<IEnvelope>(extent), table, queryAs<ITrackCancel>(cancel).get()); });
    }
    PROPERTY(int32_t, InstanceCount, workers_.count);
    HRESULT get_ExecutorOptions(IUnknown** options) override { return give(options, workers_.options); }
    HRESULT putref_ExecutorOptions(IUnknown* options) override { return keep(workers_.options, options); }
    HRESULT get_Commander(IUnknown** commander) override {
        return give(commander, workers_.executor.query<ICommandRunner>());
    }
    HRESULT putref_Commander(IUnknown* commander) override {
        return keep(workers_.executor, queryAs<ICommandExecution>(commander));
    }
    PROPERTY_OBJECT(IUnknown, Environment, environment_);
    HRESULT get_Properties(IPropertySet** properties) override {
        if (!properties) return E_POINTER;
        return guarded([&] {
            if (!options_) options_ = newPropertySet();
            return give(properties, options_);
        });
    }
    HRESULT putref_Properties(IPropertySet* properties) override { return keep(options_, properties); }

private:
    void generate(const Ref<IUnknown>& raster, const Ref<IEnvelope>& extent, ITable* table,
                  ITrackCancel* cancel) const {
        const Search search{options_, Ref(table), extent, environment_.query<IRasterInfo>(),
                            property(options_.get(), "Features").object<ITable>()};
        if (search.features && !search.classifies())
            fail(E_INVALIDARG, "Features are given to be classified, and nobody asks for that.");
        const auto commands = make<TableCommands>(search, raster);
        const Variant interest = property(options_.get(), "FeaturesOfInterest");
        RasterStatusHelper status(cancel);
        int32_t told = 0;
        while (commands->begin()) {
            if (told == 0) {
                const Variant text = property(options_.get(), "ProgressMessage");
                status.FireStart(commands->expected(), text.type() == VT_BSTR ? text.text() : std::string());
            }
            runCommands(commands.get(), workers_.terms(commands->source(), commands->stays, cancel),
                        [&](CommandResult& result) {
                            if (commands->count > 1 && told != commands->opened) {
                                told = commands->opened;
                                status.FireMessage(messageText(1098, {numberText(told), numberText(commands->count)}));
                            }
                            int32_t id = 0;
                            check(result.command->get_ID(&id));
                            const Ref<IPropertySet> attributes = copyOfValues(commands->takeAttributes(id).get());
                            if (!interest.empty()) setProperty(attributes.get(), "FeaturesOfInterest", interest);
                            if (const auto found = result.value.object<IUnknown>())
                                CopyRows(rowsIn(found).get(), attributes.get(), table);
                            status.FireSteps();
                        });
            told = std::max(told, 1);
        }
    }

    Workers workers_;
    Ref<IUnknown> environment_;
    Ref<IPropertySet> options_;
};
REGISTER_CLASS(GenerateTableHelper);

}  // namespace
}  // namespace vexa
