// The features that are visible on a chip, and the label texts for them.
//
//     const LabelledFeatures features(args, cells, area, options, image);
//     const std::vector<ChipLabel> labels = features.labelsOn(chip);
#pragma once

#include "learning/export/chip_options.h"
#include "learning/export/feature_source.h"
#include "learning/tile_frame.h"

namespace vexa {

// The visible part of a feature, in pixels from the chip's upper left corner, with y down.
struct ChipLabel {
    int32_t value;  // class value
    Shape shape;
    std::vector<Box2> boxes;    // bounding boxes of its parts
    std::vector<double> areas;  // areas of the parts, in map units
    std::string name = {};      // used instead of the class value
};

class LabelledFeatures {
public:
    // Reads the features in an area of the raster, given in its cells. `chip` gives the usual size of chips.
    LabelledFeatures(const Args& args, const GridGeometry& raster, const CellWindow& area, const ChipOptions& chip,
                     const ImagePlace& image, const std::string& prefix = {});
    // Leaves out parts of features that have none of the visible pixels; null: all pixels of the chip are visible.
    std::vector<ChipLabel> labelsOn(const TileFrame& chip, const BitMask* visiblePixels = nullptr) const;

private:
    struct Feature {
        int32_t value;
        Shape shape;
        Box2 extent;
    };
    std::vector<Feature> features_;
    GridGeometry places_;  // a coarse grid with cells as large as a chip, used as a spatial index
    std::vector<std::vector<uint32_t>> featuresByCell_;  // indices of the features in each of its cells
    Box2 rasterExtent_;                                  // extent of the raster
    double leastShare_;                                  // smallest visible share of a feature that gets a label
};

std::string kittiText(const std::vector<ChipLabel>& labels);
std::string vocText(const std::vector<ChipLabel>& labels, const std::string& image, int32_t width, int32_t height,
                    int32_t bands);

}  // namespace vexa
