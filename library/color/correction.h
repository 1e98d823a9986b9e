// What is done to the colours of one image: up to four steps, of which most images have one. It works on planes that lie
// anywhere in the map, at any size, and is read-only once it is made: mosaics, passes over images and tests use this one
// value, and nothing else ever corrects a pixel.
#pragma once

#include "color/color_model.h"
#include "color/level_map.h"
#include "color/target_surface.h"
#include "platform/raster_core/plane_correction.h"

#include <memory>
#include <optional>

namespace vexa {

// What all images of a mosaic share.
struct TargetColors {
    TargetSurface surface;
    ValueRange range{};   // of corrected values
    double contrast = 0;  // how much of the local differences comes back; 0: half, once it is on
    bool addsContrast = false;
    std::vector<int32_t> sigmoid;  // for each whole number of the range, from the lowest on; none: as they are
    bool isLinear = false;         // by mean and deviation, not by a power
};

class Correction final : public PlaneCorrection {
public:
    std::vector<std::optional<double>> noData;  // of the image's bands
    int32_t opacity = 0;  // the band that tells how opaque pixels are, which is no colour; 0: none does
    std::optional<LevelMap> preStretch, balance;
    std::optional<LocalSurface> local;
    std::optional<ValueRange> ownRange;  // of an image that joined others and is brighter or darker than these
    std::optional<ColorModel> model;
    std::shared_ptr<const TargetColors> target;  // for the two above
    std::optional<LevelMap> match;

    void apply(int32_t first, const GridGeometry& cells, const SpatialReference& reference,
               std::span<const Plane> planes) const override;

private:
    void followSurface(int32_t first, const GridGeometry& cells, const SpatialReference& reference,
                       std::span<const Plane> planes) const;
    std::optional<double> noDataOf(int32_t band) const {
        return band < static_cast<int32_t>(noData.size()) ? noData[static_cast<size_t>(band)] : std::nullopt;
    }
};

}  // namespace vexa
