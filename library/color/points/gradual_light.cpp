#include "color/points/gradual_light.h"

#include "platform/core/median.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vexa {
namespace {

// The mean product of nodes that are so far apart in a row or column of their grid; not-a-number without such nodes.
double meanProduct(std::span<const ImageDifferences> images, int32_t distance) {
    double sum = 0, count = 0;
    for (const ImageDifferences& image : images) {
        const auto columns = static_cast<size_t>(image.columns), apart = static_cast<size_t>(distance);
        for (size_t node = 0; node < image.nodes.size(); ++node)
            for (const auto& [other, isInside] :
                 {std::pair(node + apart, node % columns + apart < columns), std::pair(node + apart * columns, true)})
                if (isInside && other < image.nodes.size() && image.nodes[node] != 0 && image.nodes[other] != 0) {
                    sum += image.nodes[node] * image.nodes[other];
                    ++count;
                }
    }
    return sum / count;
}

// Of the nodes up to so far away; 0 without any.
double meanAround(const ImageDifferences& image, size_t node, int32_t reach) {
    const auto rows = static_cast<int32_t>(image.nodes.size()) / image.columns;
    const auto column = static_cast<int32_t>(node) % image.columns, row = static_cast<int32_t>(node) / image.columns;
    double sum = 0, count = 0;
    for (int32_t y = std::max(row - reach, 0); y <= std::min(row + reach, rows - 1); ++y)
        for (int32_t x = std::max(column - reach, 0); x <= std::min(column + reach, image.columns - 1); ++x)
            if (const double value = image.nodes[static_cast<size_t>(y * image.columns + x)]; value != 0) {
                sum += value;
                ++count;
            }
    return count > 0 ? sum / count : 0;
}

}  // namespace

std::vector<double> gradualLight(std::span<const double> differences, int32_t columns) {
    constexpr int32_t reach = 2;  // bench/colors.py tells which mosaics another one makes worse
    const int32_t rows = static_cast<int32_t>(differences.size()) / columns;
    const auto at = [&](int32_t column, int32_t row) {
        const bool isInside = column >= 0 && row >= 0 && column < columns && row < rows;
        return isInside ? differences[static_cast<size_t>(row * columns + column)] : NAN;
    };
    std::vector<double> light, means;
    light.reserve(differences.size());
    for (int32_t row = 0; row < rows; ++row)
        for (int32_t column = 0; column < columns; ++column) {
            // Means of opposite nodes are right on any slope. The nodes themselves would be wrong at the edges of an image,
            // where light often changes most, but all nodes around lie on one side.
            means.clear();
            for (int32_t y = -reach; y <= reach; ++y)
                for (int32_t x = -reach; x <= reach; ++x)
                    if (const double mean = (at(column + x, row + y) + at(column - x, row - y)) / 2; !std::isnan(mean))
                        means.push_back(mean);
            light.push_back(std::isnan(at(column, row)) ? 0 : upperMedian(means));
        }
    return light;
}

void keepLight(std::span<ImageDifferences> images) {
    constexpr int32_t near = 6, far = 8;  // bench/colors.py tells which mosaics others make worse
    double spreads = 0, count = 0;
    for (ImageDifferences& image : images) {
        std::ranges::copy(gradualLight(image.nodes, image.columns), image.nodes.begin());
        for (size_t node = 0; node < image.nodes.size(); ++node)
            if (double& spread = image.spreads[node]; image.nodes[node] != 0) {
                // A cloud's shadow in one image sets images apart, too, but also changes all that is around.
                spread = std::max(spread - std::pow(meanAround(image, node, near), 2), 0.0);
                spreads += spread, ++count;
            }
    }
    // Several nodes away, light is still similar, while a roof has ended. So what nodes have in common there, extended to
    // the node itself by a straight line, is light.
    const double all = meanProduct(images, 0), nearby = meanProduct(images, near),
                 light = nearby + (nearby - meanProduct(images, far)) * near / (far - near);
    if (!(light < all) || spreads == 0) return;  // also if images are too small to tell
    // All else is as strong around each node as images are apart there. Nodes lose much only where it is more than twice as
    // strong as light, so even ground keeps its light, also in haze and below clouds.
    const double others = (all - std::max(light, 0.0)) * count / spreads;
    for (const ImageDifferences& image : images)
        for (size_t node = 0; node < image.nodes.size(); ++node)
            if (image.nodes[node] != 0)
                image.nodes[node] *= light > 0 ? 1 / (1 + std::pow(others * image.spreads[node] / (2 * light), 2)) : 0;
}

}  // namespace vexa
