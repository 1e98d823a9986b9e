// Rasters of the whole earth and of its borders (poles, date line), in maps that end elsewhere. Each cell holds its own
// longitude and latitude. In any map the cells must lie where these belong, fill the map, and appear nowhere else.
#include <vexa/raster_geometry.h>
#include <vexa/xforms.h>

#include "dataset/test_ramps.h"
#include "platform/geometry/horizon.h"
#include "platform/geometry/planar.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/raster_grid.h"
#include "xform/control_points.h"

#include <gdal_priv.h>

#include <cmath>
#include <numbers>

namespace vexa {
namespace {

constexpr auto sinusoidal = "+proj=sinu +R=6371007.181 +units=m +type=crs";

// The box and the cell size are in units of the reference. The counts are rounded because the box
// needn't be an exact multiple of the cell: 2223901 / 27798.76 is slightly above 80 and gives 80
// columns.
struct Area {
    const char *name, *reference;
    Box2 box;
    double cell;
    double columns() const { return std::round(box.width() / cell); }
    double rows() const { return std::round(box.height() / cell); }
};
enum Way { down, up, tilted, shifted, aligned, later };  // direction of its rows, or what a host has done to it

class WholeEarthTest : public RampFolder {
protected:
    // From columns and rows to the map, as in the file's georeference.
    static Affine placeOf(const Area& area, Way way) {
        // Rows run down unless the way is `up`, where the sign turns the row vector over. `tilted`
        // turns both vectors by 0.06 radians, which keeps the cells square.
        const double turn = way == tilted ? 0.06 : 0, x = area.cell * std::cos(turn), y = area.cell * std::sin(turn),
                     sign = way == up ? -1 : 1;
        Affine to{x, y * sign, 0, y, -x * sign, 0};
        // The offsets are still 0, so `half` leads from the first corner to the middle of the
        // grid. For 90 by 45 cells of 4 degrees it's (180, -90), and a box centred on (0, 0) gets
        // its origin at (-180, 90). A tilted raster thus turns about the centre of its box.
        const Coord middle = area.box.centre(), half = to({area.columns() / 2, area.rows() / 2});
        to.c = middle.x - half.x;
        to.f = middle.y - half.y;
        return to;
    }

    void make(const char* name, const Area& area, Way way) {
        GDALAllRegister();
        const int columns = static_cast<int>(area.columns()), rows = static_cast<int>(area.rows());
        GDALDataset* const made = GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(name).c_str(), columns, rows, 2, GDT_Float64, nullptr);
        const Affine to = placeOf(area, way);
        // GDAL's order puts each offset before the steps per column and per row, unlike Affine.
        double six[]{to.c, to.a, to.b, to.f, to.d, to.e};
        OGRSpatialReference reference;
        reference.SetFromUserInput(area.reference);
        made->SetGeoTransform(six);
        made->SetSpatialRef(&reference);
        std::vector<Coord> places;
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column) places.push_back(to({column + 0.5, row + 0.5}));
        Projection(SpatialReference::fromText(area.reference), degrees).apply(places);
        // A pixel spacing of one Coord makes GDAL pick x or y out of the pairs; a line spacing of
        // 0 means that the rows follow each other without gaps.
        for (const int band : {1, 2})
            EXPECT_EQ(made->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, columns, rows,
                                                          band == 1 ? &places[0].x : &places[0].y, columns, rows,
                                                          GDT_Float64, sizeof(Coord), 0),
                      CE_None);
        // Closing writes what GDAL still holds in memory; the tests open the file by its name
        // afterwards.
        GDALClose(made);
    }

    // Shifts the raster by half a cell to the right.
    static void edit(const Ref<IRaster>& raster, const Area& area, Way way) {
        const auto proc = create<IRasterGeometryProc>(classes::RasterGeometryProc);
        if (way == shifted) check(proc->Shift(area.cell / 2, 0, raster.get()));
        if (way != aligned) return;
        const auto [left, bottom, right, top] = area.box;
        const WKSPoint from[]{{left, bottom}, {left, top}, {right, top}};
        std::vector<Coord> to;
        for (const WKSPoint& p : from) to.push_back({p.x + area.cell / 2, p.y});
        const auto source = create<IPointCollection>(classes::Multipoint);
        check(source->AddPoints(3, from));
        check(proc->Warp(source.get(), newPoints(to).get(), 1, raster.get()));
    }

    // From a map to degrees or back; not-a-number for places outside of the map.
    static std::vector<Coord> moved(std::vector<Coord> places, const SpatialReference& map,
                                    vexaTransformDirection way) {
        const Projection projection(map, degrees);
        const bool toEarth = way == TransformForward;
        const std::vector<Coord> before = places;
        // A projection can give a finite but senseless result for a place outside of its area. So
        // each place goes there and back, and only those that return to their start are kept.
        projection.apply(places, nullptr, way);
        std::vector<Coord> back = places;
        projection.apply(back, nullptr, toEarth ? TransformReverse : TransformForward);
        const auto turn = turnOf(toEarth ? map : degrees);
        for (size_t i = 0; i < places.size(); ++i) {
            double off = back[i].x - before[i].x;
            // A whole turn of difference is no error: 190 degrees may come back as -170, and the
            // remainder of -360 by 360 is 0.
            if (turn) off = std::remainder(off, 2 * turn->second);
            // The tolerance is in units of the input: 100 for a projected map, 0.001 for degrees.
            // Not-a-number fails the comparison, so a place lost in one call stays lost in the
            // next.
            const bool returns = std::hypot(off, back[i].y - before[i].y) < (toEarth && map.isProjected() ? 100 : 1e-3);
            if (!returns || std::fabs(toEarth ? places[i].y : before[i].y) > 90) places[i] = {NAN, NAN};
        }
        return places;
    }

    static inline const SpatialReference degrees = SpatialReference::fromCode(4326);
};

// Checks both directions: each cell read from a map is traced back to the source and must hold the
// right coordinates, and cells of the source are projected into the map and must lie in its
// extent.
TEST_F(WholeEarthTest, CellsAreWhereTheirPlacesLie) {
    const Area areas[]{
        {"from -180 on", "EPSG:4326", {-180, -90, 180, 90}, 4},
        {"from 0 on", "EPSG:4326", {0, -90, 360, 90}, 4},
        {"across 180 from the west", "EPSG:4326", {160, -30, 192, 10}, 1},
        {"across 180 from the east", "EPSG:4326", {-192, -30, -160, 10}, 1},
        {"across 180 in metres", "EPSG:3832", {1e6, -3.4e6, 5.5e6, 1.1e6}, 1e5},
        {"around a pole", "EPSG:3031", {-3e6, -3e6, 3e6, 3e6}, 1e5},
        {"at the rim of the sinusoidal grid", sinusoidal, {-20015109, -2223901, -17791208, -1111950}, 27798.76},
    };
    // Indexed by Way, so the order must be that of the enumerators.
    const char* const ways[]{"down", "up", "tilted", "shifted", "aligned", "shifted in the map"};
    for (const Area& area : areas)
        for (const Way way : {down, up, tilted, shifted, aligned, later}) {
            make("earth.tif", area, way);
            const Ref<IRasterDataset> dataset = open("earth.tif");
            const SpatialReference own = SpatialReference::fromText(area.reference);
            const Affine toMap = placeOf(area, way), toCells = toMap.inverse();
            // The shift is in units of the source. A degree is taken as 111000 metres, so cells of
            // 1e5 metres count as about 0.9 degrees.
            const double shift = way == shifted || way == aligned ? area.cell / 2 : 0,
                         cell = own.isGeographic() ? area.cell : area.cell / 111000;  // in degrees
            for (const char* text : {"EPSG:4326", "EPSG:3857", "EPSG:3832", "EPSG:3031", "EPSG:8857", sinusoidal}) {
                const SpatialReference map = SpatialReference::fromText(text);
                SCOPED_TRACE(std::string(area.name) + ", " + ways[way] + ", in " + map.name());
                const Ref<IRaster> raster = full(dataset);
                // Before the map is set, a shift is in units of the source; that of `later` below
                // is in units of the map.
                edit(raster, area, way);
                ASSERT_EQ(raster.query<IRasterProps>()->put_SpatialReference(newReference(map).get()), S_OK);
                const double ahead = way == later ? gridOf(raster.get()).cellWidth / 2 : 0;
                if (way == later)
                    check(create<IRasterGeometryProc>(classes::RasterGeometryProc)->Shift(ahead, 0, raster.get()));
                GridGeometry grid = gridOf(raster.get());
                const Ref<IPixelBlock> block = read(raster, 0, 0, grid.columns, grid.rows);
                const auto x = planeOf(block.get(), 0).as<double>(), y = planeOf(block.get(), 1).as<double>();

                // The shift of `later` moved the picture, not the coordinates stored in its cells.
                // Taking it off again gives the places that these describe.
                grid.left -= ahead;
                std::vector<Coord> middles;
                for (int row = 0; row < grid.rows; ++row)
                    for (int column = 0; column < grid.columns; ++column) middles.push_back(grid.centreOf(column, row));
                const std::vector<Coord> earth = moved(middles, map, TransformForward),
                                         there = moved(earth, own, TransformReverse);
                int shown = 0, lost = 0, beyond = 0, wrong = 0;
                for (size_t i = 0; i < middles.size(); ++i) {
                    double inside = -INFINITY;  // distance from the edge of the source, in cells
                    // A source across 180 may hold a place one turn away from where the projection
                    // puts it: -170 is outside of 160 to 192, but -170 + 360 = 190 is 30 cells
                    // from the left edge. The best of the three counts. A place without
                    // coordinates stays at minus infinity, thus outside.
                    for (const double turn : {-360, 0, 360}) {
                        const Coord at = toCells({there[i].x - shift + (own.isGeographic() ? turn : 0), there[i].y});
                        if (std::isfinite(at.x))
                            inside =
                                std::max(inside, std::min({at.x, at.y, area.columns() - at.x, area.rows() - at.y}));
                    }
                    const bool isValid = x.mask.isValid(i);
                    shown += isValid;
                    lost += !isValid && inside > 0.6;
                    // In its own reference, cells may lie there.
                    beyond += isValid && inside < -0.6 && !map.sameAs(own);
                    if (!isValid || inside < -0.6) continue;
                    // Degrees of longitude get shorter towards the poles: at latitude 60 a
                    // difference of 2 counts as 1.
                    const double across = std::cos(earth[i].y * std::numbers::pi / 180);
                    // The negated comparison also counts not-a-number as wrong. The limit of 1.5
                    // cells includes the half cell by which `shifted` and `aligned` move the
                    // values.
                    wrong += !(std::hypot(std::remainder(x.pixels[i] - earth[i].x, 360) * across,
                                          y.pixels[i] - earth[i].y) < 1.5 * cell);
                }
                EXPECT_GT(shown, 0);
                EXPECT_EQ(lost, 0);
                EXPECT_EQ(beyond, 0);
                EXPECT_EQ(wrong, 0);

                // The cells read above can't tell whether the extent leaves out a part of the
                // source, so the centres of every second row and column now go the other way.
                std::vector<Coord> cells;
                for (int row = 1; row < area.rows(); row += 2)
                    for (int column = 1; column < area.columns(); column += 2)
                        cells.push_back(toMap({column + 0.5, row + 0.5}));
                const Box2 extent = grid.extent().grown(grid.cellWidth, grid.cellHeight);
                const auto turn = turnOf(map);
                int outside = 0;
                for (const Coord p : moved(moved(cells, own, TransformForward), map, TransformReverse)) {
                    // A place that the map can't show is not-a-number, fails the comparison and is
                    // excused as well.
                    bool isFound =
                        !(std::hypot(p.x, p.y) < 2.5e7);  // some maps end before a pole that isn't at their edge
                    // In a map that closes round the earth, the extent may hold the place one turn
                    // further on. Without a turn the three tries are the same.
                    for (const int turns : {-1, 0, 1})
                        isFound |= extent.contains({p.x + (turn ? 2 * turns * turn->second : 0), p.y});
                    outside += !isFound;
                }
                EXPECT_EQ(outside, 0);
            }
        }
}

// The first cells of weather models are centred on longitude 0. In a grid from 0 on, the centres of the last column lie
// where the next turn begins.
TEST_F(WholeEarthTest, TheLastColumnMayBeginTheNextTurn) {
    make("earth.tif", {"", "EPSG:4326", {-2, -90, 358, 90}, 4}, down);
    const Ref<IRaster> raster = full(open("earth.tif"));
    check(raster.query<IRasterProps>()->put_Extent(newEnvelope({0, -90, 360, 90}).get()));
    // With cells of 4 degrees from 0 on, column 88 is centred on 354, where the source's last cell
    // begins, whose centre is 356. Column 89 is centred on 358, where the source ends; it must
    // take the first cell, with longitude 0, instead of staying empty.
    const Ref<IPixelBlock> block = read(raster, 88, 10, 2, 1);
    const auto longitudes = planeOf(block.get(), 0).as<double>();
    EXPECT_EQ(longitudes.at(0, 0), 356);
    EXPECT_TRUE(longitudes.isValid(1, 0));
    EXPECT_EQ(longitudes.at(1, 0), 0);
}

// A few pixels reach round the earth here, so that places some pixels apart have the same longitude.
TEST_F(WholeEarthTest, SmallPicturesMayBeginAtAnotherLongitude) {
    make("earth.tif", {"", "EPSG:4326", {0, -90, 360, 90}, 4}, down);
    for (const int32_t columns : {8, 32, 36}) {
        const Ref<IRaster> raster = full(open("earth.tif"));
        const auto props = raster.query<IRasterProps>();
        check(props->put_Extent(newEnvelope({-180, -90, 180, 90}).get()));
        check(props->put_Width(columns));
        check(props->put_Height(columns / 2));
        const Ref<IPixelBlock> block = read(raster, 0, 1, columns, 1);
        const auto longitudes = planeOf(block.get(), 0).as<double>();
        // The centre expected at x is (x + 0.5) * 360 / columns - 180, so -157.5 for the first of
        // 8 columns. The source cell there is centred on 202, which is -158 and 0.5 away. Half a
        // source cell, 2 degrees, is the most that can occur.
        for (int32_t x = 0; x < columns; ++x)
            EXPECT_LE(std::abs(std::remainder(longitudes.at(x, 0) - (x + 0.5) * 360 / columns + 180, 360)), 2.001)
                << columns << " " << x;
    }
}

// A transformation between references with different left longitudes must move a raster into the
// other range, without changing which place on earth a cell shows.
TEST_F(WholeEarthTest, ProjectionsMayTurnItsLongitudes) {
    const auto projectedRaster = [&](const char* name, const SpatialReference& map, double from, double to) {
        const auto turned = create<ICoordinateXform>(classes::CoordinateXform);
        const auto input = newReference(map), output = newReference(degrees);
        check(input->put_LeftLongitude(from));
        check(output->put_LeftLongitude(to));
        check(turned->putref_InputSpatialReference(input.get()));
        check(turned->putref_SpatialReference(output.get()));
        const Ref<IRaster> raster = full(open(name));
        EXPECT_EQ(raster.query<IRaster2>()->put_GeodataXform(turned.get()), S_OK);
        return raster;
    };
    make("pacific.tif", {"", "EPSG:32602", {450000, 0, 470000, 30000}, 1000}, down);
    for (const double from : {-180, 0}) {
        const double to = -180 - from;
        make("earth.tif", {"", "EPSG:4326", {from, -90, from + 360, 90}, 4}, down);
        const Ref<IRaster> raster = projectedRaster("earth.tif", degrees, from, to);
        const GridGeometry grid = gridOf(raster.get());
        EXPECT_EQ(grid.extent(), (Box2{to, -90, to + 360, 90}));
        const Ref<IPixelBlock> corner = read(raster, 0, 0, 1, 1);
        // The first cell is centred on to + 2. The source may hold that longitude a turn away, as
        // 182 for -178, hence the remainder.
        EXPECT_NEAR(std::remainder(planeOf(corner.get(), 0).as<double>().pixels[0] - (to + 2), 360), 0, 1e-9);

        // The left longitude of a projected map's reference has no meaning.
        for (const double own : {-180, 0}) {
            const Ref<IRaster> pacific = projectedRaster("pacific.tif", SpatialReference::fromCode(32602), own, to);
            // The middle, at 460000 metres, is 40000 west of the zone's central meridian of -171
            // degrees. That is -171.36, or 188.64 in the range from 0 on.
            EXPECT_NEAR(gridOf(pacific.get()).extent().centre().x, to < 0 ? -171.36 : 188.64, 0.01) << own;
        }
    }
}

}  // namespace
}  // namespace vexa
