/*
 * Runs an operation block by block, in passes over a grid, and hands the blocks to workers or to
 * the calling thread as commands. pass() queues the blocks; the executor fetches their tasks
 * through Next(), and take() evaluates each answer and delivers its messages to other blocks.
 * During the iteration, a message puts its receiver back into the queue, so this pass ends when no
 * messages are left or the blocks prove too small and are joined. Further stages repeat the
 * iteration; completion, release of the blocks' states and finish() follow. The queue, the running
 * tasks and the blocks' notes must stay consistent with each other.
 */
#include "operation/framework/host_operation.h"

#include "command/data_stores.h"
#include "command/local_results.h"
#include "command/new_command.h"
#include "command/pyramids_statistics.h"
#include "command/run_commands.h"
#include "operation/framework/ending.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/messages.h"
#include "platform/core/scratch.h"
#include "platform/core/still_wanted.h"
#include "platform/raster_core/raster_info_object.h"
#include "platform/raster_store/raster_input.h"

#include <vexa/events.h>
#include <vexa/operation_blocks.h>
#include <vexa/statistics.h>

#include <array>
#include <chrono>
#include <map>
#include <set>

namespace vexa {
namespace {

// Cells along each side of a block if the arguments have no "BlockSize"; gridOf() adapts it to the
// tiles.
constexpr int32_t usualBlock = 1024;
constexpr size_t mostInMemory = 24576;  // number of blocks with pending messages; further messages are stored in files

// The order must match the names below, which are looked up by number. Not each run has each pass:
// assignment is for type 2, and joining for type 4.
enum class Pass { initialization, assignment, iteration, joining, completion, done };
constexpr const char* nameOf(Pass pass) {
    constexpr const char* names[] = {"Initialization",        "Assignment", "Iteration",
                                     "ReblockInitialization", "Completion", "Done"};
    return names[static_cast<size_t>(pass)];
}

// Methods of IBellmanOperation that a host doesn't implement return E_NOTIMPL.
bool isWritten(HRESULT answer) { return answer != E_NOTIMPL && succeeded(check(answer)); }

Ref<IRasterInfo> infoOf(IBellmanOperation& operation) {
    Ref<IRasterInfo> info;
    check(operation.get_RasterInfo(info.out()));
    if (!info) fail(E_INVALIDARG, "The operation doesn't describe the raster that it works on.");
    return info;
}

// Poses as a log to get at the text of a message, which post() needs for its failure.
class NumberedText final : public Object<NumberedText, ILog> {
public:
    std::string text;
    HRESULT AddMessage(int32_t, int32_t, BSTR message) override { return keep(text, message); }
};

// While such an object exists, the status events of this thread can't cancel anything.
class WithoutStatusEvents {
public:
    // Remembers the earlier setting for the destructor, so that such objects can be nested.
    WithoutStatusEvents() : status_(create<IRasterStatus3>(classes::RasterStatus)) {
        check(status_->get_Suppressed(&wasSuppressed_));
        check(status_->put_Suppressed(VARIANT_TRUE));
    }
    ~WithoutStatusEvents() { status_->put_Suppressed(wasSuppressed_); }

private:
    const Ref<IRasterStatus3> status_;
    VARIANT_BOOL wasSuppressed_ = VARIANT_FALSE;
};

// Runs on the caller's thread; only the tasks themselves are executed elsewhere.
class HostRun final : public Object<HostRun, IRasterCommands> {
public:
    HostRun(IBellmanOperation& operation, const Box2* extent, const HostOptions& options)
        : operation_(&operation), arguments_(argumentsOf(operation)), options_(options), status_(options.cancel) {
        // An operation that doesn't implement these keeps the defaults: type 0 and a single stage.
        isWritten(operation.get_OperationType(&type_));
        isWritten(operation.get_StageCount(&stages_));
        // The preparation comes before the raster's description and the grid are read and before
        // the operation is packed for workers, so these reflect what it changes. The part that it
        // returns isn't used: the first stage concerns the whole area.
        if (stages_ > 1) {
            stage_ = -1;
            prepareStage();
        }
        const Ref<IRasterInfo> info = infoOf(operation);
        check(info->get_Width(&columns_));
        check(info->get_Height(&rows_));
        grid_ = gridOf(operation, extent);
        // Such operations get the whole area as one block, whatever block size gridOf() found.
        if (type_ == 5) {
            grid_.blockWidth = grid_.area.width;
            grid_.blockHeight = grid_.area.height;
        }
        blocks_.resize(static_cast<size_t>(grid_.count()));
        findWorkers();
        // Tasks that run side by side share the requested threads. With 8 threads and 4 workers, a
        // task gets 2 if there are at least 4 blocks, but all 8 if there is only one. A result
        // below 2 isn't passed on.
        const int32_t sharing = std::max(1, std::min(options.workers, grid_.count()));
        threadsOfTask_ = property(arguments_.get(), "Threads", int32_t{0}) / sharing;
    }

    void run() {
        // The first half of the bar is for the passes up to the iteration, the second for
        // completion.
        status_.FireStart(2 * steps, stageMessage_);
        runWhole([this] { work(); }, [this] { endAfterFailure(); });
    }

    HRESULT Next(IRasterCommand** command) override {
        return vexa::guarded([&]() -> HRESULT {
            // S_FALSE ends the pass. E_COMMANDS_IN_FLIGHT means that running tasks may still
            // produce work. Small blocks that are to be joined get no further tasks, so the pass
            // ends as soon as the running ones have finished.
            if (readyBlocks_.empty() || areTooSmall()) return running_.empty() ? S_FALSE : E_COMMANDS_IN_FLIGHT;
            // The set is sorted by turn, so the block that has waited longest comes first.
            const int32_t index = readyBlocks_.begin()->second;
            readyBlocks_.erase(readyBlocks_.begin());
            running_.insert(index);
            ++startedTaskCount_;
            return give(command, taskFor(index));
        });
    }

private:
    struct Block {
        std::string uri, machine;  // where the block's state is stored
        Variant result;
        std::vector<Ref<IBellmanBlock>> news;  // messages from neighbours
        // `labels` is the number that the block's tasks reported; `firstLabel` is the start of the
        // range reserved for it, or -1 once a task has received it.
        int32_t labels = 0, firstLabel = -1;
        std::optional<std::pair<int32_t, int32_t>> middle;  // common corner of the four blocks that it was joined from
        bool isFirst = true;                                // the next task is the first of this stage
        bool isDue = false;                                 // has to run even without messages
        int64_t turn = 0;                                   // position in the waiting order; 0: not waiting
        std::chrono::steady_clock::time_point sendTime{};
    };
    static constexpr int64_t steps = 1000;

    // ---- the run from start to end

    void work() {
        pass(Pass::initialization);
        if (type_ == 2) {
            // The ranges depend on the numbers of labels in all preceding blocks, so they are
            // known only after the whole initialization. That's why blocks get them in a pass of
            // their own.
            numberLabels();
            pass(Pass::assignment);
        }
        for (;;) {
            pass(Pass::iteration);
            // Joining stays within the stage: the larger blocks are initialized and the iteration
            // goes on with them. Only an iteration that didn't end this way leads to the next
            // stage.
            if (areTooSmall()) joinBlocks();
            else if (!nextStage()) break;
        }
        pass(Pass::completion);
        pass(Pass::done);
        status_.FirePosition(2 * steps);  // blocks without a URI have no further passes: the bar would stay halfway
        finish();
    }

    void pass(Pass pass) {
        // Has to be set before the blocks are queued, as add() and makeReady() apply different
        // rules to each pass.
        pass_ = pass;
        startedTaskCount_ = 0;
        queueAll();
        if (options_.log) check(options_.log->AddMessage(3, 0, Bstr(messageText(message::phase, {nameOf(pass)}))));
        start(options_.cancel);
        // Each result is taken before the next one is requested, because take() may queue the
        // tasks that the executor asks for next.
        for (Ref<IUnknown> next; check(results_->Next(next.out())) == S_OK;) {
            take(GetSubcommandResults(next.query<IRasterCommandResult>().get()).front());
            status_.FirePosition(position());
        }
        results_ = nullptr;
    }
    // Clean-up passes null here, so that a cancelled run can still release its blocks.
    void start(ITrackCancel* cancel) {
        results_ = nullptr;
        if (workers_) check(workers_->Execute(this, cancel, results_.out()));
        else results_ = runHere(this, cancel);
    }

    // After a failure, all workers with state are told that the run has ended, so that they can release it.
    void endAfterFailure() noexcept {
        try {
            const WithoutStatusEvents undisturbed;
            if (workers_) {
                workers_->Cancel();  // waits for running tasks
                Ref<IArray> left;
                check(workers_->TakeResults(left.out()));
                // Tasks may have finished without their results being taken. If they created a
                // state, its place has to be recorded, or nobody would release it. This must
                // precede the change of pass_ below, since keepPlace() only works in the passes
                // that create states.
                for (const auto& one : objectsOf<IRasterCommandResult>(left.get())) {
                    const CommandResult result = GetSubcommandResults(one.get()).front();
                    if (!failed(result.status)) keepPlace(result);
                }
            }
            // add() ignores running blocks, and Next() waits for them, so remains of the failed
            // pass would keep blocks from being told.
            running_.clear();
            for (Block& block : blocks_) block.news.clear();
            pass_ = Pass::done;
            queueAll();
            start(nullptr);
            // Unlike take(), this doesn't check the status of the results, so one block that fails
            // to release its state doesn't keep the others from it.
            for (Ref<IUnknown> next; check(results_->Next(next.out())) == S_OK;)
                running_.erase(idOf(GetSubcommandResults(next.query<IRasterCommandResult>().get()).front()));
        } catch (...) {}  // the first failure is the one to report
        results_ = nullptr;
    }

    // Other threads may only call the operation if it can be serialised or marshalled.
    void findWorkers() {
        // Each early return leaves workers_ null, and the tasks then run on the calling thread.
        if (!options_.executor && options_.workers < 1) return;
        // Packed once for all tasks. What the operation changes in itself later, such as in
        // preparing another stage, doesn't reach these copies; tasks learn about it from "Stage"
        // and "CallResults".
        if (operation_.query<IPersistStream>()) asArgument_ = PackObject(operation_.get());
        else if (!operation_.query<IMarshal>()) return;
        workers_ = options_.executor;
        if (workers_) return;
        const auto own = create<ICommandExecutor>(classes::CommandExecutor);
        check(own->put_InstanceCount(options_.workers));
        workers_ = own;
    }

    // The position of the progress bar. Mainly the first run of each block counts, as the number of repeated runs is
    // unknown.
    int64_t position() {
        // With 100 blocks, 50 started tasks give 500 of 2000. Repeated runs can't exceed 980,
        // however many there are, and the maximum keeps the bar from moving back when a later pass
        // counts from 0. In completion, 50 tasks give 1500.
        const auto all = static_cast<int64_t>(blocks_.size());
        if (pass_ == Pass::completion) highestPosition_ = steps + steps * startedTaskCount_ / all;
        else if (pass_ != Pass::done)
            highestPosition_ = std::max(highestPosition_, std::min(steps * startedTaskCount_ / all, steps * 98 / 100));
        return highestPosition_;
    }

    // ---- tasks

    void queueAll() {
        readyBlocks_.clear();
        // A pass can end with blocks still waiting, if they are about to be joined or after a
        // failure. add() would skip these because of their old turns.
        for (Block& block : blocks_) block.turn = 0;
        for (size_t i = 0; i < blocks_.size(); ++i) add(static_cast<int32_t>(i));
    }
    // Can be called at any time: a block that already waits or runs is left alone. If it runs,
    // take() calls this again afterwards, so messages that arrived in between aren't forgotten.
    void add(int32_t index) {
        Block& block = blocks_[static_cast<size_t>(index)];
        // These two passes create the blocks' states. The others concern only blocks that have
        // one, which shows in their URI.
        const bool begins = pass_ == Pass::initialization || pass_ == Pass::joining;
        if (block.turn > 0 || running_.contains(index) || (!begins && block.uri.empty())) return;
        // In the first stage no block is due, so the iteration starts from the messages that
        // earlier passes left.
        if (pass_ == Pass::iteration && !block.isDue && block.news.empty()) return;
        block.turn = ++turns_;
        makeReady(index);
    }
    // A block waits until all neighbours that have queued up before it have run. Otherwise it would have to run again
    // for their messages. With this order, workers need no more tasks than a single thread.
    void makeReady(int32_t index) {
        // If three blocks in a row have the turns 1, 2 and 3, only the first is ready; the second
        // follows when the first has run, and then the third. So blocks side by side don't run at
        // the same time in the iteration. A turn of 0 means that the block isn't waiting, and
        // repeated calls add the same entry just once.
        const int64_t turn = blocks_[static_cast<size_t>(index)].turn;
        bool isReady = turn > 0;
        if (pass_ == Pass::iteration)
            forEachBeside(index, [&](int32_t other) {
                const int64_t before = blocks_[static_cast<size_t>(other)].turn;
                isReady &= !running_.contains(other) && (before == 0 || before > turn);
            });
        if (isReady) readyBlocks_.emplace(turn, index);
    }
    // Diagonal neighbours are left out, although messages can reach them. The order only saves
    // repeated runs; a message for a running block is handled by its next task. With 4 columns and
    // 12 blocks, block 5 is beside 4, 6, 1 and 9.
    template<class Work> void forEachBeside(int32_t index, Work&& work) const {
        const int32_t columns = grid_.columns(), column = index % columns;
        if (column > 0) work(index - 1);
        if (column + 1 < columns) work(index + 1);
        if (index >= columns) work(index - columns);
        if (index + columns < grid_.count()) work(index + columns);
    }

    // Building a task also uses up the block's notes, such as its first label, its middle and its
    // messages. So this must be called just once for each task that is really sent.
    Ref<IRasterCommand> taskFor(int32_t index) {
        Block& block = blocks_[static_cast<size_t>(index)];
        const Box box = grid_.block(index);
        const Ref<IPropertySet> task = newPropertySet();
        const auto set = [&](const char* name, const Variant& value) { setProperty(task.get(), name, value); };
        set("Operation", asArgument_);
        set("BlockId", index);
        set("Pass", nameOf(pass_));
        set("Stage", stage_);
        set("FirstCall", std::exchange(block.isFirst, false));
        if (!block.uri.empty()) set("URI", block.uri);
        if (block.firstLabel >= 0) set("Label", std::exchange(block.firstLabel, -1));
        if (!stageResult_.empty()) set("CallResults", listOf({stageResult_}));
        set("Width", box.width);
        set("Height", box.height);
        set("Column", box.column);
        set("Row", box.row);
        if (const auto middle = std::exchange(block.middle, {})) {
            set("CenterColumn", middle->first);
            set("CenterRow", middle->second);
        }
        // Only a single task on this thread may move the progress bar by itself. With several
        // blocks, position() determines it.
        if (!workers_ && blocks_.size() == 1)
            if (const auto bar = progressorOf(options_.cancel)) set("StepProgressor", Variant(bar));
        if (pass_ == Pass::iteration) block.isDue = false;
        // Messages that arrive before a pass that can use them stay with the block.
        if (!block.news.empty() && takesNews()) {
            const Ref<IArray> news = newArray();
            for (const auto& one : std::exchange(block.news, {})) check(news->Add(one.get()));
            set("Blocks", Variant(news));
            // The count is of blocks, not messages, so it drops by one however many were passed
            // on.
            --waitingBlockCount_;
        }
        if (threadsOfTask_ > 1) set("ThreadsPerOperation", threadsOfTask_);
        if (!stores_.empty()) set(dataStoreInfos, stores_);
        const auto command = newCommand("Bellman", index, Variant(task), classes::BellmanCommand);
        // The task goes to the machine that keeps the block's state.
        check(command.query<IRasterCommand2>()->put_MachineName(Bstr(block.machine)));
        // The block no longer waits but counts as running, so neighbours still have to wait for it
        // in makeReady().
        block.turn = 0;
        block.sendTime = std::chrono::steady_clock::now();
        return command;
    }
    // During initialization, blocks of these types already receive what other blocks sent before
    // their own task started. For other types the messages wait until the iteration.
    bool takesNews() const {
        return pass_ == Pass::iteration || pass_ == Pass::joining ||
               (pass_ == Pass::initialization && (type_ == 1 || type_ == 4 || type_ == 5));
    }

    // ---- results and messages of tasks

    static int32_t idOf(const CommandResult& result) {
        int32_t id = 0;
        check(result.command->get_ID(&id));
        return id;
    }
    static Ref<IPropertySet> answerOf(const CommandResult& result) {
        return UnpackObject(result.value).query<IPropertySet>();
    }

    void take(const CommandResult& result) {
        const int32_t index = idOf(result);
        // Has to precede add() and addStatistics() below, which both treat running blocks
        // differently.
        running_.erase(index);
        result.checkStatus();
        const Ref<IPropertySet> answer = answerOf(result);
        Block& block = blocks_[static_cast<size_t>(index)];
        waitedSeconds_ += std::chrono::duration<double>(std::chrono::steady_clock::now() - block.sendTime).count();
        workerSeconds_ += property(answer.get(), "cWorkerSeconds", int64_t{0});
        // Once its state is released, the block must not be told again: if this pass fails later,
        // endAfterFailure() queues only the blocks that still have a URI.
        if (pass_ == Pass::done) block.uri.clear();
        else keepPlace(result);
        post(answer.get());
        if (pass_ == Pass::done) return;

        // Without a new number the previous one remains, whereas the call's result on the next
        // line is replaced in any case.
        block.labels = property(answer.get(), "Label", block.labels);
        block.result = property(answer.get(), "CallResult");
        if (pass_ == Pass::completion) {
            if (property(answer.get(), "BlockSaved", false)) savedCellCount_ += grid_.block(index).cells();
            addStatistics(index, property(answer.get(), "StatsHistograms").object<IArray>());
        }
        deliver(index, answer.get());
        if (pass_ != Pass::iteration) return;
        add(index);  // it may have received messages meanwhile
        // They may have been held back only because this block was running or ahead of them.
        forEachBeside(index, [this](int32_t other) { makeReady(other); });
    }
    void keepPlace(const CommandResult& result) {
        // A block's state stays where its first task put it, so answers from later passes don't
        // change its place.
        if (pass_ != Pass::initialization && pass_ != Pass::joining) return;
        Block& block = blocks_[static_cast<size_t>(idOf(result))];
        Bstr machine;
        check(result.command.query<IRasterCommand2>()->get_MachineName(machine.out()));
        block.machine = machine.str();
        if (const Variant uri = property(answerOf(result).get(), "URI"); !uri.empty()) block.uri = uri.text();
    }

    // The cell that determines which block receives a message. If the message contains cells of its sender, it is for
    // the adjoining block, which may be narrower than the message's cells.
    static std::pair<int32_t, int32_t> addressOf(IBellmanBlock& news, const Box& sender) {
        static constexpr std::array columnSteps{-1, 0, 1, 0, -1, 1, 1, -1}, rowSteps{0, -1, 0, 1, -1, -1, 1, 1};
        int32_t column = 0, row = 0, direction = 0;
        Box box;
        check(news.get_Position(&column, &row));
        check(news.get_Direction(&direction));
        check(news.get_Extent(&box.column, &box.row, &box.width, &box.height));
        const auto side = static_cast<size_t>(direction);
        // A message without cells of the sender already lies at its destination, so its own
        // position is enough.
        if (side >= columnSteps.size() || fmm::intersection(box, sender).empty()) return {column, row};
        // Suppose the sender has columns 100 to 199 and sends columns 190 to 209 to the right. The
        // message's position is column 210, which would miss a neighbour that ends at 204. Column
        // 200 is certain to be in the adjoining block. Messages that don't reach the sender's edge
        // keep their position.
        if (columnSteps[side] < 0 && box.column <= sender.column) column = sender.column - 1;
        if (columnSteps[side] > 0 && box.endColumn() >= sender.endColumn()) column = sender.endColumn();
        if (rowSteps[side] < 0 && box.row <= sender.row) row = sender.row - 1;
        if (rowSteps[side] > 0 && box.endRow() >= sender.endRow()) row = sender.endRow();
        return {column, row};
    }
    void deliver(int32_t from, IPropertySet* answer) {
        const Box sender = grid_.block(from);
        const bool wraps = property(answer, "WrapAround", false);
        for (const auto& news : objectsOf<IBellmanBlock>(property(answer, "Blocks").object<IArray>().get())) {
            if (!news) continue;
            auto [column, row] = addressOf(*news, sender);
            // Where the raster's left and right edges meet, column -1 of a raster with 360 columns
            // becomes 359, and 360 becomes 0.
            if (wraps && column < 0) column += columns_;
            else if (wraps && column >= columns_) column -= columns_;
            // Positions at the far side of a box can lie one cell past the raster. They then count
            // for the cell at its edge.
            column = std::clamp(column, 0, columns_ - 1);
            row = std::clamp(row, 0, rows_ - 1);
            if (!grid_.area.contains(column, row)) continue;  // outside of the processed area
            const int32_t index = grid_.blockOf(column, row);
            Block& block = blocks_[static_cast<size_t>(index)];
            // Counted before the message is added, so that only the first one for a block raises
            // the number.
            if (block.news.empty()) ++waitingBlockCount_;
            // Beyond the limit, only the new message goes to a file; those that already wait stay
            // in memory.
            if (waitingBlockCount_ > mostInMemory) {
                if (folder_.empty()) folder_ = scratch_.makeFolder("news_");
                check(news->SaveToFile(Bstr(folder_)));
            }
            block.news.push_back(news);
            // In other passes the messages needn't queue anyone, as the iteration begins by
            // considering each block.
            if (pass_ == Pass::iteration) add(index);
        }
    }

    void post(IPropertySet* answer) {
        for (const Variant& one : elementsOf(property(answer, "BellmanMessages").object<IVariantArray>().get())) {
            const auto message = one.object<IBellmanMessage>();
            if (!message) continue;
            if (options_.log) check(message->Post(options_.log.get()));
            int32_t type = 0;
            check(message->get_Type(&type));
            // Such a message ends the run. It has already been logged, and its text is caught in a
            // log of its own to become the text of the failure.
            if (type != 100) continue;
            const Ref<NumberedText> told = make<NumberedText>();
            check(message->Post(static_cast<ILog*>(told.get())));
            fail(E_FAIL, told->text);
        }
    }

    // ---- stages

    Ref<IVariantArray> listOf(const std::vector<Variant>& values) {
        const auto list = create<IVariantArray>(classes::VariantArray);
        for (const Variant& value : values) check(list->Add(value));
        return list;
    }
    // Passes on the results of all blocks' last calls, and clears them.
    void setResults(IPropertySet* set, const Variant& otherwise = {}) {
        std::vector<Variant> all;
        for (Block& block : blocks_)
            if (!block.result.empty()) all.push_back(std::exchange(block.result, {}));
        // The replacement is used only if no block had a result. If there is nothing at all, the
        // property isn't set.
        if (all.empty() && !otherwise.empty()) all.push_back(otherwise);
        if (!all.empty()) setProperty(set, "CallResults", Variant(listOf(all)));
    }

    // The operation receives the number of the stage by pointer and chooses the next one itself; a
    // number from stages_ upwards ends the run. If it doesn't implement the call, there are no
    // further stages. An operation with one stage is asked as well, after its iteration.
    Box prepareStage() {  // returns the part of the raster that the next stage concerns; negative width: all of it
        const Ref<IPropertySet> results = newPropertySet();
        setResults(results.get());
        Box part{0, 0, -1, -1};
        Bstr message;
        Variant answer;
        if (!isWritten(operation_->PrepareForNextStage(results.get(), &stage_, message.out(), &part.column, &part.row,
                                                       &part.width, &part.height, answer.out())))
            stage_ = stages_;
        const auto told = answer.object<IPropertySet>();
        stageResult_ = property(told.get(), "CallResult");
        stageMessage_ = message.str();
        post(told.get());
        return part;
    }
    // The blocks keep their states between stages. Only those that touch the returned part have to
    // run without messages; the others join in when a message reaches them.
    bool nextStage() {
        const Box part = prepareStage();
        if (stage_ >= stages_) return false;
        if (!stageMessage_.empty()) status_.FireMessage(stageMessage_);
        numberLabels();
        for (size_t i = 0; i < blocks_.size(); ++i) {
            blocks_[i].isFirst = true;
            blocks_[i].isDue = part.width < 0 || !fmm::intersection(part, grid_.block(static_cast<int32_t>(i))).empty();
        }
        return true;
    }
    // Reserves a range of labels for each block, in the order of the blocks.
    void numberLabels() {
        // If three blocks reported 5, 0 and 3 labels, their ranges start at 0, 5 and 5. The
        // numbers are reset, so labels of one stage aren't counted again in the next.
        int32_t next = 0;
        for (Block& block : blocks_) {
            block.firstLabel = next;
            next += std::exchange(block.labels, 0);
        }
    }

    // ---- joining small blocks, which exchange too many messages

    // Blocks that still wait for their first task of a stage would lose it when they are joined.
    bool areTooSmall() const {
        // With 100 blocks, this needs more than 200 tasks in the current iteration. Next() and
        // work() both ask: the first stops handing out tasks, the second then joins the blocks.
        // The answer stays the same in between, as no task is started.
        return type_ == 4 && pass_ == Pass::iteration && blocks_.size() > 1 &&
               startedTaskCount_ > 2 * static_cast<int64_t>(blocks_.size()) &&
               std::ranges::none_of(blocks_, [](const Block& block) { return block.isDue && !block.uri.empty(); });
    }
    // Joins each square of four blocks into one, which receives all of their messages.
    void joinBlocks() {
        // Releases the old states while the grid and the URIs still describe them. This pass
        // neither delivers nor uses up messages, so those that wait are kept for the joined
        // blocks.
        pass(Pass::done);
        const BlockGrid newGrid{grid_.area, std::min(2 * grid_.blockWidth, grid_.area.width),
                                std::min(2 * grid_.blockHeight, grid_.area.height)};
        std::vector<Block> joinedBlocks(static_cast<size_t>(newGrid.count()));
        // Counted anew, since several blocks with messages can become a single one.
        waitingBlockCount_ = 0;
        for (size_t i = 0; i < blocks_.size(); ++i) {
            const Box box = grid_.block(static_cast<int32_t>(i));
            Block& into = joinedBlocks[static_cast<size_t>(newGrid.blockOf(box.column, box.row))];
            // The first of the four in the order of blocks is the top left one, and its far corner
            // is the point where they meet.
            if (!into.middle) into.middle = {box.endColumn(), box.endRow()};
            if (into.news.empty() && !blocks_[i].news.empty()) ++waitingBlockCount_;
            std::ranges::move(blocks_[i].news, std::back_inserter(into.news));
        }
        grid_ = newGrid;
        blocks_ = std::move(joinedBlocks);
        // The new blocks have no state yet. This pass creates it and passes on the messages and
        // the middle.
        pass(Pass::joining);
    }

    // ---- results

    // Adds statistics in the order of the blocks, so that sums don't depend on the workers' speed.
    void addStatistics(int32_t index, Ref<IArray> found) {
        // Tasks of the completion start in the order of the blocks, so those below the lowest
        // running one have finished. If block 2 is done before 0 and 1, its statistics wait here
        // for both. A block without statistics also has to call this, as others may have waited
        // for it.
        if (found) early_.emplace(index, std::move(found));
        while (!early_.empty() && (running_.empty() || early_.begin()->first < *running_.begin())) {
            const Ref<IArray> next = early_.extract(early_.begin()).mapped();
            if (statistics_) check(calculator()->MergeStatsHistograms(next.get(), statistics_.get()));
            else statistics_ = next;
        }
    }
    static Ref<IRasterCalcStatsHistogramImpl> calculator() {
        return create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
    }

    void finish() {
        const Ending ending =
            Ending::of([&](const char* name, auto otherwise) { return property(arguments_.get(), name, otherwise); });
        Ref<IArray> made;
        // An operation that doesn't implement this has no datasets, and the loops below do
        // nothing.
        isWritten(operation_->get_Datasets(made.out()));
        const auto datasets = objectsOf<IRasterDataset>(made.get());
        // Cells may still wait to be written, and the disk may be full.
        for (const auto& dataset : datasets)
            if (const auto file = dataset ? fileBehind(dataset) : nullptr) file->flush();
        if (ending.statistics) keepAllStatistics(datasets);

        const Ref<IPropertySet> finalProperties = newPropertySet();
        setProperty(finalProperties.get(), "Pass", "Cumulative");
        // The result of the last preparation stands in if the completion gave no results.
        setResults(finalProperties.get(), stageResult_);
        setProperty(finalProperties.get(), "cCellsSaved", savedCellCount_);
        setProperty(finalProperties.get(), "cWorkerSeconds", workerSeconds_);
        setProperty(finalProperties.get(), "cRequestSeconds", static_cast<int64_t>(waitedSeconds_));
        Variant answer;
        // This last call goes to the operation itself on this thread, not to a copy at a worker,
        // and gives it the results and totals of the whole run.
        isWritten(operation_->Operate(finalProperties.get(), 0, answer.out()));
        post(answer.object<IPropertySet>().get());

        if (ending.pyramids) status_.Reset();  // pyramids report their own progress
        const StillWanted asking([&] { status_.FireSteps(0); });
        for (const auto& dataset : datasets)
            if (const auto file = dataset ? fileBehind(dataset) : nullptr) ending.buildPyramids(*file);
    }
    // Computes the statistics of datasets for which the operation returned none.
    void keepAllStatistics(const std::vector<Ref<IRasterDataset>>& datasets) {
        const auto blockStatistics = objectsOf<IStatsHistogram3>(statistics_.get());
        for (size_t i = 0; i < datasets.size(); ++i) {
            if (!datasets[i] || !fileBehind(datasets[i])) continue;
            // Statistics belong to datasets by their position. If an entry is missing, they are
            // computed from the dataset's cells below.
            if (i < blockStatistics.size() && blockStatistics[i]) {
                const Ref<IArray> bands = newArray();
                // Done once, after the parts from the blocks have been merged.
                check(blockStatistics[i]->Finish());
                check(bands->Add(blockStatistics[i].get()));
                keepStatistics(datasets[i], bands.get(), 1, 1, {});
                continue;
            }
            try {
                computeStatisticsOf(datasets[i], Args(Variant()));
            } catch (const Failure& failure) {
                // E_FAIL means that a band has no valid cells, and so no statistics
                if (failure.code() != E_FAIL) throw;
            }
        }
    }

    const Ref<IBellmanOperation> operation_;
    const Ref<IPropertySet> arguments_;
    const HostOptions options_;
    RasterStatusHelper status_;
    const Variant stores_ = packDataStores();
    // The operation itself, unless findWorkers() replaces it with a packed copy. Declared after
    // operation_, from which it is initialized.
    Variant asArgument_{operation_};
    Ref<ICommandExecution> workers_;  // null: tasks run on the calling thread
    int32_t type_ = 0, stages_ = 1, stage_ = 0, threadsOfTask_ = 0, columns_ = 0, rows_ = 0;
    Variant stageResult_;
    std::string stageMessage_;

    BlockGrid grid_;
    std::vector<Block> blocks_;
    Pass pass_ = Pass::initialization;
    std::set<std::pair<int64_t, int32_t>> readyBlocks_;  // blocks whose tasks can start, by waiting order
    int64_t turns_ = 0;
    // Blocks whose tasks were handed out and whose results haven't been taken yet.
    std::set<int32_t> running_;
    Ref<IRasterCommandResults> results_;
    int64_t startedTaskCount_ = 0, highestPosition_ = 0;  // tasks started in this pass; highest position so far

    size_t waitingBlockCount_ = 0;  // number of blocks with pending messages
    ScratchFileHelper scratch_;
    std::string folder_;

    Ref<IArray> statistics_;  // by dataset
    // Statistics by block, waiting for those of blocks with lower numbers.
    std::map<int32_t, Ref<IArray>> early_;
    int64_t savedCellCount_ = 0, workerSeconds_ = 0;
    double waitedSeconds_ = 0;
};

}  // namespace

// Returns null if the operation doesn't implement this method.
Ref<IPropertySet> argumentsOf(IBellmanOperation& operation) {
    Ref<IPropertySet> arguments;
    isWritten(operation.get_Arguments(arguments.out()));
    return arguments;
}

BlockGrid gridOf(IBellmanOperation& operation, const Box2* extent) {
    const Ref<IRasterInfo> info = infoOf(operation);
    int32_t tileWidth = 1, tileHeight = 1;
    check(info->get_BlockWidth(&tileWidth));
    check(info->get_BlockHeight(&tileHeight));
    // Tile sizes below 1 would lead to a division by zero further down.
    tileWidth = std::max(1, tileWidth);
    tileHeight = std::max(1, tileHeight);
    const Box area = touchedPart(shapeOf(info.get()).grid, extent, tileWidth, tileHeight);
    if (area.empty()) fail(E_INVALIDARG, "The operation's raster has no cells.");

    // Blocks are aligned with the output's tiles, so that no two of them write into the same tile.
    const auto inTiles = [](int64_t cells, int32_t tile) {
        // Rounds down to whole tiles but keeps at least one: 1024 cells become 900 with tiles of
        // 300, and 2000 with tiles of 2000.
        return static_cast<int32_t>(std::max<int64_t>(1, cells / tile) * tile);
    };
    const auto wanted = property(argumentsOf(operation).get(), "BlockSize", usualBlock);
    if (wanted < 1) fail(E_INVALIDARG, "\"BlockSize\" is a number of cells.");
    // A small raster doesn't need blocks that are larger than its longer side.
    const int64_t size = std::min(wanted, std::max(area.width, area.height));
    const int32_t width = inTiles(size, tileWidth);
    // The height makes up for a width that the tiles changed, so that blocks keep about the same
    // number of cells. With a size of 1024 and tiles of 4000 x 1, the width is 4000 and the height
    // 1048576 / 4000 = 262.
    return {area, width, inTiles(size * size / width, tileHeight)};
}

void runHostOperation(IBellmanOperation& operation, const Box2* extent, const HostOptions& options) {
    // The run hands itself to the executor as the source of commands, so it has to be a
    // reference-counted object and not a local variable.
    make<HostRun>(operation, extent, options)->run();
}

}  // namespace vexa
