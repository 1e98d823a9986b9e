#include "platform/raster_store/gdal_gaps/plain_cells.h"

#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"

#include <rawdataset.h>

#include <cpl_vsi.h>

#include <algorithm>
#include <bit>
#include <string>
#include <string_view>

namespace vexa {
namespace {

struct Opened : RawRasterBand {
    using RawRasterBand::nLoadedScanline;
    using RawRasterBand::NO_SCANLINE_LOADED;
};

RawRasterBand& plain(GDALRasterBand& band) { return dynamic_cast<RawRasterBand&>(band); }
int cellBytes(GDALRasterBand& band) { return GDALGetDataTypeSizeBytes(band.GetRasterDataType()); }

}  // namespace

bool PlainCells::areIn(GDALDataset& file) {
    // Other drivers for plain files keep the range of the cells, or write a header before the first of them.
    constexpr std::string_view drivers[] = {"EHdr", "ENVI", "ERS"};
    if (!file.GetDriver() || std::ranges::count(drivers, file.GetDriverName()) == 0) return false;
    GDALRasterBand& first = *file.GetRasterBand(1);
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
    if (areTogether_ && std::ssize(bands) < file.GetRasterCount())
        eachRow(*file.GetRasterBand(1), [&](VSILFILE* from, uint8_t* row, size_t bytes) {
            VSIFReadL(row, 1, bytes, from);  // a new file may end before this row
            return true;
        });
}

template<class Work> void PlainCells::eachRow(GDALRasterBand& first, Work&& work) {
    const RawRasterBand& band = plain(first);
    const size_t bytes = pixels_.size() / static_cast<size_t>(part_.rows);
    const FileTurn turn(*first.GetDataset());
    for (int64_t i = 0; i < part_.rows; ++i) {
        const int64_t place = static_cast<int64_t>(band.GetImgOffset()) + band.GetLineOffset() * (part_.row + i) +
                              static_cast<int64_t>(step_) * part_.column;
        if (VSIFSeekL(band.GetFPL(), static_cast<vsi_l_offset>(place), SEEK_SET) != 0 ||
            !work(band.GetFPL(), pixels_.data() + bytes * static_cast<size_t>(i), bytes))
            raise(first);
    }
}

void PlainCells::raise(GDALRasterBand& band) const {
    checkLostWrites(band.GetDataset()->GetDescription(),
                    std::string(errors_.name()));  // raises the reason, if it is known
    errors_.raise("can't be written", STG_E_WRITEFAULT);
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
    eachRow(first,
            [](VSILFILE* file, const uint8_t* row, size_t size) { return VSIFWriteL(row, 1, size, file) == size; });
    if (VSIFFlushL(plain(band).GetFPL()) != 0) raise(band);
    // GDAL would go on showing the row that it read last as it was. If rows have a margin, it keeps one for each band.
    for (GDALRasterBand* one : band.GetDataset()->GetBands())
        plain(*one).*& Opened::nLoadedScanline = Opened::NO_SCANLINE_LOADED;
}

}  // namespace vexa
