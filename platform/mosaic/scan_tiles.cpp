/*
 * Finds the first tile of a scan through its neighbours. `add` gathers the corners of unreferenced
 * images with unturned cells of size 1, and `beginWith` looks for a corner where the tile ends, so
 * the neighbours must have been added before it is asked.
 */
#include "platform/mosaic/scan_tiles.h"

#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"

#include <algorithm>
#include <array>

namespace vexa {

void ScanTiles::add(const RasterInfo& image) {
    if (!image.transform || image.reference.isKnown()) return;
    const auto [left, width, turnX, top, turnY, height] = *image.transform;
    if (width == 1 && turnX == 0 && turnY == 0 && height == 1) corners_.emplace(left, top);
}

bool ScanTiles::beginWith(const ItemRecord& image) const {
    const RasterInfo& tile = image.raster;
    // A tile of 256 x 200 cells needs a corner at exactly (256, 0) or (0, 200).
    return image.xform.empty() && !tile.transform &&
           (corners_.contains({tile.columns, 0}) || corners_.contains({0, tile.rows}));
}

// Rows are counted downwards in the tile, while y grows upwards in the map of the other tiles.
Ref<IGeodataXform> placeOfFirstTile() {
    const SAFEARRAYBOUND bounds[]{{3, 0}, {2, 0}};
    SafeArray table(SafeArrayCreate(VT_R8, 2, bounds));
    if (!table) fail(E_OUTOFMEMORY);
    // The first index varies fastest in a SAFEARRAY, so each half of the list shares one second
    // index.
    std::ranges::copy(std::array{0.5, 1.0, 0.0, 0.5, 0.0, -1.0}, static_cast<double*>(table.get()->data));
    const Variant coefficients(std::move(table));
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    check(made->DefineFromCoefficients(&coefficients.get(), nullptr, 1));
    return made;
}

}  // namespace vexa
