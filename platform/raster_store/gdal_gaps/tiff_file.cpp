/*
 * Reads and overwrites single numbers in a TIFF file, and uses them to answer questions about
 * rasters that are open in GDAL. The constructor finds the byte order and the width of positions,
 * on which the other methods rely. A failed read raises nothing but makes the object false, so
 * callers can test it after reading. write leaves no file open, so all reading must come before
 * it.
 */
#include "platform/raster_store/gdal_gaps/tiff_file.h"

#include "platform/com/error.h"
#include "platform/raster_store/path_tests.h"

#include <gdal_priv.h>

#include <cstdlib>

namespace vexa {

TiffFile::TiffFile(const std::string& path) : path_(path), file_(VSIFOpenL(path.c_str(), "rb")) {
    if (!file_) return;
    const std::string head = bytes(0, 4);
    // Must be set before numberIn is called: the bytes 0 and 42 behind "MM" give 42, but 10752 in
    // the other order.
    isBigEndian_ = head[0] == 'M';
    const uint64_t version = numberIn(head, 2, 2);
    // 43 is BigTIFF with positions of 8 bytes, 42 the classic format with 4. Width 0 makes the
    // object false.
    if (head.starts_with("II") || head.starts_with("MM")) placeWidth_ = version == 43 ? 8 : version == 42 ? 4 : 0;
}

std::string TiffFile::bytes(uint64_t place, size_t count) {
    std::string read(count, '\0');
    // After one failure no later call reads again. The string keeps its full length, with zeros
    // where nothing was read, so callers can index it.
    isWhole_ = isWhole_ && VSIFSeekL(file_.get(), place, SEEK_SET) == 0 &&
               VSIFReadL(read.data(), 1, count, file_.get()) == count;
    return read;
}

uint64_t TiffFile::numberIn(const std::string& bytes, size_t first, size_t width) const {
    uint64_t number = 0;
    // The highest byte comes first: bytes 1 and 2 give 258 in big-endian order, and 513 in
    // little-endian order.
    for (size_t i = 0; i < width; ++i)
        number = number << 8 | static_cast<uint8_t>(bytes[first + (isBigEndian_ ? i : width - 1 - i)]);
    return number;
}

std::string TiffFile::asBytes(uint64_t number, size_t width) const {
    std::string bytes(width, '\0');
    for (size_t i = 0; i < width; ++i, number >>= 8)
        bytes[isBigEndian_ ? width - 1 - i : i] = static_cast<char>(number);
    return bytes;
}

std::pair<uint64_t, size_t> TiffFile::numberOf(uint64_t directory, uint64_t tag) {
    constexpr uint64_t shorts = 3;
    const uint64_t entries = entriesOf(directory);
    // Testing the object ends the loop at a failed read, however large the count of entries claims
    // to be.
    for (uint64_t i = 0; i < entries && *this; ++i) {
        const uint64_t entry = entryOf(directory, i), found = number(entry, 2);
        // Tag and type take 2 bytes each, and the count takes placeWidth_, so the number of an
        // entry at 100 is at 108, or at 112 in BigTIFF.
        if (found == tag) return {entry + 4 + placeWidth_, number(entry + 2, 2) == shorts ? 2 : 4};
        if (found > tag) break;  // tags are sorted
    }
    return {};
}

void TiffFile::write(const std::vector<std::pair<uint64_t, std::string>>& parts) {
    file_.reset(VSIFOpenL(path_.c_str(), "r+b"));
    bool isWritten = file_ != nullptr;
    for (const auto& [place, bytes] : parts)
        isWritten = isWritten && VSIFSeekL(file_.get(), place, SEEK_SET) == 0 &&
                    VSIFWriteL(bytes.data(), 1, bytes.size(), file_.get()) == bytes.size();
    // Closing can fail too when buffered bytes are written, so its result counts. The release
    // keeps the file from being closed twice.
    if (!file_ || VSIFCloseL(file_.release()) != 0 || !isWritten) fail(STG_E_WRITEFAULT, path_ + " can't be written.");
}

std::optional<uint64_t> numberOfTag(GDALDataset& dataset, uint64_t tag) {
    const char* const directory = dataset.GetRasterBand(1)->GetMetadataItem("IFD_OFFSET", "TIFF");
    TiffFile file(ExtractFileName(dataset.GetDescription()));
    if (!directory || !file) return std::nullopt;
    const auto [place, size] = file.numberOf(std::strtoull(directory, nullptr, 10), tag);
    return size == 0 ? std::nullopt : std::optional(file.number(place, size));
}

bool hasOldLzw(GDALDataset& dataset) {
    const char* const packing = dataset.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
    if (!packing || !EQUAL(packing, "LZW") || dataset.GetRasterCount() == 0) return false;
    const char* const first = dataset.GetRasterBand(1)->GetMetadataItem("BLOCK_OFFSET_0_0", "TIFF");
    TiffFile file(dataset.GetDescription());
    if (!first || !file) return false;
    const std::string start = file.bytes(std::strtoull(first, nullptr, 10), 2);
    // LZW data starts with the 9-bit code 256. With the lowest bit first, this gives a zero byte
    // and then an odd one. If reading failed, the second byte is zero and the answer is false.
    return start[0] == 0 && (start[1] & 1) != 0;  // the test that libtiff uses
}

bool isInOneStrip(GDALDataset& dataset) {
    constexpr uint64_t rowsPerStrip = 278;
    int width = 0, height = 0;
    dataset.GetRasterBand(1)->GetBlockSize(&width, &height);
    // Rows that are strips of their own have the number 1 here. Without the tag the comparison is
    // true, which fits its default of one strip for the whole image.
    return height == 1 && dataset.GetRasterYSize() > 1 && numberOfTag(dataset, rowsPerStrip) != 1;
}

}  // namespace vexa
