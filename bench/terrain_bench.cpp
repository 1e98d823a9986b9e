// Intersects four million rays with steep hills, compared with Embree on the same triangles: bench_terrain [posts a side]
#include "bench/measure.h"
#include "elevation/terrain_tree.h"

#include <embree3/rtcore.h>

#include <cstdlib>
#include <random>
#include <thread>

using namespace vexa;

namespace {

// Four million is 2000 x 2000, which linesFor lays out as one full picture for the camera.
constexpr size_t rayCount = 4'000'000;
// A ray that hits nothing keeps this as its distance in nearest.
constexpr float farthest = 1e6;

struct Line {
    Vector3 origin, direction;
};

// Cuts the numbers below count into one run for each thread and waits for all of them. A run ends
// where the next begins, by the same formula, so none is left out or done twice: 10 over 4 threads
// gives 0-1, 2-4, 5-6 and 7-9. Calls of work overlap in time, so one may write nothing that
// another touches.
template<class Work> void onThreads(size_t threads, size_t count, const Work& work) {
    std::vector<std::thread> crew;
    for (size_t i = 0; i < threads; ++i)
        crew.emplace_back([&, i] {
            for (size_t k = count * i / threads; k < count * (i + 1) / threads; ++k) work(k);
        });
    for (std::thread& thread : crew) thread.join();
}

TerrainPosts makeHills(int32_t size) {
    const double cell = 1.0 / 3600;
    TerrainPosts posts({10, 46, cell, cell, size, size}, false);
    // The waves add up to at most 960, so the heights stay between 540 and 2460.
    for (int32_t row = 0; row < size; ++row)
        for (int32_t column = 0; column < size; ++column)
            posts.heights(row)[column] = static_cast<float>(
                1500 + 800 * std::sin(row / 150.0) * std::cos(column / 170.0) +
                150 * std::sin(row / 11.0 + column / 17.0) + 10 * std::sin(row * 1.7) * std::cos(column * 2.1));
    return posts;
}

// The same triangles for Embree, whose tree isn't built yet.
RTCScene sceneOf(const TerrainPosts& posts, int32_t size) {
    const RTCDevice device = rtcNewDevice(nullptr);
    const RTCScene scene = rtcNewScene(device);
    const RTCGeometry mesh = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
    auto* corners = static_cast<float*>(
        rtcSetNewGeometryBuffer(mesh, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 12, size_t(size) * size));
    // Corners are written row by row, which makes row * size + column the number of a post. The
    // triangles below count on that order.
    for (int32_t row = 0; row < size; ++row)
        for (int32_t column = 0; column < size; ++column)
            for (const double number :
                 placeOfPost<double>(posts.row(row), posts.column(column), posts.heights(row)[column]))
                *corners++ = static_cast<float>(number);
    auto* triangles = static_cast<uint32_t*>(rtcSetNewGeometryBuffer(mesh, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                                                                     12, size_t(size - 1) * (size - 1) * 2));
    for (uint32_t row = 0; row + 1 < static_cast<uint32_t>(size); ++row)
        for (uint32_t column = 0; column + 1 < static_cast<uint32_t>(size); ++column) {
            // Each square of four posts is split along the diagonal from a to a + size + 1. With
            // 4096 posts a side the first square gives 0, 1, 4097 and 0, 4097, 4096.
            const uint32_t a = row * size + column, of[] = {a, a + 1, a + size + 1, a, a + size + 1, a + size};
            triangles = std::copy(std::begin(of), std::end(of), triangles);
        }
    // The mesh must be committed before the scene. The scene itself is left to main, which times
    // that step.
    rtcCommitGeometry(mesh);
    rtcAttachGeometry(scene, mesh);
    return scene;
}

enum class View { camera, above, ground };

std::vector<Line> linesFor(View view) {
    std::mt19937_64 random(1);
    std::uniform_real_distribution<double> part(-40000, 40000);
    std::vector<Line> lines(rayCount);
    for (size_t i = 0; i < rayCount; ++i) {
        Vector3 from{1000, -2000, 8000};
        // The camera looks at a grid of points 5 apart, from -5000 to 4995 on both axes: ray 2001
        // goes to -4995, -4995.
        Vector3 to{(static_cast<double>(i % 2000) - 1000) * 5, (static_cast<double>(i / 2000) - 1000) * 5, 1500};
        if (view != View::camera) {
            // Ground rays fall by just 500 between places up to 80000 apart on either axis, so
            // they run long and flat, while those from above fall by 4500.
            from = {part(random), part(random), view == View::above ? 6000.0 : 3000};
            to = {part(random), part(random), view == View::above ? 1500.0 : 2500};
        }
        Vector3 way{to[0] - from[0], to[1] - from[1], to[2] - from[2]};
        // Start and target differ in height by at least 500, so the length isn't zero. With a
        // direction of length one, the distances of both trees are in the same unit as the
        // coordinates.
        const double length = std::hypot(way[0], way[1], way[2]);
        for (double& number : way) number /= length;
        lines[i] = {from, way};
    }
    return lines;
}

float nearest(RTCScene scene, const Line& line) {
    RTCIntersectContext context;
    rtcInitIntersectContext(&context);
    const auto& [o, d] = line;
    RTCRayHit hit{};
    // The numbers follow the order of Embree's ray: origin, near end, direction, time, far end,
    // mask, id and flags. The mask has all bits set so that it excludes no geometry.
    hit.ray = {float(o[0]), float(o[1]), float(o[2]), 0,          float(d[0]), float(d[1]),
               float(d[2]), 0,           farthest,    0xffffffff, 0,           0};
    // Embree wants this set before the call; a hit replaces it and shortens tfar to its distance.
    hit.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    rtcIntersect1(scene, &context, &hit);
    return hit.ray.tfar;
}

}  // namespace

int main(int count, char** words) {
    const int32_t size = count > 1 ? std::atoi(words[1]) : 4096;
    const TerrainPosts posts = makeHills(size);
    const RTCScene scene = sceneOf(posts, size);
    std::unique_ptr<TerrainTree> tree;
    printHead({"Embree"});
    // The second function gives up the tree of an earlier repetition. The tree of the last one
    // must stay, since the rays below use it.
    const double built = bestSeconds(
        3, [&] { tree = std::make_unique<TerrainTree>(posts); }, [&] { tree.reset(); });
    // Timed once, because committing an unchanged scene again builds nothing. It also has to
    // happen before the first ray is sent.
    printRow("tree built", built, {bestSeconds(1, [&] { rtcCommitScene(scene); })});

    size_t differ = 0;
    for (const auto& [view, name] : {std::pair(View::camera, "from a camera"),
                                     {View::above, "from anywhere above"},
                                     {View::ground, "along the ground"}}) {
        const std::vector<Line> lines = linesFor(view);
        std::vector<float> ours(rayCount), theirs(rayCount);
        for (const size_t threads : {size_t{1}, size_t{8}}) {
            const double own = bestSeconds(3, [&] {
                onThreads(threads, rayCount, [&](size_t i) {
                    ours[i] = static_cast<float>(tree->nearestDistance(lines[i].origin, lines[i].direction, farthest));
                });
            });
            const double peer = bestSeconds(
                3, [&] { onThreads(threads, rayCount, [&](size_t i) { theirs[i] = nearest(scene, lines[i]); }); });
            printRow(std::string(name) + (threads == 1 ? ", one thread" : ", eight threads"), own, {peer});
        }
        // Compares what the runs with eight threads left behind, since they overwrite the
        // distances of the single thread.
        for (size_t i = 0; i < rayCount; ++i) differ += std::fabs(ours[i] - theirs[i]) > 1;
    }
    std::printf("\n%zu of %zu distances differ by more than a metre.\n", differ, 3 * rayCount);
}
