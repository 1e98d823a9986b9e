// The stock kernels of convolution, before they are normalized.
#include "filter/convolution.h"

namespace vexa {
namespace {

// The outer product of a row with itself: a separable, symmetric kernel.
template<int32_t size> constexpr StockKernel outerSquare(const int (&row)[size]) {
    StockKernel kernel{size, {}};
    for (int32_t i = 0; i < size * size; ++i) kernel.cells[i] = row[i / size] * row[i % size];
    return kernel;
}

constexpr double ninth = 0.1111111111111111;

}  // namespace

constinit const StockKernel StockConvolutionKernels[26] = {
    {3, {-1, -1, -1, 2, 2, 2, -1, -1, -1}},  // lines: horizontal, vertical, falling, rising
    {3, {-1, 2, -1, -1, 2, -1, -1, 2, -1}},
    {3, {2, -1, -1, -1, 2, -1, -1, -1, 2}},
    {3, {-1, -1, 2, -1, 2, -1, 2, -1, -1}},
    {3, {-1, -2, -1, 0, 0, 0, 1, 2, 1}},  // gradients: down, right, left, up, down left, down right
    {3, {-1, 0, 1, -2, 0, 2, -1, 0, 1}},
    {3, {1, 0, -1, 2, 0, -2, 1, 0, -1}},
    {3, {1, 2, 1, 0, 0, 0, -1, -2, -1}},
    {3, {0, -1, -2, 1, 0, -1, 2, 1, 0}},
    {3, {-2, -1, 0, -1, 0, 1, 0, 1, 2}},
    {3, {ninth, ninth, ninth, ninth, ninth, ninth, ninth, ninth, ninth}},  // smoothing
    outerSquare({1, 2, 1}),
    {5, {1, 1, 1, 1, 1, 1, 4, 4, 4, 1, 1, 4, 12, 4, 1, 1, 4, 4, 4, 1, 1, 1, 1, 1, 1}},
    {3, {-1, -1, -1, -1, 9, -1, -1, -1, -1}},  // sharpening
    {5, {-1, -3, -4, -3, -1, -3, 0, 6, 0, -3, -4, 6, 21, 6, -4, -3, 0, 6, 0, -3, -1, -3, -4, -3, -1}},
    {3, {0, -1, 0, -1, 4, -1, 0, -1, 0}},
    {5, {0, 0, -1, 0, 0, 0, -1, -2, -1, 0, -1, -2, 17, -2, -1, 0, -1, -2, -1, 0, 0, 0, -1, 0, 0}},
    {3, {-1, -2, -1, 0, 0, 0, 1, 2, 1}},  // gradients once more: down, right
    {3, {-1, 0, 1, -2, 0, 2, -1, 0, 1}},
    {3, {0, -0.25, 0, -0.25, 2, -0.25, 0, -0.25, 0}},  // mild and strong sharpening
    {3, {-0.25, -0.25, -0.25, -0.25, 3, -0.25, -0.25, -0.25, -0.25}},
    {3, {-0.627, 0.352, -0.627, 0.352, 2.923, 0.352, -0.627, 0.352, -0.627}},
    outerSquare({1, 2, 1}),  // smoothing, from weak to strong
    outerSquare({1, 4, 6, 4, 1}),
    outerSquare({1, 6, 15, 20, 15, 6, 1}),
    outerSquare({1, 8, 28, 56, 70, 56, 28, 8, 1}),
};

}  // namespace vexa
