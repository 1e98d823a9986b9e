/*
 * Turns a TileRun into commands, one for each pair of slice and place, and returns each result
 * with the pair it belongs to. runTiles passes on a TileCommands enumerator, which builds a
 * command when asked for the next one, and later decodes the command's ID to find the pair again.
 * Beforehand, TileSource and TableSource settle whether the data can go to workers as a packed
 * name, and Workers::commandOptions sets up workers only if it can.
 */
#include "learning/generate/tile_run.h"

#include "command/new_command.h"
#include "command/pyramids_statistics.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/com/object.h"
#include "platform/core/server_site.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/window_around.h"
#include "platform/tables/objects.h"
#include "raster/raster_band.h"
#include "common/raster_log.h"

#include <algorithm>

namespace vexa {
namespace {

// Holds only a reference to the run, so the run must outlive the enumeration and keep its places
// and slices unchanged.
class TileCommands final : public Object<TileCommands, IRasterCommands> {
public:
    explicit TileCommands(const TileRun& run) : run_(run) {}

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        // An empty list of places ends here, before the divisions by its size.
        if (nextIndex_ == run_.places.size() * std::max<size_t>(1, run_.slices.size())) return S_FALSE;
        return guarded([&] {
            // All places of one slice come before the next slice. With 5 places and 2 slices,
            // index 7 gives slice 1, place 2 and, because the index has grown by then, ID 8.
            const size_t slice = nextIndex_ / run_.places.size(), place = nextIndex_++ % run_.places.size();
            WriteRasterLog("GenerateRasterHelper::Next: name = " + run_.command + ", ID = " + numberText(nextIndex_));
            return give(command, newTileCommand(run_, run_.cellsOf(run_.places[place]),
                                                static_cast<int32_t>(nextIndex_), slice));
        });
    }

private:
    const TileRun& run_;
    size_t nextIndex_ = 0;
};

// Bands of other implementations can't be asked and count as stored.
bool isAsStored(const Ref<IRasterDataset>& dataset) {
    for (const Ref<IRasterBand>& band : bandsIn(dataset.get())) {
        const Ref<RasterBand> own = implementation<RasterBand>(band.get());
        if (own && !own->isAsStored()) return false;
    }
    return true;
}

}  // namespace

TileSource::TileSource(const Ref<IRasterDataset>& dataset) : value(dataset), stays(true) {
    if (!isAsStored(dataset)) return;
    try {
        value = PackObject(nameOf(dataset).object().get());
        stays = false;
    } catch (const Failure&) {}  // a function of the host, which only this process knows
}

CommandOptions Workers::commandOptions(const Variant& raster, bool stays, ITrackCancel* cancel) const {
    CommandOptions terms;
    terms.cancel = cancel;
    terms.finish = newPropertySet();
    setProperty(terms.finish.get(), "Raster", raster);
    // Leaves the worker settings at their defaults, as only the calling thread can use this
    // raster.
    if (stays) return terms;
    Ref<IPropertySet> site;
    // Limit for servers that host content, whose processors are shared.
    constexpr int32_t manyForSites = 60, mostOfSites = 48;
    // RunningInServerEnvironment fills site, so it has to come before the property is read. On
    // such a host 60 workers become 48, while 59 stay 59.
    const bool isLimited = count >= manyForSites && RunningInServerEnvironment(&site) &&
                           equalNoCase(property(site.get(), "IsContentHive").text(), "true");
    terms.workers = isLimited ? mostOfSites : count;
    terms.executor = executor;
    if (count > 0) terms.server = options;
    return terms;
}

void passOn(IPropertySet* options, IPropertySet* commonArguments) {
    constexpr std::pair<const char*, const char*> names[]{
        {"_GPUInstance_", "GpuInstance"}, {"_nGPU_", "nGpus"}, {"_InferenceFn_", "InferenceFn"}, {"_JobID_", "JobID"}};
    for (const auto& [own, name] : names)
        if (const Variant value = property(options, own); !value.empty()) setProperty(commonArguments, name, value);
}

TableSource::TableSource(const Ref<ITable>& table) : value(table) {
    const auto dataset = table.query<IDataset>();
    Ref<IWorkspace> workspace;
    Bstr path;
    // Each early return leaves the table itself as the value and stays set.
    if (!dataset || failed(dataset->get_Workspace(workspace.out())) || !workspace) return;
    check(workspace->get_PathName(path.out()));
    if (path.str().empty() || path.str() == ":memory:") return;
    value = PackObject(newTableName(dataset.get()).get());
    stays = false;
}

std::vector<CellWindow> windowsIn(IEnvelope* area, ISpatialReference* reference, const GridGeometry& cells,
                                  CellRounding rounding) {
    std::vector<CellWindow> windows;
    for (const Box2& box : boxesIn(area, reference, cells.extent()))
        windows.push_back(cells.window(box, rounding).intersection({0, 0, cells.columns, cells.rows}));
    std::ranges::sort(windows, {}, &CellWindow::column);
    // Each window is cut where the previous one ends, so no cell is processed twice: columns 0 to
    // 99 and 95 to 199 become 0 to 99 and 100 to 199. A window wholly inside earlier columns
    // becomes empty and is dropped.
    int64_t end = 0;
    for (CellWindow& window : windows) {
        window = window.intersection({end, 0, cells.columns, cells.rows});
        if (!window.isEmpty()) end = window.column + window.columns;
    }
    std::erase_if(windows, [](const CellWindow& window) { return window.isEmpty(); });
    return windows;
}

// Gives one window around all requested cells of the tile, so cells between two parts are
// included. If no part meets the tile, or the run has no parts, it is the whole tile.
CellWindow TileRun::cellsOf(TilePlace place) const {
    const CellWindow all = tiles.cellsOf(place);
    CellWindow wanted;
    for (const CellWindow& part : parts)
        if (const CellWindow one = part.intersection(all); !one.isEmpty())
            wanted = wanted.isEmpty() ? one : windowAround(wanted, one);
    return wanted.isEmpty() ? all : wanted;
}

Ref<IRasterCommand> newTileCommand(const TileRun& run, const CellWindow& cells, int32_t id, size_t slice) {
    // Each command gets its own copy, since the values below differ from tile to tile.
    const Ref<IPropertySet> argument = copyOfValues(run.commonArguments.get());
    const auto put = [&](const char* name, const Variant& value) { setProperty(argument.get(), name, value); };
    put("Extent", Variant(newEnvelope(run.tiles.cells.extentOf(cells), run.reference.get())));
    put("Width", static_cast<int32_t>(cells.columns));
    put("Height", static_cast<int32_t>(cells.rows));
    put("Column", static_cast<int32_t>(cells.column));
    put("Row", static_cast<int32_t>(cells.row));
    // Without slices, the index 0 fails this test and the command gets no definition.
    if (slice < run.slices.size()) put("MdDef", Variant(run.slices[slice]));
    return newCommand(run.command, id, Variant(argument));
}

void runTiles(const TileRun& run, CommandOptions terms,
              const std::function<void(TilePlace, size_t slice, CommandResult&)>& take) {
    terms.expectedCount = static_cast<int64_t>(run.places.size() * std::max<size_t>(1, run.slices.size()));
    terms.workers = static_cast<int32_t>(std::min<int64_t>(terms.workers, terms.expectedCount));
    if (run.places.empty()) return;
    runCommands(make<TileCommands>(run).get(), terms, [&](CommandResult& result) {
        int32_t id = 0;
        check(result.command->get_ID(&id));
        // Reverses the numbering of TileCommands::Next: with 5 places, ID 8 gives 7, so place 2 of
        // slice 1. The results can therefore arrive in any order.
        const auto at = static_cast<size_t>(id - 1);
        take(run.places.at(at % run.places.size()), at / run.places.size(), result);
    });
}

}  // namespace vexa
