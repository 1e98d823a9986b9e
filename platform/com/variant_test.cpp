/*
 * Tests conversions between value types, arrays with bounds and wide elements, and the way of
 * values through a stream. Conversions run from a table; the other tests build arrays by hand,
 * some over local memory that the array doesn't own, to see who copies what. The stream tests
 * write into memory, go back to the start and read with a second object.
 */
#include "platform/com/variant.h"

#include "platform/core/stream.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Pointers must not compile, or they would be converted to True.
static_assert(!std::is_constructible_v<Variant, void*> && !std::is_constructible_v<Variant, IUnknown*>);

// Halves go to the even neighbour: 2.5 gives 2, 3.5 gives 4. The literal 9223372036854775807.0 is
// really 2^63, one more than VT_I8 holds. "7.038531e-26" is a text whose float must be read
// directly, not by way of a double.
TEST(Variant, Converts) {
    struct {
        Variant from;
        VARTYPE to;
        HRESULT result;
        // Empty for the failing cases, since a failed conversion must leave its target untouched.
        Variant value;
    } cases[] = {
        {int32_t{42}, VT_BSTR, S_OK, "42"},
        {"42", VT_I4, S_OK, int32_t{42}},
        {" -1.5e3 ", VT_R8, S_OK, -1500.0},
        {"1.5x", VT_R8, DISP_E_TYPEMISMATCH, {}},
        {2.5, VT_I4, S_OK, int32_t{2}},
        {3.5, VT_I4, S_OK, int32_t{4}},
        {-2.5, VT_I2, S_OK, int16_t{-2}},
        {300.0, VT_UI1, DISP_E_OVERFLOW, {}},
        {-1.0, VT_UI4, DISP_E_OVERFLOW, {}},
        {std::numeric_limits<double>::quiet_NaN(), VT_I8, DISP_E_OVERFLOW, {}},
        {UINT64_MAX, VT_I8, DISP_E_OVERFLOW, {}},
        {UINT64_MAX, VT_BSTR, S_OK, "18446744073709551615"},
        {"18446744073709551615", VT_UI8, S_OK, UINT64_MAX},
        {9223372036854775807.0, VT_I8, DISP_E_OVERFLOW, {}},
        {0.1, VT_BSTR, S_OK, "0.1"},
        {0.1f, VT_BSTR, S_OK, "0.1"},
        {"7.038531e-26", VT_R4, S_OK, 0x1.5c87fap-84f},
        {1e39, VT_R4, DISP_E_OVERFLOW, {}},
        {"1e39", VT_R4, DISP_E_OVERFLOW, {}},
        {true, VT_I4, S_OK, int32_t{-1}},
        {true, VT_BSTR, S_OK, "True"},
        {"TRUE", VT_BOOL, S_OK, true},
        {0.25, VT_BOOL, S_OK, true},
        {Variant(), VT_I4, S_OK, int32_t{0}},
        {std::vector<int32_t>{1}, VT_I4, DISP_E_TYPEMISMATCH, {}},
    };
    for (const auto& [from, to, result, value] : cases) {
        VARIANT converted;
        EXPECT_EQ(VariantChangeType(&converted, &from.get(), to), result) << "type " << from.type() << " to " << to;
        // Takes over `converted`, so that a text in it is freed after the comparison.
        Variant owner;
        *owner.out() = converted;
        EXPECT_TRUE(owner == value) << "type " << from.type() << " to " << to;
    }
}

TEST(SafeArray, KeepsWhatItHolds) {
    // 2 columns by 3 rows: the first dimension varies fastest.
    const SAFEARRAYBOUND bounds[] = {{2, 1}, {3, -1}};
    SafeArray array(SafeArrayCreate(VT_BSTR, 2, bounds));
    ASSERT_TRUE(array);
    // The first index runs from 1 to 2 and the second from -1 to 1, so 3 is just outside.
    const int32_t place[] = {2, 0}, outside[] = {3, 0};
    const Bstr text("cell");
    EXPECT_EQ(SafeArrayPutElement(array.get(), place, text), S_OK);
    EXPECT_EQ(SafeArrayPutElement(array.get(), outside, text), DISP_E_BADINDEX);
    // Column 2 is offset 1 and row 0 is offset 1, with 2 cells to a row: 1 + 1 * 2 = 3.
    EXPECT_EQ(bstrToUtf8(static_cast<BSTR*>(array.get()->data)[3]), "cell");
    int32_t lower = 0, upper = 0;
    EXPECT_EQ(SafeArrayGetLBound(array.get(), 2, &lower), S_OK);
    // Dimensions are numbered from 1. The second has 3 places from -1 on, so it ends at -1 + 3 - 1
    // = 1.
    EXPECT_EQ(SafeArrayGetUBound(array.get(), 2, &upper), S_OK);
    EXPECT_EQ(std::pair(lower, upper), std::pair(-1, 1));
    EXPECT_EQ(SafeArrayGetLBound(array.get(), 3, &lower), DISP_E_BADINDEX);

    SAFEARRAY* copy = nullptr;
    ASSERT_EQ(SafeArrayCopy(array.get(), &copy), S_OK);
    const SafeArray owner(copy);
    Bstr read;
    EXPECT_EQ(SafeArrayGetElement(copy, place, read.out()), S_OK);
    EXPECT_EQ(read.str(), "cell");
    EXPECT_EQ(SafeArrayCreateVector(VT_EMPTY, 0, 1), nullptr);
}

TEST(SafeArray, PutsElementsOfAnySize) {
    std::array<double, 3> pixels[2] = {}, pixel = {1, 2, 3};  // three values for each pixel
    const SAFEARRAYBOUND bound{2, 0};
    // The element size is 24 bytes although one VT_R8 has 8. Putting an element must copy all 24,
    // or only the first of the three numbers would arrive.
    const SafeArray view(newArrayHeader(VT_R8, sizeof pixel, 1, &bound, pixels));
    const int32_t second = 1;
    EXPECT_EQ(SafeArrayPutElement(view.get(), &second, &pixel), S_OK);
    EXPECT_EQ(pixels[1], pixel);
}

TEST(Variant, ReadsArraysThatBelongToOthers) {
    double pixels[] = {1, 2.5, 3};
    SAFEARRAY view{
        .dimensions = 1, .features = FADF_STATIC, .elementSize = 8, .type = VT_R8, .data = pixels, .bounds = {{3, 0}}};
    SAFEARRAY* array = &view;
    VARIANT value;
    value.vt = VT_BYREF | VT_ARRAY | VT_R8;
    value.arrayRef = &array;
    EXPECT_EQ(countOf(value), 3u);
    EXPECT_EQ(elementOf(value, 1).as<double>(), 2.5);
    // Assigned through out(), the value stays a reference to `view`; the constructor used for
    // `copy` below would copy the numbers.
    Variant pointing;
    *pointing.out() = value;
    EXPECT_EQ(pointing.list<double>(), (std::vector<double>{1, 2.5, 3}));
    const Variant copy(value);
    // Changing the original shows that `copy` has its own memory.
    pixels[0] = 9;
    EXPECT_EQ(copy.list<double>(), (std::vector<double>{1, 2.5, 3}));
    // Another element type is converted one by one, with 2.5 rounded to 2.
    EXPECT_EQ(copy.list<int32_t>(), (std::vector<int32_t>{1, 2, 3}));
    EXPECT_THROW(elementOf(value, 3), Failure);
}

TEST(Variant, SurvivesAStream) {
    SafeArray mixed(SafeArrayCreateVector(VT_VARIANT, 2, 2));
    // detach() hands the value to the array, which frees it with its other elements.
    static_cast<VARIANT*>(mixed.get()->data)[0] = Variant("inner").detach();
    static_cast<VARIANT*>(mixed.get()->data)[1] = Variant(std::vector<int16_t>{-1, 7}).detach();
    // 1 << 63 doesn't fit a signed 64-bit integer, and the text has a letter outside ASCII, so
    // that a loss in either would show.
    const Variant values[] = {
        {}, true, int8_t{-3}, uint64_t{1} << 63, 1.5f, "t\xC3\xA9xt", std::vector<double>{0.5, 2}, std::move(mixed)};
    const Ref<IBlobStream> memory = newMemoryStream();
    StreamWriter out(memory.get());
    for (const Variant& value : values) out.variant(value);
    memory->Seek(0, IStream::FromStart, nullptr);
    StreamReader in(memory.get());
    for (const Variant& value : values) EXPECT_TRUE(in.variant() == value) << value.type();
}

TEST(Variant, IsNotReadFromAStreamAsAnotherVariant) {
    const Ref<IBlobStream> memory = newMemoryStream();
    StreamWriter out(memory.get());
    // Writes by hand a type that says "a VARIANT follows", and then a complete value. The reader
    // must refuse it instead of unpacking the inner 7.
    out.put(VARTYPE{VT_VARIANT});
    out.variant(Variant(int32_t{7}));
    memory->Seek(0, IStream::FromStart, nullptr);
    EXPECT_THROW(StreamReader(memory.get()).variant(), Failure);
}

TEST(Variant, StoresNoArrayThatWouldReadBackAsAnother) {
    std::array<double, 3> pixels[2] = {};  // three values for each pixel
    const SAFEARRAYBOUND bound{2, 0};
    // The type promises 8 bytes for each element, but these have 24. Stored by type and count, 2
    // of the 6 numbers would come back, so the writer must refuse.
    const Variant value(SafeArray(newArrayHeader(VT_R8, sizeof pixels[0], 1, &bound, pixels)));
    EXPECT_THROW(StreamWriter(newMemoryStream().get()).variant(value), Failure);
}

}  // namespace
}  // namespace vexa
