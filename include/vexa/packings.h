// The lossless compression types of raster files. A file that is written anew keeps its compression if it is one of
// these; others, such as "JPEG", would change the pixels once more.
#pragma once

#include <string_view>

namespace vexa {

// Named as in IRasterDataset and IRasterStorageDef; "RLE" is that of .img files.
inline constexpr std::string_view losslessPackings[] = {"DEFLATE", "LZMA", "LZW", "PACKBITS", "RLE", "ZSTD"};

constexpr bool isLossless(std::string_view packing) {
    for (const std::string_view one : losslessPackings)
        if (one == packing) return true;
    return false;
}

}  // namespace vexa
