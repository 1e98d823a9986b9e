#include "platform/raster_store/gdal_gaps/lost_blocks.h"

#include "platform/core/trace.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/gdal_gaps/imagine_file.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/gdal_gaps/tiff_file.h"
#include "platform/raster_store/window_write.h"

#include <cpl_string.h>
#include <cpl_vsi.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace vexa {
namespace {

// The offsets and sizes of blocks in a TIFF directory. GDAL can also tell these, but takes a second for a million
// blocks, and can't remove any.
class BlockTable {
public:
    // Reads the table of a band, or that of a mask in the same file.
    BlockTable(GDALDataset& dataset, GDALRasterBand& band)
        : path_(CPLStringList(dataset.GetFileList())[0]), file_(path_) {
        const char* const told = band.GetMetadataItem("IFD_OFFSET", "TIFF");
        VSIStatBufL facts;
        if (!file_ || !told || VSIStatL(path_.c_str(), &facts) != 0) return;
        end_ = static_cast<uint64_t>(facts.st_size);
        const size_t placeWidth = file_.placeWidth();
        uint64_t directory = std::strtoull(told, nullptr, 10);
        const uint64_t entries = file_.entriesOf(directory);
        bool isCut = false;
        for (uint64_t i = 0; i < entries && file_; ++i) {
            const uint64_t place = file_.entryOf(directory, i);
            const std::string tag = file_.bytes(place, file_.entryWidth());
            const uint64_t id = file_.numberIn(tag, 0, 2), type = file_.numberIn(tag, 2, 2);
            constexpr uint8_t widths[] = {1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4, 1, 1, 8, 8, 8};
            const size_t width = type < std::size(widths) ? widths[type] : 1;
            const uint64_t count = file_.numberIn(tag, 4, placeWidth), size = count * width;
            const uint64_t values =
                size <= placeWidth ? place + 4 + placeWidth : file_.numberIn(tag, 4 + placeWidth, placeWidth);
            isCut = isCut || count > end_ / width || values > end_ - size;
            const bool isOffset = id == 273 || id == 324, isSize = id == 279 || id == 325;
            if (!isOffset && !isSize) continue;
            if (!file_ || count > end_ / width) return;
            List& list = isOffset ? offsets_ : sizes_;
            list.width = width;
            list.place = values;
            list.bytes = file_.bytes(list.place, size);
        }
        if (file_ && entries > 0 && !isCut) {
            const uint64_t end = file_.linkBehind(directory) + placeWidth;
            oldDirectory_ = {{file_.linkToFirst(), file_.bytes(file_.linkToFirst(), placeWidth)},
                             {directory, file_.bytes(directory, end - directory)}};
        }
        // Finds the last link in the chain of directories, to which GDAL appends a new directory.
        uint64_t link = 0;
        for (int i = 0; i < 1 << 16 && file_ && directory != TiffFile::noDirectory; ++i) {
            link = file_.linkBehind(directory);
            directory = file_.number(link, placeWidth);
        }
        if (file_) link_ = link;
        else oldDirectory_.clear();
        file_.close();
    }
    bool isWhole() const { return !oldDirectory_.empty(); }

    void findLost() {
        for (size_t i = 0; i < count(); ++i) {
            const uint64_t offset = offsets_.numberAt(file_, i), size = sizes_.numberAt(file_, i);
            // A single block may lack its size: it then reaches to the end of the file.
            const bool isEmpty = size == 0 && sizes_.has(i) && count() > 1;
            if (offset > 0 && (offset >= end_ || size > end_ - offset || isEmpty)) lostBlocks_.push_back(i);
        }
    }
    size_t count() const { return offsets_.width ? offsets_.bytes.size() / offsets_.width : 0; }
    const std::vector<size_t>& lostBlocks() const { return lostBlocks_; }

    void lose(const std::vector<size_t>& blocks) {
        lostBlocks_.insert(lostBlocks_.end(), blocks.begin(), blocks.end());
    }
    void strike() {
        for (const size_t i : lostBlocks_)
            for (List* list : {&offsets_, &sizes_}) list->set(file_, i, 0);
        write();
    }
    // Restores all blocks that have moved, even if they seem complete: the last writes may still be held back, and be
    // lost later.
    void takeBack(const BlockTable& before) {
        const auto fits = [](uint64_t number, size_t width) { return width == 8 || number >> 8 * width == 0; };
        bool isChanged = false;
        for (size_t i = 0; i < count() && count() == before.count(); ++i) {
            const uint64_t old = before.offsets_.numberAt(file_, i), size = before.sizes_.numberAt(file_, i);
            if (offsets_.numberAt(file_, i) == old) continue;
            const bool fitsBoth = fits(old, offsets_.width) && fits(size, sizes_.width);
            if (fitsBoth) offsets_.set(file_, i, old);
            sizes_.set(file_, i, fitsBoth ? size : 0);  // 0 marks the block as lost
            isChanged = true;
        }
        if (isChanged) write();
    }
    // Restores the old directory. Its space is still unused, because a directory that has grown is appended to the
    // file.
    void restore() {
        if (!isWhole()) return;
        file_.write(oldDirectory_);
        write();
    }
    // If a mask doesn't fit on the disk, the file has a link to its directory nevertheless. Without this, the next
    // pixels would be written there, and read as a directory.
    void undoMask() {
        if (link_ > 0) file_.write({{link_, file_.placeAsBytes(TiffFile::noDirectory)}});
        std::filesystem::resize_file(path_, end_);
    }

private:
    struct List {
        uint64_t place = 0;
        size_t width = 0;
        std::string bytes;
        bool has(size_t i) const { return width > 0 && (i + 1) * width <= bytes.size(); }
        uint64_t numberAt(const TiffFile& file, size_t i) const {
            return has(i) ? file.numberIn(bytes, i * width, width) : 0;
        }
        void set(const TiffFile& file, size_t i, uint64_t number) {
            if (has(i)) bytes.replace(i * width, width, file.asBytes(number, width));
        }
    };
    void write() { file_.write({{offsets_.place, offsets_.bytes}, {sizes_.place, sizes_.bytes}}); }

    std::string path_;
    TiffFile file_;
    uint64_t end_ = 0, link_ = 0;
    List offsets_, sizes_;
    std::vector<std::pair<uint64_t, std::string>>
        oldDirectory_;  // the first link and the directory, with their positions
    std::vector<size_t> lostBlocks_;
};

// The mask, if it is in the same file.
GDALRasterBand* innerMask(GDALDataset& dataset) {
    GDALRasterBand& first = *dataset.GetRasterBand(1);
    const CPLStringList files(dataset.GetFileList());
    const bool isInner =
        first.GetMaskFlags() == GMF_PER_DATASET && files.FindString((files[0] + std::string(".msk")).c_str()) < 0;
    return isInner ? first.GetMaskBand() : nullptr;
}

}  // namespace

bool hasLostBlocks(GDALDataset& dataset) {
    const GdalErrors errors(dataset.GetDescription());
    if (!isTiff(dataset)) return false;
    BlockTable blocks(dataset, *dataset.GetRasterBand(1));
    blocks.findLost();
    return !blocks.lostBlocks().empty();
}

bool makeHolesOfLostBlocks(DatasetHandle& dataset, const std::string& path) {
    if (!isTiff(*dataset)) return false;
    const GdalErrors errors(path);
    BlockTable blocks(*dataset, *dataset->GetRasterBand(1));
    blocks.findLost();
    std::optional<BlockTable> ofMask;
    if (GDALRasterBand* const mask = innerMask(*dataset)) ofMask.emplace(*dataset, *mask).findLost();
    const bool masksAreLost = ofMask && !ofMask->lostBlocks().empty();
    if (blocks.lostBlocks().empty() && !masksAreLost) return false;

    const auto strike = [&](BlockTable& table) {
        closeChecked(std::move(dataset), errors);
        table.strike();
        dataset = openRasterFile(path, FileUse::change);
    };
    const int bands = dataset->GetRasterCount(), flags = dataset->GetRasterBand(1)->GetMaskFlags(),
              right = dataset->GetRasterXSize(), bottom = dataset->GetRasterYSize();
    const bool areTogether = holdsBandsTogether(*dataset) || bands == 1;
    int width = 0, height = 0;
    dataset->GetRasterBand(1)->GetBlockSize(&width, &height);
    const size_t columns = static_cast<size_t>((right - 1) / width + 1),
                 rows = static_cast<size_t>((bottom - 1) / height + 1);
    const bool tellsAlone = flags & GMF_NODATA || (flags & GMF_ALPHA && areTogether);
    // GDAL shows a single large block as several smaller ones. The upper ones may still exist, so blocks can't be
    // matched then.
    const bool areBlocks = blocks.count() == columns * rows * static_cast<size_t>(areTogether ? 1 : bands) &&
                           (tellsAlone || !ofMask || ofMask->count() == blocks.count());
    if (!blocks.lostBlocks().empty() && !(areBlocks && (tellsAlone || areTogether)))
        fail(E_FAIL, path + " ends before its last pixels, and can't tell which are lost. Copy what is left of it.");

    // The mask comes first, so that a killed process leaves no zeros that count as valid.
    if (ofMask) {
        if (!tellsAlone) ofMask->lose(blocks.lostBlocks());
        strike(*ofMask);
    } else if (!tellsAlone) {
        try {
            for (const size_t block : blocks.lostBlocks()) {
                const int left = static_cast<int>(block % columns) * width,
                          top = static_cast<int>(block / columns) * height;
                const OwnedPlane hole(std::min(width, right - left), std::min(height, bottom - top), PT_U8);
                clearPlane(hole.plane());
                writeMask(*dataset, 1, left, top, {&hole.plane(), 1}, errors);
            }
            closeChecked(std::move(dataset), errors);
        } catch (...) {
            dataset.reset();
            blocks.undoMask();
            throw;
        }
        dataset = openRasterFile(path, FileUse::change);
    }
    if (!blocks.lostBlocks().empty()) strike(blocks);
    return true;
}

struct KeptBlocks::Tables {
    explicit Tables(GDALDataset& dataset) : ofPixels(dataset, *dataset.GetRasterBand(1)) {
        if (GDALRasterBand* const mask = innerMask(dataset)) ofMask.emplace(dataset, *mask);
    }
    BlockTable ofPixels;
    std::optional<BlockTable> ofMask;

    // libtiff links a new directory before it writes it, so the link may lead nowhere.
    static std::optional<Tables> readable(const std::string& path, const Tables& before) {
        try {
            Tables now(*openRasterFile(path));
            const bool isCut = before.ofPixels.isWhole() && !now.ofPixels.isWhole(),
                       lacksMask = before.ofMask && before.ofMask->isWhole() && !(now.ofMask && now.ofMask->isWhole());
            if (!isCut && !lacksMask) return now;
        } catch (const Failure&) {}
        return std::nullopt;
    }
};

KeptBlocks::KeptBlocks(GDALDataset& dataset) {
    const auto isPacked = [](GDALMajorObject& one) { return one.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE"); };
    if (isTiff(dataset) && isPacked(dataset)) tables_ = std::make_unique<Tables>(dataset);
    if (EQUAL(dataset.GetDriverName(), "HFA") && isPacked(*dataset.GetRasterBand(1)))
        ofImagine_ = std::make_unique<ImagineBlocks>(dataset.GetDescription());
}
KeptBlocks::~KeptBlocks() = default;

void KeptBlocks::restoreLost(const std::string& path) const {
    if (!(tables_ || ofImagine_) || !hasLostWrites(path)) return;
    try {
        if (ofImagine_) return ofImagine_->takeBack(path);
        std::optional<Tables> newTables = Tables::readable(path, *tables_);
        if (!newTables) {
            if (tables_->ofMask) tables_->ofMask->restore();
            tables_->ofPixels.restore();
            return;
        }
        newTables->ofPixels.takeBack(tables_->ofPixels);
        if (newTables->ofMask && tables_->ofMask) newTables->ofMask->takeBack(*tables_->ofMask);
    } catch (const Failure& failure) {
        if (traces(1)) writeTrace("raster_store.lost_blocks", failure.text());
    }
}

}  // namespace vexa
