// The attribute table of a band of whole numbers: a row for each value, with how often it occurs ("Value", "Count") and
// further columns.
//
// Tables are looked for in two places: beside the raster, as the dBASE table "a.tif.vat.dbf", and inside the file,
// through GDAL. The one beside the raster comes first. A changed table is stored where it was found, and also in the
// file.
//
// When pixels change, a table stays and loses its counts (platform/raster_store/derived_data.h). A table without
// counts, or older than the pixels, is counted anew as soon as somebody asks for its rows. New values get new rows;
// values that are gone stay with a count of 0, as other columns may describe them. Asking for the fields alone doesn't
// start a count.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_source.h"
#include "platform/tables/table.h"

#include <map>

namespace vexa {

struct ITable;

bool hasValueTable(const RasterSource& file, int32_t band);
// `companion` is kept alive as long as the table; so it is in the next functions.
std::optional<Table> openValueTable(const std::shared_ptr<RasterSource>& file, int32_t band,
                                    std::shared_ptr<void> companion = {});
// The same without waiting for a count: the counts may be missing.
std::optional<Table> storedValueTable(const std::shared_ptr<RasterSource>& file, int32_t band,
                                      std::shared_ptr<void> companion = {});
// Completes a table before its first rows are read; `renew` loads what others have written. False when the file doesn't
// hold all of the result.
using Completion = std::function<bool(Table table, const std::function<void()>& renew)>;
// A new table that stays in memory until somebody changes it.
Table newValueTable(const std::shared_ptr<RasterSource>& file, int32_t band, const AttributeTable& columns,
                    std::shared_ptr<void> companion = {}, Completion complete = {});

Table tableInMemory(const AttributeTable& columns);

// The values that occur, in rising order, with their counts. Raises E_TOO_MANY_VALUES beyond a limit.
AttributeTable countValues(const SourceBands& band);
// The counts that an object with IUniqueValues2 holds, by value; and counts as a table, in the same order.
std::map<int64_t, int64_t> countsIn(IUnknown* uniqueValues);
AttributeTable tableOf(const std::map<int64_t, int64_t>& counts);

// Write or delete the table in both places.
void writeValueTable(RasterSource& file, int32_t band, const Table& table);
void dropValueTable(RasterSource& file, int32_t band);
// Replaces values and counts of the band's table; its other columns stay.
void writeCounts(const std::shared_ptr<RasterSource>& file, int32_t band, AttributeTable countedValues);

AttributeTable columnsOf(const Table& table);
Table copyInMemory(ITable* table);
const AttributeColumn* columnNamed(const AttributeTable& table, std::string_view name);  // ignores case

}  // namespace vexa
