/*
 * Reads and writes links as text, and finds those that don't fit a transformation. Both searches
 * rest on `missesOf`, which fits to some of the links and then measures all of them, in units of
 * the sources. `findBlunders` begins with random small samples and grows the set of good links
 * from the best one; `findWorst` begins with all links and drops one at a time. Both return
 * falling indices, so that a caller can remove one link after another without moving those still
 * to be removed.
 */
#include "registration/pairs/links.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/geometry/planar.h"
#include "xform/poly2.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>
#include <random>
#include <sstream>

namespace vexa {
namespace {

constexpr int32_t perspective = -3, shift = -2;  // all other orders are those of polynomials

// A link gives two equations, so the eight unknowns of a perspective take four links and a shift
// takes one.
constexpr size_t neededFor(int32_t order) {
    return order == perspective ? 4 : order == shift ? 1 : Poly2::leastPoints(order);
}

// Fits a transformation from the targets to the sources of some links. Tells how far the source of each link lies from
// where it leads; no result when these links don't determine it.
std::optional<std::vector<Coord>> missesOf(const Links& links, int32_t order, std::span<const size_t> some) {
    // Begins as the targets of all links, not just of `some`, and is transformed in place.
    std::vector<Coord> sources, targets, misses = links.to;
    for (const size_t i : some) {
        sources.push_back(links.from[i]);
        targets.push_back(links.to[i]);
    }
    // A fit that fails is no error here: callers drop the sample or stop refining.
    try {
        if (order == perspective) std::ranges::transform(misses, misses.begin(), fitProjective(targets, sources));
        else Poly2::fit(order == shift ? Poly2::shift : order, targets, sources).apply(misses);
    } catch (const Failure&) {
        return std::nullopt;
    }
    for (size_t i = 0; i < misses.size(); ++i)
        misses[i] = {links.from[i].x - misses[i].x, links.from[i].y - misses[i].y};
    return misses;
}

// Judges each axis by itself, so a miss of (3, 4) counts as 4 and not 5. This goes with the usual
// miss in `findBlunders`, which is also that of one coordinate.
double largerPart(Coord miss) { return std::max(std::fabs(miss.x), std::fabs(miss.y)); }

}  // namespace

Links readLinkFile(const std::string& path) {
    Links links;
    std::string content = readFile(path);
    if (content.starts_with("\xEF\xBB\xBF")) content.erase(0, 3);  // editors may begin it with a byte order mark
    std::istringstream lines(std::move(content));
    bool isFirst = true;
    for (std::string line; std::getline(lines, line); isFirst = false) {
        // Dividers in a row count as one, and the carriage return of a Windows line vanishes as a
        // blank.
        std::ranges::replace(line, ',', ' ');
        std::istringstream words(line);
        std::vector<std::string> fields;
        for (std::string word; words >> word;) fields.push_back(word);
        // Just the words "Link table" are a title. Any other first line that isn't a link ends the
        // reading with no links.
        if (isFirst && fields.size() == 2 && fields[0] == "Link" && fields[1] == "table") continue;
        if (fields.empty()) break;
        int64_t id = 0;
        // With four fields the first is always a coordinate. With more, it is an id when it is
        // written as an integer: "1 512.25 -7 1 2" has one, while "512.0 -7 1 2 0.5" begins with
        // its x.
        const bool isCounted =
            fields.size() > 4 && fields[0].find_first_of(".eE") == std::string::npos && readInteger(fields[0], id);
        std::array<double, 4> numbers{};
        bool isWhole = fields.size() >= 4;
        for (size_t i = 0; i < 4 && isWhole; ++i)
            isWhole = readNumber(fields[i + isCounted], numbers[i]) && std::isfinite(numbers[i]);
        if (!isWhole || numbers == std::array<double, 4>{}) break;
        links.add({numbers[0], numbers[1]}, {numbers[2], numbers[3]});
    }
    return links;
}

// Needs a transformed point for each link, in the same order. The misses are targets minus these
// points.
void writeLinkFile(const std::string& path, const Links& links, const std::vector<Coord>& transformedPoints) {
    std::string text;
    const auto add = [&](double value, char end) {
        std::string number = numberText(value);
        // The letters spare exponents, "nan" and "inf", which ".0" would spoil.
        if (number.find_first_of(".en") == std::string::npos)
            number += ".0";  // an integer in front would be taken for an id
        text += number + end;
    };
    for (size_t i = 0; i < links.size(); ++i) {
        const Coord miss{links.to[i].x - transformedPoints[i].x, links.to[i].y - transformedPoints[i].y};
        for (const double value : {links.from[i].x, links.from[i].y, links.to[i].x, links.to[i].y, miss.x, miss.y})
            add(value, '\t');
        add(std::hypot(miss.x, miss.y), '\n');
    }
    replaceFile(path, text);
}

std::vector<size_t> findBlunders(const Links& links, int32_t order, double sigma, double tolerance) {
    const size_t count = links.size(), minLinks = neededFor(order);
    // With fewer than three links to spare, nearly any sample would seem to fit.
    if (count < minLinks + 3) return {};
    // The fixed seed makes equal links give equal results.
    std::mt19937 random(5489);
    std::vector<size_t> places(count), keptLinks;
    std::iota(places.begin(), places.end(), 0);
    // Least median of squares (Rousseeuw 1984): of many fits through a few links each, the one whose better half of all
    // links lies closest.
    const size_t half = (count + minLinks + 1) / 2;
    double leastMedian = INFINITY;
    std::vector<Coord> bestMisses;
    for (int round = 0; round < 1000; ++round) {
        // Shuffles only the front of the list, which gives different links each time. The list
        // stays a permutation and needs no reset.
        for (size_t i = 0; i < minLinks; ++i) std::swap(places[i], places[i + random() % (count - i)]);
        const auto misses = missesOf(links, order, std::span(places).first(minLinks));
        if (!misses) continue;
        std::vector<double> off;
        // NaN would break the ordering that `nth_element` relies on, so a miss that isn't finite
        // counts as infinitely far.
        for (const Coord miss : *misses) off.push_back(std::isfinite(miss.x + miss.y) ? largerPart(miss) : INFINITY);
        std::nth_element(off.begin(), off.begin() + static_cast<ptrdiff_t>(half - 1), off.end());
        if (off[half - 1] < leastMedian) {
            leastMedian = off[half - 1];
            bestMisses = *misses;
        }
    }
    if (bestMisses.empty()) return {};
    // The factor 1.4826 turns the median of normal errors into their standard deviation, and the
    // bracket makes up for few links. With 30 links and a shift, the median is multiplied by about
    // 1.74.
    double usualMiss = 1.4826 * (1 + 5.0 / static_cast<double>(count - minLinks)) * leastMedian;
    for (int round = 0; round < 10; ++round) {
        std::vector<size_t> now;
        for (size_t i = 0; i < count; ++i)
            if (largerPart(bestMisses[i]) <= std::max(sigma * usualMiss, tolerance)) now.push_back(i);
        // Ends when the set no longer changes. The second test keeps the divisor below above zero;
        // if it holds in the first round, no links are kept and the result is empty.
        if (now == keptLinks || now.size() < minLinks + 1) break;
        keptLinks = now;
        const auto misses = missesOf(links, order, keptLinks);
        if (!misses) break;
        bestMisses = *misses;
        double sum = 0;
        for (const size_t i : keptLinks) sum += bestMisses[i].x * bestMisses[i].x + bestMisses[i].y * bestMisses[i].y;
        // Halved, as each link has two coordinates; the links that the fit uses up don't count.
        usualMiss = std::sqrt(sum / 2 / static_cast<double>(keptLinks.size() - minLinks));
    }
    std::vector<size_t> wrong;
    for (size_t i = count; i-- > 0;)
        if (!std::ranges::binary_search(keptLinks, i)) wrong.push_back(i);
    // When less than half of the links agree, there is no telling which ones are wrong. The binary
    // search above works because links are kept in rising order.
    return keptLinks.size() < half ? std::vector<size_t>() : wrong;
}

std::vector<size_t> findWorst(const Links& links, int32_t order, double mostRMS) {
    std::vector<size_t> keptLinks(links.size()), removedLinks;
    std::iota(keptLinks.begin(), keptLinks.end(), 0);
    // Stops here even if the error is still too large: for a shift, two links always stay.
    while (keptLinks.size() > 2 * neededFor(order)) {
        const auto misses = missesOf(links, order, keptLinks);
        if (!misses) break;
        double sum = 0;
        const auto off = [&](size_t i) { return std::hypot((*misses)[i].x, (*misses)[i].y); };
        for (const size_t i : keptLinks) sum += off(i) * off(i);
        if (std::sqrt(sum / static_cast<double>(keptLinks.size())) <= mostRMS) break;
        const auto worst = std::ranges::max_element(keptLinks, {}, off);
        removedLinks.push_back(*worst);
        // Only one goes before the next fit, since a bad link bends the fit and makes good ones
        // look wrong.
        keptLinks.erase(worst);
    }
    std::ranges::sort(removedLinks, std::ranges::greater{});
    return removedLinks;
}

}  // namespace vexa
