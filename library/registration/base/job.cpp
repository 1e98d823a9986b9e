/*
 * Turns a job's settings and named parameters into what commands need to run: options with
 * threads, cancel object and, if there is a server object, an executor for it, and the options of
 * batches. Parameters are read anew at each call, so changes to them count from the next call on.
 */
#include "registration/base/job.h"

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"

namespace vexa {

CommandOptions Job::commandOptions() const {
    CommandOptions terms{.workers = threads, .cancel = cancel};
    if (!server) return terms;
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    constexpr std::string_view batches = "BatchWorker";
    const std::string worker = args().text("ParallelProcessingWorker");
    if (equalNoCase(worker.substr(0, batches.size()), batches)) check(executor->put_WorkerType(Bstr(worker)));
    // At least one instance is asked for, because threads is 0 unless it was set.
    check(executor->put_InstanceCount(std::max(threads, 1)));
    check(executor->putref_Options(server.get()));
    terms.executor = executor;
    return terms;
}

Ref<IPropertySet> Job::batchOptions() const {
    const Ref<IPropertySet> options = newPropertySet();
    setProperty(options.get(), "BatchSize", args().number("MTCBatchSize", 0));
    setProperty(options.get(), "Concurrency", args().number("MTCConcurrency", -1));
    setProperty(options.get(), "MemoryPerInstance", args().number("MTCMemoryPerInstance", 2.0));
    return options;
}

}  // namespace vexa
