// The input of an adjustment: the images of a block and their cameras, the points that they share, and what is known of
// the ground. It comes as a JSON document (".bai"). Large blocks have their points in a file beside it (".bpf").
#pragma once

#include "adjustment_engine/block.h"
#include "platform/core/json.h"
#include "platform/core/settings.h"

#include <nlohmann/json.hpp>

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
        std::array<double, 6> film{};  // affine, from image coordinates to the film, as in PlaneXform
        // Standard deviations of the instruments, in map units and degrees; infinite when unknown.
        Vector3 centreDeviations{INFINITY, INFINITY, INFINITY}, angleDeviations{INFINITY, INFINITY, INFINITY};
        bool rollingShutter = false;
        std::vector<double> rational;   // the 90 numbers of a satellite image's model, in place of a camera
        double level = NAN;             // the height at which a satellite image is shown
        int32_t columns = 0, rows = 0;  // 0 when the document doesn't say
        std::vector<Measurement> points;

        std::string nameInMessages() const { return name.empty() ? std::to_string(id) : name; }
        double pixelSize() const { return (std::hypot(film[1], film[4]) + std::hypot(film[2], film[5])) / 2; }
    };
    struct Camera : FilmCamera {
        double firstFocalLength = 0;     // before any adjustment
        double measuredFocalLength = 0;  // in this very lens; 0 when the document doesn't tell it
    };
    struct ControlPoint {
        int32_t id = 0, type = 2;  // type 3 only checks the result
        Vector3 place{};
        double horizontalDeviation = NAN,
               height = NAN;  // standard deviations; NaN: unknown, infinite: the point says nothing
        std::string name;

        std::string nameInMessages() const { return name.empty() ? std::to_string(id) : name; }
    };

    std::string type, unit;
    Json map;  // as the document tells it
    std::map<std::string, std::string, NoCaseLess> options;
    std::vector<Image> images;
    std::map<std::string, Camera> cameras;
    std::vector<ControlPoint> controlPoints;

    bool hasOption(const std::string& option, const char* value) const {
        const auto found = options.find(option);
        return found != options.end() && found->second == value;
    }

    // Raises a message on what is wrong when the document isn't valid.
    static BlockDescription read(const std::string& path);
};

}  // namespace vexa
