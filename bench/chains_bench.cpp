// Reads chains of functions over two rasters of the same size (see chains.py): bench_chains first.tif second.tif
#include <vexa/function_raster.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/read_tiles.h"

#include <cstdio>

using namespace vexa;

int main(int argc, char** argv) {
    if (argc < 3) return std::puts("bench_chains first.tif second.tif"), 1;
    const auto over = [](const Guid& function, const auto& arguments) {
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(create<IUnknown>(function).get(), arguments.get()));
        return Variant(dataset);
    };
    const auto measure = [](const char* what, const Variant& dataset) {
        const Pixels pixels = pixelsBehind(dataset);
        int64_t valid = 0;
        const double seconds = bestSeconds(5, [&] {
            valid = 0;
            readTiles(*pixels, 1024, 1024, [&](const CellWindow&, std::span<const Plane> planes) {
                valid += static_cast<int64_t>(planes[0].valid.countValid());
            });
        });
        std::printf("%s: %.3f s, %lld pixels\n", what, seconds, static_cast<long long>(valid));
    };

    const auto difference = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(difference->PutValue(Bstr("Raster"), Variant(argv[1])));
    check(difference->PutValue(Bstr("Raster2"), Variant(argv[2])));
    check(difference->PutValue(Bstr("Operation"), Variant(int32_t{ArithmeticMinus})));
    measure("difference", over(classes::ArithmeticFunction, difference));

    const auto stretch = create<IRasterFunctionArguments>(classes::StretchFunctionArguments);
    check(stretch->PutValue(Bstr("Raster"), Variant(argv[1])));
    const auto clip = create<IClipFunctionArguments>(classes::ClipFunctionArguments);
    check(clip.query<IRasterFunctionArguments>()->PutValue(Bstr("Raster"), over(classes::StretchFunction, stretch)));
    Shape area{.kind = ShapeKind::polygon};
    area.addPart(std::vector<Coord>{{0, 5000}, {5000, 10000}, {10000, 5000}, {5000, 0}});
    check(clip->putref_ClippingGeometry(newGeometry(area).get()));
    measure("clip of a stretch", over(classes::ClipFunction, clip));
}
