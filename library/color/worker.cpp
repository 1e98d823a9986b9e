#include "color/worker.h"

#include <vexa/raster_dataset.h>
#include <vexa/table.h>

#include "pixel/map_way.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vexa {
namespace {

// Values of an array with `each` values for every band; empty if the array is.
std::vector<double> perBand(const Ref<IDoubleArray>& array, int32_t bands, size_t each) {
    std::vector<double> values = valuesOf(array.get());
    if (!values.empty() && values.size() != static_cast<size_t>(bands) * each)
        fail(E_INVALIDARG, "Statistics of colours are for other bands than the images have.");
    return values;
}

SourceBands pixelsOfName(const Ref<IName>& name) {
    Ref<IUnknown> opened;
    Ref<IRaster> raster;
    check(name->Open(opened.out()));
    const auto dataset = opened.query<IRasterDataset2>();
    if (!dataset) fail(E_INVALIDARG, "The mask is no raster.");
    check(dataset->CreateFullRaster(raster.out()));
    return pixelsOf(raster.get());
}

Variant tableOf(const LevelMap& map) {
    const SAFEARRAYBOUND bounds[] = {{static_cast<uint32_t>(map.entries), 0}, {static_cast<uint32_t>(map.bands), 0}};
    const bool isWide = map.entries > 256;
    SafeArray array(SafeArrayCreate(isWide ? VT_UI2 : VT_UI1, 2, bounds));
    if (!array) throw std::bad_alloc();
    if (isWide) std::memcpy(array.get()->data, map.table.data(), map.table.size() * sizeof(uint16_t));
    else std::ranges::copy(map.table, static_cast<uint8_t*>(array.get()->data));
    return Variant(std::move(array));
}

}  // namespace

ColorWorker::ColorWorker(IColorCorrectionParameters* parameters) {
    if (!parameters) fail(E_POINTER);
    int32_t bands = 0, type = 0, rows = 0, columns = 0;
    VARIANT_BOOL hasTarget = VARIANT_FALSE, isIncremental = VARIANT_FALSE;
    Ref<ISpatialReference> reference;
    check(parameters->get_CCNuBands(&bands));
    check(parameters->get_PixelType(&type));
    check(parameters->get_CCNormalCellSize(&mosaic_.cellSize));
    check(parameters->get_SpatialReference(reference.out()));
    check(parameters->get_CCStretchType(&settings_.preStretch));
    check(parameters->get_CCSurfaceType(&settings_.surface));
    mosaic_.type = static_cast<rstPixelType>(type);
    mosaic_.reference = systemOf(reference.get());
    if (bands < 1 || bands > 65536 || !(mosaic_.cellSize > 0) || !isInteger(mosaic_.type) ||
        bitsPerPixel(mosaic_.type) > 16)
        fail(E_INVALIDARG, "The parameters tell of no images whose colours can be corrected.");
    const auto count = static_cast<size_t>(bands);
    mosaic_.tellsOpacity.resize(count);
    mosaic_.averages.resize(count);
    mosaic_.clipped.resize(count);

    Ref<IDoubleArray> array;
    check(parameters->get_CCMinMaxInclusive(array.out()));
    if (const std::vector<double> ends = perBand(array, bands, 2); !ends.empty())
        mosaic_.range = correctedRange(mosaic_.type, {*std::min_element(ends.begin(), ends.begin() + bands),
                                                      *std::max_element(ends.begin() + bands, ends.end())});
    check(parameters->get_CCTarMeanStdPxlVs(array.out()));
    const std::vector<double> means = perBand(array, bands, 1);
    check(parameters->get_CCStretchLowerUpperCutVs(array.out()));
    const std::vector<double> cuts = perBand(array, bands, 2);
    if (settings_.preStretch == StretchByPercent && (means.empty() || cuts.empty()))
        fail(E_INVALIDARG, "The parameters don't say what images are stretched to.");
    for (size_t band = 0; band < count; ++band) {
        if (!means.empty()) mosaic_.averages[band].mean = means[band];
        if (!cuts.empty()) mosaic_.clipped[band] = {cuts[band], cuts[count + band], 0, 0};
    }

    check(parameters->get_CCNeedTargetSurface(&hasTarget));
    if (hasTarget) {
        check(parameters->get_CCNuTargetRows(&rows));
        check(parameters->get_CCNuTargetCols(&columns));
        check(parameters->get_CCTargetExtent(array.out()));
        const std::vector<double> sides = valuesOf(array.get());
        if (sides.size() != 4 || !(sides[1] > sides[0]) || !(sides[3] > sides[2]) || rows < 1 || columns < 1 ||
            int64_t{rows} * columns > 1 << 24)
            fail(E_INVALIDARG, "The parameters have no area for the target.");
        target_ = {sides[0], sides[3], (sides[1] - sides[0]) / columns, (sides[3] - sides[2]) / rows, columns, rows};
    }
    Ref<IName> mask;
    Ref<ILongArray> masked;
    check(parameters->get_Name(mask.out()));
    check(parameters->get_CCSourceRasterMaskOIDs(masked.out()));
    if (mask) mask_ = pixelsOfName(mask);
    masked_ = valuesOf(masked.get());
    check(parameters->get_CCIncremental(&isIncremental));
    if (isIncremental) {
        Ref<IFIDSet> ids;
        check(parameters->get_CCIncOIDs(ids.out()));
        wanted_ = ids ? idsOf(ids.get()) : std::vector<int64_t>();
    }
}

bool ColorWorker::isWanted(int64_t image) const {
    return !wanted_ || std::ranges::find(*wanted_, image) != wanted_->end();
}

Ref<IColorCorrectionParameters> ColorWorker::measure(const SourceBands& pixels, const Args& job) const {
    const SourceShape shape = pixels.shape();
    const int32_t bands = mosaic_.bands();
    if (pixels.count != bands || shape.type() != mosaic_.type)
        fail(E_INVALIDARG, "The image has other bands than the mosaic, or other pixels.");
    ImageColors image{job.number<int64_t>("DatasetOID", 0),
                      MapWay(shape.reference, nullptr, mosaic_.reference).toMap(shape.grid.extent()),
                      {}};
    const std::vector<double> ends = perBand(job.required("RasMinMax").object<IDoubleArray>("RasMinMax"), bands, 2),
                              moments =
                                  perBand(job.required("RasMeanStdv").object<IDoubleArray>("RasMeanStdv"), bands, 2);
    if (ends.empty() || moments.empty()) fail(E_INVALIDARG, "The image has no statistics.");
    for (size_t band = 0, count = static_cast<size_t>(bands); band < count; ++band)
        image.bands.push_back({ends[band], ends[count + band], moments[band], moments[count + band]});

    const auto results = create<IColorCorrectionParameters>(classes::ColorCorrectionParameters);
    const GridGeometry cells = GridGeometry::fitted(image.extent, mosaic_.cellSize, mosaic_.cellSize);
    if (cells.cellCount() > int64_t{1} << 28) fail(E_INVALIDARG, "The images are looked at in too small cells.");
    check(results->put_CCNuRasterRows(cells.rows));
    check(results->put_CCNuRasterCols(cells.columns));
    if (!isWanted(image.id) && target_.columns == 0) return results;
    ColorSettings settings = settings_;
    settings.gamma = job.number("PreStretchGamma", 1.0);
    const bool isMasked = masked_.empty() || std::ranges::find(masked_, image.id) != masked_.end();
    const ImageMeasures seen =
        measureImage(pixels, image, mosaic_, target_, settings, isMasked ? mask_ : SourceBands());
    if (seen.preStretch && target_.columns == 0) {
        const auto valuesOfBands = [&](double BandColors::*first, double BandColors::*second) {
            std::vector<double> all;
            for (const auto member : {first, second})
                for (const BandColors& band : seen.stretched) all.push_back(band.*member);
            return newDoubleArray(all);
        };
        check(results->putref_CCMinMax(valuesOfBands(&BandColors::minimum, &BandColors::maximum).get()));
        check(results->putref_CCMeanStdv(valuesOfBands(&BandColors::mean, &BandColors::deviation).get()));
    }
    if (isWanted(image.id)) {
        check(results->putref_CCLocalMeans(newDoubleArray(seen.local.means).get()));
        check(results->putref_CCLocalStds(newDoubleArray(seen.local.deviations).get()));
        if (seen.preStretch) {
            check(results->put_CCNuBands(bands));
            check(results->put_CCClrNuColors(seen.preStretch->entries));
            check(results->put_CCClrMinV(seen.preStretch->first));
            check(results->put_CCClrMaxV(seen.preStretch->last));
            check(results->put_CCClrData(tableOf(*seen.preStretch)));
            check(results->put_CCStretchType(settings.preStretch));
        }
    }
    if (seen.parts.empty()) return results;
    const size_t touched = seen.parts.size() / static_cast<size_t>(bands);
    std::vector<int32_t> places;
    std::vector<double> parts;
    for (size_t i = 0; i < touched; ++i) {
        const int64_t row = seen.touched.row + static_cast<int64_t>(i) / seen.touched.columns,
                      column = seen.touched.column + static_cast<int64_t>(i) % seen.touched.columns;
        places.push_back(static_cast<int32_t>(row * target_.columns + column));
        for (size_t band = 0; band < static_cast<size_t>(bands); ++band) {
            const Moments& part = seen.parts[band * touched + i];
            parts.insert(parts.end(),
                         {part.weight, part.mean, part.weight > 0 ? std::sqrt(part.squares / part.weight) : 0});
        }
    }
    check(results->put_CCNeedTargetSurface(VARIANT_TRUE));
    check(results->putref_CCRasterInTargetWinRowCol(newLongArray(places).get()));
    check(results->putref_CCRasterInTargetWinHist(newDoubleArray(parts).get()));
    return results;
}

}  // namespace vexa
