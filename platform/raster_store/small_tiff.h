// Encodes TIFF files in memory, about as fast as their pixels are copied: for thousands of small files with one spatial
// reference. Encoding the reference takes most of the time of a small file, so it is done once.
//
//     const SmallTiffs tiffs(reference);
//     const std::string bytes = tiffs.bytes(transform, planes);
#pragma once

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/plane_view.h"
#include "platform/raster_store/descriptions.h"

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vexa {

inline bool isUpright(const std::array<double, 6>& transform) {
    return transform[1] > 0 && transform[2] == 0 && transform[4] == 0 && transform[5] < 0;
}

// A spatial reference as GeoTIFF writes it. LAS files have the same lists.
struct GeoKeys {
    std::vector<uint16_t> codes;
    std::vector<double> numbers;
    std::string texts;
};
SpatialReference referenceOf(const GeoKeys& keys);  // unknown if they tell none

class SmallTiffs {
public:
    // `descriptions` are written into each file.
    explicit SmallTiffs(const SpatialReference& reference, const std::vector<Description>& descriptions = {});
    explicit SmallTiffs(GeoKeys keys) : keys_(std::move(keys)) {}

    // All bands have the same real type of at least 8 bits, and together less than 4 GB. Without a NoData value,
    // invalid pixels are marked by a mask. `metadata` replaces the descriptions; it is XML as GDAL writes it.
    std::string bytes(const std::array<double, 6>& transform, std::span<const Plane> planes,
                      const std::optional<double>& noData = {}, const std::string& metadata = {}) const;
    const std::string& companion() const { return companion_; }  // a .aux.xml for each file, if the reference needs one

private:
    GeoKeys keys_;
    std::string metadata_, companion_;
};

}  // namespace vexa
