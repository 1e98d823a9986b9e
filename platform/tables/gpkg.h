// What makes a database a GeoPackage: the tables that describe the others, the types of columns, references and spatial
// indexes.
#pragma once

#include "platform/tables/connection.h"
#include "platform/tables/table.h"

namespace vexa {

bool isPackage(Connection& base);
void makePackage(Connection& base);  // of an empty database; one that is a GeoPackage stays as it is
// Whether the table is declared for any kind of shape, as other programs make some: its schema names polygons alone.
bool hasAnyShapes(const Table& table);
// Whether the database works out what stands in the field of a row that comes without a value, such as the time or a new name.
bool isWorkedOut(const TableSchema& schema, size_t field);  // one that has come from readSchema
std::shared_ptr<const TableSchema> readSchema(Connection& base, const std::string& table);
void createPackageTable(Connection& base, const std::string& name, const TableSchema& schema);
void dropPackageTable(Connection& base, const std::string& name, const TableSchema& schema);

std::string rowsOf(const std::string& table, const TableSchema& schema);  // what to select from
std::string columnSql(const Field& field);                                // as a table is made of them
// What the column's own SQL can't say: its alias, and that it holds rasters.
void describeColumn(Connection& base, const std::string& table, const Field& field);
std::string indexName(const std::string& table, const TableSchema& schema);

}  // namespace vexa
