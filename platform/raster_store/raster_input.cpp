/*
 * Turns whatever a caller passes as a raster (a path, a name object, a dataset, a band, a function
 * template or a raster) into an IRaster or into pixels to read. Both ways start with openedInput,
 * which opens paths and names and hands other objects on. shownPixels then looks for the shortest
 * way to the pixels: the file itself, the file overlaid with the unsaved edits of its dataset, or
 * else a raster made by rasterBehind. The file may be read directly only if its native cells
 * already lie in the map.
 */
#include "platform/raster_core/bands_in.h"
#include "platform/raster_store/raster_input.h"

#include <vexa/function_raster.h>

#include "platform/com/activation.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/path_tests.h"

namespace vexa {
namespace {

// The pixels of a file with the unsaved edits of its dataset. Bands that the dataset doesn't have, or that were closed
// with it, are read from the file.
class EditedFile final : public PixelSource {
public:
    // Uses the member file_, because the parameter has been moved from by then. Slots that get no
    // band stay null, which sourceOf takes as a band to read from the file.
    EditedFile(std::shared_ptr<const RasterSource> file, const Ref<IUnknown>& dataset)
        : file_(std::move(file)), bands_(file_->shape()->bands.size()) {
        for (const Ref<IRasterBand>& band : bandsIn(dataset.get())) {
            Ref<IRasterDataset> owner;
            check(band->get_RasterDataset(owner.out()));
            if (!sameObject(owner.get(), dataset.get())) continue;  // callers may have added bands of other datasets
            // firstBand counts from 1 and the slots from 0. at() throws if the dataset numbers a
            // band beyond those of the file.
            bands_.at(static_cast<size_t>(pixelsOf(band.get()).firstBand - 1)) = band.query<IPixelSource>();
        }
    }
    std::shared_ptr<const SourceShape> shape() const override { return file_->shape(); }
    Origin originOf(int32_t band) const override { return {file_, band}; }
    bool isSerial() const override { return file_->isSerial(); }
    bool isCostly() const override { return file_->isCostly(); }
    bool keepsFractions() const override { return true; }
    // The sources are looked up at each call, because a band can gain or lose its own source after
    // construction.
    uint64_t revision() const override {
        uint64_t last = 0;
        for (size_t i = 0; i < bands_.size(); ++i) last = std::max(last, sourceOf(i).source->revision());
        return last;
    }
    // Compares objects, not pixels: a band counts as edited once its source isn't file_ itself. So
    // bands without edits must hand out the very RasterSource that was given to the constructor.
    bool hasEdits() const {
        for (size_t i = 0; i < bands_.size(); ++i)
            if (sourceOf(i).source != file_) return true;
        return false;
    }

private:
    // Takes the index from 0, but SourceBands counts from 1: index 2 without a source of its own
    // gives band 3 of the file. Any answer but S_OK leads to the file, too.
    SourceBands sourceOf(size_t band) const {
        SourceBands own;
        if (bands_[band] && bands_[band]->GetPixelSource(&own) == S_OK) return own;
        return {file_, static_cast<int32_t>(band + 1), 1};
    }
    // Consecutive bands without edits are read in one call.
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        const auto start = static_cast<size_t>(firstBand - 1);
        for (size_t i = 0, end; i < planes.size(); i = end) {
            const SourceBands band = sourceOf(start + i);
            // Only bands of the file are joined; an edited band is read alone from its own source.
            // If bands 1 to 4 are wanted and 3 has edits, the calls read 1 and 2 together, then 3,
            // then 4. As end starts at i + 1, each round reads at least one plane.
            for (end = i + 1; end < planes.size() && band.source == file_ && sourceOf(start + end).source == file_;)
                ++end;
            band.source->read(band.firstBand, area, planes.subspan(i, end - i), resampling);
        }
    }

    // Must stay declared before bands_, whose size is taken from it during construction.
    const std::shared_ptr<const RasterSource> file_;
    std::vector<Ref<IPixelSource>> bands_;  // by their number in the file
};

// True if the object's native cells lie in the map without a transform.
bool liesInMap(const Ref<IUnknown>& object) {
    const auto geoDataset = object.query<IGeoDataset2>();
    if (!geoDataset) return false;
    Ref<IGeodataXform> xform;
    Ref<IEnvelope> shown, own;
    check(geoDataset->get_GeodataXform(xform.out()));
    // Any transform settles the answer, whatever it does. Without one, the extents must still be
    // exactly equal.
    if (xform) return false;
    check(geoDataset->get_Extent(shown.out()));
    check(geoDataset->get_NativeExtent(own.out()));
    return boxOf(shown.get()) == boxOf(own.get());
}

}  // namespace

Ref<IUnknown> openDataset(const std::string& path) {
    const auto dataset = create<IRasterDataset>(datasetClass(path));
    check(dataset->OpenFromFile(Bstr(path)));
    return dataset;
}

Ref<IUnknown> openedInput(const Variant& input) {
    if (input.type() == VT_BSTR) return openDataset(absolutePath(input.text()));
    const Ref<IUnknown> object = input.object();
    if (!object) fail(E_INVALIDARG, "This is neither a raster nor the path of one.");
    // Tested before IName, so an object that offers both is returned as it is and not opened
    // again.
    if (object.query<IRasterDataset>()) return object;
    if (const auto name = object.query<IName>()) {
        Ref<IUnknown> dataset;
        check(name->Open(dataset.out()));
        return dataset;
    }
    return object;
}

Ref<IRaster> rasterBehind(const Variant& input) {
    Ref<IUnknown> object = openedInput(input);
    auto raster = object.query<IRaster>();
    if (raster) return raster;
    // The template becomes a dataset, which then takes the same way to a raster as other datasets
    // below.
    if (object.query<IFunctionTemplate>()) {
        const auto computed = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(computed->Init(object.get(), nullptr));
        object = computed;
    }
    // CreateDefaultRaster serves only datasets that lack IRasterDataset2. Objects that are neither
    // leave the raster null and fail below.
    if (const auto all = object.query<IRasterDataset2>()) check(all->CreateFullRaster(raster.out()));
    else if (const auto dataset = object.query<IRasterDataset>()) check(dataset->CreateDefaultRaster(raster.out()));
    if (!raster) fail(E_INVALIDARG, "This is neither a raster nor a dataset of one.");
    return raster;
}

// The source is passed on by name: nameOf gives a text that OpenFromFile takes like a path.
Ref<IRaster> rasterOver(const std::shared_ptr<const PixelSource>& source) {
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    check(dataset.query<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
    check(dataset->OpenFromFile(Bstr(nameOf(source))));
    Ref<IRaster> raster;
    check(dataset->CreateFullRaster(raster.out()));
    return raster;
}

SourceBands shownPixels(const Variant& input) {
    const Ref<IUnknown> object = openedInput(input);
    // A dataset that is also a pixel source doesn't end here. fileBehind gives null for it, so it
    // is read through a raster.
    if (object.query<IRaster>() || (object.query<IPixelSource>() && !object.query<IRasterDataset>()))
        return pixelsOf(object.get());
    if (object.query<IRasterBand>()) return pixelsOf((liesInMap(object) ? object : rasterBehind(input)).get());
    const std::shared_ptr<RasterSource> file = fileBehind(object);
    // Passes on the opened object instead of the input, so that a path isn't opened a second time.
    if (!file || !liesInMap(object)) return pixelsOf(rasterBehind(Variant(object)).get());
    const auto edited = std::make_shared<const EditedFile>(file, object);
    const auto count = static_cast<int32_t>(file->shape()->bands.size());
    // Without edits the overlay is dropped, and callers read the file with no detour.
    if (edited->hasEdits()) return {edited, 1, count};
    return {file, 1, count};
}

std::shared_ptr<RasterSource> fileBehind(const Ref<IUnknown>& dataset) {
    if (!dataset.query<IKestrowRasterDataset>() || dataset.query<IPixelSource>()) return nullptr;
    Bstr path;
    check(dataset.query<IRasterDataset2>()->get_CompleteName(path.out()));
    // A dataset can lack a path, or have one that belongs to another dataset class. Neither counts
    // as a file here.
    const bool isFile = !path.str().empty() && datasetClass(path.str()) == classes::RasterDataset;
    return isFile ? RasterSource::open(path.str()) : nullptr;
}

// Unlike shownPixels, this keeps the overlay even if there are no edits yet. The file must not be
// null, since the constructor asks for its shape.
std::shared_ptr<const PixelSource> editedPixels(const std::shared_ptr<RasterSource>& file,
                                                const Ref<IUnknown>& dataset) {
    return std::make_shared<EditedFile>(file, dataset);
}

}  // namespace vexa
