/*
 * Checks the building blocks of pixel kernels against simple models: masks against lists of flags,
 * and types, rounding, NoData and conversion against tables of expected results. Many cases sit at
 * limits, such as halves, the ends of a type's range, infinity and not-a-number. Buffers belong to
 * the tests, and masks and planes are views into them, so the vectors have to outlive the views
 * and keep their size.
 */
#include "platform/raster_core/convert.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/nodata.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace vexa {
namespace {

// A mask together with a list of the expected bits.
struct Bits {
    // Allocates one byte more than the mask needs. As it starts as 0xA5 and isn't part of the
    // mask, a write behind the end changes it.
    explicit Bits(size_t count, unsigned seed, unsigned oneIn = 2)
        : bytes(BitMask::bytesFor(count) + 1, 0xA5), mask(bytes.data(), count) {
        std::minstd_rand random(seed);
        for (size_t i = 0; i < count; ++i) {
            // A bit is 0 about once in `oneIn` times: 2 gives an even mixture, 1000 an almost full
            // mask. The same count and seed always give the same bits.
            list.push_back(random() / 64 % oneIn != 0);
            mask.put(i, list.back());
        }
    }
    // Has to be declared before `mask`, because members are initialized in this order and the mask
    // takes its address.
    std::vector<uint8_t> bytes;
    BitMask mask;
    std::vector<bool> list;
};

TEST(BitMask, DoesWhatAListOfFlagsDoes) {
    // Running through all sizes up to 199 covers masks that end at any bit of a byte.
    for (size_t count = 1; count < 200; ++count) {
        // Each third size is nearly full, which produces long runs and often the case that all
        // pixels are valid.
        const Bits a(count, 1 + static_cast<unsigned>(count), count % 3 == 0 ? 1000 : 2), b(count, 77);
        const auto valid = static_cast<size_t>(std::count(a.list.begin(), a.list.end(), true));
        EXPECT_EQ(a.mask.countValid(), valid);
        EXPECT_EQ(a.mask.anyValid(), valid > 0);
        EXPECT_EQ(a.mask.allValid(), valid == count);
        for (size_t from = 0; from < count; from += 7) {
            // Works out the expected position by plain steps. It ends at `count` if there is no
            // valid pixel left, which nextValid must return too.
            size_t next = from;
            while (next < count && !a.list[next]) ++next;
            EXPECT_EQ(a.mask.nextValid(from), next);
            const size_t end = std::min(from + 3, count);
            // A search with a limit returns the limit when it finds nothing before it.
            EXPECT_EQ(a.mask.nextValid(from, end), std::min(next, end));
            for (next = from; next < count && a.list[next];) ++next;
            EXPECT_EQ(a.mask.nextInvalid(from), next);
        }
        // These have the count and seed of `b`, so they start as copies of its bits, and the
        // checks below can use b.list for what was there before.
        Bits common(count, 77), either(count, 77), copied(count, 77);
        common.mask.keepCommon(a.mask);
        either.mask.add(a.mask);
        // The two offsets usually differ within a byte, so the copy must shift bits. For 100 bits,
        // it takes 33 to 99 to the places 20 to 86, bits 87 to 99 keep their old values, and the
        // fill then sets 0 to 9.
        const size_t from = count / 3, to = count / 5, length = count - from;
        copied.mask.copy(to, a.mask, from, length);
        copied.mask.fill(0, to / 2, true);
        std::vector<uint8_t> bytes(length);
        // Writes 7 for a valid pixel and 0 for others, beginning at a position that needn't be at
        // the start of a byte.
        maskToBytes(a.mask, from, length, bytes.data(), 7);
        for (size_t i = 0; i < length; ++i) EXPECT_EQ(bytes[i], a.list[from + i] ? 7 : 0) << count << " " << i;
        for (size_t i = 0; i < count; ++i) {
            EXPECT_EQ(common.mask.isValid(i), a.list[i] && b.list[i]);
            EXPECT_EQ(either.mask.isValid(i), a.list[i] || b.list[i]);
            const bool inCopy = i >= to && i < to + length;
            EXPECT_EQ(copied.mask.isValid(i), i < to / 2 ? true
                                              : inCopy   ? a.list[i - to + from]
                                                         : b.list[i])
                << count << " " << i;
        }
        EXPECT_EQ(copied.bytes.back(), 0xA5) << "written behind the end";
    }
}

TEST(PixelType, HoldsBoth) {
    struct {
        // PT_U8 and PT_S8 together span -128 to 255, so they need PT_S16. No integer type has room
        // for both PT_U32 and PT_S16, and PT_F32 is exact only up to 2^24, which leaves PT_F64.
        rstPixelType a, b, both;
    } cases[] = {{PT_U8, PT_U8, PT_U8},     {PT_U8, PT_S8, PT_S16},   {PT_U16, PT_S16, PT_S32},
                 {PT_U32, PT_S16, PT_F64},  {PT_U16, PT_F32, PT_F32}, {PT_S32, PT_F32, PT_F64},
                 {PT_U1, PT_S8, PT_S8},     {PT_U4, PT_U1, PT_U4},    {PT_U8, PT_CS16, PT_CS16},
                 {PT_F32, PT_CS16, PT_CF32}};
    for (const auto& [a, b, both] : cases) {
        EXPECT_EQ(typeHolding(a, b), both) << a << " " << b;
        // The result mustn't depend on the order of the arguments.
        EXPECT_EQ(typeHolding(b, a), both);
    }
    struct {
        // 65535 would fit in PT_U16, but the negative values of PT_S16 wouldn't, hence PT_S32. 0.1
        // changes when it is stored as a 32-bit float, so PT_F32 has to grow to PT_F64.
        rstPixelType type;
        double value;
        rstPixelType holding;
    } values[] = {{PT_U8, 255, PT_U8},     {PT_U8, 256, PT_U16}, {PT_U8, -1, PT_S16},
                  {PT_S16, 65535, PT_S32}, {PT_U8, 0.5, PT_F32}, {PT_F32, 0.1, PT_F64}};
    for (const auto& [type, value, holding] : values)
        EXPECT_EQ(typeHolding(type, value), holding) << type << " " << value;
    // 0x0309 means 3 elements of type 9, which has 4 bytes: 3 * 4 = 12.
    EXPECT_EQ(bytesPerPixel(0x0309), 12);
    EXPECT_FALSE(isPixelType(-1) || isPixelType(23) || isPixelType(64));
    EXPECT_THROW(bytesPerPixel(23), Failure);
}

// Halves tell the three ways of rounding apart: -2.5 becomes -3 away from zero, -2 upwards and -2
// when the fraction is cut, while 2.5 gives 3, 3 and 2. Integers stop at the ends of their range,
// and not-a-number becomes 0.
TEST(Stored, RoundsAndSaturates) {
    constexpr double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();
    struct {
        double value;
        int nearest, halfUp, cut;
    } cases[] = {{2.5, 3, 3, 2},
                 {-2.5, -3, -2, -2},
                 {-0.4, 0, 0, 0},
                 {-5, -5, -5, -5},
                 {1e9, 32767, 32767, 32767},
                 {-inf, -32768, -32768, -32768},
                 {nan, 0, 0, 0},
                 {-32768.4, -32768, -32768, -32768},
                 {32766.6, 32767, 32767, 32766}};
    for (const auto& [value, nearest, halfUp, cut] : cases) {
        EXPECT_EQ(pixelValue<int16_t>(value), nearest) << value;
        EXPECT_EQ((pixelValue<int16_t, Rounding::halfUp>(value)), halfUp) << value;
        EXPECT_EQ((pixelValue<int16_t, Rounding::cut>(value)), cut) << value;
    }
    EXPECT_EQ(pixelValue<uint32_t>(4294967295.0), 4294967295u);
    // The source type matters as well: a float beyond the range and a negative integer for an
    // unsigned type must both stop at the nearest end.
    EXPECT_EQ(pixelValue<int32_t>(4e9f), 2147483647);
    EXPECT_EQ(pixelValue<uint8_t>(int32_t{-3}), 0);
    // Unlike integers, a float that is too small for the value turns to infinity.
    EXPECT_EQ(pixelValue<float>(1e300), std::numeric_limits<float>::infinity());
}

TEST(PlaneView, WalksValidPixelsOfEveryType) {
    for (rstPixelType type = PT_U1; type <= PT_CS32; ++type) {
        // 253 pixels aren't a multiple of 8, so the last byte of the mask is only partly used.
        const size_t count = 23 * 11, bytes = static_cast<size_t>(bytesPerPixel(type));
        std::vector<uint8_t> pixels(count * bytes);
        Bits bits(count, 5, 9);
        const Plane plane{pixels.data(), bits.mask, 23, 11, type};
        // The sum of the positions reveals runs that have the right length but lie in the wrong
        // place, which the count alone wouldn't.
        size_t seen = 0, places = 0;
        visitPlane(plane, [&](auto view) {
            view.forEachValid([&](auto& value) {
                value = 1;
                ++seen;
            });
            view.mask.forEachRun(true, 0, count, [&](size_t first, size_t end) {
                for (size_t i = first; i < end; ++i) places += i;
            });
            // The pixels start as 0 and only valid ones are set to 1, so anything written to an
            // invalid one shows here.
            for (size_t i = 0; i < count; ++i) EXPECT_EQ(view.pixels[i * view.elements] != 0, bits.list[i]) << type;
        });
        size_t expected = 0;
        for (size_t i = 0; i < count; ++i) expected += bits.list[i] ? i : 0;
        EXPECT_EQ(places, expected);
        // The kernel is called for each element, thus twice for a complex pixel.
        EXPECT_EQ(seen, bits.mask.countValid() * (isComplex(type) ? 2 : 1));
    }
    // Byte vectors are refused by their type before any pixel is touched, so the plane needs no
    // memory.
    const Plane opaque{nullptr, {}, 0, 0, PT_BYTES_FIRST};
    EXPECT_THROW(visitPlane(opaque, [](auto) {}), Failure);
}

// Starts with a single row of valid pixels and returns how many of them maskNoData made invalid.
template<class T> size_t maskedOf(std::vector<T> values, rstPixelType type, double noData) {
    std::vector<uint8_t> bytes(BitMask::bytesFor(values.size()), 0xFF);
    const Plane plane{values.data(), BitMask(bytes.data(), values.size()), static_cast<int32_t>(values.size()), 1,
                      type};
    maskNoData(plane, noData);
    return values.size() - plane.mask.countValid();
}

TEST(NoData, MarksWhatEqualsIt) {
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();
    std::vector<uint8_t> counted(1000);
    for (size_t i = 0; i < counted.size(); ++i) counted[i] = static_cast<uint8_t>(i % 11);
    // 10 occurs at 10, 21 and so on up to 989, which makes 90 places.
    EXPECT_EQ(maskedOf(counted, PT_U8, 10), 90u);
    EXPECT_EQ(maskedOf(counted, PT_U8, 266), 0u);  // 266 must not overflow to 10
    EXPECT_EQ(maskedOf(counted, PT_U8, 9.5), 0u);
    // The pixel holds 0.1 rounded to 32 bits, which isn't equal to the double 0.1, but has to
    // match it. The not-a-number beside it must not.
    EXPECT_EQ(maskedOf(std::vector<float>{0.1f, 1, static_cast<float>(nan)}, PT_F32, 0.1), 1u);
    // Not-a-number is unequal even to itself, so a plain comparison would miss it.
    EXPECT_EQ(maskedOf(std::vector<float>{0.1f, 1, static_cast<float>(nan)}, PT_F32, nan), 1u);
    EXPECT_EQ(maskedOf(std::vector<float>{-3.4028235e38f, 1}, PT_F32, -3.4028234663852886e38), 1u);
    // This shortened number lies slightly beyond the largest float, and must still find that
    // float.
    EXPECT_EQ(maskedOf(std::vector<float>{-3.4028235e38f, 1}, PT_F32, -3.4028235e38), 1u);
    // -1e300 would become minus infinity as a float, which must not make it match a pixel that is
    // infinite.
    EXPECT_EQ(maskedOf(std::vector<float>{-std::numeric_limits<float>::infinity(), 1}, PT_F32, -1e300), 0u);
    EXPECT_EQ(maskedOf(std::vector<double>{-3.4028234663852886e38, -3.4028235e38, 1}, PT_F64, -3.4028235e38), 2u)
        << "the value of 32 bits that the header gives with fewer digits";
    // As a 32-bit float, 1e-50 would become 0 and hide real zeros.
    EXPECT_EQ(maskedOf(std::vector<double>{0, 1e-50, 1}, PT_F64, 1e-50), 1u) << "0 isn't near";
    std::vector<float> holes(100, 1.0f);
    holes[5] = holes[70] = static_cast<float>(nan);
    EXPECT_EQ(maskedOf(holes, PT_F32, nan), 2u);
    EXPECT_EQ(maskedOf(std::vector<int16_t>{-9999, 0}, PT_S16, -9999), 1u);
    // An array gives each band its own value by an index from 0, a single number applies to
    // whichever band is asked for, and an empty variant means there is none.
    EXPECT_EQ(noDataOf(Variant(std::vector<double>{1, 2}).get(), 1), 2.0);
    EXPECT_EQ(noDataOf(Variant(3).get(), 5), 3.0);
    EXPECT_FALSE(noDataOf(Variant().get(), 0));
}

TEST(Convert, GoesBetweenAllTypes) {
    std::vector<double> values{-40000, -1.5, 0, 0.4, 254.5, 70000, 5e9};
    for (rstPixelType type = PT_U1; type <= PT_F64; ++type) {
        // 8 bytes for each value are enough for the widest type here, PT_F64. The mask byte has
        // holes among the 7 pixels and its unused last bit is 0, so the copy can be compared as a
        // whole byte.
        std::vector<uint8_t> there(values.size() * 8), mask(1, 0xB4), back(1), other(1);
        const int32_t width = static_cast<int32_t>(values.size());
        const Plane source{values.data(), BitMask(mask.data(), values.size()), width, 1, PT_F64};
        const Plane target{there.data(), BitMask(back.data(), values.size()), width, 1, type};
        convertPlane(source, target);
        EXPECT_EQ(back[0], 0xB4);
        std::vector<double> again(values.size());
        convertPlane(target, {again.data(), BitMask(other.data(), values.size()), width, 1, PT_F64});
        const ValueRange range = rangeOf(type);
        for (size_t i = 0; i < values.size(); ++i) {
            // Integers round halves away from zero and then saturate: for PT_U8, 254.5 gives 255,
            // -1.5 gives 0 and 70000 gives 255. The loop includes the holes, so values under
            // invalid pixels must be converted too.
            const double near = isInteger(type)  ? std::clamp(std::round(values[i]), range.minimum, range.maximum)
                                : type == PT_F32 ? static_cast<float>(values[i])
                                                 : values[i];
            EXPECT_EQ(again[i], near) << type;
        }
    }
    std::vector<float> unknown(100, 7);
    unknown[70] = std::numeric_limits<float>::quiet_NaN();
    std::vector<uint8_t> bytes(100), before(13, 0xFF), after(13);
    const Plane whole{bytes.data(), BitMask(after.data(), 100), 100, 1, PT_U8};
    convertPlane({unknown.data(), BitMask(before.data(), 100), 100, 1, PT_F32}, whole);
    // Position 70 was valid before, but a byte can't express not-a-number, so the conversion has
    // to clear that one bit.
    EXPECT_EQ(whole.mask.countValid(), 99u);
    EXPECT_FALSE(whole.mask.isValid(70)) << "there is no number for it";
    int16_t real[] = {3, -4};
    // The 7s show that both components are written: a real number must get an imaginary part of 0.
    float complex[] = {7, 7, 7, 7};
    // The first pixel has the highest bit of a byte, so 0xC0 marks these two as valid.
    uint8_t both = 0xC0, too = 0;
    convertPlane({real, BitMask(&both, 2), 2, 1, PT_S16}, {complex, BitMask(&too, 2), 2, 1, PT_CF32});
    EXPECT_EQ(std::vector(complex, complex + 4), (std::vector<float>{3, 0, -4, 0}));
}

}  // namespace
}  // namespace vexa
