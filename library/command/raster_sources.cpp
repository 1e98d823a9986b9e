/*
 * Turns datasets, paths and slice definitions into rasters that commands can read. Most of the
 * work is done by function datasets: a helper fills an arguments object, `computedDataset` joins
 * it to a new function, and `rasterOf` creates the full raster over the result. Opening by path
 * goes through `rasterOf` too, which is where image space is handled. Pyramid levels take another
 * way, with a coarser grid and a pixel source that reads in whole cells. Errors are thrown, so the
 * returned references need no status check.
 */
#include "command/raster_sources.h"

#include <vexa/function_raster.h>
#include <vexa/image_space.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/function_rasters/chosen_slices.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/slices/slices.h"

#include <algorithm>
#include <numeric>

namespace vexa {
namespace {

// Reads a raster in whole cells only, even if the pixels behind it are finer.
class WholeCells final : public CellSource {
public:
    explicit WholeCells(SourceBands pixels) : pixels_(std::move(pixels)) {}
    std::shared_ptr<const SourceShape> shape() const override { return pixels_.source->shape(); }
    Origin originOf(int32_t band) const override { return {pixels_.source, band}; }
    bool isSerial() const override { return pixels_.source->isSerial(); }
    bool isCostly() const override { return pixels_.source->isCostly(); }

private:
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override {
        pixels_.source->read(firstBand, asArea(window), planes);
    }
    const SourceBands pixels_;
};

// The function object is created without settings of its own, so what it has to know must be in
// `arguments` before this call.
Ref<IUnknown> computedDataset(const Guid& function, const Ref<IUnknown>& arguments) {
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(dataset->Init(create<IUnknown>(function).get(), arguments.get()));
    return dataset;
}

}  // namespace

// Image space is a request, not a condition: if the helper answers with a success code other than
// S_OK, the code falls through to the map raster at the end. A failure code is thrown by `check`
// instead.
Ref<IRaster> rasterOf(IUnknown* dataset, bool inImageSpace) {
    const auto source = queryAs<IRasterDataset2>(dataset);
    if (!source) fail(E_INVALIDARG, "The object is no raster dataset, so it can't be read.");
    Ref<IRaster> raster;
    if (inImageSpace) {
        const auto space = create<IImageCoordinateSystemHelper>(classes::ImageCoordinateSystemHelper);
        Ref<ISpatialReference> found;
        check(space->put_Topup(VARIANT_FALSE));
        check(space->putref_Dataset(dataset));
        if (check(space->get_ImageCoordinateSystem(found.out())) == S_OK) {
            // This object works by its lifetime. It has to exist while the raster is created and
            // transformed, so it must stay a named local in this block.
            const ImagesAsTaken here;
            check(withChosenSlices(source).query<IRasterDataset2>()->CreateFullRaster(raster.out()));
            check(space->ApplyToRaster(raster.get()));
            return raster;
        }
    }
    check(source->CreateFullRaster(raster.out()));
    return raster;
}

Ref<IRaster> levelOf(const Ref<IRaster>& raster, int32_t level) {
    if (level < 1) return raster;
    const GridGeometry whole = gridOf(raster.get());
    // Rounds up, so that a partly filled last cell is kept: 5 columns at level 1 give (5 + 1) >> 1
    // = 3. The sum is made in 64 bits, because a large count plus 2^30 - 1 would overflow 32 bits.
    const auto cells = [&](int32_t all) { return std::max<int64_t>(1, (all + (int64_t{1} << level) - 1) >> level); };
    // `cells` is first called below this check, so its shift is by 30 bits at most.
    if (level > 30) fail(E_INVALIDARG, "No raster has so many levels.");
    // The extent stays and is divided by the new counts. Where a count was rounded up, cells are
    // therefore a little smaller than twice the size per level: 5 columns of 10 units become 3 of
    // about 16.7.
    setGrid(raster.get(), GridGeometry::divided(whole.extent(), static_cast<int32_t>(cells(whole.columns)),
                                                static_cast<int32_t>(cells(whole.rows))));
    return rasterOver(std::make_shared<const WholeCells>(pixelsOf(raster.get())));
}

Ref<IRaster> openRaster(const std::string& path, bool inImageSpace) {
    if (path.empty()) fail(E_INVALIDARG, "The path of the raster is missing.");
    return rasterOf(openDataset(path).get(), inImageSpace);
}

Ref<IRasterDataset2> withSlices(IUnknown* raster, IMultidimensionalDefinition* definition) {
    const auto arguments = create<ISliceFilterFunctionArguments>(classes::SliceFilterFunctionArguments);
    check(arguments->putref_Raster(raster));
    check(arguments->putref_Definition(definition));
    return computedDataset(classes::SliceFilterFunction, arguments).query<IRasterDataset2>();
}
Ref<IRaster> chosenSlices(IUnknown* raster, IMultidimensionalDefinition* definition) {
    return rasterOf(withSlices(raster, definition).get(), false);
}

// The order of `bands` becomes the order of bands in the result, which is how `openVariable`
// sorts. Indexes count from 0 and may not be negative.
static Ref<IRaster> bandsOf(IRaster* raster, std::span<const int32_t> bands) {
    const auto arguments = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(arguments->putref_Raster(raster));
    check(arguments->putref_Bands(newLongArray(bands).get()));
    return rasterOf(computedDataset(classes::BandExtractionFunction, arguments).get(), false);
}
Ref<IRaster> bandOf(IRaster* raster, int32_t band) {
    // The upper end isn't tested here; an index beyond the last band is left to the extraction
    // function.
    if (!raster || band < 0) fail(E_INVALIDARG, "There is no such band.");
    return bandsOf(raster, {&band, 1});
}

Ref<IRaster> openVariable(const std::string& path, const std::string& dimension, bool inImageSpace) {
    const Ref<IUnknown> dataset = openDataset(path);
    const Ref<IRaster> raster = rasterOf(dataset.get(), inImageSpace);
    if (dimension.empty()) return raster;
    const auto file = fileBehind(dataset);
    const std::optional<Slices> slices = file ? slicesOfBands(*file) : std::nullopt;
    if (!slices) return raster;  // most formats don't tell what their bands are
    const auto wanted = std::ranges::find_if(
        slices->dimensions, [&](const SliceDimension& one) { return equalNoCase(one.name, dimension); });
    if (wanted == slices->dimensions.end())
        fail(E_INVALIDARG, path + " has no slices along a dimension \"" + dimension + "\".");
    // `values[i]` is the place of band i along the dimension, so the list starts as 0, 1, 2 and so
    // on and is then sorted by these values.
    std::vector<int32_t> bands(wanted->values.size());
    std::iota(bands.begin(), bands.end(), 0);
    // Stable, so bands with equal values keep the order of the file. Values 0, 10, 0, 10 give the
    // bands 0, 2, 1, 3.
    std::ranges::stable_sort(bands, {}, [&](int32_t band) { return wanted->values[static_cast<size_t>(band)]; });
    // If sorting moved nothing, the raster is returned as it is, without another function above
    // it.
    return std::ranges::is_sorted(bands) ? raster : bandsOf(raster.get(), bands);
}

Ref<IRaster> slicesAsBands(IMultidimensionalRaster2* raster, std::string variable, std::string dimension) {
    if (!raster) fail(E_INVALIDARG, "There is no raster with slices.");
    // Fills in a missing name. A given name isn't compared with the list, so a wrong one has to
    // fail in the calls that use it.
    const auto orFirst = [](std::string& name, const Ref<IStringArray>& all) {
        const std::vector<std::string> names = valuesOf(all.get());
        if (names.empty()) fail(E_INVALIDARG, "The raster has no such slices.");
        if (name.empty()) name = names.front();
    };
    Ref<IStringArray> variables, dimensions;
    Ref<IMultidimensionalInfo> info;
    Ref<IDoubleArray> values;
    check(raster->get_Variables(variables.out()));
    orFirst(variable, variables);
    check(raster->get_MultidimensionalInfo(info.out()));
    if (!info) fail(E_FAIL, "The raster doesn't tell its slices.");
    // The dimensions are those of one variable, so the variable's name must be settled before this
    // call.
    check(info->GetDimensions(Bstr(variable), dimensions.out()));
    orFirst(dimension, dimensions);
    check(info->GetValues(Bstr(dimension), Bstr(variable), values.out()));

    const Ref<IArray> slices = newArray();
    // Start and end of the range are the same value, which selects one position per raster. The
    // bands follow the order in which `GetValues` lists the values.
    for (const double value : valuesOf(values.get()))
        check(slices->Add(chosenSlices(raster, newDefinition({{variable, dimension, {value}, {value}}}).get()).get()));
    const auto bands = create<IBandCompositeFunctionArguments>(classes::BandCompositeFunctionArguments);
    check(bands->putref_Rasters(slices.get()));
    return rasterOf(computedDataset(classes::BandCompositeFunction, bands).get(), false);
}

}  // namespace vexa
