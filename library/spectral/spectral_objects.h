// Samples and sensors between their objects, whoever made these, and plain values.
#pragma once

#include <vexa/ref.h>

#include "spectral/spectrum.h"

namespace vexa {

Ref<ISpectralSample> newSample(Spectrum value);
Ref<ISpectralSensor> newSensor(BandSet value);
Spectrum valueOf(ISpectralSample* sample);
BandSet valueOf(ISpectralSensor* sensor);

template<class Entry> Guid idOf(Entry* entry) {  // all zero when it has none to tell
    Guid id;
    return entry->get_Id(&id) == 0 ? id : Guid();
}

}  // namespace vexa
