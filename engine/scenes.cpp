// Adjusts satellite images with rational models. The models stay as they are: each image gets a correction of its
// pixels, linear across the image.
#include "engine/local_map.h"
#include "engine/solution.h"

#include "adjustment_engine/blunders.h"
#include "adjustment_engine/documents.h"
#include "adjustment_engine/lens_slopes.h"
#include "adjustment_engine/levels.h"
#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/median.h"
#include "xform/rpc_model.h"

#include <Eigen/LU>

#include <deque>

namespace vexa {
namespace {

std::string rounded(double metres) { return numberText(std::round(metres * 10) / 10); }

struct Scene final : OtherSensor {
    RpcModel model;
    const LocalMap& map;
    double level;  // approximate height of the ground; at first the one at which the image is shown

    Scene(const BlockDescription::Image& image, const LocalMap& map) : map(map) {
        std::copy_n(image.rational.begin(), model.values.size(), model.values.begin());
        level = std::isfinite(image.level) ? image.level : model.height();
        constexpr double least = 500;  // in metres; models of flat land have a small height scale, and some have none
        relief = std::max(model.values[9], least);
        middle = {model.values[1], model.values[0]};
        half = {model.values[6], model.values[5]};
    }
    Coord pixelOf(const Vector3& place) const override {
        const auto [x, y, z] = map.onMap(place);
        std::array<WKSPointZ, 1> at{{{x, y, z}}};
        model.toImage(at);
        return {at[0].x, -at[0].y};
    }
    double pixelSize() const { return model.values[7] / model.values[5] * map.unit.y; }  // metres
    Vector3 placeOf(Coord pixel) const override {
        std::array<WKSPointZ, 1> at{{{pixel.x, -pixel.y, level}}};
        model.toMap(at);
        return map.metres({at[0].x, at[0].y, at[0].z});
    }
};

class Scenes {
public:
    explicit Scenes(const BlockDescription& asked)
        : solution_(Sightings(asked, [](const BlockDescription::Image& image) {
              const auto& model = image.rational;
              return model.size() == 90 && model[5] > 0 && model[6] > 0 ? nullptr : "has no rational model";
          })) {
        for (const BlockDescription::Image* image : sightings_.images) {
            if (scenes_.empty()) map_ = LocalMap("Degree", {image->rational[3], image->rational[2]});
            block_.images.push_back({.sensor = &scenes_.emplace_back(*image, map_)});
        }
        sightings_.unit = {map_.unit.x, map_.unit.y, 1};
        for (const Sightings::Sight& sight : sightings_.sights)
            block_.sights.push_back({sight.image, sight.point, {sight.place.x, -sight.place.y}});
        block_.points.assign(sightings_.points.size(), {NAN, NAN, NAN});
        ofPoint_.emplace(block_.sights, block_.points.size(), [](const Sight& sight) { return sight.point; });
        for (size_t p = 0; p < block_.points.size(); ++p) ground_.push_back(heightOf(p));
    }

    Solution solve(Progress& progress) {
        progress.beginStage(0.9);
        placePoints(block_);
        BundleOptions options;
        options.checkpoint = [&] { progress.step(); };
        constexpr double usualPixel = 1;  // in metres, of today's satellites
        options.points = sightings_.controls(usualPixel);
        for (KnownPlace& known : options.points)
            known.place = block_.points[static_cast<size_t>(known.of)] = map_.metres(known.place);
        const std::vector<double> shown = levels();
        guessHeights(options, shiftLevelsTo(options.points));
        if (scenes_.size() == 1) beginAtControls(options.points);
        const double deviation = adjustAndJudge(block_, options).judgement.deviation;
        findLevels(shown, deviation);

        for (size_t p = 0; p < block_.points.size(); ++p) sightings_.points[p].place = map_.onMap(block_.points[p]);
        // Two images agree on many wrong matches, whose rays meet high above the ground or deep below it. Only the
        // height of the ground shows that they are wrong.
        const double maxMiss = 20 * std::max(deviation, 0.1);
        for (size_t s = 0; s < block_.sights.size(); ++s) {
            sightings_.sights[s].isUsed = block_.sights[s].isUsed;
            const auto missed = block_.missedBy(block_.sights[s]);
            if (!missed) continue;
            sightings_.sights[s].residual = {missed->x, -missed->y};
            if (std::hypot(missed->x, missed->y) > maxMiss) sightings_.sights[s].isUsed = false;
        }
        sightings_.judgeControls();
        solution_.reportImages([&](size_t i) { return modelOf(i); });
        for (size_t i = 0; i < scenes_.size(); ++i) solution_.images[i][names::averageZ] = scenes_[i].level;
        return std::move(solution_);
    }

private:
    // The height of the ground at a point, from an elevation raster below the images, or NaN.
    double heightOf(size_t point) const {
        double sum = 0, count = 0;
        for (const int32_t s : ofPoint_->of(point))
            if (const double z = sightings_.sights[static_cast<size_t>(s)].height; std::isfinite(z)) {
                sum += z;
                ++count;
            }
        return sum / count;
    }
    std::vector<double> levels() const {
        std::vector<double> all;
        for (const Scene& scene : scenes_) all.push_back(scene.level);
        return all;
    }
    // Shifts the heights at which images are shown by their median difference from measured heights. False when no
    // height was measured.
    bool shiftLevelsTo(const std::vector<KnownPlace>& controls) {
        std::vector<double> off;
        for (const KnownPlace& known : controls)
            for (const int32_t s : ofPoint_->of(static_cast<size_t>(known.of)))
                if (std::isfinite(known.deviations[2])) off.push_back(known.place[2] - sceneOf(s).level);
        if (off.empty()) return false;
        const double up = upperMedian(off);
        for (Scene& scene : scenes_) scene.level += up;
        return true;
    }
    bool isTied(size_t point) const { return !sightings_.points[point].isControl() && ofPoint_->of(point).size() > 1; }

    // Adds the approximate height of the ground as an observation of each point. Images that look from one side hardly
    // determine heights, and a wrong height moves a place far off. The approximate height is that at which the images
    // are shown, and its deviation is the relief. All such heights of an image together count as one measurement. Only
    // heights that the sights leave open are held one by one.
    void guessHeights(BundleOptions& options, bool isLevelKnown) {
        std::vector<std::vector<double>> ofImages(scenes_.size());
        double tiedCount = 0;
        for (size_t p = 0; p < block_.points.size(); ++p) {
            if (!isTied(p)) continue;
            const auto sights = ofPoint_->of(p);
            const Scene& scene = sceneOf(sights[0]);
            // The ground can't lie so far from the height at which the image is shown: the models are wrong and
            // contradict each other.
            if (!(std::fabs(block_.points[p][2] - scene.level) < 3 * scene.relief))
                block_.points[p] = scene.placeOf(block_.sights[static_cast<size_t>(sights[0])].pixel);
            const double apart = contradictionOf(p);
            for (const int32_t s : sights) {
                ofImages[imageOf(s)].push_back(apart);
                ++tiedCount;
            }
        }
        std::vector<double> modelErrors;  // how far each image's model may be off, in pixels
        for (std::vector<double>& all : ofImages) {
            // Errors along the line between two images don't show as contradictions, so the models may be off by more
            // than these.
            constexpr double luck = 3;
            const auto most = all.begin() + static_cast<ptrdiff_t>(all.size() * 3 / 4);
            if (!all.empty()) std::ranges::nth_element(all, most);
            modelErrors.push_back(
                std::clamp(all.empty() ? 0 : luck * *most, options.sightDeviation, options.corrections[0]));
        }
        size_t openCount = 0, seenCount = 0;  // points whose height depends on the guess, and on the sights
        for (size_t p = 0; p < block_.points.size(); ++p) {
            if (!isTied(p)) continue;
            double level = 0, relief = INFINITY, maxError = 0;
            const auto sights = ofPoint_->of(p);
            for (const int32_t s : sights) {
                level += sceneOf(s).level / static_cast<double>(sights.size());
                relief = std::min(relief, sceneOf(s).relief);
                maxError = std::max(maxError, modelErrors[imageOf(s)]);
            }
            constexpr double exact = 10;  // accuracy of an elevation raster beside trees and roofs, in metres
            double deviation = relief;
            if (std::isfinite(ground_[p])) {
                level = ground_[p];
                deviation = exact;
            } else {
                const double parallax = relief * parallaxOf(p);
                ++(parallax < maxError ? openCount : seenCount);
                // The adjustment assumes the largest possible error for each model, which weakens the sights. These
                // heights are weakened in the same proportion.
                const double together = tiedCount / static_cast<double>(scenes_.size()) *
                                        std::pow(options.corrections[0] / maxError, 2),
                             told = std::pow(parallax / options.sightDeviation, 2);
                deviation *= std::sqrt(1 + together * told / (1 + told));
            }
            options.points.push_back({static_cast<int32_t>(p),
                                      {block_.points[p][0], block_.points[p][1], level},
                                      {INFINITY, INFINITY, deviation},
                                      true});
        }
        if (openCount > seenCount && !isLevelKnown)
            sightings_.warnings.push_back(
                "Most of the ground is seen from about one side, which doesn't tell how high it is: heights may be "
                "hundreds of metres off. Control points or a raster of heights settle them.");
    }
    // How far the images contradict each other about a point, in pixels.
    double contradictionOf(size_t point) const {
        const auto sights = ofPoint_->of(point);
        double squares = 0;
        for (const int32_t s : sights)
            if (const auto missed = block_.missedBy(block_.sights[static_cast<size_t>(s)]))
                squares += missed->x * missed->x + missed->y * missed->y;
        return std::sqrt(squares / (2 * static_cast<double>(sights.size()) - 3));
    }
    // How far the images contradict each other, in pixels, when a point is lifted by 1 m.
    double parallaxOf(size_t point) const {
        Eigen::Matrix3d sums = Eigen::Matrix3d::Zero();
        for (const int32_t s : ofPoint_->of(point)) {
            const SightSlopes slopes(block_, block_.sights[static_cast<size_t>(s)], block_.points[point]);
            if (slopes.isVisible) sums += slopes.byPlace.transpose() * slopes.byPlace;
        }
        const Eigen::Vector2d across = sums.topRightCorner<2, 1>();
        // The difference is 0 when no image sees the point.
        return std::sqrt(std::max(0.0, sums(2, 2) - across.dot(sums.topLeftCorner<2, 2>().inverse() * across)));
    }

    // Shifts a single image to where most control points put it. Otherwise a single wrong point could pull its first
    // place away from all the others.
    void beginAtControls(const std::vector<KnownPlace>& controls) {
        std::vector<double> x, y;
        for (const KnownPlace& known : controls)
            for (const int32_t s : ofPoint_->of(static_cast<size_t>(known.of)))
                if (const auto missed = block_.missedBy(block_.sights[static_cast<size_t>(s)])) {
                    x.push_back(missed->x);
                    y.push_back(missed->y);
                }
        if (!x.empty()) block_.images[0].correction = {-upperMedian(x), 0, 0, -upperMedian(y), 0, 0};
    }

    // Sets the height of the level plane on which each image is shown. Until now it was the height that the image's
    // model names.
    void findLevels(const std::vector<double>& shownLevels, double deviation) {
        const std::vector<double> best = levelsOf(block_);
        // The relief that is left, in metres; the accuracy of sights that `meetingOf` assumes, in pixels.
        constexpr double hills = 50, usual = 0.5;
        for (size_t i = 0; i < best.size(); ++i) {
            scenes_[i].relief = hills * std::max(usual / std::max(deviation, 0.01), 1.0);
            if (std::isfinite(best[i])) scenes_[i].level = best[i];
        }
        Block before = block_;
        for (BlockImage& image : before.images) image.correction = {};
        const double first = medianGap(before, shownLevels), now = medianGap(block_, levels());
        if (now > 1.1 * first + scenes_[0].pixelSize())
            fail(E_FAIL, "Adjusted, the images would lie further apart than before: by " + rounded(now) +
                             " m instead of " + rounded(first) + " m.");
        // Places points anew near the heights that were found. Those that the images hardly determine would be
        // arbitrary.
        std::vector<const Sight*> sights;
        for (size_t p = 0; p < block_.points.size(); ++p) {
            if (!isTied(p) || std::isfinite(ground_[p])) continue;
            sights.clear();
            for (const int32_t s : ofPoint_->of(p))
                if (const Sight& sight = block_.sights[static_cast<size_t>(s)]; sight.isUsed) sights.push_back(&sight);
            if (const auto place = meetingOf(block_, sights)) block_.points[p] = *place;
        }
    }
    // The median distance between where an image shows a point and the mean place that all its images show, in metres.
    double medianGap(const Block& block, const std::vector<double>& levels) const {
        std::vector<double> gaps;
        std::vector<Eigen::Vector2d> places;
        for (size_t p = 0; p < block.points.size(); ++p) {
            places.clear();
            Eigen::Vector2d middle = Eigen::Vector2d::Zero();
            for (const int32_t s : ofPoint_->of(p)) {
                const Sight& sight = block.sights[static_cast<size_t>(s)];
                const SightSlopes slopes(block, sight, block.points[p]);
                if (!sight.isUsed || !slopes.isVisible) continue;
                const double up = (std::isfinite(ground_[p]) ? ground_[p] : levels[imageOf(s)]) - block.points[p][2];
                places.emplace_back(-slopes.byPlace.leftCols<2>().inverse() *
                                    (slopes.deviation + up * slopes.byPlace.col(2)));
                middle += places.back();
            }
            if (places.size() < 2) continue;
            for (const Eigen::Vector2d& place : places)
                gaps.push_back((place - middle / static_cast<double>(places.size())).norm());
        }
        return gaps.empty() ? 0 : upperMedian(gaps);
    }

    Json modelOf(size_t i) const {
        // In the model the correction counts from the pixel (0, 0), and not from the image's centre.
        std::array<double, 6> c = block_.images[i].correction;
        const OtherSensor& sensor = scenes_[i];
        for (const size_t k : {0, 3}) {
            c[k + 1] /= sensor.half.x;
            c[k + 2] /= sensor.half.y;
            c[k] -= c[k + 1] * sensor.middle.x + c[k + 2] * sensor.middle.y;
        }
        return {{names::type, names::rational}, {names::parameters, c}};
    }
    size_t imageOf(int32_t sight) const { return static_cast<size_t>(block_.sights[static_cast<size_t>(sight)].image); }
    const Scene& sceneOf(int32_t sight) const { return scenes_[imageOf(sight)]; }

    Solution solution_;
    Sightings& sightings_ = solution_.sightings;
    LocalMap map_;
    std::deque<Scene> scenes_;
    Block block_{.cameras = {{.focalLength = 1}}};  // its images, points and sights are in the order of seen_
    std::optional<Grouping> ofPoint_;
    std::vector<double> ground_;  // height of the ground below each point, or NaN
};

}  // namespace

Solution adjustScenes(const BlockDescription& asked, Progress& progress) { return Scenes(asked).solve(progress); }

}  // namespace vexa
