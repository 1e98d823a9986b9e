// A function raster whose function answers rows, with what the function says of itself.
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
    explicit PreparedFunction(
        const Ref<IUnknown>& raster);  // the dataset, or a raster over it; E_INVALIDARG for others

    int32_t number(std::string_view name, int32_t otherwise) const;  // a property of the function
    Variant argument(std::string_view name) const;                   // empty when there is none
    bool isTold(std::string_view name) const;                        // an argument that is true, or "true"
    bool seesWhole(const GridGeometry& cells) const;                 // images of this size, and not tile by tile

    Ref<IRasterDataset2> dataset;
    Ref<ITableFunction> function;
    Ref<IRasterIterator> rasters;  // that it goes through; null: only the one that the dataset shows
    Ref<IRasterFunctionArguments> arguments;
    Ref<IPropertySet> properties;
};

// The image of a catalog that a function looks at.
struct SearchedImage {
    SearchedImage(const PreparedFunction& finder, ITable* features);
    int64_t id = -1;         // of its row; below 0: it looks at something else
    bool isFeature = false;  // that row, or one with its id, stands for it among the features
};

// Describes what a raster shows of a dataset in its image's own space; as on the map where there is none.
Ref<IRasterInfo> infoInSpace(const Ref<IRasterDataset2>& dataset, IRaster* raster);

// Shows the raster in cells of the tile's size, and tells where in it the tile lies.
Ref<IRect> placeTile(IRaster* raster, const Box2& tile, int32_t width, int32_t height);

// All rows of what a function found: a record set or a table.
Ref<ICursor> rowsIn(const Ref<IUnknown>& found);

}  // namespace vexa
