/*
 * Gives cells that drain to the same end a common label, even if their paths cross blocks. create
 * labels each block by itself: it joins touching ends, follows the paths to them and numbers the
 * resulting pieces. What leads out of the block is noted as a join in parts_, next to the pieces,
 * while edges_ keeps the piece numbers along the block's edge. Once these are there for the blocks
 * concerned, nextStage connects the pieces and fills labels_, from which writeResults looks up the
 * final values.
 */
#include "operation/hydrology/label_operation.h"

#include "platform/core/disjoint_sets.h"

#include <algorithm>
#include <array>

namespace vexa {

void LabelOperation::prepare(const BlockGrid& grid) {
    StateOperation::prepare(grid);
    // One entry for each block, made in advance, so that create can fill its own by index without
    // resizing the vector.
    parts_.assign(static_cast<size_t>(grid.count()), {});
    edges_ = std::make_unique<EdgeCells<int32_t>>(grid);
}

namespace {

// Values of cells without a label.
enum : int32_t { none = -1, unseen = -2, onPath = -3 };

std::array<size_t, 8> stepsOf(const OperationBlock& block) {  // as unsigned offsets, which wrap around
    std::array<size_t, 8> steps;
    for (int k = 0; k < 8; ++k) steps[static_cast<size_t>(k)] = static_cast<size_t>(block.step(k));
    return steps;
}

}  // namespace

// Cells first get numbers of sets, which are joined while the block is scanned, and then the numbers of the block's
// pieces.
void LabelOperation::create(OperationBlock& block) {
    std::vector<int8_t> directions(static_cast<size_t>(block.box.cells()), nothing);
    trace(block, directions);
    int32_t* const labels = block.cells<int32_t>(0);
    // Cells outside the own ones stay at none, which is where followPaths stops when a path leaves
    // the block.
    std::fill_n(labels, directions.size(), none);
    block.forEachOwn([&](size_t i) {
        if (directions[i] != nothing) labels[i] = unseen;
    });
    DisjointSets sets;
    // Ends come first so that their sets have the lowest numbers; numberPieces tells ends from
    // other paths by that alone.
    joinEnds(block, directions, sets);
    const size_t ends = sets.size();
    followPaths(block, directions, sets);
    numberPieces(block, directions, ends, sets);
    // Has to follow numberPieces, since nextStage expects piece numbers here, not those of sets.
    edges_->fill(block.index, [&](int32_t column, int32_t row) { return labels[block.indexOf(column, row)]; });
    // Drops the planes that aren't needed any more: the labels of path ends are stored with the pieces now.
    block.planes.erase(block.planes.begin() + 1, block.planes.end());
}

void LabelOperation::joinEnds(OperationBlock& block, const std::vector<int8_t>& directions, DisjointSets& sets) {
    const std::array<size_t, 8> steps = stepsOf(block);
    const Box& ownCells = block.ownCells;
    int32_t* const labels = block.cells<int32_t>(0);
    std::vector<Join>& joins = parts_[static_cast<size_t>(block.index)].joins;
    for (int32_t row = ownCells.row; row < ownCells.endRow(); ++row)
        for (int32_t column = ownCells.column; column < ownCells.endColumn(); ++column) {
            const size_t i = block.indexOf(column, row);
            const int8_t direction = directions[i];
            if (direction != end && direction != ownEnd) continue;
            // Touching ends belong together, except two cells that are both ownEnd: these stay
            // apart unless an end connects them.
            const auto joinsWith = [&](size_t n) {
                return directions[n] == end || (directions[n] == ownEnd && direction == end);
            };
            int32_t label = none;
            constexpr size_t above = 6;
            // Holds only if both are plain ends, as two ownEnd neighbours of an ownEnd cell
            // needn't be joined. Above the block the label is still negative, and the loop below
            // goes on searching.
            if (direction == end && directions[i + steps[above]] == end)
                label = labels[i + steps[above]];  // the cell above is joined with all its neighbours already
            // Directions 4 to 7 lead to the cells scanned before this one. The first label found
            // is taken and the others are joined with it: with 3 to the west and 5 to the
            // northeast, the cell gets 3, and sets 3 and 5 become one.
            for (size_t k = 4; k < 8 && label < 0; ++k) {
                if (!joinsWith(i + steps[k])) continue;
                label = labels[i + steps[k]];
                for (size_t more = k + 1; label >= 0 && more < 8; ++more)
                    if (const size_t n = i + steps[more]; joinsWith(n) && labels[n] >= 0) sets.join(label, labels[n]);
            }
            labels[i] = label < 0 ? sets.add() : label;
            // Cells further inside have no neighbours in other blocks.
            if (ownCells.grown(-1).contains(column, row)) continue;
            for (size_t k = 0; k < 8; ++k) {
                const int32_t c = column + fmm::columnStep[k], r = row + fmm::rowStep[k];
                if (joinsWith(i + steps[k]) && !ownCells.contains(c, r)) joins.push_back({labels[i], c, r});
            }
        }
}

void LabelOperation::followPaths(OperationBlock& block, const std::vector<int8_t>& directions, DisjointSets& sets) {
    const std::array<size_t, 8> steps = stepsOf(block);
    int32_t* const labels = block.cells<int32_t>(0);
    std::vector<size_t> path;
    block.forEachOwn([&](size_t start) {
        if (labels[start] != unseen) return;
        path.clear();
        size_t i = start;
        // Stops at a cell with a label, at one of this very path, or where there is none. Unseen
        // cells have a real direction, since joinEnds has labelled the ends before. As the whole
        // path is labelled afterwards, later paths stop there and no cell is walked twice.
        while (labels[i] == unseen) {
            labels[i] = onPath;
            path.push_back(i);
            i += steps[static_cast<size_t>(directions[i])];
        }
        int32_t label = labels[i];
        if (label == onPath) label = sets.add();  // the path is a loop
        // Inside the block, the path has run into a cell without direction and stays unlabelled.
        // Outside, it gets a set of its own until nextStage knows what the cell there belongs to.
        if (label == none) {
            const auto width = static_cast<size_t>(block.box.width);
            const int32_t column = block.box.column + static_cast<int32_t>(i % width),
                          row = block.box.row + static_cast<int32_t>(i / width);
            if (!block.ownCells.contains(column, row))
                parts_[static_cast<size_t>(block.index)].joins.push_back({label = sets.add(), column, row});
        }
        for (const size_t cell : path) labels[cell] = label;
    });
}

// Numbers the sets of a block without gaps. The lowest number represents a set, and the first `ends` sets are those of
// path ends.
void LabelOperation::numberPieces(OperationBlock& block, const std::vector<int8_t>& directions, size_t ends,
                                  DisjointSets& sets) {
    Part& part = parts_[static_cast<size_t>(block.index)];
    const std::vector<int32_t> numbers = sets.numbers();
    // A number equal to the count of pieces is new, so its set is the lowest one. Numbers 0, 0, 1
    // make pieces at sets 0 and 2.
    for (size_t i = 0; i < sets.size(); ++i)
        if (numbers[i] == std::ssize(part.pieces)) part.pieces.push_back({-1, i < ends, 0});
    for (Join& join : part.joins) join.piece = numbers[static_cast<size_t>(join.piece)];
    int32_t* const labels = block.cells<int32_t>(0);
    for (int32_t row = block.ownCells.row; row < block.ownCells.endRow(); ++row)
        for (int32_t column = block.ownCells.column; column < block.ownCells.endColumn(); ++column) {
            const size_t i = block.indexOf(column, row);
            if (labels[i] < 0) continue;
            labels[i] = numbers[static_cast<size_t>(labels[i])];
            Piece& piece = part.pieces[static_cast<size_t>(labels[i])];
            // The scan goes row by row, so the first cell met is the lowest. With 10 columns, row
            // 2 and column 3 give 23; 64 bits leave room for large grids.
            if (piece.firstCell < 0) piece.firstCell = int64_t{row} * shape().grid.columns + column;
            if (givesLabels && (directions[i] == end || directions[i] == ownEnd)) piece.label = labelOf(block, i);
        }
}

bool LabelOperation::nextStage() {
    int32_t count = 0;
    for (Part& part : parts_) {
        // Makes piece numbers unique over all blocks: after a block with 3 pieces, piece 1 of the
        // second block is 4.
        part.firstPiece = count;
        count += static_cast<int32_t>(part.pieces.size());
    }
    DisjointSets sets(static_cast<size_t>(count));
    for (Part& part : parts_)
        for (const Join& join : std::exchange(part.joins, {})) {
            const int32_t other = edges_->cellAt(join.column, join.row);
            const Part& there = parts_[static_cast<size_t>(blocks().blockOf(join.column, join.row))];
            // A negative number means that the path ends without a label over there, so there is
            // nothing to join.
            if (other >= 0) sets.join(part.firstPiece + join.piece, there.firstPiece + other);
        }
    edges_ = nullptr;

    std::vector<Piece> joinedPieces(static_cast<size_t>(count));
    int32_t at = 0;
    for (Part& part : parts_)
        for (const Piece& piece : std::exchange(part.pieces, {})) {
            // Pieces are visited in the order in which firstPiece was counted, so a running number
            // identifies them.
            Piece& all = joinedPieces[static_cast<size_t>(sets.find(at++))];
            if (all.firstCell < 0 || piece.firstCell < all.firstCell) all.firstCell = piece.firstCell;
            // Only pieces with ends carry a label; those of mere paths would overwrite it with an
            // empty one.
            if (piece.ends) {
                all.ends = true;
                all.label = piece.label;
            }
        }
    std::vector<int32_t> order;
    labels_.assign(joinedPieces.size(), std::nullopt);
    for (size_t i = 0; i < joinedPieces.size(); ++i)
        if (joinedPieces[i].firstCell >= 0 && (joinedPieces[i].ends || keepsLoops))
            order.push_back(static_cast<int32_t>(i));
    // Ordering by the first cell in the grid makes the numbers independent of how it is divided
    // into blocks.
    std::ranges::sort(order, {}, [&](int32_t i) { return joinedPieces[static_cast<size_t>(i)].firstCell; });
    int32_t next = 1;
    for (const int32_t i : order)
        labels_[static_cast<size_t>(i)] = givesLabels ? joinedPieces[static_cast<size_t>(i)].label : next++;
    // Passes the label on to the merged pieces, so that writeResults needs no search. The
    // representative finds itself and keeps its own.
    for (size_t i = 0; i < labels_.size(); ++i) labels_[i] = labels_[static_cast<size_t>(sets.find(int32_t(i)))];
    return false;
}

void LabelOperation::writeResults(const OperationBlock& block) {
    const int32_t first = parts_[static_cast<size_t>(block.index)].firstPiece;
    const auto writeAs = [&]<class Label>(const Plane& plane, Label* labels) {
        const int32_t* const pieces = block.cells<int32_t>(0);
        block.forEachOwn([&](size_t i) {
            if (pieces[i] < 0) return;
            // Read before labels[i] is written, because both may point to the same plane.
            const std::optional<double> label = labels_[static_cast<size_t>(first + pieces[i])];
            if (!label) return;
            labels[i] = static_cast<Label>(*label);
            plane.mask.set(i);
        });
        write(result, block, plane);
    };
    // Labels that fit into 32 bits replace the piece numbers in place; others need a separate
    // plane of doubles.
    if (!hasLongLabels) return writeAs(block.planes[0].plane(), block.cells<int32_t>(0));
    const OwnedPlane wide(block.box.width, block.box.height, PT_F64);
    clearPlane(wide.plane());
    writeAs(wide.plane(), static_cast<double*>(wide.plane().pixels));
}

}  // namespace vexa
