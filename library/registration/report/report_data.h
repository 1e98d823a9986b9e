// What an adjustment of images achieved, as plain values: all forms of the report are written from this, and a report of its own
// is gathered for each. Places are in the catalog's reference. What nobody knows is not-a-number.
#pragma once

#include <vexa/camera.h>
#include <vexa/ref.h>

#include "platform/geometry/spatial_reference.h"
#include "sensor/camera/frame_camera.h"

#include <array>
#include <map>
#include <string>
#include <vector>

namespace vexa {

constexpr Vector3 nowhere{NAN, NAN, NAN};
inline Vector3 operator-(const Vector3& a, const Vector3& b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }
inline bool isPlace(const Vector3& v) { return std::isfinite(v[0] + v[1] + v[2]); }

struct ErrorSpread {
    size_t count = 0;
    double least = NAN, most = NAN, median = NAN, mean = NAN, deviation = NAN, rms = NAN;
    static ErrorSpread of(std::vector<double> values);  // those that are numbers
};
std::array<ErrorSpread, 3> spreadOf(const std::vector<Vector3>& differences);

struct ReportedImage {
    int32_t id = 0;
    std::string name;
    Shape footprint;
    bool isAdjusted = false;
    double pixel = 1;                           // as the solution counts what its points miss by
    double rms = NAN;                           // of its tie points, in pixels
    int32_t observations = 0;                   // of tie points
    Vector3 before = nowhere, after = nowhere;  // where its camera was
};

struct ReportedCamera {
    std::string name;
    Ref<IFrameXform5> before, after;  // of the first image that it took; before may be null
    int32_t images = 0;
};

struct ReportedPoint {
    int32_t id = 0;
    std::string label;
    Vector3 surveyed = nowhere, adjusted = nowhere;
    static constexpr double unused = -2;  // an accuracy; others below 0 are unknown
    double accuracy = NAN, heightAccuracy = NAN;
    int32_t measurements = 0;
    struct Observation {
        size_t image;  // place in the report's images
        double x, y;   // pixels that it is off
    };
    std::vector<Observation> observations;

    bool isCompared() const { return !observations.empty() && isPlace(surveyed) && isPlace(adjusted); }
    Vector3 difference() const;  // adjusted minus surveyed; not-a-number where the survey doesn't count
    double reprojectionError() const;
    bool isFarOff(double resolution) const;  // in any direction
};

struct ReportedPoints {
    std::vector<ReportedPoint> points;       // those that the adjustment has seen, as they came
    std::array<ErrorSpread, 3> differences;  // of those that can be compared

    size_t observed() const;
    ErrorSpread observations() const;         // how many each observed point has
    std::array<double, 2> residuals() const;  // root mean squares over all observations
    bool areLabelled() const;                 // all of them
};

// The order of these is that of the rows in the report; a number says how it went.
enum class CheckResult : int32_t { notUsed = -1, pass = 0, warning = 1, error = 2 };

struct AdjustmentReportData {
    std::string project, scratchFolder, outputFolder;
    bool isFrame = false;     // taken by frame cameras; all else by satellites
    SpatialReference map;     // the catalog's, or where that doesn't measure as the ground does another one
    double resolution = NAN;  // mean cell size

    std::vector<ReportedImage> images;  // by id
    std::vector<size_t> adjusted;       // places of those that were, as the solution has them
    int32_t adjustedCount = 0;          // of cameras, those whose places are known
    bool isOblique = false;
    std::array<ErrorSpread, 3> moves;                 // of cameras
    std::array<std::array<double, 2>, 6> deviations;  // least and most of x, y, z, omega, phi and kappa
    std::vector<std::string> cameraNames;             // as the files tell them
    std::vector<ReportedCamera> cameras;

    int64_t tieObservations = 0, solutionPoints = 0;
    double overallRMS = NAN, sigmaNaught = NAN;
    std::vector<int64_t> folds;           // how many points are seen by so many images
    std::array<int64_t, 11> histogram{};  // of residuals, in steps of 0.2 pixels
    struct Pair {
        size_t first, second;  // places of images, the lower first
        int32_t points;        // that both see
    };
    std::vector<Pair> pairs;

    ReportedPoints control, checks;

    std::map<std::string, std::string> missing;   // figures that couldn't be made, and why
    int32_t mostOverlap = -1, leastOverlap = -1;  // set by the figures
    double controlScale = 1, positionScale = 1;

    std::string verticalName() const;  // of what heights count from; empty where nobody says
    ErrorSpread observationsPerImage() const;
    double metresPerUnit() const { return map.isProjected() ? map.unitFactor() : 0; }
    bool hasControl() const { return control.observed() > 0; }
    const ReportedCamera* mainCamera() const;  // that took most of the images; null without one

    CheckResult cameraCheck() const, errorCheck() const, imageCheck() const, observationCheck() const,
        controlCheck() const, residualCheck() const, pointCheck() const;
    double meanObservations() const {
        return static_cast<double>(tieObservations) / static_cast<double>(solutionPoints);
    }
};

}  // namespace vexa
