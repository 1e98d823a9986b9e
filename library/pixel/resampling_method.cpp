/*
 * Looks up rows of one constant table by code or by kernel. The references it returns point into
 * that table, so callers own nothing and may keep them. An unknown code ends in a null pointer
 * inside, which the public functions turn into an error or a fallback.
 */
#include "pixel/resampling_method.h"

#include "platform/com/error.h"

#include <algorithm>

namespace vexa {
namespace {

// The plain method of each kernel comes first.
constexpr ResamplingMethod methods[] = {
    {ResampleNearest, Resampling::nearest, 1},
    {ResampleBilinear, Resampling::bilinear, 2},
    {ResampleCubic, Resampling::cubic, 4},
    {ResampleMajority, Resampling::majority, 2},
    {ResampleBilinearPlus, Resampling::bilinear, 2, Gaps::keep},
    {ResampleBilinearGaussBlur, Resampling::bilinear, 13, Gaps::mean, true},
    {ResampleBilinearGaussBlurPlus, Resampling::bilinear, 13, Gaps::keep, true},
};

const ResamplingMethod* findMethod(rstResamplingTypes code) {
    const auto method = std::ranges::find(methods, code, &ResamplingMethod::code);
    return method == std::end(methods) ? nullptr : method;
}

}  // namespace

const ResamplingMethod& resamplingMethod(rstResamplingTypes code) {
    const ResamplingMethod* const method = findMethod(code);
    if (!method) fail(E_INVALIDARG, "There is no such way to resample.");
    return *method;
}

const ResamplingMethod& resamplingMethod(rstResamplingTypes code, rstResamplingTypes fallback) {
    const ResamplingMethod* const method = findMethod(code);
    // An unknown fallback still raises E_INVALIDARG.
    return method ? *method : resamplingMethod(fallback);
}

const ResamplingMethod& resamplingMethod(Resampling sampling) {
    // The first match wins: bilinear gives the row with kernel size 2, not the blurred one with
    // 13.
    return *std::ranges::find(methods, sampling, &ResamplingMethod::sampling);
}

}  // namespace vexa
