// Reads ENVI spectral libraries. The spectra are stored one after the other in a binary file, and a text header beside
// it ("x.hdr" or "x.sli.hdr" for "x.sli") describes their format. Ambiguous or unsupported headers raise E_FAIL.
#pragma once

#include "spectral/spectrum.h"

namespace vexa {

struct EnviLibrary {
    std::vector<double> wavelengths;
    int32_t units = Micrometers;
    struct Named {
        std::string name;
        std::vector<double> values;
    };
    std::vector<Named> spectra;
};
EnviLibrary readEnviLibrary(const std::string& path);

}  // namespace vexa
