// Bundle adjustment of a large simulated flight, compared with Ceres Solver: bench_bundle [photos]. The photos have
// 4000 x 3000 pixels and were taken from 100 m with overlaps of 80 and 65 %. Each point is measured in half of the
// photos that show it, and the lens is calibrated, too.
#include "adjustment_engine/bundle.h"
#include "bench/measure.h"

#include <ceres/ceres.h>
#include <ceres/rotation.h>

#include <cmath>
#include <cstdlib>
#include <random>
#include <thread>

using namespace vexa;

namespace {

// Simulates a flight in strips, disturbs it and has it solved twice from the same start, by
// adjust() and by Ceres. The undisturbed block stays in main as the truth, and missOf tells how
// far the centres of each result are from it. Reprojection and Known put the measurements and the
// roughly known centres into the form that Ceres needs. The random numbers come from one generator
// with a fixed seed, so another draw anywhere changes everything that is drawn after it.
struct Random {
    std::mt19937 generator{1};
    // The generator gives 32 bits, and 4294967296 is 2 to the power of 32: the result can be 0 but
    // not 1.
    double uniform() { return generator() / 4294967296.0; }
    // Twelve uniform numbers have a sum with mean 6 and variance 12 / 12 = 1. Starting at -6 gives
    // mean 0 and deviation 1, with no value beyond 6 either way.
    double normal() {
        double sum = -6;
        for (int i = 0; i < 12; ++i) sum += uniform();
        return sum;
    }
};

Block flight(int photos, Random& random) {
    Block block;
    // A photo shows 83.3 m along the strip and 111.1 m across it. Photos are therefore 0.2 * 83.3
    // = 16.7 m apart in a strip, and strips 0.35 * 111.1 = 38.9 m.
    constexpr double focalLength = 3600, height = 100, step = 0.2 * 3000 * height / focalLength,
                     apart = 0.35 * 4000 * height / focalLength;
    block.cameras = {{focalLength, {2000, 1500}, {0, -0.03, 0.01, 0, 0.0005, -0.0003}}};
    // Makes the block about square. 250 photos give the root of 250 * 2.33, so 24 a strip, in 11
    // strips of which the last has only 10.
    const int perStrip = std::max(2, static_cast<int>(std::sqrt(photos * apart / step)));
    for (int i = 0; i < photos; ++i) {
        const int strip = i / perStrip, k = i % perStrip;
        // Every other strip is flown the opposite way: its photos count down from the far end and
        // are turned by 180 degrees.
        const bool isBack = strip % 2 == 1;
        BlockImage image{.centre = {strip * apart + random.normal(),
                                    (isBack ? perStrip - 1 - k : k) * step + random.normal(),
                                    height + random.normal()}};
        image.rotation = rotationOf(2 * random.normal(), 2 * random.normal(), random.normal() + 180 * isBack, true);
        // Turns the second and third axes around, so that the ground below a photo has a positive
        // depth. Flipping two rows keeps it a rotation, where flipping one would make a mirror
        // image.
        for (size_t n = 3; n < 9; ++n) image.rotation[n] = -image.rotation[n];
        block.images.push_back(image);
    }
    const int strips = (photos + perStrip - 1) / perStrip;
    for (int p = 0; p < 60 * photos; ++p) {
        const Vector3 place{(random.uniform() * strips - 0.5) * apart, (random.uniform() * perStrip - 0.5) * step,
                            5 * std::sin(p * 0.37)};
        const size_t before = block.sights.size();
        // Half a photo covers about 1.4 strips and 2.5 places along the strip, so looking 3 and 5
        // to each side finds the photos that show the point without trying all of them.
        const int strip = static_cast<int>(place[0] / apart), row = static_cast<int>(place[1] / step);
        for (int s = std::max(0, strip - 3); s <= strip + 3; ++s)
            for (int k = std::max(0, row - 5); k <= std::min(perStrip - 1, row + 5); ++k) {
                // Undoes the opposite order in odd strips: with 24 a strip, row 2 of strip 1 is
                // photo 24 + 21 = 45.
                const int image = s * perStrip + (s % 2 == 1 ? perStrip - 1 - k : k);
                if (image >= photos || random.uniform() < 0.5) continue;
                Sight sight{image, static_cast<int32_t>(block.points.size())};
                // The sight has no pixel yet, so what it misses the point by is taken as the place
                // in the photo. The measurement is that place with a noise of 0.3 pixels.
                const auto at = block.missedBy(sight, place);
                if (!at || at->x < 0 || at->y < 0 || at->x > 4000 || at->y > 3000) continue;
                sight.pixel = {at->x + 0.3 * random.normal(), at->y + 0.3 * random.normal()};
                block.sights.push_back(sight);
            }
        // A point seen once can't be placed. Its sight is taken back, and the next candidate gets
        // the same index, which keeps sights and points in step.
        if (block.sights.size() - before > 1) block.points.push_back(place);
        else block.sights.resize(before);
    }
    return block;
}

// The distance in pixels between a measurement and its projected point. The lens holds the focal
// length, three radial terms and two tangential ones, while the principal point stays at 2000,
// 1500. With a focal length of 3600 and -0.03 as the only other term, x = 0.1 and y = 0 give a
// factor of 0.9997 and the column 2359.892.
struct Reprojection {
    Coord pixel;
    template<class T> bool operator()(const T* turn, const T* centre, const T* lens, const T* point, T* missed) const {
        const T from[]{point[0] - centre[0], point[1] - centre[1], point[2] - centre[2]};
        T p[3];
        ceres::AngleAxisRotatePoint(turn, from, p);
        const T x = p[0] / p[2], y = p[1] / p[2], r2 = x * x + y * y,
                factor = 1.0 + r2 * (lens[1] + r2 * (lens[2] + r2 * lens[3]));
        missed[0] = lens[0] * (factor * x + lens[4] * (r2 + 2.0 * x * x) + 2.0 * lens[5] * x * y) + 2000.0 - pixel.x;
        missed[1] = lens[0] * (factor * y + lens[5] * (r2 + 2.0 * y * y) + 2.0 * lens[4] * x * y) + 1500.0 - pixel.y;
        return true;
    }
};
// Holds a centre near its known place. The weight is the deviation of a sight divided by that of
// the place, which makes metres comparable with the pixels of the other residuals.
struct Known {
    std::array<double, 3> at;
    double weight;
    template<class T> bool operator()(const T* now, T* off) const {
        for (size_t k = 0; k < 3; ++k) off[k] = weight * (now[k] - at[k]);
        return true;
    }
};

// Solves the block in place: Ceres gets pointers to its centres and points, so those lists must
// not grow or move before it is done. Turns and lens are adjusted in local arrays, and of these
// only the focal length is written back, as the comparison needs nothing but the centres.
void adjustWithCeres(Block& block, const BundleOptions& terms) {
    ceres::Problem problem;
    std::vector<std::array<double, 3>> turns(block.images.size());
    BlockCamera& camera = block.cameras[0];
    double lens[]{camera.focalLength, 0, 0, 0, 0, 0};
    auto* const order = new ceres::ParameterBlockOrdering;
    for (const Sight& sight : block.sights) {
        const auto image = static_cast<size_t>(sight.image);
        // The numbers are the two residuals, then the sizes of turn, centre, lens and point, in
        // the order of the pointers below. The turns are still zero here and are filled before
        // Solve reads them.
        problem.AddResidualBlock(
            new ceres::AutoDiffCostFunction<Reprojection, 2, 3, 3, 6, 3>(new Reprojection{sight.pixel}),
            new ceres::CauchyLoss(2), turns[image].data(), block.images[image].centre.data(), lens,
            block.points[static_cast<size_t>(sight.point)].data());
    }
    for (size_t i = 0; i < turns.size(); ++i) {
        ceres::RotationMatrixToAngleAxis(ceres::RowMajorAdapter3x3(std::as_const(block.images[i].rotation).data()),
                                         turns[i].data());
        // The first deviation serves for all three axes, which fits as long as main gives the same
        // for each.
        problem.AddResidualBlock(new ceres::AutoDiffCostFunction<Known, 3, 3>(new Known{
                                     terms.centres[i].place, terms.sightDeviation / terms.centres[i].deviations[0]}),
                                 nullptr, block.images[i].centre.data());
        // Group 0, the points, is eliminated first. The photos and the lens in group 1 remain for
        // the reduced system.
        order->AddElementToGroup(turns[i].data(), 1);
        order->AddElementToGroup(block.images[i].centre.data(), 1);
    }
    order->AddElementToGroup(lens, 1);
    for (Vector3& point : block.points) order->AddElementToGroup(point.data(), 0);
    ceres::Solver::Options options;
    options.linear_solver_type = ceres::SPARSE_SCHUR;
    options.linear_solver_ordering.reset(order);
    options.num_threads = static_cast<int>(std::thread::hardware_concurrency());
    options.max_num_iterations = 50;
    ceres::Solver::Summary summary;
    ceres::Solve(options, &problem, &summary);
    camera.focalLength = lens[0];
}

// How far the photos are from their true places.
double missOf(const Block& block, const Block& truth) {
    double off = 0;
    // The root of the mean squared distance: if each photo is off by 1, 2 and 2 m, the result is
    // 3.
    for (size_t i = 0; i < block.images.size(); ++i)
        for (size_t k = 0; k < 3; ++k) off += std::pow(block.images[i].centre[k] - truth.images[i].centre[k], 2);
    return std::sqrt(off / static_cast<double>(block.images.size()));
}

}  // namespace

int main(int count, char** words) {
    Random random;
    const Block truth = flight(count > 1 ? std::atoi(words[1]) : 250, random);
    Block block = truth;
    BundleOptions terms{.accuracies = true};  // which only ours computes, too
    for (size_t i = 0; i < block.images.size(); ++i) {
        // The disturbed centre is both the start and the known place, with the deviation of 2 m
        // that the noise has. The turns keep their true values as a start.
        for (double& v : block.images[i].centre) v += 2 * random.normal();
        terms.centres.push_back({static_cast<int32_t>(i), block.images[i].centre, {2, 2, 2}});
    }
    block.cameras[0].lens = {};
    block.cameras[0].focalLength *= 1.01;
    // Only adjust() gets to use these. The function for Ceres reads just the centres and the
    // deviation of a sight.
    terms.cameras.assign(1, {100, 0, 0, 0.5, 0.5, 0.5, 0.05, 0.05});
    // Comes after the photos and the camera were disturbed, so that the points start from places
    // that fit those and not from the true ones.
    placePoints(block);

    Block ours = block, theirs = block;
    // One round each, since a solver changes its block and a second round would start at the
    // solution.
    const double own = bestSeconds(1, [&] { adjust(ours, terms); });
    const double peer = bestSeconds(1, [&] { adjustWithCeres(theirs, terms); });
    printHead({"Ceres"});
    printRow(std::to_string(block.images.size()) + " photos, " + std::to_string(block.sights.size()) + " measurements",
             own, {peer});
    std::printf("\nPhotos are off by %.3f m, by %.3f m after Ceres.\n", missOf(ours, truth), missOf(theirs, truth));
}
