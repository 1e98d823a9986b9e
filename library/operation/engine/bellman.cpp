// The engine as hosts see it.
#include "operation/engine/operation_object.h"

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"

#include <vexa/raster_dataset.h>

namespace vexa {

// Each result is opened anew from its path, so its file has to exist by then. If one can't be
// opened, the error ends the call and no partial list is returned.
Ref<IArray> datasetsOf(const Operation& operation) {
    const Ref<IArray> datasets = newArray();
    for (const auto& result : operation.results()) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(result->path())));
        check(datasets->Add(dataset.get()));
    }
    return datasets;
}

namespace {

class Bellman final : public Object<Bellman, IBellman, ILogSupport> {
public:
    static constexpr Guid clsid = classes::Bellman;
    static constexpr auto className = "Bellman";
    static constexpr bool raisesErrors = true;

    HRESULT get_WorkerCount(int32_t* count) override { return give(count, workers_); }
    // Zero and negative counts are kept and read back as they are; get_AvailableWorkers and
    // runBlocks take them as one worker.
    HRESULT put_WorkerCount(int32_t count) override { return workers_ = count, S_OK; }
    HRESULT get_ExecutionContext(IUnknown** context) override { return give(context, context_); }
    HRESULT putref_ExecutionContext(IUnknown* context) override { return context_ = Ref(context), S_OK; }
    HRESULT get_CommandExecutor(ICommandExecution** executor) override { return give(executor, executor_); }
    HRESULT putref_CommandExecutor(ICommandExecution* executor) override { return executor_ = Ref(executor), S_OK; }
    // An object that isn't an ILog leaves the log empty, just as null does, and post then drops
    // its notices.
    HRESULT putref_Log(IUnknown* log) override { return log_ = queryAs<ILog>(log), S_OK; }

    HRESULT Execute(IBellmanOperation* operation, IUnknown* extent, ITrackCancel* cancel) override {
        return guarded([&] {
            // Both lines stand before the try block: if the operation or the extent is unusable,
            // no run has begun and there is nothing to abandon.
            Operation& work = workOf(operation);
            const BlockGrid grid = gridOf(work, extent);
            try {
                // An executor from the host takes precedence over the worker count.
                if (executor_) runBlocks(work, grid, executor_.get(), cancel);
                else runBlocks(work, grid, workers_, cancel);
            } catch (const Failure& failure) {
                // The operation is abandoned before the error goes on to the host. Cancellation
                // gets the same code, E_ABORT, that stopIfCancelled raises, so a host has one code
                // to test for.
                work.abandon();
                fail(failure.code() == E_CANCELLED ? E_ABORT : failure.code(), failure.text());
            } catch (...) {
                // Exceptions of other kinds, such as a lack of memory, must abandon the work too.
                work.abandon();
                throw;
            }
            // Notices are posted only after a run that succeeded.
            for (const Operation::Notice& notice : work.notices()) post(notice);
        });
    }
    HRESULT get_BlockCount(IBellmanOperation* operation, IUnknown* extent, int32_t* count) override {
        // The grid is made as in Execute, so the count applies to a run with the same extent. It
        // counts blocks, not runs, of which a block may have several.
        return guarded([&] { return give(count, gridOf(workOf(operation), extent).count()); });
    }
    HRESULT get_AvailableWorkers(int32_t* count) override { return give(count, std::max(1, workers_)); }

private:
    void post(const Operation::Notice& notice) const {
        if (!log_) return;
        const auto message = create<IBellmanMessage>(classes::BellmanMessage);
        check(message->put_Type(notice.type));
        // A code takes precedence, and the text is sent only if the code is 0. Of the values, just
        // the first goes along.
        check(notice.code ? message->put_Code(notice.code) : message->put_Text(Bstr(notice.text)));
        if (!notice.values.empty()) check(message->put_Argument1(Variant(notice.values[0])));
        check(message->Post(log_.get()));
    }
    static Operation& workOf(IBellmanOperation* operation) {
        if (!operation) fail(E_INVALIDARG, "There is no operation to run.");
        // The query tells the library's own operations from others: the engine needs the C++
        // object behind the interface, which a foreign implementation can't hand over.
        const auto known = queryAs<IOperationWork>(operation);
        if (!known) fail(E_NOTIMPL, "Only operations of this library can be run.");
        return known->work();  // the caller holds it
    }
    static BlockGrid gridOf(const Operation& work, IUnknown* extent) {
        const auto envelope = queryAs<IEnvelope>(extent);
        // No extent means the operation's own grid, but an object of the wrong kind is an error,
        // so that a host doesn't get a larger result than it asked for.
        if (extent && !envelope) fail(E_INVALIDARG, "The extent is no envelope.");
        if (!envelope) return work.grid();
        const Box2 box = boxOf(envelope.get());
        return work.grid(&box);
    }

    int32_t workers_ = 0;
    Ref<IUnknown> context_;
    Ref<ICommandExecution> executor_;
    Ref<ILog> log_;
};
REGISTER_CLASS(Bellman);

}  // namespace
}  // namespace vexa
