#include "platform/raster_store/gdal_gaps/pyramid_build.h"

#include "platform/core/file.h"
#include "platform/core/progress.h"
#include "platform/core/still_wanted.h"
#include "platform/raster_store/gdal_gaps/bands_together.h"
#include "platform/raster_store/gdal_gaps/tiff_file.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/window_write.h"
#include "platform/raster_store/written_file.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Changes the type of the first level from "reduced image" to "image". A mask that is added to a reduced image would be
// marked as reduced as well, and GDAL finds such masks only for the following levels. False if the file is no TIFF.
bool markFirstLevelAsImage(const std::string& path) {
    TiffFile file(path);
    if (!file) return false;
    const auto [place, width] = file.kindOf(file.number(file.linkToFirst(), file.placeWidth()));
    if (width == 0) return false;
    file.write({{place, file.asBytes(0, width)}});
    return true;
}

// Reports the progress of GDAL, and stops it when the caller cancels.
class Progress {
public:
    static int CPL_STDCALL report(double done, const char*, void* self) {
        auto& progress = *static_cast<Progress*>(self);
        try {
            progress.status_.FirePosition(std::lround(done * steps));
            checkWanted();
        } catch (const Failure&) {  // exceptions must not pass through GDAL
            progress.isStopped_ = true;
        }
        return !progress.isStopped_;
    }
    Progress() { status_.FireStart(steps, "Building pyramids..."); }
    void check() const {
        if (isStopped_) fail(E_CANCELLED, "The pyramids weren't built to the end.");
    }

private:
    static constexpr int64_t steps = 1000;
    RasterStatusHelper status_;
    bool isStopped_ = false;
};

}  // namespace

CPLErr buildLevelsInside(GDALDataset& raster, const char* how, std::vector<int> factors) {
    Progress progress;
    const CPLErr answer = raster.BuildOverviews(how, static_cast<int>(factors.size()), factors.data(), 0, nullptr,
                                                &Progress::report, &progress);
    progress.check();
    return answer;
}

namespace {

// Fills the levels with these factors, which exist and are empty, for all bands at once.
CPLErr fillLevels(GDALDataset& dataset, const char* method, const std::vector<int>& factors, Progress& progress) {
    const auto isWanted = [&](GDALRasterBand& level) {
        return std::ranges::any_of(factors, [&](int factor) {
            return level.GetXSize() == (dataset.GetRasterXSize() + factor - 1) / factor &&
                   level.GetYSize() == (dataset.GetRasterYSize() + factor - 1) / factor;
        });
    };
    std::vector<std::vector<GDALRasterBand*>> levels;
    for (GDALRasterBand* band : dataset.GetBands()) {
        std::vector<GDALRasterBand*>& own = levels.emplace_back();
        for (int i = 0; i < band->GetOverviewCount(); ++i)
            if (GDALRasterBand* const level = band->GetOverview(i); isWanted(*level)) own.push_back(level);
    }
    std::vector<GDALRasterBand**> lists;
    for (std::vector<GDALRasterBand*>& own : levels) lists.push_back(own.data());
    const BandsTogether source(dataset);
    return GDALRegenerateOverviewsMultiBand(dataset.GetRasterCount(), source.bands().data(),
                                            static_cast<int>(levels[0].size()), lists.data(), method, &Progress::report,
                                            &progress, nullptr);
}

class PyramidBuild {
public:
    PyramidBuild(const std::string& path, const char* how, std::vector<int> factors)
        : path_(path), method_(how), factors_(std::move(factors)), errors_(path) {}

    void run() {
        DatasetHandle raster = openRaster();
        if (raster->GetRasterBand(1)->GetMaskFlags() != GMF_PER_DATASET) return build(std::move(raster));

        // Only the first level is built here, and then gets a mask. With that, GDAL also builds masks for the following
        // levels.
        const std::vector<int> allFactors = std::exchange(factors_, {2});
        const ThreadOption room("BIGTIFF_OVERVIEW", "IF_SAFER");  // it doesn't know yet what follows
        build(std::move(raster));
        if (!fileExists(levelsPath_) || !markFirstLevelAsImage(levelsPath_)) {
            factors_ = allFactors;
            return build(openRaster());
        }
        DatasetHandle first = firstLevelWithMask();
        for (size_t i = 1; i < allFactors.size(); ++i) factors_.push_back(allFactors[i] / 2);
        factors_.erase(factors_.begin());
        if (factors_.empty()) closeChecked(std::move(first), errors_);
        else build(std::move(first));
    }

private:
    bool hasWideOpacity() const {
        const DatasetHandle raster = openRasterFile(path_);
        GDALRasterBand& band = *raster->GetRasterBand(1);
        return band.GetMaskFlags() & GMF_ALPHA && band.GetRasterDataType() != GDT_Byte;
    }
    DatasetHandle openRaster() const { return openRasterFile(path_, keepsBlocks_ ? FileUse::read : FileUse::readOnce); }
    DatasetHandle openLevels() const {
        DatasetHandle dataset(GDALDataset::Open(levelsPath_.c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
        if (!dataset) errors_.raise("can't get pyramids");
        return dataset;
    }
    void check(CPLErr answer) const {
        progress_.check();
        if (answer != CE_None) errors_.raise("can't get pyramids");
    }

    // Builds the levels with the current factors.
    void build(DatasetHandle dataset) {
        // Bands that are compressed together are built together. Otherwise their blocks would be decompressed again for
        // each band.
        const bool areTogether =
            holdsBandsTogether(*dataset) && dataset->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
        const ThreadOption order("INTERLEAVE_OVERVIEW", areTogether ? "PIXEL" : nullptr);
        if (const char* const packing = CPLGetConfigOption("COMPRESS_OVERVIEW", nullptr)) {
            CPLStringList options;
            options.SetNameValue("COMPRESS", packing).SetNameValue("TILED", "YES");
            options.SetNameValue("INTERLEAVE", CPLGetConfigOption("INTERLEAVE_OVERVIEW", "BAND"));
            checkPacking(
                formatNamed("TIFF"), pixelTypeOf(*dataset->GetRasterBand(1)),
                {dataset->GetRasterXSize(), dataset->GetRasterYSize(), static_cast<size_t>(dataset->GetRasterCount())},
                options);
        }
        const auto make = [&](const char* filled, GDALProgressFunc report) {
            check(dataset->BuildOverviews(filled, static_cast<int>(factors_.size()), factors_.data(), 0, nullptr,
                                          report, &progress_));
        };
        if (areTogether && dataset->GetAccess() == GA_ReadOnly) {
            make("NONE", nullptr);
            check(fillLevels(*dataset, method_, factors_, progress_));
        } else make(method_, &Progress::report);  // also fills the masks of levels
        closeChecked(std::move(dataset), errors_);
    }

    DatasetHandle firstLevelWithMask() {
        {
            const InternalMasks internal;
            DatasetHandle first = openLevels();
            if (first->CreateMaskBand(GMF_PER_DATASET) != CE_None) errors_.raise("can't get pyramids");
            closeChecked(std::move(first), errors_);
        }
        const DatasetHandle raster = openRasterFile(path_);
        DatasetHandle first = openLevels();
        GDALRasterBandH mask = first->GetRasterBand(1)->GetMaskBand();
        check(GDALRegenerateOverviews(raster->GetRasterBand(1)->GetMaskBand(), 1, &mask, "NEAREST", &Progress::report,
                                      &progress_));
        return first;
    }

    const std::string path_, levelsPath_ = path_ + ".ovr";
    const char* const method_;
    std::vector<int> factors_;
    const GdalErrors errors_;
    // GDAL reads 16-bit opacity row by row. With its own threads, which cache no blocks, it would decompress whole
    // blocks for each row.
    const bool keepsBlocks_ = hasWideOpacity();
    const PackingThreads threads_{!keepsBlocks_};
    Progress progress_;
};

}  // namespace

void buildLevels(const std::string& path, const char* how, std::vector<int> factors) {
    PyramidBuild(path, how, std::move(factors)).run();
}

}  // namespace vexa
