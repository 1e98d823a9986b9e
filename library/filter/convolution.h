// Weighted sums of the pixels in a window. NoData in a window counts with the value of a valid neighbour; validity
// stays as it is. Only pixels whose window lies inside the plane change.
#pragma once

#include "filter/basic_filter.h"

namespace vexa {

struct Convolution {
    FilterWindow window = FilterWindow::centred(3, 3);
    std::vector<double> cells;  // the weights, row by row
    double bias = 0;
    bool inPlace = false;         // windows see the results of those before them
    bool fillSingleRing = false;  // only NoData next to a valid pixel gets its value
};

// Integers are rounded (halves up) and kept in the range of their type.
void convolve(const Plane& plane, const Convolution& convolution);

// The kernels that hosts choose by number.
struct StockKernel {
    int32_t size;  // columns and rows
    double cells[81];
};
extern const StockKernel StockConvolutionKernels[26];

}  // namespace vexa
