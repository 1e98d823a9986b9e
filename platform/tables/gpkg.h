// The GeoPackage format on top of SQLite: metadata tables, column types, spatial references and spatial indexes.
#pragma once

#include "platform/tables/connection.h"
#include "platform/tables/table.h"

namespace vexa {

bool isPackage(Connection& base);
void makePackage(Connection& base);  // creates the metadata tables in an empty database; leaves a GeoPackage unchanged
// Whether the table is declared for geometries of any type, as some programs do. Its schema then says polygon.
bool hasAnyShapes(const Table& table);
// Whether the database computes the field for new rows that have no value for it, such as a time stamp or a unique
// name.
bool isWorkedOut(const TableSchema& schema, size_t field);  // the schema must come from readSchema
std::shared_ptr<const TableSchema> readSchema(Connection& base, const std::string& table);
void createPackageTable(Connection& base, const std::string& name, const TableSchema& schema);
void dropPackageTable(Connection& base, const std::string& name, const TableSchema& schema);

// The FROM expression that rows are selected from.
std::string rowsOf(const std::string& table, const TableSchema& schema);
std::string columnSql(const Field& field);  // the column definition for CREATE TABLE
// Stores what the column definition can't express: the alias, and whether the field holds rasters.
void describeColumn(Connection& base, const std::string& table, const Field& field);
std::string indexName(const std::string& table, const TableSchema& schema);

}  // namespace vexa
