// Selects cells of a raster by an SQL clause: counted in memory and in the file, and read as rows. Started by
// pixel_table.py, which does the same in numpy.
#include <vexa/pixel_table.h>

#include "bench/stopwatch.h"
#include "dataset/pixel_table/pixel_search.h"
#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/tables/objects.h"

#include <cstdio>

using namespace vexa;

// Takes a raster file and a clause, and times the same selection in three ways: PixelSearch over a
// copy in memory, RowCount() on the table over the file, and a cursor that reads each row found.
// The count in memory comes first because the count from the file is checked against it. The
// result is one line of five numbers for the calling script: cells found, checksum, and the
// seconds of the three ways.
int main(int count, char** arguments) {
    if (count != 3) return 1;
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    const auto pixels = create<IPixelTable>(classes::PixelTable);
    Ref<IRaster> raster;
    check(dataset->OpenFromFile(Bstr(arguments[1])));
    check(dataset->CreateDefaultRaster(raster.out()));
    check(pixels->Init(nullptr, raster.get()));
    const auto table = pixels.query<ITable>();
    const Ref<IQueryFilter> filter = newQueryFilter(arguments[2]);

    const SourceBands file = pixelsOf(raster.get());
    const auto memory = std::make_shared<MemorySource>(*file.source->shape());
    readTiles(*file.source, 512, 512, [&](const CellWindow& tile, std::span<const Plane> planes) {
        // Copies just the first band. Tiles are placed by their own column and row, and the size
        // is taken from the plane, since tiles at the edges may be smaller than 512.
        copyPart(planes[0], 0, 0, memory->plane(1), static_cast<int32_t>(tile.column), static_cast<int32_t>(tile.row),
                 planes[0].width, planes[0].height);
    });
    const TableSchema schema{.fields = {{.name = "Band_1", .type = FieldType::real}}, .idName = "PixelID"};

    int64_t found = 0;
    double sum = 0;
    const double inMemory = bestSeconds(5, [&] {
        found = PixelSearch({memory, 1, 1}, schema, {.fields = "PixelID", .where = arguments[2]}).count();
    });
    const double counting = bestSeconds(3, [&] {
        int64_t again = 0;
        check(table->RowCount(filter.get(), &again));
        if (again != found) std::abort();
    });
    const double reading = bestSeconds(3, [&] {
        Ref<ICursor> rows;
        check(table->Search(filter.get(), rows.out()));
        // Each run starts its sum anew. It adds the id and the value of each row, so a wrong row
        // would most likely show in it.
        sum = 0;
        for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
            Variant value;
            int64_t id = 0;
            check(row->get_OID(&id));
            check(row->get_Value(2, value.out()));
            sum += static_cast<double>(id) + value.get().r8;
        }
    });
    // 17 significant digits are enough to restore a double exactly, so the sums can be compared
    // without rounding.
    std::printf("%lld %.17g %.4f %.4f %.4f\n", static_cast<long long>(found), sum, inMemory, counting, reading);
}
