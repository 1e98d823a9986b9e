// Photos of frame cameras. The film of each becomes a plane of pixels, whatever the units and however the camera was mounted;
// the adjustment knows nothing else, and its results go the same way back.
#include "engine/solution.h"

#include "adjustment_engine/blunders.h"
#include "adjustment_engine/calibration.h"
#include "adjustment_engine/network.h"
#include "platform/com/error.h"
#include "platform/com/numbers.h"

#include <algorithm>
#include <numbers>
#include <unordered_map>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

// Where nothing is told of devices: those of a consumer's drone.
constexpr double usualPlace = 10, usualAngle = 5;

Rotation forward(const Rotation& film, int32_t polarity) {  // and back
    if (polarity > 0) return film;
    Rotation turned = film;
    for (size_t i = 3; i < 9; ++i) turned[i] = -turned[i];
    return turned;
}

class Frames {
public:
    explicit Frames(const BlockDescription& asked) : asked_(asked) {
        if (asked.unit.find("egree") != std::string::npos)
            fail(E_INVALIDARG, "Photos are adjusted in a map of metres or feet, and not of degrees.");
        for (const BlockDescription::Image& image : asked.images) addImage(image);
        for (const BlockDescription::ControlPoint& point : asked.controlPoints) {
            const auto found = places_.find(point.id);
            if (found == places_.end() || !std::isfinite(point.place[0] + point.place[1] + point.place[2])) continue;
            types_[static_cast<size_t>(found->second)] = point.type;
            controls_.push_back({found->second, &point});
        }
    }

    Solution solve() {
        findPlaces();
        const double cell = groundCell();
        for (const auto& [place, point] : controls_)
            if (point->type == 2) {
                const double along = std::isnan(point->along) ? cell : point->along,
                             height = std::isnan(point->height) ? cell : point->height;
                terms_.points.push_back({place, point->place, {along, along, height}});
                block_.points[static_cast<size_t>(place)] = point->place;
            }
        findInteriors();
        terms_.accuracies = true;
        fit_ = adjustAndJudge(block_, terms_);

        Solution solution;
        solution.warnings = std::move(warnings_);
        tellPoints(solution);
        solution.judgeControls(asked_);
        const Grouping ofImage(block_.sights, block_.images.size(), [](const Sight& sight) { return sight.image; });
        for (size_t i = 0; i < block_.images.size(); ++i) tellImage(i, ofImage.of(i), solution);
        tellPairs(solution);
        tellQuality(solution);
        return solution;
    }

private:
    struct Camera {
        std::string id;
        int32_t polarity;
        double pixel;  // on the film
    };

    void addImage(const BlockDescription::Image& image) {
        const double pixel = image.pixelSize();
        const auto camera = asked_.cameras.find(image.camera);
        if (camera == asked_.cameras.end() || !(pixel > 0) || !(camera->second.focalLength > 0)) {
            warnings_.push_back("Image " + std::to_string(image.id) + " tells of no camera and takes no part.");
            return;
        }
        if (!std::isfinite(image.centre[0] + image.centre[1] + image.centre[2] + image.angles.omega + image.angles.phi +
                           image.angles.kappa)) {
            warnings_.push_back("Image " + std::to_string(image.id) + " has no place and takes no part.");
            return;
        }
        if (image.rollingShutter && !rolls_) {
            rolls_ = true;
            warnings_.push_back("How cameras move while they read their rows isn't adjusted.");
        }
        const double up = image.polarity > 0 ? 1 : -1;  // the film's y beside that of pixels
        size_t at = 0;
        while (at < cameras_.size() && (cameras_[at].id != image.camera || cameras_[at].polarity != image.polarity))
            ++at;
        if (at == cameras_.size()) {
            cameras_.push_back({image.camera, image.polarity, pixel});
            const BlockDescription::Camera& told = camera->second;
            const double f = told.focalLength;
            const auto& k = told.lens;
            block_.cameras.push_back(
                {f / pixel,
                 {told.principalPoint.x / pixel, up * told.principalPoint.y / pixel},
                 {k[0], k[1] * f * f, k[2] * std::pow(f, 4), k[3] * std::pow(f, 6), k[4] * f, up * k[5] * f}});
        }
        const auto index = static_cast<int32_t>(block_.images.size());
        images_.push_back(&image);
        block_.images.push_back(
            {static_cast<int32_t>(at), image.centre,
             forward(rotationOf(image.angles.omega, image.angles.phi, image.angles.kappa, image.clockwise),
                     image.polarity)});

        const auto known = [](double told, double usual) { return std::isfinite(told) ? told : usual; };
        Vector3 centre, turn;
        for (size_t i = 0; i < 3; ++i) {
            centre[i] = known(image.centreDeviations[i], usualPlace);
            turn[i] = known(image.angleDeviations[i], usualAngle) * degree;
        }
        terms_.centres.push_back({index, image.centre, centre});
        terms_.turns.push_back({index, block_.images.back().rotation, turn});

        const auto& a = image.film;
        const double film = cameras_[at].pixel;
        for (const auto& [point, at] : image.points) {
            if (point < 1 || !std::isfinite(at.x + at.y)) continue;
            const auto [found, isNew] = places_.try_emplace(point, static_cast<int32_t>(ids_.size()));
            if (isNew) ids_.push_back(point), types_.push_back(1), block_.points.push_back({NAN, NAN, NAN});
            const double x = a[0] + a[1] * at.x + a[2] * at.y, y = a[3] + a[4] * at.x + a[5] * at.y;
            block_.sights.push_back({index, found->second, {x / film, up * y / film}});
        }
    }

    // By how much sights miss their points, in the middle of all; infinite when most have none.
    static double usualMiss(const Block& block) {
        std::vector<double> misses;
        for (const Sight& sight : block.sights) {
            const auto missed = block.missedBy(sight);
            misses.push_back(missed ? std::hypot(missed->x, missed->y) : INFINITY);
        }
        if (misses.empty()) fail(E_INVALIDARG, "The images share no points.");
        const auto middle = misses.begin() + static_cast<ptrdiff_t>(misses.size() / 2);
        std::ranges::nth_element(misses, middle);
        return *middle;
    }
    // From where the images say that they were, or from nothing where that leads nowhere: some tell of no angles.
    void findPlaces() {
        constexpr double near = 5;
        Block told = block_;
        placePoints(told);
        if (std::ranges::any_of(told.points, [](const Vector3& point) { return std::isfinite(point[0]); }))
            adjust(told, terms_);
        if (const double miss = usualMiss(told); miss > near) {
            Block found = block_;
            if (buildNetwork(found) > 2 && bringToPlaces(found, block_.images) && usualMiss(found) < miss) {
                block_ = std::move(found);
                for (KnownTurn& turn : terms_.turns)
                    turn.rotation = block_.images[static_cast<size_t>(turn.image)].rotation;
                warnings_.push_back("The angles of the images contradict what they show, and were found anew.");
                return;
            }
        }
        block_ = std::move(told);
    }

    double groundCell() const {  // what a pixel shows, in the middle of all
        std::vector<double> cells;
        for (const Sight& sight : block_.sights) {
            const Vector3 &p = block_.points[static_cast<size_t>(sight.point)],
                          &c = block_.images[static_cast<size_t>(sight.image)].centre;
            if (std::isfinite(p[0]))
                cells.push_back(std::hypot(p[0] - c[0], p[1] - c[1], p[2] - c[2]) / block_.cameraOf(sight).focalLength);
        }
        if (cells.empty()) fail(E_INVALIDARG, "No images share points.");
        const auto middle = cells.begin() + static_cast<ptrdiff_t>(cells.size() / 2);
        std::ranges::nth_element(cells, middle);
        return *middle;
    }

    void findInteriors() {
        const bool all = asked_.asks("CameraCalibration", "1");
        std::vector<BundleTerms::Freedom> freedom(block_.cameras.size());
        bool some = false;
        for (const auto& [option, part] : {std::pair{"CalibrateF", focalLengthPart},
                                           {"CalibratePP", principalPointPart},
                                           {"CalibrateK", lensPart}}) {
            if (!all && !asked_.asks(option, "1")) continue;
            some = true;
            for (size_t c = 0; c < freedom.size(); ++c) release(part, block_.cameras[c], freedom[c]);
        }
        if (!some) return;
        terms_.cameras = std::move(freedom);
        for (const auto& [camera, part] : calibrate(block_, terms_))
            warnings_.push_back("The images don't settle the " + std::string(part) + " of camera " +
                                cameras_[camera].id + ", which stays as it was.");
    }

    void tellPoints(Solution& solution) const {
        solution.points.resize(ids_.size());
        for (size_t p = 0; p < ids_.size(); ++p)
            solution.points[p] = {ids_[p], types_[p], std::isfinite(block_.points[p][0]), block_.points[p], {}};
        for (const Sight& sight : block_.sights) {
            const BlockDescription::Image& image = *images_[static_cast<size_t>(sight.image)];
            const Camera& camera =
                cameras_[static_cast<size_t>(block_.images[static_cast<size_t>(sight.image)].camera)];
            Solution::Residual residual{image.id, {NAN, NAN}, sight.used};
            if (const auto missed = block_.missedBy(sight)) {
                const auto& a = image.film;
                const double x = missed->x * camera.pixel, y = (image.polarity > 0 ? 1 : -1) * missed->y * camera.pixel,
                             size = a[1] * a[5] - a[2] * a[4];
                residual.by = {(a[5] * x - a[2] * y) / size, (a[1] * y - a[4] * x) / size};
            }
            solution.points[static_cast<size_t>(sight.point)].residuals.push_back(residual);
        }
        // Ground points come with those who saw them.
        std::erase_if(solution.points, [](const Solution::Point& point) { return point.residuals.empty(); });
    }

    void tellImage(size_t i, std::span<const int32_t> sights, Solution& solution) const {
        const BlockDescription::Image& image = *images_[i];
        const BlockImage& found = block_.images[i];
        const BlockCamera& lens = block_.cameras[static_cast<size_t>(found.camera)];
        const Camera& camera = cameras_[static_cast<size_t>(found.camera)];
        const double up = image.polarity > 0 ? 1 : -1, f = lens.focalLength * camera.pixel;
        const OrientationAngles angles = anglesOf(forward(found.rotation, image.polarity), image.clockwise);

        double squares = 0, height = 0;
        int32_t used = 0, all = 0;
        for (const int32_t s : sights) {
            const Sight& sight = block_.sights[static_cast<size_t>(s)];
            ++all;
            const auto missed = block_.missedBy(sight);
            if (!sight.used || !missed) continue;
            ++used, squares += missed->x * missed->x + missed->y * missed->y;
            height += block_.points[static_cast<size_t>(sight.point)][2];
        }
        constexpr int32_t least = 4;  // below these the image hangs in the air
        Json one = {{"imageId", image.id},
                    {"XF",
                     {{"type", "Frame"},
                      {"exterior elements",
                       {found.centre[0], found.centre[1], found.centre[2], angles.omega, angles.phi, angles.kappa,
                        image.clockwise}},
                      {"interior elements",
                       {{"f", f},
                        {"x0", lens.principalPoint.x * camera.pixel},
                        {"y0", up * lens.principalPoint.y * camera.pixel},
                        {"lens",
                         {{"k0", lens.lens[0]},
                          {"k1", lens.lens[1] / (f * f)},
                          {"k2", lens.lens[2] / std::pow(f, 4)},
                          {"k3", lens.lens[3] / std::pow(f, 6)},
                          {"p1", lens.lens[4] / f},
                          {"p2", up * lens.lens[5] / f}}}}}}},
                    {"RMS", used < least ? 999 : Solution::rmsOf(squares, used)},
                    {"PtNum", used},
                    {"PtAdj", all}};
        if (used) one["averageZ"] = height / used;
        if (i < fit_.images.size()) {
            const auto& [centre, turn] = fit_.images[i];
            one["XF"]["posteriori accuracy of exterior elements"] = {
                centre[0], centre[1], centre[2], turn[0] / degree, turn[1] / degree, turn[2] / degree};
        }
        if (used < least)
            solution.warnings.push_back("Image " + std::to_string(image.id) + " shares too few points with others.");
        solution.images.push_back(std::move(one));
    }

    // How well pairs of images lie on one another: where each alone would put the points that both see.
    void tellPairs(Solution& solution) const {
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
            Json one = {{"imageId1", images_[static_cast<size_t>(images.first)]->id},
                        {"imageId2", images_[static_cast<size_t>(images.second)]->id},
                        {"PtAdj", pair.all},
                        {"PtNum", pair.used}};
            if (const double n = pair.used; n > 0) {
                one["BHR"] = pair.base / (pair.height / n);
                one["viewAngle"] = pair.angle / n;
                one["maxGSD"] = pair.cell;
                one["mosaicMeanError"] = {pair.sum.x / n, pair.sum.y / n};
                one["mosaicRMSE"] = {std::sqrt(pair.squares.x / n), std::sqrt(pair.squares.y / n)};
            }
            solution.pairs.push_back(std::move(one));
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

    void tellQuality(Solution& solution) const {
        size_t used = 0;
        std::vector<bool> isSeen(block_.points.size()), isTied(block_.images.size());
        for (const Sight& sight : block_.sights)
            if (sight.used)
                ++used, isSeen[static_cast<size_t>(sight.point)] = isTied[static_cast<size_t>(sight.image)] = true;
        solution.quality["RMS"] = solution.rms();
        // How far control points lie from where the images see them.
        for (const int32_t type : {2, 3}) {
            double along = 0, height = 0, places = 0, heights = 0;
            for (const auto& [place, point] : controls_) {
                const Vector3& at = block_.points[static_cast<size_t>(place)];
                if (point->type != type || !isSeen[static_cast<size_t>(place)] || !std::isfinite(at[0])) continue;
                const auto square = [&](size_t k) { return std::pow(at[k] - point->place[k], 2); };
                if (!std::isinf(point->along)) along += square(0) + square(1), ++places;
                if (!std::isinf(point->height)) height += square(2), ++heights;
            }
            if (places + heights > 0)  // 0 / 0 is none
                solution.quality[type == 2 ? "controlRMS" : "checkRMS"] = {std::sqrt(along / places),
                                                                           std::sqrt(height / heights)};
        }
        solution.messages.push_back(std::to_string(std::ranges::count(isTied, true)) + " images share " +
                                    std::to_string(block_.points.size()) + " points; " + std::to_string(used) + " of " +
                                    std::to_string(block_.sights.size()) + " measurements were used.");
    }

    const BlockDescription& asked_;
    Block block_;
    BundleTerms terms_;
    CleanFit fit_;
    std::vector<Camera> cameras_;
    std::vector<const BlockDescription::Image*> images_;  // beside those of the block
    std::unordered_map<int32_t, int32_t> places_;         // of points, by id
    std::vector<int32_t> ids_, types_;
    std::vector<std::pair<int32_t, const BlockDescription::ControlPoint*>> controls_;
    std::vector<std::string> warnings_;
    bool rolls_ = false;
};

}  // namespace

Solution adjustFrames(const BlockDescription& asked) { return Frames(asked).solve(); }

}  // namespace vexa
