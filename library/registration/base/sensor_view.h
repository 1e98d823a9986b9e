// How an image was taken, asked in one way whatever took it: where its pixels lie on the ground and back, and of cameras where
// they were and how they looked. All places are in the reference that the caller wants.
//
//     const SensorView view(dataset.get(), map);
//     std::vector<WKSPointZ> points{{column, row, noHeight}};   // or with the height of the ground there
//     view.toMap(points);
//     if (const auto pose = view.pose()) ...
//
// Pixels count from the centre of the first one to the right and down. "Image coordinates", which transforms take and tables
// keep as V1 and V2, count up instead; they are turned over here and nowhere else. What was put in front of a rational model or
// behind any counts as a part of the way.
#pragma once

#include <vexa/camera.h>
#include <vexa/ref.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "sensor/camera/prepared_camera.h"

#include <optional>
#include <span>

namespace vexa {

class SensorView {
public:
    SensorView() = default;
    // Of a dataset, or of a transform alone. An unknown reference stands for that of the image's own map.
    explicit SensorView(IUnknown* image, const SpatialReference& map = {});

    // Points without a height get that of the ground, as far as the image's transform knows it. What the image doesn't show
    // becomes not-a-number.
    void toMap(std::span<WKSPointZ> points) const;
    void toPixels(std::span<WKSPointZ> points) const;  // heights stay as they are

    // As it was before an adjustment corrected its map, which the next one begins with.
    SensorView uncorrected() const;

    Coord imageCoords(Coord pixel) const {
        return {grid_.left + (pixel.x + 0.5) * grid_.cellWidth, grid_.top - (pixel.y + 0.5) * grid_.cellHeight};
    }
    Coord pixelOf(Coord imageCoords) const;
    int32_t columns() const { return grid_.columns; }  // 0 where nothing tells them
    int32_t rows() const { return grid_.rows; }
    bool shows(Coord pixel) const {
        return grid_.columns == 0 ? std::isfinite(pixel.x + pixel.y)
                                  : pixel.x > -1 && pixel.y > -1 && pixel.x < grid_.columns && pixel.y < grid_.rows;
    }
    const SpatialReference& map() const { return map_; }
    // How many metres a unit of its points' heights is: cameras count them as their own map does, as rays are straight only so,
    // all others in metres. It stays so on the way to another map, unless both tell how they count heights.
    double heightUnit() const;

    const Ref<IGeodataXform>& way() const { return whole_; }
    // The sensor's model itself; null for an image that simply lies in its map.
    const Ref<IGeodataXform>& model() const { return model_; }
    Ref<IFrameXform5> frame() const { return model_.query<IFrameXform5>(); }

    struct Pose {
        Vector3 centre;
        // From differences in the map to the axes of the film: x right, y up, and the camera looks along -z. In a map of
        // degrees, from metres to the east, to the north and up.
        Rotation rotation;

        double tilt() const;  // of the view from straight down, in degrees
        OrientationAngles angles() const { return anglesOf(rotation, true); }
    };
    std::optional<Pose> pose() const;  // of frame cameras
    // The same camera as plain values in the map, where nobody asks an object for each point: for an image's size that is as good.
    // It takes and gives image coordinates.
    std::optional<PreparedCamera> camera() const;
    Coord pixelSize() const;  // on their film; not-a-number for all others
    // What lies between the marks that a film camera leaves at the edges of its photos, in pixels. Nothing where nobody told
    // their places (IFrameXform::DefineInteriorOrientation).
    std::optional<Box2> betweenMarks() const;

private:
    SpatialReference own_, map_;
    GridGeometry grid_{.left = -0.5, .top = 0.5};
    Ref<IGeodataXform> whole_, model_;  // whole: null where image coordinates are those of the map
    std::vector<Ref<IGeodataXform>> behindModel_;
};

// Networks of images count pixels down and look along z; this turns a rotation about the film's x axis, either way.
inline Rotation lookingForward(const Rotation& m) {
    return {m[0], m[1], m[2], -m[3], -m[4], -m[5], -m[6], -m[7], -m[8]};
}

}  // namespace vexa
