// The engine object with which hosts run operations.
#include "operation/framework/host_operation.h"
#include "operation/framework/operation_object.h"
#include "operation/framework/rest_of_bar.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/raster_info_object.h"

#include <vexa/raster_dataset.h>

namespace vexa {

// Opens each result from its path. A null result becomes a null element, so positions in the array
// match those in `results()`: results {a, null, b} give three elements, with b still at index 2.
Ref<IArray> datasetsOf(const Operation& operation) {
    const Ref<IArray> datasets = newArray();
    for (const auto& result : operation.results()) {
        if (!result) {
            check(datasets->Add(nullptr));
            continue;
        }
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(result->path())));
        check(datasets->Add(dataset.get()));
    }
    return datasets;
}

// Inputs that aren't raster datasets are skipped, so positions here don't match those of
// `inputs()`. The array holds the operation's own objects, and nothing is opened.
Ref<IArray> inputsOf(const Operation& operation) {
    const Ref<IArray> datasets = newArray();
    for (const auto& [name, input] : operation.inputs())
        if (input.object.query<IRasterDataset>()) check(datasets->Add(input.object.get()));
    return datasets;
}

// Derived from the main output and the source shape alone, without opening a result. Each band
// gets the same type and NoData value: an output with 3 bands gives 3 equal entries.
Ref<IRasterInfo> infoOf(const Operation& operation) {
    const OperationOutput& output = operation.mainOutput();
    const SourceShape& shape = operation.shape();
    const std::vector<SourceBand> bands(static_cast<size_t>(output.bands), {output.type, output.noData});
    return newRasterInfo({shape.grid, shape.reference, bands, {}, shape.grid.columns, shape.grid.rows});
}

namespace {

// A notice with a nonzero code travels as that code and its text is left out; the text serves only
// when the code is 0. At most the first two values are carried as arguments, and further ones are
// dropped.
Ref<IBellmanMessage> messageOf(const Operation::Notice& notice) {
    const auto message = create<IBellmanMessage>(classes::BellmanMessage);
    check(message->put_Type(notice.type));
    check(notice.code ? message->put_Code(notice.code) : message->put_Text(Bstr(notice.text)));
    if (!notice.values.empty()) check(message->put_Argument1(Variant(notice.values[0])));
    if (notice.values.size() > 1) check(message->put_Argument2(Variant(notice.values[1])));
    return message;
}

}  // namespace

// Does all the work in the pass "Initialization", where the blocks are run, saved and finished.
// "Completion" only answers that the block is saved, and other passes get an empty result, so
// neither touches the operation. A pass that isn't a string raises E_INVALIDARG.
Ref<IPropertySet> runTask(IOperationWork& operation, IPropertySet* task, int32_t block) {
    const Ref<IPropertySet> result = newPropertySet();
    const Variant pass = property(task, "Pass");
    if (pass.type() != VT_BSTR) fail(E_INVALIDARG, "The task has no \"Pass\".");
    if (equalNoCase(pass.text(), "Completion")) setProperty(result.get(), "BlockSaved", true);
    if (!equalNoCase(pass.text(), "Initialization")) return result;

    // Initialization covers the whole grid, so a second block number would repeat the work.
    if (block != 0) fail(E_INVALIDARG, "The operation works on its raster as a single block.");
    const auto cancel = property(task, "TrackCancel").object<ITrackCancel>();
    Operation& work = operation.workForRun();
    const BlockGrid grid = work.grid();
    const int32_t threads = property(task, "ThreadsPerOperation", 1);
    runWhole([&] { runBlocks(work, grid, threads, cancel.get()); }, [&] { work.abandon(); });
    const auto messages = create<IVariantArray>(classes::VariantArray);
    for (const Operation::Notice& notice : work.notices()) check(messages->Add(Variant(messageOf(notice))));
    // Takes the first result that isn't null: {null, a, b} gives a's path. The dereference needs
    // at least one such result.
    setProperty(result.get(), "URI",
                (*std::ranges::find_if(work.results(), [](const auto& result) { return result != nullptr; }))->path());
    // The cast drops the fraction, so 3.9 seconds are told as 3.
    setProperty(result.get(), "cWorkerSeconds", static_cast<int64_t>(work.effort.workingSeconds));
    setProperty(result.get(), "BellmanMessages", Variant(messages));
    return result;
}

namespace {

class Bellman final : public Object<Bellman, IBellman, ILogSupport> {
public:
    static constexpr Guid clsid = classes::Bellman;
    static constexpr auto className = "Bellman";
    static constexpr bool raisesErrors = true;

    PROPERTY(int32_t, WorkerCount, workers_);
    PROPERTY_OBJECT(IUnknown, ExecutionContext, context_);
    PROPERTY_OBJECT(ICommandExecution, CommandExecutor, executor_);
    HRESULT putref_Log(IUnknown* log) override { return log_ = queryAs<ILog>(log), S_OK; }

    // Operations that offer IOperationWork run on the block scheme here; others go to
    // `runHostOperation` with the workers, the executor and the log. `partOf` raises an error for
    // a null operation before the second branch dereferences it.
    HRESULT Execute(IBellmanOperation* operation, IUnknown* extent, ITrackCancel* cancel) override {
        return guarded([&] {
            Operation* const own = boundForRun(operation);
            const std::optional<Box2> part = partOf(operation, extent);
            const Ref<ITrackCancel> rest = withRestOfBar(cancel);
            if (own) run(*own, own->grid(pointerTo(part)), rest.get());
            else runHostOperation(*operation, pointerTo(part), {workers_, executor_, log_, rest.get()});
        });
    }
    HRESULT get_BlockCount(IBellmanOperation* operation, IUnknown* extent, int32_t* count) override {
        return guarded([&] {
            const std::optional<Box2> part = partOf(operation, extent);
            const Operation* const own = workOf(operation);
            return give(count, (own ? own->grid(pointerTo(part)) : gridOf(*operation, pointerTo(part))).count());
        });
    }
    HRESULT get_AvailableWorkers(int32_t* count) override { return give(count, std::max(1, workers_)); }

private:
    // An executor set by the host wins over a number of threads. Without one, the larger of the
    // two numbers counts: `workers_` 0 and `threads()` 4 give 4.
    void run(Operation& work, const BlockGrid& grid, ITrackCancel* cancel) {
        const auto onBlocks = [&] {
            if (executor_) runBlocks(work, grid, executor_.get(), cancel);
            else runBlocks(work, grid, std::max(workers_, work.threads()), cancel);
        };
        runWhole(onBlocks, [&] { work.abandon(); });
        if (!log_) return;
        for (const Operation::Notice& notice : work.notices()) check(messageOf(notice)->Post(log_.get()));
    }
    // A numbered failure while the operation gets ready goes to the log with its code and text,
    // and is raised again so that Execute still fails.
    Operation* boundForRun(IBellmanOperation* operation) const {
        const auto known = queryAs<IOperationWork>(operation);
        try {
            return known ? &known->workForRun() : nullptr;
        } catch (const NumberedFailure& failure) {
            if (log_) check(log_->AddMessage(1, failure.message, Bstr(failure.text())));
            throw;
        }
    }
    // Null for operations that hosts implement.
    static Operation* workOf(IBellmanOperation* operation) {
        const auto known = queryAs<IOperationWork>(operation);
        return known ? &known->work() : nullptr;  // the caller keeps the operation alive
    }
    // Converts an extent to the reference of the operation's raster.
    static std::optional<Box2> partOf(IBellmanOperation* operation, IUnknown* extent) {
        if (!operation) fail(E_INVALIDARG, "There is no operation to run.");
        // No extent means the whole raster, and the empty optional becomes the null pointer that
        // `grid` and `gridOf` take.
        if (!extent) return std::nullopt;
        const auto envelope = queryAs<IEnvelope>(extent);
        if (!envelope) fail(E_INVALIDARG, "The extent is no envelope.");
        Ref<IRasterInfo> info;
        Ref<ISpatialReference> reference;
        check(operation->get_RasterInfo(info.out()));
        if (info) check(info->get_SpatialReference(reference.out()));
        return boxIn(envelope.get(), reference.get());
    }
    // The pointer is valid only while the optional lives, so callers keep it in a local variable.
    static const Box2* pointerTo(const std::optional<Box2>& part) { return part ? &*part : nullptr; }

    int32_t workers_ = 0;
    Ref<IUnknown> context_;
    Ref<ICommandExecution> executor_;
    Ref<ILog> log_;
};
REGISTER_CLASS(Bellman);

}  // namespace
}  // namespace vexa
