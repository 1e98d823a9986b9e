#include "platform/raster_store/window_read.h"

#include "platform/core/still_wanted.h"
#include "platform/core/usable_memory.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/gdal_gaps/block_writes.h"
#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/gdal_gaps/plain_cells.h"
#include "platform/raster_store/raster_describe.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstring>
#include <functional>

namespace vexa {
namespace {

// GDAL calls this after some rows. Exceptions must not pass through GDAL.
int isStillWanted(double, const char*, void*) {
    try {
        return checkWanted(), TRUE;
    } catch (...) {
        return FALSE;
    }
}

bool isJpeg2000(GDALDataset* dataset) { return dataset && EQUAL(dataset->GetDriverName(), "JP2OpenJPEG"); }

// True if new cells may still be in GDAL's cache, or on their way from there to the file.
bool isWrittenByBlocks(GDALDataset& dataset) {
    return dataset.GetAccess() == GA_Update && !(PlainCells::areIn(dataset) && mixesRows(dataset));
}
// Masks that GDAL computes have no number.
bool isWrittenByBlocks(GDALRasterBand& band) {
    return band.GetBand() > 0 && band.GetDataset() && isWrittenByBlocks(*band.GetDataset());
}

struct BandPixels {
    GDALRasterBand* band;
    void* pixels;
};
std::vector<GDALRasterBand*> bandsOf(std::span<const BandPixels> parts) {
    std::vector<GDALRasterBand*> bands;
    for (const BandPixels& part : parts) bands.push_back(part.band);
    return bands;
}

// Copies the part of a block that lies in the window `from`.
void transferBlock(const BandPixels& to, const CellWindow& from, const CellWindow& part, GDALDataType type,
                   const GdalErrors& errors) {
    int width = 0, height = 0;
    to.band->GetBlockSize(&width, &height);
    GDALRasterBlock* const lockedBlock =
        to.band->GetLockedBlockRef(static_cast<int>(part.column / width), static_cast<int>(part.row / height));
    if (!lockedBlock) errors.raise("can't be read", STG_E_READFAULT);
    const int64_t own = GDALGetDataTypeSizeBytes(lockedBlock->GetDataType()), cell = GDALGetDataTypeSizeBytes(type);
    for (int64_t row = part.row; row < part.row + part.rows; ++row)
        GDALCopyWords(
            static_cast<const uint8_t*>(lockedBlock->GetDataRef()) + (row % height * width + part.column % width) * own,
            lockedBlock->GetDataType(), static_cast<int>(own),
            static_cast<uint8_t*>(to.pixels) + ((row - from.row) * from.columns + part.column - from.column) * cell,
            type, static_cast<int>(cell), static_cast<int>(part.columns));
    lockedBlock->DropLock();
}

// Reads pixels block by block through GDAL's cache. While the file is being written, this is the only safe way: RasterIO
// waits only at its start for threads that are writing blocks of the file to make room in the cache. It would return the
// old pixels of later ones, and keep them in the cache. For several blocks of a TIFF file, GDAL's threads would also
// disturb the queue of blocks to be compressed. Bands in the same blocks are read together, as GDAL may keep only the last
// block that it decompressed.
void transferByBlocks(std::span<const BandPixels> bands, const CellWindow& window, GDALDataType type,
                      const GdalErrors& errors) {
    int width = 0, height = 0;
    bands[0].band->GetBlockSize(&width, &height);
    const bool isWritten = isWrittenByBlocks(*bands[0].band);
    const std::vector<GDALRasterBand*> all = bandsOf(bands);
    const auto endOfBlock = [](int64_t at, int64_t block, int64_t end) {
        return std::min((at / block + 1) * block, end);
    };
    for (int64_t y = window.row, below; y < window.row + window.rows; y = below) {
        below = endOfBlock(y, height, window.row + window.rows);
        for (int64_t x = window.column, right; x < window.column + window.columns; x = right) {
            right = endOfBlock(x, width, window.column + window.columns);
            checkWanted();
            std::optional<HeldBlocks> held;
            if (isWritten) held.emplace(all, CellWindow{x, y, right - x, below - y}, errors);
            for (const BandPixels& band : bands)
                transferBlock(band, window, {x, y, right - x, below - y}, type, errors);
        }
    }
}

// True if GDAL would load all bands of an uncompressed file anew for each band that is read block by block, because its
// cache can't hold them. RasterIO loads one band alone in this case.
bool isFasterByRasterIO(GDALRasterBand& band, const CellWindow& window) {
    GDALDataset& dataset = *band.GetDataset();
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const auto inBlocks = [](int64_t start, int64_t count, int64_t block) {
        return ((start + count - 1) / block - start / block + 1) * block;
    };
    return inBlocks(window.column, window.columns, width) * inBlocks(window.row, window.rows, height) *
                   GDALGetDataTypeSizeBytes(band.GetRasterDataType()) * dataset.GetRasterCount() >
               GDALGetCacheMax64() &&
           holdsBandsTogether(dataset) && !dataset.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
}

void transfer(GDALRasterBand& band, const CellWindow& window, void* pixels, GDALDataType type,
              const GdalErrors& errors) {
    if (isWrittenByBlocks(band)) {
        if (!isFasterByRasterIO(band, window)) {
            const BandPixels one{&band, pixels};
            return transferByBlocks({&one, 1}, window, type, errors);
        }
        // RasterIO waits only at its start for threads that are writing blocks of this file. It would read the old
        // pixels of a block that another thread begins to write afterwards, so no changed block may be left.
        writeWaitingBlocks(*band.GetDataset(), errors);
    }
    const auto width = static_cast<int>(window.columns), height = static_cast<int>(window.rows);
    GDALRasterIOExtraArg how;
    INIT_RASTERIO_EXTRA_ARG(how);
    if (StillWanted::ofThisThread()) how.pfnProgress = isStillWanted;
    if (band.RasterIO(GF_Read, static_cast<int>(window.column), static_cast<int>(window.row), width, height, pixels,
                      width, height, type, 0, 0, &how) == CE_None)
        return;
    checkWanted();
    errors.raise("can't be read", STG_E_READFAULT);
}

// True for a virtual raster that can read from the pyramids of its files without listing any level.
bool hidesLevels(GDALRasterBand& band) {
    GDALDataset* const dataset = band.GetDataset();
    return dataset && EQUAL(dataset->GetDriverName(), "VRT") && band.GetOverviewCount() == 0;
}
void transferPicked(GDALRasterBand& band, const CellArea& area, const Plane& size, void* pixels, GDALDataType type,
                    const GdalErrors& errors) {
    const auto touched = [](double start, double length, int all) {
        const int from = std::clamp(static_cast<int>(std::floor(start + 1e-9)), 0, all - 1);
        return std::pair(from, std::clamp(static_cast<int>(std::ceil(start + length - 1e-9)), from + 1, all) - from);
    };
    const auto [left, width] = touched(area.column, area.columns, band.GetXSize());
    const auto [top, height] = touched(area.row, area.rows, band.GetYSize());
    GDALRasterIOExtraArg options;
    INIT_RASTERIO_EXTRA_ARG(options);
    options.bFloatingPointWindowValidity = TRUE;
    options.dfXOff = area.column;
    options.dfYOff = area.row;
    options.dfXSize = area.columns;
    options.dfYSize = area.rows;
    if (band.RasterIO(GF_Read, left, top, width, height, pixels, size.width, size.height, type, 0, 0, &options) !=
        CE_None)
        errors.raise("can't be read", STG_E_READFAULT);
}

// Along one axis, the pixel that contains the centre of each cell.
std::vector<int> pixelsAt(const SampleAxis& cells, int32_t count, int size) {
    std::vector<int> pixels;
    for (int32_t i = 0; i < count; ++i)
        pixels.push_back(static_cast<int>(std::clamp(std::floor(cells.pixelAt(i + 0.5) + 1e-9), 0.0, size - 1.0)));
    return pixels;
}

// Copies the pixels in some columns and rows of the raster, all of which lie in the block.
template<class T>
void copyPicked(GDALRasterBlock& block, std::span<const int> columns, std::span<const int> rows, T* pixels,
                size_t pixelsWidth) {
    const int width = block.GetXSize(), top = block.GetYOff() * block.GetYSize(),
              first = columns[0] - block.GetXOff() * width;
    const size_t count = columns.size(), step = count > 1 ? static_cast<size_t>(columns[1] - columns[0]) : 1;
    const bool isEven = columns.back() - columns[0] == static_cast<int64_t>((count - 1) * step);
    for (const int row : rows) {
        const T* const from = static_cast<const T*>(block.GetDataRef()) + int64_t{row - top} * width + first;
        if (isEven && step == 2)  // the most frequent case, for pyramids and previews
            for (size_t i = 0; i < count; ++i) pixels[i] = from[2 * i];
        else
            for (size_t i = 0; i < count; ++i) pixels[i] = from[columns[i] - columns[0]];
        pixels += pixelsWidth;
    }
}

// Reads a pixel for each pair of a column and a row, and only from the blocks that contain these. GDAL's own
// nearest-neighbour read picks different pixels for different windows, and from any pyramid level. The bands have equal
// blocks. If these are stored together, GDAL decompresses them once for all bands.
void pick(std::span<const BandPixels> bands, std::span<const int> columns, std::span<const int> rows,
          const GdalErrors& errors) {
    int width = 0, height = 0;
    bands[0].band->GetBlockSize(&width, &height);
    const bool isWritten = isWrittenByBlocks(*bands[0].band);
    const std::vector<GDALRasterBand*> writtenBands = isWritten ? bandsOf(bands) : std::vector<GDALRasterBand*>();
    const auto endOfBlock = [](std::span<const int> places, size_t from, int size) {
        const auto next = std::ranges::lower_bound(places.subspan(from), (places[from] / size + 1) * int64_t{size});
        return static_cast<size_t>(next - places.begin());
    };
    for (size_t top = 0, bottom; top < rows.size(); top = bottom) {
        bottom = endOfBlock(rows, top, height);
        for (size_t left = 0, right; left < columns.size(); left = right) {
            right = endOfBlock(columns, left, width);
            checkWanted();
            std::optional<HeldBlocks> held;
            if (isWritten) held.emplace(writtenBands, CellWindow{columns[left], rows[top], 1, 1}, errors);
            for (const BandPixels& to : bands) {
                GDALRasterBlock* const block = to.band->GetLockedBlockRef(columns[left] / width, rows[top] / height);
                if (!block) errors.raise("can't be read", STG_E_READFAULT);
                const auto copyAs = [&]<class T>(T) {
                    copyPicked(*block, columns.subspan(left, right - left), rows.subspan(top, bottom - top),
                               static_cast<T*>(to.pixels) + top * columns.size() + left, columns.size());
                };
                switch (GDALGetDataTypeSizeBytes(block->GetDataType())) {
                    case 1: copyAs(uint8_t()); break;
                    case 2: copyAs(uint16_t()); break;
                    case 4: copyAs(uint32_t()); break;
                    case 8: copyAs(uint64_t()); break;
                    default: copyAs(std::complex<double>());
                }
                block->DropLock();
            }
        }
    }
}

// A band, or a level of its pyramids.
struct Level {
    GDALRasterBand& fullBand;
    const BandInfo& info;
    GDALRasterBand& band;
    const GdalErrors& errors;

    SampleAxis x(double start, double step, int64_t before = 0) const {
        return {start, step, static_cast<double>(fullBand.GetXSize()) / band.GetXSize(), before};
    }
    SampleAxis y(double start, double step, int64_t before = 0) const {
        return {start, step, static_cast<double>(fullBand.GetYSize()) / band.GetYSize(), before};
    }

    // Reads cell for cell, without resampling.
    void read(const CellWindow& from, const Plane& target) const {
        transfer(band, from, target.pixels, gdalTypeOf(info.type), errors);
        finishRead(from, target);
    }
    void finishRead(const CellWindow& from, const Plane& target) const {
        finish(target, [&](uint8_t* mask) {
            if (hasOwnMask()) return transfer(*band.GetMaskBand(), from, mask, GDT_Byte, errors);
            const double across = x(0, 1).pixel, down = y(0, 1).pixel;
            pickMask({static_cast<double>(from.column) * across, across}, {static_cast<double>(from.row) * down, down},
                     target, mask);
        });
    }
    // Reads the pixel at the centre of each cell from a virtual raster that hides its levels.
    void readHidden(const CellArea& area, const Plane& target) const {
        transferPicked(fullBand, area, target, target.pixels, gdalTypeOf(info.type), errors);
        finish(target,
               [&](uint8_t* mask) { transferPicked(*fullBand.GetMaskBand(), area, target, mask, GDT_Byte, errors); });
    }
    void finishPicked(const CellArea& area, std::span<const int> columns, std::span<const int> rows,
                      const Plane& target) const {
        finish(target, [&](uint8_t* mask) {
            const BandPixels ownMask{band.GetMaskBand(), mask};
            if (hasOwnMask()) pick({&ownMask, 1}, columns, rows, errors);
            else
                pickMask({area.column, area.columns / target.width}, {area.row, area.rows / target.height}, target,
                         mask);
        });
    }
    // For each block of a JPEG 2000 file that is read alone, GDAL starts several threads, which takes longer than to
    // decompress the small blocks of pyramid levels. RasterIO loads all blocks of a window with the same threads.
    void loadBlocks(std::span<const int> columns, std::span<const int> rows) const {
        double pixel = 0;
        if (band.RasterIO(GF_Read, columns.front(), rows.front(), columns.back() - columns.front() + 1,
                          rows.back() - rows.front() + 1, &pixel, 1, 1, GDT_Float64, 0, 0, nullptr) != CE_None)
            errors.raise("can't be read", STG_E_READFAULT);
    }

private:
    // Pyramids that other programs built may have no mask: then the mask of the raster itself is used.
    bool hasOwnMask() const { return &band == &fullBand || !(band.GetMaskFlags() & GMF_ALL_VALID); }
    void pickMask(const SampleAxis& across, const SampleAxis& down, const Plane& target, uint8_t* mask) const {
        const BandPixels fullMask{fullBand.GetMaskBand(), mask};
        pick({&fullMask, 1}, pixelsAt(across, target.width, fullBand.GetXSize()),
             pixelsAt(down, target.height, fullBand.GetYSize()), errors);
    }
    void finish(const Plane& target, const std::function<void(uint8_t*)>& readMask) const {
        target.mask.setAll();
        if (info.validity == BandInfo::Validity::all) return;
        if (info.validity == BandInfo::Validity::byNoData) {
            maskNoData(target, *info.noData);
            // GDAL 3.6 makes pyramids in floats, in which the lowest double is infinite.
            const double asFloat = static_cast<float>(*info.noData);
            if (&band != &fullBand && std::isinf(asFloat)) maskNoData(target, asFloat);
            return;
        }
        std::vector<uint8_t> mask(target.size());
        readMask(mask.data());
        bytesToMask(mask.data(), mask.size(), target.mask);
    }
};

// The coarsest pyramid level that isn't coarser than the cells; up to 20 % more is allowed for nearest neighbour. If
// the raster had no pyramids when it was described, levels beside it are ignored, because another program may still be
// writing them.
GDALRasterBand& levelFor(GDALRasterBand& band, const BandInfo& info, double step, Resampling resampling) {
    GDALRasterBand* bestLevel = &band;
    if (step > 1 && info.pyramids.empty() && hasLevelsBeside(band)) return band;
    const double most = step * (resampling == Resampling::nearest ? 1.2 : 1.0001);
    for (int i = 0; step > 1 && i < band.GetOverviewCount(); ++i) {
        GDALRasterBand* level = band.GetOverview(i);
        if (isLevelOf(band, level) && static_cast<double>(band.GetXSize()) / level->GetXSize() <= most &&
            level->GetXSize() < bestLevel->GetXSize())
            bestLevel = level;
    }
    return *bestLevel;
}

// Reads the pixel at the centre of each cell.
void readPicked(std::span<const Level> levels, const CellArea& area, std::span<const Plane> targets) {
    const Level& first = levels[0];
    const int32_t width = targets[0].width, height = targets[0].height;
    const double stepX = area.columns / width, stepY = area.rows / height;
    if (std::min(stepX, stepY) >= 2 && hidesLevels(first.fullBand)) {
        for (size_t i = 0; i < levels.size(); ++i) levels[i].readHidden(area, targets[i]);
        return;
    }
    const std::vector<int> columns = pixelsAt(first.x(area.column, stepX), width, first.band.GetXSize()),
                           rows = pixelsAt(first.y(area.row, stepY), height, first.band.GetYSize());
    std::vector<BandPixels> parts;
    std::vector<std::vector<uint8_t>> storedPixels(levels.size());  // of bands whose type is another than the plane's
    for (size_t i = 0; i < levels.size(); ++i) {
        const Level& level = levels[i];
        if (&level.band != &level.fullBand && isJpeg2000(level.fullBand.GetDataset())) level.loadBlocks(columns, rows);
        const GDALDataType bandType = level.band.GetRasterDataType();
        if (bandType != gdalTypeOf(level.info.type))
            storedPixels[i].resize(targets[i].size() * static_cast<size_t>(GDALGetDataTypeSizeBytes(bandType)));
        parts.push_back({&level.band, storedPixels[i].empty() ? targets[i].pixels : storedPixels[i].data()});
    }
    pick(parts, columns, rows, first.errors);
    for (size_t i = 0; i < levels.size(); ++i) {
        const GDALDataType type = gdalTypeOf(levels[i].info.type), bandType = levels[i].band.GetRasterDataType();
        if (!storedPixels[i].empty())
            GDALCopyWords64(storedPixels[i].data(), bandType, GDALGetDataTypeSizeBytes(bandType), targets[i].pixels,
                            type, GDALGetDataTypeSizeBytes(type), static_cast<GPtrDiff_t>(targets[i].size()));
        levels[i].finishPicked(area, columns, rows, targets[i]);
    }
}

// True if pixels can only be read, or are only quickly found, by whole blocks.
bool comesByBlocks(const RasterInfo& info) {
    return !info.compression.empty() || info.bands[0].blockWidth != info.columns;  // tiles may be wider than the raster
}

// True if a window takes most of the rows of an uncompressed TIFF, each of which has all bands. For a single band, GDAL
// reads the whole rows as well. In other formats it does so for each band, unless its cache holds these rows.
bool comesByRows(GDALDataset& dataset, const RasterInfo& info, const CellArea& area) {
    if (!info.compression.empty() || info.bands[0].blockWidth < info.columns) return false;
    const double cellBytes = static_cast<double>(info.bands.size()) * bytesPerPixel(info.bands[0].type);
    return isTiff(dataset) ? 2 * area.columns > info.columns
                           : area.rows * info.columns * cellBytes > static_cast<double>(roomForBlocks()) / 2;
}

// The parts in which a window is read: as many whole blocks of compressed and tiled files as keep GDAL's threads busy.
// Otherwise few rows are faster, because they stay in the processor's cache.
std::vector<CellWindow> partsToRead(const RasterInfo& info, const CellWindow& window, size_t cellBytes) {
    const bool isInBlocks = comesByBlocks(info);
    const int64_t cells = (int64_t{1} << (isInBlocks ? 24 : 20)) / static_cast<int64_t>(cellBytes);
    const int64_t blockWidth = isInBlocks ? std::max(info.bands[0].blockWidth, 1) : 1;
    const int64_t blockHeight = isInBlocks ? std::max(info.bands[0].blockHeight, 1) : 1;
    const int64_t leastBlocks = info.compression.empty() ? 1 : 8;  // several are decompressed at the same time
    const int64_t columns = std::max(cells / (blockWidth * blockHeight), leastBlocks) * blockWidth;
    const int64_t rows = std::max<int64_t>(cells / (std::min(columns, window.columns) * blockHeight), 1) * blockHeight;
    std::vector<CellWindow> parts;
    const int64_t right = window.column + window.columns, bottom = window.row + window.rows;
    for (int64_t row = window.row, nextRow; row < bottom; row = nextRow) {
        nextRow = std::min(row / blockHeight * blockHeight + rows, bottom);
        for (int64_t column = window.column, nextColumn; column < right; column = nextColumn) {
            nextColumn = std::min(column / blockWidth * blockWidth + columns, right);
            parts.push_back({column, row, nextColumn - column, nextRow - row});
        }
    }
    return parts;
}

// Reads all bands in one call for each part.
void transferTogether(GDALDataset& dataset, const RasterInfo& info, std::span<const Level> levels,
                      const CellWindow& window, std::span<const Plane> targets) {
    std::vector<int> bands;
    for (const Level& level : levels) bands.push_back(level.band.GetBand());
    const rstPixelType type = targets[0].type;
    const auto pixelBytes = static_cast<size_t>(bytesPerPixel(type));
    const std::vector<CellWindow> parts = partsToRead(info, window, pixelBytes * targets.size());
    int64_t mostCells = 0;
    for (const CellWindow& part : parts) mostCells = std::max(mostCells, part.columns * part.rows);
    const std::unique_ptr<uint8_t[]> pixels(new uint8_t[static_cast<size_t>(mostCells) * pixelBytes * targets.size()]);
    for (const CellWindow& part : parts) {
        checkWanted();
        const auto width = static_cast<int>(part.columns), height = static_cast<int>(part.rows);
        if (dataset.RasterIO(GF_Read, static_cast<int>(part.column), static_cast<int>(part.row), width, height,
                             pixels.get(), width, height, gdalTypeOf(type), static_cast<int>(targets.size()),
                             bands.data(), 0, 0, 0, nullptr) != CE_None)
            levels[0].errors.raise("can't be read", STG_E_READFAULT);
        const size_t rowBytes = static_cast<size_t>(width) * pixelBytes;
        const uint8_t* from = pixels.get();
        for (const Plane& target : targets) {
            auto* to = static_cast<uint8_t*>(target.pixels) +
                       static_cast<size_t>((part.row - window.row) * window.columns + part.column - window.column) *
                           pixelBytes;
            for (int64_t row = 0; row < height; ++row, from += rowBytes)
                std::memcpy(to + static_cast<size_t>(row * window.columns) * pixelBytes, from, rowBytes);
        }
    }
}

// Reads cell for cell. For bands that are stored together, this takes one call. Read one by one, each would make GDAL read
// or decompress all of them.
void readCells(const RasterInfo& info, std::span<const Level> levels, const CellWindow& window,
               std::span<const Plane> targets, bool usesCache) {
    checkWanted();  // some formats don't ask during a call
    const Level& first = levels[0];
    GDALDataset& dataset = *first.band.GetDataset();
    // Other levels than those of TIFFs may have no dataset of their own, and GDAL would decompress those of JPEG files twice
    // for one call.
    const bool isTiffFile = isTiff(*first.fullBand.GetDataset()),
               isOtherLevel = &first.band != &first.fullBand &&
                              !(isTiffFile && dataset.GetRasterBand(first.band.GetBand()) == &first.band);
    if (levels.size() == 1 || isOtherLevel) {
        for (size_t i = 0; i < levels.size(); ++i) levels[i].read(window, targets[i]);
        return;
    }
    if (isWrittenByBlocks(first.band) || (isTiffFile ? usesCache : !comesByBlocks(info))) {
        std::vector<BandPixels> parts;
        for (size_t i = 0; i < levels.size(); ++i) parts.push_back({&levels[i].band, targets[i].pixels});
        transferByBlocks(parts, window, gdalTypeOf(targets[0].type), first.errors);
    } else {
        transferTogether(dataset, info, levels, window, targets);
    }
    for (size_t i = 0; i < levels.size(); ++i) levels[i].finishRead(window, targets[i]);
}

// Reads bands whose blocks and pyramids are equal.
void readBands(GDALDataset& dataset, const RasterInfo& info, int32_t firstBand, const CellArea& area,
               std::span<const Plane> targets, Resampling resampling, bool usesCache, const GdalErrors& errors) {
    const double stepX = area.columns / targets[0].width, stepY = area.rows / targets[0].height;
    std::vector<Level> levels;
    for (int32_t number = firstBand; levels.size() < targets.size(); ++number) {
        GDALRasterBand& band = *dataset.GetRasterBand(number);
        const BandInfo& bandInfo = info.bands.at(static_cast<size_t>(number - 1));
        levels.push_back({band, bandInfo, levelFor(band, bandInfo, std::min(stepX, stepY), resampling), errors});
    }
    const Level& first = levels[0];
    const SampleAxis x = first.x(area.column, stepX), y = first.y(area.row, stepY);
    if (resampling == Resampling::majority && std::max(x.width(), y.width()) <= 1 + 1e-9)
        resampling = Resampling::nearest;
    if (resampling == Resampling::nearest && (std::abs(x.width() - 1) > 1e-9 || std::abs(y.width() - 1) > 1e-9))
        return readPicked(levels, area, targets);
    // Many bands together shall take little more memory than one. But no block shall be decompressed for a few of its rows,
    // nor many rows be read twice because cells of two parts are mixed from them.
    constexpr int rowsOfOne = 2048;
    int blockWidth = 0, blockHeight = 0;
    first.band.GetBlockSize(&blockWidth, &blockHeight);
    double leastRows = std::min<double>(std::max<double>(blockHeight, 32 * y.width()), rowsOfOne);
    // Hundreds of bands need gigabytes for so many rows. If there is little memory, they are read in smaller parts, which
    // takes longer.
    constexpr double always = 256 << 20;
    const auto pixelsAlong = [](const SampleAxis& axis, int32_t cells, double most) {
        return std::min(cells * axis.width(), most) + 4 * axis.width();
    };
    const double bytes = pixelsAlong(x, targets[0].width, rowsOfOne) * pixelsAlong(y, targets[0].height, leastRows) *
                         static_cast<double>(levels.size()) * bytesPerPixel(targets[0].type);
    std::optional<MemoryShare> share;
    if (bytes > always) {
        share.emplace(static_cast<int64_t>(bytes));
        leastRows *= std::max(always, static_cast<double>(share->bytes())) / bytes;
    }
    const int rowsAtOnce =
        std::clamp(rowsOfOne / static_cast<int>(levels.size()), std::max(static_cast<int>(leastRows), 1), rowsOfOne);
    const auto bands = std::span(info.bands).subspan(static_cast<size_t>(firstBand - 1), targets.size());
    const bool areOwnTypes = std::ranges::equal(targets, bands, {}, &Plane::type, &BandInfo::type);
    // GDAL only interpolates within the window that it reads, which would leave seams between neighbouring windows.
    sampleCells(
        first.band.GetXSize(), first.band.GetYSize(), area, targets, resampling,
        [&](const CellWindow& window, std::span<const Plane> cells) {
            if (areOwnTypes) return readCells(info, levels, window, cells, usesCache);
            const OwnedPlanes stored(cells[0].width, cells[0].height, bands);
            readCells(info, levels, window, stored, usesCache);
            stored.convertTo(cells);
        },
        {x.pixel, y.pixel}, rowsAtOnce);
}

// In a text format, a row can only be found by reading all rows before it. GDAL does so, but starts from the beginning
// for each row that was dropped from its cache, and takes twice as long for each further row. So the rows before are
// read here in steps of eight: GDAL can find so few by itself, and remembers where rows begin.
void readRowsBefore(GDALRasterBand& band, int end, const GdalErrors& errors) {
    constexpr int few = 8;
    for (int line = firstSkippedRow(band, end).value_or(0) + few - 1; line < end; line += few) {
        GDALRasterBlock* const row = band.GetLockedBlockRef(0, line);
        if (!row) errors.raise("can't be read", STG_E_READFAULT);
        row->DropLock();
    }
}

}  // namespace

std::optional<int32_t> firstSkippedRow(GDALRasterBand& band, int32_t end) {
    for (int32_t row = end; row > 0; --row)
        if (GDALRasterBlock* const known = band.TryGetLockedBlockRef(0, row - 1)) return known->DropLock(), row;
    return std::nullopt;
}

void readWindow(GDALDataset& dataset, const RasterInfo& info, int32_t firstBand, const CellArea& area,
                std::span<const Plane> targets, Resampling resampling, bool usesCache, const GdalErrors& errors) {
    const bool cellForCell = !targets.empty() && area.columns == targets[0].width && area.rows == targets[0].height &&
                             area.column == std::floor(area.column) && area.row == std::floor(area.row);
    if (info.driver == "AAIGrid" || info.driver == "GRASSASCIIGrid" || info.driver == "ISG")
        readRowsBefore(*dataset.GetRasterBand(1),
                       static_cast<int>(cellForCell ? area.row : std::floor(area.row + area.rows)), errors);
    // A file that is being written is read by whole blocks, whatever it is like.
    const bool comesAtOnce = comesByBlocks(info) || isWrittenByBlocks(dataset) || comesByRows(dataset, info, area);
    // Virtual rasters may keep the order of a file's bands, and have others of another type.
    const std::span bands = std::span(info.bands).subspan(static_cast<size_t>(firstBand - 1), targets.size());
    const bool areAlike = std::ranges::all_of(
        bands, [&](const BandInfo& band) { return band.type == bands[0].type && band.pyramids == bands[0].pyramids; });
    // The pyramids of virtual rasters may be in a file for each band.
    const bool haveOneFile = cellForCell || info.driver != "VRT";
    const bool areTogether =
        targets.size() > 1 && comesAtOnce && areAlike && haveOneFile && holdsBandsTogether(dataset);
    const size_t bandsAtOnce = areTogether ? targets.size() : 1;
    for (size_t i = 0; i < targets.size(); i += bandsAtOnce)
        readBands(dataset, info, firstBand + static_cast<int32_t>(i), area, targets.subspan(i, bandsAtOnce), resampling,
                  usesCache, errors);
}

}  // namespace vexa
