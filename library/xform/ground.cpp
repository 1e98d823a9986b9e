#include "xform/ground.h"

#include <vexa/persist.h>

#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/value_scale.h"

#include <numbers>

namespace vexa {
namespace {

constexpr int32_t mostAcross = 4096;  // cells along a side; a larger area gets larger cells
constexpr int32_t leastAcross = 64;   // small requests are enlarged, as those for neighbouring places follow soon
constexpr int egm96Heights = 5773;    // EPSG code of heights above the EGM96 geoid
// How many cells are read in advance at most. Columns may be more, as many files are stored in rows.
constexpr int32_t columnsAhead = 4000, rowsAhead = 1000;

CellSize cellOf(IRaster* dem, ISpatialReference* map) {
    const auto props = queryAs<IRasterProps>(dem);
    Ref<IPnt> size;
    Ref<ISpatialReference> reference;
    Ref<IEnvelope> extent;
    check(props->MeanCellSize(size.out()));
    check(props->get_SpatialReference(reference.out()));
    check(props->get_Extent(extent.out()));
    auto [width, height] = coordsOf(size.get());
    ProjectCellSize(width, height, systemOf(reference.get()), systemOf(map), boxOf(extent.get()));
    return {width, height};
}

// The height of the geoid above the ellipsoid, interpolated between nodes: the geoid model has a value for each quarter
// of a degree only. The nodes are the same for every area, so that neighbouring areas agree.
class GeoidHeights {
public:
    GeoidHeights(const GridGeometry& cells, const SpatialReference& map) {
        const double near = (map.isGeographic() ? std::numbers::pi / 720 : 2500) / map.unitFactor(),
                     step = near * std::max(1.0, std::round(8 * cells.cellWidth / near));
        const Box2 area = cells.extent();
        const double left = std::floor(area.xMin / step), top = std::ceil(area.yMax / step);
        const auto columns = static_cast<int32_t>(std::ceil(area.xMax / step) - left) + 1,
                   rows = static_cast<int32_t>(top - std::floor(area.yMin / step)) + 1;
        nodes_ = {left * step, top * step, step, step, columns, rows};
        std::vector<Coord> places;
        for (int32_t row = 0; row < nodes_.rows; ++row)
            for (int32_t column = 0; column < nodes_.columns; ++column)
                places.push_back({nodes_.left + column * step, nodes_.top - row * step});
        z_.resize(places.size());
        const SpatialReference flat = map.withVertical(0);
        Projection(flat.withVertical(egm96Heights), flat.withVertical(SpatialReference::ellipsoidalHeights))
            .apply(places, z_.data());
        for (double& z : z_)
            if (!std::isfinite(z)) z = 0;
    }
    double heightAt(Coord place) const {
        const Coord p = nodes_.cellsAt(place);
        const int32_t column = std::clamp(static_cast<int32_t>(p.x), 0, nodes_.columns - 2),
                      row = std::clamp(static_cast<int32_t>(p.y), 0, nodes_.rows - 2);
        const double fx = p.x - column, fy = p.y - row;
        const double *const
            upper = &z_[static_cast<size_t>(row) * static_cast<size_t>(nodes_.columns) + static_cast<size_t>(column)],
            *const lower = upper + nodes_.columns;
        return (upper[0] * (1 - fx) + upper[1] * fx) * (1 - fy) + (lower[0] * (1 - fx) + lower[1] * fx) * fy;
    }

private:
    GridGeometry nodes_;
    std::vector<double> z_;
};

// The requested cell size, or else the raster's own. It may be smaller than the raster's, as a mosaic may contain finer
// rasters.
CellSize chosenCell(CellSize asked, CellSize own) {
    return {asked.width > 0 ? asked.width : own.width, asked.height > 0 ? asked.height : own.height};
}

// A copy of the elevation raster, as the caller's must keep its grid and reference. Copying is locked: the raster may
// complete itself on the first call, and many transforms and threads may share it.
Ref<IRaster> ownCopy(IRaster* dem) {
    static std::recursive_mutex copying;
    const std::lock_guard alone(copying);
    const auto cloning = queryAs<IClone>(dem);
    Ref<IClone> copy;
    if (!cloning) fail(E_INVALIDARG, "The elevation raster can't be copied.");
    check(cloning->Clone(copy.out()));
    return copy.query<IRaster>();
}

// Gives the cells without a height one for rays: in rows on a straight line between the heights at both ends of the gap,
// and in rows without any height on a line between the rows above and below. They stay invalid.
void bridgeGaps(const PlaneView<float>& heights) {
    std::vector<int32_t> rows;  // with heights
    for (int32_t row = 0; row < heights.height; ++row) {
        const size_t begin = heights.index(0, row), end = heights.index(0, row + 1);
        if (heights.mask.nextValid(begin, end) == end) continue;
        rows.push_back(row);
        heights.mask.forEachRun(false, begin, end, [&](size_t first, size_t last) {
            const float left = heights.pixels[first > begin ? first - 1 : last],
                        right = heights.pixels[last < end ? last : first - 1];
            const auto steps = static_cast<float>(last - first + 1);
            for (size_t i = first; i < last; ++i)
                heights.pixels[i] = std::lerp(left, right, static_cast<float>(i - first + 1) / steps);
        });
    }
    for (int32_t row = 0; row < heights.height; ++row) {
        const auto next = std::ranges::lower_bound(rows, row);
        const int32_t lower = next == rows.end() ? rows.back() : *next, upper = next == rows.begin() ? lower : next[-1];
        if (lower == row) continue;
        const float part = upper < lower ? static_cast<float>(row - upper) / static_cast<float>(lower - upper) : 0;
        for (int32_t column = 0; column < heights.width; ++column)
            heights.at(column, row) = std::lerp(heights.at(column, upper), heights.at(column, lower), part);
    }
}

// Opening the raster's files once more tells which of them can't be opened, and why.
[[noreturn]] void failWithoutCells(const Ref<IRaster>& dem) {
    Ref<IArray> names;
    int32_t count = 0;
    if (const auto named = dem.query<IRasterBandCollection2>()) {
        check(named->get_RasterBandCollectionNames(names.out()));
        check(names->get_Count(&count));
    }
    for (int32_t i = 0; i < count; ++i) {
        Ref<IUnknown> name, opened;
        check(names->get_Element(i, name.out()));
        if (const auto file = name.query<IName>()) check(file->Open(opened.out()));
    }
    fail(E_FAIL, "The elevation raster has no cells.");
}

}  // namespace

std::shared_ptr<const Ground> Ground::readArea(IRaster* dem, const Box2& requestedArea, CellSize cell,
                                               ISpatialReference* map, const GroundScale& scale) {
    const Ref<IRaster> raster = ownCopy(dem);
    const auto props = raster.query<IRasterProps>();

    Ref<IEnvelope> extent;
    Ref<ISpatialReference> side;
    check(props->get_Extent(extent.out()));
    check(props->get_SpatialReference(side.out()));
    const Box2 rasterExtent = boxOf(extent.get());
    if (rasterExtent.isEmpty()) failWithoutCells(raster);
    const CellSize rasterCell = cellOf(raster.get(), map);
    const auto ground = std::make_shared<Ground>();
    ground->rasterCell_ = rasterCell;
    ground->finestCell_ = chosenCell(cell, rasterCell);
    // The area is limited to the raster: rays at a low angle ask for places far beyond it, and the cells would have to
    // be huge.
    const SpatialReference rasterSystem = systemOf(side.get()), mapSystem = systemOf(map);
    const bool isPlaced = rasterSystem.isKnown() && mapSystem.isKnown();
    const Box2 extentInMap =
        isPlaced ? projected(rasterExtent, Projection(rasterSystem.withVertical(0), mapSystem.withVertical(0)))
                 : rasterExtent;
    if (isPlaced) ground->rasterExtent_ = extentInMap;
    ground->isRound_ = mapSystem.isGeographic();
    const Box2 part = ground->partOf(requestedArea), area = part.isEmpty() ? requestedArea : part;
    const double width = std::max(ground->finestCell_.width, area.width() / mostAcross),
                 height = std::max(ground->finestCell_.height, area.height() / mostAcross);
    const Coord middle = area.centre();
    const double halfWidth = std::max(area.width() / 2 + 2 * width, width * leastAcross / 2),
                 halfHeight = std::max(area.height() / 2 + 2 * height, height * leastAcross / 2);
    // The grid is aligned to the raster's corner, so that all areas share the same cells and agree with their
    // neighbours.
    ground->grid_ =
        GridGeometry::fitted({middle.x - halfWidth, middle.y - halfHeight, middle.x + halfWidth, middle.y + halfHeight},
                             width, height, CellRounding::covering)
            .snappedTo(rasterExtent.xMin, rasterExtent.yMax);
    const GridGeometry& grid = ground->grid_;

    if (map) check(props->put_SpatialReference(map));
    setGrid(props.get(), grid);
    // Much larger cells than the raster's own are sampled: only the cells at their centres have to be read.
    const bool sparse = width > 1.5 * rasterCell.width && height > 1.5 * rasterCell.height;
    check(raster->put_ResampleMethod(sparse ? ResampleNearest : ResampleBilinear));

    ground->plane_ = std::make_unique<const OwnedPlane>(grid.columns, grid.rows, PT_F32);
    SourceBands heights = pixelsOf(raster.get());
    double factor = scale.factor;
    if (factor == 1) {
        heights.source = trueValues(heights.source);
        if (rasterSystem.verticalCode()) factor = rasterSystem.verticalUnitFactor() / scale.unit;
    }
    heights.read({0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)},
                 {&ground->plane_->plane(), 1});
    const PlaneView<float> view = ground->plane_->plane().as<float>();
    ground->heights_ = view;

    const SpatialReference given = systemOf(map), reference = given.isKnown() ? given : rasterSystem;
    const auto sea =
        scale.aboveSea && reference.isKnown() ? std::make_unique<const GeoidHeights>(grid, reference) : nullptr;
    view.fillInvalid(static_cast<float>(noHeight));
    float minHeight = INFINITY, maxHeight = -INFINITY;
    for (int32_t row = 0; row < grid.rows; ++row)
        for (int32_t column = 0; column < grid.columns; ++column) {
            float& height = view.at(column, row);
            if (!isHeight(height)) {
                view.mask.clear(view.index(column, row));
                continue;
            }
            const double level = sea ? sea->heightAt(grid.centreOf(column, row)) / scale.unit : 0;
            height = static_cast<float>(height * factor + scale.offset + level);
            minHeight = std::min(minHeight, height);
            maxHeight = std::max(maxHeight, height);
        }
    if (minHeight <= maxHeight) {
        ground->minHeight_ = minHeight;
        ground->maxHeight_ = maxHeight;
        bridgeGaps(view);
    } else if (!extentInMap.isEmpty() && extentInMap.intersection(grid.extent()).isEmpty()) {
        const Coord near{std::clamp(middle.x, extentInMap.xMin, extentInMap.xMax),
                         std::clamp(middle.y, extentInMap.yMin, extentInMap.yMax)};
        ground->heightBeside_ = readArea(dem, {near.x, near.y, near.x, near.y}, cell, map, scale)->minHeight();
    }
    return ground;
}

Box2 Ground::partOf(const Box2& area) const {
    if (rasterExtent_.isEmpty()) return area;
    if (!isRound_) return rasterExtent_.intersection(area);
    // Longitudes may count on beyond 180 degrees. A raster of nearly the whole earth could cover the area from both sides.
    Box2 whole = rasterExtent_;
    const double turns = 360 * std::round((area.centre().x - whole.centre().x) / 360);
    const bool isWide = whole.width() + area.width() >= 360;
    whole.xMin = isWide ? area.xMin : whole.xMin + turns;
    whole.xMax = isWide ? area.xMax : whole.xMax + turns;
    return whole.intersection(area);
}

bool Ground::reaches(const Box2& area) const {
    const Box2 part = partOf(area);
    return part.isEmpty() || grid_.extent().holds(part);
}
bool Ground::covers(const Box2& area, CellSize cell) const {
    const Box2 part = partOf(area);
    constexpr double alike = 1.5;  // neighbouring blocks have slightly different pixel sizes
    const CellSize finestCell = chosenCell({alike * cell.width, alike * cell.height}, finestCell_);
    const Coord first = grid_.centreOf(0, 0), last = grid_.centreOf(grid_.columns - 1, grid_.rows - 1);
    const auto fine = [](double cell, double finest, double length) {
        return cell <= (length <= mostAcross * finest ? 1.001 * finest : 2 * length / mostAcross);
    };
    return part.isEmpty() || (Box2{first.x, last.y, last.x, first.y}.holds(part) &&
                              fine(grid_.cellWidth, finestCell.width, part.width()) &&
                              fine(grid_.cellHeight, finestCell.height, part.height()));
}

Box2 Ground::nextFor(const Box2& area, CellSize cell) const {
    const Box2 currentExtent = grid_.extent();
    const bool near =
        !currentExtent.grown(currentExtent.width() / 4, currentExtent.height() / 4).intersection(area).isEmpty();
    if (!near || currentExtent.holds(area)) return area;
    const CellSize finestCell = chosenCell(cell, rasterCell_);
    Box2 nextArea = area;
    const auto readOn = [](double& low, double& high, double lowHere, double highHere, double most) {
        const double more = std::max(0.0, std::min(2 * (highHere - lowHere), most) - (high - low));
        const bool up = high > highHere, down = low < lowHere;
        const double upwards = up == down ? 0.5 : up;  // the share that is added at the upper end
        high += more * upwards;
        low -= more * (1 - upwards);
    };
    readOn(nextArea.xMin, nextArea.xMax, currentExtent.xMin, currentExtent.xMax, columnsAhead * finestCell.width);
    readOn(nextArea.yMin, nextArea.yMax, currentExtent.yMin, currentExtent.yMax, rowsAhead * finestCell.height);
    return nextArea;
}

std::pair<double, double> Ground::heightsIn(const Box2& area) const {
    const Coord first = grid_.cellsAt({area.xMin, area.yMax}), last = grid_.cellsAt({area.xMax, area.yMin});
    for (const double edge : {first.x, first.y, last.x, last.y})
        if (std::isnan(edge)) return {noHeight, noHeight};
    const auto column = [&](double x) { return static_cast<int32_t>(std::clamp(x, 0.0, grid_.columns - 1.0)); };
    const auto row = [&](double y) { return static_cast<int32_t>(std::clamp(y, 0.0, grid_.rows - 1.0)); };
    double minHeight = INFINITY, maxHeight = -INFINITY;
    for (int32_t y = row(first.y); y <= row(last.y); ++y)
        for (int32_t x = column(first.x); x <= column(last.x); ++x) {
            if (const double z = heights_.at(x, y); heights_.isValid(x, y)) {
                minHeight = std::min(minHeight, z);
                maxHeight = std::max(maxHeight, z);
            }
        }
    return minHeight <= maxHeight ? std::pair(minHeight, maxHeight) : std::pair(noHeight, noHeight);
}

double Ground::heightAt(Coord place) const {
    const Coord cell = grid_.cellsAt(place);
    if (!(cell.x >= 0 && cell.y >= 0 && cell.x < grid_.columns && cell.y < grid_.rows)) return noHeight;
    const bool isGap = !heights_.isValid(static_cast<int32_t>(cell.x), static_cast<int32_t>(cell.y));
    return isGap ? noHeight : interpolatedHeight(cell, false);
}

double Ground::interpolatedHeight(Coord cell, bool withEstimates) const {
    const double x = std::clamp(cell.x - 0.5, 0.0, grid_.columns - 1.0),
                 y = std::clamp(cell.y - 0.5, 0.0, grid_.rows - 1.0);
    const int32_t column = std::min(static_cast<int32_t>(x), grid_.columns - 2),
                  row = std::min(static_cast<int32_t>(y), grid_.rows - 2);
    const double right = x - column, down = y - row;
    const double parts[]{(1 - right) * (1 - down), right * (1 - down), (1 - right) * down, right * down};
    double sum = 0, totalShare = 0;
    for (int i = 0; i < 4; ++i) {
        const size_t corner = heights_.index(column + i % 2, row + i / 2);
        const double part = withEstimates || heights_.mask.isValid(corner) ? parts[i] : 0;
        sum += part * heights_.pixels[corner];
        totalShare += part;
    }
    return sum / totalShare;
}

double Ground::nearestHeight(Coord place) const {
    if (!isHeight(minHeight_) || std::isnan(place.x) || std::isnan(place.y)) return noHeight;
    // Clamps the place to the centres of the outer cells.
    const Coord first = grid_.centreOf(0, 0), last = grid_.centreOf(grid_.columns - 1, grid_.rows - 1);
    const Coord here{std::clamp(place.x, first.x, last.x), std::clamp(place.y, last.y, first.y)};
    const double height = heightAt(here);
    return isHeight(height) ? height : interpolatedHeight(grid_.cellsAt(here), true);
}

std::shared_ptr<const Ground> Grounds::find(const Box2& area, CellSize cell) {
    const auto found =
        std::find_if(recent_.begin(), recent_.end(), [&](const auto& ground) { return ground->covers(area, cell); });
    if (found == recent_.end()) return nullptr;
    std::rotate(recent_.begin(), found, found + 1);
    return recent_.front();
}
bool Grounds::has(const Box2& area, CellSize cell) {
    const std::lock_guard lock(mutex_);
    return find(area, cell) != nullptr;
}
std::shared_ptr<const Ground> Grounds::groundFor(const Box2& area, CellSize cell, const Read& readGround) {
    std::unique_lock lock(mutex_);
    for (;;) {
        if (auto ground = find(area, cell)) return ground;
        // A thread that reads this ground and asks for it meanwhile would wait for itself.
        if (std::ranges::count(underway_, std::this_thread::get_id(), &Reading::thread))
            fail(E_INVALIDARG, "The elevation raster lies where its own heights place it.");
        if (std::ranges::none_of(underway_, [&](const Reading& other) { return other.area.holds(area); })) break;
        changeSignal_.wait(lock);  // another thread is reading it
    }
    Box2 areaToRead = area;
    for (size_t i = 0; i < recent_.size() && areaToRead == area; ++i) areaToRead = recent_[i]->nextFor(area, cell);
    const auto place = underway_.insert(underway_.end(), {areaToRead, std::this_thread::get_id()});
    lock.unlock();
    std::shared_ptr<const Ground> ground;
    std::exception_ptr failure;
    try {
        ground = readGround(areaToRead);
    } catch (...) {
        failure = std::current_exception();
    }
    lock.lock();
    underway_.erase(place);
    changeSignal_.notify_all();
    if (failure) std::rethrow_exception(failure);
    recent_.insert(recent_.begin(), ground);
    if (recent_.size() > maxGrounds) recent_.pop_back();
    return ground;
}
void Grounds::clear() {
    const std::lock_guard lock(mutex_);
    recent_.clear();
}

void Ground::lift(std::span<WKSPointZ> points) const {
    constexpr double nowhere = std::numeric_limits<double>::quiet_NaN();
    for (WKSPointZ& p : points) {
        if (isHeight(p.z)) continue;
        p.z = heightAt({p.x, p.y});
        if (p.z == noHeight) p = {nowhere, nowhere, nowhere};
    }
}

namespace {

using ToHeight = std::function<void(std::span<WKSPointZ>)>;
constexpr double certain = 0.01;  // metres

// The range of heights in which a ray meets the ground, and the present guess.
struct Search {
    double low, high, z;
};

// Finds where rays meet the ground. First by fixed-point iteration: the ground below the last guess is the next guess,
// which converges quickly where the ground is less steep than the ray. Elsewhere by bisection.
std::vector<WKSPointZ> settle(std::span<const WKSPointZ> points, std::vector<Search>& searches, const Ground& ground,
                              const ToHeight& toHeight, Box2& beyond) {
    constexpr double exactness = 0.001;
    constexpr int guesses = 10, rounds = 60;
    std::vector<WKSPointZ> guess(points.size());
    for (int round = 0; round < rounds; ++round) {
        for (size_t i = 0; i < guess.size(); ++i) guess[i] = {points[i].x, points[i].y, searches[i].z};
        toHeight(guess);
        bool isSettled = true;
        for (size_t i = 0; i < guess.size(); ++i) {
            Search& s = searches[i];
            const Coord place{guess[i].x, guess[i].y};
            if (s.high - s.low <= exactness) continue;  // also at a cliff, where no height fits: the ray hits its face
            if (std::isfinite(place.x + place.y) && !ground.reaches({place.x, place.y, place.x, place.y}))
                beyond.add(place);
            if (std::isnan(place.x) && !std::isnan(points[i].x)) {  // the sensor is below this height
                s.high = s.z;
                s.z = (s.low + s.high) / 2;
                isSettled = false;
                continue;
            }
            const double below = ground.nearestHeight(place);
            if (!isHeight(below) || std::fabs(below - s.z) <= exactness) continue;
            (below > s.z ? s.low : s.high) = s.z;
            s.z = round < guesses && below > s.low && below < s.high ? below : (s.low + s.high) / 2;
            isSettled = false;
        }
        if (isSettled) break;
    }
    return guess;
}

Box2 boxAround(const WKSPointZ& a, const WKSPointZ& b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

// Searches for a ridge that a ray at a low angle has passed through before it reached the ground that was found.
// Returns the heights between which the ray first enters the ground on its way from `start` to `end`, if it does.
template<class RayAt>
std::optional<Search> ridgeBetween(const WKSPointZ& start, const WKSPointZ& end, const Ground& ground,
                                   const RayAt& rayAt) {
    constexpr double straight = 16;  // cells over which a ray is taken as straight
    const GridGeometry& grid = ground.grid();
    const auto cellsBetween = [&](const WKSPointZ& a, const WKSPointZ& b) {
        return std::max(std::fabs(a.x - b.x) / grid.cellWidth, std::fabs(a.y - b.y) / grid.cellHeight);
    };
    const double stretches = std::ceil(cellsBetween(start, end) / straight);
    // A longer way belongs to a damaged transform, and may have no end.
    double cellsLeft = 1 << 17;
    if (stretches * straight > cellsLeft) return std::nullopt;
    WKSPointZ stretchStart = start;
    for (double stretch = 1; stretch <= stretches; ++stretch) {
        const WKSPointZ stretchEnd = stretch < stretches ? rayAt(std::lerp(start.z, end.z, stretch / stretches)) : end;
        const double steps = std::ceil(cellsBetween(stretchStart, stretchEnd));
        if (steps > cellsLeft) return std::nullopt;
        if (steps > 0) cellsLeft -= steps;
        for (double step = 1, heightAbove = stretchStart.z; step <= steps; ++step) {
            const double part = step / steps;
            const WKSPointZ here{std::lerp(stretchStart.x, stretchEnd.x, part),
                                 std::lerp(stretchStart.y, stretchEnd.y, part),
                                 std::lerp(stretchStart.z, stretchEnd.z, part)};
            if (cellsBetween(here, end) < 1) return std::nullopt;
            if (ground.heightAt({here.x, here.y}) > here.z + certain)
                return Search{here.z, heightAbove, (here.z + heightAbove) / 2};
            heightAbove = here.z;
        }
        stretchStart = stretchEnd;
    }
    return std::nullopt;
}

// Finds where a rising ray enters the ground, by bisection between the last height above the ground and the first below
// it.
template<class RayAt> Search settledBetween(Search search, const Ground& ground, const RayAt& rayAt) {
    while (std::fabs(search.high - search.low) > 0.001) {
        const double z = (search.low + search.high) / 2;
        const WKSPointZ place = rayAt(z);
        (ground.heightAt({place.x, place.y}) > z ? search.low : search.high) = z;
    }
    return {search.low, search.low, search.low};
}

}  // namespace

Box2 followToGround(std::span<WKSPointZ> points, const Ground& ground, const ToHeight& toHeight, double sensorHeight) {
    std::vector<Search> searches;
    for (const WKSPointZ& p : points)
        searches.push_back(isHeight(p.z) ? Search{p.z, p.z, p.z}
                                         : Search{ground.minHeight(), ground.maxHeight(),
                                                  (ground.minHeight() + ground.maxHeight()) / 2});
    Box2 missingArea;
    std::vector<WKSPointZ> groundPoints = settle(points, searches, ground, toHeight, missingArea);

    std::vector<WKSPointZ> starts(points.begin(), points.end());
    for (WKSPointZ& p : starts) p.z = ground.maxHeight();
    toHeight(starts);
    bool dives = false;
    std::vector<size_t> sky;
    for (size_t i = 0; i < points.size(); ++i) {
        if (isHeight(points[i].z) || std::isnan(points[i].x)) continue;
        const auto rayAt = [&](double z) {
            WKSPointZ place{points[i].x, points[i].y, z};
            toHeight({&place, 1});
            return place;
        };
        const auto lastTowards = [&](WKSPointZ place, double z) {
            for (double step = z - place.z; std::fabs(step) > 0.1; step /= 2)
                if (const WKSPointZ next = rayAt(place.z + step / 2); std::isfinite(next.x)) place = next;
            return place;
        };
        // The ray rises from a valley to the hills or to the sky.
        if (!std::isnan(starts[i].x) && sensorHeight < ground.maxHeight()) {
            const WKSPointZ first = rayAt(sensorHeight + certain);
            if (const auto dive = ridgeBetween(first, starts[i], ground, rayAt)) {
                // A ray that hardly rises may enter the ground at a lower height than on the straight stretches.
                searches[i] = settledBetween({dive->low, first.z, 0}, ground, rayAt);
                dives = true;
            } else if (ground.reaches(boxAround(first, starts[i]))) sky.push_back(i);
            else missingArea.add(boxAround(first, starts[i]));
            continue;
        }
        WKSPointZ start = starts[i], end = groundPoints[i];
        const bool isHigh = std::isnan(end.x);  // a ray at a very low angle may never reach the lowest height
        if (isHigh && sensorHeight < ground.maxHeight()) end = rayAt(sensorHeight - certain);
        constexpr double levels = 24;
        for (double level = 1; level < levels && std::isnan(end.x); ++level)
            end = rayAt(std::lerp(ground.maxHeight(), ground.minHeight(), level / levels));
        if (std::isnan(end.x)) continue;
        if (std::isnan(start.x))
            start = lastTowards(end, ground.maxHeight());  // the sensor is below the highest ground
        if (isHigh) end = lastTowards(end, ground.minHeight());
        if (const auto dive = ridgeBetween(start, end, ground, rayAt)) {
            searches[i] = *dive;
            dives = true;
        } else if (!isHigh && !ground.reaches(boxAround(start, end))) {
            // Extends the missing area a little beyond the start of the ray: with more ground, the ray may start
            // farther away.
            missingArea.add(Coord{start.x + (start.x - end.x) / 8, start.y + (start.y - end.y) / 8});
        }
    }
    if (dives && missingArea.isEmpty()) groundPoints = settle(points, searches, ground, toHeight, missingArea);
    for (const size_t i : sky) groundPoints[i] = {NAN, NAN, NAN};
    std::copy(groundPoints.begin(), groundPoints.end(), points.begin());
    return missingArea;
}

}  // namespace vexa
