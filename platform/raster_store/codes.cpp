#include "platform/raster_store/codes.h"

#include "platform/raster_store/gdal.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

namespace vexa {
namespace {

struct Signs {
    // What lies between pixels that are two apart and differ.
    int64_t edges = 0, slopes = 0;
    int64_t strokes = 0;            // edges between black and white
    int64_t steps = 0;              // by 1, with nothing between them, whatever they are
    int64_t black = 0, others = 0;  // pixels
    int64_t threes = 0, fours = 0;  // points where so many different values meet

    void noteBetween(double first, double middle, double last) {
        const double height = std::abs(first - last);
        if (!(height >= 1) || std::isnan(middle)) return;
        if (height < 2) ++steps;
        else if (middle != first && middle != last) ++slopes;
        else if (std::min(first, last) == 0 && (height == 255 || height == 65535)) ++strokes;
        else ++edges;
    }
    void noteCorner(double a, double b, double c, double d) {
        if (std::isnan(a) || std::isnan(b) || std::isnan(c) || std::isnan(d)) return;
        const int same = (a == b) + (a == c) + (a == d) + (b == c) + (b == d) + (c == d);
        if (same == 0) ++fours;
        if (same == 1) ++threes;
    }

    // In a regular grid of codes, such as map sheets, fours meet as well. But its squares are larger than pixels that were
    // enlarged: each has four edges for every pixel along its side.
    bool areOfEnlargedPixels() const {
        constexpr int mostSide = 15;
        return 2 * fours > threes && 4 * mostSide * fours > edges;
    }

    bool areOfCodes() const {
        if (areOfEnlargedPixels()) return false;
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

void lookAt(GDALRasterBand& band, int column, int row, Signs& signs) {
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
            if (!std::isnan(at(x, y))) ++(at(x, y) == 0 ? signs.black : signs.others);
            if (x + 2 < width) signs.noteBetween(at(x, y), at(x + 1, y), at(x + 2, y));
            if (y + 2 < height) signs.noteBetween(at(x, y), at(x, y + 1), at(x, y + 2));
            if (x + 1 < width && y + 1 < height)
                signs.noteCorner(at(x, y), at(x + 1, y), at(x, y + 1), at(x + 1, y + 1));
        }
}

}  // namespace

bool holdsCodes(GDALDataset& dataset) {
    Signs signs;
    GDALRasterBand& band = *dataset.GetRasterBand(1);
    if (band.GetColorTable() || band.GetCategoryNames()) return true;
    const auto start = [](int sample, int size) {
        return static_cast<int>(int64_t{std::max(size - side, 0)} * sample / (samplesAlong - 1));
    };
    for (int y = 0; y < samplesAlong; ++y)
        for (int x = 0; x < samplesAlong; ++x)
            lookAt(band, start(x, band.GetXSize()), start(y, band.GetYSize()), signs);
    return signs.areOfCodes();
}

}  // namespace vexa
