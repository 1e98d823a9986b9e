#include "platform/raster_store/gdal_gaps/block_writes.h"

#include "platform/raster_store/gdal_gaps/held_blocks.h"

#include <rawdataset.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

namespace vexa {
namespace {

struct Cells {
    CellWindow part;
    uint8_t* cells;
    GDALDataType type;

    int64_t step() const { return GDALGetDataTypeSizeBytes(type); }
    uint8_t* at(int64_t column, int64_t row) const {
        return cells + ((row - part.row) * part.columns + column - part.column) * step();
    }
};

bool writeByCache(GDALRasterBand& band, const Cells& from, const CellWindow& some) {
    const int columns = static_cast<int>(some.columns), rows = static_cast<int>(some.rows);
    return band.RasterIO(GF_Write, static_cast<int>(some.column), static_cast<int>(some.row), columns, rows,
                         from.at(some.column, some.row), columns, rows, from.type, from.step(),
                         from.step() * from.part.columns, nullptr) == CE_None;
}

// True for formats whose drivers write a band block by block. Others may only know RasterIO.
bool isByBlocks(GDALRasterBand& band) {
    constexpr std::string_view drivers[] = {"GTiff", "HFA", "PCIDSK"};
    GDALDataset* const file = band.GetDataset();
    return file && std::ranges::count(drivers, file->GetDriverName()) > 0;
}

// Masks that belong to no dataset are in memory, or in the library's own format. Those of plain files have no blocks either.
bool needsNoCache(GDALRasterBand& mask) { return !mask.GetDataset() || dynamic_cast<RawRasterBand*>(&mask); }

// Writes whole blocks. Calls `writeOther` for those that the part doesn't cover, or that are in the cache already, and if
// `isOnce` for those that the file has.
template<class Write> bool writeBlocks(GDALRasterBand& band, const Cells& from, bool isOnce, Write&& writeOther) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const CellWindow &part = from.part, raster{0, 0, band.GetXSize(), band.GetYSize()};
    const int64_t cell = GDALGetDataTypeSizeBytes(band.GetRasterDataType());
    std::vector<uint8_t> pixels;
    for (int64_t row = part.row / height; row * height < part.row + part.rows; ++row)
        for (int64_t column = part.column / width; column * width < part.column + part.columns; ++column) {
            const int x = static_cast<int>(column), y = static_cast<int>(row);
            const CellWindow block = CellWindow{column * width, row * height, width, height}.intersection(raster),
                             some = block.intersection(part);
            GDALRasterBlock* const old = band.TryGetLockedBlockRef(x, y);
            const bool isChanged = old && old->GetDirty();
            if (old) old->DropLock();
            const bool isThere = isChanged || isInFile(band, x, y);
            if (old || some != block || (isOnce && isThere)) {
                if (!writeOther(x, y, some)) return false;
                continue;
            }
            pixels.resize(static_cast<size_t>(cell * width * height));
            if (some.columns < width || some.rows < height) std::ranges::fill(pixels, uint8_t{0});
            for (int64_t i = 0; i < some.rows; ++i)
                GDALCopyWords64(from.at(some.column, some.row + i), from.type, static_cast<int>(from.step()),
                                pixels.data() + i * width * cell, band.GetRasterDataType(), static_cast<int>(cell),
                                some.columns);
            if (band.WriteBlock(x, y, pixels.data()) != CE_None) return false;
        }
    return true;
}

// Blocks of masks to which later parts will add cells. They are locked, so that no other thread writes them.
struct Place {
    GDALRasterBand* mask;
    int x, y;
    auto operator<=>(const Place&) const = default;
};
using Incomplete = std::map<Place, GDALRasterBlock*>;

// The incomplete blocks of each dataset that is being written. Once the host has ended GDAL, another dataset may get the same
// address, so the key has the era, too.
struct AllIncomplete {
    std::mutex mutex;
    std::map<std::pair<int, GDALDataset*>, Incomplete> ofDatasets;
};
AllIncomplete& allIncomplete() {
    static AllIncomplete& all = *new AllIncomplete;
    return all;
}

// A mask inside of a TIFF file uses the file together with its bands, but has no lock of its own. Nobody else may write blocks
// of the bands meanwhile.
struct MaskTurn {
    MaskTurn(GDALDataset& dataset, GDALRasterBand& mask) : changes(!mask.GetDataset()->GetDriver()) {
        if (!mask.GetDataset()->GetDriver()) file.emplace(dataset);
    }
    const KeptChanges changes;
    std::optional<FileTurn> file;
};

// True if the part covers any block.
bool hasWholeBlocks(GDALRasterBand& band, const CellWindow& part) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const auto has = [](int64_t from, int64_t count, int64_t block, int64_t all) {
        return std::min(((from + block - 1) / block + 1) * block, all) <= from + count;
    };
    return has(part.column, part.columns, width, band.GetXSize()) && has(part.row, part.rows, height, band.GetYSize());
}

}  // namespace

bool writeCells(GDALRasterBand& band, const CellWindow& part, void* cells, GDALDataType type) {
    const Cells from{part, static_cast<uint8_t*>(cells), type};
    if (!isByBlocks(band) || !hasWholeBlocks(band, part)) return writeByCache(band, from, part);
    const bool isPacked =
        EQUAL(band.GetDataset()->GetDriverName(), "HFA") && band.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
    if (isPacked) return writeByCache(band, from, part);
    return writeBlocks(band, from, true,
                       [&](int, int, const CellWindow& some) { return writeByCache(band, from, some); });
}

bool writeMaskCells(GDALDataset& dataset, GDALRasterBand& mask, const CellWindow& part, uint8_t* cells) {
    const Cells from{part, cells, GDT_Byte};
    if (needsNoCache(mask)) return writeByCache(mask, from, part);
    Incomplete& incomplete = [&]() -> Incomplete& {
        const std::lock_guard lock(allIncomplete().mutex);
        return allIncomplete().ofDatasets[{datasetEra(), &dataset}];
    }();
    const MaskTurn turn(dataset, mask);
    int width = 0, height = 0;
    mask.GetBlockSize(&width, &height);
    const auto reaches = [](int64_t to, int64_t block, int64_t size, int64_t all) {
        return to >= std::min((block + 1) * size, all);
    };
    const bool isWritten = writeBlocks(mask, from, false, [&](int x, int y, const CellWindow& some) {
        GDALRasterBlock* const block = mask.GetLockedBlockRef(x, y);
        if (!block) return false;
        if (!incomplete.try_emplace({&mask, x, y}, block).second) block->DropLock();  // locked since an earlier part
        if (!writeByCache(mask, from, some)) return false;
        const bool isComplete = reaches(some.column + some.columns, x, width, mask.GetXSize()) &&
                                reaches(some.row + some.rows, y, height, mask.GetYSize());
        if (!isComplete) return true;
        incomplete.erase({&mask, x, y});
        const bool isDone = block->Write() == CE_None;
        block->DropLock();
        return isDone;
    });
    GDALRasterBand* const alone[] = {&mask};
    if (!isWritten || !writeFinishedBlocks(alone, part)) return false;
    const bool areMany = std::ssize(incomplete) * width * height > roomForBlocks() / 4;
    return !areMany || completeMasks(dataset);
}

bool completeMasks(GDALDataset& dataset) {
    const auto incomplete = [&] {
        const std::lock_guard lock(allIncomplete().mutex);
        return allIncomplete().ofDatasets.extract({datasetEra(), &dataset});
    }();
    bool isWritten = true;
    if (incomplete)
        for (const auto& [place, block] : incomplete.mapped()) {
            const MaskTurn turn(dataset, *place.mask);
            isWritten &= block->Write() == CE_None;
            block->DropLock();
        }
    return isWritten;
}

bool fillMask(GDALRasterBand& mask) {
    int width = 0, height = 0;
    mask.GetBlockSize(&width, &height);
    std::vector<uint8_t> valid(static_cast<size_t>(width) * static_cast<size_t>(height), 255);
    for (int y = 0; y <= (mask.GetYSize() - 1) / height; ++y)
        for (int x = 0; x <= (mask.GetXSize() - 1) / width; ++x)
            if (mask.WriteBlock(x, y, valid.data()) != CE_None) return false;
    return true;
}

bool writeMissingBlocks(GDALDataset& file) {
    { const FileTurn waiting(file); }
    int width = 0, height = 0;
    file.GetRasterBand(1)->GetBlockSize(&width, &height);
    // The same in all missing blocks.
    std::vector<std::vector<uint8_t>> cellsOfBands(static_cast<size_t>(file.GetRasterCount()));
    for (int y = 0; y <= (file.GetRasterYSize() - 1) / height; ++y)
        for (int x = 0; x <= (file.GetRasterXSize() - 1) / width; ++x) {
            std::vector<GDALRasterBand*> missing;
            for (GDALRasterBand* const band : file.GetBands())
                if (!isInFile(*band, x, y)) missing.push_back(band);
            // Where bands share a block, it is there once the first of them is written, and the others are zeros. So all
            // are read before.
            for (GDALRasterBand* const band : missing) {
                std::vector<uint8_t>& cells = cellsOfBands[static_cast<size_t>(band->GetBand()) - 1];
                if (!cells.empty()) continue;
                cells.resize(static_cast<size_t>(GDALGetDataTypeSizeBytes(band->GetRasterDataType())) *
                             static_cast<size_t>(width) * static_cast<size_t>(height));
                if (band->ReadBlock(x, y, cells.data()) != CE_None) return false;
            }
            for (GDALRasterBand* const band : missing)
                if (band->WriteBlock(x, y, cellsOfBands[static_cast<size_t>(band->GetBand()) - 1].data()) != CE_None)
                    return false;
        }
    return true;
}

}  // namespace vexa
