#include "platform/raster_store/codes.h"

#include "platform/raster_store/gdal.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

namespace vexa {
namespace {

struct Ends {
    int64_t edges = 0, slopes = 0;  // between pixels that are two apart and differ

    // Pixels whose values differ by 1 have nothing between them, whatever they are.
    void note(double first, double middle, double last) {
        if (!(std::abs(first - last) >= 2) || std::isnan(middle)) return;
        ++(middle == first || middle == last ? edges : slopes);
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
    return ends.edges >= ends.slopes;
}

}  // namespace vexa
