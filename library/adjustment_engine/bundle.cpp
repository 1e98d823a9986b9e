/*
 * Adjusts images, points and, where the options free them, camera interiors and a common shift of
 * the known centres, so that sights and measured values are missed as little as possible. The
 * constructor collects the usable sights, groups them by point and by image, and lays out the
 * sparse equations. run() then repeats a cycle on the caller's block: linearize() sums slopes at
 * the current state, step() reduces, solves and moves everything, and errorWith() decides whether
 * the move is kept or undone. The error and the sums describe the same weighted squares, so a term
 * changed in one of them has to change in the other.
 */
#include "adjustment_engine/bundle.h"

#include "adjustment_engine/lens_slopes.h"
#include "adjustment_engine/sparse_equations.h"
#include "platform/com/error.h"
#include "platform/core/median.h"

#include <Eigen/Geometry>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>

namespace vexa {
namespace {

// How many numbers describe one camera interior. interiorOf(), the columns of interiorSlopes() and
// the deviations in `options.cameras` all use the same order.
constexpr int perCamera = BundleOptions::interiorCount;
using Matrix3 = Eigen::Matrix3d;
using Matrix6 = Eigen::Matrix<double, 6, 6>;
using Vector6 = Eigen::Matrix<double, 6, 1>;
using InteriorMatrix = Eigen::Matrix<double, perCamera, perCamera>;
using InteriorVector = Eigen::Matrix<double, perCamera, 1>;
using InteriorBlock = Eigen::Map<Eigen::Matrix<double, perCamera, 6>>;
using Rows = Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>;

// Gives pointers, so that the same loop can read an interior, compare it with its starting value
// or change it. They point into `camera` and are valid only as long as it stays where it is.
// `lens[0]` isn't among them and is therefore not adjusted.
std::array<double*, perCamera> interiorOf(BlockCamera& camera) {
    return {&camera.focalLength, &camera.principalPoint.x, &camera.principalPoint.y, &camera.lens[1],
            &camera.lens[2],     &camera.lens[3],          &camera.lens[4],          &camera.lens[5]};
}

// How the pixel moves with each interior number: the first row is for x, the second for y. The
// columns are focal length, principal point, three radial terms with rising powers of r2, and two
// tangential terms. With f = 1000, x = 0.1 and y = 0, r2 is 0.01, so the first radial term moves x
// by 1000 * 0.01 * 0.1 = 1 pixel per unit, and the next one by 0.01.
Eigen::Matrix<double, 2, perCamera> interiorSlopes(const BlockCamera& camera, const SightSlopes& s) {
    const double f = camera.focalLength, x = s.direction.x, y = s.direction.y, r2 = x * x + y * y;
    Eigen::Matrix<double, 2, perCamera> slopes;
    slopes << s.bent.x, 1, 0, f * r2 * x, f * r2 * r2 * x, f * r2 * r2 * r2 * x, f * (r2 + 2 * x * x), f * 2 * x * y,
        s.bent.y, 0, 1, f * r2 * y, f * r2 * r2 * y, f * r2 * r2 * r2 * y, f * 2 * x * y, f * (r2 + 2 * y * y);
    return slopes;
}

// Turns standard deviations into weights relative to that of a sight, which lets metres or radians
// be added to squared pixels. With `unit` 0.5 and a deviation of 0.1, the weight is 0.25 / 0.01 =
// 25. A deviation that is zero, negative, infinite or NaN gives weight 0: that axis counts as not
// measured.
Eigen::Vector3d weightsOf(const Vector3& deviations, double unit) {
    Eigen::Vector3d weights;
    for (int i = 0; i < 3; ++i) {
        const double d = deviations[static_cast<size_t>(i)];
        weights[i] = std::isfinite(d) && d > 0 ? unit * unit / (d * d) : 0;
    }
    return weights;
}
Eigen::Vector3d vectorOf(const Vector3& v) { return {v[0], v[1], v[2]}; }

// The rotation from the known orientation to the current one, about the map's axes.
Eigen::Vector3d turnBetween(const Rotation& known, const Rotation& now) {
    // Both matrices lead from the map to the camera, so going forth with one and back with the
    // other stays in the map's axes. The result is the axis times the angle in radians, and zero
    // if the orientations are equal.
    const Eigen::AngleAxisd turn(Matrix3(Rows(known.data()).transpose() * Rows(now.data())));
    return turn.angle() * turn.axis();
}

// Multiplies from the left, so `by` is a turn about the camera's axes, unlike the result of
// turnBetween(). addKnownImages() and fillAccuracies() convert between the two.
void turnBy(Rotation& rotation, const Eigen::Vector3d& by) {
    const double angle = by.norm();
    // A turn of zero has no axis, and dividing by its angle would fill the rotation with NaN.
    if (!(angle > 0)) return;
    Eigen::Quaterniond turned(Eigen::AngleAxisd(angle, by / angle) * Matrix3(Rows(rotation.data())));
    // Going through a normalized quaternion keeps the matrix a pure rotation. Rounding errors of
    // many small turns would otherwise add up to a scale or a skew.
    Eigen::Map<Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(rotation.data()) = turned.normalized().toRotationMatrix();
}

// Levenberg-Marquardt over a Schur complement (Triggs et al. 2000). Points are eliminated first, which leaves equations
// for images and camera interiors: a block for each of them, and one for each two that share a point. Sums are made
// point by point, image by image or in a fixed number of parts, so that they are the same for any number of threads.
class Adjustment {
public:
    // Keeps references to the block and the options and pointers to the sights, so all of them
    // must outlive this object, and the list of sights must not be reallocated meanwhile.
    Adjustment(Block& block, const BundleOptions& options)
        : block_(block), options_(options), unit_(options.sightDeviation), crew_(threadsFor(block)) {
        for (const Sight& sight : block.sights) {
            const Vector3& p = block.points[static_cast<size_t>(sight.point)];
            // The sum is finite only if no coordinate is NaN or infinite, so one test covers all
            // three.
            if (sight.isUsed && std::isfinite(p[0] + p[1] + p[2]) &&
                block.images[static_cast<size_t>(sight.image)].isPlaced)
                sights_.push_back(&sight);
        }
        // layOut() appends to `place_` point by point, but `place_` is read by the index of a
        // sight. The two agree only because the sights are sorted by point here.
        std::ranges::stable_sort(sights_, {}, [](const Sight* sight) { return sight->point; });
        if (sights_.empty()) fail(E_INVALIDARG, "No points are seen by several images from different places.");
        ofPoint_.emplace(sights_, block.points.size(), [](const Sight* sight) { return sight->point; });
        ofImage_.emplace(sights_, block.images.size(), [](const Sight* sight) { return sight->image; });
        // One free number in any camera is enough to give all cameras a block in the equations.
        // Numbers that stay fixed are then held by freeSlopes() and addKnownInteriors().
        for (const BundleOptions::Freedom& one : options.cameras)
            for (const double deviation : one) interiors_ = interiors_ || deviation > 0;
        if (interiors_ && options.cameras.size() != block.cameras.size()) fail(E_INVALIDARG);
        startingInteriors_ = block.cameras;
        // A measured focal length replaces the value that the focal length is pulled towards, not
        // the one that the adjustment starts from.
        for (BlockCamera& camera : startingInteriors_)
            if (camera.measuredFocalLength > 0) camera.focalLength = camera.measuredFocalLength;
        // usualShift() is evaluated while `shift_` is still empty, so it sees the full differences
        // between the centres and their known places. layOut() comes afterwards, because the
        // presence of a shift decides which groups and links exist.
        if (std::ranges::any_of(options.commonShift, [](double d) { return d > 0; })) shift_.emplace(usualShift());
        layOut();
    }

    // Ends after the permitted number of rounds, or after two rounds in a row in which neither the
    // error nor the scale changed much. The block is left in the best state found under the last
    // scale.
    BundleFit run() {
        BundleFit fit;
        // Cauchy weights: gross errors count less and less as the rest comes to fit.
        double scale = scaleNow(), damping = 1e-4;
        double error = errorWith(scale);
        for (int rests = 0; fit.rounds < options_.rounds && rests < 2; ++fit.rounds) {
            options_.checkpoint();
            linearize(scale);
            const double oldError = error;
            bool isBetter = false;
            for (int attempt = 0; attempt < 8 && !isBetter; ++attempt) {
                // step() changes the block in place and may stop halfway, so the whole state is
                // copied first. The sums from linearize() belong to this state and remain valid
                // after it is restored, which is why further attempts only need another damping.
                const State oldState = state();
                error = step(damping, scale) ? errorWith(scale) : INFINITY;
                isBetter = error < oldError;
                // Compared before a worse error is undone. If the error has hardly moved at all,
                // more damping would only make the step shorter, so the remaining attempts are
                // saved.
                const bool isDone = std::fabs(error - oldError) < 1e-9 * oldError;
                // Little damping gives long steps that converge fast near the solution, much
                // damping gives short and cautious ones. A success takes 1e-4 to 1e-5, and a
                // failure takes it to 1e-3. The lower bound of 1e-9 in the failing case lets even
                // a damping of 1e-12 jump to 1e-8 at once.
                if (isBetter) damping = std::max(damping * 0.1, 1e-12);
                else {
                    restore(oldState);
                    error = oldError;
                    damping = std::max(damping, 1e-9) * 10;
                }
                if (isDone) break;
            }
            const bool settled = !isBetter || oldError - error < 1e-6 * oldError;
            const double next = scaleNow();
            // With a scale of 10, a new one of 9.7 counts as a rest, but 9.4 doesn't, and the
            // count starts again.
            if (settled && std::fabs(next - scale) < 0.05 * scale) ++rests;
            else rests = 0;
            // Errors under different scales can't be compared. The scale is therefore kept until
            // progress ends or it would fall below half, and the error is computed anew along with
            // it. Otherwise the next round would judge its step against a number from another
            // measure.
            if (settled || next < 0.5 * scale) {
                scale = next;
                error = errorWith(scale);
            }
        }
        fit.deviation = deviation();
        // `fit.deviation` must be set before, since the accuracies are multiples of it.
        if (options_.accuracies) fillAccuracies(fit, scale);
        return fit;
    }

    // Changes nothing in the block. At so large a scale the logarithm in robust() is almost equal
    // to its argument, so the result is nearly a plain sum of squares, each in units of its own
    // standard deviation: a sight that misses by three times `unit_` adds about 9.
    double contradiction() const {
        constexpr double all = 1e6;  // gross errors count like others
        return errorWith(all * unit_) / (unit_ * unit_);
    }

private:
    // Everything that step() can change. A quantity that is adjusted in addition must be stored
    // here too, or a rejected step would leave it moved.
    struct State {
        std::vector<BlockImage> images;
        std::vector<Vector3> points;
        std::vector<BlockCamera> cameras;
        std::optional<Eigen::Vector3d> shift;
    };
    State state() const { return {block_.images, block_.points, block_.cameras, shift_}; }
    void restore(const State& old) {
        block_.images = old.images;
        block_.points = old.points;
        block_.cameras = old.cameras;
        shift_ = old.shift;
    }

    // How far the adjusted centre is from its measured place once the common shift is taken off.
    // The shift enters with a minus sign, which is why addKnownImages() subtracts from
    // `shiftValues_`.
    Eigen::Vector3d fromKnown(const KnownPlace& centre) const {
        return vectorOf(block_.images[static_cast<size_t>(centre.of)].centre) - vectorOf(centre.place) -
               shift_.value_or(Eigen::Vector3d::Zero());
    }
    // The weighted mean of the differences, pulled towards 0 by the weight of the shift itself. If
    // two centres of weight 1 are off by 4 and 6 along an axis and the shift has weight 0.5 there,
    // the result is 10 / 2.5 = 4.
    Eigen::Vector3d usualShift() const {
        Eigen::Vector3d sum = Eigen::Vector3d::Zero(), totalWeights = shiftWeights();
        for (const KnownPlace& known : options_.centres) {
            const Eigen::Vector3d weights = weightsOf(known.deviations, unit_);
            sum += weights.cwiseProduct(fromKnown(known));
            totalWeights += weights;
        }
        return (totalWeights.array() > 0).select(sum.array() / totalWeights.array(), 0);
    }
    // An axis along which no shift is allowed gets a weight that keeps it at 0.
    Eigen::Vector3d shiftWeights() const {
        const Eigen::Vector3d weights = weightsOf(options_.commonShift, unit_);
        return (weights.array() > 0).select(weights, 1e12);
    }

    // Finds the images that share points, and the cameras that see each point.
    void layOut() {
        // Groups are numbered with images first, then cameras, then the shift. Without adjusted
        // interiors there are no camera groups, and the lists of cameras by point stay empty.
        const size_t images = block_.images.size(), cameras = interiors_ ? block_.cameras.size() : 0;
        camerasOfPoint_.push_back(0);
        for (size_t p = 0; p < block_.points.size(); ++p) {
            const size_t first = seenBy_.size();
            for (const int32_t s : ofPoint_->of(p)) {
                if (!interiors_) break;
                // Searches only the part of the list that belongs to this point. If point 0 is
                // seen by cameras 2, 2, 0 and point 1 by camera 2, `seenBy_` becomes 2, 0, 2,
                // `place_` becomes 0, 0, 1, 2, and `camerasOfPoint_` becomes 0, 2, 3.
                const auto own = seenBy_.begin() + static_cast<ptrdiff_t>(first),
                           found = std::find(own, seenBy_.end(), cameraOf(s));
                // The position must be taken before the list grows: a camera that wasn't found
                // lands exactly at the old end, and `found` is invalid after the insertion.
                place_.push_back(static_cast<int32_t>(found - seenBy_.begin()));
                if (found == seenBy_.end()) seenBy_.push_back(cameraOf(s));
            }
            camerasOfPoint_.push_back(static_cast<int32_t>(seenBy_.size()));
        }

        std::vector<SparseEquations::Group> groups(images, {6, {}});
        std::vector<std::vector<int32_t>> links(images);
        crew_.forEach(images, [&](size_t i) {
            std::vector<int32_t>& linkedGroups = links[i];
            // The image itself comes first and is the smallest index in its list, since only
            // higher ones are added. So it is still first after sorting, where reduce() expects
            // the diagonal block, and the shift is last.
            linkedGroups.push_back(static_cast<int32_t>(i));
            Coord sum{};
            for (const int32_t s : ofImage_->of(i)) {
                const auto p = static_cast<size_t>(sights_[static_cast<size_t>(s)]->point);
                sum.x += block_.points[p][0];
                sum.y += block_.points[p][1];
                for (const int32_t t : ofPoint_->of(p))
                    if (const int32_t j = sights_[static_cast<size_t>(t)]->image; j > linkedGroups[0])
                        linkedGroups.push_back(j);
                for (int32_t c = camerasOfPoint_[p]; c < camerasOfPoint_[p + 1]; ++c)
                    linkedGroups.push_back(static_cast<int32_t>(images) + seenBy_[static_cast<size_t>(c)]);
            }
            if (shift_) linkedGroups.push_back(static_cast<int32_t>(images + cameras));
            std::ranges::sort(linkedGroups);
            linkedGroups.erase(std::ranges::unique(linkedGroups).begin(), linkedGroups.end());
            // An image without usable sights would otherwise divide by zero; its centre becomes 0,
            // 0.
            const auto count = static_cast<double>(std::max<size_t>(ofImage_->of(i).size(), 1));
            groups[i].centre = {sum.x / count, sum.y / count};
        });
        // Cameras are linked to themselves and to all later cameras, whether or not they share
        // points, because reduceInteriors() fills these blocks from one dense matrix. With 10
        // images and 3 cameras, camera 1 is group 11 and is linked to 11 and 12. The shift has no
        // term in common with an interior, so it isn't listed here.
        for (size_t c = 0; c < cameras; ++c) {
            groups.push_back({perCamera, {}});
            links.emplace_back(cameras - c);
            std::iota(links.back().begin(), links.back().end(), static_cast<int32_t>(images + c));
        }
        if (shift_) {
            groups.push_back({3, {}});
            links.push_back({static_cast<int32_t>(images + cameras)});
        }
        equations_ =
            std::make_unique<SparseEquations>(std::move(groups), std::move(links), cameras + shift_.has_value(), crew_);
    }

    // Grows like the square for small errors and only logarithmically for large ones. At scale 10,
    // a squared error of 1 counts as 0.995, but one of 10,000 as only about 462. weightOf() is the
    // derivative of this function, so the two must be changed together.
    double robust(double squares, double scale) const { return scale * scale * std::log1p(squares / (scale * scale)); }

    std::vector<double> squares() const {
        std::vector<double> all(sights_.size());
        crew_.forEachInParts(all.size(), [&](size_t s) {
            const auto missed = block_.missedBy(*sights_[s]);
            // A sight that can't be projected gets a large fixed error instead of being skipped.
            // Otherwise a step could seem better just because it moved points behind their
            // cameras.
            all[s] = missed ? missed->x * missed->x + missed->y * missed->y : errorBehindCamera;
        });
        return all;
    }
    double scaleNow() const {
        std::vector<double> all = squares();
        // Six times the typical miss, so that good sights keep nearly full weight: a median
        // squared miss of 0.25 gives 6 * 0.5 = 3. The lower bound keeps the scale from shrinking
        // to zero when the sights fit almost perfectly.
        return std::max(6 * std::sqrt(upperMedian(all)), 2 * unit_);
    }
    // The standard deviation of a pixel coordinate, without gross errors and as if x and y were equally exact.
    double deviation() const {
        std::vector<double> squaredErrors = squares();
        // Squared errors are compared, so this drops sights that miss by more than four times the
        // median miss.
        const double limit = 16 * upperMedian(squaredErrors);
        double sum = 0, count = 0;
        for (const double one : squaredErrors)
            if (one <= limit) {
                sum += one;
                count += 2;
            }
        size_t points = 0;
        // Points without sights in use take no freedom away from the sights, so they aren't
        // counted as unknowns.
        for (size_t i = 0; i < block_.points.size(); ++i) points += !ofPoint_->of(i).empty();
        const double unknowns = 3 * static_cast<double>(points) + 6 * static_cast<double>(block_.images.size());
        // Divides by the observations left over after the unknowns are determined, with the
        // unknowns reduced by the share of sights kept. If 90 of 100 sights are kept for 20 points
        // and 4 images, the divisor is 180 - 84 * 0.9 = 104.4. At least 1 is used, so that a small
        // block doesn't divide by zero or take the root of a negative number.
        return std::sqrt(sum /
                         std::max(count - unknowns * count / (2 * static_cast<double>(squaredErrors.size())), 1.0));
    }

    // The quantity that run() makes smaller: robust errors of the sights, plus plain weighted
    // squares for measured centres, shift, points, turns, corrections and interiors. Only sights
    // are weighted down when they are far off; a wrong measurement keeps its full pull.
    double errorWith(double scale) const {
        double sum = 0;
        for (const double one : squares()) sum += robust(one, scale);
        const auto add = [&](const Vector3& deviations, const Eigen::Vector3d& off) {
            sum += weightsOf(deviations, unit_).dot(off.cwiseAbs2());
        };
        for (const KnownPlace& knownPlace : options_.centres) add(knownPlace.deviations, fromKnown(knownPlace));
        if (shift_) sum += shiftWeights().dot(shift_->cwiseAbs2());
        // A known point without usable sights may have no finite place. Its NaN would spoil the
        // whole sum, and then no step would ever compare as better.
        for (const KnownPlace& known : options_.points)
            if (!ofPoint_->of(static_cast<size_t>(known.of)).empty())
                add(known.deviations, vectorOf(block_.points[static_cast<size_t>(known.of)]) - vectorOf(known.place));
        for (const KnownTurn& known : options_.turns)
            add(known.deviations,
                turnBetween(known.rotation, block_.images[static_cast<size_t>(known.image)].rotation));
        // Corrections are held towards zero. With a unit of 0.5, a correction of 2 and a deviation
        // of 1 add (0.5 * 2 / 1)² = 1.
        for (const BlockImage& image : block_.images)
            for (size_t k = 0; k < 6 && image.sensor; ++k)
                sum += std::pow(unit_ * image.correction[k] / options_.corrections[k], 2);
        if (interiors_)
            for (size_t c = 0; c < block_.cameras.size(); ++c) {
                const auto now = interiorOf(block_.cameras[c]), start = interiorOf(startingInteriors_[c]);
                for (size_t k = 0; k < perCamera; ++k)
                    if (const double d = options_.cameras[c][k]; d > 0)
                        sum += unit_ * unit_ * (*now[k] - *start[k]) * (*now[k] - *start[k]) / (d * d);
            }
        return sum;
    }

    // The first two calls reset the sums and the others add to them, so this order matters. No
    // damping is included, which lets run() try several dampings on the same sums.
    void linearize(double scale) {
        sumSightsOfPoints(scale);
        sumSightsOfImages(scale);
        addKnownImages();
        addKnownPoints();
        addKnownInteriors();
    }

    // Fills what elimination needs for each point: its own 3x3 sums, its right-hand side, and its
    // blocks shared with images and interiors. A point writes only to entries of its own, so
    // points can be handled in parallel without locks.
    void sumSightsOfPoints(double scale) {
        const size_t points = block_.points.size();
        pointSums_.assign(points, Matrix3::Zero());
        pointValues_.assign(points, Eigen::Vector3d::Zero());
        imagePointBlocks_.resize(sights_.size());
        interiorOfPoint_.assign(seenBy_.size(), Eigen::Matrix<double, perCamera, 3>::Zero());
        crew_.forEachInParts(points, [&](size_t p) {
            for (const int32_t i : ofPoint_->of(p)) {
                const auto s = static_cast<size_t>(i);
                const auto slopes = slopesOf(s);
                // The blocks keep their old numbers when the vector is resized, so a sight that is
                // skipped below would otherwise contribute those of an earlier round.
                imagePointBlocks_[s].setZero();
                if (!slopes.isVisible) continue;
                const double weight = weightOf(slopes, scale);
                imagePointBlocks_[s].noalias() = weight * slopes.byImage.transpose() * slopes.byPlace;
                pointSums_[p].noalias() += weight * slopes.byPlace.transpose() * slopes.byPlace;
                pointValues_[p].noalias() += weight * slopes.byPlace.transpose() * slopes.deviation;
                if (interiors_)
                    interiorOfPoint_[static_cast<size_t>(place_[s])].noalias() +=
                        weight * freeSlopes(s, slopes).transpose() * slopes.byPlace;
            }
        });
    }

    void sumSightsOfImages(double scale) {
        const size_t images = block_.images.size(), cameras = interiors_ ? block_.cameras.size() : 0;
        imageSums_.assign(images, Matrix6::Zero());
        imageValues_.assign(images, Vector6::Zero());
        interiorOfImage_.assign(interiors_ ? images : 0, Eigen::Matrix<double, 6, perCamera>::Zero());
        // Several images can share a camera. Their shares are collected by image first, because
        // threads that added to the same camera would collide.
        std::vector<InteriorMatrix> sums(interiors_ ? images : 0, InteriorMatrix::Zero());
        std::vector<InteriorVector> values(sums.size(), InteriorVector::Zero());
        crew_.forEach(images, [&](size_t i) {
            for (const int32_t s : ofImage_->of(i)) {
                const auto slopes = slopesOf(static_cast<size_t>(s));
                if (!slopes.isVisible) continue;
                const double weight = weightOf(slopes, scale);
                const Eigen::Matrix<double, 6, 2> heavy = slopes.byImage.transpose() * weight;
                imageSums_[i].noalias() += heavy * slopes.byImage;
                imageValues_[i].noalias() += heavy * slopes.deviation;
                if (!interiors_) continue;
                const auto byInterior = freeSlopes(static_cast<size_t>(s), slopes);
                interiorOfImage_[i].noalias() += heavy * byInterior;
                sums[i].noalias() += weight * byInterior.transpose() * byInterior;
                values[i].noalias() += weight * byInterior.transpose() * slopes.deviation;
            }
        });
        interiorSums_.assign(cameras, InteriorMatrix::Zero());
        interiorValues_.assign(cameras, InteriorVector::Zero());
        // Done by one thread in the order of the images, so that rounding is the same in each run.
        for (size_t i = 0; i < sums.size(); ++i) {
            const auto camera = static_cast<size_t>(block_.images[i].camera);
            interiorSums_[camera] += sums[i];
            interiorValues_[camera] += values[i];
        }
    }

    void addKnownImages() {
        const size_t images = block_.images.size();
        centreWeights_.assign(images, Eigen::Vector3d::Zero());
        // The pull of the shift towards 0. The loop below then adds the opposite pull of the known
        // centres.
        shiftValues_ = shiftWeights().cwiseProduct(shift_.value_or(Eigen::Vector3d::Zero()));
        for (const KnownPlace& known : options_.centres) {
            const auto i = static_cast<size_t>(known.of);
            const Eigen::Vector3d weights = weightsOf(known.deviations, unit_),
                                  values = weights.cwiseProduct(fromKnown(known));
            // The first three unknowns of an image are its centre, the last three its turn.
            imageSums_[i].diagonal().head<3>() += weights, imageValues_[i].head<3>() += values;
            centreWeights_[i] += weights;
            shiftValues_ -= values;
        }
        for (size_t i = 0; i < images; ++i)
            for (size_t k = 0; k < 6 && block_.images[i].sensor; ++k) {
                // For an image with a sensor, the six unknowns are its corrections instead of
                // centre and turn, as in step().
                const double d = options_.corrections[k], weight = unit_ * unit_ / (d * d);
                const auto at = static_cast<Eigen::Index>(k);
                imageSums_[i](at, at) += weight;
                imageValues_[i][at] += weight * block_.images[i].correction[k];
            }
        for (const KnownTurn& knownTurn : options_.turns) {
            const auto i = static_cast<size_t>(knownTurn.image);
            const Eigen::Vector3d weights = weightsOf(knownTurn.deviations, unit_);
            const Matrix3 toCamera = Rows(block_.images[i].rotation.data());
            // The deviations refer to the map's axes, but the unknown turn is about the camera's
            // axes, so weights and values are rotated into the camera.
            imageSums_[i].bottomRightCorner<3, 3>() += toCamera * weights.asDiagonal() * toCamera.transpose();
            imageValues_[i].tail<3>() +=
                toCamera * weights.cwiseProduct(turnBetween(knownTurn.rotation, block_.images[i].rotation));
        }
    }

    void addKnownPoints() {
        for (const KnownPlace& known : options_.points) {
            const auto i = static_cast<size_t>(known.of);
            const Eigen::Vector3d weights = weightsOf(known.deviations, unit_);
            // Weights on all three axes make the sums invertible even if only a single ray sees
            // the point, which alone leaves its distance open.
            pointSums_[i].diagonal() += weights;
            pointValues_[i] += weights.cwiseProduct(vectorOf(block_.points[i]) - vectorOf(known.place));
        }
    }

    void addKnownInteriors() {
        for (size_t c = 0; c < interiorSums_.size(); ++c) {
            const auto now = interiorOf(block_.cameras[c]), start = interiorOf(startingInteriors_[c]);
            for (size_t k = 0; k < perCamera; ++k) {
                const auto at = static_cast<Eigen::Index>(k);
                // A fixed number has slopes of 0, so its row would be empty and the equations
                // unsolvable. Weight 1 puts something on the diagonal, and the number gets a step
                // of 0 as long as it equals its starting value.
                const double d = options_.cameras[c][k], weight = d > 0 ? unit_ * unit_ / (d * d) : 1;
                interiorSums_[c](at, at) += weight;
                interiorValues_[c][at] += weight * (*now[k] - *start[k]);
            }
        }
    }

    SightSlopes slopesOf(size_t sight) const {
        return {block_, *sights_[sight], block_.points[static_cast<size_t>(sights_[sight]->point)]};
    }
    // The share with which a sight counts: 1 for a perfect fit, 0.5 if it misses by `scale`, and
    // 0.1 at three times that.
    static double weightOf(const SightSlopes& slopes, double scale) {
        return 1 / (1 + slopes.deviation.squaredNorm() / (scale * scale));
    }
    // Columns of fixed numbers are cleared, so that the sights exert no pull on them.
    Eigen::Matrix<double, 2, perCamera> freeSlopes(size_t sight, const SightSlopes& slopes) const {
        const auto camera = static_cast<size_t>(cameraOf(static_cast<int32_t>(sight)));
        Eigen::Matrix<double, 2, perCamera> byInterior = interiorSlopes(block_.cameras[camera], slopes);
        for (int k = 0; k < perCamera; ++k)
            if (!(options_.cameras[camera][static_cast<size_t>(k)] > 0)) byInterior.col(k).setZero();
        return byInterior;
    }

    // Builds the reduced normal equations: the Schur complement for images and interiors, with all points eliminated.
    void reduce(double damping) {
        const size_t images = block_.images.size(), points = block_.points.size();
        inverses_.resize(points);
        crew_.forEachInParts(points, [&](size_t p) {
            Matrix3 sums = pointSums_[p];
            sums.diagonal() *= 1 + damping;
            // Keeps the inverse finite where rays are nearly parallel and the sums hardly fix the
            // distance. The amount follows the size of the sums, so it is negligible for
            // well-placed points.
            sums.diagonal().array() += 1e-12 * sums.trace();
            inverses_[p] = sums.inverse();
            // The sums of a point without sights or measurement are all zero. A zero inverse takes
            // it out of the equations, and step() then leaves it in place.
            if (!inverses_[p].allFinite()) inverses_[p].setZero();
        });
        crew_.forEach(images, [&](size_t i) {
            // The shift is the last link and is filled by reduceShift(), so it is left out here.
            const std::span linkedGroups =
                std::span(equations_->links(i)).first(equations_->links(i).size() - shift_.has_value());
            // A table from group number to block, which saves a search for each pair of sights.
            // Entries of groups that aren't linked are uninitialized, so only groups that layOut()
            // linked to this image may be looked up.
            const auto blocks = std::make_unique_for_overwrite<double*[]>(images + interiorSums_.size());
            const auto blockOf = [&](int32_t group) { return blocks[static_cast<size_t>(group)]; };
            for (size_t n = 0; n < linkedGroups.size(); ++n) {
                double* const block = blocks[static_cast<size_t>(linkedGroups[n])] = equations_->block(i, n);
                std::fill_n(block, linkedGroups[n] < static_cast<int32_t>(images) ? 36 : 6 * perCamera, 0);
            }
            Eigen::Map<Matrix6> own(equations_->block(i, 0));
            own = imageSums_[i];
            own.diagonal() *= 1 + damping;
            // An image without sights and measurements has empty sums. A diagonal of 1 with values
            // of 0 then gives it a step of 0 instead of making the whole system unsolvable.
            own.diagonal().array() += own.trace() > 0 ? 1e-14 * own.trace() : 1;
            Eigen::Map<Vector6> values(equations_->values(i));
            values = imageValues_[i];
            // Without usable sights the image has no link to its camera, and the table has no
            // valid pointer for it.
            if (interiors_ && linkedGroups.back() >= static_cast<int32_t>(images))
                InteriorBlock(blockOf(static_cast<int32_t>(images) + block_.images[i].camera)) =
                    interiorOfImage_[i].transpose();
            for (const int32_t s : ofImage_->of(i)) {
                const auto p = static_cast<size_t>(sights_[static_cast<size_t>(s)]->point);
                // What an error of the point means for this image. Subtracting the products below
                // accounts for the point giving way when images and interiors move.
                const Eigen::Matrix<double, 6, 3> spread = imagePointBlocks_[static_cast<size_t>(s)] * inverses_[p];
                values.noalias() -= spread * pointValues_[p];
                // Only blocks towards the same or later images are stored, as the matrix is
                // symmetric. A point seen by images 3, 5 and 8 adds three blocks while image 3 is
                // handled, two for image 5 and one for image 8.
                for (const int32_t t : ofPoint_->of(p))
                    if (const int32_t j = sights_[static_cast<size_t>(t)]->image; j >= static_cast<int32_t>(i))
                        Eigen::Map<Matrix6>(blockOf(j)).noalias() -=
                            imagePointBlocks_[static_cast<size_t>(t)] * spread.transpose();
                for (int32_t c = camerasOfPoint_[p]; c < camerasOfPoint_[p + 1]; ++c)
                    InteriorBlock(blockOf(static_cast<int32_t>(images) + seenBy_[static_cast<size_t>(c)])).noalias() -=
                        interiorOfPoint_[static_cast<size_t>(c)] * spread.transpose();
            }
        });
        reduceInteriors(damping);
        reduceShift();
    }
    // The shift touches only the centres of images, with the opposite sign, hence the negative
    // weights. Its own block is the sum of its weight and those of all centres: 0.25 and two
    // centres of weight 1 give 2.25. It isn't damped.
    void reduceShift() {
        if (!shift_) return;
        const size_t images = block_.images.size(), place = images + interiorSums_.size();
        Eigen::Vector3d totalWeights = shiftWeights();
        for (size_t i = 0; i < images; ++i) {
            Eigen::Map<Eigen::Matrix<double, 3, 6>> block(equations_->block(i, equations_->links(i).size() - 1));
            block.leftCols<3>() = (-centreWeights_[i]).asDiagonal();
            totalWeights += centreWeights_[i];
        }
        Eigen::Map<Matrix3>(equations_->block(place, 0)) = totalWeights.asDiagonal();
        Eigen::Map<Eigen::Vector3d>(equations_->values(place)) = shiftValues_;
    }
    void reduceInteriors(double damping) {
        const size_t images = block_.images.size(), points = block_.points.size(), cameras = interiorSums_.size();
        if (cameras == 0) return;
        struct Sums {
            Eigen::MatrixXd numbers;
            Eigen::VectorXd values;
        };
        const auto size = static_cast<Eigen::Index>(perCamera * cameras);
        // Each part holds a dense matrix that grows with the square of the number of cameras, so
        // more cameras get fewer parts: 64 for one camera, 16 for two, 7 for three, and a single
        // one from eight on.
        std::vector<Sums> parts(std::clamp<size_t>(64 / (cameras * cameras), 1, 64));
        crew_.forEach(parts.size(), [&](size_t part) {
            Sums sums{Eigen::MatrixXd::Zero(size, size), Eigen::VectorXd::Zero(size)};
            for (size_t p = points * part / parts.size(); p < points * (part + 1) / parts.size(); ++p)
                for (int32_t c = camerasOfPoint_[p]; c < camerasOfPoint_[p + 1]; ++c) {
                    const Eigen::Index column = perCamera * seenBy_[static_cast<size_t>(c)];
                    const Eigen::Matrix<double, perCamera, 3> spread =
                        interiorOfPoint_[static_cast<size_t>(c)] * inverses_[p];
                    sums.values.segment<perCamera>(column).noalias() -= spread * pointValues_[p];
                    for (int32_t d = camerasOfPoint_[p]; d < camerasOfPoint_[p + 1]; ++d)
                        sums.numbers.block<perCamera, perCamera>(perCamera * seenBy_[static_cast<size_t>(d)], column)
                            .noalias() -= interiorOfPoint_[static_cast<size_t>(d)] * spread.transpose();
                }
            parts[part] = std::move(sums);
        });
        for (size_t part = 1; part < parts.size(); ++part) {
            parts[0].numbers += parts[part].numbers;
            parts[0].values += parts[part].values;
        }
        for (size_t c = 0; c < cameras; ++c) {
            const auto column = static_cast<Eigen::Index>(perCamera * c);
            // The dense matrix holds both halves, but the equations store only blocks towards the
            // same or later cameras.
            for (size_t d = c; d < cameras; ++d)
                Eigen::Map<InteriorMatrix>(equations_->block(images + c, d - c)) =
                    parts[0].numbers.block<perCamera, perCamera>(static_cast<Eigen::Index>(perCamera * d), column);
            // The loop above has overwritten the diagonal block with the share of the eliminated
            // points, so the camera's own sums must be added after it.
            InteriorMatrix sums = interiorSums_[c];
            sums.diagonal() *= 1 + damping;
            Eigen::Map<InteriorMatrix>(equations_->block(images + c, 0)) += sums;
            Eigen::Map<InteriorVector>(equations_->values(images + c)) =
                interiorValues_[c] + parts[0].values.segment<perCamera>(column);
        }
    }
    int32_t cameraOf(int32_t sight) const {
        return block_.images[static_cast<size_t>(sights_[static_cast<size_t>(sight)]->image)].camera;
    }

    Vector6 ofImage(size_t image) const { return Eigen::Map<const Vector6>(equations_->solution(image)); }
    InteriorVector ofCamera(size_t camera) const {
        return Eigen::Map<const InteriorVector>(equations_->solution(block_.images.size() + camera));
    }

    // Solves for images, interiors and shift, then derives the points from them. The solution is
    // subtracted, since the right-hand sides hold slopes times deviation. If this returns false,
    // the block may be only partly moved, and the caller must restore it.
    bool step(double damping, double scale) {
        reduce(damping);
        equations_->factorize();
        equations_->solve();
        crew_.forEachInParts(block_.points.size(), [&](size_t p) {
            // Puts the solved steps back into the equations of the point. This needs the same
            // inverses that reduce() used to eliminate it.
            Eigen::Vector3d values = pointValues_[p];
            for (const int32_t s : ofPoint_->of(p))
                values.noalias() -= imagePointBlocks_[static_cast<size_t>(s)].transpose() *
                                    ofImage(static_cast<size_t>(sights_[static_cast<size_t>(s)]->image));
            for (int32_t c = camerasOfPoint_[p]; c < camerasOfPoint_[p + 1]; ++c)
                values.noalias() -= interiorOfPoint_[static_cast<size_t>(c)].transpose() *
                                    ofCamera(static_cast<size_t>(seenBy_[static_cast<size_t>(c)]));
            const Eigen::Vector3d by = inverses_[p] * values;
            for (size_t k = 0; k < 3; ++k) block_.points[p][k] -= by[static_cast<Eigen::Index>(k)];
        });
        for (size_t i = 0; i < block_.images.size(); ++i) {
            const Vector6 imageStep = ofImage(i);
            if (!imageStep.allFinite()) return false;
            if (block_.images[i].sensor) {
                for (size_t k = 0; k < 6; ++k)
                    block_.images[i].correction[k] -= imageStep[static_cast<Eigen::Index>(k)];
                continue;
            }
            for (size_t k = 0; k < 3; ++k) block_.images[i].centre[k] -= imageStep[static_cast<Eigen::Index>(k)];
            // The negative turn is about the camera's axes, as turnBy() expects.
            turnBy(block_.images[i].rotation, -imageStep.tail<3>());
        }
        for (size_t c = 0; c < interiorSums_.size(); ++c) {
            const InteriorVector by = ofCamera(c);
            const auto now = interiorOf(block_.cameras[c]);
            for (size_t k = 0; k < perCamera; ++k) *now[k] -= by[static_cast<Eigen::Index>(k)];
        }
        if (shift_)
            *shift_ -=
                Eigen::Map<const Eigen::Vector3d>(equations_->solution(block_.images.size() + interiorSums_.size()));
        // Comes after images and interiors have moved, because it intersects the rays as they are
        // now.
        settlePoints(scale);
        // A focal length of zero or less would collapse or mirror the image, however small the
        // error, so such a step is refused.
        return std::ranges::all_of(block_.cameras, [](const BlockCamera& camera) { return camera.focalLength > 0; });
    }

    // Intersects the points anew from the moved cameras. A large block that bends would otherwise advance only a little
    // with each linear step.
    void settlePoints(double scale) {
        std::vector<const KnownPlace*> knownPlaces(block_.points.size());
        for (const KnownPlace& one : options_.points) knownPlaces[static_cast<size_t>(one.of)] = &one;
        crew_.forEachInParts(block_.points.size(), [&](size_t p) {
            // Slopes and weights are computed anew for the second pass, at the place that the
            // first one found.
            for (int time = 0; time < 2; ++time) {
                Matrix3 sums = Matrix3::Zero();
                Eigen::Vector3d values = Eigen::Vector3d::Zero();
                for (const int32_t s : ofPoint_->of(p)) {
                    const auto slopes = slopesOf(static_cast<size_t>(s));
                    if (!slopes.isVisible) continue;
                    const Eigen::Matrix<double, 2, 3> heavy = weightOf(slopes, scale) * slopes.byPlace;
                    sums.noalias() += slopes.byPlace.transpose() * heavy;
                    values.noalias() += heavy.transpose() * slopes.deviation;
                }
                // The same pull as in addKnownPoints(). Without it a measured point would slip
                // back to where its rays alone meet.
                if (knownPlaces[p]) {
                    const Eigen::Vector3d weights = weightsOf(knownPlaces[p]->deviations, unit_);
                    sums.diagonal() += weights;
                    values += weights.cwiseProduct(vectorOf(block_.points[p]) - vectorOf(knownPlaces[p]->place));
                }
                sums.diagonal().array() += 1e-12 * sums.trace();
                const Eigen::Vector3d by = sums.inverse() * values;
                // If no camera sees the point and no measurement holds it, the sums are zero and
                // have no finite inverse. The point then stays where it is.
                if (!by.allFinite()) return;
                for (size_t k = 0; k < 3; ++k) block_.points[p][k] -= by[static_cast<Eigen::Index>(k)];
            }
        });
    }

    // Sums are made anew, because those at hand may belong to the state before the last step.
    // Damping is 0 here, as it would make everything look more exact than it is.
    void fillAccuracies(BundleFit& fit, double scale) {
        linearize(scale);
        reduce(0);
        equations_->factorize();
        const std::vector<std::vector<double>> inverse = equations_->inverseBlocks();
        const size_t images = block_.images.size();
        fit.cameras.resize(interiorSums_.size());
        for (size_t c = 0; c < fit.cameras.size(); ++c)
            for (size_t k = 0; k < perCamera; ++k)
                fit.cameras[c][k] = options_.cameras[c][k] > 0
                                        ? fit.deviation * std::sqrt(inverse[images + c][(perCamera + 1) * k])
                                        : 0;
        fit.images.resize(images);
        for (size_t i = 0; i < images; ++i) {
            const Eigen::Map<const Matrix6> spread(inverse[i].data());
            const Matrix3 toCamera = Rows(block_.images[i].rotation.data());
            // Rotates the spread from the camera's axes to the map's, so that the accuracies of
            // turns refer to the same axes as known turns.
            const Matrix3 turns = toCamera.transpose() * spread.bottomRightCorner<3, 3>() * toCamera;
            for (int k = 0; k < 3; ++k) {
                fit.images[i].centre[static_cast<size_t>(k)] = fit.deviation * std::sqrt(spread(k, k));
                fit.images[i].turn[static_cast<size_t>(k)] = fit.deviation * std::sqrt(turns(k, k));
            }
        }
        fit.points.assign(block_.points.size(), {NAN, NAN, NAN});
        for (size_t p = 0; p < fit.points.size(); ++p)
            for (size_t k = 0; k < 3 && !ofPoint_->of(p).empty(); ++k) {
                const auto axis = static_cast<Eigen::Index>(k);
                // Tells how exactly the rays and measurements fix the point while images and
                // interiors are taken as they are.
                fit.points[p][k] = fit.deviation * std::sqrt(inverses_[p](axis, axis));
            }
    }

    static constexpr double errorBehindCamera = 1e8;  // the squared error of a point behind its camera: 10,000 pixels

    Block& block_;
    const BundleOptions& options_;
    // The standard deviation of a sight in pixels, against which all other deviations are weighed.
    // It must be positive, since errors are divided by it.
    const double unit_;
    bool interiors_ = false;
    // Interiors are pulled towards these values. It is mutable because interiorOf() needs a
    // changeable camera, even in errorWith(), which only reads it.
    mutable std::vector<BlockCamera> startingInteriors_;
    std::vector<const Sight*> sights_;  // sorted by point
    std::optional<Grouping> ofPoint_, ofImage_;
    // The cameras that see each point, in one list (`seenBy_`, with starts in `camerasOfPoint_`); and the index of each
    // sight's camera in that list.
    std::vector<int32_t> camerasOfPoint_, seenBy_, place_;
    mutable Crew crew_;
    std::unique_ptr<SparseEquations> equations_;

    // Undamped sums from linearize(). reduce() copies them before damping, so they can serve
    // several attempts.
    std::vector<Matrix6> imageSums_;
    std::vector<Vector6> imageValues_;
    std::optional<Eigen::Vector3d> shift_;  // the common shift of all known camera centres
    std::vector<Eigen::Vector3d> centreWeights_;
    Eigen::Vector3d shiftValues_;
    // The inverses, unlike the sums, include damping. They belong to the latest call of reduce().
    std::vector<Matrix3> pointSums_, inverses_;
    std::vector<Eigen::Vector3d> pointValues_;
    std::vector<Eigen::Matrix<double, 6, 3>>
        imagePointBlocks_;  // for each sight, the block between its image and its point
    std::vector<InteriorMatrix> interiorSums_;
    std::vector<InteriorVector> interiorValues_;
    std::vector<Eigen::Matrix<double, 6, perCamera>> interiorOfImage_;
    std::vector<Eigen::Matrix<double, perCamera, 3>> interiorOfPoint_;  // in the order of seenBy_
};

}  // namespace

BundleFit adjust(Block& block, const BundleOptions& options) { return Adjustment(block, options).run(); }

// Takes the block by value, so the caller's block stays untouched. No step is made; like adjust(),
// it fails if no sight is usable.
double contradictionOf(Block block, const BundleOptions& options) { return Adjustment(block, options).contradiction(); }

}  // namespace vexa
