/*
 * Runs the unique value calculator on pixel blocks and an in-memory table and compares the set it
 * fills with counts worked out beforehand. The calculator and the set belong to the fixture, which
 * gtest builds anew for each test, so a limit put on the calculator ends with its test. Within a
 * test the set adds up from call to call, which is why the helper that turns it into text also
 * empties it. The threading case leaves the calculator out and drives the pixel counter directly
 * with a source made for the purpose.
 */
#include <vexa/statistics.h>

#include "platform/core/scratch.h"
#include "platform/core/test_persisted.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/tables/objects.h"
#include "statistics/pixel_counts.h"
#include "statistics/unique_values.h"

#include <atomic>
#include <cmath>
#include <cstring>
#include <map>
#include <thread>

namespace vexa {
namespace {

class CalcUniqueValuesTest : public testing::Test {
protected:
    const Ref<IRasterCalcUniqueValues3> calculator = create<IRasterCalcUniqueValues3>(classes::RasterCalcUniqueValues);
    const Ref<IUniqueValues> set = create<IUniqueValues>(classes::UniqueValues);

    // Returns the content as "5 x 2, 1.5f x 1" and clears the set.
    std::string taken() {
        // The f marks a double, so the expected texts check the type of a value as well as its
        // number. Entries keep the order of the set.
        std::string text;
        for (const auto& [value, count] : valueCountsOf(set.get())->entries())
            text += (text.empty() ? "" : ", ") + value.text() + (value.type() == VT_R8 ? "f" : "") + " x " +
                    Variant(count).text();
        check(set->RemoveAll());
        return text;
    }
    static Ref<IPixelBlock> blockOf(rstPixelType type, const std::vector<double>& values) {
        const Ref<IPixelBlock> block = newPixelBlock({1, static_cast<int32_t>(values.size()), 1, type});
        // Writes through a view of the plane's own pixel type, so the numbers given must fit that
        // type.
        visitPlane(planeOf(block.get(), 0), [&](auto view) {
            for (size_t i = 0; i < values.size(); ++i)
                view.pixels[i] = static_cast<typename decltype(view)::Value>(values[i]);
        });
        return block;
    }
};

TEST_F(CalcUniqueValuesTest, CountsPixelsOfEveryType) {
    // Integers come in ascending order, those of PT_U32 as doubles. Floats stay in the order of
    // their first appearance, so 7 leads.
    const std::string whole = "1 x 2, 3 x 1, 7 x 3", real = "7f x 3, 1f x 2, 3f x 1", wide = "1f x 2, 3f x 1, 7f x 3";
    const std::pair<rstPixelType, std::string> cases[] = {
        {PT_U4, whole},  {PT_U8, whole}, {PT_S8, whole}, {PT_U16, whole}, {PT_S16, whole},
        {PT_S32, whole}, {PT_U32, wide}, {PT_F32, real}, {PT_F64, real},
    };
    for (const auto& [type, expected] : cases) {
        const Ref<IPixelBlock> block = blockOf(type, {7, 7, 1, 2, 3, 7, 1});
        // Pixel 3 holds the only 2, so a 2 in the result would mean that the mask was ignored.
        planeOf(block.get(), 0).mask.clear(3);
        EXPECT_EQ(calculator->AddFromPixelBlock(block.get(), 0, set.get()), S_OK);
        EXPECT_EQ(taken(), expected) << type;
    }
    // An interval of 0.5 leaves whole numbers as they are, and the negative ones sort first.
    calculator->AddFromPixelBlock(blockOf(PT_S16, {-32768, 32767, -1}).get(), 0.5, set.get());
    EXPECT_EQ(taken(), "-32768 x 1, -1 x 1, 32767 x 1");
    // The largest 32-bit value doesn't fit int32_t and has to arrive unchanged as a double.
    calculator->AddFromPixelBlock(blockOf(PT_U32, {4294967295}).get(), 0, set.get());
    EXPECT_EQ(taken(), "4294967295f x 1");
    // Values go down to a multiple of the interval: 1.7 gives 1.5, and -0.2 gives -0.5, not 0. The
    // two NaNs count as one value although NaN doesn't equal itself.
    calculator->AddFromPixelBlock(blockOf(PT_F32, {1.7, -0.2, std::nan(""), 1.5, std::nan("")}).get(), 0.5, set.get());
    EXPECT_EQ(taken(), "1.5f x 2, -0.5f x 1, nanf x 2");
    EXPECT_EQ(calculator->AddFromPixelBlock(newPixelBlock({1, 2, 2, PT_CF32}).get(), 0, set.get()), E_NOTIMPL);
}

TEST_F(CalcUniqueValuesTest, CountsManyValuesAsTheyCome) {
    const Ref<IPixelBlock> block = newPixelBlock({1, 500, 400, PT_F64});
    const auto view = planeOf(block.get(), 0).as<double>();
    std::minstd_rand random(1);
    std::map<double, double> counts;
    std::vector<double> order;
    for (size_t i = 0; i < view.size(); ++i) {
        // Numbers below 30000 are scaled by 2^-20 or 2^20. The two ranges share only 0, so there
        // are at most 59999 distinct values, fewer than the calculator's default limit of 65536.
        view.pixels[i] = std::ldexp(static_cast<double>(random() % 30000), static_cast<int>(random() % 2) * 40 - 20);
        view.mask.put(i, random() % 4 > 0);
        // The map sorts its keys, so the order of first appearance is kept separately. A masked
        // pixel enters neither.
        if (view.mask.isValid(i) && ++counts[view.pixels[i]] == 1) order.push_back(view.pixels[i]);
    }
    ASSERT_EQ(calculator->AddFromPixelBlock(block.get(), 0, set.get()), S_OK);
    const auto& found = valueCountsOf(set.get())->entries();
    ASSERT_EQ(found.size(), order.size());
    for (size_t i = 0; i < order.size(); ++i) {
        ASSERT_EQ(found[i].value.as<double>(), order[i]);
        ASSERT_EQ(found[i].count, counts[order[i]]);
    }
    // Exceeding the limit in a block is no error: the set ends with more than 1000 values, and a
    // second pass over the same block adds no further ones.
    check(calculator->put_MaxUniqueValueCount(1000));
    check(set->RemoveAll());
    EXPECT_EQ(calculator->AddFromPixelBlock(block.get(), 0, set.get()), S_OK);
    const size_t more = found.size();
    EXPECT_GT(more, 1000U);
    EXPECT_EQ(calculator->AddFromPixelBlock(block.get(), 0, set.get()), S_OK);
    EXPECT_EQ(found.size(), more);
}

// Other threads would have to open a file first. Computing the pixels may take much longer than that.
TEST_F(CalcUniqueValuesTest, CountsSmallFilesOnOneThreadAndComputedPixelsOnSeveral) {
    // Gives 100 x 100 pixels of value 7 whatever file stands behind it, and calls itself costly.
    // The cases differ only in the origin, so a different choice of threads must come from there.
    struct Shown final : PixelSource {
        explicit Shown(std::shared_ptr<const PixelSource> from) : origin(std::move(from)) {}
        std::shared_ptr<const SourceShape> shape() const override {
            return std::make_shared<SourceShape>(SourceShape{{.columns = 100, .rows = 100}, {}, {{PT_U8, {}}}});
        }
        bool isCostly() const override { return true; }
        Origin originOf(int32_t) const override { return {origin}; }
        void readInside(int32_t, const CellArea&, std::span<const Plane> planes, Resampling) const override {
            isElsewhere = isElsewhere || std::this_thread::get_id() != caller;
            std::memset(planes[0].pixels, 7, planes[0].size());
            planes[0].mask.setAll();
        }
        const std::shared_ptr<const PixelSource> origin;
        // The source is built on the thread that later calls addAll, so reads are compared with
        // that one.
        const std::thread::id caller = std::this_thread::get_id();
        mutable std::atomic<bool> isElsewhere = false;
    };
    ScratchFileHelper scratch;
    const auto fileOf = [&](int32_t side) {
        const NewRaster shape{
            .columns = side, .rows = side, .transform = {{0, 1, 0, 0, 0, -1}}, .options = {"COMPRESS=LZW"}};
        return RasterWriter(scratch.makeFolder() + "/a.tif", formatNamed("TIFF"), shape).finish();
    };
    // Several threads are expected without a file and with one of 200 x 200 pixels, but only the
    // caller's with one of 100 x 100.
    for (const auto& [origin, isElsewhere] : {std::pair<std::shared_ptr<const PixelSource>, bool>{nullptr, true},
                                              {fileOf(200), true},
                                              {fileOf(100), false}}) {
        const auto source = std::make_shared<const Shown>(origin);
        // Blocks of 100 x 10 cut the source into ten pieces that threads can share. The expected
        // 10000 is 100 x 100, each pixel counted once.
        PixelCounts(*valueCountsOf(set.get())).addAll({source, 1, 1}, 100, 10);
        EXPECT_EQ(taken(), "7 x 10000");
        EXPECT_EQ(source->isElsewhere, isElsewhere);
    }
}

TEST_F(CalcUniqueValuesTest, CountsTheRowsOfATable) {
    // The column indexes used below are 1 for Value, 2 for Count, 3 for Name and 4 for Code.
    Table table = Database::inMemory().createTable("t", {.fields = {{"Value", FieldType::integer},
                                                                    {"Count", FieldType::real},
                                                                    {"Name", FieldType::text},
                                                                    {"Code", FieldType::bigInteger}}});
    table.insert({0, {int64_t{4}, 3e9, std::string("b"), int64_t{4000000000}}, {}});
    table.insert({0, {Value(), 1.0, std::string("a"), int64_t{7}}, {}});
    table.insert({0, {int64_t{2}, 1.9, std::string("b"), int64_t{4000000000}}, {}});
    table.insert({0, {int64_t{4}, 1.0, Value(), Value()}, {}});
    const auto count = [&](int32_t valueField, int32_t countField) {
        Ref<ICursor> rows;
        // Each call searches anew, because counting reads a cursor to its end.
        check(newTable(table)->Search(nullptr, rows.out()));
        return calculator->AddFromTable(rows.get(), valueField, countField, set.get());
    };
    // Value 4 gets 3e9 + 1, more than int32_t can hold. The 1.9 of value 2 is cut to 1, and the
    // row with an empty Value is left out.
    EXPECT_EQ(count(1, 2), S_OK);
    EXPECT_EQ(taken(), "4 x 3000000001, 2 x 1");
    // With -1 as the count column each row counts once. The empty Name is skipped.
    EXPECT_EQ(count(3, -1), S_OK);
    EXPECT_EQ(taken(), "b x 2, a x 1");
    EXPECT_EQ(count(4, -1), S_OK);  // type of value tables of 32-bit rasters
    // 4000000000 exceeds int32_t and becomes a double, while 7 from the same column stays an
    // integer.
    EXPECT_EQ(taken(), "4e+09f x 2, 7 x 1");
    EXPECT_EQ(count(1, 3), S_OK);  // texts can't be used as counts
    EXPECT_EQ(taken(), "");
    EXPECT_LT(count(9, -1), 0);
    // The limit is compared with rows here: four rows pass a limit of 4, and the fourth exceeds 3,
    // though the column holds only the values 4 and 2.
    check(calculator->put_MaxUniqueValueCount(4));
    EXPECT_EQ(count(1, 2), S_OK);
    check(calculator->put_MaxUniqueValueCount(3));
    EXPECT_EQ(count(1, 2), E_TOO_MANY_VALUES);
}

}  // namespace
}  // namespace vexa
