// The features that chips show, and the texts that tell of them.
//
//     const LabelledFeatures features(args, cells, area, options, image);
//     const std::vector<ChipLabel> labels = features.on(chip);
#pragma once

#include "learning/export/chip_options.h"
#include "learning/export/feature_source.h"
#include "learning/tile_frame.h"

namespace vexa {

// What is seen of a feature, in pixels from the chip's upper left corner, y down.
struct ChipLabel {
    int32_t value;  // its class
    Shape shape;
    std::vector<Box2> boxes;    // of its parts
    std::vector<double> areas;  // of these, on the map
    std::string name = {};      // in place of the class
};

class LabelledFeatures {
public:
    // Reads those that touch an area of the raster whose cells are given; chips are of about the size of `chip`.
    LabelledFeatures(const Args& args, const GridGeometry& raster, const CellWindow& area, const ChipOptions& chip,
                     const ImagePlace& image, const std::string& prefix = {});
    std::vector<ChipLabel> on(const TileFrame& chip) const;

private:
    struct Feature {
        int32_t value;
        Shape shape;
        Box2 extent;
    };
    std::vector<Feature> features_;
    GridGeometry places_;                         // cells of a chip's size, by which features are found
    std::vector<std::vector<uint32_t>> touched_;  // features in each
    Box2 whole_;                                  // of the raster
    double leastShare_;                           // of a feature, that a chip must show
};

std::string kittiText(const std::vector<ChipLabel>& labels);
std::string vocText(const std::vector<ChipLabel>& labels, const std::string& image, int32_t width, int32_t height,
                    int32_t bands);

}  // namespace vexa
