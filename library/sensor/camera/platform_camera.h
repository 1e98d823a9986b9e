// A camera on a platform that tells its own place and attitude: what is known of it, and how its pixels and the ground belong
// together. The numbers that follow from the angles are kept beside them, since documents store both.
//
// The view itself is a FrameCamera whose object space is the earth's (metres from its centre) and whose film counts in pixels.
// In image points x is the column and y the negated row, 0 at the centre of the first pixel.
#pragma once

#include "platform/geometry/geodesy.h"
#include "sensor/camera/frame_camera.h"
#include "xform/ground.h"

#include <functional>

namespace vexa {

struct PlatformView {
    FrameCamera camera;
    Vector3 up;  // at the platform
    Coord axis;  // the image point in the middle of the view

    std::optional<Coord> groundAt(Coord pixel, double height) const;
    std::optional<Coord> pixelOf(const Geodetic& place) const;
    double slopeOf(Coord pixel) const;               // of its ray: metres up for each metre ahead
    double distanceTo(const Geodetic& place) const;  // across the platform's horizontal plane
};

struct PlatformCamera {
    static constexpr double unset = 100;  // of a pitch or dip
    struct Turn {
        double cosine = 1, sine = 0;
    };

    double columns = 0, rows = 0, principalX = 0, principalY = 0, horizontalFov = 0, verticalFov = 0;
    double relativeAzimuth = 0, relativeDip = unset;
    double longitude = 0, latitude = 0, altitude = 0, heading = 0, roll = 0, pitch = unset;
    bool cameraSet = false, frameSet = false, platformSet = false;

    double toRadians = 0.017453292519943295, toDegrees = 57.29577951308232;
    Coord axis;
    double horizontalFocalLength = 0, verticalFocalLength = 0;
    Turn headingTurn, rollTurn, pitchTurn, azimuthTurn, dipTurn;
    // From the earth's axes to the platform's east, north and up.
    Turn longitudeTurn{0, 0}, latitudeTurn{0, 0}, deflectionTurn{0, 0};
    double centreDistance = 0;
    bool localFrameSet = false;
    Vector3 position{};

    // Each answers whether the values are possible; if not, nothing changes.
    bool setPosition(double longitude, double latitude, double altitude);
    bool setAttitude(double roll, double pitch, double heading);
    bool setImage(double columns, double rows, double principalX, double principalY);
    bool setFieldOfView(double horizontal, double vertical);
    bool setMounting(double azimuth, double dip);
    void reset();

    bool isComplete() const { return cameraSet && frameSet && platformSet; }
    PlatformView view() const;

private:
    void setFocalLengths();
    void setLocalFrame();
};

// The ground as the platform looks at it, in degrees above its horizontal plane and in metres.
struct SeenGround {
    std::vector<double> horizon;  // the highest ground in each whole degree clockwise from north, and in its neighbours
    std::vector<double> dips, distances;   // of every cell, row by row; not-a-number where it has no height
    static constexpr double nothing = 90;  // in a direction without any ground
};
SeenGround groundSeenFrom(const PlatformCamera& camera, const Ground& ground);

// The ground around an image, with `perSide` points for each of its sides; where these look into the sky, the first ground below
// them. `toGround` moves image points, and makes those that see none not-a-number.
using ToGround = std::function<void(std::span<WKSPointZ>)>;
std::vector<WKSPointZ> groundAround(const PlatformCamera& camera, int32_t perSide, const ToGround& toGround);
// The first row of each column that shows ground; the count of rows where none does.
std::vector<double> topRowsWithGround(const PlatformCamera& camera, const ToGround& toGround);

}  // namespace vexa
