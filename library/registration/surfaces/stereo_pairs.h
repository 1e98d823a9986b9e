// Pairs of images that show the same ground from two places, as a mosaic dataset keeps them: a row a pair, whose shape is what both
// show.
#pragma once

#include "registration/base/records.h"

namespace vexa {

struct IADSXform;

struct StereoPair {
    int32_t first = 0, second = 0;  // ids in the catalog; 0: the row tells none
    std::string firstName, secondName;
    double overlap = NAN;      // of the first image's area
    double angle = NAN;        // degrees between their views of one place
    double diffGSD = NAN;      // how many times larger the cells of one are
    double diffOP = NAN;       // degrees that their views differ by in omega or phi
    double quality = NAN;      // of the worse adjusted one
    double obliqueness = NAN;  // degrees from straight down, on average
    Shape common;

    void fields(auto& a) {
        a("ImageID1", first);
        a("ImageID2", second);
        a("StereoID1", firstName);
        a("StereoID2", secondName);
        a("Overlap", overlap);
        a("Angle", angle);
        a("DiffGSD", diffGSD);
        a("DiffOP", diffOP);
        a("AdjustmentQuality", quality);
        a("ObliquenessAngle", obliqueness);
        a("Shape", common);
    }
};

// Of scanners: whether both images are of one flight, and looked at the same ground at about the same time. Each is as many lines long.
// What an image doesn't tell speaks against nothing.
bool areOfOneFlight(IADSXform& first, int32_t firstLines, IADSXform& second, int32_t secondLines);

// What of a pair decides how good it is.
struct RatedPair {
    int32_t first = 0, second = 0;
    double overlap = NAN, angle = NAN, diffGSD = NAN, diffOP = NAN, quality = NAN, obliqueness = NAN;
    std::optional<int32_t> selected, preferred;  // "Selected" counts where a table has it, else "Using"
    int64_t id = 0;

    void fields(auto& a) {
        a("ImageID1", first);
        a("ImageID2", second);
        a("Overlap", overlap);
        a("Angle", angle);
        a("DiffGSD", diffGSD);
        a("DiffOP", diffOP);
        a("AdjustmentQuality", quality);
        a("ObliquenessAngle", obliqueness);
        a("Selected", selected);
        a("Using", preferred);
    }
    bool isOblique() const { return obliqueness > 30; }
};

// The best pairs first: those that somebody chose, then those that pass more of these tests, then by the angle. Limits that aren't
// above 0 test nothing. Pairs that overlap by less than the minimum come behind the others, by their overlap in tenths.
struct StereoPairSort {
    double minimumArea = 0, minimumQuality = -1, maximumDiffGSD = -1, maximumDiffOP = -1;

    void operator()(std::vector<RatedPair>& pairs) const;  // equal ones stay in their order
};

}  // namespace vexa
