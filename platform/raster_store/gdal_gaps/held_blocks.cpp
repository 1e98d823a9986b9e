#include "platform/raster_store/gdal_gaps/held_blocks.h"

#include <rawdataset.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <utility>

namespace vexa {
namespace {

struct Opened : GDALDataset {
    using GDALDataset::EnterReadWrite;
    using GDALDataset::LeaveReadWrite;
};

bool take(GDALDataset& file, bool waits) {
    if (!waits) return (file.*&Opened::EnterReadWrite)(GF_Write);
    // A thread may just be choosing a block to take out. It holds the lock of the cache meanwhile, for which the end of
    // any block waits.
    { const GDALRasterBlock none(file.GetRasterBand(1), 0, 0); }
    return (file.*&Opened::EnterReadWrite)(GF_Read);
}

struct Place {
    GDALRasterBand* band;
    int x, y;
    bool isReplaced;  // all cells of the block get new values, in all of its bands
};

// The blocks that the part touches, and those of other bands that are written with them.
std::vector<Place> placesIn(const CellWindow& part, std::span<GDALRasterBand* const> bands) {
    GDALRasterBand& first = *bands[0];
    GDALDataset& file = *first.GetDataset();
    std::vector<GDALRasterBand*> sharers(bands.begin(), bands.end());
    if (shareBlocks(file)) {
        sharers.clear();
        for (GDALRasterBand* band : file.GetBands()) sharers.push_back(band);
    }
    int width = 0, height = 0;
    first.GetBlockSize(&width, &height);
    const auto covers = [](int64_t from, int64_t count, int64_t block, int64_t size, int64_t all) {
        return from <= block * size && from + count >= std::min((block + 1) * size, all);
    };
    const bool replaces = bands.size() == sharers.size() && !mixesRows(file);
    std::vector<Place> places;
    for (int64_t y = part.row / height; y * height < part.row + part.rows; ++y)
        for (int64_t x = part.column / width; x * width < part.column + part.columns; ++x) {
            const bool isReplaced = replaces && covers(part.column, part.columns, x, width, first.GetXSize()) &&
                                    covers(part.row, part.rows, y, height, first.GetYSize());
            for (GDALRasterBand* band : sharers)
                places.push_back({band, static_cast<int>(x), static_cast<int>(y), isReplaced});
        }
    return places;
}

// True if GDAL writes past the cache and empties it, as it does with narrow plain files since 3.10, and where hosts want it.
bool skipsCache(GDALRasterBand& band) {
    const bool isNarrow = GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 10, 0) && band.GetXSize() <= 64;
    return dynamic_cast<RawRasterBand*>(&band) &&
           (isNarrow || CPLTestBool(CPLGetConfigOption("GDAL_ONE_BIG_READ", "NO")));
}

// True if a thread that writes a block holds those of the other bands at this place. If they are flushed then, GDAL forgets which
// raster they belong to, and crashes when it needs their room. So flush them only in a FileTurn.
bool holdsOtherBands(GDALDataset& file) { return EQUAL(file.GetDriverName(), "GTiff") && holdsBandsTogether(file); }

// Some formats write past the cache. FlushBlock would return an error for blocks that aren't there.
bool flushBlock(GDALRasterBand& band, int x, int y) {
    GDALRasterBlock* const block = band.TryGetLockedBlockRef(x, y);
    if (!block) return true;
    block->DropLock();
    return band.FlushBlock(x, y) == CE_None;
}

}  // namespace

FileTurn::FileTurn(GDALDataset& file, bool waits) : file_(file), isTaken_(take(file, waits)) {}
FileTurn::~FileTurn() {
    if (isTaken_) (file_.*&Opened::LeaveReadWrite)();
}

namespace {

std::atomic<int> keptChanges = 0, process = 0;  // the number of living objects, and that of forks until now

}  // namespace

KeptChanges::KeptChanges(bool isNeeded) : isNeeded_(isNeeded), process_(process) {
    if (!isNeeded_) return;
    GDALRasterBlock::EnterDisableDirtyBlockFlush();
    ++keptChanges;
}
KeptChanges::~KeptChanges() {
    if (!isNeeded_ || process_ != process) return;
    --keptChanges;
    GDALRasterBlock::LeaveDisableDirtyBlockFlush();
}
void KeptChanges::forgetAll() {
    ++process;
    for (int count = keptChanges.exchange(0); count > 0; --count) GDALRasterBlock::LeaveDisableDirtyBlockFlush();
}

HeldBlocks::HeldBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors) {
    GDALDataset* const file = bands[0]->GetDataset();
    if (!file || skipsCache(*bands[0])) return;
    std::vector<Place> missing;
    for (const Place& place : placesIn(part, bands))
        if (GDALRasterBlock* const block = place.band->TryGetLockedBlockRef(place.x, place.y))
            blocks_.emplace_back(block);
        else missing.push_back(place);
    const auto isChanged = [](const auto& block) { return block->GetDirty(); };
    // Where blocks hold several bands, loading one puts the old state of the others into the cache. And GDAL writes long
    // rows of plain files past the cache, unless it finds these rows there.
    const bool needsAll =
        shareBlocks(*file) || (dynamic_cast<RawRasterBand*>(bands[0]) && std::ranges::any_of(blocks_, isChanged));
    if (!needsAll) std::erase_if(blocks_, std::not_fn(isChanged));
    if (missing.empty()) return;
    { const FileTurn waiting(*file); }
    for (const Place& place : missing) {
        if (!needsAll || place.isReplaced) continue;
        GDALRasterBlock* const block = place.band->GetLockedBlockRef(place.x, place.y);
        if (!block) errors.raise("can't be read", STG_E_READFAULT);
        blocks_.emplace_back(block);
    }
}

void HeldBlocks::write(const GdalErrors& errors) {
    std::ranges::stable_sort(blocks_, {}, [](const auto& block) { return block->GetBand()->GetBand(); });
    for (const auto& block : blocks_)
        if (block->Write() != CE_None) errors.raise("can't be written", STG_E_WRITEFAULT);
}

void HeldBlocks::completeNewOnes() {
    std::pair<int, int> known(-1, -1);  // the same for all bands, of which there may be hundreds
    bool isNew = false;
    for (const auto& block : blocks_) {
        if (block->GetDirty()) continue;
        const std::pair place(block->GetXOff(), block->GetYOff());
        if (place != known) isNew = !isInFile(*block->GetBand(), place.first, place.second);
        known = place;
        if (isNew) block->MarkDirty();
    }
}

bool isInFile(GDALRasterBand& band, int x, int y) {
    const FileTurn turn(*band.GetDataset(), false);  // other threads may be writing other blocks
    return band.GetMetadataItem(("BLOCK_OFFSET_" + std::to_string(x) + "_" + std::to_string(y)).c_str(), "TIFF");
}

bool mixesRows(GDALDataset& file) {
    if (file.GetRasterCount() < 2) return false;
    GDALRasterBand& band = *file.GetRasterBand(1);
    const auto* const plain = dynamic_cast<const RawRasterBand*>(&band);
    return EQUAL(file.GetDriverName(), "RST") ||
           (plain && plain->GetPixelOffset() > GDALGetDataTypeSizeBytes(band.GetRasterDataType()));
}

bool shareBlocks(GDALDataset& file) { return holdsBandsTogether(file) || mixesRows(file); }

bool flushBlocks(GDALDataset& file) {
    bool isWritten = true;
    if (holdsOtherBands(file)) {
        GDALRasterBand& first = *file.GetRasterBand(1);
        int width = 0, height = 0;
        first.GetBlockSize(&width, &height);
        for (int y = 0; y <= (first.GetYSize() - 1) / height; ++y) {
            const FileTurn turn(file);
            for (int x = 0; x <= (first.GetXSize() - 1) / width; ++x)
                for (GDALRasterBand* band : file.GetBands()) isWritten &= flushBlock(*band, x, y);
        }
    }
    for (GDALRasterBand* band : file.GetBands()) isWritten &= band->FlushCache(false) == CE_None;
    return isWritten;
}

void writeWaitingBlocks(GDALDataset& file, const GdalErrors& errors) {
    if (!flushBlocks(file)) errors.raise("can't be written", STG_E_WRITEFAULT);
}
void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors) {
    if (band.FlushCache(false) != CE_None) errors.raise("can't be written", STG_E_WRITEFAULT);
}

bool writeFinishedBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part) {
    // The other half is for rasters that are read meanwhile: GDAL would only take their blocks out of a full cache.
    if (GDALGetCacheUsed64() <= roomForBlocks() / 2) return true;
    GDALDataset& file = *bands[0]->GetDataset();
    std::optional<FileTurn> turn;
    if (holdsOtherBands(file)) turn.emplace(file);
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
                isWritten &= flushBlock(*band, static_cast<int>(x), static_cast<int>(y));
            }
    }
    return isWritten;
}

}  // namespace vexa
