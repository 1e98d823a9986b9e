// Satellite images with rational models. Each gets a correction of its pixels, which is even across the image; the models stay.
#include "engine/solution.h"

#include "adjustment_engine/blunders.h"
#include "platform/com/error.h"
#include "xform/rpc_model.h"

#include <deque>
#include <numbers>
#include <unordered_map>

namespace vexa {
namespace {

// Degrees as metres around the first scene, so that places and heights weigh alike.
struct LocalMap {
    double longitude = 0, latitude = 0;
    double alongX() const { return 111320 * std::cos(latitude * std::numbers::pi / 180); }
    static constexpr double alongY = 110574;
    Vector3 metres(const Vector3& p) const { return {(p[0] - longitude) * alongX(), (p[1] - latitude) * alongY, p[2]}; }
    Vector3 degrees(const Vector3& p) const { return {longitude + p[0] / alongX(), latitude + p[1] / alongY, p[2]}; }
};

struct Scene final : OtherSensor {
    RpcModel model;
    const LocalMap& map;

    Scene(const std::vector<double>& values, const LocalMap& map) : map(map) {
        std::copy_n(values.begin(), model.values.size(), model.values.begin());
        middle = {model.values[1], model.values[0]};
        half = {model.values[6], model.values[5]};
    }
    Coord pixelOf(const Vector3& place) const override {
        const auto [x, y, z] = map.degrees(place);
        std::array<WKSPointZ, 1> at{{{x, y, z}}};
        model.toImage(at);
        return {at[0].x, -at[0].y};
    }
    Vector3 placeOf(Coord pixel) const override {
        std::array<WKSPointZ, 1> at{{{pixel.x, -pixel.y, model.height()}}};
        model.toMap(at);
        return map.metres({at[0].x, at[0].y, at[0].z});
    }
};

}  // namespace

Solution adjustScenes(const BlockDescription& asked) {
    Solution solution;
    LocalMap map;
    std::deque<Scene> scenes;
    std::vector<const BlockDescription::Image*> images;
    Block block{.cameras = {{.focalLength = 1}}};
    std::unordered_map<int32_t, int32_t> places;
    for (const BlockDescription::Image& image : asked.images) {
        if (image.rational.size() != 90 || !(image.rational[5] > 0) || !(image.rational[6] > 0)) {
            solution.warnings.push_back("Image " + std::to_string(image.id) +
                                        " has no rational model and takes no part.");
            continue;
        }
        if (scenes.empty()) map = {image.rational[3], image.rational[2]};
        const auto index = static_cast<int32_t>(images.size());
        images.push_back(&image);
        block.images.push_back({.sensor = &scenes.emplace_back(image.rational, map)});
        for (const auto& [point, at] : image.points) {
            if (point < 1 || !std::isfinite(at.x + at.y)) continue;
            const auto [found, isNew] = places.try_emplace(point, static_cast<int32_t>(solution.points.size()));
            if (isNew) solution.points.push_back({.id = point}), block.points.push_back({NAN, NAN, NAN});
            block.sights.push_back({index, found->second, {at.x, -at.y}});
        }
    }
    placePoints(block);
    BundleTerms terms;
    for (const BlockDescription::ControlPoint& point : asked.controlPoints) {
        const auto found = places.find(point.id);
        if (found == places.end() || !std::isfinite(point.place[0] + point.place[1] + point.place[2])) continue;
        const auto at = static_cast<size_t>(found->second);
        solution.points[at].type = point.type;
        if (point.type != 2) continue;
        const auto known = [](double told) {
            return std::isnan(told) ? 1 : told;
        };  // about a pixel of today's satellites
        block.points[at] = map.metres(point.place);
        terms.points.push_back(
            {found->second, block.points[at], {known(point.along), known(point.along), known(point.height)}});
    }
    adjustAndJudge(block, terms);

    std::vector<double> squares(images.size()), heights(images.size());
    std::vector<int32_t> used(images.size()), all(images.size());
    for (size_t p = 0; p < block.points.size(); ++p)
        solution.points[p].place = map.degrees(block.points[p]),
        solution.points[p].used = std::isfinite(block.points[p][0]);
    for (const Sight& sight : block.sights) {
        const auto i = static_cast<size_t>(sight.image), p = static_cast<size_t>(sight.point);
        const auto missed = block.missedBy(sight);
        solution.points[p].residuals.push_back(
            {images[i]->id, missed ? Coord{missed->x, -missed->y} : Coord{NAN, NAN}, sight.used});
        ++all[i];
        if (!sight.used || !missed) continue;
        ++used[i], squares[i] += missed->x * missed->x + missed->y * missed->y, heights[i] += block.points[p][2];
    }
    solution.judgeControls(asked);
    for (size_t i = 0; i < images.size(); ++i) {
        // As parts of a pixel's own place, which doesn't count from the middle.
        std::array<double, 6> c = block.images[i].correction;
        const OtherSensor& sensor = *block.images[i].sensor;
        for (const size_t k : {0, 3}) {
            c[k + 1] /= sensor.half.x, c[k + 2] /= sensor.half.y;
            c[k] -= c[k + 1] * sensor.middle.x + c[k + 2] * sensor.middle.y;
        }
        Json one = {{"imageId", images[i]->id},
                    {"XF", {{"type", "RPC"}, {"parameters", c}}},
                    {"RMS", used[i] ? Solution::rmsOf(squares[i], used[i]) : 999},
                    {"PtNum", used[i]},
                    {"PtAdj", all[i]}};
        if (used[i]) one["averageZ"] = heights[i] / used[i];
        solution.images.push_back(std::move(one));
    }
    solution.quality["RMS"] = solution.rms();
    return solution;
}

}  // namespace vexa
