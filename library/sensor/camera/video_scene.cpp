#include "sensor/camera/video_scene.h"

#include <vexa/camera.h>

#include "platform/geometry/earth_ray.h"
#include "xform/through.h"

namespace vexa {
namespace {

ImageGround groundOf(const VideoScene& scene) {
    if (scene.terrain) return scene.terrain->groundIn(scene.view.rays, scene.maxDistance);
    const auto distance = [position = scene.view.rays.position, height = scene.height](const Geocentric& direction) {
        return distanceToEarth(position, direction, height);
    };
    return {scene.view.rays, distance, 1e-6};
}

}  // namespace

VideoScene::VideoScene(const VideoCamera& camera, std::shared_ptr<const TerrainHelper> ground, double groundHeight,
                       double farthestGround)
    : view(camera.view()),
      image(camera.image),
      terrain(std::move(ground)),
      height(groundHeight),
      maxDistance(farthestGround),
      ground(groundOf(*this)) {}

Geodetic VideoScene::groundAt(Coord point) const {
    const Geocentric found = ground.groundAt(point);
    return std::isfinite(found[0]) ? toGeodetic(found) : Geodetic{NAN, NAN, NAN};
}

double VideoScene::heightAt(Coord place) const {
    const double found = terrain ? terrain->GetHeight(place) : height;
    return isHeight(found) ? found : NAN;
}

HRESULT VideoScene::project(const Geodetic& place, Coord& point) const {
    point = {NAN, NAN};
    Geodetic at = place;
    if (!std::isnormal(at.height) || !isHeight(at.height)) at.height = heightAt({at.longitude, at.latitude});
    if (std::isnan(at.height)) return terrain ? S_NO_GROUND_THERE : S_NO_GROUND_HEIGHT;
    const VideoView::Seen seen = view.offsetOf(toGeocentric(at));
    if (!(seen.depth > 0)) return S_BEHIND_CAMERA;
    point = seen.pixelFrom(view.principal);
    return S_OK;
}

std::vector<Coord> VideoScene::projectLine(std::span<const Geodetic> line) const {
    constexpr double away = 10000;  // distance outside the image, in pixels
    const Coord middle = view.principal;
    const auto far = [&](Coord direction) {
        const double by = away / std::hypot(direction.x, direction.y);
        return Coord{middle.x + direction.x * by, middle.y + direction.y * by};
    };
    // Where a line through this pixel leaves the surroundings of the image. If it turned to a far point before, it would
    // be drawn beside its place.
    const auto farOnLine = [&](Coord pixel, Coord farPoint) {
        const double x = (farPoint.x - middle.x) / away, y = (farPoint.y - middle.y) / away;
        const double distance = std::max(away - (pixel.x - middle.x) * x - (pixel.y - middle.y) * y, 0.0);
        return Coord{pixel.x + x * distance, pixel.y + y * distance};
    };
    const auto farBetween = [&](Coord a, Coord b) {
        return far({(a.x + b.x) / 2 - middle.x, (a.y + b.y) / 2 - middle.y});
    };
    std::vector<Coord> points;
    VideoView::Seen lastPoint{};
    for (size_t i = 0; i < line.size(); ++i) {
        const VideoView::Seen currentPoint = view.offsetOf(toGeocentric(line[i]));
        if (!std::isfinite(currentPoint.depth)) return {};
        // The line crosses the plane through the camera at right angles to its view.
        if (i > 0 && (currentPoint.depth > 0) != (lastPoint.depth > 0)) {
            const double part = lastPoint.depth / (lastPoint.depth - currentPoint.depth);
            const Coord end = far({std::lerp(lastPoint.offset.x, currentPoint.offset.x, part),
                                   std::lerp(lastPoint.offset.y, currentPoint.offset.y, part)});
            if (currentPoint.depth > 0) {
                if (!points.empty()) points.push_back(farBetween(points.back(), end));
                points.insert(points.end(), {end, farOnLine(currentPoint.pixelFrom(middle), end)});
            } else {
                points.insert(points.end(), {farOnLine(points.back(), end), end});
            }
        }
        if (currentPoint.depth > 0) points.push_back(currentPoint.pixelFrom(middle));
        lastPoint = currentPoint;
    }
    const bool isRing = line.size() > 3 && line.front().longitude == line.back().longitude &&
                        line.front().latitude == line.back().latitude;
    if (isRing && !points.empty() && !(lastPoint.depth > 0))
        points.push_back(farBetween(points.back(), points.front()));
    return points;
}

double VideoScene::heightAbove(const Geodetic& foot, Coord& top) const {
    const Geocentric from = toGeocentric(foot),
                     up = minus(toGeocentric({foot.longitude, foot.latitude, foot.height + 1}), from),
                     ray = view.rays.directionOf(top), across = cross(cross(ray, up), ray);
    const double above = dot(minus(view.rays.position, from), across) / dot(up, across);
    const VideoView::Seen seen = view.offsetOf(plus(from, scaled(up, above)));
    top = seen.depth > 0 ? seen.pixelFrom(view.principal) : Coord{NAN, NAN};
    return above;
}

bool VideoScene::findHorizon(Coord& a, Coord& b) const {
    if (!std::isfinite(a.x + a.y + b.x + b.y) || ground.isAt(a) == ground.isAt(b)) return false;
    ground.isAt(a) ? ground.lastGround(a, b) : ground.lastGround(b, a);
    return true;
}

Box2 VideoScene::reach() const {
    constexpr double deepest = -431;  // the shores of the Dead Sea, in metres
    const Geodetic camera = toGeodetic(view.rays.position);
    Box2 box;
    box.add(Coord{camera.longitude, camera.latitude});
    for (int i = 0; i <= 4; ++i)
        for (int j = 0; j <= 2; ++j) {
            const Geocentric ray =
                view.rays.directionOf({image.xMin + image.width() * i / 4, image.yMin + image.height() * j / 2});
            const double distance = std::fmin(distanceToEarth(view.rays.position, ray, deepest), maxDistance);
            const Geodetic place = toGeodetic(plus(view.rays.position, scaled(ray, distance)));
            box.add(Coord{camera.longitude + std::remainder(place.longitude - camera.longitude, 360), place.latitude});
        }
    return box;
}

}  // namespace vexa
