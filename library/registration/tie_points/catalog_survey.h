// The images of a catalog as a plan of pairs needs them, with the names by which commands open them.
#pragma once

#include "platform/com/variant.h"
#include "registration/base/catalog_images.h"
#include "registration/tie_points/flight.h"

namespace vexa {

struct CatalogSurvey {
    std::vector<PlannedImage> images;
    std::map<int32_t, Variant> names;  // of their datasets
    struct Refusal {
        int32_t id;
        std::string reason;
    };
    std::vector<Refusal> refused;  // can't be opened

    // Raises E_CANCELLED when somebody wants to stop.
    static CatalogSurvey of(const CatalogImages& catalog, ITrackCancel* cancel = nullptr);
};

}  // namespace vexa
