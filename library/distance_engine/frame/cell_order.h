#pragma once
// The order in which the planes of a block store its cells: row by row in memory, but in squares of 16 x 16 cells where
// scratch files are used.
//
// Each step of a front needs the cells around one of its cells, and the next step is somewhere else along the front. A
// page of a scratch file has a part of a single row, or a square. Fronts that cross thousands of rows need several times
// fewer squares, so these stay in memory while steps return to them, and the disk isn't read for every step. In memory,
// rows are a fifth faster.
//
// The indices of cells don't depend on it: they run row by row in both orders. So results are the same.

#include <bit>
#include <cstdint>
#include <optional>

namespace vexa::fmm {

// Index of a cell in its block. Indices rise in reading order.
using CellIndex = std::int64_t;

// Position of a cell in each plane of its block.
enum class CellPlace : std::int64_t {};

class CellOrder {
public:
    struct Rows {
        CellPlace operator()(CellIndex cell) const { return CellPlace{cell}; }
    };
    struct Squares {
        int rowBits;  // a row has 2^rowBits indices, more than it has cells
        std::int64_t squaresInRow;

        CellPlace operator()(CellIndex cell) const {
            const CellIndex row = cell >> rowBits, column = cell & ((CellIndex{1} << rowBits) - 1);
            return CellPlace{((row >> 4) * squaresInRow + (column >> 4)) << 8 | (row & 15) << 4 | (column & 15)};
        }
    };

    static CellOrder inSquares(std::int64_t width) {
        CellOrder order;
        order.squares_ = {static_cast<int>(std::bit_width(static_cast<std::uint64_t>(width))), (width + 15) / 16};
        return order;
    }
    // Offset from the index of a cell to that of the cell below.
    CellIndex strideFor(std::int64_t width) const { return squares_ ? CellIndex{1} << squares_->rowBits : width; }
    // Number of places for whole rows with so many indices.
    std::int64_t placesFor(CellIndex indices) const {
        return squares_ ? ((indices >> squares_->rowBits) + 15) / 16 * squares_->squaresInRow * 256 : indices;
    }

    CellPlace placeOf(CellIndex cell) const { return squares_ ? (*squares_)(cell) : Rows{}(cell); }
    // Calls `use` with a function that returns the places of cells. Loops that look at many cells get it as `placeOf`:
    // they would be slower if they asked for the order at each of them.
    template<class Use> void choose(Use use) const {
        if (squares_) use(*squares_);
        else use(Rows{});
    }

private:
    std::optional<Squares> squares_;
};

}  // namespace vexa::fmm
