// The cells that the blocks of an operation report to each other: a box, the side or corner of the block that
// they belong to, and their pixels. Directions: 0 west, 1 north, 2 east, 3 south, 4 north-west, 5 north-east,
// 6 south-east, 7 south-west.
#pragma once

#include <vexa/raster.h>

namespace vexa {

// Answered by the classes BellmanBlock, which holds all of its pixels, and BellmanBlockWithSharedRaster. Both can move
// their pixels to a file, which is deleted with the block; asking for the pixels loads them again.
struct IBellmanBlock : IUnknown {
    static constexpr Guid iid{"D4EB7775-C816-4F48-94B0-6FBEB142D04E"};
    // Without planes, or with type -1, the block is just a box. New pixels are invalid.
    virtual HRESULT Create(int32_t column, int32_t row, int32_t width, int32_t height, int32_t planes,
                           rstPixelType type) = 0;
    virtual HRESULT get_Extent(int32_t* column, int32_t* row, int32_t* width, int32_t* height) = 0;
    virtual HRESULT get_PixelBlock(IPixelBlock** pixels) = 0;
    virtual HRESULT CreateSubBlock(int32_t column, int32_t row, int32_t width, int32_t height, int32_t direction,
                                   IBellmanBlock** block) = 0;
    virtual HRESULT Clear() = 0;
    // The position that the direction points to: the box's first column and row for west and north, those after the
    // last ones for east and south.
    virtual HRESULT get_Position(int32_t* column, int32_t* row) = 0;
    virtual HRESULT get_Direction(int32_t* direction) = 0;
    virtual HRESULT put_Direction(int32_t direction) = 0;
    virtual HRESULT LoadFromFile() = 0;
    virtual HRESULT SaveToFile(BSTR folder) = 0;
};

// A block that holds only the cells along its edges, as a strip for each direction. The cells inside are in a raster
// that all blocks share, and which answers IRasterEdit.
struct IBellmanBlockWithSharedRaster : IUnknown {
    static constexpr Guid iid{"DC5003F3-D226-4BF1-A723-42BDAE6FB361"};
    virtual HRESULT Create(int32_t column, int32_t row, int32_t width, int32_t height, int32_t planes,
                           rstPixelType type, int32_t marginWidth, int32_t marginHeight) = 0;
    virtual HRESULT get_Extent(int32_t* column, int32_t* row, int32_t* width, int32_t* height, int32_t* marginWidth,
                               int32_t* marginHeight) = 0;
    virtual HRESULT get_EdgeBlock(int32_t direction, int32_t* column, int32_t* row, IPixelBlock** pixels) = 0;
    virtual HRESULT CreateSubBlock(int32_t column, int32_t row, int32_t width, int32_t height, int32_t direction,
                                   IRaster* shared, IBellmanBlock** block) = 0;
    virtual HRESULT Read(int32_t column, int32_t row, int32_t width, int32_t height, IPixelBlock* pixels,
                         IRaster* shared) = 0;
    virtual HRESULT Write(int32_t column, int32_t row, int32_t width, int32_t height, IPixelBlock* pixels,
                          IRaster* shared) = 0;
};

namespace classes {
// Answers IBellmanBlock.
inline constexpr Guid BellmanBlock{"770E2A22-B480-4F21-9960-441F69F08B8D"};
// Answers IBellmanBlock, IBellmanBlockWithSharedRaster.
inline constexpr Guid BellmanBlockWithSharedRaster{"9AC5E36E-EA9F-406A-8B8A-14BB1AB1FA27"};
}  // namespace classes

}  // namespace vexa
