// Files of the USGS Spectral Library Version 7. Their names say what they hold; they begin with a title line
// ("splib07a Record=1234: Stone X1") and go on with one number a line: the values of a spectrum, or the wavelengths of
// a band set in micrometres. What a name or a file lacks raises E_FAIL.
#pragma once

#include "spectral/spectrum.h"

namespace vexa {

// By the file's name alone; the file needn't be there.
void nameEntry(Spectrum& spectrum, const std::string& path);
void readEntryFile(Spectrum& spectrum, const std::string& path);

// Also by the name, but the smallest and largest wavelength and their count come from the file.
void nameEntry(BandSet& bands, const std::string& path);
void readEntryFile(BandSet& bands, const std::string& path);

}  // namespace vexa
