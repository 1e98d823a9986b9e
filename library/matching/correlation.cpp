/*
 * Scores how well a small pattern matches the places of an image by normalised cross-correlation,
 * and finds chips with these scores. scoreRow gathers sums for a run of neighbouring positions,
 * and scoreOf turns them into scores. searchWithin applies this to the positions inside a rotated
 * rectangle, peaksOf thins the result out to the best separate spots, and search repeats both from
 * the smallest overview up to the full image. The chip searches report the middle of the pattern,
 * whereas scoreRow and findPattern work with its upper left corner.
 */
#include "matching/correlation.h"

#include "platform/raster_core/vectorized.h"

#include <algorithm>

namespace vexa {
namespace {

// The pattern is thus 2 * 5 + 1 = 11 pixels wide and high, 121 in all. peaksOf keeps its spots
// apart by the same distance, and search refines within it.
constexpr int32_t half = 5;  // half the width of the pattern that is searched for, the middle of a chip
// searchWithin lists positions above the first limit, and peaksOf accepts those above the second.
// Both comparisons are strict, so a score of exactly 0.6 is no peak.
constexpr double possible = 0.5, certain = 0.6;
// A pattern counts as plain, such as the middle of a painted cross, if it has less than this share of the contrast in
// its smallest overview.
constexpr double plainContrastShare = 0.15;
constexpr int lanes = 8;

// Number types of the score: for a single position of the pattern, and for `lanes` neighbouring positions at once.
struct One {
    using Pixel = float;
    using Number = double;
};
// Both vectors have eight lanes, so that each float converts to the double in the same lane.
struct Many {
    using Pixel = VectorOf<float, sizeof(float) * lanes>::type;
    using Number = VectorOf<double, sizeof(double) * lanes>::type;
};

// An image whose holes are filled with 0, and a mask that is 1 where there is a pixel. An image without holes is used
// as it is.
struct Searched {
    GrayImage filledPixels, validity;
    // Refers to filledPixels or to the caller's image, which must then outlive this object. A copy
    // would still refer to what the first object refers to.
    const GrayImage& pixels;

    explicit Searched(const GrayImage& image) : pixels(hasHoles(image) ? filledPixels : image) {
        // The same address means that there are no holes. validity then stays empty, which tells
        // scoreRow to pass no mask.
        if (&pixels == &image) return;
        filledPixels = validity = image;
        for (float& value : validity.pixels) value = value == value ? 1 : 0;
        for (float& value : filledPixels.pixels) value = value == value ? value : 0;
    }
    static bool hasHoles(const GrayImage& image) {
        int32_t holes = 0;
        for (const float value : image.pixels) holes |= value != value;
        return holes;
    }
};

// The sums of the normalised cross-correlation, over the pixels that both pieces have.
template<class Places> struct Sums {
    using Pixel = typename Places::Pixel;
    using Number = typename Places::Number;
    // The pattern's values go into a and aa, the image's into b and bb, the products into ab. With
    // Many, lane k belongs to the position k pixels further right.
    Number count{}, a{}, aa{}, b{}, bb{}, ab{};

    // `there` is null for an image without holes, which halves the time.
    void add(const float* pattern, int32_t columns, int32_t rows, const float* image, const float* there,
             size_t stride) {
        if (there) addAll<true>(pattern, columns, rows, image, there, stride);
        else addAll<false>(pattern, columns, rows, image, there, stride);
    }

private:
    template<bool holes>
    void addAll(const float* pattern, int32_t columns, int32_t rows, const float* image, const float* validity,
                size_t stride) {
        // Over an image without holes the pattern's sums are the same at each position, so plain
        // numbers serve all lanes and are added once at the end.
        double pixels = 0, sum = 0, squares = 0;
        for (int32_t y = 0; y < rows; ++y, pattern += columns, image += stride)
            for (int32_t x = 0; x < columns; ++x) {
                const double value = pattern[x];
                if (value != value) continue;
                Number other, counts;
                widen(image + x, other);
                // A hole in the image was filled with 0 and adds nothing to these three sums. The
                // pattern's own sums need the mask below, or values without a partner would count.
                b += other;
                bb += other * other;
                ab += other * value;
                if constexpr (holes) {
                    // Unlike `image`, `validity` doesn't move on with the rows, so the row is part
                    // of the index.
                    widen(validity + static_cast<size_t>(y) * stride + x, counts);
                    count += counts;
                    a += counts * value;
                    aa += counts * (value * value);
                } else pixels += 1, sum += value, squares += value * value;
            }
        if constexpr (!holes) {
            count += pixels;
            a += sum;
            aa += squares;
        }
    }
    static void widen(const float* from, Number& to) {
        if constexpr (std::is_same_v<Places, One>) to = *from;
        else to = __builtin_convertvector(*reinterpret_cast<const Pixel*>(from), Number);
    }
};

// Needs nothing but the sums. At least half of the pattern's pixels must have a partner: of 121,
// 61 are enough and 60 are not. For a pattern with pixels this also keeps a count of 0 away from
// the divisions.
double scoreOf(double count, double a, double aa, double b, double bb, double ab, size_t pixels) {
    if (count * 2 < static_cast<double>(pixels)) return 0;
    // Rounding errors give flat pieces a tiny variance.
    const double spreadA = aa - a * a / count, spreadB = bb - b * b / count;
    // The limits are relative to the sums of squares, so they suit any range of values: 121 pixels
    // of 100 give 1210000 and a limit of 0.00000121. The negated form also gives NaN a score of 0.
    if (!(spreadA > aa * 1e-12 && spreadB > bb * 1e-12)) return 0;
    return std::clamp((ab - a * b / count) / std::sqrt(spreadA * spreadB), -1.0, 1.0);
}

// Writes `count` scores, for the pattern's upper left corner at `column` and at the places to the
// right of it. The caller sees to it that the pattern lies inside the image at each of them.
void scoreRow(const GrayImage& pattern, const Searched& image, int32_t column, int32_t row, int32_t count,
              double* scores) {
    vectorized([=, a = pattern.pixels.data(), columns = pattern.columns, rows = pattern.rows,
                b = image.pixels.row(row) + column, stride = static_cast<size_t>(image.pixels.columns),
                there = image.validity.pixels.empty() ? nullptr : image.validity.row(row) + column] {
        const size_t pixels = static_cast<size_t>(columns) * static_cast<size_t>(rows);
        if (count < lanes) {
            for (int32_t i = 0; i < count; ++i) {
                Sums<One> s;
                s.add(a, columns, rows, b + i, there ? there + i : nullptr, stride);
                scores[i] = scoreOf(s.count, s.a, s.aa, s.b, s.bb, s.ab, pixels);
            }
            return;
        }
        for (int32_t next = 0; next < count; next += lanes) {
            // With 11 positions the vectors start at 0 and at min(8, 3) = 3, and positions 3 to 7
            // are written twice. Fewer than eight positions would make the start negative, hence
            // the branch above.
            const int32_t i = std::min(next, count - lanes);  // the last vector overlaps the one before it
            Sums<Many> s;
            s.add(a, columns, rows, b + i, there ? there + i : nullptr, stride);
            for (int k = 0; k < lanes; ++k)
                scores[i + k] = scoreOf(s.count[k], s.a[k], s.aa[k], s.b[k], s.bb[k], s.ab[k], pixels);
        }
    });
}

// The best spots with a score above `certain`. Spots within `half` pixels of a better one are dropped.
std::vector<Spot> peaksOf(std::vector<Spot> spots, size_t most) {
    std::vector<Spot> peaks;
    while (peaks.size() < most && !spots.empty()) {
        const Spot best = *std::max_element(spots.begin(), spots.end(),
                                            [](const Spot& a, const Spot& b) { return a.correlation < b.correlation; });
        if (!(best.correlation > certain)) break;
        peaks.push_back(best);
        // The best spot goes too, as its distance is 0, so the list shrinks in each round. A peak
        // at column 40 clears columns 35 to 45 in the rows near it, while column 46 can still hold
        // another peak.
        std::erase_if(spots, [&](const Spot& spot) {
            return std::abs(spot.column - best.column) <= half && std::abs(spot.row - best.row) <= half;
        });
    }
    return peaks;
}

GrayImage middleOf(const GrayImage& chip, int32_t column, int32_t row) {
    return chip.part({column - half, row - half, 2 * half + 1, 2 * half + 1});
}

bool fits(const GrayImage& pattern, const GrayImage& image) {
    return pattern.columns > 0 && pattern.rows > 0 && pattern.columns <= image.columns && pattern.rows <= image.rows;
}

// The area that is searched: a rectangle around a place, rotated into a direction.
struct SearchArea {
    Coord middle, direction{1, 0};
    int32_t halfLength = 0, halfWidth = 0;
};

std::vector<Spot> searchWithin(const GrayImage& pattern, const GrayImage& image, const SearchArea& area) {
    std::vector<Spot> spots;
    if (!fits(pattern, image)) return spots;
    const auto [c, s] = area.direction;
    std::vector<double> scores(static_cast<size_t>(image.columns));
    // Has to come before the calls of cut, because converting NaN to an integer is undefined.
    if (!std::isfinite(area.middle.x + area.middle.y)) return spots;
    const Searched searchedImage(image);
    const double reach = std::hypot(area.halfLength, area.halfWidth) + 1;
    const auto cut = [&](double at, int32_t count) {
        // Keeps the 11 pixels of the pattern inside the image: in 100 columns its middle runs from
        // 5 to 94, as the upper bound of 95 is exclusive.
        return static_cast<int32_t>(std::clamp<double>(at, half, std::max(count - half, half)));
    };
    const int32_t left = cut(area.middle.x - reach, image.columns), right = cut(area.middle.x + reach, image.columns);
    for (int32_t y = cut(area.middle.y - reach, image.rows); y < cut(area.middle.y + reach, image.rows); ++y) {
        const auto isInside = [&](int32_t x) {
            // Rows count downwards but the direction's y points up, so this difference is turned
            // round. The extra half pixel below keeps the pixels nearest to the line even when
            // halfWidth is 0.
            const double dx = x - area.middle.x, dy = area.middle.y - y;
            return std::abs(dx * c + dy * s) <= area.halfLength + 0.5 &&
                   std::abs(dy * c - dx * s) <= area.halfWidth + 0.5;
        };
        // A row cuts a rectangle in one unbroken run, so trimming both ends finds all of it.
        int32_t first = left, end = right;
        while (first < end && !isInside(first)) ++first;
        while (end > first && !isInside(end - 1)) --end;
        if (first == end) continue;
        // x and y are the pattern's middle, but scoreRow expects its corner.
        scoreRow(pattern, searchedImage, first - half, y - half, end - first, scores.data());
        for (int32_t x = first; x < end; ++x)
            if (const double score = scores[static_cast<size_t>(x - first)]; score > possible)
                spots.push_back({static_cast<double>(x), static_cast<double>(y), score});
    }
    return spots;
}

// Searches from coarse to fine, from the smallest overviews of both images to the images themselves. `line` is null
// when the whole image is searched.
std::vector<Spot> search(const GrayImage& chip, const GrayImage& image, const SearchArea* line, size_t maxCount) {
    const int32_t chipSide = std::min(chip.columns, chip.rows), side = std::min(image.columns, image.rows);
    if (chipSide <= 2 * half) return {};
    // A chip of 44 pixels halves to 22 and then 11, just the width of the pattern. An image of 640
    // by 600 gets two overviews with a chip of 60, but one with a chip of 30.
    const int shrunk = side > 500 && chipSide >= 44 ? 2 : side > 125 && chipSide >= 22 ? 1 : 0;

    struct Step {
        GrayImage image, pattern;
        int32_t column, row;  // the chip's middle at this level
    };
    std::vector<Step> steps{{image, middleOf(chip, chip.columns / 2, chip.rows / 2), chip.columns / 2, chip.rows / 2}};
    GrayImage smaller = chip;
    for (int i = 0; i < shrunk; ++i) {
        smaller = Downsample2x(smaller);
        // The inverse of 2x + 1, rounded down: 30 becomes 14, which lies at 29 in the finer image.
        // The way back below allows for that difference.
        const int32_t column = (steps.back().column - 1) / 2, row = (steps.back().row - 1) / 2;
        steps.push_back({Downsample2x(steps.back().image), middleOf(smaller, column, row), column, row});
    }

    const GrayImage& smallestImage = steps.back().image;
    const auto diagonal = static_cast<int32_t>(std::hypot(smallestImage.columns, smallestImage.rows));
    SearchArea area{{smallestImage.columns / 2.0, smallestImage.rows / 2.0}, {1, 0}, diagonal, diagonal};
    if (line) {
        // The strip reaches 5, 4 or 3 overview pixels to each side, which is 5, 8 or 12 pixels of
        // the full image.
        area = {line->middle, line->direction, diagonal / 2, 5 - shrunk};
        for (int i = 0; i < shrunk; ++i) area.middle = {(area.middle.x - 1) / 2, (area.middle.y - 1) / 2};
    }
    std::vector<Spot> spots = peaksOf(searchWithin(steps.back().pattern, smallestImage, area), maxCount);

    const double least = plainContrastShare * spreadOf(steps.back().pattern);
    // Each round carries the spots one level finer and then drops the smallest step, so
    // smallestImage is no longer valid after the first round.
    for (; steps.size() > 1; steps.pop_back()) {
        const Step &here = steps.back(), &finerStep = steps[steps.size() - 2];
        const bool isPlain = spreadOf(finerStep.pattern) < least;
        std::vector<Spot> refinedSpots;
        for (const Spot& spot : spots) {
            // Doubles the offset from the chip's middle and adds the finer middle. For a chip of
            // 60 the middles are 14 and 30, so a spot at 22 leads to 2 * 8 + 30 = 46, and the
            // search below can still shift it by a few pixels.
            const Coord there{2 * (spot.column - here.column) + finerStep.column,
                              2 * (spot.row - here.row) + finerStep.row};
            if (isPlain) {
                refinedSpots.push_back({there.x, there.y, spot.correlation});
                continue;
            }
            const SearchArea around{there, area.direction, half, half};
            const auto nearest = peaksOf(searchWithin(finerStep.pattern, finerStep.image, around), 1);
            // Nothing is added when no place nearby scores above 0.6, which drops the spot.
            refinedSpots.insert(refinedSpots.end(), nearest.begin(), nearest.end());
        }
        // Several coarse spots can end at one place; this merges them and puts the best first
        // again.
        spots = peaksOf(std::move(refinedSpots), maxCount);
    }
    return spots;
}

}  // namespace

double spreadOf(const GrayImage& piece) {
    double count = 0, sum = 0, squares = 0;
    for (const double value : piece.pixels)
        if (value == value) {
            ++count;
            sum += value;
            squares += value * value;
        }
    // Rounding can push the variance of a flat piece just below 0, where the root would be NaN.
    return count > 0 ? std::sqrt(std::max(squares / count - sum / count * (sum / count), 0.0)) : 0;
}

double correlation(const GrayImage& a, const GrayImage& b) {
    if (a.columns != b.columns || a.rows != b.rows || a.pixels.empty()) return 0;
    double score = 0;
    scoreRow(a, Searched(b), 0, 0, 1, &score);
    return score;
}

GrayImage correlations(const GrayImage& pattern, const GrayImage& image) {
    if (!fits(pattern, image)) return {};
    const Searched searched(image);
    GrayImage scoreImage(image.columns - pattern.columns + 1, image.rows - pattern.rows + 1);
    std::vector<double> scores(static_cast<size_t>(scoreImage.columns));
    for (int32_t y = 0; y < scoreImage.rows; ++y) {
        scoreRow(pattern, searched, 0, y, scoreImage.columns, scores.data());
        std::transform(scores.begin(), scores.end(), scoreImage.row(y), [](double s) { return static_cast<float>(s); });
    }
    return scoreImage;
}

Spot findPattern(const GrayImage& pattern, const GrayImage& image) {
    const GrayImage scores = correlations(pattern, image);
    if (scores.pixels.empty()) return {0, 0, -1};
    const auto best = std::max_element(scores.pixels.begin(), scores.pixels.end());
    // In scores 26 columns wide, place 217 is column 217 % 26 = 9 and row 217 / 26 = 8. Of equal
    // scores the first wins.
    const auto place = best - scores.pixels.begin();
    return {static_cast<double>(place % scores.columns), static_cast<double>(place / scores.columns), *best};
}

std::vector<Spot> SearchChipGlobal(const GrayImage& chip, const GrayImage& image, size_t most) {
    return search(chip, image, nullptr, most);
}

std::vector<Spot> SearchAlongDirection(const GrayImage& chip, const GrayImage& image, Coord estimate, Coord direction,
                                       size_t most) {
    // The lengths stay 0, as search takes just the middle and the direction from here.
    const SearchArea line{estimate, direction};
    return search(chip, image, &line, most);
}

std::vector<Spot> SearchAlongDirectionLocal(const GrayImage& chip, const GrayImage& image, Coord estimate,
                                            Coord direction, size_t most, int32_t along, int32_t across) {
    if (std::min(chip.columns, chip.rows) <= 2 * half) return {};
    return peaksOf(
        searchWithin(middleOf(chip, chip.columns / 2, chip.rows / 2), image, {estimate, direction, along, across}),
        most);
}

GrayImage Downsample2x(const GrayImage& image) {
    GrayImage smallImage(image.columns / 2, image.rows / 2);
    for (int32_t y = 0; y < smallImage.rows; ++y)
        for (int32_t x = 0; x < smallImage.columns; ++x) {
            float sum = 0, weights = 0;
            for (int32_t r = 0; r < 3; ++r)
                for (int32_t c = 0; c < 3; ++c) {
                    // The kernel starts at 2x, which puts its middle at 2x + 1. With 10 columns, x
                    // = 4 asks for columns 8, 9 and 10, the last one just outside.
                    const float value = image.valueAt(2 * x + c, 2 * y + r),
                                weight = (r == 1 ? 2.0f : 1) * (c == 1 ? 2.0f : 1);
                    if (std::isnan(value)) continue;
                    sum += value * weight;
                    weights += weight;
                }
            // Dividing by the weights that were found, 16 when none is missing, keeps the
            // brightness right beside a hole.
            smallImage.row(y)[x] = weights > 0 ? sum / weights : GrayImage::hole;
        }
    return smallImage;
}

}  // namespace vexa
