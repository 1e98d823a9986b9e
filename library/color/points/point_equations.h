// The equations behind adjustColors: what places say of the terms of all images that see them, and what holds the terms of which
// they say little. Images have their terms one after the other. Then comes what all of a group have in common, and at the end by how
// much the images of each group are brighter for each step of their exposures.
#pragma once

#include "color/points/point_adjustment.h"

#include <map>

namespace vexa {

class PointEquations {
public:
    PointEquations(const std::vector<bool>& isFixed, Eigen::Index terms, const SideLight& light);
    void add(const std::vector<SharedPlace>& points, const std::function<void()>& ask);
    void hold();                                                             // once all places are known
    std::vector<PointColors> solve(const std::function<void()>& ask) const;  // in point_solver.cpp

private:
    using Block = Eigen::MatrixXd;
    Block& blockOf(int32_t one, int32_t other);
    int32_t images() const { return static_cast<int32_t>(isFixed_.size()); }

    const std::vector<bool>& isFixed_;
    const Eigen::Index terms_;
    const SideLight& light_;
    const int32_t groups_;
    std::map<std::pair<int32_t, int32_t>, Block> blocks_;  // the lower half
    Eigen::VectorXd sums_;
    std::vector<double> sights_;  // of each image
};

}  // namespace vexa
