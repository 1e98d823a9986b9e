// Parts of the inverse of a sparse symmetric matrix, without all the others: those where its factor has entries, which includes all
// entries of the matrix itself. It takes as long as the factorization, where a solution for each unknown would take days.
#pragma once

#include <Eigen/SparseCholesky>

#include <algorithm>

namespace vexa {

class InverseBlocks {
public:
    explicit InverseBlocks(const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>>& factors)
        : order_(factors.permutationP().indices()), inverse_(factors.matrixL().nestedExpression()) {
        const Eigen::SparseMatrix<double> lower = inverse_;
        const Eigen::VectorXd diagonal = factors.vectorD();
        const auto size = static_cast<int>(lower.cols());
        const int *starts = lower.outerIndexPtr(), *rows = lower.innerIndexPtr();
        const double* factor = lower.valuePtr();
        double* inverse = inverse_.valuePtr();
        diagonal_.resize(size);
        // From the last column to the first, each from those that come after it.
        std::vector<int> place(static_cast<size_t>(size), -1);
        std::vector<double> sums;
        for (int j = size - 1; j >= 0; --j) {
            const int first = starts[j], count = starts[j + 1] - first;
            sums.assign(static_cast<size_t>(count), 0);
            for (int a = 0; a < count; ++a) place[static_cast<size_t>(rows[first + a])] = a;
            for (int a = 0; a < count; ++a) {
                const int column = rows[first + a];
                const double by = factor[first + a];
                double own = by * diagonal_[column];
                for (int k = starts[column]; k < starts[column + 1]; ++k)
                    if (const int b = place[static_cast<size_t>(rows[k])]; b >= 0) {
                        sums[static_cast<size_t>(b)] += by * inverse[k];
                        own += factor[first + b] * inverse[k];
                    }
                sums[static_cast<size_t>(a)] += own;
            }
            double at = 1 / diagonal[j];
            for (int a = 0; a < count; ++a) {
                place[static_cast<size_t>(rows[first + a])] = -1;
                inverse[first + a] = -sums[static_cast<size_t>(a)];
                at -= factor[first + a] * inverse[first + a];
            }
            diagonal_[j] = at;
        }
    }

    double operator()(Eigen::Index row, Eigen::Index column) const {
        const auto [low, high] = std::minmax(order_[row], order_[column]);
        if (low == high) return diagonal_[low];
        const int *from = inverse_.innerIndexPtr() + inverse_.outerIndexPtr()[low],
                  *to = inverse_.innerIndexPtr() + inverse_.outerIndexPtr()[low + 1],
                  *found = std::lower_bound(from, to, high);
        return found != to && *found == high ? inverse_.valuePtr()[found - inverse_.innerIndexPtr()] : 0;
    }

private:
    Eigen::VectorXi order_;
    Eigen::SparseMatrix<double> inverse_;  // below the diagonal
    Eigen::VectorXd diagonal_;
};

}  // namespace vexa
