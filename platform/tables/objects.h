// Converts between the table objects that hosts hold and the plain values behind them.
#pragma once

#include <vexa/dataset.h>
#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/com/variant.h"
#include "platform/tables/table.h"

namespace vexa {

// Converts a value to the VARIANT type of the field; bytes become a BlobStream.
Variant variantOf(const Value& value, FieldType type);
Value valueOf(const Variant& value);

Ref<IFields> newFields(const TableSchema& schema);
TableSchema schemaOf(IFields* fields);
std::vector<Ref<IField>> fieldsIn(IFields* fields);
std::string nameOf(const Ref<IField>& field);
vexaFieldType typeOf(const Ref<IField>& field);

Ref<ITable> newTable(const Table& table, const Ref<IFeatureWorkspace>& home = {});
// The table behind a host's object, for fast access to many rows. For tables in folders, call Database::keep to write
// changes to the files. Raises E_INVALIDARG for objects of other kinds.
Table tableBehind(IUnknown* object);
// Opens the table that a path leads to: "fields.shp", "places.gpkg/Fields", or "places.gpkg" for its first table with
// shapes of this kind (none: of any kind).
Ref<ITable> openTable(const std::string& path, ShapeKind kind = ShapeKind::none);
Ref<IName> newTableName(IDataset* table);
Ref<IName> newTableName(const std::string& workspace, const std::string& name, vexaDatasetType type);
Ref<IFeatureWorkspace> newWorkspace(const Database& base);
Ref<IFeatureWorkspace> newFolderWorkspace(const std::string& folder);  // a workspace of shapefiles and dBASE files

// Converts a filter to a query, and projects its shape to the table's reference. A null filter selects all rows.
Query queryOf(IQueryFilter* filter, const TableSchema& schema);
Ref<IQueryFilter> newQueryFilter(std::string_view where, std::string_view orderBy = {},
                                 std::string_view subFields = "*");
// Combines two filters: both where clauses must hold, and ids must be in both lists. The shape is that of the first
// filter that has one. Either filter may be null.
Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* a, IQueryFilter* b);
Ref<IQueryFilter> filterWithin(IQueryFilter* filter,
                               const std::vector<int64_t>& ids);  // the same filter, limited to these rows

Ref<IFIDSet> newFIDSet(std::vector<int64_t> ids);
std::vector<int64_t> idsOf(IFIDSet* ids);   // in ascending order
std::vector<int64_t> idsOf(ICursor* rows);  // of the rows that the cursor hasn't given yet
std::vector<int64_t> idsOf(ITable* table, IQueryFilter* filter);

// Appends the rows of a cursor to a table; fields are matched by name. Attributes fill fields of their name that are
// missing or empty in the rows.
void CopyRows(ICursor* rows, IPropertySet* attributes, ITable* table);

int32_t fieldIndex(ITable* table, std::string_view name);  // -1 when there is no such field
int32_t fieldIndex(const TableSchema& schema, std::string_view name);

}  // namespace vexa
