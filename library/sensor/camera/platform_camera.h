// A camera on a platform that knows its position and attitude: its parameters, and the projection between pixels and
// ground. Values that follow from the angles are kept as well, since documents store both.
//
// The projection is done by a FrameCamera in geocentric metres whose film unit is the pixel. In image points x is the
// column and y the negated row; the centre of the first pixel is (0, 0).
#pragma once

#include "platform/geometry/geodesy.h"
#include "sensor/camera/frame_camera.h"
#include "xform/ground.h"

#include <functional>

namespace vexa {

struct PlatformView {
    FrameCamera camera;
    Vector3 up;  // the vertical at the platform
    Coord axis;  // the image point on the camera's axis

    // `fromBelow`: rising rays meet ground that is higher than the platform.
    std::optional<Coord> groundAt(Coord pixel, double height, bool fromBelow) const;
    std::optional<Coord> pixelOf(const Geodetic& place) const;
    double slopeOf(Coord pixel) const;               // of the pixel's ray: metres up for each metre ahead
    double distanceTo(const Geodetic& place) const;  // in the platform's horizontal plane
};

struct PlatformCamera {
    static constexpr double unset = 100;  // marks a pitch or dip that isn't set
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
    // The rotations that lead from geocentric axes to east, north and up at the platform.
    Turn longitudeTurn{0, 0}, latitudeTurn{0, 0}, deflectionTurn{0, 0};
    double centreDistance = 0;
    bool localFrameSet = false;
    Vector3 position{};

    // Each setter returns whether the values are valid. Invalid ones change nothing.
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

// The ground as seen from the platform: dips in degrees above its horizontal plane, distances in metres.
struct SeenGround {
    // For each whole degree clockwise from north, the highest ground there and in the degrees beside it.
    std::vector<double> horizon;
    std::vector<double> dips, distances;   // of each cell, row by row; not-a-number for cells without a height
    static constexpr double nothing = 90;  // the horizon in a direction without ground
};
SeenGround groundSeenFrom(const PlatformCamera& camera, const Ground& ground);

// Points on the ground along the image's border, `perSide` for each side. Where the border shows the sky, the first
// ground below it in the same column is taken. `toGround` moves image points to the ground; points that show no ground
// become not-a-number.
using ToGround = std::function<void(std::span<WKSPointZ>)>;
std::vector<WKSPointZ> groundAround(const PlatformCamera& camera, int32_t perSide, const ToGround& toGround);
// For each column the first row that shows ground, or the number of rows if none does.
std::vector<double> topRowsWithGround(const PlatformCamera& camera, const ToGround& toGround);

}  // namespace vexa
