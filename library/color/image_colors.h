// The properties of each image and of the whole mosaic that a colour correction needs. An image takes some 400 bytes,
// so that a million of them fit into memory.
#pragma once

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/pixel_type.h"
#include "platform/raster_store/raster_info.h"
#include "statistics/band_statistics.h"

#include <cmath>
#include <vector>

namespace vexa {

struct BandColors {
    double minimum = 0, maximum = 0, mean = 0, deviation = 0;
};

struct ImageColors {
    int64_t id = 0;  // row in the catalog; without a catalog, images are numbered from 1
    Box2 extent;     // in the mosaic's reference
    std::vector<BandColors> bands;
    int32_t group = -1;     // index in MosaicColors::groups; -1: none
    int32_t camera = 0;     // index of the camera model: exposures are comparable within one model only
    double exposure = NAN;  // logarithm of the light that the sensor received; not-a-number if unknown
    double time = NAN;      // of its acquisition, in days; not-a-number if unknown
};

struct MosaicColors {
    SpatialReference reference;
    Box2 extent;  // of all images
    rstPixelType type = PT_U8;
    double cellSize = 0;  // resolution at which images are measured; an image has at most about 16 million cells
    std::vector<bool> tellsOpacity;          // by band: true for an alpha band, which isn't corrected
    std::vector<BandColors> averages;        // mean over all images
    std::vector<BandStatistics> histograms;  // of all pixels, with a bin for each level; the weights aren't final
    double lowClip = 0.05, highClip = 0.05;  // fractions of the pixels that are clipped at the dark and the bright end
    std::vector<BandColors> clippedBands;
    std::vector<std::vector<int64_t>> groups;  // ids of images that are balanced as one
    // Ids of images with a single value or no valid pixel: they stay unchanged, and no image takes their colours.
    std::vector<int64_t> blank;

    // Range and statistics that corrected values should have.
    ValueRange range{1, 255};
    double mean = 127, deviation = 45;
    int32_t bands() const { return static_cast<int32_t>(tellsOpacity.size()); }
};

// The range of corrected values. 8-bit images use 1 to 255, as 0 is usually NoData; others keep the range that the
// images have.
inline ValueRange correctedRange(rstPixelType type, const ValueRange& seen) {
    return type == PT_U8 ? ValueRange{1, 255} : seen;
}

inline bool tellsOpacity(const BandInfo& band) { return band.isAlpha || band.colorRole == 6; }

// Statistics of a histogram without the fractions `lowShare` and `highShare` of the pixels at its ends; all 0 for an empty
// histogram.
BandColors clippedColors(const BandStatistics& histogram, double lowShare, double highShare);

}  // namespace vexa
