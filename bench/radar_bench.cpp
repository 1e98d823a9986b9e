// Reads complex pixels as amplitude and phase, compared with GDAL's derived bands over the same file in memory; and
// moves places on the earth into the image of a real satellite. Both run on one thread.
#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/raster_core/block_planes.h"

#include <vexa/satellite.h>

#include <gdal_priv.h>
#include <nlohmann/json.hpp>

#include <complex>
#include <cstdio>

using namespace vexa;

namespace {

// main() writes a complex image into GDAL's memory file system, which both sides of
// compareConversion() then read: GDAL converts it while reading a derived band, the platform reads
// it raw and converts it afterwards. The image has to be written and closed before that.
// placePoints() doesn't use it; it sets up a sensor model from a sample file and times the way
// from the earth into the image.
constexpr int size = 4000;
constexpr auto file = "/vsimem/complex.tif";

void read(GDALRasterBand* band, void* out, GDALDataType type) {
    if (band->RasterIO(GF_Read, 0, 0, size, size, out, size, size, type, 0, 0) != CE_None) std::abort();
}

void compareConversion(const char* ours, const char* theirs) {
    // The XML repeats the size and the file name as text, so both have to change together with the
    // constants above.
    const std::string text =
        "<VRTDataset rasterXSize=\"4000\" rasterYSize=\"4000\"><VRTRasterBand dataType=\"Float32\" band=\"1\" "
        "subClass=\"VRTDerivedRasterBand\"><PixelFunctionType>" +
        std::string(theirs) +
        "</PixelFunctionType><SourceTransferType>CFloat32</SourceTransferType><SimpleSource>"
        "<SourceFilename>/vsimem/complex.tif</SourceFilename><SourceBand>1</SourceBand></SimpleSource>"
        "</VRTRasterBand></VRTDataset>";
    const GDALDatasetUniquePtr derived(GDALDataset::Open(text.c_str())), plain(GDALDataset::Open(file));
    std::vector<float> wanted(size * size);
    const double peer = bestSeconds(5, [&] { read(derived->GetRasterBand(1), wanted.data(), GDT_Float32); });

    const auto converter = create<ISARPixelConverter>(classes::SARPixelConverter);
    check(converter->put_ConversionType(Bstr(ours)));
    const Ref<IPixelBlock> source = newPixelBlock({1, size, size, PT_CF32}),
                           target = newPixelBlock({1, size, size, PT_F32});
    // Reading is part of this time, as GDAL's time also holds reading and converting. RasterIO
    // writes straight into the plane of the block.
    const double own = bestSeconds(5, [&] {
        read(plain->GetRasterBand(1), planeOf(source.get(), 0).pixels, GDT_CFloat32);
        check(converter->Convert(source.get(), target.get()));
    });
    // The largest absolute difference. For phases, pi against -pi would count as 6.28, although
    // both are the same angle.
    double off = 0;
    for (size_t i = 0; i < wanted.size(); ++i)
        off = std::max(
            off, std::abs(static_cast<double>(static_cast<float*>(planeOf(target.get(), 0).pixels)[i]) - wanted[i]));
    std::printf("%s: GDAL %.3f s, ours %.3f s (%.2f), largest difference %.1e\n", ours, peer, own, own / peer, off);
}

void placePoints() {
    const Json all = parseJson(readFile(RADAR_SAMPLES "/sentinel1_grdh.json"));
    const auto xform = create<ISARXform>(classes::SARXform);
    // Text is passed without its quotes, numbers and nested values as their JSON text. All
    // properties have to be set before InitSensorModel().
    for (const auto& [name, value] : all.items())
        if (name.starts_with("SAR_Product_"))
            check(xform->PutSensorModelProperty(
                Bstr(name), Variant(value.is_string() ? value.get<std::string>() : value.dump()).get()));
    check(xform->InitSensorModel(nullptr));
    std::vector<WKSPointZ> points(1'000'000);
    const double seconds = bestSeconds(
        5, [&] { check(xform.query<IGeodataXform2>()->Transform3D(TransformReverse, 1'000'000, points.data())); },
        [&] {
            // Transform3D() overwrites the points, hence the refill. Point 1001 is 9.502, 46.001
            // at a height of 1001.
            for (int i = 0; i < 1'000'000; ++i)
                points[i] = {9.5 + i % 1000 * 0.002, 46 + i / 1000 * 0.001, i % 2000 * 1.0};
        });
    std::printf("a million places into the image: %.3f s\n", seconds);
}

}  // namespace

int main() {
    GDALAllRegister();
    std::vector<std::complex<float>> pixels(size * size);
    // Amplitudes run from 1 to 100.9 and phases from -3.1 to 3.182, almost exactly a full turn;
    // the few above pi come back as negative angles.
    for (int i = 0; i < size * size; ++i) pixels[i] = std::polar(1 + i % 1000 * 0.1f, i % 6283 * 0.001f - 3.1f);
    {
        // The block closes the image at its end, so that the pixels are complete in the file
        // before it is opened again.
        const GDALDatasetUniquePtr image(
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create(file, size, size, 1, GDT_CFloat32, nullptr));
        if (image->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, size, size, pixels.data(), size, size, GDT_CFloat32, 0,
                                              0) != CE_None)
            return 1;
    }
    compareConversion("ComplexToAmplitude", "mod");
    compareConversion("ComplexToPhase", "phase");
    placePoints();
}
