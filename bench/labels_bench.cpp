// Classifies features by a function, and measures the overhead of calling it:
//
//     bench_labels IMAGE.tif FEATURES.gpkg SIZE      chips of so many cells a side
//
// The features are in the table "features" with a field "number". Prints "number label" for each part of a feature; the
// label is the mean of the first band in it. At the end it prints how long the function waited, as a share of its own
// working time.
#include <vexa/double_rect.h>
#include <vexa/generation.h>

#include "bench/stopwatch.h"
#include "learning/classify/prepared_function.h"
#include "platform/com/attach.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/raster_input.h"
#include "platform/tables/objects.h"

#include <cstdio>
#include <cstdlib>

using namespace vexa;

namespace {

// Measures what the library adds to the cost of a classifying function. run() puts MeanClass over
// the image, lets the table helper call it for the features, and prints the rows that come out.
// Classify() adds up its own time in ownSeconds, and run() subtracts that from the time of the
// whole Generate() call. `size` has to be set from the command line before the function is handed
// over, because both get_Properties() and label() read it.
int32_t size = 64;
// Sums the seconds of all calls of Classify(). It is read only after Generate() has returned.
double ownSeconds = 0;

// As much work as a small network: one layer of eight filters over all bands.
float filtered(const std::vector<Plane>& planes) {
    float sum = 0;
    for (int filter = 0; filter < 8; ++filter)
        for (const Plane& plane : planes) {
            // Works only on planes of PT_U8, the type that label() asks for.
            const auto view = plane.as<uint8_t>();
            // The outermost rows and columns are left out, so that the 3 x 3 cells around each
            // place stay inside the plane.
            for (int32_t y = 1; y < view.height - 1; ++y)
                for (int32_t x = 1; x < view.width - 1; ++x) {
                    float value = 0;
                    // i runs over the 3 x 3 cells, with i % 3 - 1 as the step in x and i / 3 - 1
                    // as the step in y: i = 5 is the cell to the right in the same row. The
                    // weights lie between -2 and 2; for filter 0, i = 1 gives 7 % 5 - 2 = 0.
                    for (int i = 0; i < 9; ++i)
                        value += static_cast<float>((i * 7 + filter) % 5 - 2) * view.at(x + i % 3 - 1, y + i / 3 - 1);
                    sum += std::max(value, 0.0f);
                }
        }
    // The sum ends up in the Confidence field, so the loops can't be dropped as work without a
    // result.
    return sum;
}

class MeanClass final : public Object<MeanClass, ITableFunction> {
public:
    // Serves both as the announced fields and as the fields of the table that label() fills, so
    // the two can't differ. The values of a row have to come in this order.
    static TableSchema schema() { return {.fields = {{"Label"}, {"Confidence", FieldType::real}}}; }
    HRESULT get_OutputFields(IFields** fields) override { return give(fields, newFields(schema())); }
    HRESULT get_Properties(IPropertySet** properties) override {
        const auto all = newPropertySet();
        // tx and ty must equal the side of the block that label() reads, and both come from
        // `size`.
        for (const auto& [name, value] :
             {std::pair{"tx", size}, {"ty", size}, {"batch_size", 4}, {"BlackenAroundFeature", 1}})
            setProperty(all.get(), name, Variant(value));
        return give(properties, all);
    }
    HRESULT Classify(IRect*, IRaster* raster, IUnknown** rows) override {
        // With a single run bestSeconds() is a plain stopwatch. More runs would build the table of
        // results again each time.
        return guarded([&] { ownSeconds += bestSeconds(1, [&] { label(Ref(raster), rows); }); });
    }

private:
    static void label(const Ref<IRaster>& raster, IUnknown** rows) {
        const auto found = create<IRecordSetInit>(classes::RecordSet);
        Ref<ITable> table;
        check(found->CreateTable(newFields(schema()).get()));
        check(found.query<IRecordSet>()->get_Table(table.out()));
        // The raster is only the carrier of the arguments: the chips are the array under
        // "rasters". Each chip gives one row, in the order of the array.
        for (const auto& chip :
             objectsOf<IRaster>(PreparedFunction(raster).argument("rasters").object<IArray>().get())) {
            const Ref<IPixelBlock> block = newPixelBlock({pixelsOf(chip.get()).count, size, size, PT_U8});
            check(chip->Read(newPnt(0, 0).get(), block.get()));
            const std::vector<Plane> planes = planesOf(block.get());
            int64_t sum = 0, count = 0;
            // Cells of value 0 are left out of the count, so they don't pull the mean down: 10, 0
            // and 20 give 30 / 2 = 15, not 10.
            planes[0].as<uint8_t>().forEachValid([&](uint8_t value) { sum += value, count += value != 0; });
            char text[64];
            std::snprintf(text, sizeof text, "%.9f", static_cast<double>(sum) / static_cast<double>(count));
            tableBehind(table.get()).insert({0, {std::string(text), double{filtered(planes)}}, {}});
        }
        // The rows are handed out last, so a failure at an earlier chip leaves the caller without
        // a half-filled table.
        check(give(rows, found.query<IUnknown>()));
    }
};

void run(char** words) {
    size = std::atoi(words[3]);
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(dataset->Init(Ref<ITableFunction>(make<MeanClass>()).get(), openDataset(words[1]).get()));
    const Table features = Database::open(words[2], Database::read).table("features");
    const auto helper = create<IGenerateTableHelper>(classes::GenerateTableHelper);
    Ref<IPropertySet> options;
    check(helper->get_Properties(options.out()));
    setProperty(options.get(), "Classify", Variant(true));
    setProperty(options.get(), "ClassLabelFieldName", Variant("Class"));
    setProperty(options.get(), "Features", Variant(newTable(features)));
    TableSchema schema = features.schema();
    // Only the fields are replaced; the rest of the schema stays that of the features. "Class"
    // must be the name given as ClassLabelFieldName above.
    schema.fields = {{"number", FieldType::integer}, {"Class"}, {"Confidence", FieldType::real}};
    // The ending is appended to the whole name: a.gpkg gives a.gpkg.out.gpkg.
    Database base = Database::open(std::string(words[2]) + ".out.gpkg", Database::create);
    const Table found = base.createTable("Found", schema);
    const double all =
        bestSeconds(1, [&] { check(helper->Generate(dataset.get(), nullptr, newTable(found).get(), nullptr)); });
    Cursor cursor = found.search();
    // Each row found is counted as one chip.
    const auto chips = static_cast<double>(cursor.size());
    for (Row row; cursor.next(row);)
        std::printf("%lld %s\n", static_cast<long long>(std::get<int64_t>(row.values[0])),
                    std::get<std::string>(row.values[1]).c_str());
    // If all took 3 s and the function 2 s for 100 chips, this prints 10 ms a chip on top and 50
    // %.
    std::printf("%.3f s, of which the function took %.3f s; %.3f ms a chip on top, %.1f %%\n", all, ownSeconds,
                (all - ownSeconds) / chips * 1e3, (all / ownSeconds - 1) * 100);
}

}  // namespace

int main(int count, char** words) try {
    if (count != 4) return std::fprintf(stderr, "bench_labels IMAGE.tif FEATURES.gpkg SIZE\n"), 2;
    run(words);
    return 0;
} catch (const Failure& failure) {
    std::fprintf(stderr, "%s\n", failure.text().c_str());
    return 1;
}
