// Moves ten million ground points with heights into a satellite image by its RPC, compared with GDAL's transformer on
// one thread.
#include "bench/stopwatch.h"
#include "xform/rpc_model.h"

#include <gdal_alg.h>

#include <algorithm>
#include <cstdio>
#include <vector>

using namespace vexa;

int main() {
    constexpr int count = 10'000'000;
    RpcModel model;
    // The numbers lie flat in one array: five offsets, then five scales, both for line, sample,
    // latitude, longitude and height. From 10 on come four sets of 20 coefficients: line
    // numerator, line denominator, sample numerator, sample denominator.
    double* const v = model.values.data();
    const double head[10] = {6000, 5000, 47, 12, 500, 6000, 5000, 0.1, 0.15, 500};
    std::copy_n(head, 10, v);
    // The denominators, sets 1 and 3, start with 1 and the numerators with 0. The other terms are
    // at most 0.0011 in size, so that within the normalized range of -1 to 1 the denominators stay
    // close to 1.
    for (int set = 0; set < 4; ++set)
        for (int i = 0; i < 20; ++i) v[10 + 20 * set + i] = i ? 1e-4 * ((i * 37 + set * 11) % 23 - 11) : set % 2;
    // The leading terms: the line falls with latitude, the sample grows with longitude.
    v[10 + 2] = -1, v[50 + 1] = 1;

    GDALRPCInfoV2 info{};
    info.dfLINE_OFF = v[0], info.dfSAMP_OFF = v[1], info.dfLAT_OFF = v[2], info.dfLONG_OFF = v[3];
    info.dfHEIGHT_OFF = v[4], info.dfLINE_SCALE = v[5], info.dfSAMP_SCALE = v[6], info.dfLAT_SCALE = v[7];
    info.dfLONG_SCALE = v[8], info.dfHEIGHT_SCALE = v[9];
    std::copy_n(v + 10, 20, info.adfLINE_NUM_COEFF), std::copy_n(v + 30, 20, info.adfLINE_DEN_COEFF);
    std::copy_n(v + 50, 20, info.adfSAMP_NUM_COEFF), std::copy_n(v + 70, 20, info.adfSAMP_DEN_COEFF);
    info.dfMIN_LONG = -180, info.dfMAX_LONG = 180, info.dfMIN_LAT = -90, info.dfMAX_LAT = 90;
    // Made reversed (TRUE), the transformer takes FALSE in the call below as the way from the
    // ground to the image.
    void* const peer = GDALCreateRPCTransformerV2(&info, TRUE, 0.1, nullptr);

    std::vector<WKSPointZ> points(count);
    std::vector<double> x(count), y(count), z(count);
    std::vector<int> ok(count);
    // Both transforms overwrite their input, so it is refilled before each run, off the clock. The
    // points form a grid of 3163 columns, since 3163 squared is just over ten million; i / 3163 is
    // a whole division and gives the row.
    const auto fill = [&] {
        for (int i = 0; i < count; ++i) {
            x[i] = 12 + 0.15 * (i % 3163 / 1581.5 - 1), y[i] = 47 + 0.1 * (i / 3163 / 1581.5 - 1), z[i] = i % 1000;
            points[i] = {x[i], y[i], z[i]};
        }
    };
    const double theirs = bestSeconds(
        5, [&] { GDALRPCTransform(peer, FALSE, count, x.data(), y.data(), z.data(), ok.data()); }, fill);
    const double ours = bestSeconds(
        5, [&] { model.toImage(points); }, fill);
    // The way back starts from image places, so these are made first. It runs once, because it
    // overwrites them.
    fill(), model.toImage(points);
    const double back = bestSeconds(1, [&] { model.toMap(points); });
    std::printf("GDAL %.2f s, ours %.2f s (%.2f), back to the map %.2f s\n", theirs, ours, ours / theirs, back);
    GDALDestroyRPCTransformer(peer);
    // The exit status tells a script whether ours was at least as fast.
    return ours <= theirs ? 0 : 1;
}
