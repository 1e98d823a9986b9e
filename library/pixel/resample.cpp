/*
 * Fills a region of a target plane with pixels of a source plane, by the method that resample
 * selects. Nearest neighbour copies pixels as plain bytes, so only their size matters, while
 * majority needs values and works on typed views. Both get the source positions from SamplePlaces
 * and find the target pixel with region.index. Validity bits are only set here, never cleared, so
 * what the target's mask held before shows through wherever nothing is found.
 */
#include "pixel/resample.h"

#include "pixel/taps.h"

#include <limits>

namespace vexa {
namespace {

// Works row by row. In a level row one y serves all columns, and the x positions found in row 0
// serve the later rows too; otherwise both are looked up for each pixel.
template<size_t bytes> void copyNearest(const Plane& source, const Region& region, SamplePlaces& places) {
    struct Pixel {
        uint8_t bytes_[bytes];
    };
    const bool allValid = source.mask.allValid();
    const auto columns = static_cast<size_t>(places.columns()), width = static_cast<size_t>(source.width);
    Taps x, y;
    std::vector<uint8_t> hasPixel;
    for (int32_t r = 0; r < places.rows(); ++r) {
        const SamplePlaces::Row rowPlaces = places.row(r);
        if (r == 0 || !rowPlaces.level) x.find(Nearest(), rowPlaces.x, columns, source.width);
        y.find(Nearest(), rowPlaces.y, rowPlaces.level ? 1 : columns, source.height);
        // The whole row lies beyond the source.
        if (rowPlaces.level && !y.areInside[0]) continue;
        hasPixel = rowPlaces.level ? x.areInside : bothInside(x, y);

        const size_t target = region.index(0, r);
        // The index of the source pixel for column c: in a source 23 wide, row 2 and column 5 give
        // 2 * 23 + 5 = 51. The product is formed in size_t, as it can exceed 32 bits.
        const auto from = [&](size_t c) {
            return static_cast<size_t>(y.firstPixels[rowPlaces.level ? 0 : c]) * width +
                   static_cast<size_t>(x.firstPixels[c]);
        };
        const auto* pixels = static_cast<const Pixel*>(source.pixels);
        auto* to = static_cast<Pixel*>(region.target.pixels) + target;
        const auto nothing = [](size_t) {};
        splitRuns(
            hasPixel,
            [&](size_t c, size_t count) {
                for (const size_t end = c + count; c < end; ++c) to[c] = pixels[from(c)];
            },
            nothing);
        // Narrows `hasPixel` from places inside the source to those on valid pixels, so that the
        // runs below set no other validity bits.
        for (size_t c = 0; !allValid && c < columns; ++c) hasPixel[c] &= source.mask.isValid(from(c));
        splitRuns(
            hasPixel, [&](size_t c, size_t count) { region.target.mask.fill(target + c, count, true); }, nothing);
    }
}

}  // namespace

void resampleNearest(const Plane& source, const Region& region, SamplePlaces& places) {
    // Types after PT_BYTES_LAST leave the target as it is, without an error.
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

namespace {

// The source pixels around a place along one axis.
struct Window {
    int32_t pixels;
    bool isCentred;  // an odd number of pixels lies around the one that contains the place

    std::pair<int32_t, int32_t> around(int32_t pixel, int32_t before, int32_t size) const {
        // Three centred pixels around pixel 5 begin at 5 - 1 = 4 and end before 7. Four pixels
        // with `before` = 1 begin at 1 - 1 = 0 and end before 4. At an edge the window is cut:
        // three centred on pixel 0 leave 0 and 1.
        const int32_t first = (isCentred && pixels % 2 == 1 ? pixel : before) - (pixels - 1) / 2;
        return {std::max(first, 0), std::min(first + pixels, size)};
    }
};

// Finds the most frequent valid value in the window around each place. Types of up to 2 bytes use
// a table of counts, wider ones a sorted list; both let the smallest of equally frequent values
// win.
void countIn(Window across, Window down, const Plane& source, const Region& region, SamplePlaces& places) {
    if (!isReal(source.type)) fail(E_NOTIMPL, "The pixels aren't real numbers, so they have no majority.");
    const bool allValid = source.mask.allValid();
    visitPlane(source, [&](auto view) {
        using T = typename decltype(view)::Value;
        const PlaneView<T> target = region.target.as<T>();
        const auto forWindow = [&](const Place& place, auto&& work) {
            const auto [left, right] = across.around(place.x, place.x0, view.width);
            const auto [top, bottom] = down.around(place.y, place.y0, view.height);
            for (int32_t y = top; y < bottom; ++y)
                for (int32_t x = left; x < right; ++x)
                    if (allValid || view.isValid(x, y)) work(view.at(x, y));
        };
        const auto put = [&](int32_t c, int32_t r, T value) {
            const size_t i = region.index(c, r);
            target.pixels[i] = value;
            target.mask.set(i);
        };
        if constexpr (sizeof(T) <= 2) {  // counts every possible value
            // 256 counts for 1-byte types and 65536 for 2-byte types.
            constexpr int maxValue = std::numeric_limits<T>::max(), minValue = std::numeric_limits<T>::min();
            // The counts of all values, beginning with the greatest value.
            std::vector<uint32_t> counts(static_cast<size_t>(maxValue - minValue) + 1);
            places.forEach(source, [&](const Place& place, int32_t c, int32_t r) {
                // The upper half is the count, the lower the index in `counts`: of two equally frequent values the
                // smaller one wins.
                uint64_t bestCount = 0;
                // With 7 and 9 twice each in 8-bit pixels, the indexes are 255 - 7 = 248 and 255 -
                // 9 = 246. The counts are equal, so the greater index decides, and 255 - 248 gives
                // 7 back.
                forWindow(place, [&](T value) {
                    const auto at = static_cast<uint32_t>(maxValue - value);
                    bestCount = std::max(bestCount, uint64_t{++counts[at]} << 32 | at);
                });
                if (bestCount == 0) return;
                put(c, r, static_cast<T>(maxValue - static_cast<int>(bestCount & 0xFFFFFFFF)));
                // The next place needs zeros. Walking the window again resets just the counts that
                // were used, instead of the whole table.
                forWindow(place, [&](T value) { counts[static_cast<uint32_t>(maxValue - value)] = 0; });
            });
        } else {
            std::vector<T> values;
            places.forEach(source, [&](const Place& place, int32_t c, int32_t r) {
                values.clear();
                forWindow(place, [&](T value) {
                    if (value == value) values.push_back(value);  // not-a-number can't be sorted
                });
                if (values.empty()) return;
                // Sorting brings equal values together, so that each run is one value and its
                // length the count.
                std::sort(values.begin(), values.end());
                size_t bestIndex = 0, length = 0;
                for (size_t i = 0, end; i < values.size(); i = end) {
                    end = i + 1;
                    while (end < values.size() && values[end] == values[i]) ++end;
                    // A later run has to be longer, not just as long: 5, 5, 8, 8 gives 5.
                    if (end - i > length) {
                        bestIndex = i;
                        length = end - i;
                    }
                }
                put(c, r, values[bestIndex]);
            });
        }
    });
}

}  // namespace

// Windows aren't centred on the containing pixel, whether their size is odd or even; they extend
// around the pair of pixels between whose centres the place lies.
void resampleMajority(const Plane& source, const Region& region, SamplePlaces& places, int32_t window) {
    countIn({window, false}, {window, false}, source, region, places);
}

void resampleCovered(const Plane& source, const Region& region, SamplePlaces& places, double spreadX, double spreadY) {
    // A spread of 2.6 gives 3 pixels and one of 0.3 still gives 1.
    const auto covered = [](double spread) { return Window{std::max(static_cast<int32_t>(spread + 0.5), 1), true}; };
    countIn(covered(spreadX), covered(spreadY), source, region, places);
}

void resample(const ResamplingMethod& method, const Plane& source, const Region& region, SamplePlaces& places,
              const CubicWeights& weights, int32_t window) {
    const bool computes = method.sampling != Resampling::nearest;
    // Nearest neighbour is exempt, since it only copies; it has a limit of its own.
    if (computes && source.type > PT_CS32) return;  // pixels of types without arithmetic stay as they are
    switch (method.sampling) {
        case Resampling::nearest: return resampleNearest(source, region, places);
        case Resampling::bilinear: return resampleBilinear(source, region, places, method.gaps);
        case Resampling::cubic: return resampleCubic(source, region, places, weights);
        case Resampling::majority: return resampleMajority(source, region, places, window);
    }
}

}  // namespace vexa
