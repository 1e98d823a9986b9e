// Satellite images with rational models. Each gets a correction of its pixels, which is even across the image; the models stay.
#include "engine/local_map.h"
#include "engine/solution.h"

#include "adjustment_engine/blunders.h"
#include "adjustment_engine/documents.h"
#include "xform/rpc_model.h"

#include <deque>

namespace vexa {
namespace {

struct Scene final : OtherSensor {
    RpcModel model;
    const LocalMap& map;

    Scene(const std::vector<double>& values, const LocalMap& map) : map(map) {
        std::copy_n(values.begin(), model.values.size(), model.values.begin());
        middle = {model.values[1], model.values[0]};
        half = {model.values[6], model.values[5]};
    }
    Coord pixelOf(const Vector3& place) const override {
        const auto [x, y, z] = map.onMap(place);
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

// Without control points only the images say how high the ground is: each is shown at a level. Points keep their heights beside one
// another, and lie there on the whole; held there one by one, corrections would take up the relief.
void bringToLevel(const Sightings& seen, Block& block) {
    double level = 0, height = 0, count = 0;
    for (const BlockDescription::Image* image : seen.images)
        level +=
            (std::isfinite(image->level) ? image->level : image->rational[4]) / static_cast<double>(seen.images.size());
    for (const Vector3& point : block.points)
        if (std::isfinite(point[2])) height += point[2], ++count;
    BundleTerms terms;
    for (size_t p = 0; p < block.points.size(); ++p) {
        Vector3& point = block.points[p];
        if (!std::isfinite(point[2])) continue;
        point[2] += level - height / count;
        terms.points.push_back({static_cast<int32_t>(p), point, {INFINITY, INFINITY, 1}});
    }
    adjust(block, terms);
}

}  // namespace

Solution adjustScenes(const BlockDescription& asked) {
    Solution solution(Sightings(asked, [](const BlockDescription::Image& image) {
        const auto& model = image.rational;
        return model.size() == 90 && model[5] > 0 && model[6] > 0 ? nullptr : "has no rational model";
    }));
    Sightings& seen = solution.seen;
    LocalMap map;
    std::deque<Scene> scenes;
    Block block{.cameras = {{.focalLength = 1}}};
    for (const BlockDescription::Image* image : seen.images) {
        if (scenes.empty()) map = LocalMap("Degree", {image->rational[3], image->rational[2]});
        block.images.push_back({.sensor = &scenes.emplace_back(image->rational, map)});
    }
    seen.unit = {map.unit.x, map.unit.y, 1};
    for (const Sightings::Sight& sight : seen.sights)
        block.sights.push_back({sight.image, sight.point, {sight.at.x, -sight.at.y}});
    block.points.assign(seen.points.size(), {NAN, NAN, NAN});
    placePoints(block);
    BundleTerms terms;
    constexpr double usualPixel = 1;  // of today's satellites
    terms.points = seen.controls(usualPixel);
    for (KnownPlace& known : terms.points)
        known.place = block.points[static_cast<size_t>(known.of)] = map.metres(known.place);
    adjustAndJudge(block, terms);
    if (terms.points.empty()) bringToLevel(seen, block);

    for (size_t p = 0; p < block.points.size(); ++p) seen.points[p].place = map.onMap(block.points[p]);
    for (size_t s = 0; s < block.sights.size(); ++s) {
        seen.sights[s].used = block.sights[s].used;
        if (const auto missed = block.missedBy(block.sights[s])) seen.sights[s].missed = {missed->x, -missed->y};
    }
    seen.judgeControls();
    solution.tellImages([&](size_t i) {
        // As parts of a pixel's own place, which doesn't count from the middle.
        std::array<double, 6> c = block.images[i].correction;
        const OtherSensor& sensor = *block.images[i].sensor;
        for (const size_t k : {0, 3}) {
            c[k + 1] /= sensor.half.x, c[k + 2] /= sensor.half.y;
            c[k] -= c[k + 1] * sensor.middle.x + c[k + 2] * sensor.middle.y;
        }
        return Json{{names::type, names::rational}, {names::parameters, c}};
    });
    return solution;
}

}  // namespace vexa
