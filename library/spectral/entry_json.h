// Reads and writes the samples and sensors in a spectral library's JSON document. A missing member, or one of the wrong
// type, raises E_FAIL. Values that JSON can't represent are written as text, such as "nan"; null is read as
// not-a-number.
#pragma once

#include "platform/core/json.h"
#include "spectral/spectrum.h"

namespace vexa {

// `characteristics` tells whether to write the characteristics, too. The library's own files omit them.
void writeEntry(Json& target, const Spectrum& spectrum, bool characteristics);
void writeEntry(Json& target, const BandSet& bands, bool characteristics);
void readEntry(const Json& source, Spectrum& spectrum);
void readEntry(const Json& source, BandSet& bands);

}  // namespace vexa
