// Reads files of the USGS Spectral Library Version 7. File names describe the content. A file has a title line
// ("splib07a Record=1234: Stone X1") and then one number per line: the values of a spectrum, or the wavelengths of a
// band set in micrometres. Missing parts in the name or file raise E_FAIL.
#pragma once

#include "spectral/spectrum.h"

namespace vexa {

// Fills in what the file name tells. The file doesn't have to exist.
void nameEntry(Spectrum& spectrum, const std::string& path);
void readEntryFile(Spectrum& spectrum, const std::string& path);

// Fills in the name, and also the number of wavelengths and their range, which are read from the file.
void nameEntry(BandSet& bands, const std::string& path);
void readEntryFile(BandSet& bands, const std::string& path);

}  // namespace vexa
