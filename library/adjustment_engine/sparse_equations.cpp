/*
 * Solves sparse symmetric equations by a Cholesky factorization in fronts. The constructor orders
 * the groups, lays out each front's rows and splits the fronts into `trunk_` and `trees_`.
 * `factorize` works upwards: each front takes in the Schur complements of its parts and hands on
 * its own. `solve` and `inverseBlocks` work downwards from the last front and read the columns
 * that `factorize` left, so it must run before them, and again when the numbers change. The
 * right-hand side is carried as the last row of each front, which makes forward substitution part
 * of the factorization.
 */
#include "adjustment_engine/sparse_equations.h"

#include "adjustment_engine/dense.h"
#include "adjustment_engine/dissection.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

namespace vexa {

using dense::View;

namespace {

constexpr int32_t panel = 48;         // columns that are factorized together
constexpr ptrdiff_t strip = 96;       // rows that a thread takes at a time
constexpr double leastPivot = 1e-14;  // as a share of the first value on the diagonal: less is rounding

// Calls `work` with the first row and the number of rows of each strip, possibly at the same time,
// so strips must not write to the same numbers. From 0 to 200 there are (200 + 95) / 96 = 3
// strips, of 96, 96 and 8 rows. An empty or negative range gives none.
void inStrips(Crew& crew, ptrdiff_t from, ptrdiff_t to, auto&& work) {
    const ptrdiff_t count = (to - from + strip - 1) / strip;
    crew.forEach(static_cast<size_t>(std::max<ptrdiff_t>(count, 0)), [&](size_t i) {
        const ptrdiff_t first = from + static_cast<ptrdiff_t>(i) * strip;
        work(first, std::min(strip, to - first));
    });
}

}  // namespace

// A square matrix stored column by column, zero at first. As a Schur complement it is valid in the
// lower half only, as an inverse in both halves.
class SparseEquations::Square {
public:
    Square() = default;
    explicit Square(ptrdiff_t size) : size_(size), numbers_(static_cast<size_t>(size * size)) {}
    ptrdiff_t size() const { return size_; }
    double* column(ptrdiff_t c) { return numbers_.data() + c * size_; }
    const double* column(ptrdiff_t c) const { return numbers_.data() + c * size_; }

private:
    ptrdiff_t size_ = 0;
    std::vector<double> numbers_;
};

// A front of the multifrontal method (Duff and Reid 1983): groups that are solved together, after all parts below them.
// The front's matrix has a column for each unknown of the groups. The rows are these unknowns, then the later ones that
// they or the parts share equations with, and at last the right-hand side.
struct SparseEquations::Front {
    std::vector<int32_t> groups, laterGroups, parts;
    int32_t joinedBy = -1;
    int32_t firstPlace = 0, ownRows = 0, rows = 0;
    std::vector<int32_t> laterPlaces;  // places of the later unknowns, in the order of solving
    // One entry longer than `laterPlaces`: the last is the row of the right-hand side. It is
    // filled when the joining front is laid out, so it stays empty for the last front.
    std::vector<int32_t> laterRows;    // rows of the later unknowns, in the front that joins this one
    // A block to copy into the front, with the rows of its stored form running fastest. `numbers`
    // is read anew in each factorization, so the storage it points to must not move.
    struct Source {
        const double* numbers;
        int32_t row, column, height, width;
        bool isTransposed;
    };
    std::vector<Source> sources;
    std::vector<double> columns;

    // Roughly proportional to the multiplications for eliminating the front's own unknowns.
    double work() const { return double(ownRows) * rows * rows; }
    double* entryAt(ptrdiff_t row, ptrdiff_t column) { return columns.data() + column * rows + row; }
    const double* entryAt(ptrdiff_t row, ptrdiff_t column) const { return columns.data() + column * rows + row; }
    View view(ptrdiff_t row, ptrdiff_t column) const { return {entryAt(row, column), 1, rows}; }
};

SparseEquations::SparseEquations(std::vector<Group> groups, std::vector<std::vector<int32_t>> links,
                                 size_t sharedGroups, Crew& crew)
    : groups_(std::move(groups)),
      links_(std::move(links)),
      blocks_(groups_.size()),
      places_(groups_.size()),
      crew_(crew) {
    std::vector<std::vector<int32_t>> linkedGroups(groups_.size());
    size_t numbers = 0;
    int32_t unknowns = 0;
    for (size_t i = 0; i < groups_.size(); ++i) {
        starts_.push_back(unknowns);
        unknowns += groups_[i].size;
        for (const int32_t j : links_[i]) {
            // Blocks lie one after the other: if group 0 has 6 unknowns and links to itself and to
            // a group of 3, its blocks start at 0 and 36, and the next group's at 54.
            blocks_[i].push_back(numbers);
            numbers += static_cast<size_t>(groups_[i].size * groups_[static_cast<size_t>(j)].size);
            if (j == static_cast<int32_t>(i)) continue;
            linkedGroups[i].push_back(j);
            linkedGroups[static_cast<size_t>(j)].push_back(static_cast<int32_t>(i));
        }
    }
    numbers_.resize(numbers);
    values_.resize(static_cast<size_t>(unknowns));
    solution_ = values_;

    std::vector<Coord> places;
    for (const Group& group : groups_) places.push_back(group.centre);
    for (DissectedPart& part : dissect(linkedGroups, places, sharedGroups)) {
        // Parts must come before the front that joins them. The loops over `fronts_` below rely on
        // this order as well.
        for (const int32_t below : part.parts)
            fronts_[static_cast<size_t>(below)].joinedBy = static_cast<int32_t>(fronts_.size());
        fronts_.push_back({.groups = std::move(part.groups), .parts = std::move(part.parts)});
    }
    layOut(linkedGroups);
    shareOut();
}
SparseEquations::~SparseEquations() = default;

void SparseEquations::layOut(const std::vector<std::vector<int32_t>>& linkedGroups) {
    // `row` is valid only for the front at hand and is overwritten by the next. `mark` holds the
    // last front that listed a group, which keeps duplicates out without clearing it each time.
    std::vector<int32_t> rank(groups_.size()), row(groups_.size()), mark(groups_.size(), -1);
    int32_t place = 0;
    for (size_t f = 0; f < fronts_.size(); ++f) {
        fronts_[f].firstPlace = place;
        for (const int32_t group : fronts_[f].groups) {
            rank[static_cast<size_t>(group)] = static_cast<int32_t>(f);
            places_[static_cast<size_t>(group)] = place;
            place += groups_[static_cast<size_t>(group)].size;
        }
        fronts_[f].ownRows = place - fronts_[f].firstPlace;
    }
    const auto placeOf = [&](int32_t group) { return places_[static_cast<size_t>(group)]; };
    for (size_t f = 0; f < fronts_.size(); ++f) {
        Front& front = fronts_[f];
        const auto add = [&](const std::vector<int32_t>& groups) {
            for (const int32_t group : groups)
                if (rank[static_cast<size_t>(group)] > static_cast<int32_t>(f) &&
                    std::exchange(mark[static_cast<size_t>(group)], static_cast<int32_t>(f)) != static_cast<int32_t>(f))
                    front.laterGroups.push_back(group);
        };
        for (const int32_t group : front.groups) add(linkedGroups[static_cast<size_t>(group)]);
        // Eliminating a part links all its later groups with each other, so those not solved here
        // must be passed on.
        for (const int32_t part : front.parts) add(fronts_[static_cast<size_t>(part)].laterGroups);
        // With every front in the order of solving, the rows of a part keep their order in the
        // joining front. Its lower half therefore lands in the lower half.
        std::ranges::sort(front.laterGroups, {}, placeOf);

        for (const int32_t group : front.groups) row[static_cast<size_t>(group)] = placeOf(group) - front.firstPlace;
        front.rows = front.ownRows;
        for (const int32_t group : front.laterGroups) {
            row[static_cast<size_t>(group)] = front.rows;
            front.rows += groups_[static_cast<size_t>(group)].size;
            for (int32_t k = 0; k < groups_[static_cast<size_t>(group)].size; ++k)
                front.laterPlaces.push_back(placeOf(group) + k);
        }
        for (const int32_t part : front.parts) {
            Front& below = fronts_[static_cast<size_t>(part)];
            for (const int32_t group : below.laterGroups)
                for (int32_t k = 0; k < groups_[static_cast<size_t>(group)].size; ++k)
                    below.laterRows.push_back(row[static_cast<size_t>(group)] + k);
            below.laterRows.push_back(front.rows);
        }
        ++front.rows;  // for the right-hand side

        // Each block belongs to the front of whichever of its two groups is solved first.
        const auto take = [&](size_t group, size_t link, bool turned) {
            const auto other = static_cast<size_t>(links_[group][link]);
            front.sources.push_back({block(group, link), row[turned ? group : other], row[turned ? other : group],
                                     groups_[other].size, groups_[group].size, turned});
        };
        for (const int32_t group : front.groups) {
            const auto g = static_cast<size_t>(group);
            // A group's links must be in ascending order and lead to itself or to groups with
            // higher numbers. A block is thus stored with the lower number, whichever of the two
            // is solved first.
            for (size_t n = 0; n < links_[g].size(); ++n)
                if (placeOf(links_[g][n]) >= placeOf(group)) take(g, n, false);
            for (const int32_t other : linkedGroups[g])
                if (other < group && placeOf(other) > placeOf(group)) {
                    // Here the block is stored with the group that is solved later, so it goes in
                    // transposed. The binary search needs the ascending links.
                    const std::vector<int32_t>& its = links_[static_cast<size_t>(other)];
                    take(static_cast<size_t>(other),
                         static_cast<size_t>(std::ranges::lower_bound(its, group) - its.begin()), true);
                }
            // The group's right-hand side becomes a piece of the last row, one value per column.
            front.sources.push_back({values(g), front.rows - 1, row[g], 1, groups_[g].size, false});
        }
        front.columns.resize(static_cast<size_t>(front.rows) * static_cast<size_t>(front.ownRows));
    }
}

// Shares the fronts out to the threads. A small subtree is the work of a single thread; at the large fronts near the
// root, all threads work together.
void SparseEquations::shareOut() {
    std::vector<double> work(fronts_.size());
    for (size_t f = 0; f < fronts_.size(); ++f) {
        work[f] = fronts_[f].work();
        for (const int32_t part : fronts_[f].parts) work[f] += work[static_cast<size_t>(part)];
    }
    // Fronts whose subtree has more than 1/32 of all work form the trunk. With 3200 in all the
    // limit is 100: a subtree of 150 belongs to the trunk, and parts of 90 and 40 below it become
    // trees.
    const double most = work.back() / 32;
    for (size_t f = 0; f < fronts_.size(); ++f)
        if (work[f] > most || f + 1 == fronts_.size()) trunk_.push_back(static_cast<int32_t>(f));
        else if (const auto above = static_cast<size_t>(fronts_[f].joinedBy);
                 work[above] > most || above + 1 == fronts_.size())
            trees_.push_back(static_cast<int32_t>(f));
    // The largest trees start first, so that no long one is left over at the end while other
    // threads wait.
    std::ranges::stable_sort(trees_, std::greater(), [&](int32_t f) { return work[static_cast<size_t>(f)]; });
}

// Eliminates the front's own unknowns. Returns the Schur complement for the later ones, in the lower half.
SparseEquations::Square SparseEquations::eliminate(Front& front, std::vector<Square> parts, Crew& crew) const {
    const ptrdiff_t rows = front.rows, ownRows = front.ownRows, laterRows = rows - ownRows;
    Square left(laterRows);
    // The columns still hold the factor of an earlier call, and the sources don't cover every
    // entry.
    std::ranges::fill(front.columns, 0);
    for (const Front::Source& from : front.sources) {
        const double* next = from.numbers;
        for (int32_t c = 0; c < from.width; ++c)
            for (int32_t r = 0; r < from.height; ++r)
                *(from.isTransposed ? front.entryAt(from.row + c, from.column + r)
                                    : front.entryAt(from.row + r, from.column + c)) = *next++;
    }
    std::vector<double> limits;
    // Taken before the parts are added, since their contributions are what can cancel a diagonal
    // value down to rounding noise.
    for (ptrdiff_t i = 0; i < ownRows; ++i) limits.push_back(leastPivot * *front.entryAt(i, i));
    for (size_t i = 0; i < parts.size(); ++i) {
        // Moved out so that its memory is released as soon as it has been added.
        const Square part = std::move(parts[i]);
        const std::vector<int32_t>& targetRows = fronts_[static_cast<size_t>(front.parts[i])].laterRows;
        // Different columns of a part go to different columns here, so the strips don't collide.
        inStrips(crew, 0, part.size(), [&](ptrdiff_t first, ptrdiff_t count) {
            for (ptrdiff_t c = first; c < first + count; ++c) {
                const double* const from = part.column(c);
                const ptrdiff_t column = targetRows[static_cast<size_t>(c)];
                double* const into = column < ownRows ? front.entryAt(0, column) : left.column(column - ownRows);
                const ptrdiff_t first = column < ownRows ? 0 : ownRows;
                // Added, not subtracted: a Schur complement starts at zero and has its products
                // subtracted already. Columns of this front's own unknowns go into the front, the
                // others into what it hands on.
                for (ptrdiff_t r = c; r < part.size(); ++r) into[targetRows[static_cast<size_t>(r)] - first] += from[r];
            }
        });
    }
    // Each panel first subtracts the products of all finished columns to its left, then factorizes
    // its diagonal block, then divides the rows below by it. The three steps depend on each other
    // in this order. With 100 own rows, the panels have 48, 48 and 4 columns.
    for (ptrdiff_t c = 0; c < ownRows; c += panel) {
        const ptrdiff_t width = std::min<ptrdiff_t>(panel, ownRows - c);
        inStrips(crew, c, rows, [&](ptrdiff_t r, ptrdiff_t count) {
            dense::subtractProduct(front.entryAt(r, c), rows, front.view(r, 0), front.view(c, 0).transposed(), count,
                                   width, c);
        });
        dense::factorize(front.entryAt(c, c), rows, width, limits.data() + c);
        inStrips(crew, c + width, rows, [&](ptrdiff_t r, ptrdiff_t count) {
            dense::divide(front.entryAt(r, c), rows, count, width, front.entryAt(c, c), rows);
        });
    }
    // Each strip of columns begins at its own diagonal, which leaves out most of the upper half.
    // The last row and column belong to the right-hand side.
    inStrips(crew, 0, laterRows, [&](ptrdiff_t c, ptrdiff_t count) {
        dense::subtractProduct(left.column(c) + c, laterRows, front.view(ownRows + c, 0),
                               front.view(ownRows + c, 0).transposed(), laterRows - c, count, ownRows);
    });
    return left;
}
// Eliminates a whole subtree, parts first, on the calling thread, since the crew is already busy
// with the trees.
SparseEquations::Square SparseEquations::eliminateAll(int32_t number) {
    Front& front = fronts_[static_cast<size_t>(number)];
    std::vector<Square> parts;
    for (const int32_t part : front.parts) parts.push_back(eliminateAll(part));
    return eliminate(front, std::move(parts), singleThread_);
}
void SparseEquations::factorize() {
    std::vector<Square> left(fronts_.size());
    // The trees come first because the trunk takes in their results. Each writes only its own
    // element of `left`.
    crew_.forEach(trees_.size(), [&](size_t i) { left[static_cast<size_t>(trees_[i])] = eliminateAll(trees_[i]); });
    // The trunk is in ascending order, so the parts of a front are ready before it.
    for (const int32_t number : trunk_) {
        Front& front = fronts_[static_cast<size_t>(number)];
        std::vector<Square> parts;
        for (const int32_t part : front.parts) parts.push_back(std::move(left[static_cast<size_t>(part)]));
        left[static_cast<size_t>(number)] = eliminate(front, std::move(parts), crew_);
    }
}

// Back substitution for the front's own unknowns, last to first. The later unknowns must already
// be in `solution_`, which is in the order of solving and not in that of the groups.
void SparseEquations::solveAt(const Front& front) {
    std::vector<double> solvedValues(static_cast<size_t>(front.rows - 1));
    for (size_t i = 0; i < front.laterPlaces.size(); ++i)
        solvedValues[static_cast<size_t>(front.ownRows) + i] = solution_[static_cast<size_t>(front.laterPlaces[i])];
    for (ptrdiff_t c = front.ownRows - 1; c >= 0; --c) {
        const double* const column = front.entryAt(0, c);
        constexpr ptrdiff_t sums = 8;  // side by side, always in the same order
        std::array<double, sums> sum{};
        ptrdiff_t r = c + 1;
        // Stops short of the last row, which is the right-hand side. With 20 rows and c = 2, two
        // turns cover rows 3 to 18 and nothing remains for the loop below.
        for (; r + sums < front.rows; r += sums)
            for (ptrdiff_t k = 0; k < sums; ++k)
                sum[static_cast<size_t>(k)] += column[r + k] * solvedValues[static_cast<size_t>(r + k)];
        for (; r < front.rows - 1; ++r) sum[0] += column[r] * solvedValues[static_cast<size_t>(r)];
        // The last row already holds the forward-substituted right-hand side.
        solvedValues[static_cast<size_t>(c)] =
            (column[front.rows - 1] - std::accumulate(sum.begin(), sum.end(), 0.0)) / column[c];
    }
    std::copy_n(solvedValues.begin(), front.ownRows, solution_.begin() + front.firstPlace);
}
void SparseEquations::solveAll(int32_t number) {
    const Front& front = fronts_[static_cast<size_t>(number)];
    solveAt(front);
    for (const int32_t part : front.parts) solveAll(part);
}
void SparseEquations::solve() {
    // From the last front down, as each needs the solution of the fronts above it. The trees then
    // depend only on the trunk and can run side by side.
    for (size_t i = trunk_.size(); i-- > 0;) solveAt(fronts_[static_cast<size_t>(trunk_[i])]);
    crew_.forEach(trees_.size(), [&](size_t i) { solveAll(trees_[i]); });
}

// Computes the inverse among all unknowns of a front (Takahashi et al. 1973). `joinedInverse` has the inverse among the later
// ones, from which the panels follow, from the last to the first.
SparseEquations::Square SparseEquations::invertAt(const Front& front, const Square& joinedInverse, Crew& crew,
                                                  Blocks& blocks) const {
    const ptrdiff_t rows = front.rows - 1, ownRows = front.ownRows;
    Square inverse(rows);
    inStrips(crew, ownRows, rows, [&](ptrdiff_t first, ptrdiff_t count) {
        for (ptrdiff_t c = first; c < first + count; ++c) {
            // All later unknowns of this front occur in the joining one, so their part of the
            // inverse is copied. The last front has none and never reads `joinedInverse`.
            const double* const from = joinedInverse.column(front.laterRows[static_cast<size_t>(c - ownRows)]);
            for (ptrdiff_t r = ownRows; r < rows; ++r)
                inverse.column(c)[r] = from[front.laterRows[static_cast<size_t>(r - ownRows)]];
        }
    });
    std::vector<double> pulls(static_cast<size_t>(rows * panel));
    // Begins at the last panel, which may be narrow: 100 own rows give c = 96, 48 and 0. The check
    // of `ownRows` is needed because -1 / 48 rounds to 0.
    for (ptrdiff_t c = (ownRows - 1) / panel * panel; c >= 0 && ownRows > 0; c -= panel) {
        const ptrdiff_t width = std::min<ptrdiff_t>(panel, ownRows - c), next = c + width;
        std::array<double, panel * panel> factor{}, negativeFactor;  // the inverse of the panel's factor
        for (ptrdiff_t j = 0; j < width; ++j) {
            factor[static_cast<size_t>(j * panel + j)] = 1 / *front.entryAt(c + j, c + j);
            // Forward substitution, column by column. For a factor with rows (2, 0) and (1, 4),
            // the inverse has rows (0.5, 0) and (-0.125, 0.25).
            for (ptrdiff_t i = j + 1; i < width; ++i) {
                double sum = 0;
                for (ptrdiff_t k = j; k < i; ++k)
                    sum += *front.entryAt(c + i, c + k) * factor[static_cast<size_t>(j * panel + k)];
                factor[static_cast<size_t>(j * panel + i)] = -sum / *front.entryAt(c + i, c + i);
            }
        }
        std::ranges::transform(factor, negativeFactor.begin(), std::negate());
        // With these steps the view is the transpose of the negated inverse. `subtractProduct` can
        // only subtract, so the negation turns it into adding.
        const View factorView{negativeFactor.data(), panel, 1};
        std::ranges::fill(pulls, 0);
        // `pulls` becomes the rows below the panel times the inverse of its factor. It has to be
        // zero beforehand, as the product is accumulated.
        inStrips(crew, next, rows, [&](ptrdiff_t r, ptrdiff_t count) {
            dense::subtractProduct(pulls.data() + r, rows, front.view(r, c), factorView.transposed(), count, width,
                                   width);
        });
        const View pull{pulls.data() + next, 1, rows};
        // The inverse below the panel is minus the finished inverse of the later rows times
        // `pull`. `pull` must therefore be complete before any strip starts.
        inStrips(crew, next, rows, [&](ptrdiff_t r, ptrdiff_t count) {
            dense::subtractProduct(inverse.column(c) + r, rows, {inverse.column(next) + r, 1, rows}, pull, count, width,
                                   rows - next);
            // Mirrored into the upper half, since the panels to the left and the parts below read
            // the inverse in full.
            for (ptrdiff_t i = r; i < r + count; ++i)
                for (ptrdiff_t k = c; k < next; ++k) inverse.column(i)[k] = inverse.column(k)[i];
        });
        double* const corner = inverse.column(c) + c;
        // The diagonal block is the transposed inverse factor times itself, minus the transposed
        // `pull` times the block just computed below.
        dense::subtractProduct(corner, rows, factorView, View{factor.data(), 1, panel}, width, width, width);
        dense::subtractProduct(corner, rows, pull.transposed(), {inverse.column(c) + next, 1, rows}, width, width,
                               rows - next);
    }
    for (const int32_t group : front.groups) {
        const ptrdiff_t first = places_[static_cast<size_t>(group)] - front.firstPlace,
                        size = groups_[static_cast<size_t>(group)].size;
        // A group belongs to a single front, so threads working on different trees append to
        // different blocks.
        std::vector<double>& block = blocks[static_cast<size_t>(group)];
        for (ptrdiff_t c = first; c < first + size; ++c)
            block.insert(block.end(), inverse.column(c) + first, inverse.column(c) + first + size);
    }
    return inverse;
}
// The inverse of a front stays alive until all its parts are done, as each copies from it.
void SparseEquations::invertAll(int32_t number, const Square& joined, Blocks& blocks) const {
    const Front& front = fronts_[static_cast<size_t>(number)];
    const Square inverse = invertAt(front, joined, singleThread_, blocks);
    for (const int32_t part : front.parts) invertAll(part, inverse, blocks);
}
SparseEquations::Blocks SparseEquations::inverseBlocks() {
    Blocks blocks(groups_.size());
    std::vector<Square> inverses(fronts_.size());
    const Square none;
    const auto joined = [&](int32_t number) -> const Square& {
        const int32_t above = fronts_[static_cast<size_t>(number)].joinedBy;
        return above < 0 ? none : inverses[static_cast<size_t>(above)];
    };
    // Downwards again, and the inverses of the trunk are kept because the trees read them
    // afterwards.
    for (size_t i = trunk_.size(); i-- > 0;)
        inverses[static_cast<size_t>(trunk_[i])] =
            invertAt(fronts_[static_cast<size_t>(trunk_[i])], joined(trunk_[i]), crew_, blocks);
    crew_.forEach(trees_.size(), [&](size_t i) { invertAll(trees_[i], joined(trees_[i]), blocks); });
    return blocks;
}

}  // namespace vexa
