// Every object that a function finds becomes one row with the attributes of its image, however many workers share the
// tiles.
#include <vexa/double_rect.h>
#include <vexa/xforms.h>

#include "command/raster_sources.h"
#include "learning/classify/test_images.h"
#include "learning/tile_frame.h"
#include "platform/com/class_entry.h"
#include "platform/core/persisted.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/raster_grid.h"

#include <atomic>
#include <functional>

namespace vexa {

// Defined in host_function_test.cpp and declared here by hand, so both signatures must change
// together. The function that `use` receives lives on the stack of that call and is gone when it
// returns.
void withFunctionOfHost(IFields* fields, void (*use)(ITableFunction* function, void* data), void* data);

namespace {

// Adds nothing to the fixture; the own type gives these tests a suite name of their own.
class RowsFromImages : public ImagesToSearch {};

// Used for the fields that the function announces and, with the reference replaced by the
// raster's, for the record sets that Classify fills.
TableSchema schemaOfSpots() {
    TableSchema schema;
    schema.fields = {{"Brightness", FieldType::integer}};
    schema.shape = ShapeKind::point;
    schema.reference = SpatialReference::fromCode(32633);
    return schema;
}

// Finds the pixels that are brighter than the background.
class BrightSpots final : public Object<BrightSpots, ITableFunction, Persisted<BrightSpots>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000005B0"};
    static constexpr auto className = "BrightSpots";
    static constexpr Versions versions{1};
    struct State {
        // The comparison is strict: with 100, a pixel of 100 is background and one of 101 is a
        // spot.
        int32_t above = 100;
        void fields(auto& a) { a("Above", above); }
    };
    State state;
    // Calls after the first `sane` ones return something other than rows.
    static inline std::atomic<int> calls = 0, sane = INT32_MAX;

    HRESULT get_OutputFields(IFields** fields) override { return give(fields, newFields(schemaOfSpots())); }
    HRESULT get_Properties(IPropertySet** properties) override { return give(properties, Ref<IPropertySet>()); }
    // Reads the tile that `where` gives in columns and rows of the raster's current grid, and
    // turns each pixel above the threshold into a point at the centre of its cell.
    HRESULT Classify(IRect* where, IRaster* raster, IUnknown** rows) override {
        return guarded([&] {
            double left = 0, top = 0, right = 0, bottom = 0;
            check(queryAs<IRect2>(where)->GetCoords(&left, &top, &right, &bottom));
            const GridGeometry grid = gridOf(raster);
            const Ref<IPixelBlock> block = readTile(
                raster, {grid, left, top, static_cast<int32_t>(right - left), static_cast<int32_t>(bottom - top)});
            const auto pixels = planeOf(block.get(), 0).as<uint8_t>();
            // The count goes up before the comparison, so with `sane` at 1 the first call still
            // answers rows and the second one a property set. That is neither a record set nor a
            // table, which makes rowsIn fail with E_FAIL.
            if (++calls > sane) return give(rows, newPropertySet().query<IUnknown>());
            TableSchema schema = schemaOfSpots();
            Ref<ISpatialReference> reference;
            check(queryAs<IRasterProps>(raster)->get_SpatialReference(reference.out()));
            // The places below are calculated from the raster's grid, so they are only right in
            // the raster's reference, not in the fixed one of schemaOfSpots.
            schema.reference = systemOf(reference.get());
            const auto found = create<IRecordSetInit>(classes::RecordSet);
            Ref<ITable> table;
            for (int32_t y = 0; y < pixels.height; ++y)
                for (int32_t x = 0; x < pixels.width; ++x) {
                    if (pixels.at(x, y) <= state.above) continue;
                    // The table is made at the first spot. A tile without spots therefore ends
                    // with null rows instead of an empty record set, and callers have to accept
                    // both.
                    if (!table) {
                        check(found->CreateTable(newFields(schema).get()));
                        check(found.query<IRecordSet>()->get_Table(table.out()));
                    }
                    // `x` and `y` count from the tile's corner, while the grid counts from the
                    // raster's: in a tile with left 512, x = 3 is column 515.
                    const Coord place = grid.centreOf(static_cast<int64_t>(left) + x, static_cast<int64_t>(top) + y);
                    tableBehind(table.get()).insert({0, {int64_t{pixels.at(x, y)}}, pointShape(place)});
                }
            return give(rows, table ? found.query<IUnknown>() : Ref<IUnknown>());
        });
    }
};
REGISTER_CLASS(BrightSpots);

class Stop final : public Object<Stop, ITrackCancel> {
public:
    HRESULT Cancel() override { return S_OK; }
    HRESULT Reset() override { return S_OK; }
    // Says stop in both ways, by the value and by the S_FALSE result, from the first question on.
    HRESULT Continue(VARIANT_BOOL* goOn) override { return *goOn = VARIANT_FALSE, S_FALSE; }
};

// Runs an album of three images, the middle one without spots, with several numbers of workers.
// The number in a row's name is the image's place in the album, so the empty image still counts
// and the last one is "image 2".
TEST_F(RowsFromImages, EachSpotIsOneRowWithTheNameOfItsImage) {
    const Ref<IUnknown> finder = make<BrightSpots>().query<IUnknown>();
    const auto album = make<Album>();
    const std::vector<Spot> last{{3, 4}, {700, 600}};
    album->rasters = {finderOver("a.tif", spots_, finder), finderOver("b.tif", {}, finder),
                      finderOver("c.tif", last, finder)};
    const auto all = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(all->Init(Ref<ITableFunction>(album).get(), openDataset(path("a.tif")).get()));
    // A multiset, because a spot that was written twice has to make the comparison fail; a set
    // would hide it.
    std::multiset<std::string> expected;
    for (const auto& [x, y] : spots_) expected.insert("image 0 " + std::to_string(x) + " " + std::to_string(y));
    for (const auto& [x, y] : last) expected.insert("image 2 " + std::to_string(x) + " " + std::to_string(y));
    std::vector<std::string> first;
    for (const int32_t workers : {0, 1, 8}) {
        SCOPED_TRACE(workers);
        const Ref<ITable> table = tableFor(album->rasters[0], "Spots" + std::to_string(workers));
        check(helper_->put_InstanceCount(workers));
        check(helper_->Generate(all.get(), nullptr, table.get(), nullptr));
        const std::vector<std::string> found = spotsIn(table);
        EXPECT_EQ(sorted(found), expected);
        // The first run, with 0 workers, sets the order of the rows. The later runs must repeat it
        // exactly, so workers may not write their rows in the order in which they happen to
        // finish.
        if (first.empty()) first = found;
        EXPECT_EQ(found, first);
    }
    album->rasters[1] = nullptr;  // can't be opened: the rows found before must be kept
    for (const int32_t workers : {0, 8}) {
        const Ref<ITable> table = tableFor(album->rasters[0], "Broken" + std::to_string(workers));
        check(helper_->put_InstanceCount(workers));
        // The missing image is the second of three. The table must hold the rows of image 0 and
        // nothing else: the two spots of image 2 may not appear, even if one of 8 workers could
        // have searched it already.
        EXPECT_EQ(helper_->Generate(all.get(), nullptr, table.get(), nullptr), E_FAIL);
        EXPECT_EQ(spotsIn(table).size(), spots_.size());
    }
}

// An answer that isn't rows has to end the run with an error, without asking the function about
// the remaining tiles.
TEST_F(RowsFromImages, NonsenseEndsTheSearchAtOnce) {
    const Ref<IUnknown> raster = finderOver("a.tif", spots_, make<BrightSpots>().query<IUnknown>());
    tell(raster, "tx", Variant(50));
    tell(raster, "ty", Variant(50));
    BrightSpots::calls = 0;
    // The first call is answered properly and the second with nonsense, so exactly 2 calls are
    // expected; a search that went on would count 3 or more.
    BrightSpots::sane = 1;
    EXPECT_EQ(helper_->Generate(raster.get(), nullptr, tableFor(raster, "Spots").get(), nullptr), E_FAIL);
    // The limit is static and would otherwise spoil each later test that uses BrightSpots in this
    // process.
    BrightSpots::sane = INT32_MAX;
    EXPECT_EQ(BrightSpots::calls, 2);
}

// Gives a function that isn't a registered class to a run with 8 workers, and expects the same
// spots as from BrightSpots of this file.
TEST_F(RowsFromImages, FunctionsOfHostsRunOnTheCallingThread) {
    std::function<void(ITableFunction*)> search = [&](ITableFunction* function) {
        const Ref<IUnknown> raster = finderOver("a.tif", spots_, Ref<IUnknown>(function));
        // The output table gets its fields and reference from this file's BrightSpots, not from
        // the host's function, so the found points have to be brought into the table's reference.
        const Ref<ITable> table = tableFor(finderOver("b.tif", {}, make<BrightSpots>().query<IUnknown>()), "Spots");
        check(helper_->put_InstanceCount(8));
        check(helper_->Generate(raster.get(), nullptr, table.get(), nullptr));
        std::multiset<std::string> expected;
        // The texts begin with a blank because the image name before it is empty: this raster
        // isn't an image of an album.
        for (const auto& [x, y] : spots_) expected.insert(" " + std::to_string(x) + " " + std::to_string(y));
        EXPECT_EQ(sorted(spotsIn(table)), expected);
    };
    TableSchema schema = schemaOfSpots();
    schema.reference = SpatialReference::fromCode(4326);  // a third reference, besides those of raster and table
    // The callback is a plain function pointer and can't capture, so `search` travels through
    // `data`. This is valid as the call returns before `search` goes out of scope.
    withFunctionOfHost(
        newFields(schema).get(),
        [](ITableFunction* function, void* data) {
            (*static_cast<std::function<void(ITableFunction*)>*>(data))(function);
        },
        &search);
}

// Searches a part of the raster, then tries the ways in which a run ends early: an area beside the
// raster, a cancelled run and a raster without a function.
TEST_F(RowsFromImages, OnlyTheAreaIsSearched) {
    const Ref<IUnknown> raster = finderOver("a.tif", spots_, make<BrightSpots>().query<IUnknown>());
    const Ref<ITable> table = tableFor(raster, "Spots");
    const auto reference = newReference(SpatialReference::fromCode(32633));
    const auto in = [&](const Box2& area) {
        return helper_->Generate(raster.get(), newEnvelope(area, reference.get()).get(), table.get(), nullptr);
    };
    // Cells are 0.1 wide, so 51.2 from the left edge is column 512, and 1 below the top edge
    // leaves the rows 0 to 9. The box also reaches 100 beyond the right edge and 5 above the top,
    // which must be cut off without an error.
    check(in({500000.1 + 51.2, 5500000.3 - 1, 500000.1 + 200, 5500000.3 + 5}));  // columns from 512 on, rows up to 9
    EXPECT_EQ(sorted(spotsIn(table)), (std::multiset<std::string>{" 512 5", " 999 0"}));
    EXPECT_EQ(in({0, 0, 10, 10}), E_FAIL);
    EXPECT_EQ(helper_->Generate(raster.get(), nullptr, table.get(), Ref<ITrackCancel>(make<Stop>()).get()), E_ABORT);
    // A plain dataset has no function chain, so the constructor of PreparedFunction refuses it
    // with E_INVALIDARG.
    EXPECT_EQ(helper_->Generate(openDataset(path("a.tif")).get(), nullptr, table.get(), nullptr), E_INVALIDARG);
}

// Clipping, function templates and geometric transformations between image and function must not move the spots.
TEST_F(RowsFromImages, SpotsLieOnTheMapHoweverTheyAreSeen) {
    const Ref<IUnknown> finder = make<BrightSpots>().query<IUnknown>();
    const Ref<IUnknown> plain = finderOver("a.tif", spots_, finder);
    const std::string image = path("a.tif");
    // The template's raster is supplied later, as a variable.
    const auto stored = create<IFunctionTemplate>(classes::FunctionTemplate);
    // The template's "Raster" argument is a variable, which filledArguments replaces by the raster
    // given to the outer dataset. "Process_Full_Image" is a text here and makes
    // processesWholeImage true for an image of 1000 columns, hence the single call that the case
    // "Whole" expects.
    const auto own = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
    const auto later = create<IRasterFunctionVariable>(classes::RasterFunctionVariable);
    check(later->put_Name(Bstr("Raster")));
    check(own->PutValue(Bstr("Raster"), Variant(later)));
    check(own->PutValue(Bstr("Process_Full_Image"), Variant("True")));
    check(stored->putref_Function(finder.get())), check(stored->putref_Arguments(own.get()));

    MosaicStore::create(path("City.qmd"), SpatialReference::fromCode(32633)).add({image});

    // The image is shifted by 90 m to the west, and is read in its own coordinates.
    const auto shift = create<IPolynomialXform>(classes::PolynomialXform);
    // Three points that don't lie on one line, the least that determines a polynomial of first
    // order.
    const auto corners = [](double x) {
        const Shape points{.kind = ShapeKind::multipoint, .points = {{x, 5e6}, {x + 100, 5e6}, {x, 5e6 + 100}}};
        return newGeometry(points).query<IPointCollection>();
    };
    const auto reference = newReference(SpatialReference::fromCode(32633));
    // Maps x = 500000 to 500090, so the image's left edge at 500000.1 lies at 500090.1 on the map.
    // The case "Space" subtracts these 90 again before it compares.
    check(shift->DefineFromControlPoints(corners(500000).get(), corners(500090).get(), 1));
    check(shift->putref_SpatialReference(reference.get()));
    const auto moved = create<IGeometricFunctionArguments>(classes::GeometricFunctionArguments);
    check(moved->putref_Raster(openDataset(image).get()));
    check(moved->putref_GeodataXform(shift.get()));
    const auto placed = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(placed->Init(create<IUnknown>(classes::GeometricFunction).get(), moved.get()));
    Ref<IRaster> onMap;  // an open view of the raster during the run
    // Must be opened before the runs: the checks after the loop show that searching the same
    // dataset in its own coordinates didn't change a view that somebody else holds.
    check(placed.query<IRasterDataset2>()->CreateFullRaster(onMap.out()));
    const auto album = make<Album>();
    album->rasters = {over(placed, finder)};
    album->inImageSpace = true;

    // The environment covers the whole image with cells of 0.05, half the image's 0.1. Each pixel
    // is then seen as 2 by 2 cells, so each spot gives 4 rows.
    const auto finer = create<IRasterInfoEdit>(classes::RasterInfo);
    check(finer->putref_Extent(newEnvelope({500000.1, 5499930.3, 500100.1, 5500000.3}, reference.get()).get()));
    check(finer->put_CellSize(newPnt(0.05, 0.05).get()));

    // What a case doesn't name keeps its default: one row for each spot, 4 calls and no shift.
    const struct {
        const char* name;
        Ref<IUnknown> raster;
        Ref<IUnknown> environment;
        int32_t rowsEach = 1, calls = 4;
        double east = 0;
    } cases[]{{"Whole", over(openDataset(image), stored), {}, 1, 1},
              {"Mosaic", over(openDataset(path("City.qmd")), finder)},
              {"Space", over(openDataset(image), Ref<ITableFunction>(album)), {}, 1, 4, 90},
              {"Finer", plain, finer, 4, 12}};
    for (const auto& one : cases)
        for (const int32_t workers : {0, 8}) {
            SCOPED_TRACE(one.name + std::to_string(workers));
            // Made from `plain` in each case, so the fields and the reference of the output don't
            // depend on the case.
            const Ref<ITable> table = tableFor(plain, one.name + std::to_string(workers));
            check(helper_->putref_Environment(one.environment.get()));
            check(helper_->put_InstanceCount(workers));
            BrightSpots::calls = 0;
            check(helper_->Generate(one.raster.get(), nullptr, table.get(), nullptr));
            // The same count with 0 and 8 workers means that sharing the tiles neither repeats nor
            // skips one.
            EXPECT_EQ(BrightSpots::calls, one.calls);
            std::multiset<std::string> found, expected;
            Cursor cursor = tableBehind(table.get()).search();
            for (Row row; cursor.readNext(row);) {
                // Turns the place back into a pixel of the image. The centre of column 512 gives
                // 512.5, which is cut to 512; the finer cells give 512.25 and 512.75 and so end at
                // the same pixel.
                const Coord at = row.shape.points.at(0);
                found.insert(std::to_string(static_cast<int32_t>((at.x - one.east - 500000.1) / 0.1)) + " " +
                             std::to_string(static_cast<int32_t>((5500000.3 - at.y) / 0.1)));
            }
            for (const auto& [x, y] : spots_)
                for (int32_t i = 0; i < one.rowsEach; ++i) expected.insert(std::to_string(x) + " " + std::to_string(y));
            EXPECT_EQ(found, expected);
        }
    // The view still lies at its place on the map, 90 east of the image's own edge, and the next
    // line proves that it can still be read.
    EXPECT_NEAR(gridOf(onMap.get()).left, 500090.1, 1e-6);
    EXPECT_NO_THROW(readTile(onMap.get(), {gridOf(onMap.get()), 0, 0, 9, 9}));
    Ref<ISpatialReference> asTaken;
    check(rasterOf(placed.get(), true).query<IRasterProps>()->get_SpatialReference(asTaken.out()));
    EXPECT_FALSE(systemOf(asTaken.get()).isKnown()) << "places in its pixels would be projected as if on the map";
}

// Runs the command twice for one table, first with the path of the table and then with only that
// of the database that holds it.
TEST_F(RowsFromImages, CommandsFindTheirTableByItsPath) {
    const Ref<IUnknown> raster = finderOver("a.tif", spots_, make<BrightSpots>().query<IUnknown>());
    const Ref<ITable> table = tableFor(raster, "Spots");
    const auto argument = newPropertySet();
    // Hides the fixture's `tell` and writes into the command's argument instead.
    const auto tell = [&](const char* name, const Variant& value) { setProperty(argument.get(), name, value); };
    tell("Raster", Variant(raster));
    // The extent of the whole image, so that with its full width and height a single tile covers
    // all spots at their original cell size.
    tell("Extent", Variant(newEnvelope({500000.1, 5499930.3, 500100.1, 5500000.3}, newReference(reference_).get())));
    tell("Width", columns);
    tell("Height", rows);
    for (const char* place : {"found.gpkg/Spots", "found.gpkg"}) {
        tell("Table", path(place));
        Variant result;
        check(create<IRasterCommander>(classes::RasterCommander)
                  ->Execute(Bstr("GenerateTable"), Variant(argument), result.out()));
    }
    // Both runs add to the existing table: the second neither replaces the rows of the first nor
    // makes another table.
    EXPECT_EQ(tableBehind(table.get()).count(), static_cast<int64_t>(2 * spots_.size()));
}

// The options build up over the test: what `set` gave for one table still holds for the next.
TEST_F(RowsFromImages, TablesHaveTheFieldsThatWereChosen) {
    const Ref<IUnknown> raster = finderOver("a.tif", spots_, make<BrightSpots>().query<IUnknown>());
    const auto fieldsOf = [&](const std::string& name) {
        const Table table = tableBehind(tableFor(raster, name).get());
        std::string all;
        for (const Field& field : table.schema().fields) all += field.name + " ";
        return all;
    };
    EXPECT_EQ(fieldsOf("Plain"), "Brightness ImageID Name UriHash ");
    set("Name", Variant(1));
    // As soon as there are options, a field that they don't name counts as refused, so ImageID and
    // UriHash disappear.
    EXPECT_EQ(fieldsOf("Some"), "Brightness Name ");
    TableSchema schema;
    schema.fields = {{"Remark"}, {"Name"}};
    set("Fields", Variant(newFields(schema)));
    // Chosen fields replace the function's own, so Brightness is gone. The option "Name" still
    // holds, but the field is already among the chosen ones and isn't added twice.
    EXPECT_EQ(fieldsOf("Chosen"), "Remark Name ");
}

}  // namespace
}  // namespace vexa
