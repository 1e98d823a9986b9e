#include "operation/distance/wrap_seam.h"
#include "operation/operation_case.h"
#include "platform/raster_store/raster_writer.h"

#include <vexa/table.h>

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

// A row of cells of a metre with the sources 1, 2 and 3, of which a table knows more.
class SourceTable : public testing::Test {
protected:
    SourceTable() {
        const OwnedPlane cells(30, 1, PT_U8);
        cells.plane().valid.clearAll();
        for (const auto& [column, value] : {std::pair{2, 1}, {10, 2}, {20, 3}}) {
            static_cast<uint8_t*>(cells.plane().pixels)[column] = static_cast<uint8_t>(value);
            cells.plane().valid.set(static_cast<size_t>(column));
        }
        NewRaster shape{.columns = 30, .rows = 1, .type = PT_U8};
        shape.transform = {0, 1, 0, 1, 0, -1};
        RasterWriter writer(path, *formatOfPath(path), shape);
        writer.write(0, 0, {&cells.plane(), 1});
        writer.finish()->setTable(1, {{"Value", std::vector<int64_t>{1, 2, 3}},
                                      {"Zone", std::vector<int64_t>{10, 20, 300}},
                                      {"Kind", std::vector<std::string>{"well", "spring", "well"}},
                                      {"Reach", std::vector<double>{4, 3, 1000}}});
    }
    ScratchFileHelper scratch;
    const std::string path = scratch.makeFolder("sources_") + "/sources.tif";
};

TEST_F(SourceTable, filters_choose_sources) {
    const Raster found =
        runOperation(classes::DistanceOperation, {{"Source", path}, {"Source.QueryFilter", "Kind = 'well'"}},
                     {"Allocation"})["Allocation"];
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(found.at(x, 0), x <= 11 ? 1 : 3) << x;
}

TEST_F(SourceTable, sources_are_known_by_any_field) {
    const auto field = create<IFieldEdit>(classes::Field);
    check(field->put_Name(Bstr("Zone")));
    for (const Variant& zone : {Variant("zone"), Variant(Ref<IUnknown>(field.get()))}) {
        const Raster nearest = runOperation(classes::DistanceOperation, {{"Source", path}, {"ValueField", zone}},
                                            {"Allocation"})["Allocation"];
        for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(nearest.at(x, 0), x <= 6 ? 10 : x <= 15 ? 20 : 300) << x;
    }

    // What they impose is found by that field, too.
    const Variant cost = object(Raster{30, 1, std::vector<double>(30, 1)}, PT_F32);
    const Raster cheapest = runOperation(
        classes::ZhaoDistanceOperation,
        {{"Source", path}, {"Cost", cost}, {"ValueField", "Zone"}, {"SourceCharacteristics", "Capacity=Reach"}},
        {"Allocation"})["Allocation"];
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(cheapest.at(x, 0), x <= 6 ? 10 : x <= 13 ? 20 : 300) << x;
}

TEST_F(SourceTable, is_asked_by_all_operations) {
    const Variant east = object(Raster{30, 1, std::vector<double>(30, 1)}, PT_U8);
    const std::string basins = scratch.makeFolder("basins_") + "/basins.tif";
    runOperation(classes::WatershedOperation,
                 {{"Direction", east}, {"Sink", path}, {"ValueField", "Zone"}, {"Watershed", basins}}, {});
    const Raster basin = read(basins);
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(basin.at(x, 0), x <= 2 ? 10 : x <= 10 ? 20 : x <= 20 ? 300 : none) << x;
    const auto histogram = RasterSource::open(basins)->histogram(1);
    ASSERT_TRUE(histogram && histogram->counts.size() == 291);
    EXPECT_EQ(histogram->minimum, 9.5);
    EXPECT_EQ((std::array{histogram->counts[0], histogram->counts[10], histogram->counts[290]}),
              (std::array<uint64_t, 3>{3, 8, 10}));

    const std::string wells = "Kind = 'well'";
    const Raster distance = runOperation(
        classes::FlowDistanceOperation,
        {{"Direction", east}, {"Surface", east}, {"Sink", path}, {"QueryFilter", wells}, {"Type", "HORIZONTAL"}},
        {"Distance"})["Distance"];
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(distance.at(x, 0), x <= 2 ? 2 - x : x <= 20 ? 20 - x : none) << x;

    const Raster nibbled = runOperation(
        classes::NibbleOperation,
        {{"Raster", path}, {"Mask", path}, {"Raster.QueryFilter", wells}, {"NibbleNoData", true}, {"UseNoData", false}},
        {"Nibble"})["Nibble"];
    for (int32_t x = 0; x < 30; ++x) EXPECT_EQ(nibbled.at(x, 0), x == 10 ? none : x <= 11 ? 1 : 3) << x;
}

TEST(AccumulatedDistance, CellsAreAsWideAndHighAsTheyAre) {
    Raster start{61, 21, std::vector<double>(61 * 21, none)};
    start.at(30, 10) = 1;
    const Variant cost = object(Raster{61, 21, std::vector<double>(61 * 21, 2)}, PT_F32, 10, 30);
    auto results =
        runOperation(classes::ZhaoDistanceOperation, {{"Source", object(start, PT_U8, 10, 30)}, {"Cost", cost}},
                     {"Distance", "GlobalDirection"});
    for (int32_t y = 0; y < 21; ++y)
        for (int32_t x = 0; x < 61; ++x)
            ASSERT_NEAR(results["Distance"].at(x, y), 2 * std::hypot(10 * (x - 30), 30 * (y - 10)), 32);
    EXPECT_EQ(results["GlobalDirection"].at(27, 9), 135);
}

TEST(AccumulatedDistance, NarrowBlocksAndSourcesWithoutAValueLoseNothing) {
    Raster sources{23, 17, std::vector<double>(23 * 17, none)}, values = sources;
    sources.at(3, 3) = sources.at(11, 9) = sources.at(20, 15) = 1;
    values.at(3, 3) = 30, values.at(20, 15) = 200;  // the one in between has none
    const Arguments arguments{{"Source", object(sources, PT_U8)},
                              {"Value", object(values, PT_U8)},
                              {"Cost", object(Raster{23, 17, std::vector<double>(23 * 17, 1)}, PT_F32)}};
    auto whole = runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance", "Allocation"});
    EXPECT_NEAR(whole["Distance"].at(11, 9), 10, 0.5);
    EXPECT_EQ(whole["Allocation"].at(11, 9), 30);
    for (const Cut& cut : {Cut{1}, Cut{5, 4}})
        EXPECT_EQ(runOperation(classes::ZhaoDistanceOperation, arguments, {"Distance"}, cut)["Distance"],
                  whole["Distance"])
            << cut.block;
}

TEST(AccumulatedDistance, AnEmptyColumnWhereTheWorldClosesIsNoWall) {
    const GridGeometry grid{0, 90, 2, 2, 180, 90};
    const auto reference = SpatialReference::fromCode(4326);
    Raster start{180, 90, std::vector<double>(16200, none)}, even{180, 90, std::vector<double>(16200, 3)};
    start.at(2, 40) = 1;
    const auto distance = [&](const Raster& cost) {
        return runOperation(classes::ZhaoDistanceOperation,
                            {{"Source", object(start, PT_U8, grid, reference)},
                             {"Cost", object(cost, PT_F32, grid, reference)},
                             {"DistanceMethod", "GEODESIC"}},
                            {"Distance"})["Distance"];
    };
    const Raster whole = distance(even);
    for (const int32_t column : {0, 179}) {
        Raster torn = even;
        for (int32_t y = 0; y < 90; ++y) torn.at(column, y) = none;
        EXPECT_EQ(distance(torn), whole) << column;
    }
}

TEST(WrapSeam, LiesBetweenTheNearestColumns) {
    const auto columns = [](double first, double second) {
        OwnedPlane plane(2, 1, PT_F64);
        const PlaneView<double> cells = plane.plane().as<double>();
        cells.at(0, 0) = first, cells.at(1, 0) = second;
        for (size_t i = 0; i < 2; ++i) cells.valid.put(i, cells.pixels[i] != none);
        return plane;
    };
    const struct {
        double west[2], east[2], gap;
        bool directions;
        double first, last;
    } cases[] = {{{none, 40}, {0, 10}, 0, false, 25, 10},
                 {{30, 0}, {20, none}, 2, false, 30, 22.5},
                 {{none, 40}, {0, none}, 0, false, 80.0 / 3, 40.0 / 3},
                 {{none, 20}, {0, 350}, 0, true, 5, 350},
                 {{none, none}, {0, 350}, 0, true, none, 350}};
    for (const auto& c : cases) {
        const OwnedPlane west = columns(c.west[0], c.west[1]), east = columns(c.east[0], c.east[1]);
        const WrapSeam seam(west.plane().as<double>(), east.plane().as<double>(), c.gap, c.directions);
        const OwnedPlane row(6, 1, PT_F64);
        const PlaneView<double> cells = row.plane().as<double>();
        cells.at(0, 0) = c.west[0], cells.at(5, 0) = c.east[1];
        for (size_t i = 0; i < 6; ++i) cells.valid.put(i, cells.pixels[i] != none);
        seam.fill({0, 7, 6, 1}, {0, 7, 6, 1}, cells);
        EXPECT_NEAR(cells.isValid(0, 0) ? cells.at(0, 0) : none, c.first, 1e-12);
        EXPECT_NEAR(cells.at(5, 0), c.last, 1e-12);
    }
}

}  // namespace
}  // namespace vexa
