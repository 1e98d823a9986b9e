#include "adjustment_engine/calibration.h"

#include "adjustment_engine/blunders.h"
#include "platform/com/error.h"

#include <cmath>

namespace vexa {

void release(const InteriorPart& part, const BlockCamera& camera, BundleOptions::Freedom& freedom) {
    for (int k = part.begin; k < part.end; ++k)
        freedom[static_cast<size_t>(k)] = k < BundleOptions::k1   ? 0.1 * camera.focalLength
                                          : k < BundleOptions::p1 ? 0.5
                                                                  : 0.05;
}

namespace {

// bench/flights.py tells which flights a change of these constants makes worse.
constexpr double surely = 5;  // in standard deviations: a larger difference is a contradiction

void restoreInterior(const InteriorPart& part, const BlockCamera& told, BlockCamera& camera) {
    if (part.begin == BundleOptions::focalLength) camera.focalLength = told.focalLength;
    else if (part.begin == BundleOptions::principalX) camera.principalPoint = told.principalPoint;
    else camera.lens = told.lens;
}

void placeSeenPoints(Block& block, const std::vector<KnownPlace>& known) {
    const std::vector<Vector3> before = block.points;
    placePoints(block);
    for (const KnownPlace& point : known)
        block.points[static_cast<size_t>(point.of)] = before[static_cast<size_t>(point.of)];
}

}  // namespace

std::optional<Block> withToldFocalLengths(const Block& adjusted, const Block& start, const BundleOptions& options,
                                          const std::vector<BlockCamera>& toldCameras) {
    constexpr double usualChange = 0.05, usualError = 0.1;
    constexpr double likely = 4;  // in standard deviations
    Block found = adjusted, told = start;
    BundleOptions toldOptions = options;
    double largestChange = 0;
    for (size_t c = 0; c < options.cameras.size(); ++c) {
        const double toldLength = toldCameras[c].focalLength, foundLength = found.cameras[c].focalLength;
        if (std::abs(foundLength - toldLength) <= usualChange * toldLength) continue;
        told.cameras[c].focalLength = toldLength;
        toldOptions.cameras[c][BundleOptions::focalLength] = 0;
        largestChange = std::max(largestChange, std::abs(std::log(foundLength / toldLength)));
    }
    if (largestChange == 0) return std::nullopt;

    try {
        constexpr double hopeless = 20;  // in pixels: such places are wrong with any focal length
        if (adjust(found, options).deviation > hopeless) return std::nullopt;

        BundleOptions common = options;
        common.sightDeviation =
            std::min(adjustAndJudge(found, options).deviation, adjustAndJudge(told, toldOptions).deviation);
        // Only the sights count that are right in both.
        Block toldInCommon = told;
        for (size_t i = 0; i < found.sights.size(); ++i)
            found.sights[i].isUsed = toldInCommon.sights[i].isUsed = found.sights[i].isUsed && told.sights[i].isUsed;
        const double more =
            contradictionOf(std::move(toldInCommon), common) - contradictionOf(std::move(found), common);
        // A small change is likely by itself, and needs less to speak for it than a large one.
        if (!(more <= std::pow(std::min(largestChange / usualError, likely), 2))) return std::nullopt;
        return told;
    } catch (const Failure& failure) {
        if (failure.code() != E_INVALIDARG) throw;
        return std::nullopt;  // no sight is left
    }
}

std::vector<Unsettled> calibrate(Block& block, BundleOptions& options,
                                 const std::vector<BlockCamera>& originalCameras) {
    std::vector<Unsettled> unsettledParts;
    for (bool isSettled = false; !isSettled;) {
        Block trial = block;
        BundleOptions all = options;
        all.accuracies = true;
        const BundleFit fit = adjust(trial, all);
        isSettled = true;
        std::optional<bool> isToldContradicted;  // takes long, and is the same for all cameras
        for (size_t c = 0; c < fit.cameras.size(); ++c)
            for (const InteriorPart& part : {focalLengthPart, principalPointPart, lensPart}) {
                // The accuracy that a part must reach: a hundredth of the focal length, and 0.05 for K1.
                const double most = part.begin < BundleOptions::k1 ? 0.01 * block.cameras[c].focalLength : 0.05;
                double& first = options.cameras[c][static_cast<size_t>(part.begin)];
                const double exact = fit.cameras[c][static_cast<size_t>(part.begin)];
                if (!(first > 0) || exact < most) continue;
                // Even a rough focal length is better than one that the images contradict.
                if (part.begin == BundleOptions::focalLength &&
                    std::abs(trial.cameras[c].focalLength - originalCameras[c].focalLength) > surely * exact) {
                    if (!isToldContradicted)
                        isToldContradicted = !withToldFocalLengths(trial, block, options, originalCameras);
                    if (*isToldContradicted) continue;
                }
                isSettled = false;
                for (int k = part.begin; k < part.end; ++k) options.cameras[c][static_cast<size_t>(k)] = 0;
                restoreInterior(part, originalCameras[c], block.cameras[c]);
                unsettledParts.push_back({c, part.name});
            }
        if (isSettled) block = std::move(trial);
        else placeSeenPoints(block, options.points);  // the wrong lens had moved the points as well
    }
    return unsettledParts;
}

}  // namespace vexa
