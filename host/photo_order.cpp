#include "host/photo_order.h"

#include "host/rows.h"

namespace host {
namespace {

constexpr double belowOthers = 1e-12;

void setOrder(const RegistrationTables& tables, const std::string& images, double value) {
    constexpr auto doing = "sorting the photos";
    const Ref<IFeatureClass>& catalog = tables.catalog();
    int32_t field = -1;
    Ref<IRow> changes;
    Value place(value);
    check(catalog->FindField(Bstr("MinPS"), &field), doing);
    check(catalog->CreateRowBuffer(changes.out()), doing);
    check(changes->put_Value(field, place.v), doing);
    check(catalog->UpdateSearchedRows(where(images).get(), changes.get()), doing);
}

// The first image in the order lies on top, unless the mosaic dataset shows the last one or sorts them the other way round.
bool isLowestOnTop(const RegistrationTables& tables) {
    Ref<IMosaicDefinition> definition;
    VARIANT_BOOL isAscending = VARIANT_TRUE;
    rstMosaicOperatorType shown = MosaicFirst;
    check(tables.mosaic()->get_Definition(definition.out()), "reading the order of the images");
    check(definition->get_Ascending(&isAscending), "reading the order of the images");
    check(definition->get_MosaicOperatorType(&shown), "reading the order of the images");
    return (isAscending != VARIANT_FALSE) == (shown != MosaicLast);
}

}  // namespace

void restorePhotoOrder(const RegistrationTables& tables) { setOrder(tables, "MinPS <> 0 AND abs(MinPS) < 1e-9", 0); }

void layObliquePhotosBelow(const RegistrationTables& tables) {
    restorePhotoOrder(tables);
    std::string obliquePhotos;
    bool isAnyVertical = false;  // otherwise photos that are added later would lie above all that are here
    eachRow(tables.find(RegistrationTables::solution).get(), "RMS < " + std::to_string(noPlaceRMS),
            std::array{"ImageID", "ObliquenessAngle"}, [&](int64_t, const auto& photo) {
                constexpr double mostOfVertical = 25;  // degrees
                if (photo[1] > mostOfVertical) obliquePhotos += ", " + std::to_string(std::lround(photo[0]));
                else isAnyVertical = true;
            });
    if (!obliquePhotos.empty() && isAnyVertical)
        setOrder(tables, "MinPS = 0 AND OBJECTID IN (" + obliquePhotos.substr(2) + ")",
                 isLowestOnTop(tables) ? belowOthers : -belowOthers);
}

}  // namespace host
