// Writes small pictures of what images show around points on the ground, for people who measure there.
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/core/progress.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/raster_writer.h"
#include "registration/base/catalog_images.h"
#include "registration/base/gray_band.h"
#include "registration/pairs/measured_points.h"
#include "registration/pairs/operations.h"

namespace vexa {
namespace {

// The picture has the image's own pixels and colours. It is grey when the image's bands or values don't fit into it.
void writeChip(const std::string& path, const Ref<IRasterDataset>& dataset, const CellWindow& window) {
    std::shared_ptr<const PixelSource> source = pixelsBehind(Variant(dataset));
    if (source->shape()->type() != PT_U8 || source->shape()->bands.size() < 3)
        source = grayBand(Variant(dataset), {.bytes = true});
    const auto columns = static_cast<int32_t>(window.columns), rows = static_cast<int32_t>(window.rows);
    const int32_t bands = source->shape()->bands.size() < 3 ? 1 : 3;
    const OwnedPlanes planes(columns, rows, static_cast<size_t>(bands), PT_U8);
    source->read(1, asArea(window), planes);
    RasterWriter writer(
        path, formatNamed("JPEG"),
        {.columns = columns, .rows = rows, .bands = bands, .hasHoles = false, .options = {"QUALITY=100"}}, true);
    writer.write(0, 0, planes);
    writer.finish();
}

}  // namespace

std::vector<double> exportImageChips(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points,
                                     const std::string& folder, int32_t size) {
    const CatalogImages images(catalog, filter);
    const SpatialReference& map = images.reference();
    if (!map.isKnown()) fail(E_INVALIDARG, "The images lack a spatial reference.");
    const double heightUnit = heightUnitOf(images);
    int32_t count = 0;
    check(points->get_Count(&count));
    makeFolders(folder);
    RasterStatusHelper status(job.cancel);
    status.FireStart(count);
    std::vector<double> records;
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGCPSet> point;
        int32_t id = 0;
        check(points->get_Element(i, point.out()));
        const WKSPointZ ground = point ? measuredGround(point.get(), map, heightUnit) : WKSPointZ{NAN, NAN, 0};
        if (std::isnan(ground.x)) continue;
        check(point->get_PointID(&id));
        for (const CatalogImage& image : images) {
            if (!containsPoint(image.footprint, {ground.x, ground.y})) continue;
            if (status.IsCancelled()) fail(E_ABORT);
            const auto dataset = image.dataset();
            if (!dataset) continue;
            const SensorView view(dataset.get(), map);
            const Coord pixel = view.pixelAt(ground);
            const double column = std::floor(pixel.x + 0.5), row = std::floor(pixel.y + 0.5);
            if (!(column >= 0 && row >= 0 && column < view.columns() && row < view.rows())) continue;
            const auto half = size / 2;
            const CellWindow chip = CellWindow{static_cast<int64_t>(column) - half, static_cast<int64_t>(row) - half,
                                               int64_t{2} * half + 1, int64_t{2} * half + 1}
                                        .intersection({0, 0, view.columns(), view.rows()});
            writeChip(folder + "/img_" + numberText(id) + "_" + numberText(image.id) + "_" + numberText(chip.row) +
                          "_" + numberText(chip.column) + ".jpg",
                      dataset, chip);
            const Coord place = view.imageCoords(pixel);
            records.insert(records.end(), {double(id), double(image.id), place.x, place.y});
        }
        status.FireSteps();
    }
    return records;
}

}  // namespace vexa
