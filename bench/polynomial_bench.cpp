// Transforms ten million points by polynomials fitted to control points, compared with GDAL's transformer on one
// thread.
#include "bench/stopwatch.h"
#include "xform/poly2.h"

#include <gdal_alg.h>

#include <cstdio>
#include <random>
#include <vector>

using namespace vexa;

// Thirty control points are drawn from a known formula with a fixed seed, and for each order from
// 1 to 3 a Poly2 and a GDAL transformer are fitted to the same points. Both then move the same
// grid, which is refilled because they overwrite it. A printed ratio below 1 means that Poly2 was
// faster. The program ends with 1 if it was slower at any order, so a script can test for that.
int main() {
    constexpr int count = 10'000'000;
    std::minstd_rand random(1);
    std::uniform_real_distribution<double> pixel(0, 3000);
    std::vector<Coord> from, to;
    std::vector<GDAL_GCP> gcps(30);
    GDALInitGCPs(30, gcps.data());
    for (GDAL_GCP& gcp : gcps) {
        const double x = pixel(random), y = pixel(random);
        from.push_back({x, y});
        to.push_back({5e5 + 10 * x + 1e-3 * x * y, 4.5e6 - 10 * y + 1e-7 * x * x * y});
        gcp.dfGCPPixel = x, gcp.dfGCPLine = y, gcp.dfGCPX = to.back().x, gcp.dfGCPY = to.back().y;
    }
    bool slower = false;
    for (const int order : {1, 2, 3}) {
        const Poly2 poly = Poly2::fit(order, from, to);
        void* const peer = GDALCreateGCPTransformer(30, gcps.data(), order, FALSE);
        std::vector<Coord> points(count);
        std::vector<double> x(count), y(count), z(count);
        std::vector<int> ok(count);
        const auto fill = [&] {
            // The grid is 3163 wide, and points, x and y get the same values in one step: i = 6327
            // is 1, 2.
            for (int i = 0; i < count; ++i) points[i] = {x[i] = i % 3163, y[i] = i / 3163};
        };
        const double theirs = bestSeconds(
            5, [&] { GDALGCPTransform(peer, FALSE, count, x.data(), y.data(), z.data(), ok.data()); }, fill);
        const double ours = bestSeconds(
            5, [&] { poly.apply(points); }, fill);
        std::printf("order %d: GDAL %.3f s, ours %.3f s (%.2f)\n", order, theirs, ours, ours / theirs);
        slower = slower || ours > theirs;
        GDALDestroyGCPTransformer(peer);
    }
    GDALDeinitGCPs(30, gcps.data());
    return slower;
}
