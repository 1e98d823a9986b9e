// What corrections know of the images that they make alike: some 400 bytes each, so that a million fit into memory.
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
    int64_t id = 0;  // its row in the catalog; of images that are in none their number from 1 on
    Box2 extent;     // in the mosaic's reference
    std::vector<BandColors> bands;
    int32_t group = -1;     // by its place in the mosaic's; below 0: none
    int32_t camera = 0;     // different ones can't be compared by what they tell
    double exposure = NAN;  // the logarithm of how much light it took; not-a-number where it doesn't say
};

struct MosaicColors {
    SpatialReference reference;
    Box2 extent;  // of all images
    rstPixelType type = PT_U8;
    double cellSize = 0;  // at which images are looked at: none has many more than 16 million cells, most far fewer
    std::vector<bool> tellsOpacity;          // of each band: such a one is no colour
    std::vector<BandColors> averages;        // over all images
    std::vector<BandStatistics> histograms;  // of all pixels, with a bin for each level; weights that aren't finished
    double lowClip = 0.05, highClip = 0.05;  // parts of all pixels that are darker and brighter than the clipped ones
    std::vector<BandColors> clipped;
    std::vector<std::vector<int64_t>> groups;  // images that are balanced as one
    std::vector<int64_t> blank;  // images of one value, or none: nothing to correct, and nobody takes their colours

    // That corrected values shall have.
    ValueRange range{1, 255};
    double mean = 127, deviation = 45;
    int32_t bands() const { return static_cast<int32_t>(tellsOpacity.size()); }
};

// Bytes have all levels but the one that mostly marks holes; others have what images show.
inline ValueRange correctedRange(rstPixelType type, const ValueRange& seen) {
    return type == PT_U8 ? ValueRange{1, 255} : seen;
}

inline bool tellsOpacity(const BandInfo& band) { return band.isAlpha || band.colorRole == 6; }

// Of a histogram without such parts at its ends; zeros when it is empty.
BandColors clippedColors(const BandStatistics& histogram, double low, double high);

}  // namespace vexa
