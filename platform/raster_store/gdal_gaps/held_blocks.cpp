#include "platform/raster_store/gdal_gaps/held_blocks.h"

#include <algorithm>
#include <set>

namespace vexa {
namespace {

struct Place {
    GDALRasterBand* band;
    int x, y;
};

// The blocks that the part overlaps, but doesn't cover.
std::vector<Place> blocksInPart(std::span<GDALRasterBand* const> bands, const CellWindow& part) {
    std::vector<Place> places;
    for (GDALRasterBand* band : bands) {
        int width = 0, height = 0;
        band->GetBlockSize(&width, &height);
        const auto isWhole = [](int64_t from, int64_t count, int64_t block, int64_t size, int64_t all) {
            return from <= block * size && from + count >= std::min((block + 1) * size, all);
        };
        for (int64_t y = part.row / height; y * height < part.row + part.rows; ++y)
            for (int64_t x = part.column / width; x * width < part.column + part.columns; ++x)
                if (!isWhole(part.column, part.columns, x, width, band->GetXSize()) ||
                    !isWhole(part.row, part.rows, y, height, band->GetYSize()))
                    places.push_back({band, static_cast<int>(x), static_cast<int>(y)});
    }
    return places;
}

// Tells whether GDAL waits for other threads that are writing blocks of this file before it reads one. It doesn't if
// blocks hold several bands, or for a mask inside of the file.
bool isAwaited(GDALRasterBand& band) {
    GDALDataset* const file = band.GetDataset();
    return file && file->GetDriver() && !holdsBandsTogether(*file);
}

}  // namespace

HeldBlocks::HeldBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors) {
    const std::vector<Place> places = blocksInPart(bands, part);
    std::vector<Place> otherPlaces;
    const auto take = [&] {
        otherPlaces.clear();
        for (const Place& place : places)
            if (GDALRasterBlock* const block = place.band->TryGetLockedBlockRef(place.x, place.y))
                blocks_.push_back(block);
            else otherPlaces.push_back(place);
    };
    take();
    // A block that begins before the part usually has new cells already. Another thread may still be writing these;
    // flushing the band waits for that thread.
    std::set<GDALRasterBand*> late;
    const bool isRoomScarce = GDALGetCacheUsed64() > GDALGetCacheMax64() / 4;
    for (const Place& place : otherPlaces) {
        int width = 0, height = 0;
        place.band->GetBlockSize(&width, &height);
        if (isRoomScarce && (int64_t{place.x} * width < part.column || int64_t{place.y} * height < part.row) &&
            !isAwaited(*place.band))
            late.insert(place.band);
    }
    if (!late.empty()) {
        drop();
        for (GDALRasterBand* band : late) writeWaitingBlocks(*band, errors);
        take();
    }
    // Loaded last, because reading a block for one band may load it for all bands.
    for (const Place& place : otherPlaces)
        if (GDALRasterBlock* const block = place.band->GetLockedBlockRef(place.x, place.y)) blocks_.push_back(block);
}

HeldBlocks::~HeldBlocks() { drop(); }

void HeldBlocks::drop() {
    for (GDALRasterBlock* block : blocks_) block->DropLock();
    blocks_.clear();
}

void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors) {
    if (band.FlushCache(false) != CE_None) errors.raise("can't be written", STG_E_WRITEFAULT);
}

bool writeFinishedBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part) {
    if (GDALGetCacheUsed64() <= roomForBlocks()) return true;
    bool isWritten = true;
    for (GDALRasterBand* band : bands) {
        int width = 0, height = 0;
        band->GetBlockSize(&width, &height);
        // The index after the last block that ends within the part.
        const auto end = [](int64_t to, int64_t size, int64_t all) {
            return to >= all ? (all + size - 1) / size : to / size;
        };
        const int64_t right = end(part.column + part.columns, width, band->GetXSize()),
                      below = end(part.row + part.rows, height, band->GetYSize());
        for (int64_t y = part.row / height; y < below; ++y)
            for (int64_t x = part.column / width; x < right; ++x) {
                const int column = static_cast<int>(x), row = static_cast<int>(y);
                // Some formats write past the cache. FlushBlock would return an error for blocks that aren't there.
                GDALRasterBlock* const block = band->TryGetLockedBlockRef(column, row);
                if (!block) continue;
                block->DropLock();
                isWritten &= band->FlushBlock(column, row) == CE_None;
            }
    }
    return isWritten;
}

}  // namespace vexa
