// The command executor with real commands: what is sent to workers, how often, and how it stops.
#include <vexa/command_generators.h>
#include <vexa/distant_workers.h>
#include <vexa/mosaic_commands.h>

#include "platform/com/activation.h"
#include "platform/com/object.h"
#include "platform/commands/repeatable.h"
#include "platform/core/test_persisted.h"
#include "command/commander.h"
#include "command/run_commands.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include <pthread.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vexa {
namespace {

using Clock = std::chrono::steady_clock;

// Handlers hold it while they insert into ranOn. The tests clear and read ranOn without it, but
// only before a run starts or after its last result is taken.
std::mutex mutex;
// A multiset, so that its size counts executions, while a set made from it counts distinct
// threads.
std::multiset<std::thread::id> ranOn;

// Sleeps before it takes the mutex, since workers that slept while holding it would run one after
// another. The thread is recorded before the wanted failure is raised, so that failed commands
// count as executions, too.
HRESULT whereAmI(const Args& args, Variant& result) {
    const int32_t time = args.number("Duration", 0), status = args.number("Status", 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(time));
    {
        const std::lock_guard lock(mutex);
        ranOn.insert(std::this_thread::get_id());
    }
    if (status) fail(status, "as wanted");
    result = args.value("Number");
    return S_OK;
}
CommandHandler where{"WhereAmI", &whereAmI, "[Number Status Duration]"};
// Goes through whereAmI first, so that Duration and Status work as they do there and a wanted
// failure leaves before an object is made. On success the number gives way to a live object, which
// exists in this process only.
HRESULT openObject(const Args& args, Variant& result) {
    whereAmI(args, result);
    result = Variant(create<ITrackCancel>(classes::TrackCancel));
    return S_OK;
}
CommandHandler opening{"Open", &openObject, "[Number Status Duration]"};
CommandHandler finish{"Finish", &whereAmI, ""};

// The id comes back with the command's result. As results may arrive in another order than the
// commands were made, the tests match them by this id.
Ref<IRasterCommand> command(const char* name, int32_t id,
                            std::initializer_list<std::pair<const char*, Variant>> values) {
    const Ref<IPropertySet> properties = newPropertySet();
    for (const auto& [key, value] : values) setProperty(properties.get(), key, value);
    const auto made = create<IRasterCommand>(classes::RasterCommand);
    check(made->Init(Bstr(name), id, Variant(properties)));
    return made;
}

// Turns a lambda into a generator. The lambda gets the index of the command wanted next and
// answers S_OK with a command, S_FALSE at the end, or E_COMMANDS_IN_FLIGHT if it can't decide yet.
class Commands final : public Object<Commands, IRasterCommands> {
public:
    explicit Commands(std::function<HRESULT(int32_t, Ref<IRasterCommand>&)> make) : make_(std::move(make)) {}
    HRESULT Next(IRasterCommand** out) override {
        // The executor has to ask for commands on the thread that made the generator. That is why
        // lambdas may use the counters of their test without a lock.
        EXPECT_EQ(std::this_thread::get_id(), thread_);
        return guarded([&] {
            Ref<IRasterCommand> made;
            const HRESULT answer = make_(next_, made);
            // Other answers leave the index alone. A generator that says E_COMMANDS_IN_FLIGHT at
            // 20 is asked for 20 again, and no command is skipped.
            if (answer == S_OK) ++next_;
            *out = made.detach();
            return answer;
        });
    }

private:
    std::function<HRESULT(int32_t, Ref<IRasterCommand>&)> make_;
    int32_t next_ = 0;
    const std::thread::id thread_ = std::this_thread::get_id();
};

struct Outcome {
    int32_t id, status;
    Variant value;
};
// The checks here cover only the getters. The status of the command itself is returned as data, so
// that a test can look at failures; the value of a failed command then holds its packed error.
Outcome read(const Ref<IUnknown>& object) {
    const auto result = object.query<IRasterCommandResult>();
    Ref<IRasterCommand> command;
    Outcome outcome;
    check(result->get_Command(command.out()));
    check(command->get_ID(&outcome.id));
    check(result->get_Status(&outcome.status));
    check(result->get_Result(outcome.value.out()));
    return outcome;
}

Ref<IRasterCommandResults> start(ICommandExecutor* executor, const Ref<Commands>& commands,
                                 ITrackCancel* cancel = nullptr) {
    Ref<IRasterCommandResults> results;
    check(executor->Execute(commands.get(), cancel, results.out()));
    return results;
}
Ref<ICommandExecutor> executorWith(int32_t workers) {
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    check(executor->put_InstanceCount(workers));
    return executor;
}

TEST(RasterCommand, IsStored) {
    checkPersisted(command("GenerateRaster", 7, {{"Width", 256}, {"Names", std::vector<double>{1, 2}}}));
}

TEST(CommandExecutor, EachCommandHasOneResult) {
    const auto executor = executorWith(4);
    const auto results =
        start(executor.get(), make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                  if (i == 1000) return S_FALSE;
                  // The ids 99, 199 and so on up to 999 fail, ten of the 1000, so that failures
                  // turn up between successes during the whole run.
                  next = command("WhereAmI", i, {{"Number", i * 2}, {"Status", i % 100 == 99 ? E_ACCESSDENIED : 0}});
                  return S_OK;
              }));
    std::set<int32_t> seen;
    Ref<IUnknown> result;
    while (check(results->Next(result.out())) == S_OK) {
        const Outcome outcome = read(result);
        // The insertion fails for an id that comes a second time. Together with the size of 1000
        // at the end this shows that each id came exactly once.
        EXPECT_TRUE(seen.insert(outcome.id).second);
        if (outcome.id % 100 == 99) {
            EXPECT_EQ(outcome.status, E_ACCESSDENIED);
            // Besides returning the code, this restores the error's text on the calling thread.
            // The check below throws with the same code and thereby finds the text that the
            // handler gave on its worker.
            EXPECT_EQ(LoadErrorInfoFromBlob(outcome.value), E_ACCESSDENIED);
            try {
                check(E_ACCESSDENIED);
            } catch (const std::exception& reason) {
                EXPECT_STREQ(reason.what(), "as wanted");
            }
        } else {
            EXPECT_EQ(outcome.value.as<int32_t>(), outcome.id * 2);
        }
    }
    EXPECT_EQ(seen.size(), 1000u);
    EXPECT_EQ(executor->Wait(1000), S_FALSE);
    // Asking beyond the end is allowed: the answer stays S_FALSE, and the pointer is null rather
    // than the last result.
    EXPECT_EQ(results->Next(result.out()), S_FALSE);
    EXPECT_FALSE(result);
}

TEST(CommandExecutor, WorksOnInAForkedProcess) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer lets forked processes start no threads";
#endif
    const auto executor = executorWith(2);
    const auto countResults = [&] {
        const auto results = start(executor.get(), make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                                       if (i == 10) return S_FALSE;
                                       return next = command("WhereAmI", i, {{"Number", i}}), S_OK;
                                   }));
        int count = 0;
        for (Ref<IUnknown> result; check(results->Next(result.out())) == S_OK;) ++count;
        return count;
    };
    // The executor has to be used before the fork, so that its workers exist. A fork copies only
    // the thread that calls it, so the child gets an executor whose threads are gone and must
    // still come to 10 results.
    EXPECT_EQ(countResults(), 10);
    const pid_t child = ::fork();
    // The alarm ends a child that hangs, so that waitpid returns and WIFEXITED is false. The child
    // reports its count as exit code and leaves by _exit, which skips the exit handlers and the
    // remaining tests that it inherited.
    if (child == 0) {
        ::alarm(60);
        const int count = countResults();
        check(executor->Close());
        ::_exit(count);
    }
    int state = 0;
    EXPECT_EQ(::waitpid(child, &state, 0), child);
    EXPECT_TRUE(WIFEXITED(state) && WEXITSTATUS(state) == 10) << state;
}

TEST(CommandExecutor, FinishReachesEveryWorkerAndRecycledOnesAreNew) {
    ranOn.clear();
    const auto executor = executorWith(3);
    const auto runFinish = [&] {
        const auto results =
            start(executor.get(), make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                      if (i == 2) return S_FALSE;
                      // Command 0 is an ordinary one that keeps its worker for 20 ms, and command
                      // 1 is "Finish". The latter runs on each worker but yields a single result,
                      // hence two results per run.
                      next = command(i ? "Finish" : "WhereAmI", i, {{"Number", i}, {"Duration", i ? 0 : 20}});
                      return S_OK;
                  }));
        int count = 0;
        Ref<IUnknown> result;
        for (; check(results->Next(result.out())) == S_OK; ++count) EXPECT_EQ(read(result).status, S_OK);
        EXPECT_EQ(count, 2);
    };
    runFinish();
    // One execution of "WhereAmI" and three of "Finish", one on each worker, make 4.
    EXPECT_EQ(ranOn.size(), 4u);
    runFinish();  // on the same threads
    // By now there are 8 entries. They still come from 3 threads, so the second run started no new
    // ones.
    EXPECT_EQ(std::set(ranOn.begin(), ranOn.end()).size(), 3u);
    const std::multiset<std::thread::id> before = std::exchange(ranOn, {});
    check(executor->Recycle(static_cast<HRESULT>(0x8004805A)));
    runFinish();
    EXPECT_EQ(std::set(ranOn.begin(), ranOn.end()).size(), 3u);
}

// The system refuses to start more threads.
TEST(CommandExecutor, GoesOnWithTheThreadsThatItGets) {
    ranOn.clear();
    pthread_attr_t usual, large;
    rlimit addresses;
    ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
    ASSERT_EQ(pthread_getattr_default_np(&large), 0);
    ASSERT_EQ(getrlimit(RLIMIT_AS, &addresses), 0);
    constexpr size_t stack = size_t{1} << 30;  // there is memory for only two of these stacks
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    // The first number in statm is the size of the address space in pages. Adding 5 / 2 stacks of
    // 1 GiB leaves 2.5 GiB: two stacks fit, a third doesn't, and half a GiB remains for other
    // allocations. The hard limit stays as it was, because a process without privileges couldn't
    // raise it again.
    const rlimit few{pages * static_cast<size_t>(getpagesize()) + 5 * stack / 2, addresses.rlim_max};
    pthread_attr_setstacksize(&large, stack);
    pthread_setattr_default_np(&large);
    setrlimit(RLIMIT_AS, &few);
    const auto executor = executorWith(8);
    Ref<IRasterCommandResults> results;
    // The answer is kept and checked only after limit and stack size are restored. An exception at
    // this point would leave both in force for the tests that follow.
    const HRESULT begun = executor->Execute(make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                                                if (i == 20) return S_FALSE;
                                                next = command(i == 19 ? "Finish" : "WhereAmI", i, {{"Duration", 1}});
                                                return S_OK;
                                            }).get(),
                                            nullptr, results.out());
    setrlimit(RLIMIT_AS, &addresses);
    pthread_setattr_default_np(&usual);
    check(begun);
    int count = 0;
    for (Ref<IUnknown> result; check(results->Next(result.out())) == S_OK; ++count) {}
    EXPECT_EQ(count, 20);
    // Eight workers were wanted and two could start. The last command is "Finish", which reaches
    // each worker, so that a thread shows up here even if the other one ran all 19 commands
    // before.
    EXPECT_EQ(std::set(ranOn.begin(), ranOn.end()).size(), 2u);
}

// A generator whose second half depends on results of the first, as for operations that repeat until nothing changes.
TEST(CommandExecutor, GeneratorsMayWaitForResults) {
    const auto executor = executorWith(4);
    int handled = 0, asked = 0;
    const auto results = start(executor.get(), make<Commands>([&](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                                   // The commands 0 to 19 have been handed out. While Wait doesn't
                                   // answer S_FALSE, some of them are unfinished or their results
                                   // not yet taken, so the generator puts the executor off and is
                                   // asked for 20 again later.
                                   if (i == 20 && executor->Wait(100) != S_FALSE) return ++asked, E_COMMANDS_IN_FLIGHT;
                                   // It isn't enough that the first 20 commands have ended. The
                                   // loop below must have taken their results, since a real
                                   // generator would base its next commands on them.
                                   EXPECT_TRUE(i != 20 || handled == 20);
                                   if (i == 40) return S_FALSE;
                                   next = command("WhereAmI", i, {{"Duration", i % 7}});
                                   return S_OK;
                               }));
    Ref<IUnknown> result;
    while (check(results->Next(result.out())) == S_OK) ++handled;
    EXPECT_EQ(handled, 40);
    EXPECT_GT(asked, 0);
}

TEST(CommandExecutor, WaitingAndTakingKeepTheWorkersBusy) {
    const auto executor = executorWith(2);
    const auto results = start(executor.get(), make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                                   if (i == 100) return S_FALSE;
                                   next = command("WhereAmI", i, {{"Number", i}});
                                   return S_OK;
                               }));
    std::set<int32_t> seen;
    // Nothing calls Next on the results here. As the generator insists on this thread, the
    // executor can draw further commands only within Execute, Wait and TakeResults, and these must
    // do so for all 100 to be made.
    while (check(executor->Wait(100)) == S_OK) {
        Ref<IArray> taken;
        check(executor->TakeResults(taken.out()));
        for (const auto& result : objectsOf<IUnknown>(taken.get())) seen.insert(read(result).value.as<int32_t>());
    }
    EXPECT_EQ(seen.size(), 100u);
}

TEST(CommandExecutor, StopsWithinASecond) {
    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    const auto executor = executorWith(4);
    const auto results = start(executor.get(), make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                                   // The generator has no end and each command would take a
                                   // minute, so nothing but the cancel can finish this run in
                                   // time.
                                   next = command("Test", i, {{"Duration", 60000}});
                                   return S_OK;
                               }),
                               cancel.get());
    // Cancels from another thread while this one is blocked in Next. Being declared after
    // `cancel`, the thread is joined before that reference goes away.
    std::jthread later([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        cancel->Cancel();
    });
    const auto began = Clock::now();
    Ref<IUnknown> result;
    // EXPECT_THROW looks only at the type. The inner handler therefore compares code and text and
    // throws the failure on.
    EXPECT_THROW(
        try { check(results->Next(result.out())); } catch (const Failure& failure) {
            EXPECT_EQ(failure.code(), E_ABORT);
            EXPECT_EQ(failure.text(), "The operation was cancelled.");
            throw;
        },
        Failure);
    EXPECT_LT(Clock::now() - began, std::chrono::seconds(1));
    const auto ended = Clock::now();
    // Stopping a run that is already cancelled succeeds, and it must not wait for the 60000 ms of
    // the commands that were running.
    check(executor->Stop());
    EXPECT_LT(Clock::now() - ended, std::chrono::milliseconds(500));
}

// Three machines, which are this process, too. Each third command gets lost on the way.
class Machines final : public Object<Machines, IDistantWorkers> {
public:
    HRESULT get_Count(int32_t* count) override { return *count = 3, S_OK; }
    HRESULT Run(IBlobStream* command, ITrackCancel* cancel, IBlobStream** answer) override {
        // Runs 1 and 2 get through, run 3 fails before it reaches a worker, and so on. E_FAIL from
        // Run means that the command was lost; an error of the command itself travels inside the
        // answer. The counter is atomic as calls may overlap, and it includes lost runs.
        return ++runs % 3 == 0 ? E_FAIL : there_->Run(command, cancel, answer);
    }
    std::atomic<int> runs = 0;

private:
    // A separate executor with as many workers as get_Count tells. The one under test sees it only
    // through the interface for distant workers.
    const Ref<IDistantWorkers> there_ = executorWith(3).query<IDistantWorkers>();
};

TEST(CommandExecutor, DistantWorkersHelpAndNothingIsLost) {
    const Ref<Machines> machines = make<Machines>();
    const auto executor = executorWith(1);
    check(executor->putref_Options(static_cast<IDistantWorkers*>(machines.get())));
    const auto valuesOf = [&](const char* name) {
        const auto results = start(
            executor.get(), make<Commands>([name](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                if (i == 40) return S_FALSE;
                // Command 7 fails by itself, which is a valid result. It must arrive as
                // E_ACCESSDENIED wherever it ran, and not be mixed up with the E_FAIL of a lost
                // run.
                next = command(name, i, {{"Number", i}, {"Status", i == 7 ? E_ACCESSDENIED : 0}, {"Duration", 5}});
                return S_OK;
            }));
        std::map<int32_t, Variant> values;
        for (Ref<IUnknown> result; check(results->Next(result.out())) == S_OK;) {
            const Outcome outcome = read(result);
            EXPECT_EQ(outcome.status, outcome.id == 7 ? E_ACCESSDENIED : S_OK);
            // A lost command has to be run again, yet it may yield only one result; a second one
            // with the same id would fail to be inserted.
            EXPECT_TRUE(values.emplace(outcome.id, outcome.value).second);
        }
        EXPECT_EQ(values.size(), 40u);
        return values;
    };
    const std::map<int32_t, Variant> numbers = valuesOf("WhereAmI");
    for (const auto& [id, value] : numbers) EXPECT_TRUE(id == 7 || value.as<int32_t>() == id);
    EXPECT_EQ(LoadErrorInfoFromBlob(numbers.at(7)), E_ACCESSDENIED);
    EXPECT_GT(machines->runs, 10);

    // Open objects can't come from elsewhere, so this process makes them. It soon knows.
    machines->runs = 0;
    for (const auto& [id, value] : valuesOf("Open")) EXPECT_TRUE(id == 7 || value.object<ITrackCancel>());
    // Of 40 commands at most 6 may be tried elsewhere before the executor keeps the rest of this
    // kind to itself.
    EXPECT_LE(machines->runs, 6);
}

// As in a list that is run again, whose first commands find nothing to do.
TEST(CommandExecutor, DistantWorkersHelpAfterQuickCommands) {
    const Ref<Machines> machines = make<Machines>();
    const auto executor = executorWith(1);
    check(executor->putref_Options(static_cast<IDistantWorkers*>(machines.get())));
    const auto results = start(executor.get(), make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                                   if (i == 80) return S_FALSE;
                                   // The first 40 take no time, and the other 40 would keep the
                                   // single local worker busy for 40 * 50 = 2000 ms. What the
                                   // executor learns from the quick ones must not stop it from
                                   // sending slow ones out.
                                   next = command("WhereAmI", i, {{"Duration", i < 40 ? 0 : 50}});
                                   return S_OK;
                               }));
    for (Ref<IUnknown> result; check(results->Next(result.out())) == S_OK;) {}
    EXPECT_GT(machines->runs, 15);
}

// A machine may be lost when it has already done its work, and another one does it again.
TEST(CommandExecutor, OnlyRepeatableCommandsGoElsewhere) {
    const auto isRepeatable = [](const char* name, std::initializer_list<std::pair<const char*, Variant>> arguments) {
        // The qualification is needed because the lambda has the same name and hides the function.
        return vexa::isRepeatable(command(name, 0, arguments).get());
    };
    const Variant table("City.gpkg/Trees");
    EXPECT_TRUE(isRepeatable("BuildPyramids", {}));
    EXPECT_TRUE(isRepeatable("Mosaic", {{"MosaicOperator", 1}}));
    EXPECT_FALSE(isRepeatable("Mosaic", {{"MosaicOperator", 7}}));
    EXPECT_FALSE(isRepeatable("SplitRaster", {}));
    EXPECT_TRUE(isRepeatable("GenerateTable", {}));
    // The command's name alone doesn't decide: the same "GenerateTable" may be repeated without a
    // table but not with one, just as "Mosaic" depends on its operator.
    EXPECT_FALSE(isRepeatable("GenerateTable", {{"Table", table}}));

    // Builds an argument in which the table lies deeper: Subcommands holds an array, its element a
    // property set, and that one's Argument the set with Table. The answer must be the same as for
    // a table at the top.
    const auto subcommand = newPropertySet(), own = newPropertySet();
    const auto all = create<IVariantArray>(classes::VariantArray);
    setProperty(own.get(), "Table", table);
    setProperty(subcommand.get(), "Argument", Variant(own));
    check(all->Add(Variant(subcommand)));
    EXPECT_FALSE(isRepeatable("GenerateTable", {{"Subcommands", Variant(all)}}));
}

TEST(CommandExecutor, AnAbandonedRunEndsItself) {
    const int32_t before = thisModule.liveCount;
    {
        Ref<IRasterCommandResults> results;
        // The executor is a temporary that goes at the end of this statement, so only `results`
        // holds on to the run. Leaving the block releases it while minute-long commands are
        // running, and the count is back at its old value only if the run has let go of its
        // objects by then.
        results = start(executorWith(2).get(), make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
                            next = command("Test", i, {{"Duration", 60000}});
                            return S_OK;
                        }));
    }
    EXPECT_EQ(thisModule.liveCount, before);
}

// The results and their order are the same wherever the commands run.
TEST(RunCommands, HandsResultsOnInTheOrderOfTheCommands) {
    // Runs 60 commands and returns what the callback was told as one text, with the message of a
    // failure at its end. Comparing two such texts compares results, order and failures at once.
    const auto run = [](const CommandOptions& terms, int32_t batch) {
        std::string told;
        const auto options = newPropertySet(), common = newPropertySet();
        setProperty(options.get(), "BatchSize", batch);
        setProperty(options.get(), "Concurrency", terms.workers);
        setProperty(common.get(), "MTCOptions", Variant(options));
        const auto arguments = create<IArray>(classes::Array);
        for (int32_t i = 0; i < 60; ++i) {
            const auto own = newPropertySet();
            setProperty(own.get(), "Number", i);
            // The commands 0, 20 and 40 take 40 ms and the others 0 to 2 ms. With several workers
            // later commands end first, and handing results on as they arrive would change the
            // text.
            setProperty(own.get(), "Duration", i % 20 == 0 ? 40 : i % 3);
            // This hits the commands 24 and 49.
            if (i % 25 == 24) setProperty(own.get(), "Status", E_ACCESSDENIED);
            check(arguments->Add(own.get()));
        }
        const auto commands = create<IGenericPropertySetCommands>(classes::GenericPropertySetCommands);
        check(commands->Init(Bstr("WhereAmI"), common.get(), arguments.get()));
        try {
            runCommands(commands.get(), terms, [&](CommandResult& result) {
                told += failed(result.status) ? "failed " : result.value.text() + " ";
                // A result brings the arguments of its own command along, even if it failed. For
                // number 24, 24 % 25 == 24 agrees with the failed status.
                EXPECT_EQ(result.args().number("Number", -1) % 25 == 24, failed(result.status));
            });
        } catch (const Failure& failure) {
            told += failure.text();
        }
        return told;
    };
    const std::string all = run({.failuresToo = true}, 0), some = run({}, 0);
    // Each result adds exactly one space, whether it is a number or "failed ".
    EXPECT_EQ(std::ranges::count(all, ' '), 60);
    // Without failuresToo the first failure ends the run. The text is then that of the numbers 0
    // to 23, which comes before the first "failed" in `all`, followed by the message for command
    // 24.
    EXPECT_EQ(some,
              all.substr(0, all.find("failed")) + "Failed to execute raster command: WhereAmI (ID = 24). as wanted");
    const auto executor = executorWith(3);
    for (const int32_t batch : {0, 7}) {
        EXPECT_EQ(run({.workers = 8, .failuresToo = true}, batch), all) << batch;
        // The same executor serves both batch sizes, so it must be usable again after a run. The
        // closing command given by `finish` must not show up among the results.
        EXPECT_EQ(run({.executor = executor, .failuresToo = true, .finish = newPropertySet()}, batch), all) << batch;
        EXPECT_EQ(run({.workers = 8}, 0), some);
    }
}

TEST(RunCommands, HearsACancelWithinASecond) {
    for (const int32_t workers : {1, 4}) {
        const auto cancel = create<ITrackCancel>(classes::TrackCancel);
        std::jthread later([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            cancel->Cancel();
        });
        const auto commands = make<Commands>([](int32_t i, Ref<IRasterCommand>& next) -> HRESULT {
            next = command("Test", i, {{"Duration", 60000}});
            return S_OK;
        });
        const auto began = Clock::now();
        // Stays S_OK if runCommands returns normally, so that a cancel that is swallowed fails the
        // comparison below.
        HRESULT code = S_OK;
        try {
            runCommands(commands.get(), {.workers = workers, .cancel = cancel.get()}, [](CommandResult&) {});
        } catch (const Failure& failure) {
            code = failure.code();
        }
        EXPECT_EQ(code, E_ABORT);
        EXPECT_LT(Clock::now() - began, std::chrono::seconds(1));
    }
}

TEST(RasterCommander, KnowsItsCommandsByTheirWholeNames) {
    const auto commander = create<IRasterCommander>(classes::RasterCommander);
    Variant result(42);
    const auto run = [&](const char* name, const Variant& argument = {}) {
        // The old value goes in with the call. A command that sets no result therefore leaves it,
        // as "NoOp" does with the 42.
        VARIANT value = result.detach();
        const HRESULT answer = commander->Execute(Bstr(name), argument, &value);
        result = Variant(value);
        VariantClear(&value);
        return answer;
    };
    EXPECT_EQ(run("NoOp"), S_OK);
    EXPECT_EQ(result.as<int32_t>(), 42);
    // Case and a trailing space matter, and an unknown name gets the same answer as an empty one.
    for (const char* wrong : {"noOp", "NoOp ", "", "Hello"}) EXPECT_EQ(run(wrong), E_INVALID_COMMAND) << wrong;
    // The name is known, unlike those above, but no class is there to carry it out, hence another
    // error.
    EXPECT_EQ(run("AnalyzeItems"), E_NOTIMPL);
    const Ref<IPropertySet> properties = newPropertySet();
    setProperty(properties.get(), "Message", 42);
    setProperty(properties.get(), "Duration", 0);
    EXPECT_EQ(run("Test", Variant(properties)), S_OK);
    EXPECT_EQ(result.type(), VT_BSTR);
    // The number given as message comes back as text.
    EXPECT_EQ(result.text(), "42");
}

// Returns the name of the operation that was called.
class HostsCommands final : public Object<HostsCommands, IMosaicDatasetCommands, IClassFactory> {
public:
    // Answers S_FALSE instead of S_OK, so that the test can tell whether the commander passes the
    // host's own code on. The text is detached, since the caller becomes its owner.
    static HRESULT tell(const char* name, VARIANT* result) { return *result = Variant(name).detach(), S_FALSE; }
    HRESULT BuildItemCache(VARIANT, VARIANT* result) override { return tell("BuildItemCache", result); }
    HRESULT RefreshItemCache(VARIANT, VARIANT* result) override { return tell("RefreshItemCache", result); }
    HRESULT GenerateOverviewImage(VARIANT, VARIANT* result) override { return tell("GenerateOverviewImage", result); }
    HRESULT BuildItemURI(VARIANT, VARIANT* result) override { return tell("BuildItemURI", result); }
    HRESULT ReplacePaths(VARIANT, VARIANT* result) override { return tell("ReplacePaths", result); }
    HRESULT BuildFootprintsByRadiometry(VARIANT, VARIANT* result) override {
        return tell("BuildFootprintsByRadiometry", result);
    }
    HRESULT AnalyzeItems(VARIANT, VARIANT* result) override { return tell("AnalyzeItems", result); }
    HRESULT ConstructUnion(VARIANT, VARIANT* result) override { return tell("ConstructUnion", result); }
    HRESULT BuildSeamlinesInParallel(VARIANT, VARIANT* result) override {
        return tell("BuildSeamlinesInParallel", result);
    }
    HRESULT ExportItems(VARIANT, VARIANT* result) override { return tell("ExportItems", result); }
    HRESULT GetSubdatasetNames(VARIANT, VARIANT* result) override { return tell("GetSubdatasetNames", result); }
    HRESULT RemoveMD(VARIANT, VARIANT* result) override { return tell("RemoveMD", result); }
    HRESULT Close() override { return ++closed, S_OK; }

    // The object is its own factory and hands out itself, not a new instance. Calls to Close are
    // thus counted on the object that the test holds.
    HRESULT CreateInstance(IUnknown*, const Guid& id, void** out) override { return QueryInterface(id, out); }
    HRESULT LockServer(BOOL) override { return S_OK; }
    int closed = 0;
};
// The lambdas below capture nothing and find the object here. The pointer owns nothing; `commands`
// keeps the object alive while the source is attached.
HostsCommands* host = nullptr;

TEST(RasterCommander, HandsCommandsOnMosaicsToTheHostsOwnClass) {
    const auto commands = make<HostsCommands>();
    host = commands.get();
    ClassSource source{[](const Guid& classId, const Guid& id, void** out) -> HRESULT {
                           *out = nullptr;
                           return classId == classes::MosaicDatasetCommands ? host->QueryInterface(id, out) : E_FAIL;
                       },
                       [](std::string_view) -> IClassFactory* { return nullptr; }, [](ClassVisitor, void*) {}};
    attachServer(&source);
    {
        // The commander lives in an inner block, so that it is gone before the source is detached
        // and `closed` is read. One Close after twelve commands shows that it isn't closed once
        // per command.
        const auto commander = create<IRasterCommander>(classes::RasterCommander);
        for (const char* name : {"RefreshItemCache", "BuildItemCache", "BuildItemURI", "GenerateOverviewImage",
                                 "ReplacePaths", "BuildFootprintsByRadiometry", "AnalyzeItems", "ConstructUnion",
                                 "BuildSeamlinesInParallel", "ExportItems", "GetSubdatasetNames", "RemoveMD"}) {
            Variant told;
            EXPECT_EQ(commander->Execute(Bstr(name), Variant().get(), told.out()), S_FALSE);
            EXPECT_EQ(told.text(), name);
        }
    }
    detachServer(&source);
    EXPECT_EQ(commands->closed, 1);
}

}  // namespace
}  // namespace vexa
