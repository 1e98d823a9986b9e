// How an image was taken, for all sensors alike: where its pixels lie on the ground and back, and for cameras where
// they were and how they looked. All places are in the reference that the caller chooses.
//
//     const SensorView view(dataset.get(), map);
//     std::vector<WKSPointZ> points{{column, row, noHeight}};   // or with the height of the ground there
//     view.toMap(points);
//     if (const auto pose = view.pose()) ...
//
// Pixels count from the centre of the first one to the right and down. "Image coordinates", which transforms take and
// tables keep as V1 and V2, count up instead; only this class converts between the two. Corrections before a rational
// model and behind any model are included.
#pragma once

#include <vexa/camera.h>
#include <vexa/ref.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "sensor/camera/prepared_camera.h"
#include "xform/through.h"

#include <optional>
#include <span>

namespace vexa {

class SensorView {
public:
    SensorView() = default;
    // `image` is a dataset or a transform. With an unknown reference, places are in the image's own map.
    explicit SensorView(IUnknown* image, const SpatialReference& map = {});

    // Points without a height get that of the ground, if the image's transform knows it. Points that the image doesn't
    // show become NaN.
    void toMap(std::span<WKSPointZ> points) const;
    void toPixels(std::span<WKSPointZ> points) const;  // heights stay as they are
    // The same for a single place.
    WKSPointZ groundAt(Coord pixel, double height = noHeight) const {
        WKSPointZ place{pixel.x, pixel.y, height};
        toMap({&place, 1});
        return place;
    }
    Coord pixelAt(WKSPointZ ground) const {
        toPixels({&ground, 1});
        return {ground.x, ground.y};
    }

    // The view from before an adjustment corrected the image's map. The next adjustment starts with it.
    SensorView withoutCorrection() const;

    Coord imageCoords(Coord pixel) const {
        return {grid_.left + (pixel.x + 0.5) * grid_.cellWidth, grid_.top - (pixel.y + 0.5) * grid_.cellHeight};
    }
    Coord pixelOf(Coord imageCoords) const;
    int32_t columns() const { return grid_.columns; }  // 0 when unknown
    int32_t rows() const { return grid_.rows; }
    bool shows(Coord pixel) const {
        return grid_.columns == 0 ? std::isfinite(pixel.x + pixel.y)
                                  : pixel.x > -1 && pixel.y > -1 && pixel.x < grid_.columns && pixel.y < grid_.rows;
    }
    const SpatialReference& map() const { return map_; }
    // How many metres a unit of height is. Cameras have the unit of their own map, as rays are only straight then; all
    // other images have metres. Another map changes this only when both maps have a vertical reference.
    double heightUnit() const;

    const Ref<IGeodataXform>& way() const { return imageToMap_; }
    // The sensor model itself; null for an image that simply lies in its map.
    const Ref<IGeodataXform>& model() const { return model_; }
    Ref<IFrameXform5> frame() const { return model_.query<IFrameXform5>(); }

    struct Pose {
        Vector3 centre;
        // The rotation from the axes of the map to those of the film: x right, y up, and the camera looks along -z. In
        // a map of degrees the axes are metres to the east, to the north and up.
        Rotation rotation;

        double tilt() const;  // angle between the view and the nadir, in degrees
        OrientationAngles angles() const { return anglesOf(rotation, true); }
    };
    std::optional<Pose> pose() const;  // of frame cameras
    // The same camera as plain values in the map, which is faster for many points and as exact within an image. It
    // takes and gives image coordinates.
    std::optional<PreparedCamera> camera() const;
    Coord pixelSize() const;  // on the film; NaN for sensors other than frame cameras
    // The area between the fiducial marks of a film photo, in pixels. Nothing when their places aren't known
    // (IFrameXform::DefineInteriorOrientation).
    std::optional<Box2> betweenMarks() const;

private:
    SpatialReference imageReference_, map_;
    GridGeometry grid_{.left = -0.5, .top = 0.5};
    Ref<IGeodataXform> imageToMap_, model_;  // whole_ is null when image coordinates are those of the map
    std::vector<Ref<IGeodataXform>> behindModel_;
};

// Turns a rotation about the film's x axis. Networks of images count pixels down and look along z, films count up and
// look along -z; this converts in either direction.
inline Rotation lookingForward(const Rotation& m) {
    return {m[0], m[1], m[2], -m[3], -m[4], -m[5], -m[6], -m[7], -m[8]};
}

}  // namespace vexa
