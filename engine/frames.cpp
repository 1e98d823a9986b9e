// Photos of frame cameras. The film of each becomes a plane of pixels, whatever the units and however the camera was mounted;
// the adjustment knows nothing else, and its results go the same way back.
#include "engine/local_map.h"
#include "engine/solution.h"

#include "adjustment_engine/blunders.h"
#include "adjustment_engine/calibration.h"
#include "adjustment_engine/documents.h"
#include "adjustment_engine/first_places.h"
#include "adjustment_engine/lean.h"
#include "adjustment_engine/levels.h"
#include "adjustment_engine/network.h"
#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/middle.h"

#include <algorithm>
#include <numbers>
#include <map>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

// Where nothing is told of devices: those of a consumer's drone.
constexpr double usualPlace = 3, usualAngle = 5;  // metres and degrees
constexpr double likely = 3;                      // deviations by which something may be off

Rotation forward(const Rotation& film, int32_t polarity) {  // and back
    if (polarity > 0) return film;
    Rotation turned = film;
    for (size_t i = 3; i < 9; ++i) turned[i] = -turned[i];
    return turned;
}

// Why an image can't take part, unless it can.
const char* lackOf(const BlockDescription& asked, const BlockDescription::Image& image) {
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
    explicit Frames(const BlockDescription& asked)
        : asked_(asked),
          solution_(Sightings(asked, [&](const BlockDescription::Image& image) { return lackOf(asked, image); })) {
        if (asked.unit.find("egree") != std::string::npos)
            fail(E_INVALIDARG, "Photos are adjusted in a map of metres or feet, and not of degrees.");
        for (const BlockDescription::Image* image : seen_.images) addImage(*image);
        if (std::ranges::any_of(seen_.images, &BlockDescription::Image::rollingShutter))
            warn("How cameras move while they read their rows isn't adjusted.");
        block_.points.assign(seen_.points.size(), {NAN, NAN, NAN});
        for (const Sightings::Sight& sight : seen_.sights) {
            const BlockDescription::Image& image = *seen_.images[static_cast<size_t>(sight.image)];
            const auto& a = image.film;
            const double x = a[0] + a[1] * sight.at.x + a[2] * sight.at.y,
                         y = a[3] + a[4] * sight.at.x + a[5] * sight.at.y, pixel = cameraOf(sight.image).pixel;
            block_.sights.push_back({sight.image, sight.point, {x / pixel, upOf(image) * y / pixel}});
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
        freeInteriors();
        toldCameras_ = block_.cameras;
        const std::vector<KnownTurn> told = options_.turns;
        const std::vector<BlockImage> toldImages = block_.images;
        const Contradictions found = findPlaces(block_, options_);
        for (const auto& [images, what] :
             {std::pair{&found.turns, "angles"}, {&found.places, "places"}, {&found.heights, "heights"}}) {
            std::string all;
            for (const int32_t image : *images)
                all += (all.empty() ? "" : ", ") + seen_.images[static_cast<size_t>(image)]->called();
            if (!all.empty())
                warn("The " + std::string(what) +
                     " that images tell contradict what they show, and were found anew: " + all + ".");
        }
        // That cameras without angles look down is one guess, however many they are, and the heights of many say more of the tilt.
        // Where they do look down, about, it is the heights that drift a little.
        // Maps seldom have the north in which these told nothing.
        const auto isGuess = [](const KnownTurn& turn) {
            return !(turn.deviations[2] < unknownHeading) && -turn.rotation[8] > std::cos(degree);
        };
        const auto looksAside = [&](const KnownTurn& turn) {
            return isGuess(turn) &&
                   -block_.images[static_cast<size_t>(turn.image)].rotation[8] < std::cos(2 * usualAngle * degree);
        };
        const auto guesses = static_cast<double>(std::ranges::count_if(told, isGuess));
        // The guess itself has drawn them down. Where heights are believed, those that are mounted aslant look to one side of their own,
        // and the ground doesn't lean along with them, not even among hills.
        const auto areMountedAslant = [&] {
            Block free{.images = block_.images, .points = block_.points};
            if (!bringToPlaces(free, toldImages)) return false;
            Coord side{};
            for (const KnownTurn& turn : told)
                if (const Rotation& m = free.images[static_cast<size_t>(turn.image)].rotation; isGuess(turn))
                    side.x += m[2], side.y += m[5];
            return std::hypot(side.x, side.y) > guesses * std::sin(2 * usualAngle * degree) && !leanOf(free, told, 1);
        };
        const bool doLookAside =
            2 * static_cast<double>(std::ranges::count_if(told, looksAside)) > guesses || areMountedAslant();
        constexpr double few = 8, most = 4;
        const double looser = std::clamp(guesses / few, 1.0, most);
        for (size_t i = 0; i < told.size() && doLookAside && found.heights.empty(); ++i)
            if (isGuess(told[i]))
                for (const size_t k : {0, 1}) options_.turns[i].deviations[k] *= looser;
        fitToControls();

        tellSights();
        seen_.judgeControls();
        const auto isSurvey = [](const Sightings::Point& point) { return point.isControl() && point.used; };
        if ((found.isTiltOpen || leanOf(block_, told)) && std::ranges::count_if(seen_.points, isSurvey) < 3)
            (found.isTiltOpen ? seen_.warnings : solution_.errors)  // most cameras do look where they say
                .push_back(
                    "The heights that images tell contradict their angles, and nothing else settles how the map is "
                    "tilted: it may lean, and be too long or too short to one side. Three control points settle it.");
        constexpr int32_t least = 4;  // below these an image hangs in the air
        solution_.tellImages([&](size_t image) { return modelOf(image); }, least);
        if (std::ranges::all_of(solution_.images, [](const Json& image) { return image[names::rms] == noPlaceRMS; }))
            fail(E_FAIL, "No image finds its place: all share too few points, or contradict one another in them.");
        const std::vector<double> levels = levelsOf(block_);
        for (size_t i = 0; i < levels.size(); ++i)
            if (std::isfinite(levels[i])) solution_.images[i][names::averageZ] = levels[i];
        tellPairs();
        tellCounts();
        return std::move(solution_);
    }

private:
    struct Camera {
        std::string id;
        int32_t polarity;
        double pixel;  // on the film
    };
    // The film's y beside that of pixels.
    static double upOf(const BlockDescription::Image& image) { return image.polarity > 0 ? 1 : -1; }
    const Camera& cameraOf(int32_t image) const {
        return cameras_[static_cast<size_t>(block_.images[static_cast<size_t>(image)].camera)];
    }
    void warn(std::string text) { seen_.warnings.push_back(std::move(text)); }

    void addImage(const BlockDescription::Image& image) {
        size_t at = 0;
        while (at < cameras_.size() && (cameras_[at].id != image.camera || cameras_[at].polarity != image.polarity))
            ++at;
        if (at == cameras_.size()) {
            const double pixel = image.pixelSize(), up = upOf(image);
            cameras_.push_back({image.camera, image.polarity, pixel});
            const BlockDescription::Camera& told = asked_.cameras.at(image.camera);
            const double f = told.focalLength;
            const auto& k = told.lens;
            block_.cameras.push_back(
                {f / pixel,
                 {told.principalPoint.x / pixel, up * told.principalPoint.y / pixel},
                 {k[0], k[1] * f * f, k[2] * std::pow(f, 4), k[3] * std::pow(f, 6), k[4] * f, up * k[5] * f}});
        }
        const auto index = static_cast<int32_t>(block_.images.size());
        block_.images.push_back(
            {static_cast<int32_t>(at), image.centre,
             forward(rotationOf(image.angles.omega, image.angles.phi, image.angles.kappa, image.clockwise),
                     image.polarity)});

        const auto known = [](double told, double usual) { return std::isfinite(told) ? told : usual; };
        Vector3 centre, turn;
        for (size_t i = 0; i < 3; ++i) {
            centre[i] = known(image.centreDeviations[i], usualPlace / LocalMap(asked_.unit, {}).unit.x);
            turn[i] = known(image.angleDeviations[i], usualAngle) * degree;
        }
        const auto& [omega, phi, kappa] = image.angles;
        if (omega == 0 && phi == 0 && kappa == 0) turn[2] = INFINITY;  // what cameras say that know nothing of it
        options_.centres.push_back({index, image.centre, centre});
        options_.turns.push_back({index, block_.images.back().rotation, turn});
    }

    double groundCell() const {  // what a pixel shows, in the middle of all
        std::vector<double> cells;
        for (const Sight& sight : block_.sights) {
            const Vector3 &p = block_.points[static_cast<size_t>(sight.point)],
                          &c = block_.images[static_cast<size_t>(sight.image)].centre;
            if (std::isfinite(p[0]))
                cells.push_back(std::hypot(p[0] - c[0], p[1] - c[1], p[2] - c[2]) / block_.cameraOf(sight).focalLength);
        }
        if (cells.empty()) fail(E_INVALIDARG, "No points are seen by several images from different places.");
        return middleOf(cells);
    }

    // Photos may count heights from the ellipsoid where a survey has them above the sea. Before its control points are judged the block
    // comes to where most of them agree that it belongs; from then on the photos' own places count beside one another alone. Receivers
    // aren't that wrong along the ground: where most points lie far off, they were told in another zone, or with another datum.
    void bringToControls() {
        const double unit = LocalMap(asked_.unit, {}).unit.x, alike = 4 * usualPlace / unit, anywhere = 1000 / unit;
        constexpr size_t up = 2;
        Vector3 metres{};
        for (size_t axis = 0; axis < 3; ++axis) {
            std::vector<double> off, exact, ofImages;
            for (const KnownPlace& known : options_.points)
                if (const double seen = block_.points[static_cast<size_t>(known.of)][axis];
                    std::isfinite(known.deviations[axis]) && std::isfinite(seen))
                    off.push_back(known.place[axis] - seen), exact.push_back(known.deviations[axis]);
            for (const KnownPlace& known : options_.centres) ofImages.push_back(known.deviations[axis]);
            std::ranges::sort(off);
            std::span<const double> agreeing;
            for (size_t from = 0, last = 0; last < off.size(); ++last) {
                while (off[last] - off[from] > alike) ++from;
                if (last - from >= agreeing.size()) agreeing = std::span(off).subspan(from, last - from + 1);
            }
            if (2 * agreeing.size() <= off.size()) continue;
            const double shift = agreeing[agreeing.size() / 2];
            if (axis != up && std::fabs(shift) > (agreeing.size() > 1 ? anywhere : farthestAlone(exact[0]))) continue;
            // Images that know their places better aren't drawn to where rough points are by chance.
            if (const double rough = middleOf(exact);
                rough > middleOf(ofImages) &&
                std::fabs(shift) < likely * rough / std::sqrt(static_cast<double>(agreeing.size())))
                continue;
            for (BlockImage& image : block_.images) image.centre[axis] += shift;
            for (Vector3& point : block_.points) point[axis] += shift;
            options_.together[axis] = anywhere;
            metres[axis] = shift * unit;
        }
        // No receiver is that wrong, and no level of the sea lies so far off.
        constexpr double farAlong = 30, farUp = 150;
        if (const double along = std::hypot(metres[0], metres[1]); along > farAlong)
            warn("The control points lie far beside the images, which were all moved there: by " +
                 numberText(std::round(along)) + " m. They may have been told with a wrong datum.");
        if (std::fabs(metres[up]) > farUp)
            warn("The control points have other heights than the images, which were all lifted: by " +
                 numberText(std::round(metres[up])) + " m. They may have been told in a wrong unit.");
        for (const KnownPlace& known : options_.points) block_.points[static_cast<size_t>(known.of)] = known.place;
    }

    // One point alone tells of no other datum: where it lies farther beside the images than receivers miss, it is wrong.
    double farthestAlone(double deviation) const {
        const double usual = usualPlace / LocalMap(asked_.unit, {}).unit.x;
        std::vector<double> ofImages{usual};
        for (const KnownPlace& known : options_.centres) ofImages.push_back(known.deviations[0]);
        return 4 * std::max(usual, middleOf(ofImages)) + likely * deviation;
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
    void fitToControls() {
        const std::vector<KnownPlace> controls = seen_.controls(groundCell());
        if (controls.empty()) return fit();
        const Block placed = block_;
        const BundleOptions known = options_;
        const size_t warnings = seen_.warnings.size();
        if (!isAloneAndWrong(controls)) {
            options_.points = controls;
            bringToControls();
            fit();
            // Where most are wrong the few others may only seem to be right.
            std::vector<bool> isUsed(block_.points.size());
            for (const Sight& sight : block_.sights)
                if (sight.used) isUsed[static_cast<size_t>(sight.point)] = true;
            const auto isWrong = [&](const KnownPlace& point) { return !isUsed[static_cast<size_t>(point.of)]; };
            if (2 * std::ranges::count_if(controls, isWrong) <= std::ssize(controls)) return;
            block_ = placed, options_ = known;
            seen_.warnings.resize(warnings);
            if (controls.size() > 1) warn("Most control points contradict the images, and none is used.");
        }
        fit();
        for (const KnownPlace& point : controls)
            for (Sight& sight : block_.sights) sight.used = sight.used && sight.point != point.of;
    }

    // Lenses are seldom known as well as the images show them. Free from the start, they don't bend the block.
    void freeInteriors() {
        const bool all = asked_.asks(names::calibrateAll, "1");
        std::vector<BundleOptions::Freedom> freedom(block_.cameras.size());
        for (const auto& [option, part] : {std::pair{names::calibrateF, focalLengthPart},
                                           {names::calibratePP, principalPointPart},
                                           {names::calibrateK, lensPart}}) {
            if (!all && !asked_.asks(option, "1")) continue;
            for (size_t c = 0; c < freedom.size(); ++c) release(part, block_.cameras[c], freedom[c]);
            options_.cameras = freedom;
        }
        // Two photos fit many cameras, but show how much a lens bends the picture.
        if (block_.images.size() > 2) return;
        for (BundleOptions::Freedom& one : options_.cameras)
            for (int k = 0; k < BundleOptions::interiorCount; ++k)
                if (k != BundleOptions::k1) one[static_cast<size_t>(k)] = 0;
    }
    void findInteriors() {
        if (options_.cameras.empty()) return;
        for (const auto& [camera, part] : calibrate(block_, options_, toldCameras_))
            warn("The images don't settle the " + std::string(part) + " of camera " + cameras_[camera].id +
                 ", which stays as it was.");
    }

    void tellSights() {
        const std::vector<bool> fromOnePlace = seenFromOnePlace(block_);
        for (size_t p = 0; p < block_.points.size(); ++p)
            seen_.points[p].place = block_.points[p], seen_.points[p].isSeenFromOnePlace = fromOnePlace[p];
        for (size_t s = 0; s < block_.sights.size(); ++s) {
            Sightings::Sight& sight = seen_.sights[s];
            sight.used = block_.sights[s].used;
            const auto missed = block_.missedBy(block_.sights[s]);
            if (!missed) continue;
            const BlockDescription::Image& image = *seen_.images[static_cast<size_t>(sight.image)];
            const auto& a = image.film;
            const double pixel = cameraOf(sight.image).pixel, x = missed->x * pixel,
                         y = upOf(image) * missed->y * pixel, size = a[1] * a[5] - a[2] * a[4];
            sight.missed = {(a[5] * x - a[2] * y) / size, (a[1] * y - a[4] * x) / size};
        }
    }

    Json modelOf(size_t i) const {
        const BlockDescription::Image& image = *seen_.images[i];
        const BlockImage& found = block_.images[i];
        const BlockCamera& lens = block_.cameras[static_cast<size_t>(found.camera)];
        const Camera& camera = cameras_[static_cast<size_t>(found.camera)];
        const double up = upOf(image), f = lens.focalLength * camera.pixel;
        const OrientationAngles angles = anglesOf(forward(found.rotation, image.polarity), image.clockwise);
        Json model = {{names::type, names::frame},
                      {names::exterior,
                       {found.centre[0], found.centre[1], found.centre[2], angles.omega, angles.phi, angles.kappa,
                        image.clockwise}},
                      {names::interior,
                       {{names::f, f},
                        {names::x0, lens.principalPoint.x * camera.pixel},
                        {names::y0, up * lens.principalPoint.y * camera.pixel},
                        {names::lens,
                         {{names::k0, lens.lens[0]},
                          {names::k1, lens.lens[1] / (f * f)},
                          {names::k2, lens.lens[2] / std::pow(f, 4)},
                          {names::k3, lens.lens[3] / std::pow(f, 6)},
                          {names::p1, lens.lens[4] / f},
                          {names::p2, up * lens.lens[5] / f}}}}}};
        if (i < fit_.images.size()) {
            const auto& [centre, turn] = fit_.images[i];
            model[names::exteriorAccuracy] = {centre[0],        centre[1],        centre[2],
                                              turn[0] / degree, turn[1] / degree, turn[2] / degree};
        }
        return model;
    }

    // How well pairs of images lie on one another: where each alone would put the points that both see.
    void tellPairs() {
        struct Pair {
            int32_t all = 0, used = 0;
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
                    ++pair.all;
                    const auto first = groundOf(a.image < b.image ? a : b),
                               second = groundOf(a.image < b.image ? b : a);
                    if (!a.used || !b.used || !first || !second) continue;
                    ++pair.used;
                    const double x = second->x - first->x, y = second->y - first->y;
                    pair.sum.x += x, pair.sum.y += y, pair.squares.x += x * x, pair.squares.y += y * y;
                    const Vector3 &at = block_.points[p], &c = block_.images[static_cast<size_t>(a.image)].centre,
                                  &d = block_.images[static_cast<size_t>(b.image)].centre;
                    const Vector3 u{c[0] - at[0], c[1] - at[1], c[2] - at[2]},
                        v{d[0] - at[0], d[1] - at[1], d[2] - at[2]};
                    const double far = std::hypot(u[0], u[1], u[2]), farther = std::hypot(v[0], v[1], v[2]);
                    pair.base = std::hypot(c[0] - d[0], c[1] - d[1], c[2] - d[2]);
                    pair.height += (u[2] + v[2]) / 2;
                    pair.angle +=
                        std::acos(std::clamp((u[0] * v[0] + u[1] * v[1] + u[2] * v[2]) / (far * farther), -1.0, 1.0)) /
                        degree;
                    pair.cell = std::max(
                        {pair.cell, far / block_.cameraOf(a).focalLength, farther / block_.cameraOf(b).focalLength});
                }
        }
        for (const auto& [images, pair] : pairs) {
            Json one = {{names::firstImage, seen_.images[static_cast<size_t>(images.first)]->id},
                        {names::secondImage, seen_.images[static_cast<size_t>(images.second)]->id},
                        {names::pointsGiven, pair.all},
                        {names::pointsUsed, pair.used}};
            if (const double n = pair.used; n > 0) {
                one[names::baseToHeight] = pair.base / (pair.height / n);
                one[names::viewAngle] = pair.angle / n;
                one[names::maxGSD] = pair.cell;
                one[names::mosaicMeanError] = {pair.sum.x / n, pair.sum.y / n};
                one[names::mosaicRMSE] = {std::sqrt(pair.squares.x / n), std::sqrt(pair.squares.y / n)};
            }
            solution_.pairs.push_back(std::move(one));
        }
    }
    // Where the image alone puts the point, at the height that it has.
    std::optional<Coord> groundOf(const Sight& sight) const {
        const BlockImage& image = block_.images[static_cast<size_t>(sight.image)];
        const Rotation& m = image.rotation;
        const Coord d = block_.cameraOf(sight).directionOf(sight.pixel);
        const double down = m[2] * d.x + m[5] * d.y + m[8],
                     way = (block_.points[static_cast<size_t>(sight.point)][2] - image.centre[2]) / down;
        if (!(way > 0) || !std::isfinite(way)) return std::nullopt;
        return Coord{image.centre[0] + way * (m[0] * d.x + m[3] * d.y + m[6]),
                     image.centre[1] + way * (m[1] * d.x + m[4] * d.y + m[7])};
    }

    void tellCounts() {
        size_t used = 0;
        std::vector<bool> isTied(seen_.images.size());
        for (const Sightings::Sight& sight : seen_.sights)
            if (sight.used) ++used, isTied[static_cast<size_t>(sight.image)] = true;
        solution_.messages.push_back(std::to_string(std::ranges::count(isTied, true)) + " images share " +
                                     std::to_string(seen_.points.size()) + " points; " + std::to_string(used) + " of " +
                                     std::to_string(seen_.sights.size()) + " measurements were used.");
    }

    const BlockDescription& asked_;
    Solution solution_;
    Sightings& seen_ = solution_.seen;
    Block block_;  // its images, points and sights are those of the above
    BundleOptions options_;
    std::vector<BlockCamera> toldCameras_;  // the block's may have moved since
    CleanFit fit_;
    std::vector<Camera> cameras_;
};

}  // namespace

Solution adjustFrames(const BlockDescription& asked) { return Frames(asked).solve(); }

}  // namespace vexa
