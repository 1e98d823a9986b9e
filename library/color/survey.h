// A pass over the images of a catalog, or of a list, that finds out what corrections need to know of them. Rows of
// catalogs know enough, unless statistics were computed later: then the image's file is asked.
//
//     SurveyOfColors survey(reference);
//     for (...) survey.add(id, record, finestCell);
//     const auto [images, mosaic] = survey.finish();
#pragma once

#include "color/image_colors.h"
#include "platform/com/error.h"
#include "platform/mosaic/item_record.h"

#include <cmath>
#include <map>
#include <optional>

namespace vexa {

// Colours that can't be corrected, and the reason as a person reads it. It is no failure: all stays as it is.
class NotCorrected : public Failure {
public:
    // A message by its number, with the image that it tells of.
    explicit NotCorrected(int32_t message, std::optional<int64_t> image = {}, bool hasHint = false);
    explicit NotCorrected(const std::string& reason) : Failure(E_FAIL, reason) {}
};

struct SurveyedColors {
    std::vector<ImageColors> images;  // in the order in which they came
    MosaicColors mosaic;
};

class SurveyOfColors {
public:
    explicit SurveyOfColors(const SpatialReference& reference) { found_.mosaic.reference = reference; }
    // `finestCell` in the map; 0: nobody told. Raises NotCorrected for an image that differs from the first one, has no
    // statistics, or whose values are codes of colours.
    // An image that `joins` others, which are corrected already, is brought to what these have: it doesn't count there.
    // False for a blank one, such as black and white frames of a flight.
    bool add(int64_t id, ItemRecord record, double finestCell = 0, bool joins = false);
    // The image that came last belongs to all others of this name, as those of one flight belong together.
    void putIntoGroup(const std::string& name);
    SurveyedColors finish();

private:
    void shareColors();
    std::map<std::string, int32_t> groups_, cameras_;  // places by their names
    SurveyedColors found_;
    size_t counted_ = 0;
    double mostCells_ = 0, finestOfLargest_ = 0, largest_ = 0;
    double least_ = INFINITY, greatest_ = -INFINITY;  // of all bands
};

}  // namespace vexa
