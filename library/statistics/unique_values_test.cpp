/*
 * Tests the UniqueValues class, mostly by comparing the whole set as text. The fixture holds one
 * object through four interfaces, and `fill` gives it integers, a double, strings and a list, so
 * that a test can check how the kinds live side by side. The tests cover positions after removals,
 * special doubles, extremes, large counts, merging, statistics, and storing. `place` receives the
 * position from the latest successful add or find.
 */
#include "statistics/unique_values.h"

#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/core/test_persisted.h"

#include <cmath>

namespace vexa {
namespace {

// Returns the content as "5 x 2, 'a' x 1".
std::string textOf(const Ref<IUniqueValues4>& set) {
    int32_t size = 0;
    check(set->get_UniqueCount(&size));
    std::string text;
    for (int32_t i = 0; i < size; ++i) {
        Variant value;
        double count = 0;
        check(set->get_UniqueValue(i, value.out()));
        check(set->get_ValueCountDouble(i, &count));
        const std::string shown = value.isArray() ? "[" + elementOf(value, 0).text() + "]" : value.text();
        // Quotes mark a string, a trailing f marks a double, and brackets mark a list, of which
        // only the first text is shown. Without these marks the integer 5 and the double 5 would
        // look the same.
        text += (i ? ", " : "") + (value.type() == VT_BSTR ? "'" + shown + "'" : shown) +
                (value.type() == VT_R8 ? "f" : "") + " x " + Variant(count).text();
    }
    return text;
}

Variant textArray(const char* text) {
    // The array takes over the string through `detach` and frees it along with itself. A temporary
    // Bstr that kept the string would free it at the end of its statement and leave the array with
    // a dangling pointer.
    SafeArray array(SafeArrayCreateVector(VT_BSTR, 0, 1));
    *static_cast<BSTR*>(array.get()->data) = Bstr(text).detach();
    return Variant(std::move(array));
}

class UniqueValuesTest : public testing::Test {
protected:
    // `set` has to be declared first, because members are initialized in this order and the other
    // three are queried from it.
    Ref<IUniqueValues4> set = create<IUniqueValues4>(classes::UniqueValues);
    Ref<IUniqueDoubleValues3> doubles = set.query<IUniqueDoubleValues3>();
    Ref<IUniqueStringValues2> strings = set.query<IUniqueStringValues2>();
    Ref<IUniqueMutliStringValues> lists = set.query<IUniqueMutliStringValues>();
    int32_t place = -1;

    // Seven additions make six entries: the last one meets the integer 5 again, raises its count
    // from 2 to 5 and returns position 0.
    void fill() {
        check(set->AddValue(5, 2, &place));
        check(doubles->AddDouble(5, 1, &place));
        check(strings->AddString(Bstr("a"), 1, &place));
        check(strings->AddString(Bstr("A"), 4, &place));
        check(lists->AddMultiString(textArray("Ab"), 3, &place));
        check(set->AddValueEx(-7, 0.75, &place));
        check(set->AddValue(5, 3, &place));
    }
};

TEST_F(UniqueValuesTest, KeepsKindsApartInTheOrderOfArrival) {
    fill();
    EXPECT_EQ(place, 0);
    EXPECT_EQ(textOf(set), "5 x 5, 5f x 1, 'a' x 1, 'A' x 4, [Ab] x 3, -7 x 0.75");
    EXPECT_EQ(doubles->FindDouble(5, &place), S_OK);
    EXPECT_EQ(place, 1);
    EXPECT_EQ(set->FindValue(4, &place), S_FALSE);

    // Values behind a removed one move up. Positions, searches and later counts have to follow.
    check(set->RemoveValue(5));
    EXPECT_EQ(strings->RemoveString(Bstr("b")), S_OK);
    check(strings->RemoveString(Bstr("a")));
    // Without the integer 5 and 'a', four entries are left at positions 0 to 3. So 9 goes to 4,
    // and -7 is found at 3, where its count rises from 0.75 to 1.75.
    check(set->AddValue(9, 1, &place));
    EXPECT_EQ(place, 4);
    check(set->AddValue(-7, 1, &place));
    EXPECT_EQ(place, 3);
    // Lists match regardless of case, whereas the single strings 'a' and 'A' are separate entries.
    EXPECT_EQ(lists->RemoveMultiString(textArray("aB")), S_OK);
    EXPECT_EQ(lists->RemoveMultiString(textArray("aB")), E_FAIL);
    EXPECT_EQ(textOf(set), "5f x 1, 'A' x 4, -7 x 1.75, 9 x 1");
    EXPECT_EQ(set->FindValue(5, &place), S_FALSE);
    EXPECT_EQ(set->FindValue(9, &place), S_OK);
    EXPECT_EQ(place, 3);
    Variant value;
    EXPECT_EQ(set->get_UniqueValue(4, value.out()), E_FAIL);
    EXPECT_EQ(set->get_UniqueValue(-1, value.out()), E_FAIL);
}

TEST_F(UniqueValuesTest, NotANumberIsOneValue) {
    // NaN isn't equal to itself, so with a plain comparison each of these would become an entry of
    // its own. The two zeros compare equal and share one entry.
    for (int i = 0; i < 3; ++i) check(doubles->AddDouble(std::nan(""), 1, &place));
    check(doubles->AddDouble(0.0, 1, &place));
    check(doubles->AddDouble(-0.0, 1, &place));
    EXPECT_EQ(textOf(set), "nanf x 3, 0f x 2");
}

TEST_F(UniqueValuesTest, TellsExtremesAsWholeNumbersWhereTheyAre) {
    int32_t least = 0, most = 0;
    EXPECT_EQ(set->get_MinValue(&least), S_OK);
    EXPECT_EQ(set->get_MaxValue(&most), S_OK);
    EXPECT_EQ(least, INT32_MIN);
    EXPECT_EQ(most, INT32_MIN);
    check(doubles->AddDouble(2.5, 1, &place));
    EXPECT_EQ(set->get_MinValue(&least), S_FALSE);
    EXPECT_EQ(least, INT32_MIN);
    check(set->AddValue(-3, 1, &place));
    check(set->RemoveValue(-3));
    EXPECT_EQ(set->get_MinValue(&least), S_OK);
    EXPECT_EQ(least, -3);  // removed values are included
    // 3e9 is a whole number, but larger than INT32_MAX, so here the range and not a fraction leads
    // to S_FALSE.
    check(doubles->AddDouble(3e9, 1, &place));
    EXPECT_EQ(set->get_MaxValue(&most), S_FALSE);
    EXPECT_EQ(most, INT32_MAX);
}

TEST_F(UniqueValuesTest, CountsBeyond32BitsStayLarge) {
    check(set->AddValue(7, INT32_MAX, &place));
    // The sum 2 * 2147483647 = 4294967294 doesn't fit into an int32_t. The set keeps it, and only
    // the 32-bit getter stops at INT32_MAX.
    check(set->AddValue(7, INT32_MAX, &place));
    int32_t count = 0;
    check(set->get_ValueCount(0, &count));
    EXPECT_EQ(count, INT32_MAX);
    EXPECT_EQ(textOf(set), "7 x 4294967294");
}

TEST_F(UniqueValuesTest, TakesOverOthers) {
    fill();
    const auto other = create<IUniqueValues4>(classes::UniqueValues);
    const std::vector<double> values{5, 8};
    const std::vector<int32_t> counts{1, 2}, fewer{1};
    // The temporary Variants live until the end of the statement, so their arrays are valid during
    // the call. The two rejected calls must add nothing, or the double 5 wouldn't have the count 1
    // + 1 = 2 after the merge.
    EXPECT_EQ(other->AddArrays(Variant(values).get().array, Variant(fewer).get().array), E_FAIL);
    EXPECT_EQ(other->AddArrays(Variant(counts).get().array, Variant(counts).get().array), E_INVALIDARG);
    EXPECT_EQ(other->AddArrays(Variant(values).get().array, Variant(counts).get().array), S_OK);
    ASSERT_EQ(other->Merge(set.get()), S_OK);
    EXPECT_EQ(textOf(other), "5f x 2, 8f x 2, 5 x 5, 'a' x 1, 'A' x 4, [Ab] x 3, -7 x 0.75");
    // Merging a set into itself doubles the counts of numbers and strings. A list is appended as a
    // new entry instead, so [Ab] appears twice with count 3.
    ASSERT_EQ(other->Merge(other.get()), S_OK);
    EXPECT_EQ(textOf(other), "5f x 4, 8f x 4, 5 x 10, 'a' x 2, 'A' x 8, [Ab] x 3, -7 x 1.5, [Ab] x 3");
}

TEST_F(UniqueValuesTest, GivesStatisticsOfItsNumbers) {
    Ref<IRasterStatistics> statistics;
    VARIANT_BOOL valid = VARIANT_TRUE;
    EXPECT_EQ(set->ComputeStatistics(statistics.out()), S_FALSE);
    ASSERT_TRUE(statistics);
    check(statistics->get_IsValid(&valid));
    EXPECT_FALSE(valid);
    // Counts that are computed from a histogram's fractions are rarely exact integers.
    check(set->AddValueEx(1, 2.9999999999, &place));
    check(doubles->AddDouble(3, 1, &place));
    // NaN takes no part in the statistics. The mean is (3 * 1 + 3) / 4 = 1.5, with a weight of 4
    // and not 5.
    check(doubles->AddDouble(std::nan(""), 1, &place));
    ASSERT_EQ(set->ComputeStatistics(statistics.out()), S_OK);
    double least = 0, most = 0, mean = 0, deviation = 0;
    check(statistics->get_Minimum(&least));
    check(statistics->get_Maximum(&most));
    check(statistics->get_Mean(&mean));
    check(statistics->get_StandardDeviation(&deviation));
    EXPECT_EQ(least, 1);
    EXPECT_EQ(most, 3);
    EXPECT_NEAR(mean, 1.5, 1e-9);
    EXPECT_NEAR(deviation, 1, 1e-9);
}

TEST_F(UniqueValuesTest, IsStoredAndAddsWhatItLoads) {
    fill();
    checkPersisted(set);
    const Ref<IBlobStream> stream = newMemoryStream();
    check(set.query<IPersistStream>()->Save(stream.get(), 1));
    check(stream->Seek(0, IStream::FromStart, nullptr));
    const auto other = create<IUniqueValues4>(classes::UniqueValues);
    // This is there before loading, so 5 ends up with 1 + 5 = 6. The count 0.75 of -7 is cut to 0
    // by storing, but the value itself stays in the set.
    check(other->AddValue(5, 1, &place));
    check(other.query<IPersistStream>()->Load(stream.get()));
    EXPECT_EQ(textOf(other), "5 x 6, 5f x 1, 'a' x 1, 'A' x 4, [Ab] x 3, -7 x 0");

    const Ref<IBlobStream> old = newMemoryStream(0);
    EXPECT_EQ(set.query<IPersistStream>()->Save(old.get(), 1), E_FAIL);
    // Starts at 1, so that the 0 below really comes from GetSize and proves that the failed Save
    // wrote nothing.
    uint64_t size = 1;
    check(old->GetSize(&size));
    EXPECT_EQ(size, 0u);
}

}  // namespace
}  // namespace vexa
