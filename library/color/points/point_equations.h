// Normal equations for adjustColors: observations at common places, and constraints for terms that these hardly
// determine. The unknowns are the terms of each image, then the terms that all images of a group share.
#pragma once

#include "color/points/point_adjustment.h"

#include <map>

namespace vexa {

class PointEquations {
public:
    PointEquations(const std::vector<bool>& isFixed, Eigen::Index terms, const std::vector<int32_t>& groups);
    void add(const std::vector<SharedPlace>& points, const std::function<void()>& ask);
    void addConstraints();                                                   // call after all places were added
    std::vector<PointColors> solve(const std::function<void()>& ask) const;  // implemented in point_solver.cpp

private:
    using Block = Eigen::MatrixXd;
    Block& blockOf(int32_t one, int32_t other);
    int32_t images() const { return static_cast<int32_t>(isFixed_.size()); }

    const std::vector<bool>& isFixed_;
    const Eigen::Index terms_;
    const std::vector<int32_t>& groups_;  // group of each image; empty: a single group
    const int32_t groupCount_;
    std::map<std::pair<int32_t, int32_t>, Block> blocks_;  // lower triangle of the normal matrix, in blocks
    Eigen::VectorXd sums_;
    std::vector<double> sights_;  // number of sights of each image
};

}  // namespace vexa
