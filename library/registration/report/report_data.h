// The results of an adjustment of images, as plain values. All forms of a report are written from them, and they are
// gathered anew for each report. Unknown values are NaN.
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
    double minimum = NAN, maximum = NAN, median = NAN, mean = NAN, deviation = NAN, rms = NAN;
    static ErrorSpread of(std::vector<double> values);  // of those that are numbers
};
std::array<ErrorSpread, 3> spreadOf(const std::vector<Vector3>& differences);

struct ReportedImage {
    int32_t id = 0;
    std::string name;
    Shape footprint;
    bool isAdjusted = false;
    double pixel = 1;          // the size of a pixel, in the unit of the solution's residuals
    double rms = NAN;          // root mean square error of its tie points, in pixels
    int32_t observations = 0;  // of tie points
    Vector3 oldPosition = nowhere, newPosition = nowhere;  // the position of its camera
};

struct ReportedCamera {
    std::string name;
    Ref<IFrameXform5> oldModel, newModel;  // for the first image that it took; before may be null
    int32_t images = 0;
};

struct ReportedPoint {
    int32_t id = 0;
    std::string label;
    Vector3 surveyedPlace = nowhere, adjustedPlace = nowhere;
    static constexpr double unusedAccuracy =
        -2;  // an accuracy that says: the value doesn't count; others below 0 are unknown
    double accuracy = NAN, heightAccuracy = NAN;
    int32_t measurements = 0;
    struct Observation {
        size_t image;  // index in the report's images
        double x, y;   // residuals, in pixels
    };
    std::vector<Observation> observations;

    bool isCompared() const { return !observations.empty() && isPlace(surveyedPlace) && isPlace(adjustedPlace); }
    Vector3 difference() const;  // adjusted minus surveyed; NaN where the survey doesn't count
    double reprojectionError() const;
    bool isFarOff(double resolution) const;  // in any direction
};

struct ReportedPoints {
    std::vector<ReportedPoint> points;       // those that the adjustment has used, in its order
    std::array<ErrorSpread, 3> differences;  // of points that can be compared

    size_t observedCount() const;
    ErrorSpread observations() const;         // how many observations each observed point has
    std::array<double, 2> residuals() const;  // root mean squares over all observations, in x and y
    bool areLabelled() const;                 // whether all of them have a label
};

// The result of a check. Reports write it as a number.
enum class CheckResult : int32_t { notUsed = -1, pass = 0, warning = 1, error = 2 };

struct AdjustmentReportData {
    std::string project, scratchFolder, outputFolder;
    bool isFrame = false;     // taken by frame cameras; false: by satellites
    SpatialReference map;     // the catalog's map, or another one when that isn't true to scale
    double resolution = NAN;  // mean cell size

    std::vector<ReportedImage> images;   // sorted by id
    std::vector<size_t> adjustedImages;  // indices of those that were adjusted, in the order of the solution
    int32_t adjustedCount = 0;           // for cameras, only images with a known place count
    bool isOblique = false;
    std::array<ErrorSpread, 3> moves;  // of cameras, by the adjustment
    // Least and greatest standard deviation of x, y, z, omega, phi and kappa.
    std::array<std::array<double, 2>, 6> deviations;
    std::vector<std::string> cameraNames;  // from the files' metadata
    std::vector<ReportedCamera> cameras;

    int64_t tieObservations = 0, solutionPoints = 0;
    double overallRMS = NAN, sigmaNaught = NAN;
    std::vector<int64_t> folds;           // how many points are seen by so many images
    std::array<int64_t, 11> histogram{};  // of residuals, in steps of 0.2 pixels
    struct Pair {
        size_t firstImage, secondImage;  // indices of images, the lower first
        int32_t points;                  // how many both see
    };
    std::vector<Pair> pairs;

    ReportedPoints control, checks;

    std::map<std::string, std::string> missingFigures;  // figures that couldn't be made, and why
    int32_t mostOverlap = -1, leastOverlap = -1;        // set by the figures
    double controlScale = 1, positionScale = 1;

    std::string verticalName() const;  // of the reference of heights; empty when unknown
    ErrorSpread observationsPerImage() const;
    double metresPerUnit() const { return map.isProjected() ? map.unitFactor() : 0; }
    // All lengths have the map's unit, heights and accuracies as well; in maps of degrees, heights are in metres.
    double metresPerLength() const { return map.isProjected() ? map.unitFactor() : 1; }
    bool hasControl() const { return control.observedCount() > 0; }
    const ReportedCamera* mainCamera() const;  // the camera that took most of the images; null without one

    CheckResult cameraCheck() const, errorCheck() const, imageCheck() const, observationCheck() const,
        controlCheck() const, residualCheck() const, pointCheck() const;
    double meanObservations() const {
        return static_cast<double>(tieObservations) / static_cast<double>(solutionPoints);
    }
};

}  // namespace vexa
