// Folders of the USGS Spectral Library Version 7: a file for each spectrum, and one for each band set. Files that aren't
// named like the library's, or can't be read, are passed over.
#pragma once

#include "spectral/spectrum.h"

namespace vexa {

struct UsgsFolder {
    std::vector<BandSet> bandSets;
    std::vector<Spectrum> spectra;
};
// The folder with all below it, and of a chapter's folder the band sets beside it too. `values`: also the files'
// numbers. Raises E_FAIL when a folder can't be listed.
UsgsFolder readUsgsFolder(const std::string& folder, bool values);

// The same text for a spectrum and the band set that it was measured on; empty when the entry doesn't tell.
std::string originOf(const SpectralEntry& entry);

}  // namespace vexa
