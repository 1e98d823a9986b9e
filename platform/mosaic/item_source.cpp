#include "platform/mosaic/item_source.h"

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/depth.h"
#include "platform/core/scratch.h"
#include "platform/function_rasters/function_file.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"

#include <cpl_vsi.h>

#include <algorithm>
#include <list>
#include <mutex>

namespace vexa {
namespace {

constexpr size_t mostOpen = 100;  // each has a handle for every thread that reads it

// Of all catalogs, the last one first. Never destroyed: sources may outlive the end of main.
std::mutex& recentMutex = *new std::mutex;
auto& recent = *new std::list<std::shared_ptr<RasterSource>>;

void keepOpen(const std::shared_ptr<RasterSource>& file) {
    std::shared_ptr<RasterSource> closed;  // when the lock is gone
    const std::lock_guard lock(recentMutex);
    const auto known = std::ranges::find(recent, file);
    if (known != recent.end()) return recent.splice(recent.begin(), recent, known);
    recent.push_front(file);
    if (recent.size() <= mostOpen) return;
    closed = std::move(recent.back());
    recent.pop_back();
}

class ItemSource final : public PixelSource, public ColoredSource {
public:
    explicit ItemSource(const ItemRecord& item)
        : path_(item.raster.path),
          content_(item.file),
          colors_(item.colors),
          shape_(std::make_shared<const SourceShape>(shapeOf(item.raster))) {
        for (const BandInfo& band : item.raster.bands) hasColors_.push_back(band.hasColors);
    }

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override {
        const Deeper here;
        return isFunctionFile(path_) && open()->isSerial();
    }
    bool isCostly() const override { return isFunctionFile(path_); }
    Colors colors(int32_t band) const override {
        if (!hasColors_.at(static_cast<size_t>(band) - 1)) return {};
        return colors_.empty() ? open()->colors(band) : colors_;
    }

private:
    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        const Deeper here;  // a function raster can show the very catalog that it is an image of
        const std::shared_ptr<RasterSource> file = open();
        keepOpen(file);
        file->read(first, area, planes, resampling);
    }

    std::shared_ptr<RasterSource> open() const {
        const std::lock_guard lock(mutex_);
        if (auto file = file_.lock()) return file;
        std::shared_ptr<RasterSource> file = content_.empty() ? openImage(path_) : openImage(content_);
        const auto now = file->shape();
        if (now->grid != shape_->grid || now->bands != shape_->bands)
            fail(E_FAIL, path_ + " has changed since it came into its catalog.");
        file_ = file;
        return file;
    }

    const std::string path_;
    const std::vector<uint8_t> content_;
    const Colors colors_;  // older rows don't tell them
    const std::shared_ptr<const SourceShape> shape_;
    std::vector<bool> hasColors_;
    mutable std::mutex mutex_;
    mutable std::weak_ptr<RasterSource> file_;
};

}  // namespace

std::shared_ptr<RasterSource> openImage(const std::string& path) {
    return RasterSource::open(isFunctionFile(path) ? nameOf(pixelsOf(openDataset(path).get()).source) : path);
}

MemoryFolder::MemoryFolder() : path("/vsimem/" + GetUniqueName("row_")) {}
MemoryFolder::~MemoryFolder() { VSIRmdirRecursive(path.c_str()); }

std::shared_ptr<RasterSource> openImage(std::span<const uint8_t> file) {
    struct Opened {
        MemoryFolder folder;  // goes after the source
        std::shared_ptr<RasterSource> source;
    };
    const auto opened = std::make_shared<Opened>();
    const std::string path = opened->folder.path + "/pixels.tif";
    files::write(path, {reinterpret_cast<const char*>(file.data()), file.size()});
    opened->source = RasterSource::open(path);
    return {opened, opened->source.get()};
}

std::shared_ptr<const PixelSource> newItemSource(const ItemRecord& item) { return std::make_shared<ItemSource>(item); }

Ref<IRasterDataset2> newItemPixels(const ItemRecord& item) {
    const auto pixels = newItemSource(item);
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    check(dataset.query<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
    check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
    return dataset;
}

}  // namespace vexa
