/*
 * Computes where the ray of a pixel meets the ground and which pixel sees a given place. The
 * constructor checks the metadata, derives the times of the lines and the known period, aligns the
 * signs of the attitudes and only then calls toGround for the values that wrap longitudes and
 * start the search. Both directions lead from a line to its time and on to position, velocity and
 * attitude; toImage undoes the steps of toGround in reverse. A grid of toGround results feeds the
 * polynomials of fit.
 */
#include "sensor/satellite/pushbroom.h"

#include "platform/com/error.h"
#include "sensor/satellite/line_scanner.h"

namespace vexa {
namespace {

// Cubic interpolation between samples with equal steps. `place` is counted in steps.
template<size_t N> std::array<double, N> sampleAt(const std::vector<double>& samples, double place) {
    // Four neighbouring samples are needed, so the window is kept within the data. With 5 samples,
    // place 2.25 gives last = 2, first = 1 and x = 1.25, which uses samples 1 to 4; place 3.5
    // keeps that window with x = 2.5. Fewer than four samples would reverse the bounds of the
    // clamp, and the constructor demands five.
    const auto last = static_cast<double>(samples.size() / N) - 3;
    const double first = std::clamp(std::floor(place), 1.0, last) - 1, x = place - first;
    const double weights[4] = {-(x - 1) * (x - 2) * (x - 3) / 6, x * (x - 2) * (x - 3) / 2, -x * (x - 1) * (x - 3) / 2,
                               x * (x - 1) * (x - 2) / 6};
    std::array<double, N> value{};
    const double* sample = samples.data() + static_cast<size_t>(first) * N;
    for (const double weight : weights)
        for (double& part : value) part += weight * *sample++;
    return value;
}

double square(const Quaternion& q) { return q[0] * q[0] + q[1] * q[1] + q[2] * q[2] + q[3] * q[3]; }
Quaternion inverse(const Quaternion& q) { return {-q[0], -q[1], -q[2], q[3]}; }
// Interpolated attitudes aren't of unit length, so the result is divided by the squared length of
// the quaternion. For {0, 0, 1, 1} that is 2, and (1, 0, 0) becomes (0, 1, 0), a quarter turn
// about z.
Vector3 turned(const Quaternion& by, const Vector3& v) {
    const Vector3 axis{by[0], by[1], by[2]}, across = scaled(cross(axis, v), 2 / square(by));
    return plus(v, plus(scaled(across, by[3]), cross(axis, across)));
}

constexpr double lightSpeed = 299792458, earthRadius = 6371000;

// Corrects a ray for atmospheric refraction by turning it towards the nadir. The place on the ground moves by 2.3 m
// times tan i / cos² i, where i is the angle of incidence.
Vector3 refracted(const Vector3& from, const Vector3& ray, double share) {
    const double distanceFromCentre = lengthOf(from);
    if (distanceFromCentre < earthRadius + 1e5) return ray;  // a sensor within the atmosphere: refraction is negligible
    const Vector3 nadir = scaled(from, -1 / distanceFromCentre);
    // The law of sines in the triangle of the earth's centre, the sensor and the ground turns the
    // angle at the sensor into the angle of incidence. The earth counts as a sphere here.
    const double down = dot(ray, nadir),
                 sine = distanceFromCentre / earthRadius * std::sqrt(std::max(0.0, 1 - down * down));
    const double cosine = std::sqrt(std::max(0.04, 1 - sine * sine));  // the approximation fails near the horizon
    const double distance = distanceFromCentre * down - earthRadius * cosine;
    if (!(distance > 0)) return ray;
    // The vector that is added is perpendicular to the ray and as long as the sine of the angle at
    // the sensor. Over the whole distance this shifts the ray sideways by 2.3 sin i / cos² i
    // metres, and the slanted ground divides by cos i once more. A share of -1 takes the
    // correction back.
    const double turn = share * 2.3 * distanceFromCentre / earthRadius / (cosine * cosine * distance);
    return plus(ray, scaled(minus(nadir, scaled(ray, down)), turn));
}

}  // namespace

Pushbroom::Pushbroom(const PushbroomScene& scene) : scene_(scene) {
    const auto need = [](bool holds, const char* text) {
        if (!holds) fail(E_INVALIDARG, text);
    };
    need(scene.rows > 0 && scene.columns > 0 && scene.firstLineTime >= 0 && scene.lineRate > 0,
         "The scene needs its size and the times of its lines.");
    need(scene.focalLength > 0 && scene.pixelSize > 0, "The scene needs the focal length and the size of its pixels.");
    need(scene.orbitStart >= 0 && scene.orbitStep > 0 && scene.positions.size() >= 15 &&
             scene.velocities.size() == scene.positions.size(),
         "The scene needs five places and speeds of its orbit.");
    need(scene.attitudeStart >= 0 && scene.attitudeStep > 0 && scene.attitudes.size() >= 20,
         "The scene needs five attitudes.");
    need(square(scene.alignment) > 0, "The alignment of the sensor is no turn.");

    // The times of lines are linear between two measured ones.
    timeBefore_ = timeAfter_ = 1 / scene.lineRate;
    breakTime_ = scene.firstLineTime;
    if (scene.lineTimeCount >= 2) {
        const auto& t = scene.lineTimes;
        // The array holds line, time, line, time and so on. The second pair becomes the break, and
        // a third pair gives the time per line behind it.
        timeBefore_ = timeAfter_ = (t[3] - t[1]) / (t[2] - t[0]);
        if (scene.lineTimeCount > 2) timeAfter_ = (t[5] - t[3]) / (t[4] - t[2]);
        breakLine_ = t[2];
        breakTime_ = scene.lineTimeBase + t[3];
        // With opposite signs one time would belong to two lines. Two negative rates pass, and the
        // lines then run against time. Pairs with equal line numbers are refused here too.
        need(timeBefore_ * timeAfter_ > 0 && std::isfinite(timeBefore_ * timeAfter_),
             "The measured times of the lines contradict.");
    }
    const auto steps = [](const std::vector<double>& samples, size_t parts) {
        return static_cast<double>(samples.size() / parts - 1);
    };
    start_ = std::max(scene.orbitStart, scene.attitudeStart);
    end_ = std::min(scene.orbitStart + steps(scene.positions, 3) * scene.orbitStep,
                    scene.attitudeStart + steps(scene.attitudes, 4) * scene.attitudeStep);
    for (const double line : {3.0, scene.rows - 3.0})
        need(timeOf(line) >= start_ && timeOf(line) <= end_, "Orbit and attitude don't cover the scene.");

    // A quaternion and its negative are the same rotation. Neighbours get the same sign, since interpolation between
    // opposite signs would pass through zero.
    std::vector<double>& all = scene_.attitudes;
    // Each attitude is compared with a neighbour that already has its final sign, so one pass is
    // enough. It must run before the first toGround below, which interpolates these values.
    for (size_t i = 4; i + 4 <= all.size(); i += 4) {
        double same = 0;
        for (size_t k = i; k < i + 4; ++k) same += all[k] * all[k - 4];
        if (same < 0)
            for (size_t k = i; k < i + 4; ++k) all[k] = -all[k];
    }

    const double middle = (scene.columns - 1) / 2.0;
    // During this call longitude_ is still 0. Afterwards it is the centre around which toGround
    // wraps longitudes; if the ray misses, it stays 0.
    if (const auto ground = toGround({middle, -(scene.rows - 1) / 2.0}, 0)) longitude_ = ground->x;
    const auto first = toGround({middle, -3}, 0), last = toGround({middle, 3.0 - scene.rows}, 0);
    if (first && last) {
        top_ = toGeocentric({first->x, first->y, 0});
        const Vector3 down = minus(toGeocentric({last->x, last->y, 0}), top_);
        if (const double length = dot(down, down); length > 0) downDirection_ = scaled(down, (scene.rows - 6) / length);
    }
}

double Pushbroom::timeOf(double line) const {
    return breakTime_ + (line - breakLine_) * (line > breakLine_ ? timeAfter_ : timeBefore_);
}
double Pushbroom::lineOf(double time) const {
    const double passed = time - breakTime_;
    // The sign of the quotient tells the side of the break even when time runs against the lines,
    // where the sign of the passed time alone would mislead.
    return breakLine_ + passed / (passed / timeAfter_ > 0 ? timeAfter_ : timeBefore_);
}

Pushbroom::Moment Pushbroom::momentAt(double time) const {
    const double orbit = (time - scene_.orbitStart) / scene_.orbitStep;
    return {sampleAt<3>(scene_.positions, orbit), sampleAt<3>(scene_.velocities, orbit),
            sampleAt<4>(scene_.attitudes, (time - scene_.attitudeStart) / scene_.attitudeStep)};
}

std::optional<Coord> Pushbroom::toGround(Coord image, double height) const {
    const double time = timeOf(-image.y);
    if (!(time > start_ && time < end_)) return std::nullopt;
    const Moment moment = momentAt(time);
    const double along = scene_.pixelSize * image.x;
    const Vector3 detector{scene_.offsetX + std::sin(scene_.rotation) * along,
                           scene_.offsetY - std::cos(scene_.rotation) * along, scene_.focalLength};
    const Vector3 seen = turned(moment.attitude, plus(turned(scene_.alignment, detector), scene_.alignmentOffset));
    // Aberration of light: a moving sensor sees the ground displaced in the direction of its flight.
    const Vector3 ray = unit(minus(unit(seen), scaled(moment.velocity, 1 / lightSpeed)));
    auto ground = groundOf(moment.position, refracted(moment.position, ray, 1), height);
    // With longitude_ = 179.99 a ground longitude of -179.9 becomes 180.1.
    if (ground) ground->x = longitude_ + std::remainder(ground->x - longitude_, 360.0);
    return ground;
}

std::optional<Coord> Pushbroom::toImage(const WKSPointZ& place) const {
    const Vector3 ground = toGeocentric({place.x, place.y, place.z});
    const double sine = std::sin(scene_.rotation), cosine = std::cos(scene_.rotation);
    // toGround adds the offset after the alignment, so it is turned back into the sensor's axes
    // before it can be subtracted from a detector's place.
    const Vector3 shift = turned(inverse(scene_.alignment), scene_.alignmentOffset);
    Coord detectorPlace{};  // the place in the line of detectors (x) and its distance from that line (y), in pixels
    const auto look = [&](double line) {
        const Moment now = momentAt(timeOf(line));
        const Vector3 toPlace = minus(ground, now.position);
        const Vector3 ray = plus(refracted(now.position, unit(toPlace), -1), scaled(now.velocity, 1 / lightSpeed));
        const Vector3 inside = turned(inverse(scene_.alignment), turned(inverse(now.attitude), ray));
        const double length = (scene_.focalLength + shift[2]) / inside[2];
        const double u = length * inside[0] - shift[0] - scene_.offsetX,
                     v = length * inside[1] - shift[1] - scene_.offsetY;
        detectorPlace = {(sine * u - cosine * v) / scene_.pixelSize, (cosine * u + sine * v) / scene_.pixelSize};
        return dot(toPlace, ground) < 0;  // false: the place is on the far side of the earth
    };

    // With negative times per line the end of the period has the smaller line number, hence the
    // sorting.
    auto [first, last] = std::minmax({lineOf(start_), lineOf(end_)});
    double previousLine = std::clamp(3 + dot(minus(ground, top_), downDirection_), first, last);
    if (!std::isfinite(previousLine)) return std::nullopt;
    look(previousLine);
    // The offset is in pixels, which is roughly a number of lines, so it yields the second point
    // that the secant method needs.
    double offBefore = detectorPlace.y,
           line = std::clamp(previousLine + std::clamp(offBefore, -100.0, 100.0), first, last);
    for (int round = 0; round < 30; ++round) {
        const bool visible = look(line);
        const double step =
            line == previousLine ? 0 : detectorPlace.y * (line - previousLine) / (offBefore - detectorPlace.y);
        if (std::fabs(step) < 1e-4 || detectorPlace.y == 0) {
            // A search that stops at an end of the known period is no hit, so the line must lie
            // strictly inside.
            const bool found = visible && std::fabs(detectorPlace.y) < 0.1 && line > first && line < last;
            return found ? std::optional(Coord{detectorPlace.x, -(line + step)}) : std::nullopt;
        }
        previousLine = line;
        offBefore = detectorPlace.y;
        line = std::clamp(line + step, first, last);
        if (!std::isfinite(line)) return std::nullopt;
    }
    return std::nullopt;
}

Pushbroom::Pairs Pushbroom::pairs(double minHeight, double maxHeight) const {
    // The loops include their upper bounds, which makes up to 5 * 11 * 11 = 605 pairs; rays
    // without ground are left out of both vectors.
    constexpr int steps = 10, levels = 4;
    Pairs pairs;
    for (int level = 0; level <= levels; ++level)
        for (int row = 0; row <= steps; ++row)
            for (int column = 0; column <= steps; ++column) {
                const Coord image{(scene_.columns - 1.0) * column / steps, (1.0 - scene_.rows) * row / steps};
                const double height = minHeight + (maxHeight - minHeight) * level / levels;
                const auto ground = toGround(image, height);
                if (!ground) continue;
                pairs.ground.push_back({ground->x, ground->y, height});
                pairs.image.push_back(image);
            }
    return pairs;
}

ScenePolynomials Pushbroom::fit(const Pairs& pairs) const {
    ScenePolynomials polynomials{RpcModel::fit(pairs.ground, pairs.image), {}};
    // The fit's tolerance is in pixels, so degrees are scaled to units of about a pixel.
    const auto& scene = polynomials.toImage.values;
    const double longitude = scene[3], latitude = scene[2],
                 step = std::max(scene[7], scene[8]) / std::max(scene_.rows, scene_.columns);
    std::vector<WKSPointZ> imagePoints;
    std::vector<Coord> mapPoints;
    for (size_t i = 0; i < pairs.image.size(); ++i) {
        const WKSPointZ& ground = pairs.ground[i];
        imagePoints.push_back({pairs.image[i].x, -pairs.image[i].y, ground.z});
        mapPoints.push_back({std::remainder(ground.x - longitude, 360) / step, (latitude - ground.y) / step});
    }
    polynomials.toMap = RpcModel::fitPlain(imagePoints, mapPoints);
    auto& back = polynomials.toMap.values;
    // Only the offsets and scales of the two results carry the unit, so these four numbers bring
    // the model back to degrees without another fit.
    back[0] = latitude + back[0] * step;
    back[5] *= step;
    back[1] = longitude + back[1] * step;
    back[6] *= step;
    return polynomials;
}

}  // namespace vexa
