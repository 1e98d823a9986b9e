// The attribute table of a band of whole numbers: a row for each value, with how often it occurs ("Value", "Count") and
// whatever else is said of it.
//
// Tables are looked for in two places: beside the raster, as the dBASE table "a.tif.vat.dbf", and in what the file
// itself keeps, where GDAL looks. The one beside it comes first. What is changed in a table that was opened here is
// kept where it was found, and always told to the file.
//
// When pixels change, tables stay and lose their counts (platform/raster_store/derived_data.h). One without them, or older than
// the pixels, is counted anew as soon as somebody asks for its rows: with new ones for new values, and with 0 for those that are
// gone, as other columns may speak of them. Who only asks for its fields doesn't wait for that.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_source.h"
#include "platform/tables/table.h"

#include <map>

namespace vexa {

struct ITable;

bool hasValueTable(const RasterSource& file, int32_t band);
// `companion` lives as long as the table, here and below.
std::optional<Table> openValueTable(const std::shared_ptr<RasterSource>& file, int32_t band,
                                    std::shared_ptr<void> companion = {});
// For those who don't ask for the counts: they may be gone, and nobody waits for them.
std::optional<Table> storedValueTable(const std::shared_ptr<RasterSource>& file, int32_t band,
                                      std::shared_ptr<void> companion = {});
// Completes a table before its first rows are read; `renew` brings it to what others have written. False when the file doesn't
// have all of it.
using Completion = std::function<bool(Table table, const std::function<void()>& renew)>;
// In memory until somebody changes it.
Table newValueTable(const std::shared_ptr<RasterSource>& file, int32_t band, const AttributeTable& columns,
                    std::shared_ptr<void> companion = {}, Completion complete = {});

Table tableInMemory(const AttributeTable& columns);

// The values that occur, in rising order, with their counts. Raises E_TOO_MANY_VALUES beyond a limit.
AttributeTable countValues(const SourceBands& band);
// Those that an object knows (IUniqueValues2), by value; and as a table, in the same order.
std::map<int64_t, int64_t> countsIn(IUnknown* uniqueValues);
AttributeTable tableOf(const std::map<int64_t, int64_t>& counts);

// In both places.
void writeValueTable(RasterSource& file, int32_t band, const Table& table);
void dropValueTable(RasterSource& file, int32_t band);
// "Value" and counts take the place of older ones; what else the band's table says of its values stays.
void writeCounts(const std::shared_ptr<RasterSource>& file, int32_t band, AttributeTable counted);

AttributeTable columnsOf(const Table& table);
Table copyInMemory(ITable* table);
const AttributeColumn* columnNamed(const AttributeTable& table, std::string_view name);  // whatever its letter case

}  // namespace vexa
