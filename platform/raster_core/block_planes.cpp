/*
 * Hands out the planes of a pixel block as views of the block's own arrays, without copying
 * pixels. Both public ways to a plane take the size and type from shapeOf and the arrays from
 * IPixelBlock3, which openBlock asks for. The remaining functions create blocks and convert
 * between points and coordinates.
 */
#include "platform/raster_core/block_planes.h"

#include "platform/com/activation.h"

namespace vexa {
namespace {

void* storageOf(const VARIANT& value) {
    // By reference, the variant holds the address of the array pointer, which takes one more step
    // to follow.
    SAFEARRAY* array = value.vt & VT_BYREF ? *value.arrayRef : value.array;
    return array ? array->data : nullptr;
}

Plane planeOf(IPixelBlock3* block, int32_t index, const BlockShape& shape) {
    VARIANT pixels, mask;  // arrays by reference, which needn't be freed
    check(block->get_PixelDataByRef(index, &pixels));
    check(block->get_NoDataMaskByRef(index, &mask));
    // Widened before multiplying: 50000 x 50000 exceeds the range of int32_t.
    const size_t count = static_cast<size_t>(shape.width) * static_cast<size_t>(shape.height);
    return {storageOf(pixels), BitMask(static_cast<uint8_t*>(storageOf(mask)), count), shape.width, shape.height,
            shape.type};
}

Ref<IPixelBlock3> openBlock(IPixelBlock* block) {
    const auto open = queryAs<IPixelBlock3>(block);
    // Tells a null block from one that lacks the interface.
    if (!open) fail(block ? E_NOINTERFACE : E_POINTER, "A pixel block is needed.");
    return open;
}

}  // namespace

BlockShape shapeOf(IPixelBlock* block) {
    BlockShape shape;
    if (!block) fail(E_POINTER, "A pixel block is needed.");
    check(block->get_PlaneCount(&shape.planes));
    check(block->get_Width(&shape.width));
    check(block->get_Height(&shape.height));
    // The type of plane 0 stands for all planes of the block.
    check(block->get_PixelType(0, &shape.type));
    return shape;
}

Plane planeOf(IPixelBlock* block, int32_t plane) { return planeOf(openBlock(block).get(), plane, shapeOf(block)); }

std::vector<Plane> planesOf(IPixelBlock* block) {
    const BlockShape shape = shapeOf(block);
    const auto open = openBlock(block);
    std::vector<Plane> planes;
    for (int32_t i = 0; i < shape.planes; ++i) planes.push_back(planeOf(open.get(), i, shape));
    return planes;
}

Ref<IPixelBlock> newPixelBlock(const BlockShape& shape) {
    const auto block = create<IPixelBlock>(classes::PixelBlock);
    // The block gets its size and type here, through a separate interface, before anyone else sees
    // it.
    check(block.query<IPixelBlockImpl>()->Init(shape.planes, shape.width, shape.height, shape.type));
    return block;
}

Ref<IPnt> newPnt(double x, double y) {
    const auto point = create<IPnt>(classes::Pnt);
    check(point->SetCoords(x, y));
    return point;
}

std::pair<double, double> coordsOf(IPnt* point) {
    double x = 0, y = 0;
    if (point) {
        check(point->get_X(&x));
        check(point->get_Y(&y));
    }
    return {x, y};
}

}  // namespace vexa
