// Features that other images of the same ground show again, be they turned, larger, smaller or brighter: spots of all sizes,
// each with 128 bytes on what lies around it. Pixels are from 0 to 1; holes show no features, nor do their borders.
//
// Large images are read and searched in tiles. The same image gives the same features, bit for bit, on all processors.
#pragma once

#include "matching/feature_set.h"
#include "matching/gray_image.h"

#include <functional>
#include <string_view>

namespace vexa {

struct SiftOptions {
    int32_t skipLevels = 0;        // below 2 the image is doubled first; 2 takes it as it is, each more halves it once
    int32_t extraKeypoints = 1;    // not 0: a feature for each direction that stands out, else for the strongest alone
    double peakThreshold = 0.005;  // how much brighter or darker a spot is than what lies around it
    double thinRadius = 0;         // of two features so near to each other, in pixels, the weaker one goes,
    double thinScale = 2;          // unless one is that many times larger

    int32_t tileSide = 4096;  // larger images are searched in tiles

    // Keeps the largest features, the strongest in each part of the image, or those and these.
    enum class Reduction { none, scale, peak, scaleThenPeak } reduction = Reduction::none;
    int32_t limit = 0, secondLimit = 0;
    // Reads them from texts: "Scale", "Peak" or "ScalePeak", and "500" or "500/200". Without a limit all stay; raises
    // E_INVALIDARG for one that is no number.
    void reduceTo(std::string_view method, std::string_view limits);
};

// The largest features come first. `read` gives a window of the image.
FeatureSet extractSift(int32_t columns, int32_t rows, const std::function<GrayImage(const CellWindow&)>& read,
                       const SiftOptions& options = {});
FeatureSet extractSift(const GrayImage& image, const SiftOptions& options = {});

}  // namespace vexa
