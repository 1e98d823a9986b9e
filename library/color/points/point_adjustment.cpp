#include "color/points/point_adjustment.h"

#include "platform/com/error.h"
#include "statistics/band_statistics.h"

#include <Eigen/Eigenvalues>
#include <Eigen/IterativeLinearSolvers>

#include <algorithm>
#include <cmath>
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

// What is left of their squares when they are cut into two groups.
double squaresOfGroups(std::vector<double> values) {
    std::ranges::sort(values);
    std::vector<double> below;
    Moments sum;
    for (const double value : values) sum.add(value, 1), below.push_back(sum.squares);
    double least = sum.squares;
    sum = {};
    for (size_t i = values.size(); i-- > 1;) sum.add(values[i], 1), least = std::min(least, below[i - 1] + sum.squares);
    return least;
}

// Light from one side makes each image brighter there, and where images overlap nothing tells it from exposures that climb from
// each to the next. A climb over many images is the light; between two, or two rows of them, it is exposures. So a slope that
// all images have is held the less, beside even levels, the more places they have along it, but never more than by `most`; and
// then so much more that it takes only its share of the climb.
Eigen::Matrix2d holdOfLight(const std::vector<Eigen::Vector2d>& middles, double share, double most) {
    constexpr double exposuresBesideLight = 0.25, leastShare = 0.01;
    const auto count = static_cast<double>(middles.size());
    Eigen::Vector2d mean = Eigen::Vector2d::Zero();
    for (const Eigen::Vector2d& one : middles) mean += one / count;
    Eigen::Matrix2d spread = Eigen::Matrix2d::Zero(), hold = spread;
    for (const Eigen::Vector2d& one : middles) spread += (one - mean) * (one - mean).transpose();
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix2d> axes(spread);
    for (const Eigen::Index axis : {0, 1}) {
        const Eigen::Vector2d along = axes.eigenvectors().col(axis);
        std::vector<double> places;
        for (const Eigen::Vector2d& one : middles) places.push_back(along.dot(one - mean));
        const double climb = std::max(axes.eigenvalues()[axis], 0.0) / count, told = squaresOfGroups(places);
        const double held = told > 0 ? std::min(most, exposuresBesideLight * climb / told) : most;
        hold += ((held + climb) / std::max(share, leastShare) - climb) * along * along.transpose();
    }
    return hold;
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
                                      Eigen::Index terms, const SideLight& light, const std::function<void()>& ask) {
    using Block = Eigen::MatrixXd;
    constexpr double leastWeight = 0.001;  // of changing nothing, where no point says more
    // Beside one sight of an image: its surface as a whole lies where it has no places, too, and must not be drawn there by the few
    // at its ends. Dark corners and exposures are seen alike.
    constexpr double ownSlope = 1, commonSlope = 0.1, evenLevels = 0.005, otherThanShown = 0.001;
    const auto count = static_cast<Eigen::Index>(isFixed.size());
    std::map<std::pair<int32_t, int32_t>, Block> blocks;                // the lower half
    Eigen::VectorXd sums = Eigen::VectorXd::Zero(terms * (count + 1));  // the last terms are those of all
    for (int32_t image = 0; image < count; ++image)
        blocks[{image, image}] = leastWeight * Block::Identity(terms, terms);
    std::vector<double> sights(isFixed.size());

    // Places beside each other are mostly seen by the same images.
    std::vector<int32_t> seeing, seen;
    std::vector<Block*> touched;
    std::vector<PointColors> rows;
    size_t next = 0;
    for (const SharedPlace& point : points) {
        if (++next % 10000 == 0) ask();
        const std::optional<double> known = settledAt(point, isFixed);
        double wished = known.value_or(0);
        seen.clear(), rows.clear();
        for (const ColorSight& sight : point) {
            wished += known ? 0 : sight.value / static_cast<double>(point.size());
            seen.push_back(sight.image), rows.push_back(termsOf(sight, terms));
        }
        if (seen != seeing) {
            seeing = seen, touched.clear();
            for (const int32_t one : seen)
                for (const int32_t other : seen)
                    touched.push_back(other > one
                                          ? nullptr
                                          : &blocks.try_emplace({one, other}, Block::Zero(terms, terms)).first->second);
        }
        // The place may show something else than the average, at a price; its own unknown is eliminated here.
        const double shared = known ? 0 : 1 / (static_cast<double>(point.size()) + otherThanShown);
        for (size_t i = 0; i < point.size(); ++i) {
            if (isFixed[static_cast<size_t>(seen[i])]) continue;
            ++sights[static_cast<size_t>(seen[i])];
            sums.segment(terms * seen[i], terms) += (point[i].value - wished) * rows[i];
            Block* const* own = touched.data() + i * point.size();
            own[i]->noalias() += rows[i] * rows[i].transpose();
            for (size_t k = 0; shared > 0 && k < point.size(); ++k)
                if (own[k]) own[k]->noalias() -= shared * rows[i] * rows[k].transpose();
        }
    }
    const auto all = static_cast<int32_t>(count);
    const bool mayBeLit = terms > 2 && !light.middles.empty();
    const auto hold = [&](int32_t one, int32_t other, double by) {
        Block& block = blocks.try_emplace({one, other}, Block::Zero(terms, terms)).first->second;
        block.diagonal().tail(terms - 1).array() += ownSlope * by;
        if (mayBeLit) block(0, 0) += evenLevels * by;
    };
    double together = 0;
    std::vector<Eigen::Vector2d> places;
    Block& common = blocks[{all, all}] = leastWeight * Block::Identity(terms, terms);
    for (int32_t image = 0; image < all; ++image)
        if (const double count = sights[static_cast<size_t>(image)]; count > 0) {
            hold(image, image, count), hold(all, image, -count), hold(all, all, count), together += count;
            if (mayBeLit) places.push_back(light.middles[static_cast<size_t>(image)]);
        }
    common.diagonal().tail(terms - 1).array() += commonSlope * together;
    if (!places.empty())
        common.block<2, 2>(1, 1) +=
            together * (evenLevels * holdOfLight(places, light.share, commonSlope / evenLevels) -
                        commonSlope * Eigen::Matrix2d::Identity());
    std::vector<Eigen::Triplet<double>> entries;
    for (const auto& [place, block] : blocks)
        for (Eigen::Index row = 0; row < terms; ++row)
            for (Eigen::Index column = 0; column < terms; ++column)
                entries.emplace_back(terms * place.first + row, terms * place.second + column, block(row, column));
    Eigen::SparseMatrix<double> normals(sums.size(), sums.size());
    normals.setFromTriplets(entries.begin(), entries.end());

    // Some hundred steps at most, where the factors of a large block would be far longer than the block itself.
    Eigen::ConjugateGradient<Eigen::SparseMatrix<double>, Eigen::Lower> solver(normals);
    solver.setTolerance(1e-10), solver.setMaxIterations(200);
    Eigen::VectorXd solved = Eigen::VectorXd::Zero(sums.size());
    for (int rounds = 0; rounds == 0 || (solver.info() == Eigen::NoConvergence && rounds < 50); ++rounds)
        ask(), solved = solver.solveWithGuess(sums, solved).eval();
    if (solver.info() != Eigen::Success) fail(E_FAIL, "The colours of the images can't be adjusted.");
    std::vector<PointColors> colors;
    for (Eigen::Index image = 0; image < count; ++image) colors.emplace_back(solved.segment(terms * image, terms));
    return colors;
}

double shareOfLight(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                    const std::vector<Eigen::Vector2d>& middles, bool isFlight, const std::function<void()>& ask) {
    constexpr double unknowns = 3;  // a level, and slopes along both sides
    // So many times more than by chance levels have to climb before half of it is light.
    const double wanted = isFlight ? 1 : 12;
    const std::vector<PointColors> colors = adjustColors(points, isFixed, 3, {middles}, ask);
    Moments levels, climb;
    Eigen::Vector2d slope = Eigen::Vector2d::Zero();
    for (const PointColors& one : colors)
        if (!one.isZero()) levels.add(one[0], 1), slope += one.tail(2);
    if (levels.weight <= unknowns) return isFlight ? 1 : 0;
    for (size_t image = 0; image < colors.size(); ++image)
        if (!colors[image].isZero()) climb.add(slope.dot(middles[image]) / levels.weight, 1);
    // Levels without any order lie near some slope, too, and climb along it by that much on average.
    const double byChance = levels.squares / (levels.weight - unknowns);
    return climb.squares > 0 ? 1 / (1 + std::pow(wanted * byChance / climb.squares, 2)) : 0;
}

std::vector<double> adjustContrast(const std::vector<SharedPlace>& points, const std::vector<bool>& isFixed,
                                   const SideLight& light) {
    static constexpr double leastPlaces = 15, mostGain = 3, leastAlike = 0.9;
    struct Side {
        Moments values;
        double x = 0, y = 0;
        void add(const ColorSight& sight) { values.add(sight.value, 1), x += sight.x, y += sight.y; }
        bool tells() const { return values.weight >= leastPlaces && values.squares > 0; }
        ColorSight spread(int32_t image) const {
            return {image, x / values.weight, y / values.weight, std::log(values.squares) / 2};
        }
    };
    struct Pair {
        Side one, other;
        Covariance both;
        void add(const ColorSight& a, const ColorSight& b) { one.add(a), other.add(b), both.add(a.value, b.value); }
        // On water, snow or a single crop images vary by light and noise alone, and each by its own.
        bool tells() const {
            const double alike = both.value * both.pairs;
            return one.tells() && other.tells() && alike > 0 &&
                   alike * alike > leastAlike * one.values.squares * other.values.squares;
        }
    };
    std::map<std::pair<int32_t, int32_t>, Pair> pairs;
    std::vector<int32_t> seeing, seen;
    std::vector<Pair*> touched;
    for (const SharedPlace& point : points) {
        seen.clear();
        for (const ColorSight& sight : point) seen.push_back(sight.image);
        if (seen != seeing) {
            seeing = seen, touched.clear();
            for (size_t i = 0; i < seen.size(); ++i)
                for (size_t k = 0; k < i; ++k) touched.push_back(&pairs[{seen[i], seen[k]}]);
        }
        size_t next = 0;
        for (size_t i = 0; i < point.size(); ++i)
            for (size_t k = 0; k < i; ++k) touched[next++]->add(point[i], point[k]);
    }
    // Factors become differences that are brought together as colours are. What is brighter on one side has more contrast there, too.
    std::vector<SharedPlace> spreads;
    for (const auto& [images, pair] : pairs)
        if (pair.tells()) spreads.push_back({pair.one.spread(images.first), pair.other.spread(images.second)});
    std::vector<double> gains;
    for (const PointColors& excess : adjustColors(spreads, isFixed, 3, light))
        gains.push_back(std::clamp(std::exp(-excess[0]), 1 / mostGain, mostGain));
    return gains;
}

double levelOfContrast(const std::vector<SharedPlace>& points, const std::vector<double>& gains) {
    constexpr double leastDifference = 0.01;  // of gains: smaller ones are noise, and would put the level anywhere
    double sights = 0;
    double together = 0, all = 0;  // of how far gains, and values that grow about 0, are from their means at each place
    for (const SharedPlace& point : points) {
        const double part = 1 / static_cast<double>(point.size());
        sights += static_cast<double>(point.size());
        double usualGain = 0, usualValue = 0;
        const auto gainOf = [&](const ColorSight& sight) { return gains[static_cast<size_t>(sight.image)]; };
        for (const ColorSight& sight : point)
            usualGain += part * gainOf(sight), usualValue += part * gainOf(sight) * sight.value;
        for (const ColorSight& sight : point) {
            const double more = gainOf(sight) - usualGain;
            together += more * (gainOf(sight) * sight.value - usualValue), all += more * more;
        }
    }
    return all > leastDifference * leastDifference * sights ? together / all : 0;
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
