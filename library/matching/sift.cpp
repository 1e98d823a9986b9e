/*
 * Finds SIFT features in an image and keeps the largest or strongest of them. `extractSift` reads
 * the image in parts, lets `search` go through the octaves of each part and gathers the points in
 * one list, in coordinates of the whole image. From then on that list stays as it is, and an
 * `Order` of indices into it, from the largest scale to the smallest, is thinned out; the later
 * steps rely on this order and keep it. `Strongest` foresees during the search what
 * `keepStrongest` will drop, so both must share `Parts` and treat equal peaks alike.
 * `mirrorDescriptors` works on a finished set.
 */
#include "matching/sift.h"

#include "matching/sift_octave.h"
#include "platform/com/error.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <numeric>

namespace vexa {
namespace {

using Points = std::vector<SiftPoint>;
using Order = std::vector<size_t>;  // indices into a list of points

// NaN, which marks a hole, is the one value that differs from itself. It becomes 0, since it would
// otherwise spread to every pixel that is mixed with it.
float filled(float value) { return value == value ? value : 0; }

// Computes a row of the image in double size, whose pixel 0 lies a quarter of a pixel before the image's.
void doubleRow(const GrayImage& image, int32_t y, float* pixels) {
    // Row 5 of the double image lies at 5 / 2 - 0.25 = 2.25, so it takes three quarters of row 2
    // and one quarter of row 3. Row 4 lies at 1.75 and mixes row 2 with row 1. At the border the
    // near row stands in for the missing one.
    const int32_t near = y / 2, other = std::clamp(y % 2 ? near + 1 : near - 1, 0, image.rows - 1);
    const float *at = image.row(near), *beside = image.row(other);
    float before = 0, here = 0;
    // Goes one step past the last column, because pixel 2x - 1 is written when x is reached. There
    // `here` still holds the last value, so the border pixel repeats it.
    for (int32_t x = 0; x <= image.columns; ++x, before = here) {
        if (x < image.columns) here = filled(at[x]) * 0.75f + filled(beside[x]) * 0.25f;
        if (x == 0) before = here;
        if (x > 0) pixels[2 * x - 1] = before * 0.75f + here * 0.25f;
        if (x < image.columns) pixels[2 * x] = here * 0.75f + before * 0.25f;
    }
}

// Whether a hole is so near that its border may be what the point shows.
bool nearHole(const GrayImage& image, const SiftPoint& point) {
    const float reach = 3 * point.scale;
    const auto first = [&](float at) { return static_cast<int32_t>(std::max(std::floor(at - reach), 0.0f)); };
    const auto last = [&](float at, int32_t count) {
        return std::min(static_cast<int32_t>(std::ceil(at + reach)), count - 1);
    };
    for (int32_t y = first(point.row); y <= last(point.row, image.rows); ++y)
        for (int32_t x = first(point.column); x <= last(point.column, image.columns); ++x)
            if (std::isnan(image.row(y)[x])) return true;
    return false;
}

// The tiles of an image, each of which keeps the same number of its strongest points.
struct Parts {
    static constexpr int32_t side = 128;
    int32_t columns, rows;
    // Rounds to the nearest number of tiles: 640 pixels give 5, 200 give 2 and 190 give 1. The
    // counts are computed from `columns` and `rows`, which must therefore be declared before them.
    int64_t columnCount = std::max(1, (columns + side / 2) / side), rowCount = std::max(1, (rows + side / 2) / side);

    size_t count() const { return static_cast<size_t>(columnCount * rowCount); }
    size_t limitPerPart(int64_t limit) const {
        // A limit of 1000 on 4 rows of 5 tiles gives 50 for each. The remainder is lost, and a
        // limit below the number of tiles still leaves one point per tile, so the total can miss
        // the limit either way.
        return static_cast<size_t>(std::max<int64_t>(limit / rowCount / columnCount, 1));
    }
    size_t of(const SiftPoint& point) const {
        const auto partOf = [](float at, int32_t size, int64_t count) {
            return std::clamp<int64_t>(static_cast<int64_t>(at / static_cast<float>(size) * static_cast<float>(count)),
                                       0, count - 1);
        };
        return static_cast<size_t>(partOf(point.row, rows, rowCount) * columnCount +
                                   partOf(point.column, columns, columnCount));
    }
};

// Tells whether a new point can still be among the strongest. Only those are described, as this takes most of the time.
class Strongest {
public:
    Strongest(int32_t columns, int32_t rows, int32_t limit)
        : parts_{columns, rows},
          limit_(static_cast<size_t>(limit)),
          limitPerPart_(parts_.limitPerPart(limit)),
          peaks_(parts_.count()) {}

    bool mayStay(const SiftPoint& point) const {
        const std::vector<float>& peaks = peaks_[parts_.of(point)];
        // Up to the limit `keepStrongest` drops nothing, so every point is wanted. The comparison
        // lets in one more, since the choice by tiles begins when the list exceeds the limit.
        // After that a point in a full tile must beat the weakest there; with an equal peak it
        // would lose to the earlier index anyway.
        return count_ <= limit_ || peaks.size() < limitPerPart_ || point.peak > peaks.front();
    }
    void add(const SiftPoint& point) {
        std::vector<float>& peaks = peaks_[parts_.of(point)];  // a heap with the weakest in front
        ++count_;
        if (peaks.size() == limitPerPart_) {
            if (point.peak <= peaks.front()) return;
            std::pop_heap(peaks.begin(), peaks.end(), std::greater());
            peaks.back() = point.peak;
        } else {
            peaks.push_back(point.peak);
        }
        std::push_heap(peaks.begin(), peaks.end(), std::greater());
    }

private:
    const Parts parts_;
    const size_t limit_, limitPerPart_;
    size_t count_ = 0;
    std::vector<std::vector<float>> peaks_;
};

void search(const GrayImage& image, int64_t left, int64_t top, const SiftOptions& options, Strongest* strongest,
            Points& found) {
    const bool isDoubled = options.skipLevels < 2,
               holes = std::any_of(
                   image.pixels.begin(), image.pixels.end(), [](float value) { return std::isnan(value); });
    // Below 2 the search starts in the double image, at 2 in the image itself. At 3 the first
    // octave is still searched, because it makes the image for the next one, but its points are
    // dropped.
    const int32_t factor = isDoubled ? 2 : 1, firstLayer = std::max(options.skipLevels - 2, 0);
    SiftOctave octave{image.columns * factor, image.rows * factor};
    const float already = isDoubled ? 1 : 0.5f;  // the blur that a camera's image is expected to have
    // Blurs add up in squares, so this is what is missing between the blur already there and the
    // first scale.
    octave.smoothing = std::sqrt(SiftOctave::firstScale * SiftOctave::firstScale - already * already);
    octave.peakThreshold = static_cast<float>(options.peakThreshold);
    octave.allDirections = options.extraKeypoints != 0;
    octave.source = [&](int32_t y, float* pixels) {
        if (isDoubled) doubleRow(image, y, pixels);
        else std::transform(image.row(y), image.row(y) + image.columns, pixels, filled);
    };

    GrayImage currentImage, nextImage;
    float size = isDoubled ? 0.5f : 1;  // the width of the octave's pixels, in pixels of the image
    const float start = isDoubled ? -0.25f : 0;
    for (int32_t i = 0; std::min(octave.columns, octave.rows) > 2 * SiftOctave::border; ++i, size *= 2) {
        nextImage = GrayImage(octave.columns / 2, octave.rows / 2);
        const auto place = [&](SiftPoint& point) {
            // In a double image, column 21 of the first octave lies at 21 * 0.5 - 0.25 = 10.25 and
            // column 21 of the second at 20.75. The start is the same for all octaves, as pixel 0
            // stays in its place.
            point.column = point.column * size + start;
            point.row = point.row * size + start;
            point.scale *= size;
        };
        const auto move = [&](SiftPoint& point) {
            point.column += static_cast<float>(left);
            point.row += static_cast<float>(top);
        };
        if (strongest)
            octave.isWanted = [&](SiftPoint point) {
                place(point);
                move(point);
                return strongest->mayStay(point);
            };
        octave.search(
            [&](SiftPoint point) {
                if (i < firstLayer) return;
                place(point);
                // Must come before `move`, while the point still counts from the corner of the
                // part, and before `add`, since a dropped point must not take a place among the
                // strongest.
                if (holes && nearHole(image, point)) return;
                move(point);
                if (strongest) strongest->add(point);
                found.push_back(point);
            },
            &nextImage);
        // The octave reads its source while it writes the next image, so these have to be two
        // images, which change roles when the search is over.
        currentImage = std::move(nextImage);
        octave.columns = currentImage.columns;
        octave.rows = currentImage.rows;
        octave.smoothing = 0;
        octave.source = [&](int32_t y, float* pixels) {
            std::copy_n(currentImage.row(y), currentImage.columns, pixels);
        };
    }
}

bool isStronger(const Points& points, size_t a, size_t b) {
    // Equal peaks go to the earlier point, which makes the order complete and the result
    // independent of how the sort treats ties.
    return points[a].peak != points[b].peak ? points[a].peak > points[b].peak : a < b;
}

// Non-maximum suppression: of points that are near to each other and of similar size, the strongest stays. Points at
// the same place with different directions count as one.
void thin(const Points& points, double radius, double scale, Order& order) {
    Order byPeak = order;
    std::sort(byPeak.begin(), byPeak.end(), [&](size_t a, size_t b) { return isStronger(points, a, b); });
    std::map<std::pair<int64_t, int64_t>, Order> keptPoints;  // points that stay, by squares as wide as the radius
    std::vector<bool> stays(points.size());
    for (const size_t i : byPeak) {
        const SiftPoint& point = points[i];
        // Squares as wide as the radius make it enough to look at a point's own square and the
        // eight around it.
        const auto column = static_cast<int64_t>(point.column / radius), row = static_cast<int64_t>(point.row / radius);
        const auto hides = [&](size_t k) {
            const SiftPoint& other = points[k];
            const double away = std::hypot(point.column - other.column, point.row - other.row);
            // With a `scale` of 1.5, sizes 2 and 2.9 are similar and 2 and 3 are not. With 1 or
            // less no point hides another.
            return away > 0 && away < radius && point.scale < other.scale * scale && other.scale < point.scale * scale;
        };
        bool hidden = false;
        for (int64_t r = row - 1; r <= row + 1; ++r)
            for (int64_t c = column - 1; c <= column + 1; ++c)
                if (const auto there = keptPoints.find({c, r}); there != keptPoints.end())
                    hidden = hidden || std::any_of(there->second.begin(), there->second.end(), hides);
        // A hidden point isn't entered and so hides nothing itself: in a row of three where each
        // is near the next, the strongest at one end hides the middle one, and the other end
        // stays.
        if (hidden) continue;
        stays[i] = true;
        keptPoints[{column, row}].push_back(i);
    }
    std::erase_if(order, [&](size_t i) { return !stays[i]; });
}

// How many points stay when the largest are kept: at least `limit`, and all others in the size class of the last one.
// Each class reaches 1.5 times as far as the one before.
size_t countOfLargest(const Points& points, const Order& order, size_t limit, float firstClass) {
    if (order.size() <= limit) return order.size();
    const float least = points[order[limit - 1]].scale;
    // With a first class of 1 the classes begin at 1, 1.5, 2.25 and so on. If the last point
    // within the limit has the scale 2, its class begins at 1.5, and further points stay as long
    // as they are larger than that. This needs an order from large to small.
    float size = firstClass;
    while (size * 1.5f <= least) size *= 1.5f;
    size_t count = limit;
    while (count < order.size() && points[order[count]].scale > size) ++count;
    return count;
}

// Keeps the strongest of the points from `first` on, equally many in each tile of the image.
void keepStrongest(const Points& points, int32_t columns, int32_t rows, int64_t limit, size_t first, Order& order) {
    if (static_cast<int64_t>(order.size() - first) <= limit) return;
    const Parts all{columns, rows};
    std::vector<Order> parts(all.count());
    for (size_t i = first; i < order.size(); ++i) parts[all.of(points[order[i]])].push_back(order[i]);
    const size_t each = all.limitPerPart(limit);
    std::vector<bool> stays(points.size());
    // The points before `first` were chosen for their size already. They neither compete in the
    // tiles nor count towards the limit.
    for (size_t i = 0; i < first; ++i) stays[order[i]] = true;
    for (Order& part : parts) {
        const size_t count = std::min(each, part.size());
        std::partial_sort(part.begin(), part.begin() + static_cast<ptrdiff_t>(count), part.end(),
                          [&](size_t a, size_t b) { return isStronger(points, a, b); });
        for (size_t i = 0; i < count; ++i) stays[part[i]] = true;
    }
    // Erasing by marks, rather than joining the sorted tiles, keeps the order by scale.
    std::erase_if(order, [&](size_t i) { return !stays[i]; });
}

// With the limits 1000 and 500, `scaleThenPeak` keeps at least the 1000 largest points, and about
// 500 of the strongest among the rest. `peak` takes its number from the first limit. A limit of 0
// or less leaves out its step, and when no step is left, all points stay.
void reduce(const Points& points, int32_t columns, int32_t rows, const SiftOptions& options, Order& order) {
    using enum SiftOptions::Reduction;
    if (options.reduction == none) return;
    size_t large = 0;
    if (options.reduction != peak && options.limit > 0)
        large = countOfLargest(points, order, static_cast<size_t>(options.limit), options.skipLevels < 2 ? 0.5f : 1);
    const int32_t strong = options.reduction == peak ? options.limit : options.secondLimit;
    if (options.reduction != scale && strong > 0) keepStrongest(points, columns, rows, strong, large, order);
    else if (large > 0) order.resize(large);
}

int32_t limitOf(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    // `from_chars` takes a minus sign but no plus sign. It stops at the first character that isn't
    // a digit, so "500 points" gives 500, while blank text or a number too large for 32 bits
    // raises.
    if (text.starts_with('+')) text.remove_prefix(1);
    int32_t value = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc{})
        fail(E_INVALIDARG, "\"" + std::string(text) + "\" doesn't say how many features shall stay.");
    return value;
}

}  // namespace

void SiftOptions::reduceTo(std::string_view method, std::string_view limits) {
    // Setting bit 0x20 turns capital letters into small ones, so "SCALEPEAK" is found too. An
    // unknown method means no reduction.
    const auto is = [&](std::string_view name) {
        return std::equal(method.begin(), method.end(), name.begin(), name.end(),
                          [](char a, char b) { return (a | 0x20) == (b | 0x20); });
    };
    reduction = is("Scale")       ? Reduction::scale
                : is("Peak")      ? Reduction::peak
                : is("ScalePeak") ? Reduction::scaleThenPeak
                                  : Reduction::none;
    // Clears what an earlier call may have left, as the text can hold one limit or none.
    limit = secondLimit = 0;
    if (limits.empty()) return;
    const size_t slash = limits.find('/');
    limit = limitOf(limits.substr(0, slash));
    if (slash == limits.npos) return;
    secondLimit = limitOf(limits.substr(slash + 1));
    // Only a reduction in two steps takes two limits.
    if (reduction != Reduction::scaleThenPeak) limit = secondLimit = 0;
}

FeatureSet extractSift(int32_t columns, int32_t rows, const std::function<GrayImage(const CellWindow&)>& readPart,
                       const SiftOptions& options) {
    if (columns < 1 || rows < 1) fail(E_FAIL, "The image has no pixels.");
    int64_t width = columns, height = rows;
    if (const int64_t side = options.tileSide; width * height > side * side) {
        // For 2500 columns and a side of 1000, three parts are needed, each 2500 / 3 + 1 = 834
        // wide. Without the 1 they would cover 2499 columns and leave a narrow fourth part. The
        // last one is cut to 832 below.
        width = columns / ((columns + side - 1) / side) + 1;
        height = rows / ((rows + side - 1) / side) + 1;
    }
    Points points;
    std::optional<Strongest> strongest;
    // Thinning would remove points after the search and so make room for others that had been
    // turned away. Foreseeing the strongest is therefore limited to reduction by peak without
    // thinning. One object serves all parts, since its tiles span the whole image.
    if (options.reduction == SiftOptions::Reduction::peak && options.limit > 0 && !(options.thinRadius > 0))
        strongest.emplace(columns, rows, options.limit);
    for (int64_t top = 0; top < rows; top += height)
        for (int64_t left = 0; left < columns; left += width)
            search(readPart({left, top, std::min(width, columns - left), std::min(height, rows - top)}), left, top,
                   options, strongest ? &*strongest : nullptr, points);

    Order order(points.size());
    std::iota(order.begin(), order.end(), size_t{0});
    // `countOfLargest` needs the largest first. Points of equal scale stay in the order in which
    // they were found.
    std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) { return points[a].scale > points[b].scale; });
    if (options.thinRadius > 0) thin(points, options.thinRadius, options.thinScale, order);
    reduce(points, columns, rows, options, order);

    FeatureSet set{siftCorrelator, {}, std::tuple_size_v<decltype(SiftPoint::descriptor)>, {}};
    set.features.reserve(order.size());
    set.descriptors.reserve(order.size() * set.descriptorLength);
    for (const size_t i : order) {
        const SiftPoint& point = points[i];
        // The number is the point's place in the list of all found points, so numbers are unique
        // but have gaps where points were dropped.
        set.features.push_back({static_cast<int32_t>(i + 1), point.column, point.row, point.orientation, point.scale});
        set.descriptors.insert(set.descriptors.end(), point.descriptor.begin(), point.descriptor.end());
    }
    return set;
}

FeatureSet extractSift(const GrayImage& image, const SiftOptions& options) {
    return extractSift(
        image.columns, image.rows, [&](const CellWindow& window) { return image.part(window); }, options);
}

void mirrorDescriptors(FeatureSet& set) {
    // A descriptor lies along its feature's orientation, across which the cells and directions change sides.
    constexpr size_t cells = 4, directions = 8, row = cells * directions;
    // Descriptors of another length aren't made of 4 rows of 4 cells with 8 directions and stay as
    // they are.
    if (set.descriptorLength != cells * row) return;
    for (auto first = set.descriptors.begin(); first != set.descriptors.end(); first += cells * row) {
        // Row 0, bytes 0 to 31, changes places with row 3, bytes 96 to 127, and then row 1 with
        // row 2.
        std::swap_ranges(first, first + row, first + 3 * row);
        std::swap_ranges(first + row, first + 2 * row, first + 2 * row);
        // Direction k becomes 8 - k, so 1 and 7 change places, while 0 and 4 lie on the axis and
        // stay. Mirroring twice restores the descriptor.
        for (auto cell = first; cell != first + cells * row; cell += directions)
            std::reverse(cell + 1, cell + directions);
    }
}

}  // namespace vexa
