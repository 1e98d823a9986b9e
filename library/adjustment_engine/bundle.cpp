#include "adjustment_engine/bundle.h"

#include "adjustment_engine/inverse_blocks.h"
#include "adjustment_engine/lens_slopes.h"
#include "platform/com/error.h"

#include <Eigen/Geometry>
#include <Eigen/SparseCholesky>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

constexpr int perCamera = BundleTerms::interiorCount;
using Matrix3 = Eigen::Matrix3d;
using Matrix6 = Eigen::Matrix<double, 6, 6>;
using Vector6 = Eigen::Matrix<double, 6, 1>;
using Rows = Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>;

std::array<double*, perCamera> interiorOf(BlockCamera& camera) {
    return {&camera.focalLength, &camera.principalPoint.x, &camera.principalPoint.y, &camera.lens[1],
            &camera.lens[2],     &camera.lens[3],          &camera.lens[4],          &camera.lens[5]};
}

Eigen::Matrix<double, 2, perCamera> interiorSlopes(const BlockCamera& camera, const SightSlopes& s) {
    const double f = camera.focalLength, x = s.direction.x, y = s.direction.y, r2 = x * x + y * y;
    Eigen::Matrix<double, 2, perCamera> slopes;
    slopes << s.bent.x, 1, 0, f * r2 * x, f * r2 * r2 * x, f * r2 * r2 * r2 * x, f * (r2 + 2 * x * x), f * 2 * x * y,
        s.bent.y, 0, 1, f * r2 * y, f * r2 * r2 * y, f * r2 * r2 * r2 * y, f * 2 * x * y, f * (r2 + 2 * y * y);
    return slopes;
}

Eigen::Vector3d weightsOf(const Vector3& deviations, double unit) {
    Eigen::Vector3d weights;
    for (int i = 0; i < 3; ++i) {
        const double d = deviations[static_cast<size_t>(i)];
        weights[i] = std::isfinite(d) && d > 0 ? unit * unit / (d * d) : 0;
    }
    return weights;
}
Eigen::Vector3d vectorOf(const Vector3& v) { return {v[0], v[1], v[2]}; }

// From the known rotation to the one that is there, about the map's axes.
Eigen::Vector3d turnBetween(const Rotation& known, const Rotation& now) {
    const Eigen::AngleAxisd turn(Matrix3(Rows(known.data()).transpose() * Rows(now.data())));
    return turn.angle() * turn.axis();
}

void turnBy(Rotation& rotation, const Eigen::Vector3d& by) {
    const double angle = by.norm();
    if (!(angle > 0)) return;
    Eigen::Quaterniond turned(Eigen::AngleAxisd(angle, by / angle) * Matrix3(Rows(rotation.data())));
    Eigen::Map<Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(rotation.data()) = turned.normalized().toRotationMatrix();
}

// Points are eliminated first, which leaves equations for the cameras alone: a block of six for each image and each pair that
// shares points, and columns for the interiors.
class Adjustment {
public:
    Adjustment(Block& block, const BundleTerms& terms) : block_(block), terms_(terms), unit_(terms.sightDeviation) {
        for (const Sight& sight : block.sights) {
            const Vector3& p = block.points[static_cast<size_t>(sight.point)];
            if (sight.used && std::isfinite(p[0] + p[1] + p[2]) &&
                block.images[static_cast<size_t>(sight.image)].placed)
                sights_.push_back(&sight);
        }
        std::ranges::stable_sort(sights_, {}, [](const Sight* sight) { return sight->point; });
        if (sights_.empty()) fail(E_INVALIDARG, "No images share points.");
        ofPoint_.emplace(sights_, block.points.size(), [](const Sight* sight) { return sight->point; });
        ofImage_.emplace(sights_, block.images.size(), [](const Sight* sight) { return sight->image; });
        for (const BundleTerms::Freedom& one : terms.cameras)
            for (const double deviation : one) interiors_ = interiors_ || deviation > 0;
        if (interiors_ && terms.cameras.size() != block.cameras.size()) fail(E_INVALIDARG);
        startingInteriors_ = block.cameras;
        layOut();
    }

    BundleFit run() {
        BundleFit fit;
        // Gross errors count less and less as the rest comes to fit.
        double scale = scaleNow(), damping = 1e-4;
        double error = errorWith(scale);
        for (int rests = 0; fit.rounds < terms_.rounds && rests < 2; ++fit.rounds) {
            terms_.checkpoint();
            linearize(scale);
            const double before = error;
            bool better = false;
            for (int attempt = 0; attempt < 8 && !better; ++attempt) {
                const State old = state();
                if (step(damping)) error = errorWith(scale);
                else error = INFINITY;
                better = error < before;
                if (better) damping = std::max(damping * 0.1, 1e-12);
                else restore(old), error = before, damping = std::max(damping, 1e-9) * 10;
            }
            const bool settled = !better || before - error < 1e-6 * before;
            const double next = scaleNow();
            if (settled && std::fabs(next - scale) < 0.05 * scale) ++rests;
            else rests = 0;
            if (settled || next < 0.5 * scale) scale = next, error = errorWith(scale);
        }
        fit.deviation = deviation();
        if (terms_.accuracies) tellAccuracies(fit, scale);
        return fit;
    }

private:
    struct State {
        std::vector<BlockImage> images;
        std::vector<Vector3> points;
        std::vector<BlockCamera> cameras;
    };
    State state() const { return {block_.images, block_.points, block_.cameras}; }
    void restore(const State& old) {
        block_.images = old.images, block_.points = old.points, block_.cameras = old.cameras;
    }

    // Which images share points, and where their blocks lie among the values of the sparse matrix.
    void layOut() {
        const size_t images = block_.images.size();
        neighbours_.resize(images);
        std::vector<int32_t> mark(images, -1);
        for (size_t i = 0; i < images; ++i) {
            std::vector<int32_t>& near = neighbours_[i];
            near.push_back(static_cast<int32_t>(i)), mark[i] = static_cast<int32_t>(i);
            for (const int32_t s : ofImage_->of(i))
                for (const int32_t t : ofPoint_->of(static_cast<size_t>(sights_[static_cast<size_t>(s)]->point)))
                    if (const int32_t j = sights_[static_cast<size_t>(t)]->image;
                        j > static_cast<int32_t>(i) && mark[static_cast<size_t>(j)] != static_cast<int32_t>(i))
                        mark[static_cast<size_t>(j)] = static_cast<int32_t>(i), near.push_back(j);
            std::ranges::sort(near);
        }
        std::vector<Eigen::Triplet<double>> places;
        const auto size = static_cast<Eigen::Index>(6 * images);
        matrix_.resize(size, size);
        Eigen::VectorXi counts(size);
        for (size_t i = 0; i < images; ++i)
            for (int c = 0; c < 6; ++c)
                counts[static_cast<Eigen::Index>(6 * i) + c] = 6 * static_cast<int>(neighbours_[i].size());
        matrix_.reserve(counts);
        for (size_t i = 0; i < images; ++i)
            for (int c = 0; c < 6; ++c)
                for (const int32_t j : neighbours_[i])
                    for (int r = 0; r < 6; ++r) matrix_.insert(6 * j + r, static_cast<Eigen::Index>(6 * i) + c) = 0;
        matrix_.makeCompressed();
        solver_.analyzePattern(matrix_);
    }

    double robust(double squares, double scale) const { return scale * scale * std::log1p(squares / (scale * scale)); }

    std::vector<double> squares() const {
        std::vector<double> all;
        all.reserve(sights_.size());
        for (const Sight* sight : sights_) {
            const auto missed = block_.missedBy(*sight);
            all.push_back(missed ? missed->x * missed->x + missed->y * missed->y : behind);
        }
        return all;
    }
    double scaleNow() const {
        std::vector<double> all = squares();
        const auto middle = all.begin() + static_cast<ptrdiff_t>(all.size() / 2);
        std::ranges::nth_element(all, middle);
        return std::max(6 * std::sqrt(*middle), 2 * unit_);
    }
    // Known from the sights that count, as if their errors were even in both directions.
    double deviation() const {
        std::vector<double> all = squares();
        const auto middle = all.begin() + static_cast<ptrdiff_t>(all.size() / 2);
        std::ranges::nth_element(all, middle);
        const double limit = 16 * *middle;
        double sum = 0, count = 0;
        for (const double one : all)
            if (one <= limit) sum += one, count += 2;
        size_t points = 0;
        for (size_t i = 0; i < block_.points.size(); ++i) points += !ofPoint_->of(i).empty();
        const double unknowns = 3 * static_cast<double>(points) + 6 * static_cast<double>(block_.images.size());
        return std::sqrt(sum / std::max(count - unknowns * count / (2 * static_cast<double>(all.size())), 1.0));
    }

    double errorWith(double scale) const {
        double sum = 0;
        for (const double one : squares()) sum += robust(one, scale);
        const auto add = [&](const Vector3& deviations, const Eigen::Vector3d& off) {
            sum += weightsOf(deviations, unit_).dot(off.cwiseAbs2());
        };
        for (const KnownPlace& known : terms_.centres)
            add(known.deviations,
                vectorOf(block_.images[static_cast<size_t>(known.of)].centre) - vectorOf(known.place));
        for (const KnownPlace& known : terms_.points)
            if (!ofPoint_->of(static_cast<size_t>(known.of)).empty())
                add(known.deviations, vectorOf(block_.points[static_cast<size_t>(known.of)]) - vectorOf(known.place));
        for (const KnownTurn& known : terms_.turns)
            add(known.deviations,
                turnBetween(known.rotation, block_.images[static_cast<size_t>(known.image)].rotation));
        for (const BlockImage& image : block_.images)
            for (size_t k = 0; k < 6 && image.sensor; ++k)
                sum += std::pow(unit_ * image.correction[k] / terms_.corrections[k], 2);
        if (interiors_)
            for (size_t c = 0; c < block_.cameras.size(); ++c) {
                const auto now = interiorOf(block_.cameras[c]), start = interiorOf(startingInteriors_[c]);
                for (size_t k = 0; k < perCamera; ++k)
                    if (const double d = terms_.cameras[c][k]; d > 0)
                        sum += unit_ * unit_ * (*now[k] - *start[k]) * (*now[k] - *start[k]) / (d * d);
            }
        return sum;
    }

    void linearize(double scale) {
        const size_t images = block_.images.size(), points = block_.points.size(),
                     cameras = interiors_ ? block_.cameras.size() : 0;
        imageSums_.assign(images, Matrix6::Zero()), imageValues_.assign(images, Vector6::Zero());
        pointSums_.assign(points, Matrix3::Zero()), pointValues_.assign(points, Eigen::Vector3d::Zero());
        between_.resize(sights_.size());
        const auto columns = static_cast<Eigen::Index>(perCamera * cameras);
        interiorSums_ = Eigen::MatrixXd::Zero(columns, columns), interiorValues_ = Eigen::VectorXd::Zero(columns);
        interiorOfImage_.assign(interiors_ ? images : 0, Eigen::Matrix<double, 6, perCamera>::Zero());
        interiorBetween_.resize(interiors_ ? sights_.size() : 0);

        for (size_t s = 0; s < sights_.size(); ++s) {
            const Sight& sight = *sights_[s];
            const auto image = static_cast<size_t>(sight.image), point = static_cast<size_t>(sight.point);
            const SightSlopes slopes(block_, sight, block_.points[point]);
            if (!slopes.seen) {
                between_[s].setZero();
                if (interiors_) interiorBetween_[s].setZero();
                continue;
            }
            const double weight = 1 / (1 + slopes.missed.squaredNorm() / (scale * scale));
            const Eigen::Matrix<double, 6, 2> heavy = slopes.byImage.transpose() * weight;
            imageSums_[image].noalias() += heavy * slopes.byImage;
            imageValues_[image].noalias() += heavy * slopes.missed;
            between_[s].noalias() = heavy * slopes.byPlace;
            pointSums_[point].noalias() += weight * slopes.byPlace.transpose() * slopes.byPlace;
            pointValues_[point].noalias() += weight * slopes.byPlace.transpose() * slopes.missed;
            if (!interiors_) continue;
            const auto camera = static_cast<size_t>(block_.images[image].camera);
            Eigen::Matrix<double, 2, perCamera> byInterior = interiorSlopes(block_.cameras[camera], slopes);
            for (int k = 0; k < perCamera; ++k)
                if (!(terms_.cameras[camera][static_cast<size_t>(k)] > 0)) byInterior.col(k).setZero();
            const auto at = static_cast<Eigen::Index>(perCamera * camera);
            interiorSums_.block<perCamera, perCamera>(at, at).noalias() += weight * byInterior.transpose() * byInterior;
            interiorValues_.segment<perCamera>(at).noalias() += weight * byInterior.transpose() * slopes.missed;
            interiorOfImage_[image].noalias() += heavy * byInterior;
            interiorBetween_[s].noalias() = weight * byInterior.transpose() * slopes.byPlace;
        }

        for (const KnownPlace& known : terms_.centres) {
            const auto i = static_cast<size_t>(known.of);
            const Eigen::Vector3d weights = weightsOf(known.deviations, unit_);
            imageSums_[i].diagonal().head<3>() += weights;
            imageValues_[i].head<3>() +=
                weights.cwiseProduct(vectorOf(block_.images[i].centre) - vectorOf(known.place));
        }
        for (size_t i = 0; i < images; ++i)
            for (size_t k = 0; k < 6 && block_.images[i].sensor; ++k) {
                const double d = terms_.corrections[k], weight = unit_ * unit_ / (d * d);
                const auto at = static_cast<Eigen::Index>(k);
                imageSums_[i](at, at) += weight;
                imageValues_[i][at] += weight * block_.images[i].correction[k];
            }
        for (const KnownTurn& known : terms_.turns) {
            const auto i = static_cast<size_t>(known.image);
            const Eigen::Vector3d weights = weightsOf(known.deviations, unit_);
            const Matrix3 toCamera = Rows(block_.images[i].rotation.data());
            imageSums_[i].bottomRightCorner<3, 3>() += toCamera * weights.asDiagonal() * toCamera.transpose();
            imageValues_[i].tail<3>() +=
                toCamera * weights.cwiseProduct(turnBetween(known.rotation, block_.images[i].rotation));
        }
        for (const KnownPlace& known : terms_.points) {
            const auto i = static_cast<size_t>(known.of);
            const Eigen::Vector3d weights = weightsOf(known.deviations, unit_);
            pointSums_[i].diagonal() += weights;
            pointValues_[i] += weights.cwiseProduct(vectorOf(block_.points[i]) - vectorOf(known.place));
        }
        for (size_t c = 0; c < cameras; ++c) {
            const auto now = interiorOf(block_.cameras[c]), start = interiorOf(startingInteriors_[c]);
            for (size_t k = 0; k < perCamera; ++k) {
                const auto at = static_cast<Eigen::Index>(perCamera * c + k);
                const double d = terms_.cameras[c][k], weight = d > 0 ? unit_ * unit_ / (d * d) : 1;
                interiorSums_(at, at) += weight;
                interiorValues_(at) += weight * (*now[k] - *start[k]);
            }
        }
    }

    // The equations for the cameras, with all points out of them. False when they can't be solved.
    bool reduce(double damping) {
        const size_t images = block_.images.size(), points = block_.points.size();
        const auto cameras = static_cast<size_t>(interiorSums_.rows() / perCamera);
        inverses_.resize(points);
        for (size_t p = 0; p < points; ++p) {
            Matrix3 sums = pointSums_[p];
            sums.diagonal() *= 1 + damping;
            sums.diagonal().array() += 1e-12 * sums.trace();
            inverses_[p] = sums.inverse();
            if (!inverses_[p].allFinite()) inverses_[p].setZero();
        }
        side_.resize(static_cast<Eigen::Index>(6 * images), 1 + interiorSums_.cols());
        side_.setZero();
        std::vector<Matrix6> row;
        std::vector<int32_t> place(images);
        double* values = matrix_.valuePtr();
        for (size_t i = 0; i < images; ++i) {
            const std::vector<int32_t>& near = neighbours_[i];
            for (size_t n = 0; n < near.size(); ++n) place[static_cast<size_t>(near[n])] = static_cast<int32_t>(n);
            row.assign(near.size(), Matrix6::Zero());
            row[0] = imageSums_[i];
            row[0].diagonal() *= 1 + damping;
            row[0].diagonal().array() += row[0].trace() > 0 ? 1e-14 * row[0].trace() : 1;
            const auto at = static_cast<Eigen::Index>(6 * i);
            side_.block<6, 1>(at, 0) = imageValues_[i];
            if (cameras) side_.block<6, perCamera>(at, 1 + perCamera * block_.images[i].camera) = interiorOfImage_[i];
            for (const int32_t s : ofImage_->of(i)) {
                const auto p = static_cast<size_t>(sights_[static_cast<size_t>(s)]->point);
                const Eigen::Matrix<double, 6, 3> spread = between_[static_cast<size_t>(s)] * inverses_[p];
                side_.block<6, 1>(at, 0).noalias() -= spread * pointValues_[p];
                for (const int32_t t : ofPoint_->of(p)) {
                    const int32_t j = sights_[static_cast<size_t>(t)]->image;
                    if (j >= static_cast<int32_t>(i))
                        row[static_cast<size_t>(place[static_cast<size_t>(j)])].noalias() -=
                            between_[static_cast<size_t>(t)] * spread.transpose();
                    if (cameras)
                        side_.block<6, perCamera>(at, 1 + perCamera * block_.images[static_cast<size_t>(j)].camera)
                            .noalias() -= spread * interiorBetween_[static_cast<size_t>(t)].transpose();
                }
            }
            for (int c = 0; c < 6; ++c)
                for (const Matrix6& one : row) values = std::copy_n(one.data() + 6 * c, 6, values);
        }
        solver_.factorize(matrix_);
        return solver_.info() == Eigen::Success;
    }
    // Those of the interiors that are left once the images are out, too.
    Eigen::MatrixXd interiorsAlone(double damping, const Eigen::MatrixXd& solved, Eigen::VectorXd& values) const {
        Eigen::MatrixXd sums = interiorSums_;
        sums.diagonal() *= 1 + damping;
        values = interiorValues_;
        const size_t points = block_.points.size();
        for (size_t p = 0; p < points; ++p)
            for (const int32_t s : ofPoint_->of(p)) {
                const auto at = perCamera * cameraOf(s);
                const Eigen::Matrix<double, perCamera, 3> spread =
                    interiorBetween_[static_cast<size_t>(s)] * inverses_[p];
                values.segment<perCamera>(at).noalias() -= spread * pointValues_[p];
                for (const int32_t t : ofPoint_->of(p))
                    sums.block<perCamera, perCamera>(at, perCamera * cameraOf(t)).noalias() -=
                        spread * interiorBetween_[static_cast<size_t>(t)].transpose();
            }
        const auto border = side_.rightCols(side_.cols() - 1);
        values -= border.transpose() * solved.col(0);
        sums -= border.transpose() * solved.rightCols(solved.cols() - 1);
        return sums;
    }
    int32_t cameraOf(int32_t sight) const {
        return block_.images[static_cast<size_t>(sights_[static_cast<size_t>(sight)]->image)].camera;
    }

    bool step(double damping) {
        if (!reduce(damping)) return false;
        const Eigen::MatrixXd solved = solver_.solve(side_);
        Eigen::VectorXd images = solved.col(0), interiors;
        if (interiors_) {
            Eigen::VectorXd values;
            const Eigen::MatrixXd sums = interiorsAlone(damping, solved, values);
            interiors = sums.ldlt().solve(values);
            images -= solved.rightCols(solved.cols() - 1) * interiors;
        }
        if (!images.allFinite() || !interiors.allFinite()) return false;
        for (size_t p = 0; p < block_.points.size(); ++p) {
            Eigen::Vector3d values = pointValues_[p];
            for (const int32_t s : ofPoint_->of(p)) {
                const Sight& sight = *sights_[static_cast<size_t>(s)];
                values.noalias() -= between_[static_cast<size_t>(s)].transpose() * images.segment<6>(6 * sight.image);
                if (interiors_)
                    values.noalias() -= interiorBetween_[static_cast<size_t>(s)].transpose() *
                                        interiors.segment<perCamera>(perCamera * cameraOf(s));
            }
            const Eigen::Vector3d by = inverses_[p] * values;
            for (size_t k = 0; k < 3; ++k) block_.points[p][k] -= by[static_cast<Eigen::Index>(k)];
        }
        for (size_t i = 0; i < block_.images.size(); ++i) {
            const Vector6 by = images.segment<6>(static_cast<Eigen::Index>(6 * i));
            if (block_.images[i].sensor) {
                for (size_t k = 0; k < 6; ++k) block_.images[i].correction[k] -= by[static_cast<Eigen::Index>(k)];
                continue;
            }
            for (size_t k = 0; k < 3; ++k) block_.images[i].centre[k] -= by[static_cast<Eigen::Index>(k)];
            turnBy(block_.images[i].rotation, -by.tail<3>());
        }
        if (interiors_)
            for (size_t c = 0; c < block_.cameras.size(); ++c) {
                const auto now = interiorOf(block_.cameras[c]);
                for (size_t k = 0; k < perCamera; ++k)
                    *now[k] -= interiors[static_cast<Eigen::Index>(perCamera * c + k)];
            }
        return std::ranges::all_of(block_.cameras, [](const BlockCamera& camera) { return camera.focalLength > 0; });
    }

    void tellAccuracies(BundleFit& fit, double scale) {
        linearize(scale);
        if (!reduce(0)) return;
        const Eigen::MatrixXd solved = solver_.solve(side_);
        Eigen::MatrixXd interiors;
        if (interiors_) {
            Eigen::VectorXd values;
            const Eigen::MatrixXd sums = interiorsAlone(0, solved, values);
            interiors = sums.ldlt().solve(Eigen::MatrixXd::Identity(sums.rows(), sums.cols()));
            fit.cameras.resize(block_.cameras.size());
            for (size_t c = 0; c < fit.cameras.size(); ++c)
                for (size_t k = 0; k < perCamera; ++k) {
                    const auto at = static_cast<Eigen::Index>(perCamera * c + k);
                    fit.cameras[c][k] = terms_.cameras[c][k] > 0 ? fit.deviation * std::sqrt(interiors(at, at)) : 0;
                }
        }
        fit.images.resize(block_.images.size());
        const InverseBlocks inverse(solver_);
        for (size_t i = 0; i < fit.images.size(); ++i) {
            const auto at = static_cast<Eigen::Index>(6 * i);
            Matrix6 spread;
            for (int r = 0; r < 6; ++r)
                for (int c = 0; c < 6; ++c) spread(r, c) = inverse(at + r, at + c);
            if (interiors_) {
                const Eigen::MatrixXd along = solved.middleRows(at, 6).rightCols(solved.cols() - 1);
                spread += along * interiors * along.transpose();
            }
            const Matrix3 toCamera = Rows(block_.images[i].rotation.data());
            const Matrix3 turns = toCamera.transpose() * spread.bottomRightCorner<3, 3>() * toCamera;
            for (int k = 0; k < 3; ++k) {
                fit.images[i].centre[static_cast<size_t>(k)] = fit.deviation * std::sqrt(spread(k, k));
                fit.images[i].turn[static_cast<size_t>(k)] = fit.deviation * std::sqrt(turns(k, k));
            }
        }
    }

    static constexpr double behind = 1e8;  // a point that a camera can't see: 10,000 pixels off

    Block& block_;
    const BundleTerms& terms_;
    const double unit_;
    bool interiors_ = false;
    mutable std::vector<BlockCamera> startingInteriors_;
    std::vector<const Sight*> sights_;  // by point
    std::optional<Grouping> ofPoint_, ofImage_;
    std::vector<std::vector<int32_t>> neighbours_;

    std::vector<Matrix6> imageSums_;
    std::vector<Vector6> imageValues_;
    std::vector<Matrix3> pointSums_, inverses_;
    std::vector<Eigen::Vector3d> pointValues_;
    std::vector<Eigen::Matrix<double, 6, 3>> between_;
    Eigen::MatrixXd interiorSums_;
    Eigen::VectorXd interiorValues_;
    std::vector<Eigen::Matrix<double, 6, perCamera>> interiorOfImage_;
    std::vector<Eigen::Matrix<double, perCamera, 3>> interiorBetween_;

    Eigen::SparseMatrix<double> matrix_;  // its lower half
    Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver_;
    Eigen::MatrixXd side_;  // values, and how the interiors pull
};

}  // namespace

BundleFit adjust(Block& block, const BundleTerms& terms) { return Adjustment(block, terms).run(); }

}  // namespace vexa
