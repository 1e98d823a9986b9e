// MultithreadedCommand: a batch of calls of one command with different arguments. They run one after the other or in
// parallel on workers, and the caller waits for the whole batch or step by step. The result is a list of records with
// "Command", "Status" and "Value" in the order of the commands.
#include <vexa/commands.h>
#include <vexa/job_listeners.h>

#include "command/args.h"
#include "command/cancel_flag.h"
#include "command/data_stores.h"
#include "command/local_results.h"
#include "command/command_object.h"
#include "command/new_command.h"
#include "platform/core/path.h"
#include "platform/core/properties_in.h"
#include "platform/core/scratch.h"
#include "platform/core/trace.h"
#include "platform/core/usable_cores.h"
#include "platform/core/usable_memory.h"
#include "platform/raster_store/files.h"

#include <chrono>
#include <cmath>
#include <map>

namespace vexa {
namespace {

using Clock = std::chrono::steady_clock;
// As a waiting time this means no limit. The wait loop tests for equality, so 2147483647 is not
// counted down, while 2147483646 is an ordinary limit of almost 25 days.
constexpr int32_t forever = 0x7FFFFFFF;
constexpr HRESULT notNow = static_cast<HRESULT>(0x8000000E);  // returned before the batch has a name or is running

// Hands out the subcommands. It is a separate object to avoid a cycle of references: the executor holds it, and the
// batch holds the executor.
class Subcommands final : public Object<Subcommands, IRasterCommands> {
public:
    // The elements are copied out of the caller's array, so entries added to it later don't join a
    // running batch. A missing array gives no elements, and Next then ends at once.
    Subcommands(std::string name, const Args& batch)
        : name_(std::move(name)),
          stores_(batch.value(dataStoreInfos)),
          elements_(elementsOf(batch.object<IVariantArray>("Subcommands").get())) {}

    // Makes a command only when it is asked for. The index moves on only after the command was
    // made, so a faulty element stays the next one and a further call fails at it again.
    HRESULT Next(IRasterCommand** command) override {
        return guarded(command, [&] {
            if (nextIndex_ == elements_.size()) return S_FALSE;
            const auto element = elements_[nextIndex_].object<IPropertySet>();
            const Variant id = property(element.get(), "ID");
            Variant argument = property(element.get(), "Argument");
            if (id.empty() || argument.empty()) fail(E_FAIL, "A subcommand needs \"ID\" and \"Argument\".");
            // Only a property set can take the data stores. An argument of another kind is passed
            // on as it is.
            if (const auto own = argument.object<IPropertySet>(); own && !stores_.empty()) {
                // A copy, so that the caller's set isn't changed.
                const Ref<IPropertySet> withStores = copyOfValues(own.get());
                setProperty(withStores.get(), dataStoreInfos, stores_);
                argument = Variant(withStores);
            }
            const Ref<IRasterCommand> made = newCommand(name_, id.as<int32_t>(), argument);
            // Noted before the command leaves this method, because its result is later matched to
            // its place by the address of the command.
            places_[made.get()] = nextIndex_++;
            return give(command, made);
        });
    }
    // A command that wasn't handed out here gets the place after the last one handed out so far.
    size_t placeOf(IRasterCommand* command) const {
        const auto found = places_.find(command);
        return found == places_.end() ? nextIndex_ : found->second;
    }

private:
    const std::string name_;
    const Variant stores_;
    const std::vector<Variant> elements_;
    std::map<IRasterCommand*, size_t> places_;
    size_t nextIndex_ = 0;
};

// Removes keys of data stores and the user's identity, because other users may read a result file.
Variant withoutSecrets(const Variant& value) {
    // Nested values are treated in the same way, and new containers are built instead of changing
    // the old ones, which the records still use. A set with "Raster" and "OrgAndUserId" becomes a
    // set with "Raster" alone, also when it lies in an array.
    if (const auto set = value.object<IPropertySet>()) {
        const auto clean = newPropertySet();
        for (const auto& [name, own] : propertiesIn(set.get()))
            if (!equalNoCase(name, dataStoreInfos) && !equalNoCase(name, "OrgAndUserId") &&
                !equalNoCase(name, "requestProperties"))
                setProperty(clean.get(), name, withoutSecrets(own));
        return Variant(clean);
    }
    if (const auto array = value.object<IVariantArray>()) {
        const auto clean = create<IVariantArray>(classes::VariantArray);
        for (const Variant& element : elementsOf(array.get())) check(clean->Add(withoutSecrets(element)));
        return Variant(clean);
    }
    // A command carries its argument with it, so it is made anew with the reduced one. The new
    // command has the default class, whatever class the old one had.
    if (const auto command = value.object<IRasterCommand>()) {
        Bstr name;
        int32_t id = 0;
        Variant argument;
        check(command->get_Name(name.out()));
        check(command->get_ID(&id));
        check(command->get_Argument(argument.out()));
        return Variant(newCommand(name.str(), id, withoutSecrets(argument)));
    }
    return value;
}

// The order of calls is Init, Execute and then Await until it answers anything but E_PENDING. The
// state of a started batch is in run_, which is null before the start and after the final answer.
class MultithreadedCommand final : public MachineCommand<MultithreadedCommand, IMultithreadedCommand, IRasterCommands> {
public:
    static constexpr Guid clsid = classes::MultithreadedCommand;
    static constexpr auto className = "MultithreadedCommand";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = Versions::from(330);

    HRESULT Init(BSTR name, int32_t id, VARIANT argument) override {
        return guarded([&] {
            check(MachineCommand::Init(name, id, argument));
            if (state.name.empty()) fail(E_INVALIDARG, "name");
            // An id of -1 is allowed; only lower ones are refused.
            if (id < -1) fail(E_INVALIDARG, "ID");
            const Args args(state.argument);
            if (!args.value("Subcommands").object<IVariantArray>()) fail(E_INVALIDARG, "argument");
            // Put into the batch's argument here, from where Execute hands them to each subcommand
            // whose argument is a property set.
            if (const Variant stores = packDataStores(); !stores.empty())
                setProperty(args.set(), dataStoreInfos, stores);
            subcommands_ = nullptr;
        });
    }

    // Shares its position with the running batch: a command taken here is no longer handed to the
    // workers. Before Execute there is nothing to take.
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        return subcommands_ ? subcommands_->Next(command) : S_FALSE;
    }

    // Runs the whole batch.
    HRESULT Execute(VARIANT* result) override {
        if (!result) return E_POINTER;
        *result = {};
        const HRESULT started = Execute();
        // A batch that didn't start has nothing to wait for, so its error is returned at once.
        return failed(started) ? started : Await(forever, result);
    }

    HRESULT Execute() override {
        return guarded([&] {
            if (state.name.empty()) return notNow;
            // The records of an earlier run are dropped even if the new start fails.
            run_.reset();
            const Args args(state.argument);
            // Filled aside and moved to run_ as the last step. If anything before that fails, run_
            // stays null and Await answers notNow instead of waiting for half a batch.
            auto run = std::make_unique<Run>(cancel_.get());
            run->listener = cancelFlagOf(args);
            subcommands_ = make<Subcommands>(state.name, args);
            const int32_t workers = concurrency(args);
            if (traces(200))
                writeTrace("MultithreadedCommand", "Executing '" + state.name + "' command(s) with " +
                                                       numberText(workers) + " processing instance(s).");
            // A "Concurrency" of 0 or 1 also leads here, and then a given "Commander" isn't used.
            if (workers < 2) {
                run->results = runHere(subcommands_.get(), cancel_.get());
            } else {
                // A commander from the caller keeps its own kind and number of workers. The
                // computed number is set only for the one made here.
                auto executor = args.object<ICommandExecutor>("Commander");
                if (!executor) {
                    executor = create<ICommandExecutor>(classes::CommandExecutor);
                    check(executor->put_WorkerType(Bstr("LocalWorker")));
                    check(executor->put_InstanceCount(workers));
                }
                check(executor->put_Option(0));
                Ref<IRasterCommandResults> results;
                check(executor->Execute(subcommands_.get(), cancel_.get(), results.out()));
                run->results = results.query<IRasterCommandResults3>();
                if (!run->results) fail(E_NOINTERFACE, "The commander doesn't tell when results are ready.");
            }
            run_ = std::move(run);
            return S_OK;
        });
    }

    HRESULT Await(int32_t milliseconds, VARIANT* result) override {
        if (!result) return E_POINTER;
        *result = {};
        if (!run_) return notNow;
        const HRESULT answer = guarded([&] { return await(milliseconds, *result); });
        // Both success and failure end the run, so the result can be fetched once; the next call
        // answers notNow. After E_PENDING the records gathered so far stay for the next call.
        if (answer != E_PENDING) run_.reset();
        return answer;
    }

private:
    struct Run {
        explicit Run(ITrackCancel* cancel) : status(cancel) {}
        Ref<ICancelListener> listener;
        RasterStatusHelper status;
        Ref<IRasterCommandResults3> results;
        std::multimap<size_t, Ref<IPropertySet>> records;  // by the index of the command
    };

    // The requested number of threads, or else one for each processor as far as the memory allows.
    static int32_t concurrency(const Args& args) {
        // Any negative number counts as not given.
        if (const int32_t asked = args.number("Concurrency", -1); asked >= 0) return asked;
        // The memory is given in units of 2^30 bytes. With 16 such units usable and 2 for each
        // instance there is room for 8, which 4 cores reduce to 4. With 1 unit usable the room is
        // 0 and is raised to 1.
        const double each = args.number("MemoryPerInstance", 2.0) * (1 << 30);
        const double room = each > 0 ? std::floor(static_cast<double>(usableMemory()) / each) : 1e6;
        return static_cast<int32_t>(std::clamp(room, 1.0, static_cast<double>(usableCores())));
    }

    HRESULT await(int32_t milliseconds, VARIANT& result) {
        const auto start = Clock::now();
        const auto left = [&]() -> int64_t {
            if (milliseconds == forever) return forever;
            return milliseconds - std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
        };
        for (;;) {
            Ref<IRasterCommandResult> nextResult;
            // Waits in slices of at most 50 ms, so that a cancellation is noticed soon even
            // without a limit. For 120 ms the slices are up to 50, 50 and 20.
            const auto wait = static_cast<int32_t>(std::clamp<int64_t>(left(), 0, 50));
            const HRESULT answer = run_->results->NextResult(wait, nextResult.out());
            // Tested before the cancellation: a batch whose results have all arrived is still
            // delivered.
            if (answer == S_FALSE) break;
            if (answer == E_ABORT || answer == E_CANCELLED || run_->status.IsCancelled())
                fail(E_ABORT, "The batch was cancelled.");
            if (answer != E_PENDING) check(answer);
            if (nextResult) addRecord(*nextResult);
            // With 0 milliseconds each call asks once, takes at most one result and returns, so
            // the caller can do other work in between.
            if (milliseconds == 0 || left() < 0) return E_PENDING;
        }
        result = collectedRecords().detach();
        return S_OK;
    }

    // The status of a command is only recorded. A failed command therefore doesn't end the batch;
    // its error is for the caller to find in the record.
    void addRecord(IRasterCommandResult& result) {
        Ref<IRasterCommand> command;
        int32_t status = 0;
        Variant value;
        check(result.get_Command(command.out()));
        check(result.get_Status(&status));
        check(result.get_Result(value.out()));
        const auto record = newPropertySet();
        setProperty(record.get(), "Command", Variant(command));
        setProperty(record.get(), "Status", status);
        setProperty(record.get(), "Value", value);
        run_->records.emplace(subcommands_->placeOf(command.get()), record);
    }

    // Returns the records, or the path of a file with them if the batch has a folder for results.
    Variant collectedRecords() const {
        const Args args(state.argument);
        const auto records = create<IVariantArray>(classes::VariantArray);
        // The map is sorted by place, so the order of the commands is restored although parallel
        // workers finish in any order.
        for (const auto& [place, record] : run_->records) check(records->Add(Variant(record)));
        const std::string folder = args.text("JobDirectory");
        if (folder.empty()) return Variant(records);
        std::string name = args.text("ResultSerFileName");
        // For the name "Clip" and the id 7 the unique part is made from "Clip_7_", between "res_"
        // and ".ser".
        if (name.empty()) name = "res_" + GetUniqueName(state.name + "_" + numberText(state.id) + "_") + ".ser";
        const std::string target = joinInside(folder, name);

        const std::string localPath = temporaryPath(GetUniqueName("result_"), "ser");
        const ScratchFileHelper scratch(localPath);
        const auto file = create<IFileStream>(classes::FileStream);
        check(file->Open(Bstr(localPath), IFileStream::Writing));
        // Only the file gets the reduced values. Records that are returned directly keep the
        // arguments with which the commands ran.
        SaveObject(withoutSecrets(Variant(records)).object().get(), file.get());
        // Closed before the copy, so that the copy has the whole content.
        check(file->Close());
        try {
            files::copy(localPath, target);
        } catch (const Failure& failure) {
            // A code of its own tells the caller that the commands ran and only the delivery of
            // their results failed.
            fail(E_COPY_FAILED, failure.text());
        }
        return Variant(target);
    }

    Ref<Subcommands> subcommands_;
    std::unique_ptr<Run> run_;
};
REGISTER_CLASS(MultithreadedCommand);

}  // namespace
}  // namespace vexa
