/*
 * Compares the sparse solver with Eigen's dense algebra, and the product of dense blocks with
 * itself at several vector widths. The first test writes one set of equations twice, as blocks for
 * the solver and as a full symmetric matrix, and checks solutions and inverse blocks against
 * Eigen's. It does so with one thread and with four, and wants equal bits from both. All numbers
 * come from generators with a fixed seed, so that each run sees the same ones.
 */
#include "adjustment_engine/sparse_equations.h"

#include "adjustment_engine/dense.h"

#include <Eigen/Dense>
#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

// Dividing 32 random bits by 2^32 gives numbers from -0.5 up to, but without, 0.5. A new instance
// starts the sequence again, so both thread counts get the same equations.
struct Numbers {
    std::mt19937 random{1};
    double next() { return random() / 4294967296.0 - 0.5; }
};

// Groups in a grid, each linked to those around it and to a last one that has no place.
TEST(SparseEquations, AreSolvedAsIfTheyWereDense) {
    constexpr int side = 12, count = side * side;
    std::vector<SparseEquations::Group> groups;
    std::vector<std::vector<int32_t>> links;
    std::vector<Eigen::Index> starts;
    Eigen::Index size = 0;
    for (int i = 0; i <= count; ++i) {
        groups.push_back({i == count ? 8 : i % 3 ? 6 : 4, {i % side * 1.0, i / side * 1.0}});
        links.push_back({i});
        // Links run to later groups, in rising order, as the constructor wants them. Group 13, in
        // column 1 of row 1, gets 14, 24, 25, 26 and the last one, 144.
        for (int j = i + 1; j <= count; ++j)
            if (j == count || (std::abs(i % side - j % side) < 2 && j / side - i / side < 2)) links.back().push_back(j);
        starts.push_back(size);
        size += groups.back().size;
    }
    constexpr int unsettled = 17;  // the group whose first unknown is in no equation
    std::vector<std::vector<double>> answers;
    for (const size_t threads : {1, 4}) {
        Crew crew(threads);
        SparseEquations equations(groups, links, 1, crew);
        Eigen::MatrixXd dense = Eigen::MatrixXd::Zero(size, size);
        Eigen::VectorXd values(size);
        Numbers numbers;
        for (size_t i = 0; i < groups.size(); ++i) {
            const auto hasNone = [&](size_t group, int unknown) { return group == unsettled && unknown == 0; };
            for (size_t n = 0; n < links[i].size(); ++n) {
                const auto j = static_cast<size_t>(links[i][n]);
                double* next = equations.block(i, n);
                for (int c = 0; c < groups[i].size; ++c)
                    for (int r = 0; r < groups[j].size; ++r, ++next) {
                        *next = hasNone(i, c) || hasNone(j, r) ? 0 : numbers.next() + (i == j && r == c ? 60 : 0);
                        // The upper half of a diagonal block is filled with other random numbers,
                        // which stay out of the dense matrix. If the solver read them, its results
                        // would differ.
                        if (i != j || r >= c)
                            dense(starts[j] + r, starts[i] + c) = dense(starts[i] + c, starts[j] + r) = *next;
                    }
            }
            for (int k = 0; k < groups[i].size; ++k)
                equations.values(i)[k] = values[starts[i] + k] = hasNone(i, k) ? 0 : numbers.next();
        }
        equations.factorize();
        equations.solve();
        const auto blocks = equations.inverseBlocks();
        // The empty row and column would make the dense matrix singular. A huge diagonal element
        // brings this unknown and its part of the inverse to practically 0, which the solver has
        // to give as well.
        dense(starts[unsettled], starts[unsettled]) = 1e200;
        const Eigen::VectorXd expected = dense.ldlt().solve(values);
        const Eigen::MatrixXd inverse = dense.inverse();
        std::vector<double>& answer = answers.emplace_back();
        double off = 0;
        for (size_t i = 0; i < groups.size(); ++i)
            for (int k = 0; k < groups[i].size; ++k) {
                answer.push_back(equations.solution(i)[k]);
                off = std::max(off, std::fabs(answer.back() - expected[starts[i] + k]));
                for (int r = 0; r < groups[i].size; ++r) {
                    answer.push_back(blocks[i][static_cast<size_t>(k * groups[i].size + r)]);
                    off = std::max(off, std::fabs(answer.back() - inverse(starts[i] + r, starts[i] + k)));
                }
            }
        EXPECT_LT(off, 1e-14);
    }
    EXPECT_EQ(answers[0], answers[1]) << "in every bit, for any number of threads";
}

TEST(Dense, MultipliesAlikeOnAllProcessors) {
    // All three sizes are odd, so no vector width divides them: 131 rows are 16 vectors of 8
    // doubles and 3 rows more.
    constexpr ptrdiff_t rows = 131, columns = 59, inner = 301;
    Numbers numbers;
    std::vector<double> a(rows * inner), b(columns * inner), first;
    for (std::vector<double>* one : {&a, &b})
        for (double& number : *one) number = numbers.next();
    for (const size_t bytes : {16, 32, 64}) {
        if (bytes > vectorBytes()) continue;
        std::vector<double> c(rows * columns);
        dense::subtractProduct(c.data(), rows, {a.data(), 1, rows}, {b.data(), columns, 1}, rows, columns, inner,
                               bytes);
        if (first.empty()) first = c;
        EXPECT_EQ(c, first) << bytes;
    }
    // The last element, in row 130 and column 58, is summed plainly. As c began with zeros, it
    // holds the negative sum.
    double sum = 0;
    for (ptrdiff_t k = 0; k < inner; ++k)
        sum += a[static_cast<size_t>(130 + k * rows)] * b[static_cast<size_t>(58 + k * columns)];
    EXPECT_NEAR(first.back(), -sum, 1e-12);
}

}  // namespace
}  // namespace vexa
