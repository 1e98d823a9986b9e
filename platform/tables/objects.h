// Between the table objects that hosts hold and the values that the work is done with.
#pragma once

#include <vexa/dataset.h>
#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/com/variant.h"
#include "platform/tables/table.h"

namespace vexa {

// A value as a field of this type shows it; bytes become a BlobStream.
Variant variantOf(const Value& value, FieldType type);
Value valueOf(const Variant& value);

Ref<IFields> newFields(const TableSchema& schema);
TableSchema schemaOf(IFields* fields);

Ref<ITable> newTable(const Table& table, const Ref<IFeatureWorkspace>& home = {});
// The table behind such an object, for whoever reads and writes many rows. What is changed in it is in the files of a folder
// after Database::keep. Raises E_INVALIDARG for anything else.
Table tableBehind(IUnknown* object);
Ref<IName> newTableName(IDataset* table);
Ref<IName> newTableName(const std::string& workspace, const std::string& name, vexaDatasetType type);
Ref<IFeatureWorkspace> newWorkspace(const Database& base);
Ref<IFeatureWorkspace> newFolderWorkspace(const std::string& folder);  // its tables are shapefiles and dBASE files

// What a filter asks, with its shape in the reference of the table; a null filter asks for all rows.
Query queryOf(IQueryFilter* filter, const TableSchema& schema);
Ref<IQueryFilter> newQueryFilter(std::string_view where, std::string_view orderBy = {},
                                 std::string_view subFields = "*");
// Both clauses, in brackets, and the ids that both have; the shape of the first that has one. A missing filter asks for
// nothing.
Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* a, IQueryFilter* b);
Ref<IQueryFilter> filterWithin(IQueryFilter* filter,
                               const std::vector<int64_t>& ids);  // the same, but only among these rows

Ref<IFIDSet> newFIDSet(std::vector<int64_t> ids);
std::vector<int64_t> idsOf(IFIDSet* ids);   // in rising order
std::vector<int64_t> idsOf(ICursor* rows);  // of those that it still has
std::vector<int64_t> idsOf(ITable* table, IQueryFilter* filter);

// Adds the rows of a cursor to a table, values by the names of their fields. An attribute of the same name fills a
// field that the rows lack or leave empty.
void CopyRows(ICursor* rows, IPropertySet* attributes, ITable* table);

int32_t fieldIndex(ITable* table, std::string_view name);  // -1 when there is none
int32_t fieldIndex(const TableSchema& schema, std::string_view name);

}  // namespace vexa
