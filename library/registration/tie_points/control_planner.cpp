#include "registration/tie_points/control_planner.h"

#include "platform/com/error.h"
#include "platform/geometry/shape_algebra.h"
#include "registration/tie_points/planner.h"

#include <algorithm>

namespace vexa {
namespace {

constexpr int32_t leastSide = 10;  // pixels along a side; smaller blocks can't be compared

Box2 extentOf(const std::vector<Shape>& shapes) {
    Box2 all;
    for (const Shape& shape : shapes) all.add(vexa::extentOf(shape));
    return all;
}

}  // namespace

ControlPointPlan::ControlPointPlan(std::vector<Shape> footprints, const std::vector<double>& cellSizes,
                                   std::vector<Shape> reference, bool isCatalog, const ControlOptions& options)
    : options_(options), images_(std::move(footprints)), reference_(std::move(reference)), isCatalog_(isCatalog) {
    if (options_.blockSize < 1 || options_.blockCount < 1)
        fail(E_INVALIDARG, "The size or the count of the blocks isn't above 0.");
    const Box2 known = extentOf(reference_);
    Box2 extent;
    double sum = 0, count = 0;
    const std::vector<size_t> near = images_.near(known);
    for (const size_t i : near) {
        extent.add(vexa::extentOf(images_[i]));
        if (cellSizes[i] > 0) {
            sum += cellSizes[i];
            ++count;
        }
    }
    if (count == 0) fail(E_FAIL, "No image that tells the size of its pixels meets the reference.");
    grid_.emplace(extent.common(known), sum / count * options_.blockSize);
    for (const size_t i : near) grid_->add(images_[i]);
    if (isCatalog_) {
        std::vector<Shape> covered;
        for (const Shape& shape : reference_) covered.push_back(polygonOf(vexa::extentOf(shape)));
        grid_->keepOnly(unionOf(covered));
        for (size_t i = 0; i < reference_.size(); ++i) {
            const Box2 shared = vexa::extentOf(reference_[i]).common(grid_->grid().extent());
            if (shared.width() > 0 && shared.height() > 0) windows_.push_back(i);
        }
    } else {
        windows_ = near;
    }
    grid_->countImages();
}

void ControlPointPlan::startWindow() {
    const size_t place = windows_[next_++];
    shape_ = isCatalog_ ? &reference_[place] : &images_[place];
    left_ = matched_ = 0;
    fixed_ = 0;
    std::vector<Cell> seen = SampleGrid::cellsIn(grid_->windowOf(vexa::extentOf(*shape_)));
    std::erase_if(seen, [&](const Cell& cell) { return grid_->at(cell) == 0; });
    if (seen.empty()) return;
    cells_ = SampleGrid::windowAround(seen);
    // Matches near the edges are worse, so the outermost cells are left out when there are enough others.
    if (options_.blockCount < (cells_.columns - 2) * (cells_.rows - 2)) {
        if (cells_.columns > 15) {
            ++cells_.column;
            cells_.columns -= 2;
        }
        if (cells_.rows > 15) {
            ++cells_.row;
            cells_.rows -= 2;
        }
    }
    left_ = static_cast<int32_t>(std::min<int64_t>(cells_.columns * cells_.rows, options_.blockCount));
    untried_ = SampleGrid::cellsIn(cells_);
    ++window_;
}

bool ControlPointPlan::chooseCell(Cell& cell) {
    while (left_ > 0 && !untried_.empty()) {
        auto chosen = untried_.begin();
        if (options_.startsInOrder && fixed_ < samplePlaces)
            chosen = std::ranges::find(untried_, samplePlace(fixed_++, cells_));
        else chosen += static_cast<ptrdiff_t>(random_() % untried_.size());
        if (chosen == untried_.end()) continue;
        cell = *chosen;
        untried_.erase(chosen);
        if (grid_->at(cell) > 0) return true;
    }
    return false;
}

bool ControlPointPlan::take(const Cell& cell, Block& block) {
    Box2 area = grid_->areaOf(cell);
    const bool isSmall = 8 * area.width() * area.height() > areaOf(*shape_);
    if (isSmall) {  // a single block covers all of the window
        area = vexa::extentOf(*shape_);
        for (const Cell& one : SampleGrid::cellsIn(cells_))
            if (area.contains(grid_->areaOf(one).centre())) grid_->at(one) = 0;
        left_ = 1;
    }
    const Shape common = intersectionOf(*shape_, polygonOf(area));
    const double share = areaOf(common) / (area.width() * area.height());
    if (!(share > 1e-10)) return false;
    block.extent = vexa::extentOf(common);
    const double pixel = grid_->grid().cellHeight / options_.blockSize;
    block.columns = static_cast<int32_t>(block.extent.width() / pixel + 0.5);
    block.rows = static_cast<int32_t>(block.extent.height() / pixel + 0.5);
    if (block.columns < leastSide || block.rows < leastSide) return false;
    block.images.clear();
    for (const Overlaps::Common& seen : images_.of(common)) block.images.push_back(seen.index);
    if (share > 0.8 && !isSmall) grid_->at(cell) = 0;
    --left_;
    block.window = window_;
    block.reference = isCatalog_ ? windows_[next_ - 1] : 0;
    return !block.images.empty();
}

bool ControlPointPlan::next(Block& block) {
    for (;;) {
        if (options_.enoughMatched > 0 && matched_ >= options_.enoughMatched) left_ = 0;
        if (Cell cell; chooseCell(cell)) {
            if (take(cell, block)) return true;
        } else if (next_ == windows_.size()) {
            return false;
        } else {
            startWindow();
        }
    }
}

}  // namespace vexa
