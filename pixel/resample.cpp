#include "pixel/resample.h"

#include "platform/raster_core/convert.h"

#include <cmath>
#include <cstring>

namespace vexa {

double CubicKernel(double distance, double a) {
    const double d = std::abs(distance);
    if (d <= 1) return ((a + 2) * d - (a + 3)) * d * d + 1;
    if (d < 2) return ((a * d - 5 * a) * d + 8 * a) * d - 4 * a;
    return 0;
}

CubicWeights::CubicWeights(double a) : a_(a) {
    double way = 0;
    for (auto& row : rows_) {
        row = {CubicKernel(way + 1, a), CubicKernel(way, a), CubicKernel(1 - way, a), CubicKernel(2 - way, a)};
        way += 1.0 / steps;
    }
}

namespace {

// The two interpolations. Each goes along a row (`across`) and then over the results of its rows (`down`), so a row's results
// can serve all target rows that need them.
struct Bilinear {
    static constexpr int taps = 2, before = 0;
    template<class T>
    static double across(const T* first, int elements, double way) {
        const double a = static_cast<double>(first[0]), b = static_cast<double>(first[elements]);
        return a + (b - a) * way;
    }
    static double down(const double (&rows)[2], double way) { return rows[0] + (rows[1] - rows[0]) * way; }
};
struct Cubic {
    static constexpr int taps = 4, before = 1;
    template<class T>
    static double across(const T* first, int elements, const double* w) {
        return w[0] * static_cast<double>(first[0]) + w[1] * static_cast<double>(first[elements]) + w[2] * static_cast<double>(first[2 * elements]) +
               w[3] * static_cast<double>(first[3 * elements]);
    }
    static double down(const double (&rows)[4], const double* w) { return w[0] * rows[0] + w[1] * rows[1] + w[2] * rows[2] + w[3] * rows[3]; }
};

template<class T>
T storedIn(double value) {
    if constexpr (std::is_same_v<T, float>) return static_cast<float>(std::clamp<double>(value, std::numeric_limits<float>::lowest(), std::numeric_limits<float>::max()));
    else return stored<T>(value);
}

template<class T>
class Interpolator {
public:
    Interpolator(const PlaneView<T>& source, const Region& region, const CubicWeights* weights, bool onlyWhole)
        : source_(source), region_(region), target_(region.target.as<T>()), elements_(source.elements), weights_(weights), onlyWhole_(onlyWhole),
          allValid_(source.valid.allValid()) {}

    void run(const Plane& source, SamplePlaces& places) {
        const int taps = weights_ ? 4 : 2;
        if (places.separable() && source.width >= taps && source.height >= taps) {
            if (weights_) runByRows<Cubic>(places);
            else runByRows<Bilinear>(places);
        } else {
            places.forEach(source, [&](const Place& place, int32_t c, int32_t r) { one(place, region_.index(c, r)); });
        }
    }

private:
    // Whether all pixels of a square lie inside and are valid.
    bool whole(int32_t x, int32_t y, int32_t size) const {
        if (x < 0 || y < 0 || x > source_.width - size || y > source_.height - size) return false;
        if (allValid_) return true;
        for (int32_t row = y; row < y + size; ++row)
            for (int32_t column = x; column < x + size; ++column)
                if (!source_.isValid(column, row)) return false;
        return true;
    }

    template<class Kernel, class Way>
    double value(int32_t x, int32_t y, int element, const Way& across, const Way& down) const {
        double rows[Kernel::taps];
        for (int k = 0; k < Kernel::taps; ++k) rows[k] = Kernel::across(&source_.at(x, y + k) + element, elements_, across);
        return Kernel::down(rows, down);
    }

    void one(const Place& p, size_t target) const {
        if (!allValid_ && !source_.isValid(p.x, p.y)) return;
        T* out = target_.pixels + target * static_cast<size_t>(elements_);
        if (!whole(p.x0, p.y0, 2)) {
            if (onlyWhole_) return;
            for (int e = 0; e < elements_; ++e) out[e] = storedIn<T>(mean(p, e));
        } else if (weights_ && whole(p.x0 - 1, p.y0 - 1, 4)) {
            const double *across = weights_->at(p.dx), *down = weights_->at(p.dy);
            for (int e = 0; e < elements_; ++e) out[e] = storedIn<T>(value<Cubic>(p.x0 - 1, p.y0 - 1, e, across, down));
        } else {
            for (int e = 0; e < elements_; ++e) out[e] = storedIn<T>(value<Bilinear>(p.x0, p.y0, e, p.dx, p.dy));
        }
        target_.valid.set(target);
    }

    // Of those of the four neighbours that are there, by their nearness.
    double mean(const Place& p, int element) const {
        double sum = 0, share = 0;
        for (int32_t dy = 0; dy < 2; ++dy)
            for (int32_t dx = 0; dx < 2; ++dx) {
                const int32_t x = p.x0 + dx, y = p.y0 + dy;
                if (x < 0 || y < 0 || x >= source_.width || y >= source_.height || !source_.isValid(x, y)) continue;
                const double weight = (dx ? p.dx : 1 - p.dx) * (dy ? p.dy : 1 - p.dy);
                sum += weight * static_cast<double>((&source_.at(x, y))[element]);
                share += weight;
            }
        return sum / share;
    }

    // Columns that share a row share its vertical way, and target rows share source rows: each source row is interpolated once,
    // and a target row is then plain arithmetic over whole lines.
    template<class Kernel>
    void runByRows(SamplePlaces& places) {
        const auto columns = static_cast<size_t>(places.columns()), e = static_cast<size_t>(elements_), line = columns * e;
        struct Column {
            Place place;
            int32_t first;  // of the pixels that the kernel takes, held inside
            bool known, inner;
        };
        std::vector<Column> at(columns);
        std::vector<double> rowsMemory(Kernel::taps * line);
        std::vector<T> out(line);
        double* rows[Kernel::taps];
        int32_t rowOf[Kernel::taps];
        for (int k = 0; k < Kernel::taps; ++k) rows[k] = rowsMemory.data() + static_cast<size_t>(k) * line, rowOf[k] = -1;

        for (int32_t r = 0; r < places.rows(); ++r) {
            const SamplePlaces::Row row = places.row(r);
            if (r == 0)
                for (size_t c = 0; c < columns; ++c) {
                    Column& column = at[c];
                    column.known = row.x[c] >= 0 && row.x[c] < source_.width;
                    if (!column.known) column.first = 0, column.inner = false;
                    else {
                        SamplePlaces::locate(row.x[c], column.place.x, column.place.x0, column.place.dx);
                        const int32_t first = column.place.x0 - Kernel::before;
                        column.first = std::clamp(first, 0, source_.width - Kernel::taps);
                        column.inner = column.first == first;
                    }
                }
            if (!(row.y[0] >= 0 && row.y[0] < source_.height)) continue;
            Place place{};
            SamplePlaces::locate(row.y[0], place.y, place.y0, place.dy);
            const int32_t top = place.y0 - Kernel::before;
            const bool inner = top >= 0 && top <= source_.height - Kernel::taps;
            if (inner) {
                for (int k = 0; k < Kernel::taps; ++k) {
                    // The rows of the last target row that are still needed keep their place, modulo the number of taps.
                    const int32_t y = top + k;
                    const int slot = y % Kernel::taps;
                    if (rowOf[slot] == y) continue;
                    rowOf[slot] = y;
                    interpolateRow<Kernel>(y, at, rows[slot]);
                }
                const double* ordered[Kernel::taps];
                for (int k = 0; k < Kernel::taps; ++k) ordered[k] = rows[(top + k) % Kernel::taps];
                combineRows<Kernel>(ordered, place.dy, out.data(), line);
            }
            const size_t target = region_.index(0, r);
            const bool plainRows = inner && (allValid_ || rowsValid(top, Kernel::taps));
            for (size_t c = 0; c < columns;) {
                size_t end = c;
                if (plainRows) while (end < columns && at[end].inner) ++end;
                if (end > c) {
                    std::memcpy(target_.pixels + (target + c) * e, out.data() + c * e, (end - c) * e * sizeof(T));
                    target_.valid.fill(target + c, end - c, true);
                    c = end;
                    continue;
                }
                if (at[c].known) {
                    if (inner && at[c].inner && whole(at[c].first, top, Kernel::taps)) {
                        std::memcpy(target_.pixels + (target + c) * e, out.data() + c * e, e * sizeof(T));
                        target_.valid.set(target + c);
                    } else {
                        Place here = at[c].place;
                        here.y = place.y, here.y0 = place.y0, here.dy = place.dy;
                        one(here, target + c);
                    }
                }
                ++c;
            }
        }
    }

    bool rowsValid(int32_t y, int32_t count) const {
        const size_t first = source_.index(0, y), end = source_.index(0, y + count);
        return source_.valid.nextInvalid(first) >= end;
    }

    template<class Kernel, class Columns>
    void interpolateRow(int32_t y, const Columns& at, double* out) const {
        const T* pixels = source_.row(y);
        for (const auto& column : at) {
            const T* first = pixels + static_cast<size_t>(column.first) * static_cast<size_t>(elements_);
            for (int e = 0; e < elements_; ++e) {
                if constexpr (Kernel::taps == 4) *out++ = Kernel::across(first + e, elements_, weights_->at(column.place.dx));
                else *out++ = Kernel::across(first + e, elements_, column.place.dx);
            }
        }
    }

    template<class Kernel>
    void combineRows(const double* const (&rows)[Kernel::taps], double way, T* out, size_t count) const {
        if constexpr (Kernel::taps == 4) {
            const double* w = weights_->at(way);
            for (size_t i = 0; i < count; ++i) out[i] = storedIn<T>(Kernel::down({rows[0][i], rows[1][i], rows[2][i], rows[3][i]}, w));
        } else {
            for (size_t i = 0; i < count; ++i) out[i] = storedIn<T>(Kernel::down({rows[0][i], rows[1][i]}, way));
        }
    }

    const PlaneView<T> source_;
    const Region region_;
    const PlaneView<T> target_;
    const int elements_;
    const CubicWeights* const weights_;
    const bool onlyWhole_, allValid_;
};

void interpolate(const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights* weights, bool onlyWhole) {
    if (source.type > PT_CS32) return;  // pixels without arithmetic stay as they are
    visitPlane(source, [&](auto view) {
        Interpolator<typename decltype(view)::Value>(view, region, weights, onlyWhole).run(source, places);
    });
}

template<int bytes>
void copyNearest(const Plane& source, const Region& region, SamplePlaces& places) {
    struct Pixel {
        uint8_t bytes_[bytes];
    };
    const auto* from = static_cast<const Pixel*>(source.pixels);
    auto* to = static_cast<Pixel*>(region.target.pixels);
    const bool allValid = source.valid.allValid();
    places.forEach(source, [&](const Place& place, int32_t c, int32_t r) {
        const size_t i = static_cast<size_t>(place.y) * static_cast<size_t>(source.width) + static_cast<size_t>(place.x), target = region.index(c, r);
        to[target] = from[i];
        if (allValid || source.valid.isValid(i)) region.target.valid.set(target);
    });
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
    interpolate(source, region, places, nullptr, onlyWhole);
}

void resampleCubic(const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights& weights) {
    interpolate(source, region, places, &weights, false);
}

void resampleMajority(const Plane& source, const Region& region, SamplePlaces& places, int32_t window) {
    visitPlane(source, [&](auto view) {
        using T = typename decltype(view)::Value;
        const PlaneView<T> target = region.target.as<T>();
        std::vector<T> values;
        places.forEach(source, [&](const Place& place, int32_t c, int32_t r) {
            values.clear();
            const int32_t before = (window - 1) / 2, after = window / 2;
            for (int32_t y = std::max(place.y0 - before, 0); y <= std::min(place.y0 + after, view.height - 1); ++y)
                for (int32_t x = std::max(place.x0 - before, 0); x <= std::min(place.x0 + after, view.width - 1); ++x)
                    if (view.isValid(x, y)) values.push_back(view.at(x, y));
            if (values.empty()) return;
            std::sort(values.begin(), values.end());
            size_t best = 0, length = 0;
            for (size_t i = 0, end; i < values.size(); i = end) {
                end = i + 1;
                while (end < values.size() && values[end] == values[i]) ++end;
                if (end - i > length) best = i, length = end - i;
            }
            const size_t i = region.index(c, r);
            target.pixels[i] = values[best];
            target.valid.set(i);
        });
    });
}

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
