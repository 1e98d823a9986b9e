// Shows a long series to GDAL, for two cases in which it copies one badly:
//
// GDAL asks whether to go on after each band that it copies to a netCDF file. If bands have fewer than 20 rows, it ignores the
// answer, and nobody could cancel the copy. So this source fails to read the next band.
//
// Before GDAL reads a band of a virtual raster, it compares the sources of all its bands, to read them together. That takes
// minutes. It only does so for sources that have a name, and this one has none.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_classes.h"

#include <functional>

namespace vexa {

class SeriesSource final : public GDALProxyDataset {
public:
    // Null in all other cases. `isWanted` tells whether to read another band.
    static DatasetHandle whereNeeded(std::string_view driver, GDALDataset& file, std::function<bool()> isWanted) {
        const bool ignoresAnswers = driver == "netCDF" && file.GetRasterYSize() < 20;
        const bool isLong = file.GetRasterCount() > 1000 && !holdsBandsTogether(file);
        if (!ignoresAnswers) isWanted = nullptr;
        return DatasetHandle(ignoresAnswers || isLong ? new SeriesSource(file, std::move(isWanted)) : nullptr);
    }

private:
    SeriesSource(GDALDataset& file, std::function<bool()> isWanted) : file_(file), isWanted_(std::move(isWanted)) {
        nRasterXSize = file.GetRasterXSize();
        nRasterYSize = file.GetRasterYSize();
        for (GDALRasterBand* band : file.GetBands())
            SetBand(band->GetBand(), new Band(*this, *band));  // GDAL deletes it
    }

    class Band final : public OwnProxyBand {
    public:
        Band(SeriesSource& all, GDALRasterBand& band) : all_(all), band_(band) {
            eDataType = band.GetRasterDataType();
            band.GetBlockSize(&nBlockXSize, &nBlockYSize);
            SetDescription(band.GetDescription());
        }

    private:
        GDALRasterBand* RefUnderlyingRasterBand(bool) const override { return &band_; }
        CPLErr IRasterIO(GDALRWFlag flag, int x, int y, int width, int height, void* to, int columns, int rows,
                         GDALDataType type, GSpacing cell, GSpacing row, GDALRasterIOExtraArg* more) override {
            if (y == 0 && all_.isWanted_ && !all_.isWanted_()) {
                CPLError(CE_Failure, CPLE_UserInterrupt, "Cancelled.");
                return CE_Failure;
            }
            // Unlike IRasterIO, this locks files that other threads may be writing.
            return band_.RasterIO(flag, x, y, width, height, to, columns, rows, type, cell, row, more);
        }
        SeriesSource& all_;
        GDALRasterBand& band_;
    };

    GDALDataset* RefUnderlyingDataset() const override { return &file_; }
    GDALDataset& file_;
    const std::function<bool()> isWanted_;
};

}  // namespace vexa
