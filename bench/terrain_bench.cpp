// Intersects rays with a terrain of 4096 x 4096 posts, compared with Embree on the same triangles; and reads heights at
// ten million places, compared with GDAL's interpolation.
#include "bench/stopwatch.h"
#include "elevation/terrain_tree.h"

#include <embree3/rtcore.h>
#include <gdal_priv.h>
#include <gdalwarper.h>

#include <cstdio>
#include <cstring>
#include <random>
#include <thread>

using namespace vexa;

namespace {

constexpr int32_t size = 4096;
constexpr size_t rayCount = 4'000'000;

struct Line {
    Vector3 origin, direction;
};

template<class Work> void onThreads(size_t threads, size_t count, const Work& work) {
    std::vector<std::thread> crew;
    for (size_t i = 0; i < threads; ++i)
        crew.emplace_back([&, i] {
            for (size_t k = count * i / threads; k < count * (i + 1) / threads; ++k) work(k);
        });
    for (std::thread& thread : crew) thread.join();
}

Vector3 postAt(const TerrainPosts& posts, int32_t row, int32_t column) {
    return placeOfPost<double>(posts.row(row), posts.column(column), posts.heights(row)[column]);
}

}  // namespace

namespace {

// Each pixel of a picture comes from a place of its own.
struct Places {
    int32_t width;
    std::vector<Coord> cells;  // of the source
};
int placeOfPixel(void* argument, int fromTarget, int count, double* x, double* y, double*, int* success) {
    const auto& places = *static_cast<const Places*>(argument);
    for (int i = 0; i < count; ++i) {
        if (!(success[i] = fromTarget)) continue;
        const auto pixel =
            static_cast<size_t>(std::min(y[i], places.cells.size() / places.width - 1.0)) * places.width +
            static_cast<size_t>(std::min(x[i], places.width - 1.0));
        x[i] = places.cells[pixel].x, y[i] = places.cells[pixel].y;
    }
    return TRUE;
}

using DatasetPtr = std::unique_ptr<GDALDataset>;
DatasetPtr picture(int32_t width, int32_t height) {
    return DatasetPtr(
        GetGDALDriverManager()->GetDriverByName("MEM")->Create("", width, height, 1, GDT_Float32, nullptr));
}

// Heights at ten million places on one thread. GDAL's warper interpolates between four cells.
void compareHeights(const TerrainPosts& posts) {
    constexpr int32_t width = 4000, height = 2500;
    const GridGeometry& grid = posts.grid();
    GDALAllRegister();
    const DatasetPtr source = picture(size, size), target = picture(width, height);
    for (int32_t row = 0; row < size; ++row)
        if (source->GetRasterBand(1)->RasterIO(GF_Write, 0, row, size, 1, const_cast<float*>(posts.heights(row)), size,
                                               1, GDT_Float32, 0, 0) != CE_None)
            return;

    std::mt19937_64 random(2);
    std::uniform_real_distribution<double> cell(1, size - 1);
    Places places{width, std::vector<Coord>(size_t{width} * height)};
    std::vector<Coord> degrees;
    for (Coord& place : places.cells) {
        place = {cell(random), cell(random)};
        degrees.push_back({grid.left + place.x * grid.cellWidth, grid.top - place.y * grid.cellHeight});
    }
    std::vector<double> ours(degrees.size());
    std::vector<float> theirs(degrees.size());
    const double mine = bestSeconds(3, [&] {
        for (size_t i = 0; i < degrees.size(); ++i) ours[i] = posts.heightAt(degrees[i]);
    });

    GDALWarpOptions* const options = GDALCreateWarpOptions();
    options->hSrcDS = source.get(), options->hDstDS = target.get();
    options->eResampleAlg = GRA_Bilinear, options->dfWarpMemoryLimit = 4e9;
    GDALWarpInitDefaultBandMapping(options, 1);
    options->pfnTransformer = placeOfPixel, options->pTransformerArg = &places;
    GDALWarpOperation warp;
    if (warp.Initialize(options) != CE_None) return;
    const double gdal = bestSeconds(2, [&] { (void)warp.WarpRegion(0, 0, width, height, 0, 0, size, size); });
    GDALDestroyWarpOptions(options);
    if (target->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, width, height, theirs.data(), width, height, GDT_Float32, 0,
                                           0) != CE_None)
        return;
    double difference = 0;
    for (size_t i = 0; i < ours.size(); ++i)
        difference += std::fabs(ours[i] - theirs[i]) / static_cast<double>(ours.size());
    std::printf("heights at ten million places: %.2f s, GDAL %.2f s; mean difference %.2f m\n", mine, gdal, difference);
}

}  // namespace

int main() {
    const double cell = 1.0 / 3600;
    TerrainPosts posts({10, 46, cell, cell, size, size}, false);
    for (int32_t row = 0; row < size; ++row)
        for (int32_t column = 0; column < size; ++column)
            posts.heights(row)[column] = static_cast<float>(
                1500 + 800 * std::sin(row / 150.0) * std::cos(column / 170.0) +
                150 * std::sin(row / 11.0 + column / 17.0) + 10 * std::sin(row * 1.7) * std::cos(column * 2.1));

    compareHeights(posts);
    std::unique_ptr<TerrainTree> tree;
    std::printf("built: %.3f s", bestSeconds(
                                     3, [&] { tree = std::make_unique<TerrainTree>(posts); }, [&] { tree.reset(); }));

    const RTCDevice device = rtcNewDevice(nullptr);
    const RTCScene scene = rtcNewScene(device);
    const RTCGeometry mesh = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
    auto* corners = static_cast<float*>(
        rtcSetNewGeometryBuffer(mesh, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 12, size_t{size} * size));
    for (int32_t row = 0; row < size; ++row)
        for (int32_t column = 0; column < size; ++column)
            for (const double number : postAt(posts, row, column)) *corners++ = static_cast<float>(number);
    auto* triangles = static_cast<uint32_t*>(rtcSetNewGeometryBuffer(mesh, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                                                                     12, size_t{size - 1} * (size - 1) * 2));
    for (uint32_t row = 0; row + 1 < size; ++row)
        for (uint32_t column = 0; column + 1 < size; ++column) {
            const uint32_t a = row * size + column, of[] = {a, a + 1, a + size + 1, a, a + size + 1, a + size};
            triangles = std::copy(std::begin(of), std::end(of), triangles);
        }
    rtcCommitGeometry(mesh);
    rtcAttachGeometry(scene, mesh);
    std::printf(", Embree %.3f s\n", bestSeconds(1, [&] { rtcCommitScene(scene); }));

    std::mt19937_64 random(1);
    std::uniform_real_distribution<double> part(0, 1);
    const auto across = [&] { return (part(random) - 0.5) * 80000; };
    for (const char* kind : {"camera", "anywhere", "grazing"}) {
        std::vector<Line> lines(rayCount);
        for (size_t i = 0; i < rayCount; ++i) {
            Vector3 from{1000, -2000, 8000},
                to{(static_cast<double>(i % 2000) - 1000) * 5, (static_cast<double>(i / 2000) - 1000) * 5, 1500};
            if (kind[0] == 'a') from = {across(), across(), 6000}, to = {across(), across(), 1500};
            if (kind[0] == 'g') from = {across(), across(), 3000}, to = {across(), across(), 2500};
            Vector3 way{to[0] - from[0], to[1] - from[1], to[2] - from[2]};
            const double length = std::sqrt(way[0] * way[0] + way[1] * way[1] + way[2] * way[2]);
            for (double& number : way) number /= length;
            lines[i] = {from, way};
        }
        std::vector<float> ours(rayCount), theirs(rayCount);
        for (const size_t threads : {size_t{1}, size_t{8}}) {
            const double mine = bestSeconds(3, [&] {
                onThreads(threads, rayCount, [&](size_t i) {
                    ours[i] = static_cast<float>(tree->nearest(lines[i].origin, lines[i].direction, 1e6));
                });
            });
            const double embree = bestSeconds(3, [&] {
                onThreads(threads, rayCount, [&](size_t i) {
                    RTCIntersectContext context;
                    rtcInitIntersectContext(&context);
                    const auto& [o, d] = lines[i];
                    RTCRayHit hit{};
                    hit.ray = {float(o[0]), float(o[1]), float(o[2]), 0,          float(d[0]), float(d[1]),
                               float(d[2]), 0,           1e6,         0xffffffff, 0,           0};
                    hit.hit.geomID = RTC_INVALID_GEOMETRY_ID;
                    rtcIntersect1(scene, &context, &hit);
                    theirs[i] = hit.ray.tfar;
                });
            });
            std::printf("%s, %zu threads: %.2f million rays a second, Embree %.2f, ratio %.2f\n", kind, threads,
                        rayCount / mine / 1e6, rayCount / embree / 1e6, embree / mine);
        }
        size_t other = 0, met = 0;
        double worst = 0;
        for (size_t i = 0; i < rayCount; ++i) {
            met += ours[i] < 1e6;
            if (std::fabs(ours[i] - theirs[i]) > 1) ++other;
            else worst = std::max<double>(worst, std::fabs(ours[i] - theirs[i]));
        }
        std::printf("  %zu met, %zu differ, the others by %g m at most\n", met, other, worst);
    }
}
