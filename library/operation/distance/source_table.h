// Reads the attribute table of a raster with sources: which values are selected, and the id of each.
#pragma once

#include "operation/framework/operation.h"
#include "platform/tables/table.h"

#include <optional>
#include <unordered_map>

namespace vexa {

// The table may be used on the calling thread only.
std::optional<Table> attributeTable(const OperationInput& input);
std::string nameOf(const Variant& field);  // the field is given by name or as an object
// Index of a field, which is given by name or as an object. Raises E_INVALIDARG if it doesn't exist.
size_t fieldOf(const Table& table, const OperationInput& input, const Variant& field);

// Source ids by cell value.
using SourceIds = std::unordered_map<int64_t, int64_t>;

// `valueField` names the field with the ids. `queryFilter`, a where clause or a filter object, selects rows. Both are
// optional; if nothing has to be looked up, the result is empty and cell values are used as ids. A raster without an
// attribute table is treated as if its values were the table.
std::optional<SourceIds> readSourceIds(const OperationInput& source, const Variant& valueField,
                                       const Variant& queryFilter);

// Clears the mask of a plane of PT_F64 where the filter doesn't select the value; empty without a filter. Any number of
// threads may call it.
std::function<void(const Plane&)> keepChosenBy(const OperationInput& input, const Variant& queryFilter);
// Reads an input's cells as PT_F64. Cells that aren't chosen become invalid.
void readChosen(const Operation& operation, const OperationInput& input,
                const std::function<void(const Plane&)>& keepChosen, const Box& box, const Plane& target);

// Histogram bins for a result with these ids, or with the input's values if there are no ids.
std::optional<IntegerBins> binsLike(const OperationInput& values, const std::optional<SourceIds>& ids);

// An output that contains the values or ids of sources, such as an allocation raster.
OperationOutput ofSources(const OperationInput& values, const std::optional<SourceIds>& ids, rstPixelType type,
                          int32_t bands);

// The smallest type, from `type` on, that can store the ids. A floating-point type if they need more than 32 bits.
rstPixelType typeOf(const SourceIds& ids, rstPixelType type);
// The pixel type for a result with source ids, which are truncated to integers: the type of the ids if that is an
// integer type, otherwise 32 bits, or PT_F64 if some ids need more. `atLeast32` is for results that share a file with
// other bands. May have to read all values.
rstPixelType typeForNumbers(const OperationInput& values, const std::optional<SourceIds>& ids, bool atLeast32 = false);

}  // namespace vexa
