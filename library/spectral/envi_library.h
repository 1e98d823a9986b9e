// ENVI spectral libraries: a file of raw numbers, one spectrum after the other, and a text beside it ("x.hdr" or
// "x.sli.hdr" for "x.sli") that says what they are. What can't be read for certain raises E_FAIL.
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
