// Symmetric equations of thousands of groups of unknowns, of which each has to do with few others: images that share points.
//
// The groups are taken apart by where they lie: those between two halves are solved last, and so on in each half, until few are left.
// What is solved together is a dense matrix, of which a core computes many numbers at a time. Results are the same for any number of
// threads.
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
        int32_t size = 0;  // unknowns
        Coord at{};        // groups that have to do with each other lie near each other
    };
    // `links` tells of each group with which later ones it has to do, in order; the group itself comes first. The last `shared` groups
    // have to do with most others.
    SparseEquations(std::vector<Group> groups, std::vector<std::vector<int32_t>> links, size_t shared, Crew& crew);
    ~SparseEquations();

    const std::vector<int32_t>& links(size_t group) const { return links_[group]; }
    // What stands between a group and one of its links, by columns, which are the group's own unknowns. Of its block with itself the
    // lower half counts.
    double* block(size_t group, size_t link) { return numbers_.data() + blocks_[group][link]; }
    double* values(size_t group) { return values_.data() + starts_[group]; }

    void factorize();  // as the equations stand there now
    void solve();      // what they don't settle is 0
    const double* solution(size_t group) const { return solution_.data() + places_[group]; }
    // The blocks of the inverse that belong to single groups, by columns.
    std::vector<std::vector<double>> inverseBlocks();

private:
    struct Front;
    class Square;
    using Blocks = std::vector<std::vector<double>>;

    void layOut(const std::vector<std::vector<int32_t>>& near);
    void shareOut();

    Square eliminate(Front& front, std::vector<Square> parts, Crew& crew) const;
    Square eliminateAll(int32_t front);
    void solveAt(const Front& front);
    void solveAll(int32_t front);
    Square invertAt(const Front& front, const Square& joined, Crew& crew, Blocks& blocks) const;
    void invertAll(int32_t front, const Square& joined, Blocks& blocks) const;

    std::vector<Group> groups_;
    std::vector<std::vector<int32_t>> links_;
    std::vector<std::vector<size_t>> blocks_;  // where they begin
    std::vector<double> numbers_, values_, solution_;
    std::vector<int32_t> starts_, places_;  // of a group's unknowns, as they come and in the order of solving
    std::vector<Front> fronts_;             // parts come before what joins them
    std::vector<int32_t> trees_, trunk_;    // parts that one thread takes each, and the large ones above them
    Crew& crew_;
    mutable Crew alone_{1};  // for parts that one thread takes; it has no state, and many may use it at once
};

}  // namespace vexa
