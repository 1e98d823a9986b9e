// Projects ten million points by PROJ's array function, by our projection of plain arrays, and by a multipoint object
// that is filled, projected and read as by a host. The time is the best of five runs.
#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"

#include <proj.h>

#include <cstdio>
#include <cstring>

using namespace vexa;

namespace {

// The interfaces of the multipoint take counts of 32 bits.
constexpr int32_t count = 10'000'000;

// Projection overwrites the points, so they are copied from the start again before each run,
// outside the measured time.
template<class Work> double best(std::vector<WKSPoint>& points, const std::vector<WKSPoint>& start, Work&& work) {
    return bestSeconds(5, work, [&] { points = start; });
}

}  // namespace

int main() {
    // The lower left corner and the side of a square, in units of the source system, which is
    // filled with points.
    struct Pair {
        const char* name;
        int from, to;
        double x, y, size;
    };
    const Pair pairs[] = {{"degrees to UTM", 4326, 32633, 12, 48, 6},
                          {"degrees to web", 4326, 3857, -180, -80, 160},
                          {"UTM to degrees", 32633, 4326, 300000, 5200000, 400000},
                          {"datum by grid", 4314, 4258, 7, 48, 6}};
    std::printf("%-16s %10s %10s %10s %14s\n", "seconds", "PROJ", "arrays", "objects", "ratios");
    std::vector<WKSPoint> start(count), points;
    bool fast = true;
    for (const Pair& pair : pairs) {
        // Since 3163 * 3163 is just above ten million, the points form an almost square grid.
        // Point 5000 is in column 1837 and row 1, so for UTM its x is 300000 + 400000 * 1837 /
        // 3163, about 532311.
        for (int32_t i = 0; i < count; ++i)
            start[static_cast<size_t>(i)] = {pair.x + pair.size * (i % 3163) / 3163.0,
                                             pair.y + pair.size * (i / 3163) / 3163.0};

        PJ_CONTEXT* context = proj_context_create();
        PJ* made = proj_create_crs_to_crs(context, ("EPSG:" + std::to_string(pair.from)).c_str(),
                                          ("EPSG:" + std::to_string(pair.to)).c_str(), nullptr);
        // EPSG:4326 puts latitude first. Normalizing gives an operation that takes x as longitude
        // and y as latitude, as the points are stored. It is a new object, so both are destroyed
        // below.
        PJ* operation = proj_normalize_for_visualization(context, made);
        const double plain = best(points, start, [&] {
            // One array holds x and y in turn, so both strides are the size of a point. There are
            // no heights or times.
            proj_trans_generic(operation, PJ_FWD, &points[0].x, sizeof(WKSPoint), count, &points[0].y, sizeof(WKSPoint),
                               count, nullptr, 0, 0, nullptr, 0, 0);
        });
        // PROJ's results are kept before the next measurement overwrites the points.
        const std::vector<WKSPoint> expected = points;
        proj_destroy(operation);
        proj_destroy(made);
        proj_context_destroy(context);

        const SpatialReference from = SpatialReference::fromCode(pair.from), to = SpatialReference::fromCode(pair.to);
        const Projection projection(from, to);
        const double arrays = best(points, start, [&] {
            // The cast needs Coord to have the layout of WKSPoint, two doubles in the order x, y.
            projection.apply({reinterpret_cast<Coord*>(points.data()), points.size()});
        });
        // Compares bytes, so a difference in the last bit of one coordinate counts. It must come
        // before the objects are measured, which fill the same array.
        const bool same = std::memcmp(points.data(), expected.data(), count * sizeof(WKSPoint)) == 0;

        // The references are made outside the measured work, while the multipoint is created anew
        // in each run.
        const Ref<ISpatialReference> source = newReference(from), target = newReference(to);
        const double objects = best(points, start, [&] {
            const auto shape = create<IPointCollection>(classes::Multipoint);
            const auto geometry = shape.query<IGeometry>();
            geometry->putref_SpatialReference(source.get());
            check(shape->SetPoints(count, points.data()));
            check(geometry->Project(target.get()));
            check(shape->QueryPoints(0, count, points.data()));
        });
        std::printf("%-16s %10.3f %10.3f %10.3f %7.3f %6.3f%s\n", pair.name, plain, arrays, objects, arrays / plain,
                    objects / plain, same ? "" : "  other results!");
        // The exit code is 0 only if, for each pair, the arrays give PROJ's exact results in at
        // most 1.1 times its time. The ratio of the objects is printed but doesn't count.
        fast = fast && same && arrays <= 1.1 * plain;
    }
    return fast ? 0 : 1;
}
