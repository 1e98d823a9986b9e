/*
 * Turns footprints and camera places into blocks, one for a call of nextBlock. The constructor
 * fixes the order of the images and, unless whole images are compared, lays a grid of block-sized
 * cells over the ground. nextBlock then goes from image to image: startImage finds a window of
 * cells, chooseCell proposes one, takeCell accepts or rejects it, and partners picks the images to
 * compare there. A cell that one image uses up is marked in the grid, and claims let other images
 * use it again. Matches reported through addMatched between calls can end an image early.
 */
#include "registration/tie_points/planner.h"

#include "platform/com/error.h"
#include "platform/com/text.h"

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

// Stored in the same byte as the number of images that see a cell, so marking a cell loses that
// number. The mark still passes the tests for at least two images.
constexpr uint8_t takenBlock = 255;  // marks a block that an image has used
// bench/flights.py tells which flights a change of these constants makes worse.
constexpr double leastShare = 0.005, ample = 0.8, little = 0.2;

// Keeps the order of the images, so an index that footprints_ returns is also an index into
// images_.
std::vector<Shape> footprintsOf(const std::vector<PlannedImage>& images) {
    std::vector<Shape> shapes;
    for (const PlannedImage& image : images) shapes.push_back(image.footprint);
    return shapes;
}

// The area of a polygon within a box. Each ring is clipped at the four sides (Sutherland and Hodgman 1974), which
// leaves edges along them that enclose nothing.
double areaWithin(const Shape& polygon, const Box2& box) {
    const auto enclosingRings = ringsAround(polygon);
    double area = 0;
    std::vector<Coord> ring, clippedRing;
    for (size_t part = 0; part < polygon.partCount(); ++part) {
        const auto points = polygon.part(part);
        ring.assign(points.begin(), points.end());
        for (int side = 0; side < 4 && !ring.empty(); ++side) {
            const auto insideBy = [&](Coord p) {  // how far inside
                return side == 0   ? p.x - box.xMin
                       : side == 1 ? box.xMax - p.x
                       : side == 2 ? p.y - box.yMin
                                   : box.yMax - p.y;
            };
            clippedRing.clear();
            for (size_t i = 0; i < ring.size(); ++i) {
                const Coord a = ring[i], b = ring[(i + 1) % ring.size()];
                const double from = insideBy(a), to = insideBy(b);
                if (from >= 0) clippedRing.push_back(a);
                // The signs differ here, so the divisor can't be 0. With xMin = 0, an edge from x
                // = -2 to x = 6 gives t = -2 / (-2 - 6) = 0.25 and crosses at -2 + 0.25 * 8 = 0.
                if ((from < 0) != (to < 0)) {
                    const double t = from / (from - to);
                    clippedRing.push_back({a.x + t * (b.x - a.x), a.y + t * (b.y - a.y)});
                }
            }
            ring.swap(clippedRing);
        }
        if (ring.empty()) continue;
        ring.push_back(ring[0]);
        const double own = std::fabs(signedArea(ring));
        // A ring within an odd number of others is a hole, whichever way its points run. A square
        // of 100 with a hole of 16 and an island of 4 in the hole gives 100 - 16 + 4 = 88.
        area += enclosingRings[part].size() % 2 ? -own : own;
    }
    return area;
}

// The directions 0 to 5 are east, north, west, south, above and below.
int directionOf(double dx, double dy, double dz) {
    constexpr double degree = std::numbers::pi / 180;
    if (dz != 0) {
        const double elevation = std::atan2(dz, std::hypot(dx, dy)) / degree;
        if (elevation > 45) return 4;
        if (elevation < -45) return 5;
    }
    const double azimuth = std::atan2(dy, dx) / degree;
    return azimuth >= 135 || azimuth < -135 ? 2 : azimuth >= 45 ? 1 : azimuth < -45 ? 3 : 0;
}

}  // namespace

SampleGrid::Cell samplePlace(size_t index, const CellWindow& window) {
    // Places are in quarters of the window.
    constexpr int8_t places[samplePlaces][2]{{2, 2}, {0, 0}, {4, 0}, {4, 4}, {0, 4}, {2, 0}, {2, 4}, {0, 2}, {4, 2},
                                             {1, 1}, {3, 1}, {3, 3}, {1, 3}, {2, 1}, {3, 2}, {2, 3}, {1, 2}, {1, 0},
                                             {3, 0}, {4, 1}, {4, 3}, {3, 4}, {1, 4}, {0, 3}, {0, 1}};
    // The last quarter means the last cell, not the one past the end. With first = 10 and count =
    // 8, the quarters 0 to 4 give 10, 12, 14, 16 and 17. In windows of few cells several places
    // fall together, which chooseCell has to skip.
    const auto at = [](int64_t first, int64_t quarter, int64_t count) {
        return static_cast<int32_t>(first + (quarter == 4 ? count - 1 : quarter * count / 4));
    };
    return {at(window.column, places[index][0], window.columns), at(window.row, places[index][1], window.rows)};
}

// Images are dropped and sorted before anything else is set up, because footprints_, claims_,
// places_ and pairs_ all refer to them by index. images_ must stay declared ahead of the members
// that are initialised from it. The random numbers start from the count of images, which keeps a
// plan repeatable.
TiePointPlan::TiePointPlan(std::vector<PlannedImage> images, PlanOptions options)
    : images_([&] {
          std::erase_if(images, [](const PlannedImage& image) { return image.footprint.isEmpty(); });
          sortByFlight(images);
          return std::move(images);
      }()),
      options_(std::move(options)),
      footprints_(footprintsOf(images_)),
      random_(static_cast<uint32_t>(images_.size())),
      claims_(images_.size()) {
    if (options_.blockSize < 1 || options_.blockCount < 1)
        fail(E_INVALIDARG, "The size or the count of the blocks isn't above 0.");
    for (size_t i = 0; i < images_.size(); ++i) places_[images_[i].id] = i;
    // Whole images need no cells, so grid_ stays empty and must not be touched in that mode.
    if (images_.empty() || wholeImages()) return;

    Box2 extent;
    double sum = 0, count = 0;
    for (const PlannedImage& image : images_) {
        extent.add(extentOf(image.footprint));
        if (image.cellSize > 0) {
            sum += image.cellSize;
            ++count;
        }
    }
    if (count == 0) fail(E_FAIL, "No image tells the size of its pixels.");
    // A cell is as wide as a block of average pixels. Images with pixels of 0.1 and 0.3 and a
    // blockSize of 512 give 0.2 * 512 = 102.4 map units. Images without a cell size don't count in
    // the average, but their footprints still go into the grid.
    grid_.emplace(extent, sum / count * options_.blockSize);
    for (const PlannedImage& image : images_) grid_->add(image.footprint);
    if (!options_.mask.outsideArea.isEmpty()) grid_->exclude(options_.mask.outsideArea);
    if (!options_.mask.insideArea.isEmpty()) grid_->keepOnly(options_.mask.insideArea);
    grid_->countImages();
}

// The square around a footprint; none when the footprint can't be trusted.
std::optional<Box2> TiePointPlan::searchArea(size_t image) const {
    if (!options_.methods.has(PairMethods::coverage) || !images_[image].knowsHeight) return std::nullopt;
    const Box2 box = extentOf(images_[image].footprint);
    const Coord middle = box.centre();
    // Half the longer side: a footprint of 100 by 60 gives a square of 100 by 100, or 150 by 150
    // with low accuracy. Without an area, candidatesFor considers images wherever they lie.
    const double half = std::max(box.width(), box.height()) / 2 * (options_.isLowAccuracy ? 1.5 : 1);
    return Box2{middle.x - half, middle.y - half, middle.x + half, middle.y + half};
}

// The longer side gets blockSize pixels and the other as many as keep them square: 400 by 300 map
// units with 512 become 512 by 384.
void TiePointPlan::size(Block& block) const {
    const double pixel = std::max(block.extent.width(), block.extent.height()) / options_.blockSize;
    block.columns = static_cast<int32_t>(block.extent.width() / pixel + 0.5);
    block.rows = static_cast<int32_t>(block.extent.height() / pixel + 0.5);
}

// Finds the part of the grid where blocks of the next image may lie.
void TiePointPlan::startImage() {
    currentImage_ = nextImage_++;
    triedCells_.clear();
    fixedSampleCount_ = 0;
    left_ = 0;
    matchedBlocks_[images_[currentImage_].id] = 0;
    // Takes over the cells that blocks of earlier images have left to this one. They must be known
    // before the useful cells are picked, as they are marked as taken by now.
    ownClaims_ = std::exchange(claims_[currentImage_], {});
    std::vector<Cell> useful = SampleGrid::cellsIn(grid_->windowOf(extentOf(images_[currentImage_].footprint)));
    // A cell is of use when at least two images see it and no block has used it up, or when it was
    // claimed for this image. The window around these may still contain others, which takeCell
    // turns away.
    std::erase_if(useful, [&](const Cell& cell) {
        const uint8_t count = grid_->countAt(cell);
        return (count < 2 || count == takenBlock) && !ownClaims_.contains(cell);
    });
    window_ = SampleGrid::windowAround(useful);
    left_ = static_cast<int32_t>(std::min<int64_t>(options_.blockCount, window_.columns * window_.rows));
}

// Proposes a cell that this image hasn't tried yet. It doesn't lower left_, since takeCell decides
// whether a try counts as a block. The fixed places come first, then random ones if drawsMore is
// set.
bool TiePointPlan::chooseCell(Cell& cell) {
    const auto size = static_cast<size_t>(window_.columns * window_.rows);
    while (left_ > 0 && triedCells_.size() < size) {
        if (fixedSampleCount_ < samplePlaces) {
            cell = samplePlace(fixedSampleCount_++, window_);
        } else {
            if (!options_.drawsMore) return false;
            // Draws some of the cells that are left, and takes the one that most images see.
            std::set<Cell> drawn;
            int bestCount = -1;
            // Looks at up to nine different untried cells. The number of draws is limited too, or
            // the loop might not end once nearly all cells have been tried. On equal counts the
            // cell drawn first stays.
            for (size_t draw = 0; draw < size && drawn.size() < 9; ++draw) {
                // Braces are evaluated from left to right, so the column gets the first random
                // number and the row the second. Function arguments would have no fixed order, and
                // plans could then differ between compilers.
                const Cell one{static_cast<int32_t>(window_.column + static_cast<int64_t>(random_()) % window_.columns),
                               static_cast<int32_t>(window_.row + static_cast<int64_t>(random_()) % window_.rows)};
                if (triedCells_.contains(one) || !drawn.insert(one).second) continue;
                if (const int count = grid_->countAt(one); count > bestCount) {
                    bestCount = count;
                    cell = one;
                }
            }
            if (bestCount < 0) return false;
        }
        if (triedCells_.insert(cell).second) return true;
    }
    return false;
}

// Fills the block and sets isPartial_, which claim reads later for the same block. Most rejections
// leave left_ alone, so another cell can be tried in their place.
bool TiePointPlan::takeCell(const Cell& cell, Block& block) {
    uint8_t& count = grid_->countAt(cell);
    const Shape& footprint = images_[currentImage_].footprint;
    const Box2 footprintExtent = extentOf(footprint), area = grid_->areaOf(cell);
    // Boxes that merely touch don't overlap. The cell may come from the window and still lie off
    // the footprint.
    if (count < 2 || !(area.xMin < footprintExtent.xMax && footprintExtent.xMin < area.xMax &&
                       area.yMin < footprintExtent.yMax && footprintExtent.yMin < area.yMax))
        return false;
    const auto shareOf = [&](const Box2& box) { return areaWithin(footprint, box) / (area.width() * area.height()); };
    block.extent = area;
    const double share = shareOf(area);
    if (share < 1e-9) return false;
    isPartial_ = share <= ample;
    if (isPartial_) {  // moves the block into what the image sees
        // Shifts without resizing: a block from 100 to 200 and a footprint from 130 to 500 give
        // 130 to 230. If the footprint is narrower than the block, one edge is aligned and the
        // rest sticks out, so the share is measured again afterwards.
        const auto into = [](double& from, double& to, double least, double most) {
            const double by = least > from ? least - from : to > most ? most - to : 0;
            from += by;
            to += by;
        };
        into(block.extent.xMin, block.extent.xMax, footprintExtent.xMin, footprintExtent.xMax);
        into(block.extent.yMin, block.extent.yMax, footprintExtent.yMin, footprintExtent.yMax);
        if (shareOf(block.extent) < little) return false;
    } else {
        // A cell used up by another image's block costs this image one of its own, unless it was
        // claimed. An accepted partial block doesn't mark its cell, as it has been moved away from
        // it.
        if (count == takenBlock && !ownClaims_.contains(cell)) return --left_, false;
        count = takenBlock;
    }
    --left_;
    size(block);
    return true;
}

// Notes that an image shall have its own block at cell_ although the current one uses it up, or
// withdraws such a note. Partial blocks leave their cell free, so there is nothing to claim.
void TiePointPlan::claim(size_t image, bool isNeeded) {
    if (isPartial_ || wholeImages()) return;
    if (isNeeded) claims_[image].insert(cell_);
    else claims_[image].erase(cell_);
}

bool TiePointPlan::isWanted(size_t image) const {
    return options_.onlyImages.empty() || options_.onlyImages.contains(images_[image].id);
}

// The images that see the area, or all images if there is none, by the direction in which they lie from the current
// one.
TiePointPlan::Candidates TiePointPlan::candidatesFor(const std::optional<Box2>& area, const Box2& extent) const {
    const auto stationOf = [&](size_t image) { return images_[image].centre.value_or(Vector3{}); };
    const Coord middle = extent.centre();
    // On the ground, directions run between the middle of the block and the centroids of
    // footprints, with height 0, so above and below stay empty. Without an area they run between
    // cameras, and one without a known place counts as standing at the origin.
    const Vector3 here = area ? Vector3{middle.x, middle.y, 0} : stationOf(currentImage_);
    const double size = extent.width() * extent.height();

    std::vector<size_t> candidateImages;
    if (area) candidateImages = footprints_.areasNear(*area);
    else
        for (size_t i = 0; i < images_.size(); ++i) candidateImages.push_back(i);
    // Ordering by id makes the result independent of the order in which the lookup returns images.
    // Later stable sorts keep it among equals.
    std::ranges::sort(candidateImages, {}, [&](size_t i) { return images_[i].id; });
    Candidates candidates;
    for (const size_t i : candidateImages) {
        if (!isWanted(i)) continue;
        // The current image isn't its own partner. hasCurrent stays false if it isn't wanted or
        // the lookup doesn't return it.
        if (i == currentImage_) {
            candidates.hasCurrent = true;
            continue;
        }
        double score = 0;
        if (area) {
            const double common = areaWithin(footprints_[i], *area);
            if (!(common > 0)) continue;
            // For whole images the area can be larger than the extent, so the share may exceed 1:
            // a footprint of 100 by 60 within a square of 100 by 100 allows up to 10000 / 6000,
            // about 1.67.
            score = common / size;
        }
        const Coord centroid = centroidOf(images_[i].footprint);
        const Vector3 there = area ? Vector3{centroid.x, centroid.y, 0} : stationOf(i);
        const double dx = there[0] - here[0], dy = there[1] - here[1], dz = there[2] - here[2];
        candidates.directions[static_cast<size_t>(directionOf(dx, dy, dz))].push_back(
            {i, score, dx * dx + dy * dy + dz * dz});
    }
    return candidates;
}

void TiePointPlan::select(const Candidate& one, std::vector<size_t>& selected) {
    selected.push_back(one.image);
    // A partner that sees 0.6 of the block claims the cell for a fuller block of its own, while
    // one that sees 0.9 is served by this block and gives up its claim.
    claim(one.image, one.score <= ample);
}

// Selects the best images of each direction, so that they surround the current one. Blocks then get the best of the
// others, up to six times the radius.
void TiePointPlan::selectAround(Candidates& candidates, double minScore, std::vector<size_t>& selectedImages) {
    const auto byNeed = [](std::vector<Candidate>& those) {
        std::ranges::stable_sort(those, [](const Candidate& a, const Candidate& b) {
            return a.score != b.score ? a.score > b.score : a.distance < b.distance;
        });
    };
    const auto radius = static_cast<size_t>(options_.methods.radius);
    std::vector<Candidate> otherCandidates;
    for (auto& those : candidates.directions) {
        // Up to `radius` candidates can all be chosen, so their order matters only beyond that.
        if (those.size() > radius) byNeed(those);
        size_t count = 0;
        for (const Candidate& one : those)
            if (count < radius && one.score >= minScore) {
                select(one, selectedImages);
                ++count;
            } else otherCandidates.push_back(one);
    }
    if (wholeImages()) return;
    byNeed(otherCandidates);
    // With a radius of 2 and 7 images selected so far, 12 - 8 = 4 more fit. The inner minimum
    // keeps the unsigned difference from wrapping around when the selection is already larger.
    size_t room = 6 * radius - std::min(6 * radius, selectedImages.size() + 1);
    for (const Candidate& one : otherCandidates)
        if (room > 0 && one.score >= minScore) {
            select(one, selectedImages);
            // Whoever finds no room here, or sees too little of the block, claims the cell for a
            // later block of its own.
            --room;
        } else claim(one.image, true);
}

std::vector<size_t> TiePointPlan::partners(const std::optional<Box2>& area, const Box2& extent) {
    Candidates candidates = candidatesFor(area, extent);
    std::vector<size_t> selectedImages;
    // Without partners, everything that sees the area is returned in the order of ids. No cells
    // are claimed and pairsOnce has no effect.
    if (!options_.wantsPartners) {
        for (const auto& those : candidates.directions)
            for (const Candidate& one : those) selectedImages.push_back(one.image);
        if (isWanted(currentImage_)) selectedImages.push_back(currentImage_);
        std::ranges::sort(selectedImages, {}, [&](size_t i) { return images_[i].id; });
        return selectedImages;
    }
    if (candidates.hasCurrent) selectedImages.push_back(currentImage_);
    if (options_.methods.has(PairMethods::distance)) {
        selectAround(candidates, area ? leastShare : 0, selectedImages);
    } else {
        for (const auto& those : candidates.directions)
            for (const Candidate& one : those) select(one, selectedImages);
    }
    if (wholeImages()) addNeighbours(selectedImages);
    // Comes last, so that images dropped by the steps before don't use up their pair. The lower
    // index goes first, which makes 3 with 7 the same pair as 7 with 3.
    if (options_.pairsOnce && selectedImages.size() > 1)
        std::erase_if(selectedImages, [&](size_t i) {
            return i != currentImage_ && !pairs_.insert(std::minmax(i, currentImage_)).second;
        });
    return selectedImages;
}

// Adds the images that the same camera took shortly before and after, and those that look alike.
void TiePointPlan::addNeighbours(std::vector<size_t>& selectedImages) const {
    const PairMethods& methods = options_.methods;
    // Alone, a method narrows the selection, which holds all wanted images then, because
    // searchArea gives no area without coverage. Together with other methods it adds to what they
    // found.
    const auto choose = [&](const std::set<size_t>& those, bool alone) {
        if (alone) std::erase_if(selectedImages, [&](size_t i) { return i != currentImage_ && !those.contains(i); });
        else
            for (const size_t i : those)
                if (std::ranges::find(selectedImages, i) == selectedImages.end()) selectedImages.push_back(i);
    };
    if (methods.has(PairMethods::sequence)) {
        std::set<size_t> sequenceImages;
        const std::string& camera = images_[currentImage_].camera;
        const auto fits = [&](size_t i) { return camera.empty() || equalNoCase(images_[i].camera, camera); };
        // Goes back from the image before the current one. The test precedes the decrement, so the
        // unsigned index stops at 0. Images of other cameras are passed over without counting
        // towards the six, and an empty camera name fits all.
        for (size_t i = currentImage_, count = 0; i-- > 0 && count < 6;)
            if (fits(i)) {
                sequenceImages.insert(i);
                ++count;
            }
        for (size_t i = currentImage_ + 1, count = 0; i < images_.size() && count < 6; ++i)
            if (fits(i)) {
                sequenceImages.insert(i);
                ++count;
            }
        choose(sequenceImages, !methods.has(PairMethods::coverage | PairMethods::distance));
    }
    if (methods.has(PairMethods::tiePoints | PairMethods::similarity) && !options_.likeness.empty()) {
        std::vector<std::pair<double, size_t>> similarImages;
        for (const auto& [pair, weight] : options_.likeness)
            for (const auto& [own, other] : {pair, std::pair(pair.second, pair.first)})
                if (own == images_[currentImage_].id && weight >= 0)
                    if (const auto place = places_.find(other); place != places_.end())
                        similarImages.emplace_back(-weight, place->second);
        std::ranges::stable_sort(similarImages, {}, [](const auto& one) { return one.first; });
        similarImages.resize(std::min(similarImages.size(), 6 * static_cast<size_t>(methods.radius)));
        std::set<size_t> those;
        for (const auto& [weight, image] : similarImages) those.insert(image);
        choose(those, !methods.has(PairMethods::coverage | PairMethods::distance | PairMethods::sequence));
    }
}

bool TiePointPlan::nextBlock(Block& block) {
    for (;;) {
        std::optional<Box2> area;
        if (wholeImages()) {
            if (nextImage_ == images_.size()) return false;
            currentImage_ = nextImage_++;
            block.extent = extentOf(images_[currentImage_].footprint);
            size(block);
            area = searchArea(currentImage_);
        } else {
            // Works only if the caller reports matches before it asks for the next block. Setting
            // left_ to 0 makes chooseCell give up, which leads to the next image. Before the first
            // image has started there may be none to look up, hence the test of nextImage_.
            if (options_.enoughMatched > 0 && nextImage_ > 0 &&
                matchedBlocks_[images_[currentImage_].id] >= options_.enoughMatched)
                left_ = 0;
            if (!chooseCell(cell_)) {
                if (nextImage_ == images_.size()) return false;
                startImage();
                continue;
            }
            if (!takeCell(cell_, block)) continue;
            area = block.extent;
        }
        const std::vector<size_t> those = partners(area, block.extent);
        // A block without enough images is skipped, for instance when pairsOnce has removed the
        // partners. It has still counted against left_, and its cell stays marked.
        if (those.size() < (options_.wantsPartners ? 2u : 1u)) continue;
        block.image = images_[currentImage_].id;
        block.images.clear();
        for (const size_t i : those) block.images.push_back(images_[i].id);
        // The block's own image comes first, as all others are compared with it.
        if (options_.wantsPartners)
            std::ranges::stable_partition(block.images, [&](int32_t id) { return id == block.image; });
        return true;
    }
}

}  // namespace vexa
