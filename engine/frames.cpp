// Adjusts photos of frame cameras. The film of each photo becomes a plane of pixels, whatever its units and however the
// camera was mounted. The adjustment knows nothing but these pixels, and its results are converted back the same way.
// bench/flights.py tells which flights a change of the constants below makes worse.
#include "engine/local_map.h"
#include "engine/solution.h"

#include "adjustment_engine/blunders.h"
#include "adjustment_engine/calibration.h"
#include "adjustment_engine/documents.h"
#include "adjustment_engine/first_places.h"
#include "adjustment_engine/flights.h"
#include "adjustment_engine/lean.h"
#include "adjustment_engine/levels.h"
#include "adjustment_engine/network.h"
#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/median.h"

#include <algorithm>
#include <numbers>
#include <map>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

// Deviations of recorded places and angles when the description has none: those of a consumer drone.
constexpr double usualPlace = 3, usualAngle = 5;  // metres and degrees
constexpr double roughPlace = 100;                // when control points show that the usual deviation is wrong
constexpr double likely = 3;                      // in standard deviations: larger differences aren't chance

// Converts a rotation between the axes of the film and those of a camera that looks forward, in either direction.
Rotation forward(const Rotation& film, int32_t polarity) {
    if (polarity > 0) return film;
    Rotation turned = film;
    for (size_t i = 3; i < 9; ++i) turned[i] = -turned[i];
    return turned;
}

// Tells why an image can't take part; null when it can.
const char* reasonLeftOut(const BlockDescription& asked, const BlockDescription::Image& image) {
    const auto camera = asked.cameras.find(image.camera);
    if (camera == asked.cameras.end() || !(image.pixelSize() > 0) || !(camera->second.focalLength > 0))
        return "tells of no camera";
    return std::isfinite(image.centre[0] + image.centre[1] + image.centre[2] + image.angles.omega + image.angles.phi +
                         image.angles.kappa)
               ? nullptr
               : "has no place";
}

class Frames {
public:
    Frames(const BlockDescription& asked, Progress& progress)
        : description_(asked),
          progress_(progress),
          solution_(
              Sightings(asked, [&](const BlockDescription::Image& image) { return reasonLeftOut(asked, image); })) {
        if (asked.unit.find("egree") != std::string::npos)
            fail(E_INVALIDARG, "The catalog is in degrees; photos are adjusted in metres or feet.");
        const double unit = LocalMap(asked.unit, {}).unit.x;
        sightings_.unit = {unit, unit, unit};
        for (const BlockDescription::Image* image : sightings_.images) addImage(*image);
        if (std::ranges::any_of(sightings_.images, &BlockDescription::Image::rollingShutter))
            warn("How cameras move while they read their rows isn't adjusted.");
        block_.points.assign(sightings_.points.size(), {NAN, NAN, NAN});
        for (const Sightings::Sight& sight : sightings_.sights) {
            const BlockDescription::Image& image = *sightings_.images[static_cast<size_t>(sight.image)];
            const auto& a = image.film;
            const double x = a[0] + a[1] * sight.place.x + a[2] * sight.place.y,
                         y = a[3] + a[4] * sight.place.x + a[5] * sight.place.y, pixel = cameraOf(sight.image).pixel;
            block_.sights.push_back({sight.image, sight.point, {x / pixel, ySignOf(image) * y / pixel}});
        }
    }

    Solution solve() {
        if (block_.sights.empty()) fail(E_INVALIDARG, "The images share no points.");
        if (std::ranges::all_of(block_.images, [&](const BlockImage& image) {
                const Vector3 &a = image.centre, &b = block_.images[0].centre;
                return a[0] == b[0] && a[1] == b[1];
            }))
            fail(E_INVALIDARG,
                 "All images say that they were taken in the same place, by which nobody can tell how large "
                 "the ground is that they show.");
        progress_.beginStage(0.5);
        options_.checkpoint = [this] { progress_.step(); };
        freeInteriors();
        State stated = state();
        const std::vector<KnownTurn>& statedTurns = stated.options.turns;
        holdMeasuredLengths(stated);
        do {
            restore(stated);
            toldCameras_ = block_.cameras;
            findFirstPlaces();
            progress_.beginStage(0.8);
            fitToControls(stated);
        } while (dropWrongLengths(stated));
        progress_.beginStage(0.9);

        reportSights();
        sightings_.judgeControls();
        warnOfDoubtfulControl();
        warnOfFocalLengths();
        const auto isSurvey = [](const Sightings::Point& point) { return point.isControl() && point.isUsed; };
        if ((contradictions_.isTiltOpen || leanOf(block_, statedTurns)) &&
            std::ranges::count_if(sightings_.points, isSurvey) < 3)
            // If nothing determines the tilt, this is only a warning, because most recorded angles are right.
            (contradictions_.isTiltOpen ? sightings_.warnings : solution_.errors)
                .push_back(
                    "The heights that images tell contradict their angles, and nothing else settles how the map is "
                    "tilted: it may lean, and be too long or too short to one side. Three control points settle it.");
        solution_.reportImages([&](size_t image) { return modelOf(image); }, leastSights);
        if (std::ranges::all_of(solution_.images, [](const Json& image) { return image[names::rms] == noPlaceRMS; }))
            fail(E_FAIL, "No image finds its place: all share too few points, or contradict one another in them.");
        const std::vector<double> levels = levelsOf(block_);
        for (size_t i = 0; i < levels.size(); ++i)
            if (std::isfinite(levels[i])) solution_.images[i][names::averageZ] = levels[i];
        reportPairs();
        reportCounts();
        return std::move(solution_);
    }

private:
    struct Camera {
        std::string id;
        int32_t polarity;
        double pixel;  // size on the film
    };
    // 1 when the film's y axis runs like that of the pixels, else -1.
    static double ySignOf(const BlockDescription::Image& image) { return image.polarity > 0 ? 1 : -1; }
    const Camera& cameraOf(int32_t image) const {
        return cameras_[static_cast<size_t>(block_.images[static_cast<size_t>(image)].camera)];
    }
    void warn(std::string text) { sightings_.warnings.push_back(std::move(text)); }

    struct State {
        Block block;
        BundleOptions options;
        Contradictions contradictions;
        std::vector<std::string> warnings;
    };
    State state() const { return {block_, options_, contradictions_, sightings_.warnings}; }
    void restore(const State& old) {
        block_ = old.block;
        options_ = old.options;
        contradictions_ = old.contradictions;
        sightings_.warnings = old.warnings;
    }

    // Brings the images from their recorded places near their true ones.
    void findFirstPlaces() {
        const std::vector<KnownTurn> statedTurns = options_.turns;
        Block stated = block_;
        BundleOptions statedOptions = options_;
        contradictions_ = findPlaces(block_, options_);
        bool areAligned = false;
        forEachSite(block_,
                    [&](const Block& site) { areAligned |= alignFlights(statedOptions.centres, statedTurns, site); });
        if (areAligned) {
            for (const KnownPlace& known : statedOptions.centres)
                stated.images[static_cast<size_t>(known.of)].centre = known.place;
            block_ = stated;
            options_ = statedOptions;
            contradictions_ = findPlaces(block_, options_);
        }
        warnOfContradictions();
        forEachSite(block_, [&](const Block& site) {
            const auto isHere = [&](int32_t image) { return site.images[static_cast<size_t>(image)].isPlaced; };
            if (std::ranges::none_of(contradictions_.heights, isHere)) loosenGuesses(site, statedTurns, stated.images);
        });
        weighHeadings();
    }

    void warnOfContradictions() {
        for (const auto& [images, what] : {std::pair{&contradictions_.turns, "angles"},
                                           {&contradictions_.places, "places"},
                                           {&contradictions_.heights, "heights"}}) {
            std::string all;
            for (const int32_t image : *images)
                all += (all.empty() ? "" : ", ") + sightings_.images[static_cast<size_t>(image)]->nameInMessages();
            if (!all.empty())
                warn("The " + std::string(what) +
                     " that images tell contradict what they show, and were found anew: " + all + ".");
        }
    }

    // Cameras without recorded angles are assumed to look straight down. This is a single guess for the whole
    // site, but it counts once for each camera. So it loses its weight, the more cameras there are, if the site shows
    // that they look aside. Otherwise it keeps its weight, because recorded heights often drift a little. Only the
    // direction of view is compared, because angles recorded as 0 seldom refer to the map's north.
    void loosenGuesses(const Block& site, const std::vector<KnownTurn>& statedTurns,
                       const std::vector<BlockImage>& statedImages) {
        const auto isGuess = [&](const KnownTurn& turn) {
            return site.images[static_cast<size_t>(turn.image)].isPlaced && !(turn.deviations[2] < unknownHeading) &&
                   -turn.rotation[8] > std::cos(degree);
        };
        // How far an image looks aside, in its own axes. The principal point that was told counts, and not the one that was
        // found: the adjustment explains a part of the angle by shifting it.
        const auto asideOf = [&](const std::vector<BlockImage>& images, const KnownTurn& turn) {
            const BlockImage& image = images[static_cast<size_t>(turn.image)];
            const auto camera = static_cast<size_t>(image.camera);
            const Coord middle = block_.cameras[camera].directionOf(toldCameras_[camera].principalPoint);
            const double length = std::hypot(middle.x, middle.y, 1);
            return Coord{image.rotation[2] + middle.x / length, image.rotation[5] + middle.y / length};
        };
        const double farAside = std::sin(2 * usualAngle * degree);
        const auto looksAside = [&](const KnownTurn& turn) {
            const Coord aside = asideOf(site.images, turn);
            return isGuess(turn) && std::hypot(aside.x, aside.y) > farAside;
        };
        const auto guesses = static_cast<double>(std::ranges::count_if(statedTurns, isGuess));
        // The guess has pulled the cameras towards the nadir. To find out whether they are mounted obliquely, the block
        // is fitted to the recorded places alone. Oblique cameras then all look to one side, while the ground stays
        // level, even among hills.
        const auto areMountedAslant = [&] {
            Block freeSite = site;
            if (!fitToPlaces(freeSite, statedImages)) return false;
            Coord side{};
            for (const KnownTurn& turn : statedTurns)
                if (const Coord aside = asideOf(freeSite.images, turn); isGuess(turn)) {
                    side.x += aside.x;
                    side.y += aside.y;
                }
            return std::hypot(side.x, side.y) > guesses * farAside && !leanOf(freeSite, statedTurns, 1);
        };
        if (2 * static_cast<double>(std::ranges::count_if(statedTurns, looksAside)) <= guesses && !areMountedAslant())
            return;
        for (size_t i = 0; i < statedTurns.size(); ++i)
            if (isGuess(statedTurns[i]))
                for (const size_t k : {0, 1}) options_.turns[i].deviations[k] *= guesses;
    }

    // A compass errs by the same degrees in all photos, so that all headings together count as one. Those with a
    // recorded accuracy come from better instruments.
    void weighHeadings() {
        for (size_t i = 0; i < block_.images.size(); ++i)
            if (std::isinf(sightings_.images[i]->angleDeviations[2]))
                options_.turns[i].deviations[2] *= std::sqrt(static_cast<double>(block_.images.size()));
    }

    void addImage(const BlockDescription::Image& image) {
        size_t cameraIndex = 0;
        while (cameraIndex < cameras_.size() &&
               (cameras_[cameraIndex].id != image.camera || cameras_[cameraIndex].polarity != image.polarity))
            ++cameraIndex;
        if (cameraIndex == cameras_.size()) {
            cameras_.push_back({image.camera, image.polarity, image.pixelSize()});
            block_.cameras.push_back(
                BlockCamera::of(description_.cameras.at(image.camera), image.pixelSize(), ySignOf(image)));
        }
        const auto index = static_cast<int32_t>(block_.images.size());
        block_.images.push_back(
            {static_cast<int32_t>(cameraIndex), image.centre,
             forward(rotationOf(image.angles.omega, image.angles.phi, image.angles.kappa, image.clockwise),
                     image.polarity)});

        const auto known = [](double told, double usual) { return std::isfinite(told) ? told : usual; };
        Vector3 centre, turn;
        for (size_t i = 0; i < 3; ++i) {
            centre[i] = known(image.centreDeviations[i], usualPlace / sightings_.unit[i]);
            turn[i] = known(image.angleDeviations[i], usualAngle) * degree;
        }
        const auto& [omega, phi, kappa] = image.angles;
        // Cameras that measure no angles record 0 for all of them, so the heading counts as unknown.
        if (omega == 0 && phi == 0 && kappa == 0) turn[2] = INFINITY;
        options_.centres.push_back({index, image.centre, centre});
        options_.turns.push_back({index, block_.images.back().rotation, turn});
    }

    // The median size of a pixel on the ground.
    double groundCell() const {
        std::vector<double> cells;
        for (const Sight& sight : block_.sights) {
            const Vector3 &p = block_.points[static_cast<size_t>(sight.point)],
                          &c = block_.images[static_cast<size_t>(sight.image)].centre;
            if (std::isfinite(p[0]))
                cells.push_back(std::hypot(p[0] - c[0], p[1] - c[1], p[2] - c[2]) / block_.cameraOf(sight).focalLength);
        }
        if (cells.empty()) fail(E_INVALIDARG, "No points are seen by several images from different places.");
        return upperMedian(cells);
    }

    // Shifts the block to the place on which most control points agree, before single points are judged. Photos often
    // have heights above the ellipsoid, and surveys have heights above sea level. After the shift, the recorded places
    // of photos only count relative to each other. No receiver is off by a kilometre in plan: points that lie so far
    // off were surveyed in another zone or datum.
    void shiftToControls() {
        const double unit = sightings_.unit[0], tolerance = 4 * usualPlace / unit, anywhere = 1000 / unit;
        constexpr size_t up = 2;
        Vector3 metres{};
        for (size_t axis = 0; axis < 3; ++axis) {
            std::vector<double> offsets, deviations, ofImages;
            for (const KnownPlace& control : options_.points)
                if (const double seen = block_.points[static_cast<size_t>(control.of)][axis];
                    std::isfinite(control.deviations[axis]) && std::isfinite(seen)) {
                    offsets.push_back(control.place[axis] - seen);
                    deviations.push_back(control.deviations[axis]);
                }
            for (const KnownPlace& known : options_.centres) ofImages.push_back(known.deviations[axis]);
            std::ranges::sort(offsets);
            std::span<const double> agreeing;
            for (size_t from = 0, last = 0; last < offsets.size(); ++last) {
                while (offsets[last] - offsets[from] > tolerance) ++from;
                if (last - from >= agreeing.size()) agreeing = std::span(offsets).subspan(from, last - from + 1);
            }
            if (2 * agreeing.size() <= offsets.size()) continue;
            const double shift = agreeing[agreeing.size() / 2];
            if (axis != up && std::fabs(shift) > (agreeing.size() > 1 ? anywhere : farthestAlone(deviations[0])))
                continue;
            // Images with exact places aren't moved to rougher control points, unless these are off by more than
            // chance.
            if (const double rough = upperMedian(deviations);
                rough > upperMedian(ofImages) &&
                std::fabs(shift) < likely * rough / std::sqrt(static_cast<double>(agreeing.size())))
                continue;
            for (BlockImage& image : block_.images) image.centre[axis] += shift;
            for (Vector3& point : block_.points) point[axis] += shift;
            options_.commonShift[axis] = anywhere;
            metres[axis] = shift * unit;
        }
        // In metres. Errors of GPS receivers in plan, and differences between height datums, are smaller than these.
        constexpr double farAlong = 30, farUp = 150;
        if (const double along = std::hypot(metres[0], metres[1]); along > farAlong)
            warn("The control points lie far beside the images, which were all moved there: by " +
                 numberText(std::round(along)) + " m. They may have been told with a wrong datum.");
        if (std::fabs(metres[up]) > farUp)
            warn("The control points have other heights than the images, which were all lifted: by " +
                 numberText(std::round(metres[up])) + " m. They may have been told in a wrong unit.");
        for (const KnownPlace& known : options_.points) block_.points[static_cast<size_t>(known.of)] = known.place;
    }

    // How far a single control point may lie from the images in plan. One point doesn't prove another datum: when the
    // errors of receivers don't explain the distance, the point is wrong.
    double farthestAlone(double deviation) const {
        const double usual = usualPlace / sightings_.unit[0];
        std::vector<double> ofImages{usual};
        for (const KnownPlace& known : options_.centres) ofImages.push_back(known.deviations[0]);
        return 4 * std::max(usual, upperMedian(ofImages)) + likely * deviation;
    }
    bool isAloneAndWrong(const std::vector<KnownPlace>& controls) const {
        const KnownPlace& known = controls[0];
        const Vector3& seen = block_.points[static_cast<size_t>(known.of)];
        return controls.size() == 1 &&
               std::hypot(known.place[0] - seen[0], known.place[1] - seen[1]) > farthestAlone(known.deviations[0]);
    }

    void fit() {
        findInteriors();
        options_.accuracies = true;
        fit_ = adjustAndJudge(block_, options_);
    }
    std::vector<KnownPlace> controlPoints() const {
        const double unit = sightings_.unit[0];
        std::vector<KnownPlace> controls = sightings_.controls(groundCell() * unit);
        for (KnownPlace& known : controls)  // accuracies are in metres, whatever the map
            for (double& deviation : known.deviations) deviation /= unit;
        return controls;
    }
    // Returns how many control points turn out to be right.
    int64_t fitTo(const std::vector<KnownPlace>& controls) {
        if (isAloneAndWrong(controls)) return 0;
        options_.points = controls;
        shiftToControls();
        fit();
        std::vector<bool> isUsed(block_.points.size());
        for (const Sight& sight : block_.sights)
            if (sight.isUsed) isUsed[static_cast<size_t>(sight.point)] = true;
        return std::ranges::count_if(controls,
                                     [&](const KnownPlace& point) { return isUsed[static_cast<size_t>(point.of)]; });
    }
    // Places without a recorded accuracy may have been read off a map, as those of old film. Returns whether there are
    // any.
    bool loosenPlaces() {
        bool isAnyLoose = false;
        for (size_t i = 0; i < options_.centres.size(); ++i)
            for (size_t k = 0; k < 3; ++k)
                if (std::isinf(sightings_.images[i]->centreDeviations[k])) {
                    options_.centres[i].deviations[k] = roughPlace / sightings_.unit[k];
                    isAnyLoose = true;
                }
        return isAnyLoose;
    }
    void fitToControls(const State& stated) {
        const std::vector<KnownPlace> controls = controlPoints();
        if (controls.empty()) return fit();
        const State placed = state();
        // If half of the control points are wrong, the others may only seem to be right.
        const int64_t most = std::ssize(controls) / 2 + 1;
        if (fitTo(controls) >= most) return;
        constexpr int64_t enough = 4;  // any three fit a block that may lean and grow as it likes
        if (std::ssize(controls) >= enough) {
            restore(stated);
            if (loosenPlaces()) {
                warn("The control points contradict the places that images tell, which only count as good to " +
                     numberText(roughPlace) + " m.");
                findFirstPlaces();
                if (fitTo(controlPoints()) >= std::max(most, enough)) return;
            }
        }
        restore(placed);
        if (controls.size() > 1) warn("Too many control points contradict the images, and none is used.");
        fit();
        for (const KnownPlace& point : controls)
            for (Sight& sight : block_.sights) sight.isUsed = sight.isUsed && sight.point != point.of;
    }

    // A control point that was measured some pixels beside its mark pulls the images there, and then fits nearly as well as
    // all others. So the block is adjusted once more without the point that fits worst, which shows where the images see
    // it. The point takes part all the same: a right one may be what keeps a block from bending.
    void warnOfDoubtfulControl() {
        const Grouping ofPoint(block_.sights, block_.points.size(), [](const Sight& sight) { return sight.point; });
        const auto medianOf = [&](const KnownPlace& control, auto&& valueOf) {
            std::vector<double> values;
            for (const int32_t i : ofPoint.of(static_cast<size_t>(control.of)))
                if (const Sight& sight = block_.sights[static_cast<size_t>(i)]; sight.isUsed)
                    if (const double value = valueOf(sight); std::isfinite(value)) values.push_back(value);
            return values.empty() ? 0 : upperMedian(values);
        };
        // How many pixels the images see a point beside its measured place. Heights may not have been measured.
        const auto missIn = [&](const Block& block, const KnownPlace& control) -> double {
            if (std::isinf(control.deviations[0])) return 0;
            const Vector3 place{control.place[0], control.place[1], block.points[static_cast<size_t>(control.of)][2]};
            return medianOf(control, [&](const Sight& sight) {
                const auto missed = block.missedBy(sight, place);
                return missed ? std::hypot(missed->x, missed->y) : NAN;
            });
        };
        if (options_.points.size() < 4) return;  // fewer than three others don't hold a block
        constexpr double ofMeasurement = 1;      // pixels
        const auto worst = std::ranges::max_element(options_.points, {},
                                                    [&](const KnownPlace& control) { return missIn(block_, control); });
        if (missIn(block_, *worst) < ofMeasurement) return;
        const KnownPlace control = *worst;
        Block block = block_;
        BundleOptions options = options_;
        options.points.erase(options.points.begin() + (worst - options_.points.begin()));
        options.sightDeviation = std::max(fit_.judgement.deviation, 0.01);
        const BundleFit fit = adjust(block, options);
        const double miss = missIn(block, control), cell = groundCell();
        const double ofImages = medianOf(control, [&](const Sight& sight) {
            const Vector3& deviations = fit.images[static_cast<size_t>(sight.image)].centre;
            return std::hypot(deviations[0], deviations[1]);
        });
        // Where a block is bent, all others are missed as well.
        double ofOthers = ofMeasurement;
        for (const KnownPlace& other : options.points) ofOthers = std::max(ofOthers, missIn(block, other));
        const double deviation = std::hypot(ofOthers, std::hypot(control.deviations[0], ofImages) / cell);
        if (miss < likely * deviation) return;
        warn("Control point " + sightings_.points[static_cast<size_t>(control.of)].control->nameInMessages() +
             " lies " + numberText(std::round(miss * cell * sightings_.unit[0] * 100) / 100) +
             " m from where the images see it. It may be wrong, and takes part all the same.");
    }

    // Frees the interior orientations that shall be calibrated. Lenses are seldom known as well as the images show
    // them, and when they are free from the start, they don't bend the block.
    void freeInteriors() {
        const bool all = description_.hasOption(names::calibrateAll, "1");
        std::vector<BundleOptions::Freedom> freedom(block_.cameras.size());
        for (const auto& [option, part] : {std::pair{names::calibrateF, focalLengthPart},
                                           {names::calibratePP, principalPointPart},
                                           {names::calibrateK, lensPart}}) {
            if (!all && !description_.hasOption(option, "1")) continue;
            for (size_t c = 0; c < freedom.size(); ++c) release(part, block_.cameras[c], freedom[c]);
            options_.cameras = freedom;
        }
        // Two photos determine the radial distortion of a lens, but neither its focal length nor its principal point.
        if (block_.images.size() > 2) return;
        for (BundleOptions::Freedom& one : options_.cameras)
            for (int k = 0; k < BundleOptions::interiorCount; ++k)
                if (k != BundleOptions::k1) one[static_cast<size_t>(k)] = 0;
    }

    // Small errors of lens and receiver repeat from photo to photo, while accuracies take them for chance. Where photos look
    // straight down from one height, these errors pull the focal length off by percents, and the ground with it. So a length
    // that was measured in this very lens may only move a little.
    void holdMeasuredLengths(State& stated) const {
        constexpr double usualError = 0.005;
        for (size_t c = 0; c < stated.options.cameras.size(); ++c) {
            BlockCamera& camera = stated.block.cameras[c];
            double& freedom = stated.options.cameras[c][BundleOptions::focalLength];
            const double length = description_.cameras.at(cameras_[c].id).measuredFocalLength / cameras_[c].pixel;
            if (!(length > 0) || !(freedom > 0)) continue;
            camera.focalLength = camera.measuredFocalLength = length;
            freedom = usualError * length;
        }
    }
    // Frees the cameras whose images contradict the measured length all the same, as if there were none. Returns whether
    // there are any.
    bool dropWrongLengths(State& stated) const {
        constexpr double tooFar = 0.03;
        bool areAnyWrong = false;
        for (size_t c = 0; c < stated.options.cameras.size(); ++c) {
            BlockCamera& camera = stated.block.cameras[c];
            const double length = camera.measuredFocalLength;
            if (length == 0 || std::fabs(block_.cameras[c].focalLength - length) <= tooFar * length) continue;
            camera.measuredFocalLength = 0;
            camera.focalLength = description_.cameras.at(cameras_[c].id).focalLength / cameras_[c].pixel;
            release(focalLengthPart, camera, stated.options.cameras[c]);
            areAnyWrong = true;
        }
        return areAnyWrong;
    }
    void findInteriors() {
        if (options_.cameras.empty()) return;
        for (const auto& [camera, part] : calibrate(block_, options_, toldCameras_))
            warn("The images don't settle the " + std::string(part) + " of camera " + cameras_[camera].id +
                 ", which stays as it was.");
    }

    // Photos that look straight down over level ground hardly tell a longer lens from a higher flight. Small errors then
    // move the focal length far away, and heights with it, while the map fits in plan. Control points on such ground don't
    // prevent that.
    void warnOfFocalLengths() {
        constexpr double usualChange = 0.15;  // rounded lengths and cropped pictures explain smaller ones
        for (size_t c = 0; c < cameras_.size(); ++c) {
            const double change = block_.cameras[c].focalLength * cameras_[c].pixel /
                                      description_.cameras.at(cameras_[c].id).firstFocalLength -
                                  1;
            if (std::fabs(change) <= usualChange) continue;
            warn("Camera " + cameras_[c].id + " got a focal length that is " +
                 numberText(std::round(100 * std::fabs(change))) + " % " + (change > 0 ? "longer" : "shorter") +
                 " than recorded. If the recorded one is right, differences in height are as much too " +
                 (change > 0 ? "large" : "small") + ": check one that you know.");
        }
    }

    void reportSights() {
        const std::vector<bool> fromOnePlace = seenFromOnePlace(block_);
        for (size_t p = 0; p < block_.points.size(); ++p) {
            sightings_.points[p].place = block_.points[p];
            sightings_.points[p].deviations = fit_.points[p];
            sightings_.points[p].isSeenFromOnePlace = fromOnePlace[p];
        }
        for (size_t s = 0; s < block_.sights.size(); ++s) {
            Sightings::Sight& sight = sightings_.sights[s];
            sight.isUsed = block_.sights[s].isUsed;
            const auto missed = block_.missedBy(block_.sights[s]);
            if (!missed) continue;
            const BlockDescription::Image& image = *sightings_.images[static_cast<size_t>(sight.image)];
            const auto& a = image.film;
            const double pixel = cameraOf(sight.image).pixel, x = missed->x * pixel,
                         y = ySignOf(image) * missed->y * pixel, size = a[1] * a[5] - a[2] * a[4];
            sight.residual = {(a[5] * x - a[2] * y) / size, (a[1] * y - a[4] * x) / size};
        }
    }

    Json modelOf(size_t i) const {
        const BlockDescription::Image& image = *sightings_.images[i];
        const BlockImage& blockImage = block_.images[i];
        const FilmCamera camera = block_.cameras[static_cast<size_t>(blockImage.camera)].onFilm(
            cameras_[static_cast<size_t>(blockImage.camera)].pixel, ySignOf(image));
        const OrientationAngles angles = anglesOf(forward(blockImage.rotation, image.polarity), image.clockwise);
        Json model = {{names::type, names::frame},
                      {names::exterior,
                       {blockImage.centre[0], blockImage.centre[1], blockImage.centre[2], angles.omega, angles.phi,
                        angles.kappa, image.clockwise}},
                      {names::interior,
                       {{names::f, camera.focalLength},
                        {names::x0, camera.principalPoint.x},
                        {names::y0, camera.principalPoint.y},
                        {names::lens,
                         {{names::k0, camera.lens[0]},
                          {names::k1, camera.lens[1]},
                          {names::k2, camera.lens[2]},
                          {names::k3, camera.lens[3]},
                          {names::p1, camera.lens[4]},
                          {names::p2, camera.lens[5]}}}}}};
        if (i < fit_.images.size()) {
            const auto& [centre, turn] = fit_.images[i];
            model[names::exteriorAccuracy] = {centre[0],        centre[1],        centre[2],
                                              turn[0] / degree, turn[1] / degree, turn[2] / degree};
        }
        return model;
    }

    // Reports how well pairs of images fit: the distances between the places where each image alone puts the points
    // that both see.
    void reportPairs() {
        struct Pair {
            int32_t pointCount = 0, usedCount = 0;
            Coord sum{}, squares{};
            double base = 0, height = 0, angle = 0, cell = 0;
        };
        std::map<std::pair<int32_t, int32_t>, Pair> pairs;
        const Grouping ofPoint(block_.sights, block_.points.size(), [](const Sight& sight) { return sight.point; });
        for (size_t p = 0; p < block_.points.size(); ++p) {
            const auto sights = ofPoint.of(p);
            for (size_t i = 0; i < sights.size(); ++i)
                for (size_t k = i + 1; k < sights.size(); ++k) {
                    const Sight &a = block_.sights[static_cast<size_t>(sights[i])],
                                &b = block_.sights[static_cast<size_t>(sights[k])];
                    if (a.image == b.image) continue;
                    Pair& pair = pairs[{std::min(a.image, b.image), std::max(a.image, b.image)}];
                    ++pair.pointCount;
                    const auto first = groundOf(a.image < b.image ? a : b),
                               second = groundOf(a.image < b.image ? b : a);
                    if (!a.isUsed || !b.isUsed || !first || !second) continue;
                    ++pair.usedCount;
                    const double x = second->x - first->x, y = second->y - first->y;
                    pair.sum.x += x;
                    pair.sum.y += y;
                    pair.squares.x += x * x;
                    pair.squares.y += y * y;
                    const Vector3 &at = block_.points[p], &c = block_.images[static_cast<size_t>(a.image)].centre,
                                  &d = block_.images[static_cast<size_t>(b.image)].centre;
                    const Vector3 u{c[0] - at[0], c[1] - at[1], c[2] - at[2]},
                        v{d[0] - at[0], d[1] - at[1], d[2] - at[2]};
                    const double distance = std::hypot(u[0], u[1], u[2]), otherDistance = std::hypot(v[0], v[1], v[2]);
                    pair.base = std::hypot(c[0] - d[0], c[1] - d[1], c[2] - d[2]);
                    pair.height += (u[2] + v[2]) / 2;
                    pair.angle +=
                        std::acos(std::clamp((u[0] * v[0] + u[1] * v[1] + u[2] * v[2]) / (distance * otherDistance),
                                             -1.0, 1.0)) /
                        degree;
                    pair.cell = std::max({pair.cell, distance / block_.cameraOf(a).focalLength,
                                          otherDistance / block_.cameraOf(b).focalLength});
                }
        }
        for (const auto& [images, pair] : pairs) {
            Json pairReport = {{names::firstImage, sightings_.images[static_cast<size_t>(images.first)]->id},
                               {names::secondImage, sightings_.images[static_cast<size_t>(images.second)]->id},
                               {names::pointsGiven, pair.pointCount},
                               {names::pointsUsed, pair.usedCount}};
            if (const double n = pair.usedCount; n > 0) {
                pairReport[names::baseToHeight] = pair.base / (pair.height / n);
                pairReport[names::viewAngle] = pair.angle / n;
                pairReport[names::maxGSD] = pair.cell;
                pairReport[names::mosaicMeanError] = {pair.sum.x / n, pair.sum.y / n};
                pairReport[names::mosaicRMSE] = {std::sqrt(pair.squares.x / n), std::sqrt(pair.squares.y / n)};
            }
            solution_.pairs.push_back(std::move(pairReport));
        }
    }
    // The place on the ground where the image alone puts a point, at the point's height.
    std::optional<Coord> groundOf(const Sight& sight) const {
        const BlockImage& image = block_.images[static_cast<size_t>(sight.image)];
        const Rotation& m = image.rotation;
        const Coord d = block_.cameraOf(sight).directionOf(sight.pixel);
        const double down = m[2] * d.x + m[5] * d.y + m[8],
                     depth = (block_.points[static_cast<size_t>(sight.point)][2] - image.centre[2]) / down;
        if (!(depth > 0) || !std::isfinite(depth)) return std::nullopt;
        return Coord{image.centre[0] + depth * (m[0] * d.x + m[3] * d.y + m[6]),
                     image.centre[1] + depth * (m[1] * d.x + m[4] * d.y + m[7])};
    }

    void reportCounts() {
        size_t usedCount = 0;
        std::vector<bool> isTied(sightings_.images.size());
        for (const Sightings::Sight& sight : sightings_.sights)
            if (sight.isUsed) {
                ++usedCount;
                isTied[static_cast<size_t>(sight.image)] = true;
            }
        solution_.messages.push_back(std::to_string(std::ranges::count(isTied, true)) + " images share " +
                                     std::to_string(sightings_.points.size()) + " points; " +
                                     std::to_string(usedCount) + " of " + std::to_string(sightings_.sights.size()) +
                                     " measurements were used.");
    }

    const BlockDescription& description_;
    Progress& progress_;
    Solution solution_;
    Sightings& sightings_ = solution_.sightings;
    Block block_;  // its images, points and sights are in the order of seen_
    BundleOptions options_;
    Contradictions contradictions_;
    std::vector<BlockCamera> toldCameras_;  // before calibration
    CleanFit fit_;
    std::vector<Camera> cameras_;
};

}  // namespace

Solution adjustFrames(const BlockDescription& asked, Progress& progress) { return Frames(asked, progress).solve(); }

}  // namespace vexa
