// The rows of solution tables: the result of an adjustment for each image. Later solutions are appended, so that the
// last row of an image counts.
#pragma once

#include <vexa/image_registration.h>

#include "registration/base/records.h"

#include <array>
#include <map>

namespace vexa {

struct SolutionRow {
    int32_t image = 0;
    double rms = NAN;               // root mean square of one coordinate of its points, in pixels; or noPlaceRMS
    double quality = NAN;           // the share of its points that were kept, 0 to 1
    std::optional<int32_t> points;  // how many points it was adjusted by
    Blob data;                      // the adjusted model, as PackObject packs it
    double level = NAN;             // the height at which a satellite image is best shown; cameras hold it themselves

    // For cameras alone: position, angles in degrees, standard deviations of both, tilt, and the movement of the camera
    // during the exposure.
    std::array<double, 3> centre = none3(), angles = none3(), centreDeviations = none3(), angleDeviations = none3();
    double obliqueness = NAN;
    std::array<double, 6> rolling{NAN, NAN, NAN, NAN, NAN, NAN};

    void fields(auto& a) {
        a("ImageID", image);
        a("RMS", rms);
        a("QUALITY", quality);
        a("TiePtNum", points);
        a("Data", data);
        a(levelFields[0], level);
        size_t i = 0;
        for (double* value : cameraValues()) a(cameraFields[i++], *value);
    }
    static constexpr const char* levelFields[]{"AverageZ"};
    static constexpr const char* cameraFields[]{
        "PerspectiveX",  "PerspectiveY",    "PerspectiveZ",     "Omega",           "Phi",
        "Kappa",         "StdPerspectiveX", "StdPerspectiveY",  "StdPerspectiveZ", "StdOmega",
        "StdPhi",        "StdKappa",        "ObliquenessAngle", "RSCorrection1",   "RSCorrection2",
        "RSCorrection3", "RSCorrection4",   "RSCorrection5",    "RSCorrection6"};

private:
    static constexpr std::array<double, 3> none3() { return {NAN, NAN, NAN}; }
    std::array<double*, std::size(cameraFields)> cameraValues() {
        return {&centre[0],           &centre[1],          &centre[2],           &angles[0],
                &angles[1],           &angles[2],          &centreDeviations[0], &centreDeviations[1],
                &centreDeviations[2], &angleDeviations[0], &angleDeviations[1],  &angleDeviations[2],
                &obliqueness,         &rolling[0],         &rolling[1],          &rolling[2],
                &rolling[3],          &rolling[4],         &rolling[5]};
    }
};

using SolutionTable = Records<SolutionRow>;

inline std::map<int32_t, SolutionRow> solutionsOf(IUnknown* table) {
    std::map<int32_t, SolutionRow> rows;
    SolutionTable solution(table, {"ImageID", "Data", "RMS"});
    SolutionRow row;
    for (auto all = solution.search({.orderBy = solution.table().schema().idName}); all.nextRecord(row);)
        rows[row.image] = std::move(row);
    return rows;
}

// The root mean square errors alone, which are read much faster than the models.
struct ImageError {
    int32_t image = 0;
    double rms = NAN;
    void fields(auto& a) { a("ImageID", image), a("RMS", rms); }
};
inline std::map<int32_t, double> errorsOfImages(IUnknown* table) {
    std::map<int32_t, double> errors;
    const Records<ImageError> solution(table, {"ImageID", "RMS"});
    ImageError row;
    for (auto all = solution.search({.orderBy = solution.table().schema().idName}); all.nextRecord(row);)
        errors[row.image] = row.rms;
    return errors;
}

}  // namespace vexa
