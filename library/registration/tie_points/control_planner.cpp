/*
 * Plans the blocks in which images are compared with a reference. The constructor lays a grid over
 * the ground that both share and lists the windows. nextBlock() then draws a cell with
 * chooseCell(), makes a block of it with take(), and calls startWindow() once a window has nothing
 * left. The cells' counts in the grid are shared by all windows, so a cell set to 0 in one is
 * passed over in later ones. Matches have to be reported between calls of nextBlock() to end a
 * window early.
 */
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
    const Box2 referenceExtent = extentOf(reference_);
    Box2 extent;
    double sum = 0, count = 0;
    const std::vector<size_t> nearImages = images_.areasNear(referenceExtent);
    for (const size_t i : nearImages) {
        extent.add(vexa::extentOf(images_[i]));
        // An image of unknown cell size widens the extent but stays out of the mean. When no image
        // is near, count stays 0 too, so the check after the loop covers both cases.
        if (cellSizes[i] > 0) {
            sum += cellSizes[i];
            ++count;
        }
    }
    if (count == 0) fail(E_FAIL, "No image that tells the size of its pixels meets the reference.");
    // Pixels of 0.4 and 0.6 have a mean of 0.5, which with blocks of 512 gives a cell size of 256.
    grid_.emplace(extent.intersection(referenceExtent), sum / count * options_.blockSize);
    for (const size_t i : nearImages) grid_->add(images_[i]);
    if (isCatalog_) {
        std::vector<Shape> covered;
        for (const Shape& shape : reference_) covered.push_back(polygonOf(vexa::extentOf(shape)));
        grid_->keepOnly(unionOf(covered));
        for (size_t i = 0; i < reference_.size(); ++i) {
            const Box2 shared = vexa::extentOf(reference_[i]).intersection(grid_->grid().extent());
            // An extent that only touches the grid shares a width or height of 0 and makes no
            // window.
            if (shared.width() > 0 && shared.height() > 0) windows_.push_back(i);
        }
    } else {
        windows_ = nearImages;
    }
    grid_->countImages();
}

void ControlPointPlan::startWindow() {
    const size_t place = windows_[nextWindow_++];
    shape_ = isCatalog_ ? &reference_[place] : &images_[place];
    blocksLeft_ = matchedCount_ = 0;
    fixedSampleCount_ = 0;
    std::vector<Cell> seen = SampleGrid::cellsIn(grid_->windowOf(vexa::extentOf(*shape_)));
    std::erase_if(seen, [&](const Cell& cell) { return grid_->countAt(cell) == 0; });
    // blocksLeft_ is still 0 here, so nextBlock() goes on to the next window. window_ isn't
    // raised, so it numbers only windows that have cells.
    if (seen.empty()) return;
    cells_ = SampleGrid::windowAround(seen);
    // Matches near the edges are worse, so the outermost cells are left out when there are enough others.
    if (options_.blockCount < (cells_.columns - 2) * (cells_.rows - 2)) {
        // A side is trimmed only above 15 cells: 20 by 12 cells become 18 by 12.
        if (cells_.columns > 15) {
            ++cells_.column;
            cells_.columns -= 2;
        }
        if (cells_.rows > 15) {
            ++cells_.row;
            cells_.rows -= 2;
        }
    }
    blocksLeft_ = static_cast<int32_t>(std::min<int64_t>(cells_.columns * cells_.rows, options_.blockCount));
    untriedCells_ = SampleGrid::cellsIn(cells_);
    ++window_;
}

bool ControlPointPlan::chooseCell(Cell& cell) {
    while (blocksLeft_ > 0 && !untriedCells_.empty()) {
        auto chosenCell = untriedCells_.begin();
        // A fixed place that was drawn before is no longer in the list. The search then gives
        // end(), and the loop goes on with the next place, since the counter has already moved.
        if (options_.startsInOrder && fixedSampleCount_ < samplePlaces)
            chosenCell = std::ranges::find(untriedCells_, samplePlace(fixedSampleCount_++, cells_));
        else chosenCell += static_cast<ptrdiff_t>(random_() % untriedCells_.size());
        if (chosenCell == untriedCells_.end()) continue;
        cell = *chosenCell;
        untriedCells_.erase(chosenCell);
        if (grid_->countAt(cell) > 0) return true;
    }
    return false;
}

bool ControlPointPlan::take(const Cell& cell, Block& block) {
    Box2 area = grid_->areaOf(cell);
    // With cells of 256 by 256 a window below 524288 in area is small. Setting blocksLeft_ to 1
    // makes the block taken below its last one.
    const bool isSmall = 8 * area.width() * area.height() > areaOf(*shape_);
    if (isSmall) {  // a single block covers all of the window
        area = vexa::extentOf(*shape_);
        for (const Cell& one : SampleGrid::cellsIn(cells_))
            if (area.contains(grid_->areaOf(one).centre())) grid_->countAt(one) = 0;
        blocksLeft_ = 1;
    }
    const Shape commonArea = intersectionOf(*shape_, polygonOf(area));
    const double share = areaOf(commonArea) / (area.width() * area.height());
    // The negated test also turns away a share that is NaN. The cell is spent then, but
    // blocksLeft_ isn't, so another cell gets its chance.
    if (!(share > 1e-10)) return false;
    block.extent = vexa::extentOf(commonArea);
    const double pixel = grid_->grid().cellHeight / options_.blockSize;
    block.columns = static_cast<int32_t>(block.extent.width() / pixel + 0.5);
    block.rows = static_cast<int32_t>(block.extent.height() / pixel + 0.5);
    if (block.columns < leastSide || block.rows < leastSide) return false;
    block.images.clear();
    for (const Overlaps::Common& seen : images_.of(commonArea)) block.images.push_back(seen.index);
    // A cell that the window covers almost fully is used up for later windows too. One covered
    // less stays open to them.
    if (share > 0.8 && !isSmall) grid_->countAt(cell) = 0;
    --blocksLeft_;
    block.window = window_;
    // startWindow() has already moved nextWindow_ past the current window, hence the 1. A single
    // raster has only index 0.
    block.reference = isCatalog_ ? windows_[nextWindow_ - 1] : 0;
    return !block.images.empty();
}

bool ControlPointPlan::nextBlock(Block& block) {
    for (;;) {
        if (options_.enoughMatched > 0 && matchedCount_ >= options_.enoughMatched) blocksLeft_ = 0;
        if (Cell cell; chooseCell(cell)) {
            if (take(cell, block)) return true;
        } else if (nextWindow_ == windows_.size()) {
            return false;
        } else {
            startWindow();
        }
    }
}

}  // namespace vexa
