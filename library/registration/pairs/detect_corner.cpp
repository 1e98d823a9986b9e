// Finds the corner near a place that somebody has pointed at.
#include "matching/corners.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/raster_input.h"
#include "registration/pairs/operations.h"

#include <algorithm>
#include <bit>

namespace vexa {

Ref<IImageFeaturePoint> detectCorner(const Job& job, IUnknown* image, IPoint* location) {
    if (!image || !location) fail(E_INVALIDARG, "A raster and a place in it are needed.");
    const Args args = job.args();
    const double sigma = args.number("Sigma", 1.0), k = args.number("K", 0.04),
                 threshold = args.number("CornerThreshold", 1200.0);
    const int32_t side = args.number("SearchWndSize", 7);
    // The comparisons are written so that NaN fails them as well, which "sigma < 0" and the like
    // would let through.
    if (!(sigma >= 0 && sigma < 100 && k >= 0 && threshold >= 0) || side < 1 || side > 4096)
        fail(E_INVALIDARG, "A setting of the search for corners makes no sense.");
    const SourceBands shownBands = shownPixels(Variant(Ref(image)));
    const auto shape = shownBands.source->shape();
    // The place is first brought into the raster's reference, then converted to columns and rows,
    // which may be fractions.
    const Coord cells = shape->grid.cellsAt(shapeIn(queryAs<IGeometry>(location).get(), shape->reference).points.at(0));
    // Only corners in the middle square count. The window is larger, as the outermost pixels of the square need
    // neighbours.
    const int32_t edge = 2 + std::max(static_cast<int32_t>(std::ceil(3 * sigma)), 1), whole = side + 2 * edge;
    // Centres the window on the pixel pointed at. With the defaults, edge is 2 + 3 = 5 and whole
    // is 7 + 10 = 17, so the window starts 8 pixels before that pixel, and the searched columns 5
    // to 11 reach 3 pixels to either side of it.
    const CellWindow window{static_cast<int64_t>(std::floor(cells.x)) - whole / 2,
                            static_cast<int64_t>(std::floor(cells.y)) - whole / 2, whole, whole};
    const std::vector<Corner> corners =
        findCorners(cornerResponse(readGray(*shownBands.source, shownBands.firstBand, window), {sigma, k}), threshold);
    const auto isSearched = [&](int32_t at) { return at >= edge && at < edge + side; };
    // Takes the first match in the order in which findCorners lists them. Null is returned if none
    // lies in the middle square.
    const auto corner =
        std::ranges::find_if(corners, [&](const Corner& one) { return isSearched(one.column) && isSearched(one.row); });
    if (corner == corners.end()) return nullptr;
    const auto point = create<IImageFeaturePoint>(classes::ImageFeaturePoint);
    // The signature is the corner's response as its eight raw bytes, in the byte order of the
    // machine.
    const auto bytes = std::bit_cast<std::array<uint8_t, 8>>(corner->response);
    check(
        point->putref_Location(newPoint(shape->grid.centreOf(window.column + corner->column, window.row + corner->row),
                                        newReference(shape->reference).get())
                                   .get()));
    check(point->put_Signature(Variant(SafeArray::of(std::span<const uint8_t>(bytes)))));
    return point;
}

}  // namespace vexa
