/*
 * Makes the pixels of a target region from source pixels at given places: by copying the nearest
 * one, by mixing 2 x 2 or 4 x 4 of them, or by taking the most frequent value in a window.
 * resample() picks the method; a target pixel's flag is set where there is a result and otherwise
 * stays as it was. For mixing, Taps turns positions into pixel indexes and fractions, whole lines
 * are computed from them, and splitRuns separates what can be copied from such a line from what
 * has to be made singly. In a level row all columns have the same y, which lets source rows mixed
 * sideways serve again.
 */
#include "pixel/resample.h"

#include "platform/raster_core/convert.h"
#include "platform/raster_core/vectorized.h"

#include <cmath>
#include <cstring>

namespace vexa {

// The weight of a pixel at this distance: 1 at distance 0, and 0 at 1 and from 2 on, so that a
// position on a pixel's centre gives just that pixel. The part between 1 and 2 has the sign of a.
// With a = -1, distance 0.5 gives 0.625 and 1.5 gives -0.125; halfway between two pixels the four
// weights -0.125, 0.625, 0.625 and -0.125 add up to 1.
double CubicKernel(double distance, double a) {
    const double d = std::abs(distance);
    if (d <= 1) return ((a + 2) * d - (a + 3)) * d * d + 1;
    if (d < 2) return ((a * d - 5 * a) * d + 8 * a) * d - 4 * a;
    return 0;
}

CubicWeights::CubicWeights(double a) : a_(a) {
    double way = 0;
    // Each row holds the weights of four neighbours in order, for a position that lies `way` past
    // the centre of the second; hence the distances way + 1, way, 1 - way and 2 - way. The first
    // row leaves just the second pixel.
    for (auto& row : rows_) {
        row = {CubicKernel(way + 1, a), CubicKernel(way, a), CubicKernel(1 - way, a), CubicKernel(2 - way, a)};
        way += 1.0 / steps;
    }
}

namespace {

// The two ways to mix pixels. Each goes along the rows first, and then over the results of the rows.
struct Bilinear {
    static constexpr int taps = 2;
    double way(double between) const { return between; }
    template<class At>
    static double mix(double way, At at) {
        return at(0) + (at(1) - at(0)) * way;
    }
};
// Copies of this kernel share the table by reference, so the weights must outlive the resampling.
struct Cubic {
    static constexpr int taps = 4;
    const CubicWeights& weights;
    std::array<double, 4> way(double between) const {
        const double* w = weights.at(between);
        return {w[0], w[1], w[2], w[3]};
    }
    template<class At>
    static double mix(const std::array<double, 4>& w, At at) {
        return w[0] * at(0) + w[1] * at(1) + w[2] * at(2) + w[3] * at(3);
    }
};

template<class T>
T storedIn(double value) {
    using Limits = std::numeric_limits<T>;
    // Casting a double beyond the range of float is undefined, so the value is held to the finite
    // range first. Infinity becomes the largest float; NaN passes through.
    if constexpr (std::is_same_v<T, float>) return static_cast<float>(std::clamp<double>(value, Limits::lowest(), Limits::max()));
    else return stored<T>(value);
}

// Where the pixels that make a value lie along one side of the source, for a line of positions.
struct Taps {
    std::vector<int32_t> first;   // of them; moved inside where they aren't
    std::vector<double> between;  // how far the position is from the centre before it to the next
    std::vector<uint8_t> inside;  // whether all of them are

    // Pixel centres lie at half numbers. For position 3.2 and 2 taps, the pixel is 3 and its
    // centre 3.5 lies behind the position, so the pair begins at 2 and `between` is 3.2 - 2.5 =
    // 0.7. With 4 taps the same position begins at 1 and uses the pixels 1 to 4.
    template<int taps>
    void find(const double* positions, size_t count, int32_t size) {
        first.resize(count), between.resize(count), inside.resize(count);
        // The pointers are taken after the resizing, which may move the memory.
        vectorized([=, first = first.data(), between = between.data(), inside = inside.data()] {
            for (size_t i = 0; i < count; ++i) {
                // Written so that NaN fails the comparison as well and becomes 0. Negative and too
                // large positions also end at 0, which keeps the cast to an integer defined; the
                // comparison with the original position below then marks them as not inside.
                double held = positions[i] > 0 ? positions[i] : 0;
                held = held < size ? held : 0;
                const auto pixel = static_cast<int32_t>(held);
                const double way = held - (pixel + 0.5);
                const int32_t left = way < 0 ? 1 : 0;
                const int32_t begin = taps == 1 ? pixel : pixel - left - (taps / 2 - 1);
                // Held within the source even for places that aren't inside, because the loops
                // that mix read there for all columns and only afterwards drop the results. Where
                // the side is shorter than taps, this gives 0 and may still count as inside, so
                // callers check the size themselves.
                first[i] = std::max(std::min(begin, size - taps), 0);
                between[i] = way + left;
                inside[i] = (held == positions[i] ? 1 : 0) & (first[i] == begin ? 1 : 0);
            }
        });
    }
};

// run(index, length) for flags in a row that are set, one(index) for each that isn't.
template<class Run, class One>
void splitRuns(const std::vector<uint8_t>& flags, Run run, One one) {
    const uint8_t *const begin = flags.data(), *const end = begin + flags.size();
    for (const uint8_t* at = begin; at < end;) {
        // The flags 1 1 0 0 1 give run(0, 2), one(2), one(3) and run(4, 1).
        const void* found = std::memchr(at, 0, static_cast<size_t>(end - at));
        const auto* stop = found ? static_cast<const uint8_t*>(found) : end;
        if (stop > at) run(static_cast<size_t>(at - begin), static_cast<size_t>(stop - at));
        for (at = stop; at < end && !*at; ++at) one(static_cast<size_t>(at - begin));
    }
}

// Whole lines of target pixels are made as if all source pixels were there; where some aren't, the pixel is made anew out of
// those that are.
template<class T, class Kernel>
class Interpolator {
public:
    // Source and region are kept by reference and must outlive the object. The masks of whole
    // squares are only made when a source pixel is missing; with allValid_ set, squares_ stays
    // empty and must not be asked.
    Interpolator(const Plane& source, const Region& region, Kernel kernel, bool onlyWhole)
        : plane_(source), source_(source.as<T>()), target_(region.target.as<T>()), region_(region),
          elements_(static_cast<size_t>(source_.elements)), kernel_(kernel), onlyWhole_(onlyWhole), allValid_(source.valid.allValid()) {
        if (!allValid_) findWholeSquares();
    }

    void run(SamplePlaces& places) {
        const auto columns = static_cast<size_t>(places.columns());
        // A source with fewer pixels than taps along a side has no whole square. Nothing is mixed
        // by line then, and each pixel goes to mixThoseThere.
        const bool fits = source_.width >= Kernel::taps && source_.height >= Kernel::taps;
        std::vector<T> line(columns * elements_);
        for (int32_t r = 0; r < places.rows(); ++r) {
            const SamplePlaces::Row at = places.row(r);
            // Level rows keep the columns found for the first row. The rows cached in rows_ depend
            // on this too: their values belong to the places in x_.
            if (r == 0 || !at.level) x_.template find<Kernel::taps>(at.x, columns, source_.width);
            y_.template find<Kernel::taps>(at.y, at.level ? 1 : columns, source_.height);
            // With all flags at 0, a row that isn't mixed below is made pixel by pixel.
            whole_.assign(columns, 0);
            if (fits && at.level && y_.inside[0]) mixRows(line);
            if (fits && !at.level) mixSquares(line);

            const size_t target = region_.index(0, r);
            splitRuns(whole_,
                [&](size_t c, size_t count) {
                    std::copy_n(line.data() + c * elements_, count * elements_, target_.pixels + (target + c) * elements_);
                    target_.valid.fill(target + c, count, true);
                },
                [&](size_t c) {
                    Place place;
                    // A place that can't be found leaves its target pixel as it is.
                    if (SamplePlaces::find(plane_, at.x[c], at.y[at.level ? 0 : c], place)) mixThoseThere(place, target + c);
                });
        }
    }

private:
    // Columns share their place in every row, and source rows serve several target rows: each is mixed once, along the row.
    void mixRows(std::vector<T>& line) {
        const int32_t top = y_.first[0];
        std::array<const double*, Kernel::taps> rows;
        for (int32_t y = top; y < top + Kernel::taps; ++y) {
            // Neighbouring source rows fall into different slots, so a step down replaces only
            // what is no longer needed. With 4 taps, rows 5 to 8 lie in the slots 1, 2, 3 and 0;
            // going on to rows 6 to 9 mixes only row 9, in place of row 5. The initial y of -1
            // matches no row.
            MixedRow& row = rows_[static_cast<size_t>(y % Kernel::taps)];
            if (row.y != y) mixAcross(y, row);
            rows[static_cast<size_t>(y - top)] = row.values.data();
        }
        vectorized([rows, way = kernel_.way(y_.between[0]), to = line.data(), count = line.size()] {
            for (size_t i = 0; i < count; ++i) to[i] = storedIn<T>(Kernel::mix(way, [&](size_t k) { return rows[k][i]; }));
        });
        whole_ = x_.inside;
        if (allValid_) return;
        const size_t begin = source_.index(0, top);
        // In a row of 10 pixels with 4 taps, 7 squares can begin. If the next one that isn't whole
        // comes after these, the test of each column can be left out.
        if (squares_.nextInvalid(begin) >= begin + static_cast<size_t>(source_.width - Kernel::taps + 1)) return;
        for (size_t c = 0; c < whole_.size(); ++c) whole_[c] &= squares_.isValid(begin + static_cast<size_t>(x_.first[c]));
    }
    struct MixedRow {
        int32_t y = -1;
        std::vector<double> values;
    };
    // The results stay doubles, so that rounding happens only once, after the rows are mixed with
    // each other.
    void mixAcross(int32_t y, MixedRow& row) {
        row.y = y;
        row.values.resize(x_.first.size() * elements_);
        forElements([&](auto elements) {
            vectorized([=, kernel = kernel_, from = source_.row(y), first = x_.first.data(), between = x_.between.data(),
                        to = row.values.data(), columns = x_.first.size()] {
                for (size_t c = 0; c < columns; ++c) {
                    const auto way = kernel.way(between[c]);
                    const T* pixel = from + static_cast<size_t>(first[c]) * elements;
                    for (size_t e = 0; e < elements; ++e)
                        to[c * elements + e] = Kernel::mix(way, [&](size_t k) { return static_cast<double>(pixel[k * elements + e]); });
                }
            });
        });
    }

    // For rows that aren't level, each column has its own y and nothing can be reused: every pixel
    // mixes its full square, first along the rows and then down. Places that aren't inside are
    // computed as well, from the indexes that Taps moved into the source, and are dropped by the
    // flags set afterwards.
    void mixSquares(std::vector<T>& line) {
        forElements([&](auto elements) {
            vectorized([=, kernel = kernel_, from = source_.pixels, width = static_cast<size_t>(source_.width), x = x_.first.data(),
                        y = y_.first.data(), xWay = x_.between.data(), yWay = y_.between.data(), to = line.data(), columns = x_.first.size()] {
                for (size_t c = 0; c < columns; ++c) {
                    const auto across = kernel.way(xWay[c]), down = kernel.way(yWay[c]);
                    const T* pixel = from + (static_cast<size_t>(y[c]) * width + static_cast<size_t>(x[c])) * elements;
                    for (size_t e = 0; e < elements; ++e) {
                        const auto at = [&](size_t row, size_t k) { return static_cast<double>(pixel[(row * width + k) * elements + e]); };
                        to[c * elements + e] = storedIn<T>(
                            Kernel::mix(down, [&](size_t row) { return Kernel::mix(across, [&](size_t k) { return at(row, k); }); }));
                    }
                }
            });
        });
        for (size_t c = 0; c < whole_.size(); ++c)
            whole_[c] = x_.inside[c] & y_.inside[c] & (allValid_ || squares_.isValid(source_.index(x_.first[c], y_.first[c])));
    }

    // Of the four neighbours, or of those of them that are there, by their nearness.
    void mixThoseThere(const Place& p, size_t target) const {
        // The pixel at the place itself decides: where it is missing, the target stays untouched
        // even if other neighbours are there.
        if (!source_.isValid(p.x, p.y)) return;
        double weights[4];
        const T* pixels[4];
        int count = 0;
        double share = 0;
        for (int32_t dy = 0; dy < 2; ++dy)
            for (int32_t dx = 0; dx < 2; ++dx) {
                const int32_t x = p.x0 + dx, y = p.y0 + dy;
                if (x < 0 || y < 0 || x >= source_.width || y >= source_.height || !source_.isValid(x, y)) continue;
                pixels[count] = &source_.at(x, y);
                // The four weights add up to 1. With dx = 0.25 and dy = 0.5 they are 0.375, 0.125,
                // 0.375 and 0.125; if the second pixel is missing, share is 0.875, and dividing by
                // it makes up for the gap.
                share += weights[count++] = (dx ? p.dx : 1 - p.dx) * (dy ? p.dy : 1 - p.dy);
            }
        // Cubic resampling passes onlyWhole as false and so comes down to these four neighbours at
        // edges and gaps.
        if (count < 4 && onlyWhole_) return;
        for (size_t e = 0; e < elements_; ++e) {
            const auto at = [&](size_t k) { return static_cast<double>(pixels[k][e]); };
            double value = 0;
            if (count == 4) {
                // With none skipped, the pixels are in row order, so 2 * row + k finds them.
                value = Bilinear::mix(p.dy, [&](size_t row) { return Bilinear::mix(p.dx, [&](size_t k) { return at(2 * row + k); }); });
            } else {
                for (int k = 0; k < count; ++k) value += weights[k] * at(static_cast<size_t>(k));
                value /= share;
            }
            target_.pixels[target * elements_ + e] = storedIn<T>(value);
        }
        target_.valid.set(target);
    }

    // A bit for each pixel: whether the square that begins there is valid throughout.
    void findWholeSquares() {
        const size_t count = source_.size(), width = static_cast<size_t>(source_.width);
        // The first half backs squares_, the second is working space. Both masks point into this
        // vector, so it must not be resized while squares_ is used.
        squareBits_.resize(2 * BitMask::bytesFor(count));
        squares_ = BitMask(squareBits_.data(), count);
        const BitMask moved(squareBits_.data() + BitMask::bytesFor(count), count);
        squares_.copy(0, source_.valid, 0, count);
        for (const size_t step : {size_t{1}, width})
            for (size_t by = step; by < step * Kernel::taps && by < count; by *= 2) {
                moved.copy(0, squares_, by, count - by);
                moved.fill(count - by, by, false);
                squares_.keepCommon(moved);
            }
    }

    // With the number of elements as a constant where it is 1, which makes loops over it vanish.
    template<class Work>
    void forElements(Work work) const {
        if (elements_ == 1) work(std::integral_constant<size_t, 1>());
        else work(elements_);
    }

    const Plane& plane_;
    const PlaneView<T> source_, target_;
    const Region& region_;
    const size_t elements_;
    const Kernel kernel_;
    const bool onlyWhole_, allValid_;
    std::vector<uint8_t> squareBits_;
    BitMask squares_;
    Taps x_, y_;
    std::vector<uint8_t> whole_;  // of the target line: whether all that makes a pixel is there
    std::array<MixedRow, Kernel::taps> rows_;
};

template<class Kernel>
void interpolate(const Plane& source, const Region& region, SamplePlaces& places, Kernel kernel, bool onlyWhole) {
    if (source.type > PT_CS32) return;  // pixels without arithmetic stay as they are
    visitPlane(source, [&](auto view) {
        // The interpolator lives for one call, so its cached rows can't outlast the source.
        Interpolator<typename decltype(view)::Value, Kernel>(source, region, kernel, onlyWhole).run(places);
    });
}

// Only the size of a pixel matters for copying, so one function serves all types of that size.
template<size_t bytes>
void copyNearest(const Plane& source, const Region& region, SamplePlaces& places) {
    struct Pixel {
        uint8_t bytes_[bytes];
    };
    const bool allValid = source.valid.allValid();
    const auto columns = static_cast<size_t>(places.columns()), width = static_cast<size_t>(source.width);
    Taps x, y;
    std::vector<uint8_t> known;
    for (int32_t r = 0; r < places.rows(); ++r) {
        const SamplePlaces::Row at = places.row(r);
        if (r == 0 || !at.level) x.find<1>(at.x, columns, source.width);
        y.find<1>(at.y, at.level ? 1 : columns, source.height);
        // The whole row lies above or below the source.
        if (at.level && !y.inside[0]) continue;
        known = x.inside;
        for (size_t c = 0; !at.level && c < columns; ++c) known[c] &= y.inside[c];

        const size_t target = region.index(0, r);
        const auto from = [&](size_t c) {
            return static_cast<size_t>(y.first[at.level ? 0 : c]) * width + static_cast<size_t>(x.first[c]);
        };
        const auto* pixels = static_cast<const Pixel*>(source.pixels);
        auto* to = static_cast<Pixel*>(region.target.pixels) + target;
        const auto nothing = [](size_t) {};
        // Values are copied for every place inside the source, valid or not; only the flags set
        // below tell which of them count.
        splitRuns(known, [&](size_t c, size_t count) {
            for (const size_t end = c + count; c < end; ++c) to[c] = pixels[from(c)];
        }, nothing);
        // The indexes were moved into the source, so this may be read even for columns that are
        // already ruled out.
        for (size_t c = 0; !allValid && c < columns; ++c) known[c] &= source.valid.isValid(from(c));
        splitRuns(known, [&](size_t c, size_t count) { region.target.valid.fill(target + c, count, true); }, nothing);
    }
}

}  // namespace

void resampleNearest(const Plane& source, const Region& region, SamplePlaces& places) {
    if (source.type > PT_BYTES_LAST) return;
    switch (bytesPerPixel(source.type)) {
        case 1: return copyNearest<1>(source, region, places);
        case 2: return copyNearest<2>(source, region, places);
        case 4: return copyNearest<4>(source, region, places);
        case 8: return copyNearest<8>(source, region, places);
        case 10: return copyNearest<10>(source, region, places);
        case 12: return copyNearest<12>(source, region, places);
        case 16: return copyNearest<16>(source, region, places);
        case 20: return copyNearest<20>(source, region, places);
        case 24: return copyNearest<24>(source, region, places);
        case 32: return copyNearest<32>(source, region, places);
        case 36: return copyNearest<36>(source, region, places);
        default: fail(E_NOTIMPL, "Pixels of this size can't be resampled.");
    }
}

void resampleBilinear(const Plane& source, const Region& region, SamplePlaces& places, bool onlyWhole) {
    interpolate(source, region, places, Bilinear{}, onlyWhole);
}

void resampleCubic(const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights& weights) {
    interpolate(source, region, places, Cubic{weights}, false);
}

void resampleMajority(const Plane& source, const Region& region, SamplePlaces& places, int32_t window) {
    if (!isInteger(source.type)) fail(E_NOTIMPL, "Only whole numbers have a majority.");
    // An even window reaches one pixel further to the right and down: 3 covers x0 - 1 to x0 + 1,
    // and 4 covers x0 - 1 to x0 + 2. At the edges only the part inside the source counts.
    const int32_t before = (window - 1) / 2, after = window / 2;
    const bool allValid = source.valid.allValid();
    visitPlane(source, [&](auto view) {
        using T = typename decltype(view)::Value;
        const PlaneView<T> target = region.target.as<T>();
        const auto forWindow = [&](const Place& place, auto&& work) {
            for (int32_t y = std::max(place.y0 - before, 0); y <= std::min(place.y0 + after, view.height - 1); ++y)
                for (int32_t x = std::max(place.x0 - before, 0); x <= std::min(place.x0 + after, view.width - 1); ++x)
                    if (allValid || view.isValid(x, y)) work(view.at(x, y));
        };
        const auto put = [&](int32_t c, int32_t r, T value) {
            const size_t i = region.index(c, r);
            target.pixels[i] = value;
            target.valid.set(i);
        };
        if constexpr (sizeof(T) <= 2) {  // a count for every value that there can be
            using Index = std::make_unsigned_t<T>;
            // 256 or 65536 counts, indexed by the unsigned form of the value, so that -1 in 8 bits
            // is found at 255. Between two places all counts are 0.
            std::vector<uint32_t> counts(size_t{1} << (8 * sizeof(T)));
            places.forEach(source, [&](const Place& place, int32_t c, int32_t r) {
                uint32_t most = 0;
                T best = 0;
                forWindow(place, [&](T value) {
                    const uint32_t count = ++counts[static_cast<Index>(value)];
                    // Among equally frequent values the smallest wins, whatever their order. For
                    // 7, 3, 7, 3 the best goes 7, 3, 7 and ends at 3.
                    if (count > most || (count == most && value < best)) most = count, best = value;
                });
                if (most == 0) return;
                put(c, r, best);
                // Walking the window again resets just the counts it touched, which costs far less
                // than clearing the table for each pixel.
                forWindow(place, [&](T value) { counts[static_cast<Index>(value)] = 0; });
            });
        } else if constexpr (std::is_integral_v<T>) {
            std::vector<T> values;
            places.forEach(source, [&](const Place& place, int32_t c, int32_t r) {
                values.clear();
                forWindow(place, [&](T value) { values.push_back(value); });
                if (values.empty()) return;
                std::sort(values.begin(), values.end());
                size_t best = 0, length = 0;
                for (size_t i = 0, end; i < values.size(); i = end) {
                    end = i + 1;
                    while (end < values.size() && values[end] == values[i]) ++end;
                    // Only a longer run replaces the best one, so equal runs leave the smallest
                    // value, as with the counts above.
                    if (end - i > length) best = i, length = end - i;
                }
                put(c, r, values[best]);
            });
        }
    });
}

// `weights` matters only to the cubic method and `window` only to the majority. The Plus variants
// differ from the bilinear ones in leaving out pixels that lack one of the four neighbours.
// Methods not listed take the nearest pixel.
void resample(rstResamplingTypes method, const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights& weights,
              int32_t window) {
    switch (method) {
        case ResampleBilinear:
        case ResampleBilinearGaussBlur: return resampleBilinear(source, region, places, false);
        case ResampleBilinearPlus:
        case ResampleBilinearGaussBlurPlus: return resampleBilinear(source, region, places, true);
        case ResampleCubic: return resampleCubic(source, region, places, weights);
        case ResampleMajority: return resampleMajority(source, region, places, window);
        default: resampleNearest(source, region, places);
    }
}

}  // namespace vexa
