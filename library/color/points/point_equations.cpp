#include "color/points/point_equations.h"

namespace vexa {

PointEquations::PointEquations(const std::vector<bool>& isFixed, Eigen::Index terms, const std::vector<int32_t>& groups)
    : isFixed_(isFixed),
      terms_(terms),
      groups_(groups),
      groupCount_(groups.empty() ? 1 : *std::ranges::max_element(groups) + 1),
      sums_(Eigen::VectorXd::Zero(terms * (images() + groupCount_))),
      sights_(isFixed.size()) {
    constexpr double leastWeight = 0.001;  // damping: terms stay 0 where no point determines them
    for (int32_t image = 0; image < images() + groupCount_; ++image)
        blocks_[{image, image}] = leastWeight * Block::Identity(terms, terms);
}

PointEquations::Block& PointEquations::blockOf(int32_t one, int32_t other) {
    return blocks_.try_emplace({one, other}, Block::Zero(terms_, terms_)).first->second;
}

void PointEquations::add(const std::vector<SharedPlace>& points, const std::function<void()>& ask) {
    constexpr double otherThanShown = 1e-4;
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
    // places at its ends must not tilt it freely. Terms that all images share, such as dark corners, are held less.
    // bench/colors.py tells which mosaics a change of these weights makes worse.
    constexpr double ownTerms = 1, commonTerms = 0.1;
    const auto hold = [&](int32_t one, int32_t other, double by) {
        blockOf(one, other).diagonal().tail(terms_ - 1).array() += by;
    };
    for (int32_t image = 0; image < images(); ++image) {
        const auto place = static_cast<size_t>(image);
        const int32_t group = images() + (groups_.empty() ? 0 : groups_[place]);
        hold(image, image, ownTerms * sights_[place]);
        hold(group, image, -ownTerms * sights_[place]);
        hold(group, group, (ownTerms + commonTerms) * sights_[place]);
    }
}

}  // namespace vexa
