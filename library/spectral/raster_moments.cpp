/*
 * Reads a raster tile by tile into one reused pixel block and accumulates the moments of its
 * bands. The object is first resolved to a raster, then its size, band count and NoData values are
 * determined. For each tile, a mask tells which part of the block lies inside the raster, and only
 * those pixels enter the result.
 */
#include "spectral/raster_moments.h"

#include <vexa/raster_dataset.h>
#include <vexa/track_cancel.h>

#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_store/raster_input.h"

namespace vexa {
namespace {

constexpr int32_t blockSize = 256;

Ref<IRaster> rasterOf(IUnknown* object) {
    if (!object) fail(E_INVALIDARG);
    // An object of the wrong kind raises E_FAIL, unlike a null pointer, which raises E_INVALIDARG.
    if (!queryAs<IRaster>(object) && !queryAs<IRasterDataset>(object))
        fail(E_FAIL, "The object is neither a raster nor a raster dataset.");
    return rasterBehind(Variant(Ref(object)));
}

std::vector<std::optional<double>> noDataOf(IRasterProps& properties, int32_t bands, rstPixelType type) {
    Variant value;
    check(properties.get_NoDataValue(value.out()));
    const rstPixelType element = elementType(type);
    // Unsigned types and signed 8-bit integers get no default, since they can't hold -9999.
    const bool mayHaveHoles = !isInteger(type) || element == PT_S16 || element == PT_S32 || isComplex(type);
    // A NoData value that the raster itself declares takes precedence.
    if (value.empty() && mayHaveHoles) value = Variant(-9999.0);
    std::vector<std::optional<double>> noData;
    for (int32_t band = 0; band < bands; ++band) noData.push_back(noDataOf(value.get(), band));
    return noData;
}

}  // namespace

BandMoments momentsOf(IUnknown* rasterOrDataset, ITrackCancel* cancel) {
    const Ref<IRaster> raster = rasterOf(rasterOrDataset);
    const auto properties = raster.query<IRasterProps>();
    int32_t width = 0, height = 0;
    if (!properties || failed(properties->get_Width(&width)) || failed(properties->get_Height(&height)))
        fail(E_FAIL, "The raster doesn't tell its size.");
    if (width < 1 || height < 1) fail(E_INVALIDARG, "The raster is empty.");

    Ref<IPixelBlock> block;
    check(raster->CreatePixelBlock(newPnt(blockSize, blockSize).get(), block.out()));
    // Band count and pixel type come from the block, as its planes are what gets accumulated.
    const BlockShape shape = shapeOf(block.get());
    if (shape.planes < 1) fail(E_FAIL, "The raster has no bands.");

    BandMoments moments(noDataOf(*properties, shape.planes, shape.type));
    const OwnedMask insideMask(blockSize * blockSize, false);
    forEachTile(width, height, blockSize, blockSize, [&](int32_t x, int32_t y, int32_t columns, int32_t rows) {
        VARIANT_BOOL goOn = VARIANT_TRUE;
        // A failing Continue counts as a cancellation too.
        if (cancel && (failed(cancel->Continue(&goOn)) || !goOn)) fail(E_ABORT, "Somebody stopped it.");
        check(raster->Read(newPnt(x, y).get(), block.get()));
        insideMask.clearAll();
        // Rows are a full block width apart, even in narrower tiles. A tile of 88 columns and 44
        // rows sets 88 bits from each of the positions 0, 256, 512 and so on; the rest of the
        // block, whatever it holds, stays excluded.
        for (int32_t row = 0; row < rows; ++row)
            insideMask.fill(static_cast<size_t>(row) * blockSize, static_cast<size_t>(columns), true);
        moments.add(planesOf(block.get()), insideMask);
    });
    return moments;
}

}  // namespace vexa
