// Collects the statistics of images that a colour correction needs.
//
//     SurveyOfColors survey(reference);
//     for (...) survey.add(id, record, finestCell);
//     const auto [images, mosaic] = survey.finish();
#pragma once

#include "color/image_colors.h"
#include "platform/com/error.h"
#include "platform/mosaic/item_record.h"

#include <cmath>
#include <functional>
#include <map>
#include <optional>

namespace vexa {

// The images can't be corrected, for a reason that is shown to users. Not an internal error: all data stay unchanged.
class NotCorrected : public Failure {
public:
    // A numbered message, about `image` if it is given.
    explicit NotCorrected(int32_t message, std::optional<int64_t> image = {}, bool hasHint = false);
    explicit NotCorrected(const std::string& reason) : Failure(E_FAIL, reason) {}
    // The text with the image as `textOf` describes it: whoever refuses an image knows no more than its id.
    std::string textWith(const std::function<std::string(int64_t image)>& textOf) const;

private:
    int32_t message_ = 0;
    std::optional<int64_t> image_;
    bool hasHint_ = false;
};

struct SurveyedColors {
    std::vector<ImageColors> images;  // in the order in which they were added
    MosaicColors mosaic;
};

class SurveyOfColors {
public:
    explicit SurveyOfColors(const SpatialReference& reference) { surveyed_.mosaic.reference = reference; }
    // Adds an image. `finestCell` is in map units; 0: computed from the image's extent. An image that `joins` corrected
    // ones doesn't change the statistics of the mosaic. `time` is that of ImageColors. Returns false for blank
    // images, such as the black and white frames of a flight. Raises NotCorrected if the image's type or bands differ from
    // the first image's, if it has no statistics, or if it has a colour map.
    bool add(int64_t id, ItemRecord record, double finestCell = 0, bool joins = false, double time = NAN);
    // Puts the last image into the group with this name. Groups are balanced as one, for example the images of one
    // flight.
    void putIntoGroup(const std::string& name);
    SurveyedColors finish();

private:
    void shareColors();
    std::map<std::string, int32_t> groups_, cameras_;  // indices by name
    SurveyedColors surveyed_;
    size_t countedImageCount_ = 0;
    double mostCells_ = 0, finestOfLargest_ = 0, largestExtent_ = 0;
    double minimum_ = INFINITY, maximum_ = -INFINITY;  // over all bands
};

}  // namespace vexa
