/*
 * Tests the blocks in which operations keep and exchange cells, the variant that holds its edges
 * apart, and the way of a task through commands. The first two tests write cells, save them to a
 * scratch folder and read them back, checking positions that follow from the block's origin and
 * size. The last one runs a fill operation directly, in serialised form and through the handler of
 * a site's worker, and checks the rasters written.
 */
#include <vexa/operation_blocks.h>

#include "command/new_command.h"
#include "command/site_message.h"
#include "operation/test_operation.h"
#include "platform/core/pack.h"
#include "platform/core/test_persisted.h"
#include "platform/core/server_site.h"
#include "platform/raster_core/block_planes.h"

#include <filesystem>

namespace vexa {
namespace {

TEST(Operations, Blocks_hand_over_their_cells_and_keep_them_in_files) {
    const auto block = create<IBellmanBlock>(classes::BellmanBlock);
    check(block->Create(10, 20, 5, 4, 1, PT_S16));
    Ref<IPixelBlock> pixels;
    check(block->get_PixelBlock(pixels.out()));
    const Plane plane = planeOf(pixels.get(), 0);
    // Each cell holds its index, so a value found later tells its place: 19 is column 14, row 23.
    for (int16_t i = 0; i < 20; ++i) static_cast<int16_t*>(plane.pixels)[i] = i;
    plane.mask.setAll();
    // Directions 0 to 3 give the middles of the left, top, right and bottom side, 4 to 7 the
    // corners clockwise from the top left. Halves are rounded down, 10 + 5 / 2 = 12, and right and
    // bottom lie just past the last cell, 10 + 5 = 15 and 20 + 4 = 24.
    const std::pair<int32_t, int32_t> positions[] = {{10, 22}, {12, 20}, {15, 22}, {12, 24},
                                                     {10, 20}, {15, 20}, {15, 24}, {10, 24}};
    // Direction 8 can be set but has no position, hence the extra round.
    for (int32_t side = 0; side < 9; ++side) {
        int32_t column = 0, row = 0;
        check(block->put_Direction(side));
        EXPECT_EQ(block->get_Position(&column, &row), side == 8 ? E_FAIL : S_OK);
        if (side < 8) {
            EXPECT_EQ(std::pair(column, row), positions[side]);
        }
    }
    checkPersisted(block);

    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("blocks_");
    EXPECT_EQ(block->SaveToFile(Bstr(folder + "/none")), E_INVALIDARG);
    check(block->SaveToFile(Bstr(folder)));
    EXPECT_FALSE(std::filesystem::is_empty(folder));
    Ref<IBellmanBlock> part;
    check(block->CreateSubBlock(13, 22, 4, 4, 2, part.out()));
    check(part->get_PixelBlock(pixels.out()));
    const Plane cells = planeOf(pixels.get(), 0);
    // Index 5 in a part 4 cells wide is its second column and row, column 14 and row 23 of the
    // raster: (23 - 20) * 5 + 14 - 10 = 19. Index 6 is column 15, beyond the block, and so isn't
    // valid.
    EXPECT_EQ(static_cast<int16_t*>(cells.pixels)[5], 19);
    EXPECT_TRUE(cells.mask.isValid(5));
    EXPECT_FALSE(cells.mask.isValid(6));

    // Creating a block discards its saved pixels.
    check(block->Create(0, 0, 5, 4, 0, PT_S16));
    EXPECT_EQ(block->CreateSubBlock(0, 0, 2, 2, 0, part.out()), E_PENDING);
}

TEST(Operations, Large_blocks_hold_their_edges_alone) {
    const auto block = create<IBellmanBlockWithSharedRaster>(classes::BellmanBlockWithSharedRaster);
    // Edges of 2 columns on both sides need 4, and the block has 3.
    EXPECT_EQ(block->Create(0, 0, 3, 10, 1, PT_U8, 2, 2), E_INVALIDARG);
    check(block->Create(100, 50, 10, 8, 1, PT_U8, 2, 1));
    const Ref<IPixelBlock> row = newPixelBlock({1, 10, 1, PT_U8}), found = newPixelBlock({1, 10, 1, PT_U8});
    const auto cells = [](const Ref<IPixelBlock>& pixels) {
        return static_cast<uint8_t*>(planeOf(pixels.get(), 0).pixels);
    };
    // Starts at 1, so that cells left at 0 can't pass for written ones.
    for (uint8_t i = 0; i < 10; ++i) cells(row)[i] = i + 1;
    check(block->Write(100, 57, 10, 1, row.get(), nullptr));  // the last row: two corners and a side
    ScratchFileHelper scratch;
    check(block.query<IBellmanBlock>()->SaveToFile(Bstr(scratch.makeFolder("blocks_"))));
    check(block->Read(100, 57, 10, 1, found.get(), nullptr));
    EXPECT_TRUE(std::equal(cells(row), cells(row) + 10, cells(found)));
    // Row 53 lies between the edges, which hold only rows 50 and 57 and, beside them, columns 100,
    // 101, 108 and 109.
    EXPECT_EQ(block->Read(100, 53, 10, 1, found.get(), nullptr), E_POINTER);  // needs data that all blocks share
    Ref<IPixelBlock> corner;
    int32_t column = 0, line = 0;
    // The corner at the bottom right starts at column 100 + 10 - 2 = 108 and row 50 + 8 - 1 = 57.
    // Its second cell is column 109, the last of the written row, with the value 10.
    check(block->get_EdgeBlock(6, &column, &line, corner.out()));
    EXPECT_EQ(std::tuple(column, line, cells(corner)[1]), std::tuple(108, 57, 10));
    checkPersisted(block);
}

// An operation of a host that has only what it must have.
struct PlainOperation final : Object<PlainOperation, IBellmanOperation, StreamForm<PlainOperation>> {
    static constexpr Guid clsid{"00000000-0000-0000-0000-000000007402"};
    static constexpr auto className = "PlainOperation";
    static constexpr Versions versions{1};
    struct State {
        void fields(auto&) {}
    };
    State state;
    HRESULT get_RasterInfo(IRasterInfo**) override { return E_NOTIMPL; }
    HRESULT Operate(IPropertySet*, int32_t, VARIANT* result) override {
        return give(result, Variant(newPropertySet()));
    }
};
REGISTER_CLASS(PlainOperation);

TEST(Operations, Tasks_travel_with_their_operation) {
    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder("task_"), input = folder + "/in.tif", output = folder + "/out.tif";
    // Arguments are passed as names, so the input may be the result of another operation.
    const auto run = [](const Variant& surface, const std::string& fill, bool packs) {
        const auto arguments = newPropertySet(), task = newPropertySet();
        setProperty(arguments.get(), "Surface", surface);
        setProperty(arguments.get(), "Fill", fill);
        const auto operation = create<IBellmanOperation>(classes::FillOperation);
        check(operation->Bind(arguments.get()));
        // Packed, the operation is a serialised value and the result must be one too; otherwise
        // both are plain objects.
        setProperty(task.get(), "Operation", packs ? PackObject(operation.get()) : Variant(Ref<IUnknown>(operation)));
        setProperty(task.get(), "Pass", "Initialization");
        const auto command = newCommand("Bellman", 0, Variant(task), classes::BellmanCommand);
        if (packs) checkPersisted(command);
        check(command.query<IRasterCommand3>()->putref_TrackCancel(create<ITrackCancel>(classes::TrackCancel).get()));
        Variant result;
        check(command.query<IRasterCommand3>()->Execute(result.out()));
        EXPECT_TRUE(property(task.get(), "TrackCancel").empty());  // the caller's task object isn't modified
        EXPECT_EQ(result.isArray(), packs);
        const auto told = UnpackObject(result).query<IPropertySet>();
        EXPECT_EQ(property(told.get(), "URI").text(), fill);
    };
    Raster pit{5, 5, std::vector<double>(25, 7)};
    pit.at(2, 2) = 3;
    run(object(pit, PT_S16), input, false);
    // The input is the filled raster of the first run, so the second must leave it level.
    run(Variant(input), output, true);
    EXPECT_EQ(read(output), (Raster{5, 5, std::vector<double>(25, 7)}));

    // A worker in a site's server handles requests in the same way.
    const auto site = newPropertySet(), arguments = newPropertySet(), task = newPropertySet();
    setProperty(site.get(), "DCSessionDir", folder);
    setProperty(arguments.get(), "Surface", input);
    setProperty(arguments.get(), "Fill", folder + "/of_site.tif");
    setProperty(arguments.get(), "PX.JobID", "job");
    const auto operation = create<IBellmanOperation>(classes::FillOperation);
    check(operation->Bind(arguments.get()));
    setProperty(task.get(), "Pass", "Initialization");
    const ServerEnvironment serving(site.get());
    // The second one implements little more than Operate and answers with an empty property set,
    // so the handler can't count on raster info.
    for (const Ref<IBellmanOperation>& one : {operation, Ref<IBellmanOperation>(make<PlainOperation>())}) {
        setProperty(task.get(), "Operation", PackObject(one.get()));
        const Ref<Message> request = make<Message>(), response = make<Message>();
        request->body = newMemoryStream();
        SaveObject(newCommand("Bellman", 0, Variant(task), classes::BellmanCommand).get(), request->body.get());
        check(create<IDCMessageHandler>(classes::BellmanHandler)->Handle(request.get(), response.get(), nullptr));
        EXPECT_EQ(response->successCount, 1);
    }
    EXPECT_EQ(read(folder + "/of_site.tif"), read(output));

    // Without "Operation" in the task, `operationOf` raises the error and Execute returns its
    // code.
    const auto empty = newCommand("Bellman", 0, Variant(newPropertySet()), classes::BellmanCommand);
    Variant result;
    EXPECT_EQ(empty.query<IRasterCommand3>()->Execute(result.out()), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
