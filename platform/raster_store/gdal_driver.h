// For formats of this library that GDAL opens like its own ones.
#pragma once

#include "platform/raster_store/gdal.h"

#include <exception>

namespace vexa {

// Calls `work` on behalf of GDAL. Exceptions don't pass through GDAL, and become its errors.
template<class Work> CPLErr callForGdal(Work&& work) {
    try {
        work();
        return CE_None;
    } catch (const std::exception& error) {
        CPLError(CE_Failure, CPLE_FileIO, "%s", error.what());
        return CE_Failure;
    }
}

// A driver that isn't registered yet, because GDAL asks then what it can do.
inline GDALDriver* newDriver(const char* name, const char* about, int (*identify)(GDALOpenInfo*),
                             GDALDataset* (*open)(GDALOpenInfo*)) {
    auto* const driver = new GDALDriver;
    driver->SetDescription(name);
    driver->SetMetadataItem(GDAL_DCAP_RASTER, "YES");
    driver->SetMetadataItem(GDAL_DMD_LONGNAME, about);
    driver->pfnIdentify = identify;
    driver->pfnOpen = open;
    return driver;
}

}  // namespace vexa
