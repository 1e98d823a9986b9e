// Decompresses blocks that hold all bands of a file once, for code that reads the same window of one band after the
// other. GDAL's threads are used. An object belongs to one thread and one dataset.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_classes.h"

#include <algorithm>
#include <memory>
#include <new>
#include <tuple>
#include <vector>

namespace vexa {

// Stands in for the bands of a dataset with proxies that share one buffer of pixels. An unscaled
// read through a proxy goes to `read`, which loads the window for all bands at once and copies out
// the band asked for, so the next band finds its pixels there. Other requests reach the real band.
// Only the last window is kept: going through several windows of one band first loads each again
// for the next band. The dataset has to outlive the object.
class BandsTogether {
public:
    explicit BandsTogether(GDALDataset& file) : file_(file) {
        for (GDALRasterBand* band : file.GetBands()) {
            proxies_.push_back(std::make_unique<Band>(*this, *band));
            bands_.push_back(proxies_.back().get());
        }
    }
    // The proxies belong to this object, so the pointers end with it.
    const std::vector<GDALRasterBand*>& bands() const { return bands_; }

private:
    using Window = std::tuple<int, int, int, int, GDALDataType>;

    class Band final : public OwnProxyBand {
    public:
        Band(BandsTogether& all, GDALRasterBand& band) : owner_(all), band_(band) {
            nBand = band.GetBand();
            eDataType = band.GetRasterDataType();
            nRasterXSize = band.GetXSize();
            nRasterYSize = band.GetYSize();
            band.GetBlockSize(&nBlockXSize, &nBlockYSize);
        }

    private:
        GDALRasterBand* RefUnderlyingRasterBand(bool) const override { return &band_; }
        CPLErr IRasterIO(GDALRWFlag flag, int x, int y, int width, int height, void* to, int columns, int rows,
                         GDALDataType type, GSpacing cell, GSpacing row, GDALRasterIOExtraArg* more) override {
            if (flag != GF_Read || width != columns || height != rows)
                return GDALProxyRasterBand::IRasterIO(flag, x, y, width, height, to, columns, rows, type, cell, row,
                                                      more);
            return owner_.read({x, y, width, height, type}, nBand, to, cell, row);
        }
        // Bound at construction, so the owner must not be moved afterwards.
        BandsTogether& owner_;
        GDALRasterBand& band_;
    };

    CPLErr read(const Window& window, int band, void* target, GSpacing cell, GSpacing row) {
        const auto [x, y, width, height, type] = window;
        const size_t bytes = static_cast<size_t>(GDALGetDataTypeSizeBytes(type)),
                     plane = bytes * static_cast<size_t>(width) * static_cast<size_t>(height);
        if (window != window_) {
            // Forgotten before the buffer changes, or a later call could take the pixels of a
            // failed read for this window.
            window_ = {};
            try {
                // Never shrinks, as windows at the edge are smaller: growing again would clear all pixels.
                pixels_.resize(std::max(pixels_.size(), plane * proxies_.size()));
            } catch (const std::bad_alloc&) {  // exceptions must not pass through GDAL
                CPLError(CE_Failure, CPLE_OutOfMemory, "There isn't enough memory.");
                return CE_Failure;
            }
            // Spacings of zero pack the bands one after the other, in the order of their numbers,
            // as the offset below expects.
            if (const CPLErr answer = file_.RasterIO(GF_Read, x, y, width, height, pixels_.data(), width, height, type,
                                                     file_.GetRasterCount(), nullptr, 0, 0, 0, nullptr);
                answer != CE_None)
                return answer;
            window_ = window;
        }
        // Bands count from one: with 100 by 50 cells of two bytes, a plane has 10000 bytes and
        // band 3 starts at 20000.
        const uint8_t* from = pixels_.data() + plane * static_cast<size_t>(band - 1);
        // Goes row by row, as the caller may want gaps between cells or rows.
        for (int i = 0; i < height; ++i)
            GDALCopyWords64(from + bytes * static_cast<size_t>(width) * static_cast<size_t>(i), type,
                            static_cast<int>(bytes), static_cast<uint8_t*>(target) + row * i, type,
                            static_cast<int>(cell), width);
        return CE_None;
    }

    GDALDataset& file_;
    std::vector<std::unique_ptr<Band>> proxies_;
    std::vector<GDALRasterBand*> bands_;
    // Starts with a width of zero, which no real request has, so the first read loads.
    Window window_;
    std::vector<uint8_t> pixels_;
};

}  // namespace vexa
