// What an adjustment is asked: the images of a block with the cameras that took them, the points that they share, and what is
// known of the ground. It comes as a JSON document (".bai"); large blocks have their points beside it (".bpf").
#pragma once

#include "adjustment_engine/block.h"

#include <map>
#include <string>

namespace vexa {

struct BlockDescription {
    struct Measurement {
        int32_t point = 0;
        Coord place{};        // image coordinates: from the first pixel's centre to the right and up
        double height = NAN;  // of the ground, where the image lies over a raster of heights
    };
    struct Image {
        int32_t id = 0;
        std::string name, camera;
        Vector3 centre{NAN, NAN, NAN};
        OrientationAngles angles{NAN, NAN, NAN};
        bool clockwise = true;
        int32_t polarity = -1;
        std::array<double, 6> film{};  // from image coordinates, as PlaneXform has them
        // As far as the measuring devices tell; infinite otherwise. Map units, and degrees.
        Vector3 centreDeviations{INFINITY, INFINITY, INFINITY}, angleDeviations{INFINITY, INFINITY, INFINITY};
        bool rollingShutter = false;
        std::vector<double> rational;   // the 90 numbers of a satellite image's model instead
        double level = NAN;             // at which that is shown
        int32_t columns = 0, rows = 0;  // where it tells them
        std::vector<Measurement> points;

        std::string called() const { return name.empty() ? std::to_string(id) : name; }
        double pixelSize() const { return (std::hypot(film[1], film[4]) + std::hypot(film[2], film[5])) / 2; }
    };
    struct Camera {
        double focalLength = 0;  // units of the film, as all of it
        Coord principalPoint{};
        std::array<double, 6> lens{};  // K0 to K3, P1, P2, from true places onto the film
    };
    struct ControlPoint {
        int32_t id = 0, type = 2;  // 3: only to check the result
        Vector3 place{};
        double along = NAN, height = NAN;  // deviations; infinite where it says nothing
    };

    std::string type, unit;
    std::map<std::string, std::string> options;
    std::vector<Image> images;
    std::map<std::string, Camera> cameras;
    std::vector<ControlPoint> controlPoints;

    bool asks(const std::string& option, const char* value) const {
        const auto found = options.find(option);
        return found != options.end() && found->second == value;
    }

    // Raises what is wrong with the document.
    static BlockDescription read(const std::string& path);
};

}  // namespace vexa
