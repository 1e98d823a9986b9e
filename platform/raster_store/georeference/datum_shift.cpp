/*
 * Converts references between a form with the seven parameters to WGS 84 and one without them.
 * Both directions rest on usualShift, which finds the parameters for a datum near the raster's
 * upper left corner. withDatumShift adds them, and withoutUsualShift removes them only if they
 * equal what usualShift gives for the same place, so a file with unusual parameters keeps them.
 */
#include "platform/raster_store/georeference/datum_shift.h"

#include "platform/geometry/proj_context.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape.h"
#include "platform/raster_store/raster_describe.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

using Shift = std::array<double, 7>;

// An absolute tolerance for all seven numbers, because files and databases round them differently.
bool areSame(const Shift& a, const Shift& b) {
    return std::ranges::equal(a, b, [](double x, double y) { return std::abs(x - y) < 1e-5; });
}

std::optional<Shift> usualShift(const SpatialReference& reference, const PlaceNumbers& place) {
    const SpatialReference globe = SpatialReference::fromCode(4326);
    Box2 area;
    try {
        // Only the upper left corner is converted, to an area without extent. Without a place, or
        // if the corner isn't finite, the area keeps its initial state.
        if (const Coord corner =
                place ? Projection(reference, globe).apply(Coord{(*place)[0], (*place)[3]}) : Coord{NAN, NAN};
            std::isfinite(corner.x))
            area = {corner.x, corner.y, corner.x, corner.y};
    } catch (const Failure&) {
        return std::nullopt;  // there is no transformation
    }
    Shift shift;
    // The first operation that can be expressed by seven parameters wins, so the order of the
    // operations decides. Others, such as grid shifts, are passed over without an error message.
    for (const PjPtr& operation : operationsBetween(reference.geographic(), globe, area))
        if (proj_coordoperation_get_towgs84_values(projContext(), operation.get(), shift.data(), shift.size(), false))
            return shift;
    OGRSpatialReference guessed = gdalReferenceOf(reference);  // for datums whose prime meridian isn't Greenwich
    if (guessed.AddGuessedTOWGS84() == OGRERR_NONE && guessed.GetTOWGS84(shift.data(), 7) == OGRERR_NONE) return shift;
    return std::nullopt;
}

// The code of the heights in a reference with parameters of its datum; 0 if they are unknown.
int32_t heightsOf(const OGRSpatialReference& told) {
    const SpatialReference bound = referenceOf(&told);
    // A reference with parameters is a bound one in PROJ, and its source is the same reference
    // without them. The heights are read from that.
    const PjPtr whole(bound.isKnown() ? proj_get_source_crs(projContext(), bound.handle()) : nullptr);
    const char* const text = whole ? proj_as_wkt(projContext(), whole.get(), PJ_WKT2_2019, nullptr) : nullptr;
    OGRSpatialReference plain;
    return text && plain.importFromWkt(text) == OGRERR_NONE ? referenceOf(&plain).verticalCode() : 0;
}

}  // namespace

SpatialReference withDatumShift(const SpatialReference& reference, const PlaceNumbers& place) {
    // The reference comes back unchanged if no parameters are found or GDAL refuses them.
    const std::optional<Shift> shift = usualShift(reference, place);
    if (!shift) return reference;
    OGRSpatialReference shifted = gdalReferenceOf(reference);
    const auto& [x, y, z, aroundX, aroundY, aroundZ, scale] = *shift;
    return shifted.SetTOWGS84(x, y, z, aroundX, aroundY, aroundZ, scale) == OGRERR_NONE ? referenceOf(&shifted)
                                                                                        : reference;
}

SpatialReference withoutUsualShift(const OGRSpatialReference& reference, const PlaceNumbers& place) {
    if (reference.IsCompound()) {  // GDAL strips the parameters only where no heights stand beside them
        OGRSpatialReference map(reference);
        const int32_t heights = heightsOf(reference);
        // Map and heights are treated apart and joined again. The second call gets a reference
        // that is no longer compound, so it goes no deeper.
        if (heights > 0 && map.StripVertical() == OGRERR_NONE)
            return withoutUsualShift(map, place).withVertical(heights);
    }
    Shift shift{};
    OGRSpatialReference plain(reference);
    if (reference.GetTOWGS84(shift.data(), 7) != OGRERR_NONE || !plain.StripTOWGS84IfKnownDatum())
        return referenceOf(&reference);
    const SpatialReference known = referenceOf(&plain);
    if (areSame(shift, {})) return known;  // zeros mean that the parameters were unknown
    // Computed from the stripped reference, so that the file's own numbers can't influence what
    // they are compared with.
    const std::optional<Shift> usual = usualShift(known, place);
    return usual && areSame(shift, *usual) ? known : referenceOf(&reference);
}

}  // namespace vexa
