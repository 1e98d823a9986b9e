// Shows a raster to GDAL, and is told whenever GDAL begins with a band. GDAL tells no progress when it copies bands with fewer than
// 20 rows to a netCDF file: nobody could cancel a long series, and its changed blocks would fill the cache. GDAL searches through all
// of them then for each further one.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_classes.h"

#include <functional>

namespace vexa {

class TellingSource final : public GDALProxyDataset {
public:
    // `goesOn` gets the share of the bands that are read; if it answers false, reading fails. Null where GDAL tells the
    // progress of a copy itself.
    static DatasetHandle whereNeeded(std::string_view driver, GDALDataset& file, std::function<bool(double)> goesOn) {
        return DatasetHandle(
            driver == "netCDF" && file.GetRasterYSize() < 20 ? new TellingSource(file, std::move(goesOn)) : nullptr);
    }

private:
    TellingSource(GDALDataset& file, std::function<bool(double)> goesOn) : file_(file), goesOn_(std::move(goesOn)) {
        nRasterXSize = file.GetRasterXSize();
        nRasterYSize = file.GetRasterYSize();
        SetDescription(file.GetDescription());
        for (GDALRasterBand* band : file.GetBands())
            SetBand(band->GetBand(), new Band(*this, *band));  // GDAL deletes it
    }

    class Band final : public OwnProxyBand {
    public:
        Band(TellingSource& all, GDALRasterBand& band) : all_(all), band_(band) {
            eDataType = band.GetRasterDataType();
            band.GetBlockSize(&nBlockXSize, &nBlockYSize);
        }

    private:
        GDALRasterBand* RefUnderlyingRasterBand(bool) const override { return &band_; }
        CPLErr IRasterIO(GDALRWFlag flag, int x, int y, int width, int height, void* to, int columns, int rows,
                         GDALDataType type, GSpacing cell, GSpacing row, GDALRasterIOExtraArg* more) override {
            if (y == 0 && !all_.goesOn_(static_cast<double>(nBand) / all_.nBands)) {
                CPLError(CE_Failure, CPLE_UserInterrupt, "Cancelled.");
                return CE_Failure;
            }
            return GDALProxyRasterBand::IRasterIO(flag, x, y, width, height, to, columns, rows, type, cell, row, more);
        }
        TellingSource& all_;
        GDALRasterBand& band_;
    };

    GDALDataset* RefUnderlyingDataset() const override { return &file_; }
    GDALDataset& file_;
    const std::function<bool(double)> goesOn_;
};

}  // namespace vexa
