// Shows a raster to GDAL band by band, for two cases in which copies of long series would take minutes:
//
// GDAL tells no progress when it copies bands with fewer than 20 rows to a netCDF file. Nobody could cancel the copy, and its
// changed blocks would fill the cache, where GDAL searches through all of them for each further one. So this source tells it.
//
// Before GDAL reads a band of a virtual raster, it compares the sources of all its bands, to read them together. It only does so
// for sources that have a name, and this one has none.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_classes.h"

#include <functional>

namespace vexa {

class TellingSource final : public GDALProxyDataset {
public:
    // Null in all other cases. `goesOn` gets the share of the bands that are read, unless GDAL tells the progress of the copy
    // itself; if it answers false, reading fails.
    static DatasetHandle whereNeeded(std::string_view driver, GDALDataset& file, std::function<bool(double)> goesOn) {
        const bool tells = driver == "netCDF" && file.GetRasterYSize() < 20;
        const bool isLong = file.GetRasterCount() > 1000 && !holdsBandsTogether(file);
        if (!tells) goesOn = nullptr;
        return DatasetHandle(tells || isLong ? new TellingSource(file, std::move(goesOn)) : nullptr);
    }

private:
    TellingSource(GDALDataset& file, std::function<bool(double)> goesOn) : file_(file), goesOn_(std::move(goesOn)) {
        nRasterXSize = file.GetRasterXSize();
        nRasterYSize = file.GetRasterYSize();
        for (GDALRasterBand* band : file.GetBands())
            SetBand(band->GetBand(), new Band(*this, *band));  // GDAL deletes it
    }

    class Band final : public OwnProxyBand {
    public:
        Band(TellingSource& all, GDALRasterBand& band) : all_(all), band_(band) {
            eDataType = band.GetRasterDataType();
            band.GetBlockSize(&nBlockXSize, &nBlockYSize);
            SetDescription(band.GetDescription());
        }

    private:
        GDALRasterBand* RefUnderlyingRasterBand(bool) const override { return &band_; }
        CPLErr IRasterIO(GDALRWFlag flag, int x, int y, int width, int height, void* to, int columns, int rows,
                         GDALDataType type, GSpacing cell, GSpacing row, GDALRasterIOExtraArg* more) override {
            if (y == 0 && all_.goesOn_ && !all_.goesOn_(static_cast<double>(nBand) / all_.nBands)) {
                CPLError(CE_Failure, CPLE_UserInterrupt, "Cancelled.");
                return CE_Failure;
            }
            // Unlike IRasterIO, this locks files that other threads may be writing.
            return band_.RasterIO(flag, x, y, width, height, to, columns, rows, type, cell, row, more);
        }
        TellingSource& all_;
        GDALRasterBand& band_;
    };

    GDALDataset* RefUnderlyingDataset() const override { return &file_; }
    GDALDataset& file_;
    const std::function<bool(double)> goesOn_;
};

}  // namespace vexa
