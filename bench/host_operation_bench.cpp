// Fills depressions by the library's own engine, and by the engine for operations of hosts, which knows nothing of this
// operation: bench_host_operation surface.tif filled.tif
#include <vexa/operation_blocks.h>

#include "bench/stopwatch.h"
#include "operation/framework/operation_object.h"
#include "platform/com/activation.h"
#include "platform/raster_core/raster_info_object.h"

#include <cstdio>
#include <filesystem>

using namespace vexa;

namespace {

// Times the filling of depressions for 1, 2, 4 and 8 workers, once with the library's own
// operation object and once through an adapter that offers the engine nothing but
// IBellmanOperation. The adapter turns the name of each pass into a call of run() or save() on the
// operation behind it, and answers with the blocks that run() names. It borrows that operation by
// reference, so `fill` in main has to outlive it. The constructor prepares the work, Execute()
// does it and finish() ends it, in this order.
class AsHostsDo final : public Object<AsHostsDo, IBellmanOperation, IMarshal> {
public:
    explicit AsHostsDo(Operation& work) : work_(work) { work_.prepare(grid_); }
    void finish() { work_.finish(); }

    HRESULT get_RasterInfo(IRasterInfo** info) override {
        const SourceShape& shape = work_.shape();
        return give(info, newRasterInfo({shape.grid, {}, shape.bands, {}, grid_.blockWidth, grid_.blockHeight}));
    }
    HRESULT Operate(IPropertySet* task, int32_t block, VARIANT* result) override {
        return vexa::guarded([&] {
            const std::string pass = property(task, "Pass").text();
            const Ref<IPropertySet> answer = newPropertySet();
            const Ref<IArray> news = newArray();
            // Completion only saves the block, so its answer has an empty list of blocks, as has
            // that of a pass with another name.
            if (pass == "Completion") work_.save(block);
            if (pass == "Initialization" || pass == "Iteration")
                for (const int32_t other : work_.run(block, property(task, "FirstCall", false))) {
                    const auto one = create<IBellmanBlock>(classes::BellmanBlock);
                    // run() names blocks by their index in the grid, while IBellmanBlock takes a
                    // corner and a size in cells, so each index is translated here.
                    const Box box = grid_.block(other);
                    check(one->Create(box.column, box.row, box.width, box.height, 0, PT_U8));
                    check(one->put_Direction(4));
                    check(news->Add(one.get()));
                }
            setProperty(answer.get(), "URI", "here");
            setProperty(answer.get(), "Blocks", Variant(news));
            return give(result, Variant(answer));
        });
    }

private:
    Operation& work_;
    // Must stay declared after work_, since members are initialized in the order of their
    // declaration and this one calls work_.
    const BlockGrid grid_ = work_.grid();
};

}  // namespace

int main(int argc, char** argv) {
    if (argc < 3) return std::puts("bench_host_operation surface.tif filled.tif"), 1;
    const auto arguments = newPropertySet();
    setProperty(arguments.get(), "Surface", argv[1]);
    setProperty(arguments.get(), "Fill", argv[2]);
    const auto fill = create<IBellmanOperation>(classes::FillOperation);
    check(fill->Bind(arguments.get()));
    for (const int32_t workers : {1, 2, 4, 8}) {
        const auto engine = create<IBellman>(classes::Bellman);
        check(engine->put_WorkerCount(workers));
        const auto takeAway = [&] { std::filesystem::remove(argv[2]); };
        const double own = bestSeconds(
            3, [&] { check(engine->Execute(fill.get(), nullptr, nullptr)); }, takeAway);
        const auto asHostsDo = [&] {
            // Each run needs a new adapter, because only its constructor calls prepare().
            // Preparing and finishing are therefore part of the measured time.
            const Ref<AsHostsDo> operation = make<AsHostsDo>(fill.query<IOperationWork>()->work());
            check(engine->Execute(operation.get(), nullptr, nullptr));
            operation->finish();
        };
        const double others = bestSeconds(3, asHostsDo, takeAway);
        std::printf("%d workers: %.2f s, as hosts do %.2f s\n", workers, own, others);
    }
}
