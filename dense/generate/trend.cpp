/*
 * Shrinks a disparity image to one node for each block of pixels, lays a stiff surface through the
 * nodes and reads it at single places. The constructor gives each block its median and the share
 * of its pixels that are known; surfaceThrough then solves a weighted least-squares problem over
 * and over, each time with weights from the last surface. The result is divided by the focal
 * length, so at() answers in the unit of places. If no pixel is known, nodes_ stays empty and at()
 * gives 0.
 */
#include "dense/generate/trend.h"

#include "platform/core/median.h"

#include <Eigen/SparseCholesky>

#include <algorithm>
#include <cmath>
#include <vector>

namespace vexa {
namespace {

constexpr int block = 16;  // pixels for each node

struct Node {
    double disparity = 0, weight = 0;  // 0: unknown
};

// Finds the surface that bends least while it passes near the nodes. Nodes far from it lose their weight.
cv::Mat1d surfaceThrough(const std::vector<Node>& nodes, int rows, int columns) {
    constexpr double stiffness = 4;
    constexpr int rounds = 10;
    const auto count = static_cast<Eigen::Index>(nodes.size());
    std::vector<Eigen::Triplet<double>> bends;
    int bend = 0;
    // Each bend is a second difference, v0 - 2 * v1 + v2. It is 0 for three nodes on a straight
    // line, so a slope costs nothing, however steep.
    const auto addBend = [&](int first, int step) {
        bends.insert(bends.end(), {{bend, first, 1.0}, {bend, first + step, -2.0}, {bend, first + 2 * step, 1.0}});
        ++bend;
    };
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            const int node = row * columns + column;
            if (column + 2 < columns) addBend(node, 1);
            if (row + 2 < rows) addBend(node, columns);
        }
    Eigen::SparseMatrix<double> differences(bend, count);
    differences.setFromTriplets(bends.begin(), bends.end());
    const Eigen::SparseMatrix<double> smoothness = stiffness * differences.transpose() * differences;

    Eigen::VectorXd weights(count), values(count), surface;
    for (Eigen::Index i = 0; i < count; ++i) {
        weights[i] = nodes[static_cast<size_t>(i)].weight;
        values[i] = nodes[static_cast<size_t>(i)].disparity;
    }
    // Each round derives the shares from the unchanged weights, so a node that lost its pull gets
    // it back when the surface comes nearer.
    Eigen::VectorXd share = weights;
    Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver;
    for (int round = 0; round < rounds; ++round) {
        Eigen::SparseMatrix<double> equations = smoothness;
        // The tiny number settles what the nodes leave open.
        for (Eigen::Index i = 0; i < count; ++i) equations.coeffRef(i, i) += share[i] + 1e-9;
        solver.compute(equations);
        // Unknown nodes have a share of 0, so their placeholder disparity of 0 doesn't pull the
        // surface down.
        surface = solver.solve(share.cwiseProduct(values));
        std::vector<double> offsets;
        for (Eigen::Index i = 0; i < count; ++i)
            if (weights[i] > 0) offsets.push_back(std::fabs(surface[i] - values[i]));
        // At least 1 pixel, as a surface that meets the nodes exactly would otherwise lead to a
        // division by 0.
        const double usual = std::max(1.0, 2 * upperMedian(offsets));
        for (Eigen::Index i = 0; i < count; ++i) {
            // A node that is off by the usual distance has a loss of 2 and keeps 1/4 of its
            // weight; at three times that distance the loss is 10 and 1/100 is left.
            const double off = (surface[i] - values[i]) / usual, loss = 1 + off * off;
            share[i] = weights[i] / (loss * loss);
        }
    }
    cv::Mat1d result(rows, columns);
    std::copy_n(surface.data(), count, result[0]);
    return result;
}

}  // namespace

Trend::Trend(const cv::Mat1f& disparities, const Window& window)
    : first_(window.placeOf((block - 1) / 2.0, (block - 1) / 2.0)), step_(block / window.focalLength) {
    // Rounded up, so that a rest gets a block too: 33 pixels make (33 + 15) / 16 = 3 blocks.
    const int rows = (disparities.rows + block - 1) / block, columns = (disparities.cols + block - 1) / block;
    std::vector<Node> nodes;
    std::vector<double> values;
    bool hasAny = false;
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            values.clear();
            const int right = std::min((column + 1) * block, disparities.cols),
                      bottom = std::min((row + 1) * block, disparities.rows);
            for (int y = row * block; y < bottom; ++y)
                for (int x = column * block; x < right; ++x)
                    if (const float value = disparities(y, x); !std::isnan(value)) values.push_back(value);
            hasAny |= !values.empty();
            // Measured against a full block even at the border, so a block that is cut off there
            // weighs less.
            const double share = static_cast<double>(values.size()) / (block * block);
            nodes.push_back(values.empty() ? Node{} : Node{upperMedian(values), share});
        }
    if (hasAny) nodes_ = surfaceThrough(nodes, rows, columns) / window.focalLength;
}

double Trend::at(Coord place) const {
    if (nodes_.empty()) return 0;
    const double x = std::clamp((place.x - first_.x) / step_, 0.0, nodes_.cols - 1.0),
                 y = std::clamp((place.y - first_.y) / step_, 0.0, nodes_.rows - 1.0);
    // The last node is reached from its left neighbour: with 5 columns, x = 4 gives column 3 and
    // across 1. With a single column both neighbours are node 0.
    const int column = std::min(static_cast<int>(x), std::max(nodes_.cols - 2, 0)),
              row = std::min(static_cast<int>(y), std::max(nodes_.rows - 2, 0)),
              nextColumn = std::min(column + 1, nodes_.cols - 1), nextRow = std::min(row + 1, nodes_.rows - 1);
    const double across = x - column, down = y - row;
    const auto along = [&](int at) {
        return nodes_(at, column) + across * (nodes_(at, nextColumn) - nodes_(at, column));
    };
    return along(row) + down * (along(nextRow) - along(row));
}

}  // namespace vexa
