#pragma once
// The grid of the engine: boxes of cells, the eight directions of a move, and the two 64-bit words that store a cell's
// source and its location between runs.
// Columns grow eastwards and rows grow southwards; all angles are degrees clockwise from north.

#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

namespace vexa::fmm {

struct Position {
    int column = 0;
    int row = 0;
    bool operator==(const Position&) const = default;
};

struct Box {
    int column = 0;
    int row = 0;
    int width = 0;
    int height = 0;

    bool operator==(const Box&) const = default;
    int endColumn() const { return column + width; }
    int endRow() const { return row + height; }
    bool empty() const { return width <= 0 || height <= 0; }
    std::int64_t cells() const { return empty() ? 0 : std::int64_t{width} * height; }
    bool contains(int c, int r) const { return c >= column && c < endColumn() && r >= row && r < endRow(); }
    // The index of a cell in arrays that contain this box row by row.
    std::int64_t at(int c, int r) const { return std::int64_t{r - row} * width + (c - column); }
    // The box enlarged by `columns` and `rows` on each side; negative numbers shrink it.
    Box grown(int columns, int rows) const {
        return {column - columns, row - rows, width + 2 * columns, height + 2 * rows};
    }
    Box grown(int cells) const { return grown(cells, cells); }
};

Box intersection(const Box& a, const Box& b);

// The cells of `a` outside of `b`, as up to four boxes that don't overlap.
std::vector<Box> SubtractBoxInto(const Box& a, const Box& b);

// The eight directions of a move, numbered clockwise from east: E SE S SW W NW N NE. Odd numbers are diagonal.
using Direction = int;
inline constexpr int directions = 8;
inline constexpr std::array<int, directions> columnStep = {1, 1, 0, -1, -1, -1, 0, 1};
inline constexpr std::array<int, directions> rowStep = {0, 1, 1, 1, 0, -1, -1, -1};
inline constexpr double squareRootOf2 = 1.4142135623730951;

// Length and azimuth of the move in each direction. North is 0 here, while results that point to a source use 360,
// because 0 marks a source.
struct MoveTable {
    MoveTable(double cellWidth, double cellHeight) {
        const double diagonal = std::hypot(cellWidth, cellHeight);
        const double slant = std::atan2(cellWidth, cellHeight) * (180 / std::numbers::pi);
        length = {cellWidth, diagonal, cellHeight, diagonal, cellWidth, diagonal, cellHeight, diagonal};
        azimuth = {90, 180 - slant, 180, 180 + slant, 270, 360 - slant, 0, slant};
    }
    std::array<double, directions> length, azimuth;
};

// The blocks around a block, as offsets in the grid of blocks. Everything that concerns them is in this order.
inline constexpr std::array<Position, 8> blocksAround = {
    {{-1, 0}, {0, -1}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {1, 1}, {-1, 1}}};

constexpr bool isDiagonal(Direction d) { return d & 1; }
constexpr Direction opposite(Direction d) { return (d + 4) & 7; }
// The back link of a cell that was reached by a move in direction `d`: a number from 1 to 8 for the direction back to
// where the move began.
constexpr int backLink(Direction d) { return opposite(d) + 1; }

// The cell of a source: the column in the low 31 bits and the row in the next 31, both signed.
constexpr std::uint64_t packLocation(Position p) {
    return (static_cast<std::uint64_t>(p.row) & 0x7FFFFFFF) << 31 | (static_cast<std::uint64_t>(p.column) & 0x7FFFFFFF);
}
constexpr Position unpackLocation(std::uint64_t word) {
    return {static_cast<int>(static_cast<std::int64_t>(word << 33) >> 33),
            static_cast<int>(static_cast<std::int64_t>(word << 2) >> 33)};
}

}  // namespace vexa::fmm
