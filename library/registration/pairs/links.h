// Links tell where places of an image belong on the map. They come from files, from tables of points or from another image, and
// some of them may be wrong.
#pragma once

#include "platform/geometry/shape.h"

#include <cmath>
#include <string>
#include <vector>

namespace vexa {

struct Links {
    std::vector<Coord> from, to;
    std::vector<double> heights;  // of the targets; not-a-number where nobody tells them
    size_t size() const { return from.size(); }
    void add(Coord source, Coord target, double height = NAN) {
        from.push_back(source), to.push_back(target), heights.push_back(height);
    }
    void remove(size_t index) {
        const auto place = static_cast<ptrdiff_t>(index);
        from.erase(from.begin() + place), to.erase(to.begin() + place), heights.erase(heights.begin() + place);
    }
};

// Lines with four numbers, or with a whole one in front that counts them, divided by tabulators, commas or blanks; what follows
// the four doesn't matter. The first line may be a title. It ends with a line of zeros, or with one that holds no numbers.
Links readLinkFile(const std::string& path);
// The same with how far each transformed source misses its target along x, along y and in all.
void writeLinkFile(const std::string& path, const Links& links, const std::vector<Coord>& transformed);

// Polynomials of an order from 1 to 3, -2 for a shift, -3 for a perspective: those links are wrong that lie off the one that most
// of them obey, by more than `sigma` times what is usual among these and by more than `tolerance`. Gives their places in the list,
// from the last. None when too few are left to tell.
std::vector<size_t> findBlunders(const Links& links, int32_t order, double sigma, double tolerance);
// From then on the worst goes as long as the root mean square of all is above this, but twice what the order needs always stays.
std::vector<size_t> findWorst(const Links& links, int32_t order, double mostRMS);

}  // namespace vexa
