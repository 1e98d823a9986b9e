#include "registration/orientation/free_network.h"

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

HRESULT nothingDone(const std::string& why) {
    setErrorText(S_FALSE, why);
    return S_FALSE;
}

}  // namespace vexa
