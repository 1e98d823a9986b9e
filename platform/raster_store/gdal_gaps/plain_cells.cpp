#include "platform/raster_store/gdal_gaps/plain_cells.h"

#include "platform/core/file.h"
#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"

#include <rawdataset.h>

#include <cpl_vsi.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <string>
#include <string_view>
#include <unistd.h>

namespace vexa {
namespace {

struct Opened : RawRasterBand {
    using RawRasterBand::nLoadedScanline;
    using RawRasterBand::NO_SCANLINE_LOADED;
};

RawRasterBand& plain(GDALRasterBand& band) { return dynamic_cast<RawRasterBand&>(band); }
int cellBytes(GDALRasterBand& band) { return GDALGetDataTypeSizeBytes(band.GetRasterDataType()); }

// 0 for files in memory or in archives. GDAL's own calls would read a block of the file before they write a few bytes.
int descriptorOf(const RawRasterBand& band) {
    return static_cast<int>(reinterpret_cast<intptr_t>(VSIFGetNativeFileDescriptorL(band.GetFPL())));
}

}  // namespace

bool PlainCells::areIn(GDALDataset& file) {
    // Other drivers for plain files keep the range of the cells, or write a header before the first of them.
    constexpr std::string_view drivers[] = {"EHdr", "ENVI", "ERS"};
    if (!file.GetDriver() || std::ranges::count(drivers, file.GetDriverName()) == 0) return false;
    GDALRasterBand& first = *file.GetRasterBand(1);
    if (!dynamic_cast<RawRasterBand*>(&first) || descriptorOf(plain(first)) <= 0) return false;
    const int cell = cellBytes(first), all = cell * file.GetRasterCount();
    for (GDALRasterBand* band : file.GetBands()) {
        const auto* const one = dynamic_cast<RawRasterBand*>(band);
        if (!one || cellBytes(*band) != cell || one->GetByteOrder() == RawRasterBand::ByteOrder::ORDER_VAX ||
            band->GetMetadataItem("NBITS", "IMAGE_STRUCTURE"))
            return false;
        const auto inPixel = static_cast<vsi_l_offset>(cell * (band->GetBand() - 1));
        const bool isTogether =
            one->GetPixelOffset() == all && one->GetImgOffset() == plain(first).GetImgOffset() + inPixel;
        if (one->GetPixelOffset() != cell && !isTogether) return false;
    }
    return true;
}

bool PlainCells::areFaster(GDALDataset& file, const CellWindow& part) {
    constexpr int64_t shortRow = 256;  // bytes
    const int64_t cell = cellBytes(*file.GetRasterBand(1));
    return part.columns * cell >= shortRow || mixesRows(file) ||
           part.rows * file.GetRasterXSize() * cell > roomForBlocks() / 2;
}

PlainCells::PlainCells(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors)
    : bands_(bands),
      part_(part),
      errors_(errors),
      step_(static_cast<size_t>(plain(*bands[0]).GetPixelOffset())),
      areTogether_(step_ > static_cast<size_t>(cellBytes(*bands[0]))),
      pixels_(step_ * static_cast<size_t>(part.columns * part.rows)) {
    for (GDALRasterBand* band : bands)
        for (int64_t row = part.row; row < part.row + part.rows; ++row)
            if (GDALRasterBlock* const old = band->TryGetLockedBlockRef(0, static_cast<int>(row))) {
                old->DropLock();
                writeWaitingBlocks(*band, errors);
                break;
            }
    GDALDataset& file = *bands[0]->GetDataset();
    if (areTogether_ && std::ssize(bands) < file.GetRasterCount()) eachRow(*file.GetRasterBand(1), ::pread);
}

template<class Transfer> void PlainCells::eachRow(GDALRasterBand& first, Transfer&& transfer) {
    const RawRasterBand& band = plain(first);
    const size_t bytes = pixels_.size() / static_cast<size_t>(part_.rows);
    const FileTurn turn(*first.GetDataset());
    // GDAL's stream writes what it has held back, and forgets what it has read ahead: since GDAL 3.13 when it leaves that
    // place, and earlier when it is flushed, as it also reads ahead at the end.
    if (VSIFSeekL(band.GetFPL(), 0, SEEK_END) != 0 || VSIFFlushL(band.GetFPL()) != 0) raise(first);
    for (int64_t i = 0; i < part_.rows; ++i) {
        const int64_t place = static_cast<int64_t>(band.GetImgOffset()) + band.GetLineOffset() * (part_.row + i) +
                              static_cast<int64_t>(step_) * part_.column;
        uint8_t* const row = pixels_.data() + bytes * static_cast<size_t>(i);
        for (size_t done = 0; done < bytes;) {
            const ssize_t count =
                transfer(descriptorOf(band), row + done, bytes - done, place + static_cast<int64_t>(done));
            if (count == 0) break;  // a new file may end before this row
            if (count > 0) done += static_cast<size_t>(count);
            else if (errno != EINTR) raise(first);
        }
    }
}

void PlainCells::raise(GDALRasterBand& band) const {
    const int reason = errno;
    const std::string name(errors_.name());
    checkLostWrites(band.GetDataset()->GetDescription(), name);  // raises the reason, if GDAL failed
    errno = reason;
    failWithErrno(name, "can't be written");
}

void PlainCells::put(GDALRasterBand& band, const void* cells, GDALDataType type) {
    const GDALDataType stored = band.GetRasterDataType();
    const int step = static_cast<int>(step_), bytes = cellBytes(band), words = GDALDataTypeIsComplex(stored) ? 2 : 1;
    const bool isLittle = plain(band).GetByteOrder() == RawRasterBand::ByteOrder::ORDER_LITTLE_ENDIAN;
    const auto count = static_cast<size_t>(part_.columns * part_.rows);
    uint8_t* const to = pixels_.data() + (areTogether_ ? bytes * (band.GetBand() - 1) : 0);
    GDALCopyWords64(cells, type, GDALGetDataTypeSizeBytes(type), to, stored, step, static_cast<GPtrDiff_t>(count));
    for (int word = 0; word < words && isLittle != (std::endian::native == std::endian::little); ++word)
        GDALSwapWordsEx(to + word * (bytes / words), bytes / words, count, step);
    if (areTogether_ && &band != bands_.back()) return;

    GDALRasterBand& first = areTogether_ ? *band.GetDataset()->GetRasterBand(1) : band;
    eachRow(first, ::pwrite);
    // GDAL would go on showing the row that it read last as it was. If rows have a margin, it keeps one for each band.
    for (GDALRasterBand* one : band.GetDataset()->GetBands())
        plain(*one).*& Opened::nLoadedScanline = Opened::NO_SCANLINE_LOADED;
}

}  // namespace vexa
