// Runs a function over rasters, tile by tile, and writes what it finds into a table. Only the calling thread writes, in
// the order of the tiles, so that the rows don't depend on the number of workers.
#include <vexa/generation.h>

#include "command/new_command.h"
#include "learning/classify/output_table.h"
#include "learning/classify/table_commands.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/tables/objects.h"
#include "platform/tables/together.h"

#include <chrono>

namespace vexa {
namespace {

// Collects found rows and writes them about once a second, because a transaction takes longer than many a tile. If the
// run fails, all rows found before are written, too.
class FoundRows {
public:
    explicit FoundRows(ITable* table) : table_(table) {}
    // Writes what is still waiting when an exception ends the run. An exception that left the
    // destructor would end the process, so it is swallowed here.
    ~FoundRows() {
        try {
            write();
        } catch (const std::exception&) {}  // the exception that ended the run is the one to report
    }
    // A copy would hold the same waiting rows and write them a second time.
    FoundRows(const FoundRows&) = delete;

    // Keeps the rows together with the attributes of their command until the next write, which
    // copies both into the table.
    void add(const Ref<IUnknown>& found, const Ref<IPropertySet>& attributes) {
        waitingRows_.emplace_back(rowsIn(found), attributes);  // a wrong type of result ends the run here
        if (std::chrono::steady_clock::now() - lastWriteTime_ > std::chrono::seconds(1)) write();
    }
    // Copies all waiting rows in one transaction, in the order in which they were added.
    void write() {
        if (waitingRows_.empty()) return;
        Together transaction(table_);
        try {
            // The list is emptied before copying starts. If CopyRows fails, the destructor
            // therefore finds nothing to write and doesn't repeat rows that are in the table
            // already.
            for (const auto& [found, attributes] : std::exchange(waitingRows_, {}))
                CopyRows(found.get(), attributes.get(), table_);
        } catch (...) {
            // Keeps the rows copied before the one that failed.
            transaction.commit();
            throw;
        }
        transaction.commit();
        // Taken after the commit, so that a slow transaction doesn't use up the second until the
        // next one.
        lastWriteTime_ = std::chrono::steady_clock::now();
    }

private:
    ITable* const table_;
    std::vector<std::pair<Ref<ICursor>, Ref<IPropertySet>>> waitingRows_;
    // Starts at the epoch of the clock, normally long ago, so the first result is written at once.
    std::chrono::steady_clock::time_point lastWriteTime_;
};

class GenerateTableHelper final : public Object<GenerateTableHelper, IGenerateTableHelper, ILogSupport> {
public:
    static constexpr Guid clsid = classes::GenerateTableHelper;
    static constexpr auto className = "GenerateTableHelper";
    static constexpr bool raisesErrors = true;

    // Clears the result first, so that the caller doesn't find an old pointer there when a check
    // below fails.
    HRESULT CreateOutputTable(IUnknown* name, IUnknown* function, BSTR, ITable** table) override {
        if (!table) return E_POINTER;
        *table = nullptr;
        const auto wanted = queryAs<IDatasetName>(name);
        if (!wanted || !function) return E_INVALIDARG;
        return guarded([&] {
            return give(table, createOutputTable(wanted.get(), PreparedFunction(Ref(function)), options_.get()));
        });
    }
    // Extent and cancel may be null. A Failure is also written to the log, if there is one, and
    // then thrown on, so that `guarded` turns it into the result.
    HRESULT Generate(IUnknown* raster, IUnknown* extent, ITable* table, IUnknown* cancel) override {
        if (!raster || !table) return E_INVALIDARG;
        return guarded([&] {
            try {
                // The temporary that holds the cancel object lives until the call returns, so a
                // plain pointer is enough for `generate`.
                generate(Ref(raster), queryAs<IEnvelope>(extent), table, queryAs<ITrackCancel>(cancel).get());
            } catch (const Failure& failure) {
                if (log_) log_->AddMessage(1, failure.code(), Bstr(failure.text()));
                throw;
            }
        });
    }
    PROPERTY(int32_t, InstanceCount, workers_.count);
    PROPERTY_OBJECT(IUnknown, ExecutorOptions, workers_.options);
    HRESULT get_Commander(IUnknown** commander) override {
        return give(commander, workers_.executor.query<ICommandRunner>());
    }
    HRESULT putref_Commander(IUnknown* commander) override {
        return keep(workers_.executor, queryAs<ICommandExecution>(commander));
    }
    PROPERTY_OBJECT(IUnknown, Environment, environment_);
    // Creates the set on first request and hands out the one that is kept, so options set in it
    // later take effect in the next Generate.
    HRESULT get_Properties(IPropertySet** properties) override {
        if (!properties) return E_POINTER;
        return guarded([&] {
            if (!options_) options_ = newPropertySet();
            return give(properties, options_);
        });
    }
    HRESULT putref_Properties(IPropertySet* properties) override { return keep(options_, properties); }
    HRESULT putref_Log(IUnknown* log) override { return keep(log_, queryAs<ILog>(log)); }

private:
    // Performs one run after another as long as TableCommands has something to start, and gives
    // the results to FoundRows. Features are optional; without them the tiles themselves are
    // searched.
    void generate(const Ref<IUnknown>& raster, const Ref<IEnvelope>& extent, ITable* table,
                  ITrackCancel* cancel) const {
        const Search search{options_, Ref(table), extent, environment_.query<IRasterInfo>(),
                            property(options_.get(), "Features").object<ITable>()};
        if (search.features && !search.classifies())
            fail(E_INVALIDARG, "Features are given to be classified, and nobody asks for that.");
        const auto commands = make<TableCommands>(search, raster);
        const Variant interest = property(options_.get(), "FeaturesOfInterest");
        RasterStatusHelper status(cancel);
        FoundRows rows(table);
        // Serves two purposes: it is the number of the image last reported, and 0 means that no
        // run has started yet.
        int32_t reportedCount = 0;
        while (commands->startRun()) {
            // True in the first run only, since the count is at least 1 after it. The expected
            // count is asked for after startRun has succeeded.
            if (reportedCount == 0) {
                const Variant text = property(options_.get(), "ProgressMessage");
                status.FireStart(commands->expectedCount(), text.type() == VT_BSTR ? text.text() : std::string());
            }
            CommandOptions terms = workers_.commandOptions(commands->source(), commands->stays, cancel);
            setProperty(terms.finish.get(), "GpuInstance", property(options_.get(), "_GPUInstance_"));
            runCommands(commands.get(), terms, [&](CommandResult& result) {
                // Announces an image once, with its first result, and says nothing if there is
                // just one.
                if (commands->count > 1 && reportedCount != commands->openedCount) {
                    reportedCount = commands->openedCount;
                    const std::string text = messageText(message::processingImages,
                                                         {numberText(reportedCount), numberText(commands->count)});
                    status.FireMessage(text);
                    if (log_) log_->AddMessage(3, 0, Bstr(text));
                }
                int32_t id = 0;
                check(result.command->get_ID(&id));
                // The id connects a result with the attributes of its command. A result without
                // known attributes is skipped and doesn't count as a step.
                const auto known = commands->takeAttributes(id);
                if (!known) return;
                // "FeaturesOfInterest" is added to a copy, so the attributes that the commands
                // handed out stay unchanged.
                const Ref<IPropertySet> attributes = copyOfValues(known->get());
                if (!interest.empty()) setProperty(attributes.get(), "FeaturesOfInterest", interest);
                // A command may find nothing; the progress still advances by a step.
                if (const auto found = result.value.object<IUnknown>()) rows.add(found, attributes);
                status.FireSteps();
            });
            // With a single image the callback never changes the count. Without this line a run
            // that succeeded would look like none, and the code below would fail.
            reportedCount = std::max(reportedCount, 1);
        }
        // Writes the rest here rather than in the destructor, which would hide an error from the
        // caller.
        rows.write();
        if (reportedCount > 0) return;
        // Reached when no run was started at all. Runs that started but found no rows are a
        // success.
        if (search.features) fail(E_ABORT, "None of the features lies where there is an image.");
        fail(E_FAIL, "None of the rasters has pixels in this area.");
    }

    Workers workers_;
    Ref<IUnknown> environment_;
    // Null until a caller sets or asks for the properties.
    Ref<IPropertySet> options_;
    Ref<ILog> log_;
};
REGISTER_CLASS(GenerateTableHelper);

}  // namespace
}  // namespace vexa
