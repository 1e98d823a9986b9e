// Convolution: weighted sums of the pixels in a window. NoData pixels in a window are given the value of a valid
// neighbour; the validity mask doesn't change. Only pixels whose window lies inside the plane change.
#pragma once

#include "filter/basic_filter.h"

namespace vexa {

struct Convolution {
    FilterWindow window = FilterWindow::centredOn(3, 3);
    std::vector<double> cells;  // the weights, row-major
    double bias = 0;
    bool inPlace = false;         // windows see the results of earlier windows
    bool fillSingleRing = false;  // only NoData pixels next to a valid pixel get its value
};

// Integers are rounded (halves up) and clamped to the range of their type.
void convolve(const Plane& plane, const Convolution& convolution);

// The kernels that hosts select by number.
struct StockKernel {
    int32_t size;  // number of columns, and of rows
    double cells[81];
};
extern const StockKernel StockConvolutionKernels[26];

}  // namespace vexa
