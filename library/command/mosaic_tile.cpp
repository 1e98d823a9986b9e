// A tile merged with what its output holds already. Reading, merging and writing are one step for all threads and
// processes: tiles may overlap.
#include "command/commander.h"
#include "command/tile_job.h"
#include "mosaic/overlap.h"
#include "mosaic/seams.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"

#include <optional>

namespace vexa {
namespace {

enum class Merge : int32_t { first = 1, last, least, greatest, mean, blend, sum };  // the new tile comes first

// `weights`: of what is there, when it is blended. Without a seam in the tile the new pixels stay.
template<class T>
void mergeInto(const PlaneView<T>& fresh, const PlaneView<T>& there, Merge rule, const std::vector<double>& weights) {
    const auto each = static_cast<size_t>(fresh.elements);
    for (size_t i = 0; i < fresh.size(); ++i) {
        if (!there.valid.isValid(i)) continue;
        const bool alone = !fresh.valid.isValid(i);
        for (size_t k = i * each; k < (i + 1) * each; ++k) {
            T& value = fresh.pixels[k];
            const T old = there.pixels[k];
            if (alone || rule == Merge::last) value = old;
            else if (rule == Merge::least) value = std::min(value, old);
            else if (rule == Merge::greatest) value = std::max(value, old);
            else if (rule == Merge::mean)
                value = stored<T>((static_cast<double>(value) + static_cast<double>(old)) / 2);
            else if (rule == Merge::blend && !weights.empty()) value = blended(value, old, weights[i]);
            else if (rule == Merge::sum) value = stored<T>(static_cast<double>(value) + static_cast<double>(old));
        }
        if (alone) fresh.valid.set(i);
    }
}

HRESULT mosaic(const Args& args, Variant& result) {
    const auto rule = static_cast<Merge>(args.number<int32_t>("MosaicOperator", 1));
    if (rule < Merge::first || rule > Merge::sum) fail(E_INVALIDARG, "There is no such \"MosaicOperator\".");
    args.required("OutputURI");
    const Ref<IRaster> raster = rasterOfTile(args);
    const auto output = outputOfTile(args);
    if (!output) return S_FALSE;
    setGrid(raster.get(), output->grid);
    const SourceBands pixels = pixelsOf(raster.get());
    if (pixels.count != output->bands) fail(E_INVALIDARG, "The output has another number of bands than the source.");
    const int32_t width = output->grid.columns, height = output->grid.rows;
    const Ref<IPixelBlock> block = readBlock(pixels, 0, 0, width, height, output->type);
    const std::vector<Plane> fresh = planesOf(block.get());
    bool any = false, holes = false;
    for (const Plane& plane : fresh) {
        const size_t valid = plane.valid.countValid();
        any = any || valid > 0;
        holes = holes || valid < plane.size();
    }
    if (!any) return S_FALSE;

    const std::string& path = output->file->path();
    std::optional<FileLock> turn;
    if (!isWholeName(path)) turn.emplace(path + ".mosaic.lock", FileLock::inTurn);
    if (holes || rule != Merge::first) {
        const SourceBands stored{output->file, 1, output->bands};
        const Ref<IPixelBlock> old = readBlock(stored, output->column, output->row, width, height, output->type);
        const std::vector<Plane> before = planesOf(old.get());
        for (size_t i = 0; i < fresh.size(); ++i) {
            std::vector<double> weights;
            if (rule == Merge::blend) weights = seamWeights(before[i], fresh[i], 0, 0, BlendZone());
            visitPlane(fresh[i], [&](auto view) {
                mergeInto(view, before[i].as<typename decltype(view)::Value>(), rule, weights);
            });
        }
    }
    if (args.number("AsPixelBlock", 0)) {
        result = Variant(block);
        return S_OK;
    }
    const uint64_t losses = output->file->losses();
    output->file->write(1, output->column, output->row, fresh);
    output->file->flush(losses);
    return S_OK;
}
CommandHandler merging{"Mosaic", &mosaic, tileArguments, "OutputURI [MosaicOperator:number AsPixelBlock:flag]"};

}  // namespace
}  // namespace vexa
