/*
 * Takes pixels to places and back by one path: pixel, image coordinates, the image's transform,
 * its own reference, then the map. The constructor splits the transform chain into the sensor
 * model and the steps behind it, and the other methods work from that state. toMap and toPixels go
 * through the whole chain, whereas pose starts from the camera's own position and rotation and
 * applies just the steps behind the model; camera builds on pose.
 */
#include "registration/base/sensor_view.h"

#include <vexa/xforms.h>

#include "platform/com/error.h"
#include "platform/geometry/projection.h"
#include "registration/base/compose_adjustment.h"
#include "registration/base/ground_units.h"
#include "xform/control_points.h"
#include "xform/transform_chain.h"

#include <Eigen/SVD>

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

void project(std::span<WKSPointZ> points, const SpatialReference& from, const SpatialReference& to) {
    if (points.empty() || !from.isKnown() || !to.isKnown()) return;
    const Projection projection(from, to);
    if (projection.isIdentity()) return;
    std::vector<Coord> places;
    std::vector<double> heights;
    for (const WKSPointZ& p : points) {
        places.push_back({p.x, p.y});
        // Points without a height are projected at 0, and keep their original z afterwards.
        heights.push_back(isHeight(p.z) ? p.z : 0);
    }
    projection.apply(places, heights.data());
    for (size_t i = 0; i < points.size(); ++i)
        points[i] = {places[i].x, places[i].y, isHeight(points[i].z) ? heights[i] : points[i].z};
}

}  // namespace

SensorView::SensorView(IUnknown* image, const SpatialReference& map) {
    imageToMap_ = queryAs<IGeodataXform>(image);
    if (!imageToMap_) {
        const auto blocks = queryAs<IRawBlocks>(image);
        if (!blocks) fail(E_INVALIDARG, "Only datasets of rasters and transforms tell how an image was taken.");
        Ref<IRasterInfo> info;
        Ref<IEnvelope> native;
        Ref<ISpatialReference> reference;
        int32_t columns = 0, rows = 0;
        check(blocks->get_RasterInfo(info.out()));
        check(info->get_Width(&columns));
        check(info->get_Height(&rows));
        check(info->get_NativeExtent(native.out()));
        grid_ = GridGeometry::divided(boxOf(native.get()), columns, rows);
        const auto dataset = queryAs<IGeoDataset2>(image);
        if (!dataset) fail(E_INVALIDARG, "The dataset doesn't tell where it lies.");
        check(dataset->get_GeodataXform(imageToMap_.out()));
        check(dataset->get_SpatialReference(reference.out()));
        imageReference_ = systemOf(reference.get());
    }
    const TransformChain chain = TransformChain::of(imageToMap_.get());
    // Without steps, image coordinates already are places in the image's reference, and null
    // stands for that. Otherwise the reference behind the transform, if there is one, replaces
    // that of the dataset.
    if (chain.steps.empty()) imageToMap_ = nullptr;
    else if (const auto reference = referenceBehind(*imageToMap_, TransformForward))
        imageReference_ = systemOf(reference.get());
    map_ = map.isKnown() ? map : imageReference_;
    // Goes from the end, so that the last model counts and the steps after it are those still to
    // be applied to its results.
    for (size_t i = chain.steps.size(); i-- > 0 && !model_;) {
        model_ = innerXform(chain.steps[i].get(), ISensorXform::iid);
        if (model_) behindModel_.assign(chain.steps.begin() + static_cast<ptrdiff_t>(i) + 1, chain.steps.end());
    }
    // A bare transform comes without a raster's size, so its camera tells it.
    if (const auto camera = frame(); camera && grid_.columns == 0) {
        check(camera->get_ImageWidth(&grid_.columns));
        check(camera->get_ImageHeight(&grid_.rows));
    }
}

SensorView SensorView::withoutCorrection() const {
    SensorView before = *this;
    TransformChain chain = TransformChain::of(imageToMap_.get());
    if (chain.steps.empty() || !isCorrection(chain.steps.back().get())) return before;
    chain.steps.pop_back();
    before.imageToMap_ = chain.steps.empty() ? nullptr : chain.combinedXform();
    return before;
}

double SensorView::heightUnit() const {
    if (imageReference_.verticalCode() && map_.verticalCode() && !(imageReference_ == map_))
        return map_.verticalUnitFactor();
    return frame() && imageReference_.isProjected() ? imageReference_.unitFactor() : 1;
}

Coord SensorView::pixelOf(Coord place) const {
    // cellsAt counts from the corner of the first cell, so its centre is at 0.5 and becomes pixel
    // 0.
    const Coord cells = grid_.cellsAt(place);
    return {cells.x - 0.5, cells.y - 0.5};
}

void SensorView::toMap(std::span<WKSPointZ> points) const {
    std::vector<WKSPointZ> image;
    for (const WKSPointZ& p : points) {
        const Coord at = imageCoords({p.x, p.y});
        image.push_back({at.x, at.y, p.z});
    }
    // Heights may have another vertical reference in the image's own map. The right heights there are found by
    // iteration.
    std::vector<WKSPointZ> shownPoints;
    // Each round starts again from the image coordinates with a corrected guess of the height. If
    // 100 is wanted and 130 comes out, the guess drops to 70; with a constant offset the second
    // round hits 100 and ends the loop. The caller's points stay untouched until the end, as they
    // hold the wanted heights.
    for (int round = 0; round < 5; ++round) {
        shownPoints = image;
        if (imageToMap_) moveThrough(*imageToMap_, TransformForward, shownPoints);
        project(shownPoints, imageReference_, map_);
        double largestError = 0;
        for (size_t i = 0; i < points.size(); ++i) {
            const double off = isHeight(points[i].z) ? points[i].z - shownPoints[i].z : 0;
            // Places that came out as NaN or infinity don't take part, so an infinite one can't
            // force all five rounds.
            if (std::isfinite(off)) {
                image[i].z += off;
                largestError = std::max(largestError, std::fabs(off));
            }
        }
        if (largestError <= 1e-3) break;
    }
    std::ranges::copy(shownPoints, points.begin());
}

void SensorView::toPixels(std::span<WKSPointZ> points) const {
    // Works on a copy because the projection may change heights, while the caller's are handed
    // back unchanged.
    std::vector<WKSPointZ> moved(points.begin(), points.end());
    project(moved, map_, imageReference_);
    if (imageToMap_) moveThrough(*imageToMap_, TransformReverse, moved);
    for (size_t i = 0; i < points.size(); ++i) {
        const Coord at = pixelOf({moved[i].x, moved[i].y});
        points[i] = {at.x, at.y, points[i].z};
    }
}

// rotation[8] is the cosine between the film's z axis and the vertical. Rounding may take it
// slightly beyond 1, where acos would give NaN.
double SensorView::Pose::tilt() const { return std::acos(std::clamp(rotation[8], -1.0, 1.0)) * 180 / std::numbers::pi; }

std::optional<SensorView::Pose> SensorView::pose() const {
    const auto camera = frame();
    Ref<IPoint> position;
    if (camera) check(camera->get_SensorPosition(position.out()));
    if (!position) return std::nullopt;
    Pose pose;
    WKSPointZ centre{};
    int32_t polarity = -1;
    Ref<IGeodataXform> localFrame;
    check(position->QueryCoords(&centre.x, &centre.y));
    check(position->get_Z(&centre.z));
    check(camera->QueryExteriorOrientation(pose.rotation.data()));
    check(camera->get_Polarity(&polarity));
    check(camera->get_LSR(localFrame.out()));
    if (polarity > 0) pose.rotation = lookingForward(pose.rotation);

    // Transforms points around the centre to the map as well, which shows how the axes rotate.
    constexpr double arm = 50;
    // Metres per unit of the map: in degrees near the equator, an arm of 50 m becomes about
    // 0.00045.
    const Coord unit = localFrame ? Coord{1, 1} : groundUnits(imageReference_, {centre.x, centre.y});
    // Index 0 is the centre, followed by the lower and upper end of each axis: those of y are 3
    // and 4.
    std::vector<WKSPointZ> places(7, centre);
    for (size_t axis = 0; axis < 3; ++axis)
        for (const size_t side : {0, 1}) {
            WKSPointZ& p = places[1 + 2 * axis + side];
            const double step = side ? arm : -arm;
            if (axis == 0) p.x += step / unit.x;
            else if (axis == 1) p.y += step / unit.y;
            else p.z += step;
        }
    // If nothing lies between the camera's axes and the map, its rotation already holds there.
    const bool turns = localFrame || !behindModel_.empty() || !(imageReference_ == map_);
    if (const auto frame = localFrame.query<IGeodataXform3D>())
        check(frame->Transform3D(TransformForward, static_cast<int32_t>(places.size()), places.data()));
    for (const auto& step : behindModel_) moveThrough(*step, TransformForward, places);
    project(places, imageReference_, map_);
    pose.centre = {places[0].x, places[0].y, places[0].z};
    if (!turns) return pose;

    Eigen::Matrix3d axes, rotation;
    for (int axis = 0; axis < 3; ++axis) {
        const WKSPointZ &from = places[static_cast<size_t>(1 + 2 * axis)],
                        &to = places[static_cast<size_t>(2 + 2 * axis)];
        axes.col(axis) << to.x - from.x, to.y - from.y, to.z - from.z;
    }
    // The ends of an axis may fall where the transform or the projection has no result.
    if (!axes.allFinite()) return std::nullopt;
    // The rotation alone, whatever the units along the map's axes.
    const Eigen::JacobiSVD<Eigen::Matrix3d> parts(axes, Eigen::ComputeFullU | Eigen::ComputeFullV);
    const Eigen::Map<Eigen::Matrix<double, 3, 3, Eigen::RowMajor>> result(pose.rotation.data());
    // U times V transposed is the orthogonal matrix nearest to the moved axes, with their lengths
    // dropped. It takes the old axes to those of the map, so its transpose goes on the right: from
    // the map to the old axes, then to the film.
    rotation = result * (parts.matrixU() * parts.matrixV().transpose()).transpose();
    for (int i = 0; i < 9; ++i) pose.rotation[static_cast<size_t>(i)] = rotation(i / 3, i % 3);
    return pose;
}

std::optional<PreparedCamera> SensorView::camera() const {
    const auto seen = pose();
    if (!seen) return std::nullopt;
    PreparedCamera prepared = PreparedCamera::of(*frame());
    prepared.frame = nullptr;
    prepared.camera.position = seen->centre;
    // pose has turned the rotation of a camera with positive polarity. Turning it a second time
    // restores the camera's own convention, since lookingForward is its own inverse.
    prepared.camera.rotation = prepared.camera.polarity > 0 ? lookingForward(seen->rotation) : seen->rotation;
    return prepared;
}

Coord SensorView::pixelSize() const {
    Ref<IGeodataXform> interior;
    if (const auto camera = frame()) check(camera->get_InteriorOrientation(interior.out()));
    if (!interior) return {NAN, NAN};
    // The distances from one pixel to its neighbours along both axes, measured on the film; hypot
    // allows for a film that lies rotated.
    std::array<Coord, 3> film{{{0, 0}, {1, 0}, {0, 1}}};
    moveThrough(*interior, TransformForward, film);
    return {std::hypot(film[1].x - film[0].x, film[1].y - film[0].y),
            std::hypot(film[2].x - film[0].x, film[2].y - film[0].y)};
}

std::optional<Box2> SensorView::betweenMarks() const {
    Ref<IGeodataXform> interior;
    if (const auto camera = frame()) check(camera->get_InteriorOrientation(interior.out()));
    const auto fitted = interior.query<IPolynomialXform>();
    Ref<IPointCollection> marks;
    // A success code other than S_OK also means that there are no marks.
    if (!fitted || check(fitted->GetControlPoints(marks.out(), nullptr)) != S_OK) return std::nullopt;
    Box2 box;
    for (const Coord mark : pointsOf(marks.get())) box.add(pixelOf(mark));
    return box;
}

}  // namespace vexa
