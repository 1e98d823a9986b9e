// The memory of a pixel block: planes of one shape and type. Each plane is one allocation with the pixels followed by
// their validity mask. The stored forms have the same order, so a plane is copied as a whole.
#pragma once

#include "platform/raster_core/block_planes.h"

#include <memory>

namespace vexa {

class PixelStore {
public:
    PixelStore() = default;
    // All pixels are 0 and valid. The caller has checked that a block can have this shape.
    explicit PixelStore(const BlockShape& shape);

    const BlockShape& shape() const { return shape_; }
    void reinterpret(rstPixelType type);  // to another type of 4 bytes a pixel

    size_t pixelCount() const { return static_cast<size_t>(shape_.width) * static_cast<size_t>(shape_.height); }
    size_t pixelBytes() const { return pixelBytes_; }  // of one plane
    size_t maskBytes() const { return BitMask::bytesFor(pixelCount()); }
    size_t planeBytes() const { return pixelBytes_ + maskBytes(); }

    bool has(int32_t plane) const { return plane >= 0 && plane < shape_.planes; }
    // The pixels begin at a cache line: vector operations that cross one take twice as long.
    uint8_t* bytes(int32_t plane) const {
        const auto memory = reinterpret_cast<uintptr_t>(planes_[static_cast<size_t>(plane)].get());
        return reinterpret_cast<uint8_t*>((memory + 63) & ~uintptr_t{63});
    }
    BitMask mask(int32_t plane) const { return {bytes(plane) + pixelBytes_, pixelCount()}; }
    Plane plane(int32_t plane) const { return {bytes(plane), mask(plane), shape_.width, shape_.height, shape_.type}; }

    void clear(int32_t plane);  // zeros (ones in 1-bit planes), all invalid

private:
    struct Free {
        void operator()(uint8_t* bytes) const { std::free(bytes); }
    };
    BlockShape shape_;
    size_t pixelBytes_ = 0;
    std::vector<std::unique_ptr<uint8_t, Free>> planes_;
};

}  // namespace vexa
