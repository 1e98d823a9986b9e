/*
 * Computes the Harris corner response of an image and picks its local peaks. Products of the
 * gradients are averaged with Gaussian weights and combined into one value per pixel, which
 * findCorners then compares with a threshold and with the neighbours.
 */
#include "matching/corners.h"

#include <algorithm>

namespace vexa {
namespace {

// Convolves the image with the weights, along its rows or along its columns.
GrayImage smoothed(const GrayImage& image, const std::vector<float>& weights, bool alongRows) {
    // The number of weights must be odd for the window to be centred. Pixels closer than `half` to
    // the ends of the smoothed direction aren't computed.
    const auto half = static_cast<int32_t>(weights.size() / 2);
    GrayImage result(image.columns, image.rows);
    const int32_t dx = alongRows ? 1 : 0, dy = 1 - dx;
    for (int32_t y = dy * half; y < image.rows - dy * half; ++y)
        for (int32_t x = dx * half; x < image.columns - dx * half; ++x) {
            const float* at = image.row(y - dy * half) + x - dx * half;
            // Stepping down a column by image.columns requires rows that follow each other without
            // gaps.
            const ptrdiff_t step = alongRows ? 1 : image.columns;
            float sum = 0;
            for (const float weight : weights) {
                sum += weight * *at;
                at += step;
            }
            result.row(y)[x] = sum;
        }
    return result;
}

}  // namespace

GrayImage cornerResponse(const GrayImage& image, const CornerOptions& options) {
    GrayImage xx(image.columns, image.rows), yy = xx, xy = xx;
    for (int32_t y = 1; y + 1 < image.rows; ++y)
        for (int32_t x = 1; x + 1 < image.columns; ++x) {
            const float dx = (image.row(y)[x + 1] - image.row(y)[x - 1]) / 2,
                        dy = (image.row(y + 1)[x] - image.row(y - 1)[x]) / 2;
            xx.row(y)[x] = dx * dx;
            yy.row(y)[x] = dy * dy;
            xy.row(y)[x] = dx * dy;
        }
    const auto half = static_cast<int32_t>(std::ceil(3 * options.sigma));
    std::vector<float> weights;
    float sum = 0;
    // With a sigma of 0 there is a single weight of 1, which avoids dividing zero by zero. A sigma
    // of 1.5 gives 11 weights.
    for (int32_t t = -half; t <= half; ++t)
        weights.push_back(half ? std::exp(static_cast<float>(-t * t / (2 * options.sigma * options.sigma))) : 1),
            sum += weights.back();
    for (float& weight : weights) weight /= sum;
    // Smoothing is essential: for a single pixel, xx * yy - xy * xy is always 0. Two passes equal
    // one with a square window, but take 22 instead of 121 products for 11 weights.
    for (GrayImage* one : {&xx, &yy, &xy}) *one = smoothed(smoothed(*one, weights, true), weights, false);
    for (size_t i = 0; i < xx.pixels.size(); ++i) {
        const float a = xx.pixels[i], b = yy.pixels[i], c = xy.pixels[i];
        // Positive where the gradient varies in both directions, negative along edges. With k =
        // 0.05, a = b = 4 and c = 0 give 16 - 3.2 = 12.8, while a = 8 and b = c = 0 give -3.2.
        xx.pixels[i] = a * b - c * c - static_cast<float>(options.k) * (a + b) * (a + b);
    }
    return xx;
}

std::vector<Corner> findCorners(const GrayImage& response, double threshold) {
    std::vector<Corner> corners;
    for (int32_t y = 0; y < response.rows; ++y)
        for (int32_t x = 0; x < response.columns; ++x) {
            const float value = response.row(y)[x];
            if (!(value >= threshold)) continue;
            bool isPeak = true;
            for (int32_t dy = -1; dy <= 1; ++dy)
                for (int32_t dx = -1; dx <= 1; ++dx)
                    if (dx || dy) isPeak = isPeak && !(response.valueAt(x + dx, y + dy) >= value);
            if (isPeak) corners.push_back({x, y, value});
        }
    // Strongest first; corners of equal response stay in row order.
    std::ranges::stable_sort(corners, std::ranges::greater{}, &Corner::response);
    return corners;
}

}  // namespace vexa
