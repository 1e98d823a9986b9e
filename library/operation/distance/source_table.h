// What the attribute table of a raster says: which values count, and by what number each is known.
#pragma once

#include "operation/framework/operation.h"
#include "platform/tables/table.h"

#include <optional>
#include <unordered_map>

namespace vexa {

// Belongs to the thread that opened it.
std::optional<Table> attributeTable(const OperationInput& input);
std::string nameOf(const Variant& field);  // which callers name or give as an object
// The place of a field, which callers name or give as an object. Raises E_INVALIDARG when there is no such field.
size_t fieldOf(const Table& table, const OperationInput& input, const Variant& field);

// From the values of cells to the numbers of their sources.
using SourceIds = std::unordered_map<int64_t, int64_t>;

// `valueField` names the field with the numbers; `queryFilter`, a clause or a filter object, chooses rows. Both may be
// missing; when nothing is left to look up, values are numbers. Without a table there is one of the values themselves.
std::optional<SourceIds> readSourceIds(const OperationInput& source, const Variant& valueField,
                                       const Variant& queryFilter);

// The values of the cells that a filter chooses; nothing where it is missing.
std::optional<SourceIds> chosenValues(const OperationInput& input, const Variant& queryFilter);
std::function<bool(double)> chosenBy(const OperationInput& places, const Variant& queryFilter);  // as a question
// An input's cells as PT_F64. Those with other values than the chosen ones have no data.
void readChosen(const Operation& operation, const OperationInput& input, const std::optional<SourceIds>& chosen,
                const Box& box, const Plane& target);

// For results with these numbers or, without any, with the values of the input.
std::optional<IntegerBins> binsLike(const OperationInput& values, const std::optional<SourceIds>& ids);

// A result with the values of sources: of the nearest, say.
OperationOutput ofSources(const OperationInput& values, const std::optional<SourceIds>& ids, rstPixelType type,
                          int32_t bands);

// The smallest type for them from `type` on; no integer when they need more than 32 bits.
rstPixelType typeOf(const SourceIds& ids, rstPixelType type);
// For a result with the numbers of sources, which are cut to whole ones: that of the integers that they are, or 32 bits, or
// PT_F64 where some need more. `atLeast32`: for what else stands in the same file. May read all values.
rstPixelType typeForNumbers(const OperationInput& values, const std::optional<SourceIds>& ids, bool atLeast32 = false);

}  // namespace vexa
