// Moves ten million places by projections, polynomials and the model of a satellite image, compared with PROJ and GDAL's
// transformers on one thread: bench_places [places]
#include "bench/measure.h"
#include "platform/geometry/projection.h"
#include "xform/poly2.h"
#include "xform/rpc_model.h"

#include <gdal_alg.h>
#include <proj.h>

#include <cstdlib>
#include <random>
#include <vector>

using namespace vexa;

namespace {

// Each job runs twice over the same grid of places, once by the platform's code and once by PROJ
// or GDAL, and ends as one printed row. compare() owns that pattern: it makes the Places, times
// both sides and has the grid refilled, while project(), transformByPolynomials() and
// findInSatelliteImage() set up the two contestants. The number of places is shared by all of them
// and sizes the arrays of Places, so main() has to set it before the first job.
size_t count = 10'000'000;

// Places on a grid over an area. GDAL takes the coordinates in arrays of their own.
struct Places {
    Box2 area;
    std::vector<Coord> flat = std::vector<Coord>(count);
    std::vector<WKSPointZ> high = std::vector<WKSPointZ>(count);
    // y and z start as copies of x, so x has to be declared before them. With flat and high, ten
    // million places take at least 680 MB.
    std::vector<double> x = std::vector<double>(count), y = x, z = x;
    std::vector<int> good = std::vector<int>(count);

    void fill() {
        // The grid is 3163 places wide: place 6327 is column 1 of row 2. 3163 * 3163 = 10,004,569
        // just covers the default count; with more places the rows run on beyond yMax.
        for (size_t i = 0; i < count; ++i) {
            x[i] = area.xMin + (area.xMax - area.xMin) * static_cast<double>(i % 3163) / 3163;
            y[i] = area.yMin + (area.yMax - area.yMin) * static_cast<double>(i / 3163) / 3163;
            z[i] = static_cast<double>(i % 1000);
            flat[i] = {x[i], y[i]};
            high[i] = {x[i], y[i], z[i]};
        }
    }
};

template<class Ours, class Theirs>
void compare(const std::string& work, const Box2& area, const Ours& ours, const Theirs& theirs) {
    Places places{area};
    // Both sides overwrite the coordinates with their results, so the grid has to be restored, or
    // a second run would transform places already transformed.
    const auto fill = [&] { places.fill(); };
    const double own = bestSeconds(
        3, [&] { ours(places); }, fill);
    const double peer = bestSeconds(
        3, [&] { theirs(places); }, fill);
    printRow(work, own, {peer});
}

void project(const char* name, int from, int to, const Box2& area) {
    PJ_CONTEXT* const context = proj_context_create();
    PJ* const made = proj_create_crs_to_crs(context, ("EPSG:" + std::to_string(from)).c_str(),
                                            ("EPSG:" + std::to_string(to)).c_str(), nullptr);
    // EPSG:4326 puts latitude first, while the grid has longitude in x; the normalized operation
    // takes x first. It is an object of its own, so both have to be destroyed, and before their
    // context.
    PJ* const operation = proj_normalize_for_visualization(context, made);
    const Projection projection(SpatialReference::fromCode(from), SpatialReference::fromCode(to));
    compare(
        name, area, [&](Places& places) { projection.apply(places.flat); },
        [&](Places& places) {
            Coord* const first = places.flat.data();
            // PROJ steps through the array of pairs by sizeof(Coord) and changes it in place, so
            // it works on the same layout as apply().
            proj_trans_generic(operation, PJ_FWD, &first->x, sizeof(Coord), count, &first->y, sizeof(Coord), count,
                               nullptr, 0, 0, nullptr, 0, 0);
        });
    proj_destroy(operation);
    proj_destroy(made);
    proj_context_destroy(context);
}

void transformByPolynomials() {
    std::minstd_rand random(1);
    std::uniform_real_distribution<double> pixel(0, 3000);
    std::vector<Coord> from, to;
    std::vector<GDAL_GCP> points(30);
    GDALInitGCPs(30, points.data());
    for (GDAL_GCP& point : points) {
        const double x = pixel(random), y = pixel(random);
        from.push_back({x, y});
        // The x * y and x * x * y terms bend the grid by up to 9000 and 2700 units at 3000, 3000.
        // Only order 3 can follow both; lower orders leave a remainder, which doesn't matter for
        // the time.
        to.push_back({5e5 + 10 * x + 1e-3 * x * y, 4.5e6 - 10 * y + 1e-7 * x * x * y});
        point.dfGCPPixel = x;
        point.dfGCPLine = y;
        point.dfGCPX = to.back().x;
        point.dfGCPY = to.back().y;
    }
    for (const int order : {1, 2, 3}) {
        const Poly2 polynomial = Poly2::fit(order, from, to);
        void* const peer = GDALCreateGCPTransformer(30, points.data(), order, FALSE);
        compare(
            "polynomial of order " + std::to_string(order), {0, 0, 3000, 3000},
            [&](Places& places) { polynomial.apply(places.flat); },
            [&](Places& places) {
                GDALGCPTransform(peer, FALSE, static_cast<int>(count), places.x.data(), places.y.data(),
                                 places.z.data(), places.good.data());
            });
        GDALDestroyGCPTransformer(peer);
    }
    GDALDeinitGCPs(30, points.data());
}

void findInSatelliteImage() {
    RpcModel model;
    double* const v = model.values.data();
    const double head[10] = {6000, 5000, 47, 12, 500, 6000, 5000, 0.1, 0.15, 500};
    std::copy_n(head, 10, v);
    // Four sets of 20 follow the ten head values: numerator and denominator of the line, then of
    // the sample. Constant terms are 0 in numerators and 1 in denominators; the others stay within
    // 0.0011, so a denominator can't come near 0 for normalized places.
    for (int set = 0; set < 4; ++set)
        for (int i = 0; i < 20; ++i) v[10 + 20 * set + i] = i ? 1e-4 * ((i * 37 + set * 11) % 23 - 11) : set % 2;
    // Latitude drives the line downwards and longitude drives the sample: 12.15 degrees is (12.15
    // - 12) / 0.15 = 1, which gives a sample near 5000 + 5000 = 10000.
    v[10 + 2] = -1;
    v[50 + 1] = 1;

    GDALRPCInfoV2 info{};
    double* const heads[10] = {&info.dfLINE_OFF,   &info.dfSAMP_OFF,    &info.dfLAT_OFF,    &info.dfLONG_OFF,
                               &info.dfHEIGHT_OFF, &info.dfLINE_SCALE,  &info.dfSAMP_SCALE, &info.dfLAT_SCALE,
                               &info.dfLONG_SCALE, &info.dfHEIGHT_SCALE};
    for (int i = 0; i < 10; ++i) *heads[i] = head[i];
    std::copy_n(v + 10, 20, info.adfLINE_NUM_COEFF);
    std::copy_n(v + 30, 20, info.adfLINE_DEN_COEFF);
    std::copy_n(v + 50, 20, info.adfSAMP_NUM_COEFF);
    std::copy_n(v + 70, 20, info.adfSAMP_DEN_COEFF);
    info.dfMIN_LONG = -180;
    info.dfMAX_LONG = 180;
    info.dfMIN_LAT = -90;
    info.dfMAX_LAT = 90;
    // Made reversed, the transformer goes from the earth into the image when it is called with
    // FALSE. The bounds set above span the whole world, so no place is rejected.
    void* const peer = GDALCreateRPCTransformerV2(&info, TRUE, 0.1, nullptr);
    compare(
        "into a satellite image", {11.85, 46.9, 12.15, 47.1}, [&](Places& places) { model.toImage(places.high); },
        [&](Places& places) {
            GDALRPCTransform(peer, FALSE, static_cast<int>(count), places.x.data(), places.y.data(), places.z.data(),
                             places.good.data());
        });
    GDALDestroyRPCTransformer(peer);
}

}  // namespace

int main(int words, char** arguments) {
    if (words > 1) count = std::strtoul(arguments[1], nullptr, 10);
    printHead({"PROJ, GDAL"});
    project("degrees to UTM", 4326, 32633, {12, 48, 18, 54});
    project("degrees to web Mercator", 4326, 3857, {-180, -80, -20, 80});
    project("UTM to degrees", 32633, 4326, {300000, 5200000, 700000, 5600000});
    project("datum by grid", 4314, 4258, {7, 48, 13, 54});
    transformByPolynomials();
    findInSatelliteImage();
}
