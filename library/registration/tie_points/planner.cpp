#include "registration/tie_points/planner.h"

#include "platform/com/error.h"
#include "platform/com/text.h"

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

constexpr uint8_t taken = 255;  // marks a block that an image has used
constexpr double leastShare = 0.005, ample = 0.8, little = 0.2;

std::vector<Shape> footprintsOf(const std::vector<PlannedImage>& images) {
    std::vector<Shape> shapes;
    for (const PlannedImage& image : images) shapes.push_back(image.footprint);
    return shapes;
}

// The area of a polygon within a box. Each ring is clipped at the four sides (Sutherland and Hodgman 1974), which
// leaves edges along them that enclose nothing.
double areaWithin(const Shape& polygon, const Box2& box) {
    const auto around = ringsAround(polygon);
    double area = 0;
    std::vector<Coord> ring, cut;
    for (size_t part = 0; part < polygon.partCount(); ++part) {
        const auto points = polygon.part(part);
        ring.assign(points.begin(), points.end());
        for (int side = 0; side < 4 && !ring.empty(); ++side) {
            const auto inside = [&](Coord p) {  // how far inside
                return side == 0   ? p.x - box.xMin
                       : side == 1 ? box.xMax - p.x
                       : side == 2 ? p.y - box.yMin
                                   : box.yMax - p.y;
            };
            cut.clear();
            for (size_t i = 0; i < ring.size(); ++i) {
                const Coord a = ring[i], b = ring[(i + 1) % ring.size()];
                const double from = inside(a), to = inside(b);
                if (from >= 0) cut.push_back(a);
                if ((from < 0) != (to < 0)) {
                    const double t = from / (from - to);
                    cut.push_back({a.x + t * (b.x - a.x), a.y + t * (b.y - a.y)});
                }
            }
            ring.swap(cut);
        }
        if (ring.empty()) continue;
        ring.push_back(ring[0]);
        const double own = std::fabs(signedArea(ring));
        area += around[part].size() % 2 ? -own : own;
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
    const auto at = [](int64_t first, int64_t quarter, int64_t count) {
        return static_cast<int32_t>(first + (quarter == 4 ? count - 1 : quarter * count / 4));
    };
    return {at(window.column, places[index][0], window.columns), at(window.row, places[index][1], window.rows)};
}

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
    grid_.emplace(extent, sum / count * options_.blockSize);
    for (const PlannedImage& image : images_) grid_->add(image.footprint);
    if (!options_.mask.outside.isEmpty()) grid_->exclude(options_.mask.outside);
    if (!options_.mask.inside.isEmpty()) grid_->keepOnly(options_.mask.inside);
    grid_->countImages();
}

// The square around a footprint; none when the footprint can't be trusted.
std::optional<Box2> TiePointPlan::searchArea(size_t image) const {
    if (!options_.methods.has(PairMethods::coverage) || !images_[image].knowsHeight) return std::nullopt;
    const Box2 box = extentOf(images_[image].footprint);
    const Coord middle = box.centre();
    const double half = std::max(box.width(), box.height()) / 2 * (options_.isLowAccuracy ? 1.5 : 1);
    return Box2{middle.x - half, middle.y - half, middle.x + half, middle.y + half};
}

void TiePointPlan::size(Block& block) const {
    const double pixel = std::max(block.extent.width(), block.extent.height()) / options_.blockSize;
    block.columns = static_cast<int32_t>(block.extent.width() / pixel + 0.5);
    block.rows = static_cast<int32_t>(block.extent.height() / pixel + 0.5);
}

// Finds the part of the grid where blocks of the next image may lie.
void TiePointPlan::startImage() {
    current_ = next_++;
    tried_.clear();
    fixed_ = 0;
    left_ = 0;
    matched_[images_[current_].id] = 0;
    ownClaims_ = std::exchange(claims_[current_], {});
    std::vector<Cell> useful = SampleGrid::cellsIn(grid_->windowOf(extentOf(images_[current_].footprint)));
    std::erase_if(useful, [&](const Cell& cell) {
        const uint8_t count = grid_->at(cell);
        return (count < 2 || count == taken) && !ownClaims_.contains(cell);
    });
    window_ = SampleGrid::windowAround(useful);
    left_ = static_cast<int32_t>(std::min<int64_t>(options_.blockCount, window_.columns * window_.rows));
}

bool TiePointPlan::chooseCell(Cell& cell) {
    const auto size = static_cast<size_t>(window_.columns * window_.rows);
    while (left_ > 0 && tried_.size() < size) {
        if (fixed_ < samplePlaces) {
            cell = samplePlace(fixed_++, window_);
        } else {
            if (!options_.drawsMore) return false;
            // Draws some of the cells that are left, and takes the one that most images see.
            std::set<Cell> drawn;
            int best = -1;
            for (size_t draw = 0; draw < size && drawn.size() < 9; ++draw) {
                const Cell one{static_cast<int32_t>(window_.column + static_cast<int64_t>(random_()) % window_.columns),
                               static_cast<int32_t>(window_.row + static_cast<int64_t>(random_()) % window_.rows)};
                if (tried_.contains(one) || !drawn.insert(one).second) continue;
                if (const int count = grid_->at(one); count > best) {
                    best = count;
                    cell = one;
                }
            }
            if (best < 0) return false;
        }
        if (tried_.insert(cell).second) return true;
    }
    return false;
}

bool TiePointPlan::takeCell(const Cell& cell, Block& block) {
    uint8_t& count = grid_->at(cell);
    const Shape& footprint = images_[current_].footprint;
    const Box2 seen = extentOf(footprint), area = grid_->areaOf(cell);
    if (count < 2 ||
        !(area.xMin < seen.xMax && seen.xMin < area.xMax && area.yMin < seen.yMax && seen.yMin < area.yMax))
        return false;
    const auto shareOf = [&](const Box2& box) { return areaWithin(footprint, box) / (area.width() * area.height()); };
    block.extent = area;
    const double share = shareOf(area);
    if (share < 1e-9) return false;
    isPartial_ = share <= ample;
    if (isPartial_) {  // moves the block into what the image sees
        const auto into = [](double& from, double& to, double least, double most) {
            const double by = least > from ? least - from : to > most ? most - to : 0;
            from += by;
            to += by;
        };
        into(block.extent.xMin, block.extent.xMax, seen.xMin, seen.xMax);
        into(block.extent.yMin, block.extent.yMax, seen.yMin, seen.yMax);
        if (shareOf(block.extent) < little) return false;
    } else {
        if (count == taken && !ownClaims_.contains(cell)) return --left_, false;
        count = taken;
    }
    --left_;
    size(block);
    return true;
}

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
    const Vector3 here = area ? Vector3{middle.x, middle.y, 0} : stationOf(current_);
    const double size = extent.width() * extent.height();

    std::vector<size_t> under;
    if (area) under = footprints_.near(*area);
    else
        for (size_t i = 0; i < images_.size(); ++i) under.push_back(i);
    std::ranges::sort(under, {}, [&](size_t i) { return images_[i].id; });
    Candidates found;
    for (const size_t i : under) {
        if (!isWanted(i)) continue;
        if (i == current_) {
            found.hasCurrent = true;
            continue;
        }
        double score = 0;
        if (area) {
            const double common = areaWithin(footprints_[i], *area);
            if (!(common > 0)) continue;
            score = common / size;
        }
        const Coord centroid = centroidOf(images_[i].footprint);
        const Vector3 there = area ? Vector3{centroid.x, centroid.y, 0} : stationOf(i);
        const double dx = there[0] - here[0], dy = there[1] - here[1], dz = there[2] - here[2];
        found.directions[static_cast<size_t>(directionOf(dx, dy, dz))].push_back(
            {i, score, dx * dx + dy * dy + dz * dz});
    }
    return found;
}

void TiePointPlan::select(const Candidate& one, std::vector<size_t>& selected) {
    selected.push_back(one.image);
    claim(one.image, one.score <= ample);
}

// Selects the best images of each direction, so that they surround the current one. Blocks then get the best of the
// others, up to six times the radius.
void TiePointPlan::selectAround(Candidates& found, double least, std::vector<size_t>& selected) {
    const auto byNeed = [](std::vector<Candidate>& those) {
        std::ranges::stable_sort(those, [](const Candidate& a, const Candidate& b) {
            return a.score != b.score ? a.score > b.score : a.distance < b.distance;
        });
    };
    const auto radius = static_cast<size_t>(options_.methods.radius);
    std::vector<Candidate> others;
    for (auto& those : found.directions) {
        if (those.size() > radius) byNeed(those);
        size_t count = 0;
        for (const Candidate& one : those)
            if (count < radius && one.score >= least) {
                select(one, selected);
                ++count;
            } else others.push_back(one);
    }
    if (wholeImages()) return;
    byNeed(others);
    size_t room = 6 * radius - std::min(6 * radius, selected.size() + 1);
    for (const Candidate& one : others)
        if (room > 0 && one.score >= least) {
            select(one, selected);
            --room;
        } else claim(one.image, true);
}

std::vector<size_t> TiePointPlan::partners(const std::optional<Box2>& area, const Box2& extent) {
    Candidates found = candidatesFor(area, extent);
    std::vector<size_t> selected;
    if (!options_.wantsPartners) {
        for (const auto& those : found.directions)
            for (const Candidate& one : those) selected.push_back(one.image);
        if (isWanted(current_)) selected.push_back(current_);
        std::ranges::sort(selected, {}, [&](size_t i) { return images_[i].id; });
        return selected;
    }
    if (found.hasCurrent) selected.push_back(current_);
    if (options_.methods.has(PairMethods::distance)) {
        selectAround(found, area ? leastShare : 0, selected);
    } else {
        for (const auto& those : found.directions)
            for (const Candidate& one : those) select(one, selected);
    }
    if (wholeImages()) addNeighbours(selected);
    if (options_.pairsOnce && selected.size() > 1)
        std::erase_if(selected,
                      [&](size_t i) { return i != current_ && !pairs_.insert(std::minmax(i, current_)).second; });
    return selected;
}

// Adds the images that the same camera took shortly before and after, and those that look alike.
void TiePointPlan::addNeighbours(std::vector<size_t>& selected) const {
    const PairMethods& methods = options_.methods;
    const auto choose = [&](const std::set<size_t>& those, bool alone) {
        if (alone) std::erase_if(selected, [&](size_t i) { return i != current_ && !those.contains(i); });
        else
            for (const size_t i : those)
                if (std::ranges::find(selected, i) == selected.end()) selected.push_back(i);
    };
    if (methods.has(PairMethods::sequence)) {
        std::set<size_t> those;
        const std::string& camera = images_[current_].camera;
        const auto fits = [&](size_t i) { return camera.empty() || equalNoCase(images_[i].camera, camera); };
        for (size_t i = current_, count = 0; i-- > 0 && count < 6;)
            if (fits(i)) {
                those.insert(i);
                ++count;
            }
        for (size_t i = current_ + 1, count = 0; i < images_.size() && count < 6; ++i)
            if (fits(i)) {
                those.insert(i);
                ++count;
            }
        choose(those, !methods.has(PairMethods::coverage | PairMethods::distance));
    }
    if (methods.has(PairMethods::tiePoints | PairMethods::similarity) && !options_.likeness.empty()) {
        std::vector<std::pair<double, size_t>> alike;
        for (const auto& [pair, weight] : options_.likeness)
            for (const auto& [own, other] : {pair, std::pair(pair.second, pair.first)})
                if (own == images_[current_].id && weight >= 0)
                    if (const auto place = places_.find(other); place != places_.end())
                        alike.emplace_back(-weight, place->second);
        std::ranges::stable_sort(alike, {}, [](const auto& one) { return one.first; });
        alike.resize(std::min(alike.size(), 6 * static_cast<size_t>(methods.radius)));
        std::set<size_t> those;
        for (const auto& [weight, image] : alike) those.insert(image);
        choose(those, !methods.has(PairMethods::coverage | PairMethods::distance | PairMethods::sequence));
    }
}

bool TiePointPlan::next(Block& block) {
    for (;;) {
        std::optional<Box2> area;
        if (wholeImages()) {
            if (next_ == images_.size()) return false;
            current_ = next_++;
            block.extent = extentOf(images_[current_].footprint);
            size(block);
            area = searchArea(current_);
        } else {
            if (options_.enoughMatched > 0 && next_ > 0 && matched_[images_[current_].id] >= options_.enoughMatched)
                left_ = 0;
            if (!chooseCell(cell_)) {
                if (next_ == images_.size()) return false;
                startImage();
                continue;
            }
            if (!takeCell(cell_, block)) continue;
            area = block.extent;
        }
        const std::vector<size_t> those = partners(area, block.extent);
        if (those.size() < (options_.wantsPartners ? 2u : 1u)) continue;
        block.image = images_[current_].id;
        block.images.clear();
        for (const size_t i : those) block.images.push_back(images_[i].id);
        // The block's own image comes first, as all others are compared with it.
        if (options_.wantsPartners)
            std::ranges::stable_partition(block.images, [&](int32_t id) { return id == block.image; });
        return true;
    }
}

}  // namespace vexa
