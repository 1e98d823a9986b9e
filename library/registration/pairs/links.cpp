#include "registration/pairs/links.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/geometry/planar.h"

#include <Eigen/Dense>

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>
#include <random>
#include <sstream>

namespace vexa {
namespace {

constexpr size_t neededFor(int32_t order) {
    return order == -3 ? 4 : order == -2 ? 1 : static_cast<size_t>((order + 1) * (order + 2) / 2);
}

// Fits a transformation to some of the links, and gives the residuals of all: how far each source lies from its target,
// transformed back. No result when these links don't determine the transformation. Places are scaled to a size near 1
// first.
class BackwardFit {
public:
    BackwardFit(const Links& links, int32_t order) : order_(order) {
        const auto normal = [](const std::vector<Coord>& places) {
            Box2 box;
            for (const Coord p : places) box.add(p);
            const double size = std::max({box.width(), box.height(), 1e-300}) / 2;
            const Coord middle = box.centre();
            return Affine{1 / size, 0, -middle.x / size, 0, 1 / size, -middle.y / size};
        };
        const Affine from = normal(links.from), to = order == -2 ? from : normal(links.to);
        scale_ = 1 / from.a;
        for (const Coord p : links.from) from_.push_back(from(p));
        for (const Coord p : links.to) to_.push_back(to(p));
    }
    std::optional<std::vector<Coord>> misses(std::span<const size_t> some) const {
        std::vector<Coord> back;
        if (order_ == -3) {
            std::vector<Coord> sources, targets;
            for (const size_t i : some) {
                sources.push_back(from_[i]);
                targets.push_back(to_[i]);
            }
            try {
                const Projective way = fitProjective(targets, sources);
                for (const Coord p : to_) back.push_back(way(p));
            } catch (const Failure&) {
                return std::nullopt;
            }
        } else {
            const auto terms = static_cast<Eigen::Index>(neededFor(order_));
            Eigen::MatrixXd matrix(static_cast<Eigen::Index>(some.size()), terms), values(matrix.rows(), 2);
            for (Eigen::Index i = 0; i < matrix.rows(); ++i) {
                const size_t link = some[static_cast<size_t>(i)];
                const Coord shift = order_ == -2 ? to_[link] : Coord{0, 0};
                matrix.row(i) = basis(to_[link]);
                values.row(i) << from_[link].x - shift.x, from_[link].y - shift.y;
            }
            const Eigen::ColPivHouseholderQR<Eigen::MatrixXd> solver(matrix);
            if (solver.rank() < terms) return std::nullopt;
            const Eigen::MatrixXd way = solver.solve(values);
            for (const Coord p : to_) {
                const Eigen::RowVectorXd at = basis(p) * way;
                const Coord shift = order_ == -2 ? p : Coord{0, 0};
                back.push_back({at(0) + shift.x, at(1) + shift.y});
            }
        }
        for (size_t i = 0; i < back.size(); ++i)
            back[i] = {(from_[i].x - back[i].x) * scale_, (from_[i].y - back[i].y) * scale_};
        return back;
    }

private:
    Eigen::RowVectorXd basis(Coord p) const {
        Eigen::RowVectorXd terms(static_cast<Eigen::Index>(neededFor(order_)));
        Eigen::Index i = 0;
        for (int32_t degree = 0; degree <= std::max(order_, 0); ++degree)
            for (int32_t y = 0; y <= degree; ++y) terms(i++) = std::pow(p.x, degree - y) * std::pow(p.y, y);
        return terms;
    }
    const int32_t order_;
    double scale_ = 1;
    std::vector<Coord> from_, to_;
};

double longer(Coord miss) { return std::max(std::fabs(miss.x), std::fabs(miss.y)); }

}  // namespace

Links readLinkFile(const std::string& path) {
    Links links;
    std::string content = readFile(path);
    if (content.starts_with("\xEF\xBB\xBF")) content.erase(0, 3);  // editors may begin it with a byte order mark
    std::istringstream lines(std::move(content));
    bool isFirst = true;
    for (std::string line; std::getline(lines, line); isFirst = false) {
        std::ranges::replace(line, ',', ' ');
        std::istringstream words(line);
        std::vector<std::string> fields;
        for (std::string word; words >> word;) fields.push_back(word);
        if (isFirst && fields.size() == 2 && fields[0] == "Link" && fields[1] == "table") continue;
        if (fields.empty()) break;
        int64_t id = 0;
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

void writeLinkFile(const std::string& path, const Links& links, const std::vector<Coord>& transformed) {
    std::string text;
    const auto add = [&](double value, char end) {
        std::string number = numberText(value);
        if (number.find_first_of(".en") == std::string::npos)
            number += ".0";  // an integer in front would be taken for an id
        text += number + end;
    };
    for (size_t i = 0; i < links.size(); ++i) {
        const Coord miss{links.to[i].x - transformed[i].x, links.to[i].y - transformed[i].y};
        for (const double value : {links.from[i].x, links.from[i].y, links.to[i].x, links.to[i].y, miss.x, miss.y})
            add(value, '\t');
        add(std::hypot(miss.x, miss.y), '\n');
    }
    replaceFile(path, text);
}

std::vector<size_t> findBlunders(const Links& links, int32_t order, double sigma, double tolerance) {
    const size_t count = links.size(), needed = neededFor(order);
    if (count < needed + 3) return {};
    const BackwardFit fit(links, order);
    std::mt19937 random(5489);
    std::vector<size_t> places(count), kept;
    std::iota(places.begin(), places.end(), 0);
    // Least median of squares (Rousseeuw 1984): of many fits through a few links each, the one whose better half of all
    // links lies closest.
    const size_t half = (count + needed + 1) / 2;
    double least = INFINITY;
    std::vector<Coord> best;
    for (int round = 0; round < 1000; ++round) {
        for (size_t i = 0; i < needed; ++i) std::swap(places[i], places[i + random() % (count - i)]);
        const auto misses = fit.misses(std::span(places).first(needed));
        if (!misses) continue;
        std::vector<double> off;
        for (const Coord miss : *misses) off.push_back(std::isfinite(miss.x + miss.y) ? longer(miss) : INFINITY);
        std::nth_element(off.begin(), off.begin() + static_cast<ptrdiff_t>(half - 1), off.end());
        if (off[half - 1] < least) {
            least = off[half - 1];
            best = *misses;
        }
    }
    if (best.empty()) return {};
    double usual = 1.4826 * (1 + 5.0 / static_cast<double>(count - needed)) * least;
    for (int round = 0; round < 10; ++round) {
        std::vector<size_t> now;
        for (size_t i = 0; i < count; ++i)
            if (longer(best[i]) <= std::max(sigma * usual, tolerance)) now.push_back(i);
        if (now == kept || now.size() < needed + 1) break;
        kept = now;
        const auto misses = fit.misses(kept);
        if (!misses) break;
        best = *misses;
        double sum = 0;
        for (const size_t i : kept) sum += best[i].x * best[i].x + best[i].y * best[i].y;
        usual = std::sqrt(sum / 2 / static_cast<double>(kept.size() - needed));
    }
    std::vector<size_t> wrong;
    for (size_t i = count; i-- > 0;)
        if (!std::ranges::binary_search(kept, i)) wrong.push_back(i);
    return kept.size() < half ? std::vector<size_t>() : wrong;
}

std::vector<size_t> findWorst(const Links& links, int32_t order, double mostRMS) {
    const BackwardFit fit(links, order);
    std::vector<size_t> kept(links.size()), removed;
    std::iota(kept.begin(), kept.end(), 0);
    while (kept.size() > 2 * neededFor(order)) {
        const auto misses = fit.misses(kept);
        if (!misses) break;
        double sum = 0;
        const auto off = [&](size_t i) { return std::hypot((*misses)[i].x, (*misses)[i].y); };
        for (const size_t i : kept) sum += off(i) * off(i);
        if (std::sqrt(sum / static_cast<double>(kept.size())) <= mostRMS) break;
        const auto worst = std::ranges::max_element(kept, {}, off);
        removed.push_back(*worst);
        kept.erase(worst);
    }
    std::ranges::sort(removed, std::ranges::greater{});
    return removed;
}

}  // namespace vexa
