/*
 * Does the arithmetic of a blocked Cholesky factorization on columns of doubles, where row i of
 * column j is c[j * stride + i]. For a block of columns, factorize() turns the square on the
 * diagonal into L, divide() then solves the rows below with that L, and subtractProduct() takes
 * products of finished rows from later columns. The product goes through blocks, packed copies and
 * small tiles. The three functions work in place and keep no state between calls.
 */
#include "adjustment_engine/dense.h"

#include <algorithm>
#include <cmath>

namespace vexa::dense {
namespace {

// A matrix product in blocks, with packed operands (Goto and van de Geijn 2008). The blocks are small enough for the
// cache.
constexpr ptrdiff_t mostRows = 96, mostColumns = 48, mostInner = 192;

// A few rows by a few columns of the product, whose sums stay in registers.
template<size_t bytes> struct Tile {
    // With 64 bytes a tile has 16 rows and 12 columns, with 32 it has 8 and 6, with 16 it has 4
    // and 6. mostRows and mostColumns must stay multiples of these: pack() fills up the last tile
    // and would otherwise write past its buffer.
    static constexpr ptrdiff_t lanes = bytes / sizeof(double), rows = 2 * lanes, columns = bytes == 64 ? 12 : 6;
    using Vector = typename VectorOf<double, bytes>::type;

    // Subtracts a * b from c. At each of `inner` steps a holds `rows` numbers, and b `columns`.
    static void subtract(double* c, ptrdiff_t stride, const double* a, const double* b, ptrdiff_t inner,
                         ptrdiff_t height, ptrdiff_t width) {
        Vector upper[columns]{}, lower[columns]{};
        for (ptrdiff_t k = 0; k < inner; ++k) {
            const Vector up = *reinterpret_cast<const Vector*>(a + k * rows),
                         low = *reinterpret_cast<const Vector*>(a + k * rows + lanes);
#pragma GCC unroll 12
            for (ptrdiff_t j = 0; j < columns; ++j) {
                const double by = b[k * columns + j];
                upper[j] += up * by;
                lower[j] += low * by;
            }
        }
        // At the edges the sums also cover padding, so the loops further down write just the rows
        // and columns that c really has.
        if (height == rows && width == columns) {
#pragma GCC unroll 12
            for (ptrdiff_t j = 0; j < columns; ++j) {
                *reinterpret_cast<Vector*>(c + j * stride) -= upper[j];
                *reinterpret_cast<Vector*>(c + j * stride + lanes) -= lower[j];
            }
            return;
        }
        for (ptrdiff_t j = 0; j < width; ++j)
            for (ptrdiff_t i = 0; i < height; ++i) c[j * stride + i] -= i < lanes ? upper[j][i] : lower[j][i - lanes];
    }

    // Copies a matrix into the order in which tiles read it, with zeros beyond its end.
    template<ptrdiff_t size> static void pack(double* to, View from, ptrdiff_t count, ptrdiff_t inner) {
        // The `size` numbers of one step k lie side by side. The strip from `first` thus begins at
        // first * inner, where subtractAll() looks for it.
        for (ptrdiff_t first = 0; first < count; first += size)
            for (ptrdiff_t k = 0; k < inner; ++k)
                for (ptrdiff_t i = first; i < first + size; ++i)
                    *to++ = i < count ? from.data[i * from.row + k * from.column] : 0;
    }

    static void subtractAll(double* c, ptrdiff_t stride, View a, View b, ptrdiff_t height, ptrdiff_t width,
                            ptrdiff_t inner) {
        alignas(64) double left[mostRows * mostInner], right[mostColumns * mostInner];
        pack<rows>(left, a, height, inner);
        pack<columns>(right, b.transposed(), width, inner);
        for (ptrdiff_t j = 0; j < width; j += columns)
            for (ptrdiff_t i = 0; i < height; i += rows)
                subtract(c + j * stride + i, stride, left + i * inner, right + j * inner, inner,
                         std::min(rows, height - i), std::min(columns, width - j));
    }
};

template<size_t bytes>
void subtractWith(double* c, ptrdiff_t stride, View a, View b, ptrdiff_t rows, ptrdiff_t columns, ptrdiff_t inner) {
    for (ptrdiff_t i = 0; i < rows; i += mostRows)
        for (ptrdiff_t j = 0; j < columns; j += mostColumns)
            for (ptrdiff_t k = 0; k < inner; k += mostInner) {
                // With inner = 400 the depths are 192, 192 and 16, whatever the vector size. Each
                // depth is summed from zero before it is subtracted from c, so another mostInner
                // would round differently.
                const ptrdiff_t height = std::min(mostRows, rows - i), width = std::min(mostColumns, columns - j),
                                depth = std::min(mostInner, inner - k);
                vectorized([=] {
                    Tile<bytes>::subtractAll(c + j * stride + i, stride, a.viewFrom(i, k), b.viewFrom(k, j), height,
                                             width, depth);
                });
            }
}

}  // namespace

void subtractProduct(double* c, ptrdiff_t stride, View a, View b, ptrdiff_t rows, ptrdiff_t columns, ptrdiff_t inner,
                     size_t bytes) {
    (bytes == 64   ? subtractWith<64>
     : bytes == 32 ? subtractWith<32>
                   : subtractWith<16>)(c, stride, a, b, rows, columns, inner);
}

void factorize(double* c, ptrdiff_t stride, ptrdiff_t columns, const double* limits) {
    vectorized([=] {
        for (ptrdiff_t j = 0; j < columns; ++j) {
            double* const targetColumn = c + j * stride;
            // Takes off the effect of the finished columns to the left. Rows above the diagonal
            // are neither read nor changed.
            for (ptrdiff_t k = 0; k < j; ++k) {
                const double by = c[k * stride + j];
                for (ptrdiff_t i = j; i < columns; ++i) targetColumn[i] -= by * c[k * stride + i];
            }
            // A 9 above its limit gives the pivot 3, and a 6 below it becomes 2. With 1e100 that 6
            // becomes 6e-100 and hardly affects later columns. NaN fails the comparison too.
            // Limits mustn't be negative, or the root could be NaN.
            const double pivot = targetColumn[j] > limits[j] ? std::sqrt(targetColumn[j]) : 1e100;
            targetColumn[j] = pivot;
            for (ptrdiff_t i = j + 1; i < columns; ++i) targetColumn[i] /= pivot;
        }
    });
}

void divide(double* c, ptrdiff_t stride, ptrdiff_t rows, ptrdiff_t columns, const double* factor,
            ptrdiff_t factorStride) {
    constexpr ptrdiff_t strip = 32;
    for (ptrdiff_t first = 0; first < rows; first += strip)
        vectorized([=] {
            const ptrdiff_t height = std::min(strip, rows - first);
            double* const rowsHere = c + first;
            double sums[strip];
            // Solves x * L' = c from left to right: x[j] = (c[j] - the sum of x[k] * L[j][k] for k
            // < j) / L[j][j]. Rows don't depend on each other, hence the strips.
            for (ptrdiff_t j = 0; j < columns; ++j) {
                double* const targetColumn = rowsHere + j * stride;
                const double pivot = factor[j * factorStride + j];
                // Both branches calculate in the same order, so a row's result doesn't depend on
                // the strip it falls into. Of 70 rows, the last 6 take the second branch.
                if (height == strip) {
                    for (ptrdiff_t i = 0; i < strip; ++i) sums[i] = targetColumn[i];
                    for (ptrdiff_t k = 0; k < j; ++k) {
                        const double by = factor[k * factorStride + j];
                        const double* const other = rowsHere + k * stride;
                        for (ptrdiff_t i = 0; i < strip; ++i) sums[i] -= by * other[i];
                    }
                    for (ptrdiff_t i = 0; i < strip; ++i) targetColumn[i] = sums[i] / pivot;
                } else {
                    for (ptrdiff_t k = 0; k < j; ++k) {
                        const double by = factor[k * factorStride + j];
                        for (ptrdiff_t i = 0; i < height; ++i) targetColumn[i] -= by * rowsHere[k * stride + i];
                    }
                    for (ptrdiff_t i = 0; i < height; ++i) targetColumn[i] /= pivot;
                }
            }
        });
}

}  // namespace vexa::dense
