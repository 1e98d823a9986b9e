// Measures how well the images of a mosaic dataset fit together: the distances on the map between the places at which
// different images show the same tie points.
#pragma once

#include "host/registration_tables.h"

#include <array>
#include <optional>
#include <string>

namespace host {

struct ImageGaps {
    // Metres between two images (median over their points): the median of all pairs, and the worst pair.
    double usualGap = 0, worstGap = 0;
    std::array<std::string, 2> worstPair;  // the images of the worst pair
    double reach = 0;                      // metres from the centre of an image to its points (median)
    // Distances so large that the images don't form a map.
    bool areTooLarge() const { return usualGap > reach / 4; }
    // Distances that are seen in the map. Over level ground, adjusted photos meet much better.
    bool areVisible() const { return usualGap > reach / 100; }
};
std::optional<ImageGaps> gapsBetweenImages(const RegistrationTables& tables,
                                           const std::string& catalog);  // empty if no images share enough points

// The part of the images' area that isn't visible because the DEM below them ends.
double hiddenPartOf(const std::string& catalog);
bool arePlacedOverDem(const std::string& catalog);  // whether any of the images is placed over a DEM

std::string imageName(const RegistrationTables& tables, int64_t image);  // the name in the catalog

}  // namespace host
