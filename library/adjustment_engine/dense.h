// The steps of a blocked Cholesky factorization, for dense matrices that are stored by columns. Each number is summed
// in one order, so that results depend neither on the processor's vectors nor on how the work is shared out.
#pragma once

#include "platform/raster_core/vectorized.h"

namespace vexa::dense {

// A matrix in memory. `row` and `column` tell how many numbers further the next row and the next column lie.
struct View {
    const double* data;
    ptrdiff_t row, column;
    View viewFrom(ptrdiff_t r, ptrdiff_t c) const { return {data + r * row + c * column, row, column}; }
    View transposed() const { return {data, column, row}; }
};

// Subtracts a * b from c, whose columns lie `stride` numbers apart. a has `rows` rows, b has `columns` columns, and
// `inner` is the dimension that they share.
void subtractProduct(double* c, ptrdiff_t stride, View a, View b, ptrdiff_t rows, ptrdiff_t columns, ptrdiff_t inner,
                     size_t bytesPerVector = vectorBytes());

// Cholesky factorization of the upper square of these columns into L * L', which leaves L there. An unknown whose pivot
// isn't above its limit keeps its value: it gets a pivot so large that nothing moves it.
void factorize(double* c, ptrdiff_t stride, ptrdiff_t columns, const double* limits);

// Replaces these rows of c by c * inverse(L'). L is the factor of as many columns.
void divide(double* c, ptrdiff_t stride, ptrdiff_t rows, ptrdiff_t columns, const double* factor,
            ptrdiff_t factorStride);

}  // namespace vexa::dense
