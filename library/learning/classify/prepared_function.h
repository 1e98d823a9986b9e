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
    Ref<IRasterFunctionArguments> arguments;
    Ref<IPropertySet> properties;
};

// Shows the raster in cells of the tile's size, and tells where in it the tile lies.
Ref<IRect> placeTile(IRaster* raster, const Box2& tile, int32_t width, int32_t height);

// All rows of what a function found: a record set or a table.
Ref<ICursor> rowsIn(const Ref<IUnknown>& found);

}  // namespace vexa
