/*
 * Exercises the pixel block through its interfaces, with blocks from newPixelBlock, and compares
 * bytes, masks and result codes with values worked out by hand. Most tests write through the
 * planes that planeOf or planesOf return; these are views of the block's own memory, so a later
 * call on the block sees the change at once. The views must not be used after a change of layout.
 * The last test passes blocks along a chain of threads, to check that references may be released
 * on another thread than the one that made them.
 */
#include "platform/core/test_persisted.h"
#include "platform/raster_core/block_planes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace vexa {
namespace {

// A block in which each pixel has its own bytes, and every fifth is invalid.
Ref<IPixelBlock> sample(const BlockShape& shape) {
    const Ref<IPixelBlock> block = newPixelBlock(shape);
    // The count runs on from plane to plane, so the planes differ as well. The bytes are 7, 14, 21
    // and so on modulo 256; as 7 is odd, a value returns only after 256 bytes.
    int next = 0;
    for (const Plane& plane : planesOf(block.get())) {
        auto* bytes = static_cast<uint8_t*>(plane.pixels);
        for (size_t i = 0; i < plane.size() * static_cast<size_t>(bytesPerPixel(shape.type)); ++i)
            bytes[i] = static_cast<uint8_t>(++next * 7);
        for (size_t i = 0; i < plane.size(); i += 5) plane.mask.clear(i);
    }
    return block;
}

// The question is a pointer to a member that takes just the answer, which selects the HasNoData
// for the whole block and not the one for a single plane.
VARIANT_BOOL ask(HRESULT (IPixelBlock4::*question)(VARIANT_BOOL*), const Ref<IPixelBlock>& block) {
    VARIANT_BOOL answer = 0;
    ((*block.query<IPixelBlock4>()).*question)(&answer);
    return answer;
}

TEST(PixelBlock, KeepsItsBytesInEveryForm) {
    std::vector<rstPixelType> types{0x0309, 0x0205};
    for (rstPixelType type = PT_U1; type <= PT_BYTES_LAST; ++type) types.push_back(type);
    for (const rstPixelType type : types) {
        // With 15 pixels the mask doesn't fill its second byte, so the rounding up to whole bytes
        // is tested too.
        const BlockShape shape{2, 5, 3, type};
        const Ref<IPixelBlock> block = sample(shape);
        SAFEARRAY* raw = nullptr;
        ASSERT_EQ(block.query<IPixelBlock4>()->get_Bytes(&raw), S_OK);
        // Owns the array from here on. raw remains a plain pointer to it, which put_Bytes can use
        // below because it only copies.
        const SafeArray bytes(raw);
        const size_t size = static_cast<size_t>(bytesPerPixel(type));
        EXPECT_EQ(elementCount(raw), 2 * (15 * size + 2));
        // The first mask byte of plane 0 lies right behind its 15 pixels, and the highest bit
        // stands for pixel 0.
        EXPECT_EQ(static_cast<uint8_t*>(raw->data)[15 * size], 0x7B);  // 0111 1011: pixels 0 and 5

        const Ref<IPixelBlock> other = newPixelBlock(shape);
        ASSERT_EQ(other.query<IPixelBlockImpl>()->put_Bytes(&raw), S_OK);
        EXPECT_EQ(recordOf(other.get()), recordOf(block.get()));

        Variant pixels, mask;
        // Plane 1 goes into plane 0 of the other block, so a mix-up of plane numbers would show in
        // the comparison below.
        ASSERT_EQ(block.query<IPixelBlock3>()->get_PixelData(1, pixels.out()), S_OK);
        ASSERT_EQ(block.query<IPixelBlock3>()->get_NoDataMask(1, mask.out()), S_OK);
        EXPECT_EQ(other.query<IPixelBlock3>()->put_PixelData(0, pixels.get()), S_OK);
        EXPECT_EQ(other.query<IPixelBlock3>()->put_NoDataMask(0, mask.get()), S_OK);
        // The mask has one dimension and the pixels have two. The comparison after it also shows
        // that the refused call wrote nothing.
        EXPECT_EQ(other.query<IPixelBlock3>()->put_PixelData(0, mask.get()), E_INVALIDARG);
        EXPECT_EQ(std::memcmp(planesOf(other.get())[0].pixels, planesOf(block.get())[1].pixels, 15 * size), 0);
        checkPersisted(block);
    }
}

TEST(PixelBlock, ChangesItsLayout) {
    const Ref<IPixelBlock> block = newPixelBlock({1, 3, 3, PT_U8});
    const auto setup = block.query<IPixelBlockImpl>();
    EXPECT_TRUE(planeOf(block.get(), 0).mask.allValid());
    EXPECT_EQ(setup->Init(1, 3, 3, PT_U8), S_OK);
    EXPECT_FALSE(ask(&IPixelBlock4::HasValidPixels, block)) << "the same layout comes back cleared";
    EXPECT_EQ(setup->Init(1, 3, 4, PT_U8), S_OK);
    EXPECT_FALSE(ask(&IPixelBlock4::HasNoData, block)) << "a new layout comes back valid";
    // Each row trips one check of Init: no planes, two numbers that are no pixel type, and 4.9
    // billion pixels.
    struct {
        int32_t planes, width, height;
        rstPixelType type;
        HRESULT result;
    } refused[] = {{0, 3, 3, PT_U8, E_INVALIDARG},
                   {1, 3, 3, -1, E_INVALID_PIXEL_TYPE},
                   {1, 3, 3, 23, E_INVALID_PIXEL_TYPE},
                   {1, 70000, 70000, PT_U8, E_BLOCK_TOO_LARGE}};
    for (const auto& [planes, width, height, type, result] : refused)
        EXPECT_EQ(setup->Init(planes, width, height, type), result);
    // The refused calls have left the layout of 3 by 4 with one byte a pixel.
    EXPECT_EQ(setup->ReinterpretAsInt32(), E_FAIL) << "there is nothing of 4 bytes here";
    ASSERT_EQ(setup->Init(1, 2, 1, PT_S32), S_OK);
    EXPECT_EQ(setup->ReinterpretAsFloat32(), S_OK);
    EXPECT_EQ(shapeOf(block.get()).type, PT_F32);
}

TEST(PixelBlock, GivesSinglePixels) {
    const Ref<IPixelBlock> block = newPixelBlock({1, 2, 2, PT_CS16});
    const Plane plane = planeOf(block.get(), 0);
    // A pixel is a pair of int16_t, so elements 2 and 3 belong to pixel 1, which is x = 1, y = 0.
    // Its amplitude is the root of 9 + 16.
    static_cast<int16_t*>(plane.pixels)[2] = 3;
    static_cast<int16_t*>(plane.pixels)[3] = -4;
    // Pixel 3 is x = 1, y = 1 in a block 2 wide.
    plane.mask.clear(3);
    Variant value;
    EXPECT_EQ(block->GetVal(0, 1, 0, value.out()), S_OK);
    EXPECT_EQ(value.get().r8, 5.0);
    EXPECT_EQ(block->GetVal(0, 1, 1, value.out()), S_FALSE);
    EXPECT_TRUE(value.empty());
    EXPECT_EQ(block->GetVal(0, 2, 1, value.out()), E_INVALIDARG);
    EXPECT_EQ(block.query<IPixelBlock3>()->GetNoDataMaskVal(0, 1, 1, value.out()), S_OK);
    EXPECT_EQ(value.as<int>(), 0);
}

TEST(PixelBlock, MasksNoDataByPlane) {
    // Of the 81 pixels the last one is alone in the eleventh byte of the mask, so marking pixel 80
    // tests the very end.
    const Ref<IPixelBlock> block = newPixelBlock({2, 9, 9, PT_S16});
    const std::vector<Plane> planes = planesOf(block.get());
    static_cast<int16_t*>(planes[0].pixels)[80] = -9999;
    static_cast<int16_t*>(planes[1].pixels)[7] = 5;
    const auto masking = block.query<IPixelBlock3>();
    // Counts through the views fetched above, which see each new masking because the block keeps
    // its layout throughout the test.
    const auto invalid = [&](int plane) { return 81 - planes[static_cast<size_t>(plane)].mask.countValid(); };
    EXPECT_EQ(masking->Mask(Variant(std::vector<double>{-9999, 5}).get()), S_OK);
    EXPECT_EQ(std::pair(invalid(0), invalid(1)), std::pair(size_t{1}, size_t{1}));
    // The array has no entry for plane 1. Plane 0 has been masked by then, and the empty value in
    // the next call makes everything valid again.
    EXPECT_EQ(masking->Mask(Variant(std::vector<double>{-9999}).get()), E_FAIL);
    EXPECT_EQ(masking->Mask(Variant().get()), S_OK);
    EXPECT_FALSE(ask(&IPixelBlock4::HasNoData, block));

    const Ref<IPixelBlock> copy = newPixelBlock({1, 1, 1, PT_U8});
    const auto empty = create<IPixelBlock>(classes::PixelBlock), other = create<IPixelBlock>(classes::PixelBlock);
    // Both blocks are empty and so have equal shapes, yet the call must still be refused.
    EXPECT_EQ(other.query<IPixelBlockImpl>()->InitFrom(empty.get(), Variant().get()), E_INVALIDARG);
    EXPECT_EQ(copy.query<IPixelBlockImpl>()->InitFrom(block.get(), Variant(-9999).get()), S_OK);
    EXPECT_EQ(planesOf(copy.get())[0].mask.countValid(), 80u);
    // The new value replaces the earlier one: the masks are reset first, then pixel 7 of plane 1
    // is found equal to 5.
    EXPECT_EQ(copy.query<IPixelBlockImpl>()->InitFrom(copy.get(), Variant(5).get()), S_OK)
        << "from itself the pixels stay";
    EXPECT_EQ(planesOf(copy.get())[1].mask.countValid(), 80u);
    const Ref<IPixelBlock> bytes = newPixelBlock({1, 9, 9, PT_BYTES_FIRST});
    EXPECT_EQ(bytes.query<IPixelBlock3>()->Mask(Variant(0).get()), S_OK);
    EXPECT_FALSE(ask(&IPixelBlock4::HasNoData, bytes)) << "bytes equal no value";

    Variant any, all;
    // Plane 0 is valid throughout at this point and plane 1 becomes invalid throughout, so OR
    // gives all ones and AND all zeros. The seven spare bits of the eleventh byte are set as well.
    EXPECT_EQ(block.query<IPixelBlock5>()->ClearPlaneToNoData(1, Variant(255).get()), S_OK);
    EXPECT_EQ(static_cast<int16_t*>(planes[1].pixels)[50], 255);
    block.query<IPixelBlock5>()->get_AnyValidMask(any.out());
    block.query<IPixelBlock5>()->get_AllValidMask(all.out());
    EXPECT_EQ(any.list<uint8_t>(), std::vector<uint8_t>(11, 0xFF));
    EXPECT_EQ(all.list<uint8_t>(), std::vector<uint8_t>(11, 0));
}

TEST(PixelBlock, KeepsWhatItHasWhenItIsRefusedOrSeenAsAnotherType) {
    const Ref<IPixelBlock> block = newPixelBlock({1, 4, 4, PT_S32});
    // These are the bits of 1.0 as a 32-bit float. Row 1, column 1 of a block 4 wide is element 5,
    // which is read back below.
    planeOf(block.get(), 0).as<int32_t>().at(1, 1) = 0x3F800000;
    // The size must be refused before the old pixels are released, or the shape below would be
    // empty.
    EXPECT_EQ(block.query<IPixelBlockImpl>()->Init(1, 100000, 100000, PT_F64), E_BLOCK_TOO_LARGE);
    EXPECT_EQ(shapeOf(block.get()), (BlockShape{1, 4, 4, PT_S32}));

    VARIANT held{};
    // The reference is taken before the type changes. It must lead to the new header afterwards,
    // although the old one is gone.
    check(block.query<IPixelBlock3>()->get_PixelDataByRef(0, &held));
    check(block.query<IPixelBlockImpl>()->ReinterpretAsFloat32());
    ASSERT_NE(*held.arrayRef, nullptr);
    EXPECT_EQ(static_cast<float*>((*held.arrayRef)->data)[5], 1);
}

TEST(PixelBlock, GoesFromThreadToThread) {
    // Each thread fills blocks for the next one, which checks them, keeps some references a while and lets go of them.
    constexpr int threads = 4, blocks = 50;
    // Thread t takes from round t and fills round t + 1, hence one round more than threads. All
    // rounds get their full size before the threads start, since growing one later would move
    // slots in use.
    std::vector<Ref<IPixelBlock>> rounds[threads + 1];
    std::atomic<int> wrong = 0;
    std::vector<std::thread> running;
    std::atomic<int> done[threads + 1] = {};
    rounds[0].assign(blocks, nullptr);
    // The first round counts as finished and holds only null references, so thread 0 starts at
    // once and has nothing to check.
    done[0] = blocks;
    for (auto& round : rounds) round.resize(blocks);
    for (int t = 0; t < threads; ++t)
        running.emplace_back([&, t] {
            Ref<IPixelBlock> kept;
            for (int i = 0; i < blocks; ++i) {
                while (done[t] <= i) std::this_thread::yield();
                // Once done[t] has passed i, the slot belongs to this thread alone, so it can be
                // emptied without a lock.
                const Ref<IPixelBlock> given = std::move(rounds[t][i]);
                // The writer was thread t - 1, which stored its number plus one: slot 7 of round 1
                // holds 1007, and thread 1 expects 1 * 1000 + 7.
                if (given && planeOf(given.get(), 0).as<int32_t>().at(7, 7) != t * 1000 + i) ++wrong;
                // Replacing kept lets go of a block taken three steps earlier, so its release
                // falls between other work.
                if (i % 3 == 0) kept = given;
                rounds[t + 1][i] = newPixelBlock({1, 8, 8, PT_S32});
                planeOf(rounds[t + 1][i].get(), 0).as<int32_t>().at(7, 7) = (t + 1) * 1000 + i;
                // Must come last: the atomic store publishes the slot and the pixel written before
                // it. If it came earlier, the next thread could read a slot still being filled.
                done[t + 1] = i + 1;
            }
        });
    for (std::thread& thread : running) thread.join();
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace vexa
