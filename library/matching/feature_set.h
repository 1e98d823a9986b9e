// The features of one image: plain records, and their descriptors one after the other, all of one length. Columns and
// rows count from (0, 0), the centre of the image's first pixel, rows downwards.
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
    std::string correlator;  // the method that found the features; no other method can match them
    std::vector<Feature> features;
    size_t descriptorLength = 0;
    std::vector<uint8_t> descriptors;

    std::span<const uint8_t> descriptor(size_t index) const {
        return std::span(descriptors).subspan(index * descriptorLength, descriptorLength);
    }
};

// A match of two features. `distance` is the distance of their descriptors: the smaller, the better.
struct FeatureMatch {
    Feature from, to;
    double distance = 0;
};

}  // namespace vexa
