/*
 * Follows the chain of directories in a TIFF file and collects the positions of those that are
 * neither reduced images nor masks. Numbers finds the byte order from the first two bytes and is
 * then read in sequence, so the order of the reads is the layout of the file. A failed read shows
 * only in the stream's state, which is tested before a result is returned.
 */
#include "host/tiff_pages.h"

#include <cstdint>
#include <fstream>

namespace host {
namespace {

// Reads numbers in the byte order of the file.
class Numbers {
public:
    explicit Numbers(const std::string& path) : file_(path, std::ios::binary) {
        const int first = file_.get(), second = file_.get();
        isBig_ = first == 'M';
        if (first != second || (first != 'I' && first != 'M')) file_.setstate(std::ios::failbit);
    }
    void go(uint64_t place) { file_.seekg(static_cast<std::streamoff>(place)); }
    uint64_t readNumber(int bytes) {
        uint64_t value = 0;
        for (int i = 0; i < bytes; ++i) {
            // At the end of the file this gives 255, so a number counts only while the stream is
            // good.
            const auto byte = static_cast<uint64_t>(file_.get() & 0xFF);
            value = isBig_ ? value << 8 | byte : value | byte << 8 * i;
        }
        return value;
    }
    explicit operator bool() const { return bool(file_); }

private:
    std::ifstream file_;
    bool isBig_ = false;
};

}  // namespace

std::vector<int> pagesOf(const std::string& file) {
    constexpr int maxPages = 10000;
    constexpr uint64_t kindOfPage = 254, levelOrMask = 1 | 4;
    Numbers numbers(file);
    const uint64_t version = numbers.readNumber(2);
    if (!numbers || (version != 42 && version != 43)) return {};
    const bool isLarge = version == 43;  // BigTIFF, with 64-bit offsets
    const int place = isLarge ? 8 : 4;
    if (isLarge) numbers.readNumber(4);
    std::vector<int> pages;
    uint64_t list = numbers.readNumber(place);
    // The limit also ends a chain that leads back to itself.
    for (int number = 1; numbers && list != 0 && number <= maxPages; ++number) {
        numbers.go(list);
        const uint64_t count = numbers.readNumber(isLarge ? 8 : 2), entry = isLarge ? 20 : 12;
        uint64_t kind = 0;
        if (count > 0 && numbers.readNumber(2) == kindOfPage) {  // tags are sorted, and this one has the lowest number
            numbers.readNumber(2);
            numbers.readNumber(place);
            kind = numbers.readNumber(4);
        }
        // Skipped directories are counted too: kinds 0, 1, 0 give pages 1 and 3.
        if (!(kind & levelOrMask)) pages.push_back(number);
        numbers.go(list + (isLarge ? 8 : 2) + count * entry);
        list = numbers.readNumber(place);
    }
    return numbers ? pages : std::vector<int>();
}

}  // namespace host
