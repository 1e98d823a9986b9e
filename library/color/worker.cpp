/*
 * Measures an image for a colour correction whose settings arrive as a parameter set. The
 * constructor reads and checks what all images share: bands, range, stretch, target, mask and the
 * list of wanted images. measure() then takes the statistics of one image from its job, has the
 * pixels measured and packs the results into a new parameter set. It leaves the worker unchanged,
 * so one worker can measure image after image. Arrays with two values for every band hold the
 * first value of all bands, then the second of all bands.
 */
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
    // An empty array passes, because not all callers need the values. Those that do have to check
    // for it themselves.
    if (!values.empty() && values.size() != static_cast<size_t>(bands) * each)
        fail(E_INVALIDARG, "Statistics of colours are for other bands than the images have.");
    return values;
}

// Opens the mask as a raster with all bands of its dataset. An object that isn't a raster dataset
// gives a null query and is refused.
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
    // The first dimension of a SAFEARRAY varies fastest, so the entries of one band lie side by
    // side and the table can be copied as it is, band after band.
    const SAFEARRAYBOUND bounds[] = {{static_cast<uint32_t>(map.entries), 0}, {static_cast<uint32_t>(map.bands), 0}};
    const bool isWide = map.entries > 256;
    SafeArray array(SafeArrayCreate(isWide ? VT_UI2 : VT_UI1, 2, bounds));
    if (!array) throw std::bad_alloc();
    if (isWide) std::memcpy(array.get()->data, map.table.data(), map.table.size() * sizeof(uint16_t));
    else std::ranges::copy(map.table, static_cast<uint8_t*>(array.get()->data));
    return Variant(std::move(array));
}

// What all images have in common, and the range that they are corrected to.
MosaicColors mosaicIn(IColorCorrectionParameters& parameters) {
    MosaicColors mosaic;
    int32_t bands = 0, type = 0;
    Ref<ISpatialReference> reference;
    Ref<IDoubleArray> range;
    check(parameters.get_CCNuBands(&bands));
    check(parameters.get_PixelType(&type));
    check(parameters.get_CCNormalCellSize(&mosaic.cellSize));
    check(parameters.get_SpatialReference(reference.out()));
    check(parameters.get_CCMinMaxInclusive(range.out()));
    mosaic.type = static_cast<rstPixelType>(type);
    mosaic.reference = systemOf(reference.get());
    // The negated comparison also refuses a cell size that is NaN.
    if (bands < 1 || bands > 65536 || !(mosaic.cellSize > 0) || !isInteger(mosaic.type) ||
        bitsPerPixel(mosaic.type) > 16)
        fail(E_INVALIDARG, "The parameters tell of no images whose colours can be corrected.");
    // One element for each band has to exist before readStretch() fills in means and cuts by the
    // band's index.
    mosaic.tellsOpacity.resize(static_cast<size_t>(bands));
    mosaic.averages.resize(mosaic.tellsOpacity.size());
    mosaic.clippedBands.resize(mosaic.tellsOpacity.size());
    // All bands share one range, from the lowest minimum to the highest maximum. For three bands,
    // 10, 20, 5, 200, 180, 250 gives 5 to 250. Without values the range keeps its default.
    if (const std::vector<double> ends = perBand(range, bands, 2); !ends.empty())
        mosaic.range = correctedRange(mosaic.type, {*std::min_element(ends.begin(), ends.begin() + bands),
                                                    *std::max_element(ends.begin() + bands, ends.end())});
    return mosaic;
}

// Reads what the stretch by percent leads to: the mean of each band, and its range without the clipped ends.
void readStretch(IColorCorrectionParameters& parameters, bool isByPercent, MosaicColors& mosaic) {
    // Needs the number of bands, so mosaicIn() has to run before it.
    Ref<IDoubleArray> meanOfBands, cutsOfBands;
    check(parameters.get_CCTarMeanStdPxlVs(meanOfBands.out()));
    check(parameters.get_CCStretchLowerUpperCutVs(cutsOfBands.out()));
    const std::vector<double> means = perBand(meanOfBands, mosaic.bands(), 1),
                              cuts = perBand(cutsOfBands, mosaic.bands(), 2);
    // Other stretches can do without these values, and then the elements stay as they were
    // created.
    if (isByPercent && (means.empty() || cuts.empty()))
        fail(E_INVALIDARG, "The parameters don't say what images are stretched to.");
    for (size_t band = 0, count = mosaic.averages.size(); band < count; ++band) {
        if (!means.empty()) mosaic.averages[band].mean = means[band];
        // The upper cuts follow the lower ones: with three bands, band 1 has cuts[1] and cuts[4].
        // Mean and deviation of the clipped range aren't sent and are set to 0.
        if (!cuts.empty()) mosaic.clippedBands[band] = {cuts[band], cuts[count + band], 0, 0};
    }
}

// The cells of the target surface; none if no target was requested.
GridGeometry targetIn(IColorCorrectionParameters& parameters) {
    VARIANT_BOOL hasTarget = VARIANT_FALSE;
    int32_t rows = 0, columns = 0;
    Ref<IDoubleArray> extent;
    check(parameters.get_CCNeedTargetSurface(&hasTarget));
    // A geometry without columns is the sign by which measure() knows that no target is wanted.
    if (!hasTarget) return {};
    check(parameters.get_CCNuTargetRows(&rows));
    check(parameters.get_CCNuTargetCols(&columns));
    check(parameters.get_CCTargetExtent(extent.out()));
    const std::vector<double> sides = valuesOf(extent.get());
    // The sides come as least x, greatest x, least y, greatest y. The product is computed in 64
    // bits, since 100000 x 100000 would overflow 32 bits and might pass the limit. The limit also
    // keeps the cell numbers of giveParts() within 32 bits.
    if (sides.size() != 4 || !(sides[1] > sides[0]) || !(sides[3] > sides[2]) || rows < 1 || columns < 1 ||
        int64_t{rows} * columns > 1 << 24)
        fail(E_INVALIDARG, "The parameters have no area for the target.");
    // The box takes both least coordinates before the greatest ones, hence the changed order.
    return GridGeometry::divided({sides[0], sides[2], sides[1], sides[3]}, columns, rows);
}

void giveStretchedColors(const std::vector<BandColors>& bands, IColorCorrectionParameters& results) {
    const auto valuesOfBands = [&](double BandColors::*first, double BandColors::*second) {
        std::vector<double> all;
        // The outer loop runs over the members, which gives the order that perBand() expects:
        // minimums 1, 2 and maximums 8, 9 become 1, 2, 8, 9.
        for (const auto member : {first, second})
            for (const BandColors& band : bands) all.push_back(band.*member);
        return newDoubleArray(all);
    };
    check(results.putref_CCMinMax(valuesOfBands(&BandColors::minimum, &BandColors::maximum).get()));
    check(results.putref_CCMeanStdv(valuesOfBands(&BandColors::mean, &BandColors::deviation).get()));
}

void giveStretch(const LevelMap& levels, int32_t method, IColorCorrectionParameters& results) {
    check(results.put_CCNuBands(levels.bands));
    check(results.put_CCClrNuColors(levels.entries));
    check(results.put_CCClrMinV(levels.firstEntry));
    check(results.put_CCClrMaxV(levels.lastEntry));
    check(results.put_CCClrData(tableOf(levels)));
    check(results.put_CCStretchType(method));
}

// For each cell of the target that the image touches: its number, and weight, mean and deviation of each band.
void giveParts(const ImageMeasures& measures, int32_t targetColumns, size_t bands,
               IColorCorrectionParameters& results) {
    const CellWindow& touchedCells = measures.touchedCells;
    // `parts` holds all touched cells of the first band, then those of the next. `bands` must not
    // be 0.
    const size_t cells = measures.parts.size() / bands;
    std::vector<int32_t> places;
    std::vector<double> parts;
    for (size_t i = 0; i < cells; ++i) {
        // Counts through the window of touched cells row by row and converts to a number in the
        // whole target. If the window starts at row 2 and column 3 and has 4 columns, cell 5 is in
        // row 3 and column 4, which is number 34 in a target of 10 columns.
        const int64_t row = touchedCells.row + static_cast<int64_t>(i) / touchedCells.columns,
                      column = touchedCells.column + static_cast<int64_t>(i) % touchedCells.columns;
        places.push_back(static_cast<int32_t>(row * targetColumns + column));
        for (size_t band = 0; band < bands; ++band) {
            const Moments& part = measures.parts[band * cells + i];
            // Here the bands of one cell follow each other, unlike in the measurements. Squares of
            // 50 with a weight of 2 give a deviation of 5; a band without weight gets 0, as
            // dividing by it would give NaN.
            parts.insert(parts.end(),
                         {part.weight, part.mean, part.weight > 0 ? std::sqrt(part.squares / part.weight) : 0});
        }
    }
    check(results.put_CCNeedTargetSurface(VARIANT_TRUE));
    check(results.putref_CCRasterInTargetWinRowCol(newLongArray(places).get()));
    check(results.putref_CCRasterInTargetWinHist(newDoubleArray(parts).get()));
}

}  // namespace

ColorWorker::ColorWorker(IColorCorrectionParameters* parameters) {
    if (!parameters) fail(E_POINTER);
    check(parameters->get_CCStretchType(&settings_.preStretch));
    check(parameters->get_CCSurfaceType(&settings_.surface));
    mosaic_ = mosaicIn(*parameters);
    readStretch(*parameters, settings_.preStretch == StretchByPercent, mosaic_);
    target_ = targetIn(*parameters);
    Ref<IName> mask;
    Ref<ILongArray> masked;
    check(parameters->get_Name(mask.out()));
    check(parameters->get_CCSourceRasterMaskOIDs(masked.out()));
    if (mask) mask_ = pixelsOfName(mask);
    maskedImages_ = valuesOf(masked.get());
    VARIANT_BOOL isIncremental = VARIANT_FALSE;
    check(parameters->get_CCIncremental(&isIncremental));
    // Without a value, `wantedImages_` lets every image be measured.
    if (!isIncremental) return;
    Ref<IFIDSet> ids;
    check(parameters->get_CCIncOIDs(ids.out()));
    // An incremental run without ids gets an empty list, which is different from no list: no image
    // is wanted then.
    wantedImages_ = ids ? idsOf(ids.get()) : std::vector<int64_t>();
}

ImageColors ColorWorker::imageIn(const Args& job, const SourceBands& pixels) const {
    const SourceShape shape = pixels.shape();
    const int32_t bands = mosaic_.bands();
    // Statistics and settings are matched to the pixels by the band's index, so the number of
    // bands must agree before anything is read.
    if (pixels.count != bands || shape.type() != mosaic_.type)
        fail(E_INVALIDARG, "The image has other bands than the mosaic, or other pixels.");
    // The extent is converted to the mosaic's reference, in which the target and the cell size are
    // given.
    ImageColors image{job.number<int64_t>("DatasetOID", 0),
                      MapWay(shape.reference, nullptr, mosaic_.reference).toMap(shape.grid.extent()),
                      {}};
    const auto valuesIn = [&](const char* name) {
        return perBand(job.required(name).object<IDoubleArray>(name), bands, 2);
    };
    const std::vector<double> ends = valuesIn("RasMinMax"), moments = valuesIn("RasMeanStdv");
    // perBand() accepts empty arrays, but an image can't be measured without these values.
    if (ends.empty() || moments.empty()) fail(E_INVALIDARG, "The image has no statistics.");
    for (size_t band = 0, count = static_cast<size_t>(bands); band < count; ++band)
        image.bands.push_back({ends[band], ends[count + band], moments[band], moments[count + band]});
    return image;
}

Ref<IColorCorrectionParameters> ColorWorker::measure(const SourceBands& pixels, const Args& job) const {
    const ImageColors image = imageIn(job, pixels);
    const GridGeometry cells = GridGeometry::fitted(image.extent, mosaic_.cellSize, mosaic_.cellSize);
    // The limit of 2^28 cells is reached by 16384 x 16384. It is checked before any pixels are
    // measured.
    if (cells.cellCount() > int64_t{1} << 28) fail(E_INVALIDARG, "The images are looked at in too small cells.");
    const auto results = create<IColorCorrectionParameters>(classes::ColorCorrectionParameters);
    check(results->put_CCNuRasterRows(cells.rows));
    check(results->put_CCNuRasterCols(cells.columns));
    const bool isWanted = !wantedImages_ || std::ranges::count(*wantedImages_, image.id) > 0,
               hasTarget = target_.columns > 0;
    // An image that isn't wanted still has to be measured if there is a target, since it
    // contributes to its cells. Otherwise the size in cells is the whole answer.
    if (!isWanted && !hasTarget) return results;

    // The gamma belongs to the job and not to the correction, so it goes into a copy; the worker's
    // own settings serve the next image too.
    ColorSettings settings = settings_;
    settings.gamma = job.number("PreStretchGamma", 1.0);
    // An empty list means that the mask applies to all images. Images missing from a list with ids
    // are measured with an empty mask.
    const bool isMasked = maskedImages_.empty() || std::ranges::count(maskedImages_, image.id) > 0;
    const ImageMeasures measures =
        measureImage(pixels, image, mosaic_, target_, settings, isMasked ? mask_ : SourceBands());
    // The colours after the stretch are returned if no target was requested, also when the stretch
    // table itself follows below.
    if (measures.preStretch && !hasTarget) giveStretchedColors(measures.stretchedColors, *results);
    if (isWanted) {
        check(results->putref_CCLocalMeans(newDoubleArray(measures.localSurface.means).get()));
        check(results->putref_CCLocalStds(newDoubleArray(measures.localSurface.deviations).get()));
        if (measures.preStretch) giveStretch(*measures.preStretch, settings.preStretch, *results);
    }
    // Parts are returned for unwanted images as well, whereas local surfaces and stretch tables
    // are kept to the wanted ones.
    if (!measures.parts.empty()) giveParts(measures, target_.columns, image.bands.size(), *results);
    return results;
}

}  // namespace vexa
