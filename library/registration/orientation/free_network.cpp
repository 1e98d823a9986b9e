/*
 * Wraps the building of a network in progress reports and decides which cameras may be calibrated
 * meanwhile. The bar first follows the images placed, then starts afresh for the rounds of the
 * last adjustment.
 */
#include "registration/orientation/free_network.h"

#include "adjustment_engine/calibration.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"

namespace vexa {

size_t buildNetwork(const Job& job, Block& block, int32_t message, std::vector<BundleOptions::Freedom> cameras) {
    if (block.images.size() < 4) return 0;
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(block.images.size()), messageText(message));
    std::function<void()> lastRound;
    return buildNetwork(block, {.cameras = std::move(cameras),
                                .checkpoint = [&](size_t placed) { status.FirePosition(static_cast<int64_t>(placed)); },
                                .lastRound =
                                    [&] {
                                        status.Reset();
                                        // Made at the first round and not before, because creating
                                        // it starts a second progress bar.
                                        if (!lastRound) lastRound = checkpointOf(job, message);
                                        lastRound();
                                    }});
}

// Returns one entry per camera in the block's order. A camera qualifies with 50 images or with a
// fiftieth of the block: among 200 images 4 are enough, since 50 * 4 = 200, but 3 aren't.
std::vector<BundleOptions::Freedom> withoutLens(const Block& block) {
    std::vector<size_t> counts(block.cameras.size());
    for (const BlockImage& image : block.images) ++counts[static_cast<size_t>(image.camera)];
    std::vector<BundleOptions::Freedom> freedom(block.cameras.size());
    for (size_t c = 0; c < freedom.size(); ++c)
        if (block.cameras[c].lens[1] == 0 && (counts[c] >= 50 || 50 * counts[c] >= block.images.size()))
            for (const InteriorPart& part : {focalLengthPart, principalPointPart, radialPart})
                release(part, block.cameras[c], freedom[c]);
    return freedom;
}

std::function<void()> checkpointOf(const Job& job, int32_t message) {
    // The returned function outlives this call and may be copied, so its copies share one status.
    const auto status = std::make_shared<RasterStatusHelper>(job.cancel);
    status->FireStart(BundleOptions().rounds, messageText(message));
    return [status] { status->FireSteps(); };
}

// S_FALSE passes the SUCCEEDED test, so a caller has to compare with S_OK to notice it.
HRESULT reportNothingDone(const std::string& why) {
    setErrorText(S_FALSE, why);
    return S_FALSE;
}

}  // namespace vexa
