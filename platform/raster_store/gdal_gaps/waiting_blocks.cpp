/*
 * Gathers cells that go to a band until whole blocks of them can be handed to GDAL. putCells cuts
 * its window along the block grid, makes room, copies each piece into the block that blockAt finds
 * or adds, and writes the block once it is complete; the others go with writeAll, or when makeRoom
 * needs their memory. An OpenFile keeps its blocks in a list by last use and in a map by place,
 * which must change together. The mutex of OpenFiles covers its map, not the blocks: these belong
 * to the thread that has the file's turn.
 */
#include "platform/raster_store/gdal_gaps/waiting_blocks.h"

#include "platform/raster_store/gdal_classes.h"
#include "platform/raster_store/gdal_gaps/plain_cells.h"
#include "platform/raster_store/turns.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <list>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <tuple>
#include <vector>

namespace vexa {
namespace {

// The order of the members matters: places sort by band, then row, then column, so the blocks of a
// band are neighbours, which writeAll relies on.
struct Place {
    GDALRasterBand* band;  // the first one, if blocks hold all
    int y, x;
    auto operator<=>(const Place&) const = default;
};

struct Block {
    Place place;
    int64_t bandBytes;
    std::vector<std::unique_ptr<uint8_t[]>> cells;  // for each band; empty: they are as in the file
    // Sums over all bands, and counts a cell twice that is put twice. So a block may count as
    // complete while some of its cells are still the old ones, which load brings in.
    int64_t newCells = 0;
    uint64_t lastUse = 0;

    // Counts each band from the start, even while its cells are empty, so that forget subtracts
    // just what blockAt has added.
    int64_t bytes() const { return bandBytes * std::ssize(cells); }
    size_t indexOf(GDALRasterBand& band) const {
        return cells.size() > 1 ? static_cast<size_t>(band.GetBand() - 1) : 0;
    }
};

constexpr uint64_t never = std::numeric_limits<uint64_t>::max();

struct OpenFile {
    explicit OpenFile(GDALDataset& file);
    ~OpenFile();
    OpenFile(const OpenFile&) = delete;

    // In a file that shares blocks, band 3 at x = 2, y = 5 gets the place {first band, 5, 2}.
    Place placeOf(GDALRasterBand& band, int x, int y) const {
        return {!together.empty() && band.GetDataset() == &dataset ? together[0] : &band, y, x};
    }
    // For a single band, the span points into `place` itself, which must live as long as the span.
    std::span<GDALRasterBand* const> bandsAt(const Place& place) const {
        return !together.empty() && place.band == together[0] ? together : std::span(&place.band, 1);
    }
    Block& blockAt(const Place& place);
    bool load(Block& block) const;  // the bands that it lacks
    bool isComplete(const Block& block) const;
    bool write(std::list<Block>::iterator block);
    void forget(std::list<Block>::iterator block);
    bool writeAll(GDALRasterBand* only = nullptr);
    void noteOldest() { oldest = blocks.empty() ? never : blocks.front().lastUse; }

    GDALDataset& dataset;
    const std::vector<GDALRasterBand*> together;  // all bands, if GDAL has to get them at once
    const bool isTiff, isPacked;
    std::list<Block> blocks;  // the one that was used last comes last
    std::map<Place, std::list<Block>::iterator> places;
    std::atomic<uint64_t> oldest = never;
    OwnedMutex* owner = nullptr;
};

struct OpenFiles {
    std::mutex mutex;
    // Entries of a std::map stay where they are, so the pointers from knownFile and fileOf hold
    // after the mutex is released, until the entry is erased.
    std::map<GDALDataset*, OpenFile> all;
    std::atomic<int64_t> bytes = 0;
    std::atomic<uint64_t> uses = 0;
};
OpenFiles& openFiles() {
    static OpenFiles& files = *new OpenFiles;  // files may be closed after main
    return files;
}

OpenFile* knownFile(GDALDataset& file) {
    if (file.GetAccess() != GA_Update) return nullptr;
    const std::lock_guard lock(openFiles().mutex);
    const auto found = openFiles().all.find(&file);
    return found == openFiles().all.end() ? nullptr : &found->second;
}
OpenFile& fileOf(GDALDataset& file) {
    const std::lock_guard lock(openFiles().mutex);
    return openFiles().all.try_emplace(&file, file).first->second;
}

CellWindow cellsOf(GDALRasterBand& band, int x, int y) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    return CellWindow{int64_t{x} * width, int64_t{y} * height, width, height}.intersection(
        {0, 0, band.GetXSize(), band.GetYSize()});
}

// True if a TIFF file has the block already. GDAL packs blocks in threads, and if one is written twice, readers may wait
// only for the older cells, and get these. This question waits for them.
bool isInFile(const Place& place) {
    const std::string item = "BLOCK_OFFSET_" + std::to_string(place.x) + "_" + std::to_string(place.y);
    return place.band->GetMetadataItem(item.c_str(), "TIFF");
}

std::vector<GDALRasterBand*> bandsTogether(GDALDataset& file) {
    std::vector<GDALRasterBand*> bands;
    if (shareBlocks(file))
        for (GDALRasterBand* band : file.GetBands()) bands.push_back(band);
    return bands;
}

OpenFile::OpenFile(GDALDataset& file)
    : dataset(file),
      together(bandsTogether(file)),
      isTiff(EQUAL(file.GetDriverName(), "GTiff")),
      isPacked(file.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE") ||
               file.GetRasterBand(1)->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE")) {}

OpenFile::~OpenFile() {
    for (const Block& block : blocks) openFiles().bytes -= block.bytes();
}

// Moves the block to the end of the list, or adds it there without cells. putCells counts on that
// and reaches it by std::prev(blocks.end()).
Block& OpenFile::blockAt(const Place& place) {
    const auto known = places.find(place);
    if (known != places.end()) {
        blocks.splice(blocks.end(), blocks, known->second);
        return blocks.back();
    }
    int width = 0, height = 0;
    place.band->GetBlockSize(&width, &height);
    Block& block = blocks.emplace_back();
    block.place = place;
    block.bandBytes = int64_t{width} * height * GDALGetDataTypeSizeBytes(place.band->GetRasterDataType());
    block.cells.resize(bandsAt(place).size());
    openFiles().bytes += block.bytes();
    places.emplace(place, std::prev(blocks.end()));
    return block;
}

// Skips bands that have cells, so new ones are never replaced by those of the file.
bool OpenFile::load(Block& block) const {
    const auto [first, y, x] = block.place;
    const auto bands = bandsAt(block.place);
    for (size_t i = 0; i < bands.size(); ++i) {
        if (block.cells[i]) continue;
        // GDAL unpacks all bands at once, and leaves the others in its cache.
        GDALRasterBlock* const old = bands[i]->GetLockedBlockRef(x, y);
        if (!old) return false;
        block.cells[i] = std::make_unique_for_overwrite<uint8_t[]>(static_cast<size_t>(block.bandBytes));
        std::memcpy(block.cells[i].get(), old->GetDataRef(), static_cast<size_t>(block.bandBytes));
        old->DropLock();
        // Takes the block out of GDAL's cache without writing it, since a copy there would be
        // outdated once the cells here change.
        bands[i]->FlushBlock(x, y, FALSE);
    }
    return true;
}

// A packed block that the file has already waits for more: packing takes long, and the file mostly grows each time.
bool OpenFile::isComplete(const Block& block) const {
    const CellWindow inRaster = cellsOf(*block.place.band, block.place.x, block.place.y);
    // Only cells inside the raster count. A corner block with 8 by 36 of them is complete at 288,
    // or at 864 if it holds three bands.
    if (block.newCells < inRaster.columns * inRaster.rows * std::ssize(block.cells)) return false;
    const bool isMask = block.place.band->GetDataset() != &dataset;
    return !isPacked || isMask || (isTiff && !isInFile(block.place));
}

// After a success the block is gone and the iterator is invalid. After an error it stays with its
// cells, and a later call can try again.
bool OpenFile::write(std::list<Block>::iterator block) {
    if (!load(*block)) return false;
    const auto [first, y, x] = block->place;
    const auto bands = bandsAt(block->place);
    constexpr size_t mostBands = 10;  // that GDAL looks for in its cache before it loads the old cells of a TIFF file
    // A TIFF file with three bands together gets them one by one while the block isn't in the
    // file, and through the cache once it is. With 11 bands it is always one by one.
    const bool isLoaded = isTiff && (!isInFile(block->place) || bands.size() > mostBands);
    bool isWritten = true;
    if (bands.size() == 1 || isLoaded) {
        for (size_t i = 0; i < bands.size() && isWritten; ++i)
            isWritten = bands[i]->WriteBlock(x, y, block->cells[i].get()) == CE_None;
    } else {
        // Drivers look for the other bands in the cache. No other thread takes out locked blocks.
        std::vector<GDALRasterBlock*> lockedBlocks;
        // All bands must be in the cache and dirty before the first one is written. TRUE saves
        // reading old cells, as the copy replaces the whole block.
        for (size_t i = 0; i < bands.size() && isWritten; ++i) {
            GDALRasterBlock* const locked = bands[i]->GetLockedBlockRef(x, y, TRUE);
            isWritten = locked;
            if (!locked) continue;
            std::memcpy(locked->GetDataRef(), block->cells[i].get(), static_cast<size_t>(block->bandBytes));
            locked->MarkDirty();
            lockedBlocks.push_back(locked);
        }
        // Goes on after an error, to drop every lock. Blocks that weren't written are marked
        // clean, so that GDAL doesn't try them later; their cells still wait here.
        for (GDALRasterBlock* const locked : lockedBlocks) {
            forgetLoadedRow(*locked->GetBand());
            isWritten = isWritten && locked->Write() == CE_None;
            if (locked->GetDirty()) locked->MarkClean();
            locked->DropLock();
        }
    }
    for (GDALRasterBand* const band : bands) band->FlushBlock(x, y, FALSE);
    if (isWritten) forget(block);
    return isWritten;
}

void OpenFile::forget(std::list<Block>::iterator block) {
    openFiles().bytes -= block->bytes();
    places.erase(block->place);
    blocks.erase(block);
}

bool OpenFile::writeAll(GDALRasterBand* only) {
    bool isWritten = true;
    // The iterator moves on before the block is written, because a success erases its entry.
    for (auto next = places.lower_bound({only, 0, 0});  // in the order of the file
         next != places.end() && (!only || next->first.band == only);)
        if (!write((next++)->second)) isWritten = false;  // the others may still find room
    noteOldest();
    return isWritten;
}

// What GDAL's cache leaves of the memory for blocks, but at least half of it. Few rasters need all of it.
int64_t roomForAll() {
    const int64_t all = GDALGetCacheMax64();
    // With a cache of 1000 MB, 300 used leave 700, but 800 used leave 500 and not 200;
    // roomForBlocks may lower either.
    return std::min(roomForBlocks(), std::max<int64_t>(all / 2, all - GDALGetCacheUsed64()));
}

// Writes the blocks that were unused longest, of this file and of idle ones. Threads that are busy with other files make room
// themselves.
bool makeRoom(OpenFile& own) {
    OpenFiles& files = openFiles();
    while (files.bytes > roomForAll()) {
        own.noteOldest();
        OpenFile* file = &own;
        // Outlives the lock on the registry, so that the write below keeps the other file's turn
        // without holding up lookups.
        std::unique_lock<OwnedMutex> turn;
        {
            const std::lock_guard lock(files.mutex);
            for (auto& [dataset, other] : files.all) {
                if (!other.owner || other.oldest >= file->oldest) continue;
                // Doesn't wait: the thread that has this turn may itself need the registry, which
                // is locked here.
                std::unique_lock others(*other.owner, std::try_to_lock);
                if (others && !other.blocks.empty()) {
                    // Gives back the turn of a file that was found before and is less old.
                    turn = std::move(others);
                    file = &other;
                }
            }
        }
        if (file == &own) {
            if (own.blocks.size() < 2) return true;  // the last one is still in use
            if (!own.write(own.blocks.begin())) return false;
            continue;
        }
        const GdalErrors unheard("");  // its owner will learn of them when the file is flushed
        // A file that can't be written gets `never`, or this loop could pick it again without end.
        // The next writeAll sets the true value.
        if (file->write(file->blocks.begin())) file->noteOldest();
        else file->oldest = never;
    }
    return true;
}

// True for bands that have no blocks of GDAL: those of the library's own format, and masks in memory.
bool writesItself(GDALRasterBand& band) { return !band.GetDataset() || dynamic_cast<OwnDataset*>(band.GetDataset()); }

}  // namespace

bool shareBlocks(GDALDataset& file) {
    if (file.GetRasterCount() < 2) return false;
    constexpr std::string_view drivers[] = {"GPKG", "MBTiles", "RST"};
    return holdsBandsTogether(file) || std::ranges::count(drivers, file.GetDriverName()) > 0 || mixesBands(file);
}

void putCells(GDALDataset& file, GDALRasterBand& band, const CellWindow& part, const void* cells, GDALDataType type,
              const GdalErrors& errors) {
    const auto problem = "can't be written";
    const int64_t step = GDALGetDataTypeSizeBytes(type), bytes = GDALGetDataTypeSizeBytes(band.GetRasterDataType());
    if (writesItself(band)) {
        const auto columns = static_cast<int>(part.columns), rows = static_cast<int>(part.rows);
        if (band.RasterIO(GF_Write, static_cast<int>(part.column), static_cast<int>(part.row), columns, rows,
                          const_cast<void*>(cells), columns, rows, type, 0, 0, nullptr) != CE_None)
            errors.raise(problem, STG_E_WRITEFAULT);
        return;
    }
    OpenFile& own = fileOf(file);
    const uint64_t use = ++openFiles().uses;
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    for (int64_t row = part.row / height; row * height < part.row + part.rows; ++row)
        for (int64_t column = part.column / width; column * width < part.column + part.columns; ++column) {
            if (!makeRoom(own))
                errors.raise(problem, STG_E_WRITEFAULT);  // before a block is added that might have to stay
            const auto x = static_cast<int>(column), y = static_cast<int>(row);
            const Place place = own.placeOf(band, x, y);
            const CellWindow whole = cellsOf(band, x, y), some = whole.intersection(part);
            Block& block = own.blockAt(place);
            block.lastUse = use;
            auto& to = block.cells[block.indexOf(band)];
            // A part needs the old cells around it, a whole block doesn't. If the read fails, a
            // block without new cells is taken out again, so that it isn't written later.
            if (some != whole && !to && !own.load(block)) {
                if (block.newCells == 0) own.forget(std::prev(own.blocks.end()));
                errors.raise("can't be read", STG_E_READFAULT);
            }
            if (!to) {
                const bool isAtEdge = some.columns < width || some.rows < height;  // it has zeros beyond the raster
                const auto bytesOfBand = static_cast<size_t>(block.bandBytes);
                to = isAtEdge ? std::make_unique<uint8_t[]>(bytesOfBand)
                              : std::make_unique_for_overwrite<uint8_t[]>(bytesOfBand);
            }
            // With blocks of 64 by 64 and a part of 40 columns from column 120, row 70, the piece
            // in block column 2 starts at source cell 8 and goes to cell 6 * 64 + 0 = 384.
            for (int64_t at = some.row; at < some.row + some.rows; ++at)
                GDALCopyWords64(static_cast<const uint8_t*>(cells) +
                                    ((at - part.row) * part.columns + some.column - part.column) * step,
                                type, static_cast<int>(step),
                                to.get() + (at % height * width + some.column % width) * bytes,
                                band.GetRasterDataType(), static_cast<int>(bytes), some.columns);
            block.newCells += some.columns * some.rows;
            if (own.isComplete(block) && !own.write(std::prev(own.blocks.end())))
                errors.raise(problem, STG_E_WRITEFAULT);
        }
    own.noteOldest();
}

// Waiting cells are shown in place, without a copy or a lock, so the block must not be written or
// changed meanwhile. If it waits only for other bands, this one's cells come from GDAL.
ShownBlock::ShownBlock(GDALDataset& file, GDALRasterBand& band, int x, int y, const GdalErrors& errors) {
    if (const OpenFile* const own = knownFile(file)) {
        const auto found = own->places.find(own->placeOf(band, x, y));
        if (found != own->places.end()) {
            const Block& block = *found->second;
            cells_ = block.cells[block.indexOf(band)].get();
            if (cells_) return;
        }
    }
    ofGdal_.reset(band.GetLockedBlockRef(x, y));
    if (!ofGdal_) errors.raise("can't be read", STG_E_READFAULT);
    cells_ = static_cast<const uint8_t*>(ofGdal_->GetDataRef());
}

bool writeWaitingBlocks(GDALDataset& file) {
    OpenFile* const own = knownFile(file);
    return !own || own->writeAll();
}
void writeWaitingBlocks(GDALDataset& file, const GdalErrors& errors) {
    if (!writeWaitingBlocks(file)) errors.raise("can't be written", STG_E_WRITEFAULT);
}

void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors) {
    OpenFile* const own = knownFile(*band.GetDataset());
    if (own && !own->writeAll(&band)) errors.raise("can't be written", STG_E_WRITEFAULT);
}

// Holding the mutex over the fork keeps the child from getting a registry that another thread was
// just changing.
void holdWaitingBlocks() { openFiles().mutex.lock(); }
void releaseWaitingBlocks(bool isInChild) {
    OpenFiles& files = openFiles();
    if (isInChild) {
        // The threads that had these turns don't exist in the child, and without owners makeRoom
        // picks none of these files.
        for (auto& [dataset, file] : files.all) file.owner = nullptr;
        files.bytes = 0;
    }
    files.mutex.unlock();
}
void dropWaitingBlocks() {
    const std::lock_guard lock(openFiles().mutex);
    openFiles().all.clear();
}

void lendWaitingBlocks(GDALDataset& file, OwnedMutex& owner) { fileOf(file).owner = &owner; }
// Entries are found by address, so one that stays could be taken for that of a new dataset in the
// same place. What still waits is lost.
void forgetWaitingBlocks(GDALDataset& file) {
    const std::lock_guard lock(openFiles().mutex);
    openFiles().all.erase(&file);
}

}  // namespace vexa
