#include "host/height_levels.h"

#include "host/bands.h"

#include <vexa/camera.h>
#include <vexa/geometry.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace host {
namespace {

constexpr auto doing = "comparing the elevation model with known heights";

// Two levels differ by the same height everywhere. Whatever else comes between the model and the known heights differs
// from place to place: trees and houses on bare ground, wrong points, errors of the model. So the levels differ by what
// the places agree on best, unless that is less than they disagree by, or than is usual for a model whose level is right.
struct Rule {
    double agreeingPart;  // of all places
    double leastMetres;
    size_t leastPlaces;
    bool areEverywhere;  // in the images, so that a model without any of the places lies elsewhere
};

double commonDifference(std::vector<double> differences, const Rule& rule) {
    if (differences.size() < rule.leastPlaces) return 0;
    std::ranges::sort(differences);
    const auto others = static_cast<size_t>(rule.agreeingPart * static_cast<double>(differences.size()));
    const double* agreeing = differences.data();  // the first one and as many `others` after it
    for (const double* next = agreeing; next + others <= &differences.back(); ++next)
        if (next[others] - next[0] < agreeing[others] - agreeing[0]) agreeing = next;
    const double difference = agreeing[others / 2], disagreement = agreeing[others] - agreeing[0];
    return std::fabs(difference) < std::max(rule.leastMetres, disagreement) ? 0 : difference;
}

// The tie points of photos are many and exact, but up to three quarters of them may lie on trees and houses. Most models
// are good to a metre. The fewer photos there are, the more the errors of their receivers change the height of all.
Rule ruleForPhotos(size_t photoCount) {
    constexpr double metres = 1, metresOfSinglePhoto = 40;
    return {.agreeingPart = 0.25,
            .leastMetres = std::max(metres, metresOfSinglePhoto / static_cast<double>(photoCount)),
            .leastPlaces = 12,
            .areEverywhere = true};
}
// Control points of scenes are few, and lie on the ground. In mountains, models of such large areas are up to 10 m off,
// which displaces images by half as much at most.
constexpr Rule ruleForScenes{.agreeingPart = 0.5, .leastMetres = 10, .leastPlaces = 1, .areEverywhere = false};

// The sea lies up to 107 m from the ellipsoid, and receivers may add tens of metres. Models that are further off are in
// another unit, such as feet that aren't declared, or photos count from the place of take-off.
constexpr double mostBelowPhotos = 150;

// Compares the known heights of points with those that `ground` reads from the model.
LevelDifference levelBetween(ITable* points, const std::string& condition, const Ref<IGeodataXform>& ground,
                             const Rule& rule) {
    constexpr int64_t enough = 5000;  // more points wouldn't change the result
    constexpr double noHeight = -9999;
    Ref<ISpatialReference> map;
    double metresPerUnit = 1;
    check(ground->get_SpatialReference(map.out()), doing);
    if (map.query<IProjectedCoordinateSystem>()) check(map->get_UnitFactor(&metresPerUnit), doing);
    const int64_t step = countOf(points, condition) / enough + 1;
    std::vector<double> differences;
    Ref<ICursor> rows;
    check(points->Search(where(condition).get(), rows.out()), doing);
    int64_t index = 0;
    size_t heightCount = 0;
    for (Ref<IRow> row; check(rows->NextRow(row.out()), doing) == S_OK; row = nullptr) {
        if (index++ % step != 0) continue;
        Ref<IGeometry> shape;
        check(row.query<IFeature>()->get_Shape(shape.out()), doing);
        const auto point = shape.query<IPoint>();
        double x = 0, y = 0, knownHeight = 0, modelHeight = 0;
        if (!point) continue;
        check(point->Project(map.get()), doing);
        check(point->QueryCoords(&x, &y), doing);
        check(point->get_Z(&knownHeight), doing);
        if (!std::isfinite(x + y + knownHeight) || knownHeight == noHeight) continue;
        ++heightCount;
        if (check(ground.query<IGeodataXform2>()->GetZ(x, y, &modelHeight), doing) == S_OK)
            differences.push_back((knownHeight - modelHeight) * metresPerUnit);
    }
    if (rule.areEverywhere && differences.empty() && heightCount >= rule.leastPlaces)
        throw std::runtime_error(liesElsewhere);
    const double difference = commonDifference(std::move(differences), rule);
    return {difference, difference / metresPerUnit};
}

}  // namespace

LevelDifference levelBelowPhotos(const std::string& catalog, const Ref<IRasterDataset>& model, ITable* points,
                                 const std::string& condition) {
    const std::vector<std::string> photos = itemsOf(catalog);
    for (const std::string& photo : photos) {
        const Ref<IGeodataXform> camera = modelIn(transformOf(openRaster(photo)));
        if (!camera) continue;
        Ref<ISpatialReference> map;
        Ref<IRaster> heights;
        check(camera->get_SpatialReference(map.out()), doing);
        check(model->CreateDefaultRaster(heights.out()), doing);
        const auto ground = create<IGeodataXform>(classes::FrameXform);  // reads the model as all photos do
        check(ground->putref_SpatialReference(map.get()), doing);
        check(ground.query<ISensorXform>()->putref_DEM(heights.get()), doing);
        const LevelDifference level = levelBetween(points, condition, ground, ruleForPhotos(photos.size()));
        if (std::fabs(level.metres) > mostBelowPhotos)
            throw std::runtime_error("the elevation model lies " + numberText(std::fabs(level.metres), 1) + " m " +
                                     (level.metres < 0 ? "above" : "below") +
                                     " the ground that the photos show: its heights may be in another unit than it "
                                     "tells; `vexa surface` makes a model that fits");
        return level;
    }
    return {};
}

LevelDifference levelBelowScenes(const std::string& catalog, ITable* points) {
    for (const std::string& scene : itemsOf(catalog)) {
        const Ref<IGeodataXform> ground = modelIn(transformOf(openRaster(scene)));
        Ref<IRaster> heights;
        if (ground) check(ground.query<ISensorXform>()->get_DEM(heights.out()), doing);
        if (heights) return levelBetween(points, "ImageID <= 0 AND Type = 2 AND Status > 0", ground, ruleForScenes);
    }
    return {};
}

}  // namespace host
