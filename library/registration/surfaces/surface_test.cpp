// Compares surfaces with what is known of their points, and with those of GDAL.
#include "platform/core/file.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/catalog_images.h"
#include "registration/base/ground_units.h"
#include "registration/base/point_table.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/surfaces/agreeing_points.h"
#include "registration/surfaces/bare_ground.h"
#include "registration/surfaces/cell_means.h"
#include "registration/surfaces/las_file.h"
#include "registration/surfaces/operations.h"

#include <gdal_alg.h>

#include <cstring>
#include <filesystem>
#include <map>
#include <random>

namespace vexa {
namespace {

// Over the 100 m square that the points cover, the plane runs from 80 in the north-west to 130 in
// the south-east. A linear interpolation gives it back exactly, so what a surface differs from it
// comes from single precision, from rounding, or from a point that should not have counted.
double planeAt(double x, double y) { return 100 + 0.3 * (x - 500000) - 0.2 * (y - 5000000); }

class SurfaceTest : public TestFolder {
protected:
    // The four corners come first, so the points reach exactly from 0 to 100 on both axes whatever
    // the count, and a count below 4 still gives four points. The seed is fixed and the braces set
    // the order of the calls for x and y, so each run gets the same places. Tests rely on the
    // corners having the indexes 0 to 3.
    static std::vector<WKSPointZ> pointsOn(double (*height)(double, double), int count) {
        std::mt19937 random(7);
        const auto some = [&] { return static_cast<double>(random() % 1000000) / 10000; };  // 0 to 100
        std::vector<WKSPointZ> points;
        for (const Coord corner : {Coord{0, 0}, {100, 0}, {0, 100}, {100, 100}})
            points.push_back({500000 + corner.x, 5000000 + corner.y, 0});
        while (static_cast<int>(points.size()) < count) points.push_back({500000 + some(), 5000000 + some(), 0});
        // Heights come last, in one pass, because the corners and the random points were both
        // added with a height of 0.
        for (WKSPointZ& p : points) p.z = height(p.x, p.y);
        return points;
    }
    // Gives the points the ids 1, 2, 3 and so on, and adds three rows that no surface may use.
    // Their height of 9999 would push a surface far beyond the tolerances here. An empty list thus
    // still gives a table of three rows, so tests that add rows of their own begin with higher
    // ids.
    static Ref<ITable> tableOf(const std::vector<WKSPointZ>& points) {
        const auto table =
            createRegistrationTable(RegistrationTable::solutionPoints, newWorkspace(Database::inMemory()).get(),
                                    "Points", newReference(map()).get());
        SolutionPointTable rows(table.get());
        TableChange all(rows);
        int32_t id = 0;
        for (const WKSPointZ& p : points) rows.insert({.point = ++id, .place = p, .residual = 0.1});
        rows.insert({.point = ++id, .place = {500050, 5000050, 9999}, .residual = 3});  // badly adjusted
        // The residual is as good as that of the real points, so that nothing but the status of 0
        // can keep this row out.
        rows.insert({.point = ++id, .status = 0, .place = {500051, 5000050, 9999}, .residual = 0.1});
        // Repeats the id of the first point, but names an image: it stands for point 1 as seen in
        // photo 3, not for a further point of the ground.
        rows.insert({.image = 3, .point = 1, .place = {500052, 5000050, 9999}, .residual = 0.1});
        all.commit();
        return table;
    }
    // UTM zone 33 north, in metres. The x of 500000, at which the points begin, is its central
    // meridian.
    static SpatialReference map() { return SpatialReference::fromCode(32633); }

    struct Read {
        GridGeometry grid;
        std::vector<double> heights;  // NaN in holes
        // Rows run from north to south, so y = 0 is the northern edge. Nothing checks the range:
        // an x beyond the last column gives a cell of the next row.
        double at(int32_t x, int32_t y) const { return heights[static_cast<size_t>(y * grid.columns + x)]; }
    };
    // Reads the whole raster as single precision, whatever it is stored as, and turns the mask
    // into NaN, so that tests need only one look at a height to find a hole.
    static Read read(const Ref<IDataset>& dataset) {
        const SourceBands pixels = shownPixels(Variant(dataset));
        Read result{pixels.shape().grid, {}};
        const OwnedPlane plane(result.grid.columns, result.grid.rows, PT_F32);
        pixels.read({0, 0, double(result.grid.columns), double(result.grid.rows)}, {&plane.plane(), 1});
        const auto view = plane.plane().as<float>();
        for (size_t i = 0; i < plane.plane().size(); ++i)
            result.heights.push_back(view.mask.isValid(i) ? static_cast<const float*>(plane.plane().pixels)[i] : NAN);
        return result;
    }
    // The usual terms, which tests then change one by one. Cells are twice as high as wide, so
    // that swapped sizes show: the 100 m square gives 100 columns and 50 rows. The maximum
    // residual of 1 lies between the 0.1 of good rows and the 3 of the badly adjusted one in
    // tableOf().
    SurfaceToMake wanted(const std::string& name, IUnknown* points) const {
        return {.name = path(name),
                .workspace = nullptr,
                .points = points,
                .cellWidth = 1,
                .cellHeight = 2,
                .minimumZ = 0,
                .maximumZ = 0,
                .maximumResidual = 1,
                .extent = nullptr,
                .fill = nullptr,
                .isTerrain = false,
                .interpolation = "NATURAL_NEIGHBOR"};
    }
    // Writes a LAS file of version 1.2, with points of format 1 and keys that tell the map and, if not 0, its heights,
    // their unit and that of the map. `echoes` are those of the first and the second half, as the file has them. Points
    // with classes of a maker's own have format 6.
    void writeLas(const std::string& name, const std::vector<WKSPointZ>& points, uint16_t code = 32633,
                  uint16_t heights = 0, uint16_t unit = 0, uint16_t mapUnit = 0,
                  std::array<uint8_t, 2> echoes = {}) const {
        // The header of version 1.2 has 227 bytes. One record of keys follows, with 54 bytes of
        // its own header and 40 of content, which are the 20 short numbers of the list below.
        // Points therefore begin at byte 321.
        constexpr size_t header = 227, keys = 54 + 40;
        const uint16_t length = hasOwnClasses_ ? 30 : 28;
        // A class above 63 is a maker's own. It needs the whole byte that format 6 has for
        // classes, as format 1 leaves only five bits for them.
        const int32_t noise = hasOwnClasses_ ? 65 : LasPoint::lowNoise;
        // Zeros fill all that is not put below, such as the offset of the heights, the times of
        // the points and the end of the text in the key record.
        std::string bytes(header + keys + points.size() * length, '\0');
        // The type of the value decides how many bytes are written, hence the braces and casts at
        // the calls: a plain 1 would take four bytes and run over the fields behind it. Bytes go
        // out in the order of the machine, which must be little-endian, as LAS is.
        const auto put = [&](size_t at, auto value) { std::memcpy(bytes.data() + at, &value, sizeof value); };
        std::memcpy(bytes.data(), "LASF", 4);
        // Byte 58 begins the name of the program that made the file. This name is the only
        // difference between the files of photos and those of lasers here, and surfaces treat the
        // two differently.
        if (isOfPhotos_) std::memcpy(bytes.data() + 58, "vexa", 4);
        put(24, uint8_t{1});
        put(25, uint8_t{2});
        put(94, uint16_t{header});
        put(96, uint32_t{header + keys});
        put(100, uint32_t{1});
        put(104, static_cast<uint8_t>(hasOwnClasses_ ? 6 : 1)), put(105, length),
            put(107, static_cast<uint32_t>(points.size()));
        // Coordinates are whole numbers of millimetres, counted from the offsets that follow. The
        // third offset stays 0, so heights are stored as they are.
        for (size_t i = 0; i < 3; ++i) put(131 + i * 8, 0.001);
        put(155, 500000.0);
        put(163, 5000000.0);
        Box2 area;
        for (const WKSPointZ& p : points) area.add(Coord{p.x, p.y});
        // The format wants the largest value before the smallest on each axis. The heights of 500
        // and 0 are not measured, but wide enough for the points of the tests, including noise at
        // 400.
        const double extent[]{area.xMax, area.xMin, area.yMax, area.yMin, 500, 0};
        std::memcpy(bytes.data() + 179, extent, sizeof extent);
        std::memcpy(bytes.data() + header + 2, "LASF_Projection", 15);
        put(header + 18, uint16_t{34735});
        put(header + 20, uint16_t{40});
        // After four numbers of head, the last of them the count of keys, each key has four: its
        // id, 0 for a value that stands right here, the count 1 and the value. Ids must rise. A
        // parameter left at 0 still writes its key, with the value 0.
        const uint16_t list[]{1, 1, 0, 4, 3072, 0, 1, code, 3076, 0, 1, mapUnit, 4096, 0, 1, heights, 4099, 0, 1, unit};
        std::memcpy(bytes.data() + header + 54, list, sizeof list);
        for (size_t i = 0; i < points.size(); ++i) {
            const size_t at = header + keys + i * length;
            // Undoes the scale and the offsets of the header: an x of 500012.345 is stored as
            // 12345.
            const auto whole = [](double value) { return static_cast<int32_t>(std::lround(value * 1000)); };
            put(at, whole(points[i].x - 500000));
            put(at + 4, whole(points[i].y - 5000000));
            put(at + 8, whole(points[i].z));
            // The whole division gives 0 for the first half of the points and 1 for the second. Of
            // five points, the first three get the first value. Without points the loop does not
            // run, so nothing is divided by 0.
            put(at + 14, echoes[2 * i / points.size()]);
            // Each fifth point, with index 4, 9, 14 and so on, is marked as noise. Tests that
            // spoil heights must spoil just these indexes. The corners from pointsOn() have the
            // indexes 0 to 3 and so keep the extent. The class lies one byte further on in format
            // 6.
            put(at + (hasOwnClasses_ ? 16 : 15), static_cast<uint8_t>(i % 5 == 4 ? noise : LasPoint::ground));
        }
        replaceFile(path(name), bytes);
    }
    // These count for the files that writeLas() makes after they are set. Each test gets a fixture
    // of its own, so they begin as false again.
    bool hasOwnClasses_ = false, isOfPhotos_ = false;
    const Job job{{}, newPropertySet(), nullptr};
};

// Points lie half a metre apart, except in a lake, a shadow and a bay at the eastern edge. The
// same points are written as photos and as laser, and only for photos may wide gaps stay empty,
// since a laser's missing echoes are bridged.
TEST_F(SurfaceTest, PhotosLeaveWideGapsEmpty) {
    const auto isIn = [](const Box2& box, double x, double y) { return box.contains(Coord{x, y}); };
    const Box2 lake{30, 30, 70, 60}, rock{49, 44, 52, 46}, shadow{10, 70, 16, 90}, bay{80, 20, 100, 40};
    std::vector<WKSPointZ> points;
    for (double x = 0.25; x < 100; x += 0.5)
        for (double y = 0.25; y < 100; y += 0.5)
            if ((!isIn(lake, x, y) || isIn(rock, x, y)) && !isIn(shadow, x, y) && !isIn(bay, x, y))
                points.push_back({500000 + x, 5000000 + y, planeAt(500000 + x, 5000000 + y)});
    for (const bool isOfPhotos : {true, false}) {
        isOfPhotos_ = isOfPhotos;
        writeLas("points.las", points);
        const auto place = newPropertySet();
        setProperty(place.get(), "path", path("points.las"));
        SurfaceToMake surface = wanted(isOfPhotos ? "photos.tif" : "laser.tif", place.get());
        // Sizes of 0 leave the choice of the cells to the surface, which has to find the spacing
        // of the points.
        surface.cellWidth = surface.cellHeight = 0;
        surface.interpolation = "";
        const Read made = read(interpolateSurface(job, surface));
        EXPECT_EQ(made.grid.cellWidth, 0.5) << "as the points lie";
        // Takes metres from the south-west corner. With cells of half a metre, (20, 20) gives
        // column 40 and row 160. The centre of that cell lies a quarter of a metre off on both
        // axes, which changes the plane by 0.125 and stays within the tolerance of 0.3.
        const auto heightAt = [&](double x, double y) {
            return made.at(static_cast<int32_t>(x * 2), static_cast<int32_t>((100 - y) * 2));
        };
        // The second place lies in the middle of the shadow. That gap is only 6 m wide, so it gets
        // heights even from photos. The third is land 2 m beside the lake.
        for (const Coord land : {Coord{20, 20}, {13, 80}, {28, 45}})
            EXPECT_NEAR(heightAt(land.x, land.y), planeAt(500000 + land.x, 5000000 + land.y), 0.3);
        // The second place lies on the rock, where there are points. A few square metres of them
        // amid a wide gap do not count with photos, so the cell is as empty as the water around
        // it.
        for (const Coord water : {Coord{40, 50}, {50.5, 45}, {95, 30}})
            EXPECT_EQ(std::isnan(heightAt(water.x, water.y)), isOfPhotos) << water.x;
    }

    isOfPhotos_ = true;  // a heap alone is smaller than a wide gap
    std::erase_if(points, [](const WKSPointZ& point) { return point.x > 500005 || point.y > 5000005; });
    writeLas("points.las", points);
    const auto place = newPropertySet();
    setProperty(place.get(), "path", path("points.las"));
    SurfaceToMake surface = wanted("heap.tif", place.get());
    surface.cellWidth = surface.cellHeight = 0.5;
    surface.interpolation = "";
    // With the heap ending 5 m north of the corner, column 5 and row 5 have their centre at 5.5
    // cells of half a metre, which is 2.75 m east and 5 - 2.75 = 2.25 m north.
    EXPECT_NEAR(read(interpolateSurface(job, surface)).at(5, 5), planeAt(500002.75, 5000002.25), 0.3);
}

// Two squares of 40 by 40 points, 3 m apart, lie 4 km from each other on both axes. Spreading the
// 3200 points over their common extent of 4117 m would suggest cells of about 73 m. The spacing
// must therefore come from neighbours and not from the extent.
TEST_F(SurfaceTest, CellsSuitThePointsOfDistantPlaces) {
    std::vector<WKSPointZ> points;
    for (const double place : {0, 4000})
        for (int i = 0; i < 40 * 40; ++i)
            points.push_back({500000 + place + i % 40 * 3, 5000000 + place + i / 40 * 3, 100});
    writeLas("points.las", points);
    const auto laser = newPropertySet();
    setProperty(laser.get(), "path", path("points.las"));
    const Ref<ITable> adjusted = tableOf(points);
    for (IUnknown* source : {static_cast<IUnknown*>(laser.get()), static_cast<IUnknown*>(adjusted.get())}) {
        SurfaceToMake surface = wanted(source == laser.get() ? "laser.tif" : "adjusted.tif", source);
        surface.cellWidth = surface.cellHeight = 0;
        surface.interpolation = "";
        EXPECT_EQ(read(interpolateSurface(job, surface)).grid.cellWidth, 3) << surface.name;
    }
}

// The folder has a cloud of one pair over the full 100 m and a tile over the western half. For
// files of photos only the tile counts, which gives 50 columns. Laser files may have any name, so
// both count and give 100.
TEST_F(SurfaceTest, CloudsOfPairsAreLeftOutBesideThoseMadeOfThem) {
    const auto folder = newPropertySet();
    setProperty(folder.get(), "path", path(""));
    for (const bool isOfPhotos : {true, false}) {
        isOfPhotos_ = isOfPhotos;
        std::vector<WKSPointZ> points = pointsOn(planeAt, 20'000);
        writeLas("City_pair_1_2.las", points);
        // Halves the width but keeps the heights, which no longer fit the plane. Only the extent
        // is compared here.
        for (WKSPointZ& p : points) p.x = 500000 + (p.x - 500000) / 2;
        writeLas("City_0_0.las", points);
        SurfaceToMake surface = wanted(isOfPhotos ? "photos.tif" : "laser.tif", folder.get());
        surface.interpolation = "";
        EXPECT_NEAR(read(interpolateSurface(job, surface)).grid.columns, isOfPhotos ? 50 : 100, 1);
    }
}

// The steps share one folder and one set of terms, so their order matters: each run reads all LAS
// files that lie in the folder by then, and a mask or a file stays in force until it is taken
// away.
TEST_F(SurfaceTest, PointsOfAPlaneGiveItBack) {
    std::vector<WKSPointZ> points = pointsOn(planeAt, 500);
    const Read adjusted = read(interpolateSurface(job, wanted("adjusted.tif", tableOf(points).get())));
    EXPECT_EQ(adjusted.grid, (GridGeometry{500000, 5000100, 1, 2, 100, 50}));

    // These are the indexes that writeLas() marks as noise. If one such point counted, the surface
    // around it would rise toward 400, far beyond the tolerance of 0.01.
    for (size_t i = 4; i < points.size(); i += 5) points[i].z = 400;  // noise
    writeLas("points.las", points);
    EXPECT_EQ(LasFile(path("points.las")).reference().code(), 32633);
    const auto folder = newPropertySet();
    setProperty(folder.get(), "path", path(""));
    SurfaceToMake terms = wanted("laser.tif", folder.get());
    terms.interpolation = "";
    const Read laser = read(interpolateSurface(job, terms));

    for (const Read* surface : {&adjusted, &laser}) {
        ASSERT_EQ(surface->grid.columns, 100);
        int holes = 0;
        for (int32_t y = 0; y < surface->grid.rows; ++y)
            for (int32_t x = 0; x < surface->grid.columns; ++x) {
                const Coord place = surface->grid.centreOf(x, y);
                if (std::isnan(surface->at(x, y))) ++holes;
                else ASSERT_NEAR(surface->at(x, y), planeAt(place.x, place.y), 0.01);
            }
        // Cells without a height are passed over above, so an empty surface would agree with
        // anything. Fewer than 200 of the 5000 may be empty.
        EXPECT_LT(holes, 200);
    }

    // Only areas of the mask get heights, whatever map the mask has.
    Database areas = Database::inMemory();
    Table mask =
        areas.createTable("Mask", {.shape = ShapeKind::polygon, .reference = SpatialReference::fromCode(32632)});
    // The western half of the area, but drawn in the neighbouring zone. Its coordinates have to be
    // brought back to the map of the points before column 40 can lie inside and column 60 outside.
    mask.insert({.shape = projected(polygonOf(Box2{500000, 5000000, 500050, 5000100}),
                                    Projection(map(), mask.schema().reference))});
    const Ref<ITable> masks = newTable(mask);
    terms.mask = masks.get();
    terms.name = path("masked.tif");
    const Read masked = read(interpolateSurface(job, terms));
    for (const int32_t x : {10, 40, 60, 90}) EXPECT_EQ(std::isnan(masked.at(x, 25)), x > 50) << x;

    // Files without points may tell any extent. Others must not.
    const auto copyWithWildExtent = [&](const std::string& from, const std::string& to) {
        // Replaces only the first four numbers of the extent, those of x and y. The range of
        // heights stays.
        constexpr double extent[]{1e300, -1e300, 1e300, -1e300};
        std::string bytes = readFile(path(from));
        std::memcpy(bytes.data() + 179, extent, sizeof extent);
        replaceFile(path(to), bytes);
    };
    writeLas("empty.las", {});
    // The file is changed in place and stays in the folder, so the run over two zones below must
    // also cope with it.
    copyWithWildExtent("empty.las", "empty.las");

    // The files of one flight lie in two zones.
    const Projection toNextZone(map(), SpatialReference::fromCode(32632));
    const std::vector<WKSPointZ> west(points.begin(), points.begin() + 250);
    // The split at 250, a multiple of 5, matters: indexes count from 0 again in the second file,
    // and the points with a height of 400 still fall on those that are marked as noise.
    std::vector<WKSPointZ> east(points.begin() + 250, points.end());
    for (WKSPointZ& p : east) toNextZone.apply(&p.x, &p.y, nullptr, 1);
    writeLas("points.las", west);
    // From here on files have points of format 6, so the next run mixes both formats as well as
    // both zones.
    hasOwnClasses_ = true;
    writeLas("points2.las", east, 32632);
    terms.mask = nullptr;
    terms.name = path("zones.tif");
    terms.interpolation = "IDW";  // also keeps the heights of the points
    const Read zones = read(interpolateSurface(job, terms));
    ASSERT_EQ(zones.grid.columns, 100);
    int common = 0;
    for (size_t i = 0; i < zones.heights.size(); ++i) {
        // The sum is NaN if either surface has a hole there. The count of common cells then makes
        // sure that enough of the 5000 were really compared.
        if (std::isnan(laser.heights[i] + zones.heights[i])) continue;
        ASSERT_NEAR(zones.heights[i], laser.heights[i], 0.01);
        ++common;
    }
    EXPECT_GT(common, 4500);

    terms.name = path("none.tif");
    copyWithWildExtent("points.las", "points3.las");
    EXPECT_THROW(interpolateSurface(job, terms), Failure);
    // Taken away so that the next failure can only come from the file that is cut short.
    removeFile(path("points3.las"));
    // The file had 321 bytes before its points and 250 points of 28 bytes, 7321 in all. Cut at
    // 5000, it has room for 167 whole points, while its header still promises 250.
    replaceFile(path("points.las"), readFile(path("points.las")).substr(0, 5000));
    EXPECT_THROW(interpolateSurface(job, terms), Failure);
    EXPECT_THROW(interpolateSurface(job, wanted("none.tif", newPropertySet().get())), Failure);
    // The terms refer to this same property set, so they now name a single file, which has no
    // points at all.
    setProperty(folder.get(), "path", path("empty.las"));
    EXPECT_THROW(interpolateSurface(job, terms), Failure);
}

// Pulses come back from the crowns of trees, and again from the ground. Files of ground points have later echoes only; the
// crowns are in a file beside them, or nowhere. Files with both may be sorted, with many ground points before the first
// crown.
TEST_F(SurfaceTest, LaserPointsShowTheCrownsOfTrees) {
    // The lowest three bits tell which echo it is and the next three how many the pulse had, which
    // makes 17 and 18.
    constexpr uint8_t firstOfTwo = 1 | 2 << 3, secondOfTwo = 2 | 2 << 3;
    for (const auto& [name, height] : {std::pair("ground", 0), {"sorted", 20}, {"apart", 20}}) {
        std::vector<WKSPointZ> points = pointsOn(planeAt, 1'200'000);
        const auto middle = points.begin() + 600'000;
        // Both halves are spread over the whole area, so ground and crowns lie mixed in the same
        // cells. The surface has to follow the crowns alone, 20 m above the plane, and not a mean
        // of the two.
        std::for_each(middle, points.end(), [&](WKSPointZ& point) { point.z += height; });
        const uint8_t last = height > 0 ? firstOfTwo : secondOfTwo;
        if (name == std::string("apart")) {
            writeLas("apart1.las", {points.begin(), middle}, 32633, 0, 0, 0, {secondOfTwo, secondOfTwo});
            writeLas("apart2.las", {middle, points.end()}, 32633, 0, 0, 0, {last, last});
        } else writeLas(name + std::string(".las"), points, 32633, 0, 0, 0, {secondOfTwo, last});
        const auto files = newPropertySet();
        // The name before the star keeps the files of earlier rounds out, which still lie in the
        // folder.
        setProperty(files.get(), "path", path(name + std::string("*.las")));
        SurfaceToMake terms = wanted(name + std::string(".tif"), files.get());
        terms.interpolation = "";
        const Read surface = read(interpolateSurface(job, terms));
        for (int32_t y = 5; y < 45; ++y)
            for (int32_t x = 5; x < 95; ++x) {
                const Coord place = surface.grid.centreOf(x, y);
                ASSERT_NEAR(surface.at(x, y), planeAt(place.x, place.y) + height, 0.01) << x << " " << y;
            }
    }
}

// Tiles lie around a gap, which the surface covers, and beside a missing corner, which it leaves out. The lowest cells have
// their centres exactly on the edge. Headers may tell too small an extent, or none.
TEST_F(SurfaceTest, LaserSurfacesEndAtTheOutlineOfTheirFiles) {
    constexpr int side = 300, spacing = 10;
    for (const char* name : {"right", "small", "none"}) {
        SCOPED_TRACE(name);
        // Of three by three tiles, the middle one and the north-eastern one are missing: the first
        // is the gap, the second the corner.
        for (const auto& [column, row] : {std::pair(0, 0), {1, 0}, {2, 0}, {0, 1}, {2, 1}, {0, 2}, {1, 2}}) {
            std::vector<WKSPointZ> points;
            // Points lie from 5 to 895 m over all tiles. Counted from the northernmost points, 890
            // m make 222.5 rows of 4 m, so 223, and the centres of the last row lie at 895 - 222.5
            // * 4 = 5, just on the southern edge.
            for (int x = spacing / 2; x < side; x += spacing)
                for (int y = spacing / 2; y < side; y += spacing)
                    points.push_back({500000.0 + column * side + x, 5000000.0 + row * side + y, 100});
            const std::string tile = "tile" + std::to_string(column) + std::to_string(row) + ".las";
            writeLas(tile, points);
            if (name == std::string("right")) continue;
            // In the small case all tiles tell the same 10 by 10 m, which lie in the gap where no
            // tile has points. In the other case the extent is all zeros.
            const double scale = name == std::string("none") ? 0 : 1,
                         extent[]{500310 * scale, 500300 * scale, 5000310 * scale, 5000300 * scale};
            std::string bytes = readFile(path(tile));
            std::memcpy(bytes.data() + 179, extent, sizeof extent);
            replaceFile(path(tile), bytes);
        }
        const auto files = newPropertySet();
        setProperty(files.get(), "path", path("tile*.las"));
        SurfaceToMake terms = wanted(name + std::string(".tif"), files.get());
        terms.interpolation = "";
        terms.cellHeight = 4;
        const Read surface = read(interpolateSurface(job, terms));
        const auto heightAt = [&](int x, int y) { return surface.at(x, surface.grid.rows - 1 - y / 4); };
        // The place at 450 lies in the gap, which is closed. The one at 700 below lies in the
        // missing corner, which stays empty.
        for (const int place : {0, 100, 450, 590}) EXPECT_EQ(heightAt(place, place), 100) << place;
        EXPECT_TRUE(std::isnan(heightAt(700, 700)));
    }
}

// Files tell NAVD88 by the code of today or an earlier one, and its unit by itself. Unknown heights don't hide the map.
TEST_F(SurfaceTest, LaserPointsHaveTheHeightsThatTheirKeysTell) {
    constexpr double foot = 0.3048, surveyFoot = 1200.0 / 3937;
    const struct {
        uint16_t heights, unit;
        int vertical;
        // The old code 5103 becomes 5703, 8228 or 6360, depending on the unit beside it. An
        // unknown code such as 60000 gives no vertical reference, but its unit still counts.
        double metres;  // of a height of 100 in the file
    } cases[]{{0, 0, 0, 100},
              {0, 9002, 0, 100 * foot},
              {5703, 9001, 5703, 100},
              {5103, 0, 5703, 100},
              {5103, 9002, 8228, 100 * foot},
              {5103, 9003, 6360, 100 * surveyFoot},
              {5102, 9001, 5702, 100},
              {60000, 9003, 0, 100 * surveyFoot},
              {5030, 9001, SpatialReference::ellipsoidalHeights, 100}};
    for (const auto& one : cases) {
        SCOPED_TRACE(std::to_string(one.heights) + " " + std::to_string(one.unit));
        writeLas("keys.las", {{500001, 5000001, 100}}, 32633, one.heights, one.unit);
        const LasFile file(path("keys.las"));
        EXPECT_EQ(file.reference().code(), 32633);
        EXPECT_EQ(file.reference().verticalCode(), one.vertical);
        file.readPoints([&](const LasPoint& point) {
            // Height and unit are checked as a product, so it does not matter whether the reader
            // converts heights or leaves them in feet and tells the unit in the reference.
            EXPECT_NEAR(point.place.z * metresPerHeight(file.reference()), one.metres, 1e-6);
        });
    }
}

// Many surveys in feet tell the code of the map in metres, and the unit beside it.
TEST_F(SurfaceTest, LaserPointsLieOnTheMapInFeetThatTheirKeysTell) {
    constexpr uint16_t longIsland = 32118, surveyFoot = 9003;
    const Coord place{1000000, 200000};
    writeLas("feet.las", {{place.x, place.y, 100}}, longIsland, 0, surveyFoot, surveyFoot);
    const LasFile file(path("feet.las"));
    // Code 2263 is the same map as 32118, but in survey feet. Coordinates come through unchanged
    // only if the file's reference took over the unit; read as metres, they would be about 3.28
    // times too large.
    const Coord inFeet = Projection(file.reference(), SpatialReference::fromCode(2263)).apply(place);
    EXPECT_NEAR(inFeet.x, place.x, 0.01);
    EXPECT_NEAR(inFeet.y, place.y, 0.01);
    file.readPoints([](const LasPoint& point) { EXPECT_NEAR(point.place.z, 100, 1e-6); });
}

// A code is enough: GDAL wants to know the kind of map, too, and drops the heights.
TEST_F(SurfaceTest, LaserPointsHaveTheMapAndHeightsOfTheirCode) {
    // The three are a geographic reference, one with ellipsoidal heights, and a map joined with
    // heights. writeLas() puts them all under the key that is meant for maps.
    for (const uint16_t code : {4326, 4979, 7415}) {
        writeLas("code.las", {{5, 52, 100}}, code);
        EXPECT_TRUE(LasFile(path("code.las")).reference().sameAs(SpatialReference::fromCode(code))) << code;
    }
}

// A wrong match along the rays may have any height, as long as no third photo sees it. A roof that only two photos see
// stays.
TEST_F(SurfaceTest, PointsOfTwoPhotosLieLikeSomeAroundThem) {
    const auto isRoof = [](double x, double y) { return std::fabs(x - 500070) < 12 && std::fabs(y - 5000030) < 12; };
    std::vector<WKSPointZ> points = pointsOn(planeAt, 2000);
    const Ref<ITable> table = tableOf({});
    SolutionPointTable rows(table.get());
    TableChange all(rows);
    for (int32_t id = 10; const WKSPointZ& p : points) {
        const bool roof = isRoof(p.x, p.y);
        // Roofs lie 8 m up. Elsewhere one point in ten is wrong by -0.5 to 0.7 m: an id of 11
        // leaves 4 when divided by 7, which gives (4 - 2.5) / 5 = 0.3. The result is never 0, so a
        // wrong point can be told by it below. The rest differ by at most 0.02.
        const double off = roof ? 8 : id % 10 == 1 ? (id % 7 - 2.5) / 5 : 0, noise = id * 7 % 11 * 0.004 - 0.02;
        rows.insert({.point = ++id, .place = {p.x, p.y, p.z + off + noise}, .residual = 0.1});
        // Each row with an image counts as one photo that sees the point. All wrong points and
        // roofs have two, and so has about half of the good ground, so two photos alone do not
        // tell that a point is wrong. The insertion above has already raised the id.
        for (int32_t image = 1; image <= (roof || off != 0 || id % 2 ? 2 : 4); ++image)
            rows.insert({.image = image, .point = id, .place = p, .residual = 0.1});
    }
    all.commit();
    SurfaceToMake terms = wanted("two.tif", table.get());
    terms.interpolation = "";
    const Read surface = read(interpolateSurface(job, terms));
    for (int32_t y = 5; y < 45; ++y)
        for (int32_t x = 5; x < 95; ++x) {
            const Coord place = surface.grid.centreOf(x, y);
            const double edge = std::max(std::fabs(place.x - 500070), std::fabs(place.y - 5000030));
            // Between 5 and 18 m from the middle, triangles may join the roof with the ground,
            // whose border is at 12. What remains lies clearly on one or the other.
            if (edge > 5 && edge < 18) continue;
            ASSERT_NEAR(surface.at(x, y), planeAt(place.x, place.y) + (edge < 9 ? 8 : 0), 0.15) << x << " " << y;
        }
}

// Houses stand on both sides of a ridge that is as steep as ground can be. Beyond them begins a terrace.
TEST_F(SurfaceTest, TheGroundLiesBelowHousesAndKeepsRidgesAndTerraces) {
    const auto groundAt = [](double x, double y) {
        // The ridge rises 0.84 m per metre over 6 m on each side, to 5.04 m. That is as high as
        // the houses, so height alone cannot tell the two apart.
        const double east = x - 500000, north = y - 5000000, ridge = 0.84 * std::max(6 - std::fabs(east - 50), 0.0);
        return 100 + 0.2 * north + ridge + (east > 80 ? 2 : 0);
    };
    const auto isHouse = [](double x, double y, double margin) {
        const double east = x - 500000, north = y - 5000000;
        // Houses are 8 m wide, with their middles at 20 and 66 m east, and stand 10 m long around
        // each multiple of 25 m north. The remainder lies between -12.5 and 12.5, so it is the
        // distance from the nearest such middle.
        return std::min(std::fabs(east - 20), std::fabs(east - 66)) < 4 + margin &&
               std::fabs(std::remainder(north, 25)) < 5 + margin;
    };
    std::vector<WKSPointZ> points = pointsOn(planeAt, 5000);
    for (WKSPointZ& p : points) p.z = groundAt(p.x, p.y) + (isHouse(p.x, p.y, 0) ? 5 : 0);
    const Ref<ITable> table = tableOf(points);
    SurfaceToMake terms = wanted("ground.tif", table.get());
    terms.interpolation = "";
    terms.isTerrain = true;
    const Read ground = read(interpolateSurface(job, terms));
    for (int32_t y = 3; y < 47; ++y)
        for (int32_t x = 3; x < 97; ++x) {
            const Coord place = ground.grid.centreOf(x, y);
            if (std::fabs(place.x - 500080) < 3) continue;  // the terrace's edge lies somewhere between the points
            ASSERT_NEAR(ground.at(x, y), groundAt(place.x, place.y), 0.8) << x << " " << y;
        }
}

struct UncertainPoint : SolutionPointRow {
    double error = NAN;
    // The fields of the base go first, so that a row is still written as a full solution point.
    // The table must have the field StdZ before records of this type are opened on it.
    void fields(auto& a) {
        SolutionPointRow::fields(a);
        a("StdZ", error);
    }
};

// Two photos that a drone took almost from one place while it turned are all that shows the eastern edge. Heights there
// are 7 m off, and so are some elsewhere.
TEST_F(SurfaceTest, HeightsCountAsFarAsTheyAreExact) {
    const Ref<ITable> table = tableOf({});
    addField(table.get(), {.name = "StdZ", .type = FieldType::real});
    Records<UncertainPoint> rows(table.get());
    TableChange all(rows);
    std::mt19937 random(7);
    // The point is a copy, as its height is changed below. Ids begin at 11, behind those that
    // tableOf() has used.
    for (int32_t id = 10; WKSPointZ p : pointsOn(planeAt, 4000)) {
        UncertainPoint row;
        row.point = ++id;
        row.residual = 0.1;
        row.error = p.x > 500080 || id % 20 == 0 ? 7 : 0.05;
        double luck = -6;  // normally distributed
        // Twelve numbers between 0 and 1 have a mean of 6 and a variance of 1 in sum. Unlike those
        // of std::normal_distribution, these values are the same with any standard library.
        for (int i = 0; i < 12; ++i) luck += static_cast<double>(random()) / 4294967296.0;
        p.z += luck * row.error;
        row.place = p;
        rows.insert(row);
    }
    all.commit();
    for (const bool isTerrain : {true, false}) {
        SurfaceToMake terms = wanted(isTerrain ? "ground.tif" : "surface.tif", table.get());
        terms.interpolation = "";
        terms.isTerrain = isTerrain;
        const Read surface = read(interpolateSurface(job, terms));
        EXPECT_EQ(surface.grid.columns, 100);
        for (int32_t y = 1; y < 49; ++y)
            for (int32_t x = 1; x < 99; ++x) {
                const Coord place = surface.grid.centreOf(x, y);
                // Good points alone hold the west to 0.4 m. From 75 m on, the uncertain edge at 80
                // has its influence and 4 m are allowed, still less than the error of 7 m that a
                // single point has there.
                ASSERT_NEAR(surface.at(x, y), planeAt(place.x, place.y), x < 75 ? 0.4 : 4) << x << " " << y;
            }
    }
}

// Waves would show on a map. Kerbs stay, and so do hills between points that are far apart.
TEST(GroundBelow, KeepsShapesAndNotTheErrorsOfPoints) {
    std::mt19937 random(7);
    std::normal_distribution<> luck;
    const auto some = [&] { return 60 * static_cast<double>(random()) / 4294967296.0; };
    for (const double spacing : {1, 1000}) {
        std::vector<WKSPointZ> points;
        std::vector<double> heights;  // of the true ground
        for (int i = 0; i < 3600; ++i) {
            const double x = some(), y = some();
            // With points about 1 m apart, the ground is flat but for a kerb of 0.3 m at x = 30.
            // With a spacing of 1000, it has hills of up to 30 m.
            heights.push_back(spacing > 1 ? 30 * std::sin(x / 8) * std::cos(y / 6) : x > 30 ? 0.3 : 0);
            points.push_back({x * spacing, y * spacing, heights.back() + 0.13 * luck(random)});
        }
        const std::vector<double> errors(points.size(), 0.13);
        const std::vector<double> found = groundBelow(points, errors);
        std::vector<double> off;
        for (size_t i = 0; i < points.size(); ++i) off.push_back(std::fabs(found[i] - heights[i]));
        std::ranges::sort(off);
        // Half of the raw heights are off by more than 0.088 m, so a median below 0.03 needs real
        // smoothing. The limit of 0.15 for 98 in 100 is half a kerb, so the smoothing must not
        // blur the kerb widely.
        EXPECT_LT(off[off.size() / 2], spacing > 1 ? 0.2 : 0.03) << spacing;
        EXPECT_LT(off[off.size() * 98 / 100], spacing > 1 ? 1 : 0.15) << spacing;
    }
}

// On a slope, the upper eaves lie close to the ground. Roofs have few points, so that gaps between them are wide.
TEST(GroundBelow, DoesNotClimbOntoRoofsOnASlope) {
    std::mt19937 random(7);
    const auto some = [&](double most) { return most * static_cast<double>(random()) / 4294967296.0; };
    constexpr double slope = 0.36;
    std::vector<WKSPointZ> points;
    std::vector<double> heights;  // of the true ground
    std::vector<size_t> roofs;
    while (points.size() < 10000) {
        // Houses stand around multiples of 24 m in x and 22 m in y, 12 by 16 m large. The inner
        // value is the distance from the nearest wall, positive inside and negative outside.
        const double x = some(120), y = some(110), east = std::remainder(x, 24), ground = slope * x,
                     inner = std::min(6 - std::fabs(east), 8 - std::fabs(std::remainder(y, 22)));
        // Keeps only one in five points of a roof.
        if (inner > 0 && some(1) > 0.2) continue;
        // The roof is level with respect to the slope, starting 2.8 m above the ground at the
        // middle of the house. On the upper side the ground has risen by 0.36 * 6 = 2.16 m, so the
        // eaves there are only 0.64 m above it; on the lower side they are 4.96 m above.
        const double roof = slope * (x - east) + 2.8 + 0.45 * inner;
        // Notes the index that the point is about to get, so this must stay before it is added.
        // Points within 1 m of a wall are left out, as they may lie close to the ground.
        if (inner > 1) roofs.push_back(points.size());
        points.push_back({x, y, (inner > 0 ? std::max(roof, ground) : ground) + some(0.1)});
        heights.push_back(ground);
    }
    const std::vector<double> found = groundBelow(points);
    const auto isLifted = [&](size_t i) { return found[i] > heights[i] + 1; };
    EXPECT_LT(std::ranges::count_if(roofs, isLifted), std::ssize(roofs) / 20);
}

// Walls hold up the terraces of a vineyard. Beside each, some points lie far above others.
TEST(GroundBelow, FollowsNarrowTerracesUpToTheirWalls) {
    std::mt19937 random(7);
    const auto some = [&](double most) { return most * static_cast<double>(random()) / 4294967296.0; };
    std::vector<WKSPointZ> points;
    for (int i = 0; i < 5000; ++i) {
        const double x = some(70), y = some(60);
        // Terraces are 5 m wide, their walls 1.5 m high and bent by up to 4 m along y, and their
        // floors rise gently.
        points.push_back({x, y, 1.5 * std::floor((x + 4 * std::sin(y / 17)) / 5) + 0.15 * x + some(0.1)});
    }
    const std::vector<double> ground = groundBelow(points);
    int low = 0;
    // Counts points that were cut off, which are those with the ground found more than 1 m below
    // them. A wall is 1.5 m high, so a point taken for something standing on the lower terrace is
    // counted.
    for (size_t i = 0; i < points.size(); ++i) low += ground[i] < points[i].z - 1;
    EXPECT_LT(low, std::ssize(points) / 20);
}

// Long, thin triangles lie along the straight edges of an area.
TEST(GroundBelow, FollowsMountainsUpToStraightEdges) {
    std::mt19937 random(7);
    const auto some = [&](double most) { return most * static_cast<double>(random()) / 4294967296.0; };
    std::vector<WKSPointZ> points;
    for (int i = 0; i < 3000; ++i) {
        // Turns the rectangle by about 11 degrees, so that its straight edges run along neither
        // axis. Points near them are compared like all others.
        const double along = some(4000), across = some(2500), x = along - 0.2 * across, y = across + 0.2 * along;
        points.push_back({x, y, 300 * std::sin(x / 300) * std::cos(y / 250)});
    }
    const std::vector<double> ground = groundBelow(points);
    for (size_t i = 0; i < points.size(); ++i)
        ASSERT_NEAR(ground[i], points[i].z, 10) << points[i].x << " " << points[i].y;
}

// Hills beside a plain are as rough as their surroundings, and stay.
TEST(AgreeingPoints, StayInHillsBesideAPlain) {
    std::vector<SeenPoint> points;
    int32_t count = 0;
    for (int32_t row = 0; row < 60; ++row)
        for (int32_t column = 0; column < 120; ++column) {
            // The remainders shift the points by up to 4 m in x and 6 m in y, so that they form no
            // exact grid. Columns below 60 still end at 594, which lets the loop below tell the
            // halves by x < 600.
            const double x = column * 10 + row * 7 % 5, y = row * 10 + column * 3 % 7;
            const double hill = column < 60 ? 0 : 60 * std::sin(x / 70) * std::cos(y / 50);
            // The count goes on only in the plain, as the left side is decided first. Its 3600
            // points thus give 3600 / 13 = 276 wrong ones.
            const bool isWrong = column < 60 && ++count % 13 == 0;
            // Wrong points are seen by two photos, and so are all from column 40 on. The hills
            // have no third photo to vouch for them and must stay because of their surroundings.
            points.push_back(
                {{x, y, 100 + hill + (isWrong ? 8 : 0) + count % 5 * 0.02}, column < 40 && !isWrong ? 3 : 2});
        }
    int32_t plain = 0, hills = 0;
    for (const SeenPoint& point : agreeingPoints(points)) ++(point.place.x < 600 ? plain : hills);
    EXPECT_LT(plain, 60 * 60 - 250);  // 276 are wrong
    EXPECT_GT(hills, 60 * 60 - 40);
}

// Clouds that don't fit into the memory are summed up in parts, and columns come in groups.
TEST(CellMeans, ComeFromLeftToRightWhateverGoesToFiles) {
    struct Sum {
        double x = 0, y = 0, z = 0;
        int count = 0;
    };
    constexpr double west = 500000, south = 5000000, cell = 0.5;
    std::map<std::pair<int, int>, Sum> sums;
    CellMeans means({west, south, west + 1000, south + 20}, cell, cell, 1000, CellMeans::goesToFiles);
    std::mt19937 random(7);
    const auto some = [&] { return static_cast<double>(random()) / 4294967296.0; };
    for (int i = 0; i < 300000;
         ++i) {  // most points lie near the left end, so that their group is full again and again
        // Three points in four fall into the first metre, which is only 2 columns of 40 cells,
        // while the others spread over all 2000 columns.
        const double x = i % 4 ? some() : 1000 * some(), y = 20 * some(), z = some();
        means.add({west + x, south + y, z});
        Sum& sum = sums[{static_cast<int>(x / cell), static_cast<int>(y / cell)}];
        sum.x += x;
        sum.y += y;
        sum.z += z;
        ++sum.count;
    }
    // Lies to the left of all means, so that the first one passes the check of the order too.
    Coord last{0, 0};
    means.take([&](const WKSPointZ& mean) {
        ASSERT_TRUE(mean.x > last.x || (mean.x == last.x && mean.y > last.y));
        last = {mean.x, mean.y};
        // A mean lies in the cell of its points, so its place leads back to their sum. Taking the
        // sum out makes a second mean of the same cell fail, and sums left at the end are cells
        // that never came.
        const auto own =
            sums.extract({static_cast<int>((mean.x - west) / cell), static_cast<int>((mean.y - south) / cell)});
        ASSERT_FALSE(own.empty());
        const Sum& sum = own.mapped();
        ASSERT_NEAR(mean.x, west + sum.x / sum.count, 1e-6);
        ASSERT_NEAR(mean.y, south + sum.y / sum.count, 1e-6);
        ASSERT_NEAR(mean.z, sum.z / sum.count, 1e-9);
    });
    EXPECT_TRUE(sums.empty());
}

TEST_F(SurfaceTest, InverseDistancesAreThoseOfGdal) {
    const auto hills = [](double x, double y) { return 50 + 9 * std::sin(x / 7) + 5 * std::cos(y / 11); };
    const std::vector<WKSPointZ> points = pointsOn(hills, 3000);
    const Ref<ITable> table = tableOf(points);
    SurfaceToMake terms = wanted("idw.tif", table.get());
    terms.interpolation = "idw";
    const Ref<IDataset> made = interpolateSurface(job, terms);
    EXPECT_TRUE(fileBehind(made)->info()->bands[0].noData);  // holes are seen by all
    const Read own = read(made);
    std::vector<double> x, y, z, theirs(100 * 50);  // GDAL computes in single precision, and gets small numbers
    for (const WKSPointZ& p : points) {
        x.push_back(p.x - 500000);
        y.push_back(p.y - 5000000);
        z.push_back(p.z);
    }
    GDALGridInverseDistanceToAPowerOptions options{};
    // GDAL looks at this size before it reads the options. The radii and the limits of points stay
    // 0, which means that all points count for each cell, as the surface is expected to do.
    options.nSizeOfStructure = sizeof options;
    options.dfPower = 2;
    // The y range is given from 100 down to 0, so that GDAL's first row is the northern one, as in
    // the surface, and both can be compared index by index. A hole would fail, as NaN is near
    // nothing.
    ASSERT_EQ(GDALGridCreate(GGA_InverseDistanceToAPower, &options, static_cast<GUInt32>(x.size()), x.data(), y.data(),
                             z.data(), 0, 100, 100, 0, 100, 50, GDT_Float64, theirs.data(), nullptr, nullptr),
              CE_None);
    for (size_t i = 0; i < theirs.size(); ++i) ASSERT_NEAR(own.heights[i], theirs[i], 0.01) << i;
}

TEST_F(SurfaceTest, AFillThatLiesTooLowJoinsWithoutAStep) {
    const GridGeometry grid{499900, 5000200, 1, 1, 300, 300};
    const OwnedPlane low(300, 300, PT_F32);
    low.plane().mask.fill(0, low.plane().size(), true);
    for (int32_t y = 0; y < 300; ++y)
        for (int32_t x = 0; x < 300; ++x) {
            const Coord place = grid.centreOf(x, y);
            // With the scale of 0.1 and the offset of 50 that are written beside it, a stored
            // value shows as the plane less 61 plus 50, so the fill lies 11 m too low.
            low.plane().as<float>().at(x, y) = static_cast<float>((planeAt(place.x, place.y) - 61) * 10);
        }
    {
        // The writer ends with its block, before the file is opened again as the fill.
        RasterWriter writer(path("fill.tif"), formatNamed("TIFF"),
                            {.columns = 300,
                             .rows = 300,
                             .type = PT_F32,
                             .transform = transformOf(grid),
                             .reference = map(),
                             .descriptions = {{}, {.scale = 0.1, .offset = 50}}});
        writer.write(0, 0, {&low.plane(), 1});
        writer.finish();
    }

    const auto points = tableOf(pointsOn(planeAt, 500));
    SurfaceToMake terms = wanted("filled.tif", points.get());
    const Ref<IUnknown> fill = openDataset(path("fill.tif"));
    terms.fill = fill.get();
    terms.filter = 10;  // a mean, which leaves a plane as it is
    const Read filled = read(interpolateSurface(job, terms));
    // The fill reaches 100 m beyond the points on all sides, but the surface takes only 50 m of
    // it, half the width that the points cover. There the heights come from the fill alone and
    // must have been raised by the 11 m.
    EXPECT_EQ(filled.grid, (GridGeometry{499950, 5000150, 1, 2, 200, 100}));
    for (int32_t y = 1; y < 99; ++y)
        for (int32_t x = 1; x < 199; ++x) {
            const Coord place = filled.grid.centreOf(x, y);
            ASSERT_NEAR(filled.at(x, y), planeAt(place.x, place.y), 0.05) << x << " " << y;
        }

    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    // Cancelled before the run begins. The listing below shows that such a run leaves neither a
    // result nor a temporary file behind.
    check(cancel->Cancel());
    terms.name = path("cancelled.tif");
    try {
        interpolateSurface(Job({}, newPropertySet(), cancel.get()), terms);
        FAIL();
    } catch (const Failure& failure) {
        EXPECT_EQ(failure.code(), E_ABORT);
    }
    EXPECT_EQ(listing(), (std::set<std::string>{"fill.tif", "filled.tif"}));
}

// The same camera at the same place, but with position, mean ground height and map in feet, so 300
// m become about 984.
Ref<IFrameXform5> cameraInFeet(int image) {
    constexpr double foot = 0.3048;
    const TestBlock::Camera own = TestBlock::cameraOf(image);
    const Ref<IFrameXform5> camera = testCamera(image);
    check(camera->putref_SensorPosition(
        newPoint({own.centre[0] / foot, own.centre[1] / foot}, own.centre[2] / foot).get()));
    check(camera->put_AverageZ(TestBlock::level / foot));
    check(camera->putref_SpatialReference(
        newReference(SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs")).get()));
    return camera;
}

// The fill's heights are in the unit that its own reference tells, or else in that of its map. Photos have heights in
// the unit of their cameras on any map. Their surface tells it, or else is in metres.
TEST_F(SurfaceTest, AFillIsAsSteepOnAMapInFeetWhateverItsUnit) {
    constexpr double foot = 0.3048;
    const SpatialReference feet = SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs");
    const GridGeometry grid{499900, 5000200, 1, 1, 300, 300};
    const struct {
        std::string name;
        SpatialReference told;
        double unit;
        CameraOfImage cameraOf = nullptr;
        int heights = 0;  // the vertical reference of the points
        // The defaults fit cases without photos: the points name no vertical reference and the
        // surface tells feet, the unit of the map.
        double surface = foot;
    } cases[]{{"untold", feet, 1},
              {"told", feet.withVertical(5703), foot},
              {"nowhere", {}, 1},
              {"photos", feet.withVertical(5703), 1, testCamera, 0, 1},
              {"photosInFeet", feet, 1, cameraInFeet},
              {"photosInFeetOverMetres", feet.withVertical(5703), foot, cameraInFeet, 5703, 1}};
    for (const auto& [name, told, unit, cameraOf, heights, surface] : cases) {
        SCOPED_TRACE(name);
        const OwnedPlane model(300, 300, PT_F32);
        model.plane().mask.fill(0, model.plane().size(), true);
        for (int32_t y = 0; y < 300; ++y)
            for (int32_t x = 0; x < 300; ++x) {
                const Coord place = grid.centreOf(x, y);
                // The fill is 30 units too low in the unit of the points, then converted to the
                // unit in which its file has them. Told as metres, 100 feet are stored as 30.48.
                model.plane().as<float>().at(x, y) = static_cast<float>((planeAt(place.x, place.y) - 30) * unit);
            }
        RasterWriter writer(
            path(name + ".tif"), formatNamed("TIFF"),
            {.columns = 300, .rows = 300, .type = PT_F32, .transform = transformOf(grid), .reference = told});
        writer.write(0, 0, {&model.plane(), 1});
        writer.finish();
        Ref<IWorkspace> home = newWorkspace(Database::inMemory()).query<IWorkspace>();
        const SpatialReference map = feet.withVertical(heights);
        if (cameraOf) {
            std::filesystem::create_directories(path(name));
            const CatalogImages images(writeTestCatalog(path(name), 1, cameraOf, map).get());
            // The points go into the workspace of the catalog, where the surface can find the
            // photos that belong to them.
            check(images.catalog().query<IDataset>()->get_Workspace(home.out()));
        }
        const auto points =
            createRegistrationTable(RegistrationTable::solutionPoints, home.get(), "Points", newReference(map).get());
        SolutionPointTable rows(points.get());
        int32_t id = 0;
        for (const WKSPointZ& p : pointsOn(planeAt, 500)) rows.insert({.point = ++id, .place = p, .residual = 0.1});
        SurfaceToMake terms = wanted(name + "Filled.tif", points.get());
        const Ref<IUnknown> fill = openDataset(path(name + ".tif"));
        terms.fill = fill.get();
        const Read filled = read(interpolateSurface(job, terms));
        const Coord corner = filled.grid.centreOf(1, 1);
        // This cell lies almost 50 units outside the points, so its height hangs on the slope of
        // the fill. A unit mistaken by the factor 3.28 would miss by many times the 0.1 allowed.
        // Points with a vertical reference in metres give a surface in metres.
        EXPECT_NEAR(filled.at(1, 1), planeAt(corner.x, corner.y) * (heights ? foot : 1), 0.1);
        const Ref<IUnknown> written = openDataset(path(name + "Filled.tif"));
        EXPECT_NEAR(metresPerHeight(shownPixels(Variant(written)).shape().reference), surface, 1e-9);
    }
}

// Photos show 25 m more than the points cover, or more than half the width of a small surface. The ridge in the middle goes
// on, although only the low corners are outermost points. An elevation model that ends in the middle gives the heights in
// the west.
TEST_F(SurfaceTest, GoesOnAsFarAsPhotosShowGround) {
    const Coord middle{TestBlock::east - 76, TestBlock::north - 112};  // below the first photo
    const auto heightAt = [&](double x) { return TestBlock::level - 0.3 * std::fabs(x - middle.x); };
    const CatalogImages images(writeTestCatalog(path(""), 1).get());
    Ref<IWorkspace> home;
    check(images.catalog().query<IDataset>()->get_Workspace(home.out()));
    const OwnedPlane west(100, 200, PT_F32);
    west.plane().mask.fill(0, west.plane().size(), true);
    const GridGeometry westGrid{middle.x - 100, middle.y + 100, 1, 1, 100, 200};
    for (int32_t y = 0; y < 200; ++y)
        for (int32_t x = 0; x < 100; ++x)
            west.plane().as<float>().at(x, y) = static_cast<float>(heightAt(westGrid.centreOf(x, y).x));
    const Ref<IUnknown> fill = writeTestMap(path("west.tif"), westGrid, west.plane());

    const Job extending({}, newPropertySet(), nullptr);
    setProperty(extending.parameters.get(), "ExtendToImages", true);
    for (const double half : {40, 10}) {
        SCOPED_TRACE(half);
        const auto points =
            newTestTable(RegistrationTable::solutionPoints, half > 20 ? "Many" : "Few", home.query<IUnknown>());
        SolutionPointTable rows(points.get());
        TableChange all(rows);
        for (int32_t id = 0; id < 41 * 41; ++id) {
            const double east = (id % 41 - 20) / 20.0, north = (id / 41 - 20) / 20.0, x = middle.x + east * half;
            // Rows bend inward by 1 % in the middle and not at all at their ends. On the northern
            // and southern side only the corners are thus outermost, and with a half width of 40
            // they lie 12 m below the ridge.
            const WKSPointZ place{x, middle.y + north * half * (0.99 + 0.01 * east * east), heightAt(x)};
            rows.insert({.point = id + 1, .place = place, .residual = 0.1});
        }
        all.commit();
        for (const bool isFilled : {false, true}) {
            SurfaceToMake terms = wanted(numberText(half) + (isFilled ? "filled.tif" : "alone.tif"), points.get());
            terms.cellHeight = 1;
            terms.interpolation = "";
            if (isFilled) terms.fill = fill.get();
            const Read surface = read(interpolateSurface(extending, terms));
            const Box2 extent = surface.grid.extent();
            // Four times the half width means that half the points' width is added on each side:
            // 160 or 40 m in all. The large surface without a fill ends sooner.
            EXPECT_NEAR(extent.width(), isFilled || half < 20 ? 4 * half : 145, 10);
            for (int32_t y = 0; y < surface.grid.rows; ++y)
                for (int32_t x = 0; x < surface.grid.columns; ++x) {
                    const Coord place = surface.grid.centreOf(x, y);
                    const bool isShown = std::fabs(place.x - middle.x) < 60 && std::fabs(place.y - middle.y) < 44;
                    if (isFilled && !isShown) continue;
                    // Outside the points, heights stay those of the nearest edge. Only in the west
                    // of a filled surface does the slope go on, as the model has heights there, so
                    // that side has no limit.
                    const double nearest = std::clamp(place.x, isFilled ? -INFINITY : middle.x - half, middle.x + half);
                    ASSERT_NEAR(surface.at(x, y), heightAt(nearest), 2) << x << " " << y;
                }
        }
        // The plain job lacks the parameter ExtendToImages, so the surface ends with its points,
        // at 80 or 20 columns.
        EXPECT_EQ(read(interpolateSurface(job, wanted(numberText(half) + "ending.tif", points.get()))).grid.columns,
                  2 * half);
    }
}

// Heights that nobody measured would hide those of a neighbour's surface.
TEST_F(SurfaceTest, EndsBesideASlantingRowOfPhotos) {
    constexpr double step = 32;  // between photos, to the north and east
    const CatalogImages images(writeTestCatalog(path(""), 8, [](int image) {
                                   return movedCamera(image, {step * image, 0}, {});
                               }).get());
    Ref<IWorkspace> home;
    check(images.catalog().query<IDataset>()->get_Workspace(home.out()));
    const auto points = newTestTable(RegistrationTable::solutionPoints, "Row", home.query<IUnknown>());
    SolutionPointTable rows(points.get());
    int32_t id = 0;
    for (const CatalogImage& image : images) {
        const Coord middle = extentOf(image.footprint).centre();
        for (const double side : {-10, 10})
            rows.insert({.point = ++id, .place = {middle.x + side, middle.y - side, 300}, .residual = 0.1});
    }
    const Job extending({}, newPropertySet(), nullptr);
    setProperty(extending.parameters.get(), "ExtendToImages", true);
    for (const char* method : {"", "NATURAL_NEIGHBOR", "IDW"}) {
        SCOPED_TRACE(method);
        SurfaceToMake terms = wanted(std::string("row") + method + ".tif", points.get());
        terms.interpolation = method;
        const Read surface = read(interpolateSurface(extending, terms));
        const int32_t right = surface.grid.columns - 1, low = surface.grid.rows - 1;
        // The row runs from the south-west to the north-east, so no photo shows the other two
        // corners of the surface.
        EXPECT_TRUE(std::isnan(surface.at(0, 0)) && std::isnan(surface.at(right, low)));
        for (int32_t y = 0; y <= low; ++y)
            for (int32_t x = 0; x <= right; ++x) {
                const auto isShownBy = [&](const CatalogImage& image) {
                    return containsPoint(image.footprint, surface.grid.centreOf(x, y));
                };
                // Cells outside all footprints may be empty or not. Those inside one must have the
                // height that all the points share.
                if (std::ranges::none_of(images, isShownBy)) continue;
                ASSERT_NEAR(surface.at(x, y), 300, 0.01) << x << " " << y;
            }
    }

    // Over a deep valley, photos show far more than over their level footprints.
    const Coord first = extentOf((*images.begin()).footprint).centre();
    // At a height of 20 instead of 300 the ground is much further from the camera, so the same
    // photo covers more of it, and a place 100 m south of its middle has to get a height.
    rows.insert({.point = ++id, .place = {first.x, first.y, 20}, .residual = 0.1});
    const Read valley = read(interpolateSurface(extending, wanted("valley.tif", points.get())));
    const Coord cell = valley.grid.cellsAt({first.x, first.y - 100});
    EXPECT_FALSE(std::isnan(valley.at(static_cast<int32_t>(cell.x), static_cast<int32_t>(cell.y))));
}

// The rows with the id -1 are the centres. Those that tableOf() adds have other ids and must not
// count, and neither must the row with NaN.
TEST_F(SurfaceTest, OffsetsComeFromTheCentreOfAllPoints) {
    const auto table = tableOf({});
    SolutionPointTable rows(table.get());
    for (const double z : {100.0, 102.0, double(NAN)})
        rows.insert({.point = -1, .place = {1, 2, z}, .residual = z / 100});
    double offset = 5, residual = 0;
    EXPECT_EQ(computeZOffset(table.get(), -9999, &offset, &residual), S_OK);
    // For a height of -9999 the offset is left as the caller had it, while the residual is still
    // told.
    EXPECT_EQ(offset, 5);
    EXPECT_EQ(residual, 1.02);
    EXPECT_EQ(computeZOffset(table.get(), 90, &offset, nullptr), S_OK);
    // The mean of 100 and 102 is 101, which lies 11 above the given 90. The residual may be left
    // out with a null pointer.
    EXPECT_EQ(offset, 11);
}

}  // namespace
}  // namespace vexa
