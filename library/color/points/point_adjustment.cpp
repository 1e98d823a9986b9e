#include "color/points/point_adjustment.h"

#include "platform/com/error.h"

#include <Eigen/SparseCholesky>

#include <algorithm>
#include <map>
#include <optional>

namespace vexa {
namespace {

// The mean of those that stay as they are.
std::optional<double> settledAt(const SharedPlace& point, const std::vector<bool>& isFixed) {
    double sum = 0, count = 0;
    for (const ColorSight& sight : point)
        if (isFixed[static_cast<size_t>(sight.image)]) sum += sight.value, ++count;
    return count > 0 ? std::optional(sum / count) : std::nullopt;
}

}  // namespace

PointColors termsOf(const ColorSight& sight, Eigen::Index count) {
    const double x = sight.x, y = sight.y;
    PointColors terms(11);
    terms << 1, x, y, x * x, y * y, x * y, x * x * x, y * y * y, x * x * y, x * y * y, 0;
    if (count == 2 || count == 4 || count == 7 || count == 9 || count == 11) terms[count - 1] = sight.value;
    return terms.head(count);
}

std::vector<PointColors> adjustColors(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                                      Eigen::Index terms) {
    using Block = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, 11, 11>;
    constexpr double leastWeight = 0.001;  // of changing nothing, where no point says more
    const auto count = static_cast<Eigen::Index>(isFixed.size());
    std::map<std::pair<int32_t, int32_t>, Block> blocks;  // the lower half
    Eigen::VectorXd sums = Eigen::VectorXd::Zero(terms * count);
    for (int32_t image = 0; image < count; ++image)
        blocks[{image, image}] = leastWeight * Block::Identity(terms, terms);
    for (const SharedPlace& point : points) {
        const std::optional<double> known = settledAt(point, isFixed);
        double wished = known.value_or(0);
        for (const ColorSight& sight : point) wished += known ? 0 : sight.value / static_cast<double>(point.size());
        // The place may show something else than the average, at a price; its own unknown is eliminated here.
        const double shared = known ? 0 : 1 / (static_cast<double>(point.size()) + 1);
        for (const ColorSight& sight : point) {
            if (isFixed[static_cast<size_t>(sight.image)]) continue;
            const PointColors own = termsOf(sight, terms);
            sums.segment(terms * sight.image, terms) += (sight.value - wished) * own;
            blocks[{sight.image, sight.image}] += own * own.transpose();
            for (const ColorSight& other : point)
                if (shared > 0 && other.image <= sight.image)
                    blocks.try_emplace({sight.image, other.image}, Block::Zero(terms, terms)).first->second -=
                        shared * own * termsOf(other, terms).transpose();
        }
    }
    std::vector<Eigen::Triplet<double>> entries;
    for (const auto& [place, block] : blocks)
        for (Eigen::Index row = 0; row < terms; ++row)
            for (Eigen::Index column = 0; column < terms; ++column)
                entries.emplace_back(terms * place.first + row, terms * place.second + column, block(row, column));
    Eigen::SparseMatrix<double> normals(terms * count, terms * count);
    normals.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>, Eigen::Lower> solver(normals);
    if (solver.info() != Eigen::Success) fail(E_FAIL, "The colours of the images can't be adjusted.");
    const Eigen::VectorXd solved = solver.solve(sums);
    std::vector<PointColors> colors;
    for (Eigen::Index image = 0; image < count; ++image) colors.emplace_back(solved.segment(terms * image, terms));
    return colors;
}

double correctedValue(const ColorSight& sight, const std::vector<PointColors>& colors) {
    const PointColors& own = colors[static_cast<size_t>(sight.image)];
    return sight.value - own.dot(termsOf(sight, own.size()));
}

double targetOf(const SharedPlace& point, const std::vector<PointColors>& colors, const std::vector<bool>& isFixed) {
    if (const auto known = settledAt(point, isFixed)) return *known;
    double sum = 0;
    for (const ColorSight& sight : point) sum += correctedValue(sight, colors);
    return sum / static_cast<double>(point.size());
}

}  // namespace vexa
