#include "platform/raster_store/raster_source.h"

#include "platform/core/file.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/companion_draft.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/handle_pool.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/window_read.h"

namespace vexa {

namespace {

SourceShape shapeOf(const RasterInfo& info) {
    SourceShape shape{info.grid(), info.gridReference(), {}};
    for (const BandInfo& band : info.bands) shape.bands.push_back({band.type, band.noData});
    return shape;
}

}  // namespace

struct RasterSource::State {
    explicit State(const std::string& path) : handles(path) {}

    mutable HandlePool handles;
    mutable std::mutex infoMutex;
    std::shared_ptr<const RasterInfo> info;
    std::shared_ptr<const SourceShape> shape;

    // While something is written and not yet flushed, everybody reads through the writer's handle, one after the other.
    std::atomic<bool> isWriting = false;
    mutable std::mutex writerMutex;
    DatasetHandle writer;
    std::atomic<uint64_t> revision = newRevision();

    void describe(GDALDataset& dataset) {
        auto described = std::make_shared<const RasterInfo>(describeRaster(handles.path(), dataset));
        auto shown = std::make_shared<const SourceShape>(shapeOf(*described));
        const std::lock_guard lock(infoMutex);
        info = std::move(described);
        shape = std::move(shown);
    }
};

RasterSource::RasterSource(std::unique_ptr<State> state) : state_(std::move(state)) {}

RasterSource::~RasterSource() {
    if (!state_->writer) return;
    const GdalErrors errors(path());
    state_->writer.reset();
}

std::shared_ptr<RasterSource> RasterSource::open(const std::string& path) {
    std::shared_ptr<RasterSource> source(new RasterSource(std::make_unique<State>(path)));
    source->use([&](GDALDataset& dataset) { source->state_->describe(dataset); });
    return source;
}

const std::string& RasterSource::path() const { return state_->handles.path(); }

std::shared_ptr<const RasterInfo> RasterSource::info() const {
    const std::lock_guard lock(state_->infoMutex);
    return state_->info;
}

std::shared_ptr<const SourceShape> RasterSource::shape() const {
    const std::lock_guard lock(state_->infoMutex);
    return state_->shape;
}

void RasterSource::use(const std::function<void(GDALDataset&)>& work) const {
    if (state_->isWriting) {
        const std::lock_guard lock(state_->writerMutex);
        if (state_->writer) return work(*state_->writer);
    }
    const HandlePool::Use handle = state_->handles.take();
    work(*handle);
}

void RasterSource::readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                              Resampling resampling) const {
    const std::shared_ptr<const RasterInfo> info = this->info();
    use([&](GDALDataset& dataset) {
        const GdalErrors errors(path());
        for (size_t i = 0; i < planes.size(); ++i)
            readWindow(*dataset.GetRasterBand(first + static_cast<int32_t>(i)),
                       info->bands.at(static_cast<size_t>(first - 1) + i), area, planes[i], resampling, errors);
    });
}

void RasterSource::write(int32_t first, int32_t column, int32_t row, std::span<const Plane> planes) {
    const std::shared_ptr<const RasterInfo> info = this->info();
    const bool known = first >= 1 && first - 1 + planes.size() <= info->bands.size();
    if (!known || column < 0 || row < 0 || std::any_of(planes.begin(), planes.end(), [&](const Plane& plane) {
            return plane.width > info->columns - column || plane.height > info->rows - row;
        }))
        fail(E_INVALIDARG, "The pixels to write lie outside of " + path() + ".");
    const std::lock_guard lock(state_->writerMutex);
    if (!state_->writer) state_->writer = openRasterFile(path(), true);
    state_->isWriting = true;
    state_->revision = newRevision();
    const GdalErrors errors(path());
    if (writePlanes(*state_->writer, first, column, row, planes, errors)) state_->describe(*state_->writer);
}

void RasterSource::flush() {
    if (!state_->isWriting) return;
    const std::lock_guard lock(state_->writerMutex);
    const GdalErrors errors(path());
    if (state_->writer) state_->writer->FlushCache(true);
    state_->writer.reset();
    state_->handles.forget();
    state_->isWriting = false;  // until here readers wait: the file isn't whole, and idle handles know old pixels
    errors.check("can't be written");
}

void RasterSource::change(const std::function<void(GDALDataset&)>& work, bool inPlace) {
    flush();
    const std::lock_guard lock(state_->writerMutex);
    const std::vector<std::string> foreign = foreignAuxElements(path());
    inPlace = inPlace || info()->driver == "VRT";  // which has no companion
    if (!inPlace && fileExists(path()) && !showsOtherFiles(path())) {
        // What doesn't go into the raster's own file goes into its companion.
        CompanionDraft aux(path(), ".aux.xml", true);
        aux.write(work);
        restoreAuxElements(aux.linked(), foreign);
        aux.publish();
    } else {
        DatasetHandle dataset = openRasterFile(path(), inPlace);
        const GdalErrors errors(path());
        work(*dataset);
        closeChecked(std::move(dataset), errors);
        restoreAuxElements(path(), foreign);
    }
    refresh();
}

uint64_t RasterSource::revision() const {
    const std::lock_guard lock(state_->writerMutex);  // what is being written has its number already
    return state_->revision;
}

void RasterSource::refresh() {
    state_->handles.forget();
    state_->revision = newRevision();
    const HandlePool::Use handle = state_->handles.take();
    state_->describe(*handle);
}

}  // namespace vexa
