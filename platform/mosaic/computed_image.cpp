#include "platform/mosaic/computed_image.h"

#include "platform/com/error.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/function_file.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/mosaic/catalog_state.h"
#include "platform/mosaic/item_source.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/value_scale.h"

namespace vexa {
namespace {

int64_t stateOfFiles(const std::string& path) {
    return IsMosaicDataset(path) ? stateOfCatalog(path) : stampOfAll({stampOf(path)});
}

// The pixels of a function may be the numbers of a file, and the name tells the scale that they have now.
std::shared_ptr<RasterSource> openFunction(const Ref<IUnknown>& function, const std::string& path) {
    return RasterSource::open(nameOf(withFixedScale(pixelsBehind(Variant(function)), path)));
}

}  // namespace

ComputedImage::ComputedImage(const std::string& path)
    : path_(path),
      files_(stateOfFiles(path)),
      function_(isFunctionFile(path) ? openDataset(path) : nullptr),
      shown_(shownNow()),
      pixels_(function_ ? openFunction(function_, path_) : openImage(path)) {}

uint64_t ComputedImage::shownNow() const {
    if (IsMosaicDataset(path_)) return MosaicStore::open(path_).stateOfShown();
    const auto revision = function_.query<IArgumentsRevision>();
    return revision ? revision->revision() : 0;
}

std::shared_ptr<ComputedImage> ComputedImage::openAgain() {
    try {
        const int64_t files = stateOfFiles(path_);
        if (function_ && files != files_) return std::make_shared<ComputedImage>(path_);
        if (!function_ && files == files_) return nullptr;
        // Statistics are stored in a catalog, too, and readers may leave an empty log beside it.
        const uint64_t shown = shownNow();
        if (shown == shown_) {
            files_ = files;
            return nullptr;
        }
        auto next = std::make_shared<ComputedImage>(*this);
        next->files_ = files;
        next->shown_ = shown;
        // A catalog isn't opened as a dataset, which would update its rows first, and wait for others who write to it.
        next->pixels_ = function_ ? openFunction(function_, path_)
                                  : RasterSource::open(nameOf(newCatalogSource(MosaicStore::open(path_))));
        return next;
    } catch (const Failure& failure) {
        if (failure.code() == E_OUTOFMEMORY) throw;
        return nullptr;
    }
}

}  // namespace vexa
