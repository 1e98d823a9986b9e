// The images of a catalog as a plan of pairs needs them, with the names by which commands open them.
#pragma once

#include "platform/com/variant.h"
#include "registration/base/catalog_images.h"
#include "registration/tie_points/flight.h"

namespace vexa {

// Of generators that survey catalogs: images that take no part, as none of their commands can tell.
struct ILeftOut : IUnknown {
    static constexpr Guid iid{"5E0B9C1A-7D42-4F0E-9A63-1C8F2B7D4E95"};
    virtual HRESULT get_LeftOut(IPropertySet** images) = 0;
};

struct CatalogSurvey {
    std::vector<PlannedImage> images;
    std::map<int32_t, Variant> names;  // of their datasets
    Ref<IPropertySet> refused;         // why images can't be opened, by their ids; null when all can be

    // Raises E_CANCELLED when somebody wants to stop.
    static CatalogSurvey of(const CatalogImages& catalog, ITrackCancel* cancel = nullptr);
};

}  // namespace vexa
