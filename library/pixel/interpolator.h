// Bilinear interpolation and cubic convolution (Keys 1981). Whole lines of target pixels are computed as if all source
// pixels were valid; where some aren't, the pixel is computed again from the valid ones. Each kernel is instantiated in
// a file of its own, as compiling them takes long.
#pragma once

#include "pixel/resample.h"
#include "pixel/taps.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/sample_weights.h"

#include <cmath>

#pragma GCC diagnostic ignored "-Wpsabi"  // no vector leaves this file

namespace vexa {

// The kernels. Each is applied along the rows first, then across the results.
struct Bilinear {
    // The single weight is the share of the second tap: values 10 and 20 with a weight of 0.25
    // give 10 + 10 * 0.25 = 12.5.
    static constexpr int taps = 2, weights = 1;
    template<class Weight, class At> static auto mix(Weight w, At at) { return at(0) + (at(1) - at(0)) * w(0); }
};
struct Cubic {
    // Every position has four weights of its own. The table is held by reference, so it must
    // outlive each copy of the kernel, including the one in an Interpolator.
    static constexpr int taps = 4, weights = 4;
    const CubicWeights& table;
    template<class Weight, class At> static auto mix(Weight w, At at) {
        return w(0) * at(0) + w(1) * at(1) + w(2) * at(2) + w(3) * at(3);
    }
};

// The four channels of a colour are computed at once, as a vector.
using Four = double __attribute__((vector_size(4 * sizeof(double))));
// Reads four adjacent channels. They are copied by memcpy because a pixel needn't be aligned like
// a vector.
template<class T> Four fourOf(const T* channels) {
    typedef T Channels __attribute__((vector_size(4 * sizeof(T))));
    typedef int32_t Whole __attribute__((vector_size(4 * sizeof(int32_t))));
    if constexpr (std::is_same_v<T, uint8_t>) {
        // Widens each byte to 32 bits with one shuffle; compilers would take the bytes one by one.
        typedef uint8_t Bytes __attribute__((vector_size(16)));
        // Index 16 picks a zero from the second operand, so each byte becomes the lowest of its 32
        // bits, with three zeros above it. This relies on little-endian order.
        int32_t bits;
        std::memcpy(&bits, channels, sizeof bits);
        const Whole numbers =
            reinterpret_cast<Whole>(__builtin_shufflevector(reinterpret_cast<Bytes>(Whole{bits, 0, 0, 0}), Bytes{}, 0,
                                                            16, 16, 16, 1, 16, 16, 16, 2, 16, 16, 16, 3, 16, 16, 16));
        return __builtin_convertvector(numbers, Four);
    }
    Channels all;
    std::memcpy(&all, channels, sizeof all);
    // Narrow integers take the way over 32 bits, which hold all their values exactly.
    if constexpr (sizeof(T) < sizeof(int32_t))
        return __builtin_convertvector(__builtin_convertvector(all, Whole), Four);
    else return __builtin_convertvector(all, Four);
}

// A float result is held within the finite range, since a kernel with negative weights can
// overshoot its source pixels; a value beyond the largest float becomes that float, not infinity.
template<class T> T storedIn(double value) {
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_same_v<T, float>)
        return static_cast<float>(std::clamp<double>(value, Limits::lowest(), Limits::max()));
    else return pixelValue<T>(value);
}

// Computes one region from one plane. The buffers and the cached source rows are reused from line
// to line, so an object can't be shared between threads.
template<class T, class Kernel> class Interpolator {
public:
    Interpolator(const Plane& source, const Region& region, Kernel kernel, Gaps gaps)
        : plane_(source),
          source_(source.as<T>()),
          target_(region.target.as<T>()),
          region_(region),
          elements_(static_cast<size_t>(source_.elements)),
          kernel_(kernel),
          gaps_(gaps),
          allValid_(source.mask.allValid()) {
        if (!allValid_) findWholeSquares();
    }

    // Each line is first computed as a whole into `line`, and isWhole_ records which results
    // count. Those are copied to the target; the others are dropped and computed singly by
    // mixValidPixels.
    void run(SamplePlaces& places) {
        const auto columns = static_cast<size_t>(places.columns());
        // A source narrower or lower than the kernel holds no complete square. All of isWhole_
        // then stays 0, and every pixel goes to mixValidPixels.
        const bool fits = source_.width >= Kernel::taps && source_.height >= Kernel::taps;
        std::vector<T> line(columns * elements_);
        for (int32_t r = 0; r < places.rows(); ++r) {
            const SamplePlaces::Row rowPlaces = places.row(r);
            // Level rows keep the column taps of the first row. The rows cached by mixRows were
            // computed with these taps and would be wrong if x_ changed in between.
            if (r == 0 || !rowPlaces.level) x_.find(kernel_, rowPlaces.x, columns, source_.width);
            y_.find(kernel_, rowPlaces.y, rowPlaces.level ? 1 : columns, source_.height);
            isWhole_.assign(columns, 0);
            // A level row has a single y. If its source rows reach over the edge, no pixel of the
            // line can be whole and nothing is computed in advance.
            if (fits && rowPlaces.level && y_.areInside[0]) mixRows(line);
            if (fits && !rowPlaces.level) mixPixels(line);

            const size_t target = region_.index(0, r);
            splitRuns(
                isWhole_,
                [&](size_t c, size_t count) {
                    std::copy_n(line.data() + c * elements_, count * elements_,
                                target_.pixels + (target + c) * elements_);
                    target_.mask.fill(target + c, count, true);
                },
                [&](size_t c) {
                    // Where no place is found, the target pixel and its mask bit are left as they
                    // were.
                    Place place;
                    if (SamplePlaces::find(plane_, rowPlaces.x[c], rowPlaces.y[rowPlaces.level ? 0 : c], place))
                        mixValidPixels(place, target + c);
                });
        }
    }

private:
    // Interpolates at places in a regular grid. The columns are the same in every row, and a source row serves several
    // target rows: each source row is interpolated along the row only once.
    void mixRows(std::vector<T>& line) {
        // rows_ is a ring: a source row always goes to slot y % taps, so the adjacent rows needed
        // here never share one. With four taps and top = 5, rows 5 to 8 use slots 1, 2, 3 and 0;
        // when top moves on to 6, only row 9 is computed, in place of row 5.
        const int32_t top = y_.firstPixels[0];
        std::array<const double*, Kernel::taps> rows;
        for (int32_t y = top; y < top + Kernel::taps; ++y) {
            MixedRow& row = rows_[static_cast<size_t>(y % Kernel::taps)];
            if (row.y != y) mixAcross(y, row);
            rows[static_cast<size_t>(y - top)] = row.values.data();
        }
        std::array<double, Kernel::weights> weights;
        std::copy_n(y_.weights.begin(), weights.size(), weights.begin());
        vectorized([=, to = line.data(), count = line.size()] {
            for (size_t i = 0; i < count; ++i)
                to[i] = storedIn<T>(
                    Kernel::mix([&](size_t k) { return weights[k]; }, [&](size_t k) { return rows[k][i]; }));
        });
        // The rows are known to be inside, so only the columns decide, and after them the mask.
        isWhole_ = x_.areInside;
        if (allValid_) return;
        // The range covers the left ends of all squares that fit into the row: for a width of 10
        // and four taps, columns 0 to 6. If none of them is invalid, the test for each pixel is
        // skipped.
        const size_t begin = source_.index(0, top), end = begin + static_cast<size_t>(source_.width - Kernel::taps + 1);
        if (wholeSquares_.nextInvalid(begin, end) == end) return;
        for (size_t c = 0; c < isWhole_.size(); ++c)
            isWhole_[c] &= wholeSquares_.isValid(begin + static_cast<size_t>(x_.firstPixels[c]));
    }
    struct MixedRow {
        int32_t y = -1;
        std::vector<double> values;
    };
    // The source pixels of each result are first copied side by side, so that the arithmetic is vectorised.
    void mixAcross(int32_t y, MixedRow& row) {
        // Work goes in blocks of 256 results, which bounds the buffer whatever the length of the
        // line.
        constexpr size_t taps = Kernel::taps, maxCount = 256;
        row.y = y;
        row.values.resize(x_.firstPixels.size() * elements_);
        squares_.resize(std::max(squares_.size(), taps * maxCount * elements_));
        forElements([&](auto elements) {
            vectorized([=, from = source_.row(y), x = x_.firstPixels.data(), weights = x_.weights.data(),
                        near = squares_.data(), to = row.values.data(), columns = x_.firstPixels.size()] {
                for (size_t first = 0; first < columns; first += maxCount) {
                    const size_t count = std::min(maxCount, columns - first);
                    for (size_t c = 0; c < count; ++c) {
                        // Pixels are read for all columns, even those that aren't inside. The
                        // first pixel must therefore lie between 0 and width - taps in any case.
                        const T* pixel = from + static_cast<size_t>(x[first + c]) * elements;
                        std::memcpy(near + c * taps * elements, pixel, taps * elements * sizeof(T));
                    }
                    // Tap k of result c starts at (c * taps + k) * elements. With four taps and
                    // three elements, element 2 of tap 1 of result 2 is at 9 * 3 + 2 = 29.
                    for (size_t c = 0; c < count; ++c)
                        for (size_t e = 0; e < elements; ++e)
                            to[(first + c) * elements + e] = Kernel::mix(
                                [&](size_t k) { return weights[(first + c) * Kernel::weights + k]; },
                                [&](size_t k) { return static_cast<double>(near[(c * taps + k) * elements + e]); });
                }
            });
        });
    }

    // Interpolates at places that form no regular grid.
    void mixPixels(std::vector<T>& line) {
        if (elements_ == 4) mixColors(line);
        else mixSquares(line);
        isWhole_ = bothInside(x_, y_);
        // A pixel stays whole only if the square at its upper left tap is whole too. Without gaps
        // in the source there are no square bits, and the loop doesn't run.
        for (size_t c = 0; !allValid_ && c < isWhole_.size(); ++c)
            isWhole_[c] &= wholeSquares_.isValid(source_.index(x_.firstPixels[c], y_.firstPixels[c]));
    }

    void mixColors(std::vector<T>& line) {
        // The results are kept as doubles first and converted in a loop of their own, which is
        // simple enough to be vectorised.
        colors_.resize(line.size());
        vectorized([=, from = source_.pixels, width = static_cast<size_t>(source_.width), x = x_.firstPixels.data(),
                    y = y_.firstPixels.data(), xWeights = x_.weights.data(), yWeights = y_.weights.data(),
                    colors = colors_.data(), to = line.data(), columns = x_.firstPixels.size()] {
            for (size_t c = 0; c < columns; ++c) {
                const T* pixel = from + (static_cast<size_t>(y[c]) * width + static_cast<size_t>(x[c])) * 4;
                // Interpolates along one row of the square. The outer mix then treats these
                // results as its taps and weighs them with the y weights.
                const auto across = [&](size_t row) {
                    return Kernel::mix([&](size_t k) { return xWeights[c * Kernel::weights + k]; },
                                       [&](size_t k) { return fourOf(pixel + (row * width + k) * 4); });
                };
                const Four color = Kernel::mix([&](size_t k) { return yWeights[c * Kernel::weights + k]; }, across);
                std::memcpy(colors + c * 4, &color, sizeof color);
            }
            for (size_t i = 0; i < columns * 4; ++i) to[i] = storedIn<T>(colors[i]);
        });
    }

    // As in mixAcross, the source pixels are copied side by side first, here in squares.
    void mixSquares(std::vector<T>& line) {
        // The buffer holds the first rows of all squares, then all second rows, and so on, each
        // group with room for 128 squares. With four taps and one element, row 2 of square 3
        // begins at (2 * 128 + 3) * 4 = 1036.
        constexpr size_t taps = Kernel::taps, maxCount = 128;
        squares_.resize(taps * taps * maxCount * elements_);
        forElements([&](auto elements) {
            vectorized([=, from = source_.pixels, width = static_cast<size_t>(source_.width), x = x_.firstPixels.data(),
                        y = y_.firstPixels.data(), xWeights = x_.weights.data(), yWeights = y_.weights.data(),
                        squares = squares_.data(), to = line.data(), columns = x_.firstPixels.size()] {
                for (size_t first = 0; first < columns; first += maxCount) {
                    const size_t count = std::min(maxCount, columns - first);
                    for (size_t c = 0; c < count; ++c) {
                        const T* pixel =
                            from +
                            (static_cast<size_t>(y[first + c]) * width + static_cast<size_t>(x[first + c])) * elements;
                        for (size_t row = 0; row < taps; ++row)
                            std::memcpy(squares + (row * maxCount + c) * taps * elements,
                                        pixel + row * width * elements, taps * elements * sizeof(T));
                    }
                    for (size_t c = 0; c < count; ++c)
                        for (size_t e = 0; e < elements; ++e) {
                            const auto across = [&](size_t row) {
                                const T* pixels = squares + (row * maxCount + c) * taps * elements + e;
                                return Kernel::mix(
                                    [&](size_t k) { return xWeights[(first + c) * Kernel::weights + k]; },
                                    [&](size_t k) { return static_cast<double>(pixels[k * elements]); });
                            };
                            to[(first + c) * elements + e] = storedIn<T>(Kernel::mix(
                                [&](size_t k) { return yWeights[(first + c) * Kernel::weights + k]; }, across));
                        }
                }
            });
        });
    }

    // Weighs the valid pixels among the four neighbours by their distance.
    void mixValidPixels(const Place& p, size_t target) const {
        // With Gaps::filled, a square with a single valid pixel already counts as whole, so what
        // arrives here is left alone. Otherwise the source pixel at the place itself must be
        // valid, or the target stays without a value.
        if (gaps_ == Gaps::filled || !source_.isValid(p.x, p.y)) return;
        double weights[4];
        const T* pixels[4];
        int count = 0;
        double share = 0;
        for (int32_t dy = 0; dy < 2; ++dy)
            for (int32_t dx = 0; dx < 2; ++dx) {
                // Neighbours beyond the edge are treated like invalid ones.
                const int32_t x = p.x0 + dx, y = p.y0 + dy;
                if (x < 0 || y < 0 || x >= source_.width || y >= source_.height || !source_.isValid(x, y)) continue;
                pixels[count] = &source_.at(x, y);
                // For dx = 0.25 and dy = 0.5 the weights are 0.375, 0.125, 0.375 and 0.125. If the
                // last neighbour is missing, share is 0.875, and dividing by it brings the
                // remaining weights back to a sum of 1.
                share += weights[count++] = (dx ? p.dx : 1 - p.dx) * (dy ? p.dy : 1 - p.dy);
            }
        // Gaps::keep gives no value next to a gap. Gaps::nearest takes the source pixel at the
        // place unchanged, as a single pixel with weight 1.
        if (count < 4 && gaps_ == Gaps::keep) return;
        if (count < 4 && gaps_ == Gaps::nearest) {
            pixels[0] = &source_.at(p.x, p.y);
            share = weights[0] = count = 1;
        }
        for (size_t e = 0; e < elements_; ++e) {
            const auto valueAt = [&](size_t k) { return static_cast<double>(pixels[k][e]); };
            double value = 0;
            // With all four present, pixels are in row order, so 2 * row + k finds them. This
            // happens for the cubic kernel too: its larger square may have a gap while the four
            // inner pixels are valid. The result is then bilinear.
            if (count == 4) {
                const auto across = [&](size_t row) {
                    return Bilinear::mix([&](size_t) { return p.dx; }, [&](size_t k) { return valueAt(2 * row + k); });
                };
                value = Bilinear::mix([&](size_t) { return p.dy; }, across);
            } else {
                for (int k = 0; k < count; ++k) value += weights[k] * valueAt(static_cast<size_t>(k));
                value /= share;
            }
            target_.pixels[target * elements_ + e] = storedIn<T>(value);
        }
        target_.mask.set(target);
    }

    // Sets a bit for each source pixel: whether all pixels of the square that begins there are valid.
    void findWholeSquares() {
        // squareBits_ has room for two masks: the result and a shifted copy of it. Gaps::filled
        // asks for any valid pixel in the square instead of all of them.
        const size_t count = source_.size(), width = static_cast<size_t>(source_.width);
        squareBits_.resize(2 * BitMask::bytesFor(count));
        wholeSquares_ = BitMask(squareBits_.data(), count);
        const BitMask shiftedMask(squareBits_.data() + BitMask::bytesFor(count), count);
        wholeSquares_.copy(0, source_.mask, 0, count);
        // Doubles the length covered, first along the rows, then down the columns. For four taps,
        // a shift by 1 makes each bit stand for two pixels and a shift by 2 for four; then the
        // same follows with one and two rows. This needs a number of taps that is a power of two.
        // Near the right edge, bits mix with the beginning of the next row, but no square that
        // fits begins there.
        for (const size_t step : {size_t{1}, width})
            for (size_t by = step; by < step * Kernel::taps && by < count; by *= 2) {
                shiftedMask.copy(0, wholeSquares_, by, count - by);
                // Nothing can be shifted in from behind the last pixel, so these bits are cleared.
                shiftedMask.fill(count - by, by, false);
                if (gaps_ == Gaps::filled) wholeSquares_.add(shiftedMask);
                else wholeSquares_.keepCommon(shiftedMask);
            }
    }

    // Passes the number of elements as a constant for single values and colours, so that loops over it are unrolled.
    template<class Work> void forElements(Work work) const {
        if (elements_ == 1) work(std::integral_constant<size_t, 1>());
        else if (elements_ == 4) work(std::integral_constant<size_t, 4>());
        else work(elements_);
    }

    const Plane& plane_;
    // Must be declared before elements_, which is initialised from it.
    const PlaneView<T> source_, target_;
    const Region& region_;
    const size_t elements_;
    const Kernel kernel_;
    const Gaps gaps_;
    const bool allValid_;
    // wholeSquares_ points into this buffer, which mustn't be resized after findWholeSquares.
    std::vector<uint8_t> squareBits_;
    BitMask wholeSquares_;
    Taps x_, y_;
    std::vector<uint8_t> isWhole_;  // for each pixel of the target line: whether all its source pixels are valid
    std::array<MixedRow, Kernel::taps> rows_;
    // Shared by mixAcross and mixSquares, each of which fills it anew for every block.
    std::vector<T> squares_;      // the source pixels around some positions
    std::vector<double> colors_;  // of a target line, before rounding
};

// The pixel type is taken from the source, and the target is viewed with the same type, so both
// planes must agree in it.
template<class Kernel>
void interpolate(const Plane& source, const Region& region, SamplePlaces& places, Kernel kernel, Gaps gaps) {
    visitPlane(source, [&](auto view) {
        Interpolator<typename decltype(view)::Value, Kernel>(source, region, kernel, gaps).run(places);
    });
}

}  // namespace vexa
