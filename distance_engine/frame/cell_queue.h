#pragma once
// The cells that wait to be final, cheapest first; of equal ones the cell that comes first in reading order. That order is
// complete, so results depend neither on how cells are stored nor on when they were pushed.
//
// A cell whose value falls while it waits is simply pushed again: what comes out with a value that the cell no longer has
// is out of date and has to be passed over.

#include "distance_engine/frame/cells.h"

#include <algorithm>
#include <vector>

namespace vexa::fmm {

class CellQueue {
public:
    struct Entry {
        double value;
        CellIndex cell;
        bool operator<(const Entry& other) const {
            return value < other.value || (value == other.value && cell < other.cell);
        }
    };

    bool empty() const { return heap_.empty(); }
    const Entry& top() const { return heap_.front(); }

    void push(double value, CellIndex cell) {
        heap_.push_back({value, cell});
        rise(heap_.size() - 1, heap_.back());
    }

    void pop() {
        const Entry last = heap_.back();
        heap_.pop_back();
        if (heap_.empty())
            return;
        // The hole sinks to the bottom along the smallest children; what was last then rises from there.
        const std::size_t count = heap_.size();
        std::size_t hole = 0;
        for (std::size_t child = 1; child < count; child = 4 * hole + 1) {
            const std::size_t end = std::min(child + 4, count);
            std::size_t least = child;
            for (++child; child < end; ++child)
                if (heap_[child] < heap_[least])
                    least = child;
            heap_[hole] = heap_[least];
            hole = least;
        }
        rise(hole, last);
    }

private:
    void rise(std::size_t hole, Entry entry) {
        while (hole > 0) {
            const std::size_t parent = (hole - 1) / 4;
            if (!(entry < heap_[parent]))
                break;
            heap_[hole] = heap_[parent];
            hole = parent;
        }
        heap_[hole] = entry;
    }

    std::vector<Entry> heap_;  // four children to an entry
};

}  // namespace vexa::fmm
