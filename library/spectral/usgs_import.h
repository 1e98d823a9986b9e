// Reads folders of the USGS Spectral Library Version 7, with a file for each spectrum and each band set. Files with
// other names and unreadable files are skipped.
#pragma once

#include "spectral/spectrum.h"

namespace vexa {

struct UsgsFolder {
    std::vector<BandSet> bandSets;
    std::vector<Spectrum> spectra;
};
// Reads the folder recursively. For the folder of a single chapter, band sets in the parent folder are read, too.
// `values` tells whether to read the numbers in the files. Raises E_FAIL if a folder can't be listed.
UsgsFolder readUsgsFolder(const std::string& folder, bool values);

// A key that is equal for a spectrum and the band set that it was measured with; empty if unknown.
std::string originOf(const SpectralEntry& entry);

}  // namespace vexa
