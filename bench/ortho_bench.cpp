// Orthorectifies a satellite image with RPC over a DEM, compared with gdalwarp on the same number of threads:
// bench_ortho [folder] [cells a side]
#include <vexa/raster_dataset.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/geometry/objects.h"
#include "xform/through.h"

#include <gdal_priv.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <thread>

using namespace vexa;

namespace {

// Makes a 16-bit image with an RPC model and a DEM of hills, and times how long the library and
// gdalwarp take to orthorectify it. Both get the same area, size, DEM and bilinear resampling, and
// write a TIFF that is removed before each run. Afterwards the two results are compared on a
// sample of rows. GDALAllRegister() has to come first, because both makers ask for the GTiff
// driver. The program returns 0 if the library took no longer than gdalwarp, else 1.
void makeImage(const std::string& path, int size) {
    char** const options = CSLSetNameValue(nullptr, "TILED", "YES");
    // Closing the dataset completes the file, which happens when this pointer goes at the end of
    // the function.
    const std::unique_ptr<GDALDataset> made(
        GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), size, size, 1, GDT_UInt16, options));
    // As both offset and scale, half the size maps the normalized range from -1 to 1 onto the
    // whole image.
    const std::string half = std::to_string(size / 2);
    const std::pair<const char*, std::string> model[]{
        {"LINE_OFF", half},     {"SAMP_OFF", half},      {"LAT_OFF", "47"},    {"LONG_OFF", "12"},
        {"HEIGHT_OFF", "1000"}, {"LINE_SCALE", half},    {"SAMP_SCALE", half}, {"LAT_SCALE", "0.05"},
        {"LONG_SCALE", "0.07"}, {"HEIGHT_SCALE", "1000"}};
    for (const auto& [name, value] : model) made->SetMetadataItem(name, value.c_str(), "RPC");
    // The terms are in the order 1, L, P, H, LP, LH, with L, P and H the normalized longitude,
    // latitude and height; missing ones are 0. The line is thus mainly -P, so rows run southwards:
    // latitude 47.05 at longitude 12 and height 1000 gives P = 1, L = H = 0 and row half - half =
    // 0. The sample is mainly L, shifted a little by latitude and height, which is what makes the
    // DEM matter.
    const double lists[][6]{{0, 0, -1, 0.01, 0.002}, {1, 0, 0, 0.01}, {0, 1, 0.1, 0.05, 0, 0.01}, {1, 0, 0, 0.01}};
    const char* const names[]{"LINE_NUM_COEFF", "LINE_DEN_COEFF", "SAMP_NUM_COEFF", "SAMP_DEN_COEFF"};
    for (int list = 0; list < 4; ++list) {
        std::string numbers;
        // RPC takes 20 coefficients a list; those after the sixth are 0.
        for (int i = 0; i < 20; ++i) numbers += numberText(i < 6 ? lists[list][i] : 0) + " ";
        made->SetMetadataItem(names[list], numbers.c_str(), "RPC");
    }
    std::vector<uint16_t> line(static_cast<size_t>(size));
    for (int row = 0; row < size; ++row) {
        for (int column = 0; column < size; ++column)
            line[static_cast<size_t>(column)] =
                static_cast<uint16_t>(column / 16 + row / 9 + (column * 31 + row * 17) % 7);
        if (made->GetRasterBand(1)->RasterIO(GF_Write, 0, row, size, 1, line.data(), size, 1, GDT_UInt16, 0, 0) !=
            CE_None)
            abort();
    }
    // Frees the list that CSLSetNameValue() allocated. It belongs to the caller, not to the
    // dataset.
    CSLDestroy(options);
}
void makeHills(const std::string& path) {
    constexpr int side = 2000;
    const std::unique_ptr<GDALDataset> made(
        GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), side, side, 1, GDT_Float32, nullptr));
    // The DEM covers longitudes 11.85 to 12.15 and latitudes 46.9 to 47.1, so it reaches beyond
    // the area orthorectified in main on all sides.
    double place[]{11.85, 0.3 / side, 0, 47.1, 0, -0.2 / side};
    made->SetGeoTransform(place);
    OGRSpatialReference degrees;
    degrees.importFromEPSG(4326);
    made->SetSpatialRef(&degrees);
    // The heights lie between 500 and 1500, so the normalized height of the RPC model stays within
    // -0.5 and 0.5.
    std::vector<float> heights;
    for (int row = 0; row < side; ++row)
        for (int column = 0; column < side; ++column)
            heights.push_back(static_cast<float>(1000 + 500 * std::sin(column / 90.0) * std::cos(row / 70.0)));
    if (made->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, heights.data(), side, side, GDT_Float32, 0, 0) !=
        CE_None)
        abort();
}
Ref<IRaster> open(const std::string& path) {
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    Ref<IRaster> raster;
    check(dataset->OpenFromFile(Bstr(path)));
    check(dataset->CreateDefaultRaster(raster.out()));
    return raster;
}

}  // namespace

int main(int argc, char** argv) {
    GDALAllRegister();
    const std::string folder = argc > 1 ? argv[1] : std::filesystem::temp_directory_path().string() + "/ortho_bench";
    const int size = argc > 2 ? atoi(argv[2]) : 10000;
    std::filesystem::create_directories(folder);
    const std::string image = folder + "/image.tif", hills = folder + "/hills.tif", copy = folder + "/copy.tif";
    makeImage(image, size), makeHills(hills);

    // The area reaches 0.06 / 0.07 = 0.86 of the model's longitude scale and 0.045 / 0.05 = 0.9 of
    // its latitude scale. This leaves room for the shifts by height, so the result lies inside the
    // image.
    const Box2 area{11.94, 46.955, 12.06, 47.045};
    const double ours = bestSeconds(3, [&] {
        std::filesystem::remove(copy);
        const Ref<IRaster> raster = open(image);
        Ref<IGeodataXform> xform;
        check(raster.query<IRaster2>()->get_GeodataXform(xform.out()));
        // The DEM goes to the sensor model inside the raster's transformation, which is then put
        // back into the raster.
        check(innerXform<ISensorXform>(xform.get())->putref_DEM(open(hills).get()));
        check(raster.query<IRaster2>()->put_GeodataXform(xform.get()));
        const auto properties = raster.query<IRasterProps>();
        // The extent, the size and the resampling must agree with -te, -ts and -r of the command
        // below, or neither the times nor the pixels can be compared.
        check(properties->put_Extent(newEnvelope(area).get()));
        check(properties->put_Width(size));
        check(properties->put_Height(size));
        check(raster->put_ResampleMethod(ResampleBilinear));
        Ref<IRasterDataset> dataset;
        check(raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(copy), nullptr, Bstr("TIFF"), nullptr, dataset.out()));
    });
    // -multi and NUM_THREADS let gdalwarp use as many threads as the machine reports. RPC_DEM
    // gives it the same hills.
    std::string command = "gdalwarp -q -multi -wo NUM_THREADS=" + std::to_string(std::thread::hardware_concurrency()) +
                          " -t_srs EPSG:4326 -r bilinear -rpc -to 'RPC_DEM=" + hills + "' -co TILED=YES -ts " +
                          std::to_string(size) + " " + std::to_string(size) + " -te";
    // gdalwarp expects the sides after -te in just this order.
    for (const double side : {area.xMin, area.yMin, area.xMax, area.yMax}) command += " " + numberText(side);
    command += " '" + image + "' '" + folder + "/theirs.tif'";
    const double theirs = bestSeconds(3, [&] {
        std::filesystem::remove(folder + "/theirs.tif");
        if (std::system(command.c_str()) != 0) abort();
    });

    // The two orthophotos have to show the same.
    const std::unique_ptr<GDALDataset> a(GDALDataset::Open(copy.c_str())),
        b(GDALDataset::Open((folder + "/theirs.tif").c_str()));
    std::vector<float> one(static_cast<size_t>(size)), other(one);
    double off = 0;
    // Reads each 97th row only: for 10,000 rows these are 0 to 9991, 10000 / 97 + 1 = 104 of them.
    for (int row = 0; row < size; row += 97) {
        if (a->GetRasterBand(1)->RasterIO(GF_Read, 0, row, size, 1, one.data(), size, 1, GDT_Float32, 0, 0) !=
                CE_None ||
            b->GetRasterBand(1)->RasterIO(GF_Read, 0, row, size, 1, other.data(), size, 1, GDT_Float32, 0, 0) !=
                CE_None)
            abort();
        // Dividing by the rows read and by the cells of a row makes `off` the mean absolute
        // difference of a cell.
        for (size_t i = 0; i < one.size(); ++i) off += std::fabs(one[i] - other[i]) / (size / 97 + 1) / size;
    }
    std::printf("%d x %d cells: ours %.2f s, gdalwarp %.2f s (%.2f); they differ by %.2f on average\n", size, size,
                ours, theirs, ours / theirs, off);
    std::filesystem::remove_all(folder);
    return ours <= theirs ? 0 : 1;
}
