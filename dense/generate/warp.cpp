/*
 * Resamples a picture into a window: pixelAt is asked at the nodes only, and the source positions
 * between them are interpolated. The work goes down the window in bands of nodeStep rows, each
 * from nodes to position maps, then to the mask and to cv::remap. The lower nodes of a band become
 * the upper ones of the next, so no row of nodes is computed twice. A pixel stays in the mask if
 * its position lies within the source and the source's own mask, where there is one, has it.
 */
#include "dense/generate/warp.h"

#include <opencv2/imgproc.hpp>

#include <cmath>
#include <vector>

namespace vexa {

Picture warped(const Picture& source, cv::Size size, const Window& window,
               const std::function<Coord(Coord place)>& pixelAt) {
    const int width = window.area.width, height = window.area.height;
    Picture result{cv::Mat(height, width, source.pixels.type()), cv::Mat1b(height, width)};
    const double scaleX = static_cast<double>(source.pixels.cols) / size.width,
                 scaleY = static_cast<double>(source.pixels.rows) / size.height;
    struct Node {
        float x, y;
    };
    // The last node lies at or beyond the last pixel, so each pixel has a node on both sides. A
    // width of 17 gives 16 / 8 + 2 = 4 nodes, at 0, 8, 16 and 24; pixelAt must therefore cope with
    // places outside the window.
    const int nodeCount = (width - 1) / nodeStep + 2;
    const auto nodesOf = [&](int row) {
        std::vector<Node> nodes;
        for (int i = 0; i < nodeCount; ++i) {
            const Coord pixel = pixelAt(window.placeOf(i * nodeStep, row));
            // One coordinate that isn't finite spoils the sum. Such a node goes far outside
            // instead of passing not-a-number on: one pixel from a seen node at 5000, in the same
            // row of nodes, the position is 5000 - 105000 / 8 = -8125, and the mask is 0.
            const bool isSeen = std::isfinite(pixel.x + pixel.y);
            // Whole numbers are the centres of pixels, hence the halves: at a scale of 0.5, pixel
            // 3 becomes 3.5 * 0.5 - 0.5 = 1.25.
            nodes.push_back({isSeen ? static_cast<float>((pixel.x + 0.5) * scaleX - 0.5) : -1e5F,
                             isSeen ? static_cast<float>((pixel.y + 0.5) * scaleY - 0.5) : -1e5F});
        }
        return nodes;
    };

    // A few rows at a time, whose positions stay in the processor's cache.
    cv::Mat1f mapX(nodeStep, width), mapY(nodeStep, width);
    const auto lastColumn = static_cast<float>(source.pixels.cols - 1),
               lastRow = static_cast<float>(source.pixels.rows - 1);
    std::vector<Node> above, below = nodesOf(0);
    for (int top = 0; top < height; top += nodeStep) {
        above = std::move(below);
        below = nodesOf(top + nodeStep);
        const int rows = std::min(nodeStep, height - top);
        for (int row = 0; row < rows; ++row) {
            const float down = static_cast<float>(row) / nodeStep;
            float *const x = mapX[row], *const y = mapY[row];
            uint8_t* const mask = result.mask[top + row];
            for (int i = 0; i + 1 < nodeCount; ++i) {
                const auto between = [&](size_t k) {
                    return Node{above[k].x + down * (below[k].x - above[k].x),
                                above[k].y + down * (below[k].y - above[k].y)};
                };
                const Node from = between(static_cast<size_t>(i)), to = between(static_cast<size_t>(i) + 1);
                const float stepX = (to.x - from.x) / nodeStep, stepY = (to.y - from.y) / nodeStep;
                const int first = i * nodeStep, end = std::min(first + nodeStep, width);
                for (int column = first; column < end; ++column) {
                    const auto k = static_cast<float>(column - first);
                    x[column] = from.x + k * stepX;
                    y[column] = from.y + k * stepY;
                }
            }
            for (int column = 0; column < width; ++column)
                mask[column] =
                    x[column] >= 0 && y[column] >= 0 && x[column] <= lastColumn && y[column] <= lastRow ? 255 : 0;
        }
        const cv::Range band(top, top + rows), part(0, rows);
        // A view into the result. It has the size and type that remap needs, so remap fills it in
        // place and allocates nothing new.
        cv::Mat target = result.pixels.rowRange(band);
        cv::remap(source.pixels, target, mapX.rowRange(part), mapY.rowRange(part), cv::INTER_LINEAR,
                  cv::BORDER_REPLICATE);
        if (!source.mask.empty()) {
            cv::Mat1b known;
            // Nearest, as a blend would invent mask values between known and unknown.
            cv::remap(source.mask, known, mapX.rowRange(part), mapY.rowRange(part), cv::INTER_NEAREST,
                      cv::BORDER_REPLICATE);
            cv::Mat1b mask = result.mask.rowRange(band);
            cv::bitwise_and(mask, known, mask);
        }
    }
    return result;
}

}  // namespace vexa
