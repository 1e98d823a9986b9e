/*
 * Tests the cursors, the level reader, the caches and the pixel converters through their public
 * interfaces, creating each by its class identifier. The cursor tests read rasters whose pixels
 * encode their own position, so a block delivered at the wrong place shows up as a wrong value and
 * a repeated or lost one as a wrong count. Small sources defined here supply the cases that a
 * normal raster can't, such as tiles of no size or a raster that doesn't describe itself. Many
 * expectations depend on the calls before them, because the objects keep their state from one step
 * to the next.
 */
#include <vexa/pixel_access.h>

#include "pixel/test_raster.h"
#include "platform/com/activation.h"
#include "platform/com/safe_array.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

namespace vexa {
namespace {

// Counts how often each pixel was returned, and checks that it has its own value.
void count(std::vector<int>& seen, int32_t width, IPixelBlock* block, int32_t left, int32_t top) {
    // Pixels are compared as 32-bit integers: the value is the column plus 1000 times the row, so
    // column 12 in row 3 must hold 3012. This is unambiguous as long as a raster has fewer than
    // 1000 columns.
    const auto view = planeOf(block, 0).as<int32_t>();
    for (int32_t y = 0; y < view.height; ++y)
        for (int32_t x = 0; x < view.width; ++x) {
            // Blocks may reach beyond the raster, and what lies there has to be marked invalid.
            // Such pixels have no place in the list of counts.
            if (!view.isValid(x, y)) continue;
            ASSERT_EQ(view.at(x, y), left + x + 1000 * (top + y));
            // The index uses the width of the raster, not that of the block, because the counts
            // cover the whole raster.
            ++seen[static_cast<size_t>((top + y) * width + left + x)];
        }
}

TEST(RasterCursor, CoversAnyAreaOnceInAnyBlocks) {
    // The fixed seed gives the same sequence of numbers in each run, so a failure can be repeated.
    std::mt19937 random(1);
    // Gives a number from 1 to most, both included; most must be at least 1, as it is the divisor.
    const auto upTo = [&](int32_t most) { return static_cast<int32_t>(random() % static_cast<unsigned>(most)) + 1; };
    const Ref<IRasterCursor> cursor = create<IRasterCursor>(classes::RasterCursor);
    const auto setup = cursor.query<IRasterCursorImpl>();
    for (int run = 0; run < 60; ++run) {
        // The same cursor is bound to one raster after the other.
        const int32_t width = upTo(50), height = upTo(50), column = upTo(width) - 1, row = upTo(height) - 1;
        // Column and row start at 0 at the least and stay inside the raster, so at least one
        // column and one row remain. With a width of 50 and column 49, the only possible number of
        // columns is 1.
        const int32_t columns = upTo(width - column), rows = upTo(height - row);
        const Ref<TestRaster> raster = TestRaster::of(width, height);
        // The two remainders vary independently: runs 0, 3, 6 and so on leave blocks untrimmed,
        // runs 0, 4, 8 and so on pass no block size. Every combination therefore occurs within 12
        // runs.
        check(setup->put_TrimBlocks(run % 3 ? VARIANT_TRUE : VARIANT_FALSE));
        ASSERT_EQ(setup->InitEx(raster.get(), run % 4 ? newPnt(upTo(60), upTo(20)).get() : nullptr, column, row,
                                columns, rows),
                  S_OK);
        std::vector<int> seen(static_cast<size_t>(width * height));
        // InitEx already stands on the first block, so the loop takes a block before it calls
        // Next. Calling Next first would lose that block.
        VARIANT_BOOL more = VARIANT_TRUE;
        while (more) {
            Ref<IPixelBlock> block;
            Ref<IPnt> topLeft;
            check(cursor->get_PixelBlock(block.out()));
            check(cursor->get_TopLeft(topLeft.out()));
            const auto [x, y] = coordsOf(topLeft.get());
            count(seen, width, block.get(), static_cast<int32_t>(x), static_cast<int32_t>(y));
            cursor->Next(&more);
        }
        EXPECT_EQ(cursor->Next(&more), S_FALSE);  // after the end every call answers S_FALSE
        // Only the requested area is checked. Untrimmed blocks can also return valid pixels of the
        // raster outside it.
        for (int32_t y = row; y < row + rows; ++y)
            for (int32_t x = column; x < column + columns; ++x)
                if (run % 3) ASSERT_EQ(seen[static_cast<size_t>(y * width + x)], 1);
                // Blocks of full size reach beyond the edge.
                else ASSERT_GE(seen[static_cast<size_t>(y * width + x)], 1);
        ASSERT_EQ(cursor->Reset(), S_OK);
        // The first Reset came from the end and had to go back to the first block, so the count is
        // taken after it. The second must not add a read.
        const int reads = raster->reads;
        ASSERT_EQ(cursor->Reset(), S_OK);  // the cursor already stands there
        EXPECT_EQ(raster->reads, reads);
    }
}

// The raster takes its answers from the list, one for each read, and succeeds once the list is
// used up. Its 30 rows make three blocks of 10, which the steps below use up one by one.
TEST(RasterCursor, TriesAgainOnlyWhereThatHelps) {
    const Ref<TestRaster> raster = TestRaster::of(10, 30);
    const Ref<IRasterCursor> cursor = create<IRasterCursor>(classes::RasterCursor);
    const auto setup = cursor.query<IRasterCursorImpl>();
    constexpr HRESULT busy = static_cast<HRESULT>(0x80045320);
    raster->answers = {busy, S_OK, busy, busy, E_FAIL};
    EXPECT_EQ(setup->Init(raster.get(), newPnt(10, 10).get()), S_OK);
    // The first read was answered with busy and the second with S_OK, so Init succeeds after one
    // repetition.
    EXPECT_EQ(raster->reads, 2);
    // Busy twice in a row is reported after the second try. The cursor has moved on all the same:
    // the next call meets E_FAIL at the third block, which isn't tried again, and the one after
    // that is at the end.
    EXPECT_EQ(cursor->Next(nullptr), busy);
    EXPECT_EQ(cursor->Next(nullptr), E_FAIL);
    EXPECT_EQ(cursor->Next(nullptr), S_FALSE);
    EXPECT_EQ(setup->Init(raster.get(), newPnt(0, 10).get()), E_INVALIDARG);
    EXPECT_EQ(setup->Init(nullptr, nullptr), E_INVALIDARG);
    // One failure is for Init and one for the first Reset. The second Reset finds the list empty
    // and succeeds, which shows that each Reset reads again until the first block is there.
    raster->answers = {E_FAIL, E_FAIL};
    EXPECT_EQ(setup->Init(raster.get(), nullptr), E_FAIL);
    EXPECT_EQ(cursor->Reset(), E_FAIL) << "a first block that wasn't read is no place to stand on";
    EXPECT_EQ(cursor->Reset(), S_OK);
    raster->bands = 0;
    EXPECT_EQ(setup->Init(raster.get(), nullptr), E_PENDING);
}

// Neither 70 by 45 pixels nor the block sizes divide evenly, so blocks at the right and lower
// edges are cut off. The counts must still be 1 everywhere, in both scan orders.
TEST(PixelBlockCursor, HandsOutEveryPixelOnceInEitherOrder) {
    for (const vexaRasterScanModeEnum mode : {ScanRows, ScanColumns}) {
        const Ref<TestRaster> raster = TestRaster::of(70, 45);
        const Ref<IPixelBlockCursor> cursor = create<IPixelBlockCursor>(classes::PixelBlockCursor);
        int32_t x = 0, y = 0, width = 0, height = 0, blocks = 0;
        Ref<IPixelBlock> block;
        EXPECT_EQ(cursor->Next(&x, &y, &width, &height, block.out()), E_PENDING);
        check(cursor->InitByRaster(raster.get()));
        // A cursor can be bound only once, and a second attempt gets the same answer as a call
        // before binding.
        EXPECT_EQ(cursor->InitByRaster(raster.get()), E_PENDING);
        check(cursor->UpdateBlockSize(32, 20));
        check(cursor->put_ScanMode(mode));
        std::vector<int> seen(70 * 45);
        while (cursor->Next(&x, &y, &width, &height, block.out()) == S_OK) {
            if (++blocks == 2) {
                // The second block tells the orders apart: by rows it lies 32 columns to the
                // right, by columns 20 rows further down.
                EXPECT_EQ(std::pair(x, y), mode == ScanRows ? std::pair(32, 0) : std::pair(0, 20));
            }
            count(seen, 70, block.get(), x, y);
            // Changes the size in the middle of the walk, to one that doesn't fit the blocks
            // already handed out. The pixels that remain must still come exactly once.
            if (blocks == 4) check(cursor->UpdateBlockSize(9, 11));
        }
        // The call that found no more blocks has reset the width from the previous one.
        EXPECT_EQ(width, 0);
        for (const int times : seen) ASSERT_EQ(times, 1);
    }
}

// Describes 101 by 100 cells of size 1 without a spatial reference. The tile size can be changed
// by a test, and 50 leaves one column of cells over.
class Tiling final : public Object<Tiling, ITilingSource> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000002"};
    static constexpr auto className = "Tiling";
    int32_t tile = 50;
    HRESULT get_TileWidth(int32_t* cells) override { return give(cells, tile); }
    HRESULT get_TileHeight(int32_t* cells) override { return give(cells, tile); }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, Ref<ISpatialReference>());
    }
    HRESULT get_Extent(IEnvelope** extent) override { return give(extent, newEnvelope({0, 0, 101, 100})); }
    HRESULT get_CellSize(IPnt** size) override { return give(size, newPnt(1, 1)); }
};

// The 101 columns need three tiles of 50 and the 100 rows exactly two, which gives six corners,
// row by row from the top.
TEST(TileCursor, CoversTheExtentFromTheTopLeft) {
    const Ref<Tiling> source = make<Tiling>();
    const Ref<ITileCursor> cursor = create<ITileCursor>(classes::TileCursor);
    check(cursor->Init(source.get(), 0, nullptr));
    std::vector<std::pair<double, double>> corners;
    for (Ref<IEnvelope> tile; cursor->Next(tile.out()) == S_OK;) {
        const Box2 box = boxOf(tile.get());
        // The last tile of a row keeps its full width too: it runs from 100 to 150 although the
        // extent ends at 101.
        EXPECT_EQ(box.width(), 50);
        corners.emplace_back(box.xMin, box.yMax);
    }
    EXPECT_EQ(corners,
              (std::vector<std::pair<double, double>>{{0, 100}, {50, 100}, {100, 100}, {0, 50}, {50, 50}, {100, 50}}));
    source->tile = 0;
    EXPECT_EQ(cursor->Init(source.get(), 0, nullptr), E_INVALIDARG);
}

// A raster that has none of the interfaces that describe it.
class Mute final : public Object<Mute, IRaster> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000032"};
    static constexpr auto className = "Mute";
    HRESULT Read(IPnt*, IPixelBlock*) override { return E_NOTIMPL; }
    HRESULT CreatePixelBlock(IPnt*, IPixelBlock**) override { return E_NOTIMPL; }
    HRESULT CreateCursor(IRasterCursor**) override { return E_NOTIMPL; }
    HRESULT get_ResampleMethod(rstResamplingTypes*) override { return E_NOTIMPL; }
    HRESULT put_ResampleMethod(rstResamplingTypes) override { return E_NOTIMPL; }
};

TEST(SimplePixelReader, SizesTheRasterForEachLevel) {
    const Ref<ISimplePixelReader> reader = create<ISimplePixelReader>(classes::SimplePixelReader);
    for (int32_t size = 1; size <= 100; size += 9)
        for (int32_t level = 0; level <= 12; ++level) {
            const Ref<TestRaster> raster = TestRaster::of(size, 2 * size);
            check(reader->putref_Raster(raster.get()));
            ASSERT_EQ(reader->put_Level(level), S_OK);
            const double cell = 1 << level;
            // Adding 0.95 before cutting off rounds up unless the rest is less than a twentieth of
            // a cell. Size 10 at level 2 has cells of 4: 2.5 + 0.95 gives 3 columns. Size 1 at
            // level 5 gives 0.98, cut off to 0, so the minimum of 1 applies.
            ASSERT_EQ(raster->width, std::max(static_cast<int32_t>(size / cell + 0.95), 1)) << size << " at " << level;
            // The upper left corner stays at 0, 0 and the extent follows the rounded number of
            // cells: 3 cells of 4 span 12, although the raster was 10 wide.
            ASSERT_EQ(raster->extent, (Box2{0, -raster->height * cell, raster->width * cell, 0}));
        }
    // A new raster gets its size set again, even for the level of the previous one.
    const Ref<TestRaster> raster = TestRaster::of(64, 64);
    // Sets level 2 on the previous raster first, so that the later call repeats a level the reader
    // already has. The new raster must nevertheless shrink from 64 to 64 / 4 = 16 columns.
    check(reader->put_Level(2));
    check(reader->putref_Raster(raster.get()));
    check(reader->put_Level(2));
    EXPECT_EQ(raster->width, 16);
    int32_t level = 0;
    EXPECT_EQ(reader->FindLevel(4, 4, &level), E_FAIL);
    // A raster that was refused must not be kept.
    EXPECT_EQ(reader->putref_Raster(make<Mute>().get()), E_FAIL);
    EXPECT_EQ(reader->put_Level(1), S_OK);
}

TEST(Caches, KeepObjectsByThreadAndByNumber) {
    const auto mine = create<IUnknown>(classes::RasterObjectCache);
    EXPECT_TRUE(sameObject(mine.get(), create<IUnknown>(classes::RasterObjectCache).get()));
    // Creating the object on a second thread must yield another one, while the same thread gets
    // its own again. The join keeps mine alive for as long as the lambda refers to it.
    std::thread([&] {
        EXPECT_FALSE(sameObject(mine.get(), create<IUnknown>(classes::RasterObjectCache).get()));
    }).join();

    const Ref<ICache> cache = create<ICache>(classes::TinyCache);
    const Ref<IPnt> a = newPnt(1, 1), b = newPnt(2, 2), c = newPnt(3, 3);
    EXPECT_EQ(cache->put_Capacity(0), E_INVALIDARG);
    check(cache->put_Capacity(2));
    check(cache->Add(1, a.get()));
    check(cache->Add(2, b.get()));
    check(cache->AdvanceClock());
    // The cache is full with two objects, so this one displaces number 2. Number 1 stays, although
    // it was added earlier.
    check(cache->Add(3, c.get()));
    Ref<IUnknown> found;
    EXPECT_EQ(cache->Lookup(2, found.out()), S_FALSE);
    EXPECT_EQ(cache->Lookup(1, found.out()), S_OK);
    EXPECT_TRUE(sameObject(found.get(), a.get()));
}

TEST(PixelConverters, ConvertTheFirstPlaneAndItsValidity) {
    const Ref<IPixelBlock> source = newPixelBlock({1, 3, 3, PT_U8});
    const Plane from = planeOf(source.get(), 0);
    const uint8_t values[] = {0, 128, 129, 255, 9, 10, 13, 14, 1};
    std::copy(std::begin(values), std::end(values), static_cast<uint8_t*>(from.pixels));
    // Pixel 8 is column 2 in row 2 of the 3 by 3 block; its validity must reach the target.
    from.mask.clear(8);

    const auto pyramid = create<IPixelConverter>(classes::PyramidPixelConverter);
    const Ref<IPixelBlock> mask = newPixelBlock({1, 3, 3, PT_U8}), shares = newPixelBlock({1, 3, 3, PT_F64}),
                           whole = newPixelBlock({1, 3, 3, PT_S16});
    check(pyramid->Convert(source.get(), mask.get()));
    check(pyramid->Convert(source.get(), shares.get()));
    // The target's pixel type selects the conversion. A 16-bit type has none and is answered with
    // S_FALSE, whereas a target of another size is an error.
    EXPECT_EQ(pyramid->Convert(source.get(), whole.get()), S_FALSE);
    EXPECT_EQ(pyramid->Convert(source.get(), newPixelBlock({1, 2, 2, PT_U8}).get()), E_INVALIDARG);
    const auto ones = planeOf(mask.get(), 0).as<uint8_t>();
    // For bytes the result is a mask: 128 still gives 0, and 129 is the first of the tested values
    // that gives 1.
    EXPECT_EQ(std::vector(ones.pixels, ones.pixels + 4), (std::vector<uint8_t>{0, 0, 1, 1}));
    EXPECT_FALSE(ones.isValid(2, 2));
    // For doubles the value is divided by 255: 128 / 255 is about 0.502, and 255 gives 1.
    EXPECT_EQ(planeOf(shares.get(), 0).as<double>().pixels[1], 0.501960813999176);
    EXPECT_EQ(planeOf(shares.get(), 0).as<double>().pixels[3], 1);

    const auto colors = create<IRGB32PixelConverter>(classes::RGB32PixelConverter);
    SafeArray table = SafeArray::of(std::span<const int32_t>(std::vector<int32_t>{100, 101, 102, 103}));
    // The setter takes the address of an array pointer, hence the separate variable; table must
    // outlive the call.
    SAFEARRAY* array = table.get();
    check(colors->put_Colormap(&array));
    check(colors->SetValueRange(10, 13));
    const Ref<IPixelBlock> target = newPixelBlock({1, 3, 3, PT_S32});
    check(colors->Convert(source.get(), target.get()));
    const auto colored = planeOf(target.get(), 0).as<int32_t>();
    // The range 10 to 13 matches the four colors, and values outside it wrap around: 9 is one
    // before the start and gets the last color, 14 is one past the end and gets the first.
    EXPECT_EQ(std::vector(colored.pixels + 4, colored.pixels + 8),
              (std::vector<int32_t>{103, 100, 103, 100}));  // 9, 10, 13, 14
    // Colors must be 32-bit integers; an array of 16-bit ones is refused.
    SafeArray narrow = SafeArray::of(std::span<const int16_t>(std::vector<int16_t>{1, 2}));
    array = narrow.get();
    EXPECT_EQ(colors->put_Colormap(&array), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
