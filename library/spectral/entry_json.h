// Samples and sensors as they stand in a library's document. What is read has to be whole: a member that is missing or
// of another kind raises E_FAIL. Values that JSON has no number for are texts, "nan"; null is read as such a value.
#pragma once

#include "platform/core/json.h"
#include "spectral/spectrum.h"

namespace vexa {

// `characteristics`: whether they are written too. The library's own files leave them out.
void writeEntry(Json& target, const Spectrum& spectrum, bool characteristics);
void writeEntry(Json& target, const BandSet& bands, bool characteristics);
void readEntry(const Json& source, Spectrum& spectrum);
void readEntry(const Json& source, BandSet& bands);

}  // namespace vexa
