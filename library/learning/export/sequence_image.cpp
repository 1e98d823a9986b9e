/*
 * Narrows the area of an image step by step, by intersecting it with each extent that applies, and
 * then lays a grid of cells over what remains. The grid starts at a whole number of cells from the
 * image's upper left corner, so grids of different parts fit together. If nothing remains, the
 * cells stay empty.
 */
#include "learning/export/sequence_image.h"

#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

#include <cmath>
#include <tuple>

namespace vexa {

SequenceImage::SequenceImage(const Args& args, const ChipOptions& options, IRaster* image,
                             const std::vector<Ref<IRaster>>& others)
    : wholeImage(image, options.inImageSpace) {
    area = wholeImage.cells.extent();
    double width = wholeImage.cells.cellWidth, height = wholeImage.cells.cellHeight;
    if (const auto size = args.object<IPnt>("EnvCellsize")) std::tie(width, height) = coordsOf(size.get());
    // Written as a negation so that NaN is refused too.
    if (!(width > 0 && height > 0)) fail(E_INVALIDARG, "\"EnvCellsize\" is no size of cells.");
    if (!options.inImageSpace) {
        const auto keep = [&](const Ref<IEnvelope>& wanted, double x = 0, double y = 0) {
            // The box is converted to the image's coordinates first, so x and y are in the unit of
            // the image. A missing extent limits nothing.
            if (wanted) area = area.intersection(boxIn(wanted.get(), wholeImage.reference.get()).grown(x, y));
        };
        keep(args.object<IEnvelope>("EnvExtent"));
        const auto features = args.object<IEnvelope>("ClassDataExtent");
        if (features && !options.areCentred() && options.areLabelled && !options.withoutFeatures) {
            // The buffer has the unit of the features, which may be another one than that of the image.
            const double buffer = args.number("BufferRadius", 0.0);
            Ref<ISpatialReference> own;
            check(features->get_SpatialReference(own.out()));
            // Leaves room for one whole chip on each side: 256 pixels of 0.5 units add 128 units.
            keep(newEnvelope(boxOf(features.get()).grown(buffer, buffer), own.get()), options.width * width,
                 options.height * height);
        }
        for (const Ref<IRaster>& other : others) {
            Ref<IEnvelope> extent;
            if (other) check(other.query<IRasterProps>()->get_Extent(extent.out())), keep(extent);
        }
    }
    if (!(area.width() > 0 && area.height() > 0)) return;
    // The small addend keeps a quotient like 2.999999999, which is 3 but for rounding, from
    // falling to 2.
    const auto snapped = [](double distance, double cell) { return std::floor(distance / cell + 1e-8) * cell; };
    // With centred chips the area only selects features, while the grid covers the whole image, as
    // chips may reach beyond the area.
    const Box2 all = wholeImage.cells.extent(), cut = options.areCentred() ? all : area;
    const double left = all.xMin + snapped(cut.xMin - all.xMin, width),
                 top = all.yMax - snapped(all.yMax - cut.yMax, height);
    // A rest of at least about 0.2 cells gets a cell of its own: 10.3 gives 11, but 10.1 gives 10.
    const auto count = [](double length, double cell) { return static_cast<int32_t>(length / cell + 0.8); };
    cells = {left, top, width, height, count(cut.xMax - left, width), count(top - cut.yMin, height)};
    if (cells.columns < 1 || cells.rows < 1) cells = {};
}

}  // namespace vexa
