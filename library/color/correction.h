// The colour correction of one image: up to four steps, of which most images use one. It corrects planes of pixels at
// any position and resolution in the map. It is immutable once built, and the only code that corrects pixels: mosaics,
// measuring passes and tests all use it.
#pragma once

#include "color/color_model.h"
#include "color/level_map.h"
#include "color/target_surface.h"
#include "platform/raster_core/plane_correction.h"

#include <memory>
#include <optional>

namespace vexa {

// The target colours that all images of a mosaic share.
struct TargetColors {
    TargetSurface surface;
    ValueRange range{};   // of corrected values
    double contrast = 0;  // strength of the local contrast; 0: the default of 0.5 once addsContrast is set
    bool addsContrast = false;
    std::vector<int32_t> sigmoid;  // a level for each whole number of the range, from the lowest on; empty: levels stay
    bool isLinear = false;         // linear, by mean and deviation, instead of by a gamma
};

class Correction final : public PlaneCorrection {
public:
    std::vector<std::optional<double>> noData;  // NoData value of each band
    int32_t opacity = 0;                        // number of the alpha band, which isn't corrected; 0: none
    std::optional<LevelMap> preStretch, balance;
    std::optional<LocalSurface> localSurface;
    // Range of an image that was added later and is brighter or darker than the mosaic.
    std::optional<ValueRange> ownRange;
    std::optional<ColorModel> model;
    std::shared_ptr<const TargetColors> target;  // used by `localSurface` and `model`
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
