/*
 * Turns the adjusted sightings into the result that is written to disk. `reportImages` comes
 * first: it sums up the residuals of each image, decides whether the image found its place, and
 * appends an entry and perhaps a warning. `write` then puts these entries into a JSON document,
 * together with control points, quality and messages. The points and residuals go into the same
 * document or into a binary file beside it. Residuals and `isUsed` must be final before either
 * runs.
 */
#include "engine/solution.h"

#include "adjustment_engine/documents.h"
#include "platform/core/file.h"
#include "platform/core/median.h"
#include "platform/core/path.h"

#include <algorithm>

namespace vexa {
namespace {

// Appends the bytes of the value as they lie in memory, so the argument's type fixes the width of
// the field. Changing the type of a packed member changes the file format.
template<class Number> void put(std::string& bytes, Number value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// The sum is finite only if each of the three coordinates is.
bool isPlaced(const Sightings::Point& point) { return std::isfinite(point.place[0] + point.place[1] + point.place[2]); }

std::string packed(const Sightings& sightings) {
    const Grouping ofPoint(sightings.sights, sightings.points.size(), [](const auto& sight) { return sight.point; });
    // One finite height deviation is enough to give every point three more numbers, NaN where
    // unknown. The tag tells the reader which of the two layouts follows, so both must depend on
    // this same flag.
    const bool hasDeviations =
        std::ranges::any_of(sightings.points, [](const auto& point) { return std::isfinite(point.deviations[2]); });
    std::string bytes;
    put(bytes, hasDeviations ? names::exactPointsTag : names::pointsTag);
    put(bytes, static_cast<int32_t>(sightings.points.size()));
    for (size_t p = 0; p < sightings.points.size(); ++p) {
        const Sightings::Point& point = sightings.points[p];
        put(bytes, point.id);
        // A point without a place still gets its three numbers, 0, 0 and -99999, because the
        // records have no separators and a reader must find the next field.
        for (size_t k = 0; k < 3; ++k) put(bytes, isPlaced(point) ? point.place[k] : k < 2 ? 0.0 : -99999.0);
        for (size_t k = 0; k < 3 && hasDeviations; ++k) put(bytes, point.deviations[k]);
        put(bytes, point.type());
        put(bytes, static_cast<int32_t>(ofPoint.of(p).size()));
        for (const int32_t s : ofPoint.of(p)) {
            const Sightings::Sight& sight = sightings.sights[static_cast<size_t>(s)];
            put(bytes, sightings.images[static_cast<size_t>(sight.image)]->id);
            put(bytes, sight.residual.x);
            put(bytes, sight.residual.y);
            // The explicit type writes the flag as four bytes; a plain bool would take the width
            // of a bool.
            put<int32_t>(bytes, sight.isUsed);
        }
    }
    return bytes;
}

// The median place of the points that at least two images see.
Json centreOf(const Sightings& sightings) {
    std::array<std::vector<double>, 3> places;
    std::vector<int32_t> usedCounts(sightings.points.size());
    for (const Sightings::Sight& sight : sightings.sights) usedCounts[static_cast<size_t>(sight.point)] += sight.isUsed;
    // Each coordinate has its own median, so the centre needn't be one of the points: (0, 0, 0),
    // (1, 5, 2) and (9, 1, 7) give (1, 1, 2).
    for (size_t p = 0; p < sightings.points.size(); ++p)
        for (size_t k = 0; k < 3 && usedCounts[p] > 1 && isPlaced(sightings.points[p]); ++k)
            places[k].push_back(sightings.points[p].place[k]);
    if (places[0].empty()) return Json::array();
    return {{{names::pointId, -1},
             {names::type, 1},
             {names::status, 1},
             {names::x, upperMedian(places[0])},
             {names::y, upperMedian(places[1])},
             {names::z, upperMedian(places[2])}}};
}

}  // namespace

// Goes through the sights three times, because each pass needs the whole result of the one before:
// which images have a place, then how many such sights each point has, then the sums of each
// image. Entries are appended in the order of `sightings.images`, and `write` finds them by that
// index, so this must run once only.
void Solution::reportImages(const std::function<Json(size_t)>& modelOf, int32_t minSights) {
    struct Sum {
        double squares = 0;
        int32_t usedCount = 0, sightCount = 0, sharedCount = 0, tiedCount = 0, inThree = 0;
    };
    std::vector<Sum> sums(sightings.images.size());
    // Images that have no place themselves can't give one to others.
    std::vector<bool> hasPlace(sightings.images.size());
    for (const Sightings::Sight& sight : sightings.sights)
        if (std::isfinite(sight.residual.x)) hasPlace[static_cast<size_t>(sight.image)] = true;
    std::vector<int32_t> seenBy(sightings.points.size());
    for (const Sightings::Sight& sight : sightings.sights)
        seenBy[static_cast<size_t>(sight.point)] += hasPlace[static_cast<size_t>(sight.image)];
    for (const Sightings::Sight& sight : sightings.sights) {
        Sum& sum = sums[static_cast<size_t>(sight.image)];
        const auto point = static_cast<size_t>(sight.point);
        // The image's own sight is taken off only if it was counted. For a point in three images,
        // one of them without a place, `seenBy` is 2: each placed image has 1 other, and the one
        // without a place has 2.
        const int32_t others = seenBy[point] - hasPlace[static_cast<size_t>(sight.image)];
        ++sum.sightCount;
        sum.sharedCount += others > 0;
        sum.tiedCount += others > 0 && !sightings.points[point].isSeenFromOnePlace;
        sum.inThree += others > 1;
        // Leaves the loop body only after the counts above, which include rejected sights. A NaN
        // residual would spoil the whole sum.
        if (!sight.isUsed || !std::isfinite(sight.residual.x)) continue;
        ++sum.usedCount;
        sum.squares += sight.residual.x * sight.residual.x + sight.residual.y * sight.residual.y;
    }
    constexpr double hopeless = 50;    // pixels; distortion and rolling shutters cause smaller errors
    constexpr int32_t minPoints = 12;  // points that place an image without anything else
    for (size_t i = 0; i < sums.size(); ++i) {
        const Sum& sum = sums[i];
        // Images without sensors (`isFlat`) lie on a map already, so they have a good place even if they share few
        // points.
        const double rms = Sightings::rmsOf(sum.squares, sum.usedCount);
        // An image with 100 tied sights is lost with 49 in use, but not with 50. Without any sight
        // in use `rms` is 0 / 0, and a comparison with NaN is false, so it is the minimum number
        // of sights that catches such an image.
        const bool isAlone = sum.usedCount < minSights,
                   isLost = isAlone || (!isFlat && (2 * sum.usedCount < sum.tiedCount || rms > hopeless));
        images.push_back({{names::imageId, sightings.images[i]->id},
                          {names::model, modelOf(i)},
                          {names::rms, isLost ? noPlaceRMS : rms},
                          {names::pointsUsed, sum.usedCount},
                          {names::pointsGiven, sum.sightCount}});
        // The message names the first cause that fits. An image with too few sights in use that
        // shares 40 points, 5 of them with two or more others, gets the second text. A flat image
        // that is lost gets `noPlaceRMS` but no warning.
        if (isLost && !isFlat)
            sightings.warnings.push_back(
                "Image " + sightings.images[i]->nameInMessages() +
                (isAlone && sum.sharedCount < minPoints ? " shares too few points with others."
                 : isAlone && sum.inThree < minPoints
                     ? " shares its points with one other image each: its place takes points that "
                       "three images see."
                     : " contradicts others in most of the points that it shares."));
    }
}

void Solution::write(const std::string& path, const BlockDescription& description) const {
    Json document = {{names::srs, description.map},  // first, as readers need it for all places
                     {names::controlPoints, Json::array()},
                     {names::adjustments, images}};
    // Lists the control points of the description, including those that no image shows. Their ids
    // are written as text, those of ground points as numbers.
    for (const BlockDescription::ControlPoint& point : description.controlPoints)
        document[names::controlPoints].push_back({{names::pointId, std::to_string(point.id)},
                                                  {names::type, point.type},
                                                  {names::x, point.place[0]},
                                                  {names::y, point.place[1]},
                                                  {names::z, point.place[2]}});
    // With the verbose option, points and residuals go only into the binary file, which has the
    // document's path with another extension. Without points there is no such file, and the
    // document gets an empty list.
    if (!isFlat && description.hasOption(names::verbose, "true") && !sightings.points.empty()) {
        replaceFile(withExtension(path, ".brf"), packed(sightings));
    } else {
        Json& ground = document[names::groundPoints] = Json::array();
        for (const Sightings::Point& point : sightings.points) {
            ground.push_back({{names::pointId, point.id},
                              {names::type, point.type()},
                              {names::status, point.isUsed && isPlaced(point) ? 1 : 0}});
            // JSON has no NaN, so a point without a place has status 0 and no coordinates.
            // Residuals below are left out in the same way.
            if (isPlaced(point)) {
                ground.back()[names::x] = point.place[0];
                ground.back()[names::y] = point.place[1];
                ground.back()[names::z] = point.place[2];
            }
        }
        for (const Sightings::Sight& sight : sightings.sights) {
            Json one = {{names::pointId, sightings.points[static_cast<size_t>(sight.point)].id},
                        {names::status, sight.isUsed ? 1 : 0}};
            if (std::isfinite(sight.residual.x)) {
                one[names::dx] = sight.residual.x;
                one[names::dy] = sight.residual.y;
            }
            // Relies on `images` having one entry for each image of the sightings, in the same
            // order.
            document[names::adjustments][static_cast<size_t>(sight.image)][names::residuals].push_back(std::move(one));
        }
    }
    if (!isFlat) document[names::gravityCenter] = centreOf(sightings);
    document[names::qualityDetails] = {{names::imagePairs, pairs}};
    Json& quality = document[names::quality] = {{names::rms, sightings.rms()}};
    // An entry is missing when no point of its type could be compared.
    for (const auto& [type, name] : {std::pair{2, names::controlRms}, {3, names::checkRms}})
        if (const auto miss = sightings.errorOfSurveyed(type)) quality[name] = {miss->x, miss->y};
    document[names::errors] = errors;
    document[names::warnings] = sightings.warnings;
    document[names::messages] = messages;
    replaceFile(path, document.dump());
}

}  // namespace vexa
