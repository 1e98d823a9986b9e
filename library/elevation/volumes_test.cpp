/*
 * Checks volumes against solids and sums that can be computed independently, first through
 * volumeOf and cellsOver, then through the COM class and its JSON. Surfaces are made in memory
 * from a function of x and y, and for the COM class they are wrapped in an object that hands out
 * its pixels. The sums of volumeOf are in heights times cells, so those tests multiply by the
 * cell's area themselves, while the results of the COM class are already in metres.
 */
#include <vexa/elevation.h>

#include "elevation/zone_volume.h"
#include "platform/com/activation.h"
#include "platform/com/attach.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/core/json.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/memory_source.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <numbers>

namespace vexa {
namespace {

const Attached attached;

// A surface that a host might implement itself. It fails from a given row on, or has holes.
class [[gnu::visibility("hidden")]] Relief final : public Object<Relief, IPixelSource> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000002"};
    static constexpr auto className = "Relief";
    HRESULT GetPixelSource(SourceBands * bands) override { return *bands = pixels, S_OK; }
    SourceBands pixels;
};

// A source that can be opened and described but fails when cells are read. This separates errors
// of reading from those of opening.
class Broken final : public CellSource {
public:
    explicit Broken(SourceShape shape) : shape_(std::make_shared<const SourceShape>(std::move(shape))) {}
    Origin originOf(int32_t) const override { return {}; }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }

private:
    void readCells(int32_t, const CellWindow& window, std::span<const Plane> planes) const override {
        // Windows that end by row 300 succeed, so a surface with more rows fails only when reading
        // reaches them.
        if (window.row + window.rows > 300) fail(STG_E_READFAULT, "The disk is broken.");
        for (const Plane& plane : planes) plane.mask.setAll();
    }
    std::shared_ptr<const SourceShape> shape_;
};

// Makes a square surface whose lower left corner is the origin, with heights taken at the cells'
// centres. A height that isn't finite makes a hole, and code 0 leaves the reference unknown.
template<class Height>
SourceBands surface(int32_t size, double cell, int code, const Height& heightAt, int heightCode = 0) {
    const GridGeometry grid{0, size * cell, cell, cell, size, size};
    const auto source = std::make_shared<MemorySource>(
        SourceShape{grid, code ? SpatialReference::fromCode(code, heightCode) : SpatialReference(), {{PT_F32}}});
    const auto view = source->plane(1).as<float>();
    for (int32_t row = 0; row < size; ++row)
        for (int32_t column = 0; column < size; ++column) {
            const Coord place = grid.centreOf(column, row);
            const double height = heightAt(place.x, place.y);
            view.at(column, row) = static_cast<float>(height);
            view.mask.put(view.index(column, row), std::isfinite(height));
        }
    return {source, 1, 1};
}

Variant objectOf(const SourceBands& pixels) {
    const Ref<Relief> object = make<Relief>();
    object->pixels = pixels;
    return Variant(Ref<IPixelSource>(object));
}

// The polygon has a corner every half degree. Its area is smaller than the circle's by about
// 1.3e-5 of it, well within the tolerance of 1e-4 for areas.
Shape circle(Coord middle, double radius) {
    std::vector<Coord> ring;
    for (int i = 0; i < 720; ++i)
        ring.push_back({middle.x + radius * std::cos(i * std::numbers::pi / 360),
                        middle.y + radius * std::sin(i * std::numbers::pi / 360)});
    Shape shape{.kind = ShapeKind::polygon};
    shape.addPart(ring);
    return shape;
}

constexpr double pi = std::numbers::pi;

TEST(ZoneVolume, KnowsSolidsByTheirFormulas) {
    // The cone stands on a plain at height 10, is 50 high and has a radius of 100. The zone's
    // radius of 120 includes some of the plain, so the lowest plane is the cone's base.
    const auto cone = surface(
        800, 0.5, 0, [](double x, double y) { return std::max(0.0, 50 - std::hypot(x - 200, y - 200) / 2) + 10; });
    // The slope reaches the plain where 120 / 4 = 30, so the base is 240 wide. The zone's sides at
    // a distance of 140 run over the plain, which makes the boundary surface level.
    const auto pyramid = surface(800, 0.5, 0, [](double x, double y) {
        return 5 + std::max(0.0, 30 - std::max(std::fabs(x - 200), std::fabs(y - 200)) / 4);
    });
    // Within the square the lowest height is 97 at (100, 260), the highest 125 at (300, 100), and
    // the mean 111 in the middle. The mean is thus 14 from either extreme, which gives the factor
    // 14 in the cases below.
    const auto tilted = surface(800, 0.5, 0, [](double x, double y) { return 100 + 0.1 * x - 0.05 * y; });
    const Shape square = polygonOf({100, 100, 300, 260});
    struct Case {
        const char* name;
        const SourceBands& surface;
        Shape zone;
        VolumeOptions options;
        double area, cut, fill;
    };
    // Fill is expected as a negative number. For the cone under a plane through its tip at 60, it
    // is the cone's volume less that of the cylinder around it: 523599 - 2261947 = -1738348.
    const Case cases[] = {
        {"cone",
         cone,
         circle({200, 200}, 120),
         {.reference = VolumeLowestPlane},
         pi * 120 * 120,
         pi * 100 * 100 * 50 / 3,
         0},
        {"cone upside down",
         cone,
         circle({200, 200}, 120),
         {.reference = 0, .height = 60},
         pi * 120 * 120,
         0,
         pi * 100 * 100 * 50 / 3 - pi * 120 * 120 * 50},
        {"pyramid",
         pyramid,
         polygonOf({60, 60, 340, 340}),
         {.reference = VolumeBoundarySurface},
         280 * 280,
         240.0 * 240 * 30 / 3,
         0},
        {"tilted plane against itself", tilted, square, {.reference = VolumeBoundarySurface}, 200 * 160, 0, 0},
        {"tilted plane, coarse cells",
         tilted,
         square,
         {.cellWidth = 2, .cellHeight = 2, .reference = VolumeLowestPlane},
         200 * 160,
         14 * 200 * 160,
         0},
        {"tilted plane above its highest",
         tilted,
         square,
         {.reference = VolumeHighestPlane},
         200 * 160,
         0,
         -14 * 200 * 160},
    };
    for (const Case& at : cases) {
        SCOPED_TRACE(at.name);
        const ZoneVolume volume = volumeOf(at.surface, at.zone, at.options);
        // The tolerance grows with the cell's side: 0.5 % for cells of 0.5, as sqrt(4 * 0.25) = 1,
        // and 2 % for cells of 2. The floor of 1e4 leaves a margin of 50 or more where a volume of
        // 0 is expected.
        const double cell = at.options.cellWidth > 0 ? 4 : 0.25,
                     tolerance = 0.005 * std::max({at.cut, -at.fill, 1e4}) * std::sqrt(4 * cell);
        EXPECT_NEAR(volume.area, at.area, at.area * 1e-4);
        EXPECT_NEAR(volume.differences.cutSum * cell, at.cut, tolerance);
        EXPECT_NEAR(volume.differences.fillSum * cell, at.fill, tolerance);
    }
    // The zone's sides coincide with the surface's edges, where no cells lie beyond. As fill is
    // negative, the subtraction adds both amounts, so they can't cancel out. Dividing by 4 applies
    // the cell's area of 0.25.
    const ZoneVolume whole = volumeOf(tilted, polygonOf({0, 0, 400, 400}), {.reference = VolumeBoundarySurface});
    EXPECT_LT((whole.differences.cutSum - whole.differences.fillSum) / 4, 2000)
        << "heights on all four edges of the surface";
    const ZoneVolume middle = volumeOf(tilted, square, {.reference = VolumeMeanPlane});
    EXPECT_NEAR(middle.minHeight, 100 + 10 - 13, 0.05);
    EXPECT_NEAR(middle.maxHeight, 100 + 30 - 5, 0.05);
    EXPECT_NEAR(middle.meanHeight, 111, 0.2);
    EXPECT_NEAR(middle.differences.cutSum, -middle.differences.fillSum, 0.04 * middle.differences.cutSum)
        << "the corner where the ring closes counts twice";
    // The remainder is the signed distance to the nearest multiple, so a rounding error just below
    // a cell's edge counts as tiny and not as almost a whole cell.
    volumeOf(tilted, square, {.reference = 0, .corner = Coord{0.2, 0.1}},
             [](const GridGeometry& grid, int32_t, const Plane&) {
                 EXPECT_NEAR(std::remainder(grid.left - 0.2, grid.cellWidth), 0, 1e-9);
                 EXPECT_NEAR(std::remainder(grid.top - 0.1, grid.cellHeight), 0, 1e-9);
             });
}

// A zone whose sides follow cell edges contains exactly these cells, also after it was projected from another
// reference.
TEST(ZoneVolume, CountsTheCellsWhoseCentresLieInside) {
    // The step at x = 50 halves the zone: 8 columns by 10 rows on each side, with heights of 10
    // and -10, give 800 and -800. One column too many or too few would change a sum by 100.
    const auto step = surface(100, 1, 32633, [](double x, double) { return x < 50 ? 10 : -10; });
    // Centres lie at halves. Shifted by 0.3, the zone spans 42.3 to 58.3 and still contains the
    // centres from 42.5 to 57.5; the same holds for -0.3. The tiny shifts imitate rounding errors
    // of a projection.
    for (const double off : {0.0, 1e-7, -1e-7, 0.3, -0.3}) {
        const ZoneVolume volume =
            volumeOf(step, polygonOf({42 + off, 20 + off, 58 + off, 30 + off}), {.reference = 0, .height = 0});
        EXPECT_EQ(volume.differences.cutSum, 800) << off;
        EXPECT_EQ(volume.differences.fillSum, -800) << off;
    }
}

TEST(ZoneVolume, BridgesHolesBelowTheBoundary) {
    const auto plane = [](double x, double y) { return 100 + 0.1 * x - 0.05 * y; };
    // The hole's centre lies on the zone's left side, so the boundary has no heights between y =
    // 165 and 195, and half of the hole is inside the zone.
    const auto holed = surface(
        400, 1, 0, [&](double x, double y) { return std::hypot(x - 100, y - 180) < 15 ? std::nan("") : plane(x, y); });
    const Shape zone = polygonOf({100, 100, 300, 260});
    const ZoneVolume volume = volumeOf(holed, zone, {.reference = VolumeBoundarySurface});
    EXPECT_NEAR(volume.minHeight, 97, 0.1);
    // Bridged linearly, the boundary of a plane gives back the plane, so hardly any volume may
    // remain over some 31600 cells.
    EXPECT_LT(volume.differences.cutSum - volume.differences.fillSum, 50);
    EXPECT_NEAR(static_cast<double>(volume.differences.cells), 200 * 160 - pi * 15 * 15 / 2, 60);

    // This circle lies entirely within the hole. No cell has a height, and the heights must be
    // reported as undefined rather than as 0.
    const ZoneVolume none = volumeOf(holed, circle({100, 180}, 8), {.reference = VolumeLowestPlane});
    EXPECT_EQ(none.minHeight, -9999);
    EXPECT_EQ(none.meanHeight, -9999);
    EXPECT_EQ(none.differences.cells, 0);
}

TEST(CutFill, CellsAreWholeAndAligned) {
    // A remainder of a quarter of a cell adds a column, but an eighth adds no row.
    EXPECT_EQ(cellsOver({0, 0, 10.25, 10.125}, 1, 1), (GridGeometry{0, 10.125, 1, 1, 11, 10}));
    // With a given corner, edges move outwards to its cell lines: left from 130.2 to 129.5, top
    // from -130.4 to -129.5. It takes 171 cells to pass 300 and -300.
    EXPECT_EQ(cellsOver({130.2, -300, 300, -130.4}, 1, 1, Coord{0.5, 0.5}),
              (GridGeometry{129.5, -129.5, 1, 1, 171, 171}));
    // A tenth of a cell yields no cells at all, which is an error and not an empty grid.
    EXPECT_THROW(cellsOver({0, 0, 0.1, 0.1}, 1, 1), Failure);
}

// Cell sizes of 0 select the surface's own cells.
Json volumes(const Variant& surface, const Variant& zones, double height, int32_t reference) {
    Ref<IJSONArray> results;
    check(create<IVolumeCalculator>(classes::VolumeCalculator)
              ->CalculateVolumes(surface, zones, 0, 0, height, reference, nullptr, results.out()));
    return jsonOf(results.get());
}

TEST(VolumeCalculator, CountsInMetres) {
    // In feet: the side of a map cell is 0.3048 m long.
    const auto feet = surface(200, 1, 2225, [](double x, double) { return x; });
    const Ref<IEnvelope> zone = newEnvelope({50, 50, 150, 150}, newReference(SpatialReference::fromCode(2225)).get());
    const double foot = feet.source->shape()->reference.unitFactor();
    EXPECT_NEAR(foot, 0.3048, 1e-5);
    const Json of = volumes(objectOf(feet), Variant(zone), 40, 0);
    ASSERT_EQ(of.size(), 1u);
    EXPECT_NEAR(of[0]["area"].get<double>(), 10000 * foot * foot, 1e-6);
    // Heights equal x and have no unit of their own, so only the horizontal unit is converted. The
    // mean of x is 100, which is 60 above the plane at 40.
    EXPECT_NEAR(of[0]["cut"].get<double>(), 60 * 10000 * foot * foot, 0.02 * 60 * 10000 * foot * foot);
    EXPECT_EQ(of[0]["fill"].get<double>(), 0);
    EXPECT_FALSE(of[0].contains("id"));

    const auto shapes = create<IGeometryArray>(classes::GeometryArray);
    // The second shape has no reference and must be taken to be in that of the surface.
    check(shapes->Add(zone.get())), check(shapes->Add(newGeometry(polygonOf({50, 50, 150, 150})).get()));
    const Json two = volumes(objectOf(feet), Variant(shapes), 40, 0);
    ASSERT_EQ(two.size(), 2u);
    EXPECT_EQ(two[0], two[1]) << "an envelope is the polygon with its corners";
    EXPECT_EQ(two[0], of[0]);

    const Json corners = {{50, 50}, {50, 150}, {150, 150}, {150, 50}, {50, 50}};
    const Json json = {{"rings", Json::array({corners})}};
    EXPECT_EQ(volumes(objectOf(feet), Variant(newJsonObject(json)), 40, 0), of);
    EXPECT_EQ(volumes(objectOf(feet), Variant(newJsonArray(Json::array({json}))), 40, 0), of);
}

TEST(VolumeCalculator, FindsZonesOfTheOtherTurnOfLongitudes) {
    const auto degrees = surface(200, 0.01, 4326, [](double x, double) { return x; });
    const auto over = [&](double turn) {
        const Ref<IEnvelope> zone =
            newEnvelope({turn + 0.5, 0.5, turn + 1.5, 1.5}, newReference(SpatialReference::fromCode(4326)).get());
        return volumes(objectOf(degrees), Variant(zone), 0, 0)[0]["cut"].get<double>();
    };
    // The zone is 1 x 1 degree with a mean height of 1. Degrees aren't converted to metres, so the
    // volume is 1.
    EXPECT_NEAR(over(0), 1, 0.01);
    // Coordinates such as 360.5 lie a whole turn east of the surface and are found only after
    // being folded back.
    EXPECT_NEAR(over(360), over(0), 1e-6);
}

TEST(VolumeCalculator, ComparesTwoSurfaces) {
    const auto wave = [](double x, double y) { return std::sin(x / 7) * std::cos(y / 5); };
    // The second wave has x and y exchanged, so the surfaces cross many times and both cut and
    // fill occur. They also differ in size, and only the common 400 x 400 cells may count.
    const auto first = surface(500, 1, 0, [&](double x, double y) { return wave(x, y) + 3; }),
               second = surface(400, 1, 0, [&](double x, double y) { return 3 + wave(y, x); });
    double cut = 0, fill = 0;
    int32_t above = 0;
    for (int32_t row = 0; row < 400; ++row)
        for (int32_t column = 0; column < 400; ++column) {
            const double x = column + 0.5, y = 399.5 - row;
            // Each height is rounded to float before subtracting, as it is in the stored surfaces.
            // Otherwise rounding differences over 160000 cells could exceed the tolerance of 1e-6.
            const float difference = static_cast<float>(wave(x, y) + 3) - static_cast<float>(3 + wave(y, x));
            (difference > 0 ? cut : fill) += difference, above += difference > 0;
        }
    const Json of = volumes(objectOf(first), objectOf(second), 7, VolumeOtherSurface);
    ASSERT_EQ(of.size(), 1u);
    EXPECT_NEAR(of[0]["cut"].get<double>(), cut, 1e-6);
    EXPECT_NEAR(of[0]["fill"].get<double>(), fill, 1e-6);
    EXPECT_EQ(of[0]["cutCellCount"].get<int32_t>(), above);
    EXPECT_EQ(of[0]["area"].get<double>(), 160000);
    EXPECT_EQ(of[0]["meanz"].get<double>(), 7);

    // The surfaces have different height units. One lies 2 m above the other.
    constexpr int metres = 5703, feet = 6360;
    const double foot = SpatialReference::fromCode(32633, feet).verticalUnitFactor();
    const auto level = [](double height) { return [=](double, double) { return height; }; };
    // The lower surface stores about 328 feet, which is 100 m. Compared without conversion, it
    // would seem to be the higher one.
    const auto low = surface(100, 1, 32633, level(100 / foot), feet), high = surface(100, 1, 32633, level(102), metres);
    EXPECT_NEAR(volumes(objectOf(high), objectOf(low), 0, VolumeOtherSurface)[0]["cut"].get<double>(), 2e4, 1);
    // Here the sums are in feet, since the first surface decides the unit, but the result must
    // again be 2 m times 10000 square metres.
    EXPECT_NEAR(volumes(objectOf(low), objectOf(high), 0, VolumeOtherSurface)[0]["fill"].get<double>(), -2e4, 1);
}

TEST(VolumeCalculator, TellsFailures) {
    const auto plane = surface(100, 1, 0, [](double, double) { return 1; });
    const auto calculator = create<IVolumeCalculator>(classes::VolumeCalculator);
    const Ref<IEnvelope> zone = newEnvelope({0, 0, 400, 400});
    Ref<IJSONObject> result;
    const auto answer = [&](const Variant& surface, IUnknown* zone) {
        return calculator->CalculateVolume(zone, surface, 0, 0, 0, 0, result.out());
    };
    // Neither a number nor an envelope can serve as a surface, and neither null nor a point as a
    // zone.
    EXPECT_EQ(answer(Variant(3.0), zone.get()), E_INVALIDARG);
    EXPECT_EQ(answer(Variant(zone), zone.get()), E_INVALIDARG);
    EXPECT_EQ(answer(objectOf(plane), nullptr), E_INVALIDARG);
    EXPECT_EQ(answer(objectOf(plane), newPoint({1, 1}).get()), E_INVALIDARG);
    const SourceShape shape{{0, 400, 1, 1, 400, 400}, {}, {{PT_F32}}};
    // The surface opens without error, and reading fails past row 300. The source's own code must
    // then reach the caller unchanged.
    EXPECT_EQ(answer(objectOf({std::make_shared<Broken>(shape), 1, 1}), zone.get()), STG_E_READFAULT)
        << "in the middle of reading";
    // None of the failed calls may have set the result.
    EXPECT_FALSE(result);
}

}  // namespace
}  // namespace vexa
