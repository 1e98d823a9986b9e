// Runs a complete export of training data: executes its commands, lists the chips in "map.txt" and adds up their
// statistics.
#include <vexa/dataset.h>
#include <vexa/distant_workers.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>
#include <vexa/training_data.h>

#include "command/dataset_lock.h"
#include "command/images_below.h"
#include "command/new_command.h"
#include "command/raster_sources.h"
#include "command/run_commands.h"
#include "learning/export/chip_files.h"
#include "learning/export/label_counts.h"
#include "learning/export/unfinished_export.h"
#include "learning/generate/tile_run.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/core/messages.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/core/shared_folder.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_input.h"
#include "platform/tables/objects.h"
#include "statistics/band_statistics.h"
#include "common/raster_log.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <thread>
#include <unordered_map>

namespace vexa {
namespace {

// The file "map.txt", which lists all chips. Lines are appended while chips are exported. Lines of earlier exports
// stay, except for chips that were overwritten.
class MapFile {
public:
    // In a cloud store the lines are gathered in a scratch file. The old list is copied there
    // first, because finish() writes the target as a whole and would otherwise drop the lines of
    // earlier exports. Duplicates left in the old list are removed here already.
    explicit MapFile(const std::string& folder)
        : target_(folder + "/map.txt"),
          path_(isWholeName(folder) ? scratch_.makeFolder("map_") + "/map.txt" : target_),
          isOld_(files::exists(target_)) {
        if (isOld_ && path_ != target_) replaceFile(path_, files::read(target_));
        putInOrder();
    }
    // The lines of one call are joined and appended in a single write. Each gets its own line end,
    // by which putInOrder() separates them later.
    void add(const std::vector<std::string>& lines) const {
        std::string text;
        for (const std::string& line : lines) text += line + '\n';
        addToFile(path_, text);
    }
    // Keeps only the last line of each chip.
    void finish() const {
        // Comes before the copy, so that the cloud store gets the ordered text. If there was no
        // old list and no line was added, the scratch file doesn't exist and the target isn't
        // written either.
        putInOrder();
        if (path_ != target_ && fileExists(path_)) files::write(target_, readFile(path_));
    }

private:
    // Keeps the last line of each chip at its place. For the lines A1, B1, A2, where A1 and A2
    // name the same chip, lastLines holds 3 for A and 2 for B, so B1, A2 remain. Nothing is done
    // if the list didn't exist when the object was made.
    void putInOrder() const {
        if (!isOld_) return;
        const std::string oldText = readFile(path_);
        std::unordered_map<std::string_view, size_t> lastLines;
        std::vector<std::string_view> lines;
        // The views point into oldText, which therefore must stay unchanged to the end of the
        // method. A last line without a line end is taken too, as substr() limits the length to
        // what is there.
        for (size_t at = 0; at < oldText.size(); at += lines.back().size() + 1) {
            lines.push_back(std::string_view(oldText).substr(at, oldText.find('\n', at) - at));
            // Counts from 1, since the line has already been added. The comparison below uses i +
            // 1 for that reason.
            lastLines[chipOf(lines.back())] = lines.size();
        }
        std::string after;
        for (size_t i = 0; i < lines.size(); ++i)
            if (lastLines[chipOf(lines[i])] == i + 1) after.append(lines[i]) += '\n';
        if (after != oldText) replaceFile(path_, after);
    }
    // The number of the chip in a line, which identifies it even if the image format or the folder of its class has
    // changed.
    static std::string_view chipOf(std::string_view line) {
        // "images/000000000012.tif" gives "/000000000012". The distance from the slash to the
        // point includes the slash, so "> 12" asks for at least 12 digits, and a short name such
        // as "/2.5" is passed over. A line without such a number stands for itself, so that only
        // an equal line replaces it.
        for (size_t at = line.find('/'); at != std::string_view::npos; at = line.find('/', at + 1)) {
            const size_t end = line.find_first_not_of("0123456789", at + 1);
            if (end != std::string_view::npos && line[end] == '.' && end - at > 12) return line.substr(at, end - at);
        }
        return line;
    }
    const std::string target_;
    // Must be declared before path_, as members are initialised in the order of their declaration
    // and path_ takes its folder from here.
    ScratchFileHelper scratch_;
    const std::string path_;  // in a cloud store the file is written as a whole at the end
    const bool isOld_;
};

// Sums over the parts of an export, those made now as well as those recorded by a stopped one. The
// parts' properties end in "ThisBundle"; the sums are stored under the same names without that
// ending.
struct Totals {
    Totals(size_t classes, size_t instanceClasses)
        : features(LabelCounts::features, classes),
          instances(LabelCounts::features, instanceClasses),
          pixels(LabelCounts::pixels, classes) {}

    double writtenCount = 0, nextNumber = 0;
    LabelCounts features, instances, pixels;
    std::vector<Moments> bands, bands2;

    void add(IPropertySet* part) {
        const double made = property(part, "NumTilesWrittenThisBundle", 0.0);
        if (made <= 0) return;  // the reserved numbers weren't used
        writtenCount += made;
        // The maximum rather than the latest value, so that the result doesn't depend on the order
        // in which the parts are added.
        nextNumber = std::max(nextNumber, property(part, "NextTileIndexThisBundle", 0.0));
        // A part without the property leaves the total as it is. Passing all.of makes the part's
        // counts be read as the same kind, features or pixels, as the total they are merged into.
        const auto counts = [&](const char* name, LabelCounts& all) {
            if (const auto some = property(part, name).object<IPropertySet>())
                all.merge(LabelCounts(all.of, some.get()));
        };
        counts("ExportTrainStatsThisBundle", features);
        counts("InstanceTrainStatsThisBundle", instances);
        counts("ClassPixelStatsThisBundle", pixels);
        add(bands, property(part, "AccuTileStatsThisBundle"));
        add(bands2, property(part, "AccuTileStats2ThisBundle"));
    }

    Ref<IPropertySet> storedForm() const {
        const Ref<IPropertySet> set = newPropertySet();
        const auto put = [&](const char* name, const Variant& value) { setProperty(set.get(), name, value); };
        put("NumTilesWritten", writtenCount);
        put("NextTileIndex", nextNumber);
        // Counts without images are left out, so a reader must expect these properties to be
        // missing. The two numbers above are stored even when they are 0.
        if (features.images > 0) put("ExportTrainStats", Variant(features.storedForm()));
        if (instances.images > 0) put("InstanceTrainStats", Variant(instances.storedForm()));
        if (pixels.images > 0) put("ClassPixelStats", Variant(pixels.storedForm()));
        if (!bands.empty()) put("AccuTileStats", numbersOf(bands));
        if (!bands2.empty()) put("AccuTileStats2", numbersOf(bands2));
        return set;
    }

private:
    // Reads seven numbers for each band, in the order that numbersOf() writes. Positions 2 and 3
    // hold the finished mean and deviation; they are skipped, because only the running values at
    // 4, 5 and 6 can be merged with those of other parts.
    static void add(std::vector<Moments>& bands, const Variant& part) {
        const std::vector<double> numbers = valuesOf(part.object<IDoubleArray>().get());
        // The list only grows, so a part with fewer bands leaves the rest unchanged. 14 numbers
        // make 2 bands, and those from index 7 on go to band 1. An incomplete group at the end is
        // ignored.
        bands.resize(std::max(bands.size(), numbers.size() / 7));
        for (size_t i = 0; i + 7 <= numbers.size(); i += 7)
            bands[i / 7].merge({numbers[i], numbers[i + 1], numbers[i + 6], numbers[i + 4], numbers[i + 5]});
    }
    static Variant numbersOf(const std::vector<Moments>& bands) {
        std::vector<double> numbers;
        for (const Moments& sums : bands) {
            BandStatistics band;
            // Works on a copy of the sums, so that the totals themselves stay as they are and
            // could take further parts.
            band.running = sums;
            band.finish();
            numbers.insert(numbers.end(), {sums.minimum, sums.maximum, band.mean, band.deviation, sums.mean,
                                           sums.squares, sums.weight});
        }
        return Variant(newDoubleArray(numbers));
    }
};

// A text that changes with any parameter or input file of the export; empty if the state of the inputs can't be
// determined.
std::string termsOf(const Ref<IRaster>& raster, IUnknown* features, const Ref<IPropertySet>& commonSet) {
    // run() calls this before it puts the chip numbers and the temporary copies of tables into
    // commonSet. Those can differ from one run to the next, and with them in the text a stopped
    // export would not be recognised as the same.
    const Args args{Variant(commonSet)};
    try {
        std::vector<std::string> files = valuesOf(args.object<IStringArray>("ImageSequenceStringArray").get());
        Ref<IRasterDataset> dataset;
        check(raster.query<IRaster2>()->get_RasterDataset(dataset.out()));
        for (const Ref<IRasterDataset>& image : imagesBelow(dataset.get())) files.push_back(completeName(image.get()));
        // Fails for a table that a host brings itself. The text is then empty, and run() keeps no
        // record from which a stopped export could go on.
        if (features) files.push_back(tableBehind(features).database().path());
        const std::vector<uint8_t> packed = PackObject(commonSet.get()).list<uint8_t>();
        std::string options(packed.begin(), packed.end());
        for (const std::string& file : files) {
            // Size and time stand for the content of a file, which would take too long to read.
            const FileStamp stamp = stampOf(file);
            options +=
                file + numberText(stamp.size) + " " + numberText(stamp.seconds) + " " + numberText(stamp.nanoseconds);
        }
        return options;
    } catch (const Failure&) {
        return "";
    }
}

// Tables in folders are read whole into memory, by each worker again. A copy in a GeoPackage serves all of them.
void shareTable(const Ref<IPropertySet>& commonSet, const char* name, IUnknown* features, const std::string& folder) {
    // A table without a workspace, or whose workspace is no folder, keeps the source that Export()
    // has put into commonSet.
    const auto dataset = queryAs<IDataset>(features);
    Ref<IWorkspace> workspace;
    VARIANT_BOOL isFolder = VARIANT_FALSE;
    if (!dataset || failed(dataset->get_Workspace(workspace.out())) || !workspace ||
        failed(workspace->IsDirectory(&isFolder)) || !isFolder)
        return;
    std::optional<Table> source;
    if (failed(guarded([&] { source = tableBehind(features); }))) return;  // a host's own table
    const Database base = Database::open(joinPath(folder, std::string(name) + ".gpkg"), Database::create);
    Table copy = Database(base).createTable("Features", source->schema());
    // One transaction holds all rows, as SQLite would otherwise commit each insert separately,
    // which is slow. If a row fails, the exception leaves the function before the commit and
    // before the property is changed.
    Transaction transaction(base);
    Cursor rows = source->search();
    for (Row row; rows.readNext(row);) copy.insert(row);
    transaction.commit();
    // Replaces the source of the same name, so this has to happen before Init() hands commonSet to
    // the commands.
    setProperty(commonSet.get(), name, TableSource(newTable(copy, newWorkspace(base))).value);
}

// Export() checks the inputs and replaces them, in a copy of the parameters, by sources that
// workers can open. run() then locks the folder, settles the chip numbers, has the commands
// executed and gathers their results. The number of workers and the server object are read when
// Export() is called, so they have to be set before.
class ExportTrainingData final : public Object<ExportTrainingData, IExportTrainingData, IRasterCommandResults> {
public:
    static constexpr Guid clsid = classes::ExportTrainingData;
    static constexpr auto className = "ExportTrainingData";
    static constexpr bool raisesErrors = true;

    HRESULT Export(IUnknown* raster, IUnknown* secondRaster, IUnknown* classifiedRaster, IUnknown* features,
                   IUnknown* instances, IPropertySet* parameters, ITrackCancel* cancel,
                   IPropertySet** result) override {
        if (!raster || !parameters) return E_INVALIDARG;
        return guarded(result, [&] {
            // Refused here, before run() locks the folder or writes anything into it.
            if (server_ && !server_.query<IDistantWorkers>())
                fail(E_NOTIMPL, "The server object brings no workers that can make chips.");
            // Sources, extent and chip numbers are added below; the copy keeps them out of the
            // caller's set.
            const Ref<IPropertySet> commonSet = copyOfValues(parameters);
            bool stays = false;  // on the calling thread, if an input can't be opened by others
            for (const auto& [name, given] : {std::pair<const char*, IUnknown*>{"Raster", raster},
                                              {"Raster2", secondRaster},
                                              {"ClassifiedRaster", classifiedRaster}})
                if (given) {
                    Ref<IRasterDataset> dataset;
                    check(rasterBehind(Variant(Ref(given))).query<IRaster2>()->get_RasterDataset(dataset.out()));
                    if (!dataset) fail(E_INVALIDARG, "The input is no dataset, so no chips can be made of it.");
                    const TileSource source(dataset);
                    setProperty(commonSet.get(), name, source.value);
                    // A single input that stays is enough: the whole export then runs with 0
                    // workers, whatever NumWorkers says.
                    stays = stays || source.stays;
                }
            for (const auto& [name, given] :
                 {std::pair<const char*, IUnknown*>{"FeatureClass", features}, {"InstanceFeatureClass", instances}}) {
                if (!given) continue;
                const auto table = queryAs<IFeatureClass>(given);
                if (!table) fail(E_INVALIDARG, "The features for the labels are no table of features.");
                const TableSource source(table);
                setProperty(commonSet.get(), name, source.value);
                stays = stays || source.stays;
            }
            Ref<IRaster> image = rasterBehind(Variant(Ref(raster)));
            // In this mode the raster is made anew from its dataset. run() takes size, extent and
            // spatial reference from the new raster, not from the one passed in.
            if (equalNoCase(Args(Variant(commonSet)).text("ImageSpaceMode"), "PIXEL_SPACE")) {
                Ref<IRasterDataset> dataset;
                check(image.query<IRaster2>()->get_RasterDataset(dataset.out()));
                image = rasterOf(dataset.get(), true);
            }
            return give(result, run(image, features, instances, commonSet, stays ? 0 : workers_, cancel));
        });
    }
    PROPERTY(int32_t, NumWorkers, workers_);
    PROPERTY_OBJECT(IName, ServerObjectName, server_);
    HRESULT get_ParallelProcessingWorker(BSTR* worker) override { return give(worker, worker_); }
    HRESULT put_ParallelProcessingWorker(BSTR worker) override { return worker ? keep(worker_, worker) : E_INVALIDARG; }
    PROPERTY(VARIANT_BOOL, Option, option_);
    // Export consumes the results of its commands, so there are none left to iterate over.
    HRESULT Next(IUnknown** result) override { return result ? (*result = nullptr, S_FALSE) : E_POINTER; }

private:
    Ref<IPropertySet> run(const Ref<IRaster>& raster, IUnknown* features, IUnknown* instances,
                          const Ref<IPropertySet>& commonSet, int32_t workers, ITrackCancel* cancel) const {
        const GridGeometry grid = gridOf(raster.get());
        Ref<ISpatialReference> reference;
        check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()));
        // Set before termsOf() packs commonSet, so that a different grid also counts as different
        // terms.
        setProperty(commonSet.get(), "Width", grid.columns);
        setProperty(commonSet.get(), "Height", grid.rows);
        setProperty(commonSet.get(), "Extent", Variant(newEnvelope(grid.extent(), reference.get())));
        const Args args{Variant(commonSet)};
        const ChipOptions chips(args);
        std::string folder = folderFor(args);
        // A cloud folder gives way to "TempOutputFolder" if that is set. If the name still belongs
        // to a cloud store afterwards, the export has neither a lock nor a record to go on from.
        if (isWholeName(folder)) folder = args.text("TempOutputFolder", folder);
        RasterStatusHelper status(cancel);
        status.FireStart(1000, messageText(message::exportingTrainingData, {numberText(std::max(1, workers))}));
        std::optional<FileLock> turn;  // simultaneous exports into one folder would use the same chip numbers
        if (!isWholeName(folder)) {
            makeFolders(folder);
            // Tries again every 50 milliseconds. As turn is declared before map and left, it is
            // destroyed after them, and the folder stays locked until both are done.
            while (!*(turn = FileLock(folder + "/map.lock", FileLock::claimed))) {
                status.FireSteps(0);
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
            }
        }
        // Read only once the lock is held, because another export may add chips while this one
        // waits.
        const int64_t nextNumber = nextNumberIn(folder, args, chips);
        const MapFile map(folder);
        std::optional<UnfinishedExport> left;
        // Without the lock or without known terms, left stays empty, and the export can't be
        // continued after a stop.
        if (const std::string options = termsOf(raster, features, commonSet); turn && !options.empty())
            left.emplace(folder, options);
        // Files that no list names may be the user's own, so that they stay.
        if (left && left->wasStopped() && !left->isSame())
            WriteRasterLog("An export into " + folder + " was stopped. From number " + numberText(left->firstNumber()) +
                           " on, the folder may have chips that map.txt doesn't list.");
        const bool goesOn = left && left->isSame();
        // A number given by the caller is kept. Otherwise a continued export starts at the first
        // number of the stopped one, so that its parts get the same chip numbers again. If that
        // one began at 100 and the next number in the folder is now 140, StartTileIndex becomes
        // 100 and NextTileIndex 140.
        if (!args.has("StartTileIndex"))
            setProperty(commonSet.get(), "StartTileIndex",
                        static_cast<double>(goesOn ? left->firstNumber() : nextNumber));
        setProperty(commonSet.get(), "NextTileIndex",
                    static_cast<double>(nextNumber));  // chips of earlier exports end here
        ScratchFileHelper scratch;
        // Workers on other machines see no temporary folder of this one, and a cloud store can't hold databases. There each
        // reads the tables itself.
        if (workers > 1 && !(sharesWithMachines() && isWholeName(folder))) {
            const std::string shared = scratch.makeFolderForWorkers(joinPath(folder, "features"), "features_");
            if (features) shareTable(commonSet, "FeatureClass", features, shared);
            if (instances) shareTable(commonSet, "InstanceFeatureClass", instances, shared);
        }
        const auto commands = create<IExportTrainingDataCommands>(classes::ExportTrainingDataCommands);
        // A fixed number, as chip numbers depend on the division into parts and must not depend on the machine.
        constexpr int32_t division = 8;
        check(commands->Init(Bstr("ExportTrainingData"), commonSet.get(), raster.get(), features, division));
        VARIANT_BOOL isParallel = VARIANT_FALSE;
        check(commands->get_RunInParallel(&isParallel));
        Totals totals(LabelClasses(args).values.size(), LabelClasses(args, "Instance").values.size());
        if (left && !goesOn) left->begin(static_cast<int64_t>(args.number("StartTileIndex", 0.0)));
        // Recorded parts go straight into the totals, and one command is taken and dropped for
        // each. After 3 recorded parts the work goes on with the fourth command. This fits only as
        // long as parts are recorded in the order of the commands.
        for (const Ref<IPropertySet>& part : left ? left->parts() : std::vector<Ref<IPropertySet>>()) {
            Ref<IRasterCommand> done;
            check(commands->Next(done.out()));
            totals.add(part.get());
        }
        CommandOptions options;
        // The commands have the last word: if they can't run in parallel, the number of workers is
        // ignored and the server isn't used.
        options.workers = isParallel ? workers : 0;
        if (options.workers > 0) options.server = server_;
        options.cancel = cancel;
        const auto take = [&](CommandResult& result) {
            result.checkStatus();
            const auto part = result.value.object<IPropertySet>();
            if (!part) fail(E_FAIL, "An export didn't tell what it made.");
            const std::vector<std::string> lines =
                valuesOf(property(part.get(), "MapFileLinesThisBundle").object<IStringArray>().get());
            // The lines are listed before the part is recorded. If the export stops in between,
            // the part is made again, and MapFile reduces the repeated lines to the last ones. In
            // the other order, a part could count as done while its chips are missing from the
            // list.
            if (!lines.empty()) map.add(lines);
            // The lines are in the list by now, so the record needn't hold them a second time.
            check(part.query<IPropertySet2>()->RemoveProperty(Bstr("MapFileLinesThisBundle")));
            if (left) left->add(part.get());
            totals.add(part.get());
            // Scaled to the 1000 steps announced above: 250 of 500 tiles read give position 500.
            // The lower limit of 1 prevents a division by zero if a part reports a total of 0.
            status.FirePosition(static_cast<int64_t>(1000 * property(part.get(), "NumTilesRead", 0.0) /
                                                     std::max(1.0, property(part.get(), "NumTilesTotal", 1.0))));
        };
        try {
            runCommands(commands.get(), options, take);
        } catch (...) {
            // Lines listed so far are still put in order and, for a cloud store, written to the
            // target. left->finish() isn't reached this way, so that a later export can go on from
            // the record.
            vexa::guarded([&] { map.finish(); });  // the first exception is the one to report
            throw;
        }
        // Comes before left->finish(): if the list can't be written, the export still counts as
        // unfinished.
        map.finish();
        if (left) left->finish();
        return totals.storedForm();
    }

    // 0 makes the chips on the calling thread.
    int32_t workers_ = 0;
    Ref<IName> server_;
    std::string worker_;
    VARIANT_BOOL option_ = VARIANT_FALSE;
};
REGISTER_CLASS(ExportTrainingData);

}  // namespace
}  // namespace vexa
