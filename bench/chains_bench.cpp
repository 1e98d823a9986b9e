// Reads the difference of two rasters by a raster function, compared with a plain program that reads both by GDAL and
// subtracts them: bench_chains [cells a side]
#include <vexa/function_raster.h>

#include "bench/made_rasters.h"
#include "bench/measure.h"
#include "platform/com/activation.h"
#include "platform/function_rasters/chain_input.h"

#include <gdal_priv.h>

#include <cstdlib>
#include <filesystem>

using namespace vexa;

// Makes two tiled rasters of 32-bit floats in the temporary folder and times two ways to subtract
// one from the other. The first sets up a function raster dataset and reads it by tiles, and the
// second reads strips of both files with GDAL in a single thread. Neither keeps the difference, so
// only reading and subtracting count. The files are removed at the end.
int main(int count, char** words) {
    GDALAllRegister();
    const int size = count > 1 ? std::atoi(words[1]) : 10000;
    const std::string folder = std::filesystem::temp_directory_path();
    const std::string paths[] = {folder + "/bench_chains1.tif", folder + "/bench_chains2.tif"};
    for (const std::string& path : paths)
        makeTiff(path, {.columns = size, .rows = size, .type = PT_F32, .hasHoles = false, .options = {"TILED=YES"}});

    const auto arguments = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(arguments->PutValue(Bstr("Raster"), Variant(paths[0])));
    check(arguments->PutValue(Bstr("Raster2"), Variant(paths[1])));
    // The explicit int32_t fixes the type that the variant carries, whatever the type of the
    // enumeration is.
    check(arguments->PutValue(Bstr("Operation"), Variant(int32_t{ArithmeticMinus})));
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(dataset->Init(create<IUnknown>(classes::ArithmeticFunction).get(), arguments.get()));
    const Pixels pixels = pixelsBehind(Variant(dataset));
    // The function that gets the tiles does nothing, so no writing is part of the time.
    const double ours =
        bestSeconds(3, [&] { readTiles(*pixels, 1024, 1024, [](const CellWindow&, std::span<const Plane>) {}); });

    const double theirs = bestSeconds(3, [&] {
        // Strips of 512 rows keep the memory small: at 10000 columns each buffer has 20 MB. The
        // conversion comes before the product, which is then computed in size_t.
        std::vector<float> values[] = {std::vector<float>(size_t(size) * 512), std::vector<float>(size_t(size) * 512)};
        // Opened in each round, so opening the files is part of this time.
        const std::unique_ptr<GDALDataset> files[] = {
            std::unique_ptr<GDALDataset>(GDALDataset::Open(paths[0].c_str())),
            std::unique_ptr<GDALDataset>(GDALDataset::Open(paths[1].c_str()))};
        for (int row = 0; row < size; row += 512) {
            // The last strip is shorter if 512 does not divide the size: 10000 rows are 19 full
            // strips and one of 272.
            const int rows = std::min(512, size - row);
            for (int i = 0; i < 2; ++i)
                if (files[i]->GetRasterBand(1)->RasterIO(GF_Read, 0, row, size, rows, values[i].data(), size, rows,
                                                         GDT_Float32, 0, 0) != CE_None)
                    std::abort();
            for (size_t i = 0; i < values[0].size(); ++i) values[0][i] -= values[1][i];
        }
    });
    printHead({"plain program, one thread"});
    printRow("difference", ours, {theirs});
    for (const std::string& path : paths) std::filesystem::remove(path);
}
