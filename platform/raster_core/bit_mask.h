// The validity mask of a plane: one bit for each pixel, set for valid ones, with the first pixel in the highest bit of
// the first byte. BitMask is a view of bits that belong to a block. It processes 64 pixels at a time where possible;
// bits after the last pixel are ignored.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace vexa {

class BitMask {
public:
    BitMask() = default;
    BitMask(uint8_t* bits, size_t count) : bits_(bits), count_(count) {}

    static constexpr size_t bytesFor(size_t pixels) { return (pixels + 7) / 8; }

    size_t size() const { return count_; }
    uint8_t* data() const { return bits_; }

    bool isValid(size_t i) const { return (bits_[i >> 3] >> (7 - (i & 7))) & 1; }
    void set(size_t i) const { bits_[i >> 3] |= static_cast<uint8_t>(0x80 >> (i & 7)); }
    void clear(size_t i) const { bits_[i >> 3] &= static_cast<uint8_t>(~(0x80 >> (i & 7))); }
    void put(size_t i, bool valid) const { valid ? set(i) : clear(i); }

    // The bits of 64 pixels, the first in the highest bit. `start` must be a multiple of 64. Pixels after the end are
    // invalid.
    uint64_t word(size_t start) const {
        uint64_t word = 0;
        if (start + 64 <= count_) {
            std::memcpy(&word, bits_ + (start >> 3), 8);
            return __builtin_bswap64(word);
        }
        const size_t left = count_ - start;
        std::memcpy(&word, bits_ + (start >> 3), bytesFor(left));
        return __builtin_bswap64(word) & (~uint64_t{0} << (64 - left));
    }
    // Like `word`, but from any pixel on. The bits of pixels after the end are undefined.
    uint64_t wordFrom(size_t start) const {
        const size_t shift = start & 7, byte = start >> 3, left = bytesFor(count_) - byte;
        uint64_t word = 0;
        if (left > 8) {
            std::memcpy(&word, bits_ + byte, 8);
            return __builtin_bswap64(word) << shift | bits_[byte + 8] >> (8 - shift);
        }
        std::memcpy(&word, bits_ + byte, left);
        return __builtin_bswap64(word) << shift;
    }
    // Stores the bits of 64 pixels. After the last pixel, only the spare bits of the last byte are written.
    void putWord(size_t first, uint64_t word) const {
        word = __builtin_bswap64(word);
        std::memcpy(bits_ + (first >> 3), &word, first + 64 <= count_ ? 8 : bytesFor(count_ - first));
    }

    void setAll() const { std::memset(bits_, 0xFF, bytesFor(count_)); }
    void clearAll() const { std::memset(bits_, 0, bytesFor(count_)); }

    size_t countValid() const;
    bool anyValid() const {
        for (size_t i = 0; i < count_; i += 64)
            if (word(i)) return true;
        return false;
    }
    bool allValid() const {
        const size_t whole = count_ / 8;
        // All bytes are 0xFF when the first one is, and each equals the next.
        if (whole > 0 && (bits_[0] != 0xFF || std::memcmp(bits_, bits_ + 1, whole - 1) != 0)) return false;
        return count_ % 8 == 0 || (bits_[whole] | 0xFF >> count_ % 8) == 0xFF;
    }
    // The first valid pixel in the range from `i` to `end`, without `end` itself; `end` when there is none. Without the
    // parameter `end`, the search goes up to the last pixel.
    size_t nextValid(size_t i, size_t end) const { return nextBit(i, end, 0); }
    size_t nextInvalid(size_t i, size_t end) const { return nextBit(i, end, ~uint64_t{0}); }
    size_t nextValid(size_t i) const { return nextBit(i, count_, 0); }
    size_t nextInvalid(size_t i) const { return nextBit(i, count_, ~uint64_t{0}); }

    // Calls work(first, end) for each run of valid pixels, or of invalid ones, between `begin` and `end`.
    template<class Work> void forEachRun(bool valid, size_t begin, size_t end, Work&& work) const {
        const uint64_t flip = valid ? 0 : ~uint64_t{0};
        for (size_t i = nextBit(begin, end, flip); i < end;) {
            const size_t stop = nextBit(i, end, ~flip);
            work(i, stop);
            i = nextBit(stop, end, flip);
        }
    }

    // Keeps pixels valid that are valid in both masks, which have the same size.
    void keepCommon(const BitMask& other) const {
        combine(other, [](uint64_t a, uint64_t b) { return a & b; });
    }
    // Makes pixels valid that are valid in either mask.
    void add(const BitMask& other) const {
        combine(other, [](uint64_t a, uint64_t b) { return a | b; });
    }

    // Copies `count` bits from pixel `from` of another mask to pixel `to`. The memory must not overlap.
    void copy(size_t to, const BitMask& source, size_t from, size_t count) const;
    void fill(size_t start, size_t count, bool valid) const;

private:
    size_t nextBit(size_t i, size_t end, uint64_t flip) const {
        while (i < end) {
            const uint64_t word = (this->word(i & ~size_t{63}) ^ flip) << (i & 63);
            if (word) {
                i += static_cast<size_t>(std::countl_zero(word));
                return i < end ? i : end;
            }
            i = (i & ~size_t{63}) + 64;
            uint64_t bits;
            while (i + 64 <= end && (std::memcpy(&bits, bits_ + (i >> 3), 8), bits == flip)) i += 64;
        }
        return end;
    }
    template<class Op> void combine(const BitMask& other, Op op) const {
        for (size_t i = 0; i < count_; i += 64) putWord(i, op(word(i), other.word(i)));
    }

    uint8_t* bits_ = nullptr;
    size_t count_ = 0;
};

}  // namespace vexa
