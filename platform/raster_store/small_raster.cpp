/*
 * Writes a raster that is held in memory in one of three ways. Plain TIFFs are encoded by
 * SmallTiffs and written as finished bytes. PNG and JPEG, which GDAL can only make as copies, are
 * put together as files in GDAL's memory and then written to the disk. RasterWriter does the rest.
 * In the first two ways, companion files are written or removed before the raster itself, so a
 * raster never appears next to the companions of its predecessor.
 */
#include "platform/raster_store/small_raster.h"

#include "platform/core/file.h"
#include "platform/core/scratch.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/written_file.h"

#include <cpl_vsi.h>
#include <memory>

namespace vexa {
namespace {

// Suffixes for the full name of a raster, as in "small.png.aux.xml". The first must stay
// ".aux.xml", because write() uses it by its index for the companion of a TIFF.
constexpr const char* companions[] = {".aux.xml", ".ovr", ".msk"};

// Copies a file from GDAL's memory to the disk. If GDAL made no such file, the one at `path` is
// removed, as it would describe a raster that is being replaced. FALSE leaves the buffer with the
// file in memory, so that file must not be unlinked before the bytes are written.
void place(const std::string& from, const std::string& path) {
    vsi_l_offset size = 0;
    const auto* bytes = reinterpret_cast<const char*>(VSIGetMemFileBuffer(from.c_str(), &size, FALSE));
    if (bytes) writeSmallFile(path, {bytes, static_cast<size_t>(size)});
    else removeFile(path);
}

// For formats that GDAL only writes as copies of a whole raster.
void copyFromMemory(const std::string& path, const RasterFormat& format, NewRaster shape, std::span<const Plane> planes,
                    bool isThematic) {
    setUpGdal();
    const GdalErrors errors(path);
    GDALDriverManager& drivers = *GetGDALDriverManager();
    const GDALDataType type = gdalTypeOf(shape.type);
    const DatasetHandle pixels(
        drivers.GetDriverByName("MEM")->Create("", shape.columns, shape.rows, shape.bands, type, nullptr));
    if (!pixels) errors.raise("can't be written");
    // The transform must be set here. write() resets it only for MRF, which doesn't take this way.
    pixels->SetGeoTransform(shape.transform->data());
    if (shape.reference.isKnown()) {
        const OGRSpatialReference reference = gdalReferenceOf(shape.reference);
        pixels->SetSpatialRef(&reference);
    }
    writeDescriptionsTo(shape.descriptions, *pixels);
    if (isThematic) pixels->SetMetadataItem("DataType", "Thematic");
    for (int i = 0; i < shape.bands; ++i) {
        GDALRasterBand& band = *pixels->GetRasterBand(i + 1);
        // Spacings of 0 tell GDAL that pixels and rows follow each other without gaps.
        if (band.RasterIO(GF_Write, 0, 0, shape.columns, shape.rows, planes[static_cast<size_t>(i)].pixels,
                          shape.columns, shape.rows, type, 0, 0, nullptr) != CE_None)
            errors.raise("can't be written");
        if (shape.noData) band.SetNoDataValue(*shape.noData);
    }

    const std::string memoryPath = "/vsimem/" + GetUniqueName("small_");
    const auto forget = [&](const char*) {
        for (const char* companion : companions) VSIUnlink((memoryPath + companion).c_str());
        VSIUnlink(memoryPath.c_str());
    };
    // Serves as a guard: its deleter ignores the pointer and unlinks the files in memory, on
    // return as well as on an exception. It is declared before `copy`, so the dataset is closed
    // before its files go.
    const std::unique_ptr<const char, decltype(forget)> end(memoryPath.c_str(), forget);
    const CPLStringList options = creationOptions(
        format, shape.type, {shape.columns, shape.rows, static_cast<size_t>(shape.bands)}, shape.options);
    DatasetHandle copy(
        drivers.GetDriverByName(format.driver.c_str())
            ->CreateCopy(memoryPath.c_str(), pixels.get(), TRUE, const_cast<char**>(options.List()), nullptr, nullptr));
    if (!copy) errors.raise("can't be written");
    // Closing writes what GDAL still holds back, so the buffers are complete only after this.
    closeChecked(std::move(copy), errors);
    for (const char* companion : companions) place(memoryPath + companion, path + companion);
    place(memoryPath, path);  // the raster itself comes last, when its companions are there
}

}  // namespace

// Needs at least one plane; size and type are taken from the first one.
void SmallRasterWriter::write(const std::string& path, const RasterFormat& format, const SmallRaster& raster) const {
    // A copy of the planes, so that their masks can be exchanged without a change to those of the
    // caller.
    std::vector<Plane> planes(raster.planes.begin(), raster.planes.end());
    const OwnedMask any = validInAny(planes);
    if (!raster.noData && !hasMaskForEachBand(format.driver))  // one mask serves all bands
        for (Plane& plane : planes) plane.mask = any;
    const Plane& firstPlane = planes[0];
    const size_t bytes = firstPlane.size() * planes.size() * static_cast<size_t>(bytesPerPixel(firstPlane.type));
    // The comparison relies on the order of the pixel types: PT_U4 comes before PT_U8 and is left
    // to RasterWriter. Offsets in a TIFF have 32 bits, hence the limit. Three bands of 256 x 256
    // PT_F32 pixels have 786,432 bytes, far below it.
    if (format.driver == "GTiff" && firstPlane.type >= PT_U8 && isReal(firstPlane.type) && bytes < 4'000'000'000) {
        // Companion files that are left belong to the raster that is replaced.
        for (const char* companion : companions) removeFile(path + companion);
        if (!tiffs_.companion().empty()) writeSmallFile(path + companions[0], tiffs_.companion());
        // Empty metadata makes SmallTiffs write the descriptions it was made with; the text for
        // thematic rasters replaces them.
        writeSmallFile(path,
                       tiffs_.bytes(raster.transform, planes, raster.noData,
                                    raster.isThematic ? "<GDALMetadata>\n  <Item name=\"DataType\">Thematic</Item>"
                                                        "\n</GDALMetadata>\n"
                                                      : ""));
        return;
    }
    NewRaster shape;
    shape.columns = firstPlane.width;
    shape.rows = firstPlane.height;
    shape.bands = static_cast<int32_t>(planes.size());
    shape.type = firstPlane.type;
    shape.transform = raster.transform;
    shape.reference = reference_;
    shape.noData = raster.noData;
    // MRF can't hold a rotated transform.
    if (format.driver == "MRF" && !isUpright(raster.transform)) shape.transform.reset();
    if (!raster.isThematic) shape.descriptions = descriptions_;
    if (format.driver == "JPEG") shape.options = {"QUALITY=85"};
    // Other formats have several files, or metadata in a form of their own, so RasterWriter writes them.
    if (format.driver != "PNG" && format.driver != "JPEG") {
        RasterWriter writer(path, format, shape, true);
        writer.write(0, 0, planes);
        writer.finish([&](RasterSource& made) {
            if (raster.isThematic) setKeyProperty(made, "DataType", Variant("Thematic"));
        });
        return;
    }
    copyFromMemory(path, format, std::move(shape), planes, raster.isThematic);
}

}  // namespace vexa
