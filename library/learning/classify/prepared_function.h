// A function raster whose function returns rows of a table instead of pixels, such as a detector of objects, together
// with the function's arguments and properties.
//
//     const PreparedFunction detector(dataset);
//     const int32_t width = detector.number("tx", 512);
#pragma once

#include <vexa/double_rect.h>
#include <vexa/function_raster.h>
#include <vexa/table.h>
#include <vexa/table_function.h>

#include "platform/com/variant.h"
#include "platform/geometry/shape.h"
#include "platform/raster_core/grid_geometry.h"

namespace vexa {

struct PreparedFunction {
    // `raster` is the dataset, or a raster over it; raises E_INVALIDARG for other objects.
    explicit PreparedFunction(const Ref<IUnknown>& raster);

    int32_t number(std::string_view name, int32_t otherwise) const;  // a property of the function
    Variant argument(std::string_view name) const;                   // empty if it isn't set
    bool isTold(std::string_view name) const;                        // whether the argument is true, or "true"
    // Whether images of this size are processed as a whole, not in tiles.
    bool processesWholeImage(const GridGeometry& cells) const;

    Ref<IRasterDataset2> dataset;
    Ref<ITableFunction> function;
    Ref<IRasterIterator> rasters;  // the rasters that the function iterates over; null: only that of the dataset
    Ref<IRasterFunctionArguments> arguments;
    Ref<IPropertySet> properties;
};

// The catalog row of the image that a function processes.
struct SearchedImage {
    SearchedImage(const PreparedFunction& finder, ITable* features);
    int64_t id = -1;         // row id; -1 if the image belongs to no catalog
    bool isFeature = false;  // whether this row is itself among the features
};

// Describes the part of a dataset that a raster shows, in the image's own coordinate system, or in the map's if it has
// none.
Ref<IRasterInfo> infoInSpace(const Ref<IRasterDataset2>& dataset, IRaster* raster);

// Resamples the raster to the tile's cell size, and returns the position of the tile in it.
Ref<IRect> placeTile(IRaster* raster, const Box2& tile, int32_t width, int32_t height);

// The rows of a function's result, which is a record set or a table.
Ref<ICursor> rowsIn(const Ref<IUnknown>& found);

}  // namespace vexa
