// Where a source has pixels, as far as that is known without reading them. Passes over a whole raster leave out the rest:
// a mosaic of a few images far apart may have billions of tiles without any.
#pragma once

#include "platform/raster_core/pixel_source.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

// A base of sources that know where they have pixels.
class PartlyFilled {
public:
    // Outside of these windows no pixel is valid. They may overlap and reach beyond the raster. Empty if it isn't known.
    virtual std::optional<std::vector<CellWindow>> filledWindows() const = 0;

protected:
    ~PartlyFilled() = default;
};

std::optional<std::vector<CellWindow>> filledWindowsOf(const PixelSource& source);
// The windows in another grid, for pixels that are only valid where one of the sources has a valid pixel at their place.
std::optional<std::vector<CellWindow>> filledWindowsIn(const GridGeometry& grid,
                                                       std::span<const std::shared_ptr<const PixelSource>> sources);

}  // namespace vexa
