/*
 * Passes on some bands of another source with changed NoData values. The constructor copies the
 * source's shape and enters the new values; reads fetch the pixels and then correct their masks,
 * so that resampling already sees the right gaps.
 */
#include "pixel/masked_source.h"

#include "platform/raster_core/nodata.h"

#include <cmath>

namespace vexa {

MaskedSource::MaskedSource(SourceBands bands, std::vector<HoleValues> holes)
    : bands_(std::move(bands)), holes_(std::move(holes)) {
    SourceShape shape = *bands_.source->shape();
    const auto begin = shape.bands.begin() + (bands_.firstBand - 1);
    shape.bands = std::vector(begin, begin + bands_.count);
    // A band whose value is only lifted is announced without NoData.
    for (size_t i = 0; i < shape.bands.size(); ++i)
        if (holes_[i].marks || holes_[i].doesnt) shape.bands[i].noData = holes_[i].marks;
    shape_ = std::make_shared<const SourceShape>(std::move(shape));
}

void MaskedSource::readMasked(int32_t first, const CellArea& area, std::span<const Plane> planes) const {
    bands_.source->read(bands_.firstBand + first - 1, area, planes);
    for (size_t i = 0; i < planes.size(); ++i) {
        // Bands count from 1, holes_ from 0. Lifting comes before marking, so a value named in
        // both ends up as NoData.
        const HoleValues& values = holes_[static_cast<size_t>(first - 1) + i];
        if (values.doesnt) unmaskNoData(planes[i], *values.doesnt);
        if (values.marks) maskNoData(planes[i], *values.marks);
    }
}

void MaskedSource::readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                              Resampling resampling) const {
    if (resampling == Resampling::nearest) return readMasked(firstBand, area, planes);
    // Much coarser pixels are computed from a pyramid level.
    const double step = std::min(area.columns / planes[0].width, area.rows / planes[0].height);
    // Takes the coarsest level up to half the step: for a step of 10 and levels 2, 4 and 8, that
    // is 4.
    double unit = 1;
    for (const double level : shape_->levels)
        if (level <= step / 2) unit = std::max(unit, std::round(level));
    sampleCoarser(unit, shape_->grid, area, planes, resampling,
                  [&](const CellArea& part, std::span<const Plane> cells) { read(firstBand, part, cells); });
}

// A new value is added to the band's own, which stays masked; only without a new value is the own
// one made valid.
SourceBands withNoData(SourceBands band, std::optional<double> noData) {
    const auto own = band.source->shape()->bands.at(static_cast<size_t>(band.firstBand - 1)).noData;
    if (sameNoData(noData, own)) return band;
    return {std::make_shared<MaskedSource>(band, std::vector{HoleValues{noData, noData ? std::nullopt : own}}), 1, 1};
}

}  // namespace vexa
