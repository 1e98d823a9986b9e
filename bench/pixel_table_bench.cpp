// Cells of a raster by a clause: counted, and read row by row. Started by pixel_table.py, which does the same in numpy.
#include <vexa/pixel_table.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/tables/objects.h"

#include <cstdio>

using namespace vexa;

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

    int64_t found = 0;
    double sum = 0;
    const double counting = bestSeconds(3, [&] { check(table->RowCount(filter.get(), &found)); });
    const double reading = bestSeconds(3, [&] {
        Ref<ICursor> rows;
        check(table->Search(filter.get(), rows.out()));
        sum = 0;
        for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
            Variant value;
            int64_t id = 0;
            check(row->get_OID(&id));
            check(row->get_Value(2, value.out()));
            sum += static_cast<double>(id) + value.get().r8;
        }
    });
    std::printf("%lld %.17g %.4f %.4f\n", static_cast<long long>(found), sum, counting, reading);
}
