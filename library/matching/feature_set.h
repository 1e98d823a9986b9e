// The features of one image as an extraction leaves them: plain records, and the descriptors one after the other, all of
// one length. Columns and rows count pixel centres of the whole image from (0, 0), rows downwards.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace vexa {

inline constexpr const char* siftCorrelator = "SIFT";

struct Feature {
    int32_t id = 0;
    double column = 0, row = 0;
    float orientation = 0;  // radians
    float scale = 0;        // pixels
};

struct FeatureSet {
    std::string correlator;  // that found them, and alone can match them
    std::vector<Feature> features;
    size_t descriptorLength = 0;
    std::vector<uint8_t> descriptors;

    std::span<const uint8_t> descriptor(size_t index) const {
        return std::span(descriptors).subspan(index * descriptorLength, descriptorLength);
    }
};

// A match of two features; the distance of their descriptors tells how good it is, less is better.
struct FeatureMatch {
    Feature from, to;
    double distance = 0;
};

}  // namespace vexa
