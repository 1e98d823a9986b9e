/*
 * Corrects the pixels of a block in place, in a fixed order: pre-stretch, balance, local surface,
 * model and matching. Each step works on the pixels that the one before has left, so the order
 * can't be changed without changing the result. A step whose data is absent is skipped, and the
 * opacity band is kept out of them all. The surface step goes row by row and moves local means,
 * and deviations if there are any, towards those of the target.
 */
#include "color/correction.h"

#include "color/fast_power.h"
#include "color/padded_row.h"

#include <algorithm>

namespace vexa {
namespace {

// Local and target means and deviations, interpolated at the pixels of one row.
struct Around {
    std::vector<float> localMean, targetMean, localDeviation, targetDeviation;
    explicit Around(size_t width)
        : localMean(width), targetMean(width), localDeviation(width), targetDeviation(width) {}
};

// Applies a gamma that carries the local mean onto the target mean, and keeps black and the brightest value. The gamma
// is limited, because local means near either end, as in clouds or snow, would need extreme ones. Dark pixels don't
// become fully black.
template<class T>
void byPower(const T* pixels, size_t count, const float* localMean, const float* targetMean, const ValueRange& range,
             float* made) {
    // Values may be negative: temperatures, or radar backscatter in decibels.
    const auto black = static_cast<float>(std::min(range.minimum, 0.0)),
               width = static_cast<float>(range.maximum) - black;
    vectorized([=] {
        // Both means stay between 0.4% and 99.6% of the width, so their logarithms are below 0 and
        // the division by s can't be one by zero.
        const float least = width * 0.004F, most = width * 0.996F, whole = log2Of(width), by = 1 / width;
        for (size_t i = 0; i < count; ++i) {
            const float s = log2Of(std::min(std::max(localMean[i] - black, least), most)) - whole,
                        t = log2Of(std::min(std::max(targetMean[i] - black, least), most)) - whole;
            // With a range of 0 to 255, a local mean of 64 and a target mean of 128 give about
            // -0.99 / -1.99 = 0.5. A pixel of 64 then becomes 255 * sqrt(0.25), about 128.
            const float power = std::min(std::max(t / s, 0.2F), 5.0F);
            const float share = std::max((static_cast<float>(pixels[i]) - black) * by, 1e-30F);
            // The second term is the floor for dark pixels: a share of 0.02 with a power of 5
            // would be almost 0, but is kept at 0.004, about one level of 255.
            made[i] = black + width * std::max(exp2Of(power * log2Of(share)), std::min(0.2F * share, 0.01F));
        }
    });
}

template<class T> void byDeviation(const T* pixels, size_t count, const Around& around, float contrast, float* made) {
    vectorized([=, local = around.localMean.data(), target = around.targetMean.data(),
                own = around.localDeviation.data(), wished = around.targetDeviation.data()] {
        for (size_t i = 0; i < count; ++i) {
            // Where the local area is flat, the gain is 1 and pixels only move by the difference
            // of the means. Otherwise, with a local mean of 100, deviations of 10 and 20, a target
            // mean of 130 and a contrast of 1, a pixel of 120 becomes 20 * 2 + 130 = 170.
            const float gain = own[i] > 0 ? wished[i] * contrast / own[i] : 1.0F;
            made[i] = (static_cast<float>(pixels[i]) - local[i]) * gain + target[i];
        }
    });
}

// Strengthens the change of a pixel in proportion to how much the local deviation exceeds the target's.
template<class T>
void addContrast(const T* pixels, size_t count, const float* own, const float* wished, float contrast, float* made) {
    vectorized([=] {
        for (size_t i = 0; i < count; ++i) {
            // A pixel moved from 100 to 110, with deviations of 30 and 20 and a contrast of 0.5,
            // gets another 10 * 30 * 0.5 / 20 = 7.5. Target deviations below 10 add nothing, which
            // also discards the quotient when the deviation is 0.
            const float more = (made[i] - static_cast<float>(pixels[i])) * own[i] * contrast / wished[i];
            made[i] += wished[i] >= 10 ? more : 0.0F;
        }
    });
}

// `levels` must not be empty. Its first entry belongs to the value `least`, and values beyond
// either end use the entry there. The added 0.5 rounds to the nearest entry.
void bendLevels(const std::vector<int32_t>& levels, float least, std::vector<float>& made) {
    vectorized([=, levels = levels.data(), last = static_cast<float>(levels.size() - 1), made = made.data(),
                count = made.size()] {
        for (size_t i = 0; i < count; ++i)
            made[i] = static_cast<float>(
                levels[static_cast<int32_t>(std::min(std::max(made[i] - least, 0.0F), last) + 0.5F)]);
    });
}

}  // namespace

void Correction::apply(int32_t first, const GridGeometry& cells, const SpatialReference& reference,
                       std::span<const Plane> planes) const {
    // Splits the planes around the opacity band. With first = 1, opacity = 4 and four planes, the
    // first three are corrected and the rest is empty. Neither part contains the band, so the
    // recursion ends after one level.
    if (const auto place = static_cast<size_t>(opacity - first); opacity >= first && place < planes.size()) {
        apply(first, cells, reference, planes.first(place));
        return apply(opacity + 1, cells, reference, planes.subspan(place + 1));
    }
    if (planes.empty()) return;
    const auto byLevels = [&](const std::optional<LevelMap>& map) {
        if (!map) return;
        // `first` counts from 1, while the maps, the model and the surfaces count bands from 0.
        int32_t band = first - 1;
        for (const Plane& plane : planes) {
            map->apply(band, plane, noDataOf(band));
            ++band;
        }
    };
    byLevels(preStretch);
    byLevels(balance);
    if (localSurface && target && target->surface.bands() > 0) followSurface(first, cells, reference, planes);
    // The model needs the target as well, because its results are limited to the target's range.
    if (model && target) {
        int32_t band = first - 1;
        for (const Plane& plane : planes) {
            model->apply(band, cells, reference, plane, target->range, noDataOf(band));
            ++band;
        }
    }
    byLevels(match);
}

void Correction::followSurface(int32_t first, const GridGeometry& cells, const SpatialReference& reference,
                               std::span<const Plane> planes) const {
    PaddedRow row(cells.columns);
    const size_t width = row.size();
    MapCells wide(cells);
    // The surfaces have to supply as many values as the padded row holds, since the loops below
    // run over its full width.
    wide.window.columns = static_cast<int64_t>(width);
    SurfaceRows localRows(localSurface->grid, localSurface->reference, wide, reference);
    TargetRows targetRows(target->surface, localSurface->reference, wide, reference);
    const ValueRange range = ownRange.value_or(target->range);
    // Without local deviations a linear target falls back to the gamma, and no contrast is added.
    const bool hasDeviations = !localSurface->deviations.empty(), isLinear = target->isLinear && hasDeviations,
               addsContrast = target->addsContrast && hasDeviations;
    // A contrast that isn't positive means the default: 1 for the linear method, 0.5 for the
    // gamma.
    const auto contrast = static_cast<float>(target->contrast > 0 ? target->contrast : isLinear ? 1 : 0.5);
    Around surroundings(width);
    std::vector<float> correctedRow(width);
    for (int32_t y = 0; y < cells.rows; ++y) {
        // Positions are worked out once for a row and then shared by its bands, which is why rows
        // form the outer loop.
        localRows.start(y);
        targetRows.start(y);
        // Starts one lower than in apply(), because the condition below increments first. That way
        // skipped planes are counted too.
        int32_t band = first - 2;
        for (const Plane& plane : planes) {
            if (++band >= std::min(localSurface->bands, target->surface.bands()) || !isReal(plane.type)) continue;
            localRows.readRow(localSurface->of(localSurface->means, band), surroundings.localMean);
            targetRows.means(band, surroundings.targetMean);
            if (isLinear || addsContrast) {
                localRows.readRow(localSurface->of(localSurface->deviations, band), surroundings.localDeviation);
                targetRows.deviations(band, surroundings.targetDeviation);
            }
            visitPlane(plane, [&](auto view) {
                using T = typename decltype(view)::Value;
                T* pixels = row.take(view, y);
                if (isLinear) {
                    byDeviation(pixels, width, surroundings, target->addsContrast ? contrast : 1, correctedRow.data());
                } else {
                    byPower(pixels, width, surroundings.localMean.data(), surroundings.targetMean.data(), range,
                            correctedRow.data());
                    if (addsContrast)
                        addContrast(pixels, width, surroundings.localDeviation.data(),
                                    surroundings.targetDeviation.data(), contrast, correctedRow.data());
                }
                if (!target->sigmoid.empty())
                    bendLevels(target->sigmoid, static_cast<float>(target->range.minimum), correctedRow);
                // The row has stayed in floating point until here, so rounding to the pixel type,
                // clamping and avoiding NoData happen once, after the sigmoid.
                convertRow(correctedRow, CorrectedValue<T>(range, noDataOf(band)), pixels);
                row.give(view, y);
            });
        }
    }
}

}  // namespace vexa
