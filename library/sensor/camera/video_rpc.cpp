// Fits rational polynomial coefficients (RPC) to a video camera's view, over the part of the image that shows ground
// and at several heights.
#include "sensor/camera/video_scene.h"

#include "platform/com/error.h"
#include "platform/core/least_squares.h"
#include "platform/geometry/earth_ray.h"
#include "xform/rpc_model.h"

namespace vexa {
namespace {

constexpr int steps = 16;  // across and down the image
constexpr int levels = 5;

// Visits 17 by 17 points, since both edges of the image are included.
template<class Work> void overImage(const Box2& image, const Work& work) {
    for (int row = 0; row <= steps; ++row)
        for (int column = 0; column <= steps; ++column)
            work(Coord{image.xMin + image.width() * column / steps, image.yMin + image.height() * row / steps});
}

// fmin and fmax skip not-a-number, so points without a height don't spoil the range. The middle of
// an empty range is not-a-number.
struct Range {
    double minimum = INFINITY, maximum = -INFINITY;
    void add(double value) { minimum = std::fmin(minimum, value), maximum = std::fmax(maximum, value); }
    double middle() const { return (minimum + maximum) / 2; }
};

}  // namespace

// Samples ground points at five heights, normalises them and solves two linear fits, one for lines
// and one for samples.
std::array<double, 92> rpcRecordOf(const VideoScene& scene) {
    const Geocentric cameraPosition = scene.view.rays.position;
    const Geodetic camera = toGeodetic(cameraPosition);
    Range heights;
    overImage(scene.image, [&](Coord point) { heights.add(scene.groundAt(point).height); });
    const double centre = scene.terrain ? scene.groundAt(scene.image.centre()).height : scene.height;
    const double height = std::floor((std::isfinite(centre) ? centre : heights.middle()) * 1000) / 1000,
                 above = camera.height - heights.maximum;
    // Without any ground height the maximum is -infinity and `above` is infinite, which fails
    // here, as does a camera below the highest ground.
    if (!(above > 0 && above < INFINITY)) fail(E_FAIL, "The image shows no ground.");
    // Heights 100 m above and below the ground, less for a low camera: a polynomial can't follow places close to the
    // camera.
    const double heightScale =
        std::ceil(std::max({heights.maximum - height + 1, height - heights.minimum + 1, std::min(100.0, above / 10)}));

    struct Sample {
        Coord image;
        Geodetic ground;
    };
    std::vector<Sample> samples;
    Range longitudes, latitudes;
    for (int level = 0; level < levels; ++level)
        overImage(scene.image, [&](Coord point) {
            // The levels run from -1 to 1 times the scale: a height of 200 with a scale of 100
            // gives 100, 150, 200, 250 and 300.
            const double here = height + heightScale * (2.0 * level / (levels - 1) - 1);
            const Geocentric ray = scene.view.rays.directionOf(point);
            const double distance = distanceToEarth(cameraPosition, ray, here);
            // Negated so that a distance of not-a-number drops the ray too.
            if (!(distance < scene.maxDistance)) return;
            Geodetic ground = toGeodetic(plus(cameraPosition, scaled(ray, distance)));
            // Keeps longitudes continuous across the 180th meridian: for a camera at 179.9, ground
            // at -179.9 becomes 180.1, and the range stays narrow.
            ground.longitude = camera.longitude + std::remainder(ground.longitude - camera.longitude, 360);
            samples.push_back({point, ground});
            longitudes.add(ground.longitude);
            latitudes.add(ground.latitude);
        });

    // Each fit has 20 unknowns, so this asks for twice as many samples.
    if (samples.size() < 40) fail(E_FAIL, "The image shows too little ground for a model.");

    // Offsets and scales are rounded to a ten-thousandth of a degree, as in published records.
    const auto normalOf = [](const Range& range) {
        // Rounding the offset down and the scale up keeps normalised values between -1 and 1. A
        // range from 10.00012 to 10.00058 has offset 10.0003 and scale 0.0003, which gives -0.6 to
        // 0.93.
        const double offset = std::floor(range.middle() * 10000) / 10000;
        return std::pair(offset, std::ceil((range.maximum - offset) * 10000) / 10000);
    };
    const auto [longitude, longitudeScale] = normalOf(longitudes);
    const auto [latitude, latitudeScale] = normalOf(latitudes);
    const Box2& image = scene.image;
    const double line = -image.centre().y, sample = image.centre().x, lineScale = image.height() / 2,
                 sampleScale = image.width() / 2;

    Eigen::MatrixXd terms(samples.size(), 20), values(samples.size(), 2);
    for (size_t i = 0; i < samples.size(); ++i) {
        const auto row = static_cast<Eigen::Index>(i);
        const auto& [point, ground] = samples[i];
        std::array<double, 20> term;
        rpcTerms((ground.longitude - longitude) / longitudeScale, (ground.latitude - latitude) / latitudeScale,
                 (ground.height - height) / heightScale, term.data());
        for (size_t k = 0; k < term.size(); ++k) terms(row, static_cast<Eigen::Index>(k)) = term[k];
        values(row, 0) = (-point.y - line) / lineScale;
        values(row, 1) = (point.x - sample) / sampleScale;
    }
    // The denominators are fixed at 1, which makes the problem linear; each column of the result
    // holds the 20 coefficients of one numerator.
    const Eigen::MatrixXd fitted = leastSquares(terms, values);

    std::array<double, 92> record{0,      0,         line,        sample,        latitude,       longitude,
                                  height, lineScale, sampleScale, latitudeScale, longitudeScale, heightScale};
    for (size_t part = 0; part < 2; ++part) {
        // Numerators begin at 12 and 52, denominators at 32 and 72. A column can be copied in one
        // piece because Eigen stores this matrix by columns.
        std::copy_n(fitted.col(static_cast<Eigen::Index>(part)).data(), 20, record.begin() + 12 + 40 * part);
        record[32 + 40 * part] = 1;
    }
    return record;
}

}  // namespace vexa
