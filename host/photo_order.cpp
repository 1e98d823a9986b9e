/*
 * Moves images up or down in a mosaic dataset by writing one tiny value into the MinPS of some
 * rows of its catalog, chosen by the angles in the solution table. Each sorting first sets earlier
 * tiny values back to 0, since it changes only rows whose MinPS is 0. Both public functions end in
 * the same update, which takes a condition and a value.
 */
#include "host/photo_order.h"

#include "host/rows.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <string>

namespace host {
namespace {

constexpr auto doing = "sorting the photos";

void setOrder(const RegistrationTables& tables, const std::string& images, double value) {
    const Ref<IFeatureClass>& catalog = tables.catalog();
    int32_t field = -1;
    Ref<IRow> changes;
    Value place(value);
    check(catalog->FindField(Bstr("MinPS"), &field), doing);
    check(catalog->CreateRowBuffer(changes.out()), doing);
    check(changes->put_Value(field, place.v), doing);
    check(catalog->UpdateSearchedRows(where(images).get(), changes.get()), doing);
}

}  // namespace

// The limit of 1e-9 catches the values of 1e-12 of either sign that the sorting writes, but spares
// larger ones that users set.
void restorePhotoOrder(const RegistrationTables& tables) { setOrder(tables, "MinPS <> 0 AND abs(MinPS) < 1e-9", 0); }

void layObliquePhotosBelow(const RegistrationTables& tables) {
    restorePhotoOrder(tables);
    std::string obliquePhotos;
    int64_t firstVertical = std::numeric_limits<int64_t>::max(), lastVertical = 0;
    eachRow(tables.find(RegistrationTables::solution).get(), "RMS < " + std::to_string(noPlaceRMS),
            std::array{"ImageID", "ObliquenessAngle"}, [&](int64_t, const auto& photo) {
                constexpr double mostOfVertical = 25;  // degrees
                const int64_t id = std::llround(photo[0]);
                if (photo[1] > mostOfVertical)
                    obliquePhotos += (obliquePhotos.empty() ? "" : ", ") + std::to_string(id);
                else firstVertical = std::min(firstVertical, id), lastVertical = std::max(lastVertical, id);
            });
    // Without photos of both kinds there is nothing to sort. A lastVertical of 0 means that no
    // vertical photo was found.
    if (obliquePhotos.empty() || lastVertical == 0) return;

    Ref<IMosaicDefinition> definition;
    VARIANT_BOOL isAscending = VARIANT_TRUE;
    rstMosaicOperatorType shown = MosaicFirst;
    check(tables.mosaic()->get_Definition(definition.out()), doing);
    check(definition->get_Ascending(&isAscending), doing);
    check(definition->get_MosaicOperatorType(&shown), doing);
    // The first images lie on top, or at the bottom if the mosaic dataset shows the last one. Images that lay above or below
    // all photos, such as a map or a satellite image, stay there.
    const std::string isOblique = "OBJECTID IN (" + obliquePhotos + ")",
                      firstOnes = shown == MosaicLast
                                      ? "(OBJECTID < " + std::to_string(firstVertical) + " OR " + isOblique + ")"
                                      : "OBJECTID <= " + std::to_string(lastVertical) + " AND NOT " + isOblique;
    // Say photos 3, 4 and 6 are vertical and 5 is oblique. Normally 1 to 4 and 6 come first and
    // lie above 5; if the last image is shown, 1, 2 and 5 come first and lie at the bottom.
    constexpr double first = -1e-12;
    // A value below 0 comes first in ascending order, one above 0 in descending order. Rows with a
    // MinPS of their own are left alone.
    setOrder(tables, "MinPS = 0 AND " + firstOnes, isAscending != VARIANT_FALSE ? first : -first);
}

}  // namespace host
