/*
 * Turns the position, angles and image size of a platform's camera into a projection, and finds
 * where the ground begins in its images. The setters check their input and keep sines, cosines and
 * focal lengths; view() chains the turns into one rotation for a FrameCamera, with which
 * PlatformView converts between pixels and places. Of the functions at the end, groundSeenFrom
 * looks at a grid of heights, while topRowsWithGround and groundAround ask the caller's ToGround
 * and share one search for the horizon, in which not-a-number means sky.
 */
#include "sensor/camera/platform_camera.h"

#include "platform/com/error.h"
#include "platform/geometry/earth_ray.h"
#include "platform/geometry/vector3.h"
#include "sensor/camera/attitude.h"
#include "xform/through.h"

#include <cmath>
#include <numeric>

namespace vexa {
namespace {

PlatformCamera::Turn turnBy(double radians) { return {std::cos(radians), std::sin(radians)}; }

// Rotates two perpendicular axes in their plane, the first towards the second.
void turn(Vector3& first, Vector3& second, const PlatformCamera::Turn& by) {
    // The copy is needed because `first` is overwritten before `second` is worked out. A quarter
    // turn (cosine 0, sine 1) makes `first` the old `second`, and `second` the negated old
    // `first`.
    const Vector3 from = first;
    first = plus(scaled(from, by.cosine), scaled(second, by.sine));
    second = minus(scaled(second, by.cosine), scaled(from, by.sine));
}

struct Horizon {
    double y = NAN;  // in the image
    WKSPointZ ground{NAN, NAN, NAN};
};
// Searches the columns below image points that show the sky. Returns the topmost point of each that shows ground, to a
// hundredth of a pixel.
std::vector<Horizon> horizonsBelow(std::vector<Coord> sky, double bottom, const ToGround& toGround) {
    // Each column keeps a bracket: sky[i].y is the sky just above, horizons[i].y the ground found
    // so far. The 13 rounds divide it by 32, by 16 and eleven times by 2, about a million in all,
    // so 10,000 rows shrink to 0.0095 of a row.
    std::vector<Horizon> horizons(sky.size());
    std::vector<size_t> searched(sky.size());
    std::iota(searched.begin(), searched.end(), size_t{0});
    for (int round = 0; round < 13 && !searched.empty(); ++round) {
        // Two rounds look for a narrow crest above other sky. The others halve what is left.
        const size_t steps = round == 0 ? 32 : round == 1 ? 16 : 2, tried = round == 0 ? steps : steps - 1;
        // After the first round the lower end of the bracket is known to show ground, so the last
        // step isn't tried again.
        std::vector<WKSPointZ> places;
        for (const size_t i : searched)
            for (size_t step = 1; step <= tried; ++step) {
                const double end = round == 0 ? bottom : horizons[i].y;
                places.push_back({sky[i].x, sky[i].y + (end - sky[i].y) * double(step) / double(steps), noHeight});
            }
        std::vector<WKSPointZ> ground = places;
        toGround(ground);
        for (size_t k = 0; k < searched.size(); ++k) {
            const size_t i = searched[k], start = k * tried;
            size_t first = start;
            while (first < start + tried && std::isnan(ground[first].x)) ++first;
            if (first < start + tried) horizons[i] = {places[first].y, ground[first]};
            // The point above the first ground becomes the upper end. With sky at -10 and ground
            // at -20, a try at -15 moves the lower end there if it shows ground, and otherwise the
            // upper end.
            if (first > start) sky[i].y = places[first - 1].y;
        }
        // Drops columns without ground. That happens after the first round, since later rounds
        // keep the ground they have.
        std::erase_if(searched, [&](size_t i) { return std::isnan(horizons[i].y); });
    }
    return horizons;
}

// False for not-a-number, which the setters thus refuse wherever they ask here.
bool isWithin(double value, double lowest, double highest) { return value >= lowest && value <= highest; }

}  // namespace

std::optional<Coord> PlatformView::groundAt(Coord pixel, double height, bool fromBelow) const {
    const FrameCamera::Pose pose = camera.poseAt(0);
    return groundOf(pose.position, camera.directionOf(pose, {pixel.x - axis.x, pixel.y - axis.y}), height, fromBelow);
}

std::optional<Coord> PlatformView::pixelOf(const Geodetic& place) const {
    if (!std::isfinite(place.longitude) || !isWithin(place.latitude, -90, 90)) return std::nullopt;
    const auto film = camera.filmOf(camera.poseAt(0), toGeocentric(place));
    if (!film) return std::nullopt;
    return Coord{film->x + axis.x, film->y + axis.y};
}

double PlatformView::slopeOf(Coord pixel) const {
    const Vector3 ray = camera.directionOf(camera.poseAt(0), {pixel.x - axis.x, pixel.y - axis.y});
    // `up` has length 1, so the dot product is the part of the ray along the vertical and the rest
    // is horizontal. A ray that falls 1 while going 2 ahead gives -0.5.
    const double rise = dot(ray, up);
    return rise / lengthOf(minus(ray, scaled(up, rise)));
}

double PlatformView::distanceTo(const Geodetic& place) const {
    // Takes the vertical part out of the offset: a place 300 m ahead and 400 m below is 300 m
    // away.
    const Vector3 offset = minus(toGeocentric(place), camera.position);
    return lengthOf(minus(offset, scaled(up, dot(offset, up))));
}

bool PlatformCamera::setPosition(double newLongitude, double newLatitude, double newAltitude) {
    if (!isWithin(newLongitude, -180, 180) || !isWithin(newLatitude, -90, 90) || !(newAltitude > 0)) return false;
    longitude = newLongitude;
    latitude = newLatitude;
    altitude = newAltitude;
    setLocalFrame();
    // Position and attitude may come in either order, and the second completes the platform. A
    // valid pitch is at most 90 and so lies below `unset`.
    platformSet = platformSet || pitch < unset;
    return true;
}

bool PlatformCamera::setAttitude(double newRoll, double newPitch, double newHeading) {
    if (!isWithin(newRoll, -180, 180) || !isWithin(newPitch, -90, 90) || !isWithin(newHeading, -360, 360)) return false;
    roll = newRoll;
    pitch = newPitch;
    heading = newHeading;
    rollTurn = turnBy(roll * toRadians), pitchTurn = turnBy(pitch * toRadians),
    headingTurn = turnBy(heading * toRadians);
    platformSet = platformSet || altitude > 0;
    return true;
}

bool PlatformCamera::setImage(double newColumns, double newRows, double x, double y) {
    if (!(newColumns >= 1) || !(newRows >= 1)) return false;
    columns = newColumns;
    rows = newRows;
    principalX = x;
    principalY = y;
    // With 101 columns, 51 rows and no offsets the axis is at (50, -25). A positive y moves it
    // towards the first row.
    axis = {(columns - 1) / 2 + x, y - (rows - 1) / 2};
    if (horizontalFov > 0) setFocalLengths();
    return cameraSet = true;
}

bool PlatformCamera::setFieldOfView(double horizontal, double vertical) {
    if (!(horizontal > 0 && horizontal < 180) || !cameraSet) return false;
    horizontalFov = horizontal;
    // Without a vertical angle the horizontal one is scaled by the image's shape: 1000 rows, 2000
    // columns and 60 degrees give 30. This division is why setImage has to come first.
    verticalFov = vertical > 0 ? vertical : rows / columns * horizontal;
    setFocalLengths();
    frameSet = frameSet || relativeDip < unset;
    return true;
}

bool PlatformCamera::setMounting(double azimuth, double dip) {
    if (!isWithin(dip, -180, 90)) return false;
    relativeAzimuth = azimuth;
    relativeDip = dip;
    azimuthTurn = turnBy(azimuth * toRadians);
    dipTurn = turnBy(dip * toRadians);
    frameSet = frameSet || horizontalFov > 0;
    return true;
}

// Clears the values by which the setters tell what was already given. If pitch kept its value, the
// next setPosition would complete the platform without a new attitude.
void PlatformCamera::reset() {
    relativeDip = pitch = unset;
    cameraSet = frameSet = platformSet = false;
    columns = horizontalFov = altitude = 0;
}

void PlatformCamera::setFocalLengths() {
    // The focal lengths are in pixels: 2000 columns seen under 90 degrees give 1000 / tan(45
    // degrees) = 1000.
    horizontalFocalLength = columns / 2 / std::tan(horizontalFov / 2 * toRadians);
    verticalFocalLength = rows / 2 / std::tan(verticalFov / 2 * toRadians);
}

// The ellipsoid's normal leans away from the direction to the earth's centre, towards the nearer pole. The deflection
// therefore has a sign.
void PlatformCamera::setLocalFrame() {
    position = toGeocentric({longitude, latitude, altitude});
    // The deflection is the geodetic minus the geocentric latitude: about 0.19 degrees at 45
    // north, -0.19 at 45 south, and 0 at the equator and the poles.
    const double across = std::hypot(position[0], position[1]), centric = std::atan2(position[2], across) * toDegrees;
    longitudeTurn = turnBy((-90 - longitude) * toRadians);
    latitudeTurn = turnBy((centric - 90) * toRadians);
    deflectionTurn = turnBy((latitude - centric) * toRadians);
    centreDistance = lengthOf(position);
    localFrameSet = true;
}

PlatformView PlatformCamera::view() const {
    if (!localFrameSet) {  // old documents don't store the local frame
        // A copy is completed because view() is const. The call on it doesn't come here again,
        // since setLocalFrame sets the flag.
        PlatformCamera whole = *this;
        whole.setLocalFrame();
        return whole.view();
    }
    const auto& [cl, sl] = longitudeTurn;
    const auto& [cp, sp] = latitudeTurn;
    // The axes are in geocentric coordinates. At longitude 0 and latitude 0 both turns are -90
    // degrees, which gives east (0, 1, 0), north (0, 0, 1) and up (1, 0, 0).
    Vector3 right{cl, -sl, 0}, forward{sl * cp, cl * cp, -sp}, up{sl * sp, cl * sp, cp};  // east, north, up
    turn(up, forward, deflectionTurn);
    // `up` is taken after the deflection but before the platform's own turns, so slopes and
    // distances refer to the ellipsoid's normal however the platform is tilted.
    PlatformView view{.up = up, .axis = axis};
    // The order matters, since each turn works on axes that the earlier ones have moved. Heading
    // runs clockwise, positive pitch raises the view and positive roll leans `up` to the right;
    // the mounting follows in the platform's axes. Heading 90 and dip -90 with the other angles 0
    // look straight down, with the top of the image to the east.
    turn(forward, right, headingTurn);
    turn(forward, up, pitchTurn);
    turn(up, right, rollTurn);
    turn(forward, right, azimuthTurn);
    turn(forward, up, dipTurn);
    view.camera.position = position;
    view.camera.focalLength = horizontalFocalLength;
    // The rows are the camera's x, y and z axes. It looks along negative z, hence the negated
    // forward axis.
    view.camera.rotation = {right[0], right[1], right[2], up[0], up[1], up[2], -forward[0], -forward[1], -forward[2]};
    return view;
}

SeenGround groundSeenFrom(const PlatformCamera& camera, const Ground& ground) {
    constexpr int degrees = 360;
    const Rotation axes = localAxes(camera.position);
    const GridGeometry& grid = ground.grid();
    std::array<double, degrees> highestDips;
    highestDips.fill(-SeenGround::nothing);
    SeenGround visibleGround;
    for (int32_t row = 0; row < grid.rows; ++row)
        for (int32_t column = 0; column < grid.columns; ++column) {
            const Coord place = grid.centreOf(column, row);
            const double height = ground.heightAt(place);
            const Vector3 offset =
                minus(toGeocentric({place.x, place.y, isHeight(height) ? height : NAN}), camera.position);
            const auto along = [&](size_t i) {
                return offset[0] * axes[i] + offset[1] * axes[3 + i] + offset[2] * axes[6 + i];
            };
            const double north = along(0), east = along(1);
            // Dip and distance are stored even if they are not-a-number, before the cell is
            // skipped, so that both lists stay in step with the grid's cells.
            visibleGround.dips.push_back(std::atan2(-along(2), std::hypot(north, east)) * camera.toDegrees);
            visibleGround.distances.push_back(lengthOf(offset));
            if (std::isnan(visibleGround.dips.back())) continue;
            const double azimuth = std::atan2(east, north) * camera.toDegrees;
            // An azimuth of -0.5 becomes 359.5 and falls in slot 359. The remainder catches a tiny
            // negative azimuth whose sum rounds to 360.
            double& here = highestDips[static_cast<size_t>(azimuth < 0 ? azimuth + degrees : azimuth) % degrees];
            here = std::max(here, visibleGround.dips.back());
        }
    for (size_t i = 0; i < degrees; ++i) {
        // Degree 0 looks at 359, 0 and 1. A degree in which no cell's centre lies thus takes the
        // value of its neighbours.
        const double dip =
            std::max({highestDips[(i + degrees - 1) % degrees], highestDips[i], highestDips[(i + 1) % degrees]});
        visibleGround.horizon.push_back(dip > -SeenGround::nothing ? dip : SeenGround::nothing);
    }
    return visibleGround;
}

std::vector<double> topRowsWithGround(const PlatformCamera& camera, const ToGround& toGround) {
    constexpr double widest = 1e6;  // documents may hold any number
    if (camera.columns > widest) fail(E_FAIL, "No camera has an image of so many columns.");
    constexpr double together = 1024;  // each column needs many points at once
    std::vector<double> rows;
    for (double left = 0; left < camera.columns; left += together) {
        std::vector<WKSPointZ> ground;
        for (double column = left; column < std::min(left + together, camera.columns); ++column)
            ground.push_back({column, 0, noHeight});
        toGround(ground);
        std::vector<Coord> sky;
        for (size_t i = 0; i < ground.size(); ++i)
            if (std::isnan(ground[i].x)) sky.push_back({left + double(i), 0});
        // The horizons come in the order of `sky`. The iterator below advances at sky columns only
        // and so meets the matching entry.
        const std::vector<Horizon> horizons = horizonsBelow(sky, 1 - camera.rows, toGround);
        auto horizon = horizons.begin();
        for (const WKSPointZ& place : ground) {
            const double y = std::isnan(place.x) ? horizon++->y : 0;
            // A horizon at y = -12.3 gives row 13, the first whose centre isn't above it.
            rows.push_back(std::isnan(y) ? camera.rows : std::ceil(-y));
        }
    }
    return rows;
}

std::vector<WKSPointZ> groundAround(const PlatformCamera& camera, int32_t perSide, const ToGround& toGround) {
    // The border follows the outer edges of the pixels, half a pixel beyond their centres: 100
    // columns reach from -0.5 to 99.5.
    const double left = -0.5, right = camera.columns - 0.5, top = 0.5, bottom = 0.5 - camera.rows;
    const Coord corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}, {left, top}};
    std::vector<WKSPointZ> image;
    for (size_t side = 0; side < 4; ++side) {
        const Coord from = corners[side], to = corners[side + 1];
        for (int32_t i = 0; i < perSide; ++i) {
            // `part` stays below 1, so a corner belongs to the side that starts there and isn't
            // doubled.
            const double part = double(i) / perSide;
            image.push_back({from.x + part * (to.x - from.x), from.y + part * (to.y - from.y), noHeight});
        }
    }
    std::vector<WKSPointZ> ground = image, outline;
    toGround(ground);
    std::vector<Coord> sky;
    for (size_t i = 0; i < image.size(); ++i)
        if (std::isnan(ground[i].x)) sky.push_back({image[i].x, image[i].y});
    const std::vector<Horizon> horizons = horizonsBelow(sky, bottom, toGround);
    auto horizon = horizons.begin();
    // Points whose column shows no ground are left out, so the outline may be shorter than four
    // times `perSide`, or empty. With the camera at 179 degrees, a place at -179 becomes 181.
    for (WKSPointZ place : ground) {
        if (std::isnan(place.x)) place = horizon++->ground;
        if (std::isnan(place.x)) continue;
        // Keeps longitudes together across 180 degrees.
        place.x = camera.longitude + std::remainder(place.x - camera.longitude, 360);
        outline.push_back(place);
    }
    return outline;
}

}  // namespace vexa
