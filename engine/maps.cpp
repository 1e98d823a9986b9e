// Images that lie in a map already and don't quite meet: each gets a polynomial from where it is to where it belongs. The last
// digit of the type's name is the order, "POLYORD2"; without one it is 1.
#include "engine/solution.h"

#include "adjustment_engine/documents.h"
#include "platform/com/error.h"
#include "platform/core/least_squares.h"

#include <Eigen/SparseCholesky>

#include <cmath>
#include <algorithm>

namespace vexa {
namespace {

// A sight as its image has it, and how much it counts.
struct Seen {
    int32_t image, point;
    Coord place;
    double weight = 1;
};
struct Known {
    Coord place{};
    double weight = 0;  // beside one sight
};

}  // namespace

Solution adjustMaps(const BlockDescription& asked) {
    if (asked.unit.find("egree") != std::string::npos)
        fail(E_INVALIDARG, "Images are fitted to one another in a map of metres or feet, and not of degrees.");
    const double metres = asked.unit.find("oot") != std::string::npos ? 0.3048 : 1;
    const int order = asked.type.back() >= '0' && asked.type.back() <= '3' ? asked.type.back() - '0' : 1;
    const int terms = polynomialTerms(order);

    Solution solution(Sightings(asked, [](const BlockDescription::Image&) { return nullptr; }));
    solution.isFlat = true;
    Sightings& seen = solution.seen;
    seen.unit = {metres, metres, metres};
    if (seen.sights.empty()) fail(E_INVALIDARG, "No image has any points.");
    std::vector<Seen> sights;
    std::vector<Box2> extents(seen.images.size());
    for (const Sightings::Sight& sight : seen.sights) {
        sights.push_back({sight.image, sight.point, sight.at});
        extents[static_cast<size_t>(sight.image)].add(sight.at);
    }
    std::vector<Known> known(seen.points.size());
    for (const KnownPlace& control : seen.controls(0))
        known[static_cast<size_t>(control.of)] = {{control.place[0], control.place[1]}, 10};

    // Points are eliminated: what is left are the polynomials' shifts, for x and y with the same equations.
    const auto size = static_cast<Eigen::Index>(extents.size()) * terms;
    Eigen::MatrixXd shifts = Eigen::MatrixXd::Zero(size, 2);
    const auto row = [&](const Seen& sight) {
        const Box2& box = extents[static_cast<size_t>(sight.image)];
        const double half = std::max({box.width(), box.height(), 1e-9}) / 2;
        Eigen::VectorXd values(terms);
        polynomialRow(order, (sight.place.x - box.centre().x) / half, (sight.place.y - box.centre().y) / half,
                      values.data());
        return values;
    };
    const auto movedPlace = [&](const Seen& sight) {
        const Eigen::RowVector2d by = row(sight).transpose() * shifts.middleRows(sight.image * terms, terms);
        return Coord{sight.place.x + by[0], sight.place.y + by[1]};
    };
    std::vector<Coord> ground(known.size());
    std::vector<double> misses(sights.size());
    double usual = 0;
    for (int round = 0; round < 12; ++round) {
        std::vector<Eigen::Triplet<double>> entries;
        // What nothing moves stays where it is by now. Held at its first place, all would lie a trifle beside the control points,
        // and where tiles of one picture meet exactly, a trifle counts as a blunder.
        constexpr double hold = 1e-4;
        Eigen::MatrixXd values = hold * shifts;
        for (Eigen::Index i = 0; i < size; ++i) entries.emplace_back(i, i, hold);
        for (size_t from = 0, to; from < sights.size(); from = to) {
            for (to = from; to < sights.size() && sights[to].point == sights[from].point;) ++to;
            const Known& control = known[static_cast<size_t>(sights[from].point)];
            double all = control.weight;
            Eigen::RowVector2d mean = control.weight * Eigen::RowVector2d(control.place.x, control.place.y);
            for (size_t i = from; i < to; ++i)
                all += sights[i].weight,
                    mean += sights[i].weight * Eigen::RowVector2d(sights[i].place.x, sights[i].place.y);
            mean /= all;
            for (size_t i = from; i < to; ++i) {
                const Eigen::VectorXd first = row(sights[i]);
                const Eigen::Index at = sights[i].image * terms;
                values.middleRows(at, terms) +=
                    sights[i].weight * first * (mean - Eigen::RowVector2d(sights[i].place.x, sights[i].place.y));
                for (size_t k = from; k < to; ++k) {
                    const Eigen::VectorXd second = row(sights[k]);
                    const double weight = (i == k ? sights[i].weight : 0) - sights[i].weight * sights[k].weight / all;
                    for (int a = 0; a < terms; ++a)
                        for (int b = 0; b < terms; ++b)
                            entries.emplace_back(at + a, sights[k].image * terms + b, weight * first[a] * second[b]);
                }
            }
        }
        Eigen::SparseMatrix<double> matrix(size, size);
        matrix.setFromTriplets(entries.begin(), entries.end());
        const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
        if (solver.info() != Eigen::Success) fail(E_FAIL, "The points don't settle where the images belong.");
        shifts = solver.solve(values);

        std::vector<double> tied;  // of points that say something
        for (size_t from = 0, to; from < sights.size(); from = to) {
            for (to = from; to < sights.size() && sights[to].point == sights[from].point;) ++to;
            const auto point = static_cast<size_t>(sights[from].point);
            double all = known[point].weight;
            Coord sum{known[point].place.x * all, known[point].place.y * all};
            for (size_t i = from; i < to; ++i) {
                const Coord at = movedPlace(sights[i]);
                all += sights[i].weight, sum.x += sights[i].weight * at.x, sum.y += sights[i].weight * at.y;
            }
            ground[point] = {sum.x / all, sum.y / all};
            for (size_t i = from; i < to; ++i) {
                const Coord at = movedPlace(sights[i]);
                misses[i] = std::hypot(at.x - ground[point].x, at.y - ground[point].y);
                if (to - from > 1 || known[point].weight > 0) tied.push_back(misses[i]);
            }
        }
        if (tied.empty()) fail(E_INVALIDARG, "The images share no points.");
        const auto middle = tied.begin() + static_cast<ptrdiff_t>(tied.size() / 2);
        std::ranges::nth_element(tied, middle);
        usual = std::max(*middle, 1e-6);
        for (size_t i = 0; i < sights.size(); ++i) sights[i].weight = 1 / (1 + std::pow(misses[i] / (4 * usual), 4));
    }

    for (size_t p = 0; p < ground.size(); ++p) {
        const auto* told = seen.points[p].known;
        seen.points[p].place = {ground[p].x, ground[p].y, told ? told->place[2] : 0};
    }
    for (size_t i = 0; i < sights.size(); ++i) {
        const Coord at = movedPlace(sights[i]), &to = ground[static_cast<size_t>(sights[i].point)];
        seen.sights[i].missed = {(at.x - to.x) * metres, (at.y - to.y) * metres};
        seen.sights[i].used = misses[i] <= 6 * usual;
    }
    solution.tellImages([&](size_t image) {
        // In plain coordinates, and the way back.
        std::vector<double> x, y;
        Eigen::MatrixXd now(36, 2), before(36, 2);
        const Box2 box = extents[image].isEmpty() ? Box2{0, 0, 1, 1} : extents[image].grown(1, 1);
        for (int k = 0; k < 36; ++k) {
            const Seen corner{static_cast<int32_t>(image),
                              0,
                              {box.xMin + box.width() * (k % 6) / 5, box.yMin + box.height() * (k / 6) / 5}};
            const Coord at = movedPlace(corner);
            x.push_back(corner.place.x), y.push_back(corner.place.y);
            before.row(k) << corner.place.x, corner.place.y;
            now.row(k) << at.x, at.y;
        }
        const int written = std::max(order, 1);
        const Eigen::MatrixXd forward = fitPolynomial(written, x, y, now);
        const Eigen::VectorXd nowX = now.col(0), nowY = now.col(1);
        const Eigen::MatrixXd reverse =
            fitPolynomial(written, std::span(nowX.data(), 36), std::span(nowY.data(), 36), before);
        Json parameters = Json::array();
        for (const Eigen::MatrixXd* way : {&forward, &reverse})
            for (const int column : {0, 1})
                for (Eigen::Index k = 0; k < way->rows(); ++k) parameters.push_back((*way)(k, column));
        return Json{{names::type, names::polynomial}, {names::order, written}, {names::parameters, parameters}};
    });
    return solution;
}

}  // namespace vexa
