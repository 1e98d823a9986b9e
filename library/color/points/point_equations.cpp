#include "color/points/point_equations.h"

#include "color/points/side_light.h"

namespace vexa {

PointEquations::PointEquations(const std::vector<bool>& isFixed, Eigen::Index terms, const SideLight& light)
    : isFixed_(isFixed),
      terms_(terms),
      light_(light),
      groups_(light.count()),
      sums_(Eigen::VectorXd::Zero(terms * (images() + 2 * groups_))),
      sights_(isFixed.size()) {
    constexpr double leastWeight = 0.001;  // damping: terms stay 0 where no point determines them
    for (int32_t image = 0; image < images() + 2 * groups_; ++image)
        blocks_[{image, image}] = leastWeight * Block::Identity(terms, terms);
}

PointEquations::Block& PointEquations::blockOf(int32_t one, int32_t other) {
    return blocks_.try_emplace({one, other}, Block::Zero(terms_, terms_)).first->second;
}

void PointEquations::add(const std::vector<SharedPlace>& points, const std::function<void()>& ask) {
    constexpr double otherThanShown = 0.001;
    // Consecutive places are mostly seen by the same images, so the list of matrix blocks is reused.
    std::vector<int32_t> seeing, visibleImages;
    std::vector<Block*> touchedBlocks;
    std::vector<PointColors> rows;
    size_t next = 0;
    for (const SharedPlace& point : points) {
        if (++next % 10000 == 0) ask();
        const std::optional<double> settledValue = settledAt(point, isFixed_);
        double wishedValue = settledValue.value_or(0);
        visibleImages.clear();
        rows.clear();
        for (const ColorSight& sight : point) {
            wishedValue += settledValue ? 0 : sight.value / static_cast<double>(point.size());
            visibleImages.push_back(sight.image);
            rows.push_back(termsOf(sight, terms_));
        }
        if (visibleImages != seeing) {
            seeing = visibleImages;
            touchedBlocks.clear();
            for (const int32_t one : visibleImages)
                for (const int32_t other : visibleImages)
                    touchedBlocks.push_back(other > one ? nullptr : &blockOf(one, other));
        }
        // The true value of a place is an additional unknown, with a weak constraint towards the average. It is
        // eliminated here by the Schur complement.
        const double sharedWeight = settledValue ? 0 : 1 / (static_cast<double>(point.size()) + otherThanShown);
        for (size_t i = 0; i < point.size(); ++i) {
            if (isFixed_[static_cast<size_t>(visibleImages[i])]) continue;
            ++sights_[static_cast<size_t>(visibleImages[i])];
            sums_.segment(terms_ * visibleImages[i], terms_) += (point[i].value - wishedValue) * rows[i];
            Block* const* own = touchedBlocks.data() + i * point.size();
            own[i]->noalias() += rows[i] * rows[i].transpose();
            for (size_t k = 0; sharedWeight > 0 && k < point.size(); ++k)
                if (own[k]) own[k]->noalias() -= sharedWeight * rows[i] * rows[k].transpose();
        }
    }
}

void PointEquations::addConstraints() {
    // Weights relative to one sight of the image. An image's surface also covers areas without places, so the few
    // places at its ends must not tilt it freely. Slopes that all images share, such as dark corners or light from one
    // side, are held less.
    constexpr double ownSlope = 1, commonSlope = 0.1, evenLevels = 0.005;
    const bool mayBeLit = terms_ > 2 && !light_.middles.empty();
    const auto hold = [&](int32_t one, int32_t other, double by) {
        Block& block = blockOf(one, other);
        block.diagonal().tail(terms_ - 1).array() += ownSlope * by;
        if (mayBeLit) block(0, 0) += evenLevels * by;
    };
    struct Group {
        double sights = 0;
        std::vector<Eigen::Vector2d> places;
    };
    std::vector<Group> groups(static_cast<size_t>(groups_));
    for (int32_t image = 0; image < images(); ++image)
        if (const double count = sights_[static_cast<size_t>(image)]; count > 0) {
            const int32_t ownGroup = light_.groupOf(static_cast<size_t>(image)), exposureIndex = images() + ownGroup;
            hold(image, image, count);
            hold(exposureIndex, image, -count);
            hold(exposureIndex, exposureIndex, count);
            if (const double exposure = light_.exposureOf(static_cast<size_t>(image)); mayBeLit && exposure != 0) {
                const int32_t tone = exposureIndex + groups_;
                const double by = evenLevels * count;
                blockOf(tone, image)(0, 0) -= by * exposure;
                blockOf(tone, exposureIndex)(0, 0) += by * exposure;
                blockOf(tone, tone)(0, 0) += by * (exposure * exposure + roundingOfExposures);
            }
            Group& group = groups[static_cast<size_t>(ownGroup)];
            group.sights += count;
            if (mayBeLit) group.places.push_back(light_.middles[static_cast<size_t>(image)]);
        }
    for (size_t i = 0; i < groups.size(); ++i) {
        const auto& [sights, places] = groups[i];
        const int32_t all = images() + static_cast<int32_t>(i);
        Block& common = blockOf(all, all);
        common.diagonal().tail(terms_ - 1).array() += commonSlope * sights;
        if (!places.empty())
            common.block<2, 2>(1, 1) +=
                sights * (evenLevels * holdOfLight(places, light_.shares.empty() ? 1 : light_.shares[i],
                                                   commonSlope / evenLevels) -
                          commonSlope * Eigen::Matrix2d::Identity());
    }
}

}  // namespace vexa
