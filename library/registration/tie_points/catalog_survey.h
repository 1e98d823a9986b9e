// Gathers what a plan of pairs needs to know of a catalog's images, with the names by which commands open them.
#pragma once

#include "platform/com/variant.h"
#include "registration/base/catalog_images.h"
#include "registration/tie_points/flight.h"

namespace vexa {

// Generators of commands that survey a catalog have this interface. It returns the images that were left out, which no
// command can report.
struct ILeftOut : IUnknown {
    static constexpr Guid iid{"5E0B9C1A-7D42-4F0E-9A63-1C8F2B7D4E95"};
    virtual HRESULT get_LeftOut(IPropertySet** images) = 0;
};

struct CatalogSurvey {
    std::vector<PlannedImage> images;
    std::map<int32_t, Variant> names;  // of their datasets
    Ref<IPropertySet> reasonsByID;     // why images can't be opened, by their ids; null when all can be
    std::map<int32_t, double> places;  // the x of each image on the map
    SpatialReference map;

    // A plan may have moved images by a full turn of the earth, to have neighbours side by side. This moves a part of
    // an image back to where the map has its pixels.
    Box2 onMap(Box2 area, int32_t image) const;

    // Raises E_CANCELLED when the caller cancels.
    static CatalogSurvey of(const CatalogImages& catalog, ITrackCancel* cancel = nullptr);
};

}  // namespace vexa
