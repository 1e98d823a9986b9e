#include "platform/raster_store/codes.h"

#include "platform/raster_store/gdal.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

namespace vexa {
namespace {

// What lies between pixels that are two apart and differ.
struct Ends {
    int64_t edges = 0, slopes = 0;
    int64_t strokes = 0;            // edges between black and white
    int64_t steps = 0;              // by 1, with nothing between them, whatever they are
    int64_t black = 0, others = 0;  // pixels

    void note(double first, double middle, double last) {
        const double height = std::abs(first - last);
        if (!(height >= 1) || std::isnan(middle)) return;
        if (height < 2) ++steps;
        else if (middle != first && middle != last) ++slopes;
        else if (std::min(first, last) == 0 && (height == 255 || height == 65535)) ++strokes;
        else ++edges;
    }

    bool areOfCodes() const {
        // Where there are other codes, 0 and 255 are some, too: masks may have 255 around them.
        if (steps + edges > 0) return edges >= slopes;
        // Lines of a plan are thin, and the areas of a mask wider. Each line has four such edges across.
        constexpr int mostThickness = 6;
        const bool areLines = 4 * std::min(black, others) < mostThickness * strokes;
        return !areLines && strokes >= slopes;
    }
};

constexpr int side = 64;         // of a sample, in pixels
constexpr int samplesAlong = 8;  // a side of the raster

void lookAt(GDALRasterBand& band, int column, int row, Ends& ends) {
    const int width = std::min(side, band.GetXSize() - column), height = std::min(side, band.GetYSize() - row);
    const size_t size = static_cast<size_t>(width) * static_cast<size_t>(height);
    std::vector<double> pixels(size);
    std::vector<uint8_t> mask(size, 1);
    if (band.RasterIO(GF_Read, column, row, width, height, pixels.data(), width, height, GDT_Float64, 0, 0, nullptr) !=
        CE_None)
        return;
    if (!(band.GetMaskFlags() & GMF_ALL_VALID) &&
        band.GetMaskBand()->RasterIO(GF_Read, column, row, width, height, mask.data(), width, height, GDT_Byte, 0, 0,
                                     nullptr) != CE_None)
        return;
    for (size_t i = 0; i < size; ++i)
        if (!mask[i]) pixels[i] = NAN;
    const auto at = [&](int x, int y) { return pixels[static_cast<size_t>(y * width + x)]; };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            if (!std::isnan(at(x, y))) ++(at(x, y) == 0 ? ends.black : ends.others);
            if (x + 2 < width) ends.note(at(x, y), at(x + 1, y), at(x + 2, y));
            if (y + 2 < height) ends.note(at(x, y), at(x, y + 1), at(x, y + 2));
        }
}

}  // namespace

bool holdsCodes(GDALDataset& dataset) {
    Ends ends;
    GDALRasterBand& band = *dataset.GetRasterBand(1);
    if (band.GetColorTable() || band.GetCategoryNames()) return true;
    const auto start = [](int sample, int size) {
        return static_cast<int>(int64_t{std::max(size - side, 0)} * sample / (samplesAlong - 1));
    };
    for (int y = 0; y < samplesAlong; ++y)
        for (int x = 0; x < samplesAlong; ++x) lookAt(band, start(x, band.GetXSize()), start(y, band.GetYSize()), ends);
    return ends.areOfCodes();
}

}  // namespace vexa
