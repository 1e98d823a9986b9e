#include "color/image_pixels.h"

#include "pixel/viewed_bands.h"

namespace vexa {

std::vector<OwnedPlane> readOnto(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic) {
    std::vector<OwnedPlane> owned;
    std::vector<Plane> planes;
    for (int32_t band = 0; band < mosaic.bands(); ++band)
        planes.push_back(owned.emplace_back(cells.columns, cells.rows, mosaic.type).plane());
    ViewedBands(image, {.grid = cells, .reference = mosaic.reference, .xform = {}, .transformations = {}})
        .read(1, {0, 0, static_cast<double>(cells.columns), static_cast<double>(cells.rows)}, planes);
    return owned;
}

}  // namespace vexa
