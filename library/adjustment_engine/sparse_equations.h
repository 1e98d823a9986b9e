// Solves symmetric equations for thousands of groups of unknowns, each of which shares equations with few others, as
// images that share points do.
//
// This is a multifrontal Cholesky factorization (Duff and Reid 1983) in the order of a nested dissection
// (dissection.h). Unknowns that are solved together form a dense matrix, which is factorized by fast vector code.
// Results are the same for any number of threads.
//
//     SparseEquations equations(groups, links, shared, crew);
//     ... write what stands in each block(i, n) and in values(i) ...
//     equations.factorize();
//     equations.solve();
//     const double* found = equations.solution(i);
#pragma once

#include "adjustment_engine/crew.h"
#include "platform/geometry/shape.h"

#include <cstdint>
#include <vector>

namespace vexa {

class SparseEquations {
public:
    struct Group {
        int32_t size = 0;  // number of unknowns
        Coord centre{};    // groups that share equations lie near each other
    };
    // `links` lists for each group the later ones that it shares equations with, in order, after the group itself. The
    // last `sharedGroups` groups share equations with most others.
    SparseEquations(std::vector<Group> groups, std::vector<std::vector<int32_t>> links, size_t sharedGroups,
                    Crew& crew);
    ~SparseEquations();

    const std::vector<int32_t>& links(size_t group) const { return links_[group]; }
    // The coefficients between a group and one of its links, by columns. Columns are the group's own unknowns. Of a
    // group's block with itself only the lower half is read.
    double* block(size_t group, size_t link) { return numbers_.data() + blocks_[group][link]; }
    double* values(size_t group) { return values_.data() + starts_[group]; }

    void factorize();  // with the coefficients as they are now
    void solve();      // unknowns that the equations don't settle become 0
    const double* solution(size_t group) const { return solution_.data() + places_[group]; }
    // The diagonal blocks of the inverse, one for each group, by columns.
    std::vector<std::vector<double>> inverseBlocks();

private:
    struct Front;
    class Square;
    using Blocks = std::vector<std::vector<double>>;

    void layOut(const std::vector<std::vector<int32_t>>& linkedGroups);
    void shareOut();

    Square eliminate(Front& front, std::vector<Square> parts, Crew& crew) const;
    Square eliminateAll(int32_t front);
    void solveAt(const Front& front);
    void solveAll(int32_t front);
    Square invertAt(const Front& front, const Square& joinedInverse, Crew& crew, Blocks& blocks) const;
    void invertAll(int32_t front, const Square& joined, Blocks& blocks) const;

    std::vector<Group> groups_;
    std::vector<std::vector<int32_t>> links_;
    std::vector<std::vector<size_t>> blocks_;  // where each block begins in numbers_
    std::vector<double> numbers_, values_, solution_;
    // The first unknown of each group, in the caller's order and in the order of solving.
    std::vector<int32_t> starts_, places_;
    std::vector<Front> fronts_;  // parts come before the front that joins them
    // The roots of the subtrees that a single thread solves, and the large fronts above them.
    std::vector<int32_t> trees_, trunk_;
    Crew& crew_;
    mutable Crew singleThread_{
        1};  // for fronts that take one thread; it has no state, and many threads may use it at once
};

}  // namespace vexa
