// The content of a spectral library, and the operations on all of it. If an operation fails, the content is left in an
// undefined state, so work on a copy.
#pragma once

#include <vexa/spectral.h>

#include "platform/core/json.h"
#include "spectral/band_resampler.h"

namespace vexa {

struct SpectralContent {
    struct Sample {
        Ref<ISpectralSample> object;
        bool withoutContinuum = false;  // the continuum was removed by removeContinua
    };
    std::string source, version;
    int32_t type = OwnSpectralLibrary;
    std::vector<Ref<ISpectralSensor>> sensors;
    std::vector<Sample> samples;
};

void addFolder(SpectralContent& library, const std::string& folder, bool values);  // adds a folder of USGS records
void addEnviLibrary(SpectralContent& library, const std::string& path);
void addDocument(SpectralContent& library, const Json& document);
void writeDocument(Json& document, const SpectralContent& library, IPropertySet* options);

// Resamples all samples to these bands. The library then has a single sensor with them.
void resample(SpectralContent& library, const BandLimits& limits, int32_t units, const Guid& id, std::string name,
              int32_t method);
void removeContinua(SpectralContent& library);

}  // namespace vexa
