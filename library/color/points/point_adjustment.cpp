#include "color/points/point_adjustment.h"

#include "platform/com/error.h"

#include <Eigen/SparseCholesky>

#include <algorithm>
#include <map>

namespace vexa {
namespace {

const Sight* sightOf(const SharedPlace& point, int32_t image) {
    const auto found = std::ranges::find(point, image, &Sight::image);
    return found == point.end() ? nullptr : &*found;
}

}  // namespace

std::vector<PointColors> adjustColors(const std::vector<SharedPlace>& points, size_t images, int32_t reference) {
    constexpr double leastWeight = 0.001;  // of changing nothing, where no point says more
    const auto count = static_cast<Eigen::Index>(images);
    std::map<std::pair<int32_t, int32_t>, Eigen::Matrix4d> blocks;  // the lower half
    Eigen::VectorXd sums = Eigen::VectorXd::Zero(4 * count);
    for (int32_t image = 0; image < count; ++image) blocks[{image, image}] = leastWeight * Eigen::Matrix4d::Identity();
    for (const SharedPlace& point : points) {
        const Sight* known = sightOf(point, reference);
        double wished = known ? known->value : 0;
        for (const Sight& sight : point) wished += known ? 0 : sight.value / static_cast<double>(point.size());
        // The place may show something else than the average, at a price; its own unknown is eliminated here.
        const double shared = known ? 0 : 1 / (static_cast<double>(point.size()) + 1);
        for (const Sight& sight : point) {
            if (sight.image == reference) continue;
            const PointColors own = termsOf(sight);
            sums.segment<4>(4 * sight.image) += (sight.value - wished) * own;
            blocks[{sight.image, sight.image}] += own * own.transpose();
            for (const Sight& other : point)
                if (shared > 0 && other.image <= sight.image && other.image != reference)
                    blocks.try_emplace({sight.image, other.image}, Eigen::Matrix4d::Zero()).first->second -=
                        shared * own * termsOf(other).transpose();
        }
    }
    std::vector<Eigen::Triplet<double>> entries;
    for (const auto& [place, block] : blocks)
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 4; ++column)
                entries.emplace_back(4 * place.first + row, 4 * place.second + column, block(row, column));
    Eigen::SparseMatrix<double> normals(4 * count, 4 * count);
    normals.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>, Eigen::Lower> solver(normals);
    if (solver.info() != Eigen::Success) fail(E_FAIL, "The colours of the images can't be adjusted.");
    const Eigen::VectorXd solved = solver.solve(sums);
    std::vector<PointColors> colors;
    for (Eigen::Index image = 0; image < count; ++image) colors.emplace_back(solved.segment<4>(4 * image));
    return colors;
}

double targetOf(const SharedPlace& point, const std::vector<PointColors>& colors, int32_t reference) {
    if (const Sight* known = sightOf(point, reference)) return known->value;
    double sum = 0;
    for (const Sight& sight : point) sum += sight.value - colors[static_cast<size_t>(sight.image)].dot(termsOf(sight));
    return sum / static_cast<double>(point.size());
}

}  // namespace vexa
