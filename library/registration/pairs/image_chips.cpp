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

// Chips have the image's own pixels and colours. They are grey when the image's bands or values don't fit into them.
std::shared_ptr<const PixelSource> pictureOf(const Ref<IRasterDataset>& dataset) {
    std::shared_ptr<const PixelSource> source = pixelsBehind(Variant(dataset));
    // Chips are JPEG files with bytes in one or three bands. Other types of pixels, and images
    // with one or two bands, go through a grey band of bytes.
    if (source->shape()->type() != PT_U8 || source->shape()->bands.size() < 3)
        source = grayBand(Variant(dataset), {.bytes = true});
    return source;
}

// The window must lie within the picture; `exportImageChips` has cut it to the image before.
void writeChip(const std::string& path, const PixelSource& picture, const CellWindow& window) {
    const auto columns = static_cast<int32_t>(window.columns), rows = static_cast<int32_t>(window.rows);
    // Of more than three bands, only the first three are written.
    const int32_t bands = picture.shape()->bands.size() < 3 ? 1 : 3;
    const OwnedPlanes planes(columns, rows, static_cast<size_t>(bands), PT_U8);
    picture.read(1, asArea(window), planes);
    RasterWriter writer(
        path, formatNamed("JPEG"),
        {.columns = columns, .rows = rows, .bands = bands, .hasHoles = false, .options = {"QUALITY=100"}}, true);
    writer.write(0, 0, planes);
    writer.finish();
}

}  // namespace

// Returns four numbers for each chip: the ids of the point and the image, then the point's image
// coordinates. Writes the chips on the way, and those already written stay when a later step fails
// or the user cancels.
std::vector<double> exportImageChips(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points,
                                     const std::string& folder, int32_t size) {
    const CatalogImages images(catalog, filter);
    const SpatialReference& map = images.reference();
    if (!map.isKnown()) fail(E_INVALIDARG, "The images lack a spatial reference.");
    const double heightUnit = heightUnitOf(images);
    int32_t count = 0;
    check(points->get_Count(&count));
    struct Place {
        int32_t id = 0;
        WKSPointZ ground{};
        // Kept by point, because the loop below goes by image. Points A and B in images 1 and 2
        // are visited as A1, B1, A2, B2 but returned as A1, A2, B1, B2.
        std::vector<double> records;
    };
    std::vector<Place> places;
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGCPSet> point;
        check(points->get_Element(i, point.out()));
        // An empty element gets NaN as its place and is skipped like a point without a measured
        // place, before its id is asked for.
        Place place{.ground = point ? measuredGround(point.get(), map, heightUnit) : WKSPointZ{NAN, NAN, 0}};
        if (std::isnan(place.ground.x)) continue;
        check(point->get_PointID(&place.id));
        places.push_back(std::move(place));
    }
    makeFolders(folder);
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int32_t>(images.size()));
    // Each image is opened once, as a large one takes seconds to be turned into grey.
    for (const CatalogImage& image : images) {
        // These three are made when a point first needs them, so an image that shows no point is
        // never opened.
        Ref<IRasterDataset> dataset;
        std::shared_ptr<const PixelSource> picture;
        SensorView view;
        for (Place& place : places) {
            if (!containsPoint(image.footprint, {place.ground.x, place.ground.y})) continue;
            if (status.IsCancelled()) fail(E_ABORT);
            if (!dataset) {
                dataset = image.dataset();
                // The image can't be opened for the other points either. Its step of the progress
                // is still counted.
                if (!dataset) break;
                view = SensorView(dataset.get(), map);
            }
            const Coord pixel = view.pixelAt(place.ground);
            const double column = std::floor(pixel.x + 0.5), row = std::floor(pixel.y + 0.5);
            // Written so that NaN fails the test as well, which must happen before the conversion
            // to integers.
            if (!(column >= 0 && row >= 0 && column < view.columns() && row < view.rows())) continue;
            // Chips have an odd side, with the point in the middle: a size of 100 gives 101
            // pixels. Near an edge they are cut: around column 10, columns -40 to 60 become 0 to
            // 60, and the point is no longer in the middle.
            const auto half = size / 2;
            const CellWindow chip = CellWindow{static_cast<int64_t>(column) - half, static_cast<int64_t>(row) - half,
                                               int64_t{2} * half + 1, int64_t{2} * half + 1}
                                        .intersection({0, 0, view.columns(), view.rows()});
            if (!picture) picture = pictureOf(dataset);
            // The name holds the chip's first row and column after the cut. Adding them to a place
            // in the chip gives the place in the image.
            writeChip(folder + "/img_" + numberText(place.id) + "_" + numberText(image.id) + "_" +
                          numberText(chip.row) + "_" + numberText(chip.column) + ".jpg",
                      *picture, chip);
            // Taken from the exact place, not from the rounded pixel.
            const Coord coords = view.imageCoords(pixel);
            place.records.insert(place.records.end(), {double(place.id), double(image.id), coords.x, coords.y});
        }
        status.FireSteps();
    }
    std::vector<double> records;
    for (const Place& place : places) records.insert(records.end(), place.records.begin(), place.records.end());
    return records;
}

}  // namespace vexa
