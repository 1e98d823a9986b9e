// Kernels of convolution filters, for tests.
#pragma once

#include <vexa/pixel_filters.h>

#include "platform/com/safe_array.h"

#include <gtest/gtest.h>

namespace vexa {

using Kernel = std::vector<double>;

// After detach() nobody else owns the array, so it is destroyed here, also if the kernel was
// refused, because EXPECT_EQ doesn't return.
inline void put(const Ref<IRasterConvolutionFilter>& filter, const Kernel& kernel, HRESULT answer = S_OK) {
    SAFEARRAY* array = SafeArray::of(std::span(kernel)).detach();
    EXPECT_EQ(filter->PutKernel(&array), answer);
    SafeArrayDestroy(array);
}

}  // namespace vexa
