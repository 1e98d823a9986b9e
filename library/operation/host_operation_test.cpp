// Runs an operation that a host might implement, in all modes of the engine. Every cell gets the lowest number in its
// connected area, and then a result that depends on the overall maximum.
#include <vexa/operation_blocks.h>
#include <vexa/statistics.h>

#include "operation/test_operation.h"
#include "platform/core/file.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_info_object.h"

#include <gdal.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

namespace vexa {
namespace {

// Both sides are multiples of blockSize, which gives 20 by 15 = 300 blocks without partial ones.
// expected() relies on that, as it doesn't clip blocks to the raster.
constexpr int32_t columns = 200, rows = 150, blockSize = 10;
// Greater than every number that an open cell can get, so a wall in a message lowers nothing.
constexpr float wall = 1e30f;

// Long walls with a gap at one end, and scattered single cells.
bool isWall(int32_t x, int32_t y) {
    // Rows 39 and 119 are open at columns 198 and 199, and row 79 at columns 0 and 1. A low number
    // has to wind from gap to gap, through many blocks. The second condition puts walls at x = 0,
    // 17, 34 and so on in row 0.
    return (y % 40 == 39 && (y / 40 % 2 ? x > 1 : x < columns - 2)) || (x * 7 + y * 13) % 17 == 0;
}
// Whole numbers from 0 to 996. The greatest sum, at x = 199 and y = 149, is about 17 million and
// fits into int32_t.
float valueAt(int32_t x, int32_t y) { return static_cast<float>((x * 7919 + y * 104729) % 997); }

struct Plan {
    std::string folder;  // contains a file "cells" with the result, and a file for each block with state
    int32_t type = 0;
    void fields(auto& a) {
        a("Folder", folder);
        a("Type", type);
    }
};

// Calls may come on several threads, so these are atomic. All kinds of TestOperation share them
// and newOperation resets them, so one operation has to be finished before the next is made.
std::atomic<int32_t> calls, joined, begun;  // `begun`: cells whose block was told that the second stage begins
std::atomic<bool> isElsewhere;              // whether it was called on another thread than that of the tests
// Compared with `calls` after it was raised, which gives 1 for the first call, so -1 lets no call
// fail. It isn't atomic and has to be set before Execute.
int32_t lastCall = -1;                      // number of the call that fails
const std::thread::id testThread = std::this_thread::get_id();

// Reads the box row by row from a file that holds the whole raster as floats. Column 10 of row 2
// is at byte (2 * 200 + 10) * 4 = 1640. The result is indexed within the box, as box.at does it.
std::vector<float> cellsIn(const std::string& folder, const Box& box) {
    std::vector<float> cells(static_cast<size_t>(box.cells()));
    std::ifstream file(folder + "/cells", std::ios::binary);
    for (int32_t y = 0; y < box.height; ++y) {
        file.seekg((int64_t{box.row + y} * columns + box.column) * 4);
        file.read(reinterpret_cast<char*>(&cells[static_cast<size_t>(y * box.width)]), box.width * 4);
    }
    return cells;
}
void putCells(const std::string& folder, const Box& box, const std::vector<float>& cells) {
    // Opening for reading as well keeps the content. With `out` alone the file would be emptied,
    // and the cells of the other blocks lost.
    std::fstream file(folder + "/cells", std::ios::binary | std::ios::in | std::ios::out);
    for (int32_t y = 0; y < box.height; ++y) {
        file.seekp((int64_t{box.row + y} * columns + box.column) * 4);
        file.write(reinterpret_cast<const char*>(&cells[static_cast<size_t>(y * box.width)]), box.width * 4);
    }
    // Writes are buffered, so an error may show no earlier than in the flush.
    if (!file.flush()) fail(E_FAIL, "The cells can't be written.");
}

// The edges of a block as messages to its neighbours, in their cells.
Ref<IArray> edgesOf(const Box& box, const std::vector<float>& cells) {
    const Ref<IArray> edges = newArray();
    // Each strip lies just outside of the box: for columns 10 to 19, the left one is column 9 and
    // the right one column 20.
    for (const Box& beside :
         {Box{box.column - 1, box.row, 1, box.height}, Box{box.endColumn(), box.row, 1, box.height},
          Box{box.column, box.row - 1, box.width, 1}, Box{box.column, box.endRow(), box.width, 1}}) {
        const auto edge = create<IBellmanBlock>(classes::BellmanBlock);
        check(edge->Create(beside.column, beside.row, beside.width, beside.height, 1, PT_F32));
        // One direction serves all four strips, since a message whose cells belong to a neighbour
        // goes to that neighbour. The case with {20, 10, 1, 10} below checks this.
        check(edge->put_Direction(4));
        Ref<IPixelBlock> pixels;
        check(edge->get_PixelBlock(pixels.out()));
        auto* const values = static_cast<float*>(planeOf(pixels.get(), 0).pixels);
        // Clamping finds the cell of the box that touches each cell of the strip: column 9 becomes
        // 10, and column 20 becomes 19.
        for (int32_t i = 0; i < beside.cells(); ++i)
            values[i] = cells[static_cast<size_t>(
                box.at(std::clamp(beside.column + i % beside.width, box.column, box.endColumn() - 1),
                       std::clamp(beside.row + i / beside.width, box.row, box.endRow() - 1)))];
        check(edges->Add(edge.get()));
    }
    return edges;
}

// Reads the cells of a block, changes them as the pass demands, lowers them by the messages of
// neighbours and spreads low numbers within the block. Apart from the counters, all that lasts
// between calls is in the files and in the task, so it doesn't matter which copy of the operation
// gets a call.
Ref<IPropertySet> answerTo(IPropertySet* task, const Plan& plan) {
    if (std::this_thread::get_id() != testThread) isElsewhere = true;
    const Ref<IPropertySet> answer = newPropertySet();
    const std::string pass = property(task, "Pass").text();
    const auto number = [&](const char* name) { return property(task, name, int32_t{0}); };
    const Variant known = property(task, "URI");
    std::string place = known.empty() ? "" : known.text();
    // This comes before the count and the wanted failure, so state can still be removed after
    // another call has failed.
    if (pass == "Done") return removeFile(place), answer;
    if (++calls == lastCall) fail(E_ACCESSDENIED, "as wanted");
    if (pass == "Cumulative") return answer;
    const Box box{number("Column"), number("Row"), number("Width"), number("Height")};
    std::vector<float> cells = cellsIn(plan.folder, box);
    const auto forEach = [&](auto&& work) {
        for (int32_t i = 0; i < box.cells(); ++i)
            if (const int32_t x = box.column + i % box.width, y = box.row + i / box.width; !isWall(x, y))
                work(cells[static_cast<size_t>(i)], x, y);
    };
    if (pass == "Completion") {
        // Each open cell is added once. Walls stay out, which is why the test of the statistics
        // erases them from its expected cells.
        const auto statistics = create<IStatsHistogram>(classes::StatsHistogram);
        const Ref<IArray> all = newArray();
        forEach([&](float cell, int32_t, int32_t) { check(statistics->AddValue(cell, 1)); });
        check(all->Add(statistics.get()));
        setProperty(answer.get(), "StatsHistograms", Variant(all));
        setProperty(answer.get(), "BlockSaved", true);
        return answer;
    }

    // In the passes before the iterations, a block has to spread and tell its numbers in any case.
    // In an iteration this stays false unless a message lowers a cell or the second stage begins.
    bool isNew = pass != "Iteration";
    if (pass == "Initialization") {
        std::ranges::fill(cells, wall);
        int32_t count = 0;
        // With type 2 the cells wait at `wall` for their labels. The count tells how many labels
        // the block needs: 93 for the first block, which has 7 walls among its 100 cells.
        forEach([&](float& cell, int32_t x, int32_t y) { cell = plan.type == 2 ? wall : valueAt(x, y), ++count; });
        setProperty(answer.get(), "Label", count);
    } else if (pass == "Assignment") {
        // `Label` is the first number for this block. After the 93 open cells of the first block,
        // the second one begins at 93.
        forEach([&, next = number("Label")](float& cell, int32_t, int32_t) mutable { cell = float(next++); });
    } else if (pass == "Iteration" && number("Stage") == 1 && property(task, "FirstCall", false)) {
        begun += static_cast<int32_t>(box.cells());
        // A cell now holds the least number of its area. Taking off 1000 times its own value makes
        // the cell with the greatest value the lowest, so the same spreading finds the maximum:
        // from 3, the values 5 and 900 give -4997 and -899997. This has to precede the messages
        // below, whose numbers are already reduced. All numbers stay below 16 million in size,
        // where floats hold whole numbers exactly.
        forEach([&](float& cell, int32_t x, int32_t y) { cell -= 1000 * valueAt(x, y); });
        isNew = true;
    }
    if (pass.ends_with("Initialization")) {
        // Counts passes with a longer name that ends in the same word. runTypes expects them with
        // type 4 alone.
        if (pass != "Initialization") ++joined;
        // The file stands for the state of the block. Its path comes back as `URI` in later tasks
        // until Done removes it, so a file that is left over shows a block that was not ended.
        place = plan.folder + "/" + GetUniqueName("block_");
        std::ofstream(place) << "kept";
        setProperty(answer.get(), "URI", place);
    }

    // Returns whether the cell was lowered. The box is tested first, because box.at gives a usable
    // index just for cells inside. Equal values are refused, as the loop below would otherwise not
    // end.
    const auto lower = [&](int32_t x, int32_t y, float value) {
        if (!box.contains(x, y) || isWall(x, y) || value >= cells[size_t(box.at(x, y))]) return false;
        cells[static_cast<size_t>(box.at(x, y))] = value;
        return isNew = true;
    };
    for (const auto& edge : objectsOf<IBellmanBlock>(property(task, "Blocks").object<IArray>().get())) {
        Box at;
        Ref<IPixelBlock> pixels;
        check(edge->get_Extent(&at.column, &at.row, &at.width, &at.height));
        check(edge->get_PixelBlock(pixels.out()));
        const auto* const values = static_cast<const float*>(planeOf(pixels.get(), 0).pixels);
        for (int32_t i = 0; i < at.cells(); ++i) lower(at.column + i % at.width, at.row + i / at.width, values[i]);
    }
    // Cells to the right and below are visited later, so one sweep can carry a number far that
    // way, but just one cell to the left or up. Sweeps are repeated until nothing changes. With
    // `|=` lower runs for each neighbour, while `||` would skip it after the first success.
    for (bool again = isNew; again;) {
        again = false;
        forEach([&](float cell, int32_t x, int32_t y) {
            for (const int32_t step : {-1, 1}) {
                again |= lower(x + step, y, cell);
                again |= lower(x, y + step, cell);
            }
        });
    }
    // Silence ends the exchange: blocks that told their edges without news would keep each other
    // running.
    if (!isNew) return answer;
    putCells(plan.folder, box, cells);
    setProperty(answer.get(), "Blocks", Variant(edgesOf(box, cells)));
    return answer;
}

// The same behaviour for three operations that differ in the bases given by More. With workers,
// runTypes expects calls on other threads for those with StreamForm or IMarshal, and none for the
// one without.
template<class Self, class... More> class TestOperation : public Object<Self, IBellmanOperation, More...> {
public:
    using State = Plan;
    Plan state;
    // Null unless a test sets it, and then get_Datasets returns an empty list.
    Ref<IRasterDataset> dataset;

    HRESULT Operate(IPropertySet* task, int32_t, VARIANT* result) override {
        // A failure thrown by answerTo leaves here as its HRESULT; endEarly expects that very code
        // from Execute.
        return this->guarded([&] { return give(result, Variant(answerTo(task, state))); });
    }
    HRESULT get_OperationType(int32_t* type) override { return give(type, state.type); }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        return give(info,
                    newRasterInfo({{0, rows, 1, 1, columns, rows}, {}, {{PT_F32, {}}}, {}, blockSize, blockSize}));
    }
    HRESULT get_Datasets(IArray** datasets) override {
        const Ref<IArray> all = newArray();
        if (dataset) check(all->Add(dataset.get()));
        return give(datasets, all);
    }
    HRESULT get_Arguments(IPropertySet** arguments) override {
        const Ref<IPropertySet> all = newPropertySet();
        setProperty(all.get(), "BlockSize", blockSize);
        setProperty(all.get(), "BuildPyramid", true);
        return give(arguments, all);
    }
    HRESULT get_StageCount(int32_t* count) override { return give(count, 2); }
    HRESULT PrepareForNextStage(IPropertySet*, int32_t* stage, BSTR*, int32_t*, int32_t*, int32_t*, int32_t*,
                                VARIANT*) override {
        // Moves on by one. Of the two stages, the last has number 1, which is what answerTo looks
        // for in `Stage`.
        return ++*stage, S_OK;
    }
};

struct StoredOperation final : TestOperation<StoredOperation, StreamForm<StoredOperation>> {
    static constexpr Guid clsid{"00000000-0000-0000-0000-000000007401"};
    static constexpr auto className = "StoredOperation";
    static constexpr Versions versions{1};
};
REGISTER_CLASS(StoredOperation);
struct SharedOperation final : TestOperation<SharedOperation, IMarshal> {};
struct SingleOperation final : TestOperation<SingleOperation> {};

// Finds the result without blocks or messages: a flood fill collects each area, and all of its
// cells get the least number minus 1000 times the greatest value. Walls keep 1e30.
std::vector<float> expected(int32_t type) {
    std::vector<float> cells(size_t(columns * rows), wall);
    const auto at = [](int32_t x, int32_t y) { return size_t(y * columns + x); };
    int32_t label = 0;
    for (int32_t row = 0; row < rows; row += blockSize)  // labels are numbered in the order of the blocks
        for (int32_t column = 0; column < columns; column += blockSize)
            for (int32_t i = 0; i < blockSize * blockSize; ++i)
                if (const int32_t x = column + i % blockSize, y = row + i / blockSize; !isWall(x, y))
                    cells[at(x, y)] = type == 2 ? float(label++) : valueAt(x, y);
    std::vector<bool> isSeen(cells.size());
    for (int32_t i = 0; i < columns * rows; ++i) {
        std::vector<std::pair<int32_t, int32_t>> patch;
        const auto visit = [&](int32_t x, int32_t y) {
            if (x < 0 || y < 0 || x >= columns || y >= rows || isWall(x, y) || isSeen[at(x, y)]) return;
            isSeen[at(x, y)] = true;
            patch.emplace_back(x, y);
        };
        // For a wall or a cell of an earlier area the patch stays empty, and the loops below do
        // nothing.
        visit(i % columns, i / columns);
        float least = wall, greatest = 0;
        // The patch is both the list of the area and the queue of the search. The loop goes by
        // index, and the pair is copied, because visit appends to the patch and may move its
        // storage.
        for (size_t k = 0; k < patch.size(); ++k) {
            const auto [x, y] = patch[k];
            least = std::min(least, cells[at(x, y)]);
            greatest = std::max(greatest, valueAt(x, y));
            for (const int32_t step : {-1, 1}) {
                visit(x + step, y);
                visit(x, y + step);
            }
        }
        for (const auto& [x, y] : patch) cells[at(x, y)] = least - 1000 * greatest;
    }
    return cells;
}

// The remaining files.
std::vector<std::string> filesIn(const std::string& folder) {
    std::vector<std::string> names;
    // The order of entries is unspecified, so the tests compare with a list of one name.
    for (const auto& entry : std::filesystem::directory_iterator(folder)) names.push_back(entry.path().filename());
    return names;
}

template<class Kind> Ref<Kind> newOperation(ScratchFileHelper& scratch, int32_t type) {
    const Ref<Kind> operation = make<Kind>();
    operation->state = {scratch.makeFolder("host_"), type};
    // The file gets its full 120000 bytes at once, because putCells can't create it and blocks
    // read their part before they first write it. The content doesn't matter, as Initialization
    // replaces it.
    std::ofstream(operation->state.folder + "/cells") << std::string(size_t(columns * rows * 4), ' ');
    calls = joined = begun = 0;
    lastCall = -1;
    isElsewhere = false;
    return operation;
}
Ref<IBellman> engineWith(int32_t workers) {
    const auto engine = create<IBellman>(classes::Bellman);
    check(engine->put_WorkerCount(workers));
    return engine;
}

template<class Kind> void runTypes(int32_t workers, std::initializer_list<int32_t> types) {
    for (const int32_t type : types) {
        SCOPED_TRACE(testing::Message() << "type " << type << " on " << workers);
        ScratchFileHelper scratch;
        const Ref<Kind> operation = newOperation<Kind>(scratch, type);
        check(engineWith(workers)->Execute(operation.get(), nullptr, nullptr));
        const std::string& folder = operation->state.folder;
        EXPECT_TRUE(cellsIn(folder, {0, 0, columns, rows}) == expected(type));
        // Each file made by a block has to be gone.
        EXPECT_EQ(filesIn(folder), std::vector<std::string>{"cells"});
        EXPECT_EQ(joined > 0, type == 4);
        // The blocks add up to 30000 cells if each of them is told once that the second stage
        // begins.
        EXPECT_EQ(begun, columns * rows);
        EXPECT_EQ(isElsewhere, (workers > 0 && !std::is_same_v<Kind, SingleOperation>));
    }
}

TEST(OperationsOfHosts, Have_one_result_however_they_run) {
    runTypes<SingleOperation>(0, {1, 2, 4, 5, 0});
    // newOperation resets the counter for each type, so this is the count of the last type, 0. The
    // list for SharedOperation has to end with 0 too, or the comparison would be between different
    // types.
    const int32_t alone = calls;
    runTypes<SingleOperation>(4, {0});
    runTypes<SharedOperation>(4, {1, 2, 4, 5, 0});
    EXPECT_LT(calls, alone * 1.2);  // blocks must not run again only because workers were too early
    runTypes<StoredOperation>(4, {0, 1, 2, 4, 5});
}

// Sends a single message from one block, and records which block receives it.
struct Teller final : Object<Teller, IBellmanOperation> {
    // `heardBy` is the block that was last called with messages, and stays -1 if there was none.
    int32_t from = 0, direction = 0, heardBy = -1;
    bool wraps = false;
    Box box;
    Ref<IRasterDataset> dataset;

    HRESULT get_Datasets(IArray** datasets) override {
        const Ref<IArray> all = newArray();
        if (dataset) check(all->Add(dataset.get()));
        return give(datasets, all);
    }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        // 41 by 30 cells in blocks of 10 make 5 by 3 blocks, numbered row by row. Block 6 has
        // columns and rows 10 to 19.
        return give(info, newRasterInfo({{0, 30, 1, 1, 41, 30}, {}, {{PT_U8, {}}}, {}, 10, 10}));
    }
    HRESULT get_Arguments(IPropertySet** arguments) override {
        const Ref<IPropertySet> all = newPropertySet();
        setProperty(all.get(), "BlockSize", 10);
        return give(arguments, all);
    }
    HRESULT Operate(IPropertySet* task, int32_t block, VARIANT* result) override {
        return guarded([&] {
            const Ref<IPropertySet> answer = newPropertySet();
            const Ref<IArray> told = newArray();
            if (!property(task, "Blocks").empty()) heardBy = block;
            // The message is sent once, in the first pass of one block. Other answers hold an
            // empty list, so the run comes to an end.
            if (property(task, "Pass").text() == "Initialization" && block == from) {
                const auto news = create<IBellmanBlock>(classes::BellmanBlock);
                check(news->Create(box.column, box.row, box.width, box.height, 0, PT_U8));
                check(news->put_Direction(direction));
                check(told->Add(news.get()));
            }
            setProperty(answer.get(), "URI", "here");
            setProperty(answer.get(), "Blocks", Variant(told));
            setProperty(answer.get(), "WrapAround", wraps);
            return give(result, Variant(answer));
        });
    }
};

TEST(OperationsOfHosts, Tell_the_neighbour_on_the_side_that_news_are_for) {
    const auto expectHeard = [](int32_t from, const Box& box, int32_t direction, bool wraps, int32_t heardBy) {
        const Ref<Teller> teller = make<Teller>();
        teller->from = from;
        teller->box = box;
        teller->direction = direction;
        teller->wraps = wraps;
        check(engineWith(0)->Execute(teller.get(), nullptr, nullptr));
        EXPECT_EQ(teller->heardBy, heardBy) << "from " << from << " to " << direction << ", " << box.width << " wide";
    };
    // There are five blocks in a row; the last one is one cell wide.
    const Box own{10, 10, 10, 10};
    // The index is the direction: left, up, right, down, and then the corners clockwise from the
    // upper left. As a row has five blocks, block 1 is above block 6 and block 11 below it.
    const std::pair<Box, int32_t> sides[] = {{{10, 10, 1, 10}, 5},  {{10, 10, 10, 1}, 1}, {{19, 10, 1, 10}, 7},
                                             {{10, 19, 10, 1}, 11}, {{10, 10, 1, 1}, 0},  {{19, 10, 1, 1}, 2},
                                             {{19, 19, 1, 1}, 12},  {{10, 19, 1, 1}, 10}};
    for (int32_t direction = 0; direction < 8; ++direction) {
        const auto& [edge, neighbour] = sides[direction];
        // The edge alone, the whole block and the block with a ring around it have to reach the
        // same neighbour, so here the direction decides and not the extent.
        for (const Box& box : {edge, own, own.grown(1, 1)}) expectHeard(6, box, direction, false, neighbour);
    }
    expectHeard(6, {12, 12, 2, 2}, 0, false, 6);   // not at the edge
    expectHeard(6, {20, 10, 1, 10}, 4, false, 7);  // cells of the neighbour
    expectHeard(5, {0, 10, 1, 10}, 0, false, 5);   // there is no neighbour
    expectHeard(8, {29, 9, 12, 12}, 2, true, 9);
    // Block 9 is column 40 alone. To its right, wrapping leads to block 5, the first of the same
    // row, and the last case goes the opposite way.
    expectHeard(9, {39, 9, 3, 12}, 2, true, 5);
    expectHeard(5, {0, 10, 1, 10}, 0, true, 9);
}

class StopAt final : public Object<StopAt, ITrackCancel> {
public:
    explicit StopAt(int32_t call) : call_(call) {}
    HRESULT Cancel() override { return E_NOTIMPL; }
    HRESULT Reset() override { return E_NOTIMPL; }
    // Goes by the shared counter, not by how often it is asked, so `calls` has to be reset before
    // Execute.
    HRESULT Continue(VARIANT_BOOL* goOn) override { return give(goOn, calls < call_); }

private:
    const int32_t call_;
};

template<class Kind> void endEarly(int32_t workers) {
    // By call 100 the 300 blocks can't all have run, while 500 calls are more than one for each.
    for (const int32_t call : {100, 500}) {  // in the first runs of blocks, and later
        SCOPED_TRACE(testing::Message() << "call " << call << " on " << workers);
        ScratchFileHelper scratch;
        const Ref<Kind> operation = newOperation<Kind>(scratch, 0);
        const std::string& folder = operation->state.folder;
        lastCall = call;
        EXPECT_EQ(engineWith(workers)->Execute(operation.get(), nullptr, nullptr), E_ACCESSDENIED);
        EXPECT_EQ(filesIn(folder), std::vector<std::string>{"cells"});
        // The operation is used again without newOperation, so the counters are reset here. With
        // the old count, StopAt would end the run at once.
        calls = 0;
        lastCall = -1;
        EXPECT_EQ(engineWith(workers)->Execute(operation.get(), nullptr, make<StopAt>(call).get()), E_ABORT);
        EXPECT_EQ(filesIn(folder), std::vector<std::string>{"cells"});
    }
}

TEST(OperationsOfHosts, Leave_nothing_when_they_fail_or_are_stopped) {
    endEarly<SingleOperation>(0);
    endEarly<SharedOperation>(4);
    endEarly<StoredOperation>(4);
}

TEST(OperationsOfHosts, End_as_all_operations_do) {
    ScratchFileHelper scratch;
    const Ref<SharedOperation> operation = newOperation<SharedOperation>(scratch, 0);
    const std::string path = operation->state.folder + "/result.tif";
    const auto arguments = newPropertySet();
    setProperty(arguments.get(), "Surface", object(Raster{600, 600, std::vector<double>(360000, 7)}, PT_U8));
    setProperty(arguments.get(), "Fill", path);
    const auto fill = create<IBellmanOperation>(classes::FillOperation);
    check(fill->Bind(arguments.get()));
    check(engineWith(1)->Execute(fill.get(), nullptr, nullptr));
    EXPECT_EQ(RasterSource::open(path)->info()->bands[0].statistics->count, 360000);
    operation->dataset = create<IRasterDataset>(classes::RasterDataset);
    check(operation->dataset->OpenFromFile(Bstr(path)));

    // The file holds nothing but sevens, so the extremes expected below can't come from its
    // pixels. They are those of the histograms that answerTo returns for Completion.
    check(engineWith(4)->Execute(operation.get(), nullptr, nullptr));
    std::vector<float> cells = expected(0);
    std::erase_if(cells, [](float cell) { return cell == wall; });
    const auto [least, greatest] = std::ranges::minmax(cells);
    const auto info = RasterSource::open(path)->info();
    ASSERT_TRUE(info->bands[0].statistics);
    EXPECT_EQ(info->bands[0].statistics->minimum, least);
    EXPECT_EQ(info->bands[0].statistics->maximum, greatest);
    // There are levels because get_Arguments sets BuildPyramid.
    EXPECT_FALSE(RasterSource::open(path)->shape()->levels.empty());

    calls = 0;
    check(engineWith(0)->Execute(operation.get(), nullptr, nullptr));
    // exchange takes the count of the full run and resets it for the next. Without workers both
    // runs make the same calls, so the stop comes after the last of them.
    const Ref<StopAt> cancel = make<StopAt>(calls.exchange(0));  // after the last call, only pyramids are built
    EXPECT_EQ(engineWith(0)->Execute(operation.get(), nullptr, cancel.get()), E_ABORT);
}

TEST(OperationsOfHosts, Have_the_statistics_of_their_cells) {
    ScratchFileHelper scratch;
    const std::string path = scratch.makeFolder("host_") + "/result.tif";
    Raster slope{100, 100, std::vector<double>(10000, -1)};
    for (int32_t i = 0; i < 10000; ++i)
        if (i % 100 >= 60) slope.cells[size_t(i)] = i % 100 * 25000.0;
    const auto arguments = newPropertySet();
    setProperty(arguments.get(), "Surface", object(slope, PT_S32));
    setProperty(arguments.get(), "Fill", path);
    // Fill writes no statistics, so those read below stem from the run of Teller, whose answers
    // hold no histograms.
    setProperty(arguments.get(), "ComputeStatistics", false);
    const auto fill = create<IBellmanOperation>(classes::FillOperation);
    check(fill->Bind(arguments.get()));
    check(engineWith(1)->Execute(fill.get(), nullptr, nullptr));
    const Ref<Teller> teller = make<Teller>();
    teller->dataset = create<IRasterDataset>(classes::RasterDataset);
    check(teller->dataset->OpenFromFile(Bstr(path)));
    check(engineWith(0)->Execute(teller.get(), nullptr, nullptr));
    const auto median = [&] { return RasterSource::open(path)->info()->bands[0].statistics.value().median; };
    EXPECT_EQ(median(), -1);
    // In the histogram of a sample, the median shares its bin with other values.
    const auto sample = newPropertySet();
    setProperty(sample.get(), "Raster", path);
    setProperty(sample.get(), "SkipY", 2);
    Variant result;
    check(create<IRasterCommander>(classes::RasterCommander)
              ->Execute(Bstr("CalculateStatistics"), Variant(sample), result.out()));
    EXPECT_EQ(median(), std::nullopt);
}

TEST(OperationsOfHosts, Fail_when_their_cells_cant_be_written) {
    ScratchFileHelper scratch;
    const std::string path = scratch.makeFolder("host_") + "/packed.tif";
    GDALAllRegister();
    const char* const options[] = {"COMPRESS=LZW", "TILED=YES", nullptr};
    GDALDatasetH made = GDALCreate(GDALGetDriverByName("GTiff"), path.c_str(), 300, 300, 1, GDT_Byte, options);
    EXPECT_EQ(GDALFillRaster(GDALGetRasterBand(made, 1), 9, 0), CE_None);
    GDALClose(made);
    std::filesystem::resize_file(path, 0xFFFFFFFF);  // the most that such a file can have, without filling the disk

    const Ref<Teller> teller = make<Teller>();
    teller->dataset = create<IRasterDataset>(classes::RasterDataset);
    check(teller->dataset->OpenFromFile(Bstr(path)));
    const OwnedPlane cells(200, 200, PT_U8);  // less than a tile, so that it waits in the cache
    cells.plane().mask.setAll();
    uint32_t noise = 1;
    // Noise doesn't shrink with LZW, so the tile outgrows the place of the one filled with nines.
    // It has to go to the end of the file, where the 32-bit offsets of TIFF are used up. The top
    // byte is taken because the low bits of such a sequence soon repeat.
    for (uint8_t& cell : std::span(static_cast<uint8_t*>(cells.plane().pixels), cells.plane().size()))
        cell = static_cast<uint8_t>((noise = noise * 1664525 + 1013904223) >> 24);
    RasterSource::open(path)->write(1, 0, 0, {&cells.plane(), 1});
    // The written cells have waited in the cache, so the error shows when the engine finishes the
    // dataset, and it has to be reported.
    EXPECT_EQ(engineWith(0)->Execute(teller.get(), nullptr, nullptr), E_FAIL);
}

}  // namespace
}  // namespace vexa
