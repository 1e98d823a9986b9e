#include "platform/raster_store/gdal_gaps/cut_file.h"

#include "platform/raster_store/gdal_gaps/imagine_file.h"

#include <cpl_string.h>
#include <cpl_vsi.h>
#include <rawdataset.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

namespace vexa {
namespace {

struct FileCloser {
    void operator()(VSILFILE* file) const { VSIFCloseL(file); }
};

class BigEndianFile {
public:
    explicit BigEndianFile(const std::string& path) : file_(VSIFOpenL(path.c_str(), "rb")) {}
    explicit operator bool() const { return file_ != nullptr; }
    std::string text(size_t count) {
        std::string bytes(count, '\0');
        isWhole = isWhole && VSIFReadL(bytes.data(), 1, count, file_.get()) == count;
        return bytes;
    }
    uint64_t number(size_t bytes) {
        uint64_t value = 0;
        for (const char byte : text(bytes)) value = value << 8 | static_cast<uint8_t>(byte);
        return value;
    }
    void seek(uint64_t place) { VSIFSeekL(file_.get(), place, SEEK_SET); }
    uint64_t toEnd(uint64_t bytes) {  // `bytes` before the end
        VSIFSeekL(file_.get(), 0, SEEK_END);
        const uint64_t place = VSIFTellL(file_.get()) - bytes;
        seek(place);
        return place;
    }
    void skip(uint64_t bytes) { VSIFSeekL(file_.get(), VSIFTellL(file_.get()) + (bytes + 3) / 4 * 4, SEEK_SET); }

    bool isWhole = true;

private:
    std::unique_ptr<VSILFILE, FileCloser> file_;
};

// The end of the last variable, from the header of a classic netCDF file. 0 for netCDF-4 files, which are HDF5 and
// detect truncation themselves.
uint64_t endOfNetCdf(const std::string& path) {
    constexpr uint64_t bytesOfType[] = {0, 1, 1, 2, 4, 4, 8, 1, 2, 4, 8, 8};
    BigEndianFile file(path);
    if (!file || file.text(3) != "CDF") return 0;
    const uint64_t version = file.number(1);
    const size_t wordSize = version == 5 ? 8 : 4, offset = version == 1 ? 4 : 8;
    const auto sizeOf = [&](uint64_t type) { return type < std::size(bytesOfType) ? bytesOfType[type] : 0; };
    const auto forEach = [&](auto&& read) {  // reads a list, which begins with its type
        file.number(4);
        for (uint64_t left = file.number(wordSize); left > 0 && file.isWhole; --left) {
            file.skip(file.number(wordSize));  // skips the name
            read();
        }
    };
    const auto skipAttributes = [&] {
        forEach([&] {
            const uint64_t type = file.number(4);
            file.skip(file.number(wordSize) * sizeOf(type));
        });
    };

    const uint64_t records = file.number(wordSize);
    std::vector<uint64_t> lengths;  // of the dimensions; the record dimension has 0
    forEach([&] { lengths.push_back(file.number(wordSize)); });
    skipAttributes();
    struct Part {
        uint64_t begin, size;
    };
    std::vector<Part> inRecords;
    uint64_t end = 0, record = 0;
    forEach([&] {
        bool isInRecords = false;
        uint64_t size = 1;
        const uint64_t dimensions = file.number(wordSize);
        for (uint64_t i = 0; i < dimensions && file.isWhole; ++i) {
            const uint64_t dimension = file.number(wordSize);
            const uint64_t length = dimension < lengths.size() ? lengths[dimension] : 0;
            if (i == 0 && length == 0) isInRecords = true;
            else size *= length;
        }
        skipAttributes();
        size *= sizeOf(file.number(4));
        file.number(wordSize);  // the size, which may not fit into this field
        const uint64_t begin = file.number(offset);
        if (isInRecords) {
            inRecords.push_back({begin, size});
            record += (size + 3) / 4 * 4;
        } else end = std::max(end, begin + size);
    });
    if (inRecords.size() == 1) record = inRecords[0].size;
    const bool isCounted = records != (wordSize == 8 ? UINT64_MAX : UINT32_MAX);
    if (isCounted && records > 0)
        for (const Part& part : inRecords) end = std::max(end, part.begin + (records - 1) * record + part.size);
    return file.isWhole ? end : 0;
}

// The end of the file from its header, which counts units of 512 bytes. That includes blocks which GDAL reserved for tiles
// and pyramids, and never wrote. "TileDir" tells how many these are, and "SysBMDir" in older files is for steps of 16.
uint64_t endOfPcidsk(const std::string& path) {
    constexpr uint64_t unit = 512, mostSegments = 1 << 20;
    BigEndianFile file(path);
    if (!file || file.text(6) != "PCIDSK") return 0;
    const auto decimal = [](const std::string& text, size_t place, size_t length) -> uint64_t {
        return std::strtoull(text.substr(place, length).c_str(), nullptr, 10);
    };
    const auto littleEndian = [&](uint64_t place) -> uint64_t {
        file.seek(place);
        return __builtin_bswap32(static_cast<uint32_t>(file.number(4)));
    };
    file.seek(0);
    const std::string header = file.text(unit);
    file.seek((decimal(header, 440, 16) - 1) * unit);
    const std::string segments = file.text(std::min(decimal(header, 456, 8) * unit, mostSegments));
    uint64_t unwritten = segments.find("SysBMDir") == segments.npos ? 0 : 16 * 8192;
    if (const size_t name = segments.find("TileDir "); name != segments.npos) {
        const uint64_t directory = (decimal(segments, name + 8, 11) + 1) * unit, layers = littleEndian(directory + 10),
                       blocks = littleEndian(directory + unit + layers * 56 + 6);
        unwritten = (blocks + 1) * littleEndian(directory + 14);  // the last block in use may be written in part
    }
    const uint64_t end = decimal(header, 16, 16) * unit;
    return end - std::min(end, unwritten);
}

// The size of a file with plain pixels if it ends before the last of them. Not every driver tells the file's path, but
// the bands have it open.
std::optional<int64_t> sizeIfCut(GDALDataset& dataset, const GDALDataset::RawBinaryLayout& layout) {
    int64_t size = 0;
    if (VSIStatBufL facts; !layout.osRawFilename.empty()) {
        if (VSIStatL(layout.osRawFilename.c_str(), &facts) != 0) return std::nullopt;
        size = facts.st_size;
    } else {
        const auto fileOf = [&](int band) {
            auto* const plain = dynamic_cast<RawRasterBand*>(dataset.GetRasterBand(band));
            return plain ? plain->GetFPL() : nullptr;
        };
        VSILFILE* const file = fileOf(1);
        if (!file || file != fileOf(dataset.GetRasterCount()) || VSIFSeekL(file, 0, SEEK_END) != 0) return std::nullopt;
        size = static_cast<int64_t>(VSIFTellL(file));
    }
    const auto reach = [](int64_t step, int count) { return std::max<int64_t>(step * (count - 1), 0); };
    const int64_t end =
        static_cast<int64_t>(layout.nImageOffset) + reach(layout.nPixelOffset, dataset.GetRasterXSize()) +
        reach(layout.nLineOffset, dataset.GetRasterYSize()) + reach(layout.nBandOffset, dataset.GetRasterCount()) +
        GDALGetDataTypeSizeBytes(layout.eDataType);
    return size < end ? std::optional(size) : std::nullopt;
}

// Tells whether a JPEG file lacks its end marker, which can't occur within the pixels. Cameras may append other data,
// even videos, so the marker is searched backwards from the end of the file. The search stops at the pixels, because a
// thumbnail before them has a marker of its own.
bool endsTooEarly(const std::string& jpeg) {
    constexpr uint64_t pixelsMark = 0xFFDA, partSize = 1 << 16;
    constexpr std::string_view endMark = "\xFF\xD9";
    BigEndianFile file(jpeg);
    if (!file) return false;
    uint64_t end = file.toEnd(2);
    if (file.text(2) == endMark) return false;
    uint64_t pixels = 2;
    for (file.seek(pixels); file.isWhole && file.number(2) != pixelsMark; file.seek(pixels))
        pixels += 2 + file.number(2);
    if (!file.isWhole) return false;  // reading the pixels will raise an error
    while (file.isWhole && end > pixels) {
        const uint64_t begin = std::max(pixels, end - std::min(end, partSize));
        file.seek(begin);
        if (file.text(end + 1 - begin).find(endMark) != std::string::npos) return false;
        end = begin;
    }
    return true;
}

std::vector<std::string> imagesOf(GDALDataset& product) {
    const CPLStringList files(product.GetFileList());
    std::vector<std::string> images;
    for (int i = 0; i < files.size(); ++i)
        if (EQUAL(CPLGetExtension(files[i]), "jp2")) images.push_back(CPLGetBasename(files[i]) + std::string("_"));
    return images;
}

// Tells for each band of a Sentinel-2 product whether its file is missing. Band B4 is in a file like
// T32TQM_20200101T000000_B04.jp2 or ..._B04_10m.jp2. A true-colour image has all bands in a single file, "TCI".
std::vector<bool> bandsWithoutFile(GDALDataset& product) {
    const std::vector<std::string> images = imagesOf(product);
    std::vector<bool> areLost;
    bool areNamed = images.empty();
    for (int i = 1; i <= product.GetRasterCount(); ++i) {
        GDALRasterBand& band = *product.GetRasterBand(i);
        const char* told = band.GetMetadataItem("WAVELENGTH") ? band.GetMetadataItem("BANDNAME") : nullptr;
        std::string name = told ? told : "";
        if (name.size() == 2) name.insert(1, "0");
        const auto holdsIt = [&](const std::string& image) {
            return image.find("_" + name + "_") != std::string::npos;
        };
        areLost.push_back(!name.empty() && std::ranges::none_of(images, holdsIt));
        if (!name.empty() && !areLost.back()) areNamed = true;
    }
    return areNamed && std::ranges::count(areLost, true) > 0 ? areLost : std::vector<bool>();
}

}  // namespace

// The band "SCL" is in a file like ..._SCL_20m.jp2, and "CLD" in MSK_CLDPRB_20m.jp2.
std::vector<bool> qualitiesWithoutFile(GDALDataset& product) {
    std::vector<bool> areLost(static_cast<size_t>(product.GetRasterCount()));
    std::optional<std::vector<std::string>> images;
    for (size_t i = 0; i < areLost.size(); ++i) {
        GDALRasterBand& band = *product.GetRasterBand(static_cast<int>(i + 1));
        const char* const name = band.GetMetadataItem("WAVELENGTH") ? nullptr : band.GetMetadataItem("BANDNAME");
        if (!name) continue;
        if (!images) images = imagesOf(product);
        areLost[i] = std::ranges::none_of(
            *images, [&](const std::string& image) { return image.find(std::string("_") + name) != image.npos; });
    }
    return areLost;
}

std::optional<CutFile> CutFile::find(GDALDataset& dataset) {
    const std::string format = dataset.GetDriverName();
    if (format == "SENTINEL2") {
        CutFile product;
        product.areLost_ = bandsWithoutFile(dataset);
        return product.lacksFiles() ? std::optional(product) : std::nullopt;
    }
    CutFile result;
    // For TIFF files, and for pixels with less than a byte, GDAL raises errors itself.
    if (format != "GTiff" && dataset.GetRasterCount() > 0 &&
        !dataset.GetRasterBand(1)->GetMetadataItem("NBITS", "IMAGE_STRUCTURE") &&
        dataset.GetRawBinaryLayout(result.layout_)) {
        const std::optional<int64_t> size = sizeIfCut(dataset, result.layout_);
        result.size_ = size.value_or(0);
        return size ? std::optional(result) : std::nullopt;
    }
    if (format != "netCDF" && format != "PCIDSK" && format != "HFA" && format != "JPEG") return std::nullopt;
    const CPLStringList files(dataset.GetFileList());
    if (format == "JPEG") return !files.empty() && endsTooEarly(files[0]) ? std::optional(result) : std::nullopt;
    uint64_t end = 0;
    std::string path = files.empty() ? "" : files[0];
    if (format == "netCDF") {
        end = endOfNetCdf(path);
    } else if (format == "HFA") {
        const ImagineEnds ends = endsOfImagine(path);
        end = ends.ownEnd;
        for (int i = 0; ends.igeEnd > 0 && i < files.size(); ++i)
            if (std::string_view(files[i]).ends_with(".ige")) {
                path = files[i];
                end = ends.igeEnd;
            }
    } else {
        end = endOfPcidsk(path);
    }
    VSIStatBufL facts;
    if (end == 0 || VSIStatL(path.c_str(), &facts) != 0 || static_cast<uint64_t>(facts.st_size) >= end)
        return std::nullopt;
    result.size_ = facts.st_size;
    return result;
}

bool CutFile::holds(int64_t band, int64_t column, int64_t row) const {
    if (lacksFiles()) return !areLost_.at(static_cast<size_t>(band - 1));
    if (layout_.nPixelOffset <= 0 || layout_.nLineOffset <= 0) return false;
    return static_cast<int64_t>(layout_.nImageOffset) + (band - 1) * layout_.nBandOffset + row * layout_.nLineOffset +
               column * layout_.nPixelOffset + GDALGetDataTypeSizeBytes(layout_.eDataType) <=
           size_;
}

}  // namespace vexa
