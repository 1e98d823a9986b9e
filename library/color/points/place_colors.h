// What images show at the same places on the ground, each place as an average around it, since no two images lie exactly on each
// other.
//
//     PlaceColors places(survey, choice, terms);
//     for (...) places.add(places.sample(image, pixels, view, goesOn));   // in the order of the images
//     const std::vector<int64_t> left = places.leaveOut();
//
// `sample` and `lookAgain` may run on any number of threads.
#pragma once

#include "color/image_index.h"
#include "color/match/match_images.h"
#include "color/points/ground_places.h"
#include "matching/gray_image.h"
#include "registration/base/sensor_view.h"

namespace vexa {

struct PointChoice {
    int32_t surface = GridSurface;                      // over each image
    bool excludesDark = false, excludesBright = false;  // places that lie far from an image's mean: shadows, clouds
    bool looksAgain = false;                            // for each place in all images
    GroundHints ground;
};

struct PlaceSample {
    // How a place looks to the first image that sees it, and where the ray of that image leads when the ground is higher there.
    struct Look {
        GrayImage chip;
        WKSPointZ ground, higher;
    };
    GroundPlaces::Cell place;
    int32_t image, column, row;  // in the image's own cells
    std::vector<double> values;  // of its bands
    std::shared_ptr<const Look> look;
};

class PlaceColors {
public:
    PlaceColors(const SurveyedColors& survey, const PointChoice& choice, const ColorMatchOptions& terms);
    bool asksSensors() const { return choice_.looksAgain || ground_->hasHeights(); }

    using GoesOn = std::function<void()>;
    std::vector<PlaceSample> sample(size_t image, const SourceBands& pixels, const SensorView& view,
                                    const GoesOn& goesOn) const;
    void add(std::vector<PlaceSample> samples);
    // Those of an image that show up elsewhere in it than expected.
    std::vector<PlaceSample> lookAgain(size_t image, const SourceBands& pixels, const SensorView& view,
                                       const GoesOn& goesOn) const;
    void move(std::vector<PlaceSample> samples);

    // Places that look too different show a car, a wave or a cloud. Images with too few places are left out, which may take
    // some from others; answers their ids, and raises NotCorrected where half of all are.
    std::vector<int64_t> leaveOut();

    const std::map<GroundPlaces::Cell, std::vector<PlaceSample>>& all() const { return places_; }
    const GridGeometry& cellsOf(size_t image) const { return cells_[image]; }
    bool areOfFlight() const { return isFlight_; }  // whose photos overlap by more than half
    int32_t step() const { return step_; }          // cells between two nodes of what is left of the differences

private:
    int32_t widthOfOverlaps() const;  // in cells
    std::vector<OwnedPlane> read(size_t image, const SourceBands& pixels, const GoesOn& goesOn) const;
    bool take(PlaceSample& sample, Coord at, const std::vector<OwnedPlane>& planes) const;
    bool isTooDifferent(const std::vector<PlaceSample>& samples) const;
    bool counts(const BandColors& band, double value) const;

    const std::vector<ImageColors>& images_;
    const MosaicColors& mosaic_;
    const PointChoice& choice_;
    const ColorMatchOptions& terms_;
    std::vector<GridGeometry> cells_;  // of each image
    std::optional<ImageIndex> index_;
    int32_t step_ = 3, spacing_ = 3;  // of nodes and places, in cells
    bool isFlight_ = false;
    double mostSpread_ = 0;  // between images, at a place that counts
    std::optional<GroundPlaces> ground_;
    std::map<GroundPlaces::Cell, std::vector<PlaceSample>> places_;
};

}  // namespace vexa
