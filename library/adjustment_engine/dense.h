// Dense matrices by columns, in the two steps that factorizations are made of. Each number is summed in one order, whatever the
// processor's vectors hold and however the work is shared out.
#pragma once

#include "platform/raster_core/vectorized.h"

namespace vexa::dense {

// A matrix in memory, whose next row and next column lie so many numbers further.
struct View {
    const double* at;
    ptrdiff_t row, column;
    View from(ptrdiff_t r, ptrdiff_t c) const { return {at + r * row + c * column, row, column}; }
    View turned() const { return {at, column, row}; }
};

// Takes a * b from c, whose columns lie `stride` apart. a has so many rows, b so many columns; `inner` is what they share.
void subtractProduct(double* c, ptrdiff_t stride, View a, View b, ptrdiff_t rows, ptrdiff_t columns, ptrdiff_t inner,
                     size_t bytesPerVector = vectorBytes());

// Factorizes the upper square of a few columns into L * L', and leaves L there. An unknown whose pivot isn't above its limit is held
// where it is: its column gets a pivot beside which all else is nothing.
void factorize(double* c, ptrdiff_t stride, ptrdiff_t columns, const double* limits);

// Makes c * inverse(L') of these rows, L being the factor of as many columns.
void divide(double* c, ptrdiff_t stride, ptrdiff_t rows, ptrdiff_t columns, const double* factor,
            ptrdiff_t factorStride);

}  // namespace vexa::dense
