#include "platform/raster_core/sample_weights.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {

double CubicKernel(double distance, double a) {
    const double d = std::abs(distance);
    if (d <= 1) return ((a + 2) * d - (a + 3)) * d * d + 1;
    return d < 2 ? ((a * d - 5 * a) * d + 8 * a) * d - 4 * a : 0;
}

void weighPixels(double* weights, int count, int32_t first, double centre, double spread, bool cubic, bool complete) {
    const double start = first + 0.5 - centre;
    const auto nearness = [&](double distance) { return std::max(0.0, 1 - std::abs(distance / spread)); };
    for (int k = 0; k < count; ++k) {
        const double distance = first + k + 0.5 - centre;
        weights[k] = cubic ? CubicKernel(distance / spread, -0.5) : nearness(distance);
    }
    const double sum = std::accumulate(weights, weights + count, 0.0);
    double lean = 0;
    for (int k = 0; k < count; ++k) lean += (weights[k] /= sum) * (start + k);
    if (!complete || std::abs(lean) < 1e-12) return;
    // For coarse cells, sampling the kernel at whole pixels gives weights with a centroid beside the cell's centre,
    // which would shift slopes. Some weight is moved to the other side to correct it.
    double weightSum = 0, firstMoment = 0, secondMoment = 0;
    for (int k = 0; k < count; ++k) {
        const double distance = start + k, own = nearness(distance);
        weightSum += own;
        firstMoment += own * distance;
        secondMoment += own * distance * distance;
    }
    const double variance = secondMoment - firstMoment * firstMoment / weightSum;
    for (int k = 0; k < count && variance > 1e-6; ++k)
        weights[k] -= lean / variance * nearness(start + k) * (start + k - firstMoment / weightSum);
}

}  // namespace vexa
