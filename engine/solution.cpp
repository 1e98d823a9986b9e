#include "engine/solution.h"

#include "adjustment_engine/documents.h"
#include "platform/core/file.h"
#include "platform/core/median.h"

namespace vexa {
namespace {

template<class Number> void put(std::string& bytes, Number value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

bool isPlaced(const Sightings::Point& point) { return std::isfinite(point.place[0] + point.place[1] + point.place[2]); }

std::string packed(const Sightings& seen) {
    const Grouping ofPoint(seen.sights, seen.points.size(), [](const auto& sight) { return sight.point; });
    std::string bytes;
    put(bytes, names::pointsTag);
    put(bytes, static_cast<int32_t>(seen.points.size()));
    for (size_t p = 0; p < seen.points.size(); ++p) {
        const Sightings::Point& point = seen.points[p];
        put(bytes, point.id);
        for (size_t k = 0; k < 3; ++k) put(bytes, isPlaced(point) ? point.place[k] : k < 2 ? 0.0 : -99999.0);
        put(bytes, point.type());
        put(bytes, static_cast<int32_t>(ofPoint.of(p).size()));
        for (const int32_t s : ofPoint.of(p)) {
            const Sightings::Sight& sight = seen.sights[static_cast<size_t>(s)];
            put(bytes, seen.images[static_cast<size_t>(sight.image)]->id);
            put(bytes, sight.missed.x);
            put(bytes, sight.missed.y);
            put<int32_t>(bytes, sight.used);
        }
    }
    return bytes;
}

// The median place of the points that at least two images see.
Json centreOf(const Sightings& seen) {
    std::array<std::vector<double>, 3> places;
    std::vector<int32_t> used(seen.points.size());
    for (const Sightings::Sight& sight : seen.sights) used[static_cast<size_t>(sight.point)] += sight.used;
    for (size_t p = 0; p < seen.points.size(); ++p)
        for (size_t k = 0; k < 3 && used[p] > 1 && isPlaced(seen.points[p]); ++k)
            places[k].push_back(seen.points[p].place[k]);
    if (places[0].empty()) return Json::array();
    return {{{names::pointId, -1},
             {names::type, 1},
             {names::status, 1},
             {names::x, upperMedian(places[0])},
             {names::y, upperMedian(places[1])},
             {names::z, upperMedian(places[2])}}};
}

}  // namespace

void Solution::reportImages(const std::function<Json(size_t)>& modelOf, int32_t least) {
    struct Sum {
        double squares = 0;
        int32_t used = 0, all = 0, tied = 0, inThree = 0;
    };
    std::vector<Sum> sums(seen.images.size());
    std::vector<int32_t> seenBy(seen.points.size());
    for (const Sightings::Sight& sight : seen.sights) ++seenBy[static_cast<size_t>(sight.point)];
    for (const Sightings::Sight& sight : seen.sights) {
        Sum& sum = sums[static_cast<size_t>(sight.image)];
        const auto point = static_cast<size_t>(sight.point);
        ++sum.all;
        sum.tied += seenBy[point] > 1 && !seen.points[point].isSeenFromOnePlace;
        sum.inThree += seenBy[point] > 2;
        if (!sight.used || !std::isfinite(sight.missed.x)) continue;
        ++sum.used;
        sum.squares += sight.missed.x * sight.missed.x + sight.missed.y * sight.missed.y;
    }
    constexpr double hopeless = 50;  // pixels; distortion and rolling shutters cause smaller errors
    constexpr int32_t enough = 12;   // points that place an image without anything else
    for (size_t i = 0; i < sums.size(); ++i) {
        const Sum& sum = sums[i];
        // Images without sensors (`isFlat`) lie on a map already, so they have a good place even if they share few
        // points.
        const double rms = Sightings::rmsOf(sum.squares, sum.used);
        const bool isAlone = sum.used < least,
                   isLost = isAlone || (!isFlat && (2 * sum.used < sum.tied || rms > hopeless));
        images.push_back({{names::imageId, seen.images[i]->id},
                          {names::model, modelOf(i)},
                          {names::rms, isLost ? noPlaceRMS : rms},
                          {names::pointsUsed, sum.used},
                          {names::pointsGiven, sum.all}});
        if (isLost && !isFlat)
            seen.warnings.push_back("Image " + seen.images[i]->nameInMessages() +
                                    (isAlone && sum.tied < enough ? " shares too few points with others."
                                     : isAlone && sum.inThree < enough
                                         ? " shares its points with one other image each: its place takes points that "
                                           "three images see."
                                         : " contradicts others in most of the points that it shares."));
    }
}

void Solution::write(const std::string& path, const BlockDescription& asked) const {
    Json document = {{names::srs, asked.map},  // first, as readers need it for all places
                     {names::controlPoints, Json::array()},
                     {names::adjustments, images}};
    for (const BlockDescription::ControlPoint& point : asked.controlPoints)
        document[names::controlPoints].push_back({{names::pointId, std::to_string(point.id)},
                                                  {names::type, point.type},
                                                  {names::x, point.place[0]},
                                                  {names::y, point.place[1]},
                                                  {names::z, point.place[2]}});
    if (!isFlat && asked.hasOption(names::verbose, "true") && !seen.points.empty()) {
        replaceFile(path.substr(0, path.rfind('.')) + ".brf", packed(seen));
    } else {
        Json& ground = document[names::groundPoints] = Json::array();
        for (const Sightings::Point& point : seen.points) {
            ground.push_back({{names::pointId, point.id},
                              {names::type, point.type()},
                              {names::status, point.used && isPlaced(point) ? 1 : 0}});
            if (isPlaced(point)) {
                ground.back()[names::x] = point.place[0];
                ground.back()[names::y] = point.place[1];
                ground.back()[names::z] = point.place[2];
            }
        }
        for (const Sightings::Sight& sight : seen.sights) {
            Json one = {{names::pointId, seen.points[static_cast<size_t>(sight.point)].id},
                        {names::status, sight.used ? 1 : 0}};
            if (std::isfinite(sight.missed.x)) {
                one[names::dx] = sight.missed.x;
                one[names::dy] = sight.missed.y;
            }
            document[names::adjustments][static_cast<size_t>(sight.image)][names::residuals].push_back(std::move(one));
        }
    }
    if (!isFlat) document[names::gravityCenter] = centreOf(seen);
    document[names::qualityDetails] = {{names::imagePairs, pairs}};
    Json& quality = document[names::quality] = {{names::rms, seen.rms()}};
    for (const auto& [type, name] : {std::pair{2, names::controlRms}, {3, names::checkRms}})
        if (const auto miss = seen.errorOfSurveyed(type)) quality[name] = {miss->x, miss->y};
    document[names::errors] = errors;
    document[names::warnings] = seen.warnings;
    document[names::messages] = messages;
    replaceFile(path, document.dump());
}

}  // namespace vexa
