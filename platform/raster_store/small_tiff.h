// TIFFs as bytes, made as fast as their pixels are copied: for thousands of small ones that lie on one map. What the map is
// called takes most of a small file's time, so it is asked for once.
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

class SmallTiffs {
public:
    // What the descriptions tell stands in each file.
    explicit SmallTiffs(const SpatialReference& reference, const std::vector<Description>& descriptions = {});

    // Bands of one type, of whole bytes and one number a pixel; together below 4 GB. Without a NoData value a mask tells of
    // invalid pixels. `metadata`, in place of the descriptions, is that of GDAL: XML.
    std::string bytes(const std::array<double, 6>& transform, std::span<const Plane> planes,
                      const std::optional<double>& noData = {}, const std::string& metadata = {}) const;
    const std::string& companion() const { return companion_; }  // what of the reference stands beside each file

private:
    std::vector<uint16_t> keys_;
    std::vector<double> numbers_;
    std::string texts_, metadata_, companion_;
};

}  // namespace vexa
