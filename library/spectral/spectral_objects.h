// Converts between plain values and sample or sensor objects, including those that hosts implement.
#pragma once

#include <vexa/ref.h>

#include "spectral/spectrum.h"

namespace vexa {

Ref<ISpectralSample> newSample(Spectrum value);
Ref<ISpectralSensor> newSensor(BandSet value);
Spectrum valueOf(ISpectralSample* sample);
BandSet valueOf(ISpectralSensor* sensor);

template<class Entry> Guid idOf(Entry* entry) {  // all zeros if it has none
    Guid id;
    return entry->get_Id(&id) == 0 ? id : Guid();
}

}  // namespace vexa
