// Which packings of raster files give back all values as they were, whatever the pixels. Files stay packed as they are where
// theirs is one of these; others, such as "JPEG", would change the pixels once more.
#pragma once

#include <string_view>

namespace vexa {

// By the names that IRasterDataset tells and IRasterStorageDef takes; "RLE" is that of IMAGINE files.
inline constexpr std::string_view losslessPackings[] = {"DEFLATE", "LZMA", "LZW", "PACKBITS", "RLE", "ZSTD"};

constexpr bool isLossless(std::string_view packing) {
    for (const std::string_view one : losslessPackings)
        if (one == packing) return true;
    return false;
}

}  // namespace vexa
