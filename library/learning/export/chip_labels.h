// The features that chips show, and the texts that tell of them.
//
//     const LabelledFeatures features(args, area, chipCells, reference);
//     const std::vector<ChipLabel> labels = features.on(chip);
#pragma once

#include <vexa/table.h>

#include "learning/export/chip_terms.h"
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
    LabelledFeatures(const Args& args, const GridGeometry& raster, const CellWindow& area, const ChipTerms& chip,
                     const Ref<ISpatialReference>& reference, const std::string& prefix = {});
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

// A feature, or one of several parts, that gets chips of its own. Each belongs to one of areas that lie side by side.
struct CentredFeature {
    int32_t value;
    std::string names;  // of several classes
    Shape shape;
    Coord centre() const { return extentOf(shape).centre(); }
};
std::vector<CentredFeature> centredFeatures(const Args& args, const Ref<IFeatureClass>& table, const Box2& raster,
                                            const Box2& area, const Ref<ISpatialReference>& reference, bool haveNames);
bool belongsTo(const Box2& area, const Box2& whole, Coord place);

std::string kittiText(const std::vector<ChipLabel>& labels);
std::string vocText(const std::vector<ChipLabel>& labels, const std::string& image, int32_t width, int32_t height,
                    int32_t bands);

}  // namespace vexa
