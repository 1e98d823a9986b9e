#include "platform/raster_store/small_raster.h"

#include "platform/core/file.h"
#include "platform/core/scratch.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/window_read.h"
#include "platform/raster_store/written_file.h"

#include <cpl_vsi.h>
#include <cerrno>
#include <cstdio>
#include <fstream>
#include <memory>

namespace vexa {
namespace {

void place(const std::string& from, const std::string& path) {
    vsi_l_offset size = 0;
    const auto* bytes = reinterpret_cast<const char*>(VSIGetMemFileBuffer(from.c_str(), &size, FALSE));
    if (bytes) writeSmallFile(path, {bytes, static_cast<size_t>(size)});
    else removeFile(path);
}

}  // namespace

// Under another name first: nobody reads a half one.
void writeSmallFile(const std::string& path, std::string_view content) {
    const std::string draft = path + ".part";
    std::ofstream file(draft, std::ios::binary);
    file.write(content.data(), static_cast<std::streamsize>(content.size()));
    file.close();
    if (file && std::rename(draft.c_str(), path.c_str()) == 0) return;
    const int reason = errno;
    removeFile(draft);
    errno = reason;
    failWithErrno(path, "can't be written");
}

void writeSmallRaster(const std::string& path, const RasterFormat& format, const NewRaster& shape,
                      std::span<const Plane> planes) {
    if ((format.driver != "GTiff" && format.driver != "PNG" && format.driver != "JPEG") ||
        planes[0].type == PT_S8) {  // of several files, or told in the driver's own way
        RasterWriter writer(path, format, shape, true);
        writer.write(0, 0, planes);
        writer.finish();
        return;
    }
    setUpGdal();
    const GdalErrors errors(path);
    const InternalMasks masks;
    GDALDriverManager& drivers = *GetGDALDriverManager();
    const GDALDataType type = gdalTypeOf(planes[0].type);
    const DatasetHandle pixels(
        drivers.GetDriverByName("MEM")->Create("", shape.columns, shape.rows, shape.bands, type, nullptr));
    if (!pixels) errors.raise("can't be written");
    if (shape.transform) pixels->SetGeoTransform(const_cast<double*>(shape.transform->data()));
    if (shape.reference.isKnown()) {
        const OGRSpatialReference reference = gdalReferenceOf(shape.reference);
        pixels->SetSpatialRef(&reference);
    }
    const auto put = [&](GDALRasterBand& band, const void* values, GDALDataType of) {
        if (band.RasterIO(GF_Write, 0, 0, shape.columns, shape.rows, const_cast<void*>(values), shape.columns,
                          shape.rows, of, 0, 0, nullptr) != CE_None)
            errors.raise("can't be written");
    };
    for (int i = 0; i < shape.bands; ++i) {
        GDALRasterBand& band = *pixels->GetRasterBand(i + 1);
        put(band, planes[static_cast<size_t>(i)].pixels, type);
        if (shape.noData) band.SetNoDataValue(*shape.noData);
    }
    const BitMask& valid = planes[0].valid;
    if (format.driver == "GTiff" && !shape.noData && !valid.allValid()) {
        std::vector<uint8_t> bytes(valid.size());
        valid.forEachRun(true, 0, valid.size(), [&](size_t first, size_t end) {
            std::fill(bytes.begin() + static_cast<ptrdiff_t>(first), bytes.begin() + static_cast<ptrdiff_t>(end), 255);
        });
        if (pixels->CreateMaskBand(GMF_PER_DATASET) != CE_None) errors.raise("can't be written");
        put(*pixels->GetRasterBand(1)->GetMaskBand(), bytes.data(), GDT_Byte);
    }

    const std::string made = "/vsimem/" + GetUniqueName("small_");
    constexpr const char* parts[] = {".aux.xml", ".ovr", ".msk", ""};  // the raster itself comes last
    const auto forget = [&](const char*) {
        for (const char* part : parts) VSIUnlink((made + part).c_str());
    };
    const std::unique_ptr<const char, decltype(forget)> end(made.c_str(), forget);
    const CPLStringList options = creationOptions(
        format, planes[0].type, {shape.columns, shape.rows, static_cast<size_t>(shape.bands)}, shape.options);
    DatasetHandle copy(
        drivers.GetDriverByName(format.driver.c_str())
            ->CreateCopy(made.c_str(), pixels.get(), TRUE, const_cast<char**>(options.List()), nullptr, nullptr));
    if (!copy) errors.raise("can't be written");
    closeChecked(std::move(copy), errors);
    for (const char* part : parts) place(made + part, path + part);
}

}  // namespace vexa
