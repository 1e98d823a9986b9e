/*
 * Checks chains and lists with one filter per band by means of filters whose work can be read from
 * the pixel values. Digit appends a decimal digit, so a result such as 123 tells which members ran
 * and in which order; Doubles changes the pixel type of its block. The tests fill a list, send
 * small blocks through it and compare values and answers. They also cover changes to the list, its
 * window and reach, and the filter for a single band.
 */
#include "filter/filter_list.h"

#include "filter/filter_reach.h"
#include "filter/test_block.h"

#include <span>

namespace vexa {
namespace {

// Appends a digit to every value, so that the result shows which filters ran and in which order.
class Digit final : public Object<Digit, BasicFilter, IPixelFilter2> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000011"};
    static constexpr auto className = "Digit";
    static Ref<Digit> of(int digit, FilterWindow window = {}, HRESULT answer = S_OK) {
        const Ref<Digit> made = make<Digit>();
        made->digit = digit;
        made->window = window;
        made->answer_ = answer;
        return made;
    }
    // Counts the call and then fails, so that a test can see that the list tells all its members
    // and still answers S_OK.
    HRESULT PrepareRaster(int32_t, int32_t, IEnvelope*) override { return ++prepared, E_FAIL; }
    HRESULT PrepareBlock(IPnt*, int32_t, int32_t) override { return ++prepared, S_OK; }
    int prepared = 0;

protected:
    // The pixels change before the answer is given, so the digit of a failing filter shows as
    // well. Blocks have to be of 32-bit integers, because the values are accessed as int32_t.
    HRESULT filterBlock(IPixelBlock* block) override {
        for (const Plane& plane : planesOf(block))
            for (int32_t& value : std::span(plane.as<int32_t>().pixels, plane.size())) value = 10 * value + digit;
        return answer_;
    }

private:
    int digit = 0;
    HRESULT answer_ = S_OK;
};

// Makes its block one of doubles, as filters of hosts may do.
class Doubles final : public Object<Doubles, BasicFilter> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000012"};
    static constexpr auto className = "Doubles";

protected:
    HRESULT filterBlock(IPixelBlock* block) override {
        // The type has to change before the plane is taken, because the pixels are then written as
        // doubles.
        check(queryAs<IPixelBlock2>(block)->put_PixelType(0, PT_F64));
        const Plane plane = planeOf(block, 0);
        for (double& value : std::span(plane.as<double>().pixels, plane.size())) value = 2.75;
        return S_OK;
    }
};

TEST(PixelFilterCollection, RunsItsMembersInOrderUntilOneFails) {
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    // A chain without members succeeds and leaves the pixels as they are.
    EXPECT_EQ(filtered(chain, PT_S32, {7}), Pixels{7});
    // S_FALSE from the first filter is a success, so the chain has to go on after it.
    const Ref<Digit> one = Digit::of(1, {}, S_FALSE), two = Digit::of(2), bad = Digit::of(3, {}, E_NOTIMPL),
                     four = Digit::of(4);
    EXPECT_EQ(chain->Add(two.get()), S_OK);
    EXPECT_EQ(chain->Insert(0, one.get()), S_OK);
    EXPECT_EQ(chain->Insert(3, bad.get()), E_INVALIDARG);
    EXPECT_EQ(chain->Insert(0, nullptr), E_INVALIDARG);
    // Filter 1 was added last but inserted at the front: 0 becomes 1 and then 12.
    EXPECT_EQ(filtered(chain, PT_S32, {0}), Pixels{12});
    EXPECT_EQ(chain->Insert(2, bad.get()), S_OK);
    EXPECT_EQ(chain->Add(four.get()), S_OK);
    // 0 becomes 1, 12 and 123, and then the error ends the chain. Had filter 4 run, the value
    // would be 1234.
    EXPECT_EQ(filtered(chain, PT_S32, {0}, E_NOTIMPL), Pixels{123});

    int32_t index = 0;
    EXPECT_EQ(chain->Find(four.get(), &index), S_OK);
    EXPECT_EQ(index, 3);
    // From here on the same filter is in the list twice, at 1 and 3.
    EXPECT_EQ(chain->put_Filter(3, two.get()), S_OK);
    EXPECT_EQ(chain->Find(four.get(), &index), S_FALSE);
    EXPECT_EQ(index, -1);
    EXPECT_EQ(chain->Remove(2), S_OK);
    EXPECT_EQ(chain->Remove(3), E_INVALIDARG);
    // Removing the failing filter leaves 1, 2 and 2, which makes 122 from 0.
    EXPECT_EQ(filtered(chain, PT_S32, {0}), Pixels{122});
    Ref<IPixelFilter> none;
    EXPECT_EQ(chain->get_Filter(3, none.out()), S_FALSE);
    EXPECT_FALSE(none);

    EXPECT_EQ(chain.query<IPixelFilter2>()->PrepareRaster(1, 1, nullptr), S_OK);
    // Told once for each of its two places, although it answers each time with an error.
    EXPECT_EQ(two->prepared, 2);
    EXPECT_EQ(chain->Clear(), S_OK);
    // Both references of the list are gone, and only the one of this test is left.
    EXPECT_EQ(two->references(), 1u);
}

TEST(PixelFilterCollection, TellsOneWindowAndReachesAsFarAsAll) {
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    const auto filter = chain.query<IPixelFilter>();
    // The centre starts at 9, so that the zeros of an empty chain must have been written.
    int32_t columns = 0, rows = 0, column = 9, row = 9;
    const auto ask = [&] {
        EXPECT_EQ(filter->GetSize(&columns, &rows), S_OK);
        EXPECT_EQ(filter->GetCenterPosition(&column, &row), S_OK);
        return std::vector{columns, rows, column, row};
    };
    EXPECT_EQ(ask(), (std::vector{1, 1, 0, 0}));
    for (const FilterWindow window : {FilterWindow{}, FilterWindow::centredOn(5, 5), FilterWindow{3, 2, 0, 1}})
        chain->Add(Digit::of(1, window).get());
    // The first member has no window to tell, so the answer is that of the second, 5 by 5 around
    // 2, 2.
    EXPECT_EQ(ask(), (std::vector{5, 5, 2, 2}));
    // The 5 by 5 window reaches 2 cells to each side. The one of 3 by 2 with its centre at 0, 1
    // adds 1 at the top and 2 at the right, which gives 2, 3, 4, 2.
    EXPECT_EQ(reachOf(filter.get()), (FilterReach{2, 3, 4, 2}));
    EXPECT_EQ(reachOf(nullptr), FilterReach{});
}

TEST(MultibandFilter, FiltersEachBandWithItsOwn) {
    const auto bands = create<IPixelFilterCollection>(classes::MultibandFilter);
    const auto filter = bands.query<IPixelFilter>();
    const auto run = [&](std::vector<Pixels> planes, HRESULT answer) {
        const Ref<IPixelBlock> block = newBlock(PT_S32, 1, planes);
        EXPECT_EQ(filter->Filter(block.get()), answer);
        std::vector<double> values;
        for (size_t i = 0; i < planes.size(); ++i)
            values.push_back(pixelsOf(block.get(), static_cast<int32_t>(i))[0].value);
        return values;
    };
    EXPECT_EQ(run({{5}}, S_OK), std::vector<double>{5});
    for (const int digit : {1, 2}) bands->Add(Digit::of(digit).get());
    bands->Add(Digit::of(3, {}, E_FAIL).get());
    EXPECT_EQ(run({{5}, {6}}, S_OK), (std::vector<double>{51, 62}));  // the third filter has no band to work on
    // The third filter turns its pixel into 73 before it fails, but the band must still hold 7.
    // The fourth band has no filter and keeps 8.
    EXPECT_EQ(run({{5}, {6}, {7}, {8}}, E_FAIL), (std::vector<double>{51, 62, 7, 8}));

    // Codes of 4 bits stand for colours of 8.
    const auto table = create<ILutFilter>(classes::LutFilter);
    check(table->put_Size(16));
    check(table->put_Value(5, 200));
    const auto colors = create<IPixelFilterCollection>(classes::MultibandFilter);
    colors->Add(table.query<IPixelFilter>().get());
    // 200 doesn't fit into 4 bits, so the block must have a wider type afterwards.
    EXPECT_EQ(filtered(colors, PT_U4, {5}), Pixels{200});

    const auto doubles = create<IPixelFilterCollection>(classes::MultibandFilter);
    for (int band = 0; band < 2; ++band) doubles->Add(make<Doubles>().get());
    const Ref<IPixelBlock> bytes = newBlock(PT_U8, 3, {{1, 2, 3}, {4, 5, 6}});
    EXPECT_EQ(doubles.query<IPixelFilter>()->Filter(bytes.get()), S_OK);
    // The block stays one of bytes, and 2.75 must be rounded to 3, not cut to 2.
    for (const int32_t band : {0, 1}) EXPECT_EQ(pixelsOf(bytes.get(), band), (Pixels{3, 3, 3}));

    // The filters for one band, from a chain with a plain filter and a MultibandFilter.
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    chain->Add(Digit::of(9).get());
    chain->Add(filter.get());
    Ref<IPixelFilter> ofBand;
    EXPECT_EQ(chain.query<IMultibandFilter>()->GetBandFilter(1, ofBand.out()), S_OK);
    // Bands count from 0 here. Band 1 gets the plain filter and then the second of the band
    // filters: 0 becomes 9 and then 92.
    EXPECT_EQ(filtered(ofBand, PT_S32, {0}), Pixels{92});
    EXPECT_EQ(chain.query<IMultibandFilter>()->GetBandFilter(5, ofBand.out()), S_OK);
    // There is no sixth band filter, so only the plain filter of the chain is left.
    EXPECT_EQ(filtered(ofBand, PT_S32, {0}), Pixels{9});
    EXPECT_EQ(bands.query<IMultibandFilter>()->GetBandFilter(-1, ofBand.out()), S_FALSE);
}

}  // namespace
}  // namespace vexa
