// Pairs of images that show the same ground from two places, as a mosaic dataset stores them: a row for each pair,
// whose shape is the ground that both show.
#pragma once

#include "registration/base/records.h"

namespace vexa {

struct IADSXform;

struct StereoPair {
    int32_t firstImage = 0, secondImage = 0;  // ids in the catalog; 0: missing
    std::string firstName, secondName;
    double overlap = NAN;      // as a share of the first image's area
    double angle = NAN;        // between both views of one place, in degrees
    double diffGSD = NAN;      // how many times as large the cells of one image are
    double diffOP = NAN;       // difference between their views in omega or phi, in degrees
    double quality = NAN;      // of the adjustment, for the worse image
    double obliqueness = NAN;  // mean angle from the nadir, in degrees
    Shape commonArea;

    void fields(auto& a) {
        a("ImageID1", firstImage);
        a("ImageID2", secondImage);
        a("StereoID1", firstName);
        a("StereoID2", secondName);
        a("Overlap", overlap);
        a("Angle", angle);
        a("DiffGSD", diffGSD);
        a("DiffOP", diffOP);
        a("AdjustmentQuality", quality);
        a("ObliquenessAngle", obliqueness);
        a("Shape", commonArea);
    }
};

// Whether two images of line scanners are from one flight, and show the same ground at about the same time.
// `firstLines` and `secondLines` are their numbers of lines. Missing metadata doesn't speak against a pair.
bool areOfOneFlight(IADSXform& first, int32_t firstLines, IADSXform& second, int32_t secondLines);

// The values of a pair that tell how good it is.
struct RatedPair {
    int32_t firstImage = 0, secondImage = 0;
    double overlap = NAN, angle = NAN, diffGSD = NAN, diffOP = NAN, quality = NAN, obliqueness = NAN;
    std::optional<int32_t> selectedRank, preferredRank;  // from "Selected" when the table has it, else from "Using"
    Shape commonArea;
    int64_t id = 0;

    void fields(auto& a) {
        a("ImageID1", firstImage);
        a("ImageID2", secondImage);
        a("Overlap", overlap);
        a("Angle", angle);
        a("DiffGSD", diffGSD);
        a("DiffOP", diffOP);
        a("AdjustmentQuality", quality);
        a("ObliquenessAngle", obliqueness);
        a("Shape", commonArea);
        a("Selected", selectedRank);
        a("Using", preferredRank);
    }
    bool isOblique() const { return obliqueness > 30; }
};

// Sorts pairs, the best first: those that somebody chose, then those that pass more of these tests, then by their
// angle. Limits of 0 and below test nothing. Pairs that overlap by less than the minimum come last, by their overlap in
// tenths.
struct StereoPairSort {
    double minimumArea = 0, minimumQuality = -1, maximumDiffGSD = -1, maximumDiffOP = -1;

    void operator()(std::vector<RatedPair>& pairs) const;  // equal pairs keep their order
};

}  // namespace vexa
