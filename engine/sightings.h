// What the images of a block see, and what is known of the places: the same for images of every kind. Each kind gathers it from the
// description, moves its images until they agree, and writes beside points and sights what came of it.
#pragma once

#include "engine/description.h"

#include "adjustment_engine/bundle.h"

#include <functional>

namespace vexa {

struct Sightings {
    struct Point {
        int32_t id = 0;
        const BlockDescription::ControlPoint* known = nullptr;  // or one that only checks
        Vector3 place{NAN, NAN, NAN};                           // that was found, in the map of the description
        bool used = true, isSeenFromOnePlace = false;

        int32_t type() const { return known ? known->type : 1; }
        bool isControl() const { return type() == 2; }
    };
    struct Sight {
        int32_t image = 0, point = 0;  // among these images and points
        Coord at{};                    // image coordinates
        double height = NAN;           // of the ground, as a raster has it
        Coord missed{NAN, NAN};        // from there to where the point should show up
        bool used = true;
    };
    std::vector<const BlockDescription::Image*> images;
    std::vector<Point> points;
    std::vector<Sight> sights;  // point by point
    Vector3 unit{1, 1, 1};      // of places, beside that in which lengths are told
    std::vector<std::string> warnings;

    // `lacks` says what an image would need to take part, as in "tells of no camera"; null when it has all.
    Sightings(const BlockDescription& asked, const std::function<const char*(const BlockDescription::Image&)>& lacks);

    // Control points for an adjustment, with a usual deviation where nobody told how exact they are.
    std::vector<KnownPlace> controls(double usualDeviation) const;

    // Of the block, once sights have been judged; warns of control points that none in use shows. So many sights tell where one is.
    void judgeControls(int32_t enough = 2);
    // How far control points (2), or those that only check (3), lie from where the images see them: along the ground, and in height.
    std::optional<Coord> missOfKnown(int32_t type) const;

    // Root mean squares are of one coordinate here, in x and y alike: for the whole block, of the sights of tie points; without any, of
    // control points.
    static double rmsOf(double squares, double sights) { return std::sqrt(squares / (2 * sights)); }
    double rms() const;
};

}  // namespace vexa
