// Adjusts images that lie in a map already but don't quite fit each other. Each gets a polynomial that leads from its
// place to the right one. The last digit of the adjustment's type is the order, as in "POLYORD2"; without a digit it is
// 1.
//
// Links between images are judged by other links, and control points by other control points: how well the tiles of one
// picture fit each other tells nothing about a survey.
#include "engine/local_map.h"
#include "engine/solution.h"

#include "adjustment_engine/documents.h"
#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/least_squares.h"
#include "platform/core/median.h"

#include <Eigen/SparseCholesky>

#include <cmath>
#include <algorithm>
#include <map>

namespace vexa {
namespace {

// A measurement in an image, and its weight.
struct WeightedSight {
    int32_t image, point;
    Coord place;
    double weight = 1;
};
struct ControlPlace {
    Coord place{};
    double deviation = INFINITY, weight = 0;  // weight relative to a single sight
    double miss = 0;                          // distance from where the images see the point, in deviations
};

// The size of a pixel on the ground, from the extent of the images' points. 0 when no image tells its columns and rows.
double cellOf(const std::vector<const BlockDescription::Image*>& images, const std::vector<Box2>& extents) {
    std::vector<double> cells;
    for (size_t i = 0; i < images.size(); ++i)
        if (images[i]->columns > 0 && images[i]->rows > 0 && extents[i].width() + extents[i].height() > 0)
            cells.push_back(std::max(extents[i].width() / images[i]->columns, extents[i].height() / images[i]->rows));
    return cells.empty() ? 0 : upperMedian(cells);
}

// The weight of an error that is so many times the usual one.
double weightOfError(double misses) { return 1 / (1 + std::pow(misses, 4)); }
constexpr double blunderFactor = 6;  // times the usual error: beyond this an observation is wrong

// Warns of the two control points in use that contradict each other most. `ground` has the places where the images see
// the points.
void warnOfContradiction(Sightings& sightings, const std::vector<ControlPlace>& controls,
                         const std::vector<Coord>& ground) {
    std::vector<size_t> usedPoints;
    for (size_t p = 0; p < controls.size(); ++p)
        if (std::isfinite(controls[p].deviation) && sightings.points[p].isUsed) usedPoints.push_back(p);
    std::array<size_t, 2> pair{};
    double maxGap = 0;
    for (const size_t a : usedPoints)
        for (const size_t b : usedPoints) {
            const double off = std::hypot(controls[a].place.x - ground[a].x - controls[b].place.x + ground[b].x,
                                          controls[a].place.y - ground[a].y - controls[b].place.y + ground[b].y);
            if (off > maxGap) {
                maxGap = off;
                pair = {a, b};
            }
        }
    if (maxGap > 0)
        sightings.warnings.push_back("Control points " + sightings.points[pair[0]].control->nameInMessages() + " and " +
                                     sightings.points[pair[1]].control->nameInMessages() +
                                     " contradict each other by " + numberText(std::round(maxGap * 100) / 100) +
                                     " m. Nothing tells which of them is right: the images lie between.");
}

// How far images still are apart at their corners after they were only shifted, although they are rotated or stretched
// against each other. 0 when no image has enough points.
double gapAtCorners(const Sightings& sightings, const std::vector<WeightedSight>& sights,
                    const std::vector<Box2>& extents) {
    const Grouping ofImage(sightings.sights, extents.size(), [](const auto& sight) { return sight.image; });
    double maxGap = 0;
    for (size_t image = 0; image < extents.size(); ++image) {
        std::vector<double> x, y;
        std::vector<Coord> offsets;
        for (const int32_t s : ofImage.of(image)) {
            const auto i = static_cast<size_t>(s);
            const bool isShared = (i > 0 && sights[i - 1].point == sights[i].point) ||
                                  (i + 1 < sights.size() && sights[i + 1].point == sights[i].point);
            if (!isShared || !sightings.sights[i].isUsed) continue;
            x.push_back(sights[i].place.x);
            y.push_back(sights[i].place.y);
            offsets.push_back(sightings.sights[i].residual);
        }
        constexpr size_t enough = 30;  // points that keep the effect of chance small
        if (offsets.size() < enough) continue;
        Eigen::MatrixXd misses(offsets.size(), 2);
        for (size_t i = 0; i < offsets.size(); ++i)
            misses.row(static_cast<Eigen::Index>(i)) << offsets[i].x, offsets[i].y;
        const Eigen::MatrixXd slope = fitPolynomial(1, x, y, misses).bottomRows(2);
        for (const double down : {-0.5, 0.5})
            maxGap = std::max(
                maxGap,
                (0.5 * extents[image].width() * slope.row(0) + down * extents[image].height() * slope.row(1)).norm());
    }
    return maxGap;
}

class Maps {
public:
    Maps(const BlockDescription& asked, int order)
        : order_(order),
          solution_(Sightings(asked, [](const BlockDescription::Image&) { return nullptr; })),
          map_(asked.unit, anyPlace()),
          extents_(sightings_.images.size()),
          longitudeTurns_(sightings_.images.size()),
          controls_(sightings_.points.size()),
          ground_(sightings_.points.size()),
          shifts_(Eigen::MatrixXd::Zero(static_cast<Eigen::Index>(sightings_.images.size()) * terms_, 2)) {
        solution_.isFlat = true;
        sightings_.unit = {map_.unit.x, map_.unit.y, 1};
        for (const Sightings::Sight& sight : sightings_.sights) {
            sights_.push_back({sight.image, sight.point, inMetres(sight.place.x, sight.place.y)});
            extents_[static_cast<size_t>(sight.image)].add(sights_.back().place);
            longitudeTurns_[static_cast<size_t>(sight.image)] = map_.turnsAt(sight.place.x);
        }
        misses_.resize(sights_.size());
        cell_ = cellOf(sightings_.images, extents_);
        Box2 all;
        for (const Box2& box : extents_) all.add(box);
        for (size_t i = 0; i < extents_.size(); ++i) {
            Box2& box = extents_[i];
            const double size = cell_ > 0 ? cell_ * std::max(sightings_.images[i]->columns, sightings_.images[i]->rows)
                                          : std::max(all.width(), all.height());
            if (box.isEmpty()) box = {0, 0, 1, 1};  // an image without points stays where it is, whatever the order
            else if (10 * std::max(box.width(), box.height()) < size)
                // Points in one spot would let the image bend without limit.
                box = box.grown(size / 2, size / 2);
        }
        constexpr double least = 1e-3;
        for (const KnownPlace& control : sightings_.controls(least))
            if (std::isfinite(control.deviations[0]))  // measuring the point in an image adds an error of about a pixel
                controls_[static_cast<size_t>(control.of)] = {inMetres(control.place[0], control.place[1]),
                                                              std::hypot(control.deviations[0], cell_), 1};
    }

    void solve(Progress& progress) {
        eachPoint([&](size_t point, size_t from, size_t) { ground_[point] = sights_[from].place; });
        locatePoints();
        constexpr int rounds = 12;
        for (int round = 0; round < rounds; ++round) {
            solvePolynomials(round);
            locatePoints();
            updateWeights(round < rounds / 2);
            progress.step();
        }
        reportPoints();
        reportSights();
        sightings_.judgeControls(1);
        if (usualOfKnown_ > blunderFactor / 2) warnOfContradiction(sightings_, controls_, ground_);
        solution_.reportImages([&](size_t image) { return modelOf(image); });
    }
    // How far shifted images are apart at their corners; 0 if that is less than a pixel.
    double visibleGap() const {
        const double gap = gapAtCorners(sightings_, sights_, extents_);
        return cell_ > 0 && gap > cell_ ? gap : 0;
    }
    double usualError() const { return usualError_; }
    Solution& solution() { return solution_; }

private:
    Coord anyPlace() const {
        if (sightings_.sights.empty()) fail(E_INVALIDARG, "No image has any points.");
        return sightings_.sights[0].place;
    }
    Coord inMetres(double x, double y) const {
        const Vector3 at = map_.metres({x, y, 0});
        return {at[0], at[1]};
    }

    // The polynomials depend on where a point lies on the ground, which is the same for all images. If they depended on
    // the images' own places, the best fit would shrink all images to one spot.
    Eigen::VectorXd row(int32_t image, Coord at) const {
        const Box2& box = extents_[static_cast<size_t>(image)];
        const double half = std::max({box.width(), box.height(), 1e-9}) / 2;
        Eigen::VectorXd values(terms_);
        polynomialRow(order_, (at.x - box.centre().x) / half, (at.y - box.centre().y) / half, values.data());
        return values;
    }
    Coord shiftAt(int32_t image, Coord at) const {
        const Eigen::RowVector2d by = row(image, at).transpose() * shifts_.middleRows(image * terms_, terms_);
        return {by[0], by[1]};
    }

    // Calls `take` for each point, with the range of its sights.
    void eachPoint(auto take) const {
        for (size_t from = 0, to; from < sights_.size(); from = to) {
            for (to = from; to < sights_.size() && sights_[to].point == sights_[from].point;) ++to;
            take(static_cast<size_t>(sights_[from].point), from, to);
        }
    }

    // Computes where the images see each point, and how far its sights and its control point are from there.
    void locatePoints() {
        eachPoint([&](size_t point, size_t from, size_t to) {
            std::vector<Coord> places;
            Coord sum{};
            double totalWeight = 0;
            for (size_t i = from; i < to; ++i) {
                const Coord by = shiftAt(sights_[i].image, ground_[point]);
                const Coord& at = places.emplace_back(sights_[i].place.x + by.x, sights_[i].place.y + by.y);
                totalWeight += sights_[i].weight;
                sum.x += sights_[i].weight * at.x;
                sum.y += sights_[i].weight * at.y;
            }
            ground_[point] = {sum.x / totalWeight, sum.y / totalWeight};
            const auto off = [&](Coord at) { return std::hypot(at.x - ground_[point].x, at.y - ground_[point].y); };
            for (size_t i = from; i < to; ++i) misses_[i] = off(places[i - from]);
            controls_[point].miss = off(controls_[point].place) / controls_[point].deviation;
        });
    }

    // What all points add to the equations of two images. A list of single entries would need gigabytes.
    using PairBlocks = std::map<std::pair<int32_t, int32_t>, Eigen::MatrixXd>;

    // Solves for the coefficients of all polynomials, with the points eliminated. x and y have the same equations.
    void solvePolynomials(int round) {
        const Eigen::Index size = shifts_.rows();
        std::vector<Eigen::Triplet<double>> entries;
        PairBlocks blocks;
        Eigen::MatrixXd values(size, 2);
        for (Eigen::Index i = 0; i < size; ++i) {
            const double by = dampingOf(static_cast<int>(i % terms_), round);
            values.row(i) = by * shifts_.row(i);
            entries.emplace_back(i, i, by);
        }
        eachPoint([&](size_t point, size_t from, size_t to) { addPoint(point, from, to, blocks, values); });
        for (const auto& [pair, block] : blocks)
            for (int a = 0; a < terms_; ++a)
                for (int b = 0; b < terms_; ++b)
                    entries.emplace_back(pair.first * terms_ + a, pair.second * terms_ + b, block(a, b));
        Eigen::SparseMatrix<double> matrix(size, size);
        matrix.setFromTriplets(entries.begin(), entries.end());
        const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
        if (solver.info() != Eigen::Success) fail(E_FAIL, "The points don't settle where the images belong.");
        shifts_ = solver.solve(values);
    }
    // The weight that holds a coefficient at its current value. Coefficients that no point determines stay as they are,
    // and images are shifted rather than bent. If coefficients were held at their first values instead, all images
    // would stay a little beside the control points. Coefficients that bend an image are released last, because images
    // that can bend freely follow wrong links.
    double dampingOf(int term, int round) const {
        constexpr int plane = 3;
        const double stiffness = static_cast<double>(sights_.size()) / static_cast<double>(extents_.size()) *
                                 std::pow(10.0, -2 * std::max(round - 2, 0));
        return term == 0 ? 1e-6 : term < plane ? 1e-3 : std::max(stiffness, 1e-3);
    }
    void addPoint(size_t point, size_t from, size_t to, PairBlocks& blocks, Eigen::MatrixXd& values) const {
        const ControlPlace& control = controls_[point];
        double totalWeight = control.weight;
        Eigen::RowVector2d mean = control.weight * Eigen::RowVector2d(control.place.x, control.place.y);
        for (size_t i = from; i < to; ++i) {
            totalWeight += sights_[i].weight;
            mean += sights_[i].weight * Eigen::RowVector2d(sights_[i].place.x, sights_[i].place.y);
        }
        mean /= totalWeight;
        for (size_t i = from; i < to; ++i) {
            const Eigen::VectorXd firstTerms = row(sights_[i].image, ground_[point]);
            const Eigen::Index at = sights_[i].image * terms_;
            values.middleRows(at, terms_) +=
                sights_[i].weight * firstTerms * (mean - Eigen::RowVector2d(sights_[i].place.x, sights_[i].place.y));
            for (size_t k = from; k < to; ++k) {
                const Eigen::VectorXd secondTerms = row(sights_[k].image, ground_[point]);
                const double weight =
                    (i == k ? sights_[i].weight : 0) - sights_[i].weight * sights_[k].weight / totalWeight;
                const std::pair images(sights_[i].image, sights_[k].image);
                blocks.try_emplace(images, Eigen::MatrixXd::Zero(terms_, terms_)).first->second +=
                    weight * firstTerms * secondTerms.transpose();
            }
        }
    }

    // Sets the weights of sights and control points for the next round.
    void updateWeights(bool isEarly) {
        std::vector<double> ofTies, ofKnown;  // errors of points that several images see, and of control points
        eachPoint([&](size_t point, size_t from, size_t to) {
            if (to - from > 1) ofTies.insert(ofTies.end(), &misses_[from], &misses_[from] + (to - from));
            if (std::isfinite(controls_[point].deviation)) ofKnown.push_back(controls_[point].miss);
        });
        if (ofTies.empty() && ofKnown.empty()) fail(E_INVALIDARG, "The images share no points.");
        // Tiles of one picture may fit each other exactly. Errors up to a tenth of a pixel are no blunders even then.
        usualError_ = std::max({ofTies.empty() ? 0 : upperMedian(ofTies), 0.1 * cell_, 1e-6});
        usualOfKnown_ = ofKnown.empty() ? 1 : std::max(upperMedian(ofKnown), 1.0);
        // The median of a few errors may be small by chance.
        mostOfKnown_ = blunderFactor * usualOfKnown_ * (1 + 4 / std::max(static_cast<double>(ofKnown.size()), 1.0));
        for (size_t i = 0; i < sights_.size(); ++i) sights_[i].weight = weightOfError(misses_[i] / (4 * usualError_));
        for (ControlPlace& control : controls_) {
            if (!std::isfinite(control.deviation)) continue;
            // When several control points are wrong, the right ones only prevail if at first the nearest count most.
            const double off = control.miss / usualOfKnown_;
            control.weight = std::pow(std::min(usualError_ / control.deviation, 1.0), 2) *
                             (isEarly ? 1 / std::max(off * off, 1.0) : weightOfError(off / (blunderFactor / 2)));
        }
    }

    void reportPoints() {
        for (size_t p = 0; p < ground_.size(); ++p) {
            const auto* told = sightings_.points[p].control;
            sightings_.points[p].place = map_.onMap({ground_[p].x, ground_[p].y, told ? told->place[2] : 0});
            if (told) sightings_.points[p].place[0] += map_.turnsAt(told->place[0]);
        }
    }
    void reportSights() {
        for (size_t i = 0; i < sights_.size(); ++i) {
            const auto point = static_cast<size_t>(sights_[i].point);
            const ControlPlace& control = controls_[point];
            const bool isControl = std::isfinite(control.deviation), fits = control.miss <= mostOfKnown_;
            const Coord by = shiftAt(sights_[i].image, ground_[point]),
                        &to = isControl && fits ? control.place : ground_[point];
            sightings_.sights[i].residual = {sights_[i].place.x + by.x - to.x, sights_[i].place.y + by.y - to.y};
            sightings_.sights[i].isUsed = misses_[i] <= blunderFactor * usualError_ && (!isControl || fits);
        }
    }
    // Gives the polynomial in map coordinates, and its inverse.
    Json modelOf(size_t image) const {
        std::vector<double> x, y;
        Eigen::MatrixXd newPlaces(36, 2), oldPlaces(36, 2);
        const Box2 box = extents_[image].grown(1, 1);
        for (int k = 0; k < 36; ++k) {
            const Coord at{box.xMin + box.width() * (k % 6) / 5, box.yMin + box.height() * (k / 6) / 5},
                by = shiftAt(static_cast<int32_t>(image), at);
            Vector3 to = map_.onMap({at.x, at.y, 0}), from = map_.onMap({at.x - by.x, at.y - by.y, 0});
            to[0] += longitudeTurns_[image];
            from[0] += longitudeTurns_[image];
            x.push_back(from[0]);
            y.push_back(from[1]);
            oldPlaces.row(k) << from[0], from[1];
            newPlaces.row(k) << to[0], to[1];
        }
        const int storedOrder = std::max(order_, 1);
        const Eigen::MatrixXd forward = fitPolynomial(storedOrder, x, y, newPlaces);
        const Eigen::VectorXd nowX = newPlaces.col(0), nowY = newPlaces.col(1);
        const Eigen::MatrixXd reverse =
            fitPolynomial(storedOrder, std::span(nowX.data(), 36), std::span(nowY.data(), 36), oldPlaces);
        Json parameters = Json::array();
        for (const Eigen::MatrixXd* polynomial : {&forward, &reverse})
            for (const int column : {0, 1})
                for (Eigen::Index k = 0; k < polynomial->rows(); ++k) parameters.push_back((*polynomial)(k, column));
        return Json{{names::type, names::polynomial}, {names::order, storedOrder}, {names::parameters, parameters}};
    }

    const int order_, terms_ = polynomialTerms(order_);
    Solution solution_;
    Sightings& sightings_ = solution_.sightings;
    const LocalMap map_;
    std::vector<WeightedSight> sights_;  // sorted by point
    std::vector<double> misses_;         // one for each sight
    std::vector<Box2> extents_;
    std::vector<double> longitudeTurns_;  // degrees by which each image's longitudes are a full turn off; it keeps them
    double cell_ = 0;                     // the size of a pixel, in metres
    std::vector<ControlPlace> controls_;  // one for each point, like ground_
    std::vector<Coord> ground_;
    Eigen::MatrixXd shifts_;
    double usualError_ = 0, usualOfKnown_ = 0, mostOfKnown_ = 0;
};

}  // namespace

Solution adjustMaps(const BlockDescription& asked, Progress& progress) {
    const char last = asked.type.back();
    const int order = last >= '0' && last <= '3' ? last - '0' : 1;
    Maps maps(asked, order);
    progress.beginStage(0.9);
    maps.solve(progress);
    const double gap = order == 0 ? maps.visibleGap() : 0;
    if (gap > 0 && asked.hasOption(names::turnMaps, "1")) {
        // Images that are bent in themselves, such as satellite images over hills, seem to be turned, too. To turn them
        // would bend the whole map, so images are only turned if they fit clearly better then.
        Maps turned(asked, 1);
        turned.solve(progress);
        constexpr double clearly = 4;
        if (clearly * turned.usualError() < maps.usualError()) return std::move(turned.solution());
    } else if (gap > 0) {
        maps.solution().messages.push_back(
            "Images are turned or stretched beside each other, by " + numberText(std::round(gap * 100) / 100) +
            " m at their corners, and were only shifted. An adjustment of the type \"POLYORD\" turns them, too.");
    }
    return std::move(maps.solution());
}

}  // namespace vexa
