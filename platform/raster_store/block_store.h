// A raster stored as a folder with one file per block (format "CRF"), so that many processes can write parts of it at
// the same time.
//
//     out.crf/raster.json      what the raster is
//     out.crf/2/7/13           band 2, block row 7, block column 13
//     out.crf/blocks.lock      has a byte for each block, which is locked while the block changes
//
// A block's file is replaced atomically, so readers never see half a block, and a writer that is killed leaves the old
// one. Writers of different parts of one block wait for each other and keep each other's pixels. A block without a file
// has no data. Each block stores a validity mask with its pixels, so no value has to be reserved for NoData.
#pragma once

#include "platform/core/file_stamp.h"
#include "platform/raster_core/plane_view.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

// The content of raster.json.
struct BlockStoreLayout {
    int32_t columns = 0, rows = 0, bands = 1;
    rstPixelType type = PT_U8;
    int32_t blockWidth = 512, blockHeight = 512;
    std::optional<std::array<double, 6>> transform;  // GDAL's geotransform, from cells to the map
    std::string reference;                           // WKT
    std::vector<std::optional<double>> noData;       // for each band

    int32_t blockColumns() const { return (columns + blockWidth - 1) / blockWidth; }
    int32_t blockRows() const { return (rows + blockHeight - 1) / blockHeight; }
    size_t pixelsPerBlock() const { return static_cast<size_t>(blockWidth) * static_cast<size_t>(blockHeight); }
};

class BlockStore {
public:
    static bool isOne(const std::string& path);
    static std::string lockOf(const std::string& path) { return path + "/blocks.lock"; }
    // The folder's own stamp doesn't change with blocks deep inside of it, so the time of raster.json stands for them
    // (announceWrites). For any other path this is the ordinary stamp.
    static FileStamp stampOf(const std::string& path);
    static BlockStore create(const std::string& path, const BlockStoreLayout& layout);  // the folder must not exist
    static BlockStore open(const std::string& path);

    const BlockStoreLayout& layout() const { return layout_; }
    void changeLayout(const BlockStoreLayout& layout);  // georeference and NoData values; size and type can't change

    // Reads a whole block, also at the edges; bands are counted from 1. The plane has the store's type and block size.
    // Returns false for a block that was never written: its pixels are invalid, and 0 or the band's NoData value.
    bool read(int32_t band, int32_t blockColumn, int32_t blockRow, const Plane& target) const;
    // Writes any window; the plane has the store's type. Invalid pixels are stored as the band's NoData value, if it
    // has one.
    void write(int32_t band, int32_t column, int32_t row, const Plane& source);
    // Changes only the validity, of pixels that were written before.
    void writeMask(int32_t band, int32_t column, int32_t row, int32_t width, const BitMask& valid);
    void announceWrites()
        const;  // announces new blocks to all who have the raster open; called after they were written

private:
    BlockStore(std::string path, BlockStoreLayout layout) : path_(std::move(path)), layout_(std::move(layout)) {}
    std::string pathOf(int32_t band, int32_t blockColumn, int32_t blockRow) const;
    void replace(const std::string& path, const Plane& block) const;
    template<class Change>
    void change(int32_t band, int32_t column, int32_t row, int32_t width, int32_t height, bool replaces, Change change);

    std::string path_;
    BlockStoreLayout layout_;
};

// Registers the GDAL driver "CRF", which reads and writes these folders.
void registerBlockStore();

}  // namespace vexa
