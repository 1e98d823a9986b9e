// The cells that blocks of an operation tell each other of: a box, the side or corner of it that they belong to, and their
// pixels. Directions: 0 west, 1 north, 2 east, 3 south, 4 north-west, 5 north-east, 6 south-east, 7 south-west.
#pragma once

#include <vexa/raster.h>

namespace vexa {

// Classes BellmanBlock, which holds all of its pixels, and BellmanBlockWithSharedRaster. Either can put them into a file of
// its own, which goes with it; whoever asks for the pixels gets them back.
struct IBellmanBlock : IUnknown {
    static constexpr Guid iid{"D4EB7775-C816-4F48-94B0-6FBEB142D04E"};
    // Without planes, or with type -1, it is a box and nothing else. New pixels are invalid.
    virtual HRESULT Create(int32_t column, int32_t row, int32_t width, int32_t height, int32_t planes,
                           rstPixelType type) = 0;
    virtual HRESULT get_Extent(int32_t* column, int32_t* row, int32_t* width, int32_t* height) = 0;
    virtual HRESULT get_PixelBlock(IPixelBlock** pixels) = 0;
    virtual HRESULT CreateSubBlock(int32_t column, int32_t row, int32_t width, int32_t height, int32_t direction,
                                   IBellmanBlock** block) = 0;
    virtual HRESULT Clear() = 0;
    // Where its direction points: on the box's first column and row for west and north, beyond the last ones for east and south.
    virtual HRESULT get_Position(int32_t* column, int32_t* row) = 0;
    virtual HRESULT get_Direction(int32_t* direction) = 0;
    virtual HRESULT put_Direction(int32_t direction) = 0;
    virtual HRESULT LoadFromFile() = 0;
    virtual HRESULT SaveToFile(BSTR folder) = 0;
};

// Only the cells along its edges are in the block, as a strip for each direction; those inside are in a raster that all
// blocks share, which answers IRasterEdit.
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
