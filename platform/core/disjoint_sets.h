// Disjoint sets with union-find. The lowest member represents its set.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace vexa {

class DisjointSets {
public:
    explicit DisjointSets(size_t count = 0) { grow(count); }
    void grow(size_t count) {
        while (parents_.size() < count) parents_.push_back(static_cast<int32_t>(parents_.size()));
    }
    size_t size() const { return parents_.size(); }
    int32_t add() {
        grow(size() + 1);
        return static_cast<int32_t>(size()) - 1;
    }
    int32_t find(int32_t a) {
        while (parent(a) != a) a = parent(a) = parent(parent(a));
        return a;
    }
    void join(int32_t a, int32_t b) {
        a = find(a);
        b = find(b);
        if (a > b) std::swap(a, b);
        parent(b) = a;
    }

    // The number of each member's set, from 0 on in the order of their lowest members.
    std::vector<int32_t> numbers() {
        std::vector<int32_t> numbers;
        int32_t count = 0;
        for (int32_t a = 0; a < static_cast<int32_t>(size()); ++a)
            numbers.push_back(find(a) == a ? count++ : numbers[static_cast<size_t>(find(a))]);
        return numbers;
    }

private:
    int32_t& parent(int32_t a) { return parents_[static_cast<size_t>(a)]; }
    std::vector<int32_t> parents_;
};

}  // namespace vexa
