// The codes of pixel types, as interfaces and stored forms carry them.
#pragma once

#include <vexa/types.h>

namespace vexa {

// Codes 0 to 22 name one element type each. A code above 64 is a pixel of several elements: their count begins at bit
// 8, their type is the low byte (0x0309: three 32-bit floats).
using rstPixelType = int32_t;

enum : rstPixelType {
    PT_U1 = 0,  // PT_U1, PT_U2, PT_U4: unsigned 1, 2 and 4 bits, but each pixel takes a whole byte
    PT_U2 = 1,
    PT_U4 = 2,
    PT_U8 = 3,  // the default
    PT_S8 = 4,
    PT_U16 = 5,
    PT_S16 = 6,
    PT_U32 = 7,
    PT_S32 = 8,
    PT_F32 = 9,
    PT_F64 = 10,
    PT_CF32 = 11,  // complex: the real part, then the imaginary one
    PT_CF64 = 12,
    PT_CS16 = 13,
    PT_CS32 = 14,
    PT_BYTES_FIRST = 15,  // opaque pixels of 8, 10, 12, 16, 20, 24, 32 and 36 bytes, copied and never interpreted
    PT_BYTES_LAST = 22,
};

}  // namespace vexa
