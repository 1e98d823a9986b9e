// Between the table objects that hosts hold and the values that the work is done with.
#pragma once

#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/com/variant.h"
#include "platform/tables/table.h"

namespace vexa {

Variant variantOf(const Value& value);  // bytes become a BlobStream
Value valueOf(const Variant& value);

Table tableOf(ITable* table);
Ref<ITable> newTable(const Table& table);
Ref<IFeatureWorkspace> newWorkspace(const Database& base);

// What a filter asks, with its shape in the reference of the table; a null filter asks for all rows.
Query queryOf(IQueryFilter* filter, const TableSchema& schema);
Ref<IQueryFilter> newQueryFilter(std::string_view where, std::string_view orderBy = {});
// Both clauses, in brackets; the shape and the ids of the first that has any. A missing filter asks for nothing.
Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* a, IQueryFilter* b);

Ref<IFIDSet> newFIDSet(std::vector<int64_t> ids);
std::vector<int64_t> idsOf(IFIDSet* ids);  // in rising order

}  // namespace vexa
