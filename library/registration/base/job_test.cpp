/*
 * Checks the options that a job derives from its settings, first with three threads and no server
 * object, then with a server object and a named worker.
 */
#include "registration/base/job.h"

#include "platform/com/attach.h"
#include "platform/core/containers.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

const Attached attached;

TEST(Job, RunsWhereItsSettingsSay) {
    const Ref<IPropertySet> parameters = newPropertySet();
    setProperty(parameters.get(), "MTCBatchSize", 4);
    JobSettings settings{.threads = 3};
    Job job(settings, parameters, nullptr);
    EXPECT_EQ(job.commandOptions().workers, 3);
    EXPECT_FALSE(job.commandOptions().executor);
    const Ref<IPropertySet> options = job.batchOptions();
    EXPECT_EQ(property(options.get(), "BatchSize", 0), 4);
    // Nobody set a concurrency, so this is the default that batchOptions fills in.
    EXPECT_EQ(property(options.get(), "Concurrency", 0), -1);

    // A host's server object gets its own workers, however few the threads are.
    settings = {.server = newPropertySet()};
    // The small letters show that the prefix is compared without regard to case. The job changes
    // its own copy, so the caller's parameters must still lack the entry.
    setProperty(job.parameters.get(), "ParallelProcessingWorker", "batchworker:7");
    EXPECT_TRUE(property(parameters.get(), "ParallelProcessingWorker").empty());
    const auto executor = Job(settings, job.parameters, nullptr).commandOptions().executor.query<ICommandExecutor>();
    ASSERT_TRUE(executor);
    Ref<IUnknown> server;
    Bstr worker;
    check(executor->get_Options(server.out()));
    check(executor->get_WorkerType(worker.out()));
    EXPECT_TRUE(server);
    EXPECT_EQ(worker.str(), "batchworker:7");
}

}  // namespace
}  // namespace vexa
