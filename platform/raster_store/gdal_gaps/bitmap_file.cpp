#include "platform/raster_store/gdal_gaps/bitmap_file.h"

#include <array>
#include <fstream>

namespace vexa {

bool sharesBytes(const std::string& bitmap) {
    std::array<char, 30> start{};
    if (!std::ifstream(bitmap, std::ios::binary).read(start.data(), start.size())) return false;
    const size_t bits = start[14] == 12 ? 24 : 28;  // the oldest kind of header has columns and rows of two bytes each
    return start[bits] < 8;
}

}  // namespace vexa
