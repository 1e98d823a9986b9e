// A raster as a folder with one file for each block, made so that many processes can write parts of it at the same
// time: the format "CRF".
//
//     out.crf/raster.json      what the raster is
//     out.crf/2/7/13           band 2, block row 7, block column 13
//     out.crf/blocks.lock      held, a byte for each block, while a block changes
//
// A block's file takes the place of the old one in one step, so readers never see half a block, and a killed writer
// leaves the old one. Writers of different parts of one block wait for each other and keep each other's pixels. Blocks
// that nobody wrote hold no data. Each block keeps the validity of its pixels beside them, so no value has to be given
// up to mean "no data".
#pragma once

#include "platform/core/file_stamp.h"
#include "platform/raster_core/plane_view.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

// What raster.json says.
struct BlockStoreLayout {
    int32_t columns = 0, rows = 0, bands = 1;
    rstPixelType type = PT_U8;
    int32_t blockWidth = 512, blockHeight = 512;
    std::optional<std::array<double, 6>> transform;  // from cells to the map, as GDAL has it
    std::string reference;                           // WKT
    std::vector<std::optional<double>> noData;       // a value each band

    int32_t blockColumns() const { return (columns + blockWidth - 1) / blockWidth; }
    int32_t blockRows() const { return (rows + blockHeight - 1) / blockHeight; }
    size_t pixelsPerBlock() const { return static_cast<size_t>(blockWidth) * static_cast<size_t>(blockHeight); }
};

class BlockStore {
public:
    static bool isOne(const std::string& path);
    static std::string lockOf(const std::string& path) { return path + "/blocks.lock"; }
    // Blocks change deep inside, where the folder's own state doesn't tell: that of the description stands for them. Any other
    // path has its own.
    static FileStamp stampOf(const std::string& path);
    static BlockStore create(const std::string& path, const BlockStoreLayout& layout);  // the folder must not exist
    static BlockStore open(const std::string& path);

    const BlockStoreLayout& layout() const { return layout_; }
    void changeLayout(const BlockStoreLayout& layout);  // its georeference and NoData values

    // A whole block, also at the edges; bands count from 1. The plane is one of the store's type and block size. False
    // for a block that nobody wrote: zeros (or the band's NoData value), all invalid.
    bool read(int32_t band, int32_t blockColumn, int32_t blockRow, const Plane& target) const;
    // Any window; the plane has the store's type. Its invalid pixels are stored as the band's NoData value, when
    // it has one.
    void write(int32_t band, int32_t column, int32_t row, const Plane& source);
    // Changes the validity alone, of pixels that were written.
    void writeMask(int32_t band, int32_t column, int32_t row, int32_t width, const BitMask& valid);
    void tellWritten() const;  // to all who have the raster open, once the blocks are there

private:
    BlockStore(std::string path, BlockStoreLayout layout) : path_(std::move(path)), layout_(std::move(layout)) {}
    std::string pathOf(int32_t band, int32_t blockColumn, int32_t blockRow) const;
    void replace(const std::string& path, const Plane& block) const;
    template<class Change>
    void change(int32_t band, int32_t column, int32_t row, int32_t width, int32_t height, bool replaces, Change change);

    std::string path_;
    BlockStoreLayout layout_;
};

// Makes GDAL read and write these folders, as its driver "CRF".
void registerBlockStore();

}  // namespace vexa
