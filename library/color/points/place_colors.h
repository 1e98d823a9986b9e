// Samples the colours that images show at common places on the ground. Each sample is an average around the place, as
// no two images are registered exactly.
//
//     PlaceColors places(survey, choice, terms);
//     for (...) places.add(places.sample(image, pixels, view, goesOn));   // in the order of the images
//     const std::vector<int64_t> left = places.leaveOut();
//
// `sample` and `lookAgain` may run on any number of threads.
#pragma once

#include "color/match/match_images.h"
#include "color/points/ground_places.h"
#include "matching/gray_image.h"
#include "platform/raster_core/owned_planes.h"
#include "registration/base/overlaps.h"
#include "registration/base/sensor_view.h"

namespace vexa {

struct PointChoice {
    int32_t surface = GridSurface;                      // over each image
    bool excludesDark = false, excludesBright = false;  // places that lie far from an image's mean: shadows, clouds
    bool looksAgain = false;                            // for each place in all images
    GroundHints ground;
};

struct PlaceSample {
    // Appearance of a place in the first image that sees it, and the point that this image's ray reaches 10 m higher.
    struct Look {
        GrayImage chip;
        WKSPointZ ground, higherGround;
    };
    GroundPlaces::Cell place;
    int32_t image, column, row;  // in cells of the image
    std::vector<double> values;  // by band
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
    // Searches the image for places that the first image saw, and returns those that were found, with their new
    // positions and colours.
    std::vector<PlaceSample> lookAgain(size_t image, const SourceBands& pixels, const SensorView& view,
                                       const GoesOn& goesOn) const;
    void move(std::vector<PlaceSample> samples);

    // Removes places whose colours differ too much, such as cars, waves or clouds. Then leaves out images with too few
    // places, which may take places from others in turn. Returns the ids of these images; raises NotCorrected if that
    // is half of all.
    std::vector<int64_t> leaveOut();

    const std::map<GroundPlaces::Cell, std::vector<PlaceSample>>& samplesByPlace() const { return places_; }
    const GridGeometry& cellsOf(size_t image) const { return cells_[image]; }
    int32_t step() const { return step_; }  // distance between two nodes of the residuals, in cells

private:
    int32_t widthOfOverlaps() const;  // in cells
    OwnedPlanes readCorrected(size_t image, const SourceBands& pixels, const GoesOn& goesOn) const;
    bool take(PlaceSample& sample, Coord at, std::span<const Plane> planes) const;
    bool isTooDifferent(const std::vector<PlaceSample>& samples) const;
    bool counts(const BandColors& band, double value) const;

    const std::vector<ImageColors>& images_;
    const MosaicColors& mosaic_;
    const PointChoice& choice_;
    const ColorMatchOptions& terms_;
    std::vector<GridGeometry> cells_;  // grid over each image
    std::optional<Overlaps> extents_;
    int32_t step_ = 3, spacing_ = 3;  // distances between nodes and between places, in cells
    int32_t rim_ = 1;                 // cells at the edges of images that may be black or white, and aren't compared
    double mostSpread_ = 0;           // largest difference between images at a valid place
    std::optional<GroundPlaces> ground_;
    std::map<GroundPlaces::Cell, std::vector<PlaceSample>> places_;
};

}  // namespace vexa
