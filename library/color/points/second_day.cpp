#include "color/points/second_day.h"

#include <Eigen/QR>

#include <cmath>
#include <numbers>
#include <numeric>

namespace vexa {
namespace {

// Images that are tied together, and their levels beside light that bends softly over all of them.
struct Group {
    std::vector<size_t> images;
    Eigen::MatrixXd places, soft;  // what such light explains is any sum of these columns
    Eigen::VectorXd levels;

    Eigen::Index count() const { return levels.size(); }
    Eigen::Index free() const { return count() - soft.cols() - 1; }  // levels that not even two days explain

    // From one day to the other, and the squares that it explains; none where it would be soft light itself.
    std::pair<double, double> stepBetween(const Eigen::VectorXd& days) const {
        constexpr double leastOwn = 0.05;
        const double own = days.squaredNorm() - (soft.transpose() * days).squaredNorm(), shared = days.dot(levels);
        return own < leastOwn ? std::pair(0.0, 0.0) : std::pair(shared / own, shared * shared / own);
    }

    // What `days` of all images say of these.
    Eigen::VectorXd own(const std::vector<double>& days) const {
        Eigen::VectorXd found(count());
        for (Eigen::Index i = 0; i < count(); ++i) found[i] = days[images[static_cast<size_t>(i)]];
        return found;
    }
};

constexpr double moreEven = 2.5;  // so many times, levels are with two days

// Those with enough images.
std::vector<Group> groupsIn(const std::vector<PointColors>& colors, const SideLight& light) {
    constexpr Eigen::Index leastFree = 6;
    constexpr double rounding = 1e-9;  // images in a row have places along it alone
    std::vector<Group> all(static_cast<size_t>(light.count())), groups;
    for (size_t image = 0; image < colors.size(); ++image)
        if (!colors[image].isZero()) all[static_cast<size_t>(light.groupOf(image))].images.push_back(image);
    for (Group& group : all) {
        const auto count = static_cast<Eigen::Index>(group.images.size());
        if (count <= leastFree) continue;
        group.places.resize(count, 2), group.levels.resize(count);
        for (Eigen::Index i = 0; i < count; ++i) {
            const size_t image = group.images[static_cast<size_t>(i)];
            group.places.row(i) = light.middles[image], group.levels[i] = colors[image][0];
        }
        group.places.rowwise() -= group.places.colwise().mean().eval();
        Eigen::MatrixXd bends(count, 6);
        for (Eigen::Index i = 0; i < count; ++i)
            bends.row(i) = termsOf({0, group.places(i, 0), group.places(i, 1), 0}, bends.cols());
        Eigen::ColPivHouseholderQR<Eigen::MatrixXd> factors(count, bends.cols());
        factors.setThreshold(rounding).compute(bends);
        group.soft = factors.householderQ() * Eigen::MatrixXd::Identity(count, factors.rank());
        group.levels -= group.soft * (group.soft.transpose() * group.levels);
        if (group.free() >= leastFree) groups.push_back(std::move(group));
    }
    return groups;
}

// All days whose images lie between two parallel lines, or on one side of a line: 1 for these, and 0 for the others.
template<class Visit> void eachDay(const Group& group, Eigen::Index few, Visit&& visit) {
    constexpr int directions = 8;
    constexpr Eigen::Index lines = 40;
    const Eigen::Index count = group.count(), step = std::max<Eigen::Index>(count / lines, 1);
    std::vector<Eigen::Index> order(group.images.size());
    std::iota(order.begin(), order.end(), 0);
    for (int turn = 0; turn < directions; ++turn) {
        const double angle = turn * std::numbers::pi / directions;
        const Eigen::VectorXd along = group.places * Eigen::Vector2d(std::cos(angle), std::sin(angle));
        std::ranges::sort(order, {}, [&](Eigen::Index i) { return along[i]; });
        for (Eigen::Index from = 0; from + few < count; from += from == 0 ? few : step) {
            Eigen::VectorXd day = Eigen::VectorXd::Zero(count);
            for (Eigen::Index end = from; end < count - few;) {
                day[order[static_cast<size_t>(end++)]] = 1;
                if (end - from >= few && (end - from - few) % step == 0) visit(day);
            }
        }
    }
}

// All 0 if there is but one.
Eigen::VectorXd daysOf(const Group& group) {
    constexpr double surely = 8;
    const Eigen::Index few = group.count() / 5;
    double most = 0, next = 0;
    Eigen::VectorXd found = Eigen::VectorXd::Zero(group.count());
    eachDay(group, few, [&](const Eigen::VectorXd& day) {
        if (const double told = group.stepBetween(day).second; told > most) most = told, found = day;
    });
    eachDay(group, few, [&](const Eigen::VectorXd& day) {
        const double others = (day - found).squaredNorm();
        if (std::min(others, static_cast<double>(group.count()) - others) > static_cast<double>(few))
            next = std::max(next, group.stepBetween(day).second);
    });
    // Exposures that differ anyhow lie near some step, too, and then near others. In three strips one day may end within the second,
    // from either side: nothing tells which.
    const double all = group.levels.squaredNorm(), chance = std::exp(surely / static_cast<double>(group.free()));
    if (chance * (all - most) >= std::min(all - next, all / moreEven)) found.setZero();
    return found.array() - found.mean();
}

}  // namespace

std::vector<double> findDays(const std::vector<PointColors>& colors, const SideLight& light) {
    std::vector<double> days;
    for (const Group& group : groupsIn(colors, light))
        if (const Eigen::VectorXd own = daysOf(group); !own.isZero()) {
            days.resize(colors.size());
            for (Eigen::Index i = 0; i < own.size(); ++i) days[group.images[static_cast<size_t>(i)]] = own[i];
        }
    return days;
}

bool areDays(const std::vector<PointColors>& colors, const SideLight& light) {
    return std::ranges::all_of(groupsIn(colors, light), [&](const Group& group) {
        const Eigen::VectorXd days = group.own(light.days);
        const double all = group.levels.squaredNorm();
        return days.isZero() || all > moreEven * (all - group.stepBetween(days).second);
    });
}

std::vector<double> stepsOfDays(const std::vector<PointColors>& colors, const SideLight& light) {
    std::vector<double> steps(colors.size());
    for (const Group& group : groupsIn(colors, light)) {
        Eigen::VectorXd days = group.own(light.days);
        days *= group.stepBetween(days).first;
        for (Eigen::Index i = 0; i < days.size(); ++i) steps[group.images[static_cast<size_t>(i)]] = days[i];
    }
    return steps;
}

std::vector<SharedPlace> withoutSteps(std::vector<SharedPlace> points, const std::vector<double>& steps) {
    for (SharedPlace& point : points)
        for (ColorSight& sight : point) sight.value -= steps[static_cast<size_t>(sight.image)];
    return points;
}

}  // namespace vexa
