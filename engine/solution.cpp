#include "engine/solution.h"

#include "platform/com/numbers.h"
#include "platform/core/file.h"

#include <algorithm>
#include <unordered_map>

namespace vexa {
namespace {

template<class Number> void put(std::string& bytes, Number value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

std::string packed(const std::vector<Solution::Point>& points) {
    std::string bytes;
    put<int32_t>(bytes, 6178);
    put(bytes, static_cast<int32_t>(points.size()));
    for (const Solution::Point& point : points) {
        put(bytes, point.id);
        const bool known = std::isfinite(point.place[0] + point.place[1] + point.place[2]);
        for (size_t k = 0; k < 3; ++k) put(bytes, known ? point.place[k] : k < 2 ? 0.0 : -99999.0);
        put(bytes, point.type);
        put(bytes, static_cast<int32_t>(point.residuals.size()));
        for (const Solution::Residual& residual : point.residuals) {
            put(bytes, residual.image);
            put(bytes, residual.by.x);
            put(bytes, residual.by.y);
            put<int32_t>(bytes, residual.used);
        }
    }
    return bytes;
}

}  // namespace

double Solution::rms() const {
    for (const int32_t type : {1, 2}) {
        double squares = 0, sights = 0;
        for (const Point& point : points)
            for (const Residual& residual : point.residuals)
                if (point.type == type && residual.used && std::isfinite(residual.by.x))
                    squares += residual.by.x * residual.by.x + residual.by.y * residual.by.y, ++sights;
        if (sights > 0) return rmsOf(squares, sights);
    }
    return 0;
}

void Solution::judgeControls(const BlockDescription& asked) {
    std::unordered_map<int32_t, const Vector3*> known;
    for (const BlockDescription::ControlPoint& point : asked.controlPoints)
        if (point.type == 2) known[point.id] = &point.place;
    for (Point& point : points) {
        const auto found = known.find(point.id);
        if (found == known.end() || std::ranges::any_of(point.residuals, &Residual::used)) continue;
        point.used = false;
        std::string warning =
            "Control point " + std::to_string(point.id) + " contradicts the images and takes no part.";
        if (point.residuals.size() > 1) {  // one alone doesn't tell where it is
            std::string away;
            for (size_t k = 0; k < 3; ++k)
                away += (k ? ", " : "") + numberText(std::round((point.place[k] - (*found->second)[k]) * 1e6) / 1e6);
            warning += " They see it (" + away + ") from there.";
        }
        warnings.push_back(std::move(warning));
    }
}

void Solution::write(const std::string& path, const BlockDescription& asked) const {
    Json document = {{"GCPs", Json::array()}, {"adjustments", images}};
    for (const BlockDescription::ControlPoint& point : asked.controlPoints)
        document["GCPs"].push_back({{"pointId", std::to_string(point.id)},
                                    {"type", point.type},
                                    {"x", point.place[0]},
                                    {"y", point.place[1]},
                                    {"z", point.place[2]}});
    if (!isFlat && asked.asks("verbose", "true") && !points.empty()) {
        replaceFile(path.substr(0, path.rfind('.')) + ".brf", packed(points));
    } else {
        std::map<int32_t, Json> ofImage;
        Json& ground = document["gps"] = Json::array();
        for (const Point& point : points) {
            Json one = {{"pointId", point.id}, {"type", point.type}, {"status", point.used ? 1 : 0}};
            if (std::isfinite(point.place[0]))
                one["x"] = point.place[0], one["y"] = point.place[1], one["z"] = point.place[2];
            ground.push_back(std::move(one));
            for (const Residual& residual : point.residuals) {
                Json seen = {{"pointId", point.id}, {"status", residual.used ? 1 : 0}};
                if (std::isfinite(residual.by.x)) seen["dx"] = residual.by.x, seen["dy"] = residual.by.y;
                ofImage[residual.image].push_back(std::move(seen));
            }
        }
        for (Json& image : document["adjustments"])
            if (const auto found = ofImage.find(image["imageId"].get<int32_t>()); found != ofImage.end())
                image["residuals"] = std::move(found->second);
    }
    document["qualityDetails"] = {{"imagePairs", pairs}};
    document["quality"] = quality;
    document["errors"] = errors, document["warnings"] = warnings, document["messages"] = messages;
    replaceFile(path, document.dump());
}

}  // namespace vexa
