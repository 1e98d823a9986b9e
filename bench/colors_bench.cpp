// Converts an image to 256 colours and back, from file to file, compared with GDAL's rgb2pct and pct2rgb:
// bench_colors [size] [folder]
#include <vexa/colormap.h>
#include <vexa/raster_dataset.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/raster_store/gdal.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>

using namespace vexa;

namespace {

// Colours that change slowly from place to place, with some grain, as those of landscapes do.
void makeImage(const std::string& path, int size) {
    const char* options[] = {"TILED=YES", "PHOTOMETRIC=RGB", nullptr};
    DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), size, size, 3, GDT_Byte,
                                                                                const_cast<char**>(options)));
    // A fixed seed gives the same image in each run.
    std::minstd_rand random(1);
    std::vector<uint8_t> row(static_cast<size_t>(size) * 3);
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            const double hill = std::sin(x / 301.0) * std::cos(y / 223.0), wood = std::sin((x + y) / 97.0);
            // Whole numbers from -8 to 8.
            const double grain = static_cast<double>(random() % 17) - 8;
            const double color[] = {110 + 70 * hill + 20 * wood, 120 + 40 * hill + 50 * wood,
                                    90 + 60 * wood - 20 * hill};
            // The row holds all red values, then all green, then all blue: with 8192 columns,
            // column 5 of the third band is at 16389. The waves and the grain together stay
            // between 2 and 218, so the clamp matters only if their sizes are changed.
            for (int band = 0; band < 3; ++band)
                row[static_cast<size_t>(band * size + x)] =
                    static_cast<uint8_t>(std::clamp(color[band] + grain, 0.0, 255.0));
        }
        // Spacings of 0 tell GDAL that the values are packed and the bands follow one another, as
        // they do in the row.
        if (file->RasterIO(GF_Write, 0, y, size, 1, row.data(), size, 1, GDT_Byte, 3, nullptr, 0, 0, 0, nullptr) !=
            CE_None)
            fail(E_FAIL, "The image can't be written.");
    }
}

// How far the colours of two images lie apart.
double difference(const std::string& a, const std::string& b, int size) {
    const DatasetHandle files[] = {DatasetHandle(GDALDataset::Open(a.c_str())),
                                   DatasetHandle(GDALDataset::Open(b.c_str()))};
    std::vector<uint8_t> rows[2];
    double sum = 0;
    // Every seventh row is enough for a mean and saves most of the reading.
    for (int y = 0; y < size; y += 7) {
        for (int i = 0; i < 2; ++i) {
            rows[i].resize(static_cast<size_t>(size) * 3);
            if (files[i]->RasterIO(GF_Read, 0, y, size, 1, rows[i].data(), size, 1, GDT_Byte, 3, nullptr, 0, 0, 0,
                                   nullptr) != CE_None)
                fail(E_FAIL, "An image can't be read.");
        }
        // The bytes are widened to int before the subtraction, so a negative difference is no
        // problem.
        for (size_t i = 0; i < rows[0].size(); ++i) sum += (rows[0][i] - rows[1][i]) * (rows[0][i] - rows[1][i]);
    }
    // The root of the mean squared difference of a single band value. The rounded-up division
    // counts the rows read: 8192 gives 1171, from row 0 to row 8190.
    return std::sqrt(sum / (static_cast<double>((size + 6) / 7) * size * 3));
}

}  // namespace

int main(int count, char** arguments) {
    // Has to come first, as makeImage asks GDAL for its GeoTIFF driver.
    setUpGdal();
    const int size = count > 1 ? std::atoi(arguments[1]) : 8192;
    const std::string folder = count > 2 ? arguments[2] : "/tmp/vexa_colors_bench";
    std::filesystem::create_directories(folder);
    const auto path = [&](const char* name) { return folder + "/" + name; };
    makeImage(path("image.tif"), size);

    const auto converter = create<IRasterColormapToRGBConversion>(classes::RasterColormapToRGBConverter);
    // Takes the method to call as a pointer, so both directions share the code. The old result is
    // removed first, which makes each round write a new file, and this small step is part of the
    // time.
    const auto convert = [&](auto conversion, const char* from, const char* to) {
        std::filesystem::remove(path(to));
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        Ref<IName> saved;
        check(dataset->OpenFromFile(Bstr(path(from))));
        check((converter.get()->*conversion)(dataset.get(), nullptr, Bstr(path(to)), Bstr("TIFF"), saved.out()));
    };
    // Runs in the folder, so the commands can use bare file names. Their output is dropped, and a
    // failure ends the program with the command as its message.
    const auto run = [&](const std::string& command) {
        if (std::system(("cd '" + folder + "' && " + command + " >/dev/null").c_str()) != 0) fail(E_FAIL, command);
    };
    using Conversion = IRasterColormapToRGBConversion;
    // The order counts: each way back reads the file that the way there has left. The starts of
    // the interpreter are part of the times of the two scripts.
    const double coded = bestSeconds(3, [&] { convert(&Conversion::ConvertFromRGB, "image.tif", "ours.tif"); }),
                 shown = bestSeconds(3, [&] { convert(&Conversion::ConvertToRGBDataset, "ours.tif", "ours_rgb.tif"); }),
                 theirCoded = bestSeconds(2, [&] { run("rgb2pct.py image.tif theirs.tif"); }),
                 theirShown = bestSeconds(2, [&] { run("pct2rgb.py theirs.tif theirs_rgb.tif"); });
    // The number in brackets is the ratio of the times, below 1 where this program is faster.
    std::printf("to 256 colours  %8.2f s, rgb2pct %8.2f s (%.2f)\n", coded, theirCoded, coded / theirCoded);
    std::printf("and back        %8.2f s, pct2rgb %8.2f s (%.2f)\n", shown, theirShown, shown / theirShown);
    // Both results are compared with the first image, so the figures show the loss of the whole
    // way there and back.
    std::printf("colours are off by %.2f, by %.2f after rgb2pct\n",
                difference(path("image.tif"), path("ours_rgb.tif"), size),
                difference(path("image.tif"), path("theirs_rgb.tif"), size));
    // Removes the whole folder, also one given on the command line, with anything else in it.
    std::filesystem::remove_all(folder);
}
