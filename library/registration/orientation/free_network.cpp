#include "registration/orientation/free_network.h"

#include "adjustment_engine/similarity.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"

namespace vexa {

size_t buildNetwork(const Job& job, Block& block, int32_t message, std::vector<BundleTerms::Freedom> cameras) {
    if (block.images.size() < 4) return 0;
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(block.images.size()), messageText(message));
    return buildNetwork(block, {.cameras = std::move(cameras), .checkpoint = [&](size_t placed) {
                                    status.FirePosition(static_cast<int64_t>(placed));
                                }});
}

bool bringToPlaces(Block& block, const std::vector<BlockImage>& known) {
    std::vector<Vector3> from, to;
    std::vector<size_t> images;
    for (size_t i = 0; i < known.size(); ++i)
        if (block.images[i].placed)
            images.push_back(i), from.push_back(block.images[i].centre), to.push_back(known[i].centre);
    if (from.size() < 3) return false;
    auto way = Similarity::between(from, to);
    if (lieOnOneLine(to) || lieOnOneLine(from)) {
        // A strip may turn about itself: on the whole its cameras looked down. Points as far below them as the strip is long tell so.
        const auto spread = [](const std::vector<Vector3>& places) {
            Vector3 middle{};
            double sum = 0;
            for (const Vector3& p : places)
                for (size_t k = 0; k < 3; ++k) middle[k] += p[k] / static_cast<double>(places.size());
            for (const Vector3& p : places)
                for (size_t k = 0; k < 3; ++k) sum += (p[k] - middle[k]) * (p[k] - middle[k]);
            return std::sqrt(sum / static_cast<double>(places.size()));
        };
        const double below = 2 * spread(to), ahead = 2 * spread(from);
        if (!(below > 0) || !(ahead > 0)) return false;
        for (size_t i = 0; i < images.size(); ++i) {
            const Rotation& m = block.images[images[i]].rotation;
            from.push_back({from[i][0] + ahead * m[6], from[i][1] + ahead * m[7], from[i][2] + ahead * m[8]});
            to.push_back({to[i][0], to[i][1], to[i][2] - below});
        }
        if (const auto steady = Similarity::between(from, to)) way = steady;
    }
    if (!way) return false;
    for (BlockImage& image : block.images) {
        if (!image.placed) continue;
        image.centre = way->apply(image.centre);
        const Rotation m = image.rotation;
        const Rotation& a = way->rotation;
        for (size_t r = 0; r < 3; ++r)
            for (size_t c = 0; c < 3; ++c)
                image.rotation[3 * r + c] =
                    m[3 * r] * a[3 * c] + m[3 * r + 1] * a[3 * c + 1] + m[3 * r + 2] * a[3 * c + 2];
    }
    for (Vector3& point : block.points) point = way->apply(point);
    return true;
}

HRESULT nothingDone(const std::string& why) {
    setErrorText(S_FALSE, why);
    return S_FALSE;
}

}  // namespace vexa
