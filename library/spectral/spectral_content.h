// What a library of spectra holds, and all that is done to it as a whole. What fails half way leaves it as good for nothing:
// work on a copy.
#pragma once

#include <vexa/spectral.h>

#include "platform/core/json.h"
#include "spectral/band_resampler.h"

namespace vexa {

struct SpectralContent {
    struct Sample {
        Ref<ISpectralSample> object;
        bool withoutContinuum = false;  // it was removed here
    };
    std::string source, version;
    int32_t type = OwnSpectralLibrary;
    std::vector<Ref<ISpectralSensor>> sensors;
    std::vector<Sample> samples;
};

void addFolder(SpectralContent& library, const std::string& folder, bool values);  // of USGS records
void addEnviLibrary(SpectralContent& library, const std::string& path);
void addDocument(SpectralContent& library, const Json& document);
void writeDocument(Json& document, const SpectralContent& library, IPropertySet* options);

// All samples to these bands, which become those of the only sensor.
void resample(SpectralContent& library, const BandLimits& limits, int32_t units, const Guid& id, std::string name,
              int32_t method);
void removeContinua(SpectralContent& library);

}  // namespace vexa
