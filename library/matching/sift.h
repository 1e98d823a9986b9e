// SIFT features (Lowe 2004): spots of all sizes that other images of the same ground show again, whatever their
// rotation, scale and brightness, each with a descriptor of 128 bytes. Pixel values run from 0 to 1. Holes and their
// borders give no features.
//
// Large images are searched in tiles. The same image gives the same features, bit for bit, on all processors.
#pragma once

#include "matching/feature_set.h"
#include "matching/gray_image.h"

#include <functional>
#include <string_view>

namespace vexa {

struct SiftOptions {
    // Below 2 the image is doubled first. 2 takes it as it is, and each further level halves it once.
    int32_t skipLevels = 0;
    int32_t extraKeypoints = 1;    // not 0: a feature for each direction that stands out, else for the strongest alone
    double peakThreshold = 0.005;  // how much brighter or darker a spot is than what lies around it
    double thinRadius = 0;         // in pixels; of two features that are closer than this, the weaker one is dropped,
    double thinScale = 2;          // unless one is this many times as large as the other

    int32_t tileSide = 4096;  // larger images are searched in tiles

    // The features that are kept: the largest; the strongest in each part of the image; or the largest, and the
    // strongest of the others.
    enum class Reduction { none, scale, peak, scaleThenPeak } reduction = Reduction::none;
    int32_t limit = 0, secondLimit = 0;
    // Sets the reduction from texts: "Scale", "Peak" or "ScalePeak", and limits such as "500" or "500/200". Without a
    // limit all features stay. Raises E_INVALIDARG for a limit that isn't a number.
    void reduceTo(std::string_view method, std::string_view limits);
};

// Returns the largest features first. `readPart` gives a window of the image.
FeatureSet extractSift(int32_t columns, int32_t rows, const std::function<GrayImage(const CellWindow&)>& readPart,
                       const SiftOptions& options = {});
FeatureSet extractSift(const GrayImage& image, const SiftOptions& options = {});

// Gives the features the descriptors that they would have in the mirrored image.
void mirrorDescriptors(FeatureSet& set);

}  // namespace vexa
