// The measurements and points of a block, for images of every kind. Each kind of adjustment takes them from the
// description, moves its images until they agree, and writes the results beside them.
#pragma once

#include "engine/description.h"

#include "adjustment_engine/bundle.h"

#include <functional>

namespace vexa {

struct Sightings {
    struct Point {
        int32_t id = 0;
        const BlockDescription::ControlPoint* control = nullptr;  // the control or check point, if it is one
        // The place that was found, in the map of the description, and its standard deviations.
        Vector3 place{NAN, NAN, NAN}, deviations{NAN, NAN, NAN};
        bool isUsed = true, isSeenFromOnePlace = false;

        int32_t type() const { return control ? control->type : 1; }
        bool isControl() const { return type() == 2; }
    };
    struct Sight {
        int32_t image = 0, point = 0;  // indices into `images` and `points`
        Coord place{};                 // image coordinates
        double height = NAN;           // of the ground, from an elevation raster
        Coord residual{NAN, NAN};      // from the measurement to where the image's model shows the point
        bool isUsed = true;
    };
    std::vector<const BlockDescription::Image*> images;
    std::vector<Point> points;
    std::vector<Sight> sights;  // sorted by point
    Vector3 unit{1, 1, 1};      // size of the map's units, in the unit of reported lengths
    std::vector<std::string> warnings;

    // `lacks` tells why an image can't take part, as in "tells of no camera"; null when it can.
    Sightings(const BlockDescription& description,
              const std::function<const char*(const BlockDescription::Image&)>& lacks);

    // The control points as observations. Those without a known accuracy get the usual deviation.
    std::vector<KnownPlace> controls(double usualDeviation) const;

    // Called once sights are judged: control points without a sight in use are put out of use, with a warning. The
    // warning says where the images see the point when at least `minImages` images do.
    void judgeControls(int32_t minImages = 2);
    // The root mean square error of control points (type 2) or check points (type 3), in plan and in height.
    std::optional<Coord> errorOfSurveyed(int32_t type) const;

    // Root mean squares are for one coordinate, x and y alike. That of the whole block is from the sights of tie
    // points, or from those of control points when no tie point is in use.
    static double rmsOf(double squares, double sights) { return std::sqrt(squares / (2 * sights)); }
    double rms() const;
};

}  // namespace vexa
