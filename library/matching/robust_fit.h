// RANSAC (Fischler and Bolles 1981): finds the model that most observations obey, however wrong the others are. The
// random samples have a fixed seed, so that the same observations always give the same answer.
//
//     if (const auto fit = robustFit<PerspectiveModel>(pairs, 3)) use(fit->model, fit->fits);
//
// A model names its type of `Observation` and how many make a sample (`needed`), and `distance` tells the error of an
// observation. `fitted` fits a model to any number of observations: to samples, then to all that obey it. A model may
// have `through` instead, which returns all models that fit a sample.
#pragma once

#include "matching/feature_set.h"
#include "platform/com/error.h"
#include "platform/geometry/planar.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>
#include <span>
#include <vector>

namespace vexa {

struct PlacePair {
    Coord from, to;
};
std::vector<PlacePair> placesOf(std::span<const FeatureMatch> matches);

// Fits a transformation by `fitAffine` or `fitProjective`; none when the pairs don't settle it, such as places on a line.
template<auto fit> auto transformBy(std::span<const PlacePair> pairs) {
    std::vector<Coord> from, to;
    for (const PlacePair& pair : pairs) {
        from.push_back(pair.from);
        to.push_back(pair.to);
    }
    try {
        return std::optional(fit(from, to));
    } catch (const Failure&) {
        return decltype(std::optional(fit(from, to)))();
    }
}

template<class Model> struct RobustFit {
    Model model;
    std::vector<bool> fits;  // for each observation, whether it obeys the model
    size_t count = 0;        // of the observations that obey it
};

template<class Model>
std::optional<RobustFit<Model>> robustFit(std::span<const typename Model::Observation> observations, double tolerance,
                                          int rounds = 2000) {
    using Observation = typename Model::Observation;
    if (observations.size() < Model::needed) return std::nullopt;
    std::optional<Model> bestModel;
    size_t mostFits = 0;
    double leastError = 0;  // the sum of squared errors, which decides between models with equal counts
    const auto judge = [&](const Model& model) {
        size_t count = 0;
        double sum = 0;
        for (const Observation& one : observations)
            if (const double d = model.distance(one); d <= tolerance) {
                ++count;
                sum += d * d;
            }
        if (count < std::max(mostFits, Model::needed) || (count == mostFits && sum >= leastError)) return false;
        bestModel = model;
        mostFits = count;
        leastError = sum;
        return true;
    };

    std::mt19937 random(5489);  // gives the same numbers everywhere, as standard distributions don't
    std::vector<Observation> sample(Model::needed);
    std::vector<size_t> places(Model::needed);
    for (int round = 0; round < rounds; ++round) {
        for (size_t i = 0; i < places.size();) {
            places[i] = random() % observations.size();
            if (std::find(places.begin(), places.begin() + static_cast<ptrdiff_t>(i), places[i]) ==
                places.begin() + static_cast<ptrdiff_t>(i)) {
                sample[i] = observations[places[i]];
                ++i;
            }
        }
        bool isBetter = false;
        if constexpr (requires { Model::through(sample); }) {
            for (const Model& model : Model::through(sample)) isBetter = judge(model) || isBetter;
        } else if (const std::optional<Model> model = Model::fitted(sample)) {
            isBetter = judge(*model);
        }
        if (!isBetter) continue;
        // Draws samples until the chance that each of them had a wrong observation is below one in a thousand.
        const double clean =
            std::pow(static_cast<double>(mostFits) / static_cast<double>(observations.size()), Model::needed);
        if (clean >= 1) break;
        rounds = std::min(rounds, static_cast<int>(std::min(std::log(0.001) / std::log1p(-clean), 1e6)) + 1);
    }
    if (!bestModel) return std::nullopt;

    const auto obeying = [&] {
        std::vector<Observation> those;
        for (const Observation& one : observations)
            if (bestModel->distance(one) <= tolerance) those.push_back(one);
        return those;
    };
    if constexpr (requires { Model::fitted(sample); })
        for (int round = 0; round < 3; ++round) {
            const std::optional<Model> refined = Model::fitted(obeying());
            if (!refined || !judge(*refined)) break;
        }
    RobustFit<Model> fit{*bestModel, {}, mostFits};
    for (const Observation& one : observations) fit.fits.push_back(bestModel->distance(one) <= tolerance);
    return fit;
}

// Drops the items whose pairs don't obey the model that most of them obey. When fewer than `fewest` do, returns false
// and keeps all.
template<class Model, class Item>
bool keepObeying(std::vector<Item>& items, std::span<const PlacePair> pairs, double tolerance, size_t fewest = 0) {
    const auto fit = robustFit<Model>(pairs, tolerance);
    if (!fit || fit->count < fewest) return false;
    size_t i = 0;
    std::erase_if(items, [&](const Item&) { return !fit->fits[i++]; });
    return true;
}

// A homography between two images. It is exact for a plane, and for any scene if the camera only rotated in between.
// Distances are in pixels of the second image.
struct PerspectiveModel {
    using Observation = PlacePair;
    static constexpr size_t needed = 4;

    Projective transform;
    double distance(const PlacePair& pair) const;  // infinite beyond the horizon
    static std::optional<PerspectiveModel> fitted(std::span<const PlacePair> pairs);
};

// A fundamental matrix, found by the normalised eight-point method (Hartley 1997): how two images show any ground. A
// place of one image lies on an epipolar line in the other. The distance is the larger one from the two lines, in
// pixels.
struct EpipolarModel {
    using Observation = PlacePair;
    static constexpr size_t needed = 8;

    std::array<double, 9> m{};  // (x', y', 1) m (x, y, 1) = 0, row after row
    double distance(const PlacePair& pair) const;
    static std::optional<EpipolarModel> fitted(std::span<const PlacePair> pairs);
};

}  // namespace vexa
